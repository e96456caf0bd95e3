/**
 * Undo is subtraction: a change is taken back by dropping its entry, and the parts are replayed without it. Nothing else
 * refers to an entry, so changes go back in any order; only rows and columns keep Excel's, and what cells moved or joined
 * since have passed by waits for those (`outofturn.ts`).
 *
 * A change of many entries (a paste, an emptying, a macro's run) is one change: a leader, and members that carry the
 * leader's id as `group` and what stood under their key as `under`.
 */
import type { Area, CellPlace } from '../read/types.ts';
import { inArea } from './areas.ts';
import { existingIn } from './frame.ts';
import { orderMoved, orderNow, sheetInfo, sheetsNow } from './identity.ts';
import { factsOf, keyOfEntry } from './kinds.ts';
import { broughtBackWrongly } from './outofturn.ts';
import { recalculation } from './recalc.ts';
import { readsDeleted, runChanged } from './sheetsindex.ts';
import { drop, inOrder, keep, nextId, put, putBack, refuse, restore, stands, trial } from './state.ts';
import type {
  EntryKey,
  EntryOf,
  FormatAttribute,
  RailEntry,
  RailFeature,
  RailKind,
  RailResult,
  RailState,
  SheetAddEntry,
  SheetKey,
  TogetherEntry,
} from './types.ts';

/** Every standing entry, the newest first. */
export const list = (rail: RailState): readonly RailEntry[] => [...rail.entries.values()].sort((a, b) => b.id - a.id);

const entryWith = (rail: RailState, id: number): RailEntry | null => {
  for (const entry of rail.entries.values()) if (entry.id === id) return entry;
  return null;
};

/** Takes back an entry, or its whole group; false when none has the id. `undoProblem` is asked before. */
export function undo(rail: RailState, id: number): boolean {
  const entry = entryWith(rail, id);
  if (!entry) return false;
  takeBack(rail, entry);
  return true;
}

/** Takes everything back and answers how many entries stood. */
export function undoAll(rail: RailState): number {
  const { size } = rail.entries;
  putBack(rail, new Map());
  return size;
}

export function takeBack(rail: RailState, entry: RailEntry): void {
  switch (factsOf(entry).undo) {
    case 'goes':
      restore(rail, keyOfEntry(entry), alive(entry.under, standingOnce(rail)));
      break;
    case 'under':
      restore(rail, keyOfEntry(entry), entry.under ?? null);
      break;
    case 'members':
      takeBackMembers(rail, entry);
      break;
    case 'own':
      takeBackOwn(rail, entry);
      break;
  }
  settleOrder(rail);
}

function takeBackOwn<K extends RailKind>(rail: RailState, entry: EntryOf<K>): void {
  const kind = entry.kind as K;
  const own = rail.features.find(feature => feature.undo?.[kind])?.undo?.[kind];
  if (!own) throw new Error(`rail: nothing takes back a change of the kind ${kind}`);
  own(rail, entry);
}

/** An order of the sheets that says nothing any more goes. */
export function settleOrder(rail: RailState): void {
  if (stands(rail, 'sheet-order') && !orderMoved(rail)) drop(rail, 'so');
}

// ---- Groups -------------------------------------------------------------------------------------------------------------------

export const membersOf = (rail: RailState, gid: number): RailEntry[] =>
  [...rail.entries.values()].filter(entry => entry.group === gid).sort((a, b) => b.id - a.id);

/**
 * Whether the change with an id still stands: a leader, or an entry that is no member of a group. One that went with its
 * sheet does, as what it did elsewhere does.
 */
export const changeStands = (rail: RailState, id: number): boolean => leadsAmong(rail.entries.values(), id);

function leadsAmong(entries: Iterable<RailEntry>, id: number): boolean {
  for (const entry of entries) {
    if (hadId(entry, id)) return entry.kind === 'paste' || entry.kind === 'sheet-add' || entry.group === undefined;
    if (entry.kind === 'sheet-delete' && entry.gone && leadsAmong(entry.gone.values(), id)) return true;
  }
  return false;
}

