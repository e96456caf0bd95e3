/** Rows and columns put in and taken out while other changes stand: they go with their cells, and come back with them. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MadeSheet } from '../../../../test/book.ts';
import { bookBytes, contentTypes, relsXml } from '../../../../test/package.ts';
import { cellsOfPart, madeRail, said, typeInto } from '../../../../test/rail.ts';
import { why } from '../../../../test/refusals.ts';
import { tableOn, tableSheet } from '../../../../test/tables.ts';
import { between } from '../../../../test/things.ts';
import { pin, single } from '../../read/panes.ts';
import { textPart } from '../../read/parts.ts';
import { openWorkbook } from '../../read/workbook.ts';
import { buildFile } from '../../save/build.ts';
import { verify } from '../../save/verify.ts';
import { cellRef } from '../areas.ts';
import { openRail, type Rail } from '../index.ts';
import { keyOfEntry, placeKey } from '../kinds.ts';
import { SIDES } from '../looks/borderlines.ts';
import { lineOn } from '../looks/looks.ts';
import { copiedEntries } from '../sheets/copied.ts';
import type { LineChange, RailResult } from '../types/entries.ts';
import { shiftApply, shiftCheck } from './lines.ts';

const row = (r: number, cells: string) => `<row r="${r}">${cells}</row>`;
const sheet = (cells: string) =>
  `<worksheet><sheetFormatPr defaultRowHeight="15"/><sheetData>${cells}</sheetData></worksheet>`;

const rail = (): Rail => {
  const book = openWorkbook(
    bookBytes({
      sheets: {
        A: sheet(
          row(1, '<c r="A1"><f>SUM(B1:B9)</f><v>6</v></c><c r="B1"><v>1</v></c>') + row(5, '<c r="B5"><v>5</v></c>'),
        ),
        B: sheet(row(1, '<c r="A1"><f>A!B5</f><v>5</v></c>')),
        C: sheet(''),
      },
      relates: [['styles', 'styles.xml']],
      parts: {
        'xl/styles.xml':
          '<styleSheet><fonts count="1"><font/></fonts><fills count="1"><fill/></fills><borders count="1"><border/></borders><cellXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellXfs></styleSheet>',
      },
    }),
  );
  assert.ok(book.ok);
  return openRail(book, { today: { y: 2026, m: 1, d: 1 } });
};

const rows = (at: number, count: number, insert = true): LineChange => ({ axis: 'row', at, count, insert });
const cols = (at: number, count: number, insert = true): LineChange => ({ axis: 'col', at, count, insert });
const idOf = (answer: RailResult) => (answer.ok ? answer.entry!.id : 0);
const refs = (one: Rail) =>
  one
    .list()
    .filter(entry => entry.kind === 'value')
    .map(entry => `${entry.sheet}!${entry.ref}${entry.value.kind === 'f' ? `=${entry.value.text}` : ''}`)
    .sort();

test('typed cells and formulas move with the lines, and go back with them', () => {
  const one = rail();
  assert.ok(one.type(0, 3, 2, '7').ok);
  assert.ok(one.type(2, 1, 1, '=A!B5+B5').ok);
  const shift = one.shiftLines(0, rows(2, 2));
  assert.equal(why(shift), null);
  assert.deepEqual(refs(one), ['0!B5', '2!A1=A!B7+B5']);
  const parts = one.parts();
  assert.match(parts.get('xl/worksheets/sheet1.xml')!.text(), /<f>SUM\(B1:B11\)<\/f><v>13<\/v>/);
  assert.match(parts.get('xl/worksheets/sheet2.xml')!.text(), /<f>A!B7<\/f><v>5<\/v>/);

  assert.equal(one.undoProblem(idOf(shift)), null);
  assert.ok(one.undo(idOf(shift)));
  assert.deepEqual(refs(one), ['0!B3', '2!A1=A!B5+B5']);
  assert.deepEqual([one.undoAll(), one.parts().size], [2, 0]);
});

test('what comes back after lines moved goes back with them too', () => {
  const text = (value: string) => [[{ value: { kind: 's', v: value } as const }]];
  const over: readonly (readonly [
    string,
    (one: Rail) => { readonly ok: boolean; readonly entry?: { id: number } | null },
  ])[] = [
    ['a paste', one => one.paste(0, 5, 2, text('pasted'))],
    ['an emptying', one => one.clear(0, { top: 5, left: 2, bottom: 5, right: 2 })],
  ];
  for (const [what, change] of over) {
    const one = rail();
    assert.ok(one.type(0, 5, 2, 'typed').ok);
    const covered = change(one).entry!.id;
    const shift = one.shiftLines(0, rows(2, 1));
    assert.equal(why(shift), null);
    assert.ok(one.undo(covered));
    assert.deepEqual(refs(one), ['0!B6'], what);
    assert.equal(one.undoProblem(idOf(shift)), null);
    assert.ok(one.undo(idOf(shift)));
    assert.deepEqual(refs(one), ['0!B5'], what);
    assert.match(one.parts().get('xl/worksheets/sheet1.xml')!.text(), /<c r="B5" t="inlineStr"><is><t>typed</, what);
  }
});

test('a formula that was typed over asks for nothing when the rows it read move apart', () => {
  const one = rail();
  assert.ok(one.type(0, 1, 1, '9').ok);
  assert.equal(why(one.shiftLines(0, rows(2, 2))), null);
  assert.match(one.parts().get('xl/worksheets/sheet1.xml')!.text(), /<c r="A1"><v>9<\/v><\/c>/);
});

test('rows and columns go back newest first, also where one formula reads two sheets', () => {
  const one = rail();
  assert.ok(one.type(2, 1, 1, '=A!B5+B!A1').ok);
  const first = one.shiftLines(0, rows(2, 1));
  const second = one.shiftLines(1, cols(1, 1));
  assert.deepEqual(refs(one), ['2!A1=A!B6+B!B1']);
  assert.match(String(one.undoProblem(idOf(first))), /^There are changes made on "B" since this one/);
  one.undo(idOf(second));
  const typed = one.type(0, 9, 9, '1');
  assert.match(String(one.undoProblem(idOf(first))), /^There are changes made on "A" since this one/);
  one.undo(idOf(typed));
  assert.equal(one.undoProblem(idOf(first)), null);
  one.undo(idOf(first));
  assert.deepEqual(refs(one), ['2!A1=A!B5+B!A1']);
});

test('a typed row is deleted with what stands in it, and comes back with it', () => {
  const one = rail();
  for (const [at, text] of ['1', '=B6*2', '3'].entries()) assert.ok(one.type(0, 6 + at, 2 + (at % 2), text).ok);
  assert.ok(one.format(0, { top: 6, left: 2, bottom: 8, right: 2 }, 'numFmt', 10).ok);
  assert.ok(one.type(2, 1, 1, '=A!C7+A!B5').ok);
  const [before, parts] = [one.list(), sheetTexts(one)];

  const shift = one.shiftLines(0, rows(6, 1, false));
  assert.equal(why(shift), null);
  assert.deepEqual(refs(one), ['0!B7', '0!C6=#REF!*2', '2!A1=A!C6+A!B5']);
  assert.match(sheetTexts(one)[0]!, /<c r="C6"[^>]*><f>#REF!\*2<\/f><v>#REF!<\/v>/);
  assert.match(sheetTexts(one)[2]!, /<v>#REF!<\/v>/);
  assert.equal(why(one.shiftLines(0, rows(6, 2, false))), null);
  assert.deepEqual(refs(one), ['2!A1=A!#REF!+A!B5']);
  assert.deepEqual(
    one.list().filter(({ kind }) => kind === 'format'),
    [],
  );

  for (const entry of one.list().filter(({ kind }) => kind === 'shift')) {
    assert.equal(one.undoProblem(entry.id), null);
    one.undo(entry.id);
  }
  assert.deepEqual(one.list(), before);
  assert.deepEqual(sheetTexts(one), parts);
});

const sheetTexts = (one: Rail): readonly (string | undefined)[] => {
  const parts = one.parts();
  return [1, 2, 3].map(at => parts.get(`xl/worksheets/sheet${at}.xml`)?.text());
};

test('a change and the deletion of some of its cells are taken back in either order', () => {
  const cell = (v: string) => ({ value: { kind: 's', v } as const });
  const made: readonly (readonly [string, (one: Rail) => RailResult | ReturnType<Rail['clear']>])[] = [
    ['a paste', one => one.paste(0, 4, 2, [[cell('a')], [cell('b')], [cell('c')]])],
    ['an emptying', one => one.clear(0, { top: 3, left: 2, bottom: 6, right: 2 })],
    ['cells moved there', one => one.move(0, { top: 4, left: 2, bottom: 6, right: 2 }, 5, 4)],
    ['cells joined', one => one.join(0, { top: 5, left: 2, bottom: 6, right: 3 })],
    ['a look', one => one.format(0, { top: 4, left: 1, bottom: 5, right: 3 }, 'numFmt', 10)],
  ];
  for (const [what, make] of made) {
    for (const deleted of [rows(5, 1, false), rows(4, 3, false), cols(2, 1, false), rows(6, 4, false)]) {
      const one = rail();
      for (const [row, text] of [
        [4, 'four'],
        [6, '=B5+1'],
      ] as const) {
        assert.ok(one.type(0, row, 2, text).ok);
      }
      const plain = sheetTexts(one);
      const change = make(one);
      assert.ok(change.ok && change.entry, what);
      const changed = sheetTexts(one);
      const shift = one.shiftLines(0, deleted);
      const where = `${what}, ${deleted.axis} ${deleted.at}`;
      assert.equal(why(shift), null, where);
      const keep = one.copy();

      one.undo(idOf(shift));
      assert.deepEqual(sheetTexts(one), changed, `${where}: the lines first`);
      one.undo(change.entry.id);
      assert.deepEqual(sheetTexts(one), plain, where);

      one.putBack(keep);
      // Gone with its cells, it comes back with them.
      if (!one.list().some(({ id }) => id === change.entry?.id)) continue;
      one.undo(change.entry.id);
      assert.equal(one.undoProblem(idOf(shift)), null, where);
      one.undo(idOf(shift));
      assert.deepEqual(sheetTexts(one), plain, `${where}: the lines last`);
    }
  }
});

test('links that are left with the same block each have their own again', () => {
  const one = madeRail({ A: { A1: 3, A2: 1, A3: 2, A4: 0 } });
  const area = { top: 1, left: 1, bottom: 3, right: 2 };
  const link = { target: 'https://a.example/', location: null, tooltip: null, display: null };
  const linked = one.linksChange(0, area, 'Link');
  one.setLink(0, area, link, linked.id);
  // Column A takes its links along, and column B keeps a link of its own.
  const keys = [{ at: 1, descending: false }];
  const sorted = one.sort(0, { ...area, bottom: 4, right: 1 }, { keys, across: false, header: false });
  assert.equal(said(sorted), 'done');
  const before = one.list();
  const links = () => one.linksNow(0).map(({ ref }) => ref);
  assert.deepEqual(links(), ['B1:B3', 'A4', 'A2', 'A3']);
  const shift = one.shiftLines(0, cols(1, 1, false));
  assert.deepEqual(links(), ['A1:A3']);
  const kept = one.copy();
  one.undo(idOf(shift));
  assert.deepEqual(one.list(), before);
  one.putBack(kept);
  one.undo(idOf(sorted));
  assert.deepEqual(links(), ['A1:A3']);
  one.undo(idOf(shift));
  assert.deepEqual(links(), ['A1:B3']);
});

test('lines put in beside a typed cell keep the look they took when it is deleted', () => {
  const one = rail();
  assert.ok(one.type(0, 7, 2, '5%').ok);
  assert.equal(why(one.shiftLines(0, rows(8, 2))), null);
  for (const typed of [false, true]) {
    if (typed) assert.ok(one.type(0, 8, 2, '7').ok);
    const before = one.list();
    const looks = () => [7, 8, 9].map(row => one.numberFormatAt(0, row, 2).code);
    assert.deepEqual(looks(), ['0%', '0%', '0%']);
    const shift = one.shiftLines(0, rows(7, 1, false));
    assert.equal(why(shift), null);
    assert.deepEqual(looks(), ['0%', '0%', 'General'], typed ? 'typed over' : 'left empty');
    one.undo(idOf(shift));
    assert.deepEqual(one.list(), before);
  }
});

test('lines go back before newer changes that do not stand on them or read them', () => {
  const cases: readonly (readonly [(one: Rail) => RailResult, boolean])[] = [
    [one => one.type(0, 2, 2, '1'), true],
    [one => one.type(0, 2, 2, '=B1'), true],
    [one => one.type(0, 2, 2, '=B6'), false],
    [one => one.type(0, 6, 2, '1'), false],
    [one => one.type(2, 9, 2, '=A!B2'), true],
    [one => one.type(2, 9, 2, '=A!B6'), false],
    [one => one.format(0, { top: 1, left: 3, bottom: 1_048_576, right: 3 }, 'numFmt', 10), true],
    [one => one.width(0, 2, 20), true],
    [one => one.shiftLines(0, cols(9, 1)), false],
    [one => one.shiftLines(1, rows(1, 1)), true],
  ];
  for (const insert of [true, false]) {
    for (const [at, [newer, goes]] of cases.entries()) {
      const one = madeRail({ A: { B1: 1, B5: 5 }, B: {}, C: {} });
      const shift = one.shiftLines(0, rows(4, 1, insert));
      const change = newer(one);
      assert.equal(why(change), null);
      assert.equal(one.undoProblem(idOf(shift)) === null, goes, `case ${at}`);
      if (!goes) continue;
      one.undo(idOf(shift));
      one.undo(idOf(change));
      assert.equal(one.parts().size, 0);
    }
  }
});

test('what an emptying took away goes back where it was, in whatever order', () => {
  const one = rail();
  assert.ok(one.type(2, 3, 1, '=A!B5').ok);
  const typed = sheetTexts(one);
  const shift = one.shiftLines(0, rows(2, 1));
  const emptied = one.clear(2, { top: 3, left: 1, bottom: 3, right: 1 });
  assert.ok(emptied.ok && emptied.entry);
  assert.equal(one.undoProblem(idOf(shift)), null);
  one.undo(idOf(shift));
  one.undo(emptied.entry.id);
  assert.deepEqual(sheetTexts(one), typed);
});

test('pins set here move, shrink and go like the file’s own, and each comes back with its rows', () => {
  const pinned =
    '<worksheet><sheetViews><sheetView workbookViewId="0"><pane ySplit="1" topLeftCell="A2" activePane="bottomLeft" state="frozen"/><selection pane="bottomLeft"/></sheetView></sheetViews><sheetData/></worksheet>';
  const one = madeRail({ A: pinned });
  const first = one.shiftLines(0, rows(1, 1, false));
  assert.equal(why(first), null);
  assert.match(sheetTexts(one)[0]!, /<sheetView workbookViewId="0"><selection\/><\/sheetView>/);
  one.undo(idOf(first));
  const chosen = { active: { row: 3, col: 1 }, sqref: 'A3' };
  const unpinned = one.viewChange(0, 'panes', single(chosen));
  const shift = one.shiftLines(0, rows(1, 1, false));
  assert.equal(why(shift), null);
  assert.equal(one.undoProblem(idOf(unpinned)), null);

  assert.ok(
    one.viewChange(0, 'panes', pin({ ...chosen, how: 'here', top: 1, left: 1, visible: { rows: 9, cols: 9 } })).ok,
  );
  assert.equal(why(one.shiftLines(0, rows(2, 2))), null);
  assert.match(sheetTexts(one)[0]!, /<pane ySplit="4" topLeftCell="A5"/);
  assert.equal(why(one.shiftLines(0, rows(2, 1, false))), null);
  assert.match(sheetTexts(one)[0]!, /<pane ySplit="3" topLeftCell="A4"/);
  const all = one.shiftLines(0, rows(1, 5, false));
  assert.equal(why(all), null);
  assert.match(sheetTexts(one)[0]!, /<sheetView workbookViewId="0"><selection\/><\/sheetView>/);
  one.undo(idOf(all));
  assert.match(sheetTexts(one)[0]!, /<pane ySplit="3" topLeftCell="A4"/);
});

test('only rows that hold something keep others from being put in before them', () => {
  const last = (inner: string) =>
    `<worksheet><sheetData><row r="1"><c r="A1"><v>1</v></c></row><row r="1048576"${inner}</row></sheetData></worksheet>`;
  for (const [text, goes] of [
    [last(' ht="12.8">'), true],
    [last(' s="0" customFormat="1">'), false],
    [last('><c r="A1048576"/>'), false],
  ] as const) {
    assert.equal(why(madeRail({ A: text }).shiftLines(0, rows(1, 1))) === null, goes, text);
  }
  const one = rail();
  assert.ok(one.rowsChange(0, 5, 1_048_576, { hidden: true }).ok);
  const hidden = sheetTexts(one);
  const shift = one.shiftLines(0, rows(2, 1));
  assert.equal(why(shift), null);
  assert.deepEqual(
    [4, 5, 6, 1_048_576].map(row => one.rowHiddenNow('xl/worksheets/sheet1.xml', row)),
    [false, false, true, true],
  );
  one.undo(idOf(shift));
  assert.deepEqual(sheetTexts(one), hidden);
});

test('pins go back on a sheet whose file says outright that it holds no columns', () => {
  const one = madeRail({
    A: '<worksheet><sheetViews><sheetView workbookViewId="0"><pane xSplit="0" ySplit="1" topLeftCell="A2" activePane="bottomLeft" state="frozen"/></sheetView></sheetViews><sheetData/></worksheet>',
  });
  const chosen = { active: { row: 3, col: 2 }, sqref: 'B3' };
  const pinned = one.viewChange(
    0,
    'panes',
    pin({ ...chosen, how: 'here', top: 1, left: 1, visible: { rows: 9, cols: 9 } }),
  );
  assert.equal(one.undoProblem(idOf(pinned)), null);
});

const SHEETML = 'application/vnd.openxmlformats-officedocument.spreadsheetml';
const TABLE = 'xl/tables/table1.xml';

/** A table of one column, "Name", in A1 and down, and a sheet beside it. */
const tabled = (rows: MadeSheet, beside: MadeSheet, attributes: string, filter: string, total = '') =>
  madeRail(
    { A: rows, B: beside },
    {
      parts: {
        '[Content_Types].xml': `<Types><Override PartName="/xl/workbook.xml" ContentType="${SHEETML}.sheet.main+xml"/><Override PartName="/${TABLE}" ContentType="${SHEETML}.table+xml"/></Types>`,
        'xl/worksheets/_rels/sheet1.xml.rels': relsXml([['rId1', 'table', '../tables/table1.xml']]),
        [TABLE]: `<table id="1" name="T" displayName="T" ${attributes}><autoFilter ref="${filter}"/><tableColumns count="1"><tableColumn id="1" name="Name">${total}</tableColumn></tableColumns></table>`,
      },
    },
  );

