/** Links put on, carried along and taken away, as a person does it; saved, and taken back. */

import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { type MadeSheet, sheetXml } from '../../../../test/book.ts';
import { relsXml } from '../../../../test/package.ts';
import { blockNamed, cellNamed } from '../../../../test/places.ts';
import { bytesOf, folderFor, madeSession, remade, sessionOver, shown } from '../../../../test/session.ts';
import { newWorkbook } from '../../../xlsx/files/blank.ts';
import { partText } from '../../../xlsx/read/parts.ts';
import { linksOfSheet } from '../../../xlsx/tools/links.ts';
import type { Session } from '../index.ts';

/**
 * Bound to the prefix r, without which r:id on a hyperlink could not be read, and used again as
 * the front of the relationship Type in the test with thousands of links.
 */
const RELS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
/**
 * With no links the hyperlinks element is left out altogether, since the format wants at least one
 * hyperlink inside it. The replace needs a bare worksheet tag from sheetXml, and sheetFormatPr
 * goes right after it because it must stand before the rows.
 */
const sheet = (cells: MadeSheet, links = ''): string =>
  sheetXml(cells, links === '' ? '' : `<hyperlinks>${links}</hyperlinks>`).replace(
    '<worksheet>',
    `<worksheet xmlns:r="${RELS}"><sheetFormatPr defaultRowHeight="15"/>`,
  );

/**
 * The tests count on these places: sheet 0 has an outward link on A1, found through rId1, and an
 * inward one over the two cells A2:B2. C1 is a formula with its result 2, D1 a truth value. Totals
 * names Two!A1. A new cell here may change the expected texts below.
 */
const BOOK = bytesOf(
  {
    One: sheet(
      { A1: 'Site', A2: 'Place', B2: 3, C1: ['1+1', 2], D1: true, E1: 'Joined' },
      '<hyperlink ref="A1" r:id="rId1" tooltip="t"/><hyperlink ref="A2:B2" location="Two!A1" display="Place"/>',
    ),
    Two: sheet({ A1: 1 }),
    Strict: '<worksheet xmlns="http://purl.oclc.org/ooxml/spreadsheetml/main"><sheetData/></worksheet>',
  },
  {
    names: '<definedNames><definedName name="Totals">Two!$A$1</definedName></definedNames>',
    parts: {
      'xl/styles.xml':
        '<styleSheet><fonts count="1"><font><sz val="11"/><name val="Calibri"/></font></fonts><fills count="1"><fill><patternFill patternType="none"/></fill></fills><borders count="1"><border/></borders><cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs><cellXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/></cellXfs><cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles></styleSheet>',
      'xl/worksheets/_rels/sheet1.xml.rels': relsXml([['rId1', 'hyperlink', 'https://a.b/']]).replace(
        '/></R',
        ' TargetMode="External"/></R',
      ),
    },
  },
);

const opened = (test: TestContext): Session => sessionOver(join(folderFor(test), 'Links.xlsx'), BOOK);

/** A sheet's links as a save has them; the screen has as many. */
const links = ({ prep }: Session, index = 0): readonly string[] => {
  const { part } = prep.book.sheets[index]!;
  const written = linksOfSheet(prep.book.pkg, part!, partText(prep.book.pkg, part));
  // What the screen reads must agree with the saved part in order as well as in content. A missing
  // location or tip counts the same as an empty one; target and display are not compared here.
  assert.deepEqual(
    prep.reader.sheet(index)!.hyperlinks.map(({ ref, location, tooltip }) => [ref, location ?? '', tooltip ?? '']),
    written.map(({ ref, location, tooltip }) => [ref, location ?? '', tooltip ?? '']),
  );
  return written.map(
    ({ ref, target, location, tooltip, display }) => `${ref} ${[target, location, tooltip, display].join('|')}`,
  );
};

/**
 * Goes by the sentence, not by ok, so one string comparison checks both success and the reason for
 * a refusal.
 */
