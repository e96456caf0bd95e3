/**
 * The tables of real workbooks take a row, a column, another heading and another formula, and once more after the workbook was
 * closed: each time it is saved as Excel would have it, says the same when it is opened again, and leaves no trace when all is
 * taken back.
 *
 * CALVORA_EVERY=1 takes every workbook that has tables (the usual run takes a share of them) and prints what was refused.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after } from 'node:test';
import { checkersIn, newFaults } from '../scripts/corpus/checked.ts';
import { sentOf, sentOtherwise } from '../scripts/corpus/screens.ts';
import type { Session } from '../src/main/session/index.ts';
import { railOf } from '../src/main/session/steps.ts';
import type { SheetKey, TableRecord } from '../src/xlsx/formula/types.ts';
import { openWorkbook } from '../src/xlsx/read/workbook.ts';
import { why } from './refusals.ts';
import { sessionOver } from './session.ts';
import { corpusFiles, corpusTest } from './shared.ts';

const EVERY = Number(process.env['CALVORA_EVERY'] ?? 16);

const checkers = checkersIn(process.env['CALVORA_SHARED'] ?? '');

const folder = mkdtempSync(join(tmpdir(), 'calvora-'));
after(() => rmSync(folder, { recursive: true, force: true }));

type Place = { readonly sheet: number; readonly table: TableRecord<SheetKey> };

const tablesOf = (session: Session): readonly Place[] =>
  railOf(session)
    .objectsNow()
    .tables.map(table => ({ sheet: Number(table.sheet), table }));

type Change = (session: Session, place: Place, day: number) => { readonly ok: boolean; readonly noted?: string | null };

/** What a person does to a table. One with totals takes its rows above them. */
const CHANGES: { readonly [what: string]: Change } = {
  row: (session, { sheet, table: { area, totalsRows } }, day) =>
    totalsRows > 0
      ? session.shiftLines(sheet, 'row', area.bottom - totalsRows, 1, true)
      : session.type(sheet, { row: area.bottom + 1, col: area.left }, `Day ${day}`),
  column: (session, { sheet, table: { area } }, day) =>
    session.type(sheet, { row: area.top, col: area.right + 1 }, `Day [${day}]`),
  heading: (session, { sheet, table: { area } }, day) =>
    session.type(sheet, { row: area.top, col: area.left }, `Called #${day}`),
  formula: (session, { sheet, table: { area, headerRows } }, day) =>
    session.type(sheet, { row: area.top + headerRows, col: area.right }, `=ROW()*${day}`),
};

const plain = (sentence: string): string =>
  sentence.replace(/"[^"]*"|('[^']*'|[\p{L}\d_.]+)!\$?[A-Z]+\$?\d+|\b[A-Z]{1,3}\d+(:[A-Z]{1,3}\d+)?\b|\d+/gu, '…');

corpusTest('tables of real workbooks live on from day to day', () => {
  const files = ['corpus', 'others', 'dashboards'].flatMap(one => corpusFiles(one));
  const withTables = files.filter(({ read }) => {
    const book = openWorkbook(read());
    return book.ok && book.pkg.names().some(part => part.startsWith('xl/tables/'));
  });
  const taken = new Map<string, number>();
  const count = (what: string): void => void taken.set(what, (taken.get(what) ?? 0) + 1);
  const faults: string[] = [];
  for (const file of withTables.filter((_, at) => at % EVERY === 0)) {
    const { name, path } = file;
    let session = sessionOver(join(folder, name), file.read());
    for (const day of [1, 2]) {
      for (const { part } of tablesOf(session).map(one => one.table)) {
        for (const [what, change] of Object.entries(CHANGES)) {
          // Where it is by now.
          const place = tablesOf(session).find(one => one.table.part === part)!;
          const answer = change(session, place, day);
          // A table says why it does not take in what was typed.
          const says = answer.ok ? answer.noted : why(answer as never);
          count(says ? `${what}: ${plain(says)}` : what);
        }
        count('tables');
      }
      if (session.changes().length === 0) continue;
      const saved = session.save();
      if (!saved.saved) {
        faults.push(`${name}, day ${day}: ${saved.says}`);
        break;
      }
      faults.push(...newFaults(checkers, session.path, path).map(fault => `${name}, day ${day}: ${fault}`));
      const again = sessionOver(join(folder, `again ${name}`), readFileSync(session.path));
      const otherwise = sentOtherwise(sentOf(session.prep), sentOf(again.prep));
      if (otherwise !== null) faults.push(`${name}, day ${day}: opened again, it says otherwise: ${otherwise}`);
      const undone = session.undoAll();
      if (!undone.ok) faults.push(`${name}, day ${day}: ${why(undone as never)}`);
      else if (railOf(session).parts().size > 0) faults.push(`${name}, day ${day}: does not come back to the file`);
      session = again;
    }
  }
  if (EVERY === 1) console.log([...taken].sort(([, a], [, b]) => b - a));
  assert.deepEqual(faults, []);
  assert.ok((taken.get('row') ?? 0) > 0, 'no table took a row');
});
