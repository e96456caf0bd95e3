/** An update server on this machine, with a key of its own and whatever a check wants it to answer. */
import { generateKeyPairSync } from 'node:crypto';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { TestContext } from 'node:test';
import { type ReleaseFacts, signedManifest } from '../scripts/manifest.ts';

/**
 * Each call makes a new pair, so a release published with the private key of another call does not
 * match the server's own `publicKey`.
 */
export const newKey = () =>
  generateKeyPairSync('ed25519', {
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  });

export type UpdateServer = Awaited<ReturnType<typeof startUpdateServer>>;

export async function startUpdateServer(t: Pick<TestContext, 'after'>) {
  const { publicKey, privateKey } = newKey();
  const files = new Map<string, string | Uint8Array | RequestListener>();
  const asked: string[] = [];
  const server = createServer((request, response) => {
    const path = request.url ?? '';
    // Noted before the lookup, so paths that are answered with 404 are on the list too.
    asked.push(path);
    const file = files.get(path);
    // A function answers the request by itself, status included. Otherwise only a path that was
    // never put up gives 404; an empty file is still a 200.
    if (typeof file === 'function') file(request, response);
    else response.writeHead(file === undefined ? 404 : 200).end(file);
  });
  // Port 0 lets the system choose a free one, which is known only once the server listens; `host`
  // below depends on this wait.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  // `close` alone would wait for connections that are still open.
  t.after(() => {
    server.closeAllConnections();
    server.close();
  });
  return {
    host: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    publicKey,
    /** By their paths. */
    files,
    asked,
    /** Puts a signed release up, and its installer; answers where the two lie. */
    publish(version: string, installer: Uint8Array, facts: Partial<ReleaseFacts> = {}, key = privateKey) {
      const place = `updates/calvora/${version}/setup.exe`;
      // `facts` comes last and so overrides the rest. Another `platform` also moves the manifest's
      // path, but another `place` changes only what the manifest says: the installer stays under
      // the path made from `version`.
      const release = { program: 'calvora', platform: 'win32', version, place, ...facts };
      const manifest = `/updates/calvora/${release.platform}.json`;
      files.set(manifest, signedManifest(release, installer, key));
      files.set(`/${place}`, installer);
      return { manifest, installer: `/${place}` };
    },
  };
}
