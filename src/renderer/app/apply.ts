/** What the page does with the answer to a change that was made, in one fixed order. */
import type { ChangeRecord } from '../../bridge/types.ts';
import { renderChanges, showCalc } from './changes.ts';
import { tell } from './followers.ts';
import { note } from './note.ts';
import { gridNow } from './sheetgrid.ts';
import { relayout, sheetsChanged } from './sheets/sheets.ts';
import { state } from './state.ts';
import type { ChangeMade } from './types.ts';

const movesGeometry = ({ kind, whole, placed, heights, view }: ChangeRecord): boolean =>
  kind === 'width' || kind === 'shift' || Boolean(whole || placed || heights || (view && view !== 'tab'));

/** The standing changes that place rows or columns: another list of them means other places. */
const geometryMark = (): string =>
  state.changes
    .filter(movesGeometry)
    .map(change => change.id)
    .join();

export function applyChange(answer: ChangeMade | null | undefined): void {
  if (!answer) return;
  const { book } = state;
  if (answer.noted) note(answer.noted);
  if (answer.calc) showCalc(answer.calc);
  tell('answered', answer);

  const placed = geometryMark();
  if (Array.isArray(answer.changes)) state.changes = answer.changes;
  if (answer.recalculated) state.recalculated = answer.recalculated;
  if (typeof answer.dirty === 'boolean') state.dirty = answer.dirty;
  if (answer.looks && book) {
    book.looks = answer.looks;
    gridNow()?.setLooks(answer.looks);
  }
  if (Array.isArray(answer.sheets) && book) {
    renderChanges();
    // Showing the sheet asks for everything again.
    void sheetsChanged(answer);
    return;
  }
  if (Array.isArray(answer.tabs) && book) {
    const { tabs } = answer;
    if (book.sheets.some((sheet, at) => sheet.tab !== (tabs[at] ?? null))) {
      book.sheets = book.sheets.map((sheet, at) => ({ ...sheet, tab: tabs[at] ?? null }));
      tell('tabsChanged');
    }
  }
  renderChanges();
  // While a zoom settles, its own answer lays the sheet out.
  const moved = answer.widths || answer.lines || answer.relayout || placed !== geometryMark();
  if (moved && state.zoomTimer === 0) void relayout();
  gridNow()?.refresh();
  gridNow()?.redrawCharts();
  tell('changed', answer);
}
