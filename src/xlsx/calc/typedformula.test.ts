import assert from 'node:assert/strict';
import { test } from 'node:test';
import { spreadTest } from '../../../test/shared.ts';
import { EXCEL_NAMES, fileName } from '../formula/excelnames.ts';
import { formulasIn, namesOf, objectsOf } from '../formula/reads.ts';
import { partText } from '../read/parts.ts';
import { openWorkbook } from '../read/workbook.ts';
import { type FormulaContext, fileFormula, shownFormula } from './typedformula.ts';

const SALES = {
  ...{ sheet: 0, part: 'table1.xml', name: 'Sales', displayName: 'Sales', headerRows: 1, totalsRows: 1 },
  ...{ area: { top: 1, left: 1, bottom: 5, right: 5 }, columns: ['Item', 'Qty', 'Net price', '2024', "[a]#'b"] },
};

const CONTEXT: FormulaContext = {
  sheets: [
    { name: 'Sheet1', opened: 'Sheet1' },
    { name: 'My Data', opened: 'My Data' },
    { name: 'Q1 2026', opened: 'Q1 2026' },
    { name: 'ab12', opened: 'AB12' },
    { name: 'New', opened: "Old's" },
    { name: 'R', opened: 'R' },
    { name: 'True', opened: 'True' },
  ],
  names: new Map([
    ['tax', 'TAX'],
    ['twice', 'Twice'],
    ['xor', 'Xor'],
    ['row', 'Row'],
  ]),
  tables: new Map([['sales', SALES]]),
};

test('a typed formula becomes the text a file stores', () => {
  const cases: readonly (readonly [string, string])[] = [
    ['=sum(a1:a3)', 'SUM(A1:A3)'],
    ['=xlookup(a1,b:b,c:c)', '_xlfn.XLOOKUP(A1,B:B,C:C)'],
    ['=norm.dist(a1,0,1,true)', '_xlfn.NORM.DIST(A1,0,1,TRUE)'],
    ['=sort(a1:a9)', '_xlfn._xlws.SORT(A1:A9)'],
    ['=_xlfn.xlookup(1,a:a,b:b)', '_xlfn.XLOOKUP(1,A:A,B:B)'],
    ['=roman(4)+iso.ceiling(2)', 'ROMAN(4)+ISO.CEILING(2)'],
    ['=nosuch(1)', 'NOSUCH(1)'],
    ['=let(Total,A1,total*2)', '_xlfn.LET(_xlpm.Total,A1,_xlpm.Total*2)'],
    ['=LET(sum,1,_t1,2,sum+_t1)', '_xlfn.LET(_xlpm.sum,1,_xlpm._t1,2,_xlpm.sum+_xlpm._t1)'],
    ['=LAMBDA(r,c,r+c)', '_xlfn.LAMBDA(_xlpm.r,_xlpm.c,_xlpm.r+_xlpm.c)'],
    ['=LAMBDA(x,[y],x+y)', '_xlfn.LAMBDA(_xlpm.x,_xlop.y,_xlpm.x+_xlpm.y)'],
    ['=LET(f,LAMBDA(x,x+1),f(2))', '_xlfn.LET(_xlpm.f,_xlfn.LAMBDA(_xlpm.x,_xlpm.x+1),_xlpm.f(2))'],
    ['=c1#', '_xlfn.ANCHORARRAY(C1)'],
    ['=Sheet1!C1#', '_xlfn.ANCHORARRAY(Sheet1!C1)'],
    ["='my data'!b2+'q1 2026'!$a$1", "'My Data'!B2+'Q1 2026'!$A$1"],
    // Bare, these would read as a row and as a value.
    ['=r!a1+true!a1', "'R'!A1+'True'!A1"],
    ['=ab12!a1+new!a:a', "'AB12'!A1+'Old''s'!A:A"],
    [
      '=SUM(c1#, d1#)+SUM(A1:A3 c1#)',
      'SUM(_xlfn.ANCHORARRAY(C1),_xlfn.ANCHORARRAY( D1))+SUM(A1:A3 _xlfn.ANCHORARRAY(C1))',
    ],
    ['=LAMBDA(row,ROW(row))', '_xlfn.LAMBDA(_xlpm.row,ROW(_xlpm.row))'],
    ['=SUM(A1:A3', 'SUM(A1:A3)'],
    ['=((1', '((1))'],
    ['=SUM( A1 , A2 )', 'SUM( A1, A2 )'],
    ['= 1 + 2', ' 1 + 2'],
    ['="a\r\nb"', '"a\nb"'],
    ['=1.50+.5+1e3+007', '1.5+0.5+1000+7'],
    ['=0.00000025', '2.5e-7'],
    ['=lookup(9.99e+307,a:a)+1e15+1e-10', 'LOOKUP(9.99E+307,A:A)+1000000000000000+1E-10'],
    ['={1.50,true,#n/a;"true","}",3}', '{1.50,TRUE,#N/A;"true","}",3}'],
    ['="a ""b"" c"&tax', '"a ""b"" c"&TAX'],
    ['=row(a1)+row', 'ROW(A1)+Row'],
    ['=SUM (A1:A3)+log10\n(2)+LET(sum,1,SUM (A1))', 'SUM(A1:A3)+LOG10(2)+_xlfn.LET(_xlpm.sum,1,SUM(A1))'],
    ['=tax (A1:A3)', 'TAX (A1:A3)'],
    ['=sum(a1 : a3, index(b:b,2) :b4)', 'SUM(A1:A3, INDEX(B:B,2):B4)'],
    ['=sum(b : $c, $1 : 3,b :b)', 'SUM(B:$C, $1:3,B:B)'],
    ['=TWICE(4)+xor(1,0)', 'Twice(4)+_xlfn.XOR(1,0)'],
  ];
  for (const [typed, text] of cases) assert.deepEqual(fileFormula(typed, CONTEXT), { ok: true, text }, typed);
});

