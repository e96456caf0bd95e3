/*
 * Checks how rules are read out of a sheet's text, found for a cell, held against an entry, cut by
 * a block and written back. The helpers build the least text that `rulesOf` can walk, and the
 * tests of cutting and writing start from what it reads, so a change in reading reaches them too.
 * The tests of single entries make their values by hand with `n` and `s` and need no sheet. Areas
 * are compared as `sqrefOf` spells them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sqrefOf } from '../write/shiftrules.ts';
import type { CellValue } from '../write/types.ts';
import { acceptRule, meetsRule, rulesOf, rulesWithout, rulesXml, takenBy } from './entryrules.ts';
import type { EntryRule, ListItems } from './types.ts';

const n = (v: number): CellValue => ({ kind: 'n', v });
const s = (v: string): CellValue => ({ kind: 's', v });
/**
 * `rulesOf` looks for rules only past the end of the cell table, so whatever is tested has to
 * stand after `sheetData`.
 */
const sheet = (after: string): string =>
  `<worksheet><sheetData><row r="1"><c r="A1"/></row></sheetData>${after}</worksheet>`;
/**
 * The count of 9 is wrong on purpose for every use here: reading ignores it, and writing has to
 * put the true number in its place.
 */
const rules = (inner: string): string => sheet(`<dataValidations xr:uid="{1}" count="9">${inner}</dataValidations>`);

test("a sheet's rules are read with the file format's defaults, Excel's extension after them", () => {
  const text = sheet(
    '<dataValidations count="2"><dataValidation type="whole" operator="equal" sqref="B2 D5:C3 F:F 8:9"><formula1>1&lt;2</formula1></dataValidation><dataValidation showInputMessage="1" prompt="Hello" sqref="A1"/></dataValidations>' +
      '<extLst><ext><x14:dataValidations><x14:dataValidation type="list" showErrorMessage="1"><x14:formula1><xm:f>Lists!$A$1:$A$3</xm:f></x14:formula1><xm:sqref>A1:A9</xm:sqref></x14:dataValidation></x14:dataValidations></ext></extLst>',
  );
  const [whole, message, list] = rulesOf(text);
  // Corners come out in order (D5:C3 as C3:D5), and whole columns and rows are spelled out to the
  // sheet's last row and column.
  assert.equal(sqrefOf(whole!.areas), 'B2 C3:D5 F1:F1048576 A8:XFD9');
  assert.deepEqual([whole!.formula1, whole!.formula2, whole!.showError, whole!.ext], ['1<2', null, false, false]);
  // The extension keeps its formula in `xm:f` and its cells in a child element instead of an
  // attribute; both read like a sheet's own.
  assert.deepEqual([list!.formula1, list!.ext, sqrefOf(list!.areas)], ['Lists!$A$1:$A$3', true, 'A1:A9']);
  assert.equal(message!.type, 'none');
  // A rule that only shows a message says nothing of what is typed.
  assert.equal(acceptRule(rulesOf(text), 1, 1)?.type, 'list');
  // Row 99, column 6 is F99, which only the F:F part of the first rule holds.
  assert.equal(acceptRule(rulesOf(text), 99, 6)?.type, 'whole');
});

test('a list takes what Excel takes from it', () => {
  const typed: ListItems = { literal: ['Red', ' b ', '1', '2', '3.5'] };
  const cells: ListItems = {
    cells: [
      { kind: 's', v: 'Apple' },
      { kind: 'n', v: 12 },
      { kind: 'n', v: 0.1 + 0.2 },
    ],
  };
  // Typed items are matched exactly against the trimmed entry, so " b " can never be met, while a
  // number also matches by value: 2.0 finds "2". Items from cells ignore case, compare numbers to
  // 15 digits (0.1 + 0.2 is 0.3) and keep text apart from numbers, so '12 misses 12.
  const cases: readonly (readonly [CellValue, string, ListItems, boolean])[] = [
    [s('red'), 'red', typed, false],
    [s('b'), ' b ', typed, false],
    [n(2), '2.0', typed, true],
    [s('2'), "'2", typed, true],
    [s('APPLE'), 'APPLE', cells, true],
    [n(0.3), '0.3', cells, true],
    [s('12'), "'12", cells, false],
  ];
  for (const [value, input, list, taken] of cases) assert.equal(takenBy(list)(value, input), taken, input);
});

