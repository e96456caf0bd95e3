/**
 * The tab rows as data: twelve tabs, each a whole job, and the controls of each tab's row. What a control does is named by
 * its action, the same the application menu sends.
 */
import { type ActionName, inExcel, withKey } from '../../../bridge/actions.ts';
import type { ElementId } from '../../../bridge/names.ts';
import type { ListKey } from './lists.ts';

/**
 * Each key is also part of two element ids: the tab button is `tab-` plus the key, and its row is
 * `ribbon-` plus the key, except that the row of 'cells' is 'format-bar'. Two keys are leaned on
 * by name in ribbon.ts: 'cells' is the tab chosen at the start, and 'screen' is the one shown when
 * the chosen tab may not be used. A new key therefore needs an entry in TABS and a row id that
 * ElementId knows.
 */
export type TabKey =
  'cells' | 'edit' | 'add' | 'sheet' | 'tidy' | 'paper' | 'screen' | 'checks' | 'save' | 'books' | 'money' | 'numbers';

/**
 * One button of a row, as plain data. controlOf reads it once, when the rows are built, so
 * changing an object afterwards changes nothing on the page. Either `list` or `opens` makes the
 * button announce a popup, tied to 'fmt-menu'. With a `drawing` the button is laid out as icon,
 * chip, words, then arrow, each in its own element. Without one, the words go in as a single piece
 * of text after any chip.
 */
export type Control = {
  /**
   * What stands on the button. Where it opens a list or a box it may end in ARROW, which has to
   * match exactly, space included, because controlOf and saysOf cut it off by plain text
   * replacement. With a drawing, 'Fill ▾' becomes the name 'Fill' and a separate arrow element.
   * Without a drawing, 'Place ▾' stays whole on the button, and only its tip can lose the arrow. A
   * closing '…' is part of the name and stays.
   */
  readonly words: string;
  /**
   * Written to the button as `data-action`. It need not be unique: every control made by `list`
   * carries 'ribbon-list', and 'repeats-open' stands on both the Tidy and the Numbers rows. So an
   * action alone does not point to one button; use the id for that, or the list key for a list.
   */
  readonly action: ActionName;
  /** What it does, where the menu does not say it; its key is put to it. */
  readonly tip?: string;
  /**
   * Set on the button only when given, as many controls need none. All the rows are in the page at
   * once, the hidden ones too, so an id must be unique across every tab and must not clash with a
   * chip or a select either. It often equals the action, as with 'fmt-bold', but that is no rule:
   * the action 'fmt-clear' sits on 'rb-clear-looks'.
   */
  readonly id?: ElementId;
  /** The list it opens. */
  readonly list?: ListKey;
  /** The box it opens. */
  readonly opens?: string;
  /** A press leaves the keyboard where it is. */
  readonly keepsFocus?: true;
  /** Switched off until something it works on is chosen. */
  readonly off?: true;
  /** A chip before its words, showing a colour. */
  readonly chip?: ElementId;
  /** Drawn as a letter in its own look, or as an icon beside its name. */
  readonly face?: 'bold' | 'italic' | 'underline' | 'strike' | 'sign';
  /** Of `app/icons.ts`: what stands for its words in a row that has no room for them. */
  readonly drawing?: string;
};

/** A list of the format bar that changes what it shows. */
type Choice = { readonly select: ElementId; readonly tip: string };

/**
 * itemOf tells the three apart by shape, and in this order: first the string '|', which becomes a
 * separator, then anything with a `select` field, and what is left is a button. The string has to
 * be ruled out first because `in` throws on a string. A Control must never gain a field called
 * `select`, or it would be built as a drop-down. A Choice becomes a select element with no options
 * of its own yet.
 */
export type RowItem = Control | Choice | '|';

/**
 * Shorthand that keeps the tables below to a line or so for each button. Fields left out of `more`
 * are absent from the result, and controlOf takes absence as the plain case: no id, no popup, no
 * icon, and switched on. It is a const called while TABS is being filled, so it has to stay above
 * TABS; moved below, it would throw as the module loads.
 */
