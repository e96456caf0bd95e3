/**
 * The sheet on which rows or columns were inserted or deleted, read back: every cell, row and column is where the change
 * puts it, every list that names cells names the same ones, and nothing else changed.
 */
import { cellsOf, colName, parseRef } from '../read/sheet.ts';
import { attr, findTag, findTags, findTagsAmong, isTrue, numberAttr, numberIn, readTag } from '../read/tags.ts';
import type { Area, CellRecord, RowEntry, TagRecord } from '../read/types.ts';
import { MAX_COL } from '../read/view.ts';
import { growArea, moveArea, moveIndex, translateFormula, unmoveIndex } from '../write/refshift.ts';
import type { LineChange } from '../write/types.ts';
import {
  areaIn,
  areasIn,
  formulaOf,
  isNew,
  movedFormula,
  movedRef,
  onlyFormat,
  placeAfter,
  type ReadSheet,
  type ReadsChanged,
  readSheet,
  sameAttrs,
  sameHeld,
  saysAreas,
} from './shiftread.ts';
import { attributeSpan, cellsEnd } from './skeleton.ts';
import { cellRef, childrenIn, cutOut, endOf, type Found, formulaTexts, innerOf, type Span, spanAt } from './text.ts';

type Context = {
  readonly was: ReadSheet;
  readonly now: ReadSheet;
  readonly change: LineChange;
  /** A reference without a prefix reads this sheet too. */
  readonly own: ReadsChanged;
};

/** The phrases, each to follow the sheet's name. */
export function shiftedSheetProblems(was: string, now: string, change: LineChange, own: ReadsChanged): string[] {
  const context: Context = { was: readSheet(was), now: readSheet(now), change, own };
  const before = tailOf(context.was);
  const after = tailOf(context.now);
  return [
    ...cellProblems(context),
    ...columnProblems(context),
    ...dimensionProblems(context),
    ...viewProblems(context),
    ...(restOf(context.was, before) === restOf(context.now, after) &&
    keepsOrder(headOf(context.was), headOf(context.now)) &&
    keepsOrder(before, after)
      ? []
      : ['something besides its cells, columns, views and the lists that hold cell addresses changed']),
    ...listProblems(context, before, after),
    ...countProblems(context),
  ];
}

// ---- Cells and rows ---------------------------------------------------------------------------------------------------------

/** Rows by number; one that is written twice has two. */
function byNumber(rows: readonly RowEntry[]): ReadonlyMap<number, readonly RowEntry[]> {
  const map = new Map<number, RowEntry[]>();
  for (const row of rows) {
    const known = map.get(row.r);
    if (known) known.push(row);
    else map.set(row.r, [row]);
  }
  return map;
}

const NO_ROWS: readonly RowEntry[] = [];

const rowText = ({ text }: ReadSheet, row: RowEntry): string => text.slice(row.tag, row.end);

const rowAttrs = ({ text }: ReadSheet, row: RowEntry): ReadonlyMap<string, string> =>
  readTag(text, row.tag)?.attrs ?? new Map();

const SIZED: readonly string[] = ['r', 'spans'];

