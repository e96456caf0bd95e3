/**
 * The file's formulas with TODAY in them. Excel works them out at every calculation: a change made a month after the file
 * was saved would else leave answers of two days beside each other.
 */
import { affected, namesReached, selfCheck } from './check.ts';
import { fileFormulas } from './readers.ts';
import type { CalcFormula, CalcState, SheetCell } from './types.ts';

const ASKS_DAY = /\bTODAY\(/i;

/** More of them whose readers cannot all be worked out are not looked through one by one. */
const FEW = 200;

/** Formulas that ask for the day and can be worked out with all that reads them; the others stay as the file has them. */
function outdated(state: CalcState): readonly CalcFormula[] {
  const names = [...state.names].flatMap(([name, all]) => (all.some(({ text }) => ASKS_DAY.test(text)) ? [name] : []));
  const asks = (formula: CalcFormula): boolean => {
    if (ASKS_DAY.test((formula.master ?? formula).text)) return true;
    const reached = names.length > 0 ? namesReached(state, formula) : null;
    return reached !== null && names.some(name => reached.has(name));
  };
  const found = fileFormulas(state).filter(formula => asks(formula) && selfCheck(state, formula) === null);
  if (found.length === 0 || affected(state, found).ok) return found;
  return found.length > FEW ? [] : found.filter(formula => affected(state, [formula]).ok);
}

/** The outdated cells with others that have to be worked out: the very same list again for the same others. */
export function withOutdated(state: CalcState, forced: readonly SheetCell[]): readonly SheetCell[] {
  state.outdated ??= outdated(state);
  if (state.outdated.length === 0) return forced;
  if (state.due?.forced !== forced) state.due = { forced, cells: [...forced, ...state.outdated] };
  return state.due.cells;
}
