/**
 * One worksheet part when rows or columns are inserted or deleted, on it or on a sheet that its formulas read.
 *
 * Everything is spliced into the text as it stood before the change. The gate has refused before what cannot be written
 * exactly; where such a case reaches this module all the same, it throws and writes nothing.
 */

import { areaText, isOneCell } from '../read/areas.ts';
import { addAll } from '../read/lists.ts';
import { type LineCounts, mainCorner, mainPartOf } from '../read/panes.ts';
import { parseRange, parseRef } from '../read/sheet.ts';
import { eachTagAmong, findTag, findTags, findTagsAmong, isTrue, numberAttr } from '../read/tags.ts';
import type { Area, CellPlace, Splice, TagRecord } from '../read/types.ts';
import { cellRef } from '../read/view.ts';
import { cellTableOf, closeOf, endOf } from './elements.ts';
import { formulaElements, mayNameSheets } from './formulaelements.ts';
import { axisEnd, lastLine, moveArea, moveIndex, moveSpan, type OnSheet, shiftFormula } from './refshift.ts';
import { type TopElement, tagWith, topLevelFrom } from './sheetxml.ts';
import { SHEET_FORMULAS } from './shiftparts.ts';
import { anchoredItem, anchoredSplices, areasOf, movedSqref } from './shiftrules.ts';
import { drawnSplices, sparklineSplices } from './sparklines.ts';
import { applySplices, attrValueSpan, encodeFormula, tagWithAttr, valueAt } from './splice.ts';
import type { LineChange } from './types.ts';

/**
 * Where everything after the cells begins; 0 for a sheet without any. `inCells` may name a place known to lie among them.
 */
export const afterCells = (text: string, inCells = 0): number => cellTableOf(text, inCells)?.close.end ?? 0;

/** The splice that gives an attribute a new value; none when it has that value already. */
function attrSplice(text: string, tag: TagRecord, name: string, value: string): readonly Splice[] {
  const span = attrValueSpan(text, tag.start, tag.end, name);
  if (span === null) throw new Error(`edit: no ${name} to set`);
  return tag.attrs.get(name) === value ? [] : [{ at: span[0], end: span[1], insert: valueAt(text, span[0], value) }];
}

// ---- The sheet that changes ----

/** What stands around the cells of the sheet that changes; `text` has none between the tags of its cell table. */
export function shiftAround(text: string, change: LineChange, onSheet: OnSheet): string {
  const from = afterCells(text);
  if (from === 0) throw new Error('edit: a sheet with no cell table');
  const splices = [
    ...headSplices(text, change),
    ...topLevelFrom(text, from).flatMap(element => elementSplices(text, element, change, onSheet)),
  ];
  return applySplices(text, splices, 'row and column');
}

const cellAfter =
  (change: LineChange) =>
  ({ row, col }: CellPlace): CellPlace | null => {
    const to = moveIndex(change.axis === 'row' ? row : col, change);
    if (to === null) return null;
    return change.axis === 'row' ? { row: to, col } : { row, col: to };
  };

// ---- What stands before the cells ----

const VIEW_TAGS: ReadonlySet<string> = new Set(['sheetView', 'pane', 'selection']);
const CUSTOM_VIEWS: ReadonlySet<string> = new Set(['customSheetView', 'selection']);

function headSplices(text: string, change: LineChange): readonly Splice[] {
  const end = cellTableOf(text)!.tag.start;
  const splices: Splice[] = [];
  const dimension = findTag(text, 'dimension', 0, end);
  const ref = dimension?.attrs.get('ref');
  if (dimension && ref !== undefined) {
    const area = parseRange(ref);
    const moved = area && moveArea(area, change);
    splices.push(...attrSplice(text, dimension, 'ref', moved ? areaText(moved) : 'A1'));
  }
  let unpinned: Unpinned | null = null;
  for (const tag of findTagsAmong(text, VIEW_TAGS, 0, end)) {
    if (tag.local === 'sheetView') unpinned = null;
    else if (tag.local === 'pane') {
      unpinned = unpinnedBy(tag, change);
      splices.push(...paneSplices(text, tag, change));
    } else if (unpinned === null) splices.push(...selectionSplices(text, tag, change));
    else if (tag.attrs.get('pane') !== unpinned.was) splices.push({ at: tag.start, end: endOf(text, tag), insert: '' });
    else splices.push(...selectionSplices(text, tag, change, unpinned.now));
  }
  if (change.axis === 'col') addAll(splices, columnSplices(text, end, change));
  return splices;
}

