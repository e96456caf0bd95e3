import assert from 'node:assert/strict';
import { test } from 'node:test';
import { madeRail, said, typeInto } from '../../../test/rail.ts';
import { METADATA, REL } from '../read/arrays.ts';

const spill = (mark: string) => ({
  A1: 1,
  A2: 2,
  A3: 3,
  C1: { xml: '<c r="C1" cm="1"><f t="array" ref="C1:C3">A1:A3*2</f><v>2</v></c>' },
  C2: { xml: `<c r="C2">${mark}<v>4</v></c>` },
  C3: { xml: `<c r="C3">${mark}<v>6</v></c>` },
});

const made = { parts: { 'xl/metadata.xml': METADATA }, relates: [[REL, 'metadata.xml']] as const };

// Excel marks the cells with an empty formula where the answer changes at every calculation.
for (const mark of ['', '<f ca="1"/>']) {
  test(`a cell that a formula elsewhere fills is copied as the value it shows now${mark && ', with Excel’s mark too'}`, () => {
    const rail = madeRail({ Sheet1: spill(mark) }, made);
    const four = { kind: 'n', v: 4 };
    assert.deepEqual(rail.contentAt(0, 2, 3), { value: four, shown: four });
    assert.equal(said(typeInto(rail, 'A2', '10')), 'done');
    const twenty = { kind: 'n', v: 20 };
    assert.deepEqual(rail.contentAt(0, 2, 3), { value: twenty, shown: twenty });
  });
}

test('the same for a formula typed here', () => {
  const rail = madeRail({ Sheet1: { A1: 1, A2: 2 } });
  assert.equal(said(typeInto(rail, 'C1', '=A1:A2*2')), 'done');
  assert.deepEqual(rail.contentAt(0, 2, 3).why, undefined);
  assert.deepEqual(rail.contentAt(0, 2, 3), { value: { kind: 'n', v: 4 }, shown: { kind: 'n', v: 4 } });
});

test('a text written in stretches that all look alike is a plain text', () => {
  const text = (ref: string, look: string) => ({
    xml: `<c r="${ref}" t="inlineStr"><is><r>${look}<t>Two </t></r><r><t>words</t></r></is></c>`,
  });
  const rail = madeRail({ Sheet1: { A1: text('A1', ''), B1: text('B1', '<rPr><b/></rPr>') } });
  const words = { kind: 's', v: 'Two words' };
  assert.deepEqual(rail.contentAt(0, 1, 1), { value: words, shown: words });
  assert.equal(said(rail.format(0, { top: 1, left: 1, bottom: 1, right: 1 }, 'bold', true)), 'done');
  const runs = '<r><rPr><b/></rPr><t>Two </t></r><r><t>words</t></r>';
  assert.deepEqual(rail.contentAt(0, 1, 2), { value: { ...words, runs }, shown: words });
});

test('and for a what-if table, also over cells that were emptied here', () => {
  const rail = madeRail({ Sheet1: { A1: 5, C2: 1, C3: 2, H2: 8 } });
  assert.equal(said(typeInto(rail, 'D1', '=A1*2')), 'done');
  // An empty cell moves along with the one beside it.
  assert.equal(said(rail.move(0, { top: 2, left: 7, bottom: 2, right: 8 }, 3, 4)), 'done');
  const table = { top: 1, left: 3, bottom: 3, right: 4 };
  assert.ok(rail.makeWhatIf(0, table, { rowInput: null, colInput: { row: 1, col: 1 } }).ok);
  assert.deepEqual(rail.contentAt(0, 3, 4), { value: { kind: 'n', v: 4 }, shown: { kind: 'n', v: 4 } });
});
