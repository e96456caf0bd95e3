/**
 * Any number of row and column changes taken together: where each line, block and reference of the opened workbook ends
 * up once all of them stand. A text is so written once for all of them, from what was opened, and nothing has to be kept
 * of how it looked in between.
 *
 * Rows and columns of one sheet move independently of each other, and so do sheets: only the order among the changes of
 * one axis of one sheet counts.
 */
import type { SheetSpan } from '../formula/types.ts';
import { firstFrom, firstNot } from '../read/ordered.ts';
import type { CellPlace } from '../read/types.ts';
import { axisEnd, moveSpan, type Shiftable, spansAxis } from './refshift.ts';
import { sameName } from './sheetnames.ts';
import type { LineChange, ShiftTarget } from './types.ts';

/** One place of a standing change, with the sheet it is on: lines inserted or deleted side by side. */
type LineStep = { readonly c: LineChange; readonly target: ShiftTarget };

/** Lines that were inserted side by side and are left, with the opened line they are like; 0 for none. */
export type MadeLines = { readonly at: number; readonly count: number; readonly like: number };

/** Opened lines that went the same way, up to where the next such run begins. */
type Run = {
  readonly from: number;
  /** Where the first of them is; 0 for lines that are gone. */
  readonly now: number;
  /** Where a block begins, and where one ends, that began or ended with lines that are gone. */
  readonly first: number;
  readonly last: number;
};

/** One axis of a sheet under all the changes made to it. */
export class AxisMoves {
  readonly axis: LineChange['axis'];
  /** The opened lines at which others go another way than those before them, rising, the first line of all included. */
  readonly breaks: readonly number[];
  readonly made: readonly MadeLines[];
  readonly #runs: readonly Run[];

  /** `before` is how it stood before these changes, where there were others. */
  constructor(axis: LineChange['axis'], changes: readonly LineChange[], before: AxisMoves | null = null) {
    this.axis = axis;
    let runs: readonly Run[] = before === null ? [{ from: 1, now: 1, first: 0, last: 0 }] : before.#runs;
    let made: readonly MadeLines[] = before?.made ?? [];
    for (const change of changes) {
      if (change.axis !== axis) continue;
      made = madeAfter(made, change, openedBefore(runs, change.at));
      runs = runsAfter(runs, change);
    }
    this.#runs = runs;
    this.made = made;
    this.breaks = runs.map(run => run.from);
  }

  /** Nothing moves along it. */
  get still(): boolean {
    return this.#runs.length === 1 && this.made.length === 0;
  }

  /** Where an opened line is now; 0 when it was deleted or pushed off the sheet. */
  line(opened: number): number {
    const run = this.#runOf(opened);
    return run.now === 0 ? 0 : run.now + opened - run.from;
  }

  /** Whether a line was inserted. */
  isMade(line: number): boolean {
    if (this.made.length === 0) return false;
    const run = this.made[firstNot(this.made.length, at => this.made[at]!.at <= line) - 1];
    return run !== undefined && line < run.at + run.count;
  }

  /** Where a block is now that began and ended with these opened lines; null when nothing of it is left. */
  span(first: number, last: number): readonly [number, number] | null {
    const [from, to] = [this.#runOf(first), this.#runOf(last)];
    const now = from.now === 0 ? from.first : from.now + first - from.from;
    const end = to.now === 0 ? to.last : to.now + last - to.from;
    return now > end ? null : [now, end];
  }

  #runOf(opened: number): Run {
    const at = firstFrom(this.breaks, opened);
    return this.#runs[this.breaks[at] === opened ? at : at - 1]!;
  }
}

/** The opened line that now stands before a place; 0 where none does, or one that was inserted. */
function openedBefore(runs: readonly Run[], at: number): number {
  for (let i = runs.length - 1; i >= 0; i--) {
    const { from, now } = runs[i]!;
    if (now !== 0 && now < at) return from + at - 1 - now;
  }
  return 0;
}

function madeAfter(made: readonly MadeLines[], change: LineChange, before: number): readonly MadeLines[] {
  const { at, count, insert } = change;
  const now: MadeLines[] = [];
  const end = axisEnd(change);
  let like = at === 1 ? 0 : before;
  for (const run of made) {
    const last = run.at + run.count - 1;
    if (last < at - 1) {
      now.push(run);
      continue;
    }
    if (insert && run.at < at && at - 1 <= last) like = run.like;
    // An insertion among lines that were inserted parts them.
    const pieces =
      insert && run.at < at && at <= last
        ? [
            { ...run, count: at - run.at },
            { ...run, at, count: last - at + 1 },
          ]
        : [run];
    for (const piece of pieces) {
      const span = moveSpan(piece.at, piece.at + piece.count - 1, change);
      if (span !== null) now.push({ ...piece, at: span[0], count: span[1] - span[0] + 1 });
    }
  }
  if (insert) now.push({ at, count: Math.min(count, end - at + 1), like });
  return now.sort((a, b) => a.at - b.at);
}

