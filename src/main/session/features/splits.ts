/** The text of one column split into the columns beside it, each piece read as its column says. */

import { figureReader } from '../../../bridge/figures.ts';
import type { SplitColumn, SplitOptions } from '../../../bridge/types.ts';
import { parse } from '../../../xlsx/formula/parser.ts';
import type { TypedContent } from '../../../xlsx/numbers/types.ts';
import { categoryOf, serialOf } from '../../../xlsx/numbers/typing.ts';
import type { PasteItem } from '../../../xlsx/rail/cells/paste.ts';
import { unspelledMoney } from '../../../xlsx/rail/looks/format.ts';
import type { StyleNeed } from '../../../xlsx/rail/types/entries.ts';
import { areaText } from '../../../xlsx/read/areas.ts';
import type { Area, CellPlace } from '../../../xlsx/read/types.ts';
import { cellRef, MAX_COL } from '../../../xlsx/read/view.ts';
import { dateIn, piecesOf, separatorsOf, trailingMinus } from '../../../xlsx/tools/splittext.ts';
import { type BlockCell, blockCells, editTextOf } from '../../sheets/index.ts';
import { cellIn, positionOf } from '../addresses.ts';
import { done, railOf, refused } from '../steps.ts';
import type { Refusal, SessionAnswer, SessionState, SheetKey } from '../types.ts';
import { cellText, type Question, usedBlock } from './blocks.ts';
import { readTyped } from './sorts.ts';

/**
 * Cuts the cells of one column into pieces, either for a short preview or to put them into a grid
 * of cells. The split first turns each row into a line of pieces, or null where there is nothing
 * to do, and the longest line sets the width of the target. Filled cells in the way lead to a
 * question, answered by calling again with `replace`. Only after that is each piece read by its
 * column's kind, and the whole grid goes to the rail as one paste, so a refusal found while
 * cutting leaves no rows half done.
 */
type Answered = { readonly replace?: boolean };
type Options = SplitOptions & Answered;

type SplitAnswer = SessionAnswer<{ readonly split: string }> | Question;

const REPLACE: Question = {
  ok: false,
  ask: 'replace',
  why: 'There is something in the cells the pieces go into already. Put the pieces over it?',
};

const GENERAL: SplitColumn = { kind: 'general' };
const MOST_PREVIEWED = 10;

// ---- Cutting ------------------------------------------------------------------------------------------------------------------

function preview(
  session: SessionState,
  key: SheetKey,
  chosen: Area,
  options: SplitOptions,
): { readonly ok: true; readonly pieces: readonly (readonly string[])[] } | Refusal {
  const index = positionOf(session, key);
  const { top, left, bottom } = usedBlock(session, key, chosen);
  // With a top of 3 and a bottom of 40 this gives min(40, 12) = 12, which is ten rows; a shorter
  // block ends at its own bottom.
  const last = Math.min(bottom, top + MOST_PREVIEWED - 1);
  const cells = blockCells(session.prep, index, { top, left, bottom: last, right: left });
  const pieces = Array.from({ length: last - top + 1 }, (_, at) => {
    const text = cellText(session, index, { row: top + at, col: left }, cells.get(`${top + at}:${left}`));
    // `place` is the position before skipped pieces are dropped. With the kinds general, skip and
    // text, "a,b,c" cut at commas previews as "a" and "c".
    return piecesOf(text, options).filter((__, place) => options.columns?.[place]?.kind !== 'skip');
  });
  return { ok: true, pieces };
}

type Piece = {
  readonly text: string;
  readonly as: SplitColumn;
  /** It is a figure already, put in as it is. */
  readonly figure?: number;
};

