import assert from 'node:assert/strict';
import { test } from 'node:test';
import { EN_US } from '../numbers/numfmt.ts';
import { fileValue } from '../read/cellvalue.ts';
import { readWorkbook } from '../read/reader.ts';
import { openWorkbook } from '../read/workbook.ts';
import {
  decode,
  farCornerProblem,
  KINDS,
  looksUtf8,
  savedKind,
  sheetLines,
  sheetNameFor,
  type TextKindKey,
  textBytes,
} from './textfile.ts';
import { workbookFrom } from './textfilebook.ts';
import { fieldValue } from './textfilefields.ts';
import { eachLine, fieldOf } from './textfilelines.ts';
import { plainMarks } from './textfilemarks.ts';

const utf8 = (text: string): Uint8Array => new TextEncoder().encode(text);
/** Read as most CSV files are. */
const CSV = plainMarks('', 'csv');
const ctx = { locale: { currency: '$', order: 'mdy' }, today: { y: 2026, m: 3, d: 14 } } as const;

test('a file’s letters and kind go by its mark, then by its extension', () => {
  const cases: readonly (readonly [bytes: Uint8Array, ext: string, text: string, kind: TextKindKey | null])[] = [
    [utf8('café'), '.csv', 'cafÃ©', 'csv'],
    [utf8('\uFEFFcafé'), '.csv', 'café', 'csv8'],
    [Uint8Array.of(0x80, 0x81), '.tsv', '€\u0081', 'tab'],
    [Uint8Array.of(0xff, 0xfe, 0x61, 0, 0x2c, 0, 7), '.csv', 'a,', 'utf16'],
    [utf8('\uFEFFcafé'), '.txt', 'café', 'tab8'],
    [Uint8Array.of(0xfe, 0xff, 0, 0x61), '.txt', 'the big end first', null],
  ];
  for (const [bytes, ext, text, kind] of cases) {
    const answer = decode(bytes, ext);
    if (answer.ok) assert.deepEqual([answer.text, answer.kind], [text, kind]);
    else assert.ok(kind === null && answer.why.includes(text), answer.why);
  }
  assert.deepEqual([utf8('café'), utf8('cafe'), Uint8Array.of(0x63, 0xe9)].map(looksUtf8), [true, false, false]);
});

test('a text is split into fields as Excel splits it', () => {
  const rows = (text: string, kind: TextKindKey = 'csv') => {
    const found: string[][] = [];
    const refused = eachLine(text, plainMarks(text, kind), line => {
      found.push(line.ends.map((_, place) => fieldOf(text, line, place)));
      return null;
    });
    return refused?.why ?? found;
  };
  assert.deepEqual(rows('a,b\r\nc\r\n'), [['a', 'b'], ['c']]);
  assert.deepEqual(rows('a\r\r\nb\n\nc,'), [['a'], [''], ['b'], [''], ['c', '']]);
  assert.deepEqual(rows('"a,""b"""c,d"e"\n"x\r\ny'), [['a,"b"c', 'd"e"'], ['x\r\ny']]);
  assert.deepEqual(rows('sep=;\na;b,c'), [['a', 'b,c']]);
  assert.deepEqual(rows('sep=;\na\tb', 'tab'), [['sep=;'], ['a', 'b']]);
  assert.deepEqual(rows(''), [['']]);

  assert.equal((rows(','.repeat(16_383)) as string[][])[0]!.length, 16_384);
  assert.match(String(rows(','.repeat(16_384))), /^Line 1 has more than 16,384 fields/);
  assert.match(String(rows('\n'.repeat(1_048_577))), /more than 1,048,576 lines/);
});

