import assert from 'node:assert/strict';
import { test } from 'node:test';
import { madeRail, said, typeInto } from '../../../../test/rail.ts';
import type { Rail } from '../index.ts';
import type { NameWanted } from './names.ts';

const wanted = (name: string, text: string, more: Partial<NameWanted> = {}): NameWanted => ({
  ...{ name, text, scope: -1, comment: '' },
  ...more,
});

const defined = (...names: readonly string[]): string => `<definedNames>${names.join('')}</definedNames>`;
const element = (name: string, text: string, more = ''): string =>
  `<definedName name="${name}"${more}>${text}</definedName>`;

const RATE = element('Rate', 'One!$B$1');
const SHEETS = { One: { A1: 5, B1: 2, B2: 3, C1: ['A1*Rate', 10] as const }, Two: { A1: 1 } };

/** The list of names as it is written; null where the workbook part is as opened. */
const written = (rail: Rail): string | null => {
  const text = rail.parts().get('xl/workbook.xml')?.text();
  return text === undefined ? null : (/<definedNames>.*<\/definedNames>/s.exec(text)?.[0] ?? '');
};

/** What a cell of the first sheet shows that holds a formula. */
const answer = (rail: Rail, row: number, col: number): unknown =>
  (rail.freshAnswers().get(`0:${row}:${col}`) ?? rail.storedAnswer(0, row, col))?.v;

test('a name changed, taken away and made again is what the formulas that read it come to', () => {
  const rail = madeRail(SHEETS, { names: defined(RATE) });
  const key = 'nm:f:rate|-1';
  const changed = rail.setName(key, wanted('Rate', '=One!$B$2'));
  assert.deepEqual([said(changed), answer(rail, 1, 3)], ['done', 15]);
  assert.equal(written(rail), defined(element('Rate', 'One!$B$2')));

  assert.equal(said(typeInto(rail, 'D1', '=Rate+1')), 'done');
  assert.equal(said(rail.removeName(key)), 'done');
  assert.deepEqual([answer(rail, 1, 3), answer(rail, 1, 4), written(rail)], ['#NAME?', '#NAME?', '']);
  const made = rail.setName(null, wanted(' Rate ', '=7', { comment: 'a\u0001note' }));
  assert.deepEqual([said(made), answer(rail, 1, 3), answer(rail, 1, 4)], ['done', 35, 8]);
  assert.equal(written(rail), defined(element('Rate', '7', ' comment="a_x0001_note"')));

  // The file's own cannot come back beside the one that took its place.
  const [, removed] = rail.list().filter(({ kind }) => kind === 'name');
  assert.match(rail.undoProblem(removed!.id) ?? '', /^There is a name Rate again now/);
  while (rail.list()[0]) assert.equal(rail.undoOrWhy(rail.list()[0]!.id), null);
  assert.equal(rail.parts().size, 0);
});

test('what a name cannot be changed to is refused in a sentence', () => {
  const hidden = element('Kept', '1', ' hidden="1"');
  const rail = madeRail(SHEETS, {
    names: defined(
      hidden,
      element('Local', 'One!$A$1', ' localSheetId="1"'),
      element('_xlnm.Print_Area', 'One!$A$1', ' localSheetId="0"'),
      element('Moves', 'One!A1'),
      RATE,
      element('Twice', 'Rate*2'),
    ),
    after: {
      Two: '<conditionalFormatting sqref="A1"><cfRule type="expression" priority="1"><formula>A1&gt;Twice</formula></cfRule></conditionalFormatting>',
    },
  });
  const set = (key: string | null, one: NameWanted) => said(rail.setName(key, one));
  const [rate, moves, local] = ['nm:f:rate|-1', 'nm:f:moves|-1', 'nm:f:local|1'];
  const cases: readonly (readonly [string, RegExp])[] = [
    [set('nm:f:none|-1', wanted('x', '=1')), /^That name is not in this workbook/],
    [set('nm:f:kept|-1', wanted('Kept', '=1')), /^Kept is kept out of sight/],
    [said(rail.removeName('nm:f:_xlnm.print_area|0')), /^_xlnm\.Print_Area is kept out of sight/],
    [set(null, wanted('a b', '=1')), /no spaces/],
    [set(null, wanted('x', '=1', { scope: 2 })), /^That sheet is not in/],
    [set(null, wanted('MOVES', '=1')), /^There is a name Moves for the whole workbook already/],
    [set(null, wanted('local', '=1', { scope: 1 })), /^There is a name Local for the sheet Two already/],
    [set(null, wanted('x', '=One!A1')), /fixed cells/],
    [set(null, wanted('x', '=1', { comment: 'x'.repeat(256) })), /255 characters/],
    [set(rate, wanted('Rate', '=9')), /^Rate is read by a rule or dropdown on "Two"/],
    [said(rail.removeName('nm:f:twice|-1')), /^Twice is read by a rule .* taking away a name/],
    // Its note changes nothing that anybody reads.
    [set(rate, wanted('Rate', '=One!$B$1', { comment: 'n' })), /^done$/],
    [set(rate, wanted('Rate', '=One!$B$1')), /^done$/],
    // One that could not be typed here keeps what it stands for.
    [set(moves, wanted('Moves', '=One!A1', { comment: 'n' })), /^done$/],
    [set(local, wanted('Other', '=One!$A$1', { scope: 0 })), /^done$/],
  ];
  for (const [at, [got, expected]] of cases.entries()) assert.match(got, expected, String(at));

  const used = madeRail(SHEETS, { names: defined(RATE) });
  assert.match(
    said(used.setName(rate, wanted('Rate', '=One!$B$1', { scope: 1 }))),
    /^Rate is used by 1 formula\. Moving/,
  );
  assert.equal(said(used.setName(rate, wanted('RATE', '=One!$B$1'))), 'done');
  const slicers = { 'xl/slicerCaches/slicerCache1.xml': '<slicerCacheDefinition name="Slicer_A" sourceName="A"/>' };
  const sliced = madeRail(SHEETS, { names: defined(element('Slicer_A', '#N/A')), parts: slicers });
  assert.match(said(sliced.removeName('nm:f:slicer_a|-1')), /^Slicer_A is read by a slicer/);
});

