/**
 * A summary table found again in its parts. It can be laid out anew as long as it is still what is written here: a filter,
 * another kind of total, a slicer or a chart that somebody gave it in Excel shows in its parts, and is left to Excel.
 */
import { pivotIn } from '../formula/tables.ts';
import { wordsAttr } from '../read/spelling.ts';
import { attr, elements, findTag, findTags, findTagsAmong, flagAttr, numberAttr, region } from '../read/tags.ts';
import type { Area } from '../read/types.ts';
import { layoutOf } from './summary.ts';
import { cachePart, tablePart } from './summaryparts.ts';
import type { SummaryField, SummaryOrder, SummaryRequest, SummarySource } from './types.ts';

export type SummaryRead = {
  readonly name: string;
  readonly uid: string;
  readonly cache: { readonly id: number; readonly uid: string };
  readonly area: Area;
  readonly layout: SummaryRequest;
  readonly source: SummarySource;
  /** What its fields are called, by their places in the list. */
  readonly fields: readonly string[];
  readonly order: SummaryOrder;
  /** Of each row under the headings but the last, whether it is set in. */
  readonly depths: readonly number[];
};

/** What differs between two tables of the same definition: their list's items and what they come to. */
const bareTable = (text: string): string =>
  text
    .replace(/<(row|col)Items .*?<\/\1Items>/gs, '')
    .replace(/<item (?:m="1" )?x="\d+"\/>/g, '')
    .replace(/<items count="\d+">/g, '<items>')
    .replace(/(<pivotField\b[^>]*?) numFmtId="\d+"/g, '$1')
    .replace(/(<location) ref="[^"]*"/, '$1');

/** A cache without what differs between two of the same definition, and without who refreshed it and when. */
const bareCache = (text: string): string =>
  text
    .replace(/<sharedItems\b[^>]*\/>|<sharedItems\b.*?<\/sharedItems>/gs, '')
    .replace(/(<cacheField\b[^>]*?) numFmtId="\d+"/g, '$1')
    .replace(/<pivotCacheDefinition\b[^>]*>/, root =>
      root.replace(/ (?:refreshOnLoad|refreshedBy|refreshedDate|recordCount)="[^"]*"/g, ''),
    );

/** A table from its own part and its cache's; null where it is none that is written here. */
export function summaryIn(table: string, cache: string): SummaryRead | null {
  const [root, cached] = [findTag(table, 'pivotTableDefinition'), findTag(cache, 'pivotCacheDefinition')];
  const [value, from] = [findTag(table, 'dataField'), findTag(cache, 'worksheetSource')];
  const area = pivotIn(table)?.area ?? null;
  const [name, id, uid, cacheUid] = [
    wordsAttr(root, 'name'),
    numberAttr(root, 'cacheId'),
    attr(root, 'xr:uid'),
    attr(cached, 'xr:uid'),
  ];
  if (!area || !from || name === null || id === null || uid === null || cacheUid === null) return null;
  const fields = findTags(cache, 'cacheField').map(tag => wordsAttr(tag, 'name') ?? '');
  const fieldsIn = (list: string): readonly number[] => {
    const inside = region(table, list);
    return inside ? findTags(table, 'field', inside.start, inside.end).map(tag => numberAttr(tag, 'x') ?? -1) : [];
  };
  const [down, across, shown] = [fieldsIn('rowFields'), fieldsIn('colFields'), numberAttr(value, 'fld') ?? -1];
  if (down.length === 0 || [...down, ...across, shown].some(at => fields[at] === undefined)) return null;
  const layout = { down, across, value: { field: shown, count: attr(value, 'subtotal') === 'count' } };
  const [named, sheet, ref] = [wordsAttr(from, 'name'), wordsAttr(from, 'sheet'), attr(from, 'ref')];
  if (named === null && (sheet === null || ref === null)) return null;
  const source = named === null ? { sheet: sheet!, ref: ref! } : { table: named };

  // Written anew for a list without records, both parts have to say the same.
  const empty = fields.map((field): SummaryField => ({ name: field, kind: 'text', values: [] }));
  const grid = layoutOf(empty, layout);
  const facts = { name, uid, cacheId: id, fields: empty, layout, grid, corner: { row: 1, col: 1 } };
  if (bareTable(tablePart(facts)) !== bareTable(table)) return null;
  const cacheFacts = { source, fields: empty, axes: grid.shared, user: '', date: '', uid: cacheUid };
  if (bareCache(cachePart(cacheFacts)) !== bareCache(cache)) return null;

  const [listed, shared] = [elements(table, 'pivotField'), elements(cache, 'cacheField')];
  const order = [...down, ...across].map(at => {
    const words = findTagsAmong(cache, ITEMS, shared[at]?.start, shared[at]?.end).map(tag => wordsAttr(tag, 'v'));
    // What the list does not hold any more Excel keeps, marked so.
    const items = findTags(table, 'item', listed[at]?.start, listed[at]?.end).filter(tag => !flagAttr(tag, 'm'));
    return [at, items.flatMap(tag => words[numberAttr(tag, 'x') ?? -1] ?? (tag.attrs.has('x') ? null : []))] as const;
  });
  const rows = region(table, 'rowItems');
  const depths = findTags(table, 'i', rows?.start, rows?.end).map(tag => numberAttr(tag, 'r') ?? 0);
  return {
    ...{ name, uid, cache: { id, uid: cacheUid }, area, layout, source, fields },
    order: new Map(order),
    depths: depths.slice(0, -1),
  };
}

/** A word, and what is empty. */
const ITEMS: ReadonlySet<string> = new Set(['s', 'm']);
