/*
 * Checks that changes to a worksheet's markup land in the right place and leave the text around
 * them as it was. Most cases build a tiny sheet from markup before and after its cell table, and
 * pass the expected markup through the same helper, so equality covers the whole sheet. They go
 * from elements after the cells to the sheet's properties, then to single tags, format properties
 * and the first view.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  elementText,
  tagWith,
  topLevel,
  withElement,
  withFormatPr,
  withOutlinePr,
  withPageSetUpPr,
  withSheetPr,
  withSheetView,
  withTabColor,
} from './sheetxml.ts';

const sheet = (tail: string, head = '') => `<worksheet>${head}<sheetData><row r="1"/></sheetData>${tail}</worksheet>`;

test('an element goes after the last of those that come before it', () => {
  // The first end tag of this name closes an inner element, so the end of the outer one cannot be
  // found by searching for the nearest end tag.
  const nested =
    '<controls><mc:AlternateContent><mc:Choice><mc:AlternateContent/><mc:AlternateContent></mc:AlternateContent>' +
    '</mc:Choice></mc:AlternateContent></controls>';
  // Puts the same nesting directly in the worksheet, one level deeper in its own name.
  const alternate = nested.replaceAll('controls>', 'mc:AlternateContent>');
  // The place is after the last element of lower rank, even when the sheet is out of order:
  // conditionalFormatting follows a mergeCells that stands after pageMargins. An unranked element
  // such as odd is ignored in that search, and one inside a comment or another element is not
  // found at all.
  const cases: [tail: string, local: string, now: string][] = [
    ['<mergeCells/><pageMargins/>', 'autoFilter', '<autoFilter/><mergeCells/><pageMargins/>'],
    ['<mergeCells/><pageMargins/>', 'dataValidations', '<mergeCells/><dataValidations/><pageMargins/>'],
    ['<pageMargins/><mergeCells/>', 'conditionalFormatting', '<pageMargins/><mergeCells/><conditionalFormatting/>'],
    ['<!-- <extLst/> --><odd/><extLst>x</extLst>', 'extLst', '<!-- <extLst/> --><odd/><extLst/>'],
    ['<autoFilter><sortState/></autoFilter>', 'sortState', '<autoFilter><sortState/></autoFilter><sortState/>'],
    // Form controls are saved with an element inside one of the same name.
    [`${alternate}<tableParts>1</tableParts>`, 'tableParts', `${alternate}<tableParts/>`],
  ];
  for (const [tail, local, now] of cases) {
    assert.equal(withElement(sheet(tail), local, `<${local}/>`), sheet(now));
  }
  const text = sheet('<odd/>');
  assert.equal(withElement(text, 'autoFilter', null), text);
  assert.equal(withElement(sheet('<picture/><odd/>'), 'picture', null), text);
  // Columns stand before the cells and have no rank here. The error comes only when there is
  // markup to place; null returns the text first.
  assert.throws(() => withElement(text, 'cols', '<cols/>'), /^Error: sheetxml: cols is not a worksheet element/);
  assert.deepEqual(
    topLevel(sheet(`${nested}<extLst/>`)).map(one => one.local),
    ['controls', 'extLst'],
  );
  assert.equal(elementText(sheet('<a/><b>1</b>'), 'b'), '<b>1</b>');
});

test("a sheet's prefix goes on every element made", () => {
  const text = '<x:worksheet><x:sheetData/></x:worksheet>';
  const filter = (prefix: string) => `<${prefix}:autoFilter/>`;
  assert.equal(withElement(text, 'autoFilter', filter), '<x:worksheet><x:sheetData/><x:autoFilter/></x:worksheet>');
  // With no sheetPr yet, both it and its child are made, and both take the root's prefix.
  assert.match(withOutlinePr(text, 'summaryBelow', '0'), /<x:sheetPr><x:outlinePr summaryBelow="0"\/><\/x:sheetPr>/);
});

test("the sheet's properties are put in, and leave nothing when they go", () => {
  const below = (value: string | null) => (text: string) => withOutlinePr(text, 'summaryBelow', value);
  const fit = (value: string | null) => (text: string) => withPageSetUpPr(text, 'fitToPage', value);
  const colour = (markup: string | null) => (text: string) => withTabColor(text, markup);
  // The children keep the order tabColor, outlinePr, pageSetUpPr whichever is added last. When the
  // last child goes, sheetPr goes too, unless it has attributes such as codeName; then it closes
  // on itself.
  const cases: [head: string, change: (text: string) => string, now: string][] = [
    ['', below('0'), '<sheetPr><outlinePr summaryBelow="0"/></sheetPr>'],
    ['<sheetPr><outlinePr summaryBelow="0"/></sheetPr>', below(null), ''],
    ['<sheetPr codeName="S"><outlinePr summaryBelow="0"/></sheetPr>', below(null), '<sheetPr codeName="S"/>'],
    ['<sheetPr codeName="S" />', below('0'), '<sheetPr codeName="S"><outlinePr summaryBelow="0"/></sheetPr>'],
    ['<sheetPr><tabColor/></sheetPr>', below('0'), '<sheetPr><tabColor/><outlinePr summaryBelow="0"/></sheetPr>'],
    ['<sheetPr><outlinePr/></sheetPr>', fit('1'), '<sheetPr><outlinePr/><pageSetUpPr fitToPage="1"/></sheetPr>'],
    ['<sheetPr><outlinePr/></sheetPr>', colour('<tabColor/>'), '<sheetPr><tabColor/><outlinePr/></sheetPr>'],
    ['<sheetPr><tabColor rgb="1"/></sheetPr>', colour(null), ''],
    ['', colour(null), ''],
    ['<sheetPr a="1"/>', text => withSheetPr(text, 'a', null), ''],
    ['<sheetPr a="1"/>', text => withSheetPr(text, 'b', 'x>"'), '<sheetPr b="x>&quot;" a="1"/>'],
  ];
  for (const [head, change, now] of cases) assert.equal(change(sheet('', head)), sheet('', now));
});

test('a tag takes new attributes in order and keeps its bytes when nothing changes', () => {
  const order = ['a', 'b', 'c'];
  // The single quotes and the space before ">" show whether the tag was rebuilt: any real change
  // writes double quotes and drops that space.
  const tag = `<x a='1' c="3" x14:d="4" >`;
  assert.equal(tagWith(tag, new Map([['a', '1']]), order), tag);
  assert.equal(tagWith(tag, new Map([['b', '2']]), order), '<x a="1" b="2" c="3" x14:d="4">');
  // Neither z nor x14:d is in the order, so they share the last rank and z goes to the end.
  assert.equal(
    tagWith(
      tag,
      new Map([
        ['z', '2'],
        ['c', null],
      ]),
      order,
    ),
    '<x a="1" x14:d="4" z="2">',
  );
  const format = sheet('', '<sheetFormatPr defaultRowHeight="15" x14ac:dyDescent="0.25"/>');
  assert.equal(
    withFormatPr(format, new Map([['outlineLevelRow', '1']])),
    sheet('', '<sheetFormatPr defaultRowHeight="15" outlineLevelRow="1" x14ac:dyDescent="0.25"/>'),
  );
  // Null tells the caller that there is no sheetFormatPr to change, even when no changes were
  // asked for.
  assert.equal(withFormatPr(sheet(''), new Map()), null);
});

test('new panes replace the old ones and leave what else the view holds', () => {
  // `inner` starts within the start tag, so a case may close the view on itself or go on to its
  // children.
  const view = (inner: string) => sheet('', `<sheetViews><sheetView a="1"${inner}</sheetViews>`);
  // The pane within extLst is not a direct child of the view; the walk steps over extLst whole, so
  // that pane stays.
  const old = view('><pane x="1"/><selection/><extLst><pane/></extLst></sheetView>');
  assert.equal(
    withSheetView(old, new Map(), '<pane x="2"/>', []),
    view('><pane x="2"/><extLst><pane/></extLst></sheetView>'),
  );
  // An empty string takes the panes away, and a view left with no content closes on itself. Null,
  // as in the next check, leaves the content alone.
  assert.equal(withSheetView(view('><pane/><selection/></sheetView>'), new Map(), '', []), view('/>'));
  assert.equal(withSheetView(old, new Map([['a', '1']]), null, []), old);
  const made = '<sheetViews><sheetView workbookViewId="0" a="1"/></sheetViews>';
  // Whether sheetViews is missing, closed on itself or empty, a whole new one with a view is made.
  // With no sheetFormatPr to stand before, it goes before cols.
  for (const none of ['', '<sheetViews/>', '<sheetViews></sheetViews>']) {
    const head = `<dimension ref="A1"/>${none}<cols><col/></cols>`;
    // When `none` is empty the pattern is just "/>", whose first match is the end of dimension, so
    // the new views are expected right after it.
    assert.equal(
      withSheetView(sheet('', head), new Map([['a', '1']]), null, []),
      sheet('', head.replace(`/>${none}`, `/>${made}`)),
    );
  }
});
