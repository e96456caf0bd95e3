/**
 * A sheet's text in the frame with the formulas in it that it was filled with and that have stood for long. Everything else
 * is written over that, as over formulas of the file: a look, a sift or a value then costs what it does in the workbook saved
 * and opened again.
 *
 * It holds for as long as each of them stands in its cell. Those that come to something else since, or look otherwise, are
 * written over it; once they are many they are written into it too.
 */
import { placesBetween } from '../../calc/layeredlist.ts';
import type { SheetCell } from '../../calc/types.ts';
import { firstNot } from '../../read/ordered.ts';
import type { ScannedSheet } from '../../read/types.ts';
import { settledCells } from '../../write/settledcells.ts';
import type { ReplayEdit, TypedFormula } from '../../write/types.ts';
import { type FilledFormula, formulaIn, isFilled } from '../filledformulas.ts';
import { base, scanOf } from '../frame.ts';
import { placeKey } from '../kinds.ts';
import type { StyledRows } from '../looks/formattedcells.ts';
import { formatsAsFiled, formatsNow } from '../looks/styled.ts';
import { MANY } from '../many.ts';
import { colOf, type PlainValues, rowOf } from '../plainvalues.ts';
import { spillsNow, typedAnswers, typedArrays } from '../recalc.ts';
import { partsWith } from '../state.ts';
import type { PlaceKey, StyleNeed } from '../types/entries.ts';
import type { AnswerValue, StyledCell } from '../types/questions.ts';
import type { RailState, Replay } from '../types/state.ts';
import { type CellsHere, formatOf } from './ground.ts';

/** The formulas in the text, in the order of their cells. */
type Written = {
  readonly keys: Float64Array;
  readonly formulas: readonly FilledFormula[];
  readonly answers: readonly AnswerValue[];
  readonly formats: Uint32Array;
};

/** What they were last held to, and which of them are otherwise now. */
type Seen = {
  readonly plain: PlainValues;
  /** By place among the plain values, whether the text has its formula. */
  readonly has: Uint8Array;
  readonly answers: readonly (SheetCell | null)[];
  readonly answered: ReadonlySet<PlaceKey>;
  readonly looks: StyledRows;
  /** Whole rows or columns have looks. */
  readonly lines: boolean;
  readonly restyled: ReadonlySet<PlaceKey>;
};

type SettledText = {
  readonly text: string;
  readonly scan: ScannedSheet;
  readonly written: Written;
  /** The numbers that their looks had in the stylesheet. */
  readonly numbers: ReadonlyMap<StyleNeed, number>;
  seen: Seen;
};

/** By the sheet as it lies in the frame: where that is kept for Undo, this is. Null where it cannot be written so. */
const known = new WeakMap<ScannedSheet, SettledText | null>();

type Asked = Pick<CellsHere, 'below' | 'typed' | 'since' | 'formatted' | 'formula'>;

/** A part's text with its formulas; null where they are few, or where cells show other answers than these come to. */
export function settledOn(rail: RailState, replay: Replay, part: string, here: Asked): SettledText | null {
  const { plain, places } = here.below;
  const [first, past] = places.map(place => firstNot(plain.formulas.length, at => plain.formulas[at]! < place));
  const formulas = plain.formulas.subarray(first, past);
  const scan = scanOf(rail, part);
  if (formulas.length < MANY.written) known.delete(scan);
  if (formulas.length < MANY.written || replay.held || partsWith(rail, 'unmerge').has(part)) return null;
  const had = known.get(scan);
  const seen = had && heldTo(rail, replay, part, had, here, formulas);
  // What has only now come to stand for long is written over it once more: no change has to wait for all at once.
  const isFresh = had?.seen.plain !== plain;
  const goesOn = seen && (isFresh || seen.answered.size + seen.restyled.size < MANY.written);
  if (had && goesOn) had.seen = seen;
  if (had === null || goesOn) return had!;
  const made = (had && seen && rewritten(rail, replay, had, seen, here)) ?? settled(rail, replay, part, here, formulas);
  known.set(scan, made);
  return made;
}

