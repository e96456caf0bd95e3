/** Keys that people know from Excel, of commands that stand in the window's menu without a key or not at all. */

import { figureKey } from '../grid/keys.ts';
import { act } from './actions.ts';
import { $ } from './elements.ts';
import { note } from './note.ts';
import { todayTyped } from './ribbon/menus.ts';
import { gridFocused, gridOf } from './sheetgrid.ts';
import { oneSheet } from './sheets/tabs.ts';
import { state } from './state.ts';
import type { Feature } from './types.ts';
import { editRequested } from './typing/typing.ts';
import { isTypingBox, typeInto } from './typing/typingbox.ts';

const goTo = (): void => $('cellbar-ref').focus();

const numberFormat = (value: number) => () => act('fmt-choose', { list: 'fmt-number', value });

/** Of what is not there at all: what comes nearest to it. */
const saysOf = (nearest: string) => () => note(nearest);

const oneBlock = saysOf('One block of cells is chosen at a time here: change one block after the other.');
const oneBook = saysOf('One workbook is open at a time here, and fills the window: Open (Ctrl+O) shows another.');
const oneByOne = saysOf(
  'Cells are not chosen by what they hold here: Find (Ctrl+F) goes to those with a text, one by one.',
);
const noList = saysOf('Pictures, shapes and charts are neither listed nor hidden here: press one to choose it.');
const noTables = saysOf('Tables cannot be made here: sift buttons (Ctrl+Shift+L) sort and sift any list.');
const copiesAbove = saysOf('Ctrl+D copies the cell above into the chosen one.');

/** Round the corners of the chosen block. */
function nextCorner(): void {
  if (!gridOf().nextCorner()) note('Ctrl+. goes round the corners of a block: choose more than one cell first.');
}

/** All that the chosen cell holds, or a line of it. */
function openBar(): void {
  const arrow = $('cellbar-more');
  if (arrow.hidden) note('The bar shows all of this cell already.');
  else arrow.click();
}

/** By what they write: where a sign lies, and whether Shift is held for it, is the keyboard's own. */
const SIGNS: ReadonlyMap<string, () => unknown> = new Map([
  ['F5', goTo],
  ['Ctrl+g', goTo],
  ['Ctrl+&', () => act('fmt-border', { to: 'outline:thin:auto' })],
  ['Ctrl+*', () => gridOf().chooseRegion()],
  ['Ctrl+~', numberFormat(0)],
  ['Ctrl+2', () => act('fmt-bold')],
  ['Ctrl+3', () => act('fmt-italic')],
  ['Ctrl+4', () => act('fmt-underline')],
  ['Ctrl+9', () => act('rows-hide')],
  ['Ctrl+0', () => act('cols-hide')],
  ['Alt+F1', () => act('chart-column')],
  ['Ctrl+Alt+v', () => act('ribbon-list', { list: 'paste-as' })],
  ['Ctrl+Shift+_', () => act('fmt-border', { to: 'none::' })],
  ['Ctrl+Shift+f', () => act('looks-open')],
  ['Ctrl+Shift+p', () => act('looks-open')],
  ['Ctrl+[', () => act('trace-reads')],
  ['Ctrl+]', () => act('trace-readby')],
  ['Ctrl+F4', () => act('close-workbook')],
  ['Shift+F5', () => act('find')],
  ['Ctrl+Shift+F3', () => act('names-open')],
  ['Ctrl+Alt+F9', () => act('work-out-now')],
  ['Ctrl+t', noTables],
  ['Ctrl+l', noTables],
  ["Ctrl+'", copiesAbove],
  ['Ctrl+Shift+"', copiesAbove],
  ['F8', saysOf('Hold Shift with the arrow keys, or while you press a cell, to choose all up to there.')],
  ['Ctrl+e', saysOf('There is no Flash Fill here: Split text, on the Tidy tab, parts a column of texts.')],
  [
    'Ctrl+h',
    saysOf(
      'Nothing is replaced at once here: Find (Ctrl+F) goes from place to place. To change a text all down a column, sift by it, choose the cells, type the new one and press Ctrl+Enter.',
    ),
  ],
  ['F4', saysOf("F4 repeats nothing here: Copy look, on the Cells tab, puts a cell's look on others.")],
  ['F7', saysOf("Spelling is not checked here: a column's sift button lists its texts, each once.")],
  ['Shift+F3', saysOf('Functions are found as you type: begin with = and the first letters of a name.')],
  ['Alt+F8', () => act('macros-open')],
  ['Alt+F11', () => act('macros-open')],
  ['Ctrl+.', nextCorner],
  ['Ctrl+Shift+u', openBar],
  ['Shift+F4', () => act('find-next')],
  ['Ctrl+Shift+F4', () => act('find-prev')],
  ['Alt+F2', () => act('save-as')],
  ['Shift+F12', () => act('save')],
  ['Alt+Shift+F2', () => act('save')],
  ['Ctrl+F12', () => act('open-workbook')],
  ['Ctrl+Shift+F12', () => act('print')],
  ['Alt+Shift+F1', () => act('sheet-add')],
  ['Ctrl+Shift+F1', () => act('full-screen')],
  ['F3', () => act('names-open')],
  ['Shift+F9', () => act('work-out-now')],
  ['Ctrl+Alt+Shift+F9', () => act('work-out-now')],
  ['Alt+F5', () => act('summary-renew')],
  ['Ctrl+Alt+F5', () => act('summary-renew')],
  ['Alt+Shift+F10', () => act('checks-open')],
  ["Alt+'", () => act('looks-open')],
  ['Ctrl+Shift+g', () => act('details-open')],
  ['Ctrl+Shift+{', () => act('trace-reads')],
  ['Ctrl+Shift+}', () => act('trace-readby')],
  ['Shift+F8', oneBlock],
  ['Ctrl+Shift+PageUp', oneSheet],
  ['Ctrl+Shift+PageDown', oneSheet],
  ...[
    'Ctrl+F5',
    'Ctrl+F6',
    'Ctrl+Shift+F6',
    'Ctrl+F7',
    'Ctrl+F8',
    'Ctrl+F9',
    'Ctrl+F10',
    'Ctrl+Tab',
    'Ctrl+Shift+Tab',
  ].map(key => [key, oneBook] as const),
  ['Ctrl+/', oneByOne],
  ['Ctrl+\\', oneByOne],
  ['Ctrl+Shift+|', oneByOne],
  ['Ctrl+6', noList],
  ['Alt+F10', noList],
  ['F1', saysOf('There is no help to open here: point at a button, and its tip says what it does.')],
  ['Ctrl+q', saysOf('There is no quick analysis here: charts are on the Add tab, and Alt+= puts in totals.')],
  ['Ctrl+8', saysOf('The buttons beside bundles stay here: Unbundle all, on the Tidy tab, takes bundles away.')],
  ['Ctrl+Shift+o', saysOf('Cells with notes are not chosen together here: point at a marked corner to read its note.')],
  ['Ctrl+Alt+l', saysOf('A sift is made again from its button: open it, and press OK.')],
  [
    'Alt+;',
    saysOf(
      'What a sift hides is left out without that. Rows hidden by hand are not: choose the cells above or below them.',
    ),
  ],
]);

