/*
 * These tests build small sheets in memory and check how they are cut into pages. Nearly all go
 * through `layOut`: `sheet` makes a whole `PrintSheet` from a few changes, `laid` insists that it
 * was not refused, and the spans or pages of the plan are compared as short strings. The first
 * test pins the dots that the later page counts follow from, and the last one starts from
 * worksheet markup and goes through `scanSheet` and `shapeOf` instead. No state is shared between
 * tests, so each can be run alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { scanSheet } from '../read/sheet.ts';
import { breaksOf, layOut, type PrintSheet, shapeOf } from './pages.ts';
import { DEFAULT_MARGINS, pageOf } from './paper.ts';
import { colDots, PRINTER, printersFor, rowDots, scaled } from './printer.ts';
import type { PageSetting } from './types.ts';

const NO_OPTIONS = { horizontalCentered: false, verticalCentered: false, headings: false, gridLines: false };

/**
 * `extent` is left out because the two numbers given to `sheet` set it, and `page` is partial
 * because it is merged into an A4 page setting rather than put in its place.
 */
type Change = Partial<Omit<PrintSheet, 'page' | 'extent'>> & { readonly page?: Partial<PageSetting> };

/** So many rows of 15 points, and columns of the usual width, on A4 standing upright. */
const sheet = (maxRow: number, maxCol: number, { page, ...change }: Change = {}): PrintSheet => ({
  rows: { usual: 15, own: [] },
  cols: { usual: null, own: [] },
  extent: { maxRow, maxCol },
  areas: null,
  titles: { rows: null, cols: null },
  manual: { rows: [], cols: [] },
  margins: DEFAULT_MARGINS,
  options: NO_OPTIONS,
  font: { name: 'Aptos Narrow', size: 11 },
  page: { ...pageOf(null, false, { paperSize: 9, orientation: 'portrait' }), ...page },
  ...change,
});

/**
 * The assertion also narrows the type: after it callers can read the plan's fields, and a refusal
 * fails the test with its own reason as the message.
 */
const laid = (one: PrintSheet) => {
  const plan = layOut(one);
  assert.ok(plan.ok, plan.ok ? '' : plan.why);
  return plan;
};
const spans = (list: readonly (readonly [number, number])[]): string => list.map(([a, b]) => `${a}-${b}`).join(' ');
/**
 * This looks at the first print area only, which is the whole sheet where no areas are given.
 */
const rowsOf = (one: PrintSheet): string => spans(laid(one).runs[0]!.rows);
const colsOf = (one: PrintSheet): string => spans(laid(one).runs[0]!.cols);

test("lines are sized in the printer's dots", () => {
  const [calibri] = printersFor({ font: { name: 'Calibri', size: 11 }, headings: false });
  assert.deepEqual([rowDots(15, PRINTER), rowDots(14.5, PRINTER), rowDots(15, calibri)], [65, 63, 62]);
  assert.deepEqual([colDots(10, PRINTER), colDots(null, PRINTER), colDots(8.43, PRINTER)], [230, 201, 194]);
  // Halves go up to the next dot: 43 at 150% is 64.5 and becomes 65, and 38 at 25% is 9.5 and
  // becomes 10.
  assert.deepEqual([scaled(43, 150), scaled(38, 25)], [65, 10]);
  const plan = laid(sheet(1, 1));
  assert.deepEqual(
    [plan.paper, plan.room],
    [
      { width: 2480, height: 3508 },
      { rows: 3053, cols: 2055 },
    ],
  );
  // The sides are swapped, so 2480 dots are now the height. The default top and bottom margins of
  // 0.75 inch take 225 dots each at 300 dots an inch, and the printer's `less` takes the last 5.
  assert.equal(laid(sheet(1, 1, { page: { orientation: 'landscape' } })).room.rows, 2480 - 225 - 225 - 5);
});

