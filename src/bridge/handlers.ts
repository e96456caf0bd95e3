/** The main process's end of the bridge: the handlers of one table, found by the channel a request arrives on. */
import { type Handlers, OPERATIONS, type Operation, PRINT_MESSAGES, PRINT_OPERATIONS } from './operations.ts';

/** Answers one request. Throws for a channel that the table does not have, which the page's end never asks. */
type Answerer = (channel: string, sent: readonly unknown[]) => unknown;

type Handler = (...sent: readonly unknown[]) => unknown;

function answererOver(rows: Readonly<Record<string, Operation<never>>>, handlers: object): Answerer {
  const byChannel = new Map(
    Object.entries(rows).map(([name, row]) => {
      return [row.channel, { handler: (handlers as Readonly<Record<string, Handler>>)[name]!, row }] as const;
    }),
  );
  return (channel, sent) => {
    const found = byChannel.get(channel);
    if (found === undefined) throw new Error(`bridge: nothing answers ${channel}`);
    const { handler, row } = found;
    const answer = handler(...sent.slice(0, row.rules.length));
    return row.short === undefined ? answer : row.short.packed(answer);
  };
}

export const answersOf = (handlers: Handlers<typeof OPERATIONS>): Answerer => answererOver(OPERATIONS, handlers);

export const printAnswersOf = (
  handlers: Handlers<typeof PRINT_OPERATIONS> & Handlers<typeof PRINT_MESSAGES>,
): Answerer => answererOver({ ...PRINT_OPERATIONS, ...PRINT_MESSAGES }, handlers);
