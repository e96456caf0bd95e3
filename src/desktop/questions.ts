// The program's side of message boxes and file pickers: one at a time, each asked in the window and answered by the
// person, or by a check.

import { realpathSync, type Stats } from 'node:fs';
import { mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, extname, isAbsolute, join, parse, resolve } from 'node:path';
import type { Command } from './commands.ts';
import type {
  CoverCommands,
  CoverMessage,
  FileRow,
  FolderView,
  PickerView,
  PlaceView,
  TypedOn,
} from './page/messages.ts';
import { findPlaces } from './places.ts';
import type {
  DesktopWindow,
  FileFilter,
  MessageBox,
  OpenPicker,
  PasswordAnswer,
  PasswordBox,
  SavePicker,
  ShownDialog,
} from './types.ts';

export interface Questions
  extends Pick<DesktopWindow, 'showMessage' | 'showPassword' | 'showOpenPicker' | 'showSavePicker'> {
  /** What the person did in a box or picker. */
  hear(message: CoverMessage): void;
  isAsking(): boolean;
  /** The box or picker on top, once it can be seen; or null. */
  top(): ShownDialog | null;
  /** Answers everything on the screen as dismissed: the window that showed it is gone. */
  dismissAll(): void;
}

interface Open {
  readonly id: number;
  /** Set once the window shows it. */
  seen: boolean;
  readonly shown: ShownDialog;
  readonly hear: (message: CoverMessage) => void;
  readonly dismiss: () => void;
}

/** The keyboard, which is the page's until something is asked. Each settles soon, whatever the page does. */
export interface Keyboard {
  /** From now on no key is the page's. */
  take(): Promise<unknown>;
  /** Every key goes to the box that has been shown. */
  taken(): Promise<unknown>;
  /** `typedOn` is what was typed through the last that was asked. */
  giveBack(typedOn: TypedOn | null): Promise<unknown>;
}

export function makeQuestions(command: Command<CoverCommands>, keyboard: Keyboard): Questions {
  const open: Open[] = [];
  let lastId = 0;
  let queue: Promise<unknown> = Promise.resolve();
  const inTurn = <T>(ask: () => Promise<T>): Promise<T> => {
    const answer = queue.then(ask);
    queue = answer.catch(() => {});
    return answer;
  };

  /** Keeps a dialog among the open ones until it is settled. */
  const ask = <T>(
    dismissed: T,
    begin: (
      id: number,
      settle: (answer: T) => Promise<void>,
    ) => Pick<Open, 'shown' | 'hear'> & { readonly show: () => Promise<unknown> },
  ) =>
    new Promise<T>(resolve => {
      const id = ++lastId;
      const settle = async (answer: T) => {
        const at = open.findIndex(one => one.id === id);
        if (at < 0) return;
        open.splice(at, 1);
        const typedOn = (await command('closeDialog', id)) as TypedOn | null;
        if (open.length === 0) await keyboard.giveBack(typedOn);
        resolve(answer);
      };
      const { show, shown, hear } = begin(id, settle);
      const one: Open = { id, seen: false, shown, hear, dismiss: () => settle(dismissed) };
      open.push(one);
      void keyboard
        .take()
        .then(show)
        .then(keyboard.taken)
        .then(() => {
          one.seen = true;
        });
    });

  const showBox = (box: MessageBox): Promise<number> =>
    ask(box.cancelButton, (id, settle) => {
      return {
        show: () => command('showBox', id, box),
        shown: { kind: 'message', box, answer: settle },
        hear: message => {
          if (message.kind === 'button')
            void settle(box.buttons[message.button] === undefined ? box.cancelButton : message.button);
        },
      };
    });

  const showPassword = (box: PasswordBox): Promise<PasswordAnswer | null> =>
    ask<PasswordAnswer | null>(null, (id, settle) => {
      return {
        show: () => command('showPassword', id, box),
        shown: { kind: 'password', box, answer: settle },
        hear: message => {
          if (message.kind === 'cancel') void settle(null);
          else if (message.kind === 'typed') void settle({ texts: message.texts, button: message.button });
        },
      };
    });

  const showPicker = async (picker: OpenPicker | SavePicker): Promise<string | null> => {
    const saves = 'defaultPath' in picker;
    let view = await listFolder(saves ? dirname(picker.defaultPath) : picker.folder, picker.filters[0]);
    if (view.problem) view = await listFolder(homedir(), picker.filters[0]);
    return ask<string | null>(null, (id, settle) => {
      const { title, buttonLabel, filters } = picker;
      const name = saves ? basename(picker.defaultPath) : '';
      const shape: PickerView = { title, buttonLabel, filters, saves, name, places: listPlaces() };

      const show = async (folder: string, filter: number) => {
        const next = await listFolder(folder, filters[filter]);
        if (next.problem && next.folder !== view.folder) return void command('showProblem', id, next.problem);
        view = next;
        await command('showFolder', id, view);
      };
      const make = async (typed: string, filter: number) => {
        const made = await makeFolder(view.folder, typed);
        if (made.kind === 'problem') return void command('showProblem', id, made.says);
        await show(made.path, filter);
      };
      const take = async (typed: string, filter: number) => {
        const named = await (saves ? nameToSave : nameToOpen)(view.folder, typed, filters[filter]);
        if (named.kind === 'problem') return void command('showProblem', id, named.says);
        if (named.kind === 'folder') return show(named.path, filter);
        if (named.exists && saves && (await showBox(replaceQuestion(title, named.path))) !== 0) return;
        await settle(named.path);
      };
      return {
        show: () => command('showPicker', id, shape, view),
        shown: saves ? { kind: 'save', picker, answer: settle } : { kind: 'open', picker, answer: settle },
        hear: message => {
          if (message.kind === 'cancel') void settle(null);
          else if (message.kind === 'folder') void show(resolve(view.folder, message.folder), message.filter);
          else if (message.kind === 'make') void make(message.name, message.filter);
          else if (message.kind === 'name') void take(message.name, message.filter);
        },
      };
    });
  };

  return {
    showMessage: box => inTurn(() => showBox(box)),
    showPassword: box => inTurn(() => showPassword(box)),
    showOpenPicker: picker => inTurn(() => showPicker(picker)),
    showSavePicker: picker => inTurn(() => showPicker(picker)),
    hear: message => {
      if ('id' in message) open.find(one => one.id === message.id)?.hear(message);
    },
    isAsking: () => open.length > 0,
    top: () => (open.at(-1)?.seen ? open.at(-1)!.shown : null),
    dismissAll: () => {
      for (const one of [...open].reverse()) one.dismiss();
    },
  };
}

