/** What each walk over the editing of a workbook reads of the page. The rules are those of probes.ts. */
import { type DrawnTexts, probe } from './probes.ts';

/**
 * What READ_FORMAT answers. The script is a string the compiler does not look into, so a field
 * added or renamed there has to be changed here by hand, and the same goes for the other pairs
 * below.
 */
export type FormatReading = {
  readonly barShown: boolean;
  readonly heights: readonly number[];
  readonly stripAbove: number;
  readonly stripHeight: number;
  readonly cellbarHeight: number;
  readonly state: string;
  readonly saveOn: boolean;
  readonly ref: string;
  readonly range: string | null;
  readonly tints: number;
  /**
   * The aria-pressed attribute as text, so 'true' or 'false' and not a boolean; null when the
   * button does not carry it.
   */
  readonly boldPressed: string | null;
  readonly boldContrast: number | null;
  readonly number: string;
  readonly numbers: number;
  readonly menuShown: boolean;
  readonly swatches: number;
  /**
   * Null when the width box is not in the page at all, which differs from a box that is there and
   * empty.
   */
  readonly widthInput: string | null;
  /**
   * The drawn width of column B's heading, or null while no such heading is drawn.
   */
  readonly colB: number | null;
  readonly changes: readonly string[];
  readonly note: string;
  /**
   * Null means the page has no hook to ask, not that the workbook is unchanged.
   */
  readonly dirty: boolean | null;
};

/**
 * The script runs in one go in the page, so its values all belong to the same moment. stripAbove
 * is the gap between the format bar and the cell bar: a bar ending at 90 above a cell bar starting
 * at 98 gives 8, and an overlap gives a negative number. A bold button with a transparent
 * background is compared with the bar's colour instead, since that is what its letter stands on.
 * Of several headings reading B the last is measured.
 */
export const READ_FORMAT = probe(`
  const bar = $('format-bar');
  const [strip, cells] = [bar.getBoundingClientRect(), $('cellbar').getBoundingClientRect()];
  const bold = $('fmt-bold');
  const own = style(bold).backgroundColor;
  return {
    barShown: shown('format-bar'),
    heights: all(':scope > button, :scope > select', bar).map(control => tenth(control.getBoundingClientRect().height)),
    stripAbove: tenth(cells.top - strip.bottom),
    stripHeight: tenth(strip.height),
    cellbarHeight: tenth(cells.height),
    state: text('book-state'),
    saveOn: !$('save').disabled,
    ref: $('cellbar-ref').value,
    range: hook?.range?.ref ?? null,
    tints: all('.g-main .g-range-tint', grid).length,
    boldPressed: bold.getAttribute('aria-pressed'),
    boldContrast: contrast(style(bold).color, own === 'rgba(0, 0, 0, 0)' ? style(bar).backgroundColor : own),
    number: $('fmt-number').value,
    numbers: $('fmt-number').options.length,
    menuShown: shown('fmt-menu'),
    swatches: all('.cv-swatch', $('fmt-menu')).length,
    widthInput: $('fmt-width-input')?.value ?? null,
    colB: heads('col').filter(head => head.textContent === 'B').at(-1)?.getBoundingClientRect().width ?? null,
    changes: formatLines(),
    note: note(),
    dirty: hook?.dirty ?? null,
  };
`);

export type TabsReading = {
  readonly tabs: readonly string[];
  /**
   * The words of the chosen tab, or null when no tab carries the cv-tab-on class.
   */
  readonly on: string | null;
  readonly addShown: boolean;
  readonly renameShown: boolean;
  readonly renameFocused: boolean;
  /**
   * Null when the rename box is not in the page; an empty box gives an empty text.
   */
  readonly renameText: string | null;
  readonly menuShown: boolean;
  /**
   * A disabled item has a dash put before its words, so an item X that cannot be clicked reads
   * '-X'. A check on the words therefore also checks whether the item can be used.
   */
  readonly menuItems: readonly string[];
  /**
   * Measured from the top of the page's visible area, as menuRight is from its left. Both are 0
   * while the menu is not displayed, so they mean something only together with menuShown.
   */
  readonly menuBottom: number;
  readonly menuRight: number;
  readonly note: string;
  readonly changes: readonly string[];
  readonly dirty: boolean | null;
  readonly cellbar: string;
  readonly gridShown: boolean;
  /**
   * Cells and texts are counted apart and over the whole grid, so cells drawn without any text on
   * them can be told from a grid that drew nothing.
   */
  readonly cells: number;
  readonly texts: number;
  readonly panelItems: readonly string[];
  readonly state: string;
};

