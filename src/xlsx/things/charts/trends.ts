/** Trend lines: the curve of a kind that lies nearest to all points of a series, or their moving average. */
import { acrossAt } from './axes.ts';
import { type Canvas, type Place, pathThrough } from './canvas.ts';
import { cutLine } from './cut.ts';
import { lineColour, lineDashes, lineWidth } from './looks.ts';
import { type Footing, type Plot, xOf } from './plot.ts';
import type { ChartTrend, GroupNow, SeriesNow } from './types.ts';

type Point = readonly [x: number, y: number];
type Curve = (x: number) => number;

/** What each kind is called in a legend. */
const NAMES: ReadonlyMap<string, string> = new Map([
  ['linear', 'Linear'],
  ['exp', 'Expon.'],
  ['log', 'Log.'],
  ['power', 'Power'],
  ['poly', 'Poly.'],
  ['movingAvg', 'Per. Mov. Avg.'],
]);

export const trendName = ({ name, kind, period }: ChartTrend, { label }: SeriesNow): string =>
  name ?? `${kind === 'movingAvg' ? `${period} ` : ''}${NAMES.get(kind) ?? kind} (${label})`;

/** Strokes of a curve that is not straight. */
const STROKES = 60;

export function drawTrends(canvas: Canvas, plot: Plot, group: GroupNow, series: SeriesNow, footing: Footing): void {
  const { slots, centre, up, place, inner } = plot;
  const { value: on, category, across } = footing;
  const isScatter = group.kind === 'scatter';
  const points = series.nums.flatMap((value, i): readonly Point[] =>
    value === null ? [] : [[isScatter ? xOf(series, i) : slots.slotOf(i) + 1, value]],
  );
  const at = ([x, y]: Point): Place =>
    place(across === null ? centre(x - 1, category) : acrossAt(plot, across, x), up(on, y));
  for (const trend of series.trends) {
    const line = trendOf(trend, points).filter(([x, y]) => Number.isFinite(x) && Number.isFinite(y));
    const dashed = lineDashes(trend);
    const pen = {
      stroke: lineColour(trend) ?? series.colour,
      sw: lineWidth(trend, 1.5),
      join: 'round',
      ...dashed,
    } as const;
    if (trend.line === 'none') continue;
    for (const piece of cutLine(line.map(at), inner)) if (piece.length > 1) canvas.path(pathThrough(piece), null, pen);
  }
}

/** The places that a trend line goes through. */
export function trendOf(
  { kind, order, period, forward, backward }: ChartTrend,
  points: readonly Point[],
): readonly Point[] {
  if (kind === 'movingAvg') {
    return points.slice(period - 1).map(([x], i) => {
      const those = points.slice(i, i + period);
      return [x, those.reduce((sum, [, y]) => sum + y, 0) / those.length];
    });
  }
  const curve = curveOf(kind, order, points);
  if (curve === null) return [];
  const [first, last] = points.reduce(
    ([a, b], [x]) => [Math.min(a, x), Math.max(b, x)],
    [points[0]![0], points[0]![0]],
  );
  const [from, to] = [first - backward, last + forward];
  const steps = kind === 'linear' ? 1 : STROKES;
  return Array.from({ length: steps + 1 }, (_, i) => from + ((to - from) * i) / steps).map(x => [x, curve(x)]);
}

function curveOf(kind: string, order: number, points: readonly Point[]): Curve | null {
  const same: Curve = value => value;
  const most = points.reduce((far, [x]) => Math.max(far, Math.abs(x)), 0) || 1;
  // High powers of large numbers would leave nothing of the small ones.
  const ofX = kind === 'log' || kind === 'power' ? Math.log : (x: number): number => x / most;
  const isGrowth = kind === 'exp' || kind === 'power';
  const [ofY, back] = isGrowth ? [Math.log, Math.exp] : [same, same];
  const turned = points.map(([x, y]): Point => [ofX(x), ofY(y)]);
  const factors = nearest(turned, kind === 'poly' ? order : 1);
  return factors && (x => back(factors.reduceRight((sum, factor) => sum * ofX(x) + factor, 0)));
}

/** The factors of the polynomial that lies nearest to points, the constant first; null where they fix none. */
function nearest(points: readonly Point[], order: number): readonly number[] | null {
  const size = order + 1;
  if (points.length < size) return null;
  const sum = (of: (point: Point) => number): number => points.reduce((all, point) => all + of(point), 0);
  const rows = Array.from({ length: size }, (_, i) => [
    ...Array.from({ length: size }, (_, j) => sum(([x]) => x ** (i + j))),
    sum(([x, y]) => y * x ** i),
  ]);
  for (let i = 0; i < size; i++) {
    const best = rows.slice(i).reduce((most, row) => (Math.abs(row[i]!) > Math.abs(most[i]!) ? row : most));
    if (!(Math.abs(best[i]!) > 0)) return null;
    rows.splice(rows.indexOf(best), 1);
    rows.splice(i, 0, best);
    for (const row of rows) {
      if (row === best) continue;
      const share = row[i]! / best[i]!;
      for (let j = i; j <= size; j++) row[j] = row[j]! - share * best[j]!;
    }
  }
  return rows.map((row, i) => row[size]! / row[i]!);
}
