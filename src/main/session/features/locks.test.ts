/** Locks as a session has them: what the page is told, what is refused whatever a lock lets through, and real workbooks. */

import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { BOOKS, LOCKED } from '../../../../test/corpus-maker/books.ts';
import { workbookBytes } from '../../../../test/corpus-maker/workbook.ts';
import { blockNamed, cellNamed } from '../../../../test/places.ts';
import { why } from '../../../../test/refusals.ts';
import { folderFor, madeSession, sessionOver, shown } from '../../../../test/session.ts';
import { corpusTest, packageChecker } from '../../../../test/shared.ts';
import { done } from '../../../xlsx/files/rounds.ts';
import { openWorkbook } from '../../../xlsx/read/workbook.ts';
import { newHash, opens } from '../../../xlsx/tools/locks.ts';
import type { Session } from '../index.ts';

test('the page is told of both locks, and why one cannot be changed, but no hash', t => {
  const session = madeSession(t, { One: { A1: 1 } });
  // The lock is given a hash made beforehand, since `lockSheet` takes no password. It has to be
  // set while the session can still be written, before `readOnly` is turned on below.
  session.lockSheet(0, { hash: done(newHash('x')), allow: ['sort'], select: 'unlocked' });
  const told = {
    ok: true,
    sheet: { on: true, password: true, allow: ['sort'], select: 'unlocked', why: null },
    book: { on: false, password: false, why: null },
  };
  // Strict deep equality is what guards the hash here: one more property in the answer, such as
  // `hash`, would fail it. `password: true` comes from `hasPassword`, which asks whether there is
  // a hash or an older kind of password.
  assert.deepEqual(session.locksOf(0), told);
  const readOnly = 'This workbook is open to read only.';
  session.readOnly = true;
  // What the locks are stays the same when the session is read only; just the two reasons change.
  // `locksOf` puts that reason before the one the rail would give.
  assert.deepEqual(session.locksOf(0), {
    ...told,
    sheet: { ...told.sheet, why: readOnly },
    book: { ...told.book, why: readOnly },
  });
  assert.deepEqual([session.unlockSheet(0), session.lockBook({})].map(why), [readOnly, readOnly]);
});

test('no cell of a locked sheet is marked free and no formula shown, though its lock lets looks change', t => {
  const session = madeSession(t, { One: { A1: 2, B1: ['=A1*2', 4], C1: 1, D1: 1 } });
  // Both marks are set before the sheet is locked, because `marksProblem` refuses them from then
  // on. D1 is left as it was, so it stays a locked cell to paste on later.
  session.format(0, blockNamed('B1'), 'hidden', true);
  session.format(0, blockNamed('C1'), 'locked', false);
  session.lockSheet(0, { allow: ['formatCells'] });
  const marks = 'This sheet is locked. Unlock it first (Save tab) to mark its cells.';
  const cell = 'This sheet is locked, and so is this cell. Unlock the sheet first (Save tab).';
  const tried = [
    session.format(0, blockNamed('A1'), 'locked', false),
    session.format(0, blockNamed('B1'), 'hidden', false),
    session.formatMany(0, blockNamed('A1:D1'), [
      ['bold', true],
      ['locked', false],
    ]),
    session.format(0, blockNamed('A1'), 'bold', true),
  ];
  // `formatMany` is refused as a whole: one mark among its attributes is enough, though bold alone
  // passes under `formatCells`, as the last answer shows.
  assert.deepEqual(tried.map(why), [marks, marks, marks, null]);
  // The look of a free cell brings no freedom, by any of its ways.
  assert.equal(why(session.copyLook(0, blockNamed('C1'), 0, blockNamed('A1'))), null);
  const copied = session.copy(0, blockNamed('C1'));
  assert.equal(why(session.paste(0, blockNamed('D1'), { how: 'formats', text: copied.ok ? copied.text : '' })), null);
  assert.equal(why(session.clearLooks(0, blockNamed('B1'))), null);
  // C1 is free, and its look now lies on A1 and D1. Had its mark come along, typing here would be
  // taken; the refusals show that both cells kept their own.
  assert.deepEqual([session.type(0, cellNamed('A1'), '9'), session.type(0, cellNamed('D1'), '9')].map(why), [
    cell,
    cell,
  ]);
  // `clearLooks` went over B1 just before. The formula is still refused, so clearing looks did not
  // take the `hidden` mark away.
  assert.equal(
    why(session.steps(0, cellNamed('B1'))),
    'The formula in B1 is hidden while the sheet is locked. Unlock the sheet first (Save tab).',
  );
});

