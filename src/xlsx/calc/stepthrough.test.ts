/*
 * Holds the stepping of formulas to written-out steps and to the calculator's own answers. The
 * first tests run small formulas over a made workbook through one helper, which sets the marked
 * piece of a step in angle brackets and can record the text handed to the calculator. They cover
 * the order of pieces, exact values behind shortened ones, and the limit on pieces. The last test
 * samples the formulas of whole workbooks and compares the final step with a fresh evaluation of
 * the same cell.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { calculatorOptions, cell, type MadeSheets, madeCalc } from '../../../test/calculator.ts';
import { spreadTest } from '../../../test/shared.ts';
import { openWorkbook } from '../read/workbook.ts';
import { translateFormula } from '../write/refshift.ts';
import { buildCalc } from './index.ts';
import { inWords } from './inwords.ts';
import { stepsOf, valueText } from './stepthrough.ts';
import type { FormulaSteps, PieceAnswer } from './types.ts';

/**
 * E5 is left out on purpose of these cells: the tests read it as an empty cell. F1 is negative so
 * that 0.5-0.4+F1 comes out next to nothing but not exactly 0.
 */
const CELLS: MadeSheets = {
  Sheet1: { A1: 1, B1: 3, C1: 'say "hi"', D1: 4, D2: 5, D3: 6, F1: -0.1 },
  'My data': { A1: 8 },
};

/** Steps with the piece worked out next in angle brackets. */
function stepped(formula: string, asked: string[] = []): string[] {
  const calc = madeCalc(CELLS);
  const { sheet, row, col } = cell('Z9');
  // What is recorded is the exact text given to the calculator, which can differ from the text
  // that the step shows.
  const answer = stepsOf(formula, text => {
    asked.push(text);
    return calc.workPiece(sheet, row, col, text);
  });
  // A mark is a start and an end offset, the end not included: [0, 2] on A1+B1*2 gives <A1>+B1*2.
  const steps = answer.steps.map(({ text, mark }) =>
    mark === null ? text : `${text.slice(0, mark[0])}<${text.slice(...mark)}>${text.slice(mark[1])}`,
  );
  // A refusal keeps the steps before it and puts its reason last, where a finished run has its
  // value.
  return answer.ok ? steps : [...steps, answer.why];
}

const NOT_YET = 'is not something this app works out yet, so the steps stop here.';

test('a formula is worked out left to right, a piece as soon as what it needs is known', () => {
  // Powers group from the left, so 2^3^2 goes by 8^2 to 64. An IF has B1*2 worked out even when
  // its condition is FALSE, while a bare C1 stays written for the IF to read.
  const cases: readonly (readonly [string, ...string[]])[] = [
    ['A1+B1*2', '<A1>+B1*2', '1+<B1>*2', '1+<3*2>', '<1+6>', '7'],
    ['(A1+B1)*2', '(<A1>+B1)*2', '(1+<B1>)*2', '<(1+3)>*2', '<4*2>', '8'],
    ['SUM(D1:D3)*2', '<SUM(D1:D3)>*2', '<15*2>', '30'],
    ['SUM(D1:D3*2)', '<SUM(D1:D3*2)>', '#VALUE!'],
    ['2^(3^2)-2^3^2', '2^<(3^2)>-2^3^2', '<2^9>-2^3^2', '512-<2^3>^2', '512-<8^2>', '<512-64>', '448'],
    ['ROW(A1)', '<ROW(A1)>', '1'],
    ['C1&""', '<C1>&""', '<"say ""hi"""&"">', '"say ""hi"""'],
    [
      'IF(A1>5,B1*2,C1)',
      'IF(<A1>>5,B1*2,C1)',
      'IF(<1>5>,B1*2,C1)',
      'IF(FALSE,<B1>*2,C1)',
      'IF(FALSE,<3*2>,C1)',
      '<IF(FALSE,6,C1)>',
      '"say ""hi"""',
    ],
    ["'My data'!$A1%", "<'My data'!$A1>%", '<8%>', '0.08'],
    ['_xlfn.LET(_xlpm.x,A1+1,_xlpm.x*2)', '<LET(x,A1+1,x*2)>', '4'],
    ['SUM(INDEX(D1:D3,0))', '<SUM(INDEX(D1:D3,0))>', '15'],
    ['1+INFO("x")', `1+<INFO("x")>`, `INFO("x") ${NOT_YET}`],
    ['A1+[2]Prices!A1', '<A1>+[2]Prices!A1', '1+<[2]Prices!A1>', `[2]Prices!A1 ${NOT_YET}`],
    ['SUM(A1', 'This formula cannot be read, so it cannot be stepped through.'],
  ];
  for (const [formula, ...steps] of cases) assert.deepEqual(stepped(formula), steps, formula);
});

