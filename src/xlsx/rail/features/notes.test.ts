import assert from 'node:assert/strict';
import test from 'node:test';
import { savedBook, takenBack } from '../../../../test/changedbook.ts';
import { relsXml } from '../../../../test/package.ts';
import { madeRail, said, typeInto } from '../../../../test/rail.ts';
import { corpusTest } from '../../../../test/shared.ts';
import { notesOf } from '../../read/drawings.ts';
import { openWorkbook, RELS_NS } from '../../read/workbook.ts';
import { boxOf } from '../../tools/noteboxes.ts';
import { openRail, type Rail } from '../index.ts';
import type { SheetKey } from '../types/entries.ts';

const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const SHEET = `<worksheet xmlns="${MAIN}" xmlns:r="${RELS_NS}"><dimension ref="A1"/><sheetData><row r="1"><c r="A1"><v>1</v></c></row></sheetData></worksheet>`;
const options = { dpr: 1.5 };

const EDGES = { colLeft: (col: number) => (col - 1) * 48, rowTop: (row: number) => (row - 1) * 15 };

const putOn = (rail: Rail, sheet: SheetKey, row: number, col: number, words: string, author = 'Ada') => {
  const box = boxOf(EDGES, row, col, 1.5);
  return said(rail.setNote(sheet, row, col, { words, author, shown: false, box }));
};

const changed = (rail: Rail) => [...rail.parts()].flatMap(([name, part]) => (part ? [name] : [`${name} went`])).sort();
const textOf = (rail: Rail, part: string) => rail.parts().get(part)?.text() ?? '';
const idsIn = (text: string) => [...text.matchAll(/id="_x0000_s(\d+)"/g)].map(([, id]) => Number(id));

