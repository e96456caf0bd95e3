import assert from 'node:assert/strict';
import { test } from 'node:test';
import { selectionOver, viewOf } from '../../../test/gridstate.ts';
import { MAX_COL, MAX_ROW } from './geometry.ts';
import { blockRef, rangeRef } from './selection.ts';
import type { Area, GridSelection } from './types.ts';

const area = (top: number, left: number, bottom: number, right: number): Area => ({ top, left, bottom, right });

test('a block is named as the Name Box names it, and corner to corner', () => {
  const cases: readonly [Area, string, string][] = [
    [area(2, 2, 2, 2), 'B2', 'B2'],
    [area(2, 2, 3, 3), 'B2:C3', 'B2:C3'],
    [area(1, 3, MAX_ROW, 3), 'C:C', 'C1:C1048576'],
    [area(3, 1, 5, MAX_COL), '3:5', 'A3:XFD5'],
    [area(1, 1, MAX_ROW, MAX_COL), '1:1048576', 'A1:XFD1048576'],
  ];
  for (const [block, name, ref] of cases) assert.deepEqual([rangeRef(block), blockRef(block)], [name, ref]);
});

test('a block takes in every merged area it touches, and those that touches', () => {
  const merges = [
    [6, 4, 8, 6],
    [3, 3, 6, 5],
  ] as const;
  const { selecting } = selectionOver(viewOf({ merges }));
  selecting.select(2, 2);
  selecting.select(3, 3, { extend: true });
  assert.deepEqual(selecting.range(), area(2, 2, 8, 6));
  // A title is joined over several columns, and none of them is chosen with another.
  selecting.select(2, 3);
  selecting.chooseWhole('cols', 3);
  const { left, right } = selecting.range();
  assert.deepEqual([left, right], [3, 3]);
});

test('the page is told what is chosen', () => {
  const told: GridSelection[] = [];
  const note = { ref: 'B2', row: 2, col: 2, author: null, text: 'Checked' };
  const link = { ref: 'B2:C2', range: [2, 2, 2, 3], target: '#A1', tooltip: null, internal: true } as const;
  const view = viewOf({ merges: [[2, 2, 4, 3]] }, { links: [link] });
  const { selecting, state } = selectionOver(view, { onSelect: selection => told.push(selection) });
  state.notes.set('B2', note);
  state.links = [link];
  // Wherever a merged area is pressed, what is typed goes into its first cell.
  selecting.select(3, 3);
  const { ref, rangeRef: name, blockRef: block, cells, note: said, link: to, whole } = told[0]!;
  assert.deepEqual([ref, name, block, cells, whole], ['B2', 'B2', 'B2:C4', 1, null]);
  assert.deepEqual([said, to], [note, link]);
  selecting.chooseWhole('all');
  assert.equal(told[1]!.cells, MAX_ROW * MAX_COL);
});

test('moving steps over hidden lines, out of merged areas, and stops at the edges', () => {
  const rows = [1, 5, 6, 7, 8, 9].map(row => [row, 0, true] as const);
  const view = viewOf({ rows, merges: [[12, 2, 14, 3]], maxRow: 40 });
  const cases: readonly [from: [number, number], step: [number, number], to: [number, number]][] = [
    [
      [4, 1],
      [1, 0],
      [10, 1],
    ],
    [
      [2, 1],
      [-1, 0],
      [1, 1],
    ],
    [
      [12, 2],
      [1, 0],
      [15, 2],
    ],
    [
      [14, 2],
      [-1, 0],
      [11, 2],
    ],
    [
      [13, 2],
      [0, 1],
      [13, 4],
    ],
    [
      [3, 1],
      [0, -1],
      [3, 1],
    ],
    [
      [3, 1],
      [-30, 0],
      [1, 1],
    ],
  ];
  for (const [from, step, [row, col]] of cases) {
    const { selecting, state } = selectionOver(view);
    selecting.select(...from);
    selecting.move(...step);
    assert.deepEqual(state.sel, { row, col }, `${from} by ${step}`);
  }
});

