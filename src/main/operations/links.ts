/** Links on cells, as the page asks for them. */
import { refused, textsIn } from './checks.ts';
import { afterChange } from './replies.ts';
import type { Answers } from './types.ts';

const TOO_LONG = refused('That is too long for a link.');

export const LINKS = {
  link: (book, sheet, block, wanted) => {
    // One null from `textsIn` refuses the whole link before the session is called, so no link is
    // made from a shortened address.
    const texts = textsIn(wanted, 'address', 'place', 'words', 'tip');
    return texts === null ? TOO_LONG : afterChange(book, book.link(sheet, block, texts));
  },
} satisfies Partial<Answers>;
