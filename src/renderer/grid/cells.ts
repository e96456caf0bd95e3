/**
 * The cells of one pane. Each row on screen is a strip of elements, kept while the pane scrolls: of a strip that met new
 * columns, new cells or a changed neighbour only what differs is built. Merged areas are strips of their own, since they
 * outlast their first row. A pane's layers, back to front: the sheet, which scrolling only moves (boxes with their fills
 * and gridlines, the cells' own borders, the texts), the things on it, the page map, what is chosen.
 */
import { type Edge, edgesOf, pathsOf } from './edges.ts';
import { el, fill, place, px, svg } from './elements.ts';
import { type Geometry, PAD, refAt } from './geometry.ts';
import { barNode, iconNode, mixWhite, showsTick, sparkNode, tickNode, tickRect, warnMark } from './marks.ts';
import { overflowSpans, type Span } from './overflow.ts';
import type { Rows } from './rows.ts';
import type { Texts } from './text.ts';
import type { Area, Cell, GridState, Look } from './types.ts';

/** Something drawn for one cell, and what it was drawn from. */
type Drawn = {
  readonly cell: Cell | null;
  readonly a: string | number | null;
  readonly b: string | number | null;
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
  /** The place of the sheet the strips count from: before them all, and near them. */
  baseX: number;
  baseY: number;
  drawn: number;
  c0: number;
  c1: number;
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
    baseX: 0,
    baseY: 0,
    drawn: -1,
    c0: 0,
    c1: 0,
  };
}

export function emptyPane(pane: PaneView): void {
  if (pane.drawn === -1) return;
  pane.drawn = -1;
  pane.strips.clear();
  for (const layer of [pane.boxes, pane.edges, pane.texts, pane.objects, pane.node]) layer.replaceChildren();
}

/** A base lies this far before what is first drawn from it, and strips count at most four times as far. */
const FAR = 30_000;

export type CellTools = {
  readonly geometry: Geometry;
  readonly rows: Rows;
  readonly text: Texts;
  readonly heldBoxes: (ox: number, oy: number) => readonly HTMLElement[];
  readonly pagesLayer: (ox: number, oy: number, w: number, h: number) => SVGElement;
  readonly selectionBox: (ox: number, oy: number, w: number, h: number) => HTMLElement;
};

const MOST_MODELS = 5_000;

const blank = (col: number, style: Cell[1]): Cell => [col, style, '', 'blank', null, -1, '', false];

const sameCell = (a: Cell | null, b: Cell | null): boolean =>
  a === b || (a !== null && b !== null && a.length === b.length && a.every((value, i) => value === b[i]));

/** An angle as the file has it (0 to 90 up, 91 to 180 down, 255 letters under each other) in degrees up. */
const degreesUp = (rotation: number): number => (rotation > 90 ? 90 - rotation : rotation);
const STACKED = 255;

export type Cells = ReturnType<typeof makeCells>;