const control = (words: string, action: ActionName, more: Partial<Control> = {}): Control => {
  // `more` is spread last, so it wins over the two arguments before it, and its type does allow
  // `words` and `action` there. For example, control('Save', 'save', { id: 'rb-save', off: true })
  // gives words 'Save', action 'save', that id, and a button that starts disabled.
  return { words, action, ...more };
};

/**
 * For buttons whose press opens one of the lists named by ListKey. They share one action, so the
 * key in `list` is what sets them apart, and here the id is required, where `control` leaves it
 * optional. For example, list('Join ▾', 'join', 'rb-join') gives action 'ribbon-list', list 'join'
 * and id 'rb-join'. The arrow is not added for you: it has to be in the words passed. A button
 * with its own action that opens a box uses `control` with `opens` instead.
 */
const list = (words: string, key: ListKey, id: ElementId, more: Partial<Control> = {}): Control =>
  control(words, 'ribbon-list', { id, list: key, ...more });

/** After the words of a button that opens a list. */
export const ARROW = ' ▾';

/** What a control does, for its tip: where it says no more than the menu, in the menu's words. */
export function saysOf({ words, tip, action, list, drawing }: Control): string | undefined {
  // The words serve as the tip in two cases only. A control with a drawing needs them because a
  // row too narrow for its words is marked brief, and the drawing may then be all that shows. One
  // that `inExcel` answers for needs some text because controlOf calls tipWithExcel only when
  // there is a tip to pass it. The list key is asked about before the action, since all lists
  // share 'ribbon-list'. 'Fill ▾' has a drawing, so its name here is 'Fill'.
  const name = drawing || inExcel(list ?? action) ? words.replace(ARROW, '') : undefined;
  // The text from withKey comes first, and the bare name is used only when that is null or
  // undefined; an empty string would be kept. If both are missing the result is undefined, and
  // controlOf then sets no title, nor an aria-label on a button drawn as a letter. 'Sort A to Z'
  // has no tip of its own, so it shows whatever withKey finds for 'sort-az', or else its own
  // words.
  return withKey(action, tip) ?? name;
}

/**
 * One tab button and the row under it. The button and the row are built once at the start, while
 * `key` and `edits` are read again at each redraw to decide which tabs are there and which row
 * shows.
 */
type Tab = {
  /**
   * Must be unique in TABS: lookups take the first match, and the ids of the tab and its row are
   * made from it. The tab button carries it as `data-tab`, which comes back to showRibbon as plain
   * text; a text that matches no key there is ignored.
   */
  readonly key: TabKey;
  /**
   * The label of the tab, also copied to its `data-words`. Tabs are found by key, so this can be
   * reworded without touching the code that switches between them.
   */
  readonly words: string;
  /** Everything on it changes the workbook: hidden where nothing may be changed. */
  readonly edits: boolean;
  /**
   * The order here is the order on screen, and also the order in which Left and Right move along
   * the row. Separators and disabled controls are passed over. While the three controls at the end
   * of the Add row are off, Right on 'Tick box' therefore goes nowhere, as no enabled control
   * follows it.
   */
  readonly row: readonly RowItem[];
};

/**
 * The order is that of the tabs on screen, and arrow keys wrap round the ones not hidden. When
 * nothing may be edited, seven tabs go and Edit, Paper, Screen, Checks and Save stay; Left from
 * Edit then lands on Save, and Right from Save on Edit. 'screen' must keep `edits: false`, because
 * it is the row shown in place of a hidden choice. 'cells' must be present, because the first
 * drawing looks it up without a check for nothing found.
 */
