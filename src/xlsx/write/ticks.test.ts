import assert from 'node:assert/strict';
import { test } from 'node:test';
import { replayStyles } from './styles.ts';
import { BAG_NS, EXT_URI, FIRST_BAGS, tickComplements, withoutTick, withTick } from './ticks.ts';

const mark = (n: number, p = ''): string =>
  `<${p}ext uri="${EXT_URI}" xmlns:xfpb="${BAG_NS}"><xfpb:xfComplement i="${n}"/></${p}ext>`;

test('only complements that lead to a tick box are tick boxes', () => {
  assert.deepEqual([...tickComplements(FIRST_BAGS)], [0]);
  assert.deepEqual([...tickComplements(null)], []);
  assert.deepEqual([...tickComplements(FIRST_BAGS.replace('type="Checkbox"', 'type="Dropdown"'))], []);
  assert.deepEqual([...tickComplements(FIRST_BAGS.replace('<bagId>2</bagId>', '<bagId>9</bagId>'))], []);
  assert.deepEqual([...tickComplements(FIRST_BAGS.replace('<bagId>2', '<bagId>1</bagId><bagId>2'))], [1]);
  assert.deepEqual([...tickComplements(FIRST_BAGS.replace(/<(\/?)(?=\w)/g, '<$1f:'))], [0]);
});

test('a format gains one tick box and gives it back', () => {
  const other = '<ext uri="{OTHER}"><a/></ext>';
  const cases: readonly (readonly [before: string, after: string, prefix?: string])[] = [
    ['', `<extLst>${mark(3)}</extLst>`],
    ['<alignment wrapText="1"/><protection/>', `<alignment wrapText="1"/><protection/><extLst>${mark(3)}</extLst>`],
    ['<x:alignment/>', `<x:alignment/><x:extLst>${mark(3, 'x:')}</x:extLst>`, 'x'],
    [`<extLst>${other}</extLst>`, `<extLst>${other}${mark(3)}</extLst>`],
  ];
  for (const [before, after, prefix] of cases) {
    assert.equal(withTick(before, 3, prefix), after);
    assert.equal(withTick(withTick(before, 1, prefix), 3, prefix), after);
    assert.equal(withoutTick(after), before);
  }
});

test('a stylesheet gets the format with its tick box', () => {
  const styles = '<styleSheet><cellXfs count="1"><xf numFmtId="0"/></cellXfs></styleSheet>';
  const { text, indexOf } = replayStyles(styles, [{ base: 0, tick: true }], () => null, { tick: 0, withTick });
  assert.equal(indexOf({ base: 0, tick: true }), 1);
  assert.ok(text.includes(`<xf numFmtId="0"><extLst>${mark(0)}</extLst></xf></cellXfs>`));
});
