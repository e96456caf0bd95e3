/*
 * Checks the rules for defined names from typing to saving: which texts may be names, which
 * formulas they may stand for, how they sort, and how changes are spliced into the workbook part.
 * The cases are tables of input and outcome, where a pattern stands for a refusal's wording and a
 * string or null for the exact answer. The last test compares whole texts, so markup that no
 * change touches must come back character for character.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readsAsCell } from '../formula/references.ts';
import { compareNames, nameProblem, namesIn, sameName, standsFor, withNames } from './names.ts';
import type { NameChange } from './types.ts';

test('a name is what Excel takes as one', () => {
  // The checks run in order and the first that fails gives the sentence, so _xlnm.Print_Area is
  // refused for its _xl beginning. The accepted names include near misses: XFD is the last column
  // and 1048576 the last row, so xfd1 is a cell while XFE1 and A1048577 are free to be names.
  const cases: readonly (readonly [string, RegExp | null])[] = [
    ['', /^Give the name/],
    ['x'.repeat(256), /255 characters/],
    ['Sales 2026', /no spaces/],
    ['Sales-2026', /not -\.$/],
    ['2026Sales', /begins with a letter/],
    ['true', /TRUE or FALSE/],
    ['_Xlfoo', /keeps for itself/],
    ['_xlnm.Print_Area', /keeps for itself/],
    ['print_titles', /Set that in Paper/],
    ['\\x', /Make it longer/],
    ['\\1', /Make it longer/],
    ...['Q1', 'LOG10', 'IV65536', 'A01', 'C1000000', 'xfd1'].map(name => [name, /is a cell, so/] as const),
    ...['R', 'c', 'RC', 'R2D2', 'C3PO', 'r1c1', 'RC7_'].map(name => [name, /the other way/] as const),
    ['かな', /^A name with か in it/],
    ...['A0', 'XFE1', 'A1048577', 'C9999999', 'R1.5', 'C16385x', '\\', '\\ab', 'Zürich', 'RCA'].map(
      name => [name, null] as const,
    ),
  ];
  for (const [name, problem] of cases) {
    const said = nameProblem(name);
    // A name wrongly accepted gives null, which becomes a word that none of the patterns match, so
    // the case fails.
    if (problem === null) assert.equal(said, null, name);
    else assert.match(said ?? 'taken', problem, name);
  }
  assert.equal(readsAsCell('R0'), null);
});

test('a name stands for one block of fixed cells, or for what a formula says', () => {
  // The sheet is called New now but Old in the opened file, so formulas typed with New must be
  // written with Old. Names are looked up in lower case and written in their stored spelling.
  const context = { sheets: [{ name: 'New', opened: 'Old' }], names: new Map([['rate', 'Rate']]) };
  // Two blocks are told from plain nonsense by parsing again within parentheses. In the last case
  // the space after = stays, while those at the end are trimmed.
  const cases: readonly (readonly [string, string | RegExp])[] = [
    ['New!$A$1', /starts with =/],
    ['= ', /starts with =/],
    ['=New!$A$1,New!$C$3', /more than one block/],
    ['=New!A1', /fixed cells/],
    ['=SUM(New!$A$1:$B2)', /fixed cells/],
    ['=$B$2', /Name the sheet too/],
    ['=New!$A:A', /fixed columns/],
    ['=New!1:$1', /fixed rows/],
    ['=Missing!$A$1', /no sheet called/],
    ['=0.2', '0.2'],
    ['=new!$1:$1', 'Old!$1:$1'],
    ['= sum(New!$B$2)*rate  ', ' SUM(Old!$B$2)*Rate'],
  ];
  for (const [typed, wanted] of cases) {
    const answer = standsFor(typed, context);
    if (typeof wanted === 'string') assert.deepEqual(answer, { ok: true, text: wanted }, typed);
    else assert.match(answer.ok ? answer.text : answer.why, wanted, typed);
  }
});

test('names go by what they show, and a sheet’s own before the workbook’s', () => {
  const place = (name: string, scope = -1) => ({ name, scope });
  // The _xlnm. prefix is dropped before comparing, so the second sorts as _FilterDatabase. The
  // three spellings of Area are one name, so scope decides: sheet 0, sheet 2, then the workbook's,
  // whose scope is -1.
  const sorted = [place('\\a'), place('_xlnm._FilterDatabase', 0), place('Area', 0), place('area', 2), place('AREA')];
  // Sorting starts from the reverse, since a stable sort with a comparison that always gave 0
  // would pass on a list already in order.
  assert.deepEqual([...sorted].reverse().sort(compareNames), sorted);
  assert.ok(sameName('Œuvre', 'oeuvre') && !sameName('Rate', 'Rates'));
  // nameProblem relies on this throw to refuse characters whose place is unknown.
  assert.throws(() => compareNames(place('あ'), place('a')));
});

test('names are written into the workbook part where Excel keeps them, and leave it as it was', () => {
  // The x: prefix shows that new elements take the prefix of the workbook's own tag.
  const part = (inner: string): string => `<x:workbook><x:sheets/>${inner}<x:calcPr/></x:workbook>`;
  const list = (...names: readonly string[]): string => `<x:definedNames>${names.join('')}</x:definedNames>`;
  const element = (name: string, text: string, more = ''): string =>
    `<x:definedName name="${name}"${more}>${text}</x:definedName>`;
  const now = (name: string, text: string, more: object = {}) => ({
    ...{ name, text, scope: -1, comment: null, hidden: false },
    ...more,
  });
  // The function attribute is not among those that withNames knows, so it must survive a change to
  // D, even a renaming.
  const [b, d] = [element('B', '1'), element('D', '2', ' function="1"')];
  const opened = part(list(b, d));
  const made: NameChange = { was: null, now: now('c', 'A&B ', { scope: 0, comment: 'a "b"' }) };
  // The text ends in a space, hence xml:space; the attributes must come in just this order for the
  // texts to be equal.
  const c = element('c', 'A&amp;B ', ' comment="a &quot;b&quot;" localSheetId="0" xml:space="preserve"');
  const was = (name: string, scope = -1) => ({ name, scope });
  // With D, B and あ in the file, the least placeable name from each on is B, B and none. A comes
  // before B and so goes to the front; C and E come after it and go behind B, in their own sorted
  // order. A name made and removed in one run leaves no empty list behind.
  const cases: readonly (readonly [string, readonly NameChange[], string])[] = [
    [opened, [], opened],
    [opened, [made], part(list(b, c, d))],
    [part('<x:definedNames/>'), [made], part(list(c))],
    [part('<x:externalReferences/>'), [made], part(`<x:externalReferences/>${list(c)}`)],
    [part(''), [made, { was: was('c', 0), now: null }], part('')],
    // Changed, it stays where it is and keeps what this app does not know of it.
    [part(list(d, b)), [{ was: was('D'), now: now('D', '3') }], part(list(element('D', '3', ' function="1"'), b))],
    [opened, [{ was: was('D'), now: now('A', '2') }], part(list(element('A', '2', ' function="1"'), b))],
    // Another program's order, and a name whose place nobody knows: each new one stands behind the last that is before it.
    [
      part(list(d, b, element('あ', '4'))),
      [
        { was: null, now: now('E', '5') },
        { was: null, now: now('C', '6') },
        { was: null, now: now('A', '7') },
      ],
      part(list(element('A', '7'), d, b, element('C', '6'), element('E', '5'), element('あ', '4'))),
    ],
    [
      part(list(d, b)),
      [
        { was: null, now: now('C', '6') },
        { was: was('B'), now: null },
      ],
      part(list(element('C', '6'), d)),
    ],
    // One of two written alike goes, the other stays.
    [part(list(b, b)), [{ was: was('B'), now: null }], part(list(b))],
  ];
  for (const [before, changes, after] of cases) assert.equal(withNames(before, changes), after);
  // B belongs to the workbook, so asking for it under scope 1 finds nothing: a name is found only
  // within its own scope.
  assert.throws(() => withNames(opened, [{ was: was('B', 1), now: null }]), /there is no name B to change/);
  assert.deepEqual(
    namesIn(part(list(c))).map(({ start: _, end: __, ...name }) => name),
    [made.now],
  );
});
