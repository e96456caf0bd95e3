/** The Note and Comment windows in the whole program: what can only be read, what stays after a refusal, a long conversation. */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { bookBytes, relsXml } from '../../../test/package.ts';
import { startAtWork } from '../../../test/program.ts';
import { partText } from '../../xlsx/read/parts.ts';
import { openWorkbook } from '../../xlsx/read/workbook.ts';
import { boxOf, shapeXml, VML_END, vmlHead } from '../../xlsx/tools/noteboxes.ts';
import { commentsPart } from '../../xlsx/tools/noteswritten.ts';

const SHEETML = 'application/vnd.openxmlformats-officedocument.spreadsheetml';
const RELATED = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
/**
 * What is given goes in after sheetData, where the drawing of the notes and the sheet's protection
 * have their place. The r prefix is declared for the r:id of the drawing.
 */
const sheet = (after: string) =>
  `<worksheet xmlns:r="${RELATED}"><sheetData><row r="1"><c r="A1"><v>1</v></c></row></sheetData>${after}</worksheet>`;

/**
 * Forty lines are more than the Note window's box shows at once, and their line breaks have to
 * come through unchanged.
 */
const LONG = Array.from({ length: 40 }, (_, at) => `Line ${at + 1}`).join('\n');
/**
 * Columns 48 wide and rows 15 high, both counted from 1: the left edge of column 2 is at 48 and
 * the top of row 2 at 15.
 */
const edges = { colLeft: (col: number) => (col - 1) * 48, rowTop: (row: number) => (row - 1) * 15 };
/** A name in bold that the others begin with, and a look of its own at the end. */
const NOTE = commentsPart(['Ada'], [{ ref: 'B2', authorId: 0, words: LONG }])
  .replace('<text><r>', '<text><r><t>Ada:</t></r><r>')
  .replace('</r></text>', '</r><r><rPr><i/></rPr><t>!</t></r></text>');

/**
 * The first sheet finds its note through two relations: rId1, named by legacyDrawing, leads to the
 * box, and the comments relation to the words. Talk is empty and Locked is protected, objects
 * included. Several tests open these bytes under new names, so each of those starts with no
 * changes.
 */
const BOOK = bookBytes({
  sheets: {
    Noted: sheet('<legacyDrawing r:id="rId1"/>'),
    Talk: sheet(''),
    Locked: sheet('<sheetProtection sheet="1" objects="1" scenarios="1"/>'),
  },
  parts: {
    '[Content_Types].xml': `<Types><Default Extension="xml" ContentType="application/xml"/><Default Extension="vml" ContentType="application/vnd.openxmlformats-officedocument.vmlDrawing"/><Override PartName="/xl/workbook.xml" ContentType="${SHEETML}.sheet.main+xml"/><Override PartName="/xl/comments1.xml" ContentType="${SHEETML}.comments+xml"/></Types>`,
    'xl/worksheets/_rels/sheet1.xml.rels': relsXml([
      ['rId1', 'vmlDrawing', '../drawings/vmlDrawing1.vml'],
      ['rId2', 'comments', '../comments1.xml'],
    ]),
    'xl/comments1.xml': NOTE,
    'xl/drawings/vmlDrawing1.vml': vmlHead([1]) + shapeXml(1025, 1, boxOf(edges, 2, 2, 1.5)!, 2, 2, false) + VML_END,
  },
});

const { hands, open, leave, program, documents } = await startAtWork();
after(leave);
const { run, until, press, pressCell, shown, write, key } = hands;

const value = (id: string) => run<string>(`document.getElementById('${id}').value`);

test('words in several looks can be read and copied, and their box shown, but not typed over', async () => {
  await open('Notes.xlsx', BOOK);
  await pressCell(2, 2);
  await key('F2', { shift: true });
  // The window may not have been built yet, hence the question mark. An element that is not
  // displayed has no client rects, so a length above 0 means the box can be seen.
  await until(`document.getElementById('noter-words')?.getClientRects().length`);
  assert.match((await shown('noter-said')) ?? '', /more looks than/);
  // The letter must go nowhere: the box keeps the focus, so that its words can be selected and
  // copied, but it is read-only.
  await write('x');
  assert.equal(await value('noter-words'), `Ada:${LONG}!`);
  assert.equal(await run('document.activeElement.id'), 'noter-words');
  await press('#noter-shown');
  await press('#noter-keep');
  await until('__calvora.changes.length === 1 && document.getElementById("noter").hidden');
  // The change speaks of the tick alone, as the words were sent back the way they were.
  assert.equal(await run('__calvora.changes[0].what'), 'Note shown all the time');
  await until(`document.querySelector('.g-note-box')?.textContent.startsWith('Ada:Line 1')`);
  const [x, y] = await hands.cellAt(2, 2);
  const { left, top } = await run<DOMRect>(`document.querySelector('.g-note-box').getBoundingClientRect().toJSON()`);
  // The box has to begin to the right of the point in B2, by less than 100 pixels, and lie within
  // 40 pixels of it in height.
  assert.ok(left > x && left < x + 100 && Math.abs(top - y) < 40, `${left}, ${top} beside ${x}, ${y}`);
});

