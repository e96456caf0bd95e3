/** The tools for lists in a person's hands, in the whole program: no row comes apart, and no total leaves its place. */
import assert from 'node:assert/strict';
import { after, beforeEach, test } from 'node:test';
import { type MadeSheet, sheetXml } from '../../../test/book.ts';
import { startAtWork } from '../../../test/program.ts';
import { bytesOf } from '../../../test/session.ts';

/**
 * The total in row 5 is a formula over the rows above it, with its worked-out value beside it. A
 * sort that took it for a record would move it from the end.
 */
const BOOK = bytesOf({
  List: {
    ...{ A1: 'Name', A2: 'Ann', A3: 'Bob', A4: 'Cleo', A5: 'Total' },
    ...{ B1: 'Owes', B2: 10, B3: 30, B4: 20, B5: ['=SUM(B2:B4)', 60] },
  },
  Towns: { A1: 'Who', A2: 'Cleo', A3: 'Ann', A4: 'Bob', B1: 'Town', B2: 'Rome', B3: 'Oslo', B4: 'Bonn' },
});

/** A list with a link on one of its cells. */
const linkedBook = (cells: MadeSheet, ref: string): Uint8Array =>
  bytesOf({
    List: sheetXml(cells, `<hyperlinks><hyperlink ref="${ref}" location="List!B2"/></hyperlinks>`).replace(
      '<worksheet>',
      '<worksheet xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"><sheetFormatPr defaultRowHeight="15"/>',
    ),
  });
/**
 * The link is on Cleo's name, which a sort by what is owed moves from row 2 to row 3.
 */
const LINKED = linkedBook({ A1: 'Name', A2: 'Cleo', A3: 'Ann', B1: 'Owes', B2: 20, B3: 10 }, 'A2');
/**
 * Ann stands twice with the same amount, above the linked row, so taking one away moves the link
 * up.
 */
const REPEATED = linkedBook({ A1: 'Name', A2: 'Ann', A3: 'Ann', A4: 'Cleo', B1: 'Owes', B2: 10, B3: 10, B4: 20 }, 'A4');

const { program, hands, open, leave } = await startAtWork();
const { run, until, key, keys, pressCell, press, pressAt } = hands;
let books = 0;
// Every test starts from a newly opened book under a name not used before, so the count of changes
// begins at 0.
beforeEach(() => open(`Book ${++books}.xlsx`, BOOK));
after(leave);

/** A press by script does not wait in the page's queue, as a person's does: it comes once what was pressed before is done. */
const act = async (action: string) => {
  await until(`!__calvora.acting && !document.documentElement.matches('[data-busy]')`);
  await run(`void document.querySelector('[data-action="${action}"]').click()`);
};
const changes = (count: number) => until(`__calvora.changes.length === ${count}`);
/** What the first rows of two columns show. */
const rows = () =>
  run<string>(`(async () => {
    const { book, sheet } = __calvora;
    const texts = [];
    for (let row = 1; row <= 5; row++) {
      for (const letter of 'AB') texts.push((await qor.cell(book.bookId, sheet, letter + row)).shown);
    }
    return texts.join(' ').trim();
  })()`);
/**
 * Finds the head by its text and presses its middle, in whole pixels, as a person would press the
 * column's letter.
 */
const pressLetter = async (letter: string) =>
  pressAt(
    await run(`(() => {
      const head = [...document.querySelectorAll('.g-colhead .g-head')].find(one => one.textContent === '${letter}');
      const { left, top, width, height } = head.getBoundingClientRect();
      return [Math.round(left + width / 2), Math.round(top + height / 2)];
    })()`),
  );

/**
 * Asks about the first sheet, whose index is 0.
 */
const linked = (ref: string) => run(`qor.linkAt(__calvora.book.bookId, 0, '${ref}').then(({ link }) => link !== null)`);

/**
 * The list by what is owed, largest first: 30, 20, 10, with the total still at the end.
 */
const BY_SUM = 'Name Owes Bob 30 Cleo 20 Ann 10 Total 60';

test('an amount pressed and sorted leaves the total under the list', async () => {
  // Row 3, column 2: a single amount inside the list. No question is answered here, so the sort
  // has to find the rows around it by itself.
  await pressCell(3, 2);
  await act('sort-za');
  await changes(1);
  assert.equal(await rows(), BY_SUM);
});

