/**
 * The grid: one sheet drawn as Excel draws it, of which only what is on screen exists. `create` puts the modules together
 * and answers the object the page drives it by; nothing draws but the pass that a change asks for.
 */

import { colName } from '../../bridge/cellref.ts';
import type { Cell, Look } from '../../bridge/types.ts';
import { makeBackdrop } from './backdrop.ts';
import { makeBoxes } from './boxes.ts';
import { makeCellBlocks } from './cellblocks.ts';
import { emptyPane, makeCells, paneView } from './cells.ts';
import { makeDraw } from './draw.ts';
import { makeElements, makeLayout, makeScreen } from './elements.ts';
import { lineAtZoom, makeGeometry, OUT_LEVEL, refAt, usualRow } from './geometry.ts';
import { listenToMargins, makeHeads } from './heads.ts';
import { makeHits } from './hits.ts';
import { keepPoint } from './keptpoint.ts';
import { listenToKeys, makeKeys } from './keys.ts';
import { listenToEdges } from './lineedges.ts';
import { listenToMouse } from './mouse.ts';
import { makeOverCells } from './overcells.ts';
import { makeParting } from './parting.ts';
import { makePrintedPage } from './printedpage.ts';
import { blockRef, makeSelection, rangeRef } from './selection.ts';
import { GridState } from './state.ts';
import { makeText } from './text.ts';
import { makeTextBoxes } from './textboxes.ts';
import { makeThings, sameThings } from './things.ts';
import { makeTraces } from './traces.ts';
import type {
  Area,
  Box,
  Grid,
  GridBlock,
  GridOptions,
  GridPlace,
  GridSources,
  GridView,
  Outline,
  OutlineDrawn,
  PartsDrawn,
  SheetThing,
  VisibleCells,
} from './types.ts';
import { makeWarnings } from './warnings.ts';

/**
 * Order of building matters, since most modules are handed ones made before them, and they work on
 * the one `GridState` between them. With `options.still` set no input is listened to and the
 * host's size is not watched, so such a grid changes through its methods alone.
 */
