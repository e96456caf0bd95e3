/**
 * Where rows, columns, blocks and what formulas read go when lines are inserted and deleted: the rules by which Excel
 * moves them, for the check of what was written. They are written apart from those of the writer, which they check.
 *
 * They hold for any number of changes at once, so that only the opened texts and the last ones are compared.
 */
import type { SheetSpan } from '../formula/types.ts';
import type { Area, CellPlace } from '../read/types.ts';
import { MAX_COL, MAX_ROW } from '../read/view.ts';
import type { LineChange, ShiftTarget } from '../write/types.ts';

/** One standing change with the sheet that it is on. */
export type LineStep = { readonly c: LineChange; readonly target: ShiftTarget };

/** "rows", "columns" or both. */
export const linesWords = (steps: readonly LineStep[]): string =>
  [...new Set(steps.map(({ c }) => (c.axis === 'row' ? 'rows' : 'columns')))].join(' and ');

const LAST = { row: MAX_ROW, col: MAX_COL } as const;

// ---- One change -------------------------------------------------------------------------------------------------------

/** A line's new number; 0 when it is deleted or pushed off the sheet. */
function lineAfter(line: number, { axis, at, count, insert }: LineChange): number {
  if (line < at) return line;
  if (insert) return line + count > LAST[axis] ? 0 : line + count;
  return line < at + count ? 0 : line - count;
}

/** Where a block begins that began at a line: with the first of its lines that is left. */
const firstAfter = (line: number, { at, count, insert }: LineChange): number =>
  line < at ? line : insert ? line + count : Math.max(at, line - count);

/** Where a block ends that ended at a line: with the last of its lines that is left, and never past the sheet. */
const lastAfter = (line: number, { axis, at, count, insert }: LineChange): number =>
  line < at ? line : insert ? Math.min(line + count, LAST[axis]) : Math.max(at - 1, line - count);

const withLines = (area: Area, axis: LineChange['axis'], first: number, last: number): Area =>
  axis === 'row' ? { ...area, top: first, bottom: last } : { ...area, left: first, right: last };

/**
 * A block after one change; null when nothing of it is left. One that has all lines of the sheet keeps all. `grows`: lines
 * inserted right after it belong to it, as those do that take a rule from their neighbours.
 */
export function areaAfter(area: Area, change: LineChange, grows = false): Area | null {
  const { axis, at, count, insert } = change;
  const [from, to] = axis === 'row' ? [area.top, area.bottom] : [area.left, area.right];
  if (from === 1 && to === LAST[axis]) return area;
  const first = firstAfter(from, change);
  const last = lastAfter(to, change) + (grows && insert && to === at - 1 ? count : 0);
  return first > last ? null : withLines(area, axis, first, last);
}

/** Where a cell goes that a view names: its line's place is taken by the next when it is deleted. */
export function cellFollowed({ row, col }: CellPlace, change: LineChange): CellPlace {
  const { axis, at } = change;
  const to = lineAfter(axis === 'row' ? row : col, change) || Math.min(at, LAST[axis]);
  return axis === 'row' ? { row: to, col } : { row, col: to };
}

/** How many frozen lines there are after the change. */
export function frozenAfter(lines: number, { at, count, insert }: LineChange): number {
  if (lines === 0 || at > lines) return lines;
  return insert ? lines + count : Math.max(at - 1, lines - count);
}

// ---- All changes of one sheet -----------------------------------------------------------------------------------------

/** One axis of a sheet under all the changes made to it. */
class Lines {
  readonly #changes: readonly LineChange[];
  readonly #last: number;
  /** The lines that were inserted and are left, each with the opened line that it takes its format from; 0 for none. */
  readonly made: ReadonlyMap<number, number>;
  readonly #madeFrom = new Map<number, number[]>();

