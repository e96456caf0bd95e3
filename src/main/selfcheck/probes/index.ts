/**
 * Scripts that read what the window shows. Each ends with one plain value and changes nothing.
 *
 * Everything is measured: an element counts as shown when it has a height, and a colour is the one the page computes. Where
 * a reading goes by the hidden property instead, it is because the element may be shown with nothing in it.
 */

const HELPERS = `
  const $ = id => document.getElementById(id);
  const all = (selector, from = document) => [...from.querySelectorAll(selector)];
  const hook = globalThis.__calvora ?? null;
  const text = id => $(id).textContent;
  const shown = id => ($(id)?.getBoundingClientRect().height ?? 0) > 0;
  const said = (id, words = id) => $(id).hidden ? '' : $(words).textContent;
  const tenth = value => Math.round(value * 10) / 10;
  const style = element => getComputedStyle(element);
  const note = () => said('edit-note', 'edit-note-text');
  const drawn = () => hook?.grid?.drawnText() ?? {};
  const grid = $('grid');
  const heads = kind => all('.g-' + kind + 'head .g-head', grid);
  const wordsOf = c => c.kind === 'value' ? c.was + ' > ' + c.now : c.what;
  const common = () => ({
    changes: (hook?.changes ?? []).map(c => c.sheetName + (c.ref ? '!' + c.ref : '') + ': ' + wordsOf(c)),
    note: note(),
    drawn: drawn(),
    dirty: hook?.dirty === true,
    state: text('book-state'),
    editing: Boolean(hook?.editing),
  });
`;

/** Luminance and contrast as WCAG 2 has them. A colour in another form gives null, and so does its contrast. */
export const CONTRAST_HELPERS = `
  const channels = colour => {
    const rgb = /^rgba?\\(([^()]*)\\)$/.exec(colour.trim());
    if (rgb) return rgb[1].split(',').slice(0, 3).map(piece => Number.parseFloat(piece) / 255);
    const srgb = /^color\\(srgb ([^()]*)\\)$/.exec(colour.trim());
    return srgb ? srgb[1].split(' ').filter(piece => piece && piece !== '/').slice(0, 3).map(Number) : null;
  };
  const lum = colour => {
    const light = channels(colour)?.map(v => v <= 0.03928 ? v / 12.92 : ((v + 0.055) / 1.055) ** 2.4);
    return light ? 0.2126 * light[0] + 0.7152 * light[1] + 0.0722 * light[2] : null;
  };
  const contrast = (a, b) => {
    const [one, other] = [lum(a), lum(b)];
    if (one === null || other === null) return null;
    return Math.round((Math.max(one, other) + 0.05) / (Math.min(one, other) + 0.05) * 100) / 100;
  };
`;

/** A reading whose body ends with the value. */
export const probe = (body: string): string => `(() => {${HELPERS}${CONTRAST_HELPERS}${body}})()`;

// ---- Shared by the run and several walks -----------------------------------------------------------------------------------

export type StartReading = {
  readonly appName: string;
  /**
   * True when the mark has any background image set; it does not tell whether the image could be
   * loaded.
   */
  readonly markPainted: boolean;
  readonly markSized: boolean;
  readonly startShown: boolean;
  readonly bookShown: boolean;
  readonly homeShown: boolean;
  readonly openText: string;
  readonly openBg: string;
  /**
   * Rounded to two decimals. Black on white gives (1 + 0.05) / (0 + 0.05) = 21, the highest there
   * is; equal colours give 1. Null when either colour is in a form the helpers do not read.
   */
  readonly openContrast: number | null;
  readonly emptyShown: boolean;
  /**
   * Read whether or not it is shown, so emptyShown has to be asked as well.
   */
  readonly emptyText: string;
};

/**
 * Most elements are used without a guard: if one is missing from the page, the script throws
 * instead of answering.
 */
export const READ_START = probe(`
  const mark = document.querySelector('.mark');
  const open = $('open-workbook');
  return {
    appName: document.querySelector('.bar h1').textContent,
    markPainted: style(mark).backgroundImage !== 'none',
    markSized: mark.getBoundingClientRect().width > 0,
    startShown: shown('start'),
    bookShown: shown('book'),
    homeShown: shown('go-home'),
    openText: open.textContent.trim(),
    openBg: style(open).backgroundColor,
    openContrast: contrast(style(open).color, style(open).backgroundColor),
    emptyShown: shown('recent-empty'),
    emptyText: text('recent-empty').trim(),
  };
`);

