/**
 * A sift (Excel's filter buttons) as a sheet or a table keeps it: which columns keep something back, and what.
 */
import { parseRange } from '../read/sheet.ts';
import { attr, findTag, findTags, flagAttr, isOn, numberAttr, readTag } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';
import { endOf, innerOf } from '../write/elements.ts';
import type { AutoFilter, SiftColumn, SiftDate, SiftOperator } from './types.ts';

export const OPERATORS: readonly SiftOperator[] = [
  'equal',
  'notEqual',
  'greaterThan',
  'greaterThanOrEqual',
  'lessThan',
  'lessThanOrEqual',
];

/** The extension in which a column keeps dates picked from its list. */
const DATES_URI = '{1AD28BCE-077C-4C59-8B6E-1921CE8616D4}';

const SIFTS = ['filters', 'customFilters', 'top10', 'dynamicFilter', 'colorFilter', 'iconFilter'];

/** One `filterColumn`, given its start tag. */
export function readColumn(text: string, tag: TagRecord): SiftColumn {
  const xml = text.slice(tag.start, endOf(text, tag));
  const inner = innerOf(text, tag);
  return { colId: numberAttr(tag, 'colId') ?? 0, xml, ...keptBack(inner) };
}

type Kept = SiftColumn extends infer C
  ? C extends SiftColumn
    ? Omit<C, 'colId' | 'xml' | 'unchanged'>
    : never
  : never;

const UNKNOWN: Kept = { kind: 'unknown' };

function keptBack(inner: string): Kept {
  const filters = findTag(inner, 'filters');
  const extDates = inner.includes(DATES_URI) && findTag(inner, 'dateGroupItem') !== null;
  if (filters || extDates) return picked(inner, filters, extDates);
  const custom = findTag(inner, 'customFilters');
  if (custom) return conditions(inner, custom);
  const top = findTag(inner, 'top10');
  if (top) {
    return {
      kind: 'top',
      top: isOn(attr(top, 'top')),
      percent: flagAttr(top, 'percent'),
      val: numberAttr(top, 'val') ?? 0,
      filterVal: numberAttr(top, 'filterVal'),
    };
  }
  const dynamic = findTag(inner, 'dynamicFilter');
  const type = attr(dynamic, 'type');
  if (type === 'aboveAverage' || type === 'belowAverage') {
    return { kind: 'average', above: type === 'aboveAverage', val: numberAttr(dynamic, 'val') };
  }
  const colour = findTag(inner, 'colorFilter');
  if (colour && attr(colour, 'dxfId') !== null) {
    return { kind: 'colour', font: !isOn(attr(colour, 'cellColor')), dxfId: numberAttr(colour, 'dxfId') };
  }
  const bare = inner.replace(/<[^<>]*\/>/g, '').trim() === '';
  return bare && !SIFTS.some(name => findTag(inner, name)) ? { kind: 'none' } : UNKNOWN;
}

function picked(inner: string, filters: TagRecord | null, extDates: boolean): Kept {
  const calendar = attr(filters, 'calendarType');
  if (calendar !== null && calendar !== 'none') return UNKNOWN;
  const dates: SiftDate[] = [];
  for (const item of findTags(inner, 'dateGroupItem')) {
    const group = attr(item, 'dateTimeGrouping');
    if (group !== 'year' && group !== 'month' && group !== 'day') return UNKNOWN;
    const part = (name: string): number => numberAttr(item, name) ?? 0;
    dates.push({ year: part('year'), month: part('month'), day: part('day'), group });
  }
  const listed = filters && !filters.empty ? findTags(inner, 'filter', filters.end, endOf(inner, filters)) : [];
  return {
    kind: 'values',
    values: listed.map(filter => attr(filter, 'val') ?? ''),
    blank: flagAttr(filters, 'blank'),
    dates,
    ...(extDates ? { extDates } : {}),
  };
}

function conditions(inner: string, custom: TagRecord): Kept {
  const read = findTags(inner, 'customFilter').map(one => ({
    op: (attr(one, 'operator') ?? 'equal') as SiftOperator,
    val: attr(one, 'val') ?? '',
  }));
  const known = read.length > 0 && read.length <= 2 && read.every(({ op }) => OPERATORS.includes(op));
  return known ? { kind: 'custom', and: flagAttr(custom, 'and'), conditions: read } : UNKNOWN;
}

/** The first `autoFilter` at or after a place. A column's own extension holds a column of its own, which is stepped over. */
export function readAutoFilter(text: string, from = 0): AutoFilter | null {
  const tag = findTag(text, 'autoFilter', from);
  if (!tag) return null;
  const end = endOf(text, tag);
  const columns: SiftColumn[] = [];
  let sortState: string | null = null;
  for (let at = tag.empty ? -1 : text.indexOf('<', tag.end); at >= 0 && at < end; ) {
    const child = readTag(text, at);
    const next = child ? endOf(text, child) : at + 1;
    if (child?.local === 'filterColumn') columns.push(readColumn(text, child));
    if (child?.local === 'sortState') sortState = text.slice(child.start, next);
    at = text.indexOf('<', next);
  }
  const ref = attr(tag, 'ref') ?? '';
  const head = text.slice(tag.start, tag.end);
  return { ref, area: parseRange(ref), columns, sortState, start: tag.start, end, head };
}

/** Whether a sift as read, or as it stands, keeps rows back: it has data rows, and a column that sifts. */
export const keepsBack = ({ area, columns }: Pick<AutoFilter, 'area' | 'columns'>): boolean =>
  area !== null && area.bottom > area.top && columns.some(column => column.kind !== 'none');