function cellProblems(context: Context): string[] {
  const { was, now, change } = context;
  const onRows = change.axis === 'row';
  const rowsBefore = byNumber(was.scan.rows);
  const rowsAfter = byNumber(now.scan.rows);
  const twice: string[] = [];
  const moved: string[] = [];
  const made: string[] = [];
  const rows: string[] = [];

  /** The cells of a row by their references as written, so that a cell with another row's address is found out. */
  const cellsIn = (side: ReadSheet, entries: readonly RowEntry[]): ReadonlyMap<string, CellRecord> => {
    const cells = new Map<string, CellRecord>();
    for (const row of entries) {
      for (const cell of cellsOf(side.text, row)) {
        const ref = cell.ref.toUpperCase();
        if (!cells.has(ref)) cells.set(ref, cell);
        else if (side === now) twice.push(`${ref} is written twice`);
      }
    }
    return cells;
  };

  for (const [r, entries] of rowsBefore) {
    const to = onRows ? moveIndex(r, change) : r;
    if (to === null) continue;
    const found = rowsAfter.get(to) ?? NO_ROWS;
    const [old, got] = [entries[0] as RowEntry, found[0]];
    if (got === undefined) rows.push(`row ${r} is not at row ${to}`);
    else if (!sameAttrs(rowAttrs(was, old), rowAttrs(now, got), SIZED))
      rows.push(`row ${r}, now ${to}, is not as it was`);

    // A row that stands where it was, with the same text and no formula, holds the same cells.
    if (onRows && r === to && entries.length === 1 && found.length === 1) {
      const text = rowText(was, old);
      if (!text.includes('<f') && text === rowText(now, got as RowEntry)) continue;
    }
    const before = cellsIn(was, entries);
    const after = cellsIn(now, found);
    const placed = new Set<string>();
    for (const [ref, cell] of before) {
      const place = placeAfter(cell, change);
      if (place === null) continue;
      const at = cellRef(place.row, place.col);
      placed.add(at);
      moved.push(...movedCell(context, ref, cell, at, after.get(at)));
    }
    for (const [ref, cell] of after) {
      if (placed.has(ref)) continue;
      const neighbour = onRows || !isNew(cell.col, change) ? null : { row: r, col: change.at - 1 };
      const beside = neighbour && before.get(cellRef(neighbour.row, neighbour.col));
      made.push(...newCell(ref, cell, neighbour && cellRef(neighbour.row, neighbour.col), beside ?? null));
    }
  }

  const above = onRows && change.insert ? (rowsBefore.get(change.at - 1) ?? NO_ROWS) : NO_ROWS;
  let aboveCells: ReadonlyMap<string, CellRecord> | null = null;
  for (const [r, entries] of rowsAfter) {
    const fresh = onRows && isNew(r, change);
    if (!fresh && rowsBefore.has(onRows ? unmoveIndex(r, change) : r)) continue;
    aboveCells ??= cellsIn(was, above);
    for (const [ref, cell] of cellsIn(now, entries)) {
      const neighbour = fresh ? cellRef(change.at - 1, cell.col) : null;
      made.push(...newCell(ref, cell, neighbour, aboveCells.get(neighbour ?? '') ?? null));
    }
    if (!fresh) {
      rows.push(`row ${r} is there, and the change made no row there`);
      continue;
    }
    const attrs = above[0] && new Map(rowAttrs(was, above[0]));
    attrs?.delete('hidden');
    if (!attrs || !sameAttrs(attrs, rowAttrs(now, entries[0] as RowEntry), SIZED)) {
      rows.push(`row ${r} is a new row that is not as row ${change.at - 1} was`);
    }
  }

  const order = now.scan.rows;
  const late = order.findIndex((row, at) => at > 0 && row.r <= (order[at - 1] as RowEntry).r);
  if (late > 0) rows.push(`row ${order[late]?.r} comes after row ${order[late - 1]?.r}`);
  return [...twice, ...moved, ...made, ...rows];
}

function movedCell(
  { was, now, change, own }: Context,
  ref: string,
  old: CellRecord,
  to: string,
  got: CellRecord | undefined,
): string[] {
  if (got === undefined) return [`${ref} is not at ${to}`];
  const problems: string[] = [];
  if (!sameHeld(was, old, now, got)) problems.push(`${ref}, now ${to}, is not as it was`);
  if (old.f === null && got.f === null) return problems;
  const before = formulaOf(was, old);
  const after = formulaOf(now, got);
  if (before === null || after === null) {
    if (before !== after) {
      problems.push(`${ref}, now ${to}, ${after === null ? 'lost its formula' : 'has a formula it did not have'}`);
    }
    return problems;
  }
  if (before.own === null || after.own === null) {
    problems.push(`${to} is a copy of a shared formula whose first cell is missing`);
  } else if (!movedFormula(before.own, after.own, change, own)) {
    problems.push(`${to}'s formula does not read what ${ref}'s did`);
  }
  if (before.kind !== after.kind && !(before.kind === 'shared' && after.kind === 'normal')) {
    problems.push(`${to}'s formula is no longer ${before.kind}`);
  }
  if (!sameAttrs(before.attrs, after.attrs, ['t', 'si', 'ref'])) {
    problems.push(`${to}'s formula changed in more than where it reads`);
  }
  const [array, arrayNow] = [before.attrs.get('ref') ?? null, after.attrs.get('ref') ?? null];
  if (before.kind === 'array' && !movedRef(array, arrayNow, change)) {
    problems.push(`${to}'s array is not where the change puts it`);
  }
  return problems;
}

