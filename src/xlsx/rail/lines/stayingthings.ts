/**
 * The file's pictures that keep their size, where lines are put in or taken out under them. In Excel such a picture stays
 * where it begins, as large as it is; where that line goes, it begins with the next.
 */
import type { Corner, ThingAnchor } from '../../things/types.ts';
import { lastLine } from '../../write/refshift.ts';
import { type Anchored, anchoredIn, liesAcross, thingLines } from '../../write/shiftanchors.ts';
import { sheetParts } from '../../write/shiftparts.ts';
import { MAX_COL, MAX_ROW } from '../areas.ts';
import { fileThingNow, thingsNow, thingsProblem, thingsSet } from '../features/things.ts';
import { framed, openedView } from '../frame.ts';
import { sheetInfo } from '../identity.ts';
import { moveProblem } from '../thingchecks.ts';
import type { LineChange, SheetKey } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import { anchorAfter } from './placedbeside.ts';
import type { ThingPlaced } from './shortenedthings.ts';

/** As large a thing as one that lies somewhere, by its new first corner. */
type Sized = (from: Corner, was: ThingAnchor) => ThingAnchor;

/** `sizer` measures by the lines as they are drawn before the change; null where that cannot be worked out. */
export function stayingThings(
  rail: RailState,
  key: SheetKey,
  changes: readonly LineChange[],
  sizer: () => Sized | null,
): readonly ThingPlaced[] {
  if (!mayLieAcross(rail, key, changes)) return [];
  const across = thingsNow(rail, key).flatMap(thing => {
    const { id, made, editAs, anchor } = thing;
    if (made || editAs !== 'oneCell' || anchor === null || moveProblem(thing)) return [];
    // One that was put elsewhere here goes as its own change says.
    if (fileThingNow(rail, key, id)?.anchor) return [];
    const isAcross = (change: LineChange): boolean => {
      const last = 'size' in anchor ? null : anchor.to[change.axis] + 1;
      return liesAcross({ first: anchor.from[change.axis] + 1, last }, change);
    };
    const from = changes.some(isAcross) ? firstLeft(anchor.from, changes) : null;
    return from === null ? [] : [{ id, anchor, from }];
  });
  const sized = across.length > 0 && thingsProblem(rail, key) === null ? sizer() : null;
  if (sized === null) return [];
  const inTurn = changes.toSorted((a, b) => b.at - a.at);
  return across.map(({ id, anchor, from }) => ({ id, anchor: inTurn.reduce(anchorAfter, sized(from, anchor)) }));
}

/** Told by the corners, which a change of lines reads anyway: there can be tens of thousands of things. */
function mayLieAcross(rail: RailState, key: SheetKey, changes: readonly LineChange[]): boolean {
  const part = sheetInfo(rail, key)?.part;
  if (!part || thingsSet(rail, part).length > 0) return true;
  const { pkg } = openedView(rail);
  const { drawing } = sheetParts(pkg, part);
  const anchored = drawing === null || !pkg.has(drawing) ? [] : anchoredIn(framed(rail, drawing));
  const isAcross = (one: Anchored): boolean =>
    (one.editAs === 'oneCell' || one.to === null) &&
    changes.some(change => liesAcross(thingLines(one, change.axis), change));
  return anchored === null || anchored.some(isAcross);
}

/** A corner, or where the first line begins that is left after it; null where none is. */
function firstLeft(corner: Corner, changes: readonly LineChange[]): Corner | null {
  let from = corner;
  for (const change of changes.toSorted((a, b) => a.at - b.at)) {
    const { axis, at, insert } = change;
    const last = lastLine(change);
    if (insert || from[axis] + 1 < at || from[axis] + 1 > last) continue;
    if (last >= (axis === 'row' ? MAX_ROW : MAX_COL)) return null;
    from = { ...from, [axis]: last, [axis === 'row' ? 'rowOff' : 'colOff']: 0 };
  }
  return from;
}