test('a note copied with its cell keeps the looks of its words', async () => {
  await pressCell(2, 2);
  await key('c', { ctrl: true });
  // Row 4, column 3 is C4, which the saved part is searched for below.
  await pressCell(4, 3);
  await key('v', { ctrl: true });
  // The first change is the tick from the test before; this test goes on in the same workbook.
  await until('__calvora.changes.length === 2');
  await key('s', { ctrl: true });
  await until('!__calvora.dirty');
  // The file is read from disk once nothing is unsaved, so the looks are checked as they were
  // written and not as the page holds them.
  const saved = openWorkbook(readFileSync(join(documents, 'Notes.xlsx')));
  assert.ok(saved.ok);
  // The s flag lets the dot cross the line breaks in the words, and the lazy groups stop at the
  // first closing tag, so two notes do not run together.
  const texts = [...partText(saved.pkg, 'xl/comments1.xml').matchAll(/ref="(\w+)".*?<text>(.*?)<\/text>/gs)];
  assert.deepEqual(
    texts.map(([, ref]) => ref),
    ['B2', 'C4'],
  );
  // The markup of the runs is compared whole: a copy with the right words in a single look would
  // fail.
  assert.equal(texts[0]![2], texts[1]![2]);
});

test('what was typed stays after a refusal, and Close closes the window alone', async () => {
  // Sheets are counted from 0, so this is Locked.
  await press('#sheet-tabs [data-index="2"]');
  await until('__calvora.sheet === 2 && __calvora.sheetView && __calvora.grid.visible');
  await pressCell(1, 4);
  await key('F2', { shift: true });
  await until(`document.getElementById('noter-words')?.getClientRects().length`);
  await write('Check');
  await press('#noter-keep');
  await until('!document.getElementById("noter-said").hidden');
  // The refusal comes when the note is kept; the window opens on the locked sheet and takes
  // typing.
  assert.match((await shown('noter-said')) ?? '', /This sheet is locked/);
  assert.equal(await value('noter-words'), 'Check');
  await press('#noter-close');
  assert.equal(await run('document.getElementById("noter").hidden'), true);
  // The focus goes back to the grid, and the refused words do not hold the window open when Close
  // is pressed.
  assert.equal(await run('document.activeElement.id'), 'grid');
});

test('a long conversation opens at its newest reply', async () => {
  await press('#sheet-tabs [data-index="1"]');
  await until('__calvora.sheet === 1 && __calvora.sheetView && __calvora.grid.visible');
  await pressCell(2, 2);
  await key('F2', { ctrl: true, shift: true });
  await until(`document.getElementById('threader-words')?.getClientRects().length`);
  // The first round begins the conversation and the other twelve are replies, which makes 13 rows.
  for (let count = 1; count <= 13; count++) {
    await program.window.driver.type(`Comment ${count}`);
    await key('Enter', { ctrl: true });
    await until(`document.querySelectorAll('.cv-thread-row').length === ${count}`);
    // The next words are typed only after the box is empty; otherwise they would join the ones
    // just posted.
    await until(`document.getElementById('threader-words').value === ''`);
  }
  // The list has to overflow, or being at its end would prove nothing. Fewer than 2 pixels may be
  // left, which allows for fractions in the scroll position.
  const toEnd = `(() => {
    const { scrollTop, scrollHeight, clientHeight } = document.getElementById('threader-list');
    return scrollHeight > clientHeight && scrollHeight - clientHeight - scrollTop < 2;
  })()`;
  assert.equal(await run(toEnd), true);
  // Changing a comment puts its words into the box used for replies, and the button's label
  // changes with it.
  await press('.cv-thread-row:nth-child(2) [data-action="comment-change"]');
  assert.equal(await value('threader-words'), 'Comment 2');
  assert.equal(await shown('threader-post'), 'Keep the change');
  // Opened a second time the list has to go to its end too, not stay where it was last.
  await key('Escape');
  await key('F2', { ctrl: true, shift: true });
  await until(`document.querySelectorAll('.cv-thread-row').length === 13`);
  assert.equal(await run(toEnd), true);
});

