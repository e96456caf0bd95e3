/*
 * Builds small workbooks in memory as XML parts, has the index of reads made from them, and asks
 * it which formulas read a cell. Sheets given as plain records become parts, the parts a book, and
 * the book is read step by step to its end. Most answers are then squeezed into one short string,
 * so that a whole expectation fits on a line. The search for formulas in a part is also tested by
 * itself, and two tests hold the work to limits of processor time.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readThrough } from '../../../test/reading.ts';
import type { OpenedBook } from '../read/types.ts';
import { formulasIn, readingSteps } from './reads.ts';
import type { ReadsIndex } from './types.ts';

type Formulas = Readonly<Record<string, string>>;

/** A sheet's part: cells with what stands between their tags, "<f>…</f>" around a plain formula. */
function sheetXml(cells: Formulas): string {
  const inside = Object.entries(cells).map(([ref, formula]) => {
    // A text that begins with "<f" is taken as a finished element, for shared, array and data
    // table formulas. In the others "&" is escaped before "<"; the other way round, the "&" of
    // "&lt;" would be escaped again.
    const escaped = formula.startsWith('<f')
      ? formula
      : `<f>${formula.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</f>`;
    return `<c r="${ref}">${escaped}<v>0</v></c>`;
  });
  // All cells stand in one row element whatever their reference says, so B10 is placed by its own
  // `r`.
  return `<worksheet><sheetData><row r="1">${inside.join('')}</row></sheetData></worksheet>`;
}

function bookOf(sheets: Readonly<Record<string, Formulas>>, names = '', tables: Formulas = {}): ReadsIndex {
  const parts = new Map<string, string>([['wb.xml', `<workbook><definedNames>${names}</definedNames></workbook>`]]);
  const listed = Object.entries(sheets).map(([name, cells], index) => {
    parts.set(`s${index}.xml`, sheetXml(cells));
    return { index, name, sheetId: index + 1, state: 'visible', part: `s${index}.xml`, type: 'worksheet' } as const;
  });
  // The root element decides the kind of relationship, and all of them hang on the first sheet, so
  // tables and summary tables lie there.
  const related = Object.entries(tables).map(([id, xml]) => {
    parts.set(`${id}.xml`, xml);
    const kind = xml.startsWith('<table') ? 'table' : 'pivotTable';
    return `<Relationship Id="${id}" Type="http://x/${kind}" Target="${id}.xml"/>`;
  });
  parts.set('_rels/s0.xml.rels', `<Relationships>${related.join('')}</Relationships>`);
  const book: Pick<OpenedBook, 'sheets' | 'workbookPart' | 'pkg'> = {
    sheets: listed,
    workbookPart: 'wb.xml',
    pkg: {
      has: name => parts.has(name),
      read: name => new TextEncoder().encode(parts.get(name)),
      names: () => [...parts.keys()],
    },
  };
  return readThrough(readingSteps(book, index => formulasIn(parts.get(`s${index}.xml`)!)));
}

/** The readers of a cell and, after a "!", why everything there counts as read. */
function readers(index: ReadsIndex, sheet: number, row: number, col: number): string {
  const { isRead, whole } = index.asked(sheet, row, col);
  const found = index.readersIn(sheet, { top: row, left: col, bottom: row, right: col }).readers;
  // Every cell asked about also checks that the two ways of asking agree.
  assert.equal(isRead, found.length > 0);
  // A formula that reads a cell through two references is found twice, and the set names it once.
  // "0B10 1A1" is B10 on the first sheet and A1 on the second; a cell with no reader but a sheet
  // read as a whole gives " !why ref".
  const each = new Set(found.map(reader => `${reader.sheet}${reader.ref}`));
  return [...each].join(' ') + (whole === null ? '' : ` !${whole.why} ${whole.by.ref}`);
}