function replaceQuestion(title: string, path: string): MessageBox {
  return {
    kind: 'warning',
    title,
    message: `Replace “${basename(path)}”?`,
    detail: `There is already a file with that name in “${basename(dirname(path)) || dirname(path)}”.`,
    buttons: ['Replace', 'Cancel'],
    defaultButton: 1,
    cancelButton: 1,
  };
}

// --- Names typed into a picker --------------------------------------------------------------------------------------

type Named =
  | { readonly kind: 'file'; readonly path: string; readonly exists: boolean }
  | { readonly kind: 'folder'; readonly path: string }
  | { readonly kind: 'problem'; readonly says: string };

const statOf = (path: string): Promise<Stats | null> => stat(path).catch(() => null);

function typedPath(folder: string, typed: string): string {
  const name = typed.trim();
  return name === '~' || /^~[\\/]/.test(name) ? join(homedir(), name.slice(1)) : resolve(folder, name);
}

/** The file or folder a name means in an open picker: as typed, else with one of the kind's extensions. */
export async function nameToOpen(folder: string, typed: string, filter: FileFilter | undefined): Promise<Named> {
  if (!typed.trim()) return { kind: 'problem', says: 'Choose a file, or type its name.' };
  const path = typedPath(folder, typed);
  for (const candidate of [path, ...(filter?.extensions ?? []).map(extension => `${path}.${extension}`)]) {
    const found = await statOf(candidate);
    if (found) return found.isDirectory() ? { kind: 'folder', path } : { kind: 'file', path: candidate, exists: true };
  }
  return { kind: 'problem', says: `There is no file “${typed.trim()}” here.` };
}

/** The place a name means in a save picker; a name without an extension gets the chosen kind's. */
export async function nameToSave(
  folder: string,
  typed: string,
  filter: FileFilter | undefined,
  platform: NodeJS.Platform = process.platform,
): Promise<Named> {
  if (!typed.trim()) return { kind: 'problem', says: 'Type a name for the file.' };
  let path = typedPath(folder, typed);
  if ((await statOf(path))?.isDirectory()) return { kind: 'folder', path };
  const extension = filter?.extensions[0];
  // What follows the dot of "Budget 1.2" is no kind of file.
  if (extension && !/^\.[a-z][a-z0-9]*$/i.test(extname(path))) path += `.${extension}`;
  // "Costs.xlsx" typed over the name alone stands before the ending that the box had.
  const ending = `.${extension}`;
  const isDoubled = path.toLowerCase().endsWith(ending + ending) && (await statOf(path)) === null;
  if (isDoubled) path = path.slice(0, -ending.length);
  const says = nameProblem(basename(path), platform);
  if (says) return { kind: 'problem', says };
  if (!(await statOf(dirname(path)))?.isDirectory()) return { kind: 'problem', says: 'That folder is not there.' };
  return { kind: 'file', path, exists: (await statOf(path)) !== null };
}

