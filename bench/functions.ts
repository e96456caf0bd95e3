/**
 * What ten thousand exact look-ups into a table of ten thousand rows cost, beside the same look-ups in a `Map`: a
 * calculator that read the table again for every formula would need a hundred million comparisons.
 *
 *   node bench/functions.ts
 */
import { evaluate } from '../src/xlsx/formula/evaluate.ts';
import { FUNCTIONS } from '../src/xlsx/formula/functions/index.ts';
import { parse } from '../src/xlsx/formula/parser.ts';
import type { CalcModel, PlainValue } from '../src/xlsx/formula/types.ts';
import { BLANK } from '../src/xlsx/formula/values.ts';
import { contextOf, modelOf } from '../test/cells.ts';

const ROWS = 10_000;

/** Column A counts up, B holds a text for each row, C what is looked up. */
function table(): CalcModel {
  const columns: PlainValue[][] = [[], [], [], []];
  for (let row = 1; row <= ROWS; row++) {
    columns[1]![row] = row * 3;
    columns[2]![row] = `Item ${row}`;
    columns[3]![row] = ((row * 7919) % ROWS) + 1;
  }
  return {
    ...modelOf({}),
    cell: (_sheet, row, col) => columns[col]?.[row] ?? BLANK,
    each(_sheet, area, visit) {
      for (let row = area.top; row <= Math.min(area.bottom, ROWS); row++) {
        for (let col = area.left; col <= Math.min(area.right, 3); col++) {
          const found = visit(row, col, columns[col]![row]!);
          if (found !== null && found !== undefined) return found;
        }
      }
      return null;
    },
  };
}

const model = table();

/** Milliseconds for the formula in every row, its references moving with it. */
function inEveryRow(text: string): number {
  const parsed = parse(text);
  if (!parsed.ok) throw new Error(`${text}: ${parsed.why}`);
  const started = performance.now();
  for (let row = 1; row <= ROWS; row++) {
    evaluate(parsed.ast, contextOf(model, FUNCTIONS, { root: parsed.ast, row, col: 5, dr: row - 1 }));
  }
  return performance.now() - started;
}

function inMap(key: (row: number) => string | number): number {
  const started = performance.now();
  const places = new Map<string | number, number>();
  for (let row = 1; row <= ROWS; row++) places.set(key(row), row);
  let found = 0;
  for (let row = 1; row <= ROWS; row++) found += places.get(key(((row * 7919) % ROWS) + 1)) ?? 0;
  if (found === 0) throw new Error('the Map holds nothing');
  return performance.now() - started;
}

const numbers = (row: number) => row * 3;
const texts = (row: number) => `Item ${row}`;
const CASES = [
  ['VLOOKUP(C1*3,$A$1:$B$10000,2,FALSE)', numbers],
  ['VLOOKUP(C1*3,$A:$B,2,FALSE)', numbers],
  ['MATCH("Item "&C1,$B$1:$B$10000,0)', texts],
  ['XLOOKUP("item "&C1,$B$1:$B$10000,$A$1:$A$10000)', texts],
  ['VLOOKUP(C1*3+1,$A$1:$B$10000,2)', numbers],
] as const;

console.log(`${ROWS.toLocaleString('en')} look-ups into ${ROWS.toLocaleString('en')} rows`);
for (const [text, key] of CASES) {
  const took = inEveryRow(text);
  const least = inMap(key);
  console.log(
    `${text.padEnd(50)} ${took.toFixed(0).padStart(6)} ms, in a Map ${least.toFixed(1)} ms: ${(took / least).toFixed(0)} times`,
  );
}
