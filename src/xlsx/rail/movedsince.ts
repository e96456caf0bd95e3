/**
 * Cells that were cut and pasted, and what was changed in the same places before or since. Taken back out of turn, a figure
 * that went on would stand twice, and one whose old place is taken would stand nowhere: such changes wait for those made
 * since.
 */
import { areaText } from '../read/areas.ts';
import type { Area, CellPlace } from '../read/types.ts';
import { areaRef, cellRef, eachCellOf, inArea, meets, oneCell } from './areas.ts';
import { eachFileCell, FILLED } from './cellindex.ts';
import { partOfSheet, sheetInfo } from './identity.ts';
import { placeKey } from './kinds.ts';
import { lostLines } from './roworder.ts';
import { formulasTyped, inOrder, standingIn, stillStanding } from './state.ts';
import type { ClearEntry, LedEntry, RailEntry, SheetKey, ValueEntry } from './types/entries.ts';
import type { RailState } from './types/state.ts';
import { sheetRef } from './words.ts';

/** The id of the change on the list that an entry belongs to. */
const changeOf = ({ group, id }: RailEntry): number => group ?? id;

const isMove = (entry: RailEntry): entry is LedEntry => entry.kind === 'led' && entry.how === 'move';

const sourceOf = ({ fromSheet, sheet }: LedEntry): SheetKey => fromSheet ?? sheet;

/** Where cells were moved from; null where that was deleted since. */
const leftBy = ({ from }: LedEntry): Area | null => (typeof from === 'object' ? from : null);

/** Why a change and its members cannot be taken back for cells moved with it, or since; null when they can. */
export function movedProblem(rail: RailState, change: readonly RailEntry[]): string | null {
  const [leader] = change;
  const moves = inOrder(rail, 'led').filter(isMove);
  if (!leader || moves.length === 0) return null;
  // What was moved onto a sheet added here goes back when that sheet goes.
  const sheets = new Set(change.flatMap(entry => (entry.kind === 'sheet-add' && !entry.under ? entry.part : [])));
  const brought = moves.filter(({ part, fromSheet }) => fromSheet !== undefined && sheets.has(part));
  const own = new Set([leader.id, ...brought.map(changeOf)]);
  // With lines of its own a change goes back before all that was made on them since.
  const isApart = !change.some(({ kind }) => kind === 'shift');
  for (const moved of [...(isApart ? change.filter(isMove) : []), ...brought]) {
    const why = backProblem(rail, moved, own);
    if (why !== null) return why;
  }
  const since = moves.filter(moved => moved.id > leader.id && !own.has(changeOf(moved)));
  return since.length === 0 ? null : movedOn(rail, change, own, since);
}

/** An entry, then what it lies on, down to the first that was put in the place. */
function* layersAt(rail: RailState, top: RailEntry | null): Generator<RailEntry> {
  for (let one = top; one; one = stillStanding(rail, one.under)) yield one;
}

const isFigure = (entry: RailEntry): boolean => entry.kind === 'value' && entry.value.kind !== 'blank';

// ---- A move that goes back --------------------------------------------------------------------------------------------------

function backProblem(rail: RailState, moved: LedEntry, own: ReadonlySet<number>): string | null {
  const from = leftBy(moved);
  const where = wordsOf(rail, moved);
  // Nothing comes back to a sheet that was taken back since.
  const isThere = partOfSheet(rail, sourceOf(moved)) !== null;
  if (isThere && (from === null || lostLines(rail, moved))) {
    return `${where}, and rows or columns there were deleted since. Take that back first.`;
  }
  const changed =
    changedWhere(rail, moved, own) ?? (from && takenPlace(rail, moved, from, own)) ?? followerChanged(rail, own);
  return changed && `${where}, and ${changed} was changed since. Take that back first.`;
}

/** The first cell in which a moved figure does not stand any more. */
function changedWhere(rail: RailState, { part, area }: LedEntry, own: ReadonlySet<number>): string | null {
  let found: string | null = null;
  eachCellOf(area, (row, col) => {
    if (found !== null) return;
    let above: RailEntry | null = null;
    for (const entry of layersAt(rail, standingIn(rail, placeKey(part, row, col)))) {
      if (own.has(changeOf(entry))) {
        // A formula that follows the cells it reads is still there.
        const follows = above !== null && isFormula(above) && isFormula(entry);
        if (above !== null && isFigure(entry) && !follows) found = cellRef(row, col);
        return;
      }
      above = entry;
    }
  });
  return found;
}

/** What follows cells, and stands on none of them. */
const FOLLOWERS = ['name', 'drawn', 'thing', 'sparklines', 'sift', 'summary'] as const;

/** What followed the cells, and would go on reading where they were. */
function followerChanged(rail: RailState, own: ReadonlySet<number>): string | null {
  const isOwn = (entry: RailEntry): boolean => own.has(changeOf(entry));
  const one = inOrder(rail, ...FOLLOWERS).find(top => !isOwn(top) && [...layersAt(rail, top)].some(isOwn));
  switch (one?.kind) {
    case undefined:
      return null;
    case 'name':
      return `the name ${one.ref}`;
    case 'sift':
      return 'the sift on them';
    case 'summary':
      return 'the PivotTable made of them';
    default:
      return 'something that draws them';
  }
}

const isFormula = (entry: RailEntry): boolean => entry.kind === 'value' && entry.value.kind === 'f';