test('formulas are found with their cells, whatever prefix the part binds', () => {
  const plain =
    '<worksheet><sheetData><row r="1"><c r="A1"><v>1</v></c><c r="B1"><f>A1&amp;"&lt;"</f></c>' +
    '<c r="C1"><f t="shared" ref="C1:C9" si="0" ca="1">A1</f></c><c r="D1"><f t="shared" si="0"/></c>' +
    '<c r="E1"><f t="dataTable" ref="E2:F3" dt2D="1" dtr="1" r1="A1" r2="A2"/></c></row></sheetData></worksheet>';
  const { formulas, unplaced } = formulasIn(plain);
  assert.equal(unplaced, false);
  assert.deepEqual(
    formulas.map(({ ref, t, text, si, ca }) => [ref, t, text, si, ca]),
    [
      ['B1', 'normal', 'A1&"<"', null, false],
      ['C1', 'shared', 'A1', '0', true],
      ['D1', 'shared', '', '0', false],
      ['E1', 'dataTable', '', null, false],
    ],
  );
  // `dt2D` and `dtr` come out as `twoWay` and `row`, and the input cells A1 and A2 as places.
  assert.deepEqual(formulas[3]!.dt, {
    twoWay: true,
    row: true,
    r1: { row: 1, col: 1 },
    r2: { row: 2, col: 1 },
    gone: false,
  });
  // Puts "x:" before the name of every opening and closing tag, which leaves the formulas alone
  // but moves all that follows.
  const prefixed = plain.replace(/<(\/?)([a-z])/g, '<$1x:$2');
  const apart = formulasIn(prefixed);
  const withoutPlaces = (found: typeof formulas) => found.map(({ from: _from, to: _to, ...formula }) => formula);
  // Places in the text differ by the added prefixes, so they are left out here and checked through
  // the slices below.
  assert.deepEqual(withoutPlaces(apart.formulas), withoutPlaces(formulas));
  for (const [part, found] of [[plain, formulas] as const, [prefixed, apart.formulas] as const]) {
    // `from` and `to` enclose the text as the part has it, still escaped, and enclose nothing for
    // an empty element.
    assert.deepEqual(
      found.map(({ from, to }) => part.slice(from, to)),
      ['A1&amp;"&lt;"', 'A1', '', ''],
    );
  }
  // A cell without its reference cannot be placed, and the answer says so.
  assert.equal(formulasIn('<worksheet><sheetData><row><c><f>A1</f></c></row></sheetData></worksheet>').unplaced, true);
  // Words that look like the beginning of a comment hide no formula after them.
  const words = '<c r="A1" t="inlineStr"><is><t><![CDATA[<!--]]></t></is></c><c r="B1"><f>C1</f></c>';
  const marked = formulasIn(`<worksheet><sheetData><row r="1">${words}</row></sheetData></worksheet>`);
  assert.deepEqual(
    marked.formulas.map(({ ref, text }) => [ref, text]),
    [['B1', 'C1']],
  );
});

test('a cell is read by the formulas whose references hold it', () => {
  const index = bookOf({
    One: {
      B10: 'SUM(B2:B9)+B5',
      C2: '<f t="shared" ref="C2:C100" si="0">A2*$E$1</f>',
      C3: '<f t="shared" si="0"/>',
      C5: '<f t="shared" ref="C5:C6" si="1">$F$12</f>',
    },
    Two: { A1: "One!B5+SUM('One:Two'!Z9)" },
  });
  assert.equal(readers(index, 0, 5, 2), '0B10 1A1');
  assert.equal(readers(index, 0, 11, 2), '');
  // The shared formula runs from C2 to C100, so its A2 stands for A2:A100: row 100 is read and row
  // 101 is not. $E$1 stays where it is, so E2 has no reader.
  assert.equal(readers(index, 0, 100, 1), '0C2');
  assert.equal(readers(index, 0, 101, 1), '');
  assert.equal(readers(index, 0, 1, 5), '0C2');
  assert.equal(readers(index, 0, 2, 5), '');
  // 'One:Two'!Z9 reaches across both sheets, Z being column 26.
  assert.equal(readers(index, 1, 9, 26), '1A1');
  assert.equal(index.asked(0, 10, 2).formula?.text, 'SUM(B2:B9)+B5');
  assert.equal(index.asked(0, 2, 3).formula?.t, 'shared');
  // Counts references, not formulas: two each from B10, C2 and the A1 of Two. $F$12 lies below the
  // block.
  assert.equal(index.readersIn(0, { top: 1, left: 1, bottom: 9, right: 16_384 }).readers.length, 6);
  // A sheet that does not exist has no readers, and asking about it does not throw.
  assert.equal(readers(index, 7, 1, 1), '');
});

