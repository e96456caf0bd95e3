import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MadeSheet } from '../../../test/book.ts';
import { savedBook, takenBack } from '../../../test/changedbook.ts';
import { cellsOfPart, madeRail, said, typeInto } from '../../../test/rail.ts';
import { why } from '../../../test/refusals.ts';
import { corpusTest } from '../../../test/shared.ts';
import { parseRange } from '../read/sheet.ts';
import type { CellPlace } from '../read/types.ts';
import { openWorkbook } from '../read/workbook.ts';
import { cellRef, oneCell } from './areas.ts';
import { formulasOf, runOf } from './formularuns.ts';
import { openRail, type Rail } from './index.ts';
import type { RailResult, SheetKey } from './types/entries.ts';

/** Cells filled with one formula that Excel keeps as a run, the first of them with the text. */
const filled = (refs: readonly string[], text: string, over: string, si = 0): MadeSheet =>
  Object.fromEntries(
    refs.map((ref, at) => {
      const own = at === 0 ? ` ref="${over}" si="${si}">${text}</f>` : ` si="${si}"/>`;
      return [ref, { xml: `<c r="${ref}"><f t="shared"${own}<v>0</v></c>` }];
    }),
  );

const COLUMN = { A1: 0, ...filled(['B1', 'B2', 'B3', 'B4'], 'A1*2+$A$1', 'B1:B4') };

/** The formulas of the changed sheet as it writes them: "B1 [B1:B4] A1*2" has the text, "B2 …" shares it. */
const written = (rail: Rail): readonly string[] =>
  [...(cellsOfPart(rail) ?? '').matchAll(/<c r="(\w+)"[^>]*><f([^>]*?)(?:\/>|>([^<]*)<\/f>)/g)].map(
    ([, ref, attrs, text]) => {
      const over = /ref="([^"]*)"/.exec(attrs!)?.[1];
      return [ref, ...(over ? [`[${over}]`] : []), text ?? '…'].join(' ');
    },
  );

const clear = (rail: Rail, ref: string): string | null => why(rail.clear(0, parseRange(ref)!));

test('a formula that changes leaves its run, and the next that is left takes the text over', () => {
  const rail = madeRail({ One: COLUMN });
  const steps: readonly (readonly [change: () => unknown, written: readonly string[]])[] = [
    [() => said(typeInto(rail, 'B3', '7')), ['B1 [B1:B4] A1*2+$A$1', 'B2 …', 'B4 …']],
    [() => said(typeInto(rail, 'B1', '=A1')), ['B1 A1', 'B2 [B1:B4] A2*2+$A$1', 'B4 …']],
    [() => clear(rail, 'B2'), ['B1 A1', 'B4 [B1:B4] A4*2+$A$1']],
    // A new answer and another look go with the text.
    [() => said(typeInto(rail, 'A4', '5')), ['B1 A1', 'B4 [B1:B4] A4*2+$A$1']],
    [() => said(rail.format(0, parseRange('B4')!, 'bold', true)), ['B1 A1', 'B4 [B1:B4] A4*2+$A$1']],
    [() => clear(rail, 'B4'), ['B1 A1']],
  ];
  for (const [change, now] of steps) {
    change();
    assert.deepEqual(written(rail), now);
  }
  // In another order than they were made.
  takenBack(rail, changes => changes[Math.floor(changes.length / 2)]!);
});

test('a formula typed again as it was is the one of the file, also where another cell has its text', () => {
  const rail = madeRail({ One: COLUMN });
  typeInto(rail, 'B2', '5');
  assert.equal(said(typeInto(rail, 'B2', '=A2*2+$A$1')), 'done');
  assert.equal(rail.parts().size, 0);
  typeInto(rail, 'B1', '5');
  assert.equal(said(typeInto(rail, 'B2', '=A2*2+$A$1')), 'nothing');
  assert.deepEqual(written(rail), ['B2 [B1:B4] A2*2+$A$1', 'B3 …', 'B4 …']);
});

const RATE = '<definedNames><definedName name="Rate">0.5</definedName></definedNames>';

test('a text passes on whatever the run looks like', () => {
  const cases: readonly (readonly [cells: MadeSheet, changed: string, next: string])[] = [
    // A block: the next is in reading order, be it to the left.
    [filled(['D3', 'C4', 'D4'], 'C2+1', 'C3:D4'), 'D3', 'C4 [C3:D4] B3+1'],
    // Filled across, with a hole, whole columns and a name.
    [filled(['B5', 'E5'], 'SUM(G:G)+SUM(H$1:H2)+Rate', 'B5:E5'), 'B5', 'E5 [B5:E5] SUM(J:J)+SUM(K$1:K2)+Rate'],
    // The text is not in the first cell of the block.
    [filled(['B6', 'B7'], 'LEFT(" a",A6) ', 'B5:B8'), 'B6', 'B7 [B5:B8] LEFT(" a",A7) '],
    [filled(['B6', 'B7'], 'A6&lt;&gt;"&amp;"', 'B6:B7'), 'B6', 'B7 [B6:B7] A7&lt;&gt;"&amp;"'],
  ];
  for (const [cells, changed, next] of cases) {
    const rail = madeRail({ One: cells }, { names: RATE });
    assert.equal(said(typeInto(rail, changed, '5')), 'done', changed);
    assert.equal(written(rail)[0], next);
    takenBack(rail, ([newest]) => newest!);
  }
});

