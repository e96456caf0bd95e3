/**
 * Totals for each group of a list. The column grouped by is read as it shows, and the rail makes of it the groups and their
 * totals.
 *
 * Taking away totals that were put in here is Undo under another name, for as long as nothing but their groups was folded
 * since: the list of changes then says nothing of them, and Redo brings them back.
 */

import type { ListInfo, SubtotalOptions } from '../../../bridge/types.ts';
import { foldsGroupOf } from '../../../xlsx/rail/features/totalled.ts';
import type { Rail } from '../../../xlsx/rail/index.ts';
import { listed } from '../../../xlsx/rail/state.ts';
import { areaText } from '../../../xlsx/read/areas.ts';
import type { Area } from '../../../xlsx/read/types.ts';
import type { GroupKey } from '../../../xlsx/tools/subtotals.ts';
import { type BlockCell, blockCells, objectsShown } from '../../sheets/index.ts';
import { positionOf } from '../addresses.ts';
import { beforeUndo } from '../history.ts';
import { done, railOf, refused } from '../steps.ts';
import type { Refusal, SessionAnswer, SessionState, SheetKey } from '../types.ts';
import { doneWithRoom } from '../widening.ts';
import { beginsWithAmount, infoOf, totalledBlock, usedBlock } from './blocks.ts';

// ---- The list -----------------------------------------------------------------------------------------------------------------

/** The list with the row over it for its headings, where its own first row is a record. */
function underHeadings(session: SessionState, index: number, chosen: Area): ReturnType<typeof totalledBlock> {
  const block = totalledBlock(session, index, chosen);
  const { area } = block;
  return area.top > 1 && beginsWithAmount(session, index, block)
    ? { ...block, area: { ...area, top: area.top - 1 } }
    : block;
}

/** Why a list on the sheet's first row cannot be totalled, or null. */
const noHeadings = (session: SessionState, index: number, area: Area): string | null =>
  area.top === 1 &&
  beginsWithAmount(session, index, { area, table: objectsShown(session.prep).tableAt(index, 1, area.left) })
    ? 'Row 1 has an amount, so it is a record, and no headings stand over it. Put a row in above it first.'
    : null;

function listInfo(session: SessionState, key: SheetKey, chosen: Area): ListInfo | Refusal {
  const index = positionOf(session, key);
  const info = infoOf(session, index, underHeadings(session, index, chosen));
  const rail = railOf(session);
  const { below } = rail.totalsSides(rail.sheetInfo(key)?.part ?? '');
  const why = rail.totalsProblem(key, info) ?? noHeadings(session, index, info) ?? countedTwice(session, key, info);
  return { ...info, totals: rail.totalRows(key, info).size > 0, below, why };
}

/** Why a total that stands in a list keeps others out of it, or null: one put in here leaves its like out, and no other does. */
function countedTwice(session: SessionState, key: SheetKey, list: Area): string | null {
  const total = railOf(session).totalBetween(key, list);
  return total === null || total.own
    ? null
    : `Row ${total.row} is a total of other rows, and would count the totals of their groups as well. Take it away first: a total for them all is put in too.`;
}

const notMeasured = (what: string): GroupKey => ({
  kind: 'other',
  why: `${what}, and how Excel groups that was not measured`,
});

function keyOf(cell: BlockCell | undefined): GroupKey {
  if (!cell || cell.value.kind === 'blank') return { kind: 'blank' };
  const { value, shown } = cell;
  const holds = (what: string): GroupKey => notMeasured(`holds ${what} in the column grouped by`);
  switch (value.kind) {
    case 'n':
      return { kind: 'number', shown };
    case 's':
      return shown === ''
        ? notMeasured('shows nothing in the column grouped by but is not empty (a formula giving "")')
        : { kind: 'text', shown };
    case 'b':
      return holds('TRUE or FALSE');
    case 'e':
      return holds('an error');
  }
}

/** What the column grouped by shows in each row under the headings. */
function groupKeys(
  { prep }: SessionState,
  index: number,
  { top, bottom }: Area,
  by: number,
): ReadonlyMap<number, GroupKey> {
  const cells = blockCells(prep, index, { top: top + 1, bottom, left: by, right: by });
  const keys = new Map<number, GroupKey>();
  for (let row = top + 1; row <= bottom; row++) keys.set(row, keyOf(cells.get(`${row}:${by}`)));
  return keys;
}

// ---- Putting them in -------------------------------------------------------------------------------------------------------------

type SubtotalsAnswer = SessionAnswer<{ readonly totalled: string; readonly groups: number }>;

function subtotals(session: SessionState, key: SheetKey, chosen: Area, options: SubtotalOptions): SubtotalsAnswer {
  const index = positionOf(session, key);
  const area = usedBlock(session, key, chosen);
  const { by, fn, cols, replace, below, pageBreaks } = options;
  const inside = Number.isInteger(by) && by >= area.left && by <= area.right;
  const asked = {
    by,
    fn: String(fn),
    cols,
    replace: replace !== false,
    below: below !== false,
    pageBreaks: pageBreaks === true,
    keys: inside ? groupKeys(session, index, area, by) : new Map(),
  };
  const twice = noHeadings(session, index, area) ?? countedTwice(session, key, area);
  if (twice) return refused(twice);
  const put = () => railOf(session).subtotals(key, area, asked);
  const answer = put();
  if (!answer.ok) return refused(answer.why);
  const extra = { relayout: true, totalled: areaText(answer.area), groups: answer.groups };
  return doneWithRoom(session, key, answer.area, answer.entry, put, extra);
}

// ---- Taking them away --------------------------------------------------------------------------------------------------------------

/** Takes back the changes that put a list's totals in here; false, with everything as it stood, where others lie over them. */
function takenBack(rail: Rail, key: SheetKey, list: Area): boolean {
  const before = rail.copy();
  let [area, totals] = [list, rail.subtotalsHere(key, list)[0]];
  while (totals) {
    const { id, part } = totals;
    const since = listed(rail.state).filter(entry => entry.part === part && entry.id > id);
    const folded = totals;
    const goes = since.every(entry => foldsGroupOf(folded, entry));
    if (!goes || [...since, totals].some(entry => rail.undoOrWhy(entry.id) !== null)) break;
    area = totals.area;
    totals = rail.subtotalsHere(key, area)[0];
  }
  // The file may have had totals in the list before.
  if (!totals && area !== list && rail.totalRows(key, area).size === 0) return true;
  rail.putBack(before);
  return false;
}

function removeSubtotals(
  session: SessionState,
  key: SheetKey,
  chosen: Area,
): SessionAnswer<{ readonly removed?: number }> {
  const rail = railOf(session);
  const area = usedBlock(session, key, chosen);
  const [totals] = rail.subtotalsHere(key, area);
  const taken = totals ? beforeUndo(session, totals) : null;
  if (taken && takenBack(rail, key, area)) {
    session.statesBeforeUndo.push(taken);
    const noted = 'The totals are gone. Redo brings them back.';
    return done(session, { relayout: true, noted }, { keepRedo: true });
  }
  const answer = rail.removeSubtotals(key, area);
  return answer.ok ? done(session, { relayout: true, removed: answer.removed }) : refused(answer.why);
}

export const subtotalMembers = { listInfo, subtotals, removeSubtotals };
