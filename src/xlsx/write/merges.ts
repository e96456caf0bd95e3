/** A sheet's list of joined cells, written as they are to stand: each that stays keeps its own markup. */
import { areaText } from '../read/areas.ts';
import { parseRange } from '../read/sheet.ts';
import { findTags } from '../read/tags.ts';
import type { Area } from '../read/types.ts';
import { cellTableOf, closeOf, endOf } from './elements.ts';
import { AFTER_DATA, topLevelFrom } from './sheetxml.ts';
import { opened, prefixOf, tagWithAttr, withColon } from './splice.ts';
import type { Splice } from './types.ts';

/** The elements after the cell table that a new list of joined cells follows. */
const BEFORE_MERGES = AFTER_DATA.slice(0, AFTER_DATA.indexOf('mergeCells'));

/**
 * The splice that writes the joined areas, in the order given; null when nothing changes. `inCells` may name a place
 * known to lie inside the cell table, or at its end.
 */
export function mergesSplice(text: string, merges: readonly Area[], inCells = 0): Splice | null {
  const table = cellTableOf(text, inCells);
  if (!table) throw new Error('edit: a sheet with no cell table');
  const elements = topLevelFrom(text, table.close.end);
  const list = elements.find(one => one.local === 'mergeCells');
  if (!list) {
    if (merges.length === 0) return null;
    const prefix = withColon(prefixOf(table.tag.name));
    const at = elements.findLast(one => BEFORE_MERGES.includes(one.local))?.end ?? table.close.end;
    const items = merges.map(area => mergeItem(`${prefix}mergeCell`, area)).join('');
    const insert = `<${prefix}mergeCells count="${merges.length}">${items}</${prefix}mergeCells>`;
    return { at, end: at, insert };
  }
  if (merges.length === 0) return { at: list.start, end: list.end, insert: '' };

  const close = closeOf(text, list.tag)?.at ?? list.end;
  const old = list.tag.empty ? [] : findTags(text, 'mergeCell', list.tag.end, close);
  const kept = new Map<string, string>();
  for (const tag of old) {
    const area = parseRange(tag.attrs.get('ref') ?? '');
    const key = area && areaText(area);
    if (key && !kept.has(key)) kept.set(key, text.slice(tag.start, endOf(text, tag)));
  }
  const name = old[0]?.name ?? `${withColon(prefixOf(list.name))}mergeCell`;
  const items = merges.map(area => kept.get(areaText(area)) ?? mergeItem(name, area)).join('');
  const start = text.slice(list.tag.start, list.tag.end);
  const counted = list.tag.attrs.has('count') ? tagWithAttr(start, 'count', String(merges.length), []) : start;
  const insert = `${opened(counted)}${items}</${list.name}>`;
  return insert === text.slice(list.start, list.end) ? null : { at: list.start, end: list.end, insert };
}

function mergeItem(name: string, area: Area): string {
  return `<${name} ref="${areaText(area)}"/>`;
}
