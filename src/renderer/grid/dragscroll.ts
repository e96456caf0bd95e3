/**
 * A drag held past the cells' edge scrolls the sheet on, faster the farther out it is held, until it is let go or comes
 * back. What is dragged follows the cell nearest to the pointer.
 */
import type { GridModules } from './modules.ts';

/** Pixels a second: at the edge, for each pixel past it, and at most. */
const SPEED = { least: 250, more: 14, most: 8_000 };
/** The longest a step may count, in seconds: a window that drew nothing for a while does not leap. */
const LONGEST = 0.1;

type DragScrollTools = Pick<GridModules, 'elements' | 'geometry' | 'screen' | 'selecting' | 'schedule'> & {
  /** Whether anything is dragged still. */
  readonly isHeld: () => boolean;
  /** Takes the drag to a point of the window that lies over the cells. */
  readonly follow: (clientX: number, clientY: number) => void;
};

/** Which ways a drag scrolls: whole rows only down and up, whole columns only across. */
type DragWays = { readonly across: boolean; readonly down: boolean };

const speedOf = (past: number): number =>
  past === 0 ? 0 : Math.sign(past) * Math.min(SPEED.most, SPEED.least + SPEED.more * Math.abs(past));

export function makeDragScroll(tools: DragScrollTools) {
  const { elements, geometry, screen, selecting, schedule, isHeld, follow } = tools;
  let frame = 0;
  let last = 0;
  let pointer = { x: 0, y: 0 };
  let ways: DragWays = { across: true, down: true };

  /** How far the pointer lies past the cells, and the point of theirs nearest to it. */
  function placed() {
    const host = elements.host.getBoundingClientRect();
    const { ox, oy, headW, headH } = geometry.room();
    const along = (at: number, start: number, lead: number, visible: number, scrolled: number) => {
      const end = start + lead + visible - 1;
      if (at > end) return { past: at - end, at: end };
      if (at >= start) return { past: 0, at };
      // Scrolled back, a drag takes in the pinned lines only once the others have come.
      return { past: at - start, at: scrolled > 0 ? start + lead : start };
    };
    const x = along(pointer.x, host.left + ox + headW, geometry.leadW(), screen.width(), screen.scrollX());
    const y = along(pointer.y, host.top + oy + headH, geometry.leadH(), screen.height(), screen.scrollY());
    return { x, y, across: ways.across ? speedOf(x.past) : 0, down: ways.down ? speedOf(y.past) : 0 };
  }

  function step(now: number): void {
    frame = 0;
    if (!isHeld()) return;
    const { across, down } = placed();
    if (across === 0 && down === 0) return;
    const seconds = Math.min(LONGEST, (now - last) / 1000);
    last = now;
    // The sheet is drawn on before it is scrolled there.
    selecting.growTo(
      down > 0 ? geometry.rowAt(geometry.mainY() + screen.height() + down * seconds) + 1 : 1,
      across > 0 ? geometry.colAt(geometry.mainX() + screen.width() + across * seconds) + 1 : 1,
    );
    screen.scrollTo(
      across === 0 ? null : screen.scrollX() + across * seconds,
      down === 0 ? null : screen.scrollY() + down * seconds,
    );
    schedule();
    go();
  }

  function go(): void {
    const { x, y, across, down } = placed();
    follow(x.at, y.at);
    if ((across !== 0 || down !== 0) && frame === 0) frame = requestAnimationFrame(step);
  }

  return {
    /** The pointer moved while something is dragged. */
    heard(x: number, y: number, which: DragWays): void {
      pointer = { x, y };
      ways = which;
      if (frame === 0) last = performance.now();
      go();
    },
    stop(): void {
      cancelAnimationFrame(frame);
      frame = 0;
    },
  };
}
