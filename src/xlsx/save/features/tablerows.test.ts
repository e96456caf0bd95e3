/** Tables that took in rows read back, however the file writes them: what was written passes, and each fault in it is named. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sheetXml } from '../../../../test/book.ts';
import { assertNamed } from '../../../../test/faults.ts';
import { madeRail, typeInto } from '../../../../test/rail.ts';
import { newArchive } from '../../../hearthkit/package.ts';
import { textPart } from '../../read/parts.ts';
import { buildFile } from '../build.ts';
import { verify } from '../verify.ts';

const TABLE = 'xl/tables/table1.xml';
const MARKUP =
  '<table id="1" name="T" displayName="T" ref="A1:B2"><autoFilter ref="A1:B2"/><tableColumns count="2"><tableColumn id="1" name="Land"/><tableColumn id="2" name="Sum"/></tableColumns></table>';

for (const [how, markup] of [
  ['as Excel writes it', MARKUP],
  ['in single quotes', MARKUP.replaceAll('"', "'")],
  ['with each attribute on a line', MARKUP.replaceAll(' ref=', '\n  ref = ')],
] as const) {
  test(`a table that took in a row is read back: ${how}`, () => {
    const cells = { A1: 'Land', A2: 'Spain', B1: 'Sum', B2: 3 };
    const rail = madeRail(
      { List: sheetXml(cells, '<tableParts count="1"><tablePart id="rId1"/></tableParts>') },
      {
        parts: {
          [TABLE]: markup,
          'xl/worksheets/_rels/sheet1.xml.rels':
            '<Relationships><Relationship Id="rId1" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/table" Target="../tables/table1.xml"/></Relationships>',
        },
      },
    );
    const { pkg } = rail.state.book;
    const opened = newArchive(pkg.names().map(name => ({ name, bytes: pkg.read(name) })));
    assert.ok(typeInto(rail, 'A3', 'Italy').ok);
    assert.ok(rail.takeRows(0, TABLE, 3).ok);

    const parts = rail.parts();
    const textOf = (part: string): string => parts.get(part)?.text() ?? '';
    const problemsOf = (part: string, text: string): readonly string[] => {
      const changed = new Map(parts).set(part, textPart(text));
      return verify(opened, buildFile(opened, changed, pkg), rail, changed).problems;
    };
    assert.deepEqual(problemsOf(TABLE, textOf(TABLE)), []);
    assertNamed(
      [
        [TABLE, 'A1:B3', 'A1:B4', `${TABLE} does not reach over A1:B3`],
        [TABLE, /A1:B3(?=.\/>)/, 'A1:B2', `${TABLE}: its sift does not reach over A1:B3`],
        [TABLE, 'Sum', 'Total', `${TABLE} changed in more than the rows it took in`],
      ],
      textOf,
      problemsOf,
    );
  });
}