test('a table is known where rows and columns have moved it', () => {
  const one = tabled({ A1: 'Name', A2: 1, A3: 20, A4: 300 }, { A1: ['=SUM(T[Name])', 321] }, 'ref="A1:A4"', 'A1:A4');
  assert.equal(why(one.shiftLines(0, rows(1, 3))), null);
  const part = 'xl/worksheets/sheet1.xml';
  assert.deepEqual(one.objectsNow().tablesOn(0)[0]?.area, { top: 4, left: 1, bottom: 7, right: 1 });
  // It grows and shrinks with the rows in its middle, and so does what reads it by name.
  const total = () => cellsOfPart(one, 'xl/worksheets/sheet2.xml');
  assert.equal(why(one.shiftLines(0, rows(6, 1))), null);
  typeInto(one, 'A6', '4000');
  assert.match(total() ?? '', /<v>4321<\/v>/);
  assert.equal(why(one.shiftLines(0, { ...rows(7, 1), insert: false })), null);
  assert.match(total() ?? '', /<v>4301<\/v>/);
  assert.deepEqual(one.siftNow(part, TABLE)?.area, { top: 4, left: 1, bottom: 7, right: 1 });
});

test('rows are hidden beside a table whose total has a formula of its own: that is a pattern, and its cell counts', () => {
  const cells = { A1: 'Name', A2: 1, A3: 20, A4: ['=SUBTOTAL(109,T[Name])', 21] as const };
  const own = '<totalsRowFormula>SUBTOTAL(109,T[Name])</totalsRowFormula>';
  const one = tabled(cells, {}, 'ref="A1:A4" totalsRowCount="1"', 'A1:A3', own);
  assert.equal(said(one.rowsChange(0, 2, 2, { hidden: true })), 'done');
  assert.match(cellsOfPart(one) ?? '', /<v>20<\/v><\/c><\/row>$/);
});

