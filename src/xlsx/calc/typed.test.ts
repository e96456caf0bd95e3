/*
 * Checks what happens to a formula typed into a cell: the value it comes to, or the reason it is
 * refused. Most tests lay one formula over a small workbook through recalculate and compare the
 * outcome as text. The array rule is also tested on its own, by handing parsed formulas to
 * arrayKind with stand-alone answers about names. The last test guards against work that grows
 * with the length of a formula or with repeated reads of its names.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cell, madeCalc } from '../../../test/calculator.ts';
import { parse } from '../formula/parser.ts';
import { arrayKind } from './arrayrule.ts';
import { show } from './stored.ts';

/**
 * B9 has a formula but no stored result, which is what makes B9+1 refuse. The Sales table covers
 * M1:N4, so a spill typed at N3 lands inside it.
 */
const calc = madeCalc(
  { S: { A1: 1, A2: 2, A3: 3, A9: ['=1', 1], B9: ['=A1*2', null] } },
  {
    names: { Twice: '_xlfn.LAMBDA(_xlpm.x,_xlpm.x*2)', Block: 'S!$A$1:$A$3' },
    tables: { S: { name: 'Sales', ref: 'M1:N4', columns: ['Item', 'Amount'] } },
  },
);

/**
 * Gives back either the shown value of the first result or the reason for the refusal, so one
 * string comparison serves both. A text result would come back in quotes, a number without them.
 */
const typed = (text: string, ref = 'C1'): string => {
  const answer = calc.recalculate([{ ...cell(ref), formula: text }]);
  return answer.ok ? show([...answer.results][0]!.value) : answer.why;
};

test('a typed formula that Excel would not take, or this app cannot answer, says so', () => {
  const every =
    'whose answer changes every time Excel works it out, so this app cannot write the answer Excel would show';
  // SEQUENCE(600000,2) asks for 1,200,000 values, over the limit, while 200,000 pass.
  // ROWS(C$1:C1)+COLUMN(C1) is 1+3, although it names its own cell, because only positions are
  // asked for. ROW(C1)+C1 also needs the value of C1, and that closes the loop.
  const cases: readonly (readonly [string, string])[] = [
    ['RAND()+NOW()', `S!C1 uses NOW, ${every}`],
    ['FROG(1)', "S!C1 uses FROG, which is not one of Excel's own functions (Excel would show #NAME?)"],
    ['ISREF(A1)', 'S!C1 uses ISREF, which this app does not write into a cell yet'],
    ['SUM()', 'S!C1 gives SUM no arguments, and it takes at least one — Excel would not take the formula'],
    ['ROUND(1)', 'S!C1 gives ROUND one argument, and it takes 2 — Excel would not take the formula'],
    ['IF(1,2,3,4)', 'S!C1 gives IF 4 arguments, and it takes 2 to 3 — Excel would not take the formula'],
    [
      'SORTBY(A1:A3,1,1,1)',
      'S!C1 gives SORTBY 4 arguments, a count Excel does not take for it — Excel would not take the formula',
    ],
    ['CONVERT(1,"m","km")', 'a formula uses CONVERT, which this app cannot calculate yet'],
    ['B9+1', 'a formula uses a result that the file was saved without'],
    ['TODAY()', '46095'],
    ['Twice(4)', '8'],
    ['SUM(A1:A3*2)', '12'],
    ['SEQUENCE(600000,2)', 'a formula uses a list of more than a million values'],
    ['SUM(SEQUENCE(200000)^0)', '200000'],
    // Typed in C1: where a cell stands hangs on nothing that it holds.
    ['ROWS(C$1:C1)+COLUMN(C1)', '4'],
    ['SUM(ROW(1:3))', '6'],
    ['ROW(C1)+C1', 'S!C1 is part of a loop of formulas that depend on each other'],
  ];
  for (const [text, answer] of cases) assert.equal(typed(text), answer, text);
  assert.equal(
    typed('A1:A3', 'N3'),
    "S!N3 would spill inside a table — Excel would show #SPILL! and fill the table's whole column with the formula, " +
      'which this app does not do yet',
  );
});

test('an array formula is refused where the workbook cannot take one', () => {
  // The workbook's own reason is the tail of the sentence, so it has to read on from "this
  // workbook".
  const arrays = 'keeps cell metadata of a kind this app does not add to yet';
  const held = madeCalc({ S: { A1: 1 } }, { calc: { arrays } });
  const answer = held.recalculate([{ ...cell('C1'), formula: 'SUM(A1:A3*2)' }]);
  // If the formula were accepted, the left side would be false and the comparison would fail.
  assert.equal(!answer.ok && answer.why, `S!C1 works on many cells at once (an array), and this workbook ${arrays}`);
  // Here SUM makes one value before the multiplication, so no array is needed and the same
  // workbook accepts it.
  assert.ok(held.recalculate([{ ...cell('C1'), formula: 'SUM(A1:A3)*2' }]).ok);
});

