/**
 * What stands before a sheet is written: whether its cells may be written at all, what the file has at a place, and
 * the small marks of a whole sheet that go with cells (the dimension, the row hints, the tab in front, a blank sheet).
 */

import { areaText, blockAround, oneCell } from '../read/areas.ts';
import { columnAt, firstColumnFrom, firstRowFrom } from '../read/ordered.ts';
import { cellsOf, parseRange } from '../read/sheet.ts';
import { findTag, flagAttr, numberAttr } from '../read/tags.ts';
import type { Area, CellRecord, RowEntry, ScannedSheet } from '../read/types.ts';
import { isIgnorable } from './namespaces.ts';
import { afterName, attrsMarkup, attrValueSpan, escapeText, prefixOf, tagWithAttr, tagWithNew } from './splice.ts';
import type { CellFinding, Splice } from './types.ts';

const NO_TABLE = 'This sheet has no cell table in it, so nothing can be typed into it here.';
const PREFIXED =
  'This sheet was written by a program that names its parts differently from Excel. ' +
  'It is shown, but this app will not type into it.';
const UNNUMBERED_ROWS =
  'This sheet was written by a program that leaves out row numbers, so a row typed into it could move the rows ' +
  'after it. It is shown, but this app will not type into it.';
const UNORDERED_ROWS =
  'This sheet was written by a program that leaves its rows out of order, so a value typed into it could go to the ' +
  'wrong row. It is shown, but this app will not type into it.';
const UNNAMED_CELLS =
  'This row was written without cell addresses, so a value typed into it could move the cells beside it. ' +
  'It is shown, but this app will not type into it.';

/** Why nothing is written into a row whose cells cannot be told apart for certain. */
export const misplacedCells = (row: string): string =>
  `${row} was written with a cell twice, out of order or inside something else, so a change there could go to the wrong ` +
  'one. It is shown, but this app does not change it.';

/** What `editable` answered for a scan, for as long as the scan is kept: it is asked at every key press. */
const answers = new WeakMap<ScannedSheet, { readonly problem: string | null }>();

/** Why cells of this sheet cannot be written, or null when they can. `scan` is the scan of `text`. */
export function editable(text: string, scan: ScannedSheet): string | null {
  const known = answers.get(scan);
  if (known) return known.problem;
  const problem = sheetProblem(text, scan);
  answers.set(scan, { problem });
  return problem;
}

function sheetProblem(text: string, scan: ScannedSheet): string | null {
  const table = findTag(text, 'sheetData');
  if (!table) return NO_TABLE;
  if (table.name !== 'sheetData') return PREFIXED;
  if (!scan.rows.every(row => row.explicit)) return UNNUMBERED_ROWS;
  // Rows are found by halving.
  return scan.ascending ? null : UNORDERED_ROWS;
}

/** The row with this number, and where it stands, or would go, among the scanned rows. */
export function rowAt(
  scan: Pick<ScannedSheet, 'rows'>,
  row: number,
): { readonly row: RowEntry | null; readonly index: number } {
  const index = firstRowFrom(scan.rows, row);
  const found = scan.rows[index];
  return { row: found?.r === row ? found : null, index };
}

/** The cells of rows already read, by row number, kept by a caller that asks about many cells of the same rows. */
export type RowMemo = Map<number, readonly CellRecord[]> & {
  /** So many at most, while a change goes over a long list again and again. */
  most?: number | undefined;
  /** The row last asked about: as a rule the next cell is another of it. */
  last?: CellsOrder | undefined;
};

/** Rows that were kept for a change of a long list are let go once it is written. */
export function letRowsGo(memo: RowMemo): void {
  if (memo.most === undefined) return;
  memo.most = undefined;
  memo.clear();
}

export const ROWS_KEPT = 1000;

/** What the file has at a place, and the format that a value typed there starts from. */
export function cellAt(text: string, scan: ScannedSheet, row: number, col: number, memo?: RowMemo | null): CellFinding {
  const found = rowAt(scan, row).row;
  const column = columnAt(scan.cols, col)?.style ?? 0;
  if (found === null) return { exists: false, cell: null, styleFrom: column, row: null, problem: null };

  let cells = memo?.get(row);
  if (!cells) {
    cells = cellsOf(text, found);
    // Cells are asked about row by row, as a rule: a large block would leave records of all its cells behind.
    if (memo && memo.size >= (memo.most ?? ROWS_KEPT)) memo.clear();
    memo?.set(row, cells);
  }
  const order = memo?.last?.cells === cells ? memo.last : orderOf(cells);
  if (memo) memo.last = order;
  const { isOrdered, problem } = order;
  if (!isOrdered) return { exists: false, cell: null, styleFrom: 0, row: found, problem };
  const place = firstColumnFrom(cells, col);
  const cell = cells[place]?.col === col ? cells[place]! : null;
  const styleFrom = cell !== null ? cell.s : (found.style ?? column);
  return { exists: cell !== null, cell, styleFrom, row: found, problem };
}

type CellsOrder = {
  readonly cells: readonly CellRecord[];
  readonly isOrdered: boolean;
  readonly problem: string | null;
};

/** Whether a row's cells stand in their order: there may be sixteen thousand, each asked about. */
function orderOf(cells: readonly CellRecord[]): CellsOrder {
  const isOrdered = cells.every(({ col }, at) => at === 0 || col > cells[at - 1]!.col);
  // Where an unnamed cell stands is known all the same: a formula's answer may go there.
  const unnamed = cells.some(({ explicit }) => !explicit) ? UNNAMED_CELLS : null;
  return { cells, isOrdered, problem: isOrdered ? unnamed : misplacedCells('This row') };
}

