/** Notes that go along with cells copied whole: each in a box of its own where it goes, over whatever note stood there. */
import { areaAt } from '../../xlsx/formula/areaindex.ts';
import { cellsIn, inArea, sameArea } from '../../xlsx/rail/areas.ts';
import type { NoteNow } from '../../xlsx/rail/features/notes.ts';
import type { NoteEntry } from '../../xlsx/rail/types/entries.ts';
import type { Area } from '../../xlsx/read/types.ts';
import { cellRef } from '../../xlsx/read/view.ts';
import { heightOf, joinedInside, widthOf } from './copies.ts';
import { boxesOn } from './notebox.ts';
import { type Refused, railOf, refused } from './steps.ts';
import type { SessionState, SheetKey } from './types.ts';

type Put = { readonly row: number; readonly col: number; readonly now: NoteEntry['now'] };

/** What a copy does to the notes where it goes in. */
type NotesCopied = {
  readonly ok: true;
  readonly any: boolean;
  /** Puts them in as members of the paste that carries them. */
  readonly put: (group: number) => void;
};

const NOTHING: NotesCopied = { ok: true, any: false, put: () => {} };

/**
 * Works out the notes of a block of cells copied onto another, or why they cannot go along: everything is asked before the
 * cells go in. `pieces` are the blocks copied, which go in one under the other.
 */
export function notesCopied(
  session: SessionState,
  from: { readonly key: SheetKey; readonly pieces: readonly Area[] },
  to: { readonly key: SheetKey; readonly area: Area },
): NotesCopied | Refused {
  const rail = railOf(session);
  const there = rail.notesNow(to.key).filter(note => inArea(note, to.area));
  const copied: { readonly note: NoteNow; readonly row: number; readonly col: number }[] = [];
  let { top } = to.area;
  const tops = new Map<Area, number>();
  for (const piece of from.pieces) {
    tops.set(piece, top);
    top += heightOf(piece);
  }
  for (const note of rail.notesNow(from.key)) {
    const piece = areaAt(from.pieces, note.row, note.col);
    if (!piece) continue;
    copied.push({ note, row: tops.get(piece)! + note.row - piece.top, col: to.area.left + note.col - piece.left });
  }
  const [first] = [...copied.map(({ note }) => note), ...there];
  if (!first) return NOTHING;
  const problem = rail.notesProblem(to.key);
  if (problem) return refused(problem);
  const [piece] = from.pieces;
  const isOnce =
    (top - 1 === to.area.bottom && widthOf(piece!) === widthOf(to.area)) ||
    // Joined cells are one, whose note is on its first.
    (cellsIn(piece!) === 1 && joinedInside(rail, to.key, to.area).some(one => sameArea(one, to.area)));
  if (copied.length > 0 && !isOnce) {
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
  for (const { note, row, col } of copied) {
    const box = boxAt(row, col);
    if (box === null) {
      return refused("Where a copied note's box would go could not be worked out, so nothing is pasted.");
    }
    plan.push({ row, col, now: { ...rail.noteToCarry(from.key, note), box } });
  }
  return {
    ok: true,
    any: true,
    put: group => {
      for (const { row, col, now } of plan) rail.setNote(to.key, row, col, now, group);
    },
  };
}
