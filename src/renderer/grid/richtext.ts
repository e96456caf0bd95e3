/** Texts with several looks inside one cell, and raised or lowered letters: each stretch in a font of its own. */
import { el, px } from './elements.ts';
import type { DrawnLook, Look } from './types.ts';

/** How large raised and lowered letters are beside those on the line. */
const RAISED = 2 / 3;

export type Piece = {
  readonly text: string;
  readonly look: Look;
  /** Off the line, and how. */
  readonly raised: 'super' | 'sub' | null;
};

const raisedIn = ({ vertAlign }: Look['font']): Piece['raised'] =>
  vertAlign === 'superscript' ? 'super' : vertAlign === 'subscript' ? 'sub' : null;

type Stretch = Omit<Piece, 'text'>;

/** A text's stretches, one for each of its runs; one for a text raised as a whole; null for a plain text. */
const known = new WeakMap<DrawnLook, readonly Stretch[]>();
function stretchesOf(look: DrawnLook): readonly Stretch[] | null {
  if (look.runs === undefined && raisedIn(look.font) === null) return null;
  let stretches = known.get(look);
  if (stretches === undefined) {
    const { runs, ...own } = look;
    stretches = (runs?.map(({ font }) => font) ?? [look.font]).map(font => {
      const raised = raisedIn(font);
      const size = raised === null ? font.size : font.size * RAISED;
      return { raised, look: { ...own, font: { ...font, size, vertAlign: null } } };
    });
    known.set(look, stretches);
  }
  return stretches;
}

/** The pieces of a look's stretches as they are drawn, with their line ends and without. */
const madePieces = new WeakMap<DrawnLook, Map<boolean, readonly Piece[]>>();

/** A text's stretches as they are drawn; null for a text in one look. On one line, line ends are spaces. */
export function piecesOf(text: string, look: DrawnLook): readonly Piece[] | null {
  const stretches = stretchesOf(look);
  if (stretches === null) return null;
  const { runs } = look;
  if (runs === undefined) return stretches.map(stretch => ({ text, ...stretch }));
  const breaks = text.includes('\n');
  // Thousands of cells may share a text of thousands of stretches.
  let made = madePieces.get(look);
  if (made === undefined) madePieces.set(look, (made = new Map()));
  let pieces = made.get(breaks);
  if (pieces === undefined) {
    const textOf = (run: string): string => (breaks ? run : run.replace(/\r?\n/g, ' '));
    pieces = stretches.map((stretch, i) => ({ text: textOf(runs[i]!.text), ...stretch }));
    made.set(breaks, pieces);
  }
  return pieces;
}

/** The narrowest letter is so wide beside its height. */
const NARROWEST = 0.2;

/**
 * Of a text's pieces as many as a box can show, each a letter at least; `end` says which part of a text stands in a box too
 * small for it. Lengths are in pixels, `size` that of the smallest letters.
 */
export function piecesWithin(
  pieces: readonly Piece[],
  { width, height, size }: { readonly width: number; readonly height: number; readonly size: number },
  end: 'first' | 'middle' | 'last',
): readonly Piece[] {
  const most = Math.ceil(((width / size + 1) * (height / size + 1)) / NARROWEST);
  const over = pieces.length - most;
  if (over <= 0) return pieces;
  const from = end === 'first' ? 0 : end === 'last' ? over : over >> 1;
  return pieces.slice(from, from + most);
}

const boxes = new WeakMap<DrawnLook, { readonly lines: Look; readonly line: Look }>();
/**
 * The look of the box round a text: on one line that of its largest letters, whose line it is; over several, that of the
 * smallest, so that each line is as high as what stands in it. The stretches bring their own lines under and through them.
 */
export function boxLook(look: DrawnLook, wraps: boolean): Look {
  if (stretchesOf(look) === null) return look;
  let made = boxes.get(look);
  if (made === undefined) {
    const { runs, ...own } = look;
    const sized = (runs?.map(({ font }) => font) ?? [look.font]).toSorted((a, b) => a.size - b.size);
    const plain = (font: Look['font']): Look => ({
      ...own,
      font: { ...font, underline: null, strike: false, vertAlign: null },
    });
    boxes.set(look, (made = { lines: plain(sized[0]!), line: plain(sized.at(-1)!) }));
  }
  return wraps ? made.lines : made.line;
}

/** The lines under and through a text. */
export function drawStrokes({ style }: HTMLElement, { underline, strike }: Look['font']): void {
  if (!underline && !strike) return;
  style.textDecorationLine = `${underline ? 'underline' : ''}${strike ? ' line-through' : ''}`.trim();
  if (underline && /double/i.test(underline)) style.textDecorationStyle = 'double';
}

type Fonts = {
  readonly fontFor: (look: Look) => string;
  readonly lineFor: (look: Look) => { readonly height: number };
};

/** The pieces as elements; `colour` is that of the number format, which holds for all of them. */
export const pieceNodes = (pieces: readonly Piece[], colour: string | null, { fontFor, lineFor }: Fonts) =>
  pieces.map(({ text, look, raised }) => {
    const node = el('span');
    const { style } = node;
    style.font = fontFor(look);
    // What stands off the line makes it no higher.
    style.lineHeight = raised === null ? px(lineFor(look).height) : '0';
    if (raised !== null) style.verticalAlign = raised;
    style.color = colour || look.font.color || '#000000';
    drawStrokes(node, look.font);
    node.textContent = text;
    return node;
  });
