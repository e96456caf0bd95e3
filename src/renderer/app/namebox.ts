/**
 * The Name Box: it says what is chosen, and goes where a person types. Enter goes there, Escape gives the keys back to the
 * cells, and whatever leaves the box shows again what is chosen.
 */
import { qor } from './bridge.ts';
import { shownNow } from './current.ts';
import { $ } from './elements.ts';
import { readyForCommand } from './followers.ts';
import { note } from './note.ts';
import { focusGrid, gridOf } from './sheetgrid.ts';
import { showSheet } from './sheets.ts';
import { state } from './state.ts';
import type { Feature } from './types.ts';

const nameBox = (): HTMLInputElement => $<HTMLInputElement>('cellbar-ref');
const isTypedInto = (): boolean => document.activeElement === nameBox();

/** What is chosen, in the box's words. */
let chosen = '';

export function showName(name: string): void {
  chosen = name;
  if (!isTypedInto()) nameBox().value = name;
}

async function goThere(): Promise<void> {
  const { book, sheet } = state;
  const wanted = nameBox().value.trim();
  if (book === null || sheet === null || !(await readyForCommand())) return;
  if (wanted === '' || wanted === chosen) {
    focusGrid();
    return;
  }
  const still = shownNow('book');
  const place = await qor.placeNamed(book.bookId, sheet, wanted);
  if (!still()) return;
  if (!place.ok) {
    note(place.why, { tone: 'refused' });
    nameBox().select();
    return;
  }
  if (state.sheet !== place.sheet) await showSheet(place.sheet);
  if (!still() || state.sheet !== place.sheet || state.sheetView === null) return;
  const { area } = place;
  const corner = { row: area.top, col: area.left };
  gridOf().chooseBlock(area, corner);
  gridOf().reveal(corner.row, corner.col);
  focusGrid();
}

export const nameBoxFeature: Feature = {
  starts: () => {
    const box = nameBox();
    box.addEventListener('focus', () => box.select());
    // The press that brought the caret must not take away what it chose.
    box.addEventListener('mouseup', event => {
      if (box.selectionStart === box.selectionEnd) box.select();
      event.preventDefault();
    });
    box.addEventListener('blur', () => {
      box.value = chosen;
    });
    box.addEventListener('keydown', event => {
      if (event.isComposing) return;
      if (event.key === 'Enter') void goThere();
      else if (event.key === 'Escape') focusGrid();
      else return;
      event.preventDefault();
      event.stopPropagation();
    });
  },
};
