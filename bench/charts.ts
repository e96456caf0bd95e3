/** What a chart costs on a large sheet: laid out after a typed value, and the value itself while the chart is on screen. */

import { chartAt } from '../src/main/sheets/index.ts';
import { AXIS_IDS, CHART_HERE, chartParts, chartXml, seriesXml } from '../test/charts.ts';
import { cellNamed } from '../test/places.ts';
import { answered, ledger, openedSession, packed } from './ledger.ts';
import { type Measure, middle, middlesOf, must, timed } from './measure.ts';

const ROWS = 1000;

/** A line for each of the sheet's columns, stored as Excel stores them. */
const series = Array.from('ABCDEFGHIJ', (letter, at) =>
  seriesXml(at, {
    cells: `Ledger!$${letter}$1:$${letter}$${ROWS}`,
    values: Array.from({ length: ROWS }, (_, i) => ((i * 7 + at) % 900) + 0.25),
  }),
);
const chart = chartXml(`<c:lineChart>${series.join('')}${AXIS_IDS}</c:lineChart>`, { after: '<c:legend/>' });

const session = openedSession(packed({ Ledger: ledger({ after: CHART_HERE }) }, 0, chartParts(chart)));
const drawn = () => must(chartAt(session.prep, 0, 0, 480, 288));
const typed = (row: number): void =>
  answered(session, () => session.type(0, cellNamed(`C${row}`), String(row + 0.5)), { row });

export const measures: readonly Measure[] = [
  {
    what: 'the first chart of 10 lines by 1,000 on 100,000 rows',
    beside: 'the same chart again',
    promised: null,
    measure: () => ({ took: timed(drawn), unavoidable: timed(drawn) }),
  },
  {
    what: 'that chart after a typed value',
    beside: 'the value typed',
    promised: { ms: 20 },
    measure: () => {
      const values: number[] = [];
      const charts: number[] = [];
      for (let row = 2; row < 60; row++) {
        values.push(timed(() => typed(row)));
        charts.push(timed(drawn));
      }
      return { took: middle(charts), unavoidable: middle(values) };
    },
  },
  {
    what: 'a value typed into that sheet',
    beside: 'the chart drawn again',
    promised: { ms: 50 },
    measure: () => {
      return middlesOf(40, at => [timed(() => typed(at * 20 + 3)), timed(drawn)]);
    },
  },
];
