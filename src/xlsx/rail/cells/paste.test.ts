import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cellsOfPart, madeRail, typeInto } from '../../../../test/rail.ts';
import { why } from '../../../../test/refusals.ts';
import { parseRange, parseRef } from '../../read/sheet.ts';
import type { Rail } from '../index.ts';
import type { PasteItem } from './paste.ts';

const VALUE = (v: number): PasteItem => ({ value: { kind: 'n', v } });

/** What a cell holds now, shortly. */
function held(rail: Rail, ref: string, sheet = 0): unknown {
  const { row, col } = parseRef(ref)!;
  const cell = rail.contentAt(sheet, row, col);
  if (cell.why !== undefined) return cell.why;
  return cell.value.kind === 'f' ? `=${cell.value.text}` : cell.value.v;
}

const moved = (rail: Rail, from: string, to: string) => {
  const { row, col } = parseRef(to)!;
  return rail.move(0, parseRange(from)!, row, col);
};

test('a paste is one change that gives back what it went over', () => {
  const rail = madeRail({ One: { A1: 1, B1: ['=A1*2', 2], A2: 'kept' } });
  typeInto(rail, 'A2', 'typed');
  const answer = rail.paste(0, 1, 1, [[VALUE(1)], [VALUE(7), null, VALUE(8)]]);
  assert.ok(answer.ok);
  assert.deepEqual([answer.entry.ref, answer.entry.how, answer.recalculated], ['A1:C2', 'all', 1]);
  // A value that the cell has already makes its entry too.
  assert.equal(rail.list().filter(entry => entry.group === answer.entry.id).length, 3);
  assert.deepEqual(
    ['A1', 'A2', 'C2'].map(ref => held(rail, ref)),
    [1, 7, 8],
  );

  // Another paste over it, the first taken back under it: nothing of the first comes again, but what was typed before.
  const second = rail.paste(0, 2, 1, [[VALUE(9)]]);
  assert.ok(second.ok && rail.undo(answer.entry.id));
  assert.deepEqual(
    ['A2', 'C2'].map(ref => held(rail, ref)),
    [9, null],
  );
  rail.undo(second.entry.id);
  assert.equal(held(rail, 'A2'), 'typed');
  rail.undo(rail.list()[0]!.id);
  assert.deepEqual([...rail.parts()], []);
});

test('what is typed or formatted over a paste gives the pasted back', () => {
  const rail = madeRail({ One: { A1: 1 } });
  const A1 = parseRange('A1')!;
  rail.format(0, parseRange('C9')!, 'bold', true);
  assert.ok(rail.paste(0, 1, 1, [[{ ...VALUE(5), need: rail.needOf(0, 9, 3) }]]).ok);
  const bold = () => rail.showsAll(0, A1, 'bold', true);
  // Also what the file itself had there is a change of what was pasted.
  for (const value of [7, 1]) {
    assert.ok(typeInto(rail, 'A1', String(value)).ok);
    assert.equal(held(rail, 'A1'), value);
    rail.undo(rail.list()[0]!.id);
    assert.equal(held(rail, 'A1'), 5);
  }
  assert.ok(rail.format(0, A1, 'bold', false).ok);
  assert.equal(bold(), false);
  rail.undo(rail.list()[0]!.id);
  assert.equal(bold(), true);
});

test('dates of the strict dialect and damaged numbers are copied and moved as they show', () => {
  const rail = madeRail({
    One: {
      A1: { xml: '<c r="A1" s="1" t="d"><v>2024-01-15</v></c>' },
      B1: { xml: '<c r="B1"><v>abc</v></c>' },
      C1: { xml: '<c r="C1" t="s"/>' },
    },
  });
  assert.deepEqual(
    ['A1', 'B1', 'C1'].map(ref => held(rail, ref)),
    [45306, 'abc', null],
  );
  assert.ok(moved(rail, 'A1:C1', 'A5').ok);
  assert.match(
    cellsOfPart(rail)!,
    /<c r="A5" s="1"><v>45306<\/v><\/c><c r="B5" t="inlineStr"><is><t>abc<\/t><\/is><\/c><\/row>/,
  );
});

