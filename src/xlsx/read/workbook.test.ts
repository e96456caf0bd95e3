/*
 * Builds small workbooks in memory and follows them from raw bytes to listed sheets, and in the
 * last test on to a cell's text. Opening comes first: it either refuses with a code and a sentence
 * or gives a book whose sheets are already matched to their parts. The lower steps, such as
 * resolving targets, looking up content types and decoding or splicing a part's text, are also
 * checked by themselves, with a plain object standing in for the package where one is needed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bookBytes, relsXml } from '../../../test/package.ts';
import { newArchive } from '../../hearthkit/package.ts';
import { writeCompound } from '../files/compound.ts';
import { lock } from '../files/locked.ts';
import { decodePart, encodePart, splicedPart, textOf } from './parts.ts';
import { readWorkbook } from './reader.ts';
import {
  contentTypesOf,
  extensionOf,
  openWorkbook,
  type PartSource,
  readRels,
  relsFor,
  resolveTarget,
} from './workbook.ts';

const empty = '<worksheet><sheetData/></worksheet>';
const bytesOf = (text: string): Uint8Array => new TextEncoder().encode(text);

/**
 * `Object.hasOwn` keeps inherited names such as "toString" from counting as parts. `read` does not
 * ask `has` first: a name not listed gives empty bytes, since encoding undefined yields none.
 */
const sourceOf = (parts: { readonly [name: string]: string }): PartSource => ({
  has: name => Object.hasOwn(parts, name),
  read: name => bytesOf(parts[name] as string),
});

/** A workbook of one sheet that lists many. */
function listing(count: number, id: (i: number) => string): Uint8Array {
  // Names always differ, so only the ids tell whether entries repeat: with a constant `rId1` all
  // twenty lead to one relationship.
  const sheets = Array.from({ length: count }, (_, i) => `<sheet name="S${i}" r:id="${id(i)}"/>`).join('');
  return bookBytes({
    sheets: { A: empty },
    parts: { 'xl/workbook.xml': `<workbook><sheets>${sheets}</sheets></workbook>` },
  });
}

test('what the main part says it is decides, and every refusal is a sentence', () => {
  const locked = lock(bookBytes({ sheets: { A: empty } }), 'secret').bytes as Uint8Array;
  // The stream's data spells "EncryptionInfo", the name of a stream that locked packages carry.
  // The expected code is still the one for an old .xls, so contents must not be taken for a
  // stream's name.
  const old = { name: 'Root Entry', kids: [{ name: 'Workbook', data: bytesOf('EncryptionInfo') }] };
  // Only the declared type of the main part differs between these books; the sheet inside stays
  // the same.
  const typed = (type: string): Uint8Array => bookBytes({ sheets: { A: empty }, type });
  const cases: readonly [Uint8Array, string, RegExp][] = [
    [locked, 'LOCKED', /^This workbook is locked with a password\./],
    [writeCompound(old), 'OLE_COMPOUND_FILE', /an \.xls workbook from before Office 2007/],
    [bytesOf('not a zip'), 'NOT_A_PACKAGE', /is not a workbook/],
    [newArchive([{ name: 'a.txt', bytes: bytesOf('a') }]), 'NO_MAIN_PART', /it has no main part\./],
    [typed('application/vnd.ms-excel.sheet.binary.macroEnabled.main'), 'NOT_A_WORKBOOK', /\(\.xlsb\)/],
    [typed('application/x.wordprocessingml.document.main+xml'), 'NOT_A_WORKBOOK', /^This is a Word document/],
    [typed('application/x.presentationml.main+xml'), 'NOT_A_WORKBOOK', /^This is a PowerPoint/],
    [typed('application/xml'), 'UNKNOWN_MAIN_TYPE', /not one this app recognises/],
    [bookBytes({ sheets: { A: empty }, parts: { 'xl/workbook.xml': '<book/>' } }), 'NO_WORKBOOK_ROOT', /main part/],
    [bookBytes({ sheets: {} }), 'NO_SHEETS', /no sheets in it/],
    [listing(5001, i => `rId${i}`), 'TOO_MANY_SHEETS', /more than 5,000 sheets/],
    [listing(20, () => 'rId1'), 'REPEATED_SHEETS', /the same sheet again and again/],
  ];
  // The `ok` assertion must come first: it narrows the result to a refusal, which is what carries
  // `code` and a certain `why`.
  for (const [bytes, code, why] of cases) {
    const refusal = openWorkbook(bytes);
    assert.ok(!refusal.ok, code);
    assert.equal(refusal.code, code);
    assert.match(refusal.why, why);
  }
  // A template is no refusal: it opens, but read-only, and `why` then holds the reason for that.
  const template = openWorkbook(typed('application/vnd.openxmlformats-officedocument.spreadsheetml.template.main+xml'));
  assert.ok(template.ok);
  assert.deepEqual([template.kind, template.readOnly], ['xltx', true]);
  assert.match(template.why ?? '', /^This is an Excel template\./);
});

