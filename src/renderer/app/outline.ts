/** The margins that bundle rows and columns: asked for whenever the sheet or what is on it changed. */
import { act, offered } from './actions.ts';
import { answers, qor } from './bridge.ts';
import { shownNow } from './current.ts';
import { note } from './note.ts';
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
      if (offered(action)) {
        void act(action, { ...request });
        return;
      }
      const lines = request.axis === 'row' ? 'rows' : 'columns';
      note(
        `Closing and opening bundles is not built yet. Choose the ${lines} and hide them: Format > ${request.axis === 'row' ? 'Rows' : 'Columns'}.`,
        { tone: 'refused' },
      );
    },
  },
};
