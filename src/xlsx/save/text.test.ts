/*
 * Runs the text tools on small strings of markup, where the expected results fix how nesting,
 * overlap and left-out attributes are handled.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findTag } from '../read/tags.ts';
import { chainEntries, cutOut, elementsOf, formulaTexts, innerOf, refOfArea, SHEET_FORMULAS } from './text.ts';

test('elements are found whole, with their like inside them', () => {
  const text = '<r><x:g n="1">a<x:g>b</x:g><x:g/></x:g><g/><!-- <g> --></r>';
  assert.deepEqual(
    elementsOf(text, 'g').map(found => found.text),
    ['<x:g n="1">a<x:g>b</x:g><x:g/></x:g>', '<x:g>b</x:g>', '<x:g/>', '<g/>'],
  );
  assert.equal(innerOf(text, findTag(text, 'g')!), 'a<x:g>b</x:g><x:g/>');
  // The spans come unsorted and two overlap: 1 to 3 and 2 to 4 leave one gap up to 4, so 0, 4 and
  // 789 stay.
  assert.equal(
    cutOut('0123456789', [
      [5, 7],
      [1, 3],
      [2, 4],
    ]),
    '04789',
  );
});

test('formulas, chain entries and areas are read as the comparisons need them', () => {
  // The self-closed f and the formula with an element inside it give no entry.
  const sheet =
    '<f>A1&amp;"x"</f><x:formula1 a="1">2</x:formula1><f t="shared" si="1"/><formula><b/></formula><formula2>3</formula2><f><![CDATA[A1<4]]></f>';
  assert.deepEqual(
    formulaTexts(sheet, SHEET_FORMULAS).map(found => found.text),
    ['A1&"x"', '2', '3', 'A1<4'],
  );
  const chain = '<calcChain><c r="A1"/><c r="B1" i="2"/><c r="C1"/></calcChain>';
  // C1 has no i and takes 2 from B1; A1 precedes any i, hence null.
  assert.deepEqual(
    chainEntries(chain).map(({ sheet: on, ref }) => [on, ref]),
    [
      [null, 'A1'],
      [2, 'B1'],
      [2, 'C1'],
    ],
  );
  assert.equal(refOfArea({ top: 2, left: 27, bottom: 2, right: 27 }), 'AA2');
  assert.equal(refOfArea({ top: 2, left: 2, bottom: 3, right: 3 }), 'B2:C3');
});