test('Enter and Tab go round inside a block', () => {
  const { selecting, state } = selectionOver(viewOf());
  const steps: readonly [from: [number, number], step: [number, number], to: [number, number]][] = [
    [
      [3, 3],
      [1, 0],
      [2, 2],
    ],
    [
      [3, 2],
      [1, 0],
      [2, 3],
    ],
    [
      [2, 2],
      [0, -1],
      [3, 3],
    ],
    [
      [2, 3],
      [0, 1],
      [3, 2],
    ],
  ];
  for (const [from, step, [row, col]] of steps) {
    selecting.select(2, 2);
    selecting.select(3, 3, { extend: true });
    state.sel = { row: from[0], col: from[1] };
    selecting.advance(...step);
    assert.deepEqual([state.sel, selecting.range()], [{ row, col }, area(2, 2, 3, 3)]);
  }
});

test('Enter begins the next row where Tab set out, until another cell is chosen', () => {
  const { selecting, state } = selectionOver(viewOf());
  selecting.select(2, 2);
  const typed = (...steps: readonly (readonly [number, number])[]) => {
    for (const step of steps) selecting.advance(...step);
    return Object.values(state.sel).join();
  };
  assert.equal(typed([0, 1], [0, 1], [0, 1], [1, 0]), '3,2');
  assert.equal(typed([0, 1], [0, 1], [0, -1], [1, 0]), '4,2');
  assert.equal(typed([1, 0]), '5,2');
  typed([0, 1]);
  selecting.select(7, 4);
  assert.equal(typed([1, 0]), '8,4');
});

test('a merged area is one stop of Enter and Tab, and leaves the arrows their column', () => {
  const { selecting, state } = selectionOver(viewOf({ merges: [[3, 1, 4, 3]] }));
  selecting.select(2, 2);
  for (const row of [3, 5]) {
    selecting.move(1, 0);
    assert.deepEqual(state.sel, { row, col: 2 });
  }
  selecting.select(2, 1);
  selecting.select(5, 2, { extend: true });
  const stops = Array.from({ length: 7 }, () => {
    selecting.advance(1, 0);
    return Object.values(selecting.activeCell()).join();
  });
  assert.deepEqual(stops, ['3,1', '5,1', '2,2', '5,2', '2,3', '5,3', '2,1']);
});

test('Enter and Tab inside a block pass over rows that are hidden', () => {
  const rows = [3, 4, 6].map(row => [row, 0, true] as const);
  const { selecting } = selectionOver(viewOf({ rows, maxRow: 40 }));
  selecting.select(2, 1);
  selecting.select(6, 2, { extend: true });
  const stops = (dr: number, dc: number) =>
    Array.from({ length: 4 }, () => {
      selecting.advance(dr, dc);
      return Object.values(selecting.activeCell()).join();
    });
  assert.deepEqual(stops(1, 0), ['5,1', '2,2', '5,2', '2,1']);
  assert.deepEqual(stops(0, 1), ['2,2', '5,1', '5,2', '2,1']);
});

test('the active cell goes round the corners of a block, clockwise, and the block stays', () => {
  const cases: readonly [block: Area, active: [row: number, col: number], corners: string][] = [
    [area(2, 2, 4, 5), [2, 2], '2,5 4,5 4,2 2,2'],
    [area(2, 2, 4, 5), [3, 3], '2,2 2,5 4,5 4,2'],
    [area(3, 1, 3, 4), [3, 1], '3,4 3,1 3,4 3,1'],
    [area(1, 3, MAX_ROW, 3), [1, 3], `${MAX_ROW},3 1,3 ${MAX_ROW},3 1,3`],
  ];
  for (const [block, [row, col], corners] of cases) {
    const { selecting, state } = selectionOver(viewOf({ merges: [[4, 4, 4, 5]] }));
    selecting.chooseBlock(block, { row, col });
    const gone = Array.from({ length: 4 }, () => selecting.nextCorner() && Object.values(state.sel).join());
    assert.equal(gone.join(' '), corners);
    assert.deepEqual(selecting.range(), block);
  }
  const { selecting } = selectionOver(viewOf());
  assert.equal(selecting.nextCorner(), false);
});

