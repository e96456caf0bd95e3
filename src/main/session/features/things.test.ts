/** What a person does with things on a sheet, and each refusal in its sentence. */

import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { blockNamed, cellNamed } from '../../../../test/places.ts';
import { bytesOf, folderFor, sessionOver } from '../../../../test/session.ts';
import { sheetThings } from '../../../../test/sheetthings.ts';
import { DRAWN, pngBytes } from '../../../../test/things.ts';
import { OpcPackage } from '../../../hearthkit/package.ts';
import { newWorkbook } from '../../../xlsx/files/blank.ts';
import { EN_US } from '../../../xlsx/numbers/numfmt.ts';
import { declaring, encodePart, textOf } from '../../../xlsx/read/parts.ts';
import { RELS_NS } from '../../../xlsx/read/workbook.ts';
import { settle, waiting } from '../../journal.ts';
import { viewOf } from '../../operations/replies.ts';
import { pictureAt, sheetView, thingsAt } from '../../sheets/index.ts';
import type { Session } from '../index.ts';
import { keepJournal, putBack } from '../putback.ts';
import type { SessionOptions } from '../types.ts';
import { readyWords } from './things.ts';

/**
 * A cell's place among the arguments sets its column, so null leaves a gap without shifting the
 * cells after it: row(1, null, 'Sales') writes B1 and no A1. 'ABCDEF' limits a row to six cells,
 * and strings go in unescaped, so they must hold no markup characters.
 */
const row = (r: number, ...cells: readonly (string | number | null)[]): string =>
  `<row r="${r}">${cells
    .map((value, at) => {
      const ref = `${'ABCDEF'[at]}${r}`;
      if (value === null) return '';
      return typeof value === 'number'
        ? `<c r="${ref}"><v>${value}</v></c>`
        : `<c r="${ref}" t="str"><v>${value}</v></c>`;
    })
    .join('')}</row>`;
/**
 * Labels stand in A2:A4 and B1:C1, with numbers in B2:C4. The 15 point rows are 20 pixels high,
 * which the expected offsets below count on. AFTER marks the place behind the cells where a test
 * can put a drawing or a sheet's protection.
 */
const SHEET = `<worksheet xmlns:r="${RELS_NS}"><sheetFormatPr defaultRowHeight="15"/><sheetData>${row(1, null, 'Sales', 'Costs')}${row(2, 'North', 5, 3)}${row(3, 'South', 7, 2)}${row(4, 'East', 9, 1)}</sheetData>AFTER</worksheet>`;

/**
 * The parts of DRAWN go in only when the sheet names a drawing, since that element points at them
 * through a relationship. The given options come last, so a test can override the scale of 1.
 */
const opened = (context: TestContext, after = '', options: Partial<SessionOptions> = {}): Session => {
  const bytes = bytesOf({ A: SHEET.replace('AFTER', after) }, after.includes('<drawing') ? { parts: DRAWN.parts } : {});
  return sessionOver(join(folderFor(context), 'Things.xlsx'), bytes, { dpr: 1, ...options });
};

/**
 * Turns an answer into one string, so that success and refusal can stand in the same table of
 * steps. An answer that is not ok has to carry its sentence.
 */
const said = (answer: { readonly ok: boolean; readonly why?: string | null }): string =>
  answer.ok ? 'done' : answer.why!;
const PNG = { name: 'logo.png', data: Buffer.from(pngBytes()).toString('base64') };
const AT = { x: 100, y: 50 };
/**
 * The list of changes runs from newest to oldest, so the first entry is the latest and at(-1) the
 * earliest. With no changes this is an empty string.
 */
const newest = (session: Session): string => session.changes()[0]?.what ?? '';

/** Corners and names as the screen reads them. */
const drawn = ({ prep }: Session) =>
  sheetThings(prep.book.pkg, 'xl/worksheets/sheet1.xml', prep.reader.sheet(0)?.drawing ?? null);

