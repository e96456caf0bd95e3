/** Notes on a large sheet, and many of them: each costs little more than a value typed there, however many there are. */

import { newArchive } from '../src/hearthkit/package.ts';
import type { Session } from '../src/main/session/index.ts';
import { cellNamed } from '../test/places.ts';
import { answered, ledger, openedSession, packed } from './ledger.ts';
import { type Measure, middle, middlesOf, timed, turn } from './measure.ts';

/**
 * The prefix r has to be bound on the sheet's root before an attribute such as r:id can stand in
 * it. Given a plain string, replace changes the first match alone, so only the root's opening tag
 * gets the declaration.
 */
const RELATED = ' xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"';

const opened = (rows: number): Session =>
  openedSession(packed({ Ledger: ledger({ rows }).replace('<worksheet', `<worksheet${RELATED}`) }));

const put = (session: Session, row: number): number =>
  timed(() =>
    answered(session, () => session.note(0, cellNamed(`C${row}`), { words: `Check row ${row}`, shown: false }), {
      row,
    }),
  );

/**
 * Values go into column D and notes into column C, so the two never meet in one cell even when
 * they share a row.
 */
const typed = (session: Session, row: number): number =>
  timed(() => answered(session, () => session.type(0, cellNamed(`D${row}`), String(row)), { row }));

const MANY = 5_000;

/** The same workbook as it comes back from the disk with a note on it. */
function withNote(session: Session): Session {
  // The note goes to row 5,010, below rows 1 to 5,000 that the measure fills later, so none of the
  // timed notes lands on a cell that has one already.
  typed(session, 10);
  put(session, MANY + 10);
  const { pkg } = session.prep.book;
  // Each part is read out of the changed package and packed again, and a new session is opened on
  // that, so nothing the old session held in memory is carried over.
  return openedSession(newArchive(pkg.names().map(name => ({ name, bytes: pkg.read(name) }))));
}

const among = (where: string, opened: () => Session): Measure => ({
  what: `note number ${MANY}${where}`,
  beside: 'the first one',
  promised: { times: 2 },
  measure: async () => {
    const session = opened();
    // A value is typed untimed, so that what the session's first change has to set up is not
    // charged to the first note.
    typed(session, 10);
    const times: number[] = [];
    for (let row = 1; row <= MANY; row++) {
      times.push(put(session, row));
      await turn();
    }
    // The last fifteen times belong to rows 4,986 to 5,000. Their middle one is set against the
    // single time of row 1, so a cost that grows with the number of notes shows as a ratio above
    // 1.
    return { took: middle(times.slice(-15)), unavoidable: times[0]! };
  },
});

export const measures: readonly Measure[] = [
  {
    what: 'a note put on a cell of 100,000 rows',
    beside: 'a value typed there',
    promised: { times: 1.5 },
    measure: () => {
      const session = opened(100_000);
      typed(session, 10);
      put(session, 10);
      // Each round uses a row of its own, 2,000 below the one before: at = 39 gives row 78,100,
      // still inside the sheet. The pair holds the measured time first and the unavoidable one
      // second.
      return middlesOf(40, at => {
        const unavoidable = typed(session, 100 + at * 2000);
        return [put(session, 100 + at * 2000), unavoidable];
      });
    },
  },
  among('', () => opened(20_000)),
  among(' where the file has one', () => withNote(opened(20_000))),
];
