/** Dropdowns and rules for colours go along with cells copied and filled, in the workbook as it is and saved and opened again. */

import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { sheetXml } from '../../../test/book.ts';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { folderFor, madeSession, sessionOver } from '../../../test/session.ts';
import { rulesOf as colourRulesOf } from '../sheets/givenlooks.ts';
import type { Session } from './index.ts';

const LATER = 'http://schemas.microsoft.com/office/spreadsheetml/2009/9/main';
const RULES = `
  <conditionalFormatting sqref="B2:B3"><cfRule type="expression" dxfId="0" priority="2"><formula>$B2&gt;10</formula></cfRule></conditionalFormatting>
  <conditionalFormatting sqref="D1"><cfRule type="cellIs" dxfId="0" priority="1" operator="lessThan"><formula>0</formula></cfRule></conditionalFormatting>
  <dataValidations count="2">
    <dataValidation type="list" allowBlank="1" showErrorMessage="1" sqref="A2:A3"><formula1>"Tea,Jam"</formula1></dataValidation>
    <dataValidation type="whole" operator="greaterThan" allowBlank="1" showErrorMessage="1" sqref="B2:B3"><formula1>LEN(A2)</formula1></dataValidation>
  </dataValidations>
  <extLst><ext uri="{CCE6A557-97BC-4b89-ADB6-D9C93CAAB3DF}" xmlns:x14="${LATER}"><x14:dataValidations count="1" xmlns:xm="http://schemas.microsoft.com/office/excel/2006/main"><x14:dataValidation type="list" showErrorMessage="1"><x14:formula1><xm:f>Lists!$A$1:$A$2</xm:f></x14:formula1><xm:sqref>C2:C3</xm:sqref></x14:dataValidation></x14:dataValidations></ext></extLst>`;
const STYLES =
  '<styleSheet xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"><fonts count="1"><font><sz val="11"/><name val="Calibri"/></font></fonts><fills count="1"><fill><patternFill patternType="none"/></fill></fills><borders count="1"><border/></borders><cellXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellXfs><dxfs count="1"><dxf><font><color rgb="FFFF0000"/></font></dxf></dxfs></styleSheet>';

const listOf = (t: Parameters<typeof folderFor>[0]): Session =>
  madeSession(
    t,
    {
      List: sheetXml({ A1: 'Item', B1: 'Count', A2: 'Tea', B2: 11, C2: 'x', A3: 'Jam', B3: 12, C3: 'y' }, RULES),
      Lists: { A1: 'x', A2: 'y' },
      Other: { A1: 1 },
    },
    { parts: { 'xl/styles.xml': STYLES } },
  );

/** Whether what a cell holds turns it red. */
const isRed = (session: Session, sheet: number, row: number, col: number): boolean =>
  colourRulesOf(session.prep, sheet)?.forRows(row, row).has(`${row}:${col}`) ?? false;

const saidTo = (session: Session, ref: string, text: string, sheet = 0): string => {
  const answer = session.type(sheet, cellNamed(ref), text);
  return answer.ok ? 'taken' : answer.why;
};

const partOf = (session: Session, sheet: number): string => {
  const { book } = session.prep;
  return new TextDecoder().decode(book.pkg.read(book.sheets[sheet]!.part!));
};
const cellsOf = (session: Session, sheet: number): readonly string[] =>
  Array.from(partOf(session, sheet).matchAll(/sqref="([^"]+)"|<xm:sqref>([^<]+)/g), ([, own, later]) => own ?? later!);

/** The session, and one over what it saves. */
function both(t: Parameters<typeof folderFor>[0], session: Session): readonly Session[] {
  const saved = session.save();
  assert.match(saved.says ?? '', /^Saved /, JSON.stringify(saved));
  return [session, sessionOver(join(folderFor(t), 'again.xlsx'), readFileSync(session.path))];
}

test('a list gets ten rows by copying and ten by filling: all are checked and coloured, by one rule each', t => {
  const made = listOf(t);
  const copied = made.copy(0, blockNamed('A3:C3'));
  assert.ok(copied.ok && made.paste(0, blockNamed('A4:C13'), { text: copied.text }).ok);
  assert.ok(made.autofill(0, blockNamed('A13:C13'), blockNamed('A13:C23')).ok);
  for (const session of both(t, made)) {
    assert.deepEqual(cellsOf(session, 0), ['B2:B23', 'D1', 'A2:A23', 'B2:B23', 'C2:C23']);
    for (const row of [4, 13, 14, 23]) {
      assert.match(saidTo(session, `A${row}`, 'Ham'), /takes only an entry from its list: Tea, Jam/);
      assert.match(saidTo(session, `C${row}`, 'z'), /takes only an entry from its list: x, y/);
      assert.match(saidTo(session, `B${row}`, '3'), /only takes whole numbers more than 3/);
      assert.ok(session.type(0, cellNamed(`B${row}`), '40').ok);
      assert.ok(isRed(session, 0, row, 2));
      assert.ok(session.type(0, cellNamed(`B${row}`), '4').ok);
      assert.ok(!isRed(session, 0, row, 2));
    }
  }
});

