/** The margins that bundle rows and columns: asked for whenever the sheet or what is on it changed. */
import { act } from './actions.ts';
import { answers, qor } from './bridge.ts';
import { shownNow } from './current.ts';
import { gridNow } from './sheetgrid.ts';
import { state } from './state.ts';
import type { Feature } from './types.ts';

export async function refreshOutline(): Promise<void> {
  const { book, sheet, sheetView } = state;
  const grid = gridNow();
  if (!answers('outlineOf') || book === null || sheet === null || sheetView === null || grid === null) return;
  const still = shownNow('sheet');
  const outline = await qor.outlineOf(book.bookId, sheet);
  if (still()) grid.setOutline(outline ?? null);
}

export const outlineFeature: Feature = {
  follows: { sheetShown: refreshOutline, changed: () => void refreshOutline() },
  grid: {
    onOutline: request => {
      const action = { levels: 'outline-level', close: 'outline-close', open: 'outline-open' }[request.how];
      void act(action, { ...request });
    },
  },
};
