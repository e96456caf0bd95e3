/** A sift written as Excel writes it, and the rows it keeps in sight. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PlainCellValue } from '../numbers/types.ts';
import { autoFilterXml, colourDxf, columnXml, readAutoFilter, sortNoteXml } from './sift.ts';
import { hiddenRows, type SiftCell, settle } from './sifting.ts';
import type { SiftColumn, SiftOperator } from './types.ts';

const cell = (v: string | number | boolean | null, more: Partial<SiftCell> = {}): SiftCell => {
  // typeof null is 'object', which is how a null comes to be a blank cell.
  const kinds = { string: 's', number: 'n', boolean: 'b', object: 'blank' } as const;
  const value = { kind: kinds[typeof v as keyof typeof kinds], v } as PlainCellValue;
  // Upper case makes true show as TRUE, as a sheet does; more comes last and can override any
  // field.
  return { value, shown: String(v ?? '').toUpperCase(), date: null, fill: null, font: null, ...more };
};

/**
 * Keeps the text's own case, and can make an error cell, whose value is a string as well.
 */
const shown = (v: string, kind: 's' | 'e' = 's'): SiftCell => ({ ...cell(v), value: { kind, v }, shown: v });

/** What a column on its own keeps of some cells. */
function keeps(column: object, cells: readonly SiftCell[]): readonly number[] {
  // Settling comes first: a top or average column has no limit to compare with until its cells
  // have been counted.
  const made = settle({ colId: 0, xml: null, ...column } as SiftColumn, cells);
  // Cells with neither text nor fill are left out, so hiddenRows() has to treat a missing row as
  // an empty cell. A blank cell with a fill stays, because a colour sift can keep it.
  const held = new Map([...cells.entries()].filter(([, one]) => one.shown !== '' || one.fill));
  // Every dxfId leads to the same green here, so the colour cases need no stylesheet.
  const hidden = hiddenRows(0, cells.length - 1, [{ column: made, cells: held }], () => 'FF00FF00');
  return [...cells.keys()].filter(row => !hidden.has(row));
}

test('a condition holds for the cells for which it holds in Excel', () => {
  // Operator, condition value, cell, and whether the row stays. A single space as the value asks
  // for empty cells. In 'a~*' the tilde makes the star a plain character, so 'A*' matches and 'ab'
  // does not. '5.0' equals the number 5 by value but not the text '5', which is compared as text.
  // An ordering between a number and a text holds neither way.
  const cases: readonly (readonly [SiftOperator, string, SiftCell, boolean])[] = [
    ['equal', ' ', cell(null), true],
    ['notEqual', ' ', cell(null), false],
    ['equal', 'n*', shown('North'), true],
    ['equal', 'n*', cell(null), false],
    ['notEqual', 'n*', cell(null), true],
    ['equal', 'a~*', shown('A*'), true],
    ['equal', 'a~*', shown('ab'), false],
    ['equal', '5.0', cell(5), true],
    ['equal', '5.0', shown('5'), false],
    ['greaterThan', '5', shown('7'), false],
    ['greaterThan', 'b', cell(7), false],
    ['greaterThan', 'Gb', shown('Gizmo'), true],
    ['greaterThan', 'a', shown('#N/A', 'e'), false],
    ['lessThanOrEqual', '5', cell(5), true],
    ['lessThan', '5', cell(null), false],
  ];
  for (const [op, val, one, holds] of cases) {
    const kept = keeps({ kind: 'custom', and: false, conditions: [{ op, val }] }, [one]);
    assert.deepEqual(kept, holds ? [0] : [], `${one.shown} ${op} ${val}`);
  }
});

