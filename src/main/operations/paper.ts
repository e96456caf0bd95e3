/** A sheet's paper, its pages and what they are drawn from. */
import { recordIn, refused, type Sent, textsIn } from './checks.ts';
import { afterChange } from './replies.ts';
import type { Answers, Shell } from './types.ts';

/** The changes made plain. A print area of many blocks is a longer text than others, and means another when it is cut. */
function changesIn(value: unknown): Sent | null {
  const sent = recordIn(value);
  if (typeof sent['area'] !== 'string') return sent;
  const whole = textsIn(value, 'area');
  return whole && { ...sent, ...whole };
}

export const paperHandlers = (shell: Shell) =>
  ({
    paperOf: (book, sheet) => {
      const paper = book.paperOf(sheet);
      return paper.ok ? { ...paper, units: shell.units } : paper;
    },
    setPaper: (book, sheet, changes) => {
      const wanted = changesIn(changes);
      return wanted === null
        ? refused('That is not a block of cells to print.')
        : afterChange(book, book.setPaper(sheet, wanted));
    },
  }) satisfies Partial<Answers>;
