/**
 * What the page is shown, brought up to the rail: it is read from exactly the parts a save would write.
 *
 * The opened package stands underneath; the rail's replay is laid over it after every change. A part that reads as before
 * stays the very same record there, by which whoever read it knows that nothing is to be read again. The one difference to
 * a save is that, by hand, the screen goes on showing answers from before: they are laid in here and never reach a file.
 */
import type { Rail } from '../../xlsx/rail/index.ts';
import type { EntriesThen } from '../../xlsx/rail/types/state.ts';
import type { ChangedPart, OpenedBook, PackageView, PartsMap, ReadableBook } from '../../xlsx/read/types.ts';
import { prepare } from '../sheets/index.ts';
import type { PreparedView } from '../sheets/types.ts';
import { settleHand } from './byhand.ts';
import type { SessionOptions, SessionState } from './types.ts';

/** The package as it stands, through whatever the overlay is at the time of asking. */
const packageOver = (opened: PackageView, overlay: () => PartsMap): PackageView => ({
  has: name => {
    const part = overlay().get(name);
    return part === undefined ? opened.has(name) : part !== null;
  },
  read: name => {
    const part = overlay().get(name);
    if (part === null) throw new Error(`session: ${name} is not in the workbook now`);
    return part === undefined ? opened.read(name) : part.bytes();
  },
  text: name => (overlay().has(name) ? null : (opened.text?.(name) ?? null)),
  names: () => {
    const parts = overlay();
    const before = opened.names();
    const known = new Set(before);
    const added = [...parts].filter(([name, part]) => part !== null && !known.has(name)).map(([name]) => name);
    return [...before.filter(name => parts.get(name) !== null), ...added];
  },
  changed: name => overlay().get(name) ?? null,
  changes: overlay,
});

/** A workbook as it was opened, read through whatever the overlay has at the time. */
export const preparedOver = (
  book: OpenedBook,
  overlay: SessionState['overlay'],
  locale: SessionOptions['locale'],
): PreparedView =>
  prepare(
    {
      ...book,
      pkg: packageOver(book.pkg, () => overlay.parts),
      sheets: book.sheets.map(sheet => ({ ...sheet, key: sheet.index })),
    },
    locale,
  );

/** What changed for the page: its looks, its tabs, the heights of rows that are fitted to their texts. */
type Refreshed = { readonly styles: boolean; readonly sheets: boolean; readonly rows: boolean };

const sheetsOf = (rail: Rail): ReadableBook['sheets'] =>
  rail.sheetsNow().map(({ key, name, sheetId, state, part, type }, index) => ({
    index,
    key,
    name,
    sheetId,
    state,
    part,
    type,
  }));

const stampOf = (sheets: ReadableBook['sheets']): string =>
  JSON.stringify(sheets.map(({ key, name, part, state }) => [key, name, part, state]));

/** Brings the view up to the rail. Called only once there is a rail. */
export function refresh(session: SessionState): Refreshed {
  const rail = session.rail as Rail;
  session.isBehind = false;
  settleHand(session, rail);
  const { prep, overlay } = session;
  overlay.parts = steady(overlay.parts, rail.parts({ held: session.hand?.held ?? null }));
  const now = sheetsOf(rail);
  const sheets = stampOf(now) !== stampOf(prep.book.sheets);
  session.prep = prepare(sheets ? { ...prep.book, sheets: now } : prep.book, session.options.locale, prep);
  const { fitted } = session;
  session.fitted = rail.allFitted();
  const rows = session.fitted.length !== fitted.length || session.fitted.some((one, at) => one !== fitted[at]);
  return { styles: session.prep.looks !== prep.looks, sheets, rows };
}

/** Nobody looks at the screen while many changes are made again: the view follows when it is asked for. */
export function refreshLater(session: SessionState): Refreshed {
  const { replaying, followsEach, hand, rail } = session;
  // What the screen shows by hand hangs on each step.
  if (!replaying || followsEach || hand !== null || rail?.calcModeNow() !== 'auto') return refresh(session);
  session.isBehind = true;
  return { styles: false, sheets: false, rows: false };
}

export function bringUp(session: SessionState): void {
  if (session.isBehind) refresh(session);
}

/** The view as it stands now, for who goes on reading while the workbook is changed: it answers the same for good. */
export function frozenView({ prep, book, overlay: { parts }, options }: SessionState): PreparedView {
  const pkg = packageOver(book.pkg, () => parts);
  const own = { cells: new Map(), rooms: new Map(prep.rooms), tabs: new Map() };
  return prepare({ ...prep.book, pkg }, options.locale, { ...prep, ...own });
}

/** What stood before, standing again, and the view with it. */
export function takenOut(session: SessionState, before: EntriesThen): void {
  if (session.rail === null) return;
  session.rail.putBack(before);
  session.handNote = null;
  refresh(session);
}

/** The parts now, each that reads as before by its record from before; where all do, the very map. */
function steady(before: PartsMap, after: PartsMap): PartsMap {
  const parts = new Map<string, ChangedPart | null>();
  let same = before.size === after.size;
  for (const [name, part] of after) {
    const old = before.get(name);
    const stays = old !== undefined && samePart(name, old, part);
    parts.set(name, stays ? old : part);
    same &&= stays;
  }
  return same ? before : parts;
}

function samePart(name: string, a: ChangedPart | null, b: ChangedPart | null): boolean {
  if (a === b) return true;
  if (a === null || b === null) return false;
  if (a.base === null || b.base === null) {
    if (a.base !== b.base) return false;
    // A text is told apart from another without being encoded.
    return /\.(?:xml|rels|vml)$/.test(name) ? a.text() === b.text() : Buffer.compare(a.bytes(), b.bytes()) === 0;
  }
  return (
    a.splices.length === b.splices.length &&
    a.splices.every((splice, at) => {
      const other = b.splices[at];
      return splice.at === other?.at && splice.end === other.end && splice.insert === other.insert;
    }) &&
    a.base === b.base
  );
}