test('what cannot be pasted is refused in a sentence, and nothing of it stands', () => {
  const rail = madeRail(
    { One: { A1: 1, B5: ['=A1', 1] } },
    {
      after: {
        One: '<mergeCells><mergeCell ref="D1:E1"/></mergeCells><dataValidations><dataValidation type="whole" errorStyle="warning" showErrorMessage="1" sqref="G1"><formula1>1</formula1><formula2>9</formula2></dataValidation></dataValidations>',
      },
    },
  );
  const row = (count: number): PasteItem[] => Array.from({ length: count }, () => VALUE(1));
  const cases: readonly (readonly [top: number, left: number, rows: (PasteItem | null)[][], sentence: RegExp])[] = [
    [1, 1, [], /^There is nothing to paste\.$/],
    [1_048_576, 1, [row(1), row(1)], /^That would go past the edge of the sheet: 2 rows by 1 column from A1048576\.$/],
    [
      1,
      1,
      [...Array.from({ length: 400 }, () => row(1000)), row(1)],
      /^That is 401,000 cells\. This app pastes up to 400,000 at a time\.$/,
    ],
    [1, 4, [row(2)], /^E1 is covered by the merged cell D1\. Separate the joined cells first\.$/],
    [1, 7, [[{ input: '12' }]], /./],
    [9, 1, [[{ value: { kind: 'f', text: 'INDIRECT("A1")' } }]], /So nothing is pasted\.$/],
  ];
  for (const [top, left, rows, sentence] of cases) assert.match(why(rail.paste(0, top, left, rows)) ?? '', sentence);
  assert.deepEqual(rail.list(), []);
  // The same value copied from this app's own cells is not held to the rule.
  assert.equal(why(rail.paste(0, 1, 7, [[VALUE(12)]])), null);
});

test("another program's text is read as typing reads it, a copied look goes whole", () => {
  const rail = madeRail({ One: { A1: 0.5 } });
  rail.format(0, parseRange('A1')!, 'bold', true);
  const need = rail.needOf(0, 1, 1);
  assert.ok(
    rail.paste(0, 3, 1, [[{ input: '12%' }, { input: '=A1*2' }, { need }, { input: '', need }]], { how: 'text' }).ok,
  );
  assert.deepEqual(
    ['A3', 'B3', 'C3'].map(ref => held(rail, ref)),
    [0.12, '=A1*2', null],
  );
  assert.equal(rail.showsAll(0, parseRange('C3:D3')!, 'bold', true), true);
  assert.match(cellsOfPart(rail) ?? '', /<f>A1\*2<\/f><v>1<\/v>/);
});

test('a block is pasted over some of the formulas that Excel keeps as one, and they come back', () => {
  const run = (ref: string, rest: string) => ({ xml: `<c r="${ref}"><f t="shared" si="0"${rest}</f><v>2</v></c>` });
  const rail = madeRail({
    One: { A1: 1, A2: 1, A3: 1, B1: run('B1', ' ref="B1:B3">A1*2'), B2: run('B2', '>'), B3: run('B3', '>') },
  });
  const formula = (row: number) => [{ value: { kind: 'f', text: `A${row}*3` } }] as const;
  const formulas = () => [...(cellsOfPart(rail) ?? '').matchAll(/<f[^>]*>([^<]*)/g)].map(([, text]) => text);
  const pasted = rail.paste(0, 1, 2, [formula(1), [null], formula(3)]);
  assert.ok(pasted.ok);
  assert.deepEqual(formulas(), ['A1*3', 'A2*2', 'A3*3']);
  assert.ok(rail.clear(0, parseRange('B1:B2')!).ok);
  assert.deepEqual(formulas(), ['A3*3']);
  assert.equal(rail.undo(pasted.entry.id), true);
  assert.deepEqual(formulas(), ['A3*2']);
  for (const { id } of rail.list()) rail.undo(id);
  assert.equal(rail.parts().size, 0);
});

test('copied rows and columns give their size, or that they have none', () => {
  const rail = madeRail({ One: { A1: 1, A5: 2 } });
  rail.rowsChange(0, 5, 5, { height: 30 });
  rail.width(0, 3, 40);
  const line = (axis: 'row' | 'col', at: number, from: number) => [{ axis, at, like: rail.lineNow(0, axis, from) }];
  const size = (axis: 'row' | 'col', at: number) => rail.lineNow(0, axis, at).size;
  const [height, width] = [size('row', 5), size('col', 3)];
  assert.ok(rail.paste(0, 1, 1, [[VALUE(2)]], { lines: [...line('row', 1, 5), ...line('col', 1, 3)] }).ok);
  assert.deepEqual([size('row', 1), size('col', 1)], [height, width]);
  assert.ok(rail.paste(0, 1, 1, [[VALUE(2)]], { lines: [...line('row', 1, 7), ...line('col', 1, 7)] }).ok);
  assert.equal(size('row', 1), null);
  assert.notEqual(size('col', 1), width);
});

