/**
 * What stands over the records of a list: a title, one row of headings or several. Nothing in a file says which rows these
 * are, so they are told by what they hold, by how they look, and by what the totals under the list leave out.
 */
import { meets } from '../../../xlsx/read/areas.ts';
import type { Area } from '../../../xlsx/read/types.ts';
import { totalledFrom } from '../../../xlsx/tools/totalrows.ts';
import { type BlockCell, blockCells, formulasOf, siftsOf } from '../../sheets/index.ts';
import type { SessionState } from '../types.ts';

type Cell = BlockCell | undefined;

/** What stands over a list's records may take so many lines. */
const MOST_TITLES = 4;

// ---- Cells --------------------------------------------------------------------------------------------------------------------

export const kindOf = (cell: Cell): string =>
  !cell || cell.value.kind === 'blank' || cell.value.v === '' ? 'blank' : cell.date ? 'date' : cell.value.kind;

const areWords = (cells: readonly Cell[]): boolean => cells.every(cell => ['s', 'blank'].includes(kindOf(cell)));

/** A font colour that says black is one that says nothing. */
export const lookOf = (cell: Cell): string => cell?.look.replaceAll('"#000000"', 'null') ?? '';

/** A block's rows, each with a place for every column. */
export function linesOf({ prep }: SessionState, index: number, area: Area): readonly (readonly Cell[])[] {
  const cells = blockCells(prep, index, area);
  const { top, left } = area;
  const columns = Array.from({ length: area.right - left + 1 }, (_, at) => left + at);
  return Array.from({ length: area.bottom - top + 1 }, (_, at) => columns.map(col => cells.get(`${top + at}:${col}`)));
}

/** The rows of a block in which nothing but one text stands. */
export function remarksIn({ prep }: SessionState, index: number, block: Area): ReadonlySet<number> {
  const remarks = new Set<number>();
  if (block.left === block.right) return remarks;
  const filled = new Set<number>();
  for (const [place, cell] of blockCells(prep, index, block)) {
    const kind = kindOf(cell);
    if (kind === 'blank') continue;
    const row = Number.parseInt(place, 10);
    if (filled.has(row) || kind !== 's') remarks.delete(row);
    else remarks.add(row);
    filled.add(row);
  }
  return remarks;
}

// ---- Whether the first row is one -----------------------------------------------------------------------------------------------

/** Whether sift buttons stand on a block's first row. */
export const hasButtons = ({ prep }: SessionState, index: number, area: Area): boolean =>
  siftsOf(prep, index).some(sift => sift.area.top === area.top && meets({ ...sift.area, bottom: area.top }, area));

function allCapitals(cells: readonly Cell[]): boolean {
  const texts = cells.flatMap(cell => (kindOf(cell) === 's' ? String(cell?.value.v) : []));
  return texts.length > 0 && texts.every(text => text === text.toUpperCase() && text !== text.toLowerCase());
}

const FIRST_YEAR = 1900;
const LAST_YEAR = 2100;

/** Whether the numbers of a row are years that follow each other, or count on from column to column as days do. */
function areCounted(cells: readonly Cell[]): boolean {
  const numbers = cells.flatMap(cell => (kindOf(cell) === 'n' ? Number(cell?.value.v) : []));
  const steps = numbers.slice(1).map((number, at) => number - numbers[at]!);
  const areYears =
    numbers.every(number => number >= FIRST_YEAR && number <= LAST_YEAR) && steps.every(by => Math.abs(by) === 1);
  return steps.length > 0 && (areYears || (steps.length > 1 && steps.every(by => by === 1)));
}

/** The columns without words in the rows from one on, and with so many figures at least. */
function figuresFrom(lines: readonly (readonly Cell[])[], from: number, least: number): readonly number[] {
  return (lines[0] ?? []).flatMap((_, at) => {
    const kinds = lines.slice(from).map(line => kindOf(line[at]));
    const figures = kinds.filter(kind => kind !== 'blank' && kind !== 'e');
    return figures.length >= least && !figures.includes('s') ? at : [];
  });
}

/** So many records tell what a column holds. */
const RECORDS_READ = 4;

/**
 * Whether a block's first row is headings. Excel goes by what they are and how they look; dates and years over amounts, words
 * over a column of figures whose first record has none, and a first row that the total under the list leaves out, tell it too.
 */
export function guessHeadings(session: SessionState, index: number, area: Area): boolean {
  const { top, bottom } = area;
  if (top === bottom) return false;
  const lines = linesOf(session, index, { ...area, bottom: Math.min(bottom, top + 1 + RECORDS_READ) });
  const [first, second] = [lines[0]!, lines[1]!];
  const hasWords = first.some(cell => kindOf(cell) === 's');
  const differs = first.some((cell, at) => {
    const below = second[at];
    const [kind, under] = [kindOf(cell), kindOf(below)];
    // A figure over nothing at all is a gap in the figures, and so is nothing over a figure where no words stand beside it.
    if ((!below && kind === 'n') || (!cell && under === 'n' && !hasWords)) return false;
    return (kind !== 'blank' && under !== 'blank' && kind !== under) || lookOf(cell) !== lookOf(below);
  });
  if (differs || [allCapitals, areCounted].some(tells => tells(first) && !tells(second))) return true;
  const isWide = first.length > 1;
  if (isWide && areWords(first) && figuresFrom(lines, 2, 2).some(at => kindOf(first[at]) === 's')) return true;
  return dataFrom(session, index, area) === top + 1;
}

