import assert from 'node:assert/strict';
import { test } from 'node:test';
import { field, htmlOf, raggedRowsOf, textOf } from './clipboard.ts';

test('text from the clipboard is read back as it is written', () => {
  const cases: readonly (readonly [string, readonly (readonly string[])[]])[] = [
    ['', []],
    ['\n', [['']]],
    ['a\tb\r\n', [['a', 'b']]],
    ['a\n\nb', [['a'], [''], ['b']]],
    ['a\t', [['a', '']]],
    ['a\rb', [['a'], ['b']]],
    ['"x\ty\nz"c\t1', [['x\ty\nzc', '1']]],
    ['"x""y"', [['x"y']]],
    ['a"b', [['a"b']]],
    ['"abc\nd', [['"abc'], ['d']]],
    ['1\n1\t2\t3\n1\t2', [['1'], ['1', '2', '3'], ['1', '2']]],
  ];
  for (const [text, rows] of cases) assert.deepEqual(raggedRowsOf(text), rows, JSON.stringify(text));
  const rows = [
    ['a', '"b"', 'c\td'],
    [' e ', 'f\ng', ''],
  ];
  assert.deepEqual(raggedRowsOf(textOf(rows)), rows);
  assert.deepEqual([field(0), field(null), textOf([]), textOf([[]])], ['0', '', '', '\r\n']);
});

test('a copied block arrives as a table with its looks', () => {
  const html = htmlOf([
    [
      { text: 'a & b', typed: null, formula: false, look: { bold: true, color: '#FF0000' } },
      { text: '<i>\r\n"', typed: null, formula: false, look: { right: true } },
      { text: 'x', typed: null, formula: false, look: {} },
    ],
  ]);
  assert.equal(
    html,
    '<html><body><table><tr><td style="font-weight:bold;color:#FF0000">a &amp; b</td><td style="text-align:right">&lt;i&gt;<br>&quot;</td><td>x</td></tr></table></body></html>',
  );
});
