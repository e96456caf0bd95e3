/** What the walks over cells, their looks, formulas and rules read of the page. The rules are those of index.ts. */
import { type PageReading, probe } from './index.ts';

/**
 * The same keys must stand in READ_FORMAT's body. That body is a string, so the compiler can't
 * notice when the two drift apart, and the same goes for every pair of type and script here.
 */
export type FormatReading = PageReading & {
  readonly barShown: boolean;
  /**
   * Only the bar's direct buttons and lists count, each rounded to a tenth. One that is not laid
   * out stays in the list as 0.
   */
  readonly heights: readonly number[];
  /**
   * From the strip's bottom edge down to the cell bar's top edge: 80 and 84.25 give 4.3. It is 0
   * when they touch and negative when they overlap.
   */
  readonly stripAbove: number;
  readonly stripHeight: number;
  readonly cellbarHeight: number;
  readonly saveOn: boolean;
  readonly ref: string;
  /**
   * Null when the page's hook is absent or holds no range.
   */
  readonly range: string | null;
  /**
   * Counted in the main pane alone; a tint in another pane is left out.
   */
  readonly tints: number;
  /**
   * The attribute's own words, "true" or "false", not a boolean; null when the button has no such
   * attribute.
   */
  readonly boldPressed: string | null;
  /**
   * A button with a wholly transparent background is measured against the bar behind it, since its
   * own colour would say nothing of what the eye sees.
   */
  readonly boldContrast: number | null;
  readonly number: string;
  readonly menuShown: boolean;
  readonly swatches: number;
  /**
   * Null when the box is not in the page at all, which differs from "" for a box left empty.
   */
  readonly widthInput: string | null;
  /**
   * The unrounded width of the last heading whose text is exactly "B"; null when no such heading
   * is drawn.
   */
  readonly colB: number | null;
};

/**
 * The bold button's own background is read first because the contrast has to choose between it and
 * the bar's.
 */
export const READ_FORMAT = probe(`
  const bar = $('format-bar');
  const [strip, cells] = [bar.getBoundingClientRect(), $('cellbar').getBoundingClientRect()];
  const bold = $('fmt-bold');
  const own = style(bold).backgroundColor;
  return {
    ...common(),
    barShown: shown('format-bar'),
    heights: all(':scope > button, :scope > select', bar).map(control => tenth(control.getBoundingClientRect().height)),
    stripAbove: tenth(cells.top - strip.bottom),
    stripHeight: tenth(strip.height),
    cellbarHeight: tenth(cells.height),
    saveOn: !$('save').disabled,
    ref: $('cellbar-ref').value,
    range: hook?.range?.ref ?? null,
    tints: all('.g-main .g-range-tint', grid).length,
    boldPressed: bold.getAttribute('aria-pressed'),
    boldContrast: contrast(style(bold).color, own === 'rgba(0, 0, 0, 0)' ? style(bar).backgroundColor : own),
    number: $('fmt-number').value,
    menuShown: shown('fmt-menu'),
    swatches: all('.cv-swatch', $('fmt-menu')).length,
    widthInput: $('fmt-width-input')?.value ?? null,
    colB: heads('col').filter(head => head.textContent === 'B').at(-1)?.getBoundingClientRect().width ?? null,
  };
`);

export type LinesReading = PageReading & {
  /**
   * Needs both: the menu is not marked hidden and it has a height.
   */
  readonly menuShown: boolean;
  /**
   * Read from the page whether or not the menu is open, so go by menuShown before trusting that
   * these can be seen.
   */
  readonly menuItems: readonly string[];
  readonly cellbar: string;
  readonly extra: string;
  /**
   * The reference comes from the nearest element around the mark that carries one, "" when there
   * is none. Repeats are kept, one entry for each mark.
   */
  readonly notes: readonly string[];
};

