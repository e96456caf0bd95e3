/**
 * What a change taken back before newer ones would bring back wrongly. Cells cut, or joined, since then were cut and joined
 * without it: a formula would read the places that its cells have left, a value would lie under joined cells unseen.
 */
import { areaRef, eachCellOf, refOf, sameArea } from './areas.ts';
import { contentAt } from './contents.ts';
import { calcSheetName, sheetInfo } from './identity.ts';
import { keyOfEntry } from './kinds.ts';
import { type CellMove, type RewrittenCell, rewritesFor } from './moved.ts';
import { inOrder } from './state.ts';
import type { CellKey, PasteEntry, RailEntry, RailState } from './types.ts';
import { sheetRef } from './words.ts';

/**
 * Asked before a change and its members are taken back; the question it answers is asked once they are, and gives a
 * sentence, or null.
 */
export function broughtBackWrongly(rail: RailState, change: readonly RailEntry[]): () => string | null {
  const since = change.reduce((oldest, { id }) => Math.min(oldest, id), Number.POSITIVE_INFINITY);
  const own = new Set(change);
  const moves = inOrder(rail, 'paste').flatMap(entry => {
    const move = entry.id > since && !own.has(entry) ? moveOf(entry) : null;
    return move ? [{ entry, move, before: readersOfLeft(rail, move) }] : [];
  });
  return () => {
    for (const { entry, move, before } of moves) {
      // A move onto a sheet goes with the sheet.
      if (!rail.entries.has(keyOfEntry(entry))) continue;
      for (const [key, { sheet, row, col }] of readersOfLeft(rail, move)) {
        if (before.has(key)) continue;
        const where = `${sheetRef(calcSheetName(rail, sheet))}!${refOf(row, col)}`;
        return `The formula in ${where} would come back reading cells that were moved since. Take the move back first.`;
      }
    }
    return coveredCell(rail, change, since);
  };
}

function moveOf({ how, from, fromSheet, sheet, area }: PasteEntry): CellMove | null {
  if (how !== 'move' || typeof from !== 'object') return null;
  const [dr, dc] = [area.top - from.top, area.left - from.left];
  return { from, dr, dc, source: fromSheet ?? sheet, target: sheet, landed: area };
}

/** The formulas that a move would rewrite if it were made now: none that stood when it was. */
function readersOfLeft(rail: RailState, move: CellMove): ReadonlyMap<CellKey, RewrittenCell> {
  // The sheet that the cells came from may have gone since.
  if (!sheetInfo(rail, move.source) || !sheetInfo(rail, move.target)) return new Map();
  const rewrites = rewritesFor(rail, move);
  return rewrites.ok ? rewrites.staying : new Map();
}

function coveredCell(rail: RailState, change: readonly RailEntry[], since: number): string | null {
  const joined = [
    ...inOrder(rail, 'merge').filter(entry => entry.id > since),
    ...change.filter(entry => entry.kind === 'unmerge'),
  ];
  for (const { sheet, part, areas } of joined) {
    if (!sheetInfo(rail, sheet)) continue;
    for (const area of rail.ask.mergesNow(rail, part)) {
      if (!areas.some(one => sameArea(one, area))) continue;
      let covered: string | null = null;
      eachCellOf(area, (row, col) => {
        if (covered !== null || (row === area.top && col === area.left)) return;
        const held = contentAt(rail, sheet, row, col);
        if (held.why !== undefined || held.value.kind !== 'blank') covered = refOf(row, col);
      });
      if (covered !== null) {
        return `${covered} would hold something that nobody sees under the joined cells ${areaRef(area)}. So this change cannot be taken back here.`;
      }
    }
  }
  return null;
}