const said = (answer: { readonly ok: boolean; readonly why?: string }): string => answer.why ?? 'done';
/**
 * The given fields are spread last and win over the empty ones, so a test names only what matters
 * to it.
 */
const wanted = (more: object) => ({ address: '', place: '', words: '', tip: '', ...more });
const SITE = 'A1 https://a.b/||t|';
const PLACE = 'A2:B2 |Two!A1||Place';

/** Saved as a person saves it, checked on the way; then every change taken back, the newest first. */
function keptAndBack(session: Session): void {
  const saved = session.save({ sheet: 0 });
  assert.equal(saved.saved, true);
  // The list has its newest change first, so index 0 is taken back until none is left. An undo
  // that is refused fails the assert, which also keeps the loop from running on for ever.
  while (session.changes()[0]) assert.equal(said(session.undo(session.changes()[0]!.id)), 'done');
  // Once everything is taken back, no changed part may be left over. A session without a rail
  // gives undefined here, which fails too.
  assert.equal(session.rail?.parts().size, 0);
}

test('a link is put on, changed in its place, and taken away with its look', t => {
  const session = opened(t);
  // Asked at B2, the answer is the whole link on A2:B2: a link is found from a cell inside its
  // range, not just from the first. The words come back empty although B2 holds 3.
  assert.deepEqual(session.linkAt(0, cellNamed('B2')).ok && session.linkAt(0, cellNamed('B2')), {
    ok: true,
    link: { ref: 'A2:B2', address: '', place: 'Two!A1', tip: '' },
    words: '',
    editable: true,
    why: null,
  });
  assert.equal(
    said(session.link(0, blockNamed('B5'), wanted({ address: 'https://x.y/#p', words: 'Go', tip: 'a\u0001b' }))),
    'done',
  );
  // The leading equals sign is dropped and the name is found whatever its case, yet it is kept as
  // typed: 'totals', not 'Totals'. The old tip t goes, because the new link gives none.
  assert.equal(said(session.link(0, blockNamed('A1'), wanted({ place: '=totals', words: 'Site' }))), 'done');
  assert.deepEqual(links(session), ['A1 |totals||Site', PLACE, 'B5 https://x.y/|p|a\u0001b|']);
  assert.equal(shown(session, 'B5'), 'Go');
  // needOf takes the sheet from 0 but the row and column from 1, so 5, 2 is B5.
  assert.equal(session.rail?.needOf(0, 5, 2).cellStyle, 'Hyperlink');
  assert.deepEqual(
    session.changes().map(({ what }) => what),
    ['Link to totals', 'Link to https://x.y/#p'],
  );
  assert.equal(said(session.unlink(0, blockNamed('B5'))), 'done');
  assert.equal(said(session.unlink(0, blockNamed('A1'))), 'done');
  assert.equal(said(session.link(0, blockNamed('A1'), wanted({ place: 'Two!B2' }))), 'done');
  // Taken away and put on again, it stands after the others.
  assert.deepEqual(links(session), [PLACE, 'A1 |Two!B2||Two!B2']);
  assert.equal(shown(session, 'B5'), 'Go');
  // With the taking away taken back, it was changed in its place.
  session.undo(session.changes()[1]!.id);
  // Index 1 was the taking away from A1, older than the link to Two!B2 at index 0. An older change
  // can be taken back while a newer one on the same cell stands.
  assert.deepEqual(links(session), ['A1 |Two!B2||Two!B2', PLACE]);
  keptAndBack(session);
});

