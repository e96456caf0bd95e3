/**
 * Commands on the chosen cells: copied, pasted, moved, filled, emptied, joined, made larger. The clipboard is the main
 * process's; the page never touches it.
 */

import { colName } from '../../../bridge/cellref.ts';
import type { Area, BookId, Copying, PasteWay, RowsChange } from '../../../bridge/types.ts';
import type { FillRequest, MoveRequest } from '../../grid/types.ts';
import { qor } from '../bridge.ts';
import { applied, type Chosen, cellsChosen, change, changeCells, formattable } from '../command.ts';
import { shownNow } from '../current.ts';
import { $ } from '../elements.ts';
import { numberIn } from '../inputs.ts';
import { linesMark } from '../movedlines.ts';
import { note, refuse } from '../note.ts';
import { closeMenu } from '../ribbon/menus.ts';
import { focusGrid, gridFocused, gridNow, gridOf } from '../sheetgrid.ts';
import { state } from '../state.ts';
import type { ChangeMade, Feature } from '../types.ts';
import { areaOf, blockRefOf } from '../words.ts';

// --- Copy, cut and paste -------------------------------------------------------------------------------------------

/** Keeps what is being copied, and draws its moving border where its sheet is shown. */
function showCopying(copying: Copying | null): void {
  state.copying = copying;
  gridNow()?.showCopied(copying !== null && copying.sheet === state.sheet ? copying.area : null);
}

const copyCells = (cut: boolean) => async () => {
  const { book, sheet, sheetView } = state;
  if (book === null || sheet === null || sheetView === null) return;
  if (state.thing !== null) {
    const what = `${cut ? 'Cutting' : 'Copying'} ${state.thing.name || 'this'}`;
    refuse(`${what} is not built yet: press Escape to choose the cells again.`);
    return;
  }
  const still = shownNow('book');
  const answer = await qor.copy(book.bookId, sheet, gridOf().range().ref, cut);
  if (!still()) return;
  if (!answer.ok) {
    refuse(answer.why);
    return;
  }
  note(null);
  showCopying(answer.copying);
};

const pasteCells = (how: PasteWay) => () => paste(({ book, sheet, block }) => qor.paste(book, sheet, block.ref, how));

async function paste(ask: (chosen: Chosen) => ReturnType<typeof qor.paste>): Promise<void> {
  const still = shownNow('cells');
  const made = await changeCells(ask, 'That could not be pasted.');
  const area = made?.pasted ? areaOf(made.pasted) : null;
  if (area && still() && state.sheetView !== null) choosePasted(area);
  if (made?.said) note(made.said);
}

/** Enter puts in what has the moving border, where there is one. */
function enterPastes(): boolean {
  if (state.copying === null || state.editing !== null) return false;
  void paste(({ book, sheet, block }) => qor.pasteOnce(book, sheet, block.ref));
  return true;
}

/** What was pasted is chosen, as in Excel, while the person is still where it went. */
function choosePasted({ top, left, bottom, right }: Area): void {
  const grid = gridOf();
  const at = grid.selected();
  if (state.editing !== null || at.row < top || at.row > bottom || at.col < left || at.col > right) return;
  grid.chooseBlock({ top, left, bottom, right }, at);
}

/** Cut, copy and paste as the window means them: over the cells they are the cells' own. */
function listenToClipboard(): void {
  const own = { copy: copyCells(false), cut: copyCells(true), paste: pasteCells('all') } as const;
  for (const [name, run] of Object.entries(own)) {
    const has = () => state.book !== null && state.editing === null && gridFocused();
    const take = (event: Event): void => {
      if (!has()) return;
      event.preventDefault();
      void run();
    };
    document.addEventListener(name, take);
    // Asked first whether anybody wants it, where no text is chosen.
    document.addEventListener(`before${name}`, event => {
      if (has()) event.preventDefault();
    });
  }
}

// --- Dragged and filled --------------------------------------------------------------------------------------------

async function dragged(
  to: Area,
  ask: (book: number, sheet: number) => Promise<Awaited<ReturnType<typeof qor.drag | typeof qor.autofill>>>,
): Promise<void> {
  const { book, sheet } = state;
  if (book === null || sheet === null || !formattable()) return;
  const still = shownNow('cells');
  // Its end may be far down: the person stays where the work is.
  const made = await applied(() => ask(book.bookId, sheet));
  if (made && still()) gridOf().chooseBlock(to, { row: to.top, col: to.left });
  if (made && 'said' in made && typeof made.said === 'string') note(made.said);
}

