/** Workbooks that say the least, as scripts write them: no stylesheet, no row height. */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { sheetXml } from '../../../test/book.ts';
import { type BookParts, bookBytes } from '../../../test/package.ts';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { why } from '../../../test/refusals.ts';
import { folderFor, sessionOver, shown } from '../../../test/session.ts';
import { openWorkbook } from '../../xlsx/read/workbook.ts';
import { sheetRows } from '../sheets/index.ts';
import type { Session } from './index.ts';

const STYLES = 'xl/styles.xml';
/** A sheet that others are made in the form of. */
const inNamespace = (sheet: string): string =>
  sheet.replace('<worksheet', '$& xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"');

const made = (session: Session): string => session.rail?.parts().get(STYLES)?.text() ?? '';

test('a workbook without a stylesheet gets the usual one with the first format, and loses it with Undo', t => {
  const bytes = bookBytes({ sheets: { One: sheetXml({ A1: 2 }), Two: sheetXml({ A1: 'x' }) } });
  const file = join(folderFor(t), 'Export.xlsx');
  const session = sessionOver(file, bytes);
  assert.equal(why(session.type(0, cellNamed('A1'), '3')), null);
  assert.deepEqual([...session.rail!.parts().keys()], ['xl/worksheets/sheet1.xml']);

  const changes: readonly (readonly [() => { readonly ok: boolean }, string])[] = [
    [() => session.type(0, cellNamed('B1'), '12%'), 'numFmtId="9"'],
    [() => session.type(0, cellNamed('C1'), '1/5/2026'), 'numFmtId="14"'],
    [() => session.format(1, blockNamed('A1:B2'), 'bold', true), '<b/>'],
    [() => session.format(1, blockNamed('D1:D9'), 'fill', 'FF0000'), 'FFFF0000'],
    [
      () => session.link(0, blockNamed('D4'), { address: 'https://example.org/', place: '', tip: '', words: 'Go' }),
      'name="Hyperlink"',
    ],
    [() => session.ticks(0, blockNamed('E1:E2')), 'xfComplement'],
  ];
  for (const [change, writes] of changes) {
    assert.deepEqual([why(change()), made(session).includes(writes)], [null, true], writes);
  }
  assert.deepEqual([shown(session, 'B1'), shown(session, 'C1')], ['12%', '1/5/2026']);
  assert.partialDeepStrictEqual(session.save(), { saved: true });

  const saved = readFileSync(file);
  const again = openWorkbook(saved);
  assert.ok(again.ok && again.pkg.has(STYLES));
  const next = sessionOver(file, saved);
  assert.deepEqual(
    [shown(next, 'B1'), why(next.type(0, cellNamed('B2'), '7%')), next.save().saved],
    ['12%', null, true],
  );

  for (const { id } of session.changes()) assert.equal(why(session.undo(id)), null);
  assert.equal(session.rail?.parts().size, 0);
});

test('a summary table and a colour sift find the stylesheet that they need', t => {
  const sheet = inNamespace(sheetXml({ A1: 'Region', B1: 'Sum', A2: 'North', B2: 3, A3: 'South', B3: 4 }));
  const bytes = bookBytes({ sheets: { One: sheet } });
  const session = sessionOver(join(folderFor(t), 'Export.xlsx'), bytes, { userName: 'Ada' });
  const request = { down: [0], across: [], value: { field: 1, count: false } };
  assert.equal(why(session.makeSummary(0, blockNamed('A1:B3'), request)), null);
  assert.match(made(session), /<cellXfs count="[2-9]">/);
  assert.equal(session.save().saved, true);
  assert.equal(why(session.undoAll()), null);
  assert.equal(made(session), '');

  session.format(0, blockNamed('B2'), 'fill', '00FF00');
  const green = { kind: 'colour', rgb: 'FF00FF00', font: false } as const;
  session.siftButtons(0, blockNamed('A1:B3'));
  assert.partialDeepStrictEqual(session.siftColumn(0, cellNamed('B1'), green), { ok: true, hidden: 1 });
  assert.match(made(session), /<dxfs count="1">/);
  assert.equal(session.save().saved, true);
});

test('a cell that names a format its workbook does not have stays plain beside new ones', t => {
  const sheet = '<worksheet><sheetData><row r="1"><c r="A1" s="1"><v>2</v></c></row></sheetData></worksheet>';
  const session = sessionOver(join(folderFor(t), 'Export.xlsx'), bookBytes({ sheets: { One: sheet } }));
  assert.equal(why(session.type(0, cellNamed('A1'), '3')), null);
  assert.equal(session.save().saved, true);
  assert.equal(why(session.type(0, cellNamed('B1'), '12%')), null);
  assert.deepEqual([shown(session, 'A1'), shown(session, 'B1'), session.save().saved], ['3', '12%', true]);
  assert.equal(why(session.format(0, blockNamed('A1'), 'bold', true)), null);
  assert.equal(session.save().saved, true);
});

