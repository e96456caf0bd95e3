/** The marks of single points, on lines, between them and in the legend. */
import { arc, type Canvas, type Place, pathThrough, step } from './canvas.ts';
import { fillColour, lineColour, lineWidth } from './looks.ts';
import type { ChartMarker, GroupNow, SeriesNow } from './types.ts';

/** What Excel takes by itself, series after series. */
const BY_ITSELF = ['diamond', 'square', 'triangle', 'x', 'star', 'circle', 'plus', 'dash', 'dot'];

export function markerOf(series: SeriesNow, group: GroupNow, modern: boolean): ChartMarker | null {
  const { marker } = series;
  const symbol = symbolOf(series, group);
  if (symbol === 'none') return null;
  const usual = marker !== null || modern ? 0.75 : lineWidth(series, 2.25);
  return {
    symbol,
    size: marker?.size ?? (modern ? 5 : 7),
    fill: marker?.fill === 'none' ? null : ((marker && fillColour(marker)) ?? series.colour),
    line: marker?.line === 'none' ? null : ((marker && lineColour(marker)) ?? series.colour),
    width: marker === null ? usual : lineWidth(marker, usual),
  };
}

function symbolOf({ idx, marker }: SeriesNow, { kind, scatterStyle, markers }: GroupNow): string {
  const own = marker?.symbol ?? null;
  if (own !== null && own !== 'auto') return own;
  const marked =
    kind === 'scatter'
      ? !['line', 'smooth', 'none'].includes(scatterStyle)
      : kind === 'line' && (marker !== null || markers);
  return marked ? BY_ITSELF[Math.abs(idx) % BY_ITSELF.length]! : 'none';
}

/** The strokes of the marks that are lines only, from the middle, in halves of the size. */
const STROKES: ReadonlyMap<string, readonly (readonly [Place, Place])[]> = new Map(
  Object.entries({
    x: [
      [
        [-1, -1],
        [1, 1],
      ],
      [
        [-1, 1],
        [1, -1],
      ],
    ],
    star: [
      [
        [-1, -1],
        [1, 1],
      ],
      [
        [-1, 1],
        [1, -1],
      ],
      [
        [0, -1],
        [0, 1],
      ],
    ],
    plus: [
      [
        [-1, 0],
        [1, 0],
      ],
      [
        [0, -1],
        [0, 1],
      ],
    ],
    dash: [
      [
        [-1, 0],
        [1, 0],
      ],
    ],
  } as const),
);

const CORNERS: ReadonlyMap<string, readonly Place[]> = new Map<string, readonly Place[]>([
  [
    'diamond',
    [
      [0, -1],
      [1, 0],
      [0, 1],
      [-1, 0],
    ],
  ],
  [
    'triangle',
    [
      [0, -1],
      [1, 1],
      [-1, 1],
    ],
  ],
  [
    'square',
    [
      [-1, -1],
      [1, -1],
      [1, 1],
      [-1, 1],
    ],
  ],
]);

/** A dash is a bar rather than a line. */
const strokeWidth = ({ symbol, size, width }: ChartMarker): number =>
  symbol === 'dash' ? Math.max(width || 0.75, size / 4) : width || 0.75;

const around = ([x, y]: Place, [dx, dy]: Place, half: number): Place => [x + dx * half, y + dy * half];

export function drawMarker(canvas: Canvas, marker: ChartMarker, at: Place): void {
  const { symbol, size, fill, line, width } = marker;
  const half = size / 2;
  const stroke = { stroke: line, sw: width || 0.75 };
  const strokes = STROKES.get(symbol);
  if (strokes !== undefined) {
    for (const [from, to] of strokes) {
      canvas.line(around(at, from, half), around(at, to, half), line ?? fill, strokeWidth(marker));
    }
  } else if (symbol === 'square') {
    canvas.rect({ x: at[0] - half, y: at[1] - half, w: size, h: size }, fill, stroke);
  } else if (symbol === 'dot') {
    canvas.circle(at, size / 5, fill ?? line);
  } else if (CORNERS.has(symbol)) {
    const corners = CORNERS.get(symbol)!.map(corner => around(at, corner, half));
    canvas.path(pathThrough(corners, true), fill, { ...stroke, join: 'miter' });
  } else canvas.circle(at, half, fill, stroke);
}

/** Marks past so many are one path: a page with a node for each would not scroll. */
const FEW = 400;

export function drawMarkers(canvas: Canvas, marker: ChartMarker, places: readonly Place[]): void {
  if (places.length <= FEW) {
    for (const at of places) drawMarker(canvas, marker, at);
    return;
  }
  const { symbol, size, fill, line, width } = marker;
  const half = size / 2;
  const strokes = STROKES.get(symbol);
  if (strokes !== undefined) {
    const d = places.flatMap(at => strokes.map(ends => pathThrough(ends.map(end => around(at, end, half)))));
    canvas.path(d.join(''), null, { stroke: line ?? fill, sw: strokeWidth(marker) });
    return;
  }
  const corners = CORNERS.get(symbol);
  const isDot = symbol === 'dot';
  const radius = isDot ? size / 5 : half;
  const d = places.map(at =>
    corners === undefined
      ? roundAt(at, radius)
      : pathThrough(
          corners.map(corner => around(at, corner, half)),
          true,
        ),
  );
  canvas.path(d.join(''), isDot ? (fill ?? line) : fill, {
    stroke: isDot ? null : line,
    sw: width || 0.75,
    join: 'miter',
  });
}

function roundAt([x, y]: Place, r: number): string {
  const left: Place = [x - r, y];
  return `${step('M', left)}${arc(r, false, [x + r, y], true, 2)}${arc(r, false, left, true, 2)}Z`;
}
