/** Groups of rows and columns: what each change writes, what refuses it, and what is left when one is taken back. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { madeRail, said } from '../../../../test/rail.ts';
import type { Rail } from '../index.ts';
import type { OutlineAsked } from './outline.ts';

const PART = 'xl/worksheets/sheet1.xml';

const row = (r: number, attrs = '', cells = `<c r="A${r}"><v>${r}</v></c>`) => `<row r="${r}"${attrs}>${cells}</row>`;
const sheetOf = (rows: string, head = '<sheetFormatPr defaultRowHeight="15"/>') =>
  `<worksheet>${head}<sheetData>${rows}</sheetData></worksheet>`;
const plain = [1, 2, 3, 4, 5, 6].map(r => row(r)).join('');

/** Each row's number with what it says of groups, and what the sheet says of them. */
const written = (rail: Rail): string => {
  const text = rail.parts().get(PART)?.text() ?? '';
  const rows = [...text.matchAll(/<row r="(\d+)"([^>]*?)\/?>/g)].map(([, r, attrs]) => `${r}${attrs}`);
  const [head = ''] = /<sheetFormatPr[^>]*>/.exec(text) ?? [];
  return `${/outlineLevel\w+="\d"/.exec(head)?.[0] ?? ''} ${rows.filter(one => one.includes(' ')).join(' | ')}`.trim();
};

const rows = (how: OutlineAsked['how'], more: Partial<OutlineAsked> = {}): OutlineAsked => ({
  axis: 'row',
  how,
  ...more,
});

test('rows grouped, folded, opened and shown by level are written as Excel writes them', () => {
  const rail = madeRail({ A: sheetOf(plain) });
  const steps: readonly (readonly [OutlineAsked, string])[] = [
    [
      rows('group', { lo: 2, hi: 4 }),
      'outlineLevelRow="1" 2 outlineLevel="1" | 3 outlineLevel="1" | 4 outlineLevel="1"',
    ],
    [
      rows('group', { lo: 3, hi: 3 }),
      'outlineLevelRow="2" 2 outlineLevel="1" | 3 outlineLevel="2" | 4 outlineLevel="1"',
    ],
    [
      rows('close', { at: 3 }),
      'outlineLevelRow="2" 2 outlineLevel="1" | 3 hidden="1" outlineLevel="2" | 4 outlineLevel="1" collapsed="1"',
    ],
    [
      rows('levels', { level: 1 }),
      'outlineLevelRow="2" 2 hidden="1" outlineLevel="1" | 3 hidden="1" outlineLevel="2" | 4 hidden="1" outlineLevel="1" collapsed="1" | 5 collapsed="1"',
    ],
    [
      rows('open', { at: 5 }),
      'outlineLevelRow="2" 2 outlineLevel="1" | 3 hidden="1" outlineLevel="2" | 4 outlineLevel="1" collapsed="1"',
    ],
    [rows('clear'), ''],
  ];
  for (const [asked, wanted] of steps) {
    assert.equal(said(rail.outlineChange(0, asked)), 'done', asked.how);
    assert.equal(written(rail), wanted, asked.how);
  }
  assert.equal(said(rail.outlineChange(0, rows('clear'))), 'There are no groups of rows on this sheet.');
  assert.deepEqual([rail.undoAll(), rail.parts().size], [6, 0]);
});

test('taking back an older change leaves what a newer one did', () => {
  const rail = madeRail({ A: sheetOf(plain) });
  const first = rail.outlineChange(0, rows('group', { lo: 2, hi: 4 }));
  rail.outlineChange(0, rows('group', { lo: 3, hi: 5 }));
  rail.outlineChange(0, rows('close', { at: 6 }));
  assert.equal(rail.undoOrWhy(first.ok ? first.entry!.id : 0), null);
  assert.match(written(rail), /^outlineLevelRow="2" 2 hidden="1" \| 3 hidden="1" outlineLevel="2"/);
});

test('rows put in inside a group take its level, and those deleted take theirs with them', () => {
  const rail = madeRail({ A: sheetOf(plain) });
  rail.outlineChange(0, rows('group', { lo: 2, hi: 3 }));
  assert.ok(rail.shiftLines(0, { axis: 'row', at: 3, count: 1, insert: true }).ok);
  assert.equal(written(rail), 'outlineLevelRow="1" 2 outlineLevel="1" | 3 outlineLevel="1" | 4 outlineLevel="1"');
  assert.ok(rail.shiftLines(0, { axis: 'row', at: 2, count: 2, insert: false }).ok);
  assert.equal(written(rail), 'outlineLevelRow="1" 2 outlineLevel="1"');
});