const WHOLE = {
  ...{ type: 'whole', operator: 'greaterThan', value1: '5', value2: '', allowBlank: true, showError: true },
  ...{ errorStyle: 'stop', errorTitle: '', error: '', showInput: false, promptTitle: '', prompt: '' },
  showDropDown: false,
};

test('a rule over a whole column is one on its copy too, past what is used of it', t => {
  const rules =
    '<conditionalFormatting sqref="B1:B1048576"><cfRule type="expression" dxfId="0" priority="1"><formula>B1&gt;9</formula></cfRule></conditionalFormatting>' +
    '<dataValidations count="1"><dataValidation type="list" allowBlank="1" showErrorMessage="1" sqref="B1:B1048576"><formula1>"9,10"</formula1></dataValidation></dataValidations>';
  const made = madeSession(
    t,
    { List: sheetXml({ B2: 9 }, rules), Other: { A1: 1 } },
    { parts: { 'xl/styles.xml': STYLES } },
  );
  const copy = made.copy(0, blockNamed('B1:B1048576'));
  assert.ok(copy.ok && made.paste(0, blockNamed('D1'), { text: copy.text }).ok);
  assert.ok(made.paste(1, blockNamed('C1'), { text: copy.text }).ok);
  for (const session of both(t, made)) {
    assert.deepEqual(cellsOf(session, 0), ['B1:B1048576 D1:D1048576', 'B1:B1048576 D1:D1048576']);
    assert.deepEqual(cellsOf(session, 1), ['C1:C1048576', 'C1:C1048576']);
  }
});

test('rules that read names of their own sheet read them on another one too', t => {
  const rules =
    '<conditionalFormatting sqref="B2"><cfRule type="expression" dxfId="0" priority="1"><formula>B2&gt;Most</formula></cfRule></conditionalFormatting>' +
    '<dataValidations count="1"><dataValidation type="list" allowBlank="1" showErrorMessage="1" sqref="A2"><formula1>Items</formula1></dataValidation></dataValidations>';
  const own = (name: string, text: string): string =>
    `<definedName name="${name}" localSheetId="0">${text}</definedName>`;
  const made = madeSession(
    t,
    { List: sheetXml({ A2: 'Tea', B2: 11, D1: 10, E1: 'Tea', E2: 'Jam' }, rules), Other: { A1: 1 } },
    {
      parts: { 'xl/styles.xml': STYLES },
      names: `<definedNames>${own('Items', 'List!$E$1:$E$2')}${own('Most', 'List!$D$1')}</definedNames>`,
    },
  );
  const copy = made.copy(0, blockNamed('A2:B2'));
  assert.ok(copy.ok && made.paste(1, blockNamed('A5'), { text: copy.text }).ok);
  for (const session of both(t, made)) {
    assert.equal(isRed(session, 1, 5, 2), true);
    assert.deepEqual([saidTo(session, 'A5', 'Jam', 1), saidTo(session, 'A5', 'Gin', 1) === 'taken'], ['taken', false]);
  }
});