/** A cell's new place; a cell that went is followed by the one that took its place. */
export function followed(ref: string, change: LineChange): string | null {
  const cell = parseRef(ref);
  if (!cell) return null;
  const at = Math.min(change.at, axisEnd(change));
  const { row, col } = cellAfter(change)(cell) ?? (change.axis === 'row' ? { ...cell, row: at } : { ...cell, col: at });
  return cellRef(row, col);
}

/** The main part of a window whose last pinned row or column went: of the others' selections none is left. */
type Unpinned = { readonly was: string | null; readonly now: string | null };

/** How many rows and columns are pinned once lines were put in among them, or taken out. */
export function pinsAfter(pins: LineCounts, change: LineChange): LineCounts {
  const counted = change.axis === 'row' ? 'rows' : 'cols';
  const held = pins[counted];
  if (change.at > held) return pins;
  const now = change.insert ? held + change.count : held - (Math.min(held, lastLine(change)) - change.at + 1);
  return { ...pins, [counted]: now };
}

function pinsIn({ attrs }: TagRecord): LineCounts {
  const held = (split: string): number =>
    attrs.get('state')?.includes('frozen') ? Number(attrs.get(split) ?? 0) || 0 : 0;
  return { rows: held('ySplit'), cols: held('xSplit') };
}

function unpinnedBy(pane: TagRecord, change: LineChange): Unpinned | null {
  const pins = pinsIn(pane);
  const [was, now] = [mainPartOf(pins), mainPartOf(pinsAfter(pins, change))];
  return was === now ? null : { was, now };
}

const PANE_ORDER = ['xSplit', 'ySplit', 'topLeftCell', 'activePane', 'state'];

function paneSplices(text: string, tag: TagRecord, change: LineChange): readonly Splice[] {
  const split = change.axis === 'row' ? 'ySplit' : 'xSplit';
  const pins = pinsIn(tag);
  const left = pinsAfter(pins, change);
  const part = mainPartOf(left);
  if (part === mainPartOf(pins)) {
    const count = String(change.axis === 'row' ? left.rows : left.cols);
    return [...(left === pins ? [] : attrSplice(text, tag, split, count)), ...topLeftSplices(text, tag, change)];
  }
  // Excel repairs a file whose pane holds nothing.
  if (part === null) return [{ at: tag.start, end: endOf(text, tag), insert: '' }];
  const corner = parseRef(followed(tag.attrs.get('topLeftCell') ?? '', change));
  const main = corner && mainCorner(left, corner);
  const changes = new Map([
    [split, null],
    ['topLeftCell', main && cellRef(main.row, main.col)],
    ['activePane', part],
  ]);
  return [{ at: tag.start, end: tag.end, insert: tagWith(text.slice(tag.start, tag.end), changes, PANE_ORDER) }];
}

function topLeftSplices(text: string, tag: TagRecord, change: LineChange): readonly Splice[] {
  const topLeft = followed(tag.attrs.get('topLeftCell') ?? '', change);
  return topLeft === null ? [] : attrSplice(text, tag, 'topLeftCell', topLeft);
}

/** What is chosen in a part of a window; both are A1 where the file names none. */
type Chosen = {
  readonly activeCell: string;
  readonly sqref: string;
  /** Which of the blocks holds the active cell, from 0. */
  readonly block: number;
};

/** What is chosen moves with its cells. The active cell stays one of them: Excel refuses a file where it is not. */
export function chosenAfter({ activeCell, sqref, block }: Chosen, change: LineChange): Chosen {
  const active = parseRef(followed(activeCell, change));
  const moved = areasOf(sqref).map(area => moveArea(area, change));
  const left = moved.filter(area => area !== null);
  if (active === null) return { activeCell, sqref: movedSqref(sqref, change) ?? sqref, block };
  const own = moved[block] ?? left[0];
  if (own === undefined)
    return { activeCell: cellRef(active.row, active.col), sqref: cellRef(active.row, active.col), block: 0 };
  const row = Math.min(Math.max(active.row, own.top), own.bottom);
  const col = Math.min(Math.max(active.col, own.left), own.right);
  return { activeCell: cellRef(row, col), sqref: movedSqref(sqref, change)!, block: left.indexOf(own) };
}

const SELECTION_ORDER = ['pane', 'activeCell', 'activeCellId', 'sqref'];

