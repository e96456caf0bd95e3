/** Links, notes, conversations and pictures in lists whose rows change places: each stays with its record. */

import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { type MadeSheet, sheetXml } from '../../../../test/book.ts';
import { relsXml } from '../../../../test/package.ts';
import { blockNamed, cellNamed } from '../../../../test/places.ts';
import { why } from '../../../../test/refusals.ts';
import { bytesOf, folderFor, madeSession, sessionOver, shown } from '../../../../test/session.ts';
import { pngBytes } from '../../../../test/things.ts';
import { partText } from '../../../xlsx/read/parts.ts';
import { shapeXml, VML_END, vmlHead } from '../../../xlsx/tools/noteboxes.ts';
import type { Session } from '../index.ts';

const TYPES = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const EXCEL = 'application/vnd.openxmlformats-officedocument.spreadsheetml';
const ROOT = `<worksheet xmlns:r="${TYPES}"><sheetFormatPr defaultRowHeight="15"/>`;
const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';

const LIST: MadeSheet = {
  ...{ A1: 'Name', A2: 'Cy', A3: 'Al', A4: 'Bo', A5: 'Al' },
  ...{ B1: 'Sum', B2: 3, B3: 1, B4: 2, B5: 1 },
};

const BOX = { left: 100, top: 1, width: 104, height: 61.5, anchor: [2, 15, 0, 2, 4, 31, 4, 1] };
const RICH =
  '<text><r><rPr><b/><sz val="9"/></rPr><t>Ada:</t></r><r><rPr><sz val="9"/></rPr><t xml:space="preserve"> owes</t></r></text>';

/** Cy has a link, and a note in two looks whose box a person made red. */
const opened = (t: TestContext, boxAsWritten = (box: string): string => box): Session =>
  madeSession(
    t,
    {
      List: sheetXml(
        LIST,
        '<hyperlinks><hyperlink ref="A2" location="List!B2"/><hyperlink ref="B2:B5" location="List!A1"/></hyperlinks><legacyDrawing r:id="rId2"/>',
      ).replace('<worksheet>', ROOT),
    },
    {
      parts: {
        '[Content_Types].xml': `<Types><Default Extension="xml" ContentType="application/xml"/><Default Extension="vml" ContentType="application/vnd.openxmlformats-officedocument.vmlDrawing"/><Override PartName="/xl/workbook.xml" ContentType="${EXCEL}.sheet.main+xml"/><Override PartName="/xl/comments1.xml" ContentType="${EXCEL}.comments+xml"/></Types>`,
        'xl/comments1.xml': `<comments xmlns="${MAIN}"><authors><author>Ada</author></authors><commentList><comment ref="A2" authorId="0">${RICH}</comment></commentList></comments>`,
        'xl/drawings/vmlDrawing1.vml': [
          vmlHead([1]),
          boxAsWritten(shapeXml(1025, 1, BOX, 2, 1, true).replace('infoBackground [80]', 'red')),
          VML_END,
        ].join(''),
        'xl/worksheets/_rels/sheet1.xml.rels': `<Relationships><Relationship Id="rId1" Type="${TYPES}/comments" Target="../comments1.xml"/><Relationship Id="rId2" Type="${TYPES}/vmlDrawing" Target="../drawings/vmlDrawing1.vml"/></Relationships>`,
      },
    },
  );

const notes = (session: Session) =>
  session.rail!.notesNow(0).map(({ ref, words, author, shown: shows }) => [ref, words, author, shows]);
const links = (session: Session) => session.rail!.linksNow(0).map(({ ref, location }) => `${ref} ${location}`);
const sorted = (session: Session) => session.quickSort(0, blockNamed('A2'), cellNamed('A2'), false);

test('a link and a note go with their record, the note as it looks and in its own box', t => {
  const session = opened(t);
  assert.partialDeepStrictEqual(sorted(session), { ok: true });
  assert.equal(shown(session, 'A5'), 'Cy');
  assert.deepEqual(notes(session), [['A5', 'Ada: owes', 'Ada', true]]);
  assert.deepEqual(links(session).toSorted(), ['A5 List!B2', 'B2:B5 List!A1'], 'one link on all rows stays as it is');
  const { pkg } = session.prep.book;
  assert.ok(partText(pkg, 'xl/comments1.xml').includes(`<comment ref="A5" authorId="0" shapeId="0">${RICH}</comment>`));
  const box = partText(pkg, 'xl/drawings/vmlDrawing1.vml');
  assert.match(box, /fillcolor="red"[\s\S]*2, 15, 3, 2, 4, 31, 7, 1<[\s\S]*<x:Row>4<\/x:Row>/);
  assert.equal(session.save().saved, true);
  assert.equal(session.undo(session.changes()[0]!.id).ok, true);
  assert.deepEqual([notes(session)[0]![0], links(session)[0]], ['A2', 'A2 List!B2']);
  assert.equal(session.rail?.parts().size, 0);
});

