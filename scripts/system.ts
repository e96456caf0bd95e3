/**
 * What Calvora needs of the computer besides its own packages: a browser engine for its window, and for the checks a
 * display to draw on, a validator, access lists, and fonts as wide as Excel's and of many scripts. On Debian, as root, what is
 * missing is installed.
 */
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { findBrowser } from '../src/desktop/browser.ts';

const FONTS = ['fonts-crosextra-carlito', 'fonts-crosextra-caladea', 'fonts-liberation'];

const isDebian = (): boolean => existsSync('/etc/debian_version') && existsSync('/usr/bin/apt-get');

/**
 * Looked up where dpkg keeps each installed package's checksums: asking dpkg itself would cost every start a fifth of a
 * second. A package that was taken off again may leave its list of files there, but not these.
 */
const isInstalled = (debianPackage: string): boolean => existsSync(`/var/lib/dpkg/info/${debianPackage}.md5sums`);

function apt(...args: readonly string[]): boolean {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  return spawnSync('apt-get', ['-q', '-y', ...args], { stdio: ['ignore', 'ignore', 'inherit'], env }).status === 0;
}

/** What has to be installed, by its Debian names. Elsewhere it is the browser alone. */
export function lacking(purpose: 'start' | 'test'): readonly string[] {
  const wanted =
    purpose === 'test' ? [...FONTS, 'fonts-dejavu-core', 'xvfb', 'x11-utils', 'libxml2-utils', 'acl'] : FONTS;
  const missing = isDebian() ? wanted.filter(name => !isInstalled(name)) : [];
  return findBrowser() === null ? [...missing, 'chromium'] : missing;
}

/** Answers whether there is a browser to show the window in; says in one sentence what has to be installed by hand. */
export function equip(purpose: 'start' | 'test'): boolean {
  if (isDebian()) {
    const missing = lacking(purpose);
    if (missing.length > 0 && process.getuid?.() === 0) {
      console.log(`Installing ${missing.join(', ')}…`);
      apt('update');
      if (apt('install', '--no-install-recommends', ...missing)) return findBrowser() !== null;
    }
    if (missing.length > 0) console.log(`Please install what is missing: sudo apt install ${missing.join(' ')}`);
  } else if (findBrowser() === null) {
    console.log('Please install Chromium, Google Chrome or Microsoft Edge: Calvora shows its window in one of them.');
  }
  return findBrowser() !== null;
}
