/*
 * Checks the readers of formula text from the smallest piece up: one reference, one sheet prefix
 * and one bracket group at an offset, then the scan of a whole formula, then what is still
 * gathered from a text the scan calls bad. Small local helpers flatten each answer to a short
 * string or list, so that a case is one text beside its expected outcome. The lengths and offsets
 * are counted in characters of the text as written, since callers rewrite just those places. No
 * test depends on another.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { colNumber } from '../read/view.ts';
import { areaAt, bracketAt, namedIn, parseFormula, prefixAt } from './references.ts';

const shown = (text: string): string | null => {
  const area = areaAt(text);
  if (area === null) return null;
  const { kind, top, left, bottom, right, abs, spill, len } = area;
  // The letters come in the order top, left, bottom, right and tell which edges are fixed, not
  // where the "$" was typed. "$B2:A$1" gives "tr": row 1 becomes the top and column B the right
  // edge, each taking its own "$" along. Whole columns always show "t" and "b", whole rows "l" and
  // "r".
  const fixed = [abs.top && 't', abs.left && 'l', abs.bottom && 'b', abs.right && 'r'].filter(Boolean).join('');
  return `${kind} ${top},${left}:${bottom},${right} ${fixed || '-'}${spill ? ' #' : ''} ${len}`;
};

test('a reference is read with its edges in order and the "$" of each', () => {
  const cases: readonly (readonly [string, string | null])[] = [
    ['A1', 'cell 1,1:1,1 - 2'],
    ['$XFD$1048576+1', 'cell 1048576,16384:1048576,16384 tlbr 12'],
    ['B2:A1', 'area 1,1:2,2 - 5'],
    ['$B2:A$1', 'area 1,1:2,2 tr 7'],
    ['B$2:$A1', 'area 1,1:2,2 lb 7'],
    ['$C:A', 'cols 1,1:1048576,3 tbr 4'],
    ['3:$1', 'rows 1,1:3,16384 tlr 4'],
    ['A1#', 'cell 1,1:1,1 - # 3'],
    ['TAX2019', `cell 2019,${colNumber('TAX')}:2019,${colNumber('TAX')} - 7`],
    // The second side is a name, so the first is read alone.
    ['A1:Q1Total', 'cell 1,1:1,1 - 2'],
    ['A1:LOG10(2)', 'cell 1,1:1,1 - 2'],
    ['A1B', null],
    ['LOG10(2)', null],
    ['A1[Qty]', null],
    ['XFE1', null],
    ['A1048577', null],
    ['A0', null],
    ['0:3', null],
    ['A:B(', null],
  ];
  // The text is passed as the message too, so a failing case names itself.
  for (const [text, expected] of cases) assert.equal(shown(text), expected, text);
});

test('a sheet prefix names a sheet, a run of sheets or another workbook', () => {
  // Null means that a prefix starts but cannot be read; `used: 0` means that there is none. `used`
  // counts quotes, doubled quotes and "!": 'It''s'! takes 8 characters though the name has 4.
  const cases: readonly (readonly [string, unknown])[] = [
    ["'Q1 2026'!A1", { sheet: { from: 'Q1 2026', to: null }, external: false, used: 10 }],
    ["'It''s'!A1", { sheet: { from: "It's", to: null }, external: false, used: 8 }],
    ['Jan:Mar!B2', { sheet: { from: 'Jan', to: 'Mar' }, external: false, used: 8 }],
    ["'Jan 1:Mar 1'!B2", { sheet: { from: 'Jan 1', to: 'Mar 1' }, external: false, used: 14 }],
    ["'[1]Sheet1'!A1", { sheet: { from: 'Sheet1', to: null }, external: true, used: 12 }],
    ['[1]Sheet1!A1', { sheet: { from: 'Sheet1', to: null }, external: true, used: 10 }],
    ['[1]!Rate', { sheet: null, external: true, used: 4 }],
    ['Größe!A1', { sheet: { from: 'Größe', to: null }, external: false, used: 6 }],
    ['ข้อมูล!A1', { sheet: { from: 'ข้อมูล', to: null }, external: false, used: 7 }],
    ['SUM(A1)', { sheet: null, external: false, used: 0 }],
    ["'Sheet 1!A1", null],
    ["'Sheet 1'A1", null],
    ['[1]A1', null],
  ];
  for (const [text, expected] of cases) assert.deepEqual(prefixAt(text), expected, text);
  // The "]" after the "'" belongs to the column's name, so the group closes only at the 21st
  // character.
  assert.equal(bracketAt("[[#This Row],[Q']ty]]+1"), 21);
  assert.equal(bracketAt('[[a]'), -1);
});

test('a formula is scanned for everything it may read, with the place of each reference', () => {
  const scan = parseFormula('SUM(A1:B2,\'My Sheet\'!C3)*Rate+Sales[[#This Row],[Qty]]&"A9"');
  // `at` and `len` take in the prefix: 'My Sheet'! is 11 characters and C3 two more, hence 13 from
  // offset 10. The A9 inside the string is no reference.
  assert.deepEqual(
    scan.refs.map(({ at, len, prefixLen }) => [at, len, prefixLen]),
    [
      [4, 5, 0],
      [10, 13, 11],
    ],
  );
  assert.deepEqual(scan.prefixes, [{ sheet: { from: 'My Sheet', to: null }, external: false, at: 10, used: 11 }]);
  assert.deepEqual(scan.names, [{ name: 'Rate', sheet: null }]);
  assert.deepEqual(scan.tables, [{ table: 'Sales', spec: '[[#This Row],[Qty]]', at: 35 }]);
  assert.equal(scan.bad, false);

  const names = (text: string): string =>
    parseFormula(text)
      .names.map(each => each.name)
      .join(' ');
  // Only TWICE is left: file prefixes are stripped before a function is looked up, and parameters
  // and TRUE are no names.
  assert.equal(names('_xlfn.LET(_xlpm.x,TWICE(4),_xlfn._xlws.SORT(_xlpm.x)+_xlpm.f(1)+TRUE)'), 'TWICE');
  assert.equal(names('[1]!Rate+Sheet2!Rate+A1B+XFE1'), 'Rate A1B XFE1');
});

test('references decided while the formula runs are named with what OFFSET starts from', () => {
  const bases = (text: string): unknown =>
    parseFormula(text).dynamic.map(({ fn, starts }) => [
      fn,
      ...starts.map(each => {
        if (each.kind === 'table') return `${each.table ?? 'own table'}[]`;
        return each.kind === 'name' ? each.name : (each.sheet?.from ?? 'own');
      }),
    ]);
  assert.deepEqual(bases('INDIRECT("A1")'), [['INDIRECT']]);
  assert.deepEqual(bases('OFFSET(Data!A1,B1,1)'), [['OFFSET', 'Data']]);
  // The comma inside INDEX counts for INDEX's own bracket, so Start still stands in OFFSET's first
  // argument.
  assert.deepEqual(bases('OFFSET(INDEX(A:A,Start),1,1)'), [['OFFSET', 'own', 'Start']]);
  assert.deepEqual(bases('OFFSET([Paid],-1,0)+OFFSET(Sales[[#This Row],[Qty]],-1,Sales[Tax])'), [
    ['OFFSET', 'own table[]'],
    ['OFFSET', 'Sales[]'],
  ]);
  // Data is noted for both open OFFSETs, and each is listed when its bracket closes, the inner one
  // first.
  assert.deepEqual(bases('OFFSET(OFFSET(Data!A1,1,1),1,B9)'), [
    ['OFFSET', 'Data'],
    ['OFFSET', 'Data'],
  ]);
  // A colon that no reference or prefix takes in is met by itself, and that sets `rangeOp`.
  for (const text of ['A1:INDEX(B:B,3)', '0:3', 'First:Last']) assert.equal(parseFormula(text).rangeOp, true, text);
  assert.equal(parseFormula('SUM(A1:B2,C:C,1:3)').rangeOp, false);
});

test('text that cannot be read is bad: it may read anything', () => {
  const bad = ['SUM(A1', 'SUM(A1))', '{1,2', '#OOPS', '"open', "'Sheet 1!A1", 'Sheet1!+1', 'Sales[Qty', '.x', '1;!'];
  for (const text of bad) assert.equal(parseFormula(text).bad, true, text);
  const good = ['{1,"}";2,3}+A1', 'Sheet1!#REF!+#n/a', '', ' A1 : B2 ', '"say ""A1"""', '1.5E+3%', '@A1'];
  for (const text of good) assert.equal(parseFormula(text).bad, false, text);
});

test('of a text that cannot be read each piece is named that reads', () => {
  const told = (text: string): string => {
    const { refs, names, tables } = namedIn(text);
    const cells = refs.map(
      ({ sheet, top, left, bottom, right }) => `${sheet?.from ?? ''}!${top},${left}:${bottom},${right}`,
    );
    return [...cells, ...names.map(({ name }) => name), ...tables.map(({ table }) => `${table}[]`)].join(' ');
  };
  assert.equal(told('=-B4/SUM(C1:C9'), '!4,2:4,2 !1,3:9,3');
  assert.equal(told('"Quarterly Sales"!$E$6*Rate)'), 'Quarterly Sales!6,5:6,5 Rate');
  // The unclosed bracket makes Sales a plain name instead of a table, and reading goes on behind
  // it with Net and, past the lone quotation mark, B2.
  assert.equal(told('IF(A1=“yes”,Sales[Net,"B2'), '!1,1:1,1 !2,2:2,2 yes Sales Net');
});
