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