/** Each row's pieces; null for one that has nothing to split. A figure that is not cut stays as it is. */
function linesOf(
  session: SessionState,
  index: number,
  { top, left, bottom }: Area,
  to: CellPlace,
  options: SplitOptions,
): readonly (readonly Piece[] | null)[] | Refusal {
  const inPlace = to.row === top && to.col === left;
  const [first = GENERAL] = options.columns ?? [];
  // A first column of kind text or skip means that numbers must be rewritten as words or left out,
  // so the shortcuts below that keep a figure as it is must not apply.
  const asText = first.kind === 'text' || first.kind === 'skip';
  const cells = blockCells(session.prep, index, { top, left, bottom, right: left });
  const lines: (readonly Piece[] | null)[] = [];
  for (let row = top; row <= bottom; row++) {
    const cell = cells.get(`${row}:${left}`);
    if (!cell || cell.value.kind === 'blank') {
      // Null keeps the row's place in the list: the index in `lines` has to stay equal to row
      // minus top, for the grid and for the check of taken cells.
      lines.push(null);
      continue;
    }
    const isFigure = cell.value.kind === 'n' && !asText;
    const typed = editTextOf(session.prep, index, { row, col: left });
    const digits = isFigure && cell.date === null && !typed.startsWith('=') ? String(cell.value.v) : '';
    // A plain number such as 20240131 may spell a date in the column's order. This comes before
    // the in-place shortcut, which would leave it a number, and passes on the digits for the date
    // reading later.
    if (first.kind === 'date' && isWhole(digits, options) && dateIn(digits, first.order)) {
      lines.push([{ text: digits, as: first }]);
      continue;
    }
    // A whole figure that would land on its own cell is not written at all, so a formula there
    // stays a formula.
    if (isFigure && inPlace && isWhole(typed, options)) {
      lines.push(null);
      continue;
    }
    // Checked only after the shortcuts, so a number that is left alone or read as a date is not
    // refused for its format. One kept as 1234.5 and shown as 1,234.50 is refused here.
    const odd = shownOtherwise(session, index, { row, col: left }, cell);
    if (odd) return refused(odd);
    const text = cellText(session, index, { row, col: left }, cell);
    const pieces = piecesOf(text, options);
    // An uncut figure carries its stored value instead of its text, so reading the text again
    // cannot change it. This also holds in a date column when the digits are no date.
    if (isFigure && pieces.length === 1 && !text.startsWith('=')) {
      lines.push([{ text, as: first, figure: Number(cell.value.v) }]);
      continue;
    }
    lines.push(
      pieces.flatMap((text, place) => {
        // The kind is looked up by the position in the cut, before skipping shifts later pieces to
        // the left. A row with all its pieces skipped becomes an empty line and adds no width.
        const as = options.columns?.[place] ?? GENERAL;
        return as.kind === 'skip' ? [] : { text, as };
      }),
    );
  }
  return lines;
}

const isWhole = (typed: string, options: SplitOptions): boolean =>
  typed.startsWith('=') || piecesOf(typed, options).length === 1;

/** A number is split as it is written, which has to be how it shows. */
function shownOtherwise(
  session: SessionState,
  index: number,
  place: CellPlace,
  { value, shown }: BlockCell,
): string | null {
  if (value.kind !== 'n') return null;
  const ref = cellRef(place.row, place.col);
  const typed = editTextOf(session.prep, index, place);
  // A formula is let through whatever it shows, since its edit text is the formula and not the
  // result.
  return typed === shown || typed.startsWith('=')
    ? null
    : `${ref} holds a number shown other than as it is kept (${shown}). Splitting that is not built yet.`;
}

// ---- Reading the pieces ---------------------------------------------------------------------------------------------------------

const NO_FORMAT = 0;
/**
 * These are number format ids built into the workbook format: 49 is Text, 14 a short date and 22 a
 * date with a time.
 */
const TEXT_FORMAT = 49;
const SHORT_DATE = 14;
const SHORT_MOMENT = 22;

const words = (v: string): PasteItem => ({ value: { kind: 's', v } });

/**
 * A lone "=" is no formula, and what follows the sign has to parse; a piece that fails is later
 * kept as words.
 */
const isFormula = (text: string): boolean => text.length > 1 && parse(text.slice(1)).ok;

const TIME_LAST = /^\s*(\S.*?)\s+(\d{1,2}:\d{2}(?::\d{2})?(?:\s*[ap]m?)?)\s*$/i;
const TIME_FIRST = /^\s*(\d{1,2}:\d{2}(?::\d{2})?(?:\s*[ap]m?)?)\s+(\S.*?)\s*$/i;

