/**
 * Every formula of a workbook worked out from its typed cells alone, held to nothing: what Excel does as it opens a file
 * whose answers are not its own.
 */
import { budgeted, stepsWithReading } from '../formula/budget.ts';
import type { PlainValue, SheetKey } from '../formula/types.ts';
import { Unsupported } from '../formula/unsupported.ts';
import { BLANK, isError } from '../formula/values.ts';
import { ERROR_TYPE } from '../read/rich.ts';
import type { Area } from '../read/types.ts';
import { compute, structuralProblem } from './check.ts';
import { filedSpill, sameArea } from './formulas.ts';
import { eachCell } from './grid.ts';
import { formulaAt } from './model.ts';
import { filledBy, Pull } from './pull.ts';
import { fileFormulas } from './readers.ts';
import { sheetOf } from './scan.ts';
import { laidOver, laidWith } from './state.ts';
import { isNone, sameAnswer } from './stored.ts';
import type { CalcFormula, CalcState, LeftCell, SheetCell, StoredValue, WorkedAll, WorkedCell } from './types.ts';

/** Steps taken between two looks up: about ten milliseconds. */
const SLICE = 60_000;

/** What one workbook may take: about a minute. */
const MOST_STEPS = 400_000_000;

/** Spills that fill other cells than was known move what reads those: so often at most all is worked out again. */
const ROUNDS = 4;

/** Works on in short slices, and says how far it is, from 0 to 1. */
export function* workAll(state: CalcState): Generator<number, WorkedAll, void> {
  const spills = new Map<CalcFormula, Area>();
  for (let round = 1; ; round++) {
    const known = spills.size;
    const worked = yield* workRound(state, spills);
    if (spills.size === known || round === ROUNDS) return worked;
  }
}

/** `spills` are the blocks of dynamic arrays of which the file does not tell; those found are added. */
function* workRound(state: CalcState, spills: Map<CalcFormula, Area>): Generator<number, WorkedAll, void> {
  const formulas = fileFormulas(state);
  const answers: WorkedCell[] = [];
  const left: LeftCell[] = [];
  const laid = laidWith();
  const began = stepsWithReading();

  const put = (sheet: SheetKey, row: number, col: number, value: PlainValue, filled = false, block?: string): void => {
    const was = sheetOf(state, sheet)?.values.at(row, col) ?? BLANK;
    const same = sameAnswer(value, was);
    // A missing answer reads as FALSE or #N/A where the cell says that it holds one of the kind.
    if (same && block === undefined && typeof value !== 'boolean' && typeof value !== 'object') return;
    if (!same) laid.values.set(sheet, row, col, value);
    answers.push(
      block === undefined ? { sheet, row, col, value, was, filled } : { sheet, row, col, value, was, filled, block },
    );
  };
  const work = (formula: CalcFormula): void => {
    if (stepsWithReading() - began > MOST_STEPS) throw new Unsupported('more time than this app gives to one workbook');
    const { sheet, row, col } = formula;
    if (formula.t === 'dataTable') {
      workTable(formula);
      return;
    }
    const outcome = compute(state, formula);
    const { value, spill, rich } = outcome;
    if (rich !== null) throw new Unsupported(`${rich.err}, which Excel keeps in a way that is not written here`);
    const filed = formula.t === 'array' ? filedSpill(state, formula) : null;
    if (filed !== null && !sameArea(filed, spill?.area ?? null)) {
      throw new Unsupported('a spill over other cells than the file says');
    }
    if (formula.t === 'array') laid.outcomes.set(formula, outcome);
    if (spill === null) {
      put(sheet, row, col, value);
      return;
    }
    if (!spill.block && filed === null) spills.set(formula, spill.area);
    put(sheet, row, col, value, false, spill.block || filed !== null ? undefined : spill.ref);
    let at = 0;
    eachCell(spill.area, (r, c) => {
      const filling = spill.values[at++]!;
      if (r !== row || c !== col) put(sheet, r, c, filling, true);
    });
  };
  const workTable = (table: CalcFormula): void => {
    // It takes no more time than one formula may.
    const found = budgeted(() => state.whatIf.anew(state, table));
    if (found === null) throw new Unsupported('arrays in a what-if table');
    if (found.some(({ value }) => typeof value === 'string' || (isError(value) && ERROR_TYPE.has(value.code)))) {
      throw new Unsupported('words in a what-if table');
    }
    for (const { row, col, value } of found) put(table.sheet, row, col, value, row !== table.row || col !== table.col);
  };
  const pull = new Pull(state, formulas, {
    fills: formula => spills.get(formula) ?? filledBy(formula),
    problem: formula => structuralProblem(state, formula),
    work,
    refuse: (formula, why) => {
      const leave = (row: number, col: number): void => void left.push({ sheet: formula.sheet, row, col, why });
      leave(formula.row, formula.col);
      pull.eachFilled(formula, leave);
    },
  });
  for (let done = false; !done; ) {
    const until = stepsWithReading() + SLICE;
    done = laidOver(state, laid, () => pull.goOn(() => stepsWithReading() > until));
    yield pull.done;
  }
  // Many programs write 0 for every answer that they leave to others: of what cannot be worked out that is none either.
  const stored = ({ sheet, row, col }: SheetCell): StoredValue => sheetOf(state, sheet)?.values.at(row, col) ?? BLANK;
  const isZero = (cell: SheetCell): boolean => stored(cell) === 0;
  if (left.some(isZero) && formulas.every(formula => isZero(formula) || isNone(stored(formula)))) {
    // A table's first cell, which alone has the formula, shows what those beside it do.
    const own = left.filter(cell => {
      const formula = formulaAt(state, cell.sheet, cell.row, cell.col);
      return isZero(cell) && formula !== null && formula.t !== 'dataTable';
    });
    for (const { sheet, row, col } of own) answers.push({ sheet, row, col, value: BLANK, was: 0, filled: false });
  }
  return { count: formulas.length, answers, left };
}
