/**
 * A sheet's text in the frame with the rows in it that values alone made and that have stood for long: a list pasted into an
 * empty sheet, or below another. Everything else is written over that, as over rows of the file: a row put in, a look or a
 * value then costs what it does in the workbook saved and opened again.
 *
 * It holds for as long as each of the values stands in its cell. Those that look otherwise since are written over it; once
 * they are many, all of it is made anew.
 */
import { MANY } from '../../read/many.ts';
import { firstNot } from '../../read/ordered.ts';
import type { Area, ScannedSheet } from '../../read/types.ts';
import { type AddedCells, withRows } from '../../write/addedrows.ts';
import { hidesUnlisted } from '../../write/rowheads.ts';
import { frame, framed, linesSince, scanOf } from '../frame.ts';
import { placeKey } from '../kinds.ts';
import { formatsAsFiled, formatsNow } from '../looks/styled.ts';
import { colOf, type PlainValues, rowOf } from '../plainvalues.ts';
import { asListed } from '../rowsnow.ts';
import { kept, lastMade, partsWith } from '../state.ts';
import type { CellValue, EntryValue, PlaceKey, StyleNeed, ValueEntry } from '../types/entries.ts';
import type { StyledCell } from '../types/questions.ts';
import type { FrameStep, RailState, Replay } from '../types/state.ts';
import { otherValues, type ValuesLeft } from '../valueground.ts';
import { type CellsHere, formatOf } from './ground.ts';

/** The values in the text, in the order of their cells: by columns, since they are so many. */
class Written {
  length = 0;
  readonly keys: Float64Array;
  readonly ids: Uint32Array;
  readonly formats: Uint32Array;

  constructor(most: number) {
    this.keys = new Float64Array(most);
    this.ids = new Uint32Array(most);
    this.formats = new Uint32Array(most);
  }

  add(key: PlaceKey, id: number, format: number): void {
    const at = this.length++;
    this.keys[at] = key;
    this.ids[at] = id;
    this.formats[at] = format;
  }

  placed(): Pick<AddedCells, 'length' | 'rows' | 'cols' | 'formats'> {
    const { length, keys, formats } = this;
    const [rows, cols] = [new Uint32Array(length), new Uint16Array(length)];
    for (let at = 0; at < length; at++) {
      rows[at] = rowOf(keys[at]!);
      cols[at] = colOf(keys[at]!);
    }
    return { length, rows, cols, formats };
  }
}

/** What they were last held to, and which of them look otherwise now. */
type Seen = {
  readonly plain: PlainValues;
  readonly others: readonly ValueEntry[];
  readonly left: ValuesLeft;
  readonly formats: ReturnType<typeof formatsNow>;
  readonly restyled: ReadonlySet<PlaceKey>;
};

type AddedRows = {
  readonly text: string;
  readonly scan: ScannedSheet;
  readonly wide: boolean;
  /** The changes of lines that stood then. */
  readonly steps: readonly FrameStep[];
  /** The block that they lie in. */
  readonly box: Area;
  readonly written: Written;
  /** The numbers that their looks had in the stylesheet. */
  readonly numbers: ReadonlyMap<StyleNeed, number>;
  /** So many values were not written. */
  readonly apart: number;
  seen: Seen;
};

/** Those made last, or the values among which there were too few. */
type Known = readonly AddedRows[] | Pick<Seen, 'plain' | 'others'>;

/** By the sheet as it lies in the frame: where that is kept for Undo, this is. */
const known = new WeakMap<ScannedSheet, Known>();

/** By part, those made last: rows that only moved since are copied. */
const lastByPart = kept(() => new Map<string, AddedRows>());

type Asked = Pick<CellsHere, 'below' | 'values' | 'typed' | 'since' | 'formatted'>;

/** A part's text with such rows; null where they are few. */
export function addedRowsOn(rail: RailState, replay: Replay, part: string, here: Asked): AddedRows | null {
  const scan = scanOf(rail, part);
  const { plain, others, count } = here.below;
  const had = known.get(scan);
  if (count < MANY.written) {
    known.delete(scan);
    lastByPart(rail).delete(part);
  }
  if (count < MANY.written || hidesUnlisted(asListed(rail, part, scan)) || partsWith(rail, 'unmerge').has(part))
    return null;
  if (had && 'plain' in had && had.plain === plain && had.others === others) return null;
  const last = had && 'length' in had ? had : [];
  const found = last.find(one => {
    const seen = seenNow(rail, replay, part, one, here);
    one.seen = seen ?? one.seen;
    return seen !== null;
  });
  const made = found ?? madeOf(rail, replay, part, here);
  if (made) lastByPart(rail).set(part, made);
  known.set(scan, made ? lastMade(made, last) : { plain, others });
  return made;
}

/** The values whose cells look otherwise than in the text. */
export function* restyledSince({ seen }: AddedRows, typed: CellsHere['typed']): Generator<StyledCell> {
  for (const key of seen.restyled) {
    const cell = typed.upper.has(key) ? undefined : typed.lower.get(key);
    if (cell) yield cell;
  }
}

