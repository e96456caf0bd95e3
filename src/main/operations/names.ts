/** What the workbook says of itself: its details, and its names for cells. */
import { MOST_TYPED, numberIn, refused, textIn, textsIn } from './checks.ts';
import { afterChange } from './replies.ts';
import type { Answers } from './types.ts';

const TOO_LONG = refused('That is too long for a name, its formula or its note.');
const MOST_DETAILS = 20;

export const NAMES = {
  setDetails: (book, changes) => {
    const sent = typeof changes === 'object' && changes !== null ? Object.entries(changes) : [];
    const texts = sent.slice(0, MOST_DETAILS).filter(([, text]) => typeof text === 'string');
    // A detail is far shorter; one cut would be taken for what was typed.
    const given = texts.map(([key, text]) => [key, text.slice(0, MOST_TYPED)]);
    return afterChange(book, book.setDetails(Object.fromEntries(given)));
  },
  setName: (book, key, wanted) => {
    const texts = textsIn(wanted, 'name', 'text', 'comment');
    if (texts === null) return TOO_LONG;
    const scope = numberIn((wanted as { readonly scope?: unknown } | null)?.scope);
    const result = book.setName(key === null ? null : textIn(key), {
      ...texts,
      scope: Number.isInteger(scope) && scope >= -1 ? scope : -1,
    });
    return { ...afterChange(book, result), named: result.ok ? result.named : '' };
  },
} satisfies Partial<Answers>;
