/**
 * The first change of a day brings that day with it, for a workbook that stays open past midnight: formulas with TODAY in
 * them follow, dates typed without a year take it, and one Undo takes both back.
 */
import type { Today } from '../../xlsx/numbers/types.ts';
import { today } from './clock.ts';
import { refresh } from './refresh.ts';
import { railOf } from './steps.ts';
import type { Made, Refusal, SessionState } from './types.ts';

const isSame = (a: Today, b: Today): boolean => a.y === b.y && a.m === b.m && a.d === b.d;

/** The day that the workbook's formulas count by. */
export const dayOf = ({ rail, railAhead, today: day }: SessionState): Today => (rail ?? railAhead)?.dayNow() ?? day;

export function onItsDay<Answer extends Made | Refusal>(session: SessionState, change: () => Answer): Answer {
  const now = session.givenDay ?? today();
  if (session.readOnly || isSame(now, dayOf(session))) return change();
  session.newDay = now;
  session.today = now;
  session.prep.today = now;
  const rail = railOf(session);
  const begun = rail.beginDay(now);
  const answer = change();
  // Where nothing was changed the day does not come either.
  if (begun && !rail.joinDay() && answer.ok) refresh(session);
  return answer;
}