/** "10:30 1/2/2020" as typing takes it: the date, then the time. */
function dateBeforeTime(session: SessionState, text: string): string | null {
  const found = TIME_FIRST.exec(text);
  if (!found) return null;
  const [, time = '', date = ''] = found;
  const day = readTyped(session, date);
  // Ids 14 to 17 are the built-in dates without a time. In "10:30 5" the 5 reads as a number but
  // not as a day, so the two parts are not swapped.
  const isDay =
    day.why === undefined && day.kind === 'n' && day.numFmtId !== null && day.numFmtId >= 14 && day.numFmtId <= 17;
  const both = `${date} ${time}`;
  const read = isDay ? readTyped(session, both) : null;
  return read && read.why === undefined && read.kind === 'n' ? both : null;
}

/** The serial of a date written in an order of its own, with a time on either side of it or none; null for another text. */
function momentIn(
  session: SessionState,
  text: string,
  order: string,
): { readonly v: number; readonly timed: boolean } | null {
  const [, after, late] = TIME_FIRST.exec(text) ?? [];
  const [, early = text, before] = TIME_LAST.exec(text) ?? [];
  // For "10:30 1/2/2020" the first pattern gives both parts; for "1/2/2020 10:30" the second does.
  // When neither matches, `early` defaults to the whole text and the time stays undefined.
  const [date, time] = [late ?? early, after ?? before];
  const day = dateIn(date, order);
  const v = day && serialOf(day.y, day.m, day.d, session.book.date1904);
  if (v === null || time === undefined) return v === null ? null : { v, timed: false };
  const read = readTyped(session, time);
  // The time has to be less than a day, and is added as a fraction: 10:30 is 0.4375, so day 45000
  // becomes 45000.4375. An unreadable time rejects the whole moment, and the piece is then read as
  // a general one.
  return read.why === undefined && read.kind === 'n' && read.v < 1 ? { v: v + read.v, timed: true } : null;
}

/** How the pieces are read that no column says more of. */
type Reading = {
  /** Figures in the signs that were chosen for them. */
  readonly figure: (text: string) => string | null;
  readonly trailingMinus: boolean;
};

const readingOf = ({ decimal, thousands, trailingMinus: minus }: SplitOptions): Reading => ({
  figure: figureReader({ decimal: decimal || '.', thousands: thousands || ',' }),
  trailingMinus: minus !== false,
});

function generalItem(session: SessionState, text: string, reading: Reading): PasteItem {
  if (text.startsWith("'")) return words(text);
  if (text.startsWith('=') && !isFormula(text)) return words(text);
  // For "12,5-" with a decimal comma, the part before the minus is "12,5". The figure reader
  // rewrites it and the minus is put back before the conversion; if that gives null, the ordinary
  // reading below still gets its turn.
  const before = reading.trailingMinus ? /^(.*\d)- *$/s.exec(text)?.[1] : undefined;
  const minus = before === undefined ? null : trailingMinus(`${reading.figure(before) ?? before}-`);
  if (minus !== null) return { value: { kind: 'n', v: minus } };
  const dated = dateBeforeTime(session, text);
  return { input: dated ?? reading.figure(text) ?? text, lenient: true };
}

/** What a piece is read as, where that is more than words; null for words, and for a formula. */
function readAs(session: SessionState, { value, input = '' }: PasteItem): TypedContent | null {
  if (value?.kind === 'n') return { ...value, numFmtId: null, quotePrefix: null };
  const read = input.startsWith('=') ? null : readTyped(session, input);
  return read && read.why === undefined && (read.kind === 'n' || read.kind === 'b') ? read : null;
}

/** What a cell of the format Text would keep as words: the format goes where they are a figure. */
function outOfText(session: SessionState, item: PasteItem, need: StyleNeed): PasteItem {
  const read = readAs(session, item);
  if (read === null) return item;
  const { numFmtId, quotePrefix: _, ...value } = read;
  // The format that typing found is kept, as for a date. Where there is none, or it is money that
  // `unspelledMoney` reports, the cell gets the general format, since staying Text would keep the
  // figure as words.
  const isSpelt = numFmtId !== null && !unspelledMoney(railOf(session).state, numFmtId);
  return { value, need: { ...need, numFmtId: isSpelt ? numFmtId : NO_FORMAT } };
}

