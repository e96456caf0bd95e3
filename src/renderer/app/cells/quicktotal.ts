/**
 * Quick total: SUM formulas beside the numbers, offered for one cell and typed for a block. Under rows of which a sift keeps
 * some back it adds up those in sight, as Excel does.
 */
import type { Area, Cell, SheetSift } from '../../../bridge/types.ts';
import { qor } from '../bridge.ts';
import { applied, cellsChosen, changeable } from '../command.ts';
import { shownNow } from '../current.ts';
import { refuse } from '../note.ts';
import { gridOf } from '../sheetgrid.ts';
import { MAX_COL, MAX_ROW, state } from '../state.ts';
import type { Feature, ShownBook } from '../types.ts';
import { refText } from '../typing/formula.ts';
import { editRequested } from '../typing/typing.ts';

/** How many rows are read at once on the way up a column. */
const STRIDE = 500;

type Kinds = (row: number, col: number) => Cell[3];

/**
 * What some rows hold, from the main process: a row that was never on screen holds something too, and so does a cell whose
 * format or rule hides its value.
 */
async function kindsIn(book: ShownBook, sheet: number, first: number, last: number): Promise<Kinds> {
  const rows = new Map(await qor.rows(book.bookId, sheet, first, last));
  return (row, col) => rows.get(row)?.find(([at]) => at === col)?.[3] ?? 'blank';
}

/** An error stands where a number should: a total that stopped under it would look right, and lack what is above it. */
const isFigure = (kind: Cell[3]): boolean => kind === 'number' || kind === 'error';

/** The numbers that end just above a cell. */
async function numbersAbove(book: ShownBook, sheet: number, row: number, col: number): Promise<Area | null> {
  let top = row;
  for (let goOn = true; goOn && top > 1; ) {
    const from = Math.max(1, top - STRIDE);
    const kindAt = await kindsIn(book, sheet, from, top - 1);
    while (top > from && isFigure(kindAt(top - 1, col))) top -= 1;
    goOn = top === from;
  }
  return top < row ? { top, left: col, bottom: row - 1, right: col } : null;
}

/** The numbers that end just to the left of a cell. */
async function numbersBefore(book: ShownBook, sheet: number, row: number, col: number): Promise<Area | null> {
  const kindAt = await kindsIn(book, sheet, row, row);
  let left = col;
  while (left > 1 && isFigure(kindAt(row, left - 1))) left -= 1;
  return left < col ? { top: row, left, bottom: row, right: col - 1 } : null;
}

/** How a total of some cells begins. */
function totalStart({ top, bottom }: Area, sifts: readonly SheetSift[]): string {
  const isSifted = ({ area, sifted }: SheetSift): boolean =>
    sifted.length > 0 && area.top <= bottom && area.bottom >= top;
  return top < bottom && sifts.some(isSifted) ? '=SUBTOTAL(9,' : '=SUM(';
}

async function offerTotal(book: ShownBook, sheet: number): Promise<void> {
  const still = shownNow('cell');
  const { row, col } = gridOf().selected();
  const guess = (await numbersAbove(book, sheet, row, col)) ?? (await numbersBefore(book, sheet, row, col));
  const start = guess ? totalStart(guess, await qor.siftsOn(book.bookId, sheet)) : '=SUM(';
  if (!still() || state.editing !== null) return;
  const ref = guess ? refText(guess) : '';
  void editRequested({
    kind: 'type',
    text: `${start}${ref})`,
    selection: [start.length, start.length + ref.length],
    ...(guess ? { pointed: guess } : {}),
  });
}

type Total = {
  readonly row: number;
  readonly col: number;
  readonly adds: Area;
  /** The last of the rows under it that are added up likewise. */
  readonly downTo?: number;
};

