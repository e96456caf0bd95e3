/** Typing, looks, sizes, joined cells, rows and columns, the list of changes, and how things are worked out. */
import type { Handlers, OPERATIONS } from '../../bridge/operations.ts';
import type { FormatPair } from '../../bridge/types.ts';
import { NO_FUNCTION } from '../../xlsx/calc/typed.ts';
import { FUNCTION_HELP } from '../../xlsx/formula/functions/index.ts';
import { counted } from '../../xlsx/numbers/drawnumber.ts';
import { MAX_TEXT } from '../../xlsx/numbers/typing.ts';
import { codeInOwnSigns, writesComma } from '../formats.ts';
import type { Session } from '../session/index.ts';
import {
  asksOf,
  blockIn,
  bookAndSheet,
  bookIn,
  cellIn,
  formatIn,
  MOST_TYPED,
  NO_SHEET,
  NOT_A_CELL,
  NOT_A_FORMAT,
  NOT_OPEN,
  numberIn,
  recordIn,
  refusal,
  textIn,
} from './checks.ts';
import { cellOn } from './comeback.ts';
import { datesSaid } from './datewords.ts';
import { afterChange, type Result } from './replies.ts';
import type { Shell } from './types.ts';

const MAX_FORMATS = 40;

/** What another program wrote there can be emptied; to be changed letter by letter it would have to be cut first. */
const tooLong = (cell: string, text: string): string =>
  `${cell} holds ${counted(text.length)} letters, and a cell takes ${counted(MAX_TEXT)} at most. Empty it first to type something else.`;

/** F9: what waits, and every formula that hangs on the day. */
function workedOut(book: Session): Result {
  const day = book.readOnly ? null : book.toToday();
  const all = book.workOutNow();
  if (day === null || (!day.ok && all.worked)) return all;
  if (!day.ok) return day;
  const [stylesChanged, sheetsChanged] = (['stylesChanged', 'sheetsChanged'] as const).map(
    each => day[each] || all[each] === true,
  );
  return { ...day, stylesChanged: stylesChanged === true, sheetsChanged: sheetsChanged === true };
}

/** At computers of other languages Excel's functions have names of that language, which this app does not take. */
function withEnglishNames(result: Result, language: string): Result {
  const isUnknown = !result.ok && result.why.includes(NO_FUNCTION);
  if (!isUnknown || /^en\b/i.test(language)) return result;
  return { ...result, why: `${result.why} Functions have their English names here, such as SUM and IF.` };
}