export function create(host: HTMLElement, options: GridOptions = {}): Grid {
  const state = new GridState();
  const elements = makeElements(host);
  const screen = makeScreen(elements, options.still);
  const geometry = makeGeometry(state, screen);
  const { X, Y } = geometry;
  // `schedule` is a function declaration further down and so can be passed on already. It reads
  // `draw`, which gets its value later, so a module may keep it but must not call it while it is
  // being made.
  const rows = makeCellBlocks(state, schedule);
  const things = makeThings(state, { geometry, screen, rows, options, schedule });
  const text = makeText(state, geometry, options.measure);
  const layoutPanes = makeLayout(state, elements, screen, geometry);
  const selecting = makeSelection(state, {
    geometry,
    screen,
    options,
    schedule,
    layoutPanes,
    letThingGo: () => things.chooseThing(null),
  });
  const { range } = selecting;
  const boxes = makeBoxes(state, { geometry, rows });
  const texts = makeTextBoxes(state, { geometry, rows, text });
  const cells = makeCells(state, {
    geometry,
    rows,
    text,
    boxes,
    texts,
    things,
    arrows: makeTraces(state, geometry),
    drawBackdrop: makeBackdrop(state, { geometry, rows, schedule }),
    overCells: makeOverCells(state, { geometry, options, selecting }),
  });
  const heads = makeHeads(state, elements, geometry, range);
  const hits = makeHits(state, elements, geometry);
  const parting = makeParting(state, { elements, screen, geometry, hits, options, schedule, layoutPanes });
  const panes = {
    main: paneView(elements.panes.main),
    top: paneView(elements.panes.top),
    left: paneView(elements.panes.left),
    corner: paneView(elements.panes.corner),
  };
  const { look } = makeWarnings(state, schedule);
  // Null until a first pass has run. It is replaced by each pass, so whoever needs it asks again
  // instead of holding on to a value.
  let visible: VisibleCells | null = null;
  const { draw, partsNow } = makeDraw(state, {
    geometry,
    screen,
    rows,
    cells,
    heads,
    panes,
    drawn: (now, parts) => {
      visible = now;
      look(parts);
    },
  });

  // A nonzero `state.raf` means a frame is already asked for, so ten changes in a row still make
  // one pass. This function does not set it back to 0; while it stays nonzero further calls do
  // nothing.
  function schedule(): void {
    if (state.raf === 0) state.raf = requestAnimationFrame(draw);
  }

  /** Lets go of what the mouse drags; a block pointed at for a formula is dragged on over another sheet. */
  function endDrag(): void {
    if (state.dragging !== 'point') state.dragging = false;
    state.thingDrag = null;
    state.moveFrom = state.moveTo = state.fillTo = null;
  }

  // --- Showing a sheet ----------------------------------------------------------------------------------------------

  /** What a view carries beside its cells. */
  function takeCarried(view: GridView): void {
    // Notes and threads are looked up by cell ref, and of two with one ref the later wins.
    // `noteBoxes` is filtered from the list itself, so it keeps its order and its duplicates.
    state.links = view.links ?? [];
    state.notes = new Map((view.notes ?? []).map(note => [note.ref, note]));
    state.noteBoxes = (view.notes ?? []).filter(note => note.box);
    state.threads = new Map((view.threads ?? []).map(thread => [thread.ref, thread]));
  }

  // Starts a sheet afresh: loaded rows, pictures, charts, split and choice are dropped. A source
  // left out counts as none, except `fonts`, where the earlier ones stay. For a new view of the
  // sheet already on screen use `relayout`, which keeps the scroll place and the selection.
  function show(view: GridView, { looks, fonts, loader, warnings, things: ofMany, picture, chart }: GridSources): void {
    state.view = view;
    state.looks = looks ?? [];
    state.fonts = fonts ?? state.fonts;
    state.loader = loader ?? null;
    state.warnings = warnings ?? null;
    state.warned.clear();
    state.pictureLoader = picture ?? null;
    state.chartLoader = chart ?? null;
    state.pictures = new Map();
    state.pictureNodes = new Map();
    things.freshCharts();
    state.chartLast = new Map();
    state.rows = new Map();
    state.pending = new Map();
    takeCarried(view);
    state.things = [];
    things.takeThings(view);
    state.thingLoader = ofMany ?? null;
    endDrag();
    state.thingDropped = null;
    things.chooseThing(null);
    // Arrows outlive a second showing of the sheet they were traced on, told by its name. Two
    // views without a name both count as null, and so as one sheet.
    if (state.traced !== (view.name ?? null)) state.traces = [];
    state.traced = view.name ?? null;
    state.split = null;
    state.activePart = null;
    // The order counts: the lines' places come from the view, the panes are laid out by them, and
    // only then can the saved scroll place be reached. Choosing the first cell comes last and
    // without revealing it, which would scroll away from that place.
    geometry.geometry(view);
    layoutPanes();
    parting.scrollToSaved();
    selecting.select(1, 1, { reveal: false });
  }

  // `dx` and `dy` are screen pixels at the zoom of the moment they were taken, so `backTo` has to
  // be told how the zoom changed since.
  type Corner = { readonly row: number; readonly col: number; readonly dx: number; readonly dy: number };
  /** The main part's first cell and how far into it the part is scrolled. */
  function cornerNow(): Corner {
    // Turns the scroll place into a cell and a remainder, which still means something after lines
    // change size. With column 3 beginning at 128 and the main part at 140, that is column 3 and a
    // `dx` of 12.
    const x = geometry.mainX();
    const y = geometry.mainY();
    const row = geometry.rowAt(y);
    const col = geometry.colAt(x);
    return { row, col, dx: x - X(col), dy: y - Y(row) };
  }
  // The reverse of `cornerNow`, run after geometry and panes are up to date. `scale` is the new
  // zoom over the old: a `dx` of 12 taken at 100% becomes 18 at 150%. The cell is held to the
  // lines there are and the result to 0 or more, as the sheet may have become smaller.
  function backTo({ row, col, dx, dy }: Corner, scale: number): void {
    screen.scrollTo(
      Math.max(0, X(Math.min(col, state.nCols)) - geometry.mainX0() + dx * scale),
      Math.max(0, Y(Math.min(row, state.nRows)) - geometry.mainY0() + dy * scale),
    );
  }
  /** Tells one way of parting the window from another. */
  const partsStamp = (): string =>
    [
      state.pinTop,
      state.pinLeft,
      state.frozenRows,
      state.frozenCols,
      state.split?.x ?? '-',
      state.split?.y ?? '-',
    ].join(':');

  /** How far from the corner of its part a line is to stay. */
  let kept: { readonly axis: 'row' | 'col'; readonly line: number; readonly gap: number } | null = null;
  // Asked for before a `relayout`, which uses the gap once and then drops it. Without a `line` the
  // first one of the main part is kept; a null axis forgets an earlier wish. A line beginning
  // before the main part's start is not kept, because scrolling does not move what is pinned.
  function keepLine(axis: 'row' | 'col' | null, line: number | null = null): void {
    kept = null;
    if (axis === null || state.view === null) return;
    const [at, scrolled, pinned] =
      axis === 'row' ? [Y, screen.scrollY(), geometry.mainY0()] : [X, screen.scrollX(), geometry.mainX0()];
    const { row, col } = cornerNow();
    const one = line ?? (axis === 'row' ? row : col);
    // A sheet at its very beginning stays there, so that what opens is in sight.
    if (scrolled > 0 && at(one) >= pinned) kept = { axis, line: one, gap: at(one) - scrolled };
  }

  // Swaps in a new view of the same sheet while scroll place, selection and loaded rows stay.
  // Whatever describes the old layout has to be read before `state.view` is replaced and the
  // geometry worked out again; afterwards those same calls answer for the new one.
  function relayout(view: GridView): void {
    if (state.view === null) return;
    const scrolled = [screen.scrollX(), screen.scrollY()] as const;
    const corner = cornerNow();
    const stamp = partsStamp();
    const lead = [geometry.leadW(), geometry.leadH()] as const;
    const { zoom } = state;
    // The selection's carried facts as text, compared again at the end, so that listeners are told
    // of a new view only if it changed something about what is selected.
    const said = JSON.stringify(selecting.carried());

    const before = state.view;
    state.view = view;
    takeCarried(view);
    const held = view.things ?? [];
    // Charts and things are taken anew only where they differ from the view before, so a change to
    // cells alone leaves them as they are.
    if (!sameThings(view, before)) {
      things.freshCharts();
      things.forgetGone(held);
      things.takeThings(view);
    }
    if (state.thing !== null && !held.some(({ id }) => id === state.thing?.id)) things.chooseThing(null);
    geometry.geometry(view);
    const { anchor, far, whole, sel } = state;
    // Whole columns run through the rows without asking for them, so their far row counts as 1
    // here and `sel.row` decides how far the grid grows. Whole rows do the same for columns, and a
    // selection of everything for both.
    const farRow = whole === 'cols' || whole === 'all' ? 1 : Math.max(anchor.row, far.row);
    const farCol = whole === 'rows' || whole === 'all' ? 1 : Math.max(anchor.col, far.col);
    geometry.grow(Math.max(sel.row, farRow), Math.max(sel.col, farCol));
    geometry.fillFrom(corner.row, corner.col);
    layoutPanes();

    const parted = stamp !== partsStamp();
    if (parted) state.activePart = null;
    // Four cases. Newly pinned or split goes to the saved place. A parting that was lifted returns
    // to the old corner less the old lead, so with 120 px pinned the view begins 120 px earlier. A
    // new zoom alone scales the corner. Otherwise the scroll place stays, but for a kept line.
    if (parted && (state.frozenRows > 0 || state.frozenCols > 0 || state.split !== null)) parting.scrollToSaved();
    // One view again: the cells stay where they are on screen, and what was pinned beside them with them.
    else if (parted) backTo({ ...corner, dx: corner.dx - lead[0], dy: corner.dy - lead[1] }, state.zoom / zoom);
    else if (zoom !== state.zoom) backTo(corner, state.zoom / zoom);
    else {
      const [x, y] = scrolled;
      // The scroll place that gives the kept line its old gap. A line at 500 with the part
      // scrolled to 300 has a gap of 200; if rows above it grow by 40 it begins at 540 and the
      // part scrolls to 340. The other axis keeps its own place.
      const to = kept && (kept.axis === 'row' ? Y : X)(kept.line) - kept.gap;
      screen.scrollTo(kept?.axis === 'col' ? to : x, kept?.axis === 'row' ? to : y);
    }
    kept = null;
    state.pending = new Map();
    if (said !== JSON.stringify(selecting.carried())) selecting.announce();
    schedule();
  }

  // Works on a copy of the view, so the caller's object keeps its zoom. A percent of 0 or NaN
  // counts as 100. The corner and the old zoom are read first, and the first cell of the main part
  // then stays in the corner at the new size.
  function setZoom(percent: number): void {
    if (state.view === null) return;
    const corner = cornerNow();
    const { zoom, view, sel, far } = state;
    state.view = { ...view, layout: { ...view.layout, zoom: percent || 100 } };
    geometry.geometry(state.view);
    geometry.grow(Math.max(sel.row, far.row, corner.row), Math.max(sel.col, far.col, corner.col));
    geometry.fillFrom(corner.row, corner.col);
    layoutPanes();
    backTo(corner, state.zoom / zoom);
    schedule();
  }

  // Without a view most questions about places answer null or do nothing. The headings must forget
  // what they drew along with their strips being emptied, or they could take the empty strips for
  // drawn ones.
  function clear(): void {
    state.view = null;
    for (const pane of Object.values(panes)) emptyPane(pane);
    heads.forget();
    const { colLead, colMain, rowLead, rowMain, rowOut, colOut, rowLevels, colLevels } = elements;
    for (const part of [colLead, colMain, rowLead, rowMain, rowOut, colOut, rowLevels, colLevels]) {
      part.replaceChildren();
    }
  }

  // --- Where things are ---------------------------------------------------------------------------------------------

  function cellBox(row: number, col: number): Box | null {
    // Counted from the host's top left corner, past the outline's margin and the headings, the
    // reverse of what `inCells` takes off. A merged cell answers with the box of its whole merge:
    // over columns 2 and 3, with `X(2)` at 64 and `X(4)` at 192, it is 128 wide.
    if (state.view === null) return null;
    const { top, left, bottom, right } = state.mergeAt(row, col) ?? { top: row, left: col, bottom: row, right: col };
    const { ox, oy, headW, headH } = geometry.room();
    return {
      left: ox + headW + geometry.screenX(left),
      top: oy + headH + geometry.screenY(top),
      width: X(right + 1) - X(left),
      height: Y(bottom + 1) - Y(top),
    };
  }

  function reveal(row: number, col: number): void {
    // The grid may end before this cell, so it is grown first; there would be no place to scroll
    // to otherwise.
    selecting.growTo(row, col);
    selecting.revealSelection({ row, col });
    schedule();
  }

  // Tells whether the cell's lower right end is in sight with `size` pixels of room before it. The
  // point tested lies 2 px inside the cell, so that its border does not count as the next cell.
  function endShows(row: number, col: number, size: number): boolean {
    const box = cellBox(row, col);
    if (box === null) return false;
    const { ox, oy, headW, headH } = geometry.room();
    const [leadW, leadH] = [geometry.leadW(), geometry.leadH()];
    const [x, y] = [box.left + box.width - ox - headW - 2, box.top + box.height - oy - headH - 2];
    // Neither under the headings nor under what is pinned.
    const isClear = (end: number, lead: number): boolean => end - size >= (end < lead ? 0 : lead) - 4;
    const isInside = x <= screen.width() + leadW && y <= screen.height() + leadH;
    if (!isInside || !isClear(x, leadW) || !isClear(y, leadH)) return false;
    const { bottom, right } = state.mergeAt(row, col) ?? { bottom: row, right: col };
    // Asks back which cell is drawn at that point. A cell scrolled beneath the pinned part passes
    // the tests above, but the answer here is the pinned cell, so it does not count as shown.
    return geometry.colAtScreen(x) === right && geometry.rowAtScreen(y) === bottom;
  }

  function place(): GridPlace | null {
    if (state.view === null) return null;
    const { main } = partsNow();
    const { split, frozenRows, frozenCols } = state;
    const leadRow = geometry.rowAt(geometry.leadY());
    const leadCol = geometry.colAt(geometry.leadX());
    // The window's first row is that of the pinned part, else that of the split's leading part,
    // else the main part's. A split may run one way only: with `split.y` at 0 the rows are not
    // parted and the main part's first row holds.
    const top = frozenRows > 0 ? state.pinTop : split !== null && split.y > 0 ? leadRow : main.r0;
    const left = frozenCols > 0 ? state.pinLeft : split !== null && split.x > 0 ? leadCol : main.c0;
    const lastRow = geometry.rowAt(geometry.mainY() + screen.height() - 1);
    const lastCol = geometry.colAt(geometry.mainX() + screen.width() - 1);
    return {
      top,
      left,
      visible: { rows: lastRow - top + 1, cols: lastCol - left + 1 },
      digits: String(lastRow).length,
      dpi: 96 * screen.dpr(),
      pinned: frozenRows > 0 || frozenCols > 0,
      split: split !== null,
      splitAt: split && { rows: parting.heldNow('y', split.y), cols: parting.heldNow('x', split.x) },
      main: { row: main.r0, col: main.c0 },
      lead: split && { row: leadRow, col: leadCol },
      part: split && state.activePart,
    };
  }

  // Sizes in device pixels before zoom, each rounded by itself: a 17 px row on a screen of scale
  // 1.25 is 21.25 and gives 21. Lines past the sheet's end get the usual size, so the caller has
  // to limit `count`.
  function linesFrom(axis: 'row' | 'col', first: number, count: number): readonly number[] {
    if (state.view === null || count <= 0) return [];
    const { layout } = state.view;
    const [own, usual] = axis === 'col' ? [state.colW, layout.defaultColPx] : [state.rowH, usualRow(layout)];
    return Array.from({ length: count }, (_, i) => Math.round((own.get(first + i) ?? usual) * screen.dpr()));
  }

  // Finds the largest whole percent from 10 to 400 at which the block fits both ways. The room is
  // taken in device pixels, as the lines are, and includes the pinned part. A block too large even
  // at 10% still gets 10, and one wholly past the sheet's end has no lines and gets 400.
  function fitZoom(block: Area): number {
    if (state.view === null) return 100;
    const across = (screen.width() + geometry.leadW()) * screen.dpr();
    const down = (screen.height() + geometry.leadH()) * screen.dpr();
    const cols = linesFrom('col', block.left, Math.min(block.right, state.nCols) - block.left + 1);
    const lines = linesFrom('row', block.top, Math.min(block.bottom, state.nRows) - block.top + 1);
    // A sheet's lines come in few sizes; counted by size, a million of them add up at once.
    const counted = (sizes: readonly number[]): ReadonlyMap<number, number> => {
      const counts = new Map<number, number>();
      for (const size of sizes) counts.set(size, (counts.get(size) ?? 0) + 1);
      return counts;
    };
    const fits = (counts: ReadonlyMap<number, number>, zoom: number, room: number): boolean => {
      let sum = 0;
      for (const [size, count] of counts) sum += lineAtZoom(size, zoom) * count;
      return sum <= room;
    };
    const [colCounts, rowCounts] = [counted(cols), counted(lines)];
    // Tried from the top down, so the first that fits is the largest. The sum is made of lines
    // sized singly by `lineAtZoom`; dividing the room by the total would miss what their rounding
    // adds up to.
    for (let zoom = 400; zoom > 10; zoom--) {
      if (fits(colCounts, zoom, across) && fits(rowCounts, zoom, down)) return zoom;
    }
    return 10;
  }

  function block(): GridBlock {
    const area = range();
    return { ...area, ref: blockRef(area), name: rangeRef(area), whole: state.whole };
  }

  // --- What is drawn, for checks ------------------------------------------------------------------------------------

  const all = (selector: string): HTMLElement[] => [...host.querySelectorAll<HTMLElement>(selector)];

  // The split is copied, so a caller cannot change the grid's own through the answer.
  function partsDrawn(): PartsDrawn {
    const { frozenRows, frozenCols, pinTop, pinLeft, split, view } = state;
    const barBox = (bar: HTMLElement): DOMRect | null => (bar.hidden ? null : bar.getBoundingClientRect());
    return {
      pinned: { rows: frozenRows, cols: frozenCols, top: pinTop, left: pinLeft },
      split: split && { ...split },
      lead: { w: geometry.leadW(), h: geometry.leadH() },
      bars: { x: barBox(elements.barX), y: barBox(elements.barY) },
      zoom: Math.round(state.zoom * 100),
      gridlines: view?.layout.gridlines ?? false,
      headings: view?.layout.headers ?? false,
    };
  }

  // Buttons and levels are read back from the page, so they tell of the last pass and not of an
  // outline set since. The two margins come from the state and are already the new ones.
  function outlineDrawn(): OutlineDrawn {
    const buttons = all('.g-out-btn').map(({ dataset, textContent }) => ({
      axis: dataset['axis'] ?? '',
      at: Number(dataset['at']),
      how: dataset['how'] ?? '',
      text: textContent,
    }));
    const levels = all('.g-out-level').map(({ dataset }) => ({
      axis: dataset['axis'] ?? '',
      level: Number(dataset['level']),
    }));
    return { buttons, levels, outW: state.outW, outH: state.outH };
  }

  function setOutline(outline: Outline | null): void {
    // An outline without groups is the same as none, which brings its margin back to 0.
    const grouped = (outline?.rows?.groups.length ?? 0) + (outline?.cols?.groups.length ?? 0) > 0;
    state.outline = grouped ? outline : null;
    // One level more than the depth, and 3 px besides: a depth of 2 takes three times `OUT_LEVEL`
    // plus 3. No depth takes no room.
    const margin = (depth: number | undefined): number => (depth ? (depth + 1) * OUT_LEVEL + 3 : 0);
    const outW = margin(state.outline?.rows?.depth);
    const outH = margin(state.outline?.cols?.depth);
    if (outW !== state.outW || outH !== state.outH) {
      const { row, col } = state.sel;
      // Has to be asked before the margins change, as it tells how things stood. A cell the user
      // had scrolled away from is not brought back just because an outline came or went.
      const shows = endShows(row, col, 0);
      state.outW = outW;
      state.outH = outH;
      layoutPanes();
      // The margin takes room from the cells: the one chosen stays in sight.
      if (shows) selecting.revealSelection();
    }
    schedule();
  }

  // --- Listening ----------------------------------------------------------------------------------------------------

  if (!options.still) {
    const modules = { elements, geometry, screen, options, selecting, things, boxes, hits, cellBox, schedule, endDrag };
    listenToEdges(state, elements, geometry, hits, options);
    listenToMargins(elements, options);
    listenToMouse(state, modules);
    listenToKeys(host, makeKeys(state, modules));
  }
  if (!options.still) parting.listen();
  let scale = screen.dpr();
  // Watched in device pixels, so a move to a screen of another scale is told of even when the
  // host's size in CSS pixels is unchanged. The sums are made anew before the corner is read from
  // them.
  const resized = new ResizeObserver(() => {
    if (state.view === null) return;
    // On a screen of another scale every line is rounded anew.
    if (scale !== screen.dpr()) geometry.sums();
    scale = screen.dpr();
    // A larger window shows lines that were not drawn for the smaller one.
    const { row, col } = cornerNow();
    geometry.fillFrom(row, col);
    layoutPanes();
    schedule();
  });
  // Paper has one size.
  if (!options.still) resized.observe(host, { box: 'device-pixel-content-box' });

  /** A change to how cells look: every strip is drawn again. */
  const redrawn = (): void => {
    state.drawn++;
    schedule();
  };

  /** Chooses a thing and brings it into sight: it may have been put on at a cell that is far away. */
  function showThing(object: SheetThing): void {
    const { left, top } = things.boxNow(object);
    things.chooseThing(object.id ?? null);
    selecting.revealSelection({
      row: geometry.rowAt(top + geometry.Y(1)),
      col: geometry.colAt(left + geometry.X(1)),
    });
    schedule();
  }

  return {
    // A getter, because the variable is replaced by each pass; a plain property would stay at the
    // null it had when the grid was made.
    get visible() {
      return visible;
    },
    chosenThing() {
      const object = state.things.find(({ id }) => state.thing !== null && id === state.thing.id);
      if (object === undefined) return null;
      return { id: state.thing!.id, name: object.name, kind: object.kind, slices: object.group?.slices === true };
    },
    // An id that is not found, or a thing whose id is no number, lets go of the present choice.
    chooseThing(id) {
      const object = state.things.find(one => one.id === id);
      if (object === undefined || typeof object.id !== 'number') things.chooseThing(null);
      else showThing(object);
    },
    // Upper and lower case count alike, hidden things are passed over and the first match is
    // taken. Unlike `chooseThing`, a name that is not found leaves the choice alone and answers
    // false.
    chooseThingNamed(name) {
      const wanted = name.toLowerCase();
      const object = state.things.find(one => !one.hidden && one.name?.toLowerCase() === wanted);
      if (typeof object?.id !== 'number') return false;
      showThing(object);
      return true;
    },
    // Tests the point 1 px inside the cell's lower right corner, counted from the first cell's
    // start as the things' boxes are.
    coversEnd(row, col) {
      return things.isOver(geometry.X(col + 1) - geometry.X(1) - 1, geometry.Y(row + 1) - geometry.Y(1) - 1);
    },
    settleThing() {
      if (state.thingDropped === null) return;
      state.thingDropped = null;
      schedule();
    },
    redrawCharts() {
      things.freshCharts();
      schedule();
    },
    // The middle of the main part in points at 100%: the zoom is divided out, then 96 pixels to
    // the inch become 72 points. A length of 300 px at 150% is 200 px, or 150 points.
    middle() {
      const points = (length: number): number => (length / state.zoom) * 0.75;
      return {
        x: points(geometry.mainX() - X(1) + screen.width() / 2),
        y: points(geometry.mainY() - Y(1) + screen.height() / 2),
      };
    },
    show,
    setPages(map) {
      state.pages = map !== null && map.pages?.length > 0 ? map : null;
      schedule();
    },
    // A label drawn more than once is listed once, while the lines are counted by their elements.
    pagesDrawn: () => ({
      labels: [...new Set(all('.g-pages-label').map(label => label.textContent))],
      hand: all('.g-pages-hand').length,
      auto: all('.g-pages-auto').length,
    }),
    showPage: makePrintedPage(state, { elements, screen, geometry, rows, things, draw, show }),
    select(row, col, how) {
      endDrag();
      selecting.select(row, col, how);
    },
    move: selecting.move,
    advance: selecting.advance,
    rowBegan: selecting.rowBegan,
    chooseBlock: selecting.chooseBlock,
    chooseWhole: selecting.chooseWhole,
    chooseAll: selecting.chooseAll,
    chooseRegion: selecting.chooseRegion,
    nextCorner: selecting.nextCorner,
    showCopied(area) {
      // Takes over just the four edges, so a later change to the caller's area does not reach the
      // grid. Null takes the mark away.
      state.copied = area && { top: area.top, left: area.left, bottom: area.bottom, right: area.right };
      schedule();
    },
    showRefs(list) {
      state.refs = list ?? [];
      schedule();
    },
    showTraces(list) {
      state.traces = list ?? [];
      schedule();
    },
    traces: () => state.traces.map(arrow => ({ ...arrow })),
    scrollTo({ row, col }) {
      if (state.view === null) return;
      // Past the cell there has to be a window full of sheet, or it could not stand in the corner.
      if ([geometry.grow(row, col), geometry.fillFrom(row, col)].includes(true)) layoutPanes();
      backTo({ row, col, dx: 0, dy: 0 }, 1);
      schedule();
    },
    reveal,
    keepPoint: (x, y) => keepPoint(x, y, { elements, hits, cellBox, reveal, visible: () => visible }),
    stepFrom: (row, col, dr, dc) => ({
      row: dr === 0 ? row : selecting.stepOver(row, dr, true),
      col: dc === 0 ? col : selecting.stepOver(col, dc, false),
    }),
    // A cell whose text is empty answers null, just like one that is not there.
    kindAt(row, col) {
      const cell: Cell | null = rows.cellAt(row, col);
      return cell === null || cell[2] === '' ? null : cell[3];
    },
    selected: () => {
      const { row, col } = selecting.activeCell();
      return { row, col, ref: refAt(row, col) };
    },
    range: block,
    relayout,
    keepLine,
    setZoom,
    zoom: () => Math.round(state.zoom * 100),
    place,
    linesFrom,
    fitZoom,
    partsDrawn,
    refresh() {
      state.pending = new Map();
      schedule();
    },
    async rowsCome() {
      // The rows of what is about to be drawn are asked for with that.
      if (state.raf !== 0) await new Promise(requestAnimationFrame);
      await rows.come();
    },
    setLooks(looks) {
      state.looks = looks ?? state.looks;
      redrawn();
    },
    lookAt(row, col): Look | null {
      // Where there is no cell the first look stands in, or null if there are no looks.
      const cell = rows.cellAt(row, col);
      return cell !== null ? rows.lookFor(cell[1]) : (state.looks[0] ?? null);
    },
    // Puts the line height into the CSS font shorthand: with a height of 20, `14px Arial` becomes
    // `14px/20px Arial`. Only the first `px ` is replaced, which is the one after the size.
    fontOf: look => (look === null ? '' : text.fontFor(look).replace('px ', `px/${text.lineFor(look).height}px `)),
    shiftOf: look => (look === null ? 0 : text.lineFor(look).shift),
    cellBox,
    endShows,
    setOutline,
    outlineDrawn,
    drawnText: () => Object.fromEntries(all('.g-txt').map(node => [node.dataset['ref'] ?? '', node.textContent])),
    clear,
  };
}

declare global {
  var QOR_GRID: { readonly create: typeof create; readonly colName: typeof colName };
}

globalThis.QOR_GRID = { create, colName };
