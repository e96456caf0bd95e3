/*
 * Checks that a sheet's saved cases survive being written into its markup and read back, that
 * untouched cases keep their own markup, and that removing a case shifts the two stored positions.
 * Small builders supply a case and a sheet, and each test changes only what it is about.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readScenarios, scenariosXml, without, withScenarios } from './scenarios.ts';
import type { SavedCase, ScenarioSet } from './types.ts';

const made = (name: string, more: Partial<SavedCase> = {}): SavedCase => ({
  name,
  locked: false,
  hidden: false,
  user: null,
  comment: null,
  cells: [{ ref: 'B3', val: '5' }],
  ...more,
});

/**
 * The neighbours on both sides show where the new element is put, and `p` tests a namespace
 * prefix.
 */
const sheet = (after: string, p = ''): string =>
  `<${p}worksheet><${p}sheetData/>${after}<${p}mergeCells/></${p}worksheet>`;

test('cases are written as Excel writes them and read back as they were', () => {
  // An empty user is written as an empty attribute, while null leaves it out. The second name
  // already looks like an escape, so its underscores are escaped too; otherwise it would read back
  // as other characters.
  const set: ScenarioSet = {
    current: 0,
    show: 1,
    list: [
      made('Best "case"', { locked: true, user: '', comment: 'two\nlines' }),
      made('_x0041_x0042_', { hidden: true, comment: '_x0041\t&' }),
    ],
  };
  const text = withScenarios(sheet(''), set);
  assert.equal(
    text,
    sheet(
      '<scenarios current="0" show="1">' +
        '<scenario name="Best &quot;case&quot;" locked="1" count="1" user="" comment="two_x000a_lines"><inputCells r="B3" val="5"/></scenario>' +
        '<scenario name="_x005f_x0041_x005f_x0042_" hidden="1" count="1" comment="_x005f_x0041_x0009_&amp;"><inputCells r="B3" val="5"/></scenario>' +
        '</scenarios>',
    ),
  );
  assert.deepEqual(readScenarios(text), set);
  // Writing the same set again changes nothing, because cases that read back alike reuse their
  // source text.
  assert.equal(withScenarios(text, set), text);
  assert.equal(withScenarios(text, null), sheet(''));
  assert.equal(withScenarios(sheet(''), null), sheet(''));
  assert.equal(readScenarios(sheet('')), null);
  assert.equal(scenariosXml({ ...set, list: [] }), null);
  assert.match(
    withScenarios(sheet('', 'x:'), set),
    /<x:sheetData\/><x:scenarios .*<x:inputCells .*<\/x:scenarios><x:merge/,
  );
});

test('changing one case leaves what the others carry', () => {
  const own =
    '<scenarios current="1" sqref="D1:D2"><scenario name="A" locked="true" count="1" user="Ann"><inputCells r="B3" val="5" numFmtId="10"/></scenario>' +
    '<scenario name="B" count="0" user="Ann"/></scenarios>';
  const set = readScenarios(sheet(own))!;
  assert.deepEqual([set.current, set.show, set.list[0]!.locked, set.list[1]!.cells], [1, null, true, []]);
  // Case A is passed on as it was read, so its markup is copied whole: rebuilding it would turn
  // `locked="true"` into `locked="1"`. B is dropped and C is built new, while `sqref` comes along
  // with the set's other attributes.
  const changed = withScenarios(sheet(own), { ...set, list: [set.list[0]!, made('C')] });
  assert.equal(
    changed,
    sheet(
      '<scenarios current="1" sqref="D1:D2"><scenario name="A" locked="true" count="1" user="Ann"><inputCells r="B3" val="5" numFmtId="10"/></scenario>' +
        '<scenario name="C" count="1"><inputCells r="B3" val="5"/></scenario></scenarios>',
    ),
  );
});

test('taking a case away keeps the current and the shown one', () => {
  const set: ScenarioSet = { current: 2, show: 1, list: [made('A'), made('B'), made('C')] };
  // Taking away place 0 moves current from 2 to 1 and show from 1 to 0. Taking the shown case
  // leaves show null, and taking the current one sets current back to 0.
  const cases: readonly (readonly [place: number, current: number, show: number | null])[] = [
    [0, 1, 0],
    [1, 1, null],
    [2, 0, 1],
  ];
  for (const [place, current, show] of cases) {
    const left = without(set, place);
    assert.deepEqual([left.current, left.show, left.list.length], [current, show, 2]);
  }
  // Current 2 would move to 1, but the list is now empty, so it is held at 0.
  assert.equal(without({ ...set, list: [made('A')] }, 0).current, 0);
});
