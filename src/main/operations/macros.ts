/** The workbook's macros: listed, recorded and run. The first run of a project that is not known asks the person. */
import type { Refusal } from '../../bridge/types.ts';
import type { Session } from '../session/index.ts';
import { recordIn, refused, textIn } from './checks.ts';
import { afterChange } from './replies.ts';
import type { Answers, Shell } from './types.ts';

const MOST_LABEL = 300;

/**
 * A no from the person, told apart from a refusal by `declined`; `why` is null as there is nothing
 * to explain.
 */
type Declined = { readonly ok: false; readonly declined: true; readonly why: null };

export function macroHandlers(shell: Shell) {
  /** Asks the person before code runs that they did not let run yet. */
  async function mayRun(book: Session, label: string): Promise<{ readonly ok: true } | Refusal | Declined> {
    // Looked at first, so that nobody is asked about a workbook with nothing to run.
    if (book.macroMarks().length === 0) return refused('This workbook has no macros.');
    const trust = shell.macroTrust(book);
    if (trust === 'known') return { ok: true };
    if (!(await shell.confirmMacros(book, label.slice(0, MOST_LABEL), trust))) {
      return { ok: false, declined: true, why: null };
    }
    // Reached only after a yes, so a declined question leaves the trust as it was.
    shell.trustMacros(book);
    return { ok: true };
  }

  return {
    stopRecording: book => {
      const answer = book.stopRecording();
      const { recorded = null, says = null } = answer.ok ? answer : {};
      return { ...afterChange(book, answer), recorded, says };
    },
    mayRunMacros: (book, label) => mayRun(book, textIn(label)),
    runMacro: async (book, sentLabel, sentStart) => {
      // Cut before asking, so the label the person is asked about is the same one that runs.
      const label = textIn(sentLabel).slice(0, MOST_LABEL);
      const may = await mayRun(book, label);
      if (!may.ok) return may;
      const { sheet, ref, active } = recordIn(sentStart);
      // A start that cannot be used falls back to the first sheet, `A1` and no active cell; a
      // sheet of 1.5, for instance, becomes 0.
      const answer = book.runMacro(label, {
        sheet: Number.isInteger(sheet) ? sheet : 0,
        ref: typeof ref === 'string' ? ref.slice(0, 40) : 'A1',
        active: typeof active === 'string' ? active.slice(0, 20) : null,
      });
      const { ran = null, changed = false, chosen = null } = answer.ok ? answer : {};
      // Only a failed run tells where it stopped, and null stands for a place not given.
      const at = answer.ok ? null : (answer.at ?? null);
      return { ...afterChange(book, answer), ran, changed, chosen, at };
    },
  } satisfies Partial<Answers>;
}
