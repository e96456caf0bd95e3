/*
 * Pins down, character for character, the markup that cells get, both those built from a value and
 * those changed within existing text. The tests run tables of inputs and expected strings, so
 * attribute order, quotes and blanks all count. Functions that change a cell need its place in a
 * text, so a small sheet is scanned first or the offsets are worked out by search. An error with a
 * rich part gets a "#rich:" mark in its `vm` attribute, and the last test collects such marks and
 * swaps them for numbers.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cellsOf, scanSheet } from '../read/sheet.ts';
import {
  cellMarkup,
  formulaCellMarkup,
  numberBeside,
  restyle,
  valueMarks,
  withFormulaAttrs,
  withValueMarks,
} from './cell.ts';
import { applySplices } from './splice.ts';
import type { NewAnswer, WrittenValue } from './types.ts';

/**
 * Shared by two tests: `sub`, `rows` and `cols` end up in the mark as "|1|2|0" behind the error's
 * name, while the cell's own value is written as #VALUE!.
 */
const stopped = { err: '#SPILL!', sub: 1, rows: 2, cols: 0 } as const;

test('every kind of value has its markup', () => {
  // Rows and columns count from 1: row 1, column 2 comes out as `r1="B1"`, and the body below as
  // D3:D3. With `r2` null there is no such attribute.
  const dt = { twoWay: false, row: false, r1: { row: 1, col: 2 }, r2: null, gone: false };
  const table = { body: { top: 3, left: 4, bottom: 3, right: 4 }, dt };
  // A text given as such becomes an inline string, but a formula's or spilled one is `t="str"`. A
  // `spelt` number is written in that spelling, where 0.1 alone would give the shorter one. Blanks
  // or line breaks at a text's ends need `xml:space`, or a reader may drop them.
  const cases: [value: WrittenValue, markup: string][] = [
    [{ kind: 'n', v: 0.1 + 0.2 }, '<c r="B7" s="3"><v>0.30000000000000004</v></c>'],
    [{ kind: 'n', v: 0.1, spelt: '0.10000000000000001' }, '<c r="B7" s="3"><v>0.10000000000000001</v></c>'],
    [{ kind: 's', v: 'a < b' }, '<c r="B7" s="3" t="inlineStr"><is><t>a &lt; b</t></is></c>'],
    [{ kind: 's', v: 'a\n' }, '<c r="B7" s="3" t="inlineStr"><is><t xml:space="preserve">a\n</t></is></c>'],
    [{ kind: 'b', v: true }, '<c r="B7" s="3" t="b"><v>1</v></c>'],
    [{ kind: 'e', v: '#N/A' }, '<c r="B7" s="3" t="e"><v>#N/A</v></c>'],
    [{ kind: 'blank', v: null }, '<c r="B7" s="3"/>'],
    [
      { kind: 'f', text: 'IF(A1>1,"x","")', result: { kind: 's', v: '' } },
      '<c r="B7" s="3" t="str"><f>IF(A1&gt;1,"x","")</f><v/></c>',
    ],
    [
      { kind: 'f', text: 'TODAY()', volatile: true, result: { kind: 'n', v: 5 } },
      '<c r="B7" s="3"><f ca="1">TODAY()</f><v>5</v></c>',
    ],
    [
      { kind: 'f', text: 'A1:A3', cm: 1, spillRef: 'B7', result: { kind: 'e', v: '#SPILL!', rich: stopped } },
      '<c r="B7" s="3" t="e" cm="1" vm="#rich:#SPILL!|1|2|0">' +
        '<f t="array" aca="1" ref="B7" ca="1">A1:A3</f><v>#VALUE!</v></c>',
    ],
    [
      { kind: 'f', text: 'A1:A2*2', cseRef: 'B7:B8', result: { kind: 'n', v: 2 } },
      '<c r="B7" s="3"><f t="array" ref="B7:B8">A1:A2*2</f><v>2</v></c>',
    ],
    [{ kind: 'spilled', result: { kind: 's', v: 'x' } }, '<c r="B7" s="3" t="str"><v>x</v></c>'],
    [
      { kind: 'spilled', result: { kind: 's', v: ' North ' } },
      '<c r="B7" s="3" t="str"><v xml:space="preserve"> North </v></c>',
    ],
    [
      { kind: 'whatif', result: { kind: 'n', v: 2 }, table },
      '<c r="B7" s="3"><f t="dataTable" ref="D3:D3" dt2D="0" dtr="0" r1="B1"/><v>2</v></c>',
    ],
  ];
  for (const [value, markup] of cases) assert.equal(cellMarkup('B7', 3, value, []), markup);
  // Format 0 is left unwritten, so a blank cell in it has nothing to say and vanishes. One further
  // attribute is enough to keep the element.
  assert.equal(cellMarkup('B7', 0, { kind: 'blank', v: null }, []), '');
  assert.equal(cellMarkup('B7', 0, { kind: 'blank', v: null }, [['ph', '1']]), '<c r="B7" ph="1"/>');
  assert.throws(() => cellMarkup('B7', 0, { kind: 'f', text: 'A1', result: { kind: 'e', v: '#CALC!' } }, []), {
    message: "edit: B7's #CALC! has no rich value to write",
  });
});

