/** What draws, shows and prints cells goes on doing so where these are cut and pasted, and once their sheet is another. */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { savedAgain, typedBook } from '../../../test/everyday.ts';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { why } from '../../../test/refusals.ts';
import { folderFor, sessionOver } from '../../../test/session.ts';
import { newArchive } from '../../hearthkit/package.ts';
import { encodePart, textOf } from '../../xlsx/read/parts.ts';
import { openWorkbook } from '../../xlsx/read/workbook.ts';
import { keyAt } from './addresses.ts';
import type { Session } from './index.ts';

const DRAWING = 'xl/drawings/drawing1.xml';
const SHEET = 'xl/worksheets/sheet1.xml';
const SPARKLINE =
  '<extLst><ext uri="{05C60535-1F16-4fd2-B633-F4F36F0B64E0}" xmlns:x14="http://schemas.microsoft.com/office/spreadsheetml/2009/9/main"><x14:sparklineGroups xmlns:xm="http://schemas.microsoft.com/office/excel/2006/main"><x14:sparklineGroup displayEmptyCellsAs="gap"><x14:sparklines><x14:sparkline><xm:f>One!B2:B3</xm:f><xm:sqref>C2</xm:sqref></x14:sparkline></x14:sparklines></x14:sparklineGroup></x14:sparklineGroups></ext></extLst>';

/** On its first sheet a chart of A1:B3, a shape that shows A2, a sparkline of B2:B3 in C2, and A1:C4 to be printed; as it was made, and as a file. */
function drawn(t: TestContext): { readonly made: Session; readonly file: Session } {
  const made = typedBook(t, { A1: 'Who', A2: 'Ada', A3: 'Bob', B1: 'Sum', B2: '5', B3: '7' });
  assert.ok(made.renameSheet(0, 'One').ok && made.addSheet(0).ok && made.renameSheet('n1', 'Two').ok);
  assert.ok(made.makeChart(0, blockNamed('A1:B3'), 'column', { x: 900, y: 300 }).ok);
  assert.ok(made.shape(0, cellNamed('F20'), 'rect').ok);
  assert.ok(made.setPaper(0, { area: 'A1:C4' }).ok);
  assert.ok(made.save().saved);
  const book = openWorkbook(readFileSync(made.path));
  assert.ok(book.ok);
  const { pkg } = book;
  const bytes = newArchive(
    pkg.names().map(name => {
      const text = name === DRAWING || name === SHEET ? textOf(pkg.read(name)) : null;
      const now = text
        ?.replace('textlink=""', 'textlink="One!$A$2"')
        .replace('</worksheet>', `${SPARKLINE}</worksheet>`);
      return { name, bytes: now === undefined ? pkg.read(name) : encodePart(now) };
    }),
  );
  return { made, file: sessionOver(join(folderFor(t), 'File.xlsx'), bytes, { userName: 'Ada' }) };
}

/** The cells of the chart's name, labels and numbers, the shape's, the sparkline's and its own, and what prints. */
function read({ prep: { book } }: Session): string {
  const textIn = (part: string): string => textOf(book.pkg.read(part));
  const chart = book.pkg.names().find(name => /charts\/chart\d/.test(name))!;
  const found = [
    ...textIn(chart).matchAll(/<c:f>([^<]*)/g),
    ...textIn(DRAWING).matchAll(/textlink="([^"]+)"/g),
    ...textIn(SHEET).matchAll(/<xm:\w+>([^<]*)/g),
    ...textIn('xl/workbook.xml').matchAll(/Print_Area[^>]*>([^<]*)/g),
  ];
  // A block of one cell is written as either.
  return found.map(([, ref]) => ref!.replaceAll('$', '').replace(/\b(\w+):\1$/, '$1')).join(' ');
}

const cut = (session: Session, from: string, sheet: number, to: string, on = 0) => {
  const copied = session.copy(keyAt(session, on)!, blockNamed(from), { cut: true });
  return session.paste(keyAt(session, sheet)!, blockNamed(to), { text: copied.ok ? copied.text : '' });
};

/** Less what only the file has: the shape's cell and the sparkline. */
const ofChart = (reads: string): string => reads.split(' ').toSpliced(3, 3).join(' ');

const AS_MADE = 'One!B1 One!A2:A3 One!B2:B3 One!A2 One!B2:B3 C2 One!A1:C4';

