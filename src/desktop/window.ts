// One window of the program: a browser engine of its own that shows one page from the program's files and can do nothing
// else. Here its parts are put together: what the page may load, its requests and events, the layer's own surface above it,
// the frame, and how it ends.

import { readFileSync } from 'node:fs';
import { extname } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { startBrowser } from './browser.ts';
import type { Answer, Connection, Session } from './connection.ts';
import { makeDriver, pressKey } from './driver.ts';
import { answerPage, ORIGIN } from './files.ts';
import { makeFrame } from './frame.ts';
import { HANDOVER, type PageMessage } from './page/channel.ts';
import { menuView, type SurfaceMessage } from './page/messages.ts';
import { channelScript, PAGE_BINDING, SURFACE_BINDING, SURFACE_WORLD, surfaceScript } from './page/source.ts';
import { type Command, makeQuestions } from './questions.ts';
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

/** The browser takes a long text in pieces of this many letters three times faster than whole. */
const PIECE = 65_536;
/** How long the page may take to send what a box held when it was left. */
const LEAVING = 5000;
/** A page whose process ends more often than this in a minute is given up. */
const RELOADS = 3;

/** Throws, in a sentence for the person, when no browser is installed or it does not start. */
export async function openWindow(options: WindowOptions): Promise<DesktopWindow> {
  const browser = await startBrowser(options, options.place(null));
  const { connection } = browser;
  try {
    const { page, targetId } = await attach(connection, options.onAddress);
    return await furnish(options, browser, page, targetId);
  } catch (error) {
    browser.kill();
    throw error;
  }
}

/** Finds the first page; every further one is closed before it loads anything, its address handed out. */
function attach(connection: Connection, onAddress: (address: string) => void) {
  return new Promise<{ page: Session; targetId: string }>((resolve, reject) => {
    let first = true;
    connection.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      if (targetInfo.type === 'page' && first) {
        first = false;
        resolve({ page: connection.session(sessionId), targetId: targetInfo.targetId });
      } else if (targetInfo.type === 'page') {
        if (/^(https?|mailto):/.test(targetInfo.url)) onAddress(targetInfo.url);
        connection.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {});
      } else
        connection
          .session(sessionId)
          .send('Runtime.runIfWaitingForDebugger')
          .catch(() => {});
    });
    connection
      .send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true })
      .catch(reject);
  });
}

