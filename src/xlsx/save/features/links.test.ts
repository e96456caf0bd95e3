/** Links read back: what the changes write passes, and each thing wrong in a link or its relationship is found. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertNamed } from '../../../../test/faults.ts';
import { bookBytes, relsXml } from '../../../../test/package.ts';
import { openRail } from '../../rail/index.ts';
import { textPart } from '../../read/parts.ts';
import { openWorkbook } from '../../read/workbook.ts';
import { buildFile } from '../build.ts';
import { verify } from '../verify.ts';

const RELS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const SHEET = 'xl/worksheets/sheet1.xml';
const SHEET_RELS = 'xl/worksheets/_rels/sheet1.xml.rels';
/**
 * Marks as external each target that ends in ".example/", as a link to an address must be. The
 * printer settings' target does not end so and stays a part of the package.
 */
const outside = (text: string): string => text.replaceAll('.example/"', '.example/" TargetMode="External"');

/**
 * A1 and B1 have links, through rId1 and rId3. Between them rId2 belongs to the printer settings,
 * so the relationships hold one that no change to links may touch.
 */
const original = bookBytes({
  sheets: {
    One: `<worksheet xmlns:r="${RELS}"><sheetData/><hyperlinks><hyperlink ref="A1" r:id="rId1"/><hyperlink ref="B1" r:id="rId3"/></hyperlinks></worksheet>`,
  },
  parts: {
    [SHEET_RELS]: outside(
      relsXml([
        ['rId1', 'hyperlink', 'https://a.example/'],
        ['rId2', 'printerSettings', '../printerSettings/p.bin'],
        ['rId3', 'hyperlink', 'https://b.example/'],
      ]),
    ),
    'xl/printerSettings/p.bin': 'x',
  },
});

// The link on A1 is taken away, C1 gets a new one and B1 is left alone, so the sheet has a
// removed, a made and an untouched link at once. The written parts are then spoiled in one place
// at a time.
test('links: each fault in a written sheet and its relationships is named', () => {
  const book = openWorkbook(original);
  assert.ok(book.ok);
  const rail = openRail(book, { today: { y: 2026, m: 3, d: 14 } });
  const at = (col: number) => ({ top: 1, bottom: 1, left: col, right: col });
  const leader = rail.linksChange(0, at(1), 'Links changed');
  const link = { location: null, tooltip: null, display: null };
  rail.setLink(0, at(1), null, leader.id);
  rail.setLink(0, at(3), { ...link, target: 'https://c.example/' }, leader.id);
  const parts = rail.parts();
  // Puts the given text in place of one written part and builds the file from that. The same
  // spoiled parts are handed to verify as the changes, so a fault has to show against what the
  // rail holds and what the original had, not as a difference between the file and its parts.
  const problemsWith = (part: string, text: string): readonly string[] => {
    const changed = new Map(parts).set(part, textPart(text));
    return verify(original, buildFile(original, changed, book.pkg), rail, changed).problems;
  };
  const textOf = (part: string): string => parts.get(part)?.text() ?? '';
  // The parts as written must pass first; otherwise a problem found below might not come from the
  // fault put in.
  assert.deepEqual(problemsWith(SHEET, textOf(SHEET)), []);
  // Each row gives a part, the text to find, its replacement and words of the problem expected.
  // Changing c.example to d.example leaves every id in order, so only the resolved address can
  // tell; rId9 is a link's relationship that no link uses.
  assertNamed(
    [
      [SHEET, 'ref="C1"', 'ref="C2"', 'One: its links are not the ones set here'],
      [SHEET, 'ref="B1"', 'tooltip="t" ref="B1"', 'One: a link the changes did not touch changed'],
      [SHEET, '<sheetData/>', '<sheetData/><printOptions/>', 'One: something besides its cells'],
      [SHEET_RELS, 'c.example', 'd.example', 'One: its links are not the ones set here'],
      [SHEET_RELS, 'p.bin', 'q.bin', "One: a relationship other than a link's changed"],
      [
        SHEET_RELS,
        '</Relationships>',
        `<Relationship Id="rId9" Type="${RELS}/hyperlink" Target="x" TargetMode="External"/></Relationships>`,
        "One: its links' relationships are not exactly those its links use",
      ],
    ],
    textOf,
    problemsWith,
  );
});

test('a relationship that several links share goes with the last of them, and one that none uses stays', () => {
  // Rows 1 and 2 share rId1, row 3 has rId2, and rId3 is used by none.
  const links = [1, 2, 3].map(row => `<hyperlink ref="A${row}" r:id="rId${row === 3 ? 2 : 1}"/>`).join('');
  const related = outside(
    relsXml([
      ['rId1', 'hyperlink', 'https://a.example/'],
      ['rId2', 'hyperlink', 'https://b.example/'],
      ['rId3', 'hyperlink', 'https://c.example/'],
    ]),
  );
  const bytes = bookBytes({
    sheets: { One: `<worksheet xmlns:r="${RELS}"><sheetData/><hyperlinks>${links}</hyperlinks></worksheet>` },
    parts: { [SHEET_RELS]: related },
  });
  const book = openWorkbook(bytes);
  assert.ok(book.ok);
  const rail = openRail(book, { today: { y: 2026, m: 3, d: 14 } });
  const at = (row: number) => ({ top: row, bottom: row, left: 1, right: 1 });
  const leader = rail.linksChange(0, at(1), 'Links changed');
  // The removals add up on one rail. Without A1, rId1 stays because A2 still uses it; without A2
  // it goes; without A3, rId2 goes as well. rId3 had no link to begin with and is left through all
  // three rounds.
  for (const [row, left] of [
    [1, ['rId1', 'rId2', 'rId3']],
    [2, ['rId2', 'rId3']],
    [3, ['rId3']],
  ] as const) {
    rail.setLink(0, at(row), null, leader.id);
    const parts = rail.parts();
    assert.deepEqual(verify(bytes, buildFile(bytes, parts, book.pkg), rail, parts).problems, []);
    // When the relationships are not among the written parts, the file keeps its own, so the
    // original text stands in for them.
    assert.deepEqual((parts.get(SHEET_RELS)?.text() ?? related).match(/rId\d/g), left);
  }
});
