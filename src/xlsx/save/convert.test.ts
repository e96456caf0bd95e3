/*
 * Builds small packages in memory, converts them and reopens the result, to hold that macros are
 * dropped or a template retyped with nothing else harmed. Refusals are matched by the start of
 * their message. A last test does the same with real workbooks from the corpus, where the outcome
 * of each file is not known beforehand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type BookParts, bookBytes } from '../../../test/package.ts';
import { corpusTest } from '../../../test/shared.ts';
import { OpcPackage } from '../../hearthkit/package.ts';
import { textOf } from '../read/parts.ts';
import { openWorkbook, readRels } from '../read/workbook.ts';
import { asWorkbookFromTemplate, asWorkbookWithoutMacros } from './convert.ts';

const MACROS = 'application/vnd.ms-excel.sheet.macroEnabled.main+xml';
const PROJECT = 'application/vnd.ms-office.vbaProject';
const types = (declared: string): string =>
  `<Types><Default Extension="xml" ContentType="application/xml"/>${declared}<Override PartName="/xl/workbook.xml" ContentType="${MACROS}"/></Types>`;

/**
 * The parts given in a case are spread last, so a case can replace the content types built from
 * its declarations; its relationships are added after the project's own.
 */
const macroBook = (declared: string, more: Partial<BookParts> = {}): Uint8Array =>
  bookBytes({
    sheets: { One: '<worksheet><sheetData/></worksheet>' },
    relates: [
      ['http://schemas.microsoft.com/office/2006/relationships/vbaProject', 'vbaProject.bin'],
      ...(more.relates ?? []),
    ],
    parts: { 'xl/vbaProject.bin': 'code', '[Content_Types].xml': types(declared), ...more.parts },
  });

/**
 * A Default speaks for each .bin part without an Override, so a printer settings part beside the
 * project counts as a project too. That is why the same settings are refused with this declaration
 * and pass with an Override.
 */
const BY_EXTENSION = `<Default Extension="bin" ContentType="${PROJECT}"/>`;

test('a workbook goes without its macros, however its parts are declared, unless something else hangs on them', () => {
  const settings = { 'xl/printerSettings/one.bin': 'x' };
  // Null means the conversion must succeed. The last two rows both lack a project: the plain one
  // is refused, while the one declared macro-enabled passes because its type alone has to change.
  const cases: readonly (readonly [Uint8Array, RegExp | null])[] = [
    [macroBook(BY_EXTENSION), null],
    [macroBook(`<Override PartName="/xl/vbaProject.bin" ContentType="${PROJECT}"/>`, { parts: settings }), null],
    [macroBook(`<Override ContentType="${PROJECT}" PartName="/xl/vbaProject.bin"/>`), null],
    [macroBook(BY_EXTENSION, { parts: { '[Content_Types].xml': types(BY_EXTENSION).replaceAll('"', "'") } }), null],
    [macroBook(BY_EXTENSION, { parts: settings }), /^Another part of this workbook shares/],
    [macroBook(BY_EXTENSION, { relates: [['xlMacrosheet', 'macrosheets/m.xml']] }), /^This workbook has macro sheets/],
    [bookBytes({ sheets: { One: '<worksheet/>' } }), /^This workbook has no macro project/],
    [bookBytes({ sheets: { One: '<worksheet/>' }, type: MACROS }), null],
  ];
  for (const [at, [bytes, why]] of cases.entries()) {
    const answer = asWorkbookWithoutMacros(bytes);
    // A conversion that wrongly succeeds gives the empty text, which none of the patterns matches,
    // so it fails here too.
    if (why !== null) assert.match(answer.ok ? '' : answer.why, why, `case ${at}`);
    else {
      assert.ok(answer.ok, `case ${at}`);
      assert.partialDeepStrictEqual(openWorkbook(answer.bytes), { ok: true, kind: 'xlsx' }, `case ${at}`);
      const declared = textOf(OpcPackage.open(answer.bytes).read('[Content_Types].xml'));
      assert.doesNotMatch(declared, /vba|macro/i, `case ${at}`);
    }
  }
});

test('a template becomes a workbook, and nothing else of it changes', () => {
  const template = 'application/vnd.ms-excel.template.macroEnabled.main+xml';
  const bytes = bookBytes({ sheets: { One: '<worksheet/>' }, type: template });
  // Single quotes throughout check that the type is found and replaced however the attribute is
  // quoted.
  const quoted = { '[Content_Types].xml': types('').replace(MACROS, template).replaceAll('"', "'") };
  const other = asWorkbookFromTemplate(bookBytes({ sheets: { One: '<worksheet/>' }, parts: quoted }));
  assert.partialDeepStrictEqual(other && openWorkbook(other), { kind: 'xlsm' });
  const made = asWorkbookFromTemplate(bytes);
  assert.ok(made);
  assert.partialDeepStrictEqual(openWorkbook(made), { kind: 'xlsm', readOnly: false });
  const [before, after] = [OpcPackage.open(bytes), OpcPackage.open(made)];
  assert.deepEqual(after.names(), before.names());
  const changed = before.names().filter(name => textOf(before.read(name)) !== textOf(after.read(name)));
  assert.deepEqual(changed, ['[Content_Types].xml']);
  // Once converted, the package declares no template type, so a second pass finds nothing to
  // change and gives null.
  assert.equal(asWorkbookFromTemplate(made), null);
});

corpusTest('real workbooks without their macros open as plain ones', files => {
  let saved = 0;
  for (const { name, read } of files.filter(file => file.name.endsWith('.xlsm')).slice(0, 12)) {
    const answer = asWorkbookWithoutMacros(read());
    // Refused files are passed over, so the count at the end keeps the test from succeeding when
    // every file was refused.
    if (!answer.ok) continue;
    saved++;
    const book = openWorkbook(answer.bytes);
    assert.ok(book.ok && book.kind === 'xlsx', name);
    // Removing the project must take its relationship along; one left behind would point at a part
    // that is gone.
    for (const { target, external } of readRels(book.pkg, book.workbookPart).values()) {
      assert.ok(external || book.pkg.has(target), `${name}: ${target} is gone`);
    }
    assert.doesNotMatch(textOf(book.pkg.read('[Content_Types].xml')), /vba/i, name);
  }
  assert.ok(saved > 0);
});