test('things go on, change and go, one change each and in words', context => {
  const session = opened(context);
  const put = session.shape(0, cellNamed('d3'), 'rect');
  // A name counts one less than its id: Rectangle 1 has id 2. A picture leaves one number out, so
  // the one put on after this shape gets id 4 and is Picture 3, and a picture that is first on its
  // sheet gets id 3.
  assert.deepEqual(put.ok && put.thing, { id: 2, name: 'Rectangle 1' });
  // Each step is a function, so it runs in the loop on the sheet that the steps before it left.
  // That order matters: 'FF0000' is refused because '#ff0000' was stored without its sign and in
  // capitals, and 'a\nb' because the line end of 'a\r\nb' had already become a single \n. A width
  // of 0.74 falls just under the smallest allowed, 0.75 points.
  const steps: [answer: () => string, says: string | RegExp, newest?: string][] = [
    [() => said(session.shape(0, cellNamed('D3'), 'star')), 'That is not a shape this app puts on.'],
    [() => said(session.thingPlace(0, 2, { x: 12, y: 30, w: 72, h: 72 })), 'done', 'Rectangle 1 moved or sized'],
    [() => said(session.thingPlace(0, 2, { x: 12, y: 30, w: 0.74, h: 72 })), 'That is not a place on the sheet.'],
    [() => said(session.thingPlace(0, 2, { x: -1, y: 30, w: 9, h: 9 })), 'That is not a place on the sheet.'],
    [() => said(session.thingFill(0, 2, '#ff0000')), 'done', 'Rectangle 1: its colour changed'],
    [() => said(session.thingFill(0, 2, 'FF0000')), 'It is that colour already.'],
    [() => said(session.thingFill(0, 2, null)), 'done'],
    [() => said(session.thingWords(0, 2, 'a\r\nb')), 'done', 'Rectangle 1: its words changed'],
    [() => said(session.thingWords(0, 2, 'a\nb')), 'Those are the words it has already.'],
    [() => said(session.thingWords(0, 2, 'x'.repeat(32_768))), 'A shape holds at most 32,767 characters here.'],
    [() => said(session.picture(0, cellNamed('B2'), PNG)), 'done', 'Picture 3 put on'],
    [() => said(session.picture(0, cellNamed('B2'), { name: 'a.png' })), 'That file is empty.'],
    [() => said(session.thingWords(0, 4, 'x')), 'A picture holds no words.'],
    [() => said(session.thingRemove(0, 4)), 'done', 'Picture 3 taken away'],
    [() => said(session.thingRemove(0, 4)), 'That is not on the sheet any more.'],
  ];
  for (const [answer, says, change] of steps) {
    assert.equal(answer(), says);
    // Refused steps name no change, so what the newest change says is checked only where a step
    // gives it.
    if (change) assert.equal(newest(session), change);
  }
  const [shape] = drawn(session);
  // The shape was placed at 12 by 30 points, which is 16 by 40 pixels. Forty pixels are exactly
  // two rows of 20, so it begins in row index 2, and the 16 pixels remain as an offset in column
  // 0.
  assert.deepEqual([shape?.from?.col, shape?.from?.row, shape?.from?.colOff], [0, 2, 16]);
  // A change points at where its thing stands now: the shape was put on at D3, but its first
  // change reads A3 after the move. The picture is gone, and its removal still points at B2, where
  // it was.
  assert.deepEqual([session.changes().at(-1)?.ref, session.changes()[0]?.ref], ['A3', 'B2']);
});

test('what a file cannot hold never gets into words', () => {
  // Both kinds of line end become \n, and the control character is dropped. The two surrogate
  // halves are parted by a full-width comma, so neither forms a character and both go, while the
  // comma, the whole pair later on and the tab stay.
  assert.equal(readyWords('a\r\nb\rc\u0001\ud83d\uff0c\ude00 \ud83d\ude00\t'), 'a\nb\nc\uff0c \ud83d\ude00\t');
});

/**
 * Cell style 1 uses the 40 point font and style 0 the 11 point one, so a cell marked s="1" makes
 * its row grow on the screen.
 */
const LARGE =
  '<styleSheet><fonts><font><sz val="11"/><name val="Calibri"/></font><font><sz val="40"/><name val="Calibri"/></font></fonts><fills><fill/></fills><borders><border/></borders><cellXfs><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/><xf numFmtId="0" fontId="1" fillId="0" borderId="0" applyFont="1"/></cellXfs></styleSheet>';

test('a picture keeps its size on the screen whatever the scale, also over rows fitted to their text', context => {
  for (const dpr of [1, 1.25, 1.5, 2]) {
    // Nobody gave the row a height, so the screen alone fits it to its large words.
    const bytes = bytesOf({ A: SHEET.replace('r="B3"', 'r="B3" s="1"') }, { parts: { 'xl/styles.xml': LARGE } });
    const session = sessionOver(join(folderFor(context), 'Large.xlsx'), bytes, { dpr });
    session.picture(0, cellNamed('B2'), PNG);
    // The box runs from 10 to 70 points, so it begins in row 1 and its lower edge falls inside the
    // tall row 3. Its 60 points of height are 80 pixels.
    session.thingPlace(0, 3, { x: 50, y: 10, w: 30, h: 60 });
    const [held] = drawn(session);
    const view = sheetView(session.prep, 0, dpr);
    assert.ok(view.ok && held?.from && held.to);
    const { rows, defaultRowPx } = view.layout;
    // Without this the test could pass on rows of plain height and prove nothing about fitted
    // ones.
    assert.ok((rows.find(([row]) => row === 3)?.[1] ?? 0) > 2 * defaultRowPx, 'the screen fits it');
    // Gives the pixel at which a zero-based row begins, by adding up the rows before it. Rows that
    // the layout does not list count with the default height.
    const top = (at: number): number =>
      Array.from({ length: at }, (_, i) => rows.find(([r]) => r === i + 1)?.[1] ?? defaultRowPx).reduce(
        (a, b) => a + b,
        0,
      );
    // The corners are turned back into pixels through the same heights the screen uses. Had row 3
    // been counted as 20 pixels when the lower corner was worked out, the edge at 93.3 pixels
    // would have landed in row index 4, and the picture would be drawn far higher than 80.
    const height = top(held.to.row) + held.to.rowOff - top(held.from.row) - held.from.rowOff;
    assert.ok(Math.abs(height - 80) < 0.01, `${height} at ${dpr}`);
  }
});

