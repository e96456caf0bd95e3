/** What a copy of a large sheet costs: its text read once, and what stands on the sheet goes onto it for next to nothing. */
import { answered, ledger, openedSession, packed, walked } from './ledger.ts';
import { compared, type Measure, must } from './measure.ts';

const text = ledger();
const session = openedSession(packed({ Ledger: text }));
for (let row = 1; row <= 50; row++) answered(session, () => session.type(0, `C${row}`, '5'));
const changes = session.changes().length;

export const measures: readonly Measure[] = [
  {
    what: 'a changed sheet of 100,000 rows by 10 copied',
    beside: 'walking its text once',
    promised: { times: 6 },
    measure: compared(5, {
      before: () => session.changes().length > changes && must(session.undo(session.changes()[0]?.id ?? 0)),
      unavoidable: () => walked(text),
      work: () => answered(session, () => session.copySheet(0), { sheet: 1 }),
    }),
  },
];
