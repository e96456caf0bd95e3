/**
 * Rows and columns pinned and the window split, as Excel saves them: what each command makes of the window, where a
 * split is saved and how it is carried from zoom to zoom, and the markup.
 *
 * A window's parts are named as the file names them, null standing for the top-left one. A split is saved in twentieths
 * of a point from the window's edge, headings included, so it depends on the zoom, the screen and how long the row
 * numbers on it are.
 */
import { holds } from './areas.ts';
import { parseRange, parseRef } from './sheet.ts';
import type { CellPlace, LineSizes, Pane, PaneSetting, Selection, ViewFacts } from './types.ts';
import { cellOf, cellRef, headings, placeRef, zoomed } from './view.ts';

type Axis = 'x' | 'y';

/** Rows and columns held by a window's first parts, or showing in the whole window. */
export type LineCounts = { readonly rows: number; readonly cols: number };

/** What is chosen: one cell, and every chosen cell as a list of references. */
type Choice = { readonly active: CellPlace; readonly sqref: string };

/** Where the window stands: the first row and column on screen of its first part. */
type Corner = { readonly top: number; readonly left: number };

const TWIPS_PER_INCH = 1440;
const FIRST: CellPlace = { row: 1, col: 1 };

export const unlessA1 = (ref: string): string | null => (ref === 'A1' ? null : ref);

/** The part that scrolls both ways. */
const mainPart = ({ rows, cols }: LineCounts): string =>
  rows > 0 && cols > 0 ? 'bottomRight' : rows > 0 ? 'bottomLeft' : 'topRight';

/** The part that scrolls both ways once pins have changed; null where none are left, and the window is one. */
export const mainPartOf = (held: LineCounts): string | null => (held.rows > 0 || held.cols > 0 ? mainPart(held) : null);

/** A cell of the main part as the pane names it: along a way that holds nothing it is always the first line. */
export const mainCorner = (held: LineCounts, { row, col }: CellPlace): CellPlace => ({
  row: held.rows > 0 ? row : 1,
  col: held.cols > 0 ? col : 1,
});

const selectionAt = (pane: string | null, cell: CellPlace, sqref = placeRef(cell)): Selection => ({
  pane,
  activeCell: unlessA1(placeRef(cell)),
  sqref: unlessA1(sqref),
});

/** Which of the chosen blocks holds the active cell, from 0. */
export function blockOf(activeCell: string | null, sqref: string | null): number {
  const cell = parseRef(activeCell ?? 'A1');
  const blocks = (sqref ?? 'A1').split(/\s+/).map(parseRange);
  return Math.max(
    0,
    blocks.findIndex(area => area && cell && holds(area, cell.row, cell.col)),
  );
}

const saysNothing = ({ activeCell, sqref }: Selection): boolean => activeCell === null && sqref === null;

/** The lines above and left of the chosen cell on screen; at the screen's own corner, half of what shows. */
function linesBefore({ top, left }: Corner, { row, col }: CellPlace, visible: LineCounts): LineCounts {
  const rows = Math.max(0, row - top);
  const cols = Math.max(0, col - left);
  if (rows > 0 || cols > 0) return { rows, cols };
  return { rows: Math.floor(visible.rows / 2), cols: Math.floor(visible.cols / 2) };
}

// ---- Pins -----------------------------------------------------------------------------------------------------------

type PinRequest = Corner & Choice & { readonly how: 'here' | 'row' | 'col'; readonly visible: LineCounts };

/** Rows and columns pinned, or null when nothing would be. */
export function pin({ how, top, left, active, sqref, visible }: PinRequest): PaneSetting | null {
  const held =
    how === 'row'
      ? { rows: 1, cols: 0 }
      : how === 'col'
        ? { rows: 0, cols: 1 }
        : linesBefore({ top, left }, active, visible);
  const { rows, cols } = held;
  if (rows === 0 && cols === 0) return null;
  const corner = { row: top, col: left };
  const main = { row: top + rows, col: left + cols };
  const selections: Selection[] = [];
  if (placeRef(corner) !== 'A1') selections.push(selectionAt(null, corner));
  if (rows > 0 && cols > 0) {
    selections.push(selectionAt('topRight', { row: top, col: main.col }));
    selections.push(selectionAt('bottomLeft', { row: main.row, col: left }));
  }
  selections.push(selectionAt(mainPart(held), active, sqref));
  return {
    kind: 'pin',
    rows,
    cols,
    pane: pinnedPane(held, placeRef(mainCorner(held, main)), 'frozen'),
    topLeft: unlessA1(placeRef(corner)),
    selections,
  };
}

