/*
 * Reads an autoFilter element into typed columns and writes such columns back as markup. Reading
 * steps through the element's direct children, gives each filterColumn one kind and keeps its full
 * markup in xml. Writing orders the columns by colId, puts in the kept markup of those marked
 * unchanged and builds the rest from their kind. The kinds 'none' and 'unknown' have nothing to
 * build from, so they go out only through their xml, and writing throws when that is null.
 */
import { parseRange } from '../read/sheet.ts';
import { wordsAttr } from '../read/spelling.ts';
import { attr, findTag, findTags, flagAttr, isOn, numberAttr, readTag } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';
import { endOf, innerOf } from '../write/elements.ts';
import { attrsMarkup, escapeAttr, tagWithAttr, withColon } from '../write/splice.ts';
import type { AutoFilter, SiftColumn, SiftDate, SiftOperator, SortNote } from './types.ts';

/**
 * The operators a condition may have. conditions() checks what it read against this list, so a
 * column with another operator becomes unknown.
 */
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

/**
 * The elements that make a column sift. siftedBy() looks for them last, so that one it could not
 * read gives 'unknown' and not 'none'.
 */
const SIFTS = ['filters', 'customFilters', 'top10', 'dynamicFilter', 'colorFilter', 'iconFilter'];

/** One `filterColumn`, given its start tag. */
function readColumn(text: string, tag: TagRecord): SiftColumn {
  const xml = text.slice(tag.start, endOf(text, tag));
  const inner = innerOf(text, tag);
  return { colId: numberAttr(tag, 'colId') ?? 0, xml, ...siftedBy(inner) };
}

/**
 * The inferred C makes the inner conditional run over the union one kind at a time. Omit on the
 * whole union would keep just the fields that the kinds share.
 */
type SiftedBy = SiftColumn extends infer C
  ? C extends SiftColumn
    ? Omit<C, 'colId' | 'xml' | 'unchanged'>
    : never
  : never;

const UNKNOWN: SiftedBy = { kind: 'unknown' };

/**
 * The first element recognised in this order decides the kind. What is present but not understood
 * has to end as UNKNOWN, since a wrong kind would later be rebuilt as different markup.
 */
function siftedBy(inner: string): SiftedBy {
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
  // Just the two averages are taken here. Another type, such as "today", falls through to the last
  // line, where dynamicFilter is among SIFTS and gives UNKNOWN.
  const dynamic = findTag(inner, 'dynamicFilter');
  const type = attr(dynamic, 'type');
  if (type === 'aboveAverage' || type === 'belowAverage') {
    return { kind: 'average', above: type === 'aboveAverage', val: numberAttr(dynamic, 'val') };
  }
  const colour = findTag(inner, 'colorFilter');
  if (colour && attr(colour, 'dxfId') !== null) {
    return { kind: 'colour', font: !isOn(attr(colour, 'cellColor')), dxfId: numberAttr(colour, 'dxfId') };
  }
  // Self-closed elements are dropped, and anything then left over, such as an extLst with content,
  // rules out 'none'.
  const bare = inner.replace(/<[^<>]*\/>/g, '').trim() === '';
  return bare && !SIFTS.some(name => findTag(inner, name)) ? { kind: 'none' } : UNKNOWN;
}

function picked(inner: string, filters: TagRecord | null, extDates: boolean): SiftedBy {
  const calendar = attr(filters, 'calendarType');
  if (calendar !== null && calendar !== 'none') return UNKNOWN;
  const dates: SiftDate[] = [];
  // Searched in the whole column, so dates inside the extension are collected along with those in
  // filters. One grouping finer than a day makes the whole column unknown, because a SiftDate
  // cannot hold it.
  for (const item of findTags(inner, 'dateGroupItem')) {
    const group = attr(item, 'dateTimeGrouping');
    if (group !== 'year' && group !== 'month' && group !== 'day') return UNKNOWN;
    const part = (name: string): number => numberAttr(item, name) ?? 0;
    dates.push({ year: part('year'), month: part('month'), day: part('day'), group });
  }
  // The search stops at the end of filters. A self-closed element has no inside, and searching on
  // from its end would take in whatever follows it.
  const listed = filters && !filters.empty ? findTags(inner, 'filter', filters.end, endOf(inner, filters)) : [];
  return {
    kind: 'values',
    values: listed.map(filter => wordsAttr(filter, 'val') ?? ''),
    blank: flagAttr(filters, 'blank'),
    dates,
    ...(extDates ? { extDates } : {}),
  };
}

