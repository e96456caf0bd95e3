/*
 * Checks how `partedAt` picks a separator, from a table of texts, number signs and the answer
 * expected. Null stands for no split. The cases set signs inside figures and moments against the
 * same signs between pieces.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { partedAt } from './tidysplit.ts';

test('a text is split at what parts it, and never at a sign that stands in a figure or a moment', () => {
  const [plain, comma] = [
    { decimal: '.', thousands: ',' },
    { decimal: ',', thousands: '.' },
  ];
  // With plain signs 3,15 is no figure, since three digits must follow the thousands sign; so its
  // comma parts it.
  const cases = [
    [['1,234.50', '12,500', '7'], plain, null],
    [['1.234,50', '3,5'], comma, null],
    [['1 234,50'], { decimal: ',', thousands: ' ' }, null],
    [['03/04/2026 08:15', '2026-04-03 8:15 PM'], plain, null],
    [['Ann,1,234.50', 'Bob,7'], plain, 'comma'],
    [['3,15', '4,20'], plain, 'comma'],
    [['Ann;3,5', 'Bob;4'], comma, 'semicolon'],
    [['Lovelace, Ada', 'Hopper, Grace', ''], plain, 'comma'],
    [['Ada Lovelace', 'Grace Hopper', 'Hedy'], plain, 'space'],
    [['a b\tc, d'], plain, 'tab'],
    [['one', 'two', 'three, four'], plain, null],
    [[], plain, null],
  ] as const;
  for (const [texts, marks, parted] of cases) assert.equal(partedAt(texts, marks), parted, texts.join(' | '));
});