const pinnedPane = (held: LineCounts, topLeftCell: string | null, state: string): Pane => ({
  xSplit: held.cols || null,
  ySplit: held.rows || null,
  topLeftCell,
  activePane: mainPart(held),
  state,
});

/** A split's rows and columns pinned where they are. An axis let go part way into a line goes to that line's nearer end. */
export function pinSplit(setting: PaneSetting, { active, sqref }: Choice): PaneSetting {
  const held = { rows: nearestLine(setting, 'y'), cols: nearestLine(setting, 'x') };
  const past = mainPart(held);
  const corner = cellOf(setting.topLeft) ?? FIRST;
  const moved = partWay(setting, 'x') !== null || partWay(setting, 'y') !== null;
  const main = mainCorner(held, { row: corner.row + held.rows, col: corner.col + held.cols });
  return {
    kind: 'pin',
    ...held,
    pane: pinnedPane(held, moved ? placeRef(main) : (setting.pane?.topLeftCell ?? null), 'frozenSplit'),
    topLeft: setting.topLeft,
    selections: [
      ...(setting.topLeft === null ? [] : [selectionAt(null, corner)]),
      ...setting.selections.filter(({ pane }) => pane !== null && pane !== past),
      selectionAt(past, active, sqref),
    ],
  };
}

function nearestLine(setting: PaneSetting, axis: Axis): number {
  const count = countOn(setting, axis);
  const at = partWay(setting, axis);
  const line = linesOn(setting, axis)[count];
  if (at === null || line === undefined) return count;
  const zoom = setting.zoom ?? 100;
  const before = sumAt(linesOn(setting, axis).slice(0, count), zoom);
  return at - before > before + zoomed(line, zoom) - at ? count + 1 : count;
}

/** The window without panes. */
export function single({ active, sqref, topLeft = null }: Choice & { readonly topLeft?: string | null }): PaneSetting {
  const chosen = selectionAt(null, active, sqref);
  return { kind: null, rows: 0, cols: 0, pane: null, topLeft, selections: saysNothing(chosen) ? [] : [chosen] };
}

// ---- Splits ---------------------------------------------------------------------------------------------------------

/** Per axis, how far from the first part's start a bar was let go part way into a line; null on a line. */
type PartWay = { readonly x: number | null; readonly y: number | null };

export type SplitRequest = Corner &
  Choice & {
    readonly visible: LineCounts;
    /** Where a bar was let go; else the window is split at the chosen cell. */
    readonly at: LineCounts | null;
    readonly px: PartWay | null;
    readonly lines: LineSizes;
    readonly digits: number;
    readonly dpi: number;
    readonly zoom: number;
  };

/** The window split, or null when nothing would be split off. */
export function split(request: SplitRequest): PaneSetting | null {
  const { top, left, active, sqref, visible, at, lines, digits, dpi, zoom } = request;
  const held = at ?? linesBefore({ top, left }, active, visible);
  const { rows, cols } = held;
  if (rows === 0 && cols === 0) return null;
  const px = at === null || (request.px?.x ?? request.px?.y ?? null) === null ? null : request.px;

  const main = { row: top + rows, col: left + cols };
  const down = rows > 0 && active.row >= main.row;
  const across = cols > 0 && active.col >= main.col;
  const holder = down ? (across ? 'bottomRight' : 'bottomLeft') : across ? 'topRight' : null;
  const selections: Selection[] = [];
  const add = (pane: string | null, first: CellPlace): void => {
    const selection = holder === pane ? selectionAt(pane, active, sqref) : selectionAt(pane, first);
    if (pane !== null || !saysNothing(selection)) selections.push(selection);
  };
  add(null, { row: top, col: left });
  if (cols > 0) add('topRight', { row: top, col: main.col });
  if (rows > 0) add('bottomLeft', { row: main.row, col: left });
  if (rows > 0 && cols > 0) add('bottomRight', main);

  return {
    kind: 'split',
    rows,
    cols,
    pane: {
      xSplit: null,
      ySplit: null,
      topLeftCell: placeRef(mainCorner(held, main)),
      activePane: holder,
      state: null,
    },
    topLeft: unlessA1(cellRef(top, left)),
    selections,
    lines: {
      rows: lines.rows.slice(0, rows + (px?.y == null ? 0 : 1)),
      cols: lines.cols.slice(0, cols + (px?.x == null ? 0 : 1)),
    },
    px,
    digits,
    dpi,
    zoom,
  };
}

const countOn = ({ rows, cols }: LineCounts, axis: Axis): number => (axis === 'x' ? cols : rows);
const linesOn = ({ lines }: PaneSetting, axis: Axis): readonly number[] =>
  (axis === 'x' ? lines?.cols : lines?.rows) ?? [];
