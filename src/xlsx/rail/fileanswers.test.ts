import assert from 'node:assert/strict';
import { test } from 'node:test';
import { randomFrom } from '../../../test/mixes.ts';
import { cellsOfPart, madeRail, said, typeInto } from '../../../test/rail.ts';
import { listed } from './state.ts';
import type { RailResult } from './types/entries.ts';

const ROWS = 2400;

/** Two amounts in each row with their sum beside them, and the sum of all sums. */
function ledger(): string {
  const cell = (ref: string, formula: string, value: number): string =>
    `<c r="${ref}">${formula && `<f>${formula}</f>`}<v>${value}</v></c>`;
  const rows = Array.from({ length: ROWS }, (_, at) => {
    const row = at + 1;
    const all = row === 1 ? cell('E1', `SUM(C1:C${ROWS})`, (ROWS * (ROWS + 1)) / 2 + ROWS) : '';
    return `<row r="${row}">${cell(`A${row}`, '', row)}${cell(`B${row}`, '', 1)}${cell(`C${row}`, `A${row}+B${row}`, row + 1)}${all}</row>`;
  });
  return `<worksheet><sheetData>${rows.join('')}</sheetData></worksheet>`;
}

/** Each formula's cell that does not show what the cells beside it come to. */
function wrongIn(text: string): string[] {
  const wrong: string[] = [];
  let [total, said] = [0, Number.NaN];
  for (const [row] of text.matchAll(/<row .*?<\/row>|<row [^>]*\/>/g)) {
    const cells = new Map<string, { readonly f: string | undefined; readonly v: number }>();
    for (const [, ref, col, f, v] of row.matchAll(
      /<c r="(([A-E])\d+)"[^>]*>(?:<f>([^<]*)<\/f>)?(?:<v>([^<]*)<\/v>)?/g,
    )) {
      cells.set(col!, { f, v: Number(v ?? 0) });
      if (col === 'C') total += Number(v ?? 0);
      if (col === 'E') said = Number(v);
      const now = (cells.get('A')?.v ?? 0) + (cells.get('B')?.v ?? 0);
      if (col === 'C' && f !== undefined && Number(v) !== now) wrong.push(`${ref} shows ${v} and not ${now}`);
    }
  }
  return said === total ? wrong : [...wrong, `the total shows ${said} and not ${total}`];
}

test('every formula of the file shows what its cells come to, whatever was typed, typed over and taken back', () => {
  const random = randomFrom(5);
  const rail = madeRail({ Ledger: ledger() });
  const made = (answer: RailResult): void => assert.ok(answer.ok, said(answer));
  const somewhere = (): number => 1 + random.below(ROWS);
  const steps: readonly (() => void)[] = [
    () => made(typeInto(rail, `${random.pick(['A', 'B'])}${somewhere()}`, String(random.below(900) / 4))),
    () => made(typeInto(rail, `C${somewhere()}`, String(random.below(90)))),
    () => {
      const row = somewhere();
      made(typeInto(rail, `C${row}`, `=A${row}+B${row}`));
    },
    () => {
      const row = somewhere();
      made(rail.clear(0, { top: row, left: 1, bottom: row + 2, right: 2 }));
    },
    () => made(rail.shiftLines(0, { axis: 'row', at: 2 + random.below(ROWS), count: 1, insert: true })),
    () => rail.undo(random.pick(listed(rail.state)).id),
  ];
  // So many that most of them lie under the changes made last.
  for (let row = 1; row <= ROWS; row++) made(typeInto(rail, `${row % 3 === 0 ? 'B' : 'A'}${row}`, String(row / 2)));
  for (let step = 0; step < 150; step++) {
    random.pick(steps)();
    assert.deepEqual(wrongIn(cellsOfPart(rail)!), [], `after step ${step}`);
  }
  for (let left = listed(rail.state); left.length > 0; left = listed(rail.state)) {
    assert.ok(
      left.some(({ id }) => rail.undo(id)),
      'everything can be taken back',
    );
  }
  assert.equal(cellsOfPart(rail), null);
});
