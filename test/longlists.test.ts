/**
 * Nothing goes through a list once for each member of a list: with four times as much of anything, no step of a person takes
 * ten times as long. Timed by what this thread works, and what seems to grow is measured twice more: noise passes.
 */

import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Session } from '../src/main/session/index.ts';
import { LONG_LISTS, list, sheet } from './longlists.ts';
import { blockNamed, cellNamed } from './places.ts';
import { bytesOf, folderFor, sessionOver } from './session.ts';

const STEPS: Readonly<Record<string, (session: Session) => unknown>> = {
  'a row put in': session => session.shiftLines(0, 'row', 4, 1, true),
  'a sort': session => session.quickSort(0, blockNamed('A5'), cellNamed('A5'), true),
  'a copy of the sheet': session => session.copySheet(0),
  'a value typed after it': session => session.type(0, cellNamed('A3'), '10'),
  'a cell moved': session => session.drag(0, blockNamed('A2'), blockNamed('Z2')),
  'Ctrl+End': session => session.lastCell(0),
  'every column fitted': session => session.fitCols(0, blockNamed('A1:XFD1')),
};

type Answer = { readonly ok: boolean; readonly why?: string };

const sorted = (session: Session, at: number): Answer =>
  session.quickSort(0, blockNamed(at % 2 ? 'A5' : 'D5'), cellNamed(at % 2 ? 'A5' : 'D5'), at % 2 === 1);

/** Changes that stand on a list of some hundred rows: how many at first, and how each is made. */
const CHANGES: Readonly<Record<string, readonly [n: number, make: (session: Session, at: number) => Answer]>> = {
  'values typed': [125, (session, at) => session.type(0, cellNamed(`F${at}`), String(at))],
  'formulas typed': [75, (session, at) => session.type(0, cellNamed(`F${at}`), `=A${(at % 20) + 1}+${at}`)],
  'fills changed': [50, (session, at) => session.format(0, blockNamed(`F${at}`), 'fill', String(100_000 + at))],
  'rows put in': [25, session => session.shiftLines(0, 'row', 5, 1, true)],
  'names made': [
    100,
    (session, at) => session.setName(null, { name: `M_${at}`, text: `=Sheet!$A$${at}`, scope: -1, comment: '' }),
  ],
  'notes made': [25, (session, at) => session.note(0, cellNamed(`F${at}`), { words: `n${at}`, shown: false })],
  'shapes made': [25, (session, at) => session.shape(0, cellNamed(`F${at}`), 'ellipse')],
  'sheets copied': [6, session => session.copySheet(0)],
  'rows grouped': [
    25,
    (session, at) => session.outline(0, blockNamed(`A${at * 4}:A${at * 4 + 1}`), { axis: 'row', how: 'group' }),
  ],
  'cells joined': [50, (session, at) => session.join(0, blockNamed(`F${at}:G${at}`))],
  'rows pasted': [
    50,
    (session, at) => {
      const copied = session.copy(0, blockNamed('A1:D1'));
      return copied.ok ? session.paste(0, blockNamed(`H${at}`), { text: copied.text }) : copied;
    },
  ],
  sorts: [4, sorted],
  'rows put in after two sorts': [
    20,
    (session, at) => (at < 3 ? sorted(session, at) : session.shiftLines(0, 'row', 50, 1, true)),
  ],
};

/** Milliseconds under which nobody waits, and those that any step may take for other reasons. */
const NOTICED = 100;
const ALWAYS = 5;
/** No noise takes as long. */
const CERTAIN = 3000;

const TIMES_AS_MUCH = 4;
const TIMES_AS_LONG = 10;

type Taken = Map<string, number>;

/** Opens a workbook with so many, and keeps the least that each step took so far. */
type Measure = (n: number, least: Taken) => void;

function timed(session: Session, least: Taken): void {
  for (const [step, take] of Object.entries(STEPS)) {
    const start = process.threadCpuUsage();
    take(session);
    const ms = process.threadCpuUsage(start).user / 1000;
    least.set(step, Math.min(ms, least.get(step) ?? ms));
  }
}

/** The steps that grow faster than their list: one measured three times, and too long each time. */
function grown(n: number, measure: Measure): readonly string[] {
  const [few, many]: readonly [Taken, Taken] = [new Map(), new Map()];
  let found: readonly string[] = [];
  const isInDoubt = (): boolean => found.length > 0 && Math.max(...many.values()) < CERTAIN;
  for (let run = 0; run < 3 && (run === 0 || isInDoubt()); run++) {
    measure(n, few);
    measure(n * TIMES_AS_MUCH, many);
    found = [...many].flatMap(([step, ms]) => {
      const before = few.get(step)!;
      return ms > NOTICED && ms > TIMES_AS_LONG * Math.max(before, ALWAYS)
        ? [`${step} takes ${Math.round(ms)} ms, and ${Math.round(before)} with a quarter of them`]
        : [];
    });
  }
  return found;
}

for (const [what, [n, make]] of Object.entries(LONG_LISTS)) {
  test(`a file with four times as much never takes ten times as long: ${what}`, t => {
    const path = join(folderFor(t), 'Long.xlsx');
    const found = grown(n, (count, least) => {
      const [sheets, made] = make(count);
      timed(sessionOver(path, bytesOf(typeof sheets === 'string' ? { Sheet: sheets } : sheets, made)), least);
    });
    assert.deepEqual(found, []);
  });
}

const LISTED = bytesOf({ Sheet: sheet('', list(500)) });

for (const [what, [n, make]] of Object.entries(CHANGES)) {
  test(`four times as many changes never make the next ten times as long: ${what}`, t => {
    const path = join(folderFor(t), 'Changed.xlsx');
    const found = grown(n, (count, least) => {
      const session = sessionOver(path, LISTED, { userName: 'Ada' });
      for (let at = 1; at <= count; at++) {
        const answer = make(session, at);
        assert.ok(answer.ok, answer.why);
      }
      timed(session, least);
    });
    assert.deepEqual(found, []);
  });
}
