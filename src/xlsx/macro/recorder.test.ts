/*
 * Tests the recorder by the text it writes, by the reasons it gives for steps left out, and by
 * what a recorded macro does when run. Steps go in through `add`, which answers null when a step
 * is taken and a sentence otherwise, and `code` gives the macro with CRLF between its lines. The
 * last test hands that code to runMacro, so it depends on the interpreter and the test host as
 * well.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { macroHost } from '../../../test/macrohost.ts';
import { colourNumber, recording } from './recorder.ts';
import { runMacro } from './run.ts';
import type { RecordStep } from './types.ts';

/**
 * Takes one capital letter and a row: "D1" gives column 68 - 64 = 4 and row 1. Another shape, such
 * as "AA1", makes the destructuring throw. `more` is spread last, so it can overrule
 * `sameInAmerica`.
 */
const typed = (ref: string, text: string, more: object = {}): RecordStep => {
  const [, letter, row] = /^([A-Z])(\d+)$/.exec(ref)!;
  return { kind: 'type', ref, row: Number(row), col: letter!.charCodeAt(0) - 64, text, sameInAmerica: true, ...more };
};
const format = (ref: string, attr: string, to: unknown, code?: string): RecordStep => ({
  kind: 'format',
  ref,
  attr,
  to,
  ...(code && { code }),
});

test('what is done is written as Excel’s recorder writes it', () => {
  const made = recording('Macro1');
  const steps = [typed('D1', 'hello'), format('A1:B2', 'bold', true)];
  // `add` is passed bare, so it has to work without `this`.
  assert.deepEqual(steps.map(made.add), [null, null]);
  assert.deepEqual(made.code().split('\r\n'), [
    'Sub Macro1()',
    "'",
    "' Macro1 Macro",
    "'",
    '',
    "'",
    '    Range("D1").Select',
    '    ActiveCell.FormulaR1C1 = "hello"',
    '    Range("A1:B2").Select',
    '    Selection.Font.Bold = True',
    'End Sub',
  ]);

  const cases: readonly [step: RecordStep, lines: string][] = [
    [typed('D3', '=D2'), 'ActiveCell.FormulaR1C1 = "=R[-1]C"'],
    [typed('D3', 'say "a"\nb'), 'ActiveCell.FormulaR1C1 = "say ""a""" & Chr(10) & "b"'],
    [typed('D3', '12'), 'ActiveCell.FormulaR1C1 = "12"'],
    [typed('D3', ''), 'Selection.ClearContents'],
    [{ kind: 'clear', ref: 'D3' }, 'Selection.ClearContents'],
    [format('D3', 'italic', false), 'Selection.Font.Italic = False'],
    [format('D3', 'color', '0000FF'), 'With Selection.Font|.Color = 16711680|.TintAndShade = 0|End With'],
    [
      format('D3', 'fill', 'FF0000'),
      'With Selection.Interior|.Pattern = xlSolid|.PatternColorIndex = xlAutomatic|.Color = 255|.TintAndShade = 0|.PatternTintAndShade = 0|End With',
    ],
    [
      format('D3', 'fill', 'none'),
      'With Selection.Interior|.Pattern = xlNone|.TintAndShade = 0|.PatternTintAndShade = 0|End With',
    ],
    [format('D3', 'numFmt', 4, '#,##0.00'), 'Selection.NumberFormat = "#,##0.00"'],
    [format('D3', 'hAlign', 'center'), 'Selection.HorizontalAlignment = xlCenter'],
    [{ kind: 'width', from: 2, to: 4, chars: 8.43 }, 'Columns("B:D").ColumnWidth = 8.43'],
  ];
  for (const [step, lines] of cases) {
    const one = recording('M');
    assert.equal(one.add(step), null);
    // The first six lines, the heading and its comments, and the closing `End Sub` are cut off, so
    // only what the step wrote is compared.
    const body = one
      .code()
      .split('\r\n')
      .slice(6, -1)
      .map(line => line.trim());
    // A width names its columns itself and selects nothing; the other cases all act on D3 and
    // select it first.
    assert.equal(body.join('|'), `${step.kind === 'width' ? '' : 'Range("D3").Select|'}${lines}`);
  }
  // Red is the lowest byte and blue the highest: 0000FF is 255 * 65536 = 16711680, and FFFF00 is
  // 255 + 255 * 256 = 65535.
  assert.deepEqual(['FF0000', '0000FF', 'FFFF00'].map(colourNumber), [255, 16711680, 65535]);
});

test('a step that Excel would not run back the same is left out', () => {
  const cases: readonly [step: RecordStep, why: RegExp][] = [
    [typed('D3', '=SUM(A:A)'), /^the formula =SUM\(A:A\) names cells in a way/],
    [typed('D3', '1/2/2020', { sameInAmerica: false }), /^1\/2\/2020 reads differently to an American Excel/],
    [typed('D3', '5 €'), /a letter this workbook's macros cannot hold/],
    [typed('D3', 'a'.repeat(2000)), /^a text this long/],
    [format('D3', 'border', 'thin'), /^that change of look is not recorded yet$/],
    [format('D3', 'hAlign', 'justify'), /^that change of look/],
    [{ kind: 'sort' } as unknown as RecordStep, /^that is not recorded yet$/],
  ];
  const made = recording('M', 1252);
  // A step taken by mistake answers null, which becomes an empty text that none of the patterns
  // match. One recorder gets all the steps, so the count of 0 below covers them together.
  for (const [step, why] of cases) assert.match(made.add(step) ?? '', why);
  assert.equal(made.steps, 0);
});

test('a recorded macro does the same when it runs', () => {
  const made = recording('Macro1');
  const steps = [
    typed('B2', '5'),
    typed('B3', '=B2*2'),
    typed('B4', 'two\nlines'),
    format('B2:B3', 'fill', 'FFFF00'),
    format('B2', 'color', 'FF0000'),
    format('B4', 'fill', 'none'),
    format('B4', 'numFmtCode', '0.00', '0.00'),
    { kind: 'width', from: 2, to: 3, chars: 20 } as const,
    { kind: 'clear', ref: 'A1' } as const,
  ];
  for (const step of steps) assert.equal(made.add(step), null);
  // Its cells are not filled yet where it says what their fill is.
  const host = macroHost({ Sheet1: { A1: 1 } }, { otherwise: ['fillPattern', 'patternColor', 'fillTint', 'fontTint'] });
  // The selection starts at row 9, column 9, away from the cells of the steps, so the macro has to
  // select its own places.
  const start = { sheet: 0, area: { top: 9, left: 9, bottom: 9, right: 9 }, active: { row: 9, col: 9 } };
  const modules = [{ name: 'Module1', kind: 'standard' as const, code: made.code() }];
  const run = runMacro(modules, { module: 'Module1', name: 'Macro1' }, host, start);
  // Compares the reason with null, so that a failed run shows its sentence.
  assert.equal(run.ok ? null : run.why, null);
  // The typed "5" arrives as a number and the formula is back in letters and numbers. A1, filled
  // at the start, is gone because the last step clears it.
  assert.deepEqual(Object.fromEntries(host.cells), {
    'Sheet1!B2': 5,
    'Sheet1!B3': '=B2*2',
    'Sheet1!B4': 'two\nlines',
  });
  assert.deepEqual(host.asked, [
    'Sheet1!B2:B3 fill FFFF00',
    'Sheet1!B2 color FF0000',
    'Sheet1!B4 fill none',
    'Sheet1!B4 numFmtCode 0.00',
    'Sheet1!B1:C1 width 20',
    'Sheet1!A1 clear',
  ]);
});
