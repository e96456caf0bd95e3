/*
 * Feeds small hand-built XML strings to the functions that edit a workbook's sheet list, its
 * document properties and its calculation chain, and compares nearly every result as a whole
 * string. Because of that, a changed quote, space or attribute order fails a test just as a wrong
 * value does. The sheet tests share the three sheets below: a plan lists them by their opened
 * position, and the expected workbook is built by the same helper as the input.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { appXml, calcChainWithout, calcChainWithoutCells, workbookXml } from './structure.ts';
import type { ListedSheet, SheetListPlan } from './types.ts';

const REL_NS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
/**
 * The prefix `rel` stands where `r` is usual, so a new sheet's id must take its prefix from the
 * namespace declaration. The view's prefixed attribute has to stay last when others are added.
 */
const book = (sheets: string, names = '', view = '<workbookView xr2:uid="{1}"/>') =>
  `<workbook xmlns:rel="${REL_NS}"><bookViews>${view}</bookViews><sheets>${sheets}</sheets>${names}</workbook>`;
const A = `<sheet name='A' sheetId="1" rel:id="rId1"/>`;
/**
 * The name holds text that looks like a state attribute, so a plain text search for `state=` would
 * edit the name.
 */
const B = '<sheet name="x state=\'y\' z" sheetId="2" state="hidden" rel:id="rId2"/>';
const C = '<sheet name="C" sheetId="3" rel:id="rId3"/>';
/**
 * `orig` counts from 0 in the opened list. `rid` may be null because an opened sheet keeps its own
 * element.
 */
const opened = (orig: number, name: string, state: ListedSheet['state'] = 'visible'): ListedSheet => ({
  orig,
  name,
  state,
  sheetId: orig + 1,
  rid: null,
});
const a = opened(0, 'A');
const b = opened(1, "x state='y' z", 'hidden');
const c = opened(2, 'C');
const plan = (final: readonly ListedSheet[], active = 0, map = new Map<string, string>()): SheetListPlan => ({
  final,
  active,
  map,
});

test('renamed, hidden and shown sheets change where they stand', () => {
  // The line breaks survive because an unchanged order is edited element by element; a rebuilt
  // list is joined without them.
  const text = book(`${A}\n${B}\n${C}`);
  assert.equal(workbookXml(text, plan([a, b, c])), text);
  const final = [opened(0, "O'Brien"), { ...b, state: 'visible' as const }, { ...c, state: 'veryHidden' as const }];
  const now = `<sheet name='O&apos;Brien' sheetId="1" rel:id="rId1"/>
<sheet name="x state='y' z" sheetId="2" rel:id="rId2"/>
<sheet name="C" sheetId="3" state="veryHidden" rel:id="rId3"/>`;
  assert.equal(workbookXml(text, plan(final)), book(now));
});

test('a workbook without a view gets one where another sheet than the first is in front', () => {
  const text = book(A + B + C).replace(/<bookViews>.*<\/bookViews>/, '');
  assert.equal(workbookXml(text, plan([a, b, c])), text);
  const hidden = workbookXml(text, plan([{ ...a, state: 'hidden' }, b, c], 2));
  assert.match(hidden, /<bookViews><workbookView firstSheet="2" activeTab="2"\/><\/bookViews><sheets>/);
});

test('what belongs to a sheet follows it or goes with it', () => {
  const names =
    '<definedNames><definedName name="n" localSheetId="0">A!$A$1</definedName>' +
    '<definedName name="n" localSheetId="2">C!$A$1</definedName></definedNames>';
  const fresh: ListedSheet = { orig: null, name: 'N & M', sheetId: 7, rid: 'rId9', state: 'hidden' };
  const made = '<sheet name="N &amp; M" sheetId="7" state="hidden" rel:id="rId9"/>';
  const text = book(A + B + C, names, '<workbookView firstSheet="2" activeTab="2" xr2:uid="{1}"/>');
  // C moves from place 2 to 0, so its name's `localSheetId` becomes 0, while A's name goes with A.
  // The map renames the formula alone: the sheet element takes its name from the plan.
  assert.equal(
    workbookXml(text, plan([c, fresh, b], 0, new Map([['C', 'D']]))),
    book(
      C + made + B,
      '<definedNames><definedName name="n" localSheetId="0">D!$A$1</definedName></definedNames>',
      '<workbookView firstSheet="0" activeTab="0" xr2:uid="{1}"/>',
    ),
  );
  // Both names belonged to deleted sheets, so the whole list goes, as an empty one is not allowed.
  assert.equal(workbookXml(book(A + B + C, names), plan([b], 0)), book(B));
});