function conditions(inner: string, custom: TagRecord): SiftedBy {
  const read = findTags(inner, 'customFilter').map(one => ({
    op: (attr(one, 'operator') ?? 'equal') as SiftOperator,
    val: wordsAttr(one, 'val') ?? '',
  }));
  // This check is what makes the cast of op above hold. No condition at all, or three of them,
  // gives UNKNOWN too.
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
  // Each round jumps to the end of the child just read, so nested elements are never seen as
  // children. Where no tag can be read, it moves on by one character, which keeps the loop from
  // standing still. A self-closed autoFilter starts at -1 and has no round.
  for (let at = tag.empty ? -1 : text.indexOf('<', tag.end); at >= 0 && at < end; ) {
    const child = readTag(text, at);
    const next = child ? endOf(text, child) : at + 1;
    if (child?.local === 'filterColumn') columns.push(readColumn(text, child));
    if (child?.local === 'sortState') sortState = text.slice(child.start, next);
    at = text.indexOf('<', next);
  }
  const ref = attr(tag, 'ref') ?? '';
  const head = text.slice(tag.start, tag.end);
  return { ref, area: parseRange(ref), columns, sortState, head };
}

/** Whether a sift as read, or as it stands, keeps rows back: it has data rows, and a column that sifts. */
export const keepsBack = ({ area, columns }: Pick<AutoFilter, 'area' | 'columns'>): boolean =>
  area !== null && area.bottom > area.top && columns.some(column => column.kind !== 'none');

// ---- Writing --------------------------------------------------------------------------------------------------------

/** Where Excel keeps sorts and dates picked from a list; the parts it is written in know it by this prefix. */
const RICH_DATA = ' xmlns:xlrd2="http://schemas.microsoft.com/office/spreadsheetml/2017/richdata2"';

type Values = Extract<SiftColumn, { readonly kind: 'values' }>;

const dateItem = (name: string, { year, month, day, group }: SiftDate): string => {
  // Only the parts that the grouping needs are written: a month gives year and month, without a
  // day. Reading fills a part left out with 0.
  const attrs: [string, string][] = [['year', String(year)]];
  if (group !== 'year') attrs.push(['month', String(month)]);
  if (group === 'day') attrs.push(['day', String(day)]);
  return `<${name}${attrsMarkup([...attrs, ['dateTimeGrouping', group]])}/>`;
};

/**
 * A column holds one element, so dates go into the extension only where nothing else is picked: beside values they are
 * written among them, where every Excel reads them too.
 */
function valuesXml({ values, blank, dates, colId }: Values, p: string): string {
  if (values.length === 0 && !blank && dates.length > 0) {
    // The prefix is fixed here and not p, because RICH_DATA declares it on the ext element around
    // these items.
    const items = dates.map(date => dateItem('xlrd2:dateGroupItem', date)).join('');
    const column = `<xlrd2:filterColumn colId="${colId}"><xlrd2:filters>${items}</xlrd2:filters></xlrd2:filterColumn>`;
    return `<${p}extLst><${p}ext uri="${DATES_URI}"${RICH_DATA}>${column}</${p}ext></${p}extLst>`;
  }
  const items = [
    ...values.map(value => `<${p}filter val="${escapeAttr(value)}"/>`),
    ...dates.map(date => dateItem(`${p}dateGroupItem`, date)),
  ].join('');
  // With only blanks picked this gives a self-closed filters with blank="1". With nothing picked
  // the empty element is still written, so the column reads back as 'values' and not as 'none'.
  const tag = `<${p}filters${blank ? ' blank="1"' : ''}`;
  return items === '' ? `${tag}/>` : `${tag}>${items}</${p}filters>`;
}

