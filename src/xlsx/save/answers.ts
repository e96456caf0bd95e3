/**
 * The answers that were worked out as the file opened, read back before the first save that takes them along. A save is
 * held to the workbook that was open, and that has them already: one written wrongly there would pass.
 */
import { withoutAsking } from '../calc/calcmode.ts';
import type { WorkedCell } from '../calc/types.ts';
import { fromCalc } from '../rail/words.ts';
import { partText } from '../read/parts.ts';
import { scanSheet } from '../read/sheet.ts';
import type { ChangedPart, OpenedBook, RowEntry } from '../read/types.ts';
import { cellMap, recalcFormula, resultOf, sameCell } from './cells.ts';
import { skeletonOf } from './skeleton.ts';
import { cellRef } from './text.ts';
import type { CellReading } from './types.ts';

/** What is wrong with the parts; without their answers they have to say what the file's do. */
export function answersProblems(
  { pkg, workbookPart, sheets }: OpenedBook,
  parts: ReadonlyMap<string, ChangedPart>,
  answers: readonly WorkedCell[],
): readonly string[] {
  const problems: string[] = [];
  const bySheet = new Map<string, Map<string, WorkedCell>>();
  for (const answer of answers) {
    // `sheet` is the sheet's index as text, and the parts are keyed by entry name, so the answers
    // are regrouped by part and then by cell.
    const part = sheets[Number(answer.sheet)]?.part ?? '';
    const known = bySheet.get(part) ?? new Map<string, WorkedCell>();
    bySheet.set(part, known.set(cellRef(answer.row, answer.col), answer));
  }
  for (const [part, made] of parts) {
    const [was, now] = [partText(pkg, part), made.text()];
    const wanted = bySheet.get(part);
    if (part === workbookPart) {
      // Both texts go through the same function, so what it takes out may differ and nothing else
      // may.
      if (withoutAsking(was) !== withoutAsking(now))
        problems.push(`${part} says more than that it is to be worked out`);
    } else if (wanted === undefined) problems.push(`${part} has answers that nobody worked out`);
    else problems.push(...sheetProblems(part, was, now, wanted));
  }
  return problems;
}

function sheetProblems(part: string, was: string, now: string, wanted: ReadonlyMap<string, WorkedCell>): string[] {
  const [before, after] = [scanSheet(was), scanSheet(now)];
  // A difference outside the cells' answers ends the check with one problem; the cells are
  // compared one by one just where the rest agrees.
  if (skeletonOf(was, {}, before).text !== skeletonOf(now, {}, after).text) {
    return [`${part} changed in more than its answers`];
  }
  // Rows are taken out as the new text brings them, so those left at the end are rows that it
  // lost.
  const rows = new Map(before.rows.map(row => [row.r, row]));
  const problems: string[] = [];
  // Counts the answers whose cells were come upon. With three wanted and two met, one stands in no
  // row, which no comparison of cells would show.
  let read = 0;
  for (const row of after.rows) {
    const old = rows.get(row.r);
    rows.delete(row.r);
    const [cells, others] = [cellsIn(now, row), old === undefined ? NONE : cellsIn(was, old)];
    // The cells of both texts are gone through, so one that has disappeared is looked at as well.
    for (const ref of new Set([...others.keys(), ...cells.keys()])) {
      const answer = wanted.get(ref);
      if (answer !== undefined) read++;
      if (!isRight(others.get(ref), cells.get(ref), answer))
        problems.push(`${ref} of ${part} does not hold its answer`);
    }
  }
  if (rows.size > 0 || read !== wanted.size) problems.push(`${part} does not hold every answer`);
  return problems;
}

const NONE: ReadonlyMap<string, CellReading> = new Map();

const cellsIn = (text: string, row: RowEntry): ReadonlyMap<string, CellReading> => cellMap(text, vm => vm, [row]).cells;

/**
 * A cell without an answer has to be as it was. One with an answer must hold that value, and its
 * format must stay if the cell was there before.
 */
function isRight(was: CellReading | undefined, now: CellReading | undefined, answer: WorkedCell | undefined): boolean {
  if (answer === undefined) return sameCell(was, now);
  const value = fromCalc(answer.value, answer.block === undefined ? {} : { block: answer.block });
  if (now === undefined || !resultOf(value)(now)) return false;
  // A cell that is new can only be one that an answer filled, and it carries no formula of its
  // own.
  if (was === undefined) return answer.filled && now.f === null;
  // The value alone is not enough: with A1*3 turned into A1*4 the cell still holds 6, and it is
  // the comparison of formulas that refuses it.
  return was.s === now.s && (answer.filled || recalcFormula(was, now, new Map(), value));
}
