/*
 * Gives short pieces of VBA to runMacro and checks the cells they leave, the requests they make of
 * the host, or the words with which they are refused. Code goes through ran, which wraps it in a
 * module, sets up the host and returns the run together with what the host then holds. On top of
 * it, worked answers for a single expression, and outcome insists that a refusal came before any
 * effect. Each call of ran makes its own host, so nothing passes between cases unless a test hands
 * over the memory of an earlier run. The last test reads the projects of real workbooks and calls
 * runMacro itself.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { realProjects } from '../../../test/hostilemacros.ts';
import { type HeldValue, type HostOptions, macroHost } from '../../../test/macrohost.ts';
import { corpusTest } from '../../../test/shared.ts';
import { readProject } from './project.ts';
import { type RunModule, runMacro } from './run.ts';
import type { MacroMemory, MacroRun } from './types.ts';

/**
 * The sheet is counted from 0, rows and columns from 1. Cases without a Select of their own rely
 * on A1 of the first sheet being chosen, as when Selection.Count must be 1. The same object goes
 * into each run, so a runner that changed it would make later cases start elsewhere.
 */
const START = { sheet: 0, area: { top: 1, left: 1, bottom: 1, right: 1 }, active: { row: 1, col: 1 } };

/**
 * An emptied cell has no key, rather than an empty text: writing 1 and then "" to A1 must leave
 * {}.
 */
type Cells = { readonly [ref: string]: HeldValue };

type Ran = {
  readonly run: MacroRun;
  /** What the cells of the first sheet hold; those of others under "Sheet2!A1". */
  readonly cells: Cells;
  /**
   * Changes of look, widths and clearing, each as one text such as "Sheet1!A1 bold true". Values
   * written to cells are checked through cells instead.
   */
  readonly asked: readonly string[];
};

/** Runs the Sub named Test: statements alone are its body, after them may come other procedures. */
function ran(
  code: string,
  cells: Cells = {},
  options: HostOptions & {
    readonly others?: readonly RunModule[];
    /**
     * What an earlier run returned as its memory; without it, module variables and Static ones
     * start afresh.
     */
    readonly memory?: MacroMemory;
    /**
     * With 'document' the code becomes the module of the second sheet, not of the active first
     * one, so that a bare Range shows whose cells it means.
     */
    readonly kind?: RunModule['kind'];
  } = {},
): Ran {
  // A line of three dashes ends the body of Test; what follows is put after its End Sub as further
  // procedures. The default only satisfies the type, since split with this separator gives at
  // least one part.
  const [body = '', ...more] = code.split('\n---\n');
  const whole = /^\s*(?:Static |Private )?Sub Test/m.test(code)
    ? code
    : [`Sub Test()`, body, 'End Sub', ...more].join('\n');
  const host = macroHost({ Sheet1: cells, Sheet2: {} }, options);
  // The name decides which sheet the module belongs to: the host's second sheet goes by
  // CodeSheet2.
  const module = options.kind === 'document' ? 'CodeSheet2' : 'Module1';
  const modules: RunModule[] = [
    { name: module, kind: options.kind ?? 'standard', code: whole },
    ...(options.others ?? []),
  ];
  const run = runMacro(modules, { module, name: 'Test' }, host, START, options.memory);
  // Only the first sheet's prefix is dropped: "Sheet1!A1" becomes "A1", while "Sheet2!A1" stays as
  // it is, so a value on the wrong sheet cannot pass for the right one.
  const held = Array.from(host.cells, ([at, value]) => [at.replace(/^Sheet1!/, ''), value]);
  return { run, cells: Object.fromEntries(held), asked: host.asked };
}

/**
 * Gives a text for a run that succeeded too, so a failed assertion shows the reason for the
 * refusal, or that there was none.
 */
const whyOf = ({ run }: Ran): string => (run.ok ? 'it ran' : run.why);

/** Works out a value by putting it in a cell, with the cells given at hand. */
function worked(expression: string, cells: Cells = {}, before = ''): HeldValue | string {
  const done = ran(`${before}\nRange("Z1").Value = ${expression}`, cells);
  // An empty result leaves no Z1 and is read as ''. A refusal comes back as its words, so one
  // table can hold both values and patterns. The value has been through a cell, which turns a text
  // that reads as a number into one: "3" + "4" joins to "34" and is expected as the number 34.
  return done.run.ok ? (done.cells['Z1'] ?? '') : done.run.why;
}

test('operators work out what the language says', () => {
  // Several cases differ from JavaScript. Powers go from left to right, so 2 ^ 3 ^ 2 is 8 ^ 2 =
  // 64, and bind tighter than the minus before them, so -2 ^ 2 is -4. Mod rounds both sides first:
  // 19 Mod 6.7 is 19 Mod 7 = 5, and 12.6 Mod 5 is 13 Mod 5 = 3. The \ operator cuts towards zero.
  // Not, And and Or work on bits when given numbers, hence Not 0 = -1, and &HFFFF is a 16-bit
  // Integer, hence -1.
  const cases: readonly [expression: string, value: HeldValue][] = [
    ['2 ^ 3 ^ 2', 64],
    ['-2 ^ 2', -4],
    ['(-5) ^ 3', -125],
    ['2 ^ -1', 0.5],
    ['7 * 2 / 4', 3.5],
    ['11 \\ 4', 2],
    ['-7 \\ 2', -3],
    ['19 Mod 6.7', 5],
    ['12.6 Mod 5', 3],
    ['-7 Mod 2', -1],
    ['1 + 2 - 4', -1],
    ['"a" & 1 & True & Empty', 'a1True'],
    ['"3" + "4"', 34],
    ['Empty + "a"', 'a'],
    ['1 = 1', true],
    ['2 <> 2', false],
    ['1 < 2', true],
    ['2 > 3', false],
    ['2 <= 2', true],
    ['1 >= 2', false],
    ['"B" < "a"', true],
    ['Not True', false],
    ['Not 0', -1],
    ['True And False', false],
    ['6 And 3', 2],
    ['5 Or 2', 7],
    ['True Xor True', false],
    ['True Eqv False', false],
    ['True Imp False', false],
    ['False Imp False', true],
    ['Not 1 = 2', true],
    ['1 + 2 & 3', 33],
    ['&HFFFF', -1],
    ['&H10 + &O10', 24],
  ];
  for (const [expression, value] of cases) assert.equal(worked(expression), value, expression);
});

