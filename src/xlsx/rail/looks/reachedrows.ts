/**
 * The rows whose heights may be others than when they were last worked out: those that a change since then reached. A sheet
 * with a wrapped column has as many fitted rows as it has rows, and a value typed into one of them is about that row alone.
 *
 * What the heights were worked out from is kept beside them and held to what stands now, so it is right whatever is tried,
 * taken back or put in between.
 */
import { bothCorners } from '../../read/areas.ts';
import type { Area, ScannedSheet } from '../../read/types.ts';
import { type SheetMoves, STILL } from '../../write/linemoves.ts';
import { MAX_ROW, wholeKind } from '../areas.ts';
import { recalculated } from '../fileanswers.ts';
import { linesSince } from '../frame.ts';
import { partOfSheet } from '../identity.ts';
import { placeKey } from '../kinds.ts';
import { colOf, rowOf } from '../plainvalues.ts';
import { recalculation, typedAnswers } from '../recalc.ts';
import { colDevicePx } from '../rowsnow.ts';
import { joinedSpans, oneRow, type Span, spansBetween } from '../rowspans.ts';
import { sameValue } from '../samevalue.ts';
import type { ClearEntry, EntryKey, FormatEntry, PlaceKey, ValueEntry } from '../types/entries.ts';
import type { FrameStep, RailState } from '../types/state.ts';
import { valuesOn } from '../valueground.ts';

type Values = ReadonlyMap<EntryKey, ValueEntry>;

/** What the heights of a sheet's rows are worked out from. */
export type HeightsFrom = {
  readonly scan: ScannedSheet;
  readonly steps: readonly FrameStep[];
  /** What else than rows and columns may write the sheet's text. */
  readonly apart: string;
  /** What was typed long ago, in a map that stays the same, and what since. */
  readonly values: { readonly ground: Values; readonly over: Values };
  /** Those that can change a height. */
  readonly looks: readonly FormatEntry[];
  readonly clears: readonly ClearEntry[];
  readonly joins: readonly Area[];
  /** The rows that Excel fits, … */
  readonly fitted: readonly Span[];
  /** … and those among them that somebody asked to be fitted. */
  readonly asked: readonly Span[];
};

/** What was met while they were worked out. */
export type HeightsMet = {
  /** The columns in which texts wrap, with their widths in device pixels. */
  readonly rooms: ReadonlyMap<number, number>;
  /** The rows that hang on what formulas say, and what these said. */
  readonly answered: ReadonlySet<number>;
  readonly answers: Answers | null;
};

/** Where the lines went since, and the rows that were reached, by where they are now. */
type Reached = { readonly lines: SheetMoves; readonly rows: readonly Span[] };

/** Null where that may be any row. */
export function reachedSince(
  rail: RailState,
  part: string,
  was: HeightsFrom & HeightsMet,
  now: HeightsFrom,
): Reached | null {
  if (was.scan !== now.scan && was.apart !== now.apart) return null;
  const lines = was.steps === now.steps ? STILL : linesSince(part, was.steps, now.steps);
  if (!lines?.cols.still) return null;
  for (const [col, px] of was.rooms) if (colDevicePx(rail, part, col) !== px) return null;
  const blocks = [...otherLooks(was.looks, now.looks, lines), ...othersById(was.clears, now.clears, lines)];
  if (blocks.some(area => ['cols', 'sheet'].includes(wholeKind(area) ?? ''))) return null;
  const moved = (spans: readonly Span[]): readonly Span[] => (lines.rows.still ? spans : spansMoved(spans, lines));
  const rows = [
    ...seams(lines),
    ...[...blocks, ...otherJoins(was.joins, now.joins, lines)].map(({ top, bottom }) => ({ first: top, last: bottom })),
    ...otherValues(part, was.values, now.values, lines),
    ...otherAnswers(rail, part, was, lines),
    ...spansBetween(moved(was.fitted), now.fitted),
    ...spansBetween(moved(was.asked), now.asked),
  ];
  // A line along a row counts for its neighbours too, and a border draws some just outside its block.
  const near = rows.map(({ first, last }) => ({ first: Math.max(1, first - 2), last: Math.min(MAX_ROW, last + 2) }));
  return { lines, rows: joinedSpans(near) };
}

