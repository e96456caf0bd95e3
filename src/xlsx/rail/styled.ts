/**
 * How every cell, whole column and whole row looks that the standing entries touch. Formatting never edits a cell format:
 * an entry says one thing over one block, and the looks are the file's formats with the entries laid over them, the
 * oldest first. So taking a format back is laying the others over without it.
 *
 * What the format entries make is kept for as long as they and the ground stay the same; what typing gives a cell's look
 * is laid over that, so a key press does not lay every format again.
 */
import type { Area, ScannedSheet } from '../read/types.ts';
import { rowAt } from '../write/place.ts';
import { eachCellOf, MAX_COL, MAX_ROW, refOf, wholeKind } from './areas.ts';
import { eachFileCell } from './cellindex.ts';
import { cellOf, frame, scanOf } from './frame.ts';
import { placeKey } from './kinds.ts';
import {
  keyOfNeed,
  type LineAlong,
  type LinesChange,
  lineOn,
  linesChange,
  SIDES,
  type Side,
  settled,
  withAttribute,
  withBorder,
} from './looks.ts';
import { Derived, Overlay } from './overlay.ts';
import { changedRuns, type Run, runAt } from './runs.ts';
import { kept, keptByGround, layersOf, standing } from './state.ts';
import type {
  EntryKey,
  FormatEntry,
  Frame,
  PlaceKey,
  RailState,
  SheetKey,
  Styled,
  StyledCell,
  StyledLines,
  StyleNeed,
  ValueEntry,
} from './types.ts';

// ---- The file's own whole rows and columns ------------------------------------------------------------------------------

type FileLines = { readonly cols: readonly Run<number>[]; readonly rows: readonly Run<number>[] };

/** By the scan they were read from. */
const fileLines = new WeakMap<ScannedSheet, FileLines>();

/** Every column's format, and the format of each row that has one of its own. */
export function fileLinesOf(rail: RailState, part: string): FileLines {
  const scan = scanOf(rail, part);
  const known = fileLines.get(scan);
  if (known) return known;
  const styles = new Uint32Array(MAX_COL + 1);
  // Of two elements over one column the first counts.
  for (const { min, max, style } of scan.cols.toReversed()) styles.fill(style, min, Math.min(max, MAX_COL) + 1);
  const cols: Run<number>[] = [];
  for (let col = 1, first = 1; col <= MAX_COL; col++) {
    if (col < MAX_COL && styles[col + 1] === styles[col]) continue;
    cols.push({ first, last: col, value: styles[col] as number });
    first = col + 1;
  }
  const rows: Run<number>[] = [];
  for (const { r, style } of scan.rows) {
    if (style === null) continue;
    const before = rows.at(-1);
    if (before && before.last === r - 1 && before.value === style) rows[rows.length - 1] = { ...before, last: r };
    else rows.push({ first: r, last: r, value: style });
  }
  const lines = { cols, rows };
  fileLines.set(scan, lines);
  return lines;
}

/** The runs cut to the lines from `first` to `last`, each with the value that is made of its own. */
const cut = <A, B>(runs: readonly Run<A>[], first: number, last: number, make: (value: A) => B): Run<B>[] =>
  runs.flatMap(run =>
    run.last < first || run.first > last
      ? []
      : [{ first: Math.max(run.first, first), last: Math.min(run.last, last), value: make(run.value) }],
  );

export type CommonColumns<T> = {
  /** What most columns have; of two that are as many, the first. */
  readonly common: T;
  /** The columns that have something else. */
  readonly differ: readonly Run<T>[];
};

function commonOf<T>(runs: readonly Run<T>[], keyOf: (value: T) => string): CommonColumns<T> {
  const groups = new Map<string, { readonly value: T; columns: number }>();
  const keys = new Map<T, string>();
  const key = (value: T): string => {
    const known = keys.get(value) ?? keyOf(value);
    keys.set(value, known);
    return known;
  };
  for (const { first, last, value } of runs) {
    const group = groups.get(key(value)) ?? { value, columns: 0 };
    group.columns += last - first + 1;
    groups.set(key(value), group);
  }
  const most = [...groups.values()].reduce((best, group) => (group.columns > best.columns ? group : best));
  const common = key(most.value);
  return { common: most.value, differ: runs.filter(run => key(run.value) !== common) };
}

