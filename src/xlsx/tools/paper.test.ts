/*
 * These tests check that a worksheet's print settings are read from its markup and written back in
 * Excel's spelling. Reading goes through `readPaper`, whose raw `setup` text `pageOf` turns into a
 * `PageSetting`. Writing takes the old element's text along with the new values, so that whatever
 * the app does not handle survives. Markup is compared as exact strings, which makes the order of
 * attributes and the leaving out of defaults part of what is tested.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  breaksXml,
  DEFAULT_MARGINS,
  excelNumber,
  headerFooterXml,
  inchesOf,
  madePageXml,
  marginsXml,
  optionsXml,
  pageOf,
  pageProblem,
  pageSetupXml,
  readPaper,
} from './paper.ts';
import type { PageSetting } from './types.ts';

/**
 * `head` goes before the cell data and `after` behind it, as elements such as `sheetPr` and
 * `pageMargins` have their places on different sides of it.
 */
const sheet = (after: string, head = ''): string =>
  `<worksheet xmlns="n">${head}<sheetData><row r="1"/></sheetData>${after}</worksheet>`;

/**
 * This is the paper that `pageOf` falls back on when a sheet has no page setup at all.
 */
const A4 = { paperSize: 9, orientation: 'portrait' } as const;
const page = (change: Partial<PageSetting> = {}): PageSetting => ({ ...pageOf(null, false, A4), ...change });
/**
 * Markup is taken through both steps, reading and then interpreting, so a case can start from the
 * attributes alone.
 */
const pageIn = (markup: string): PageSetting => {
  const { setup, fitToPage } = readPaper(sheet(markup));
  return pageOf(setup, fitToPage, A4);
};

test('a sheet that says nothing of its paper has the usual margins and stands on the printer', () => {
  const paper = readPaper(sheet(''));
  assert.deepEqual(
    [paper.margins, paper.hasMargins, paper.setup, paper.fitToPage],
    [DEFAULT_MARGINS, false, null, false],
  );
  const { oddHeader, ...flags } = paper.headerFooter;
  assert.deepEqual(
    [oddHeader, flags.differentFirst, flags.scaleWithDoc, flags.alignWithMargins],
    ['', false, true, true],
  );
  assert.deepEqual([paper.breaks, paper.options.gridLines], [{ rows: [], cols: [] }, false]);
  // With no `pageSetup` the paper comes from the fallback, here A4 as 9. An element that is there
  // but names no paper gives 1 instead, as a later test shows.
  assert.deepEqual([page().paperSize, page().scale, page().firstPageNumber], [9, 100, null]);
});

test("a sheet's own elements are read, and none inside another", () => {
  // The margins inside the custom view must not win, so left is 1 and not 5. A top of "x" is no
  // number and leaves the default in place. The header is unescaped just once, so a doubly escaped
  // ampersand keeps one level, and its line break becomes a plain newline.
  const paper = readPaper(
    sheet(
      '<customSheetViews><customSheetView><pageMargins left="5"/></customSheetView></customSheetViews>' +
        '<printOptions gridLines="true" headings="on"/><pageMargins left="1" top="x"/>' +
        '<headerFooter scaleWithDoc="0"><oddHeader>a &amp;amp; b\r\n&amp;P</oddHeader></headerFooter>' +
        '<rowBreaks count="2"><brk id="5" man="1"></brk><brk max="3"/></rowBreaks><colBreaks/>',
      '<sheetPr><pageSetUpPr fitToPage="1"/></sheetPr>',
    ),
  );
  assert.deepEqual(paper.margins, { ...DEFAULT_MARGINS, left: 1 });
  assert.deepEqual([paper.options.gridLines, paper.options.headings, paper.fitToPage], [true, false, true]);
  assert.deepEqual([paper.headerFooter.oddHeader, paper.headerFooter.scaleWithDoc], ['a &amp; b\n&P', false]);
  // Each break keeps its exact text so that it can be written back unchanged. One without an `id`
  // counts as 0, and one without `man` as not made by hand.
  assert.deepEqual(
    paper.breaks.rows.map(({ id, man, text }) => [id, man, text]),
    [
      [5, true, '<brk id="5" man="1"></brk>'],
      [0, false, '<brk max="3"/>'],
    ],
  );
});

