/** Shapes on the sheet: the preset forms that are drawn, and the words that stand in them. */
import type { DrawnShape } from '../../bridge/shapes.ts';
import { el, place, px, svg } from './elements.ts';
import type { Geometry } from './geometry.ts';
import { familiesFor } from './text.ts';
import type { Box, GridState, SheetThing } from './types.ts';

type Shape = NonNullable<SheetThing['shape']>;
type Say = NonNullable<Shape['say']>;
type Run = NonNullable<Shape['lines']>[number]['runs'][number];

type Outline = {
  readonly path: string;
  /** The room for words: left, top, right, bottom. */
  readonly room: readonly [number, number, number, number];
};

const lines = (points: readonly (readonly [number, number])[]): string =>
  `M${points.map(([x, y]) => `${x} ${y}`).join('L')}Z`;

type Corner = readonly [x: number, y: number];

/** An arrow as long as `w`, to the right: its outline, and two corners of the room for words. */
function arrowRight(w: number, h: number): readonly Corner[][] {
  const dy1 = h / 4;
  const dx2 = Math.min(w, h) / 2;
  const x1 = w - dx2;
  const y1 = h / 2 - dy1;
  const y2 = h / 2 + dy1;
  const x2 = x1 + (dy1 * dx2) / (h / 2);
  const outline: Corner[] = [
    [0, y1],
    [x1, y1],
    [x1, 0],
    [w, h / 2],
    [x1, h],
    [x1, y2],
    [0, y2],
  ];
  const room: Corner[] = [
    [0, y1],
    [x2, y2],
  ];
  return [outline, room];
}

/** That arrow turned: `at` says where its corners come to lie. */
const arrow =
  (isUpright: boolean, at: (corner: Corner, w: number, h: number) => Corner) =>
  (w: number, h: number): Outline => {
    const [outline, room] = arrowRight(...(isUpright ? ([h, w] as const) : ([w, h] as const))).map(corners =>
      corners.map(corner => at(corner, w, h)),
    );
    const [[x1, y1], [x2, y2]] = room as [Corner, Corner];
    return { path: lines(outline!), room: [Math.min(x1, x2), Math.min(y1, y2), Math.max(x1, x2), Math.max(y1, y2)] };
  };

/** The preset shapes drawn, at their usual adjustments. */
const SHAPES: { readonly [Name in DrawnShape]: (w: number, h: number) => Outline } = {
  rect: (w, h) => ({
    path: lines([
      [0, 0],
      [w, 0],
      [w, h],
      [0, h],
    ]),
    room: [0, 0, w, h],
  }),
  roundRect: (w, h) => {
    const r = Math.min(w, h) * 0.16667;
    const i = r * 0.29289;
    const arc = `A${r} ${r} 0 0 1 `;
    const path = `M0 ${r}${arc}${r} 0L${w - r} 0${arc}${w} ${r}L${w} ${h - r}${arc}${w - r} ${h}L${r} ${h}${arc}0 ${h - r}Z`;
    return { path, room: [i, i, w - i, h - i] };
  },
  ellipse: (w, h) => {
    const arc = `A${w / 2} ${h / 2} 0 0 1 `;
    const path = `M0 ${h / 2}${arc}${w} ${h / 2}${arc}0 ${h / 2}Z`;
    return { path, room: [w * 0.14645, h * 0.14645, w * 0.85355, h * 0.85355] };
  },
  triangle: (w, h) => ({
    path: lines([
      [w / 2, 0],
      [w, h],
      [0, h],
    ]),
    room: [w / 4, h / 2, (w * 3) / 4, h],
  }),
  rightArrow: arrow(false, corner => corner),
  leftArrow: arrow(false, ([x, y], w) => [w - x, y]),
  downArrow: arrow(true, ([x, y]) => [y, x]),
  upArrow: arrow(true, ([x, y], _, h) => [y, h - x]),
};

const SHAPE_DRAWN: ReadonlyMap<string, (w: number, h: number) => Outline> = new Map(Object.entries(SHAPES));

const EMU = 9525;
/** A line's height as a share of its letters' size. */
const LINE = 1.22;