/** Forty pixels by thirty as the camera held them, which was on its side. */
const PHOTO = {
  name: 'photo.jpg',
  data: Buffer.from(
    'ffd8ffe10022457869660000' +
      '4d4d002a000000080001' +
      '0112000300000001000600000000' +
      '0000ffc000110800' +
      '1e002803000000',
    'hex',
  ).toString('base64'),
};

test('a photograph taken upright is put in upright, and moves so, also once saved and opened again', context => {
  const first = opened(context);
  assert.equal(said(first.picture(0, cellNamed('B2'), PHOTO)), 'done');
  // Reads the frame as it is written in the drawing: the attributes of the turn, with their
  // leading space, and whether the frame is wider than high. If nothing matches, the result is
  // undefined and false, so the comparison fails instead of the destructuring.
  const frame = (session: Session) => {
    const text = textOf(session.prep.book.pkg.read('xl/drawings/drawing1.xml'));
    const [, turn, across, down] = /<a:xfrm([^>]*)><a:off [^>]*><a:ext cx="(\d+)" cy="(\d+)"/.exec(text) ?? [];
    return [turn, Number(across) > Number(down)];
  };
  // DrawingML writes angles in sixty-thousandths of a degree, so 5400000 is 90 degrees. The frame
  // is stored as it is before the turn, hence wider than high, though the picture is seen
  // standing.
  const stands = [' rot="5400000"', true];
  assert.deepEqual([frame(first), drawn(first)[0]?.picture?.rot], [stands, 90]);
  // The box is given as the picture is seen, 30 wide and 45 high. The two sizes have to be
  // exchanged for the stored frame, or the turned picture would come out lying and stretched.
  const box = { x: 60, y: 40, w: 30, h: 45 };
  assert.equal(said(first.thingPlace(0, 3, box)), 'done');
  assert.equal(first.save().saved, true);
  // Once opened again the picture belongs to the file and is no longer one made in the session, so
  // the next move goes by the recorded change to a file's thing instead of by the thing's own
  // description.
  const again = sessionOver(first.path, new Uint8Array(readFileSync(first.path)), { dpr: 1 });
  assert.deepEqual(frame(again), stands);
  assert.equal(said(again.thingPlace(0, 3, { ...box, x: 100 })), 'done');
  assert.deepEqual(frame(again), stands);
  assert.equal(again.save().saved, true);
});

test('a row put in or deleted where a picture of the file reaches over its row leaves the picture there, as large as it was', context => {
  const first = opened(context);
  first.picture(0, cellNamed('B2'), PNG);
  // From the second row into the third.
  assert.equal(said(first.thingPlace(0, 3, { x: 50, y: 20, w: 30, h: 14 })), 'done');
  assert.equal(first.save().saved, true);
  // The picture has to come from the file here, because keeping the size of such a picture is a
  // step of its own when rows shift.
  const session = sessionOver(first.path, new Uint8Array(readFileSync(first.path)), { dpr: 1 });
  // Reads the drawing afresh at each call, so the same function gives the corners before and after
  // a change.
  const corners = () => drawn(session).map(({ from, to }) => [from, to]);
  const was = corners();
  assert.equal(said(session.shiftLines(0, 'row', 3, 1, true)), 'done');
  // Holding the picture in place belongs to the change of the row. If it were recorded apart,
  // there would be two changes and one undo would not bring both back.
  assert.deepEqual([corners(), session.changes().length], [was, 1]);
  assert.equal(said(session.undo(session.changes()[0]!.id)), 'done');
  // Nothing may be left in the list of edits after the undo, neither the row nor what was noted
  // for the picture.
  assert.deepEqual(session.rail?.list(), []);
  assert.equal(said(session.redo()), 'done');
  assert.equal(said(session.shiftLines(0, 'row', 3, 1, false)), 'done');
  assert.deepEqual(corners(), was);
  // Where it begins, it begins with the next row.
  assert.equal(said(session.shiftLines(0, 'row', 2, 1, false)), 'done');
  // The row that the picture began in is gone and the next one has moved up into its index, so the
  // row index stays the same and only the offset within it falls to 0.
  assert.deepEqual(corners()[0]![0], { ...was[0]![0], rowOff: 0 });
  assert.equal(said(session.undo(session.changes()[0]!.id)), 'done');
  assert.equal(said(session.shiftLines(0, 'row', 1, 1, true)), 'done');
  // A row put in above the whole picture does move it, by exactly one row.
  assert.equal(corners()[0]![0]!.row, was[0]![0]!.row + 1);
  // The count is taken once at the start, because undoing shortens the list. Three changes stand
  // at this point, and the newest is undone first.
  for (let left = session.changes().length; left > 0; left--) {
    assert.equal(said(session.undo(session.changes()[0]!.id)), 'done');
  }
  assert.deepEqual([session.rail?.list(), corners()], [[], was]);
  // A redo after everything was undone leaves work to save, so the save also goes through the path
  // that writes a shifted picture.
  assert.equal(said(session.redo()), 'done');
  assert.equal(session.save().saved, true);
});

