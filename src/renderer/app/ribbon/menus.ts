/** The one menu under the tab rows' buttons: lists, colours, boxes for a figure and the tools' forms. */
import { inExcel, wordsOf } from '../../../bridge/actions.ts';
import type { ElementId } from '../../../bridge/names.ts';
import type { NamedColour } from '../../../bridge/types.ts';
import { act } from '../actions.ts';
import { arrowKeys } from '../arrows.ts';
import { chosenInWindow } from '../cellarea.ts';
import { detailNow } from '../cells/chosencell.ts';
import { cellsChosen, changeable, formattable } from '../command.ts';
import { $, button, el } from '../elements.ts';
import { readyForCommand } from '../followers.ts';
import { cellsBox, cellsBoxNow, choiceBox, numberBox, textBox } from '../inputs.ts';
import { leftUndone, refuse } from '../note.ts';
import { emptyMenu } from '../overmenus.ts';
import { remembered } from '../remembered.ts';
import { gridOf } from '../sheetgrid.ts';
import { showSheet } from '../sheets/sheets.ts';
import { state } from '../state.ts';
import type { Feature } from '../types.ts';
import { linesWords } from '../words.ts';
import { chip, swatches } from './colours.ts';
import { type Field, FORMS, type Form, type FormKey, hexOf, LISTS, type ListKey, TODAY } from './lists.ts';

export const VAT_RATE = 'calvora.vat.rate';

/** The VAT rate last used, as it was typed. */
export const vatRate = (): string => remembered(VAT_RATE) || '20';

/** From the window's right edge. */
const MARGIN = 8;

function item(words: string, action: string, data: Readonly<Record<string, string | number>> = {}): HTMLElement {
  const made = button(words, action, data, 'cv-menu-item');
  made.title = inExcel(action) ?? '';
  return made;
}

const titled = (title: string, ...rest: readonly Node[]): Node[] => [el('p', 'cv-fmt-menu-title', title), ...rest];

/** What was typed into a form whose tool refused it: the form comes back with it, until the tool has done its work. */
const comingBack = new Map<string, string>();

export function keepTyped(isRefused: boolean): void {
  for (const { id, value } of $('fmt-menu').querySelectorAll<HTMLInputElement | HTMLSelectElement>('input, select')) {
    if (isRefused) comingBack.set(id, value);
    else comingBack.delete(id);
  }
}

function boxOf(field: Pick<Field, 'id' | 'kind' | 'start' | 'choices'>): HTMLElement {
  const { id, kind, choices } = field;
  const start = comingBack.get(id) ?? field.start;
  if (kind === 'select') return choiceBox(id, choices, start);
  if (kind === 'cells') return cellsBox(id, start);
  const box = textBox(id, start === TODAY ? todayTyped() : start);
  if (kind === 'number') box.inputMode = 'decimal';
  return box;
}

/** In an order that every computer reads alike. */
export function todayTyped(): string {
  const now = new Date();
  const two = (part: number) => String(part).padStart(2, '0');
  return `${now.getFullYear()}-${two(now.getMonth() + 1)}-${two(now.getDate())}`;
}

function fieldOf(label: string, box: HTMLElement): HTMLElement {
  const line = el('label', 'cv-fmt-field');
  line.append(el('span', null, label), box);
  return line;
}

const formOf = ({ title, fields, button: words, action }: Form): Node[] =>
  titled(title, ...fields.map(field => fieldOf(field.label, boxOf(field))), answer(words, action));

const answer = (words: string, action: string): HTMLElement => button(words, action, {}, 'btn btn-sm');

const asked = (label: string, box: HTMLElement, ...answers: readonly HTMLElement[]): Node[] => {
  const foot = el('div', 'cv-fmt-answers');
  foot.append(...answers);
  return [fieldOf(label, box), foot];
};

function coloured(action: string, colours: readonly NamedColour[] = [], now?: string | null): HTMLElement {
  const made = el('div', 'cv-swatches');
  made.append(...swatches(action, colours, now));
  return made;
}

const LINES: readonly (readonly [string, string])[] = [
  ['Line below', 'bottom:thin:auto'],
  ['Line above', 'top:thin:auto'],
  ['Line on the left', 'left:thin:auto'],
  ['Line on the right', 'right:thin:auto'],
  ['All lines', 'all:thin:auto'],
  ['Lines round the outside', 'outline:thin:auto'],
  ['Thick lines round the outside', 'outline:thick:auto'],
  ['Lines between', 'inside:thin:auto'],
  ['Double line below', 'bottom:double:auto'],
  ['Thick line below', 'bottom:thick:auto'],
  ['No lines', 'none::'],
];

