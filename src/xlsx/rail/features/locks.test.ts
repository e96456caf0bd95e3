/** Locks put on and taken off, what a locked sheet lets through, and what would be a way round it. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { madeRail, said, typeInto } from '../../../../test/rail.ts';
import { parseRange } from '../../read/sheet.ts';
import type { Area } from '../../read/types.ts';
import { MAX_COL } from '../../read/view.ts';
import { ALLOW, readSheetLock } from '../../tools/locks.ts';
import type { Allowance } from '../../tools/types.ts';
import type { Rail } from '../index.ts';
import type { SheetKey } from '../types/entries.ts';
import type { LockedAct } from '../types/questions.ts';

const SHEET = 'xl/worksheets/sheet1.xml';
const BOOK = 'xl/workbook.xml';
const HASH = { algorithm: 'SHA-512', hash: 'aGFzaA==', salt: 'c2FsdA==', spin: 100_000 };

const area = (text: string): Area => parseRange(text)!;
const row = (at: number): Area => ({ top: at, bottom: at, left: 1, right: MAX_COL });
const free = (ref: string, v: number) => ({ xml: `<c r="${ref}" s="2"><v>${v}</v></c>` });
const protection = (rail: Rail, part = SHEET): string | undefined =>
  /<(?:\w+:)?(?:sheet|workbook)Protection[^>]*>/.exec(rail.parts().get(part)?.text() ?? '')?.[0];
const undo = (rail: Rail, at: number): void => {
  const entry = rail.list()[at]!;
  assert.equal(rail.undoProblem(entry.id), null);
  rail.undo(entry.id);
};

/** Each change a lock may stop: by what it is let through, the words that refuse it, and how it is made where it stands. */
const ACTS: {
  readonly [A in LockedAct]: readonly [
    by: Allowance | null,
    words: string,
    make?: (rail: Rail) => { readonly ok: boolean },
  ];
} = {
  looks: ['formatCells', 'change how its cells look', rail => rail.format(0, area('B2'), 'bold', true)],
  columns: ['formatColumns', 'change its columns', rail => rail.width(0, 2, 20)],
  rows: ['formatRows', 'change its rows', rail => rail.rowsChange(0, 2, 2, { height: 40 })],
  'insert-rows': [
    'insertRows',
    'put in rows',
    rail => rail.shiftLines(0, { axis: 'row', at: 2, count: 1, insert: true }),
  ],
  'insert-columns': [
    'insertColumns',
    'put in columns',
    rail => rail.shiftLines(0, { axis: 'col', at: 2, count: 1, insert: true }),
  ],
  'delete-rows': [
    'deleteRows',
    'take out rows',
    rail => rail.shiftLines(0, { axis: 'row', at: 5, count: 1, insert: false }),
  ],
  'delete-columns': ['deleteColumns', 'take out columns'],
  link: ['insertHyperlinks', 'put in links'],
  sort: ['sort', 'sort'],
  'sift-use': ['autoFilter', 'sift'],
  notes: ['objects', 'put in notes'],
  things: ['objects', 'change its pictures, shapes and charts'],
  cases: ['scenarios', 'change or take away its saved cases'],
  unlink: [null, ''],
  'sift-buttons': [null, 'put on or take off sift buttons'],
  chart: [null, 'make a chart on it'],
  join: [null, 'join or separate cells', rail => rail.join(0, area('D8:E8'))],
  rules: [null, 'change what its cells take'],
  outline: [null, 'group its rows and columns'],
  subtotals: [null, 'total its groups'],
  repeats: [null, 'take out repeats'],
  split: [null, 'split text into columns'],
  whatif: [null, 'make a what-if table on it'],
  books: [null, 'use the Books, Money and Numbers tools on it'],
};

/** Row 5 is free as a whole. */
const FORM =
  '<worksheet><sheetViews><sheetView workbookViewId="0"/></sheetViews><sheetFormatPr defaultRowHeight="15"/><sheetData><row r="1"><c r="A1"><v>1</v></c></row><row r="5" s="2" customFormat="1"><c r="A5" s="2"><v>5</v></c></row></sheetData></worksheet>';

