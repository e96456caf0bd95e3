/**
 * Opening, from the disk to the screen: every workbook of the corpus, a template, an old workbook under two names; then the
 * list of recent ones.
 */
import { copyFileSync, existsSync, readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { corpusPath, drawn } from '../corpus.ts';
import { handsOn } from '../hands.ts';
import { type FormatReading, READ_FORMAT } from '../probes/cells.ts';
import {
  type BookReading,
  type GridReading,
  READ_ABOUT,
  READ_BOOK,
  READ_GRID,
  READ_RECENT,
  READ_REFUSAL,
  READ_TYPING,
  type TypingReading,
} from '../probes/index.ts';
import type { FamilyKit, OpenAnswer } from '../types.ts';

/**
 * A row of the list on the start page. `pin` is the wording of its button, so "Unpin" means the
 * row is pinned; `handle` is the token its buttons carry, and `hasPath` tells whether a path
 * reached the page.
 */
type Recent = { readonly label: string; readonly pin: string; readonly handle: string; readonly hasPath: boolean };
type Shown = { readonly shown: boolean; readonly text: string };

/**
 * Found through one known workbook, so the walk needs no path of its own to the corpus.
 */
const FOLDER = dirname(corpusPath('plain.xlsx'));
/**
 * The first asks for a password that is never given; the other two are the copies of the old
 * workbook made in steps 3 and 4. None of them may reach the list in step 5.
 */
const REFUSED = ['protected.xlsx', 'Old budget.xls', 'Old budget.xlsx'];

/**
 * Opens files through `ctx.openPath` and hands the answers to the page itself, then looks at what
 * the window shows. The order counts: step 3 expects the template of step 2 still behind the
 * refusal, step 5 needs the files opened in step 1, and steps 6 and 7 use the rows that step 5
 * read.
 */
export async function openingLive(kit: FamilyKit): Promise<void> {
  const { ctx, win, js, say, shot, step, scratch, openAndDraw } = kit;
  const { seen, menu, press } = handsOn(kit);
  const recent = seen<readonly Recent[]>(READ_RECENT);
  // `ctx.openPath` gives its answer to the caller, so the page learns of it only when it is sent
  // on. Step 4 leaves this out, as it checks just the reason.
  const tell = (answer: OpenAnswer): void => win.send('qor:workbook-opened', answer);
  // An answer without a reason, or with an empty one, gives an empty string, so callers can
  // measure and search it without a test.
  const reasonOf = (answer: OpenAnswer): string => ('reason' in answer && answer.reason) || '';
  const labels = (rows: readonly Recent[]): readonly string[] => rows.map(({ label }) => label);
  // The token in the selector picks the button of one row, even where two files share a name.
  const buttonOf = (action: string, { handle }: Recent): string =>
    `#recent [data-action="${action}"][data-handle="${handle}"]`;
  // Set before the first file, so a question about unsaved changes cannot hold up the run of
  // openings.
  ctx.program.answer({ confirmUnsaved: async () => 'discard' });

  /** What is wrong with how a file opened; null when it is drawn, asked about, or refused with a reason. */
  async function faultOf(name: string): Promise<string | null> {
    const answer = await ctx.openPath(join(FOLDER, name));
    if (answer.opened) {
      tell(answer);
      await drawn(kit, name);
      const { shown, cells, message } = await seen<GridReading>(READ_GRID)(now => now.cells > 0 || now.message !== '');
      // Exactly two outcomes are good: cells drawn with no message, or a message with no grid.
      // Both together, or neither, counts as a fault.
      return (shown && cells > 0 && message === '') || (!shown && message !== '') ? null : 'nothing is drawn';
    }
    // More than 30 characters is taken as a sentence; a bare code or a single word falls short and
    // is reported with its text.
    if (!('locked' in answer)) return reasonOf(answer).length > 30 ? null : `refused with “${reasonOf(answer)}”`;
    tell(answer);
    const box = await win.driver.dialog();
    if (box.kind !== 'password') return 'its password is not asked for';
    // Escape leaves the file locked and clears the dialog, which would otherwise stand in the way
    // of the next workbook.
    await win.driver.press({ key: 'Escape' });
    return box.box.detail.startsWith(`${name} is locked with a password`) ? null : box.box.detail;
  }

  await step(1, async () => {
    // Plain .xls files are left to steps 3 and 4.
    const names = readdirSync(FOLDER).filter(name => /\.(?:xlsx|xlsm|xltx)$/.test(name));
    const faults: string[] = [];
    // Sorted, so that files are opened and faults listed in the same order wherever it runs. They
    // go one at a time because they share one window, and a fault is noted without stopping the
    // rest.
    for (const name of names.sort()) {
      const fault = await faultOf(name);
      if (fault !== null) faults.push(`${name}: ${fault}`);
    }
    say(
      faults.length === 0,
      '⭐ every workbook of the corpus is drawn, asks for its password, or is refused in a sentence',
      [`${names.length} files`, ...faults].join('; '),
    );
  });
  await step(2, async () => {
    await openAndDraw('template.xltx');
    const { whyShown, whyText } = await seen<BookReading>(READ_BOOK)(now => now.title === 'template.xltx');
    say(whyShown && whyText.includes('open to read only'), '⛔ a template is open to read only, and says so', whyText);
    const { barShown } = await js<FormatReading>(READ_FORMAT);
    say(!barShown, '⛔ what could only refuse is not offered');
    // Sent through the menu, because the bar with its button is not shown for this workbook, and
    // the refusal still has to explain itself.
    await menu('fmt-bold');
    const { note } = await seen<TypingReading>(READ_TYPING)(now => now.note !== '');
    say(note.includes('open to read only'), '⛔ a command that is refused says why', note);
    await shot('book-readonly');
  });
  await step(3, async () => {
    const path = join(scratch, 'Old budget.xlsx');
    copyFileSync(corpusPath('legacy.xls'), path);
    const answer = await ctx.openPath(path);
    // Not opened is not enough: a locked file is not opened either, so that answer is ruled out
    // too.
    say(!answer.opened && !('locked' in answer), 'an old workbook under a new name does not open', reasonOf(answer));
    tell(answer);
    const { shown, text } = await seen<Shown>(READ_REFUSAL)(now => now.shown);
    const { title } = await js<BookReading>(READ_BOOK);
    // The title must still be the template's, which shows that the refusal did not replace the
    // open workbook. The text must speak of an .xls although the name ends in .xlsx, so it can
    // only come from the content.
    say(
      shown &&
        title === 'template.xltx' &&
        text.startsWith('Old budget.xlsx: ') &&
        text.includes('an .xls workbook from before Office 2007'),
      '⛔⛔ the refusal is seen over the workbook that is open, and goes by what the file holds',
      text,
    );
    await shot('refused-over-a-book');
  });
  await step(4, async () => {
    const path = join(scratch, 'Old budget.xls');
    copyFileSync(corpusPath('legacy.xls'), path);
    const reason = reasonOf(await ctx.openPath(path));
    say(
      reason.includes('save it as an Excel Workbook (.xlsx)'),
      'under its own name, it says what to do with it in Excel',
      reason,
    );
  });

  // ---- The list --------------------------------------------------------------------------------------------------------

  const wanted = ['macros.xlsm', 'sheets.xlsx', 'layout.xlsx'];
  // Kept outside the steps: step 5 fills it, and steps 6 and 7 take their tokens and the number of
  // rows from it.
  let rows: readonly Recent[] = [];
  await step(5, async () => {
    await press('#go-home');
    rows = await recent(now => wanted.every(name => labels(now).includes(name)));
    say(
      wanted.every(name => labels(rows).includes(name)),
      'what was opened is on the list',
      labels(rows).join(', '),
    );
    say(!REFUSED.some(name => labels(rows).includes(name)), '⛔ what was refused or never unlocked is not');
    // Only the first 8 characters of each token go into the report, enough to tell the rows apart.
    say(
      !rows.some(({ hasPath }) => hasPath),
      '⛔ the page holds tokens, never paths',
      rows.map(({ handle }) => handle.slice(0, 8)).join(' '),
    );
  });
  await step(6, async () => {
    // The row is sure to be there only if step 5 passed, hence the `!`. sheets.xlsx is pressed by
    // the token read before, and must then come first, whatever was opened later.
    await press(buttonOf('pin', rows.find(({ label }) => label === 'sheets.xlsx')!));
    const [first] = await recent(now => now[0]?.label === 'sheets.xlsx');
    say(first?.label === 'sheets.xlsx' && first.pin === 'Unpin', 'a pinned workbook stands first', first?.label);
    await shot('start-recents');
  });
  await step(7, async () => {
    await press(buttonOf('forget', rows.find(({ label }) => label === 'sheets.xlsx')!));
    const left = await recent(now => !labels(now).includes('sheets.xlsx'));
    // Exactly one row fewer than in step 5, since pinning moves a row and adds none. The file
    // itself is looked for on the disk, as forgetting must touch the list alone.
    say(
      left.length === rows.length - 1 && !labels(left).includes('sheets.xlsx') && existsSync(corpusPath('sheets.xlsx')),
      '⛔ one taken off the list stays on the disk',
      `${rows.length} rows, then ${left.length}`,
    );
  });
  await step(8, async () => {
    await press('#open-about');
    // The window can show before its text is filled in, so both are waited for.
    const { shown, text } = await seen<Shown>(READ_ABOUT)(now => now.shown && now.text !== '');
    say(shown && text.startsWith('Version'), 'About says which version this is', text.slice(0, 20));
    await shot('about');
    await press('#close-about');
  });
}
