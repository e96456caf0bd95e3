import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { madeRail, said, typeInto } from '../../../test/rail.ts';
import type { Rail } from './index.ts';
import { rests } from './restingsheets.ts';

const PART = 'xl/worksheets/sheet1.xml';
const ROWS = 1000;

/** More than a million characters, with everything among the cells that is kept in a way of its own. */
function largeSheet(): string {
  const words = 'as long as it takes '.repeat(50);
  const rows = Array.from({ length: ROWS }, (_, at) => {
    const r = at + 1;
    const shared = at === 0 ? `<f t="shared" ref="D1:D${ROWS}" si="0">A1*2</f>` : '<f t="shared" si="0"/>';
    const cells = [
      `<c r="A${r}"><v>${r % 7}</v></c>`,
      `<c r="B${r}" t="inlineStr"><is><t>${words}</t></is></c>`,
      `<c r="C${r}" t="str"><f>IF(A${r}&gt;9,"a&amp;b","€")</f><v>€</v></c>`,
      `<c r="D${r}">${shared}<v>${(r % 7) * 2}</v></c>`,
    ];
    return `<row r="${r}"${at % 300 === 9 ? ' ht="30" customHeight="1"' : ''}>${cells.join('')}</row>`;
  });
  const total = Array.from({ length: ROWS }, (_, at) => (at + 1) % 7).reduce((sum, one) => sum + one, 0);
  rows.push(`<row r="${ROWS + 1}"><c r="A${ROWS + 1}"><f>SUM(A1:A${ROWS})</f><v>${total}</v></c></row>`);
  return `<worksheet><dimension ref="A1:D${ROWS + 1}"/><sheetData>${rows.join('')}</sheetData><mergeCells count="1"><mergeCell ref="F5:G6"/></mergeCells></worksheet>`;
}

const lines = (axis: 'row' | 'col', at: number, insert = true) => ({ axis, at, count: 1, insert });
const newest = (rail: Rail): number => rail.list()[0]!.id;
const oldest = (rail: Rail): number => rail.list().findLast(({ kind }) => kind === 'shift')!.id;

test('a large sheet rests while two row changes stand, and everything is as if it never had', async () => {
  setFlagsFromString('--expose-gc');
  const collect = runInNewContext('gc') as () => void;
  const sheets = { One: largeSheet(), Two: { A1: ['One!A50+1', 2] } } as const;
  const [quiet, busy] = [madeRail(sheets), madeRail(sheets)];
  /** What is done, and whether the sheet rests once nobody asks for anything; null where that hangs on what is still held. */
  const steps: readonly (readonly [what: string, step: (rail: Rail) => unknown, resting: boolean | null])[] = [
    ['a value', rail => said(typeInto(rail, 'A7', '100')), false],
    ['a row put in', rail => said(rail.shiftLines(0, lines('row', 50))), false],
    ['another taken out', rail => said(rail.shiftLines(0, lines('row', 500, false))), true],
    ['a third', rail => said(rail.shiftLines(0, lines('row', 998))), true],
    ['a formula', rail => said(typeInto(rail, 'F9', '=A1001+C8')), true],
    ['a column', rail => said(rail.shiftLines(0, lines('col', 2))), true],
    ['the column taken back', rail => rail.undo(newest(rail)), null],
    ['a row again', rail => said(rail.shiftLines(0, lines('row', 4))), true],
    ['the first row change taken back', rail => rail.undo(oldest(rail)), null],
    ['a refusal', rail => rail.check(0, 7, 4), null],
    ['all taken back', rail => rail.list().map(() => rail.undo(newest(rail))), false],
  ];
  for (const [at, [what, step, resting]] of steps.entries()) {
    const [answer, other] = [step(quiet), step(busy)];
    assert.deepEqual(answer, other, what);
    const [texts, others] = [textsOf(quiet), textsOf(busy)];
    assert.deepEqual([...texts.keys()], [...others.keys()], what);
    // Not shown where they differ: these are megabytes.
    for (const [name, text] of texts) assert.ok(text === others.get(name), `${what}: ${name}`);
    Array.from(quiet.readAhead());
    if (resting !== null) assert.equal(rests(quiet.state.originals.get(PART)), resting, `${what}: at rest`);
    // As often as not its memory was wanted meanwhile; what was just let go stays until the turn ends.
    if (at % 2 === 1) continue;
    await new Promise(resolve => setTimeout(resolve, 1));
    collect();
  }
  assert.equal(quiet.parts().size, 0);
});

const textsOf = (rail: Rail) => new Map(Array.from(rail.parts(), ([name, part]) => [name, part?.text()]));