test('what draws, shows and prints cells follows these where they are cut and pasted whole', t => {
  const cases: readonly (readonly [cut: string, sheet: number, to: string, reads: string | RegExp])[] = [
    ['A1:C4', 0, 'A11', 'One!B11 One!A12:A13 One!B12:B13 One!A12 One!B12:B13 C12 One!A11:C14'],
    ['A1:B3', 0, 'A4', 'One!B4 One!A5:A6 One!B5:B6 One!A5 One!B5:B6 C2 One!A1:C4'],
    ['B2:C2', 0, 'H9', 'One!B1 One!A2:A3 One!B2:B3 One!A2 One!B2:B3 I9 One!A1:C4'],
    // With the chart and the shape among them.
    ['A1:Z40', 0, 'A51', 'One!B51 One!A52:A53 One!B52:B53 One!A52 One!B52:B53 C52 One!A51:C54'],
    // A chart goes on drawing a block of which a part goes.
    ['A2', 0, 'H2', 'One!B1 One!A2:A3 One!B2:B3 One!H2 One!B2:B3 C2 One!A1:C4'],
    ['A1:B3', 1, 'C1', 'Two!D1 Two!C2:C3 Two!D2:D3 Two!C2 Two!D2:D3 C2 One!A1:C4'],
    ['A3', 1, 'C1', 'One!B1 One!A2 One!B2:B3 One!A2 One!B2:B3 C2 One!A1:C4'],
    ['H1:I3', 0, 'A1', /^A (?:chart|shape) reads cells that these would go over/],
  ];
  for (const [from, sheet, to, says] of cases) {
    const { made, file } = drawn(t);
    assert.equal(read(file), AS_MADE);
    for (const session of [made, file]) {
      const where = `${from} to ${to}${session === made ? ', as made' : ''}`;
      const answer = cut(session, from, sheet, to);
      if (says instanceof RegExp) {
        assert.match(why(answer) ?? 'moved', says, where);
        continue;
      }
      assert.equal(why(answer), null, where);
      const wanted = session === made ? ofChart(says) : says;
      assert.equal(read(session), wanted, where);
      assert.equal(read(savedAgain(t, session)), wanted, where);
      assert.equal(why(session.undo(session.changes()[0]!.id)), null, where);
    }
    assert.equal(read(file), AS_MADE);
    assert.equal(file.rail?.parts().size ?? 0, 0, from);
  }
  const { file } = drawn(t);
  assert.match(why(cut(file, 'A1:C4', 1, 'C1')) ?? '', /^C2 has a sparkline\. Moving cells with one to another sheet/);
  assert.match(why(cut(file, 'H1', 0, 'C2')) ?? '', /^C2 has a sparkline, which these cells would go over/);
  assert.match(why(cut(drawn(t).made, 'A1:C4', 1, 'C1')) ?? '', /^A1:C4 is what prints, and would not go along/);
});

test('rows, names of sheets and other changes meet it where the cells are now', t => {
  const { file, made } = drawn(t);
  for (const session of [file, made]) {
    const says = session === made ? ofChart : (reads: string) => reads;
    const two = keyAt(session, 1)!;
    const before = session.changes().length;
    assert.equal(why(cut(session, 'A1:B3', 1, 'C5')), null);
    const [moved] = session.changes();
    // Nothing is drawn any more of where they were.
    assert.equal(why(session.shiftLines(0, 'row', 3, 1, false)), null);
    assert.equal(why(session.undo(session.changes()[0]!.id)), null);
    assert.match(
      why(session.shiftLines(two, 'row', 5, 3, false)) ?? '',
      /^A chart in this workbook draws cells that would be/,
    );
    assert.equal(why(session.shiftLines(two, 'row', 1, 2, true)), null);
    assert.equal(why(session.renameSheet(two, 'Sold & sent')), null);
    if (session === file) assert.equal(why(session.thingWords(0, 2, 'Prices')), null);
    const now = says('Two!D7 Two!C8:C9 Two!D8:D9 Two!C8 Two!D8:D9 C2 One!A1:C4');
    assert.equal(read(session), now.replaceAll('Two', "'Sold &amp; sent'"));
    assert.match(why(session.deleteSheet(two)) ?? '', /^A chart or a shape (?:refers to|reads) "Sold & sent"/);
    assert.equal(read(savedAgain(t, session)), read(session));
    assert.equal(why(session.undo(moved!.id)), null);
    assert.equal(read(session), says(AS_MADE));
    while (session.changes().length > before) assert.equal(why(session.undo(session.changes()[0]!.id)), null);
  }
  assert.equal(file.rail?.parts().size, 0);
});

test('a move goes back only before what followed it was changed again', t => {
  const { file, made } = drawn(t);
  for (const session of [file, made]) {
    assert.equal(why(cut(session, 'A1:B3', 0, 'E1')), null);
    const [moved] = session.changes();
    assert.equal(why(session.thingWords(0, 2, 'Prices')), null);
    const answer = session.undo(moved!.id);
    // A chart made here keeps its title with its cells.
    if (session === file) assert.equal(why(answer), null);
    else assert.match(why(answer) ?? '', /^A1:B3 was moved to E1:F3, and something that draws them was changed since/);
  }
});

/** Where a sheet's sift buttons stand, how its list was sorted through them, and the name that Excel keeps for it. */
function sifted({ prep: { book } }: Session): string {
  const [sheet, names] = [SHEET, 'xl/workbook.xml'].map(part => textOf(book.pkg.read(part)));
  const found = [
    ...(/<autoFilter.*?(?:<\/autoFilter>|\/>)/.exec(sheet!)?.[0] ?? '').matchAll(/ref="([^"]*)"/g),
    ...names!.matchAll(/_FilterDatabase[^>]*>([^<]*)/g),
  ];
  return found.map(([, ref]) => ref!.replaceAll('$', '')).join(' ');
}

