/** The end of a run that installs a new version, with Windows' question answered by the test. */
import assert from 'node:assert/strict';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { makeFolders, startProgram } from '../../../test/program.ts';
import { startUpdateServer } from '../../../test/updateserver.ts';
import { newWorkbook } from '../../xlsx/files/blank.ts';

test('what is started while Windows asks about a new version is opened after it', async t => {
  const folders = makeFolders();
  t.after(folders.remove);
  const { host, publicKey, publish } = await startUpdateServer(t);
  const path = join(folders.documents, 'Wanted.xlsx');
  writeFileSync(path, newWorkbook());

  /** Closes a program that has fetched a version, and starts another on the workbook while Windows asks. */
  const closed = async (version: string, answer: number) => {
    publish(version, Buffer.from(version));
    const asks = Promise.withResolvers<void>();
    const answered = Promise.withResolvers<number>();
    // Takes the place of starting the installer: being called means Windows is asking, and the
    // number it settles with is taken as the exit code.
    const runOutside = () => {
      asks.resolve();
      return answered.promise;
    };
    const program = await startProgram(folders, { installation: { system: 'win32', host, publicKey, runOutside } });
    const fetched = await program.told<string>('onUpdateFetched');
    await program.page('qor.checkForUpdate()');
    assert.equal(await fetched(), version);
    void program.window.driver.pressClose();
    // Reached only after the fetched file has been verified once more, as the installer is started
    // after that.
    await asks.promise;
    assert.deepEqual([program.window.destroyed, existsSync(join(folders.data, 'running.json'))], [true, false]);
    // The window and running.json are gone, yet the closing run still turns a second start away;
    // the path it brought must not be lost.
    await assert.rejects(startProgram(folders, { args: [path] }), /another one runs/);
    answered.resolve(answer);
    return program.ended;
  };

  // 1223 counts as declined, and 2.0.0 is remembered as such. The next round therefore needs a
  // higher version, since closing would not ask about 2.0.0 again.
  const again = await closed('2.0.0', 1223);
  assert.equal(again?.argv.at(-1), path, 'nothing was installed: the program starts again with it');

  // With 0 the installer counts as started, so the run ends with null instead of arguments for
  // another start.
  assert.equal(await closed('2.0.1', 0), null);
  // No path is passed, so the workbook can only come from the refused start. The version equals
  // the one stored when the installer started, which makes this run count as just updated.
  const next = await startProgram(folders, { version: '2.0.1' });
  const reads = (id: string) => `document.getElementById('${id}').textContent`;
  // Looks every 10 ms inside the page and has no time limit of its own.
  const shows = (condition: string) =>
    next.page(`new Promise(resolve => {
      const look = () => (${condition}) ? resolve() : setTimeout(look, 10);
      look();
    })`);
  await shows(`${reads('book-title')} === 'Wanted.xlsx'`);
  await shows(`${reads('edit-note-text')} === 'Updated to version 2.0.1.'`);
  await next.close();
});
