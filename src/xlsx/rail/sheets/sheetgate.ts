/** Whether the sheets of a workbook can be changed at all. */
import { relsFor } from '../../read/workbook.ts';
import { TABS_LOCKED } from '../features/locks.ts';
import { original, putAway, readOnlyProblem, stands } from '../state.ts';
import type { Accepted, EntryKey, RailState } from '../types.ts';

const HAS_PIVOT = 'This workbook has a PivotTable. Changing its sheets with one in it is not built yet.';

/** What in the package cannot follow a change of the sheets; the first two not when one is added. */
const NOT_FOLLOWED: readonly { readonly part: RegExp; readonly add: boolean; readonly why: string }[] = [
  {
    part: /^xl\/(?:pivotTables|pivotCache)\//,
    add: false,
    why: HAS_PIVOT,
  },
  {
    part: /^xl\/(?:slicers|slicerCaches|timelines|timelineCaches)\//,
    add: true,
    why: 'This workbook has a slicer or a timeline. Changing its sheets with one in it is not built yet.',
  },
  {
    part: /^xl\/(?:connections\.xml$|queryTables\/)/,
    add: true,
    why: 'This workbook takes data from a connection. Changing its sheets is not built for that yet.',
  },
  {
    part: /^xl\/ctrlProps\//,
    add: true,
    why: 'This workbook has form controls, which can read cells by name. Changing its sheets with them in it is not built yet.',
  },
];

export function sheetsProblem(rail: RailState, adding = false): string | null {
  const { pkg, workbookPart } = rail.book;
  const early =
    readOnlyProblem(rail) ??
    (!adding && stands(rail, 'summary') ? HAS_PIVOT : null) ??
    (rail.ask.bookLockNow(rail).on ? TABS_LOCKED : null);
  if (early) return early;
  for (const name of pkg.names()) {
    const found = NOT_FOLLOWED.find(({ part, add }) => (add || !adding) && part.test(name));
    if (found) return found.why;
  }
  const lists = [workbookPart, relsFor(workbookPart), '[Content_Types].xml', 'docProps/app.xml'];
  return lists.every(part => !pkg.has(part) || original(rail, part).roundTrips)
    ? null
    : "This workbook's list of sheets is stored in a way this app cannot write back exactly as it was, so its sheets are left as they are.";
}

/** What a change of the sheets answers. */
export const accepted = (entry: Accepted['entry'], removed = false): Accepted => ({ ok: true, entry, removed });

/** The answer of a change after which a sheet, or their order, is as opened: what stood for it, if anything, goes. */
export function asOpened(rail: RailState, key: EntryKey): Accepted {
  const before = rail.entries.get(key);
  return before ? accepted(putAway(rail, before), true) : accepted(null);
}
