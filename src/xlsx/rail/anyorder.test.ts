/**
 * Changes taken back in any order: what is left is always what the others make of the opened file. A few cells and many mixes
 * find most; real workbooks have the rest.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { madeRail, typeInto } from '../../../test/rail.ts';
import { corpusTest } from '../../../test/shared.ts';
import { takenBackInAnyOrder } from '../../../test/whowrote.ts';
import { parseRange } from '../read/sheet.ts';
import { openWorkbook } from '../read/workbook.ts';
import type { Rail } from './index.ts';
import type { RailResult } from './types/entries.ts';

const SEED = Number(process.env['CALVORA_SEED'] ?? 1);
/** As in the other tests over real workbooks: 1 takes every one. */
const EVERY = Number(process.env['CALVORA_EVERY'] ?? 12);
const ONLY = process.env['CALVORA_BOOK'];
const MIXES = Number(process.env['CALVORA_MIXES'] ?? 150);

const BOOK = {
  One: { A1: 1, B1: { xml: '<c r="B1" s="1"><v>0.5</v></c>' }, A2: ['A1*2', 2], B2: 'words' },
  Two: { A1: 5, B1: ['One!A1+A1', 6] },
} as const;
const JOINED = { after: { Two: '<mergeCells><mergeCell ref="A2:B2"/></mergeCells>' } };

test('what was there before a change is there again without it', () => {
  const at = (ref: string) => parseRange(ref)!;
  const pasted = (rail: Rail, ref: string, v: number) =>
    rail.paste(0, at(ref).top, at(ref).left, [Array(2).fill({ value: { kind: 'n', v } })]);
  type Step = (rail: Rail) => RailResult | { readonly ok: boolean };
  const typed =
    (ref: string, text: string): Step =>
    rail =>
      typeInto(rail, ref, text);
  const emptied =
    (ref: string): Step =>
    rail =>
      rail.clear(0, at(ref));
  /** The changes, those taken back by their places, and what A1 and B1 hold after each. */
  const cases: readonly (readonly [steps: readonly Step[], back: readonly number[], held: readonly string[]])[] = [
    [
      [typed('A1', '1'), typed('A1', '2')],
      [1, 0],
      ['1 ', 'opened '],
    ],
    [
      [typed('A1', '1'), typed('A1', 'opened')],
      [1, 0],
      ['1 ', 'opened '],
    ],
    [
      [rail => pasted(rail, 'A1', 7), typed('A1', '2')],
      [1, 0],
      ['7 7', 'opened '],
    ],
    [
      [typed('D9', '5'), rail => rail.move(0, at('D9'), 1, 1), typed('A1', '2')],
      [2, 1],
      ['5 ', 'opened '],
    ],
    [
      [emptied('A1'), typed('B1', '1'), emptied('A1:B1')],
      [2, 0, 1],
      [' 1', 'opened 1', 'opened '],
    ],
    // Out of turn.
    [
      [typed('B1', '1'), rail => pasted(rail, 'A1', 7), emptied('A1:B1')],
      [1, 2, 0],
      [' ', 'opened 1', 'opened '],
    ],
    [
      [rail => pasted(rail, 'A1', 7), emptied('A1'), typed('A1', '3')],
      [1, 0, 2],
      ['3 7', '3 ', 'opened '],
    ],
  ];
  for (const [number, [steps, back, expected]] of cases.entries()) {
    const rail = madeRail({ One: { A1: 'opened' } });
    const ids = steps.map(step => {
      step(rail);
      return rail.list().find(({ group }) => group === undefined)!.id;
    });
    const held = (col: number): string => {
      const cell = rail.contentAt(0, 1, col);
      return String(cell.why ?? cell.shown.v ?? '');
    };
    const after = back.map(place => {
      assert.equal(rail.undoOrWhy(ids[place]!), null);
      return `${held(1)} ${held(2)}`;
    });
    assert.deepEqual(after, expected, `case ${number}`);
  }

  const rail = madeRail({ One: { A1: 1 } });
  const centred = () => rail.showsAll(0, at('A1:B1'), 'hAlign', 'center');
  assert.ok(rail.join(0, at('A1:B1'), { centre: true }).ok);
  assert.ok(rail.format(0, at('A1:B1'), 'hAlign', 'left').ok);
  assert.equal(centred(), false);
  rail.undo(rail.list()[0]!.id);
  assert.equal(centred(), true);
});

test('changes go back in any order, and every cell holds what those that still stand make of the file', () => {
  for (let seed = SEED * 10_000; seed < SEED * 10_000 + MIXES; seed++) {
    const { book, options } = madeRail(BOOK, JOINED).state;
    try {
      takenBackInAnyOrder(book, seed, 6 + (seed % 12), options);
    } catch (fault) {
      throw new Error(`seed ${seed}: ${fault instanceof Error ? fault.message : fault}`);
    }
  }
});

corpusTest('so they do in real workbooks', files => {
  const taken = files.filter(({ name }, at) => (ONLY ? name.startsWith(ONLY) : (at + SEED) % EVERY === 0));
  for (const file of taken) {
    const book = openWorkbook(file.read());
    assert.ok(book.ok, `${file.name} opens`);
    const seed = SEED * 1000 + Number.parseInt(file.name, 10);
    try {
      takenBackInAnyOrder(book, seed, 14, { today: { y: 2026, m: 3, d: 14 }, typing: { currency: '$', order: 'mdy' } });
    } catch (fault) {
      throw new Error(`${file.name} (seed ${SEED}): ${fault instanceof Error ? fault.message : fault}`);
    }
  }
});
