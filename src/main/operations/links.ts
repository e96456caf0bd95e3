/** Links on cells, as the page asks for them. */
import type { Handlers, OPERATIONS } from '../../bridge/operations.ts';
import { asksOf, refusal, textsIn } from './checks.ts';
import { afterChange } from './replies.ts';
import type { Shell } from './types.ts';

const TOO_LONG = refusal('That is too long for a link.');

export function linkHandlers(shell: Shell) {
  const { onCell, onBlock } = asksOf(shell);
  return {
    linkAt: (id, index, ref) => onCell(id, index, ref, (book, i, cell) => book.linkAt(i, cell)),
    link: (id, index, range, wanted) =>
      onBlock(id, index, range, (book, i, block) => {
        const texts = textsIn(wanted, 'address', 'place', 'words', 'tip');
        return texts === null ? TOO_LONG : afterChange(book, book.link(i, block, texts));
      }),
    unlink: (id, index, ref) => onCell(id, index, ref, (book, i, cell) => afterChange(book, book.unlink(i, cell))),
  } satisfies Partial<Handlers<typeof OPERATIONS>>;
}
