/** Pictures, shapes and charts under rows put in and taken out: which lines they stop, and where their corners go. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SheetMoves } from './linemoves.ts';
import { anchoredIn, isInWay, isShortened, movedAnchors, thingLines } from './shiftanchors.ts';
import type { LineChange } from './types.ts';

const rows = (at: number, count = 1): LineChange => ({ axis: 'row', at, count, insert: true });
const cut = (at: number, count = 1): LineChange => ({ ...rows(at, count), insert: false });

const corner = (local: string, col: number, row: number, off: number): string =>
  `<x:${local}><x:col>${col}</x:col><x:colOff>0</x:colOff><x:row>${row}</x:row><x:rowOff>${off}</x:rowOff></x:${local}>`;

/** From the fifth row into the ninth. */
const drawing = (editAs: string, off = 7, from = 4, to = 8): string =>
  `<x:wsDr><x:twoCellAnchor editAs="${editAs}">${corner('from', 1, from, 3)}${corner('to', 3, to, off)}<x:pic><x:cNvPr id="2" name="Logo"/></x:pic></x:twoCellAnchor></x:wsDr>`;

test('lines stop at a thing where its corners alone do not say what Excel makes of it', () => {
  const cases: readonly (readonly [string, LineChange, boolean, number?])[] = [
    ['twoCell', rows(5), false],
    ['twoCell', rows(6), false],
    ['twoCell', rows(9), false],
    ['twoCell', rows(9), true, 0],
    ['twoCell', rows(10), false],
    ['twoCell', rows(1, 1_048_568), true],
    ['oneCell', rows(5), false],
    ['oneCell', rows(6), true],
    ['oneCell', rows(9), true, 0],
    ['oneCell', rows(10), false],
    ['absolute', rows(1), true],
    ['absolute', rows(10), false],
    ['twoCell', cut(1, 4), false],
    ['twoCell', cut(1, 5), true],
    ['twoCell', cut(6, 3), false],
    ['twoCell', cut(6, 4), true],
    ['twoCell', cut(10), false],
    ['oneCell', cut(1, 4), false],
    ['oneCell', cut(6), true],
    ['oneCell', cut(10), false],
  ];
  // Where a case has no fourth value, `off` is undefined and `drawing` falls back to 7, which is
  // inside the last row and not on its edge.
  for (const [editAs, change, stops, off] of cases) {
    const [thing] = anchoredIn(drawing(editAs, off))!;
    assert.equal(isInWay(thingLines(thing!, 'row'), change), stops, `${editAs} ${JSON.stringify(change)}`);
  }
  // One that says its size is as large wherever it begins.
  const sized = { first: 5, last: null, onEdge: false, editAs: 'oneCell' } as const;
  assert.deepEqual(
    [rows(5), rows(6), cut(5), cut(6)].map(change => isInWay(sized, change)),
    [false, false, true, false],
  );
});

test('a thing is shortened where one end of it goes, and not all of it', () => {
  const cases: readonly (readonly [editAs: string, change: LineChange, is: boolean, off?: number])[] = [
    ['twoCell', cut(5), true],
    ['twoCell', cut(1, 8), true],
    // It ends right above its last row.
    ['twoCell', cut(1, 8), false, 0],
    ['twoCell', cut(9, 4), true],
    ['twoCell', cut(6, 3), false],
    ['twoCell', cut(5, 5), false],
    ['twoCell', cut(1, 4), false],
    ['twoCell', rows(5), false],
    ['oneCell', cut(5), false],
  ];
  for (const [editAs, change, is, off] of cases) {
    const [thing] = anchoredIn(drawing(editAs, off))!;
    assert.equal(isShortened(thingLines(thing!, 'row'), change), is, `${editAs} ${JSON.stringify(change)}`);
  }
});

test('corners stay in their lines, and nothing else of a drawing is written', () => {
  const moved = (...changes: LineChange[]): string => movedAnchors(drawing('twoCell'), new SheetMoves(changes));
  assert.equal(moved(rows(5, 2)), drawing('twoCell', 7, 6, 10));
  assert.equal(moved(rows(6, 2), cut(1, 3)), drawing('twoCell', 7, 1, 7));
  assert.equal(moved(rows(10)), drawing('twoCell'));
  // One corner without its numbers makes the whole reading null, not just that anchor.
  assert.equal(anchoredIn('<x:wsDr><x:twoCellAnchor><x:from/></x:twoCellAnchor></x:wsDr>'), null);
});