test('Excel keeps a formula as an array whenever one value a cell could come out differently', () => {
  const spill = 'would fill more than one cell with its answer (a spill)';
  const many = 'works on many cells at once (an array)';
  const one = (name: string) => `gives ${name} many values where it takes one (an array)`;
  // Null means an ordinary formula will do. The rule judges what could happen, not what the cells
  // hold now: INDEX(A1:C3,B1,1) counts as a spill because a 0 in B1 would give the whole column,
  // while MATCH never gives 0. A1:B2 and B2:C3 share just B2, so that intersection is one value;
  // A1:B2 and A2:B3 share two cells.
  const cases: readonly (readonly [string, string | null])[] = [
    ['A1*2', null],
    ['A1:A3', spill],
    ['VSTACK(A1:A2,B1:B2)*2', spill],
    ['INDEX(SORT(A1:A5),2)', spill],
    ['INDEX(A1:C3,0,1)', spill],
    ['INDEX(A1:C3,2,1)', null],
    ['INDEX(A1:C3,B1,1)', spill],
    ['INDEX(A1:C3,MATCH(B1,A1:A3,0),2)', null],
    ['INDEX(A1:C3,,MATCH(B1,A1:C1,0))', spill],
    ['INDEX(_xlfn.ANCHORARRAY(L23),MATCH(B1,A1:A3,0))', null],
    ['IF(A1>0,"",INDEX(A1:A3,B1))', spill],
    ['IF(A1>0,"",INDEX(A1:A3,2))', null],
    ['SUM(IF(A1>0,B1:B3,0))', null],
    ['_xlfn.XLOOKUP(A1,B1:B3,_xlfn.XLOOKUP(A2,C1:E1,C2:E4))', spill],
    ['Sales[Amount]', spill],
    ['Sales[[#This Row],[Amount]]*2', null],
    ['ROW(A1:A3)', spill],
    ['ROW(A1:C1)', null],
    ['A1:B2 A2:B3', spill],
    ['A1:B2 B2:C3', null],
    ['Block', spill],
    ['Nowhere', spill],
    ['SUMPRODUCT(--(A1:A9<5))', many],
    ['SUM(SEQUENCE(3)+1)', many],
    ['SUM(TRANSPOSE(A1:A3))', `${many}: TRANSPOSE hands back a list of values`],
    ['SUM(SEQUENCE(4))', null],
    ['LEN(TEXTSPLIT(A1,"X"))', one('LEN')],
    ['SUM(ABS(A1:A3))', one('ABS')],
    ['SUMIF(A1:A9,C1)', null],
    ['SUMIF(A1:A9,C1:C2)', one('SUMIF')],
    ['COUNTIFS(A1:A9,C1,B1:B9,C1:C2)', one('COUNTIFS')],
    ['IFS(FALSE,1,TRUE,2)', 'uses IFS, which Excel always keeps as an array formula'],
    ['LET(_xlpm.x,A1:A3,SUM(_xlpm.x))', null],
    ['LET(_xlpm.x,A1:A3,_xlpm.y,_xlpm.x+1,SUM(_xlpm.y))', many],
    ['LET(_xlpm.x,Twice(4),DATE(INDEX(_xlpm.x,1,1),1,1))', null],
    ['LET(_xlpm.x,Twice(4),_xlpm.x+1)', spill],
    ['Twice(4)', "calls TWICE, a LAMBDA of the workbook's, which Excel always keeps as an array formula"],
    ['SUM(Twice)', "uses Twice, a LAMBDA of the workbook's, which Excel always keeps as an array formula"],
    ['_xlfn.LAMBDA(_xlpm.x,_xlpm.x)(1)', 'calls a LAMBDA, which Excel always keeps as an array formula'],
  ];
  // Keys are in lower case because nameAst lowers a name before looking it up. Nowhere is missing
  // on purpose: its null answer must lead to the careful verdict, a spill.
  const trees = new Map(
    [
      ['block', 'S!$A$1:$A$3'],
      ['twice', 'LAMBDA(_xlpm.x,_xlpm.x*2)'],
    ].map(([name, text]) => [name, parse(text!)]),
  );
  const questions = {
    nameAst: (node: { readonly name: string }) => {
      const parsed = trees.get(node.name.toLowerCase());
      return parsed?.ok === true ? parsed.ast : null;
    },
    // Compared exactly, in the upper case that the expected reason for Twice(4) also shows. The
    // bare Twice inside SUM is found through nameAst instead.
    named: (node: { readonly name: string }) => node.name === 'TWICE',
  };
  for (const [text, why] of cases) {
    const parsed = parse(text);
    // A case that does not parse must fail here, under its own text, rather than reach arrayKind
    // without a tree.
    assert.ok(parsed.ok, text);
    assert.equal(arrayKind(parsed.ast, questions), why, text);
  }
});

test('a formula is judged once, however long it is and however often it reads its own names', () => {
  assert.equal(typed(Array(4000).fill('1').join('+')), '4000');
  // Each name adds the one before it to itself, so a1 is 2, a2 is 4 and a60 is 2 to the 60th.
  // Judging a name afresh at each read would double the work at every step and never finish in
  // practice.
  const doubled = Array.from({ length: 60 }, (_, i) => `_xlpm.a${i + 1},_xlpm.a${i}+_xlpm.a${i}`).join(',');
  assert.equal(typed(`_xlfn.LET(_xlpm.a0,1,${doubled},_xlpm.a60)`), String(2 ** 60));
});
