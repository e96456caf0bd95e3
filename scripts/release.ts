/**
 * Signs a release: installer and key in, and beside the installer the file that the update server offers it by.
 *
 *   node scripts/run.js scripts/release.ts win32 INSTALLER KEY
 *
 * KEY is a file with the private Ed25519 key as PEM text, `openssl genpkey -algorithm ed25519` makes one; its public half is
 * `UPDATE_PUBLIC_KEY` in `src/main/buildsettings.ts`. The version is package.json's.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { programFacts } from '../src/desktop/places.ts';
import { APP_SLUG, manifestPath } from '../src/main/updater/policy.ts';
import { signedManifest } from './manifest.ts';

const [platform, installer, key] = process.argv.slice(2);
if (platform === undefined || installer === undefined || key === undefined) {
  console.error('Name the platform (win32 or linux), the installer, and the file with the private key.');
  process.exit(2);
}

const { version } = programFacts(join(import.meta.dirname, '..'));
const place = `updates/${APP_SLUG}/${version}/${basename(installer)}`;
const manifest = signedManifest(
  { program: APP_SLUG, platform, version, place },
  readFileSync(installer),
  readFileSync(key),
);
const file = join(dirname(installer), basename(manifestPath(platform)));
writeFileSync(file, manifest);
console.log(`On the update server, the installer belongs at /${place}, and then ${file} at ${manifestPath(platform)}.`);