/**
 * The cell's offsets count into the wrapped text, so both are returned together.
 */
function cellIn(markup: string) {
  const text = `<worksheet><sheetData><row r="1">${markup}</row></sheetData></worksheet>`;
  return { text, cell: cellsOf(text, scanSheet(text).rows[0]!)[0]! };
}

test('a recalculated formula keeps its bytes', () => {
  // The formula's text and the quotes stay, while `t`, `vm` and the value follow the new answer.
  // `ca: false` takes the mark off, and `block` narrows the array's `ref` from A1:A2 to A1.
  const cases: [old: string, value: NewAnswer, now: string][] = [
    [`<c r='A1' t="str"><f>B1</f><v>x</v></c>`, { kind: 'n', v: 2 }, `<c r='A1'><f>B1</f><v>2</v></c>`],
    [
      '<c r="A1" s="4"><f t="shared" ref="A1:A9" si="0">B1&amp;"é"</f></c>',
      { kind: 's', v: 'x' },
      '<c r="A1" s="4" t="str"><f t="shared" ref="A1:A9" si="0">B1&amp;"é"</f><v>x</v></c>',
    ],
    [
      '<c r="A1" t="e" vm="2"><f ca="1">B1</f><v>#VALUE!</v></c>',
      { kind: 'b', v: true, ca: false },
      '<c r="A1" t="b"><f>B1</f><v>1</v></c>',
    ],
    [
      '<c r="A1" cm="1"><f t="array" ref="A1:A2">B1:B2</f><v>1</v></c>',
      { kind: 'e', v: '#SPILL!', rich: stopped, ca: true, block: 'A1', stopped: true },
      '<c r="A1" t="e" cm="1" vm="#rich:#SPILL!|1|2|0"><f t="array" aca="1" ref="A1" ca="1">B1:B2</f><v>#VALUE!</v></c>',
    ],
  ];
  for (const [old, value, now] of cases) {
    const { text, cell } = cellIn(old);
    assert.equal(formulaCellMarkup(text, cell, value), now);
  }
  // An added attribute goes between those present, not at the end.
  assert.equal(withFormulaAttrs('<f t="shared" si="0">', { ca: '1' }), '<f t="shared" ca="1" si="0">');
});

test('a number goes in beside its formula only where the cell says nothing else', () => {
  // Beside `t="str"` a number would be read as text, so null is expected, however the tag is
  // spaced.
  const cases: readonly (readonly [cell: string, now: string | null])[] = [
    ['<c r="B1"><f>A1</f></c>', '<c r="B1"><f>A1</f><v>7</v></c>'],
    ['<c r="B1" s="2"><f>A1</f><v>1</v></c>', '<c r="B1" s="2"><f>A1</f><v>7</v></c>'],
    ['<c r="B1" t="str"><f>A1</f><v>x</v></c>', null],
    ['<c r="B1" t = "str"><f>A1</f><v>x</v></c>', null],
    ['<c\nr="B1" t="str"><f>A1</f><v>x</v></c>', null],
  ];
  for (const [cell, now] of cases) {
    const text = `<row><c r="A1"><f>1</f></c>${cell}</row>`;
    // Adding 3 steps over `<f>`, so the range covers just the formula's text, "A1".
    const from = text.indexOf('<f>A1') + 3;
    const splice = numberBeside(text, { from, to: from + 2 }, 7);
    assert.equal(splice && applySplices(text, [splice], 'cell'), now && text.replace(cell, now), cell);
  }
});

test('a cell formatted and nothing more changes its format alone', () => {
  const cases: [old: string, s: number, now: string][] = [
    [`<c r="A1" s='2' t="s"><v>0</v></c>`, 5, `<c r="A1" s='5' t="s"><v>0</v></c>`],
    ['<c r="A1" s="2" t="s"><v>0</v></c>', 0, '<c r="A1" t="s"><v>0</v></c>'],
    ['<c r="A1" t="s"><v>0</v></c>', 0, '<c r="A1" t="s"><v>0</v></c>'],
    ['<c r="A1"/>', 5, '<c r="A1" s="5"/>'],
  ];
  for (const [old, s, now] of cases) {
    const { text, cell } = cellIn(old);
    assert.equal(restyle(text, cell, s), now);
  }
});

test('the marks of rich values are read and numbered in the order of the cells', () => {
  // The `vm="9"` in A2 is part of its text, not an attribute, and must not be counted.
  const text =
    '<sheetData><row r="1"><c r="A1" t="e" vm="#rich:#CALC!|3"><v>#VALUE!</v></c><c r="B1"><v>1</v></c></row>' +
    '<row r="2"><c r="A2" t="str" vm="7"><v>say vm="9" here</v></c></row></sheetData>';
  assert.deepEqual(valueMarks(text), ['#rich:#CALC!|3', '7']);
  assert.deepEqual(valueMarks('<x:row r="1"><x:c r="A1" t="e" vm="2"><x:v>#VALUE!</x:v></x:c></x:row>'), ['2']);
  const numbered = withValueMarks(text, mark => (mark === '7' ? 2 : 1));
  assert.deepEqual(valueMarks(numbered), ['1', '2']);
  assert.equal(
    withValueMarks(numbered, mark => mark),
    numbered,
  );
});
