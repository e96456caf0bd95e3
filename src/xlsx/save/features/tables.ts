/**
 * Tables that took in rows and columns, or have other headings and formulas, read back: each reaches as far as it should, with
 * its sift, its columns are called what their headings say, and it says all else that it did. A chart that has whole columns of
 * one reads the new rows too.
 */
import { parseFormula } from '../../formula/references.ts';
import type { ScannedRef } from '../../formula/types.ts';
import { contentAt } from '../../rail/contents.ts';
import { standing } from '../../rail/state.ts';
import type { TableEntry } from '../../rail/types/entries.ts';
import { wordsAttr } from '../../read/spelling.ts';
import { attr, findTag, findTags, numberAttr } from '../../read/tags.ts';
import { renamedFormula } from '../cells.ts';
import {
  attributeSpan,
  CHART_FORMULAS,
  CHART_TYPE,
  cutOut,
  endOf,
  formulaTexts,
  refOfArea,
  type Span,
  withoutAttribute,
} from '../text.ts';
import type { BookCheck, ReadBack, Side } from '../types.ts';

const FORMULAS = { formula: 'calculatedColumnFormula', totals: 'totalsRowFormula' } as const;

/** A table's text without how far it and its sift reach, and without what its columns say otherwise. */
const less =
  ({ columns, opened }: TableEntry) =>
  (text: string): string => {
    const own = opened.right - opened.left + 1;
    const isWider = columns.some(({ at }) => at >= own);
    const bare = withoutAttribute(text, ['table', 'autoFilter'], 'ref');
    const now = isWider ? withoutAttribute(bare, ['tableColumns'], 'count') : bare;
    const changed = new Map(columns.map(column => [column.at, column]));
    const spans = findTags(now, 'tableColumn').flatMap((tag, at): Span[] => {
      const end = endOf(now, tag);
      if (at >= own) return [[tag.start, end]];
      const column = changed.get(at);
      if (!column) return [];
      const name = column.name === undefined ? null : attributeSpan(now, tag, 'name');
      const held = (['formula', 'totals'] as const).flatMap(what => {
        const one = column[what] === undefined || tag.empty ? null : findTag(now, FORMULAS[what], tag.end, end);
        return one ? [[one.start, endOf(now, one)] as const] : [];
      });
      // One that held nothing has a close tag now.
      const mark = /\s*\/?>$/.exec(now.slice(tag.start, tag.end))!;
      const close = tag.empty ? [] : [[now.lastIndexOf('</', end - 1), end] as const];
      return [...(name ? [name] : []), ...held, [tag.start + mark.index, tag.end], ...close];
    });
    return cutOut(now, spans);
  };

/** What is wrong with the columns of a table in the new file. */
function columnProblems({ rail, map }: BookCheck, table: TableEntry, text: string): readonly string[] {
  const { target, sheet, area, columns, headerRows } = table;
  if (columns.length === 0) return [];
  const tags = findTags(text, 'tableColumn');
  const names = tags.map(tag => wordsAttr(tag, 'name') ?? '');
  const width = area.right - area.left + 1;
  const isOne = (all: readonly (string | null)[]): boolean => new Set(all).size === width;
  const count = numberAttr(findTag(text, 'tableColumns'), 'count');
  if (tags.length !== width || (count !== null && count !== width)) return [`${target} does not have ${width} columns`];
  if (!isOne(names.map(name => name.toLowerCase())) || !isOne(tags.map(tag => attr(tag, 'id')))) {
    return [`${target} has two columns that are called alike`];
  }
  return columns.flatMap(column => {
    const tag = tags[column.at]!;
    const { shown } = contentAt(rail, sheet, area.top, area.left + column.at);
    const isSaid = headerRows === 0 || (shown.kind === 's' && shown.v === names[column.at]);
    const isNamed = column.name === undefined || (names[column.at] === column.name && isSaid);
    const says = (['formula', 'totals'] as const).every(what => {
      const wanted = column[what];
      const [found] = formulaTexts(text, [FORMULAS[what]], tag.end, endOf(text, tag));
      return wanted === undefined || (found !== undefined && renamedFormula(wanted, found.text, map));
    });
    return [
      ...(isNamed ? [] : [`${target}: a column is not called what its heading says`]),
      ...(says ? [] : [`${target}: a column does not have the formula given it`]),
    ];
  });
}

const grown = ({ rail, gone }: BookCheck) =>
  standing(rail, 'table').filter(({ target, part }) => !gone.has(target) && !gone.has(part));

