/** Sheets with things on them for tests: pictures, shapes and charts as a file has them, and new ones to put on. */
import type { NewThing } from '../src/xlsx/rail/features/things.ts';
import type { Rail } from '../src/xlsx/rail/index.ts';
import type { ThingPlaced } from '../src/xlsx/rail/lines/shortenedthings.ts';
import type { LineChange, RailResult, SheetKey } from '../src/xlsx/rail/types/entries.ts';
import type { SheetInfo } from '../src/xlsx/rail/types/state.ts';
import type { Area } from '../src/xlsx/read/types.ts';
import { KINDS, layoutOf } from '../src/xlsx/things/chartmake.ts';
import { SHAPES } from '../src/xlsx/things/drawingwritten.ts';
import type { ThingAnchor } from '../src/xlsx/things/types.ts';
import { AXIS_IDS, chartXml, seriesXml } from './charts.ts';
import type { Random } from './mixes.ts';
import { relsXml } from './package.ts';

const OFFICE = 'application/vnd.openxmlformats-officedocument';
const RELS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006';

/**
 * Columns and rows count from 0 here, and both offsets are zero, so whatever is anchored by it
 * starts or ends exactly on a grid line.
 */
export const corner = (col: number, row: number) => ({ col, colOff: 0, row, rowOff: 0 });
/**
 * The far corner is the near one plus a span: `between(1, 1)` runs from column 1, row 1 to column
 * 3, row 4.
 */
export const between = (col: number, row: number, across = 2, down = 3): ThingAnchor => ({
  from: corner(col, row),
  to: corner(col + across, row + down),
});

/** The smallest image: a PNG of 40 by 30 pixels that nobody could draw. `more` makes it another one. */
export function pngBytes(more = 0): Uint8Array {
  // The array starts out as zeros, and only the two runs below are filled in. `more` lands in byte
  // 41, away from the width and height, so another number makes other bytes of the same size. A
  // byte keeps eight bits, so 256 would give the same image as 0.
  const bytes = new Uint8Array(46);
  bytes.set([0x89, 0x50, 0x4e, 0x47, 13, 10, 26, 10, 0, 0, 0, 13, 0x49, 0x48, 0x44, 0x52, 0, 0, 0, 40, 0, 0, 0, 30]);
  bytes.set([0, 0, 0, 0, 0x49, 0x45, 0x4e, 0x44, more], 33);
  return bytes;
}

/**
 * `more` is spread last and wins over every default, which is how pictures, charts and text boxes
 * are made from the same base.
 */
export const newShape = (more: Partial<NewThing> = {}): NewThing => ({
  type: 'shape',
  prst: 'rect',
  lang: 'en-US',
  creation: '{00000000-0000-4000-8000-000000000001}',
  anchor: between(1, 1),
  ...more,
});

/**
 * Hash and bytes both follow `more`, so equal numbers stand for one image used twice and different
 * numbers for two images. The anchor has one corner and a size instead of two corners: at 9525
 * units to the pixel, 40 by 30 pixels come to 381,000 by 285,750.
 */
export const newPicture = (more = 0): NewThing => ({
  ...newShape({ type: 'picture', prst: null }),
  anchor: { from: corner(2, 2), size: { cx: 381_000, cy: 285_750 } },
  image: { hash: `hash${more}`, ext: 'png', bytes: pngBytes(more) },
});

/** A chart of A1:B3, whose numbers are in column B under a heading. */
export const newChart = (kind = 'column'): NewThing =>
  newShape({
    type: 'chart',
    prst: null,
    chart: {
      kind,
      ids: { ax: [1, 2], uid: '0000-4000-8000-000000000002' },
      layout: {
        series: [
          {
            name: { top: 1, left: 2, bottom: 1, right: 2 },
            labels: { top: 2, left: 1, bottom: 3, right: 1 },
            values: { top: 2, left: 2, bottom: 3, right: 2 },
          },
        ],
      },
    },
  });

/**
 * `at` sets the column alone: the thing is one column wide and reaches from row 1 to row 4.
 * `editAs` is pasted straight after the tag name, so it has to bring its own leading space.
 */
const anchored = (at: number, held: string, editAs = ''): string =>
  `<xdr:twoCellAnchor${editAs}><xdr:from><xdr:col>${at}</xdr:col><xdr:colOff>0</xdr:colOff><xdr:row>1</xdr:row><xdr:rowOff>0</xdr:rowOff></xdr:from><xdr:to><xdr:col>${at + 1}</xdr:col><xdr:colOff>0</xdr:colOff><xdr:row>4</xdr:row><xdr:rowOff>0</xdr:rowOff></xdr:to>${held}<xdr:clientData/></xdr:twoCellAnchor>`;
/**
 * The name goes into the XML as it is, so it must hold nothing that needs escaping.
 */
