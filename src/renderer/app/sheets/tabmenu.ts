/** A sheet tab's own menu, and the palette its tab is painted from. One of them at a time stands in the same place. */
import { inExcel } from '../../../bridge/actions.ts';
import type { TabPaint } from '../../../bridge/types.ts';
import { arrowKeys } from '../arrows.ts';
import { qor } from '../bridge.ts';
import { applied, changeable } from '../command.ts';
import { shownNow } from '../current.ts';
import { $, button, el, icon } from '../elements.ts';
import { closedBeside } from '../overmenus.ts';
import { palette } from '../ribbon/colours.ts';
import { closeMenu } from '../ribbon/menus.ts';
import { focusGrid } from '../sheetgrid.ts';
import { state } from '../state.ts';
import type { ActionData, Feature } from '../types.ts';

/** From the window's edges, and from the tab. */
const EDGE = 8;
const GAP = 4;

export function closeTabMenu(): void {
  const menu = $('tab-menu');
  menu.hidden = true;
  menu.replaceChildren();
  menu.classList.remove('cv-tab-palette');
  state.tabMenu = null;
}

/** Over its tab, inside the window. */
function showOver(index: number, contents: readonly Node[], anchor: Element): void {
  const menu = $('tab-menu');
  menu.replaceChildren(...contents);
  menu.hidden = false;
  const { left, top } = anchor.getBoundingClientRect();
  menu.style.left = `${Math.max(EDGE, Math.min(left, window.innerWidth - menu.offsetWidth - EDGE))}px`;
  menu.style.top = `${Math.max(EDGE, top - menu.offsetHeight - GAP)}px`;
  state.tabMenu = index;
  menu.querySelector<HTMLElement>('button:not(:disabled)')?.focus();
}

export function openTabMenu(index: number, anchor: Element): void {
  const { book } = state;
  const sheet = book?.sheets[index];
  if (!book || !sheet) return;
  closeMenu();
  closeTabMenu();
  if (!changeable()) return;
  const visible = book.sheets.flatMap((one, at) => (one.state === 'visible' ? [at] : []));
  const place = visible.indexOf(index);
  const cells = sheet.type === 'worksheet';
  const items = [
    ['Rename', 'sheet-rename', 'pen', true],
    ['Insert a sheet after this one', 'sheet-add', 'plus', true],
    ['Make a copy', 'sheet-copy', 'copy', cells],
    ['Move left', 'sheet-left', 'chevronLeft', place > 0],
    ['Move right', 'sheet-right', 'chevronRight', place >= 0 && place < visible.length - 1],
    ['Paint the tab…', 'tab-paint', 'highlighter', cells],
    ['Hide', 'sheet-hide', 'columnsHide', visible.length > 1],
    ['Bring back a sheet…', 'sheet-unhide', 'columnsShow', book.sheets.some(one => one.state === 'hidden')],
    null,
    ['Delete', 'sheet-delete', 'trash', true],
  ] as const;
  const drawn = items.flatMap((item): Node[] => {
    if (item === null) return [el('div', 'cv-menu-sep')];
    const [words, action, drawing, may] = item;
    const made = button(words, action, { index }, 'cv-tab-menu-item');
    made.role = 'menuitem';
    made.disabled = !may;
    made.title = inExcel(action) ?? '';
    made.prepend(icon(drawing));
    return [made];
  });
  showOver(index, drawn, anchor);
}

async function openTabPalette(index: number): Promise<void> {
  const { book } = state;
  const sheet = book?.sheets[index];
  if (!book || !sheet || !changeable()) return;
  const still = shownNow('book');
  const colours = await qor.tabPalette(book.bookId);
  if (!still()) return;
  closeMenu();
  closeTabMenu();
  $('tab-menu').classList.add('cv-tab-palette');
  const { shades, plain } = palette('tab-paint-pick', colours, { index });
  const none = button('No colour', 'tab-paint-pick', { index, none: '1' }, 'cv-tab-menu-item');
  const contents = [
    el('p', 'cv-fmt-menu-title', `Paint the tab of "${sheet.name}"`),
    shades,
    el('p', 'cv-fmt-menu-title', 'Standard colours'),
    plain,
    none,
  ];
  showOver(index, contents, tabOf(index));
}

const tabOf = (index: number): Element =>
  $('sheet-line').querySelector(`.cv-tab[data-index="${index}"]`) ?? $('sheet-tabs');

/** The hidden sheets to bring back, over the tab that they were asked for from. */
export function openHiddenSheets(index: number): void {
  const hidden = (state.book?.sheets ?? []).flatMap((sheet, at): Node[] => {
    if (sheet.state !== 'hidden') return [];
    const made = button(sheet.name, 'sheet-show-one', { index: at }, 'cv-tab-menu-item');
    made.role = 'menuitem';
    return [made];
  });
  showOver(index, [el('p', 'cv-fmt-menu-title', 'Bring back'), ...hidden], tabOf(index));
}

async function paintTab({ index, none, rgb, theme, tint }: ActionData): Promise<void> {
  const { book } = state;
  closeTabMenu();
  focusGrid();
  if (book === null) return;
  const tab: TabPaint | null =
    none !== undefined ? null : rgb !== undefined ? { rgb: String(rgb) } : { theme: Number(theme), tint: Number(tint) };
  await applied(() => qor.view(book.bookId, Number(index), { tab }), 'That tab could not be painted.');
}

export const tabMenuFeature: Feature = {
  actions: {
    'tab-paint': ({ index }) => openTabPalette(Number(index ?? state.sheet ?? 0)),
    'tab-paint-pick': paintTab,
  },
  follows: { bookLeft: closeTabMenu, sheetLeft: closeTabMenu, menusClose: closeTabMenu },
  ...closedBeside('tabMenu', 'tab-menu', closeTabMenu),
  starts: () => arrowKeys($('tab-menu')),
};
