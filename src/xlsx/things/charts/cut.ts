/** Lines and areas cut at the edges of a plot. */
import type { Place } from './canvas.ts';
import type { Box } from './types.ts';

/** A rounding's width outside still counts as inside. */
const EDGE = 0.01;

export const isInside = ([x, y]: Place, { x: left, y: top, w, h }: Box): boolean =>
  x >= left - EDGE && x <= left + w + EDGE && y >= top - EDGE && y <= top + h + EDGE;

/** The pieces of a line that lie within the box. */
export function cutLine(line: readonly Place[], box: Box): readonly (readonly Place[])[] {
  if (line.every(place => isInside(place, box))) return [line];
  const pieces: Place[][] = [];
  let piece: Place[] = [];
  for (const [i, to] of line.entries()) {
    const from = line[i - 1];
    const part = from === undefined ? null : segmentIn(from, to, box);
    if (part === null) continue;
    const [start, end] = part;
    const last = piece.at(-1);
    if (last === undefined || last[0] !== start[0] || last[1] !== start[1]) pieces.push((piece = [start]));
    piece.push(end);
  }
  return pieces;
}

function segmentIn([x1, y1]: Place, [x2, y2]: Place, { x, y, w, h }: Box): readonly [Place, Place] | null {
  const [dx, dy] = [x2 - x1, y2 - y1];
  let [from, to] = [0, 1];
  for (const [along, room] of [
    [-dx, x1 - x],
    [dx, x + w - x1],
    [-dy, y1 - y],
    [dy, y + h - y1],
  ] as const) {
    if (along === 0) {
      if (room < -EDGE) return null;
    } else if (along < 0) from = Math.max(from, room / along);
    else to = Math.min(to, room / along);
  }
  if (from > to) return null;
  const at = (share: number): Place => [x1 + dx * share, y1 + dy * share];
  return [from === 0 ? [x1, y1] : at(from), to === 1 ? [x2, y2] : at(to)];
}

/** What of an area lies within the box. */
export function cutArea(area: readonly Place[], { x, y, w, h }: Box): readonly Place[] {
  let left = area;
  for (const [axis, edge, sign] of [
    [0, x, 1],
    [0, x + w, -1],
    [1, y, 1],
    [1, y + h, -1],
  ] as const) {
    const depth = (place: Place): number => (place[axis] - edge) * sign;
    if (left.every(place => depth(place) >= 0)) continue;
    left = left.flatMap((to, i): readonly Place[] => {
      const from = left.at(i - 1)!;
      const [before, now] = [depth(from), depth(to)];
      if (before < 0 && now < 0) return [];
      const share = before / (before - now);
      const crossing: Place = [from[0] + (to[0] - from[0]) * share, from[1] + (to[1] - from[1]) * share];
      return before < 0 ? [crossing, to] : now < 0 ? [crossing] : [to];
    });
  }
  return left;
}
