/** Following the chosen cell's link: the main process opens an address, the page goes to a place in the workbook. */
import { colOf } from '../../../bridge/cellref.ts';
import type { Place } from '../../../bridge/types.ts';
import { act } from '../actions.ts';
import { qor } from '../bridge.ts';
import { shownNow } from '../current.ts';
import { readyForCommand } from '../followers.ts';
import { refuse } from '../note.ts';
import { state } from '../state.ts';
import type { Feature, ShownBook } from '../types.ts';
import { showPlace } from './namebox.ts';

/** The first corner of a place such as "B5", "$B$5" or "B5:C6". */
export function cellOf(place: string): Place | null {
  const [, letters, digits] = /^\$?([A-Za-z]{1,3})\$?(\d+)(?::|$)/.exec(place) ?? [];
  return letters === undefined ? null : { row: Number(digits), col: colOf(letters) };
}

/** The sheet that a place such as "'Q1 Sales'!B2" names; null for a place without one. */
function sheetIn(place: string): string | null {
  const [, quoted, plain] = /^(?:'((?:[^']|'')+)'|([^!]+))!/.exec(place) ?? [];
  return quoted?.replaceAll("''", "'") ?? plain ?? null;
}

export async function goToPlace(book: ShownBook, linked: string): Promise<void> {
  const still = shownNow('book');
  const place = await qor.placeNamed(book.bookId, state.sheet ?? 0, linked);
  if (!still()) return;
  const sheet = sheetIn(linked)?.toLowerCase();
  if (place.ok) await showPlace(place);
  else if (place.known) refuse(place.why);
  else if (sheet !== undefined && !book.sheets.some(({ name }) => name.toLowerCase() === sheet)) {
    refuse(
      `This link goes to a sheet called "${sheetIn(linked)}", and there is no sheet of that name in this workbook now.`,
    );
  } else refuse(`This link goes to "${linked}", which is neither a cell nor one of this workbook's names now.`);
}

async function followLink(): Promise<void> {
  const { book, sheet, selection } = state;
  if (book === null || sheet === null || !selection?.link || !(await readyForCommand())) return;
  const still = shownNow('book');
  const answer = await qor.openLink(book.bookId, sheet, selection.ref);
  if (still() && answer.internal) await goToPlace(book, answer.internal);
}

/** As in Excel a press follows a link within the workbook. One that leads out of it has its button. */
function linkPressed(): boolean {
  const follows = state.selection?.link?.internal === true && state.editing === null && state.lookFrom === null;
  if (follows) void act('open-link');
  return follows;
}

export const linksFeature: Feature = { actions: { 'open-link': followLink }, grid: { onLink: linkPressed } };