/** The height that all these rows have, in points; nothing where they differ. */
function heightOf(top: number, bottom: number): string {
  if (state.sheetView === null) return '';
  const { rows, defaultRowPx } = state.sheetView.layout;
  const own = rows.filter(([row]) => row >= top && row <= bottom).map(([, px]) => px);
  const heights = new Set(own.length > bottom - top ? own : [...own, defaultRowPx]);
  const [px = 0] = heights;
  return heights.size === 1 && px > 0 ? String(px * 0.75) : '';
}

const BOXES: Readonly<Record<string, () => readonly Node[]>> = {
  vat: () =>
    asked(
      'VAT rate, in %',
      numberBox('books-vat-rate', vatRate(), { min: 0.01, max: 100, step: 0.5 }),
      answer('Add VAT', 'books-vat-add'),
      answer('Take VAT out', 'books-vat-out'),
    ),
  match: () => {
    const box = cellsBox('books-match-in', state.matchIn, 'D2:D60 or Bank!B2:B80');
    return asked('Look for the chosen cells in the list at', box, answer('Match', 'books-match-run'));
  },
  rowheight: () => {
    const { top, bottom } = gridOf().range();
    return asked(
      `Height of ${linesWords('row', top, bottom - top + 1)}, in points (up to 409)`,
      numberBox('fmt-height-input', heightOf(top, bottom), { min: 0.5, max: 409, step: 0.5 }),
      answer('Set height', 'rows-height-apply'),
    );
  },
  width: () => {
    const { left, right } = gridOf().range();
    const width = state.detail?.width ?? null;
    // What stands is shown as it is; for several columns it is what all of them can be given.
    const shown = width === null ? '' : String(left === right ? width : Math.max(1, Math.round(width)));
    return asked(
      `Width of ${linesWords('col', left, right - left + 1)}, in whole characters (1 to 255)`,
      numberBox('fmt-width-input', shown, { min: 1, max: 255, step: 1 }),
      answer('Set width', 'fmt-width-apply'),
    );
  },
  unhide: () => {
    const hidden = (state.book?.sheets ?? []).flatMap((sheet, index) =>
      sheet.state === 'hidden' ? [item(sheet.name, 'sheet-show-one', { index })] : [],
    );
    return titled('Bring back a hidden sheet', ...hidden);
  },
  lines: () =>
    titled('Lines round the selected cells', ...LINES.map(([words, to]) => item(words, 'fmt-border', { to }))),
  fills: () =>
    titled(
      'Fill the selected cells',
      item('No fill', 'fmt-fill', { hex: 'none' }),
      coloured('fmt-fill', state.formats?.fills, state.detail?.format.fillHex),
    ),
  colours: () =>
    titled(
      'Colour the text of the selected cells',
      coloured('fmt-color', state.formats?.colours, state.detail?.format.color),
    ),
};

/** What a list of the format bar offers, with what the cell has marked. */
function choicesOf(list: HTMLSelectElement): readonly Node[] {
  const offered = [...list.options].filter(option => !option.disabled);
  const drawn = offered.map(({ text, value, selected }) => {
    const made = item(text, 'fmt-choose', { list: list.id, value });
    if (selected) made.ariaCurrent = 'true';
    return made;
  });
  return titled(list.title, ...drawn);
}

/** What Enter does in a box: the first answer under it. */
const firstAnswer = (): string | undefined =>
  $('fmt-menu').querySelector<HTMLElement>('button.btn[data-action]')?.dataset['action'];

function contentsOf(which: string): readonly Node[] {
  if (which.startsWith('list:')) {
    const found = Object.hasOwn(LISTS, which.slice(5)) ? LISTS[which.slice(5) as ListKey] : null;
    const drawn = (found?.items ?? []).map(action => {
      const made = item(wordsOf(action), action, { fromList: '' });
      const hex = hexOf(action);
      if (hex) made.prepend(chip(hex));
      return made;
    });
    return found ? titled(found.title, ...drawn) : [];
  }
  if (which.startsWith('choice:')) return choicesOf($(which.slice(7) as ElementId));
  if (Object.hasOwn(FORMS, which)) return formOf(FORMS[which as FormKey]);
  return BOXES[which]?.() ?? [];
}

/** The buttons menus without a button of their own on screen open under. */
const FIXED: Readonly<Record<string, ElementId>> = {
  colours: 'fmt-colours',
  fills: 'fmt-fills',
  width: 'fmt-width',
  rowheight: 'fmt-width',
  unhide: 'fmt-width',
  lines: 'fmt-lines',
};