function innerXml(column: SiftColumn, p: string): string | null {
  switch (column.kind) {
    case 'values':
      return valuesXml(column, p);
    case 'custom': {
      const items = column.conditions.map(({ op, val }) => {
        // Left out for 'equal', which is what conditions() assumes when the attribute is missing.
        const operator = op === 'equal' ? '' : ` operator="${op}"`;
        return `<${p}customFilter${operator} val="${escapeAttr(val)}"/>`;
      });
      return `<${p}customFilters${column.and ? ' and="1"' : ''}>${items.join('')}</${p}customFilters>`;
    }
    case 'top': {
      const { top, percent, val, filterVal } = column;
      const last = filterVal === null ? '' : ` filterVal="${filterVal}"`;
      return `<${p}top10${top ? '' : ' top="0"'}${percent ? ' percent="1"' : ''} val="${val}"${last}/>`;
    }
    case 'average':
      return `<${p}dynamicFilter type="${column.above ? 'above' : 'below'}Average" val="${column.val ?? 0}"/>`;
    case 'colour':
      return `<${p}colorFilter dxfId="${column.dxfId}"${column.font ? ' cellColor="0"' : ''}/>`;
    // Null tells columnXml() to fall back on the kept markup.
    default:
      return null;
  }
}

/** One column; `p` is the prefix of the part's elements with its colon. */
export function columnXml(column: SiftColumn, p = ''): string {
  // Markup built from the kind wins over the kept xml, so an edited column does not go out in its
  // old form.
  const inner = innerXml(column, p);
  if (inner !== null) return `<${p}filterColumn colId="${column.colId}">${inner}</${p}filterColumn>`;
  if (column.xml === null) throw new Error(`sift: a column of the kind ${column.kind} without its markup`);
  return column.xml;
}

type SiftWritten = {
  readonly p: string;
  /** The start tag that it had. */
  readonly head: string | null;
  readonly ref: string;
  readonly columns: readonly SiftColumn[];
  readonly sortState: string | null;
};

export function autoFilterXml({ p, head, ref, columns, sortState }: SiftWritten): string {
  // The closing tag must match the start tag, so the name comes from the old head where there is
  // one, whatever p says.
  const name = head === null ? `${p}autoFilter` : (readTag(head, 0)?.name ?? `${p}autoFilter`);
  // Sets ref while the head's other attributes stay, then cuts off ">" or "/>", because the last
  // line decides anew whether the element has content.
  const tag = tagWithAttr(head ?? `<${name}>`, 'ref', ref, []).replace(/\s*\/?>$/, '');
  // Copied first, since sort works in place and would reorder the caller's array.
  const inner = [...columns]
    .sort((a, b) => a.colId - b.colId)
    .map(column => (column.unchanged && column.xml !== null ? column.xml : columnXml(column, p)))
    .join('');
  return inner === '' && sortState === null ? `${tag}/>` : `${tag}>${inner}${sortState ?? ''}</${name}>`;
}

/** The format that a colour sift names, for a fill as for a text's colour; `rgb` with its alpha. */
export const colourDxf = (rgb: string | null, p = ''): string =>
  rgb === null
    ? `<${p}dxf/>`
    : `<${p}dxf><${p}fill><${p}patternFill patternType="solid"><${p}fgColor rgb="${rgb}"/><${p}bgColor rgb="FFFFFFFF"/>` +
      `</${p}patternFill></${p}fill></${p}dxf>`;

/** What Excel writes of a sort; `prefix` without its colon. */
export function sortNoteXml({ ref, keys, across, matchCase }: SortNote['data'], prefix = ''): string {
  const p = withColon(prefix);
  // The conditions follow the order of the keys, so the first key stays the leading one.
  const conditions = keys.map(
    key => `<${p}sortCondition${key.descending ? ' descending="1"' : ''} ref="${escapeAttr(key.ref)}"/>`,
  );
  const how = `${across ? ' columnSort="1"' : ''}${matchCase ? ' caseSensitive="1"' : ''}`;
  return `<${p}sortState${how} ref="${escapeAttr(ref)}"${RICH_DATA}>${conditions.join('')}</${p}sortState>`;
}
