/**
 * The sheet on which rows or columns were inserted or deleted, read back: every cell, row and column is where the change
 * puts it, every list that names cells names the same ones, and nothing else changed.
 */
import { colName, parseRef } from '../read/sheet.ts';
import { attr, findTag, findTags, findTagsAmong, isTrue, numberAttr, numberIn } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';
import { MAX_COL } from '../read/view.ts';
import { moveArea, unmoveIndex } from '../write/refshift.ts';
import type { LineChange } from '../write/types.ts';
import { cellProblems } from './shiftedcells.ts';
import { ANCHORED_LISTS, type Child, countProblems, LISTS, listProblems } from './shiftedlists.ts';
import {
  areaIn,
  areasIn,
  isNew,
  movedRef,
  placeAfter,
  type ReadSheet,
  type ReadsChanged,
  readSheet,
  type ShiftedSides,
  sameAttrs,
  saysAreas,
  type TagPair,
} from './shiftread.ts';
import { cellsEnd } from './skeleton.ts';
import { cellRef, childrenIn, cutOut, endOf, type Span, spanAt } from './text.ts';

/** The phrases, each to follow the sheet's name. */
export function shiftedSheetProblems(was: string, now: string, change: LineChange, own: ReadsChanged): string[] {
  const sides: ShiftedSides = { was: readSheet(was), now: readSheet(now), change, own };
  const before = tailOf(sides.was);
  const after = tailOf(sides.now);
  return [
    ...cellProblems(sides),
    ...columnProblems(sides),
    ...dimensionProblems(sides),
    ...viewProblems(sides),
    ...(restOf(sides.was, before) === restOf(sides.now, after) &&
    keepsOrder(headOf(sides.was), headOf(sides.now)) &&
    keepsOrder(before, after)
      ? []
      : ['something besides its cells, columns, views and the lists that hold cell addresses changed']),
    ...listProblems(sides, before, after),
    ...countProblems(sides),
  ];
}

// ---- Columns ------------------------------------------------------------------------------------------------------------------

type ColumnSpan = { readonly min: number; readonly max: number; readonly attrs: ReadonlyMap<string, string> };

const columnsOf = ({ text, scan }: ReadSheet): ColumnSpan[] =>
  findTags(text, 'col', 0, scan.data.start).map(tag => {
    const min = numberAttr(tag, 'min') || 1;
    return { min, max: numberAttr(tag, 'max') || min, attrs: tag.attrs };
  });

function columnProblems({ was, now, change }: ShiftedSides): string[] {
  const [before, after] = [columnsOf(was), columnsOf(now)];
  if (before.length + after.length === 0) return [];
  const { axis, at, count, insert } = change;
  const problems: string[] = [];
  for (const [n, { min, max }] of after.entries()) {
    const last = after[n - 1];
    if (last !== undefined && (min <= last.max || max < min)) problems.push('its columns are out of order, or overlap');
  }
  const points = new Set<number>();
  for (const { min, max } of [...before, ...after]) {
    for (const point of [min - 1, min, max, max + 1, min + count, max + count]) points.add(point);
  }
  if (axis === 'col') for (let col = at - 1; col <= at + count; col++) points.add(col);

  const [oldAt, newAt] = [spanAt(before), spanAt(after)];
  const same = (old: ColumnSpan | null, got: ColumnSpan | null, except: readonly string[]): boolean =>
    old === null || got === null ? old === got : sameAttrs(old.attrs, got.attrs, except);
  /** Like its neighbour but for the hiding, and a standard column beside one that is stored without a width. */
  const fresh = (got: ColumnSpan | null): boolean => {
    const beside = oldAt(at - 1);
    const bare = isTrue(beside?.attrs.get('hidden') ?? null) && Number(beside?.attrs.get('width')) === 0;
    return same(bare ? null : beside, got, ['min', 'max', 'hidden']) && !isTrue(got?.attrs.get('hidden') ?? null);
  };
  for (const col of [...points].filter(point => point >= 1 && point <= MAX_COL).sort((a, b) => a - b)) {
    const got = newAt(col);
    const right =
      axis === 'col' && insert && isNew(col, change)
        ? fresh(got)
        : same(oldAt(axis === 'col' ? unmoveIndex(col, change) : col), got, ['min', 'max']);
    if (!right) problems.push(`column ${colName(col)} is not as the change leaves it`);
  }
  return problems;
}

// ---- The dimension and the views ------------------------------------------------------------------------------------------------

function dimensionProblems({ was, now, change }: ShiftedSides): string[] {
  const old = findTag(was.text, 'dimension', 0, was.scan.data.start);
  const got = findTag(now.text, 'dimension', 0, now.scan.data.start);
  if (old === null || got === null) return old === got ? [] : ['its dimension came or went'];
  const [ref, refNow] = [attr(old, 'ref'), attr(got, 'ref')];
  const area = areaIn(ref);
  const moved = area && moveArea(area, change);
  const right = moved ? movedRef(ref, refNow, change) : refNow === 'A1' || (area === null && ref === refNow);
  return right && sameAttrs(old.attrs, got.attrs, ['ref']) ? [] : ['its dimension is not where the change puts it'];
}

