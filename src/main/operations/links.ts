/** Links on cells, as the page asks for them. */
import type { Handlers, OPERATIONS } from '../../bridge/operations.ts';
import type { Session } from '../session/index.ts';
import { blockIn, bookAndSheet, cellIn, NOT_A_BLOCK, NOT_A_CELL, NOT_OPEN, refusal, textsIn } from './checks.ts';
import { afterChange } from './replies.ts';
import type { Shell } from './types.ts';

const TOO_LONG = refusal('That is too long for a link.');

export function linkHandlers(shell: Shell) {
  const onCell = <Answer>(
    id: unknown,
    index: unknown,
    ref: unknown,
    ask: (book: Session, i: number, cell: string) => Answer,
  ) => {
    const on = bookAndSheet(shell, id, index);
    if (on === null) return NOT_OPEN;
    const cell = cellIn(ref);
    return cell === null ? NOT_A_CELL : ask(on.book, on.i, cell);
  };
  return {
    linkAt: (id, index, ref) => onCell(id, index, ref, (book, i, cell) => book.linkAt(i, cell)),
    link: (id, index, range, wanted) => {
      const on = bookAndSheet(shell, id, index);
      if (on === null) return NOT_OPEN;
      const block = blockIn(range);
      if (block === null) return NOT_A_BLOCK;
      const texts = textsIn(wanted, 'address', 'place', 'words', 'tip');
      return texts === null ? TOO_LONG : afterChange(on.book, on.book.link(on.i, block, texts));
    },
    unlink: (id, index, ref) => onCell(id, index, ref, (book, i, cell) => afterChange(book, book.unlink(i, cell))),
  } satisfies Partial<Handlers<typeof OPERATIONS>>;
}
