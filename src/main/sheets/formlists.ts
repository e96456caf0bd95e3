/**
 * Lists, drop-downs and spin buttons of a form as they stand now: what can be chosen lies in cells, and so does what is. Pressing
 * one of them or a tick box types into its cell, as a person would.
 */
import type { ChartAnswer, ControlPressed, PressedPlace } from '../../bridge/types.ts';
import { refused } from '../../xlsx/numbers/refusal.ts';
import type { ShapeFacts } from '../../xlsx/read/types.ts';
import { cellRef } from '../../xlsx/read/view.ts';
import type { ChartItem } from '../../xlsx/things/charts/types.ts';
import { areasNamed, cellWords, linkedWords } from './charts.ts';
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

type Form = Pick<ShapeFacts, 'control' | 'linked'>;

/** The numbers of what is chosen, and how many are scrolled past. */
function listNow(prep: PreparedView, index: number, { control, linked }: Form, h: number) {
  const { list } = control!;
  const now = linked ? Number(linkedWords(prep, index, linked, true)) : Number.NaN;
  // A list from which several may be taken is linked to no cell.
  const chosen = Number.isInteger(now) ? [now] : (list?.chosen ?? []);
  const [room, first] = [Math.ceil(h / LINE), list?.first ?? 0];
  const isSeen = (n: number): boolean => n > first && n <= first + room;
  // One chosen since is brought into sight.
  const isFiles = chosen.every(n => n < 1 || isSeen(n) || list?.chosen.includes(n));
  return { chosen, room, first: isFiles ? first : Math.max(0, now - room) };
}

export function formDrawing(prep: PreparedView, index: number, shape: Form, w: number, h: number): ChartAnswer {
  const { form, list } = shape.control!;
  if (form === 'spin') {
    const half = { x: 0, w, h: h / 2 };
    return {
      ok: true,
      w,
      h,
      items: [...arrowButton({ ...half, y: 0 }, true), ...arrowButton({ ...half, y: h / 2 }, false)],
    };
  }
  const { chosen, ...seen } = listNow(prep, index, shape, h);
  const [first, room] = form === 'drop' ? [Math.max(1, chosen[0] ?? 1) - 1, 1] : [seen.first, seen.room];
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

/** So many are offered; a list may be made of a whole column. */
const MOST_OFFERED = 1000;

export function formPressed(
  prep: PreparedView,
  index: number,
  shape: Form,
  { x, y, w, h }: PressedPlace,
): ControlPressed {
  const { control, linked = '' } = shape;
  const [cell] = areasNamed(prep, index, linked) ?? [];
  if (typeof cell?.sheet !== 'number') {
    return refused('The cell that this control sets is not there any more. Link it to another one in Excel.');
  }
  const ref = cellRef(cell.top, cell.left);
  const into = { ok: true, sheet: cell.sheet, ref } as const;
  const now = linkedWords(prep, index, linked, true);
  const { list, steps } = control!;
  if (steps) {
    const wanted = Number(now) + (y < h / 2 ? steps.by : -steps.by);
    const to = Math.min(steps.most, Math.max(steps.least, Number.isNaN(wanted) ? steps.least : wanted));
    return String(to) === now
      ? refused(`${ref} is ${to}, and this button goes no further.`)
      : { ...into, text: `${to}` };
  }
  if (!list) return { ...into, text: now === 'TRUE' ? 'FALSE' : 'TRUE' };
  const { chosen, first } = listNow(prep, index, shape, h);
  const said = (from: number, most: number) => cellWords(prep, index, list.cells, from, most) ?? [];
  // Its bar offers all of them.
  if (control!.form === 'drop' || x > w - BAR) {
    return { ...into, items: said(0, MOST_OFFERED), chosen: Math.max(0, (chosen[0] ?? 1) - 1) };
  }
  const pressed = first + Math.floor(y / LINE);
  return said(pressed, 1).length === 0
    ? refused('There is nothing to choose there.')
    : { ...into, text: `${pressed + 1}` };
}
