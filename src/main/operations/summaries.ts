/** Tick boxes, as the page asks for them. */
import type { Handlers, OPERATIONS } from '../../bridge/operations.ts';
import { blockIn, bookAndSheet, NOT_A_BLOCK, NOT_OPEN } from './checks.ts';
import { afterChange } from './replies.ts';
import type { Shell } from './types.ts';

export const summaryHandlers = (shell: Shell) =>
  ({
    ticks: (id, index, range) => {
      const on = bookAndSheet(shell, id, index);
      if (on === null) return NOT_OPEN;
      const block = blockIn(range);
      return block === null ? NOT_A_BLOCK : afterChange(on.book, on.book.ticks(on.i, block));
    },
  }) satisfies Handlers<typeof OPERATIONS>;