test('rows put in right above a table’s totals are its own, unless something reads its cells by their addresses', () => {
  const cells = { A1: 'Name', A2: 1, A3: 20, A4: ['=SUBTOTAL(109,T[Name])', 21] as const };
  const made = (beside: MadeSheet = {}) =>
    tabled(cells, { A1: ['=ROWS(T[Name])', 2], ...beside }, 'ref="A1:A4" totalsRowCount="1"', 'A1:A3');
  const one = made();
  const opened = sheetTexts(one);
  assert.ok(one.sift(0, { target: TABLE, area: { top: 1, left: 1, bottom: 3, right: 1 } }).ok);
  for (const sifted of [true, false]) {
    const shift = one.shiftLines(0, rows(4, 2));
    assert.equal(why(shift), null);
    assert.match(one.parts().get(TABLE)!.text(), /ref="A1:A6" totalsRowCount="1"><autoFilter ref="A1:A5"/);
    assert.match(cellsOfPart(one, 'xl/worksheets/sheet2.xml') ?? '', /<v>4<\/v>/);
    typeInto(one, 'A5', '300');
    assert.match(cellsOfPart(one) ?? '', /<v>321<\/v>/);
    while (one.list().length > (sifted ? 1 : 0)) one.undo(one.list()[0]!.id);
    if (sifted) one.undo(one.list()[0]!.id);
  }
  assert.deepEqual(sheetTexts(one), opened);

  const refused = (reader: string) =>
    `The table "T" is in the way (A1:A4). ${reader} reads its rows by their cells, and rows right above its totals would be left out. Insert them further up.`;
  assert.equal(said(made({ B2: ['=SUM(A!A2:A3)', 21] }).shiftLines(0, rows(4, 1))), refused('The formula in B!B2'));
  assert.equal(said(made({ B2: ['=SUM(A!A3:A3)', 20] }).shiftLines(0, rows(4, 1))), 'done');
  const typed = made();
  assert.ok(typed.type(1, 5, 5, '=SUM(A!A$1:A$3)').ok);
  assert.equal(said(typed.shiftLines(0, rows(4, 1))), refused('The formula in B!E5'));
  assert.equal(said(typed.shiftLines(0, rows(3, 1))), 'done');
});