test('what cannot be written as Excel would is refused in a sentence, and a text that is no formula is told apart', () => {
  const cases: readonly (readonly [string, string, 'unreadable'?])[] = [
    ['5', 'A formula starts with "=".'],
    ['= \t', 'There is nothing after the "=". Type what it should work out, or press Escape.', 'unreadable'],
    ['="a', 'A piece of text in this formula is missing its closing quotation mark.', 'unreadable'],
    [
      '="a\v"',
      'This formula holds a character that no workbook can keep in a formula. CHAR or UNICHAR can stand for it.',
      'unreadable',
    ],
    ['={1,"}', 'A list of values in braces is missing its closing "}".', 'unreadable'],
    ['={1', 'A list of values in braces is missing its closing "}".', 'unreadable'],
    ['=#what?ever', '"#what?ev" is not an error value Excel knows.'],
    ['=1)', 'This formula closes a bracket it never opened.', 'unreadable'],
    ['=1+', 'This formula cannot be read: the formula ends where a value was expected.', 'unreadable'],
    ['=Table1[Qty]', "A table's columns named in brackets are not built in here yet. Name their cells instead."],
    ['=[Qty]', "A table's columns named in brackets are not built in here yet. Name their cells instead."],
    ["=''!A1", 'This formula names a sheet in a way this app cannot read.'],
    ['=[1]Sheet1!A1', 'This formula refers to another workbook, which this app does not reach.'],
    ['=[Prices 2026.xlsx]Sheet1!A1', 'This formula refers to another workbook, which this app does not reach.'],
    ["='[Prices 2026.xlsx]Sheet 1'!A1", 'This formula refers to another workbook, which this app does not reach.'],
    [
      '=SUM(Sheet1:New!A1)',
      'A run of sheets (like Jan:Mar) is not built in here yet. Add it up in a cell, and name that.',
    ],
    ["='cannot be read'!A1", 'There is no sheet called "cannot be read" in this workbook.'],
    ['=SUM(sales)', 'sales is a table, and naming one is not built in here yet. Name its cells instead.'],
    [
      "=cmd|' /c calc'!A0",
      'There is no name "cmd" in this workbook. Write text in quotation marks, and figures by their cells, like B2.',
    ],
    ['=q1 2026!A1', "In a formula the name of this sheet goes in quotation marks: 'Q1 2026'!A1."],
    ['=A1:B2#', 'A spill (#) is named by one cell, the one its formula is in.'],
    ['=1+.x', '".x" is not a number this app can read.'],
    ['=1e308', 'Excel would change the number 1e308: it keeps fifteen digits, and none beyond 9.99E+307.'],
    [
      '=1234567890123456',
      'Excel would change the number 1234567890123456: it keeps fifteen digits, and none beyond 9.99E+307.',
    ],
    ['=ANCHORARRAY(C1)', 'A spill is named by the cell its formula is in, and #: C1#, say.'],
    [
      '=MAP(A1:A3,sum)',
      'SUM named on its own, for MAP and the like to use, is not built yet. Write it as a LAMBDA: LAMBDA(x,SUM(x)).',
    ],
    ['=@A1', 'The @ sign (one value of a range) is not built into typed formulas yet.'],
    ['=1;2', 'Here a comma parts what a function works on, and a point marks decimals: =SUM(A1,2.5).'],
    ['=LET(q1,1,q1)', '"q1" reads as a cell, which LET and LAMBDA do not take as a name. Call it _q1, say.'],
    ['=LAMBDA([R1C1],1)', '"R1C1" reads as a cell, which LET and LAMBDA do not take as a name. Call it _R1C1, say.'],
    ['=LET(x,1,X,2)', '"X" is given twice in one LET — Excel would not take the formula.'],
    [
      '=LET(1,2,3)',
      'A LET takes a name, then its value, in turn, and what it works out last — Excel would not take this formula.',
    ],
    [
      '=LET(x.y,1,2)',
      '"x.y" has a full stop in it, which LET and LAMBDA do not take in a name — Excel would not take the formula.',
    ],
    [
      '=LAMBDA([y],x,x)',
      "A LAMBDA's names in [brackets], which it may be left, come after those it must be given — Excel would not take the formula.",
    ],
    ['=LAMBDA([y]+1)', "A LAMBDA's [name] is one name in brackets, then the next of its names, or what it works out."],
    [
      '=LAMBDA(1,2)',
      'A LAMBDA takes its names first, each on its own, and what it works out last — Excel would not take this formula.',
    ],
  ];
  for (const [typed, why, kind = 'refused'] of cases) {
    const answer = fileFormula(typed, CONTEXT);
    assert.deepEqual(answer.ok || [answer.why, answer.kind], [why, kind], typed);
  }
});

