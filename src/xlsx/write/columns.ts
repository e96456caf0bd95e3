/** The columns of a worksheet, written as its column list: a run of alike columns is one element. */
import { firstFrom } from '../read/ordered.ts';
import { findTag, findTags, readTag } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';
import { closeOf, endOf } from './elements.ts';
import { attrsMarkup, COL_ORDER, numberText, placeInOrder } from './splice.ts';
import type { Attribute, ColumnElement, OutlineColumn, ShownColumn, Splice } from './types.ts';

const LAST_COL = 16_384;

const NO_TABLE = 'This sheet has no cell table in it, so its columns cannot be changed here.';
const UNUSUAL_COLUMNS =
  "This sheet's columns are written in a way this app does not change yet, so their widths are left as they are.";

/** Why the sheet's columns cannot be written, or null when they can. */
export function colsProblem(text: string): string | null {
  const table = findTag(text, 'sheetData');
  if (!table) return NO_TABLE;
  const lists = findTags(text, 'cols', 0, table.start);
  if (lists.length > 1) return UNUSUAL_COLUMNS;
  let last = 0;
  for (const { tag, min, max } of lists[0] ? colsOf(text, lists[0]) : []) {
    const holds = !tag.empty && text.slice(tag.end, closeOf(text, tag)?.at).trim() !== '';
    const whole = Number.isInteger(min) && Number.isInteger(max);
    if (holds || !whole || max < min || max > LAST_COL || min <= last) return UNUSUAL_COLUMNS;
    last = max;
  }
  return null;
}

/** Whether the sheet's columns can be moved: their places are rewritten where they stand. */
export function colsMove(text: string): boolean {
  const table = findTag(text, 'sheetData');
  const placed = ({ attrs }: TagRecord): boolean => attrs.has('min') && attrs.has('max');
  return colsProblem(text) === null && findTags(text, 'col', 0, table?.start).every(placed);
}

/** The column elements of a column list, in the order written. */
function colsOf(text: string, list: TagRecord): ColumnElement[] {
  if (list.empty) return [];
  return findTags(text, 'col', list.end, closeOf(text, list)?.at).map(tag => {
    const min = Number(tag.attrs.get('min') ?? 1);
    const max = Number(tag.attrs.get('max') ?? min);
    return { tag, min, max };
  });
}

