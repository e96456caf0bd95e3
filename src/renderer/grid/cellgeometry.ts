/**
 * Where things stand inside a cell or on the sheet: a data bar, a tiny chart, a turned picture's frame, the box of a
 * drawing's anchor. Arithmetic alone; the margins are those of Excel's printed cells. `z` turns a length at 100% into
 * one at the zoom drawn.
 */
import type { BarDrawing, SheetThing, SparkDraw } from '../../bridge/types.ts';
import type { Box } from './types.ts';

type Scale = (length: number) => number;

type BarShapes = {
  readonly room: Box;
  /** In the room's own coordinates, like the axis; null where there is nothing to draw. */
  readonly fill: { readonly left: number; readonly width: number } | null;
  readonly axis: (Box & { readonly dash: number; readonly gap: number }) | null;
};

type SparkShapes = {
  readonly axis: { readonly x1: number; readonly x2: number; readonly y: number } | null;
  readonly runs: readonly (readonly (readonly [x: number, y: number])[])[];
  readonly marks: readonly { readonly x: number; readonly y: number; readonly r: number; readonly fill: string }[];
  readonly columns: readonly {
    readonly x: number;
    readonly y: number;
    readonly w: number;
    readonly h: number;
    readonly fill: string;
  }[];
  readonly weight: number;
};

const BAR = { left: 1.75, right: 2.07, top: 1.69, bottom: 3.22 };
/** How far the axis line reaches to either side of its place. */
const AXIS = { before: 0.496, after: 0.784, dash: 3.52, gap: 1.6 };
const LEAST_BAR = 0.16;

export function bar(
  spec: Pick<BarDrawing, 'from' | 'to' | 'axis'>,
  width: number,
  height: number,
  z: Scale,
): BarShapes {
  const room = {
    left: z(BAR.left),
    top: z(BAR.top),
    width: Math.max(0, width - z(BAR.left) - z(BAR.right)),
    height: Math.max(0, height - z(BAR.top) - z(BAR.bottom)),
  };
  let start = spec.from * room.width;
  let end = spec.to * room.width;
  let axis: BarShapes['axis'] = null;
  if (spec.axis !== null) {
    const at = spec.axis.at * room.width;
    axis = {
      left: at - z(AXIS.before),
      width: z(AXIS.before) + z(AXIS.after),
      top: -z(BAR.top),
      height,
      dash: z(AXIS.dash),
      gap: z(AXIS.gap),
    };
    // The bar gives way to the line.
    const shift = spec.from >= spec.axis.at - 1e-9 ? z(AXIS.after) : -z(AXIS.before);
    start = Math.max(0, start + shift);
    end = Math.max(start, Math.min(room.width, end + shift));
  }
  return { room, fill: end - start < z(LEAST_BAR) ? null : { left: start, width: end - start }, axis };
}

const point = (points: number): number => (points * 4) / 3;
const LINE_ROOM = { left: 0.93, right: 1.53, top: 2.09, bottom: 2.69 };
const COLUMN_ROOM = { left: 0.72, right: 1.32, top: 1.45, bottom: 2.41 };
const MARK = 1.9;
const LEAST_COLUMN = 0.48;

export function spark(spec: SparkDraw, width: number, height: number, z: Scale): SparkShapes {
  const weight = Math.max(0.75, z(point(spec.weight || 0.75)));
  const margins = spec.type === 'line' ? LINE_ROOM : COLUMN_ROOM;
  const left = z(point(margins.left));
  const right = width - z(point(margins.right));
  const top = z(point(margins.top));
  const bottom = height - z(point(margins.bottom));
  const runs: [number, number][][] = [];
  const marks: SparkShapes['marks'][number][] = [];
  const columns: SparkShapes['columns'][number][] = [];
  const count = spec.points.length;
  if (count === 0 || right <= left || bottom <= top) return { axis: null, runs, marks, columns, weight };

  const slot = (right - left) / count;
  const middleOf = (i: number): number => left + (i + 0.5) * slot;
  const heightAt = (share: number): number => top + (1 - share) * (bottom - top);
  const axis = spec.axis === null ? null : { x1: left, x2: right, y: heightAt(spec.axis.at) };

  if (spec.type === 'line') {
    let run: [number, number][] | null = null;
    for (const [i, value] of spec.points.entries()) {
      if (value === null) {
        if (!spec.joined) run = null;
        continue;
      }
      const at: [number, number] = [middleOf(i), heightAt(value)];
      if (run === null) runs.push((run = []));
      run.push(at);
      const fill = spec.marks[i];
      if (fill) marks.push({ x: at[0], y: at[1], r: z(MARK), fill });
    }
    return { axis, runs, marks, columns, weight };
  }

  const wide = slot * 0.75;
  const winLoss = spec.type === 'stacked';
  const base = winLoss ? 0 : (spec.foot ?? 0);
  for (const [i, value] of spec.points.entries()) {
    if (value === null || (winLoss && value === 0)) continue;
    let [y, h] = winLoss
      ? [value > 0 ? top : (top + bottom) / 2, (bottom - top) / 2]
      : [Math.min(heightAt(value), heightAt(base)), Math.abs(heightAt(value) - heightAt(base))];
    if (!winLoss && h < z(LEAST_COLUMN)) {
      h = z(LEAST_COLUMN);
      y = value < base ? heightAt(base) : heightAt(base) - h;
    }
    const fill = spec.marks[i] ?? (spec.negative !== null && value < base ? spec.negative : spec.color);
    columns.push({ x: middleOf(i) - wide / 2, y, w: wide, h, fill });
  }
  return { axis, runs, marks, columns, weight };
}

/** The frame a turned picture is drawn in before it is turned: near a quarter turn the anchor holds it lying down. */
export function pictureFrame(rotation: number, box: Box): Box {
  const turn = ((rotation % 360) + 360) % 360;
  const lies = (turn >= 45 && turn < 135) || (turn >= 225 && turn < 315);
  if (!lies) return box;
  return {
    left: box.left + (box.width - box.height) / 2,
    top: box.top + (box.height - box.width) / 2,
    width: box.height,
    height: box.width,
  };
}

/** What an object without a size of its own is taken to be, at 100%. */
export const USUAL_SIZE = { w: 200, h: 120 };

type Anchored = Pick<SheetThing, 'from' | 'to' | 'size'>;

/** The box an anchor gives; `colAt` and `rowAt` say where a line starts from the sheet's corner. */
export function anchorBox(
  object: Anchored,
  colAt: (col: number) => number,
  rowAt: (row: number) => number,
  z: Scale,
): Box {
  // An offset never leaves its line, so a corner in a hidden line lies at that line's start.
  const within = (at: (line: number) => number, line: number, offset: number): number =>
    at(line + 1) + Math.min(z(offset), at(line + 2) - at(line + 1));
  const from = object.from ?? { col: 0, colOff: 0, row: 0, rowOff: 0 };
  const left = within(colAt, from.col, from.colOff);
  const top = within(rowAt, from.row, from.rowOff);
  if (object.to) {
    return {
      left,
      top,
      width: within(colAt, object.to.col, object.to.colOff) - left,
      height: within(rowAt, object.to.row, object.to.rowOff) - top,
    };
  }
  const size = object.size ?? USUAL_SIZE;
  return { left, top, width: z(size.w), height: z(size.h) };
}