test('pages break where Excel breaks them', () => {
  const own = (first: number, last: number, size: number) => ({ usual: 15, own: [{ first, last, size }] });
  // The room is 3053 dots and a usual row takes 65, so 46 rows fit (2990). Two repeated rows take
  // 130 of it and leave 44. A break by hand at row 1 makes no empty page, since a page starts
  // there already. At 200% a row is 130 dots and 23 fit, while a scale of 5 is raised to 10.
  for (const [change, rows] of [
    [{}, '1-46 47-92 93-100'],
    [{ titles: { rows: { top: 1, bottom: 2 }, cols: null } }, '1-46 47-90 91-100'],
    [{ manual: { rows: [1, 21], cols: [] } }, '1-20 21-66 67-100'],
    [{ manual: { rows: [5, 6], cols: [] } }, '1-4 5-5 6-51 52-97 98-100'],
    // Hidden rows go where they fall, and a row higher than a page has one to itself.
    [{ rows: own(46, 60, 0) }, '1-61 62-100'],
    [{ rows: own(10, 10, 5000) }, '1-9 10-10 11-56 57-100'],
    [{ page: { scale: 200 } }, '1-23 24-46 47-69 70-92 93-100'],
    [{ page: { scale: 5 } }, '1-100'],
    [{ font: { name: 'Calibri', size: 11 } }, '1-49 50-98 99-100'],
    [
      { areas: [{ top: 50, left: 1, bottom: 100, right: 1 }], titles: { rows: { top: 1, bottom: 2 }, cols: null } },
      '50-93 94-100',
    ],
  ] as const) {
    assert.equal(rowsOf(sheet(100, 1, change)), rows, JSON.stringify(change));
  }
  // A usual column is 201 dots and the room across is 2055, so ten fit and 45 dots are left over.
  assert.equal(colsOf(sheet(1, 30)), '1-10 11-20 21-30');
  // What repeats takes its room on the first page too, where that begins after it.
  const beyond = sheet(1, 30, {
    areas: [{ top: 1, left: 3, bottom: 1, right: 12 }],
    titles: { rows: null, cols: { left: 1, right: 1 } },
  });
  // The repeated column leaves 1854 dots, which is nine columns, so the first page ends at 11 and
  // not at 12.
  assert.equal(colsOf(beyond), '3-11 12-12');
});

test('a sheet is fitted at the largest scale that takes no more pages', () => {
  // A 0 leaves that side free to take as many pages as it needs.
  const fit = (fitToWidth: number, fitToHeight: number) => ({ page: { fitToPage: true, fitToWidth, fitToHeight } });
  // At 34% a column is 68 dots and thirty take 2040 of 2055. At 35% it is 70 and they would need
  // 2100.
  assert.equal(laid(sheet(400, 30, fit(1, 0))).scale, 34);
  // At 94% a row is 61 dots and fifty take 3050 of 3053. At 95% it is 62 and they would need 3100.
  assert.equal(laid(sheet(50, 30, fit(0, 1))).scale, 94);
  assert.equal(laid(sheet(50, 5, fit(1, 1))).scale, 94);
  assert.equal(laid(sheet(5, 5, fit(1, 1))).scale, 100);
  // The search stops at 10% even if the columns still do not fit, so the plan succeeds with more
  // pages across than were asked for.
  const wide = laid(sheet(5, 500, fit(1, 0)));
  assert.deepEqual([wide.scale, wide.runs[0]!.cols.length > 1], [10, true]);
});

test('breaks by hand do not count along a side that is fitted', () => {
  const manual = { rows: [3], cols: [2] };
  // Each side is judged for itself: a 0 means that side is not fitted, so its break by hand still
  // cuts. All cases stay at 100% because so small a sheet fits without shrinking.
  for (const [fitToWidth, fitToHeight, cut] of [
    [1, 1, '1-5 / 1-3'],
    [1, 0, '1-2 3-5 / 1-3'],
    [0, 1, '1-5 / 1-1 2-3'],
  ] as const) {
    const plan = laid(sheet(5, 3, { manual, page: { fitToPage: true, fitToWidth, fitToHeight } }));
    assert.deepEqual([plan.scale, `${spans(plan.runs[0]!.rows)} / ${spans(plan.runs[0]!.cols)}`], [100, cut]);
  }
  // Without fitting both breaks count, and two spans down by two across make four pages.
  assert.equal(laid(sheet(5, 3, { manual, page: { scale: 90 } })).pages.length, 4);
});

