// The person's folders and language, and what the program is: asked of the system's own settings.

import { chmodSync, existsSync, mkdirSync, readFileSync, statSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { queryRegistry, registryText } from './registry.ts';
import type { Places } from './types.ts';

/** `program` names the data folder; with an empty name there is none. */
export function findPlaces(
  program: string,
  platform: NodeJS.Platform = process.platform,
  environment: NodeJS.ProcessEnv = process.env,
  home: string = homedir(),
): Places {
  return {
    data: program ? madeFolder(join(dataRoot(platform, environment, home), program)) : null,
    documents: documentsFolder(platform, environment, home),
    temporary: tmpdir(),
  };
}

function dataRoot(platform: NodeJS.Platform, environment: NodeJS.ProcessEnv, home: string): string {
  if (platform === 'win32') return environment['APPDATA'] || join(home, 'AppData', 'Roaming');
  if (platform === 'darwin') return join(home, 'Library', 'Application Support');
  return environment['XDG_CONFIG_HOME'] || join(home, '.config');
}

/** For this person alone: copies of workbooks with unsaved work lie in it. */
function madeFolder(folder: string): string | null {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  } catch {
    return null;
  }
  try {
    // One that was there already may be open to others.
    chmodSync(folder, statSync(folder).mode & 0o700);
  } catch {}
  return folder;
}

let windowsDocuments: string | null = null;

function documentsFolder(platform: NodeJS.Platform, environment: NodeJS.ProcessEnv, home: string): string {
  const usual = join(home, 'Documents');
  if (platform === 'win32') {
    // People move this folder (to a network drive, a synchronised one); the registry knows where.
    const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders';
    windowsDocuments ??=
      registryText(queryRegistry(key, 'Personal'), 'Personal')?.replace(
        /%([^%]+)%/g,
        (whole, name: string) => environment[name] ?? whole,
      ) ?? usual;
    return windowsDocuments;
  }
  try {
    const settings = readFileSync(
      join(environment['XDG_CONFIG_HOME'] || join(home, '.config'), 'user-dirs.dirs'),
      'utf8',
    );
    const named = /^XDG_DOCUMENTS_DIR="(.*)"$/m.exec(settings)?.[1]?.replace('$HOME', home);
    if (named && existsSync(named)) return named;
  } catch {}
  return existsSync(usual) ? usual : home;
}

/** The language of the interface, such as "en-GB". */
export function interfaceLocale(): string {
  return Intl.DateTimeFormat().resolvedOptions().locale;
}

interface ProgramFacts {
  readonly version: string;
  /** False for a copy that runs from its source folder. */
  readonly installed: boolean;
}

/** `folder` is the one that holds the program's package.json. */
export function programFacts(folder: string): ProgramFacts {
  const { version } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
  return { version, installed: !existsSync(join(folder, 'test')) };
}