test('a chart reaches to the edge of deleted rows that it began or ended in, one made here and one of the file', context => {
  const first = opened(context);
  assert.equal(said(first.makeChart(0, blockNamed('A1:C4'), 'column', { x: 300, y: 200 })), 'done');
  // Runs the same steps on a chart still held as an edit and on one read from a file, and leaves
  // the session as it found it, so that the first chart can be saved in its old place for the
  // second run.
  const works = (session: Session) => {
    const corners = () => drawn(session).map(({ from, to }) => [from!, to!])[0]!;
    const [from, to] = corners();
    // The first session already holds the making of the chart as a change and the reopened one
    // holds none, so the count is compared with its own start instead of with a fixed number.
    const changes = session.changes().length;
    // Its first row with the one before it, then its last row.
    assert.equal(said(session.shiftLines(0, 'row', from!.row, 2, false)), 'done');
    // Corners count rows from 0 and shiftLines counts from 1, so from.row names the row before the
    // chart's first. With from.row at 13, rows 13 and 14 go, the second of them being the chart's
    // first, and it now begins at index 12 with no offset.
    const begins = { ...from, row: from!.row - 1, rowOff: 0 };
    assert.deepEqual(corners(), [begins, { ...to, row: to!.row - 2 }]);
    // After two rows went, the chart ends at index to.row - 2, which is row to.row - 1 when
    // counted from 1. Deleting that row leaves the end at the same index with offset 0, the edge
    // of what was deleted.
    assert.equal(said(session.shiftLines(0, 'row', to!.row - 1, 1, false)), 'done');
    assert.deepEqual(corners(), [begins, { ...to, row: to!.row - 2, rowOff: 0 }]);
    assert.equal(session.save().saved, true);
    // A hundred rows from the chart's first one take in the whole chart, which would leave it no
    // place. The refusal records nothing, so two undos are enough afterwards.
    const all = session.shiftLines(0, 'row', from!.row, 100, false);
    assert.match(said(all), / is in the way\. Move it or take it away first\.$/);
    for (let left = 2; left > 0; left--) assert.equal(said(session.undo(session.changes()[0]!.id)), 'done');
    assert.deepEqual([corners(), session.changes().length], [[from, to], changes]);
  };
  works(first);
  assert.equal(first.save().saved, true);
  works(sessionOver(first.path, new Uint8Array(readFileSync(first.path)), { dpr: 1 }));
});

test('a picture put back where it was, once a row had moved it, stays there', context => {
  const first = opened(context);
  first.picture(0, cellNamed('B2'), PNG);
  const place = { x: 50, y: 20, w: 30, h: 14 };
  assert.equal(said(first.thingPlace(0, 3, place)), 'done');
  assert.equal(first.save().saved, true);
  const session = sessionOver(first.path, new Uint8Array(readFileSync(first.path)), { dpr: 1 });
  // These are the corners as the file has them, and what the last placing must come back to.
  const was = drawn(session);
  assert.equal(said(session.shiftLines(0, 'row', 1, 1, true)), 'done');
  // A place is measured from the sheet's corner and not from a row, so the same numbers lead back
  // to the old rows although one was put in above. The placing has to count even though it equals
  // what the file says, since the inserted row alone would leave the picture one row lower.
  assert.equal(said(session.thingPlace(0, 3, place)), 'done');
  assert.deepEqual(drawn(session), was);
  assert.equal(session.save().saved, true);
});

