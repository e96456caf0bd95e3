/** A whole update against a server on this machine, with Windows' part answered by the test. */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { startUpdateServer } from '../../../test/updateserver.ts';
import type { OutsideProcess } from '../../desktop/outside.ts';
import * as client from '../../hearthkit/updates.ts';
import { thisInstallation } from '../installation.ts';
import { keptValue, openStore } from '../store.ts';
import { createUpdates, type UpdatesOptions } from './index.ts';
import { installerProcess, WORDS } from './installer.ts';
import { Updater } from './policy.ts';

/**
 * No test runs these bytes. They only need to be the same on the server, on disk and in the
 * comparisons.
 */
const INSTALLER = Buffer.from('MZ, and then a whole program');

function folderOf(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'calvora-updater-'));
  t.after(() => rmSync(folder, { recursive: true }));
  return folder;
}

/**
 * Sets up one server, one temporary folder and one store, and answers `run`, which makes a new set
 * of updates over them at every call. Calling it again therefore plays the program closed and
 * started once more. `windows` and the three lists are shared, so a test can change `code` or
 * `unsaved` halfway and the next call sees it.
 */
async function made(t: TestContext, system: NodeJS.Platform = 'win32') {
  const server = await startUpdateServer(t);
  const { host, publicKey } = server;
  const temporary = folderOf(t);
  const store = openStore(null);
  t.after(() => store.close());
  const [started, told, logged]: [OutsideProcess[], string[], string[]] = [[], [], []];
  const windows = { code: 0 as number | null, unsaved: 0 };
  const run = (more: Partial<UpdatesOptions> = {}) =>
    createUpdates({
      version: '1.0.0',
      installation: {
        ...thisInstallation(),
        system,
        host,
        publicKey,
        // Starts nothing: it keeps what it was handed and answers the exit code that the test has
        // set by then.
        runOutside: async process => {
          started.push(process);
          return windows.code;
        },
      },
      temporary,
      store,
      reopened: false,
      unsaved: () => windows.unsaved,
      tell: (channel, payload) => void told.push(`${channel} ${payload}`),
      leave: () => {},
      log: line => void logged.push(line),
      ...more,
    });
  return { server, temporary, store, started, told, logged, windows, run };
}

type Made = Awaited<ReturnType<typeof made>>;

/** A version found, and fetched to be installed on close. */
async function fetched({ server, run }: Made, version = '2.0.1', platform = 'win32') {
  server.publish(version, INSTALLER, { platform });
  const updates = run();
  await updates.check();
  await updates.updater.download();
  return updates;
}

test('a version found is told of once, fetched quietly, and installed as the program closes', async t => {
  const all = await made(t);
  const updates = await fetched(all);
  // The second check meets the same version again, and the list below must still hold one message
  // of each kind.
  await updates.check();
  assert.deepEqual(all.told, ['qor:update-ready 2.0.1', 'qor:update-fetched 2.0.1']);
  assert.partialDeepStrictEqual(updates.state(), {
    found: '2.0.1',
    fetched: '2.0.1',
    onClose: true,
    justUpdated: false,
  });

  await updates.installAsTheyLeave(false);
  const [process] = all.started;
  // The installer's path travels in the environment, and the file there must hold the published
  // bytes at the moment it is handed over.
  assert.deepEqual(readFileSync(process!.environment!['QOR_UPDATE_INSTALLER']!), INSTALLER);
  updates.end();
  // An installer started with code 0 may still be reading its file, so `end` leaves the folder. In
  // the next test no start succeeds, and `end` leaves nothing behind.
  assert.equal(readdirSync(all.temporary).length, 1, 'a running installer keeps its folder');

  // Plays the first start after the installation: the same store, now under the new version. This
  // start is what clears the folder that `end` had to leave.
  const next = all.run({ version: '2.0.1' });
  next.start();
  assert.deepEqual([next.state().justUpdated, readdirSync(all.temporary)], [true, []]);
  // Made once more over the same store, the same version no longer counts as just updated, so the
  // news is given a single time.
  assert.equal(all.run({ version: '2.0.1' }).state().justUpdated, false);
});

