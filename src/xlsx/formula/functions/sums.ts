/**
 * Sums and products over lists and cells, and SUBTOTAL.
 *
 * The order a sum or a product is taken in is part of each function: another one ends in other last digits.
 */
import * as words from '../callwords.ts';
import type {
  ArrayValue,
  ErrorValue,
  FormulaValue,
  FunctionFamily,
  FunctionHelper,
  PlainValue,
  SheetArea,
  WorksheetFunction,
} from '../types.ts';
import { DIV0, isError, isRef, notCells, num, tallOf, VALUE } from '../values.ts';
import { eachCell, eachPair, finished, gather, gathered, oneArea, plainSum, sumOf, totals, whole } from './common.ts';
import { average, populationVar, sampleVar } from './stats.ts';

/**
 * The table is built inside a function because `sumProduct`, `pairedSum` and `subtotal` are
 * constants set further down. Built while the module loads, it would reach them before they have a
 * value.
 */
export const sums = (): FunctionFamily => ({
  SUM: {
    args: 'number, …',
    does: 'Adds the numbers up.',
    phrase: 'the total of {all}',
    word: 'a total',
    totals: true,
    fn: (args, h) => {
      // `totals` ends in one of two shapes. One with a `kind` is already the answer and goes back
      // as it is; otherwise its `sum` still has to pass through `num`.
      const all = totals(args, h);
      return 'kind' in all ? all : num(all.sum);
    },
  },
  PRODUCT: {
    args: 'number, …',
    does: 'Multiplies the numbers.',
    phrase: 'the product of {all}',
    word: 'a product',
    totals: true,
    fn: (args, h) => {
      // Arguments left out are dropped before anything is gathered, so PRODUCT(2,,3) multiplies 2
      // and 3 and gives 6.
      const list = gather(
        args.filter(node => node.t !== 'missing'),
        h,
      );
      return Array.isArray(list) ? num(productOf(list)) : list;
    },
  },
  SUMSQ: {
    args: 'number, …',
    does: 'Squares each number and adds the squares up.',
    phrase: 'the total of the squares of {all}',
    word: 'a total',
    fn: gathered(list => plainSum(list.map(n => n * n))),
  },
  SUMPRODUCT: {
    args: 'list, …',
    does: 'Multiplies lists of the same size cell by cell and adds the answers up.',
    phrase: 'the total of {times:all}, item by item',
    word: 'a total',
    totals: true,
    fn: sumProduct,
  },
  SUMX2MY2: {
    args: 'list, other list',
    does: 'Squares both lists and adds up the differences of the squares.',
    fn: pairedSum((u, v) => u * u - v * v),
  },
  SUMX2PY2: {
    args: 'list, other list',
    does: 'Squares both lists and adds all the squares up.',
    fn: pairedSum((u, v) => u * u + v * v),
  },
  SUMXMY2: {
    args: 'list, other list',
    does: 'Takes one list from the other and adds up the squares of the differences.',
    fn: pairedSum((u, v) => (u - v) * (u - v)),
  },
  SUBTOTAL: {
    args: 'which, range, …',
    does: 'Adds up (9), counts (3) or averages (1) the rows that are not sifted out.',
    said: words.subtotal,
    word: 'a subtotal',
    one: [1],
    // The first argument is the code and may be any value. Those after it have to be cells, which
    // `subtotal` checks again as it reads them.
    inCells: argument => argument > 1,
    subtotals: true,
    totals: true,
    fn: subtotal,
  },
});

function productOf(list: readonly number[]): number {
  // No numbers at all give 0, not the 1 that an empty product would leave. SUBTOTAL with code 6
  // relies on this too.
  if (list.length === 0) return 0;
  return list.reduce((product, n) => product * n, 1);
}

// ---------------------------------------------------------------- sums over lists

