/** Sifts, sorts and entry rules read back: what the changes write passes, and each thing wrong in it is named. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sheetXml } from '../../../../test/book.ts';
import { assertNamed, type Fault } from '../../../../test/faults.ts';
import { bookBytes } from '../../../../test/package.ts';
import { madeRail } from '../../../../test/rail.ts';
import { newArchive } from '../../../hearthkit/package.ts';
import { openRail, type Rail } from '../../rail/index.ts';
import { textPart } from '../../read/parts.ts';
import { openWorkbook } from '../../read/workbook.ts';
import { buildFile } from '../build.ts';
import { verify } from '../verify.ts';

const SHEET = 'xl/worksheets/sheet1.xml';
const TABLE = 'xl/tables/table1.xml';
const BOOK = 'xl/workbook.xml';
const STYLES = 'xl/styles.xml';

const LIST = { A1: 'Land', A2: 'Spain', A3: 'Italy', A4: 'Spain', B1: 'Sum', B2: 3, B3: 1, B4: 2 };
const AREA = { top: 1, left: 1, bottom: 4, right: 2 };

const railOf = (names = ''): Rail =>
  madeRail(
    { List: sheetXml(LIST), Two: sheetXml(LIST, '<tableParts count="1"><tablePart id="rId1"/></tableParts>') },
    {
      names,
      parts: {
        [TABLE]:
          '<table id="1" name="T" displayName="T" ref="A1:B4"><autoFilter ref="A1:B4"/><tableColumns count="2"><tableColumn id="1" name="Land"/><tableColumn id="2" name="Sum"/></tableColumns></table>',
        'xl/worksheets/_rels/sheet2.xml.rels':
          '<Relationships><Relationship Id="rId1" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/table" Target="../tables/table1.xml"/></Relationships>',
      },
    },
  );

const picked = { colId: 0, xml: null, kind: 'values', values: ['Spain'], blank: false, dates: [] } as const;
const red = { colId: 1, xml: null, kind: 'colour', font: false, dxfId: null, rgb: 'FFFF0000' } as const;
const keys = [{ at: 2, descending: false }];

const CASES: readonly {
  readonly change: (rail: Rail) => { readonly ok: boolean };
  readonly faults: readonly Fault[];
}[] = [
  {
    change: rail => rail.sift(0, { area: AREA, columns: [picked, red], hidden: new Set([3]) }),
    faults: [
      [SHEET, 'ref="A1:B4"', 'ref="A1:B5"', 'List: its sift is on A1:B5, and should be on A1:B4'],
      [SHEET, 'val="Spain"', 'val="Italy"', 'List: its sift is not the one made'],
      [SHEET, 'dxfId="0"', 'dxfId="1"', 'List: its sift is not the one made'],
      [SHEET, /<autoFilter.*<\/autoFilter>/, '', 'List: it has no sift buttons, and should'],
      [SHEET, ' filterMode="1"', ' codeName="x"', 'List: it does not say it is sifted'],
      [BOOK, '$B$4', '$B$5', 'names the sift on sheet 1 as List!$A$1:$B$5'],
      [BOOK, ' hidden="1"', '', 'shows the name of the sift on sheet 1'],
      [
        BOOK,
        '<definedNames>',
        '<definedNames><definedName name="x">1</definedName>',
        'the workbook part changed in more than the names of its sifts',
      ],
      [STYLES, 'FFFF0000', 'FFFF0001', 'new formats of their own'],
    ],
  },
  {
    change: rail => {
      rail.sift(0, { area: AREA });
      return rail.sort(0, AREA, { keys, header: true });
    },
    faults: [
      [SHEET, /<sortState.*<\/sortState>/, '', 'List: its sift does not keep the note of the sort made through it'],
      [SHEET, 'ref="B2:B4"', 'ref="A2:A4"', 'List: its sift does not keep the note of the sort made through it'],
    ],
  },
  {
    change: rail => {
      rail.sift(1, { target: TABLE, area: AREA, columns: [picked], hidden: new Set([3]) });
      return rail.sort(1, AREA, { keys, header: true });
    },
    faults: [
      [TABLE, 'val="Spain"', 'val="Italy"', `${TABLE}: its sift is not the one made`],
      [TABLE, 'ref="B2:B4"', 'ref="A2:A4"', `${TABLE}: the note of its sort is not as Excel writes it`],
      [TABLE, 'name="Sum"', 'name="Total"', `${TABLE} changed in more than its sift and its sort`],
    ],
  },
  {
    change: rail =>
      rail.setRules(0, AREA, { type: 'whole', operator: 'between', formula1: '1', formula2: '9', error: 'No' }),
    faults: [
      [SHEET, '<formula2>9', '<formula2>8', 'List: its entry rule on A1:B4 is not the one made'],
      [SHEET, 'error="No"', 'error="Yes"', 'List: its entry rule on A1:B4 is not the one made'],
      [SHEET, /<dataValidations.*<\/dataValidations>/, '', 'List: it has 0 entry rules, and should have 1'],
    ],
  },
];

const openedOf = ({ state }: Rail): Uint8Array => {
  const { pkg } = state.book;
  return newArchive(pkg.names().map(name => ({ name, bytes: pkg.read(name) })));
};

test('a sift that another program named is kept out of sight, however the file says so', () => {
  for (const says of ['hidden="1"', 'function="false" hidden="true"', '']) {
    const name = `<definedName name="_xlnm._FilterDatabase" localSheetId="0" ${says}>List!$A$1:$B$4</definedName>`;
    const rail = railOf(`<definedNames>${name}</definedNames>`);
    const opened = openedOf(rail);
    assert.ok(rail.sift(0, { area: AREA }).ok);
    const parts = rail.parts();
    assert.deepEqual(verify(opened, buildFile(opened, parts, rail.state.book.pkg), rail, parts).problems, [], says);
  }
});

test('a list is sorted through a filter that another program wrote', () => {
  const bytes = bookBytes({ sheets: { List: sheetXml(LIST, '<autoFilter ref="$A$1:$B$4" />') } });
  const book = openWorkbook(bytes);
  assert.ok(book.ok);
  const rail = openRail(book);
  assert.ok(rail.sort(0, AREA, { keys, header: true }).ok);
  const parts = rail.parts();
  assert.deepEqual(verify(bytes, buildFile(bytes, parts), rail, parts).problems, []);
});

test('sifts, sorts and rules: each fault in what was written is named', () => {
  for (const { change, faults } of CASES) {
    const rail = railOf();
    const { pkg } = rail.state.book;
    const opened = openedOf(rail);
    assert.ok(change(rail).ok);
    const parts = rail.parts();
    const problemsOf = (part: string, text: string): readonly string[] => {
      const changed = new Map(parts).set(part, textPart(text));
      return verify(opened, buildFile(opened, changed, pkg), rail, changed).problems;
    };
    const textOf = (part: string): string => parts.get(part)?.text() ?? '';
    assert.deepEqual(problemsOf(SHEET, textOf(SHEET) || rail.framed(SHEET)), []);
    assertNamed(faults, textOf, problemsOf);
  }
});