test('cells cut and pasted take every formula that reads them along', () => {
  const made = () =>
    madeRail({
      One: { A1: 1, A2: ['=A1+1', 2], A3: 3, C1: ['=SUM(A1:A3)', 6], C2: ['=A12', 0], C3: ['=A2', 2] },
      Two: { A1: ['=One!A1', 1], A2: ['=SUM(One!A1:A4)', 6] },
    });
  const rail = made();
  const answer = moved(rail, 'A1:A3', 'A11');
  assert.ok(answer.ok, why(answer) ?? '');
  assert.deepEqual(
    ['A1', 'A11', 'A12', 'C1', 'C2', 'C3'].map(ref => held(rail, ref)),
    [null, 1, '=A11+1', '=SUM(A11:A13)', '=#REF!', '=A12'],
  );
  assert.deepEqual([held(rail, 'A1', 1), held(rail, 'A2', 1)], ['=One!A11', '=SUM(One!A1:A4)']);
  assert.equal(rail.undoProblem(answer.entry.id), null);
  rail.undo(answer.entry.id);
  assert.deepEqual([...rail.parts()], []);

  // Down by one row: only the first cell is left behind.
  const near = made();
  assert.ok(moved(near, 'A1:A2', 'A2').ok);
  assert.deepEqual(
    ['A1', 'A2', 'A3'].map(ref => held(near, ref)),
    [null, 1, '=A2+1'],
  );

  // Rows put in before: formulas are found where they now stand.
  const shifted = made();
  assert.ok(shifted.shiftLines(0, { axis: 'row', at: 1, count: 2, insert: true }).ok);
  shifted.renameSheet(0, 'Renamed');
  const after = moved(shifted, 'A3', 'B3');
  assert.ok(after.ok, why(after) ?? '');
  assert.deepEqual(
    ['B3', 'A4', 'C3'].map(ref => held(shifted, ref)),
    [1, '=B3+1', '=SUM(A3:A5)'],
  );
  assert.equal(held(shifted, 'A1', 1), '=One!B3');
});

test('what moved cells leave behind is one emptied block, which goes with the move whatever came after it', () => {
  const rail = madeRail({ One: { A1: 1, B1: 2, A2: 3, B2: ['=A1*2', 2] } });
  typeInto(rail, 'A2', '30');
  const answer = moved(rail, 'A1:B2', 'B2');
  assert.ok(answer.ok);
  const members = rail.list().filter(entry => entry.group === answer.entry.id);
  assert.deepEqual(members.map(entry => `${entry.kind} ${entry.ref}`).sort(), [
    'clear A1:B2',
    ...['A2', 'B2', 'B3', 'C2', 'C3'].map(ref => `value ${ref}`),
  ]);
  const all = (): unknown[] => ['A1', 'B1', 'A2', 'B2', 'C2', 'B3', 'C3'].map(ref => held(rail, ref));
  const landed = [null, null, null, 1, 2, 30, '=B2*2'];
  assert.deepEqual(all(), landed);

  // Typed where a cell was, and taken back: the cell does not come again.
  typeInto(rail, 'A1', '7');
  rail.undo(rail.list()[0]!.id);
  assert.deepEqual(all(), landed);

  // Emptied again with a larger block: what that took away comes back with it.
  const over = rail.clear(0, parseRange('A1:C3')!);
  assert.ok(over.ok && over.entry);
  assert.deepEqual(all(), [null, null, null, null, null, null, null]);
  rail.undo(over.entry.id);
  assert.deepEqual(all(), landed);

  // The move taken back under it.
  assert.ok(rail.clear(0, parseRange('A1:C3')!).ok && rail.undo(answer.entry.id));
  const left = rail.list().filter(entry => entry.kind === 'clear');
  assert.equal(left.length, 1);
  rail.undo(left[0]!.id);
  assert.deepEqual(all(), [1, 2, 30, '=A1*2', null, null, null]);
  rail.undoAll();
  assert.deepEqual([...rail.parts()], []);
});

test('a cell that only had a look goes with the cells moved', () => {
  const rail = madeRail({ One: { A1: 1, B1: { xml: '<c r="B1" s="1"/>' }, C1: 2 } });
  assert.ok(moved(rail, 'A1:B1', 'A5').ok);
  assert.match(cellsOfPart(rail)!, /^<row r="1"><c r="C1"><v>2<\/v><\/c><\/row><row r="5">.*<c r="B5" s="1"\/>/);
});

test('cells moved onto another sheet are read there', () => {
  const rail = madeRail({
    One: { A2: 2, A3: ['=B1', 5], B1: 5, C1: ['=SUM(A2:A6)', 7], C2: ['=A2', 2], C3: ['=SUM(E1:E9)', 0], E5: 1 },
    'The other': { A1: ['=D1', 0] },
  });
  assert.match(
    why(rail.moveAcross(0, parseRange('E5')!, 1, 1, 5)) ?? '',
    /^The formula in One!C3 reads a block these cells cut/,
  );
  assert.ok(rail.moveAcross(0, parseRange('A2:A3')!, 1, 1, 4).ok);
  assert.deepEqual(
    ['A2', 'C1', 'C2'].map(ref => held(rail, ref)),
    [null, '=SUM(A4:A6)', "='The other'!D1"],
  );
  assert.deepEqual(
    ['D1', 'D2', 'A1'].map(ref => held(rail, ref, 1)),
    [2, '=One!B1', '=#REF!'],
  );
});

