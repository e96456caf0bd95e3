/**
 * Formulas with TODAY in them show the day on which they were last worked out. Any change brings them up to date with the
 * others; this one does nothing else.
 */
import { cellOfKey } from '../../calc/cellkey.ts';
import type { Today } from '../../numbers/types.ts';
import { freshAnswers, recalculation, storedAnswer } from '../recalc.ts';
import { sameValue } from '../samevalue.ts';
import { keep, nextId, put, putBack, readOnlyProblem, refuse } from '../state.ts';
import type { AnswerValue, CellKey, RailResult, RailState } from '../types.ts';

/** Works everything out for a day. No change where every answer is that day's already. */
function workOutFor(rail: RailState, today: Today): RailResult {
  const readOnly = readOnlyProblem(rail);
  if (readOnly) return refuse(readOnly);
  const before = keep(rail);
  const shown = freshAnswers(rail);
  const entry = { id: nextId(rail), kind: 'day', sheet: null, part: null, ref: '', today } as const;
  put(rail, entry);
  const worked = recalculation(rail);
  if (worked.ok && movedOn(rail, shown)) return { ok: true, entry };
  putBack(rail, before);
  return worked.ok ? { ok: true, entry: null } : refuse(`${worked.why}. So every answer stays as it is.`);
}

function movedOn(rail: RailState, shown: ReadonlyMap<CellKey, AnswerValue>): boolean {
  for (const [key, value] of freshAnswers(rail)) {
    const { sheet, row, col } = cellOfKey(key);
    const had = shown.get(key) ?? storedAnswer(rail, sheet, row, col);
    if (!sameValue(value, had)) return true;
  }
  return false;
}

export const dayMembers = (rail: RailState) => ({
  workOutFor: (today: Today) => workOutFor(rail, today),
});