test('cells that are copied over lose their own rules, and those on another sheet get the rule once', t => {
  type Step = (session: Session) => { readonly ok: boolean };
  const pasted =
    (from: string, sheet: number, to: string, how = 'all', source = 0): Step =>
    session => {
      const copied = session.copy(source, blockNamed(from));
      return copied.ok ? session.paste(sheet, blockNamed(to), { text: copied.text, how }) : copied;
    };
  const cases: readonly (readonly [steps: readonly Step[], list: readonly string[], other: readonly string[]])[] = [
    [[pasted('B1', 0, 'B3')], ['B2', 'D1', 'A2:A3', 'B2', 'C2:C3'], []],
    [[pasted('E1:E2', 0, 'C2')], ['B2:B3', 'D1', 'A2:A3', 'B2:B3'], []],
    [[pasted('A2:C3', 0, 'A4', 'values')], ['B2:B3', 'D1', 'A2:A3', 'B2:B3', 'C2:C3'], []],
    [[pasted('A2:C3', 0, 'A4', 'formats')], ['B2:B5', 'D1', 'A2:A3', 'B2:B3', 'C2:C3'], []],
    [[pasted('A2:A3', 0, 'E5', 'transposed')], ['B2:B3', 'D1', 'A2:A3 E5:F5', 'B2:B3', 'C2:C3'], []],
    [
      [pasted('A2:C2', 2, 'A5'), pasted('A3:C3', 2, 'A6:C9')],
      ['B2:B3', 'D1', 'A2:A3', 'B2:B3', 'C2:C3'],
      ['B5:B9', 'A5:A9', 'B5:B9', 'C5:C9'],
    ],
    // Upwards, each cell takes the rule of the one that it came from.
    [
      [session => session.autofill(0, blockNamed('A3:A4'), blockNamed('A1:A4'))],
      ['B2:B3', 'D1', 'A3 A1', 'B2:B3', 'C2:C3'],
      [],
    ],
    // Rows put in take the rules along, and so does a copy of the sheet.
    [
      [pasted('A3:C3', 0, 'A4'), session => session.shiftLines(0, 'row', 1, 1, true)],
      ['B3:B5', 'D2', 'A3:A5', 'B3:B5', 'C3:C5'],
      [],
    ],
    [
      [pasted('A3:C3', 0, 'A4'), session => session.copySheet(0), session => session.moveSheet('n1', 2)],
      ['B2:B4', 'D1', 'A2:A4', 'B2:B4', 'C2:C4'],
      ['B2:B4', 'D1', 'A2:A4', 'B2:B4', 'C2:C4'],
    ],
    // A rule of the extension stays the last.
    [
      [session => session.setEntryRule(0, blockNamed('E5'), WHOLE)],
      ['B2:B3', 'D1', 'A2:A3', 'B2:B3', 'E5', 'C2:C3'],
      [],
    ],
    [
      [session => session.setEntryRule(2, blockNamed('E5'), WHOLE), pasted('E5', 0, 'E6', 'all', 2)],
      ['B2:B3', 'D1', 'A2:A3', 'B2:B3', 'E6', 'C2:C3'],
      ['E5'],
    ],
    [[session => session.fill(0, blockNamed('A3:C5'), 'down')], ['B2:B5', 'D1', 'A2:A5', 'B2:B5', 'C2:C5'], []],
    [
      [session => session.autofill(0, blockNamed('D1:D2'), blockNamed('D1:D6'))],
      ['B2:B3', 'D1 D3 D5', 'A2:A3', 'B2:B3', 'C2:C3'],
      [],
    ],
    [
      [session => session.autofill(0, blockNamed('B3:B5'), blockNamed('B1:B5'))],
      ['B3', 'D1', 'A2:A3', 'B3', 'C2:C3'],
      [],
    ],
    [
      [session => session.drag(0, blockNamed('A2:B3'), blockNamed('A9'), { copy: true })],
      ['B2:B3 B9:B10', 'D1', 'A2:A3 A9:A10', 'B2:B3 B9:B10', 'C2:C3'],
      [],
    ],
    [
      [session => session.copyLook(0, blockNamed('B2'), 0, blockNamed('F1:F4'))],
      ['B2:B3 F1:F4', 'D1', 'A2:A3', 'B2:B3', 'C2:C3'],
      [],
    ],
  ];
  for (const [number, [steps, list, other]] of cases.entries()) {
    const made = listOf(t);
    for (const step of steps) assert.ok(step(made).ok, `case ${number}`);
    for (const session of both(t, made)) {
      assert.deepEqual([cellsOf(session, 0), cellsOf(session, 2)], [list, other], `case ${number}`);
    }
    while (made.changes().length > 0) assert.ok(made.undo(made.changes()[0]!.id).ok);
    assert.equal(made.rail?.parts().size, 0, `case ${number}`);
  }
});

test('a copy taken back before newer ones leaves no rule behind, and gives back those it took', t => {
  const copied = (session: Session, from: string, to: string): void => {
    const copy = session.copy(0, blockNamed(from));
    assert.ok(copy.ok && session.paste(0, blockNamed(to), { text: copy.text }).ok);
  };
  const made = listOf(t);
  copied(made, 'A3:C3', 'A4');
  copied(made, 'A3:C3', 'A5');
  copied(made, 'E9:G9', 'A2');
  assert.deepEqual(cellsOf(made, 0), ['B3:B5', 'D1', 'A3:A5', 'B3:B5', 'C3:C5']);
  const [emptied, second, first] = made.changes().map(({ id }) => id);
  assert.ok(made.undo(first!).ok);
  for (const session of both(t, made)) {
    assert.deepEqual(cellsOf(session, 0), ['B3 B5', 'D1', 'A3 A5', 'B3 B5', 'C3 C5']);
  }
  assert.ok(made.undo(emptied!).ok);
  assert.deepEqual(cellsOf(made, 0), ['B2:B3 B5', 'D1', 'A2:A3 A5', 'B2:B3 B5', 'C2:C3 C5']);
  assert.ok(made.undo(second!).ok);
  assert.equal(made.rail?.parts().size, 0);

  // What was copied over a rule away has it again.
  copied(made, 'E9:G9', 'A2');
  copied(made, 'A3', 'A7');
  assert.ok(made.undo(made.changes()[1]!.id).ok);
  for (const session of both(t, made)) {
    const cells = ['D1', 'A2:A3 A7', 'B2:B3', 'B2:B3', 'C2:C3'];
    assert.deepEqual(cellsOf(session, 0).toSorted(), cells.toSorted());
    assert.match(saidTo(session, 'C2', 'z'), /takes only an entry from its list: x, y/);
  }
});

test('a copied dropdown stays when the column that it was copied from goes, and all that Excel kept with it', t => {
  const made = listOf(t);
  const copied = made.copy(0, blockNamed('C3'));
  assert.ok(copied.ok && made.paste(0, blockNamed('F3'), { text: copied.text }).ok);
  assert.ok(made.shiftLines(0, 'col', 3, 1, false).ok);
  for (const session of both(t, made)) {
    assert.match(saidTo(session, 'E3', 'z'), /takes only an entry from its list: x, y/);
  }
});
