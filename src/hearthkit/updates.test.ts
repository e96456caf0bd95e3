/*
 * Puts update checks and downloads to a local HTTP server whose answers the tests replace path by
 * path. A test publishes a release, asks for it through `asking`, and may then swap the manifest
 * or the installer for other bytes or for a handler that misbehaves. Downloads need the very
 * manifest object that a check returned, so the check comes first.
 */
import assert from 'node:assert/strict';
import type { RequestListener } from 'node:http';
import { test } from 'node:test';
import { newKey, startUpdateServer, type UpdateServer } from '../../test/updateserver.ts';
import { checkForUpdate, downloadUpdate } from './updates.ts';

const INSTALLER = Buffer.from('MZ, and then a whole program');

/**
 * An absolute `manifestUrl` overrides the server's host, which is how one test asks another
 * address.
 */
const asking = (
  { host, publicKey }: UpdateServer,
  currentVersion = '0.9.2',
  manifestUrl = '/updates/calvora/win32.json',
  patience = 10_000,
) =>
  checkForUpdate(
    { manifestUrl: new URL(manifestUrl, host).href, publicKey, program: 'calvora', platform: 'win32', currentVersion },
    patience,
  );

/** Sends a little now and then, until there is nothing left to send. */
const trickle =
  (next: () => string | Uint8Array | undefined): RequestListener =>
  (_, response) => {
    const clock = setInterval(() => {
      const piece = next();
      if (piece === undefined) response.end();
      else response.write(piece);
    }, 50);
    // The client may hang up first, and a source that never runs dry would otherwise keep the
    // timer going.
    response.on('close', () => clearInterval(clock));
  };

test('a release is offered when it is newer, its numbers read as numbers', async t => {
  const server = await startUpdateServer(t);
  const cases = [
    ['0.10.0', true],
    ['1.0.0', true],
    ['0.9.3', true],
    ['0.9.2', false],
    ['0.9.1', false],
    ['0.8.10', false],
  ] as const;
  // As text "0.10.0" sorts before "0.9.2"; as numbers the second part decides, 10 over 9. In
  // "0.8.10" the 8 loses to 9 and the last part is not compared.
  for (const [version, available] of cases) {
    server.publish(version, INSTALLER);
    const answer = await asking(server);
    assert.deepEqual([answer.available, answer.manifest.version], [available, version]);
  }
});

test('nothing but what the maker signed for this program is believed', async t => {
  const server = await startUpdateServer(t);
  const { files, publish } = server;
  const refused = { name: 'UpdateVerificationError' };

  const { manifest } = publish('1.0.0', INSTALLER);
  const signed = Buffer.from(files.get(manifest) as string);
  for (let at = 0; at < signed.length; at++) {
    const changed = Buffer.from(signed);
    // Flipping 0x20 changes a letter's case, which the manifest's pattern refuses in the
    // signature's hexadecimal. Flipping 1 turns "0" into "1", still valid hexadecimal, so there
    // the signature check itself must refuse.
    changed[at] = changed[at]! ^ (at % 2 ? 0x20 : 1);
    files.set(manifest, changed);
    await assert.rejects(asking(server), refused, `byte ${at}`);
  }
  publish('1.0.0', INSTALLER, {}, newKey().privateKey);
  await assert.rejects(asking(server), refused);
  for (const facts of [{ program: 'postrel' }, { platform: 'linux' }, { version: '1.0' }, { place: '../setup.exe' }]) {
    // Other facts may be published under another path, so the result is copied to the one that is
    // asked. No other key is passed here: the refusal comes from the facts, such as a version of
    // two numbers.
    files.set(manifest, files.get(publish('1.0.0', INSTALLER, facts).manifest)!);
    await assert.rejects(asking(server), refused, JSON.stringify(facts));
  }
  // One byte over the limit of 65,536, so reading stops before any signature is looked at.
  files.set(manifest, ' '.repeat(65_537));
  await assert.rejects(asking(server), { ...refused, code: 'TOO_LONG' });
});

test('a server that has none, sends elsewhere or says nothing is told apart from a false one', async t => {
  const server = await startUpdateServer(t);
  const { files, publish, asked } = server;
  await assert.rejects(asking(server), { code: 'NO_RELEASE' });

  const { manifest } = publish('1.0.0', INSTALLER);
  // The genuine manifest lies here, so following the redirect would succeed and the expected
  // HTTP_302 would not appear.
  files.set('/elsewhere', files.get(manifest)!);
  const cases: readonly [RequestListener, string][] = [
    [(_, response) => response.writeHead(302, { location: '/elsewhere' }).end(), 'HTTP_302'],
    [(_, response) => response.writeHead(500).end(), 'HTTP_500'],
    [() => {}, 'SILENT'],
    // A byte now and then is no answer either.
    [trickle(() => ' '), 'SILENT'],
  ];
  for (const [answer, code] of cases) {
    files.set(manifest, answer);
    // Spaces 50 ms apart do not trip the 300 ms silence limit; the clock over the whole answer
    // does. The name "Error" sets these apart from a failed verification.
    await assert.rejects(asking(server, undefined, undefined, 300), { code, name: 'Error' });
  }
  assert.equal(asked.includes('/elsewhere'), false);
  await assert.rejects(asking(server, '1.0.0', 'http://updates.example/updates/calvora/win32.json'), {
    code: 'NOT_SECURE',
  });
});

test('an installer is handed over only whole, and only that of a verified release', async t => {
  const server = await startUpdateServer(t);
  const paths = server.publish('1.0.0', INSTALLER);
  const { manifest } = await asking(server);
  assert.deepEqual(Buffer.from(await downloadUpdate(manifest)), INSTALLER);
  // Verified releases are remembered by object identity, so a copy with equal fields is unknown.
  await assert.rejects(downloadUpdate({ ...manifest }), /only a verified release/);

  // It may take longer than the server may be silent.
  const pieces = Array.from(INSTALLER, byte => Buffer.of(byte));
  // 28 bytes, one every 50 ms, take about 1.4 seconds. A patience of 1000 ms suffices because a
  // download limits each silence, not the total.
  server.files.set(
    paths.installer,
    trickle(() => pieces.shift()),
  );
  assert.deepEqual(Buffer.from(await downloadUpdate(manifest, 1000)), INSTALLER);

  const other = Buffer.from(INSTALLER);
  other[5] = 0;
  const cases: readonly [string, Uint8Array | RequestListener, object][] = [
    ['one byte changed', other, { code: 'OTHER_BYTES' }],
    ['too short', INSTALLER.subarray(1), { code: 'OTHER_BYTES' }],
    [
      'without an end',
      (_, response) => {
        // Writes until the buffer is full and again whenever it drains, so the answer has no end.
        // The client must stop at the first piece that goes beyond the signed size.
        response.on('drain', () => response.write(INSTALLER));
        while (response.write(INSTALLER));
      },
      { code: 'TOO_LONG' },
    ],
    [
      'cut off',
      (_, response) => {
        // Promises 28 bytes, sends 19 and then drops the connection.
        response.writeHead(200, { 'content-length': INSTALLER.length });
        response.write(INSTALLER.subarray(9), () => response.destroy());
      },
      { code: 'ECONNRESET' },
    ],
    ['fallen silent', (_, response) => void response.write(INSTALLER.subarray(9)), { code: 'SILENT' }],
  ];
  for (const [name, answer, error] of cases) {
    server.files.set(paths.installer, answer);
    await assert.rejects(downloadUpdate(manifest, 200), error, name);
  }
});
