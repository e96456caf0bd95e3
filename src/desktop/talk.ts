// What a page asks for and is told: its requests and their answers, its events, its faults. Whatever runs in it is taken for a
// stranger: a message that is none is passed over.

import type { Answer, Session } from './connection.ts';
import { HANDOVER, readMessage } from './page/channel.ts';
import { PAGE_BINDING } from './page/source.ts';
import type { WindowOptions } from './types.ts';

/** The browser takes a long text in pieces of this many letters three times faster than whole. */
const PIECE = 65_536;

interface TalkOptions extends Pick<WindowOptions, 'onRequest' | 'onFault'> {
  /** The browser's name of the frame that the page is in. */
  readonly frameId: string;
  /** The page wants a new window at that address. */
  readonly onOpen: (address: string) => void;
  /** Is given every answer as a promise, as it is asked for. */
  readonly onAnswer?: (answer: Promise<unknown>, channel: string) => void;
}

export interface Talk {
  /** Sends the page an event. */
  send(channel: string, payload: unknown): void;
}

/** Listens to a page from before its first script. */
export function talkWith(page: Session, options: TalkOptions): Talk {
  let mainContext = 0;
  /** The page's function that takes answers and events. */
  let receiver: string | null = null;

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

  page.on('Runtime.bindingCalled', ({ name, payload, executionContextId }: Answer) => {
    const message = name === PAGE_BINDING && executionContextId === mainContext ? readMessage(payload) : null;
    if (!message) return;
    if ('open' in message) return options.onOpen(message.open);
    const answered = answer(message.id, message.channel, message.args);
    options.onAnswer?.(answered, message.channel);
  });

  page.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.auxData.frameId !== options.frameId || !context.auxData.isDefault) return;
    mainContext = context.id;
    receiver = null;
  });

  // --- Its faults ---

  const onConsole = (message: string, source = '', line = 0) =>
    options.onFault({ kind: 'console', message, source, line });

  page.on('Runtime.consoleAPICalled', ({ type, args, stackTrace, executionContextId }: Answer) => {
    const isHandover = type === 'debug' && args[0]?.value === HANDOVER && executionContextId === mainContext;
    // The layer's own script is the first to run in a page.
    if (isHandover) receiver ??= args[1]?.objectId ?? null;
    else if (type === 'warning' || type === 'error' || type === 'assert') {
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

  return { send: (channel, payload) => deliver(receiver, 'event', channel, payload) };
}
