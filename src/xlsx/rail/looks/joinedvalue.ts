/**
 * Cells joined whose first one is empty: what the next of them holds goes into it, as in Excel. Formulas that read that cell
 * follow, and those that read the first go on reading it.
 */
import { oneCell } from '../../read/areas.ts';
import type { Area } from '../../read/types.ts';
import { blockOf, meets, wholeKind } from '../areas.ts';
import { move } from '../cells/move.ts';
import { sheetInfo } from '../identity.ts';
import type { Refusal, SheetKey } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import { together } from '../undo.ts';
import { areasJoined, filledCells, type Joined, type JoinOptions, join, separate, withMerges } from './joins.ts';

type Going = { readonly to: Area; readonly from: Area };

/** The values that go into the first cells of the areas that a block is joined into. */
function valuesGoing(rail: RailState, sheet: SheetKey, area: Area, across: boolean): readonly Going[] {
  return areasJoined(area, across).flatMap(to => {
    const [first] = filledCells(rail, sheet, to);
    const stays = first === undefined || (first.row === to.top && first.col === to.left);
    return stays ? [] : { to, from: oneCell(first.row, first.col) };
  });
}

function joinTaking(rail: RailState, sheet: SheetKey, block: Area, options: JoinOptions = {}): Joined | Refusal {
  const chosen = blockOf(block);
  const part = sheetInfo(rail, sheet)?.part ?? null;
  if (!chosen || part === null || wholeKind(chosen)) return join(rail, sheet, block, options);
  const area = withMerges(rail, part, chosen);
  const going = valuesGoing(rail, sheet, area, options.across ?? false);
  if (going.length === 0) return join(rail, sheet, block, options);

  let joined: Joined | Refusal | null = null;
  const made = together(rail, null, () => {
    if (rail.ask.mergesNow(rail, part).some(one => meets(one, area))) {
      const apart = separate(rail, sheet, area);
      if (!apart.ok) return apart;
    }
    for (const { to, from } of going) {
      const moved = move(rail, sheet, from, to.top, to.left, { joins: true });
      if (!moved.ok) return moved;
    }
    joined = join(rail, sheet, area, options);
    return joined;
  });
  return made.ok ? { ...(joined as unknown as Joined), entry: made.entry } : made;
}

export const joinedValueMembers = { join: joinTaking };