/**
 * The rename box may be missing, so it is compared with the focused element only after the null
 * check: two nulls would otherwise count as focused. The tab menu has no such guard and must be in
 * the page, open or not. Only tabs with a data-index are listed, which leaves out other buttons of
 * the strip.
 */
export const READ_TABS = probe(`
  const rename = $('tab-rename');
  const menu = $('tab-menu').getBoundingClientRect();
  return {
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
    note: note(),
    changes: placeLines(),
    dirty: hook?.dirty ?? null,
    cellbar: text('cellbar-text'),
    gridShown: shown('grid'),
    cells: all('.g-cell', grid).length,
    texts: all('.g-txt', grid).length,
    panelItems: all('.cv-change', $('changes-list')).map(item => item.textContent),
    state: text('book-state'),
  };
`);

/**
 * A point in the page's visible area, in whole pixels. tabAt and headAt aim at the middle of what
 * they find and answer null when nothing drawn has those exact words, so a caller has to check
 * before using the point.
 */
export type Spot = { readonly x: number; readonly y: number };

/** Where a sheet's tab is: its middle, and its top edge. */
export const tabAt = (name: string): string =>
  probe(`
  const tab = all('.cv-tab[data-index]', $('sheet-tabs')).filter(tab => tab.textContent === ${JSON.stringify(name)}).at(-1);
  const box = tab?.getBoundingClientRect();
  return box ? { x: Math.round(box.left + box.width / 2), y: Math.round(box.top + box.height / 2), top: box.top } : null;
`);

/**
 * What READ_LINES answers: the menu for rows and columns, and what the sheet, its headings and the
 * list of changes look like after an item was used.
 */
export type LinesReading = {
  readonly menuShown: boolean;
  readonly menuItems: readonly string[];
  readonly note: string;
  readonly changes: readonly string[];
  readonly dirty: boolean | null;
  readonly cellbar: string;
  readonly extra: string;
  readonly state: string;
  readonly drawn: DrawnTexts;
  /**
   * The words of the row headings that are drawn now, not of every row in the sheet.
   */
  readonly rowHeads: readonly string[];
  /**
   * The cells that carry a note mark, by reference. A mark with no reference on itself or around
   * it gives an empty text, so it still counts.
   */
  readonly notes: readonly string[];
};

/**
 * The menu counts as shown only if its hidden attribute is off and shown agrees. A note mark is
 * traced to its cell by climbing from the mark to the nearest element with a data-ref.
 */
export const READ_LINES = probe(`
  return {
    menuShown: !$('lines-menu').hidden && shown('lines-menu'),
    menuItems: all('.cv-tab-menu-item', $('lines-menu')).map(item => item.textContent),
    note: note(),
    changes: placeLines(),
    dirty: hook?.dirty ?? null,
    cellbar: text('cellbar-text'),
    extra: text('cellbar-extra'),
    state: text('book-state'),
    drawn: drawn(),
    rowHeads: heads('row').map(head => head.textContent),
    notes: all('.g-note', grid).map(mark => mark.closest('[data-ref]')?.dataset.ref ?? ''),
  };
`);

/** Where a row's or a column's heading is. */
export const headAt = (kind: 'row' | 'col', words: string): string =>
  probe(`
  const box = heads(${JSON.stringify(kind)}).filter(head => head.textContent === ${JSON.stringify(words)}).at(-1)?.getBoundingClientRect();
  return box ? { x: Math.round(box.left + box.width / 2), y: Math.round(box.top + box.height / 2) } : null;
`);

/**
 * What READ_CHOOSE answers. The selection is read twice, from the grid's own state in ref and name
 * and from the box above the sheet in bar, so a disagreement between the two can be seen.
 */
export type ChooseReading = {
  readonly ref: string;
  readonly name: string;
  /**
   * Passed on as the grid tells it; null when the range has no such value or there is no grid.
   */
  readonly whole: string | null;
  readonly bar: string;
  readonly totals: string;
  readonly wholeHeads: number;
  /**
   * Measured on the first highlighted heading only, and null when none is highlighted, since there
   * is then nothing to take colours from.
   */
  readonly wholeContrast: number | null;
  readonly changes: readonly string[];
  readonly note: string;
  /**
   * The index of the sheet, counted as the hook counts it. 0 is a valid answer and null means no
   * hook, so test against null and not for truth.
   */
  readonly sheet: number | null;
  readonly drawn: DrawnTexts;
};

