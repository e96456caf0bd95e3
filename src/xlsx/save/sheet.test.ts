/** What several changes say in one sheet's properties: each is held to its own, and what none of them claims is named. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { madeRail, said, typeInto } from '../../../test/rail.ts';
import { newArchive } from '../../hearthkit/package.ts';
import type { Rail } from '../rail/index.ts';
import type { RailResult } from '../rail/types/entries.ts';
import { textPart } from '../read/parts.ts';
import { MAX_ROW } from '../read/view.ts';
import { withSheetPr } from '../write/sheetxml.ts';
import { buildFile } from './build.ts';
import { READ_BACKS } from './readbacks.ts';
import type { ReadBack } from './types.ts';
import { verify } from './verify.ts';

const SHEET = 'xl/worksheets/sheet1.xml';
const CELLS = '<sheetData><row r="1"><c r="A1"><v>1</v></c></row><row r="2"><c r="A2"><v>2</v></c></row></sheetData>';
const AREA = { top: 1, left: 1, bottom: 2, right: 1 };

/**
 * The properties go ahead of the cells, where a worksheet has to have them.
 */
const railWith = (properties: string): Rail => madeRail({ One: `<worksheet>${properties}${CELLS}</worksheet>` });

/**
 * Saves the rail's book with `turn` applied to the one sheet's text, and verifies the outcome. The
 * original is packed again from the opened package, so the two differ only by what the rail
 * changed and what `turn` did.
 */
function problemsOf(rail: Rail, turn = (text: string) => text, readBacks: readonly ReadBack[] = READ_BACKS) {
  const { pkg } = rail.state.book;
  const original = newArchive(pkg.names().map(name => ({ name, bytes: pkg.read(name) })));
  const parts = new Map(rail.parts());
  const written = parts.get(SHEET)!.text();
  parts.set(SHEET, textPart(turn(written)));
  return verify(original, buildFile(original, parts, pkg), rail, parts, readBacks).problems;
}

test("a tab's colour stands beside whatever else is claimed of the sheet's properties", () => {
  // Plays another change that answers for two pieces of the properties by stripping them. Each
  // case puts in one of the two, and the other replacement then finds nothing.
  const claimed: ReadBack = {
    kinds: [],
    sheet: () => ({ strip: text => text.replace(' published="0"', '').replace('<outlinePr applyStyles="1"/>', '') }),
  };
  // The first sheet has no properties, so the colour brings the element; the second has one
  // already, whose codeName has to stay.
  for (const [properties, from, to] of [
    ['', '<sheetPr>', '<sheetPr published="0">'],
    ['<sheetPr codeName="One"/>', '</sheetPr>', '<outlinePr applyStyles="1"/></sheetPr>'],
  ] as const) {
    const rail = railWith(properties);
    assert.ok(rail.viewChange(0, 'tab', { rgb: '70AD47' }).ok);
    const turn = (text: string): string => text.replace(from, to);
    // The same text passes with the claim and fails without it, so it is the claim alone that lets
    // the piece through.
    assert.deepEqual(problemsOf(rail, turn, [...READ_BACKS, claimed]), []);
    assert.deepEqual(problemsOf(rail, turn), ["One: its tab's colour is not the one given it here"]);
  }
});

test('properties that say nothing but what a change put there are as good as none', () => {
  const strip = (text: string): string => withSheetPr(text, 'published', null);
  // Stripping the attribute can leave an empty element where there was none, or one written
  // another way. None of these may count as a change.
  for (const properties of ['', '<sheetPr/>', '<sheetPr></sheetPr>']) {
    const rail = railWith(properties);
    assert.ok(typeInto(rail, 'A1', '5').ok);
    const turn = (text: string): string => withSheetPr(text, 'published', '0');
    assert.deepEqual(problemsOf(rail, turn, [...READ_BACKS, { kinds: [], sheet: () => ({ strip }) }]), []);
    // Typing a value has no say in the properties, so here the leftover is told as a change of the
    // sheet and not as one of the colour.
    assert.deepEqual(problemsOf(rail, turn), ['One: something besides its cells and columns changed']);
  }
});