test('a note whose box does not name the cells it lies over, as scripts leave it, goes with its record too', t => {
  const session = opened(t, box => box.replace(/<x:Anchor>[^<]*<\/x:Anchor>/, ''));
  assert.equal(why(sorted(session)), null);
  assert.deepEqual(
    notes(session).map(([ref]) => ref),
    ['A5'],
  );
  const saved = session.save();
  assert.ok(saved.saved, saved.says ?? '');
});

test('with repeats removed they move up with their record, and go with one that goes', t => {
  const session = opened(t);
  sorted(session);
  const repeats = { columns: [1, 2], headings: true };
  assert.partialDeepStrictEqual(session.removeRepeats(0, blockNamed('A2'), repeats), { ok: true, removed: 1 });
  assert.equal(shown(session, 'A4'), 'Cy');
  assert.deepEqual([notes(session)[0]![0], links(session).includes('A4 List!B2')], ['A4', true]);
  assert.equal(session.save().saved, true);

  const made = madeSession(t, { List: sheetXml(LIST).replace('<worksheet>', ROOT) });
  made.rows(0, blockNamed('A2:A5'), { height: 90 });
  for (const ref of ['B4', 'B5']) assert.equal(made.shape(0, cellNamed(ref), 'rect').ok, true);
  const rows = () => made.rail!.thingsNow(0).map(({ anchor }) => anchor!.from.row + 1);
  made.removeRepeats(0, blockNamed('A2'), { columns: [2], headings: true });
  assert.deepEqual(rows(), [4]);
  assert.equal(made.undo(made.changes()[0]!.id).ok, true);
  assert.deepEqual(rows(), [4, 5]);
});

test('a conversation goes with its record, saved and opened again', t => {
  const path = join(folderFor(t), 'Talk.xlsx');
  const session = sessionOver(path, bytesOf({ List: sheetXml(LIST).replace('<worksheet>', ROOT) }), {
    userName: 'Ada',
  });
  assert.partialDeepStrictEqual(session.comment(0, cellNamed('A2'), 'Late again'), { ok: true });
  const talks = () => session.rail!.threadsNow(0).map(({ ref, words }) => `${ref} ${words}`);
  assert.partialDeepStrictEqual(sorted(session), { ok: true });
  assert.deepEqual(talks(), ['A5 Late again']);
  assert.equal(session.save().saved, true);
  assert.equal(session.quickSort(0, blockNamed('A2'), cellNamed('A2'), true).ok, true);
  assert.deepEqual(talks(), ['A2 Late again']);
  assert.equal(session.save().saved, true);
});

test('a note and a conversation in one list go with their records however often it is sorted', t => {
  const made = sessionOver(
    join(folderFor(t), 'Both.xlsx'),
    bytesOf({ List: sheetXml(LIST).replace('<worksheet>', ROOT) }),
    { userName: 'Ada' },
  );
  assert.equal(why(made.note(0, cellNamed('A2'), { words: 'Owes', shown: false })), null);
  assert.equal(why(made.comment(0, cellNamed('A3'), 'Late again')), null);
  assert.equal(made.save().saved, true);
  const again = sessionOver(join(folderFor(t), 'Again.xlsx'), readFileSync(made.path), { userName: 'Ada' });
  for (const session of [made, again]) {
    const stand = () => [...notes(session), ...session.rail!.threadsNow(0).map(({ ref }) => [ref])].map(([ref]) => ref);
    for (const [descending, where] of [
      [false, ['A5', 'A2']],
      [true, ['A2', 'A4']],
      [false, ['A5', 'A2']],
    ] as const) {
      assert.equal(why(session.quickSort(0, blockNamed('A2'), cellNamed('A2'), descending)), null);
      assert.deepEqual(stand(), where);
      assert.equal(session.save().saved, true);
    }
  }
});

const PNG = { name: 'photo.png', data: Buffer.from(pngBytes()).toString('base64') };

/** A list with a photo on each record, as it was made and as it was saved and opened again. */
function photos(t: TestContext): readonly Session[] {
  const made = madeSession(t, { List: sheetXml(LIST).replace('<worksheet>', ROOT) });
  assert.equal(made.rows(0, blockNamed('A2:A5'), { height: 60 }).ok, true);
  for (const row of [2, 3, 4, 5]) assert.equal(made.picture(0, cellNamed(`B${row}`), PNG).ok, true);
  assert.equal(made.save().saved, true);
  return [made, sessionOver(join(folderFor(t), 'Photos.xlsx'), readFileSync(made.path))];
}

