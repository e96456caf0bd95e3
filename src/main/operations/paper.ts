/** A sheet's paper, its pages and what they are drawn from. */
import type { Handlers, OPERATIONS } from '../../bridge/operations.ts';
import { bookAndSheet, cellIn, NOT_A_CELL, NOT_OPEN, recordIn, refusal, type Sent, textIn, textsIn } from './checks.ts';
import { afterChange } from './replies.ts';
import type { Shell } from './types.ts';

/** The changes made plain. A print area of many blocks is a longer text than others, and means another when it is cut. */
function changesIn(value: unknown): Sent | null {
  const sent = recordIn(value);
  if (typeof sent['area'] !== 'string') return sent;
  const whole = textsIn(value, 'area');
  return whole && { ...sent, ...whole };
}

export function paperHandlers(shell: Shell) {
  const at = (id: unknown, index: unknown) => bookAndSheet(shell, id, index);
  return {
    paperOf: (id, index) => {
      const on = at(id, index);
      if (on === null) return NOT_OPEN;
      const paper = on.book.paperOf(on.i);
      return paper.ok ? { ...paper, units: shell.units } : paper;
    },
    setPaper: (id, index, changes) => {
      const on = at(id, index);
      if (on === null) return NOT_OPEN;
      const wanted = changesIn(changes);
      return wanted === null
        ? refusal('That is not a block of cells to print.')
        : afterChange(on.book, on.book.setPaper(on.i, wanted));
    },
    pageBreak: (id, index, ref, how) => {
      const on = at(id, index);
      const cell = cellIn(ref);
      if (on === null) return NOT_OPEN;
      return cell === null ? NOT_A_CELL : afterChange(on.book, on.book.pageBreak(on.i, cell, textIn(how)));
    },
    pagesOf: (id, index) => {
      const on = at(id, index);
      return on === null ? NOT_OPEN : on.book.pagesOf(on.i);
    },
    printJob: (id, index) => {
      const on = at(id, index);
      return on === null ? NOT_OPEN : on.book.printJob(on.i);
    },
  } satisfies Partial<Handlers<typeof OPERATIONS>>;
}
