import assert from 'node:assert/strict';
import { test } from 'node:test';
import { madeRail, said, typeInto } from '../../../../test/rail.ts';
import type { RailOptions } from '../types/state.ts';

const SHEET = 'xl/worksheets/sheet1.xml';
const BOOK = 'xl/workbook.xml';
const APP = 'docProps/app.xml';

const A4: RailOptions = { printer: { paperSize: 9, orientation: 'portrait' } };
const rows = (top: number, bottom: number) => ({ top, left: 1, bottom, right: 16_384, kind: 'rows' });
const block = (top: number, left: number, bottom: number, right: number) => ({ top, left, bottom, right });

const tail = (rail: ReturnType<typeof madeRail>, part = SHEET): string | null =>
  /<\/sheetData>(.*)<\/worksheet>/s.exec(rail.parts().get(part)?.text() ?? '')?.[1] ?? null;

test('a part of the paper is set, shown, and goes back in any order', () => {
  const rail = madeRail({ A: { A1: 1 } }, { options: A4 });
  const own = rail.paperNow(SHEET).margins;
  const set = (aspect: string, value: unknown): string => said(rail.paperChange(0, aspect, value));
  assert.equal(set('margins', { ...own, left: 1 }), 'done');
  assert.equal(
    tail(rail),
    '<pageMargins left="1" right="0.7" top="0.75" bottom="0.75" header="0.3" footer="0.3"/><pageSetup paperSize="9" orientation="portrait"/>',
  );
  assert.equal(set('margins', { ...own, left: 2 }), 'done');
  const [second, first] = [rail.list()[0]!.id, rail.list()[0]!.id - 1];
  assert.equal(rail.undoOrWhy(second), null);
  assert.equal(rail.paperNow(SHEET).margins.left, 1);
  // Set to what the file has, it is a change that can be taken back.
  assert.equal(set('margins', own), 'done');
  assert.equal(rail.parts().size, 0);
  rail.undoOrWhy(rail.list()[0]!.id);
  assert.equal(rail.paperNow(SHEET).margins.left, 1);
  rail.undoOrWhy(first);
  assert.deepEqual([rail.list().length, rail.parts().size], [0, 0]);
  assert.equal(set('margins', own), 'nothing');
});

test('breaks alone give a sheet no page, and the page map does', () => {
  const rail = madeRail(
    { A: '<worksheet><sheetViews><sheetView workbookViewId="0"/></sheetViews><sheetData></sheetData></worksheet>' },
    { options: A4 },
  );
  rail.paperChange(0, 'breaks', { rows: [5, 2], cols: [] });
  const breaks =
    '<rowBreaks count="2" manualBreakCount="2"><brk id="2" max="16383" man="1"/><brk id="5" max="16383" man="1"/></rowBreaks>';
  assert.equal(tail(rail), breaks);
  rail.viewChange(0, 'mode', 'pageBreakPreview');
  assert.equal(tail(rail), `<pageSetup paperSize="9" orientation="portrait"/>${breaks}`);
  rail.paperChange(0, 'page', { ...rail.paperNow(SHEET).page, fitToPage: true, orientation: 'landscape' });
  assert.equal(tail(rail), `<pageSetup paperSize="9" orientation="landscape"/>${breaks}`);
  assert.match(rail.parts().get(SHEET)!.text(), /<sheetPr><pageSetUpPr fitToPage="1"\/><\/sheetPr>/);
});

const pair = (label: string, count: number): string =>
  `<variant><lpstr>${label}</lpstr></variant><variant><i4>${count}</i4></variant>`;
const app = (names: readonly string[]): string =>
  `<Properties><HeadingPairs><vector size="${names.length > 0 ? 4 : 2}">${pair('Worksheets', 2)}${names.length > 0 ? pair('Named Ranges', names.length) : ''}</vector></HeadingPairs><TitlesOfParts><vector size="${2 + names.length}">${['One', 'Two', ...names].map(one => `<lpstr>${one}</lpstr>`).join('')}</vector></TitlesOfParts></Properties>`;

test('what prints and what repeats are names that follow their sheet and its rows', () => {
  const rail = madeRail({ One: { A1: 1 }, Two: { A1: 1, A9: 2 } }, { parts: { [APP]: app([]) } });
  rail.paperChange(1, 'area', [block(2, 1, 5, 3), block(9, 1, 9, 1)]);
  rail.paperChange(1, 'titles', { rows: { top: 1, bottom: 2 }, cols: { left: 1, right: 1 } });
  const names = (): readonly string[] =>
    Array.from(
      rail
        .parts()
        .get(BOOK)
        ?.text()
        .matchAll(/<definedName name="_xlnm\.(\w+)" localSheetId="(\d)">(.*?)</g) ?? [],
      found => found.slice(1).join(' '),
    );
  assert.deepEqual(names(), ['Print_Area 1 Two!$A$2:$C$5,Two!$A$9', 'Print_Titles 1 Two!$A:$A,Two!$1:$2']);
  assert.equal(rail.parts().get(APP)!.text(), app(['Two!Print_Area', 'Two!Print_Titles']));

  assert.equal(said(rail.shiftLines(1, { axis: 'row', at: 3, count: 1, insert: true })), 'done');
  rail.renameSheet(1, 'Q 2');
  rail.moveSheet(1, 0);
  assert.deepEqual(names(), ["Print_Area 0 'Q 2'!$A$2:$C$6,'Q 2'!$A$10", "Print_Titles 0 'Q 2'!$A:$A,'Q 2'!$1:$2"]);
  assert.ok(rail.deleteSheet(1).ok);
  assert.deepEqual(names(), []);
  rail.undoOrWhy(rail.list()[0]!.id);
  assert.equal(names().length, 2);
  rail.undoAll();
  assert.equal(rail.parts().size, 0);
});

