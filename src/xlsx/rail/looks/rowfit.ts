/**
 * The rule by which Excel fits a row again after a font or a line in it changed: which rows that is, and how high each one
 * comes out.
 *
 * Heights come from measured fonts. Where one is not known, the row is written without a height, and Excel fits it as it
 * opens the workbook. A row is held to its fit as the file has it: only one that comes out otherwise is written, so
 * colouring cells leaves every row's height alone.
 */

import { rowHeight, TABLE } from '../../display/heights.ts';
import { fittedPx, type Screen, slantPx, wrapLines } from '../../display/textwidth.ts';
import type { RowFit, TextFont } from '../../display/types.ts';
import { areaAt } from '../../formula/areaindex.ts';
import { EVERY_CELL } from '../../read/areas.ts';
import { dpiOf } from '../../read/digits.ts';
import { columnAt, firstFrom, firstRowFrom } from '../../read/ordered.ts';
import type { Area, ScannedSheet } from '../../read/types.ts';
import { rowAt } from '../../write/place.ts';
import { MAX_ROW, wholeKind } from '../areas.ts';
import { eachFileCell, type FileRow, HOLDS, rowsOfFile, TEXT } from '../cellindex.ts';
import { base, scanOf, standardDigit } from '../frame.ts';
import { placeKey } from '../kinds.ts';
import { colDevicePx } from '../rowsnow.ts';
import { runAt } from '../runs.ts';
import { kept, keptByGround, keptFor, layersOf, partsWith, richBelow, standing } from '../state.ts';
import type { EntryKey, FormatEntry, ValueEntry } from '../types/entries.ts';
import type { AutoRow, Styled } from '../types/questions.ts';
import type { RailState } from '../types/state.ts';
import { otherValues } from '../valueground.ts';
import type { StyledRows } from './formattedcells.ts';
import { keyOfNeed } from './looks.ts';
import {
  byRow,
  type ColumnsByRow,
  edgesOf,
  fontWords,
  formatLook,
  type Ground,
  groundOf,
  type HeightLook,
  heightLookOf,
  linesAlong,
  looksOf,
  typedByRow,
} from './rowlooks.ts';
import { columnNeeds, fileLinesOf, formatsNow, rowNeed } from './styled.ts';

// ---- How high it comes out ----------------------------------------------------------------------------------------------------

type Share = { readonly rise: number; readonly fall: number; readonly unknown: readonly string[] };

/** What the columns' own looks add to a row's empty cells: once for a state, not once a row. */
function columnShare(rail: RailState, part: string, state: Styled | null): Share {
  const runs = columnNeeds(rail, state ?? NOTHING_STYLED, part);
  let rise = 0;
  let fall = 0;
  const unknown = new Set<string>();
  for (const { value } of runs) {
    if (keyOfNeed(value) === STANDARD) continue;
    const { risefall, font } = heightLookOf(rail, value);
    if (!risefall) unknown.add(fontWords(font));
    else {
      rise = Math.max(rise, risefall[0]);
      fall = Math.max(fall, risefall[1]);
    }
  }
  return { rise, fall, unknown: [...unknown] };
}

const STANDARD = keyOfNeed({ base: 0 });
const NOTHING_STYLED: Styled = { cells: new Map(), cols: new Map(), rows: new Map() };

type Fit = {
  readonly rises: readonly number[];
  readonly falls: readonly number[];
  readonly top: boolean;
  readonly bottom: boolean;
  readonly tall: readonly number[];
  /** What in it has a height that nobody measured: fonts, and texts that wrap or are turned. */
  readonly unknown: readonly string[];
  /** Two rows with one key are equally high. */
  readonly key: string;
};

