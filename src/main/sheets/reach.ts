/**
 * How far anything shows on a sheet: a value or a formula, be it white on white, a border, shading, a thing. Excel prints no
 * blank pages past that, whatever formats the cells there have. What stands in hidden rows and columns does not count.
 */
import { advancesIn } from '../../xlsx/display/advances.ts';
import { oneCell } from '../../xlsx/read/areas.ts';
import { firstNot, firstRowFrom } from '../../xlsx/read/ordered.ts';
import { parseRange } from '../../xlsx/read/sheet.ts';
import type { Area, CellRecord, Look, ReaderSheet, RowEntry, ShownCell } from '../../xlsx/read/types.ts';
import { colNumber, MAX_COL } from '../../xlsx/read/view.ts';
import type { PrintSheet } from '../../xlsx/tools/pages.ts';
import { cellIn, cellsAt, type SheetCells } from './cells.ts';
import { rulesOf, sparksOf, tablesOf } from './givenlooks.ts';
import type { PreparedView } from './types.ts';

/** Where columns start on paper at 100%, in CSS pixels from the first. */
type Starts = (col: number) => number;

type Reach = {
  /** Null where nothing shows. */
  readonly extent: PrintSheet['extent'] | null;
  readonly reach: NonNullable<PrintSheet['reach']>;
};

/** `things` are the cells that lie under what is drawn on the sheet. */
export function reachOn(prep: PreparedView, index: number, things: readonly Area[], starts: Starts): Reach {
  const cells = cellsAt(prep, index);
  if (cells === null) return { extent: null, reach: () => 0 };
  const { rows } = cells.sheet;
  const { last, lastRow, lastCol } = rowsReach(prep, cells, starts);
  const areas = [
    ...things,
    ...laidOn(prep, index),
    ...ruledOn(prep, index, cells, last),
    ...joinsFilled(prep, cells, last, starts),
  ];
  const maxRow = areas.reduce((most, { bottom }) => Math.max(most, bottom), lastRow);
  const maxCol = areas.reduce((most, { right }) => Math.max(most, right), lastCol);
  return {
    extent: maxRow === 0 || maxCol === 0 ? null : { maxRow, maxCol },
    reach: ([top, bottom]) => {
      let reach = 0;
      for (let at = firstRowFrom(rows, top); at < rows.length && rows[at]!.r <= bottom; at++) {
        if (last[at]! > reach) reach = last[at]!;
      }
      for (const area of areas) if (area.top <= bottom && area.bottom >= top) reach = Math.max(reach, area.right);
      return reach;
    },
  };
}

// ---- Cells ---------------------------------------------------------------------------------------------------------------

type RowsReach = {
  readonly rows: readonly RowEntry[];
  /** What else it was made from. */
  readonly from: readonly unknown[];
  /** By the place of each row the last column in which it shows something; 0 for none. */
  readonly last: Uint16Array;
  readonly lastRow: number;
  readonly lastCol: number;
};

/** By a sheet's cells, which stay the same record while it is open. */
const known = new WeakMap<SheetCells, RowsReach>();

/** Rows that are the very same need no second look. */
function rowsReach(prep: PreparedView, cells: SheetCells, starts: Starts): RowsReach {
  const { looks, reader } = prep;
  const { rows, text, cols, merges, format } = cells.sheet;
  const from = [looks, text, cols, merges, format];
  const before = known.get(cells);
  const had = before?.from.every((one, at) => one === from[at]) ? before : null;
  const joined = new Set(merges.map(({ top, left }) => `${top}:${left}`));
  const seen: Seen = {
    shows: looks.map(isSeen),
    hidden: hiddenColumns(cols),
    shared: reader.strings.text,
    words: cell => wordsIn(prep, cells, cell),
    end: (row, words) =>
      joined.size > 0 && joined.has(`${row}:${words.col}`) ? words.col : textEnd(looks, words, words.col, starts),
  };
  const last = new Uint16Array(rows.length);
  if (had) last.set(had.last.subarray(0, rows.length));
  const was = had?.rows ?? [];
  for (let at = 0; at < rows.length; at++) if (was[at] !== rows[at]) last[at] = rowReach(cells, rows[at]!, seen);
  let lastCol = 0;
  for (let at = 0; at < last.length; at++) if (last[at]! > lastCol) lastCol = last[at]!;
  const lastRow = lastCol === 0 ? 0 : rows[last.findLastIndex(col => col > 0)]!.r;
  const made = { rows, from, last, lastRow, lastCol };
  known.set(cells, made);
  return made;
}

