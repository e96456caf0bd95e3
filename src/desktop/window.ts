// One window of the program: a browser engine of its own that shows one page from the program's files and can do nothing
// else. Here its parts are put together: the program's own document and the page in it, what is asked above the page, the
// frame, and how it ends.

import { setTimeout as pause } from 'node:timers/promises';
import { startBrowser } from './browser.ts';
import { makeCommand, quietly } from './commands.ts';
import type { Session } from './connection.ts';
import { documentFile, makeDocument } from './document.ts';
import { makeDriver, pressKey } from './driver.ts';
import { makeFrame } from './frame.ts';
import { makeGuest } from './guest.ts';
import { type CoverCommands, type CoverMessage, menuView } from './page/messages.ts';
import { COVER_BINDING } from './page/source.ts';
import { type Keyboard, makeQuestions } from './questions.ts';
import type {
  ClipboardContents,
  DesktopWindow,
  Display,
  EditCommand,
  Menu,
  MenuEntry,
  WindowEvents,
  WindowOptions,
} from './types.ts';

const COMMANDS: Readonly<Record<EditCommand, string>> = { cut: 'Cut', copy: 'Copy', paste: 'Paste' };

/** How long the page may take to send what a box held when it was left. */
const LEAVING = 5000;
/** How long it may take to hear that a question is asked or answered. One that hangs is not waited for. */
const HEARING = 500;
/** How long what was pressed before may take to go in, while the page is at work. */
const GOING_IN = 30_000;
/** How long the clipboard may go on refusing what is put there. */
const WRITING = 1000;
/** Whoever closes the window so often means it, whatever the page refuses. */
const REFUSALS = 3;
/** A page whose process ends more often than this in a minute is given up. */
const RELOADS = 3;

/** Throws, in a sentence for the person, when no browser is installed or it does not start. */
export async function openWindow(options: WindowOptions): Promise<DesktopWindow> {
  const browser = await startBrowser({ ...options, address: documentFile(options) }, options.place(null));
  options.onUp?.();
  try {
    const { document, targetId } = await browser.first;
    return await furnish(options, browser, document, targetId);
  } catch (error) {
    browser.kill();
    throw error;
  }
}

