/**
 * What is drawn for one cell or merged area under its text: its box with fill, gridlines and small drawings. Where it
 * stands is the caller's.
 */
import type { CellBlocks } from './cellblocks.ts';
import { el, px } from './elements.ts';
import { type Geometry, refAt } from './geometry.ts';
import { barNode, diagonalNode, iconNode, showsTick, sparkNode, tickNode, tickRect } from './marks.ts';
import { type Drawn, makeModels, moveTo, type Spot, sameCell, standsAt } from './reuse.ts';
import type { Cell, GridState, Look } from './types.ts';

/** The colours of a box's last pixels; '' is the gridlines', null draws none. */
type Lines = { readonly right: string | null; readonly bottom: string | null; readonly corner: string };

export type DrawnBox = Drawn &
  Lines & {
    readonly fill: string | null;
    readonly cell: Cell | null;
    /** It shows more than a fill and lines, and serves no other cell. */
    readonly marked: boolean;
  };

export type Boxes = ReturnType<typeof makeBoxes>;

export function makeBoxes(
  state: GridState,
  { geometry, rows }: { readonly geometry: Geometry; readonly rows: CellBlocks },
) {
  const { scaled: z, dpr } = geometry;
  const { lookFor } = rows;
  const copied = makeModels(state);
  const fillOf = (cell: Cell | null): string | null => (cell === null ? null : lookFor(cell[1]).fill);

  /**
   * A cell's or merged area's box. Its right and bottom pixels are the gridlines, in the colour of the fill that begins
   * there; null draws none. The pixel where they meet has a colour of its own. One drawn before serves again if it can.
   */
  function position(cell: Cell | null, at: Spot, lines: Lines, before: DrawnBox | null): DrawnBox {
    const { row, col, left, width, height } = at;
    const { right, bottom, corner } = lines;
    const fill = fillOf(cell);
    const marked = isMarked(cell, row, col);
    if (
      before !== null &&
      before.marked === marked &&
      before.fill === fill &&
      before.right === right &&
      before.bottom === bottom &&
      before.corner === corner &&
      (!marked || (standsAt(before, at) && sameCell(before.cell, cell)))
    ) {
      moveTo(before, at);
      return before;
    }
    const node = copied(`${left} ${width} ${right} ${bottom} ${corner} ${fill}`, () => {
      const made = el('div', fill === null ? 'g-cell' : 'g-cell g-filled');
      const { style } = made;
      style.marginLeft = px(left);
      style.width = px(width);
      if (fill !== null) style.backgroundColor = fill;
      drawLines(made, lines);
      return made;
    });
    const ref = refAt(row, col);
    node.setAttribute('data-ref', ref);
    if (marked) {
      node.classList.add('g-marked');
      if (state.notes.has(ref)) node.append(el('div', 'g-note'));
      if (state.threads.has(ref)) node.append(el('div', 'g-thread'));
      if (cell !== null) decorate(node, cell, width, height);
    }
    return { node, row, col, left, width, right, bottom, corner, fill, cell, marked };
  }

  /** Two borders would share the pixel where they meet; there one of them is a shadow, which gives way to the other. */
  function drawLines({ classList, style }: HTMLElement, { right, bottom, corner }: Lines): void {
    const meet = right !== null && bottom !== null && (corner !== right || corner !== bottom);
    const hair = px(Math.max(1, Math.floor(dpr())) / dpr());
    const colour = (line: string): string => line || 'var(--g-line)';
    if (meet) classList.add('g-meet');
    if (meet && corner !== right && corner !== bottom) {
      const layers = [
        [corner, hair, hair],
        [right, hair, '100%'],
        [bottom, '100%', hair],
      ] as const;
      style.backgroundImage = layers.map(([line]) => `linear-gradient(${colour(line)}, ${colour(line)})`).join();
      style.backgroundSize = layers.map(([, width, height]) => `${width} ${height}`).join();
      style.backgroundPosition = 'right bottom';
      style.backgroundRepeat = 'no-repeat';
      return;
    }
    if (right !== null && !(meet && corner !== right)) {
      classList.add('g-line-r');
      if (right) style.borderRightColor = right;
    }
    if (bottom !== null && !(meet && corner !== bottom)) {
      classList.add('g-line-b');
      if (bottom) style.borderBottomColor = bottom;
    }
    if (meet) {
      style.boxShadow = corner === bottom ? `inset -${hair} 0 ${colour(right)}` : `inset 0 -${hair} ${colour(bottom)}`;
    }
  }

  /** The small drawings in a cell. */
  function decorate(node: HTMLElement, cell: Cell, width: number, height: number): void {
    const look = lookFor(cell[1]);
    if (look.diagonal) node.append(diagonalNode(look.diagonal, width, height, z));
    if (typeof cell[1] === 'object') {
      const { bar, icon, spark } = cell[1];
      if (bar) node.append(barNode(bar, width, height, z));
      const drawn = icon ? iconNode(icon, height, look, z) : null;
      if (drawn !== null) node.append(drawn);
      if (spark) node.append(sparkNode(spark, width, height, z));
    }
    if (look.tick && showsTick(cell, lookFor)) {
      node.append(tickNode(cell[2] === 'TRUE', look, width, height, cell[4], z));
    }
  }

  /** A cell that shows more than a fill, lines and words. */
  const isMarked = (cell: Cell | null, row: number, col: number): boolean =>
    (state.notes.size > 0 && state.notes.has(refAt(row, col))) ||
    (state.threads.size > 0 && state.threads.has(refAt(row, col))) ||
    (cell !== null && (typeof cell[1] === 'object' || isDrawnIn(lookFor(cell[1]))));
  const isDrawnIn = ({ tick, diagonal }: Look): boolean => tick || diagonal !== undefined;

  // --- Tick boxes ---------------------------------------------------------------------------------------------------

  const tickAt = (row: number, col: number): boolean =>
    state.mergeAt(row, col) === null && showsTick(rows.drawnCell(row, col), lookFor);

  /** A point, counted from the cell's corner, is on its tick box or a pixel beside it. */
  function tickHit(row: number, col: number, x: number, y: number, width: number, height: number): boolean {
    const cell = rows.drawnCell(row, col);
    if (cell === null || !tickAt(row, col)) return false;
    const { left, top, size } = tickRect(lookFor(cell[1]), width, height, z);
    return x >= left - 1 && x <= left + size + 1 && y >= top - 1 && y <= top + size + 1;
  }

  return { position, fillOf, isMarked, tickAt, tickHit };
}
