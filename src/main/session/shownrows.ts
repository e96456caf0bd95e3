/**
 * Lists with rows that a sift keeps out of sight. What a person does to such a list is about the rows that show, as in
 * Excel: they alone are copied, emptied and formatted. What cannot be done to them alone is refused, so that nothing a
 * person does not see is written over.
 */
import { wholeKind } from '../../xlsx/rail/areas.ts';
import { areaText } from '../../xlsx/read/areas.ts';
import { firstRowFrom } from '../../xlsx/read/ordered.ts';
import type { Area } from '../../xlsx/read/types.ts';
import { positionOf, type Refused, railOf, refused } from './steps.ts';
import type { SessionState, SheetKey } from './types.ts';

/** Each piece is a change of its own inside the one that is listed; more of them are changed together, where that can be. */
const MOST_APART = 40;
const MOST_PIECES = 300;

/** The pieces of a block that show; the block itself where no sift keeps back any of its rows. */
export function piecesOf(session: SessionState, key: SheetKey, area: Area): readonly Area[] {
  const rows = session.prep.reader.sheet(positionOf(session, key))?.rows ?? [];
  const near = rows.slice(firstRowFrom(rows, area.top), firstRowFrom(rows, area.bottom + 1));
  const hides = near.some(({ hidden }) => hidden);
  const pieces = hides ? railOf(session).shownPieces(key, area) : [area];
  return pieces.length === 0 ? [area] : pieces;
}

/** The rows of something put into a block, without those that no piece shows: their cells stay as they are. */
export function onlyShown<Cell>(
  rows: readonly (readonly Cell[])[],
  { top }: Area,
  pieces: readonly Area[],
): readonly (readonly Cell[])[] {
  const shown: (readonly Cell[])[] = rows.map(() => []);
  for (const piece of pieces) {
    for (let row = piece.top; row <= piece.bottom; row++) shown[row - top] = rows[row - top] ?? [];
  }
  return shown;
}

/** Why a block that shows in so many pieces is not changed piece by piece, or null. */
export const scattered = ({ length }: readonly Area[], area: Area): string | null =>
  length > MOST_PIECES
    ? `A sift leaves ${length} separate pieces of ${areaText(area)} showing. This app changes up to ${MOST_PIECES} at a time: choose fewer rows.`
    : null;

/** An answer that is no refusal. */
export type Stood<Answer> = Extract<Answer, { readonly ok: true }>;

/**
 * Changes the pieces of a block that show, as one change on the list; `together` does it to very many of them at once, or
 * answers null.
 */
export function changeShown<Answer extends { readonly ok: true } | Refused>(
  session: SessionState,
  key: SheetKey,
  area: Area,
  change: (piece: Area) => Answer,
  together: (pieces: readonly Area[]) => Answer | null = () => null,
): readonly Stood<Answer>[] | Refused {
  const pieces = piecesOf(session, key, area);
  const atOnce = pieces.length > MOST_APART ? together(pieces) : null;
  if (atOnce !== null) return atOnce.ok ? [atOnce as Stood<Answer>] : refused(atOnce.why);
  const answers: Stood<Answer>[] = [];
  const each = (): { readonly ok: true } | Refused => {
    for (const piece of pieces) {
      const answer = change(piece);
      if (!answer.ok) return answer;
      answers.push(answer as Stood<Answer>);
    }
    return { ok: true };
  };
  const apart = scattered(pieces, area);
  if (apart !== null) return refused(apart);
  const made = pieces.length === 1 ? each() : railOf(session).together(null, each);
  return made.ok ? answers : refused(made.why);
}

/** Why a block cannot be changed as a whole: `doing` is what would be done to its rows out of sight. */
export function outOfSight(session: SessionState, key: SheetKey, area: Area, doing: string): string | null {
  const pieces = piecesOf(session, key, area);
  const [first] = pieces;
  if (pieces.length === 1 && first?.top === area.top && first.bottom === area.bottom) return null;
  const block = wholeKind(area) === 'rows' ? `rows ${area.top} to ${area.bottom}` : areaText(area);
  return `A sift keeps some of ${block} out of sight, and ${doing} too. Choose rows that follow one another without a gap in their numbers.`;
}
