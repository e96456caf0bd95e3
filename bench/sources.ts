/**
 * What asking where figures come from costs whoever works on: looking through a large sheet goes in steps that let typing
 * through, a list of watched cells is drawn again after every change, and arrows move with the sheet they lie on.
 */

import type { Session } from '../src/main/session/index.ts';
import { sheetRows, watchedCell } from '../src/main/sheets/index.ts';
import { openGridPage } from '../test/gridpage.ts';
import { filledSheet } from '../test/gridsheets.ts';
import { cellNamed } from '../test/places.ts';
import { answered, ledger, openedSession, packed, ROWS, walked } from './ledger.ts';
import { type Measure, middle, type Times, timed } from './measure.ts';

let kept: { readonly session: Session; readonly text: string } | null = null;

/** A sheet of 100,000 rows by 10 columns, each row added up. */
function opened(): { readonly session: Session; readonly text: string } {
  if (kept !== null) return kept;
  const text = ledger({ sums: true });
  const session = openedSession(packed({ Ledger: text }));
  sheetRows(session.prep, 0, 1, 60);
  kept = { session, text };
  return kept;
}

/** The step of a reading that takes longer than all but one in twenty: typing may have to wait for it. */
function lateStep(reading: Iterator<unknown>): number {
  const steps: number[] = [];
  for (let done: boolean | undefined = false; !done; ) steps.push(timed(() => ({ done } = reading.next())));
  return steps.toSorted((a, b) => a - b)[Math.floor(steps.length * 0.95)] ?? 0;
}

const looked = (what: string, begin: (session: Session) => Iterator<unknown>): Measure => ({
  what: `one step of ${what} over 100,000 rows`,
  beside: 'walking the text once',
  promised: { times: 0.1 },
  measure: () => {
    const { session, text } = opened();
    return { took: lateStep(begin(session)), unavoidable: timed(() => walked(text)) };
  },
});

const ARROWS = 10_000;
const STEPS = 120;

/** Milliseconds from one scroll step to the next drawn frame, on average. */
const SCROLL = `(async () => {
  const box = document.querySelector('.g-scroll');
  box.scrollTop = 0;
  const started = performance.now();
  for (let i = 0; i < ${STEPS}; i++) {
    box.scrollTop += 100;
    await new Promise(resolve => requestAnimationFrame(() => requestAnimationFrame(resolve)));
  }
  return (performance.now() - started) / ${STEPS};
})()`;

async function scrolledWithArrows(): Promise<Times> {
  const page = await openGridPage({ width: 1440, height: 900 });
  try {
    const cell = (row: number, col: number) => [col, 0, String(row * col), 'number', null, -1, '', false] as const;
    await page.show(filledSheet({ rows: ARROWS + 1000, cols: 30, cell }));
    await page.run(SCROLL);
    const unavoidable = (await page.run(SCROLL)) as number;
    await page.run(`grid.showTraces(Array.from({ length: ${ARROWS} }, (_, at) => ({
      from: { top: 1, left: 1, bottom: 1, right: 1 },
      to: { row: at + 2, col: 4 + at % 5 },
    })))`);
    return { took: (await page.run(SCROLL)) as number, unavoidable };
  } finally {
    await page.close();
  }
}

export const measures: readonly Measure[] = [
  looked('error checks', session => session.errorChecks(0)),
  looked('what reads a cell', session => session.trace(0, cellNamed('B500'), 'readBy')),
  {
    what: '200 watched cells read again after a typed value',
    beside: 'walking the text once',
    promised: { ms: 20 },
    measure: () => {
      const { session, text } = opened();
      const times = [5, 6, 7, 8, 9].map(row => {
        answered(session, () => session.type(0, cellNamed(`C${row}`), '0.25'), { sheet: 0, row });
        return timed(() => {
          for (let at = 0; at < 200; at++) watchedCell(session.prep, 0, cellNamed(`J${1 + at * (ROWS / 200)}`));
        });
      });
      return { took: middle(times), unavoidable: timed(() => walked(text)) };
    },
  },
  {
    what: 'a scroll step under 10,000 arrows',
    beside: 'one without',
    promised: { times: 1.5 },
    measure: scrolledWithArrows,
  },
];