test('what the steps show in short is handed on in full', () => {
  // Handing on the shown text would change these answers: a third cut to fifteen figures, times 3,
  // is not 1, and an empty cell given as 0 would not equal "".
  const last = (formula: string): string => stepped(formula).at(-1)!;
  assert.equal(last('A1/B1*3'), '1');
  assert.equal(last('E5=""'), 'TRUE');
  assert.equal(last('E5&"x"'), '"x"');
  assert.equal(last('ROW(INDEX(D1:D3,2))'), '2');
  // Only the last sum of a formula that comes out next to nothing is 0.
  assert.equal(last('(0.5-0.4+F1)*1'), '-2.77555756156289E-17');
  // Here the sum is the whole formula, so its 0 stands; inside the brackets above it is asked
  // again behind a plus.
  assert.equal(last('0.5-0.4+F1'), '0');
  // An answer that is not needed does not stop the run.
  assert.equal(last('1+IF(A1=1,2,-INFO("x"))'), '3');
  // The brackets belong to the place and not to the piece, so 1+3 is asked without them.
  const asked: string[] = [];
  stepped('(A1+B1)*2', asked);
  assert.deepEqual(asked, ['A1', 'B1', '1+3', '4*2']);
});

test('a long formula ends after its 400th piece, and a very long one does no harm', () => {
  // Each answer is 1, so a piece turns 1+1 into 1 and takes one +1 away: 400 of the 500 go, 100
  // stay, and the unmarked last step makes 401.
  const work = (): PieceAnswer => ({ kind: 'n', v: 1 });
  const answer = stepsOf(`1${'+1'.repeat(500)}`, work);
  assert.ok(answer.ok);
  assert.equal(answer.steps.length, 401);
  assert.equal(answer.value, `1${'+1'.repeat(100)}`);
  assert.equal(valueText({ kind: 'blank' }), '0');
});

/** Of each workbook: so many formulas, spread over its sheets. */
const SAMPLE = 60;

spreadTest('the last step is the cell’s own value, and the words keep to their length', files => {
  let same = 0;
  for (const file of files) {
    const book = openWorkbook(file.read());
    assert.ok(book.ok, file.name);
    const calc = buildCalc(book, calculatorOptions(book));
    const formulas = book.sheets.flatMap(({ index }) => [...(calc.sheetOf(index)?.formulas.values() ?? [])]);
    const every = Math.max(1, Math.floor(formulas.length / SAMPLE));
    for (let at = 0; at < formulas.length; at += every) {
      const formula = formulas[at]!;
      if (formula.t === 'dataTable' || calc.selfCheck(formula) !== null) continue;
      // A formula with a master has the master's text moved by the distance between them: two rows
      // below A2*2 it reads A4*2.
      const { sheet, row, col, master } = formula;
      const text =
        master === null ? formula.text : translateFormula(master.text, row - master.row, col - master.col).text;
      const where = `${file.name} ${sheet}!${formula.ref}: ${text}`;

      const words = inWords(text)!;
      // Where nothing is short enough, it is the shortest way there is.
      assert.ok(words.text.length <= 140 || words.text === inWords(text, { maxLength: 0 })!.text, where);

      const stored = calc.sheetOf(sheet)!.values.at(row, col);
      // A spill that is stopped is no answer of the formula's.
      if (typeof stored === 'object' && stored.kind === 'error' && stored.code === '#SPILL!') continue;
      // Quoted text is taken out before looking for _xl, since a string may hold those letters
      // itself.
      const answer: FormulaSteps = stepsOf(text, piece => calc.workPiece(sheet, row, col, piece));
      assert.ok(answer.ok, `${where}\n${answer.ok || answer.why}`);
      assert.ok(!answer.steps.some(step => /_xl/.test(step.text.replaceAll(/"[^"]*"/g, ''))), where);
      const own = calc.evaluateAt(sheet, row, col);
      assert.ok(own !== null && 'value' in own, where);
      const { value } = own;
      // Both sides go through the same writing, so numbers are compared as shown and an error by
      // its code.
      const kind =
        typeof value === 'number' ? 'n' : typeof value === 'string' ? 's' : typeof value === 'boolean' ? 'b' : 'e';
      const v = typeof value === 'object' && 'code' in value ? value.code : value;
      assert.equal(answer.value, valueText({ kind, v } as PieceAnswer), where);
      same++;
    }
  }
  // Without this the test would pass when every formula had been skipped.
  assert.ok(same > 0);
});
