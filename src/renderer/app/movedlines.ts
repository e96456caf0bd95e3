/**
 * Where a row or column is, whatever was put in and taken out before it since, in whichever order that was taken back. A
 * line is known by where the opened file has it, or by its place among the lines that a change put in.
 */
import type { ChangeRecord, LinesMoved } from '../../bridge/types.ts';

export type Line = {
  /** The change that put it in, and at which of its places; null for a line of the file. */
  readonly madeBy: string | null;
  readonly at: number;
};

/** A change of lines with a name that it keeps. */
type Move = LinesMoved & { readonly by: string };

/** What standing changes put in and took out on a sheet, the oldest first. */
export const movesOn = (changes: readonly ChangeRecord[], sheet: number): readonly Move[] =>
  changes
    .toReversed()
    .flatMap(({ id, moved = [] }) => moved.map((move, place) => ({ ...move, by: `${id}:${place}` })))
    .filter(move => move.sheet === sheet);

/** Another one once rows or columns were put in or taken out, or that was taken back. */
export const linesMark = (changes: readonly ChangeRecord[]): string =>
  changes.flatMap(({ id, moved }) => (moved ? `${id} ${JSON.stringify(moved)}` : [])).join();

/** Which line stands at a place now. */
export function lineAt(place: number, axis: Move['axis'], moves: readonly Move[]): Line {
  let at = place;
  for (const move of moves.toReversed()) {
    if (move.axis !== axis || at < move.at) continue;
    if (!move.insert) at += move.count;
    else if (at >= move.at + move.count) at -= move.count;
    else return { madeBy: move.by, at: at - move.at };
  }
  return { madeBy: null, at };
}

/** Where a line is now; null while it is gone. */
export function placeOf({ madeBy, at: from }: Line, axis: Move['axis'], moves: readonly Move[]): number | null {
  const maker = moves.findIndex(({ by }) => by === madeBy);
  if (madeBy !== null && maker < 0) return null;
  let at = maker < 0 ? from : moves[maker]!.at + from;
  for (const move of moves.slice(maker + 1)) {
    if (move.axis !== axis || at < move.at) continue;
    if (move.insert) at += move.count;
    else if (at < move.at + move.count) return null;
    else at -= move.count;
  }
  return at;
}
