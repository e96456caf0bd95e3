/** Plain formulas with their references elsewhere: by the hundred thousand they are written so in a fraction of the time. */
import { type Corner, PlainReader } from '../formula/plain.ts';
import { colName } from '../read/sheet.ts';
import type { Area } from '../read/types.ts';
import { MAX_COL, MAX_ROW } from '../read/view.ts';
import type { FormulaRewrite } from './types.ts';

const plain = new PlainReader();

/**
 * A plain formula with each reference where `placed` says that it is now, null being one that is gone. Null for any other
 * formula, and for one of which more has to be known.
 */
export function plainRewritten(
  text: string,
  placed: (reference: PlainReader) => Area | 'stays' | null,
): FormulaRewrite | null {
  let now = '';
  let copied = 0;
  let lost = false;
  plain.begin(text);
  while (plain.next()) {
    const { from, to, start, end, block } = plain;
    const place = placed(plain);
    if (place === 'stays' || (place !== null && isThere(place, from, to))) continue;
    // All rows or all columns stay all of them.
    if (to.row - from.row === MAX_ROW - 1 || to.col - from.col === MAX_COL - 1) return null;
    now += text.slice(copied, start);
    if (place === null) now += '#REF!';
    else {
      now += cornerText(place.left, place.top, from);
      if (block) now += `:${cornerText(place.right, place.bottom, to)}`;
    }
    lost ||= place === null;
    copied = end;
  }
  if (plain.odd) return null;
  if (copied === 0) return { text, changed: false, bad: false, lost: false };
  return { text: now + text.slice(copied), changed: true, bad: false, lost };
}

const isThere = ({ top, left, bottom, right }: Area, from: Corner, to: Corner): boolean =>
  top === from.row && left === from.col && bottom === to.row && right === to.col;

const cornerText = (col: number, row: number, { colFixed, rowFixed }: Corner): string =>
  `${colFixed ? '$' : ''}${colName(col)}${rowFixed ? '$' : ''}${row}`;

/** Edges may stand out of order after a move, so each is looked at by itself. */
export function onTheSheet(area: Area): boolean {
  const { top, left, bottom, right } = area;
  return (
    Math.min(top, bottom, left, right) >= 1 && Math.max(top, bottom) <= MAX_ROW && Math.max(left, right) <= MAX_COL
  );
}

/**
 * A plain formula as a cell so many rows and columns away reads it; null for any other, and where a reference would leave the
 * sheet or begin at what was its last corner.
 */
export function plainTranslated(text: string, dr: number, dc: number): FormulaRewrite | null {
  let off = false;
  const now = plainRewritten(text, ({ from, to }) => {
    const area = {
      top: from.row + (from.rowFixed ? 0 : dr),
      left: from.col + (from.colFixed ? 0 : dc),
      bottom: to.row + (to.rowFixed ? 0 : dr),
      right: to.col + (to.colFixed ? 0 : dc),
    };
    off ||= !onTheSheet(area) || area.top > area.bottom || area.left > area.right;
    return area;
  });
  return off ? null : now;
}

/**
 * A plain formula as the cells of a column read it: its text in pieces, and after each but the last how many rows below the
 * cell the one lies that is named there.
 */
export type ColumnFormula = {
  readonly pieces: readonly string[];
  readonly rows: readonly number[];
  /** The cells of other rows read it in other words: it would leave the sheet, or begin at what was its last corner. */
  readonly first: number;
  readonly last: number;
};

/** Null for a formula that is not plain. */
export function columnFormula(text: string, row: number): ColumnFormula | null {
  const pieces: string[] = [];
  const rows: number[] = [];
  let copied = 0;
  let [first, last] = [1, MAX_ROW];
  const open = (corner: Corner): void => {
    if (corner.rowFixed) return;
    const below = corner.row - row;
    pieces.push(text.slice(copied, corner.end - String(corner.row).length));
    rows.push(below);
    [first, last] = [Math.max(first, 1 - below), Math.min(last, MAX_ROW - below)];
    copied = corner.end;
  };
  plain.begin(text);
  while (plain.next()) {
    const { from, to, block } = plain;
    open(from);
    if (!block) continue;
    open(to);
    if (from.rowFixed && !to.rowFixed) first = Math.max(first, from.row - to.row + row);
    if (to.rowFixed && !from.rowFixed) last = Math.min(last, to.row - from.row + row);
  }
  return plain.odd ? null : { pieces: [...pieces, text.slice(copied)], rows, first, last };
}
