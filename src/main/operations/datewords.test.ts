import assert from 'node:assert/strict';
import { test } from 'node:test';
import { datesSaid } from './datewords.ts';

test('a date written in its own language is told how it is typed, and no other text is', () => {
  const today = { y: 2026, m: 3, d: 14 };
  const german = { order: 'dmy', points: true } as const;
  const cases: readonly (readonly [string, string, Parameters<typeof datesSaid>[2], string | null])[] = [
    ['24.12.', 'de-DE', german, '24.12.2026'],
    ['1. 2.', 'de-DE', german, '1.2.2026'],
    ['1. Februar 2027', 'de-DE', german, '1.2.2027'],
    ['3. Okt', 'de-AT', german, '3.10.2026'],
    ['1 février 2026', 'fr-FR', { order: 'dmy' }, '1/2/2026'],
    ['1 de febrero de 2026', 'es-ES', { order: 'dmy' }, '1/2/2026'],
    ['1. February 2026', 'en-US', { order: 'mdy' }, '2/1/2026'],
    ...['31.2.', '1.13.', '3. Stock', '1.2', 'Februar'].map(text => [text, 'de-DE', german, null] as const),
    ['1.2.', 'en-GB', { order: 'dmy' }, null],
  ];
  for (const [typed, language, typing, day] of cases) {
    const says = day && `This is text here. A date is typed as ${day}.`;
    assert.equal(datesSaid(typed, language, typing, today), says, typed);
  }
});
