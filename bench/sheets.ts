/** What a copy of a large sheet costs: its text read once, and what stands on the sheet goes onto it for next to nothing. */

import type { Session } from '../src/main/session/index.ts';
import { AXIS_IDS, CHART_HERE, chartParts, chartXml, seriesXml } from '../test/charts.ts';
import { relsXml } from '../test/package.ts';
import { cellNamed } from '../test/places.ts';
import { answered, ledger, openedSession, packed, walked } from './ledger.ts';
import { compared, type Measure, must } from './measure.ts';

const text = ledger();
const session = openedSession(packed({ Ledger: text }));
for (let row = 1; row <= 50; row++) answered(session, () => session.type(0, cellNamed(`C${row}`), '5'));
const changes = session.changes().length;

const CHARTS = 20;
const TABLES = 5;
const OFFICE = 'application/vnd.openxmlformats-officedocument';
const each = <Made>(count: number, make: (n: number) => Made): Made[] =>
  Array.from({ length: count }, (_, at) => make(at + 1));

/** A sheet with many charts, each of 10 lines by 1,000, and some tables. */
function laden(): Session {
  const lines = each(10, n => {
    const cells = `Laden!$${'ABCDEFGHIJ'[n - 1]}$1:$${'ABCDEFGHIJ'[n - 1]}$1000`;
    return seriesXml(n - 1, { cells, values: Array.from({ length: 1000 }, (_, at) => ((at * 7 + n) % 900) + 0.25) });
  });
  const one = chartParts(chartXml(`<c:lineChart>${lines.join('')}${AXIS_IDS}</c:lineChart>`));
  const drawing = one['xl/drawings/drawing1.xml']!.replace(/<xdr:twoCellAnchor>.*<\/xdr:twoCellAnchor>/s, anchor =>
    each(CHARTS, n => anchor.replace('id="2"', `id="${n + 1}"`).replace('r:id="c"', `r:id="c${n}"`)).join(''),
  );
  const columns = each(10, n => `<tableColumn id="${n}" name="Column ${n}"/>`).join('');
  const table = (n: number): string =>
    `<table id="${n}" name="List${n}" displayName="List${n}" ref="A${n * 1000}:J${n * 1000 + 900}"><tableColumns count="10">${columns}</tableColumns></table>`;
  const types = [
    ...each(CHARTS, n => [`charts/chart${n}`, 'drawingml.chart'] as const),
    ...each(TABLES, n => [`tables/table${n}`, 'spreadsheetml.table'] as const),
    ['workbook', 'spreadsheetml.sheet.main'] as const,
  ].map(([part, type]) => `<Override PartName="/xl/${part}.xml" ContentType="${OFFICE}.${type}+xml"/>`);
  const parts = {
    '[Content_Types].xml': `<Types><Default Extension="xml" ContentType="application/xml"/>${types.join('')}</Types>`,
    'xl/worksheets/_rels/sheet1.xml.rels': relsXml([
      ['d', 'drawing', '../drawings/drawing1.xml'],
      ...each(TABLES, n => [`t${n}`, 'table', `../tables/table${n}.xml`] as const),
    ]),
    'xl/drawings/drawing1.xml': drawing,
    'xl/drawings/_rels/drawing1.xml.rels': relsXml(
      each(CHARTS, n => [`c${n}`, 'chart', `../charts/chart${n}.xml`] as const),
    ),
    ...Object.fromEntries(each(CHARTS, n => [`xl/charts/chart${n}.xml`, one['xl/charts/chart1.xml']!])),
    ...Object.fromEntries(each(TABLES, n => [`xl/tables/table${n}.xml`, table(n)])),
  };
  return openedSession(packed({ Laden: ledger({ rows: 10_000, after: CHART_HERE }) }, 0, parts));
}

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
  {
    what: `a sheet with ${CHARTS} charts and ${TABLES} tables copied`,
    beside: 'opening its workbook',
    promised: { ms: 1000 },
    measure: compared(3, {
      before: laden,
      unavoidable: laden,
      work: one => answered(one, () => one.copySheet(0), { sheet: 1 }),
    }),
  },
];