test('a locked sheet lets through what its lock allows, and nothing else', () => {
  for (const [act, [by, words, make]] of Object.entries(ACTS) as [LockedAct, (typeof ACTS)[LockedAct]][]) {
    const stopped = `This sheet is locked. Unlock it first (Save tab) to ${words}.`;
    for (const allow of [[], by ? [by] : [], ALLOW]) {
      const rail = madeRail({ A: FORM });
      assert.ok(rail.lockSheet(0, { allow }).ok);
      const through = words === '' || (by !== null && allow.includes(by));
      assert.equal(rail.lockStops(0, act, null), through ? null : stopped, `${act}, ${allow.length} let through`);
      if (!make) continue;
      const answer = make(rail) as { readonly ok: boolean; readonly why?: string };
      assert.equal(answer.ok ? null : answer.why, through ? null : stopped, act);
    }
  }
  const rail = madeRail({ A: FORM });
  rail.lockSheet(0, { allow: ['insertHyperlinks'] });
  const some = 'This sheet is locked, and so are some of those cells. Unlock the sheet first (Save tab).';
  assert.equal(rail.lockStops(0, 'link', area('A1:A5')), some);
  assert.equal(rail.lockStops(0, 'unlink', row(1)), some);
  assert.equal(rail.lockStops(0, 'unlink', row(5)), null);
});

test('each lock is one change, written as Excel writes it, and taken back without a password', () => {
  const rail = madeRail({ A: { A1: 1, B1: free('B1', 2) } });
  assert.equal(said(rail.unlockSheet(0)), 'This sheet is not locked.');
  assert.equal(said(rail.lockSheet(0, { select: 'some' })), 'That is not a choice of what may be chosen.');
  assert.equal(said(rail.lockSheet(0, { allow: ['sort', 'sheet'] })), 'That is not something a lock lets through.');
  assert.equal(said(rail.lockSheet(0, { hash: HASH, allow: ['formatCells', 'objects'], select: 'none' })), 'done');
  assert.equal(said(rail.lockSheet(0, {})), 'This sheet is locked already.');
  const locked =
    '<sheetProtection algorithmName="SHA-512" hashValue="aGFzaA==" saltValue="c2FsdA==" spinCount="100000" sheet="1" scenarios="1" formatCells="0" selectLockedCells="1" selectUnlockedCells="1"/>';
  assert.equal(protection(rail), locked);
  const cell = 'This sheet is locked, and so is this cell. Unlock the sheet first (Save tab).';
  assert.deepEqual([said(typeInto(rail, 'A1', '9')), said(typeInto(rail, 'B1', '9'))], [cell, 'done']);
  assert.equal(said(rail.unlockSheet(0)), 'done');
  assert.equal(protection(rail), '<sheetProtection formatCells="0"/>');
  undo(rail, 0);
  assert.equal(protection(rail), locked, 'the same hash');
  undo(
    rail,
    rail.list().findIndex(({ kind }) => kind === 'lock'),
  );
  undo(rail, 0);
  assert.equal(rail.parts().size, 0);
});

test('the tabs locked keep every sheet as it is, and a lock taken back leaves the workbook part as opened', () => {
  const rail = madeRail({ A: { A1: 1 } });
  assert.equal(said(rail.unlockBook()), "This workbook's sheets are not locked.");
  assert.equal(said(rail.lockBook({ hash: HASH })), 'done');
  assert.equal(said(rail.lockBook({})), "This workbook's tabs are locked already.");
  assert.match(protection(rail, BOOK)!, /workbookHashValue="aGFzaA==" .* lockStructure="1"\/>$/);
  const tabs = "This workbook's tabs are locked. Unlock them first (Save tab).";
  const refused = [
    rail.addSheet(0),
    rail.copySheet(0, 0),
    rail.renameSheet(0, 'B'),
    rail.viewChange(0, 'tab', { rgb: 'FF0000' }),
  ];
  assert.deepEqual(
    refused.map(answer => (answer.ok ? null : answer.why)),
    refused.map(() => tabs),
  );
  assert.equal(said(rail.unlockBook()), 'done');
  assert.equal(rail.parts().size, 0);
  undo(rail, 0);
  assert.ok(rail.bookLockNow().on);
  undo(rail, 0);
  assert.equal(rail.list().length, 0);
});

test('a lock that says more than is written here, or one of the older kind, is kept to and stays', () => {
  const more = "This sheet's lock says more than this app writes. Changing it is not built yet.";
  const older = "This sheet's lock is of an older kind. Unlocking it is not built yet.";
  for (const [attributes, why] of [
    ['sheet="1" new="1"', more],
    ['sheet="1" password="CC1A"', older],
    ['sheet="1" algorithmName="SHA-1" hashValue="aA==" saltValue="cw==" spinCount="1"', older],
  ] as const) {
    const rail = madeRail({ A: { A1: 1 } }, { after: { A: `<sheetProtection ${attributes}/>` } });
    assert.equal(said(rail.unlockSheet(0)), why, attributes);
    assert.match(said(typeInto(rail, 'A1', '2')), /^This sheet is locked, and so is this cell/);
  }
});

