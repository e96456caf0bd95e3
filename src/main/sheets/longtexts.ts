/**
 * What a page can be sent of very long texts. A cell holds 32,767 letters, and a file of a few kB may hold thousands of such
 * cells side by side: an answer with all of them never arrives, and the sheet would look empty. So where an answer says very
 * much, it brings no more of each text than a cell can show; and if that is still too much, the longest end early, in "…".
 */
import type { Cell, DrawnLook, RowCells } from '../../bridge/types.ts';
import { MAX_TEXT } from '../../xlsx/numbers/typing.ts';

/** The letters that an answer brings without a second look: more than nearly every sheet has. */
const FEW_LETTERS = 1_000_000;

/** The most letters that one answer to the grid brings. */
export const MOST_LETTERS = 8_000_000;

/** So short a text is sent whole. */
const FEW_SEEN = 100;

/** How far a text may run on over empty cells, and how high a row is at most, in pixels. */
const SCREEN = 8192;
const HIGHEST = 546;

/** The narrowest letter, in parts of the font's size. */
const NARROWEST = 0.15;

type Room = {
  readonly colPx: (col: number) => number;
  /** Joined cells have room for any text. */
  readonly isJoined: (row: number, col: number) => boolean;
  readonly lookOf: (style: Cell[1]) => DrawnLook;
};

const lettersIn = (rows: RowCells): number => {
  let letters = 0;
  for (const [, cells] of rows) for (const cell of cells) letters += cell[2].length;
  return letters;
};

/** The very rows where they say little enough. */
export function asSeen(rows: RowCells, room: Room): RowCells {
  if (lettersIn(rows) <= FEW_LETTERS) return rows;
  const cut = cutter();
  const seen = rows.map(([row, cells]): RowCells[number] => [
    row,
    cells.map((cell, at) => {
      if (cell[2].length <= FEW_SEEN || room.isJoined(row, cell[0])) return cell;
      const look = room.lookOf(cell[1]);
      return cut(cell, look, lettersSeen(cell, look, cells[at - 1], cells[at + 1], room));
    }),
  ]);
  return withRoom(seen, MOST_LETTERS);
}

/** By look: thousands of cells may share one of thousands of stretches. */
const smallest = new WeakMap<DrawnLook, number>();

/** The size of the smallest letters of a text, in points. */
function smallestIn(look: DrawnLook): number {
  let size = smallest.get(look);
  if (size === undefined) {
    size = (look.runs ?? []).reduce((least, run) => Math.min(least, run.font.size), look.font.size);
    smallest.set(look, size);
  }
  return size;
}

/** How many letters of a text have room where it stands: as many as can be, whatever they are. */
function lettersSeen(
  [col]: Cell,
  look: DrawnLook,
  before: Cell | undefined,
  after: Cell | undefined,
  { colPx }: Room,
): number {
  const { align } = look;
  const size = (smallestIn(look) * 4) / 3;
  const shut = (cell: Cell | undefined, at: number): boolean => at === 0 || (cell?.[0] === at && cell[2] !== '');
  const px = align.wrap || (shut(before, col - 1) && shut(after, col + 1)) ? colPx(col) : SCREEN;
  const lines = align.wrap || align.rotation !== 0 ? Math.ceil(HIGHEST / size) : 1;
  return Math.ceil(px / (size * NARROWEST) + 1) * lines;
}

/** Rows with no more letters than have room together. */
export function withRoom(rows: RowCells, most: number): RowCells {
  if (lettersIn(rows) <= most) return rows;
  const longest = longestOf(rows, most);
  const cut = cutter();
  return rows.map(([row, cells]) => [
    row,
    cells.map(cell => cut(cell, typeof cell[1] === 'object' ? cell[1] : null, longest)),
  ]);
}

/** How long a text may be for all of them, cut to it, to have room together. */
function longestOf(rows: RowCells, most: number): number {
  const ofLength = new Uint32Array(MAX_TEXT + 1);
  let longer = 0;
  for (const [, cells] of rows) {
    for (const [, , text] of cells) {
      ofLength[Math.min(text.length, MAX_TEXT)]!++;
      if (text !== '') longer++;
    }
  }
  let length = 0;
  for (let letters = longer; letters <= most && length < MAX_TEXT; letters += longer) longer -= ofLength[++length]!;
  return length;
}

/** Cuts cells' texts to the part that shows: the end of one that stands on the right, the middle of a centred one. */
function cutter(): (cell: Cell, look: DrawnLook | null, most: number) => Cell {
  const looks = new Map<DrawnLook, Map<string, DrawnLook>>();
  const cutLook = (look: DrawnLook, from: number, to: number): DrawnLook => {
    const known = looks.get(look) ?? new Map<string, DrawnLook>();
    looks.set(look, known);
    const key = `${from} ${to}`;
    const made = known.get(key) ?? { ...look, runs: runsBetween(look.runs ?? [], from, to) };
    known.set(key, made);
    return made;
  };
  return (cell, look, most) => {
    const [col, style, text, ...rest] = cell;
    if (text.length <= most) return cell;
    const side = look?.align.wrap ? 'left' : look?.align.horizontal;
    const over = text.length - most;
    const from = side === 'right' ? over : side === 'center' ? over >> 1 : 0;
    const to = from + most;
    const words = `${from > 0 ? '…' : ''}${text.slice(from, to)}${to < text.length ? '…' : ''}`;
    const hasRuns = typeof style === 'object' && style.runs !== undefined;
    return [col, hasRuns ? cutLook(style, from, to) : style, words, ...rest];
  };
}

type Runs = NonNullable<DrawnLook['runs']>;

/** The stretches of a part of a text, with the "…" where it was cut. */
function runsBetween(runs: Runs, from: number, to: number): Runs {
  const left: Runs[number][] = [];
  const length = runs.reduce((sum, run) => sum + run.text.length, 0);
  let at = 0;
  for (const run of runs) {
    const end = at + run.text.length;
    if (end > from && at < to) {
      const first = from > 0 && at <= from ? '…' : '';
      const last = to < length && end >= to ? '…' : '';
      left.push({ ...run, text: first + run.text.slice(Math.max(0, from - at), to - at) + last });
    }
    at = end;
  }
  return left;
}
