/** Summary tables and tick boxes, as the page asks for them. */
import { numberIn, recordIn } from './checks.ts';
import { afterChange } from './replies.ts';
import type { Answers } from './types.ts';

/** One more than is ever taken, so that too many are refused and not cut. */
const MOST_FIELDS = 3;

const fieldsIn = (sent: unknown): readonly number[] =>
  Array.isArray(sent) ? sent.slice(0, MOST_FIELDS).map(numberIn) : [];

export const SUMMARIES = {
  makeSummary: (book, sheet, block, layout) => {
    const { down, across, value } = recordIn(layout);
    const { field, count } = recordIn(value);
    const asked = {
      down: fieldsIn(down),
      across: fieldsIn(across),
      value: { field: numberIn(field), count: count === true },
    };
    return afterChange(book, book.makeSummary(sheet, block, asked));
  },
} satisfies Partial<Answers>;