test('texts and numbers compare by which of them is a Variant', () => {
  // A1 and B1 hold numbers, A3 holds the text 9, and C1 is left out to be Empty, which equals both
  // "" and 0.
  const cells = { A1: 10, A2: 'abc', A3: '9', B1: 5 };
  // A Variant number against a String is compared as text: "10" > "9" is false, as "1" comes
  // before "9". A plain number against a Variant text is compared as numbers, so 10 > 9 is true,
  // and "abc" is then a type mismatch. Between two Variants a number is less than any text, so A1
  // > A3 is false although 10 is more than 9.
  const cases: readonly [expression: string, value: HeldValue | RegExp][] = [
    ['Range("A1").Value > "9"', false],
    ['Range("A1").Value = "10"', true],
    ['Range("B1").Value > ""', true],
    ['Range("A1").Value < Range("A2").Value', true],
    ['Range("A1").Value > Range("A3").Value', false],
    ['10 > Range("A3").Value', true],
    ['5 > Range("A2").Value', /“Type mismatch” \(error 13\)/],
    ['Range("C1").Value = ""', true],
    ['Range("C1").Value = 0', true],
    ['Range("A1") = 10', true],
    ['5 = "5"', true],
    ['v > Range("A3").Value', false],
  ];
  for (const [expression, value] of cases) {
    // Nothing declares v, so it is a Variant holding 10; the last case thus compares two Variants,
    // where the literal 10 gave the opposite answer.
    const found = worked(expression, cells, 'v = 10');
    if (value instanceof RegExp) assert.match(String(found), value, expression);
    else assert.equal(found, value, expression);
  }
});

test('each function answers as the language says', () => {
  // Halves round to the even neighbour: CInt(2.5) + CInt(3.5) is 2 + 4 = 6. Int goes down to -9
  // where Fix cuts to -8. InStr answers with the place in the whole text, 9, even when it starts
  // at 4, and minds capitals. JavaScript's own methods would fail some cases: toUpperCase turns ß
  // into SS, toLowerCase ends ΑΣ with ς, and replace gives "$&" a meaning of its own.
  const cases: readonly [expression: string, value: HeldValue | RegExp][] = [
    ['Len("Hello World")', 11],
    ['Left("Hello World", 7) & "|"', 'Hello W|'],
    ['Left("a", -1)', /Invalid procedure call or argument” \(error 5\)/],
    ['Right("Hello", 2)', 'lo'],
    ['Mid("Mid Function Demo", 14, 4)', 'Demo'],
    ['Mid("Mid Function Demo", 5)', 'Function Demo'],
    ['Mid("abc", 1, -1)', /error 5/],
    ['UCase("straße")', 'STRAßE'],
    ['LCase("ΑΣ")', 'ασ'],
    ['"<" & Trim("  x ") & ">"', '<x>'],
    ['"<" & LTrim("  x ") & ">"', '<x >'],
    ['"<" & RTrim("  x ") & ">"', '<  x>'],
    ['InStr(4, "XXpXXpXXPXXP", "P")', 9],
    ['InStr("abc", "d")', 0],
    ['InStr("", "")', 0],
    ['Replace("a-b-c", "-", "$&")', 'a$&b$&c'],
    ['CStr(0.1 + 0.2)', 0.3],
    ['CInt(2.5) + CInt(3.5)', 6],
    ['CInt(40000)', /“Overflow” \(error 6\)/],
    ['CLng("3")', 3],
    ['CDbl("2.5")', 2.5],
    ['CDbl("1,000")', /reaches what this app does not run yet: reading “1,000” as a number\. So it is stopped/],
    ['CDbl("abc")', /Type mismatch/],
    ['CBool("true")', true],
    ['Int(-8.4)', -9],
    ['Fix(-8.4)', -8],
    ['Abs(-5)', 5],
    ['Sqr(4)', 2],
    ['Sqr(-4)', /error 5/],
    ['Round(2.5)', 2],
    ['IsEmpty(Range("A1").Value)', true],
    ['IsNumeric("459.95")', true],
    ['IsNumeric("45 Help")', false],
    ['Chr(65)', 'A'],
    ['Asc("Apple")', 65],
    ['"<" & Space(3) & ">"', '<   >'],
    ['StrReverse("abc")', 'cba'],
    ['Val("24 and 57")', 24],
    ['Val(" 1 2 3")', 123],
    ['Val("&HFF")', 255],
    ['IIf(1 > 2, "a", "b")', 'b'],
    ['Left$("ab", 1) & Right$("ab", 1) & Mid$("ab", 1) & Trim$(" a") & LTrim$(" a") & RTrim$("a ")', 'ababaaa'],
    ['UCase$("a") & LCase$("A") & CStr$(1) & Chr$(66) & "|" & Space$(1) & "|"', 'Aa1B| |'],
  ];
  for (const [expression, value] of cases) {
    const found = worked(expression);
    if (value instanceof RegExp) assert.match(String(found), value, expression);
    else assert.equal(found, value, expression);
  }
});

test('texts have the computer’s own sign before decimals', () => {
  const options = { decimal: ',' };
  // CDbl reads by the computer's sign and Val by the point alone, so 2.5 + 1.5 gives 4.
  assert.deepEqual(ran('Range("A1") = "x" & 1.5\nRange("A2") = CDbl("2,5") + Val("1.5")', {}, options).cells, {
    A1: 'x1,5',
    A2: 4,
  });
  // With a decimal comma, "2.5" is refused rather than read as 2.5 or 25.
  assert.match(whyOf(ran('Range("A1") = CDbl("2.5")', {}, options)), /reading “2.5” as a number/);
});