const WHITE = /^#f{6}$/i;

/** Whether an empty cell of the look shows. White paper shows no white. */
const isSeen = ({ fill, border, diagonal }: Look): boolean =>
  (fill !== null && !WHITE.test(fill)) ||
  [border.left, border.right, border.top, border.bottom, diagonal].some(Boolean);

function hiddenColumns(cols: ReaderSheet['cols']): Uint8Array {
  const hidden = new Uint8Array(MAX_COL + 1);
  for (const { min, max, hidden: is } of cols) if (is) hidden.fill(1, min, max + 1);
  return hidden;
}

type Seen = {
  /** By format. */
  readonly shows: readonly boolean[];
  readonly hidden: Uint8Array;
  readonly shared: (index: number) => string | undefined;
  readonly words: (cell: CellRecord) => Words;
  /** The last column into which a text runs on. */
  readonly end: (row: number, words: Words) => number;
};

const CELL = /<c r="([A-Z]+)\d+"(?: s="(\d+)")?([^>]*)>(<\/c>|<v\/><\/c>|<v><\/v><\/c>)?/y;

/** Cells stand in order, so they are read from the row's end, and mostly one is enough. */
function rowReach(cells: SheetCells, row: RowEntry, { shows, hidden, shared, words, end }: Seen): number {
  if (row.empty || row.hidden) return 0;
  const source = (row.own ?? cells.sheet.text).slice(row.start, row.end);
  for (let until = source.length; until > 0; ) {
    const at = source.lastIndexOf('<c', until - 1);
    CELL.lastIndex = at;
    const found = at < 0 ? null : CELL.exec(source);
    // Another program's cells are read one by one.
    if (found === null) break;
    const [, letters = '', format = '0', more = '', nothing] = found;
    const col = colNumber(letters);
    const isEmpty = nothing !== undefined || more.endsWith('/');
    if (hidden[col] === 0 && (!isEmpty || shows[Number(format)])) {
      if (isEmpty || !TEXT.test(more)) return col;
      // Most texts are shared ones, and found without reading their cells.
      const place = more.includes(' t="s"') ? SHARED.exec(source.slice(CELL.lastIndex, until)) : null;
      const text = place === null ? undefined : shared(Number(place[1]));
      if (text === undefined) break;
      return end(row.r, { col, s: Number(format), text, kind: 'text' });
    }
    until = at;
    if (at === 0) return 0;
  }
  const last = cells.cellsIn(row).findLast(cell => hidden[cell.col] === 0 && (isFilled(cell) || shows[cell.s]));
  return last === undefined ? 0 : isFilled(last) ? end(row.r, words(last)) : last.col;
}

const TEXT = / t="(?:s|str|inlineStr)"/;
const SHARED = /^<v>(\d+)<\/v><\/c>$/;

const isFilled = ({ v, f, is }: CellRecord): boolean => Boolean(v) || f !== null || is !== null;

// ---- What lies over them ----------------------------------------------------------------------------------------------------

/** Tables, whose styles draw empty cells too, and sparklines. */
function laidOn(prep: PreparedView, index: number): readonly Area[] {
  const sparks = Array.from(sparksOf(prep, index).keys(), key => {
    const [row = 1, col = 1] = key.split(':').map(Number);
    return oneCell(row, col);
  });
  return [...tablesOf(prep, index).map(({ area }) => area), ...sparks];
}

/** So many cells are looked at for what colour rules shade past the last that is filled. */
const MOST_RULED = 50_000;