/** What is kept of rows, by where they are now. */
export function mapMoved<T>(map: ReadonlyMap<number, T>, { rows }: SheetMoves): ReadonlyMap<number, T> {
  if (rows.still) return map;
  const moved = new Map<number, T>();
  for (const [row, one] of map) {
    const now = rows.line(row);
    if (now > 0) moved.set(now, one);
  }
  return moved;
}

export const rowsMoved = (set: ReadonlySet<number>, { rows }: SheetMoves): ReadonlySet<number> =>
  rows.still ? set : new Set(Array.from(set, row => rows.line(row)).filter(row => row > 0));

const spansMoved = (spans: readonly Span[], { rows }: SheetMoves): readonly Span[] =>
  joinedSpans(
    spans.flatMap(({ first, last }) => {
      const now = rows.span(first, last);
      return now === null ? [] : { first: now[0], last: now[1] };
    }),
  );

/** Rows put in, and those between which others were put in or taken out. */
const seams = ({ rows }: SheetMoves): readonly Span[] =>
  rows.still
    ? []
    : [
        ...rows.made.map(({ at, count }) => ({ first: at, last: at + count - 1 })),
        ...rows.breaks
          .flatMap(line => (line > 1 ? [line - 1, line] : [line]))
          .flatMap(line => (rows.line(line) > 0 ? oneRow(rows.line(line)) : [])),
      ];

// ---- Looks, emptied and joined cells --------------------------------------------------------------------------------------------

type Placed = { readonly id: number; readonly area: Area };

/** The areas of those that stand in one list alone. What stands in both went with its cells. */
function othersById<E extends Placed>(
  was: readonly E[],
  now: readonly E[],
  lines: SheetMoves,
  isSame: (one: E, other: E) => boolean = () => true,
): readonly Area[] {
  const before = new Map(was.map(one => [one.id, one]));
  const areas: Area[] = [];
  for (const one of now) {
    const had = before.get(one.id);
    if (had === one || (had && isSame(had, one))) before.delete(one.id);
    else areas.push(one.area);
  }
  for (const { area } of before.values()) areas.push(...[lines.area(area) ?? []].flat());
  return areas;
}

const otherLooks = (was: readonly FormatEntry[], now: readonly FormatEntry[], lines: SheetMoves): readonly Area[] =>
  othersById(
    was,
    now,
    lines,
    (one, other) => !lines.rows.still || (sameValue(one.area, other.area) && sameValue(one.to, other.to)),
  );

function otherJoins(was: readonly Area[], now: readonly Area[], lines: SheetMoves): readonly Area[] {
  if (was === now && lines.rows.still) return [];
  const before = new Map(was.flatMap(area => [lines.area(area) ?? []].flat().map(one => [bothCorners(one), one])));
  const others = now.filter(area => !before.delete(bothCorners(area)));
  return [...others, ...before.values()];
}

// ---- Typed values ---------------------------------------------------------------------------------------------------------------

type Layers = HeightsFrom['values'];

function otherValues(part: string, was: Layers, now: Layers, lines: SheetMoves): readonly Span[] {
  const rows = new Set<number>();
  const spans: Span[] = [];
  if (was.ground === now.ground && lines.rows.still) {
    const at = ({ ground, over }: Layers, key: EntryKey) => over.get(key) ?? ground.get(key);
    for (const key of new Set([...was.over.keys(), ...now.over.keys()])) {
      const [before, after] = [at(was, key), at(now, key)];
      if (before?.id === after?.id && before?.copies === after?.copies) continue;
      for (const entry of [before, after]) {
        if (entry?.part !== part) continue;
        rows.add(entry.row);
        for (const { top, bottom } of entry.copies ?? []) spans.push({ first: top, last: bottom });
      }
    }
  } else {
    const [before, after] = unlikePlain(part, was, now, lines);
    for (const [key, id] of besidePlain(part, was)) {
      const to = keyMoved(part, key, lines);
      if (to !== null) before.set(to, id);
    }
    for (const [key, id] of besidePlain(part, now)) after.set(key, id);
    for (const [key, id] of after) {
      if (before.get(key) === id) before.delete(key);
      else rows.add(rowOf(key));
    }
    for (const key of before.keys()) rows.add(rowOf(key));
  }
  return [...spans, ...Array.from(rows, oneRow)];
}