test('a copy of a locked sheet is locked, by its file or since, and a new sheet is not', () => {
  const rail = madeRail({ A: FORM.replace('</worksheet>', '<sheetProtection sheet="1"/></worksheet>'), B: FORM });
  rail.lockSheet(1, { hash: HASH });
  const keys = [rail.copySheet(0, 1), rail.copySheet(1, 1), rail.addSheet(1)].map(made =>
    made.ok ? made.key : assert.fail(made.why),
  );
  assert.deepEqual(
    keys.map(key => rail.lockNow(key as SheetKey).on),
    [true, true, false],
  );
  assert.deepEqual(rail.lockNow(keys[1] as SheetKey).hash, HASH);
  const written = [...rail.parts()]
    .filter(([name]) => name.includes('/worksheets/'))
    .map(([, part]) => readSheetLock(part!.text()).on);
  assert.deepEqual(written.sort(), [false, true, true, true]);
});

test('a look from elsewhere leaves the cells of a locked sheet the marks they have', () => {
  const rail = madeRail({ A: { A1: 1, B1: free('B1', 2), C1: 3, D1: free('D1', 4) } });
  rail.format(0, area('C1'), 'hidden', true);
  rail.lockSheet(0, { allow: ['formatCells'] });
  const marks = (ref: string): readonly unknown[] => {
    const { top, left } = area(ref);
    return [
      rail.showsAll(0, { top, left, bottom: top, right: left }, 'locked', true),
      rail.showsAll(0, area(ref), 'hidden', true),
    ];
  };
  const before = ['A1', 'B1', 'C1', 'D1'].map(marks);
  assert.deepEqual(before, [
    [true, false],
    [false, false],
    [true, true],
    [false, false],
  ]);
  const look = (ref: string) => ({ need: rail.needOf(0, area(ref).top, area(ref).left) });
  // The free cell's look over the locked ones, the locked one's over a free one, and a look cleared.
  const pasted = [rail.paste(0, 1, 1, [[look('B1'), null, look('B1'), look('A1')]], { how: 'formats' })];
  pasted.push(rail.paste(0, 1, 2, [[{ need: { base: 0 } }]], { how: 'clear-looks' }));
  assert.deepEqual(
    pasted.map(({ ok }) => ok),
    [true, true],
  );
  assert.deepEqual(['A1', 'B1', 'C1', 'D1'].map(marks), before);
  assert.match(said(typeInto(rail, 'A1', '9')), /^This sheet is locked, and so is this cell/);
});

test('a hidden formula leaves its locked sheet as its answer, and does not move', () => {
  const rail = madeRail({ A: { A1: 2, B1: ['A1*2', 4], C1: free('C1', 1) }, B: { A1: 1 } });
  for (const mark of ['hidden', 'locked'] as const) rail.format(0, area('B1'), mark, mark === 'hidden');
  const held = () => {
    const content = rail.contentAt(0, 1, 2);
    return content.why === undefined ? content.value : content.why;
  };
  assert.partialDeepStrictEqual(held(), { kind: 'f', text: 'A1*2' }, 'not locked yet');
  rail.lockSheet(0, {});
  assert.partialDeepStrictEqual(held(), { kind: 'n', v: 4 });
  const moved = rail.moveAcross(0, area('B1'), 1, 3, 3);
  assert.equal(
    moved.ok ? null : moved.why,
    'The formula in B1 is hidden while the sheet is locked. Unlock the sheet first (Save tab).',
  );
});

test('a sort moves no hidden formula of a locked sheet', () => {
  const rail = madeRail({ A: { A1: free('A1', 2), B1: ['A1*2', 4], A2: free('A2', 1), B2: ['A2*2', 2] } });
  rail.format(0, area('B1:B2'), 'locked', false);
  rail.format(0, area('B2'), 'hidden', true);
  rail.lockSheet(0, { allow: ['sort'] });
  const by = (descending: boolean) => said(rail.sort(0, area('A1:B2'), { keys: [{ at: 1, descending }] }));
  assert.equal(by(true), 'done', 'everything stands in order');
  assert.equal(by(false), 'The formula in B2 is hidden while the sheet is locked. Unlock the sheet first (Save tab).');
  rail.unlockSheet(0);
  assert.equal(by(false), 'done');
});
