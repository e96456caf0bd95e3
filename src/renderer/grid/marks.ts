/** The small drawings inside cells: data bars, tiny charts, icons, tick boxes and the green triangle. */
import { bar as barShapes, spark as sparkShapes } from './cellgeometry.ts';
import { draw as drawIcon } from './cellicons.ts';
import { el, place, px, svg } from './elements.ts';
import { PAD } from './geometry.ts';
import type { Box, Cell, Look } from './types.ts';

type Scale = (length: number) => number;
type Decorated = Exclude<Cell[1], number>;

/** A colour moved a share of the way to white. */
export function mixWhite(hex: string, share: number): string {
  if (!/^#[0-9a-f]{6}$/i.test(hex)) return '#FFFFFF';
  const channel = (at: number): string => {
    const value = Number.parseInt(hex.slice(at, at + 2), 16);
    return Math.floor(value + (255 - value) * share + 0.5)
      .toString(16)
      .padStart(2, '0');
  };
  return `#${channel(1)}${channel(3)}${channel(5)}`;
}

const FADE = 0.847;

export function barNode(bar: NonNullable<Decorated['bar']>, width: number, height: number, z: Scale): HTMLElement {
  const { room, fill, axis } = barShapes(bar, width, height, z);
  const holder = el('div', 'g-bar-room');
  place(holder, room);
  if (fill !== null) {
    const box = el('div', 'g-bar');
    place(box, { left: fill.left, top: 0, width: fill.width, height: room.height });
    const way = bar.towards === 'left' ? 'left' : 'right';
    if (bar.gradient) {
      box.style.backgroundImage = `linear-gradient(to ${way}, ${bar.color}, ${mixWhite(bar.color, FADE)})`;
    } else {
      box.style.backgroundColor = bar.color;
    }
    if (bar.border !== null) box.style.border = `1px solid ${bar.border}`;
    holder.append(box);
  }
  if (axis !== null && bar.axis !== null) {
    const line = el('div', 'g-bar-axis');
    place(line, axis);
    const { dash, gap } = axis;
    const { color } = bar.axis;
    line.style.backgroundImage = `repeating-linear-gradient(to bottom, ${color} 0 ${px(dash)}, transparent ${px(dash)} ${px(dash + gap)})`;
    holder.append(line);
  }
  return holder;
}

/** Lines from corner to corner. */
export function diagonalNode(
  { up, down, width: thick, line, color }: NonNullable<Look['diagonal']>,
  width: number,
  height: number,
  z: Scale,
) {
  const picture = svg('svg', { class: 'g-diagonal', width, height, 'aria-hidden': 'true' });
  const stroke = Math.max(1, z(thick));
  const dashes = { dashed: `${3 * stroke} ${stroke}`, dotted: `${stroke}` }[line as string];
  const pen = { stroke: color, 'stroke-width': stroke, ...(dashes && { 'stroke-dasharray': dashes }) };
  if (down) picture.append(svg('line', { x1: 0, y1: 0, x2: width, y2: height, ...pen }));
  if (up) picture.append(svg('line', { x1: 0, y1: height, x2: width, y2: 0, ...pen }));
  return picture;
}

export function sparkNode(spark: NonNullable<Decorated['spark']>, width: number, height: number, z: Scale) {
  const shapes = sparkShapes(spark, width, height, z);
  const picture = svg('svg', { class: 'g-spark', width, height, 'aria-hidden': 'true' });
  for (const { x, y, w, h, fill } of shapes.columns) {
    picture.append(svg('rect', { x, y, width: w, height: h, fill }));
  }
  if (shapes.axis !== null) {
    const { x1, x2, y } = shapes.axis;
    const pen = { stroke: spark.axis?.color ?? '#000000', 'stroke-width': Math.max(1, z(0.75)) };
    picture.append(svg('line', { x1, x2, y1: y, y2: y, ...pen }));
  }
  for (const run of shapes.runs) {
    if (run.length < 2) continue;
    const line = svg('polyline', {
      points: run.map(([x, y]) => `${x.toFixed(2)},${y.toFixed(2)}`).join(' '),
      fill: 'none',
      stroke: spark.color,
      'stroke-width': shapes.weight,
      'stroke-linejoin': 'round',
      'stroke-linecap': 'round',
    });
    picture.append(line);
  }
  for (const { x, y, r, fill } of shapes.marks) picture.append(svg('circle', { cx: x, cy: y, r, fill }));
  return picture;
}

export function iconNode(icon: NonNullable<Decorated['icon']>, height: number, look: Look, z: Scale) {
  const picture = drawIcon(icon.set, icon.index);
  if (picture === null) return null;
  const size = z(16);
  const { vertical } = look.align;
  const down = vertical === 'top' ? z(1.28) : vertical === 'center' ? (height - size) / 2 : height - size - z(1.28);
  picture.classList.add('g-icon');
  place(picture, { left: z(1.12), top: down, width: size, height: size });
  return picture;
}

/** The triangle of a cell that an error check warns about: two borders, the way corners are drawn. */
export function warnMark(left: number, ref: string, z: Scale): HTMLElement {
  const mark = el('div', 'g-warn');
  mark.style.marginLeft = px(left);
  mark.style.borderTopWidth = mark.style.borderRightWidth = px(z(6));
  mark.dataset['ref'] = ref;
  return mark;
}

/** Where a tick box's square stands in its cell: what is drawn and what a press is judged by. */
export function tickRect(look: Look, width: number, height: number, z: Scale) {
  const size = Math.max(8, Math.round(z(((look.font.size || 11) * 4 * 0.82) / 3)));
  const { horizontal, vertical } = look.align;
  return {
    left: horizontal === 'left' ? PAD : horizontal === 'right' ? width - size - PAD : (width - size) / 2,
    top: vertical === 'top' ? z(2) : vertical === 'center' ? (height - size) / 2 : height - size - z(2),
    size,
  };
}

/**
 * A tick box as Excel 365 draws its own: a rounded square in the cell's text colour, filled with it when ticked, the
 * tick left white.
 */
export function tickNode(
  ticked: boolean,
  look: Look,
  width: number,
  height: number,
  colour: string | null,
  z: Scale,
): HTMLElement {
  const { left, top, size } = tickRect(look, width, height, z);
  const node = el('div', ticked ? 'g-tickbox g-ticked' : 'g-tickbox');
  const box: Box = { left: Math.round(left), top: Math.round(top), width: size, height: size };
  place(node, box);
  const ink = colour ?? look.font.color;
  const picture = svg('svg', { viewBox: '0 0 16 16', 'aria-hidden': 'true' });
  const frame = { x: 0.75, y: 0.75, width: 14.5, height: 14.5, rx: 2.5, stroke: ink, 'stroke-width': 1.5 };
  picture.append(svg('rect', { ...frame, fill: ticked ? ink : 'none' }));
  if (ticked) {
    const pen = { fill: 'none', stroke: look.fill ?? '#FFFFFF', 'stroke-width': 2 };
    picture.append(svg('path', { d: 'M4 8.3L6.9 11.2L12.2 5', ...pen, 'stroke-linecap': 'round' }));
  }
  node.append(picture);
  return node;
}

/** The cell draws a tick box: its format makes one, and it holds TRUE, FALSE or nothing. */
export const showsTick = (cell: Cell | null, lookFor: (style: Cell[1]) => Look): cell is Cell =>
  cell !== null && (cell[3] === 'bool' || cell[2] === '') && !cell[7] && lookFor(cell[1]).tick;
