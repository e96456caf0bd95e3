/** A workbook whose answers were worked out as it opened: how many of them, and a few of the figures they read typed over. */

import type { Session } from '../../src/main/session/index.ts';
import { railOf } from '../../src/main/session/steps.ts';
import { calculator } from '../../src/xlsx/rail/frame.ts';
import { type Place, spread } from './places.ts';
import type { AnswersReport } from './types.ts';

const TRIED = 20;

/** Of a formula over a whole list, as many figures are known from its first rows. */
const ROWS = 2_000;

export function answersOf(session: Session): AnswersReport {
  const calc = calculator(railOf(session).state);
  const read = new Map<string, Place>();
  let formulas = 0;
  for (const { index } of session.book.sheets) {
    for (const formula of calc.sheetOf(index)?.formulas.values() ?? []) {
      formulas++;
      for (const area of calc.readsOf(formula)) {
        const on = calc.sheetOf(area.sheet);
        const first = { ...area, bottom: Math.min(area.bottom, area.top + ROWS) };
        on?.values.each(first, (row, col, value) => {
          if (typeof value !== 'number' || on.formulas.at(row, col) !== undefined) return;
          read.set(`${area.sheet}:${row}:${col}`, { sheet: Number(area.sheet), row, col });
        });
      }
    }
  }
  const tried = [...spread([...read.values()], TRIED)];
  const taken = tried.filter(({ sheet, row, col }) => {
    const answer = session.type(sheet, { row: row, col: col }, '7');
    if (answer.ok) session.undoAll();
    return answer.ok;
  });
  return { formulas, left: session.answered?.left.length ?? 0, tried: tried.length, taken: taken.length };
}
