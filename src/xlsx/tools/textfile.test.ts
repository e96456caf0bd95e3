import assert from 'node:assert/strict';
import { test } from 'node:test';
import { EN_US } from '../numbers/numfmt.ts';
import { readWorkbook } from '../read/reader.ts';
import { openWorkbook } from '../read/workbook.ts';
import {
  decode,
  fieldValue,
  KINDS,
  looksUtf8,
  parse,
  savedKind,
  sheetLines,
  sheetNameFor,
  type TextKindKey,
  textBytes,
  workbookFrom,
} from './textfile.ts';

const utf8 = (text: string): Uint8Array => new TextEncoder().encode(text);
const ctx = { locale: { currency: '$', order: 'mdy' }, today: { y: 2026, m: 3, d: 14 } } as const;

test('a file’s letters and kind go by its mark, then by its extension', () => {
  const cases: readonly (readonly [bytes: Uint8Array, ext: string, text: string, kind: TextKindKey | null])[] = [
    [utf8('café'), '.csv', 'cafÃ©', 'csv'],
    [utf8('\uFEFFcafé'), '.csv', 'café', 'csv8'],
    [Uint8Array.of(0x80, 0x81), '.tsv', '€\u0081', 'tab'],
    [Uint8Array.of(0xff, 0xfe, 0x61, 0, 0x2c, 0, 7), '.csv', 'a,', 'utf16'],
    [utf8('\uFEFFa'), '.txt', 'Name it .csv', null],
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
    const answer = parse(text, kind);
    return answer.ok ? answer.rows : answer.why;
  };
  assert.deepEqual(rows('a,b\r\nc\r\n'), [['a', 'b'], ['c']]);
  assert.deepEqual(rows('a\r\r\nb\n\nc,'), [['a'], [''], ['b'], [''], ['c', '']]);
  assert.deepEqual(rows('"a,""b"""c,d"e"\n"x\r\ny'), [['a,"b"c', 'd"e"'], ['x\r\ny']]);
  assert.deepEqual(rows('sep=;\na;b,c'), [['a', 'b,c']]);
  assert.deepEqual(rows('sep=;\na\tb', 'tab'), [['sep=;'], ['a', 'b']]);
  assert.deepEqual(rows(''), [['']]);

  assert.equal((rows(`a\n${'x'.repeat(31_999)}`) as string[][]).length, 2);
  assert.match(String(rows(`a\n${'x'.repeat(32_000)}`)), /^Line 2 is 32,000 letters long\./);
  assert.equal((rows(','.repeat(16_383)) as string[][])[0]!.length, 16_384);
  assert.match(String(rows(','.repeat(16_384))), /^Line 1 has more than 16,384 fields/);
  assert.match(String(rows('\n'.repeat(1_048_577))), /more than 1,048,576 lines/);
});

