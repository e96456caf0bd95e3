/** The fonts text is drawn and measured in. */
import type { Geometry } from './geometry.ts';
import { type Piece, piecesOf } from './richtext.ts';
import type { DrawnLook, GridOptions, GridState, Look, Typefaces } from './types.ts';

/** A file may name a font anything; what could end a CSS string or declaration is taken out. */
const clean = (name: string): string => name.replace(/["';{}<>\\\n\r]/g, '').trim();

const GENERIC = new Set(['serif', 'sans-serif', 'monospace', 'system-ui']);
const quoted = (names: readonly string[]): string =>
  names.map(name => (GENERIC.has(name) ? name : `"${name}"`)).join(', ');

const USUAL = 'Aptos Narrow';
const AFTER = ['Calibri', 'Carlito', 'Segoe UI', 'sans-serif'];
const NARROW = ['Arial Narrow', 'Liberation Sans Narrow', 'Roboto Condensed'];

/** The families a font of the workbook is drawn in, as CSS lists them. */
export function familiesFor(name: string | null, fonts: Typefaces): string {
  const family = clean(name ?? '') || USUAL;
  const answer = name !== null && Object.hasOwn(fonts, name) ? fonts[name] : undefined;
  const list = answer?.stack ? answer.stack : quoted([family, ...AFTER]);
  // A full-width substitute would not fit where Excel's narrow face does.
  if (/narrow|condensed/i.test(family) && !answer?.exact) return `${quoted([family, ...NARROW])}, ${list}`;
  return list;
}

const MOST_KEPT = 20_000;
/** Letters past these may join or stack, and are measured together. */
const LETTERS = 0x250;

let context: CanvasRenderingContext2D | null | undefined;

export function metrics(text: string, font: string): TextMetrics | null {
  if (context === undefined) {
    context = typeof document === 'undefined' ? null : document.createElement('canvas').getContext('2d');
  }
  if (context === null) return null;
  if (context.font !== font) context.font = font;
  return context.measureText(text);
}

export const canvasWidth = (text: string, font: string): number => metrics(text, font)?.width ?? text.length * 7;

export type Texts = ReturnType<typeof makeText>;

/** How high a line of text is, and how far down its box moves for its letters to stand on Excel's line. */
type Line = { readonly height: number; readonly shift: number };

/** How far a face reaches above and below its line, as shares of its size; a usual one where nothing can be measured. */
type Reach = { readonly up: number; readonly down: number };
const USUAL_REACH: Reach = { up: 0.95, down: 0.25 };

export function makeText(state: GridState, { z, dpr }: Pick<Geometry, 'z' | 'dpr'>, measure: GridOptions['measure']) {
  let fonts = new WeakMap<Look, string>();
  let lines = new WeakMap<Look, Line>();
  /** The widths of texts in several stretches, by what measured them. */
  let wholes = new WeakMap<readonly Piece[], Map<unknown, number>>();
  let madeFor = -1;
  const widths = new Map<string, number>();
  const letters = new Map<string, Float64Array>();
  const reaches = new Map<string, Reach>();

  function fontFor(look: Look): string {
    if (madeFor !== state.drawn) {
      fonts = new WeakMap();
      lines = new WeakMap();
      wholes = new WeakMap();
      madeFor = state.drawn;
    }
    let font = fonts.get(look);
    if (font === undefined) {
      const { name, size, bold, italic } = look.font;
      const px = Math.round(z(((size || 11) * 4) / 3) * state.textScale * 1000) / 1000;
      font = `${italic ? 'italic ' : ''}${bold ? 700 : 400} ${px}px ${familiesFor(name, state.fonts)}`;
      fonts.set(look, font);
    }
    return font;
  }

  /** Measured at a size at which the browser's rounding does not matter. */
  function reachOf(font: string): Reach {
    const large = font.replace(/[\d.]+px/, '1000px');
    let reach = reaches.get(large);
    if (reach === undefined) {
      if (reaches.size >= MOST_KEPT) reaches.clear();
      const found = metrics('0', large);
      const up = (found?.fontBoundingBoxAscent ?? 0) / 1000;
      reach = up > 0 ? { up, down: found!.fontBoundingBoxDescent / 1000 } : USUAL_REACH;
      reaches.set(large, reach);
    }
    return reach;
  }

  /**
   * Excel gives a line as many pixels above its letters' feet as their size has, and below them one more than the face
   * reaches down; the browser would centre the face in its line. Zoomed, lines grow and shrink as their rows do.
   */
  function lineFor(look: Look): Line {
    const font = fontFor(look);
    const known = lines.get(look);
    if (known !== undefined) return known;
    const reach = reachOf(font);
    const scale = dpr();
    const plain = (((look.font.size || 11) * 4) / 3) * scale;
    const zoom = z(1) * state.textScale;
    const rise = Math.round(plain * 1.004) * zoom;
    const height = rise + (Math.round(reach.down * plain) + 1) * zoom;
    // Where the browser puts them: the face's own reach, and half of what the line has beyond it.
    const [up, down] = [reach.up, reach.down].map(share => Math.round(share * plain * zoom)) as [number, number];
    const feet = up + Math.floor((height - up - down) / 2);
    const line = { height: height / scale, shift: (rise - feet) / scale };
    lines.set(look, line);
    return line;
  }

  /** A text's stretches measured one by one, as far as its first line goes. */
  function measurePieces(pieces: readonly Piece[], widthOf: (text: string, look: Look) => number): number {
    if (pieces.length === 0) return 0;
    // Makes way for new fonts where they changed.
    fontFor(pieces[0]!.look);
    let known = wholes.get(pieces);
    if (known === undefined) wholes.set(pieces, (known = new Map()));
    let width = known.get(widthOf);
    if (width === undefined) {
      width = 0;
      for (const { text, look } of pieces) {
        width += widthOf(text, look);
        if (text.includes('\n')) break;
      }
      known.set(widthOf, width);
    }
    return width;
  }

  function measureText(value: string, look: DrawnLook): number {
    const pieces = piecesOf(value, look);
    if (pieces !== null) return measurePieces(pieces, measureText);
    const font = fontFor(look);
    if (measure) return measure(value, font);
    const line = value.includes('\n') ? value.slice(0, value.indexOf('\n')) : value;
    const key = `${font}\n${line}`;
    let width = widths.get(key);
    if (width === undefined) {
      if (widths.size >= MOST_KEPT) widths.clear();
      width = canvasWidth(line, font);
      widths.set(key, width);
    }
    return width;
  }

  /**
   * The width of a text's letters one by one: a few hundredths more than they take together, and found at once. A text
   * this says fits, fits.
   */
  function roughWidth(value: string, look: DrawnLook): number {
    const pieces = piecesOf(value, look);
    if (pieces !== null) return measurePieces(pieces, roughWidth);
    if (measure) return measureText(value, look);
    const font = fontFor(look);
    let known = letters.get(font);
    if (known === undefined) letters.set(font, (known = new Float64Array(LETTERS)));
    let width = 0;
    for (let i = 0; i < value.length; i++) {
      const code = value.charCodeAt(i);
      if (code >= LETTERS || code < 32) return measureText(value, look);
      if (known[code] === 0) known[code] = canvasWidth(value[i]!, font);
      width += known[code]!;
    }
    return width;
  }

  return { fontFor, lineFor, measureText, roughWidth };
}