const named = (id: number, name: string): string => `<xdr:cNvPr id="${id}" name="${name}"/>`;
const frame = '<a:xfrm><a:off x="1" y="1"/><a:ext cx="2" cy="2"/></a:xfrm>';

/**
 * A drawing with two pictures of one image (4, 5), a chart (7), a shape (8) that is the face of a control and one (9) that
 * is turned.
 */
export const DRAWN = {
  after: `<drawing r:id="rId7"/><controls><control shapeId="8" r:id="rId8" name="Button"/></controls>`,
  parts: {
    'xl/worksheets/_rels/sheet1.xml.rels': relsXml([['rId7', 'drawing', '../drawings/drawing1.xml']]),
    'xl/drawings/_rels/drawing1.xml.rels': relsXml([
      ['rId1', 'image', '../media/image1.png'],
      ['rId2', 'chart', '../charts/chart1.xml'],
    ]),
    'xl/drawings/drawing1.xml': `<xdr:wsDr xmlns:xdr="${DRAWING}/spreadsheetDrawing" xmlns:a="${DRAWING}/main" xmlns:r="${RELS}" xmlns:c="${DRAWING}/chart">${[
      4, 5,
    ]
      .map(id =>
        anchored(
          id,
          `<xdr:pic><xdr:nvPicPr>${named(id, `Picture ${id}`)}</xdr:nvPicPr><xdr:blipFill><a:blip r:embed="rId1"/></xdr:blipFill><xdr:spPr>${frame}</xdr:spPr></xdr:pic>`,
          ' editAs="oneCell"',
        ),
      )
      .join('')}${anchored(
      7,
      `<xdr:graphicFrame><xdr:nvGraphicFramePr>${named(7, 'Chart 6')}</xdr:nvGraphicFramePr><a:graphic><a:graphicData uri="${DRAWING}/chart"><c:chart r:id="rId2"/></a:graphicData></a:graphic></xdr:graphicFrame>`,
    )}${anchored(8, `<xdr:sp>${named(8, 'Button')}</xdr:sp>`)}${anchored(
      9,
      `<xdr:sp>${named(9, 'Arrow')}<xdr:spPr><a:xfrm rot="5400000"><a:off x="0" y="0"/></a:xfrm></xdr:spPr></xdr:sp>`,
    )}</xdr:wsDr>`,
    'xl/charts/chart1.xml': chartXml(`<c:barChart>${seriesXml(0, { cells: 'A!$B$2:$B$3' })}${AXIS_IDS}</c:barChart>`),
    'xl/media/image1.png': pngBytes(1),
    '[Content_Types].xml': `<Types><Default Extension="png" ContentType="image/png"/><Default Extension="xml" ContentType="application/xml"/><Override PartName="/xl/workbook.xml" ContentType="${OFFICE}.spreadsheetml.sheet.main+xml"/><Override PartName="/xl/drawings/drawing1.xml" ContentType="${OFFICE}.drawing+xml"/><Override PartName="/xl/charts/chart1.xml" ContentType="${OFFICE}.drawingml.chart+xml"/></Types>`,
  },
} as const;

// ---- Among all other changes ------------------------------------------------------------------------------------------

const PLACES = [between(0, 0), between(3, 2, 4, 9), between(1, 30, 1, 1)];

/** A chart of a small block, where its cells are what a chart is made of. */
export function chartHere(
  rail: Rail,
  key: SheetKey,
  block: Area,
  random: Random,
  kind: string = random.pick([...KINDS.keys()]),
): NewThing | null {
  // As often as not the numbers down the left are days.
  const days = random.below(2) === 0 ? block.left : null;
  // Tells the layout what each cell holds. A number in the leftmost column passes for a date when
  // `days` is set; otherwise `days` is null, which no column equals. A cell whose content comes
  // with a `why` counts as text.
  const layout = layoutOf(block, (row, col) => {
    const held = rail.contentAt(key, row, col);
    const holds = held.why === undefined ? held.shown.kind : 's';
    return holds === 'n'
      ? col === days
        ? 'date'
        : 'number'
      : holds === 's'
        ? 'text'
        : holds === 'blank'
          ? 'empty'
          : 'other';
  });
  // A block that cannot be laid out gives null, which `putOn` takes as the sign to put on a
  // picture or a shape instead.
  if (!layout.ok) return null;
  const ids = { ax: [1 + random.below(999), 1000] as const, uid: '0000-4000-8000-000000000002' };
  // The one title that is not null holds `&`, `<` and `>`, so that text needing escapes in XML
  // gets written too.
  return newShape({ type: 'chart', prst: null, title: random.pick([null, 'A & <b>']), chart: { kind, layout, ids } });
}

/**
 * Tries a chart about half the time. When none is wanted or the block allows none, one time in
 * three it puts on a picture and otherwise a shape. The answer of `putThing` is handed back as it
 * is, refusals included.
 */