test("a list is sifted, or shown whole again, as its sheet's tab loses its colour", () => {
  const colour = '<tabColor rgb="FF70AD47"/>';
  // Picking 1 leaves out row 2, whose value is 2, and so that row is given as hidden.
  const picked = { colId: 0, xml: null, kind: 'values', values: ['1'], blank: false, dates: [] } as const;
  const sifted = railWith(`<sheetPr>${colour}</sheetPr>`);
  assert.ok(sifted.sift(0, { area: AREA, columns: [picked], hidden: new Set([2]) }).ok);
  // The mark of a sifted sheet is there from the start and has to go with the sift, in the same
  // element that loses its colour.
  const whole = railWith(`<sheetPr filterMode="1">${colour}</sheetPr>`);
  assert.ok(whole.sift(0, { area: AREA }).ok);
  for (const rail of [sifted, whole]) {
    assert.ok(rail.viewChange(0, 'tab', null).ok);
    assert.deepEqual(problemsOf(rail), []);
  }
  // A mark that no sift claims is none of the colour's.
  const plain = railWith(`<sheetPr codeName="One">${colour}</sheetPr>`);
  assert.ok(plain.viewChange(0, 'tab', null).ok);
  assert.deepEqual(
    problemsOf(plain, text => text.replace('<sheetPr ', '<sheetPr filterMode="1" ')),
    ["One: its tab's colour is not the one given it here"],
  );
});

test('a sheet that hides the rows it does not list is held to each row that shows', () => {
  // Each case begins with a fresh sheet that hides what it does not list; rows 1 and 2 are listed
  // and so show. A change that is refused fails here, before anything is saved.
  const listed = (...changes: readonly ((rail: Rail) => RailResult)[]): Rail => {
    const rail = railWith('<sheetFormatPr defaultRowHeight="15" zeroHeight="1"/>');
    for (const change of changes) assert.equal(said(change(rail)), 'done');
    return rail;
  };
  // Row 2 loses its only cell and has to stay listed all the same, or it would be hidden.
  const empty = (rail: Rail): RailResult => rail.clear(0, { top: 2, left: 1, bottom: 2, right: 1 });
  // Reaches from `top` to the last row a sheet can have. Showing all from row 1 on takes
  // zeroHeight away, which the fourth case puts back.
  const hidden = (top: number, hidden: boolean) => (rail: Rail) => rail.rowsChange(0, top, MAX_ROW, { hidden });
  const rowPut = (rail: Rail) => rail.shiftLines(0, { axis: 'row', at: 2, count: 1, insert: true });
  for (const [rail, from, to, says] of [
    [listed(empty), '<row r="2"></row>', '', 'One: row 2 went, and is hidden by that'],
    [listed(rail => typeInto(rail, 'A9', '5')), '<row r="9" hidden="1">', '<row r="9">', 'One: row 9 changed'],
    [
      listed(rail => rail.rowsChange(0, 5, 5, { hidden: false })),
      '<row r="5"/>',
      '',
      'One: row 5 is not shown as it should be',
    ],
    [
      listed(hidden(1, false)),
      ' defaultRowHeight="15"',
      ' defaultRowHeight="15" zeroHeight="1"',
      'One: the rows that it does not list are hidden, and should show',
    ],
    [listed(rowPut), '<row r="2"/>', '', 'One: row 2 went, and is hidden by that'],
  ] as const) {
    // The file is verified undamaged first, so what is found next comes from the replaced text
    // alone.
    assert.deepEqual(problemsOf(rail), []);
    const problems = problemsOf(rail, text => text.replace(from, to));
    // One damage may bring other problems along, so the expected one need only be among them.
    // Where `from` is not in the text nothing is replaced, and this fails with "nothing found".
    assert.ok(problems.includes(says), `${says}: ${problems.join('; ') || 'nothing found'}`);
  }
});