test('all links of the chosen cells are taken away as one change, and no look but theirs', t => {
  const session = opened(t);
  // Rows 5 to 204 make 200 links; with the two of the file there are 202.
  for (let row = 5; row < 205; row++) {
    assert.equal(said(session.link(0, blockNamed(`B${row}`), wanted({ place: 'Totals', words: 'Go' }))), 'done');
  }
  session.format(0, blockNamed('A5:A204'), 'bold', true);
  const look = session.rail?.needOf(0, 9, 1);
  const before = session.changes().length;
  // The choice meets A2:B2 in B2 alone, yet that link goes whole. It and the 200 make 201, and the
  // change names A2:B204, the span of the links, rather than the chosen B2:B300.
  assert.equal(said(session.unlink(0, blockNamed('B2:B300'))), 'done');
  assert.deepEqual([links(session), session.changes().length], [[SITE], before + 1]);
  assert.equal(session.changes()[0]?.what, '201 links taken away from A2:B204');
  // A9, bold and without a link, keeps its look, while B9 loses the link's style.
  assert.deepEqual([session.rail?.needOf(0, 9, 1), session.rail?.needOf(0, 9, 2).cellStyle], [look, null]);
  session.undo(session.changes()[0]!.id);
  assert.equal(links(session).length, 202);
});

test('a link goes on cells that hold formulas, which stay', t => {
  const session = opened(t);
  assert.equal(said(session.type(0, cellNamed('C2'), '=B2*2')), 'done');
  // No words are given, so the formulas in C1 and C2 have nothing to be overwritten with. With
  // words, a link on C1 is refused, as the test of refusals shows.
  assert.equal(said(session.link(0, blockNamed('C1:C3'), wanted({ address: 'https://x.y/' }))), 'done');
  assert.deepEqual(links(session), [SITE, PLACE, 'C1:C3 https://x.y/|||https://x.y/']);
  assert.deepEqual(
    ['C1', 'C2'].map(ref => [session.editText(0, cellNamed(ref)), shown(session, ref)]),
    [
      ['=1+1', '2'],
      ['=B2*2', '6'],
    ],
  );
  assert.equal(said(session.type(0, cellNamed('B2'), '5')), 'done');
  // The formula under the link still counts: B2 went from 3 to 5, so C2 goes from 6 to 10.
  assert.equal(shown(session, 'C2'), '10');
  assert.equal(session.rail?.needOf(0, 1, 3).cellStyle, 'Hyperlink');
  keptAndBack(session);
});

test('a sheet in the strict edition of the file format names its links as that does', t => {
  const session = opened(t);
  assert.equal(said(session.link(2, blockNamed('A1'), wanted({ address: 'https://x.y/' }))), 'done');
  // Sheet index 2 is stored as sheet3.xml, and its relationships part does not exist until the
  // link is put on.
  const related = session.rail?.parts().get('xl/worksheets/_rels/sheet3.xml.rels')?.text() ?? '';
  assert.match(related, / Type="http:\/\/purl\.oclc\.org\/ooxml\/officeDocument\/relationships\/hyperlink"/);
  assert.deepEqual(links(session, 2), ['A1 https://x.y/|||']);
  keptAndBack(session);
});

test('a link that cannot be put on is refused in a sentence, and nothing changes', t => {
  const session = opened(t);
  // Each case is a sheet, a range, the fields laid over an empty request, and how the refusal
  // reads. The long texts go just past their limits: 256 characters for a tip of 255, 32,768 for
  // words of 32,767, and 2,008 for an address of 2,000.
  const cases: readonly (readonly [number, string, object, RegExp])[] = [
    [9, 'A1', {}, /^That sheet is not in/],
    [0, 'B5', {}, /^Give the address/],
    [0, 'B5', { address: 'https://a', place: 'Totals' }, /not both/],
    [0, 'B5', { address: 'ftp://a.b/' }, /^An address starts https/],
    [0, 'B5', { address: 'mailto:a@b@c' }, /^An address starts https/],
    [0, 'B5', { place: "'No sheet'!A1" }, /^There is no sheet called No sheet/],
    [0, 'B5', { place: 'Nothing' }, /^Nothing is neither a cell/],
    [0, 'B5', { place: 'Totals', tip: 'x'.repeat(256) }, /255 characters/],
    [0, 'B5', { address: `https://${'x'.repeat(2000)}` }, /2,000 characters/],
    [0, 'B5', { place: 'Totals', words: 'x'.repeat(32_768) }, /32,767/],
    [0, 'B2:B5', { place: 'Totals' }, /^Those cells meet the link on A2:B2/],
    [0, 'C1', { place: 'Totals', words: 'Go' }, /^C1 shows what its formula comes to/],
    [0, 'D1', { place: 'Totals' }, /^D1 holds TRUE or FALSE/],
    [0, 'B5', { address: 'https://a/%20' }, /^Give the words the link shows/],
    [0, 'F1:F1048576', { place: 'Totals' }, /^That is 1,048,576 cells/],
  ];
  for (const [index, range, more, why] of cases)
    assert.match(said(session.link(index, blockNamed(range), wanted(more))), why);
  assert.match(said(session.unlink(0, blockNamed('B5'))), /^B5 holds no link/);
  assert.equal(session.changes().length, 0);
});

