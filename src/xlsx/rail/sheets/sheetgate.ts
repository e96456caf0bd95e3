/** Whether the sheets of a workbook can be changed at all. */
import { relsFor } from '../../read/workbook.ts';
import { TABS_LOCKED } from '../features/locks.ts';
import { original, putAway, readOnlyProblem, stands } from '../state.ts';
import type { Accepted, EntryKey, RailState } from '../types.ts';

/**
 * What knows a sheet by more than its name, and could not go on without one. Nothing in a package knows where a sheet
 * stands but the workbook's own part, so sheets come, move and take other names beside all of these.
 */
const KEEPS_SHEETS: readonly { readonly part: RegExp; readonly why: string }[] = [
  {
    part: /^xl\/(?:pivotTables|pivotCache)\//,
    why: 'This workbook has a PivotTable. Deleting its sheets with one in it is not built yet.',
  },
  {
    part: /^xl\/(?:slicers|slicerCaches|timelines|timelineCaches)\//,
    why: 'This workbook has a slicer or a timeline. Deleting its sheets with one in it is not built yet.',
  },
  {
    part: /^xl\/(?:connections\.xml$|queryTables\/)/,
    why: 'This workbook takes data from a connection. Deleting its sheets is not built for that yet.',
  },
  {
    part: /^xl\/ctrlProps\//,
    why: 'This workbook has form controls, which can read cells by name. Deleting its sheets with them in it is not built yet.',
  },
];

export function sheetsProblem(rail: RailState): string | null {
  const { pkg, workbookPart } = rail.book;
  const early = readOnlyProblem(rail) ?? (rail.ask.bookLockNow(rail).on ? TABS_LOCKED : null);
  if (early) return early;
  const lists = [workbookPart, relsFor(workbookPart), '[Content_Types].xml', 'docProps/app.xml'];
  return lists.every(part => !pkg.has(part) || original(rail, part).roundTrips)
    ? null
    : "This workbook's list of sheets is stored in a way this app cannot write back exactly as it was, so its sheets are left as they are.";
}

/** What keeps every sheet of the workbook in it, or null. */
export function deletingProblem(rail: RailState): string | null {
  if (stands(rail, 'summary')) return KEEPS_SHEETS[0]!.why;
  const names = rail.book.pkg.names();
  return KEEPS_SHEETS.find(({ part }) => names.some(name => part.test(name)))?.why ?? null;
}

/** What a change of the sheets answers. */
export const accepted = (entry: Accepted['entry'], removed = false): Accepted => ({ ok: true, entry, removed });

/** The answer of a change after which a sheet, or their order, is as opened: what stood for it, if anything, goes. */
export function asOpened(rail: RailState, key: EntryKey): Accepted {
  const before = rail.entries.get(key);
  return before ? accepted(putAway(rail, before), true) : accepted(null);
}
