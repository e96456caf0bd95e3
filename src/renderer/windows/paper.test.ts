import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { HeaderParts, PaperView } from '../../bridge/types.ts';
import { changesOf } from './paper.ts';
import { inchesOf, inUnits, type PaperForm } from './paperrows.ts';

test('margins are shown to two places and kept to the last', () => {
  assert.deepEqual(
    [0.7, 0.75, 0.3].map(inches => inUnits(inches, 'cm')),
    [1.78, 1.91, 0.76],
  );
  assert.deepEqual([inchesOf(1.8, 'cm'), inchesOf(0.25, 'in')], [0.7086614173228347, 0.25]);
});

const PLAIN: HeaderParts = { left: '', centre: '', right: '' };

const start = {
  page: { orientation: 'portrait' },
  margins: { left: 0.7 },
  options: { gridLines: false },
  headers: { texts: { oddHeader: PLAIN } },
  area: 'A1:C5',
  titles: { rows: '', cols: '' },
} as unknown as PaperView;

test('only the parts that differ are sent, each whole', () => {
  const form = (change: object): PaperForm =>
    ({ tab: 'page', start, now: { ...structuredClone(start), ...change }, focus: null }) as unknown as PaperForm;
  for (const [change, sent] of [
    [{ area: ' A1:C5 ' }, {}],
    [{ area: '  ' }, { area: null }],
    [
      { margins: { left: 1 }, titles: { rows: '1', cols: '' } },
      { margins: { left: 1 }, titles: { rows: '1', cols: '' } },
    ],
  ]) {
    assert.deepEqual(changesOf(form(change!)), sent);
  }
});