test('blank pages at the end are left out, those between others are not', () => {
  // A long list in the first columns, and something beside its hundredth row.
  const reach: PrintSheet['reach'] = ([first, last]) => (first <= 100 && last >= 100 ? 12 : 2);
  const cuts = (change: Change): string =>
    laid(sheet(300, 20, { reach, ...change }))
      .pages.map(({ rows, cols }) => `${rows[0]}/${cols[0]}`)
      .join(' ');
  // Pages start every 46 rows, and columns 1 to 10 come first because the default order goes down
  // before across.
  const list = '1/1 47/1 93/1 139/1 185/1 231/1 277/1';
  // Pages are dropped from the end until one shows something. Rows 93 to 138 hold row 100 and
  // reach column 12, so 93/11 stays, and the blank 1/11 and 47/11 stay because they come before
  // it.
  assert.equal(cuts({}), `${list} 1/11 47/11 93/11`);
  // Going across first, only the very last page, 277/11, is blank at the end. The one before it
  // starts at column 1, which the list reaches.
  assert.equal(
    cuts({ page: { pageOrder: 'overThenDown' } }),
    '1/1 1/11 47/1 47/11 93/1 93/11 139/1 139/11 185/1 185/11 231/1 231/11 277/1',
  );
  const areas = [{ top: 1, left: 1, bottom: 300, right: 20 }];
  // Seven spans down by two across give 14, the trailing blank ones included.
  assert.equal(laid(sheet(300, 20, { reach, areas })).pages.length, 14, 'an area that was chosen prints whole');
});

test('pages are numbered on through the areas, down or across first', () => {
  const numbered = (one: PrintSheet) =>
    laid(one).pages.map(({ number, area, rows, cols }) => `${number}:${area} ${rows[0]}/${cols[0]}`);
  assert.deepEqual(numbered(sheet(50, 11)), ['1:0 1/1', '2:0 47/1', '3:0 1/11', '4:0 47/11']);
  // `firstPageNumber` shifts the numbers only; `area` still counts from 0.
  assert.deepEqual(numbered(sheet(50, 11, { page: { pageOrder: 'overThenDown', firstPageNumber: 5 } })), [
    '5:0 1/1',
    '6:0 1/11',
    '7:0 47/1',
    '8:0 47/11',
  ]);
  const areas = [
    { top: 1, left: 1, bottom: 47, right: 1 },
    { top: 9, left: 4, bottom: 9, right: 4 },
  ];
  const two = sheet(99, 9, { areas, manual: { rows: [3], cols: [] } });
  // Numbering goes on into the second area instead of starting again. The break at row 3 lies
  // above that area, so it cuts nothing there.
  assert.deepEqual(numbered(two), ['1:0 1/1', '2:0 3/1', '3:1 9/4']);
  assert.deepEqual(breaksOf(laid(two)), [
    { rows: [{ at: 3, manual: true }], cols: [] },
    { rows: [], cols: [] },
  ]);
});