function fitOf(ground: Ground, row: number, share: Share): Fit {
  const { rail } = ground;
  const { looks, columns } = looksOf(ground, row);
  const rises: number[] = [];
  const falls: number[] = [];
  const tall: number[] = [];
  const unknown = new Set<string>();
  const screen: Screen = { dpr: rail.dpr, unit: standardDigit(rail) };
  for (const { look, col, joined, filled, text } of looks) {
    const { font, risefall, wrap, rotation } = look;
    if (!risefall) unknown.add(fontWords(font));
    if (!filled) {
      rises.push(risefall?.[0] ?? 0);
      falls.push(risefall?.[1] ?? 0);
      continue;
    }
    const px = wrap ? colDevicePx(rail, ground.part, col) : 0;
    const line = risefall === null || text === null || joined ? null : risefall[0] + risefall[1];
    if (line !== null && wrap && !rotation) {
      const wrapped = wrapLines(text!, px, font, screen);
      if (wrapped && !wrapped.edge) {
        rises.push((wrapped.lines - 1) * line + risefall![0]);
        falls.push(risefall![1]);
        continue;
      }
    } else if (line !== null && !wrap) {
      const needs = turned(text!, font, rotation, line, screen);
      if (needs !== null) {
        tall.push(needs);
        continue;
      }
    }
    // As high as Excel makes it: the same look of the same text in the same room comes out the same.
    unknown.add(JSON.stringify([fontWords(font), wrap, rotation, px, joined, text]));
  }
  if (columns) {
    rises.push(share.rise);
    falls.push(share.fall);
    for (const words of share.unknown) unknown.add(words);
  }
  const own = linesAlong(looks);
  const top = own.thickTop || (row > 1 && edgesOf(ground, row - 1).thickBottom);
  const bottom = own.heavyBottom || (row < MAX_ROW && edgesOf(ground, row + 1).heavyTop);
  const most = (pixels: readonly number[]): number => pixels.reduce((max, one) => Math.max(max, one), 0);
  const unmeasured = [...unknown].sort();
  const key = JSON.stringify([most(rises), most(falls), top, bottom, unmeasured, most(tall)]);
  return { rises, falls, top, bottom, tall, unknown: unmeasured, key };
}

function turned(text: string, font: TextFont, rotation: number, line: number, screen: Screen): number | null {
  if (font.italic) return null;
  if (rotation === 90) return fittedPx(text, font, screen);
  return rotation === 45 ? slantPx(text, font, line, screen) : null;
}

// ---- The rows that Excel fits again ---------------------------------------------------------------------------------------------

/** The attributes that can change how high a row is. */
const HEIGHT_ATTRS: ReadonlySet<string> = new Set([
  'bold',
  'italic',
  'fontName',
  'fontSize',
  'vertAlign',
  'wrap',
  'rotation',
  'border',
  'look',
]);

/** Those of them that change it also where whole columns are given them: another font there leaves rows as high as they are. */
const FITS_WHOLE: ReadonlySet<string> = new Set(['wrap', 'rotation', 'border']);

type Span = { readonly first: number; readonly last: number };

/** The last row that anything stands on. */
const lastWritten = (rail: RailState, part: string): number =>
  typedByRow(rail, part).reduce(
    (last, rows) => [...rows.keys()].reduce((most, row) => Math.max(most, row), last),
    scanOf(rail, part).rows.at(-1)?.r ?? 1,
  );

/** The rows of a part as they were last fitted, and what was typed on each and which had other looks by then. */
type FittedRows = {
  readonly typed: TypedValues;
  readonly formats: Styled;
  readonly spans: readonly Span[];
  /** Whole columns had other looks, which reach every row. */
  readonly whole: boolean;
  readonly fits: ReadonlyMap<number, AutoRow>;
};

type Values = ReadonlyMap<EntryKey, ValueEntry>;

/** What was typed long ago, in a map that stays the same, and what since. */
type TypedValues = { readonly ground: Values; readonly over: Values };

/** Rows fitted before, for as long as all but values and looks stays the same; a row given others is fitted again. */
type FitMemo = {
  formats: Styled | null;
  clears: string;
  readonly parts: Map<string, FittedRows>;
  /** By part, what whole columns' formats make rows say. */
  readonly descents: Map<string, ReadonlyMap<number, AutoRow>>;
  /** By entry, whether a copied look leaves every row as high as it is. */
  readonly level: Map<FormatEntry, boolean>;
};
const fitMemo = kept(
  ['rest', 'frame', 'sheets'],
  (): FitMemo => ({ formats: null, clears: '', parts: new Map(), descents: new Map(), level: new Map() }),
);

