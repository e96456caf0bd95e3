/**
 * Formulas no cell holds: a colour rule's condition, an entry rule's bounds, the source of a list. Excel reads each as if
 * it stood in the cell it is applied to, its relative references moved from the rule's first cell. Nothing here changes
 * anything: what is laid over the workbook is gone when the answer is given.
 */
import { budgeted, whileTime } from '../formula/budget.ts';
import { cellResult, evaluate } from '../formula/evaluate.ts';
import { parse, walk } from '../formula/parser.ts';
import type { EvalContext, FormulaNode, ParseAnswer, PlainValue, SheetArea, SheetKey } from '../formula/types.ts';
import { isRef } from '../formula/values.ts';
import type { CellPlace } from '../read/types.ts';
import { recalculate } from './recalculate.ts';
import { refusalOf } from './state.ts';
import { memoOf, NOT_TYPED, VOLATILE } from './typed.ts';
import type { CalcRefusal, CalcState, FormulaInput, RulePlace, SheetCell, ValueInput } from './types.ts';

const FIRST_CELL: RulePlace = { row: 1, col: 1, anchor: null };

type Mark = Pick<EvalContext, 'drawing'> & { readonly array?: boolean };

function read(state: CalcState, text: string): ParseAnswer {
  const { said } = memoOf(state, `rule ${text}`);
  said.parsed ??= parse(text);
  return said.parsed;
}

/** Worked out at the cell, as a plain formula where it is not marked as an array formula. */
export function contextAt(
  state: CalcState,
  cell: SheetCell,
  anchor: CellPlace,
  root: FormulaNode,
  { drawing = false, array = false }: Mark,
): EvalContext {
  const { today } = state;
  const { locale, typing } = state.options;
  return {
    model: state.model,
    functions: state.functions,
    root,
    ...cell,
    dr: cell.row - anchor.row,
    dc: cell.col - anchor.col,
    array,
    arrayFormula: array,
    drawing,
    locale,
    typing,
    today,
    date1904: state.book.date1904,
  };
}

/** A colour rule's formula at one cell, for drawing; null when it cannot be read or worked out, or not in time. */
export function evaluateRule(
  state: CalcState,
  sheet: SheetKey,
  row: number,
  col: number,
  text: string,
  anchor: CellPlace,
): PlainValue | null {
  const parsed = read(state, text);
  if (!parsed.ok) return null;
  return whileTime(() =>
    orNull(() => {
      const context = contextAt(state, { sheet, row, col }, anchor, parsed.ast, { drawing: true });
      return budgeted(() => cellResult(evaluate(parsed.ast, context), context));
    }),
  );
}

/** The cells a text names, for a list to pick from, a sparkline or a chart; null when it names none. */
export function cellsNamed(
  state: CalcState,
  sheet: SheetKey,
  text: string,
  { row, col, anchor }: RulePlace = FIRST_CELL,
): readonly SheetArea[] | null {
  const parsed = read(state, text.startsWith('=') ? text.slice(1) : text);
  if (!parsed.ok) return null;
  return orNull(() => {
    const context = contextAt(state, { sheet, row, col }, anchor ?? { row, col }, parsed.ast, { drawing: true });
    const value = evaluate(parsed.ast, context);
    return isRef(value) ? value.areas : null;
  });
}

/** Null for what is refused. */
export function orNull<T>(work: () => T): T | null {
  try {
    return work();
  } catch (error) {
    if (refusalOf(error) === null) throw error;
    return null;
  }
}

/** An entry rule's formula at one cell, with everything typed laid over the workbook and worked out first. */
export function evaluateRuleWith(
  state: CalcState,
  typed: readonly (ValueInput | FormulaInput)[],
  sheet: SheetKey,
  row: number,
  col: number,
  text: string,
  anchor: CellPlace,
): { readonly ok: true; readonly value: PlainValue } | CalcRefusal {
  const parsed = read(state, text);
  if (!parsed.ok) return { ok: false, why: 'its formula could not be read' };
  const problem = functionProblem(state, parsed.ast);
  if (problem !== null) return { ok: false, why: `its formula uses ${problem}` };

  let value: { readonly ok: true; readonly value: PlainValue } | CalcRefusal | null = null;
  const after = (): void => {
    try {
      const context = contextAt(state, { sheet, row, col }, anchor, parsed.ast, {});
      value = { ok: true, value: cellResult(evaluate(parsed.ast, context), context) };
    } catch (error) {
      const refusal = refusalOf(error);
      if (refusal === null) throw error;
      value = { ok: false, why: refusal.whole ? refusal.why : `its formula uses ${refusal.why}` };
    }
  };
  const answer = recalculate(state, typed, [], null, { after });
  if (!answer.ok) return { ...answer, why: answer.why.replace(/^a formula uses /, 'its formula uses ') };
  return value!;
}

function functionProblem(state: CalcState, tree: FormulaNode): string | null {
  let problem: string | null = null;
  walk(tree, node => {
    if (problem !== null || node.t !== 'fn') return;
    if (VOLATILE.has(node.name)) problem = `${node.name}, whose answer changes every time Excel works it out`;
    else if (!state.functions.has(node.name) || NOT_TYPED.has(node.name)) {
      problem = `${node.raw}, which this app does not work out there yet`;
    }
  });
  return problem;
}