test('a formula written out in every row reads its own row, though what it names twice in one is apart in the next', () => {
  const rows = [1, 2, 3];
  const cells = Object.fromEntries(rows.map(row => [`C${row}`, `A${row}+A$1+Data!B${row}`]));
  const index = bookOf({ Main: cells, Data: {} });
  // A1 is read by all three through A$1, and C1 names it a second time as its own row. From the
  // second row on the two references part, and each row's cell has one reader.
  assert.deepEqual(
    rows.map(row => [readers(index, 0, row, 1), readers(index, 1, row, 2)]),
    [
      ['0C1 0C2 0C3', '0C1'],
      ['0C2', '0C2'],
      ['0C3', '0C3'],
    ],
  );
});

test('every doubt widens the answer', () => {
  const sales =
    '<table name="Sales" displayName="Sales" ref="A1:C9"><tableColumn name="Qty"/><tableColumn name="Tax"/></table>';
  // Asks for the cell in row 50 and column 50 of both sheets, which no formula here names. An
  // answer can therefore only come from a sheet that counts as read whole.
  const whole = (formula: string, names = ''): readonly string[] => {
    const index = bookOf({ One: { A1: formula }, Two: {} }, names, { t1: sales });
    return [0, 1].map(sheet => readers(index, sheet, 50, 50));
  };
  // A sheet that is not in the book could be any, so both are widened. An OFFSET from a known
  // sheet widens that one alone.
  assert.deepEqual(whole('Data!A1'), [' !unknown sheet A1', ' !unknown sheet A1']);
  assert.deepEqual(whole('INDIRECT("A1")'), [' !INDIRECT A1', ' !INDIRECT A1']);
  assert.deepEqual(whole('OFFSET(Two!A1,1,1)'), ['', ' !OFFSET A1']);
  assert.deepEqual(whole('OFFSET(1,1,1)'), [' !OFFSET A1', ' !OFFSET A1']);
  // The cell above in a table's own column lies on the table's sheet, wherever that is.
  assert.deepEqual(whole('OFFSET(Sales[[#This Row],[Qty]],-1,0)'), [' !OFFSET A1', '']);
  assert.deepEqual(whole('OFFSET([Qty],-1,0)'), [' !OFFSET A1', '']);
  assert.deepEqual(whole('SUM(A1'), [' !unreadable A1', ' !unreadable A1']);
  assert.deepEqual(whole('Nobody[Qty]'), [' !unknown table A1', ' !unknown table A1']);
  // A shared formula whose first cell is nowhere has no text to read.
  assert.deepEqual(whole('<f t="shared" si="4"/>'), [' !unreadable A1', ' !unreadable A1']);
  assert.deepEqual(whole('<f t="dataTable" ref="A3:C5"/>'), [' !data table A1', '']);
  assert.deepEqual(whole('Move', '<definedName name="Move">Two!B1</definedName>'), ['', ' !relative name A1']);
  // How far a spill reaches is not known, so a range with one at its end takes in the whole sheet.
  // The same name beside a comma, below, widens nothing.
  assert.deepEqual(whole('B1#:B9'), [' !range A1', '']);
  const spill = '<definedName name="Spill">Two!$B$1#</definedName>';
  assert.deepEqual(whole('SUM(Two!B9:Spill)', spill), ['', ' !range A1']);
  assert.deepEqual(whole('SUM(Spill,Two!B9)', spill), ['', '']);
});

test('names read what their definitions read, however they use each other', () => {
  const names =
    '<definedName name="Rate">One!$B$1</definedName><definedName name="Rate" localSheetId="1">Two!$B$2</definedName>' +
    '<definedName name="First">One!$D$2</definedName><definedName name="Last">One!$D$9</definedName>' +
    '<definedName name="Loop">Loop+Rate</definedName>';
  // Names are found in any case. On Two, `Rate` means that sheet's own, while One!Rate is the one
  // for the whole book. `Loop` uses itself and still passes on what `Rate` reads.
  const index = bookOf(
    { One: { A1: 'rate*2', A2: 'SUM(First:Last)', A3: 'Loop' }, Two: { A1: 'Rate', A2: 'One!Rate' } },
    names,
  );
  assert.equal(readers(index, 0, 1, 2), '0A1 0A3 1A2');
  assert.equal(readers(index, 1, 2, 2), '1A1');
  // What lies between two names joined by ":" is read too.
  assert.equal(readers(index, 0, 5, 4), '0A2');

  // Each name uses the next one twice, so following every use would double the work 29 times on
  // the way to N29_, over 500 million visits. Only a reading that handles each name once gets to
  // C30 in time.
  const knot = Array.from(
    { length: 30 },
    (_, i) => `<definedName name="N${i}_">N${i + 1}_+N${i + 1}_+One!$C$${i + 1}</definedName>`,
  );
  const started = process.cpuUsage();
  const tangled = bookOf({ One: { A1: 'N0_' } }, knot.join(''));
  assert.equal(readers(tangled, 0, 30, 3), '0A1');
  // Processor time in microseconds, so five seconds.
  assert.ok(process.cpuUsage(started).user < 5_000_000);
});

