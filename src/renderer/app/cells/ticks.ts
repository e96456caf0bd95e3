/** Tick boxes: put on the chosen cells, and pressed. A press types TRUE or FALSE into its cell, as a person would. */
import type { BookId } from '../../../bridge/types.ts';
import { cellRef } from '../../grid/geometry.ts';
import { qor } from '../bridge.ts';
import { applied, change } from '../command.ts';
import { shownNow } from '../current.ts';
import { readyForCommand } from '../followers.ts';
import { refuse } from '../note.ts';
import { state } from '../state.ts';
import type { Feature } from '../types.ts';

const putTicks = () => change(({ book, sheet, block }) => qor.ticks(book, sheet, block.ref));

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

/** The presses before this one: each reads what the one before it left. */
let before: Promise<void> = Promise.resolve();

function pressed({ row, col }: { readonly row: number; readonly col: number }): void {
  const { book, sheet } = state;
  if (book === null || sheet === null) return;
  // What was being typed elsewhere goes in first; what is typed after the press is not done yet.
  const ready = readyForCommand();
  const run = async (): Promise<void> => {
    if ((await ready) && state.book === book) await turn(book.bookId, sheet, cellRef(row, col));
  };
  before = before.then(run).catch(() => {});
}

export const ticksFeature: Feature = {
  actions: { 'ticks-on': putTicks },
  grid: { onTick: pressed },
};
