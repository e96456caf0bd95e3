/** The Cell look window in the whole program: every look it sets, into the saved file and back. */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { pageBook } from '../../../test/pagewindow.ts';
import { startAtWork } from '../../../test/program.ts';
import { partText } from '../../xlsx/read/parts.ts';
import { readStyles } from '../../xlsx/read/styles.ts';
import { openWorkbook } from '../../xlsx/read/workbook.ts';

/**
 * One program serves the tests below, in order. The first three each leave the count of changes at
 * 0, and the last one counts on from there.
 */
const { hands, open, leave, program, documents } = await startAtWork();
const { run, until, press, pressCell, write, key, keys, shown } = hands;
const BOOK = pageBook({ Sheet1: { A1: 2.5, B2: 3, C3: ['=A1+B2', 5.5] }, Two: { A1: 1 } });
before(() => open('Looks.xlsx', BOOK));
after(leave);

const isShut = () => until(`document.getElementById('looks').hidden`);
const asked = () => run<number>('__calvora.changes.length');
const tab = (name: string) => press(`#looks-tabs [data-tab="${name}"]`);

/**
 * Rows and columns count from 1. It waits for the window, which opens only after the cell's look
 * has been fetched.
 */
async function openOn(row: number, col: number): Promise<void> {
  await pressCell(row, col);
  await key('1', { ctrl: true });
  await until(`!document.getElementById('looks').hidden`);
}

/** Gives a box its value as a choice of the mouse does. */
const give = (id: string, value: string | true) =>
  run(`(() => {
    const box = document.getElementById('looks-${id}');
    ${value === true ? 'box.checked = true' : `box.value = ${JSON.stringify(value)}`};
    box.dispatchEvent(new Event('change', { bubbles: true }));
  })()`);

/**
 * Asks the running program about its first sheet. Columns go from 1 to 8: row 2, column 5 is E2.
 */
const formatOf = (row: number, col: number) =>
  run<Record<string, unknown>>(
    `qor.cell(__calvora.book.bookId, 0, '${'ABCDEFGH'[col - 1]}${row}').then(c => c.format)`,
  );

test('it opens on its first tab, is walked with the arrow keys, and changes nothing unless something was changed', async () => {
  await openOn(1, 1);
  assert.equal(await run('document.activeElement.textContent'), 'Numbers');
  await keys('ArrowRight', 'ArrowRight');
  assert.equal(await run('document.activeElement.textContent'), 'Font');
  assert.equal(await run(`document.getElementById('looks-size').value`), '11');
  // Ticked and let go again.
  await press('#looks-bold');
  // The second press brings bold back to its start, so it was touched but is no change.
  await press('#looks-bold');
  await press('#looks-apply');
  await isShut();
  assert.equal(await asked(), 0);
});

test('a code is kept while it cannot be used, counts without its box being left, and shows again as the cell has it', async () => {
  await openOn(1, 1);
  await press('#looks-code');
  // The quote is left open, so the code cannot be used. Enter must bring up a message and leave
  // the text to be mended.
  await write('0.0"k');
  await keys('Enter');
  await until(`!document.getElementById('looks-said').hidden`);
  assert.equal(await run(`document.getElementById('looks-code').value`), '0.0"k');
  await press('#looks-code');
  await keys('End');
  // Typed at the end, this makes the code 0.0"kg". Apply follows with no key pressed to leave the
  // box.
  await write('g"');
  await press('#looks-apply');
  await isShut();
  await until(`__calvora.grid.drawnText().A1 === '2.5kg'`);
  await openOn(1, 1);
  assert.equal(await run(`document.getElementById('looks-code').value`), '0.0"kg"');
  await keys('Escape');
  // Undone, so that the next tests start from no changes again.
  await key('z', { ctrl: true });
  await until('__calvora.changes.length === 0');
});

test('more lines than go in at once are refused before any is put', async () => {
  await openOn(1, 1);
  await tab('lines');
  // One more than the 40 that go in together.
  await run(`for (let at = 0; at < 41; at++) document.querySelector('[data-which="top"]').click()`);
  await press('#looks-apply');
  assert.match((await shown('looks-said')) ?? '', /41 changes, and at most 40/);
  await press('#looks-cancel');
  assert.equal(await asked(), 0);
});

/**
 * Tab, end of the box's id, value given, property read back, value expected. Given and expected
 * differ where text becomes a number and in the indent, where 20 is held to 15.
 */
