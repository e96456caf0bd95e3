/**
 * The cells of one pane. Each row on screen is a strip of elements, kept while the pane scrolls: of a strip that met new
 * columns, new cells or a changed neighbour only what differs is built. Merged areas are strips of their own, since they
 * outlast their first row. A pane's layers, back to front: the sheet, which scrolling only moves (boxes with their fills
 * and gridlines, the cells' own borders, the texts), the things on it, the page map, what is chosen.
 */
import type { Boxes } from './boxes.ts';
import { type Edge, edgesOf, pathsOf } from './edges.ts';
import { el, fill, px, svg } from './elements.ts';
import { type Geometry, INDENT, PAD, refAt } from './geometry.ts';
import { warnMark } from './marks.ts';
import { overflowSpans, type Span } from './overflow.ts';
import { firstFrom, type Rows } from './rows.ts';
import type { Texts } from './text.ts';
import type { Area, Cell, GridState } from './types.ts';

/** Something drawn for one cell, and what it was drawn from. */
type Drawn = {
  readonly row: number;
  readonly cell: Cell | null;
  readonly a: string | number | null;
  readonly b: string | number | null;
  readonly c: string | null;
  readonly node: HTMLElement;
};

type Strip = {
  /** What it was built from; the next row's cells decide the edge between the two. */
  cells: readonly Cell[] | null;
  next: readonly Cell[] | null;
  c0: number;
  c1: number;
  readonly boxes: HTMLElement;
  readonly edges: SVGSVGElement;
  readonly texts: HTMLElement;
  grounds: SVGSVGElement | null;
  /** By column: a text's is its own cell's; a warning's is that number negated. */
  readonly boxAt: Map<number, Drawn>;
  readonly textAt: Map<number, Drawn>;
  /** By their look: few drawings, however many lines. */
  readonly edgeAt: Map<string, SVGPathElement>;
};

/** The rectangles of a cell that has no box: its fill and its gridlines. */
type Ground = { readonly fill: string; readonly right: string; readonly bottom: string };

const rectangle = (x: number, y: number, w: number, h: number): string => `M${x} ${y}h${w}v${h}h${-w}z`;

export type PaneView = {
  readonly node: HTMLElement;
  /** What scrolling moves as a whole. */
  readonly sheet: HTMLElement;
  readonly boxes: HTMLElement;
  readonly edges: HTMLElement;
  readonly texts: HTMLElement;
  readonly objects: HTMLElement;
  /** By row, and by merged area. */
  readonly strips: Map<number | Area, Strip>;
  /** By a row's height, then by column: rows of one height share them. */
  readonly grounds: Map<number, Ground[]>;
  /** The place of the sheet the strips count from: before them all, and near them. */
  baseX: number;
  baseY: number;
  drawn: number;
  c0: number;
  c1: number;
  /** The columns from c0 to c1 that show, and the one after them: its fill and border reach in. */
  columns: readonly number[];
};

export function paneView(node: HTMLElement): PaneView {
  const sheet = el('div', 'g-sheet');
  const boxes = el('div', 'g-cells');
  const edges = el('div', 'g-edges');
  const texts = el('div', 'g-text');
  sheet.append(boxes, edges, texts);
  return {
    node,
    sheet,
    boxes,
    edges,
    texts,
    objects: el('div', 'g-objects'),
    strips: new Map(),
    grounds: new Map(),
    baseX: 0,
    baseY: 0,
    drawn: -1,
    c0: 0,
    c1: 0,
    columns: [],
  };
}

export function emptyPane(pane: PaneView): void {
  if (pane.drawn === -1) return;
  pane.drawn = -1;
  pane.strips.clear();
  pane.grounds.clear();
  for (const layer of [pane.boxes, pane.edges, pane.texts, pane.objects, pane.node]) layer.replaceChildren();
}

/** A base lies this far before what is first drawn from it, and strips count at most four times as far. */
const FAR = 30_000;

export type CellTools = {
  readonly geometry: Geometry;
  readonly rows: Rows;
  readonly text: Texts;
  readonly boxes: Boxes;
  readonly heldBoxes: (ox: number, oy: number) => readonly HTMLElement[];
  readonly pagesLayer: (ox: number, oy: number, w: number, h: number) => SVGElement;
  readonly selectionBox: (ox: number, oy: number, w: number, h: number) => HTMLElement;
};