test('a field becomes what Excel makes of it', () => {
  const made = (field: string): unknown => {
    const found = fieldValue(field, ctx);
    if (found === null || 'tooLong' in found) return found?.tooLong ?? null;
    if ('formula' in found) return found.formula;
    return [found.kind, found.v, found.numFmtId];
  };
  const cases: readonly (readonly [field: string, made: unknown])[] = [
    ['', null],
    ['=1+2 ', '=1+2'],
    ['=', ['s', '=', null]],
    ['-2+3', '=-2+3'],
    ['+1-2', '=1-2'],
    ['-+5', '=-5'],
    ['+A1+1', '=+A1+1'],
    ['+"a+1"&+2', '=+"a+1"&2'],
    ['+44 20 7946 0958', '=44 20 7946 0958'],
    ['@SUM(1,2)', '=SUM(1,2)'],
    ['@someone', ['s', '@someone', null]],
    ["'007", ['s', "'007", null]],
    ['007', ['n', 7, null]],
    ['true', ['b', true, null]],
    ['#N/A', ['e', '#N/A', null]],
    ['12%', ['n', 0.12, 9]],
    ['3/14/2026', ['n', 46_095, 14]],
    ['#Spill!', ['s', '#Spill!', null]],
    ['24 Oct 2026 10:30', ['s', '24 Oct 2026 10:30', null]],
    ['x'.repeat(32_768), 'a field longer than a cell can hold'],
  ];
  for (const [field, expected] of cases) assert.deepEqual(made(field), expected, field.slice(0, 40));
  assert.deepEqual(fieldValue('two\nlines', ctx), {
    kind: 's',
    v: 'two\nlines',
    numFmtId: null,
    numFmtCode: null,
    wrap: true,
  });
});

test('the workbook holds the fields typed in, and no formula: these are handed back', () => {
  const text = "1,12%,=A1*2,\"$& <x>\",=1=+,\n==1,'x,=cmd|'/c calc'!A0,€5,+44 20 7946 0958";
  const made = workbookFrom(text, CSV, { name: 'A $& "b"', ctx, now: new Date(0), id: () => 'ID' });
  assert.ok(made.ok, 'why' in made ? made.why : '');
  assert.deepEqual(
    made.formulas.map(({ ref, text }) => `${ref} ${text}`),
    ['C1 =A1*2'],
  );
  const book = openWorkbook(made.bytes);
  assert.ok(book.ok);
  assert.equal(book.sheets[0]?.name, 'A $& "b"');
  const reader = readWorkbook(book);
  assert.equal(reader.sheet(0)?.text.includes('<f'), false);
  assert.deepEqual(
    [...sheetLines(reader, 0)],
    [
      ['1', '12%', null, '$& <x>', '=1=+'],
      ['==1', "'x", "=cmd|'/c calc'!A0", '€ 5', '+44 20 7946 0958'],
    ],
  );
  assert.deepEqual(made.unlike, []);

  const unlike: readonly (readonly [text: string, first: string])[] = [
    [
      'a\n$5.50',
      "A2 holds an amount with a currency sign, which cannot be written for this computer's currency setting",
    ],
    ['#SPILL!', 'A1 holds #SPILL!, an error that Excel keeps in a way this app does not write'],
    [`a\n${'x'.repeat(31_999)}`, ''],
    [`a\n${'x'.repeat(32_000)}`, 'Line 2 is so long that Excel would cut it in two'],
  ];
  for (const [given, first] of unlike) {
    const found = workbookFrom(given, CSV, { name: 'x', ctx });
    assert.deepEqual(found.ok && found.unlike, first === '' ? [] : [first]);
  }
});

