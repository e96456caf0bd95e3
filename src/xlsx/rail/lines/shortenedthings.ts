/**
 * The file's charts, pictures and shapes that grow and shrink with their cells, where one end of them lies among lines that
 * are deleted: as in Excel they then reach to the edge of these.
 */
import type { ThingAnchor } from '../../things/types.ts';
import { anchoredIn, isShortened, thingLines } from '../../write/shiftanchors.ts';
import { fileThingNow, thingsNow, thingsOfFile, thingsProblem } from '../features/things.ts';
import { framed } from '../frame.ts';
import { sheetInfo } from '../identity.ts';
import type { LineChange, SheetKey } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import { anchorAfter } from './placedbeside.ts';

/** One of the file's things, and where it is after a change. */
export type ThingPlaced = { readonly id: number; readonly anchor: ThingAnchor };

/** `places` from the last to the first, as they are carried out. Of a thing that was put elsewhere here its entry knows. */
export function shortenedThings(rail: RailState, key: SheetKey, places: readonly LineChange[]): readonly ThingPlaced[] {
  const part = sheetInfo(rail, key)?.part;
  const deleted = places.filter(({ insert }) => !insert);
  const drawing = part && deleted.length > 0 ? thingsOfFile(rail, part).drawing : null;
  if (drawing === null) return [];
  const cut = new Set(
    anchoredIn(framed(rail, drawing))?.flatMap(one =>
      deleted.some(place => isShortened(thingLines(one, place.axis), place)) ? (one.named().id ?? []) : [],
    ),
  );
  if (cut.size === 0 || thingsProblem(rail, key) !== null) return [];
  return thingsNow(rail, key).flatMap(({ id, made, tied, anchor }) => {
    if (!cut.has(id) || made || tied || anchor === null || fileThingNow(rail, key, id)?.anchor) return [];
    const now = deleted.reduce(anchorAfter, anchor);
    return hasRoom(now) ? [{ id, anchor: now }] : [];
  });
}

/** Several places together can take all that a thing lies on. */
function hasRoom(anchor: ThingAnchor): boolean {
  if ('size' in anchor) return true;
  const { from, to } = anchor;
  const isBefore = (line: number, off: number, end: number, endOff: number) =>
    line < end || (line === end && off < endOff);
  return isBefore(from.row, from.rowOff, to.row, to.rowOff) && isBefore(from.col, from.colOff, to.col, to.colOff);
}
