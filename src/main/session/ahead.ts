/** What the first change of a workbook has to know, read before anybody makes one. */
import { openedRail } from './steps.ts';
import type { SessionState } from './types.ts';

/**
 * Every formula is read in short steps. The first key press then waits for none of them, and the next one after rows were
 * put in neither. What is known already is passed over in a moment.
 */
export function* readAhead(session: SessionState): Generator<void, void, void> {
  if (session.readOnly || session.answering !== null) return;
  session.railAhead ??= session.rail ?? openedRail(session);
  yield;
  yield* session.railAhead.readAhead();
}
