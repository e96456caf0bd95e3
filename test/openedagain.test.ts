/**
 * What a workbook takes before it is saved, it takes after it was opened again, with the same result, and no more: one of
 * each feature is made in a workbook, and every kind of change is tried on it and on the file that it was saved as.
 */

import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { KINDS } from '../scripts/corpus/changes.ts';
import { keyAt } from '../src/main/session/addresses.ts';
import type { Session } from '../src/main/session/index.ts';
import { type PreparedView, sheetRows } from '../src/main/sheets/index.ts';
import { newWorkbook } from '../src/xlsx/files/blank.ts';
import { KINDS as ENTRIES } from '../src/xlsx/rail/kinds.ts';
import type { CellPlace, SheetKey } from '../src/xlsx/read/types.ts';
import type { MadeSheet } from './book.ts';
import { inOtherWords } from './otherwords.ts';
import { blockNamed, cellNamed } from './places.ts';
import { bytesOf, folderFor, sessionOver } from './session.ts';
import { tableOn, tableSheet } from './tables.ts';

const options = { userName: 'Ada' };

/** One red dot. */
const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg==';

const RULE = {
  ...{ type: 'list', operator: 'between', value1: 'Yes,No', value2: '', allowBlank: true, showError: true },
  ...{ errorStyle: 'stop', errorTitle: '', error: '', showInput: false, promptTitle: '', prompt: '' },
  showDropDown: false,
};

type Made = { readonly ok: boolean; readonly why?: string | null };

/** On the first sheet a list with everything beside it, on the second a PivotTable, on the third a list with totals. */
function makeAll(session: Session): void {
  const made = (...answers: readonly Made[]): void => {
    for (const answer of answers) assert.ok(answer.ok, answer.why ?? '');
  };
  const typed = (sheet: SheetKey, cells: Readonly<Record<string, string>>): void =>
    made(...Object.entries(cells).map(([ref, text]) => session.type(sheet, cellNamed(ref), text)));

  typed(0, { A1: 'Region', A2: 'East', A3: 'West', A4: 'East', A5: 'North', B1: 'Sales', B2: '5', B3: '7', B4: '9' });
  typed(0, { B5: '2', C1: 'Double', C2: '=B2*2', B8: '=SUM(B2:B5)', P2: '3', N2: '=P2*2', M3: '1', M4: '2' });
  typed(0, { R2: '=SEQUENCE(3)*P2' });
  made(
    session.fill(0, blockNamed('C2:C5'), 'down'),
    session.siftButtons(0, blockNamed('A1')),
    session.siftColumn(0, cellNamed('A1'), {
      kind: 'custom',
      and: true,
      conditions: [{ op: 'notEqual', val: 'North' }],
    }),
    session.setEntryRule(0, blockNamed('F2:F4'), RULE),
    session.join(0, blockNamed('H1:I1'), { centre: true }),
    session.link(0, blockNamed('H3'), { address: 'https://a.example/', place: '', words: 'There', tip: '' }),
    session.note(0, cellNamed('H5'), { words: 'Check', shown: false }),
    session.ticks(0, blockNamed('K2:K3')),
    session.makeChart(0, blockNamed('B2:B5'), 'column', { x: 900, y: 300 }),
    session.picture(0, cellNamed('A20'), { name: 'dot.png', data: DOT }),
    session.shape(0, cellNamed('A25'), 'roundRect'),
    session.wordBox(0, cellNamed('C25'), 'Words'),
    session.outline(0, blockNamed('A12:A13'), { axis: 'row', how: 'group' }),
    session.width(0, 2, 2, 21),
    session.cols(0, blockNamed('L1'), { hidden: true }),
    session.rows(0, blockNamed('A15'), { height: 41 }),
    session.format(0, blockNamed('A1:C1'), 'fill', 'FFF2CC'),
    session.whatIfTable(0, blockNamed('M2:N4'), { rowInput: '', colInput: 'P2' }),
    session.keepCase(0, { was: null, name: 'Good', cells: 'P2', figures: ['4'], comment: '' }),
    session.setName(null, { name: 'Growth', text: '=Sheet1!$P$2', scope: -1, comment: '' }),
    session.setName(null, { name: 'Chosen', text: '=OFFSET(Sheet1!$P$2,1,0)', scope: -1, comment: '' }),
    session.setPaper(0, { margins: { left: 0.61 }, headers: { texts: { oddFooter: { left: 'Page' } } } }),
    session.pageBreak(0, cellNamed('A9'), 'put'),
    session.view(0, { gridlines: false }),
    session.addSheet(0),
  );
  typed('n1', { A1: 'Who', A2: 'Ada', A3: 'Ada', A4: 'Bob', B1: 'Hours', B2: '5', B3: '2', B4: '1' });
  typed('n1', { D2: '=Sheet1!B8+Growth', G1: 'Kind', G2: 'a', G3: 'b', H1: 'Sum', H2: '1', H3: '2' });
  made(
    session.subtotals('n1', blockNamed('A1:B4'), {
      by: 1,
      cols: [2],
      fn: 'sum',
      replace: true,
      below: true,
      pageBreaks: false,
    }),
    session.comment('n1', cellNamed('D4'), 'Agreed?'),
    session.makeSummary('n1', blockNamed('G1:H3'), { down: [0], across: [], value: { field: 1, count: false } }),
  );
}

