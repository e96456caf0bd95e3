/** What rows and columns cost where much was typed: what stands on a deleted row goes with it, and nobody looks for it. */
import type { Session } from '../src/main/session/index.ts';
import { answered, ledger, openedSession, packed } from './ledger.ts';
import { type Measure, middle, timed } from './measure.ts';

const TYPED = 500;
const UNTOUCHED = 700;

/** Taken back at once, so that every run finds the same sheet. */
function deleted(session: Session, row: number): number {
  const took = timed(() => answered(session, () => session.shiftLines(0, 'row', row, 1, false)));
  answered(session, () => session.undo(session.changes()[0]?.id ?? 0));
  return took;
}

function onTypedRows(): Measure {
  const session = openedSession(packed({ Ledger: ledger() }));
  for (let at = 0; at < 10; at++) answered(session, () => session.type(0, `${'ABCDEFGHIJ'[at]}${TYPED}`, String(at)));
  return {
    what: 'a row deleted that was typed in',
    beside: 'deleting any other row',
    promised: { times: 1.5 },
    measure: () => {
      deleted(session, UNTOUCHED);
      const runs = Array.from({ length: 5 }, () => [deleted(session, TYPED), deleted(session, UNTOUCHED)] as const);
      return { took: middle(runs.map(([took]) => took)), unavoidable: middle(runs.map(([, other]) => other)) };
    },
  };
}

export const measures: readonly Measure[] = [onTypedRows()];
