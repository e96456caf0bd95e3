/**
 * Rows of which nothing changed but numbers: those that their formulas come to, and those typed into them. A value may have
 * changed a hundred thousand rows, and a day's typing leaves a few in each: every one is compared with its own text from
 * before and let go. One that is not plainly right is left to who can say what is wrong with it.
 */
import type { AnswerValue, StyledCell, ValueEntry } from '../rail/types.ts';
import { expectedOf, resultOf } from './cells.ts';
import type { SheetWants } from './types.ts';

const CELL = '<c r="';
const VALUE = '<v>';
const CLOSE = '</v></c>';

/**
 * Whether a row's text is the one from before with every new answer in its formula's cell, every number typed in its own,
 * and nothing else new. `count` is how many of its cells were typed into.
 */
export function answeredRow(
  before: string,
  after: string,
  { recalculated, values, looks }: Pick<SheetWants, 'recalculated' | 'values' | 'looks'>,
  count: number,
): boolean {
  if (after.includes('<!')) return false;
  let [was, now] = [before.indexOf(CELL), after.indexOf(CELL)];
  if (was !== now || before.slice(0, was) !== after.slice(0, now)) return false;
  let [last, found] = ['', 0];
  while (was >= 0 && now >= 0) {
    const [oldEnd, newEnd] = [before.indexOf(CELL, was + 1), after.indexOf(CELL, now + 1)];
    const old = before.slice(was, oldEnd < 0 ? before.length : oldEnd);
    const got = after.slice(now, newEnd < 0 ? after.length : newEnd);
    const ref = got.slice(CELL.length, got.indexOf('"', CELL.length));
    // Written twice, or out of order.
    if (ref.length < last.length || (ref.length === last.length && ref <= last)) return false;
    const answer = recalculated.get(ref);
    const typed = count === 0 ? undefined : values.get(ref);
    if (typed !== undefined) {
      if (answer !== undefined || !isTyped(old, got, typed, looks.get(ref))) return false;
      found++;
    } else if (answer === undefined ? old !== got : answer.table || !isAnswered(old, got, answer.value)) return false;
    [was, now, last] = [oldEnd, newEnd, ref];
  }
  return was === now && found === count;
}

/** Whether a number stands in place of another, in the format that was there. */
function isTyped(old: string, got: string, { value }: ValueEntry, look: StyledCell | undefined): boolean {
  if (value.kind !== 'n' || look === undefined || look.changes) return false;
  const [tag, s = '0'] = PLAIN_TAG.exec(got) ?? [];
  if (tag === undefined || !old.startsWith(tag) || Number(s) !== ((look.exists ? look.originalS : look.base) ?? 0)) {
    return false;
  }
  const [was, now] = [numberIn(old, tag.length), numberIn(got, tag.length)];
  return was !== null && now !== null && expectedOf(value)({ t: 'n', v: now, text: null, twice: false });
}

/** A cell that says no more than its place and its format, up to its value. */
const PLAIN_TAG = /^<c r="[A-Z]+\d+"(?: s="(\d+)")?><v>/;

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