test('whole lines stay whole as they widen, and keep the sheet still', () => {
  const { selecting, state, screen } = selectionOver(viewOf({ maxRow: 500 }));
  screen.scrollTo(0, 720);
  selecting.chooseWhole('cols', 3);
  assert.deepEqual(state.sel, { row: 37, col: 3 });
  selecting.move(0, 1, { extend: true });
  selecting.move(1, 0, { extend: true });
  assert.equal(rangeRef(selecting.range()), 'C:D');
  assert.deepEqual(state.sel, { row: 37, col: 3 });
});

test('a cell outside the sheet is its last, and the sheet is drawn that far', () => {
  const { selecting, state } = selectionOver(viewOf());
  selecting.select(2_000_000, 20_000);
  assert.deepEqual(state.sel, { row: MAX_ROW, col: MAX_COL });
  assert.deepEqual([state.nRows, state.nCols], [MAX_ROW, MAX_COL]);
});

test('a cell is scrolled into sight, no further than it must', () => {
  const { selecting, scrolled } = selectionOver(
    viewOf({ maxRow: 500, frozen: { rows: 1, cols: 0, first: { row: 1, col: 1 } } }),
  );
  const cases: readonly [number, number][] = [
    [10, 0],
    [32, 20],
    [40, 180],
    [1, 180],
    [5, 60],
  ];
  for (const [row, y] of cases) {
    selecting.select(row, 1);
    assert.equal(scrolled.y, y, `row ${row}`);
  }
});

test('Ctrl+A takes the data first, then every cell; jumps land where the sheet says', async () => {
  const region = area(1, 1, 4, 3);
  const answers = { region: region as Area | null, jump: { row: 9, col: 2 } };
  const { selecting, state } = selectionOver(viewOf(), {
    ask: {
      region: async () => answers.region,
      jump: async () => answers.jump,
      lastCell: () => Promise.reject(new Error('gone')),
      fillsTo: async () => null,
    },
  });
  selecting.select(2, 2);
  await selecting.chooseAll();
  assert.deepEqual([selecting.range(), state.sel], [region, { row: 2, col: 2 }]);
  await selecting.chooseAll();
  assert.equal(state.whole, 'all');
  selecting.select(2, 2);
  await selecting.jumpTo('down', true);
  assert.deepEqual(selecting.range(), area(2, 2, 9, 2));
  const jump = selecting.jumpTo('down', false);
  state.rows = new Map();
  await jump;
  assert.deepEqual(state.sel, { row: 2, col: 2 }, 'an answer about another sheet is dropped');
  await selecting.lastCell(false);
  assert.deepEqual(state.sel, { row: 2, col: 2 }, 'a question that fails changes nothing');
});

test('a column filled down beside a list stops short of what it holds already', async () => {
  const next = new Map([
    [5, MAX_ROW],
    [6, 8],
    [7, 5],
  ]);
  const { selecting, state } = selectionOver(viewOf(), {
    ask: {
      region: async (row, col) => (col < 9 ? area(1, 1, 8, 7) : area(row, col, row, col)),
      jump: async (_row, col) => ({ row: next.get(col) ?? MAX_ROW, col }),
      lastCell: async () => null,
      fillsTo: async () => 6,
    },
  });
  const down = (left: number, right: number) => {
    selecting.select(2, left);
    selecting.select(2, right, { extend: true });
    return selecting.downBeside();
  };
  assert.deepEqual(await down(5, 5), area(2, 5, 8, 5));
  assert.deepEqual(await down(5, 6), area(2, 5, 7, 6), 'F8 holds the total');
  assert.equal(await down(9, 9), null, 'there is no list beside');
  state.rows.set(3, [[7, 0, '4', 'number', null, -1, '', false]]);
  assert.deepEqual(await down(7, 7), area(2, 7, 6, 7), 'G3 holds something, and is filled anew');
});