test('each statement does what the language says', () => {
  // The For with Step -4 takes 10, 6 and 2, which add up to 18, and leaves i at -2, the first
  // value past the end. For Each goes along each row before the next. In a line of nested Ifs,
  // Else belongs to the inner one. A Dim inside a loop does not set its variable back, so n
  // reaches 3. In the case of kinds, 2.5 put in an Integer becomes 2 and 1 put in a Boolean
  // becomes True.
  const cases: readonly [name: string, code: string, cells: Cells][] = [
    [
      'If on one line',
      'If 1 = 2 Then Range("A1") = 1: Range("A2") = 1 Else Range("A1") = 2: Range("A3") = 3',
      { A1: 2, A3: 3 },
    ],
    ['If in others on one line', 'If True Then If False Then Range("A1") = 1 Else Range("A1") = 2', { A1: 2 }],
    [
      'If, ElseIf, Else',
      'x = 2\nIf x = 1 Then\nRange("A1") = 1\nElseIf x = 2 Then\nRange("A1") = 2\nElse\nRange("A1") = 3\nEnd If',
      { A1: 2 },
    ],
    [
      'For … Step',
      'For i = 10 To 1 Step -4\nRange("A1") = Range("A1") + i\nNext i\nRange("A2") = i',
      { A1: 18, A2: -2 },
    ],
    ['Exit For', 'For i = 1 To 9\nIf i = 3 Then Exit For\nNext\nRange("A1") = i', { A1: 3 }],
    [
      'For Each',
      'Dim c As Range\nFor Each c In Range("A1:B2")\nn = n + 1\nc = n\nNext c',
      { A1: 1, B1: 2, A2: 3, B2: 4 },
    ],
    ['Do While', 'Do While x < 3\nx = x + 1\nLoop\nRange("A1") = x', { A1: 3 }],
    ['Do Until', 'Do Until x = 3\nx = x + 1\nLoop\nRange("A1") = x', { A1: 3 }],
    ['Loop While', 'Do\nx = x + 1\nLoop While x < 0\nRange("A1") = x', { A1: 1 }],
    ['Loop Until, Exit Do', 'Do\nx = x + 1\nIf x = 2 Then Exit Do\nLoop Until x = 9\nRange("A1") = x', { A1: 2 }],
    ['While … Wend', 'While x < 4\nx = x + 1\nWend\nRange("A1") = x', { A1: 4 }],
    [
      'Select Case',
      'For i = 1 To 5\nSelect Case i\nCase 1\nCells(i, 1) = "one"\nCase 2 To 3\nCells(i, 1) = "few"\nCase Is > 4, 0\nCells(i, 1) = "many"\nCase Else\nCells(i, 1) = "four"\nEnd Select\nNext',
      { A1: 'one', A2: 'few', A3: 'few', A4: 'four', A5: 'many' },
    ],
    [
      'With in With',
      'With Range("B2")\n.Value = 1\nWith .Offset(1, 0)\n.Value = 2\nEnd With\n.Offset(0, 1) = 3\nEnd With',
      { B2: 1, B3: 2, C2: 3 },
    ],
    ['Dim is made once a call', 'For i = 1 To 3\nDim n As Integer\nn = n + 1\nNext\nRange("A1") = n', { A1: 3 }],
    ['Const of several', 'Const A = 1, B = "x"\nRange("A1") = A & B', { A1: '1x' }],
    [
      'Variants that outgrow their kinds',
      'For i = 32000 To 40000 Step 4000\nNext\nx = 2147483647\nRange("A1") = i & "|" & (x + 1)',
      { A1: '44000|2147483648' },
    ],
    ['Let and s$', 'Dim s$\nLet s = 5\nRange("A1") = s$ & "!"', { A1: '5!' }],
    ['Exit Sub', 'Range("A1") = 1\nExit Sub\nRange("A1") = 2', { A1: 1 }],
    [
      'Debug and DoEvents',
      'Debug.Print "a"; F(2)\nDebug.Assert 1 = 1\nDoEvents\n---\nFunction F(n)\nRange("A1") = n\nEnd Function',
      { A1: 2 },
    ],
    ['End', 'Stops\nRange("A1") = 2\n---\nSub Stops()\nRange("A1") = 1\nEnd\nEnd Sub', { A1: 1 }],
    ['Rem, a carried line and labels of none', 'x = 1 + _\n 2 \' a comment\nRem another\nRange("A1") = x', { A1: 3 }],
    [
      'named, optional and left-out values',
      'Put2 b:=2, a:=1\nPut2 5\n---\nSub Put2(a, Optional b As Integer = 7)\nCells(a, 1) = b\nEnd Sub',
      { A1: 2, A5: 7 },
    ],
    [
      'a Function that calls itself',
      'Range("A1") = Fact(5)\n---\nPrivate Function Fact(ByVal n As Long) As Long\nIf n < 2 Then Fact = 1 Else Fact = n * Fact(n - 1)\nEnd Function',
      { A1: 120 },
    ],
    [
      'kinds',
      'Dim i As Integer, l As Long, d As Double, s As String, b As Boolean, v As Variant, r As Range, o As Object, w As Worksheet\ni = 2.5: l = "7": d = 1 / 4: s = 3: b = 1: v = i\nSet r = Range("A1"): Set o = r: Set w = ActiveSheet\nr = i & l & d & s & b & v & o.Row & w.Name',
      { A1: '270.253True21Sheet1' },
    ],
  ];
  for (const [name, code, cells] of cases) {
    const done = ran(code);
    // Checked before the cells, so that a refusal is reported in its own words and not as a
    // difference between cells.
    assert.equal(whyOf(done), 'it ran', name);
    // Compares all cells held, so a write from a branch that should not have run fails as well.
    assert.deepEqual(done.cells, cells, name);
  }
});

