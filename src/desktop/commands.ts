// The program's calls of the functions that the layer defined in the window, under the name `desktop`.

import type { Session } from './connection.ts';

/** Calls one of them by its name, and answers what it answers. */
export type Command<Commands> = <Name extends keyof Commands>(
  name: Name,
  ...args: Commands[Name] extends (...args: infer Args) => unknown ? Args : never
) => Promise<unknown>;

/** `where` answers the document as it is now; a `context` is the browser's name of a world of its own there. */
export function makeCommand<Commands>(
  where: () => { readonly session: Session; readonly context?: string },
): Command<Commands> {
  return async (name, ...args) => {
    const { session, context } = where();
    const { result, exceptionDetails: thrown } = await session.send('Runtime.evaluate', {
      expression: `desktop.${String(name)}(${args.map(value => JSON.stringify(value)).join(', ')})`,
      uniqueContextId: context,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (thrown) throw new Error(`desktop: ${String(name)}: ${thrown.exception?.description ?? thrown.text}`);
    return result.value;
  };
}

/** A call that fails answers null: nobody can do anything about a window that has gone. */
export const quietly =
  <Commands>(command: Command<Commands>): Command<Commands> =>
  (...call) =>
    command(...call).catch(() => null);
