/** Columns that nobody sized take the width that dates and long numbers put into them need, as in Excel. */
import type { Area } from '../../xlsx/read/types.ts';
import { widerFor } from '../sheets/index.ts';
import { positionOf, railOf } from './steps.ts';
import type { SessionState, SheetKey } from './types.ts';

/**
 * Whether a column became wider for the change just made, which `put` makes again: it goes in after the widths, so that
 * Undo takes back first what a person did.
 */
export function givenRoom(
  session: SessionState,
  key: SheetKey,
  area: Area,
  change: number,
  put: () => unknown,
): boolean {
  const rail = railOf(session);
  const wider = widerFor(session.prep, positionOf(session, key), area, session.options.dpr ?? 1);
  const widths = [...wider].filter(([col, chars]) => rail.checkWidth(key, col, chars) === null);
  if (widths.length === 0) return false;
  rail.undo(change);
  for (const [col, chars] of widths) rail.width(key, col, chars);
  put();
  return true;
}