test('a field that comes again stands as it did before, and the text handed on is what the file holds', () => {
  const line = '2026-03-01,12%,"a, b",€ 5,#SPILL!,naïve,5e3';
  const made = workbookFrom(`${line}\n${line}\n,${line}`, CSV, { name: 'x', ctx });
  assert.ok(made.ok);
  assert.equal(made.unlikeCount, 3);
  const [[part, text] = []] = made.texts;
  const opened = openWorkbook(made.bytes);
  assert.ok(opened.ok && part !== undefined && text !== undefined);
  assert.equal(text, new TextDecoder().decode(opened.pkg.read(part)));
  const [first, second, third] = text.split('<row r=').slice(1);
  assert.equal(second, first?.replace(/^"1"/, '"2"').replaceAll(/(r="[A-Z])1"/g, '$12"'));
  assert.match(third ?? '', /<c r="B3" s="1"><v>46082</);
  const known = openWorkbook(made.bytes, null, made.texts);
  assert.deepEqual(known.ok && [...sheetLines(readWorkbook(known), 0)], [...sheetLines(readWorkbook(opened), 0)]);
});

test('a sheet is written as the texts it shows, from its first used cell to its last', () => {
  const cells =
    '<row r="2"><c r="B2"><v>1234.5</v></c><c r="C2" t="b"><v>1</v></c></row><row r="3"/>' +
    '<row r="4" hidden="1"><c r="D4" s="1"/><c r="E4" s="1"><v>-5</v></c></row>';
  const made = workbookFrom('1/2/2026', CSV, { name: 'x', ctx });
  assert.ok(made.ok);
  const opened = openWorkbook(made.bytes);
  assert.ok(opened.ok);
  const sheet = `<worksheet><sheetData>${cells}</sheetData></worksheet>`;
  const { pkg } = opened;
  const read = (name: string): Uint8Array => (name.endsWith('sheet1.xml') ? utf8(sheet) : pkg.read(name));
  const reader = readWorkbook({ ...opened, pkg: { has: pkg.has.bind(pkg), names: pkg.names.bind(pkg), read } }, EN_US);
  const date = reader.styles.xfs.findIndex(format => format.numFmtId === 14);
  assert.equal(date, 1);
  assert.deepEqual(
    [...sheetLines(reader, 0)],
    [
      ['1234.5', 'TRUE', null, null],
      [null, null, null, null],
      [null, null, null, '#'.repeat(255)],
    ],
  );
  assert.deepEqual([...sheetLines(reader, 7)], [[null]]);
});

test('text is written in each kind’s own letters, fields quoted where they must be', () => {
  const lines = [
    ['a b', 'c"d', '1,5', null],
    ['łé€😀', 'x\ny', '', 't\tb'],
  ];
  const csv = 'a b,"c""d","1,5",\r\n?é€??,"x\ny",,"t\tb"\r\n';
  const windows = textBytes(lines, 'csv');
  assert.deepEqual([new TextDecoder('windows-1252').decode(windows.bytes), windows.lacks], [csv, 'ł']);
  const whole = csv.replace('?é€??', 'łé€😀');
  assert.deepEqual(textBytes(lines, 'csv8'), { bytes: utf8(`\uFEFF${whole}`), lacks: null });
  assert.deepEqual(textBytes(lines, 'csv8bare').bytes, utf8(whole));
  const unicode = textBytes([['a', '😀']], 'utf16').bytes;
  assert.deepEqual([...unicode], [0xff, 0xfe, 0x61, 0, 9, 0, 0x3d, 0xd8, 0, 0xde, 13, 0, 10, 0]);
  assert.deepEqual([...textBytes([[null]], 'csv').bytes], [13, 10]);
  assert.deepEqual(textBytes([['sep=;'], ['a']], 'csv').bytes, utf8('"sep=;"\r\na\r\n'));
  assert.throws(() => textBytes([], '__proto__'), /textfile:/);
  for (const [key, { code, mark }] of KINDS) {
    const back = decode(textBytes([['é']], key).bytes, '.csv');
    if (mark || code === 'windows-1252') assert.equal(back.ok && back.text, 'é\r\n', key);
  }
});

test('names and kinds a file is saved under', () => {
  const names = ['[May] sales', 'x'.repeat(40), `${'x'.repeat(30)}😀`, '', 'a/b:c', 'a\tb\uffff'].map(sheetNameFor);
  assert.deepEqual(names, ['(May) sales', 'x'.repeat(31), 'x'.repeat(30), 'Sheet1', 'a_b_c', 'a_b_']);
  assert.deepEqual(['History', "'90s hits'", "Rock 'n' roll"].map(sheetNameFor), [
    'History_',
    '_90s hits_',
    "Rock 'n' roll",
  ]);
  const kinds = (['csv a\n', 'csv a,b', 'csv a\nb', 'csv8 a'] as const).map(one => {
    const [kind, text] = [one.slice(0, one.indexOf(' ')), one.slice(one.indexOf(' ') + 1)];
    return savedKind({ kind: kind as TextKindKey, marks: CSV }, text);
  });
  assert.deepEqual(kinds, ['tab', 'csv', 'csv', 'csv8']);
});

test('a sheet whose last cell lies in a far corner is refused before its text is made', () => {
  const made = workbookFrom('a', CSV, { name: 'x', ctx });
  assert.ok(made.ok);
  const opened = openWorkbook(made.bytes);
  assert.ok(opened.ok);
  const { pkg } = opened;
  const readerOf = (far: string) => {
    const rows = `<row r="1"><c r="A1"><v>1</v></c></row><row r="1048576"><c r="${far}1048576"><v>1</v></c></row>`;
    const sheet = `<worksheet><sheetData>${rows}</sheetData></worksheet>`;
    const read = (name: string): Uint8Array => (name.endsWith('sheet1.xml') ? utf8(sheet) : pkg.read(name));
    return readWorkbook({ ...opened, pkg: { has: pkg.has.bind(pkg), names: pkg.names.bind(pkg), read } }, EN_US);
  };
  assert.equal(
    farCornerProblem(readerOf('XFD'), 0),
    'The last cell of this sheet, XFD1048576, lies so far out that its text would have 17,179,869,184 fields, nearly all of them empty. Delete the rows and columns out there, and save again.',
  );
  assert.equal(farCornerProblem(readerOf('C'), 0), null);
  assert.equal(textBytes(sheetLines(readerOf('C'), 0), 'csv').bytes.length, 4 * 1_048_576 + 2);
});

test('fields that are copied as they stand are what typing makes of them', () => {
  const fields = [
    ...[
      '0',
      '7',
      '-7',
      '007',
      '-0',
      '0.5',
      '-0.5',
      '.5',
      '5.',
      '1.50',
      '0.00001',
      '0.0000001',
      '123456789',
      '1234567890',
    ],
    ...[
      '-',
      '1-2',
      '1e5',
      '10 AM',
      'true',
      'FALSE',
      'truer',
      'may',
      'Mar 5',
      'Oct-24',
      'mario',
      'Item 5',
      'a  b',
      'ab ',
    ],
    ...['x_x0041_', 'a&b', 'é', 'kr 5', 'E5', 'N/A', '12%', '#N/A'],
  ];
  for (const currency of ['$', 'kr']) {
    const here = { ...ctx, locale: { currency, order: 'mdy' } } as const;
    const made = workbookFrom(fields.join('\n'), CSV, { name: 'x', ctx: here, codeFor: () => '0' });
    assert.ok(made.ok);
    const book = openWorkbook(made.bytes);
    assert.ok(book.ok);
    const reader = readWorkbook(book);
    const held = new Map(
      reader.rows(0, 1, fields.length).map(({ row, cells: [one] }) => {
        const { kind, v } = fileValue(reader, one!.cell, reader.sheet(0)!.text);
        return [row.r, [kind, v]];
      }),
    );
    for (const [at, field] of fields.entries()) {
      const found = fieldValue(field, here);
      if (found === null || 'tooLong' in found || 'formula' in found) continue;
      assert.deepEqual(held.get(at + 1), [found.kind, found.v], `${field} where money is ${currency}`);
    }
  }
});
