/** Whole columns formatted and 100,000 cells copied, pasted and moved, up to the screen's rows read again. */

import type { SessionAnswer } from '../src/main/session/index.ts';
import { blockNamed, cellNamed } from '../test/places.ts';
import { answered, ledger, openedSession, packed, walked } from './ledger.ts';
import { compared, type Measure, middleOf, must, timed } from './measure.ts';

const text = ledger();
const session = openedSession(packed({ Ledger: text }));
// The first change reads the workbook's formulas, which is measured with typing.
answered(session, () => session.type(0, cellNamed('C10'), '5'));

const BLOCK = 'A1:J10000';
const COLUMN = 'C1:C1048576';
const plain = Array.from({ length: 10_000 }, (_, row) => Array(10).fill(row).join('\t')).join('\n');

/** `prepare` puts in what the change is made on, and is not measured. */
const within = (what: string, change: () => SessionAnswer, prepare: () => void = () => {}): Measure => ({
  what,
  beside: 'walking the text once',
  promised: { ms: 1000 },
  measure: compared(3, {
    before: () => {
      if (session.changes().length > 0) must(session.undoAll());
      prepare();
    },
    work: () => answered(session, change),
    unavoidable: () => walked(text),
    short: true,
  }),
});

const typing = () => ({
  took: middleOf(20, at => timed(() => answered(session, () => session.type(0, cellNamed('C20000'), `${at}`)))),
  unavoidable: timed(() => walked(text)),
});

/** Rows in no order: sorted, sifted and coloured from here on. */
const shuffled = Array.from({ length: 10_000 }, (_, row) => `${(row * 7919) % 10_007}\tName ${(row * 31) % 997}`).join(
  '\n',
);
const LIST = 'A1:J10001';
/** Beside the sheet's own rows: over all 100,000 of them the buttons of a sift would reach down, as in Excel. */
const ALONE = 'L1:U10001';
const sortedBy = { keys: [{ at: 1, descending: false }], headings: true, matchCase: false, across: false };

const undone = (): SessionAnswer => session.undo(session.changes()[0]?.id ?? 0);

export const measures: readonly Measure[] = [
  within('a whole column filled with a colour', () => session.format(0, blockNamed(COLUMN), 'fill', 'FFFF00')),
  within('a whole column at 14 points', () => session.format(0, blockNamed(COLUMN), 'fontSize', 14)),
  within('a whole column emptied', () => session.clear(0, blockNamed(COLUMN))),
  within('100,000 cells copied and pasted', () => {
    const copied = must(session.copy(0, blockNamed(BLOCK)));
    return session.paste(0, blockNamed('A60001'), { text: copied.text });
  }),
  within('100,000 cells of text pasted', () => session.paste(0, blockNamed('A60001'), { text: plain })),
  within(
    '10,000 rows by 10 columns sorted',
    () => session.sort(0, blockNamed(LIST), sortedBy) as SessionAnswer,
    () => answered(session, () => session.paste(0, blockNamed('A2'), { text: shuffled })),
  ),
  within('every third of 10,000 rows kept in sight, and coloured', () => {
    must(
      session.paste(0, blockNamed('L2'), {
        text: shuffled.replaceAll(/\tName \d+/g, (_, at: number) => `\t${at % 3}`),
      }),
    );
    must(session.siftButtons(0, blockNamed(ALONE)));
    must(session.siftColumn(0, cellNamed('M1'), { kind: 'values', values: ['1'], dates: [], blank: false }));
    return session.format(0, blockNamed('L2:U10001'), 'fill', 'FFFF00');
  }),
  within('100,000 cells moved', () => {
    const copied = must(session.copy(0, blockNamed(BLOCK), { cut: true }));
    return session.paste(0, blockNamed('A100001'), { text: copied.text });
  }),
  {
    what: 'a value typed after that',
    beside: 'walking the text once',
    promised: { ms: 50 },
    measure: typing,
  },
  {
    what: 'and taken back',
    beside: 'walking the text once',
    promised: { ms: 50 },
    measure: () => ({
      took: middleOf(20, () => timed(() => answered(session, undone))),
      unavoidable: timed(() => walked(text)),
    }),
  },
  {
    what: 'a value typed beside 100,000 cells that one formula fills',
    beside: 'walking the text once',
    promised: { ms: 50 },
    measure: () => {
      must(session.undoAll());
      answered(session, () => session.type(0, cellNamed('L1'), '=SEQUENCE(100000)'));
      return typing();
    },
  },
  {
    what: 'a value typed after 10,000 formulas pasted',
    beside: 'walking the text once',
    promised: null,
    measure: () => {
      must(session.undoAll());
      answered(session, () => session.type(0, cellNamed('L1'), '=SUM(A1:I1)'));
      const copied = must(session.copy(0, blockNamed('L1')));
      answered(session, () => session.paste(0, blockNamed('L1:L10000'), { text: copied.text }));
      return typing();
    },
  },
];
