/** A window without a display over a page of a check's own, for what lies under the program: the host and the grid. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { DesktopWindow, MessageBox, WindowOptions } from '../src/desktop/types.ts';
import { openWindow } from '../src/desktop/window.ts';

/** Gives the page what it has of the program, as `bridge`. */
const BRIDGE = `host => Object.defineProperty(globalThis, 'bridge', { value: Object.freeze({ ...host }) })`;

type Own = Pick<WindowOptions, 'files' | 'profile'> & Partial<WindowOptions>;

export const openSmallWindow = (own: Own): Promise<DesktopWindow> =>
  openWindow({
    title: 'Check',
    icon: null,
    background: '#ffffff',
    leastWidth: 400,
    leastHeight: 300,
    place: () => ({ width: 900, height: 600, maximized: false }),
    policy: "default-src 'none'; script-src 'self'",
    preload: BRIDGE,
    onRequest: () => null,
    onAddress: () => {},
    onFault: () => {},
    headless: true,
    browser: null,
    ...own,
  });

/** A folder with a page of these files, by their names. */
export function smallPage(files: { readonly [name: string]: string }) {
  const folder = mkdtempSync(join(tmpdir(), 'calvora-window-'));
  const page = join(folder, 'page');
  mkdirSync(page);
  for (const [name, text] of Object.entries(files)) writeFileSync(join(page, name), text);
  return {
    folder,
    /** Each window has a browser of its own, by its name. */
    open: (own: Partial<WindowOptions> = {}, name = 'browser') =>
      openSmallWindow({ files: page, profile: join(folder, name), ...own }),
    remove: () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }),
  };
}

export const QUESTION: MessageBox = {
  kind: 'question',
  title: 'Check',
  message: 'Keep it?',
  detail: '',
  buttons: ['Keep it', 'Cancel'],
  defaultButton: 0,
  cancelButton: 1,
};
