/*
 * Checks which sheet names are refused, then how a rename rewrites formulas, first one at a time
 * and then inside the markup of a part. The maps are keyed in capitals because a name found in a
 * formula is upper-cased before it is looked up. Results are compared whole, so what a rename must
 * leave alone is checked along with what it changes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { renameInElements, renameInFormula, sheetNameProblem } from './sheetnames.ts';

test('a name that cannot be taken is refused in a sentence', () => {
  const cases: [name: string, sentence: string | null][] = [
    ['', 'A sheet needs a name.'],
    ['x'.repeat(31), null],
    ['x'.repeat(32), "That name is 32 characters. A sheet's name is at most 31."],
    ['a/b', "A sheet's name cannot have any of these in it:  :  \\  /  ?  *  [  ]"],
    ['a\tb', "A sheet's name cannot have a line break or a tab in it."],
    ['a\uffffb', "A sheet's name cannot have a character in it that no workbook can hold."],
    ['half \ud83d', "A sheet's name cannot have a character in it that no workbook can hold."],
    ['whole \u{1f600}', null],
    ["a'", "A sheet's name cannot begin or end with an apostrophe."],
    ['hISTORY', '"History" is a name Excel keeps for itself. Choose another.'],
    ['History 2', null],
    ['data', 'There is already a sheet called "Data".'],
  ];
  for (const [name, sentence] of cases) assert.equal(sheetNameProblem(name, ['Data']), sentence);
});

test('a rename replaces the prefixes that name the sheet', () => {
  // Jan and Feb trade names here: each prefix is looked up once, so a name just written is not
  // renamed again.
  const map = new Map([
    ['DATA', 'Q1 2026'],
    ['JAN', 'Feb'],
    ['FEB', 'Jan'],
  ]);
  // Text in quotation marks, a prefix with a workbook in brackets and the longer name Datas stay
  // as they are. Either end of a range of sheets is renamed by itself, and one end that needs
  // quotes puts them round both.
  const cases = [
    ['Data!B2+\'data\'!C3&"Data!A1"', "'Q1 2026'!B2+'Q1 2026'!C3&\"Data!A1\""],
    ['[1]Data!B2+Datas!A1', '[1]Data!B2+Datas!A1'],
    ['Jan!A1+Feb!A1', 'Feb!A1+Jan!A1'],
    ['SUM(Jan:Mar!A1)', 'SUM(Feb:Mar!A1)'],
    ['SUM(Apr:Data!A1)', "SUM('Apr:Q1 2026'!A1)"],
  ] as const;
  for (const [old, now] of cases) {
    assert.deepEqual(renameInFormula(old, map), { text: now, changed: now !== old, bad: false });
  }
});

test('formulas that a script wrote as CDATA are renamed too', () => {
  // The "<f>" held in the first CDATA must not count as a start tag. The second formula has
  // nothing to rename and so keeps its CDATA; the third is never closed and is left alone.
  const written = '<f><![CDATA[IF(Data!A1<2,"<f>",]]>Data!B1)</f><f><![CDATA[A1<2]]></f><f><![CDATA[Data!A1';
  const now = '<f>IF(X!A1&lt;2,"&lt;f&gt;",X!B1)</f><f><![CDATA[A1<2]]></f><f><![CDATA[Data!A1';
  const renamed = renameInElements(written, ['f'], new Map([['DATA', 'X']]));
  assert.deepEqual(renamed, { text: now, changed: 1, bad: null });
});

test('a formula that cannot be read and may name the sheet stops the rename', () => {
  const map = new Map([['DATA', 'X']]);
  // The formula B1&quot; has no "!" and does not contain DATA, so it is passed over before any
  // parsing and stops nothing.
  const good = `<c:f a=">">Data!A1&amp;&quot;a&quot;</c:f><f>B1&quot;</f><f t="shared" si="0"/><name>Data!A1</name>`;
  const now = `<c:f a=">">X!A1&amp;"a"</c:f><f>B1&quot;</f><f t="shared" si="0"/><name>Data!A1</name>`;
  assert.deepEqual(renameInElements(good, ['f'], map), { text: now, changed: 1, bad: null });
  const bad = '<f>Data!A1</f><f>SUM((data!"</f><f>Data!A1</f>';
  // Replacing a string changes its first match only: the formula before the unreadable one is
  // renamed, the one after it is not.
  assert.deepEqual(renameInElements(bad, ['f'], map), {
    text: bad.replace('Data', 'X'),
    changed: 1,
    bad: 'SUM((data!"',
  });
});
