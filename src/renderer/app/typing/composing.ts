/**
 * Words that an input method composes over the chosen cell, as Japanese, Chinese and Korean are typed. The browser lends
 * input methods only to what takes text: over cells alone the first key of a word would go in as a letter. So at computers
 * of these languages the grid takes text. What is composed shows over its cell, and is typed into it once it stands.
 *
 * At all others the grid stays what it is: a screen reader takes whatever takes text for a box, and reads out its lines.
 *
 * A word begun while presses wait is for the cell that these lead to. So it waits with them, as `desktop/page/presses` tells.
 */
import { $, el } from '../elements.ts';
import { gridFocused, gridOf } from '../sheetgrid.ts';
import { state } from '../state.ts';
import type { Feature } from '../types.ts';
import { editRequested } from './typing.ts';

/** The browser's own record of a text that is composed. */
type EditContext = EventTarget & {
  readonly text: string;
  readonly updateText: (start: number, end: number, text: string) => void;
  readonly updateSelection: (start: number, end: number) => void;
  /** Where the input method's own window is to stand. */
  readonly updateControlBounds: (box: DOMRect) => void;
  readonly updateSelectionBounds: (box: DOMRect) => void;
  readonly updateCharacterBounds: (start: number, boxes: readonly DOMRect[]) => void;
};

type Composes = { editContext?: EditContext | null };

function takeText(host: HTMLElement & Composes): void {
  const { EditContext: Context } = globalThis as { readonly EditContext?: new () => EditContext };
  if (Context === undefined || host.editContext) return;
  const context = new Context();
  const shown = el('div', 'cell-editor cell-composed');
  shown.hidden = true;
  host.after(shown);
  /** The cell it was begun over; null while nothing is composed. */
  let cell: { readonly row: number; readonly col: number } | null = null;
  const root = document.documentElement;
  const othersWait = (): boolean => root.matches('[data-busy], [data-waiting]');

  function show(): void {
    const { left, top, width, height } = gridOf().cellBox(cell!.row, cell!.col)!;
    shown.textContent = context.text;
    shown.hidden = false;
    // Under a value that is on its way.
    const y = state.editing === null ? top : top + height;
    Object.assign(shown.style, { left: `${left}px`, top: `${y}px`, minWidth: `${width}px`, height: `${height}px` });
    const box = shown.getBoundingClientRect();
    context.updateControlBounds(box);
    context.updateSelectionBounds(box);
    context.updateCharacterBounds(
      0,
      Array.from(context.text, () => box),
    );
  }

  function type(text: string): void {
    const { row, col } = gridOf().selected();
    const from = cell;
    cell = null;
    shown.hidden = true;
    context.updateText(0, context.text.length, '');
    context.updateSelection(0, 0);
    if (root.hasAttribute('data-composing') || (from === null && othersWait())) {
      if (text !== '') document.dispatchEvent(new InputEvent('wordkept', { data: text }));
      root.removeAttribute('data-composing');
      return;
    }
    if (text === '' || !gridFocused()) return;
    // A press elsewhere ends the word as well.
    if (from !== null && (from.row !== row || from.col !== col)) gridOf().select(from.row, from.col);
    void editRequested({ kind: 'type', text });
  }

  context.addEventListener('compositionstart', () => {
    cell = gridOf().selected();
    root.toggleAttribute('data-composing', othersWait());
  });
  context.addEventListener('textupdate', () => (cell === null ? type(context.text) : show()));
  context.addEventListener('compositionend', () => type(context.text));
  host.editContext = context;
}

/** A word that waited. */
function typeKept(event: Event): void {
  if (gridFocused()) void editRequested({ kind: 'type', text: (event as InputEvent).data! });
}

export const composingFeature: Feature = {
  starts: () => document.addEventListener('wordback', typeKept),
  follows: {
    bookShown: ({ composes }) => {
      if (composes) takeText($('grid'));
    },
  },
};
