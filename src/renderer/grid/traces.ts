/**
 * The arrows between formulas and what they read. One cell can be read by thousands of formulas: a pane's picture is drawn
 * once for the sheet around what shows, and scrolling moves it as a whole. Lines are cut where the picture ends, and those
 * that then lie on one another are drawn once.
 */
import { svg } from './elements.ts';
import { type Geometry, refAt } from './geometry.ts';
import { isCell } from './selection.ts';
import type { Area, GridState, Place } from './types.ts';

type Point = readonly [x: number, y: number];
type Span = readonly [from: number, to: number];

/** A part of the sheet, in its pixels. */
type Region = { readonly left: number; readonly top: number; readonly right: number; readonly bottom: number };

type Picture = {
  readonly element: SVGSVGElement;
  readonly region: Region;
  /** What it was drawn from. */
  readonly from: readonly unknown[];
};

const isIn = ({ left, top, right, bottom }: Region, [x, y]: Point): boolean =>
  x >= left && x <= right && y >= top && y <= bottom;

/**
 * Where a line enters a region and where it leaves it, as shares of its length; null for one that passes by. Worked out for
 * thousands of lines at a time: so plainly written.
 */
export function within([x, y]: Point, [toX, toY]: Point, { left, top, right, bottom }: Region): Span | null {
  const [across, down] = [toX - x, toY - y];
  if ((across === 0 && (x < left || x > right)) || (down === 0 && (y < top || y > bottom))) return null;
  let [from, to] = [0, 1];
  if (across !== 0) {
    const [one, other] = [(left - x) / across, (right - x) / across];
    from = Math.max(from, Math.min(one, other));
    to = Math.min(to, Math.max(one, other));
  }
  if (down !== 0) {
    const [one, other] = [(top - y) / down, (bottom - y) / down];
    from = Math.max(from, Math.min(one, other));
    to = Math.min(to, Math.max(one, other));
  }
  return from <= to ? [from, to] : null;
}

export function makeTraces(state: GridState, { X, Y, z }: Pick<Geometry, 'X' | 'Y' | 'z'>) {
  const pictures = new Map<string, Picture>();

  const middle = ({ row, col }: Place): Point => [(X(col) + X(col + 1)) / 2, (Y(row) + Y(row + 1)) / 2];

  function boxesIn(region: Region): SVGElement[] {
    const { left, top, right, bottom } = region;
    const drawn = new Map<string, SVGElement>();
    for (const arrow of state.traces) {
      if (!('from' in arrow) || isCell(arrow.from)) continue;
      const { from } = arrow;
      // An edge out of sight stays out of sight, however far away it is.
      const [x, y] = [Math.max(X(from.left) - 1, left), Math.max(Y(from.top) - 1, top)];
      const [width, height] = [Math.min(X(from.right + 1), right) - x, Math.min(Y(from.bottom + 1), bottom) - y];
      if (width <= 0 || height <= 0) continue;
      const box = { x: x - left, y: y - top, width, height };
      drawn.set(Object.values(box).join(), svg('rect', { class: 'g-trace-box', ...box }));
    }
    return [...drawn.values()];
  }

  function linesIn(region: Region): SVGElement[] {
    const { left, top } = region;
    const drawn = new Set<string>();
    const parts: SVGElement[] = [];
    for (const arrow of state.traces) {
      const other = !('from' in arrow);
      const cell = middle(arrow.to);
      const sheet: Point = [cell[0] - z(48), cell[1] - z(26)];
      const [start, end] = other ? (arrow.out ? [cell, sheet] : [sheet, cell]) : [middle(startOf(arrow.from)), cell];
      const shown = within(start, end, region);
      if (shown === null) continue;
      const [dx, dy] = [end[0] - start[0], end[1] - start[1]];
      const x1 = Math.round(start[0] + shown[0] * dx - left);
      const y1 = Math.round(start[1] + shown[0] * dy - top);
      const x2 = Math.round(start[0] + shown[1] * dx - left);
      const y2 = Math.round(start[1] + shown[1] * dy - top);
      const key = `${x1} ${y1} ${x2} ${y2}`;
      if (drawn.has(key)) continue;
      drawn.add(key);
      if (other) {
        const at = { x: sheet[0] - left - z(7), y: sheet[1] - top - z(5), width: z(14), height: z(10) };
        parts.push(svg('rect', { class: 'g-trace-sheet', ...at }));
      } else if (isIn(region, start)) {
        parts.push(svg('circle', { class: 'g-trace-dot', cx: start[0] - left, cy: start[1] - top, r: z(2.5) }));
      }
      const line = svg('line', { class: other ? 'g-trace-line g-trace-other' : 'g-trace-line', x1, y1, x2, y2 });
      line.dataset['from'] = other ? 'sheet' : refAt(arrow.from.top, arrow.from.left);
      line.dataset['to'] = refAt(arrow.to.row, arrow.to.col);
      parts.push(line);
      if (isIn(region, end)) parts.push(headOf(start, end, region, other));
    }
    return parts;
  }

  function headOf(start: Point, end: Point, { left, top }: Region, other: boolean): SVGElement {
    const [dx, dy] = [end[0] - start[0], end[1] - start[1]];
    const length = Math.hypot(dx, dy) || 1;
    const [ux, uy] = [dx / length, dy / length];
    const [x, y] = [end[0] - left, end[1] - top];
    const corner = (side: 1 | -1): string =>
      `${x - ux * z(7) - side * uy * z(3.5)},${y - uy * z(7) + side * ux * z(3.5)}`;
    const points = `${x},${y} ${corner(1)} ${corner(-1)}`;
    return svg('polygon', { class: other ? 'g-trace-head g-trace-other' : 'g-trace-head', points });
  }

  /** A pane's arrows, at most one element: `ox` and `oy` are the sheet's pixels in its corner. */
  return (pane: string, ox: number, oy: number, w: number, h: number): readonly Element[] => {
    if (state.traces.length === 0 || state.page !== null) {
      pictures.clear();
      return [];
    }
    const [width, height] = [Math.min(w, innerWidth), Math.min(h, innerHeight)];
    const from = [state.traces, state.colStart, state.rowStart, state.zoom];
    let picture = pictures.get(pane);
    const reaches =
      picture !== undefined && isIn(picture.region, [ox, oy]) && isIn(picture.region, [ox + width, oy + height]);
    if (!reaches || picture!.from.some((one, at) => one !== from[at])) {
      const region = { left: ox - width, top: oy - height, right: ox + 2 * width, bottom: oy + 2 * height };
      const element = svg('svg', { class: 'g-traces', width: 3 * width, height: 3 * height });
      element.append(...boxesIn(region), ...linesIn(region));
      pictures.set(pane, (picture = { element, region, from }));
    }
    const { element, region } = picture!;
    element.style.transform = `translate(${region.left - ox}px, ${region.top - oy}px)`;
    return [element];
  };
}

const startOf = ({ top, left }: Area): Place => ({ row: top, col: left });
