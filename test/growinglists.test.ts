/**
 * Lists as people keep them for weeks: records typed and pasted under them, between sorts, sifts, saves and changes taken back, at
 * random from a seed. No record is ever torn apart, and what reads the list holds all of them.
 */

import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Session } from '../src/main/session/index.ts';
import { type Random, randomFrom } from './mixes.ts';
import { blockNamed, cellNamed } from './places.ts';
import { why } from './refusals.ts';
import { bytesOf, folderFor, sessionOver, shown } from './session.ts';
import { tableOn, tableSheet } from './tables.ts';

const SEED = Number(process.env['CALVORA_SEED'] ?? 1);
const LISTS = 12;
const STEPS = 14;

/** A record's number, twice that, and the same worked out. */
const TWICE = 'T[[#This Row],[Id]]*2';
const column = (id: number, name: string, more = ''): string =>
  `<tableColumn id="${id}" name="${name}">${more}</tableColumn>`;
const TABLE = `<table xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main" id="1" name="T" displayName="T" ref="A1:C4" totalsRowShown="0"><autoFilter ref="A1:C4"/><tableColumns count="3">${column(1, 'Id')}${column(2, 'Typed')}${column(3, 'Twice', `<calculatedColumnFormula>${TWICE}</calculatedColumnFormula>`)}</tableColumns></table>`;

const opened = (): Uint8Array =>
  bytesOf(
    {
      List: tableSheet({
        ...{ A1: 'Id', B1: 'Typed', C1: 'Twice', A2: 1, A3: 2, A4: 3, B2: 2, B3: 4, B4: 6 },
        ...{ C2: [TWICE, 2], C3: [TWICE, 4], C4: [TWICE, 6], E1: ['SUM(T[Twice])', 12] },
      }),
    },
    tableOn(TABLE),
  );

const lastRow = (session: Session): number => session.siftsOn(0)[0]!.area.bottom;

const sifted = (session: Session, random: Random): string | null =>
  why(
    session.siftColumn(0, cellNamed('A1'), {
      kind: 'custom',
      and: true,
      conditions: [{ op: 'greaterThan', val: String(random.below(6)) }],
    }),
  );

test('lists grow between sorts, sifts and saves, and keep each record whole', t => {
  const folder = folderFor(t);
  for (let seed = SEED; seed < SEED + LISTS; seed++) {
    const random = randomFrom(seed);
    let session = sessionOver(join(folder, `${seed}.xlsx`), opened());
    let count = 3;
    const done: string[] = [];
    const steps: readonly (readonly [what: string, step: () => string | null])[] = [
      [
        'typed',
        () => {
          const row = lastRow(session) + 1;
          const id = ++count;
          return (
            why(session.type(0, cellNamed(`A${row}`), String(id))) ??
            why(session.type(0, cellNamed(`B${row}`), String(2 * id)))
          );
        },
      ],
      [
        'pasted',
        () => {
          const ids = [++count, ++count];
          const text = ids.map(id => `${id}\t${2 * id}\r\n`).join('');
          return why(session.paste(0, blockNamed(`A${lastRow(session) + 1}`), { text }));
        },
      ],
      [
        'sorted',
        () =>
          why(
            session.quickSort(0, blockNamed('B2'), cellNamed(random.pick(['A2', 'B2', 'C2'])), random.below(2) === 0),
          ),
      ],
      ['sifted', () => sifted(session, random)],
      ['cleared', () => (session.siftsOn(0)[0]!.sifted.length > 0 ? why(session.siftClear(0, cellNamed('A1'))) : null)],
      [
        'a row put in',
        () => {
          const at = 2 + random.below(lastRow(session) - 1);
          const id = ++count;
          return (
            why(session.shiftLines(0, 'row', at, 1, true)) ??
            why(session.type(0, cellNamed(`A${at}`), String(id))) ??
            why(session.type(0, cellNamed(`B${at}`), String(2 * id)))
          );
        },
      ],
      [
        'saved and opened',
        () => {
          session.save();
          session = sessionOver(join(folder, `${seed}-${done.length}.xlsx`), readFileSync(session.path));
          return null;
        },
      ],
    ];
    for (let at = 0; at < STEPS; at++) {
      const [what, step] = random.pick(steps);
      done.push(what);
      const says = `${seed}: ${done.join(', ')}`;
      assert.equal(step(), null, says);
      const ids: number[] = [];
      for (let row = 2; row <= lastRow(session); row++) {
        const [id, typed, twice] = [...'ABC'].map(col => shown(session, `${col}${row}`));
        assert.deepEqual([typed, twice], [String(2 * Number(id)), String(2 * Number(id))], `row ${row} of ${says}`);
        ids.push(Number(id));
      }
      assert.deepEqual(
        ids.toSorted((a, b) => a - b),
        Array.from({ length: count }, (_, one) => one + 1),
        says,
      );
      const total = session.prep.reader
        .rows(0, 1, lastRow(session))
        .flatMap(({ cells }) => cells)
        .find(({ cell }) => cell.col === 5);
      assert.equal(total?.shown?.text, String(count * (count + 1)), says);
    }
    session.save();
    while (session.changes()[0]) assert.equal(why(session.undo(session.changes()[0]!.id)), null, `${seed} taken back`);
    assert.equal(session.rail?.parts().size ?? 0, 0);
  }
});
