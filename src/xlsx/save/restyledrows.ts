/**
 * Rows of which nothing changed but how their cells look. A block of a million cells may have been formatted: each row is
 * compared with its own text from before and let go. One that is not plainly right is left to who can say what is wrong.
 */
import type { StyledCell } from '../rail/types/questions.ts';

const CELL = '<c r="';

/** A cell's start tag up to its format. */
const OPEN = /^<c r="([A-Z]+\d+)"(?: s="(\d+)")?/;

/**
 * Whether a row's text is the one from before but for the formats of its cells, and each is what was asked. `count` is how
 * many of its cells something was asked of.
 */
export function restyledRow(
  before: string,
  after: string,
  looks: ReadonlyMap<string, StyledCell>,
  count: number,
  isAsked: (look: StyledCell, s: number) => boolean,
): boolean {
  if (after.includes('<!')) return false;
  let [was, now] = [before.indexOf(CELL), after.indexOf(CELL)];
  if (was !== now || before.slice(0, was) !== after.slice(0, now)) return false;
  let [last, found] = ['', 0];
  while (was >= 0 && now >= 0) {
    const [oldEnd, newEnd] = [before.indexOf(CELL, was + 1), after.indexOf(CELL, now + 1)];
    const old = before.slice(was, oldEnd < 0 ? before.length : oldEnd);
    const got = after.slice(now, newEnd < 0 ? after.length : newEnd);
    const [oldTag, newTag] = [OPEN.exec(old), OPEN.exec(got)];
    const ref = newTag?.[1] ?? '';
    // Written twice, or out of order.
    if (ref.length < last.length || (ref.length === last.length && ref <= last)) return false;
    if (oldTag === null || newTag === null || oldTag[1] !== ref) return false;
    const look = looks.get(ref);
    if (look) found++;
    if (look?.changes) {
      const [oldRest, newRest] = [old.slice(oldTag[0].length), got.slice(newTag[0].length)];
      // A format that stands further on is told from others only where the tag is read.
      if (oldRest !== newRest || newRest.slice(0, newRest.indexOf('>')).includes(' s=')) return false;
      if (!isAsked(look, Number(newTag[2] ?? 0))) return false;
    } else if (old !== got) return false;
    [was, now, last] = [oldEnd, newEnd, ref];
  }
  return was === now && found === count;
}
