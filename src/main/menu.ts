/**
 * The application menu. An item has no doing of its own: it sends the page the same action that a button on the page
 * carries.
 */
import type { ActionName } from '../bridge/actions.ts';
import { inExcel } from '../bridge/excelwords.ts';
import type { DesktopWindow, Menu, MenuEntry } from '../desktop/types.ts';

export type MenuOptions = {
  /** Sends the action to the page. */
  readonly command: (action: ActionName) => void;
  /** A workbook is open. */
  readonly hasWorkbook?: () => boolean;
  /** This copy is one that Windows lists among its default apps. */
  readonly canBeChosen?: () => boolean;
};

const LINE: MenuEntry = { kind: 'separator' };

export function template({ command, hasWorkbook = () => false, canBeChosen = () => false }: MenuOptions): Menu {
  const open = hasWorkbook();
  const entry = (label: string, action: ActionName, key: string | null, enabled: boolean): MenuEntry => ({
    kind: 'item',
    label,
    key,
    tip: inExcel(action),
    enabled,
    choose: () => command(action),
  });
  const always = (label: string, action: ActionName, key: string | null = null) => entry(label, action, key, true);
  const item = (label: string, action: ActionName, key: string | null = null) => entry(label, action, key, open);
  const submenu = (label: string, enabled: boolean, entries: Menu, tip?: string): MenuEntry => {
    return { kind: 'submenu', label, tip, enabled, entries };
  };
  const menu = (label: string, entries: Menu) => submenu(label, true, entries);
  const group = (label: string, entries: Menu, tip?: string) => submenu(label, open, entries, tip);

  return [
    menu('File', [
      always('New workbook…', 'new-workbook', 'Ctrl+N'),
      always('Open…', 'open-workbook', 'Ctrl+O'),
      item('Save', 'save', 'Ctrl+S'),
      item('Save as…', 'save-as', 'F12'),
      group('Save a copy as', [
        item('A workbook…', 'save-copy', 'Ctrl+Shift+S'),
        LINE,
        item('This sheet as CSV (UTF-8)…', 'save-copy-csv8'),
        item('This sheet as CSV (Windows letters)…', 'save-copy-csv'),
        item('This sheet as text, tabs between…', 'save-copy-tab'),
        item('This sheet as Unicode text…', 'save-copy-utf16'),
      ]),
      item('Details…', 'details-open'),
      item('Lock with a password…', 'lock-open'),
      LINE,
      item('See the pages…', 'preview-open', 'Ctrl+F2'),
      item('Save a PDF copy…', 'save-pdf'),
      item('Print…', 'print', 'Ctrl+P'),
      LINE,
      item('Close workbook', 'close-workbook', 'Ctrl+W'),
      ...(canBeChosen() ? [LINE, always('Open spreadsheets with Calvora…', 'default-choose')] : []),
      { kind: 'role', label: 'Quit', role: 'quit' },
    ]),
    menu('Edit', [
      item('Undo', 'undo', 'Ctrl+Z'),
      item('Redo', 'redo', 'Ctrl+Y'),
      LINE,
      { kind: 'role', label: 'Cut', role: 'cut' },
      { kind: 'role', label: 'Copy', role: 'copy' },
      { kind: 'role', label: 'Paste', role: 'paste' },
      group(
        'Paste as',
        [
          item('Values only', 'paste-values', 'Ctrl+Shift+V'),
          item('Formats only', 'paste-formats'),
          item('Formulas only', 'paste-formulas'),
          item('Rows and columns swapped', 'paste-transposed'),
        ],
        inExcel('paste-as'),
      ),
      always('Select all', 'select-all', 'Ctrl+A'),
      item('Empty the chosen cells', 'empty'),
      item('Fill down', 'fill-down', 'Ctrl+D'),
      item('Fill right', 'fill-right', 'Ctrl+R'),
      item('Quick total', 'quick-total', 'Alt+='),
      item('Link…', 'link-open', 'Ctrl+K'),
      item('Note…', 'note-open', 'Shift+F2'),
      item('Comment…', 'comment-open', 'Ctrl+Shift+F2'),
      LINE,
      item('Find…', 'find', 'Ctrl+F'),
    ]),
    menu('Add', [
      item('Picture…', 'picture-in'),
      menu('Shape', [
        item('Box', 'shape-box'),
        item('Rounded box', 'shape-rounded'),
        item('Oval', 'shape-oval'),
        item('Triangle', 'shape-triangle'),
        item('Arrow', 'shape-arrow'),
      ]),
      item('Word box…', 'wordbox-open'),
      menu('Chart', [
        item('Columns', 'chart-column'),
        item('Stacked columns', 'chart-column-stacked'),
        item('Bars', 'chart-bar'),
        item('Line', 'chart-line'),
        item('Line with dots', 'chart-line-markers'),
        item('Area', 'chart-area'),
        item('Pie', 'chart-pie'),
        item('Ring', 'chart-doughnut'),
      ]),
      item('Summary table…', 'summary-open'),
      item('Character…', 'chars-open'),
      item('Tick box', 'ticks-on'),
    ]),
    menu('Format', [
      item('Bold', 'fmt-bold', 'Ctrl+B'),
      item('Italic', 'fmt-italic', 'Ctrl+I'),
      item('Underline', 'fmt-underline', 'Ctrl+U'),
      item('Strikethrough', 'fmt-strike', 'Ctrl+5'),
      item('Raised text', 'fmt-raise'),
      item('Lowered text', 'fmt-lower'),
      LINE,
      group('Place in cell', [
        item('Along the left', 'fmt-left'),
        item('In the middle', 'fmt-centre'),
        item('Along the right', 'fmt-right'),
        LINE,
        item('At the top', 'fmt-top'),
        item('Halfway up', 'fmt-middle'),
        item('At the bottom', 'fmt-bottom'),
        LINE,
        item('Indent further', 'fmt-indent-more'),
        item('Indent less', 'fmt-indent-less'),
        item('Shrink to fit', 'fmt-shrink'),
        item('Wrap onto lines', 'fmt-wrap'),
        LINE,
        item('Turn up', 'fmt-turn-up'),
        item('Turn down', 'fmt-turn-down'),
        item('Slant up', 'fmt-turn-slant'),
        item('Not turned', 'fmt-turn-none'),
      ]),
      item('Cell look…', 'looks-open', 'Ctrl+1'),
      item('One more decimal place', 'fmt-places-more'),
      item('One fewer decimal place', 'fmt-places-fewer'),
      item('Lines…', 'fmt-lines'),
      item('Clear the looks', 'fmt-clear'),
      LINE,
      group(
        'Join cells',
        [
          item('Join and centre', 'fmt-join-centre'),
          item('Join into one cell', 'fmt-join'),
          item('Join each row', 'fmt-join-across'),
          item('Separate joined cells', 'fmt-separate'),
        ],
        inExcel('join'),
      ),
      group('Rows', [
        item('Row height…', 'rows-height'),
        item('Fit rows to their text', 'rows-fit'),
        item('Hide rows', 'rows-hide'),
        item('Bring back rows', 'rows-show'),
      ]),
      group('Columns', [
        item('Fit columns to their text', 'cols-fit'),
        item('Hide columns', 'cols-hide'),
        item('Bring back columns', 'cols-show'),
      ]),
      group('Sheet', [item('Hide this sheet', 'sheet-hide'), item('Bring back a sheet…', 'sheet-unhide')]),
      LINE,
      item('Column width…', 'fmt-width'),
    ]),
    menu('Sheet', [
      item('Insert a sheet', 'sheet-add', 'Shift+F11'),
      item('Rename this sheet', 'sheet-rename'),
      item('Move this sheet left', 'sheet-left'),
      item('Move this sheet right', 'sheet-right'),
      item('Paint this tab…', 'tab-paint'),
      LINE,
      item('Delete this sheet', 'sheet-delete'),
      LINE,
      item('Lock or unlock this sheet…', 'lock-sheet-open'),
      item('Lock or unlock the tabs…', 'lock-book-open'),
      LINE,
      item('Insert rows above', 'lines-rows-insert'),
      item('Insert columns to the left', 'lines-cols-insert'),
      item('Delete rows', 'lines-rows-delete'),
      item('Delete columns', 'lines-cols-delete'),
    ]),
    menu('Tidy', [
      item('Sort A to Z', 'sort-az'),
      item('Sort Z to A', 'sort-za'),
      item('Sort…', 'sort-open'),
      LINE,
      item('Sift buttons on or off', 'sift-buttons', 'Ctrl+Shift+L'),
      item('Clear what is sifted', 'sift-clear'),
      LINE,
      item('Entry rules…', 'rules-open'),
      item('Remove repeats…', 'repeats-open'),
      item('Split text…', 'split-open'),
      LINE,
      item('Bundle rows', 'bundle-rows', 'Alt+Shift+Right'),
      item('Unbundle rows', 'unbundle-rows', 'Alt+Shift+Left'),
      item('Bundle columns', 'bundle-cols'),
      item('Unbundle columns', 'unbundle-cols'),
      item('Unbundle everything', 'unbundle-all'),
      item('Fold or open the bundle', 'bundle-fold'),
      LINE,
      item('Totals for each group…', 'totals-open'),
      item('Take the totals away', 'totals-remove'),
    ]),
    menu('Checks', [
      item('Names…', 'names-open', 'Ctrl+F3'),
      LINE,
      item('Show formulas on or off', 'show-formulas', 'Ctrl+`'),
      LINE,
      item('Show what it reads', 'trace-reads'),
      item('Show what reads it', 'trace-readby'),
      item('Take the arrows away', 'trace-clear'),
      LINE,
      item('Error checks…', 'checks-open'),
      item('Step through…', 'stepper-open'),
      LINE,
      item('Watch list on or off', 'watch-toggle'),
      item('Work backwards…', 'money-seek'),
      item('What-if table…', 'money-whatif'),
      item('Saved cases…', 'cases-open'),
      LINE,
      item('Work out by hand, or as you go', 'calc-by-hand'),
      item('Work out now', 'work-out-now', 'F9'),
    ]),
    menu('Paper', [
      item('Paper…', 'paper-open'),
      LINE,
      item('Print only the chosen cells', 'print-area-set'),
      item('Print the whole sheet again', 'print-area-clear'),
      item('Repeat on every page…', 'paper-repeat'),
      LINE,
      item('Put a page break here', 'break-put'),
      item('Take this page break away', 'break-take'),
      item('Take every page break away', 'break-clear'),
    ]),
    menu('View', [
      item('Zoom in', 'zoom-in', 'Ctrl+Alt+='),
      item('Zoom out', 'zoom-out', 'Ctrl+Alt+-'),
      item('Back to 100%', 'zoom-100'),
      item('Zoom to the chosen cells', 'zoom-fit'),
      LINE,
      item('Pin the top row', 'pin-row'),
      item('Pin the first column', 'pin-col'),
      item('Pin above and left of this cell', 'pin-here'),
      item('Unpin rows and columns', 'unpin'),
      LINE,
      item('Split the view here', 'split-here'),
      item('One view again', 'unsplit'),
      LINE,
      item('Cell lines on or off', 'gridlines'),
      item('Row numbers and column letters on or off', 'headings'),
      LINE,
      item('Page map on or off', 'page-map'),
      LINE,
      always('Full screen', 'full-screen', 'F11'),
    ]),
    menu('Help', [always('About this build', 'about')]),
  ];
}

/** Replaces the window's menu. */
export function installMenu(window: Pick<DesktopWindow, 'setMenu'>, options: MenuOptions): void {
  window.setMenu(template(options));
}
