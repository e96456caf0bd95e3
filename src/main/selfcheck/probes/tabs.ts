/** What the walks over the line of sheet tabs read of the page. The rules are those of index.ts. */
import { type PageReading, probe } from './index.ts';

export type TabsReading = PageReading & {
  readonly tabs: readonly string[];
  /**
   * Null when no tab carries the `cv-tab-on` class.
   */
  readonly on: string | null;
  readonly addShown: boolean;
  readonly renameShown: boolean;
  readonly renameFocused: boolean;
  /**
   * Read from the box whether or not it shows, so it can hold a text while `renameShown` is false.
   */
  readonly renameText: string | null;
  readonly menuShown: boolean;
  /**
   * An item that cannot be chosen has a "-" before its words, so a disabled "Copy" reads "-Copy".
   * The items are read even while the menu is closed; check `menuShown` first.
   */
  readonly menuItems: readonly string[];
  readonly menuBottom: number;
  readonly menuRight: number;
  readonly cellbar: string;
  readonly gridShown: boolean;
  /**
   * Counts elements over the whole grid, all its panes together, and so tells how much is drawn
   * rather than how much the sheet holds.
   */
  readonly cells: number;
  readonly texts: number;
  readonly panelItems: readonly string[];
};

export const READ_TABS = probe(`
  const rename = $('tab-rename');
  const menu = $('tab-menu').getBoundingClientRect();
  return {
    ...common(),
    tabs: all('.cv-tab[data-index]', $('sheet-tabs')).map(tab => tab.textContent),
    on: $('sheet-tabs').querySelector('.cv-tab-on')?.textContent ?? null,
    addShown: shown('sheet-add'),
    renameShown: shown('tab-rename'),
    renameFocused: rename !== null && document.activeElement === rename,
    renameText: rename?.value ?? null,
    menuShown: shown('tab-menu'),
    menuItems: all('.cv-tab-menu-item', $('tab-menu')).map(item => (item.disabled ? '-' : '') + item.textContent),
    menuBottom: menu.bottom,
    menuRight: menu.right,
    cellbar: text('cellbar-text'),
    gridShown: shown('grid'),
    cells: all('.g-cell', grid).length,
    texts: all('.g-txt', grid).length,
    panelItems: all('.cv-change', $('changes-list')).map(item => item.textContent),
  };
`);

/** Where a sheet's tab is: its middle, and its top edge. */
export const tabAt = (name: string): string =>
  probe(`
  const tab = all('.cv-tab[data-index]', $('sheet-tabs')).filter(tab => tab.textContent === ${JSON.stringify(name)}).at(-1);
  const box = tab?.getBoundingClientRect();
  return box ? { x: Math.round(box.left + box.width / 2), y: Math.round(box.top + box.height / 2), top: box.top } : null;
`);

/**
 * Edges in window coordinates, unrounded. In the line reading a box is null when the element is
 * missing or has neither width nor height, which is how an element that is not laid out measures.
 */
export type TabBox = { readonly left: number; readonly right: number; readonly top: number; readonly bottom: number };

export type TabLineReading = {
  readonly count: number;
  /**
   * The different top edges among the tabs, rounded to whole pixels. One entry means they all
   * stand in one row: tops of 700.2 and 700.4 both give 700. Empty when there are no tabs.
   */
  readonly tops: readonly number[];
  /** Where the line stands with each tab first. */
  readonly starts: readonly number[];
  /**
   * Taken from the first tab alone; 0 when there is none.
   */
  readonly tabHeight: number;
  readonly line: TabBox | null;
  readonly nav: TabBox | null;
  readonly foot: TabBox | null;
  readonly add: TabBox | null;
  /**
   * Comparable with `starts`, and at most `scrollWidth` less `clientWidth`, so the line may be
   * unable to reach the start of the last tabs.
   */
  readonly scrollLeft: number;
  readonly scrollWidth: number;
  readonly clientWidth: number;
  readonly steps: TabBox | null;
  /**
   * True when the button is disabled, not when it works; null when the page has no such button.
   */
  readonly backOff: boolean | null;
  readonly onOff: boolean | null;
  /**
   * The tab that is on, wherever it has been scrolled to. Its box is not clipped by the line, so
   * whether it is in sight has to be worked out against `line`.
   */
  readonly shown: { readonly name: string; readonly box: TabBox | null } | null;
  readonly rename: TabBox | null;
  /**
   * The id of the element with the focus, or its class when it has no id. Null when the focus
   * rests on the body, which is where a browser leaves it when nothing else has it.
   */
  readonly focus: string | null;
  readonly typing: { readonly text: string } | null;
  readonly sheet: number;
  readonly totalsShown: boolean;
};

/**
 * The tabs are looked for inside `sheet-line`, and their starts come from `offsetLeft`, which
 * scrolling does not change: a tab at 103 gives a start of 100 however far the line has moved. The
 * hook is read without a guard and has to be there already.
 */
export const READ_TAB_LINE = probe(`
  const boxOf = element => {
    const box = element?.getBoundingClientRect();
    if (!box || (box.width === 0 && box.height === 0)) return null;
    return { left: box.left, right: box.right, top: box.top, bottom: box.bottom };
  };
  const line = $('sheet-line');
  const tabs = all('.cv-tab[data-index]', line);
  const on = line.querySelector('.cv-tab-on');
  const focused = document.activeElement === document.body ? null : document.activeElement;
  return {
    count: tabs.length,
    tops: [...new Set(tabs.map(tab => Math.round(tab.getBoundingClientRect().top)))],
    starts: tabs.map(tab => tab.offsetLeft - 3),
    tabHeight: tabs[0]?.getBoundingClientRect().height ?? 0,
    line: boxOf(line),
    nav: boxOf($('sheet-tabs')),
    foot: boxOf(document.querySelector('.cv-foot')),
    add: boxOf($('sheet-add')),
    scrollLeft: line.scrollLeft,
    scrollWidth: line.scrollWidth,
    clientWidth: line.clientWidth,
    steps: $('tab-steps').hidden ? null : boxOf($('tab-steps')),
    backOff: $('tabs-back')?.disabled ?? null,
    onOff: $('tabs-on')?.disabled ?? null,
    shown: on && { name: on.textContent, box: boxOf(on) },
    rename: boxOf($('tab-rename')),
    focus: focused && (focused.id || focused.className),
    typing: hook.typing,
    sheet: hook.sheet,
    totalsShown: !$('totals').hidden,
  };
`);
