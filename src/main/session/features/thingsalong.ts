/**
 * Pictures, shapes and charts that go along with cells: with a record that is sorted, with a block that is cut or dragged.
 * Cells have those that lie in them for the most part, as nobody places a picture to the pixel. One that a person fixed to the
 * sheet stays.
 */
import { createHash } from 'node:crypto';
import type { ThingNow } from '../../../xlsx/rail/features/things.ts';
import { calledThing } from '../../../xlsx/rail/thingchecks.ts';
import type { Area } from '../../../xlsx/read/types.ts';
import { type Edges, markerAt, placeOf } from '../../../xlsx/things/edges.ts';
import type { ThingAnchor, ThingPlace } from '../../../xlsx/things/types.ts';
import { railOf } from '../steps.ts';
import type { SessionState, SheetKey } from '../types.ts';
import { type DrawnLines, linesNow, signed, spanFrom } from './things.ts';

type Lying = {
  readonly thing: ThingNow;
  readonly anchor: ThingAnchor;
  /** What it is measured by. */
  readonly edges: Edges;
  readonly place: ThingPlace;
};

/** The things of a sheet that go where their cells go, each with where it lies. */
function lying(session: SessionState, key: SheetKey, lines: DrawnLines): readonly Lying[] {
  const rail = railOf(session);
  return rail.thingsNow(key).flatMap(thing => {
    const { anchor, editAs } = thing;
    if (anchor === null || editAs === 'absolute' || rail.moveProblem(thing) !== null) return [];
    const edges = reachesOver(anchor, lines) ? lines.edges : lines.opened;
    return { thing, anchor, edges, place: placeOf(anchor, edges) };
  });
}

/**
 * Whether a thing begins and ends on rows that show, with hidden ones between them: it is as high as those that show. Any other
 * lies as it will once every row shows, so that one on a hidden row is that row's.
 */
function reachesOver(anchor: ThingAnchor, { hides }: DrawnLines): boolean {
  if ('size' in anchor || hides(anchor.from.row + 1)) return false;
  for (let row = anchor.from.row + 2; row <= anchor.to.row; row++) if (hides(row)) return true;
  return false;
}

function putAt(
  session: SessionState,
  key: SheetKey,
  { thing: { id }, anchor, edges, place: { off, ext } }: Lying,
  by: { readonly x: number; readonly y: number },
  { sized }: DrawnLines,
  group: number,
): void {
  const rail = railOf(session);
  const from = markerAt(Math.max(0, off.x + by.x), Math.max(0, off.y + by.y), edges);
  const at = 'size' in anchor ? sized(from, anchor.size) : spanFrom(from, ext, edges);
  rail.setThing(key, id, { ...(rail.thingNow(key, id) ?? rail.fileThingNow(key, id)), anchor: at }, group);
}

/** Of a thing's height or width, how much lies between two edges. */
const within = (start: number, size: number, first: number, last: number): number =>
  Math.min(start + size, last) - Math.max(start, first);

/**
 * Things that belong to a row of a block go where that `moved`, or with it where it is no more, as members of the change that
 * `group` leads. Whether any did.
 */
export function moveWithRows(
  session: SessionState,
  key: SheetKey,
  { left, right }: Area,
  moved: ReadonlyMap<number, number | null>,
  group: number,
): boolean {
  const rail = railOf(session);
  const lines = moved.size > 0 ? linesUnder(session, key) : null;
  let went = false;
  for (const one of lines ? lying(session, key, lines) : []) {
    const { edges, thing } = one;
    const { off, ext } = one.place;
    const middle = markerAt(off.x + ext.cx / 2, off.y + ext.cy / 2, edges);
    const row = ext.cy === 0 ? one.anchor.from.row + 1 : middle.row + 1;
    const to = (moved.has(row) ? moved.get(row) : row) ?? null;
    const isInRow = within(off.y, ext.cy, edges.row(row), edges.row(row + 1)) > ext.cy / 2 || ext.cy === 0;
    const isInBlock = middle.col + 1 >= left && middle.col + 1 <= right;
    if (to === row || !isInRow || !isInBlock) continue;
    if (to !== null) putAt(session, key, one, { x: 0, y: edges.row(to) - edges.row(row) }, lines!, group);
    else if (rail.removeProblem(key, thing) === null) rail.setThing(key, thing.id, null, group);
    else continue;
    went = true;
  }
  return went;
}

