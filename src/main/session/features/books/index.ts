/**
 * The tools of the Books, Money and Numbers rows. Each reads a block and writes plain formulas beside it, under it or at the
 * chosen cell, that anybody can read and go on using: one change, all of it or nothing.
 */
import type { ToolFigures } from '../../../../bridge/types.ts';
import type { PasteItem } from '../../../../xlsx/rail/cells/paste.ts';
import { areaText } from '../../../../xlsx/read/areas.ts';
import { parseRange } from '../../../../xlsx/read/sheet.ts';
import type { CellPlace } from '../../../../xlsx/read/types.ts';
import { blockCells } from '../../../sheets/index.ts';
import { done, keyAt, NO_SHEET, NOT_A_BLOCK, railOf, readOnlyNo, refused } from '../../steps.ts';
import type { SessionAnswer, SessionState, SheetKey } from '../../types.ts';
import { hasHeadings, listBlock, lockedFor } from '../blocks.ts';
import { aged, balance, budget, cross, vat } from './amounts.ts';
import { cases, dcf, figures, rank } from './figures.ts';
import type { Job, Tool } from './job.ts';
import { groups, lookup, match, repeats, text } from './lists.ts';
import { breakeven, depreciation, loan } from './schedules.ts';
import { sought } from './seek.ts';

const MOST_ROWS = 10_000;

/** The tools that work on a block: one cell chosen inside it is enough. */
const ON_BLOCKS: ReadonlyMap<string, Tool> = new Map(
  Object.entries({
    vat,
    balance,
    cross,
    match,
    aged,
    budget,
    dcf,
    cases,
    groups,
    text,
    lookup,
    figures,
    rank,
    repeats,
  }),
);

/** Those that write at the chosen cell. */
const AT_CELL: ReadonlyMap<string, Tool> = new Map(Object.entries({ depreciation, loan, breakeven }));

type Worked = {
  /** The block written. */
  readonly written: string;
  readonly words: string;
  /** How many formulas were worked out. */
  readonly recalculated: number;
};

function books(
  session: SessionState,
  index: number,
  range: string,
  name: string,
  given: ToolFigures,
): SessionAnswer<Worked> {
  if (session.readOnly) return readOnlyNo(session);
  const locked = lockedFor(session, index, 'books');
  if (locked) return refused(locked);
  const chosen = parseRange(range);
  if (chosen === null) return NOT_A_BLOCK;
  const key = keyAt(session, index);
  if (key === null) return NO_SHEET;
  const cell = { row: chosen.top, col: chosen.left };
  if (name === 'seek') {
    const found = sought(session, { index, key, chosen: cell, given });
    if (!found.ok) return found;
    return put(session, key, found.cell, [[{ value: { kind: 'n', v: found.figure } }]], found.words);
  }
  const tool = ON_BLOCKS.get(name) ?? AT_CELL.get(name);
  if (tool === undefined) return refused('That is not one of the Books tools.');
  const here = { top: cell.row, left: cell.col, bottom: cell.row, right: cell.col };
  const block = AT_CELL.has(name) ? { area: here, table: null } : listBlock(session, index, chosen);
  const { area } = block;
  if (area.bottom - area.top >= MOST_ROWS) return refused('That is more than 10,000 rows. Choose fewer.');
  const headings = hasHeadings(session, index, block);
  const job: Job = {
    session,
    index,
    key,
    area,
    headings,
    first: area.top + (headings ? 1 : 0),
    cells: blockCells(session.prep, index, area),
    given,
  };
  const made = tool(job);
  if (!made.ok) return made;
  const { draft, words } = made;
  return put(session, key, { row: draft.area.top, col: draft.area.left }, draft.rows, words);
}

function put(
  session: SessionState,
  key: SheetKey,
  { row, col }: CellPlace,
  rows: readonly (readonly (PasteItem | null)[])[],
  words: string,
): SessionAnswer<Worked> {
  const answer = railOf(session).paste(key, row, col, rows, { how: 'books', today: session.today, extra: { words } });
  if (!answer.ok) return refused(answer.why);
  return done(session, { written: areaText(answer.area), words, recalculated: answer.recalculated });
}

export const booksMembers = (session: SessionState) => ({
  books: (index: number, range: string, tool: string, given: ToolFigures) => books(session, index, range, tool, given),
});