// ---- Made ---------------------------------------------------------------------------------------------------------------------

/** Whether a value is written into a new row as it is: an error may have a record of its own in the workbook. */
const isPlain = (value: EntryValue): boolean =>
  (value.kind === 'n' || value.kind === 's' || value.kind === 'b') && !('spelt' in value) && !('runs' in value);

function madeOf(rail: RailState, replay: Replay, part: string, here: Asked): AddedRows | null {
  const { below, typed } = here;
  const { plain, others, count } = below;
  const [from, to] = below.places;
  const scan = scanOf(rail, part);
  const beside = others
    .filter(({ value, hadFormula }) => !hadFormula && isPlain(value))
    .map(entry => ({ key: placeKey(part, entry.row, entry.col), entry }))
    .sort((a, b) => a.key - b.key);
  const written = new Written(count);
  const left = { places: new Uint8Array(plain.length), others: new Set<PlaceKey>() };
  /** Where each value is to be had: its place among the plain ones, or what is left of −1 less that among the others. */
  const sources = new Int32Array(count);
  const numbers = new Map<StyleNeed, number>();
  const filed = formatsAsFiled(rail, part);
  const isTypedOver = (key: PlaceKey): boolean => typed.upper.size > 0 && typed.upper.has(key);
  const lacksRow = rowsLacking(scan);
  const lookOf = (cell: StyledCell | undefined): number => {
    if (!cell) return 0;
    if (cell.changes && !numbers.has(cell.need)) numbers.set(cell.need, replay.indexOf(cell.need));
    return formatOf(replay, cell);
  };
  const before = cellsBefore(rail, replay, part);
  for (const [need, number] of before?.numbers ?? []) numbers.set(need, number);
  /** By cell, its place among those that were written before; −1 for one that was not, or not so. */
  const came = new Int32Array(count);
  const add = (key: PlaceKey, id: number, source: number, look: () => number): void => {
    const place = before?.placeOf(key, id) ?? -1;
    came[written.length] = place;
    sources[written.length] = source;
    written.add(key, id, place < 0 ? look() : before!.written.formats[place]!);
  };
  let next = 0;
  const addBeside = (before: PlaceKey): void => {
    for (; next < beside.length && beside[next]!.key < before; next++) {
      const { key, entry } = beside[next]!;
      if (!lacksRow(entry.row) || isTypedOver(key)) continue;
      add(key, entry.id, -1 - next, () => lookOf(typed.lower.made(entry)));
      left.others.add(key);
    }
  };
  for (let place = from; place < to; place++) {
    const key = plain.keyAt(place);
    addBeside(key);
    const [row, col] = [rowOf(key), colOf(key)];
    if (!lacksRow(row) || isTypedOver(key)) continue;
    if (plain.numberAt(place) === null && (plain.formulaAt(place) || !isPlain(plain.valueAt(place)))) continue;
    const look = (): number => filed(plain.alikeAt(place), row, col) ?? lookOf(typed.lower.get(key));
    add(key, plain.idAt(place), place, look);
    left.places[place] = 1;
  }
  addBeside(Number.POSITIVE_INFINITY);
  if (written.length < MANY.written) return null;
  const now = withRows(framed(rail, part), scan, {
    ...written.placed(),
    numberAt: at => (sources[at]! < 0 ? null : plain.numberAt(sources[at]!)),
    valueAt: at => {
      const source = sources[at]!;
      return source < 0 ? (beside[-1 - source]!.entry.value as CellValue) : plain.valueAt(source);
    },
    before: before && {
      ...before,
      rowOf: (from, to) => {
        const [first, last] = [came[from]!, came[to - 1]!];
        for (let at = from; at < to; at++) if (came[at] !== first + at - from || first < 0) return 0;
        const { keys, length } = before.written;
        const row = rowOf(keys[first]!);
        const isWhole =
          (first === 0 || rowOf(keys[first - 1]!) < row) && (last + 1 === length || rowOf(keys[last + 1]!) > row);
        return isWhole ? row : 0;
      },
    },
  });
  const seen = { plain, others, left, formats: formatsNow(rail), restyled: NONE };
  const { steps } = frame(rail);
  return now && { ...now, steps, written, numbers, apart: count - written.length, seen };
}

const NONE: ReadonlySet<PlaceKey> = new Set();

type CellsBefore = Omit<AddedRows, 'seen'> & {
  /** Where a value was written that looks the same still; −1 for another. Asked in the order of cells. */
  readonly placeOf: (key: PlaceKey, id: number) => number;
};

