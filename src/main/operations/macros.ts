/** The workbook's macros: listed, recorded and run. The first run of a project that is not known asks the person. */
import type { Handlers, OPERATIONS } from '../../bridge/operations.ts';
import { bookIn, NOT_OPEN, numberIn, recordIn, refusal, textIn } from './checks.ts';
import { afterChange } from './replies.ts';
import type { Shell } from './types.ts';

const MOST_LABEL = 300;

export function macroHandlers(shell: Shell) {
  return {
    macros: id => bookIn(shell, id)?.macros() ?? NOT_OPEN,
    recordStart: (id, sheet) => {
      const i = numberIn(sheet);
      return bookIn(shell, id)?.startRecording(Number.isInteger(i) ? i : 0) ?? NOT_OPEN;
    },
    recordStop: id => {
      const book = bookIn(shell, id);
      if (book === null) return NOT_OPEN;
      const before = book.macroProjectId();
      const isTrusted = before !== null && shell.isTrusted(book.path, before);
      const answer = book.stopRecording();
      // The code a person lets run, and what they did themselves: there is nothing new to ask about.
      const project = book.macroProjectId();
      if (isTrusted && project !== null && project !== before) shell.trust(book.path, project);
      const { recorded = null, says = null } = answer.ok ? answer : {};
      return { ...afterChange(book, answer), recorded, says };
    },
    runMacro: async (id, sentLabel, sentStart) => {
      const book = bookIn(shell, id);
      if (book === null) return NOT_OPEN;
      const label = textIn(sentLabel).slice(0, MOST_LABEL);
      const project = book.macroProjectId();
      if (project === null) return refusal('This workbook has no macros.');
      if (!shell.isTrusted(book.path, project)) {
        if (!(await shell.confirmMacros(book, label))) return { ok: false, declined: true, why: null };
        shell.trust(book.path, project);
      }
      const { sheet, ref, active } = recordIn(sentStart);
      const answer = book.runMacro(label, {
        sheet: Number.isInteger(sheet) ? sheet : 0,
        ref: typeof ref === 'string' ? ref.slice(0, 40) : 'A1',
        active: typeof active === 'string' ? active.slice(0, 20) : null,
      });
      const { ran = null, chosen = null } = answer.ok ? answer : {};
      const at = answer.ok ? null : (answer.at ?? null);
      return { ...afterChange(book, answer), ran, chosen, at };
    },
  } satisfies Partial<Handlers<typeof OPERATIONS>>;
}
