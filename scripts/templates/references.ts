/**
 * Formulas that name cells by their words.
 *
 *   {VAT rate}        the cell of that name; {Money in.Actual} the total under a column of a list
 *   [Price]           the cell of that column in the same line
 *   [Price:]          the whole column, from its heading to the thin line that closes the list: what is put in anywhere counts
 *   [Price*]          its lines without the heading: for what is worked out line by line, as a sum of rounded products is
 *   [Amount+]         of its lines that show nothing, as one put in does, what its formula would say; 0 in the others
 *   [Jan*Dec]         the lines of several columns, without their headings
 *   [Price=]          its lines as they stand now, for a column to choose from
 *   [Price..]         from the heading down to the same line
 *   [Price-]          the cell above
 *   [Monday>Sunday]   from one column to another in the same line, [Monday:Sunday] in the whole list
 *   [Months left?]    whether a line that is filled in lacks this column's formula, as one put in does
 *   [:]               the whole of the column in which the formula stands
 *   [.]               the very cell of a colour rule or an entry rule
 *   [Money in.Price:] the column of another list
 */
import { cellRef, colName } from '../../src/xlsx/read/view.ts';
import type { Place } from './types.ts';

export type LaidList = {
  readonly name: string;
  /** The rows of its headings, of its first and last line and of the thin one that closes it. */
  readonly head: number;
  readonly first: number;
  readonly last: number;
  readonly close: number;
  readonly left: number;
  readonly columns: ReadonlyMap<string, number>;
  /** Of a column that is worked out, one that must be filled in before. */
  readonly needs: ReadonlyMap<string, string>;
  /** The formulas of such columns for all lines at once. */
  readonly worked: ReadonlyMap<string, string>;
};

/** Where a formula stands; `list` is the one whose columns it names, `line` whether it stands in one of its lines. */
export type Standing = Place & { readonly list: LaidList | null; readonly line: boolean };

const NAMED = /"(?:[^"]|"")*"|\{([^{}]+)\}|\[([^[\]]*)\]/g;

export const absolute = ({ row, col }: Place): string => `$${colName(col)}$${row}`;

export function resolved(
  formula: string,
  at: Standing,
  named: ReadonlyMap<string, Place>,
  lists: readonly LaidList[],
): string {
  return formula.replace(NAMED, (written: string, name: string | undefined, column: string | undefined) => {
    if (name !== undefined) {
      const place = named.get(name);
      if (place !== undefined) return absolute(place);
      // A list of values, {1,2}.
      if (/^["\d-]/.test(name)) return written;
      throw new Error(`templates: ${formula} names {${name}}, which is no cell of the sheet`);
    }
    if (column !== undefined) return columnReference(column, formula, at, named, lists);
    return written;
  });
}

function columnReference(
  written: string,
  formula: string,
  at: Standing,
  named: ReadonlyMap<string, Place>,
  lists: readonly LaidList[],
): string {
  const found = (name: string): { readonly list: LaidList; readonly col: number } | null => {
    const own = at.list?.columns.get(name);
    if (at.list !== null && own !== undefined) return { list: at.list, col: own };
    for (const list of lists) {
      const col = name.startsWith(`${list.name}.`) ? list.columns.get(name.slice(list.name.length + 1)) : undefined;
      if (col !== undefined) return { list, col };
    }
    return null;
  };
  const fixed = at.line ? '$' : '';
  const whole = (col: number, { head, close }: LaidList, to = col): string =>
    `${colName(col)}${fixed}${head}:${colName(to)}${fixed}${close}`;
  // It begins at the heading, so that a line put in below that is one of them.
  const lines = (col: number, list: LaidList, to = col): string =>
    `INDEX(${whole(col, list, to)},2${to === col ? '' : ',1'}):${colName(to)}${fixed}${list.close}`;

  if (written === '.') return cellRef(at.row, at.col);
  if (written === ':' && at.list !== null) return whole(at.col, at.list);
  const same = found(written);
  if (same !== null) return cellRef(at.row, same.col);
  const [, name = '', ending = ''] = /^(.*?)(:|\*|\+|=|\.\.|-|\?)$/.exec(written) ?? [];
  const column = found(name);
  if (column !== null) {
    const { list, col } = column;
    if (ending === '?') return lacksFormula(list, col, whole, formula);
    if (ending === ':') return whole(col, list);
    if (ending === '*') return lines(col, list);
    if (ending === '+') {
      const worked = list.worked.get([...list.columns].find(([, own]) => own === col)![0]);
      if (worked === undefined)
        throw new Error(`templates: ${formula} asks what ${name} would be in all lines at once`);
      const said = resolved(worked, { ...at, list }, named, lists);
      return `(${lines(col, list)}="")*${/^ROUND\([^()]*\)$/.test(worked) ? said : `(${said})`}`;
    }
    if (ending === '=') return `${absolute({ row: list.first, col })}:${absolute({ row: list.last, col })}`;
    if (ending === '-') return cellRef(at.row - 1, col);
    // Written so that Excel does not take the figures below for forgotten ones.
    return `INDEX(${whole(col, list)},1):${cellRef(at.row, col)}`;
  }
  const [start = '', end = ''] = written.split(/[>:*]/);
  const from = found(start);
  const to = found(end) ?? found(`${from?.list.name}.${end}`);
  if (from && to) {
    if (written.includes('>')) return `${cellRef(at.row, from.col)}:${cellRef(at.row, to.col)}`;
    return written.includes('*') ? lines(from.col, from.list, to.col) : whole(from.col, from.list, to.col);
  }
  throw new Error(`templates: ${formula} names [${written}], which is no column of the list`);
}

function lacksFormula(
  list: LaidList,
  col: number,
  whole: (col: number, list: LaidList) => string,
  formula: string,
): string {
  const needed = list.columns.get(list.needs.get([...list.columns].find(([, own]) => own === col)?.[0] ?? '') ?? '');
  if (needed === undefined) throw new Error(`templates: ${formula} asks of a column that needs no other`);
  return `SUMPRODUCT((${whole(needed, list)}<>"")*ISBLANK(${whole(col, list)}))>0`;
}