test('rows put in while formulas are read ahead leave no wrong word of who reads a cell', () => {
  const many = Object.fromEntries(Array.from({ length: 600 }, (_, at) => [`C${at + 1}`, ['=1+1', 2] as const]));
  for (let steps = 0; steps < 9; steps++) {
    const rail = madeRail({ One: { A1: 1, ...many }, Two: { A2: ['=NOW()+One!A1', 3] } });
    const ahead = rail.readAhead();
    for (let step = 0; step < steps; step++) ahead.next();
    assert.equal(said(rail.shiftLines(0, { axis: 'row', at: 1, count: 1, insert: true })), 'done');
    Array.from(ahead);
    assert.equal(rail.undo(rail.list()[0]!.id), true);
    assert.match(rail.check(0, 1, 1) ?? '', /^Two!A2 uses NOW/, `after ${steps} steps`);
  }
});

test('what stands on a sheet goes onto a copy of it under ids of its own, in the same order', () => {
  const one = rail();
  assert.ok(one.type(0, 3, 2, '5%').ok);
  assert.equal(why(one.shiftLines(0, rows(4, 1))), null);
  assert.ok(one.type(0, 3, 2, '=A!B5+C!A1').ok);
  assert.ok(one.type(2, 3, 2, 'elsewhere').ok);
  const to = { sheet: 'n1', part: 'xl/worksheets/sheet9.xml' } as const;
  const copied = copiedEntries(one.state, 0, {
    ...to,
    formulaOf: text => text.replace('A!', 'Copy!'),
    partOf: part => part,
  });
  assert.deepEqual(
    copied.map(entry => [entry.kind, entry.sheet, entry.part, entry.kind === 'value' ? entry.value : null]),
    [
      ['shift', 'n1', to.part, null],
      ['value', 'n1', to.part, { kind: 'f', text: "Copy!B5+'C'!A1" }],
    ],
  );
  const [shift, value] = copied;
  const from = value?.kind === 'value' ? value.copies?.[0]?.from?.id : null;
  assert.ok(from && shift && from < shift.id && shift.id < value!.id);
  assert.equal(keyOfEntry(value!), placeKey(to.part, 3, 2));
});