/**
 * Without a hook or a grid the script does not throw: the texts come back empty and whole comes
 * back null. A check for an empty name alone thus cannot tell a missing grid from a missing range.
 */
export const READ_CHOOSE = probe(`
  const range = hook?.grid?.range();
  const whole = all('.g-head-whole', grid);
  return {
    ref: hook?.grid?.selected().ref ?? '',
    name: range?.name ?? '',
    whole: range?.whole ?? null,
    bar: $('cellbar-ref').value,
    totals: said('totals'),
    wholeHeads: whole.length,
    wholeContrast: whole.length > 0 ? contrast(style(whole[0]).color, style(whole[0]).backgroundColor) : null,
    changes: placeLines(),
    note: note(),
    sheet: hook?.sheet ?? null,
    drawn: drawn(),
  };
`);

export type FormulaReading = {
  /**
   * Handed over as the hook has it; null when the hook reports no typing.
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
   * The distinct border colours of the outlined references. Three outlines in two colours give two
   * entries, so the length counts colours and not outlines.
   */
  readonly colours: readonly string[];
  readonly painted: boolean;
  readonly paintText: string;
  readonly barShown: boolean;
  /**
   * The colour of the first span inside the cell bar's text, or null when the text holds no span.
   */
  readonly barMark: string | null;
  /**
   * Start and end of the selected characters. Two equal numbers are a bare caret: [3, 3] stands
   * after the third character.
   */
  readonly chosen: readonly [number, number];
  readonly sheet: number | null;
  readonly changes: readonly string[];
  readonly note: string;
  readonly drawn: DrawnTexts;
};

/**
 * The selection is read from the bar's input while editing goes on there, and from the cell's
 * editor in every other case, also when nothing is being edited. painted needs both the class on
 * the editor and the coloured layer being visible. Zero-width spaces are taken out of that layer's
 * text so it can be compared with what was typed; the backslash is doubled so that the escape, and
 * not an invisible character, reaches the page's script.
 */
export const READ_FORMULA = probe(`
  const box = hook?.editing?.inBar ? $('cellbar-input') : $('cell-editor');
  const mark = $('cellbar-text').querySelector('span');
  return {
    typing: hook?.typing ?? null,
    colours: [...new Set(all('.g-ref', grid).map(outline => style(outline).borderTopColor))],
    painted: $('cell-editor').classList.contains('cv-painted') && !$('cell-editor-paint').hidden,
    paintText: text('cell-editor-paint').replaceAll('\\u200b', ''),
    barShown: !$('cellbar-input').hidden,
    barMark: mark && style(mark).color,
    chosen: [box.selectionStart, box.selectionEnd],
    sheet: hook?.sheet ?? null,
    changes: typedLines(),
    note: note(),
    drawn: drawn(),
  };
`);

export type PasteReading = {
  /**
   * The number of marks around copied cells over the whole grid; 0 once they are gone.
   */
  readonly ants: number;
  /**
   * Also a number and not a yes or no, so a handle drawn twice shows up as 2.
   */
  readonly handle: number;
  readonly changes: readonly string[];
  readonly note: string;
  readonly drawn: DrawnTexts;
  readonly name: string;
};

/**
 * The marks, the changes and the drawn texts are taken together, so a paste that wrote its change
 * but left the marks standing is seen in a single reading.
 */
export const READ_PASTE = probe(`
  return {
    ants: all('.g-copied', grid).length,
    handle: all('.g-fill-handle', grid).length,
    changes: placeLines(),
    note: note(),
    drawn: drawn(),
    name: hook?.grid?.range().name ?? '',
  };
`);

/**
 * What READ_LOOKS answers. The layout comes from the hook's sheet view and not from measured
 * elements, so it tells what the grid was given to draw.
 */