test('values are passed by reference, and as copies in brackets of their own', () => {
  // Begins with the dividing line, so it can be added straight after the last statement of a case.
  // The parameter of Any1 has no kind and is thus a Variant, which accepts the Integer x by
  // reference.
  const bump = '\n---\nSub Bump(n As Integer)\nn = n + 1\nEnd Sub\nSub Any1(v)\nv = v + 1\nEnd Sub';
  // In "Bump x" and "Call Bump(x)" the procedure gets x itself, and 1 becomes 2. In "Bump (x)" the
  // brackets are no argument list but make an expression of x, so only a copy grows and x stays 1,
  // as it does with "x + 0".
  const cases: readonly [call: string, after: number][] = [
    ['Bump x', 2],
    ['Call Bump(x)', 2],
    ['Bump (x)', 1],
    ['Call Bump((x))', 1],
    ['Bump x + 0', 1],
    ['Any1 x', 2],
  ];
  for (const [call, after] of cases) {
    assert.deepEqual(ran(`Dim x As Integer\nx = 1\n${call}\nRange("A1") = x${bump}`).cells, { A1: after }, call);
  }
  // Here y is an undeclared Variant, which cannot be passed by reference to an Integer parameter,
  // even though it holds a whole number.
  assert.match(whyOf(ran(`y = 1\nBump y${bump}`)), /passing variant to Bump's integer \(VBA stops this with "ByRef/);
});

test('each member of Excel’s objects does what Excel’s reference says', () => {
  // The gaps matter to End: from A1 down it stops at row 3, and from A1 to the right it passes the
  // empty B1 and stops at C1, column 3.
  const cells = { A1: 1, A2: 2, A3: 3, C1: 'x' };
  // Parts of a range are counted from its own corner: column "B" of B1:C10 is its second one, $C,
  // and Cells(3, 3) of B2:C3 reaches outside it to $D$4. Count follows how the range was taken, so
  // Rows(2) of A1:C3 counts 1 row, not 3 cells.
  const read: readonly [expression: string, value: HeldValue][] = [
    ['ActiveSheet.Name', 'Sheet1'],
    ['ActiveCell.Address', '$A$1'],
    ['Selection.Count', 1],
    ['ActiveWorkbook.Sheets.Count', 2],
    ['ThisWorkbook.Worksheets("sheet2").Name', 'Sheet2'],
    ['ThisWorkbook.ActiveSheet.Name', 'Sheet1'],
    ['Worksheets(2).Name', 'Sheet2'],
    ['Sheets.Item(1).Name', 'Sheet1'],
    ['Range("A2").Value + Range("A3").Value2', 5],
    ['Cells(2, "A").Row', 2],
    ['Application.Range("B5").Column', 2],
    ['Rows.Count', 1_048_576],
    ['Columns.Count', 16_384],
    ['Range("A1:C2").Cells.Count', 6],
    ['Range("A1:C2").Rows.Count', 2],
    ['Range("A1:C2").Columns(2).Address', '$B$1:$B$2'],
    ['Range("B1:C10").Columns("B").Address', '$C$1:$C$10'],
    ['Range("B2:D5").Rows(2).Address', '$B$3:$D$3'],
    ['Range("A1:C3").Rows(2).Count', 1],
    ['Range("B2:C3").Cells(3, 3).Address', '$D$4'],
    ['Range("B2:C3").Item(1, 1).Address', '$B$2'],
    ['Range("B2").Offset(, 1).Address', '$C$2'],
    ['Range("B2").Resize(2, 3).Address', '$B$2:$D$3'],
    ['Range("B2").EntireRow.Address', '$2:$2'],
    ['Range("B2:C2").EntireColumn.Address', '$B:$C'],
    ['Range("A1").End(xlDown).Row', 3],
    ['Cells(Rows.Count, 1).End(xlUp).Row', 3],
    ['Range("A1").End(xlToRight).Column', 3],
    ['Range("C1").End(xlToLeft).Column', 1],
    ['Range("A1", "C3").Address', '$A$1:$C$3'],
    ['Range(Cells(3, 3), Cells(1, 1)).Address', '$A$1:$C$3'],
    ['Application.ScreenUpdating And Application.DisplayAlerts And Application.EnableEvents', true],
  ];
  for (const [expression, value] of read) assert.equal(worked(expression, cells), value, expression);

  // VBA keeps red in the lowest byte of a colour and the host is told RRGGBB, so the bytes swap:
  // 65535 is red 255, green 255 and blue 0, told as FFFF00. Of -1 the lower 24 bits are all set,
  // which gives FFFFFF.
  const given: readonly [code: string, asked: string][] = [
    ['Range("A1:B2").NumberFormat = "0.00"', 'Sheet1!A1:B2 numFmtCode 0.00'],
    ['Selection.HorizontalAlignment = xlCenter', 'Sheet1!A1 hAlign center'],
    ['Selection.VerticalAlignment = xlTop', 'Sheet1!A1 vAlign top'],
    ['Selection.WrapText = True', 'Sheet1!A1 wrap true'],
    ['Selection.ShrinkToFit = False', 'Sheet1!A1 shrink false'],
    ['Selection.Font.Bold = True', 'Sheet1!A1 bold true'],
    ['Selection.Font.Italic = True', 'Sheet1!A1 italic true'],
    ['Selection.Font.Color = vbRed', 'Sheet1!A1 color FF0000'],
    ['Selection.Font.Color = -1', 'Sheet1!A1 color FFFFFF'],
    ['Selection.Interior.Color = 65535', 'Sheet1!A1 fill FFFF00'],
    ['Selection.Interior.Pattern = xlNone', 'Sheet1!A1 fill none'],
    ['Selection.Interior.ColorIndex = xlNone', 'Sheet1!A1 fill none'],
    ['Columns("B").ColumnWidth = 20', 'Sheet1!B1 width 20'],
    ['Range("A1:C1").ClearContents', 'Sheet1!A1:C1 clear'],
  ];
  // The list must hold exactly this one request, so a statement that asks twice, or asks for each
  // cell by itself, fails.
  for (const [code, asked] of given) assert.deepEqual(ran(code).asked, [asked], code);

  // A formula in R1C1 form is relative to each cell that gets it: "=RC[1]" becomes =B1 in A1 and
  // =B2 in A2. After Activate a bare Range means the second sheet, and C3 becomes the active cell
  // without changing what is selected.
  const written: readonly [code: string, cells: Cells][] = [
    ['Range("A1:B1").Value = 5', { A1: 5, B1: 5 }],
    ['Range("A1").Value2 = "=B1"', { A1: '=B1' }],
    ['Range("A1").Formula = "=B1"', { A1: '=B1' }],
    ['Range("A1:A2").FormulaR1C1 = "=RC[1]"', { A1: '=B1', A2: '=B2' }],
    ['Worksheets(2).Range("A1") = 1', { 'Sheet2!A1': 1 }],
    [
      'Sheets("Sheet2").Activate\nRange("B2:C3").Select\nRange("C3").Activate\nActiveCell.Value = 1',
      { 'Sheet2!C3': 1 },
    ],
    ['Range("A1") = 1\nRange("A1") = ""', {}],
    [
      'Application.CutCopyMode = False\nApplication.ScreenUpdating = False\nRange("A1") = Application.ScreenUpdating',
      { A1: false },
    ],
  ];
  for (const [code, held] of written) assert.deepEqual(ran(code).cells, held, code);
});

/**
 * Holds one name of each sort another module can offer: a variable, a constant, an Enum member, a
 * Private Sub and a public one. Twice is Private, so calls from elsewhere must pass it over.
 */
const OTHER: RunModule = {
  name: 'Other',
  kind: 'standard',
  code: 'Public Total\nPublic Const RATE = 2\nEnum Colour\nRed1 = 1\nEnd Enum\nPrivate Sub Twice()\nEnd Sub\nSub Shared1()\nRange("A1") = "other"\nEnd Sub',
};

/** Refused before anything ran, or done whole. */
const outcome = (done: Ran): string | Cells => {
  if (done.run.ok) return done.cells;
  assert.ok(done.run.before, done.run.why);
  // The cells include those given at the start, so this holds only for cases that begin with an
  // empty sheet.
  assert.deepEqual([done.cells, done.asked], [{}, []]);
  return done.run.why;
};

test('a name that nobody declared is a variable only where nothing else has it', () => {
  const others = [OTHER];
  // A name counts as a variable once something can give it a value: an assignment, a For, or being
  // passed by reference. Passed ByVal it can get none, so reading it is refused. Names like
  // constructor and toString exist on every plain JavaScript object and must still be ordinary
  // variables here, unknown until assigned.
  const cases: readonly [code: string, outcome: RegExp | Cells][] = [
    ['Range("A1") = x', /^Line 2 of Module1 uses x, which this app does not know or run yet\.$/],
    ['x = 5\nRange("A1") = x', { A1: 5 }],
    ['For i = 1 To 2\nNext\nRange("A1") = i', { A1: 3 }],
    ['Fill x\nRange("A1") = x\n---\nSub Fill(v)\nv = 7\nEnd Sub', { A1: 7 }],
    ['Fill x\nRange("A1") = x\n---\nSub Fill(ByVal v)\nEnd Sub', /uses x, which/],
    ['Total = 5', /uses Total of the module Other/],
    ['Range("A1") = RATE', /uses RATE of the module Other/],
    ['Red1 = 5', /uses Red1, which/],
    ['Range("A1") = Union(Range("A1"), Range("A2"))', /uses Union, which/],
    ['Sheet1.Range("A1") = 1', /uses Sheet1, which/],
    ['Me.Range("A1") = 1', /uses Me, which/],
    ['Range("A1") = xlPasteValues', /uses xlPasteValues, which/],
    ['Range("A1") = Date$', /uses Date\$, which this app does not run yet: its answer is the day it runs/],
    ['Err = 5', /uses Err, which/],
    ['If True Then GoTo 10', /uses GoTo, which this app does not run yet: jumping to a line/],
    ['constructor = 1\n__proto__ = 2', /is not run by this app yet/],
    ['constructor = 1\ntoString = 2\nRange("A1") = constructor + toString', { A1: 3 }],
    ['Range("A1") = constructor', /uses constructor, which/],
    ['Dim s As Integer\ns$ = "a"', /with and without a sign for its kind/],
  ];
  for (const [code, wanted] of cases) {
    const found = outcome(ran(code, {}, { others }));
    if (wanted instanceof RegExp) assert.match(String(found), wanted, code);
    else assert.deepEqual(found, wanted, code);
  }
});

test('under Option Explicit only a name that VBA cannot know is called not declared', () => {
  const explicit = (code: string, kind: RunModule['kind'] = 'standard'): string =>
    String(outcome(ran(`Option Explicit\nSub Test()\nDim v\n${code}\nEnd Sub`, {}, { others: [OTHER], kind })));
  const no = /^Line 4 of Module1 uses (\S+), which is not declared — the module says Option Explicit, so VBA refuses/;
  for (const code of ['x = 1', 'v = x', 'UsedRange.Select']) assert.match(explicit(code), no, code);
  // VBA might know these, as constants of a library, an Enum member of another module or the name
  // of a module. The message may therefore speak only for this app and not claim that VBA refuses.
  for (const name of ['xlFill', 'vbInformation', 'wdAlignParagraphLeft', 'Red1', 'CodeSheet1', 'Other']) {
    assert.equal(explicit(`v = ${name}`), `Line 4 of Module1 uses ${name}, which this app does not know or run yet.`);
  }
  // In a sheet's module a bare UsedRange is the sheet's own member, so it must not be called
  // undeclared there.
  assert.match(explicit('UsedRange.Select', 'document'), /uses (?:\.)?\w+, which this app does not know or run yet/);
});

test('a sheet’s own module means its own cells', () => {
  const kind = 'document';
  // The first sheet is active, yet the bare Range and Cells go to Sheet2, whose module this is.
  // Only ActiveSheet reaches the first sheet, hence B1 without a prefix.
  assert.deepEqual(outcome(ran('Range("A1") = 1\nCells(2, 1) = 2\nActiveSheet.Range("B1") = 3', {}, { kind })), {
    'Sheet2!A1': 1,
    'Sheet2!A2': 2,
    B1: 3,
  });
  const unknown = { Sheet2: { codeName: null } };
  assert.match(
    String(outcome(ran('Range("A1") = 1', {}, { kind, sheets: unknown }))),
    /in a module whose sheet is not known/,
  );
  // As the workbook's own module, the same code has no sheet to belong to, and Range means the
  // active one.
  assert.deepEqual(outcome(ran('Range("A1") = 1', {}, { kind, sheets: unknown, book: 'CodeSheet2' })), { A1: 1 });
  assert.match(String(outcome(ran('x = 1', {}, { kind }))), /uses x, which/);
});

test('a name means the procedure that VBA finds', () => {
  const others: RunModule[] = [
    OTHER,
    { name: 'Third', kind: 'standard', code: 'Sub Twice()\nRange("A1") = "third"\nEnd Sub\nSub Own()\nEnd Sub' },
    { name: 'CodeSheet1', kind: 'document', code: 'Sub Twice()\nEnd Sub' },
    { name: 'Class1', kind: 'class', code: 'Sub Shared1()\nEnd Sub' },
  ];
  // Of three procedures called Twice, one is Private in Other and one sits in a sheet's module,
  // where a bare name does not reach; the one in Third remains.
  assert.deepEqual(outcome(ran('Twice', {}, { others })), { A1: 'third' });
  assert.deepEqual(outcome(ran('Shared1', {}, { others })), { A1: 'other' });
  // A Private procedure of the caller's own module goes before a public one elsewhere, so Own does
  // not clash with the one in Third.
  assert.deepEqual(outcome(ran('Own\n---\nPrivate Sub Own()\nRange("A1") = "own"\nEnd Sub', {}, { others })), {
    A1: 'own',
  });
  // Two standard modules now offer a public Own and the caller has none, so neither may be picked.
  const two = [...others, { name: 'Fourth', kind: 'standard', code: 'Sub Own()\nEnd Sub' } as const];
  assert.match(String(outcome(ran('Own', {}, { others: two }))), /^Own is the name of more than one procedure/);
});

test('what a macro cannot be sure of is refused, not guessed', () => {
  // Marks A1 as a date and A2 as money. Their values are plain numbers in the host, but VBA's
  // .Value would give them other kinds, which then join and add differently.
  const dated = { dates: ['A1'], money: ['A2'] };
  const cells = { A1: 45000, A2: 9.5, A3: '#N/A' };
  // Some of these stop on VBA's own limits: 30000 + 30000 is 60000, past the 32767 of an Integer,
  // and Cells.Count is 1,048,576 × 16,384, far past a Long. Setting a look to its plain value is
  // refused only where the host says that the cell is not so already.
  const cases: readonly [code: string, why: RegExp, options?: HostOptions][] = [
    ['x = "Due " & Range("A1").Value', /reading a date \(A1\) other than by \.Value2/, dated],
    ['x = Range("A1") + 1', /reading a date/, dated],
    ['x = Range("A2").Value', /reading an amount of money/, dated],
    ['x = Range("A3").Value', /^At line 2 of Module1: A3 holds the error #N\/A\./],
    ['x = "Total " + Range("A2").Value', /adding a number and words/],
    ['x = 1E308 * 10', /infinity/],
    ['x = 30000 + 30000', /a sum too big/],
    ['Range("A1").FormulaR1C1 = "=A1"', /The formula =A1 names cells/],
    ['Range("A1:A2").Formula = "=B1"', /one formula given many cells/],
    [
      'Range("A1").NumberFormat = String1\n---\nFunction String1()\nString1 = Space(300)\nEnd Function',
      /a number format this long/,
    ],
    ['Selection.Orientation = 90', /\.Orientation other than 0/],
    ['Selection.Orientation = 0', /not so already \(rotation\)/, { otherwise: ['rotation'] }],
    ['Selection.AddIndent = False', /not so already \(addIndent\)/, { otherwise: ['addIndent'] }],
    ['Selection.Font.TintAndShade = 0', /not so already \(fontTint\)/, { otherwise: ['fontTint'] }],
    ['Selection.Interior.Pattern = xlSolid', /^At line 2 of Module1: .*fillPattern/, { otherwise: ['fillPattern'] }],
    ['Selection.HorizontalAlignment = xlJustify', /that way of lining text up/],
    ['Sheets("Sheet2").Select', /Select method of Worksheet class failed/, { sheets: { Sheet2: { hidden: true } } }],
    ['Sheets(2).Range("A1") = 1', /a sheet without cells/, { sheets: { Sheet2: { hasCells: false } } }],
    ['Worksheets(2).Range("A1") = 1', /Subscript out of range/, { sheets: { Sheet2: { hasCells: false } } }],
    ['Worksheets(2).Range("A1").Select', /Select method of Range class failed/],
    ['Range("A1").Offset(-1, 0).Select', /Application-defined or object-defined error/],
    ['x = Cells.Count', /Overflow/],
    ['Range("A1") = 1', /^At line 2 of Module1: A1 is locked\. So the macro is stopped/, { refuse: ['A1'] }],
    ['Dim r As Range\nr = 5', /variable or With block variable not set” \(error 91\)/],
    ['Dim r As Range\nSet r = ActiveSheet', /Type mismatch/],
    ['x = 5\nx.Value = 1', /Object required/],
    ['Need\n---\nSub Need(a)\nEnd Sub', /Argument not optional” \(error 449\)/],
  ];
  for (const [code, why, options] of cases) {
    const done = ran(code, cells, options);
    assert.match(whyOf(done), why, code);
    // These stops may come while the macro runs, so run.before is not asked for, but the cells
    // must still be as they were given.
    assert.deepEqual(done.cells, cells, code);
  }
});

test('what is not run is refused before anything happens', () => {
  const cases: readonly [code: string, why: RegExp][] = [
    [
      'MsgBox ("a") & (b)',
      /^Line 3 of Module1 uses MsgBox, which this app does not run yet: it shows a box and waits\.$/,
    ],
    ['Selection.Copy', /uses \.Copy, which/],
    ['ThisWorkbook.Range("A1") = 1', /uses \.Range of a workbook/],
    ['Selection.Font.Name = "Arial"', /sets \.Name of a font/],
    ['ActiveSheet.Name = "x"', /sets \.Name of a sheet/],
    ['For Each s In Worksheets\nNext', /goes through other than cells/],
    ['Dim d As Date', /a value of the kind date/],
    ['Dim a(3)', /a list of values \(an array\)/],
    ['F\n---\nFunction F() As Currency\nEnd Function', /^F answers a value of the kind currency/],
    ['F 1\n---\nSub F(a As Single)\nEnd Sub', /^F takes a value of the kind single/],
    ['F\n---\nSub F(ParamArray a())\nEnd Sub', /^F takes a list of values/],
    ['On Error Resume Next', /\(On Error Resume Next\) is not run by this app yet: catching errors/],
    ['x = Null', /uses Null/],
    ['If "a" Like "b" Then x = 1', /compares with Like/],
    ['Exit For', /leaves what is not around it/],
    ['Dim i As Integer\nx = Len(i)', /the Len of a number/],
    ['x = F()\n---\nSub F()\nEnd Sub', /uses F as a value, though it is a Sub/],
    ['Dim x\nDim X', /declares X twice/],
    ['F\n---\nSub F()\nEnd Sub\nSub F()\nEnd Sub', /^F is the name of more than one procedure/],
    ['x = #1/1/2020#', /^Line 3 of Module1 \(x = # 1 .*\) is not run by this app yet: a date or file number written/],
    ['x = New Y', /^Line 3 of Module1 \(x = New Y\) is not run by this app yet: New\.$/],
    ['Dim b%', /^Line 3 of Module1 \(Dim b %\) is not run by this app yet: the character "%"\.$/],
    ['10 Range("A2") = 1', /^Line 3 of Module1 \(10 Range .*\) is not run by this app yet: it has a line number\.$/],
    ['x = 1\n20: For i = 1 To 2\nNext', /^Line 4 of Module1 \(20 : For i .*: it has a line number/],
    ['x = 1\n---\nSub F()\ny = 1', /^Line 5 of Module1 begins what has no End Sub, so VBA refuses to run anything/],
  ];
  for (const [code, why] of cases) {
    assert.match(String(outcome(ran(`Range("A1") = 1\n${code}`))), why, code);
  }
  const heads: readonly [head: string, why: RegExp][] = [
    ['Option Compare Text', /^Comparing words without minding capitals.*: line 1 of Module1\.$/],
    ['Option Base 1', /^Option Base 1 is not run/],
    ['DefInt A-Z', /changes what the code of its module means/],
    ['#If VBA7 Then', /changes what the code of its module means/],
  ];
  for (const [head, why] of heads) assert.match(String(outcome(ran(`${head}\nSub Test()\nEnd Sub`))), why, head);
  const declares = 'Private Declare PtrSafe Function Ticks Lib "kernel32" () As Long\nSub Test()\nx = Ticks()\nEnd Sub';
  assert.match(String(outcome(ran(declares))), /uses Ticks, a Windows call \(Declare\)/);
  // These lines ask for what the runner does anyway, unlike Option Base 1 or Option Compare Text
  // above, so they must not stop the macro.
  const plain = 'Option Explicit\nOption Private Module\nOption Base 0\nOption Compare Binary\nSub Test()\nEnd Sub';
  assert.deepEqual(outcome(ran(plain)), {});
});

test('code of the workbook’s own that waits for a change stops a macro that would set it off', () => {
  const own = (name: string, code: string): RunModule => ({ name, kind: 'document', code: `Private Sub ${code}` });
  // A null means that the macro must run: the handler belongs to another sheet, has an empty body,
  // or waits for something that does not happen, such as choosing A1 when it is chosen already.
  // Worksheet_Calculate stops the macro even from the other sheet, as a change of a cell can set
  // off calculation there.
  const cases: readonly [module: RunModule, code: string, why: RegExp | null][] = [
    [
      own('CodeSheet1', 'Worksheet_Change(ByVal Target As Range)\nx = 1\nEnd Sub'),
      'Range("A1") = 1',
      /Excel would now run Worksheet_Change of CodeSheet1/,
    ],
    [own('CodeSheet2', 'Worksheet_Change(ByVal Target As Range)\nx = 1\nEnd Sub'), 'Range("A1") = 1', null],
    [own('CodeSheet1', 'Worksheet_Change(ByVal Target As Range)\nEnd Sub'), 'Range("A1") = 1', null],
    [
      own('CodeSheet1', 'Worksheet_SelectionChange(ByVal T As Range)\nx = 1\nEnd Sub'),
      'Range("B1").Select',
      /SelectionChange/,
    ],
    [own('CodeSheet1', 'Worksheet_SelectionChange(ByVal T As Range)\nx = 1\nEnd Sub'), 'Range("A1").Select', null],
    [own('CodeSheet2', 'Worksheet_Calculate()\nx = 1\nEnd Sub'), 'Range("A1") = 1', /Worksheet_Calculate/],
    [
      own('ThisWorkbook', 'Workbook_SheetChange(ByVal S As Object, ByVal T As Range)\nx = 1\nEnd Sub'),
      'Range("A1").ClearContents',
      /Workbook_SheetChange/,
    ],
    [
      own('ThisWorkbook', 'Workbook_SheetActivate(ByVal S As Object)\nx = 1\nEnd Sub'),
      'Sheets(2).Select',
      /SheetActivate/,
    ],
    [own('ThisWorkbook', 'Workbook_Open()\nx = 1\nEnd Sub'), 'Range("A1") = 1', null],
  ];
  for (const [module, code, why] of cases) {
    const done = ran(code, {}, { others: [module] });
    if (why === null) assert.equal(whyOf(done), 'it ran', code);
    else assert.match(whyOf(done), why, code);
    // With events switched off no handler would be called, so the very same cases must all run.
    assert.equal(whyOf(ran(`Application.EnableEvents = False\n${code}`, {}, { others: [module] })), 'it ran', code);
  }
});

test('module variables and Static ones last from run to run, until End', () => {
  // The first run gives total 10 + n 1 + k 100 = 111, the next two 222 and 333. In the third, n is
  // 3 and End wipes everything kept, so the fourth gives 111 again. Again declares k nowhere; it
  // lasts because the whole Function is Static.
  const code =
    'Dim total As Integer\nSub Test()\nStatic n As Integer\nn = n + 1: total = total + 10\n' +
    'Range("A1") = total + n + Again\nIf n = 3 Then End\nEnd Sub\n' +
    'Static Function Again()\nk = k + 100\nAgain = k\nEnd Function';
  let memory: MacroMemory | undefined;
  const seen: HeldValue[] = [];
  for (let n = 0; n < 4; n++) {
    // The first time there is no memory and ran falls back to its empty options; afterwards each
    // run gets what the one before it returned.
    const done = ran(code, {}, memory && { memory });
    assert.ok(done.run.ok, whyOf(done));
    memory = done.run.memory;
    seen.push(done.cells['A1']!);
  }
  assert.deepEqual(seen, [111, 222, 333, 111]);

  // A run that stops changes nothing of what it was given, and cells of an earlier run are not taken for today's.
  const held =
    'Dim r As Range\nSub Test()\nIf r_set() Then r.Value = 1\nSet r = Range("A1")\nEnd Sub\nFunction r_set()\nStatic b\nr_set = b\nb = True\nEnd Function';
  // In this run r_set answers with a b that is still Empty, so r.Value is passed over and r is set
  // to A1. With the memory kept, b is True and the next run tries to use r before setting it.
  const first = ran(held);
  assert.ok(first.run.ok, whyOf(first));
  assert.match(whyOf(ran(held, {}, { memory: first.run.memory })), /object kept from an earlier run/);
});

test('the cells a macro chooses are those it leaves chosen', () => {
  // Each sheet keeps a choice of its own: going to the second sheet and back must bring back B2:C3
  // with C3 active.
  const { run } = ran(
    'Range("B2:C3").Select\nRange("C3").Activate\nSheets(2).Select\nRange("B1").Select\nSheets(1).Select',
    {},
    { joins: ['A1:B1'] },
  );
  assert.ok(run.ok);
  const { sheet, area, active } = run.state;
  assert.deepEqual([sheet, area, active], [0, { top: 2, left: 2, bottom: 3, right: 3 }, { row: 3, col: 3 }]);
  // B1 is joined with A1, so choosing it takes in the whole block, columns 1 to 2, and the active
  // cell becomes its first, A1.
  assert.deepEqual(run.state.areas.get(1), { top: 1, left: 1, bottom: 1, right: 2 });
  assert.deepEqual(run.state.actives.get(1), { row: 1, col: 1 });
});

test('a run costs no more than it may, and says so', () => {
  // Each case is built to meet its own limit before the others. The long sum works out some 200
  // values a step, so values run out before a million steps do. Doubling "ab" passes a million
  // characters at the 19th time, with 2 ^ 20 = 1,048,576. Space and Replace ask for billions of
  // characters at once, so they must be refused before the text is made.
  const cases: readonly [name: string, code: string, why: RegExp][] = [
    ['steps', 'Do\nLoop', /line 2 of Module1.*it ran past a million steps without ending/],
    ['values', `Do\nx = ${'1 + '.repeat(200)}1\nLoop`, /more values than/],
    ['calls', 'Test', /procedures that call each other this deep/],
    ['constants', 'Range("A1") = A\n---\nConst A = A + 1', /this deep/],
    ['reads', 'Do\nx = Range("A1") & Range("A1")\nLoop', /reads more cells/],
    ['writes', 'Do\nRange("A1:Z99") = 1\nLoop', /gives more cells a value/],
    ['looks', 'Do\nCells.ColumnWidth = 5\nLoop', /changes the look of cells more often/],
    ['one text', 's = "ab"\nDo\ns = s & s\nLoop', /a text longer than a million characters/],
    ['a text by Space', 's = Space(2000000000)', /a text longer than a million/],
    ['a text by Replace', 's = Replace(Space(90000), " ", Space(90000))', /a text longer than a million/],
    ['all texts', 's = Space(900000)\nDo\nx = s = "a"\nLoop', /makes and reads more text/],
  ];
  for (const [name, code, why] of cases) assert.match(whyOf(ran(code)), why, name);
});

/** Where each macro of the real workbooks first uses what is not run here, by reading its code; two use nothing else. */
const FIRST_LINES: { readonly [label: string]: string } = {
  AjeitarColunas: '17 .AutoFit',
  Autopreenchimento: '7 .AutoFill',
  Cadastro_Final: '7 .Range',
  Recomeçar_Nomes: 'runs',
  Prepare: '7 .PageSetup',
  AutoPreenchimento: '66 .AutoFill',
  CadastrarProduto: '126 .Cut',
  DimensionarColunas: '57 .AutoFit',
  Macro1: 'runs',
  Nomes2: '78 .Name',
  Preencher_nomes: '19 .Size',
  Botón1_Haga_clic_en: '6 MsgBox',
  Botón11_Haga_clic_en: '58 MsgBox',
  Botón12_Haga_clic_en: '7 MsgBox',
  Botón13_Haga_clic_en: '16 MsgBox',
  Botón5_Haga_clic_en: '15 InputBox',
  Botón8_Haga_clic_en: '30 InputBox',
  Botón9_Haga_clic_en: '44 MsgBox',
  Cal: '4 .Show',
  'ThisWorkbook.CmToInchesConverter': '15 InputBox',
  'ThisWorkbook.InchesToCmConverter': '5 InputBox',
  まるまる表: '17 .Clear',
  Casual: '8 .Name',
  Print_League: '8 .PrintOut',
  Sort_League: '9 .Sort',
  Formats_Sales_Report: '14 .Insert',
  Relative_Macro: '55 .Insert',
};

corpusTest('each macro of the real workbooks runs, or is refused at the first line that is not run', () => {
  const found: { [label: string]: string } = {};
  for (const bytes of realProjects()) {
    const project = readProject(bytes);
    assert.ok(project.ok);
    for (const macro of project.macros) {
      const host = macroHost();
      const run = runMacro(project.modules, macro, host, START);
      const told = run.ok ? null : /^Line (\d+) of .*? (?:uses|sets) (\S+?)(?:,| of)/.exec(run.why);
      // A refusal worded in another way is kept whole, so it shows up in the comparison at the end
      // instead of being lost.
      found[macro.label] = run.ok ? 'runs' : told ? `${told[1]} ${told[2]}` : run.why;
      if (macro.label === 'Macro1') assert.deepEqual([...host.cells], [['Sheet1!H6', 'Inserida pela macro']]);
    }
  }
  // Compares the whole table, so a macro that is newly found, no longer found, or stopped at
  // another line fails until FIRST_LINES agrees.
  assert.deepEqual(found, FIRST_LINES);
});