test('rows at many places are one change, and are what they are put in one by one', () => {
  const made = (one: Rail): void => {
    for (const [at, text] of ['1', '=B6*2+B5', '3', '=SUM(B6:B8)'].entries())
      assert.ok(one.type(0, 6 + at, 2, text).ok);
    assert.ok(one.format(0, { top: 6, left: 2, bottom: 9, right: 2 }, 'numFmt', 10).ok);
    assert.ok(one.type(2, 1, 1, '=A!B7+A!B5').ok);
    const pasted = [1, 2, 3].map(v => [{ value: { kind: 'n', v } as const }]);
    assert.ok(one.paste(0, 2, 4, pasted).ok && one.paste(0, 9, 4, pasted.slice(0, 1)).ok);
  };
  const cases: readonly (readonly LineChange[])[] = [
    [rows(3, 1), rows(7, 2), rows(9, 1), rows(7, 1)],
    [rows(9, 1, false), rows(2, 2, false), rows(6, 2, false)],
    [cols(1, 1), cols(2, 2)],
  ];
  for (const places of cases) {
    const [together, apart] = [rail(), rail()];
    for (const one of [together, apart]) made(one);
    const [before, parts] = [together.list(), sheetTexts(together)];
    assert.equal(shiftCheck(together.state, 0, places), null);
    const entry = shiftApply(together.state, 0, places);
    for (const place of places.toSorted((a, b) => b.at - a.at)) assert.equal(why(apart.shiftLines(0, place)), null);
    const what = JSON.stringify(places);
    assert.deepEqual(refs(together), refs(apart), what);
    assert.deepEqual(sheetTexts(together), sheetTexts(apart), what);
    assert.equal(together.list().filter(({ kind }) => kind === 'shift').length, 1);
    assert.equal(
      entry.count,
      places.reduce((sum, { count }) => sum + count, 0),
    );

    assert.equal(together.undoProblem(entry.id), null, what);
    together.undo(entry.id);
    assert.deepEqual(together.list(), before, what);
    assert.deepEqual(sheetTexts(together), parts, what);
  }
});

