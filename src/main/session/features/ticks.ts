/** Tick boxes put on the chosen cells: of a filtered list, on the rows that show. */
import type { Area } from '../../../xlsx/read/types.ts';
import { noneShows, piecesOf, scattered } from '../shownrows.ts';
import { ended, railOf, refused } from '../steps.ts';
import type { SessionAnswer, SessionState, SheetKey } from '../types.ts';

export const tickMembers = (session: SessionState) => ({
  ticks: (key: SheetKey, area: Area): SessionAnswer => {
    const pieces = piecesOf(session, key, area);
    if (pieces.length === 0) return noneShows(area);
    const apart = scattered(pieces, area);
    return apart === null
      ? ended(session, railOf(session).ticks(key, area, pieces), { relayout: true })
      : refused(apart);
  },
});
