/** Opening a large CSV file and reading its first screen, beside decoding and splitting its text. */
import { type TextFileOptions, textWorkbook } from '../src/main/session/index.ts';
import { EN_US } from '../src/xlsx/numbers/numfmt.ts';
import { readWorkbook } from '../src/xlsx/read/reader.ts';
import { compared, type Measure, must } from './measure.ts';

const line = (_: unknown, at: number): string =>
  `${at},Item ${at % 977},London,${at % 1000},${at / 100},${(at % 1000) / 10},2026-03-${10 + (at % 20)},yes,${at * 7919},note ${at % 1000}`;
const bytes = new TextEncoder().encode(`${Array.from({ length: 100_000 }, line).join('\r\n')}\r\n`);
const formulas = new TextEncoder().encode(Array.from({ length: 20_000 }, (_, at) => `${at},=A${at + 1}*2`).join('\n'));
/** A code in each line, as other programs write one to keep its zeros, or as a text that typing has to look at. */
const codes = (asFormula: boolean): Uint8Array =>
  new TextEncoder().encode(
    Array.from({ length: 100_000 }, (_, at) => {
      const code = String(at).padStart(7, '0');
      return `${at},${asFormula ? `="${code}"` : `a-${code}`},${at / 100}`;
    }).join('\n'),
  );

const settings: TextFileOptions = {
  ext: '.csv',
  stem: 'Ledger',
  locale: EN_US,
  typing: { currency: '$', order: 'mdy' },
  codeFor: () => null,
};

/** The fields are kept, as whoever shows them has to keep them. */
const split = (text: Uint8Array, end: string): readonly (readonly string[])[] =>
  new TextDecoder('windows-1252')
    .decode(text)
    .split(end)
    .map(one => one.split(','));

export const measures: readonly Measure[] = [
  {
    what: 'a CSV file of 100,000 lines by 10 opened, the first screen read',
    beside: 'decoding and splitting its text',
    promised: { times: 10 },
    measure: compared(5, {
      work: () => {
        const { book } = must(textWorkbook(bytes, settings));
        if (readWorkbook(book).rows(0, 1, 50).length !== 50) throw new Error('bench: no rows were read');
      },
      unavoidable: () => split(bytes, '\r\n'),
    }),
  },
  {
    what: '100,000 codes in a CSV file, each as ="00123"',
    beside: 'as a-00123',
    promised: { times: 4 },
    measure: compared(3, {
      work: () => must(textWorkbook(codes(true), settings)),
      unavoidable: () => must(textWorkbook(codes(false), settings)),
    }),
  },
  {
    what: '20,000 formulas in a CSV file worked out as it opens',
    beside: 'decoding and splitting its text',
    promised: null,
    measure: compared(2, {
      work: () => must(textWorkbook(formulas, settings)),
      unavoidable: () => split(formulas, '\n'),
    }),
  },
];