test('Install it runs nothing while anything stands in its way, and says what', async t => {
  const all = await made(t);
  const { windows, server, started } = all;
  const idle = all.run();
  // Work is unsaved from the start, yet the first answer is that nothing was found: nobody is told
  // to save for an update that isn't there.
  windows.unsaved = 1;
  assert.deepEqual(await idle.get(), { ok: false, why: WORDS.nothing });
  const updates = await fetched(all);
  assert.deepEqual(await updates.get(), { ok: false, why: WORDS.unsaved });
  windows.unsaved = 0;
  // Not awaited, so that it is still under way when `run` is called and refused as busy. The
  // refusal does not disturb it: it still ends with its version.
  const getting = updates.get();
  assert.deepEqual(await updates.run(), { ok: false, why: WORDS.busy });
  assert.deepEqual(await getting, { ok: true, version: '2.0.1' });

  const { file } = updates.updater.ready!;
  // The file is changed after a good download, so `run` has to look at its contents again before
  // it starts anything.
  writeFileSync(file, 'something else');
  assert.deepEqual(await updates.run(), { ok: false, why: WORDS.download });
  // `get` only fetches, and `run` is what starts the installer. Even the `get` that succeeded has
  // left this list empty.
  assert.equal(started.length, 0);

  // Fetched anew, since the file was changed.
  assert.equal((await updates.get()).ok, true);
  // The same updates are asked three times in a row: neither a refusal nor a failure stops
  // somebody from trying again by hand. On close it is different, as the next test shows.
  for (const [code, why] of [
    [1223, WORDS.declined],
    [1, WORDS.failed],
    [null, WORDS.failed],
  ] as const) {
    windows.code = code;
    assert.deepEqual(await updates.run(), { ok: false, why });
  }
  server.publish('2.0.2', INSTALLER);
  await updates.updater.check();
  // The manifest still describes the bytes that were published, so other contents at the same
  // address are a mismatch. A file that is gone, below, is an ordinary failed download and gets
  // other words.
  server.files.set('/updates/calvora/2.0.2/setup.exe', 'not what was signed');
  assert.deepEqual(await updates.get(), { ok: false, why: WORDS.mismatch });
  server.files.delete('/updates/calvora/2.0.2/setup.exe');
  assert.deepEqual(await updates.get(), { ok: false, why: WORDS.download });
  updates.end();
  assert.deepEqual(readdirSync(all.temporary), []);

  // The version is found and fetched on Linux as well; only the installing is refused there.
  const linux = await made(t, 'linux');
  assert.deepEqual(await (await fetched(linux, '2.0.1', 'linux')).run(), { ok: false, why: WORDS.notWindows });
});

