/**
 * A person's work in two workbooks with hundreds of thousands of formulas, each written out: typed into at once after it opened, a
 * row put in, sorted, saved. All of it in one session, in the memory that a computer with less than 15 GB gives.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Session, SessionAnswer } from '../src/main/session/index.ts';
import { sheetRows, sheetView } from '../src/main/sheets/index.ts';
import { blockNamed, cellNamed } from '../test/places.ts';
import { sessionOver } from '../test/session.ts';
import { ORDERS, orders, thirty } from './largebooks.ts';
import { answered } from './ledger.ts';
import { type Measure, middle, must, timed, turn } from './measure.ts';

type Step = readonly [what: string, ms: number, take: (session: Session) => number];

const changed = (session: Session, change: () => SessionAnswer): number => timed(() => answered(session, change));

const typed = (session: Session, ref: string, value: string): number =>
  changed(session, () => session.type(0, cellNamed(ref), value));

const saved = (session: Session): number => timed(() => must({ ok: session.save().saved }));

const rowIn = (session: Session): number => changed(session, () => session.shiftLines(0, 'row', 50, 1, true));

const sorted = (session: Session): number => {
  const wanted = { keys: [{ at: 1, descending: false }], headings: true, matchCase: false, across: false };
  // One row was put in.
  return changed(session, () => session.sort(0, blockNamed(`A1:G${ORDERS + 2}`), wanted) as SessionAnswer);
};

/** What a person does in a workbook one after another; `column` holds what its formulas read. */
function worked(name: string, make: () => Uint8Array, column: string, steps: readonly Step[]): readonly Measure[] {
  let folder = '';
  let session: Session | null = null;
  const first: Step = [
    `${name}: its first rows on the screen`,
    5000,
    () => {
      folder = mkdtempSync(join(tmpdir(), 'calvora-large-'));
      const bytes = make();
      return timed(() => {
        session = sessionOver(join(folder, `${name}.xlsx`), bytes);
        sheetView(session.prep, 0, 1);
        sheetRows(session.prep, 0, 1, 60);
      });
    },
  ];
  const later: Step = [
    '  a later one',
    1000,
    opened => middle([3, 700, 9000].map(row => typed(opened, `${column}${row}`, '1005'))),
  ];
  const all = [first, steps[0]!, later, ...steps.slice(1)];
  return all.map(([what, ms, take], at) => ({
    what,
    beside: 'the promise',
    promised: { ms },
    measure: async () => {
      const took = take(session!);
      await turn();
      if (at === all.length - 1) {
        session = null;
        rmSync(folder, { recursive: true });
      }
      return { took, unavoidable: ms };
    },
  }));
}

export const measures: readonly Measure[] = [
  ...worked('Orders', orders, 'B', [
    ['  a value typed at once after that', 3000, session => typed(session, 'B10', '1005')],
    ['  a row put in', 10_000, rowIn],
    ['  a save', 6000, saved],
    ['  a sort by the second column', 20_000, sorted],
    ['  a save after that', 15_000, saved],
  ]),
  ...worked('Thirty', thirty, 'B', [
    ['  a value typed at once after that', 8000, session => typed(session, 'B10', '1005')],
    ['  a row put in', 10_000, rowIn],
    ['  a save', 6000, saved],
  ]),
];
