/**
 * What is drawn for one cell or merged area: its box with fill, gridlines and small drawings, and its text as Excel places
 * it. Where it stands is the caller's.
 */
import { el, place, px } from './elements.ts';
import { type Geometry, INDENT, PAD } from './geometry.ts';
import { barNode, iconNode, mixWhite, showsTick, sparkNode, tickNode, tickRect } from './marks.ts';
import type { Span } from './overflow.ts';
import type { Rows } from './rows.ts';
import type { Texts } from './text.ts';
import type { Cell, GridState, Look } from './types.ts';

const MOST_MODELS = 5_000;

/** An angle as the file has it (0 to 90 up, 91 to 180 down, 255 letters under each other) in degrees up. */
const degreesUp = (rotation: number): number => (rotation > 90 ? 90 - rotation : rotation);
const STACKED = 255;
/** Turned texts whose lines run straight up or down. */
const UPRIGHT: ReadonlySet<number> = new Set([90, 180, STACKED]);

/** Where something stands in its strip, which gives it the height. */
export type Place = { readonly left: number; readonly width: number; readonly height: number };

/** The colours of a box's last pixels; '' is the gridlines', null draws none. */
export type Lines = { readonly right: string | null; readonly bottom: string | null; readonly corner: string };

export type BoxTools = { readonly geometry: Geometry; readonly rows: Rows; readonly text: Texts };

export type Boxes = ReturnType<typeof makeBoxes>;

