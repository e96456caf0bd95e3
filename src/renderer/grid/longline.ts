/**
 * The part of a very long line that one sheet of paper shows. A text of 32,767 letters runs over 300 of them, and the browser
 * would set all of it on each.
 */
import type { Piece } from './richtext.ts';
import type { Look } from './types.ts';

/** A line's pieces, where each begins, and last where the line ends. */
type Line = {
  readonly words: string;
  readonly font: string;
  readonly pieces: readonly Piece[];
  readonly edges: Float64Array;
};

/** What shows, and how far from its line's start it begins and from its end it ends. */
export type PartSeen = { readonly pieces: readonly Piece[]; readonly before: number; readonly after: number };

/** Shorter lines are set whole. */
const LONG = 1000;
/** About as many letters are placed together. */
const TOGETHER = 200;

/** Scripts written from right to left are set by the whole line. */
const LEFTWARD = /[\u0590-\u08ff\u200f\u202b\u202e\u2067\ufb1d-\ufdff\ufe70-\ufeff]/;

/** By a cell's look, the last line in it: the sheets of a job come one after the other. */
const lines = new WeakMap<Look, Line>();

/** Null for a line that is set whole. `seen` is counted from the line's start, in pixels. */
export function partSeen(
  words: string,
  look: Look,
  own: readonly Piece[] | null,
  seen: readonly [from: number, to: number],
  {
    fontFor,
    measureText,
  }: { readonly fontFor: (look: Look) => string; readonly measureText: (text: string, look: Look) => number },
): PartSeen | null {
  if (words.length <= LONG || LEFTWARD.test(words)) return null;
  const font = fontFor(look);
  let line = lines.get(look);
  if (line?.words !== words || line.font !== font) {
    const pieces = (own ?? [{ text: words, look, raised: null }]).flatMap(cutUp);
    const edges = new Float64Array(pieces.length + 1);
    for (const [at, piece] of pieces.entries()) edges[at + 1] = edges[at]! + measureText(piece.text, piece.look);
    lines.set(look, (line = { words, font, pieces, edges }));
  }
  const { pieces, edges } = line;
  let first = 0;
  while (first < pieces.length && edges[first + 1]! < seen[0]) first++;
  let end = first;
  while (end < pieces.length && edges[end]! <= seen[1]) end++;
  return { pieces: pieces.slice(first, end), before: edges[first]!, after: edges[pieces.length]! - edges[end]! };
}

/** A piece in parts that end after a blank where there is one, and never inside a letter. */
function cutUp(piece: Piece): Piece[] {
  const { text } = piece;
  const parts: Piece[] = [];
  for (let at = 0; at < text.length; ) {
    let end = Math.min(text.length, at + TOGETHER);
    if (end < text.length) {
      const blank = text.lastIndexOf(' ', end - 1);
      if (blank > at) end = blank + 1;
      else if (/[\udc00-\udfff]/.test(text[end]!)) end++;
    }
    parts.push({ ...piece, text: text.slice(at, end) });
    at = end;
  }
  return parts;
}