/** Things that lie in a block go with it where it is cut or dragged elsewhere on its sheet. Whether any did. */
export function moveWithCells(
  session: SessionState,
  key: SheetKey,
  from: Area,
  to: { readonly top: number; readonly left: number },
  group: number,
): boolean {
  const lines = linesUnder(session, key);
  const going = lines ? lying(session, key, lines).filter(one => liesIn(one, from)) : [];
  for (const one of going) {
    putAt(session, key, one, distance(one, from, to), lines!, group);
  }
  return going.length > 0;
}

/**
 * Pictures that lie in cells which are copied on their sheet are copied with them, as members of the change that `group` leads.
 * What else lies there stays, and is named in what this says.
 */
export function copyWithCells(
  session: SessionState,
  key: SheetKey,
  from: Area,
  to: Area,
  group: number,
): { readonly any: boolean; readonly said: string | null } {
  const rail = railOf(session);
  const lines = linesUnder(session, key);
  const there = lines ? lying(session, key, lines).filter(one => liesIn(one, from)) : [];
  if (there.length === 0) return { any: false, said: null };
  const isOnce = to.bottom - to.top === from.bottom - from.top && to.right - to.left === from.right - from.left;
  const mayPut = isOnce && (rail.lockStops(key, 'things', null) ?? rail.thingsProblem(key)) === null;
  const stays: Lying[] = [];
  for (const one of there) {
    const picture = mayPut && one.thing.kind === 'picture' ? rail.pictureAt(key, one.thing.id) : null;
    if (picture === null) {
      stays.push(one);
      continue;
    }
    const { bytes, ext, turn, like } = picture;
    const { off, ext: size } = one.place;
    const { x, y } = distance(one, from, to);
    const corner = markerAt(Math.max(0, off.x + x), Math.max(0, off.y + y), one.edges);
    const hash = createHash('sha256').update(bytes).digest('hex');
    const thing = {
      type: 'picture' as const,
      anchor: lines!.sized(corner, size),
      image: { hash, ext, bytes, ...(turn && { turn }) },
      ...(like === undefined ? {} : { like }),
    };
    rail.putThing(key, { ...thing, ...signed(session) }, group);
  }
  const [first, ...others] = stays;
  const which = first && `${calledThing(first.thing)}${others.length === 0 ? '' : ` and ${others.length} more`}`;
  const why = isOnce
    ? 'only pictures are copied with their cells'
    : 'pictures are copied with cells that are pasted once';
  const said = which
    ? `${which} ${others.length === 0 ? 'stays' : 'stay'} where ${others.length === 0 ? 'it is' : 'they are'}: ${why}.`
    : null;
  return { any: stays.length < there.length, said };
}

/** How far a thing goes with its own cell: the rows there may be of other heights. */
function distance(
  { edges: { col, row }, place: { off }, edges }: Lying,
  from: Pick<Area, 'top' | 'left'>,
  to: Pick<Area, 'top' | 'left'>,
): { readonly x: number; readonly y: number } {
  const corner = markerAt(off.x, off.y, edges);
  const [left, top] = [Math.max(from.left, corner.col + 1), Math.max(from.top, corner.row + 1)];
  return { x: col(left + to.left - from.left) - col(left), y: row(top + to.top - from.top) - row(top) };
}

/** A sheet's lines, where anything lies over them. */
const linesUnder = (session: SessionState, key: SheetKey): DrawnLines | null =>
  railOf(session).thingsNow(key).length > 0 ? linesNow(session, key) : null;

/** Said of things that stay where cells were which went to another sheet; null for none. */
export function leftBehind(session: SessionState, key: SheetKey, from: Area): string | null {
  const lines = linesUnder(session, key);
  const [first, ...others] = lines ? lying(session, key, lines).filter(one => liesIn(one, from)) : [];
  if (!first) return null;
  const name = calledThing(first.thing);
  return others.length === 0
    ? `${name} stays on its sheet: only cells go to another.`
    : `${name} and ${others.length} more stay on their sheet: only cells go to another.`;
}

function liesIn({ edges: { col, row }, place: { off, ext } }: Lying, { top, left, bottom, right }: Area): boolean {
  const across = within(off.x, ext.cx, col(left), col(right + 1));
  const down = within(off.y, ext.cy, row(top), row(bottom + 1));
  return across > 0 && down > 0 && across * down > (ext.cx * ext.cy) / 2;
}