/** What a name cannot be; elsewhere than on Windows it can hold every sign but the one between folders. */
function nameProblem(name: string, platform: NodeJS.Platform): string | null {
  if (platform !== 'win32') return null;
  if (/[<>:"|?*\u0000-\u001f]/.test(name)) return 'A file name cannot hold any of these: < > : " | ? *';
  // Whatever is written to one of these goes to a device, and is gone.
  if (/^(?:con|prn|aux|nul|com\d|lpt\d)\s*(?:\.|$)/i.test(name)) {
    return 'Windows keeps that name for itself. Choose another.';
  }
  return null;
}

/** Makes a folder in the one shown; one that is there already is as good. */
export async function makeFolder(
  folder: string,
  typed: string,
  platform: NodeJS.Platform = process.platform,
): Promise<Extract<Named, { kind: 'folder' | 'problem' }>> {
  const name = typed.trim();
  const path = join(folder, name);
  if (!name || dirname(path) !== folder) return { kind: 'problem', says: 'Type a name for the new folder.' };
  const says = nameProblem(name, platform);
  if (says) return { kind: 'problem', says };
  try {
    await mkdir(path);
  } catch (error) {
    const isThere = (error as NodeJS.ErrnoException).code === 'EEXIST' && (await statOf(path))?.isDirectory();
    if (!isThere) return { kind: 'problem', says: `A folder “${name}” cannot be made here.` };
  }
  return { kind: 'folder', path };
}

// --- Folders --------------------------------------------------------------------------------------------------------

/** Folders first, then the files of the kind; what the system hides, and the lock files of open workbooks, stays out. */
export async function listFolder(folder: string, filter: FileFilter | undefined): Promise<FolderView> {
  const extensions = new Set(filter?.extensions.map(extension => `.${extension}`));
  // Each takes the runtime a while the first time, which no start has to wait for.
  const byName = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' }).compare;
  const asDate = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium' });
  const row = async (name: string): Promise<FileRow | null> => {
    const found = await statOf(join(folder, name));
    if (!found || !(found.isDirectory() || found.isFile())) return null;
    const isFolder = found.isDirectory();
    if (!isFolder && extensions.size > 0 && !extensions.has(extname(name).toLowerCase())) return null;
    return { name, isFolder, modified: asDate.format(found.mtime), size: isFolder ? '' : sizeInWords(found.size) };
  };
  const trail = trailOf(folder);
  try {
    const names = (await readdir(folder)).filter(name => !/^[.$~]|^desktop\.ini$/i.test(name));
    const rows = (await Promise.all(names.map(row))).filter(one => one !== null);
    rows.sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || byName(a.name, b.name));
    const nothing = names.length === 0 ? 'This folder is empty.' : 'No file of this kind is in this folder.';
    return { folder, trail, rows, nothing, problem: null };
  } catch {
    const problem = 'This folder cannot be shown.';
    return { folder, trail, rows: [], nothing: problem, problem };
  }
}

function trailOf(folder: string): PlaceView[] {
  const { root } = parse(folder);
  const trail: PlaceView[] = [];
  for (let at = folder; at !== root && isAbsolute(at); at = dirname(at))
    trail.unshift({ label: basename(at), folder: at });
  return [{ label: root === '/' ? 'Computer' : root, folder: root }, ...trail];
}

function listPlaces(): PlaceView[] {
  const home = homedir();
  const candidates: PlaceView[] = [
    { label: 'Home', folder: home },
    { label: 'Desktop', folder: join(home, 'Desktop') },
    { label: 'Documents', folder: findPlaces('').documents },
    { label: 'Downloads', folder: join(home, 'Downloads') },
  ];
  if (process.platform === 'win32') {
    for (const letter of 'CDEFGHIJKLMNOPQRSTUVWXYZ') candidates.push({ label: `${letter}:`, folder: `${letter}:\\` });
  } else candidates.push({ label: 'Computer', folder: '/' });
  const seen = new Set<string>();
  return candidates.filter(({ folder }) => {
    if (seen.has(folder)) return false;
    seen.add(folder);
    try {
      return realpathSync(folder) !== '';
    } catch {
      return false;
    }
  });
}

function sizeInWords(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  const units = ['KB', 'MB', 'GB', 'TB'];
  let size = bytes / 1024;
  let unit = 0;
  while (size >= 1000 && unit < units.length - 1) {
    size /= 1024;
    unit++;
  }
  return `${size < 10 ? size.toFixed(1) : Math.round(size)} ${units[unit]}`;
}
