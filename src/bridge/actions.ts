/**
 * Everything a person can ask for: buttons, keys and the application menu all carry these names, and the page carries each out
 * in one place. A row also says what a menu calls the command, its key there, and what Excel calls it where that is otherwise:
 * the second line of a button's tip, and a menu item's tip.
 */

type Facts = {
  readonly words?: string;
  /** As `MenuEntry` has it. */
  readonly key?: string;
  readonly excel?: string;
};

type Item<Name extends string = string> = Facts & {
  readonly kind: 'item';
  readonly action: Name;
  readonly words: string;
  /** Also without a workbook. */
  readonly always?: true;
  /** Only in a copy that Windows lists among its default apps, under a line of its own. */
  readonly listed?: true;
};

export type MenuRow =
  | Item
  | {
      readonly kind: 'submenu';
      readonly label: string;
      readonly entries: readonly MenuRow[];
      /** Also without a workbook. */
      readonly always: boolean;
      /** The list of the tab rows that is the same. */
      readonly list?: string | undefined;
    }
  | { readonly kind: 'role'; readonly label: string; readonly role: 'cut' | 'copy' | 'paste' | 'quit' }
  | { readonly kind: 'separator' };

const item = <const Name extends string>(
  action: Name,
  words: string,
  more: Omit<Item, 'kind' | 'action' | 'words'> = {},
): Item<Name> => ({ kind: 'item', action, words, ...more });

const menu = <const Entry extends MenuRow>(label: string, entries: readonly Entry[]) =>
  ({ kind: 'submenu', label, entries, always: true }) as const;

/** For which a workbook has to be open. */
const group = <const Entry extends MenuRow>(label: string, entries: readonly Entry[], list?: string) =>
  ({ kind: 'submenu', label, entries, always: false, list }) as const;

const LINE = { kind: 'separator' } as const;

