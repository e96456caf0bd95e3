/** Things in a drawing: read, put on, moved and taken away, and where they lie. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sheetLayout } from '../read/geometry.ts';
import { scanSheet } from '../read/sheet.ts';
import { lineStarts, withRowHeights } from '../read/starts.ts';
import { cornersOf, highestId, readThing, thingsIn, XDR_NS } from './drawing.ts';
import { anchorXml, drawingPart, type WrittenThing, withThings } from './drawingwritten.ts';
import { type Edges, edgesOf, markerAt, placeOf } from './edges.ts';
import type { ThingAnchor } from './types.ts';

/**
 * Heights are in points. At scale 1 the rows begin at 0, 20, 60, 60, 80, 100 and 120 pixels: row 2
 * is 40 high, and hidden row 3 begins where row 4 does. Hidden column B shares its left edge with
 * C in the same way. The numbers expected below follow from these starts.
 */
const SHEET = `<worksheet><sheetFormatPr defaultRowHeight="15"/><cols><col min="2" max="2" width="9" hidden="1"/></cols><sheetData><row r="2" ht="30" customHeight="1"/><row r="3" hidden="1"/></sheetData></worksheet>`;

const edges = (scale = 1): Edges => edgesOf(lineStarts(sheetLayout(scanSheet(SHEET), { dpr: scale })));

/**
 * EMU in one pixel at 96 to the inch: 914400 / 96.
 */
const PX = 9525;

test('a place on an edge falls in the next cell that has room, whatever the scale', () => {
  for (const scale of [1, 1.25, 1.5, 2]) {
    const at = edges(scale);
    const width = at.col(2);
    // Columns B and C both begin at this x, and the last start not beyond it wins, so the corner
    // names C, which is 2 counted from 0.
    assert.deepEqual(markerAt(width, 20 * PX, at), { col: 2, colOff: 0, row: 1, rowOff: 0 }, `scale ${scale}`);
    // One EMU short of that edge is still in column A. At 60 pixels both row 3 and row 4 begin,
    // and the hidden one is passed over.
    assert.deepEqual(markerAt(width - 1, 60 * PX, at), { col: 0, colOff: width - 1, row: 3, rowOff: 0 });
  }
});

test('a picture keeps its size, and rows that the screen draws higher count as high', () => {
  const from = { col: 0, colOff: 0, row: 4, rowOff: 0 };
  const size = { cx: 10 * PX, cy: 40 * PX };
  const plain = placeOf({ from, size }, edges());
  // Row 5 begins at 80 pixels, and 40 more give 120, exactly where row 7 begins.
  assert.deepEqual([plain.to.row, plain.to.rowOff], [6, 0]);
  const starts = lineStarts(sheetLayout(scanSheet(SHEET)));
  // With row 5 drawn 35 pixels high, row 6 begins at 115. The same bottom edge at 120 is then 5
  // pixels into row 6, while the size is untouched.
  const high = placeOf({ from, size }, edgesOf(withRowHeights(starts, [[5, 35]])));
  assert.deepEqual([high.to.row, high.to.rowOff, high.ext.cy], [5, 5 * PX, 40 * PX]);
  assert.equal(high.off.y, plain.off.y, 'what stands above is where it was');
  // Its own row hidden since, it begins where that row did, and is drawn as high from there.
  const hidden = placeOf({ from: { ...from, row: 2, rowOff: 9 * PX }, size: { cx: 10 * PX, cy: 15 * PX } }, edges());
  // The 9 pixels into row 3 are cut to nothing because it has no height. The top is at 60, and 15
  // more end inside row 4.
  assert.deepEqual([hidden.to.row, hidden.to.rowOff], [3, 15 * PX]);
});

const thing = (more: Partial<WrittenThing>): WrittenThing => ({
  type: 'shape',
  id: 2,
  name: 'Rectangle 1',
  creation: '{00000000-0000-4000-8000-000000000000}',
  prst: 'rect',
  fill: null,
  words: '',
  lang: 'en-GB',
  ...more,
});
const corner = (col: number, row: number) => ({ col, colOff: 0, row, rowOff: 0 });
/**
 * The default corners span rows 2 to 4, from 20 to 80 pixels, and begin at the hidden column's
 * edge.
 */
const spot = (anchor: ThingAnchor = { from: corner(1, 1), to: corner(3, 4) }) => placeOf(anchor, edges());