test('links go along with cells that are copied, filled and dragged, and go with what is emptied', t => {
  const session = opened(t);
  // A refused copy gives its own sentence, so a failure there is not mistaken for one of the
  // paste.
  const paste = (from: string, index: number, to: string): string => {
    const copied = session.copy(0, blockNamed(from));
    return copied.ok ? said(session.paste(index, blockNamed(to), { text: copied.text })) : copied.why;
  };
  assert.equal(paste('A1:B2', 1, 'C3'), 'done');
  // Both links move two rows down and two columns right, so A2:B2 becomes C4:D4. The place they
  // lead to, Two!A1, does not move with them.
  assert.deepEqual(links(session, 1), ['C3 https://a.b/||t|', 'C4:D4 |Two!A1||Place']);
  assert.match(paste('A1:B2', 1, 'F1:G4'), /^A1 has a link\. Pasting cells with more than one link/);
  // One link pasted over three cells becomes a single link with the ref A5:A7, whereas the fill
  // below makes one for each cell.
  assert.equal(paste('A1', 0, 'A5:A7'), 'done');
  assert.equal(said(session.fill(0, blockNamed('A1:B4'), 'down')), 'done');
  assert.deepEqual(links(session), [
    SITE,
    'A5:A7 https://a.b/||t|',
    ...['A2', 'A3', 'A4'].map(ref => `${ref} https://a.b/||t|`),
  ]);
  session.undo(session.changes()[0]!.id);
  assert.deepEqual(links(session), [SITE, PLACE, 'A5:A7 https://a.b/||t|']);
  assert.equal(said(session.autofill(0, blockNamed('A1:A2'), blockNamed('A1:A4'))), 'done');
  // The two cells repeat in turn: A3 takes the link of A1 and A4 that of A2, cut down to the one
  // column that was filled.
  assert.deepEqual(links(session).slice(3), ['A3 https://a.b/||t|', 'A4 |Two!A1||Place']);
  assert.equal(said(session.drag(0, blockNamed('A1'), blockNamed('E5'), { copy: true })), 'done');
  assert.equal(links(session).at(-1), 'E5 https://a.b/||t|');

  const before = session.changes().length;
  assert.equal(said(session.clear(0, blockNamed('A2:A3'))), 'done');
  // Emptying A2 takes away the whole link on A2:B2, although B2 was not chosen.
  assert.deepEqual(links(session), [SITE, 'A5:A7 https://a.b/||t|', 'A4 |Two!A1||Place', 'E5 https://a.b/||t|']);
  assert.equal(session.changes().length, before + 1);
  assert.match(said(session.drag(0, blockNamed('B1'), blockNamed('E5'))), /^E5 has a link\. Moving cells over one/);
  assert.equal(said(session.shiftLines(0, 'row', 1, 2, true)), 'done');
  // Two rows put in before row 1 carry the link from A1 to A3.
  assert.equal(links(session)[0], 'A3 https://a.b/||t|');
  keptAndBack(session);
});