test('what meets a rule', () => {
  const bounds = (b1: number, b2 = b1) => ({ b1, b2 });
  const lengthOf = (value: CellValue): number => String(value.v).length;
  // TRUE and FALSE count as infinity: FALSE is greater than 0, and TRUE fails 1 to 10 at the upper
  // bound. Text and errors are refused before any comparison, so "abc" does not pass as not
  // between. Operators with one bound ignore the second.
  const cases: readonly (readonly [EntryRule['type'], EntryRule['operator'], CellValue, [number, number], boolean])[] =
    [
      ['whole', 'between', n(5), [1, 10], true],
      ['whole', 'between', n(5.5), [1, 10], false],
      ['whole', 'between', { kind: 'b', v: true }, [1, 10], false],
      ['decimal', 'greaterThan', { kind: 'b', v: false }, [0, 0], true],
      ['decimal', 'notBetween', s('abc'), [1, 2], false],
      ['time', 'lessThan', n(0.5), [0.6, 0], true],
      ['textLength', 'lessThanOrEqual', s('12345'), [4, 0], false],
      ['date', 'equal', { kind: 'e', v: '#N/A' }, [1, 1], false],
    ];
  for (const [type, operator, value, [b1, b2], met] of cases) {
    const rule = { type, operator, allowBlank: false };
    assert.equal(meetsRule(rule, value, { bounds: bounds(b1, b2), lengthOf }), met, `${type} ${operator} ${value.v}`);
  }
  // Only a true boolean or a number other than 0 passes; the text "TRUE" does not. `allowBlank`
  // has no say, since the entry is not blank.
  assert.equal(
    meetsRule({ type: 'custom', operator: 'between', allowBlank: true }, s('x'), { custom: 'TRUE', lengthOf }),
    false,
  );
});

test('cutting cells out of rules leaves the pieces Excel leaves, with formulas that read the same cells', () => {
  const text = rules(
    '<dataValidation type="custom" sqref="B1:B10"><formula1>A1&gt;$C$1</formula1></dataValidation><dataValidation type="whole" sqref="D1:D10"><formula1>1</formula1></dataValidation><dataValidation type="list" sqref="B2"><formula1>"a,b"</formula1></dataValidation>',
  );
  const file = rulesOf(text).map(rule => ({ ...rule, unchanged: true }));
  // The block is B1:B3. The first rule now starts three rows lower, so A1 becomes A4 while $C$1
  // stays; the list on B2 loses its only cell and drops out.
  const [custom, whole, ...rest] = rulesWithout(file, { top: 1, left: 2, bottom: 3, right: 2 });
  assert.deepEqual([sqrefOf(custom!.areas), custom!.formula1], ['B4:B10', 'A4>$C$1']);
  // Identity, not mere likeness: a rule that the block misses is handed back as the same object.
  assert.equal(whole, file[1]);
  assert.equal(rest.length, 0);
  assert.equal(sqrefOf(rulesWithout(file, { top: 3, left: 4, bottom: 4, right: 5 })[1]!.areas), 'D1:D2 D5:D10');
});

test('rules are written in the order of the file format, the untouched ones as they were', () => {
  // The two spaces, the odd order of attributes and a column past XFD would not survive a rewrite,
  // so they show that the text was carried over whole.
  const kept = '<dataValidation  sqref="ZZZZ1" type="whole"><formula1>1</formula1></dataValidation>';
  const text = rules(
    `${kept}<dataValidation type="decimal" errorStyle="warning" allowBlank="1" showErrorMessage="1" error="No &amp; no" sqref="A1 B2:B3" operator="notBetween"><formula1>1</formula1><formula2>2</formula2></dataValidation>`,
  );
  const [unreadable, decimal] = rulesOf(text);
  const written = rulesXml(
    [{ ...unreadable!, unchanged: true }, decimal!],
    '',
    '<dataValidations xr:uid="{1}" count="9">',
  );
  assert.equal(
    written,
    `<dataValidations xr:uid="{1}" count="2">${kept}<dataValidation type="decimal" errorStyle="warning" operator="notBetween" allowBlank="1" showErrorMessage="1" error="No &amp; no" sqref="A1 B2:B3"><formula1>1</formula1><formula2>2</formula2></dataValidation></dataValidations>`,
  );
  // The `xml` of the two differs because the operator has moved forward, so it is blanked before
  // comparing.
  const [, again] = rulesOf(sheet(written!));
  assert.deepEqual({ ...again, xml: '' }, { ...decimal, xml: '' }, 'what is written reads back the same');
  assert.equal(rulesXml([]), null);
});
