/**
 * What is drawn over cells and on a sheet: data bars, icons, tiny charts, pictures and charts, with where each has to
 * stand. Places and sizes are worked out from what is written here: columns of 64 pixels, rows of 14.5 points.
 */
import { png } from './image.ts';
import type { Cell, Sheet, Value } from './workbook.ts';

/**
 * These addresses are namespace names: a reader compares them letter by letter and fetches
 * nothing.
 */
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006';
const SINCE_2010 = 'http://schemas.microsoft.com/office/spreadsheetml/2009/9/main';
const FORMULAS = 'http://schemas.microsoft.com/office/excel/2006/main';

// ---- In cells -------------------------------------------------------------------------------------------------------

/** The columns of the cases, each from row 2 down. */
export const CASES = {
  'bar-gradient': 'A',
  'bar-axis-middle': 'B',
  'bar-no-value': 'C',
  'icons-3arrows': 'D',
  'icons-only': 'E',
  'spark-column': 'F',
  'spark-markers': 'G',
  'spark-axis': 'H',
} as const;

const down = (column: string, values: readonly number[]): [string, Value][] =>
  values.map((value, at) => [`${column}${at + 2}`, value]);
/**
 * Counts from 1, so `upTo(20)` put down from row 2 fills D2:D21, the very area its icon rule
 * names.
 */
const upTo = (count: number): number[] => Array.from({ length: count }, (_, at) => at + 1);

/**
 * Shared by every call of `rule`, so that no two rules have the same priority. The order of the
 * calls decides it: A2:A4 gets 1 and E2:E4 gets 5.
 */
let priority = 0;
const rule = (area: string, type: string, inner: string): string =>
  `<conditionalFormatting sqref="${area}"><cfRule type="${type}" priority="${++priority}">${inner}</cfRule></conditionalFormatting>`;
/**
 * `more` comes after the closed bar but still inside the rule, which is where a rule's extension
 * list belongs.
 */
const bar = (attributes = '', more = ''): string =>
  `<dataBar${attributes}><cfvo type="min"/><cfvo type="max"/><color rgb="FF638EC6"/></dataBar>${more}`;
/**
 * The limits are shares of the way from the smallest value to the largest. For 1 to 20 they fall
 * at 7.27 and 13.73, so 1 to 7, 8 to 13 and 14 to 20 each get an icon of their own; 1, 2, 3 get
 * one each.
 */
const arrows = (attributes = ''): string =>
  `<iconSet iconSet="3Arrows"${attributes}><cfvo type="percent" val="0"/><cfvo type="percent" val="33"/><cfvo type="percent" val="67"/></iconSet>`;

/**
 * Ties the plain rule on B2:B4 to its newer half in the sheet's extensions. Both must carry the
 * same id, or the bar loses its middle axis and its red for negative values.
 */
const MIDDLE = '{11111111-2222-4333-8444-555555555555}';
const newerRule = `<extLst><ext uri="{B025F937-C7B1-47D3-B67F-A62EFF666E3E}" xmlns:x14="${SINCE_2010}"><x14:id>${MIDDLE}</x14:id></ext></extLst>`;
/**
 * The area is written out here a second time and has to stay that of the rule in `cellCharts`. The
 * values there, 30, 10 and -20, put bars on both sides of the axis.
 */
const middleAxis = `<ext uri="{78C0D931-6437-407d-A8EE-F0AAD7539E65}" xmlns:x14="${SINCE_2010}"><x14:conditionalFormattings><x14:conditionalFormatting xmlns:xm="${FORMULAS}"><x14:cfRule type="dataBar" id="${MIDDLE}"><x14:dataBar minLength="0" maxLength="100" axisPosition="middle"><x14:cfvo type="autoMin"/><x14:cfvo type="autoMax"/><x14:negativeFillColor rgb="FFFF0000"/><x14:axisColor rgb="FF000000"/></x14:dataBar></x14:cfRule><xm:sqref>B2:B4</xm:sqref></x14:conditionalFormatting></x14:conditionalFormattings></ext>`;