function itemOf(
  session: SessionState,
  key: SheetKey,
  place: CellPlace,
  { text, as, figure }: Piece,
  reading: Reading,
): PasteItem {
  if (figure !== undefined) return { value: { kind: 'n', v: figure } };
  // Comes before the text branch, so an empty piece is a blank value in a text column too, not an
  // empty string.
  if (text === '') return { value: { kind: 'blank', v: null } };
  const rail = railOf(session);
  const need = rail.needOf(key, place.row, place.col);
  if (as.kind === 'text') return { ...words(text), need: { ...need, numFmtId: TEXT_FORMAT } };
  const format = categoryOf(rail.numberFormatAt(key, place.row, place.col).code);
  const moment = as.kind === 'date' ? momentIn(session, text, as.order) : null;
  if (moment === null) {
    const item = generalItem(session, text, reading);
    return format === 'text' ? outOfText(session, item, need) : item;
  }
  const { v, timed } = moment;
  const numFmtId = timed ? SHORT_MOMENT : SHORT_DATE;
  // A cell already formatted as a date keeps its own format, even for a moment with a time; other
  // cells get the short date or the date with time.
  return { value: { kind: 'n', v }, ...(format === 'date' ? {} : { need: { ...need, numFmtId } }) };
}

// ---- Splitting --------------------------------------------------------------------------------------------------------------------

function splitText(session: SessionState, key: SheetKey, chosen: Area, options: Options): SplitAnswer | Refusal {
  const locked = railOf(session).lockStops(key, 'split', null);
  if (locked) return refused(locked);
  if (chosen.left !== chosen.right) return refused('Choose one column of cells to split.');
  const area = usedBlock(session, key, chosen);
  const to = options.destination ? cellIn(options.destination) : { row: area.top, col: area.left };
  if (to === null) return refused('That is not a cell to put the pieces in.');
  const height = area.bottom - area.top + 1;
  // The width is asked about as 1 because it is not known until the rows are cut; the last column
  // is checked separately once it is.
  const many = railOf(session).pasteProblem(key, to.row, to.col, height, 1, 'splits');
  if (many) return refused(many);
  const index = positionOf(session, key);
  const lines = linesOf(session, index, area, to, options);
  // Only a refusal has an `ok` property; the lines are a plain array.
  if ('ok' in lines) return lines;
  const width = lines.reduce((most, line) => Math.max(most, line?.length ?? 0), 0);
  if (width === 0) return refused('There is no text here to split.');
  if (to.col + width - 1 > MAX_COL) return refused('The pieces would go past the last column of the sheet.');
  const target = { top: to.row, left: to.col, bottom: to.row + height - 1, right: to.col + width - 1 };
  if (options.replace !== true && isTaken(session, index, target, area, lines)) return REPLACE;

  const reading = readingOf(options);
  // The grid is a full rectangle: a row with fewer pieces than the widest one, or with none, is
  // filled up with null.
  const grid = lines.map((line, down) =>
    Array.from({ length: width }, (_, across) => {
      const piece = line?.[across];
      const place = { row: to.row + down, col: to.col + across };
      return piece ? itemOf(session, key, place, piece, reading) : null;
    }),
  );
  // Texts that are figures need no separator to become some.
  const isCut = options.by === 'widths' || separatorsOf(options).size > 0;
  // Without a cut, each line has at most one piece, so looking at the first item of each row is
  // enough. The split goes on only if some item sets a format or reads as a number or boolean.
  if (!isCut && !grid.some(([item]) => item && (item.need || readAs(session, item)))) {
    return refused('Choose what the text is split at.');
  }
  const answer = railOf(session).paste(key, to.row, to.col, grid, {
    how: 'split',
    today: session.today,
    extra: { from: area },
  });
  return answer.ok ? done(session, { split: areaText(target) }) : refused(answer.why);
}

/** Whether pieces would go over something besides the column they come from. */
function isTaken(
  session: SessionState,
  index: number,
  target: Area,
  from: Area,
  lines: readonly (readonly Piece[] | null)[],
): boolean {
  for (const [key, { value }] of blockCells(session.prep, index, target)) {
    const [row, col] = key.split(':').map(Number) as [number, number];
    const split = col === from.left && row >= from.top && row <= from.bottom;
    // Only cells that a piece really reaches count as taken. With a target from column 3 and two
    // pieces in the row, columns 3 and 4 count, while a filled column 5 does not, even if another
    // row is wider.
    const reached = col - target.left < (lines[row - target.top]?.length ?? 0);
    if (value.kind !== 'blank' && !split && reached) return true;
  }
  return false;
}

export const splitMembers = { splitPreview: preview, splitText };