/** The splice that writes the column list, or null when nothing changes. Maps go from a column to what it is given. */
export function colsSplice(
  text: string,
  widths?: ReadonlyMap<number, number> | null,
  styles?: ReadonlyMap<number, number> | null,
  defaultWidth?: number | null,
  shown?: ReadonlyMap<number, ShownColumn> | null,
  fitted?: ReadonlySet<number> | null,
  outline?: ReadonlyMap<number, OutlineColumn> | null,
): Splice | null {
  const problem = colsProblem(text);
  if (problem !== null) throw new Error(`edit: refusing to write columns — ${problem}`);
  const table = findTag(text, 'sheetData')!;
  const list = findTag(text, 'cols', 0, table.start);
  const elements = list ? colsOf(text, list) : [];

  const changed = [widths, styles, shown, outline].flatMap(map => [...(map?.keys() ?? [])]);
  const columns = [...new Set(changed)].sort((a, b) => a - b);

  /** What a column is given, so that neighbours given the same are written as one element; "" for nothing. */
  const givenTo = (column: number): string => {
    const seen = shown?.get(column);
    const width = widths?.get(column);
    const size = seen
      ? `shown ${seen.width} ${seen.hidden} ${seen.custom}`
      : width === undefined
        ? ''
        : `width ${width} ${fitted?.has(column) ?? false}`;
    const style = styles?.get(column);
    const group = outline?.get(column);
    if (size === '' && style === undefined && !group) return '';
    return `${size}|${style ?? ''}|${group ? `${group.level} ${group.collapsed}` : ''}`;
  };

  const runMarkup = (min: number, max: number, own: ColumnElement | null): string => {
    const set = new Map([
      ['min', String(min)],
      ['max', String(max)],
    ]);
    const drop = new Set<string>();
    const flag = (name: string, on: boolean) => (on ? set.set(name, '1') : drop.add(name));
    const seen = shown?.get(min);
    const width = widths?.get(min);
    if (seen) {
      set.set('width', numberText(seen.width));
      flag('customWidth', seen.custom);
      flag('hidden', seen.hidden);
      drop.add('bestFit');
    } else if (width !== undefined) {
      set.set('width', numberText(width));
      set.set('customWidth', '1');
      flag('bestFit', fitted?.has(min) ?? false);
    } else if (own === null) {
      if (defaultWidth === undefined || defaultWidth === null) {
        throw new Error('edit: a column given a format needs the width to write it at');
      }
      set.set('width', numberText(defaultWidth));
    }
    const style = styles?.get(min);
    if (style === 0) drop.add('style');
    else if (style !== undefined) set.set('style', String(style));
    const group = outline?.get(min);
    if (group) {
      if (group.level > 0) set.set('outlineLevel', String(group.level));
      else drop.add('outlineLevel');
      flag('collapsed', group.collapsed);
    }
    const markup = colTag(own?.tag.attrs ?? [], set, drop);
    return group && saysNothing(markup, defaultWidth) ? '' : markup;
  };

  /** A stretch of columns under one element, or under none. */
  const segment = (min: number, max: number, own: ColumnElement | null): string => {
    if (min > max) return '';
    let next = firstFrom(columns, min);
    if (next === columns.length || columns[next]! > max) {
      return own ? text.slice(own.tag.start, endOf(text, own.tag)) : '';
    }
    let markup = '';
    let column = min;
    while (column <= max) {
      const given = givenTo(column);
      let end = column;
      if (given === '') {
        // Columns between two changed ones are alike.
        while (next < columns.length && (columns[next]! < column || givenTo(columns[next]!) === '')) next++;
        end = Math.min(max, (columns[next] ?? max + 1) - 1);
        if (own)
          markup += colTag(
            own.tag.attrs,
            new Map([
              ['min', String(column)],
              ['max', String(end)],
            ]),
            new Set(),
          );
      } else {
        while (end < max && givenTo(end + 1) === given) end++;
        markup += runMarkup(column, end, own);
      }
      column = end + 1;
      while (next < columns.length && columns[next]! < column) next++;
    }
    return markup;
  };

  let inner = '';
  let column = 1;
  for (const element of elements) {
    inner += segment(column, element.min - 1, null) + segment(element.min, element.max, element);
    column = element.max + 1;
  }
  inner += segment(column, LAST_COL, null);

  if (!list) {
    return inner === '' ? null : { at: table.start, end: table.start, insert: `<cols>${inner}</cols>` };
  }
  const close = closeOf(text, list) ?? { at: list.end, end: list.end };
  // The file format has no empty column list.
  if (inner === '') return { at: list.start, end: close.end, insert: '' };
  if (list.empty) return { at: list.start, end: list.end, insert: `<${list.name}>${inner}</${list.name}>` };
  return inner === text.slice(list.end, close.at) ? null : { at: list.end, end: close.at, insert: inner };
}

/** One column element, from the attributes it had, those that are set and those that go. */
function colTag(own: Iterable<Attribute>, set: ReadonlyMap<string, string>, drop: ReadonlySet<string>): string {
  const attrs: Attribute[] = [...own]
    .filter(([name]) => !drop.has(name))
    .map(([name, value]) => [name, set.get(name) ?? value]);
  for (const [name, value] of set) {
    if (attrs.some(([other]) => other === name)) continue;
    const names = attrs.map(([other]) => other);
    attrs.splice(placeInOrder(names, name, COL_ORDER), 0, [name, value]);
  }
  return `<col${attrsMarkup(attrs)}/>`;
}

/** Whether a column element only repeats what a column without one has. */
function saysNothing(markup: string, defaultWidth: number | null | undefined): boolean {
  const attrs = readTag(markup, 0)!.attrs;
  if (defaultWidth === undefined || defaultWidth === null) return false;
  return attrs.size === 3 && attrs.has('min') && attrs.has('max') && Number(attrs.get('width')) === defaultWidth;
}