// ---- Laying the entries over ----------------------------------------------------------------------------------------------

/** A cell's or a line's look while entries are laid over it. Never changed: cells that went through the same share one. */
type Laid = {
  readonly need: StyleNeed;
  /** The cell format it began with. */
  readonly base: number;
  /** The file has the cell. */
  readonly exists: boolean;
  /** The newest entry that set its number format, its wrapping, and the newest that replaced its whole look; 0 for none. */
  readonly numFmtBy: number;
  readonly wrapBy: number;
  readonly lookBy: number;
};

type PartLooks = {
  readonly sheet: SheetKey;
  readonly part: string;
  readonly cells: Map<number, Laid>;
  cols: readonly Run<Laid>[];
  rows: readonly Run<Laid>[];
};

type Step = (laid: Laid) => Laid;

const PER_ROW = MAX_COL + 1;
const cellAt = (row: number, col: number): number => row * PER_ROW + col;

/** A step that is worked out once for each look it meets. */
function once(step: Step): Step {
  const made = new Map<Laid, Laid>();
  return laid => {
    const known = made.get(laid) ?? step(laid);
    made.set(laid, known);
    return known;
  };
}

class Laying {
  readonly parts = new Map<string, PartLooks>();
  readonly #rail: RailState;
  readonly #existing = new Map<number, Laid>();
  readonly #empty = new Map<number, Laid>();
  readonly #emptyLike = new Map<Laid, Laid>();
  readonly #typed = new Map<Laid, Map<string, Laid>>();

  constructor(rail: RailState) {
    this.#rail = rail;
  }

  partOf(part: string, sheet: SheetKey): PartLooks {
    const known = this.parts.get(part) ?? { sheet, part, cells: new Map(), cols: [], rows: [] };
    this.parts.set(part, known);
    return known;
  }