test('a column pressed by its letter is asked about, and the whole list goes with it', async () => {
  await pressLetter('B');
  await act('sort-za');
  const { message, detail } = await program.answer('Take the whole list');
  assert.equal(message, 'There are filled cells beside those you chose.');
  // Column B was pressed as a whole, yet the range told of ends at row 4: the total in row 5 is
  // not counted in.
  assert.match(detail ?? '', /^B1:B4 is part of the list A1:B4\./);
  await changes(1);
  assert.equal(await rows(), BY_SUM);
  // Taken back so that the next sort starts from the first order, and so that waiting for one
  // change means that sort.
  await key('z', { ctrl: true });
  await changes(0);

  // Cancel settles nothing, so the same press has to ask again.
  await act('sort-za');
  await program.answer('Cancel');
  await act('sort-za');
  await program.answer('Only these cells');
  await changes(1);
  // The amounts moved and the names did not: Ann now stands beside 30, though hers was 10.
  assert.equal(await rows(), 'Name Owes Ann 30 Bob 20 Cleo 10 Total 60');
});

test('of two lists side by side it is asked once, and again once that sort was taken back', async () => {
  // Column C is left empty between the two lists.
  const costs = { D1: 'Costs', D2: 'Tea', D3: 'Car', D4: 'Ink', E1: 'Paid', E2: 2, E3: 5, E4: 3 };
  const income = { A1: 'Income', A2: 'Rent', A3: 'Job', A4: 'Gift', B1: 'Amount', B2: 10, B3: 90, B4: 30 };
  await open('Beside.xlsx', bytesOf({ List: { ...income, ...costs } }));
  // Waits until A2 and D2 show the two names. The names turn into text joined by a comma, just as
  // `join` does, so the two sides can be compared.
  const first = (...names: readonly string[]) =>
    until(`['A2', 'D2'].map(ref => __calvora.grid.drawnText()[ref]).join() === '${names}'`);
  await pressCell(3, 2);
  await act('sort-az');
  await program.answer('Only these cells');
  await first('Rent', 'Tea');
  // No answer is given here: the one before has to hold for this sort too, or the wait below would
  // not end.
  await act('sort-za');
  await first('Job', 'Tea');
  // Now a cell of the second list, again without a question. Its largest, Car with 5, comes up
  // while Job stays where it was.
  await pressCell(3, 5);
  await act('sort-za');
  await first('Job', 'Car');
  // Three sorts stand, and they are taken back one by one. With the first of them gone its answer
  // is gone too, so the next sort asks again.
  for (const count of [2, 1, 0]) {
    await key('z', { ctrl: true });
    await changes(count);
  }
  await act('sort-za');
  await program.answer('Take the whole list');
  // Job with 90 and Car with 5 share row 3 and are each the largest of their list, so the rows
  // moving whole bring both to the top.
  await first('Job', 'Car');
});

test('the windows Sort and Remove repeats ask it as they open, and once', async () => {
  // Both rounds use the same book. No two rows are alike, so removing repeats takes nothing away
  // and there is no change to wait for: null. The order it leaves is the one the sort made.
  for (const [opens, done] of [
    ['sort-open', 'Sorted'],
    ['repeats-open', null],
  ] as const) {
    await pressLetter('B');
    await act(opens);
    await program.answer('Take the whole list');
    await until(`!document.getElementById('tidy').hidden`);
    assert.equal(await run('__calvora.range.name'), 'A1:B4');
    // Goes ahead with what the form starts with. The question is not answered a second time, so it
    // must not come again here.
    await keys('Enter');
    await until(`document.getElementById('tidy').hidden`);
    if (done) await until(`__calvora.changes[0]?.what === '${done}'`);
    assert.equal(await rows(), 'Name Owes Ann 10 Cleo 20 Bob 30 Total 60');
  }
});

