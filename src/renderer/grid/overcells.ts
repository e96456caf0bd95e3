/** What is drawn over a pane's cells: the page map, and all that is chosen, copied or pointed at. */
import { el, place, svg } from './elements.ts';
import type { GridModules } from './modules.ts';
import type { Area, GridState, PageMap } from './types.ts';

export function makeOverCells(
  state: GridState,
  { geometry, options, selecting }: Pick<GridModules, 'geometry' | 'options' | 'selecting'>,
) {
  const { X, Y } = geometry;
  const { range, activeArea } = selecting;

  // --- The page map -------------------------------------------------------------------------------------------------

  /** A sheet may have thousands of pages: only what lies in the pane is gone into. */
  function pagesLayer(ox: number, oy: number, w: number, h: number): SVGElement {
    const { pages, breaks, areas } = state.pages!;
    const layer = svg('svg', { class: 'g-pages', width: w, height: h });
    const [top, bottom] = [geometry.rowAt(oy), geometry.rowAt(oy + h)];
    const [left, right] = [geometry.colAt(ox), geometry.colAt(ox + w)];
    const box = (rows: readonly [number, number], cols: readonly [number, number]) => ({
      x: X(cols[0]) - ox,
      y: Y(rows[0]) - oy,
      width: X(cols[1] + 1) - X(cols[0]),
      height: Y(rows[1] + 1) - Y(rows[0]),
    });

    // The pages of one print area lie side by side and fill it.
    const whole = breaks.map((_, k) => areas?.[k] ?? around(pages));
    const edges = whole.map(area => box([area.top, area.bottom], [area.left, area.right]));
    const holes = edges.map(at => `M${at.x} ${at.y}V${at.y + at.height}H${at.x + at.width}V${at.y}Z`);
    const outside = svg('path', { class: 'g-pages-out', d: `M0 0H${w}V${h}H0Z${holes.join('')}` });
    outside.setAttribute('fill-rule', 'evenodd');
    layer.append(outside);

    for (const { number, rows, cols } of pages) {
      if (rows[0] > bottom || rows[1] < top || cols[0] > right || cols[1] < left) continue;
      const at = box(rows, cols);
      const label = svg('text', {
        class: 'g-pages-label',
        x: at.x + at.width / 2,
        y: at.y + at.height / 2,
        'text-anchor': 'middle',
        'dominant-baseline': 'central',
        'font-size': Math.max(12, Math.min(at.width, at.height) / 5),
      });
      label.textContent = `Page ${number}`;
      layer.append(label);
    }

    const kind = (manual: boolean): string => (manual ? 'g-pages-hand' : 'g-pages-auto');
    for (const [k, { rows, cols }] of breaks.entries()) {
      const at = edges[k]!;
      for (const { at: row, manual } of rows) {
        if (row < top || row > bottom + 1) continue;
        const y = Y(row) - oy;
        layer.append(svg('line', { class: kind(manual), x1: at.x, x2: at.x + at.width, y1: y, y2: y }));
      }
      for (const { at: col, manual } of cols) {
        if (col < left || col > right + 1) continue;
        const x = X(col) - ox;
        layer.append(svg('line', { class: kind(manual), x1: x, x2: x, y1: at.y, y2: at.y + at.height }));
      }
      layer.append(svg('rect', { class: 'g-pages-edge', ...at }));
    }
    return layer;
  }

  // --- What is chosen -----------------------------------------------------------------------------------------------

  function selectionBox(ox: number, oy: number, w: number, h: number): HTMLElement {
    const layer = el('div', 'g-selection');
    if (state.page !== null) return layer;
    /** A box over some cells, from the lines before them to their far edges; hidden where the pane shows none of it. */
    const add = (cls: string, area: Area): HTMLElement => {
      const node = el('div', cls);
      const left = X(area.left) - ox - 1;
      const top = Y(area.top) - oy - 1;
      const width = X(area.right + 1) - X(area.left) + 1;
      const height = Y(area.bottom + 1) - Y(area.top) + 1;
      // Boxes a million rows tall are cut near the pane: an edge out of sight stays out of sight.
      const [x, wide] = near(left, width, w);
      const [y, high] = near(top, height, h);
      place(node, { left: x, top: y, width: wide, height: high });
      node.hidden = left + width <= 0 || left >= w || top + height <= 0 || top >= h;
      layer.append(node);
      return node;
    };

    const block = range();
    const active = activeArea();
    const { top, left, bottom, right } = block;
    const more = top < active.top || left < active.left || bottom > active.bottom || right > active.right;
    if (more) {
      const bands: readonly Area[] = [
        { top, left, bottom: active.top - 1, right },
        { top: active.bottom + 1, left, bottom, right },
        { top: active.top, left, bottom: active.bottom, right: active.left - 1 },
        { top: active.top, left: active.right + 1, bottom: active.bottom, right },
      ];
      for (const band of bands) if (band.top <= band.bottom && band.left <= band.right) add('g-range-tint', band);
      add('g-active', active);
    }
    add('g-sel', block);

    const x = X(right + 1) - ox;
    const y = Y(bottom + 1) - oy;
    if (options.onFill && state.whole === null && x > 0 && y > 0 && x <= w + 0.5 && y <= h + 0.5) {
      const handle = el('div', 'g-fill-handle');
      place(handle, { left: x - 4, top: y - 4, width: 7, height: 7 });
      layer.append(handle);
    }
    for (const area of [state.fillTo, state.moveTo]) if (area !== null) add('g-fill-to', area);
    if (state.copied !== null) add('g-copied', state.copied);
    for (const mark of state.refs) {
      const node = add('g-ref', mark);
      node.style.borderColor = mark.colour;
      node.style.backgroundColor = `color-mix(in srgb, ${mark.colour} 10%, transparent)`;
    }
    return layer;
  }

  return { pagesLayer, selectionBox };
}

/** The block that all pages take together. */
function around(pages: PageMap['pages']): Area {
  let [top, left, bottom, right] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY, 1, 1];
  for (const { rows, cols } of pages) {
    [top, bottom] = [Math.min(top, rows[0]), Math.max(bottom, rows[1])];
    [left, right] = [Math.min(left, cols[0]), Math.max(right, cols[1])];
  }
  return { top, left, bottom, right };
}

const MARGIN = 20_000;
/** A span cut where it lies far outside a pane of that length. */
function near(from: number, length: number, pane: number): readonly [from: number, length: number] {
  const start = Math.max(from, -MARGIN);
  const end = Math.min(from + length, (Number.isFinite(pane) ? pane : MARGIN) + MARGIN);
  return [start, Math.max(0, end - start)];
}