test('a formula hidden on a locked sheet comes to light on no way', t => {
  const session = madeSession(t, { One: { A1: 2, B1: ['A1*21', 42], C1: 1, D1: 1 }, Two: { A1: 1 } });
  // The formula is typed anew so that the journal holds it too, and `changes()` below has
  // something to give away. With A1 at 2 it shows 2 * 22 = 44.
  session.type(0, cellNamed('B1'), '=A1*22');
  session.format(0, blockNamed('B1'), 'hidden', true);
  // These cells are freed so that pasting and filling are let through on the locked sheet;
  // otherwise a refusal would hide what they bring along.
  session.format(0, blockNamed('C1:D1'), 'locked', false);
  session.lockSheet(0, { allow: ['formatCells'] });
  const copied = session.copy(0, blockNamed('B1'));
  assert.ok(copied.ok);
  for (const [sheet, ref, way] of [
    [0, 'C1', 'all'],
    [1, 'B2', 'formulas'],
  ] as const) {
    assert.equal(why(session.paste(sheet, blockNamed(ref), { how: way, text: copied.text })), null);
    // 44 means that the value came and not the formula. Moved from B1 to C1, the formula would
    // read B1 and show 44 * 22 = 968; in B2 of the other sheet it would read the empty A2 and show
    // 0.
    assert.equal(shown(session, ref, sheet), '44');
  }
  assert.equal(why(session.autofill(0, blockNamed('B1'), blockNamed('B1:D1'))), null);
  const trace = done(session.trace(0, cellNamed('B1'), 'reads'));
  assert.match(why(trace) ?? '', /^The formula in B1 is hidden/);
  const told = [
    session.changes(),
    copied,
    done(session.errorChecks(0)),
    session.editText(0, cellNamed('B1')),
    session.editText(0, cellNamed('D1')),
  ];
  // Two patterns are needed, as a filled formula moves its reference: in D1 it would be C1*22,
  // which holds no `A1*` but is caught by `*22`.
  assert.doesNotMatch(JSON.stringify(told), /A1\*|\*22/);
  assert.equal(session.editText(0, cellNamed('D1')), '44');
});

test("another program's locks open to their own passwords, under a prefix too, and one of the older kind to none", t => {
  const bytes = workbookBytes(BOOKS['locking/locked.xlsx']!);
  const session = sessionOver(join(folderFor(t), 'Locked.xlsx'), bytes);
  const names = session.prep.book.sheets.map(({ name }) => name);
  const lockOf = (index: number) => session.lockHashes(index).sheet!;
  for (const [name, password] of Object.entries(LOCKED.sheets)) {
    const index = names.indexOf(name);
    // Each lock is tried with its own password and with one letter more, so a check that said yes
    // to everything would fail as well.
    assert.deepEqual(
      [password, `${password}x`].map(given => done(opens(given, lockOf(index)))),
      [true, false],
      name,
    );
    // Unlocking asks for no password: whoever calls has checked it with `opens` first. Locking
    // again with an empty change leaves a lock without one, which the saved file shows below.
    assert.equal(why(session.unlockSheet(index)), null, name);
    assert.equal(why(session.lockSheet(index, {})), null, name);
  }
  const older = names.indexOf('Older');
  // The answer is null, neither true nor false: for a lock of this kind no password can be judged,
  // so the sheet stays locked.
  assert.equal(done(opens('', lockOf(older))), null);
  assert.equal(
    why(session.unlockSheet(older)),
    "This sheet's lock is of an older kind. Unlocking it is not built yet.",
  );
  const { book } = session.lockHashes(0);
  assert.deepEqual(
    [LOCKED.tabs, ''].map(given => done(opens(given, book))),
    [true, false],
  );
  assert.equal(why(session.unlockBook()), null);
  assert.equal(why(session.lockBook({})), null);

  assert.equal(session.save().saved, true);
  const saved = openWorkbook(new Uint8Array(readFileSync(session.path)));
  assert.ok(saved.ok);
  // The pattern takes the protection element of a sheet or of the workbook, with a namespace
  // prefix or without; a part that has none gives null.
  const elements = [...saved.sheets.map(({ part }) => part!), saved.workbookPart].map(part => {
    // As the file has it.
    return /<[\w:]*Protection[^>]*>/.exec(Buffer.from(saved.pkg.read(part)).toString())?.[0] ?? null;
  });
  const plain = '<sheetProtection sheet="1" objects="1" scenarios="1"/>';
  // In the order of the sheets, with the workbook last: four locked anew without a password, one
  // of them keeping its `x:` prefix, then the older lock with its password as it was, then a sheet
  // with no lock.
  assert.deepEqual(elements, [
    ...[plain, plain, plain, plain.replace('<', '<x:')],
    plain.replace('sheet=', 'password="CC1A" sheet='),
    null,
    '<x:workbookProtection lockStructure="1"/>',
  ]);
});

