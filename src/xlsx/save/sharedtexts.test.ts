/*
 * Four formulas in column B share one text. The cell that has it is typed over, and the saved file
 * must read back without a problem after each of three changes made one upon the other. Then the
 * last file is damaged piece by piece, and each damage has to be named.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sheetXml } from '../../../test/book.ts';
import { assertNamed } from '../../../test/faults.ts';
import { bookBytes } from '../../../test/package.ts';
import { openRail } from '../rail/index.ts';
import { textPart } from '../read/parts.ts';
import { openWorkbook } from '../read/workbook.ts';
import { buildFile } from './build.ts';
import { verify } from './verify.ts';

const SHEET = 'xl/worksheets/sheet1.xml';

/**
 * `own` ends the tag itself: with a text for the cell that has the formula, with a bare close for
 * the others.
 */
const shared = (ref: string, own: string, v: number) => ({
  xml: `<c r="${ref}"><f t="shared" ca="1"${own}<v>${v}</v></c>`,
});

test('the text of a run of formulas passes to the first that is left of it, as it reads there', () => {
  const original = bookBytes({
    sheets: {
      One: sheetXml({
        ...{ A1: 1, A2: 2, A3: 3, A4: 4 },
        B1: shared('B1', ' ref="B1:B4" si="0">A1*2+Two!$A$1+Two!A1</f>', 12),
        ...{ B2: shared('B2', ' si="0"/>', 14), B3: shared('B3', ' si="0"/>', 16), B4: shared('B4', ' si="0"/>', 18) },
      }),
      Two: sheetXml({ A1: 5, A2: 5, A3: 5, A4: 5 }),
    },
  });
  const book = openWorkbook(original);
  assert.ok(book.ok);
  const rail = openRail(book, { today: { y: 2026, m: 3, d: 14 } });
  // Null verifies the sheet as the rail writes it. A text takes its place in the built file, while
  // the rail still holds the right one.
  const check = (text: string | null): readonly string[] => {
    const parts = new Map(rail.parts());
    if (text !== null) parts.set(SHEET, textPart(text));
    return verify(original, buildFile(original, parts, book.pkg), rail, parts).problems;
  };
  // Typing over B1 makes B2 the first that shares. One row down, A1*2 reads A2*2 and Two!A1 reads
  // Two!A2, while Two!$A$1 stays.
  const steps = [
    () => rail.type(0, 1, 2, '5'),
    // The cell that takes the text over has another answer too, and the sheet that it reads another name.
    () => rail.type(0, 2, 1, '7'),
    () => rail.renameSheet(1, 'Next year'),
  ];
  for (const step of steps) {
    assert.equal(step().ok, true);
    assert.deepEqual(check(null), []);
  }
  const wrong = 'One!B2 does not have the text of the formula that it shares';
  const lost = 'One!B2 shares a formula, and no cell has its text';
  assertNamed(
    [
      [SHEET, 'A2*2', 'A1*2', wrong],
      [SHEET, 'A2*2', 'A2*3', wrong],
      [SHEET, /'Next year'!A2/, 'Two!A2', wrong],
      [SHEET, /'Next year'!A2/, "'Next year'!A1", wrong],
      [SHEET, 'ref="B1:B4"', 'ref="B2:B4"', wrong],
      [SHEET, 'ref="B1:B4" ', '', wrong],
      [SHEET, 'ca="1" si="0">', 'si="0">', "One!B2's formula changed, not just its result"],
      [SHEET, /(?<=si="0")>[^<]+<\/f>/, '/>', lost],
      [SHEET, /<c r="B2">.*?<\/c>/, '<c r="B2"><v>5</v></c>', "One!B2's formula changed, not just its result"],
    ],
    part => rail.parts().get(part)!.text(),
    (_, corrupt) => check(corrupt),
  );
});
