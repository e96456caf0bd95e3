import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  agreed,
  compare,
  equal,
  equalKey,
  lower,
  proper,
  sameLetters,
  search,
  strictMatch,
  upper,
  wildMatch,
} from './textorder.ts';

test("texts come in Excel's order", () => {
  const rising = ['a-b', '-ab', 'abc', 'coop', 'co-op', 'cop', 'e', 'é', 'è', 'ê', 'ë', 'éa', 'eb'];
  for (let i = 1; i < rising.length; i++) {
    assert.equal(compare(rising[i - 1]!, rising[i]!), -1, `${rising[i - 1]} < ${rising[i]}`);
    assert.equal(compare(rising[i]!, rising[i - 1]!), 1);
  }
  for (const [a, b] of [
    ['Café', 'CAFÉ'],
    ['æ', 'AE'],
    ['Straße', 'strasse'],
    ['ab', 'a\u00adb'],
    ['ω', 'ω'],
  ] as const) {
    assert.equal(compare(a, b), 0, `${a} = ${b}`);
    if (a !== 'ω') assert.equal(equalKey(a), equalKey(b));
  }
  assert.equal(compare("a'b", 'a-b'), -1);
  assert.equal(compare('a', '1'), 1);
  assert.equal(compare('1', '$'), 1);
  assert.notEqual(equalKey('e'), equalKey('é'));
});

test('every alphabet has its order', () => {
  for (const rising of [
    ['½', '1', '2', 'a', 'Ω', 'Жук', 'אב', 'قلم', 'ไทย', '한글', '中文'],
    ['c', 'č', 'd', 'đ', 'g', 'ğ', 'h', 'lodz', 'Lódz', 'Łódź', 'Lublin', 's', 'š', 'ş', 't'],
    ['Αθήνα', 'Ωμέγα'],
    ['елка', 'ёлка', 'ель', 'жук', 'Москва'],
    ['a b', 'a→b', 'a1', 'ab'],
    ['ee', 'éé', 'éé-'],
    ['e', 'e-', 'é', 'é-'],
    ['1', '1-', '1−', '−1', '2'],
  ]) {
    assert.deepEqual(
      rising.toReversed().sort((a, b) => compare(a, b)),
      rising,
    );
  }
});

test('texts are put in order as their first difference has it, whatever comes before and after', () => {
  const signs = ['a', 'B', 'b', 'Z', '1', '9', ' ', '$', '/', '.', 'é', 'æ', '-', "'", 'ω', '\u2212', 'ß', 'ł', '中'];
  let seed = 7;
  const drawn = (): string => {
    let text = '';
    for (let left = (seed = (seed * 48_271) % 2_147_483_647) % 5; left > 0; left--) {
      seed = (seed * 48_271) % 2_147_483_647;
      text += signs[seed % (seed % 3 === 0 ? signs.length : 10)];
    }
    return text;
  };
  for (let i = 0; i < 20_000; i++) {
    const [a, b] = [drawn(), drawn()];
    // A soft hyphen counts for nothing, but sends the texts the long way.
    const [x, y] = [`\u00ad${a}\u00ad`, `\u00ad${b}`];
    const order = compare(a, b);
    assert.equal(order, compare(x, y), `${a} ? ${b}`);
    assert.equal(compare(b, a), order === 0 ? 0 : -order);
    assert.equal(equal(a, b), order === 0);
    assert.equal(equalKey(a) === equalKey(b), order === 0);
  }
});