const onScreen = (element: HTMLElement | null | undefined): element is HTMLElement =>
  element !== null && element !== undefined && element.getClientRects().length > 0;

function openerOf(which: string): HTMLElement | null {
  if (which.startsWith('choice:')) return $(which.slice(7) as ElementId);
  const isList = which.startsWith('list:');
  const named = [...$('cv-bars').querySelectorAll<HTMLElement>(isList ? '[data-list]' : '[data-opens]')].filter(
    ({ dataset }) => (isList ? `list:${dataset['list']}` : dataset['opens']) === which,
  );
  const fixed = FIXED[which];
  return named.find(onScreen) ?? (fixed && !isList ? $(fixed) : (named[0] ?? null));
}

/** Under its button; without one on screen, under the start of the row showing, or of the tabs when the rows are tucked. */
function placeMenu(menu: HTMLElement, opener: HTMLElement | null): void {
  const bars = $('cv-bars');
  const frame = bars.getBoundingClientRect();
  const by = onScreen(opener) ? opener : null;
  const row =
    by?.closest<HTMLElement>('.cv-format') ?? [...bars.querySelectorAll<HTMLElement>('.cv-format')].find(onScreen);
  const under = (row ?? $('ribbon-tabs')).getBoundingClientRect();
  const left = Math.max(0, by ? by.getBoundingClientRect().left - frame.left : under.left - frame.left + MARGIN);
  menu.style.top = `${under.bottom - frame.top}px`;
  menu.style.left = `${left}px`;
  const excess = menu.getBoundingClientRect().right - (window.innerWidth - MARGIN);
  if (excess > 0) menu.style.left = `${Math.max(0, left - Math.ceil(excess))}px`;
}

/** A form asks about the chosen cells, and for others near them: it stands beside them or under them where there is room. */
function clearChosen(menu: HTMLElement): void {
  const chosen = chosenInWindow();
  const now = menu.getBoundingClientRect();
  if (chosen === null) return;
  const [right, foot] = [window.innerWidth - MARGIN, window.innerHeight - MARGIN];
  const places = [
    [now.left, now.top],
    [chosen.right + MARGIN, now.top],
    [chosen.left - MARGIN - now.width, now.top],
    [now.left, chosen.bottom + MARGIN],
  ] as const;
  const free = places.find(
    ([x, y]) =>
      x >= 0 &&
      x + now.width <= right &&
      y + now.height <= foot &&
      (x >= chosen.right || x + now.width <= chosen.left || y >= chosen.bottom || y + now.height <= chosen.top),
  );
  if (free === undefined) return;
  menu.style.left = `${Number.parseFloat(menu.style.left) + free[0] - now.left}px`;
  menu.style.top = `${Number.parseFloat(menu.style.top) + free[1] - now.top}px`;
}

/** A tool's form: cells for it may be looked up on other sheets. */
const isForm = (which: string | null): boolean =>
  which !== null && (Object.hasOwn(FORMS, which) || which === 'match' || which === 'vat');

/** The box of the form that had the keyboard last. */
let boxLeft: HTMLElement | null = null;

/** Shows the sheet that the open form is about again, where another one is shown. False when what is typed there is refused. */
export async function backToForm(): Promise<boolean> {
  const { book, menuSheet, sheetId } = state;
  const home = book?.sheets.findIndex(({ id }) => id === menuSheet) ?? -1;
  if (menuSheet === sheetId || home < 0) return true;
  if (!(await readyForCommand())) return false;
  await showSheet(home);
  return true;
}

/** Another sheet is about to be shown. A form goes only with the sheet that it is about. */
function sheetLeft(): void {
  const stays =
    isForm(state.menu) && state.book?.sheets.some(({ id, state: how }) => id === state.menuSheet && how === 'visible');
  if (!stays) closeMenu();
}

export function closeMenu(): void {
  emptyMenu('fmt-menu');
  for (const opener of document.querySelectorAll('[aria-controls="fmt-menu"]')) opener.ariaExpanded = 'false';
  state.menu = null;
  state.menuSheet = null;
}

/** A list asks for itself when one of its items is chosen; everything else works on the chosen cells at once. */
const mayOpen = (which: string): boolean =>
  which.startsWith('list:') || (which === 'unhide' ? changeable() : formattable() && cellsChosen());

