/** Rows and columns put in and taken out while other changes stand: they go with their cells, and come back with them. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bookBytes } from '../../../test/package.ts';
import { madeRail, said } from '../../../test/rail.ts';
import { openWorkbook } from '../read/workbook.ts';
import { copiedEntries } from './copied.ts';
import { openRail, type Rail } from './index.ts';
import { keyOfEntry, placeKey } from './kinds.ts';
import { movedEntry } from './linesmoved.ts';
import type { LineChange, RailEntry, RailResult } from './types.ts';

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
const why = (answer: RailResult) => (answer.ok ? null : answer.why);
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

const ON_A = { id: 1, sheet: 0, part: 'xl/worksheets/sheet1.xml', ref: 'B3' };

test('each kind of entry goes where its cells go, and gives inserted lines what Excel would', () => {
  const area = (top: number, left: number, bottom: number, right: number) => ({ top, left, bottom, right });
  const value = {
    ...ON_A,
    kind: 'value',
    row: 3,
    col: 2,
    value: { kind: 'n', v: 1 },
    need: { base: 0, numFmtId: 9, quotePrefix: null },
  };
  const block = { ...ON_A, area: area(2, 2, 3, 3), ref: 'B2:C3' };
  const cases: readonly (readonly [object, LineChange, object])[] = [
    [value, rows(4, 2), { row: 3, ref: 'B3', copies: [area(4, 2, 5, 2)] }],
    [value, rows(3, 2), { row: 5, ref: 'B5', copies: undefined }],
    [{ ...value, copies: [area(4, 2, 5, 2)] }, rows(6, 1), { copies: [area(4, 2, 6, 2)] }],
    [{ ...block, kind: 'format' }, rows(4, 2), { area: area(2, 2, 5, 3), ref: 'B2:C5' }],
    [{ ...block, kind: 'clear' }, rows(4, 2), { area: area(2, 2, 3, 3), ref: 'B2:C3' }],
    [{ ...block, kind: 'merge', areas: [area(2, 2, 2, 3)] }, cols(2, 1), { areas: [area(2, 3, 2, 4)], ref: 'C2:D3' }],
    [
      { ...ON_A, kind: 'width', col: 3, ref: 'C:C' },
      cols(4, 1),
      { col: 3, copies: [{ ...area(1, 4, 1_048_576, 4), kind: 'cols' }] },
    ],
    [{ ...ON_A, kind: 'width', col: 3, ref: 'C:C' }, cols(3, 1), { col: 4, ref: 'D:D' }],
    [{ ...ON_A, kind: 'rows', top: 5, bottom: 7, ref: '5:7' }, rows(6, 1), { top: 5, bottom: 8, ref: '5:8' }],
    [
      {
        ...ON_A,
        kind: 'outline',
        axis: 'row',
        lines: new Map([
          [2, { level: 1 }],
          [3, { level: 1 }],
        ]),
        first: 2,
        ref: '2:3',
      },
      rows(4, 1),
      { first: 2, ref: '2:4' },
    ],
    // What emptying took away is put back where its cell is by then.
    [{ ...block, kind: 'clear', gone: new Map([[placeKey(ON_A.part, 3, 2), value]]) }, rows(1, 1), { ref: 'B3:C4' }],
  ];
  for (const [entry, change, expected] of cases) {
    const lines = { change, sheet: 0, here: true, onSheet: () => false, nameOf: () => 'A' } as const;
    const now = movedEntry(entry as RailEntry, () => lines) as unknown as { [key: string]: unknown };
    for (const [name, wanted] of Object.entries(expected))
      assert.deepEqual(now[name], wanted, `${JSON.stringify(entry)} ${name}`);
    if ('gone' in entry) {
      const gone = now['gone'] as Map<unknown, unknown>;
      assert.deepEqual([...gone.keys()], [placeKey(ON_A.part, 4, 2)]);
    }
  }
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
  const copied = copiedEntries(one.state, 0, { ...to, formulaOf: text => text.replace('A!', 'Copy!') });
  assert.deepEqual(
    copied.map(entry => [entry.kind, entry.sheet, entry.part, entry.kind === 'value' ? entry.value : null]),
    [
      ['shift', 'n1', to.part, null],
      ['value', 'n1', to.part, { kind: 'f', text: 'Copy!B5+C!A1' }],
    ],
  );
  const [shift, value] = copied;
  const from = value?.kind === 'value' ? value.copies?.[0]?.from?.id : null;
  assert.ok(from && shift && from < shift.id && shift.id < value!.id);
  assert.equal(keyOfEntry(value!), placeKey(to.part, 3, 2));
});
