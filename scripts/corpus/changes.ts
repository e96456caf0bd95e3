/**
 * One change of every kind that a person can make, wherever the workbook has a place for it, and then a mix of them, some
 * taken back out of turn. Each is tried at a few places until one of them takes it, and then looked at: a change that
 * answers well and does nothing, or something else, is a fault.
 */
import type { Session } from '../../src/main/session/index.ts';
import { randomFrom } from '../../test/mixes.ts';
import { BESIDE_KINDS, LOCK_KINDS, SHEET_KINDS } from './besidekinds.ts';
import { CELL_KINDS, LIST_KINDS } from './cellkinds.ts';
import { COPY_KINDS } from './copykinds.ts';
import { Counter, likeSentence } from './counts.ts';
import { type Change, spread } from './places.ts';
import type { ChangeReport, Counts } from './types.ts';

/** Places tried for one change before it counts as refused. */
const TRIES = 5;

/** Changes of the mix. */
const MIXED = 16;

const [FIRST, ...CELLS] = CELL_KINDS;
export const KINDS: readonly Change[] = [
  FIRST!,
  ...SHEET_KINDS.slice(0, 1),
  ...CELLS,
  ...COPY_KINDS,
  ...LIST_KINDS,
  ...BESIDE_KINDS,
  ...SHEET_KINDS.slice(1),
];

/** The members of a session that the run calls. */
export const CALLS: ReadonlySet<string> = new Set([...KINDS, ...LOCK_KINDS].map(({ what }) => what.split(' ')[0]!));

const standing = (session: Session): string =>
  session
    .changes()
    .map(({ id }) => id)
    .join();

/** Makes every kind of change that the workbook has a place for, and counts why others were refused. */
export function changeAll(session: Session): {
  readonly changes: readonly ChangeReport[];
  readonly refusals: Counts;
  readonly faults: readonly string[];
} {
  const refusals = new Counter();
  const faults: string[] = [];

  const tried = ({ what, places, make }: Change, tries = TRIES): ChangeReport => {
    let had = false;
    for (const place of spread(places(session), tries)) {
      const before = standing(session);
      const answer = make(session, place);
      if (answer === null) continue;
      had = true;
      if (answer.ok) {
        // Made once more in the mix, one can be what stands already.
        if (!(answer.stands ?? (tries === 1 || standing(session) !== before))) {
          faults.push(`does not show a change it took: ${what} at ${JSON.stringify(place)}`);
        }
        return { what, made: true };
      }
      refusals.add(likeSentence(answer.why));
    }
    return { what, made: had ? false : null };
  };

  const changes = KINDS.map(kind => tried(kind));
  const random = randomFrom(session.original.length);
  for (let left = MIXED; left > 0; left--) {
    const listed = session.changes();
    if (left % 4 === 0 && listed.length > 0) {
      const undone = session.undo(random.pick(listed).id);
      if (undone.ok && left % 8 === 0) session.redo();
    } else tried(random.pick(KINDS), 1);
  }
  changes.push(...LOCK_KINDS.map(kind => tried(kind)));
  return { changes, refusals: refusals.list(), faults };
}
