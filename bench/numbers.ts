/**
 * Drawing 2,000 cells of mixed formats, beside writing the same numbers with fifteen digits, which no exact drawing can
 * do without. Run by hand:
 *
 *   node bench/numbers.ts
 */
import { formatValue } from '../src/xlsx/numbers/numfmt.ts';

const CELLS = 2000;
const ROUNDS = 50;
const RUNS = 9;
const LIMIT = 15;

/** As a real sheet has them: mostly General and amounts, some percentages and dates, a few of the rest. */
const CODES = [
  'General',
  '#,##0.00',
  'General',
  '_-* #,##0.00_-;-* #,##0.00_-;_-* "-"??_-;_-@_-',
  '0%',
  'dd/mm/yyyy',
  '#,##0;[Red]-#,##0',
  '0.00',
  'General',
  '[$£-809]#,##0.00',
  'h:mm',
  '0.00E+00',
  '# ?/?',
  'mmm-yy',
];

let seed = 1;
const random = (): number => (seed = (seed * 48271) % 2147483647) / 2147483647;

const cells = Array.from({ length: CELLS }, (_, at) => {
  const code = CODES[at % CODES.length]!;
  const isDate = /[dmh]/.test(code.replace('General', '').replace('Red', ''));
  const amount = Math.round(random() * 1e7) / 100 - (isDate ? 0 : 30_000);
  return { code, value: isDate ? 40_000 + random() * 6000 : random() < 0.2 ? amount / 7 : amount };
});

/** The fastest of several runs, in milliseconds: what disturbs a run only makes it longer. */
function fastest(work: () => number): number {
  let best = Number.POSITIVE_INFINITY;
  for (let run = 0; run < RUNS; run++) {
    const start = performance.now();
    let length = 0;
    for (let round = 0; round < ROUNDS; round++) length += work();
    best = Math.min(best, (performance.now() - start) / ROUNDS);
    if (length === 0) throw new Error('nothing was drawn');
  }
  return best;
}

const unavoidable = fastest(() => cells.reduce((length, { value }) => length + value.toExponential(14).length, 0));
const drawing = fastest(() =>
  cells.reduce((length, { value, code }) => length + formatValue(value, code).text.length, 0),
);
const ratio = drawing / unavoidable;

console.log(`fifteen digits of ${CELLS} numbers  ${unavoidable.toFixed(3)} ms`);
console.log(`drawing ${CELLS} cells             ${drawing.toFixed(3)} ms`);
console.log(`ratio ${ratio.toFixed(1)}, to stay under ${LIMIT}`);
if (ratio >= LIMIT) process.exitCode = 1;

for (const code of process.argv.includes('--codes') ? new Set(CODES) : []) {
  const own = cells.filter(cell => cell.code === code);
  const each = fastest(() => own.reduce((length, { value }) => length + formatValue(value, code).text.length, 0));
  console.log(`${((each / own.length) * 1e6).toFixed(0).padStart(6)} ns  ${code}`);
}
