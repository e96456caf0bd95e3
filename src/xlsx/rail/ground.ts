/**
 * A sheet whose text has its formats, and the values typed so far, written into it, so that everything else is written on
 * that text. A sheet with a hundred thousand cells formatted or pasted is so written once, and a value typed into it then
 * costs what it costs on a sheet without them.
 *
 * A ground holds for as long as everything in it still stands, whatever came after it. What has another look now, or
 * another value, is written over it; once that is much, or something in it was taken back, it is made anew.
 */
import { scanSheet } from '../read/sheet.ts';
import { replaySheet } from '../write/sheet.ts';
import type { ReplayEdit, WrittenValue } from '../write/types.ts';
import { base, placeKey, scanOf } from './frame.ts';
import { emptyFormat } from './replaylines.ts';
import { kept, stands } from './state.ts';
import { formatsNow, type TypedCells } from './styled.ts';
import type { LinesDraft, RailState, Replay, SheetGround, Styled, StyledCell, StyleNeed } from './types.ts';

/** From so many formatted and typed cells on, a sheet is written with them once. */
const MANY_CELLS = 2_000;

const PER_ROW = 16_385;
export const at = (row: number, col: number): number => col + row * PER_ROW;

export type KeptGround = SheetGround & {
  readonly base: string;
  readonly cols: Pick<LinesDraft, 'cols' | 'defaultWidth'>;
  /** What was written, by place: formats alone, and values. */
  readonly edits: ReadonlyMap<number, ReplayEdit>;
  readonly formatted: number;
  /** What it was last held to. */
  seen: Seen;
};

type Seen = {
  readonly formats: Styled;
  /** The typed cells that had stood for long, on every part. */
  readonly below: ReadonlyMap<string, StyledCell>;
  /** The numbers that the looks had in the stylesheet. */
  readonly numbers: ReadonlyMap<StyleNeed, number>;
  /** Formatted cells that have another look than the ground gives them. */
  readonly reformatted: readonly StyledCell[];
  /** Cells typed long ago that something is written for all the same. */
  readonly rest: readonly StyledCell[];
  /** Cells typed lately whose values are in the ground. */
  readonly since: readonly StyledCell[];
};

/** A part's typed cells: those that have stood for long, and those typed since, some of them over others. */
export type TypedIn = {
  readonly all: TypedCells;
  readonly below: readonly StyledCell[];
  readonly since: readonly StyledCell[];
};

/** Those that were not typed over since. */
export const standingOf = ({ upper }: TypedCells, below: readonly StyledCell[]): readonly StyledCell[] =>
  upper.size === 0 ? below : below.filter(({ part, row, col }) => !upper.has(placeKey(part, row, col)));

/** The cell format a styled cell ends with. */
export function formatOf({ indexOf }: Replay, { changes, need, exists, originalS, base: own }: StyledCell): number {
  if (changes) return indexOf(need);
  return exists ? (originalS ?? 0) : own;
}

/** What a format makes of a cell that nothing was typed into. */
export function formatEdit(rail: RailState, replay: Replay, cell: StyledCell): ReplayEdit | null {
  const { part, row, col, changes, exists } = cell;
  const s = formatOf(replay, cell);
  // A place looks as its row and column do now: one that keeps its look where they changed theirs needs a cell.
  const lost = !changes && !exists && s !== emptyFormat(rail, replay, part, row, col);
  return changes || lost ? { row, col, s, styleOnly: true } : null;
}

/** A typed cell's value, where it is one that nothing else has a part in. */
function plainValue({ value }: StyledCell): WrittenValue | null {
  const typed = value?.value;
  return !typed || typed.kind === 'f' || typed.kind === 'blank' ? null : typed;
}

/** Whether a typed cell stands in the ground as it is now. */
export function inGround({ edits }: Pick<KeptGround, 'edits'>, replay: Replay, cell: StyledCell): boolean {
  const written = edits.get(at(cell.row, cell.col));
  return written?.value !== undefined && written.value === cell.value?.value && written.s === formatOf(replay, cell);
}

/** By part. Held to what each was written from, so it is right whatever is tried. */
const groundsKept = kept([], () => new Map<string, KeptGround>());