test('nothing is installed on close when it should not be, and the log says why', async t => {
  const all = await made(t);
  const { windows, logged, started } = all;
  // Answers the reason in the first line logged, or undefined when there is none. The log is
  // emptied first, or a reason from an earlier call would be read as this one's.
  const closing = async (updates: ReturnType<Made['run']>, endingSession = false): Promise<string | undefined> => {
    logged.length = 0;
    await updates.installAsTheyLeave(endingSession);
    return logged[0]?.replace('not installed on close: ', '');
  };
  assert.equal(await closing(all.run()), 'nothing-found');
  const updates = await fetched(all);
  // The update is fetched and ready here, so the end of the session is the only thing that holds
  // it back.
  assert.equal(await closing(updates, true), 'windows-is-closing');
  assert.equal(updates.setOnClose(false), false);
  assert.equal(await closing(updates), 'switched-off');
  updates.setOnClose(true);
  // Sets the two apart by hand: 2.0.2 is found while the file on disk is still that of 2.0.1. An
  // older installer must not run in place of the newer one.
  updates.updater.found = { ...updates.updater.found!, version: '2.0.2' };
  assert.equal(await closing(updates), 'not-fetched');
  updates.updater.found = { ...updates.updater.found, version: '2.0.1' };
  writeFileSync(updates.updater.ready!.file, 'something else');
  assert.equal(await closing(updates), 'changed-on-disk');
  assert.equal(started.length, 0);

  // The right bytes are put back so that the next call gets as far as Windows, which has been
  // handed nothing until now.
  writeFileSync(updates.updater.ready!.file, INSTALLER);
  windows.code = 1223;
  assert.equal(await closing(updates), 'declined');
  assert.equal(updates.state().declined, '2.0.1');
  // Windows would still answer 1223, but the reason is another one: the refusal is remembered for
  // 2.0.1, and only for that version.
  assert.equal(await closing(updates), 'declined-before');
  assert.equal(await closing(await fetched(all, '2.0.2')), 'declined', 'the next version is asked about again');
  // Nothing was installed, so no note of an installation under way may stay in the store.
  assert.equal(keptValue(all.store, 'update-installing'), null);
});

test('a release taken back is forgotten with its installer, and a lost network is not', async t => {
  const all = await made(t);
  const updates = await fetched(all);
  const { files } = all.server;
  const [manifest, installer] = ['/updates/calvora/win32.json', '/updates/calvora/2.0.2/setup.exe'];
  // Each row gives a change on the server, the state that the check answers, and the version still
  // found afterwards. The rows share one updater and depend on their order: a broken connection
  // and a refused manifest keep 2.0.1, a missing manifest drops it, publishing finds it again, and
  // 1.0.0, the version that is running, drops it once more.
  const states: [() => void, string, string | null][] = [
    [() => files.set(manifest, (_, response) => response.destroy()), 'check-failed', '2.0.1'],
    [() => files.set(manifest, '{"signature":""}'), 'refused', '2.0.1'],
    [() => files.delete(manifest), 'none-published', null],
    [() => all.server.publish('2.0.1', INSTALLER), 'update-available', '2.0.1'],
    [() => all.server.publish('1.0.0', INSTALLER), 'up-to-date', null],
  ];
  for (const [change, state, found] of states) {
    change();
    assert.partialDeepStrictEqual(await updates.check(), { state });
    assert.equal(updates.state().found, found, state);
    // Forgetting a version takes its folder along. In the other rows the download makes sure that
    // an installer is there for the next row to keep or to delete.
    if (found === null) assert.deepEqual(readdirSync(all.temporary), []);
    else await updates.updater.download();
  }

  // Taken back while it comes.
  all.server.publish('2.0.2', INSTALLER);
  // The release is withdrawn, and a check notices it, before the body is sent. The download
  // therefore ends after its version was forgotten, and must throw away what it got.
  files.set(installer, async (_, response) => {
    files.delete(manifest);
    await updates.check();
    response.end(INSTALLER);
  });
  await updates.updater.check();
  await assert.rejects(updates.updater.download(), { code: 'WITHDRAWN' });
  await assert.rejects(updates.updater.download(), { code: 'NOTHING_FOUND' });
  assert.deepEqual(readdirSync(all.temporary), []);
});