/** `part` is the part of the window that it is of now. */
function selectionSplices(
  text: string,
  tag: TagRecord,
  change: LineChange,
  part = tag.attrs.get('pane') ?? null,
): readonly Splice[] {
  const { attrs } = tag;
  const written = (changes: ReadonlyMap<string, string | null>): Splice => ({
    at: tag.start,
    end: tag.end,
    insert: tagWith(text.slice(tag.start, tag.end), changes, SELECTION_ORDER),
  });
  // The first cell of a part of the window stays that.
  if (!attrs.has('activeCell') && !attrs.has('sqref')) return [written(new Map([['pane', part]]))];
  const was = {
    activeCell: attrs.get('activeCell') ?? 'A1',
    sqref: attrs.get('sqref') ?? 'A1',
    block: numberAttr(tag, 'activeCellId') ?? 0,
  };
  const now = chosenAfter(was, change);
  const said = (name: string, value: string, usual: string): readonly [string, string][] =>
    attrs.has(name) || value !== usual ? [[name, value]] : [];
  const changes = new Map<string, string | null>([
    ['pane', part],
    ...said('activeCell', now.activeCell, 'A1'),
    ...said('activeCellId', String(now.block), '0'),
    ...said('sqref', now.sqref, 'A1'),
  ]);
  return [written(changes)];
}

/** Columns move with their widths; inserted ones are like the column to their left, but never hidden. */
function columnSplices(text: string, end: number, change: LineChange): readonly Splice[] {
  const { at, count, insert } = change;
  const splices: Splice[] = [];
  for (const list of findTags(text, 'cols', 0, end)) {
    const close = closeOf(text, list);
    const tags = close ? findTags(text, 'col', list.end, close.at) : [];
    const own: Splice[] = [];
    let left = 0;
    for (const tag of tags) {
      const min = Number(tag.attrs.get('min'));
      const max = Number(tag.attrs.get('max') ?? min);
      const span = moveSpan(min, max, change);
      const whole = { at: tag.start, end: closeOf(text, tag)?.end ?? tag.end };
      if (!span) {
        own.push({ ...whole, insert: '' });
        continue;
      }
      left++;
      const beside = insert && at > 1 && min < at && max >= at - 1;
      if (!beside || !isTrue(tag.attrs.get('hidden') ?? null)) {
        const last = beside && max === at - 1 ? max + count : span[1];
        own.push(...attrSplice(text, tag, 'min', String(span[0])), ...attrSplice(text, tag, 'max', String(last)));
        continue;
      }
      const markup = text.slice(tag.start, whole.end);
      const over = (from: number, to: number, hidden: boolean): string => {
        const ranged = tagWithAttr(tagWithAttr(markup, 'min', String(from), []), 'max', String(to), []);
        return hidden ? ranged : tagWithAttr(ranged, 'hidden', null, []);
      };
      // A hidden column of the standard width is stored with none: the new one is a standard column, too.
      const fresh = Number(tag.attrs.get('width')) === 0 ? '' : over(at, at + count - 1, false);
      const rest = max >= at ? over(at + count, span[1], true) : '';
      own.push({ ...whole, insert: over(min, at - 1, true) + fresh + rest });
    }
    // Excel refuses a column list with nothing in it.
    if (left === 0) splices.push({ at: list.start, end: close?.end ?? list.end, insert: '' });
    else addAll(splices, own);
  }
  return splices;
}

// ---- What stands after the cells ----

/** What becomes of a list's item: the splices inside it, or null for one that goes. */
type ItemAfter = readonly Splice[] | null;