test('a list that is cut whole takes its sift buttons along', t => {
  const made = typedBook(t, { A1: 'Who', A2: 'Bob', A3: 'Ada', B1: 'Sum', B2: '5', B3: '7' });
  assert.ok(made.renameSheet(0, 'One').ok && made.addSheet(0).ok);
  assert.ok(made.siftButtons(0, blockNamed('A1')).ok);
  const byName = { keys: [{ at: 1, descending: false }], headings: true, matchCase: false, across: false };
  assert.equal(why(made.sort(0, blockNamed('A1:B3'), byName)), null);
  const was = 'A1:B3 A2:B3 A2:A3 One!A1:B3';
  const now = 'D5:E7 D6:E7 D6:D7 One!D5:E7';
  for (const session of [made, savedAgain(t, made)]) {
    assert.equal(sifted(session), was);
    assert.match(why(cut(session, 'A1:B3', 1, 'D5')) ?? '', /^A1:B3 has sift buttons, which would not go along/);
    assert.partialDeepStrictEqual(session.drag(0, blockNamed('A1:B3'), blockNamed('D5:E7')), { relayout: true });
    assert.equal(sifted(session), now);
    const [moved] = session.changes();
    const again = savedAgain(t, session);
    assert.equal(sifted(again), now);
    const bob = { kind: 'values', values: ['Bob'], dates: [], blank: false } as const;
    assert.partialDeepStrictEqual(session.siftColumn(0, cellNamed('D5'), bob), { ok: true, hidden: 1 });
    assert.match(why(session.drag(0, blockNamed('D5:E7'), blockNamed('A1:B3'))) ?? '', /^A sift keeps some of D5:E7/);
    assert.match(why(session.undo(moved!.id)) ?? '', /the sift on them was changed since/);
    assert.ok(session.undo(session.changes()[0]!.id).ok);
    assert.equal(why(session.undo(moved!.id)), null);
    assert.equal(sifted(session), was);
  }
});

test('a PivotTable made here is made of its list wherever that goes', t => {
  const made = typedBook(t, { A1: 'Who', A2: 'Ada', A3: 'Bob', B1: 'Sum', B2: '5', B3: '7' });
  assert.ok(made.renameSheet(0, 'One').ok && made.addSheet(0).ok && made.renameSheet('n1', 'Two').ok);
  const layout = { down: [0], across: [], value: { field: 1, count: false } };
  assert.equal(why(made.makeSummary(0, blockNamed('A1:B3'), layout)), null);
  const source = ({ prep: { book } }: Session): string =>
    /<worksheetSource [^>]*/.exec(textOf(book.pkg.read('xl/pivotCache/pivotCacheDefinition1.xml')))![0];
  assert.match(why(cut(made, 'B1:B3', 2, 'A1', 1)) ?? '', /^A PivotTable reads these cells and others beside them/);
  assert.equal(why(cut(made, 'A1:B3', 1, 'D5', 1)), null);
  assert.match(source(made), / ref="D5:E7" sheet="One"/);
  assert.equal(why(cut(made, 'D5:E7', 2, 'A1', 1)), null);
  assert.match(source(savedAgain(t, made)), / ref="A1:B3" sheet="Two"/);
  assert.match(why(made.deleteSheet(keyAt(made, 2)!)) ?? '', /^The PivotTable on "Sheet3" is made of a list on "Two"/);
  const [moved] = made.changes();
  assert.equal(why(made.type(keyAt(made, 2)!, cellNamed('B3'), '9')), null);
  assert.equal(why(made.renewSummary(keyAt(made, 0)!, cellNamed('A4'))), null);
  assert.match(why(made.undo(moved!.id)) ?? '', /B3 was changed since/);
  while (made.changes()[0]!.id >= moved!.id) assert.equal(why(made.undo(made.changes()[0]!.id)), null);
  assert.match(source(made), / ref="D5:E7" sheet="One"/);

  // One of the file does so once it was brought up to date here.
  const file = savedAgain(t, made);
  assert.match(why(cut(file, 'D5:E7', 2, 'A1', 1)) ?? '', /^A PivotTable reads these cells/);
  assert.equal(why(file.type(1, cellNamed('E7'), '9')), null);
  assert.equal(why(file.renewSummary(0, cellNamed('A4'))), null);
  const [renewed] = file.changes();
  assert.equal(why(cut(file, 'D5:E7', 2, 'A1', 1)), null);
  assert.match(why(file.undo(renewed!.id)) ?? '', /^One!D5:E7 was moved to Two!A1:B3 since\. Take that back first/);
  assert.match(source(savedAgain(t, file)), / ref="A1:B3" sheet="Two"/);
  while (file.changes()[0]) assert.equal(why(file.undo(file.changes()[0]!.id)), null);
  assert.equal(file.rail?.parts().size, 0);
});
