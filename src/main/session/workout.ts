/** Everything worked out that waits by hand: when a person asks for it, and before a save. */

import { refresh } from './refresh.ts';
import type { ByHand, HandState, SessionState } from './types.ts';

/** Nothing is held from here on. What formulas were last worked out to stays: the next refresh compares with it. */
const letGo = (hand: HandState): void => {
  Object.assign(hand, { held: new Map(), pending: false, history: [] });
};

/**
 * Lets every answer held go, as Excel does before it saves. Answers whether anything waited. Then it goes by the journal,
 * as F9 does: what is put back after a stop has to show the same.
 */
export function letAnswersGo(session: SessionState): boolean {
  const { hand } = session;
  if (!hand) return false;
  const waited = hand.pending || hand.held.size > 0;
  if (waited) session.call('workOutNow');
  else letGo(hand);
  return waited;
}

export type WorkedOut = {
  readonly ok: true;
  readonly worked: boolean;
  readonly byHand: ByHand;
  readonly stylesChanged?: boolean;
  readonly sheetsChanged?: boolean;
};

/** F9. */
export function workOutNow(session: SessionState): WorkedOut {
  const { hand, rail } = session;
  if (!hand) return { ok: true, worked: false, byHand: null };
  letGo(hand);
  const byHand = { waiting: false };
  if (!rail) return { ok: true, worked: true, byHand };
  const { styles, sheets } = refresh(session);
  return { ok: true, worked: true, stylesChanged: styles, sheetsChanged: sheets, byHand };
}

export const workOutMembers = (session: SessionState) => ({ workOutNow: () => workOutNow(session) });