test('what repeats is copied as it was set here, also where rows of the file’s own were deleted since', () => {
  const rail = madeRail(
    { A: { A1: 1 } },
    {
      names:
        '<definedNames><definedName name="_xlnm.Print_Titles" localSheetId="0">A!$9:$9</definedName></definedNames>',
    },
  );
  assert.equal(said(rail.paperChange(0, 'titles', { rows: { top: 3, bottom: 3 }, cols: null })), 'done');
  assert.equal(said(rail.shiftLines(0, { axis: 'row', at: 9, count: 1, insert: false })), 'done');
  assert.equal(said(rail.copySheet(0, 0)), 'done');
  assert.match(rail.parts().get(BOOK)!.text(), /localSheetId="1">'A \(2\)'!\$3:\$3</);
  // Nothing else says it as well.
  assert.deepEqual(
    rail.list().filter(({ kind }) => kind === 'name'),
    [],
  );
});

test('a print area of the file is shown, cleared and kept where it cannot be read', () => {
  const names = (text: string): string =>
    `<definedNames><definedName name="_xlnm.Print_Area" localSheetId="0">${text}</definedName></definedNames>`;
  const rail = madeRail({ A: { A1: 1 } }, { names: names('A!$A$1:$B$2') });
  assert.deepEqual(rail.paperNow(SHEET).area, [block(1, 1, 2, 2)]);
  assert.ok(rail.copySheet(0, 0).ok);
  assert.match(rail.parts().get(BOOK)!.text(), /localSheetId="1">'A \(2\)'!\$A\$1:\$B\$2</);
  rail.undoAll();
  assert.equal(said(rail.paperChange(0, 'area', null)), 'done');
  assert.doesNotMatch(rail.parts().get(BOOK)!.text(), /definedName/);
  // With nothing set of what prints, the sheet can be copied.
  assert.ok(rail.copySheet(0, 0).ok);
  const other = madeRail({ A: { A1: 1 } }, { names: names('OFFSET(A!$A$1,0,0)') });
  assert.match(said(other.paperChange(0, 'area', null)), /^What this sheet prints is set in a way/);
  assert.equal(said(other.copySheet(0, 0)), 'done');
  assert.match(other.parts().get(BOOK)!.text(), /localSheetId="1">OFFSET\('A \(2\)'!\$A\$1,0,0\)</);
  assert.equal(said(other.paperChange(0, 'breaks', { rows: [1], cols: [] })), 'done');
});

test('what Excel would not take is refused, and nothing stands', () => {
  const rail = madeRail({ A: { A1: 1 } });
  const { margins, headers, page } = rail.paperNow(SHEET);
  for (const [aspect, value, why] of [
    ['margins', { ...margins, top: 49.01 }, /from 0 to 49 inches/],
    ['margins', { ...margins, top: Number.NaN }, /from 0 to 49 inches/],
    ['margins', { ...margins, left: 4.25, right: 4.25 }, /no room on the page/],
    ['page', { ...page, scale: 1 }, /10% to 400%/],
    ['headers', { ...headers, evenFooter: 'x'.repeat(256) }, /^The footer would hold 256 characters/],
    ['headers', { ...headers, evenFooter: 5 }, /^That is not a header/],
    ['area', [], /not a block of cells/],
    ['area', Array.from({ length: 256 }, () => block(1, 1, 1, 1)), /not a block of cells/],
    ['area', [block(3, 1, 2, 1)], /not a block of cells/],
    ['titles', { rows: null, cols: null }, /^Choose the rows/],
    ['titles', { rows: { top: 2, bottom: 1 }, cols: null }, /not rows of this sheet/],
    ['titles', { rows: null, cols: { left: 1, right: 16_385 } }, /not columns of this sheet/],
    ['breaks', { rows: [0], cols: [] }, /row from 2 on/],
    ['breaks', { rows: Array.from({ length: 1027 }, (_, at) => at + 1), cols: [] }, /at most 1,026/],
    ['paper', null, /not part of a sheet's paper/],
  ] as const) {
    assert.match(said(rail.paperChange(0, aspect, value)), why);
  }
  assert.equal(rail.list().length, 0);
  assert.equal(said(rail.paperChange(0, 'margins', { ...margins, left: 0, footer: 0, right: 7 })), 'done');
  assert.equal(said(rail.paperChange(0, 'area', [rows(1, 5)])), 'done');
  assert.equal(said(typeInto(rail, 'A1', '2')), 'done');
});

test('a sheet whose settings stand in another order than Excel writes keeps its paper', () => {
  const rail = madeRail(
    { A: { A1: 1 } },
    { after: { A: '<pageMargins left="1"/><mergeCells><mergeCell ref="A1:B1"/></mergeCells>' } },
  );
  const { margins } = rail.paperNow(SHEET);
  assert.match(
    said(rail.paperChange(0, 'margins', { ...margins, left: 2 })),
    /^"A" was written by a program that keeps/,
  );
});
