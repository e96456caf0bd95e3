/*
 * Fills small random sheets with formulas through settledCells and holds the text to what
 * replaySheet makes of the same edits, and the scan to a fresh scan of that text. Each test cell
 * carries its formula twice: shared and untranslated for settledCells, and already moved to its
 * own row for replaySheet. Cells that settledCells reports as left are taken out of the edits
 * before the two are compared.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { randomFrom } from '../../../test/mixes.ts';
import { scanSheet } from '../read/sheet.ts';
import { cellRef } from '../read/view.ts';
import { translateFormula } from './refshift.ts';
import { type FormulaBelow, settledCells } from './settledcells.ts';
import { replaySheet } from './sheet.ts';
import type { ReplayEdit, TypedFormula } from './types.ts';

const HEAD = '<worksheet><dimension ref="B2:D9"/><sheetData>';
const TAIL = '</sheetData><mergeCells count="1"><mergeCell ref="A1:B1"/></mergeCells></worksheet>';

type Cell = ReplayEdit & { readonly below: FormulaBelow; readonly value: TypedFormula };

const settledInto = (text: string, cells: readonly Cell[]): ReturnType<typeof settledCells> =>
  settledCells(text, scanSheet(text), {
    length: cells.length,
    rows: Uint32Array.from(cells, ({ row }) => row),
    cols: Uint16Array.from(cells, ({ col }) => col),
    formats: Uint32Array.from(cells, ({ s }) => s!),
    formulas: cells.map(({ below }) => below),
    resultAt: at => cells[at]!.value.result!,
  });

/** As row 5 has each. */
const FORMULAS = [
  'B5*2',
  'SUM($B5:C$9)*B6+1.5',
  'B5&"<é "',
  ' B5',
  'TODAY()-B5',
  // Above the sheet's first row from some cells, and below its last one from others.
  'B1+A1048574',
  'SUM(Sales[Qty])+B5',
  'B5&"Ω"',
].map(
  (text): FormulaBelow => ({ row: 5, value: { kind: 'f', text, result: null, volatile: text.startsWith('TODAY') } }),
);

const RESULTS = [
  { kind: 'n', v: 0.1 },
  { kind: 'n', v: -1e21 },
  { kind: 'n', v: 5, ca: true },
  { kind: 's', v: 'a<b ' },
  { kind: 'blank', v: null },
] as const;

test('formulas are written into a sheet as any are, and its scan is that of the new text', () => {
  const random = randomFrom(5);
  for (let round = 0; round < 90; round++) {
    const row = (r: number): string => {
      const cells = [2, 4]
        .filter(() => random.below(4) > 0)
        .map(col => `<c r="${cellRef(r, col)}" s="1"><v>${r}</v></c>`);
      if (random.below(6) === 0) return `<row r="${r}" ht="${r}"/>`;
      return `<row r="${r}"${random.pick(['', ' spans="2:4"'])}>${cells.join('')}</row>${random.pick(['', '\n'])}`;
    };
    const rows = [2, 3, 5, 6, 7, 9].map(row).join('');
    const text = HEAD + rows + TAIL;
    // The last formula joins from round 60 on: its Ω does not fit in one byte as é does, so those
    // rounds can make settledCells start over with a wide writer.
    const known = round < 60 ? FORMULAS.slice(0, -1) : FORMULAS;
    // The order, by row and then by column, is needed: settledCells takes each run of one row
    // number together, with its first and last columns as the bounds. Rows 4 and 12 are not in the
    // sheet, and row 6 gets nothing.
    const cells = [2, 3, 4, 5, 7, 9, 12].flatMap(r =>
      [1, 3, 5, 28].flatMap((col): Cell[] => {
        const below = random.pick(known);
        // From row 5 to row 7, SUM($B5:C$9) becomes SUM($B7:C$9).
        const said = translateFormula(below.value.text, r - below.row, 0).text;
        const value = { ...below.value, text: said, result: random.pick(RESULTS) };
        return random.below(2) === 0 ? [] : [{ row: r, col, s: random.below(3), below, value }];
      }),
    );
    const now = settledInto(text, cells);
    assert.ok(now);
    const put = cells.filter((_, at) => !now.left.has(at)).map(({ below, ...edit }) => edit);
    assert.equal(now.text, replaySheet(text, scanSheet(text), put));
    assert.deepEqual(now.scan, scanSheet(now.text));
    // Only rows that are not there, or hold nothing, are left to the others.
    for (const at of now.left) assert.doesNotMatch(text, new RegExp(`<row r="${cells[at]!.row}"[^/>]*>`));
  }
  // A comment among the rows is refused even with no formulas to write, since that is checked
  // before any cell is looked at.
  assert.equal(settledInto(`${HEAD}<!-- --><row r="2"/>${TAIL}`, []), null);
});