/** The kinds of entry that leave nothing which a later change could meet, or would refuse them all, and one tried below. */
const NOT_MADE = [
  ...[
    'back',
    'clear',
    'unmerge',
    'table',
    'sheet-order',
    'sheet-name',
    'sheet-delete',
    'sheet-state',
    'together',
    'vba',
  ],
  ...['details', 'calcmode', 'day', 'scenarios-shown', 'drawn', 'sparklines', 'lock', 'book-lock'],
];

/** What every cell shows, and in which look: the numbers of looks differ between the two. */
function cellsOf(prep: PreparedView): readonly string[] {
  const plain = JSON.stringify(prep.looks[0]);
  const lookOf = (look: unknown): string => JSON.stringify(typeof look === 'number' ? prep.looks[look] : look);
  return prep.book.sheets.flatMap(({ index, name }) =>
    sheetRows(prep, index, 1, 60).flatMap(([row, cells]) =>
      cells.flatMap(([col, look, text]) =>
        text === '' && lookOf(look) === plain ? [] : `${name} ${row}:${col} "${text}" ${lookOf(look)}`,
      ),
    ),
  );
}

/** Everything but what stood goes, and a sheet that was added and saved has its name again. */
function takenBack(session: Session, stood: ReadonlySet<number>, names: readonly string[]): void {
  for (;;) {
    const since = session.changes().filter(({ id }) => !stood.has(id));
    if (since.length === 0) break;
    assert.ok(
      since.some(({ id }) => session.undo(id).ok),
      since[0]!.what,
    );
  }
  for (const [at, name] of names.entries()) {
    if (session.prep.book.sheets[at]?.name !== name) assert.ok(session.renameSheet(keyAt(session, at)!, name).ok);
  }
}

/** A cell by where its sheet's tab stands, which is the same before a save and after it; the sheet's key is not. */
type Spot = CellPlace & { readonly tab: number };

/**
 * On the headings, in the list and under it, in the what-if table, at the note, in a spill, at its formula, and below
 * everything; in the PivotTable and the totals, and below.
 */
const PLACES: readonly Spot[] = [
  ...(
    [
      [1, 1],
      [3, 2],
      [8, 2],
      [3, 14],
      [5, 8],
      [3, 18],
      [2, 18],
      [30, 1],
    ] as const
  ).map(([row, col]) => ({ tab: 0, row, col })),
  ...(
    [
      [3, 2],
      [30, 1],
    ] as const
  ).flatMap(([row, col]) => [1, 2].map(tab => ({ tab, row, col }))),
];

