/*
 * Runs the fetching of row blocks against a loader whose promises are settled by hand, so that a
 * test decides which answer comes first, late or not at all. `need` puts each request into
 * `asked`; the test then answers one by its place in that list and lets the event loop turn once,
 * so that the promise callbacks have run before it looks. What the rows hold, how many requests
 * went out and how often a draw was scheduled are then compared.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { viewOf } from '../../../test/gridstate.ts';
import { BLOCK, makeCellBlocks } from './cellblocks.ts';
import { GridState } from './state.ts';
import type { Cell } from './types.ts';

const value = (text: string): Cell => [1, 0, text, 'text', null, -1, '', false];

/** A grid's rows over answers given by hand. */
function fetching() {
  const state = new GridState();
  const asked: { readonly first: number; readonly last: number; readonly answer: (text: string | Error) => void }[] =
    [];
  let draws = 0;
  state.view = viewOf();
  state.loader = (first, last) =>
    new Promise((resolve, reject) => {
      const answer = (given: string | Error): void => {
        // An empty text stands for an answer of null, a block without cells. Other text becomes
        // one cell in column 1 of the block's first row, which is what `shown` reads for block 0.
        if (given instanceof Error) reject(given);
        else resolve(given === '' ? null : [[first, [value(given)]]]);
      };
      asked.push({ first, last, answer });
    });
  const rows = makeCellBlocks(state, () => draws++);
  const shown = (): string | undefined => rows.cellsOfRow(1)?.[0]?.[2];
  return { state, asked, rows, shown, drawn: () => draws };
}

test('a block is asked for once, and again after it failed', async () => {
  const { asked, rows } = fetching();
  rows.need(1, 20);
  // Rows 5 to 129 touch blocks 0 and 1. Block 0 is still pending, so this adds only the request
  // for rows 129 to 256.
  rows.need(5, BLOCK + 1);
  assert.deepEqual(
    asked.map(({ first, last }) => [first, last]),
    [
      [1, BLOCK],
      [BLOCK + 1, 2 * BLOCK],
    ],
  );
  // A failure takes the block out of `pending`, so the next `need` makes a third request.
  asked[0]!.answer(new Error('gone'));
  await turn();
  rows.need(1, 20);
  assert.equal(asked.length, 3);
});

test('an answer replaces its whole block, and what was drawn stays until it comes', async () => {
  const { state, asked, rows, shown } = fetching();
  rows.need(1, 1);
  asked[0]!.answer('before');
  await turn();
  // With an empty `pending` the block counts as not asked for, while its old rows stay in
  // `state.rows` and can still be drawn.
  state.pending = new Map();
  rows.need(1, 1);
  assert.equal(shown(), 'before');
  asked[1]!.answer('');
  await turn();
  // An answered block without cells gives an empty list, whereas a row whose block was never
  // answered gives null.
  assert.deepEqual(rows.cellsOfRow(1), []);
  assert.equal(rows.cellsOfRow(BLOCK + 1), null);
});

test('an answer for a view that was replaced changes nothing, and its rows are asked for again', async () => {
  const { state, asked, rows, shown, drawn } = fetching();
  rows.need(1, 1);
  // The view is compared by identity when the answer comes, so a new object is enough to make the
  // first request outdated. Its cells are dropped, but one draw is scheduled, which can ask again.
  state.view = viewOf({ zoom: 50 });
  asked[0]!.answer('late');
  await turn();
  assert.deepEqual([shown(), drawn()], [undefined, 1]);
  rows.need(1, 1);
  asked[1]!.answer('new');
  await turn();
  assert.equal(shown(), 'new');
});

test('an older answer does not replace a newer one', async () => {
  const { state, asked, rows, shown } = fetching();
  rows.need(1, 1);
  state.pending = new Map();
  rows.need(1, 1);
  // The second request is answered first and stands for block 0; the first has a lower number and
  // is then passed over.
  asked[1]!.answer('typed');
  await turn();
  asked[0]!.answer('before it was typed');
  await turn();
  assert.equal(shown(), 'typed');
});

test('an empty cell has its row’s format, else its column’s', () => {
  const { state, rows } = fetching();
  // Columns 2 to 4 have style 7 and row 3 has style 9. Cell (3, 2) lies in both and takes 9;
  // column 5 is in no range and falls to 0, for which `drawnCell` gives null.
  state.colStyles = [[2, 4, 7]];
  state.rowStyles = new Map([[3, 9]]);
  assert.deepEqual([rows.emptyStyle(3, 2), rows.emptyStyle(1, 4), rows.emptyStyle(1, 5)], [9, 7, 0]);
  assert.equal(rows.drawnCell(1, 5), null);
  assert.deepEqual(rows.drawnCell(1, 2)?.slice(0, 4), [2, 7, '', 'blank']);
});

test('whoever waits for the rows of a sheet is told once they are there, and not before they are asked for', async () => {
  const { state, asked, rows } = fetching();
  let come = 0;
  void rows.come().then(() => come++);
  rows.need(1, 1);
  state.view = viewOf({ zoom: 50 });
  asked[0]!.answer('of a view that is gone');
  await turn();
  assert.equal(come, 0);
  rows.need(1, BLOCK + 1);
  asked[1]!.answer('first');
  await turn();
  assert.equal(come, 0, 'others are on their way');
  asked[2]!.answer(new Error('gone'));
  await turn();
  assert.equal(come, 1);
  await rows.come();
});
