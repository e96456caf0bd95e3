/**
 * The cells of one pane. Each row on screen is a strip of elements, kept while the pane scrolls: of a strip that met new
 * columns, new cells or a changed neighbour only what differs is built. Merged areas are strips of their own, since they
 * outlast their first row. A pane's layers, back to front: the sheet, which scrolling only moves (boxes with their fills
 * and gridlines, the cells' own borders, the texts), the things on it, the page map, what is chosen.
 */
import type { DrawnBox } from './boxes.ts';
import { firstFrom } from './cellblocks.ts';
import { type EdgePath, edgesOf, pathsOf, upright } from './edges.ts';
import { el, fill, px, svg } from './elements.ts';
import { INDENT, refAt } from './geometry.ts';
import { warnMark } from './marks.ts';
import type { GridModules } from './modules.ts';
import { overflowSpans, type Span } from './overflow.ts';
import type { Spot } from './reuse.ts';
import type { DrawnText } from './textboxes.ts';
import type { Area, Cell, GridState } from './types.ts';
import { isWarned } from './warnings.ts';

type Strip = {
  /** What it was built from; the next row's cells decide the edge between the two. */
  row: number;
  cells: readonly Cell[] | null;
  next: readonly Cell[] | null;
  warned: ReadonlySet<number> | undefined;
  c0: number;
  c1: number;
  readonly boxes: HTMLElement;
  readonly edges: SVGSVGElement;
  readonly texts: HTMLElement;
  backgrounds: Drawing | null;
  /** By column; a text's is its own cell's. */
  readonly boxAt: Map<number, DrawnBox>;
  readonly textAt: Map<number, DrawnText>;
  readonly warningAt: Map<number, { readonly node: HTMLElement }>;
  /** By the columns drawn together; null where none of them has a border. */
  readonly edgeAt: Map<number, Drawing | null>;
};

/** Lines and rectangles by their look: few paths, however many of them. */
type Drawing = {
  readonly node: SVGGElement;
  readonly paths: Map<string, { readonly node: SVGPathElement; d: string }>;
};

/**
 * The borders of so many columns are drawn together, always the same ones: while a sheet is scrolled across, they stay as
 * they are, the dashes too.
 */
const TOGETHER = 32;

/** A merged area of more lines is drawn with plain gridlines. */
const MOST_LINES = 500;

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
  /** The columns whose borders are drawn together, by part, and the parts on screen from the last to the first. */
  readonly together: Map<number, readonly number[]>;
  parts: readonly number[];
  /** The columns last drawn: the same for every row that scrolled across. */
  came: { readonly from: number; readonly to: number; readonly columns: readonly number[] };
  /** The place of the sheet the strips count from: before them all, and near them. */
  baseX: number;
  baseY: number;
  drawn: number;
  c0: number;
  c1: number;
  /** The sheet's first column, or the paper's. */
  firstCol: number;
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
    together: new Map(),
    parts: [],
    came: { from: 0, to: 0, columns: [] },
    baseX: 0,
    baseY: 0,
    drawn: -1,
    c0: 0,
    c1: 0,
    firstCol: 1,
  };
}

export function emptyPane(pane: PaneView): void {
  if (pane.drawn === -1) return;
  pane.drawn = -1;
  pane.strips.clear();
  pane.together.clear();
  for (const layer of [pane.boxes, pane.edges, pane.texts, pane.objects, pane.node]) layer.replaceChildren();
}

/**
 * In CSS pixels. A page is shown and printed at any size, and the edge between two fills may come to lie amid a dot, where the
 * paper would shine through as a thin line: the upper one goes on so far under the lower.
 */
const UNDER = 1;

/** A base lies this far before what is first drawn from it, and strips count at most four times as far. */
const FAR = 30_000;

type CellTools = Pick<
  GridModules,
  'geometry' | 'rows' | 'text' | 'boxes' | 'texts' | 'things' | 'overCells' | 'drawBackdrop' | 'arrows'
>;

const blank = (col: number, style: Cell[1]): Cell => [col, style, '', 'blank', null, -1, '', false];

export type Cells = ReturnType<typeof makeCells>;

