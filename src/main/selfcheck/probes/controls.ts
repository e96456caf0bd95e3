/** What the walks over the rows of controls read of the page. The rules are those of index.ts. */
import { type DrawnTexts, type PageReading, probe } from './index.ts';

/**
 * Stands apart from PageReading: its script does not call common(), so changes and note are not to
 * be had from it.
 */
export type RibbonReading = {
  readonly tabs: readonly {
    readonly key: string;
    readonly words: string;
    readonly on: boolean;
    /**
     * True for a tab marked hidden and also for one that merely takes up no height.
     */
    readonly hidden: boolean;
    readonly height: number;
    readonly bottom: number;
    readonly focused: boolean;
  }[];
  /**
   * One for each tab, in the order of the tabs. The strip is found from the tab's key, "cells"
   * meaning the format bar and any other key an id beginning with "ribbon-", so a new tab needs a
   * strip of that id or the whole reading throws.
   */
  readonly rows: readonly {
    readonly key: string;
    /**
     * Needs the strip not to be hidden and to have a height.
     */
    readonly shown: boolean;
    readonly top: number;
    readonly bottom: number;
    readonly height: number;
    /**
     * The content is more than one pixel taller than the strip. The browser rounds both measures
     * to whole pixels, so a difference of 1 is let pass: 41 in 40 does not count, 42 does.
     */
    readonly wraps: boolean;
    /**
     * The same allowance of one pixel, across instead of down.
     */
    readonly scrolls: boolean;
    /** What is left of its width. */
    readonly spare: number;
    /** The heights of its own buttons and lists. */
    readonly controls: readonly number[];
  }[];
  /**
   * The button's words and its pressed state, read separately because either could change without
   * the other.
   */
  readonly tuck: { readonly words: string; readonly pressed: string | null };
  readonly gridTop: number;
  readonly cellbarHeight: number;
  readonly cellText: string;
  readonly cellRef: string;
  /** What is open under a button. */
  readonly list: {
    readonly top: number;
    readonly left: number;
    readonly right: number;
    /**
     * The window's inner width, given along so that right can be held against it to see whether
     * the list runs off the page.
     */
    readonly page: number;
    readonly items: readonly string[];
    /**
     * Empty when the menu has no title element.
     */
    readonly title: string;
  } | null;
  /** The choice to tuck the rows away, as the page keeps it. */
  readonly kept: string | null;
  /**
   * 0 when no workbook is open.
   */
  readonly sheets: number;
  readonly zoom: string;
  readonly preview: boolean;
  /**
   * Reads the button in the row of controls, not the Save button that FormatReading.saveOn goes
   * by.
   */
  readonly saveOff: boolean;
};

/**
 * The menu is measured before it is known to be open; its numbers are used only when it is not
 * hidden. Controls without a height are dropped here, where READ_FORMAT keeps them as 0.
 */
export const READ_RIBBON = probe(`
  const tabs = all('.ribbon-tab', $('ribbon-tabs'));
  const menu = $('fmt-menu');
  const box = menu.getBoundingClientRect();
  const row = key => {
    const strip = $(key === 'cells' ? 'format-bar' : 'ribbon-' + key);
    const { top, bottom, height } = strip.getBoundingClientRect();
    const controls = all(':scope > button, :scope > select', strip).map(one => tenth(one.getBoundingClientRect().height));
    return {
      key,
      shown: !strip.hidden && height > 0,
      top,
      bottom,
      height: tenth(height),
      wraps: strip.scrollHeight > strip.clientHeight + 1,
      scrolls: strip.scrollWidth > strip.clientWidth + 1,
      spare: strip.clientWidth - strip.scrollWidth,
      controls: controls.filter(one => one > 0),
    };
  };
  return {
    tabs: tabs.map(tab => {
      const { height, bottom } = tab.getBoundingClientRect();
      return {
        key: tab.dataset.tab,
        words: tab.textContent,
        on: tab.getAttribute('aria-selected') === 'true',
        hidden: tab.hidden || height === 0,
        height,
        bottom,
        focused: tab === document.activeElement,
      };
    }),
    rows: tabs.map(tab => row(tab.dataset.tab)),
    tuck: { words: text('ribbon-tuck'), pressed: $('ribbon-tuck').getAttribute('aria-pressed') },
    gridTop: grid.getBoundingClientRect().top,
    cellbarHeight: tenth($('cellbar').getBoundingClientRect().height),
    cellText: text('cellbar-text'),
    cellRef: $('cellbar-ref').value,
    list: menu.hidden ? null : {
      top: box.top,
      left: box.left,
      right: box.right,
      page: innerWidth,
      items: all('button', menu).map(item => item.textContent),
      title: menu.querySelector('.cv-fmt-menu-title')?.textContent ?? '',
    },
    kept: localStorage.getItem('calvora.ribbon.tucked'),
    sheets: hook?.book?.sheets.length ?? 0,
    zoom: text('zoom-value'),
    preview: shown('preview'),
    saveOff: $('rb-save').disabled,
  };
`);

