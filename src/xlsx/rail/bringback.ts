/**
 * A sheet added here leaves no entry when it goes: it was never in the file. What went with it (an hour's typing, it may
 * be) is kept by whoever took it away, as what changed on the rail, and can be put back as it was.
 */
import { sameName } from '../write/sheetnames.ts';
import { sheetsNow } from './identity.ts';
import { recalculation } from './recalc.ts';
import { drop, inOrder, keep, put, putBack, refuse } from './state.ts';
import type { Accepted, EntryKey, KeptEntries, RailEntry, RailState, Refusal } from './types.ts';
import { changeStands, settleOrder } from './undo.ts';

export type GoneSheet = {
  /** Every key whose entry went or changed, with what stood there and what was left. */
  readonly changed: ReadonlyMap<EntryKey, { readonly was: RailEntry | null; readonly left: RailEntry | null }>;
  /** The rows and columns put in and taken out that stood then. */
  readonly shifts: string;
};

const shiftsOf = (rail: RailState): string =>
  inOrder(rail, 'shift')
    .map(({ id }) => id)
    .join();

/** What went since `before` was kept. */
export function goneSince(rail: RailState, before: KeptEntries): GoneSheet {
  const changed = new Map<EntryKey, { was: RailEntry | null; left: RailEntry | null }>();
  for (const [key, was] of before) {
    const left = rail.entries.get(key) ?? null;
    if (left !== was) changed.set(key, { was, left });
  }
  for (const [key, left] of rail.entries) if (!before.has(key)) changed.set(key, { was: null, left });
  return { changed, shifts: shiftsOf(rail) };
}

/** Puts everything back, or nothing and says why. */
export function bringBack(rail: RailState, { changed, shifts }: GoneSheet): Accepted | Refusal {
  if (shifts !== shiftsOf(rail)) {
    return refuse('Rows or columns were put in or taken out since, so its cells may stand elsewhere now.');
  }
  for (const [key, { left }] of changed) {
    if ((rail.entries.get(key) ?? null) !== left) return refuse('What went with the sheet was changed since.');
  }
  const before = keep(rail);
  const back = [...changed].flatMap(([key, { was }]) => {
    drop(rail, key);
    return was ?? [];
  });
  for (const entry of back) put(rail, entry);
  settleOrder(rail);
  const why = problem(rail, back);
  if (why === null) return { ok: true, entry: null, removed: false };
  putBack(rail, before);
  return refuse(why);
}

function problem(rail: RailState, back: readonly RailEntry[]): string | null {
  const sheets = sheetsNow(rail);
  for (const entry of back) {
    // A part of a larger change stands only beside the rest of it.
    if (entry.group !== undefined && !changeStands(rail, entry.group))
      return 'Some of what was on it was taken back since.';
    if (entry.kind !== 'sheet-add') continue;
    const double = sheets.find(({ key, name }) => key !== entry.sheet && sameName(name, entry.name));
    if (double) return `A sheet called "${double.name}" is there now.`;
  }
  const worked = recalculation(rail);
  return worked.ok ? null : `${worked.why}.`;
}
