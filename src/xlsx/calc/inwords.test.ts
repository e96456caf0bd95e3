import assert from 'node:assert/strict';
import { test } from 'node:test';
import { EXCEL_NAMES } from '../formula/excelnames.ts';
import { FACTS } from '../formula/functions/index.ts';
import { inWords } from './inwords.ts';

const lineOf = (formula: string): string | undefined => inWords(formula)?.text;

test('a formula is read out in plain words', () => {
  const cases: readonly (readonly [string, string])[] = [
    ['=A1', 'The same as A1'],
    ['=SUM(B2:B6)*E2', 'The total of B2:B6 times E2'],
    ['_xlfn.ANCHORARRAY(B2)-_xlfn.ANCHORARRAY(C2)', 'The whole answer of B2 minus the whole answer of C2'],
    ['A1>5', 'Whether A1 is more than 5'],
    ['NOT(ISBLANK(A1))', 'Whether A1 is not empty'],
    ['NOT(A1>(B1=C1))', 'Whether A1 is at most (B1 is C1)'],
    ['ISOWEEKNUM(A1)', 'The ISO week of A1'],
    ['1+IF(A1>0,A1,0)', '1 plus (A1 if A1 is more than 0, else 0)'],
    ['-2^2', '(minus 2) to the power of 2'],
    ['2^(3^2)', '2 to the power of (3 to the power of 2)'],
    ['2^3^2', '2 to the power of 3 to the power of 2'],
    ['A1-(B1-C1)', 'A1 minus (B1 minus C1)'],
    ['A1-B1-C1', 'A1 minus B1 minus C1'],
    ['+(A1+B1)*2', '(A1 plus B1) times 2'],
    ['"Total: "&SUM(A1,B1,C1)', '"Total: " then the total of A1, B1 and C1'],
    ['A1&" "&(B1&"")&(C1=1)', 'A1 then a space then B1 then nothing then (C1 is 1)'],
    ['SUM(Sheet2!A:A)', 'The total of column A of Sheet2'],
    ["SUM('My data'!B$2:B6,[1]X!3:4)", "The total of 'My data'!B2:B6 and rows 3 to 4 in another workbook"],
    ['SUM(Jan:Mar!A1)', 'The total of A1 on the sheets Jan to Mar'],
    ['COUNTIF(A:A,"<>")', 'How many cells of column A are not empty'],
    ['COUNTIF(A:A,">"&B2)', 'How many cells of column A are more than B2'],
    ['SUMIFS(C:C,A:A,"x",B:B,">5")', 'The total of column C where column A is "x" and column B is more than 5'],
    ['SUMIF(A1:A9,">=2",B1:B9)', 'The total of B1:B9 where A1:A9 is at least 2'],
    ['ROW()', 'The row number of this cell'],
    ['TRUNC(A1)', 'A1 cut off'],
    ['FIXED(A1)', 'A1 written with decimal places'],
    ['SUBSTITUTE(A1,"   ","",2)', 'A1 with 3 spaces changed to nothing, only time 2'],
    ['A1=""', 'Whether A1 is empty'],
    ['PI()*A1^2', 'π times A1 to the power of 2'],
    ['-(A1+5%)', 'Minus (A1 plus 5%)'],
    ['1.5E-7+1E+21', '1.5e-7 plus 1e+21'],
    ['{1,2,"x"}', 'The list 1, 2, "x"'],
    ['SUM(Sales[Qty])*[@[Unit price]]', "The total of the Qty column of Sales times this row's Unit price"],
    ['Sales[[#This Row],[Qty]]', "This row's Qty in Sales"],
    ['ROUND(A1*2,-2)', '(A1 times 2) rounded to the nearest 100'],
    ['ROUNDUP(A1,1)', 'A1 rounded up to 1 place'],
    ['LARGE(A1:A9,22)', 'The 22nd largest in A1:A9'],
    ['PERCENTILE.EXC(A1:A9,0.07)', 'The value 7% of the way up A1:A9, the ends left out'],
    ['SUBTOTAL(109,A1:A9)', 'The total of A1:A9, leaving out hidden rows'],
    ['INDEX(C:C,MATCH(A1,B:B,0))', 'The value of column C where column B is A1'],
    [
      'INDEX(A1:C9,MATCH(1,A:A,0),MATCH(2,1:1,0))',
      'The value of A1:C9 on the row where column A is 1 and the column where row 1 is 2',
    ],
    ['MATCH(A1,B:B)', 'Where A1 sits in column B, or the nearest below it'],
    ['MATCH(A1,B:B,)', 'Where A1 sits in column B'],
    ['VLOOKUP(A1,B:C,2,FALSE)', 'The value in column 2 of columns B to C, on the row whose first column is A1'],
    [
      'XLOOKUP(A1,B:B,C:C,"none",-1)',
      'The value of column C where column B is A1, or the next smaller, or "none" if it is not there',
    ],
    ['SWITCH(A1,1,"a",2,"b","c")', '"a" if A1 is 1, "b" if it is 2, else "c"'],
    ['EDATE(A1,-1)', 'The date 1 month before A1'],
    ['EOMONTH(A1,0)', 'The last day of the month of A1'],
    ['DATEDIF(A1,B1,"ym")', 'The months, years left out from A1 to B1'],
    ['_xlfn.LET(_xlpm.x,A1,_xlpm.x*2)', 'With x as A1: x times 2'],
    ['_xlfn.LAMBDA(_xlpm.x,_xlop.y,_xlpm.x)(3)', 'A LAMBDA of x and y (if given): x, given 3'],
    ['TABLE(B1,B2)', 'A what-if table: each figure along the top tried in B1, and each down the side in B2'],
    ['BESSELI(1,A1)', 'The BESSELI of 1 and A1'],
  ];
  for (const [formula, text] of cases) assert.equal(lineOf(formula), text, formula);
  for (const formula of ['', '=', 'SUM(A1', '#x']) assert.equal(inWords(formula), null);
});

