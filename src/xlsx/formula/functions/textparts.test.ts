/*
 * Runs formulas that cut text at marks or write values as text against one small sheet and
 * compares each answer with the one expected. An expected answer is a plain value, an error code,
 * rows of cells or a refusal, and a refusal names the form of argument that has no answer. The
 * three groups share the same cells.
 */
import { formulas, unasked } from '../../../../test/formulas.ts';

/**
 * C1 is not set, so the cases that read it get an empty cell.
 */
const cells = { A1: 'a,b', A2: 'c,d', B1: 1 };

// In "aaa" the last "aa" stands at 1, which leaves "a" before it; in "aaaa" the second one from
// the start stands at 2.
formulas('text is cut at marks', cells, [
  ['TEXTBEFORE("a-b-c","-")', 'a'],
  ['TEXTBEFORE("a-b-c","-",2)', 'a-b'],
  ['TEXTBEFORE("a-b-c","-",-1)', 'a-b'],
  ['TEXTAFTER("a-b-c","-",-1)', 'c'],
  ['TEXTBEFORE("a-b-c","-",3)', '#N/A'],
  ['TEXTBEFORE("a-b-c","-",3,,1)', 'a-b-c'],
  ['TEXTBEFORE("a-b-c","-",3,,,"none")', 'none'],
  ['TEXTAFTER("a-b","-",0)', '#VALUE!'],
  ['TEXTBEFORE("aaaa","aa",2)', 'aa'],
  ['TEXTBEFORE("aaa","aa",-1)', 'a'],
  ['TEXTBEFORE("aaaa","aa",-2)', unasked('marks that overlap, counted back')],
  ['TEXTAFTER("a--b",{"-","--"})', 'b'],
  [
    'TEXTAFTER("a--b",{"--","-"})',
    unasked('two marks of different lengths at one place, the longer first in the list'),
  ],
  ['TEXTAFTER("abc","")&TEXTBEFORE("abc","",-1)&TEXTBEFORE("abc","")', 'abcabc'],
  ['TEXTBEFORE("abc","",-2)', unasked('an empty mark counted back past the first')],
  ['TEXTBEFORE("abc",{"","b"})', unasked('an empty mark among others')],
  ['TEXTBEFORE("AxB","X",1,1)', 'A'],
  ['TEXTBEFORE("AXB","x")', '#N/A'],
  ['TEXTBEFORE("ÄxB","x",1,1)', unasked('letters beyond a–z matched whatever their case')],
  ['TEXTBEFORE("a","a",1,2)', '#VALUE!'],
  ['TEXTBEFORE("a","a",1,0.5)', unasked('any case given as 0.5')],
  ['TEXTBEFORE(1234,3)', '12'],
]);

// Rows are cut before columns, and a shorter row is filled up.
formulas('text is cut into rows and columns', cells, [
  [
    'TEXTSPLIT("a,b;c",",",";")',
    [
      ['a', 'b'],
      ['c', '#N/A'],
    ],
  ],
  [
    'TEXTSPLIT("a,b;c",",",";",,,"-")',
    [
      ['a', 'b'],
      ['c', '-'],
    ],
  ],
  ['TEXTSPLIT("a,,b",",")', [['a', '', 'b']]],
  ['TEXTSPLIT("a,,b",",",,TRUE)', [['a', 'b']]],
  ['TEXTSPLIT(",",",",,TRUE)', '#CALC!'],
  ['TEXTSPLIT("abc","x")', [['abc']]],
  ['TEXTSPLIT("a,b","")', '#VALUE!'],
  ['TEXTSPLIT("",",")', '#VALUE!'],
  ['TEXTSPLIT("a",)', unasked('TEXTSPLIT with no mark to cut at')],
  ['TEXTSPLIT(",;a",",",";",TRUE)', unasked('a row all of whose pieces are left out')],
  ['TEXTSPLIT(A1:A2,",")', [['a'], ['c']]],
]);

// Quotes count toward the length: 32766 letters and two quotes make 32768, one more than a cell
// holds.
formulas('values are written as text', cells, [
  ['VALUETOTEXT(TRUE)', 'TRUE'],
  ['VALUETOTEXT(#N/A)', '#N/A'],
  ['VALUETOTEXT("a""b",1)', '"a""b"'],
  ['VALUETOTEXT(C1)', ''],
  ['VALUETOTEXT(C1,1)', unasked('an empty cell made strict')],
  ['VALUETOTEXT(1,2)', '#VALUE!'],
  ['ARRAYTOTEXT({1,"a";TRUE,#N/A})', '1, a, TRUE, #N/A'],
  ['ARRAYTOTEXT({1,"a";TRUE,#N/A},1)', '{1,"a";TRUE,#N/A}'],
  ['ARRAYTOTEXT(B1:C1,1)', '{1,}'],
  ['LEN(VALUETOTEXT(REPT("a",32767)))', 32767],
  ['VALUETOTEXT(REPT("a",32766),1)', 'refused: a text longer than a cell holds'],
]);
