/*
 * Checks when `keptReading` answers from what it knows and when it reads again, and that it holds
 * no strong reference to a change that is gone. Both tests swap the map in `changes` and call the
 * kept reading afterwards.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { textPart } from './parts.ts';
import { keptReading } from './readings.ts';
import type { PackageView, PartsMap } from './types.ts';

test('a reading is made again only when something it asked for stands otherwise', () => {
  const opened = new Set(['a', 'b']);
  let changes: PartsMap = new Map();
  // Here a change counts in every answer: a record replaces or adds a part, and null removes it.
  const pkg: PackageView = {
    has: name => (changes.has(name) ? changes.get(name) !== null : opened.has(name)),
    read: name => changes.get(name)?.bytes() ?? new TextEncoder().encode(name),
    names: () => [...new Set([...opened, ...changes.keys()])].filter(name => changes.get(name) !== null),
    changed: name => changes.get(name) ?? null,
    changes: () => changes,
  };
  let made = 0;
  /** Reads the first two, and only asks whether there is the third. */
  const said = keptReading(pkg, view => {
    made++;
    const texts = ['a', 'c'].map(name => (view.has(name) ? Buffer.from(view.read(name)).toString() : 'none'));
    return [...texts, view.has('b')].join(' ');
  });
  const names = keptReading(pkg, view => view.names().join(' '));
  const one = textPart('one');
  // Each step gives the full set of changes, and the count of readings runs on. Changing `b` costs
  // nothing, since only its presence was asked for; removing it does. `one` is shared because a
  // part's state is compared by identity.
  const steps: readonly (readonly [Record<string, ReturnType<typeof textPart> | null>, string, number, string])[] = [
    [{}, 'a none true', 1, 'a b'],
    [{ b: textPart('other') }, 'a none true', 1, 'a b'],
    [{ a: one }, 'one none true', 2, 'a b'],
    [{ a: one, b: textPart('other') }, 'one none true', 2, 'a b'],
    [{ a: one, b: null }, 'one none false', 3, 'a'],
    [{ a: one, c: textPart('new') }, 'one new true', 4, 'a b c'],
    [{}, 'a none true', 5, 'a b'],
  ];
  for (const [now, text, times, list] of steps) {
    changes = new Map(Object.entries(now));
    // The elements are evaluated in order, so `made` is looked at after both calls, and the second
    // must add nothing.
    assert.deepEqual([said(), said(), made, names()], [text, text, times, list]);
  }
});

test('a reading keeps nothing of a change that went, for that may be the whole text of a large sheet', async () => {
  // The flag gives `gc` only to contexts made after it, hence the new one.
  setFlagsFromString('--expose-gc');
  const collect = runInNewContext('gc') as () => void;
  let changes: PartsMap = new Map([['a', textPart('one')]]);
  const pkg: PackageView = {
    has: name => changes.has(name),
    read: name => changes.get(name)!.bytes(),
    names: () => [...changes.keys()],
    changed: name => changes.get(name) ?? null,
    changes: () => changes,
  };
  const length = keptReading(pkg, view => view.changed!('a')?.text().length ?? 0);
  // This call makes the reading that could hold on to the record.
  assert.equal(length(), 3);
  // A plain variable would itself keep the record alive.
  const before = new WeakRef(changes.get('a')!);
  changes = new Map([['a', textPart('other')]]);
  // What was looked at through a weak reference stays until its turn ends.
  await new Promise(resolve => setTimeout(resolve, 1));
  collect();
  assert.equal(before.deref(), undefined);
  assert.equal(length(), 5);
});