// ---- The dimension and the row hints ----

/** The smallest block that holds every one of the cells; null for none. */
export function boxOf(cells: Iterable<{ readonly row: number; readonly col: number }>): Area | null {
  let box: Area | null = null;
  for (const { row, col } of cells) {
    const cell = oneCell(row, col);
    box = box === null ? cell : blockAround(box, cell);
  }
  return box;
}

/** The sheet's dimension grown over new cells, or null when it need not change or cannot be read. */
export function dimensionSplice(text: string, scan: ScannedSheet, added: Area): Splice | null {
  const tag = findTag(text, 'dimension', 0, scan.data.start);
  const ref = tag?.attrs.get('ref');
  const old = ref === undefined ? null : parseRange(ref);
  if (!tag || !old) return null;
  const unused = ref === 'A1' && scan.rows.length === 0;
  const { top, left, bottom, right } = unused ? added : blockAround(old, added);
  const now = areaText({ top, left, bottom, right });
  const span = attrValueSpan(text, tag.start, tag.end, 'ref');
  return now === ref || span === null ? null : { at: span[0], end: span[1], insert: now };
}

/** A row's `spans` taking in more columns; null when it has none, or one of another form than two numbers. */
export function spansOver(spans: string | undefined, left: number, right: number): string | null {
  const hint = /^(\d+):(\d+)$/.exec(spans ?? '');
  return hint && `${Math.min(Number(hint[1]), left)}:${Math.max(Number(hint[2]), right)}`;
}

// ---- Notes ----

/** The look Excel gives the words of a note: bold Tahoma 9 in palette colour 81. */
export const NOTE_RPR = '<rPr><b/><sz val="9"/><color indexed="81"/><rFont val="Tahoma"/><charset val="1"/></rPr>';

/** A note's words as its part holds them; `pre` is the part's element prefix with its colon. */
export function noteText(words: string, rPr: string = NOTE_RPR, pre = ''): string {
  const lines = words.replace(/\r\n?/g, '\n');
  const space = /^\s|\s$/.test(lines) ? ' xml:space="preserve"' : '';
  const text = escapeText(lines).replaceAll('\n', '\r\n');
  return `<${pre}text><${pre}r>${rPr}<${pre}t${space}>${text}</${pre}t></${pre}r></${pre}text>`;
}

// ---- A new sheet ----

/** The page margins of Excel's blank sheet. */
const BLANK_MARGINS = '<pageMargins left="0.7" right="0.7" top="0.75" bottom="0.75" header="0.3" footer="0.3"/>';

/** What a new sheet shares with those beside it: groups, widths and heights given by hand are a sheet's own. */
const SHARED_FORMAT = /^(?:defaultRowHeight|[^:]+:dyDescent)$/;
const OWN_HEIGHT = ['customHeight', 'thickTop', 'thickBottom'];

type BlankSheet = {
  readonly text: string;
  /** It says the height that the workbook's rows usually have. Where it does not, Excel takes that of the standard font. */
  readonly saysHeight: boolean;
};

/** A blank sheet in the form of another of the same workbook; null where that is written in another way than Excel's. */
export function blankSheet(sourceText: string): BlankSheet | null {
  const root = findTag(sourceText, 'worksheet');
  if (!root || root.empty || root.name !== 'worksheet') return null;
  const format = findTag(sourceText, 'sheetFormatPr', root.end, cellsStart(sourceText));
  const saysHeight =
    numberAttr(format, 'defaultRowHeight') !== null && !OWN_HEIGHT.some(name => flagAttr(format, name));
  const shared = [...(format?.attrs ?? [])].filter(([name]) => {
    return SHARED_FORMAT.test(name) && (!name.includes(':') || isIgnorable(root, prefixOf(name)));
  });
  const formatTag = saysHeight ? `<sheetFormatPr${attrsMarkup(shared)}/>` : '';

  const declaration = /^\uFEFF?(?:<\?xml\s[^>]*\?>\s*)?/.exec(sourceText)![0];
  const ids = [...root.attrs.keys()].filter(name => name.endsWith(':uid'));
  const start = ids.reduce((tag, name) => tagWithAttr(tag, name, null, []), sourceText.slice(root.start, root.end));
  const text =
    `${declaration}${start}<dimension ref="A1"/>` +
    `<sheetViews><sheetView workbookViewId="0"/></sheetViews>${formatTag}<sheetData/>${BLANK_MARGINS}</worksheet>`;
  return { text, saysHeight };
}

// ---- The sheet in front ----

/** The sheet marked as the selected tab. */
export function selectTab(text: string): string {
  return withView(text, tag =>
    attrValueSpan(tag, 0, tag.length, 'tabSelected') === null
      ? tagWithNew(tag, afterName(tag), 'tabSelected', '1')
      : tagWithAttr(tag, 'tabSelected', '1', []),
  );
}

/** The sheet no longer marked as the selected tab. */
export function unselectTab(text: string): string {
  return withView(text, tag => tagWithAttr(tag, 'tabSelected', null, []));
}

function withView(text: string, change: (tag: string) => string): string {
  const view = findTag(text, 'sheetView', 0, cellsStart(text));
  if (!view) return text;
  const tag = text.slice(view.start, view.end);
  const now = change(tag);
  return now === tag ? text : text.slice(0, view.start) + now + text.slice(view.end);
}

/** Where the cell table begins, so that nothing before it is looked for among the cells. */
export function cellsStart(text: string): number {
  return findTag(text, 'sheetData')?.start ?? text.length;
}
