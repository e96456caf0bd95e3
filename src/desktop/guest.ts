// The page as the window holds it: in a frame of the program's own document, in a process of its own. Whatever runs in it is
// taken for a stranger: a message that is none is passed over, an address leaves only after a person's press.

import { type Command, makeCommand } from './commands.ts';
import type { Answer, Connection, Session } from './connection.ts';
import { answerPage, COVER, ORIGIN, type PageAnswer } from './files.ts';
import { HANDOVER, readMessage } from './page/channel.ts';
import type { GroundCommands, GroundMessage } from './page/messages.ts';
import { channelScript, GROUND_BINDING, GROUND_WORLD, groundScript, PAGE_BINDING } from './page/source.ts';
import type { WindowOptions } from './types.ts';

/** The browser takes a long text in pieces of this many letters three times faster than whole. */
const PIECE = 65_536;

export interface GuestOptions
  extends Pick<WindowOptions, 'files' | 'policy' | 'preload' | 'onRequest' | 'onAddress' | 'onFault'> {
  /** Puts the page at that address into the program's document; settles when it has loaded. */
  readonly show: (address: string) => Promise<unknown>;
  /** A menu entry was chosen in it. */
  readonly onMenu: (path: readonly number[]) => void;
  /** Its process has ended. */
  readonly onGone: () => void;
}

export interface Guest {
  /** Resolves when the page has loaded. */
  load(path: string): Promise<void>;
  /** The page now shown. */
  session(): Session;
  readonly command: Command<GroundCommands>;
  /** Sends the page an event. */
  send(channel: string, payload: unknown): void;
  /** The answers to what the page asks for from now on; the list grows until `end`. */
  overhear(): { readonly answers: readonly Promise<unknown>[]; readonly end: () => void };
}

