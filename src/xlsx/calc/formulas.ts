/**
 * A formula's own facts: its tree, read once for all the copies of a shared formula; the functions it calls; and the
 * shapes an array formula comes in.
 */
import { learnText } from '../formula/budget.ts';
import { functionsThat } from '../formula/functions/index.ts';
import { parse, walk } from '../formula/parser.ts';
import type { FormulaNode, ParseAnswer } from '../formula/types.ts';
import { sameArea as isSameArea, severalCells } from '../read/areas.ts';
import type { Area } from '../read/types.ts';
import { cellRef, MAX_COL, MAX_ROW } from '../read/view.ts';
import type { CalcFormula, CalcState, FormulaMemo, TextMemo } from './types.ts';

export const newTextMemo = (): TextMemo => ({
  parsed: null,
  functions: null,
  unworkable: undefined,
  refs: undefined,
  reads: undefined,
  takesBeside: undefined,
});

export function newMemo(said: TextMemo = newTextMemo()): FormulaMemo {
  return {
    said,
    reads: null,
    problem: undefined,
    rule: null,
    walk: 0,
    place: 0,
    fileReadsSpill: false,
  };
}

export function treeOf(formula: CalcFormula): ParseAnswer {
  const { memo, text } = formula.master ?? formula;
  if (memo.said.parsed === null) {
    learnText(text);
    memo.said.parsed = parse(text);
  }
  return memo.said.parsed;
}

const NONE: ReadonlySet<string> = new Set();

/** The functions a formula's own tree calls; those inside the names it uses are not among them. */
export function functionsOf(formula: CalcFormula): ReadonlySet<string> {
  const { said } = (formula.master ?? formula).memo;
  if (said.functions === null) {
    const parsed = treeOf(formula);
    said.functions = parsed.ok ? functionsIn(parsed.ast) : NONE;
  }
  return said.functions;
}

export function functionsIn(tree: FormulaNode): ReadonlySet<string> {
  const found = new Set<string>();
  walk(tree, node => {
    if (node.t === 'fn') found.add(node.name);
  });
  return found.size === 0 ? NONE : found;
}

const SUBTOTALS = [...functionsThat(facts => facts.subtotals)];

export const subtotals = (functions: ReadonlySet<string>): boolean => SUBTOTALS.some(name => functions.has(name));

/** How far a shared copy stands from the cell its text was written for. */
export function offsetOf(formula: CalcFormula): { readonly dr: number; readonly dc: number } {
  const { master } = formula;
  return master === null ? STILL : { dr: formula.row - master.row, dc: formula.col - master.col };
}

const STILL = { dr: 0, dc: 0 };

/** The file keeps the formula as a dynamic array. */
export function isFileDynamic(state: CalcState, formula: CalcFormula): boolean {
  if (formula.t !== 'array' || formula.typed) return false;
  const cm = formula.attrs?.get('cm');
  const { dynamicCm } = state.options;
  return cm !== undefined && dynamicCm !== null && dynamicCm !== undefined && Number(cm) === dynamicCm;
}

/** The block a file's dynamic array spills over as the file has it; null when it fills no more than its own cell. */
export function filedSpill(state: CalcState, formula: CalcFormula): Area | null {
  return isFileDynamic(state, formula) && severalCells(formula.area) ? formula.area : null;
}

/** The block an array formula of the older kind fills; null when it lives in a cell of its own. */
export function olderBlock(formula: CalcFormula): Area | null {
  if (formula.t !== 'array') return null;
  if (formula.typed) return severalCells(formula.cse) ? formula.cse : null;
  return formula.attrs?.has('cm') !== true && severalCells(formula.area) ? formula.area : null;
}

/** "C3" for one cell, "C3:E7" for several; never past the sheet's last row and column. */
export function areaText(area: Area): string {
  const first = cellRef(area.top, area.left);
  if (!severalCells(area)) return first;
  return `${first}:${cellRef(Math.min(area.bottom, MAX_ROW), Math.min(area.right, MAX_COL))}`;
}

export const sameArea = (a: Area | null, b: Area | null): boolean =>
  a === null || b === null ? a === b : isSameArea(a, b);
