/** The line of tabs over the sheet and the row of controls of the tab chosen. */
import { tipWithExcel } from '../../../bridge/actions.ts';
import type { ElementId } from '../../../bridge/names.ts';
import { act } from '../actions.ts';
import { $, el, icon } from '../elements.ts';
import { remember, remembered } from '../remembered.ts';
import type { Feature } from '../types.ts';
import { closeMenu } from './menus.ts';
import { ARROW, type Control, type RowItem, saysOf, TABS, type TabKey } from './rows.ts';

const TUCKED = 'calvora.ribbon.tucked';
/** The room a row has at its ends. */
const ROW_PAD = 8;

const ribbon: { chosen: TabKey; editable: boolean; tucked: boolean } = {
  chosen: 'cells',
  editable: true,
  tucked: false,
};

const panelOf = (key: TabKey): ElementId => (key === 'cells' ? 'format-bar' : `ribbon-${key}`);

/** A tab whose every control could only refuse is not there. */
const isThere = (edits: boolean): boolean => ribbon.editable || !edits;

/** The chosen tab comes back when its row can be used again. */
const shownTab = (): TabKey =>
  isThere(TABS.find(({ key }) => key === ribbon.chosen)!.edits) ? ribbon.chosen : 'screen';

function drawRibbon(): void {
  const shown = shownTab();
  for (const { key, edits } of TABS) {
    const tab = $(`tab-${key}`);
    tab.hidden = !isThere(edits);
    tab.classList.toggle('on', key === shown);
    tab.ariaSelected = String(key === shown);
    tab.tabIndex = key === shown ? 0 : -1;
    $(panelOf(key)).hidden = key !== shown || ribbon.tucked;
  }
  $('cv-bars').classList.toggle('is-tucked', ribbon.tucked);
  const tuck = $('ribbon-tuck');
  tuck.textContent = ribbon.tucked ? 'Bring back' : 'Tuck away';
  tuck.title = ribbon.tucked ? 'Bring the tabs back (Ctrl+F1)' : 'Tuck the tabs away (Ctrl+F1)';
  tuck.ariaPressed = String(ribbon.tucked);
  layRow();
}

function showRibbon(key: string): void {
  const tab = TABS.find(one => one.key === key);
  if (!tab) return;
  closeMenu();
  ribbon.chosen = tab.key;
  // A tab pressed while the rows are tucked away asks for its row.
  if (ribbon.tucked) setTucked(false);
  drawRibbon();
}

function setTucked(on: boolean): void {
  if (on) closeMenu();
  ribbon.tucked = on;
  remember(TUCKED, on ? 'on' : '');
  drawRibbon();
}

export function ribbonEditable(yes: boolean): void {
  ribbon.editable = yes;
  drawRibbon();
}

// --- Building the rows ---------------------------------------------------------------------------------------------

function controlOf(control: Control): HTMLElement {
  const { words, action, id, list, opens, keepsFocus, off, chip, face, drawing } = control;
  const made = el('button', face ? `cv-tool cv-tool-${face}` : 'cv-tool');
  made.type = 'button';
  made.dataset['action'] = action;
  const name = words.replace(ARROW, '');
  const says = saysOf(control);
  if (id) made.id = id;
  if (says) made.title = tipWithExcel(says, list ?? action);
  if (list) made.dataset['list'] = list;
  if (opens) made.dataset['opens'] = opens;
  if (list || opens) {
    made.ariaHasPopup = 'true';
    made.ariaExpanded = 'false';
    made.setAttribute('aria-controls', 'fmt-menu');
  }
  if (keepsFocus) made.dataset['keepFocus'] = '';
  made.disabled = off ?? false;
  if (face && says) made.ariaLabel = says;
  if (chip) {
    const swatch = el('span', 'cv-tool-swatch');
    swatch.id = chip;
    made.append(swatch);
  }
  if (!drawing) {
    made.append(words);
    return made;
  }
  made.prepend(icon(drawing));
  made.append(el('span', 'cv-tool-words', name));
  if (name !== words) made.append(el('span', 'cv-tool-arrow', ARROW));
  return made;
}

function itemOf(item: RowItem): HTMLElement {
  if (item === '|') return el('span', 'cv-tool-sep');
  if (!('select' in item)) return controlOf(item);
  const select = el('select', 'cv-tool-choice');
  select.id = item.select;
  select.title = item.tip;
  select.ariaLabel = item.tip;
  select.setAttribute('aria-controls', 'fmt-menu');
  return select;
}

function rowOf(key: TabKey, items: readonly RowItem[]): HTMLElement {
  const row = el('div', key === 'cells' ? 'cv-format' : 'cv-format cv-ribbon-panel');
  row.id = panelOf(key);
  row.setAttribute('role', key === 'cells' ? 'toolbar' : 'tabpanel');
  if (key === 'cells') row.ariaLabel = 'Format the selected cells';
  else row.setAttribute('aria-labelledby', `tab-${key}`);
  row.append(...items.map(itemOf));
  row.addEventListener('scroll', () => showEnds(row), { passive: true });
  // There is no bar to scroll a long row by: an ordinary mouse wheel does.
  row.addEventListener('wheel', event => row.scrollBy({ left: event.deltaY }), { passive: true });
  return row;
}

/** The arrows beside a row too long for the window. They take room of their own, and cover none of its controls. */
let steps: { readonly back: HTMLButtonElement; readonly on: HTMLButtonElement } | null = null;

