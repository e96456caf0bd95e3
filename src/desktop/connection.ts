// The browser's debugging protocol over a pair of pipes: one JSON message after another, each ended by a zero byte.
// Nothing listens on a port, so nothing else on the computer can reach the browser.

import { randomUUID } from 'node:crypto';
import type { Readable, Writable } from 'node:stream';

type Params = Readonly<Record<string, unknown>>;

// biome-ignore lint/suspicious/noExplicitAny: an answer's shape is the protocol's, and differs with every method
export type Answer = any;

/** A parameter that is bytes, however many. The protocol has them as base64. */
interface Binary {
  readonly name: string;
  readonly bytes: Uint8Array;
}

/** Stands where the bytes go. No parameter beside them can hold it: it is drawn anew with every run. */
const MARK = randomUUID();

/** So many bytes are encoded at a time: three make whole letters, and larger pieces cost far more. */
const PIECE = 3 * 16_384;

/** One target's end of the connection: the browser itself, or a page attached to. */
export interface Session {
  /** Rejects when the browser refuses, and when the connection ends before the answer. */
  send(method: string, params?: Params, binary?: Binary): Promise<Answer>;
  on(event: string, listener: (params: Answer) => void): void;
}

export interface Connection extends Session {
  session(id: string): Session;
  /** Rejects everything that still waits, and everything asked from now on. */
  end(): void;
}

interface Waiting {
  readonly method: string;
  readonly resolve: (answer: Answer) => void;
  readonly reject: (error: Error) => void;
}

const ENDED = 'desktop: the browser has ended';

export function connect(toBrowser: Writable, fromBrowser: Readable): Connection {
  const waiting = new Map<number, Waiting>();
  const listeners = new Map<string, ((params: Answer) => void)[]>();
  let lastId = 0;
  let ended = false;
  /** The pieces of a message that has not ended yet; joined once, so that a long one is not copied with every piece. */
  let pieces: Buffer[] = [];

  const receive = (text: string) => {
    const message = JSON.parse(text);
    if (message.id === undefined) {
      for (const listener of listeners.get(`${message.sessionId ?? ''} ${message.method}`) ?? [])
        listener(message.params);
      return;
    }
    const asked = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.error) asked?.reject(new Error(`desktop: ${asked.method}: ${message.error.message}`));
    else asked?.resolve(message.result);
  };

  fromBrowser.on('data', (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      pieces.push(chunk.subarray(start, end));
      const message = pieces.length === 1 ? pieces[0]! : Buffer.concat(pieces);
      pieces = [];
      start = end + 1;
      receive(message.toString('utf8'));
    }
    if (start < chunk.length) pieces.push(chunk.subarray(start));
  });

  const end = () => {
    ended = true;
    for (const asked of waiting.values()) asked.reject(new Error(ENDED));
    waiting.clear();
  };
  // A pipe that breaks says only what the process's end says as well.
  toBrowser.on('error', end);
  fromBrowser.on('error', end);
  fromBrowser.on('close', end);

  /** The bytes go out as they are encoded: as a part of the message they would be copied and gone through four times. */
  const writeWith = (message: { readonly params: Params }, { name, bytes }: Binary) => {
    const [before, after] = JSON.stringify({ ...message, params: { ...message.params, [name]: MARK } }).split(MARK);
    const { buffer, byteOffset, length } = bytes;
    toBrowser.write(before!);
    for (let at = 0; at < length; at += PIECE) {
      const piece = Buffer.from(buffer, byteOffset + at, Math.min(PIECE, length - at));
      toBrowser.write(piece.toString('base64'), 'latin1');
    }
    toBrowser.write(`${after}\0`);
  };

  const session = (sessionId: string): Session => ({
    send: (method, params = {}, binary) =>
      new Promise((resolve, reject) => {
        if (ended) return reject(new Error(ENDED));
        const id = ++lastId;
        waiting.set(id, { method, resolve, reject });
        const message = { id, method, sessionId: sessionId || undefined, params };
        if (binary === undefined) toBrowser.write(`${JSON.stringify(message)}\0`);
        else writeWith(message, binary);
      }),
    on: (event, listener) => {
      const key = `${sessionId} ${event}`;
      listeners.set(key, [...(listeners.get(key) ?? []), listener]);
    },
  });

  return { ...session(''), session, end };
}