test('the first note makes every part, and the last takes them with it', () => {
  const rail = madeRail({ A: SHEET, B: SHEET }, { options });
  putOn(rail, 0, 2, 3, 'One');
  assert.deepEqual(changed(rail), [
    '[Content_Types].xml',
    'xl/comments1.xml',
    'xl/drawings/vmlDrawing1.vml',
    'xl/worksheets/_rels/sheet1.xml.rels',
    'xl/worksheets/sheet1.xml',
  ]);
  assert.match(
    textOf(rail, 'xl/worksheets/sheet1.xml'),
    /<dimension ref="A1:C2"\/>.*<\/sheetData><legacyDrawing r:id="rId1"\/>/,
  );
  assert.match(
    textOf(rail, 'xl/worksheets/_rels/sheet1.xml.rels'),
    /rId2" Type="[^"]*\/comments" Target="\.\.\/comments1\.xml"\/><[^>]*rId1" Type="[^"]*\/vmlDrawing"/,
  );
  // A number that went with its note is not given again, and a second sheet takes a block of its own.
  putOn(rail, 0, 5, 1, 'Two');
  rail.setNote(0, 2, 3, null);
  putOn(rail, 0, 6, 1, 'Three');
  putOn(rail, 1, 1, 1, 'Four');
  assert.deepEqual(idsIn(textOf(rail, 'xl/drawings/vmlDrawing1.vml')), [1026, 1027]);
  assert.deepEqual(idsIn(textOf(rail, 'xl/drawings/vmlDrawing2.vml')), [2049]);
  for (const { sheet, ref } of [
    { sheet: 0, ref: [5, 1] },
    { sheet: 0, ref: [6, 1] },
    { sheet: 1, ref: [1, 1] },
  ]) {
    rail.setNote(sheet, ref[0]!, ref[1]!, null);
  }
  assert.deepEqual(changed(rail), []);
  assert.equal(said(rail.setNote(0, 40, 1, null)), 'nothing');
});

test('parts of notes are numbered by their sheets, whichever of these was changed first', () => {
  const written = (...sheets: readonly number[]): readonly (readonly string[])[] => {
    const rail = madeRail({ A: SHEET, B: SHEET }, { options });
    for (const sheet of sheets) typeInto(rail, 'D4', '5', sheet);
    for (const sheet of [0, 1]) putOn(rail, sheet, 1, 1, `On ${sheet}`);
    return [1, 2].map(number => textOf(rail, `xl/comments${number}.xml`).match(/On \d/g) ?? []);
  };
  assert.deepEqual(
    [written(0, 1), written(1, 0)],
    [
      [['On 0'], ['On 1']],
      [['On 0'], ['On 1']],
    ],
  );
});

test('more boxes than a block has numbers go on in another', () => {
  const rail = madeRail({ A: SHEET, B: SHEET }, { options });
  for (let row = 1; row <= 1024; row++) putOn(rail, 0, row, 1, 'x');
  putOn(rail, 1, 1, 1, 'x');
  const drawing = textOf(rail, 'xl/drawings/vmlDrawing1.vml');
  assert.match(drawing, /data="1,2"/);
  assert.deepEqual(idsIn(drawing).slice(-2), [2047, 2049]);
  assert.deepEqual(idsIn(textOf(rail, 'xl/drawings/vmlDrawing2.vml')), [3073]);
});

test('a copy of a sheet has its notes, in boxes of its own', () => {
  const rail = madeRail({ A: SHEET, B: SHEET }, { options });
  putOn(rail, 0, 2, 3, 'One');
  putOn(rail, 1, 1, 1, 'Two');
  const copy = rail.copySheet(0, null);
  assert.ok(copy.ok);
  assert.deepEqual(
    rail.notesNow(copy.key).map(({ ref, words }) => [ref, words]),
    [['C2', 'One']],
  );
  const drawings = [...rail.parts()].filter(([part]) => part.endsWith('.vml'));
  const ids = drawings.flatMap(([, part]) => idsIn(part?.text() ?? ''));
  assert.equal(new Set(ids).size, 3);
  takenBack(rail, changes => changes[0]!);
});

test('what keeps notes from a sheet is said in one sentence', () => {
  const legacy = SHEET.replace('</worksheet>', '<legacyDrawing r:id="rId9"/></worksheet>');
  const cases: [sheet: string, made: { dpr?: number; boxScale?: number }, why: RegExp | null][] = [
    [SHEET, options, null],
    [SHEET, { dpr: 1.25 }, /at 125% that has not been measured/],
    [SHEET, { dpr: 1.25, boxScale: 1.5 }, null],
    [SHEET.replace(/ xmlns:r="[^"]*"/, ''), options, null],
    [SHEET.replace('<worksheet', '<worksheet xmlns:s="http://purl.oclc.org/ooxml/x"'), options, /"Strict Open XML"/],
    [legacy, options, /names a drawing for its notes that is not in the file/],
  ];
  for (const [sheet, made, why] of cases) {
    const problem = madeRail({ A: sheet }, { options: made }).notesProblem(0);
    if (why === null) assert.equal(problem, null);
    else assert.match(problem ?? '', why);
  }
});

test('notes go with their rows, also out of the sheet, and come back with them', () => {
  const rail = madeRail({ A: SHEET }, { options });
  putOn(rail, 0, 3, 1, 'One');
  assert.equal(said(rail.shiftLines(0, { axis: 'row', at: 2, count: 2, insert: true })), 'done');
  assert.equal(rail.notesNow(0)[0]!.ref, 'A5');
  assert.equal(said(rail.shiftLines(0, { axis: 'row', at: 5, count: 1, insert: false })), 'done');
  assert.deepEqual(rail.notesNow(0), []);
  assert.deepEqual(changed(rail), []);
  takenBack(rail, changes => changes[0]!);
});

test('a note of the file is in the way of a sort where rows have put it', () => {
  const row = (r: number): string => `<row r="${r}"><c r="A${r}"><v>${9 - r}</v></c></row>`;
  const rail = madeRail(
    { A: `<worksheet><sheetData>${[1, 2, 3, 4].map(row).join('')}</sheetData></worksheet>` },
    {
      parts: {
        'xl/worksheets/_rels/sheet1.xml.rels': relsXml([['n', 'comments', '../comments1.xml']]),
        'xl/comments1.xml': '<comments><commentList><comment ref="A4"/></commentList></comments>',
      },
    },
  );
  rail.shiftLines(0, { axis: 'row', at: 4, count: 2, insert: true });
  const sorted = (bottom: number) =>
    rail.sort(0, { top: 1, left: 1, bottom, right: 1 }, { keys: [{ at: 1, descending: false }] });
  assert.match(said(sorted(6)), /^A6 has a note/);
  assert.equal(said(sorted(4)), 'done');
});

corpusTest('notes of real workbooks are changed, shown and taken away, and come back', files => {
  for (const file of files.filter(({ name }) => /^(?:063|067|290)\./.test(name))) {
    const bytes = file.read();
    const book = openWorkbook(bytes);
    assert.ok(book.ok);
    const rail = openRail(book, options);
    const sheet = book.sheets.find(one => rail.notesNow(one.index).length > 0)!;
    const key = sheet.index;
    const before = rail.notesNow(key);
    assert.equal(rail.notesProblem(key), null);
    const { row, col, words, author } = before[0]!;
    putOn(rail, key, 400, 2, ' New & <old>\n_x0041_', 'A & B');
    rail.setNote(key, row, col, { words, author, shown: true, box: null });
    if (before[1]) rail.setNote(key, before[1].row, before[1].col, null);
    const saved = savedBook(rail, bytes, file.name);
    const notes = notesOf(saved.pkg, sheet.part!);
    assert.equal(notes.length, before.length + (before[1] ? 0 : 1));
    assert.equal(notes.find(note => note.ref === 'B400')?.text, ' New & <old>\n_x0041_');

    // A row goes with the note on it, and with one that was taken away before.
    for (const at of new Set(before[1] ? [before[1].row, before.at(-1)!.row] : [])) {
      const left = rail.notesNow(key).filter(note => note.row !== at).length;
      assert.equal(said(rail.shiftLines(key, { axis: 'row', at, count: 1, insert: false })), 'done');
      assert.equal(notesOf(savedBook(rail, bytes, file.name).pkg, sheet.part!).length, left);
    }
    for (const note of rail.notesNow(key)) rail.setNote(key, note.row, note.col, null);
    const empty = savedBook(rail, bytes, file.name);
    assert.ok(!empty.pkg.names().some(name => /comments\d|vmlDrawing/.test(name)), file.name);
    // Nothing of them keeps the sheet.
    if (rail.sheetsNow().length > 1 && said(rail.deleteSheet(key)) === 'done') {
      assert.ok(!savedBook(rail, bytes, file.name).pkg.has('xl/comments1.xml'));
    } else assert.doesNotMatch(said(rail.deleteSheet(key)), /has a note/);
    takenBack(rail, changes => changes[0]!);
  }
});
