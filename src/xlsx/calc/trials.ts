/**
 * Figures tried out: what formulas would come to were some cells to hold others. The workbook around them is worked out
 * already, so a trial costs only the formulas that lie between those cells and the formulas asked about.
 */
import type { PlainValue } from '../formula/types.ts';
import type { Area } from '../read/types.ts';
import { compute, provenOf, selfCheck } from './check.ts';
import { filedSpill, olderBlock } from './formulas.ts';
import { isPlain } from './lastrun.ts';
import { formulaAt } from './model.ts';
import { audiencesOf, readersIn, readersOf } from './readers.ts';
import { FILE_ALONE, laidOver, laidWith, placeOf, refusalOf, WholeRefusal } from './state.ts';
import { computeTyped } from './typed.ts';
import type { CalcFormula, CalcState, Path, SheetCell, Trial, ValueInput } from './types.ts';
import { Walk } from './walk.ts';

/** What lies between the cells that are given figures and the formulas that are read. */
export function pathBetween(state: CalcState, from: readonly SheetCell[], to: readonly SheetCell[]): Path {
  const walk = new Walk();
  const given = ({ sheet, row, col }: SheetCell): boolean =>
    from.some(cell => cell.sheet === sheet && cell.row === row && cell.col === col);
  const meet = (readers: readonly CalcFormula[], by: number): void => {
    for (const reader of readers) {
      if (given(reader)) continue;
      const known = walk.placeOf(reader);
      const place = known === -1 ? walk.take(reader) : known;
      if (by !== -1) walk.edge(by, place);
    }
  };
  for (const { sheet, row, col } of from) meet(readersOf(state, sheet, row, col), -1);
  const audiences = audiencesOf(state);
  for (let place = 0; place < walk.formulas.length; place++) {
    const formula = walk.formulas[place]!;
    const { sheet, row, col } = formula;
    const block = blockOf(state, formula);
    if (block === null) {
      meet(readersOf(state, sheet, row, col, audiences.next()), place);
      for (const audience of audiences.now) walk.tells(place, audience);
    } else meet(readersIn(state, sheet, block), place);
  }

  const asked = new Set<number>();
  for (const { sheet, row, col } of to) {
    const formula = formulaAt(state, sheet, row, col);
    const place = formula === null ? -1 : walk.placeOf(formula);
    if (place !== -1) asked.add(place);
  }
  const order = walk.ordered();
  const wanted = walk.leadingTo(asked, order);
  const path = Array.from(
    order.filter(place => wanted.has(place)),
    place => walk.formulas[place]!,
  );
  if (path.length < wanted.size || from.some(cell => isWide(state, formulaAt(state, cell.sheet, cell.row, cell.col)))) {
    return null;
  }
  return path.some(formula => isWide(state, formula)) ? null : path;
}

/** The cells that a formula fills, where they are or may be several. */
const blockOf = (state: CalcState, formula: CalcFormula): Area | null =>
  formula.t === 'dataTable'
    ? formula.area
    : (state.spills.get(formula.memo) ?? filedSpill(state, formula) ?? olderBlock(formula));

const isWide = (state: CalcState, formula: CalcFormula | null): boolean =>
  formula !== null && (formula.t === 'dataTable' || formula.t === 'array' || blockOf(state, formula) !== null);

/** Refuses a path with a formula of the file on it that does not come to what the file stores for it. */
export function checkPath(state: CalcState, path: readonly CalcFormula[], proven: ReadonlySet<CalcFormula>): void {
  for (const formula of path) {
    const problem = formula.typed || proven.has(formula) ? null : selfCheck(state, formula);
    if (problem !== null) throw new WholeRefusal(`${placeOf(state, formula)} ${problem}`);
  }
}

/** Room to try figures in: over the file alone nothing may be written. */
export const withRoom = <T>(state: CalcState, work: () => T): T =>
  state.laid === FILE_ALONE ? laidOver(state, laidWith(), work) : work();

/**
 * What cells come to with those values held. Null when an answer came out that is more than a value in its own cell: then
 * the path does not say all that has to be worked out.
 */
export function tried(
  state: CalcState,
  path: readonly CalcFormula[],
  held: readonly ValueInput[],
  read: readonly SheetCell[],
): readonly PlainValue[] | null {
  const { values } = state.laid;
  values.remember();
  try {
    for (const { sheet, row, col, value } of held) values.set(sheet, row, col, value);
    for (const formula of path) {
      const outcome = formula.typed ? computeTyped(state, formula) : compute(state, formula);
      if (!isPlain(outcome)) return null;
      values.set(formula.sheet, formula.row, formula.col, outcome.value);
    }
    return read.map(({ sheet, row, col }) => state.model.cell(sheet, row, col));
  } finally {
    values.putBack();
  }
}

/**
 * What the formula at a cell would come to were another to hold a value, over everything that lies over the file now. A
 * trial answers null, and so does this, where that takes a whole working out.
 */
export function trialOf(state: CalcState, cell: SheetCell, at: SheetCell, proven: readonly SheetCell[]): Trial | null {
  const path = pathBetween(state, [cell], [at]);
  if (path === null) return null;
  let held = false;
  return value =>
    withRoom(state, () => {
      try {
        if (!held) checkPath(state, path, provenOf(state, proven));
        held = true;
        const answer = tried(state, path, [{ ...cell, value }], [at]);
        return answer && { ok: true, value: answer[0]! };
      } catch (error) {
        const refusal = refusalOf(error);
        if (refusal === null) throw error;
        return { ok: false, why: refusal.whole ? refusal.why : `a formula uses ${refusal.why}` };
      }
    });
}