test('a reply begun outlasts other changes, and goes in as its conversation is resolved', async () => {
  await write('Paid in June');
  // This goes on with the window the last test left open at 13 rows. Deleting the newest draws the
  // list again, and the reply in the box has to outlast that.
  await press('.cv-thread-row:nth-child(13) [data-action="comment-delete"]');
  await until(`document.querySelectorAll('.cv-thread-row').length === 12`);
  assert.equal(await value('threader-words'), 'Paid in June');
  // The box now takes the words of Comment 2, so the reply begun is set aside. The typing lands at
  // their end, giving "Comment 2Changed".
  await press('.cv-thread-row:nth-child(2) [data-action="comment-change"]');
  await write('Changed');
  // One press has to bring in both texts, the change and the waiting reply, before the
  // conversation is closed to them.
  await press('#threader-resolve');
  await until(`document.getElementById('threader-resolve').textContent === 'Open it again'`);
  const said = await run<string[]>(`[...document.querySelectorAll('.cv-thread-words')].map(one => one.textContent)`);
  // Twelve rows were left, so the reply becomes the thirteenth, at index 12.
  assert.deepEqual([said[1], said[12]], ['Comment 2Changed', 'Paid in June']);
  await key('Escape');
  await until(`document.getElementById('cellbar-extra').textContent.endsWith('resolved')`);
  // One Undo opens the conversation again and leaves the reply in: 13 rows are the first comment
  // and 12 replies.
  await key('z', { ctrl: true });
  await until(`document.getElementById('cellbar-extra').textContent.endsWith('(12 replies)')`);
});

test('a note shows beside its cell while the mouse rests there', async () => {
  await open('Pointed.xlsx', BOOK);
  // Another cell is chosen first, so that the note can appear through the mouse alone.
  await pressCell(5, 5);
  const [x, y] = await hands.cellAt(2, 2);
  const { driver } = program.window;
  await driver.mouse({ kind: 'move', x, y });
  await until(`!document.getElementById('cell-carries').hidden`);
  // The words keep their line break here, where the box on the sheet was compared without looking
  // at it.
  assert.match((await shown('cell-carries')) ?? '', /^Ada:Line 1\n/);
  const isBeside = `document.getElementById('cell-carries').getBoundingClientRect().left > ${x}`;
  assert.ok(await run(isBeside));
  // Sixty pixels further down the mouse has left the cell, and the note goes.
  await driver.mouse({ kind: 'move', x, y: y + 60 });
  await until(`document.getElementById('cell-carries').hidden`);
});

test('words written and not kept yet are part of the work that is asked about', async () => {
  const asks = async (): Promise<void> => {
    // The question is answered with Cancel, and its message shows that the workbook counted as
    // changed though nothing had been kept by hand.
    assert.equal((await program.answer('Cancel')).message, 'Save your changes to Pointed.xlsx?');
  };
  await pressCell(5, 5);
  await key('F2', { shift: true });
  await until(`document.getElementById('noter-words')?.getClientRects().length`);
  await write('Half a note');
  // The promise is not awaited here: it settles after the question is answered, and the answer
  // comes in the next step.
  const closing = program.window.close();
  await asks();
  assert.equal(await closing, false);
  // The words were put on before the question was asked, so they stay as a change although the
  // closing was cancelled.
  await until(`__calvora.changes.length === 1`);

  await pressCell(6, 5);
  await key('F2', { ctrl: true, shift: true });
  await until(`document.getElementById('threader-words')?.getClientRects().length`);
  await write('Half a comment');
  // Closing the workbook from the menu is a second way out, and it has to put the words on just as
  // closing the window does.
  program.window.send('qor:menu-action', { action: 'close-workbook' });
  await asks();
  await until('__calvora.changes.length === 2');
  assert.deepEqual(await run(`[...document.querySelectorAll('.cv-thread-words')].map(one => one.textContent)`), [
    'Half a comment',
  ]);
  await key('Escape');

  program.window.send('qor:menu-action', { action: 'wordbox-open' });
  await until(`document.getElementById('worder-words')?.getClientRects().length`);
  // The third window that holds words; the count goes from 2 to 3 with the cancelled closing.
  await write('Half a box');
  program.window.send('qor:menu-action', { action: 'close-workbook' });
  await asks();
  await until('__calvora.changes.length === 3');
});

