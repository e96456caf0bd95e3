import assert from 'node:assert/strict';
import { test } from 'node:test';
import { agreed, compare, equal, equalKey, lower, proper, sameLetters, search, upper, wildMatch } from './textorder.ts';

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

test('texts of plain characters are put in order as all others are', () => {
  const signs = ['a', 'B', 'b', 'Z', '1', '9', ' ', '$', '/', '.', 'é', 'æ', '-', "'", 'ω', '\u2212', 'ß'];
  const said = (ask: () => unknown): unknown => {
    try {
      return ask();
    } catch (refusal) {
      return String(refusal);
    }
  };
  let seed = 7;
  const drawn = (): string => {
    let text = '';
    for (let left = (seed = (seed * 48_271) % 2_147_483_647) % 5; left > 0; left--) {
      seed = (seed * 48_271) % 2_147_483_647;
      // Plain characters more often than the others.
      text += signs[seed % (seed % 3 === 0 ? signs.length : 10)];
    }
    return text;
  };
  for (let i = 0; i < 20_000; i++) {
    const [a, b] = [drawn(), drawn()];
    // A soft hyphen counts for nothing, but sends the texts the long way.
    const [x, y] = [`${a}\u00ad`, `${b}\u00ad`];
    assert.equal(
      said(() => compare(a, b)),
      said(() => compare(x, y)),
      `${a} ? ${b}`,
    );
    assert.equal(
      said(() => equal(a, b)),
      said(() => equal(x, y)),
    );
  }
});

test('texts of letters whose place is not known are equal or not; only their order is declined', () => {
  for (const [a, b, same] of [
    ['привет', 'ПРИВЕТ', true],
    ['Да', 'Нет', false],
    ['完了', '未完了', false],
    ['Okoń', 'Okon', false],
    ['Okoń', 'OKOŃ', true],
    ['Řeka', 'Reka', false],
    ['éé', 'ee', false],
    ['a\nb', 'a\nc', false],
    ['Stan →', 'stop →', false],
    ['✓', '✗', false],
    ['Stan ²', 'stop ²', false],
    ['Αθήνας', 'Αθήνα', false],
  ] as const) {
    assert.deepEqual([equal(a, b), equal(b, a), equal(a, a)], [same, same, true], `${a} = ${b}`);
    if (/^[^\nς²]*$/.test(a)) assert.equal(equalKey(a) === equalKey(b), same);
    if (a !== 'éé') assert.throws(() => compare(a, b), /place in Excel's order/);
  }
  // Whatever has letters is more than nothing.
  assert.deepEqual([compare('', 'привет'), compare('a\nb', ''), equal('привет', '')], [-1, 1, false]);
  // What may count for nothing, or for something else, is never guessed.
  for (const [a, b] of [
    ['²', ''],
    ['5 m²', '5 m2'],
    ['a\tb', 'ab'],
    ['サーバ', 'さーば'],
    ['Kapı', 'Kapi'],
    ['Okoń', 'Okon\u0301'],
    ['ﬁn', 'fin'],
  ] as const) {
    assert.throws(() => equal(a, b), /place in Excel's order/, `${a} = ${b}`);
  }
});

test('an order that was not measured is declined', () => {
  const many = /more than one accent/;
  assert.throws(() => compare('éé', 'ee'), many);
  assert.throws(() => compare('é-', 'e'), many);
  for (const other of ['ω', 'a\tb', 'ð', '😀'])
    assert.throws(() => compare('a', other), /whose place in Excel's order/);
  assert.throws(() => agreed('ae', 'æ'), /matches two ways/);
  assert.equal(equal('−1', '-1'), false);
  assert.throws(() => compare('−', '1'), /whose place in Excel's order/);
});

test('letters change case only where Excel is known to change them', () => {
  assert.equal(upper('straße ıµÿœ 中'), 'STRAßE IµŸŒ 中');
  assert.equal(lower('İÀÞŸ'), 'iàþÿ');
  assert.equal(proper("o'neil 2nd ÉCOLE"), "O'Neil 2Nd École");
  assert.throws(() => upper('ω'), /^Unsupported: upper-casing letters beyond/);
  assert.throws(() => sameLetters('ı', 'i'), /^Unsupported: matching letters beyond/);
  // Only a letter's own capital is in doubt.
  assert.throws(() => sameLetters('привет', 'Привет'), /^Unsupported: matching letters beyond/);
  assert.deepEqual([sameLetters('привет', 'пока'), sameLetters('Okoń A', 'Okoń a')], [false, true]);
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
  assert.throws(() => wildMatch('при*', 'Привет'), /^Unsupported: matching letters beyond/);
  assert.throws(() => search('П', 'привет П', 0), /^Unsupported: matching letters beyond/);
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