/** Whether a text that looks so takes the height of a plain cell's. */
function isLevel(rail: RailState, look: HeightLook): boolean {
  const plain = formatLook(rail, 0);
  return (
    look === plain ||
    (look.risefall !== null &&
      look.risefall[0] === plain.risefall?.[0] &&
      look.risefall[1] === plain.risefall[1] &&
      !(look.top || look.bottom || look.wrap || look.rotation))
  );
}

/** In most workbooks no format at all is another height, and no cell need be walked. */
const isAllLevel = kept([], rail => rail.reader.styles.xfs.every((_, s) => isLevel(rail, formatLook(rail, s))));

/**
 * Whether a copied look, and every look it replaces, is as high as a plain cell's: then no row need be fitted again. A
 * large block that is pasted is nearly always such a one.
 */
function leavesLevel(rail: RailState, part: string, { area, attr, to }: FormatEntry): boolean {
  const plain = formatLook(rail, 0);
  if (attr !== 'look' || plain.risefall === null || plain.top || plain.bottom || plain.wrap || plain.rotation)
    return false;
  if (
    !isLevel(rail, heightLookOf(rail, to)) ||
    fileLinesOf(rail, part).rows.length > 0 ||
    formatsNow(rail).rows.has(part)
  ) {
    return false;
  }
  if (isAllLevel(rail)) return true;
  let same = true;
  eachFileCell(rail, part, area, ({ s }) => {
    same = isLevel(rail, formatLook(rail, s));
    return !same;
  });
  return same;
}

/** The rows that Excel fits again, or whose text hangs deeper or less deep than the file says. */
export const autoRows: (rail: RailState, part: string) => ReadonlyMap<number, AutoRow> = keptFor(
  ['values', 'looks', 'rest', 'frame', 'sheets'],
  (rail, part) => {
    const fits = new Map<number, AutoRow>();
    const sized = rail.ask.rowsNow(rail, part);
    const spans: Span[] = [];
    for (const [row, state] of sized) if (state.fit) spans.push({ first: row, last: row });
    let whole = false;
    const memo = memoFor(rail);
    for (const entry of standing(rail, 'format')) {
      if (entry.part !== part || !HEIGHT_ATTRS.has(entry.attr)) continue;
      const level = memo.level.get(entry) ?? leavesLevel(rail, part, entry);
      memo.level.set(entry, level);
      if (level) continue;
      const kind = wholeKind(entry.area);
      if (kind === 'cols' || kind === 'sheet') {
        whole = true;
        if (FITS_WHOLE.has(entry.attr)) spans.push({ first: 1, last: lastWritten(rail, part) });
      } else spans.push({ first: Math.max(1, entry.area.top - 1), last: Math.min(MAX_ROW, entry.area.bottom + 1) });
    }
    const broken = [...new Set([...brokenRows(rail, part), ...rewrittenRows(rail, part)])];
    if (TABLE === null || (spans.length === 0 && broken.length === 0 && !whole)) return fits;

    const said = whole ? (memo.descents.get(part) ?? descents(rail, part)) : fits;
    if (whole) memo.descents.set(part, said);
    if (spans.length === 0 && broken.length === 0) return said;

    const now = groundOf(rail, part, true);
    const file = groundOf(rail, part, false);
    const shares = [columnShare(rail, part, now.state), columnShare(rail, part, null)] as const;
    const alike = new AlikeRows(now, file);
    const fit = (row: number): AutoRow | null => {
      const fitted = sized.get(row)?.fit === true;
      const kind = fitted ? null : alike.kindWithNeighbours(row);
      const known = kind === null ? undefined : alike.fits.get(kind);
      if (known !== undefined) return known;
      const fitNow = fitOf(now, row, shares[0]);
      if (fitNow.unknown.length > 0 && isNeverFitted(rail, part, row)) return null;
      const answer = refit(rail, fitted, fitNow, () => fitOf(file, row, shares[1]));
      if (kind !== null && fitNow.unknown.length === 0) alike.fits.set(kind, answer);
      return answer;
    };
    const joined = joinedSpans(spans);
    const wrapped = new Set(broken);
    const isFitted = (row: number): boolean => wrapped.has(row) || runAt(joined, row) !== null;

    const { ground, over } = layersOf(rail, 'value');
    const typed = { ground, over: new Map(over) };
    const last = memo.parts.get(part);
    const made = { typed, formats: formatsNow(rail), spans: joined, whole };
    const again = last && changedSince(part, last, made);
    let all: ReadonlyMap<number, AutoRow> = fits;
    if (last && again && again.length < MANY_TYPED) {
      // What is typed seldom changes a height: then it is the very same answer, and nobody has to write it again.
      const changes = again
        .map(row => [row, (isFitted(row) && fit(row)) || (said.get(row) ?? null)] as const)
        .filter(([row, answer]) => !sameRow(last.fits.get(row) ?? null, answer));
      all = changes.length === 0 ? last.fits : changedMap(last.fits, changes);
    } else {
      for (const span of joined) {
        for (const { first, last } of alikeWithin(now, span)) {
          const answer = fit(first);
          if (answer) for (let row = first; row <= last; row++) fits.set(row, answer);
        }
      }
      for (const row of broken) {
        const answer = runAt(joined, row) ? null : fit(row);
        if (answer) fits.set(row, answer);
      }
      if (whole && said.size > 0) all = new Map([...said, ...fits].sort(([a], [b]) => a - b));
    }
    memo.parts.set(part, { ...made, fits: all });
    return all;
  },
);