/** A part's ground; null where the cells are few, or something finds its way by the text in the frame. */
export function groundOf(
  rail: RailState,
  replay: Replay,
  part: string,
  formatted: readonly StyledCell[],
  typed: TypedIn,
): KeptGround | null {
  const cells = formatted.length + typed.below.length + typed.since.length;
  if (cells < MANY_CELLS || replay.plan?.map.size || stands(rail, 'unmerge')) return null;
  const grounds = groundsKept(rail);
  const known = grounds.get(part);
  if (known && stillGround(rail, replay, part, known, formatted, typed)) return known;

  const text = base(rail, part);
  const edits = new Map<number, ReplayEdit>();
  for (const cell of formatted) {
    const edit = formatEdit(rail, replay, cell);
    if (edit) edits.set(at(cell.row, cell.col), edit);
  }
  for (const cell of [...standingOf(typed.all, typed.below), ...typed.since]) {
    const { row, col } = cell;
    const value = plainValue(cell);
    if (value) edits.set(at(row, col), { row, col, s: formatOf(replay, cell), value });
  }
  let formats = 0;
  for (const edit of edits.values()) if (edit.styleOnly) formats++;
  const { cols, defaultWidth } = replay.lines.get(part) ?? { cols: new Map<number, number>() };
  const lines = { cols: new Map(cols), ...(defaultWidth === undefined ? {} : { defaultWidth }) };
  const written = replaySheet(text, scanOf(rail, part), [...edits.values()], null, lines);
  const ground = { text: written, scan: scanSheet(written), base: text, cols: lines, edits, formatted: formats };
  const seen = heldTo(rail, replay, ground, formatted, typed);
  if (seen === null) throw new Error(`rail: ${part} was not written as it stands`);
  const made = { ...ground, seen };
  grounds.set(part, made);
  return made;
}

function stillGround(
  rail: RailState,
  replay: Replay,
  part: string,
  known: KeptGround,
  formatted: readonly StyledCell[],
  typed: TypedIn,
): boolean {
  if (known.base !== base(rail, part)) return false;
  // A column's format is written over the one it had; one that was taken back would stay.
  const lines = replay.lines.get(part);
  for (const col of known.cols.cols.keys()) if (!lines?.cols.has(col)) return false;
  if (known.cols.cols.size > 0 && known.cols.defaultWidth !== lines?.defaultWidth) return false;

  const { formats, below, numbers, since } = known.seen;
  const same =
    formats === formatsNow(rail) &&
    below === typed.all.lower &&
    [...numbers].every(([need, number]) => replay.indexOf(need) === number) &&
    since.every(({ row, col }) => typed.all.has(placeKey(part, row, col)));
  if (same) return true;
  const seen = heldTo(rail, replay, known, formatted, typed);
  if (seen === null) return false;
  known.seen = seen;
  return true;
}

/** What differs from the ground now; null when something in it went, or when much differs. */
function heldTo(
  rail: RailState,
  replay: Replay,
  ground: Pick<KeptGround, 'edits' | 'formatted'>,
  formatted: readonly StyledCell[],
  typed: TypedIn,
): Seen | null {
  const { edits } = ground;
  const numbers = new Map<StyleNeed, number>();
  const note = ({ changes, need }: StyledCell): void => {
    if (changes && !numbers.has(need)) numbers.set(need, replay.indexOf(need));
  };
  const reformatted: StyledCell[] = [];
  let formatsIn = 0;
  for (const cell of formatted) {
    const written = edits.get(at(cell.row, cell.col));
    // Something was typed there, which `valuesIn` is for.
    if (written && !written.styleOnly) continue;
    note(cell);
    const edit = formatEdit(rail, replay, cell);
    if (edit && written) formatsIn++;
    if (edit && edit.s !== written?.s) reformatted.push(cell);
  }
  let valuesIn = 0;
  let fresh = reformatted.length;
  for (const cell of [...standingOf(typed.all, typed.below), ...typed.since]) {
    note(cell);
    if (edits.get(at(cell.row, cell.col))?.value !== undefined) valuesIn++;
    if (plainValue(cell) && !inGround(ground, replay, cell)) fresh++;
  }
  if (formatsIn !== ground.formatted || valuesIn !== edits.size - ground.formatted || fresh >= MANY_CELLS) return null;
  return {
    formats: formatsNow(rail),
    below: typed.all.lower,
    numbers,
    reformatted,
    rest: typed.below.filter(cell => !inGround(ground, replay, cell) || cell.value?.hadFormula),
    since: typed.since.filter(({ row, col }) => edits.get(at(row, col))?.value !== undefined),
  };
}
