/*
 * Builds one small workbook in memory and checks what a reader shows for its cells, first as
 * opened and then with changed parts laid over it. The tests under `describe` share one reader and
 * the variable `changes`, which the package view looks up at each call. Assigning a new map is
 * therefore the edit, and the next call to the reader must notice it. What a test leaves in
 * `changes` stays in force until something replaces it.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import { bookBytes, bookParts } from '../../../test/package.ts';
import { splicedPart, textOf } from './parts.ts';
import { readWorkbook } from './reader.ts';
import { scanSheet } from './sheet.ts';
import type { OpenedBook, PackageView, PartsMap, Reader, Splice } from './types.ts';
import { openWorkbook } from './workbook.ts';

/**
 * A cell's `s` is a place in this list, counted from 0. A5 takes the second entry, a percentage
 * with two decimals, so 0.5 shows as 50.00%; B5 takes the third, a date.
 */
const styles = '<styleSheet><cellXfs><xf/><xf numFmtId="10"/><xf numFmtId="14"/></cellXfs></styleSheet>';
const strings = '<sst><si><t>first</t></si></sst>';
/**
 * E5 has `vm="1"`, the first value record. Its `t="1"` names the first metadata type, its `v="0"`
 * the first future record, and that one's `i="0"` the first value in rv.xml.
 */
const metadata = `<metadata><metadataTypes><metadataType name="XLRICHVALUE"/></metadataTypes><futureMetadata name="XLRICHVALUE"><bk><x:rvb i="0"/></bk></futureMetadata><valueMetadata><bk><rc t="1" v="0"/></bk></valueMetadata></metadata>`;
const rich = 'http://schemas.microsoft.com/office/2017/06/relationships/';

/**
 * E5 stores #VALUE! while its rich value has error type 8, #SPILL!, so the text shown tells which
 * of the two was read. Rows 1, 5 and 9 leave gaps for the range lookups.
 */
const book = {
  sheets: {
    Data: `<worksheet><dimension ref="A1:B9"/><sheetData>
      <row r="1"><c r="A1" t="s"><v>0</v></c><c r="B1" t="s"><v>7</v></c><c r="C1" t="s"><v/></c><c r="D1" t="str"><f>X()</f><v>a_x000A_b</v></c><c r="E1" t="inlineStr"><is><t>in</t></is></c></row>
      <row r="5"><c r="A5" s="1"><v>0.5</v></c><c r="B5" s="2"><v>1</v></c><c r="C5"><v>abc</v></c><c r="D5" t="b"><v>1</v></c><c r="E5" t="e" vm="1"><v>#VALUE!</v></c><c r="F5" t="e"><v>#N/A</v></c><c r="G5"/></row>
      <row r="9"><c r="A9"><v>9</v></c></row></sheetData></worksheet>`,
  },
  parts: {
    'xl/styles.xml': styles,
    'xl/strings.xml': strings,
    'xl/metadata.xml': metadata,
    'xl/rv.xml': '<rvData><rv s="0"><v>1</v><v>8</v><v>0</v><v>1</v></rv></rvData>',
    'xl/rvs.xml':
      '<rvStructures><s t="_error"><k n="colOffset" t="i"/><k n="errorType" t="i"/><k n="rwOffset" t="i"/><k n="subType" t="i"/></s></rvStructures>',
  },
  relates: [
    ['styles', 'styles.xml'],
    ['sharedStrings', 'strings.xml'],
    ['sheetMetadata', 'metadata.xml'],
    [`${rich}rdRichValue`, 'rv.xml'],
    [`${rich}rdRichValueStructure`, 'rvs.xml'],
  ] as const,
};

const opened = openWorkbook(bookBytes(book)) as OpenedBook;

/**
 * A cell that shows nothing stays in the list as null, so places in the result match the cells of
 * the row.
 */
