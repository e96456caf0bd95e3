/** The question whether Windows should open spreadsheets with this program, and what becomes of each answer. */
import { handsOn, until } from '../hands.ts';
import { probe } from '../probes/index.ts';
import type { FamilyKit } from '../types.ts';

/**
 * What one look at the question brings back: sizes in pixels, and colours as the browser works
 * them out.
 */
type AskReading = {
  readonly shown: boolean;
  /** It lies under the Open button, over the cards for new workbooks, and inside the window. */
  readonly placed: boolean;
  readonly height: number;
  readonly words: string;
  readonly buttons: readonly { readonly text: string; readonly height: number; readonly width: number }[];
  readonly ground: string;
  readonly border: string;
};

/**
 * Runs inside the page. Shown asks for a height as well as for hidden being off, since an element
 * within a hidden parent measures 0 without being marked itself. Placed compares its edges with
 * the Open button above and the cards below.
 */
const READ_ASK = probe(`
  const box = $('default-ask');
  const { top, bottom, left, right, height } = box.getBoundingClientRect();
  const { backgroundColor, borderTopColor } = style(box);
  return {
    shown: !box.hidden && height > 0,
    placed: left >= 0 && right <= innerWidth
      && top >= $('open-workbook').getBoundingClientRect().bottom
      && bottom <= $('start-cards').getBoundingClientRect().top,
    height,
    words: box.querySelector('p').textContent,
    buttons: all('button', box).map(button => {
      const { height, width } = button.getBoundingClientRect();
      return { text: button.textContent, height, width };
    }),
    ground: backgroundColor,
    border: borderTopColor,
  };
`);

/**
 * Step 4 compares this letter for letter with what the program hands over, so the space in the
 * name has to stay written as %20.
 */
const PAGE = 'ms-settings:defaultapps?registeredAppMachine=Quorvel%20Calvora';

export async function defaultsLive({ ctx, win, js, say, shot, step }: FamilyKit): Promise<void> {
  const { seen, menu, press } = handsOn({ win, js });
  const reads = seen<AskReading>(READ_ASK);
  const ask = () => js<{ readonly ask: boolean; readonly why: string }>('__calvora.askDefault()');
  // Looks at the answer the program itself has kept, not at the page, so a question that merely
  // closes does not pass for an answered one.
  const answered = (how: string) =>
    until(
      async () => ctx.program.defaults.answered()?.how,
      kept => kept === how,
    );
  // Collects the pages that would have been opened. Step 4 must leave exactly one here, and step 5
  // none more.
  const pages: string[] = [];

  await step(1, async () => {
    // Going home may ask about unsaved changes; the answer is given beforehand, so no question
    // stands in the way of the start screen.
    ctx.program.answer({ confirmUnsaved: async () => 'discard' });
    await menu('go-home');
    await until(() => js<boolean>(`!document.getElementById('start').hidden`));
    // From here a page is only noted in pages and the Windows settings do not come up during the
    // run.
    ctx.program.defaults.instead.open = page => pages.push(page);
  });
  await step(2, async () => {
    // With null the program decides for itself, and run from its sources it must say no, with the
    // reason that it is not installed.
    ctx.program.defaults.instead.ask = null;
    const { ask: asks, why } = await ask();
    const { shown } = await js<AskReading>(READ_ASK);
    say(!asks && why.includes('not installed') && !shown, 'a copy that runs from its sources is not asked about', why);
  });
  await step(3, async () => {
    // Makes the program ask whatever its own reasons say, so that the question can be looked at.
    // It stays in force through step 5, which asks twice more.
    ctx.program.defaults.instead.ask = () => ({ ask: true, why: 'the live run says so' });
    await ask();
    const box = await reads(({ shown }) => shown);
    say(
      box.shown && box.placed && box.height >= 30,
      '⭐ the question stands under the Open button and over the new workbooks',
      box,
    );
    say(
      box.buttons.map(({ text }) => text).join() === "Choose Calvora…,Not now,Don't ask again" &&
        box.buttons.every(({ height, width }) => height >= 24 && width >= 40),
      'with three answers, each large enough to press',
      box.buttons,
    );
    // The colour rgba(0, 0, 0, 0) is no ground at all, and one equal to its border would show no
    // edge; either way the box would not stand out.
    say(
      /Windows keeps that choice.*Nothing changes until you choose/.test(box.words) &&
        box.height < 80 &&
        box.ground !== 'rgba(0, 0, 0, 0)' &&
        box.ground !== box.border,
      'it says whose choice it is, in a small box of its own',
      `${box.words} ${box.height}; ${box.ground}; ${box.border}`,
    );
    await shot('defaults-ask');
  });
  await step(4, async () => {
    await press('[data-action="default-choose"]');
    const how = await answered('chose');
    say(pages.join() === PAGE, "⭐ Choose hands over Windows' own page, at this program", pages);
    say(how === 'chose' && !(await js<AskReading>(READ_ASK)).shown, 'the answer is kept, and the question gone', how);
  });
  await step(5, async () => {
    // The question is asked anew for each answer, since the one before closed it. The one page
    // still counted is that of step 4, so any opening here would make it two.
    for (const [action, wanted, words] of [
      ['default-later', 'later', 'Not now'],
      ['default-never', 'never', "Don't ask again"],
    ] as const) {
      await ask();
      const { shown } = await reads(box => box.shown);
      await press(`[data-action="${action}"]`);
      const how = await answered(wanted);
      const after = await js<AskReading>(READ_ASK);
      say(
        shown && how === wanted && pages.length === 1 && !after.shown,
        `${words} is kept, and opens nothing`,
        `${how}; ${pages.length}`,
      );
    }
  });
  // Both are taken back to null, so that the program decides and opens pages by itself again after
  // this walk.
  ctx.program.defaults.instead.ask = null;
  ctx.program.defaults.instead.open = null;
}