export type LooksReading = {
  readonly sheet: string;
  readonly changes: readonly string[];
  readonly note: string;
  /** Each joined block, each row and each column apart, as its numbers with commas between them. */
  readonly merges: readonly string[];
  /**
   * The first three values of each row's entry, where cols takes four. An entry holding 5, 20 and
   * false reads '5,20,false'.
   */
  readonly rows: readonly string[];
  readonly cols: readonly string[];
  readonly tabs: readonly string[];
  readonly hiddenNote: string;
  readonly looksShown: boolean;
  readonly menu: string;
};

/**
 * Object.values follows the order in which an entry's properties were set, so putting a new
 * property before the ones compared shifts every text in rows and cols. A null or undefined value
 * leaves its place empty, as in '5,,1'. Without a layout the three lists are empty. The button
 * that adds a sheet is left out of tabs.
 */
export const READ_LOOKS = probe(`
  const layout = hook?.sheetView?.layout;
  return {
    sheet: hook?.book?.sheets[hook.sheet]?.name ?? '',
    changes: placeLines(),
    note: note(),
    merges: (layout?.merges ?? []).map(block => block.join(',')),
    rows: (layout?.rows ?? []).map(line => Object.values(line).slice(0, 3).join(',')),
    cols: (layout?.cols ?? []).map(line => Object.values(line).slice(0, 4).join(',')),
    tabs: all('.cv-tab:not(.cv-tab-add)', $('sheet-tabs')).map(tab => tab.textContent),
    hiddenNote: said('sheet-hidden'),
    looksShown: !$('looks').hidden,
    menu: said('fmt-menu'),
  };
`);

export type RoundReading = {
  /**
   * Empty when the box takes up no height, even if the element still holds words from an earlier
   * cell.
   */
  readonly words: string;
  readonly wordsHeight: number;
  readonly wordsColour: string;
  /**
   * The height of one line, to turn wordsHeight into a number of lines: 54 over 18 is 3.
   */
  readonly wordsLine: number;
  readonly wordsRefs: readonly { readonly text: string; readonly colour: string }[];
  readonly bar: string;
  /**
   * Null when the arrow has no height on the page. The element itself is expected to be there.
   */
  readonly arrow: { readonly left: number; readonly top: number; readonly bottom: number } | null;
  /**
   * Null is a closed menu and an empty list is an open menu without buttons.
   */
  readonly menu: readonly string[] | null;
  /**
   * One border colour for each outline in the main pane, repeats included, where FormulaReading
   * keeps only the distinct ones of the whole grid.
   */
  readonly refBoxes: readonly string[];
  readonly changes: readonly string[];
  readonly note: string;
};

/**
 * A computed line height can be the word normal, which parses to NaN. The script then falls back
 * to 1.4 times the font size, so 10 pixels give 14. Without this, dividing by wordsLine would give
 * NaN.
 */
export const READ_ROUND = probe(`
  const words = $('cellbar-words');
  const box = words.getBoundingClientRect();
  const set = style(words);
  const arrow = $('pick-arrow').getBoundingClientRect();
  return {
    words: box.height > 0 ? words.textContent : '',
    wordsHeight: box.height,
    wordsColour: set.color,
    wordsLine: Number.parseFloat(set.lineHeight) || 1.4 * Number.parseFloat(set.fontSize),
    wordsRefs: all('.cv-words-ref', words).map(ref => ({ text: ref.textContent, colour: style(ref).color })),
    bar: text('cellbar-text'),
    arrow: arrow.height > 0 ? { left: arrow.left, top: arrow.top, bottom: arrow.bottom } : null,
    menu: shown('pick-menu') ? all('button', $('pick-menu')).map(item => item.textContent) : null,
    refBoxes: all('.g-main .g-ref', grid).map(outline => style(outline).borderTopColor),
    changes: placeLines(),
    note: note(),
  };
`);

/** What a cell of the main pane draws besides its text. */
export const readCellChart = (ref: string): string =>
  probe(`
  const at = '[data-ref="' + CSS.escape(${JSON.stringify(ref)}) + '"]';
  const cell = grid.querySelector('.g-main .g-cell' + at);
  if (cell === null) return null;
  const box = cell.getBoundingClientRect();
  const part = name => cell.querySelector(name)?.getBoundingClientRect() ?? null;
  const [room, bar, axis, icon] = ['.g-bar-room', '.g-bar', '.g-bar-axis', '.g-icon'].map(part);
  const within = (inner, outer) => inner && { left: inner.left - outer.left, width: inner.width };
  const spark = cell.querySelector('.g-spark');
  const count = tag => all(tag, spark).length;
  const painted = element => (element.getAttribute('fill') ?? '') + (element.getAttribute('stroke') ?? '');
  return {
    cell: { w: box.width, h: box.height },
    room: within(room, box),
    bar: bar && { ...within(bar, room), image: style(cell.querySelector('.g-bar')).backgroundImage },
    axis: within(axis, room),
    icon: icon && { width: icon.width, colours: all('*', cell.querySelector('.g-icon')).map(painted).join(' ') },
    spark: spark && { lines: count('polyline'), columns: count('rect'), marks: count('circle'), axis: count('line') },
    text: grid.querySelector('.g-main .g-txt' + at)?.textContent ?? '',
  };
`);

