import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openedRows, packedRows } from './rows.ts';
import type { Cell, DrawnLook, RowCells } from './types.ts';

test('of equal looks one crosses, and the page has them all', () => {
  const look = (fill: string): DrawnLook => ({ fill }) as DrawnLook;
  const cell = (col: number, style: Cell[1]): Cell => [col, style, 'x', 'text', null, -1, '', false];
  const shared = look('#111111');
  const rows: RowCells = [
    [1, [cell(1, 3), cell(2, shared), cell(3, look('#222222'))]],
    [2, [cell(1, look('#111111')), cell(2, shared), [...cell(3, look('#222222')), true] as unknown as Cell]],
  ];
  const crossed = JSON.parse(JSON.stringify(packedRows(rows))) as RowCells;
  assert.deepEqual(
    crossed.map(([, cells]) => cells.map(([, style]) => (typeof style === 'object' ? style.fill : style))),
    [
      [3, '#111111', '#222222'],
      [-1, -1, -2],
    ],
  );
  assert.deepEqual(openedRows(crossed), rows);
});
