/** Straight lines and arrows, from one corner of their box to the opposite one. */
import { el, svg } from './elements.ts';
import type { Box, SheetThing } from './types.ts';

type Line = NonNullable<SheetThing['line']>;
type Head = NonNullable<Line['heads'][number]>;

/** Heads are no smaller than those of a line so wide, in CSS pixels. */
const LEAST_HEADED = 2;

/** A head that ends in (0, 0) and points to the right. */
function headPath({ form, long, wide }: Head, unit: number): string {
  const [l, w] = [long * unit, (wide * unit) / 2];
  switch (form) {
    case 'triangle':
      return `M0 0L${-l} ${-w}L${-l} ${w}Z`;
    case 'diamond':
      return `M${l / 2} 0L0 ${-w}L${-l / 2} 0L0 ${w}Z`;
    case 'oval':
      return `M${l / 2} 0A${l / 2} ${w} 0 0 1 ${-l / 2} 0A${l / 2} ${w} 0 0 1 ${l / 2} 0Z`;
  }
}

/** `z` makes a length at 100% one on the screen. */
export function lineNode(line: Line, { width, height }: Box, z: (length: number) => number): HTMLElement {
  const node = el('div', 'g-stroke');
  if (line.colour === null) return node;
  const pen = Math.max(1, z(line.width));
  const unit = Math.max(pen, z(LEAST_HEADED));
  const length = Math.hypot(width, height);
  // Under a triangle the line would show on both sides of its tip.
  const [from, to] = line.heads.map(head => (head?.form === 'triangle' ? head.long * unit * 0.8 : 0)) as [
    number,
    number,
  ];
  const picture = svg('svg', { width: Math.max(1, width), height: Math.max(1, height), 'aria-hidden': 'true' });
  const along = svg('g', { transform: `rotate(${(Math.atan2(height, width) * 180) / Math.PI})` });
  along.append(
    svg('line', {
      x1: from,
      x2: Math.max(from, length - to),
      stroke: line.colour,
      'stroke-width': pen,
      'stroke-dasharray': line.dashes.length === 0 ? null : line.dashes.map(part => part * pen).join(' '),
      // One that goes along the pixels is as sharp as the edge of a cell.
      'shape-rendering': width === 0 || height === 0 ? 'crispEdges' : null,
    }),
  );
  for (const [at, head] of line.heads.entries()) {
    if (head === null) continue;
    const place = at === 0 ? 'rotate(180)' : `translate(${length} 0)`;
    along.append(svg('path', { d: headPath(head, unit), fill: line.colour, transform: place }));
  }
  picture.append(along);
  node.append(picture);
  return node;
}