const NOWHERE = { from: 0, to: -1 };

const blank = (col: number, style: Cell[1]): Cell => [col, style, '', 'blank', null, -1, '', false];

const sameCell = (a: Cell | null, b: Cell | null): boolean =>
  a === b || (a !== null && b !== null && a.length === b.length && a.every((value, i) => value === b[i]));

export type Cells = ReturnType<typeof makeCells>;

export function makeCells(state: GridState, tools: CellTools) {
  const { geometry, rows, text, boxes } = tools;
  const { X, Y, scaled: z, dpr } = geometry;
  const { lookFor, emptyStyle } = rows;
  const { measureText, roughWidth } = text;
  const { position, textBox, fillOf } = boxes;

  const widthOf = (col: number): number => X(col + 1) - X(col);
  const heightOf = (row: number): number => Y(row + 1) - Y(row);
  /** With very many cells on screen, those with nothing but a fill and lines have no box. */
  let plainly = false;
  /** With very many texts too small to read, each is a stroke as long as it. */
  let strokes = false;
  function drawPlainly(plain: boolean, tiny: boolean): void {
    if (plain === plainly && tiny === strokes) return;
    plainly = plain;
    strokes = tiny;
    state.drawn++;
  }

  // --- Strips -------------------------------------------------------------------------------------------------------

  /** What a row shows in some columns, empty cells with a format among them. */
  function shownIn(row: number, columns: readonly number[]): readonly (Cell | null)[] {
    const cells = rows.cellsOfRow(row) ?? [];
    const formatted = state.colStyles.length > 0 || state.rowStyles.has(row);
    let next = cells.length === 0 ? 0 : firstFrom(cells, columns[0]!);
    return columns.map(col => {
      while (next < cells.length && cells[next]![0] < col) next++;
      const cell = cells[next];
      if (cell !== undefined && cell[0] === col) return cell;
      const style = formatted ? emptyStyle(row, col) : 0;
      return style === 0 ? null : blank(col, style);
    });
  }

  function newStrip(pane: PaneView): Strip {
    const strip = {
      cells: null,
      next: null,
      c0: 0,
      c1: -1,
      boxes: el('div', 'g-strip'),
      edges: svg('svg', { class: 'g-borders' }),
      texts: el('div', 'g-strip'),
      grounds: null,
      boxAt: new Map(),
      textAt: new Map(),
      edgeAt: new Map(),
    };
    pane.boxes.append(strip.boxes);
    return strip;
  }

  /** Stands a strip where its row or merged area is. */
  function stand(pane: PaneView, { boxes, edges, texts }: Strip, row: number, height: number): void {
    const top = px(Y(row) - pane.baseY);
    for (const layer of [boxes, edges, texts]) layer.style.top = top;
    boxes.style.height = texts.style.height = px(height);
  }

  /**
   * Draws something for one cell, unless it stands there already. What was drawn in its place before is handed on, for a
   * row scrolled out of sight is drawn again as one that came into it.
   */
  function keep(
    from: Map<number, Drawn>,
    key: number,
    drawn: Omit<Drawn, 'node'>,
    layer: HTMLElement,
    make: (before: HTMLElement | null) => HTMLElement | null,
  ): void {
    const before = from.get(key);
    const { row, cell, a, b, c } = drawn;
    if (before !== undefined && before.row === row && before.a === a && before.b === b && before.c === c) {
      if (sameCell(before.cell, cell)) return;
    }
    const node = make(before?.node ?? null);
    if (node !== before?.node) {
      before?.node.remove();
      if (node !== null) layer.append(node);
    }
    if (node === null) from.delete(key);
    else from.set(key, { row, cell, a, b, c, node });
  }

  /** Brings a row's strip up to date with its cells and the pane's columns. */
  function drawRow(pane: PaneView, strip: Strip, row: number, next: number, isFirst: boolean): void {
    const { c0, c1, columns, baseX } = pane;
    const cells = rows.cellsOfRow(row);
    const isSame = strip.cells === cells && strip.next === rows.cellsOfRow(next);
    const standing = isSame ? { from: strip.c0, to: strip.c1 } : NOWHERE;
    const height = heightOf(row);
    const shown = shownIn(row, columns);
    const below = shownIn(next, columns);
    const isMerged = (r: number, c: number): boolean => state.mergeAt(r, c) !== null;
    const { spans, inside } = overflowSpans(row, cells ?? [], c0, c1, {
      lookFor,
      measureText,
      roughWidth,
      widthOf,
      isMerged,
      lastCol: state.nCols,
      padding: 2 * PAD,
      indent: z(INDENT),
    });

    const grounds = makeGrounds();
    drawBoxes(pane, strip, { row, height, standing, shown, below, inside, grounds });
    drawTexts(pane, strip, { row, height, standing, shown, spans, grounds });
    if (plainly) drawGrounds(strip, grounds.paths);

    const borderOf = (cell: Cell | null) => (cell === null ? null : lookFor(cell[1]).border);
    const edges = edgesOf({
      row,
      next,
      columns,
      isFirst,
      borders: shown.map(borderOf),
      under: below.map(borderOf),
      mergeAt: state.mergeAt,
      left: col => X(col) - baseX,
      height,
      dpr: dpr(),
    });
    drawEdges(strip, edges);

    if (strip.edgeAt.size > 0 && !strip.edges.isConnected) pane.edges.append(strip.edges);
    if (strip.textAt.size > 0 && !strip.texts.isConnected) pane.texts.append(strip.texts);
    Object.assign(strip, { cells, next: rows.cellsOfRow(next), c0, c1 });
  }

  /** Rectangles gathered by their colour; '' is the gridlines'. */
  function makeGrounds() {
    const paths = new Map<string, string>();
    const add = (colour: string, path: string): void => {
      paths.set(colour, (paths.get(colour) ?? '') + path);
    };
    return { paths, add };
  }

  type RowDrawn = {
    readonly row: number;
    readonly height: number;
    /** The columns whose cells and neighbours are those that were drawn: only new columns came beside them. */
    readonly standing: { readonly from: number; readonly to: number };
    /** What the row shows in each of the pane's columns. */
    readonly shown: readonly (Cell | null)[];
    readonly grounds: ReturnType<typeof makeGrounds>;
  };

  type RowBoxes = RowDrawn & { readonly below: readonly (Cell | null)[]; readonly inside: ReadonlySet<number> };
  function drawBoxes(pane: PaneView, strip: Strip, drawn: RowBoxes): void {
    const { row, height, standing, shown, below, inside, grounds } = drawn;
    const { c0, c1, columns, baseX } = pane;
    const { gridlines } = state.view!.layout;
    const hair = Math.max(1, Math.floor(dpr())) / dpr();
    let known = pane.grounds.get(height);
    if (known === undefined) pane.grounds.set(height, (known = []));
    for (const col of strip.boxAt.keys()) if (col < c0 || col > c1) forget(strip.boxAt, col);
    for (const [i, col] of columns.entries()) {
      if (col > c1) break;
      if (!plainly && col >= standing.from && col <= standing.to) continue;
      if (state.mergeAt(row, col) !== null) {
        forget(strip.boxAt, col);
        continue;
      }
      const ref = refAt(row, col);
      const cell = shown[i]!;
      const fill = fillOf(cell);
      // A gridline gives way to the fill that begins at it.
      const lines = gridlines && fill === null;
      const right = lines && !inside.has(col) ? (fillOf(shown[i + 1] ?? null) ?? '') : null;
      const bottom = lines ? (fillOf(below[i]!) ?? '') : null;
      const corner = fillOf(below[i + 1] ?? null) ?? (bottom || right || '');
      const left = X(col) - baseX;
      const width = widthOf(col);
      if (plainly && !boxes.isMarked(cell, ref)) {
        forget(strip.boxAt, col);
        known[col] ??= {
          fill: rectangle(left, 0, width, height),
          right: rectangle(left + width - hair, 0, hair, height),
          bottom: rectangle(left, height - hair, width, hair),
        };
        const ground = known[col];
        if (fill !== null) grounds.add(fill, ground.fill);
        if (right !== null) grounds.add(right, ground.right);
        if (bottom !== null) grounds.add(bottom, ground.bottom);
      } else {
        keep(strip.boxAt, col, { row, cell, a: right, b: bottom, c: corner }, strip.boxes, before =>
          position(cell, { left, width, height }, { right, bottom, corner }, ref, before),
        );
      }
    }
  }

  type RowTexts = RowDrawn & { readonly spans: readonly Span[] };
  function drawTexts(pane: PaneView, strip: Strip, { row, height, standing, shown, spans, grounds }: RowTexts): void {
    const { c1, baseX } = pane;
    const drawn = new Set<number>();
    for (const cell of shown) {
      if (!cell?.[8] || cell[0] > c1 || state.mergeAt(row, cell[0]) !== null) continue;
      const [col] = cell;
      if (X(col + 1) === X(col)) continue;
      drawn.add(-col);
      keep(strip.textAt, -col, { row, cell: null, a: null, b: null, c: null }, strip.texts, () =>
        warnMark(X(col) - baseX, refAt(row, col), z),
      );
    }
    for (const span of spans) {
      const { cell, from, to, origin } = span;
      if (!strokes && origin >= standing.from && origin <= standing.to && strip.textAt.has(origin)) {
        drawn.add(origin);
        continue;
      }
      const left = X(from) - baseX;
      const width = X(to + 1) - X(from);
      if (strokes) {
        const stroke = boxes.strokeOf(cell, width);
        grounds.add(stroke.colour, rectangle(left + stroke.x, height * 0.35, stroke.width, height * 0.35));
        continue;
      }
      drawn.add(origin);
      keep(strip.textAt, origin, { row, cell, a: from, b: to, c: null }, strip.texts, before =>
        textBox(cell, { left, width, height }, false, span, refAt(row, origin), before),
      );
    }
    for (const key of strip.textAt.keys()) if (!drawn.has(key)) forget(strip.textAt, key);
  }

  function forget(from: Map<number, Drawn>, key: number): void {
    from.get(key)?.node.remove();
    from.delete(key);
  }

  /** A row's fills and gridlines in one drawing, where its plain cells have no boxes; '' is the gridlines' colour. */
  function drawGrounds(strip: Strip, grounds: ReadonlyMap<string, string>): void {
    strip.grounds ??= svg('svg', { class: 'g-borders' });
    const paths = [...grounds].map(([colour, d]) =>
      svg('path', colour === '' ? { class: 'g-gridlines', d } : { fill: colour, d }),
    );
    strip.grounds.replaceChildren(...paths);
    if (!strip.grounds.isConnected) strip.boxes.prepend(strip.grounds);
  }

  function drawEdges(strip: Strip, edges: readonly Edge[]): void {
    if (edges.length === 0 && strip.edgeAt.size === 0) return;
    const paths = pathsOf(edges);
    // A row drawn again keeps the order of a fresh one: where lines of two colours cross, the later one is seen.
    let place = strip.edges.firstElementChild;
    for (const [key, { colour, dash, width, d }] of paths) {
      let node = strip.edgeAt.get(key);
      if (node === undefined) {
        const pen = { fill: 'none', stroke: colour, 'stroke-width': width, 'stroke-dasharray': dash };
        node = svg('path', dash === null ? { fill: colour } : pen);
        strip.edgeAt.set(key, node);
      }
      if (node === place) place = place.nextElementSibling;
      else strip.edges.insertBefore(node, place);
      if (node.getAttribute('d') !== d) node.setAttribute('d', d);
    }
    for (const [key, node] of strip.edgeAt) {
      if (paths.has(key)) continue;
      node.remove();
      strip.edgeAt.delete(key);
    }
  }

  function drawMerged(pane: PaneView, strip: Strip, area: Area, height: number): void {
    const left = X(area.left) - pane.baseX;
    const width = X(area.right + 1) - X(area.left);
    const cell = rows.drawnCell(area.top, area.left);
    const line = state.view!.layout.gridlines && fillOf(cell) === null ? '' : null;
    const ref = refAt(area.top, area.left);
    const place = { left, width, height };
    keep(strip.boxAt, area.left, { row: area.top, cell, a: line, b: line, c: null }, strip.boxes, before =>
      position(cell, place, { right: line, bottom: line, corner: '' }, ref, before),
    );
    if (width > 0 && cell !== null && (cell[2] !== '' || cell[7])) {
      keep(strip.textAt, area.left, { row: area.top, cell, a: null, b: null, c: null }, strip.texts, before =>
        textBox(cell, place, true, null, ref, before),
      );
    } else {
      forget(strip.textAt, area.left);
    }
    if (strip.textAt.size > 0 && !strip.texts.isConnected) pane.texts.append(strip.texts);
    strip.cells = rows.cellsOfRow(area.top);
  }

  function drop(strips: PaneView['strips'], key: number | Area): void {
    const { boxes, edges, texts } = strips.get(key)!;
    for (const layer of [boxes, edges, texts]) layer.remove();
    strips.delete(key);
  }

  function drawRows(pane: PaneView, r0: number, r1: number): void {
    const { strips, c0, c1 } = pane;
    const shown = geometry.rowsShown(r0, r1);
    const wanted = new Set(shown);
    const gone = [...strips.keys()].filter(key => typeof key === 'number' && !wanted.has(key));
    const firstShown = state.page !== null ? r0 : 1;
    for (const row of shown) {
      const next = geometry.rowAfter(row);
      let strip = strips.get(row);
      if (strip === undefined) {
        const old = gone.pop();
        strip = old === undefined ? newStrip(pane) : strips.get(old)!;
        if (old !== undefined) strips.delete(old);
        strips.set(row, strip);
        strip.c1 = -1;
        stand(pane, strip, row, heightOf(row));
      }
      const current = strip.cells === rows.cellsOfRow(row) && strip.next === rows.cellsOfRow(next);
      if (!current || strip.c0 !== c0 || strip.c1 !== c1) drawRow(pane, strip, row, next, row === firstShown);
    }
    for (const row of gone) drop(strips, row);
  }

  function drawAreas(pane: PaneView, r0: number, r1: number): void {
    const { strips, c0, c1 } = pane;
    const wanted = new Set<Area>();
    for (const area of state.merges) {
      if (area.top > r1 || area.bottom < r0 || area.left > c1 || area.right < c0) continue;
      const height = Y(area.bottom + 1) - Y(area.top);
      if (height <= 0 || X(area.right + 1) <= X(area.left)) continue;
      wanted.add(area);
      const before = strips.get(area);
      if (before?.cells === rows.cellsOfRow(area.top)) continue;
      const strip = before ?? newStrip(pane);
      stand(pane, strip, area.top, height);
      drawMerged(pane, strip, area, height);
      strips.set(area, strip);
    }
    for (const key of strips.keys()) if (typeof key === 'object' && !wanted.has(key)) drop(strips, key);
  }

  function drawPane(
    pane: PaneView,
    r0: number,
    r1: number,
    c0: number,
    c1: number,
    ox: number,
    oy: number,
    main = false,
  ): void {
    const strays = (at: number, base: number): boolean => at < base || at > base + 4 * FAR;
    if (pane.drawn !== state.drawn || strays(X(c0), pane.baseX) || strays(Y(r0), pane.baseY)) {
      emptyPane(pane);
      Object.assign(pane, { drawn: state.drawn, baseX: X(c0) - FAR, baseY: Y(r0) - FAR });
    }
    pane.c0 = c0;
    pane.c1 = c1;
    pane.columns = [...geometry.colsShown(c0, c1), geometry.colAfter(c1)];

    drawRows(pane, r0, r1);
    drawAreas(pane, r0, r1);

    const { style } = pane.sheet;
    style.width = px(X(c1 + 1) - pane.baseX);
    style.height = px(Y(r1 + 1) - pane.baseY);
    style.transform = `translate(${px(pane.baseX - ox)}, ${px(pane.baseY - oy)})`;
    if (main) fill(pane.objects, tools.heldBoxes(ox, oy));
    const w = Number.parseFloat(pane.node.style.width) || Number.POSITIVE_INFINITY;
    const h = Number.parseFloat(pane.node.style.height) || Number.POSITIVE_INFINITY;
    const over = [tools.selectionBox(ox, oy, w, h)] as Element[];
    if (state.pages !== null) over.unshift(tools.pagesLayer(ox, oy, w, h));
    if (pane.node.firstChild !== pane.sheet) pane.node.replaceChildren(pane.sheet, pane.objects);
    while (pane.node.childElementCount > 2) pane.node.lastChild!.remove();
    pane.node.append(...over);
  }

  return { drawPane, drawPlainly };
}
