/*
 * Opens the workbooks that spreadTest hands over and reads all they show, then holds the results
 * against the raw text and bytes. readWhole goes sheet by sheet: cells first, then layout, notes,
 * comments and drawn things. The count it answers is summed by the first test, which compares the
 * package's bytes only after all that reading. The second test uses no reader and takes the markup
 * parts one by one.
 */
import assert from 'node:assert/strict';
import { spreadTest } from '../../../test/shared.ts';
import { sheetThings } from '../../../test/sheetthings.ts';
import { OpcPackage } from '../../hearthkit/package.ts';
import { chartPart, notesOf, pictureBytes, threadsOf } from './drawings.ts';
import { sheetLayout } from './geometry.ts';
import { looks, readTheme } from './looks.ts';
import { decodePart, encodePart, partText } from './parts.ts';
import { readWorkbook } from './reader.ts';
import type { OpenedBook } from './types.ts';
import { openWorkbook } from './workbook.ts';

/** Reads everything a workbook shows; answers how many cells that was. */
function readWhole(name: string, book: OpenedBook): number {
  const reader = readWorkbook(book);
  const theme = readTheme(partText(book.pkg, reader.themePart));
  // There is a look for each format, so the bound on a cell's style index below holds for the
  // looks as well.
  assert.equal(looks(reader.styles, theme).length, reader.styles.xfs.length);
  let count = 0;
  for (const { index, part, type } of book.sheets) {
    const sheet = reader.sheet(index);
    assert.equal(sheet !== null, type === 'worksheet', `${name} ${part}`);
    if (sheet === null || part === null) continue;
    // The count of tags below looks for names without a prefix and would miss the cells of a
    // prefixed sheet.
    assert.equal(sheet.prefix, '');

    const cells = reader.rows(index, 1, Number.POSITIVE_INFINITY).flatMap(row => row.cells);
    // The plainest possible second opinion: every cell's tag in the text.
    assert.equal(cells.length, sheet.text.match(/<c[ >/]/g)?.length ?? 0, `${name} ${part}`);
    for (const { cell, shown } of cells) {
      assert.ok(cell.s < reader.styles.xfs.length, `${name} ${part} ${cell.ref}`);
      if (cell.t === 's') assert.notEqual(shown, null, `${name} ${part} ${cell.ref}`);
    }
    count += cells.length;

    const layout = sheetLayout(sheet);
    assert.ok(layout.defaultRowPx > 0 && layout.maxRow <= 1_048_576 && layout.maxCol <= 16_384, `${name} ${part}`);
    // The answers are dropped here: it is enough that neither of these two readers throws.
    notesOf(book.pkg, part);
    threadsOf(book.pkg, part);
    for (const object of sheetThings(book.pkg, part, sheet.drawing, theme)) {
      if (object.chart) assert.notEqual(chartPart(book.pkg, part, sheet.drawing, object.chart), null, name);
      if (object.picture) {
        const answer = pictureBytes(book.pkg, part, sheet.drawing, object.picture);
        // A picture may be refused, but then with a reason that ends as a sentence does.
        assert.ok(answer.ok || answer.why.endsWith('.'), name);
      }
    }
  }
  return count;
}

spreadTest('real workbooks open, every cell is read, and the package is still the opened bytes', files => {
  let cells = 0;
  for (const file of files) {
    const bytes = file.read();
    const book = openWorkbook(bytes);
    assert.ok(book.ok, `${file.name}: ${book.ok ? '' : book.why}`);
    cells += readWhole(file.name, book);
    assert.ok(Buffer.compare((book.pkg as OpcPackage).toBuffer(), bytes) === 0, file.name);
  }
  // Without this, a run with no files or only empty sheets would pass.
  assert.ok(cells > 0);
});

spreadTest('every part of markup decodes and encodes back to its own bytes', files => {
  for (const file of files) {
    const pkg = OpcPackage.open(file.read());
    for (const name of pkg.names().filter(entry => /\.(?:xml|rels|vml)$/.test(entry))) {
      const bytes = pkg.read(name);
      const { text, encoding, exact } = decodePart(bytes);
      // The flag alone is decodePart's own word; encoding again proves it, byte for byte.
      assert.ok(exact && Buffer.compare(encodePart(text, encoding), bytes) === 0, `${file.name} ${name}`);
    }
  }
});
