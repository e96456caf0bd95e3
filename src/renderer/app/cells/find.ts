/** Find: a text looked for in every cell of the workbook, and its places gone through one by one. */
import type { BookId, FindHit } from '../../../bridge/types.ts';
import { qor } from '../bridge.ts';
import { shownNow } from '../current.ts';
import { $, isShown } from '../elements.ts';
import { readyForCommand } from '../followers.ts';
import { focusGrid, gridFocused, gridOf } from '../sheetgrid.ts';
import { state } from '../state.ts';
import type { Feature } from '../types.ts';
import { showCell } from '../undo.ts';

const NONE = { query: '', hits: [], at: -1, more: false, over: [] } as const;

const box = (): HTMLInputElement => $<HTMLInputElement>('find-input');

function openFind(): void {
  if (state.book === null) return;
  $('find-bar').hidden = false;
  box().focus();
  box().select();
}

/** The search still under way. */
let searching: { readonly book: BookId; readonly query: string } | null = null;

function closeFind(): void {
  // Looking for nothing ends it.
  if (searching !== null) void qor.find(searching.book, '');
  searching = null;
  $('find-bar').hidden = true;
  state.find = NONE;
  $('find-count').textContent = '';
}

/** The hit that a step from the chosen cell begins at, itself a hit or not. */
function besideChosen(hits: readonly FindHit[], dir: 1 | -1): number {
  if (state.sheetView === null) return -1;
  const { row, col } = gridOf().selected();
  const way = (hit: FindHit): number => hit.sheet - state.sheet! || hit.row - row || hit.col - col;
  if (dir > 0) return hits.findLastIndex(hit => way(hit) <= 0);
  const next = hits.findIndex(hit => way(hit) >= 0);
  return next < 0 ? hits.length : next;
}

const inCells = (): boolean => state.editing !== null || gridFocused();

async function findStep(dir: 1 | -1): Promise<void> {
  const { book } = state;
  const wasInCells = inCells();
  const query = box().value;
  const count = $('find-count');
  if (book === null) return;
  // Asked for by a key once the bar is closed, it goes on from the chosen cell.
  const isAgain = !isShown('find-bar');
  if (query === '' || isAgain) openFind();
  if (query === '') {
    count.textContent = '';
    return;
  }
  if (!(await readyForCommand())) return;
  const { find, changes } = state;
  if (query !== find.query || changes !== find.over) {
    const still = shownNow('book');
    if (searching?.query === query) return;
    const own = { book: book.bookId, query };
    searching = own;
    count.textContent = 'Looking…';
    let answer: Awaited<ReturnType<typeof qor.find>>;
    try {
      answer = await qor.find(book.bookId, query);
      if (searching !== own) return;
    } finally {
      if (searching === own) {
        searching = null;
        count.textContent = '';
      }
    }
    // Another text was typed meanwhile, or the bar closed, or the person works on in the cells.
    if (!still() || !isShown('find-bar') || box().value !== query || (inCells() && !wasInCells)) return;
    const hits = answer?.hits ?? [];
    const at = isAgain || query === find.query ? besideChosen(hits, dir) : -1;
    state.find = { query, hits, at, more: answer?.more === true, over: changes };
  }
  const { hits, at: from, more } = state.find;
  if (hits.length === 0) {
    count.textContent = 'Not found';
    return;
  }
  const at = from < 0 ? (dir > 0 ? 0 : hits.length - 1) : (from + dir + hits.length) % hits.length;
  state.find = { ...state.find, at };
  count.textContent = `${at + 1} of ${hits.length}${more ? '+' : ''}`;
  const { sheet, row, col } = hits[at]!;
  await showCell(sheet, row, col);
  if (isShown('find-bar')) box().focus();
}

function leaveFind(): void {
  closeFind();
  focusGrid();
}

export const findFeature: Feature = {
  actions: {
    find: openFind,
    'find-close': leaveFind,
    'find-next': () => findStep(1),
    'find-prev': () => findStep(-1),
  },
  follows: { bookLeft: closeFind },
  starts: () => {
    box().addEventListener('keydown', event => {
      if (event.key === 'Enter' && !event.isComposing) void findStep(event.shiftKey ? -1 : 1);
      else if (event.key === 'Escape') leaveFind();
      else return;
      event.preventDefault();
      event.stopPropagation();
    });
  },
};
