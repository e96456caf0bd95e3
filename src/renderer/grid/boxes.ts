/**
 * What is drawn for one cell or merged area: its box with fill, gridlines and small drawings, and its text as Excel places
 * it. Where it stands is the caller's.
 */
import { el, place, px } from './elements.ts';
import { type Geometry, PAD, refAt } from './geometry.ts';
import { barNode, iconNode, mixWhite, showsTick, sparkNode, tickNode, tickRect } from './marks.ts';
import type { Span } from './overflow.ts';
import type { Rows } from './rows.ts';
import type { Texts } from './text.ts';
import type { Cell, GridState, Look } from './types.ts';

const MOST_MODELS = 5_000;

/** An angle as the file has it (0 to 90 up, 91 to 180 down, 255 letters under each other) in degrees up. */
const degreesUp = (rotation: number): number => (rotation > 90 ? 90 - rotation : rotation);
const STACKED = 255;

export type BoxTools = { readonly geometry: Geometry; readonly rows: Rows; readonly text: Texts };

export type Boxes = ReturnType<typeof makeBoxes>;

export function makeBoxes(state: GridState, { geometry, rows, text }: BoxTools) {
  const { X, scaled: z } = geometry;
  const { lookFor } = rows;
  const { fontFor, measureText, roughWidth } = text;
  const fillOf = (cell: Cell | null): string | null => (cell === null ? null : lookFor(cell[1]).fill);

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
