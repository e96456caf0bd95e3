/**
 * A pie with depth: a disc that is looked at from the front and above, what is near being larger than what is far. Places
 * are first those of a flat pie.
 */

import { blend } from '../../read/looks.ts';
import { type Canvas, type Place, pathThrough } from './canvas.ts';
import type { Box, ChartEffects, Stroke } from './types.ts';

/** How much nearer things grow, as a share at the rim, and what that leaves of the disc's height. */
const NEARER = 0.2;
const FLATTER = 0.93;
/** How thick the disc is, in radiuses. */
const THICK = 0.262;
/** Strokes of an arc, to a full turn. */
const STROKES = 120;

const TURN = 2 * Math.PI;

/** The middle and the radius of the flat pie, and how far it is tilted towards whoever looks, in degrees. */
export type Disc = { readonly cx: number; readonly cy: number; readonly r: number; readonly tilt: number };

/** How high the disc is seen, as a share of its width. */
export const flatness = (tilt: number): number => FLATTER * Math.sin((tilt / 180) * Math.PI);
const thickness = ({ r, tilt }: Disc): number => r * THICK * Math.cos((tilt / 180) * Math.PI);

/** The largest disc that has room in a box. */
export function discIn({ x, y, w, h }: Box, tilt: number): Disc {
  const [wide, back, front] = [
    1 / Math.sqrt(1 - NEARER ** 2),
    flatness(tilt) / (1 + NEARER),
    flatness(tilt) / (1 - NEARER),
  ];
  const high = back + front + thickness({ cx: 0, cy: 0, r: 1, tilt });
  const r = Math.min(w / (2 * wide), h / high);
  return { cx: x + w / 2, cy: y + (h - high * r) / 2 + back * r, r, tilt };
}

/** Where a place of the flat pie is seen; what lies in front of the disc stands below its edge. */
export function seenOn(disc: Disc, [x, y]: Place): Place {
  const [across, down] = [(x - disc.cx) / disc.r, (y - disc.cy) / disc.r];
  const nearer = 1 / (1 - NEARER * Math.min(2, Math.max(-2, down)));
  const beyond = down > 0 && Math.hypot(across, down) > 1 ? thickness(disc) : 0;
  return [disc.cx + across * nearer * disc.r, disc.cy + down * nearer * flatness(disc.tilt) * disc.r + beyond];
}

type Slice = { readonly from: number; readonly to: number; readonly middle: Place; readonly fill: string | null };

/** A slice's top, and before it as much of its edge as shows. */
export function drawTilted(
  canvas: Canvas,
  disc: Disc,
  { from, to, middle, fill }: Slice,
  pen: Stroke,
  effects: ChartEffects,
): void {
  const [dx, dy] = [middle[0] - disc.cx, middle[1] - disc.cy];
  const at = (angle: number): Place => {
    // A hair within the rim: what is beyond it stands lower.
    const r = disc.r * 0.9999;
    const [x, y] = seenOn(disc, [disc.cx + r * Math.sin(angle), disc.cy - r * Math.cos(angle)]);
    return [x + dx, y + dy * flatness(disc.tilt)];
  };
  const arcOf = (a: number, b: number): readonly Place[] => {
    const steps = Math.max(1, Math.ceil(((b - a) / TURN) * STROKES));
    return Array.from({ length: steps + 1 }, (_, i) => at(a + ((b - a) * i) / steps));
  };
  const deep = thickness(disc);
  // The front is the lower half, which a slice that goes past the top may reach twice.
  for (const turn of [0, TURN]) {
    const [a, b] = [Math.max(from, turn + TURN / 4), Math.min(to, turn + (3 * TURN) / 4)];
    if (b <= a || fill === null) continue;
    const edge = arcOf(a, b);
    const wall = [...edge, ...edge.toReversed().map(([x, y]): Place => [x, y + deep])];
    canvas.path(pathThrough(wall, true), fill, pen, { shades: wallShades(fill, Math.sin(b), Math.sin(a)) });
  }
  const whole = to - from >= TURN - 1e-9;
  const centre: Place = [disc.cx + dx, disc.cy + dy * flatness(disc.tilt)];
  canvas.path(pathThrough(whole ? arcOf(from, to) : [centre, ...arcOf(from, to)], true), fill, pen, effects);
}

/** The light comes from the left: so much of it is left at either side. */
const LIT = { left: 0.8, right: 0.35 };

function wallShades(fill: string, left: number, right: number): ChartEffects['shades'] {
  const litAt = (x: number): string =>
    blend(fill.slice(0, 7), '#000000', LIT.left + ((x + 1) / 2) * (LIT.right - LIT.left)) + fill.slice(7);
  return {
    to: 0,
    scaled: true,
    stops: [
      [0, litAt(left)],
      [1, litAt(right)],
    ],
  };
}