/**
 * left, top, width and height are layout numbers that a transform does not change, while shownLeft
 * is measured on the screen from the left edge of cell A1. While A1 is not drawn the corner counts
 * as 0, and shownLeft is then a position in the page. An image also counts as complete after it
 * failed to load, so loaded asks for a natural width above 0 as well. A chart without an svg has 0
 * parts.
 */
export const READ_OBJECTS = probe(`
  const corner = grid.querySelector('.g-main .g-cell[data-ref="A1"]')?.getBoundingClientRect().left ?? 0;
  const placed = element => ({
    left: element.offsetLeft,
    top: element.offsetTop,
    width: element.offsetWidth,
    height: element.offsetHeight,
    shownLeft: element.getBoundingClientRect().left - corner,
  });
  return {
    pictures: all('.g-pic', grid).map(picture => {
      const image = picture.querySelector('img');
      const loaded = image !== null && image.complete && image.naturalWidth > 0;
      return { ...placed(picture), transform: picture.style.transform, alt: image?.alt ?? null, loaded };
    }),
    charts: all('.g-chart', grid).map(chart => {
      const drawing = chart.querySelector('svg');
      const texts = all('text', chart).map(words => words.textContent);
      return { ...placed(chart), label: chart.getAttribute('aria-label'), parts: drawing?.childNodes.length ?? 0, texts };
    }),
    outlines: all('.g-held', grid).map(held => held.textContent),
  };
`);

export type TidyReading = {
  /**
   * The filter arrows with their edges in the page's visible area, not measured from the grid.
   */
  readonly arrows: readonly {
    readonly ref: string;
    /**
     * True only when the arrow's data-sifted is exactly '1'; a missing attribute reads as false.
     */
    readonly sifted: boolean;
    readonly left: number;
    readonly top: number;
    readonly right: number;
    readonly bottom: number;
  }[];
  /**
   * Null while the menu is closed. An open menu with nothing to tick gives an empty list.
   */
  readonly menu: readonly string[] | null;
  readonly window: string | null;
  readonly prompt: string | null;
  readonly changes: readonly string[];
  readonly note: string;
};

/**
 * The four edges are copied one by one because a DOMRect keeps them as getters on its prototype:
 * spreading it would give an empty object. menu, window and prompt go by the hidden property
 * alone, so a closed one gives null instead of the words it last held.
 */
export const READ_TIDY = probe(`
  return {
    arrows: all('.cv-sift-arrow', $('sift-arrows')).map(arrow => {
      const { left, top, right, bottom } = arrow.getBoundingClientRect();
      return { ref: arrow.dataset.ref, sifted: arrow.dataset.sifted === '1', left, top, right, bottom };
    }),
    menu: $('sift-menu').hidden ? null : all('label', $('sift-values')).map(label => label.textContent),
    window: $('tidy').hidden ? null : text('tidy-title'),
    prompt: $('rule-prompt').hidden ? null : text('rule-prompt'),
    changes: placeLines(),
    note: note(),
  };
`);

/**
 * Puts the grid's own account of its margins beside positions measured on the page, so the two can
 * be held against each other.
 */
export type BundlesReading = OutlineDrawn & {
  /**
   * Distance from the grid's left edge to the row headings, null when that strip is not in the
   * grid. colHeadTop is the same from the top edge.
   */
  readonly rowHeadLeft: number | null;
  readonly colHeadTop: number | null;
  readonly window: string | null;
  readonly changes: readonly string[];
  readonly note: string;
};

/** What the margins beside the headings hold, as the grid tells it. */
type OutlineDrawn = {
  readonly buttons: readonly {
    readonly axis: string;
    readonly at: number;
    readonly how: string;
    readonly text: string;
  }[];
  readonly levels: readonly { readonly axis: string; readonly level: number }[];
  readonly outW: number;
  readonly outH: number;
};

