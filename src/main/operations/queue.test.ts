import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createQueue } from './queue.ts';

test('what a picker was asked for is done before a launch opens another workbook', async () => {
  const { run, alone, meanwhile } = createQueue();
  const done: string[] = [];
  let choose = (): void => {};
  const saving = run(async () => {
    await meanwhile(() => new Promise<void>(resolve => (choose = resolve)));
    done.push('saved');
  });
  const launch = alone(() => done.push('opened'));
  // The page is answered while the picker is open.
  await run(() => done.push('drawn'));
  choose();
  await Promise.all([saving, launch]);
  assert.deepEqual(done, ['drawn', 'saved', 'opened']);
  await alone(() => done.push('opened again'));
  assert.equal(done.length, 4);
});

test('nobody waits for what is fetched apart', async () => {
  const { run, alone, apart } = createQueue();
  let arrive = (): void => {};
  const fetching = run(() => apart(() => new Promise<void>(resolve => (arrive = resolve))));
  assert.equal(await alone(() => 'opened'), 'opened');
  arrive();
  await fetching;
});

test('while a person is asked something nobody is at work, and everybody else waits', async () => {
  const { run, asking, free } = createQueue();
  const done: string[] = [];
  let work = (): void => {};
  let agree = (): void => {};
  const task = run(async () => {
    await new Promise<void>(resolve => (work = resolve));
    done.push('worked');
    await asking(() => new Promise<void>(resolve => (agree = resolve)));
  });
  const other = run(() => done.push('other'));
  const told = free().then(() => done.push('free'));
  await new Promise(setImmediate);
  work();
  await told;
  await free();
  assert.deepEqual(done, ['worked', 'free']);
  agree();
  await Promise.all([task, other]);
  assert.deepEqual(done, ['worked', 'free', 'other']);
});