function elementSplices(text: string, element: TopElement, change: LineChange, onSheet: OnSheet): readonly Splice[] {
  const { start, end, tag } = element;
  const gone: Splice = { at: start, end, insert: '' };
  const list = (item: string, after: (tag: TagRecord) => ItemAfter, kept?: (tag: TagRecord) => boolean) =>
    listAfter(text, tag, end, item, after, kept) ?? [gone];
  const cells = (item: TagRecord): ItemAfter => {
    const sqref = movedSqref(item.attrs.get('sqref') ?? '', change);
    return sqref === null ? null : attrSplice(text, item, 'sqref', sqref);
  };
  const anchored = (item: TagRecord): ItemAfter => anchoredAfter(text, item, change, onSheet);

  switch (element.local) {
    case 'mergeCells':
      return list('mergeCell', item => refAfter(text, item, change, moved => !isOneCell(moved)));
    case 'hyperlinks':
      return list('hyperlink', item => refAfter(text, item, change));
    case 'ignoredErrors':
      return list('ignoredError', cells);
    case 'protectedRanges':
      return list('protectedRange', cells);
    case 'rowBreaks':
    case 'colBreaks':
      if ((element.local === 'rowBreaks') !== (change.axis === 'row')) return [];
      return list(
        'brk',
        item => {
          const id = moveIndex(Number(item.attrs.get('id') ?? 0), change);
          return id === null ? null : attrSplice(text, item, 'id', String(id));
        },
        item => isTrue(item.attrs.get('man') ?? null),
      );
    case 'conditionalFormatting':
      return anchored(tag) ?? [gone];
    case 'dataValidations':
      return list('dataValidation', anchored);
    case 'autoFilter':
    case 'sortState':
      return filterSplices(text, element, change);
    case 'customSheetViews':
      return findTagsAmong(text, CUSTOM_VIEWS, tag.end, end).flatMap(view =>
        view.local === 'selection' ? selectionSplices(text, view, change) : topLeftSplices(text, view, change),
      );
    case 'scenarios':
      return casesAfter(text, element, change) ?? [gone];
    case 'extLst':
      return extensionSplices(text, element, change, onSheet);
    default:
      return [];
  }
}

function refAfter(text: string, tag: TagRecord, change: LineChange, stays = (_: Area) => true): ItemAfter {
  const area = areasOf(tag.attrs.get('ref') ?? '')[0];
  if (!area) return [];
  const moved = moveArea(area, change);
  if (!moved || !stays(moved)) return null;
  const now = areaText(moved);
  return now === areaText(area) ? [] : attrSplice(text, tag, 'ref', now);
}

/** An item that names no cells stays as it is. */
function anchoredAfter(text: string, tag: TagRecord, change: LineChange, onSheet: OnSheet): ItemAfter {
  const item = anchoredItem(text, tag);
  if (item === null || areasOf(item.sqref.text).length === 0) return [];
  return anchoredSplices(text, item, change, onSheet);
}

/** A list's items after the change, and its counts; null when it had items and none is left. */
function listAfter(
  text: string,
  list: TagRecord,
  end: number,
  local: string,
  after: (tag: TagRecord) => ItemAfter,
  manual?: (tag: TagRecord) => boolean,
): readonly Splice[] | null {
  const splices: Splice[] = [];
  let [items, left, byHand] = [0, 0, 0];
  for (const tag of eachTagAmong(text, new Set([local]), list.end, end)) {
    items++;
    const own = after(tag);
    if (own === null) {
      splices.push({ at: tag.start, end: closeOf(text, tag)?.end ?? tag.end, insert: '' });
      continue;
    }
    left++;
    if (manual?.(tag)) byHand++;
    for (const splice of own) splices.push(splice);
  }
  if (items > 0 && left === 0) return null;
  if (left === items) return splices;
  const count = (name: string, value: number): readonly Splice[] =>
    list.attrs.has(name) ? attrSplice(text, list, name, String(value)) : [];
  const breaks = manual ? count('manualBreakCount', byHand) : [];
  return [...count('count', left), ...breaks, ...splices];
}

/**
 * A filter or a sort, with what it holds inside itself. One that the change takes away whole goes: the rail refuses that,
 * unless another was put in its place.
 */
function filterSplices(text: string, { tag, start, end }: TopElement, change: LineChange): readonly Splice[] {
  const splices: Splice[] = [];
  const whole: Splice = { at: start, end, insert: '' };
  const was = parseRange(tag.attrs.get('ref') ?? '');
  const now = was && moveArea(was, change);
  if (was && !now) return [whole];
  if (was && now) splices.push(...attrSplice(text, tag, 'ref', areaText(now)));
  if (tag.local === 'autoFilter' && was && now && change.axis === 'col') {
    for (const column of findTags(text, 'filterColumn', tag.end, end)) {
      const to = moveIndex(was.left + Number(column.attrs.get('colId') ?? 0), change);
      if (to === null) splices.push({ at: column.start, end: endOf(text, column), insert: '' });
      else splices.push(...attrSplice(text, column, 'colId', String(to - now.left)));
    }
  }
  for (const sort of findTagsAmong(text, SORTS, tag.end, end)) {
    const area = parseRange(sort.attrs.get('ref') ?? '');
    const moved = area && moveArea(area, change);
    if (moved) splices.push(...attrSplice(text, sort, 'ref', areaText(moved)));
    else if (area && tag.local === 'sortState') return [whole];
    else if (area) {
      const note = findTag(text, 'sortState', tag.end, end)!;
      const stays = splices.filter(splice => splice.at < note.start);
      return [...stays, { at: note.start, end: endOf(text, note), insert: '' }];
    }
  }
  return splices;
}

