/** New versions of the program, and whether Windows should open spreadsheets with it. */
import { textIn } from './checks.ts';
import type { Answers, Shell } from './types.ts';

export const updateHandlers = (shell: Shell) =>
  ({
    checkForUpdate: () => shell.updates.check(),
    setInstallOnClose: on => ({ ok: true, onClose: shell.updates.setOnClose(on === true) }),
    getUpdate: () => shell.updates.get(),
    runUpdate: () => shell.updates.run(),

    defaultAsk: async () => {
      try {
        return await shell.defaults.shouldAsk();
      } catch (error) {
        return { ask: false, why: `could not tell: ${(error as Error).message}` };
      }
    },
    defaultAnswer: how => shell.defaults.answer(textIn(how)),
  }) satisfies Partial<Answers>;