test('sheets are listed with what their relationship says, whatever its prefix', () => {
  const rels = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
  // The relationship id is known by its namespace: `q` is bound at the root, `own` only on the
  // sheet that uses it, and neither is the customary `r`.
  const book = openWorkbook(
    bookBytes({
      sheets: { A: empty },
      parts: {
        'xl/workbook.xml': `<x:workbook xmlns:q="${rels}"><x:workbookPr date1904="TRUE"/><x:bookViews><x:workbookView activeTab="1"/></x:bookViews>
          <x:sheets><x:sheet name="A &amp; B" sheetId="4" state="hidden" q:id="a"/><x:sheet sheetId="0" state="veryHidden" q:id="b"/><x:sheet xmlns:own="${rels}" own:id="c"/><x:sheet name="gone" q:id="d"/></x:sheets></x:workbook>`,
        'xl/_rels/workbook.xml.rels': relsXml([
          ['a', 'worksheet', '/xl/worksheets/sheet1.xml'],
          ['b', 'worksheet', 'worksheets/missing.xml'],
          ['c', 'chartsheet', './x/../worksheets/sheet1.xml'],
        ]),
      },
    }),
  );
  assert.ok(book.ok);
  assert.equal(book.date1904, true);
  // `activeTab` counts from 0, so 1 names the veryHidden second sheet; the first visible one is at
  // index 2.
  assert.equal(book.activeTab, 2, 'the sheet named is hidden, so the first that shows is in front');
  // A missing name is made from the position, and a `sheetId` of 0 reads as null. A target that is
  // not in the package keeps its type but has no part, while an id without a relationship gives
  // "unknown".
  assert.deepEqual(
    book.sheets.map(({ name, sheetId, state, part, type }) => [name, sheetId, state, part, type]),
    [
      ['A & B', 4, 'hidden', 'xl/worksheets/sheet1.xml', 'worksheet'],
      ['Sheet 2', null, 'veryHidden', null, 'worksheet'],
      ['Sheet 3', null, 'visible', 'xl/worksheets/sheet1.xml', 'chartsheet'],
      ['gone', null, 'visible', null, 'unknown'],
    ],
  );
});