export function makeBoxes(state: GridState, { geometry, rows, text }: BoxTools) {
  const { X, scaled: z, dpr } = geometry;
  const { lookFor } = rows;
  const { fontFor, lineFor, measureText, roughWidth } = text;
  const fillOf = (cell: Cell | null): string | null => (cell === null ? null : lookFor(cell[1]).fill);

  /**
   * Empty elements by what they were made for, copied for each cell: setting styles one by one is most of what drawing a
   * cell costs, and a column's cells are alike.
   */
  let models = new Map<string, HTMLElement>();
  let modelsFor = -1;
  /** The model of every element that differs from it in its reference and words alone. */
  const plain = new WeakMap<HTMLElement, string>();

  function copied(model: string, make: () => HTMLElement): HTMLElement {
    if (modelsFor !== state.drawn || models.size > MOST_MODELS) {
      models = new Map();
      modelsFor = state.drawn;
    }
    let made = models.get(model);
    if (made === undefined) models.set(model, (made = make()));
    return made.cloneNode(false) as HTMLElement;
  }

  // --- Boxes --------------------------------------------------------------------------------------------------------

  /**
   * A cell's or merged area's box. Its right and bottom pixels are the gridlines, in the colour of the fill that begins
   * there; null draws none. The pixel where they meet has a colour of its own.
   */
  function position(
    cell: Cell | null,
    { left, width, height }: Place,
    { right, bottom, corner }: Lines,
    ref: string,
    before: HTMLElement | null,
  ): HTMLElement {
    const fill = fillOf(cell);
    const model = `${left} ${width} ${right} ${bottom} ${corner} ${fill}`;
    const marked = isMarked(cell, ref);
    if (!marked && before !== null && plain.get(before) === model) {
      before.setAttribute('data-ref', ref);
      return before;
    }
    const node = copied(model, () => {
      const made = el('div', 'g-cell');
      const { style } = made;
      style.marginLeft = px(left);
      style.width = px(width);
      if (fill !== null) style.backgroundColor = fill;
      drawLines(made, { right, bottom, corner });
      return made;
    });
    node.setAttribute('data-ref', ref);
    if (!marked) {
      plain.set(node, model);
      return node;
    }
    node.classList.add('g-marked');
    if (state.notes.has(ref)) node.append(el('div', 'g-note'));
    if (state.threads.has(ref)) node.append(el('div', 'g-thread'));
    if (cell !== null) decorate(node, cell, width, height);
    return node;
  }

  /** Two borders would share the pixel where they meet; there one of them is a shadow, which gives way to the other. */
  function drawLines({ classList, style }: HTMLElement, { right, bottom, corner }: Lines): void {
    const meet = right !== null && bottom !== null && (corner !== right || corner !== bottom);
    const hair = px(Math.max(1, Math.floor(dpr())) / dpr());
    const colour = (line: string): string => line || 'var(--g-line)';
    if (meet && corner !== right && corner !== bottom) {
      const layers = [
        [corner, hair, hair],
        [right, hair, '100%'],
        [bottom, '100%', hair],
      ] as const;
      style.backgroundImage = layers.map(([line]) => `linear-gradient(${colour(line)}, ${colour(line)})`).join();
      style.backgroundSize = layers.map(([, width, height]) => `${width} ${height}`).join();
      style.backgroundPosition = 'right bottom';
      style.backgroundRepeat = 'no-repeat';
      return;
    }
    if (right !== null && !(meet && corner !== right)) {
      classList.add('g-line-r');
      if (right) style.borderRightColor = right;
    }
    if (bottom !== null && !(meet && corner !== bottom)) {
      classList.add('g-line-b');
      if (bottom) style.borderBottomColor = bottom;
    }
    if (meet) {
      style.boxShadow = corner === bottom ? `inset -${hair} 0 ${colour(right)}` : `inset 0 -${hair} ${colour(bottom)}`;
    }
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

  type Placing = {
    readonly look: Look;
    readonly h: string;
    readonly classes: string;
    readonly colour: string | null;
    /** The room left free on each side. */
    readonly before: number;
    readonly after: number;
  };

  const modelOf = ({ look, h, classes, colour, before, after }: Placing, { left, width }: Place): string => {
    let number = numbers.get(look);
    if (number === undefined) numbers.set(look, (number = ++numbered));
    return `${number} ${h}${classes} ${colour} ${before} ${after} ${left} ${width}`;
  };

  function textNode({ look, h, classes, colour, before, after }: Placing, { left, width }: Place): HTMLElement {
    const made = el('div', `g-txt${classes}`);
    made.dataset['h'] = h;
    made.dataset['v'] = look.align.vertical;
    const { style } = made;
    style.marginLeft = px(left);
    style.width = px(width);
    style.font = fontFor(look);
    const { height, shift } = lineFor(look);
    style.lineHeight = px(height);
    // Moved by its padding a text is still cut where its row ends; one standing on the row's end has none below it.
    const share = look.align.vertical === 'bottom' ? 0 : look.align.vertical === 'center' ? 2 : 1;
    if (shift > 0 && share > 0) style.paddingTop = px(share * shift);
    else if (shift !== 0) style.marginTop = px(shift);
    style.color = colour || look.font.color || '#000000';
    if (before !== PAD) style.paddingLeft = px(before);
    if (after !== PAD) style.paddingRight = px(after);
    const { underline, strike } = look.font;
    if (underline || strike) {
      style.textDecorationLine = `${underline ? 'underline' : ''}${strike ? ' line-through' : ''}`.trim();
      if (underline && /double/i.test(underline)) style.textDecorationStyle = 'double';
    }
    return made;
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
    if (UPRIGHT.has(rotation)) {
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
    place: Place,
    merged: boolean,
    span: Span | null,
    ref: string,
    before: HTMLElement | null,
  ): HTMLElement | null {
    const [, style, value, kind, colour, fillAt, fillChar, hashes] = cell;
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

    const icon = typeof style === 'object' && style.icon !== undefined && h === 'left';
    const indent = icon ? z(18) : formula ? 0 : z(align.indent * INDENT);
    // Made smaller, a text keeps the breaks it has at 100%.
    const pad = wraps ? Math.min(PAD, z(PAD)) : PAD;
    const room = place.width - 2 * pad - indent;
    const toRight = h === 'right';

    const words = wraps ? value : value.replace(/\r?\n/g, ' ');
    const rough = wraps || hashes || fillAt >= 0 ? Number.POSITIVE_INFINITY : roughWidth(words, look);
    const turns = align.rotation !== 0 && !formula && !hashes && fillAt < 0;
    const slants = turns && !UPRIGHT.has(align.rotation);
    const cut = !slants && !fits(look, rough, room, place.height);
    const placing: Placing = {
      look,
      h: hashes ? 'center' : h,
      classes: `${merged ? ' g-merged' : ''}${wraps ? ' g-wrap' : ''}${cut ? ' g-cut' : ''}`,
      colour,
      before: toRight ? pad : pad + indent,
      after: toRight ? pad + indent : pad,
    };
    const model = modelOf(placing, place);
    const make = (): HTMLElement => {
      const node = copied(model, () => textNode(placing, place));
      node.setAttribute('data-ref', ref);
      return node;
    };
    /** Nothing but words in the box: one drawn for another cell serves again. */
    const simply = (text: string): HTMLElement => {
      if (before !== null && plain.get(before) === model) {
        before.setAttribute('data-ref', ref);
        (before.firstChild as Text).data = text;
        return before;
      }
      const node = make();
      node.append(text);
      plain.set(node, model);
      return node;
    };

    if (hashes) return simply('#'.repeat(Math.max(1, Math.floor(room / Math.max(1, measureText('#', look))))));
    if (fillAt >= 0) {
      const node = make();
      node.classList.add('g-fillrow');
      const filled = el('span', 'g-fill');
      filled.textContent = fillChar === ' ' || fillChar === '' ? '' : fillChar.repeat(256);
      node.append(run(value.slice(0, fillAt)), filled, run(value.slice(fillAt)));
      return node;
    }
    if (turns) {
      const node = make();
      turned(node, words, look, h, place.width, place.height);
      return node;
    }
    if (h === 'fill') {
      const times = Math.floor(room / Math.max(1, measureText(value, look)));
      return simply(value.repeat(Math.max(1, Math.min(times, 1000))));
    }
    const measured = kind === 'number' && room > 0 && rough > room ? measureText(words, look) : 0;
    if (measured > room) {
      const node = make();
      const inner = run(words);
      inner.style.transform = `scaleX(${Math.round((room / measured) * 1e4) / 1e4})`;
      inner.style.transformOrigin = `${toRight || h === 'center' ? h : 'left'} center`;
      node.append(inner);
      return node;
    }
    if (span !== null && own === 'center' && span.from !== span.to) {
      // It stays centred on its own cell, however far it may run to either side, and ends where a full cell begins.
      const node = make();
      node.classList.add('g-cut');
      const inner = run(words);
      const middle = (X(span.origin) + X(span.origin + 1)) / 2 - (X(span.from) + X(span.to + 1)) / 2;
      inner.style.transform = `translateX(${px(middle)})`;
      node.append(inner);
      return node;
    }
    return simply(words);
  }

  /** The colours of strokes by those of their texts. */
  const pale = new Map<string, string>();

  /** A text too small to read. */
  function strokeOf(cell: Cell, room: number): { readonly colour: string; readonly x: number; readonly width: number } {
    const look = lookFor(cell[1]);
    const { horizontal } = look.align;
    const width = Math.max(0, Math.min(room - 2, roughWidth(cell[2] || '####', look)));
    const right = horizontal === 'right' || (horizontal === 'general' && cell[3] === 'number');
    const x = right ? room - 1 - width : horizontal === 'center' ? (room - width) / 2 : 1;
    const own = cell[4] ?? look.font.color;
    let colour = pale.get(own);
    if (colour === undefined) pale.set(own, (colour = mixWhite(own, 0.55)));
    return { colour, x, width };
  }

  /** A cell that shows more than a fill, lines and words. */
  const isMarked = (cell: Cell | null, ref: string): boolean =>
    (state.notes.size > 0 && state.notes.has(ref)) ||
    (state.threads.size > 0 && state.threads.has(ref)) ||
    (cell !== null && (typeof cell[1] === 'object' || lookFor(cell[1]).tick));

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

  return { position, textBox, fillOf, strokeOf, isMarked, tickAt, tickHit };
}
