/*
 * Drives the shared-string reader and the run reader with small inline markup and compares the
 * results exactly. One test covers item texts, lookup by index and the places of rich items; the
 * other covers the facts kept for a run.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { unescapeX } from './spelling.ts';
import { readSharedStrings, runsIn, textIn } from './strings.ts';

test('each item gives the text that Excel shows', () => {
  const cases: readonly [string, string][] = [
    ['<si><t>plain</t></si>', 'plain'],
    ['<si><t xml:space="preserve"> a &amp; b\r\n</t></si>', ' a & b\n'],
    ['<si><t>a_x000D_b _x005F_x0041_</t></si>', 'a\rb _x0041_'],
    ['<si/>', ''],
    ['<si ><t/></si>', ''],
    ['<si><t>東</t><rPh sb="0" eb="1"><t>ひがし</t></rPh><t>京</t></si>', '東京'],
    ['<si><r><t>plain </t></r><r><t>too</t></r></si>', 'plain too'],
    ['<si><r><t>bold</t></r><r><rPr><b/></rPr><t>er</t></r></si>', 'bolder'],
  ];
  // Among very many, and asked for in any order.
  const many = `<si><t>usual</t></si>`.repeat(3000);
  // The 3000 items outgrow the 1024 places first reserved, so the list has to grow twice. `<sib/>`
  // begins like an item but must not be counted.
  const strings = readSharedStrings(`<sst>${many}${cases.map(([item]) => item).join('')}<sib/></sst>`);
  assert.equal(strings.count, 3000 + cases.length);
  for (const [at, [item, text]] of [...cases.entries()].reverse()) assert.equal(strings.text(3000 + at), text, item);
  assert.deepEqual([0, 2999].map(strings.text), ['usual', 'usual']);
  // The place list has spare room after the last item, so an index equal to the count must be
  // refused by comparison.
  assert.deepEqual([-1, 0.5, Number.NaN, strings.count].map(strings.text), [
    undefined,
    undefined,
    undefined,
    undefined,
  ]);
  // Only the last case contains `rPr`; the one before it has runs but stays out of `runs`.
  const rich = 3000 + cases.length - 1;
  assert.deepEqual([strings.runs.size, strings.runs.has(rich), strings.runs.get(rich)?.length], [1, true, 2]);
  assert.equal(readSharedStrings('<x:sst><x:si><x:t>a</x:t></x:si></x:sst>').text(0), 'a');
  assert.equal(readSharedStrings('').count, 0);
  assert.equal(unescapeX('_x00e9_'), 'é');
  // After "ab" one letter is still wanted, so "cd" is read whole and the loop stops at four.
  assert.equal(textIn('<t>ab</t><t>cd</t><t>ef</t>', 0, 99, 3), 'abcd', 'no more is read than is asked for');
});

test('runs say what they set; one without properties inherits', () => {
  const text =
    '<r><t>a</t></r><r><rPr/><t>b</t></r><r><rPr><b val="0"/><i/><u/><sz val="9"/><color theme="1" tint="-0.5"/><rFont val="Arial"/></rPr><t>c</t></r>';
  const [first, second, third] = runsIn(text, 0, text.length);
  assert.deepEqual(first, { text: 'a', inherits: true });
  assert.deepEqual(second, { text: 'b', inherits: false });
  // Strict comparison also proves that no `vertAlign` key is present.
  assert.deepEqual(third, {
    text: 'c',
    inherits: false,
    bold: false,
    italic: true,
    strike: false,
    underline: 'single',
    size: 9,
    font: 'Arial',
    color: { theme: 1, tint: -0.5 },
  });
});