const partWay = ({ px }: PaneSetting, axis: Axis): number | null => px?.[axis] ?? null;

const sumAt = (lines: readonly number[], zoom: number): number =>
  lines.reduce((sum, line) => sum + zoomed(line, zoom), 0);

const headingOn = (axis: Axis, zoom: number, digits: number, dpi: number): number =>
  headings(zoom, digits, dpi)[axis === 'x' ? 'w' : 'h'];

/** Part of a line at another zoom, up to a whole pixel; what was a whole one stays it. */
function shareOf(into: number, line: number, from: number, to: number): number {
  const size = zoomed(line, from);
  return size === 0 ? 0 : Math.ceil((into / size) * zoomed(line, to) - 1e-9);
}

/** Where a split that falls part way into a line stands at a zoom, in pixels from the first part's start. */
function splitPixels(setting: PaneSetting, axis: Axis, zoom: number): number {
  const at = partWay(setting, axis) ?? 0;
  const from = setting.zoom ?? 100;
  if (zoom === from) return at;
  const lines = linesOn(setting, axis);
  const count = countOn(setting, axis);
  const whole = lines.slice(0, count);
  const into = at - sumAt(whole, from);
  const line = lines[count];
  return sumAt(whole, zoom) + (line === undefined ? (into * zoom) / from : shareOf(into, line, from, zoom));
}

/** A split carried to another zoom. Each step is rounded, so a split is carried zoom by zoom. */
export function rescaleSplit(setting: PaneSetting, zoom: number): PaneSetting {
  if (setting.kind !== 'split' || !setting.px || setting.zoom === zoom) return setting;
  const carried = (axis: Axis): number | null =>
    partWay(setting, axis) === null ? null : splitPixels(setting, axis, zoom);
  return { ...setting, px: { x: carried('x'), y: carried('y') }, zoom };
}

/** Where a split after these lines is saved, in twips. */
const splitTwips = (lines: readonly number[], zoom: number, digits: number, dpi: number, axis: Axis): number =>
  ((headingOn(axis, zoom, digits, dpi) + sumAt(lines, zoom)) * TWIPS_PER_INCH) / dpi;

/** Twips as they are written: whole where they are but for the last bits, else the shortest digits of the double. */
export function twipsOf(twips: number): string {
  const whole = Math.round(twips);
  return String(Math.abs(twips - whole) <= 1e-9 ? whole : twips);
}

/** A split's pane at a zoom. */
export function splitPane(setting: PaneSetting, zoom: number): Pane {
  const digits = setting.digits ?? 3;
  const dpi = setting.dpi ?? 96;
  const saved = (axis: Axis): number | null => {
    const count = countOn(setting, axis);
    if (count === 0) return null;
    const twips =
      partWay(setting, axis) === null
        ? splitTwips(linesOn(setting, axis).slice(0, count), zoom, digits, dpi, axis)
        : ((headingOn(axis, zoom, digits, dpi) + splitPixels(setting, axis, zoom)) * TWIPS_PER_INCH) / dpi;
    return Number(twipsOf(twips));
  };
  return {
    xSplit: saved('x'),
    ySplit: saved('y'),
    topLeftCell: setting.pane?.topLeftCell ?? null,
    activePane: setting.pane?.activePane ?? null,
    state: null,
  };
}

// ---- Where the window stands ----------------------------------------------------------------------------------------

export type WindowPlace = {
  readonly active: CellPlace | null;
  readonly sqref: string | null;
  /** The main part's first cell on screen. */
  readonly main: CellPlace | null;
  /** A split's first part's first cell; null for a pin. */
  readonly lead?: CellPlace | null;
  /** The part last clicked in, a split's only. */
  readonly part?: string | null;
};

/** A pin or split as it is to be saved once the window has moved on. */
export function placed(setting: PaneSetting, place: WindowPlace): PaneSetting {
  const { active, main } = place;
  if (setting.kind === null || setting.pane === null || active === null || main === null) return setting;
  const both = setting.rows > 0 && setting.cols > 0;
  const corner = cellOf(setting.topLeft) ?? FIRST;
  const isPin = setting.kind === 'pin';
  // A first part scrolls together with the main one along the way that is not parted.
  const lead = isPin ? corner : (place.lead ?? null);
  const first =
    lead === null || both
      ? (lead ?? corner)
      : setting.rows > 0
        ? { row: lead.row, col: main.col }
        : { row: main.row, col: lead.col };

  const clicked = place.part === 'topLeft' ? null : (place.part ?? setting.pane.activePane);
  const holder = isPin ? mainPart(setting) : clicked;
  const chosen = selectionAt(holder, active, place.sqref ?? placeRef(active));
  const others = setting.selections.filter(({ pane }) => pane !== holder);
  const at = setting.selections.findIndex(({ pane }) => pane === holder);
  const index = at >= 0 ? at : holder === null ? 0 : others.length;
  const drop = holder === null && saysNothing(chosen);
  return {
    ...setting,
    pane: {
      ...setting.pane,
      topLeftCell: placeRef(mainCorner(setting, main)),
      activePane: isPin ? setting.pane.activePane : holder,
    },
    topLeft: unlessA1(placeRef(first)),
    selections: drop ? others : others.toSpliced(index, 0, chosen),
  };
}

