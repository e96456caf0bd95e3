import assert from 'node:assert/strict';
import { test } from 'node:test';
import { charOfCode } from './chars.ts';

test('a code in hexadecimal is a character where a cell can hold it', () => {
  const taken = [
    ...['00A9', 'U+00A9', ' u+00a9 ', '0x00A9'].map(text => [text, '©'] as const),
    ['1F600', '😀'],
    ['20', ' '],
    ['A0', '\u00a0'],
    ['FDF0', '\ufdf0'],
  ] as const;
  for (const [text, char] of taken) assert.equal(charOfCode(text), char, text);
  const refused = '9 7F 9F D800 DFFF FFFE 10FFFF 1FFFF FDD0 110000 00000A9 G © +A9'.split(' ');
  for (const text of [...refused, '']) assert.equal(charOfCode(text), null, text);
});
