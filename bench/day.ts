/**
 * A whole working day in one session: what is typed, put in and saved at its end costs what it did in its first minute, with
 * every change still on the list. The other topics each begin with a fresh workbook.
 */

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Session, SessionAnswer } from '../src/main/session/index.ts';
import { blockNamed, cellNamed } from '../test/places.ts';
import { sessionOver } from '../test/session.ts';
import { answered, inQuiet, ledger, openedSession, packed } from './ledger.ts';
import { heldNow, type Measure, middle, must, timed, turn } from './measure.ts';

const ROWS = 20_000;

// ---- Typing, rows put in and saves ------------------------------------------------------------------------------------------

const ROUNDS = 50;
const TYPED = 400;
const ROWS_IN = 2;
/** So many rounds at either end are held against each other. */
const ENDS = 5;

type Day = {
  readonly typed: readonly number[];
  readonly rowsIn: readonly number[];
  readonly saves: readonly number[];
  /** What the program holds after the first round, and after the last. */
  readonly held: readonly [first: number, last: number];
};

let day: Promise<Day> | null = null;

async function worked(): Promise<Day> {
  const before = await heldNow();
  const folder = mkdtempSync(join(tmpdir(), 'calvora-day-'));
  try {
    const session = sessionOver(join(folder, 'Ledger.xlsx'), packed({ Ledger: ledger({ rows: ROWS, sums: true }) }));
    inQuiet(session);
    const [typed, rowsIn, saves]: [number[], number[], number[]] = [[], [], []];
    const held: number[] = [];
    const change = async (times: number[], make: () => SessionAnswer, row = 1): Promise<void> => {
      times.push(timed(() => answered(session, make, { row })));
      await turn();
    };
    for (let round = 0; round < ROUNDS; round++) {
      for (let at = 0; at < TYPED; at++) {
        const row = 1 + ((round * 7919 + at) % ROWS);
        await change(typed, () => session.type(0, cellNamed(`${'BCDE'[at % 4]}${row}`), String((round + at) / 4)), row);
      }
      for (let at = 0; at < ROWS_IN; at++) {
        await change(rowsIn, () => session.shiftLines(0, 'row', 2 + ((round * 1201 + at * 97) % ROWS), 1, true));
      }
      saves.push(timed(() => must({ ok: session.save().saved })));
      inQuiet(session);
      if (round === 0 || round === ROUNDS - 1) held.push((await heldNow()) - before);
    }
    return { typed, rowsIn, saves, held: [held[0]!, held[1]!] };
  } finally {
    rmSync(folder, { recursive: true });
  }
}

/** The first row put in after much was typed takes longer than the next: what is waited for in all is what counts. */
const onAverage = (times: readonly number[]): number => times.reduce((sum, one) => sum + one, 0) / times.length;

/** The last rounds' times beside the first ones'. */
const atTheEnd = (what: string, timesOf: (day: Day) => readonly number[], each: number): Measure => ({
  what,
  beside: 'the same in the first minutes',
  promised: { times: 1.5 },
  measure: async () => {
    day ??= worked();
    const times = timesOf(await day);
    return { took: onAverage(times.slice(-ENDS * each)), unavoidable: onAverage(times.slice(0, ENDS * each)) };
  },
});

// ---- Sorts, and rows put in after them --------------------------------------------------------------------------------------

const SORTS = 5;

type Sorted = { readonly session: Session; readonly kept: readonly number[] };

let sorted: Promise<Sorted> | null = null;

async function sortedAgain(): Promise<Sorted> {
  const session = openedSession(packed({ Ledger: ledger({ rows: ROWS }) }));
  answered(session, () => session.type(0, cellNamed('C10'), '5'));
  inQuiet(session);
  const kept: number[] = [];
  let held = await heldNow();
  for (let at = 1; at <= SORTS; at++) {
    const wanted = { keys: [{ at, descending: false }], headings: true, matchCase: false, across: false };
    answered(session, () => session.sort(0, blockNamed(`A1:J${ROWS}`), wanted) as SessionAnswer);
    inQuiet(session);
    const now = await heldNow();
    kept.push(now - held);
    held = now;
  }
  return { session, kept };
}

async function rowIn(session: Session, row: number): Promise<number> {
  const took = timed(() => answered(session, () => session.shiftLines(0, 'row', row, 1, true)));
  inQuiet(session);
  await turn();
  return took;
}

const onSorted = (
  what: string,
  limit: number,
  unit: 'ms' | 'MB',
  measure: (sorted: Sorted) => number | Promise<number>,
): Measure => ({
  what,
  beside: 'the promise',
  promised: unit === 'ms' ? { ms: limit } : { times: 1 },
  unit,
  measure: async () => {
    sorted ??= sortedAgain();
    return { took: await measure(await sorted), unavoidable: limit };
  },
});

export const measures: readonly Measure[] = [
  onSorted('what the first sort of 20,000 rows by 10 keeps', 30, 'MB', ({ kept }) => kept[0]!),
  onSorted('what each of four further ones keeps', 15, 'MB', ({ kept }) => Math.max(...kept.slice(1))),
  onSorted('a row put in after those', 500, 'ms', async ({ session }) => {
    const took: number[] = [];
    for (const row of [700, 12_000, 40, 3000, 19_000]) took.push(await rowIn(session, row));
    return middle(took);
  }),
  onSorted('what each further row keeps', 1, 'MB', async ({ session }) => {
    const before = await heldNow();
    for (let at = 0; at < 10; at++) await rowIn(session, 500 + at * 1900);
    return ((await heldNow()) - before) / 10;
  }),
  atTheEnd('a value typed at the end of a day', ({ typed }) => typed, TYPED),
  atTheEnd('a row put in then', ({ rowsIn }) => rowsIn, ROWS_IN),
  atTheEnd('a save then', ({ saves }) => saves, 1),
  {
    what: 'what the program holds then',
    beside: 'after the first minutes',
    promised: { times: 2 },
    unit: 'MB',
    measure: async () => {
      day ??= worked();
      const [unavoidable, took] = (await day).held;
      return { took, unavoidable };
    },
  },
];
