/** What a cell carries, shown beside it while the mouse rests there: its note, its comment, where its link goes. */
import type { PointedCell } from '../../grid/types.ts';
import { inWindow, placeUnder } from '../cellarea.ts';
import { $, el } from '../elements.ts';
import { gridNow } from '../sheetgrid.ts';
import { state } from '../state.ts';
import type { Feature } from '../types.ts';
import { plural } from '../words.ts';

/** How long the mouse rests before anything shows, in milliseconds. */
const RESTS = 300;

let resting: ReturnType<typeof setTimeout> | undefined;

function hide(): void {
  clearTimeout(resting);
  $('cell-carries').hidden = true;
}

function show({ row, col, note, thread, link }: PointedCell): void {
  const box = gridNow()?.cellBox(row, col);
  if (!box || state.editing !== null) return;
  const said = (author: string | null, words: string): readonly HTMLElement[] => [
    // Excel begins a note with its author's name already.
    ...(author && !words.startsWith(`${author}:`) ? [el('strong', null, author)] : []),
    el('div', null, words),
  ];
  const pieces = [
    ...(note && !note.box ? said(note.author, note.text) : []),
    ...(thread ? said(thread.author, thread.words) : []),
    ...(thread && thread.replies > 0 ? [el('div', null, plural(thread.replies, 'reply', 'replies'))] : []),
    ...(link ? [el('div', null, link.tooltip || link.target || '')] : []),
  ];
  if (pieces.length === 0) return;
  const shown = $('cell-carries');
  shown.replaceChildren(...pieces);
  shown.hidden = false;
  const { right, top, bottom } = inWindow(box);
  // Beside the cell, its upper edge level with the cell's.
  placeUnder(shown, { left: right + 8, top: bottom, bottom: top }, 0);
}

export const pointedFeature: Feature = {
  grid: {
    onPointed: cell => {
      hide();
      if (cell !== null) resting = setTimeout(show, RESTS, cell);
    },
  },
  pressed: hide,
  moved: hide,
  follows: { sheetLeft: hide, bookLeft: hide },
};
