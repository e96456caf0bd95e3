/** Notes that go along with cells copied whole: each in a box of its own where it goes, over whatever note stood there. */
import { areaAt } from '../../xlsx/formula/areaindex.ts';
import { cellsIn, inArea, sameArea } from '../../xlsx/rail/areas.ts';
import type { Rail } from '../../xlsx/rail/index.ts';
import type { NoteEntry } from '../../xlsx/rail/types/entries.ts';
import type { Area, CellPlace } from '../../xlsx/read/types.ts';
import { cellRef } from '../../xlsx/read/view.ts';
import { type GoesAlong, heightOf, joinedInside, NOTHING_ALONG, widthOf } from './copies.ts';
import { boxesOn } from './notebox.ts';
import { railOf, refused } from './steps.ts';
import type { Refusal, SessionState, SheetKey } from './types.ts';

type Put = { readonly row: number; readonly col: number; readonly now: NoteEntry['now'] };

/** Blocks copied, which go in one under the other, and where that is. */
type From = { readonly key: SheetKey; readonly pieces: readonly Area[] };
type To = { readonly key: SheetKey; readonly area: Area };

/** What stands on the cells copied, each with its place where these go in. */
export function standingOn<On extends CellPlace>(
  { pieces }: From,
  { area }: To,
  all: readonly On[],
): readonly { readonly one: On; readonly row: number; readonly col: number }[] {
  let { top } = area;
  const tops = new Map<Area, number>();
  for (const piece of pieces) {
    tops.set(piece, top);
    top += heightOf(piece);
  }
  return all.flatMap(one => {
    const piece = areaAt(pieces, one.row, one.col);
    return piece ? { one, row: tops.get(piece)! + one.row - piece.top, col: area.left + one.col - piece.left } : [];
  });
}

/** Whether the cells go in a single time. Joined cells are one, and what stands on them is on their first. */
export function isOnce(rail: Rail, { pieces }: From, { key, area }: To): boolean {
  const [piece] = pieces;
  const height = pieces.reduce((rows, one) => rows + heightOf(one), 0);
  if (height === heightOf(area) && widthOf(piece!) === widthOf(area)) return true;
  return height === 1 && cellsIn(piece!) === 1 && joinedInside(rail, key, area).some(one => sameArea(one, area));
}

/**
 * Works out the notes of a block of cells copied onto another, or why they cannot go along: everything is asked before the
 * cells go in.
 */
export function notesCopied(session: SessionState, from: From, to: To): GoesAlong | Refusal {
  const rail = railOf(session);
  const there = rail.notesNow(to.key).filter(note => inArea(note, to.area));
  const copied = standingOn(from, to, rail.notesNow(from.key));
  const [first] = [...copied.map(({ one }) => one), ...there];
  if (!first) return NOTHING_ALONG;
  const problem = rail.notesProblem(to.key);
  if (problem) return refused(problem);
  if (copied.length > 0 && !isOnce(rail, from, to)) {
    return refused(
      `${first.ref} has a note. Pasting cells with notes more than once over is not built yet: paste them once.`,
    );
  }
  for (const { row, col } of copied) {
    const talked = rail.otherOn(to.key, cellRef(row, col), 'note');
    if (talked) return refused(talked);
  }
  const taken = new Set(copied.map(({ row, col }) => `${row}:${col}`));
  const plan: Put[] = there.flatMap(({ row, col }) => (taken.has(`${row}:${col}`) ? [] : [{ row, col, now: null }]));
  const boxAt = copied.length > 0 ? boxesOn(session, to.key) : () => null;
  for (const { one, row, col } of copied) {
    const box = boxAt(row, col);
    if (box === null) {
      return refused("Where a copied note's box would go could not be worked out, so nothing is pasted.");
    }
    plan.push({ row, col, now: { ...rail.noteToCarry(from.key, one), box } });
  }
  return {
    ok: true,
    any: true,
    put: group => {
      for (const { row, col, now } of plan) rail.setNote(to.key, row, col, now, group);
    },
  };
}
