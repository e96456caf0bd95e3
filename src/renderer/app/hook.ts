/** What checks read of the page without guessing from its pixels. Every member is read when it is asked for. */
import type { ElementId } from '../../bridge/names.ts';
import { acting } from './actions.ts';
import { $, isShown } from './elements.ts';
import { askDefault } from './files/start.ts';
import { gridNow } from './sheetgrid.ts';
import { state } from './state.ts';

const textOf = (id: ElementId): string | null => (isShown(id) ? $(id).textContent : null);

function typing() {
  if (state.editing === null) return null;
  const { inBar } = state.editing;
  return {
    text: $<HTMLTextAreaElement>(inBar ? 'cellbar-input' : 'cell-editor').value,
    inBar,
    mode: textOf('edit-mode'),
    list: isShown('fn-pop') ? [...$('fn-list').children].map(item => item.textContent) : null,
    hint: textOf('fn-hint'),
    bold: isShown('fn-hint') ? ($('fn-hint').querySelector('b, strong')?.textContent ?? null) : null,
  };
}

const reads: Readonly<Record<string, () => unknown>> = {
  acting,
  typing,
  book: () => state.book,
  sheet: () => state.sheet,
  sheetView: () => state.sheetView,
  grid: gridNow,
  copying: () => state.copying,
  changes: () => state.changes,
  dirty: () => state.dirty,
  editing: () => state.editing,
  check: () => state.check,
  detail: () => state.detail,
  range: () => gridNow()?.range() ?? null,
  sheets: () => state.book?.sheets ?? [],
  tabMenu: () => state.tabMenu,
  linesMenu: () => state.contextMenu,
};

export function publishHook(): void {
  const hook = { askDefault };
  for (const [name, get] of Object.entries(reads)) Object.defineProperty(hook, name, { get, enumerable: true });
  Object.defineProperty(window, '__calvora', { value: Object.freeze(hook) });
}
