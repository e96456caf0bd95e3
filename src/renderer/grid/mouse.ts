/**
 * The mouse on the sheet. A press decides what the button drags until it is let go, anywhere in the window; what a gesture
 * asks for is told to the page, which decides whether it is done.
 */
import { makeDragScroll } from './dragscroll.ts';
import { MAX_COL, MAX_ROW } from './geometry.ts';
import { EDGE, type GridSpot } from './hits.ts';
import type { GridModules } from './modules.ts';
import { holds, sameArea } from './selection.ts';
import type { Area, Box, GridState, Place, ThingDrag, ThingHandle } from './types.ts';

type MouseTools = Pick<
  GridModules,
  'elements' | 'geometry' | 'screen' | 'options' | 'selecting' | 'things' | 'boxes' | 'hits' | 'cellBox' | 'schedule'
>;

/** The smallest a thing is sized to, in sheet pixels. */
const LEAST = 8;

/** How far the pointer goes, in pixels, before a thing goes with it. */
const TREMBLE = 3;

/** A press held for so many milliseconds chooses a cell that has a link, and does not follow it. */
const LONG_PRESS = 500;

/** Where a drag has taken a thing: moved as a whole, or the edges of the handle held. */
export function draggedBox(box: Box, handle: ThingHandle | null, dx: number, dy: number): Box {
  if (handle === null) return { ...box, left: Math.max(0, box.left + dx), top: Math.max(0, box.top + dy) };
  let { left, top } = box;
  let right = left + box.width;
  let bottom = top + box.height;
  if (handle.includes('w')) left = Math.max(0, Math.min(left + dx, right - LEAST));
  if (handle.includes('e')) right = Math.max(right + dx, left + LEAST);
  if (handle.includes('n')) top = Math.max(0, Math.min(top + dy, bottom - LEAST));
  if (handle.includes('s')) bottom = Math.max(bottom + dy, top + LEAST);
  return { left, top, width: right - left, height: bottom - top };
}

/** Where a drag by a corner has taken a thing that stays as wide for its height as before. */
export function scaledBox(box: Box, handle: ThingHandle, dx: number, dy: number): Box {
  const { left, top, width, height } = box;
  const [toLeft, toTop] = [handle.includes('w'), handle.includes('n')];
  const pulled = Math.max((width + (toLeft ? -dx : dx)) / width, (height + (toTop ? -dy : dy)) / height);
  const room = Math.min(toLeft ? (left + width) / width : pulled, toTop ? (top + height) / height : pulled);
  const scale = Math.max(Math.min(pulled, room), LEAST / Math.max(width, height));
  const size = { width: width * scale, height: height * scale };
  return { left: toLeft ? left + width - size.width : left, top: toTop ? top + height - size.height : top, ...size };
}

/** The block stretched towards a cell on the one side that lies farthest from it. */
export function filledTo(block: Area, row: number, col: number): Area {
  const past = [row - block.bottom, block.top - row, col - block.right, block.left - col];
  const most = Math.max(...past);
  if (most <= 0) return block;
  const side = past.indexOf(most);
  if (side === 0) return { ...block, bottom: row };
  if (side === 1) return { ...block, top: row };
  return side === 2 ? { ...block, right: col } : { ...block, left: col };
}

/** The block moved by an offset, as far as the sheet goes. */
export function movedBy(block: Area, rows: number, cols: number): Area {
  const down = Math.max(1 - block.top, Math.min(MAX_ROW - block.bottom, rows));
  const over = Math.max(1 - block.left, Math.min(MAX_COL - block.right, cols));
  return {
    top: block.top + down,
    left: block.left + over,
    bottom: block.bottom + down,
    right: block.right + over,
  };
}

