import assert from 'node:assert/strict';
import { test } from 'node:test';
import { partSeen } from './longline.ts';
import type { Look } from './types.ts';

const fonts = { fontFor: () => 'font', measureText: (text: string) => text.length * 7 };
const seen = (words: string, from: number, to: number) =>
  partSeen(words, {} as Look, null, [from, to], fonts) ?? { pieces: [], before: 0, after: 0 };

test('of a very long line a page sets what it shows, where the whole line would have it', () => {
  const numbers = Array.from({ length: 6000 }, (_, at) => String(1000 + at)).join(' ');
  const unbroken = 'a😀'.repeat(5000);
  for (const words of [numbers, unbroken]) {
    const long = words.length * 7;
    for (let from = -700; from < long; from += 650) {
      const { pieces, before, after } = seen(words, from, from + 650);
      const text = pieces.map(piece => piece.text).join('');
      assert.equal(text, words.slice(before / 7, words.length - after / 7));
      assert.ok(
        before <= Math.max(0, from) && long - after >= Math.min(long, from + 650),
        'nothing in sight is missing',
      );
      assert.ok(text.length < 700, 'hardly more than that is set');
      assert.ok(text.isWellFormed());
    }
  }
});

test('a short line, and one in a script that runs to the left, are set whole', () => {
  for (const words of ['word '.repeat(100), 'שלום '.repeat(1000)]) assert.deepEqual(seen(words, 0, 650).pieces, []);
});