export function makeCells(state: GridState, tools: CellTools) {
  const { geometry, rows, text, boxes, texts } = tools;
  const { X, Y, scaled: z, dpr } = geometry;
  const { lookFor, emptyStyle } = rows;
  const { measureText, roughWidth } = text;
  const { position, fillOf } = boxes;
  const { textBox } = texts;

  /** On whole device pixels, as the browser draws it in the end. */
  const sharp = (length: number): number => Math.round(length * scale) / scale;
  /** The screen's, asked for once a pane: the browser takes its time to answer. */
  let scale = 1;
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
      row: 0,
      cells: null,
      next: null,
      warned: undefined,
      c0: 0,
      c1: -1,
      boxes: el('div', 'g-strip'),
      edges: svg('svg', { class: 'g-borders' }),
      texts: el('div', 'g-strip'),
      backgrounds: null,
      boxAt: new Map(),
      textAt: new Map(),
      warningAt: new Map(),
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

  /** What it was built from is still the row's. */
  const stillSays = (strip: Strip, row: number, next: number): boolean =>
    strip.row === row &&
    strip.cells === rows.cellsOfRow(row) &&
    strip.next === rows.cellsOfRow(next) &&
    strip.warned === state.warned.get(row);

  /** Brings a row's strip up to date with its cells and the pane's columns. */
  function drawRow(pane: PaneView, strip: Strip, row: number, next: number, isFirst: boolean): void {
    const { c0, c1 } = pane;
    const cells = rows.cellsOfRow(row);
    const under = rows.cellsOfRow(next);
    const isSame = stillSays(strip, row, next);
    leave(strip, pane);
    const [from, to] = isSame && !plainly ? comeIn(strip, pane) : [c0, c1];
    if (from <= to) drawColumns(pane, strip, { row, next, from, to });
    drawEdges(pane, strip, { row, next, isFirst, isSame });
    if (strip.edges.firstChild !== null && !strip.edges.isConnected) pane.edges.append(strip.edges);
    if (strip.textAt.size + strip.warningAt.size > 0 && !strip.texts.isConnected) pane.texts.append(strip.texts);
    strip.row = row;
    strip.cells = cells;
    strip.next = under;
    strip.warned = state.warned.get(row);
    strip.c0 = c0;
    strip.c1 = c1;
  }

  /** Takes away what stands in columns that went out of sight. */
  function leave(strip: Strip, { c0, c1 }: PaneView): void {
    if (strip.c0 >= c0 && strip.c1 <= c1) return;
    const { boxAt, textAt, warningAt } = strip;
    for (const col of boxAt.keys()) if (col < c0 || col > c1) forget(boxAt, col);
    for (const col of warningAt.keys()) if (col < c0 || col > c1) forget(warningAt, col);
    for (const [col, { from, to }] of textAt) if (to < c0 || from > c1) forget(textAt, col);
  }

  /** The columns that a row whose cells stand as drawn has not shown yet. What is drawn for one depends on no other's. */
  function comeIn(strip: Strip, { c0, c1 }: PaneView): readonly [from: number, to: number] {
    if (c0 >= strip.c0 && c0 <= strip.c1) return [strip.c1 + 1, c1];
    if (c1 <= strip.c1 && c1 >= strip.c0) return [c0, strip.c0 - 1];
    return [c0, c1];
  }

  function columnsIn(pane: PaneView, from: number, to: number): readonly number[] {
    if (pane.came.from !== from || pane.came.to !== to) {
      const columns = [...geometry.colsShown(from, to), geometry.colAfter(to)];
      pane.came = { from, to, columns };
    }
    return pane.came.columns;
  }

  type RowPart = { readonly row: number; readonly next: number; readonly from: number; readonly to: number };
  function drawColumns(pane: PaneView, strip: Strip, { row, next, from, to }: RowPart): void {
    const columns = columnsIn(pane, from, to);
    const shown = shownIn(row, columns);
    const below = shownIn(next, columns);
    const { spans, inside } = overflowSpans(row, rows.cellsOfRow(row) ?? [], from, to, {
      lookFor,
      measureText,
      roughWidth,
      widthOf,
      isMerged: (r, c) => state.mergeAt(r, c) !== null,
      lastCol: state.nCols,
      padding: 2 * geometry.pad(),
      indent: z(INDENT),
    });
    const backgrounds = makeBackgrounds();
    const drawn = { row, height: heightOf(row), from, to, columns, shown, backgrounds };
    drawBoxes(pane, strip, { ...drawn, next, below, inside });
    drawWarnings(pane, strip, drawn);
    drawTexts(pane, strip, { ...drawn, spans });
    if (plainly) drawGrounds(strip, backgrounds.all());
  }

  /** A row's rectangles gathered by their colour, '' being the gridlines'. Those that touch side by side are one. */
  function makeBackgrounds() {
    type Run = { readonly colour: string; readonly x: number; readonly h: number; end: number };
    const paths = new Map<string, string>();
    /** What may go on yet, by how far down it stands. */
    const runs = new Map<number, Run>();
    const end = ({ colour, x, h, end }: Run, y: number): void => {
      paths.set(colour, `${paths.get(colour)}M${x} ${y}h${end - x}v${h}h${x - end}z`);
    };
    return {
      add(colour: string, x: number, y: number, w: number, h: number): void {
        const run = runs.get(y);
        if (run !== undefined && run.colour === colour && run.end === x && run.h === h) {
          run.end += w;
          return;
        }
        if (run !== undefined) end(run, y);
        if (!paths.has(colour)) paths.set(colour, '');
        runs.set(y, { colour, x, h, end: x + w });
      },
      /** One line down the row. */
      line(colour: string, x: number, w: number, h: number): void {
        paths.set(colour, (paths.get(colour) ?? '') + upright(x, w, h));
      },
      all(): ReadonlyMap<string, string> {
        for (const [y, run] of runs) end(run, y);
        return paths;
      },
    };
  }

  type RowDrawn = {
    readonly row: number;
    readonly height: number;
    /** The columns to draw: those that show, and the one after them, whose fill and border reach in. */
    readonly from: number;
    readonly to: number;
    readonly columns: readonly number[];
    /** What the row shows in each of them. */
    readonly shown: readonly (Cell | null)[];
    readonly backgrounds: ReturnType<typeof makeBackgrounds>;
  };

  type RowBoxes = RowDrawn & {
    readonly next: number;
    readonly below: readonly (Cell | null)[];
    readonly inside: ReadonlySet<number>;
  };
  /** The fill seen at a place: all over a merged area it is that of its first cell. */
  function fillAt(cell: Cell | null, row: number, col: number): string | null {
    const area = state.merges.length === 0 ? null : state.mergeAt(row, col);
    return fillOf(area === null ? cell : rows.drawnCell(area.top, area.left));
  }

  function drawBoxes({ baseX }: PaneView, strip: Strip, drawn: RowBoxes): void {
    const { row, next, height, columns, shown, below, inside, backgrounds } = drawn;
    const { gridlines } = state.view!.layout;
    const hair = Math.max(1, Math.floor(scale)) / scale;
    for (let i = 0; i < columns.length - 1; i++) {
      const col = columns[i]!;
      if (state.mergeAt(row, col) !== null) {
        forget(strip.boxAt, col);
        continue;
      }
      const cell = shown[i]!;
      const fill = fillOf(cell);
      // A gridline gives way to the fill that begins at it.
      const lines = gridlines && fill === null;
      const after = columns[i + 1]!;
      const right = lines && !inside.has(col) ? (fillAt(shown[i + 1] ?? null, row, after) ?? '') : null;
      const bottom = lines ? (fillAt(below[i]!, next, col) ?? '') : null;
      const left = X(col) - baseX;
      const width = widthOf(col);
      if (plainly && !boxes.isMarked(cell, row, col)) {
        forget(strip.boxAt, col);
        if (fill !== null) {
          const goesOn = state.page !== null && next <= state.page.rows[1] && fillAt(below[i]!, next, col) !== null;
          backgrounds.add(fill, left, 0, width, height + (goesOn ? UNDER : 0));
        }
        if (right !== null) backgrounds.line(right, left + width - hair, hair, height);
        if (bottom !== null) backgrounds.add(bottom, left, height - hair, width, hair);
        continue;
      }
      const corner = fillAt(below[i + 1] ?? null, next, after) ?? (bottom || right || '');
      const before = strip.boxAt.get(col) ?? null;
      const box = position(cell, { row, col, left, width, height }, { right, bottom, corner }, before);
      replace(strip.boxes, before, box);
      strip.boxAt.set(col, box);
    }
  }

  /** The green triangles of cells that an error check warns about. */
  function drawWarnings({ baseX }: PaneView, { warningAt, texts }: Strip, { row, from, to, columns }: RowDrawn): void {
    for (const col of warningAt.keys()) if (col >= from && col <= to) forget(warningAt, col);
    for (let i = 0; i < columns.length - 1; i++) {
      const col = columns[i]!;
      if (!isWarned(state, row, col) || state.mergeAt(row, col) !== null) continue;
      const node = warnMark(X(col) - baseX, refAt(row, col), z);
      texts.append(node);
      warningAt.set(col, { node });
    }
  }

  type RowTexts = RowDrawn & { readonly spans: readonly Span[] };
  function drawTexts({ baseX }: PaneView, strip: Strip, { row, height, from, to, spans, backgrounds }: RowTexts): void {
    const { textAt } = strip;
    const drawn = new Set<number>();
    for (const span of spans) {
      const { cell, origin } = span;
      const left = X(span.from) - baseX;
      const width = X(span.to + 1) - X(span.from);
      if (strokes) {
        const stroke = texts.strokeOf(cell, width);
        const x = sharp(left + stroke.x);
        const end = sharp(left + stroke.x + stroke.width);
        const y = sharp(height * 0.35);
        if (end > x) backgrounds.add(stroke.colour, x, y, end - x, sharp(height * 0.7) - y);
        continue;
      }
      const before = textAt.get(origin) ?? null;
      const over = state.page === null ? span : { ...span, seen: [from, to] as const };
      const text = textBox(cell, { row, col: origin, left, width, height }, over, before);
      if (text === null) continue;
      replace(strip.texts, before, text);
      textAt.set(origin, text);
      drawn.add(origin);
    }
    for (const [col, text] of textAt) {
      if (text.to >= from && text.from <= to && !drawn.has(col)) forget(textAt, col);
    }
  }

  type Kept = { readonly node: Element };
  function replace(layer: Element, before: Kept | null, { node }: Kept): void {
    if (node === before?.node) return;
    before?.node.remove();
    layer.append(node);
  }
  function forget(drawn: Map<number, Kept | null>, col: number): void {
    drawn.get(col)?.node.remove();
    drawn.delete(col);
  }

  /** A row's fills and gridlines in one drawing, where its plain cells have no boxes. */
  function drawGrounds(strip: Strip, backgrounds: ReadonlyMap<string, string>): void {
    const paths = new Map([...backgrounds].map(([colour, d]) => [colour, { colour, dash: null, width: 0, d }]));
    strip.backgrounds = drawPaths(strip.backgrounds, paths);
    if (strip.backgrounds === null || strip.backgrounds.node.parentNode !== null) return;
    const layer = svg('svg', { class: 'g-borders' });
    layer.append(strip.backgrounds.node);
    strip.boxes.prepend(layer);
  }

  type RowEdges = { readonly row: number; readonly next: number; readonly isFirst: boolean; readonly isSame: boolean };
  function drawEdges(pane: PaneView, strip: Strip, { row, next, isFirst, isSame }: RowEdges): void {
    const { edgeAt } = strip;
    for (const at of edgeAt.keys()) if (!pane.parts.includes(at)) forget(edgeAt, at);
    let after: SVGGElement | null = null;
    for (const at of pane.parts) {
      let part = edgeAt.get(at);
      if (!isSame || part === undefined) {
        part = drawPaths(part ?? null, borderPaths(pane, at, { row, next, isFirst }));
        if (part?.node.parentNode === null) strip.edges.insertBefore(part.node, after);
        edgeAt.set(at, part);
      }
      if (part !== null) after = part.node;
    }
  }

  function borderPaths(pane: PaneView, at: number, { row, next, isFirst }: Omit<RowEdges, 'isSame'>) {
    const columns = columnsTogether(pane, at);
    const bordersIn = (line: number, of = columns) =>
      shownIn(line, of).map(cell => (cell === null ? null : lookFor(cell[1]).border));
    const { titleRow, titleCol } = titlesBefore(row, pane.firstCol);
    const edges = edgesOf({
      row,
      next,
      columns,
      hasLead: columns[0]! <= at * TOGETHER,
      over: isFirst ? (titleRow === null ? [] : bordersIn(titleRow)) : null,
      firstCol: pane.firstCol,
      beside: titleCol === null ? null : bordersIn(row, [titleCol])[0]!,
      borders: bordersIn(row),
      under: bordersIn(next),
      mergeAt: state.mergeAt,
      left: col => X(col) - pane.baseX,
      height: heightOf(row),
      dpr: scale,
    });
    return pathsOf(edges);
  }

  /** The last title row and column of a page, where they stand before these. */
  function titlesBefore(row: number, col: number) {
    const { page, pinTop, pinLeft, frozenRows, frozenCols } = state;
    const [bottom, right] = [pinTop + frozenRows - 1, pinLeft + frozenCols - 1];
    return {
      titleRow: (page !== null && row > bottom && geometry.rowsShown(pinTop, bottom).at(-1)) || null,
      titleCol: (page !== null && col > right && geometry.colsShown(pinLeft, right).at(-1)) || null,
    };
  }

  /** The columns of one part that show, with one before and one after them, which share their borders. */
  function columnsTogether({ together }: PaneView, at: number): readonly number[] {
    let columns = together.get(at);
    if (columns === undefined) {
      const first = at * TOGETHER + 1;
      const last = Math.min(first + TOGETHER - 1, state.nCols);
      const lead = X(first) > X(1) ? [geometry.colAt(X(first) - 0.1)] : [];
      columns = [...lead, ...geometry.colsShown(first, last), geometry.colAfter(last)];
      together.set(at, columns);
    }
    return columns;
  }

  function drawPaths(before: Drawing | null, wanted: ReadonlyMap<string, EdgePath>): Drawing | null {
    if (wanted.size === 0) {
      before?.node.remove();
      return null;
    }
    const part = before ?? { node: svg('g'), paths: new Map() };
    const { node, paths } = part;
    // A row drawn again keeps the order of a fresh one: where lines of two colours cross, the later one is seen.
    let place = node.firstElementChild;
    for (const [key, { colour, dash, width, d }] of wanted) {
      let path = paths.get(key);
      if (path === undefined) {
        const pen = { fill: 'none', stroke: colour, 'stroke-width': width, 'stroke-dasharray': dash };
        const filled = colour === '' ? { class: 'g-gridlines' } : { fill: colour };
        path = { node: svg('path', dash === null ? filled : pen), d: '' };
        paths.set(key, path);
      }
      if (place !== null && path.node === place) place = place.nextElementSibling;
      else node.insertBefore(path.node, place);
      if (path.d !== d) path.node.setAttribute('d', d);
      path.d = d;
    }
    for (const [key, path] of paths) {
      if (wanted.has(key)) continue;
      path.node.remove();
      paths.delete(key);
    }
    return part;
  }

  /** A merged area's gridlines, which give way to the fills that begin at them, cell by cell. */
  function linesRound({ top, left, bottom, right }: Area, at: Spot): ReadonlyMap<string, string> {
    const hair = Math.max(1, Math.floor(scale)) / scale;
    const backgrounds = makeBackgrounds();
    const fillOver = (row: number, col: number): string => fillAt(rows.drawnCell(row, col), row, col) ?? '';
    const [after, below] = [geometry.colAfter(right), geometry.rowAfter(bottom)];
    // Along so many lines nobody looks at each.
    const few = bottom - top < MOST_LINES && right - left < MOST_LINES;
    for (const row of few ? geometry.rowsShown(top, bottom) : []) {
      backgrounds.add(fillOver(row, after), at.left + at.width - hair, Y(row) - Y(top), hair, heightOf(row));
    }
    for (const col of few ? geometry.colsShown(left, right) : []) {
      backgrounds.add(fillOver(below, col), at.left + X(col) - X(left), at.height - hair, widthOf(col), hair);
    }
    if (!few) {
      backgrounds.add('', at.left + at.width - hair, 0, hair, at.height);
      backgrounds.add('', at.left, at.height - hair, at.width, hair);
    }
    return backgrounds.all();
  }

  function drawMerged(pane: PaneView, strip: Strip, area: Area, height: number): void {
    const left = X(area.left) - pane.baseX;
    const width = X(area.right + 1) - X(area.left);
    const cell = rows.drawnCell(area.top, area.left);
    const at: Spot = { row: area.top, col: area.left, left, width, height };
    const boxBefore = strip.boxAt.get(area.left) ?? null;
    const box = position(cell, at, { right: null, bottom: null, corner: '' }, boxBefore);
    replace(strip.boxes, boxBefore, box);
    strip.boxAt.set(area.left, box);
    drawGrounds(strip, state.view!.layout.gridlines && fillOf(cell) === null ? linesRound(area, at) : new Map());
    const textBefore = strip.textAt.get(area.left) ?? null;
    const shows = width > 0 && cell !== null && (cell[2] !== '' || cell[7]);
    const text = shows ? textBox(cell, at, null, textBefore) : null;
    if (text === null) {
      forget(strip.textAt, area.left);
    } else {
      replace(strip.texts, textBefore, text);
      strip.textAt.set(area.left, text);
    }
    if (strip.textAt.size > 0 && !strip.texts.isConnected) pane.texts.append(strip.texts);
    strip.cells = rows.cellsOfRow(area.top);
    strip.next = rows.cellsOfRow(area.bottom + 1);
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
        stand(pane, strip, row, heightOf(row));
      }
      if (!stillSays(strip, row, next) || strip.c0 !== c0 || strip.c1 !== c1)
        drawRow(pane, strip, row, next, row === firstShown);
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
      if (before?.cells === rows.cellsOfRow(area.top) && before.next === rows.cellsOfRow(area.bottom + 1)) continue;
      const strip = before ?? newStrip(pane);
      stand(pane, strip, area.top, height);
      drawMerged(pane, strip, area, height);
      strips.set(area, strip);
    }
    for (const key of strips.keys()) if (typeof key === 'object' && !wanted.has(key)) drop(strips, key);
  }

  /**
   * On paper the gridlines left of the first column and over the first row, which no cell before them draws. They lie under
   * the cells' own borders, as all gridlines do.
   */
  function drawFrame({ node, sheet, edges, baseX, baseY }: PaneView, ox: number, oy: number, name: string): void {
    const { gridlines, headers } = state.view!.layout;
    if (state.page === null || !gridlines || headers) return;
    const frame = sheet.querySelector<HTMLElement>('.g-frame') ?? el('div', 'g-frame');
    const isOuter = (lead: number, own: string): boolean => lead === 0 || name === own || name === 'corner';
    frame.style.borderLeftWidth = isOuter(geometry.leadW(), 'left') ? '1px' : '0';
    frame.style.borderTopWidth = isOuter(geometry.leadH(), 'top') ? '1px' : '0';
    frame.style.left = px(ox - baseX);
    frame.style.top = px(oy - baseY);
    frame.style.width = node.style.width;
    frame.style.height = node.style.height;
    edges.before(frame);
  }

  function drawPane(
    pane: PaneView,
    r0: number,
    r1: number,
    c0: number,
    c1: number,
    ox: number,
    oy: number,
    name: string,
  ): void {
    const strays = (at: number, base: number): boolean => at < base || at > base + 4 * FAR;
    if (pane.drawn !== state.drawn || strays(X(c0), pane.baseX) || strays(Y(r0), pane.baseY)) {
      emptyPane(pane);
      const came = { from: 0, to: 0, columns: [] };
      Object.assign(pane, { drawn: state.drawn, baseX: X(c0) - FAR, baseY: Y(r0) - FAR, came });
      // As far as strips may count or the sheet goes: a layer that changes its size is painted anew as a whole.
      pane.sheet.style.width = px(Math.min(X(state.nCols + 1) - pane.baseX, 5 * FAR));
      pane.sheet.style.height = px(Math.min(Y(state.nRows + 1) - pane.baseY, 5 * FAR));
    }
    pane.c0 = c0;
    pane.c1 = c1;
    pane.firstCol = state.page === null ? 1 : geometry.colAt(ox);
    pane.parts = [...new Set(geometry.colsShown(c0, c1).map(col => Math.floor((col - 1) / TOGETHER)))].reverse();
    scale = dpr();

    drawRows(pane, r0, r1);
    drawAreas(pane, r0, r1);
    drawFrame(pane, ox, oy, name);
    tools.drawBackdrop(pane);

    pane.sheet.style.transform = `translate(${px(pane.baseX - ox)}, ${px(pane.baseY - oy)})`;
    const w = Number.parseFloat(pane.node.style.width) || Number.POSITIVE_INFINITY;
    const h = Number.parseFloat(pane.node.style.height) || Number.POSITIVE_INFINITY;
    const end = name === 'main' ? Number.POSITIVE_INFINITY : null;
    fill(pane.objects, tools.things.heldBoxes({ name, ox, oy, width: end ?? w, height: end ?? h }));
    const pages = state.pages === null ? [] : [tools.overCells.pagesLayer(ox, oy, w, h)];
    // Things lie over all that belongs to the cells, the frame of those chosen among it.
    const ofCells = [...pages, tools.overCells.selectionBox(ox, oy, w, h)];
    fill(pane.node, [pane.sheet, ...ofCells, pane.objects, ...tools.arrows(name, ox, oy, w, h)]);
  }

  return { drawPane, drawPlainly };
}