test('joined cells that rows at many places cut come back whole, also after other rows came and went', () => {
  const one = madeRail({ A: {} });
  assert.equal(why(one.join(0, { top: 5, left: 2, bottom: 7, right: 3 })), null);
  const before = one.list();
  const cut = one.shiftLines(0, [rows(1, 1, false), rows(6, 1, false)]);
  const more = one.shiftLines(0, rows(1, 1));
  for (const shift of [more, cut]) one.undo(idOf(shift));
  assert.deepEqual(one.list(), before);
});

test('what stands at one of many places refuses all of them', () => {
  const one = rail();
  const block = { top: 6, left: 2, bottom: 8, right: 2 };
  assert.ok(one.type(0, 6, 2, '=B1:B3*1', { array: block }).ok);
  assert.match(String(shiftCheck(one.state, 0, [rows(2, 1), rows(7, 1)])), /^The array formula in B6 covers B6:B8/);
  assert.equal(shiftCheck(one.state, 0, [rows(2, 1), rows(6, 1), rows(9, 1)]), null);
  assert.match(String(shiftCheck(one.state, 0, [rows(2, 1), rows(1, 2000)])), /inserts up to 1,000 at a time/);
});

test('of what stands beside cells, dropdowns alone may choose the cells they read while rows go in', () => {
  const sheet = (beside: string) => `<worksheet><sheetData/>${beside}</worksheet>`;
  const later = (list: string) => sheet(`<extLst><ext>${list}</ext></extLst>`);
  for (const [text, goes] of [
    [
      sheet(
        '<dataValidations><dataValidation type="list" sqref="A1"><formula1>INDIRECT(B9)</formula1></dataValidation></dataValidations>',
      ),
      true,
    ],
    [
      later(
        '<x14:dataValidations><x14:dataValidation type="list"><x14:formula1><xm:f>OFFSET(B!$A$1,1,0)</xm:f></x14:formula1><xm:sqref>A1</xm:sqref></x14:dataValidation></x14:dataValidations>',
      ),
      true,
    ],
    [
      sheet(
        '<conditionalFormatting sqref="A1"><cfRule type="expression" priority="1"><formula>INDIRECT(B9)</formula></cfRule></conditionalFormatting>',
      ),
      false,
    ],
  ] as const) {
    const answer = said(madeRail({ A: text, B: {} }).shiftLines(0, rows(5, 1)));
    if (goes) assert.equal(answer, 'done');
    else assert.match(answer, /^The formula in a rule or dropdown on "A" uses INDIRECT/);
  }
});

