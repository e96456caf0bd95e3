/** The Name Box typed into: a cell or a block to go to, on this sheet or another. */
import { $, isShown } from './elements.ts';
import { readyForCommand } from './followers.ts';
import { refsIn, type TypedRef } from './formula.ts';
import { note } from './note.ts';
import { focusGrid, gridOf } from './sheetgrid.ts';
import { state } from './state.ts';
import type { Feature } from './types.ts';
import { showCell } from './undo.ts';

const box = (): HTMLInputElement => $<HTMLInputElement>('cellbar-go');

function show(isOpen: boolean): void {
  box().hidden = !isOpen;
  $('cellbar-ref').hidden = isOpen;
}

async function openBox(): Promise<void> {
  if (state.sheetView === null || !(await readyForCommand()) || state.sheetView === null) return;
  box().value = gridOf().range().name;
  show(true);
  box().focus();
  box().select();
}

function leaveBox(): void {
  if (!isShown('cellbar-go')) return;
  show(false);
  focusGrid();
}

/** The block that is written, and nothing else. */
function blockIn(text: string): TypedRef | null {
  const formula = `=${text.trim()}`;
  const [ref] = refsIn(formula);
  return ref?.start === 1 && ref.end === formula.length ? ref : null;
}

async function go(): Promise<void> {
  const { book, sheet } = state;
  const text = box().value;
  const ref = blockIn(text);
  if (book === null || sheet === null) return;
  if (ref === null) {
    note(`“${text}” is not a cell. Write one like B7, B7:D12 or Sheet2!B7.`, { tone: 'refused' });
    box().select();
    return;
  }
  const on =
    ref.sheet === null ? sheet : book.sheets.findIndex(({ name }) => name.toLowerCase() === ref.sheet?.toLowerCase());
  if (book.sheets[on]?.state !== 'visible') {
    note(`There is no sheet called “${ref.sheet}” to go to.`, { tone: 'refused' });
    box().select();
    return;
  }
  note(null);
  leaveBox();
  const { top, left, bottom, right, whole } = ref;
  await showCell(on, top, left);
  if (state.book !== book || state.sheet !== on || state.sheetView === null) return;
  if (whole !== null || bottom > top || right > left) {
    gridOf().chooseBlock({ top, left, bottom, right }, { row: top, col: left });
  }
}

export const nameBoxFeature: Feature = {
  actions: { 'go-cell': openBox },
  follows: { bookLeft: () => show(false), sheetLeft: () => show(false) },
  wholeKey: event => {
    if (event.key !== 'F5' || event.ctrlKey || event.altKey || event.shiftKey || state.sheetView === null) return false;
    event.preventDefault();
    void openBox();
    return true;
  },
  starts: () => {
    box().addEventListener('keydown', event => {
      if (event.key === 'Enter' && !event.isComposing) void go();
      else if (event.key === 'Escape') leaveBox();
      else return;
      event.preventDefault();
      event.stopPropagation();
    });
    box().addEventListener('blur', () => show(false));
  },
};