/** A cell that no cell before was moved to. In a new row or column it may take its neighbour's format and no more. */
function newCell(ref: string, cell: CellRecord, neighbour: string | null, beside: CellRecord | null): string[] {
  if (neighbour === null) return [`${ref} is there, and the change made no cell there`];
  const right = cell.s !== 0 && cell.s === beside?.s && onlyFormat(cell);
  return right ? [] : [`${ref} is a new cell holding more than ${neighbour}'s format`];
}

// ---- Columns ------------------------------------------------------------------------------------------------------------------

type ColumnSpan = { readonly min: number; readonly max: number; readonly attrs: ReadonlyMap<string, string> };

const columnsOf = ({ text, scan }: ReadSheet): ColumnSpan[] =>
  findTags(text, 'col', 0, scan.data.start).map(tag => {
    const min = numberAttr(tag, 'min') || 1;
    return { min, max: numberAttr(tag, 'max') || min, attrs: tag.attrs };
  });

function columnProblems({ was, now, change }: Context): string[] {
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
  for (const col of [...points].filter(point => point >= 1 && point <= MAX_COL).sort((a, b) => a - b)) {
    const got = newAt(col);
    const right =
      axis === 'col' && insert && isNew(col, change)
        ? same(oldAt(at - 1), got, ['min', 'max', 'hidden']) && !isTrue(got?.attrs.get('hidden') ?? null)
        : same(oldAt(axis === 'col' ? unmoveIndex(col, change) : col), got, ['min', 'max']);
    if (!right) problems.push(`column ${colName(col)} is not as the change leaves it`);
  }
  return problems;
}

// ---- The dimension and the views ------------------------------------------------------------------------------------------------