  #started(made: Map<number, Laid>, s: number, exists: boolean): Laid {
    const known = made.get(s) ?? { need: { base: s }, base: s, exists, numFmtBy: 0, wrapBy: 0, lookBy: 0 };
    made.set(s, known);
    return known;
  }

  /** What the file has in a cell of this format. */
  ofFile = (s: number): Laid => this.#started(this.#existing, s, true);
  /** What stands where the file says nothing but a row's or a column's format. */
  ofLine = (s: number): Laid => this.#started(this.#empty, s, false);

  /** A cell, or a row, that begins as a line looks now. */
  #like(line: Laid): Laid {
    const known = this.#emptyLike.get(line) ?? { ...line, base: line.need.base };
    this.#emptyLike.set(line, known);
    return known;
  }

  #ownRow(looks: PartLooks, row: number): Laid | null {
    const laid = runAt(looks.rows, row)?.value;
    if (laid) return laid;
    const style = rowAt(scanOf(this.#rail, looks.part), row).row?.style ?? null;
    return style === null ? null : this.ofLine(style);
  }

  /** What a place without a cell shows: its row's look where it has one of its own, else its column's. */
  emptyAt(looks: PartLooks, row: number, col: number): Laid {
    const own = this.#ownRow(looks, row);
    if (own) return this.#like(own);
    const column = runAt(looks.cols, col)?.value;
    return column ? this.#like(column) : this.ofLine(fileColumn(scanOf(this.#rail, looks.part), col));
  }

  at(looks: PartLooks, row: number, col: number): Laid {
    const laid = looks.cells.get(cellAt(row, col));
    if (laid) return laid;
    const { cell } = cellOf(this.#rail, looks.part, row, col);
    return cell ? this.ofFile(cell.s) : this.emptyAt(looks, row, col);
  }

  #change(looks: PartLooks, row: number, col: number, step: Step): void {
    looks.cells.set(cellAt(row, col), step(this.at(looks, row, col)));
  }

  /** What typing gives a look, where nothing set it since. */
  typed(laid: Laid, { id, need }: Pick<ValueEntry, 'id' | 'need'>): Laid {
    const numFmtId = need.numFmtId !== null && laid.numFmtBy < (need.numFmtBy ?? id) ? need.numFmtId : null;
    const quotePrefix = need.quotePrefix !== null && laid.lookBy < id ? need.quotePrefix : null;
    const wrap = need.wrap === true && laid.wrapBy < id;
    if (numFmtId === null && quotePrefix === null && !wrap) return laid;
    const made = this.#typed.get(laid) ?? new Map<string, Laid>();
    this.#typed.set(laid, made);
    const set = { ...(numFmtId === null ? {} : { numFmtId }), ...(quotePrefix === null ? {} : { quotePrefix }) };
    const key = JSON.stringify([set, wrap]);
    const wrapped = wrap ? withAttribute(this.#rail, laid.need, 'wrap', true) : laid.need;
    const known = made.get(key) ?? { ...laid, need: { ...wrapped, ...set } };
    made.set(key, known);
    return known;
  }

  /** A number format that inserted lines took from the cell beside them. */
  copied(entry: ValueEntry): void {
    const { sheet, part, copies = [] } = entry;
    const looks = this.partOf(part, sheet);
    for (const area of copies) {
      const step = once(laid => this.typed(laid, area.from ?? entry));
      eachCellOf(area, (row, col) => this.#change(looks, row, col, step));
    }
  }

  format(entry: FormatEntry): void {
    const looks = this.partOf(entry.part, entry.sheet);
    if (entry.attr === 'border') {
      this.#lines(looks, entry.area, linesChange(String(entry.to)));
      return;
    }
    const step = once(this.#stepOf(entry));
    if (wholeKind(entry.area)) this.#whole(looks, entry.area, step);
    else eachCellOf(entry.area, (row, col) => this.#change(looks, row, col, step));
  }

  #stepOf(entry: FormatEntry): Step {
    const { id } = entry;
    if (entry.attr === 'look') return laid => ({ ...laid, need: entry.to, numFmtBy: id, wrapBy: id, lookBy: id });
    const { attr, to } = entry;
    return laid => ({
      ...laid,
      need: withAttribute(this.#rail, laid.need, attr, to),
      ...(attr === 'numFmt' ? { numFmtBy: id } : {}),
      ...(attr === 'wrap' ? { wrapBy: id } : {}),
    });
  }

  // -- lines --

  #lines(looks: PartLooks, area: Area, change: LinesChange): void {
    const steps = new Map<string, Step>();
    eachCellOf(area, (row, col) => {
      const sides = sidesAt(area, row, col, change.which);
      const step =
        steps.get(sides.join()) ??
        once(laid => {
          const set = Object.fromEntries(sides.map(side => [side, change.line]));
          return { ...laid, need: { ...withBorder(laid.need, set), applyBorder: true } };
        });
      steps.set(sides.join(), step);
      this.#change(looks, row, col, step);
    });
    for (const { strip, side } of facingStrips(area, change.which)) {
      const off = once(laid => ({ ...laid, need: withBorder(laid.need, { [side]: null }) }));
      eachCellOf(strip, (row, col) => {
        if (lineOn(this.#rail, this.at(looks, row, col).need, side)) this.#change(looks, row, col, off);
      });
    }
  }

  // -- whole rows and columns --

  #whole(looks: PartLooks, area: Area, step: Step): void {
    const { part, cells } = looks;
    const kind = wholeKind(area);
    const { top, left, bottom, right } = area;
    const file = fileLinesOf(this.#rail, part);
    const place = (row: number, col: number): void => {
      if (!cells.has(cellAt(row, col))) cells.set(cellAt(row, col), this.at(looks, row, col));
    };
    eachFileCell(this.#rail, part, area, ({ row, col, s }) => {
      if (!cells.has(cellAt(row, col))) cells.set(cellAt(row, col), this.ofFile(s));
    });
    const rowsNow = ownRuns(looks.rows, file.rows, this.ofLine);
    const common = kind === 'rows' ? this.#common(looks) : null;
    if (kind === 'cols') {
      for (const { first, last } of rowsNow) {
        for (let row = first; row <= last; row++) for (let col = left; col <= right; col++) place(row, col);
      }
    }
    if (common && common.differ.length > 0) {
      for (const gap of gapsBetween(rowsNow, top, bottom)) {
        for (let row = gap.first; row <= gap.last; row++) {
          for (const run of common.differ) for (let col = run.first; col <= run.last; col++) place(row, col);
        }
      }
    }
    for (const [at, laid] of cells) {
      const row = Math.floor(at / PER_ROW);
      const col = at % PER_ROW;
      if (row >= top && row <= bottom && col >= left && col <= right) cells.set(at, step(laid));
    }
    if (kind !== 'rows') {
      const fill = (first: number, last: number) => cut(file.cols, first, last, s => step(this.ofLine(s)));
      looks.cols = changedRuns(looks.cols, left, right, step, fill);
    }
    if (kind === 'sheet') {
      const fill = (first: number, last: number) => cut(file.rows, first, last, s => step(this.ofLine(s)));
      looks.rows = changedRuns(looks.rows, top, bottom, step, fill);
    }
    if (common) {
      const plain = step(this.#like(common.common));
      looks.rows = changedRuns(looks.rows, top, bottom, step, (first, last) => {
        const own = cut(file.rows, first, last, s => step(this.ofLine(s)));
        const rest = gapsBetween(own, first, last).map(gap => ({ ...gap, value: plain }));
        return [...own, ...rest].sort((a, b) => a.first - b.first);
      });
    }
  }

  #common(looks: PartLooks): CommonColumns<Laid> {
    const { cols } = fileLinesOf(this.#rail, looks.part);
    const runs = changedRuns(
      looks.cols,
      1,
      MAX_COL,
      laid => laid,
      (first, last) => cut(cols, first, last, this.ofLine),
    );
    return commonOf(runs, laid => keyOfNeed(laid.need));
  }
}

/** The column's format as the file has it. */
const fileColumn = (scan: ScannedSheet, col: number): number =>
  scan.cols.find(one => one.min <= col && col <= one.max)?.style ?? 0;

/** Rows with a look of their own: those made here, and the file's where none is. */
function ownRuns<T>(
  made: readonly Run<T>[],
  file: readonly Run<number>[],
  ofLine: (s: number) => T,
): readonly Run<T>[] {
  if (made.length === 0) return file.map(run => ({ ...run, value: ofLine(run.value) }));
  return changedRuns(
    made,
    1,
    MAX_ROW,
    value => value,
    (first, last) => cut(file, first, last, ofLine),
  );
}

/** The stretches from `first` to `last` that no run covers. */
export function gapsBetween(
  runs: readonly { readonly first: number; readonly last: number }[],
  first: number,
  last: number,
): { readonly first: number; readonly last: number }[] {
  const gaps: { readonly first: number; readonly last: number }[] = [];
  let next = first;
  for (const run of runs) {
    if (run.last < next) continue;
    if (run.first > last) break;
    if (run.first > next) gaps.push({ first: next, last: run.first - 1 });
    next = run.last + 1;
  }
  if (next <= last) gaps.push({ first: next, last });
  return gaps;
}

function sidesAt(area: Area, row: number, col: number, which: LineAlong): readonly Side[] {
  const { top, left, bottom, right } = area;
  const edge = { left: col === left, right: col === right, top: row === top, bottom: row === bottom };
  switch (which) {
    case 'all':
    case 'none':
      return SIDES;
    case 'outline':
      return SIDES.filter(side => edge[side]);
    case 'inside':
      return SIDES.filter(side => !edge[side]);
    default:
      return edge[which] ? [which] : [];
  }
}

/**
 * The cells just outside a block along whose edge a change draws, each strip with the side that faces the block: a line
 * between two cells is kept on one of them only, so theirs goes.
 */
export function facingStrips(area: Area, which: LineAlong): readonly { readonly strip: Area; readonly side: Side }[] {
  const { top, left, bottom, right } = area;
  const strips: readonly { readonly edge: Side; readonly strip: Area; readonly side: Side }[] = [
    { edge: 'top', strip: { ...area, top: top - 1, bottom: top - 1 }, side: 'bottom' },
    { edge: 'bottom', strip: { ...area, top: bottom + 1, bottom: bottom + 1 }, side: 'top' },
    { edge: 'left', strip: { ...area, left: left - 1, right: left - 1 }, side: 'right' },
    { edge: 'right', strip: { ...area, left: right + 1, right: right + 1 }, side: 'left' },
  ];
  return strips.filter(
    ({ edge, strip }) =>
      which !== 'inside' &&
      (which === edge || which === 'all' || which === 'outline' || which === 'none') &&
      strip.top >= 1 &&
      strip.left >= 1 &&
      strip.bottom <= MAX_ROW &&
      strip.right <= MAX_COL,
  );
}

// ---- The answer -------------------------------------------------------------------------------------------------------------

/** What the format entries make, for one list of them over one frame. */
type Formatted = {
  readonly frame: Frame;
  readonly entries: readonly (FormatEntry | ValueEntry)[];
  readonly laying: Laying;
  readonly settle: (need: StyleNeed) => { readonly need: StyleNeed; readonly sets: boolean };
  readonly styled: Styled;
  /** The cells typed into that have stood for long, as they come out over these formats: made when asked for. */
  readonly typed: { ground: ReadonlyMap<EntryKey, ValueEntry>; cells: TypedGround };
  /** The same for those typed into since. */
  readonly typedSince: Map<ValueEntry, StyledCell>;
};

type TypedGround = ReadonlyMap<PlaceKey, StyledCell>;

/** The last formats laid. Held to the entries and the frame they were made for, so it is right whatever is tried. */
const lastFormatted = kept([], (): { last: Formatted | null } => ({ last: null }));

/** The values whose number format inserted lines took. */
const copiedOf = (values: ReadonlyMap<EntryKey, ValueEntry>): ValueEntry[] =>
  [...values.values()].filter(({ copies }) => copies !== undefined && copies.length > 0);

const copiedOfGround = keptByGround(copiedOf);

function formatted(rail: RailState): Formatted {
  const now = frame(rail);
  const { ground, over } = layersOf(rail, 'value');
  const copied = copiedOfGround(ground).filter(({ part, row, col }) => !over.has(placeKey(part, row, col)));
  const entries = [...standing(rail, 'format'), ...copied, ...copiedOf(over)].sort((a, b) => a.id - b.id);
  const holder = lastFormatted(rail);
  const { last } = holder;
  const same =
    last?.frame === now &&
    last.entries.length === entries.length &&
    last.entries.every((one, at) => one === entries[at]);
  if (same) return last;

  const laying = new Laying(rail);
  for (const entry of entries) {
    if (entry.kind === 'format') laying.format(entry);
    else laying.copied(entry);
  }
  const known = new Map<StyleNeed, { readonly need: StyleNeed; readonly sets: boolean }>();
  const settle = (need: StyleNeed): { readonly need: StyleNeed; readonly sets: boolean } => {
    const left = known.get(need) ?? settled(rail, need);
    known.set(need, left);
    return left;
  };
  const cells = new Map<PlaceKey, StyledCell>();
  const cols = new Map<string, readonly StyledLines[]>();
  const rows = new Map<string, readonly StyledLines[]>();
  for (const looks of laying.parts.values()) {
    const { part } = looks;
    for (const [at, laid] of looks.cells) {
      const row = Math.floor(at / PER_ROW);
      const col = at % PER_ROW;
      cells.set(placeKey(part, row, col), cellNow(looks, row, col, laid, settle, null));
    }
    const linesOf = (runs: readonly Run<Laid>[]): readonly StyledLines[] =>
      runs.map(({ first, last, value }) => {
        const { need, sets } = settle(value.need);
        return { part, first, last, base: value.base, need, changes: sets || need.base !== value.base };
      });
    if (looks.cols.length > 0) cols.set(part, linesOf(looks.cols));
    if (looks.rows.length > 0) rows.set(part, linesOf(looks.rows));
  }
  const made = {
    frame: now,
    entries,
    laying,
    settle,
    styled: { cells, cols, rows },
    typed: { ground: new Map(), cells: NO_CELLS },
    typedSince: new Map(),
  };
  holder.last = made;
  return made;
}

function cellNow(
  { sheet, part }: Pick<PartLooks, 'sheet' | 'part'>,
  row: number,
  col: number,
  { need: wanted, base, exists }: Laid,
  settle: Formatted['settle'],
  value: ValueEntry | null,
): StyledCell {
  const { need, sets } = settle(wanted);
  const changes = sets || need.base !== base;
  return {
    sheet,
    part,
    row,
    col,
    ref: value?.ref ?? refOf(row, col),
    exists,
    originalS: exists ? base : null,
    base,
    need,
    value,
    changes,
  };
}

/** Asked for one cell after another, so the entries are not gone through each time. */
const formattedNow = kept(['looks', 'frame', 'sheets'], formatted);

/** What the format entries alone make: the very same record for as long as they stay the same, whatever is typed. */
export const formatsNow = (rail: RailState): Styled => formattedNow(rail).styled;

/** The answer for what stands. Cells typed into lie over the formats, each in its turn. */
export const styled: (rail: RailState) => Styled = kept(['looks', 'frame', 'sheets'], rail => {
  const formats = formattedNow(rail);
  const { ground, over } = layersOf(rail, 'value');
  if (ground.size + over.size === 0) return formats.styled;
  const { typed, typedSince } = formats;
  if (typed.ground !== ground) {
    const values = ground as ReadonlyMap<PlaceKey, ValueEntry>;
    const cells = new Derived(values, (entry: ValueEntry) => typedNow(formats, entry));
    needsBelow.set(cells, needsOf(looksGiven(formats, values)));
    Object.assign(typed, { ground, cells });
  }
  if (typedSince.size > 2 * over.size + 1000) typedSince.clear();
  const since = new Map<PlaceKey, StyledCell>();
  for (const entry of over.values()) {
    const cell = typedSince.get(entry) ?? typedNow(formats, entry);
    typedSince.set(entry, cell);
    since.set(placeKey(entry.part, entry.row, entry.col), cell);
  }
  const cells = new Overlay(typed.cells, since);
  return { ...formats.styled, cells: new Overlay(formats.styled.cells, cells) };
});

/** The cells that were typed into, as they look over the formats. */
export function typedCells({ cells }: Styled): TypedCells {
  const typed = cells instanceof Overlay ? cells.upper : null;
  return typed instanceof Overlay ? (typed as TypedCells) : NOTHING_TYPED;
}

/** Below lie those that have stood for long: the very same map for as long as they and the formats do. */
export type TypedCells = Overlay<PlaceKey, StyledCell>;

const NO_CELLS: ReadonlyMap<PlaceKey, StyledCell> = new Map();
const NOTHING_TYPED: TypedCells = new Overlay(NO_CELLS, NO_CELLS);

/** The looks given by typing that need a cell format. */
export function typedNeeds({ lower, upper }: TypedCells): ReadonlySet<StyleNeed> {
  const needs = new Set<StyleNeed>();
  if (replacesLook({ lower, upper })) {
    for (const [key, cell] of lower) if (cell.changes && !upper.has(key)) needs.add(cell.need);
  } else {
    for (const need of needsBelow.get(lower) ?? []) needs.add(need);
  }
  for (const cell of upper.values()) if (cell.changes) needs.add(cell.need);
  return needs;
}

/** What `typedNeeds` finds in the typed cells that have stood for long. */
const needsBelow = new WeakMap<TypedGround, ReadonlySet<StyleNeed>>();

function needsOf(cells: Iterable<StyledCell>): ReadonlySet<StyleNeed> {
  const needs = new Set<StyleNeed>();
  for (const { changes, need } of cells) if (changes) needs.add(need);
  return needs;
}

/** The typed cells that may look otherwise than in the file: on most sheets that were pasted into, none. */
function* looksGiven(formats: Formatted, values: ReadonlyMap<PlaceKey, ValueEntry>): Generator<StyledCell> {
  for (const entry of values.values()) {
    if (formats.laying.parts.has(entry.part) || givesLook(entry)) yield typedNow(formats, entry);
  }
}

/** Whether typing gave a cell's look anything. */
export const givesLook = ({ need: { numFmtId, quotePrefix, wrap } }: Pick<ValueEntry, 'need'>): boolean =>
  numFmtId !== null || quotePrefix !== null || wrap === true;

/** Whether a cell whose look needed a cell format was typed into again. */
function replacesLook({ lower, upper }: Pick<TypedCells, 'lower' | 'upper'>): boolean {
  for (const key of upper.keys()) if (lower.get(key)?.changes) return true;
  return false;
}

/** What the formats alone make of one part's cells, and every look among all of them that needs a cell format. */
export type FormattedCells = {
  readonly byPart: ReadonlyMap<string, readonly StyledCell[]>;
  readonly needs: ReadonlySet<StyleNeed>;
};

const formattedCells = new WeakMap<Styled, FormattedCells>();

/** Gathered once for as long as the formats stay the same. */
export function cellsOfFormats(formats: Styled): FormattedCells {
  const known = formattedCells.get(formats);
  if (known) return known;
  const byPart = new Map<string, StyledCell[]>();
  const needs = new Set<StyleNeed>();
  for (const cell of formats.cells.values()) {
    const cells = byPart.get(cell.part) ?? [];
    cells.push(cell);
    byPart.set(cell.part, cells);
    if (cell.changes) needs.add(cell.need);
  }
  const made = { byPart, needs };
  formattedCells.set(formats, made);
  return made;
}

function typedNow({ laying, settle }: Formatted, entry: ValueEntry): StyledCell {
  const { sheet, part, row, col } = entry;
  const looks = laying.parts.get(part) ?? { sheet, part, cells: new Map(), cols: [], rows: [] };
  return cellNow(looks, row, col, laying.typed(laying.at(looks, row, col), entry), settle, entry);
}

// ---- What a place shows now ---------------------------------------------------------------------------------------------------

/** A whole column's look. */
export const colNeed = (rail: RailState, state: Styled, part: string, col: number): StyleNeed =>
  runAt(state.cols.get(part) ?? [], col)?.need ?? ofFormat(fileColumn(scanOf(rail, part), col));

/** A whole row's look, where it has one of its own. */
export function rowNeed(rail: RailState, state: Styled, part: string, row: number): StyleNeed | null {
  const made = runAt(state.rows.get(part) ?? [], row)?.need;
  if (made) return made;
  const style = rowAt(scanOf(rail, part), row).row?.style ?? null;
  return style === null ? null : ofFormat(style);
}

export const emptyLook = (rail: RailState, state: Styled, part: string, row: number, col: number): StyleNeed =>
  rowNeed(rail, state, part, row) ?? colNeed(rail, state, part, col);

/** Cells that the file gives one format share one look, so whoever works looks out does so once. */
const formatNeeds = new Map<number, StyleNeed>();

function ofFormat(base: number): StyleNeed {
  const need = formatNeeds.get(base) ?? { base };
  formatNeeds.set(base, need);
  return need;
}

/** How any cell looks. */
export function needAt(rail: RailState, state: Styled, part: string, row: number, col: number): StyleNeed {
  const made = state.cells.get(placeKey(part, row, col))?.need;
  if (made) return made;
  const { cell } = cellOf(rail, part, row, col);
  return cell ? ofFormat(cell.s) : emptyLook(rail, state, part, row, col);
}

const needRuns = (lines: readonly StyledLines[] | undefined): readonly Run<StyleNeed>[] =>
  (lines ?? []).map(({ first, last, need }) => ({ first, last, value: need }));

/** Every column's look, as runs over the whole sheet. */
export const columnNeeds = (rail: RailState, state: Styled, part: string): readonly Run<StyleNeed>[] =>
  changedRuns(
    needRuns(state.cols.get(part)),
    1,
    MAX_COL,
    need => need,
    (first, last) => cut(fileLinesOf(rail, part).cols, first, last, base => ({ base })),
  );

/** The rows that have a look of their own. */
export const rowNeeds = (rail: RailState, state: Styled, part: string): readonly Run<StyleNeed>[] =>
  ownRuns(needRuns(state.rows.get(part)), fileLinesOf(rail, part).rows, base => ({ base }));

/** The look that most columns have, which a row given a look of its own begins with. */
export const commonColumns = (rail: RailState, state: Styled, part: string): CommonColumns<StyleNeed> =>
  commonOf(columnNeeds(rail, state, part), keyOfNeed);

// ---- For the checks that read what was written --------------------------------------------------------------------------------

export const styledCells = (rail: RailState): readonly StyledCell[] => [...styled(rail).cells.values()];

export function styledLines(rail: RailState): {
  readonly cols: readonly StyledLines[];
  readonly rows: readonly StyledLines[];
  readonly defaultWidth: (part: string) => number | null;
} {
  const { cols, rows } = styled(rail);
  const all = (lines: Styled['cols']): readonly StyledLines[] => [...lines.values()].flat();
  return { cols: all(cols), rows: all(rows), defaultWidth: part => rail.ask.defaultWidthOf(rail, part) };
}