test('a cell knows the table, summary table and block it lies in', () => {
  const index = bookOf(
    {
      One: {
        A20: '<f t="array" ref="A20:B21">C1:D2</f>',
        B20: '<f ca="1"/>',
        E30: '<f t="dataTable" ref="E30:F31"/>',
        H1: 'SUM(Sales[Qty])+Sales',
        H3: 'Sales[[#This Row],[Qty]]',
      },
    },
    '',
    {
      t1: '<table name="Sales" displayName="Sales" ref="J1:K9" totalsRowCount="1"><tableColumn name="Qty"/><tableColumn name="Cost"/></table>',
      p1: '<pivotTableDefinition name="Sums"><location ref="M1:N9"/></pivotTableDefinition>',
    },
  );
  // B21 holds no formula but lies in the block that A20 fills. The empty element in B20 counts as
  // no formula either.
  assert.equal(index.asked(0, 21, 2).area?.by.ref, 'A20');
  assert.equal(index.asked(0, 20, 2).formula, null);
  // A data table reads the row above its block and the column to its left: D29 is the corner, and
  // D31 stands beside its last row.
  assert.equal(readers(index, 0, 29, 4), '0E30');
  assert.equal(readers(index, 0, 31, 4), '0E30');
  assert.equal(index.asked(0, 1, 10).table?.header, true);
  assert.equal(index.asked(0, 9, 10).table?.totals, true);
  assert.equal(index.asked(0, 5, 10).table?.header, false);
  assert.equal(index.asked(0, 5, 13).pivot?.name, 'Sums');
  // [#This Row] in H3 reaches only the third row, so J4 is left to H1. The totals in J9 have no
  // reader, as neither Sales nor Sales[Qty] takes them in.
  assert.equal(readers(index, 0, 3, 10), '0H1 0H3');
  assert.equal(readers(index, 0, 4, 10), '0H1');
  assert.equal(readers(index, 0, 9, 10), '');
});

test('a sheet of many formulas is read in one pass and then answers at once', () => {
  const sheet = (rows: number): Record<string, string> =>
    Object.fromEntries(
      Array.from({ length: rows }, (_, at) => {
        const row = at + 1;
        return [`C${row}`, `A${row}*$E$1+IF(B${row}>0,VLOOKUP(B${row},$G$1:$H$500,2,0),"")`];
      }),
    );
  const timed = <T>(work: () => T): { readonly answer: T; readonly ms: number } => {
    const start = process.cpuUsage();
    return { answer: work(), ms: process.cpuUsage(start).user / 1000 };
  };
  const some = sheet(5_000);
  // This first round is thrown away, so that the code is warm before the small sheet is measured.
  timed(() => bookOf({ One: some }));
  const small = timed(() => bookOf({ One: some }));
  const whole = sheet(50_000);
  const { answer: index, ms } = timed(() => bookOf({ One: whole }));
  // Work that grew with the square of the rows would take about a hundred times as long; sixty
  // leaves room for noise and still catches that.
  assert.ok(ms < small.ms * 60, `ten times the formulas took ${ms / small.ms} times as long`);
  const asked = timed(() => {
    // The rows asked for go up to 48,500, all within the sheet, and each is read by its own
    // formula.
    for (let i = 1; i <= 500; i++) assert.ok(index.asked(0, i * 97, 1).isRead);
  });
  assert.ok(asked.ms < ms, `500 questions took ${asked.ms} ms, reading the sheet ${ms}`);
  // $E$1 stands in every formula, so all 50,000 have to be listed.
  assert.equal(index.readersIn(0, { top: 1, left: 5, bottom: 1, right: 5 }).readers.length, 50_000);
});