/** Tiny charts over the eight cells from N on, each in the row of its data. */
const tiny = (attributes: string, cell: string): string =>
  `<x14:sparklineGroup displayEmptyCellsAs="gap"${attributes}><x14:colorSeries rgb="FF376092"/><x14:colorNegative rgb="FFD00000"/><x14:colorAxis rgb="FF000000"/><x14:colorMarkers rgb="FFD00000"/><x14:sparklines><x14:sparkline><xm:f>Cells!N${cell.slice(1)}:U${cell.slice(1)}</xm:f><xm:sqref>${cell}</xm:sqref></x14:sparkline></x14:sparklines></x14:sparklineGroup>`;
/**
 * `tiny` takes the row from what follows the first letter, so a cell must be in a column of one
 * letter: F2 reads Cells!N2:U2. F2 and G2 draw the same figures; H4 reads row 4, which has the
 * negative ones that its colour and axis need.
 */
const tinyCharts = `<ext uri="{05C60535-1F16-4fd2-B633-F4F36F0B64E0}" xmlns:x14="${SINCE_2010}"><x14:sparklineGroups xmlns:xm="${FORMULAS}">${[
  tiny(' type="column"', 'F2'),
  tiny(' markers="1"', 'G2'),
  tiny(' type="column" negative="1" displayXAxis="1"', 'H4'),
].join('')}</x14:sparklineGroups></ext>`;

/**
 * There are eight letters to place values under, so a row takes eight values at most.
 */
const across = (row: number, values: readonly number[]): [string, Value][] =>
  values.map((value, at) => [`${'NOPQRSTU'[at]}${row}`, value]);

/**
 * The name "Cells" is also written into the formulas of the tiny charts, so the two must change
 * together. Columns F to H have only a heading in their cells; their figures stand in N to U.
 */
export const cellCharts: Sheet = {
  name: 'Cells',
  cells: Object.fromEntries([
    ...Object.entries(CASES).map(([name, column]): [string, Cell | Value] => [`${column}1`, name]),
    ...down('A', [10, 25, 40]),
    ...down('B', [30, 10, -20]),
    ...down('C', [10, 25, 40]),
    ...down('D', upTo(20)),
    ...down('E', [1, 2, 3]),
    ...across(2, [3, 5, 2, 8, 6, 4, 7, 1]),
    ...across(4, [3, -5, 2, -8, 6, 4, -7, 1]),
  ]),
  rules: [
    rule('A2:A4', 'dataBar', bar()),
    rule('B2:B4', 'dataBar', bar('', newerRule)),
    rule('C2:C4', 'dataBar', bar(' showValue="0"')),
    rule('D2:D21', 'iconSet', arrows()),
    rule('E2:E4', 'iconSet', arrows(' showValue="0"')),
  ].join(''),
  extensions: middleAxis + tinyCharts,
};

// ---- On the sheet -----------------------------------------------------------------------------------------------------

type Place = { readonly column: number; readonly row: number; readonly columns: number; readonly rows: number };

/**
 * A thing has either an image or a chart, and `heldMarkup` tells them apart by whether `chart` is
 * there.
 */
export type Drawn = Place & { readonly name: string } & (
    | {
        readonly image: Uint8Array;
        readonly alt?: string;
        readonly hidden?: true;
        /** Attributes of its frame: turned, flipped. */
        readonly frame?: string;
      }
    | { readonly chart: string }
  );

/**
 * Drawing units in a pixel: 914,400 to the inch, at 96 pixels to the inch.
 */
const EMU = 9525;
const COLUMN = 64;
/**
 * Points become pixels at 96 to 72, which gives 19.33 and not a whole number. It stays unrounded
 * here so that many rows do not add up an error.
 */
const ROW = (14.5 * 4) / 3;

/**
 * Columns and rows count from 0 here, so column 1 and row 1 mean B2. With no offsets the corner
 * lies exactly on the cell's top left.
 */
const corner = (tag: string, column: number, row: number): string =>
  `<xdr:${tag}><xdr:col>${column}</xdr:col><xdr:colOff>0</xdr:colOff><xdr:row>${row}</xdr:row><xdr:rowOff>0</xdr:rowOff></xdr:${tag}>`;

