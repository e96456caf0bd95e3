/**
 * What every tool of the Books, Money and Numbers rows works with: the block it was asked about, what its cells hold, how
 * formulas name them, and the cells it writes. A tool writes into empty cells only.
 */
import { figureTyped } from '../../../../bridge/figures.ts';
import type { ToolFigures } from '../../../../bridge/types.ts';
import { saysNothing } from '../../../../xlsx/rail/cells/led.ts';
import type { PasteItem } from '../../../../xlsx/rail/cells/paste.ts';
import type { StyleNeed } from '../../../../xlsx/rail/types/entries.ts';
import { areaText } from '../../../../xlsx/read/areas.ts';
import type { Area, CellPlace } from '../../../../xlsx/read/types.ts';
import { colName, MAX_COL, MAX_ROW } from '../../../../xlsx/read/view.ts';
import { keyOfNeed } from '../../../../xlsx/write/styles.ts';
import type { BlockValue, BlockValues } from '../../../sheets/blockvalues.ts';
import { blockCells, editTextOf } from '../../../sheets/index.ts';
import { railOf, refused } from '../../steps.ts';
import type { Refusal, SessionState, SheetKey } from '../../types.ts';
import { readTyped } from '../sorts.ts';

export type Job = {
  readonly session: SessionState;
  readonly index: number;
  readonly key: SheetKey;
  /** The block, its headings included. */
  readonly area: Area;
  /** The row under the headings, or the first where there are none. */
  readonly first: number;
  readonly headings: boolean;
  /** The column of the one cell that was chosen in the block; null where several were. */
  readonly chosen: number | null;
  readonly cells: BlockValues;
  readonly given: ToolFigures;
};

/** What a tool writes, and what the list of changes says of it. */
export type Written = { readonly ok: true; readonly draft: Draft; readonly words: string };
export type Tool = (job: Job) => Written | Refusal;

// ---- What the cells hold --------------------------------------------------------------------------------------------------

export const cellIn = ({ cells }: Job, row: number, col: number): BlockValue | undefined => cells.at(row, col);

export type BlockTest = (cell: BlockValue | undefined) => boolean;

/** A number that shows as a date is a label, as words are: nobody wants 46,356 added to a day's takings. */
export const isAmount = (cell: BlockValue | undefined): boolean => cell?.value.kind === 'n' && !cell.isDay;
/** What a total of figures counts, or shows: one that leaves an error out would be wrong without a word. */
export const counts = (cell: BlockValue | undefined): boolean => isAmount(cell) || cell?.value.kind === 'e';
export const isDate = (cell: BlockValue | undefined): boolean => cell?.isDay === true;
export const isWords = (cell: BlockValue | undefined): boolean => cell?.value.kind === 's' && cell.value.v !== '';
/** Something that can be looked for. */
export const isEntry = (cell: BlockValue | undefined): boolean => cell?.value.kind === 'n' || isWords(cell);

export const dataRows = ({ area: { bottom }, first }: Job): readonly number[] =>
  Array.from({ length: bottom - first + 1 }, (_, at) => first + at);

export const rowsWith = (job: Job, col: number, test: BlockTest): readonly number[] =>
  dataRows(job).filter(row => test(cellIn(job, row, col)));

export const columnsOf = ({ area: { left, right } }: Job): readonly number[] =>
  Array.from({ length: right - left + 1 }, (_, at) => left + at);

/** The cell whose look a column's total takes: that of its last amount, where the last row holds none. */
export const likeLast = (job: Job, col: number): CellPlace => ({
  row: rowsWith(job, col, isAmount).at(-1) ?? job.area.bottom,
  col,
});

/** What the heading of a column calls it; null where it has none in words. */
export function headingOf(job: Job, col: number): string | null {
  const heading = job.headings ? cellIn(job, job.area.top, col) : undefined;
  return isWords(heading) ? String(heading!.value.v) : null;
}

/** The block's data, from one of its columns to another. */
export const dataIn = ({ area, first }: Job, left = area.left, right = area.right): Area => ({
  top: first,
  left,
  bottom: area.bottom,
  right,
});

export const isOneColumn = ({ area }: Job): boolean => area.left === area.right;