export const READ_LINES = probe(`
  return {
    ...common(),
    menuShown: !$('lines-menu').hidden && shown('lines-menu'),
    menuItems: all('.cv-tab-menu-item', $('lines-menu')).map(item => item.textContent),
    cellbar: text('cellbar-text'),
    extra: text('cellbar-extra'),
    notes: all('.g-note', grid).map(mark => mark.closest('[data-ref]')?.dataset.ref ?? ''),
  };
`);

/** Where a row's or a column's heading is. */
export const headAt = (kind: 'row' | 'col', words: string): string =>
  probe(`
  const box = heads(${JSON.stringify(kind)}).filter(head => head.textContent === ${JSON.stringify(words)}).at(-1)?.getBoundingClientRect();
  return box ? { x: Math.round(box.left + box.width / 2), y: Math.round(box.top + box.height / 2) } : null;
`);

export type ChooseReading = PageReading & {
  /**
   * What the grid says is selected, while bar is what the box in the cell bar holds. They are read
   * apart so that a walk can tell when the two disagree.
   */
  readonly ref: string;
  readonly name: string;
  /**
   * Null when the range is not a whole one, or when there is no grid to ask.
   */
  readonly whole: string | null;
  readonly bar: string;
  readonly totals: string;
  readonly wholeHeads: number;
  /**
   * Measured on the first such heading only; null when there is none, so that no style is asked of
   * a missing element.
   */
  readonly wholeContrast: number | null;
  readonly sheet: number | null;
};

export const READ_CHOOSE = probe(`
  const range = hook?.grid?.range();
  const whole = all('.g-head-whole', grid);
  return {
    ...common(),
    ref: hook?.grid?.selected().ref ?? '',
    name: range?.name ?? '',
    whole: range?.whole ?? null,
    bar: $('cellbar-ref').value,
    totals: said('totals'),
    wholeHeads: whole.length,
    wholeContrast: whole.length > 0 ? contrast(style(whole[0]).color, style(whole[0]).backgroundColor) : null,
    sheet: hook?.sheet ?? null,
  };
`);

export type FormulaReading = PageReading & {
  /**
   * Handed on from the page's hook as it stands; null when nothing is being typed.
   */
  readonly typing: {
    readonly text: string;
    readonly inBar: boolean;
    readonly mode: string | null;
    readonly list: readonly string[] | null;
    readonly hint: string | null;
    readonly bold: string | null;
  } | null;
  /**
   * Each border colour once, in the order first met: outlines in blue, red and blue give two
   * entries.
   */
  readonly colours: readonly string[];
  /**
   * Needs both halves, the class on the editor and the painted layer not hidden; either alone
   * gives false.
   */
  readonly painted: boolean;
  /**
   * Zero-width spaces are taken out before comparing. The backslash is doubled in the script
   * because the template literal would otherwise turn the escape into the character itself.
   */
  readonly paintText: string;
  readonly barShown: boolean;
  /**
   * The colour of the first span in the cell bar's text, null when the text has no span.
   */
  readonly barMark: string | null;
  /**
   * Start and end of the selection, [3, 3] being a caret after three characters. It is taken from
   * the cell bar's box when typing goes on there, and from the editor over the cell in every other
   * case.
   */
  readonly chosen: readonly [number, number];
  readonly sheet: number | null;
};

export const READ_FORMULA = probe(`
  const box = hook?.editing?.inBar ? $('cellbar-input') : $('cell-editor');
  const mark = $('cellbar-text').querySelector('span');
  return {
    ...common(),
    typing: hook?.typing ?? null,
    colours: [...new Set(all('.g-ref', grid).map(outline => style(outline).borderTopColor))],
    painted: $('cell-editor').classList.contains('cv-painted') && !$('cell-editor-paint').hidden,
    paintText: text('cell-editor-paint').replaceAll('\\u200b', ''),
    barShown: !$('cellbar-input').hidden,
    barMark: mark && style(mark).color,
    chosen: [box.selectionStart, box.selectionEnd],
    sheet: hook?.sheet ?? null,
  };
`);

