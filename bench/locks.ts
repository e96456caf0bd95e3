/** What a lock costs whoever types into the cells that it leaves free, and how long a password takes to be checked. */

import { railOf } from '../src/main/session/steps.ts';
import { sheetRows } from '../src/main/sheets/index.ts';
import { done, spun } from '../src/xlsx/files/rounds.ts';
import { EVERY_CELL } from '../src/xlsx/read/areas.ts';
import type { Area } from '../src/xlsx/read/types.ts';
import { newHash, opens } from '../src/xlsx/tools/locks.ts';
import { blockNamed, cellNamed } from '../test/places.ts';
import { answered, ledger, openedSession, packed } from './ledger.ts';
import { compared, type Measure, middlesOf, timed } from './measure.ts';

const text = ledger();
const ROUNDS = 100_000;

/** A sheet whose column C is free, locked or not. */
function opened(locked: boolean) {
  const session = openedSession(packed({ Ledger: text }));
  sheetRows(session.prep, 0, 1, 60);
  answered(session, () => session.format(0, blockNamed('C1:C9000'), 'locked', false));
  if (locked) answered(session, () => session.lockSheet(0, { allow: ['deleteRows', 'insertHyperlinks'] }));
  const typed = (row: number) =>
    timed(() => answered(session, () => session.type(0, cellNamed(`C${row}`), String(row / 2)), { sheet: 0, row }));
  typed(2);
  return { session, typed };
}

const [free, locked] = [opened(false), opened(true)];
const hash = done(newHash('a password'));

export const measures: readonly Measure[] = [
  {
    what: 'a value typed into a free cell of a locked sheet',
    beside: 'the same on a sheet not locked',
    promised: { times: 1.1 },
    measure: () => middlesOf(200, at => [locked.typed(at * 40 + 10), free.typed(at * 40 + 10)]),
  },
  {
    what: 'a password checked',
    beside: 'its rounds alone',
    promised: { times: 1.3 },
    measure: compared(5, {
      work: () => done(opens('a password', { hash, legacy: false })),
      unavoidable: () => done(spun(new Uint8Array(64), ROUNDS, 'sha512', 'after')),
    }),
  },
  {
    what: 'every cell of a sheet judged by its lock',
    beside: 'one cell judged',
    promised: { more: 1 },
    measure: () => {
      const rail = railOf(locked.session);
      const judged = (area: Area) => timed(() => rail.lockStops(0, 'link', area));
      const unavoidable = judged({ top: 9, left: 9, bottom: 9, right: 9 });
      return { took: judged(EVERY_CELL), unavoidable };
    },
  },
];