test('a page means Letter where it does not name its paper', () => {
  // `firstPageNumber` counts only together with `useFirstPageNumber`: the 4 alone gives null, and
  // the flag alone gives 1.
  for (const [attrs, paperSize, orientation, first] of [
    ['', 1, 'portrait', null],
    ['paperSize="8" orientation="default" firstPageNumber="4"', 8, 'portrait', null],
    ['orientation="landscape" useFirstPageNumber="1"', 1, 'landscape', 1],
    ['useFirstPageNumber="1" firstPageNumber="4"', 1, 'portrait', 4],
  ] as const) {
    const got = pageIn(`<pageSetup ${attrs}/>`);
    assert.deepEqual([got.paperSize, got.orientation, got.firstPageNumber], [paperSize, orientation, first], attrs);
  }
});

test('a page is written as Excel writes it, the attributes of its printer left as they are', () => {
  const own = readPaper(sheet('<pageSetup paperSize="9" scale="75" horizontalDpi="600" verticalDpi="0" r:id="rId1"/>'));
  // The change is laid over what the element already said, so an empty change shows what merely
  // rewriting it does.
  const change = (now: Partial<PageSetting>) =>
    pageSetupXml(own.setup, { ...pageOf(own.setup, false, A4), ...now }, '');
  const rest = 'horizontalDpi="600" verticalDpi="0" r:id="rId1"/>';
  assert.equal(change({}), `<pageSetup paperSize="9" scale="75" orientation="portrait" ${rest}`);
  // Values equal to their defaults are dropped: paper size 1, scale 100 and a first page number of
  // 1, for which the flag alone is enough. Orientation is written even when it is portrait.
  assert.equal(
    change({ paperSize: 1, scale: 100, fitToHeight: 0, errors: 'NA', firstPageNumber: 1, draft: true }),
    `<pageSetup fitToHeight="0" orientation="portrait" draft="1" useFirstPageNumber="1" errors="NA" ${rest}`,
  );
  // A negative number is stored as an unsigned 32-bit one: 4294967296 - 5 = 4294967291. Reading
  // must turn it back into -5.
  const below = change({ firstPageNumber: -5 });
  assert.match(below, / firstPageNumber="4294967291" /);
  assert.equal(pageIn(below).firstPageNumber, -5);
  // The second argument is the namespace prefix that the sheet's own elements carry; with an empty
  // one no colon is written.
  assert.equal(madePageXml(A4, 'x'), '<x:pageSetup paperSize="9" orientation="portrait"/>');
  assert.equal(madePageXml({ paperSize: 1, orientation: 'landscape' }, ''), '<pageSetup orientation="landscape"/>');
});

