/**
 * What a sheet holds beside its cells: pictures, charts and shapes where Excel puts them, an outline box naming anything
 * else. Images and chart drawings are asked for once and their nodes kept, so scrolling only moves them.
 */
import type { ChartAnswer, ChartItem } from '../../bridge/types.ts';
import type { CellBlocks } from './cellblocks.ts';
import { pictureFrame } from './cellgeometry.ts';
import { el, place, px, svg } from './elements.ts';
import type { Geometry, Screen } from './geometry.ts';
import { familiesFor } from './text.ts';
import type { Box, GridOptions, GridState, HeldObject, ThingHandle, Typefaces } from './types.ts';

const HANDLES: readonly ThingHandle[] = ['nw', 'n', 'ne', 'e', 'se', 's', 'sw', 'w'];

const WORDS: Readonly<Record<HeldObject['kind'], string>> = {
  chart: 'Chart',
  picture: 'Picture',
  shape: 'Shape',
  group: 'Group of shapes',
  diagram: 'SmartArt',
  connector: 'Connector',
  object: 'Object',
};
const NO_PICTURE = 'This picture could not be drawn.';
const NO_CHART = 'This chart could not be drawn.';

// --- Shapes ---------------------------------------------------------------------------------------------------------

type Outline = {
  readonly path: string;
  /** The room for words: left, top, right, bottom. */
  readonly room: readonly [number, number, number, number];
};

const lines = (points: readonly (readonly [number, number])[]): string =>
  `M${points.map(([x, y]) => `${x} ${y}`).join('L')}Z`;

/** The preset shapes drawn, at their usual adjustments. */
export const SHAPE_DRAWN: ReadonlyMap<string, (w: number, h: number) => Outline> = new Map([
  [
    'rect',
    (w, h) => ({
      path: lines([
        [0, 0],
        [w, 0],
        [w, h],
        [0, h],
      ]),
      room: [0, 0, w, h],
    }),
  ],
  [
    'roundRect',
    (w, h) => {
      const r = Math.min(w, h) * 0.16667;
      const i = r * 0.29289;
      const arc = `A${r} ${r} 0 0 1 `;
      const path = `M0 ${r}${arc}${r} 0L${w - r} 0${arc}${w} ${r}L${w} ${h - r}${arc}${w - r} ${h}L${r} ${h}${arc}0 ${h - r}Z`;
      return { path, room: [i, i, w - i, h - i] };
    },
  ],
  [
    'ellipse',
    (w, h) => {
      const arc = `A${w / 2} ${h / 2} 0 0 1 `;
      const path = `M0 ${h / 2}${arc}${w} ${h / 2}${arc}0 ${h / 2}Z`;
      return { path, room: [w * 0.14645, h * 0.14645, w * 0.85355, h * 0.85355] };
    },
  ],
  [
    'triangle',
    (w, h) => ({
      path: lines([
        [w / 2, 0],
        [w, h],
        [0, h],
      ]),
      room: [w / 4, h / 2, (w * 3) / 4, h],
    }),
  ],
  [
    'rightArrow',
    (w, h) => {
      const dy1 = h / 4;
      const dx2 = Math.min(w, h) / 2;
      const x1 = w - dx2;
      const y1 = h / 2 - dy1;
      const y2 = h / 2 + dy1;
      const x2 = x1 + (dy1 * dx2) / (h / 2);
      const path = lines([
        [0, y1],
        [x1, y1],
        [x1, 0],
        [w, h / 2],
        [x1, h],
        [x1, y2],
        [0, y2],
      ]);
      return { path, room: [0, y1, x2, y2] };
    },
  ],
]);

const EMU = 9525;

/** The words on an outline box: a line's height, what the edges take, and the width below which they are no words. */
const LABEL = { line: 15, margin: 7, narrowest: 72 };

// --- Charts ---------------------------------------------------------------------------------------------------------

const number = (value: number | null | undefined): string =>
  Number.isFinite(value) ? String(Math.round(value! * 1000) / 1000) : '0';
const colour = (value: string | null | undefined): string | null =>
  typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value) ? value : null;

type Stroked = { readonly stroke: string | null; readonly sw: number };
function penOf({ stroke, sw }: Stroked): Readonly<Record<string, string | null>> {
  const pen = colour(stroke);
  return pen === null ? {} : { stroke: pen, 'stroke-width': number(sw ?? 0.75) };
}

