/** Tables that took in rows read back, however the file writes them: what was written passes, and each fault in it is named. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sheetXml } from '../../../../test/book.ts';
import { chartParts, chartXml, seriesXml } from '../../../../test/charts.ts';
import { assertNamed } from '../../../../test/faults.ts';
import { contentTypes, relsXml } from '../../../../test/package.ts';
import { madeRail, typeInto } from '../../../../test/rail.ts';
import { newArchive } from '../../../hearthkit/package.ts';
import type { Rail } from '../../rail/index.ts';
import { textPart } from '../../read/parts.ts';
import { CHART_TYPE } from '../../write/shiftparts.ts';
import { buildFile } from '../build.ts';
import { verify } from '../verify.ts';

const TABLE = 'xl/tables/table1.xml';
const MARKUP =
  '<table id="1" name="T" displayName="T" ref="A1:B2"><autoFilter ref="A1:B2"/><tableColumns count="2"><tableColumn id="1" name="Land"/><tableColumn id="2" name="Sum"/></tableColumns></table>';

const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const CHART = 'xl/charts/chart1.xml';

const tabled = (markup: string, parts: { readonly [entry: string]: string } = {}): Rail =>
  madeRail(
    {
      List: sheetXml(
        { A1: 'Land', A2: 'Spain', B1: 'Sum', B2: 3 },
        '<tableParts count="1"><tablePart id="rId1"/></tableParts>',
      ),
    },
    {
      parts: {
        [TABLE]: markup,
        'xl/worksheets/_rels/sheet1.xml.rels':
          '<Relationships><Relationship Id="rId1" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/table" Target="../tables/table1.xml"/></Relationships>',
        ...parts,
      },
    },
  );

/** What the changes made of the parts, and what the check says where one of them reads otherwise. */
function readBack(rail: Rail, change: () => void) {
  const { pkg } = rail.state.book;
  const opened = newArchive(pkg.names().map(name => ({ name, bytes: pkg.read(name) })));
  change();
  const parts = rail.parts();
  return {
    textOf: (part: string): string => parts.get(part)?.text() ?? '',
    problemsOf: (part: string, text: string): readonly string[] => {
      const changed = new Map(parts).set(part, textPart(text));
      return verify(opened, buildFile(opened, changed, pkg), rail, changed).problems;
    },
  };
}

for (const [how, markup] of [
  ['as Excel writes it', MARKUP],
  ['in single quotes', MARKUP.replaceAll('"', "'")],
  ['with each attribute on a line', MARKUP.replaceAll(' ref=', '\n  ref = ')],
  ['with room before each end', MARKUP.replaceAll('/>', ' />')],
  ['with prefixes', MARKUP.replace(/<(\/?)/g, '<$1x:').replace(' id', ` xmlns:x="${MAIN}" id`)],
] as const) {
  test(`columns of a table are read back: ${how}`, () => {
    const rail = tabled(markup);
    const { textOf, problemsOf } = readBack(rail, () => {
      assert.ok(typeInto(rail, 'A3', 'Italy').ok);
      assert.ok(rail.growDown(0, TABLE, 3).ok);
      assert.ok(rail.typeHeading(0, { row: 1, col: 1 }, `Ada's "land"`).ok);
      assert.ok(typeInto(rail, 'C1', 'Twice').ok);
      assert.ok(rail.growRight(0, TABLE, ['Twice']).ok);
      for (const [ref, col] of [
        ['B2', 2],
        ['C2', 3],
      ] as const) {
        assert.ok(typeInto(rail, ref, '=ROW()*2').ok);
        assert.ok(rail.fillColumn(0, { row: 2, col })?.ok);
      }
    });
    assert.deepEqual(problemsOf(TABLE, textOf(TABLE)), []);
    const formula = `${TABLE}: a column does not have the formula given it`;
    const heading = `${TABLE}: a column is not called what its heading says`;
    assertNamed(
      [
        [TABLE, 'Twice', 'Thrice', heading],
        [TABLE, '&quot;land', '&quot;Land', heading],
        [TABLE, 'Sum', 'Total', `${TABLE} changed in more than the rows it took in`],
        [TABLE, 'Sum', 'Twice', `${TABLE} changed in more than|two columns that are called alike`],
        [TABLE, 'id="3"', 'id="2"', `${TABLE} has two columns that are called alike`],
        [TABLE, /count=.3./, 'count="2"', `${TABLE} does not have 3 columns`],
        [TABLE, 'ROW()*2', 'ROW()*3', formula],
        [TABLE, /ROW\(\)\*2(?!.*ROW)/, 'ROW()', formula],
      ],
      textOf,
      problemsOf,
    );
  });

  test(`a table that took in a row is read back: ${how}`, () => {
    const rail = tabled(markup, {
      ...chartParts(
        chartXml(`<c:barChart>${seriesXml(0, { cats: 'List!$A$2:$A$2', cells: 'List!$A$1:$B$2' })}</c:barChart>`),
      ),
      'xl/worksheets/_rels/sheet1.xml.rels': relsXml([
        ['rId1', 'table', '../tables/table1.xml'],
        ['d', 'drawing', '../drawings/drawing1.xml'],
      ]),
      '[Content_Types].xml': contentTypes(['charts/chart1.xml', CHART_TYPE]),
    });
    const { textOf, problemsOf } = readBack(rail, () => {
      assert.ok(typeInto(rail, 'A3', 'Italy').ok);
      assert.ok(rail.growDown(0, TABLE, 3).ok);
    });
    assert.deepEqual(problemsOf(TABLE, textOf(TABLE)), []);
    const unread = `${CHART} does not draw the cells that it should`;
    assertNamed(
      [
        [TABLE, 'A1:B3', 'A1:B4', `${TABLE} does not reach over A1:B3`],
        [TABLE, /A1:B3(?=.\s?\/>)/, 'A1:B2', `${TABLE}: its sift does not reach over A1:B3`],
        [TABLE, 'Sum', 'Total', `${TABLE} changed in more than the rows it took in`],
        [CHART, '$B$3', '$B$2', unread],
        [CHART, '$B$3', '$B$4', unread],
        [CHART, '$A$1:$B$3', '$A$2:$B$3', unread],
      ],
      textOf,
      problemsOf,
    );
  });
}
