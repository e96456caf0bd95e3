/**
 * The main process's end of the bridge: the handlers of one table, found by the channel a request arrives on. An
 * operation without a handler does not exist in this version, so the page is not given it and the menu does not show it.
 */
import { type Handlers, OPERATIONS, type Operation, PRINT_MESSAGES, PRINT_OPERATIONS } from './operations.ts';

export type Answerer = {
  /** The names of the operations answered: what the page's end is made with. */
  readonly standing: readonly string[];
  /** Answers one request. Throws for a channel that has no handler, which the page's end never asks. */
  readonly answer: (channel: string, sent: readonly unknown[]) => unknown;
};

type Handler = (...sent: readonly unknown[]) => unknown;

function answererOver(rows: Readonly<Record<string, Operation<never>>>, handlers: object): Answerer {
  const byChannel = new Map<string, { readonly handler: Handler; readonly row: Operation<never> }>();
  const standing: string[] = [];
  for (const [name, row] of Object.entries(rows)) {
    const handler = (handlers as Readonly<Record<string, Handler | undefined>>)[name];
    if (handler === undefined) continue;
    standing.push(name);
    byChannel.set(row.channel, { handler, row });
  }
  return {
    standing,
    answer(channel, sent) {
      const found = byChannel.get(channel);
      if (found === undefined) throw new Error(`bridge: nothing answers ${channel}`);
      const { handler, row } = found;
      const answer = handler(...sent.slice(0, row.rules.length));
      return row.short === undefined ? answer : row.short.packed(answer);
    },
  };
}

export const answersOf = (handlers: Handlers<typeof OPERATIONS>): Answerer => answererOver(OPERATIONS, handlers);

export const printAnswersOf = (
  handlers: Handlers<typeof PRINT_OPERATIONS> & Handlers<typeof PRINT_MESSAGES>,
): Answerer => answererOver({ ...PRINT_OPERATIONS, ...PRINT_MESSAGES }, handlers);