test('a workbook with one of each feature takes every change after it was saved and opened again', t => {
  const folder = folderFor(t);
  const made = sessionOver(join(folder, 'Made.xlsx'), newWorkbook(), options);
  makeAll(made);
  const kinds = new Set<string>(made.rail!.list().map(({ kind }) => kind));
  assert.deepEqual(
    Object.keys(ENTRIES).filter(kind => !kinds.has(kind)),
    NOT_MADE,
  );
  assert.ok(made.save().saved);
  const file = readFileSync(made.path);
  // As it was saved, and as another program would write the same.
  for (const bytes of [file, inOtherWords(file)])
    takesTheSame(made, sessionOver(join(folder, 'Again.xlsx'), bytes, options), PLACES);
});

test('so does one whose table took in rows', t => {
  const folder = folderFor(t);
  const column = (id: number, name: string, more = '') =>
    `<tableColumn id="${id}" name="${name}">${more}</tableColumn>`;
  const formula = '<calculatedColumnFormula>T[[#This Row],[Sum]]*2</calculatedColumnFormula>';
  const table = `<table xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main" id="1" name="T" displayName="T" ref="A1:C3" totalsRowShown="0"><autoFilter ref="A1:C3"/><tableColumns count="3">${column(1, 'Who')}${column(2, 'Sum')}${column(3, 'Double', formula)}</tableColumns></table>`;
  const double = ['=T[[#This Row],[Sum]]*2', 4] as const;
  const cells: MadeSheet = {
    ...{ A1: 'Who', A2: 'Bob', A3: 'Ada', B1: 'Sum', B2: 2, B3: 2, C1: 'Double', C2: double, C3: double },
    E1: ['=SUM(T[Double])', 8],
  };
  const made = sessionOver(join(folder, 'Made.xlsx'), bytesOf({ Sheet1: tableSheet(cells) }, tableOn(table)), options);
  for (const [ref, text] of Object.entries({ A4: 'Cy', B4: '3', A5: 'Di' }))
    assert.ok(made.type(0, cellNamed(ref), text).ok);
  assert.ok(made.save().saved);
  const again = sessionOver(join(folder, 'Again.xlsx'), readFileSync(made.path), options);
  const places = [1, 2, 4, 5, 6, 9].map(row => ({ tab: 0, row, col: 2 }));
  takesTheSame(made, again, [...places, { tab: 0, row: 4, col: 3 }, { tab: 0, row: 1, col: 5 }]);
});

/** Every kind of change at some places, made in a workbook as it was changed and as it was saved and opened again. */
function takesTheSame(made: Session, again: Session, places: readonly Spot[]): void {
  assert.deepEqual(cellsOf(again.prep), cellsOf(made.prep));
  const stood = new Set(made.changes().map(({ id }) => id));
  const names = made.prep.book.sheets.map(({ name }) => name);
  let taken = 0;
  for (const { what, make } of KINDS) {
    for (const { tab, row, col } of places) {
      const makeIn = (session: Session) => make(session, { sheet: keyAt(session, tab)!, row, col });
      const [before, after] = [makeIn(made), makeIn(again)];
      const where = `${what} at ${row}:${col} of tab ${tab}`;
      if (before?.ok) {
        assert.ok(after?.ok, `${where}: ${after === null || after.ok ? 'no place for it' : after.why}`);
        assert.equal(after.stands, before.stands, where);
        assert.deepEqual(cellsOf(again.prep), cellsOf(made.prep), where);
        taken++;
      } else assert.ok(!after?.ok, `${where}: only once it was opened again. ${before?.why ?? ''}`);
      takenBack(made, stood, names);
      assert.ok(again.changes().length === 0 || again.undoAll().ok, where);
    }
  }
  assert.ok(taken > 15 * places.length, `${taken} changes were taken`);
  assert.deepEqual(again.rail!.parts().size, 0);
}