const ACROSS: ReadonlyMap<string, string> = new Map([
  ['ctr', 'center'],
  ['r', 'right'],
  ['just', 'justify'],
]);
const PLACED: ReadonlyMap<string, string> = new Map([
  ['ctr', 'center'],
  ['r', 'flex-end'],
  ['b', 'flex-end'],
]);

export function makeShapes(state: GridState, { scaled: z }: Pick<Geometry, 'scaled'>) {
  /** A shape's drawing in a box of its own. Of a form that is not drawn it is null, or with `wordsAlone` only its words. */
  function shapeNode(
    { prst, fill, line, words, say, lines }: Shape,
    frame: Box,
    wordsAlone = false,
  ): HTMLElement | null {
    const drawn = prst === null ? undefined : SHAPE_DRAWN.get(prst);
    if (drawn === undefined && !wordsAlone) return null;
    const w = Math.max(1, frame.width);
    const h = Math.max(1, frame.height);
    const { path, room } = drawn?.(w, h) ?? { path: '', room: [0, 0, w, h] as const };
    const node = el('div', 'g-shape');
    const picture = svg('svg', { width: w, height: h, 'aria-hidden': 'true' });
    const pen = line === null ? {} : { stroke: line.colour, 'stroke-width': z(line.width), 'stroke-linejoin': 'round' };
    picture.append(svg('path', { d: path, fill: fill ?? 'none', ...pen }));
    node.append(picture);
    if (words && say !== null) {
      const { holder, text } = wordsBox(say, room, { w, h });
      if (lines === undefined) text.textContent = words;
      else text.append(...lines.map(lineNode));
      node.append(holder);
    }
    return node;
  }

  const fontOf = ({ bold, italic, size }: Pick<Run, 'bold' | 'italic' | 'size'>, font: string | null): string =>
    `${italic ? 'italic ' : ''}${bold ? 700 : 400} ${px(z((size * 4) / 3))}/${LINE} ${familiesFor(font ?? state.view?.minorFont ?? null, state.fonts)}`;

  function wordsBox(
    say: Say,
    [l, t, r, b]: Outline['room'],
    shape: { readonly w: number; readonly h: number },
  ): { readonly holder: HTMLElement; readonly text: HTMLElement } {
    const [left, top, right, bottom] = say.insets.map(inset => z(inset / EMU)) as [number, number, number, number];
    const holder = el('div', 'g-shape-words');
    const text = el('div', 'g-shape-text');
    const room = {
      left: l + left,
      top: t + top,
      width: Math.max(0, r - l - left - right),
      height: Math.max(0, b - t - top - bottom),
    };
    place(holder, room);
    const { style } = holder;
    // Words too big for their room stand over its edges and are cut where the shape ends.
    const cut = [-room.top, room.left + room.width - shape.w, room.top + room.height - shape.h, -room.left];
    style.clipPath = `inset(${cut.map(px).join(' ')})`;
    style.justifyContent = PLACED.get(say.algn) ?? 'flex-start';
    style.alignItems = PLACED.get(say.anchor) ?? 'flex-start';
    style.textAlign = ACROSS.get(say.algn) ?? 'left';
    style.color = say.colour;
    style.font = fontOf(say, null);
    if (say.wrap) text.classList.add('g-wrap');
    holder.append(text);
    return { holder, text };
  }

  /** A line of words in several looks is as high as the largest of them. */
  function lineNode({ algn, size, runs }: NonNullable<Shape['lines']>[number]): HTMLElement {
    const node = el('div');
    node.style.textAlign = ACROSS.get(algn) ?? 'left';
    node.style.fontSize = size === null ? '0' : px(z((size * 4) / 3));
    if (size !== null) node.textContent = '\u200B';
    for (const run of runs) {
      const piece = el('span');
      piece.style.font = fontOf(run, run.font);
      piece.style.color = run.colour;
      if (run.underline) piece.style.textDecorationLine = 'underline';
      piece.textContent = run.text;
      node.append(piece);
    }
    return node;
  }

  return shapeNode;
}
