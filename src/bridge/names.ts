/**
 * The names by which the page's elements are found: by the page itself, by its style sheet, and by the checks that drive
 * the window as a person would. They are part of the page's interface and change only together with those checks.
 * Their types keep a misspelt name from compiling.
 */

const BARS = [
  'cv-bars',
  'book-head',
  'bar-context',
  'go-home',
  'book-title',
  'book-state',
  'book-why',
  'book-fonts',
  'book-left',
  'save',
  'show-changes',
  'ribbon-tabs',
  'ribbon-tuck',
  'format-bar',
  'ribbon-edit',
  'ribbon-add',
  'ribbon-sheet',
  'ribbon-tidy',
  'ribbon-paper',
  'ribbon-screen',
  'ribbon-checks',
  'ribbon-save',
  'ribbon-books',
  'ribbon-money',
  'ribbon-numbers',
  'tab-cells',
  'tab-edit',
  'tab-add',
  'tab-sheet',
  'tab-tidy',
  'tab-paper',
  'tab-screen',
  'tab-checks',
  'tab-save',
  'tab-books',
  'tab-money',
  'tab-numbers',
] as const;

const FORMAT_BAR = [
  'fmt-font',
  'fmt-size',
  'fmt-bold',
  'fmt-italic',
  'fmt-underline',
  'fmt-strike',
  'fmt-raise',
  'fmt-lower',
  'fmt-left',
  'fmt-centre',
  'fmt-right',
  'fmt-wrap',
  'fmt-indent-more',
  'fmt-indent-less',
  'fmt-lines',
  'fmt-colours',
  'fmt-colour-now',
  'fmt-fills',
  'fmt-fill-now',
  'fmt-number',
  'fmt-places-more',
  'fmt-places-fewer',
  'fmt-width',
  'copy-look',
  'quick-total',
  'fmt-menu',
  'fmt-width-input',
  'fmt-height-input',
] as const;

const ROW_BUTTONS = [
  'rb-aged',
  'rb-balance',
  'rb-brackets',
  'rb-breakeven',
  'rb-budget',
  'rb-by-hand',
  'rb-cases',
  'rb-cases-saved',
  'rb-cell-locks',
  'rb-chars',
  'rb-chart',
  'rb-clear-looks',
  'rb-comment',
  'rb-copy',
  'rb-cross',
  'rb-cut',
  'rb-dcf',
  'rb-depreciation',
  'rb-empty',
  'rb-error-checks',
  'rb-figures',
  'rb-fill-down',
  'rb-fill-right',
  'rb-find',
  'rb-groups',
  'rb-join',
  'rb-link',
  'rb-loan',
  'rb-lock-book',
  'rb-lock-sheet',
  'rb-looks',
  'rb-lookup',
  'rb-macros',
  'rb-match',
  'rb-names',
  'rb-note',
  'rb-paste',
  'rb-paste-as',
  'rb-picture',
  'rb-place',
  'rb-rank',
  'rb-record',
  'rb-redo',
  'rb-repeats-mark',
  'rb-rows-height',
  'rb-cols-fit',
  'rb-save',
  'rb-save-copy',
  'rb-seek',
  'rb-select-all',
  'rb-shape',
  'rb-sheet-unhide',
  'rb-show-formulas',
  'rb-stepper',
  'rb-summary',
  'rb-text',
  'rb-thing-colour',
  'rb-thing-remove',
  'rb-thing-words',
  'rb-ticks',
  'rb-trace-clear',
  'rb-trace-readby',
  'rb-trace-reads',
  'rb-undo',
  'rb-vat',
  'rb-watch',
  'rb-whatif',
  'rb-wordbox',
  'rb-work-out',
] as const;

const TOOL_BOXES = [
  'books-vat-rate',
  'books-match-in',
  'books-as-at',
  'books-dep-cost',
  'books-dep-life',
  'books-dep-left',
  'books-dep-method',
  'books-dep-rate',
  'money-loan-borrowed',
  'money-loan-rate',
  'money-loan-years',
  'money-be-fixed',
  'money-be-price',
  'money-be-each',
  'money-dcf-rate',
  'money-dcf-first',
  'money-cases-worst',
  'money-cases-best',
  'money-seek-goal',
  'money-seek-changing',
  'money-whatif-top',
  'money-whatif-side',
  'numbers-look-from',
  'numbers-look-col',
] as const;