function stepButton(drawing: 'chevronLeft' | 'chevronRight', way: 1 | -1): HTMLButtonElement {
  const made = el('button', 'cv-row-step');
  made.type = 'button';
  made.tabIndex = -1;
  made.title = way < 0 ? 'The controls before these' : 'More controls';
  made.ariaLabel = made.title;
  made.dataset['keepFocus'] = '';
  made.append(icon(drawing));
  made.addEventListener('click', () => stepRow($(panelOf(shownTab())), way));
  return made;
}

/** Turns a row on to the controls that are cut off, the first of them whole at its start. */
function stepRow(row: HTMLElement, way: 1 | -1): void {
  const { left, right } = row.getBoundingClientRect();
  const controls = [...row.children].map(control => control.getBoundingClientRect()).filter(({ width }) => width > 0);
  const next = way > 0 ? controls.find(one => one.right > right) : controls.findLast(one => one.left < left);
  if (next) row.scrollBy({ left: way > 0 ? next.left - left - ROW_PAD : next.right - right + ROW_PAD });
}

const fits = (row: HTMLElement): boolean => row.scrollWidth <= row.parentElement!.clientWidth + 1;

/** Lays the row that shows out for the window's width: where its words do not fit, drawings stand for some of them. */
function layRow(): void {
  const row = $(panelOf(shownTab()));
  row.classList.remove('is-brief');
  row.classList.toggle('is-brief', !fits(row));
  showEnds(row);
}

/** Shows the arrows where the row does not fit all the same, and which of them leads anywhere. */
function showEnds(row: HTMLElement): void {
  if (steps === null) return;
  steps.back.hidden = steps.on.hidden = fits(row) || ribbon.tucked;
  steps.back.disabled = row.scrollLeft <= 1;
  steps.on.disabled = row.scrollLeft + row.clientWidth >= row.scrollWidth - 1;
}

/** Left, Right, Home and End go round the tabs that are there. */
function tabKeys(event: KeyboardEvent): void {
  const tabs = [...$('ribbon-tabs').querySelectorAll<HTMLElement>('.ribbon-tab:not([hidden])')];
  const at = tabs.indexOf(event.target as HTMLElement);
  if (at < 0) return;
  const next = { ArrowRight: at + 1, ArrowLeft: at - 1, Home: 0, End: -1 }[event.key];
  if (next === undefined) return;
  event.preventDefault();
  const tab = tabs.at(next % tabs.length)!;
  showRibbon(tab.dataset['tab']!);
  tab.focus();
}

/** Left and Right along a row; Up and Down choose in its lists. */
function rowKeys(event: KeyboardEvent): void {
  const way = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
  const from = event.target as HTMLElement;
  if (way === undefined || event.altKey || !from.matches('.cv-tool, .cv-tool-choice')) return;
  const row = from.closest('.cv-format')!;
  const controls = [...row.querySelectorAll<HTMLElement>(':is(button, select):not(:disabled)')];
  event.preventDefault();
  controls[controls.indexOf(from) + way]?.focus();
}

function build(): void {
  const line = el('nav', 'ribbon-tabs');
  line.id = 'ribbon-tabs';
  line.setAttribute('role', 'tablist');
  line.ariaLabel = 'What you are doing';
  for (const { key, words } of TABS) {
    const tab = el('button', 'ribbon-tab', words);
    tab.type = 'button';
    tab.id = `tab-${key}`;
    tab.dataset['words'] = words;
    tab.setAttribute('role', 'tab');
    tab.setAttribute('aria-controls', panelOf(key));
    tab.dataset['action'] = 'ribbon';
    tab.dataset['tab'] = key;
    line.append(tab);
  }
  const tuck = el('button', 'cv-ribbon-tuck');
  tuck.type = 'button';
  tuck.id = 'ribbon-tuck';
  tuck.dataset['action'] = 'tuck-ribbon';
  line.append(el('span', 'ribbon-gap'), tuck);
  steps = { back: stepButton('chevronLeft', -1), on: stepButton('chevronRight', 1) };
  const frame = el('div', 'cv-controls');
  frame.append(steps.back, ...TABS.map(({ key, row }) => rowOf(key, row)), steps.on);
  $('fmt-menu').before(line, frame);

  ribbon.tucked = remembered(TUCKED) === 'on';
  line.addEventListener('keydown', tabKeys);
  // The first press of a double-click brings tucked rows back; it must not tuck them away again.
  let tuckedBefore = false;
  line.addEventListener('mousedown', event => {
    if (event.detail === 1) tuckedBefore = ribbon.tucked;
  });
  line.addEventListener('dblclick', event => {
    if ((event.target as Element).closest('.ribbon-tab') && !tuckedBefore) setTucked(true);
  });
  $('cv-bars').addEventListener('keydown', rowKeys);
  new ResizeObserver(layRow).observe($('cv-bars'));
  drawRibbon();
}

export const ribbonFeature: Feature = {
  actions: {
    ribbon: ({ tab }) => showRibbon(String(tab)),
    'tuck-ribbon': () => setTucked(!ribbon.tucked),
  },
  wholeKey: event => {
    const tucks = event.key === 'F1' && event.ctrlKey && !event.altKey && !event.shiftKey && !$('book').hidden;
    if (!tucks) return false;
    event.preventDefault();
    void act('tuck-ribbon');
    return true;
  },
  starts: build,
};
