/*
 * Sets one row between two sound ones, scans the sheet and checks how far damageOf says the damage
 * goes. The answer is an empty text for none, the numbers of the damaged rows, or "all" where
 * nothing of the sheet can be written. A flaw that only makes cells uncertain stays with its row;
 * one that breaks the markup or the order of rows costs the whole sheet.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { damageOf } from './damage.ts';
import { scanSheet } from './sheet.ts';

/** What is damaged of a sheet whose second row, of three, is this one. */
function damageWith(row: string): string {
  // The third row's tag is like the first's. Where the second says the same and the third follows
  // it directly, damageOf leaves the third's tag out of the text it checks whole. The cases with a
  // stray closing tag in between make sure that the stray one is still seen.
  const sound = (r: number): string =>
    `<row r="${r}" x14ac:dyDescent="0.2"><c r="A${r}"><v>1</v></c><c r="B${r}" s="1" t="str"><f>"&lt;"</f><v/></c></row>`;
  const text = `<worksheet xmlns:x14ac="x"><sheetData>${sound(1)}${row}${sound(3)}</sheetData></worksheet>`;
  const { whole, rows } = damageOf(text, scanSheet(text));
  return whole ? 'all' : rows.map(({ r }) => r).join();
}

test('a sheet tells the rows that nothing may be written into', () => {
  const [A, B] = ['<c r="A2"><v>1</v></c>', '<c r="B2"><v>1</v></c>'];
  // B2 before A2 fails because column 1 comes after column 2. XFE counts as 24 × 676 + 6 × 26 + 5
  // = 16,385, one past Excel's last column. Row 5 costs the whole sheet, since row 3 follows it.
  const cases: readonly (readonly [row: string, damaged: string])[] = [
    [`<row r="2">${A}${B}</row>`, ''],
    [`<row r="2"/>`, ''],
    // Written otherwise than Excel does, and no less certain.
    [`<row r='2'> <c t="n" r='A2' ><v>1</v></c><c><is><r><t>x</t></r></is></c><!-- said --></row>`, ''],
    ['<row r="2"><c r="A2" t="str"><v><![CDATA[a & b]]></v></c></row>', ''],
    // In a format that no stylesheet has, which is drawn as the first.
    ['<row r="2"><c r="A2" s="99999"><v>1</v></c></row>', ''],
    ['<row r="2"><c r="A2" s="0.5"><v>1</v></c></row>', '2'],
    [`<row r="2">${A}${A}</row>`, '2'],
    [`<row r="2">${B}${A}</row>`, '2'],
    ['<row r="2"><c r="A7"><v>1</v></c></row>', '2'],
    [`<row r="2"><c r="A2">${B}</c></row>`, '2'],
    [`<row r="2"><row r="9">${A}</row></row>`, '2'],
    [`<row r="2"><!-- ${A} -->${A}</row>`, '2'],
    ['<row r="2"><c r="A2" t="str"><v><![CDATA[</v></c><c r="Z2"/>]]></v></c></row>', '2'],
    ['<row r="2"><c r="A2"><v>1</v><v>2</v></c></row>', '2'],
    ['<row r="2"><c r="A2"><v>2</v><f>1+1</f></c></row>', '2'],
    ['<row r="2"><c r="A&#50;"><v>1</v></c></row>', '2'],
    ['<row r="2"><c r="A0"><v>1</v></c></row>', '2'],
    ['<row r="2"><c r=""><v>1</v></c></row>', '2'],
    ['<row r="2"><c r="A&gt;"><v>1</v></c></row>', '2'],
    ['<row r="2"><c r="XFE2"><v>1</v></c></row>', '2'],
    // One bit of a "<" was flipped.
    ['<row r="2"><c r="A2">=v>2</v></c></row>', 'all'],
    ['<row r="2"><c r="A2">|f>1+1</f><v>2</v></c></row>', 'all'],
    ['<row r="2"><c r="A2"><f>1+1</f>4v>2</v></c></row>', 'all'],
    ['<row r="1.5"><c r="A2"><v>2</v></c></row>', 'all'],
    [`<!-- <row r="2">${A}</row> -->`, 'all'],
    [`<row r="2">${A}<c r="B2"><v>1</v></row>`, 'all'],
    ['<row r="2"><c r="A2" t="str"><v>a & b</v></c></row>', 'all'],
    ['<row r="2"><c r="A2" new:x="1"><v>1</v></c></row>', 'all'],
    [`<row r="2">${A}`, 'all'],
    [`<row r="5">${A}</row>`, 'all'],
    // Its tag says what its neighbours' say.
    [`<row r="2" x14ac:dyDescent="0.2">${A}</row>`, ''],
    [`<row r="2" x14ac:dyDescent="0.2">${A}</row></row>`, 'all'],
    ['<row r="2" x14ac:dyDescent="0.2"/></row>', 'all'],
    [`<row r="2" new:dyDescent="0.2">${A}</row>`, 'all'],
    [`<row r="2">${A}</row></sheetData><sheetData>`, 'all'],
  ];
  for (const [row, damaged] of cases) assert.equal(damageWith(row), damaged, row);
  // Without a cell table there is no row to write into, so the sheet counts as lost whole.
  const bare = '<worksheet><sheetViews/></worksheet>';
  assert.equal(damageOf(bare, scanSheet(bare)).whole, true);
});