test('a chart is made of a block, or its cells say why not', context => {
  const session = opened(context);
  const make = (range: string, kind = 'column', place = AT) =>
    said(session.makeChart(0, blockNamed(range), kind, place));
  // The steps share one session: C3 becomes a date, then a time, then a percentage, and the chart
  // asked for after each shows how it is judged. The title steps speak of id 2, the first chart
  // made.
  const steps: [answer: () => string, says: string | RegExp][] = [
    [() => make('A1:C4'), 'done'],
    [() => make('A1:C4', 'cone'), 'That is not a kind of chart this app makes.'],
    [() => make('A1:A1048576'), /whole rows or columns/],
    [() => make('A1:A4001'), /more than 4,000 rows/],
    [() => make('A2:A4'), 'Those cells hold no numbers to draw.'],
    [() => make('B2:C4', 'pie'), /^A pie is made here from labels/],
    [() => make('B2:C4', 'doughnut'), /^A ring is made here from labels/],
    [() => make('A1:B4', 'pie'), 'done'],
    [() => make('A1:C4', 'line', { x: -1, y: 0 }), 'That is not a place on the sheet.'],
    [() => said(session.type(0, cellNamed('C3'), '1/2/2024')), 'done'],
    [() => make('A1:C4'), /^C3 holds a date among the numbers\. Choose cells with dates in their first column or row/],
    [() => said(session.type(0, cellNamed('C3'), '12:30')), 'done'],
    [() => make('A1:C4'), 'C3 holds a time. A chart of times is not built yet.'],
    [() => said(session.type(0, cellNamed('C3'), '2%')), 'done'],
    [() => make('A1:C4'), 'done'],
    [() => said(session.thingWords(0, 2, 'one\ntwo')), "A chart's title is one line here."],
    [() => said(session.thingWords(0, 2, ' ')), /^A chart's title needs some words/],
    [() => said(session.thingWords(0, 2, 'x'.repeat(256))), /at most 255/],
    [() => said(session.thingWords(0, 2, 'By region')), 'done'],
    [() => said(session.thingWords(0, 2, 'By region')), 'Those are the words it has already.'],
    [() => said(session.thingFill(0, 2, null)), 'Colouring a chart is not built yet.'],
  ];
  for (const [answer, says] of steps) {
    // A string has to be the whole answer, while a pattern checks the telling part of a longer
    // sentence.
    if (typeof says === 'string') assert.equal(answer(), says);
    else assert.match(answer(), says);
  }
  // The repeated title and the refused colour came later but recorded nothing, so the title is
  // still the newest change.
  assert.equal(newest(session), 'Chart 1: its title changed');
  const info = session.thingInfo(0, 2);
  assert.deepEqual(info.ok && info.thing.words, 'By region');
});

test('a chart keeps the format of each number, and takes money where the workbook spells it out', context => {
  const session = opened(context);
  // Typing 2% stores 0.02 and gives the cell a percent format, so the costs are 3, 0.02 and 1 with
  // two different formats among them.
  session.type(0, cellNamed('C3'), '2%');
  assert.equal(said(session.makeChart(0, blockNamed('A1:C4'), 'column', AT)), 'done');
  const chart = session.rail?.parts().get('xl/charts/chart1.xml')?.text() ?? '';
  // Takes the cached numbers of the Costs series alone, by the reference that stands before them.
  const costs = /<c:f>A!\$C\$2:\$C\$4<\/c:f><c:numCache>(.*?)<\/c:numCache>/.exec(chart)?.[1];
  const point = (at: number, v: number, code = '') => `<c:pt idx="${at}"${code}><c:v>${v}</c:v></c:pt>`;
  const general = ' formatCode="General"';
  // The cache as a whole carries 0%, so the percentage needs no code of its own, and the two plain
  // numbers must each name General, or they would be shown as 300% and 100%.
  const points = point(0, 3, general) + point(1, 0.02) + point(2, 1, general);
  assert.equal(costs, `<c:formatCode>0%</c:formatCode><c:ptCount val="3"/>${points}`);

  const styles = (codes: string): string =>
    `<styleSheet>${codes}<fonts count="1"><font/></fonts><cellXfs count="2"><xf numFmtId="0"/><xf numFmtId="44"/></cellXfs></styleSheet>`;
  // Here the file itself gives a code to format 44, so the chart can copy that code. Without this
  // entry the number stands for a built-in money format, which the chart refuses.
  const spelled = '<numFmts count="1"><numFmt numFmtId="44" formatCode="&quot;kr&quot;\\ #,##0"/></numFmts>';
  const cases = [
    ['', "B3 is in one of Excel's own money formats. A chart of those is not built yet: a format of your own is."],
    [spelled, 'done'],
  ] as const;
  for (const [codes, says] of cases) {
    const parts = { 'xl/styles.xml': styles(codes) };
    const bytes = bytesOf({ A: SHEET.replace('r="B3"', 'r="B3" s="1"').replace('AFTER', '') }, { parts });
    const money = sessionOver(join(folderFor(context), 'Money.xlsx'), bytes);
    assert.equal(said(money.makeChart(0, blockNamed('A1:B4'), 'column', AT)), says);
  }
});

test("the file's own things are refused in sentences that are true of them", context => {
  const session = opened(context, DRAWN.after);
  const box = { x: 10, y: 10, w: 40, h: 40 };
  // These answers are worked out while the list is built, in its order, and not later in a loop.
  // The placing of thing 5 comes last and is the one that succeeds, so it is the newest change
  // below.
  const cases: [string, string][] = [
    [said(session.thingPlace(0, 8, box)), 'Button is kept in a way this app does not move yet.'],
    [said(session.thingRemove(0, 8)), 'Button is a control, a slicer or the like. Taking it away is not built yet.'],
    [said(session.thingWords(0, 9, 'x')), 'Changing the words of Arrow, which the file came with, is not built yet.'],
    [said(session.thingFill(0, 9, 'FF0000')), 'Colouring Arrow, which the file came with, is not built yet.'],
    [said(session.thingPlace(0, 5, box)), 'done'],
  ];
  for (const [answer, says] of cases) assert.equal(answer, says);
  assert.equal(newest(session), 'Picture 5 moved or sized');
  // The protection covers objects as well as cells, so nothing can be put on. The sentence ends
  // differently for a shape and for a chart, according to what was tried.
  const locked = opened(context, '<sheetProtection sheet="1" objects="1"/>');
  assert.match(
    said(locked.shape(0, cellNamed('A1'), 'rect')),
    /^This sheet is locked.*to change its pictures, shapes and charts\.$/,
  );
  assert.match(
    said(locked.makeChart(0, blockNamed('A1:C4'), 'column', AT)),
    /^This sheet is locked.*to make a chart on it\.$/,
  );
});

test('a picture of a few bytes that names billions of pixels is not drawn', context => {
  const session = opened(context);
  const huge = Buffer.from(pngBytes());
  // A PNG holds its width at byte 16 and its height at byte 20, both big-endian. Overwriting them
  // claims 60,000 by 50,000, or three billion pixels, while the file stays as small as before.
  huge.writeUInt32BE(60_000, 16);
  huge.writeUInt32BE(50_000, 20);
  session.picture(0, cellNamed('B2'), PNG);
  session.picture(0, cellNamed('C3'), { name: 'huge.png', data: huge.toString('base64') });
  const answers = [0, 1].map(n => pictureAt(session.prep, 0, n));
  // The ordinary picture must still be drawn, so the refusal concerns the one picture and not the
  // sheet.
  assert.ok(answers[0]?.ok);
  assert.match(said(answers[1]!), /^This picture is 60,000 by 50,000 pixels large, more than this app draws\./);
});

test('a sheet that goes takes the things put on it along, and brings them back', context => {
  const session = opened(context);
  // A second sheet has to exist first, since a workbook cannot lose its last one.
  assert.equal(said(session.addSheet(0)), 'done');
  session.picture(0, cellNamed('B2'), PNG);
  session.makeChart(0, blockNamed('A1:C4'), 'column', AT);
  // Copies the changed parts into plain text, so that a later state can be compared with it. A
  // part that was taken out keeps its name with null as its text.
  const partsNow = () => new Map([...session.rail!.parts()].map(([name, part]) => [name, part?.text() ?? null]));
  const before = partsNow();
  // Shows that there is a chart part to lose, so that the empty list after the deletion means
  // something.
  assert.ok([...before.keys()].some(name => /charts\/chart1\.xml$/.test(name)));
  assert.ok(session.deleteSheet(0).ok);
  assert.deepEqual(
    [...partsNow()].flatMap(([name, text]) => (/drawings|charts|media/.test(name) && text !== null ? [name] : [])),
    [],
  );
  assert.ok(session.undo(session.changes()[0]!.id).ok);
  assert.deepEqual(partsNow(), before);
});

test('each kind of change comes back after a stop, to the same bytes', async context => {
  const dir = folderFor(context);
  const path = join(dir, 'Work.xlsx');
  const session = sessionOver(path, bytesOf({ A: SHEET.replace('AFTER', '') }), { dpr: 1 });
  const system = { name: 'en-US', shortDate: 'M/d/yyyy', currency: '$' };
  const place = { dir, system, app: '1.0.0' };
  // The journal has to start before the first change, because what is put back later is replayed
  // from it.
  keepJournal(session, { ...place, dpr: 1 });
  session.picture(0, cellNamed('B2'), PNG);
  session.shape(0, cellNamed('C3'), 'ellipse');
  session.wordBox(0, cellNamed('D4'), 'Two\nlines');
  session.makeChart(0, blockNamed('A1:C4'), 'pie', AT);
  session.makeChart(0, blockNamed('A1:C4'), 'column', AT);
  session.thingPlace(0, 3, { x: 5, y: 5, w: 30, h: 20 });
  session.thingFill(0, 4, '00B050');
  session.thingWords(0, 6, 'Title');
  session.thingRemove(0, 5);
  // The newest change is the removal of the word box, id 5. Undoing and redoing it puts both kinds
  // of step in the journal too.
  session.undo(session.changes()[0]!.id);
  session.redo();
  const partsOf = ({ rail }: Session) => [...(rail?.parts() ?? [])].map(([name, part]) => [name, part?.text() ?? null]);
  const before = partsOf(session);
  assert.ok(before.length > 10);

  settle(dir, { stopped: true });
  const [work] = waiting(dir);
  let again: Session | null = null;
  // The session reaches the test through showSession, which keeps it in a variable outside and
  // answers with the view that the caller expects.
  await putBack(work?.id ?? '', {
    ...place,
    mayLeave: async () => true,
    showSession: shown => {
      again = shown;
      return viewOf({ books: new Map([[1, shown]]), locale: EN_US, codeFor: () => null }, 1);
    },
  });
  assert.ok(again);
  // The order of the parts is compared along with their text. New things carry a random id in
  // their markup, so this holds only if the replay takes the recorded values instead of drawing
  // new ones.
  assert.deepEqual(partsOf(again), before);
  const saved = (again as Session).save();
  assert.ok(saved.saved, String(saved.says));
  assert.ok(readFileSync(path).length > 0);
});

test('of very many things the places come first, and the rest of those asked for', context => {
  const drawing = DRAWN.parts['xl/drawings/drawing1.xml'];
  // Everything from the first anchor to the closing tag is cut out, so the new group and shapes
  // replace the drawing's own things within its head and end.
  const [before, after] = [drawing.indexOf('<xdr:twoCellAnchor'), drawing.indexOf('</xdr:wsDr>')];
  const picture = (at: number) =>
    `<xdr:pic><xdr:cNvPicPr/><xdr:blipFill><a:blip r:embed="rId1"/></xdr:blipFill><xdr:spPr><a:xfrm><a:off x="${at}" y="0"/><a:ext cx="5" cy="5"/></a:xfrm></xdr:spPr></xdr:pic>`;
  const group = `<xdr:grpSp><xdr:cNvPr id="2000" name="Two"/><xdr:grpSpPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="9" cy="9"/><a:chOff x="0" y="0"/><a:chExt cx="9" cy="9"/></a:xfrm></xdr:grpSpPr>${picture(0)}${picture(4)}</xdr:grpSp>`;
  const corners = (row: number) =>
    ['from', 'to']
      .map(
        (name, at) =>
          `<xdr:${name}><xdr:col>${at}</xdr:col><xdr:colOff>0</xdr:colOff><xdr:row>${row + at}</xdr:row><xdr:rowOff>0</xdr:rowOff></xdr:${name}>`,
      )
      .join('');
  const anchor = (row: number, held: string) =>
    `<xdr:twoCellAnchor>${corners(row)}${held}<xdr:clientData/></xdr:twoCellAnchor>`;
  // Shape n has id n + 2 and begins at row index n + 10, below the group at row 9, so a place in
  // the list can be worked out from its numbers.
  const shapes = Array.from({ length: 1000 }, (_, n) =>
    anchor(
      n + 10,
      `<xdr:sp><xdr:cNvPr id="${n + 2}" name="Box ${n}"/><xdr:spPr><a:prstGeom prst="rect"/></xdr:spPr></xdr:sp>`,
    ),
  );
  const parts = {
    ...DRAWN.parts,
    'xl/drawings/drawing1.xml': `${drawing.slice(0, before)}${anchor(9, group)}${shapes.join('')}${drawing.slice(after)}`,
  };
  const bytes = bytesOf({ A: SHEET.replace('AFTER', '<drawing r:id="rId7"/>') }, { parts });
  const session = sessionOver(join(folderFor(context), 'Many.xlsx'), bytes, { dpr: 1 });
  const shown = () => {
    const view = sheetView(session.prep, 0, 1);
    assert.ok(view.ok);
    return view;
  };

  const { things, drawing: was } = shown();
  assert.equal(things.length, 1001);
  // The group is at place 0, so place 5 is the shape with n = 4: id 6, named Box 4, at row index
  // 14.
  const corner = { col: 0, colOff: 0, row: 14, rowOff: 0 };
  const place = { from: corner, to: { ...corner, col: 1, row: 15 }, size: null };
  // A brief entry gives kind, id and place, with null for the name, so the sheet can be laid out
  // before the details are asked for.
  assert.deepEqual(things[5], { kind: 'object', id: 6, name: null, hidden: false, brief: true, ...place });
  // The numbers asked for are places in the list and not ids. Answers come back in the order
  // asked, with null for 5000, which lies past the end.
  const [box, none, both] = thingsAt(session.prep, 0, [5, 5000, 0]);
  assert.deepEqual([box?.name, box?.shape?.prst, box?.brief, box?.from], ['Box 4', 'rect', undefined, corner]);
  assert.equal(none, null);
  assert.equal(both?.group?.members.length, 2);
  // The things of a group are counted on after all others.
  const answers = [1, 1001, 2002, 3003].map(n => pictureAt(session.prep, 0, n).ok);
  // With 1,001 things and the group at place 0, its two pictures answer to 1001 and 2002, one full
  // count apart, and 3003 would be a third member that it lacks. Place 1 is a plain shape and has
  // no picture.
  assert.deepEqual(answers, [false, true, true, false]);

  // What cells look like is nothing to it; where they stand is.
  assert.equal(said(session.format(0, blockNamed('A1'), 'bold', true)), 'done');
  assert.equal(shown().drawing, was);
  assert.equal(said(session.shiftLines(0, 'row', 3, 1, true)), 'done');
  const now = shown();
  // The drawing's mark has to change when places do, or a screen comparing it would keep the old
  // ones.
  assert.notEqual(now.drawing, was);
  assert.equal(now.things[5]?.from?.row, 15);
  const job = session.printJob(0);
  // A printed page has no later moment to ask for details, so its things come complete.
  assert.ok(job.ok && job.view.things.every(({ brief }) => !brief));
});

test('the last thing goes also from a sheet that names its drawing among alternatives', context => {
  const first = sessionOver(join(folderFor(context), 'One.xlsx'), newWorkbook());
  assert.equal(said(first.shape(0, cellNamed('B6'), 'ellipse')), 'done');
  assert.ok(first.save().saved);
  const pkg = OpcPackage.open(new Uint8Array(readFileSync(first.path)));
  const part = 'xl/worksheets/sheet1.xml';
  // In a replacement string $& stands for the matched text, so the sheet's own drawing element
  // ends up unchanged inside the wrapper.
  const choice =
    '<mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006"><mc:Choice Requires="xr">$&</mc:Choice></mc:AlternateContent>';
  pkg.replace(part, encodePart(textOf(pkg.read(part)).replace(/<drawing [^>]*>/, choice)));
  const session = sessionOver(first.path, pkg.toBuffer());
  assert.equal(said(session.thingRemove(0, 2)), 'done');
  const saved = session.save();
  // Removing the last thing also concerns the element that names the drawing, here nested one
  // level deeper than usual, so the save is where a leftover would show. Its sentence becomes the
  // failure message.
  assert.ok(saved.saved, saved.says ?? '');
});

test('a picture that goes from one sheet stays on another, whatever its relationships are written in', context => {
  const first = sessionOver(join(folderFor(context), 'Two.xlsx'), newWorkbook());
  assert.equal(said(first.picture(0, cellNamed('B6'), PNG)), 'done');
  assert.ok(first.addSheet(0).ok);
  assert.equal(said(first.picture('n1', cellNamed('B6'), PNG)), 'done');
  const made = first.save();
  assert.ok(made.saved, made.says ?? '');
  const pkg = OpcPackage.open(new Uint8Array(readFileSync(first.path)));
  // The declaration is changed along with the bytes, since an XML part whose declared encoding
  // differs from its real one could not be read.
  for (const name of pkg.names().filter(one => one.startsWith('xl/drawings/_rels/')))
    pkg.replace(name, encodePart(declaring(textOf(pkg.read(name)), 'utf-16le'), 'utf-16le'));
  const session = sessionOver(first.path, pkg.toBuffer());
  // The id is searched for instead of assumed, and the test fails at the removal if none of the
  // three is found.
  const id = [1, 2, 3].find(one => session.thingInfo(0, one).ok)!;
  assert.equal(said(session.thingRemove(0, id)), 'done');
  const saved = session.save();
  assert.ok(saved.saved, saved.says ?? '');
  // One image part must remain, because the picture on the other sheet still needs it. Finding
  // that out means reading the UTF-16 relationships correctly.
  assert.equal(session.prep.book.pkg.names().filter(name => name.includes('/media/')).length, 1);
});