test('a field becomes what Excel makes of it', () => {
  const made = (field: string): unknown => {
    const found = fieldValue(field, ctx);
    if (found === null || 'refused' in found) return found?.refused ?? null;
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
    ['#Spill!', '#Spill!, an error Excel keeps in a way this app does not write'],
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
  const parsed = parse("1,12%,=A1*2,\"$& <x>\",=1=+,\n==1,'x,=cmd|'/c calc'!A0,€5,+44 20 7946 0958", 'csv');
  assert.ok(parsed.ok);
  const made = workbookFrom(parsed.rows, { name: 'A $& "b"', ctx, now: new Date(0), id: () => 'ID' });
  assert.ok(made.ok, 'why' in made ? made.why : '');
  assert.deepEqual(
    made.formulas.map(({ ref, text }) => `${ref} ${text}`),
    ['C1 =A1*2', "C2 =cmd|'/c calc'!A0"],
  );
  const book = openWorkbook(made.bytes);
  assert.ok(book.ok);
  assert.equal(book.sheets[0]?.name, 'A $& "b"');
  const reader = readWorkbook(book);
  assert.equal(reader.sheet(0)?.text.includes('<f'), false);
  assert.deepEqual(sheetLines(reader, 0), [
    ['1', '12%', null, '$& <x>', '=1=+'],
    ['==1', "'x", null, '€ 5', '+44 20 7946 0958'],
  ]);

  const money = workbookFrom([['a'], ['$5.50']], { name: 'x', ctx });
  assert.match(money.ok ? '' : money.why, /^A2 holds an amount with a currency sign/);
  const spill = workbookFrom([['#SPILL!']], { name: 'x', ctx });
  assert.equal(
    spill.ok ? '' : spill.why,
    'A1 holds #SPILL!, an error Excel keeps in a way this app does not write, so this file is not opened — Excel would read it in a way this app does not copy yet.',
  );
});

test('a sheet is written as the texts it shows, from its first used cell to its last', () => {
  const cells =
    '<row r="2"><c r="B2"><v>1234.5</v></c><c r="C2" t="b"><v>1</v></c></row><row r="3"/>' +
    '<row r="4" hidden="1"><c r="D4" s="1"/><c r="E4" s="1"><v>-5</v></c></row>';
  const made = workbookFrom([['1/2/2026']], { name: 'x', ctx });
  assert.ok(made.ok);
  const opened = openWorkbook(made.bytes);
  assert.ok(opened.ok);
  const sheet = `<worksheet><sheetData>${cells}</sheetData></worksheet>`;
  const { pkg } = opened;
  const read = (name: string): Uint8Array => (name.endsWith('sheet1.xml') ? utf8(sheet) : pkg.read(name));
  const reader = readWorkbook({ ...opened, pkg: { has: pkg.has.bind(pkg), names: pkg.names.bind(pkg), read } }, EN_US);
  const date = reader.styles.xfs.findIndex(format => format.numFmtId === 14);
  assert.equal(date, 1);
  assert.deepEqual(sheetLines(reader, 0), [
    ['1234.5', 'TRUE', null, null],
    [null, null, null, null],
    [null, null, null, '#'.repeat(255)],
  ]);
  assert.deepEqual(sheetLines(reader, 7), [[null]]);
});

test('text is written in each kind’s own letters, fields quoted where they must be', () => {
  const lines = [
    ['a b', 'c"d', '1,5', null],
    ['łé€😀', 'x\ny', '', 't\tb'],
  ];
  const csv = 'a b,"c""d","1,5",\r\n?é€??,"x\ny",,"t\tb"\r\n';
  assert.equal(new TextDecoder('windows-1252').decode(textBytes(lines, 'csv')), csv);
  const whole = csv.replace('?é€??', 'łé€😀');
  assert.deepEqual(textBytes(lines, 'csv8'), utf8(`\uFEFF${whole}`));
  assert.deepEqual(textBytes(lines, 'csv8bare'), utf8(whole));
  const unicode = textBytes([['a', '😀']], 'utf16');
  assert.deepEqual([...unicode], [0xff, 0xfe, 0x61, 0, 9, 0, 0x3d, 0xd8, 0, 0xde, 13, 0, 10, 0]);
  assert.deepEqual([...textBytes([[null]], 'csv')], [13, 10]);
  assert.throws(() => textBytes([], '__proto__'), /textfile:/);
  for (const [key, { code, mark }] of KINDS) {
    const back = decode(textBytes([['é']], key), '.csv');
    if (mark || code === 'windows-1252') assert.equal(back.ok && back.text, 'é\r\n', key);
  }
});

test('names and kinds a file is saved under', () => {
  const names = ['[May] sales', 'x'.repeat(40), `${'x'.repeat(30)}😀`, '', 'a/b:c', 'a\tb\uffff'].map(sheetNameFor);
  assert.deepEqual(names, ['(May) sales', 'x'.repeat(31), 'x'.repeat(30), 'Sheet1', 'a_b_c', 'a_b_']);
  const kinds = (['csv a\n', 'csv a,b', 'csv a\nb', 'csv8 a'] as const).map(one => {
    const [kind, text] = [one.slice(0, one.indexOf(' ')), one.slice(one.indexOf(' ') + 1)];
    return savedKind(kind as TextKindKey, text);
  });
  assert.deepEqual(kinds, ['tab', 'csv', 'csv', 'csv8']);
});
