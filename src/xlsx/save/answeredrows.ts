/**
 * Rows of which nothing changed but numbers: those that their formulas come to, and those typed into them. A value may have
 * changed a hundred thousand rows, and a day's typing leaves a few in each: every one is compared with its own text from
 * before and let go. One that is not plainly right is left to who can say what is wrong with it.
 */
import type { ValueEntry } from '../rail/types/entries.ts';
import type { AnswerValue, StyledCell } from '../rail/types/questions.ts';
import { expectedOf, resultOf } from './cells.ts';
import type { RecalculatedCell } from './types.ts';

const CELL = '<c r="';
const VALUE = '<v>';
const CLOSE = '</v></c>';

/** A cell of a row that has to hold another number now: one typed into it, or what its formula comes to. */
export type NumberWanted = {
  readonly ref: string;
  readonly typed?: ValueEntry;
  readonly look?: StyledCell | undefined;
  readonly answer?: RecalculatedCell;
};

/**
 * Whether a row's text is the one from before with every new answer in its formula's cell, every number typed in its own,
 * and nothing else new. The cells that are wanted stand in order.
 */
export function answeredRow(before: string, after: string, wanted: readonly NumberWanted[]): boolean {
  if (after.includes('<!')) return false;
  let [was, now] = [0, 0];
  for (const { ref, typed, look, answer } of wanted) {
    const open = `${CELL}${ref}"`;
    const start = after.indexOf(open, now);
    const from = was + start - now;
    if (start < 0 || after.slice(now, start) !== before.slice(was, from)) return false;
    [was, now] = [endOfCell(before, from), endOfCell(after, start)];
    const [old, got] = [before.slice(from, was), after.slice(start, now)];
    const isRight = typed
      ? isTyped(open, old, got, typed, look)
      : answer && !answer.table && isAnswered(old, got, answer.value);
    // Or it is written twice.
    if (!isRight || after.includes(open, now)) return false;
  }
  return before.slice(was) === after.slice(now);
}

const endOfCell = (row: string, start: number): number => row.indexOf('</c>', start) + 4;

/** Whether a number stands in place of another, in the format that was there; `open` is how its cell begins. */
function isTyped(open: string, old: string, got: string, { value }: ValueEntry, look: StyledCell | undefined): boolean {
  if (value.kind !== 'n' || look === undefined || look.changes) return false;
  const s = (look.exists ? look.originalS : look.base) ?? 0;
  const tag = `${open}${s === 0 ? '' : ` s="${s}"`}>${VALUE}`;
  if (!old.startsWith(tag) || !got.startsWith(tag)) return false;
  const [was, now] = [numberIn(old, tag.length), numberIn(got, tag.length)];
  return (
    was !== null &&
    now !== null &&
    expectedOf(value)({ t: 'n', v: now, text: null, runs: null, vm: null, twice: false })
  );
}

/** What a cell holds from a place on, where that is all of it. */
const numberIn = (cell: string, from: number): string | null =>
  cell.indexOf('<', from) === cell.length - CLOSE.length && cell.endsWith(CLOSE)
    ? cell.slice(from, -CLOSE.length)
    : null;

/** Whether a cell's formula stands as it stood, and a number in place of a number is its answer. */
function isAnswered(old: string, got: string, answer: AnswerValue): boolean {
  if (answer.kind !== 'n' || answer.rich || answer.ca !== undefined || answer.block) return false;
  const tag = got.slice(0, got.indexOf('>') + 1);
  if (/ (?:t|vm|cm)=/.test(tag) || !got.startsWith('<f', tag.length) || !got.endsWith(CLOSE)) return false;
  const at = got.indexOf(VALUE) + VALUE.length;
  const v = got.slice(at, -CLOSE.length);
  const same = old.slice(0, at) === got.slice(0, at) && old.indexOf('<', at) === old.length - CLOSE.length;
  return same && old.endsWith(CLOSE) && resultOf(answer)({ t: 'n', v, vm: null, twice: false });
}