/** `cover` is the program's document. */
export async function makeGuest(connection: Connection, cover: Session, options: GuestOptions): Promise<Guest> {
  /** The protocol's names of what the page now shown has. */
  let page: Session | null = null;
  let groundContext = '';
  let mainContext = 0;
  /** The page's function that takes answers and events. */
  let receiver: string | null = null;
  /** The address the layer itself is loading; every other navigation is refused. */
  let loading: string | null = null;
  /** What the page asks for while somebody listens. */
  let heard: Promise<unknown>[] | null = null;

  const session = () => {
    if (!page) throw new Error('desktop: no page is shown');
    return page;
  };
  const command = makeCommand<GroundCommands>(() => ({ session: session(), context: groundContext }));

  // --- The page's files, and nothing else ---

  /** An address goes out only when a person has just pressed something, and one for each press. */
  const handOut = async (address: string) => {
    if (address.startsWith(`${ORIGIN}/`)) return;
    if ((await command('takePress').catch(() => false)) === true) options.onAddress(address);
  };

  const serve = async (from: Session, { requestId, resourceType, request }: Answer) => {
    try {
      if (resourceType === 'Document' && request.url !== loading) {
        void handOut(request.url);
        // For any other reason the browser would leave the page and show an error in its place.
        await from.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
        return;
      }
      if (resourceType === 'Document') loading = null;
      await fulfill(from, requestId, await answerPage(options.files, options.policy, request.url));
    } catch {
      // The page has gone in the meantime.
    }
  };

  // --- Requests and events ---

  const deliver = (
    objectId: string | null,
    kind: 'answer' | 'refusal' | 'event',
    to: number | string,
    value: unknown,
  ) => {
    // A page that has gone since it asked needs no answer.
    if (!objectId || !page) return;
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

  const answer = async (id: number, channel: string, args: readonly unknown[]): Promise<unknown> => {
    const asker = receiver;
    try {
      const value = await options.onRequest(channel, args);
      if (id) deliver(asker, 'answer', id, value);
      return value;
    } catch (error) {
      if (id) deliver(asker, 'refusal', id, error instanceof Error ? error.message : String(error));
      return null;
    }
  };

  const hear = ({ name, payload, executionContextId }: Answer) => {
    if (name === GROUND_BINDING) {
      const message: GroundMessage = JSON.parse(payload);
      if (message.kind === 'address') options.onAddress(message.address);
      else options.onMenu(message.path);
      return;
    }
    const message = executionContextId === mainContext ? readMessage(payload) : null;
    if (!message) return;
    if ('open' in message) return void handOut(message.open);
    const answered = answer(message.id, message.channel, message.args);
    heard?.push(answered);
  };

  // --- The page's faults ---

  const onConsole = (message: string, source = '', line = 0) =>
    options.onFault({ kind: 'console', message, source, line });

  const hearConsole = ({ type, args, stackTrace, executionContextId }: Answer) => {
    const isHandover = type === 'debug' && args[0]?.value === HANDOVER && executionContextId === mainContext;
    // The layer's own script is the first to run in a page.
    if (isHandover) receiver ??= args[1]?.objectId ?? null;
    else if (type === 'warning' || type === 'error' || type === 'assert') {
      const words = args.map((arg: Answer) => arg.value ?? arg.description ?? arg.type).join(' ');
      const at = stackTrace?.callFrames[0];
      onConsole(words, at?.url, at ? at.lineNumber + 1 : 0);
    }
  };

  // --- A page that was put into the program's document ---

  const take = async (next: Session, frameId: string) => {
    page = next;
    next.on('Fetch.requestPaused', paused => serve(next, paused));
    next.on('Runtime.bindingCalled', hear);
    next.on('Runtime.consoleAPICalled', hearConsole);
    next.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.auxData.frameId !== frameId) return;
      if (context.name === GROUND_WORLD) groundContext = context.uniqueId;
      if (!context.auxData.isDefault) return;
      mainContext = context.id;
      receiver = null;
    });
    next.on('Runtime.exceptionThrown', ({ exceptionDetails: thrown }) => {
      onConsole(thrown.exception?.description ?? thrown.text, thrown.url, thrown.lineNumber + 1);
    });
    next.on('Log.entryAdded', ({ entry }) => {
      if (entry.level === 'warning' || entry.level === 'error') onConsole(entry.text, entry.url, entry.lineNumber);
    });
    // Opening the document anew takes away all that keeps the page in its place. Ours never does.
    next.on('Page.documentOpened', () => void next.send('Page.crash').catch(() => {}));
    next.on('Inspector.targetCrashed', () => {
      if (page === next) options.onGone();
    });
    const source = channelScript(await options.preload);
    // Answered in their order, so the page begins once all of them hold.
    await Promise.all([
      next.send('Page.enable'),
      next.send('Runtime.enable'),
      next.send('Log.enable'),
      next.send('Inspector.enable'),
      next.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      // A press on a file box of the page brings up nothing.
      next.send('Page.setInterceptFileChooserDialog', { enabled: true }),
      next.send('Runtime.addBinding', { name: PAGE_BINDING }),
      next.send('Runtime.addBinding', { name: GROUND_BINDING, executionContextName: GROUND_WORLD }),
      next.send('Page.addScriptToEvaluateOnNewDocument', { source }),
      next.send('Page.addScriptToEvaluateOnNewDocument', { source: groundScript(), worldName: GROUND_WORLD }),
      next.send('Runtime.runIfWaitingForDebugger'),
    ]);
  };

  cover.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    const next = connection.session(sessionId);
    if (targetInfo.type === 'iframe') take(next, targetInfo.targetId).catch(() => {});
    else next.send('Runtime.runIfWaitingForDebugger').catch(() => {});
  });
  await cover.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
  // The request for the page itself is still the document's that holds it.
  cover.on('Fetch.requestPaused', paused => {
    if (!paused.request.url.startsWith(`${COVER}/`)) void serve(cover, paused);
  });

  return {
    session,
    command,
    load: async path => {
      loading = `${ORIGIN}/${path}`;
      await options.show(loading);
    },
    send: (channel, payload) => deliver(receiver, 'event', channel, payload),
    overhear: () => {
      const answers: Promise<unknown>[] = [];
      heard = answers;
      return {
        answers,
        end: () => {
          heard = null;
        },
      };
    },
  };
}

export async function fulfill(session: Session, requestId: string, answer: PageAnswer): Promise<void> {
  await session.send('Fetch.fulfillRequest', {
    requestId,
    responseCode: answer.status,
    responseHeaders: answer.headers,
    body: answer.body.toString('base64'),
  });
}