test('what has no known place is named, and still equal or not', () => {
  for (const [a, b, named] of [
    ['サーバ', 'ナ', 'サ'],
    ['a 😀', 'a b', '😀'],
    ['㐀', '中', '㐀'],
  ] as const) {
    assert.throws(() => compare(a, b), new RegExp(`text with "${named}", whose place`));
    assert.deepEqual([equal(a, b), equal(a, a), compare('', a)], [false, true, -1]);
  }
  for (const [a, b, named] of [
    ['5 m²', '5 m2', '²'],
    ['ＡＢ', 'ab', 'Ａ'],
    ['サバ', 'さば', 'サ'],
    ['Αθήνας', 'ΑθήναΣ', 'ς'],
    ['5 ₽', '5 ', '₽'],
    ['한', '\u1112\u1161\u11ab', '\u1112'],
  ] as const) {
    for (const ask of [compare, equal]) assert.throws(() => ask(a, b), new RegExp(`only by "${named}"`), `${a} = ${b}`);
    assert.deepEqual([equalKey(a) === equalKey(b), equal(`${a}x`, `${b}y`)], [true, false]);
  }
  assert.deepEqual([equal('Okoń', 'Okon\u0301'), equal('ﬁn', 'fin'), equal('Kapı', 'Kapi')], [true, true, false]);
  assert.throws(() => agreed('ae', 'æ'), /matches two ways/);
});

test('capitals count last but for hyphens', () => {
  const rising = ['co op', 'coop', 'co-op', 'Coop', 'Co-op', 'cop', 'żuk', 'Żuk'];
  assert.deepEqual(
    rising.toReversed().sort((a, b) => compare(a, b, true)),
    rising,
  );
});

test('letters change case only where Excel is known to change them', () => {
  assert.equal(upper('straße ıµÿœ 中'), 'STRAßE IµŸŒ 中');
  assert.equal(lower('İÀÞŸ'), 'iàþÿ');
  assert.equal(proper("o'neil 2nd ÉCOLE"), "O'Neil 2Nd École");
  assert.throws(() => upper('ω'), /^Unsupported: upper-casing letters beyond/);
  assert.throws(() => sameLetters('ı', 'i'), /^Unsupported: matching letters beyond/);
  assert.throws(() => sameLetters('Αθήνας', 'ΑθήναΣ'), /^Unsupported: matching letters beyond/);
  assert.deepEqual([sameLetters('привет', 'Привет'), sameLetters('привет', 'пока')], [true, false]);
  assert.equal(sameLetters('straße', 'STRAßE'), true);
  assert.equal(sameLetters('ae', 'æ'), false);
});

test('patterns match letter by letter', () => {
  const cases: readonly (readonly [string, string, boolean])[] = [
    ['A?C', 'abc', true],
    ['a*', 'Åb', false],
    ['~*', '*', true],
    ['~a', '~A', true],
    ['a~', 'a~', true],
    ['*b*', 'a\nb', true],
    ['a*b*c', 'axbxbxc', true],
    ['a*b*c', 'axbxbx', false],
    ['ab*ba', 'aba', false],
    ['?', '😀', true],
    ['', '', true],
    ['*', '', true],
    ['', 'a', false],
  ];
  for (const [pattern, text, expected] of cases)
    assert.equal(wildMatch(pattern, text), expected, `${pattern} ~ ${text}`);
  assert.deepEqual([wildMatch('при*', 'привет'), wildMatch('*да', 'нет')], [true, false]);
  assert.deepEqual([search('вет', 'привет', 0), search('да', 'привет', 0)], [3, -1]);
  assert.deepEqual([wildMatch('при*', 'Привет'), search('П', 'привет П', 0)], [true, 0]);
  assert.throws(() => wildMatch('*i', 'Kapı'), /^Unsupported: matching letters beyond/);
  assert.deepEqual([strictMatch('*i', 'Kapı'), strictMatch('*I', 'Kapi')], [false, true]);
  assert.equal(search('b*d', 'abxcd', 0), 1);
  assert.equal(search('B', 'abab', 2), 3);
  assert.equal(search('a*z', 'abab', 0), -1);
  assert.equal(search('', '', 0), -1);
});

test('a pattern with many stars is answered at once', () => {
  const started = process.cpuUsage();
  assert.equal(wildMatch('a*'.repeat(2_000) + 'b', 'a'.repeat(30_000)), false);
  assert.ok(process.cpuUsage(started).user < 5_000_000);
});