test('a build without a key or a server never asks anybody, and one with both asks every few hours', t => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval', 'Date'] });
  // Each check fails, so nothing is ever found, and the count shows only how often the server was
  // asked.
  const asked = t.mock.fn(async () => Promise.reject(new Error('no network')));
  const checksOf = (settings: { publicKey: string; host: string; system?: string }) => {
    asked.mock.resetCalls();
    const updater = new Updater({ currentVersion: '1.0.0', client: { ...client, checkForUpdate: asked }, ...settings });
    updater.start();
    t.mock.timers.tick(24 * 60 * 60 * 1000);
    updater.stop();
    // Asked by hand once the timers have stopped. It is not awaited, since the call is counted as
    // soon as the check begins.
    void updater.check();
    return [asked.mock.callCount(), updater.last.detail];
  };
  const [publicKey, host] = ['a key', 'https://updates.example'];
  const NO_KEY = 'no release key pinned in this build';
  assert.deepEqual(checksOf({ publicKey: '', host }), [0, NO_KEY]);
  assert.deepEqual(checksOf({ publicKey, host: '' }), [0, NO_KEY]);
  assert.deepEqual(checksOf({ publicKey, host, system: 'darwin' }), [0, 'no builds for darwin']);
  // Five checks while the day passes, a first one and four repeats, and then the one by hand after
  // `stop`.
  assert.equal(checksOf({ publicKey, host, system: 'linux' })[0], 1 + 4 + 1);
});

test('only folders of earlier installers are swept away', t => {
  const tempDir = folderOf(t);
  const name = (end: string): string => join(tempDir, `qor-calvora-update-${end}`);
  mkdirSync(join(tempDir, 'kept'));
  mkdirSync(name('a'));
  writeFileSync(join(name('a'), 'setup.exe'), '');
  writeFileSync(name('b'), '');
  // A link with the right prefix must stay, as must the plain file above. Windows makes a junction
  // without special rights; elsewhere Node ignores this argument.
  symlinkSync(join(tempDir, 'kept'), name('c'), 'junction');
  assert.equal(new Updater({ currentVersion: '1.0.0', client, tempDir }).sweep(), 1);
  assert.deepEqual(readdirSync(tempDir).sort(), ['kept', 'qor-calvora-update-b', 'qor-calvora-update-c']);
});

test('what Windows is handed never changes but for its environment', () => {
  // A quote, a semicolon and a space would each change a command that had the path in its text.
  // Here the path may appear in the environment only.
  const file = "C:\\Users\\O'Hara; calc\\setup.exe";
  const { program, args, environment } = installerProcess({ file, sha256: 'ab' }, true);
  assert.match(program, /^\w:\\\w+\\System32\\WindowsPowerShell\\v1\.0\\powershell\.exe$/);
  assert.deepEqual(environment, { QOR_UPDATE_INSTALLER: file, QOR_UPDATE_SHA256: 'ab' });
  assert.deepEqual(args.slice(0, -1), ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Restricted', '-Command']);
  // Compared whole, so a change to the script must be made here too. The file is held open, shared
  // with readers only, from before the digest until the start, so it can't be rewritten in
  // between. PowerShell's `-ne` ignores case, so a digest in small letters matches too. The
  // `catch` passes on Windows' own error number as the exit code.
  assert.equal(
    args.at(-1),
    `$ErrorActionPreference = 'Stop'
$switches = '--updated', '/S', '--force-run'
try {
  $held = [IO.File]::Open($env:QOR_UPDATE_INSTALLER, 'Open', 'Read', 'Read')
  $digest = [Security.Cryptography.SHA256CryptoServiceProvider]::new().ComputeHash($held)
  if ([BitConverter]::ToString($digest).Replace('-', '') -ne $env:QOR_UPDATE_SHA256) { exit 1 }
  $start = [Diagnostics.ProcessStartInfo]::new($env:QOR_UPDATE_INSTALLER, $switches -join ' ')
  $start.Verb = 'RunAs'
  $start.UseShellExecute = $true
  [void][Diagnostics.Process]::Start($start)
  exit 0
} catch {
  for ($failure = $_.Exception; $failure; $failure = $failure.InnerException) {
    if ($failure -is [ComponentModel.Win32Exception]) { exit $failure.NativeErrorCode }
  }
  exit 1
}`,
  );
  // The expected text is derived from the first script, so the two can differ by this one switch
  // and nothing else.
  const onClose = installerProcess({ file, sha256: 'ab' }, false).args.at(-1)!;
  assert.equal(onClose, args.at(-1)!.replace(", '--force-run'", ''));
});