export const dragCells = ({ from, to, how }: MoveRequest): Promise<void> =>
  dragged(to, (book, sheet) =>
    how === 'between'
      ? qor.moveBetween(book, sheet, blockRefOf(from), blockRefOf(to))
      : qor.drag(book, sheet, blockRefOf(from), blockRefOf(to), how === 'copy'),
  );

const fillOut = ({ from, to, turned }: FillRequest): Promise<void> =>
  dragged(to, (book, sheet) => qor.autofill(book, sheet, blockRefOf(from), blockRefOf(to), turned));

const fillCells = (dir: 'down' | 'right') => () =>
  changeCells(({ book, sheet, block }) => qor.fill(book, sheet, block.ref, dir), 'Those cells could not be filled.');

export const emptyCells = () =>
  changeCells(({ book, sheet, block }) => qor.clear(book, sheet, block.ref), 'Those cells could not be emptied.', {
    already: 'There is nothing in the chosen cells.',
  });

// --- Joined, hidden, sized -----------------------------------------------------------------------------------------

const isJoined = ({ top, left, bottom, right }: Area): boolean =>
  (state.sheetView?.layout.merges ?? []).some(
    merge => merge[0] === top && merge[1] === left && merge[2] === bottom && merge[3] === right,
  );

const joinCells = (how: 'centre' | 'join' | 'across' | 'separate') => () => {
  closeMenu();
  return changeCells(
    ({ book, sheet, block }) => {
      const kind = how === 'centre' ? (isJoined(block) ? 'separate' : 'join') : how;
      return qor.join(book, sheet, block.ref, kind, how === 'centre');
    },
    'Those cells could not be joined.',
    how === 'separate' ? { already: 'No cells are joined here.' } : {},
  );
};

const clearLooks = () => {
  closeMenu();
  return changeCells(({ book, sheet, block }) => qor.clearLooks(book, sheet, block.ref));
};

async function changeRows(to: RowsChange, already?: string): Promise<boolean> {
  const made = await changeCells(
    ({ book, sheet, block }) => qor.rowsChange(book, sheet, block.ref, to),
    'That could not be changed.',
    { already },
  );
  if (made) closeMenu();
  return made !== null;
}

const hideCols = (hidden: boolean) => async () => {
  const made = await changeCells(
    ({ book, sheet, block }) => qor.cols(book, sheet, block.ref, hidden),
    'That could not be changed.',
    { already: hidden ? 'That is hidden already.' : 'No columns are hidden here.' },
  );
  if (made) closeMenu();
};

async function setRowHeight(): Promise<void> {
  const box = document.getElementById('fmt-height-input') as HTMLInputElement | null;
  if (box === null || state.sheetView === null) return;
  const height = numberIn(box);
  if (Number.isNaN(height) || height <= 0 || height > 409) {
    refuse('A row is more than 0 and at most 409 points high.');
    box.focus();
    return;
  }
  if (await changeRows({ height })) focusGrid();
}

/** The workbook in which it was said that a fitted column may be wider than Excel's. */
let likelySaid: BookId | null = null;

const NOT_FITTED = 'That column could not be fitted.';
const FITS = { already: 'The text fits here already.' };

const fitColumns = async (): Promise<void> =>
  sayLikely(await changeCells(({ book, sheet, block }) => qor.fitCols(book, sheet, block.ref), NOT_FITTED, FITS));

function sayLikely(made: { readonly likely?: boolean } | null): void {
  const shown = state.book?.bookId ?? null;
  if (!made?.likely || likelySaid === shown) return;
  likelySaid = shown;
  note('Excel may fit this column a little differently.');
}

/** A heading's edge speaks for every chosen column when its own is one of them. A block of cells chooses none. */
function colsWith(col: number): readonly [from: number, to: number] {
  const { left, right, whole } = gridOf().range();
  return (whole === 'cols' || whole === 'all') && col >= left && col <= right ? [left, right] : [col, col];
}

async function fitEdge(col: number): Promise<void> {
  const [from, to] = colsWith(col);
  const ref = `${colName(from)}1:${colName(to)}1`;
  sayLikely(await change(({ book, sheet }) => qor.fitCols(book, sheet, ref), NOT_FITTED, FITS));
}

function resizeColumn(col: number, chars: number): void {
  const [from, to] = colsWith(col);
  void change(({ book, sheet }) => qor.width(book, sheet, from, to, chars), 'That width could not be set.');
}