function dimensionProblems({ was, now, change }: Context): string[] {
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

function viewProblems({ was, now, change }: Context): string[] {
  const tagsIn = ({ text, scan }: ReadSheet, local: string): TagRecord[] => findTags(text, local, 0, scan.data.start);
  const pairOf = (local: string): Pair => ({ old: tagsIn(was, local), got: tagsIn(now, local) });
  const views = pairOf('sheetView');
  const panes = pairOf('pane');
  const selections = pairOf('selection');
  if ([views, panes, selections].some(({ old, got }) => old.length !== got.length)) return ['its views changed'];

  const problems: string[] = [];
  const each = ({ old, got }: Pair, right: (old: TagRecord, got: TagRecord) => boolean, says: string): void => {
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

type Pair = { readonly old: readonly TagRecord[]; readonly got: readonly TagRecord[] };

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

// ---- The lists after the cells ----------------------------------------------------------------------------------------------------

type Child = Found & { readonly tag: TagRecord };

/** The sheet's own elements after its cells. */
function tailOf({ text, scan }: ReadSheet): readonly Child[] {
  return childrenIn(text, cellsEnd(text, findTag(text, 'sheetData'), scan), text.length);
}

/** Those before them. */
const headOf = ({ text }: ReadSheet): readonly Child[] =>
  childrenIn(text, findTag(text, 'worksheet')?.end ?? 0, findTag(text, 'sheetData')?.start ?? text.length);

const LISTS: ReadonlySet<string> = new Set([
  'mergeCells',
  'hyperlinks',
  'conditionalFormatting',
  'dataValidations',
  'autoFilter',
  'sortState',
  'rowBreaks',
  'colBreaks',
  'ignoredErrors',
  'protectedRanges',
]);

const ANCHORED_LISTS: ReadonlySet<string> = new Set(['conditionalFormattings', 'dataValidations']);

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

function listProblems(context: Context, before: readonly Child[], after: readonly Child[]): string[] {
  const { was, now, change } = context;
  const problems: string[] = [];
  const say = (right: boolean, phrase: string): void => void (right || problems.push(phrase));
  const sides = [
    { text: was.text, tail: before },
    { text: now.text, tail: after },
  ] as const;
  /** The items of one of the sheet's lists on both sides. */
  const items = (lists: readonly string[], local: string): Pair => {
    const [old, got] = sides.map(({ text, tail }) =>
      tail
        .filter(({ tag }) => lists.includes(tag.local))
        .flatMap(({ start, end }) => findTags(text, local, start, end)),
    ) as [TagRecord[], TagRecord[]];
    return { old, got };
  };
  /** Whether the items are those before, less those that went, each rightly moved. */
  const kept = (
    { old, got }: Pair,
    stays: (tag: TagRecord) => boolean,
    right: (old: TagRecord, got: TagRecord) => boolean,
  ): boolean => {
    const left = old.filter(stays);
    return left.length === got.length && left.every((tag, at) => right(tag, got[at] as TagRecord));
  };
  const refStays = (tag: TagRecord): boolean => {
    const area = areaIn(attr(tag, 'ref'));
    return area === null || moveArea(area, change) !== null;
  };
  const refMoved = (old: TagRecord, got: TagRecord): boolean =>
    movedRef(attr(old, 'ref'), attr(got, 'ref'), change) && sameAttrs(old.attrs, got.attrs, ['ref']);

  const joined = (tag: TagRecord): boolean => {
    const area = areaIn(attr(tag, 'ref'));
    const moved = area && moveArea(area, change);
    return area === null || (moved !== null && (moved.top !== moved.bottom || moved.left !== moved.right));
  };
  say(
    kept(items(['mergeCells'], 'mergeCell'), joined, refMoved),
    'its merged areas are not where the change puts them',
  );
  say(kept(items(['hyperlinks'], 'hyperlink'), refStays, refMoved), 'its links are not where the change puts them');
  problems.push(
    ...anchoredProblems(context, before, after, 'rules'),
    ...anchoredProblems(context, before, after, 'dropdowns'),
  );
  problems.push(...filterProblems(context, before, after));
  for (const local of ['sortState', 'sortCondition']) {
    const sorts = items(['autoFilter', 'sortState'], local);
    say(
      kept(sorts, () => true, refMoved),
      'its sort is not where the change puts it',
    );
  }
  for (const list of ['rowBreaks', 'colBreaks']) {
    say(breaksKept(sides, list, change), 'its page breaks are not where the change puts them');
    say(breaksCounted(now.text, after, list), 'its page breaks are not counted as they are');
  }
  for (const [list, local, what] of [
    ['ignoredErrors', 'ignoredError', 'ignored errors'],
    ['protectedRanges', 'protectedRange', 'protected ranges'],
  ] as const) {
    const content = (text: string, tag: TagRecord): string => innerOf(text, tag);
    const stays = (tag: TagRecord): boolean => {
      const areas = areasIn(attr(tag, 'sqref'));
      return areas.some(area => moveArea(area, change) !== null);
    };
    const right = (old: TagRecord, got: TagRecord): boolean => {
      const areas = areasIn(attr(old, 'sqref'));
      const moved = areas.flatMap(area => moveArea(area, change) ?? []);
      return (
        saysAreas(attr(old, 'sqref') ?? '', attr(got, 'sqref') ?? '', areas, moved) &&
        sameAttrs(old.attrs, got.attrs, ['sqref']) &&
        content(was.text, old) === content(now.text, got)
      );
    };
    say(kept(items([list], local), stays, right), `its ${what} are not where the change puts them`);
  }
  return problems;
}

// ---- Rules and dropdowns --------------------------------------------------------------------------------------------------------------

/** A rule or dropdown: its cells, its formulas, and its text without either. */
type Anchored = {
  readonly list: string;
  readonly areas: readonly Area[];
  readonly formulas: readonly string[];
  readonly shell: string;
  readonly whole: string;
};

const OWN_FORMULAS = ['formula', 'formula1', 'formula2'];

function anchoredIn(text: string, tail: readonly Child[], what: 'rules' | 'dropdowns'): Anchored[] {
  const local = what === 'rules' ? 'conditionalFormatting' : 'dataValidation';
  const holders = tail.filter(({ tag }) => LISTS.has(tag.local) || tag.local === 'extLst');
  return holders.flatMap(({ start, end }) =>
    findTags(text, local, start, end).map(tag => {
      const last = endOf(text, tag);
      const whole = text.slice(tag.start, last);
      const inside = formulaTexts(whole, attr(tag, 'sqref') === null ? ['f'] : OWN_FORMULAS);
      const formulas = inside.map(({ text: formula }) => formula);
      const cuts: Span[] = inside.map(({ start: from, end: to }) => [from, to]);
      let list = attr(tag, 'sqref');
      if (list !== null) {
        const span = attributeSpan(whole, { ...tag, start: 0, end: tag.end - tag.start }, 'sqref');
        if (span !== null) cuts.push(span);
        // A colour scale or a set of icons may take its limits from cells, which an attribute then names.
        for (const limit of findTags(whole, 'cfvo')) {
          const value = attr(limit, 'val');
          const at = value === null || numberIn(value) !== null ? null : attributeSpan(whole, limit, 'val');
          if (at === null) continue;
          formulas.push(value as string);
          cuts.push(at);
        }
      } else {
        const held = formulaTexts(whole, ['sqref'])[0];
        if (held) cuts.push([held.start, held.end]);
        list = held?.text ?? '';
      }
      return { list, areas: areasIn(list), formulas, shell: cutOut(whole, cuts), whole };
    }),
  );
}

function anchoredProblems(
  { was, now, change, own }: Context,
  before: readonly Child[],
  after: readonly Child[],
  what: 'rules' | 'dropdowns',
): string[] {
  const wanted = anchoredIn(was.text, before, what).flatMap(item => {
    const moved = item.areas.flatMap(area => growArea(area, change) ?? []);
    return moved.length > 0 || item.areas.length === 0 ? [{ ...item, moved }] : [];
  });
  const got = anchoredIn(now.text, after, what);
  if (got.length !== wanted.length) return [`its ${what} are not the ones the change leaves`];
  const problems: string[] = [];
  for (const [at, item] of wanted.entries()) {
    const other = got[at] as Anchored;
    const [first, firstNow] = [item.areas[0], item.moved[0]];
    const placed =
      first === undefined || firstNow === undefined
        ? item.whole === other.whole
        : item.shell === other.shell && saysAreas(item.list, other.list, item.areas, item.moved);
    if (!placed) {
      problems.push(`its ${what} are not where the change puts them`);
      continue;
    }
    if (first === undefined || firstNow === undefined) continue;
    // Each formula is held as the first cell reads it, and that cell may be another now.
    const down = (change.axis === 'row' ? unmoveIndex(firstNow.top, change) : firstNow.top) - first.top;
    const across = (change.axis === 'col' ? unmoveIndex(firstNow.left, change) : firstNow.left) - first.left;
    const reads =
      item.formulas.length === other.formulas.length &&
      item.formulas.every((formula, n) =>
        movedFormula(translateFormula(formula, down, across).text, other.formulas[n] as string, change, own),
      );
    if (!reads) problems.push(`a formula of its ${what} does not read what it did`);
  }
  return problems;
}

// ---- The filter and the page breaks -------------------------------------------------------------------------------------------------------

const PLACES = /(\s(?:colId|ref)\s*=\s*)(?:"[^"]*"|'[^']*')/g;

function filterProblems({ was, now, change }: Context, before: readonly Child[], after: readonly Child[]): string[] {
  const filters = (tail: readonly Child[]): Child[] => tail.filter(({ tag }) => tag.local === 'autoFilter');
  const [old, got] = [filters(before), filters(after)];
  if (old.length !== got.length) return ['its filter came or went'];
  const columns = (text: string, { tag, end }: Child): (number | null)[] =>
    findTags(text, 'filterColumn', tag.end, end).map(column => numberAttr(column, 'colId'));
  return old.flatMap((filter, at) => {
    const other = got[at] as Child;
    const area = areaIn(attr(filter.tag, 'ref'));
    const moved = area && moveArea(area, change);
    const problems: string[] = [];
    const placed = movedRef(attr(filter.tag, 'ref'), attr(other.tag, 'ref'), change);
    if (!placed || !sameAttrs(filter.tag.attrs, other.tag.attrs, ['ref'])) {
      problems.push('its filter is not where the change puts it');
    }
    const wanted = columns(was.text, filter).map(id => {
      if (change.axis === 'row' || area === null || moved === null || id === null) return id;
      const to = moveIndex(area.left + id, change);
      return to === null ? Number.NaN : to - moved.left;
    });
    const there = columns(now.text, other);
    if (wanted.length !== there.length || wanted.some((id, n) => id !== there[n])) {
      problems.push('its filtered columns are not the ones they were');
    }
    const content = (text: string, { tag }: Child): string => innerOf(text, tag).replace(PLACES, '$1');
    if (content(was.text, filter) !== content(now.text, other)) {
      problems.push('its filter changed in more than where it is');
    }
    return problems;
  });
}

type Side = { readonly text: string; readonly tail: readonly Child[] };

const breaksIn = ({ text, tail }: Side, list: string): readonly TagRecord[] => {
  const first = tail.find(({ tag }) => tag.local === list);
  return first === undefined ? [] : findTags(text, 'brk', first.tag.end, first.end);
};

function breaksKept([was, now]: readonly [Side, Side], list: string, change: LineChange): boolean {
  const own = (list === 'rowBreaks') === (change.axis === 'row');
  const wanted = breaksIn(was, list).flatMap(tag => {
    const id = numberAttr(tag, 'id') ?? 0;
    const to = own ? moveIndex(id, change) : id;
    return to === null ? [] : [{ tag, to }];
  });
  const got = breaksIn(now, list);
  return (
    wanted.length === got.length &&
    wanted.every(({ tag, to }, at) => {
      const other = got[at] as TagRecord;
      return to === (numberAttr(other, 'id') ?? 0) && sameAttrs(tag.attrs, other.attrs, ['id']);
    })
  );
}

function breaksCounted(text: string, tail: readonly Child[], list: string): boolean {
  const first = tail.find(({ tag }) => tag.local === list);
  const there = breaksIn({ text, tail }, list);
  if (first === undefined || there.length === 0) return true;
  const says = (name: string, count: number): boolean =>
    attr(first.tag, name) === null || numberAttr(first.tag, name) === count;
  return says('count', there.length) && says('manualBreakCount', there.filter(tag => isTrue(attr(tag, 'man'))).length);
}

// ---- Counts --------------------------------------------------------------------------------------------------------------------------------

const COUNTED: ReadonlyMap<string, string> = new Map([
  ['cols', 'col'],
  ['mergeCells', 'mergeCell'],
  ['hyperlinks', 'hyperlink'],
  ['dataValidations', 'dataValidation'],
  ['ignoredErrors', 'ignoredError'],
  ['protectedRanges', 'protectedRange'],
  ['conditionalFormattings', 'conditionalFormatting'],
]);

const COUNTED_LISTS: ReadonlySet<string> = new Set(COUNTED.keys());

/** Lists left empty, and counts that are not right. What the file had wrong before the change is not held against it. */
function countProblems({ was, now }: Context): string[] {
  const known = new Set(miscounted(was));
  return miscounted(now).filter(phrase => !known.has(phrase));
}

function miscounted({ text, scan }: ReadSheet): string[] {
  const { start, end } = scan.data;
  const lists = [...findTagsAmong(text, COUNTED_LISTS, 0, start), ...findTagsAmong(text, COUNTED_LISTS, end)];
  return lists.flatMap(tag => {
    const held = findTags(text, COUNTED.get(tag.local) as string, tag.end, endOf(text, tag)).length;
    if (held === 0) return [`it keeps an empty list of ${tag.local}`];
    const count = attr(tag, 'count');
    return count === null || numberIn(count) === held ? [] : [`its ${tag.local} says ${count} and holds ${held}`];
  });
}
