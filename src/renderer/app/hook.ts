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

export function publishHook(): void {
  const hook = {
    askDefault,
    get acting() {
      return acting();
    },
    get book() {
      return state.book;
    },
    get sheet() {
      return state.sheet;
    },
    get sheetView() {
      return state.sheetView;
    },
    get grid() {
      return gridNow();
    },
    get copying() {
      return state.copying;
    },
    get changes() {
      return state.changes;
    },
    get dirty() {
      return state.dirty;
    },
    get editing() {
      return state.editing;
    },
    get typing() {
      return typing();
    },
    get check() {
      return state.check;
    },
    get detail() {
      return state.detail;
    },
    get range() {
      return gridNow()?.range() ?? null;
    },
    get sheets() {
      return state.book?.sheets ?? [];
    },
    get renaming() {
      return state.renaming;
    },
    get tabMenu() {
      return state.tabMenu;
    },
    get linesMenu() {
      return state.contextMenu;
    },
  };
  Object.defineProperty(window, '__calvora', { value: Object.freeze(hook) });
}