export function openMenu(which: string): void {
  const again = state.menu === which;
  closeMenu();
  if (again || !mayOpen(which)) return;
  const contents = contentsOf(which);
  if (contents.length === 0) return;
  const menu = $('fmt-menu');
  menu.replaceChildren(...contents);
  menu.hidden = false;
  const opener = openerOf(which);
  placeMenu(menu, opener);
  if (isForm(which)) clearChosen(menu);
  state.menu = which;
  state.menuSheet = state.sheetId;
  if (opener) opener.ariaExpanded = 'true';
  // Colours are picked with the mouse more often than not; Down goes into them.
  if (which === 'colours' || which === 'fills') return;
  const first =
    menu.querySelector<HTMLElement>('[aria-current]') ?? menu.querySelector<HTMLElement>('input, select, button');
  first?.focus();
  if (first instanceof HTMLInputElement) first.select();
}

/** Opens what shows how the chosen cell is now. */
const openOfCell = (which: string) => async () => {
  await detailNow();
  openMenu(which);
};

/** The keys that open a list, with Alt and an arrow. */
const OPENS: ReadonlySet<string> = new Set([' ', 'Enter', 'F4']);

/**
 * A list of the rows opens here instead of by the browser, which takes what the arrow keys passed for chosen when Escape
 * closes it.
 */
function openList(event: Event): void {
  const list = event.target as HTMLElement;
  if (list.tagName !== 'SELECT' || !list.closest('.cv-format')) return;
  if (event instanceof KeyboardEvent) {
    const opens = event.altKey ? /^Arrow(Up|Down)$/.test(event.key) : OPENS.has(event.key);
    if (!opens || event.ctrlKey) return;
  }
  event.preventDefault();
  openMenu(`choice:${list.id}`);
}

/** A form stays as it was where the change was refused, or the person was asked and did not want it. */
async function answerForm(action: string): Promise<void> {
  const menu = $('fmt-menu');
  menu.ariaBusy = 'true';
  try {
    await act(action);
  } finally {
    menu.ariaBusy = null;
    const left = state.menu === null ? '' : leftUndone();
    if (left !== '') refuse(left);
  }
}

function menuKeys(event: KeyboardEvent): void {
  const box = (event.target as Element).matches('input, select');
  const action = event.key === 'Enter' && box ? firstAnswer() : undefined;
  if (action) {
    event.preventDefault();
    void answerForm(action);
  } else if (event.key === 'Escape' && box) {
    event.preventDefault();
    closeMenu();
  }
}

export const menusFeature: Feature = {
  actions: {
    'ribbon-list': ({ list }) => openMenu(`list:${list}`),
    'fmt-colours': openOfCell('colours'),
    'fmt-fills': openOfCell('fills'),
    'fmt-lines': () => openMenu('lines'),
    'fmt-width': openOfCell('width'),
    'rows-height': () => openMenu('rowheight'),
  },
  follows: {
    bookLeft: () => {
      closeMenu();
      comingBack.clear();
    },
    sheetLeft,
    menusClose: closeMenu,
    sheetShown: () => {
      if (state.menu === null) return;
      const menu = $('fmt-menu');
      placeMenu(menu, openerOf(state.menu));
      // Lists begin on the left, and a form may not lie over the one that is looked up.
      const room = window.innerWidth - MARGIN - menu.offsetWidth;
      if (state.sheetId !== state.menuSheet) menu.style.left = `${Math.max(0, room)}px`;
      else if (isForm(state.menu)) clearChosen(menu);
      boxLeft?.focus();
    },
  },
  keys: {
    menu: event => {
      if (event.key === 'Escape' && state.menu !== null) closeMenu();
    },
  },
  pressed: target => {
    const pointing = cellsBoxNow() !== null && target.closest('#grid');
    const isAway = state.menuSheet !== state.sheetId;
    const lookingUp = isForm(state.menu) && target.closest(`#sheet-line .cv-tab, #tab-steps${isAway ? ', #grid' : ''}`);
    const own =
      pointing || lookingUp || target.closest('#fmt-menu') || target.closest('.cv-format :is([data-action], select)');
    if (state.menu !== null && !own) closeMenu();
  },
  starts: () => {
    const menu = $('fmt-menu');
    arrowKeys(menu);
    menu.addEventListener('keydown', menuKeys);
    menu.addEventListener('focusin', ({ target }) => {
      boxLeft = target as HTMLElement;
    });
    for (const press of ['mousedown', 'keydown']) $('cv-bars').addEventListener(press, openList);
    // The menu stands behind the rows: Down goes into it from the button that opened it.
    $('cv-bars').addEventListener('keydown', event => {
      const opener = (event.target as Element).closest('[aria-expanded="true"]');
      if (event.key !== 'ArrowDown' || !opener) return;
      event.preventDefault();
      menu.querySelector<HTMLElement>('button, input, select')?.focus();
    });
  },
};