/** Where a cell that a view names goes: the first line of the change, when its own is deleted. */
function followed(ref: string, change: LineChange): string {
  const cell = parseRef(ref);
  if (cell === null) return ref;
  const to =
    placeAfter(cell, change) ?? (change.axis === 'row' ? { ...cell, row: change.at } : { ...cell, col: change.at });
  return cellRef(to.row, to.col);
}

function viewProblems({ was, now, change }: ShiftedSides): string[] {
  const tagsIn = ({ text, scan }: ReadSheet, local: string): TagRecord[] => findTags(text, local, 0, scan.data.start);
  const pairOf = (local: string): TagPair => ({ old: tagsIn(was, local), got: tagsIn(now, local) });
  const views = pairOf('sheetView');
  const panes = pairOf('pane');
  const selections = pairOf('selection');
  if ([views, panes, selections].some(({ old, got }) => old.length !== got.length)) return ['its views changed'];

  const problems: string[] = [];
  const each = ({ old, got }: TagPair, right: (old: TagRecord, got: TagRecord) => boolean, says: string): void => {
    for (const [at, tag] of old.entries()) if (!right(tag, got[at] as TagRecord)) problems.push(says);
  };
  const follows = (old: TagRecord, got: TagRecord, name: string): boolean => {
    const ref = attr(old, name);
    return attr(got, name) === (ref && followed(ref, change));
  };
  each(views, (old, got) => JSON.stringify([...old.attrs]) === JSON.stringify([...got.attrs]), 'a view changed');
  const split = change.axis === 'row' ? 'ySplit' : 'xSplit';
  each(
    panes,
    (old, got) =>
      splitAfter(old, split, change) === attr(got, split) &&
      follows(old, got, 'topLeftCell') &&
      sameAttrs(old.attrs, got.attrs, [split, 'topLeftCell']),
    'its frozen panes are not as the change leaves them',
  );
  each(
    selections,
    (old, got) =>
      follows(old, got, 'activeCell') &&
      selected(old, got, change) &&
      sameAttrs(old.attrs, got.attrs, ['activeCell', 'sqref']),
    'its selection is not where the change puts it',
  );
  return problems;
}

function splitAfter(pane: TagRecord, split: string, { at, count, insert }: LineChange): string | null {
  const written = attr(pane, split);
  const frozen = attr(pane, 'state')?.includes('frozen') ? (numberIn(written) ?? 0) : 0;
  if (frozen === 0 || at > frozen) return written;
  return String(insert ? frozen + count : frozen - Math.min(count, frozen - at + 1));
}

function selected(old: TagRecord, got: TagRecord, change: LineChange): boolean {
  const [list, listNow] = [attr(old, 'sqref'), attr(got, 'sqref')];
  if (list === null || listNow === null) return list === listNow;
  const areas = areasIn(list);
  const left = areas.flatMap(area => moveArea(area, change) ?? []);
  return left.length === 0 ? listNow === (attr(got, 'activeCell') ?? 'A1') : saysAreas(list, listNow, areas, left);
}

// ---- What stands around the lists -------------------------------------------------------------------------------------------------

/** The sheet's own elements after its cells. */
function tailOf({ text, scan }: ReadSheet): readonly Child[] {
  return childrenIn(text, cellsEnd(text, findTag(text, 'sheetData'), scan), text.length);
}

/** Those before them. */
const headOf = ({ text }: ReadSheet): readonly Child[] =>
  childrenIn(text, findTag(text, 'worksheet')?.end ?? 0, findTag(text, 'sheetData')?.start ?? text.length);

/** Everything that no row or column change may alter. A list that the change empties goes, and an extension with it. */
function restOf({ text, scan }: ReadSheet, tail: readonly Child[]): string {
  const { start } = scan.data;
  const table = findTag(text, 'sheetData');
  const cuts: Span[] = table === null ? [] : [[table.end, table.empty ? table.end : scan.data.end]];
  for (const tag of findTagsAmong(text, new Set(['cols', 'sheetViews', 'dimension']), 0, table?.start ?? start)) {
    cuts.push([tag.start, endOf(text, tag)]);
  }
  for (const { tag, start: from, end } of tail) {
    if (LISTS.has(tag.local)) cuts.push([from, end]);
    if (tag.local !== 'extLst') continue;
    const extensions = childrenIn(text, tag.end, end);
    const moved = extensions.filter(ext => findTagsAmong(text, ANCHORED_LISTS, ext.tag.end, ext.end).length > 0);
    if (moved.length === extensions.length) cuts.push([from, end]);
    else cuts.push(...moved.map(ext => [ext.start, ext.end] as const));
  }
  return cutOut(text, cuts);
}

/** A list may go; what stays is in the order it was. */
function keepsOrder(before: readonly Child[], after: readonly Child[]): boolean {
  let at = 0;
  return after.every(({ tag }) => {
    while (at < before.length && before[at]?.tag.name !== tag.name) at++;
    return at++ < before.length;
  });
}