const SORTS: ReadonlySet<string> = new Set(['sortState', 'sortCondition']);

/**
 * A sheet's saved cases with the cells that they have figures for; null where one of these is gone: the rail refuses that,
 * unless others were put in their place.
 */
function casesAfter(text: string, { tag, end }: TopElement, change: LineChange): ItemAfter {
  const splices: Splice[] = [];
  const results = tag.attrs.get('sqref');
  const shown = results === undefined ? undefined : movedSqref(results, change);
  if (shown === null) return null;
  if (shown !== undefined) splices.push(...attrSplice(text, tag, 'sqref', shown));
  for (const cell of findTags(text, 'inputCells', tag.end, end)) {
    const area = parseRange(cell.attrs.get('r') ?? '');
    const moved = area && moveArea(area, change);
    if (area && !moved) return null;
    if (moved) splices.push(...attrSplice(text, cell, 'r', areaText(moved)));
  }
  return splices;
}

/** The rules, dropdowns and sparklines of the extension list. Excel writes no empty list, so an extension left empty goes. */
function extensionSplices(text: string, element: TopElement, change: LineChange, onSheet: OnSheet): readonly Splice[] {
  const splices: Splice[] = [];
  const extensions = findTags(text, 'ext', element.tag.end, element.end);
  let gone = 0;
  for (const ext of extensions) {
    const end = closeOf(text, ext)?.end ?? ext.end;
    let empty = false;
    const own: Splice[] = [];
    const anchored = (tag: TagRecord): ItemAfter => anchoredAfter(text, tag, change, onSheet);
    for (const [lists, item, itemAfter] of [
      ['conditionalFormattings', 'conditionalFormatting', anchored],
      ['dataValidations', 'dataValidation', anchored],
      ['sparklineGroups', 'sparklineGroup', (tag: TagRecord) => sparklinesAfter(text, tag, change, onSheet)],
    ] as const) {
      const list = findTag(text, lists, ext.end, end);
      if (!list) continue;
      const close = closeOf(text, list)?.at ?? list.end;
      const after = listAfter(text, list, close, item, itemAfter);
      empty ||= after === null;
      addAll(own, after ?? []);
    }
    if (empty) {
      gone++;
      splices.push({ at: ext.start, end, insert: '' });
    } else addAll(splices, own);
  }
  return gone > 0 && gone === extensions.length ? [{ at: element.start, end: element.end, insert: '' }] : splices;
}

/** A group of sparklines; it goes with the last of them. */
function sparklinesAfter(text: string, group: TagRecord, change: LineChange, onSheet: OnSheet): ItemAfter {
  const end = closeOf(text, group)?.at ?? group.end;
  const list = findTag(text, 'sparklines', group.end, end);
  const dates = drawnSplices(text, group, change, onSheet);
  if (!list) return dates;
  const close = closeOf(text, list)?.at ?? list.end;
  const left = listAfter(text, list, close, 'sparkline', tag => sparklineSplices(text, tag, change, onSheet));
  return left && [...dates, ...left];
}

/** A group that stands apart from its sheet; null for one that goes with its last cell. */
export function movedSparklines(group: string, change: LineChange, onSheet: OnSheet): string | null {
  const after = sparklinesAfter(group, findTag(group, 'sparklineGroup')!, change, onSheet);
  return after && applySplices(group, after, 'sparkline');
}

// ---- A sheet that reads the one that changes ----

/** Moves what another sheet reads round its cells, which stay. `onSheet` must not accept a reference without a prefix. */
export function shiftReadsAround(text: string, change: LineChange, onSheet: OnSheet): string {
  if (!mayNameSheets(text)) return text;
  const splices: Splice[] = [];
  for (const { from, to, text: own } of formulaElements(text, SHEET_FORMULAS, afterCells(text))) {
    const now = own.includes('!') ? shiftFormula(own, change, onSheet) : null;
    if (now?.changed) splices.push({ at: from, end: to, insert: encodeFormula(now.text) });
  }
  return applySplices(text, splices, 'formula');
}