function chartItem(item: ChartItem, fonts: Typefaces): SVGElement | null {
  switch (item.t) {
    case 'rect':
      return svg('rect', {
        x: number(item.x),
        y: number(item.y),
        width: number(Math.max(0, item.w)),
        height: number(Math.max(0, item.h)),
        fill: colour(item.fill) ?? 'none',
        ...penOf(item),
      });
    case 'line':
      return svg('line', {
        x1: number(item.x1),
        y1: number(item.y1),
        x2: number(item.x2),
        y2: number(item.y2),
        stroke: colour(item.stroke) ?? '#000000',
        'stroke-width': number(item.sw ?? 0.75),
        'stroke-linecap': item.cap,
      });
    case 'path':
      if (!/^[MLAZ0-9.\-\s,]*$/.test(item.d)) return null;
      return svg('path', {
        d: item.d,
        fill: colour(item.fill) ?? 'none',
        ...penOf(item),
        'stroke-linejoin': item.join,
        'stroke-linecap': item.cap,
      });
    case 'circle':
      return svg('circle', {
        cx: number(item.cx),
        cy: number(item.cy),
        r: number(Math.max(0, item.r)),
        fill: colour(item.fill) ?? 'none',
        ...penOf(item),
      });
    case 'text': {
      const words = svg('text', {
        x: number(item.x),
        y: number(item.y),
        fill: colour(item.color) ?? '#000000',
        'font-size': number(item.size || 10),
        'font-weight': item.bold ? 700 : null,
        'font-style': item.italic ? 'italic' : null,
        'text-anchor': item.anchor === 'middle' || item.anchor === 'end' ? item.anchor : 'start',
        'dominant-baseline': item.base === 'middle' ? 'central' : null,
        transform: item.rot ? `rotate(${number(item.rot)} ${number(item.x)} ${number(item.y)})` : null,
      });
      words.style.fontFamily = familiesFor(item.font || null, fonts);
      words.textContent = item.s ?? '';
      return words;
    }
    default:
      return null;
  }
}

/** A chart's drawing, stretched over its box: zoomed, it scales as Excel's does. */
export function chartSvg(drawing: Extract<ChartAnswer, { ok: true }>, fonts: Typefaces): SVGSVGElement {
  const picture = svg('svg', {
    viewBox: `0 0 ${number(drawing.w)} ${number(drawing.h)}`,
    preserveAspectRatio: 'none',
    'aria-hidden': 'true',
  });
  for (const item of drawing.items) {
    const node = chartItem(item, fonts);
    if (node !== null) picture.append(node);
  }
  return picture;
}

// --- The sheet's things ---------------------------------------------------------------------------------------------

export type Things = ReturnType<typeof makeThings>;

export type ThingTools = {
  readonly geometry: Geometry;
  readonly screen: Screen;
  readonly rows: Pick<CellBlocks, 'waiting'>;
  readonly options: GridOptions;
  readonly schedule: () => void;
};