test('relationships, targets and content types', () => {
  assert.equal(relsFor('xl/workbook.xml'), 'xl/_rels/workbook.xml.rels');
  assert.equal(relsFor(''), '_rels/.rels');
  // The target starts from the folder of the part that names it, so ".." leads from xl/worksheets
  // to xl; empty and "." segments drop out.
  assert.equal(resolveTarget('xl/worksheets/sheet1.xml', '../media//./a.png'), 'xl/media/a.png');
  assert.equal(resolveTarget('a.xml', '//b.xml'), 'b.xml');
  assert.equal(resolveTarget('a.xml', ''), null);
  assert.equal(extensionOf('_rels/.rels'), '');
  const pkg = sourceOf({
    'a/_rels/b.xml.rels':
      '<r><Relationship Id="1" Type="t" Target="../c"/><Relationship Target="x"/><Relationship Id="__proto__" TargetMode="External" Target="../c"/><Relationship Id="1" Target="d"/></r>',
    '[Content_Types].xml':
      '<t><Default Extension="PNG" ContentType="p"/><Override PartName="/A/B.xml" ContentType="b"/><Override PartName="/a/b.XML" ContentType="late"/><Override PartName="/n.png"/></t>',
  });
  // The later of two equal ids wins whole, so the first one's type "t" is gone too. An entry
  // without an id is dropped, and an external target is left unresolved.
  assert.deepEqual(
    [...readRels(pkg, 'a/b.xml')],
    [
      ['1', { type: '', target: 'a/d', external: false }],
      ['__proto__', { type: '', target: '../c', external: true }],
    ],
  );
  const typeOf = contentTypesOf(pkg);
  // Letter case does not count, and here the first of two overrides wins. An override without a
  // type gives null for n.png rather than falling back to the PNG default.
  assert.deepEqual(['a/b.xml', 'x/y.png', 'n.png', 'z.xml'].map(typeOf), ['b', 'p', null, null]);
});

test('a part is decoded by its mark, and changed only where encoding it again gives its own bytes', () => {
  const text = '<a>Grüße 😀</a>';
  for (const encoding of ['utf-8', 'utf-8-mark', 'utf-16le', 'utf-16be'] as const) {
    const bytes = encodePart(text, encoding);
    assert.deepEqual(decodePart(bytes), { text, encoding, exact: true });
    // Offsets count UTF-16 units of the text, not bytes, with `end` exclusive: 3 to 8 is "Grüße"
    // in every encoding, though its byte length differs.
    const changed = splicedPart(text, [{ at: 3, end: 8, insert: 'Hallo' }], encoding);
    assert.equal(textOf(changed.bytes()), '<a>Hallo 😀</a>');
    assert.equal(decodePart(changed.bytes()).encoding, encoding);
  }
  assert.equal(textOf(null), '');
  // 0xff never occurs in UTF-8; the second has a UTF-16LE mark and then three bytes, which leaves
  // half a unit over. Neither could be encoded back to its own bytes.
  for (const broken of [
    [0x3c, 0xff, 0x3e],
    [0xff, 0xfe, 0x3c, 0x00, 0x3e],
  ]) {
    assert.equal(decodePart(Uint8Array.from(broken)).exact, false);
  }
  // Blanks before the ">" of closing tags are taken out of the text, while those in the start tag
  // and the content stay. The trailing space in the encoding's name records this, so `exact` can
  // still be true.
  assert.deepEqual(decodePart(encodePart('<a><b x="1" >1 ></b ></a\n>')), {
    text: '<a><b x="1" >1 ></b></a>',
    encoding: 'utf-8 ',
    exact: true,
  });
  // Both edits claim the character at 5, so no order of applying them would be right.
  assert.throws(
    () =>
      splicedPart(text, [
        { at: 4, end: 6, insert: '' },
        { at: 5, end: 7, insert: '' },
      ]).text(),
    /^Error: parts:/,
  );
});

test('a part is found whatever letter case its relationship names it in', () => {
  // The part is stored as SharedStrings.xml while the relationship says sharedStrings.xml.
  const book = openWorkbook(
    bookBytes({
      sheets: { A: '<worksheet><sheetData><row r="1"><c r="A1" t="s"><v>0</v></c></row></sheetData></worksheet>' },
      parts: { 'xl/SharedStrings.xml': '<sst><si><t>words</t></si></sst>' },
      relates: [['sharedStrings', 'sharedStrings.xml']],
    }),
  );
  assert.ok(book.ok);
  // The cell holds only index 0 into the shared strings, so "words" shows that the table was
  // found.
  assert.equal(readWorkbook(book).rows(0, 1, 1)[0]?.cells[0]?.shown?.text, 'words');
});
