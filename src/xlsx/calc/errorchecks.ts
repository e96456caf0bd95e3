/** The warnings Excel's error checking gives a sheet's cells, by its default options: the small green triangles. */
import type { TypedValue } from '../numbers/types.ts';
import { byPlace } from '../read/areas.ts';
import type { Area } from '../read/types.ts';
import type { ErrorCheck } from './types.ts';

export type CheckedCell = {
  readonly value: { readonly kind: 'n' | 's' | 'b' | 'e' | 'blank'; readonly v: unknown };
  /** As the file writes it. */
  readonly formula: string | null;
  readonly locked: boolean;
};

/** By "row:col". */
type CheckedCells = ReadonlyMap<string, CheckedCell>;

export type CheckKit = {
  /** A text as typing reads it in a General cell. */
  interpret(text: string): TypedValue;
  /** A formula as the cell that many rows down and columns across reads it. */
  translate(text: string, rows: number, cols: number): { readonly text: string; readonly bad: boolean };
  /** The blocks a formula names itself on its own sheet. */
  refs(text: string): readonly Area[];
};

const KINDS: { readonly [kind in ErrorCheck['kind']]: string } = {
  error: 'comes to an error',
  year: 'a date kept as words, with a two-figure year',
  words: 'a number kept as words',
  unlike: 'unlike the formulas either side of it',
  omits: 'leaves out the figures next to the cells it reads',
  unlocked: 'a formula in a cell that is not locked',
};

const DATES: ReadonlySet<number> = new Set([14, 15, 16, 17, 22]);
const TIMES_AND_MONEY: ReadonlySet<number> = new Set([18, 19, 20, 21, 45, 46, 47, 5, 6, 7, 8]);

export function checksOf(cells: CheckedCells, kit: CheckKit): ErrorCheck[] {
  const found: ErrorCheck[] = [];
  for (const [key, cell] of cells) {
    const colon = key.indexOf(':');
    const row = Number(key.slice(0, colon));
    const col = Number(key.slice(colon + 1));
    const warn = (kind: ErrorCheck['kind'], more = ''): void => {
      found.push({ row, col, kind, words: KINDS[kind] + more });
    };
    const { value, formula } = cell;
    if (!formula) {
      const kind = value.kind === 's' ? textKind(String(value.v), kit) : null;
      if (kind !== null) warn(kind);
      continue;
    }
    if (value.kind === 'e' && value.v !== '#N/A') warn('error', ` (${value.v})`);
    if (!cell.locked) warn('unlocked');
    if (isUnlike(cells, row, col, formula, kit)) warn('unlike');
    if (kit.refs(formula).some(area => leavesOut(cells, area))) warn('omits');
  }
  return found.sort(byPlace);
}

function textKind(text: string, kit: CheckKit): 'year' | 'words' | null {
  const reading = kit.interpret(text.trim());
  if (!('kind' in reading) || reading.kind !== 'n') return null;
  const format = reading.numFmtId ?? 0;
  if (DATES.has(format)) return shortYear(text) ? 'year' : null;
  return TIMES_AND_MONEY.has(format) ? null : 'words';
}

/** Whether a text read as a date writes its year in one or two figures. */
function shortYear(text: string): boolean {
  const pieces = text.split(/[\s/.-]+/).filter(piece => piece !== '');
  return pieces.length === 3 && !/^\d{4}$/.test(pieces[0]!) && /^\d{1,2}$/.test(pieces[2]!);
}

/** The formulas above and below, or left and right, are alike, and this one is not as they are. */
function isUnlike(cells: CheckedCells, row: number, col: number, formula: string, kit: CheckKit): boolean {
  return [
    [1, 0],
    [0, 1],
  ].some(([down, across]) => {
    const before = cells.get(`${row - down!}:${col - across!}`)?.formula;
    const after = before ? cells.get(`${row + down!}:${col + across!}`)?.formula : null;
    if (!before || !after) return false;
    const here = kit.translate(before, down!, across!);
    if (here.bad || here.text === formula) return false;
    const there = kit.translate(before, 2 * down!, 2 * across!);
    return !there.bad && there.text === after;
  });
}

/** A column or row of cells with a typed number just before or just after it. */
function leavesOut(cells: CheckedCells, { top, left, bottom, right }: Area): boolean {
  const typed = (row: number, col: number): boolean => {
    const cell = cells.get(`${row}:${col}`);
    return cell !== undefined && !cell.formula && cell.value.kind === 'n';
  };
  if (left === right && bottom > top) return typed(top - 1, left) || typed(bottom + 1, left);
  return top === bottom && right > left && (typed(top, left - 1) || typed(top, right + 1));
}
