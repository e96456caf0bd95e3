/** A press that waits is for the cell or the heading it was made on, wherever that stands when its turn comes. */
import type { GridModules } from './modules.ts';
import type { Grid } from './types.ts';

type KeptTools = Pick<GridModules, 'elements' | 'hits' | 'cellBox'> & {
  readonly reveal: Grid['reveal'];
  readonly visible: () => Grid['visible'];
};

export function keepPoint(x: number, y: number, tools: KeptTools): ReturnType<Grid['keepPoint']> {
  const { hits, cellBox, reveal, visible } = tools;
  const { host, scroller } = tools.elements;
  const spot = hits.spotAt(x, y);
  const sheet = scroller.getBoundingClientRect();
  const isOnScrollbar = x >= sheet.left + scroller.clientWidth || y >= sheet.top + scroller.clientHeight;
  if (spot === null || spot.on === 'corner' || isOnScrollbar) return null;
  const row = 'row' in spot ? spot.row : null;
  const col = 'col' in spot ? spot.col : null;
  const box = cellBox(row ?? 1, col ?? 1)!;
  const from = host.getBoundingClientRect();
  const [dx, dy] = [x - from.left - box.left, y - from.top - box.top];

  return () => {
    // The browser tells of a scroll with the next picture only.
    scroller.dispatchEvent(new Event('scroll'));
    const shown = visible();
    if (shown === null) return null;
    // A heading's other lines stay as they are.
    reveal(row ?? Math.round((shown.r0 + shown.r1) / 2), col ?? Math.round((shown.c0 + shown.c1) / 2));
    const now = cellBox(row ?? 1, col ?? 1);
    if (now === null) return null;
    const to = host.getBoundingClientRect();
    const within = (place: number, length: number): number => Math.max(1, Math.min(place, length - 1));
    return [
      col === null ? x : to.left + now.left + within(dx, now.width),
      row === null ? y : to.top + now.top + within(dy, now.height),
    ];
  };
}
