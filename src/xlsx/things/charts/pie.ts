/** Pies and rings: the first series alone, its slices clockwise from the top. */
import { arc, type Canvas, LEAST, type Place, shareOfArea, step } from './canvas.ts';
import { pointColour } from './colours.ts';
import { categoryText } from './legend.ts';
import { lineColour, lineWidth } from './looks.ts';
import { within } from './scale.ts';
import { lineOf, widthOf } from './text.ts';
import type { Box, GroupNow, PlotDrawn, PlotTools, PointBox, PointLabel, SeriesNow } from './types.ts';

const TURN = 2 * Math.PI;

type Ring = { readonly cx: number; readonly cy: number; readonly r: number; readonly hole: number };

const onRing = ({ cx, cy }: Ring, r: number, angle: number): Place => [
  cx + r * Math.sin(angle),
  cy - r * Math.cos(angle),
];

export function drawPie(group: GroupNow, outer: Box, canvas: Canvas, tools: PlotTools): PlotDrawn {
  const series = group.series[0]!;
  const { theme } = tools.context;
  const values = series.nums.map(value => Math.max(0, value ?? 0));
  // Shares of the largest: very large numbers still have a sum.
  const largest = values.reduce((most, value) => Math.max(most, value), 0);
  const total = largest === 0 ? 0 : values.reduce((sum, value) => sum + value / largest, 0);

  const labels = series.labels;
  const isSaid = ({ value, percent, category }: PointLabel): boolean => value || percent || category;
  const said = labels !== null && [labels, ...(labels.single?.values() ?? [])].some(isSaid) ? labels : null;
  // A place given to the slices themselves leaves no room for what is written round them.
  const given = tools.model.plotLayout?.inner ? shareOfArea(tools.model.plotLayout, tools.area) : null;
  const { x, y, w, h } = given ?? outer;
  const side = Math.max(LEAST, Math.min(w, h) - (given === null ? 2.316 * (said?.text.size ?? 0) : 0));
  const inner = { x: x + (w - side) / 2, y: y + (h - side) / 2, w: side, h: side };
  const r = side / 2;
  const hole = group.kind === 'doughnut' ? (r * within(group.holeSize || 50, 10, 90)) / 100 : 0;
  const ring = { cx: inner.x + r, cy: inner.y + r, r, hole };
  const pen = { stroke: lineColour(series), sw: lineWidth(series, 0.75) };

  const points: PointBox[] = [];
  let from = ((group.firstSliceAng % 360) / 360) * TURN;
  for (const [i, value] of values.entries()) {
    if (value === 0) continue;
    const to = from + (value / largest / total) * TURN;
    const fill = pointColour(series, i, theme);
    canvas.path(slice(ring, from, to), fill, pen);
    points.push({ series: 0, i, fill, from, to, box: sectorBox(ring.cx, ring.cy, r, hole, from, to) });
    from = to;
  }
  if (said !== null) {
    for (const point of points) {
      const label = said.single?.get(point.i) ?? said;
      if (isSaid(label)) drawLabel(canvas, series, label, ring, point, tools);
    }
  }
  return { ok: true, inner, scale: null, x: null, points: () => points };
}

function slice(ring: Ring, from: number, to: number): string {
  const { cx, cy, r, hole } = ring;
  const at = (radius: number, angle: number) => onRing(ring, radius, angle);
  if (TURN - (to - from) <= 1e-9) {
    const circle = (radius: number, clockwise: boolean): string => {
      const [left, right] = [[cx - radius, cy] as const, [cx + radius, cy] as const];
      return `${step('M', left, 3)}${arc(radius, false, right, clockwise)}${arc(radius, false, left, clockwise)}Z`;
    };
    return circle(r, true) + (hole > 0 ? circle(hole, false) : '');
  }
  const large = to - from > Math.PI;
  const rim = `${step(hole > 0 ? 'M' : 'L', at(r, from), 3)}${arc(r, large, at(r, to))}`;
  if (hole === 0) return `${step('M', [cx, cy], 3)}${rim}Z`;
  return `${rim}${step('L', at(hole, to), 3)}${arc(hole, large, at(hole, from), false)}Z`;
}

/** The box round a slice's corners, as Excel tells it: how far its rim reaches between them does not count. */
function sectorBox(cx: number, cy: number, r: number, hole: number, from: number, to: number): Box {
  const ring = { cx, cy, r, hole };
  const corners = [onRing(ring, r, from), onRing(ring, r, to)];
  if (hole > 0) corners.push(onRing(ring, hole, from), onRing(ring, hole, to));
  else corners.push([cx, cy]);
  const [xs, ys] = [corners.map(([x]) => x), corners.map(([, y]) => y)];
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  return { x, y, w: Math.max(...xs) - x, h: Math.max(...ys) - y };
}

/** In a ring half-way between its edges, in a pie just inside the rim. */
function drawLabel(
  canvas: Canvas,
  series: SeriesNow,
  said: PointLabel,
  ring: Ring,
  { i, from = 0, to = 0 }: PointBox,
  { format, model }: PlotTools,
): void {
  const words = [
    ...(said.category ? [categoryText(series, i, format)] : []),
    ...(said.value ? [format(series.nums[i]!, said.format ?? series.val?.format ?? null)] : []),
    ...(said.percent ? [format((to - from) / TURN, '0%')] : []),
  ].join(', ');
  const middle = (from + to) / 2;
  const look = said.text;
  const reach = (Math.abs(Math.sin(middle)) * widthOf(words, look) + Math.abs(Math.cos(middle)) * lineOf(look)) / 2;
  const radius = ring.hole > 0 ? (ring.r + ring.hole) / 2 : Math.max(0.35 * ring.r, ring.r - reach - 2.4);
  const colour = look.color ?? (model.modern ? '#404040' : '#000000');
  canvas.words(onRing(ring, radius, middle), words, look, colour, { anchor: 'middle' });
}
