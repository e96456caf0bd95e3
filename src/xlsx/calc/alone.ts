/**
 * What a formula comes to that reads no cell, and so comes to the same wherever it stands. Other programs write codes into
 * text files as ="00123", one in every line: such formulas need no workbook, and no order in which they are worked out.
 */
import { functionsThat } from '../formula/functions/index.ts';
import { parse, walk } from '../formula/parser.ts';
import { newMemo } from './formulas.ts';
import { isPlain } from './lastrun.ts';
import { readsOf } from './readers.ts';
import { laidOver, laidWith, refusalOf } from './state.ts';
import { computeTyped, typedFormula } from './typed.ts';
import type { AnswerAlone, CalcState } from './types.ts';

/** Nodes that bring no cell with them. */
const OWN: ReadonlySet<string> = new Set('num str bool err missing array op neg pos pct fn'.split(' '));

/** Functions that answer another thing elsewhere, or on another day. */
const ELSEWHERE = functionsThat(({ tells, volatile }) => tells !== undefined || volatile);

/** Null for a formula that has to be typed into its cell to be worked out. */
export function answerAlone(state: CalcState, text: string): AnswerAlone | null {
  const parsed = parse(text);
  if (!parsed.ok) return null;
  let isOwn = true;
  walk(parsed.ast, node => {
    isOwn &&= OWN.has(node.t) && !(node.t === 'fn' && ELSEWHERE.has(node.name));
  });
  if (!isOwn) return null;
  // Nothing is kept of it: there may be a million, each with a text of its own.
  const memo = newMemo();
  memo.said.parsed = parsed;
  const formula = { ...typedFormula(state, NOWHERE, 'A1'), text, memo };
  if (readsOf(state, formula).length > 0) return null;
  try {
    const outcome = laidOver(state, laidWith(), () => computeTyped(state, formula));
    return isPlain(outcome) && !outcome.dynamic ? { tree: parsed.ast, value: outcome.value } : null;
  } catch (error) {
    const refusal = refusalOf(error);
    if (refusal === null) throw error;
    return refusal.whole ? null : { why: `A formula uses ${refusal.why}` };
  }
}

const NOWHERE = { sheet: 0, row: 1, col: 1, formula: '' };
