/**
 * What a change costs, from the key press to the screen's rows read again, on a large sheet and among many: what a change
 * does not touch is not done again, so each stays below walking the text once.
 */

import type { Session } from '../src/main/session/index.ts';
import { sheetRows } from '../src/main/sheets/index.ts';
import { blockNamed, cellNamed } from '../test/places.ts';
import { answered, inQuiet, ledger, openedSession, packed, walked } from './ledger.ts';
import { type Measure, middle, middleOf, middlesOf, timed } from './measure.ts';

const typed = (session: Session, row: number, value: number, { sheet = 0, column = 'C' } = {}): number =>
  timed(() =>
    answered(session, () => session.type(sheet, cellNamed(`${column}${row}`), String(value)), { sheet, row }),
  );

/** The measures share their session, in this order. */
function onLargeSheet(of: string, totals: boolean): readonly Measure[] {
  const text = ledger({ totals });
  const session = openedSession(packed({ Ledger: text }));
  // Whoever types sees the sheet.
  sheetRows(session.prep, 0, 1, 60);
  const unavoidable = (): number =>
    Math.min(
      timed(() => walked(text)),
      timed(() => walked(text)),
    );
  const beside = 'walking the text once';
  const besideWalk = (times: readonly number[]) => ({ took: middle(times), unavoidable: unavoidable() });
  return [
    {
      what: `the first value typed into ${of}`,
      beside,
      // Totals have to add up every cell once.
      promised: totals ? null : { ms: 50 },
      measure: () => {
        // The program reads ahead in the moment that a person needs from the first sight of the cells to the first key.
        inQuiet(session);
        return { took: typed(session, 10, 5), unavoidable: unavoidable() };
      },
    },
    {
      what: 'every later value',
      beside,
      promised: { ms: 50 },
      measure: () => besideWalk(Array.from({ length: 100 }, (_, at) => typed(session, 1000 + at * 900, at + 0.5))),
    },
    {
      what: 'a cell made bold',
      beside,
      promised: { times: 1 },
      measure: () =>
        besideWalk(
          [5, 6, 7].map(row =>
            timed(() => answered(session, () => session.format(0, blockNamed(`C${row}`), 'bold', true))),
          ),
        ),
    },
    {
      what: 'a change undone',
      beside,
      promised: { times: 1 },
      measure: () =>
        besideWalk(
          [1, 2, 3].map(() => timed(() => answered(session, () => session.undo(session.changes()[0]?.id ?? 0)))),
        ),
    },
  ];
}

/** Formulas over lists typed on the sheet, each with one answer. */
const ARRAYS = 1000;

/** What has to be worked out once is not worked out for every value typed after it. */
function besideOthers(): readonly Measure[] {
  const text = ledger();
  const session = openedSession(packed({ Ledger: text }));
  sheetRows(session.prep, 0, 1, 60);
  const values = (from: number): number => middleOf(30, at => typed(session, from + at, at));
  const unavoidable = (): number => timed(() => walked(text));
  return [
    {
      what: 'a value after a row was put in',
      beside: 'walking the text once',
      promised: { ms: 50 },
      measure: () => {
        answered(session, () => session.shiftLines(0, 'row', 50, 1, true));
        typed(session, 60, 5);
        return { took: values(100), unavoidable: unavoidable() };
      },
    },
    {
      what: 'a value beside 1,000 array formulas',
      beside: 'walking the text once',
      promised: { ms: 50 },
      measure: () => {
        for (let row = 1; row <= ARRAYS; row++) {
          answered(session, () => session.type(0, cellNamed(`M${row}`), `=SUM((C${row}:C${row + 9}>1)*1)`));
        }
        return { took: values(5000), unavoidable: unavoidable() };
      },
    },
    {
      what: 'its undo',
      beside: 'walking the text once',
      promised: { ms: 50 },
      measure: () => {
        const undo = () => timed(() => answered(session, () => session.undo(session.changes()[0]?.id ?? 0)));
        return { took: middleOf(10, undo), unavoidable: unavoidable() };
      },
    },
  ];
}

/** A formula leaves the run that Excel keeps as one, as often as not the one with the text of all. */
const onFilledColumn = (): Measure => ({
  what: 'one of 100,000 formulas filled down typed over',
  beside: 'a value typed beside it',
  // Both are a few milliseconds long.
  promised: { times: 1.5 },
  measure: () => {
    const session = openedSession(packed({ Ledger: ledger({ sums: 'filled' }) }));
    sheetRows(session.prep, 0, 1, 60);
    typed(session, 10, 5);
    typed(session, 10, 5, { column: 'J' });
    return middlesOf(60, at => {
      const row = at % 2 === 0 ? 1 + at / 2 : 1000 + at * 900;
      return [typed(session, row, row, { column: 'J' }), typed(session, row, row)];
    });
  },
});

const SHEETS = 200;

function amongMany(): readonly Measure[] {
  const texts = Array.from({ length: SHEETS }, (_, at) => ledger({ rows: 200, sums: true, seed: at + 1 }));
  const session = openedSession(packed(Object.fromEntries(texts.map((text, at) => [`Sheet${at + 1}`, text]))));
  return [
    {
      what: 'a value among 200 sheets that all changed',
      beside: 'walking every text once',
      promised: { times: 1 },
      measure: () => {
        for (let sheet = 0; sheet < SHEETS; sheet++) typed(session, 3, 5, { sheet });
        const took = middleOf(20, at => typed(session, 20, at, { sheet: at * 9 }));
        return { took, unavoidable: timed(() => texts.map(text => walked(text))) };
      },
    },
  ];
}

export const measures: readonly Measure[] = [
  ...onLargeSheet('100,000 rows by 10', false),
  ...onLargeSheet('the same with a total under each column', true),
  ...besideOthers(),
  onFilledColumn(),
  ...amongMany(),
];
