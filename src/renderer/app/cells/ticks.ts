/** Tick boxes: put on the chosen cells, and pressed. A press types TRUE or FALSE into its cell, as a person would. */

import { cellRef } from '../../../bridge/cellref.ts';
import type { BookId } from '../../../bridge/types.ts';
import { qor, waitedFor } from '../bridge.ts';
import { applied, changeCells } from '../command.ts';
import { shownNow } from '../current.ts';
import { readyForCommand } from '../followers.ts';
import { refuse } from '../note.ts';
import { state } from '../state.ts';
import type { Feature } from '../types.ts';

const putTicks = () => changeCells(({ book, sheet, block }) => qor.ticks(book, sheet, block.ref));

async function turn(book: BookId, sheet: number, ref: string): Promise<void> {
  const still = shownNow('book');
  const detail = await qor.cell(book, sheet, ref);
  if (!still() || detail === null) return;
  if (detail.formula !== null) {
    refuse(`${ref} works its tick out with a formula, so pressing the box does not change it.`);
    return;
  }
  const ticked = detail.type === 'b' && detail.shown === 'TRUE';
  await applied(() => qor.type(book, sheet, ref, ticked ? 'FALSE' : 'TRUE'));
}

async function pressed({ row, col }: { readonly row: number; readonly col: number }): Promise<void> {
  const { book, sheet } = state;
  if (book === null || sheet === null) return;
  if ((await readyForCommand()) && state.book === book) await turn(book.bookId, sheet, cellRef(row, col));
}

export const ticksFeature: Feature = {
  actions: { 'ticks-on': putTicks },
  grid: { onTick: at => void waitedFor(pressed(at)) },
};
