/** Tick boxes as a person has them: on the rows that show, pressed, emptied, and gone with the looks. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { madeSession, sessionOver, shown } from '../../../../test/session.ts';
import { corpusTest } from '../../../../test/shared.ts';
import type { Session } from '../index.ts';

const boxes = (session: Session, refs: string): string =>
  refs
    .split(' ')
    .filter(ref => {
      const row = Number(/\d+$/.exec(ref)![0]);
      const cell = session.prep.reader.rows(0, row, row)[0]?.cells.find(one => one.cell.ref === ref)?.cell;
      return cell !== undefined && session.prep.looks[cell.s]!.tick;
    })
    .join(' ');

test('boxes go on the rows that show, as one change, and stay until the looks are cleared', t => {
  const rows =
    '<row r="1"><c r="A1"><v>1</v></c></row><row r="2" hidden="1"><c r="A2"><v>2</v></c></row><row r="3"><c r="A3"><v>3</v></c></row>';
  const filter =
    '<autoFilter ref="A1:A3"><filterColumn colId="0"><filters><filter val="3"/></filters></filterColumn></autoFilter>';
  const session = madeSession(t, {
    Jobs: `<worksheet><sheetFormatPr defaultRowHeight="15"/><sheetData>${rows}</sheetData>${filter}</worksheet>`,
  });
  const answer = session.ticks(0, 'B1:B3');
  assert.ok(answer.ok, answer.ok ? '' : answer.why);
  assert.equal(boxes(session, 'B1 B2 B3'), 'B1 B3');
  assert.equal(shown(session, 'B3'), 'FALSE');
  assert.deepEqual(
    session.changes().map(({ what }) => what),
    ['Tick boxes put on'],
  );

  session.type(0, 'B3', 'TRUE');
  session.clear(0, 'B3');
  assert.equal(shown(session, 'B3'), '');
  assert.equal(boxes(session, 'B1 B2 B3'), 'B1 B3');
  session.clearLooks(0, 'B1:B3');
  assert.equal(boxes(session, 'B1 B2 B3'), '');
  assert.equal(shown(session, 'B1'), 'FALSE');
});

corpusTest(
  'a workbook with tick boxes of its own: a press turns them, formulas follow, new ones take its number',
  files => {
    const file = files.find(({ name }) => name === '169.xlsx');
    if (!file) return;
    const path = join(mkdtempSync(join(tmpdir(), 'calvora-')), file.name);
    const session = sessionOver(path, file.read());
    const made = (answer: { readonly ok: boolean; readonly why?: string }): void => assert.ok(answer.ok, answer.why);
    assert.equal(boxes(session, 'B3 B4 H60'), 'B3 B4');
    made(session.type(0, 'H60', '=IF(B3,"yes","no")'));
    made(session.type(0, 'B3', 'TRUE'));
    assert.equal(shown(session, 'H60'), 'yes');
    made(session.type(0, 'B3', 'FALSE'));
    assert.equal(shown(session, 'H60'), 'no');
    made(session.ticks(0, 'H61:H62'));
    assert.equal(boxes(session, 'H61 H62'), 'H61 H62');
    assert.deepEqual([...session.overlay.parts.keys()].sort(), ['xl/styles.xml', 'xl/worksheets/sheet1.xml']);
    assert.equal(session.save().saved, true);
    rmSync(dirname(path), { recursive: true });
  },
);
