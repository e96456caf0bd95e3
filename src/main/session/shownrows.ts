/**
 * Lists with rows that a sift keeps out of sight. What a person does to such a list is about the rows that show, as in
 * Excel: they alone are copied, emptied and formatted. What cannot be done to them alone is refused, so that nothing a
 * person does not see is written over.
 */
import { counted } from '../../xlsx/numbers/drawnumber.ts';
import { wholeKind } from '../../xlsx/rail/areas.ts';
import { areaText } from '../../xlsx/read/areas.ts';
import { firstRowFrom } from '../../xlsx/read/ordered.ts';
import type { Area } from '../../xlsx/read/types.ts';
import { positionOf } from './addresses.ts';
import { rowsWords } from './changewords.ts';
import { railOf, refused } from './steps.ts';
import type { Refusal, SessionState, SheetKey } from './types.ts';

/** Each piece is a change of its own inside the one that is listed; more of them are changed together, where that can be. */
const MOST_APART = 40;
const MOST_PIECES = 300;

/** The pieces of a block that show, none where no row does; the block itself where no sift keeps back any of its rows. */
export function piecesOf(session: SessionState, key: SheetKey, area: Area): readonly Area[] {
  const { rows = [], format } = session.prep.reader.sheet(positionOf(session, key)) ?? {};
  const near = rows.slice(firstRowFrom(rows, area.top), firstRowFrom(rows, area.bottom + 1));
  const hides = format?.zeroHeight === true || near.some(({ hidden }) => hidden);
  return hides ? railOf(session).shownPieces(key, area) : [area];
}

/** The pieces of a block that show, for who only reads them: one out of sight is read whole. */
export function piecesRead(session: SessionState, key: SheetKey, area: Area): readonly Area[] {
  const pieces = piecesOf(session, key, area);
  return pieces.length === 0 ? [area] : pieces;
}

const blockWords = (area: Area): string =>
  wholeKind(area) === 'rows' ? rowsWords(area.top, area.bottom - area.top + 1) : areaText(area);

/** The answer to a change of cells of which nobody sees one. */
export const noneShows = (area: Area): Refusal =>
  refused(`A sift keeps all of ${blockWords(area)} out of sight, so nothing was changed. Clear the sift first.`);

/** Says that rows out of sight were written over as well, as Excel does it without a word; null where none were. */
export function hiddenSaid(pieces: readonly Area[], { top, bottom }: Area): string | null {
  const rows = bottom - top + 1 - pieces.reduce((sum, piece) => sum + piece.bottom - piece.top + 1, 0);
  if (rows === 0) return null;
  return rows === 1
    ? '1 hidden row was changed too: a sift keeps it out of sight.'
    : `${counted(rows)} hidden rows were changed too: a sift keeps them out of sight.`;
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
export function changeShown<Answer extends { readonly ok: true } | Refusal>(
  session: SessionState,
  key: SheetKey,
  area: Area,
  change: (piece: Area) => Answer,
  together: (pieces: readonly Area[]) => Answer | null = () => null,
): readonly Stood<Answer>[] | Refusal {
  const pieces = piecesOf(session, key, area);
  if (pieces.length === 0) return noneShows(area);
  const atOnce = pieces.length > MOST_APART ? together(pieces) : null;
  if (atOnce !== null) return atOnce.ok ? [atOnce as Stood<Answer>] : refused(atOnce.why);
  const answers: Stood<Answer>[] = [];
  const each = (): { readonly ok: true } | Refusal => {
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
  return `A sift keeps ${pieces.length === 0 ? 'all' : 'some'} of ${blockWords(area)} out of sight, and ${doing} too. Choose rows that follow one another without a gap in their numbers.`;
}
