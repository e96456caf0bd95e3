/** Rows that repeat an earlier one taken out of a block: those left move up, and nothing outside the block moves. */

import type { RepeatsOptions } from '../../../bridge/types.ts';
import { Unsupported } from '../../../xlsx/formula/unsupported.ts';
import type { PasteItem } from '../../../xlsx/rail/cells/paste.ts';
import { PLAIN } from '../../../xlsx/rail/looks/looks.ts';
import type { EntryValue } from '../../../xlsx/rail/types/entries.ts';
import { areaText, covers, meets } from '../../../xlsx/read/areas.ts';
import type { Area } from '../../../xlsx/read/types.ts';
import { rowsStaying } from '../../../xlsx/tools/repeats.ts';
import { translateFormula } from '../../../xlsx/write/refshift.ts';
import { blockCells } from '../../sheets/index.ts';
import { positionOf } from '../addresses.ts';
import { done, railOf, refused } from '../steps.ts';
import type { Refusal, SessionAnswer, SessionState, SheetKey } from '../types.ts';
import { hasHeadings, type Question, rowsBlock, totalsBetween } from './blocks.ts';
import { moveWithRows } from './thingsalong.ts';

type Removed = { readonly removed: number; readonly left: number; readonly said: string };

type RepeatsAnswer = SessionAnswer<Removed> | (Removed & { readonly ok: true });

/**
 * The row count and the verb are chosen separately for each number, so 1 and 1 gives "1 repeated
 * row removed; 1 row is left."
 */
const saidOf = (removed: number, left: number): string =>
  `${removed} repeated ${removed === 1 ? 'row' : 'rows'} removed; ${left} ${left === 1 ? 'row is' : 'rows are'} left.`;

function removeRepeats(
  session: SessionState,
  key: SheetKey,
  chosen: Area,
  { columns, headings, alone }: RepeatsOptions,
): RepeatsAnswer | Question | Refusal {
  // The lock is asked about before the block is worked out, so a locked sheet is refused without a
  // question about which rows are meant.
  const locked = railOf(session).lockStops(key, 'repeats', null);
  if (locked) return refused(locked);
  const index = positionOf(session, key);
  const block = rowsBlock(session, index, chosen, alone);
  if (!block.ok) return block;
  const { area } = block;
  const { left, right, bottom } = area;
  if (!Array.isArray(columns) || columns.length === 0) return refused('Choose at least one column to compare.');
  // Written as a negated range test so that a value such as NaN, which fails both comparisons, is
  // refused too.
  if (columns.some(col => !(col >= left && col <= right)))
    return refused('The columns to compare must be in the block.');
  // Nobody was asked for the headings of a list that is more than was chosen.
  const isHeaded = covers(chosen, area) ? headings : hasHeadings(session, index, block);
  // From here top is the first row compared. A block over rows 1 to 10 with headings gives 2, and
  // headings alone give top 2 over bottom 1, which is refused.
  const top = area.top + (isHeaded ? 1 : 0);
  if (top > bottom) return refused('There is nothing under the headings.');
  const totals = totalsBetween(session, key, area);
  if (totals) return refused(totals);
  const rail = railOf(session);
  const many = rail.pasteProblem(key, top, left, bottom - top + 1, right - left + 1, 'compares');
  if (many) return refused(many);
  const part = rail.sheetInfo(key)?.part ?? '';
  for (let row = top; row <= bottom; row++) {
    if (rail.rowHiddenNow(part, row)) {
      return refused(`Row ${row} is hidden. Removing repeats among hidden rows is not built yet: show them first.`);
    }
  }

  const cells = blockCells(session.prep, index, { ...area, top });
  // Index 0 is sheet row top, so index at stands for row top + at throughout. Only the compared
  // columns go in, in the order given; the other columns have no say in what counts as a repeat.
  const rows = Array.from({ length: bottom - top + 1 }, (_, at) => columns.map(col => cells.get(`${top + at}:${col}`)));
  let kept: readonly number[];
  try {
    kept = rowsStaying(rows);
  } catch (fault) {
    // Only a value that cannot be compared turns into a refusal. Any other fault is thrown on.
    if (!(fault instanceof Unsupported)) throw fault;
    return refused(`This block cannot be compared here yet: it means ${fault.message}.`);
  }
  const removed = rows.length - kept.length;
  // Answered before anything is written, so no change is recorded when nothing repeats.
  if (removed === 0) {
    return { ok: true, removed, left: kept.length, said: 'No repeats found. Nothing was removed.' };
  }

  const data = { ...area, top };
  const joined = rail.mergesOf(part).find(one => meets(one, data));
  const carried = joined
    ? `${areaText(joined)} is a merged area. Removing repeats among merged cells is not built yet: separate them first.`
    : rail.carriedProblem(key, data);
  if (carried) return refused(carried);

  const grid: (PasteItem | null)[][] = [];
  for (const at of rows.keys()) {
    const from = kept[at];
    const line: (PasteItem | null)[] = [];
    for (let col = left; col <= right; col++) {
      if (from === at) line.push(null);
      else if (from === undefined) line.push({ value: { kind: 'blank', v: null }, need: PLAIN });
      else {
        const content = rail.contentAt(key, top + from, col);
        if (content.why !== undefined) return refused(content.why);
        const { value: was } = content;
        // A formula moves up by at - from rows, so one going from index 2 to index 1 is translated
        // by -1 row and 0 columns.
        const value: EntryValue =
          was.kind === 'f' ? { ...was, text: translateFormula(was.text, at - from, 0).text } : was;
        line.push({ value, need: rail.needOf(key, top + from, col) });
      }
    }
    grid.push(line);
  }
  const extra = { removed, block: area };
  const answer = rail.paste(key, top, left, grid, {
    how: 'repeats',
    today: session.today,
    extra,
  });
  if (!answer.ok) return refused(answer.why);
  // Each row starts as gone, and the kept ones then overwrite that, so the order of these two
  // steps matters. With top 2 and kept [0, 2, 3]: 2 stays 2, 3 is gone, 4 goes to 3, 5 to 4, and 6
  // is gone.
  const went = new Map<number, number | null>(rows.map((_, at) => [top + at, null]));
  for (const [at, from] of kept.entries()) went.set(top + from, top + at);
  const { id } = answer.entry;
  // Given the id of the paste's entry, so what goes along with the rows is tied to that same
  // change.
  rail.carry(key, { block: data, across: false, to: went }, id);
  const made = { removed, left: kept.length, said: saidOf(removed, kept.length), block: areaText(area) };
  return done(session, moveWithRows(session, key, data, went, id) ? { ...made, relayout: true } : made);
}

export const repeatMembers = { removeRepeats };