/**
 * `ids` goes by position: the id at a place must be the relationship of the thing at that place.
 * Names and alternative texts go into the markup as they stand, so they may hold no quote,
 * ampersand or angle bracket.
 */
export function drawingMarkup(things: readonly Drawn[], ids: readonly string[]): string {
  const anchors = things.map((thing, at) => {
    const { column, row, columns, rows, name } = thing;
    // The far corner is the top left of the first cell outside: a thing at column 1 that is two
    // wide ends where column 3 begins, and covers B and C.
    const place = corner('from', column, row) + corner('to', column + columns, row + rows);
    return `<xdr:twoCellAnchor>${place}${heldMarkup(thing, `id="${at + 2}" name="${name}"`, ids[at]!)}<xdr:clientData/></xdr:twoCellAnchor>`;
  });
  return `<xdr:wsDr xmlns:xdr="${DRAWING}/spreadsheetDrawing" xmlns:a="${DRAWING}/main" xmlns:r="${OFFICE}">${anchors.join('')}</xdr:wsDr>`;
}

function heldMarkup(thing: Drawn, named: string, id: string): string {
  if ('chart' in thing) {
    // The frame's own place and size are left at zero, as the anchor around it already gives both.
    // Only the id is written here; the chart's markup is a part of its own.
    return `<xdr:graphicFrame macro=""><xdr:nvGraphicFramePr><xdr:cNvPr ${named}/><xdr:cNvGraphicFramePr/></xdr:nvGraphicFramePr><xdr:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/></xdr:xfrm><a:graphic><a:graphicData uri="${DRAWING}/chart"><c:chart xmlns:c="${DRAWING}/chart" r:id="${id}"/></a:graphicData></a:graphic></xdr:graphicFrame>`;
  }
  const { column, row, columns, rows, alt, hidden, frame = '' } = thing;
  // Rounding comes last, in drawing units. "own-size" gets x 609600, y 184150, width 1219200 and
  // height 1104900, which agrees with its anchor.
  const [x, y, w, h] = [column * COLUMN, row * ROW, columns * COLUMN, rows * ROW].map(px => Math.round(px * EMU));
  const said = `${alt ? ` descr="${alt}"` : ''}${hidden ? ' hidden="1"' : ''}`;
  return `<xdr:pic><xdr:nvPicPr><xdr:cNvPr ${named}${said}/><xdr:cNvPicPr/></xdr:nvPicPr><xdr:blipFill><a:blip r:embed="${id}"/><a:stretch><a:fillRect/></a:stretch></xdr:blipFill><xdr:spPr><a:xfrm${frame}><a:off x="${x}" y="${y}"/><a:ext cx="${w}" cy="${h}"/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></xdr:spPr></xdr:pic>`;
}

/** In points, as Excel counts them. */
const sizeOf = ({ columns, rows }: Place): readonly [number, number] => [columns * COLUMN * 0.75, rows * 14.5];

const BLUE = [0x1f, 0x5f, 0xbf] as const;
/**
 * Pixels less than 20 from the middle are white, and the rest blue. All five pictures share this
 * one image.
 */
const circle = png(64, 64, (x, y) => (Math.hypot(x - 32, y - 32) < 20 ? [255, 255, 255] : BLUE));
const CIRCLE = 'A blue square with a white circle';

/**
 * The turn is in 60,000ths of a degree, so 1800000 is 30 degrees.
 */
const PICTURES: readonly Extract<Drawn, { readonly image: unknown }>[] = [
  { name: 'own-size', column: 1, row: 1, columns: 2, rows: 6, image: circle, alt: CIRCLE },
  { name: 'turned', column: 5, row: 2, columns: 3, rows: 6, image: circle, frame: ' rot="1800000"' },
  { name: 'mirrored', column: 10, row: 1, columns: 2, rows: 6, image: circle, frame: ' flipH="1"' },
  { name: 'upside-down', column: 1, row: 10, columns: 2, rows: 6, image: circle, frame: ' flipV="1"' },
  { name: 'unseen', column: 5, row: 10, columns: 2, rows: 6, image: circle, hidden: true },
];