/**
 * Needs an open grid: hook.grid is used without a guard, so the script throws where most others
 * here would answer null. The grid's own corner is taken off the measured positions, so headings
 * at 140 in a grid starting at 100 give 40 wherever the grid lies in the page.
 */
export const READ_BUNDLES = probe(`
  const { buttons, levels, outW, outH } = hook.grid.outlineDrawn();
  const from = grid.getBoundingClientRect();
  const [rows, cols] = ['.g-rowhead', '.g-colhead'].map(strip => grid.querySelector(strip)?.getBoundingClientRect());
  return {
    buttons,
    levels,
    outW,
    outH,
    rowHeadLeft: rows ? rows.left - from.left : null,
    colHeadTop: cols ? cols.top - from.top : null,
    window: $('tidy').hidden ? null : text('tidy-title'),
    changes: placeLines(),
    note: note(),
  };
`);

/**
 * Left and top with a size, where TabBox further down has four edges. mainPane counts from the
 * grid's corner; the bars keep the numbers the grid gives.
 */
type PlacedBox = { readonly left: number; readonly top: number; readonly width: number; readonly height: number };

export type ViewReading = {
  /**
   * What the grid says of itself, without measuring the page.
   */
  readonly parts: {
    readonly pinned: { readonly rows: number; readonly cols: number; readonly top: number; readonly left: number };
    readonly split: { readonly x: number; readonly y: number; readonly sx: number; readonly sy: number } | null;
    readonly bars: { readonly x: PlacedBox | null; readonly y: PlacedBox | null };
    /** In per cent. */
    readonly zoom: number;
    readonly gridlines: boolean;
    readonly headings: boolean;
  };
  /**
   * The words in the zoom box, null while that box is hidden. parts.zoom is the number behind it.
   */
  readonly zoomShown: string | null;
  readonly colHeads: readonly { readonly text: string; readonly left: number; readonly width: number }[];
  readonly rowHeads: readonly { readonly text: string; readonly top: number; readonly height: number }[];
  readonly rowHeadShown: boolean;
  readonly colHeadShown: boolean;
  /**
   * The border style on the right of the first cell in the main pane, taken as a sample for the
   * lines between cells; null when no cell is drawn.
   */
  readonly cellLine: string | null;
  readonly mainPane: PlacedBox | null;
  readonly sel: { readonly row: number; readonly col: number; readonly ref: string };
  readonly changes: readonly string[];
  readonly note: string;
  readonly tabs: readonly {
    readonly name: string;
    readonly painted: boolean;
    readonly bg: string;
    /**
     * The computed box-shadow of the tab, as the browser writes it out.
     */
    readonly band: string;
  }[];
  /**
   * Null while the tab menu is hidden. Otherwise the numbers of theme and standard swatches, and
   * whether there is an entry for no colour.
   */
  readonly palette: { readonly swatches: number; readonly standard: number; readonly none: boolean } | null;
  readonly sheet: number;
};

/**
 * Needs an open grid, like READ_BUNDLES. Positions have the grid's corner taken off: a heading at
 * 180 in a grid starting at 120 gives 60. The scroll bars are copied field by field, so only their
 * four numbers leave the page, and a bar that is not there stays null. The script also answers
 * cellBox, topPane and, for each tab, on and fg, which the type above does not name.
 */
