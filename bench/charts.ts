/** What a chart costs on a large sheet: laid out after a typed value, and the value itself while the chart is on screen. */
import { chartAt } from '../src/main/sheets/index.ts';
import { relsXml } from '../test/package.ts';
import { answered, ledger, openedSession, packed } from './ledger.ts';
import { type Measure, middle, must, timed } from './measure.ts';

const ROWS = 1000;
const NAMES = 'http://schemas.openxmlformats.org/drawingml/2006';

const letters = [...'ABCDEFGHIJ'];

/** A line for each of the sheet's columns, stored as Excel stores them. */
const series = letters.map((letter, at) => {
  const points = Array.from({ length: ROWS }, (_, i) => `<c:pt idx="${i}"><c:v>${(i * 7 + at) % 900}.25</c:v></c:pt>`);
  return `<c:ser><c:idx val="${at}"/><c:order val="${at}"/><c:val><c:numRef><c:f>Ledger!$${letter}$1:$${letter}$${ROWS}</c:f><c:numCache><c:formatCode>General</c:formatCode><c:ptCount val="${ROWS}"/>${points.join('')}</c:numCache></c:numRef></c:val></c:ser>`;
});

const DRAWING = `<xdr:wsDr xmlns:xdr="${NAMES}/spreadsheetDrawing" xmlns:a="${NAMES}/main"><xdr:twoCellAnchor><xdr:from><xdr:col>1</xdr:col><xdr:row>1</xdr:row></xdr:from><xdr:to><xdr:col>9</xdr:col><xdr:row>20</xdr:row></xdr:to><xdr:graphicFrame><xdr:nvGraphicFramePr><xdr:cNvPr id="2" name="Chart 1"/></xdr:nvGraphicFramePr><a:graphic><a:graphicData uri="${NAMES}/chart"><c:chart xmlns:c="${NAMES}/chart" r:id="c"/></a:graphicData></a:graphic></xdr:graphicFrame></xdr:twoCellAnchor></xdr:wsDr>`;
const CHART = `<c:chartSpace xmlns:c="${NAMES}/chart"><c:chart><c:plotArea><c:lineChart>${series.join('')}<c:axId val="1"/><c:axId val="2"/></c:lineChart><c:catAx><c:axId val="1"/></c:catAx><c:valAx><c:axId val="2"/><c:majorGridlines/></c:valAx></c:plotArea><c:legend/></c:chart></c:chartSpace>`;

const session = openedSession(
  packed({ Ledger: ledger({ after: '<drawing r:id="d"/>' }) }, 0, {
    'xl/worksheets/_rels/sheet1.xml.rels': relsXml([['d', 'drawing', '../drawings/drawing1.xml']]),
    'xl/drawings/drawing1.xml': DRAWING,
    'xl/drawings/_rels/drawing1.xml.rels': relsXml([['c', 'chart', '../charts/chart1.xml']]),
    'xl/charts/chart1.xml': CHART,
  }),
);
const drawn = () => must(chartAt(session.prep, 0, 0, 480, 288));
const typed = (row: number): void => answered(session, () => session.type(0, `C${row}`, String(row + 0.5)), { row });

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
      const times = Array.from({ length: 40 }, (_, at) => {
        const value = timed(() => typed(at * 20 + 3));
        return [value, timed(drawn)] as const;
      });
      return { took: middle(times.map(([value]) => value)), unavoidable: middle(times.map(([, chart]) => chart)) };
    },
  },
];