export type ChecksReading = PageReading & {
  /** The Checks row; its buttons in their words. */
  readonly row: {
    readonly shown: boolean;
    /**
     * Direct buttons of the row that have a width; one that is not laid out is left out.
     */
    readonly buttons: readonly string[];
    /**
     * Judged by one button's right edge against the row's, with a pixel to spare: in a row ending
     * at 800, an edge at 800.6 fits and one at 801.5 does not.
     */
    readonly fits: boolean;
    readonly bottom: number;
    readonly left: number;
  };
  readonly names: {
    readonly shown: boolean;
    readonly text: string;
    /**
     * Whether the keyboard is in the name box, not in the box that text is read from.
     */
    readonly focused: boolean;
    readonly said: string;
    /**
     * The spans of each row with a bar between them, such as "Rate|Sheet1!B2".
     */
    readonly rows: readonly string[];
  };
  /** Each text with its placing. */
  readonly placed: DrawnTexts;
  /** The arrows, each as where from and where to. */
  readonly lines: readonly string[];
  /**
   * Each reference once, however many marks are drawn for it.
   */
  readonly marks: readonly string[];
  /** The first mark, and how far it lies from its cell's corner. */
  readonly mark: {
    /**
     * Colour and width are those of the mark's top border, so a mark drawn by other means would
     * read wrongly here.
     */
    readonly colour: string;
    readonly width: number;
    /**
     * Whole pixels from the left edge of the first text drawn with the same reference: 112.4
     * against 100 gives 12. Where the cell has no text, the distance is from the window's edge
     * instead.
     */
    readonly left: number;
    readonly top: number;
  } | null;
  /**
   * Empty while the panel is hidden. The spans of a row are joined with nothing between them.
   */
  readonly warnings: readonly string[];
  readonly chosen: string;
  /** The formula, the underlined piece, and whether there is more to work out. */
  readonly step: string;
  readonly watched: readonly string[];
  readonly foot: {
    readonly shown: boolean;
    readonly words: string;
    readonly colour: string;
    /**
     * What the page's --warn colour computes to, so that it can be compared with colour as plain
     * text, both being in the browser's own form.
     */
    readonly warning: string;
    readonly pressed: string | null;
  };
  /**
   * The menu under a button; null when it is hidden or has no height.
   */
  readonly box: { readonly title: string; readonly top: number; readonly left: number } | null;
};

/**
 * To learn the warning colour it adds a span, reads its computed colour and takes it out again
 * before returning. The reading must come before the removal, as an element outside the page has
 * no computed colour. In placed, a reference drawn more than once keeps its last text. A step
 * reads like "=A1+B1, A1, on", with "off" once the next button is disabled.
 */
export const READ_CHECKS = probe(`
  const strip = $('ribbon-checks');
  const row = strip.getBoundingClientRect();
  const spans = row => all('span', row).map(span => span.textContent);
  const texts = all('.g-txt', grid);
  const marks = all('.g-warn', grid);
  const corner = ({ dataset }) => texts.find(text => text.dataset.ref === dataset.ref)?.getBoundingClientRect();
  const markOf = mark => {
    const [own, cell] = [mark.getBoundingClientRect(), corner(mark)];
    const { borderTopColor, borderTopWidth } = style(mark);
    return {
      colour: borderTopColor,
      width: Number.parseFloat(borderTopWidth),
      left: Math.round(own.left - (cell?.left ?? 0)),
      top: Math.round(own.top - (cell?.top ?? 0)),
    };
  };
  const sample = document.body.appendChild(document.createElement('span'));
  sample.style.color = 'var(--warn)';
  const warning = style(sample).color;
  sample.remove();
  const foot = $('calc-state');
  const menu = $('fmt-menu');
  const next = $('stepper-next');
  return {
    ...common(),
    row: {
      shown: !strip.hidden && row.height > 0,
      buttons: all(':scope > button', strip).filter(one => one.offsetWidth > 0).map(one => one.textContent),
      fits: $('rb-work-out').getBoundingClientRect().right <= row.right + 1,
      bottom: row.bottom,
      left: row.left,
    },
    names: {
      shown: !$('names').hidden,
      text: $('names-text').value,
      focused: document.activeElement === $('names-name'),
      said: said('names-said'),
      rows: all('button', $('names-list')).map(row => spans(row).join('|')),
    },
    placed: Object.fromEntries(texts.map(text => [text.dataset.ref, text.textContent + ' ' + text.dataset.h])),
    lines: [...new Set(all('.g-traces line', grid).map(({ dataset }) => dataset.from + '>' + dataset.to))].sort(),
    marks: [...new Set(marks.map(mark => mark.dataset.ref))],
    mark: marks[0] ? markOf(marks[0]) : null,
    warnings: $('checks').hidden ? [] : all('button', $('checks-list')).map(row => spans(row).join('')),
    chosen: hook?.grid?.selected().ref ?? '',
    step: $('stepper').hidden ? '' : [
      text('stepper-formula'),
      document.querySelector('.cv-step-now')?.textContent ?? '',
      next.disabled ? 'off' : 'on',
    ].join(', '),
    watched: all('.cv-change-go', $('watch-list')).map(row => row.textContent),
    foot: {
      shown: !foot.hidden && foot.getBoundingClientRect().width > 0,
      words: foot.textContent,
      colour: style(foot).color,
      warning,
      pressed: $('rb-by-hand').getAttribute('aria-pressed'),
    },
    box: menu.hidden || menu.offsetHeight === 0 ? null : {
      title: menu.querySelector('.cv-fmt-menu-title')?.textContent ?? '',
      top: menu.getBoundingClientRect().top,
      left: menu.getBoundingClientRect().left,
    },
  };
`);