export const READ_VIEW = probe(`
  const from = grid.getBoundingClientRect();
  const boxOf = element => {
    const box = element?.getBoundingClientRect();
    return box ? { left: box.left - from.left, top: box.top - from.top, width: box.width, height: box.height } : null;
  };
  const strip = name => style(grid.querySelector(name)).display !== 'none';
  const cell = grid.querySelector('.g-main .g-cell[data-ref]');
  const menu = $('tab-menu');
  const { bars, ...parts } = hook.grid.partsDrawn();
  const plain = bar => bar && { left: bar.left, top: bar.top, width: bar.width, height: bar.height };
  return {
    parts: { ...parts, bars: { x: plain(bars.x), y: plain(bars.y) } },
    zoomShown: $('zoom-box').hidden ? null : text('zoom-value'),
    colHeads: heads('col').map(head => ({ text: head.textContent, left: boxOf(head).left, width: boxOf(head).width })),
    rowHeads: heads('row').map(head => ({ text: head.textContent, top: boxOf(head).top, height: boxOf(head).height })),
    rowHeadShown: strip('.g-rowhead'),
    colHeadShown: strip('.g-colhead'),
    cellLine: cell && style(cell).borderRightStyle,
    cellBox: boxOf(cell),
    mainPane: boxOf(grid.querySelector('.g-main')),
    topPane: boxOf(grid.querySelector('.g-top')),
    sel: hook.grid.selected(),
    changes: placeLines(),
    note: note(),
    tabs: all('.cv-tab[data-index]', $('sheet-tabs')).map(tab => ({
      name: tab.textContent,
      painted: tab.classList.contains('cv-tab-painted'),
      on: tab.classList.contains('cv-tab-on'),
      bg: style(tab).backgroundColor,
      fg: style(tab).color,
      band: style(tab).boxShadow,
    })),
    palette: menu.hidden ? null : {
      swatches: all('.cv-palette-theme .cv-swatch', menu).length,
      standard: all('.cv-palette-standard .cv-swatch', menu).length,
      none: menu.querySelector('[data-none]') !== null,
    },
    sheet: hook.sheet,
  };
`);

/**
 * Four edges in the page's visible area, so that two boxes can be compared for overlap directly.
 */
export type TabBox = { readonly left: number; readonly right: number; readonly top: number; readonly bottom: number };

export type TabLineReading = {
  readonly count: number;
  /**
   * The distinct tops of the tabs, rounded to whole pixels. One entry means they all stand in one
   * row; [700, 726] means they wrapped onto a second.
   */
  readonly tops: readonly number[];
  /** Where the line stands with each tab first. */
  readonly starts: readonly number[];
  readonly tabHeight: number;
  readonly line: TabBox | null;
  readonly nav: TabBox | null;
  readonly foot: TabBox | null;
  readonly add: TabBox | null;
  /**
   * Goes with the two below: the farthest the line can scroll is scrollWidth less clientWidth, so
   * 900 and 600 leave 300.
   */
  readonly scrollLeft: number;
  readonly scrollWidth: number;
  readonly clientWidth: number;
  readonly steps: TabBox | null;
  /**
   * Whether the button that steps back is disabled, null when it is not in the page. onOff is the
   * same for the one that steps on.
   */
  readonly backOff: boolean | null;
  readonly onOff: boolean | null;
  /**
   * The tab of the sheet that is open, with its box to compare with the line's; null when no tab
   * is marked as chosen.
   */
  readonly shown: { readonly name: string; readonly box: TabBox | null } | null;
  readonly rename: TabBox | null;
  /**
   * The id of the focused element, or its class when it has no id. Null when the focus is on the
   * body, which is where it falls back to when nothing holds it.
   */
  readonly focus: string | null;
  readonly typing: { readonly text: string } | null;
  readonly sheet: number;
  readonly totalsShown: boolean;
};

/**
 * boxOf gives null only when both sides are 0, as they are for an element that is not displayed;
 * one with a height but no width still gets a box. starts takes 3 off each tab's offsetLeft, so a
 * tab at 123 gives 120, a number to hold against scrollLeft. hook is read without a guard, so the
 * page must have one.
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

export type RibbonReading = {
  readonly tabs: readonly {
    readonly key: string;
    readonly words: string;
    readonly on: boolean;
    /**
     * True for the hidden attribute and also for a tab without height, so one hidden by styles is
     * caught too.
     */
    readonly hidden: boolean;
    readonly height: number;
    readonly bottom: number;
    readonly focused: boolean;
  }[];
  /**
   * One row for each tab, in the order of the tabs and under the same key, so both lists can be
   * walked side by side.
   */
  readonly rows: readonly {
    readonly key: string;
    readonly shown: boolean;
    readonly top: number;
    readonly bottom: number;
    readonly height: number;
    /**
     * wraps looks at the height and scrolls at the width. Each allows one pixel, since the browser
     * rounds these sizes and a row that fits could otherwise count as too big.
     */
    readonly wraps: boolean;
    readonly scrolls: boolean;
    /** What is left of its width. */
    readonly spare: number;
    /** The heights of its own buttons and lists. */
    readonly controls: readonly number[];
  }[];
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
     * The width of the page's visible area, to compare with right: a list ending at 1210 on a page
     * of 1200 runs out of the window.
     */
    readonly page: number;
    readonly items: readonly string[];
    readonly title: string;
  } | null;
  /** The choice to tuck the rows away, as the page keeps it. */
  readonly kept: string | null;
  readonly sheets: number;
  readonly zoom: string;
  readonly preview: boolean;
  readonly saveOff: boolean;
};

