/**
 * What a person does to a list, done to the real ones: sorted by two columns, sifted by a value, a number and a colour,
 * given a rule, rid of repeats. Each is saved past the check, opened again the same, and undone to the opened bytes.
 */

import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after } from 'node:test';
import type { Session } from '../src/main/session/index.ts';
import type { Area } from '../src/xlsx/read/types.ts';
import { cellRef } from '../src/xlsx/read/view.ts';
import { blockNamed, cellNamed } from './places.ts';
import { sessionOver } from './session.ts';
import { packageChecker, spreadTest } from './shared.ts';

type Answer = { readonly ok: boolean; readonly why?: string | null };

/**
 * Compared with bottom less top, so the smallest block taken has seven rows: from 1 to 7 the
 * difference is 6.
 */
const LEAST_ROWS = 6;

/** The first list of a workbook: a filled block of some rows and two columns, without joined cells. */
function listIn({
  prep,
  blockInfo,
}: Session): { readonly index: number; readonly area: Area; readonly headings: boolean } | null {
  // Tries the cells in the first three columns of the first twelve rows that the sheet holds, and
  // takes the first block that fits. Sheets that are not worksheets, or cannot be read, are passed
  // over.
  for (const { index, type } of prep.book.sheets) {
    const sheet = type === 'worksheet' ? prep.reader.sheet(index) : null;
    for (const row of sheet?.rows.slice(0, 12) ?? []) {
      for (const col of [1, 2, 3]) {
        const area = blockInfo(index, blockNamed(cellRef(row.r, col)));
        if (!area.ok || area.bottom - area.top < LEAST_ROWS || area.right === area.left) continue;
        // Only rows are compared, so a joined cell beside the block in the same rows rules it out
        // too.
        const joined = sheet?.merges.some(one => one.top <= area.bottom && one.bottom >= area.top);
        if (!joined) return { index, area, headings: area.headings };
      }
    }
  }
  return null;
}

/**
 * The changes are functions, so nothing happens until the test calls one. The list is looked for
 * once, before any of them: its cells hold for the later ones because the test undoes each change
 * before the next. A workbook without a list gives no changes.
 */
function changesTo(session: Session): readonly (readonly [what: string, change: () => Answer])[] {
  const found = listIn(session);
  if (found === null) return [];
  const { index, area, headings } = found;
  const { top, left, bottom, right } = area;
  const ref = `${cellRef(top, left)}:${cellRef(bottom, right)}`;
  const head = cellRef(top, left);
  // Takes a function that makes the choice, not the choice itself: the values and colours come
  // from the menu, which can be read only once the filter buttons stand on this list.
  const sifted = (choice: () => Parameters<Session['siftColumn']>[2]) => (): Answer => {
    const isOn = session.siftMenu(index, cellNamed(head)).ok;
    let on: Answer = isOn ? { ok: true } : session.siftButtons(index, blockNamed(ref));
    // The buttons stood on another block, and went.
    if (on.ok && !session.siftMenu(index, cellNamed(head)).ok) on = session.siftButtons(index, blockNamed(ref));
    return on.ok ? session.siftColumn(index, cellNamed(head), choice()) : on;
  };
  const menu = () => {
    const view = session.siftMenu(index, cellNamed(head));
    return view.ok ? view : null;
  };
  // The second key needs a second column, which listIn has made sure of.
  const keys = [
    { at: left, descending: true },
    { at: left + 1, descending: false },
  ];
  return [
    [
      'sorted',
      () =>
        session.sort(index, blockNamed(ref), { keys, headings, matchCase: false, across: false, textAsNumbers: false }),
    ],
    [
      'sifted by a value',
      sifted(() => ({ kind: 'values', values: [menu()?.items[0]?.text ?? ''], dates: [], blank: false })),
    ],
    ['sifted by a number', sifted(() => ({ kind: 'top', top: true, percent: false, val: 3 }))],
    ['sifted by a colour', sifted(() => ({ kind: 'colour', font: false, rgb: menu()?.fills[0] ?? 'FFFFFF00' }))],
    [
      'given a rule',
      () =>
        session.setEntryRule(index, blockNamed(ref), {
          ...{ type: 'textLength', operator: 'lessThan', value1: '99', value2: '', allowBlank: true },
          ...{ showDropDown: false, showInput: true, promptTitle: '', prompt: 'Short, please', showError: true },
          ...{ errorStyle: 'stop', errorTitle: '', error: '' },
        }),
    ],
    ['rid of repeats', () => session.removeRepeats(index, blockNamed(ref), { columns: [left], headings })],
  ];
}

/**
 * The shown text of the first sixty rows of each sheet, as one string to compare. A sheet that
 * cannot be read stands as null, so the others keep their places.
 */
const screen = ({ prep }: Session): string =>
  JSON.stringify(
    prep.book.sheets.map(({ index }) =>
      prep.reader.sheet(index) === null
        ? null
        : prep.reader.rows(index, 1, 60).map(({ cells }) => cells.map(({ shown }) => shown?.text ?? '')),
    ),
  );

spreadTest('lists sorted, sifted, given rules and rid of repeats are saved as they stand and given back', files => {
  const folder = mkdtempSync(join(tmpdir(), 'calvora-'));
  after(() => rmSync(folder, { recursive: true, force: true }));
  const checker = packageChecker();
  const refusals = new Map<string, number>();
  const made = new Map<string, number>();
  const note = (counts: Map<string, number>, what: string): void => void counts.set(what, (counts.get(what) ?? 0) + 1);
  const written: string[] = [];
  // One session for each workbook takes the changes in turn, and each starts from what the undoing
  // of the last one left.
  for (const { name, read } of files) {
    const path = join(folder, name);
    const session = sessionOver(path, read());
    for (const [what, change] of changesTo(session)) {
      const answer = change();
      if (!answer.ok) {
        // Cells, quoted words and figures become dots, so that refusals differing in those alone
        // are counted together: "$B$12" and "1,204" both turn into "…".
        note(refusals, `${what}: ${(answer.why ?? '').replace(/\$?[A-Z]{1,3}\$?\d+|"[^"]*"|\d[\d,]*/g, '…')}`);
        // A refused filter may already have put its buttons on, and the next change must not find
        // them.
        if (session.rail) session.undoAll();
        continue;
      }
      note(made, what);
      const before = screen(session);
      const saved = session.save();
      // A change can succeed and still leave nothing to save, as when the list already stood in
      // that order; only this answer is let through.
      assert.ok(saved.saved || /Nothing has changed/.test(saved.says ?? ''), `${name} ${what}: ${saved.says}`);
      if (saved.saved) {
        // Opened under a name of its own, because the first path is written again when the next
        // change is saved.
        const again = sessionOver(join(folder, `again-${name}`), new Uint8Array(readFileSync(path)));
        assert.equal(screen(again), before, `${name} ${what} opens as something else`);
        written.push(join(folder, `again-${name}`));
      }
      if (session.changes().length > 0) session.undoAll();
      // With everything undone, no part may still be held as changed.
      assert.equal(session.rail?.parts().size ?? 0, 0, `${name} ${what} leaves a trace`);
    }
  }
  checker?.([...new Set(written)]);
  // Had every change been refused, the loop would have compared nothing and still passed.
  assert.ok(made.size > 0);
});