const shownIn = (reader: Reader, first: number, last: number): (string | null)[] =>
  reader
    .rows(0, first, last)
    .flatMap(({ cells }) =>
      cells.map(({ cell, shown }) => (shown === null ? null : `${cell.ref} ${shown.kind} ${shown.text}`)),
    );

test('a cell shows its stored value in its format', () => {
  const reader = readWorkbook(opened);
  // B1 asks for string 7 of a list that holds one, and C1 has no index at all; both show nothing.
  // D1 shows the answer kept beside its formula, with `_x000A_` turned into a line feed.
  assert.deepEqual(shownIn(reader, 1, 4), ['A1 text first', null, null, 'D1 text a\nb', 'E1 text in']);
  // Row 4 does not exist, so reading starts at row 5, and it stops before row 9. C5 has no type
  // and is no number, so it falls back to text.
  assert.deepEqual(shownIn(reader, 4, 8), [
    'A5 number 50.00%',
    'B5 number 1/1/1900',
    'C5 text abc',
    'D5 bool TRUE',
    'E5 error #SPILL!',
    'F5 error #N/A',
    null,
  ]);
  assert.equal(reader.rows(0, 1, 1)[0]?.cells[0]?.shown?.index, 0);
  assert.deepEqual(reader.rows(0, 10, 20), []);
  assert.deepEqual([reader.sheet(3), reader.rows(3, 1, 9)], [null, []]);
  // At 7 per character only one character fits into 10. The numbers, the boolean and the errors
  // turn to hashes; the text in C5 does not, and the empty G5 has nothing shown to ask.
  const narrow = { avail: 10, digit: 7, measure: (text: string) => text.length * 7 };
  assert.deepEqual(
    reader.rows(0, 5, 5, () => narrow)[0]?.cells.map(({ shown }) => shown?.hashes),
    [true, true, false, true, true, true, undefined],
  );
});