export type BookReading = {
  readonly startShown: boolean;
  readonly bookShown: boolean;
  readonly homeShown: boolean;
  readonly title: string;
  readonly context: string;
  readonly tabs: readonly string[];
  /**
   * A count, not a yes or no. Held against the length of tabs, it shows whether each tab is a real
   * button.
   */
  readonly tabsAreButtons: number;
  /**
   * Goes by height, where LooksReading goes by the hidden property for the same note.
   */
  readonly hiddenNote: string;
  readonly whyShown: boolean;
  readonly whyText: string;
  /**
   * Null when no tab is marked as the current one, or when a colour can't be read.
   */
  readonly onContrast: number | null;
  readonly onColour: string | null;
  /**
   * The open workbook's label as the page's hook has it, null without a workbook. It comes from
   * the program's state and title from the page.
   */
  readonly hook: string | null;
};

export const READ_BOOK = probe(`
  const on = document.querySelector('.cv-tab-on');
  return {
    startShown: shown('start'),
    bookShown: shown('book'),
    homeShown: shown('go-home'),
    title: text('book-title'),
    context: text('bar-context'),
    tabs: all('.cv-tab[data-index]', $('sheet-tabs')).map(tab => tab.textContent),
    tabsAreButtons: all('button[data-index]', $('sheet-tabs')).length,
    hiddenNote: shown('sheet-hidden') ? text('sheet-hidden') : '',
    whyShown: shown('book-why'),
    whyText: text('book-why'),
    onContrast: on && contrast(style(on).color, style(on).backgroundColor),
    onColour: on && style(on).color,
    hook: hook?.book?.label ?? null,
  };
`);

/**
 * Needs both a sheet view in the hook and at least one cell drawn. Before the hook exists it
 * answers false rather than throwing, so it can be asked again until it turns true.
 */
export const READ_GRID_READY = probe(`
  return Boolean(hook?.sheetView) && grid.querySelector('.g-cell') !== null;
`);

/** The text drawn in each cell, over every pane. */
export type DrawnTexts = { readonly [ref: string]: string };

/**
 * Comes from the grid's own account of what it has drawn, not from the elements. It is an empty
 * object as long as there is no grid.
 */
export const READ_DRAWN = probe('return drawn();');

export type GridReading = {
  readonly shown: boolean;
  readonly message: string;
  /**
   * Counted over all panes, so the cells of the top and left panes are included here too.
   */
  readonly cells: number;
  readonly texts: number;
  readonly frozen: boolean;
  readonly topPaneCells: number;
  readonly leftPaneCells: number;
  /**
   * In the order of the elements in the page, which is not sorted here.
   */
  readonly rowHeads: readonly string[];
  readonly colHeads: readonly string[];
  /**
   * The last text element for A1, since several panes may each hold one; null when none is drawn.
   */
  readonly a1: { readonly width: number; readonly justify: string } | null;
  /**
   * The first fill in the main and top panes that is neither transparent nor white, in page order:
   * transparent, white, rgb(31, 78, 121) gives the third. Null when no cell has such a fill.
   */
  readonly headerFill: string | null;
  readonly held: readonly string[];
  readonly notes: number;
  readonly fontNotice: string;
};

export const READ_GRID = probe(`
  const a1 = all('.g-txt[data-ref="A1"]', grid).at(-1);
  const fills = all('.g-main .g-cell, .g-top .g-cell', grid).map(cell => style(cell).backgroundColor);
  return {
    shown: !grid.hidden && shown('grid'),
    message: said('sheet-message'),
    cells: all('.g-cell', grid).length,
    texts: all('.g-txt', grid).length,
    frozen: grid.classList.contains('g-frozen'),
    topPaneCells: all('.g-top .g-cell', grid).length,
    leftPaneCells: all('.g-left .g-cell', grid).length,
    rowHeads: heads('row').map(head => head.textContent),
    colHeads: heads('col').map(head => head.textContent),
    a1: a1 ? { width: a1.getBoundingClientRect().width, justify: style(a1).justifyContent } : null,
    headerFill: fills.find(fill => !['', 'rgba(0, 0, 0, 0)', 'rgb(255, 255, 255)'].includes(fill)) ?? null,
    held: all('.g-held-label', grid).map(label => label.textContent),
    notes: all('.g-note', grid).length,
    fontNotice: text('book-fonts'),
  };
`);

export type CellBarReading = {
  /**
   * The value of an input box, which textContent would not give.
   */
  readonly ref: string;
  readonly text: string;
  readonly extra: string;
  readonly linkButton: boolean;
};

