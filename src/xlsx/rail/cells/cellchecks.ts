/**
 * The checks of typing for the many cells of one change. What one cell is asked, each is asked; only which formulas they
 * reach is asked of all at once, because those are mostly the same.
 */
import { isTooMuch } from '../../calc/state.ts';
import type { SheetCell } from '../../calc/types.ts';
import { areaAt } from '../../formula/areaindex.ts';
import type { Area } from '../../read/types.ts';
import { cellRef, covers, meets, oneCell } from '../areas.ts';
import { type CellQuestion, cellProblem, leftForReach, reachedProblem } from '../checks.ts';
import { contentAt } from '../contents.ts';
import { readsIndex } from '../frame.ts';
import { sheetInfo } from '../identity.ts';
import { figuresProblem, looksAreRead, pivotProblem } from '../looks/formatchecks.ts';
import { objectsNow } from '../objects.ts';
import type { Refusal, SheetKey } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import { type EntryOptions, type MadeEntry, typedEntry } from './typing.ts';

type CellWanted = Pick<EntryOptions, 'lenient' | 'copied' | 'typed' | 'today'> & {
  /** Text, read as typing reads it. */
  readonly input?: string | undefined;
};

export class CellChecks {
  readonly #rail: RailState;
  readonly #sheet: SheetKey;
  readonly #asked: CellQuestion;
  /** Something reads cells of the block, so each cell's formulas must be able to follow. */
  readonly #read: boolean;
  readonly #reaching: SheetCell[] = [];
  /** Joined cells that the block holds whole: they take a look like any others. */
  readonly #joined: readonly Area[];
  /** The heading rows of tables that the block meets. */
  readonly #headings: readonly Area[];
  /** What a cell is asked that is given another look, and one of those joined. */
  readonly #askedOfLook: CellQuestion;
  readonly #askedOfJoined: CellQuestion;

  /** For the cells of one block of a sheet of cells. */
  constructor(rail: RailState, sheet: SheetKey, area: Area, asked: CellQuestion = {}) {
    this.#rail = rail;
    this.#sheet = sheet;
    const part = sheetInfo(rail, sheet)?.part ?? null;
    const joined = part === null ? [] : rail.ask.mergesNow(rail, part).filter(one => meets(one, area));
    this.#joined = joined.filter(one => covers(area, one));
    const merged = joined.length > 0;
    const tables = objectsNow(rail).tablesOn(sheet);
    this.#headings = tables.flatMap(table =>
      table.headerRows > 0 && meets(table.area, area) ? { ...table.area, bottom: table.area.top } : [],
    );
    this.#asked = { merged: merged && 'block', rules: true, reach: false, ...asked };
    this.#askedOfLook = { ...this.#asked, lockedCell: false, content: false };
    this.#askedOfJoined = { ...this.#askedOfLook, merged: false };
    this.#read = typeof sheet !== 'number' || readsIndex(rail).isRead(sheet, area);
  }

  /** The entry that typing, or copying, makes at a cell; made also where the cell holds that already. */
  entry(
    row: number,
    col: number,
    { input = '', typed, lenient, copied, today = null }: CellWanted,
  ): MadeEntry | Refusal {
    const options = { copied: copied ?? null, typed, lenient, today, always: true, asked: this.#asked, listed: false };
    const made = typedEntry(this.#rail, this.#sheet, row, col, input, options);
    // A question is for a person who types; here its sentence refuses.
    if (!made.ok) return this.#refused(made.why);
    this.#reach(row, col);
    return made;
  }

  /** Whether this is what a table's heading says already, to the letter: then it is left as it is. */
  saysHeading(row: number, col: number, { input, copied }: CellWanted): boolean {
    const heads = areaAt(this.#headings, row, col) !== undefined;
    if (!heads || copied?.kind === 'f') return false;
    const said = copied ? String(copied.v ?? '') : input?.replaceAll('\r\n', '\n');
    const { shown } = contentAt(this.#rail, this.#sheet, row, col);
    return shown.kind === 's' && shown.v === said;
  }

  /** Why a cell cannot be emptied. */
  emptied(row: number, col: number): Refusal | null {
    const problem = cellProblem(this.#rail, this.#sheet, row, col, this.#asked);
    if (problem !== null) return this.#refused(problem);
    this.#reach(row, col);
    return null;
  }

  /** Why a cell cannot be given another look alone: no answer hangs on that, unless a formula asks for looks. */
  look(row: number, col: number): Refusal | null {
    const isWhole = this.#joined.length > 0 && areaAt(this.#joined, row, col) !== undefined;
    const cell = oneCell(row, col);
    const problem =
      cellProblem(this.#rail, this.#sheet, row, col, isWhole ? this.#askedOfJoined : this.#askedOfLook) ??
      pivotProblem(this.#rail, this.#sheet, cell) ??
      figuresProblem(this.#rail, this.#sheet, cell);
    if (problem !== null) return this.#refused(problem);
    if (looksAreRead(this.#rail)) this.#reach(row, col);
    return null;
  }

  #reach(row: number, col: number): void {
    if (this.#read) this.#reaching.push({ sheet: this.#sheet, row, col });
  }

  /** A cell before this one may be refused for what it reaches. */
  #refused(why: string): Refusal {
    return { ok: false, why: this.reached() ?? why };
  }

  /** Why the formulas that the cells asked about reach cannot be worked out again, by the first such cell. */
  reached(): string | null {
    return firstReached(this.#rail, this.#reaching)?.why ?? null;
  }
}

/** The first of some cells to reach a formula that cannot be worked out again, by its place among them, and why. */
export function firstReached(
  rail: RailState,
  cells: readonly SheetCell[],
): { readonly at: number; readonly why: string } | null {
  if (cells.length === 0) return null;
  const asked = (count: number) => reachedProblem(rail, cells.slice(0, count));
  const whole = asked(cells.length);
  if (whole === null) return null;
  if (isTooMuch(whole)) return { at: cells.length - 1, why: `${whole}. So nothing is changed.` };
  const count = firstCount(cells.length, count => asked(count) !== null);
  const { row, col } = cells[count - 1] as SheetCell;
  const why = asked(count);
  const ref = cellRef(row, col);
  return why === null ? null : { at: count - 1, why: leftForReach(why, ref) };
}

/** How many of some things it takes until something fails that fails with all of them. */
export function firstCount(length: number, fails: (count: number) => boolean): number {
  let [fine, not] = [0, length];
  while (not - fine > 1) {
    const middle = (fine + not) >>> 1;
    if (fails(middle)) not = middle;
    else fine = middle;
  }
  return not;
}
