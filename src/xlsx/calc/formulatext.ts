/** What FORMULATEXT answers: the formula of a cell as the formula bar shows it, where this app knows how Excel does. */
import type { SheetKey } from '../formula/types.ts';
import { Unsupported } from '../formula/values.ts';
import { holds } from '../read/areas.ts';
import { arrayKind, questionsOf } from './arrayrule.ts';
import { isFileDynamic, olderBlock, treeOf } from './formulas.ts';
import { sheetOf } from './scan.ts';
import { shownFormula } from './typedformula.ts';
import type { CalcFormula, CalcSheet, CalcState } from './types.ts';

const notWritten = (what: string): never => {
  throw new Unsupported(`FORMULATEXT of ${what}, which this app does not write as Excel does yet`);
};

/** The array formulas of the older kind that fill more than their own cell. */
const olderOf = new WeakMap<CalcSheet, readonly CalcFormula[]>();

function inOlderBlock(state: CalcState, sheet: SheetKey, row: number, col: number): boolean {
  const scanned = sheetOf(state, sheet);
  if (scanned === null) return false;
  let older = olderOf.get(scanned);
  if (older === undefined) {
    older = scanned.formulas.values().filter(formula => olderBlock(formula) !== null);
    olderOf.set(scanned, older);
  }
  const covers = (formula: CalcFormula): boolean => holds(olderBlock(formula)!, row, col);
  return older.some(covers) || state.laid.typed.some(one => one.sheet === sheet && olderBlock(one) && covers(one));
}

/** `formula` is what stands in the cell; null is answered for a cell without one. */
export function formulaText(
  state: CalcState,
  formula: CalcFormula | null,
  sheet: SheetKey,
  row: number,
  col: number,
): string | null {
  if (formula === null)
    return inOlderBlock(state, sheet, row, col) ? notWritten('an array formula over a block') : null;
  if (formula.t === 'dataTable') notWritten('a what-if data table');
  if (formula.t === 'array' && !isFileDynamic(state, formula)) notWritten('an array formula over a block');
  const { master } = formula;
  const text =
    // One filled down has a text of its own, though another is read for it.
    master === null || formula.text !== ''
      ? formula.text
      : (state.options.translate?.(master.text, row - master.row, col - master.col).text ??
        notWritten('a copied formula'));
  if (/\[#this row\]/i.test(text)) notWritten('a formula that reads its own row of a table');
  // The sheet may have another name by now than the one that formulas typed here know it by.
  if (formula.typed && text.includes('!')) notWritten('a formula typed here that names a sheet');
  const parsed = treeOf(formula);
  if (!parsed.ok) notWritten('a formula that cannot be read');
  else if (formula.t !== 'array' && !formula.typed && arrayKind(parsed.ast, questionsOf(state, sheet)) !== null) {
    notWritten('a formula that takes one value of many (an @)');
  }
  return shownFormula(text);
}