async function furnish(
  options: WindowOptions,
  browser: Awaited<ReturnType<typeof startBrowser>>,
  cover: Session,
  targetId: string,
): Promise<DesktopWindow> {
  const { connection } = browser;
  const listeners: { readonly [Name in keyof WindowEvents]: WindowEvents[Name][] } = {
    place: [],
    fullScreen: [],
    reloaded: [],
    closed: [],
  };
  let destroyed = false;
  /** Set once the window has been allowed to close. */
  let agreed = false;

  const document = makeDocument(cover, targetId, browser.ended, options);
  const above = makeCommand<CoverCommands>(() => ({ session: cover }));

  // --- What is asked above the page ---

  /** Settles soon, also while the page hangs. */
  const tellPage = (told: () => Promise<unknown>) =>
    Promise.race([told().catch(() => {}), pause(HEARING, undefined, { ref: false })]);
  const keyboard: Keyboard = {
    take: () => tellPage(() => guest.command('holdKeys', true)),
    taken: () => tellPage(() => guest.command('awaitKeyboard', false)),
    giveBack: typedOn =>
      tellPage(async () => {
        await guest.command('holdKeys', false, typedOn);
        await guest.command('awaitKeyboard', true);
      }),
  };
  const questions = makeQuestions(quietly(above), keyboard);

  cover.on('Runtime.bindingCalled', ({ payload }) => {
    const message: CoverMessage = JSON.parse(payload);
    if (message.kind === 'resized') frame?.refresh().catch(() => {});
    else questions.hear(message);
  });

  // --- The menu ---

  let menu: Menu = [];

  const chooseEntry = (path: readonly number[]) => {
    let entries = menu;
    let entry: MenuEntry | undefined;
    for (const index of path) {
      entry = entries[index];
      entries = entry?.kind === 'submenu' ? entry.entries : [];
    }
    if (entry?.kind === 'item' && entry.enabled) entry.choose();
    else if (entry?.kind === 'role' && entry.role === 'quit') void close();
    else if (entry?.kind === 'role') return edit(entry.role as EditCommand);
    return undefined;
  };

  // --- The page ---

  let shown = '';
  let isLoaded = false;
  /** Events sent before the page had loaded. */
  const kept: (() => void)[] = [];

  const load = async (path: string) => {
    shown = path;
    isLoaded = false;
    await Promise.race([guest.load(path), browser.ended]);
    if (destroyed) return;
    // Another may be set while the page takes this one.
    for (let told: Menu | null = null; told !== menu; ) {
      told = menu;
      await guest.command('setMenu', menuView(told));
    }
    if (questions.isAsking()) await keyboard.take();
    isLoaded = true;
    for (const send of kept.splice(0)) send();
  };

  let reloads: number[] = [];
  const showAnew = async (hasCover: boolean) => {
    options.onFault({ kind: 'gone', reason: 'it broke down' });
    questions.dismissAll();
    reloads = [...reloads.filter(time => time > Date.now() - 60_000), Date.now()];
    if (reloads.length > RELOADS) return browser.kill();
    try {
      if (!hasCover) await document.show();
      await load(shown);
      await cover.send('Page.bringToFront');
      for (const listener of listeners.reloaded) listener();
    } catch {
      browser.kill();
    }
  };
  cover.on('Inspector.targetCrashed', () => showAnew(false));

  // --- Closing ---

  let question: () => Promise<boolean> = async () => true;
  let closing: Promise<boolean> | null = null;
  /** When the page kept the window open because of what it held: in a row, within a minute. */
  let refusals: number[] = [];

  /**
   * Waits until what was pressed before has gone in, and whatever is asked about it is answered; with `orTyping` also until
   * nobody is in the middle of typing. False: the page hangs.
   */
  const takenIn = async (orTyping: boolean): Promise<boolean> => {
    for (let until = performance.now() + GOING_IN; performance.now() < until; await pause(10)) {
      const waits = guest.command('isWaiting', orTyping).catch(() => false);
      const isWaiting = await Promise.race([waits, pause(LEAVING, null, { ref: false })]);
      if (isWaiting === null) return false;
      // A person may take as long as they like.
      if (questions.isAsking()) until = performance.now() + GOING_IN;
      else if (!isWaiting) return true;
    }
    return true;
  };

  /** Leaves the box being typed into, and waits for what the page sends then. "silent": the page answers no more. */
  const leaveBox = async (closes = false): Promise<'left' | 'refused' | 'silent'> => {
    if (!(await takenIn(!closes))) return 'silent';
    const { answers, end } = guest.overhear();
    let refused = false;
    let silent = true;
    const settled = async () => {
      await guest.command(closes ? 'closing' : 'givingWay', true);
      await guest.command('leaveBox');
      silent = false;
      for (let seen = -1; seen < answers.length; ) {
        seen = answers.length;
        for (const answered of await Promise.all(answers)) {
          if ((answered as { ok?: unknown } | null)?.ok === false) refused = true;
        }
        // What the page sends on hearing an answer comes a moment later.
        await pause(50);
      }
    };
    await Promise.race([settled().catch(() => {}), pause(LEAVING, undefined, { ref: false })]);
    end();
    return silent ? 'silent' : refused ? 'refused' : 'left';
  };

  /** One after another. */
  let interrupting: Promise<unknown> = Promise.resolve();
  const interrupt = (show: () => Promise<void>): Promise<boolean> => {
    const interrupted = interrupting.then(async () => {
      if (destroyed) return true;
      const left = await leaveBox();
      try {
        if (left !== 'refused') await show();
      } finally {
        const shown = guest.command('givingWay', false, left !== 'refused').catch(() => {});
        // A page that hangs is not waited for.
        if (left !== 'silent') await Promise.race([shown, browser.ended]);
      }
      return left !== 'refused';
    });
    interrupting = interrupted.catch(() => {});
    return interrupted;
  };

  /** Ends the process of a page that hangs, and waits for the page to be back: a question needs one to be shown on. */
  const revive = async () => {
    const back = new Promise<void>(resolve => listeners.reloaded.push(resolve));
    guest
      .session()
      .send('Page.crash')
      .catch(() => {});
    await Promise.race([back, browser.ended]);
  };

  const close = (): Promise<boolean> => {
    closing ??= (async () => {
      if (destroyed) return true;
      if (questions.isAsking()) return false;
      const left = await leaveBox(true);
      if (left === 'refused') {
        refusals = [...refusals.filter(time => time > Date.now() - 60_000), Date.now()];
        if (refusals.length < REFUSALS) return false;
      }
      refusals = [];
      if (left === 'silent') await revive();
      if (!(await question())) return false;
      await destroy();
      return true;
    })().finally(() => {
      if (!destroyed) guest.command('closing', false).catch(() => {});
      closing = null;
    });
    return closing;
  };

  const destroy = async () => {
    agreed = true;
    // A page that hangs is not waited for.
    await Promise.race([above('letGo').catch(() => {}), pause(1000, undefined, { ref: false })]);
    connection.send('Browser.close').catch(() => {});
    await Promise.race([browser.ended, pause(3000, undefined, { ref: false })]);
    browser.kill();
    await browser.ended;
  };

  cover.on('Page.javascriptDialogOpening', ({ type }) => {
    // The window stands still while the browser's own question is open: it is answered "stay" at once, and ours asked.
    cover.send('Page.handleJavaScriptDialog', { accept: agreed }).catch(() => {});
    if (type === 'beforeunload' && !agreed) void close();
  });

  void browser.ended.then(() => {
    destroyed = true;
    frame?.stop();
    questions.dismissAll();
    for (const listener of listeners.closed) listener(agreed);
  });

  // --- The clipboard ---

  /** A key the page never sees, which carries the browser's own editing command. */
  const edit = (which: EditCommand) => pressKey(cover, { key: 'F24' }, [COMMANDS[which]]).catch(() => {});

  const readClipboard = async (): Promise<ClipboardContents> => {
    await guest.command('awaitPaste');
    await edit('paste');
    return (await guest.command('takePaste')) as ClipboardContents;
  };

  /** On a busy computer the browser may refuse it for a moment. */
  const writeClipboard = async ({ text, html }: ClipboardContents): Promise<boolean> => {
    for (const until = performance.now() + WRITING; ; await pause(50)) {
      if ((await guest.command('putOnClipboard', text, html)) === true) return true;
      if (performance.now() >= until) return false;
    }
  };

  // --- Making it ready ---

  let frame: Awaited<ReturnType<typeof makeFrame>> | null = null;
  cover.on('Inspector.detached', () => {
    // The document went without the browser: nobody can use such a window.
    if (!agreed) browser.kill();
  });
  const guest = makeGuest(connection, cover, {
    ...options,
    show: address => above('showPage', address),
    onTitle: title => void above('setTitle', title).catch(() => {}),
    onMenu: chooseEntry,
    isAsking: () => questions.isAsking(),
    onGone: () => showAnew(true),
  });
  const holding = Promise.all([
    connection.send('Browser.grantPermissions', { permissions: [] }),
    connection.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
    cover.send('Page.enable'),
    cover.send('Runtime.enable'),
    cover.send('Inspector.enable'),
    cover.send('Runtime.addBinding', { name: COVER_BINDING }),
    document.prepare(),
    cover.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
  ]);
  const placing = makeFrame(connection, cover, targetId, {
    leastWidth: options.leastWidth,
    leastHeight: options.leastHeight,
    onPlace: () => {
      for (const listener of listeners.place) listener();
    },
    onFullScreen: on => {
      for (const listener of listeners.fullScreen) listener(on);
    },
  }).then(async made => {
    frame = made;
    await made.place(options.place(made.displays().map((display: Display) => display.workArea)));
    return made;
  });
  const [ready] = await Promise.all([placing, holding, document.begun()]);

  /** Does nothing, and answers `gone`, once the window has gone. */
  const whileOpen = async <T>(gone: T, act: () => Promise<T>): Promise<T> => {
    if (destroyed) return gone;
    try {
      return await act();
    } catch (error) {
      if (destroyed) return gone;
      throw error;
    }
  };

  return {
    get destroyed() {
      return destroyed;
    },
    get fullScreen() {
      return ready.isFullScreen();
    },
    engine: browser.product,
    load,
    displays: ready.displays,
    on: (event, listener) => {
      listeners[event].push(listener);
    },
    send: (channel, payload) => {
      const send = () => guest.send(channel, payload);
      if (isLoaded) send();
      else kept.push(send);
    },
    geometry: ready.geometry,
    setSize: (width, height) => whileOpen(undefined, () => ready.setSize(width, height)),
    maximize: () => whileOpen(undefined, () => ready.setMaximized(true)),
    restore: () => whileOpen(undefined, () => ready.setMaximized(false)),
    setFullScreen: on =>
      whileOpen(false, async () => {
        await ready.setFullScreen(on);
        return ready.isFullScreen();
      }),
    focus: () =>
      whileOpen(undefined, async () => {
        await ready.raise();
        await cover.send('Page.bringToFront');
      }),
    setCloseQuestion: mayClose => {
      question = mayClose;
    },
    interrupt,
    close,
    destroy,
    setMenu: next => {
      menu = next;
      if (isLoaded) guest.command('setMenu', menuView(menu)).catch(() => {});
    },
    menu: () => menu,
    showMessage: box => (destroyed ? Promise.resolve(box.cancelButton) : questions.showMessage(box)),
    showPassword: box => (destroyed ? Promise.resolve(null) : questions.showPassword(box)),
    showOpenPicker: picker => (destroyed ? Promise.resolve(null) : questions.showOpenPicker(picker)),
    showSavePicker: picker => (destroyed ? Promise.resolve(null) : questions.showSavePicker(picker)),
    readClipboard: () => whileOpen({ text: '', html: '' }, readClipboard),
    writeClipboard: contents => whileOpen(false, () => writeClipboard(contents)),
    edit: which => whileOpen(undefined, () => edit(which)),
    takePress: () => whileOpen(false, async () => (await guest.command('takePress')) === true),
    takeWaitingPress: (keeps = false) =>
      whileOpen(false, async () => (await guest.command('takeWaitingPress', keeps)) === true),
    driver: makeDriver(cover, guest, questions, above),
  };
}