/** The formulas that the text does not have as they are now. */
export function* settledSince(
  rail: RailState,
  part: string,
  { seen: { plain, has, answered, restyled } }: SettledText,
  { typed }: Pick<CellsHere, 'typed'>,
): Generator<StyledCell> {
  const since = typedAnswers(rail).all.over.flatMap(({ sheet, row, col }) => {
    const key = placeKey(part, row, col);
    const place = plain.placeFrom(key);
    return plain.keyAt(place) === key && has[place] === 1 && plain.alikeAt(place).sheet === sheet ? key : [];
  });
  for (const key of new Set([...answered, ...restyled, ...since])) {
    const cell = typed.upper.has(key) ? undefined : typed.lower.get(key);
    if (cell) yield cell;
  }
}

// ---- Made ---------------------------------------------------------------------------------------------------------------------

function settled(
  rail: RailState,
  replay: Replay,
  part: string,
  { below: { plain }, typed, formula, formatted }: Asked,
  places: Uint32Array,
): SettledText | null {
  const edits: ReplayEdit[] = [];
  const put: number[] = [];
  const numbers = new Map<StyleNeed, number>();
  const standing = typedAnswers(rail);
  const filed = formatsAsFiled(rail, part);
  const isTyped = typed.upper.size > 0;
  const plainly = writtenPlainly(rail, formula);
  for (const place of places) {
    const key = plain.keyAt(place);
    if (isTyped && typed.upper.has(key)) continue;
    const [row, col] = [rowOf(key), colOf(key)];
    const alike = plain.alikeAt(place);
    // What later changes made of it goes over the text, and may go again.
    const result = standing.below(alike.sheet, row, col);
    const value = result && plainly({ sheet: alike.sheet, row, col }, plain.formulaAt(place)!, result);
    if (!value) continue;
    let s = filed(alike, row, col);
    if (s === null) {
      const cell = typed.lower.get(key)!;
      if (cell.changes && !numbers.has(cell.need)) numbers.set(cell.need, replay.indexOf(cell.need));
      s = formatOf(replay, cell);
    }
    edits.push({ row, col, s, value });
    put.push(place);
  }
  const now = settledCells(base(rail, part), scanOf(rail, part), edits);
  if (now === null) return null;
  const left = new Set(now.left);
  const there = [...edits.keys()].filter(at => !left.has(edits[at]!));
  const has = new Uint8Array(plain.length);
  for (const at of there) has[put[at]!] = 1;
  return {
    text: now.text,
    scan: now.scan,
    written: {
      keys: Float64Array.from(there, at => plain.keyAt(put[at]!)),
      formulas: there.map(at => plain.formulaAt(put[at]!)!),
      answers: there.map(at => (edits[at]!.value as TypedFormula).result as AnswerValue),
      formats: Uint32Array.from(there, at => edits[at]!.s ?? 0),
    },
    numbers,
    seen: {
      plain,
      has,
      answers: standing.all.below,
      answered: NONE,
      looks: formatted,
      lines: linesLook(rail, part),
      restyled: NONE,
    },
  };
}

/** A formula with its answer; null where it fills other cells too, or has a record of its own in the workbook. */
function writtenPlainly(
  rail: RailState,
  formula: CellsHere['formula'],
): (at: SheetCell, filled: FilledFormula, result: AnswerValue) => TypedFormula | null {
  const spills = typedArrays(rail).size + spillsNow(rail).length > 0;
  const first = new Map<FilledFormula, TypedFormula>();
  return (at, filled, result) => {
    const said = formulaIn(filled, at);
    const known = first.get(filled);
    const value = known ?? formula(at, said);
    if (value.kind !== 'f' || value.cm || value.spillRef || result.rich) return null;
    if (!spills) first.set(filled, value);
    return { ...value, text: said.text, result: result as TypedFormula['result'] };
  };
}

const NONE: ReadonlySet<PlaceKey> = new Set();

const linesLook = (rail: RailState, part: string): boolean => {
  const { cols, rows } = formatsNow(rail);
  return cols.has(part) || rows.has(part);
};

// ---- Held to what stands ------------------------------------------------------------------------------------------------------