export function listenToMouse(state: GridState, tools: MouseTools): void {
  const { elements, geometry, screen, options, selecting, things, boxes, hits, schedule } = tools;
  const { host } = elements;
  const takeFocus = (): void => host.focus({ preventScroll: true });

  /** A thing under the pointer, as the sheet lists it. */
  function thingUnder(event: MouseEvent): { readonly n: number; readonly node: HTMLElement } | null {
    if (state.page !== null || !options.onThing) return null;
    const node = (event.target as Element).closest<HTMLElement>('.g-thing, .g-thing-frame');
    return node === null ? null : { n: Number(node.dataset['thing']), node };
  }

  function pressThing(event: MouseEvent): boolean {
    const under = thingUnder(event);
    const object = under && state.things[under.n];
    if (!object || typeof object.id !== 'number') return false;
    event.preventDefault();
    takeFocus();
    things.chooseThing(object.id);
    const handle = (event.target as Element).closest<HTMLElement>('.g-thing-handle')?.dataset['handle'];
    const box = things.boxNow(object);
    state.thingDrag = {
      n: under!.n,
      id: object.id,
      kind: object.kind,
      handle: (handle as ThingHandle | undefined) ?? null,
      x0: event.clientX,
      y0: event.clientY,
      box,
      now: box,
      moved: false,
    };
    state.dragging = 'thing';
    schedule();
    return true;
  }

  const controlUnder = (event: MouseEvent): HTMLElement | null =>
    (event.target as Element).closest<HTMLElement>('[data-control]');

  function pressControl(event: MouseEvent): boolean {
    const node = controlUnder(event);
    if (node === null || !options.onControl) return false;
    event.preventDefault();
    takeFocus();
    const box = node.getBoundingClientRect();
    const points = (length: number): number => (length / geometry.scaled(1)) * 0.75;
    const [x, y] = [event.clientX - box.left, event.clientY - box.top].map(points) as [number, number];
    const place = { x, y, w: points(box.width), h: points(box.height) };
    options.onControl({ n: Number(node.dataset['control']), place, box });
    return true;
  }

  /** In a split window, the part pressed in. */
  function notePart(event: MouseEvent): void {
    if (state.split === null) return;
    const { x, y } = hits.inCells(event.clientX, event.clientY);
    const below = state.split.y > 0 && y >= state.split.y;
    const beyond = state.split.x > 0 && x >= state.split.x;
    state.activePart = below ? (beyond ? 'bottomRight' : 'bottomLeft') : beyond ? 'topRight' : 'topLeft';
  }

  function onScrollbar(event: MouseEvent): boolean {
    const { x, y } = hits.inCells(event.clientX, event.clientY);
    return x >= geometry.leadW() + screen.width() || y >= geometry.leadH() + screen.height();
  }

  function pointed(phase: 'down' | 'drag', spot: GridSpot, event?: MouseEvent): boolean {
    if (!options.onPoint || spot.on === 'corner') return false;
    const withKey = event?.ctrlKey ? 'ctrl' : event?.shiftKey ? 'shift' : undefined;
    if (spot.on !== 'cell') return options.onPoint({ phase, ...spot, withKey });
    const merged = phase === 'down' ? state.mergeAt(spot.row, spot.col) : null;
    const [row, col] = merged ? [merged.top, merged.left] : [spot.row, spot.col];
    return options.onPoint({ phase, on: 'cell', row, col, withKey });
  }

  function pressHeading(spot: GridSpot, shift: boolean): void {
    const { whole, sel } = state;
    if (spot.on === 'col') {
      if (!shift) selecting.chooseWhole('cols', spot.col);
      else if (whole === 'cols') selecting.chooseWhole('cols', null, spot.col, { extend: true });
      else selecting.chooseWhole('cols', sel.col, spot.col, { active: sel });
      state.dragging = 'cols';
    } else if (spot.on === 'row') {
      if (!shift) selecting.chooseWhole('rows', spot.row);
      else if (whole === 'rows') selecting.chooseWhole('rows', null, spot.row, { extend: true });
      else selecting.chooseWhole('rows', sel.row, spot.row, { active: sel });
      state.dragging = 'rows';
    }
  }

  /** When the mouse went down on a cell, for as long as letting go of it there follows the cell's link; else nothing. */
  let follows = Number.NEGATIVE_INFINITY;
  /** When one was followed: a second quick press lies on what that brought up, and is not meant for it. */
  let followed = Number.NEGATIVE_INFINITY;

  function press(event: MouseEvent): void {
    follows = Number.NEGATIVE_INFINITY;
    if (state.view === null || event.button !== 0) return;
    const spot = hits.spotAt(event.clientX, event.clientY);
    if (spot === null) return;
    notePart(event);
    if (spot.on === 'cell' && onScrollbar(event)) return;
    if (pressThing(event)) return;
    things.chooseThing(null);
    if (pressControl(event)) return;
    if (options.onFill && (event.target as Element).closest('.g-fill-handle')) {
      event.preventDefault();
      takeFocus();
      // The handle is drawn anew between two presses, so no double-click comes of them.
      if (event.detail > 1) {
        void fillDown();
        return;
      }
      state.dragging = 'fill';
      state.fillTo = selecting.range();
      schedule();
      return;
    }
    if (pointed('down', spot, event)) {
      event.preventDefault();
      state.dragging = 'point';
      return;
    }
    if (
      options.onMove &&
      state.whole !== 'all' &&
      spot.on === 'cell' &&
      hits.onBlockEdge(event.clientX, event.clientY)
    ) {
      event.preventDefault();
      takeFocus();
      const block = selecting.range();
      state.dragging = 'move';
      // The outer half of the outline lies over the cells beside the block.
      const grip = {
        row: Math.max(block.top, Math.min(block.bottom, spot.row)),
        col: Math.max(block.left, Math.min(block.right, spot.col)),
      };
      state.moveFrom = { block, grip, x: event.clientX, y: event.clientY };
      state.moveTo = block;
      return;
    }
    takeFocus();
    const before = selecting.range();
    if (spot.on === 'corner') {
      selecting.chooseWhole('all');
    } else if (spot.on !== 'cell') {
      pressHeading(spot, event.shiftKey);
    } else if (options.onTick && !event.shiftKey && onTickBox(spot.row, spot.col, event)) {
      event.preventDefault();
      selecting.select(spot.row, spot.col, { reveal: false });
      options.onTick({ row: spot.row, col: spot.col });
    } else {
      selecting.select(spot.row, spot.col, { reveal: false, extend: event.shiftKey });
      state.dragging = 'cells';
      if (event.detail === 1 && !event.shiftKey && !event.ctrlKey) follows = event.timeStamp;
    }
    const isFurther = event.ctrlKey && !event.shiftKey && spot.on !== 'corner';
    if (isFurther && !sameArea(before, selecting.range())) options.onFurther?.();
  }

  function onTickBox(row: number, col: number, event: MouseEvent): boolean {
    const box = tools.cellBox(row, col);
    if (box === null) return false;
    const corner = host.getBoundingClientRect();
    const x = event.clientX - corner.left - box.left;
    const y = event.clientY - corner.top - box.top;
    return boxes.tickHit(row, col, x, y, box.width, box.height);
  }

  function hover(event: MouseEvent): void {
    if (state.view === null || state.dragging !== false) return;
    const movable = options.onMove !== undefined && state.whole !== 'all';
    host.classList.toggle('g-over-edge', movable && hits.onBlockEdge(event.clientX, event.clientY));
    const spot = hits.spotAt(event.clientX, event.clientY);
    const isOnCells = spot?.on === 'cell' && !onScrollbar(event) && thingUnder(event) === null;
    tellPointed(isOnCells ? spot : null);
  }

  /** The cell that the mouse is over. */
  let over: Place | null = null;

  function tellPointed(spot: Place | null): void {
    const joined = spot && state.mergeAt(spot.row, spot.col);
    const [row, col] = joined ? [joined.top, joined.left] : [spot?.row, spot?.col];
    if (row === over?.row && col === over?.col) return;
    over = row === undefined || col === undefined ? null : { row, col };
    const carried = over && selecting.carried(over);
    host.classList.toggle('g-over-link', options.onLink !== undefined && carried?.link?.internal === true);
    const isMarked = carried !== null && (carried.note ?? carried.thread ?? carried.link) !== null;
    options.onPointed?.(isMarked ? { ...over!, ...carried } : null);
  }

  function drag(event: MouseEvent): void {
    if (state.view === null || state.dragging === false) return;
    // Let go where the page did not hear of it, such as in a box above it.
    if (event.buttons === 0) {
      release(event);
      return;
    }
    if (state.dragging === 'thing') {
      dragThing(event);
      return;
    }
    const { dragging } = state;
    scrolling.heard(event.clientX, event.clientY, { across: dragging !== 'rows', down: dragging !== 'cols' });
  }

  /** Takes what is dragged to the cell at a point. */
  function dragTo(clientX: number, clientY: number): void {
    const spot = hits.spotAt(clientX, clientY);
    if (spot === null) return;
    const { far } = state;
    if (state.dragging === 'point') {
      pointed('drag', spot);
    } else if (state.dragging === 'cols') {
      if ('col' in spot && spot.col !== far.col) selecting.chooseWhole('cols', null, spot.col, { extend: true });
    } else if (state.dragging === 'rows') {
      if ('row' in spot && spot.row !== far.row) selecting.chooseWhole('rows', null, spot.row, { extend: true });
    } else if (spot.on === 'cell' && (state.moveFrom === null || hasLeft(state.moveFrom, clientX, clientY))) {
      dragOver(spot.row, spot.col);
    }
  }

  /** A block goes with the pointer once it has left where the block was taken hold of. */
  const hasLeft = ({ block, x, y }: NonNullable<GridState['moveFrom']>, clientX: number, clientY: number): boolean =>
    Math.max(Math.abs(clientX - x), Math.abs(clientY - y)) > EDGE ||
    (state.moveTo !== null && !sameArea(block, state.moveTo));

  function dragOver(row: number, col: number): void {
    if (state.dragging === 'cells') {
      if (row !== state.far.row || col !== state.far.col) selecting.select(row, col, { reveal: false, extend: true });
    } else if (state.dragging === 'fill') {
      const to = filledTo(selecting.range(), row, col);
      if (state.fillTo !== null && sameArea(to, state.fillTo)) return;
      state.fillTo = to;
      schedule();
    } else if (state.moveFrom !== null) {
      const { block, grip } = state.moveFrom;
      const to = movedBy(block, row - grip.row, col - grip.col);
      if (state.moveTo !== null && sameArea(to, state.moveTo)) return;
      state.moveTo = to;
      schedule();
    }
  }

  /** A thing follows the pointer anywhere in the window. */
  function dragThing(event: MouseEvent): void {
    const held = state.thingDrag;
    if (held === null) return;
    const { box } = held;
    const [dx, dy] = [event.clientX - held.x0, event.clientY - held.y0];
    // A hand trembles, and a thing brought back to where it was has not been moved.
    const stays = Math.abs(dx) < TREMBLE && Math.abs(dy) < TREMBLE;
    // As in Excel, a picture keeps its proportions, and anything else does with Shift.
    const { handle } = held;
    const isScaled = handle?.length === 2 && (held.kind === 'picture' || event.shiftKey);
    const dragged = isScaled ? scaledBox(box, handle, dx, dy) : draggedBox(box, handle, dx, dy);
    const now = stays ? box : dragged;
    if (now.left === held.now.left && now.top === held.now.top) {
      if (now.width === held.now.width && now.height === held.now.height) return;
    }
    held.now = now;
    held.moved = now.left !== box.left || now.top !== box.top || now.width !== box.width || now.height !== box.height;
    schedule();
  }

  /** The thing's place and size at 100%: moved, it keeps its size, and pulled by a corner with both sides, its proportions. */
  function droppedAt({ box, now, handle }: ThingDrag): readonly number[] {
    const is = geometry.unzoomed(now);
    const was = geometry.unzoomed(box);
    const scale = now.width / box.width;
    if (Math.abs(now.height - box.height * scale) > 0.01) return [is.left, is.top, is.width, is.height];
    const [width, height] = [was.width * scale, was.height * scale];
    const left = handle?.includes('w') ? was.left + was.width - width : is.left;
    const top = handle?.includes('n') ? was.top + was.height - height : is.top;
    return [left, top, width, height];
  }

  /** It stays where it was dropped until the sheet is laid out again, or the page says that it does not go there. */
  function placeThing(drag: ThingDrag): void {
    const { id, moved } = drag;
    if (!moved) return;
    state.thingDropped = drag;
    const [x, y, w, h] = droppedAt(drag).map(pixels => pixels * 0.75) as [number, number, number, number];
    options.onThing?.({ how: 'place', id, box: { x, y, w, h } });
  }

  const isHeld = (): boolean => state.dragging !== false;
  const scrolling = makeDragScroll({ elements, geometry, screen, selecting, schedule, isHeld, follow: dragTo });

  function release(event: MouseEvent): void {
    scrolling.stop();
    const { dragging, thingDrag, moveFrom, moveTo, fillTo } = state;
    if (dragging === false) return;
    state.dragging = false;
    state.thingDrag = null;
    state.moveFrom = null;
    state.moveTo = null;
    state.fillTo = null;
    if (state.view === null) return;
    if (
      dragging === 'cells' &&
      event.timeStamp - follows < LONG_PRESS &&
      sameArea(selecting.range(), selecting.activeArea())
    ) {
      if (options.onLink?.()) followed = event.timeStamp;
    }
    if (dragging === 'thing' || dragging === 'move' || dragging === 'fill') schedule();
    if (dragging === 'thing' && thingDrag !== null) {
      const link = thingDrag.handle === null && !event.ctrlKey ? state.things[thingDrag.n]?.link : undefined;
      if (link === undefined || thingDrag.moved) placeThing(thingDrag);
      else {
        followed = event.timeStamp;
        options.onThing?.({ how: 'follow', id: thingDrag.id, link });
      }
    }
    if (dragging === 'move' && moveFrom !== null && moveTo !== null && !sameArea(moveFrom.block, moveTo)) {
      const how = event.shiftKey ? 'between' : event.ctrlKey ? 'copy' : 'move';
      options.onMove?.({ from: moveFrom.block, to: moveTo, how });
    }
    if (dragging === 'fill' && fillTo !== null) {
      const block = selecting.range();
      if (!sameArea(block, fillTo)) options.onFill?.({ from: block, to: fillTo, turned: event.ctrlKey });
    }
  }

  /** The keyboard's menu is about what is chosen, and stands on the thing or beside the active cell, wherever the mouse is. */
  function keyboardMenu(): void {
    if (state.view === null) return;
    const frame = state.thing && host.querySelector('.g-thing-frame')?.getBoundingClientRect();
    if (state.thing && frame) {
      const [x, y] = [frame.left + frame.width / 2, frame.top + frame.height / 2];
      options.onThing?.({ how: 'menu', id: state.thing.id, x, y });
      return;
    }
    selecting.revealSelection();
    const { row, col } = selecting.activeCell();
    const { left, top, width, height } = tools.cellBox(row, col)!;
    const corner = host.getBoundingClientRect();
    options.onContext?.({
      on: state.whole === 'cols' ? 'col' : state.whole === 'rows' ? 'row' : 'cell',
      block: selecting.range(),
      whole: state.whole,
      x: corner.left + left + width,
      y: corner.top + top + height,
    });
  }

  function menu(event: PointerEvent): void {
    // No button: it was a key. A finger held down has none either, but a place.
    if (event.button < 0 && event.pointerType !== 'touch') {
      event.preventDefault();
      keyboardMenu();
      return;
    }
    const spot = hits.spotAt(event.clientX, event.clientY);
    if (spot === null || spot.on === 'corner') return;
    event.preventDefault();
    const thing = state.things[thingUnder(event)?.n ?? -1]?.id;
    if (typeof thing === 'number') {
      takeFocus();
      things.chooseThing(thing);
      options.onThing?.({ how: 'menu', id: thing, x: event.clientX, y: event.clientY });
      return;
    }
    things.chooseThing(null);
    const block = selecting.range();
    if (spot.on === 'col') {
      const chosen = block.top === 1 && block.bottom === MAX_ROW && spot.col >= block.left && spot.col <= block.right;
      if (!chosen) selecting.chooseWhole('cols', spot.col);
    } else if (spot.on === 'row') {
      const chosen = block.left === 1 && block.right === MAX_COL && spot.row >= block.top && spot.row <= block.bottom;
      if (!chosen) selecting.chooseWhole('rows', spot.row);
    } else if (!holds(block, spot.row, spot.col)) {
      selecting.select(spot.row, spot.col, { reveal: false });
    }
    takeFocus();
    options.onContext?.({
      on: spot.on,
      block: selecting.range(),
      whole: state.whole,
      x: event.clientX,
      y: event.clientY,
    });
  }

  /** Fills a column as far down as the list beside it goes. */
  async function fillDown(): Promise<void> {
    const from = selecting.range();
    const to = await selecting.downBeside();
    if (to !== null) options.onFill?.({ from, to, turned: false });
  }

  function doublePress(event: MouseEvent): void {
    if (state.view === null || event.button !== 0 || event.timeStamp - followed < LONG_PRESS) return;
    const under = thingUnder(event);
    if (under !== null) {
      const id = state.things[under.n]?.id;
      if (typeof id === 'number') {
        options.onThing?.({ how: 'open', id });
        return;
      }
    }
    const spot = hits.spotAt(event.clientX, event.clientY);
    if (spot?.on !== 'cell' || onScrollbar(event)) return;
    // Two quick presses on a tick box, a control or the fill handle are theirs.
    if ((event.target as Element).closest('.g-fill-handle') || controlUnder(event) !== null) return;
    if (options.onTick && onTickBox(spot.row, spot.col, event)) return;
    options.onEdit?.({ kind: 'edit' });
  }

  host.addEventListener('mousedown', press);
  host.addEventListener('mousemove', hover);
  host.addEventListener('mouseleave', () => tellPointed(null));
  host.addEventListener('contextmenu', menu);
  host.addEventListener('dblclick', doublePress);
  window.addEventListener('mousemove', drag);
  window.addEventListener('mouseup', release);
}