const START = [
  'start',
  'open-workbook',
  'recent',
  'recent-empty',
  'refusal',
  'refusal-text',
  'refusal-close',
  'default-ask',
  'start-cards',
  'start-recent',
  'open-gallery',
  'gallery-teaser',
  'waiting',
  'waiting-list',
  'close-about',
] as const;

const SHEET = [
  'book',
  'grid',
  'book-body',
  'cell-spoken',
  'sheet-message',
  'cellbar',
  'cellbar-ref',
  'cellbar-text',
  'cellbar-input',
  'cellbar-paint',
  'cellbar-edit',
  'cellbar-more',
  'cellbar-extra',
  'cellbar-words',
  'open-link',
  'cell-editor',
  'cell-editor-paint',
  'edit-mode',
  'edit-note',
  'edit-note-text',
  'note-close',
  'note-save-copy',
  'note-save-as',
  'fn-pop',
  'fn-list',
  'fn-about',
  'fn-hint',
  'watch',
  'pick-arrow',
  'pick-menu',
  'rule-prompt',
  'cell-carries',
  'lines-menu',
  'find-bar',
  'find-input',
  'find-count',
  'changes',
  'changes-list',
  'changes-empty',
  'undo-all',
  'changes-recalc',
] as const;

const FOOT = [
  'sheet-kept',
  'sheet-lock-said',
  'calc-state',
  'not-kept',
  'outdated',
  'at-work',
  'sheet-tabs',
  'sheet-line',
  'sheet-add',
  'sheet-hidden',
  'tab-menu',
  'tab-rename',
  'tab-steps',
  'tabs-back',
  'tabs-on',
  'totals',
  'zoom-box',
  'zoom-value',
] as const;

/**
 * The page's windows, and what stands in each: a part's id is its window's, a hyphen and the part's. What a window makes
 * one of for every row is written with a `${number}`. Some windows share parts, and some parts stand in no window: those
 * have a beginning of their own.
 */
