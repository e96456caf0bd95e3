/**
 * A workbook in which nothing but rows and columns moved since it was last worked out: what its typed values came to went
 * along with the cells. Only what can come to something else is worked out again, with all that reads it: formulas that have
 * to be whatever was typed, then or now, and those whose answers were more than values.
 */
import { sheetOf } from './scan.ts';
import { laidWith } from './state.ts';
import type { BaseBefore, CalcFormula, CalcResult, CalcState, RowsOverlay, SheetCell, WorkedBase } from './types.ts';

/** A base as far as it is known before anything is worked out. */
export type KnownBase = Omit<WorkedBase, 'proven'> & {
  /** How many values were typed into it. */
  readonly typed: number;
  /** The formulas to be worked out again. */
  readonly again: ReadonlySet<CalcFormula>;
};

export const nothingKnown = (rows: RowsOverlay | null): KnownBase => {
  return {
    laid: laidWith({ rows, joinsNow: true }),
    results: [],
    of: [],
    reached: new Set(),
    typed: 0,
    again: new Set(),
  };
};

/** Null where answers filled several cells: what surrounds those has a part in them. */
export function movedBase(
  state: CalcState,
  { worked, forced, moves }: BaseBefore,
  rows: RowsOverlay | null,
): KnownBase | null {
  if (worked.laid.outcomes.size > 0 || worked.results.some(({ typed, table }) => typed || table)) return null;
  const { laid } = nothingKnown(rows);
  let typed = 0;
  for (const { index } of state.sheets) {
    laid.values.putMoved(index, worked.laid.values, moves(index));
    laid.gone.putMoved(index, worked.laid.gone, moves(index));
    typed += laid.gone.on(index)?.size ?? 0;
  }
  // No line has the number 0, and no formula stands there.
  const formulaAt = ({ sheet, row, col }: SheetCell): CalcFormula | undefined => {
    const { rows, cols } = moves(sheet);
    return sheetOf(state, sheet)?.formulas.at(rows.line(row), cols.line(col));
  };
  const again = new Set(forced.flatMap(cell => formulaAt(cell) ?? []));
  const results: CalcResult[] = [];
  const of: CalcFormula[] = [];
  for (const result of worked.results) {
    const formula = formulaAt(result);
    if (formula === undefined) continue;
    if (!isValue(result)) again.add(formula);
    const { row, col, ref } = formula;
    results.push(row === result.row && col === result.col ? result : { ...result, row, col, ref });
    of.push(formula);
  }
  const reached = new Set<CalcFormula>();
  for (const formula of worked.reached) {
    const now = formulaAt(formula);
    if (now !== undefined) reached.add(now);
  }
  return { laid, results, of, reached, typed, again };
}

const isValue = ({ rich, ca, block, left }: CalcResult): boolean =>
  rich === undefined && ca === undefined && block === undefined && left === undefined;
