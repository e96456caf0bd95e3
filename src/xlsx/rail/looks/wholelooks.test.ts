/** Whole rows, whole columns and the whole sheet take the looks that chosen cells take, and come out as those do. */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { savedAgain, typedBook } from '../../../../test/everyday.ts';
import { blockNamed } from '../../../../test/places.ts';
import { why } from '../../../../test/refusals.ts';
import type { Session } from '../../../main/session/index.ts';
import { railOf } from '../../../main/session/steps.ts';
import { lineOn, shownBy } from './looks.ts';
import { needAt, styled } from './styled.ts';

const LOOKS: readonly (readonly [attribute: string, to: string | number | boolean])[] = [
  ['hAlign', 'center'],
  ['vAlign', 'top'],
  ['indent', 2],
  ['shrink', true],
  ['wrap', true],
  ['rotation', 90],
  ['strike', true],
  ['fontName', 'Arial'],
  ['vertAlign', 'superscript'],
  ['numFmtCode', '0.000 "kg"'],
  ['locked', false],
  ['hidden', true],
  ['border', 'all:thin:auto'],
  ['border', 'outline:thick:C00000'],
  ['border', 'inside:thin:auto'],
  ['border', 'left:thin:auto'],
  ['border', 'top:thin:auto'],
  ['border', 'none::'],
];

/** Cells, a row and a column with looks of their own, and lines all over a block. */
function lookedBook(test: TestContext, lined: string): Session {
  const session = typedBook(test, { B2: '7', C3: 'Some words', D4: '=B2*2', B6: 'end' });
  for (const [ref, attribute, to] of [
    ['A3:XFD3', 'fill', 'FFF2CC'],
    ['C1:C1048576', 'bold', true],
    [lined, 'border', 'all:thin:auto'],
    ['D4', 'italic', true],
  ] as const) {
    assert.equal(why(session.format(0, blockNamed(ref), attribute, to)), null, ref);
  }
  return session;
}

const SIDES = ['left', 'right', 'top', 'bottom'] as const;
const SHOWN = [
  ...['bold', 'italic', 'strike', 'fontName', 'vertAlign', 'fill', 'hAlign', 'vAlign', 'indent', 'shrink', 'wrap'],
  ...['rotation', 'locked', 'hidden'],
];

/** How the cells from A1 to E7 look. */
function looksOf(session: Session): readonly string[] {
  const rail = railOf(session).state;
  const code = (row: number, col: number) => railOf(session).numberFormatAt(0, row, col).code;
  return Array.from({ length: 35 }, (_, at) => {
    const [row, col] = [1 + Math.floor(at / 5), 1 + (at % 5)];
    const need = needAt(rail, styled(rail), 'xl/worksheets/sheet1.xml', row, col);
    const lines = SIDES.map(side => lineOn(rail, need, side));
    return [row, col, code(row, col), ...SHOWN.map(one => shownBy(rail, need, one)), ...lines].join(' ');
  });
}

test('whole rows and columns take the looks that chosen cells take', t => {
  for (const [attribute, to] of LOOKS) {
    for (const [whole, chosen, lined] of [
      ['B1:D1048576', 'B1:D20', 'A1:F8'],
      ['A2:XFD4', 'A2:T4', 'A1:F8'],
      // Lines inside the whole sheet take those along its edges.
      ['A1:XFD1048576', 'A1:T20', 'B2:F8'],
    ] as const) {
      const [made, like] = [lookedBook(t, lined), lookedBook(t, lined)];
      const where = `${attribute} ${to} on ${whole}`;
      assert.equal(why(made.format(0, blockNamed(whole), attribute, to)), null, where);
      assert.equal(why(like.format(0, blockNamed(chosen), attribute, to)), null, where);
      assert.deepEqual(looksOf(made), looksOf(like), where);
      assert.deepEqual(looksOf(savedAgain(t, made)), looksOf(like), `${where}, saved`);
    }
  }
});
