/** Summary tables and tick boxes, as the page asks for them. */
import type { Handlers, OPERATIONS } from '../../bridge/operations.ts';
import { asksOf, numberIn, recordIn } from './checks.ts';
import { afterChange } from './replies.ts';
import type { Shell } from './types.ts';

/** One more than is ever taken, so that too many are refused and not cut. */
const MOST_FIELDS = 3;

const fieldsIn = (sent: unknown): readonly number[] =>
  Array.isArray(sent) ? sent.slice(0, MOST_FIELDS).map(numberIn) : [];

export function summaryHandlers(shell: Shell) {
  const { onBlock } = asksOf(shell);
  return {
    summaryList: (id, index, range) => onBlock(id, index, range, (book, i, block) => book.summaryList(i, block)),
    makeSummary: (id, index, range, layout) =>
      onBlock(id, index, range, (book, i, block) => {
        const { down, across, value } = recordIn(layout);
        const { field, count } = recordIn(value);
        const asked = {
          down: fieldsIn(down),
          across: fieldsIn(across),
          value: { field: numberIn(field), count: count === true },
        };
        return afterChange(book, book.makeSummary(i, block, asked));
      }),
    ticks: (id, index, range) => onBlock(id, index, range, (book, i, block) => afterChange(book, book.ticks(i, block))),
  } satisfies Partial<Handlers<typeof OPERATIONS>>;
}