test('the first tab shown is one that shows', () => {
  const now = '<workbookView firstSheet="2" activeTab="2" xr2:uid="{1}"/>';
  const hiddenA = A.replace('sheetId="1"', 'sheetId="1" state="hidden"');
  assert.equal(
    workbookXml(book(A + B + C), plan([{ ...a, state: 'hidden' }, b, c], 2)),
    book(hiddenA + B + C, '', now),
  );
});

test("the document's list of sheets", () => {
  const lp = (text: string) => `<vt:lpstr>${text}</vt:lpstr>`;
  const app = (counts: readonly number[], titles: readonly string[]) =>
    `<Properties><HeadingPairs><vt:vector size="4" baseType="variant">${['Worksheets', 'Named Ranges']
      .map((label, i) => `<vt:variant>${lp(label)}</vt:variant><vt:variant><vt:i4>${counts[i]}</vt:i4></vt:variant>`)
      .join('')}</vt:vector></HeadingPairs><TitlesOfParts><vt:vector size="${titles.length}" baseType="lpstr">${titles
      .map(lp)
      .join('')}</vt:vector></TitlesOfParts></Properties>`;
  const text = app([2, 3], ['A', 'Q 1', "'Q 1'!Print_Area", 'A!n', 'Rate']);
  const listed = [{ was: ['A', 'Q 1'], now: ['B & C'] }];
  const changes = { listed, map: new Map([['Q 1', 'B & C']]), gone: new Set(['A']) };
  // `A!n` goes with A, so the counts fall from 2 and 3 to 1 and 2; `Rate` names no sheet and
  // stays.
  const now = app([1, 2], ['B &amp; C', "'B &amp; C'!Print_Area", 'Rate']);
  assert.equal(appXml(text, changes), now);
  // Its headings are in the language of the Excel that saved it.
  const translated = (markup: string): string => markup.replace('Worksheets', 'Planilhas');
  assert.equal(appXml(translated(text), changes), translated(now));
  const untrue = app([2, 1], ['A', 'Old', 'Rate']);
  assert.equal(appXml(untrue, changes), untrue);
  // Counts of 9 and 3 claim 12 titles where 5 stand, which gives null.
  assert.equal(appXml(text.replace('<vt:i4>2<', '<vt:i4>9<'), changes), null);
  // A name may be a sheet's too.
  const named = { listed: [{ was: ['Sales'], now: ['Costs', 'New'] }], map: new Map(), gone: new Set<string>() };
  // A matched list is used up, so the second `Sales` is kept as a defined name.
  assert.equal(appXml(app([1, 1], ['Sales', 'Sales']), named), app([2, 1], ['Costs', 'New', 'Sales']));
});

test('the calculation chain loses entries and nothing else', () => {
  const chain = (inner: string) => `<calcChain>${inner}</calcChain>`;
  // A2 and B2 carry no `i` and take the sheet of the entry before: 1 and 2.
  const text = chain('<c r="A1" i="1" l="1"/><c r="A2"/><c r="B1" i="2"/><c r="B2" s="1"/>');
  assert.equal(calcChainWithout(text, new Set([1])), chain('<c r="B1" i="2"/><c r="B2" s="1"/>'));
  assert.equal(calcChainWithout(text, new Set([1, 2])), null);
  const without = (cells: [number, string[]][]) =>
    calcChainWithoutCells(text, new Map(cells.map(([sheet, refs]) => [sheet, new Set(refs)])));
  assert.equal(without([[1, ['A1']]]), chain('<c r="A2" i="1" l="1"/><c r="B1" i="2"/><c r="B2" s="1"/>'));
  // A1 hands on its level and B1 its sheet 2, past the removed A2, so B2 ends up with both.
  assert.equal(
    without([
      [1, ['A1', 'A2']],
      [2, ['B1']],
    ]),
    chain('<c r="B2" i="2" l="1" s="1"/>'),
  );
  assert.equal(without([[9, ['A1']]]), text);
});