export type PasteReading = PageReading & {
  /**
   * Counts elements over all panes of the grid, not copied ranges.
   */
  readonly ants: number;
};

export const READ_PASTE = probe(`
  return {
    ...common(),
    ants: all('.g-copied', grid).length,
  };
`);

export type LooksReading = PageReading & {
  readonly sheet: string;
  /** Each joined block, each row and each column apart, as its numbers with commas between them. */
  readonly merges: readonly string[];
  /**
   * The first three values of each entry in the order its properties were made: 3, 20, true and a
   * fourth give "3,20,true". Reordering those properties in the layout changes this text.
   */
  readonly rows: readonly string[];
  /**
   * As for rows, but with the first four values.
   */
  readonly cols: readonly string[];
  readonly tabs: readonly string[];
  /**
   * Empty when the note is hidden, whatever text it still holds.
   */
  readonly hiddenNote: string;
  readonly looksShown: boolean;
  readonly menu: string;
};

/**
 * A sheet without a layout yet gives empty lists rather than an error, so empty merges alone do
 * not prove that a layout was there.
 */
export const READ_LOOKS = probe(`
  const layout = hook?.sheetView?.layout;
  return {
    ...common(),
    sheet: hook?.book?.sheets[hook.sheet]?.name ?? '',
    merges: (layout?.merges ?? []).map(block => block.join(',')),
    rows: (layout?.rows ?? []).map(line => Object.values(line).slice(0, 3).join(',')),
    cols: (layout?.cols ?? []).map(line => Object.values(line).slice(0, 4).join(',')),
    tabs: all('.cv-tab:not(.cv-tab-add)', $('sheet-tabs')).map(tab => tab.textContent),
    hiddenNote: said('sheet-hidden'),
    looksShown: !$('looks').hidden,
    menu: said('fmt-menu'),
  };
`);

export type RoundReading = PageReading & {
  /**
   * Empty when the box has no height, even if text is left in it.
   */
  readonly words: string;
  readonly wordsHeight: number;
  readonly wordsColour: string;
  /**
   * A computed line height of "normal" parses to NaN, and then 1.4 times the font size stands in:
   * 15 pixels give 21.
   */
  readonly wordsLine: number;
  readonly wordsRefs: readonly { readonly text: string; readonly colour: string }[];
  readonly bar: string;
  /**
   * Edges measured from the window's top left corner; null while the arrow has no height.
   */
  readonly arrow: { readonly left: number; readonly top: number; readonly bottom: number } | null;
  /**
   * Null when the menu is closed, which an empty list would not tell from a menu without buttons.
   */
  readonly menu: readonly string[] | null;
  /**
   * One colour for each outline in the main pane, repeats kept, unlike the colours of
   * FormulaReading.
   */
  readonly refBoxes: readonly string[];
};

export const READ_ROUND = probe(`
  const words = $('cellbar-words');
  const box = words.getBoundingClientRect();
  const set = style(words);
  const arrow = $('pick-arrow').getBoundingClientRect();
  return {
    ...common(),
    words: box.height > 0 ? words.textContent : '',
    wordsHeight: box.height,
    wordsColour: set.color,
    wordsLine: Number.parseFloat(set.lineHeight) || 1.4 * Number.parseFloat(set.fontSize),
    wordsRefs: all('.cv-words-ref', words).map(ref => ({ text: ref.textContent, colour: style(ref).color })),
    bar: text('cellbar-text'),
    arrow: arrow.height > 0 ? { left: arrow.left, top: arrow.top, bottom: arrow.bottom } : null,
    menu: shown('pick-menu') ? all('button', $('pick-menu')).map(item => item.textContent) : null,
    refBoxes: all('.g-main .g-ref', grid).map(outline => style(outline).borderTopColor),
  };
`);
