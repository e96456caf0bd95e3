/**
 * Real workbooks driven without a window: every sheet laid out and drawn, then changes mixed as a person mixes them. After
 * each the screen shows what reading the changed package anew would show; the journal of it, made again, gives the very
 * same parts; and with everything taken back the file is the opened one.
 *
 * CALVORA_EVERY=1 takes every workbook, CALVORA_SEED mixes another way.
 */

import assert from 'node:assert/strict';
import { join } from 'node:path';
import { blockNamed, cellNamed } from '../../../test/places.ts';
import { folderFor, remade, sessionOver } from '../../../test/session.ts';
import { corpusTest } from '../../../test/shared.ts';
import { openWorkbook } from '../../xlsx/read/workbook.ts';
import { buildFile } from '../../xlsx/save/build.ts';
import { afterChange } from '../operations/replies.ts';
import { prepare, sheetRows, sheetView } from '../sheets/index.ts';
import { keyAt } from './addresses.ts';
import type { Session } from './index.ts';
import type { JournalLine } from './types.ts';

const EVERY = Number(process.env['CALVORA_EVERY'] ?? 24);
const SEED = Number(process.env['CALVORA_SEED'] ?? 1);
const STEPS = 14;

type Random = (below: number) => number;

function randomFrom(seed: number): Random {
  let state = seed * 2654435761 + 1;
  return below => {
    state = (state * 48271) % 2147483647;
    return Math.abs(state) % below;
  };
}

const INPUTS = ['12.5', '=1+2', 'words', '', '14/3/2026', '=SUM(A1:B3)', '15%', "'007"];

/** One thing a person does. */
function step(session: Session, random: Random): { readonly ok: boolean } {
  const tab = random(session.sheetCount());
  const sheet = keyAt(session, tab)!;
  const cell = (): string => `${'ABCDEFGH'[random(8)]}${1 + random(30)}`;
  const { statesBeforeUndo } = session;
  const changes = session.changes();
  switch (random(18)) {
    case 0:
      return session.format(sheet, blockNamed(`${cell()}:${cell()}`), 'bold', true);
    case 1:
      return session.clear(sheet, blockNamed(`${cell()}:${cell()}`));
    case 2:
      return session.shiftLines(sheet, random(2) === 0 ? 'row' : 'col', 1 + random(9), 1 + random(2), random(3) > 0);
    case 3:
      return session.renameSheet(sheet, `Sheet of ${random(1000)}`);
    case 4:
      return session.addSheet(random(session.sheetCount()) - 1);
    case 5:
      return session.moveSheet(sheet, random(session.sheetCount()));
    case 6:
      return session.view(sheet, { zoom: 50 + random(100) });
    case 7:
    case 8:
      return session.undo(changes[random(Math.max(1, changes.length))]?.id ?? 0);
    case 9:
      return statesBeforeUndo.length > 0 ? session.redo() : session.width(sheet, 1, 2, 20);
    case 10:
      return session.copySheet(sheet);
    case 11:
      return session.deleteSheet(sheet);
    case 12:
      return session.recording === null ? session.startRecording(sheet) : session.stopRecording();
    case 13: {
      const view = session.macros();
      const macros = view.ok ? view.macros : [];
      return macros.length === 0
        ? view
        : session.runMacro(macros[random(macros.length)]!.label, { sheet: tab, ref: cell() });
    }
    default:
      return session.type(sheet, cellNamed(cell()), INPUTS[random(INPUTS.length)] as string);
  }
}

/** What the grid is sent of each sheet's first screen. */
const screens = (prep: Session['prep']): readonly unknown[] =>
  prep.book.sheets.slice(0, 12).map(({ index }) => {
    const view = sheetView(prep, index, 1.5);
    return view.ok ? [view.layout, sheetRows(prep, index, 1, 40)] : view.why;
  });

const partsOf = ({ rail }: Session): readonly unknown[] =>
  [...(rail?.parts() ?? [])].map(([name, part]) => [name, part?.text() ?? null]);

/** The list of changes, which is kept from one answer to the next. */
const listOf = (session: Session): readonly unknown[] => session.changes().map(({ id: _, ...row }) => row);

corpusTest(
  'a session over real workbooks shows what it would save, and its journal makes the same again',
  function drive(files) {
    const hooks = { after: (act: () => void) => void cleanups.push(act) };
    const cleanups: (() => void)[] = [];
    const folder = folderFor(hooks as unknown as Parameters<typeof folderFor>[0]);
    let made = 0;
    let again = 0;
    try {
      for (const [at, { name, read }] of files.entries()) {
        if (at % EVERY !== SEED % EVERY) continue;
        const random = randomFrom(at + 1000 * SEED);
        const bytes = read();
        const session = sessionOver(join(folder, name), bytes);
        const lines: JournalLine[] = [];
        const write = (line: JournalLine): boolean => lines.push(JSON.parse(JSON.stringify(line))) > 0;
        session.journal = {
          write,
          stop: () => assert.fail(`${name}: the journal stopped`),
        } as unknown as Session['journal'];

        screens(session.prep);
        for (let count = 0; count < STEPS; count++) {
          const answer = step(session, random);
          if (!answer.ok) continue;
          made++;
          afterChange(session, answer as { readonly ok: true });
          if (count % 5 === 4) sameAsAnew(session, `${name}, step ${count}`);
        }
        sameAsAnew(session, name);
        again += comeBack(session, name);

        const replayed = sessionOver(join(folder, name), bytes);
        assert.equal(remade(replayed, lines).missing, 0, name);
        assert.deepEqual(partsOf(replayed), partsOf(session), name);
        assert.deepEqual(listOf(replayed), listOf(session), name);
        if (session.changes().length > 0) assert.equal(session.undoAll().ok, true);
        assert.deepEqual([session.rail?.parts().size ?? 0, session.dirty()], [0, false], name);
      }
    } finally {
      for (const clean of cleanups) clean();
    }
    assert.ok(made > 0 && again > 0);
  },
);

/** Takes each change back that goes back from where it lies, and puts it there again. Answers how many. */
function comeBack(session: Session, where: string): number {
  let count = 0;
  for (const { id, kind } of session.changes()) {
    const before = partsOf(session);
    if (!session.undo(id).ok) continue;
    assert.equal(session.redo().ok, true, where);
    assert.deepEqual(partsOf(session), before, `${where}: ${kind} ${id}`);
    count++;
  }
  return count;
}

/** The screen beside that of the built file opened afresh. */
function sameAsAnew(session: Session, where: string): void {
  const { rail, original, book } = session;
  if (rail === null) return;
  const opened = openWorkbook(buildFile(original, rail.parts(), book.pkg));
  assert.ok(opened.ok, where);
  const fresh = prepare(opened, session.options.locale);
  Object.assign(fresh, { typing: session.prep.typing, today: session.prep.today });
  assert.deepEqual(screens(session.prep), screens(fresh), where);
}