/** Empty cells that colour rules shade or line, within the cells that the file has. */
function ruledOn(prep: PreparedView, index: number, { sheet }: SheetCells, last: Uint16Array): readonly Area[] {
  const rules = rulesOf(prep, index);
  if (rules === null) return [];
  const ruled = rules.rules.flatMap(({ areas }) => areas);
  const right = Math.min(
    parseRange(sheet.dimension)?.right ?? MAX_COL,
    ruled.reduce((most, area) => Math.max(most, area.right), 0),
  );
  /** Stretches of rows to which the rules could add something. */
  const asked: [first: number, last: number][] = [];
  let left = MOST_RULED;
  const downwards = ruled.sort((a, b) => a.top - b.top);
  let [begun, ruledTo] = [0, 0];
  for (const [at, { r, hidden }] of sheet.rows.entries()) {
    while (begun < downwards.length && downwards[begun]!.top <= r)
      ruledTo = Math.max(ruledTo, downwards[begun++]!.bottom);
    if (hidden || last[at]! >= right || r > ruledTo) continue;
    left -= right;
    if (left < 0) break;
    const before = asked.at(-1);
    if (before?.[1] === r - 1) before[1] = r;
    else asked.push([r, r]);
  }
  return asked.flatMap(rows =>
    Array.from(rules.forRows(...rows, right)).flatMap(([key, { fill, border }]) => {
      const [row = 1, col = 1] = key.split(':').map(Number);
      const shows = (fill !== undefined && fill !== 'none' && !WHITE.test(fill)) || Object.values(border).some(Boolean);
      const isPast = shows && col > last[sheet.rowIndex.get(row)!]!;
      return isPast ? oneCell(row, col) : [];
    }),
  );
}

/** The joined cells that their first one fills, as far as its text goes. */
function joinsFilled(prep: PreparedView, cells: SheetCells, last: Uint16Array, starts: Starts): readonly Area[] {
  const { merges, rowIndex } = cells.sheet;
  return merges.flatMap(area => {
    const reach = last[rowIndex.get(area.top) ?? -1] ?? 0;
    // Empty, or nothing to add to what its row shows.
    if (reach < area.left || (reach >= area.right && area.top === area.bottom)) return [];
    const first = cellIn(cells.row(area.top), area.left);
    if (first === null || !isFilled(first)) return [];
    return { ...area, right: textEnd(prep.looks, wordsIn(prep, cells, first), area.right, starts) };
  });
}

// ---- Texts ------------------------------------------------------------------------------------------------------------------

/** Between a cell's edge and its text, and what one step of indent moves that, in CSS pixels. */
const PAD = 3;
const INDENT = 9;

/** What a cell shows. */
type Words = Pick<CellRecord, 'col' | 's'> & Pick<ShownCell, 'text' | 'kind'>;

function wordsIn({ reader }: PreparedView, { sheet }: SheetCells, cell: CellRecord): Words {
  const { text = '', kind = 'text' } = reader.display(sheet, cell) ?? {};
  return { col: cell.col, s: cell.s, text, kind };
}

/** By font, the widths of the first letters as shares of the em; 0 for one not asked for yet. */
const letters = new WeakMap<Look['font'], Float64Array>();
const LETTERS = 0x250;

/** A text's width as a share of the em. */
function widthIn(font: Look['font'], text: string): number {
  const known = letters.get(font) ?? new Float64Array(LETTERS);
  letters.set(font, known);
  let advance: ReturnType<typeof advancesIn> | null = null;
  let width = 0;
  for (const char of text) {
    const code = char.codePointAt(0)!;
    const own = known[code] || (advance ??= advancesIn(font))(char);
    if (code < LETTERS) known[code] = own;
    width += own;
  }
  return width;
}

/**
 * The last column in which a cell's text stands: a long one runs on over the empty cells after it, and is printed there.
 * `right` is where the cell ends, which differs from its own column in joined ones.
 */
function textEnd(looks: readonly Look[], { col, s, text, kind }: Words, right: number, starts: Starts): number {
  const { align, font } = looks[s] ?? looks[0]!;
  const isJoined = right > col;
  const isHeld = isJoined || align.wrap || align.shrink || align.rotation !== 0;
  if (isHeld && !isJoined) return right;
  const side = align.horizontal === 'general' ? (kind === 'text' ? 'left' : 'right') : align.horizontal;
  if (side !== 'left' && side !== 'center' && side !== 'centerContinuous') return right;
  const [from, to] = [starts(col), starts(right + 1)];
  const em = (font.size * 96) / 72;
  const width = widthIn(font, text) * em;
  const end = side === 'center' ? (from + to + width) / 2 : from + PAD + align.indent * INDENT + width;
  // No page is printed for half a letter: the page before has room for that beside its last column.
  const last = Math.min(end - em / 2, isHeld ? to : starts(MAX_COL + 1));
  if (!isJoined && last <= to) return right;
  return col + firstNot(MAX_COL - col, at => starts(col + at + 1) < last);
}