async function furnish(
  options: WindowOptions,
  browser: Awaited<ReturnType<typeof startBrowser>>,
  page: Session,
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

  // --- The page's files, and nothing else ---

  /** The address the layer itself is loading; every other navigation is refused. */
  let loading: string | null = null;

  const handOut = (address: string) => {
    if (!address.startsWith(`${ORIGIN}/`)) options.onAddress(address);
  };

  page.on('Fetch.requestPaused', async ({ requestId, resourceType, request }) => {
    try {
      if (resourceType === 'Document' && request.url !== loading) {
        handOut(request.url);
        // For any other reason the browser would leave the page and show an error in its place.
        await page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
        return;
      }
      if (resourceType === 'Document') loading = null;
      const answer = await answerPage(options.files, options.policy, request.url);
      await page.send('Fetch.fulfillRequest', {
        requestId,
        responseCode: answer.status,
        responseHeaders: answer.headers,
        body: answer.body.toString('base64'),
      });
    } catch {
      // The page has gone in the meantime.
    }
  });

  // --- Requests and events ---

  /** The page's function that takes answers and events: the protocol's name for it, of the page now shown. */
  let receiver: string | null = null;
  let isLoaded = false;
  /** Events sent before the page had loaded. */
  const kept: (() => void)[] = [];
  /** What the page has asked for since its box was left, while a close waits for it. */
  let heard: Promise<unknown>[] | null = null;

  const deliver = (
    objectId: string | null,
    kind: 'answer' | 'refusal' | 'event',
    to: number | string,
    value: unknown,
  ) => {
    // A page that has gone since it asked needs no answer.
    if (!objectId) return;
    const functionDeclaration = 'function (...message) { this(...message); }';
    const json = JSON.stringify(value ?? null);
    for (let start = 0, end = 0; start < json.length; start = end) {
      end = Math.min(start + PIECE, json.length);
      // The two halves of a letter must travel together.
      if (end < json.length && /[\ud800-\udbff]/.test(json[end - 1]!)) end--;
      const message = [kind, to, json.slice(start, end), end === json.length];
      const call = { objectId, functionDeclaration, arguments: message.map(one => ({ value: one })) };
      page.send('Runtime.callFunctionOn', call).catch(() => {});
    }
  };

  const answer = async (message: Exclude<PageMessage, { open: string }>): Promise<unknown> => {
    const asker = receiver;
    try {
      const value = await options.onRequest(message.channel, message.args);
      if (message.id) deliver(asker, 'answer', message.id, value);
      return value;
    } catch (error) {
      if (message.id) deliver(asker, 'refusal', message.id, error instanceof Error ? error.message : String(error));
      return null;
    }
  };

  page.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name === SURFACE_BINDING) return hearSurface(JSON.parse(payload));
    const message: PageMessage = JSON.parse(payload);
    if ('open' in message) return handOut(message.open);
    const answered = answer(message);
    heard?.push(answered);
  });

  // --- The surface: menu, boxes, pickers ---

  const command: Command = async (name, ...args) => {
    const expression = `desktop.${name}(${args.map(value => JSON.stringify(value)).join(', ')})`;
    const { result, exceptionDetails: thrown } = await page.send('Runtime.evaluate', {
      expression,
      uniqueContextId: surfaceContext,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (thrown) throw new Error(`desktop: ${name}: ${thrown.exception?.description ?? thrown.text}`);
    return result.value;
  };
  /** The same, where nobody can do anything about a window that has gone. */
  const tryCommand: Command = (name, ...args) => command(name, ...args).catch(() => null);

  let surfaceContext = '';
  let menu: Menu = [];
  const questions = makeQuestions(tryCommand);

  const chooseEntry = (path: readonly number[]) => {
    let entries = menu;
    let entry: MenuEntry | undefined;
    for (const index of path) {
      entry = entries[index];
      entries = entry?.kind === 'submenu' ? entry.entries : [];
    }
    if (entry?.kind === 'item' && entry.enabled) entry.choose();
    else if (entry?.kind === 'role' && entry.role === 'quit') void close();
    else if (entry?.kind === 'role') void edit(entry.role as EditCommand);
  };

  const hearSurface = (message: SurfaceMessage) => {
    if (message.kind === 'address') handOut(message.address);
    else if (message.kind === 'resized') frame?.look().catch(() => {});
    else if (message.kind === 'menu') chooseEntry(message.path);
    else questions.hear(message);
  };

  // --- The page's faults ---

  const onConsole = (message: string, source = '', line = 0) =>
    options.onFault({ kind: 'console', message, source, line });

  page.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.name === SURFACE_WORLD && context.auxData.frameId === targetId) surfaceContext = context.uniqueId;
  });
  page.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    if (type === 'debug' && args[0]?.value === HANDOVER) {
      receiver = args[1].objectId;
    } else if (type === 'warning' || type === 'error' || type === 'assert') {
      const words = args.map((arg: Answer) => arg.value ?? arg.description ?? arg.type).join(' ');
      const at = stackTrace?.callFrames[0];
      onConsole(words, at?.url, at ? at.lineNumber + 1 : 0);
    }
  });
  page.on('Runtime.exceptionThrown', ({ exceptionDetails: thrown }) => {
    onConsole(thrown.exception?.description ?? thrown.text, thrown.url, thrown.lineNumber + 1);
  });
  page.on('Log.entryAdded', ({ entry }) => {
    if (entry.level === 'warning' || entry.level === 'error') onConsole(entry.text, entry.url, entry.lineNumber);
  });

  let reloads: number[] = [];
  page.on('Inspector.targetCrashed', async () => {
    options.onFault({ kind: 'gone', reason: 'it broke down' });
    questions.dismissAll();
    reloads = [...reloads.filter(time => time > Date.now() - 60_000), Date.now()];
    if (reloads.length > RELOADS) return browser.kill();
    try {
      await load(shown);
      await page.send('Page.bringToFront');
      for (const listener of listeners.reloaded) listener();
    } catch {
      browser.kill();
    }
  });

  // --- Loading ---

  let shown = '';
  /** The loading that finished last, and who waits for the next. The blank page of the start may finish late. */
  let finished = '';
  let onLoad = () => {};
  page.on('Page.lifecycleEvent', ({ frameId, loaderId, name }) => {
    if (frameId !== targetId || name !== 'load') return;
    finished = loaderId;
    onLoad();
  });

  const load = async (path: string) => {
    shown = path;
    isLoaded = false;
    loading = `${ORIGIN}/${path}`;
    const { errorText, loaderId } = await page.send('Page.navigate', { url: loading });
    if (errorText) throw new Error(`desktop: the page ${path} did not load: ${errorText}`);
    const done = new Promise<void>(resolve => {
      onLoad = () => {
        if (finished === loaderId) resolve();
      };
      onLoad();
    });
    await Promise.race([done, browser.ended]);
    onLoad = () => {};
    if (destroyed) return;
    // Without a gesture the browser would let the page go without asking it.
    await page.send('Runtime.evaluate', { expression: '0', userGesture: true });
    await page.send('Page.resetNavigationHistory');
    await command('setMenu', menuView(menu));
    isLoaded = true;
    for (const send of kept.splice(0)) send();
  };

  // --- Closing ---

  let question: () => Promise<boolean> = async () => true;
  let closing: Promise<boolean> | null = null;

  /** Leaves the box being typed into, and waits for what the page sends then. "silent": the page answers no more. */
  const leaveBox = async (): Promise<'left' | 'refused' | 'silent'> => {
    const answers: Promise<unknown>[] = [];
    let refused = false;
    let silent = true;
    heard = answers;
    const settled = async () => {
      await command('leaveBox');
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
    heard = null;
    return silent ? 'silent' : refused ? 'refused' : 'left';
  };

  /** Ends the process of a page that hangs, and waits for the page to be back: a question needs one to be shown on. */
  const revive = async () => {
    const back = new Promise<void>(resolve => listeners.reloaded.push(resolve));
    page.send('Page.crash').catch(() => {});
    await Promise.race([back, browser.ended]);
  };

  const close = (): Promise<boolean> => {
    closing ??= (async () => {
      if (destroyed) return true;
      if (questions.isAsking()) return false;
      const left = await leaveBox();
      if (left === 'refused') return false;
      if (left === 'silent') await revive();
      if (!(await question())) return false;
      await destroy();
      return true;
    })().finally(() => {
      closing = null;
    });
    return closing;
  };

  const destroy = async () => {
    agreed = true;
    // A page that hangs is not waited for.
    await Promise.race([tryCommand('letGo'), pause(1000, undefined, { ref: false })]);
    connection.send('Browser.close').catch(() => {});
    await Promise.race([browser.ended, pause(3000, undefined, { ref: false })]);
    browser.kill();
    await browser.ended;
  };

  page.on('Page.javascriptDialogOpening', ({ type }) => {
    // The page stands still while the browser's own question is open: it is answered "stay" at once, and ours asked.
    page.send('Page.handleJavaScriptDialog', { accept: agreed }).catch(() => {});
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
  const edit = (which: EditCommand) => pressKey(page, { key: 'F24' }, [COMMANDS[which]]).catch(() => {});

  const readClipboard = async (): Promise<ClipboardContents> => {
    await command('awaitPaste');
    await edit('paste');
    return (await command('takePaste')) as ClipboardContents;
  };

  // --- Making it ready ---

  let frame: Awaited<ReturnType<typeof makeFrame>> | null = null;
  page.on('Inspector.detached', () => {
    // The page went without the browser: nobody can use such a window.
    if (!agreed) browser.kill();
  });
  await Promise.all([
    connection.send('Browser.grantPermissions', { permissions: [] }),
    connection.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
    page.send('Page.enable'),
    page.send('Page.setLifecycleEventsEnabled', { enabled: true }),
    page.send('Runtime.enable'),
    page.send('Log.enable'),
    page.send('Inspector.enable'),
    page.send('Runtime.addBinding', { name: PAGE_BINDING }),
    page.send('Runtime.addBinding', { name: SURFACE_BINDING, executionContextName: SURFACE_WORLD }),
    Promise.resolve(options.preload).then(preload =>
      page.send('Page.addScriptToEvaluateOnNewDocument', { source: channelScript(preload) }),
    ),
    page.send('Page.addScriptToEvaluateOnNewDocument', {
      source: surfaceScript(iconAddress(options.icon)),
      worldName: SURFACE_WORLD,
    }),
    page.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
  ]);
  frame = await makeFrame(connection, page, targetId, {
    leastWidth: options.leastWidth,
    leastHeight: options.leastHeight,
    onPlace: () => {
      for (const listener of listeners.place) listener();
    },
    onFullScreen: on => {
      for (const listener of listeners.fullScreen) listener(on);
    },
  });
  const ready = frame;
  await ready.place(options.place(ready.displays().map((display: Display) => display.workArea)));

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
      const send = () => deliver(receiver, 'event', channel, payload);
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
        await page.send('Page.bringToFront');
      }),
    setCloseQuestion: mayClose => {
      question = mayClose;
    },
    leaveBox: async () => destroyed || (await leaveBox()) !== 'refused',
    close,
    destroy,
    setMenu: next => {
      menu = next;
      if (isLoaded) void tryCommand('setMenu', menuView(menu));
    },
    menu: () => menu,
    showMessage: box => (destroyed ? Promise.resolve(box.cancelButton) : questions.showMessage(box)),
    showOpenPicker: picker => (destroyed ? Promise.resolve(null) : questions.showOpenPicker(picker)),
    showSavePicker: picker => (destroyed ? Promise.resolve(null) : questions.showSavePicker(picker)),
    readClipboard: () => whileOpen({ text: '', html: '' }, readClipboard),
    writeClipboard: ({ text, html }) =>
      whileOpen(false, async () => (await command('putOnClipboard', text, html)) === true),
    edit: which => whileOpen(undefined, () => edit(which)),
    driver: makeDriver(page, questions, command),
  };
}

/** The window's icon is the page's: handed over as a data address, since the page's own files are not asked for it. */
function iconAddress(file: string | null): string | null {
  try {
    if (!file) return null;
    const type = extname(file).toLowerCase() === '.ico' ? 'image/x-icon' : 'image/png';
    return `data:${type};base64,${readFileSync(file).toString('base64')}`;
  } catch {
    return null;
  }
}
