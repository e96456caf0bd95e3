/** Things read back: what the changes write passes, and each fault in a drawing or what it names is found. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertNamed } from '../../../../test/faults.ts';
import { bookBytes } from '../../../../test/package.ts';
import { between, DRAWN, newChart, newPicture, newShape, pngBytes } from '../../../../test/things.ts';
import { openRail } from '../../rail/index.ts';
import { bytesPart, textPart } from '../../read/parts.ts';
import type { ChangedPart } from '../../read/types.ts';
import { openWorkbook, RELS_NS } from '../../read/workbook.ts';
import { KINDS } from '../../things/chartmake.ts';
import { buildFile } from '../build.ts';
import { verify } from '../verify.ts';
import { chartSays } from './things.ts';

const original = bookBytes({
  sheets: {
    A: `<worksheet xmlns:r="${RELS_NS}"><sheetData><row r="2"><c r="B2"><v>5</v></c></row></sheetData>${DRAWN.after}</worksheet>`,
  },
  parts: DRAWN.parts,
});

const DRAWING = 'xl/drawings/drawing1.xml';
const RELS = 'xl/drawings/_rels/drawing1.xml.rels';
const CHART = 'xl/charts/chart2.xml';

test('each fault in a written drawing, and in what it names, is found', () => {
  const book = openWorkbook(original);
  assert.ok(book.ok);
  const rail = openRail(book, { dpr: 1.5 });
  rail.putThing(0, newPicture());
  rail.putThing(0, newShape({ words: 'Hello', fill: '00B050' }));
  rail.putThing(0, { ...newChart(), title: 'Sales' });
  rail.setThing(0, 5, { anchor: between(1, 1) });
  const parts = rail.parts();
  const problemsOf = (part: string, made: ChangedPart | null): readonly string[] => {
    const changed = new Map(parts).set(part, made);
    return verify(original, buildFile(original, changed, book.pkg), rail, changed).problems;
  };
  const textOf = (part: string): string => parts.get(part)?.text() ?? '';
  assert.deepEqual(problemsOf(DRAWING, textPart(textOf(DRAWING))), []);
  assertNamed(
    [
      [DRAWING, 'name="Picture 4"', 'name="Picture 3"', 'A: its pictures and shapes are not the ones set here'],
      [
        DRAWING,
        /<a:off x="1" y="1"\/>/,
        '<a:off x="2" y="1"/>',
        'A: Picture 4, which the changes did not touch, changed',
      ],
      [DRAWING, /(?<=id="8".*<xdr:from><xdr:col>)9(?=<)/s, '8', 'A: Arrow, which the changes did not touch, changed'],
      [
        DRAWING,
        /(?<=editAs="oneCell"><xdr:from><xdr:col>1<.*?<xdr:colOff>)0/s,
        '9525',
        'A: Picture 5 is not where it was put',
      ],
      [DRAWING, /<a:t>Hello/, '<a:t>Hallo', "A: Rectangle 11's words are not the ones given it"],
      [DRAWING, '00B050', '00B051', "A: Rectangle 11's colour is not the one given it"],
      [DRAWING, /(?<=Picture 5".*r:embed=")rId1/s, 'rId3', 'A: Picture 5 changed in more than its place'],
      [CHART, '$B$2:$B$3', '$B$2:$B$4', "A: Chart 12's series do not read the cells it was made of"],
      [CHART, 'val="clustered"', 'val="stacked"', 'A: Chart 12 is not the kind of chart made'],
      [CHART, 'Sales</a:t>', 'Sale</a:t>', "A: Chart 12's title is not the words given it"],
      [
        'xl/charts/_rels/chart2.xml.rels',
        'style2.xml',
        'style9.xml',
        'xl/charts/style2.xml was changed, and no change reaches it',
      ],
      [RELS, 'chart2.xml', 'chart9.xml', 'xl/charts/chart2.xml was changed, and no change reaches it'],
    ],
    textOf,
    (part, corrupt) => problemsOf(part, textPart(corrupt)),
  );
  const image = [...parts.keys()].find(part => part.startsWith('xl/media/'))!;
  assert.match(problemsOf(image, bytesPart(pngBytes(9))).join(), /A: Picture 10 does not show the picture put in/);
});

test('each kind of chart made is told by its part', () => {
  const plain = newChart().chart!;
  for (const kind of KINDS.keys()) {
    const book = openWorkbook(original);
    assert.ok(book.ok);
    const rail = openRail(book);
    rail.putThing(0, { ...newChart(), chart: { ...plain, kind } });
    assert.equal(chartSays(rail.parts().get(CHART)?.text() ?? '').kind, kind);
  }
});

test('something is put beside things that share their number, as other programs write them', () => {
  const drawn = String(DRAWN.parts[DRAWING]).replace('id="5"', 'id="4"');
  const bytes = bookBytes({
    sheets: { A: `<worksheet xmlns:r="${RELS_NS}"><sheetData/><drawing r:id="rId7"/></worksheet>` },
    parts: { ...DRAWN.parts, [DRAWING]: drawn },
  });
  const book = openWorkbook(bytes);
  assert.ok(book.ok);
  const rail = openRail(book, { dpr: 1.5 });
  rail.putThing(0, newShape());
  const problemsOf = (parts: ReadonlyMap<string, ChangedPart | null>) =>
    verify(bytes, buildFile(bytes, parts, book.pkg), rail, parts).problems;
  const parts = rail.parts();
  assert.deepEqual(problemsOf(parts), []);
  const other = parts.get(DRAWING)!.text().replace('name="Picture 5"', 'name="Picture 5" descr="A"');
  assert.deepEqual(problemsOf(new Map(parts).set(DRAWING, textPart(other))), [
    'A: Picture 5, which the changes did not touch, changed',
  ]);
});