test('a formula that was emptied is not said to stand in the way of rows', () => {
  const rail = madeRail({ One: { A1: 1, B3: ['INDIRECT("A1")', 1] } });
  const row = () => said(rail.shiftLines(0, { axis: 'row', at: 1, count: 1, insert: true }));
  assert.match(row(), /^The formula in One!B3 uses INDIRECT/);
  typeInto(rail, 'B3', '');
  assert.equal(
    row(),
    'A formula that was in the way of this is gone, and Undo could bring it back. Save the workbook and open it again first.',
  );
});

test('an emptied what-if table does not keep the cell that its figures went into', () => {
  const table =
    row(1, '<c r="B1"><v>5</v></c><c r="D1"><f>B1*2</f><v>10</v></c>') +
    row(2, '<c r="C2"><v>1</v></c><c r="D2"><f t="dataTable" ref="D2:D3" dt2D="0" dtr="0" r1="B1"/><v>2</v></c>') +
    row(3, '<c r="C3"><v>2</v></c><c r="D3"><v>4</v></c>');
  const bytes = bookBytes({ sheets: { A: sheet(table) } });
  const book = openWorkbook(bytes);
  assert.ok(book.ok);
  const one = openRail(book);
  assert.match(String(why(one.shiftLines(0, cols(2, 1, false)))), /^B1 is where the what-if table/);
  const emptied = one.clear(0, { top: 1, left: 3, bottom: 3, right: 4 });
  const shift = one.shiftLines(0, cols(2, 1, false));
  assert.equal(why(shift), null);
  const parts = one.parts();
  assert.deepEqual(verify(bytes, buildFile(bytes, parts), one, parts).problems, []);
  assert.equal(one.undoOrWhy(idOf(shift)), null);
  assert.equal(one.undoOrWhy(idOf(emptied)), null);
  assert.equal(one.parts().size, 0);
});

test('a border stays with its cells where rows and columns come and go, as one that was saved does', () => {
  const styles =
    '<styleSheet><fonts count="1"><font/></fonts><fills count="1"><fill/></fills><borders count="1"><border/></borders><cellXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellXfs></styleSheet>';
  const bytes = bookBytes({
    sheets: { A: sheet(row(2, '<c r="B2"><v>1</v></c>')) },
    relates: [['styles', 'styles.xml']],
    parts: { 'xl/styles.xml': styles },
  });
  const opened = (file: Uint8Array): Rail => {
    const book = openWorkbook(file);
    assert.ok(book.ok);
    return openRail(book, { today: { y: 2026, m: 1, d: 1 } });
  };
  /** The sides that have a line, of the cells in and round the block. */
  const drawn = (one: Rail): readonly string[] =>
    Array.from({ length: 49 }, (_, at) => {
      const [r, col] = [1 + Math.floor(at / 7), 1 + (at % 7)];
      const need = one.needOf(0, r, col);
      return SIDES.flatMap(side => (lineOn(one.state, need, side) === null ? [] : `${cellRef(r, col)} ${side}`));
    }).flat();
  const changes = [rows(2, 1), rows(3, 2), rows(4, 1), rows(2, 1, false), cols(3, 1), cols(5, 2), cols(4, 1, false)];
  for (const border of ['outline:thin:auto', 'inside:thin:auto', 'bottom:thin:auto']) {
    const one = opened(bytes);
    assert.ok(one.format(0, { top: 2, left: 2, bottom: 3, right: 4 }, 'border', border).ok);
    const before = drawn(one);
    const saved = buildFile(bytes, one.parts());
    for (const change of changes) {
      const again = opened(saved);
      const id = idOf(one.shiftLines(0, change));
      assert.ok(again.shiftLines(0, change).ok);
      assert.deepEqual(drawn(one), drawn(again), `${border} ${JSON.stringify(change)}`);
      assert.equal(one.undoOrWhy(id), null);
      assert.deepEqual(drawn(one), before);
    }
  }
});

