// The main window and its lockdown. What the program opens was written by other people, and any cell can hold any text: the
// page that shows it can load the program's own files, ask the operations it was given, and do nothing else.

import { join } from 'node:path';
import type { OPERATIONS } from '../bridge/operations.ts';
import { COVERS } from '../desktop/files.ts';
import { type HiddenOptions, type HiddenPage, openHidden } from '../desktop/hidden.ts';
import { openOutside } from '../desktop/outside.ts';
import type { DesktopWindow, PageFault, WindowOptions } from '../desktop/types.ts';
import { openWindow } from '../desktop/window.ts';
import { TITLE, windowIcon } from './assets.ts';
import { load, MIN_HEIGHT, MIN_WIDTH, opening, track } from './winstate.ts';

/** Everything is denied, and each capability granted back by itself. Sent with every response. */
export const CSP = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data:",
  "font-src 'self'",
  "connect-src 'none'",
  "form-action 'none'",
  `frame-ancestors ${COVERS}`,
  "base-uri 'none'",
].join('; ');

const BACKGROUND = '#f6f8fa';

/** What scripts/build.ts makes: the folder of the pages, and their end of the bridge. */
const BUILD = join(import.meta.dirname, '..', '..', 'build');
const PAGES = join(BUILD, 'page');
export const BRIDGE = join(BUILD, 'bridge.js');

/** The page's end of the bridge and what answers it, handed in by the start-up. */
export interface MainWindowOptions extends Pick<WindowOptions, 'preload' | 'onRequest' | 'onUp' | 'onGiven' | 'made'> {
  /** The data folder, where the window's place is kept; null keeps and reads nothing. */
  readonly stateDir: string | null;
  /** The browser's own files, which only this run uses. */
  readonly profile: string;
  /** True for the self-check: the window is on no screen. */
  readonly headless?: boolean;
  /** The screen's scale for the self-check; the real one when absent. */
  readonly scale?: number;
  /** Hears of the page's warnings and errors from before it loads; they go to the console when absent. */
  readonly onFault?: WindowOptions['onFault'];
}

/** What the page asks for by itself as it draws anew, and may be told no. */
const DRAWN: ReadonlySet<string> = new Set<keyof typeof OPERATIONS>([
  'sheet',
  'chart',
  'picture',
  'checkCell',
  'watch',
]);

/** Makes the main window where it was last. The caller loads the page into it. */
export async function createWindow(options: MainWindowOptions): Promise<DesktopWindow> {
  const { stateDir, profile, preload, onRequest, onUp, onGiven, made, headless = false, scale } = options;
  const { onFault = fault => console.error(faultInWords(fault)) } = options;
  const kept = stateDir === null ? null : load(stateDir);
  const window = await openWindow({
    title: TITLE,
    icon: appIcon(),
    background: BACKGROUND,
    leastWidth: MIN_WIDTH,
    leastHeight: MIN_HEIGHT,
    // Before the displays are known, the kept place is taken to be on one of them.
    place: workAreas => opening(kept, workAreas ?? [{ x: 0, y: 0, ...kept, width: 1e5, height: 1e5 }]),
    files: PAGES,
    made,
    policy: CSP,
    preload,
    onRequest,
    onlyAsks: name => DRAWN.has(name),
    onUp,
    onGiven,
    onAddress: address => void openExternally(address),
    onFault,
    profile,
    headless,
    browser: null,
    scale,
  });
  if (stateDir !== null) track(window, stateDir);
  return window;
}

/** Makes the window that a sheet's pages are printed from, under the same lock. The caller loads the page into it. */
export const createPrintWindow = (
  options: Pick<HiddenOptions, 'preload' | 'onRequest' | 'made' | 'temporary' | 'seen'>,
): Promise<HiddenPage> =>
  openHidden({
    title: TITLE,
    files: PAGES,
    policy: CSP,
    onFault: fault => console.error(faultInWords(fault, 'print')),
    ...options,
  });

/** The only way an address leaves the program, whether the page or a cell's link asks for it. Answers whether it did. */
export function openExternally(address: string, open: (address: string) => unknown = openOutside): boolean {
  const { protocol, href } = URL.parse(address) ?? {};
  if (href === undefined || !['https:', 'http:', 'mailto:'].includes(protocol ?? '')) return false;
  // Of mail addresses the parser leaves these as they are, and a mail program's command line could be cut at them.
  open(href.replace(/[\s"<>\\`]/g, encodeURIComponent));
  return true;
}

function appIcon(): string | null {
  return windowIcon();
}

export function faultInWords(fault: PageFault, page: 'renderer' | 'print' = 'renderer'): string {
  if (fault.kind === 'gone') return `[${page}] process gone: ${fault.reason}`;
  return `[${page}] ${fault.message} (${fault.source}:${fault.line})`;
}