const sumProduct: WorksheetFunction = (args, h) => {
  // All arguments are evaluated before a way is chosen. When each is a single area the sparse way
  // over cells is taken; one array among them, as in SUMPRODUCT(A1:A3,{1;2;3}), sends them all
  // through lists.
  const values: FormulaValue[] = [];
  for (const node of args) {
    const value = h.evArray(node);
    if (isError(value)) return value;
    values.push(value);
  }
  const areas = values.map(oneArea);
  if (areas.every(area => area !== null)) return sumProductOfCells(areas, h);
  return sumProductOfLists(
    values.map(value => h.toArray(value)),
    h,
  );
};

function sumProductOfLists(lists: readonly ArrayValue[], h: FunctionHelper): PlainValue {
  // `tallOf` gives the rows that a list spells out (`head`), the row that stands for the rest
  // (`last`) and the full height, so a tall list need not be written out.
  const talls = lists.map(tallOf);
  const { height, last } = talls[0]!;
  // Both height and width must agree. Three rows by one column against one row by three columns is
  // an error, though both hold three values.
  if (talls.some(tall => tall.height !== height || tall.last.length !== last.length)) return VALUE;
  // Past what every list says row by row, one row repeats: where it adds nothing, once is enough.
  const listed = Math.max(...talls.map(tall => tall.head.length));
  let sum = 0;
  for (let i = 0; i < height; i++) {
    h.spend(last.length);
    let added = false;
    for (let j = 0; j < last.length; j++) {
      let product = 1;
      for (const tall of talls) {
        // Below its own head a list reads as its last row, so lists with heads of different
        // lengths can be walked together.
        const value = (tall.head[i] ?? tall.last)[j]!;
        if (isError(value)) return value;
        // Text, blanks and booleans count as 0. The loop does not stop at a 0, because a later
        // list may hold an error in the same place, and that error is the answer.
        product *= typeof value === 'number' ? value : 0;
      }
      sum += product;
      if (product !== 0) added = true;
    }
    // With heads of 3 and 5 rows, row index 5 is the first that repeats in both. It is still
    // worked through once, so an error in it is found. A repeating row that does add something is
    // added again each time, which keeps the rounding of a step-by-step sum.
    if (i >= listed && !added) break;
  }
  return num(sum);
}

/** SUMPRODUCT of cells as they stand: only places where every area holds something can add to the sum. */
function sumProductOfCells(areas: readonly SheetArea[], h: FunctionHelper): PlainValue {
  const first = areas[0]!;
  const height = first.bottom - first.top;
  const width = first.right - first.left;
  if (areas.some(area => area.bottom - area.top !== height || area.right - area.left !== width)) return VALUE;
  // Numbers the places of an area row by row from its own corner, so areas in different parts of a
  // sheet line up. The second column of the third row is 2 * 16384 + 1 = 32769. Column offsets
  // stay below 16384, so no two places share a number.
  const at = (area: SheetArea, row: number, col: number) => (row - area.top) * 16384 + (col - area.left);
  // The products so far by place, areas in argument order; a place missing from one area drops out.
  let products = new Map<number, number>();
  // The error kept is the one at the lowest place. The strict comparison below lets the earlier
  // argument win a tie, which is the order in which `sumProductOfLists` meets errors.
  let wrong: { readonly place: number; readonly value: ErrorValue } | null = null;
  areas.forEach((area, k) => {
    const next = new Map<number, number>();
    // From the third area on, a product may have overflowed already. Take 1E+200 times 1E+200 with
    // text in the third area: the place would drop out of the map, yet Infinity times 0 is NaN and
    // has to reach the sum.
    const overflowed = k < 2 ? [] : [...products].filter(([, product]) => !Number.isFinite(product));
    let seen = 0;
    h.ctx.model.each(area.sheet, area, (row, col, value) => {
      seen++;
      const place = at(area, row, col);
      if (typeof value === 'number') {
        // The first area starts each place from 1. Later ones find a product only where every area
        // before held a number, so the map can shrink but gain no new place.
        const before = k === 0 ? 1 : products.get(place);
        if (before !== undefined) next.set(place, before * value);
      } else if (isError(value) && (wrong === null || place < wrong.place)) wrong = { place, value };
    });
    // The charge is for cells visited, not for the size of the area.
    h.spend(seen);
    // An overflow times what counts as 0 is no number.
    for (const [place, product] of overflowed) if (!next.has(place)) next.set(place, product * 0);
    products = next;
  });
  // The cast is needed because `wrong` is set inside a callback, which the type checker does not
  // follow; it still takes the variable for null here.
  if (wrong !== null) return (wrong as { value: ErrorValue }).value;
  let sum = 0;
  for (const product of products.values()) sum += product;
  return num(sum);
}

