/**
 * Rows of which nothing changed but the numbers that their formulas come to. A value may have changed a hundred thousand of
 * them: each is compared with its own text from before and let go. One that is not plainly right is left to who can say
 * what is wrong with it.
 */
import type { AnswerValue } from '../rail/types.ts';
import { resultOf } from './cells.ts';
import type { RecalculatedCell } from './types.ts';

const CELL = '<c r="';
const VALUE = '<v>';
const CLOSE = '</v></c>';

/** Whether a row's text is the one from before with every new answer in its formula's cell, and nothing else new. */
export function answeredRow(
  before: string,
  after: string,
  recalculated: ReadonlyMap<string, RecalculatedCell>,
): boolean {
  if (after.includes('<!')) return false;
  let [was, now] = [before.indexOf(CELL), after.indexOf(CELL)];
  if (was !== now || before.slice(0, was) !== after.slice(0, now)) return false;
  let last = '';
  while (was >= 0 && now >= 0) {
    const [oldEnd, newEnd] = [before.indexOf(CELL, was + 1), after.indexOf(CELL, now + 1)];
    const old = before.slice(was, oldEnd < 0 ? before.length : oldEnd);
    const got = after.slice(now, newEnd < 0 ? after.length : newEnd);
    const ref = got.slice(CELL.length, got.indexOf('"', CELL.length));
    // Written twice, or out of order.
    if (ref.length < last.length || (ref.length === last.length && ref <= last)) return false;
    const answer = recalculated.get(ref);
    if (answer === undefined ? old !== got : answer.table || !isAnswered(old, got, answer.value)) return false;
    [was, now, last] = [oldEnd, newEnd, ref];
  }
  return was === now;
}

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