/** One more change. Runs are parted where it begins and ends. */
function runsAfter(runs: readonly Run[], change: LineChange): readonly Run[] {
  const { at, count, insert } = change;
  const end = axisEnd(change);
  const now: Run[] = [];
  for (const [i, run] of runs.entries()) {
    if (run.now === 0) {
      now.push(goneAfter(run, change));
      continue;
    }
    const size = (runs[i + 1]?.from ?? end + 1) - run.from;
    // Most runs lie whole on one side of it.
    const whole = wholeAfter(run, size, change, end);
    if (whole !== null) {
      now.push(whole);
      continue;
    }
    // Where the run's lines begin to go another way, counted within it.
    const cuts = insert ? [at - run.now, end - count + 1 - run.now] : [at - run.now, at + count - run.now];
    const starts = [0, ...new Set(cuts.filter(cut => cut > 0 && cut < size))].sort((a, b) => a - b);
    for (const start of starts) {
      const line = run.now + start;
      const from = run.from + start;
      if (line < at) now.push({ ...run, from, now: line });
      else if (insert) {
        const off = line + count > end;
        now.push(off ? { from, now: 0, first: end + 1, last: end } : { ...run, from, now: line + count });
      } else if (line >= at + count) now.push({ ...run, from, now: line - count });
      else now.push({ from, now: 0, first: at, last: at - 1 });
    }
  }
  return now;
}

/** A run that goes one way whole; null for one that the change parts, takes away, or pushes off the sheet. */
function wholeAfter(run: Run, size: number, { at, count, insert }: LineChange, end: number): Run | null {
  const { from, now, first, last } = run;
  if (now + size <= at) return run;
  if (insert) return now >= at && now + size - 1 + count <= end ? { from, now: now + count, first, last } : null;
  return now >= at + count ? { from, now: now - count, first, last } : null;
}

function goneAfter(run: Run, { axis, at, count, insert }: LineChange): Run {
  const { first, last } = run;
  if (first < at && last < at) return run;
  const end = axisEnd({ axis });
  // What was pushed off the sheet does not come back with a deletion.
  const from =
    first > end ? first : insert ? (first >= at ? first + count : first) : Math.max(Math.min(first, at), first - count);
  const to = insert ? Math.min(last >= at ? last + count : last, end) : Math.max(Math.min(last, at - 1), last - count);
  return { ...run, first: from, last: to };
}

/** A sheet under all the changes of its rows and columns. */
export class SheetMoves {
  readonly changes: readonly LineChange[];
  readonly rows: AxisMoves;
  readonly cols: AxisMoves;

  /** `before` is how it stood before the last of them, where that is known. */
  constructor(changes: readonly LineChange[], before: SheetMoves | null = null) {
    this.changes = changes;
    const since = before === null ? changes : changes.slice(before.changes.length);
    this.rows = new AxisMoves('row', since, before?.rows);
    this.cols = new AxisMoves('col', since, before?.cols);
  }

  get still(): boolean {
    return this.rows.still && this.cols.still;
  }

  /** Where a cell is now; null when it is gone. */
  cell({ row, col }: CellPlace): CellPlace | null {
    const [to, across] = [this.rows.line(row), this.cols.line(col)];
    return to === 0 || across === 0 ? null : { row: to, col: across };
  }

  /** Where a block or a reference is now; null when nothing of it is left. */
  area<A extends Shiftable>(area: A): A | null {
    const rows = this.rows.still || spansAxis(area, this.rows) ? AS_IT_IS : this.rows.span(area.top, area.bottom);
    const cols = this.cols.still || spansAxis(area, this.cols) ? AS_IT_IS : this.cols.span(area.left, area.right);
    if (rows === null || cols === null) return null;
    if (rows === AS_IT_IS && cols === AS_IT_IS) return area;
    return {
      ...area,
      ...(rows === AS_IT_IS ? {} : { top: rows[0], bottom: rows[1] }),
      ...(cols === AS_IT_IS ? {} : { left: cols[0], right: cols[1] }),
    };
  }
}

const AS_IT_IS: readonly [number, number] = [0, 0];

/** Of a sheet that nothing was done to. */
export const STILL = new SheetMoves([]);

/** How the sheet moved that a reference with this prefix (null for none) reads. */
export type MovesRead = (sheet: SheetSpan | null) => SheetMoves;

/** All the standing changes of the workbook. */
export class BookMoves {
  readonly steps: readonly LineStep[];
  readonly #byPart = new Map<string, SheetMoves>();
  /** By the names that formulas know them by. */
  readonly #named: { readonly name: string; readonly moves: SheetMoves }[] = [];
  readonly #names = new Map<string, string>();
  #ofFile = false;

  constructor(steps: readonly LineStep[]) {
    this.steps = steps;
    for (const { target } of steps) {
      const { part, name, orig } = target;
      if (this.#byPart.has(part)) continue;
      const moves = new SheetMoves(steps.flatMap(step => (step.target.part === part ? [step.c] : [])));
      this.#byPart.set(part, moves);
      this.#names.set(part, name);
      this.#named.push({ name, moves });
      this.#ofFile ||= orig !== null;
    }
  }

  /** Some sheet of the file moved, so that formulas elsewhere may read otherwise. */
  get reachesOthers(): boolean {
    return this.#ofFile;
  }

  of(part: string): SheetMoves {
    return this.#byPart.get(part) ?? STILL;
  }

  /** What the formulas of a sheet's part read; those of no sheet (null) always name one. */
  readBy(part: string | null): MovesRead {
    const own = part === null ? STILL : this.of(part);
    const ownName = part === null ? undefined : this.#names.get(part);
    return sheet => {
      if (sheet === null) return own;
      // A run of sheets keeps what it reads.
      if (sheet.to !== null) return STILL;
      if (ownName !== undefined && sameName(sheet.from, ownName)) return own;
      return this.#named.find(({ name }) => sameName(name, sheet.from))?.moves ?? STILL;
    };
  }
}
