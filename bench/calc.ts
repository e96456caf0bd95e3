/**
 * What a change in a long chain of formulas costs, beside working the same trees out once each: without finding what the
 * change reaches, without holding anything to the file, without laying answers over it.
 *
 *   node bench/calc.ts
 */
import { contextOf } from '../src/xlsx/calc/check.ts';
import { treeOf } from '../src/xlsx/calc/formulas.ts';
import { stateOver } from '../src/xlsx/calc/index.ts';
import { fileFormulas, readersOf } from '../src/xlsx/calc/readers.ts';
import { recalculate } from '../src/xlsx/calc/recalculate.ts';
import type { CalcState } from '../src/xlsx/calc/types.ts';
import { cellResult, evaluate } from '../src/xlsx/formula/evaluate.ts';
import { EN_US } from '../src/xlsx/numbers/numfmt.ts';
import { textOf } from '../src/xlsx/read/parts.ts';
import { type MadeCell, madeBook } from '../test/book.ts';

/** A1 is 1, and every cell below is the one above and 1 more. */
function chain(length: number): CalcState {
  const cells: Record<string, MadeCell> = { A1: 1 };
  for (let row = 2; row <= length + 1; row++) cells[`A${row}`] = [`=A${row - 1}+1`, row];
  const book = madeBook({ Chain: cells });
  return stateOver(book, {
    original: part => textOf(book.pkg.read(part)),
    locale: EN_US,
    typing: {},
    today: { y: 2026, m: 1, d: 1 },
  });
}

function timed(work: () => void): number {
  const started = performance.now();
  work();
  return performance.now() - started;
}

type Times = { readonly scan: number; readonly trees: number; readonly first: number; readonly next: number };

function measure(length: number): Times {
  const state = chain(length);
  const scan = timed(() => {
    readersOf(state, 0, 1, 1);
  });
  const formulas = fileFormulas(state);
  const plainly = (): void => {
    for (const formula of formulas) {
      const parsed = treeOf(formula);
      if (!parsed.ok) throw new Error('the chain cannot be read');
      const context = contextOf(state, formula, parsed.ast, false);
      cellResult(evaluate(parsed.ast, context), context);
    }
  };
  const change = (value: number): void => {
    const answer = recalculate(state, [{ sheet: 0, row: 1, col: 1, value }]);
    if (!answer.ok || answer.count !== length) throw new Error('the chain was not worked out whole');
    const last = answer.results.at(-1);
    if (last?.value !== value + length) throw new Error('the chain came to something else');
  };
  const trees = timed(plainly);
  const first = timed(() => change(2));
  const next = timed(() => change(3));
  return { scan, trees, first, next };
}

function best(length: number, times: number): Times {
  const runs = Array.from({ length: times }, () => measure(length));
  const least = (key: keyof Times): number => Math.min(...runs.map(run => run[key]));
  return { scan: least('scan'), trees: least('trees'), first: least('first'), next: least('next') };
}

const ms = (time: number): string => `${time.toFixed(1)} ms`;

measure(10_000);
const short = best(10_000, 5);
const long = best(100_000, 5);
for (const [length, { scan, trees, first, next }] of [
  ['10,000', short],
  ['100,000', long],
] as const) {
  console.log(`A chain of ${length} formulas`);
  console.log(`  read and indexed once        ${ms(scan)}`);
  console.log(`  its trees worked out alone   ${ms(trees)}`);
  console.log(`  the first change, checked    ${ms(first)}   ${(first / trees).toFixed(1)} times that`);
  console.log(`  every later change           ${ms(next)}   ${(next / trees).toFixed(1)} times that`);
}
console.log(
  `Ten times the formulas take ${(long.first / short.first).toFixed(1)} times as long (later changes ${(long.next / short.next).toFixed(1)})`,
);