// ---- Figures that a person gave -------------------------------------------------------------------------------------------

/** Figures that are asked for in per cent, where the sign changes nothing. */
const IN_PERCENT: ReadonlySet<keyof ToolFigures> = new Set(['rate', 'worst', 'best']);

/** A figure asked for; not a number where none was given, which no test lets through. */
export function figureIn({ given }: Job, name: keyof ToolFigures): number {
  const value = given[name];
  if (typeof value === 'number') return value;
  return value?.trim().endsWith('%') && !IN_PERCENT.has(name) ? Number.NaN : figureTyped(value ?? '');
}

export const textIn = ({ given }: Job, name: keyof ToolFigures): string => String(given[name] ?? '').trim();

/** As short as it can be written. */
export const written = (figure: number): string => String(figure).replace('e', 'E');

/** A percentage as a plain number. The point is moved in the text: 8.2 divided by 100 would be 0.08199999999999999. */
export const hundredth = (percent: number): string => {
  const [digits, power = '0'] = String(percent).split('e');
  return written(Number(`${digits}e${Number(power) - 2}`));
};

// ---- How formulas name cells ----------------------------------------------------------------------------------------------

export const fixed = (row: number, col: number): string => `$${colName(col)}$${row}`;

/** The pieces of a row or a column that hold no dates, for functions that would count those as numbers. */
export function withoutDates(job: Job, { top, left, bottom, right }: Area): readonly Area[] {
  const pieces: Area[] = [];
  let from: CellPlace | null = null;
  let last: CellPlace | null = null;
  const end = (): void => {
    if (from && last) pieces.push({ top: from.row, left: from.col, bottom: last.row, right: last.col });
    from = null;
  };
  for (let row = top; row <= bottom; row++) {
    for (let col = left; col <= right; col++) {
      if (isDate(cellIn(job, row, col))) end();
      else {
        from ??= { row, col };
        last = { row, col };
      }
    }
  }
  end();
  return pieces;
}

/** "=SUM(B2:B9)", around the dates among them. */
export const totalOf = (job: Job, area: Area, called = 'SUM'): string =>
  `=${called}(${withoutDates(job, area).map(areaText).join()})`;

/**
 * A cell as COUNTIF, SUMIF and VLOOKUP look for what it holds: they take some signs in words for a pattern or a comparison.
 */
export function soughtIn(job: Job, row: number, col: number, cell: string, compares = true): string {
  const value = cellIn(job, row, col)?.value;
  const text = value?.kind === 's' ? value.v : '';
  const plain = [...'~*?'].reduce(
    (made, sign) => (text.includes(sign) ? `SUBSTITUTE(${made},"${sign}","~${sign}")` : made),
    cell,
  );
  return compares && /^[<>=]/.test(text) ? `"="&${plain}` : plain;
}

/** The number as which COUNTIF and SUMIF read an entry; null for words that are none. */
function numberRead({ session }: Job, { value }: BlockValue): number | null {
  if (value.kind === 'n') return value.v;
  const text = value.kind === 's' ? value.v : '';
  const read = /\d/.test(text) ? readTyped(session, text.toLowerCase()) : null;
  return read && !('why' in read) && read.kind === 'n' ? read.v : null;
}

/** Whether a cell's words read as a number: "0012", which COUNTIF takes for "12". */
export function isNumberInWords(job: Job, row: number, col: number): boolean {
  const cell = cellIn(job, row, col);
  return cell?.value.kind === 's' && numberRead(job, cell) !== null;
}

/**
 * The rows of a column whose entry COUNTIF and SUMIF take for another one of it, since both read as the same number: "007"
 * and "7", or two card numbers that differ after their 15th figure.
 */
export function takenForOthers(job: Job, col: number): ReadonlySet<number> {
  const found = new Map<number, { readonly text: string; readonly rows: number[]; isMixed: boolean }>();
  for (const row of rowsWith(job, col, isEntry)) {
    const cell = cellIn(job, row, col)!;
    const read = numberRead(job, cell);
    if (read === null) continue;
    const text = String(cell.value.v).toLowerCase();
    const alike = found.get(read) ?? { text, rows: [], isMixed: false };
    alike.rows.push(row);
    alike.isMixed ||= alike.text !== text;
    found.set(read, alike);
  }
  return new Set([...found.values()].flatMap(({ rows, isMixed }) => (isMixed ? rows : [])));
}