/** The application menu, in its order. */
export const MENU = [
  menu('File', [
    item('new-workbook', 'New workbook…', { key: 'Ctrl+N', always: true }),
    item('open-workbook', 'Open…', { key: 'Ctrl+O', always: true }),
    item('save', 'Save', { key: 'Ctrl+S' }),
    item('save-as', 'Save as…', { key: 'F12' }),
    group('Save a copy as', [
      item('save-copy', 'A workbook…', { key: 'Ctrl+Shift+S' }),
      LINE,
      item('save-copy-csv8', 'This sheet as CSV (UTF-8)…'),
      item('save-copy-csv', 'This sheet as CSV (Windows letters)…'),
      item('save-copy-tab', 'This sheet as text, tabs between…'),
      item('save-copy-utf16', 'This sheet as Unicode text…'),
    ]),
    item('details-open', 'Details…', { excel: 'Properties' }),
    item('lock-open', 'Lock with a password…', { excel: 'Encrypt with password' }),
    LINE,
    item('preview-open', 'See the pages…', { key: 'Ctrl+F2', excel: 'Print preview' }),
    item('save-pdf', 'Save a PDF copy…', { excel: 'Create PDF' }),
    item('print', 'Print…', { key: 'Ctrl+P' }),
    LINE,
    item('close-workbook', 'Close workbook', { key: 'Ctrl+W' }),
    item('default-choose', 'Open spreadsheets with Calvora…', { always: true, listed: true }),
    { kind: 'role', label: 'Quit', role: 'quit' },
  ]),
  menu('Edit', [
    item('undo', 'Undo', { key: 'Ctrl+Z' }),
    item('redo', 'Redo', { key: 'Ctrl+Y' }),
    LINE,
    { kind: 'role', label: 'Cut', role: 'cut' },
    { kind: 'role', label: 'Copy', role: 'copy' },
    { kind: 'role', label: 'Paste', role: 'paste' },
    group(
      'Paste as',
      [
        item('paste-values', 'Values only', { key: 'Ctrl+Shift+V', excel: 'Paste special, Values' }),
        item('paste-formats', 'Formats only', { excel: 'Paste special, Formats' }),
        item('paste-formulas', 'Formulas only', { excel: 'Paste special, Formulas' }),
        item('paste-transposed', 'Rows and columns swapped', { excel: 'Paste special, Transpose' }),
      ],
      'paste-as',
    ),
    item('select-all', 'Select all', { key: 'Ctrl+A', always: true }),
    item('empty', 'Empty the chosen cells', { excel: 'Clear contents' }),
    item('fill-down', 'Fill down', { key: 'Ctrl+D' }),
    item('fill-right', 'Fill right', { key: 'Ctrl+R' }),
    item('quick-total', 'Quick total', { key: 'Alt+=', excel: 'AutoSum' }),
    item('link-open', 'Link…', { key: 'Ctrl+K', excel: 'Hyperlink' }),
    item('note-open', 'Note…', { key: 'Shift+F2', excel: 'New note' }),
    item('comment-open', 'Comment…', { key: 'Ctrl+Shift+F2', excel: 'New comment' }),
    LINE,
    item('find', 'Find…', { key: 'Ctrl+F' }),
  ]),
  menu('Add', [
    item('picture-in', 'Picture…'),
    menu('Shape', [
      item('shape-box', 'Box'),
      item('shape-rounded', 'Rounded box'),
      item('shape-oval', 'Oval'),
      item('shape-triangle', 'Triangle'),
      item('shape-arrow', 'Arrow'),
    ]),
    item('wordbox-open', 'Word box…', { excel: 'Text box' }),
    menu('Chart', [
      item('chart-column', 'Columns'),
      item('chart-column-stacked', 'Stacked columns'),
      item('chart-bar', 'Bars'),
      item('chart-line', 'Line'),
      item('chart-line-markers', 'Line with dots'),
      item('chart-area', 'Area'),
      item('chart-pie', 'Pie'),
      item('chart-doughnut', 'Ring'),
    ]),
    item('summary-open', 'Summary table…', { excel: 'PivotTable' }),
    item('chars-open', 'Character…', { excel: 'Symbol' }),
    item('ticks-on', 'Tick box', { excel: 'Checkbox' }),
  ]),
  menu('Format', [
    item('fmt-bold', 'Bold', { key: 'Ctrl+B' }),
    item('fmt-italic', 'Italic', { key: 'Ctrl+I' }),
    item('fmt-underline', 'Underline', { key: 'Ctrl+U' }),
    item('fmt-strike', 'Strikethrough', { key: 'Ctrl+5' }),
    item('fmt-raise', 'Raised text', { excel: 'Superscript' }),
    item('fmt-lower', 'Lowered text', { excel: 'Subscript' }),
    LINE,
    group('Place in cell', [
      item('fmt-left', 'Along the left', { excel: 'Align left' }),
      item('fmt-centre', 'In the middle', { excel: 'Centre' }),
      item('fmt-right', 'Along the right', { excel: 'Align right' }),
      LINE,
      item('fmt-top', 'At the top', { excel: 'Top align' }),
      item('fmt-middle', 'Halfway up', { excel: 'Middle align' }),
      item('fmt-bottom', 'At the bottom', { excel: 'Bottom align' }),
      LINE,
      item('fmt-indent-more', 'Indent further', { excel: 'Increase indent' }),
      item('fmt-indent-less', 'Indent less', { excel: 'Decrease indent' }),
      item('fmt-shrink', 'Shrink to fit'),
      item('fmt-wrap', 'Wrap onto lines', { excel: 'Wrap text' }),
      LINE,
      item('fmt-turn-up', 'Turn up', { excel: 'Rotate text up' }),
      item('fmt-turn-down', 'Turn down', { excel: 'Rotate text down' }),
      item('fmt-turn-slant', 'Slant up', { excel: 'Angle counterclockwise' }),
      item('fmt-turn-none', 'Not turned'),
    ]),
    item('looks-open', 'Cell look…', { key: 'Ctrl+1', excel: 'Format cells' }),
    item('fmt-places-more', 'One more decimal place', { excel: 'Increase decimal' }),
    item('fmt-places-fewer', 'One fewer decimal place', { excel: 'Decrease decimal' }),
    item('fmt-lines', 'Lines…', { excel: 'Borders' }),
    item('fmt-clear', 'Clear the looks', { excel: 'Clear formats' }),
    LINE,
    group(
      'Join cells',
      [
        item('fmt-join-centre', 'Join and centre', { excel: 'Merge & centre' }),
        item('fmt-join', 'Join into one cell', { excel: 'Merge cells' }),
        item('fmt-join-across', 'Join each row', { excel: 'Merge across' }),
        item('fmt-separate', 'Separate joined cells', { excel: 'Unmerge cells' }),
      ],
      'join',
    ),
    group('Rows', [
      item('rows-height', 'Row height…'),
      item('rows-fit', 'Fit rows to their text', { excel: 'AutoFit row height' }),
      item('rows-hide', 'Hide rows'),
      item('rows-show', 'Bring back rows', { excel: 'Unhide rows' }),
    ]),
    group('Columns', [
      item('cols-fit', 'Fit columns to their text', { excel: 'AutoFit column width' }),
      item('cols-hide', 'Hide columns'),
      item('cols-show', 'Bring back columns', { excel: 'Unhide columns' }),
    ]),
    group('Sheet', [
      item('sheet-hide', 'Hide this sheet'),
      item('sheet-unhide', 'Bring back a sheet…', { excel: 'Unhide sheet' }),
    ]),
    LINE,
    item('fmt-width', 'Column width…'),
  ]),
  menu('Sheet', [
    item('sheet-add', 'Insert a sheet', { key: 'Shift+F11' }),
    item('sheet-rename', 'Rename this sheet'),
    item('sheet-left', 'Move this sheet left', { excel: 'Move or copy' }),
    item('sheet-right', 'Move this sheet right', { excel: 'Move or copy' }),
    item('tab-paint', 'Paint this tab…', { excel: 'Tab colour' }),
    LINE,
    item('sheet-delete', 'Delete this sheet'),
    LINE,
    item('lock-sheet-open', 'Lock or unlock this sheet…', { excel: 'Protect sheet' }),
    item('lock-book-open', 'Lock or unlock the tabs…', { excel: 'Protect workbook' }),
    LINE,
    item('lines-rows-insert', 'Insert rows above', { excel: 'Insert sheet rows' }),
    item('lines-cols-insert', 'Insert columns to the left', { excel: 'Insert sheet columns' }),
    item('lines-rows-delete', 'Delete rows', { excel: 'Delete sheet rows' }),
    item('lines-cols-delete', 'Delete columns', { excel: 'Delete sheet columns' }),
  ]),
  menu('Tidy', [
    item('sort-az', 'Sort A to Z'),
    item('sort-za', 'Sort Z to A'),
    item('sort-open', 'Sort…', { excel: 'Custom sort' }),
    LINE,
    item('sift-buttons', 'Sift buttons on or off', { key: 'Ctrl+Shift+L', excel: 'Filter' }),
    item('sift-clear', 'Clear what is sifted', { excel: 'Clear filter' }),
    LINE,
    item('rules-open', 'Entry rules…', { excel: 'Data validation' }),
    item('repeats-open', 'Remove repeats…', { excel: 'Remove duplicates' }),
    item('split-open', 'Split text…', { excel: 'Text to columns' }),
    LINE,
    item('bundle-rows', 'Bundle rows', { key: 'Alt+Shift+Right', excel: 'Group' }),
    item('unbundle-rows', 'Unbundle rows', { key: 'Alt+Shift+Left', excel: 'Ungroup' }),
    item('bundle-cols', 'Bundle columns', { excel: 'Group' }),
    item('unbundle-cols', 'Unbundle columns', { excel: 'Ungroup' }),
    item('unbundle-all', 'Unbundle everything', { excel: 'Clear outline' }),
    item('bundle-fold', 'Fold or open the bundle', { excel: 'Show or hide detail' }),
    LINE,
    item('totals-open', 'Totals for each group…', { excel: 'Subtotal' }),
    item('totals-remove', 'Take the totals away', { excel: 'Subtotal, Remove all' }),
  ]),
  menu('Checks', [
    item('names-open', 'Names…', { key: 'Ctrl+F3', excel: 'Name manager' }),
    LINE,
    item('show-formulas', 'Show formulas on or off', { key: 'Ctrl+`' }),
    LINE,
    item('trace-reads', 'Show what it reads', { excel: 'Trace precedents' }),
    item('trace-readby', 'Show what reads it', { excel: 'Trace dependents' }),
    item('trace-clear', 'Take the arrows away', { excel: 'Remove arrows' }),
    LINE,
    item('checks-open', 'Error checks…', { excel: 'Error checking' }),
    item('stepper-open', 'Step through…', { excel: 'Evaluate formula' }),
    LINE,
    item('watch-toggle', 'Watch list on or off', { excel: 'Watch window' }),
    item('money-seek', 'Work backwards…', { excel: 'Goal seek' }),
    item('money-whatif', 'What-if table…', { excel: 'Data table' }),
    item('cases-open', 'Saved cases…', { excel: 'Scenario manager' }),
    LINE,
    item('calc-by-hand', 'Work out by hand, or as you go', { excel: 'Manual calculation' }),
    item('work-out-now', 'Work out now', { key: 'F9', excel: 'Calculate now' }),
  ]),
  menu('Paper', [
    item('paper-open', 'Paper…', { excel: 'Page setup' }),
    LINE,
    item('print-area-set', 'Print only the chosen cells', { excel: 'Set print area' }),
    item('print-area-clear', 'Print the whole sheet again', { excel: 'Clear print area' }),
    item('paper-repeat', 'Repeat on every page…', { excel: 'Print titles' }),
    LINE,
    item('break-put', 'Put a page break here', { excel: 'Insert page break' }),
    item('break-take', 'Take this page break away', { excel: 'Remove page break' }),
    item('break-clear', 'Take every page break away', { excel: 'Reset all page breaks' }),
  ]),
  menu('View', [
    item('zoom-in', 'Zoom in', { key: 'Ctrl+Alt+=' }),
    item('zoom-out', 'Zoom out', { key: 'Ctrl+Alt+-' }),
    item('zoom-100', 'Back to 100%'),
    item('zoom-fit', 'Zoom to the chosen cells', { excel: 'Zoom to selection' }),
    LINE,
    item('pin-row', 'Pin the top row', { excel: 'Freeze top row' }),
    item('pin-col', 'Pin the first column', { excel: 'Freeze first column' }),
    item('pin-here', 'Pin above and left of this cell', { excel: 'Freeze panes' }),
    item('unpin', 'Unpin rows and columns', { excel: 'Unfreeze panes' }),
    LINE,
    item('split-here', 'Split the view here', { excel: 'Split' }),
    item('unsplit', 'One view again', { excel: 'Remove split' }),
    LINE,
    item('gridlines', 'Cell lines on or off', { excel: 'Gridlines' }),
    item('headings', 'Row numbers and column letters on or off', { excel: 'Headings' }),
    LINE,
    item('page-map', 'Page map on or off', { excel: 'Page break preview' }),
    LINE,
    item('full-screen', 'Full screen', { key: 'F11', always: true }),
  ]),
  menu('Help', [item('about', 'About this build', { always: true })]),
];

