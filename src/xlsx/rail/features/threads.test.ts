import assert from 'node:assert/strict';
import test from 'node:test';
import { savedBook, takenBack } from '../../../../test/changedbook.ts';
import { madeRail, said } from '../../../../test/rail.ts';
import { corpusTest } from '../../../../test/shared.ts';
import { notesOf, threadsOf } from '../../read/drawings.ts';
import { openWorkbook, RELS_NS, textOf } from '../../read/workbook.ts';
import { buildFile } from '../../save/build.ts';
import { boxOf } from '../../tools/noteboxes.ts';
import { shapesIn } from '../../tools/notes.ts';
import { openRail, type Rail } from '../index.ts';
import type { SheetKey } from '../types/entries.ts';

const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const SHEET = `<worksheet xmlns="${MAIN}" xmlns:r="${RELS_NS}"><sheetData/></worksheet>`;
const options = { dpr: 1.5 };
const EDGES = { colLeft: (col: number) => (col - 1) * 48, rowTop: (row: number) => (row - 1) * 15 };

const ADA = {
  displayName: 'Ada & Co',
  id: '{AAAAAAAA-0000-4000-8000-00000000000A}',
  userId: 'Ada & Co',
  providerId: 'None',
};
const idOf = (n: number): string => `{00000000-0000-4000-8000-${String(n).padStart(12, '0')}}`;

const comment = (n: number, words: string) => ({ id: idOf(n), dT: '2026-03-05T14:07:09.98', personId: ADA.id, words });

const begin = (rail: Rail, sheet: SheetKey, row: number, col: number, n: number, words: string) =>
  rail.setThread(
    sheet,
    row,
    col,
    { ...comment(n, words), done: false, replies: [], box: boxOf(EDGES, row, col, 1.5) },
    ADA,
  );

/** The conversation at a cell again, changed. */
function change(rail: Rail, sheet: SheetKey, ref: string, with_: Partial<{ done: boolean; replies: number }>): void {
  const now = rail.threadsNow(sheet).find(thread => thread.ref === ref)!;
  const more = Array.from({ length: with_.replies ?? 0 }, (_, at) => comment(900 + at, `Reply ${at}`));
  const { row, col, id, dT, personId, words, replies } = now;
  const done = with_.done ?? now.done;
  rail.setThread(sheet, row, col, { id, dT, personId, words, done, replies: [...replies, ...more] }, ADA);
}

const changed = (rail: Rail) => [...rail.parts()].flatMap(([name, part]) => (part ? [name] : [`${name} went`])).sort();

