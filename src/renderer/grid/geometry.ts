/**
 * Where every line of the sheet stands: from the layout to prefix sums, and from those to places on screen and back. The
 * sums cover only what is drawn: the used cells and a screenful past them.
 */
import { colName } from '../../bridge/cellref.ts';
import { anchorBox, USUAL_SIZE } from './cellgeometry.ts';
import type { Area, Box, GridState, GridView, LayoutFacts, SheetThing, Split } from './types.ts';

export const MAX_ROW = 1_048_576;
export const MAX_COL = 16_384;
/** Multiples of four, so that they are whole device pixels at every quarter of a scale. */
export const HEADER_W = 52;
export const HEADER_H = 20;
/** The size of the headings' words: they stay inside lines drawn smaller. */
export const headSize = ({ zoom, textScale }: Pick<GridState, 'zoom' | 'textScale'>): number =>
  12 * Math.min(1, zoom * textScale * 1.25);
export const OUT_LEVEL = 16;
/** A text box's room on each side, on the screen at every zoom; the style sheet's padding. */
export const PAD = 3;
/** What one step of indent moves a text, in pixels at 100%. */
export const INDENT = 9;
/** How near a split must come to a line's end to be on it. */
const SNAP = 8;

/** What the geometry asks of the elements. */
export type Screen = {
  /** Device pixels to a CSS pixel. */
  readonly dpr: () => number;
  readonly hostWidth: () => number;
  readonly hostHeight: () => number;
  /** The main part's visible size. */
  readonly width: () => number;
  readonly height: () => number;
  /** How far the main part is scrolled. */
  readonly scrollX: () => number;
  readonly scrollY: () => number;
  /** Scrolls the main part; null leaves a way as it is. */
  readonly scrollTo: (x: number | null, y: number | null) => void;
};

type Room = { readonly ox: number; readonly oy: number; readonly headW: number; readonly headH: number };

const letters: string[] = [];
export const refAt = (row: number, col: number): string => (letters[col] ??= colName(col)) + row;

/** The line whose span holds a place, never a hidden one; the first or last line for a place outside them. */
function itemAt(starts: Float64Array, px: number, n: number): number {
  if (px < starts[1]!) return 1;
  if (px >= starts[n + 1]!) return n;
  let low = 1;
  let high = n;
  while (low < high) {
    const middle = (low + high + 1) >> 1;
    if (starts[middle]! <= px) low = middle;
    else high = middle - 1;
  }
  return low;
}

const BAND = 64;

/** Finds the merged area over a cell: by bands of rows, the few very tall ones by themselves. */
export function mergeIndex(merges: readonly Area[]): (row: number, col: number) => Area | null {
  const bands = new Map<number, Area[]>();
  const tall: Area[] = [];
  for (const area of merges) {
    const first = Math.floor(area.top / BAND);
    const last = Math.floor(area.bottom / BAND);
    if (last - first > BAND) {
      tall.push(area);
      continue;
    }
    for (let band = first; band <= last; band++) {
      const list = bands.get(band);
      if (list) list.push(area);
      else bands.set(band, [area]);
    }
  }
  const within = (list: readonly Area[] | undefined, row: number, col: number): Area | null =>
    list?.find(area => row >= area.top && row <= area.bottom && col >= area.left && col <= area.right) ?? null;
  if (merges.length === 0) return () => null;
  return (row, col) => within(bands.get(Math.floor(row / BAND)), row, col) ?? within(tall, row, col);
}

/** A line of so many device pixels at 100%, at a zoom: what is drawn and what `fitZoom` counts. */
export const lineAtZoom = (devicePixels: number, percent: number): number =>
  Math.floor((devicePixels * percent) / 100 + 0.5);

/** The height of a row that the layout does not list. */
export const usualRow = ({ zeroHeight, defaultRowPx }: LayoutFacts): number => (zeroHeight ? 0 : defaultRowPx);

export type Geometry = ReturnType<typeof makeGeometry>;