/** A sheet added here has another id since it was renamed, and what was copied with it is known by the first. */
const hadId = (entry: RailEntry, id: number): boolean =>
  entry.id === id || (entry.kind === 'sheet-add' && entry.under != null && hadId(entry.under, id));

/** What stood under a member comes back; where its change was taken back since, what stood under that. */
export function takeBackMember(rail: RailState, member: RailEntry, stillStands = standingOnce(rail)): void {
  const under = alive(member.under, stillStands);
  if (member.kind === 'sheet-add' && under === null) removeSheetAdded(rail, member.part);
  else restore(rail, keyOfEntry(member), under);
}

/** An entry, or the first of those it lies over, that belongs to no change or to one that still stands. */
function alive(entry: RailEntry | null | undefined, stillStands: (id: number) => boolean): RailEntry | null {
  let one = entry ?? null;
  while (one?.group !== undefined && !stillStands(one.group)) one = one.under ?? null;
  return one;
}

/** `changeStands` for the members of one change, which lie over few others: each of those is looked for once. */
function standingOnce(rail: RailState): (id: number) => boolean {
  const known = new Map<number, boolean>();
  return id => {
    const answer = known.get(id) ?? changeStands(rail, id);
    known.set(id, answer);
    return answer;
  };
}

function takeBackMembers(rail: RailState, leader: RailEntry): void {
  drop(rail, keyOfEntry(leader));
  const stillStands = standingOnce(rail);
  for (const member of membersOf(rail, leader.id)) takeBackMember(rail, member, stillStands);
  if (leader.kind === 'clear' && leader.gone) putBackGone(rail, leader.gone);
}

/**
 * What a change took away, or left blank under its old id, comes back where nothing took its place since; a member only
 * while the change it belonged to stands.
 */
export function putBackGone(rail: RailState, gone: ReadonlyMap<EntryKey, RailEntry>): void {
  const together = new Map<number, boolean>();
  const stillStands = standingOnce(rail);
  const comesAlong = (id: number): boolean => {
    const known = together.get(id) ?? leadsAmong(gone.values(), id);
    together.set(id, known);
    return known;
  };
  for (const [key, entry] of gone) {
    const now = rail.entries.get(key);
    const back = alive(entry, id => comesAlong(id) || stillStands(id));
    if (back && (!now || now.id === entry.id)) put(rail, back);
  }
}

/** A sheet added here goes with everything on it; a rename of one gives the former name back. */
function takeBackAdded(rail: RailState, entry: SheetAddEntry): void {
  if (entry.under) {
    put(rail, entry.under);
    return;
  }
  removeSheetAdded(rail, entry.part);
  // A sheet put after it stays where it is.
  for (const one of inOrder(rail, 'sheet-add')) {
    if (one.after === entry.sheet) put(rail, { ...one, after: entry.after });
  }
}

/**
 * Every entry on a part goes, the one that added the sheet with them. Cells that were moved onto it from another sheet go
 * back there: emptied for good, by a change that no list shows any more, they would be lost.
 */
export function removeSheetAdded(rail: RailState, part: string): void {
  const movedHere = inOrder(rail, 'paste').filter(one => one.part === part && one.fromSheet !== undefined);
  for (const leader of movedHere) takeBackMembers(rail, leader);
  for (const [key, one] of [...rail.entries]) if (one.part === part) drop(rail, key);
}

function takeBackTogether(rail: RailState, entry: TogetherEntry): void {
  drop(rail, keyOfEntry(entry));
  const stillStands = standingOnce(rail);
  for (const member of membersOf(rail, entry.id)) takeBackMember(rail, member, stillStands);
  putBackGone(rail, entry.gone);
}

export const undoFeature: RailFeature = { undo: { 'sheet-add': takeBackAdded, together: takeBackTogether } };

// ---- Whether a change may be taken back -----------------------------------------------------------------------------------------

