import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChangeRecord, LinesMoved } from '../../bridge/types.ts';
import { lineAt, movesOn, placeOf } from './movedlines.ts';

const moved = (id: number, way: '+' | '-', at: number, count: number, axis: LinesMoved['axis'] = 'row') =>
  ({ id, moved: [{ sheet: 0, axis, at, count, insert: way === '+' }] }) as unknown as ChangeRecord;

test('a row is followed through what is put in and taken out, in whichever order that is taken back', () => {
  const [above, gone, among, across] = [
    moved(1, '+', 3, 10),
    moved(2, '-', 12, 4),
    moved(3, '+', 5, 1),
    moved(4, '+', 1, 9, 'col'),
  ];
  const on = (...changes: ChangeRecord[]) => movesOn(changes.toReversed(), 0);
  const now = (line: ReturnType<typeof lineAt>, ...changes: ChangeRecord[]) => placeOf(line, 'row', on(...changes));

  const total = lineAt(20, 'row', on());
  assert.equal(now(total, above), 30);
  assert.equal(now(total, above, gone, among, across), 27);
  assert.equal(now(total, gone), 16);

  // Watched while it stands among rows that were put in: gone with them, and back with them.
  const inside = lineAt(5, 'row', on(above, across));
  assert.deepEqual([now(inside), now(inside, above), now(inside, above, among)], [null, 5, 6]);

  // Taken out, and back with Undo; watched with the others standing, it is the same row of the file.
  const third = lineAt(13, 'row', on(above));
  assert.deepEqual([now(third), now(third, above), now(third, above, gone)], [3, 13, null]);
  assert.deepEqual(lineAt(13, 'row', on(above, gone)), lineAt(17, 'row', on(above)));
  assert.equal(movesOn([above], 1).length, 0);
});
