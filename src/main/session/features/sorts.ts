/** A block put in order: by the keys of the Sort window, or A to Z and Z to A by the column of the active cell. */

import type { Alone, SortOptions } from '../../../bridge/types.ts';
import type { TypedValue } from '../../../xlsx/numbers/types.ts';
import { interpret } from '../../../xlsx/numbers/typing.ts';
import { areaText, covers } from '../../../xlsx/read/areas.ts';
import type { Area, CellPlace } from '../../../xlsx/read/types.ts';
import { colName } from '../../../xlsx/read/view.ts';
import { textsIn } from '../../sheets/index.ts';
import { positionOf } from '../addresses.ts';
import { done, railOf, refused } from '../steps.ts';
import type { Refusal, SessionAnswer, SessionState, SheetKey } from '../types.ts';
import { hasHeadings, type Question, rowsBlock, totalsBetween, usedBlock } from './blocks.ts';
import { moveWithRows } from './thingsalong.ts';

/**
 * Both kinds of sort, by chosen keys or by the column of the active cell, end in one shared
 * routine that has the rail sort the block and then moves along what belongs to its rows. Before
 * that, each settles which block is meant and whether its first line is headings. Questions that
 * come up on the way are returned before the rail is asked to sort, and are answered by calling
 * again with `alone` or `textAsNumbers` among the options.
 */
type Answered = Alone & {
  /** The answer to the question whether numbers kept as text count as numbers. */
  readonly textAsNumbers?: boolean;
};

type SortAnswer =
  SessionAnswer<{ readonly sorted: string; readonly recalculated: number; readonly said: string | null }> | Question;

const TEXT_NUMBERS: Question = {
  ok: false,
  ask: 'text-numbers',
  why: 'Some of what you are sorting by is numbers kept as text. Sort them as numbers, or as text apart from the numbers?',
};

/** What typing makes of a text in a cell without a format. */
export const readTyped = ({ options, today, book }: SessionState, text: string): TypedValue =>
  interpret(text, { numFmtId: 0, code: 'General' }, { locale: options.typing, today, date1904: book.date1904 });

/** Whether any text among what is sorted by reads as a number. */
function holdsTextNumbers(session: SessionState, index: number, area: Area, { keys, headings, across }: SortOptions) {
  // Headings stay out of the scan, so a heading such as "2020" does not raise the question: with
  // headings and a top of 4, the data starts at row 5.
  const from = headings ? 1 : 0;
  const data = across ? { ...area, left: area.left + from } : { ...area, top: area.top + from };
  return keys.some(({ at }) => {
    // A key's `at` is a row when sorting across and a column otherwise, so each key narrows the
    // data to a single line of cells.
    const line = across ? { ...data, top: at, bottom: at } : { ...data, left: at, right: at };
    for (const text of textsIn(session.prep, index, line)) {
      if (!/\d/.test(text)) continue;
      const typed = readTyped(session, text);
      if (typed.why === undefined && typed.kind === 'n') return true;
    }
    return false;
  });
}

function sort(
  session: SessionState,
  key: SheetKey,
  chosen: Area,
  options: SortOptions & Answered,
): SortAnswer | Refusal {
  const { keys, across = false, alone } = options;
  if (!Array.isArray(keys) || keys.length === 0) return refused('Choose what to sort by.');
  // Sorting across takes the used part of the choice and the headings option as given; the block
  // of rows below may turn out larger than the choice.
  if (across) return sorted(session, key, usedBlock(session, key, chosen), options);
  const locked = railOf(session).lockStops(key, 'sort', null);
  if (locked) return refused(locked);
  const index = positionOf(session, key);
  const block = rowsBlock(session, index, chosen, alone);
  if (!block.ok) return block;
  // Nobody was asked for the headings of a list that is more than was chosen.
  const headings = covers(chosen, block.area) ? options.headings : hasHeadings(session, index, block);
  return sorted(session, key, block.area, { ...options, headings });
}

function sorted(
  session: SessionState,
  key: SheetKey,
  area: Area,
  options: SortOptions & Answered,
): SortAnswer | Refusal {
  const { keys, headings = false, matchCase = false, across = false, textAsNumbers } = options;
  const totals = across ? null : totalsBetween(session, key, area);
  if (totals) return refused(totals);
  // An explicit false is an answer too: only undefined leads to the question, so the second call
  // does not ask again.
  if (textAsNumbers === undefined && holdsTextNumbers(session, positionOf(session, key), area, options))
    return TEXT_NUMBERS;
  // Flags are compared with true and `at` goes through Number, so missing or loosely typed options
  // reach the rail as plain booleans and numbers.
  const answer = railOf(session).sort(key, area, {
    keys: keys.map(({ at, descending }) => ({ at: Number(at), descending: descending === true })),
    header: headings === true,
    matchCase: matchCase === true,
    across: across === true,
    textAsNumbers: textAsNumbers === true,
    today: session.today,
  });
  if (!answer.ok) return refused(answer.why);
  // This has to follow a successful sort, because the list of moved rows and the id of the entry
  // come from its answer.
  const relayout = moveWithRows(session, key, area, answer.moved, answer.entry.id);
  const { recalculated, reading } = answer;
  const said =
    reading === null
      ? null
      : `Formulas in column ${colName(reading)} read other rows. Those are different rows now, so look at what they come to.`;
  return done(session, { sorted: areaText(area), recalculated, said, ...(relayout ? { relayout } : {}) });
}

function quickSort(
  session: SessionState,
  key: SheetKey,
  chosen: Area,
  { col }: CellPlace,
  descending: boolean,
  answered: Answered = {},
): SortAnswer | Refusal {
  const locked = railOf(session).lockStops(key, 'sort', null);
  if (locked) return refused(locked);
  const index = positionOf(session, key);
  const block = rowsBlock(session, index, chosen, answered.alone);
  if (!block.ok) return block;
  const { area } = block;
  if (area.top === area.bottom) return refused('There is only one row here: nothing to put in order.');
  // The active cell can lie outside the block: for a block in columns 3 to 6, an active column of
  // 8 falls back to sorting by column 3.
  const at = col >= area.left && col <= area.right ? col : area.left;
  const keys = [{ at, descending: descending === true }];
  const how = { keys, headings: hasHeadings(session, index, block), matchCase: false, across: false };
  // The answers are spread last, so `textAsNumbers` from a repeated call reaches the shared
  // routine and ends the question there.
  return sorted(session, key, area, { ...how, ...answered });
}

export const sortMembers = { sort, quickSort };
