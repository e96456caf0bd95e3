/*
 * Holds `formatValue` against workbooks that carry both question and answer: a cell whose whole
 * formula is TEXT of one cell keeps its result beside it. The source cell is looked up by
 * reference, its value goes through the formatter with the code from the formula, and differences
 * gather over all the files before they are asserted, so one run shows them together.
 */
import assert from 'node:assert/strict';
import { corpusTest } from '../../../test/shared.ts';
import { readWorkbook } from '../read/reader.ts';
import type { CellRecord } from '../read/types.ts';
import { openWorkbook } from '../read/workbook.ts';
import { formatValue } from './numfmt.ts';

/** A formula that is nothing but TEXT of one cell of its own sheet. */
const TEXT_OF_CELL = /^TEXT\(\$?([A-Z]{1,3})\$?(\d+),"((?:[^"]|"")*)"\)$/;

corpusTest('TEXT of a cell gives the very text that Excel stored', files => {
  const differences: string[] = [];
  let compared = 0;
  for (const file of files) {
    const book = openWorkbook(file.read());
    if (!book.ok) continue;
    const reader = readWorkbook(book);
    for (const { index, type } of book.sheets) {
      if (type !== 'worksheet' || !reader.sheet(index)!.text.includes('>TEXT(')) continue;
      const cells = reader.rows(index, 1, Number.POSITIVE_INFINITY).flatMap(row => row.cells.map(({ cell }) => cell));
      const byRef = new Map(cells.map(cell => [cell.ref, cell]));
      // A missing or empty source counts as 0, as a blank does in Excel when TEXT refers to it.
      const storedIn = (cell: CellRecord | undefined): unknown => {
        if (cell === undefined || cell.v === null) return 0;
        if (cell.t === 'n') return Number(cell.v);
        return cell.t === 'b' ? cell.v === '1' : cell.t === 's' ? reader.strings.text(Number(cell.v)) : cell.v;
      };
      for (const cell of cells) {
        const asked = cell.t === 'str' && cell.f !== null ? TEXT_OF_CELL.exec(cell.f) : null;
        if (!asked) continue;
        const source = byRef.get(asked[1]! + asked[2]!);
        if (source?.t === 'e') continue;
        const code = asked[3]!.replaceAll('""', '"');
        const { text } = formatValue(storedIn(source), code, { date1904: book.date1904 });
        compared++;
        if (text !== cell.v) differences.push(`${file.name} ${cell.ref}: ${cell.f} is ${cell.v}, drawn ${text}`);
      }
    }
  }
  assert.deepEqual(differences, []);
  // Without this floor, a pattern that matched nothing would leave the list of differences empty
  // and pass.
  assert.ok(compared > 1000, `${compared} compared`);
});
