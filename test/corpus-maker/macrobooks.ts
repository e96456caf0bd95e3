/** The workbooks with macros. What a check relies on stands beside each. */
import type { Module } from './macros.ts';
import type { Workbook } from './workbook.ts';

/**
 * The lines are only what would be typed: sourceOf in macros.ts puts the attribute lines before
 * them and joins all with line breaks. Called with nothing, it still gives a module, one that
 * holds its attributes alone.
 */
const book = (...lines: readonly string[]): Module => ({ name: 'ThisWorkbook', base: 'workbook', lines });
/**
 * The name is the same as that of the one sheet in each book here. The base makes it a document in
 * the project's text, as it does for the workbook's module.
 */
const sheet = (...lines: readonly string[]): Module => ({ name: 'Sheet1', base: 'sheet', lines });
/**
 * Each string is one line of code, so longer modules spread several groups into one flat list. The
 * name also names the module's stream, so it must differ from the others in its book. Text is
 * written one byte to a character, which £ and é fit.
 */
const module = (name: string, ...lines: readonly string[]): Module => ({ name, base: 'module', lines });

/**
 * step(7) gives Step07, which writes 7 into H7: the name is padded to two digits, the row is not.
 * The empty string at the end parts a macro from the next. Eighty of these come to more than 4,096
 * bytes, so Module3 is compressed as one whole piece and a shorter last one.
 */
const step = (n: number): readonly string[] => {
  const number = String(n).padStart(2, '0');
  return [`Sub Step${number}()`, `    Worksheets(1).Range("H${n}").Value = ${n}`, 'End Sub', ''];
};

/** 86 macros in six modules, the last of them far down a long one. */
const many: Workbook = {
  sheets: [{ name: 'Sheet1', cells: { A1: 'Many macros' } }],
  macros: {
    modules: [
      book('Sub BookMacro()', '    Worksheets(1).Range("G1").Value = "Book"', 'End Sub'),
      sheet('Sub SheetMacro()', '    Range("G2").Value = "Sheet"', 'End Sub'),
      module(
        'Module1',
        ...['Option Explicit', '', 'Static Sub Counter()', '    Dim n As Long', '    n = n + 1'],
        ...['    Worksheets(1).Range("G3").Value = n', 'End Sub', ''],
        ...['Sub FillDown()', '    Dim r As Long', '    For r = 1 To 10', '        Cells(r, 6).Value = r * r'],
        ...['    Next r', 'End Sub', '', 'Private Sub Hidden()', 'End Sub'],
      ),
      module(
        'Module2',
        ...[
          'Sub Pounds()',
          '    Worksheets(1).Range("G5").Value = "£5 é"   \' £ and é in a comment too',
          'End Sub',
          '',
        ],
        ...['Sub Résumé()', '    Worksheets(1).Range("G6").Value = "Résumé"', 'End Sub', ''],
        ...['Sub LongLine()', '    Worksheets(1).Range("G7").Value = "One" & _', '        " and two"', 'End Sub'],
      ),
      module('Module3', ...Array.from({ length: 80 }, (_, at) => step(at + 1)).flat()),
      {
        name: 'Class1',
        base: 'class',
        lines: [
          'Public Total As Double',
          '',
          'Public Sub Add(ByVal Amount As Double)',
          '    Total = Total + Amount',
          'End Sub',
        ],
      },
    ],
  },
};

/**
 * The flag changes only two values in the project's text. The modules are written as in any other
 * book, and the macro would put 1 into A2, which starts out empty.
 */
const locked: Workbook = {
  sheets: [{ name: 'Sheet1', cells: { A1: 'Locked macros' } }],
  macros: {
    locked: true,
    modules: [book(), sheet(), module('Module1', 'Sub FillCells()', '    Range("A2").Value = 1', 'End Sub')],
  },
};

/** TypedIn leaves "Hello", 42, twice that and the sum of column A in D1:D4, and D5 chosen; MadeBold leaves A1:B2 chosen. */
const run: Workbook = {
  sheets: [{ name: 'Sheet1', cells: { A1: 1, A2: 2, A3: 3, A4: 4, A5: 5 } }],
  macros: {
    modules: [
      book(),
      sheet(),
      module(
        'Module1',
        ...['Sub TypedIn()', "'", "' TypedIn Macro", "'", '', "'"],
        ...['    Range("D1").Select', '    ActiveCell.FormulaR1C1 = "Hello"'],
        ...['    Range("D2").Select', '    ActiveCell.FormulaR1C1 = "42"'],
        ...['    Range("D3").Select', '    ActiveCell.FormulaR1C1 = "=R[-1]C*2"'],
        ...['    Range("D4").Select', '    ActiveCell.FormulaR1C1 = "=SUM(R[-3]C[-3]:R[1]C[-3])"'],
        ...['    Range("D5").Select', 'End Sub', ''],
        ...['Sub MadeBold()', '    Range("A1:B2").Select', '    Selection.Font.Bold = True', 'End Sub'],
      ),
    ],
  },
};

/** Its macro shows a box on its third line, which no macro does here. */
const refused: Workbook = {
  sheets: [{ name: 'Sheet1', cells: { B1: 'A box' } }],
  macros: {
    modules: [
      book(),
      sheet(),
      module('Module1', 'Sub Tell()', '    Range("A1").Value = 1', '    MsgBox "Done"', 'End Sub'),
    ],
  },
};

/** Its one sheet has code of its own, and A10 is empty. */
const coded: Workbook = {
  sheets: [{ name: 'Sheet1', cells: { A1: 'Code behind a sheet' } }],
  macros: {
    modules: [
      book(),
      sheet('Private Sub Worksheet_Activate()', '    Range("A2").Value = "Shown"', 'End Sub'),
      module('Module1', 'Sub Mark()', '    Range("A3").Value = "Marked"', 'End Sub'),
    ],
  },
};

/**
 * Each key is the file's place in the corpus folder. corpus() merges this list with the others,
 * and a later list wins where a key is in both. Three files come from `coded`, so a change to it
 * reaches all of them; the template is a copy with one more field and leaves `coded` as it is.
 */
export const MACRO_BOOKS: { readonly [file: string]: Workbook } = {
  'macros/many.xlsm': many,
  'macros/locked.xlsm': locked,
  'macros/run.xlsm': run,
  'macros/refused.xlsm': refused,
  'macros/macros-code.xlsm': coded,
  'details/macros-as-xltm.xltm': { ...coded, template: true },
  'files/macros.xlsm': coded,
};