// ---- Charts -------------------------------------------------------------------------------------------------------------------

/** What a chart's formula reads of whole columns of a table, and how far down that goes. */
type Read = { readonly end: number; readonly digits: number; readonly bottom: number };

/** What a side calls the sheet that a table is on. */
function sheetOn({ after, now }: BookCheck, side: Side, part: string): string {
  const sheet = now.find(one => one.part === part);
  const opened = side.book.sheets.find(one => one.part === part)?.name;
  return (side === after ? sheet?.name : (opened ?? sheet?.born ?? sheet?.name)) ?? '';
}

/** The columns that a formula has whole, be it down to where the table ended as opened or to where it ends now. */
function columnsRead(check: BookCheck, side: Side, table: TableEntry, formula: string): readonly Read[] {
  const { opened, area, target, part } = table;
  const headed = numberAttr(findTag(check.before.text(target), 'table'), 'headerRowCount') !== 0;
  const sheet = sheetOn(check, side, part).toUpperCase();
  const isWhole = ({ top, left, bottom, right, kind, external, sheet: on }: ScannedRef): boolean =>
    kind === 'area' &&
    !external &&
    on?.to === null &&
    on.from.toUpperCase() === sheet &&
    (top === opened.top || (headed && top === opened.top + 1)) &&
    [opened.bottom, area.bottom].includes(bottom) &&
    left >= opened.left &&
    right <= opened.right;
  const { refs, bad } = parseFormula(formula);
  return bad
    ? []
    : refs.filter(isWhole).map(({ at, len, bottom }) => ({ end: at + len, digits: String(bottom).length, bottom }));
}

/** A chart's text with every whole column of the tables that grew read as far as these went when they were opened. */
const asOpened =
  (check: BookCheck, tables: readonly TableEntry[]) =>
  (text: string, side: Side): string =>
    tables.reduce((now, table) => {
      let made = '';
      let from = 0;
      for (const { start, end, text: formula } of formulaTexts(now, CHART_FORMULAS)) {
        const read = columnsRead(check, side, table, formula);
        if (read.length === 0) continue;
        const less = read.reduceRight(
          (left, { end: at, digits }) => `${left.slice(0, at - digits)}${table.opened.bottom}${left.slice(at)}`,
          formula,
        );
        made += now.slice(from, start) + less.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
        from = end;
      }
      return made + now.slice(from);
    }, text);

const chartsOf = ({ before, after, typeOf, gone }: BookCheck): readonly string[] =>
  before.names().filter(part => typeOf(part) === CHART_TYPE && !gone.has(part) && after.has(part));

/** Whether all that a chart reads of a table's whole columns goes down to where the table ends now. */
function chartProblems(check: BookCheck, table: TableEntry): readonly string[] {
  const { before, after } = check;
  return chartsOf(check).filter(part => {
    const [was, now] = [before, after].map(side =>
      formulaTexts(side.text(part), CHART_FORMULAS).map(({ text }) => columnsRead(check, side, table, text)),
    ) as [Read[][], Read[][]];
    return (
      was.length !== now.length ||
      was.some((read, at) => read.length !== now[at]!.length) ||
      now.flat().some(({ bottom }) => bottom !== table.area.bottom)
    );
  });
}

export const tablesReadBack: ReadBack = {
  kinds: ['table'],
  claims: check => {
    const tables = grown(check);
    if (tables.length === 0) return null;
    const charts = asOpened(check, tables);
    return {
      words: 'the rows it took in',
      strips: new Map([
        ...tables.map(table => [table.target, less(table)] as const),
        ...chartsOf(check).map(part => [part, charts] as const),
      ]),
    };
  },
  book: check =>
    grown(check).flatMap(table => {
      const { target, area } = table;
      const text = check.after.has(target) ? check.after.text(target) : '';
      const [tag, filter] = [findTag(text, 'table'), findTag(text, 'autoFilter')];
      const wanted = refOfArea(area);
      const sifted = refOfArea({ ...area, bottom: area.bottom - (tag ? (numberAttr(tag, 'totalsRowCount') ?? 0) : 0) });
      if (attr(tag, 'ref') !== wanted) return [`${target} does not reach over ${wanted}`];
      if (filter && attr(filter, 'ref') !== sifted) return [`${target}: its sift does not reach over ${sifted}`];
      const columns = columnProblems(check, table, text);
      if (columns.length > 0) return columns;
      return chartProblems(check, table).map(part => `${part} does not read all rows of ${target}`);
    }),
};