export function makeCells(state: GridState, tools: CellTools) {
  const { geometry, rows, text } = tools;
  const { X, Y, scaled: z, dpr } = geometry;
  const { lookFor, emptyStyle } = rows;
  const { fontFor, measureText, roughWidth } = text;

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

  /**
   * Empty elements by what they were made for, copied for each cell: setting styles one by one is most of what drawing a
   * cell costs, and a column's cells are alike.
   */
  let models = new Map<string, HTMLElement>();
  let modelsFor = -1;
  function copied(key: string, make: () => HTMLElement): HTMLElement {
    if (modelsFor !== state.drawn || models.size > MOST_MODELS) {
      models = new Map();
      modelsFor = state.drawn;
    }
    let model = models.get(key);
    if (model === undefined) models.set(key, (model = make()));
    return model.cloneNode(false) as HTMLElement;
  }

  // --- Boxes --------------------------------------------------------------------------------------------------------

  /**
   * A cell's or merged area's box. Its right and bottom pixels are the gridlines, in the colour of the fill that begins
   * there; null draws none.
   */
  function position(
    cell: Cell | null,
    left: number,
    width: number,
    height: number,
    right: string | null,
    bottom: string | null,
    key: string,
  ): HTMLElement {
    const fill = cell === null ? null : fillOf(cell);
    const node = copied(`${left} ${width} ${right} ${bottom} ${fill}`, () => {
      const made = el('div', `g-cell${right === null ? '' : ' g-line-r'}${bottom === null ? '' : ' g-line-b'}`);
      const { style } = made;
      style.marginLeft = px(left);
      style.width = px(width);
      if (right) style.borderRightColor = right;
      if (bottom) style.borderBottomColor = bottom;
      if (fill !== null) style.backgroundColor = fill;
      return made;
    });
    node.setAttribute('data-ref', key);
    if (state.notes.has(key)) node.append(el('div', 'g-note'));
    if (state.threads.has(key)) node.append(el('div', 'g-thread'));
    if (cell !== null) decorate(node, cell, width, height);
    if (node.firstChild !== null) node.classList.add('g-marked');
    return node;
  }

  /** The small drawings in a cell. */
  function decorate(node: HTMLElement, cell: Cell, width: number, height: number): void {
    const look = lookFor(cell[1]);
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

  // --- Texts --------------------------------------------------------------------------------------------------------

  /** Looks by number, for the models' keys. */
  const numbers = new WeakMap<Look, number>();
  let numbered = 0;

  function textNode(look: Look, h: string, classes: string, left: number, width: number): HTMLElement {
    let number = numbers.get(look);
    if (number === undefined) numbers.set(look, (number = ++numbered));
    return copied(`${number} ${h}${classes} ${left} ${width}`, () => {
      const made = el('div', `g-txt${classes}`);
      made.dataset['h'] = h;
      made.dataset['v'] = look.align.vertical;
      const { style } = made;
      style.marginLeft = px(left);
      style.width = px(width);
      style.font = fontFor(look);
      style.lineHeight = '1.2';
      style.color = look.font.color || '#000000';
      const { underline, strike } = look.font;
      if (underline || strike) {
        style.textDecorationLine = `${underline ? 'underline' : ''}${strike ? ' line-through' : ''}`.trim();
        if (underline && /double/i.test(underline)) style.textDecorationStyle = 'double';
      }
      return made;
    });
  }

  /** A run inside a text box: what is turned or narrowed keeps its box to be cut by. */
  function run(words: string): HTMLElement {
    const node = el('span', 'g-run');
    node.textContent = words;
    return node;
  }

  function turned(node: HTMLElement, words: string, look: Look, h: string, width: number, height: number): void {
    const { rotation, vertical } = look.align;
    const inner = run(words);
    if (rotation === STACKED || rotation === 90 || rotation === 180) {
      node.classList.add(rotation === STACKED ? 'g-stacked' : rotation === 90 ? 'g-upward' : 'g-downward');
      node.append(inner);
      return;
    }
    // The slanted line's own rectangle is what the cell's placing moves.
    const angle = degreesUp(rotation);
    const radians = (Math.abs(angle) * Math.PI) / 180;
    const long = measureText(words, look);
    const high = z((look.font.size * 4) / 3) * 1.2;
    const w = long * Math.cos(radians) + high * Math.sin(radians);
    const t = long * Math.sin(radians) + high * Math.cos(radians);
    // Centred, the line's foot stands in the middle of the cell.
    const foot = high * Math.sin(radians);
    const middle = angle > 0 ? (width - foot) / 2 : (width + foot) / 2 - w;
    const left = h === 'right' ? width - w - PAD : h === 'center' ? middle : PAD;
    const top = vertical === 'top' ? 0 : vertical === 'center' ? (height - t) / 2 : height - t;
    node.classList.add('g-slanted');
    place(inner, { left: left + (w - long) / 2, top: top + (t - high) / 2, width: long, height: high });
    inner.style.transform = `rotate(${-angle}deg)`;
    node.append(inner);
  }

  /** What stands in a box surely fits it: one line of so many pixels, in a row tall enough. */
  const fits = (look: Look, width: number, room: number, height: number): boolean =>
    width <= room && z((look.font.size * 4) / 3) * 1.2 < height;

  function textBox(
    cell: Cell,
    left: number,
    width: number,
    height: number,
    merged: boolean,
    span: Span | null,
    row: number,
  ): HTMLElement | null {
    const [col, style, value, kind, colour, fillAt, fillChar, hashes] = cell;
    if (showsTick(cell, lookFor)) return null;
    const look = lookFor(style);
    const { align } = look;
    const formula = kind === 'formula';
    const own = align.horizontal;
    let h = own === 'centerContinuous' ? 'center' : own;
    if (formula) h = 'left';
    else if (own === 'general')
      h = kind === 'number' ? 'right' : kind === 'bool' || kind === 'error' ? 'center' : 'left';
    // Excel breaks texts only; a number's digits stay together.
    const wraps = align.wrap && !formula && kind !== 'number';

    const placing = hashes ? 'center' : h;
    const node = textNode(look, placing, `${merged ? ' g-merged' : ''}${wraps ? ' g-wrap' : ''}`, left, width);
    if (colour !== null) node.style.color = colour;
    node.setAttribute('data-ref', refAt(row, span?.origin ?? col));
    let room = width - 2 * PAD;
    if (typeof style === 'object' && style.icon && h === 'left') {
      node.style.paddingLeft = px(PAD + z(18));
      room -= z(18);
    } else if (align.indent > 0 && !formula) {
      node.style[h === 'right' ? 'paddingRight' : 'paddingLeft'] = px(PAD + z(align.indent * 9));
      room -= z(align.indent * 9);
    }

    let cut = true;
    if (hashes) {
      node.textContent = '#'.repeat(Math.max(1, Math.floor(room / Math.max(1, measureText('#', look)))));
    } else if (fillAt >= 0) {
      node.classList.add('g-fillrow');
      const filled = el('span', 'g-fill');
      filled.textContent = fillChar === ' ' || fillChar === '' ? '' : fillChar.repeat(256);
      node.append(run(value.slice(0, fillAt)), filled, run(value.slice(fillAt)));
    } else if (h === 'fill' && value !== '') {
      const times = Math.floor(room / Math.max(1, measureText(value, look)));
      node.textContent = value.repeat(Math.max(1, Math.min(times, 1000)));
    } else {
      const words = wraps ? value : value.replace(/\r?\n/g, ' ');
      const rough = wraps ? Number.POSITIVE_INFINITY : roughWidth(words, look);
      const measured = kind === 'number' && room > 0 && rough > room ? measureText(words, look) : 0;
      cut = !fits(look, rough, room, height);
      if (align.rotation && !formula) {
        turned(node, words, look, h, width, height);
        cut = !node.classList.contains('g-slanted');
      } else if (measured > room) {
        const inner = run(words);
        const edge = h === 'right' ? 'right' : h === 'center' ? 'center' : 'left';
        inner.style.transform = `scaleX(${Math.round((room / measured) * 1e4) / 1e4})`;
        inner.style.transformOrigin = `${edge} center`;
        node.append(inner);
      } else if (span !== null && own === 'center' && span.from !== span.to) {
        // It stays centred on its own cell, however far it may run to either side.
        const inner = run(words);
        const middle = (X(span.origin) + X(span.origin + 1)) / 2 - (X(span.from) + X(span.to + 1)) / 2;
        inner.style.transform = `translateX(${px(middle)})`;
        node.append(inner);
      } else {
        node.textContent = words;
      }
    }
    if (cut) node.classList.add('g-cut');
    return node;
  }

  // --- Strips -------------------------------------------------------------------------------------------------------

  /** A layer's part of a strip, standing at its place. */
  function holder(left: number, top: number, height: number): HTMLElement {
    const node = el('div', 'g-strip');
    node.style.left = px(left);
    node.style.top = px(top);
    node.style.height = px(height);
    return node;
  }

  type Shown = Pick<Cell, 1> | null;
  /** The cells a row shows, empty ones with a format among them. */
  function shownIn(row: number): (col: number) => Cell | null {
    const cells = rows.cellsOfRow(row) ?? [];
    const plain = cells.length === 0 && state.colStyles.length === 0 && !state.rowStyles.has(row);
    if (plain) return () => null;
    const byCol = new Map(cells.map(cell => [cell[0], cell]));
    return col => {
      const cell = byCol.get(col);
      if (cell !== undefined) return cell;
      const style = emptyStyle(row, col);
      return style === 0 ? null : blank(col, style);
    };
  }
  const fillOf = (cell: Shown): string | null => (cell === null ? null : lookFor(cell[1]).fill);

  function newStrip(pane: PaneView, row: number, height: number): Strip {
    const top = Y(row) - pane.baseY;
    const strip = {
      cells: null,
      next: null,
      c0: 0,
      c1: -1,
      boxes: holder(0, top, height),
      edges: svg('svg', { class: 'g-borders' }),
      texts: holder(0, top, height),
      grounds: null,
      boxAt: new Map(),
      textAt: new Map(),
      edgeAt: new Map(),
    };
    strip.edges.style.top = px(top);
    pane.boxes.append(strip.boxes);
    return strip;
  }

  /** Takes over what a cell had drawn where nothing of it changed, and puts a new node in its place otherwise. */
  function keep(
    from: Map<number, Drawn>,
    key: number,
    cell: Cell | null,
    a: Drawn['a'],
    b: Drawn['b'],
    layer: HTMLElement,
    make: () => HTMLElement | null,
  ): void {
    const before = from.get(key);
    if (before !== undefined) {
      if (before.a === a && before.b === b && sameCell(before.cell, cell)) return;
      before.node.remove();
      from.delete(key);
    }
    const node = make();
    if (node === null) return;
    layer.append(node);
    from.set(key, { cell, a, b, node });
  }

  /** Brings a row's strip up to date with its cells and the pane's columns. */
  function drawRow(pane: PaneView, strip: Strip, row: number, next: number, isFirst: boolean): void {
    const { c0, c1, baseX } = pane;
    const cells = rows.cellsOfRow(row);
    const height = heightOf(row);
    const at = shownIn(row);
    const below = shownIn(next);
    const isMerged = (r: number, c: number): boolean => state.mergeAt(r, c) !== null;
    const { gridlines } = state.view!.layout;
    const tools = { lookFor, measureText, roughWidth, widthOf, isMerged, lastCol: state.nCols, padding: 2 * PAD };
    const { spans, inside } = overflowSpans(row, cells ?? [], c0, c1, tools);

    for (const col of strip.boxAt.keys()) if (col < c0 || col > c1) forget(strip.boxAt, col);
    const texts = new Set<number>();
    const columns = geometry.colsShown(c0, c1);
    const shown = columns.map(at);
    const grounds = new Map<string, string>();
    const hair = Math.max(1, Math.floor(dpr())) / dpr();
    const ground = (colour: string, x: number, y: number, w: number, h: number): void => {
      grounds.set(colour, `${grounds.get(colour) ?? ''}M${x} ${y}h${w}v${h}h${-w}z`);
    };
    for (const [i, col] of columns.entries()) {
      if (isMerged(row, col)) continue;
      const cell = shown[i]!;
      const lines = gridlines && fillOf(cell) === null;
      const beside = i + 1 < columns.length ? shown[i + 1]! : at(col + 1);
      const right = lines && !inside.has(col) ? (fillOf(beside) ?? '') : null;
      const bottom = lines ? (fillOf(below(col)) ?? '') : null;
      const left = X(col) - baseX;
      const width = widthOf(col);
      if (plainly && !isMarked(cell, row, col)) {
        forget(strip.boxAt, col);
        const colour = fillOf(cell);
        if (colour !== null) ground(colour, left, 0, width, height);
        if (right !== null) ground(right, left + width - hair, 0, hair, height);
        if (bottom !== null) ground(bottom, left, height - hair, width, hair);
      } else {
        keep(strip.boxAt, col, cell, right, bottom, strip.boxes, () =>
          position(cell, left, width, height, right, bottom, refAt(row, col)),
        );
      }
      if (cell?.[8]) {
        texts.add(-col);
        keep(strip.textAt, -col, cell, null, null, strip.texts, () => warnMark(left, refAt(row, col), z));
      }
    }
    for (const span of spans) {
      const { cell, from, to, origin } = span;
      if (strokes) {
        const left = X(from) - baseX;
        const { colour, x, width } = strokeOf(cell, X(to + 1) - X(from));
        ground(colour, left + x, height * 0.35, width, height * 0.35);
        continue;
      }
      texts.add(origin);
      keep(strip.textAt, origin, cell, from, to, strip.texts, () =>
        textBox(cell, X(from) - baseX, X(to + 1) - X(from), height, false, span, row),
      );
    }
    for (const key of strip.textAt.keys()) if (!texts.has(key)) forget(strip.textAt, key);
    drawGrounds(strip, grounds);

    const lineAt = (of: (col: number) => Cell | null) => (col: number) => {
      const cell = of(col);
      return cell === null ? null : lookFor(cell[1]).border;
    };
    const edges = edgesOf({
      row,
      next,
      columns,
      isFirst,
      at: lineAt(at),
      below: lineAt(below),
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

  function forget(from: Map<number, Drawn>, key: number): void {
    from.get(key)?.node.remove();
    from.delete(key);
  }

  /** A text too small to read. */
  function strokeOf(cell: Cell, room: number): { readonly colour: string; readonly x: number; readonly width: number } {
    const look = lookFor(cell[1]);
    const { horizontal } = look.align;
    const width = Math.max(0, Math.min(room - 2, roughWidth(cell[2] || '####', look)));
    const right = horizontal === 'right' || (horizontal === 'general' && cell[3] === 'number');
    const x = right ? room - 1 - width : horizontal === 'center' ? (room - width) / 2 : 1;
    return { colour: mixWhite(cell[4] ?? look.font.color, 0.55), x, width };
  }

  /** A cell that shows more than a fill, lines and words. */
  function isMarked(cell: Cell | null, row: number, col: number): boolean {
    if (state.notes.size + state.threads.size > 0) {
      const key = refAt(row, col);
      if (state.notes.has(key) || state.threads.has(key)) return true;
    }
    return cell !== null && (typeof cell[1] === 'object' || lookFor(cell[1]).tick);
  }

  /** A row's fills and gridlines in one drawing, where its plain cells have no boxes; '' is the gridlines' colour. */
  function drawGrounds(strip: Strip, grounds: ReadonlyMap<string, string>): void {
    if (!plainly) return;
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
    for (const [key, { colour, dash, width, d }] of paths) {
      let node = strip.edgeAt.get(key);
      if (node === undefined) {
        const pen = { fill: 'none', stroke: colour, 'stroke-width': width, 'stroke-dasharray': dash };
        node = svg('path', dash === null ? { fill: colour } : pen);
        strip.edgeAt.set(key, node);
        strip.edges.append(node);
      }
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
    keep(strip.boxAt, area.left, cell, line, line, strip.boxes, () =>
      position(cell, left, width, height, line, line, refAt(area.top, area.left)),
    );
    if (cell !== null && (cell[2] !== '' || cell[7])) {
      keep(strip.textAt, area.left, cell, null, null, strip.texts, () =>
        textBox(cell, left, width, height, true, null, area.top),
      );
    } else {
      forget(strip.textAt, area.left);
    }
    if (strip.textAt.size > 0 && !strip.texts.isConnected) pane.texts.append(strip.texts);
    strip.cells = rows.cellsOfRow(area.top);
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
    const { strips } = pane;
    const strays = (at: number, base: number): boolean => at < base || at > base + 4 * FAR;
    if (pane.drawn !== state.drawn || strays(X(c0), pane.baseX) || strays(Y(r0), pane.baseY)) {
      emptyPane(pane);
      Object.assign(pane, { drawn: state.drawn, baseX: X(c0) - FAR, baseY: Y(r0) - FAR });
    }
    pane.c0 = c0;
    pane.c1 = c1;

    const wanted = new Set<number | Area>();
    const firstShown = state.page !== null ? r0 : 1;
    for (const row of geometry.rowsShown(r0, r1)) {
      const height = heightOf(row);
      wanted.add(row);
      const next = geometry.rowAfter(row);
      const strip = strips.get(row) ?? newStrip(pane, row, height);
      const current = strip.cells === rows.cellsOfRow(row) && strip.next === rows.cellsOfRow(next);
      if (current && strip.c0 === c0 && strip.c1 === c1) continue;
      drawRow(pane, strip, row, next, row === firstShown);
      strips.set(row, strip);
    }
    for (const area of state.merges) {
      if (area.top > r1 || area.bottom < r0 || area.left > c1 || area.right < c0) continue;
      const height = Y(area.bottom + 1) - Y(area.top);
      if (height <= 0 || X(area.right + 1) <= X(area.left)) continue;
      wanted.add(area);
      const before = strips.get(area);
      if (before?.cells === rows.cellsOfRow(area.top)) continue;
      const strip = before ?? newStrip(pane, area.top, height);
      drawMerged(pane, strip, area, height);
      strips.set(area, strip);
    }
    for (const [key, strip] of strips) {
      if (wanted.has(key)) continue;
      for (const node of [strip.boxes, strip.edges, strip.texts]) node.remove();
      strips.delete(key);
    }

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

  return { drawPane, drawPlainly, tickAt, tickHit };
}
