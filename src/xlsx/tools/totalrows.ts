/**
 * Rows of a list that total others of it, told by what their formulas read: the words beside them are in any language.
 */
import { functionsThat } from '../formula/functions/index.ts';
import { parse, walk } from '../formula/parser.ts';
import { saysTheSame } from '../formula/plain.ts';
import type { FormulaNode, RefNode } from '../formula/types.ts';
import { meets } from '../read/areas.ts';
import type { Area, CellPlace } from '../read/types.ts';
import { translateFormula } from '../write/refshift.ts';
import { sameName } from '../write/sheetnames.ts';

const TOTALS = functionsThat(({ totals }) => totals);

/** A block of several rows, without which no formula totals any. */
const TALL = /\$?[A-Z]{1,3}\$?(\d+):\$?[A-Z]{1,3}\$?(\d+)/gi;

const hasTall = (text: string): boolean => Array.from(text.matchAll(TALL)).some(([, first, last]) => first !== last);

const mayTotal = (text: string): boolean => /[+-]|SUBTOTAL|^SUM\(/i.test(text) || hasTall(text);

export type FormulaAt = CellPlace & { readonly text: string };

const isIn = (one: FormulaNode, block: Area, sheet: string): one is RefNode =>
  one.t === 'ref' &&
  (one.sheet === null || (one.sheet.to === null && sameName(one.sheet.from, sheet))) &&
  !one.external &&
  meets(one, block);

/** The cells that a formula reads of a block, each reference as it is written. */
function readOf({ text }: FormulaAt, block: Area, sheet: string): readonly Area[] {
  const read = parse(text);
  const found: Area[] = [];
  if (read.ok) walk(read.ast, node => void (isIn(node, block, sheet) && found.push(node)));
  return found;
}

/** Whether a formula is the SUM of the cells right above it, as a list of one record has for its total. */
const isSumAbove = (node: FormulaNode, { row, col }: CellPlace): node is Extract<FormulaNode, { readonly t: 'fn' }> => {
  if (node.t !== 'fn' || node.name !== 'SUM' || node.args.length !== 1) return false;
  const [one] = node.args;
  return one?.t === 'ref' && one.bottom === row - 1 && one.left === col && one.right === col;
};

/** Whether a formula totals rows of a block, and its own row is not among them. */
function totalsRows({ row, col, text }: FormulaAt, block: Area, sheet: string): boolean {
  const read = parse(text);
  if (!read.ok) return false;
  const isHere = (one: FormulaNode): one is RefNode => isIn(one, block, sheet);
  let found = false;
  /** The rows of its own column whose cells it reads one by one, and whether it adds them up. */
  const rows = new Set<number>();
  let adds = false;
  if (isSumAbove(read.ast, { row, col }) && isHere(read.ast.args[0]!)) return true;
  walk(read.ast, node => {
    if (node.t === 'op') adds ||= node.op === '+' || node.op === '-';
    if (isHere(node) && node.top === node.bottom && node.left === col && node.right === col) rows.add(node.top);
    if (node.t !== 'fn' || !TOTALS.has(node.name)) return;
    // A group may have one row.
    const least = node.name === 'SUBTOTAL' ? 1 : 2;
    found ||= node.args.some(
      one => isHere(one) && one.bottom - one.top + 1 >= least && (row < one.top || row > one.bottom),
    );
  });
  return found || (adds && rows.size > 1 && !rows.has(row));
}

const saysSo = (one: FormulaAt, other: FormulaAt): boolean =>
  saysTheSame(one.text, one, other.text, other) ||
  translateFormula(other.text, one.row - other.row, 0).text === one.text;

/**
 * Those of a block's formulas that total other rows of it. One that says in its row what the formula above or below says
 * there belongs to its column, as a running average does. `sheet` is the name of the one they stand on.
 */
export function totalsAmong(formulas: Iterable<FormulaAt>, block: Area, sheet: string): readonly FormulaAt[] {
  const candidates = new Map<string, FormulaAt>();
  for (const formula of formulas) if (mayTotal(formula.text)) candidates.set(`${formula.row}:${formula.col}`, formula);
  return [...candidates.values()].filter(formula => {
    const { row, col } = formula;
    const beside = [row - 1, row + 1].flatMap(line => candidates.get(`${line}:${col}`) ?? []);
    return !beside.some(other => saysSo(formula, other)) && totalsRows(formula, block, sheet);
  });
}

/** The row from which on the totals under a list count it, where all agree: what stands over that is headings. */
export function totalledFrom(under: Iterable<FormulaAt>, list: Area, sheet: string): number | null {
  const tops = new Set<number>();
  for (const formula of under) {
    for (const { top, bottom } of readOf(formula, list, sheet)) {
      if (bottom > top) tops.add(bottom >= list.bottom ? top : 0);
    }
  }
  const [top = 0] = tops;
  return tops.size === 1 && top > 0 ? top : null;
}

/**
 * Whether formulas beside a list tell of all of it, as a table of its totals does: they read it over several rows, and none
 * reads its own row of the list.
 */
export function tellOfList(formulas: readonly FormulaAt[], list: Area, sheet: string): boolean {
  const read = formulas.flatMap(formula =>
    readOf(formula, list, sheet).map(({ top, bottom }) => ({ isTall: bottom > top, isOwn: top === formula.row })),
  );
  return read.some(({ isTall }) => isTall) && read.every(({ isTall, isOwn }) => isTall || !isOwn);
}

/** A title and headings may take so many rows over what a total counts. */
const MOST_HEADINGS = 4;

/**
 * The row in which a list ends with its total, where more follows from that: a tax on it, what was paid, what is left. Each
 * row under the total reads another of these rows, or is read by one, or is one of `remarks`. `last` are the formulas of the
 * block's last rows.
 */
export function closingRow(
  last: readonly FormulaAt[],
  remarks: ReadonlySet<number>,
  block: Area,
  sheet: string,
): number | null {
  const [total] = totalsAmong(last, block, sheet).toSorted((one, other) => one.row - other.row);
  if (!total || !readOf(total, block, sheet).some(one => one.top <= block.top + MOST_HEADINGS)) return null;
  const closing = { ...block, top: total.row };
  const tied = new Set(remarks);
  for (const formula of last) {
    if (formula.row <= total.row) continue;
    for (const { top, bottom } of readOf(formula, closing, sheet)) {
      const isOwn = top <= formula.row && bottom >= formula.row;
      if (isOwn || (top !== bottom && top !== total.row)) continue;
      for (let row = top; row <= bottom; row++) tied.add(row);
      tied.add(formula.row);
    }
  }
  for (let row = total.row + 1; row <= block.bottom; row++) if (!tied.has(row)) return null;
  return total.row;
}