// ---- Room for what is written ---------------------------------------------------------------------------------------------

export const liesOnSheet = ({ bottom, right }: Area): boolean => bottom <= MAX_ROW && right <= MAX_COL;

function isEmpty({ session: { prep }, index }: Job, area: Area): boolean {
  for (const [at, { value }] of blockCells(prep, index, area)) {
    if (value.kind !== 'blank' && value.v !== '') return false;
    const [row, col] = at.split(':').map(Number) as [number, number];
    // A formula may show nothing.
    if (editTextOf(prep, index, { row, col }).startsWith('=')) return false;
  }
  return true;
}

/**
 * Refuses where a block holds something; `where` stands in the sentence, and `room` where there has to be some, or null for a
 * table of its own.
 */
export function taken(
  job: Job,
  area: Area,
  where: string,
  room: 'beside' | 'under and beside' | null = 'beside',
): Refusal | null {
  if (isEmpty(job, area)) return null;
  const elsewhere = room === null ? 'another cell' : `cells with room ${room} them`;
  return refused(
    `There is something in ${where} and nothing is written over what a cell holds. Empty ${areaText(area)} first, or choose ${elsewhere}.`,
  );
}

/** Why a table cannot stand beside the block. */
export function besideProblem(job: Job, table: Area, where: string): Refusal | null {
  if (!liesOnSheet(table)) return refused('There is no room beside these to write in.');
  return taken(job, table, where);
}

// ---- What is written ------------------------------------------------------------------------------------------------------

/** "[h]:mm:ss", which goes on after 24 hours. */
const ELAPSED = 46;

/** The cells of a block as a tool fills them; a cell it says nothing of stays as it is. */
export class Draft {
  readonly area: Area;
  readonly rows: readonly (PasteItem | null)[][];
  readonly #job: Job;
  /** Cells that look alike are handed the very same record. */
  readonly #looks = new Map<string, StyleNeed>();
  readonly #known = new Map<string, StyleNeed>();

  constructor(job: Job, area: Area) {
    this.#job = job;
    this.area = area;
    const width = area.right - area.left + 1;
    this.rows = Array.from({ length: area.bottom - area.top + 1 }, () => new Array<PasteItem | null>(width).fill(null));
  }

  /** Text as it would be typed; `like` is the cell whose look it takes, and `numFmtId` a format in place of that one's. */
  put(row: number, col: number, input: string, like?: CellPlace, numFmtId?: number): void {
    const need = like && this.#needOf(like, input.startsWith('=SUM') && this.#isClock(like) ? ELAPSED : numFmtId);
    // With a look given, a formula that names no other sheet has nothing that typing would have to see to.
    const isRead = need !== undefined && input.startsWith('=') && !input.includes('!');
    this.rows[row - this.area.top]![col - this.area.left] = {
      ...(isRead ? { value: { kind: 'f', text: input.slice(1) } } : { input }),
      ...(need ? { need } : {}),
    };
  }

  /** Whether a cell shows its time as a clock does, on which 28 hours are 4. */
  #isClock({ row, col }: CellPlace): boolean {
    const { code } = railOf(this.#job.session).numberFormatAt(this.#job.key, row, col);
    return /^[^[dy]*h/i.test(code.replace(/"[^"]*"|\\.|\[(?!h+\])[^\]]*\]/gi, ''));
  }

  #needOf({ row, col }: CellPlace, numFmtId: number | undefined): StyleNeed {
    const at = `${row}:${col}:${numFmtId ?? ''}`;
    const known = this.#known.get(at);
    if (known) return known;
    const own = railOf(this.#job.session).needOf(this.#job.key, row, col);
    const need = numFmtId === undefined ? own : { ...own, numFmtId };
    const key = saysNothing(need) ? String(need.base) : keyOfNeed(need);
    const look = this.#looks.get(key) ?? need;
    this.#looks.set(key, look);
    this.#known.set(at, look);
    return look;
  }
}
