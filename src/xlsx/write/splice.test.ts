/*
 * Checks the text rules that writers of a part share, by comparing exact strings. The cases run
 * from splicing and finding or setting attributes, through the spelling of text and numbers, to
 * what rewritten cells and emptied rows keep. Each test builds its own input and shares no state,
 * so they can run in any order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { areaText } from '../read/areas.ts';
import { familyOf } from './fontfamilies.ts';
import {
  applySplices,
  attrsCarried,
  attrValueSpan,
  escapeAttr,
  escapeText,
  numberText,
  plainRow,
  preserves,
  tagWithAttr,
} from './splice.ts';

test('splices are applied in one pass over the text as it was given', () => {
  const text = 'abcdef';
  assert.equal(applySplices(text, [], 'formula'), text);
  const splices = [
    { at: 4, end: 5, insert: 'E' },
    { at: 2, end: 2, insert: '1' },
    { at: 2, end: 4, insert: 'C' },
    { at: 2, end: 2, insert: '2' },
  ];
  // Sorting goes by start, then end, so both empty spans at 2 come before the span 2 to 4, and "1"
  // stays ahead of "2" because the sort is stable.
  assert.equal(applySplices(text, splices, 'formula'), 'ab12CEf');
  const inside = [
    { at: 1, end: 4, insert: '' },
    { at: 2, end: 2, insert: 'x' },
  ];
  assert.throws(() => applySplices(text, inside, 'formula'), {
    message: 'edit: two formula splices overlap — refusing to write',
  });
});

test('a text of megabytes keeps every letter, whatever letters are put in', () => {
  const text = `<a>é${'0123456789'.repeat(120_000)}</a>`;
  // The last insert holds half a surrogate pair, which a detour through UTF-8 would turn into
  // U+FFFD.
  for (const insert of ['plain', 'ü', '東京 😀', 'half a sign: \ud83d']) {
    const now = applySplices(text, [{ at: 4, end: 14, insert }], 'letter');
    assert.ok(now === `<a>é${insert}${text.slice(14)}`, insert);
  }
});

test('an attribute is found by its whole name and never inside a quoted value', () => {
  const tag = `<sheet name="x state='y' z > q" r:s = '1' state="hidden"/>`;
  const value = (name: string) => {
    const span = attrValueSpan(tag, 0, tag.length, name);
    return span && tag.slice(span[0], span[1]);
  };
  assert.equal(value('state'), 'hidden');
  assert.equal(value('r:s'), '1');
  assert.equal(value('s'), null);
  // Taking an attribute away also takes the white space before it, so "/>" follows the last quote
  // directly.
  assert.equal(tagWithAttr(tag, 'state', null, []), `<sheet name="x state='y' z > q" r:s = '1'/>`);
});

test('a start tag changes only where it must', () => {
  const cases: [tag: string, value: string | null, result: string][] = [
    [`<c r='A1' s='2'/>`, '3', `<c r='A1' s='3'/>`],
    [`<c r='A1' s='2'/>`, `it's`, `<c r='A1' s='it&apos;s'/>`],
    ['<c r="A1"  s="2" t="s">', null, '<c r="A1" t="s">'],
    ['<c r="A1" t="s">', '3', '<c r="A1" s="3" t="s">'],
    ['<c t="s"/>', '3', '<c t="s" s="3"/>'],
    ['<c t="s" />', '3', '<c t="s" s="3" />'],
  ];
  // A new `s` goes right after `r`; without an `r` it follows the last attribute, and a space
  // before "/>" stays behind it.
  for (const [tag, value, result] of cases) assert.equal(tagWithAttr(tag, 's', value, ['r']), result);
});

test('text reads back as it was typed', () => {
  const cases = [
    ['_x0041_', '_x005F_x0041_'],
    ['_x0041_x0042_', '_x005F_x0041_x005F_x0042_'],
    ['_X0041_ _x41_', '_X0041_ _x41_'],
    ['a\rb\nc\td', 'a_x000D_b\nc\td'],
    ['\ud800x', '_xD800_x'],
    ['x\udc00', 'x_xDC00_'],
    ['😀', '😀'],
    ['a & b < c > "d"', 'a &amp; b &lt; c &gt; "d"'],
    // The spelling of the carriage return must not complete what was typed before it.
    ['_x0041\r', '_x005F_x0041_x000D_'],
  ] as const;
  // Typed text that already looks like an escape has its first underscore spelt `_x005F_`, or
  // reading would turn `_x0041_` into "A". Paired surrogates pass unchanged; lone ones are spelt
  // out.
  for (const [typed, written] of cases) assert.equal(escapeText(typed), written);
  assert.equal(escapeAttr(`"a" & 'b'\n\t\r<>`), `&quot;a&quot; &amp; 'b'_x000a__x0009__x000d_&lt;&gt;`);
  assert.deepEqual([' a', 'a\u00a0', 'a\nb', 'a b'].map(preserves), [true, true, true, false]);
});

test('a number is written in the fewest digits that read back as it', () => {
  const cases: [number, string][] = [
    [-0, '0'],
    [0.1 + 0.2, '0.30000000000000004'],
    [1 / 3, '0.3333333333333333'],
    [1e20, '100000000000000000000'],
    [1e21, '1E+21'],
    [0.000001, '0.000001'],
    [1.5e-7, '1.5E-7'],
    [-1e-7, '-1E-7'],
  ];
  // `String` turns to exponents from 1e21 up and below 1e-6, so only those cases show an "E".
  for (const [number, text] of cases) assert.equal(numberText(number), text);
});

test('what a rewritten cell and an emptied row keep', () => {
  const attrs = new Map([
    ['r', 'A1'],
    ['s', '1'],
    ['cm', '1'],
    ['ph', '1'],
    ['x:note', 'a\nb'],
  ]);
  assert.deepEqual(attrsCarried({ attrs }), [
    ['ph', '1'],
    ['x:note', 'a\nb'],
  ]);
  assert.ok(plainRow('<row r="2" spans="1:3" x14ac:dyDescent="0.25">'));
  assert.ok(!plainRow('<row r="2" ht="20">'));
  assert.equal(areaText({ top: 2, left: 2, bottom: 2, right: 2 }), 'B2');
  // Column 28 is 26 + 2, hence "AB".
  assert.equal(areaText({ top: 2, left: 2, bottom: 9, right: 28 }), 'B2:AB9');
  assert.deepEqual([familyOf('Cambria'), familyOf('cambria')], [1, null]);
});