/** Where a block's totals go: in its own last row, its last column or both where these are empty, else under it. */
export function totalsFor({ top, left, bottom, right }: Area, kindAt: Kinds): readonly Total[] {
  if (top === bottom) {
    const own = kindAt(top, right) === 'blank';
    const col = own ? right : right + 1;
    return [{ row: top, col, adds: { top, left, bottom, right: col - 1 } }];
  }
  const cols = Array.from({ length: right - left + 1 }, (_, at) => left + at);
  const hasRow = cols.every(col => kindAt(bottom, col) === 'blank');
  const rows = Array.from({ length: bottom - top + (hasRow ? 0 : 1) }, (_, at) => top + at);
  const hasCol = right > left && rows.every(row => kindAt(row, right) === 'blank');
  const first = { top, left, bottom: top, right: right - 1 };
  const across = hasCol ? [{ row: top, col: right, adds: first, downTo: rows.at(-1)! }] : [];
  if (hasCol && !hasRow) return across;
  const row = hasRow ? bottom : bottom + 1;
  return [...across, ...cols.map(col => ({ row, col, adds: { top, left: col, bottom: row - 1, right: col } }))];
}

/**
 * What empty cells in a line add up: those beside each other the numbers above them, those under each other the numbers to
 * their left. Nothing where the block holds anything.
 */
async function totalsIn(book: ShownBook, sheet: number, { top, left, bottom, right }: Area): Promise<readonly Total[]> {
  const length = Math.max(bottom - top, right - left) + 1;
  if ((top !== bottom && left !== right) || length > STRIDE) return [];
  const beside = top === bottom ? numbersAbove : numbersBefore;
  const places = Array.from({ length }, (_, at) =>
    top === bottom ? { row: top, col: left + at } : { row: top + at, col: left },
  );
  const kindAt = await kindsIn(book, sheet, top, bottom);
  if (places.some(({ row, col }) => kindAt(row, col) !== 'blank')) return [];
  const guesses = await Promise.all(places.map(({ row, col }) => beside(book, sheet, row, col)));
  return places.flatMap((place, at) => (guesses[at] ? [{ ...place, adds: guesses[at] }] : []));
}

async function typeTotals(book: ShownBook, sheet: number, block: Area): Promise<void> {
  const still = shownNow('book');
  // Of a taller block only its last row is looked at: its totals go there, or under it.
  const from = block.bottom - block.top < STRIDE ? block.top : block.bottom;
  const read = await kindsIn(book, sheet, from, Math.min(MAX_ROW, block.bottom + 1));
  const kindAt: Kinds = (row, col) => (row < from ? 'number' : read(row, col));
  const inside = await totalsIn(book, sheet, block);
  const sifts = await qor.siftsOn(book.bookId, sheet);
  if (!still()) return;
  const totals = inside.length > 0 ? inside : totalsFor(block, kindAt);
  if (totals.some(({ row, col }) => row > MAX_ROW || col > MAX_COL)) {
    refuse('Quick total puts its totals after the chosen cells, and the sheet ends there. Choose a smaller block.');
    return;
  }
  const taken = totals.find(({ row, col }) => kindAt(row, col) !== 'blank');
  if (taken) {
    const ref = refText({ top: taken.row, left: taken.col });
    const way =
      block.top === block.bottom
        ? 'Empty it first.'
        : 'Choose the block with an empty row under it (or the empty row itself).';
    refuse(`Quick total puts its totals where ${ref} is, and that cell is not empty. ${way}`);
    return;
  }
  const done = (ask: () => Promise<Awaited<ReturnType<typeof qor.type | typeof qor.fill>>>) =>
    applied(ask, 'Quick total could not be typed here.');
  for (const { row, col, adds, downTo = row } of totals) {
    const ref = refText({ top: row, left: col });
    if (!(await done(() => qor.type(book.bookId, sheet, ref, `${totalStart(adds, sifts)}${refText(adds)})`)))) return;
    const all = refText({ top: row, left: col, bottom: downTo, right: col });
    if (downTo > row && !(await done(() => qor.fill(book.bookId, sheet, all, 'down')))) return;
  }
}

async function quickTotal(): Promise<void> {
  const { book, sheet, sheetView, editing, selection } = state;
  if (book === null || sheet === null || sheetView === null || editing !== null || !changeable()) return;
  if (!cellsChosen()) return;
  const block = gridOf().range();
  if (selection?.cells === 1) await offerTotal(book, sheet);
  else if (block.whole !== null) {
    refuse('Quick total adds up a block of cells — choose the cells, not whole rows or columns.');
  } else await typeTotals(book, sheet, block);
}

export const totalFeature: Feature = { actions: { 'quick-total': quickTotal } };