  constructor(axis: LineChange['axis'], changes: readonly LineChange[]) {
    this.#changes = changes.filter(change => change.axis === axis);
    this.#last = LAST[axis];
    this.made = madeBy(this.#changes);
    for (const [line, from] of [...this.made].sort((a, b) => a[0] - b[0])) {
      const beside = this.#madeFrom.get(from);
      if (beside) beside.push(line);
      else this.#madeFrom.set(from, [line]);
    }
  }

  /** Nothing moves along it. */
  get still(): boolean {
    return this.#changes.length === 0;
  }

  /** Where an opened line is now; 0 when it is gone. */
  line(opened: number): number {
    let line = opened;
    for (const change of this.#changes) if ((line = lineAfter(line, change)) === 0) return 0;
    return line;
  }

  /** The inserted lines that take their format from an opened one, in order. */
  madeFrom(opened: number): readonly number[] {
    return this.#madeFrom.get(opened) ?? NO_LINES;
  }

  first(opened: number): number {
    let line = opened;
    for (const change of this.#changes) {
      line = firstAfter(line, change);
      // What was pushed off the sheet does not come back with a deletion.
      if (line > this.#last) return Number.POSITIVE_INFINITY;
    }
    return line;
  }

  last(opened: number): number {
    let line = opened;
    for (const change of this.#changes) line = lastAfter(line, change);
    return line;
  }
}

const NO_LINES: readonly number[] = [];

function madeBy(changes: readonly LineChange[]): ReadonlyMap<number, number> {
  let made = new Map<number, number>();
  for (const [n, change] of changes.entries()) {
    const { at, count, insert } = change;
    const from = insert ? (made.get(at - 1) ?? openedLine(at - 1, changes.slice(0, n))) : 0;
    made = new Map([...made].map(([line, source]): [number, number] => [lineAfter(line, change), source]));
    made.delete(0);
    if (insert) for (let line = at; line < at + count; line++) made.set(line, from);
  }
  return made;
}

/** The line that stood in the file where one stands after some changes that did not make it. */
const openedLine = (now: number, changes: readonly LineChange[]): number =>
  changes.reduceRight((line, { at, count, insert }) => (line < at ? line : insert ? line - count : line + count), now);

/** A sheet under all the changes of its rows and columns. */
export class SheetLines {
  readonly changes: readonly LineChange[];
  readonly rows: Lines;
  readonly cols: Lines;

  constructor(changes: readonly LineChange[]) {
    this.changes = changes;
    this.rows = new Lines('row', changes);
    this.cols = new Lines('col', changes);
  }

  get still(): boolean {
    return this.changes.length === 0;
  }

  /** Where a block is now; null when nothing of it is left. */
  area({ top, left, bottom, right }: Area): Area | null {
    const allRows = this.rows.still || (top === 1 && bottom === MAX_ROW);
    const allCols = this.cols.still || (left === 1 && right === MAX_COL);
    const now = {
      top: allRows ? top : this.rows.first(top),
      left: allCols ? left : this.cols.first(left),
      bottom: allRows ? bottom : this.rows.last(bottom),
      right: allCols ? right : this.cols.last(right),
    };
    return now.top > now.bottom || now.left > now.right ? null : now;
  }

  /** Where a cell is now; null when it is gone. */
  cell({ row, col }: CellPlace): CellPlace | null {
    const now = { row: this.rows.line(row), col: this.cols.line(col) };
    return now.row === 0 || now.col === 0 ? null : now;
  }
}

/** Of a sheet that nothing was done to. */
export const STILL = new SheetLines([]);

// ---- All changes of the workbook ------------------------------------------------------------------------------------------

/** Which sheet's lines a reference with this prefix (null for none) reads. */
export type Reads = (sheet: SheetSpan | null) => SheetLines;

export type Moves = {
  /** Every change in turn, with the lines of its sheet. */
  readonly steps: readonly { readonly change: LineChange; readonly on: SheetLines }[];
  readonly linesOf: (part: string) => SheetLines;
  /** What the formulas in a sheet's part read; those of no sheet's (null) always name one. */
  readonly readsOf: (part: string | null) => Reads;
};

export function movesOf(steps: readonly LineStep[]): Moves {
  const targets = new Map(steps.map(({ target }) => [target.part, target]));
  const byPart = new Map<string, SheetLines>();
  const byName = new Map<string, SheetLines>();
  for (const [part, { orig, name }] of targets) {
    const lines = new SheetLines(steps.flatMap(({ c, target }) => (target.part === part ? [c] : [])));
    byPart.set(part, lines);
    // What lies beside a copied sheet's cells knows that one; the file's formulas know only the file's sheets.
    if (orig !== null || !byName.has(name.toUpperCase())) byName.set(name.toUpperCase(), lines);
  }
  const linesOf = (part: string): SheetLines => byPart.get(part) ?? STILL;
  return {
    steps: steps.map(({ c, target }) => ({ change: c, on: linesOf(target.part) })),
    linesOf,
    readsOf: part => {
      const own = part === null ? STILL : linesOf(part);
      const ownName = part === null ? undefined : targets.get(part)?.name.toUpperCase();
      return sheet => {
        if (sheet === null) return own;
        // A run of sheets keeps what it reads.
        if (sheet.to !== null) return STILL;
        const name = sheet.from.toUpperCase();
        return name === ownName ? own : (byName.get(name) ?? STILL);
      };
    },
  };
}