export function cellHandlers(shell: Shell) {
  const onBook = (id: unknown, change: (book: Session) => Result) => {
    const book = bookIn(shell, id);
    return book === null ? NOT_OPEN : afterChange(book, change(book));
  };
  const { onBlock } = asksOf(shell);

  /** Why a format's code cannot be meant as it stands, or null. */
  const codeRefused = (pairs: readonly FormatPair[]): Result | null => {
    const code = pairs.find(([attribute, to]) => attribute === 'numFmtCode' && typeof to === 'string')?.[1];
    const why = code !== undefined && writesComma(shell.locale.name) ? codeInOwnSigns(String(code)) : null;
    return why === null ? null : refusal(why);
  };

  return {
    functionHelp: () => FUNCTION_HELP,
    typingIn: (id, index, ref, isOn) => {
      const on = bookAndSheet(shell, id, index);
      const cell = cellIn(ref);
      if (on !== null) on.book.typingIn = isOn === true && cell !== null ? cellOn(on.book, on.i, cell) : null;
      return { ok: true };
    },
    checkCell: (id, index, ref) => {
      const on = bookAndSheet(shell, id, index);
      const cell = cellIn(ref);
      if (on === null) return NOT_OPEN;
      if (cell === null) return NOT_A_CELL;
      const why = on.book.check(on.i, cell, { opening: true });
      if (why !== null) return refusal(why);
      const text = on.book.editText(on.i, cell);
      return text.length <= MAX_TEXT ? { ok: true, text } : refusal(tooLong(cell, text));
    },
    type: async (id, index, ref, text, how) => {
      const on = bookAndSheet(shell, id, index);
      const cell = cellIn(ref);
      if (on === null) return NOT_OPEN;
      if (cell === null) return NOT_A_CELL;
      if (typeof text !== 'string' || text.length > MOST_TYPED) {
        return refusal('That is not something that can be typed into a cell.');
      }
      const { array, all } = recordIn(how);
      const block = array === undefined ? null : blockIn(textIn(array));
      if (array !== undefined && block === null) {
        return refusal('That is not a block of cells an array formula can go over.');
      }
      const { book, i } = on;
      const over = { array: block, ...(all === undefined ? {} : { all: blockIn(textIn(all)) }) };
      const first = book.type(i, cell, text, over);
      if (first.ok) book.typingIn = null;
      const { name } = shell.locale;
      if (first.ok) {
        const isText = book.editText(i, cell) === text;
        const said = isText ? datesSaid(text, name, book.options.typing ?? {}, book.today) : null;
        return { ...afterChange(book, first), said };
      }
      if (first.ask === undefined) return afterChange(book, withEnglishNames(first, name));
      const kept = await shell.confirmList(first.ask, first.why, first.title ?? null);
      if (!kept) return { ok: false, cancelled: true, why: null };
      return afterChange(book, book.type(i, cell, text, { ...over, keepList: true }));
    },

    format: (id, index, range, attribute, to) =>
      onBlock(
        id,
        index,
        range,
        (book, i, block) => {
          const pair = formatIn(attribute, to);
          if (pair === null) return NOT_A_FORMAT;
          return afterChange(book, codeRefused([pair]) ?? book.format(i, block, ...pair));
        },
        NOT_A_FORMAT,
      ),
    formatMany: (id, index, range, changes) =>
      onBlock(
        id,
        index,
        range,
        (book, i, block) => {
          if (!Array.isArray(changes) || changes.length > MAX_FORMATS) return NOT_A_FORMAT;
          const pairs = changes.map((pair): FormatPair | null =>
            Array.isArray(pair) && pair.length === 2 ? formatIn(pair[0], pair[1]) : null,
          );
          if (pairs.includes(null)) return NOT_A_FORMAT;
          return afterChange(
            book,
            codeRefused(pairs as FormatPair[]) ?? book.formatMany(i, block, pairs as FormatPair[]),
          );
        },
        NOT_A_FORMAT,
      ),
    decimals: (id, index, range, active, way) =>
      onBlock(
        id,
        index,
        range,
        (book, i, block) => {
          const cell = cellIn(active);
          return cell === null || (way !== 1 && way !== -1)
            ? NOT_A_FORMAT
            : afterChange(book, book.decimals(i, block, cell, way));
        },
        NOT_A_FORMAT,
      ),
    clear: (id, index, range) =>
      onBlock(id, index, range, (book, i, block) => {
        const result = book.clear(i, block);
        return { ...afterChange(book, result), emptied: result.ok && result.emptied };
      }),

    join: async (id, index, range, how, centre) =>
      onBlock(id, index, range, async (book, i, block) => {
        if (how === 'separate') return afterChange(book, book.separate(i, block));
        if (how !== 'join' && how !== 'across') {
          return refusal('That is not something this app does with joined cells.');
        }
        const across = how === 'across';
        const { count, keep } = book.joinLoses(i, block, { across });
        if (count > 0 && !(await shell.confirmJoin(count, keep, across))) {
          return { ...afterChange(book, { ok: true }), cancelled: true };
        }
        return afterChange(book, book.join(i, block, { across, centre: centre === true }));
      }),
    rowsChange: (id, index, range, change) =>
      onBlock(id, index, range, (book, i, block) => {
        const { height, fit, hidden } = recordIn(change);
        if (typeof height === 'number') return afterChange(book, book.rows(i, block, { height }));
        if (fit === true) return afterChange(book, book.rows(i, block, { fit }));
        if (typeof hidden === 'boolean') return afterChange(book, book.rows(i, block, { hidden }));
        return refusal('That is not a change this app makes to rows.');
      }),
    fitCols: (id, index, range) =>
      onBlock(id, index, range, (book, i, block) => {
        const result = book.fitCols(i, block);
        return { ...afterChange(book, result), likely: result.ok && result.likely };
      }),
    cols: (id, index, range, hidden) =>
      onBlock(id, index, range, (book, i, block) =>
        afterChange(book, book.cols(i, block, { hidden: hidden === true })),
      ),
    width: (id, index, from, to, chars) => {
      const on = bookAndSheet(shell, id, index);
      if (on === null) return NOT_OPEN;
      const result = on.book.width(on.i, numberIn(from), numberIn(to), numberIn(chars));
      return { ...afterChange(on.book, result), widths: result.ok };
    },
    lines: (id, index, axis, at, count, insert) => {
      const on = bookAndSheet(shell, id, index);
      if (on === null) return NO_SHEET;
      const [first, many] = [numberIn(at), numberIn(count)];
      const most = axis === 'row' ? 1_048_576 : axis === 'col' ? 16_384 : 0;
      const whole = Number.isInteger(first) && Number.isInteger(many) && first >= 1 && many >= 1;
      if (!whole || first + many - 1 > most || typeof insert !== 'boolean') {
        return refusal('Those are not rows or columns on this sheet.');
      }
      const result = on.book.shiftLines(on.i, axis as 'row' | 'col', first, many, insert);
      return { ...afterChange(on.book, result), lines: result.ok };
    },

    undo: (id, change) => onBook(id, book => book.undo(numberIn(change))),
    undoAll: id => onBook(id, book => book.undoAll()),
    redo: id => onBook(id, book => book.redo()),
    changes: id => {
      const book = bookIn(shell, id);
      if (book === null) return { changes: [], recalculated: { count: 0, first: [] }, dirty: false };
      return { changes: book.changes(), recalculated: book.recalculated(), dirty: book.dirty() };
    },
    endCopy: id => bookIn(shell, id)?.endCopy() ?? { ok: true, copying: null },

    calcMode: id => bookIn(shell, id)?.calcMode() ?? NOT_OPEN,
    setCalcMode: (id, byHand) => onBook(id, book => book.setCalcMode(byHand === true)),
    workOn: id => {
      const book = bookIn(shell, id);
      const done = book?.workOn() ?? 1;
      return { done, made: book === null || done < 1 ? null : afterChange(book, { ok: true, relayout: true }) };
    },
    workOutNow: id => ({ ...onBook(id, workedOut), said: bookIn(shell, id)?.leftAsItWas() ?? null }),
  } satisfies Partial<Handlers<typeof OPERATIONS>>;
}
