/**
 * Formulas with TODAY in them show the day on which they were last worked out. Any change brings them up to date with the
 * others, and the first of a day is one with that day's coming; a person may also ask for nothing else.
 */
import { cellOfKey } from '../../calc/cellkey.ts';
import type { Today } from '../../numbers/types.ts';
import { freshAnswers } from '../fileanswers.ts';
import { todayOf } from '../frame.ts';
import { recalculation, storedAnswer } from '../recalc.ts';
import { sameValue } from '../samevalue.ts';
import {
  copy,
  entryAt,
  listedSince,
  madeWhole,
  nextId,
  put,
  putBack,
  readOnlyProblem,
  refused,
  restore,
} from '../state.ts';
import type { CellKey, RailResult } from '../types/entries.ts';
import type { AnswerValue } from '../types/questions.ts';
import type { RailState } from '../types/state.ts';

/** Works everything out for a day. No change where every answer is that day's already. */
function workOutFor(rail: RailState, today: Today): RailResult {
  const readOnly = readOnlyProblem(rail);
  if (readOnly) return refused(readOnly);
  const before = copy(rail);
  const shown = freshAnswers(rail);
  const entry = { id: nextId(rail), kind: 'day', sheet: null, part: null, ref: '', today } as const;
  put(rail, entry);
  const worked = recalculation(rail);
  if (worked.ok && movedOn(rail, shown)) return { ok: true, entry };
  putBack(rail, before);
  return worked.ok ? { ok: true, entry: null } : refused(`${worked.why}. So every answer stays as it is.`);
}

function movedOn(rail: RailState, shown: ReadonlyMap<CellKey, AnswerValue>): boolean {
  for (const [key, value] of freshAnswers(rail)) {
    const { sheet, row, col } = cellOfKey(key);
    const had = shown.get(key) ?? storedAnswer(rail, sheet, row, col);
    if (!sameValue(value, had)) return true;
  }
  return false;
}

/** Begins a day for the change that follows. False, with the day as it was, where not everything works out on it. */
function beginDay(rail: RailState, today: Today): boolean {
  return madeWhole(rail, () => {
    put(rail, { id: nextId(rail), kind: 'day', sheet: null, part: null, ref: '', today });
    return recalculation(rail);
  }).ok;
}

/** Makes the day begun one with the change made since, or takes it back where there is none. */
function joinDay(rail: RailState): boolean {
  const day = entryAt(rail, 'day', 'dy');
  if (day === null) return false;
  const made = listedSince(rail, day.id).at(-1);
  if (made) put(rail, { ...day, group: made.id });
  else restore(rail, 'dy', day.under ?? null);
  return made !== undefined;
}

export const dayMembers = { dayNow: todayOf, beginDay, joinDay, workOutFor };
