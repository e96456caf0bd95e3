/**
 * A workbook kept for a week: a table of sales, a PivotTable and a chart of it, and three totals. Each day it is opened, added
 * to, saved and closed, and every figure is the one reckoned by hand from what was typed.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Session } from '../src/main/session/index.ts';
import { chartValues } from '../src/main/sheets/charts.ts';
import { done as atOnce } from '../src/xlsx/files/rounds.ts';
import { partText } from '../src/xlsx/read/parts.ts';
import { savedAgain } from './everyday.ts';
import { blockNamed, cellNamed } from './places.ts';
import { why } from './refusals.ts';
import { folderFor, sessionOver, shown } from './session.ts';
import { tableBook } from './tables.ts';

type Sale = readonly [town: string, sold: number];

/** The towns that are new on a day make the PivotTable longer. */
const DAYS: readonly (readonly Sale[])[] = [
  [['Ely', 7]],
  [
    ['Rye', 5],
    ['Ayr', 2],
  ],
  [['Ayr', 10]],
  [
    ['Bath', 1],
    ['Ely', 4],
    ['Ely', 6],
  ],
  [['Rye', 3]],
];

/**
 * The same two sales that `began` puts in A2:B3. The expected figures start from this list, so the
 * two must agree.
 */
const BEFORE: readonly Sale[] = [
  ['Ely', 3],
  ['Ayr', 4],
];

const TABLE =
  '<table xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main" id="1" name="Sales" displayName="Sales" ref="A1:B3" totalsRowShown="0"><autoFilter ref="A1:B3"/><tableColumns count="2"><tableColumn id="1" name="Town"/><tableColumn id="2" name="Sold"/></tableColumns></table>';

/**
 * These name the table and not its cells, so they stay right only if the table grows with each
 * sale typed under it. They stand in column D, clear of the rows that are added.
 */
const TOTALS = { D1: '=SUM(Sales[Sold])', D2: '=ROWS(Sales)', D3: '=SUMIF(Sales[Town],"Ely",Sales[Sold])' };

const began = (t: TestContext): Session =>
  sessionOver(
    join(folderFor(t), 'Sales.xlsx'),
    tableBook({ A1: 'Town', B1: 'Sold', A2: 'Ely', B2: 3, A3: 'Ayr', B3: 4 }, TABLE),
    { userName: 'Ada' },
  );

const summed = (sales: readonly Sale[]): number => sales.reduce((sum, [, sold]) => sum + sold, 0);

/** The towns by their names, and what each sold. */
const byTown = (sales: readonly Sale[]): readonly (readonly [string, number])[] =>
  [...new Set(sales.map(([town]) => town))]
    .sort()
    .map(town => [town, summed(sales.filter(([one]) => one === town))] as const);

/** What the file's chart draws. */
function charted({ prep }: Session): unknown {
  // The range is taken from the chart's own part, so a chart that still points at its first rows
  // gives too few values.
  const ref = /<c:val><c:numRef><c:f>([^<]*)/.exec(partText(prep.book.pkg, 'xl/charts/chart1.xml'))?.[1] ?? '';
  return chartValues(prep, 1, ref, { as: 'numbers' }, { visibleOnly: true, budget: { left: 1000 } });
}

test('a table, its PivotTable, its chart and its totals are right on every day of a week', t => {
  let session = began(t);
  for (const [ref, text] of Object.entries(TOTALS)) assert.equal(why(session.type(0, cellNamed(ref), text)), null);
  assert.equal(why(session.makeChart(0, blockNamed('A1:B3'), 'column', { x: 400, y: 100 })), null);
  const layout = { down: [0], across: [], value: { field: 1, count: false } };
  // The PivotTable's sheet comes to stand first: from here on it is sheet 0, and the sales, typed
  // on sheet 0 until now, are on sheet 1.
  assert.equal(why(session.makeSummary(0, blockNamed('A2'), layout)), null);
  const sales = [...BEFORE];
  for (const [day, more] of DAYS.entries()) {
    session = savedAgain(t, session);
    // Nothing has been typed since the PivotTable was made or renewed, and saving and opening
    // again must not make it count as out of date.
    assert.equal(atOnce(session.olderSummaries()), null);
    for (const [town, sold] of more) {
      // Row 1 holds the headings, so two sales end in row 3 and the next goes into row 4. The list
      // has to grow after each sale for the following one to land below it.
      const row = sales.length + 2;
      for (const [ref, text] of [
        [`A${row}`, town],
        [`B${row}`, String(sold)],
      ] as const)
        assert.equal(why(session.type(1, cellNamed(ref), text)), null);
      sales.push([town, sold]);
    }
    const older = 'The PivotTable on "Sheet2" is older than its list. A right-click on it brings it up to date.';
    assert.equal(atOnce(session.olderSummaries()), older);
    // Some days it is forgotten until the next.
    if (day % 2 === 1) {
      // That the PivotTable is behind its list has to outlast the file being closed, not just the
      // session in which the sales were typed.
      session = savedAgain(t, session);
      assert.equal(atOnce(session.olderSummaries()), older);
    }
    assert.equal(why(session.renewSummary(0, cellNamed('A4'))), null);
    const ely = sales.filter(([town]) => town === 'Ely');
    // After the first day the sales are 3, 4 and 7: a sum of 14, three rows, and 10 for Ely.
    assert.deepEqual(
      Object.keys(TOTALS).map(ref => shown(session, ref, 1)),
      [summed(sales), sales.length, summed(ely)].map(String),
    );
    // The PivotTable's rows begin at row 4. After the second day they are Ayr 6, Ely 10, Rye 5 and
    // a Grand Total of 21 in row 7; the blank pair checks that nothing stands in row 8.
    const rows = [...byTown(sales), ['Grand Total', summed(sales)], ['', '']];
    assert.deepEqual(
      rows.map((_, at) => [shown(session, `A${at + 4}`), shown(session, `B${at + 4}`)]),
      rows.map(([town, sold]) => [town, String(sold)]),
    );
    // The chart draws each sale by itself in the order typed, so a town that sold twice has two
    // values here but one row in the PivotTable.
    assert.deepEqual(
      charted(session),
      sales.map(([, sold]) => sold),
    );
  }
  savedAgain(t, session);
});