export const pictures: Sheet = { name: 'Pictures', cells: { A1: 'Pictures' }, things: PICTURES };

/**
 * Worked out from the same list that the drawing is made from, so a moved picture moves here too.
 * "own-size" comes to left 48, top 14.5, width 96 and height 87, in points. A turned picture is
 * given as it lies before turning.
 */
export const pictureFacts = {
  pictures: PICTURES.map(picture => {
    const [width, height] = sizeOf(picture);
    const [left, top] = [picture.column * COLUMN * 0.75, picture.row * 14.5];
    return { name: picture.name, visible: !picture.hidden, left, top, width, height };
  }),
};

// ---- Charts -------------------------------------------------------------------------------------------------------------

const REGIONS = ['North', 'South', 'East', 'West', 'Central'];
/** The largest makes the axis run to 18. */
const FIGURES = [12, 16, 9, 5, 7];

/**
 * The charts start at rows 1, 18 and 35 and are 15 rows high, which leaves two rows between them;
 * column 7 is H, clear of the data in A and B. `kind` must be a key of `plots` in `chartMarkup`.
 */
const CHARTS = ['Columns', 'Line', 'Pie'].map((name, at) => ({
  name: `${name} of regions`,
  kind: name,
  place: { column: 7, row: 1 + at * 17, columns: 7, rows: 15 },
}));

/**
 * Each comes to 336 by 217.5 points: 7 columns of 48, and 15 rows of 14.5. The look has no part in
 * it, so these hold for both files.
 */
export const chartFacts = { charts: CHARTS.map(({ name, place }) => ({ name, size: sizeOf(place) })) };

type LookOfCharts = 'classic' | 'modern';

/**
 * Sizes are in hundredths of a point: 900 is 9 points, 1400 is 14.
 */
const text = (size: number): string =>
  `<c:txPr><a:bodyPr/><a:lstStyle/><a:p><a:pPr><a:defRPr sz="${size}"><a:solidFill><a:srgbClr val="595959"/></a:solidFill></a:defRPr></a:pPr><a:endParaRPr lang="en-GB"/></a:p></c:txPr>`;