/** After so many rows changed at once all are fitted again. */
const MANY_TYPED = 2_000;

/** The rows of a part with other values or looks than before; null where that may be any. */
function changedSince(part: string, last: FittedRows, now: Omit<FittedRows, 'fits'>): readonly number[] | null {
  const typed = typedSince(part, last.typed, now.typed);
  if (last.formats === now.formats) return typed;
  const spans = joinedSpans([...last.spans, ...now.spans]);
  const count = spans.reduce((all, one) => all + one.last - one.first + 1, 0);
  if (last.whole || now.whole || count >= MANY_TYPED) return null;
  const rows = spans.flatMap(one => Array.from({ length: one.last - one.first + 1 }, (_, at) => one.first + at));
  return [...new Set([...typed, ...rows])];
}

/** The rows of a part on which something else is typed than before. */
function typedSince(part: string, before: TypedValues, now: TypedValues): readonly number[] {
  const maps = before.ground === now.ground ? [before.over, now.over] : [before, now].flatMap(Object.values<Values>);
  const at = ({ ground, over }: TypedValues, key: EntryKey) => over.get(key) ?? ground.get(key);
  const rows = new Set<number>();
  for (const map of maps) {
    for (const key of map.keys()) {
      const [was, is] = [at(before, key), at(now, key)];
      if (was?.id !== is?.id) for (const entry of [was, is]) if (entry?.part === part) rows.add(entry.row);
    }
  }
  return [...rows];
}

const sameRow = (a: AutoRow | null, b: AutoRow | null): boolean => a === b || JSON.stringify(a) === JSON.stringify(b);

function changedMap(
  rows: ReadonlyMap<number, AutoRow>,
  changes: readonly (readonly [number, AutoRow | null])[],
): ReadonlyMap<number, AutoRow> {
  const now = new Map(rows);
  for (const [row, answer] of changes) {
    if (answer) now.set(row, answer);
    else now.delete(row);
  }
  return now;
}

/**
 * Rows that hold the same looks, and whose texts decide nothing: each kind of them is fitted once for each kind of
 * neighbours. A block of a hundred thousand rows has but a few.
 */
class AlikeRows {
  /** By a row's kind and its neighbours'. */
  readonly fits = new Map<string, AutoRow | null>();
  readonly #now: Ground;
  readonly #file: Ground;
  readonly #typed: ReturnType<typeof typedByRow>;
  readonly #styled: StyledRows;
  #fileRow: ((row: number) => FileRow | null) | null = null;
  readonly #kinds = new Map<unknown, Map<unknown, Map<unknown, Map<unknown, number | null>>>>();
  #count = 0;