/** An edge speaks for every chosen row when its own is one of them. */
function changeEdgeRows(row: number, to: RowsChange): void {
  const { top, bottom, whole } = gridOf().range();
  const isChosen = (whole === 'rows' || whole === 'all') && row >= top && row <= bottom;
  const [from, end] = isChosen ? [top, bottom] : [row, row];
  void change(
    ({ book, sheet }) => qor.rowsChange(book, sheet, `A${from}:A${end}`, to),
    'That height could not be set.',
  );
}

// --- The look copied from cell to cell -----------------------------------------------------------------------------

function endCopyLook(): void {
  state.lookFrom = null;
  $('copy-look').ariaPressed = 'false';
}

function startCopyLook(): void {
  if (state.lookFrom !== null) {
    endCopyLook();
    note(null);
    return;
  }
  if (!formattable() || !cellsChosen()) return;
  state.lookFrom = { sheetId: state.sheetId, ref: gridOf().range().ref, lines: linesMark(state.changes) };
  $('copy-look').ariaPressed = 'true';
  note('Choose the cells the look goes on. Escape stops.');
  focusGrid();
}

async function putLook(): Promise<void> {
  const { book: shown, lookFrom } = state;
  if (shown === null || lookFrom === null || state.sheetView === null) return;
  endCopyLook();
  const from = shown.sheets.findIndex(({ id }) => id === lookFrom.sheetId);
  if (from < 0 || lookFrom.lines !== linesMark(state.changes)) {
    refuse('The cells that the look comes from have moved or gone since. Copy it again.');
    return;
  }
  await changeCells(({ book, sheet, block }) => qor.copyLook(book, from, lookFrom.ref, sheet, block.ref));
}

const selectAll = (): void => {
  const { activeElement: box } = document;
  if (box instanceof HTMLInputElement || box instanceof HTMLTextAreaElement) box.select();
  else if (state.sheetView !== null) void gridOf().chooseAll();
};

export const cellsFeature: Feature = {
  actions: {
    copy: copyCells(false),
    cut: copyCells(true),
    paste: pasteCells('all'),
    'paste-values': pasteCells('values'),
    'paste-formats': pasteCells('formats'),
    'paste-formulas': pasteCells('formulas'),
    'paste-transposed': pasteCells('transposed'),
    'clip-cut': () => qor.clipRole('cut'),
    'clip-copy': () => qor.clipRole('copy'),
    'clip-paste': () => qor.clipRole('paste'),
    'fill-down': fillCells('down'),
    'fill-right': fillCells('right'),
    empty: emptyCells,
    'copy-look': startCopyLook,
    'select-all': selectAll,
    'fmt-clear': clearLooks,
    'fmt-join-centre': joinCells('centre'),
    'fmt-join': joinCells('join'),
    'fmt-join-across': joinCells('across'),
    'fmt-separate': joinCells('separate'),
    'rows-fit': () => changeRows({ fit: true }, 'The text fits here already.'),
    'rows-hide': () => changeRows({ hidden: true }, 'That is hidden already.'),
    'rows-show': () => changeRows({ hidden: false }, 'No rows are hidden here.'),
    'rows-height-apply': setRowHeight,
    'cols-fit': fitColumns,
    'cols-hide': hideCols(true),
    'cols-show': hideCols(false),
  },
  grid: {
    onEnter: enterPastes,
    onMove: (request: MoveRequest) => void dragCells(request),
    onFill: (request: FillRequest) => void fillOut(request),
    onFit: col => void fitEdge(col),
    onResize: resizeColumn,
    onResizeRow: (row: number, height: number) => changeEdgeRows(row, { height }),
    onFitRow: (row: number) => changeEdgeRows(row, { fit: true }),
  },
  follows: {
    answered: (answer: ChangeMade) => {
      if (answer.copying !== undefined) showCopying(answer.copying);
    },
    laidOut: () => showCopying(state.copying),
    bookLeft: () => {
      showCopying(null);
      endCopyLook();
    },
  },
  keys: {
    copyLook: event => {
      if (event.key !== 'Escape' || state.lookFrom === null) return;
      endCopyLook();
      note(null);
    },
    copying: event => {
      const { book, copying, editing } = state;
      if (event.key !== 'Escape' || copying === null || editing !== null || book === null || !gridFocused()) return;
      void qor.endCopy(book.bookId);
      showCopying(null);
    },
  },
  starts: () => {
    listenToClipboard();
    $('grid').addEventListener('mouseup', () => void putLook());
  },
};
