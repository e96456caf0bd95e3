/** Charts for tests: a part's markup, and what puts one on a sheet. */
import { EN_US } from '../src/xlsx/numbers/numfmt.ts';
import { chartDrawing, readChart } from '../src/xlsx/things/charts/index.ts';
import type { ChartItem, DrawContext, DrawnChart } from '../src/xlsx/things/charts/types.ts';
import { relsXml } from './package.ts';

const OFFICE = 'application/vnd.openxmlformats-officedocument';
const RELS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006';

export type MadeChart = {
  /** What stands in the chart before its plot, after it, and after the chart itself. */
  readonly before?: string;
  readonly after?: string;
  readonly last?: string;
};

/** `plot` is the plot area's content. */
export const chartXml = (plot: string, { before = '', after = '', last = '' }: MadeChart = {}): string =>
  `<c:chartSpace xmlns:c="${DRAWING}/chart" xmlns:a="${DRAWING}/main"><c:chart>${before}<c:plotArea>${plot}</c:plotArea>${after}</c:chart>${last}</c:chartSpace>`;

type Values = readonly (number | null)[];

/** Numbers as a part stores them, empty ones left out. */
export const numbersXml = (values: Values, format = 'General'): string =>
  `<c:formatCode>${format}</c:formatCode><c:ptCount val="${values.length}"/>${values.map((value, i) => (value === null ? '' : `<c:pt idx="${i}"><c:v>${value}</c:v></c:pt>`)).join('')}`;

export type MadeSeries = {
  readonly values?: Values;
  /** The cells of the values, the categories and the name. */
  readonly cells?: string;
  readonly cats?: string;
  readonly name?: string;
  readonly more?: string;
};

export function seriesXml(idx: number, { values, cells, cats, name, more = '' }: MadeSeries): string {
  const cached = values === undefined ? '' : numbersXml(values);
  const val =
    cells === undefined
      ? `<c:numLit>${cached}</c:numLit>`
      : `<c:numRef><c:f>${cells}</c:f><c:numCache>${cached}</c:numCache></c:numRef>`;
  const words = (ref: string) => `<c:strRef><c:f>${ref}</c:f></c:strRef>`;
  return `<c:ser><c:idx val="${idx}"/><c:order val="${idx}"/>${name === undefined ? '' : `<c:tx>${words(name)}</c:tx>`}${more}${cats === undefined ? '' : `<c:cat>${words(cats)}</c:cat>`}<c:val>${val}</c:val></c:ser>`;
}

/** A chart laid out at 400 by 250 points, of what its part stores. */
export const CHART_CONTEXT: DrawContext = {
  theme: null,
  locale: EN_US,
  date1904: false,
  values: () => null,
  width: 400,
  height: 250,
};

export function drawnXml(text: string, context: Partial<DrawContext> = {}): DrawnChart {
  const drawing = chartDrawing(readChart(text), { ...CHART_CONTEXT, ...context });
  if (!drawing.ok) throw new Error(drawing.why);
  return drawing;
}

export const textsOf = (items: readonly ChartItem[]) => items.flatMap(item => (item.t === 'text' ? [item] : []));

export const AXIS_IDS = '<c:axId val="1"/><c:axId val="2"/>';

/** Stands after the cells of the first sheet, which then shows the chart. */
export const CHART_HERE = `<drawing xmlns:r="${RELS}" r:id="d"/>`;

/** The parts by which the first sheet shows a chart, over the cells from B2 to J20. */
export const chartParts = (chart: string): { readonly [entry: string]: string } => ({
  'xl/worksheets/_rels/sheet1.xml.rels': relsXml([['d', 'drawing', '../drawings/drawing1.xml']]),
  'xl/drawings/_rels/drawing1.xml.rels': relsXml([['c', 'chart', '../charts/chart1.xml']]),
  'xl/drawings/drawing1.xml': `<xdr:wsDr xmlns:xdr="${DRAWING}/spreadsheetDrawing" xmlns:a="${DRAWING}/main"><xdr:twoCellAnchor><xdr:from><xdr:col>1</xdr:col><xdr:row>1</xdr:row></xdr:from><xdr:to><xdr:col>9</xdr:col><xdr:row>19</xdr:row></xdr:to><xdr:graphicFrame><xdr:nvGraphicFramePr><xdr:cNvPr id="2" name="Chart 1"/></xdr:nvGraphicFramePr><a:graphic><a:graphicData uri="${DRAWING}/chart"><c:chart xmlns:c="${DRAWING}/chart" xmlns:r="${RELS}" r:id="c"/></a:graphicData></a:graphic></xdr:graphicFrame></xdr:twoCellAnchor></xdr:wsDr>`,
  'xl/charts/chart1.xml': chart,
  '[Content_Types].xml': `<Types><Default Extension="xml" ContentType="application/xml"/><Override PartName="/xl/workbook.xml" ContentType="${OFFICE}.spreadsheetml.sheet.main+xml"/><Override PartName="/xl/charts/chart1.xml" ContentType="${OFFICE}.drawingml.chart+xml"/></Types>`,
});

/** One control of a form in place of the chart, as older programs are told of it. */
export function controlParts(type: string, data: string): { readonly [entry: string]: string } {
  const { 'xl/drawings/drawing1.xml': drawing, ...parts } = chartParts('<c:chartSpace/>');
  const box =
    '<xdr:sp><xdr:cNvPr id="2" name="Box" hidden="1"><a14:compatExt spid="_x0000_s2"/></xdr:cNvPr><xdr:spPr/></xdr:sp>';
  return {
    ...parts,
    'xl/drawings/drawing1.xml': drawing!.replace(/<xdr:graphicFrame>.*<\/xdr:graphicFrame>/, box),
    'xl/drawings/vmlDrawing1.vml': `<xml><v:shape id="_x0000_s2"><x:ClientData ObjectType="${type}">${data}</x:ClientData></v:shape></xml>`,
    'xl/worksheets/_rels/sheet1.xml.rels': relsXml([
      ['d', 'drawing', '../drawings/drawing1.xml'],
      ['v', 'vmlDrawing', '../drawings/vmlDrawing1.vml'],
    ]),
  };
}