/** The first cell that a figure would come back to, and that something newer was put into, or emptied. */
function takenPlace(rail: RailState, moved: LedEntry, from: Area, own: ReadonlySet<number>): string | null {
  const part = partOfSheet(rail, sourceOf(moved));
  if (part === null) return null;
  const isNewer = (entry: RailEntry): boolean => entry.id > moved.id && !own.has(changeOf(entry));
  const clears = inOrder(rail, 'clear').filter(one => one.part === part && meets(one.area, from));
  const since = clears.filter(isNewer);
  const before = clears.filter(one => one.id < moved.id);
  let found: string | null = null;
  eachCellOf(from, (row, col) => {
    if (found !== null) return;
    const cell = { row, col };
    const top = standingIn(rail, placeKey(part, row, col));
    if (!(top && isNewer(top)) && !since.some(({ area }) => inArea(cell, area))) return;
    const layers = [...layersAt(rail, top)];
    const left = layers.findLastIndex(entry => own.has(changeOf(entry)));
    const under = layers[left + 1];
    const held = left >= 0 && under ? isFigure(under) : fileHolds(rail, part, cell, before);
    if (held) found = cellRef(row, col);
  });
  return found;
}

/** Whether the file has something in a cell that these changes did not empty. */
function fileHolds(rail: RailState, part: string, cell: CellPlace, clears: readonly ClearEntry[]): boolean {
  if (clears.some(({ area }) => inArea(cell, area))) return false;
  let holds = false;
  eachFileCell(rail, part, oneCell(cell.row, cell.col), ({ marks }) => {
    holds = (marks & FILLED) !== 0;
  });
  return holds;
}

/** The cells that a change gave a link, a note or a comment, or took one from. */
function besideCells(entry: RailEntry): readonly { readonly part: string; readonly area: Area }[] {
  if (entry.kind === 'link') return [entry];
  return entry.kind === 'note' || entry.kind === 'thread'
    ? [{ part: entry.part, area: oneCell(entry.row, entry.col) }]
    : [];
}

// ---- What was moved on since ----------------------------------------------------------------------------------------------------

/** Whether newer moves took along what the change put into cells, or would have taken what it emptied. */
function movedOn(
  rail: RailState,
  change: readonly RailEntry[],
  own: ReadonlySet<number>,
  since: readonly LedEntry[],
): string | null {
  const said = (moved: LedEntry): string => `${wordsOf(rail, moved)} since. Take that back first.`;
  /** Whether something of the change lies right under what a move put in a place. */
  const liesUnder = (top: RailEntry | null, moved: LedEntry): boolean => {
    let above: RailEntry | null = null;
    for (const entry of layersAt(rail, top)) {
      if (above && changeOf(above) === changeOf(moved) && own.has(changeOf(entry))) return true;
      above = entry;
    }
    return false;
  };
  /** Whether a move had rules follow, those of the change among them. */
  const readOn = (moved: LedEntry): boolean =>
    inOrder(rail, 'rules').some(top => {
      const layers = [...layersAt(rail, top)];
      const at = layers.findIndex(one => one.kind === 'rules' && one.follows && changeOf(one) === changeOf(moved));
      return at >= 0 && layers.slice(at).some(one => own.has(changeOf(one)));
    });
  // A rule, a link or a note would come back to where cells were, or go on with them.
  const beside = [...rail.ask.rulesBack(rail, entry => own.has(changeOf(entry))), ...change.flatMap(besideCells)];
  // What stands on a sheet that goes with the change goes too.
  const added = new Set(change.flatMap(entry => (entry.kind === 'sheet-add' ? entry.part : [])));
  const followers = inOrder(rail, 'link', ...FOLLOWERS).filter(({ part }) => part === null || !added.has(part));
  for (const moved of since) {
    if (readOn(moved) || followers.some(one => liesUnder(one, moved))) return said(moved);
    const part = partOfSheet(rail, sourceOf(moved));
    const from = leftBy(moved);
    if (from === null || part === null) continue;
    if (beside.some(one => one.part === part && meets(one.area, from))) return said(moved);
    let took = false;
    eachCellOf(from, (row, col) => {
      took ||= liesUnder(standingIn(rail, placeKey(part, row, col)), moved);
    });
    // A formula that followed the cells it reads was written anew.
    const isElsewhere = (cell: ValueEntry): boolean => cell.part !== moved.part || !inArea(cell, moved.area);
    if (took || formulasTyped(rail).some(formula => isElsewhere(formula) && liesUnder(formula, moved)))
      return said(moved);
  }
  for (const clear of change) {
    if (clear.kind !== 'clear') continue;
    for (const moved of since) {
      const from = leftBy(moved);
      if (from === null || partOfSheet(rail, sourceOf(moved)) !== clear.part || !meets(from, clear.area)) continue;
      let met = false;
      eachFileCell(rail, clear.part, from, ({ row, col, marks }) => {
        if (met || !(marks & FILLED) || !inArea({ row, col }, clear.area)) return;
        // Where something was typed before the move, that went.
        const layers = [...layersAt(rail, standingIn(rail, placeKey(clear.part, row, col)))];
        met = layers.every(({ id }) => id > moved.id);
      });
      if (met) return said(moved);
    }
  }
  return null;
}

/** "A1:A3 was moved to C5:C7", with the sheets where those are two. */
function wordsOf(rail: RailState, moved: LedEntry): string {
  const from = leftBy(moved);
  const { sheet, fromSheet, area } = moved;
  const on = (key: SheetKey): string => {
    const name = fromSheet === undefined ? undefined : sheetInfo(rail, key)?.name;
    return name === undefined ? '' : `${sheetRef(name)}!`;
  };
  const to = `${on(sheet)}${areaRef(area)}`;
  return from === null ? `Cells were moved to ${to}` : `${on(sourceOf(moved))}${areaText(from)} was moved to ${to}`;
}
