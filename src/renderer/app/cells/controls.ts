/** The controls of a form: pressed, they type into the cell that they are linked to, and a button shows its macro to run. */

import type { ControlPress } from '../../grid/types.ts';
import { act } from '../actions.ts';
import { qor, waitedFor } from '../bridge.ts';
import { applied, changeable } from '../command.ts';
import { shownNow } from '../current.ts';
import { readyForCommand } from '../followers.ts';
import { refuse } from '../note.ts';
import { state } from '../state.ts';
import type { Feature } from '../types.ts';
import { offerList } from '../typing/picklist.ts';

async function pressed({ n, place, box }: ControlPress): Promise<void> {
  const { book, sheet } = state;
  if (book === null || sheet === null || !changeable()) return;
  const still = shownNow('sheet');
  if (!(await readyForCommand()) || !still()) return;
  const answer = await qor.controlPressed(book.bookId, sheet, n, place);
  if (!still()) return;
  if (!answer.ok) {
    refuse(answer.why);
    return;
  }
  if ('macro' in answer) {
    await act('macros-open', { macro: answer.macro });
    return;
  }
  const typed = async (text: string): Promise<void> => {
    const detail = await qor.cell(book.bookId, answer.sheet, answer.ref);
    if (detail?.formula) refuse(`${answer.ref} works itself out with a formula, so pressing this does not change it.`);
    else await applied(() => qor.type(book.bookId, answer.sheet, answer.ref, text));
  };
  if ('text' in answer) await typed(answer.text);
  else offerList(answer.items, { ...answer, under: box, least: box.width, take: at => typed(String(at + 1)) });
}

export const controlsFeature: Feature = {
  grid: { onControl: press => void waitedFor(pressed(press)) },
};