/**
 * The row of a tab is found by its key: 'cells' has the format bar, any other key the element
 * named 'ribbon-' and the key. A new tab needs such an element, or the whole reading throws. A
 * browser does not report a scrollWidth below the clientWidth, so spare is 0 for a row that fits
 * and negative for one that does not: 800 less 860 is -60. Buttons without height are left out of
 * controls, so those not displayed do not count as uneven.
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

export type ChecksReading = {
  /** The Checks row; its buttons in their words. */
  readonly row: {
    readonly shown: boolean;
    readonly buttons: readonly string[];
    /**
     * Judged by a single button, rb-work-out: its right edge may pass the row's by no more than
     * one pixel.
     */
    readonly fits: boolean;
    readonly bottom: number;
    readonly left: number;
  };
  readonly names: {
    readonly shown: boolean;
    readonly text: string;
    readonly focused: boolean;
    readonly said: string;
    /**
     * One text for each name in the list, the pieces of its button joined with an upright stroke.
     */
    readonly rows: readonly string[];
  };
  readonly changes: readonly string[];
  readonly note: string;
  readonly drawn: DrawnTexts;
  /** Each text with its placing. */
  readonly placed: DrawnTexts;
  /** The arrows, each as where from and where to. */
  readonly lines: readonly string[];
  /**
   * The marked cells by reference, each named once even if more than one mark carries it.
   */
  readonly marks: readonly string[];
  /** The first mark, and how far it lies from its cell's corner. */
  readonly mark: {
    readonly colour: string;
    readonly width: number;
    readonly left: number;
    readonly top: number;
  } | null;
  /**
   * Empty both when the panel is closed and when it is open without a warning.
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
     * The page's own warning colour, read anew each time, to compare with colour above it. This
     * keeps the check right when the theme changes.
     */
    readonly warning: string;
    readonly pressed: string | null;
  };
  readonly box: { readonly title: string; readonly top: number; readonly left: number } | null;
};

/**
 * The warning colour is a CSS variable, so a span is put into the page for a moment and its
 * computed colour read: both colours then have the same notation and can be compared as text. It
 * is removed at once and leaves no trace for later readings. A mark is placed by the first text
 * with the same reference, and by the page's corner if there is none. Arrows drawn more than once
 * count once, and are sorted as text, so 'A10>B1' comes before 'A2>B1'.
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
    changes: placeLines(),
    note: note(),
    drawn: drawn(),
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
   * The words of those menu entries whose action begins with 'cells-', read whether or not the
   * menu is open.
   */
  readonly marks: readonly string[];
  readonly sheetButton: string;
  readonly tabsButton: string;
  readonly lockSaid: string;
  readonly editor: boolean;
  /**
   * The aria-pressed text of the bold button, null when the attribute is missing.
   */
  readonly bold: string | null;
  readonly tabs: number;
  /** The window. */
  readonly shown: boolean;
  readonly head: string;
  readonly what: string;
  /**
   * Whether the password box and the box for repeating it are shown, in that order: [true, false]
   * asks for the password once.
   */
  readonly boxes: readonly boolean[];
  /**
   * True only when the choice of what to lock and the list of allowances are both shown.
   */
  readonly ofSheet: boolean;
  readonly allowances: readonly string[];
  /**
   * The values of the ticked boxes, whereas allowances holds the labels of all of them, so the two
   * lists cannot be compared text by text.
   */
  readonly ticked: readonly string[];
  readonly wide: boolean;
  readonly beside: boolean;
  readonly keep: string;
  readonly said: string;
  /** What the two password boxes hold. */
  readonly left: string;
};

/**
 * wide asks the allowances to take at least nine tenths of the window's body: 450 of 500 is
 * enough, 440 is not. beside asks the select to start right of its label with their tops less than
 * 24 pixels apart. While the window is not displayed every one of these sizes is 0 and both come
 * out true, so read them only together with shown. The two password values are joined, so one
 * comparison tells whether either box still holds something.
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
