/** What Excel calls the commands that have another name here: the second line of a button's tip, and a menu item's tip. */
import type { ActionName } from './actions.ts';

/** The lists of the tab rows that are no command by themselves. */
type ListWord = 'paste-as' | 'join' | 'shapes' | 'charts' | 'cell-locks' | 'thing-colour' | 'place';
/** What a command does while a sheet is locked, where Excel has a word of its own for it. */
type BackWord = 'unlock-sheet';

/** By action, and by list where a button opens one. What Excel calls the same has no line. */
const WORDS: { readonly [What in ActionName | ListWord | BackWord]?: string } = {
  // Looks
  'copy-look': 'Format painter',
  'looks-open': 'Format cells',
  'fmt-clear': 'Clear formats',
  'fmt-raise': 'Superscript',
  'fmt-lower': 'Subscript',
  'fmt-left': 'Align left',
  'fmt-centre': 'Centre',
  'fmt-right': 'Align right',
  'fmt-top': 'Top align',
  'fmt-middle': 'Middle align',
  'fmt-bottom': 'Bottom align',
  'fmt-wrap': 'Wrap text',
  'fmt-indent-more': 'Increase indent',
  'fmt-indent-less': 'Decrease indent',
  'fmt-turn-up': 'Rotate text up',
  'fmt-turn-down': 'Rotate text down',
  'fmt-turn-slant': 'Angle counterclockwise',
  place: 'Alignment and orientation',
  'fmt-lines': 'Borders',
  'fmt-colours': 'Font colour',
  'fmt-fills': 'Fill colour',
  'fmt-places-more': 'Increase decimal',
  'fmt-places-fewer': 'Decrease decimal',
  join: 'Merge',
  'fmt-join-centre': 'Merge & centre',
  'fmt-join': 'Merge cells',
  'fmt-join-across': 'Merge across',
  'fmt-separate': 'Unmerge cells',

  // Cells, rows and columns
  'quick-total': 'AutoSum',
  empty: 'Clear contents',
  'paste-as': 'Paste special',
  'paste-values': 'Paste special, Values',
  'paste-formats': 'Paste special, Formats',
  'paste-formulas': 'Paste special, Formulas',
  'paste-transposed': 'Paste special, Transpose',
  'lines-rows-insert': 'Insert sheet rows',
  'lines-cols-insert': 'Insert sheet columns',
  'lines-rows-delete': 'Delete sheet rows',
  'lines-cols-delete': 'Delete sheet columns',
  'rows-fit': 'AutoFit row height',
  'cols-fit': 'AutoFit column width',
  'rows-show': 'Unhide rows',
  'cols-show': 'Unhide columns',

  // Sheets
  'sheet-copy': 'Move or copy',
  'sheet-left': 'Move or copy',
  'sheet-right': 'Move or copy',
  'sheet-unhide': 'Unhide sheet',
  'tab-paint': 'Tab colour',

  // What is put on a sheet
  'summary-open': 'PivotTable',
  'summary-renew': 'Refresh',
  'wordbox-open': 'Text box',
  'chars-open': 'Symbol',
  'ticks-on': 'Checkbox',
  shapes: 'Shapes',
  charts: 'Insert chart',
  'thing-words': 'Edit text',
  'thing-colour': 'Shape fill',
  'comment-open': 'New comment',
  'note-open': 'New note',
  'link-open': 'Hyperlink',

  // Lists
  'sort-open': 'Custom sort',
  'sift-open': 'Filter',
  'sift-buttons': 'Filter',
  'sift-clear': 'Clear filter',
  'rules-open': 'Data validation',
  'repeats-open': 'Remove duplicates',
  'split-open': 'Text to columns',
  'bundle-rows': 'Group',
  'bundle-cols': 'Group',
  'unbundle-rows': 'Ungroup',
  'unbundle-cols': 'Ungroup',
  'unbundle-all': 'Clear outline',
  'bundle-fold': 'Show or hide detail',
  'totals-open': 'Subtotal',
  'totals-remove': 'Subtotal, Remove all',

  // Paper
  'paper-open': 'Page setup',
  'paper-repeat': 'Print titles',
  'print-area-set': 'Set print area',
  'print-area-clear': 'Clear print area',
  'break-put': 'Insert page break',
  'break-take': 'Remove page break',
  'break-clear': 'Reset all page breaks',
  'preview-open': 'Print preview',
  'save-pdf': 'Create PDF',

  // The view
  'zoom-fit': 'Zoom to selection',
  'pin-row': 'Freeze top row',
  'pin-col': 'Freeze first column',
  'pin-here': 'Freeze panes',
  unpin: 'Unfreeze panes',
  'split-here': 'Split',
  unsplit: 'Remove split',
  gridlines: 'Gridlines',
  headings: 'Headings',
  'page-map': 'Page break preview',
  'record-toggle': 'Record macro',

  // Checks and working out
  'names-open': 'Name manager',
  'trace-reads': 'Trace precedents',
  'trace-readby': 'Trace dependents',
  'trace-clear': 'Remove arrows',
  'checks-open': 'Error checking',
  'stepper-open': 'Evaluate formula',
  'watch-toggle': 'Watch window',
  'calc-by-hand': 'Manual calculation',
  'work-out-now': 'Calculate now',
  'money-seek': 'Goal seek',
  'money-whatif': 'Data table',
  'cases-open': 'Scenario manager',

  // The file
  'details-open': 'Properties',
  'lock-open': 'Encrypt with password',
  'lock-sheet-open': 'Protect sheet',
  'unlock-sheet': 'Unprotect sheet',
  'lock-book-open': 'Protect workbook',
  'cell-locks': 'Format cells, Protection',
};

export function inExcel(what: string): string | undefined {
  const word = Object.hasOwn(WORDS, what) ? WORDS[what as keyof typeof WORDS] : undefined;
  return word && `In Excel: ${word}`;
}

/** A button's tip: what it does, and under it what Excel calls that. */
export function tipWithExcel(tip: string, what: string): string {
  const known = inExcel(what);
  return known ? `${tip}\n${known}` : tip;
}
