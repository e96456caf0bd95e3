import assert from 'node:assert/strict';
import { test } from 'node:test';
import { listsHeard, listsSent } from './changelist.ts';
import type { ChangeRecord } from './types.ts';

const change = (id: number, now = 'x', saved = false): ChangeRecord => {
  return { id, kind: 'value', sheet: 0, sheetName: 'One', ref: `A${id}`, row: id, col: 1, was: '', now, saved };
};

test('what is new of the list crosses, and the page has the whole', async () => {
  const send = listsSent();
  let hear = listsHeard();
  let standing: readonly ChangeRecord[] = [];
  /** Answers how many changes crossed for one answer. */
  const cross = async (...now: readonly ChangeRecord[]): Promise<number> => {
    standing = now;
    let crossed = 0;
    const sent = (isWhole: boolean) => {
      const answer = JSON.parse(JSON.stringify(send({ ok: true, changes: standing }, isWhole)));
      crossed += answer.changes.news.put.length;
      return answer;
    };
    const heard = await hear(sent(false), async () => sent(true));
    assert.deepEqual(heard, { ok: true, changes: now });
    return crossed;
  };
  const many = Array.from({ length: 1000 }, (_, at) => change(1000 - at));
  assert.equal(await cross(...many), 1000);
  assert.equal(await cross(change(1001), ...many), 1);
  assert.equal(await cross(change(1002), ...many.slice(0, 500), change(500, 'y'), ...many.slice(501)), 2);
  assert.equal(await cross(), 0);
  assert.equal(await cross(...many), 1000);
  assert.equal(await cross(...many.map(({ id }) => change(id, 'x', true))), 1000);
  // A page loaded anew had none of them.
  hear = listsHeard();
  assert.equal(await cross(change(1001), ...many), 2002);
  assert.equal(await cross(change(1002), change(1001), ...many), 1);
  assert.equal(await hear(null, assert.fail), null);
});

test('typed values that rows and columns moved do not cross again', async () => {
  const [send, hear] = [listsSent(), listsHeard()];
  const cross = async (changes: readonly ChangeRecord[]): Promise<number> => {
    const answer = JSON.parse(JSON.stringify(send({ ok: true, changes }, false)));
    assert.deepEqual(await hear(answer, assert.fail), { ok: true, changes });
    return answer.changes.news.put.length;
  };
  const typed = (id: number, row: number, col: number, sheet = 0): ChangeRecord => {
    return { ...change(id), sheet, row, col, ref: `${'ABCDEFG'[col - 1]}${row}` };
  };
  const lines = (id: number, moved: ChangeRecord['moved']): ChangeRecord => {
    const { now: _, ...record } = change(id);
    return { ...record, moved: moved ?? [] };
  };
  const first = [typed(4, 9, 3), typed(3, 5, 1), typed(2, 4, 1), typed(1, 9, 2, 1)];
  assert.equal(await cross(first), 4);
  const row = lines(5, [{ sheet: 0, axis: 'row', at: 5, count: 2, insert: true }]);
  const below = [typed(4, 11, 3), typed(3, 7, 1), typed(2, 4, 1), typed(1, 9, 2, 1)];
  assert.equal(await cross([row, ...below]), 1, 'a row put in');
  const twice = lines(6, [
    { sheet: 0, axis: 'col', at: 3, count: 1, insert: true },
    { sheet: 0, axis: 'col', at: 1, count: 1, insert: false },
  ]);
  const beside = [typed(4, 11, 3), typed(1, 9, 2, 1)];
  assert.equal(await cross([twice, row, ...beside]), 1, 'columns at two places, the first of them deleted');
  assert.equal(await cross([row, ...below]), 2, 'what stood on it comes back');
  assert.equal(await cross([typed(7, 1, 1), row, ...below]), 1);
  assert.equal(await cross([typed(7, 1, 1), ...first]), 0, 'the rows taken back');
  assert.equal(await cross([typed(7, 1, 1), typed(4, 8, 3), ...first.slice(1)]), 1, 'a cell moved otherwise');
});