/** What has no item there. */
const OTHERS = {
  // Tab rows and their lists
  ribbon: {},
  'tuck-ribbon': {},
  'ribbon-list': {},

  // The look of the chosen cells
  'fmt-choose': {},
  'fmt-color': {},
  'fmt-fill': {},
  'fmt-border': {},
  'cells-locked': { words: 'Locked' },
  'cells-unlocked': { words: 'Not locked' },
  'cells-hidden': { words: 'Formula hidden' },
  'cells-shown': { words: 'Formula shown' },
  'books-brackets-2': { words: '1,234.50 and (1,234.50)' },
  'books-brackets-2r': { words: 'The same, the minus in red' },
  'books-brackets-0': { words: 'Whole: 1,235 and (1,235)' },
  'books-brackets-0r': { words: 'Whole, the minus in red' },
  'fmt-colours': { excel: 'Font colour' },
  'fmt-fills': { excel: 'Fill colour' },
  'fmt-width-apply': {},
  'rows-height-apply': {},
  'looks-tab': {},
  'looks-colour': {},
  'looks-fill': {},
  'looks-line': {},
  'looks-apply': {},

  // Cells, rows and columns
  copy: {},
  cut: {},
  paste: {},
  'copy-look': { excel: 'Format painter' },
  'undo-one': {},
  'undo-all': {},
  'go-change': {},
  lines: {},
  'clip-cut': {},
  'clip-copy': {},
  'clip-paste': {},
  'pick-open': {},
  'pick-item': {},

  // Sheets and their tabs
  sheet: {},
  'tabs-back': {},
  'tabs-on': {},
  'sheet-copy': { excel: 'Move or copy' },
  'sheet-show-one': {},
  'tab-paint-pick': {},

  // Every window's way out
  'window-close': {},

  // Saving, finding and the build
  changes: {},
  'find-next': {},
  'find-prev': {},
  'find-close': {},
  'open-link': {},
  'check-update': {},
  'install-update': {},

  // The start screen and opening
  'new-from-template': {},
  'open-recent': {},
  pin: {},
  forget: {},
  'put-back': {},
  'earlier-work': {},
  'let-go': {},
  'default-later': {},
  'default-never': {},
  'open-gallery': {},
  'gallery-category': {},
  'gallery-design': {},
  'open-anew': {},
  'go-home': {},

  // The Books, Money and Numbers tools
  'books-balance': {},
  'books-cross': {},
  'books-vat': {},
  'books-vat-add': {},
  'books-vat-out': {},
  'books-match': {},
  'books-match-run': {},
  'books-aged': {},
  'books-aged-run': {},
  'books-depreciation': {},
  'books-depreciation-run': {},
  'money-budget': {},
  'money-loan': {},
  'money-loan-run': {},
  'money-breakeven': {},
  'money-breakeven-run': {},
  'money-dcf': {},
  'money-dcf-run': {},
  'money-cases': {},
  'money-cases-run': {},
  'money-seek-run': {},
  'money-whatif-run': {},
  'numbers-groups': {},
  'numbers-figures': {},
  'numbers-rank': {},
  'numbers-repeats': {},
  'numbers-text-spaces': { words: 'Spaces tidied' },
  'numbers-text-title': { words: 'Capitals Like This' },
  'numbers-text-upper': { words: 'ALL CAPITALS' },
  'numbers-text-lower': { words: 'all small letters' },
  'numbers-lookup': {},
  'numbers-lookup-run': {},

  // Things on the sheet
  'thing-words': { excel: 'Edit text' },
  'thing-remove': {},
  'thing-fill-theme': { words: 'Theme colour' },
  'thing-fill-c00000': { words: 'Dark red' },
  'thing-fill-ff0000': { words: 'Red' },
  'thing-fill-ffc000': { words: 'Orange' },
  'thing-fill-ffff00': { words: 'Yellow' },
  'thing-fill-92d050': { words: 'Light green' },
  'thing-fill-00b050': { words: 'Green' },
  'thing-fill-00b0f0': { words: 'Light blue' },
  'thing-fill-0070c0': { words: 'Blue' },
  'thing-fill-002060': { words: 'Dark blue' },
  'thing-fill-7030a0': { words: 'Purple' },
  'thing-fill-ffffff': { words: 'White' },
  'thing-fill-000000': { words: 'Black' },
  'worder-keep': {},
  'summary-renew': { excel: 'Refresh' },
  'summarer-make': {},
  'chars-put': {},
  'chars-code-put': {},

  // Locks, passwords and details
  'locker-keep': {},
  'details-apply': {},

  // Paper, pages and printing
  'paper-tab': {},
  'paper-code': {},
  'paper-apply': {},
  'preview-back': {},
  'preview-next': {},
  'preview-pdf': {},
  'preview-print': {},

  // Names, macros and saved cases
  'names-pick': {},
  'names-new': {},
  'names-keep': {},
  'names-remove': {},
  'macros-open': {},
  'macros-pick': {},
  'macros-run': {},
  'record-toggle': { excel: 'Record macro' },
  'cases-pick': {},
  'cases-new': {},
  'cases-keep': {},
  'cases-remove': {},
  'cases-show': {},

  // Links, notes and comments; `note-close` is the note line's Dismiss
  'link-keep': {},
  'link-remove': {},
  'note-keep': {},
  'note-remove': {},
  'note-close': {},
  'comment-post': {},
  'comment-change': {},
  'comment-delete': {},
  'comment-resolve': {},

  // Watching, working out, stepping through and checking
  'watch-add': {},
  'watch-stop': {},
  'watch-go': {},
  'stepper-next': {},
  'stepper-again': {},
  'checks-go': {},

  // The tidy tools
  'sift-open': { excel: 'Filter' },
  'sift-sort': {},
  'sift-clear-column': {},
  'sift-colour': {},
  'sift-apply': {},
  'sift-cancel': {},
  'outline-close': {},
  'outline-open': {},
  'outline-level': {},
  'tidy-apply': {},
  'tidy-extra': {},
  'tidy-tab': {},
  'tidy-key-add': {},
  'tidy-key-remove': {},
  'tidy-cols-all': {},
  'tidy-cols-none': {},
} satisfies Readonly<Record<string, Facts>>;