type Parts = {
  about: 'title' | 'rows';
  update: 'line' | 'actions' | 'on-close' | 'on-close-row';
  'template-gallery': never;
  gallery: 'title' | 'search' | 'designs' | 'cats' | 'grid' | 'count' | 'close';
  looks:
    | 'title'
    | 'tabs'
    | 'body'
    | 'cancel'
    | 'apply'
    | 'number'
    | 'code'
    | 'h'
    | 'v'
    | 'indent'
    | 'shrink'
    | 'wrap'
    | 'turn'
    | 'font'
    | 'size'
    | 'bold'
    | 'italic'
    | 'underline'
    | 'strike'
    | 'raise'
    | 'colours'
    | 'line-style'
    | 'line-colour'
    | 'sides'
    | 'lines-said'
    | 'fills'
    | 'said';
  details:
    | 'head'
    | 'why'
    | 'body'
    | 'stamps'
    | 'said'
    | 'cancel'
    | 'apply'
    | 'title'
    | 'subject'
    | 'author'
    | 'tags'
    | 'category'
    | 'comments'
    | 'status'
    | 'manager'
    | 'company';
  names:
    | 'head'
    | 'why'
    | 'none'
    | 'list'
    | 'name'
    | 'text'
    | 'scope'
    | 'note'
    | 'said'
    | 'close'
    | 'remove'
    | 'new'
    | 'keep';
  macros: 'head' | 'why' | 'list' | 'code' | 'said' | 'close' | 'run';
  cases:
    | 'head'
    | 'why'
    | 'none'
    | 'list'
    | 'name'
    | 'cells'
    | 'figures'
    | 'note'
    | 'help'
    | 'said'
    | 'close'
    | 'remove'
    | 'new'
    | 'show'
    | 'keep';
  linker:
    | 'head'
    | 'why'
    | 'cells'
    | 'address'
    | 'place'
    | 'words'
    | 'tip'
    | 'help'
    | 'said'
    | 'close'
    | 'remove'
    | 'keep';
  noter: 'head' | 'why' | 'cell' | 'words' | 'shown' | 'said' | 'close' | 'remove' | 'keep';
  threader: 'head' | 'why' | 'cell' | 'list' | 'label' | 'words' | 'said' | 'close' | 'resolve' | 'post';
  worder: 'head' | 'why' | 'what' | 'words' | 'said' | 'close' | 'keep';
  locker:
    | 'head'
    | 'what'
    | 'password-label'
    | 'password'
    | 'again-label'
    | 'again'
    | 'sheet-only'
    | 'select'
    | 'allow'
    | 'said'
    | 'close'
    | 'keep';
  summarer: 'head' | 'what' | 'down' | 'inner' | 'across' | 'value' | 'how' | 'said' | 'close' | 'make';
  chars: 'head' | 'what' | 'list' | 'code' | 'said' | 'close' | 'put';
  watch: 'add' | 'close' | 'empty' | 'list';
  stepper: 'head' | 'where' | 'formula' | 'said' | 'again' | 'close' | 'next';
  checks: 'head' | 'said' | 'list' | 'close';
  paper:
    | 'head'
    | 'why'
    | 'tabs'
    | 'body'
    | 'cancel'
    | 'apply'
    | 'size'
    | 'orientation'
    | 'sizing'
    | 'scale'
    | 'wide'
    | 'tall'
    | 'first'
    | 'order'
    | `margin-${'top' | 'bottom' | 'left' | 'right' | 'header' | 'footer'}`
    | 'centre-across'
    | 'centre-down'
    | `${PageText}${'' | '-left' | '-centre' | '-right'}`
    | 'codes'
    | 'first-page'
    | 'odd-even'
    | 'scale-with'
    | 'align'
    | 'area'
    | 'rows'
    | 'cols'
    | 'gridlines'
    | 'headings'
    | 'bw'
    | 'draft'
    | 'notes'
    | 'errors';
  preview: 'head' | 'count' | 'stage' | 'note' | 'back' | 'next' | 'close' | 'pdf' | 'print';
  sift: 'arrows' | 'menu' | 'colours' | 'op' | 'val' | 'join' | 'op2' | 'val2' | 'values';
  tidy:
    | 'title'
    | 'about'
    | 'tabs'
    | 'body'
    | 'said'
    | 'extra'
    | 'cancel'
    | 'apply'
    | 'headings'
    | `${'key' | 'order' | 'col' | 'kind'}-${number}`
    | 'case'
    | 'by'
    | 'tab'
    | 'semicolon'
    | 'comma'
    | 'space'
    | 'other'
    | 'runs'
    | 'quote'
    | 'widths'
    | 'preview'
    | 'dest'
    | 'decimal'
    | 'thousands'
    | 'minus'
    | 'fn'
    | 'replace'
    | 'below'
    | 'pages';
  rule:
    | 'type'
    | 'op'
    | 'value1'
    | 'value2'
    | 'arrow'
    | 'blank'
    | 'show-input'
    | 'message-title'
    | 'message'
    | 'show-error'
    | 'style'
    | 'error-title'
    | 'error';
};

type PageText = `${'odd' | 'even' | 'first'}${'Header' | 'Footer'}`;

export type WindowId = Exclude<keyof Parts, 'gallery' | 'update' | 'rule' | 'sift' | 'watch'>;

type PartId = { readonly [Id in keyof Parts]: `${Id}-${Parts[Id]}` }[keyof Parts];

const ELEMENT_IDS = [...START, ...BARS, ...FORMAT_BAR, ...ROW_BUTTONS, ...TOOL_BOXES, ...SHEET, ...FOOT] as const;

/** Every id the page looks an element up by. */
export type ElementId = (typeof ELEMENT_IDS)[number] | WindowId | PartId;

/** The class names of what the grid draws. */
const GRID_CLASSES = [
  'g-main',
  'g-top',
  'g-left',
  'g-frozen',
  'g-rowhead',
  'g-colhead',
  'g-head',
  'g-head-whole',
  'g-cell',
  'g-txt',
  'g-bar-room',
  'g-bar',
  'g-bar-axis',
  'g-icon',
  'g-spark',
  'g-note',
  'g-sel',
  'g-range-tint',
  'g-fill-handle',
  'g-copied',
  'g-ref',
  'g-thing',
  'g-pic',
  'g-chart',
  'g-held',
  'g-held-label',
] as const;

export type GridClass = (typeof GRID_CLASSES)[number];