test('formats, fonts, fills, borders and codes that are named and not there go on as the first, whatever is added', t => {
  const formats = ['fontId="1"', 'fillId="1"', 'borderId="1"', 'numFmtId="164"'].map(
    named =>
      `<xf ${['numFmtId', 'fontId', 'fillId', 'borderId'].map(id => (named.startsWith(id) ? named : `${id}="0"`)).join(' ')}/>`,
  );
  const styles = `<styleSheet><fonts><font><sz val="11"/><name val="Calibri"/></font></fonts><fills><fill><patternFill patternType="none"/></fill></fills><borders><border/></borders><cellXfs>${formats.join('')}</cellXfs></styleSheet>`;
  const cells = Array.from(
    { length: 9 },
    (_, s) => `<row r="${s + 1}"><c r="A${s + 1}" s="${s}"><v>1234.5</v></c></row>`,
  );
  const sheet = `<worksheet><cols><col min="3" max="3" style="12"/></cols><sheetData>${cells.join('')}</sheetData></worksheet>`;
  const file = join(folderFor(t), 'Export.xlsx');
  const parts = { [STYLES]: styles };
  const session = sessionOver(file, bookBytes({ sheets: { One: sheet }, parts, relates: [['styles', 'styles.xml']] }));
  const drawn = ({ prep }: Session): readonly unknown[] =>
    sheetRows(prep, 0, 1, 9).map(([, [cell]]) => [cell![2], prep.looks[cell![1] as number] ?? prep.looks[0]]);
  const before = drawn(session);
  for (const [attribute, to] of [
    ['bold', true],
    ['fill', 'FF0000'],
    ['border', 'all:thin:0070C0'],
    ['numFmtCode', '0.000 "kg"'],
  ] as const) {
    assert.equal(why(session.format(0, blockNamed('B1:B9'), attribute, to)), null);
    assert.deepEqual(drawn(session), before, attribute);
  }
  assert.equal(session.save().saved, true);
  const again = sessionOver(file, readFileSync(file));
  assert.deepEqual(drawn(again), before);
  assert.equal(why(again.type(0, cellNamed('A9'), '7')), null);
});

test('a rule for colours whose look is missing goes on without one beside a colour sift', t => {
  const rule =
    '<conditionalFormatting sqref="A1:A3"><cfRule type="cellIs" dxfId="1" priority="1" operator="greaterThan"><formula>0</formula></cfRule></conditionalFormatting>';
  const sheet = inNamespace(sheetXml({ A1: 'Sum', A2: 3, A3: 4 }, rule));
  const file = join(folderFor(t), 'Export.xlsx');
  const session = sessionOver(file, bookBytes({ sheets: { One: sheet } }));
  session.format(0, blockNamed('A2'), 'fill', '00FF00');
  const drawn = ({ prep }: Session): string =>
    JSON.stringify(
      sheetRows(prep, 0, 3, 3).map(([, [cell]]) => (typeof cell![1] === 'number' ? prep.looks[cell![1]] : cell![1])),
    );
  const before = drawn(session);
  session.siftButtons(0, blockNamed('A1:A3'));
  const green = { kind: 'colour', rgb: 'FF00FF00', font: false } as const;
  assert.partialDeepStrictEqual(session.siftColumn(0, cellNamed('A1'), green), { ok: true, hidden: 1 });
  assert.match(made(session), /<dxfs count="3"><dxf\/><dxf\/><dxf><fill>/);
  assert.equal(drawn(session), before);
  assert.equal(session.save().saved, true);
  assert.equal(drawn(sessionOver(file, readFileSync(file))), before);
});

test('a stylesheet that is named and not there is nothing to add to', t => {
  const book: BookParts = { sheets: { One: sheetXml({ A1: 2 }) }, relates: [['styles', 'styles.xml']] };
  const session = sessionOver(join(folderFor(t), 'Export.xlsx'), bookBytes(book));
  assert.match(
    why(session.type(0, cellNamed('B1'), '12%')) ?? '',
    /^This workbook has no list of formats to add to, so /,
  );
  assert.equal(why(session.type(0, cellNamed('B1'), '12')), null);
});

test('a sheet that says no row height takes groups and totals, and so does one added beside it', t => {
  const list = { A1: 'Region', B1: 'Sum', A2: 'North', B2: 3, A3: 'North', B3: 4, A4: 'South', B4: 5 };
  const file = join(folderFor(t), 'Export.xlsx');
  const session = sessionOver(file, bookBytes({ sheets: { One: inNamespace(sheetXml(list)), Two: sheetXml(list) } }));
  const totals = { by: 1, fn: 'sum', cols: [2], replace: true, below: true, pageBreaks: false };
  assert.equal(why(session.subtotals(0, blockNamed('A1:B4'), totals)), null);
  assert.equal(why(session.outline(1, blockNamed('A2:A3'), { axis: 'row', how: 'group' })), null);
  assert.equal(why(session.outline(1, blockNamed('C1:D1'), { axis: 'col', how: 'group' })), null);
  session.addSheet(0);
  session.type('n1', cellNamed('A1'), '2');
  assert.equal(why(session.outline('n1', blockNamed('A1:A3'), { axis: 'row', how: 'group' })), null);
  assert.equal(session.save().saved, true);
  assert.equal(why(session.undoAll()), null);
  assert.equal(session.rail?.parts().size, 0);
});