/** What was written before rows moved; null where more changed, and each cell has to be looked at. */
function cellsBefore(rail: RailState, replay: Replay, part: string): CellsBefore | null {
  const last = lastByPart(rail).get(part);
  const lines = last ? linesSince(part, last.steps, frame(rail).steps) : null;
  if (!last || !lines?.cols.still) return null;
  const { written, numbers, seen } = last;
  const looks = [formatsNow(rail), seen.formats];
  if (looks.some(({ cols, rows }) => cols.has(part) || rows.has(part))) return null;
  for (const [need, number] of numbers) if (replay.indexOf(need) !== number) return null;
  const [here, before] = looks.map(({ cells }) => cells.rowsOn(part));
  const { keys, ids, length } = written;
  let at = 0;
  let row = { was: 0, now: 0, isSame: false };
  const placeOf = (key: PlaceKey, id: number): number => {
    for (; at < length; at++) {
      const was = rowOf(keys[at]!);
      if (was !== row.was) {
        const now = lines.rows.line(was);
        row = { was, now, isSame: !before!.has(was) && !here!.has(now) };
      }
      const to = row.now === 0 ? 0 : placeKey(part, row.now, colOf(keys[at]!));
      if (to > key) return -1;
      if (to === key) return row.isSame && ids[at] === id && !seen.restyled.has(keys[at]!) ? at : -1;
    }
    return -1;
  };
  return { ...last, placeOf };
}

/** Tells of one row after another whether a sheet has none of its number. */
function rowsLacking({ rows }: ScannedSheet): (row: number) => boolean {
  let at = 0;
  return row => {
    while (at < rows.length && rows[at]!.r < row) at++;
    return rows[at]?.r !== row;
  };
}

// ---- Held to what stands ------------------------------------------------------------------------------------------------------

/** Null where the text is to be made anew. */
function seenNow(rail: RailState, replay: Replay, part: string, had: AddedRows, here: Asked): Seen | null {
  const { written, numbers, apart, seen } = had;
  const { plain, others, count } = here.below;
  // So many more may stand in new rows too.
  if (count - written.length - apart >= MANY.written) return null;
  for (const [need, number] of numbers) if (replay.indexOf(need) !== number) return null;
  for (const { row, col, value } of here.since) {
    if (value?.value.kind === 'blank' && !mayGo(had, placeKey(part, row, col), here.typed)) return null;
  }
  const isSame = plain === seen.plain && others === seen.others;
  const left = isSame ? seen.left : stillThere(rail, replay, part, written, here);
  const restyled = left && restyledNow(rail, replay, part, had, here);
  return left && restyled && { plain, others, left, formats: formatsNow(rail), restyled };
}

/** Whether a cell can go from the text and leave both its row and how far the sheet reaches as they are. */
function mayGo({ written: { keys, length }, box }: AddedRows, key: PlaceKey, { upper }: CellsHere['typed']): boolean {
  const at = firstNot(length, place => keys[place]! < key);
  if (keys[at] !== key) return true;
  const [row, col] = [rowOf(key), colOf(key)];
  const isInside = row > box.top && row < box.bottom && col > box.left && col < box.right;
  const stays = (place: number): boolean =>
    place >= 0 &&
    place < length &&
    rowOf(keys[place]!) === row &&
    upper.get(keys[place]!)?.value?.value.kind !== 'blank';
  return isInside && (stays(at - 1) || stays(at + 1));
}

/**
 * Where the values stand among those that stand now; null where one does not. What a value gives its cell's look may be another
 * since, as that of a line break is whose row cannot be fitted.
 */
function stillThere(
  rail: RailState,
  replay: Replay,
  part: string,
  { keys, ids, formats, length }: Written,
  { below, values, typed }: Asked,
): ValuesLeft | null {
  const { plain } = below;
  const left = { places: new Uint8Array(plain.length), others: new Set<PlaceKey>() };
  const byKey = otherValues(values);
  const filed = formatsAsFiled(rail, part);
  let [place, to] = below.places;
  for (let at = 0; at < length; at++) {
    const key = keys[at]!;
    while (place < to && plain.keyAt(place) < key) place++;
    const isThere = place < to && plain.keyAt(place) === key;
    if ((isThere ? plain.idAt(place) : byKey.get(key)?.id) !== ids[at]) return null;
    const s = isThere ? filed(plain.alikeAt(place), rowOf(key), colOf(key)) : null;
    if ((s ?? formatOf(replay, typed.lower.get(key)!)) !== formats[at]) return null;
    if (isThere) left.places[place] = 1;
    else left.others.add(key);
  }
  return left;
}

/** The cells that look otherwise than in the text; null for many. */
function restyledNow(
  rail: RailState,
  replay: Replay,
  part: string,
  { written: { keys, formats, length }, seen }: AddedRows,
  { typed }: Asked,
): ReadonlySet<PlaceKey> | null {
  const now = formatsNow(rail);
  if (now === seen.formats) return seen.restyled;
  const all = [now, seen.formats];
  const isWhole = all.some(({ cols, rows }) => cols.has(part) || rows.has(part));
  const [here, before] = all.map(({ cells }) => cells.rowsOn(part));
  const restyled = new Set(seen.restyled);
  for (let at = 0; at < length; at++) {
    const key = keys[at]!;
    const row = rowOf(key);
    if (!isWhole && !here!.has(row) && !before!.has(row)) continue;
    const cell = typed.lower.get(key);
    if (cell && formatOf(replay, cell) === formats[at]) restyled.delete(key);
    else restyled.add(key);
    if (restyled.size === MANY.written) return null;
  }
  return restyled;
}
