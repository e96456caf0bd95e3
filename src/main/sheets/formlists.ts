/** Lists, drop-downs and spin buttons of a form as they stand now: what can be chosen lies in cells, and so does what is. */
import type { ChartAnswer } from '../../bridge/types.ts';
import type { ShapeFacts } from '../../xlsx/read/types.ts';
import type { ChartItem } from '../../xlsx/things/charts/types.ts';
import { cellWords, linkedWords } from './charts.ts';
import type { PreparedView } from './types.ts';

/** In points, as Excel lays them out. */
const LINE = 9.75;
const SIZE = 8.25;
const BAR = 12.75;
const EDGE = 0.75;
const BESIDE = 2.25;

const INK = '#000000';
const GREYS = { edge: '#7A7A7A', face: '#F0F0F0', arrow: '#505050' } as const;
const CHOSEN = { fill: '#3399FF', ink: '#FFFFFF' } as const;

type Box = { readonly x: number; readonly y: number; readonly w: number; readonly h: number };

const plate = (box: Box, fill: string, stroke: string | null): ChartItem => ({
  t: 'rect',
  ...box,
  fill,
  stroke,
  sw: EDGE,
});

/** A button with an arrow on it, up or down. */
function arrowButton(box: Box, up: boolean): readonly ChartItem[] {
  const [x, y] = [box.x + box.w / 2, box.y + box.h / 2];
  const [wide, high] = [2.6, up ? 1.5 : -1.5];
  const d = `M${x - wide} ${y + high}L${x + wide} ${y + high}L${x} ${y - high}Z`;
  return [plate(box, GREYS.face, GREYS.edge), { t: 'path', d, fill: GREYS.arrow, stroke: null, sw: 0 }];
}

const words = (s: string, x: number, y: number, color: string): ChartItem => ({
  t: 'text',
  x,
  y,
  s,
  size: SIZE,
  color,
  font: '',
  bold: false,
  italic: false,
  anchor: 'start',
  line: 'middle',
});

export function formDrawing(
  prep: PreparedView,
  index: number,
  { control, linked }: Pick<ShapeFacts, 'control' | 'linked'>,
  w: number,
  h: number,
): ChartAnswer {
  const { form, list } = control!;
  if (form === 'spin') {
    const half = { x: 0, w, h: h / 2 };
    return {
      ok: true,
      w,
      h,
      items: [...arrowButton({ ...half, y: 0 }, true), ...arrowButton({ ...half, y: h / 2 }, false)],
    };
  }
  const now = linked ? Number(linkedWords(prep, index, linked, true)) : Number.NaN;
  // A list from which several may be taken is linked to no cell.
  const chosen = Number.isInteger(now) ? [now] : (list?.chosen ?? []);
  const first = form === 'drop' ? Math.max(1, chosen[0] ?? 1) - 1 : (list?.first ?? 0);
  const room = form === 'drop' ? 1 : Math.ceil(h / LINE);
  const said = list?.cells ? cellWords(prep, index, list.cells, first, room) : [];
  if (said === null) return { ok: false, why: 'The cells that this list shows could not be read.' };
  const ground = plate({ x: 0, y: 0, w, h }, '#FFFFFF', GREYS.edge);
  if (form === 'drop') {
    const shown = chosen[0] ? (said[0] ?? '') : '';
    const button = { x: Math.max(0, w - BAR), y: 0, w: Math.min(w, BAR), h };
    return { ok: true, w, h, items: [ground, words(shown, BESIDE, h / 2, INK), ...arrowButton(button, false)] };
  }
  const wide = Math.max(0, w - BAR);
  const lines = said.flatMap((text, i): readonly ChartItem[] => {
    const [y, isChosen] = [i * LINE, chosen.includes(first + i + 1)];
    const mark = plate({ x: EDGE, y, w: Math.max(0, wide - 2 * EDGE), h: LINE }, CHOSEN.fill, null);
    return [...(isChosen ? [mark] : []), words(text, BESIDE, y + LINE / 2, isChosen ? CHOSEN.ink : INK)];
  });
  const bar = { x: wide, w: BAR, h: BAR };
  // It has its bar however short it is.
  const scroll = [
    plate({ x: wide, y: 0, w: BAR, h }, GREYS.face, null),
    ...arrowButton({ ...bar, y: 0 }, true),
    ...arrowButton({ ...bar, y: h - BAR }, false),
  ];
  return { ok: true, w, h, items: [ground, ...lines, ...scroll] };
}