export function makeThings(state: GridState, { geometry, screen, rows, options, schedule }: ThingTools) {
  const { X, Y, scaled: z, thingBox } = geometry;
  const nameOf = (object: HeldObject, usual: string): string => object.alt || object.name || usual;

  /**
   * Shapes and outline boxes as last drawn. A node that went between the two presses of a double-click would take the
   * double-click with it.
   */
  const kept = new WeakMap<HeldObject, { readonly key: string; readonly node: HTMLElement }>();
  function keep(object: HeldObject, frame: Box, words: string, build: () => HTMLElement): HTMLElement {
    const key = [state.drawn, frame.width, frame.height, words].join();
    let made = kept.get(object);
    if (made?.key !== key) kept.set(object, (made = { key, node: build() }));
    return made.node;
  }

  function pictureBox(object: HeldObject, n: number, frame: Box, key: string): HTMLElement | null {
    const facts = object.picture!;
    const image = `${key}:${facts.rid}`;
    if (!state.pictures.has(image) && state.pictureLoader) {
      const { pictures } = state;
      const keep = (answer: { readonly url: string } | { readonly why: string }): void => {
        pictures.set(image, answer);
        schedule();
      };
      pictures.set(image, null);
      state.pictureLoader(n).then(
        answer => keep(answer.ok ? { url: answer.url } : { why: answer.why || NO_PICTURE }),
        () => keep({ why: NO_PICTURE }),
      );
    }
    const answer = state.pictures.get(image) ?? null;
    if (answer !== null && 'why' in answer) return null;

    let node = state.pictureNodes.get(image);
    if (node === undefined) {
      node = el('div', 'g-pic');
      if (answer !== null) {
        const crop = el('div', 'g-pic-crop');
        const img = el('img');
        img.alt = nameOf(object, 'Picture');
        img.draggable = false;
        img.src = answer.url;
        crop.append(img);
        node.append(crop);
        if (facts.line !== null) node.append(el('div', 'g-pic-line'));
        state.pictureNodes.set(image, node);
      }
    }
    const box = pictureFrame(facts.rot, frame);
    place(node, box);
    node.style.transform = `rotate(${facts.rot}deg) scale(${facts.flipH ? -1 : 1}, ${facts.flipV ? -1 : 1})`;
    const img = node.querySelector('img');
    if (img !== null) {
      const [l, t, r, b] = facts.crop;
      const width = box.width / Math.max(0.01, 1 - l - r);
      const height = box.height / Math.max(0.01, 1 - t - b);
      place(img, { left: -l * width, top: -t * height, width, height });
    }
    const line = node.querySelector<HTMLElement>('.g-pic-line');
    if (line !== null && facts.line !== null) {
      const w = z(facts.line.width);
      place(line, { left: -w / 2, top: -w / 2, width: box.width + w, height: box.height + w });
      line.style.border = `${px(w)} solid ${facts.line.color}`;
    }
    return node;
  }

  /** On screen, or no further off than another one. */
  function isNear({ left, top, width, height }: Box): boolean {
    const [across, down] = [screen.width(), screen.height()];
    return left < 2 * across && left + width > -across && top < 2 * down && top + height > -down;
  }

  function chartBox(object: HeldObject, n: number, frame: Box, key: string): HTMLElement | null {
    const points = (length: number): number => Math.round((length / z(1)) * 75) / 100;
    const width = points(frame.width);
    const height = points(frame.height);
    const sizeKey = `${key}:${width}:${height}`;
    const drawingKey = `${sizeKey}:${state.chartGen}`;
    // The cells come first: a chart may have to wait for the whole sheet to be read.
    if (!state.charts.has(drawingKey) && state.chartLoader && !rows.waiting() && isNear(frame)) {
      const { charts, chartGen, chartWhy } = state;
      const keep = (answer: ChartAnswer | null): void => {
        // An answer about the sheet as it was before a change is never shown.
        if (state.chartGen !== chartGen || state.charts !== charts) return;
        if (answer?.ok && Array.isArray(answer.items)) {
          charts.set(drawingKey, answer);
        } else {
          const why = (answer !== null && !answer.ok && answer.why) || NO_CHART;
          charts.set(drawingKey, { why });
          chartWhy.set(key, why);
        }
        schedule();
      };
      charts.set(drawingKey, null);
      state.chartLoader(n, width, height).then(keep, () => keep(null));
    }
    const drawing = state.charts.get(drawingKey) ?? null;
    if (drawing !== null && 'why' in drawing) return null;

    // Until the new one comes the last picture stays, at another size stretched.
    const last = () => state.chartLast.get(sizeKey) ?? state.chartLast.get(key);
    let node = drawing === null ? last() : state.chartNodes.get(drawingKey);
    if (node === undefined) {
      node = el('div', 'g-chart');
      node.setAttribute('role', 'img');
      node.setAttribute('aria-label', nameOf(object, 'Chart'));
      if (drawing !== null) {
        node.append(chartSvg(drawing, state.fonts));
        state.chartNodes.set(drawingKey, node);
        state.chartLast.set(sizeKey, node);
        state.chartLast.set(key, node);
      }
    }
    place(node, frame);
    return node;
  }

  function shapeBox(object: HeldObject, frame: Box): HTMLElement | null {
    const { prst } = object.shape!;
    const drawn = prst === null ? undefined : SHAPE_DRAWN.get(prst);
    if (drawn === undefined) return null;
    const node = keep(object, frame, '', () => shapeNode(drawn, frame, object.shape!));
    place(node, frame);
    return node;
  }

  type Shape = NonNullable<HeldObject['shape']>;
  function shapeNode(drawn: (w: number, h: number) => Outline, frame: Box, { fill, line, words, say }: Shape) {
    const w = Math.max(1, frame.width);
    const h = Math.max(1, frame.height);
    const { path, room } = drawn(w, h);
    const node = el('div', 'g-shape');
    const picture = svg('svg', { width: w, height: h, 'aria-hidden': 'true' });
    const pen = line === null ? {} : { stroke: line.colour, 'stroke-width': z(line.width), 'stroke-linejoin': 'round' };
    picture.append(svg('path', { d: path, fill: fill ?? 'none', ...pen }));
    node.append(picture);
    if (words && say !== null) node.append(wordsBox(words, say, room, { w, h }));
    return node;
  }

  type Say = NonNullable<Shape['say']>;
  function wordsBox(
    words: string,
    say: Say,
    [l, t, r, b]: Outline['room'],
    shape: { readonly w: number; readonly h: number },
  ): HTMLElement {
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
    style.justifyContent = say.algn === 'ctr' ? 'center' : say.algn === 'r' ? 'flex-end' : 'flex-start';
    style.alignItems = say.anchor === 'ctr' ? 'center' : say.anchor === 'b' ? 'flex-end' : 'flex-start';
    style.textAlign = say.algn === 'ctr' ? 'center' : say.algn === 'r' ? 'right' : 'left';
    style.color = say.colour;
    const size = px(z((say.size * 4) / 3));
    style.font = `${say.italic ? 'italic ' : ''}${say.bold ? 700 : 400} ${size} ${familiesFor(state.view?.minorFont ?? null, state.fonts)}`;
    style.lineHeight = '1.22';
    if (say.wrap) text.classList.add('g-wrap');
    text.textContent = words;
    holder.append(text);
    return holder;
  }

  function outlineBox(object: HeldObject, frame: Box, why: string | null): HTMLElement {
    const name = object.name || WORDS[object.kind];
    const words = why ? `${name}: ${why}` : `${name} — kept in the file, not drawn here`;
    const node = keep(object, frame, words, () => {
      const box = el('div', 'g-held');
      const label = el('span', 'g-held-label');
      box.title = label.textContent = words;
      // What has no room for its words keeps them for its tip.
      const lines = Math.floor((frame.height - LABEL.margin) / LABEL.line);
      if (lines < 1 || frame.width < LABEL.narrowest) label.classList.add('g-held-tip');
      else label.style.webkitLineClamp = String(lines);
      box.append(label);
      return box;
    });
    place(node, { ...frame, width: Math.max(24, frame.width), height: Math.max(18, frame.height) });
    return node;
  }

  function reasonFor(object: HeldObject, key: string): string | null {
    if (object.chart) return state.chartWhy.get(key) ?? null;
    const answer = object.picture ? state.pictures.get(`${key}:${object.picture.rid}`) : null;
    return answer && 'why' in answer ? answer.why : null;
  }

  /** The chosen thing's frame, where a drag has taken it. */
  function thingFrame(object: HeldObject, n: number, ox: number, oy: number): HTMLElement {
    const drag = state.thingDrag?.id === object.id ? state.thingDrag : null;
    const box = drag?.now ?? thingBox(object);
    const frame = el('div', 'g-thing-frame');
    place(frame, { ...box, left: box.left + X(1) - ox, top: box.top + Y(1) - oy });
    frame.dataset['thing'] = String(n);
    if (drag?.moved) {
      frame.classList.add('g-thing-going');
      return frame;
    }
    for (const name of HANDLES) {
      const handle = el('div', `g-thing-handle g-thing-${name}`);
      handle.dataset['handle'] = name;
      frame.append(handle);
    }
    return frame;
  }

  function heldBoxes(ox: number, oy: number): readonly HTMLElement[] {
    const nodes: HTMLElement[] = [];
    for (const [n, object] of state.held.entries()) {
      if (object.hidden) continue;
      const box = thingBox(object);
      const frame = { ...box, left: box.left + X(1) - ox, top: box.top + Y(1) - oy };
      const key = `${n}:${object.id}`;
      let node: HTMLElement | null = null;
      if (object.picture) node = pictureBox(object, n, frame, key);
      else if (object.chart) node = chartBox(object, n, frame, key);
      else if (object.shape) node = shapeBox(object, frame);
      node ??= outlineBox(object, frame, reasonFor(object, key));
      node.classList.add('g-thing');
      node.dataset['thing'] = String(n);
      nodes.push(node);
      const chosen = state.thing !== null && (object.id ?? null) !== null && object.id === state.thing.id;
      if (chosen && state.page === null) nodes.push(thingFrame(object, n, ox, oy));
    }
    return nodes;
  }

  function chooseThing(id: number | null): void {
    if ((state.thing?.id ?? null) === id) return;
    state.thing = id === null ? null : { id };
    schedule();
    options.onThing?.({ how: 'chosen', id });
  }

  function freshCharts(): void {
    state.chartGen++;
    state.charts = new Map();
    state.chartNodes = new Map();
    state.chartWhy = new Map();
  }

  return { heldBoxes, chooseThing, freshCharts };
}