function putOn(rail: Rail, key: SheetKey, block: Area, random: Random): RailResult | null {
  const chart = random.below(2) === 0 ? chartHere(rail, key, block, random) : null;
  // The default anchor of `newShape` is replaced, so charts land on the same few places as shapes
  // do and may overlap them.
  if (chart) return rail.putThing(key, { ...chart, anchor: random.pick(PLACES) });
  if (random.below(3) === 0) return rail.putThing(key, newPicture(random.below(3)));
  const words = random.pick(['', 'two\nlines & <more>']);
  const fill = random.pick([null, 'C00000']);
  // A text box changes the type and has no preset. The other forms give only `prst` and so keep
  // the type `shape` from `newShape`. Each preset has the same chance as the box.
  const form = random.pick([{ type: 'box' as const, prst: null }, ...[...SHAPES.keys()].map(prst => ({ prst }))]);
  return rail.putThing(key, newShape({ ...form, words, fill, anchor: random.pick(PLACES) }));
}

/** Puts a thing on a sheet, or changes one that is there, the file's own as often as another. */
export function thingStep(rail: Rail, { key }: SheetInfo, block: Area, random: Random): RailResult | null {
  // A sheet that takes no things answers with a refusal in the form the rail itself uses, before
  // anything is drawn from `random`.
  const why = rail.thingsProblem(key);
  if (why) return { ok: false, why };
  const things = rail.thingsNow(key);
  // An empty sheet has nothing to change, so it gets a new thing for certain; any other gets one
  // about one time in three.
  if (things.length === 0 || random.below(3) === 0) return putOn(rail, key, block, random);
  const thing = random.pick(things);
  // 0 takes the thing off, 1 moves it, and 2 changes its title or fill.
  const way = random.below(3);
  if (way === 0) {
    // The rail is asked first, so a thing that has to stay gives its reason as a refusal. Setting
    // a thing to null is what removes it.
    const kept = rail.removeProblem(key, thing);
    return kept ? { ok: false, why: kept } : rail.setThing(key, thing.id, null);
  }
  // Where this finds nothing, the steps below start from `fileThingNow` instead, which describes
  // the thing as the file has it.
  const own = rail.thingNow(key, thing.id);
  if (way === 1) {
    const stays = rail.moveProblem(thing);
    if (stays) return { ok: false, why: stays };
    // Everything but the anchor is carried over, so a move leaves an earlier change of title or
    // fill in place.
    return rail.setThing(key, thing.id, { ...(own ?? rail.fileThingNow(key, thing.id)), anchor: random.pick(PLACES) });
  }
  // Only things with an entry of their own get here: a chart takes a new title, anything else
  // loses its fill.
  if (own)
    return rail.setThing(key, thing.id, own.type === 'chart' ? { ...own, title: 'New' } : { ...own, fill: null });
  const untitled = thing.kind === 'chart' ? rail.retitleProblem(key, thing) : null;
  // What is left has no entry of its own, and only a chart among these can be changed. A chart
  // that cannot take a title gives its reason; a picture or shape gives null, meaning that no step
  // was taken.
  if (thing.kind !== 'chart' || untitled) return untitled === null ? null : { ok: false, why: untitled };
  return rail.setThing(key, thing.id, { ...rail.fileThingNow(key, thing.id), title: 'Given here' });
}

/**
 * `at` counts from 1, unlike the anchors of things, which count from 0.
 */
type Lines = { readonly axis: 'row' | 'col'; readonly at: number };

/** Rows or columns that one of the file's pictures begins or ends in; null where none reaches over a line. */
export function underPicture(rail: Rail, key: SheetKey, random: Random): Lines | null {
  // Passes over things that were made here, those with another `editAs`, and those anchored by a
  // size, since these have no second corner to compare.
  const under = rail.thingsNow(key).flatMap(({ made, editAs, anchor }) => {
    if (made || editAs !== 'oneCell' || !anchor || 'size' in anchor) return [];
    const { from, to } = anchor;
    // An axis counts only if the two corners lie in different lines. The picture 4 of `DRAWN` goes
    // from column 4 to 5 and from row 1 to 4, so it gives the rows 2 and 5 and the columns 5 and
    // 6.
    return (['row', 'col'] as const).flatMap(axis =>
      from[axis] < to[axis] ? [from, to].map(end => ({ axis, at: end[axis] + 1 })) : [],
    );
  });
  // Null tells the caller that the sheet has no such picture, so there is no line to choose.
  return under.length === 0 ? null : random.pick(under);
}

/** The pictures that keep their size when lines are put in or taken out under them. How large they are matters to nobody. */
export const heldAcross = (rail: Rail, key: SheetKey, change: LineChange): readonly ThingPlaced[] =>
  rail.keptThings(key, [change], () => from => ({ from, size: { cx: 381_000, cy: 285_750 } }));