export const TABS: readonly Tab[] = [
  {
    key: 'cells',
    words: 'Cells',
    edits: true,
    row: [
      { select: 'fmt-font', tip: 'Font' },
      { select: 'fmt-size', tip: 'Font size' },
      '|',
      control('B', 'fmt-bold', { id: 'fmt-bold', face: 'bold' }),
      control('I', 'fmt-italic', { id: 'fmt-italic', face: 'italic' }),
      control('U', 'fmt-underline', { id: 'fmt-underline', face: 'underline' }),
      control('S', 'fmt-strike', { id: 'fmt-strike', face: 'strike' }),
      control('x²', 'fmt-raise', { id: 'fmt-raise', face: 'sign', tip: 'Raised a little, smaller (superscript)' }),
      control('x₂', 'fmt-lower', { id: 'fmt-lower', face: 'sign', tip: 'Lowered a little, smaller (subscript)' }),
      '|',
      control('Left', 'fmt-left', { id: 'fmt-left', drawing: 'alignLeft' }),
      control('Centre', 'fmt-centre', { id: 'fmt-centre', drawing: 'alignCentre' }),
      control('Right', 'fmt-right', { id: 'fmt-right', drawing: 'alignRight' }),
      control('Wrap', 'fmt-wrap', { id: 'fmt-wrap', drawing: 'wrapText', tip: 'Wrap the text onto lines in its cell' }),
      control('Indent +', 'fmt-indent-more', { id: 'fmt-indent-more', drawing: 'indentMore' }),
      control('Indent −', 'fmt-indent-less', { id: 'fmt-indent-less', drawing: 'indentLess' }),
      list('Place ▾', 'place', 'rb-place'),
      list('Join ▾', 'join', 'rb-join'),
      control('Lines ▾', 'fmt-lines', { id: 'fmt-lines', drawing: 'cellLines', opens: 'lines' }),
      '|',
      control('Text colour ▾', 'fmt-colours', {
        id: 'fmt-colours',
        drawing: 'textColour',
        opens: 'colours',
        chip: 'fmt-colour-now',
      }),
      control('Fill ▾', 'fmt-fills', { id: 'fmt-fills', drawing: 'fillColour', opens: 'fills', chip: 'fmt-fill-now' }),
      '|',
      { select: 'fmt-number', tip: 'Number format' },
      control('More places', 'fmt-places-more', { id: 'fmt-places-more', drawing: 'placesMore' }),
      control('Fewer places', 'fmt-places-fewer', { id: 'fmt-places-fewer', drawing: 'placesFewer' }),
      '|',
      control('Column width', 'fmt-width', { id: 'fmt-width', drawing: 'columnWidth', opens: 'width' }),
      control('Copy look', 'copy-look', {
        id: 'copy-look',
        drawing: 'paintRoller',
        tip: "Copy the chosen cells' look, then choose where it goes (Escape to stop)",
      }),
      control('Cell look…', 'looks-open', { id: 'rb-looks', tip: 'Every look of the chosen cells in one window' }),
      control('Clear looks', 'fmt-clear', {
        id: 'rb-clear-looks',
        drawing: 'eraser',
        tip: 'Clear the looks of the chosen cells',
      }),
      '|',
      control('Quick total', 'quick-total', { id: 'quick-total', drawing: 'sum' }),
    ],
  },
  {
    key: 'edit',
    words: 'Edit',
    edits: false,
    row: [
      control('Undo', 'undo', { id: 'rb-undo', keepsFocus: true, tip: 'Undo the newest change' }),
      control('Redo', 'redo', { id: 'rb-redo', keepsFocus: true, tip: 'Do again what Undo took back' }),
      '|',
      control('Cut', 'clip-cut', { id: 'rb-cut', keepsFocus: true, tip: 'Cut (Ctrl+X)' }),
      control('Copy', 'clip-copy', { id: 'rb-copy', keepsFocus: true, tip: 'Copy (Ctrl+C)' }),
      control('Paste', 'clip-paste', { id: 'rb-paste', keepsFocus: true, tip: 'Paste (Ctrl+V)' }),
      list('Paste as ▾', 'paste-as', 'rb-paste-as'),
      '|',
      control('Fill down', 'fill-down', {
        id: 'rb-fill-down',
        tip: 'The first row of the chosen block copied down it',
      }),
      control('Fill right', 'fill-right', {
        id: 'rb-fill-right',
        tip: 'The first column of the chosen block copied across it',
      }),
      control('Empty', 'empty', { id: 'rb-empty', tip: 'Empty the chosen cells (Delete)' }),
      '|',
      control('Select all', 'select-all', {
        id: 'rb-select-all',
        keepsFocus: true,
        tip: 'Choose the cells round this one, then every cell',
      }),
      control('Find', 'find', { id: 'rb-find', tip: 'Find in this workbook' }),
      '|',
      control('Link…', 'link-open', {
        id: 'rb-link',
        tip: 'A link on the chosen cells: a web address, an email, or a place in this workbook',
      }),
      control('Note…', 'note-open', {
        id: 'rb-note',
        tip: 'A note on the chosen cell: words shown when it is pointed at, or all the time',
      }),
      control('Comment…', 'comment-open', {
        id: 'rb-comment',
        tip: 'A conversation on the chosen cell: comments and replies, resolved when done',
      }),
    ],
  },
  {
    key: 'add',
    words: 'Add',
    edits: true,
    row: [
      control('Picture…', 'picture-in', {
        id: 'rb-picture',
        tip: 'A picture from a file at the chosen cell, its own size',
      }),
      list('Shape ▾', 'shapes', 'rb-shape', { tip: 'A shape at the chosen cell, an inch across' }),
      control('Word box…', 'wordbox-open', { id: 'rb-wordbox', tip: 'A box of words at the chosen cell' }),
      list('Chart ▾', 'charts', 'rb-chart', { tip: 'A chart of the chosen cells, in the middle of the window' }),
      control('Summary table…', 'summary-open', {
        id: 'rb-summary',
        tip: 'A summary table of the chosen list — its entries added up or counted, by what they are — on a new sheet',
      }),
      control('Character…', 'chars-open', {
        id: 'rb-chars',
        keepsFocus: true,
        tip: 'A character not on the keyboard — £, €, ©, —, ½, ✓ — into the cell',
      }),
      control('Tick box', 'ticks-on', {
        id: 'rb-ticks',
        tip: 'A tick box in each chosen cell — click it, or press Space, to tick it',
      }),
      '|',
      control('Its words…', 'thing-words', {
        id: 'rb-thing-words',
        off: true,
        tip: "The words of the shape or word box chosen — a chart's title (Enter)",
      }),
      list('Its colour ▾', 'thing-colour', 'rb-thing-colour', {
        off: true,
        tip: 'The colour of the shape or word box chosen',
      }),
      control('Take it away', 'thing-remove', {
        id: 'rb-thing-remove',
        off: true,
        tip: 'Take the thing chosen away (Delete)',
      }),
    ],
  },
  {
    key: 'sheet',
    words: 'Sheet',
    edits: true,
    row: [
      control('New sheet', 'sheet-add'),
      control('Make a copy', 'sheet-copy', { tip: 'A copy of this sheet, after it' }),
      control('Rename', 'sheet-rename'),
      control('Move left', 'sheet-left'),
      control('Move right', 'sheet-right'),
      control('Paint tab…', 'tab-paint', { tip: "Paint this sheet's tab" }),
      control('Hide sheet', 'sheet-hide'),
      control('Bring back a sheet…', 'sheet-unhide', {
        id: 'rb-sheet-unhide',
        opens: 'unhide',
        tip: 'Bring back a hidden sheet',
      }),
      control('Delete sheet', 'sheet-delete'),
      '|',
      control('Rows above', 'lines-rows-insert', { drawing: 'rowsAbove', tip: 'Insert rows above the chosen cells' }),
      control('Columns left', 'lines-cols-insert', {
        drawing: 'columnsLeft',
        tip: 'Insert columns to the left of the chosen cells',
      }),
      control('Delete rows', 'lines-rows-delete', { drawing: 'rowsDelete', tip: 'Delete the chosen rows' }),
      control('Delete columns', 'lines-cols-delete', { drawing: 'columnsDelete', tip: 'Delete the chosen columns' }),
      '|',
      control('Row height…', 'rows-height', {
        id: 'rb-rows-height',
        opens: 'rowheight',
        tip: "The chosen rows' height",
      }),
      control('Fit rows', 'rows-fit'),
      control('Fit columns', 'cols-fit', { id: 'rb-cols-fit' }),
      '|',
      control('Hide rows', 'rows-hide', { drawing: 'rowsHide', tip: 'Hide the chosen rows' }),
      control('Bring back rows', 'rows-show', {
        drawing: 'rowsShow',
        tip: 'Bring back the rows hidden among the chosen ones',
      }),
      control('Hide columns', 'cols-hide', { drawing: 'columnsHide', tip: 'Hide the chosen columns' }),
      control('Bring back columns', 'cols-show', {
        drawing: 'columnsShow',
        tip: 'Bring back the columns hidden among the chosen ones',
      }),
    ],
  },
  {
    key: 'tidy',
    words: 'Tidy',
    edits: true,
    row: [
      control('Sort A to Z', 'sort-az', { drawing: 'sortAz' }),
      control('Sort Z to A', 'sort-za', { drawing: 'sortZa' }),
      control('Sort…', 'sort-open', { tip: 'Sort by more than one column' }),
      '|',
      control('Sift buttons', 'sift-buttons', { drawing: 'funnel' }),
      control('Clear sift', 'sift-clear', { drawing: 'funnelClear' }),
      '|',
      control('Entry rules…', 'rules-open', { tip: 'What a cell may hold' }),
      control('Remove repeats…', 'repeats-open', { tip: 'Remove the rows that repeat' }),
      control('Split text…', 'split-open', { tip: 'Split text over cells' }),
      '|',
      control('Bundle rows', 'bundle-rows', { tip: 'Bundle the chosen rows' }),
      control('Unbundle rows', 'unbundle-rows', { tip: 'Unbundle the chosen rows' }),
      control('Bundle columns', 'bundle-cols', { tip: 'Bundle the chosen columns' }),
      control('Unbundle columns', 'unbundle-cols', { tip: 'Unbundle the chosen columns' }),
      control('Unbundle all', 'unbundle-all', { tip: 'Unbundle everything on this sheet' }),
      '|',
      control('Totals for each group…', 'totals-open', { tip: 'A total under each group' }),
      control('Take totals away', 'totals-remove', { tip: 'Take the group totals away' }),
    ],
  },
  {
    key: 'paper',
    words: 'Paper',
    edits: false,
    row: [
      control('Paper…', 'paper-open', { tip: 'Margins, the page, headers and footers, what prints' }),
      '|',
      control('Print chosen cells', 'print-area-set'),
      control('Print whole sheet', 'print-area-clear'),
      control('Repeat on every page…', 'paper-repeat', { tip: 'Rows or columns on every page' }),
      '|',
      control('Break here', 'break-put'),
      control('Take break away', 'break-take'),
      control('Take all breaks away', 'break-clear'),
      '|',
      control('See the pages…', 'preview-open'),
      control('PDF copy…', 'save-pdf'),
      control('Print…', 'print'),
    ],
  },
  {
    key: 'screen',
    words: 'Screen',
    edits: false,
    row: [
      control('Zoom out', 'zoom-out', { drawing: 'zoomOut' }),
      control('100%', 'zoom-100'),
      control('Zoom in', 'zoom-in', { drawing: 'zoomIn' }),
      control('Zoom to chosen', 'zoom-fit'),
      '|',
      control('Pin top row', 'pin-row'),
      control('Pin first column', 'pin-col'),
      control('Pin here', 'pin-here'),
      control('Unpin', 'unpin'),
      '|',
      control('Split here', 'split-here'),
      control('One view', 'unsplit'),
      '|',
      control('Cell lines', 'gridlines'),
      control('Numbers and letters', 'headings'),
      control('Page map', 'page-map', { tip: 'The sheet with its pages drawn over it' }),
      '|',
      control('Full screen', 'full-screen'),
      '|',
      control('Its macros…', 'macros-open', {
        id: 'rb-macros',
        tip: "The workbook's macros, and their code — read only",
      }),
      control('Record what I do', 'record-toggle', {
        id: 'rb-record',
        tip: "Write what you do next as a macro of this workbook's own",
      }),
    ],
  },
  {
    key: 'checks',
    words: 'Checks',
    edits: false,
    row: [
      control('Names…', 'names-open', {
        id: 'rb-names',
        tip: "The workbook's names for cells: made, changed, taken away",
      }),
      '|',
      control('Show formulas', 'show-formulas', {
        id: 'rb-show-formulas',
        tip: "Each cell's formula in place of its answer, and back",
      }),
      '|',
      control('What it reads', 'trace-reads', {
        id: 'rb-trace-reads',
        tip: "Arrows from the cells the chosen cell's formula reads — press again from those to go a step further",
      }),
      control('What reads it', 'trace-readby', {
        id: 'rb-trace-readby',
        tip: 'Arrows to the formulas that read the chosen cell',
      }),
      control('Take arrows away', 'trace-clear', { id: 'rb-trace-clear' }),
      '|',
      control('Error checks…', 'checks-open', {
        id: 'rb-error-checks',
        tip: 'The cells on this sheet Excel would mark with its green triangle, in words',
      }),
      control('Step through…', 'stepper-open', {
        id: 'rb-stepper',
        tip: "The chosen cell's formula worked out one piece at a time",
      }),
      '|',
      control('Watch list', 'watch-toggle', {
        id: 'rb-watch',
        tip: 'Cells kept in view as you work — what each shows, and its formula',
      }),
      '|',
      control('By hand', 'calc-by-hand', {
        id: 'rb-by-hand',
        tip: 'Work things out by hand: answers wait until you work them out (F9) — for a big workbook. Kept in the file',
      }),
      control('Work out now', 'work-out-now', { id: 'rb-work-out', tip: 'Work everything out now' }),
    ],
  },
  {
    key: 'save',
    words: 'Save',
    edits: false,
    row: [
      control('Save', 'save', { id: 'rb-save', off: true }),
      control('Save as…', 'save-as'),
      list('Save a copy ▾', 'save-copy', 'rb-save-copy'),
      '|',
      control('Details…', 'details-open', { tip: 'Its title, author, tags' }),
      control('Lock with a password…', 'lock-open', { tip: 'A password to open it' }),
      control('Lock sheet…', 'lock-sheet-open', {
        id: 'rb-lock-sheet',
        tip: 'Lock this sheet, so its locked cells cannot be changed — with a password, if you like',
      }),
      control('Lock the tabs…', 'lock-book-open', {
        id: 'rb-lock-book',
        tip: "Lock the workbook's tabs, so no sheet can be added, taken away, renamed, moved, hidden, shown or painted",
      }),
      list('Cells when locked ▾', 'cell-locks', 'rb-cell-locks', {
        tip: 'Mark the chosen cells locked or not, and their formulas hidden or shown, for when the sheet is locked',
      }),
      '|',
      control('New workbook…', 'new-workbook'),
      control('Open…', 'open-workbook'),
      control('Close workbook', 'close-workbook'),
    ],
  },
  {
    key: 'books',
    words: 'Books',
    edits: true,
    row: [
      list('Minus in brackets ▾', 'brackets', 'rb-brackets', {
        tip: 'Minus figures in brackets, as accounts show them',
      }),
      '|',
      control('VAT in and out…', 'books-vat', {
        id: 'rb-vat',
        opens: 'vat',
        tip: 'Beside a column of amounts: the VAT added, or taken out',
      }),
      control('Debits against credits', 'books-balance', {
        id: 'rb-balance',
        tip: 'Under the debits and the credits: their totals, the difference, and whether they agree',
      }),
      control('Totals that cross-check', 'books-cross', {
        id: 'rb-cross',
        tip: "Each row's total beside it, each column's under it — and whether the two ways agree",
      }),
      control('Two lists matched…', 'books-match', {
        id: 'rb-match',
        opens: 'match',
        tip: 'Beside each of one list: whether it is in another',
      }),
      '|',
      control('Owed by how late…', 'books-aged', {
        id: 'rb-aged',
        opens: 'aged',
        tip: 'Beside unpaid invoices: what is owed, by how late, as at a date',
      }),
      control('Depreciation…', 'books-depreciation', {
        id: 'rb-depreciation',
        opens: 'depreciation',
        tip: "An asset's worth, year by year, at the cell chosen",
      }),
    ],
  },
  {
    key: 'money',
    words: 'Money',
    edits: true,
    row: [
      control('Loan schedule…', 'money-loan', {
        id: 'rb-loan',
        opens: 'loan',
        tip: "A loan's months — what is owed, the interest, what is paid off — at the cell chosen",
      }),
      control('Budget against actual', 'money-budget', {
        id: 'rb-budget',
        tip: 'Beside a budget and what was spent: the difference, the share of the budget, and the totals',
      }),
      control('Break-even…', 'money-breakeven', {
        id: 'rb-breakeven',
        opens: 'breakeven',
        tip: 'How many must sell to cover the fixed costs, at the cell chosen',
      }),
      '|',
      control('Discounted cash flow…', 'money-dcf', {
        id: 'rb-dcf',
        opens: 'dcf',
        tip: "Beside a column of cash flows, one a period: each one's discount factor and what it is worth today, and the net present value",
      }),
      control('Best, base and worst…', 'money-cases', {
        id: 'rb-cases',
        opens: 'cases',
        tip: 'Beside a column of figures: each one in a worst and a best case — money in moved by the percentage, money out (minus) the other way — at percentages kept in cells to change, and the totals',
      }),
      control('What a figure would have to be…', 'money-seek', {
        id: 'rb-seek',
        opens: 'seek',
        tip: 'The figure a cell would have to hold for the formula chosen to come to the figure you give — written into that cell',
      }),
      control('What-if table…', 'money-whatif', {
        id: 'rb-whatif',
        opens: 'whatif',
        tip: "Choose a block: formulas along its top row (or first column), figures down its first column (or top row). Each cell of the rest is a formula's answer with that figure tried in your input cell",
      }),
      control('Cases…', 'cases-open', {
        id: 'rb-cases-saved',
        tip: 'Saved cases: sets of figures for the cells chosen — a low case, a high case — kept with the sheet, and put back into the cells when shown',
      }),
    ],
  },
  {
    key: 'numbers',
    words: 'Numbers',
    edits: true,
    row: [
      control('Totals by group', 'numbers-groups', {
        id: 'rb-groups',
        tip: 'Beside a list: each group once, its total and how many',
      }),
      list('Tidy the words ▾', 'text-how', 'rb-text', { tip: 'Beside a column of words: the same words tidied' }),
      control('Look up in another list…', 'numbers-lookup', {
        id: 'rb-lookup',
        opens: 'lookup',
        tip: 'Beside each: what another list says for it',
      }),
      '|',
      control('Quick figures', 'numbers-figures', {
        id: 'rb-figures',
        tip: 'Beside the figures: how many, the total, the average, the smallest, the largest, the middle',
      }),
      control('Rank and running total', 'numbers-rank', {
        id: 'rb-rank',
        tip: "Beside a column of figures: each one's place, and the total so far",
      }),
      '|',
      control('Mark the repeats', 'numbers-repeats', {
        id: 'rb-repeats-mark',
        tip: 'Beside a column: Repeat where a value came before',
      }),
      control('Remove repeats…', 'repeats-open', { tip: 'Take the rows that repeat out' }),
    ],
  },
];
