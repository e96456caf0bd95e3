/*
 * Checks how blocks become reference text and back, and how a sheet's print area and titles are
 * read from the workbook's defined names and put into them. It goes from single references up to
 * whole workbook markup, which one small builder makes for both the input and the expected result,
 * so changes are compared as exact strings.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { areaOfRef, areasText, areaWords, printNames, refsIn, titleAreas, withPrintName } from './printnames.ts';

test('blocks are written as Excel names them, and read back', () => {
  for (const [ref, fixed] of [
    ['A1', '$A$1'],
    ['A1:C5', '$A$1:$C$5'],
    ['A:C', '$A:$C'],
    ['1:5', '$1:$5'],
  ] as const) {
    const area = areaOfRef(ref)!;
    assert.deepEqual([areaWords(area), areaWords(area, '$')], [ref, fixed]);
    assert.deepEqual(areaOfRef(fixed), area);
  }
  assert.deepEqual(areaOfRef('c5:a1'), areaOfRef('A1:C5'));
  // XFE is one column past the last, XFD, and 1048577 is one row past the last. 'A1:B' and 'A:1'
  // mix kinds of corner, which makes no block.
  for (const none of ['', 'A', 'A1:B', 'A0', 'XFE1', 'A1048577', '#REF!', 'A:1'])
    assert.equal(areaOfRef(none), null, none);
  const titles = titleAreas({ rows: { top: 1, bottom: 2 }, cols: { left: 1, right: 2 } });
  assert.equal(areasText("'Q1 2026'", titles), "'Q1 2026'!$A:$B,'Q1 2026'!$1:$2");
});

test("a name's text falls into references where it holds nothing else", () => {
  // Empty text gives an empty list, since the loop never runs, while a comma at the very end gives
  // null. The quoted name holds a comma and a doubled quote, so splitting the text at commas would
  // break it.
  for (const [text, refs] of [
    ['', []],
    [
      'Sales!$A$1,Sales!$D$5:$E$6',
      [
        ['Sales', '$A$1'],
        ['Sales', '$D$5:$E$6'],
      ],
    ],
    ["'It''s, here'!$A:$A", [["It's, here", '$A:$A']]],
    ['$A$1', null],
    ['Sales!$A$1,', null],
  ] as const) {
    assert.deepEqual(refsIn(text), refs, text);
  }
});

type Named = readonly [name: string, place: number | null, text: string];

/**
 * Without names the whole list element is left out, so a result that lost its last name can be
 * compared with `workbook()`. Texts go in unescaped.
 */
const workbook = (...names: Named[]): string =>
  `<workbook><sheets><sheet name="S"/></sheets><functionGroups/>${
    names.length === 0
      ? ''
      : `<definedNames>${names
          .map(([name, place, text]) => {
            return `<definedName name="${name}"${place === null ? '' : ` localSheetId="${place}"`}>${text}</definedName>`;
          })
          .join('')}</definedNames>`
  }</workbook>`;

const AREA = '_xlnm.Print_Area';
const TITLES = '_xlnm.Print_Titles';

test('what a sheet prints is read from its own names, where they say no more than that', () => {
  const read = (...names: Named[]) => printNames(workbook(...names), 0, name => name.toUpperCase() === 'S');
  // The first name is local to another sheet and the second is no print name, so both are passed
  // over and `readable` stays true.
  assert.deepEqual(read([AREA, 1, 'S!$A$1'], ['Other', 0, 'S!$A$1']), { area: null, titles: null, readable: true });
  assert.deepEqual(read([AREA, 0, 's!$A$1']).area, [{ top: 1, left: 1, bottom: 1, right: 1 }]);
  assert.deepEqual(read([TITLES, 0, 'S!$B:$C,S!$1:$2']).titles, {
    rows: { top: 1, bottom: 2 },
    cols: { left: 2, right: 3 },
  });
  assert.equal(read([AREA, 0, '']).readable, true);
  // In turn: another sheet, a reference that is no block, a formula, a title that is neither whole
  // rows nor whole columns, and two bands of rows where only one can be held.
  for (const [name, text] of [
    [AREA, 'T!$A$1'],
    [AREA, 'S!#REF!'],
    [AREA, 'OFFSET(S!$A$1,0,0)'],
    [TITLES, 'S!$A$1:$B$2'],
    [TITLES, 'S!$1:$2,S!$4:$5'],
  ] as const) {
    assert.equal(read([name, 0, text]).readable, false, text);
  }
});

test('a print name goes where Excel keeps it, and the list goes with its last', () => {
  const made = withPrintName(workbook(), AREA, 0, 'S!$A$1');
  assert.equal(made, workbook([AREA, 0, 'S!$A$1']));
  assert.equal(withPrintName(made, AREA, 0, null), workbook());
  assert.equal(withPrintName(workbook(), AREA, 0, null), workbook());
  const others = [
    ['Data', null, '1'],
    [AREA, 0, 'S!$A$1'],
    ['TaxRate', null, '2'],
  ] as const;
  const [data, area, rate] = others;
  // The new name is expected after its namesake for place 0 and before TaxRate, with its ampersand
  // escaped.
  assert.equal(
    withPrintName(workbook(...others), AREA, 2, "'A&B'!$A$1"),
    workbook(data, area, [AREA, 2, "'A&amp;B'!$A$1"], rate),
  );
  assert.equal(withPrintName(workbook(...others), AREA, 0, 'S!$B$2'), workbook(data, [AREA, 0, 'S!$B$2'], rate));
});
