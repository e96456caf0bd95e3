/** Drawing cells of mixed formats, beside writing their numbers with fifteen digits: no exact drawing does without. */
import { formatValue } from '../src/xlsx/numbers/numfmt.ts';
import { compared, type Measure } from './measure.ts';

const CELLS = 2000;
const ROUNDS = 50;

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

/** Adds up lengths, so that no text is made for nothing and left out. */
const rounds = (length: (cell: (typeof cells)[number]) => number) => (): void => {
  let all = 0;
  for (let round = 0; round < ROUNDS; round++) for (const cell of cells) all += length(cell);
  if (all === 0) throw new Error('bench: nothing was drawn');
};

export const measures: readonly Measure[] = [
  {
    what: `${CELLS * ROUNDS} cells of mixed formats drawn`,
    beside: 'toExponential(14) on the same numbers',
    promised: { times: 15 },
    measure: compared(9, {
      work: rounds(({ value, code }) => formatValue(value, code).text.length),
      unavoidable: rounds(({ value }) => value.toExponential(14).length),
    }),
  },
];