test('each kind of sift keeps its rows', () => {
  // Sorted down these are 9, 7, 7, 5, 5, 4. The fourth is 5, so top 4 keeps both fives and five
  // rows in all. Ten percent of six is 0.6, which is raised to one row. The average is 37 / 6,
  // about 6.17, and leaves 9, 7 and 7.
  const numbers = [9, 5, 7, 5, 4, 7].map(one => cell(one));
  // A picked month takes this cell in by its date, while the text '4 March' with no date stays
  // hidden.
  const day = cell(46022, { date: { y: 2026, m: 3, d: 4 }, shown: '4 March' });
  // The second cell is blank and yet kept by its fill. The font case gives its rgb in lower case,
  // to show that case does not matter.
  const colours = [cell(1, { fill: 'FF00FF00' }), cell(null, { fill: 'FF00FF00' }), cell(1, { font: 'FFFF0000' })];
  const values = { kind: 'values', values: [], dates: [], blank: false };
  const cases: readonly (readonly [object, readonly SiftCell[], readonly number[]])[] = [
    [{ kind: 'top', top: true, percent: false, val: 4 }, numbers, [0, 1, 2, 3, 5]],
    [{ kind: 'top', top: true, percent: true, val: 10 }, numbers, [0]],
    [{ kind: 'top', top: false, percent: false, val: 3 }, [shown('a')], []],
    [{ kind: 'average', above: true }, numbers, [0, 2, 5]],
    [{ ...values, values: ['north'], blank: true }, [shown('North'), shown('South'), cell(null)], [0, 2]],
    [{ ...values, dates: [{ year: 2026, month: 3, group: 'month' }] }, [day, shown('4 March')], [0]],
    [{ ...values, dates: [{ year: 2026, month: 3, day: 5, group: 'day' }] }, [day], []],
    [{ kind: 'colour', font: false, dxfId: 0 }, colours, [0, 1]],
    [{ kind: 'colour', font: true, dxfId: null, rgb: 'ffff0000' }, colours, [2]],
    [{ kind: 'none' }, [cell(null)], [0]],
  ];
  for (const [column, cells, kept] of cases) assert.deepEqual(keeps(column, cells), kept, JSON.stringify(column));
  // The error comes as the column's test is made, before a row is looked at.
  assert.throws(() => keeps({ kind: 'unknown' }, numbers), /cannot work out/);
});

test('what is written reads back as the same sift, and an element of the file keeps its own marks', () => {
  // Month and day are 0 for the year because they are not written, and reading puts 0 in their
  // place.
  const dates = [
    { year: 2026, month: 0, day: 0, group: 'year' },
    { year: 2025, month: 3, day: 4, group: 'day' },
  ] as const;
  // The colIds are out of order so that the sorting shows. Column 1 has dates alone and goes
  // through the extension, while column 0 has the same dates beside a value and a blank. The
  // values with &, quotes and < check the escaping.
  const columns: readonly SiftColumn[] = [
    { colId: 4, xml: null, kind: 'top', top: false, percent: true, val: 10, filterVal: 1e-7 },
    { colId: 0, xml: null, kind: 'values', values: ['a & "b"'], blank: true, dates },
    { colId: 1, xml: null, kind: 'values', values: [], blank: false, dates },
    { colId: 2, xml: null, kind: 'custom', and: true, conditions: [{ op: 'notEqual', val: '<x*' }] },
    { colId: 3, xml: null, kind: 'colour', font: true, dxfId: 2 },
    { colId: 5, xml: null, kind: 'average', above: false, val: 2.5 },
  ];
  const written = autoFilterXml({ p: 'x:', head: null, ref: 'A1:F9', columns, sortState: null });
  const read = readAutoFilter(written);
  // Reading adds xml, and extDates where the extension was used. Both are set to null on either
  // side, since a strict comparison also looks at which keys exist.
  const plain = (column: SiftColumn) => ({ ...column, xml: null, extDates: null });
  assert.deepEqual(read?.columns.map(plain), [...columns].sort((a, b) => a.colId - b.colId).map(plain));
  assert.equal(
    columnXml({ colId: 0, xml: null, kind: 'values', values: [], blank: true, dates: [] }),
    '<filterColumn colId="0"><filters blank="1"/></filterColumn>',
  );
  // A column holds one element alone.
  assert.doesNotMatch(columnXml(columns[1]!), /extLst/);

  // The single quotes and xr:uid must survive a change of ref, and the open tag must close itself
  // when there is nothing to put inside.
  const head = "<autoFilter ref='A1:B9' xr:uid='{1}'>";
  assert.equal(
    autoFilterXml({ p: '', head, ref: 'A1:C9', columns: [], sortState: null }),
    "<autoFilter ref='A1:C9' xr:uid='{1}'/>",
  );
  // No markup can be built for this kind, so it passes only by its own xml. The sort state has to
  // follow the columns.
  const kept = {
    colId: 0,
    kind: 'unknown',
    xml: '<filterColumn colId="0"><iconFilter/></filterColumn>',
    unchanged: true,
  } as const;
  assert.match(
    autoFilterXml({ p: '', head, ref: 'A1:B9', columns: [kept], sortState: '<s/>' }),
    /<iconFilter\/><\/filterColumn><s\/><\/autoFilter>$/,
  );
  // colourDxf() takes the prefix with its colon, sortNoteXml() below without it.
  assert.match(colourDxf('FF112233', 'x:'), /^<x:dxf><x:fill>.*<x:fgColor rgb="FF112233"\/>/);
  assert.match(
    sortNoteXml({ ref: 'A2:B9', keys: [{ ref: 'A2:A9', descending: true }], across: false, matchCase: true }, 'x'),
    /^<x:sortState caseSensitive="1" ref="A2:B9" xmlns:xlrd2="[^"]*"><x:sortCondition descending="1" ref="A2:A9"\/><\/x:sortState>$/,
  );
});