const LOOKS = [
  ['numbers', 'number', '10', 'numFmt', 10],
  ['numbers', 'code', '0.000" kg"', 'numFmtCode', '0.000" kg"'],
  ['placing', 'h', 'distributed', 'hAlign', 'distributed'],
  ['placing', 'v', 'center', 'vAlign', 'center'],
  ['placing', 'indent', '20', 'indent', 15],
  ['placing', 'shrink', true, 'shrink', true],
  ['placing', 'wrap', true, 'wrap', true],
  ['placing', 'turn', '135', 'rotation', 135],
  ['font', 'font', 'Arial', 'fontName', 'Arial'],
  ['font', 'size', '14', 'fontSize', 14],
  ['font', 'bold', true, 'bold', true],
  ['font', 'italic', true, 'italic', true],
  ['font', 'underline', true, 'underline', true],
  ['font', 'strike', true, 'strike', true],
  ['font', 'raise', 'superscript', 'vertAlign', 'superscript'],
  ['font', 'colours', 'C00000', 'color', 'C00000'],
  ['fill', 'fills', 'DDEBF7', 'fillHex', 'DDEBF7'],
] as const;

/**
 * The names as the saved file spells them, since they are compared with what is read from it.
 */
const STYLES =
  'thin medium thick double dotted dashed hair mediumDashed dashDot mediumDashDot dashDotDot mediumDashDotDot slantDashDot'.split(
    ' ',
  );

/** Apart from each other, in two columns. */
const placeOf = (at: number) => [2 * (at % 8) + 1, at < 8 ? 7 : 9] as const;

test('each of its looks and every kind of line is in the saved file when that is opened again', async () => {
  // Each look has a cell of its own, from E1 to E17, so none can cover another.
  for (const [at, [on, id, value]] of LOOKS.entries()) {
    await openOn(at + 1, 5);
    await tab(on);
    // Swatches are buttons and have to be pressed; the other boxes take a value.
    if (id === 'colours' || id === 'fills') await press(`#looks-${id} [data-hex="${value}"]`);
    else await give(id, value);
    await press('#looks-apply');
    await isShut();
    await until(`__calvora.changes.length === ${at + 1}`);
  }
  // Thirteen lines are lined up for G2 and then cancelled. The counts waited for below would not
  // fit if that had gone in as a change.
  await openOn(2, 7);
  await tab('lines');
  for (const style of STYLES) {
    await give('line-style', style);
    await press('[data-which="outline"]');
  }
  assert.equal(await shown('looks-lines-said'), `To be put: ${STYLES.map(() => 'outline').join(', ')}.`);
  await press('#looks-cancel');
  for (const [at, style] of STYLES.entries()) {
    // Style 0 goes to G1, 7 to G15, 8 to I1 and 12 to I9. The free row between them keeps one
    // cell's bottom line from being the next one's top edge.
    await openOn(...placeOf(at));
    await tab('lines');
    await give('line-style', style);
    await press('[data-which="bottom"]');
    await press('#looks-apply');
    await isShut();
    await until(`__calvora.changes.length === ${LOOKS.length + at + 1}`);
  }
  await key('s', { ctrl: true });
  await until('!__calvora.dirty');
  await key('o', { ctrl: true });
  // Read before the file is picked, so the wait below can tell the newly opened book from this
  // one.
  const book = await run('__calvora.book.bookId');
  await program.pick(join(documents, 'Looks.xlsx'));
  await until(`__calvora.book?.bookId !== ${book} && __calvora.sheetView`);
  for (const [at, [, id, , name, is]] of LOOKS.entries()) {
    assert.equal((await formatOf(at + 1, 5))[name], is, id);
  }
  const saved = openWorkbook(readFileSync(join(documents, 'Looks.xlsx')));
  assert.ok(saved.ok);
  const { xfs, borders } = readStyles(partText(saved.pkg, 'xl/styles.xml'));
  const sheet = partText(saved.pkg, 'xl/worksheets/sheet1.xml');
  const lines = STYLES.map((_, at) => {
    const [row, col] = placeOf(at);
    // The cell gives a style number, that gives a borderId, and that the border. Where a step
    // finds nothing the result is undefined, and the comparison at the end fails.
    const format = new RegExp(`<c r="${col === 7 ? 'G' : 'I'}${row}" s="(\\d+)"`).exec(sheet)?.[1];
    return borders[xfs[Number(format)]?.borderId ?? -1]?.bottom?.style;
  });
  assert.deepEqual(lines, STYLES);
});
