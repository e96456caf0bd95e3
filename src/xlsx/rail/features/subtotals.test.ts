/** Totals of a list put in, replaced and taken away: what stands then, what it comes to, and what undoing leaves. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bookBytes } from '../../../../test/package.ts';
import { openWorkbook } from '../../read/workbook.ts';
import { buildFile } from '../../save/build.ts';
import { verify } from '../../save/verify.ts';
import { openRail, type Rail } from '../index.ts';
import type { SubtotalsAsked } from './subtotals.ts';

const PART = 'xl/worksheets/sheet1.xml';
const STYLES =
  '<styleSheet xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"><fonts count="1"><font><sz val="11"/><name val="Calibri"/></font></fonts><fills count="1"><fill><patternFill patternType="none"/></fill></fills><borders count="1"><border/></borders><cellStyleXfs count="1"><xf/></cellStyleXfs><cellXfs count="2"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/><xf numFmtId="2" fontId="0" fillId="0" borderId="0" applyNumberFormat="1"/></cellXfs></styleSheet>';

const LIST = [
  ['East', 1],
  ['East', 2],
  ['West', 4],
  ['West', 8],
] as const;

const rowXml = (r: number, attrs: string, cells: string): string => `<row r="${r}"${attrs}>${cells}</row>`;
const text = (ref: string, words: string): string => `<c r="${ref}" t="str"><v>${words}</v></c>`;

function opened({ attrs = '', after = '' }: { readonly attrs?: string; readonly after?: string } = {}) {
  const rows = LIST.map(([who, sum], at) =>
    rowXml(at + 2, attrs, `${text(`A${at + 2}`, who)}<c r="B${at + 2}" s="1"><v>${sum}</v></c>`),
  );
  const below = '<c r="B8"><f>SUM(B2:B5)</f><v>15</v></c>';
  const cells = rowXml(1, '', text('A1', 'Who') + text('B1', 'Sum')) + rows.join('') + rowXml(8, '', below);
  const bytes = bookBytes({
    sheets: {
      List: `<worksheet xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"><sheetFormatPr defaultRowHeight="15"/><sheetData>${cells}</sheetData>${after}</worksheet>`,
    },
    parts: { 'xl/styles.xml': STYLES },
    relates: [['styles', 'styles.xml']],
  });
  const book = openWorkbook(bytes);
  assert.ok(book.ok);
  return { bytes, rail: openRail(book, { today: { y: 2026, m: 1, d: 1 } }) };
}

const saveProblems = (rail: Rail, bytes: Uint8Array): readonly string[] => {
  const parts = rail.parts();
  return verify(bytes, buildFile(bytes, parts), rail, parts).problems;
};

const AREA = { top: 1, left: 1, bottom: 5, right: 2 };
const grown = (by: number) => ({ ...AREA, bottom: 5 + by });

/** What the rows show in the column grouped by, as their cells hold it. */
const keysOf = (rail: Rail): SubtotalsAsked['keys'] =>
  new Map(
    Array.from({ length: 12 }, (_, at) => {
      const held = rail.contentAt(0, at + 2, 1);
      const words = held.why === undefined && held.shown.kind === 's' ? held.shown.v : '';
      return [at + 2, words === '' ? { kind: 'blank' } : { kind: 'text', shown: words }];
    }),
  );

const put = (rail: Rail, area = AREA, more: Partial<SubtotalsAsked> = {}) => {
  const wanted = { by: 1, cols: [2], fn: 'sum', replace: true, below: true, pageBreaks: false, ...more };
  return rail.subtotals(0, area, { ...wanted, keys: keysOf(rail) });
};

/** Each row as "number level: what it shows". */
const shown = (rail: Rail): string => {
  const markup = rail.parts().get(PART)?.text() ?? rail.original(PART);
  return [...markup.matchAll(/<row r="(\d+)"([^>]*?)>(.*?)<\/row>/g)]
    .map(([, r, attrs = '', cells = '']) => {
      const level = /outlineLevel="(\d)"/.exec(attrs)?.[1] ?? 0;
      return `${r}.${level}${/hidden/.test(attrs) ? 'h' : ''} ${[...cells.matchAll(/<(?:v|t)>([^<]*)/g)].map(([, v]) => v).join('=')}`;
    })
    .join(', ');
};

const AS_OPENED = '1.0 Who=Sum, 2.0 East=1, 3.0 East=2, 4.0 West=4, 5.0 West=8, 8.0 15';
const UNDER =
  '1.0 Who=Sum, 2.2 East=1, 3.2 East=2, 4.1 East Total=3, 5.2 West=4, 6.2 West=8, 7.1 West Total=12, 8.0 Grand Total=15, 11.0 18';

test('totals go under their groups as one change, and go back as one', () => {
  const { rail, bytes } = opened();
  const made = put(rail);
  assert.ok(made.ok, 'why' in made ? made.why : '');
  assert.deepEqual([made.groups, made.area], [2, grown(3)]);
  assert.equal(shown(rail), UNDER);
  assert.equal(rail.list().filter(({ group }) => group === undefined).length, 1);
  assert.deepEqual(saveProblems(rail, bytes), []);
  assert.equal(rail.undoOrWhy(made.entry.id), null);
  assert.deepEqual([rail.list().length, rail.parts().size], [0, 0]);
});