test('headings under sift buttons stay, and a tick changed is what counts, whatever condition stood', async () => {
  await run(`void document.querySelector('#sheet-tabs [data-index="1"]').click()`);
  await until(`__calvora.sheet === 1 && __calvora.sheetView && __calvora.grid.visible`);
  await pressCell(2, 1);
  await key('l', { ctrl: true, shift: true });
  // One button over each of the two headings.
  await until(`document.querySelectorAll('#sift-arrows button').length === 2`);
  await act('sort-az');
  // Putting up the sift buttons is the first change, the sort the second.
  await changes(2);
  assert.equal(await rows(), 'Who Town Ann Oslo Bob Bonn Cleo Rome');

  const openMenu = async () => {
    await press('#sift-arrows [data-ref="A1"]');
    await until(`!document.getElementById('sift-menu').hidden`);
  };
  // Lists which of rows 2 to 4 have a cell drawn in column A, and so are not hidden. After the
  // sort, Ann is in row 2, Bob in 3 and Cleo in 4.
  const showing = (...wanted: readonly number[]) =>
    until(`[2, 3, 4].filter(row => document.querySelector('.g-cell[data-ref="A' + row + '"]')).join() === '${wanted}'`);
  await openMenu();
  await run(`document.getElementById('sift-op').focus()`);
  await hands.write('is');
  await keys('Tab');
  await hands.write('Bob');
  await keys('Enter');
  await showing(3);
  await openMenu();
  // The condition from before would show Bob alone. Ann's tick is taken off, and Bob and Cleo both
  // show, so the ticks have taken the condition's place.
  await press('#sift-values [data-item="Ann"]');
  await press('#sift-menu [data-action="sift-apply"]');
  await showing(3, 4);
});

test('a link goes with its record when the list is sorted', async () => {
  await open('Linked.xlsx', LINKED);
  await pressCell(2, 2);
  await act('sort-az');
  await changes(1);
  const linked = (ref: string) =>
    run(`qor.linkAt(__calvora.book.bookId, 0, '${ref}').then(({ link }) => link !== null)`);
  // Ann owes 10 and Cleo 20, so Cleo goes down to row 3 and the link has to be found there; undo
  // brings both back.
  assert.deepEqual([await linked('A2'), await linked('A3')], [false, true]);
  await key('z', { ctrl: true });
  await changes(0);
  assert.deepEqual([await linked('A2'), await linked('A3')], [true, false]);
});

test('an entry rule that Excel could not read is refused, and what was typed stays', async () => {
  await pressCell(2, 2);
  await act('rules-open');
  // The letters that follow go to whatever has the focus, so the window must first have put it on
  // the list of kinds.
  await until(`document.activeElement.id === 'rule-type'`);
  // A alone would stop at "Anything"; the space and the f are needed to reach "A formula of its
  // own".
  await hands.write('A f');
  await run(`document.getElementById('rule-value1').focus()`);
  await hands.write('=countif(F:F;F8)=');
  await keys('Enter');
  await until(`document.getElementById('tidy-said').textContent !== ''`);
  // The two are read together: the words said, and the formula still in its box just as typed.
  assert.deepEqual(
    await run(`[document.getElementById('tidy-said').textContent, document.getElementById('rule-value1').value]`),
    ['Here a comma parts what a function works on, and a point marks decimals: =SUM(A1,2.5).', '=countif(F:F;F8)='],
  );
  await keys('Escape');
  // The refused rule has left no change behind.
  await changes(0);
  assert.equal(await run(`document.getElementById('edit-note').hidden`), true, 'nor is it said without its window');
});

test('totals between the rows are to be taken away before a sort, and a link goes up with repeats removed', async () => {
  await open('Linked.xlsx', LINKED);
  await pressCell(3, 1);
  await act('totals-open');
  await until(`!document.getElementById('tidy').hidden`);
  // Takes the form as it opens: grouped by the name, with a total for the amounts.
  await keys('Enter');
  await until(`__calvora.changes.length === 1 && document.getElementById('tidy').hidden`);
  await pressCell(3, 1);
  await act('sort-az');
  await until(`document.body.textContent.includes('Take the totals away first.')`);
  // Still the one change, that of the totals: the refused sort added none.
  await changes(1);

  await open('Repeated.xlsx', REPEATED);
  await pressCell(2, 1);
  await act('repeats-open');
  await until(`!document.getElementById('tidy').hidden`);
  await keys('Enter');
  await changes(1);
  // The second Ann is gone, so Cleo's row went from 4 to 3 and its link with it.
  assert.deepEqual([await linked('A3'), await linked('A4')], [true, false]);
});
