/** The page map: the sheet with its pages drawn over it, while its view is Excel's page break view. */
import { answers, qor } from './bridge.ts';
import { shownNow } from './current.ts';
import { note } from './note.ts';
import { gridNow } from './sheetgrid.ts';
import { state } from './state.ts';
import type { Feature } from './types.ts';

export async function refreshPageMap(): Promise<void> {
  const { book, sheet, sheetView } = state;
  const grid = gridNow();
  if (!answers('pagesOf') || book === null || sheet === null || sheetView === null || grid === null) return;
  if (sheetView.layout.mode !== 'pageBreakPreview') {
    grid.setPages(null);
    return;
  }
  // Taken before the wait, so that an answer is dropped if `still` says no by the time it arrives.
  // The view mode is read again for the same reason: the person may have left the preview
  // meanwhile.
  const still = shownNow('sheet');
  const answer = await qor.pagesOf(book.bookId, sheet);
  if (!still() || state.sheetView?.layout.mode !== 'pageBreakPreview') return;
  // A refused or absent answer clears the pages drawn before, so that none stay up as if they
  // still held.
  grid.setPages(answer?.ok ? answer : null);
  if (!answer?.ok) note(answer?.why ?? "Where this sheet's pages break could not be worked out.", { tone: 'refused' });
}

export const pageMapFeature: Feature = {
  follows: { laidOut: () => void refreshPageMap(), changed: () => void refreshPageMap() },
};
