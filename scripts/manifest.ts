/** A release signed for the update server: what `hearthkit/updates` verifies. */
import { createHash, type KeyLike, sign } from 'node:crypto';
import type { Release } from '../src/hearthkit/updates.ts';

export type ReleaseFacts = Pick<Release, 'program' | 'platform' | 'version' | 'place'>;

/** The text of the file that the server has for the release's platform. The key is the private half, Ed25519. */
export function signedManifest(facts: ReleaseFacts, installer: Uint8Array, key: KeyLike): string {
  const release: Release = {
    ...facts,
    size: installer.length,
    sha256: createHash('sha256').update(installer).digest('hex'),
  };
  const text = JSON.stringify(release);
  return `{"signature":"${sign(null, Buffer.from(text), key).toString('hex')}","release":${text}}\n`;
}
