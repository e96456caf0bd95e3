/**
 * A workbook in which nothing but names changed: what a calculator learnt of it holds for every formula that reaches none of
 * those names.
 */
import type { SheetKey } from '../formula/types.ts';
import { functionsOf, newTextMemo } from './formulas.ts';
import { CellGrid } from './grid.ts';
import { fileFormulas, fileReaders, readsOf } from './readers.ts';
import { readAnew, SheetRead, sheetOf } from './scan.ts';
import type { CalcFormula, CalcSheet, CalcState, SheetCell, TextMemo } from './types.ts';

/** Takes over what was learnt before, but for the formulas that reach a changed name. */
export function takeOver(state: CalcState, before: CalcState, reaching: readonly SheetCell[]): void {
  // A what-if table works out everything that its cells lead to.
  if (before.sheets.some(({ index }) => sheetOf(before, index)?.whatIfs.length)) return;
  const bySheet = new Map<SheetKey, Set<CalcFormula>>();
  const reaches = (formula: CalcFormula): void => {
    bySheet.set(formula.sheet, (bySheet.get(formula.sheet) ?? new Set()).add(formula));
  };
  for (const { sheet, row, col } of reaching) {
    const formula = sheetOf(before, sheet)?.formulas.at(row, col);
    if (formula !== undefined) reaches(formula);
  }
  // A name that is new may be a function that formulas called in vain.
  const made = [...state.names.keys()].filter(name => !before.names.has(name)).map(name => name.toUpperCase());
  if (made.length > 0) {
    for (const formula of fileFormulas(before)) if (made.some(name => functionsOf(formula).has(name))) reaches(formula);
  }
  const anew = again();
  for (const [key, sheet] of before.scans) {
    const others = bySheet.get(key);
    state.scans.set(key, sheet === null || others === undefined ? sheet : withFormulas(sheet, others, anew));
  }
  const readers = fileReaders(before);
  const formulas = fileFormulas(state);
  const changed = new Set<number>();
  const had = fileFormulas(before);
  for (let at = 0; at < had.length; at++) if (formulas[at] !== had[at]) changed.add(at);
  state.readers = readers.changed(formulas, changed, formula => readsOf(state, formula));
}

function withFormulas(
  sheet: CalcSheet,
  others: ReadonlySet<CalcFormula>,
  anew: (formula: CalcFormula) => CalcFormula,
): CalcSheet {
  const formulas = new CellGrid<CalcFormula>();
  for (const formula of sheet.formulas.values()) {
    formulas.put(formula.row, formula.col, others.has(formula) ? anew(formula) : formula);
  }
  return new SheetRead(sheet, { formulas: () => formulas, transition: () => sheet.transition });
}

/** Each formula as if it had just been read; those with the same text share what is learnt of that again. */
function again(): (formula: CalcFormula) => CalcFormula {
  const texts = new Map<TextMemo, TextMemo>();
  const known = new Map<CalcFormula, CalcFormula>();
  const anew = (formula: CalcFormula): CalcFormula => {
    const had = known.get(formula);
    if (had !== undefined) return had;
    const { said } = formula.memo;
    const text = texts.get(said) ?? newTextMemo();
    texts.set(said, text);
    const made = readAnew(formula, formula.master && anew(formula.master), text);
    known.set(formula, made);
    return made;
  };
  return anew;
}