export function makeGeometry(state: GridState, screen: Screen) {
  const { dpr } = screen;
  const z = (v: number): number => v * state.zoom;
  /** A length of what stands in cells or on the sheet: on a printed page these shrink with its scale, as lines did. */
  const scaled = (v: number): number => z(v) * state.textScale;
  /** That room on a printed page, where it shrinks with the letters. */
  const pad = (): number => PAD * state.textScale;
  const zl = (v: number): number => lineAtZoom(Math.round(v * dpr()), Math.round(state.zoom * 1e4) / 100) / dpr();

  /** Where lines 1 to n + 1 start; kept on whole device pixels, so that a million lines add up exactly. */
  function prefix(n: number, sizeOf: (line: number) => number): Float64Array {
    const scale = dpr();
    const starts = new Float64Array(n + 2);
    let sum = 0;
    for (let line = 1; line <= n; line++) {
      sum += Math.round(sizeOf(line) * scale);
      starts[line + 1] = sum / scale;
    }
    return starts;
  }

  const startOf = (starts: Float64Array | null, line: number): number =>
    starts === null ? 0 : starts[Math.max(1, Math.min(line, starts.length - 1))]!;
  const X = (c: number): number => startOf(state.colStart, c);
  const Y = (r: number): number => startOf(state.rowStart, r);

  /** Works out where every line drawn stands. */
  function sums(): void {
    const layout = state.view!.layout;
    const lines = (n: number, own: ReadonlyMap<number, number>, usual: number): Float64Array => {
      const usualLine = zl(usual);
      return prefix(n, line => {
        const size = own.get(line);
        return size === undefined ? usualLine : zl(size);
      });
    };
    state.colStart = lines(state.nCols, state.colW, layout.defaultColPx);
    state.rowStart = lines(state.nRows, state.rowH, usualRow(layout));
    state.drawn++;
  }

  /** How far a thing reaches, as a row and a column. */
  function reachOf(object: SheetThing, view: GridView): readonly [row: number, col: number] {
    if (object.to) return [object.to.row + 1, object.to.col + 1];
    if (!object.from) return [0, 0];
    const size = object.size ?? USUAL_SIZE;
    return [
      object.from.row + 1 + Math.ceil(size.h / view.layout.defaultRowPx),
      object.from.col + 1 + Math.ceil(size.w / view.layout.defaultColPx),
    ];
  }

  function geometry(view: GridView): void {
    const { layout } = view;
    state.zoom = (layout.zoom || 100) / 100;
    state.colW = new Map();
    for (const [min, max, px] of layout.cols) {
      for (let col = min; col <= Math.min(max, MAX_COL); col++) state.colW.set(col, px);
    }
    state.rowH = new Map();
    for (const [row, px] of layout.rows) state.rowH.set(row, px);

    let objRow = 0;
    let objCol = 0;
    for (const object of view.things ?? []) {
      const [row, col] = reachOf(object, view);
      objRow = Math.max(objRow, row);
      objCol = Math.max(objCol, col);
    }
    const { scrolled, frozen } = layout;
    const farRow = Math.max(
      scrolled.first?.row ?? 1,
      scrolled.main?.row ?? 1,
      frozen ? (frozen.first?.row ?? 1) + frozen.rows : 1,
    );
    const farCol = Math.max(
      scrolled.first?.col ?? 1,
      scrolled.main?.col ?? 1,
      frozen ? (frozen.first?.col ?? 1) + frozen.cols : 1,
    );
    const screenRows = Math.ceil(screen.hostHeight() / z(layout.defaultRowPx)) + 2;
    const screenCols = Math.ceil(screen.hostWidth() / z(layout.defaultColPx)) + 2;
    state.nCols = Math.min(MAX_COL, Math.max(layout.maxCol + 8, objCol + 8, screenCols, farCol + screenCols));
    state.nRows = Math.min(MAX_ROW, Math.max(layout.maxRow + 40, objRow + 40, screenRows, farRow + screenRows));
    sums();
    fillFrom(farRow, farCol);

    state.pinTop = frozen?.first?.row ?? 1;
    state.pinLeft = frozen?.first?.col ?? 1;
    state.frozenRows = frozen ? Math.max(0, Math.min(frozen.rows, state.nRows - state.pinTop)) : 0;
    state.frozenCols = frozen ? Math.max(0, Math.min(frozen.cols, state.nCols - state.pinLeft)) : 0;
    state.split = frozen ? null : splitOf(layout.split, state.split);

    state.merges = layout.merges.map(([top, left, bottom, right]) => ({ top, left, bottom, right }));
    state.mergeAt = mergeIndex(state.merges);
    state.colStyles = layout.colStyles ?? [];
    state.rowStyles = new Map(layout.rowStyles ?? []);
  }

  /** A saved split counts pixels of a screen the file does not name: near a line's end it is on it. */
  function snap(size: number, from: number, count: number, at: (line: number) => number): number {
    if (!size) return 0;
    for (let line = from + 1; line <= count + 1; line++) {
      const end = at(line) - at(from);
      if (Math.abs(end - size) <= SNAP) return end;
      if (end > size + SNAP) break;
    }
    return size;
  }

  function splitOf(split: GridView['layout']['split'], before: Split | null): Split | null {
    if (!split) return null;
    const first = split.first ?? { row: 1, col: 1 };
    return {
      x: snap(split.x, first.col, state.nCols, X),
      y: snap(split.y, first.row, state.nRows, Y),
      sx: before?.sx ?? X(first.col) - X(1),
      sy: before?.sy ?? Y(first.row) - Y(1),
    };
  }

  /** Draws the sheet at least as far as a cell; answers whether it grew. No line already drawn moves. */
  function grow(row: number, col: number): boolean {
    if (state.view === null || (row <= state.nRows && col <= state.nCols)) return false;
    if (row > state.nRows) state.nRows = Math.min(MAX_ROW, row + 40);
    if (col > state.nCols) state.nCols = Math.min(MAX_COL, col + 8);
    sums();
    return true;
  }

  /**
   * Draws the sheet far enough to fill the window with that cell in its corner, when its lines are smaller than the usual
   * ones; answers whether it grew. Where the rest is hidden, the sheet ends.
   */
  function fillFrom(row: number, col: number): boolean {
    const { layout } = state.view!;
    const lastFor = (room: number, n: number, most: number, sizeOf: (line: number) => number): number => {
      let line = n;
      let left = room;
      while (left > 0 && line < most) left -= zl(sizeOf(++line));
      return left > 0 ? n : line;
    };
    const right = X(col) + screen.hostWidth() - X(state.nCols + 1);
    const below = Y(row) + screen.hostHeight() - Y(state.nRows + 1);
    const usual = usualRow(layout);
    return grow(
      usual === 0 ? row : lastFor(below, state.nRows, MAX_ROW, line => state.rowH.get(line) ?? usual),
      lastFor(right, state.nCols, MAX_COL, line => state.colW.get(line) ?? layout.defaultColPx),
    );
  }

  const room = (): Room => {
    const shown = state.view?.layout.headers ?? false;
    const { width, height } = state.page?.headings ?? { width: HEADER_W, height: HEADER_H };
    return { ox: state.outW, oy: state.outH, headW: shown ? width : 0, headH: shown ? height : 0 };
  };
  const leadW = (): number =>
    state.frozenCols > 0 ? X(state.pinLeft + state.frozenCols) - X(state.pinLeft) : (state.split?.x ?? 0);
  const leadH = (): number =>
    state.frozenRows > 0 ? Y(state.pinTop + state.frozenRows) - Y(state.pinTop) : (state.split?.y ?? 0);
  const leadX = (): number => (state.split ? X(1) + state.split.sx : X(state.pinLeft));
  const leadY = (): number => (state.split ? Y(1) + state.split.sy : Y(state.pinTop));
  const mainX0 = (): number => (state.frozenCols > 0 ? X(state.pinLeft + state.frozenCols) : X(1));
  const mainY0 = (): number => (state.frozenRows > 0 ? Y(state.pinTop + state.frozenRows) : Y(1));
  const mainX = (): number => mainX0() + screen.scrollX();
  const mainY = (): number => mainY0() + screen.scrollY();

  const colAt = (px: number): number => itemAt(state.colStart!, px, state.nCols);
  const rowAt = (px: number): number => itemAt(state.rowStart!, px, state.nRows);

  /** The lines from one to another that have any length; hidden ones are stepped over at once, however many. */
  function shownLines(starts: Float64Array, from: number, to: number, n: number): number[] {
    const lines: number[] = [];
    for (let line = lineAfter(starts, from - 1, n); line <= to; line = lineAfter(starts, line, n)) lines.push(line);
    return lines;
  }
  /** The next line that shows, or the one past the last drawn. */
  function lineAfter(starts: Float64Array, line: number, n: number): number {
    const next = line < n ? itemAt(starts, starts[line + 1]!, n) : line;
    return next > line && starts[next + 1]! > starts[next]! ? next : n + 1;
  }
  const rowsShown = (from: number, to: number): number[] => shownLines(state.rowStart!, from, to, state.nRows);
  const colsShown = (from: number, to: number): number[] => shownLines(state.colStart!, from, to, state.nCols);
  const rowAfter = (row: number): number => lineAfter(state.rowStart!, row, state.nRows);
  const colAfter = (col: number): number => lineAfter(state.colStart!, col, state.nCols);

  /** A line's place on screen: in the first part when that shows it, else in the main part. */
  function onScreen(
    start: number,
    end: number,
    lead: number,
    leadStart: number,
    pinned: boolean,
    mainStart: number,
  ): number {
    const shown = lead > 0 && end > leadStart && start < leadStart + lead;
    // A split may show a line in both parts: the first has it when it shows it whole, or the main part does not.
    const whole = start >= leadStart && end <= leadStart + lead;
    return shown && (pinned || whole || start < mainStart) ? start - leadStart : lead + start - mainStart;
  }
  const screenX = (c: number): number => onScreen(X(c), X(c + 1), leadW(), leadX(), state.frozenCols > 0, mainX());
  const screenY = (r: number): number => onScreen(Y(r), Y(r + 1), leadH(), leadY(), state.frozenRows > 0, mainY());
  const colAtScreen = (x: number): number => colAt(x < leadW() ? leadX() + x : mainX() + x - leadW());
  const rowAtScreen = (y: number): number => rowAt(y < leadH() ? leadY() + y : mainY() + y - leadH());

  const thingBox = (object: SheetThing): Box =>
    object.at
      ? {
          left: scaled(object.at.x),
          top: scaled(object.at.y),
          width: scaled(object.size?.w ?? USUAL_SIZE.w),
          height: scaled(object.size?.h ?? USUAL_SIZE.h),
        }
      : anchorBox(
          object,
          c => X(c) - X(1),
          r => Y(r) - Y(1),
          scaled,
        );

  /**
   * Where a box of the sheet stands at 100%. Every line is drawn in whole pixels, so dividing by the zoom would lead beside
   * the cells that the box is seen on.
   */
  function unzoomed({ left, top, width, height }: Box): Box {
    const { defaultColPx } = state.view!.layout;
    const along = (place: number, starts: Float64Array, n: number, sizeOf: (line: number) => number): number => {
      const line = itemAt(starts, place + starts[1]!, n);
      let start = 0;
      for (let before = 1; before < line; before++) start += sizeOf(before);
      const past = (place + starts[1]! - starts[line]!) / state.zoom;
      return start + (line === n ? past : Math.min(past, sizeOf(line)));
    };
    const usual = usualRow(state.view!.layout);
    const x = (place: number) => along(place, state.colStart!, state.nCols, col => state.colW.get(col) ?? defaultColPx);
    const y = (place: number) => along(place, state.rowStart!, state.nRows, row => state.rowH.get(row) ?? usual);
    const corner = { left: x(left), top: y(top) };
    return { ...corner, width: x(left + width) - corner.left, height: y(top + height) - corner.top };
  }

  return {
    dpr,
    z,
    unzoomed,
    scaled,
    pad,
    prefix,
    sums,
    X,
    Y,
    geometry,
    grow,
    fillFrom,
    room,
    leadW,
    leadH,
    leadX,
    leadY,
    mainX0,
    mainY0,
    mainX,
    mainY,
    colAt,
    rowAt,
    rowsShown,
    colsShown,
    rowAfter,
    colAfter,
    screenX,
    screenY,
    colAtScreen,
    rowAtScreen,
    thingBox,
  };
}
