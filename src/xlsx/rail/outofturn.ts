/**
 * What a change taken back before newer ones would bring back wrongly. Cells cut, or joined, since then were cut and joined
 * without it: a formula would read the places that its cells have left, a value would lie under joined cells unseen.
 */
import { areasOver } from '../formula/areaindex.ts';
import type { Area, CellPlace } from '../read/types.ts';
import { areaRef, cellRef, eachCellOf, inArea, sameArea } from './areas.ts';
import { type CellMove, type RewrittenCell, rewritesFor } from './cells/moved.ts';
import { contentAt } from './contents.ts';
import { calcSheetName, sheetInfo } from './identity.ts';
import { keyOfEntry } from './kinds.ts';
import { inOrder } from './state.ts';
import type { CellKey, MergeEntry, PasteEntry, RailEntry, RailState, UnmergeEntry } from './types.ts';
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
        const where = `${sheetRef(calcSheetName(rail, sheet))}!${cellRef(row, col)}`;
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

/** A value that would lie under joined cells: one that comes back under newer ones, or one typed where older ones come back. */
function coveredCell(rail: RailState, change: readonly RailEntry[], since: number): string | null {
  const newer = inOrder(rail, 'merge').filter(entry => entry.id > since);
  const separated = change.filter(entry => entry.kind === 'unmerge');
  return coveredIn(rail, newer, heldUnder) ?? coveredIn(rail, separated, typedUnder);
}

function coveredIn(
  rail: RailState,
  entries: readonly (MergeEntry | UnmergeEntry)[],
  under: (rail: RailState, entry: MergeEntry | UnmergeEntry, area: Area) => string | null,
): string | null {
  for (const entry of entries) {
    if (!sheetInfo(rail, entry.sheet)) continue;
    for (const area of rail.ask.mergesNow(rail, entry.part)) {
      const covered = areasOver(entry.areas, area).some(one => sameArea(one, area)) ? under(rail, entry, area) : null;
      if (covered === null) continue;
      return `${covered} would hold something that nobody sees under the joined cells ${areaRef(area)}. So this change cannot be taken back here.`;
    }
  }
  return null;
}

const isFirst = ({ row, col }: CellPlace, { top, left }: Area): boolean => row === top && col === left;

function heldUnder(rail: RailState, { sheet }: MergeEntry | UnmergeEntry, area: Area): string | null {
  let covered: string | null = null;
  eachCellOf(area, (row, col) => {
    if (covered !== null || isFirst({ row, col }, area)) return;
    const held = contentAt(rail, sheet, row, col);
    if (held.why !== undefined || held.value.kind !== 'blank') covered = cellRef(row, col);
  });
  return covered;
}

/** What the file itself keeps under its joined cells has always been there. */
const typedUnder = (rail: RailState, { part }: MergeEntry | UnmergeEntry, area: Area): string | null =>
  inOrder(rail, 'value').find(
    entry => entry.part === part && entry.value.kind !== 'blank' && inArea(entry, area) && !isFirst(entry, area),
  )?.ref ?? null;