test('SUBTOTAL is worked out over the rows that a closed group leaves, and columns keep their width', () => {
  const cells = (r: number) => row(r, ' outlineLevel="1"');
  const sums = '<c r="A5"><f>SUBTOTAL(9,A2:A4)</f><v>9</v></c><c r="B5"><f>SUBTOTAL(109,A2:A4)</f><v>9</v></c>';
  const rail = madeRail({
    A: sheetOf(
      [cells(2), cells(3), cells(4), row(5, '', sums)].join(''),
      '<sheetFormatPr defaultRowHeight="15" outlineLevelRow="1"/>',
    ),
  });
  assert.equal(said(rail.outlineChange(0, rows('close', { at: 5 }))), 'done');
  assert.match(rail.parts().get(PART)!.text(), /<\/f><v>9<\/v><\/c><c r="B5"><f>[^<]*<\/f><v>0<\/v>/);
  const columns = (how: OutlineAsked['how'], more: Partial<OutlineAsked> = {}) =>
    said(rail.outlineChange(0, { axis: 'col', how, ...more }));
  assert.deepEqual(
    [columns('group', { lo: 2, hi: 3 }), columns('close', { at: 4 }), columns('open', { at: 4 })],
    ['done', 'done', 'done'],
  );
  assert.match(
    rail.parts().get(PART)!.text(),
    /<col min="2" max="3" width="[\d.]+" (?:customWidth="1" )?outlineLevel="1"/,
  );
});

test('what cannot be grouped, or is nothing new, is said in a sentence', () => {
  const deep = sheetOf(row(2, ' outlineLevel="7"') + row(3));
  const cases: readonly (readonly [string, OutlineAsked, string])[] = [
    [deep, rows('group', { lo: 1, hi: 3 }), 'Excel groups 7 deep at most, and row 2 is in 7 groups already.'],
    [deep, rows('ungroup', { lo: 3, hi: 4 }), 'These rows are not in a group.'],
    [deep, rows('levels', { level: 9 }), 'Excel shows levels 1 to 8.'],
    [deep, rows('close', { at: 5 }), 'There is no group at row 5 to close.'],
    [deep, { axis: 'col', how: 'open', at: 2 }, 'There is no group at column B to open.'],
    [deep, { axis: 'col', how: 'clear' }, 'There are no groups of columns on this sheet.'],
    [deep, rows('open', { at: 3 }), 'nothing'],
  ];
  for (const [sheet, asked, wanted] of cases)
    assert.equal(said(madeRail({ A: sheet }).outlineChange(0, asked)), wanted);
});

test("a sheet that says no row height says its font's once it has groups", () => {
  const heights: readonly (readonly [font: string, height: string | null])[] = [
    ['<sz val="11"/><name val="Calibri"/>', '15'],
    ['<sz val="12"/><name val="Calibri"/>', '15.75'],
    ['<sz val="10"/><name val="Arial"/>', '12.75'],
    ['<sz val="11"/><name val="Unheard Of"/>', null],
  ];
  for (const [font, height] of heights) {
    const styles = `<styleSheet><fonts><font>${font}</font></fonts><cellXfs><xf fontId="0"/></cellXfs></styleSheet>`;
    const sheet = sheetOf(plain, '<cols><col min="1" max="1" width="9"/></cols>');
    const rail = madeRail({ A: sheet }, { parts: { 'xl/styles.xml': styles } });
    const answer = said(rail.outlineChange(0, rows('group', { lo: 1, hi: 2 })));
    if (height === null) {
      assert.match(answer, /^This sheet does not say its standard row height, which a sheet with groups must\. /);
      continue;
    }
    const format = `<sheetFormatPr defaultRowHeight="${height}" outlineLevelRow="1"/><cols>`;
    assert.deepEqual([answer, rail.parts().get(PART)?.text().includes(format)], ['done', true], font);
    assert.equal(said(rail.outlineChange(0, rows('ungroup', { lo: 1, hi: 2 }))), 'done');
    assert.equal(rail.parts().size, 0);
  }
});