export const READ_CELLBAR = probe(`
  return {
    ref: $('cellbar-ref').value,
    text: text('cellbar-text'),
    extra: text('cellbar-extra'),
    linkButton: !$('open-link').hidden,
  };
`);

/**
 * The text is read even when the refusal is not shown, so an old one may still be there.
 */
export const READ_REFUSAL = probe(`return { shown: shown('refusal'), text: text('refusal-text') };`);

/**
 * One entry for each row, in page order. hasPath is true when the handle holds a colon or a slash:
 * "/tmp/a" does, "a1b2" does not. Every row must have its four parts, or the reading throws.
 */
export const READ_RECENT = probe(`
  return all('.cv-row', $('recent')).map(row => {
    const handle = row.querySelector('.cv-row-open').dataset.handle;
    return {
      label: row.querySelector('.cv-row-label').textContent,
      where: row.querySelector('.cv-row-where').textContent,
      pin: row.querySelector('[data-action="pin"]').textContent,
      handle,
      hasPath: /[:/]/.test(handle),
    };
  });
`);

export const READ_ABOUT = probe(`return { shown: shown('about'), text: text('about-rows') };`);

/** What most readings begin with. */
export type PageReading = {
  /** Newest first, each with its place. */
  readonly changes: readonly string[];
  /**
   * Empty when the note is hidden, though its element may still hold words.
   */
  readonly note: string;
  readonly drawn: DrawnTexts;
  /**
   * True only for a real true in the hook; anything else, a missing hook included, counts as not
   * dirty.
   */
  readonly dirty: boolean;
  readonly state: string;
  /**
   * The hook's value made into a boolean, which keeps the reading plain whatever the page holds
   * there.
   */
  readonly editing: boolean;
};

export type TypingReading = PageReading & {
  readonly editorShown: boolean;
  /**
   * The editor's value even when it is closed, so check editorShown first.
   */
  readonly editorText: string;
  readonly saveEnabled: boolean;
  readonly changesButton: string;
  readonly panelShown: boolean;
  /**
   * Taken from the list whether or not the panel is open.
   */
  readonly panelItems: readonly string[];
  readonly recalcNote: string;
  readonly findShown: boolean;
  readonly findCount: string;
  readonly selected: string | null;
  readonly cellbarText: string;
  /**
   * Unrounded pixels from the window's top; it grows when something above the grid takes more
   * room.
   */
  readonly gridTop: number;
};

/**
 * In the changes from common(), a changed value reads "Sheet1!B2: 5 > 7". A change without a
 * reference has only the sheet's name before the colon, and one of another kind gives its
 * description after it.
 */
export const READ_TYPING = probe(`
  return {
    ...common(),
    editorShown: shown('cell-editor'),
    editorText: $('cell-editor').value,
    saveEnabled: !$('save').disabled,
    changesButton: text('show-changes'),
    panelShown: shown('changes'),
    panelItems: all('.cv-change', $('changes-list')).map(item => item.textContent),
    recalcNote: said('changes-recalc'),
    findShown: shown('find-bar'),
    findCount: text('find-count'),
    selected: hook?.grid?.selected().ref ?? null,
    cellbarText: text('cellbar-text'),
    gridTop: grid.getBoundingClientRect().top,
  };
`);

export type LookReading = {
  /**
   * Null when the main pane has no text element for the cell, which is not the same as an empty
   * text.
   */
  readonly text: string | null;
  /**
   * The computed weight as a string, so bold is "700" and not "bold".
   */
  readonly weight: string | null;
  readonly colour: string | null;
  /**
   * Comes from the cell's own element, not from the one that holds its text, so it can be null
   * while text is not, and the other way round.
   */
  readonly fill: string | null;
};

/** How one cell of the main pane is drawn. */
export const readLook = (ref: string): string =>
  probe(`
  const find = kind => grid.querySelector('.g-main .' + kind + '[data-ref="' + CSS.escape(${JSON.stringify(ref)}) + '"]');
  const [words, cell] = [find('g-txt'), find('g-cell')];
  const drawnAs = words && style(words);
  return {
    text: words?.textContent ?? null,
    weight: drawnAs?.fontWeight ?? null,
    colour: drawnAs?.color ?? null,
    fill: cell && style(cell).backgroundColor,
  };
`);

/**
 * The shape that headAt's script answers with: the middle of a heading in whole pixels from the
 * window's corner. Left 40 and width 65 give 72.5, rounded to x 73.
 */
export type Spot = { readonly x: number; readonly y: number };