export type LockingReading = {
  /** Each as its sheet's name and its words, the newest first. */
  readonly changes: readonly string[];
  readonly note: string;
  readonly bar: string;
  readonly texts: DrawnTexts;
  /**
   * The words of those menu items whose action begins with "cells-", read even when the menu is
   * closed.
   */
  readonly marks: readonly string[];
  readonly sheetButton: string;
  readonly tabsButton: string;
  readonly lockSaid: string;
  /**
   * Goes by the hidden property, not by height.
   */
  readonly editor: boolean;
  readonly bold: string | null;
  readonly tabs: number;
  /** The window. */
  readonly shown: boolean;
  readonly head: string;
  readonly what: string;
  /**
   * Always two, the password box and then the one that repeats it.
   */
  readonly boxes: readonly boolean[];
  /**
   * True only when both the choice of cells and the list of allowances have a height.
   */
  readonly ofSheet: boolean;
  readonly allowances: readonly string[];
  /**
   * The values of the ticked boxes, not their words, so these do not match the entries of
   * allowances letter for letter.
   */
  readonly ticked: readonly string[];
  /**
   * At least nine tenths of the window's body: 450 of 500 passes. Without a layout every width is
   * 0 and this is true, so read it together with shown.
   */
  readonly wide: boolean;
  /**
   * The list starts at or after its label's right edge and their tops lie less than 24 pixels
   * apart; a list wrapped below its label fails. Like wide, it says something only while the
   * window is shown.
   */
  readonly beside: boolean;
  readonly keep: string;
  readonly said: string;
  /** What the two password boxes hold. */
  readonly left: string;
};

/**
 * Its changes name the sheet but not the cell, so they differ from those of common(). The label
 * and the window's body are measured without a guard, so both must be in the page even while the
 * window is closed.
 */
export const READ_LOCKING = probe(`
  const allow = $('locker-allow');
  const select = $('locker-select').getBoundingClientRect();
  const label = document.querySelector('label[for="locker-select"]').getBoundingClientRect();
  const body = document.querySelector('#locker .cv-window-body').getBoundingClientRect();
  return {
    changes: (hook?.changes ?? []).map(c => c.sheetName + ': ' + wordsOf(c)),
    note: note(),
    bar: text('cellbar-text'),
    texts: drawn(),
    marks: all('[data-action^="cells-"]', $('fmt-menu')).map(item => item.textContent),
    sheetButton: text('rb-lock-sheet'),
    tabsButton: text('rb-lock-book'),
    lockSaid: said('sheet-lock-said'),
    editor: !$('cell-editor').hidden,
    bold: $('fmt-bold').getAttribute('aria-pressed'),
    tabs: all('[data-index]', $('sheet-tabs')).length,
    shown: shown('locker'),
    head: text('locker-head'),
    what: text('locker-what'),
    boxes: [shown('locker-password'), shown('locker-again')],
    ofSheet: shown('locker-select') && shown('locker-allow'),
    allowances: all('label', allow).map(row => row.textContent.trim()),
    ticked: all('input:checked', allow).map(box => box.value),
    wide: allow.getBoundingClientRect().width >= 0.9 * body.width,
    beside: select.left >= label.right && Math.abs(select.top - label.top) < 24,
    keep: text('locker-keep'),
    said: said('locker-said'),
    left: $('locker-password').value + $('locker-again').value,
  };
`);
