/** What Excel calls the commands that have another name here: the second line of a button's tip, and a menu item's tip. */
import type { ActionName } from './actions.ts';

/** By action, and by list where a button opens one. */
const WORDS: { readonly [What in ActionName | 'join']?: string } = {
  'copy-look': 'Format painter',
  'looks-open': 'Format cells',
  'fmt-clear': 'Clear formats',
  'fmt-lines': 'Borders',
  'quick-total': 'AutoSum',
  join: 'Merge',
  'fmt-join-centre': 'Merge & centre',
  'fmt-join': 'Merge cells',
  'fmt-join-across': 'Merge across',
  'fmt-separate': 'Unmerge cells',

  'summary-open': 'PivotTable',
  'wordbox-open': 'Text box',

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

  'paper-open': 'Page setup',
  'paper-repeat': 'Print titles',
  'print-area-set': 'Set print area',
  'print-area-clear': 'Clear print area',

  'pin-row': 'Freeze top row',
  'pin-col': 'Freeze first column',
  'pin-here': 'Freeze panes',
  unpin: 'Unfreeze panes',
  'page-map': 'Page break preview',

  'trace-reads': 'Trace precedents',
  'trace-readby': 'Trace dependents',
  'stepper-open': 'Evaluate formula',
  'money-seek': 'Goal seek',
  'money-whatif': 'Data table',
  'cases-open': 'Scenario manager',

  'lock-sheet-open': 'Protect sheet',
  'lock-book-open': 'Protect workbook',
};

export function inExcel(what: string): string | undefined {
  const word = Object.hasOwn(WORDS, what) ? WORDS[what as keyof typeof WORDS] : undefined;
  return word && `In Excel: ${word}`;
}