test('rows put in and taken out beside changed formulas leave each with what it read', () => {
  const rail = madeRail({ One: { ...COLUMN, A2: 1, A3: 2, A4: 3 } });
  const line = (at: number, insert: boolean) => ({ axis: 'row', at, count: 1, insert }) as const;
  const steps: readonly (readonly [change: () => RailResult, written: readonly string[]])[] = [
    [() => typeInto(rail, 'B1', '5'), ['B2 [B1:B4] A2*2+$A$1', 'B3 …', 'B4 …']],
    [() => rail.shiftLines(0, line(1, true)), ['B3 [B2:B5] A3*2+$A$2', 'B4 …', 'B5 …']],
    [() => rail.shiftLines(0, line(3, false)), ['B3 [B2:B4] A3*2+$A$2', 'B4 …']],
    [() => typeInto(rail, 'B3', '6'), ['B4 [B2:B4] A4*2+$A$2']],
  ];
  for (const [change, now] of steps) {
    assert.equal(why(change()), null);
    assert.deepEqual(written(rail), now);
  }
  takenBack(rail, ([newest]) => newest!);
});

test('cells go to another place without the run that they were in', () => {
  const rail = madeRail({ One: { ...COLUMN, D1: ['B1+B2', 0] } });
  assert.equal(why(rail.move(0, parseRange('B1')!, 9, 2)), null);
  assert.deepEqual(written(rail), ['D1 B9+B2', 'B2 [B1:B4] A2*2+$A$1', 'B3 …', 'B4 …', 'B9 A1*2+$A$1']);
  assert.equal(why(rail.move(0, parseRange('B2:B3')!, 9, 3)), null);
  assert.deepEqual(written(rail).slice(1, 2), ['B4 [B1:B4] A4*2+$A$1']);
  takenBack(rail, ([newest]) => newest!);
});

test('a formula that may read any cell is told by a cell that has it still', () => {
  const rail = madeRail({ One: filled(['B1', 'B2', 'B3'], 'SUM(OFFSET(Two!A1,1,1))', 'B1:B3'), Two: { A1: 1 } });
  assert.equal(clear(rail, 'B1'), null);
  assert.match(said(typeInto(rail, 'D9', '1', 1)), /^The formula in One!B2 \(OFFSET\) chooses the cells it reads/);
  assert.equal(clear(rail, 'B2:B3'), null);
  assert.equal(said(typeInto(rail, 'D9', '1', 1)), 'done');
});

test('a text that no other cell could say stays where it is', () => {
  // The second would read a row above the first one from B1.
  for (const text of ['[1]Data!A1', 'A1+1']) {
    const rail = madeRail({ One: filled(['B2', 'B1', 'B3'], text, 'B1:B3') });
    assert.match(
      said(typeInto(rail, 'B2', '5')),
      /^B2 holds a formula that other cells share, which this app could/,
      text,
    );
    assert.equal(said(typeInto(rail, 'B3', '5')), 'done');
  }
});

/** The changes of one cell, each to another kind of place. */
const CHANGES: Readonly<Record<string, (rail: Rail, key: SheetKey, at: CellPlace) => RailResult>> = {
  changed: (rail, key, { row, col }) => rail.type(key, row, col, '=1+1'),
  emptied: (rail, key, { row, col }) => rail.clear(key, oneCell(row, col)),
  moved: (rail, key, { row, col }) => rail.move(key, oneCell(row, col), row, col + 200),
  'pasted over': (rail, key, { row, col }) => rail.paste(key, row, col, [[{ value: { kind: 'n', v: 5 } }]]),
};

const EVERY = Number(process.env['CALVORA_EVERY'] ?? 6);

corpusTest('in real workbooks formulas of a run change one by one, and the others say what they said', files => {
  const made = new Set<string>();
  for (const file of files.filter((_, at) => at % EVERY === 0)) {
    const original = file.read();
    const book = openWorkbook(original);
    assert.ok(book.ok, file.name);
    const rail = openRail(book, { today: { y: 2026, m: 3, d: 14 } });
    const cells = rail.sheetsNow().flatMap(({ key, part, type }) => {
      const runs = part === null || type !== 'worksheet' ? [] : longRuns(rail, part);
      return runs.slice(0, 4).flatMap((run, at) => {
        const [way, change] = Object.entries(CHANGES)[at]!;
        const places = { top: run[0]!, middle: run[run.length >> 1]!, end: run.at(-1)! };
        for (const [place, cell] of Object.entries(places)) {
          if (why(change(rail, key, cell)) === null) made.add(`${way} at the ${place}`);
        }
        return run.map(({ row, col }) => ({ key, row, col }));
      });
    });
    if (rail.list().length === 0) continue;
    const saved = openRail(savedBook(rail, original, file.name));
    for (const { key, row, col } of cells) {
      const [was, now] = [rail, saved].map(one => valueAt(one, key, row, col));
      assert.deepEqual(now, was, `${file.name} ${key} ${cellRef(row, col)}`);
    }
    takenBack(rail, ([newest]) => newest!);
  }
  const all = Object.keys(CHANGES).flatMap(way => ['top', 'middle', 'end'].map(place => `${way} at the ${place}`));
  assert.deepEqual(
    all.filter(one => !made.has(one)),
    [],
  );
});

const valueAt = (rail: Rail, key: SheetKey, row: number, col: number): unknown => {
  const held = rail.contentAt(key, row, col);
  return held.why ?? (held.value.kind === 'f' ? held.value.text : held.value);
};

const longRuns = (rail: Rail, part: string): readonly (readonly CellPlace[])[] =>
  formulasOf(rail.state, part).flatMap(formula => {
    const run = formula.text === '' ? null : runOf(rail.state, part, formula);
    return run && run.cells.length > 3 ? [run.cells] : [];
  });
