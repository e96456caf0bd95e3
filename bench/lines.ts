/**
 * What rows, columns and looks cost on a large sheet with a formula in each row, in time and in memory, beside scanning the
 * sheet once and beside its text; and what they cost where much was typed.
 */

import type { Session } from '../src/main/session/index.ts';
import { blockNamed, cellNamed } from '../test/places.ts';
import { answered, inQuiet, ledger, openedSession, packed, walked } from './ledger.ts';
import { heldNow, type Measure, middlesOf, must, type Times, timed } from './measure.ts';

const TYPED = 500;
const UNTOUCHED = 700;
const RUNS = 3;
const MORE_ROWS = 30;

const shift = (session: Session, row: number, insert = true): void =>
  answered(session, () => session.shiftLines(0, 'row', row, 1, insert));

const takeBack = (session: Session): void => answered(session, () => session.undo(session.changes()[0]?.id ?? 0));

/** Taken back at once, so that every run finds the same sheet. */
function deleted(session: Session, row: number): number {
  const took = timed(() => shift(session, row, false));
  takeBack(session);
  return took;
}

function onTypedRows(): Measure {
  return {
    what: 'a row deleted that was typed in',
    beside: 'deleting any other row',
    promised: { times: 1.5 },
    measure: () => {
      const session = openedSession(packed({ Ledger: ledger() }));
      for (let at = 0; at < 10; at++) {
        answered(session, () => session.type(0, cellNamed(`${'ABCDEFGHIJ'[at]}${TYPED}`), String(at)));
      }
      deleted(session, UNTOUCHED);
      return middlesOf(5, () => [deleted(session, TYPED), deleted(session, UNTOUCHED)]);
    },
  };
}

/** What only moved is not kept for each change that moved it. */
function afterPaste(): Measure {
  return {
    what: 'what each further row adds after 100,000 cells pasted',
    beside: "the sheet's text",
    promised: { times: 0.5 },
    unit: 'MB',
    measure: async () => {
      const text = ledger({ rows: 10_000 });
      const session = openedSession(packed({ Ledger: text }));
      const copied = must(session.copy(0, blockNamed('A1:J10000')));
      answered(session, () => session.paste(0, blockNamed('L1'), { text: copied.text }));
      // The first ones take the place of something that was kept.
      for (const row of [5, 6, 7]) shift(session, row);
      const first = await heldNow();
      for (const row of [8, 9, 10]) shift(session, row);
      return { took: ((await heldNow()) - first) / 3, unavoidable: text.length / 1e6 };
    },
  };
}

// ---- On 100,000 rows by 10 columns with a formula in each row --------------------------------------------------------------

/** One session for all of these: what is held after them is measured last. */
type Ground = { readonly session: Session; readonly scan: number; readonly text: number; readonly before: number };

let ground: Promise<Ground> | null = null;

async function large(): Promise<Ground> {
  const before = await heldNow();
  let text = ledger({ sums: true });
  const scan = Math.min(...Array.from({ length: 5 }, () => timed(() => walked(text))));
  const size = text.length / 1e6;
  const session = openedSession(packed({ Ledger: text }));
  text = '';
  // The first change reads the workbook's formulas, and another row change stands under those that are measured.
  answered(session, () => session.type(0, cellNamed('C10'), '5'));
  shift(session, 500);
  return { session, scan, text: size, before };
}

const onLarge = (what: string, times: number, measure: (session: Session) => number | Promise<number>): Measure => ({
  what,
  beside: 'scanning the sheet once',
  promised: { times },
  measure: async () => {
    ground ??= large();
    const { session, scan } = await ground;
    const took: number[] = [];
    for (let run = 0; run < RUNS; run++) took.push(await measure(session));
    return { took: Math.min(...took), unavoidable: scan };
  },
});

const onLargeHeld = (what: string, times: number, measure: (ground: Ground) => Promise<number>): Measure => ({
  what,
  beside: "the sheet's text",
  promised: { times },
  unit: 'MB',
  measure: async (): Promise<Times> => {
    ground ??= large();
    const found = await ground;
    return { took: await measure(found), unavoidable: found.text };
  },
});

const thenBack = (session: Session, change: () => void): number => {
  const took = timed(change);
  takeBack(session);
  return took;
};

const bold = (session: Session): void =>
  answered(session, () => session.format(0, blockNamed('C1:C1048576'), 'bold', true));

async function heldInQuiet(session: Session): Promise<number> {
  inQuiet(session);
  return heldNow();
}

export const measures: readonly Measure[] = [
  onLarge('a row put in beside 100,000 formulas', 10, session => thenBack(session, () => shift(session, 700))),
  onLarge('a row taken out there', 10, session => thenBack(session, () => shift(session, 800, false))),
  onLarge('its undo, another row change standing', 1, session => {
    shift(session, 700);
    inQuiet(session);
    return timed(() => takeBack(session));
  }),
  // The sheet as it was opened has come to rest by then.
  onLarge('a row put in after two others', 10, async session => {
    shift(session, 700);
    inQuiet(session);
    // Nothing is held any more for the turn in which it was let go.
    await new Promise(resolve => setTimeout(resolve, 10));
    const took = thenBack(session, () => shift(session, 800));
    takeBack(session);
    return took;
  }),
  onLarge('a whole column made bold there', 8, session => thenBack(session, () => bold(session))),
  onLargeHeld('what the program holds after all three', 8, async ({ session, before }) => {
    bold(session);
    return (await heldInQuiet(session)) - before;
  }),
  onLargeHeld('what the first further row adds to that', 0.05, async ({ session }) => {
    const first = await heldInQuiet(session);
    shift(session, 900);
    return (await heldInQuiet(session)) - first;
  }),
  onLargeHeld(`what each of ${MORE_ROWS} rows after it adds`, 0.05, async ({ session }) => {
    const first = await heldInQuiet(session);
    for (let n = 0; n < MORE_ROWS; n++) shift(session, 1000 + ((n * 7919) % 90_000));
    return ((await heldInQuiet(session)) - first) / MORE_ROWS;
  }),
  onLargeHeld('what the program holds then', 8, async ({ session, before }) => (await heldInQuiet(session)) - before),
  onTypedRows(),
  afterPaste(),
];
