/** The windows of the workbook's names and details in the whole program, with real keys. */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { sheetXml } from '../../../test/book.ts';
import { bookBytes } from '../../../test/package.ts';
import { startAtWork } from '../../../test/program.ts';

/**
 * The description holds a line break written as a character reference, and the created stamp
 * cannot be read as a date. The last test looks at both.
 */
const CORE =
  '<cp:coreProperties xmlns:cp="http://schemas.openxmlformats.org/package/2006/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/" xmlns:dcterms="http://purl.org/dc/terms/"><dc:title>Old</dc:title><dc:description>one&#10;two</dc:description><dcterms:created>no date</dcterms:created></cp:coreProperties>';
/**
 * A sheet name with a space has to be quoted in a reference. Rate stands for the number 2, not for
 * cells, and carries a note.
 */
const BOOK = bookBytes({
  sheets: { 'My costs': sheetXml({ A1: 'Rent', B1: 900, B2: 310 }), Two: sheetXml({ A1: 1 }) },
  names: '<definedNames><definedName name="Rate" comment="a note">2</definedName></definedNames>',
  parts: { 'docProps/core.xml': CORE, 'docProps/app.xml': '<Properties><Company/></Properties>' },
});

const { hands, open, leave } = await startAtWork();
const { run, until, key, keys, write, shown, pressCell, dragCells, press } = hands;
// The tests below share this one workbook and run in order; each takes back what it changed or
// leaves the counts the next one starts from.
before(() => open('Book.xlsx', BOOK));
after(leave);

const value = (id: string) => run<string>(`document.getElementById('${id}').value`);
const focused = () => run<string>('document.activeElement.id');
/**
 * Windows stay in the page and are hidden, so being open means that hidden is off.
 */
const isOpen = (id: string) => until(`!document.getElementById('${id}').hidden`);
const said = (words: string) =>
  until(`document.getElementById('names-said').textContent.includes(${JSON.stringify(words)})`);

test('a name is made for the chosen cells, works in the next formula, and Ctrl+Z takes it back', async () => {
  // Cells are given as row, then column: from row 1, column 2 to row 2, column 2 is B1:B2.
  await dragCells([1, 2], [2, 2]);
  await key('F3', { ctrl: true });
  await isOpen('names');
  assert.deepEqual([await focused(), await value('names-text')], ['names-name', "='My costs'!$B$1:$B$2"]);
  // It differs from the existing Rate by its case alone, and that is enough to be refused.
  await write('rate');
  await keys('Enter');
  await said('There is a name Rate for the whole workbook already');
  assert.equal(await value('names-name'), 'rate', 'what was typed stays');
  await hands.readRefusal();
  // The refused word is still in the box; selected, it is replaced by the typing and not added to.
  await run(`document.getElementById('names-name').select()`);
  await write('Costs');
  await keys('Enter');
  await said('Costs kept.');
  // The three parts of a row, name, text and scope, follow each other with nothing between them in
  // textContent.
  assert.equal(
    await run(`document.querySelector('#names-list [aria-selected="true"]').textContent`),
    "Costs='My costs'!$B$1:$B$2Workbook",
  );
  assert.equal(await shown('names-keep'), 'Keep the change');

  // The list is walked with the arrow keys, and each name it comes to is in the boxes.
  await run(`document.querySelector('#names-list [aria-selected="true"]').focus()`);
  // Costs stands before Rate in the list, so one step down reaches Rate.
  await keys('ArrowDown');
  assert.deepEqual([await value('names-name'), await value('names-note')], ['Rate', 'a note']);
  await keys('Escape');
  await until(`document.getElementById('grid').contains(document.activeElement)`);
  // Walking the names does not move the choice in the grid.
  assert.equal(await run('__calvora.range.name'), 'B1:B2');

  await pressCell(4, 2);
  await until('__calvora.check');
  await write('=SUM(Costs)*Rate');
  await keys('Enter');
  // One change is the name, the other the formula, so Ctrl+Z is pressed twice below.
  await until('__calvora.changes.length === 2');
  // SUM(Costs) is 900 + 310 = 1210, and times Rate, which is 2, that gives 2420.
  assert.equal(await run(`qor.cell(__calvora.book.bookId, 0, 'B4').then(({ shown }) => shown)`), '2420');
  await key('z', { ctrl: true });
  await key('z', { ctrl: true });
  await until('__calvora.changes.length === 0');
});

test('a new name typed into the Name Box is given to the chosen cells, and found there from then on', async () => {
  const go = async (words: string) => {
    await press('#cellbar-ref');
    await write(words);
    await keys('Enter');
  };
  await dragCells([1, 1], [1, 2]);
  await go('First_row');
  await until(`document.getElementById('edit-note-text').textContent === 'First_row is the name of A1:B1 now.'`);
  // The choice is moved to C6 first, so that arriving at A1:B1 proves the name was found. It is
  // typed in lower case to show that case does not matter.
  await pressCell(6, 3);
  await go('first_row');
  await until(`__calvora.range.name === 'A1:B1'`);
  // With its space this is neither a cell nor a possible name, so it is refused and makes no
  // change. One Ctrl+Z is then enough to undo First_row.
  await go('two words');
  await until(`document.getElementById('edit-note-text').textContent.includes('called "two words"')`);
  await keys('Escape');
  await key('z', { ctrl: true });
  await until('__calvora.changes.length === 0');
});

test('only the details that were changed are sent', async () => {
  await press('#tab-save');
  await press('[data-action="details-open"]');
  await isOpen('details');
  assert.equal(await focused(), 'details-title');
  assert.equal(await value('details-comments'), 'one\ntwo');
  // The stamp "no date" from the file leaves the line empty; it is not shown as it stands and does
  // not stop the window from opening.
  assert.equal(await run(`document.getElementById('details-stamps').textContent`), '', 'a stamp that is no date');
  // Enter with nothing altered closes the window and adds no change.
  await keys('Enter');
  await until(`document.getElementById('details').hidden`);
  assert.equal(await run('__calvora.changes.length'), 0);
  await press('[data-action="details-open"]');
  await isOpen('details');
  // The title has the focus and its old word gives way to the typing. The one change names the
  // title alone, though the description was in the window as well.
  await write('New');
  await keys('Enter');
  await until('__calvora.changes.length === 1');
  assert.equal(await run('__calvora.changes[0].what'), 'Title: “New”');
});
