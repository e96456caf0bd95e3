/** Columns that nobody sized take the width that the dates and long numbers in them need, as in Excel. */
import type { Area } from '../../xlsx/read/types.ts';
import { cutTexts, widerFor } from '../sheets/index.ts';
import { positionOf } from './addresses.ts';
import { done, type Ending, railOf } from './steps.ts';
import type { Made, SessionState, SheetKey } from './types.ts';

/** Columns with the device pixels that they need. */
type Widths = readonly (readonly [col: number, px: number])[];

/** Texts get room as well in the columns that are `labelled`. */
function widthsFor(
  session: SessionState,
  key: SheetKey,
  area: Area,
  labelled: ReadonlySet<number> = new Set(),
): Widths {
  const asked = [session.prep, positionOf(session, key), area, session.options.dpr ?? 1] as const;
  const wider = new Map(widerFor(...asked));
  for (const [col, px] of labelled.size > 0 ? cutTexts(...asked) : []) {
    if (labelled.has(col)) wider.set(col, Math.max(px, wider.get(col) ?? 0));
  }
  return [...wider].filter(([col]) => railOf(session).checkWidth(key, col, 1) === null);
}

/** The ending once the widths stand too. What the first look at the change found new is new to the page as well. */
export function doneAgain<Extra extends object>(
  session: SessionState,
  first: Made,
  extra: Extra,
  ending: Ending = {},
): Made & Extra {
  const again = done(session, { ...extra, relayout: true }, ending);
  return {
    ...again,
    stylesChanged: first.stylesChanged || again.stylesChanged,
    sheetsChanged: first.sheetsChanged || again.sheetsChanged,
  };
}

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
  // Made again, a change takes the widths it took then, which stand on the list beside it.
  const isAlone = session.replaying && session.madeThen < 2;
  const widths = change === null || isAlone ? [] : widthsFor(session, key, area);
  if (change === null || widths.length === 0) return made;
  const rail = railOf(session);
  rail.undo(change.id);
  const widen = (): { readonly ok: true } => {
    for (const [col, px] of widths) rail.widen(key, col, px);
    return { ok: true };
  };
  if (widths.length === 1) widen();
  else rail.together(null, widen);
  put();
  return doneAgain(session, made, extra);
}

/** The ending of a change that takes the widths in, and gives labels room in columns that held nothing before. */
export function doneWithLabels<Extra extends object>(
  session: SessionState,
  key: SheetKey,
  area: Area,
  { change, labelled, put }: Labels,
  extra: Extra,
): Made & Extra {
  const made = done(session, extra);
  const wider = widthsFor(session, key, area, labelled);
  if (wider.length === 0) return made;
  railOf(session).undo(change.id);
  put(wider);
  return doneAgain(session, made, extra);
}

type Labels = {
  readonly change: { readonly id: number };
  readonly labelled: ReadonlySet<number>;
  readonly put: (wider: Widths) => unknown;
};
