import assert from 'node:assert/strict';
import { test } from 'node:test';
import { EN_US } from '../xlsx/numbers/numfmt.ts';
import { borderWords, changeWords, codeInOwnSigns, composesWords, menus, type WordedEntry } from './formats.ts';

const words = (entry: object): string => changeWords(entry as WordedEntry);
const format = (attr: string, to: unknown, code?: string): string => words({ kind: 'format', attr, to, code });

test('a change is said in the words of its command', () => {
  const cases: readonly (readonly [string, string])[] = [
    [format('bold', false), 'Not bold'],
    [format('color', '000000'), 'Text black'],
    [format('color', '123456'), 'Text #123456'],
    [format('fill', 'none'), 'No fill'],
    [format('fill', 'C6EFCE'), 'Filled pale green'],
    [format('rotation', 90), 'Turned up 90°'],
    [format('rotation', 91), 'Turned down 1°'],
    [format('hAlign', 'constructor'), 'Aligned'],
    [format('numFmt', 3), 'Shown as whole number with thousands'],
    [format('numFmt', 44), 'Shown as number format 44'],
    [format('numFmt', 164, '0.0"x"'), 'Shown as 0.0"x"'],
    [format('look', {}), 'Format pasted'],
    [words({ kind: 'width', chars: 1 }), '1 character wide'],
    [words({ kind: 'width', chars: null }), 'Fitted to what it holds'],
    [words({ kind: 'shift', axis: 'row', count: 1, insert: true }), 'Row inserted'],
    [words({ kind: 'shift', axis: 'col', count: 3, insert: false }), '3 columns deleted'],
    [borderWords('none:thick:'), 'No lines'],
    [borderWords('bottom:thin:FF0000'), 'Line below'],
    [borderWords('all:dashDot:'), 'All lines (dashDot)'],
  ];
  for (const [said, expected] of cases) assert.equal(said, expected);
});

test('the controls offer money only where this computer can write it', () => {
  const plain = menus(EN_US);
  const money = menus(EN_US, id => (id >= 5 && id <= 8 ? '"$"#,##0.00' : null));
  assert.deepEqual([plain.numbers.length, money.numbers.length, plain.fills.length], [28, 32, 15]);
  const examples = new Map(money.numbers.map(({ id, example }) => [id, example]));
  assert.deepEqual(
    [examples.get(3), examples.get(7), examples.get(9), examples.get(49)],
    ['1,235', '$1,234.50', '13%', ''],
  );
  assert.deepEqual(
    [...plain.sizes],
    [...plain.sizes].sort((a, b) => a - b),
  );
});

test('an input method composes the words of the languages that are typed so', () => {
  assert.deepEqual(['ja-JP', 'zh-Hant-TW', 'ko', 'vi_VN', 'de-DE', 'kok-IN'].filter(composesWords), [
    'ja-JP',
    'zh-Hant-TW',
    'ko',
    'vi_VN',
  ]);
});

test('a format code with the signs and letters of the computer is answered with those that it takes', () => {
  const cases: readonly (readonly [typed: string, here: string | null])[] = [
    ['0,00', '0.00'],
    ['#.##0,00 €', '#,##0.00 €'],
    ['#.##0', '#,##0'],
    ['# ##0,0 "a,b"', '#,##0.0 "a,b"'],
    ['TT.MM.JJJJ', 'dd.mm.yyyy'],
    ['jj/mm/aaaa', 'dd/mm/yyyy'],
    ['#,##0.00', null],
    ['0.00', null],
    ['#,##0,', null],
    ['dd.mm.yyyy hh:mm', null],
    ['0.000', null],
  ];
  for (const [typed, here] of cases) {
    const says = codeInOwnSigns(typed);
    if (here === null) assert.equal(says, null, typed);
    else assert.ok(says?.endsWith(`: ${here}.`), `${typed}: ${says}`);
  }
});
