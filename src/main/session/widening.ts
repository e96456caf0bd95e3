/** Columns that nobody sized take the width that the dates and long numbers in them need, as in Excel. */
import type { Area } from '../../xlsx/read/types.ts';
import { widerFor } from '../sheets/index.ts';
import { done, positionOf, railOf } from './steps.ts';
import type { Made, SessionState, SheetKey } from './types.ts';

/**
 * The ending of a change to what a block holds or how its numbers read. `change` is its entry, null where nothing changed;
 * `put` makes it again: it goes in after the widths, so that Undo takes back first what a person did.
 */
export function doneWithRoom<Extra extends object>(
  session: SessionState,
  key: SheetKey,
  area: Area,
  change: { readonly id: number } | null,
  put: () => unknown,
  extra: Extra,
): Made & Extra {
  const made = done(session, extra);
  if (change === null) return made;
  const rail = railOf(session);
  const wider = widerFor(session.prep, positionOf(session, key), area, session.options.dpr ?? 1);
  const widths = [...wider].filter(([col]) => rail.checkWidth(key, col, 1) === null);
  if (widths.length === 0) return made;
  rail.undo(change.id);
  const widen = (): { readonly ok: true } => {
    for (const [col, px] of widths) rail.widen(key, col, px);
    return { ok: true };
  };
  if (widths.length === 1) widen();
  else rail.together(null, widen);
  put();
  const again = done(session, { ...extra, relayout: true });
  // What the first look at the change found new is new to the page as well.
  return {
    ...again,
    stylesChanged: made.stylesChanged || again.stylesChanged,
    sheetsChanged: made.sheetsChanged || again.sheetsChanged,
  };
}