test('Escape leaves a note its words and Undo takes it off; in other boxes of several lines they stand there again', async () => {
  await open('Left.xlsx', BOOK);
  await press('#sheet-tabs [data-index="1"]');
  await until('__calvora.sheet === 1 && __calvora.sheetView');
  // Opens a window from the menu at column 2 of the row and waits until its box has the focus, so
  // the typing cannot go to the grid.
  const begin = async (row: number, action: string, box: string) => {
    await pressCell(row, 2);
    program.window.send('qor:menu-action', { action });
    await until(`document.activeElement.id === '${box}'`);
  };
  await begin(3, 'note-open', 'noter-words');
  await write('Ask Ann');
  await key('Escape');
  await until(`__calvora.changes.length === 1 && document.getElementById('noter').hidden`);
  await key('z', { ctrl: true });
  await until('__calvora.changes.length === 0');
  await begin(3, 'note-open', 'noter-words');
  // The box is empty after Undo: words that were put on and taken off do not come back as
  // unfinished ones.
  assert.equal(await value('noter-words'), '');
  await key('Escape');

  // In these four, Escape puts nothing on the sheet. What was typed is held and stands in the box
  // at the next opening.
  for (const [action, box] of [
    ['comment-open', 'threader-words'],
    ['wordbox-open', 'worder-words'],
    ['details-open', 'details-comments'],
    ['cases-open', 'cases-note'],
  ] as const) {
    // Waits for the box to be seen and not for the focus, as a window may open with the focus
    // elsewhere; the details start at their title.
    const words = async (row: number) => {
      await pressCell(row, 2);
      program.window.send('qor:menu-action', { action });
      await until(`document.getElementById('${box}')?.getClientRects().length`);
      return value(box);
    };
    const before = await words(3);
    await run(`document.getElementById('${box}').focus()`);
    await write('Half');
    await key('Escape');
    // The typing was added after what the box held, so the text from before is still expected in
    // front.
    assert.equal(await words(3), `${before}Half`, action);
    await key('Escape');
    // The rest is about comments, whose unfinished words belong to one cell.
    if (action !== 'comment-open') continue;
    assert.equal(await words(4), '', 'another cell');
    await key('Escape');
    // Back at row 3 the unfinished "Half" is in the box again, and Ctrl+Enter posts that.
    await words(3);
    await key('Enter', { ctrl: true });
    await until(`document.querySelectorAll('.cv-thread-row').length === 1`);
    await key('Escape');
    // Posting ends the unfinished text; left in place, it would be offered a second time as a
    // reply.
    assert.equal(await words(3), '', 'what was posted');
    await key('Escape');
  }

  // What cannot go on is said once, and holds nobody in the window.
  await press('#sheet-tabs [data-index="2"]');
  await until('__calvora.sheet === 2 && __calvora.sheetView');
  await begin(3, 'note-open', 'noter-words');
  await write('Check');
  // The first Escape tries to put the note on and is refused by the locked sheet. The second finds
  // the same words and closes the window.
  await key('Escape');
  await until('!document.getElementById("noter-said").hidden');
  await key('Escape');
  await until('document.getElementById("noter").hidden');
});

test('words being written in a window are there again in it, at their cell, when the page broke down', async () => {
  await open('Written.xlsx', BOOK);
  await press('#sheet-tabs [data-index="1"]');
  await until('__calvora.sheet === 1 && __calvora.sheetView');
  // Rows 3, 5 and 7 keep the three apart, so the cell found after the breakdown tells which one
  // came back.
  for (const [action, box, row] of [
    ['note-open', 'noter-words', 3],
    ['comment-open', 'threader-words', 5],
    ['wordbox-open', 'worder-words', 7],
  ] as const) {
    await pressCell(row, 2);
    program.window.send('qor:menu-action', { action });
    await until(`document.activeElement.id === '${box}'`);
    await write('Half');
    // Told by then.
    await run('new Promise(resolve => setTimeout(resolve, 1500))');
    // The listener is set before the page is broken; set afterwards, it could miss the event and
    // wait for good.
    const back = new Promise<void>(resolve => program.window.on('reloaded', resolve));
    await program.window.driver.breakPage();
    await back;
    // The focus alone is not enough, since the window opens before the words are written into it.
    await until(`document.activeElement.id === '${box}' && document.activeElement.value !== ''`);
    assert.deepEqual(await run(`[document.activeElement.value, __calvora.sheet, __calvora.range.name]`), [
      'Half',
      1,
      `B${row}`,
    ]);
    // The rest of a text that was begun before goes nowhere.
    await hands.readRefusal();
    // Typing goes on at the end of the restored words, as if there had been no break.
    await write(' of it');
    assert.equal(await value(box), 'Half of it');
    await key('Enter', { ctrl: true });
    // Each round adds one change: row 3 gives (3 - 1) / 2 = 1, row 5 gives 2 and row 7 gives 3. A
    // text restored and put on twice would raise the count.
    await until(`__calvora.changes.length === ${(row - 1) / 2}`);
    await key('Escape');
  }
});