/** The sum of a term over the pairs of two lists. */
const pairedSum =
  (term: (u: number, v: number) => number): WorksheetFunction =>
  ([x, y], h) => {
    let sum = 0;
    // `eachPair` hands over the pairs, and whatever it returns besides null or undefined replaces
    // the sum.
    const wrong = eachPair(x!, y!, h, (u, v) => {
      sum += term(u, v);
    });
    return wrong ?? num(sum);
  };

// ---------------------------------------------------------------- SUBTOTAL

const subtotal: WorksheetFunction = (args, h) => {
  const asked = h.num(args[0]!);
  if (isError(asked)) return asked;
  const code = whole(asked);
  // Codes above 100 name the same functions, so 109 becomes 9. 100 itself is not folded and fails
  // the range check, as do 0 and 112.
  const kind = code > 100 ? code - 100 : code;
  if (kind < 1 || kind > 11) return VALUE;
  const { model } = h.ctx;
  // Two tallies run side by side: `list` takes the numbers, `filled` counts every cell that gets
  // past the row and subtotal checks, which is what kind 3 answers with.
  const list: number[] = [];
  let filled = 0;
  for (const node of args.slice(1)) {
    const value = h.ev(node);
    if (!isRef(value)) return notCells(value);
    const wrong = eachCell(value, h, (cell, sheet, row, col) => {
      // Rows sifted out are skipped for every code, rows hidden otherwise just for codes above
      // 100.
      if (model.rowSifted(sheet, row) || (code > 100 && model.rowHidden(sheet, row))) return null;
      // Subtotals inside the range are passed over, so a grand total below several group totals
      // does not count the groups twice.
      if (model.isSubtotal(sheet, row, col)) return null;
      // An error is counted, as COUNTA counts it.
      filled++;
      if (typeof cell === 'number') list.push(cell);
      else if (isError(cell) && kind !== 2 && kind !== 3) return cell;
      return null;
    });
    if (wrong !== null) return wrong;
  }
  // Kind 3 is answered here and never reaches `subtotalOf`. As kinds run from 1 to 11, its default
  // case is left with 9, the sum.
  return finished(kind === 3 ? filled : subtotalOf(kind, list));
};

function subtotalOf(kind: number, list: readonly number[]): number | ErrorValue {
  const n = list.length;
  switch (kind) {
    case 1:
      return n === 0 ? DIV0 : average(list);
    case 2:
      return n;
    case 4:
      // Folding pair by pair avoids spreading a long list into the arguments of one call, which
      // can exceed what the engine allows. With no numbers the answer is 0.
      return n === 0 ? 0 : list.reduce((a, b) => Math.max(a, b));
    case 5:
      return n === 0 ? 0 : list.reduce((a, b) => Math.min(a, b));
    case 6:
      return productOf(list);
    case 7:
      // A sample needs two numbers, since its divisor is one less than their count. The population
      // kinds, 8 and 11, make do with one.
      return n < 2 ? DIV0 : Math.sqrt(sampleVar(list));
    case 8:
      return n === 0 ? DIV0 : Math.sqrt(populationVar(list));
    case 10:
      return n < 2 ? DIV0 : sampleVar(list);
    case 11:
      return n === 0 ? DIV0 : populationVar(list);
    default:
      return sumOf(list);
  }
}
