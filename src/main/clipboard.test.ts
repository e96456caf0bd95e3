import assert from 'node:assert/strict';
import { test } from 'node:test';
import { field, htmlOf, raggedRowsOf, textOf } from './clipboard.ts';
import { tableText } from './clipboardtables.ts';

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

test('a table of a web page has the cells that a browser shows', () => {
  const ditto = '<table><tr><td>Ann<td>7<tr><td>"<td>8<tr><td>"<td>9</table>';
  const cases: readonly (readonly [what: string, html: string, rows: readonly (readonly string[])[] | null])[] = [
    [
      'paragraphs in cells',
      '<style>td > p {}</style><!-- <td>no</td> --><table><tbody><tr><td><p>Rent</p></td><td><div>850</div></td></tr><tr><td><p>Power&nbsp;&euro;</p></td><td><p>60</p></td></tr></tbody></table>',
      [
        ['Rent', '850'],
        ['Power €', '60'],
      ],
    ],
    [
      'an empty first cell',
      '<TABLE><TR><TH></TH><TH>May</TH></TR><TR><TD title="a > b">Rent</TD><TD>850</TD></TR></TABLE>',
      [
        ['', 'May'],
        ['Rent', '850'],
      ],
    ],
    [
      'joined cells',
      '<table><tr><th rowspan="2">Name</th><th colspan=2>Sales</th><th>All</th></tr><tr><th>May</th><th>June</th><th>Sum</th></tr></table>',
      [
        ['Name', 'Sales', '', 'All'],
        ['', 'May', 'June', 'Sum'],
      ],
    ],
    [
      'line breaks',
      '<table><tr><td>High Street 1<br>\n  Leeds<br></td><td>x</td></tr></table>',
      [['High Street 1\nLeeds', 'x']],
    ],
    [
      'ditto marks',
      ditto,
      [
        ['Ann', '7'],
        ['"', '8'],
        ['"', '9'],
      ],
    ],
    [
      'words around it, and a table that only lays out',
      '<h1>Costs</h1><table><tr><td><table><tr><td>a</td><td>b <b>c</b></td></tr></table></td></tr></table><p hidden>no</p><p>5 < 6</p>',
      [['Costs'], ['a', 'b c'], ['5 < 6']],
    ],
    ['what nobody sees', '<table><tr style="display:none"><td>no</td></tr><tr><td>a\tb</td></tr></table>', [['a b']]],
    [
      'a heading across more columns than there are',
      '<table><tr><th colspan=99>Costs<tr><td>a<td>1</table>',
      [['Costs'], ['a', '1']],
    ],
    ['no table', '<p>a</p>', null],
    ['more cells than a paste takes', `<table>${'<tr><td colspan=1000>'.repeat(600)}</table>`, null],
    ['markup that never ends', `${'<table><tr><td>'.repeat(5000)}deep<td title="`, [['deep']]],
  ];
  for (const [what, html, rows] of cases) {
    const text = tableText(html, 'something else');
    assert.deepEqual(text === null ? null : raggedRowsOf(text), rows, what);
  }
  // Spaces of a spreadsheet's cell stand in the plain text alone.
  assert.equal(tableText('<table><tr><td>a b</td><td>1</td></tr></table>', 'a  b\t1\r\n'), null);
});

test('a cell in very many pieces is read in a moment', () => {
  const start = process.threadCpuUsage();
  const code = tableText(`<table><tr><td>${'<'.repeat(200_000)}</td></tr></table>`, '');
  assert.equal(code?.trimEnd().length, 200_000);
  assert.ok(process.threadCpuUsage(start).user < 5_000_000);
});