/** The words over a block's columns; null where one has none. */
export function headsOf(session: SessionState, index: number, area: Area): readonly string[] | null {
  const [cells = []] = linesOf(session, index, { ...area, bottom: area.top });
  return cells.every(cell => kindOf(cell) === 's') ? cells.map(cell => cell!.shown) : null;
}

/** Whether a row that stands under others of its list can be no line of headings for what it holds. */
export function isRecord(session: SessionState, index: number, area: Area): boolean {
  const [cells = []] = linesOf(session, index, { ...area, bottom: area.top });
  return !areWords(cells) && !areCounted(cells);
}

/**
 * Whether a list's first row has an amount among its cells, so that a tool which adds up would leave it out as headings.
 * Years, and days that count on from column to column, are headings.
 */
export function hasAmount(session: SessionState, index: number, area: Area): boolean {
  const [cells = []] = linesOf(session, index, { ...area, bottom: area.top });
  const isYear = (value: number): boolean => Number.isInteger(value) && value >= FIRST_YEAR && value <= LAST_YEAR;
  const isAmount = (cell: Cell): boolean => kindOf(cell) === 'n' && !isYear(Number(cell?.value.v));
  return cells.some(isAmount) && !areCounted(cells);
}

// ---- Titles and further rows ------------------------------------------------------------------------------------------------------

/** The first row that the totals under a list count, where they tell. One empty row may part them from it. */
export const dataFrom = ({ prep }: SessionState, index: number, list: Area): number | null =>
  totalledFrom(
    formulasOf(prep, index, { ...list, top: list.bottom + 1, bottom: list.bottom + 2 }),
    list,
    prep.book.sheets[index]?.name ?? '',
  );

/** Whether a block is lines of text such as stand over a list, an empty row away from it. */
export const isTitle = (session: SessionState, index: number, area: Area): boolean =>
  area.left === area.right &&
  area.bottom - area.top < MOST_TITLES &&
  linesOf(session, index, area).every(([cell]) => kindOf(cell) === 's');

/** The first row of a block under the title that touches its headings: lines of one text, or one joined across the columns. */
export function underTitle(session: SessionState, index: number, area: Area): number {
  const { top, bottom, left, right } = area;
  if (left === right) return top;
  const first = { ...area, bottom: Math.min(bottom, top + MOST_TITLES) };
  const remarks = remarksIn(session, index, first);
  const joins = session.prep.reader.sheet(index)?.merges ?? [];
  let row = top;
  while (row < first.bottom && remarks.has(row)) row++;
  if (row === top || row + 1 >= bottom) return top;
  const isJoined = joins.some(one => one.top === row - 1 && one.right > one.left && meets(one, area));
  const [heads = []] = linesOf(session, index, { ...area, top: row, bottom: row });
  const areHeads = heads.every(cell => ['s', 'blank', 'date'].includes(kindOf(cell))) || areCounted(heads);
  return isJoined || (areHeads && guessHeadings(session, index, { ...area, top: row })) ? row : top;
}

/**
 * How many rows of words are headings, where that is plain to see: they look alike, and unlike the records in every column;
 * or they stand over two columns of figures. A first record may say in words that it has no figure, and one column tells nothing.
 */
function headingLines(session: SessionState, index: number, area: Area): number {
  const last = Math.min(area.bottom, area.top + MOST_TITLES + RECORDS_READ - 1);
  const lines = linesOf(session, index, { ...area, bottom: last });
  const ends = lines.findIndex(line => !areWords(line));
  const worded = Math.min(MOST_TITLES, ends < 0 ? lines.length - 1 : ends);
  const compared = (one: number, other: number, alike: boolean): boolean => {
    const both = lines[one]!.flatMap((cell, at) => {
      const under = lines[other]![at];
      return kindOf(cell) === 'blank' || kindOf(under) === 'blank' ? [] : lookOf(cell) === lookOf(under);
    });
    return both.length > 1 && both.every(same => same === alike);
  };
  let dressed = 1;
  while (dressed < worded && compared(0, dressed, true)) dressed++;
  if (dressed > 1 && dressed < lines.length && compared(dressed - 1, dressed, false)) return dressed;
  const figures = ends < 0 ? [] : figuresFrom(lines, ends, 1);
  let named = 1;
  while (named < worded && figures.filter(at => kindOf(lines[named]![at]) === 's').length > 1) named++;
  return named;
}

/** A list from the last line of its headings on. A record that the total under it forgets is none of these. */
export function lessTitles(session: SessionState, index: number, area: Area): Area {
  if (hasButtons(session, index, area)) return area;
  const list = { ...area, top: underTitle(session, index, area) };
  const heads = { ...list, bottom: (dataFrom(session, index, list) ?? list.top) - 1 };
  const isHigh = heads.bottom > list.top && heads.bottom - list.top < MOST_TITLES;
  if (isHigh && linesOf(session, index, heads).every(areWords)) return { ...list, top: heads.bottom };
  return { ...list, top: list.top + headingLines(session, index, list) - 1 };
}
