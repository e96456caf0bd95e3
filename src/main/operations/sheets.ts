/** What the page draws a sheet from, where the keyboard's jumps land, and the sheets themselves. */
import type { Handlers, OPERATIONS } from '../../bridge/operations.ts';
import type { Direction, ErrorCheck, OutlineSide, WatchedCell } from '../../bridge/types.ts';
import type { Session } from '../session/index.ts';
import {
  cellDetail,
  chartAt,
  linkAt,
  pictureAt,
  placeNamed,
  resolveFonts,
  sheetRows,
  sheetView,
  thingsAt,
  watchedCell,
} from '../sheets/index.ts';
import type { Reading } from '../slices.ts';
import {
  blockIn,
  bookAndSheet,
  bookIn,
  cellIn,
  isPlace,
  NO_SHEET,
  NOT_A_CELL,
  NOT_OPEN,
  numberIn,
  recordIn,
  refusal,
  textIn,
} from './checks.ts';
import { cellOn } from './comeback.ts';
import { afterChange, type Result } from './replies.ts';
import type { Shell } from './types.ts';

const MAX_WATCHED = 200;
const DIRECTIONS: readonly unknown[] = ['up', 'down', 'left', 'right'];
/** Nothing to look through. */
// biome-ignore lint/correctness/useYield: it is over at once
function* noWarnings(): Generator<void, readonly ErrorCheck[], void> {
  return [];
}
const NO_GROUPS: OutlineSide = { groups: [], depth: 0, below: true };

