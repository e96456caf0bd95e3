/** The Note window: the words on the first chosen cell, and whether their box shows all the time in Excel. */
import type { NoteView } from '../../bridge/types.ts';
import { qor } from '../app/bridge.ts';
import { type Chosen, readCells } from '../app/command.ts';
import { $ } from '../app/elements.ts';
import { linesBox } from '../app/inputs.ts';
import type { Feature } from '../app/types.ts';
import { field, press, tickRow, words } from './parts.ts';
import { pageWindow } from './window.ts';

/**
 * The note as it was when the window opened, null for a cell without one. It is what isWritten
 * compares the box with, so it must not follow the typing.
 */
type Form = Pick<NoteView, 'note' | 'author'> & { readonly chosen: Chosen; readonly cell: string };

/** The first cell of what is chosen. */
export const firstCell = ({ block }: Chosen): string => block.ref.split(':')[0]!;

const SEVERAL_LOOKS =
  'These words have more looks than their first and one other, so they can be read here and not changed yet.';

/**
 * The functions given here call written and isWritten, which stand further down. That works
 * because they run after the module has loaded.
 */
const noter = pageWindow<Form>({
  id: 'noter',
  heading: ['noter-head', 'Note'],
  about: 'sheet',
  why: 'noter-why',
  said: 'noter-said',
  make: () => {
    const box = linesBox('noter-words', 4);
    box.dataset['read'] = '';
    return {
      body: [words('', 'noter-cell'), field('Words', box), tickRow('noter-shown', 'Shown all the time')],
      aside: [press('Take the note away', 'note-remove', 'noter-remove')],
      close: press('Close', 'window-close', 'noter-close'),
      main: press('', 'note-keep', 'noter-keep'),
    };
  },
  draw: ({ cell, note, author }) => {
    // An existing note shows its own author, even where that is empty; the other author is used
    // for a note still to be made. An empty one leaves out the "by".
    const by = (note ? note.author : author) || null;
    $('noter-cell').textContent = `${note ? 'The' : 'A'} note on ${cell}${by ? `, by ${by}` : ''}.`;
    const box = $<HTMLTextAreaElement>('noter-words');
    box.value = note?.words ?? '';
    // Words in several looks are locked against typing, while the tick and the removal stay
    // usable.
    box.readOnly = note?.rich === true;
    $<HTMLInputElement>('noter-shown').checked = note?.shown === true;
    $<HTMLButtonElement>('noter-remove').disabled = note === null;
    $('noter-keep').textContent = note ? 'Keep the change' : 'Put the note on';
  },
  // Tells where the unfinished words belong, so that they can be brought back through writtenOn.
  // The text is empty when nothing new was typed.
  written: form => ({
    book: form.chosen.book,
    sheet: form.chosen.sheet,
    cell: form.cell,
    text: isWritten() ? written() : '',
    into: { window: 'note', of: '', reply: '' },
  }),
  lines: ({ cell }) => cell,
  escape: () => void leave(),
});

const written = (): string => $<HTMLTextAreaElement>('noter-words').value;

async function open(): Promise<void> {
  // The answer comes together with the cells it was asked for, so the form below keeps to them
  // even if the choice moves later.
  const found = await readCells(chosen => qor.noteAt(chosen.book, chosen.sheet, firstCell(chosen)));
  if (!found) return;
  const { chosen, note, author, why } = found;
  noter.open({ chosen, cell: firstCell(chosen), note, author }, why);
  // A reason from the main process goes first; this explanation is said only when there is none.
  if (note?.rich && why === null) noter.say(SEVERAL_LOOKS);
}

/** Puts the note on; false when the window has to stay as it was. */
async function keep(): Promise<boolean> {
  const form = noter.form();
  if (form === null) return true;
  const { book, sheet } = form.chosen;
  const wanted = {
    words: written(),
    shown: $<HTMLInputElement>('noter-shown').checked,
  };
  // Null means the change did not go through, and the window then stays with what was typed. The
  // form was taken before the wait, so the note goes to the cell the window was opened on.
  const made = await noter.change(() => qor.note(book, sheet, form.cell, wanted));
  if (made) noter.close();
  return made !== null;
}

/**
 * True when there are words to lose: the window is open, the box is not blank, and it differs from
 * the note. A box emptied or holding just spaces does not count, nor does a changed tick.
 */
function isWritten(): boolean {
  const form = noter.form();
  return form !== null && written().trim() !== '' && written() !== (form.note?.words ?? '');
}

/** Words that Escape could not put on. */
let leftOver = '';

/** Escape ends the writing, as in Excel: the note has its words, and Undo takes them off. Refused, they hold nobody here. */
async function leave(): Promise<void> {
  // With "Check" refused, the first Escape leaves the window open and remembers "Check"; the
  // second finds the same words and closes. Words altered in between are tried again.
  if (!isWritten() || written() === leftOver) noter.close();
  else leftOver = (await keep()) ? '' : written();
}

const remove = noter.whileOpen(async ({ chosen: { book, sheet }, cell }) => {
  if (await noter.change(() => qor.unnote(book, sheet, cell))) noter.close();
});

export const notesFeature: Feature = {
  windows: [noter],
  follows: {
    // The words are put on before the workbook is left. A refusal gives false, which says that the
    // window still holds them.
    beforeLeaving: async () => !isWritten() || (await keep()),
    // Words of other windows are passed over. The note is opened at the chosen cell first, and the
    // words are written only if that gave a form.
    writtenOn: async (words, { window }) => {
      if (window !== 'note') return;
      await open();
      if (noter.form() !== null) noter.writeOn('noter-words', words);
    },
  },
  actions: { 'note-open': open, 'note-keep': keep, 'note-remove': remove },
};
