/** Tick boxes put on cells: what goes into them, what refuses them, and the bags they need. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cellsOfPart, type MadeRail, madeRail, typeInto } from '../../../../test/rail.ts';
import { parseRange } from '../../read/sheet.ts';
import { BAG_PART, BAG_REL, FIRST_BAGS } from '../../write/ticks.ts';
import type { Rail } from '../index.ts';

const area = (text: string) => parseRange(text)!;
const put = (rail: Rail, ref: string): string => {
  const answer = rail.ticks(0, area(ref));
  return answer.ok ? 'done' : answer.why;
};

const withBags = (bags: string): MadeRail => ({
  relates: [[BAG_REL, 'featurePropertyBag/featurePropertyBag.xml']],
  parts: { [BAG_PART]: bags },
});

const JOBS = { A1: 'Job', B1: 'Done', A2: 'Sweep', A3: 'Cook', B3: 5, A4: 'Wash', B4: ['=B3*2', 10] } as const;

test('empty cells hold FALSE, and what a cell holds stays', () => {
  const rail = madeRail({ Jobs: JOBS });
  assert.equal(put(rail, 'B2:B4'), 'done');
  assert.match(
    cellsOfPart(rail)!,
    /<c r="B2" s="3" t="b"><v>0<\/v><\/c>.*<c r="B3" s="3"><v>5<.*<c r="B4" s="3"><f>B3\*2</,
  );
  assert.equal(put(rail, 'B2:B3'), 'Those cells have tick boxes already.');
  // Over a larger block the others get theirs, and either goes back alone.
  assert.equal(put(rail, 'B2:B5'), 'done');
  const [second, first] = rail.list().filter(entry => entry.group === undefined);
  assert.equal(rail.undoOrWhy(first!.id), null);
  assert.match(cellsOfPart(rail)!, /<c r="B2" s="3".*<c r="B5" s="3" t="b">/);
  assert.equal(rail.undoOrWhy(second!.id), null);
  assert.equal(rail.parts().size, 0);
});

test('a box turns in a cell whose format keeps what is typed as text', () => {
  const rail = madeRail({ Jobs: JOBS });
  rail.format(0, area('B2'), 'numFmt', 49);
  put(rail, 'B2');
  typeInto(rail, 'B2', 'TRUE');
  assert.match(cellsOfPart(rail)!, /<c r="B2" s="\d" t="b"><v>1</);
});

test('a box stays in an emptied cell', () => {
  const rail = madeRail({ Jobs: JOBS });
  put(rail, 'B2:B3');
  rail.clear(0, area('B2:B3'));
  assert.match(cellsOfPart(rail)!, /<c r="B2" s="3"\/>.*<c r="B3" s="3"\/>/);
});

test('what cannot have tick boxes says why, and nothing stands', () => {
  const rule =
    '<dataValidations count="1"><dataValidation type="list" allowBlank="1" showErrorMessage="1" sqref="D2"><formula1>"Yes,No"</formula1></dataValidation></dataValidations>';
  const cases: readonly (readonly [rail: Rail, ref: string, says: RegExp])[] = [
    [madeRail({ Jobs: JOBS }), 'B1:B1048576', /^Tick boxes on whole rows or columns are not built yet/],
    [madeRail({ Jobs: JOBS }), 'A1:CV101', /^This app puts tick boxes on up to 10,000 cells at a time\.$/],
    [madeRail({ Jobs: JOBS }, { after: { Jobs: rule } }), 'C1:D2', /^D2 takes only an entry from its list: Yes, No\.$/],
    [madeRail({ Jobs: JOBS }, { after: { Jobs: '<sheetProtection sheet="1"/>' } }), 'B2', /^This sheet is locked/],
    [
      madeRail({ Jobs: JOBS }, withBags('<FeaturePropertyBags><bag type="Other"/></FeaturePropertyBags>')),
      'B2',
      /^This workbook keeps cell controls of another kind/,
    ],
  ];
  for (const [rail, ref, says] of cases) {
    assert.match(put(rail, ref), says);
    assert.equal(rail.list().length, 0);
  }
  assert.equal(put(madeRail({ Jobs: JOBS }), 'A1:CV100'), 'done');
});

test("a workbook's own bags give the number, and no others are made", () => {
  const rail = madeRail(
    { Jobs: JOBS },
    withBags(FIRST_BAGS.replace('<bagId>2</bagId>', '<bagId>0</bagId><bagId>2</bagId>')),
  );
  put(rail, 'B2');
  const parts = rail.parts();
  assert.match(parts.get('xl/styles.xml')!.text(), /xfComplement i="1"/);
  assert.deepEqual([...parts.keys()].sort(), ['xl/styles.xml', 'xl/worksheets/sheet1.xml']);
});