// ---- A split the file had -------------------------------------------------------------------------------------------

/** After how many lines a saved split falls, and the row-number digits that put it there; null part way into a line. */
function linesOfSplit(
  twips: number,
  zoom: number,
  dpi: number,
  lines: readonly number[],
  axis: Axis,
): { readonly count: number; readonly digits: number } | null {
  const target = (twips * dpi) / TWIPS_PER_INCH;
  for (let digits = 3; digits <= 7; digits++) {
    let at = headingOn(axis, zoom, digits, dpi);
    for (let count = 0; at <= target + 0.01; count++) {
      if (Math.abs(at - target) <= 0.01) return { count, digits };
      const line = lines[count];
      if (line === undefined) break;
      at += zoomed(line, zoom);
    }
  }
  return null;
}

/** A saved split at another zoom, after the same lines or the same share of one. */
function rezoomed(twips: number, from: number, to: number, dpi: number, lines: readonly number[], axis: Axis): number {
  const found = linesOfSplit(twips, from, dpi, lines, axis);
  if (found !== null) return splitTwips(lines.slice(0, found.count), to, found.digits, dpi, axis);
  let rest = (twips * dpi) / TWIPS_PER_INCH - headingOn(axis, from, 3, dpi);
  let count = 0;
  for (; count < lines.length && zoomed(lines[count] as number, from) <= rest; count++) {
    rest -= zoomed(lines[count] as number, from);
  }
  const line = lines[count];
  const share = line === undefined ? (rest * to) / from : shareOf(rest, line, from, to);
  return ((headingOn(axis, to, 3, dpi) + sumAt(lines.slice(0, count), to) + share) * TWIPS_PER_INCH) / dpi;
}

/** The file's own panes written for another zoom. `cols` and `rows` are its lines from where each part starts. */
export function rezoomedPanes(
  view: Pick<ViewFacts, 'pane' | 'selections' | 'zoom'>,
  zoom: number,
  prefix: string,
  { cols, rows, dpi = 144 }: LineSizes & { readonly dpi?: number },
): string {
  const carried = (saved: number | null, lines: readonly number[], axis: Axis): number | null =>
    saved ? Number(twipsOf(rezoomed(saved, view.zoom || 100, zoom, dpi, lines, axis))) : saved;
  const pane =
    view.pane === null
      ? null
      : { ...view.pane, xSplit: carried(view.pane.xSplit, cols, 'x'), ySplit: carried(view.pane.ySplit, rows, 'y') };
  return panesXml({ kind: 'file', rows: 0, cols: 0, pane, topLeft: null, selections: view.selections }, zoom, prefix);
}

// ---- Markup ---------------------------------------------------------------------------------------------------------

/** References need no escaping, but a file's own are written again as they were read. */
const escaped = (value: string | number): string =>
  String(value).replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/"/g, '&quot;');

/** The `pane` and `selection` elements of a setting at a sheet's zoom; '' for none. */
export function panesXml(setting: PaneSetting | null, zoom: number, prefix: string): string {
  if (setting === null) return '';
  const pane = setting.kind === 'split' ? splitPane(setting, zoom) : setting.pane;
  const element = (name: string, attrs: readonly (readonly [string, string | number | null])[]): string => {
    const written = attrs.map(([key, value]) => (value === null ? '' : ` ${key}="${escaped(value)}"`)).join('');
    return `<${prefix === '' ? name : `${prefix}:${name}`}${written}/>`;
  };
  const markup = setting.selections.map(({ pane: part, activeCell, sqref }) =>
    element('selection', [
      ['pane', part],
      ['activeCell', activeCell],
      ['activeCellId', blockOf(activeCell, sqref) || null],
      ['sqref', sqref],
    ]),
  );
  if (pane !== null) {
    markup.unshift(
      element('pane', [
        ['xSplit', pane.xSplit],
        ['ySplit', pane.ySplit],
        ['topLeftCell', pane.topLeftCell],
        ['activePane', pane.activePane],
        ['state', pane.state],
      ]),
    );
  }
  return markup.join('');
}
