/**
 * What is said of a workbook whose answers were worked out as it opened: of formulas that cannot be, of answers that are
 * still on their way, and by hand of those that wait.
 */

import { counted } from '../../xlsx/numbers/drawnumber.ts';
import { cellKey } from '../../xlsx/rail/kinds.ts';
import type { CellKey } from '../../xlsx/rail/types/entries.ts';
import type { CellPlace } from '../../xlsx/read/types.ts';
import { placeRef } from '../../xlsx/read/view.ts';
import { type Answering, workOn } from './answering.ts';
import { refresh } from './refresh.ts';
import { railOf } from './steps.ts';
import type { SessionState, SheetKey } from './types.ts';

/** By hand the file's answers are shown, and wait. */
export function showFiled(session: SessionState): void {
  const { answered, hand } = session;
  if (hand === null || !answered?.held?.size) return;
  hand.held = answered.held;
  hand.pending = true;
  railOf(session);
  refresh(session);
}

// ---- What cannot be worked out ---------------------------------------------------------------------------------------------

/** Why a formula has no answer of this app's, by its cell, as a phrase after its place. */
function leftNow({ rail, answered }: SessionState): ReadonlyMap<CellKey, string> {
  if (rail !== null) return rail.leftNow();
  return new Map((answered?.left ?? []).map(({ sheet, row, col, why }) => [cellKey(sheet, row, col), why]));
}

/** One sentence that counts them; '' where there are none. */
export function leftWords(session: SessionState): string {
  const count = session.answered === null ? 0 : leftNow(session).size;
  if (count === 0) return '';
  return count === 1
    ? '1 formula cannot be worked out here. Choose its cell to read why.'
    : `${counted(count)} formulas cannot be worked out here. Choose one to read why.`;
}

/** For so long at a time, in milliseconds: whoever scrolls meanwhile hardly notices. */
const MOMENT = 40;

/** From 0 to 1, which is said only once all are there. */
const doneOf = ({ done }: Answering): number => Math.min(done, 0.99);

/** Why nothing is changed, and no answers are handed on, while they are on their way. */
export const notYet = ({ answering }: SessionState, what = 'the workbook can be changed'): string | null =>
  answering &&
  `Only ${Math.floor(doneOf(answering) * 100)}% of the formulas are worked out yet. Once all are, ${what}. If Escape stopped that, F9 goes on.`;

export const answeredMembers = {
  notYetPrinted: (session: SessionState) => notYet(session, 'the sheet can be printed'),
  /** Works on at the answers for a moment, and says how far they are: 1 once they are all there. */
  workOn: (session: SessionState): number => {
    workOn(session, MOMENT);
    if (session.answering === null) showFiled(session);
    return session.answering === null ? 1 : doneOf(session.answering);
  },
  /** Why the formula in a cell is not worked out, as a sentence; null for every other cell. `shown` is what the cell shows. */
  leftAt: (session: SessionState, key: SheetKey, cell: CellPlace, shown: string): string | null => {
    if (session.answered === null) return null;
    const why = leftNow(session).get(cellKey(key, cell.row, cell.col));
    if (why === undefined) return null;
    return `${placeRef(cell)} ${why}. ${shown === '' ? 'It is left empty here.' : 'It shows what the file has.'}`;
  },
};