test('names go with rows, columns and sheets, and stand among the others', () => {
  const rail = madeRail(SHEETS, { names: defined(element('Old', 'One!$A$1'), RATE) });
  const insert = (axis: string, at: number) => rail.shiftLines(0, { axis, at, count: 1, insert: true });
  assert.equal(said(rail.removeName('nm:f:old|-1')), 'done');
  assert.equal(said(rail.setName(null, wanted('Mine', '=One!$B$2', { scope: 1 }))), 'done');
  assert.equal(said(insert('row', 1)), 'done');
  assert.equal(said(rail.setName('nm:f:rate|-1', wanted('Rate', '=One!$B$3'))), 'done');
  assert.equal(answer(rail, 2, 3), 15);
  assert.equal(said(rail.renameSheet(0, 'First one')), 'done');
  assert.equal(said(rail.moveSheet(1, 0)), 'done');
  assert.equal(
    written(rail),
    defined(element('Mine', "'First one'!$B$3", ' localSheetId="0"'), element('Rate', "'First one'!$B$3")),
  );
  assert.deepEqual(
    rail.namesNow().map(({ text }) => rail.nameShown(text)),
    ["'First one'!$B$3", "'First one'!$B$3"],
  );
  assert.match(said(rail.deleteSheet(0)), /^The name Rate refers to "First one"/);
  assert.equal(said(insert('col', 2)), 'done');
  assert.equal(answer(rail, 2, 4), 15);
  while (rail.list()[0]) assert.equal(rail.undoOrWhy(rail.list()[0]!.id), null);
  assert.equal(rail.parts().size, 0);
});

test('a name that lines cannot move does not come back after they moved', () => {
  const rail = madeRail(SHEETS, { names: defined(element('Moves', 'One!A1')) });
  const insert = () => rail.shiftLines(0, { axis: 'row', at: 1, count: 1, insert: true });
  assert.match(said(insert()), /Moves/);
  assert.equal(said(rail.removeName('nm:f:moves|-1')), 'done');
  assert.equal(said(insert()), 'done');
  const [, removed] = rail.list();
  assert.match(rail.undoProblem(removed!.id) ?? 'none', /newest first/);
});

test('a sheet copied while a name was changed goes on reading what that said then', () => {
  const rail = madeRail(SHEETS, { names: defined(RATE) });
  const changed = rail.setName('nm:f:rate|-1', wanted('Rate', '=One!$B$2'));
  const copied = rail.copySheet(0, 0);
  assert.ok(changed.ok && changed.entry && copied.ok);
  const answers = () => [0, copied.key].map(sheet => rail.contentAt(sheet, 1, 3).shown?.v);
  assert.deepEqual(answers(), [15, 15]);
  assert.equal(rail.undoOrWhy(changed.entry.id), null);
  assert.deepEqual(answers(), [10, 15]);
});

test('the document’s list of names follows where Excel keeps it', () => {
  const app = (names: readonly string[]): string => {
    const pair = (label: string, count: number) =>
      `<variant><lpstr>${label}</lpstr></variant><variant><i4>${count}</i4></variant>`;
    const titles = ['One', 'Two', ...names].map(name => `<lpstr>${name}</lpstr>`).join('');
    return `<Properties><HeadingPairs><vector size="4" baseType="variant">${pair('Worksheets', 2)}${pair('Named Ranges', names.length)}</vector></HeadingPairs><TitlesOfParts><vector size="${names.length + 2}" baseType="lpstr">${titles}</vector></TitlesOfParts></Properties>`;
  };
  for (const [listed, now] of [
    [['Rate'], app(['Rate', 'x'])],
    [['Other'], undefined],
  ] as const) {
    const rail = madeRail(SHEETS, { names: defined(RATE), parts: { 'docProps/app.xml': app(listed) } });
    assert.equal(said(rail.setName(null, wanted('x', '=One!$B$1'))), 'done');
    assert.equal(rail.parts().get('docProps/app.xml')?.text(), now);
  }
});