test('what was not measured takes its likely size, and the layout says where its pages hang on that', () => {
  const courier = { name: 'Courier', size: 10 };
  // Each page is written as first and last row, then first and last column. A question mark at the
  // end means that `likely` is set.
  const cuts = (rows: number, cols: number, { digits, ...change }: Change = {}): string => {
    const plan = laid({ ...sheet(rows, cols, change), ...(digits ? { digits } : {}) });
    const pages = plan.pages.map(({ rows: own, cols: across }) => [...own, ...across].join(' ')).join(', ');
    return plan.likely ? `${pages}?` : pages;
  };
  // The mark appears when another candidate printer from `printersFor` would cut the sheet
  // differently, so the same font can be certain at 8 columns and not at 9. Fitting to more than
  // one page also sets it, but only if the sheet had to shrink: 30 columns on two pages do, 15 do
  // not. With headings a tenth column no longer fits, as ten alone already take 2010 of 2055 dots.
  for (const [rows, cols, change, pages] of [
    [40, 8, { font: courier }, '1 40 1 8'],
    [40, 9, { font: courier }, '1 40 1 9?'],
    [60, 8, { font: courier, manual: { rows: [31], cols: [] } }, '1 30 1 8, 31 60 1 8'],
    [9, 3, { font: { name: 'Never Heard Of', size: 10 } }, '1 9 1 3'],
    [50, 3, { font: { name: 'Calibri', size: 12 } }, '1 49 1 3, 50 50 1 3?'],
    [40, 7, { digits: 10 }, '1 40 1 7'],
    [40, 9, { digits: 10 }, '1 40 1 8, 1 40 9 9?'],
    [40, 5, { digits: 10, font: courier }, '1 40 1 5'],
    // Row numbers and column letters take room of their own.
    [40, 9, { options: { ...NO_OPTIONS, headings: true } }, '1 40 1 9'],
    [46, 10, { options: { ...NO_OPTIONS, headings: true } }, '1 46 1 9, 1 46 10 10?'],
    [40, 30, { page: { fitToPage: true, fitToWidth: 2 } }, '1 40 1 15, 1 40 16 30?'],
    [40, 15, { page: { fitToPage: true, fitToWidth: 2 } }, '1 40 1 10, 1 40 11 15'],
  ] as const) {
    assert.equal(cuts(rows, cols, change), pages, JSON.stringify(change));
  }
});

test('what cannot be laid out is refused', () => {
  // The first sheet names a paper whose size is not known. The second would take over 22,000 spans
  // down by over 1,600 across, and it is refused before any page is listed.
  for (const [one, why] of [
    [sheet(99, 9, { page: { paperSize: 118 } }), /paper size/],
    [sheet(1_048_576, 16_384), /32,767 pages/],
  ] as const) {
    const plan = layOut(one);
    assert.match(plan.ok ? '' : plan.why, why);
  }
});

test("a sheet's own lines are taken as they show", () => {
  // `sheet(1, 1)` stands in for the paper settings. Its rows, columns, extent and font are
  // replaced by what was scanned and by the facts given here.
  const read = (inner: string, fitted?: ReadonlyMap<number, number>) => {
    const scan = scanSheet(`<worksheet>${inner}</worksheet>`);
    return shapeOf(scan, sheet(1, 1), {
      font: { name: 'Calibri', size: 11 },
      extent: { maxRow: 9, maxCol: 9 },
      ...(fitted ? { fitted } : {}),
    });
  };
  // The columns are listed out of order on purpose, since cutting into pages needs them sorted.
  // Row 5 has no height of its own and takes 45 from `fitted`.
  const shape = read(
    '<sheetFormatPr defaultRowHeight="15" defaultColWidth="9"/><cols><col min="3" max="4" width="20"/><col min="1" max="1" hidden="1"/></cols>' +
      '<sheetData><row r="1"/><row r="2"/><row r="3" ht="30"/><row r="4" hidden="1"/><row r="5"/></sheetData>',
    new Map([[5, 45]]),
  );
  assert.ok(shape.ok);
  const sizes = (lines: PrintSheet['rows'] | PrintSheet['cols']) =>
    lines.own.map(({ first, last, size }) => [first, last, size]);
  // Listed rows of equal height that follow each other are joined, so rows 1 and 2 become one run.
  // A hidden row has size 0.
  assert.deepEqual(sizes(shape.sheet.rows), [
    [1, 2, 15],
    [3, 3, 30],
    [4, 4, 0],
    [5, 5, 45],
  ]);
  assert.deepEqual(
    [sizes(shape.sheet.cols), shape.sheet.cols.usual],
    [
      [
        [1, 1, 0],
        [3, 4, 20],
      ],
      9,
    ],
  );
  // A `baseColWidth` that differs from the usual is carried on as `digits`.
  const wide = read('<sheetFormatPr baseColWidth="12" defaultRowHeight="15"/><sheetData><row r="1"/></sheetData>');
  assert.equal(wide.ok && wide.sheet.digits, 12);
});
