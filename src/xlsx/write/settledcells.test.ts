import assert from 'node:assert/strict';
import { test } from 'node:test';
import { randomFrom } from '../../../test/mixes.ts';
import { scanSheet } from '../read/sheet.ts';
import { cellRef } from '../read/view.ts';
import { settledCells } from './settledcells.ts';
import { replaySheet } from './sheet.ts';
import type { ReplayEdit } from './types.ts';

const HEAD = '<worksheet><dimension ref="B2:D9"/><sheetData>';
const TAIL = '</sheetData><mergeCells count="1"><mergeCell ref="A1:B1"/></mergeCells></worksheet>';

test('cells are written into a sheet as any are, and its scan is that of the new text', () => {
  const random = randomFrom(5);
  for (let round = 0; round < 60; round++) {
    const row = (r: number): string => {
      const cells = [2, 4]
        .filter(() => random.below(4) > 0)
        .map(col => `<c r="${cellRef(r, col)}" s="1"><v>${r}</v></c>`);
      if (random.below(6) === 0) return `<row r="${r}" ht="${r}"/>`;
      return `<row r="${r}"${random.pick(['', ' spans="2:4"'])}>${cells.join('')}</row>${random.pick(['', '\n'])}`;
    };
    const rows = [2, 3, 5, 6, 7, 9].map(row).join('');
    const text = HEAD + rows + TAIL;
    const edits = [2, 3, 4, 5, 7, 9, 12].flatMap(r =>
      [1, 3, 5, 28].flatMap((col): ReplayEdit[] => {
        const result = { kind: 'n', v: random.below(99) } as const;
        const value = {
          kind: 'f',
          text: `B${r}*2`,
          result,
          volatile: false,
          cm: null,
          spillRef: null,
          cseRef: null,
        } as const;
        return random.below(2) === 0 ? [] : [{ row: r, col, s: random.below(3), value }];
      }),
    );
    const now = settledCells(text, scanSheet(text), edits);
    assert.ok(now);
    const put = edits.filter(edit => !now.left.includes(edit));
    assert.equal(now.text, replaySheet(text, scanSheet(text), put));
    assert.deepEqual(now.scan, scanSheet(now.text));
    // Only rows that are not there, or hold nothing, are left to the others.
    assert.ok(now.left.every(({ row }) => !new RegExp(`<row r="${row}"[^/>]*>`).test(text)));
  }
  assert.equal(
    settledCells(`${HEAD}<!-- --><row r="2"/>${TAIL}`, scanSheet(`${HEAD}<!-- --><row r="2"/>${TAIL}`), []),
    null,
  );
});
