/**
 * Tables that took in rows and columns, or have other headings and formulas, read back: each reaches as far as it should, with
 * its sift, its columns are called what their headings say, and it says all else that it did.
 */
import { contentAt } from '../../rail/contents.ts';
import { standing } from '../../rail/state.ts';
import type { TableEntry } from '../../rail/types/entries.ts';
import { wordsAttr } from '../../read/spelling.ts';
import { attr, findTag, findTags, numberAttr } from '../../read/tags.ts';
import { renamedFormula } from '../cells.ts';
import { attributeSpan, cutOut, endOf, formulaTexts, refOfArea, type Span, withoutAttribute } from '../text.ts';
import type { BookCheck, ReadBack } from '../types.ts';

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

export const tablesReadBack: ReadBack = {
  kinds: ['table'],
  claims: check => {
    const tables = grown(check);
    if (tables.length === 0) return null;
    return {
      words: 'the rows it took in',
      strips: new Map(tables.map(table => [table.target, less(table)])),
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
      return columnProblems(check, table, text);
    }),
};