/** A workbook of so many is taken, beside those with locked sheets. */
const EVERY = Number(process.env['CALVORA_EVERY'] ?? 90);
const WITH_LOCKS = /^(?:056|113)\./;

corpusTest('real workbooks are locked, saved, opened again, unlocked and come back to their bytes', files => {
  const checker = packageChecker();
  const folder = mkdtempSync(join(tmpdir(), 'calvora-locks-'));
  const hash = done(newHash('geheim'));
  const saved = (session: Session): Buffer => {
    const answer = session.save();
    assert.ok(answer.saved, `${session.label}: ${answer.says}`);
    return readFileSync(session.path);
  };
  for (const [at, { name, read }] of files.entries()) {
    // With the default of 90 this takes the files at 0, 90, 180 and so on, and the two with locks
    // wherever they stand.
    if (at % EVERY !== 0 && !WITH_LOCKS.test(name)) continue;
    const opened = read();
    const session = sessionOver(join(folder, name), opened);
    const sheets = session.prep.book.sheets.flatMap(({ index, type }) => (type === 'worksheet' ? index : []));
    const locked = sheets.filter(index => session.lockHashes(index).sheet?.on);
    // Checked both ways: the named workbooks must have a locked sheet, and any other one taken
    // must have none.
    assert.equal(locked.length > 0, WITH_LOCKS.test(name), name);
    const chosen = locked.length > 0 ? locked : sheets.slice(0, 1);
    // Typing in the last column shows that the sheet is really open, and leaves one more change
    // for `undoAll` to take back.
    for (const index of locked) {
      assert.deepEqual(
        [session.unlockSheet(index), session.type(index, cellNamed('XFD1'), 'changed')].map(why),
        [null, null],
        name,
      );
    }
    for (const index of chosen)
      assert.equal(why(session.lockSheet(index, { hash, allow: ['formatCells'] })), null, name);
    assert.equal(why(session.lockBook({ hash })), null, name);

    // The second session gets a file of its own, so saving it does not touch the one that the
    // first session saves to again at the end.
    const again = sessionOver(join(folder, `Again ${name}`), saved(session));
    checker?.([session.path]);
    for (const index of chosen) {
      assert.deepEqual(again.lockHashes(index).sheet?.hash, hash, name);
      assert.equal(again.type(index, cellNamed('XFD2'), 'x').ok, false, name);
      assert.equal(why(again.unlockSheet(index)), null, name);
      // A real workbook may refuse this cell for some other reason, so the test asks just that the
      // lock is no longer what stands in the way.
      assert.doesNotMatch(why(again.type(index, cellNamed('XFD2'), 'x')) ?? '', /is locked/, name);
    }
    assert.equal(why(again.unlockBook()), null, name);
    saved(again);
    // The first session still has its changes after saving. Taking them all back, unlocking
    // included, must give the very bytes that were opened.
    session.undoAll();
    assert.ok(saved(session).equals(opened), `${name} is as it was opened`);
  }
  rmSync(folder, { recursive: true, force: true });
});