/** Null where the text is to be made anew. */
function heldTo(
  rail: RailState,
  replay: Replay,
  part: string,
  { written, numbers, seen }: SettledText,
  here: Asked,
  places: Uint32Array,
): Seen | null {
  const { plain } = here.below;
  const { keys } = written;
  const isWritten = (key: PlaceKey): boolean => keys[firstNot(keys.length, at => keys[at]! < key)] === key;
  for (const [need, number] of numbers) if (replay.indexOf(need) !== number) return null;
  // Typed over with nothing, a cell may go, and its row's hints with it.
  for (const { part: on, row, col, value } of here.since) {
    if (value?.value.kind === 'blank' && isWritten(placeKey(on, row, col))) return null;
  }
  const has = plain === seen.plain ? seen.has : stillThere(written, plain, places);
  if (has === null) return null;
  const answers = typedAnswers(rail);
  const { below } = answers.all;
  const answered = new Set(seen.answered);
  const look = (at: number): void => {
    const key = keys[at]!;
    const { sheet } = plain.alikeAt(plain.placeFrom(key));
    if (sameAnswer(answers.below(sheet, rowOf(key), colOf(key)), written.answers[at]!)) answered.delete(key);
    else answered.add(key);
  };
  const others = below === seen.answers ? [] : placesBetween(below, seen.answers);
  if (others === null) for (const at of keys.keys()) look(at);
  for (const place of others ?? []) {
    for (const one of [below[place], seen.answers[place]]) {
      const key = one ? placeKey(part, one.row, one.col) : -1;
      const at = firstNot(keys.length, at => keys[at]! < key);
      if (keys[at] === key) look(at);
    }
  }
  const lines = linesLook(rail, part);
  const looks = here.formatted;
  let restyled = seen.restyled;
  if (looks !== seen.looks || lines || seen.lines) {
    const now = new Set(restyled);
    for (const [at, key] of keys.entries()) {
      const row = rowOf(key);
      if (!lines && !seen.lines && !looks.has(row) && !seen.looks.has(row)) continue;
      const cell = here.typed.lower.get(key);
      if (cell && formatOf(replay, cell) === written.formats[at]) now.delete(key);
      else now.add(key);
    }
    restyled = now;
  }
  return { plain, has, answers: answers.all.below, answered, looks, lines, restyled };
}

/** The text with those in it that came to something else, or look otherwise; null where all of it has to be made anew. */
function rewritten(
  rail: RailState,
  replay: Replay,
  { text, scan, written, numbers: known }: SettledText,
  seen: Seen,
  { typed, formula }: Asked,
): SettledText | null {
  const { plain, answered, restyled } = seen;
  const numbers = new Map(known);
  const answers = written.answers.slice();
  const formats = written.formats.slice();
  const edits: ReplayEdit[] = [];
  const standing = typedAnswers(rail);
  const plainly = writtenPlainly(rail, formula);
  let at = 0;
  for (const key of Float64Array.from(new Set([...answered, ...restyled])).sort()) {
    const place = plain.placeFrom(key);
    const cell = typed.lower.get(key);
    const here = { sheet: plain.alikeAt(place).sheet, row: rowOf(key), col: colOf(key) };
    const result = standing.below(here.sheet, here.row, here.col);
    const value = result && plainly(here, plain.formulaAt(place)!, result);
    if (!cell || !value) return null;
    if (cell.changes && !numbers.has(cell.need)) numbers.set(cell.need, replay.indexOf(cell.need));
    const s = formatOf(replay, cell);
    edits.push({ row: here.row, col: here.col, s, value });
    while (written.keys[at]! < key) at++;
    answers[at] = result;
    formats[at] = s;
  }
  const now = settledCells(text, scan, edits);
  if (now === null || now.left.length > 0) return null;
  return {
    text: now.text,
    scan: now.scan,
    written: { ...written, answers, formats },
    numbers,
    seen: { ...seen, answered: NONE, restyled: NONE },
  };
}

const sameAnswer = (a: AnswerValue | undefined, b: AnswerValue): boolean =>
  a !== undefined && a.kind === b.kind && Object.is(a.v, b.v) && !a.rich && a.ca === b.ca;

/** Where the formulas stand among other plain values; null where one does not, or many more do. */
function stillThere({ keys, formulas }: Written, plain: PlainValues, places: Uint32Array): Uint8Array | null {
  const has = new Uint8Array(plain.length);
  /** Formulas that say the same from every cell. */
  const same = new Map<FilledFormula, FilledFormula>();
  let at = 0;
  for (const place of places) {
    const key = plain.keyAt(place);
    if (keys[at]! < key) return null;
    if (keys[at] !== key) continue;
    const [was, now] = [formulas[at++]!, plain.formulaAt(place)!];
    if (was !== now && same.get(was) !== now) {
      if (!isFilled(was, now.value, now)) return null;
      same.set(was, now);
    }
    has[place] = 1;
  }
  return at < keys.length || places.length - at >= MANY.written ? null : has;
}
