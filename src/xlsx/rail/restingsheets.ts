/**
 * Opened sheets at rest. Once two row or column changes stand, a large sheet is shown from what both made of it, and Undo leads
 * to what the first one did: as it was opened it is asked for when more rows change, and hardly before. Until then the file
 * alone keeps its text, and a few numbers say where its rows and formulas lie in that.
 */
import { packedFormulas } from '../formula/records.ts';
import { exactText } from '../read/parts.ts';
import { letGoOfSheet } from '../read/reader.ts';
import { packedRows } from '../read/rows.ts';
import { scanSheet } from '../read/sheet.ts';
import type { PackageView, RowEntry, ScannedSheet } from '../read/types.ts';
import { hasMarks, knowMarks } from '../write/shiftcells.ts';
import { openedFormulas, openedSheetOf } from './frame.ts';
import type { OpenedPart, PartTexts, RailState } from './types/state.ts';

/** From this many characters on a sheet is worth it. */
const LARGE = 1 << 20;

type Whole = Pick<OpenedPart, 'text' | 'scan' | 'formulas' | 'rows'>;

/** What is kept of a sheet: the rest is made from it again in a fraction of the time that reading the sheet takes. */
type Packed = Pick<ScannedSheet, 'data' | 'ascending'> & {
  readonly length: number;
  readonly rows: () => RowEntry[];
  readonly formulas: ReturnType<typeof packedFormulas>;
  readonly unplaced: boolean;
  readonly marked: boolean;
};

/** An opened sheet that wakes as soon as somebody asks for more of it than how it is written. */
class RestingSheet implements OpenedPart {
  readonly encoding: OpenedPart['encoding'];
  readonly roundTrips = true;
  readonly #pkg: PackageView;
  readonly #part: string;
  readonly #packed: Packed;
  #whole: Whole | null;
  /** Until its memory is wanted, the sheet wakes as it was. */
  #late: WeakRef<Whole> | null = null;

  constructor(pkg: PackageView, part: string, opened: OpenedPart, packed: Packed) {
    this.encoding = opened.encoding;
    this.#pkg = pkg;
    this.#part = part;
    this.#packed = packed;
    this.#whole = opened;
  }

  get length(): number {
    return this.#packed.length;
  }

  get rests(): boolean {
    return this.#whole === null;
  }

  rest(): void {
    if (this.#whole !== null) this.#late = new WeakRef(this.#whole);
    this.#whole = null;
  }

  get text(): string {
    return this.wake().text;
  }

  get scan(): OpenedPart['scan'] {
    return this.wake().scan;
  }

  set scan(scan: OpenedPart['scan']) {
    this.wake().scan = scan;
  }

  get formulas(): OpenedPart['formulas'] {
    const whole = this.wake();
    const { formulas, unplaced } = this.#packed;
    whole.formulas ??= { formulas: formulas(whole.text), unplaced };
    return whole.formulas;
  }

  set formulas(formulas: OpenedPart['formulas']) {
    this.wake().formulas = formulas;
  }

  get rows(): OpenedPart['rows'] {
    return this.wake().rows;
  }

  wake(): Whole {
    this.#whole ??= this.#late?.deref() ?? null;
    if (this.#whole !== null) return this.#whole;
    const { data, ascending, rows, marked } = this.#packed;
    const text = exactText(this.#pkg.read(this.#part), this.encoding);
    const around = scanSheet(text.slice(0, data.start) + text.slice(data.end));
    const scan = { ...around, rows: rows(), ascending, data };
    knowMarks(scan, marked);
    this.#whole = { text, scan, formulas: null, rows: new Map() };
    return this.#whole;
  }
}

/** Whether a text is the part's as it was opened. No sheet wakes for one of another length. */
export const readsAsOpened = (opened: OpenedPart, text: string): boolean =>
  text.length === lengthOf(opened) && text === opened.text;

const lengthOf = (opened: OpenedPart): number => (opened instanceof RestingSheet ? opened.length : opened.text.length);

export const rests = (opened: OpenedPart | undefined): boolean => opened instanceof RestingSheet && opened.rests;

/** Wakes every sheet that rests, in steps, and answers whether there were any. */
export function* wakeAll(rail: RailState): Generator<void, boolean, void> {
  let some = false;
  for (const [part, opened] of rail.originals) {
    if (!(opened instanceof RestingSheet && opened.rests)) continue;
    opened.wake();
    yield;
    openedFormulas(rail, part);
    yield;
    some = true;
  }
  return some;
}

/**
 * Lets the large sheets rest that read otherwise in both states that are held, in short steps. `letGo` lets go of what others
 * hold of such a part and its text.
 */
export function* letRest(
  rail: RailState,
  states: () => readonly PartTexts[],
  letGo: (part: string, text: string) => void,
): Generator<void, void, void> {
  const { pkg } = rail.book;
  for (const sheet of rail.book.sheets) {
    const { part } = sheet;
    const opened = part === null ? undefined : rail.originals.get(part);
    if (part === null || !opened?.roundTrips || !pkg.has(part) || (pkg.text?.(part) ?? null) !== null) continue;
    if (rests(opened) || opened.text.length < LARGE) continue;
    const { length } = opened.text;
    const otherwise = (): boolean => {
      const held = states();
      return held.length === 2 && held.every(texts => (texts.get(part)?.length ?? length) !== length);
    };
    if (!otherwise()) continue;
    const resting = opened instanceof RestingSheet ? opened : yield* packed(rail, part);
    // Another change may have been made meanwhile.
    if (!otherwise()) continue;
    letGo(part, opened.text);
    resting.rest();
    rail.originals.set(part, resting);
    letGoOfSheet(rail.reader, sheet);
  }
}

function* packed(rail: RailState, part: string): Generator<void, RestingSheet, void> {
  const { text, scan, formulas } = openedSheetOf(rail, part);
  const { length } = text;
  yield;
  const rows = packedRows(scan.rows);
  yield;
  const { data, ascending } = scan;
  const { unplaced } = formulas;
  const marked = hasMarks(text, scan);
  const kept = { length, data, ascending, rows, formulas: packedFormulas(formulas.formulas), unplaced, marked };
  yield;
  return new RestingSheet(rail.book.pkg, part, rail.originals.get(part)!, kept);
}
