/**
 * What is written for inserted rows and columns: they are as Excel makes them, with the size, group and formats of the line
 * before them, but never hidden.
 */
import { columnAt, firstRowFrom } from '../read/ordered.ts';
import { cellsOf, colName } from '../read/sheet.ts';
import { readTag } from '../read/tags.ts';
import type { Area, RowEntry, ScannedSheet, Splice } from '../read/types.ts';
import type { MadeLines, SheetMoves } from './linemoves.ts';
import { moveArea } from './refshift.ts';
import { hidesUnlisted } from './rowheads.ts';
import { opened, tagWithAttr } from './splice.ts';

/** A sheet's text as opened, how its lines moved, and the spans of its formulas that change, in their order. */
export type MovingCells = {
  readonly text: string;
  readonly scan: ScannedSheet;
  readonly moves: SheetMoves;
  readonly formulas: readonly Splice[];
  /** What stands before and after the content of `sheetData` in the text being written. */
  readonly before: string;
  readonly after: string;
};

/** The sheet's whole text, with the rows' new records where they are known. */
export type MovedCells = { readonly text: string; readonly rows: readonly RowEntry[] | null };

/** The rows that were inserted, each as the opened row is that it is like, with the columns as they are now. */
export class RowMaker {
  readonly #cells: MovingCells;

  constructor(cells: MovingCells) {
    this.#cells = cells;
  }

  /** The markup of each row of a run; none where they have nothing to say. */
  rowsOf({ at, count, like }: MadeLines): readonly string[] {
    const { text, scan, moves } = this.#cells;
    const above = like === 0 ? undefined : rowNumbered(scan, like);
    const tag = above && readTag(text, above.tag);
    // Where only those show that are listed, one put in is listed too: beside others, for else nobody sees where it goes.
    const isListed = hidesUnlisted(scan) && scan.rows.length > 0;
    if (!above || !tag) return isListed ? Array.from({ length: count }, (_, i) => `<row r="${at + i}"/>`) : [];
    const formats = cellsOf(text, above)
      .filter(({ s, col }) => s !== 0 && s !== (above.style ?? columnStyle(scan, col)))
      .flatMap(({ s, col }) => {
        const to = moves.cols.line(col);
        return [...(to === 0 ? [] : [to]), ...madeLike(moves.cols.made, col)].map(now => ({ s, col: colName(now) }));
      });
    if (formats.length === 0 && !isListed && !['s', 'ht', 'outlineLevel'].some(name => tag.attrs.has(name))) return [];
    const start = opened(
      tagWithSpans(tagWithAttr(text.slice(tag.start, tag.end), 'hidden', null, []), tag.attrs.get('spans'), moves),
    );
    return Array.from({ length: count }, (_, i) => {
      const r = at + i;
      const inside = formats.map(({ s, col }) => `<c r="${col}${r}" s="${s}"/>`).join('');
      const own = tagWithAttr(inside === '' ? `${start.slice(0, -1)}/>` : start, 'r', String(r), []);
      return inside === '' ? own : `${own}${inside}</${tag.name}>`;
    });
  }
}

function rowNumbered({ rows }: ScannedSheet, r: number): RowEntry | undefined {
  const row = rows[firstRowFrom(rows, r)];
  return row?.r === r ? row : undefined;
}

/** A column's format as the file has it. */
export const columnStyle = (scan: ScannedSheet, col: number): number => columnAt(scan.cols, col)?.style ?? 0;

export const madeLike = (made: readonly MadeLines[], line: number): readonly number[] =>
  made.flatMap(run => (run.like === line ? Array.from({ length: run.count }, (_, i) => run.at + i) : []));

/** The hint which columns a row reaches over. One whose columns all went stays as it is, and so does that of a whole row. */
export function spansNow(written: string, { changes }: SheetMoves): string {
  const [, first, last] = /^(\d+):(\d+)$/.exec(written) ?? [];
  if (first === undefined) return written;
  let area: Area = { top: 1, bottom: 1, left: Number(first), right: Number(last) };
  for (const change of changes) if (change.axis === 'col') area = moveArea(area, change) ?? area;
  return `${area.left}:${area.right}`;
}

const tagWithSpans = (tag: string, spans: string | undefined, moves: SheetMoves): string =>
  spans === undefined || moves.cols.still ? tag : tagWithAttr(tag, 'spans', spansNow(spans, moves), []);

/** Where a row ends with its end tag. */
export const rowEnd = (text: string, row: RowEntry): number =>
  row.empty || !text.startsWith('</', row.end) ? row.end : text.indexOf('>', row.end) + 1;