/** Where a cell went with its row; null for one that is gone. */
function keyMoved(part: string, key: PlaceKey, { rows }: SheetMoves): PlaceKey | null {
  const row = rows.line(rowOf(key));
  return row > 0 ? placeKey(part, row, colOf(key)) : null;
}

type Ids = Map<PlaceKey, number>;

/** The plain values that stood in one and not in the other, by where they are now. There may be a million that stand in both. */
function unlikePlain(part: string, was: Layers, now: Layers, lines: SheetMoves): readonly [before: Ids, after: Ids] {
  const [before, after]: [Ids, Ids] = [new Map(), new Map()];
  const { plain: there, places } = valuesOn(was.ground, part);
  const here = valuesOn(now.ground, part);
  const { plain } = here;
  let [at, end] = here.places;
  const skipTo = (key: PlaceKey): void => {
    for (; at < end && plain.keyAt(at) < key; at++) {
      if (!now.over.has(plain.keyAt(at))) after.set(plain.keyAt(at), plain.idAt(at));
    }
  };
  for (let [place, to] = places; place < to; place++) {
    const [had, id] = [there.keyAt(place), there.idAt(place)];
    const key = was.over.has(had) ? null : keyMoved(part, had, lines);
    if (key === null) continue;
    skipTo(key);
    if (at < end && plain.keyAt(at) === key && plain.idAt(at) === id && !now.over.has(key)) at++;
    else before.set(key, id);
  }
  skipTo(Number.POSITIVE_INFINITY);
  return [before, after];
}

/** The other values on a part by their cells, each by its id. */
function* besidePlain(part: string, { ground, over }: Layers): Generator<readonly [PlaceKey, number]> {
  for (const { row, col, id } of valuesOn(ground, part).others) {
    const key = placeKey(part, row, col);
    if (!over.has(key)) yield [key, id];
  }
  for (const { part: on, row, col, id } of over.values()) if (on === part) yield [placeKey(part, row, col), id];
}

// ---- What formulas say ----------------------------------------------------------------------------------------------------------

type Answers = readonly [typed: ReturnType<typeof typedAnswers>['all'], file: ReturnType<typeof recalculated>];

/** Null where nothing is worked out. */
export const answersRead = (rail: RailState): Answers | null =>
  recalculation(rail).ok ? [typedAnswers(rail).all, recalculated(rail)] : null;

function otherAnswers(rail: RailState, part: string, was: HeightsMet, lines: SheetMoves): readonly Span[] {
  if (was.answered.size === 0) return [];
  const now = answersRead(rail);
  const moved = rowsMoved(was.answered, lines);
  const all = (): readonly Span[] => Array.from(moved, oneRow);
  if (now === null || was.answers === null) return now === was.answers ? [] : all();
  const rows = new Set<number>();
  for (const [at, { below, gone, over }] of now.entries()) {
    const before = was.answers[at]!;
    if (before.below !== below) return all();
    if (before.over === over && before.gone === gone) continue;
    const parted = [
      ...[...gone].filter(one => !before.gone.has(one)),
      ...[...before.gone].filter(one => !gone.has(one)),
    ];
    for (const one of [...over, ...before.over, ...parted.map(place => below[place])]) {
      if (one && moved.has(one.row) && partOfSheet(rail, one.sheet) === part) rows.add(one.row);
    }
  }
  return Array.from(rows, oneRow);
}