test('totals over their groups take the look and height of the rows below, and the sheet says where they are', () => {
  const { rail, bytes } = opened({ attrs: ' ht="30" customHeight="1"' });
  assert.ok(put(rail, AREA, { below: false }).ok);
  const markup = rail.parts().get(PART)!.text();
  assert.match(markup, /<outlinePr summaryBelow="0"\/>/);
  assert.match(markup, /<row r="2" ht="30" customHeight="1">.*Grand Total.*<c r="B2" s="1"><f>SUBTOTAL\(9,B4:B8\)/);
  assert.deepEqual(saveProblems(rail, bytes), []);
  assert.ok(put(rail, grown(3)).ok);
  assert.equal(shown(rail), UNDER);
  assert.doesNotMatch(rail.parts().get(PART)!.text(), /sheetPr/);
});

test('replaced totals come back with one undo, whatever was done since they were put in', () => {
  const { rail, bytes } = opened();
  put(rail);
  rail.outlineChange(0, { axis: 'row', how: 'levels', level: 2 });
  rail.type(0, 2, 2, '5');
  const before = shown(rail);
  const made = put(rail, grown(3), { fn: 'count' });
  assert.ok(made.ok);
  assert.match(shown(rail), /^1.0 Who=Sum, 2.2 East=5, 3.2 East=2, 4.1 East Count=2, .* 8.0 Grand Count=4, 11.0/);
  assert.deepEqual(
    rail.list().flatMap(({ kind, group }) => (group === undefined ? kind : [])),
    ['subtotals', 'value'],
  );
  assert.deepEqual(saveProblems(rail, bytes), []);
  assert.equal(rail.undoOrWhy(made.entry.id), null);
  assert.equal(shown(rail), before);
});

test('totals are taken away by their SUBTOTAL, with every row of the list shown and in no group', () => {
  const { rail, bytes } = opened();
  put(rail);
  put(rail, grown(3), { fn: 'max', replace: false });
  rail.outlineChange(0, { axis: 'row', how: 'levels', level: 1 });
  rail.type(0, 3, 2, '20');
  const taken = rail.removeSubtotals(0, grown(5));
  assert.ok(taken.ok);
  assert.deepEqual([taken.removed, taken.area], [5, AREA]);
  assert.equal(shown(rail), AS_OPENED.replace('East=2', 'East=20').replace(' 15', ' 33'));
  assert.deepEqual(saveProblems(rail, bytes), []);
  assert.deepEqual([rail.undoAll() > 0, rail.parts().size], [true, 0]);
});

test('a list that cannot be totalled is left as it was, and a sentence says why', () => {
  const merge = '<mergeCells count="1"><mergeCell ref="A2:A3"/></mergeCells>';
  const sift =
    '<autoFilter ref="A1:B5"><filterColumn colId="0"><filters><filter val="East"/></filters></filterColumn></autoFilter>';
  const cases: readonly (readonly [string, Parameters<typeof opened>[0], (rail: Rail) => ReturnType<typeof put>])[] = [
    ['A list needs a row of headings and rows under it.', {}, rail => put(rail, { ...AREA, bottom: 1 })],
    ['A2:A3 is a merged area. Totalling a list with one is not built yet.', { after: merge }, put],
    ['This list is sifted. Clear what is sifted first, then total it.', { after: sift }, put],
    ['Choose at least one column to total.', {}, rail => put(rail, AREA, { cols: [] })],
    [
      'That is 3,001 groups. This app totals up to 3,000 at a time. Sort the list by the column grouped by first, or choose another.',
      {},
      rail => {
        const keys = Array.from({ length: 3001 }, (_, at) => [at + 2, { kind: 'number', shown: String(at) }] as const);
        const asked = { by: 1, cols: [2], fn: 'sum', replace: true, below: true, pageBreaks: false };
        return rail.subtotals(0, { ...AREA, bottom: 3002 }, { ...asked, keys: new Map(keys) });
      },
    ],
    [
      'Rows of this list are in groups already. Unbundle them first, then put the totals in.',
      { attrs: ' outlineLevel="1"' },
      put,
    ],
    [
      'The totals there have their summaries below their groups. Put new ones the same way, or replace them.',
      {},
      rail => {
        put(rail);
        return put(rail, grown(3), { replace: false, below: false });
      },
    ],
  ];
  for (const [why, made, change] of cases) {
    const { rail } = opened(made);
    assert.deepEqual(change(rail), { ok: false, why });
  }
  const { rail } = opened();
  put(rail);
  const before = [shown(rail), rail.list().length];
  const unbundled = put(rail, { ...AREA, bottom: 3 });
  assert.match('why' in unbundled ? unbundled.why : '', /^Rows of this list are in groups already/);
  const keys = new Map([...keysOf(rail), [5, { kind: 'other', why: 'holds an error' }]] as const);
  const asked = { by: 1, cols: [2], fn: 'sum', replace: true, below: true, pageBreaks: false, keys };
  const why = 'This list cannot be totalled here: row 5 holds an error.';
  assert.deepEqual(rail.subtotals(0, grown(3), asked), { ok: false, why });
  assert.deepEqual([shown(rail), rail.list().length], before);
});
