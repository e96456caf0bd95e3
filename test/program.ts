/**
 * The whole program in a real window on no screen, with folders of its own, driven by a check through what the page can
 * ask and what a person is asked.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after } from 'node:test';
import { buildPages } from '../scripts/build.ts';
import type { DesktopWindow, MessageBox, ShownDialog } from '../src/desktop/types.ts';
import { TITLE } from '../src/main/assets.ts';
import { type Running, type StartOptions, start } from '../src/main/start.ts';
import { type Hands, handsOn } from './hands.ts';

export type Folders = {
  /** The data folder; null for none. */
  readonly data: string | null;
  readonly documents: string;
  readonly remove: () => void;
};

/** `settings` is the folder that a program started by itself finds its data folder in. */
export function makeFolders(): Folders & { readonly data: string; readonly settings: string } {
  const root = mkdtempSync(join(tmpdir(), 'calvora-program-'));
  const settings = join(root, 'settings');
  const [data, documents] = [join(settings, TITLE), join(root, 'documents')];
  mkdirSync(data, { recursive: true });
  mkdirSync(documents);
  return { settings, data, documents, remove: () => rmSync(root, { recursive: true, force: true, maxRetries: 5 }) };
}

export type DrivenProgram = {
  readonly window: DesktopWindow;
  readonly ended: Running['ended'];
  /** Runs an expression in the page; `await` may stand in it. */
  readonly page: <Value = Record<string, unknown>>(expression: string) => Promise<Value>;
  /** What the page is told next on its own, by the name of the subscription. */
  readonly told: <Value = Record<string, unknown>>(event: string) => Promise<() => Promise<Value>>;
  /** Answers the message box that comes next by a button's words; hands its words back. */
  readonly answer: (button: string) => Promise<MessageBox>;
  /** Answers the picker that comes next. */
  readonly pick: (path: string | null) => Promise<ShownDialog>;
  /** Presses the window's close button and waits for the end. */
  readonly close: () => Promise<void>;
};

export type ProgramOptions = Partial<Pick<StartOptions, 'prepare' | 'version' | 'installation' | 'scale'>> & {
  readonly args?: readonly string[];
  /** Where it is started in. */
  readonly folder?: string;
  readonly temporary?: string;
};

/** The windows of programs started here that have not gone. */
const open = new Set<DesktopWindow>();

/** How long checks have to close their own, in milliseconds. */
const CLOSING = 3000;

// One that fails before it closes its window would keep its process, and with that the whole run.
if (process.argv[1]?.endsWith('.test.ts')) {
  after(() => {
    setTimeout(() => open.forEach(window => void window.destroy()), CLOSING).unref();
  });
}

export async function startProgram(
  { data, documents }: Folders,
  {
    args = [],
    folder = documents,
    // Each clears away at its start what an earlier one left there.
    temporary = join(documents, '..', 'temporary'),
    version = '1.0.0',
    installation,
    scale,
    prepare,
  }: ProgramOptions = {},
): Promise<DrivenProgram> {
  await buildPages();
  mkdirSync(temporary, { recursive: true });
  const running = await start({
    launch: { argv: ['node', 'calvora', ...args], folder },
    places: { data, documents, temporary },
    version,
    installation,
    report: error => console.error(error),
    headless: true,
    scale,
    prepare,
  });
  if (running === null) throw new Error('program: another one runs on these folders');
  const { window, ended } = running;
  open.add(window);
  void ended.then(() => open.delete(window));
  const { driver } = window;
  const page = <Value>(expression: string) => driver.run(`(async () => (${expression}))()`) as Promise<Value>;
  return {
    window,
    ended,
    page,
    told: async event => {
      const name = `told${Math.random().toString(36).slice(2)}`;
      await page(`void (globalThis.${name} = new Promise(resolve => qor.${event}(resolve)))`);
      return () => page(name);
    },
    answer: async button => {
      const shown = await driver.dialog();
      if (shown.kind !== 'message') throw new Error(`program: a picker came, not a box with “${button}”`);
      const at = shown.box.buttons.indexOf(button);
      if (at < 0) throw new Error(`program: “${shown.box.message}” has no button “${button}”`);
      await shown.answer(at);
      return shown.box;
    },
    pick: async path => {
      const shown = await driver.dialog();
      if ('box' in shown) throw new Error(`program: a box came, not a picker: ${shown.box.message}`);
      await shown.answer(path);
      return shown;
    },
    close: async () => {
      void driver.pressClose();
      await ended;
    },
  };
}

export type AtWork = {
  readonly program: DrivenProgram;
  readonly hands: Hands;
  /** Where the workbooks lie. */
  readonly documents: string;
  /** Puts a workbook there and opens it as a person does; changes of the one open before it are let go. */
  readonly open: (name: string, bytes: Uint8Array) => Promise<void>;
  readonly leave: () => Promise<void>;
};

/** The whole program with a person's hands on it, on the start screen. */
export async function startAtWork(how: ProgramOptions = {}): Promise<AtWork> {
  const folders = makeFolders();
  const { documents } = folders;
  const program = await startProgram(folders, how);
  const hands = handsOn(program.window.driver);
  await hands.until('window.__calvora');
  return {
    program,
    hands,
    documents,
    open: async (name, bytes) => {
      const path = join(documents, name);
      writeFileSync(path, bytes);
      await hands.keys('Escape', 'Escape');
      const asks = await hands.run('__calvora.book !== null && __calvora.dirty');
      await hands.key('o', { ctrl: true });
      await program.pick(path);
      if (asks) await program.answer("Don't save");
      const isOpen = `__calvora.book?.label === ${JSON.stringify(name)}`;
      await hands.until(`${isOpen} && __calvora.sheetView && __calvora.grid.visible`);
    },
    leave: async () => {
      await program.window.destroy();
      folders.remove();
    },
  };
}
