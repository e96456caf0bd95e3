/** Tables of formulas and what they come to: how a worksheet function is tested over a few cells. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cellResult } from '../src/xlsx/formula/evaluate.ts';
import { FUNCTIONS } from '../src/xlsx/formula/functions/index.ts';
import { areaAt } from '../src/xlsx/formula/references.ts';
import type { CalcModel, EvalContext, FormulaValue } from '../src/xlsx/formula/types.ts';
import { type Cells, contextOf, modelOf, type Surroundings, workOut } from './cells.ts';

/** An error is its code, a list its rows, a refusal "refused: " and its reason, an empty value null. */
export type Shown = number | string | boolean | null | readonly (readonly Shown[])[];

export type Setting = Surroundings & {
  /** The formula's own cell; A1 unless given. */
  readonly at?: string;
  /** Worked out as an array formula. */
  readonly array?: boolean;
  /** What else of the context the cases are about. */
  readonly context?: Partial<EvalContext>;
};

/** How a formula is refused whose answer in Excel is not known. */
export const unasked = (what: string): string => `refused: ${what}, which Excel was not asked about`;

/** What a formula (without "=") comes to over a few cells, or over a model made before. */
export function answerOf(text: string, cells: Cells | CalcModel = {}, setting: Setting = {}): Shown {
  const model = 'sheetIndex' in cells ? (cells as CalcModel) : modelOf(cells as Cells, setting);
  const place = areaAt(setting.at ?? 'A1')!;
  const array = setting.array ?? false;
  const context = contextOf(model, FUNCTIONS, {
    row: place.top,
    col: place.left,
    array,
    arrayFormula: array,
    ...setting.context,
  });
  try {
    const value = workOut(text, context);
    return shown(typeof value === 'object' && value.kind === 'ref' ? cellResult(value, context) : value);
  } catch (thrown) {
    if (thrown instanceof Error && 'unsupported' in thrown) return `refused: ${thrown.message}`;
    throw thrown;
  }
}

function shown(value: FormulaValue): Shown {
  if (typeof value !== 'object') return value;
  if (value.kind === 'error') return value.code;
  if (value.kind === 'array') return value.rows.map(row => row.map(shown));
  return value.kind === 'blank' || value.kind === 'missing' ? null : value.kind;
}

/** One test: every formula of the table comes to its answer, to the last bit. */
export function formulas(
  name: string,
  cells: Cells,
  cases: readonly (readonly [string, Shown])[],
  setting: Setting = {},
): void {
  test(name, () => {
    const answers = cases.map(([text]) => [text, answerOf(text, cells, setting)]);
    assert.deepEqual(answers, cases);
  });
}