/**
 * Why a change cannot be taken back now, or null. What the kind itself forbids comes first; then it is taken back as a
 * trial: what is left must still work out, and a sheet must still show.
 */
export function undoProblem(rail: RailState, id: number): string | null {
  const entry = entryWith(rail, id);
  if (!entry) return null;
  const own = ownProblem(rail, entry);
  if (own) return own;
  const group = [entry, ...membersOf(rail, id)];
  const feeds = new Set(group.flatMap(one => factsOf(one).feeds));
  if (!feeds.has('values') && !feeds.has('sheets') && !feeds.has('frame')) return null;
  const wrongly = broughtBackWrongly(rail, group);
  return trial(rail, () => {
    takeBack(rail, entry);
    if (!sheetsNow(rail).some(sheet => sheet.state === 'visible')) {
      return 'A workbook keeps at least one sheet showing. Show another sheet first, then take this back.';
    }
    const otherwise = feeds.has('sheets') ? runChanged(rail, orderNow(rail)) : null;
    if (otherwise) {
      return `${otherwise}, which would hold other sheets then — its answer would change. Take back first what was done to the sheets since.`;
    }
    const deleted = stands(rail, 'sheet-delete') ? readsDeleted(rail) : null;
    if (deleted) return deleted;
    const worked = recalculation(rail);
    return worked.ok ? wrongly() : `${worked.why}. So this change cannot be taken back here.`;
  });
}

function ownProblem<K extends RailKind>(rail: RailState, entry: EntryOf<K>): string | null {
  const kind = entry.kind as K;
  for (const feature of rail.features) {
    const problem = feature.undoProblem?.[kind]?.(rail, entry);
    if (problem) return problem;
  }
  return null;
}

// ---- Many changes as one ------------------------------------------------------------------------------------------------------------

/** Makes one change of everything that an operation changes on the rail: a macro's run. */
export function together(
  rail: RailState,
  words: string | null,
  operation: () => { readonly ok: boolean; readonly why?: string },
): RailResult {
  const before = keep(rail);
  const seq = rail.seq;
  const shifts = inOrder(rail, 'shift').length;
  let answer: { readonly ok: boolean; readonly why?: string } | undefined;
  try {
    answer = operation();
  } catch (fault) {
    putBack(rail, before);
    throw fault;
  }
  const moved = inOrder(rail, 'shift').length !== shifts;
  if (moved || !answer?.ok) {
    putBack(rail, before);
    return refuse(
      moved
        ? 'Rows and columns put in or taken away by a macro are not run by this app yet.'
        : (answer?.why ?? 'Nothing was done.'),
    );
  }
  const gone = new Map([...before].filter(([key]) => !rail.entries.has(key)));
  const changed = [...rail.entries].filter(([key, entry]) => before.get(key) !== entry);
  if (gone.size + changed.length === 0) return { ok: true, entry: null };
  const id = nextId(rail);
  for (const [key, entry] of changed) put(rail, { ...entry, group: id, under: before.get(key) ?? null });
  const leader: TogetherEntry = {
    id,
    kind: 'together',
    sheet: null,
    part: null,
    ref: '',
    words,
    gone,
    made: rail.seq - seq,
  };
  put(rail, leader);
  return { ok: true, entry: leader };
}

/** Whether every cell of a block shows a format property already: a macro's assignment then changes nothing. */
export function showsAll(
  rail: RailState,
  sheet: SheetKey,
  block: Area,
  attr: FormatAttribute,
  to: string | number | boolean,
): boolean {
  const part = sheetInfo(rail, sheet)?.part;
  if (!part) return false;
  const shows = ({ row, col }: CellPlace): boolean => rail.ask.showsFormat(rail, part, row, col, attr, to);
  const styled = [...rail.ask.styled(rail).cells.values()].filter(cell => cell.part === part && inArea(cell, block));
  return existingIn(rail, part, block).every(shows) && styled.every(shows);
}