test('what Excel would not take for a page is refused', () => {
  // Null marks settings that must pass. The pairs sit on either side of a limit, so -32765 is
  // taken and -32766 is not. The casts to `never` let in values that the types forbid. Fitting
  // with 0 both ways is refused because neither side would be bounded.
  for (const [change, why] of [
    [{}, null],
    [{ paperSize: 119 }, /paper size/],
    [{ orientation: 'default' as never }, /upright/],
    [{ scale: 9 }, /10% to 400%/],
    [{ fitToWidth: 1.5 }, /whole number of pages/],
    [{ fitToPage: true, fitToWidth: 0, fitToHeight: 0 }, /across, down, or both/],
    [{ firstPageNumber: -32_765 }, null],
    [{ firstPageNumber: -32_766 }, /first page's number/],
    [{ pageOrder: 'up' as never }, /down and then across/],
    [{ cellComments: 'x' as never }, /^Notes/],
    [{ errors: 'x' as never }, /^Errors/],
  ] as const) {
    const found = pageProblem(page(change));
    if (why === null) assert.equal(found, null);
    else assert.match(found ?? '', why);
  }
});

test('margins, options, headers and breaks are written as Excel writes them', () => {
  assert.equal(
    marginsXml(null, { ...DEFAULT_MARGINS, left: 1 }, ''),
    '<pageMargins left="1" right="0.7" top="0.75" bottom="0.75" header="0.3" footer="0.3"/>',
  );
  // A margin that stays keeps its spelling.
  assert.equal(
    marginsXml('<pageMargins left="0.70" top="0.750" a="1"></pageMargins>', { ...DEFAULT_MARGINS, right: 2 }, ''),
    '<pageMargins left="0.70" right="2" top="0.750" bottom="0.75" header="0.3" footer="0.3" a="1"></pageMargins>',
  );
  const none = { horizontalCentered: false, verticalCentered: false, headings: false, gridLines: false };
  // Turning off the only option leaves nothing to say, so null is returned and no element is
  // written. In the next case `gridLinesSet` is not one of the four options, so it is kept and the
  // element with it.
  assert.equal(optionsXml('<printOptions gridLines="true"/>', none, ''), null);
  assert.equal(
    optionsXml('<printOptions gridLines="1" gridLinesSet="0"/>', none, ''),
    '<printOptions gridLinesSet="0"/>',
  );
  assert.equal(
    optionsXml(null, { ...none, gridLines: true, headings: true }, 'x'),
    '<x:printOptions headings="1" gridLines="1"/>',
  );
  const { headerFooter } = readPaper(sheet(''));
  // Settings that all stand at their defaults also give null, while a single flag that differs is
  // enough for an element.
  assert.equal(headerFooterXml(headerFooter, ''), null);
  assert.equal(headerFooterXml({ ...headerFooter, scaleWithDoc: false }, ''), '<headerFooter scaleWithDoc="0"/>');
  // Newlines go out as a carriage return and a line feed, the reverse of what reading does, and
  // the text is escaped.
  assert.equal(
    headerFooterXml({ ...headerFooter, differentFirst: true, oddFooter: '&P\n<b>' }, ''),
    '<headerFooter differentFirst="1"><oddFooter>&amp;P\r\n&lt;b&gt;</oddFooter></headerFooter>',
  );
  // This break is not marked as made by hand, so it shows that an existing one keeps its own text
  // and attributes.
  const had = [{ id: 3, man: false, text: '<brk id="3" min="2"/>' }];
  // The ids are sorted and the second 5 is dropped. Both breaks are in `count`, but only the new
  // one is in `manualBreakCount`. The `max` of 16383 is the last column counted from 0.
  assert.equal(
    breaksXml('rowBreaks', [5, 3, 5], had, ''),
    '<rowBreaks count="2" manualBreakCount="1"><brk id="3" min="2"/><brk id="5" max="16383" man="1"/></rowBreaks>',
  );
  assert.equal(breaksXml('colBreaks', [], had, ''), null);
});

test('a margin typed in centimetres is spelt as Excel spells it', () => {
  // Cells are matched to the digit, up to 17 significant ones. A value below 0.1, such as 0.1 cm
  // in inches, is written with a capital E and an exponent, while 2.54 cm comes out as a plain 1.
  for (const [value, unit, text] of [
    [1, 'cm', '0.39370078740157477'],
    [0.1, 'cm', '3.9370078740157487E-2'],
    [1.8, 'cm', '0.70866141732283472'],
    [2.54, 'cm', '1'],
    [0.25, 'in', '0.25'],
    [0, 'in', '0'],
  ] as const) {
    assert.equal(excelNumber(inchesOf(value, unit)), text);
  }
  // A number this small keeps JavaScript's own spelling, with a small e.
  assert.equal(excelNumber(1e-7), '1e-7');
});
