/**
 * The page's end of the bridge, run before any script of the page: it makes the one object through which the page
 * reaches the main process and leaves nothing else behind. scripts/build.ts bundles this file; preload.ts wraps the
 * bundle for the window that is to run it.
 */
import { listsHeard } from './changelist.ts';
import { EVENTS, type Subscriptions } from './events.ts';
import { type Asked, OPERATIONS, type Operation, PRINT_MESSAGES, PRINT_OPERATIONS } from './operations.ts';

/** What the host hands this side: the only holder of it is the object made here. */
export type PageChannel = {
  ask(channel: string, args: readonly unknown[]): Promise<unknown>;
  tell(channel: string, args: readonly unknown[]): void;
  hear(channel: string, listener: (payload: unknown) => void): void;
};

export type Qor = Asked<typeof OPERATIONS> & Subscriptions;
export type QorPrint = Asked<typeof PRINT_OPERATIONS> & {
  readonly going: (count: number) => void;
  readonly drawn: (count: number, why?: string) => void;
};

type Rows = Readonly<Record<string, Operation<never>>>;

const coerced = (row: Operation<never>, given: readonly unknown[]): readonly unknown[] =>
  row.rules.map((rule, place) => rule(given[place]));

/** One function an operation. */
function askers(rows: Rows, channel: PageChannel): Record<string, unknown> {
  const object: Record<string, unknown> = {};
  const withList = listsHeard();
  for (const [name, row] of Object.entries(rows)) {
    const { short } = row;
    const ask = async (...given: unknown[]) => {
      const args = coerced(row, given);
      const answer = await channel.ask(name, args);
      // An answer that opens a workbook names it.
      const bookId = () => (answer as { readonly bookId?: unknown } | null)?.bookId ?? args[0];
      return withList(answer, () => channel.ask('changes' satisfies keyof Qor, [bookId()]));
    };
    object[name] = short === undefined ? ask : async (...given: unknown[]) => short.opened(await ask(...given));
  }
  return object;
}

export function qorOver(channel: PageChannel): Qor {
  const object = askers(OPERATIONS, channel);
  for (const [name, { channel: heard, hands }] of Object.entries(EVENTS)) {
    object[name] = (callback: (payload: unknown) => void) => {
      channel.hear(heard, payload => callback(hands(payload)));
    };
  }
  return Object.freeze(object) as unknown as Qor;
}

export function qorPrintOver(channel: PageChannel): QorPrint {
  const object = askers(PRINT_OPERATIONS, channel);
  for (const [name, row] of Object.entries(PRINT_MESSAGES)) {
    object[name] = (...given: unknown[]) => channel.tell(name, coerced(row, given));
  }
  return Object.freeze(object) as unknown as QorPrint;
}

const MAKERS = { qor: qorOver, qorPrint: qorPrintOver };

/** Puts the object into the page under its name, where no script can replace it. */
export function install(name: keyof typeof MAKERS, channel: PageChannel): void {
  Object.defineProperty(globalThis, name, { value: MAKERS[name](channel), enumerable: true });
}
