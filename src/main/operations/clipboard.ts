/** Copy and paste with the computer's clipboard, fills, blocks dragged, and looks copied and cleared. */
import type { Handlers, OPERATIONS } from '../../bridge/operations.ts';
import { tableText } from '../clipboardtables.ts';
import { isCopiedHere } from '../session/clipboard.ts';
import type { Session } from '../session/index.ts';
import { blockIn, bookAndSheet, NOT_A_BLOCK, NOT_OPEN, NOT_PRESSED, numberIn, refusal, textIn } from './checks.ts';
import { afterChange, type Result } from './replies.ts';
import type { Shell } from './types.ts';

export function clipboardHandlers(shell: Shell) {
  /** The book, the sheet and the blocks are looked at first, in this order. */
  const onBlocks = (
    id: unknown,
    index: unknown,
    ranges: readonly unknown[],
    change: (book: Session, i: number, blocks: readonly string[]) => Result,
  ) => {
    const on = bookAndSheet(shell, id, index);
    if (on === null) return NOT_OPEN;
    const blocks = ranges.map(blockIn).filter(block => block !== null);
    return blocks.length < ranges.length ? NOT_A_BLOCK : afterChange(on.book, change(on.book, on.i, blocks));
  };

  return {
    copy: async (id, index, range, cut) => {
      const on = bookAndSheet(shell, id, index);
      if (on === null) return NOT_OPEN;
      const block = blockIn(range);
      if (block === null) return NOT_A_BLOCK;
      const { book, i } = on;
      const copied = book.copy(i, block, { cut: cut === true });
      if (!copied.ok) return copied;
      const { text, html, copying } = copied;
      if (await shell.writeClipboard({ text, html })) return { ok: true, copying };
      // Without its text on the clipboard a paste would not know the copy.
      book.endCopy();
      return refusal('The clipboard could not be written to, so nothing was copied. Try again.');
    },
    paste: async (id, index, range, how) => {
      if (bookAndSheet(shell, id, index) === null) return NOT_OPEN;
      if (blockIn(range) === null) return NOT_A_BLOCK;
      if (!(await shell.pressed())) return refusal(NOT_PRESSED);
      const { text, html } = await shell.readClipboard();
      const given = isCopiedHere(text) ? text : (tableText(html, text) ?? text);
      let [pasted, said]: (string | null)[] = [null, null];
      const answer = onBlocks(id, index, [range], (book, i, [block = '']) => {
        const result = book.paste(i, block, { how: textIn(how) || 'all', text: given });
        if (result.ok) [pasted, said] = [result.pasted, result.said ?? null];
        return result;
      });
      return { ...answer, pasted, said };
    },
    fill: (id, index, range, dir) =>
      onBlocks(id, index, [range], (book, i, [block = '']) => book.fill(i, block, dir === 'right' ? 'right' : 'down')),
    autofill: (id, index, from, to) =>
      onBlocks(id, index, [from, to], (book, i, [block = '', out = '']) => book.autofill(i, block, out)),
    drag: (id, index, from, to, copy) => {
      let said: string | null = null;
      const answer = onBlocks(id, index, [from, to], (book, i, [block = '', onto = '']) => {
        const result = book.drag(i, block, onto, { copy: copy === true });
        if (result.ok) said = result.said ?? null;
        return result;
      });
      return { ...answer, said };
    },
    copyLook: (id, fromIndex, from, index, range) => {
      const source = numberIn(fromIndex);
      return onBlocks(id, index, [from, range], (book, i, [block = '', onto = '']) =>
        book.copyLook(Number.isNaN(source) ? 0 : source, block, i, onto),
      );
    },
    clearLooks: (id, index, range) =>
      onBlocks(id, index, [range], (book, i, [block = '']) => book.clearLooks(i, block)),
  } satisfies Partial<Handlers<typeof OPERATIONS>>;
}