/** Those that mean something while something is typed. */
const TYPED: ReadonlyMap<string, () => unknown> = new Map([
  ["Ctrl+'", copiesAbove],
  ['F5', saysOf('Press a cell to have it in the formula you type.')],
  ['Ctrl+Shift+u', openBar],
  ['F3', saysOf('Type the name itself: Names (Ctrl+F3) lists those there are, once this is in its cell.')],
  ['Shift+F3', SIGNS.get('Shift+F3')!],
  ['F9', saysOf('Step through, on the Checks tab, works a formula out piece by piece once it is in its cell.')],
  ['Ctrl+Shift+a', saysOf('What a function takes stands beside the formula, once its bracket is open.')],
]);

/** With Ctrl and Shift, by where they lie: Excel's people know them as the figures of that row. */
const FIGURES: ReadonlyMap<string, () => unknown> = new Map([
  ['Digit1', numberFormat(4)],
  ['Digit2', numberFormat(18)],
  ['Digit3', numberFormat(15)],
  ['Digit4', numberFormat(8)],
  ['Digit5', numberFormat(9)],
  ['Digit6', numberFormat(11)],
  ['Digit8', () => gridOf().chooseRegion()],
  ['Digit9', () => act('rows-show')],
  ['Digit0', () => act('cols-show')],
]);

const finishFirst = saysOf('Press Enter to put in what you type, or Escape to let it go, and then that key.');

let furtherSaid = false;

/** Ctrl may still be held from the copying: the cells pressed then are where the copy goes. */
function sayFurther(): void {
  if (furtherSaid || state.copying !== null) return;
  note('One block of cells is chosen at a time here: those before are let go. Change one block after the other.');
  furtherSaid = true;
}

const timeTyped = (now = new Date()): string => `${now.getHours()}:${String(now.getMinutes()).padStart(2, '0')}`;

/** Types today's date, or the time, where the caret stands or into the chosen cell; false where neither is. */
function typeNow(isTime: boolean): boolean {
  const text = isTime ? timeTyped() : todayTyped();
  const { activeElement: box } = document;
  if (isTypingBox(box)) typeInto(box as HTMLTextAreaElement, text);
  else if (gridFocused()) void editRequested({ kind: 'type', text });
  else return false;
  return true;
}

export const usualKeysFeature: Feature = {
  grid: { onFurther: sayFurther },
  wholeKey: event => {
    const { code, ctrlKey, altKey, shiftKey, target } = event;
    const key = figureKey(event);
    if (state.sheetView === null || event.defaultPrevented) return false;
    if (ctrlKey && !altKey && (key === ';' || key === ':') && typeNow(key === ':')) {
      event.preventDefault();
      return true;
    }
    const shift = shiftKey && !/^[&*~]$/.test(key) ? 'Shift+' : '';
    // A letter is the same with the capitals locked.
    const letter = /^[A-Z]$/.test(key) ? key.toLowerCase() : key;
    const name = `${ctrlKey ? 'Ctrl+' : ''}${altKey ? 'Alt+' : ''}${shift}${letter}`;
    // Find and the tools' forms stand beside the cells, and neither F4 nor F5 types anything.
    const isBeside = /^F[45]$/.test(key) && (target as Element).closest('#find-bar, #fmt-menu') !== null;
    if (!isBeside && !isTypingBox(target as Element) && (target as Element).matches('input, textarea')) return false;
    const figure = ctrlKey && shiftKey && !altKey ? FIGURES.get(code) : undefined;
    const known = figure ?? SIGNS.get(name);
    const does = state.editing === null ? known : (TYPED.get(name) ?? (known && finishFirst));
    if (does === undefined) return false;
    event.preventDefault();
    void does();
    return true;
  },
};