/** Lists of the tab rows, which are no command by themselves, and what a command does while a sheet is locked. */
const NO_ACTIONS: Readonly<Record<string, Facts>> = {
  place: { excel: 'Alignment and orientation' },
  join: { excel: 'Merge' },
  'paste-as': { excel: 'Paste special' },
  shapes: { excel: 'Shapes' },
  charts: { excel: 'Insert chart' },
  'thing-colour': { excel: 'Shape fill' },
  'unlock-sheet': { excel: 'Unprotect sheet' },
  'cell-locks': { excel: 'Format cells, Protection' },
};

type NamesIn<Row> =
  Row extends Item<infer Name>
    ? Name
    : Row extends { readonly entries: readonly (infer Entry)[] }
      ? NamesIn<Entry>
      : never;

export type ActionName = NamesIn<(typeof MENU)[number]> | keyof typeof OTHERS;

const itemsIn = (rows: readonly MenuRow[]): readonly Item[] =>
  rows.flatMap(row => (row.kind === 'submenu' ? itemsIn(row.entries) : row.kind === 'item' ? row : []));

/** Every action, each once. */
export const ACTIONS: readonly (readonly [action: string, Facts])[] = [
  ...itemsIn(MENU).map(row => [row.action, row] as const),
  ...Object.entries(OTHERS),
];

const FACTS: ReadonlyMap<string, Facts> = new Map([...ACTIONS, ...Object.entries(NO_ACTIONS)]);

export const wordsOf = (action: ActionName): string => FACTS.get(action)?.words ?? '';

export function inExcel(what: string): string | undefined {
  const word = FACTS.get(what)?.excel;
  return word && `In Excel: ${word}`;
}

/** A button's tip: what it does, and under it what Excel calls that. */
export function tipWithExcel(tip: string, what: string): string {
  const known = inExcel(what);
  return known ? `${tip}\n${known}` : tip;
}

/** What a command does, in the menu's words where there are no others, and its key. */
export function withKey(action: ActionName, does?: string): string | undefined {
  const { words, key } = FACTS.get(action) ?? {};
  const says = does ?? words?.replace(/…$/, '');
  return says && key ? `${says} (${key})` : says;
}
