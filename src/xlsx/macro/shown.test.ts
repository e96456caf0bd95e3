/*
 * Checks shownAs against a table of format codes, passing each code as the assertion's message so
 * that a failure names its row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { shownAs } from './shown.ts';

test('a number format says what a macro reads from the cell', () => {
  // The last two rows share a code: kr means money only when given as the sign.
  const cases: readonly [code: string, shown: string, money?: string][] = [
    ['General', 'number'],
    ['#,##0.00', 'number'],
    ['[$-409]#,##0', 'number'],
    ['d/m/yyyy', 'date'],
    ['[$-409]h:mm AM/PM', 'date'],
    ['"$"#,##0.00', 'money'],
    ['_-* #,##0.00\\ [$€-407]_-', 'money'],
    ['#,##0.00\\ "kr"', 'money', 'kr'],
    ['#,##0.00\\ "kr"', 'number'],
  ];
  for (const [code, shown, money] of cases) assert.equal(shownAs(code, money), shown, code);
});