/** The rows in which the photos begin, first to last as they were put on. */
const photoRows = (session: Session) => session.rail!.thingsNow(0).map(({ anchor }) => anchor!.from.row + 1);

test('photos stay with their records in a list that is sorted while it is sifted', t => {
  for (const session of photos(t)) {
    session.siftButtons(0, blockNamed('A1:B5'));
    const all = { kind: 'custom', and: true, conditions: [{ op: 'notEqual', val: 'Al' }] } as const;
    assert.partialDeepStrictEqual(session.siftColumn(0, cellNamed('A1'), all), { ok: true, hidden: 2 });
    assert.partialDeepStrictEqual(sorted(session), { ok: true });
    assert.deepEqual(photoRows(session), [4, 3, 2, 5]);
    assert.equal(session.siftClear(0, cellNamed('A1')).ok, true);
    assert.deepEqual(
      [2, 3, 4, 5].map(row => shown(session, `A${row}`)),
      ['Bo', 'Al', 'Cy', 'Al'],
    );
    assert.deepEqual(photoRows(session), [4, 3, 2, 5]);
    assert.equal(session.save().saved, true);
  }
});

test('photos that another program anchored by one corner go with their records too', t => {
  const XDR = 'http://schemas.openxmlformats.org/drawingml/2006/spreadsheetDrawing';
  const photo = (row: number): string =>
    `<xdr:oneCellAnchor><xdr:from><xdr:col>1</xdr:col><xdr:colOff>0</xdr:colOff><xdr:row>${row - 1}</xdr:row><xdr:rowOff>0</xdr:rowOff></xdr:from><xdr:ext cx="180000" cy="90000"/><xdr:pic><xdr:nvPicPr><xdr:cNvPr id="${row}" name="Image ${row}"/></xdr:nvPicPr><xdr:blipFill><a:blip r:embed="rId1"/></xdr:blipFill><xdr:spPr/></xdr:pic><xdr:clientData/></xdr:oneCellAnchor>`;
  const drawing = `<xdr:wsDr xmlns:xdr="${XDR}" xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" xmlns:r="${TYPES}">${[2, 3, 4, 5].map(photo).join('')}</xdr:wsDr>`;
  const made = madeSession(
    t,
    { List: sheetXml(LIST, '<drawing r:id="rId1"/>').replace('<worksheet>', ROOT) },
    {
      parts: {
        'xl/worksheets/_rels/sheet1.xml.rels': relsXml([['rId1', 'drawing', '../drawings/drawing1.xml']]),
        'xl/drawings/_rels/drawing1.xml.rels': relsXml([['rId1', 'image', '../media/image1.png']]),
        'xl/drawings/drawing1.xml': drawing,
        'xl/media/image1.png': pngBytes(),
      },
    },
  );
  assert.partialDeepStrictEqual(sorted(made), { ok: true });
  assert.deepEqual(photoRows(made), [5, 2, 4, 3]);
  assert.partialDeepStrictEqual(made.save(), { saved: true });
  const again = sessionOver(join(folderFor(t), 'Again.xlsx'), readFileSync(made.path));
  assert.partialDeepStrictEqual(again.quickSort(0, blockNamed('A2'), cellNamed('B2'), true), { ok: true });
  assert.deepEqual(photoRows(again), [2, 4, 3, 5]);
  assert.partialDeepStrictEqual(again.save(), { saved: true });
});

test('photos go along with cells that are cut or dragged, and come back with them', t => {
  for (const session of photos(t)) {
    const dragged = session.drag(0, blockNamed('A3:C4'), blockNamed('E9'));
    assert.partialDeepStrictEqual(dragged, { ok: true, relayout: true });
    assert.deepEqual(photoRows(session), [2, 9, 10, 5]);
    assert.deepEqual(
      session.rail!.thingsNow(0).map(({ anchor }) => anchor!.from.col),
      [1, 5, 5, 1],
    );
    assert.equal(session.save().saved, true);
    assert.equal(session.undo(session.changes()[0]!.id).ok, true);
    assert.deepEqual(photoRows(session), [2, 3, 4, 5]);
    session.addSheet(0);
    const cut = session.copy(0, blockNamed('A3:C4'), { cut: true });
    assert.partialDeepStrictEqual(session.paste('n1', blockNamed('A1'), { text: cut.ok ? cut.text : '' }), {
      ok: true,
      said: 'Picture 4 and 1 more stay on their sheet: only cells go to another.',
    });
  }
});
