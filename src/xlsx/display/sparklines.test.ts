/*
 * Checks how sparkline groups are read out of worksheet markup and turned into drawings. Small
 * worksheets are built as strings, read into groups, then given numbers and colours by callbacks
 * in place of real cells. Most scaling tests go through one helper that returns the drawing of A1,
 * so each case only states attributes, numbers and the expected shares.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readSparklines, sparkCells } from './sparklines.ts';
import type { SparkDraw } from './types.ts';

const group = (attributes: string, lines: string, colours = ''): string =>
  `<worksheet><sheetData/><extLst><ext><x14:sparklineGroups><x14:sparklineGroup ${attributes}>${colours}` +
  `<x14:sparklines>${lines}</x14:sparklines></x14:sparklineGroup></x14:sparklineGroups></ext></extLst></worksheet>`;
const line = (f: string, cell: string): string =>
  `<x14:sparkline><xm:f>${f}</xm:f><xm:sqref>${cell}</xm:sqref></x14:sparkline>`;

/** What A1 draws of the numbers. */
function drawn(attributes: string, numbers: readonly (number | null)[], others: readonly number[] = []): SparkDraw {
  // Both lines sit in one group, so the numbers of A2 can widen the scale of A1, but only when an
  // axis type is `group`.
  const groups = readSparklines(group(attributes, line('one', 'A1') + line('two', 'A2')));
  const cells = sparkCells(
    groups,
    f => (f === 'one' ? numbers : others),
    (colour, fallback) => (colour?.rgb === undefined ? fallback : `#${colour.rgb.slice(-6)}`),
  );
  return cells.get('1:1')!;
}

test('groups are read with their settings, colours and lines', () => {
  const text = group(
    'type="column" displayEmptyCellsAs="gap" high="1" minAxisType="custom" manualMin="-2" lineWeight="1.5"',
    line('Data!A1:A9', ' B2 ') + line('Data!B1', '$C$2'),
    '<x14:colorSeries theme="4" tint="-0.5"/><x14:colorHigh rgb="FFD00001"/>',
  );
  const [read] = readSparklines(text);
  // The spaces around `B2` are trimmed. The line aimed at `$C$2` is dropped, since its reference
  // does not parse to a cell.
  assert.deepEqual(read?.lines, [{ f: 'Data!A1:A9', row: 2, col: 2 }]);
  assert.deepEqual(
    [read?.colors.series, read?.colors.high, read?.colors.low],
    [{ theme: 4, tint: -0.5 }, { rgb: 'FFD00001' }, null],
  );
  assert.deepEqual(
    [read?.type, read?.empty, read?.high, read?.low, read?.min, read?.lineWeight],
    ['column', 'gap', true, false, -2, 1.5],
  );
  // A group whose closing tag is cut off is left out whole, not read in part.
  assert.deepEqual(readSparklines(text.slice(0, text.indexOf('</x14:sparklineGroup>'))), []);
});

test('numbers become shares of the scale', () => {
  // Equal numbers give no span to divide by, so the scale is stretched to nought: 5 and 5 run on 0
  // to 5 and give 1, -2 and -2 run on -2 to 0 and give 0. Points are not clamped: with a fixed
  // scale of 0 to 4, 8 gives 2.
  const cases: readonly (readonly [attributes: string, numbers: readonly (number | null)[], points: unknown])[] = [
    ['displayEmptyCellsAs="gap"', [1, null, 3], [0, null, 1]],
    ['displayEmptyCellsAs="zero"', [1, null, 3], [1 / 3, 0, 1]],
    ['', [5, 5], [1, 1]],
    ['', [-2, -2], [0, 0]],
    ['', [0, 0], [0, 0]],
    ['type="column"', [2, 4, 6], [0, 0.5, 1]],
    ['type="stacked"', [3, -1, 0], [1, -1, 0]],
    ['rightToLeft="1"', [2, 4, 6], [1, 0.5, 0]],
    ['minAxisType="custom" manualMin="0" maxAxisType="custom" manualMax="4"', [2, 8], [0.5, 2]],
  ];
  for (const [attributes, numbers, points] of cases) {
    assert.deepEqual(drawn(attributes, numbers).points, points, `${attributes} ${numbers}`);
  }
  // The group's scale runs from 1 to 101 over both lines, so 11 lies at (11 - 1) / 100 = 0.1.
  assert.deepEqual(drawn('minAxisType="group" maxAxisType="group"', [1, 11], [50, 101]).points, [0, 0.1]);
  // With `gap` the nulls stay null, no range is found and the cell gets no entry. Under `zero`
  // they would count as noughts and be drawn.
  assert.equal(drawn('displayEmptyCellsAs="gap"', [null, null]), undefined);
});

test('the axis and the foot of the columns stand at nought', () => {
  assert.deepEqual(drawn('displayXAxis="1"', [5, 5]).axis, { at: 0, color: '#000000' });
  assert.deepEqual(drawn('displayXAxis="1"', [-2, -2]).axis, { at: 1, color: '#000000' });
  assert.equal(drawn('displayXAxis="1"', [2, 4]).axis, null);
  assert.deepEqual(drawn('displayXAxis="1" type="stacked"', [2, 4]).axis, { at: 0.5, color: '#000000' });
  // Nought lies below the scale of 2 to 6, at -0.5, and the foot is clamped to 0.
  assert.equal(drawn('type="column"', [2, 4, 6]).foot, 0);
  // On a scale of -1 to 3, nought is one quarter of the way up.
  assert.equal(drawn('type="column"', [-1, 3]).foot, 0.25);
  assert.equal(drawn('', [-1, 3]).foot, null);
});

test('the first reason for a mark gives its colour', () => {
  const all = 'displayEmptyCellsAs="gap" high="1" low="1" first="1" last="1" negative="1" markers="1"';
  const numbers = [2, 9, null, 9, -1, 3, -3, 4];
  // Each colour is the place of its name in the list, so a mark of `4` means the negative colour
  // won.
  const text = group(
    all,
    line('f', 'A1'),
    ['High', 'Low', 'First', 'Last', 'Negative', 'Markers']
      .map((name, at) => `<x14:color${name} rgb="${at}"/>`)
      .join(''),
  );
  // The space in the search text keeps the replacement off the enclosing `x14:sparklineGroups`
  // tag.
  const marks = (type: string): unknown =>
    sparkCells(
      readSparklines(text.replace('x14:sparklineGroup ', `x14:sparklineGroup type="${type}" `)),
      () => numbers,
      colour => colour?.rgb ?? '',
    ).get('1:1')?.marks;
  // Both 9s are highest. -3 is negative too, but being the lowest comes first; 3 has no reason but
  // the markers, which columns do not draw.
  assert.deepEqual(marks('line'), ['2', '0', null, '0', '4', '5', '1', '3']);
  assert.deepEqual(marks('column'), ['2', '0', null, '0', '4', null, '1', '3']);
});
