/** Tick boxes as a person has them: on the rows that show, pressed, emptied, and gone with the looks. */

import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { blockNamed, cellNamed } from '../../../../test/places.ts';
import { madeSession, sessionOver, shown } from '../../../../test/session.ts';
import { corpusTest } from '../../../../test/shared.ts';
import { parseRef } from '../../../xlsx/read/sheet.ts';
import type { Session } from '../index.ts';
import { railOf } from '../steps.ts';

const PART = 'xl/worksheets/sheet1.xml';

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
  const answer = session.ticks(0, blockNamed('B1:B3'));
  assert.ok(answer.ok, answer.ok ? '' : answer.why);
  assert.equal(boxes(session, 'B1 B2 B3'), 'B1 B3');
  assert.equal(shown(session, 'B3'), 'FALSE');
  assert.deepEqual(
    session.changes().map(({ what }) => what),
    ['Tick boxes put on'],
  );

  session.type(0, cellNamed('B3'), 'TRUE');
  session.clear(0, blockNamed('B3'));
  assert.equal(shown(session, 'B3'), '');
  assert.equal(boxes(session, 'B1 B2 B3'), 'B1 B3');
  session.clearLooks(0, blockNamed('B1:B3'));
  assert.equal(boxes(session, 'B1 B2 B3'), '');
  assert.equal(shown(session, 'B1'), 'FALSE');
});

test('a tick box and the marks for a locked sheet go along with their cell, made here or in the file', t => {
  const made = madeSession(t, { Jobs: { A1: 'Job', A2: 1 } });
  const looks = (session: Session, ref: string): unknown[] => {
    const { row, col } = parseRef(ref)!;
    const rail = railOf(session);
    return (['tick', 'locked', 'hidden'] as const).map(mark =>
      rail.state.ask.showsFormat(rail.state, PART, row, col, mark, true),
    );
  };
  made.ticks(0, blockNamed('B2'));
  made.format(0, blockNamed('B2'), 'locked', false);
  made.format(0, blockNamed('B2'), 'hidden', true);
  assert.ok(made.save().saved);
  const path = join(dirname(made.path), 'Again.xlsx');
  for (const session of [made, sessionOver(path, readFileSync(made.path))]) {
    const copied = session.copy(0, blockNamed('B2'));
    assert.ok(copied.ok && session.paste(0, blockNamed('D2'), { text: copied.text }).ok);
    assert.ok(session.drag(0, blockNamed('B2'), blockNamed('F2')).ok);
    for (const ref of ['D2', 'F2']) assert.deepEqual(looks(session, ref), [true, false, true], ref);
    assert.deepEqual(looks(session, 'B2'), [false, true, false]);
    assert.equal(boxes(session, 'B2 D2 F2'), 'D2 F2');
    assert.ok(session.save().saved);
  }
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
    made(session.type(0, cellNamed('H60'), '=IF(B3,"yes","no")'));
    made(session.type(0, cellNamed('B3'), 'TRUE'));
    assert.equal(shown(session, 'H60'), 'yes');
    made(session.type(0, cellNamed('B3'), 'FALSE'));
    assert.equal(shown(session, 'H60'), 'no');
    made(session.ticks(0, blockNamed('H61:H62')));
    assert.equal(boxes(session, 'H61 H62'), 'H61 H62');
    assert.deepEqual([...session.overlay.parts.keys()].sort(), ['xl/styles.xml', 'xl/worksheets/sheet1.xml']);
    assert.equal(session.save().saved, true);
    rmSync(dirname(path), { recursive: true });
  },
);
