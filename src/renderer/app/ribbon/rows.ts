/**
 * The tab rows as data: twelve tabs, each a whole job, and the controls of each tab's row. What a control does is named by
 * its action, the same the application menu sends.
 */
import type { ActionName } from '../../../bridge/actions.ts';
import type { ElementId } from '../../../bridge/names.ts';
import type { ListKey } from './lists.ts';

export type TabKey =
  'cells' | 'edit' | 'add' | 'sheet' | 'tidy' | 'paper' | 'screen' | 'checks' | 'save' | 'books' | 'money' | 'numbers';

export type Control = {
  readonly words: string;
  readonly tip?: string;
  readonly action: ActionName;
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

export type RowItem = Control | Choice | '|';

const control = (words: string, tip: string, action: ActionName, more: Partial<Control> = {}): Control => ({
  words,
  ...(tip ? { tip } : {}),
  action,
  ...more,
});

const list = (words: string, tip: string, key: ListKey, id: ElementId, more: Partial<Control> = {}): Control =>
  control(words, tip, 'ribbon-list', { id, list: key, ...more });

type Tab = {
  readonly key: TabKey;
  readonly words: string;
  /** Everything on it changes the workbook: hidden where nothing may be changed. */
  readonly edits: boolean;
  readonly row: readonly RowItem[];
};

export const TABS: readonly Tab[] = [
  {
    key: 'cells',
    words: 'Cells',
    edits: true,
    row: [
      { select: 'fmt-font', tip: 'Font' },
      { select: 'fmt-size', tip: 'Font size' },
      '|',
      control('B', 'Bold (Ctrl+B)', 'fmt-bold', { id: 'fmt-bold', face: 'bold' }),
      control('I', 'Italic (Ctrl+I)', 'fmt-italic', { id: 'fmt-italic', face: 'italic' }),
      control('U', 'Underline (Ctrl+U)', 'fmt-underline', { id: 'fmt-underline', face: 'underline' }),
      control('S', 'Strikethrough (Ctrl+5)', 'fmt-strike', { id: 'fmt-strike', face: 'strike' }),
      control('x²', 'Raised a little, smaller (superscript)', 'fmt-raise', { id: 'fmt-raise', face: 'sign' }),
      control('x₂', 'Lowered a little, smaller (subscript)', 'fmt-lower', { id: 'fmt-lower', face: 'sign' }),
      '|',
      control('Left', 'Along the left', 'fmt-left', { id: 'fmt-left', drawing: 'alignLeft' }),
      control('Centre', 'In the middle', 'fmt-centre', { id: 'fmt-centre', drawing: 'alignCentre' }),
      control('Right', 'Along the right', 'fmt-right', { id: 'fmt-right', drawing: 'alignRight' }),
      control('Wrap', 'Wrap the text onto lines in its cell', 'fmt-wrap', { id: 'fmt-wrap', drawing: 'wrapText' }),
      control('Indent +', 'Indent further', 'fmt-indent-more', { id: 'fmt-indent-more', drawing: 'indentMore' }),
      control('Indent −', 'Indent less', 'fmt-indent-less', { id: 'fmt-indent-less', drawing: 'indentLess' }),
      list('Place ▾', '', 'place', 'rb-place'),
      list('Join ▾', '', 'join', 'rb-join'),
      control('Lines ▾', '', 'fmt-lines', { id: 'fmt-lines', drawing: 'cellLines', opens: 'lines' }),
      '|',
      control('Text colour ▾', '', 'fmt-colours', {
        id: 'fmt-colours',
        drawing: 'textColour',
        opens: 'colours',
        chip: 'fmt-colour-now',
      }),
      control('Fill ▾', '', 'fmt-fills', {
        id: 'fmt-fills',
        drawing: 'fillColour',
        opens: 'fills',
        chip: 'fmt-fill-now',
      }),
      '|',
      { select: 'fmt-number', tip: 'Number format' },
      control('More places', 'One more decimal place', 'fmt-places-more', {
        id: 'fmt-places-more',
        drawing: 'placesMore',
      }),
      control('Fewer places', 'One fewer decimal place', 'fmt-places-fewer', {
        id: 'fmt-places-fewer',
        drawing: 'placesFewer',
      }),
      '|',
      control('Column width', '', 'fmt-width', { id: 'fmt-width', drawing: 'columnWidth', opens: 'width' }),
      control('Copy look', "Copy the chosen cells' look, then choose where it goes (Escape to stop)", 'copy-look', {
        id: 'copy-look',
        drawing: 'paintRoller',
      }),
      control('Cell look…', 'Every look of the chosen cells in one window (Ctrl+1)', 'looks-open', { id: 'rb-looks' }),
      control('Clear looks', 'Clear the looks of the chosen cells', 'fmt-clear', {
        id: 'rb-clear-looks',
        drawing: 'eraser',
      }),
      '|',
      control('Quick total', 'Quick total (Alt+=)', 'quick-total', { id: 'quick-total', drawing: 'sum' }),
    ],
  },
  {
    key: 'edit',
    words: 'Edit',
    edits: false,
    row: [
      control('Undo', 'Undo the newest change (Ctrl+Z)', 'undo', { id: 'rb-undo', keepsFocus: true }),
      control('Redo', 'Do again what Undo took back (Ctrl+Y)', 'redo', { id: 'rb-redo', keepsFocus: true }),
      '|',
      control('Cut', 'Cut (Ctrl+X)', 'clip-cut', { id: 'rb-cut', keepsFocus: true }),
      control('Copy', 'Copy (Ctrl+C)', 'clip-copy', { id: 'rb-copy', keepsFocus: true }),
      control('Paste', 'Paste (Ctrl+V)', 'clip-paste', { id: 'rb-paste', keepsFocus: true }),
      list('Paste as ▾', '', 'paste-as', 'rb-paste-as'),
      '|',
      control('Fill down', 'The first row of the chosen block copied down it (Ctrl+D)', 'fill-down', {
        id: 'rb-fill-down',
      }),
      control('Fill right', 'The first column of the chosen block copied across it (Ctrl+R)', 'fill-right', {
        id: 'rb-fill-right',
      }),
      control('Empty', 'Empty the chosen cells (Delete)', 'empty', { id: 'rb-empty' }),
      '|',
      control('Select all', 'Choose the cells round this one, then every cell (Ctrl+A)', 'select-all', {
        id: 'rb-select-all',
        keepsFocus: true,
      }),
      control('Find', 'Find in this workbook (Ctrl+F)', 'find', { id: 'rb-find' }),
      '|',
      control(
        'Link…',
        'A link on the chosen cells: a web address, an email, or a place in this workbook (Ctrl+K)',
        'link-open',
        { id: 'rb-link' },
      ),
      control(
        'Note…',
        'A note on the chosen cell: words shown when it is pointed at, or all the time (Shift+F2)',
        'note-open',
        { id: 'rb-note' },
      ),
      control(
        'Comment…',
        'A conversation on the chosen cell: comments and replies, resolved when done (Ctrl+Shift+F2)',
        'comment-open',
        { id: 'rb-comment' },
      ),
    ],
  },
  {
    key: 'add',
    words: 'Add',
    edits: true,
    row: [
      control('Picture…', 'A picture from a file at the chosen cell, its own size', 'picture-in', { id: 'rb-picture' }),
      list('Shape ▾', 'A shape at the chosen cell, an inch across', 'shapes', 'rb-shape'),
      control('Word box…', 'A box of words at the chosen cell', 'wordbox-open', { id: 'rb-wordbox' }),
      list('Chart ▾', 'A chart of the chosen cells, in the middle of the window', 'charts', 'rb-chart'),
      control(
        'Summary table…',
        'A summary table of the chosen list — its entries added up or counted, by what they are — on a new sheet',
        'summary-open',
        { id: 'rb-summary' },
      ),
      control('Character…', 'A character not on the keyboard — £, €, ©, —, ½, ✓ — into the cell', 'chars-open', {
        id: 'rb-chars',
        keepsFocus: true,
      }),
      control('Tick box', 'A tick box in each chosen cell — click it, or press Space, to tick it', 'ticks-on', {
        id: 'rb-ticks',
      }),
      '|',
      control('Its words…', "The words of the shape or word box chosen — a chart's title (Enter)", 'thing-words', {
        id: 'rb-thing-words',
        off: true,
      }),
      list('Its colour ▾', 'The colour of the shape or word box chosen', 'thing-colour', 'rb-thing-colour', {
        off: true,
      }),
      control('Take it away', 'Take the thing chosen away (Delete)', 'thing-remove', {
        id: 'rb-thing-remove',
        off: true,
      }),
    ],
  },
  {
    key: 'sheet',
    words: 'Sheet',
    edits: true,
    row: [
      control('New sheet', 'Insert a sheet (Shift+F11)', 'sheet-add'),
      control('Make a copy', 'A copy of this sheet, after it', 'sheet-copy'),
      control('Rename', 'Rename this sheet', 'sheet-rename'),
      control('Move left', 'Move this sheet left', 'sheet-left'),
      control('Move right', 'Move this sheet right', 'sheet-right'),
      control('Paint tab…', "Paint this sheet's tab", 'tab-paint'),
      control('Hide sheet', 'Hide this sheet', 'sheet-hide'),
      control('Bring back a sheet…', 'Bring back a hidden sheet', 'sheet-unhide', {
        id: 'rb-sheet-unhide',
        opens: 'unhide',
      }),
      control('Delete sheet', 'Delete this sheet', 'sheet-delete'),
      '|',
      control('Rows above', 'Insert rows above the chosen cells', 'lines-rows-insert', { drawing: 'rowsAbove' }),
      control('Columns left', 'Insert columns to the left of the chosen cells', 'lines-cols-insert', {
        drawing: 'columnsLeft',
      }),
      control('Delete rows', 'Delete the chosen rows', 'lines-rows-delete', { drawing: 'rowsDelete' }),
      control('Delete columns', 'Delete the chosen columns', 'lines-cols-delete', { drawing: 'columnsDelete' }),
      '|',
      control('Row height…', "The chosen rows' height", 'rows-height', { id: 'rb-rows-height', opens: 'rowheight' }),
      control('Fit rows', 'Fit rows to their text', 'rows-fit'),
      control('Fit columns', 'Fit columns to their text', 'cols-fit', { id: 'rb-cols-fit' }),
      '|',
      control('Hide rows', 'Hide the chosen rows', 'rows-hide', { drawing: 'rowsHide' }),
      control('Bring back rows', 'Bring back the rows hidden among the chosen ones', 'rows-show', {
        drawing: 'rowsShow',
      }),
      control('Hide columns', 'Hide the chosen columns', 'cols-hide', { drawing: 'columnsHide' }),
      control('Bring back columns', 'Bring back the columns hidden among the chosen ones', 'cols-show', {
        drawing: 'columnsShow',
      }),
    ],
  },
  {
    key: 'tidy',
    words: 'Tidy',
    edits: true,
    row: [
      control('Sort A to Z', 'Sort A to Z', 'sort-az', { drawing: 'sortAz' }),
      control('Sort Z to A', 'Sort Z to A', 'sort-za', { drawing: 'sortZa' }),
      control('Sort…', 'Sort by more than one column', 'sort-open'),
      '|',
      control('Sift buttons', 'Sift buttons on or off (Ctrl+Shift+L)', 'sift-buttons', { drawing: 'funnel' }),
      control('Clear sift', 'Clear what is sifted', 'sift-clear', { drawing: 'funnelClear' }),
      '|',
      control('Entry rules…', 'What a cell may hold', 'rules-open'),
      control('Remove repeats…', 'Remove the rows that repeat', 'repeats-open'),
      control('Split text…', 'Split text over cells', 'split-open'),
      '|',
      control('Bundle rows', 'Bundle the chosen rows (Alt+Shift+Right)', 'bundle-rows'),
      control('Unbundle rows', 'Unbundle the chosen rows (Alt+Shift+Left)', 'unbundle-rows'),
      control('Bundle columns', 'Bundle the chosen columns', 'bundle-cols'),
      control('Unbundle columns', 'Unbundle the chosen columns', 'unbundle-cols'),
      control('Unbundle all', 'Unbundle everything on this sheet', 'unbundle-all'),
      '|',
      control('Totals for each group…', 'A total under each group', 'totals-open'),
      control('Take totals away', 'Take the group totals away', 'totals-remove'),
    ],
  },
  {
    key: 'paper',
    words: 'Paper',
    edits: false,
    row: [
      control('Paper…', 'Margins, the page, headers and footers, what prints', 'paper-open'),
      '|',
      control('Print chosen cells', 'Print only the chosen cells', 'print-area-set'),
      control('Print whole sheet', 'Print the whole sheet again', 'print-area-clear'),
      control('Repeat on every page…', 'Rows or columns on every page', 'paper-repeat'),
      '|',
      control('Break here', 'Put a page break here', 'break-put'),
      control('Take break away', 'Take this page break away', 'break-take'),
      control('Take all breaks away', 'Take every page break away', 'break-clear'),
      '|',
      control('See the pages…', 'See the pages (Ctrl+F2)', 'preview-open'),
      control('PDF copy…', 'Save a PDF copy', 'save-pdf'),
      control('Print…', 'Print (Ctrl+P)', 'print'),
    ],
  },
  {
    key: 'screen',
    words: 'Screen',
    edits: false,
    row: [
      control('Zoom out', 'Zoom out (Ctrl+Alt+-)', 'zoom-out', { drawing: 'zoomOut' }),
      control('100%', 'Back to 100%', 'zoom-100'),
      control('Zoom in', 'Zoom in (Ctrl+Alt+=)', 'zoom-in', { drawing: 'zoomIn' }),
      control('Zoom to chosen', 'Zoom to the chosen cells', 'zoom-fit'),
      '|',
      control('Pin top row', 'Pin the top row', 'pin-row'),
      control('Pin first column', 'Pin the first column', 'pin-col'),
      control('Pin here', 'Pin above and left of this cell', 'pin-here'),
      control('Unpin', 'Unpin rows and columns', 'unpin'),
      '|',
      control('Split here', 'Split the view here', 'split-here'),
      control('One view', 'One view again', 'unsplit'),
      '|',
      control('Cell lines', 'Cell lines on or off', 'gridlines'),
      control('Numbers and letters', 'Row numbers and column letters on or off', 'headings'),
      control('Page map', 'The sheet with its pages drawn over it', 'page-map'),
      '|',
      control('Full screen', 'Full screen (F11)', 'full-screen'),
      '|',
      control('Its macros…', "The workbook's macros, and their code — read only", 'macros-open', { id: 'rb-macros' }),
      control('Record what I do', "Write what you do next as a macro of this workbook's own", 'record-toggle', {
        id: 'rb-record',
      }),
    ],
  },
  {
    key: 'checks',
    words: 'Checks',
    edits: false,
    row: [
      control('Names…', "The workbook's names for cells: made, changed, taken away (Ctrl+F3)", 'names-open', {
        id: 'rb-names',
      }),
      '|',
      control('Show formulas', "Each cell's formula in place of its answer, and back (Ctrl+`)", 'show-formulas', {
        id: 'rb-show-formulas',
      }),
      '|',
      control(
        'What it reads',
        "Arrows from the cells the chosen cell's formula reads — press again from those to go a step further",
        'trace-reads',
        { id: 'rb-trace-reads' },
      ),
      control('What reads it', 'Arrows to the formulas that read the chosen cell', 'trace-readby', {
        id: 'rb-trace-readby',
      }),
      control('Take arrows away', 'Take the arrows away', 'trace-clear', { id: 'rb-trace-clear' }),
      '|',
      control(
        'Error checks…',
        'The cells on this sheet Excel would mark with its green triangle, in words',
        'checks-open',
        { id: 'rb-error-checks' },
      ),
      control('Step through…', "The chosen cell's formula worked out one piece at a time", 'stepper-open', {
        id: 'rb-stepper',
      }),
      '|',
      control('Watch list', 'Cells kept in view as you work — what each shows, and its formula', 'watch-toggle', {
        id: 'rb-watch',
      }),
      '|',
      control(
        'By hand',
        'Work things out by hand: answers wait until you work them out (F9) — for a big workbook. Kept in the file',
        'calc-by-hand',
        { id: 'rb-by-hand' },
      ),
      control('Work out now', 'Work everything out now (F9)', 'work-out-now', { id: 'rb-work-out' }),
    ],
  },
  {
    key: 'save',
    words: 'Save',
    edits: false,
    row: [
      control('Save', 'Save (Ctrl+S)', 'save', { id: 'rb-save', off: true }),
      control('Save as…', 'Save as (F12)', 'save-as'),
      list('Save a copy ▾', '', 'save-copy', 'rb-save-copy'),
      '|',
      control('Details…', 'Its title, author, tags', 'details-open'),
      control('Lock with a password…', 'A password to open it', 'lock-open'),
      control(
        'Lock sheet…',
        'Lock this sheet, so its locked cells cannot be changed — with a password, if you like',
        'lock-sheet-open',
        { id: 'rb-lock-sheet' },
      ),
      control(
        'Lock the tabs…',
        "Lock the workbook's tabs, so no sheet can be added, taken away, renamed, moved, hidden, shown or painted",
        'lock-book-open',
        { id: 'rb-lock-book' },
      ),
      list(
        'Cells when locked ▾',
        'Mark the chosen cells locked or not, and their formulas hidden or shown, for when the sheet is locked',
        'cell-locks',
        'rb-cell-locks',
      ),
      '|',
      control('New workbook…', 'New workbook (Ctrl+N)', 'new-workbook'),
      control('Open…', 'Open (Ctrl+O)', 'open-workbook'),
      control('Close workbook', 'Close workbook (Ctrl+W)', 'close-workbook'),
    ],
  },
  {
    key: 'books',
    words: 'Books',
    edits: true,
    row: [
      list('Minus in brackets ▾', 'Minus figures in brackets, as accounts show them', 'brackets', 'rb-brackets'),
      '|',
      control('VAT in and out…', 'Beside a column of amounts: the VAT added, or taken out', 'books-vat', {
        id: 'rb-vat',
        opens: 'vat',
      }),
      control(
        'Debits against credits',
        'Under the debits and the credits: their totals, the difference, and whether they agree',
        'books-balance',
        { id: 'rb-balance' },
      ),
      control(
        'Totals that cross-check',
        "Each row's total beside it, each column's under it — and whether the two ways agree",
        'books-cross',
        { id: 'rb-cross' },
      ),
      control('Two lists matched…', 'Beside each of one list: whether it is in another', 'books-match', {
        id: 'rb-match',
        opens: 'match',
      }),
      '|',
      control('Owed by how late…', 'Beside unpaid invoices: what is owed, by how late, as at a date', 'books-aged', {
        id: 'rb-aged',
        opens: 'aged',
      }),
      control('Depreciation…', "An asset's worth, year by year, at the cell chosen", 'books-depreciation', {
        id: 'rb-depreciation',
        opens: 'depreciation',
      }),
    ],
  },
  {
    key: 'money',
    words: 'Money',
    edits: true,
    row: [
      control(
        'Loan schedule…',
        "A loan's months — what is owed, the interest, what is paid off — at the cell chosen",
        'money-loan',
        { id: 'rb-loan', opens: 'loan' },
      ),
      control(
        'Budget against actual',
        'Beside a budget and what was spent: the difference, the share of the budget, and the totals',
        'money-budget',
        { id: 'rb-budget' },
      ),
      control('Break-even…', 'How many must sell to cover the fixed costs, at the cell chosen', 'money-breakeven', {
        id: 'rb-breakeven',
        opens: 'breakeven',
      }),
      '|',
      control(
        'Discounted cash flow…',
        "Beside a column of cash flows, one a period: each one's discount factor and what it is worth today, and the net present value",
        'money-dcf',
        { id: 'rb-dcf', opens: 'dcf' },
      ),
      control(
        'Best, base and worst…',
        'Beside a column of figures: each one in a worst and a best case — money in moved by the percentage, money out (minus) the other way — at percentages kept in cells to change, and the totals',
        'money-cases',
        { id: 'rb-cases', opens: 'cases' },
      ),
      control(
        'What a figure would have to be…',
        'The figure a cell would have to hold for the formula chosen to come to the figure you give — written into that cell',
        'money-seek',
        { id: 'rb-seek', opens: 'seek' },
      ),
      control(
        'What-if table…',
        "Choose a block: formulas along its top row (or first column), figures down its first column (or top row). Each cell of the rest is a formula's answer with that figure tried in your input cell",
        'money-whatif',
        { id: 'rb-whatif', opens: 'whatif' },
      ),
      control(
        'Cases…',
        'Saved cases: sets of figures for the cells chosen — a low case, a high case — kept with the sheet, and put back into the cells when shown',
        'cases-open',
        { id: 'rb-cases-saved' },
      ),
    ],
  },
  {
    key: 'numbers',
    words: 'Numbers',
    edits: true,
    row: [
      control('Totals by group', 'Beside a list: each group once, its total and how many', 'numbers-groups', {
        id: 'rb-groups',
      }),
      list('Tidy the words ▾', 'Beside a column of words: the same words tidied', 'text-how', 'rb-text'),
      control('Look up in another list…', 'Beside each: what another list says for it', 'numbers-lookup', {
        id: 'rb-lookup',
        opens: 'lookup',
      }),
      '|',
      control(
        'Quick figures',
        'Beside the figures: how many, the total, the average, the smallest, the largest, the middle',
        'numbers-figures',
        { id: 'rb-figures' },
      ),
      control(
        'Rank and running total',
        "Beside a column of figures: each one's place, and the total so far",
        'numbers-rank',
        { id: 'rb-rank' },
      ),
      '|',
      control('Mark the repeats', 'Beside a column: Repeat where a value came before', 'numbers-repeats', {
        id: 'rb-repeats-mark',
      }),
      control('Remove repeats…', 'Take the rows that repeat out', 'repeats-open'),
    ],
  },
];