test('the first conversation makes every part, and the last leaves only the people', () => {
  const rail = madeRail({ A: SHEET }, { options });
  begin(rail, 0, 2, 2, 1, 'Hello');
  change(rail, 0, 'B2', { replies: 2 });
  assert.deepEqual(changed(rail), [
    '[Content_Types].xml',
    'xl/_rels/workbook.xml.rels',
    'xl/comments1.xml',
    'xl/drawings/vmlDrawing1.vml',
    'xl/persons/person.xml',
    'xl/threadedComments/threadedComment1.xml',
    'xl/worksheets/_rels/sheet1.xml.rels',
    'xl/worksheets/sheet1.xml',
  ]);
  const text = (part: string) => rail.parts().get(part)?.text() ?? '';
  assert.match(text('xl/worksheets/_rels/sheet1.xml.rels'), /rId3".*threadedComment1.*rId2".*comments1.*rId1".*vml/);
  assert.match(text('xl/persons/person.xml'), /displayName="Ada &amp; Co"/);
  assert.equal(said(rail.shiftLines(0, { axis: 'row', at: 1, count: 1, insert: true })), 'done');
  assert.match(text('xl/threadedComments/threadedComment1.xml'), /^(?:(?!ref=).)*(?:ref="B3"(?:(?!ref=).)*){3}$/s);
  assert.match(text('xl/drawings/vmlDrawing1.vml'), /<x:Row>2</);
  assert.equal(said(rail.shiftLines(0, { axis: 'row', at: 3, count: 1, insert: false })), 'done');
  assert.deepEqual(changed(rail), []);
  takenBack(rail, changes => changes[0]!);
});

corpusTest('conversations of real workbooks are replied to, resolved and taken away, and come back', files => {
  for (const file of files.filter(({ name }) => /^14[48]\./.test(name))) {
    const bytes = file.read();
    const book = openWorkbook(bytes);
    assert.ok(book.ok);
    const rail = openRail(book, options);
    const sheets = book.sheets.filter(one => rail.threadsNow(one.index).length > 0);
    const { index: key, part } = sheets[0]!;
    const [first, second] = rail.threadsNow(key);
    assert.equal(rail.threadsProblem(key), null);
    begin(rail, key, 300, 2, 1, 'New & <old>\n_x0041_');
    change(rail, key, first!.ref, { replies: 1, done: true });
    if (second) rail.setThread(key, second.row, second.col, null, null);
    const saved = savedBook(rail, bytes, file.name);
    const threads = threadsOf(saved.pkg, part!);
    assert.deepEqual(
      [threads.find(one => one.ref === first!.ref)?.done, threads.find(one => one.ref === 'B300')?.words],
      [true, 'New & <old>\n_x0041_'],
    );

    // Rows above take every conversation along, and one goes with its own row.
    const rows = (at: number, insert: boolean) => said(rail.shiftLines(key, { axis: 'row', at, count: 1, insert }));
    const refs = rail.threadsNow(key).map(({ row }) => row);
    const free = rows(1, true);
    if (free === 'done') {
      assert.deepEqual(
        rail.threadsNow(key).map(({ row }) => row),
        refs.map(row => row + 1),
      );
      assert.equal(rows(first!.row + 1, false), 'done');
      const left = threadsOf(savedBook(rail, bytes, file.name).pkg, part!);
      assert.equal(left.length, refs.filter(row => row !== first!.row).length);
    } else assert.match(free, /uses OFFSET|embedded object/, file.name);

    for (const sheet of sheets) {
      for (const { row, col } of rail.threadsNow(sheet.index)) rail.setThread(sheet.index, row, col, null, null);
    }
    const empty = savedBook(rail, bytes, file.name);
    assert.ok(!empty.pkg.names().some(name => /comments\d|threadedComment/.test(name)), file.name);
    // What else a drawing holds, an embedded document say, stays.
    for (const name of book.pkg.names().filter(one => one.endsWith('.vml'))) {
      const others = shapesIn(textOf(book.pkg.read(name))).some(shape => shape.note === null);
      assert.equal(empty.pkg.has(name), others, `${file.name} ${name}`);
    }
    takenBack(rail, changes => changes[0]!);
  }
});

corpusTest('notes and conversations stand on one sheet, whichever came first', files => {
  const note = (rail: Rail, key: SheetKey, row: number, words: string | null) =>
    rail.setNote(
      key,
      row,
      2,
      words === null ? null : { words, author: 'Ada', shown: false, box: boxOf(EDGES, row, 2, 1.5) },
    );
  // One workbook has conversations, the other notes.
  for (const file of files.filter(({ name }) => /^(?:148|063)\./.test(name))) {
    const bytes = file.read();
    const book = openWorkbook(bytes);
    assert.ok(book.ok);
    const rail = openRail(book, options);
    const key = book.sheets.find(
      ({ index }) => rail.threadsNow(index).length + rail.notesNow(index).length > 0 && !rail.notesProblem(index),
    )!.index;
    const { part } = rail.sheetInfo(key)!;
    const [notes, threads] = [rail.notesNow(key).length, rail.threadsNow(key).length];
    assert.deepEqual([rail.notesProblem(key), rail.threadsProblem(key)], [null, null], file.name);
    note(rail, key, 401, 'A note');
    begin(rail, key, 400, 2, 1, 'Hello');
    note(rail, key, 402, 'Another');
    const saved = savedBook(rail, bytes, file.name);
    const text = textOf(saved.pkg.read([...rail.parts().keys()].find(name => /^xl\/comments/.test(name))!));
    assert.match(text, /ref="B400"(?:(?!ref=).)*ref="B401"(?:(?!ref=).)*ref="B402"/s);

    // A cell has one or the other, also once something is taken back.
    assert.match(rail.otherOn(key, 'B400', 'note') ?? '', /^B400 has a comment, and a cell has either/);
    assert.match(rail.otherOn(key, 'B401', 'comment') ?? '', /^B401 has a note, and a cell has either/);
    const gone = note(rail, key, 401, null);
    begin(rail, key, 401, 2, 2, 'In its place');
    savedBook(rail, bytes, file.name);
    assert.ok(gone.ok && gone.entry);
    assert.match(rail.undoOrWhy(gone.entry.id) ?? '', /^B401 has a comment.*, then take this back\.$/);

    // Opened again, each goes without the other.
    const buffer = buildFile(bytes, rail.parts());
    const opened = openWorkbook(buffer);
    assert.ok(opened.ok);
    const again = openRail(opened, options);
    for (const { row, col } of again.notesNow(key)) again.setNote(key, row, col, null);
    const talked = savedBook(again, buffer, file.name);
    assert.deepEqual([notesOf(talked.pkg, part!).length, threadsOf(talked.pkg, part!).length], [0, threads + 2]);
    again.undoAll();
    for (const { row, col } of again.threadsNow(key)) again.setThread(key, row, col, null, null);
    const noted = savedBook(again, buffer, file.name);
    assert.deepEqual([notesOf(noted.pkg, part!).length, threadsOf(noted.pkg, part!).length], [notes + 1, 0]);
    takenBack(again, changes => changes[0]!);
    takenBack(rail, changes => changes[0]!);
  }
});
