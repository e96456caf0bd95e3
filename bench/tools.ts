/** What-if tables and the tools that write beside a person's figures. */

import type { Session } from '../src/main/session/index.ts';
import { blockNamed, cellNamed } from '../test/places.ts';
import { answered, openedSession, packed, walked } from './ledger.ts';
import { type Measure, middleOf, must, timed } from './measure.ts';

const CHAIN = 120;
const CELLS = 4000;
const ROWS = 10_000;

type Cells = readonly (readonly [col: string, text: string])[];

const sheetOf = (rows: number, cellsOf: (row: number) => Cells): string => {
  const lines = Array.from({ length: rows }, (_, at) => {
    const cells = cellsOf(at + 1).map(([col, text]) => {
      return `<c r="${col}${at + 1}"${text.startsWith('<is>') ? ' t="inlineStr"' : ''}>${text}</c>`;
    });
    return `<row r="${at + 1}">${cells.join('')}</row>`;
  });
  return `<worksheet><sheetData>${lines.join('')}</sheetData></worksheet>`;
};

/** A1 leads through a chain of formulas in C to the edge of a table in K, and to as many others in E as asked. */
const chained = (others: number): string =>
  sheetOf(CELLS + 1, row => [
    ...(row === 1 ? [['A', '<v>1</v>'] as const] : []),
    ...(row <= CHAIN ? [['C', `<f>${row === 1 ? 'A1' : `C${row - 1}`}+1</f><v>${row + 1}</v>`] as const] : []),
    ...(row <= others ? [['E', `<f>A1+${row}</f><v>${row + 1}</v>`] as const] : []),
    row === 1 ? ['K', `<f>C${CHAIN}</f><v>${CHAIN + 1}</v>`] : ['J', `<v>${row}</v>`],
  ]);

function tableOver(others: number, of: string): readonly Measure[] {
  const text = chained(others);
  const session = openedSession(packed({ Plan: text }));
  const unavoidable = (): number => timed(() => walked(text));
  // Who reads whom is known before somebody makes a table.
  must(session.type(0, cellNamed('H1'), 'words'));
  const beside = 'walking the text once';
  const make = () => session.whatIfTable(0, blockNamed(`J1:K${CELLS + 1}`), { rowInput: '', colInput: 'A1' });
  return [
    {
      what: `a what-if table of ${CELLS} cells over ${CHAIN} formulas${of}`,
      beside,
      promised: { ms: 1000 },
      measure: () => ({ took: timed(() => answered(session, make)), unavoidable: unavoidable() }),
    },
    {
      what: 'a word typed while it stands',
      beside,
      promised: { ms: 50 },
      measure: () => {
        const typed = (at: number) => answered(session, () => session.type(0, cellNamed(`H${at + 2}`), 'words'));
        return { took: middleOf(50, at => timed(() => typed(at))), unavoidable: unavoidable() };
      },
    },
  ];
}

/** Ten thousand amounts with room beside them. */
const AMOUNTS = sheetOf(ROWS, row => [['B', `<v>${((row * 37) % 1000) + 0.5}</v>`]]);

/** A hundred thousand of them in two thousand groups. */
const GROUPED = sheetOf(100_000, row => [
  ['A', `<is><t>Shop ${(row * 7) % 2000}</t></is>`],
  ['B', `<v>${((row * 37) % 1000) + 0.5}</v>`],
]);

const tool = (
  name: string,
  given: Parameters<Session['books']>[3],
  what: string,
  [text, block] = [AMOUNTS, `B1:B${ROWS}`],
): Measure => ({
  what: `${what} beside ${text === AMOUNTS ? ROWS : 100_000} amounts`,
  beside: 'walking the text once',
  promised: { ms: 2000 },
  measure: () => {
    const session = openedSession(packed({ Plan: text }));
    must(session.type(0, cellNamed('H1'), 'words'));
    return {
      took: timed(() => answered(session, () => session.books(0, blockNamed(block), name, given))),
      unavoidable: timed(() => walked(text)),
    };
  },
});

export const measures: readonly Measure[] = [
  ...tableOver(0, ''),
  ...tableOver(1000, ' beside 1,000 others'),
  tool('vat', { rate: 20 }, 'VAT and the amount with it'),
  tool('rank', {}, 'rank and running total'),
  tool('repeats', {}, 'repeats marked'),
  tool('groups', {}, 'totals of 2,000 groups', [GROUPED, 'A1:B100000']),
  tool('figures', {}, 'quick figures', [GROUPED, 'A1:B100000']),
];