test('a link is saved beside the last note of the file, which went with its row', t => {
  const path = join(folderFor(t), 'Noted.xlsx');
  const noted = sessionOver(path, newWorkbook(), { userName: 'Ada' });
  assert.ok(noted.note(0, cellNamed('B5'), { words: 'Check', shown: false }).ok && noted.save().saved);
  // Opened from the saved bytes, so the note now belongs to the file and is no change of this
  // session.
  const again = sessionOver(path, readFileSync(path));
  assert.ok(again.link(0, blockNamed('A3'), { address: 'https://a.example/', place: '', words: 'There', tip: '' }).ok);
  assert.ok(again.shiftLines(0, 'row', 5, 1, false).ok);
  assert.partialDeepStrictEqual(again.save(), { saved: true });
});

test('a cell that holds nothing but its link is emptied of it, and a killed program brings the same', t => {
  const folder = folderFor(t);
  const session = sessionOver(join(folder, 'a.xlsx'), BOOK);
  const lines: object[] = [];
  session.journal = {
    // push gives the new length, so write always answers true; a call to stop fails the test.
    write: (line: object) => lines.push(line) > 0,
    stop: assert.fail,
  } as unknown as Session['journal'];
  session.clear(0, blockNamed('A1'));
  session.undo(session.changes()[0]!.id);
  session.redo();
  session.link(0, blockNamed('F3'), wanted({ place: 'Two!A1', words: 'x' }));
  // Typing nothing empties the words but leaves the link, so the clear that follows has just the
  // link to take away, as its name in the list says.
  session.type(0, cellNamed('F3'), '');
  session.clear(0, blockNamed('F3'));
  assert.equal(session.changes()[0]?.what, 'Link taken away from F3');
  assert.deepEqual(links(session), [PLACE]);
  const again = sessionOver(join(folder, 'b.xlsx'), BOOK);
  // The written lines are played into a fresh session over the same bytes, undo and redo among
  // them, and none may fail to find its place.
  assert.equal(remade(again, lines).missing, 0);
  assert.deepEqual(links(again), links(session));
  keptAndBack(again);
});

test('a column of thousands of links is emptied and saved at once', t => {
  const times = (make: (row: number) => string): string =>
    Array.from({ length: 3000 }, (_, at) => make(at + 1)).join('');

  const rows = times(row => `<row r="${row}"><c r="A${row}"><v>1</v></c></row>`);
  const links = times(row => `<hyperlink ref="A${row}" r:id="rId${row}"/>`);
  const rels = times(
    row =>
      `<Relationship Id="rId${row}" Type="${RELS}/hyperlink" Target="https://a.example/${row}" TargetMode="External"/>`,
  );
  const session = madeSession(
    t,
    {
      A: `<worksheet xmlns:r="${RELS}"><sheetData>${rows}</sheetData><hyperlinks>${links}</hyperlinks></worksheet>`,
    },
    { parts: { 'xl/worksheets/_rels/sheet1.xml.rels': `<Relationships>${rels}</Relationships>` } },
  );
  const before = process.threadCpuUsage();
  assert.equal(session.clear(0, blockNamed('A1:A2999')).ok, true);
  assert.equal(session.save().saved, true);
  // Processor time of this thread is measured, not time on the clock, so waiting for the disk or
  // for other processes does not count. It comes in microseconds.
  const ms = process.threadCpuUsage(before).user / 1000;
  assert.ok(ms < 3000, `it took ${Math.round(ms)} ms`);
  assert.equal(session.linkAt(0, cellNamed('A3000')).ok, true);
});

test('a link goes beside one whose address the file has lost', t => {
  // The link names rId1, but no relationships are given for the sheet, so it has no target. It
  // must outlast the save as it is, 'A1 |||'.
  const session = madeSession(t, { One: sheet({ A1: 1, B1: 2 }, '<hyperlink ref="A1" r:id="rId1"/>') });
  const added = session.link(0, blockNamed('B1'), { address: 'https://a.b/', place: '', words: '', tip: '' });
  assert.equal(said(added), 'done');
  const saved = session.save();
  assert.ok(saved.saved, saved.says ?? '');
  assert.deepEqual(links(session), ['A1 |||', 'B1 https://a.b/|||https://a.b/']);
});