test('what takes its own row of another sheet’s cells or table follows whichever of the two moves', () => {
  const table =
    '<table id="1" name="T" displayName="T" ref="A1:A6"><tableColumns count="1"><tableColumn id="1" name="Sum"/></tableColumns></table>';
  const list = tableSheet({ A1: 'Sum', A2: 20, A3: 30, A4: 40, A5: 50, A6: 60 });
  const beside: MadeSheet = {
    A3: ['One!A:A', 30],
    B3: ['One!$A$2:$A$6*2', 60],
    C3: ['T[[#This Row],[Sum]]', 30],
    D3: ['C3+1', 31],
    E3: ['SUM(One!A2:A6)', 200],
  };
  const after = (sheet: number, at: number, insert: boolean, row: number): readonly unknown[] => {
    const rail = madeRail({ One: list, Two: beside }, tableOn(table));
    assert.equal(said(rail.shiftLines(sheet, { axis: 'row', at, count: 1, insert })), 'done');
    return [1, 2, 3, 4, 5].map(col => rail.contentAt(1, row, col).shown?.v);
  };
  assert.deepEqual(after(1, 1, true, 4), [40, 80, 40, 41, 200]);
  assert.deepEqual(after(1, 1, false, 2), [20, 40, 20, 21, 200]);
  assert.deepEqual(after(0, 1, true, 3), [20, 40, 20, 21, 200]);
  assert.deepEqual(after(0, 5, true, 3), [30, 60, 30, 31, 200]);
});

test('a shape goes on showing its cell where rows come and go and sheets are renamed', () => {
  const NS = 'http://schemas.openxmlformats.org/drawingml/2006';
  const corner = (local: string, row: number) =>
    `<xdr:${local}><xdr:col>1</xdr:col><xdr:colOff>0</xdr:colOff><xdr:row>${row}</xdr:row><xdr:rowOff>5</xdr:rowOff></xdr:${local}>`;
  const links = ['Costs!$B$5', '$C$2', "'A b'!C1"];
  const shapes = links.map(
    (link, i) =>
      `<xdr:twoCellAnchor>${corner('from', 8)}${corner('to', 9)}<xdr:sp textlink="${link}"><xdr:nvSpPr><xdr:cNvPr id="${i + 2}" name="Box ${i + 2}"/><xdr:cNvSpPr/></xdr:nvSpPr><xdr:spPr/></xdr:sp><xdr:clientData/></xdr:twoCellAnchor>`,
  );
  const drawing = 'xl/drawings/drawing1.xml';
  const bytes = bookBytes({
    sheets: {
      Board:
        '<worksheet xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"><sheetData/><drawing r:id="d"/></worksheet>',
      Costs: sheet(row(5, '<c r="B5"><v>5</v></c>')),
      'A b': sheet(''),
    },
    parts: {
      [drawing]: `<xdr:wsDr xmlns:xdr="${NS}/spreadsheetDrawing">${shapes.join('')}</xdr:wsDr>`,
      'xl/worksheets/_rels/sheet1.xml.rels': relsXml([['d', 'drawing', '../drawings/drawing1.xml']]),
      '[Content_Types].xml': contentTypes([
        'drawings/drawing1.xml',
        'application/vnd.openxmlformats-officedocument.drawing+xml',
      ]),
    },
  });
  const book = openWorkbook(bytes);
  assert.ok(book.ok);
  const one = openRail(book, { today: { y: 2026, m: 1, d: 1 } });
  const shown = () =>
    [...(one.parts().get(drawing)?.text() ?? '').matchAll(/textlink="([^"]*)"/g)].map(([, link]) => link);
  assert.ok(one.shiftLines(1, rows(2, 3)).ok);
  assert.deepEqual(shown(), ['Costs!$B$8', '$C$2', "'A b'!C1"]);
  assert.ok(one.shiftLines(0, cols(1, 1)).ok);
  assert.ok(one.renameSheet(1, "Bob's costs").ok);
  assert.ok(one.renameSheet(2, 'Ab').ok);
  assert.ok(one.setThing(0, 3, { anchor: between(1, 1) }).ok);
  assert.deepEqual(shown(), ["'Bob's costs'!$B$8".replace("b's", "b''s"), '$D$2', 'Ab!C1']);

  const problemsOf = (now: string): readonly string[] => {
    const changed = new Map(one.parts()).set(drawing, textPart(now));
    return verify(bytes, buildFile(bytes, changed, book.pkg), one, changed).problems;
  };
  const written = one.parts().get(drawing)!.text();
  assert.deepEqual(problemsOf(written), []);
  for (const wrong of [
    written.replace('$B$8', '$B$5'),
    written.replace('$D$2', '$C$2'),
    written.replace('Ab!', 'Aa!'),
  ]) {
    assert.notDeepEqual(problemsOf(wrong), []);
  }
  // What shows a cell keeps it, until it is taken away.
  assert.match(said(one.shiftLines(1, rows(8, 1, false))), /^A shape in this workbook shows the text of a cell that/);
  assert.ok(one.setThing(0, 2, null).ok);
  assert.equal(said(one.shiftLines(1, rows(8, 1, false))), 'done');
});
