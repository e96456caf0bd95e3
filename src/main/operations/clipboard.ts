/** Copy and paste with the computer's clipboard, fills, blocks dragged, and looks copied and cleared. */
import { tableText } from '../clipboardtables.ts';
import { isCopiedHere } from '../session/clipboard.ts';
import type { Session } from '../session/index.ts';
import { CANCELLED, idOf, NOT_OPEN, NOT_PRESSED, refused, textIn } from './checks.ts';
import { afterChange } from './replies.ts';
import type { Answers, Shell } from './types.ts';

function pasted(book: Session, result: ReturnType<Session['paste']>) {
  const { pasted = null, said = null } = result.ok ? result : {};
  return { ...afterChange(book, result), pasted, said };
}

export const clipboardHandlers = (shell: Shell) =>
  ({
    copy: async (book, sheet, block, cut) => {
      const copied = book.copy(sheet, block, { cut: cut === true });
      if (!copied.ok) return copied;
      const { text, html, copying } = copied;
      if (await shell.writeClipboard({ text, html })) return { ok: true, copying };
      // Without its text on the clipboard a paste would not know the copy.
      book.endCopy();
      return refused('The clipboard could not be written to, so nothing was copied. Try again.');
    },
    paste: async (book, sheet, block, how) => {
      if (!(await shell.pressed())) return refused(NOT_PRESSED);
      const { text, html } = await shell.readClipboard();
      // Whoever waits gives up the turn, and another workbook may have been opened meanwhile.
      if (idOf(shell, book) === null) return NOT_OPEN;
      const given = isCopiedHere(text) ? text : (tableText(html, text) ?? text);
      return pasted(book, book.paste(sheet, block, { how: textIn(how) || 'all', text: given }));
    },
    pasteOnce: (book, sheet, block) => {
      const result = book.paste(sheet, block, { text: book.copied?.text ?? '' });
      return result.ok ? { ...pasted(book, result), ...book.endCopy() } : pasted(book, result);
    },
    autofill: (book, sheet, from, to, turned) =>
      afterChange(book, book.autofill(sheet, from, to, turned === true ? { turned } : undefined)),
    drag: async (book, sheet, from, to, given) => {
      const copy = given === true;
      const over = book.dragLoses(sheet, from, to, { copy });
      if (over !== null && !(await shell.confirmReplace(`${over} holds something already. Put the cells over it?`))) {
        return CANCELLED;
      }
      return pasted(book, book.drag(sheet, from, to, { copy }));
    },
    moveBetween: (book, sheet, lines, to) => pasted(book, book.moveBetween(sheet, lines, to)),
  }) satisfies Partial<Answers>;
