// The page's end of the requests and events, run in the page's own world before any of its scripts.
//
// These functions are sent to the page as text, so each stands on its own: it may use its arguments and what every page
// has, and nothing else of this module.

import type { PageHost } from '../types.ts';

/** What the page sends: a request (id 0: nobody waits for the answer), or an address for a new window. */
type PageMessage =
  { readonly id: number; readonly channel: string; readonly args: readonly unknown[] } | { readonly open: string };

/** What the program calls in the page: an answer, a refusal (the error's message), or an event, as JSON in pieces. */
type PageReceiver = (kind: 'answer' | 'refusal' | 'event', to: number | string, piece: string, isLast: boolean) => void;

/** What the page sent, or null: a script in it can send anything. */
export function readMessage(payload: string): PageMessage | null {
  try {
    const { open, id, channel, args } = JSON.parse(payload);
    if (typeof open === 'string') return { open };
    return Number.isSafeInteger(id) && typeof channel === 'string' && Array.isArray(args)
      ? { id, channel, args }
      : null;
  } catch {
    return null;
  }
}

/** The first argument of the console message that hands the receiver out. */
export const HANDOVER = 'desktop: the page can be spoken to';

export function openChannel(
  origin: string,
  binding: string,
  handover: string,
  preload: ((host: PageHost) => void) | null,
): void {
  const scope = globalThis as unknown as Record<string, unknown>;
  const send = scope[binding] as (text: string) => void;
  delete scope[binding];
  // The page lies in the program's own document; what lies in the page, an empty frame too, is none of the program's.
  if (location.origin !== origin || window.parent !== window.top) return;
  const { parse, stringify } = JSON;
  const tell = (message: PageMessage) => send(stringify(message));

  const waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  const listeners = new Map<string, ((payload: unknown) => void)[]>();
  let lastId = 0;

  let json = '';

  const receive: PageReceiver = (kind, to, piece, isLast) => {
    json += piece;
    if (!isLast) return;
    const value = parse(json);
    json = '';
    if (typeof to === 'string') {
      for (const listener of listeners.get(to) ?? []) listener(value);
      return;
    }
    const asked = waiting.get(to);
    waiting.delete(to);
    if (kind === 'answer') asked?.resolve(value);
    else asked?.reject(new Error(value));
  };
  // As an argument of a console message the function reaches the program without ever having a name in the page.
  console.debug(handover, receive);

  Object.defineProperty(globalThis, 'open', {
    value: (address?: string | URL) => {
      if (address !== undefined && URL.canParse(String(address), location.href)) {
        tell({ open: new URL(String(address), location.href).href });
      }
      return null;
    },
  });

  preload?.({
    ask: (channel, args) =>
      new Promise((resolve, reject) => {
        waiting.set(++lastId, { resolve, reject });
        tell({ id: lastId, channel, args });
      }),
    tell: (channel, args) => tell({ id: 0, channel, args }),
    hear: (channel, listener) => {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
    },
  });
}