test('what is written of each thing reads back as it was put on', () => {
  // The numbers skip 4, so that the highest one, 6, cannot be mistaken for the count of things.
  const made = [
    thing({ fill: 'ff0000', words: 'a < b\n\nc & d' }),
    thing({ id: 3, type: 'box', name: 'Say "hi"', words: '' }),
    thing({ id: 5, type: 'picture', name: 'Picture 4' }),
    thing({ id: 6, type: 'chart', name: 'Chart 5' }),
  ];
  const text = drawingPart(made.map((one, at) => anchorXml(one, spot(), at < 2 ? null : `rId${at}`)));
  const read = thingsIn(text);
  // Only the picture writes its own editAs; the other three get theirs from the name of the anchor
  // element.
  assert.deepEqual(
    read.map(({ id, name, kind, rid, editAs }) => [id, name, kind, rid, editAs]),
    [
      [2, 'Rectangle 1', 'shape', null, 'twoCell'],
      [3, 'Say "hi"', 'box', null, 'twoCell'],
      [5, 'Picture 4', 'picture', 'rId2', 'oneCell'],
      [6, 'Chart 5', 'chart', 'rId3', 'twoCell'],
    ],
  );
  // The empty line must survive as a paragraph without a run, and the colour comes back in
  // capitals.
  assert.deepEqual(readThing(text, read[0]!), { words: 'a < b\n\nc & d', fill: 'FF0000', rid: null });
  // A box without a colour is written with a theme colour, which the reader reports as null.
  assert.deepEqual(readThing(text, read[1]!), { words: '', fill: null, rid: null });
  assert.deepEqual(cornersOf(text, read[3]!), { from: corner(1, 1), to: corner(3, 4) });
  assert.equal(highestId(text), 6);
});

/**
 * The prefix is not the one written here, the group has a member with a higher number than its
 * own, and the second anchor has a corner but no size.
 */
const OTHERS = `<d:wsDr xmlns:d="${XDR_NS}"><d:twoCellAnchor><d:from><d:col>0</d:col></d:from><d:to><d:col>1</d:col></d:to><d:grpSp><d:nvGrpSpPr><d:cNvPr id="4" name="Both"/></d:nvGrpSpPr><d:grpSpPr><a:xfrm xmlns:a="x"><a:off x="1" y="1"/><a:ext cx="2" cy="2"/><a:chOff x="7" y="7"/><a:chExt cx="8" cy="8"/></a:xfrm></d:grpSpPr><d:sp><d:cNvPr id="9" name="In it"/></d:sp></d:grpSp></d:twoCellAnchor><d:oneCellAnchor><d:from/><d:sp><d:cNvPr id="5" name="Fixed"/></d:sp></d:oneCellAnchor></d:wsDr>`;

test("the file's own are moved and taken away, and nothing else of the drawing changes", () => {
  const [group, fixed] = thingsIn(OTHERS);
  assert.deepEqual([group?.kind, group?.id, highestId(OTHERS)], ['group', 4, 9]);
  assert.equal(cornersOf(OTHERS, fixed!), null);
  const place = spot();
  const moved = withThings(OTHERS, {
    moved: new Map([
      [4, place],
      [5, place],
    ]),
  });
  assert.deepEqual(cornersOf(moved, thingsIn(moved)[0]!), { from: place.from, to: place.to });
  assert.ok(moved.includes(`<a:off x="${place.off.x}" y="${place.off.y}"/><a:ext cx="${place.ext.cx}"`));
  assert.ok(moved.includes('<a:chOff x="7" y="7"/>'), 'its members keep their places in it');
  // Without a size beside its corner there is nothing complete to rewrite, so the request to move
  // number 5 yields no splice.
  assert.ok(moved.endsWith(OTHERS.slice(fixed!.start)), 'one without two corners stays');

  const gone = withThings(OTHERS, { gone: new Set([4]), added: [anchorXml(thing({}), place, null)] });
  assert.deepEqual(
    thingsIn(gone).map(({ id }) => id),
    [5, 2],
  );
  // The root binds only its own prefix, so the added anchor has to declare both of the prefixes
  // that it uses.
  assert.match(gone, /<xdr:twoCellAnchor xmlns:xdr="[^"]+" xmlns:a="[^"]+"><xdr:from>/);
  assert.equal(withThings(OTHERS, {}), OTHERS);
  // A root closed in its own tag must be opened first, and closed again under its own prefix.
  const empty = withThings('<d:wsDr xmlns:d="x"/>', { added: [anchorXml(thing({}), place, null)] });
  assert.ok(thingsIn(empty).length === 1 && empty.endsWith('</d:wsDr>'));
});

test('a frame that holds no chart is none', () => {
  const frame = (uri: string): string =>
    `<x:wsDr><x:twoCellAnchor><x:graphicFrame><x:cNvPr id="2"/><a:graphicData uri="${uri}"><c:chart r:id="r1"/></a:graphicData></x:graphicFrame></x:twoCellAnchor></x:wsDr>`;
  const kindOf = (uri: string) => thingsIn(frame(uri))[0]?.kind;
  assert.equal(kindOf('http://schemas.openxmlformats.org/drawingml/2006/chart'), 'chart');
  assert.equal(kindOf('http://schemas.microsoft.com/office/drawing/2010/slicer'), 'object');
});