export function sheetHandlers(shell: Shell) {
  const at = (id: unknown, index: unknown) => bookAndSheet(shell, id, index);
  /** A long reading, let go for the next of its kind: `otherwise` is then nobody's answer. */
  const read = async <Answer>(
    kind: string,
    book: Session,
    begin: () => Reading<Answer>,
    otherwise: Answer,
  ): Promise<Answer> => (await shell.inSlices(kind, () => book.prep, begin)) ?? otherwise;
  /** A change of the sheets themselves. */
  const changed = (id: unknown, index: unknown, change: (book: Session, i: number) => Result) => {
    const on = at(id, index);
    return on === null ? NO_SHEET : afterChange(on.book, change(on.book, on.i));
  };

  return {
    sheet: (id, index, dpr, drawing) => {
      const on = at(id, index);
      if (on === null) return NOT_OPEN;
      const { book, i } = on;
      book.shownSheet = book.prep.book.sheets[i]?.key ?? null;
      const scale = numberIn(dpr);
      const view = sheetView(book.prep, i, scale > 0 && scale <= 8 ? scale : 1);
      return view.ok && view.drawing !== undefined && view.drawing === drawing ? { ...view, held: [] } : view;
    },
    rows: (id, index, first, last) => {
      const on = at(id, index);
      const [from, to] = [numberIn(first), numberIn(last)];
      return on === null || !Number.isFinite(from) || !Number.isFinite(to)
        ? []
        : sheetRows(on.book.prep, on.i, from, to);
    },
    things: (id, index, list) => {
      const on = at(id, index);
      return on === null || !Array.isArray(list) ? [] : thingsAt(on.book.prep, on.i, list);
    },
    picture: (id, index, n) => {
      const on = at(id, index);
      const place = numberIn(n);
      return on === null || !Number.isInteger(place) || place < 0
        ? refusal('There is no picture there.')
        : pictureAt(on.book.prep, on.i, place, (...picture) => shell.pictures.offer(on.book, ...picture));
    },
    chart: (id, index, n, width, height) => {
      const on = at(id, index);
      const place = numberIn(n);
      return on === null || !Number.isInteger(place) || place < 0
        ? refusal('There is no chart there.')
        : chartAt(on.book.prep, on.i, place, numberIn(width), numberIn(height));
    },
    cell: (id, index, ref) => {
      const on = at(id, index);
      const cell = cellIn(ref);
      if (on === null || cell === null) return null;
      on.book.chosen = cellOn(on.book, on.i, cell);
      const detail = cellDetail(on.book.prep, on.i, cell);
      const left = detail?.formula ? on.book.leftAt(on.i, detail.ref, detail.shown) : null;
      return detail && left ? { ...detail, left } : detail;
    },
    watch: (id, list) => {
      const book = bookIn(shell, id);
      if (book === null) return NOT_OPEN;
      const cells = (Array.isArray(list) ? list : []).slice(0, MAX_WATCHED).map((item): WatchedCell => {
        const { sheet, ref } = recordIn(item);
        const on = at(id, sheet);
        const cell = cellIn(textIn(ref));
        if (on === null || cell === null) return { gone: true };
        const sheetName = book.prep.book.sheets[on.i]?.name ?? '';
        return { sheet: on.i, sheetName, ref: cell, ...watchedCell(book.prep, on.i, cell) };
      });
      return { ok: true, cells };
    },
    resolveFonts: (id, available) => {
      const book = bookIn(shell, id);
      if (book === null) return { byFont: {}, summary: '' };
      const found = typeof available === 'object' && available !== null ? Object.entries(available) : [];
      return resolveFonts(book.prep, new Map(found.map(([name, there]) => [name, there === true])));
    },
    openLink: async (id, index, ref) => {
      const on = at(id, index);
      const cell = cellIn(ref);
      const link = on === null || cell === null ? null : linkAt(on.book.prep, on.i, cell);
      if (link === null) return { opened: false };
      return 'internal' in link
        ? { opened: false, internal: link.internal }
        : { opened: await shell.openExternally(link.external) };
    },

    warnings: (id, index, range) => {
      const on = at(id, index);
      const block = blockIn(range);
      return on === null || block === null ? [] : on.book.warnings(on.i, block);
    },
    errorChecks: async (id, index) => {
      const [book, on] = [bookIn(shell, id), at(id, index)];
      // Asked of no sheet, it ends the reading that is still under way.
      if (book !== null && on === null) await read('checks', book, noWarnings, []);
      if (on === null) return NOT_OPEN;
      return { ok: true, list: await read('checks', on.book, () => on.book.errorChecks(on.i), []) };
    },
    steps: (id, index, ref) => {
      const on = at(id, index);
      const cell = cellIn(ref);
      return on === null ? NOT_OPEN : cell === null ? NOT_A_CELL : on.book.steps(on.i, cell);
    },
    trace: (id, index, ref, which) => {
      const on = at(id, index);
      const cell = cellIn(ref);
      if (on === null) return NOT_OPEN;
      if (cell === null) return NOT_A_CELL;
      return read('trace', on.book, () => on.book.trace(on.i, cell, which === 'readBy' ? 'readBy' : 'reads'), NOT_OPEN);
    },
    outlineOf: (id, index) => {
      const on = at(id, index);
      return on === null ? { rows: NO_GROUPS, cols: NO_GROUPS } : on.book.outlineOf(on.i);
    },

    jump: (id, index, row, col, dir) => {
      const on = at(id, index);
      const [r, c] = [numberIn(row), numberIn(col)];
      if (on === null || !isPlace(r, c) || !DIRECTIONS.includes(dir)) return null;
      return on.book.jump(on.i, r, c, dir as Direction);
    },
    region: (id, index, row, col) => {
      const on = at(id, index);
      const [r, c] = [numberIn(row), numberIn(col)];
      return on === null || !isPlace(r, c) ? null : on.book.region(on.i, r, c);
    },
    fillsTo: (id, index, range) => {
      const [on, block] = [at(id, index), blockIn(range)];
      return on === null || block === null ? null : on.book.fillsTo(on.i, block);
    },
    lastCell: (id, index) => {
      const on = at(id, index);
      return on === null ? null : on.book.lastCell(on.i);
    },
    totals: (id, index, range) => {
      const on = at(id, index);
      const block = blockIn(range);
      return on === null || block === null ? null : read('totals', on.book, () => on.book.totals(on.i, block), null);
    },
    placeNamed: (id, index, words) => {
      const on = at(id, index);
      return on === null ? NOT_OPEN : placeNamed(on.book.prep, on.i, textIn(words));
    },
    // An empty text finds nothing, and ends a search that is under way.
    find: (id, query) => {
      const book = bookIn(shell, id);
      const nothing = { hits: [], more: false };
      if (book === null || typeof query !== 'string' || query.length > 255) return nothing;
      return read('find', book, () => book.find(query), nothing);
    },

    view: (id, index, change) => {
      const on = at(id, index);
      if (on === null) return NOT_OPEN;
      const result = on.book.view(on.i, recordIn(change));
      return { ...afterChange(on.book, result), view: result.ok ? result.view : null };
    },
    viewOf: (id, index) => {
      const on = at(id, index);
      return on === null ? null : on.book.viewOf(on.i);
    },
    viewPlace: (id, index, place) => {
      const on = at(id, index);
      return on === null ? { ok: false } : on.book.viewPlace(on.i, recordIn(place));
    },
    tabPalette: id => {
      const on = at(id, 0);
      return on === null ? { theme: [], standard: [] } : on.book.tabPalette();
    },

    sheetRename: (id, index, name) =>
      typeof name === 'string' && name.length <= 100
        ? changed(id, index, (book, i) => book.renameSheet(i, name))
        : refusal('That is not a name a sheet can have.'),
    sheetAdd: (id, after) => {
      const book = bookIn(shell, id);
      if (book === null) return NOT_OPEN;
      const place = numberIn(after);
      if (!Number.isInteger(place) || place < -1 || place >= book.sheetCount()) return NO_SHEET;
      return afterChange(book, book.addSheet(place));
    },
    sheetCopy: (id, index) => changed(id, index, (book, i) => book.copySheet(i)),
    sheetMove: (id, index, to) => changed(id, index, (book, i) => book.moveSheet(i, numberIn(to))),
    sheetDelete: (id, index) => changed(id, index, (book, i) => book.deleteSheet(i)),
    sheetState: (id, index, state) =>
      state === 'hidden' || state === 'visible'
        ? changed(id, index, (book, i) => book.sheetState(i, state))
        : refusal('A sheet is hidden or shown, nothing else.'),
  } satisfies Partial<Handlers<typeof OPERATIONS>>;
}
