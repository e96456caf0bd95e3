/** Texts with some words bold go along with their looks: sorted, copied, filled, dragged; pasted as values they are plain. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { savedAgain } from '../../../test/everyday.ts';
import { contentTypes } from '../../../test/package.ts';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { why } from '../../../test/refusals.ts';
import { madeSession, shown } from '../../../test/session.ts';
import { cellRef } from '../../xlsx/read/view.ts';
import { sheetRows } from '../sheets/index.ts';
import type { Session } from './index.ts';

/**
 * One cell of two runs: the given words with a space after them, then the word bold in bold, so B2
 * reads "Pears bold". Without the preserve attribute a reader may drop the space that parts the
 * runs.
 */
const looked = (ref: string, words: string) => ({
  xml: `<c r="${ref}" t="inlineStr"><is><r><t xml:space="preserve">${words} </t></r><r><rPr><b/><sz val="11"/><rFont val="Calibri"/></rPr><t>bold</t></r></is></c>`,
});
const CELLS = {
  A1: 'Name',
  B1: 'Kind',
  A2: 'Pear',
  B2: looked('B2', 'Pears'),
  A3: 'Apple',
  B3: 'plain',
  A4: 'Fig',
  B4: 3,
};

/** The cells that show words in more than one look. */
const mixed = (session: Session): readonly string[] =>
  sheetRows(session.prep, 0, 1, 20).flatMap(([row, cells]) =>
    cells.flatMap(([col, style]) => (typeof style === 'object' && style.runs ? cellRef(row, col) : [])),
  );

test('a text with looks inside it goes where its cell goes, and keeps them', t => {
  const copied = (session: Session, to: string, how = 'all') => {
    const copy = session.copy(0, blockNamed('B2'));
    return copy.ok ? session.paste(0, blockNamed(to), { text: copy.text, how }) : copy;
  };
  // The key is column 1, so the rows under the headings come out as Apple, Fig, Pear: the Pear row
  // ends in row 4 and takes the text of B2 to B4.
  const sorts = { keys: [{ at: 1, descending: false }], headings: true, matchCase: false, across: false };
  type Step = (session: Session) => { readonly ok: boolean; readonly why?: string };
  // Each case gives the cell to read afterwards and the full list of cells that should then show
  // more than one look.
  const cases: readonly (readonly [step: Step, ref: string, looked: readonly string[], words?: string])[] = [
    [session => session.sort(0, blockNamed('A1:B4'), sorts), 'B4', ['B4']],
    [session => copied(session, 'D2'), 'D2', ['B2', 'D2']],
    [session => copied(session, 'D2', 'values'), 'D2', ['B2']],
    [session => session.fill(0, blockNamed('B2:B3'), 'down'), 'B3', ['B2', 'B3']],
    [session => session.drag(0, blockNamed('B2'), blockNamed('D7')), 'D7', ['D7']],
    // What was typed over it has one look, and takes another.
    [session => session.type(0, cellNamed('B2'), 'Pears'), 'B2', [], 'Pears'],
  ];
  for (const [at, [step, ref, looks, words = 'Pears bold']] of cases.entries()) {
    const made = madeSession(t, { One: CELLS }, { parts: { '[Content_Types].xml': contentTypes() } });
    assert.equal(why(step(made)), null, `case ${at}`);
    // The edited session and one opened from its saved file must agree, so the runs have to
    // survive the writing as well as the step.
    for (const session of [made, savedAgain(t, made)]) {
      assert.deepEqual([shown(session, ref), mixed(session)], [words, looks], `case ${at}`);
    }
    // Bold for the whole cell is refused where the text carries its own looks, and accepted where
    // only values were pasted or the text was typed over.
    const bold = made.format(0, blockNamed(ref), 'bold', true);
    if (looks.includes(ref)) assert.match(why(bold) ?? '', new RegExp(`^${ref}'s text has formatting of its own`));
    else assert.equal(why(bold), null);
    assert.ok(made.undoAll().ok);
    // By now the step and any bold set after it are taken back, so the rail may hold no parts.
    assert.equal(made.rail?.parts().size, 0);
  }
});