test("a table's cells are written as files have them", () => {
  const inside = { sheet: 0, row: 3, col: 9 };
  const cases: readonly (readonly [typed: string, text: string | RegExp, col?: number, row?: number])[] = [
    ['=SUM(sales[qty])+ROWS(SALES)', 'SUM(Sales[Qty])+ROWS(Sales[])'],
    ['=vlookup(1,sales,2,0)', 'VLOOKUP(1,Sales[],2,0)'],
    ['=sales[@qty]*Sales[@[net price]]', 'Sales[[#This Row],[Qty]]*Sales[[#This Row],[Net price]]'],
    [
      '=[@Qty]*[@Net price]+[@2024]',
      'Sales[[#This Row],[Qty]]*Sales[[#This Row],[Net price]]+Sales[[#This Row],[2024]]',
      5,
    ],
    ['=SUM([2024])+SUM([@])', 'SUM(Sales[2024])+SUM(Sales[#This Row])', 5],
    ['=SUM(Sales[@[Qty]:[2024]])', 'SUM(Sales[[#This Row],[Qty]:[2024]])'],
    ['=SUM(Sales[[#this row], [qty]])', 'SUM(Sales[[#This Row],[Qty]])'],
    [
      '=COUNTA(Sales[#all],Sales[[#headers],[Qty]:[2024]],Sales[[#Data],[#Totals],[Qty]])',
      'COUNTA(Sales[#All],Sales[[#Headers],[Qty]:[2024]],Sales[[#Data],[#Totals],[Qty]])',
    ],
    ["=SUM(Sales['[a']'#''b])", "SUM(Sales['[a']'#''b])"],
    ['=SUM(Sales[Qtty])', 'The table "Sales" has no column "Qtty".'],
    ['=SUM(Sale[Qty])', 'There is no table called "Sale" in this workbook.'],
    ['=[Qty]', /^Columns are named without their table only inside it, and I3 is in no table\. /],
    ['=Sales[@Qty]', /reads the formula's own row of the table "Sales", and I9 is on none of its rows\./, 9, 9],
    ['=[@Qty]', /and E5 is on none of its rows\./, 5, 5],
    ['=SUM(Sales[[#All],[#Totals]])', /^What stands in a table's brackets is one column, /],
    ['=SUM(Sales[[Qty],[2024]])', /^What stands in a table's brackets is one column, /],
    ['=Sheet1!Sales[Qty]', 'A table is named without its sheet: Sales[Qty].'],
    ['=SUM(Sales[Qty)', `A table's column is missing its closing "]".`],
  ];
  for (const [typed, expected, col = inside.col, row = inside.row] of cases) {
    const answer = fileFormula(typed, { ...CONTEXT, cell: { ...inside, row, col } });
    const got = answer.ok ? answer.text : answer.why;
    if (typeof expected === 'string') assert.equal(got, expected, typed);
    else assert.match(got, expected, typed);
  }
});

test('a run of sheets is written from the left to the right', () => {
  const names = ['Jan', 'Feb', 'Extra', '1 Mar', 'Apr', 'May'];
  const sheets = names.map(name => ({ name, opened: name }));
  const misplaced = /^A run of sheets is taken in SUM, /;
  const cases: readonly (readonly [string, string | RegExp])[] = [
    ['=SUM(feb:jan!b2:b3)', 'SUM(Jan:Feb!B2:B3)'],
    ["=MAX('1 mar:may'!b:b,1)", "MAX('1 Mar:May'!B:B,1)"],
    ['=COUNT(Feb:Feb!A1)', 'COUNT(Feb!A1)'],
    ['=SUM(Jan:None!A1)', 'There is no sheet called "None" in this workbook.'],
    ...['=Jan:Feb!A1', '=SUM(Jan:Feb!A1*2)', '=SUBTOTAL(9,Jan:Feb!A1)', '=SUM(Jan:Feb!A1#)', '=SUM(Jan:Feb!tax)'].map(
      typed => [typed, misplaced] as const,
    ),
  ];
  for (const [typed, expected] of cases) {
    const answer = fileFormula(typed, { sheets, cell: { sheet: 0, row: 1, col: 1 } });
    const got = answer.ok ? answer.text : answer.why;
    if (typeof expected === 'string') assert.equal(got, expected, typed);
    else assert.match(got, expected, typed);
  }
});

test('a word that stands for nothing is refused with what is missing', () => {
  const mend = 'Write text in quotation marks, and figures by their cells, like B2.';
  const cases: readonly (readonly [typed: string, why: string])[] = [
    ['=IF(A1=net,1,0)', `There is no name "net" in this workbook. ${mend}`],
    ['=IF(A1>2,yes,"x"&no&yes)', `There is no name "yes" or "no" in this workbook. ${mend}`],
    ['=IF(A1=New York,1,0)', `There is no name "New York" in this workbook. ${mend}`],
    ['=Price*Qty', `There is no name "Price" or "Qty" in this workbook. ${mend}`],
    ['=today', 'TODAY is written with brackets: TODAY().'],
    ['=Sum ', 'SUM is written with brackets: SUM(number, …).'],
    ['=2*sqrt b2', 'SQRT is written with brackets: SQRT(number).'],
    ['=IF(A1=Price List,1,0)', `There is no name "Price List" in this workbook. ${mend}`],
    ['=IF(B2="IT" or B2="HR",1,0)', 'OR stands in front of what it joins: OR(A1=1,A2=2).'],
    ['=IF((B2=1)and (B2=2),1,0)', 'AND stands in front of what it joins: AND(A1=1,A2=2).'],
    ['=my data!b2*2', "In a formula the name of this sheet goes in quotation marks: 'My Data'!B2."],
    ["='my data'b2", `Between a sheet's name and its cell stands a "!": 'My Data'!B2.`],
    ["='My Data'!b2+'None'!b2", 'There is no sheet called "None" in this workbook.'],
    ["=IF(A1>2,'yes','no')", 'Text stands between straight double quotation marks: "yes".'],
    ['=IF(A1>2,“yes”,0)', 'Text stands between straight double quotation marks: "yes".'],
    ['=IF(A1=>2,1,0)', 'Values are compared with =, <>, <, >, <= or >=.'],
    ['=2(A1+1)', 'A sign is missing in front of a bracket, such as * in A1*(B1+1).'],
    ['=(A1+1)(A2-1)', 'A sign is missing in front of a bracket, such as * in A1*(B1+1).'],
    ['=SUM(A1:A3)/A2(1+A4)', 'A sign is missing in front of a bracket, such as * in A1*(B1+1).'],
    ['=A1 x 2', 'In the place of "x" belongs a sign: + - * / or &.'],
    [
      '=LEN(A1 " " B1)',
      'Two things stand side by side with no sign between them, such as + or & — Excel would not take this formula.',
    ],
    ['=Price List!B2', 'There is no sheet called "Price List" in this workbook.'],
  ];
  for (const [typed, why] of cases) {
    const answer = fileFormula(typed, CONTEXT);
    assert.equal(answer.ok || answer.why, why, typed);
  }
});

test('a refused formula says where in what was typed its fault lies', () => {
  for (const typed of [
    '=XLOOKUP(A1, A:A , B:B)+1.50 |2',
    '=XLOOKUP(1,2,{1,|x})',
    '=1+|',
    '=SUM(1,"a|',
    '=LET(x,1,x)+{1,|x}',
    '=c1#+IF(A1=|net,1,no)',
    '=sum(1)|)',
  ]) {
    const answer = fileFormula(typed.replace('|', ''), CONTEXT);
    assert.equal(answer.ok || answer.at, typed.indexOf('|'), typed);
  }
  const read = fileFormula('=XLOOKUP(A1,A:A,B:B)+{1,x}', CONTEXT);
  assert.match(read.ok ? '' : read.why, /that is not a constant at character 25\.$/);
});

test('what Excel would take out of the file again is refused, and what it just takes is written', () => {
  const ok = (typed: string): boolean => {
    const answer = fileFormula(typed, CONTEXT);
    assert.ok(answer.ok || answer.kind === 'unreadable');
    return answer.ok;
  };
  const text = 'a""'.repeat(127);
  const deep = (levels: number): string => `=${'SUM('.repeat(levels)}1`;
  assert.deepEqual([`="${text}b"`, `={"${text}b"}`, deep(64), `=1${'+1'.repeat(4095)}`].map(ok), [
    true,
    true,
    true,
    true,
  ]);
  assert.deepEqual([`="${text}bc"`, `={"${text}bc"}`, deep(65), `=11${'+1'.repeat(4096)}`].map(ok), [
    false,
    false,
    false,
    false,
  ]);
});

test('what stands beside ":", beside a space or in "(a,b)" has to be cells', () => {
  const slips = ['=SUM(D2:6)', '=(A1+A2) A3', '=2 A1', '=SUM(A1:"A3")', '=(1,2)', '=A1:LEN(A2)', '=SUM((A1,B1*2))'];
  for (const typed of slips) {
    const answer = fileFormula(typed, CONTEXT);
    assert.ok(!answer.ok && answer.kind === 'unreadable', typed);
    assert.match(answer.why, / — Excel would not take this formula\.$/);
  }
  const cells = ['=SUM(A1:INDEX(B:B,3))', '=A1:C3 B2:D4', '=SUM((A1,C1:C3))', '=SUM(TAX:IF(A1,B2,B3))', '=A1:#REF!'];
  for (const typed of [...cells, '=SUM((A1:B2):C3)']) assert.ok(fileFormula(typed, CONTEXT).ok, typed);
});

test('a function that works on cells alone is given no other values, which Excel would take out of the file', () => {
  const others = 'COUNTIF(UNIQUE(A1:A3),1) SUMIF(A1:A3,1,B1:B3*2) SUMIFS(B1:B3,LEFT(A1:A3),1) SUBTOTAL(9,{1,2}) ROW(5)';
  for (const typed of [...others.split(' '), 'RANK(1,{1,2})', 'COUNTBLANK(A1:A3&"")', 'COUNTIFS(A1:A3,1,-B1:B3,1)']) {
    const answer = fileFormula(`=${typed}`, CONTEXT);
    const why = `${typed.split('(')[0]} works on cells, such as A1:A9, not on values that are typed or worked out. Put those into cells first.`;
    assert.equal(answer.ok || answer.why, why);
  }
  for (const typed of ['COUNTIF(TAKE(A1:A3,2),1)', 'SUM(A1:TAKE(A2:A9,2))', 'SUM(A1:IFERROR(A2,A3))']) {
    const answer = fileFormula(`=${typed}`, CONTEXT);
    assert.match(
      answer.ok ? '' : answer.why,
      /^What (?:TAKE|IFERROR) answers is not taken as cells here\. Put it into /,
    );
  }
  const cells = [
    'IF(A1,TWICE,TAX)(2)+LOG10(2)',
    'COUNTIF(TAX,LEFT(A1))',
    'COUNTIFS(C1#,1,IF(A1,B1:B3,B4:B6),2)',
    'ROW()',
    'SUMIF(INDEX(A:B,0,1),1,)',
  ];
  for (const typed of [...cells, 'LET(x,A1:A3,COUNTIF(x,1))']) assert.ok(fileFormula(`=${typed}`, CONTEXT).ok, typed);
});

test('every function whose name only a newer Excel knows has its prefix', () => {
  const older = new Set(['ERROR.TYPE', 'ISO.CEILING', 'NETWORKDAYS.INTL', 'WORKDAY.INTL', 'REGISTER.ID']);
  const bare = [...EXCEL_NAMES].filter(name => name.includes('.') && fileName(name) === name && !older.has(name));
  assert.deepEqual(bare, []);
});

test('file text is shown as the formula bar has it', () => {
  const cases: readonly (readonly [string, string])[] = [
    ['_xlfn.LET(_xlpm.x,1,_xlpm.x+"_xlfn.")', '=LET(x,1,x+"_xlfn.")'],
    ['_xlfn.LAMBDA(_xlpm.x,_xlop.y,_xlpm.x)', '=LAMBDA(x,[y],x)'],
    ['_xlfn.ANCHORARRAY(Sheet1!$C$1)', '=Sheet1!$C$1#'],
    ["SUM(_xlfn.ANCHORARRAY('My Data'!C1))", "=SUM('My Data'!C1#)"],
    ['SUM(A1,_xlfn.ANCHORARRAY( C1))', '=SUM(A1, C1#)'],
    ['_xlfn.ANCHORARRAY(INDEX(A1:A3,1))', '=ANCHORARRAY(INDEX(A1:A3,1))'],
    ['_xlfn._xlws.FILTER(A1:A9,B1:B9)', '=FILTER(A1:A9,B1:B9)'],
    ['_xll.Own(1)', '=_xll.Own(1)'],
    ['COUNTIF(Table1[],"[]")+SUM(Table1[[#All],[x]])', '=COUNTIF(Table1,"[]")+SUM(Table1[[#All],[x]])'],
  ];
  for (const [text, shown] of cases) assert.equal(shownFormula(text), shown);
});

/** What the writer refuses to take yet, in words of its sentences. */
const NOT_YET = /^A spill is named|^\S+ named on its own, | is on none of its rows\. /;

spreadTest('every formula shown as the bar has it and typed again is the text of the file', files => {
  let same = 0;
  for (const file of files) {
    const book = openWorkbook(file.read());
    assert.ok(book.ok, file.name);
    const names = new Map([...namesOf(book)].map(([key, [first]]) => [key, first!.name] as const));
    const tables = new Map(objectsOf(book).tables.map(table => [table.displayName.toLowerCase(), table]));
    const context = {
      sheets: book.sheets.map(({ name }) => ({ name, opened: name })),
      names,
      tables,
    };
    const seen = new Set<string>();
    for (const { type, part, index: sheet } of book.sheets) {
      if (type !== 'worksheet' || part === null) continue;
      for (const { text, t, row, col } of formulasIn(partText(book.pkg, part)).formulas) {
        if (text === '' || t === 'dataTable' || seen.has(text)) continue;
        seen.add(text);
        const answer = fileFormula(shownFormula(text), { ...context, cell: { sheet, row, col } });
        if (!answer.ok) {
          assert.match(answer.why, NOT_YET, `${file.name}: ${text}`);
          continue;
        }
        // A function that neither Excel nor the workbook has keeps its spelling in the file; typed, it is in capitals.
        if (answer.text !== text) assert.equal(answer.text.toUpperCase(), text.toUpperCase(), file.name);
        else same++;
      }
    }
  }
  assert.ok(same > 0);
});