test('a formula moved to another sheet keeps the names of its own, and stays where one means something else', () => {
  const names = [
    ['Rate" localSheetId="0', 'One!$A$1'],
    ['Rate', 'Two!$A$1'],
    ['Share', 'One!$A$1'],
    ['Share" localSheetId="1', 'Two!$A$1'],
    ['Twice" localSheetId="0', '_xlfn.LAMBDA(_xlpm.x,_xlpm.x*2)'],
    ['Sum" localSheetId="0', 'One!$A$1'],
  ].map(([name, text]) => `<definedName name="${name}">${text}</definedName>`);
  const rail = madeRail(
    {
      One: { A1: 2, B1: ['=Rate', 2], B2: ['=One!Rate', 2], B3: ['=Share', 2], B4: ['=Twice(SUM(Sum,1))', 6] },
      Two: { A1: 9 },
    },
    { names: `<definedNames>${names.join('')}</definedNames>` },
  );
  const moved = (ref: string): string | null => why(rail.moveAcross(0, parseRange(ref)!, 1, 5, 5));
  assert.equal(moved('B1'), null);
  assert.equal(held(rail, 'E5', 1), '=One!Rate');
  assert.match(moved('B3') ?? '', /uses the name "Share", which means something else on the other sheet\./);
  assert.equal(moved('B2'), null);
  assert.equal(held(rail, 'E5', 1), '=One!Rate');
  assert.equal(moved('B4'), null);
  assert.equal(held(rail, 'E5', 1), '=One!Twice(SUM(One!Sum,1))');
});

test('what stands beside cells keeps them where they are', () => {
  const ext = (rule: string) =>
    `<extLst><ext uri="{78C0D931-6437-407d-A8EE-F0AAD7539E65}" xmlns:x14="http://schemas.microsoft.com/office/spreadsheetml/2009/9/main">${rule}</ext></extLst>`;
  const cases: readonly (readonly [after: string, sentence: RegExp])[] = [
    ['<mergeCells><mergeCell ref="A2:B2"/></mergeCells>', /^A2:B2 is a merged area/],
    [
      '<conditionalFormatting sqref="A2"><cfRule type="expression" priority="1"><formula>B2&gt;1</formula></cfRule></conditionalFormatting>',
      /^A2 has a rule that colours cells, and that reads/,
    ],
    ['<hyperlinks><hyperlink ref="A5" location="One!A9"/></hyperlinks>', /^A5 has a link\. Moving cells over one/],
    [
      ext(
        '<x14:sparklineGroups><x14:sparklineGroup><x14:sparklines><x14:sparkline><xm:f>One!J1:J3</xm:f><xm:sqref>A5</xm:sqref></x14:sparkline></x14:sparklines></x14:sparklineGroup></x14:sparklineGroups>',
      ),
      /^A5 has a sparkline, which these cells would go over/,
    ],
    [
      '<conditionalFormatting sqref="J1"><cfRule type="expression" priority="1"><formula>A2&gt;1</formula></cfRule></conditionalFormatting>',
      /^A rule on "One" \(one that colours/,
    ],
  ];
  for (const [after, sentence] of cases) {
    const rail = madeRail({ One: { A2: 1 } }, { after: { One: after } });
    assert.match(why(moved(rail, 'A2', 'A5')) ?? 'moved', sentence);
    assert.deepEqual(rail.list(), []);
  }
});

test('a pasted look stands where it says something, whatever is taken back under it', () => {
  const rail = madeRail({ One: { A1: 1, A2: 2 } });
  const plain = rail.needOf(0, 9, 9);
  const formats = () => rail.list().filter(({ kind }) => kind === 'format').length;
  const item = { ...VALUE(7), need: plain };
  const quiet = rail.paste(0, 1, 1, [[item], [item]]);
  assert.ok(quiet.ok);
  assert.equal(formats(), 0);

  const bold = rail.format(0, parseRange('A1:B2')!, 'bold', true);
  assert.ok(bold.ok);
  assert.ok(rail.paste(0, 1, 1, [[item]]).ok);
  assert.equal(formats(), 2);
  const isBold = (row: number, col: number) => rail.needOf(0, row, col).font?.bold === true;
  assert.deepEqual([isBold(1, 1), isBold(2, 1)], [false, true]);
});