describe('after a typed value', () => {
  const part = 'xl/worksheets/sheet1.xml';
  const text = textOf(bookParts(book).get(part) as Uint8Array);
  // Replaced and not altered in place: a kept reading first compares the map by identity, so a
  // change inside the same map would go unnoticed.
  let changes: PartsMap = new Map();
  // `has`, `read` and `names` answer as the file was opened; an edit is seen through `changed` and
  // `changes` alone.
  const pkg: PackageView = {
    has: name => opened.pkg.has(name),
    read: name => opened.pkg.read(name),
    names: () => opened.pkg.names(),
    changed: name => changes.get(name) ?? null,
    changes: () => changes,
  };
  const reader = readWorkbook({ ...opened, pkg });
  // Drops every earlier change. The splice's offsets count in `whole`, the text before the change.
  const change = (splice: Splice, name = part, whole = text): void => {
    changes = new Map([[name, splicedPart(whole, [splice])]]);
  };

  test('only the touched row is read again', () => {
    const before = reader.sheet(0);
    assert.equal(reader.sheet(0), before);
    const at = text.indexOf('<v>0.5</v>');
    change({ at, end: at + 10, insert: '<v>0.25</v>' });
    // The new value is one character longer, so row 9 has moved in the changed part and must still
    // be read correctly.
    assert.deepEqual(
      shownIn(reader, 5, 9)
        .slice(0, 1)
        .concat(shownIn(reader, 9, 9)),
      ['A5 number 25.00%', 'A9 number 9'],
    );
    const after = reader.sheet(0);
    // Row 9 is the very same object as before, while the list that holds it is a new one.
    assert.equal(after?.rows[2], before?.rows[2]);
    assert.notEqual(after?.rows, before?.rows);
    assert.deepEqual([after?.rowIndex.get(5), after?.rowIndex.get(6), after?.rowIndex.has(9)], [1, undefined, true]);
    // A new map defeats the quick identity check, but the sheet's part still has the same change
    // record, so the reading holds and the same object comes back.
    changes = new Map(changes).set('xl/other.xml', null);
    assert.equal(reader.sheet(0), after, 'another part is nothing to it');
  });

  test('an inline text is read from its row, and taking the change back shows the file again', () => {
    const at = text.indexOf('<c r="A9">');
    const cell = '<c r="A9" t="inlineStr"><is><t>typed</t></is></c>';
    change({ at, end: text.indexOf('</row>', at), insert: cell });
    // `display` takes an inline text from the cell's `own` where it has one, else from the sheet's
    // text, and the opened text has no "typed" in it.
    assert.deepEqual(shownIn(reader, 9, 9), ['A9 text typed']);
    changes = new Map();
    assert.deepEqual(shownIn(reader, 9, 9), ['A9 number 9']);
  });

  test('what changes around the cells is read apart from them', () => {
    const close = text.indexOf('</worksheet>');
    const first = text.indexOf('>') + 1;
    const cell = text.indexOf('<v>9</v>');
    const shown = (head: string, tail: string, value: string) => {
      // In order of their offsets. Those that neither remove nor insert anything are filtered out.
      const splices = [
        { at: first, end: first, insert: head },
        { at: cell, end: cell + 8, insert: `<v>${value}</v>` },
        { at: close, end: close, insert: tail },
      ].filter(({ at, end, insert }) => at < end || insert !== '');
      changes = new Map([[part, splicedPart(text, splices)]]);
      const sheet = reader.sheet(0);
      // A scan of the whole changed text is the measure for what the reader pieced together.
      const whole = scanSheet(changes.get(part)?.text() ?? '');
      for (const fact of ['dimension', 'outline', 'merges', 'hyperlinks', 'drawing'] as const) {
        assert.deepEqual(sheet?.[fact], whole[fact]);
      }
      assert.deepEqual(shownIn(reader, 9, 9), [`A9 number ${value}`]);
      // The sheet still stands on the opened text, although its part has changed.
      assert.equal(sheet?.text, text);
      return sheet.around;
    };
    const plain = shown('', '', '9');
    const links = '<hyperlinks><hyperlink ref="A1" location="A1"/></hyperlinks>';
    // The value went from 9 to 10 as well, yet `around` differs by the links alone: it holds no
    // cell values.
    assert.equal(shown('', links, '10'), plain.replace('</worksheet>', `${links}</worksheet>`));
    assert.match(
      shown('<sheetPr><outlinePr summaryBelow="0"/></sheetPr>', '<drawing r:id="d"/>', '11'),
      /sheetPr.*<drawing/s,
    );
    assert.match(shown('', '<mergeCells><mergeCell ref="A1:B2"/></mergeCells>', '12'), /mergeCell/);
    // Nothing of the earlier heads and tails may linger.
    assert.equal(shown('', '', '13'), plain);
  });

  test('a change of the cell table itself has the whole part read', () => {
    const at = text.indexOf('<sheetData>');
    const end = text.indexOf('</sheetData>') + 12;
    change({ at, end, insert: '<sheetData><row r="9"><c r="A9"><v>7</v></c></row></sheetData>' });
    assert.deepEqual(shownIn(reader, 9, 9), ['A9 number 7']);
    // Unlike after a change to single cells, the sheet's text is now the changed part's.
    assert.equal(reader.sheet(0)?.text, changes.get(part)?.text());
    // The next test needs row 5, which this change removed.
    changes = new Map();
  });

  test('an error kept as a rich value is read through the parts that keep it', () => {
    assert.equal(shownIn(reader, 5, 5)[4], 'E5 error #SPILL!');
    const values = book.parts['xl/rv.xml'];
    const at = values.indexOf('<v>8</v>');
    change({ at, end: at + 8, insert: '<v>2</v>' }, 'xl/rv.xml', values);
    // Type 2 does not fit a structure with spill offsets, so `errorIn` gives null and the cell's
    // own stored #VALUE! is shown.
    assert.equal(shownIn(reader, 5, 5)[4], 'E5 error #VALUE!');
  });
});
