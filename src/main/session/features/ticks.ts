/** Tick boxes put on the chosen cells: of a filtered list, on the rows that show. */
import { noneShows, piecesOf, scattered } from '../shownrows.ts';
import { blockOn, ended, railOf, refused } from '../steps.ts';
import type { SessionAnswer, SessionState } from '../types.ts';

export const tickMembers = (session: SessionState) => ({
  ticks: (index: number, range: string): SessionAnswer => {
    const block = blockOn(session, index, range);
    if (!block.ok) return block;
    const { key, area } = block;
    const pieces = piecesOf(session, key, area);
    if (pieces.length === 0) return noneShows(area);
    const apart = scattered(pieces, area);
    return apart === null
      ? ended(session, railOf(session).ticks(key, area, pieces), { relayout: true })
      : refused(apart);
  },
});