function chartMarkup(kind: string, look: LookOfCharts): string {
  const isModern = look === 'modern';
  // The words and figures are repeated in the chart as its cache, numbered from 0, so that index 0
  // is the cell in row 2.
  const words = REGIONS.map((word, at) => `<c:pt idx="${at}"><c:v>${word}</c:v></c:pt>`).join('');
  const numbers = FIGURES.map((figure, at) => `<c:pt idx="${at}"><c:v>${figure}</c:v></c:pt>`).join('');
  // The ranges to row 6 and the counts of 5 are written out, so another region or figure means
  // changing them here as well.
  const data = `<c:cat><c:strRef><c:f>Charts!$A$2:$A$6</c:f><c:strCache><c:ptCount val="5"/>${words}</c:strCache></c:strRef></c:cat><c:val><c:numRef><c:f>Charts!$B$2:$B$6</c:f><c:numCache><c:formatCode>General</c:formatCode><c:ptCount val="5"/>${numbers}</c:numCache></c:numRef></c:val>`;
  const name = `<c:idx val="0"/><c:order val="0"/><c:tx><c:strRef><c:f>Charts!$B$1</c:f><c:strCache><c:ptCount val="1"/><c:pt idx="0"><c:v>Sales</c:v></c:pt></c:strCache></c:strRef></c:tx>`;
  const small = isModern ? text(900) : '';
  const grid = isModern
    ? '<c:majorGridlines><c:spPr><a:ln w="9525"><a:solidFill><a:srgbClr val="D9D9D9"/></a:solidFill></a:ln></c:spPr></c:majorGridlines>'
    : '<c:majorGridlines/>';
  const tick = `<c:majorTickMark val="${isModern ? 'none' : 'out'}"/><c:minorTickMark val="none"/><c:tickLblPos val="nextTo"/>`;
  // Leaves its element open: the caller adds what only that kind of axis has and then closes it.
  // The parts have a fixed order in the schema, so `lines` must stay between the position and the
  // number format.
  const axis = (tag: string, id: number, place: string, cross: number, lines: string): string =>
    `<c:${tag}><c:axId val="${id}"/><c:scaling><c:orientation val="minMax"/></c:scaling><c:delete val="0"/><c:axPos val="${place}"/>${lines}<c:numFmt formatCode="General" sourceLinked="1"/>${tick}${small}<c:crossAx val="${cross}"/><c:crosses val="autoZero"/>`;
  // These ids must be those given to the two axes in `both`, where each axis also names the other
  // as the one it crosses.
  const axes = `<c:axId val="1"/><c:axId val="2"/>`;
  const both = `${axis('catAx', 1, 'b', 2, '')}<c:auto val="1"/><c:lblAlgn val="ctr"/><c:lblOffset val="100"/><c:noMultiLvlLbl val="0"/></c:catAx>${axis('valAx', 2, 'l', 1, grid)}<c:crossBetween val="between"/></c:valAx>`;
  // Only the plot named by `kind` is used. A pie has no axes, so it takes neither `axes` nor
  // `both`.
  const plots: { readonly [kind: string]: string } = {
    Columns: `<c:barChart><c:barDir val="col"/><c:grouping val="clustered"/><c:varyColors val="0"/><c:ser>${name}<c:invertIfNegative val="0"/>${data}</c:ser><c:gapWidth val="150"/>${axes}</c:barChart>${both}`,
    Line: `<c:lineChart><c:grouping val="standard"/><c:varyColors val="0"/><c:ser>${name}<c:marker><c:symbol val="none"/></c:marker>${data}<c:smooth val="0"/></c:ser><c:marker val="1"/>${axes}</c:lineChart>${both}`,
    Pie: `<c:pieChart><c:varyColors val="1"/><c:ser>${name}${data}</c:ser><c:firstSliceAng val="0"/></c:pieChart>`,
  };
  // The title has no words of its own; as it is not marked deleted, Excel shows the name of the
  // only series, "Sales".
  const title = `<c:title><c:overlay val="0"/>${isModern ? text(1400) : ''}</c:title><c:autoTitleDeleted val="0"/>`;
  // A reader that does not know the c14 namespace takes the fallback, which is the classic style.
  const style = isModern
    ? '<mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006"><mc:Choice Requires="c14" xmlns:c14="http://schemas.microsoft.com/office/drawing/2007/8/2/chart"><c14:style val="102"/></mc:Choice><mc:Fallback><c:style val="2"/></mc:Fallback></mc:AlternateContent>'
    : '<c:style val="2"/>';
  const legend = `<c:legend><c:legendPos val="${isModern ? 'b' : 'r'}"/><c:overlay val="0"/>${small}</c:legend>`;
  return `<c:chartSpace xmlns:c="${DRAWING}/chart" xmlns:a="${DRAWING}/main" xmlns:r="${OFFICE}"><c:roundedCorners val="0"/>${style}<c:chart>${title}<c:plotArea><c:layout/>${plots[kind]}</c:plotArea>${legend}<c:plotVisOnly val="1"/><c:dispBlanksAs val="gap"/></c:chart></c:chartSpace>`;
}

/**
 * The sheet's name and the cells filled here are what the formulas in `chartMarkup` point to: B1,
 * A2:A6 and B2:B6 on "Charts". The look changes only the markup, never the cells or places.
 */
export const chartsOn = (look: LookOfCharts): Sheet => ({
  name: 'Charts',
  cells: Object.fromEntries([
    ['B1', 'Sales'],
    ...REGIONS.map((region, at) => [`A${at + 2}`, region]),
    ...FIGURES.map((figure, at) => [`B${at + 2}`, figure]),
  ]),
  things: CHARTS.map(({ name, kind, place }) => ({ ...place, name, chart: chartMarkup(kind, look) })),
});
