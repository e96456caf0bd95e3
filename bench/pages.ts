/** What a sheet's pages cost: laid out again after each value while the page map is on, fitted, and made ready to be seen. */

import type { Session } from '../src/main/session/index.ts';
import { cellNamed } from '../test/places.ts';
import { answered, ledger, openedSession, packed } from './ledger.ts';
import { type Measure, middlesOf, must, timed } from './measure.ts';

/**
 * Serves both as the number of values typed and as the number of repeats from which the shortest
 * layout is taken.
 */
const RUNS = 25;

const opened = (): Session => openedSession(packed({ Ledger: ledger() }));

const typed = (session: Session, row: number): unknown =>
  answered(session, () => session.type(0, cellNamed(`C${row}`), `${row}`));
/** As the page is sent them. */
const pages = (session: Session): unknown => JSON.stringify(must(session.pagesOf(0)));

const afterValue: Measure = {
  what: 'a value typed into 100,000 rows, and their pages laid out again',
  beside: 'the value alone',
  promised: { times: 2 },
  // One value and one layout go untimed before the rounds, so that first-time work in the session
  // falls on neither side. The rows typed into lie 900 apart; at = 24 reaches row 22,600.
  measure: () => {
    const session = opened();
    typed(session, 10);
    pages(session);
    return middlesOf(RUNS, at => {
      const value = timed(() => typed(session, 1000 + at * 900));
      // The first figure includes the value itself. With 4 ms for the value and 3 ms for the pages
      // the pair is [7, 4], or 1.75 times; the promise of 2 therefore lets the pages cost as much
      // as the value.
      return [value + timed(() => pages(session)), value];
    });
  },
};

const fitted: Measure = {
  what: 'the scale found at which 100,000 rows fit one page across',
  beside: 'their pages at a scale that is given',
  promised: { times: 3 },
  measure: () => {
    const session = opened();
    // Both calls differ in fitToPage alone. The layout right after the paper is set goes untimed,
    // and the shortest of the following ones counts.
    const laid = (fitToPage: boolean): number => {
      must(session.setPaper(0, { page: { fitToPage, fitToWidth: 1, fitToHeight: 0, scale: 40 } }));
      pages(session);
      return Math.min(...Array.from({ length: RUNS }, () => timed(() => pages(session))));
    };
    // The properties are evaluated in the order written, so the given scale is measured first and
    // the session is left fitted.
    return { unavoidable: laid(false), took: laid(true) };
  },
};

const job: Measure = {
  what: 'all that 100,000 rows are drawn from on paper',
  beside: 'their pages laid out',
  promised: { ms: 150 },
  // The pages are laid out once before the clock starts. The promise is in milliseconds, so the
  // layout timed at the end is there for comparison and does not set the limit.
  measure: () => {
    const session = opened();
    pages(session);
    const took = Array.from({ length: 5 }, () => timed(() => JSON.stringify(must(session.printJob(0)))));
    return { took: Math.min(...took), unavoidable: timed(() => pages(session)) };
  },
};

export const measures: readonly Measure[] = [afterValue, fitted, job];