test('tests are said one after the other, as many as fit', () => {
  const cases: readonly (readonly [string, string])[] = [
    ['IF(A1>5,"big")', 'If A1 is more than 5: "big"; otherwise FALSE'],
    ['IF(A1>5,"big",)', 'If A1 is more than 5: "big"; otherwise 0'],
    ['IFS(A1>5,"big",TRUE,"small")', 'If A1 is more than 5: "big"; otherwise "small"'],
    ['IF(A1,1,IF(B1,2,3))', 'If A1: 1; otherwise if B1: 2; otherwise 3'],
  ];
  for (const [formula, text] of cases) assert.equal(lineOf(formula), text);

  const grades = (count: number, answer: (at: number) => string): string =>
    Array.from({ length: count }, (_, at) => `IF($B$2>=${90 - at},${answer(at)},`).join('') + '0' + ')'.repeat(count);
  assert.equal(
    lineOf(grades(9, at => (at % 2 === 0 ? '"odd"' : 'SUM(A1:A9)'))),
    'If B2 is at least 90: "odd"; otherwise if B2 is at least 89: the total of A1:A9; ' +
      'otherwise more tests choose "odd", a total or 0',
  );
  assert.match(lineOf(grades(9, at => `"${at}"`))!, /; otherwise more tests choose among \d answers$/);
});

test('a line that is too long says its deeper calls in a word, and is never cut', () => {
  const rows = Array.from({ length: 6 }, (_, at) => `ROUND(AVERAGE(Costs!A${at + 1}:Z${at + 1})/MAX(Costs!B:B),2)`);
  assert.equal(
    lineOf(`SUM(${rows.join(',')})`),
    `The total of ${'a rounded number, '.repeat(4)}a rounded number and a rounded number`,
  );
  const cells = Array.from({ length: 60 }, (_, at) => `A${at + 1}`).join('+');
  assert.ok(lineOf(cells)!.endsWith(' plus A60'));
  assert.ok(inWords(`1${'+1'.repeat(50_000)}`) !== null);
});

test('the cells a line names carry the key of their colour', () => {
  const said = inWords("SUM(Sheet2!A:A,'My data'!$B$2:B6)*C3")!;
  const refs = said.parts.filter(part => part.ref !== undefined);
  assert.deepEqual(
    refs.map(({ text, ref }) => [text, ref!.key, ref!.sheet]),
    [
      ['column A of Sheet2', 'sheet2!1:1:1048576:1', 'Sheet2'],
      ["'My data'!B2:B6", 'my data!2:2:6:2', 'My data'],
      ['C3', '!3:3:3:3', null],
    ],
  );
  assert.equal(said.parts.map(part => part.text).join(''), said.text);
  assert.ok(
    said.parts.every(
      (part, at) =>
        part.ref !== undefined || said.parts[at + 1]?.text === undefined || said.parts[at + 1]!.ref !== undefined,
    ),
  );
});

test('no phrase names a function, and every one can be said', () => {
  for (const [name, { phrase, word }] of FACTS) {
    if (phrase === undefined) continue;
    // Excel writes C1# for it.
    assert.ok(EXCEL_NAMES.has(name) || name === 'ANCHORARRAY');
    const spoken = phrase.replace(/\{[^}]*\}/g, '').match(/[A-Z][A-Z0-9.]{2,}/g) ?? [];
    assert.deepEqual(
      spoken.filter(one => !['TRUE', 'FALSE', 'ISO'].includes(one)),
      [],
      name,
    );
    assert.ok(word !== undefined && word.length <= 30, name);
    for (const count of [0, 1, 2, 3, 4])
      assert.doesNotMatch(lineOf(`1+${name}(${'A1,'.repeat(count).slice(0, -1)})`)!, /[{}[\]]|undefined/, name);
  }
});