  constructor(now: Ground, file: Ground) {
    const { rail, part } = now;
    this.#now = now;
    this.#file = file;
    this.#typed = typedByRow(rail, part);
    this.#styled = formatsNow(rail).cells.rowsOn(part);
  }

  /** Null for a row that has to be looked at. */
  kindWithNeighbours(row: number): string | null {
    const own = this.#kindOf(row);
    if (own === null) return null;
    const [above, below] = [this.#kindOf(row - 1), this.#kindOf(row + 1)];
    return above === null || below === null ? null : `${above} ${own} ${below}`;
  }

  #kindOf(row: number): number | null {
    if (row < 1 || row > MAX_ROW) return 0;
    const { rail, part, state } = this.#now;
    if (
      this.#typed.some(rows => rows.has(row)) ||
      this.#now.joinsAt(row).length > 0 ||
      this.#file.joinsAt(row).length > 0
    )
      return null;
    const own = state && rowNeed(rail, state, part, row);
    const style = rowAt(scanOf(rail, part), row).row?.style ?? null;
    const byFile = inMap(this.#kinds, this.#styled.get(row));
    // Reads the whole sheet: not for the few rows that one types into.
    this.#fileRow ??= rowsOfFile(rail, part, EVERY_CELL);
    const kinds = inMap(inMap(byFile, this.#fileRow(row)), own);
    const known = kinds.get(style);
    if (known !== undefined) return known;
    const looks = [this.#now, this.#file].flatMap(ground => looksOf(ground, row).looks);
    const kind = looks.some(({ look }) => look.wrap || look.rotation !== 0) ? null : ++this.#count;
    kinds.set(style, kind);
    return kind;
  }
}

function inMap<K, A, B>(maps: Map<K, Map<A, B>>, key: K): Map<A, B> {
  const known = maps.get(key) ?? new Map<A, B>();
  maps.set(key, known);
  return known;
}

function memoFor(rail: RailState): FitMemo {
  const memo = fitMemo(rail);
  const formats = formatsNow(rail);
  const clears = standing(rail, 'clear')
    .map(entry => entry.id)
    .join();
  if (memo.clears !== clears) memo.parts.clear();
  if (memo.formats !== formats || memo.clears !== clears) {
    memo.descents.clear();
    memo.level.clear();
  }
  memo.formats = formats;
  memo.clears = clears;
  return memo;
}

/**
 * A row that Excel has not written, or not yet, has no height and no mark of its text: Excel fits it as it opens the file.
 * So its height need not be known here.
 */
function isNeverFitted(rail: RailState, part: string, row: number): boolean {
  const { row: found } = rowAt(scanOf(rail, part), row);
  return (
    found === null || (found.height === null && !base(rail, part).slice(found.tag, found.start).includes('dyDescent'))
  );
}

/** The rows that hold text wrapped by a line break typed into it. */
function brokenRows(rail: RailState, part: string): readonly number[] {
  const { ground, over } = layersOf(rail, 'value');
  const before = wrappedOfGround(ground).filter(({ part, row, col }) => !over.has(placeKey(part, row, col)));
  const wrapped = [...before, ...wrappedOf(over)].filter(entry => entry.part === part);
  return [...new Set(wrapped.map(entry => entry.row))];
}

const wrappedOf = (values: ReadonlyMap<EntryKey, ValueEntry>): ValueEntry[] =>
  [...otherValues(values).values()].filter(({ need }) => need.wrap);

const wrappedOfGround = keptByGround((ground: ReadonlyMap<EntryKey, ValueEntry>) =>
  wrappedOf(new Map(richBelow(ground))),
);

// ---- Texts that wrap, and are others now ----------------------------------------------------------------------------------------

/** The formats of the file that wrap: in most sheets no cell has one, and nothing more is looked at. */
const wrapping = kept(
  [],
  rail => new Set(rail.reader.styles.xfs.flatMap((_, s) => (formatLook(rail, s).wrap ? s : []))),
);

/** The rows of what was typed long ago, for as long as the sheet lies under it as it did. */
const rewrittenBefore = new WeakMap<ColumnsByRow, { readonly scan: ScannedSheet; readonly rows: readonly number[] }>();

/** The rows in which a cell that wraps got another text, or lost its own. */
function rewrittenRows(rail: RailState, part: string): readonly number[] {
  if (wrapping(rail).size === 0) return [];
  const scan = scanOf(rail, part);
  const written = typedByRow(rail, part).flatMap(typed => {
    const known = rewrittenBefore.get(typed);
    if (known?.scan === scan) return known.rows;
    const rows = wrappedAmong(rail, part, typed);
    rewrittenBefore.set(typed, { scan, rows });
    return rows;
  });
  const emptied = new Set<number>();
  for (const { part: on, area } of standing(rail, 'clear')) {
    if (on !== part) continue;
    eachFileCell(rail, part, area, ({ row, s, marks }) => {
      if (marks & TEXT && wrapping(rail).has(s)) emptied.add(row);
    });
  }
  return [...written, ...emptied];
}

/** Those of some rows in which one of the columns named wraps in the file. Excel fits no row to joined cells. */
function wrappedAmong(rail: RailState, part: string, typed: ColumnsByRow): readonly number[] {
  const scan = scanOf(rail, part);
  const wraps = wrapping(rail);
  const [first, last] = [...typed.keys()].reduce(
    ([low, high], row) => [Math.min(low, row), Math.max(high, row)],
    [MAX_ROW, 1],
  );
  const cellsOf = rowsOfFile(rail, part, { ...EVERY_CELL, top: first, bottom: last });
  const merges = rail.ask.mergesNow(rail, part);
  const rows: number[] = [];
  for (const [row, cols] of typed) {
    const { row: own } = rowAt(scan, row);
    if (own?.customHeight) continue;
    const { cols: filled = [], formats = [] } = cellsOf(row) ?? {};
    const formatAt = (col: number): number => {
      const at = firstFrom(filled, col);
      if (filled[at] === col) return formats[at]!;
      return own?.style ?? columnAt(scan.cols, col)?.style ?? 0;
    };
    if (cols.some(col => wraps.has(formatAt(col)) && !areaAt(merges, row, col))) rows.push(row);
  }
  return rows;
}

function joinedSpans(spans: readonly Span[]): readonly Span[] {
  const joined: Span[] = [];
  for (const span of spans.toSorted((a, b) => a.first - b.first)) {
    const before = joined.at(-1);
    if (before && span.first <= before.last + 1) {
      joined[joined.length - 1] = { first: before.first, last: Math.max(before.last, span.last) };
    } else joined.push(span);
  }
  return joined;
}

/** So many rows are fitted one by one; in more, the rows without cells are taken together where they are alike. */
const ONE_BY_ONE = 10_000;

function alikeWithin({ rail, part, state, madeOn }: Ground, { first, last }: Span): readonly Span[] {
  const single = (row: number): Span => ({ first: row, last: row });
  if (last - first < ONE_BY_ONE) return Array.from({ length: last - first + 1 }, (_, at) => single(first + at));
  const apart = new Set<number>();
  const near = (row: number): void => {
    for (const one of [row - 1, row, row + 1]) if (one >= first && one <= last) apart.add(one);
  };
  near(first);
  near(last);
  for (const { r } of scanOf(rail, part).rows) near(r);
  for (const rows of [formatsNow(rail).cells.rowsOn(part), ...typedByRow(rail, part)]) {
    for (const row of rows.keys()) if (madeOn(row)) near(row);
  }
  for (const run of state?.rows.get(part) ?? []) {
    near(run.first);
    near(run.last);
  }
  const spans: Span[] = [];
  let next = first;
  for (const row of [...apart].sort((a, b) => a - b)) {
    if (row > next) spans.push({ first: next, last: row - 1 });
    spans.push(single(row));
    next = row + 1;
  }
  if (next <= last) spans.push({ first: next, last });
  return spans;
}

function refit(rail: RailState, fitted: boolean, now: Fit, file: () => Fit): AutoRow | null {
  if (!fitted && now.key === file().key) return null;
  const { top, bottom } = now;
  if (now.unknown.length > 0) return { fit: { ht: null, dyText: null, top, bottom } };
  const { ht, dyText }: RowFit = rowHeight(now, { dpi: dpiOf(rail.dpr) });
  return { fit: { ht, dyText, top, bottom } };
}

// ---- Whole columns: heights stay, and each row says its text's new descent --------------------------------------------------------

/** The row no longer says how deep its text hangs. */
const UNSAID: AutoRow = { fit: null, descent: null };

/** How deep a row's text hangs, and in how many fonts that nobody measured. */
type Deepest = { readonly fall: number; readonly unknown: ReadonlySet<string> };

const NONE: ReadonlySet<string> = new Set();
const SHALLOW: Deepest = { fall: 0, unknown: NONE };

function deeper(deepest: Deepest, look: HeightLook, marks: number): Deepest {
  const { risefall, font, wrap, rotation } = look;
  if (!risefall) return { ...deepest, unknown: new Set([...deepest.unknown, fontWords(font)]) };
  if (risefall[1] <= deepest.fall) return deepest;
  const counts = !(marks & HOLDS) || !(wrap || rotation) || (marks & TEXT && !rotation);
  return counts ? { ...deepest, fall: risefall[1] } : deepest;
}

/**
 * The rows whose deepest text changed with a whole column's font. What is typed changes nothing here, since an empty cell
 * counts in its own font already.
 */
function descents(rail: RailState, part: string): ReadonlyMap<number, AutoRow> {
  const scan = scanOf(rail, part);
  const formats = formatsNow(rail);
  const shares = [columnShare(rail, part, formats), columnShare(rail, part, null)] as const;
  // Cells joined down over rows count for none of them.
  const outside = (merges: readonly Area[]): ((row: number, col: number) => boolean) => {
    const tall = merges.filter(({ top, bottom }) => bottom > top);
    const at = byRow(tall);
    return (row, col) => tall.length === 0 || !at(row).some(({ left, right }) => left <= col && col <= right);
  };
  const wasOutside = outside(scan.merges);
  const isOutside = outside(rail.ask.mergesNow(rail, part));

  // The file's cells that hang otherwise now, and the cells that the file lacks.
  const restyled = new Map<number, Map<number, HeightLook>>();
  const after = new Map<number, Deepest>();
  for (const { part: on, row, col, need, exists, originalS } of formats.cells.values()) {
    if (on !== part) continue;
    const look = heightLookOf(rail, need);
    if (!exists) {
      if (isOutside(row, col)) after.set(row, deeper(after.get(row) ?? SHALLOW, look, 0));
    } else if (!sameFall(look, formatLook(rail, originalS ?? 0))) {
      const cells = restyled.get(row) ?? new Map<number, HeightLook>();
      restyled.set(row, cells.set(col, look));
    }
  }

  const before = new Map<number, Deepest>();
  let row = 0;
  let was = SHALLOW;
  let is = SHALLOW;
  let restyledHere: ReadonlyMap<number, HeightLook> | undefined;
  const finish = (): void => {
    before.set(row, was);
    after.set(row, is);
  };
  eachFileCell(rail, part, EVERY_CELL, cell => {
    if (cell.row !== row) {
      finish();
      row = cell.row;
      was = SHALLOW;
      is = after.get(row) ?? SHALLOW;
      restyledHere = restyled.get(row);
    }
    const look = formatLook(rail, cell.s);
    if (wasOutside(row, cell.col)) was = deeper(was, look, cell.marks);
    if (isOutside(row, cell.col)) is = deeper(is, restyledHere?.get(cell.col) ?? look, cell.marks);
  });
  finish();

  const answers = new Map<number, AutoRow>();
  const dpi = dpiOf(rail.dpr);
  const written = new Map<number, AutoRow>();
  const own = formats.rows.has(part);
  for (const { r, style } of scan.rows) {
    const look = own ? rowNeed(rail, formats, part, r) : style === null ? null : { base: style };
    const filed = withEmpty(before.get(r), formatLook(rail, style ?? 0), style === null ? shares[1] : null);
    const now = withEmpty(after.get(r), look ? heightLookOf(rail, look) : formatLook(rail, 0), look ? null : shares[0]);
    if (filed.fall === now.fall && filed.unknown.size === now.unknown.size) continue;
    if (now.unknown.size > 0) {
      answers.set(r, UNSAID);
      continue;
    }
    const answer = written.get(now.fall) ?? {
      fit: null,
      descent: rowHeight({ rises: [1], falls: [now.fall], top: false, bottom: false, tall: [] }, { dpi }).dyText,
    };
    written.set(now.fall, answer);
    answers.set(r, answer);
  }
  return answers;
}

const sameFall = (a: HeightLook, b: HeightLook): boolean =>
  a === b ||
  (a.risefall !== null &&
    b.risefall !== null &&
    a.risefall[1] === b.risefall[1] &&
    a.wrap === b.wrap &&
    a.rotation === b.rotation);

/** A row's cells with its empty ones: in the row's own look, else in the standard one and the columns'. */
function withEmpty(cells: Deepest = SHALLOW, empty: HeightLook, share: Share | null): Deepest {
  const all = deeper(cells, empty, 0);
  if (!share) return all;
  const unknown = share.unknown.length === 0 ? all.unknown : new Set([...all.unknown, ...share.unknown]);
  return { fall: Math.max(all.fall, share.fall), unknown };
}

// ---- Rows that no longer fit -----------------------------------------------------------------------------------------------------

/**
 * Whether a row that nobody sized is of another height than its text asks for: other programs write such, and so did this
 * one. A row without a height is fitted as Excel opens the file.
 */
export function hasUnfitted(rail: RailState, part: string, top: number, bottom: number): boolean {
  if (TABLE === null) return false;
  const sized = rail.ask.rowsNow(rail, part);
  const ground = groundOf(rail, part, true);
  const share = columnShare(rail, part, ground.state);
  const { rows, format } = scanOf(rail, part);
  for (let at = firstRowFrom(rows, top); at < rows.length && rows[at]!.r <= bottom; at++) {
    const { r, height, customHeight, empty } = rows[at]!;
    if (customHeight || empty || sized.has(r) || autoRows(rail, part).has(r) || isNeverFitted(rail, part, r)) continue;
    const fit = fitOf(ground, r, share);
    if (fit.unknown.length > 0) continue;
    const { ht } = rowHeight(fit, { dpi: dpiOf(rail.dpr) });
    // The same lines come out a little higher or lower on another screen.
    const now = height ?? format.defaultRowHeight;
    if (ht !== null && Math.abs(ht - now) > now * ANOTHER_SCREEN) return true;
  }
  return false;
}

const ANOTHER_SCREEN = 0.06;

// ---- The answers -------------------------------------------------------------------------------------------------------------------

/** Why the standing changes leave rows that cannot be written at all, or null. */
export const heightsProblem = (rail: RailState): string | null =>
  TABLE === null && partsWith(rail, 'value', 'format', 'rows').size > 0
    ? "This app's table of row heights is missing, so nothing that changes a row's height can be made."
    : null;

/** Whether nothing can be said of any row's height. */
export const heightUnknown = (): boolean => TABLE === null;

type FittedRow =
  | (NonNullable<AutoRow['fit']> & { readonly descentOnly?: undefined })
  | { readonly descentOnly: true; readonly dyText: string | null };

/** The same for the check of a saved workbook. */
const fittedRows = (rail: RailState, part: string): ReadonlyMap<number, FittedRow> =>
  new Map(
    [...autoRows(rail, part)].flatMap(([row, { fit, descent }]): [number, FittedRow][] =>
      fit ? [[row, fit]] : descent !== undefined ? [[row, { descentOnly: true, dyText: descent }]] : [],
    ),
  );

export const rowFitMembers = (rail: RailState) => ({
  /** The rows that the standing changes fit, a map for each sheet: the very same for as long as no height changes. */
  allFitted: () =>
    [...partsWith(rail, 'value', 'format', 'rows', 'clear')].flatMap(part => {
      const fits = autoRows(rail, part);
      return fits.size > 0 ? [fits] : [];
    }),
  fittedRows: (part: string) => fittedRows(rail, part),
  /** Whether the standing changes make the row another height, or leave its height to Excel. */
  isFitted: (part: string, row: number) => autoRows(rail, part).has(row),
});
