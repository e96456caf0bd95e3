/** What a formula answers, told from its tree alone: the items of a list can be taken from cells, and from nothing else. */
import { EXCEL_NAMES } from '../formula/excelnames.ts';
import { FACTS } from '../formula/functions/index.ts';
import type { FnNode, FormulaNode, NameNode, SheetKey } from '../formula/types.ts';
import { arrayKind, questionsOf } from './arrayrule.ts';
import { treeOf } from './formulas.ts';
import type { AnswerKind, CalcFormula, CalcState } from './types.ts';

export function answerKind(state: CalcState, sheet: SheetKey, tree: FormulaNode): AnswerKind {
  const questions = questionsOf(state, sheet);
  if (answersCells(tree, questions.nameAst)) return 'cells';
  return arrayKind(tree, questions) === null ? 'value' : 'spill';
}

/** Whether a formula of the file takes of a block or a table what stands in its own row or column. */
export function takesBeside(state: CalcState, formula: CalcFormula): boolean {
  const { text, memo } = formula.master ?? formula;
  if (/#this row/i.test(text)) return true;
  if (formula.t !== 'normal' && formula.t !== 'shared') return false;
  const { said } = memo;
  if (said.takesBeside === undefined) {
    const parsed = treeOf(formula);
    // Excel would keep it as an array today: from before that it takes one value of many.
    said.takesBeside = parsed.ok && arrayKind(parsed.ast, questionsOf(state, formula.sheet)) !== null;
  }
  return said.takesBeside;
}

type NamedTree = ((node: NameNode) => FormulaNode | null) | undefined;

/** Whether it may answer cells. A name that stands for another name is believed. */
function answersCells(node: FormulaNode, named: NamedTree): boolean {
  switch (node.t) {
    case 'ref':
    case 'struct':
    case 'range':
    case 'isect':
    case 'union':
    case 'param':
    case 'call':
      return true;
    case 'name': {
      const tree = named?.(node) ?? null;
      return tree === null || answersCells(tree, undefined);
    }
    case 'pos':
      return answersCells(node.a, named);
    case 'fn':
      return callAnswersCells(node, named);
    default:
      return false;
  }
}

function callAnswersCells({ name, args }: FnNode, named: NamedTree): boolean {
  const facts = FACTS.get(name);
  // A LAMBDA of the workbook's may answer anything.
  if (facts === undefined) return !EXCEL_NAMES.has(name);
  const { cells } = facts;
  if (typeof cells !== 'function') return cells === true;
  return args.some((argument, at) => cells(at + 1, args.length) && answersCells(argument, named));
}
