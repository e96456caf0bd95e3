/** Reading what sheets and workbooks keep besides cells: sifts, names, locks, notes, links; and outline groups. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { linksIn } from './links.ts';
import { readBookLock, readSheetLock } from './locks.ts';
import { namesIn } from './names.ts';
import { blocksIn } from './noteboxes.ts';
import { authorsIn, notesIn, shapesIn } from './notes.ts';
import { clear, close, group, type LineState, open, showLevels, ungroup } from './outline.ts';
import { readAutoFilter } from './sift.ts';

const DATES = '{1AD28BCE-077C-4C59-8B6E-1921CE8616D4}';

test("a sift's columns are read by what they keep back", () => {
  const column = (inner: string): string =>
    `<autoFilter ref="A1:D9"><filterColumn colId="2">${inner}</filterColumn></autoFilter>`;
  const cases: readonly (readonly [string, object])[] = [
    ['<filters blank="1"/>', { kind: 'values', values: [], blank: true, dates: [] }],
    ['<filters><filter val="a &amp; b"/></filters>', { kind: 'values', values: ['a & b'], blank: false, dates: [] }],
    [
      `<extLst><ext uri="${DATES}"><x:filterColumn colId="2"><x:filters><x:dateGroupItem year="2026" month="3" dateTimeGrouping="month"/></x:filters></x:filterColumn></ext></extLst>`,
      {
        kind: 'values',
        values: [],
        blank: false,
        dates: [{ year: 2026, month: 3, day: 0, group: 'month' }],
        extDates: true,
      },
    ],
    [
      '<customFilters and="1"><customFilter operator="greaterThan" val="5"/><customFilter val="x*"/></customFilters>',
      {
        kind: 'custom',
        and: true,
        conditions: [
          { op: 'greaterThan', val: '5' },
          { op: 'equal', val: 'x*' },
        ],
      },
    ],
    ['<top10 top="0" val="3"/>', { kind: 'top', top: false, percent: false, val: 3, filterVal: null }],
    ['<dynamicFilter type="aboveAverage" val="2.5"/>', { kind: 'average', above: true, val: 2.5 }],
    ['<colorFilter dxfId="4" cellColor="0"/>', { kind: 'colour', font: true, dxfId: 4 }],
    ['<dynamicFilter type="thisWeek"/>', { kind: 'unknown' }],
    ['<iconFilter iconSet="3Arrows"/>', { kind: 'unknown' }],
    ['', { kind: 'none' }],
  ];
  for (const [inner, kept] of cases) {
    const sift = readAutoFilter(`<x>${column(inner)}<sortState ref="Z1"/></x>`);
    const { xml, ...read } = sift!.columns[0]!;
    assert.deepEqual(read, { colId: 2, ...kept }, inner);
    assert.equal(sift!.columns.length, 1);
    assert.equal(sift!.sortState, null);
  }
});

test('locks are read with what they let through', () => {
  const sheet = (attrs: string): string => `<worksheet><sheetData/><sheetProtection ${attrs}/></worksheet>`;
  const lock = readSheetLock(sheet('sheet="1" objects="1" formatCells="0" selectLockedCells="1" sort="0"'));
  assert.deepEqual([...lock.allow].sort(), ['formatCells', 'scenarios', 'sort']);
  assert.deepEqual([lock.on, lock.select, lock.other, lock.hash], [true, 'unlocked', false, null]);
  assert.equal(readSheetLock(sheet('sheet="1" new="1"')).other, true);
  assert.equal(readSheetLock('<worksheet><sheetData/></worksheet>').present, false);
  const book = readBookLock('<workbook><workbookProtection lockStructure="1" workbookPassword="CC1A"/></workbook>');
  assert.deepEqual([book.on, book.legacy, book.other], [true, true, false]);
});

test('names, links and notes are read as the file has them', () => {
  const names = namesIn(
    '<workbook><definedNames><definedName name="Rate" comment="a &quot;b&quot;">0.2</definedName><definedName name="_x" localSheetId="1" hidden="1"/></definedNames></workbook>',
  );
  assert.deepEqual(
    names.map(({ name, scope, text, comment, hidden }) => [name, scope, text, comment, hidden]),
    [
      ['Rate', -1, '0.2', 'a "b"', false],
      ['_x', 1, '', null, true],
    ],
  );
  const sheet =
    '<worksheet><sheetData/><hyperlinks><hyperlink ref="B2" r:id="rId7"/><hyperlink ref="C3:D4" location="Calc!A1" display="&lt;here&gt;"/></hyperlinks></worksheet>';
  assert.deepEqual(
    linksIn(sheet).map(({ ref, rid, location, display }) => [ref, rid, location, display]),
    [
      ['B2', 'rId7', null, null],
      ['C3:D4', null, 'Calc!A1', '<here>'],
    ],
  );

  const comments =
    '<comments><authors><author>Ann &amp; Bo</author><author/></authors><commentList><comment ref="B3" authorId="1"><text><r><rPr><b/></rPr><t>one\r\n</t></r></text></comment><comment ref="?"><text/></comment></commentList></comments>';
  assert.deepEqual(authorsIn(comments), ['Ann & Bo', '']);
  const [note, ...rest] = notesIn(comments);
  assert.deepEqual(
    [note!.row, note!.col, note!.words, note!.look?.rPr, rest.length],
    [3, 2, 'one\n', '<rPr><b/></rPr>', 0],
  );
  const drawing =
    '<xml><o:idmap v:ext="edit" data="3"/><v:shapetype id="_x0000_t202"></v:shapetype><v:shape id="_x0000_s3073" style=\'visibility:visible\'><x:ClientData ObjectType="Note"><x:Row>2</x:Row><x:Column>1</x:Column></x:ClientData></v:shape></xml>';
  assert.deepEqual(blocksIn(drawing), [3]);
  assert.deepEqual(
    shapesIn(drawing).map(({ id, note: at, shown }) => [id, at, shown]),
    [[3073, { row: 3, col: 2 }, true]],
  );
});

test('groups close, open and show by level as in Excel', () => {
  // Rows 2 to 6 are a group summed up in 7; 3 and 4 an inner one summed up in 5.
  const levels = [0, 0, 1, 2, 2, 1, 1, 0, 0];
  const states = new Map<number, LineState>();
  const at = (line: number): LineState =>
    states.get(line) ?? { level: levels[line] ?? 0, hidden: false, collapsed: false };
  const lay = (lines: ReadonlyMap<number, LineState>): void => {
    for (const [line, state] of lines) states.set(line, state);
  };
  const hidden = (): number[] => [1, 2, 3, 4, 5, 6, 7, 8].filter(line => at(line).hidden);
  const last = 1_048_576;

  lay(close(at, 3, true, last)!.lines);
  assert.deepEqual([hidden(), at(5).collapsed], [[3, 4], true]);
  lay(close(at, 7, true, last)!.lines);
  assert.deepEqual(hidden(), [2, 3, 4, 5, 6]);
  lay(open(at, 7, true, last)!.lines);
  assert.deepEqual([hidden(), at(7).collapsed], [[3, 4], false], 'an inner group stays closed');
  assert.equal(open(at, 3, true, last), null);
  lay(showLevels(at, 1, [2, 3, 4, 5, 6], true, last).lines);
  assert.deepEqual([hidden(), at(7).collapsed], [[2, 3, 4, 5, 6], true]);
  lay(clear(at, [2, 3, 4, 5, 6], [5, 7]).lines);
  assert.deepEqual([hidden(), at(7).collapsed, at(3).level], [[], false, 0]);
  assert.deepEqual(ungroup(at, 1, 8), { none: true });
  states.set(4, { level: 7, hidden: false, collapsed: false });
  assert.deepEqual(group(at, 2, 6), { tooDeep: 4 });
});
