/** A long day: what a typed value costs after very many others, and putting all of them back after a stop. */
import { listsSent } from '../src/bridge/changelist.ts';
import type { Session } from '../src/main/session/index.ts';
import { newWorkbook } from '../src/xlsx/files/blank.ts';
import { bytesOf, remade } from '../test/session.ts';
import { answered, openedSession } from './ledger.ts';
import { type Measure, middle, timed } from './measure.ts';

const cellOf = (at: number): string => `${'ABCDEFGHIJ'[at % 10]}${1 + Math.floor(at / 10)}`;

const typedLines = (count: number) =>
  Array.from({ length: count }, (_, at) => ({ call: 'type', args: [0, cellOf(at), String(at)], made: [at + 1] }));

/** What typing a value takes, with what crosses to the page after each. */
function typedInto(session: Session): number {
  const send = listsSent();
  const times = Array.from({ length: 60 }, (_, at) =>
    timed(() => {
      answered(session, () => session.type(0, { row: at + 1, col: 12 }, '7'), { row: at + 1 });
      JSON.stringify(send({ changes: session.changes() }, false));
    }),
  );
  return middle(times.slice(20));
}

const opened = (count: number): Session =>
  openedSession(bytesOf({ Sheet1: Object.fromEntries(Array.from({ length: count }, (_, at) => [cellOf(at), at])) }));

function worked(count: number): Session {
  const session = openedSession(newWorkbook());
  remade(session, typedLines(count));
  // It lies on no disk.
  session.readOnly = false;
  return session;
}

const LIST = 20_000;

/** Sorted by five columns, then a row put in a hundred times. */
const listLines = [
  ...Array.from('ABCDE', column => ['quickSort', `A1:J${LIST + 1}`, `${column}2`, false] as const),
  ...Array.from({ length: 100 }, (_, at) => ['shiftLines', 'row', 5 + at * 13, 1, true] as const),
].map(([call, ...args], at) => ({ call, args: [0, ...args], made: [at + 1] }));

function list(): Session {
  const heads = Array.from('ABCDEFGHIJ', column => [`${column}1`, `Head ${column}`] as const);
  const cells = Array.from({ length: LIST * 10 }, (_, at) => [cellOf(at + 10), (at * 7919) % 20_011] as const);
  return openedSession(bytesOf({ Sheet1: Object.fromEntries([...heads, ...cells]) }));
}

export const measures: readonly Measure[] = [
  {
    what: 'a value typed after 20,000 others',
    beside: 'one typed where the file has those',
    promised: { times: 1.5 },
    measure: () => ({ unavoidable: typedInto(opened(20_000)), took: typedInto(worked(20_000)) }),
  },
  {
    what: '5,000 typed values put back after a stop',
    beside: 'their lines read',
    promised: { ms: 5000 },
    measure: () => {
      const lines = typedLines(5000);
      const text = lines.map(line => JSON.stringify(line));
      const session = openedSession(newWorkbook());
      return {
        unavoidable: timed(() => text.map(line => JSON.parse(line))),
        took: timed(() => remade(session, lines)),
      };
    },
  },
  {
    what: '20,000 rows sorted 5 times, 100 put in, put back',
    beside: 'one sort',
    promised: { ms: 60_000 },
    measure: () => {
      const made = (lines: readonly unknown[]) => {
        const session = list();
        return timed(() => {
          if (remade(session, lines).missing > 0) throw new Error('bench: not all of it was put back');
        });
      };
      return { unavoidable: made(listLines.slice(0, 1)), took: made(listLines) };
    },
  },
];
