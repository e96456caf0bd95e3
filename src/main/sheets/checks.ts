/** What the page asks about formulas: the warnings of Excel's error checks, what reads what, and a formula stepped through. */

import type { ErrorCheck, StepsAnswer, TraceAnswer } from '../../bridge/types.ts';
import { type CheckedCell, type CheckKit, checksOf } from '../../xlsx/calc/errorchecks.ts';
import { stepsOf, valueText } from '../../xlsx/calc/stepthrough.ts';
import { reaches, readsOf, type TraceReads } from '../../xlsx/calc/traces.ts';
import type { TypedValue } from '../../xlsx/numbers/types.ts';
import { interpret } from '../../xlsx/numbers/typing.ts';
import { NO_SUCH_SHEET } from '../../xlsx/rail/checks.ts';
import { formulaHidden } from '../../xlsx/rail/features/locks.ts';
import { EVERY_CELL, holds, oneCell } from '../../xlsx/read/areas.ts';
import { addAll } from '../../xlsx/read/lists.ts';
import { partText } from '../../xlsx/read/parts.ts';
import type { Area, CellPlace, CellRecord, RowEntry } from '../../xlsx/read/types.ts';
import { cellRef, MAX_ROW, placeRef } from '../../xlsx/read/view.ts';
import { notIgnored } from '../../xlsx/tools/ignorederrors.ts';
import { namesIn } from '../../xlsx/tools/names.ts';
import { translateFormula } from '../../xlsx/write/refshift.ts';
import { cellIn, cellsAt, isFilled, type SheetCells } from './cells.ts';
import { calcOf, todayOf } from './prepare.ts';
import { isHidden } from './rows.ts';
import type { PreparedView } from './types.ts';
import { valueShown } from './values.ts';

const NO_CELLS = { ok: false, why: NO_SUCH_SHEET } as const;

// ---- Error checks -------------------------------------------------------------------------------------------------------

/** Rows looked through in one step. */
const STEP = 50;

/** Every warning of a sheet, in the order of its rows. */
export function* errorChecksOf(prep: PreparedView, index: number): Generator<void, readonly ErrorCheck[], void> {
  const cells = cellsAt(prep, index);
  return cells === null ? [] : notIgnored(yield* everyWarning(prep, cells), cells.ignored);
}

function* everyWarning(prep: PreparedView, cells: SheetCells): Generator<void, readonly ErrorCheck[], void> {
  const known = wholeList(prep, cells);
  if (known !== null) return known;
  const kit = kitOver(prep, cells);
  const list: ErrorCheck[] = [];
  const locks = new Map<number, boolean>();
  let checked = new CheckedRows(prep, cells);
  let rows = 0;
  const check = (): void => {
    addAll(list, checksOf(checked, kit));
    for (const [format, locked] of checked.locks) locks.set(format, locked);
    checked = new CheckedRows(prep, cells);
  };
  for (const entry of cells.entries(1, MAX_ROW)) {
    for (const cell of cells.row(entry.r)) checked.take(cell);
    if (++rows % STEP > 0) continue;
    check();
    yield;
  }
  check();
  wholeLists.set(cells.sheet.rows, { list, formulas: cells.formulas, locks });
  return list;
}

type Warned = {
  readonly list: readonly ErrorCheck[];
  /** The formats of the cells looked at, and whether each locks its cell. */
  readonly locks: ReadonlyMap<number, boolean>;
};

/** By the rows they were made from. */
const wholeLists = new WeakMap<readonly RowEntry[], Warned & { readonly formulas: SheetCells['formulas'] }>();

function wholeList(prep: PreparedView, { sheet, formulas }: SheetCells): readonly ErrorCheck[] | null {
  const known = wholeLists.get(sheet.rows);
  return known?.formulas === formulas && locksAlike(prep, known) ? known.list : null;
}

/** A row's error checks, with all that they were worked out from. */
type WarnedRow = Warned & {
  readonly rows: ReadonlyMap<number, readonly CellRecord[]>;
  readonly copies: ReadonlyMap<CellRecord, string | null>;
};

/** By row, and the columns looked at. */
const warnedRows = new WeakMap<SheetCells, Map<string, WarnedRow>>();

/** Rows whose warnings are kept: some screens. */
const MOST_WARNED = 2000;

/** The most rows of one block that are looked at. */
const MOST_ROWS = 2000;

/** The warnings of a block. Those of a row are kept for as long as all that they were worked out from is the same. */
export function warningsIn(prep: PreparedView, index: number, area: Area): readonly ErrorCheck[] {
  const cells = cellsAt(prep, index);
  if (cells === null) return [];
  const { top, left, right } = area;
  const bottom = Math.min(area.bottom, top + MOST_ROWS - 1);
  const whole = wholeList(prep, cells);
  if (whole !== null) {
    const inside = whole.filter(({ row, col }) => holds({ top, left, bottom, right }, row, col));
    return notIgnored(inside, cells.ignored);
  }
  let rows = warnedRows.get(cells);
  if (rows === undefined || rows.size > MOST_WARNED) warnedRows.set(cells, (rows = new Map()));
  const kit = kitOver(prep, cells);
  const found: ErrorCheck[] = [];
  for (const entry of cells.entries(top, bottom)) {
    const key = `${entry.r}:${left}:${right}`;
    let row = rows.get(key);
    if (row === undefined || !stands(prep, row, cells)) {
      const checked = new CheckedRows(prep, cells);
      const own = cells.row(entry.r);
      checked.rows.set(entry.r, own);
      for (const cell of own) if (cell.col >= left && cell.col <= right) checked.take(cell);
      const list = checksOf(checked, kit);
      rows.set(key, (row = { list, rows: checked.rows, copies: checked.copies, locks: checked.locks }));
    }
    addAll(found, row.list);
  }
  return notIgnored(found, cells.ignored);
}

const isLocked = ({ reader }: PreparedView, format: number): boolean => reader.styles.xfs[format]?.locked !== false;

function locksAlike(prep: PreparedView, { locks }: Warned): boolean {
  for (const [format, locked] of locks) if (isLocked(prep, format) !== locked) return false;
  return true;
}

const stands = (prep: PreparedView, row: WarnedRow, cells: SheetCells): boolean => {
  for (const [at, read] of row.rows) if (cells.row(at) !== read) return false;
  for (const [cell, formula] of row.copies) if (cells.formulas.own(cell) !== formula) return false;
  return locksAlike(prep, row);
};

/** The cells to be checked; any other is read when it is asked for. */
class CheckedRows extends Map<string, CheckedCell> {
  /** The rows looked into, as they were then. */
  readonly rows = new Map<number, readonly CellRecord[]>();
  /** The formulas of cells that do not write theirs out: what stands in other rows decides them. */
  readonly copies = new Map<CellRecord, string | null>();
  readonly locks = new Map<number, boolean>();
  readonly #prep: PreparedView;
  readonly #cells: SheetCells;
  readonly #others = new Map<string, CheckedCell | undefined>();

  constructor(prep: PreparedView, cells: SheetCells) {
    super();
    this.#prep = prep;
    this.#cells = cells;
  }

  /** Puts a cell among those to be checked. */
  take(cell: CellRecord): void {
    if (isFilled(cell)) this.set(`${cell.row}:${cell.col}`, this.#read(cell));
  }

  #read(cell: CellRecord): CheckedCell {
    const locked = isLocked(this.#prep, cell.s);
    this.locks.set(cell.s, locked);
    const formula = this.#cells.formulas.own(cell);
    if (cell.f === '' || (cell.f === null && formula !== null)) this.copies.set(cell, formula);
    return { value: valueShown(this.#prep, this.#cells, cell), formula, locked };
  }

  override get(key: string): CheckedCell | undefined {
    const known = super.get(key);
    if (known !== undefined || this.#others.has(key)) return known ?? this.#others.get(key);
    const colon = key.indexOf(':');
    const row = Number(key.slice(0, colon));
    const cells = this.#cells.row(row);
    this.rows.set(row, cells);
    const cell = cellIn(cells, Number(key.slice(colon + 1)));
    const found = cell === null ? undefined : this.#read(cell);
    this.#others.set(key, found);
    return found;
  }
}

/** Moved formulas, by their text and how far they went: the same ones are asked for after every typed value. */
const moved = new Map<string, ReturnType<typeof translateFormula>>();
const MOST_MOVED = 50_000;

function movedFormula(text: string, rows: number, cols: number): ReturnType<typeof translateFormula> {
  const key = `${rows}:${cols}:${text}`;
  const known = moved.get(key);
  if (known !== undefined) return known;
  if (moved.size >= MOST_MOVED) moved.clear();
  const formula = translateFormula(text, rows, cols);
  moved.set(key, formula);
  return formula;
}

const WORDS: TypedValue = { kind: 's', v: '', numFmtId: null, quotePrefix: null };

function kitOver(prep: PreparedView, { sheet }: SheetCells): CheckKit {
  const typed = new Map<string, TypedValue>();
  const options = { locale: prep.typing, today: todayOf(prep), date1904: prep.book.date1904 };
  const names = { sheet: sheet.info.name, names: () => null };
  return {
    interpret: text => {
      // Nothing without a figure in it is read as a number or a date.
      if (!/\d/.test(text)) return WORDS;
      let value = typed.get(text);
      if (value === undefined) {
        typed.set(text, (value = interpret(text, { numFmtId: 0, code: 'General' }, options)));
      }
      return value;
    },
    translate: movedFormula,
    // Only a block of several cells can leave one out.
    refs: text => (text.includes(':') ? readsOf(text, names).areas : []),
  };
}

// ---- What reads what ----------------------------------------------------------------------------------------------------

/** The cells a cell's formula reads, or the formulas that read the cell, one step away. */
export function* traceOf(
  prep: PreparedView,
  index: number,
  place: CellPlace,
  which: 'reads' | 'readBy',
): Generator<void, TraceAnswer, void> {
  const cells = cellsAt(prep, index);
  if (cells === null) return NO_CELLS;
  const cell = cells.at(place.row, place.col);
  const own = cell === null ? null : cells.formulas.own(cell);
  const target = cells.sheet.info.name;
  const read = readerOfNames(prep);
  if (which === 'reads') {
    if (own === null) return { ok: true, formula: false, cells: [], other: false };
    if (isHidden(prep, cells, place)) return { ok: false, why: formulaHidden(placeRef(place)) };
    const { areas, other } = read(own, index, target);
    return { ok: true, formula: true, cells: areas, other };
  }
  const found: Area[] = [];
  let other = false;
  for (const { index: at } of prep.book.sheets) {
    const sheet = cellsAt(prep, at);
    if (sheet === null || (at !== index && other)) continue;
    let row = 0;
    for (const each of sheet.block(EVERY_CELL)) {
      if (each.row !== row) yield;
      row = each.row;
      const formula = sheet.formulas.own(each);
      if (formula === null || !reaches(read(formula, at, target), place.row, place.col)) continue;
      // What a hidden formula reads is hidden with it.
      if (isHidden(prep, sheet, each)) continue;
      if (at === index) found.push(oneCell(each.row, each.col));
      else {
        other = true;
        break;
      }
    }
  }
  return { ok: true, formula: own !== null, cells: found, other };
}

/** What a formula of a sheet reads on a target; a sheet's own name is found before the workbook's. */
function readerOfNames({ book }: PreparedView): (formula: string, sheet: number, target: string) => TraceReads {
  const names = Map.groupBy(namesIn(partText(book.pkg, book.workbookPart)), ({ name }) => name.toLowerCase());
  return (formula, sheet, target) =>
    readsOf(formula, {
      sheet: book.sheets[sheet]?.name ?? '',
      target,
      names: (name, prefix) => {
        const scope =
          prefix === null ? sheet : book.sheets.findIndex(one => one.name.toLowerCase() === prefix.toLowerCase());
        const known = names.get(name.toLowerCase());
        return known?.find(one => scope >= 0 && one.scope === scope) ?? known?.find(one => one.scope === -1) ?? null;
      },
    });
}

// ---- Steps ----------------------------------------------------------------------------------------------------------------

/** What the bar shows in a cell of a what-if table; no function has that name. */
const OF_TABLE = /^TABLE\(/;

export function stepsFor(prep: PreparedView, index: number, place: CellPlace): StepsAnswer {
  const cells = cellsAt(prep, index);
  if (cells === null) return NO_CELLS;
  const { row, col } = place;
  const ref = cellRef(row, col);
  const cell = cells.at(row, col);
  const formula = cell === null ? null : cells.formulas.own(cell);
  if (formula === null) return { ok: false, why: `${ref} holds no formula to step through.` };
  if (isHidden(prep, cells, place)) {
    return { ok: false, why: formulaHidden(ref) };
  }
  if (OF_TABLE.test(formula)) {
    return { ok: false, why: `${ref} is worked out by a what-if table, all of it together, and has no steps.` };
  }
  const answer = stepsOf(formula, piece => calcOf(prep).workPiece(index, row, col, piece));
  // The day may be another since, the answers may wait to be worked out, and another program may have its own.
  if (!answer.ok || cell === null || valueText(valueShown(prep, cells, cell)) === answer.value) return answer;
  const why = `${ref} shows another answer than this one: its own was worked out before, or by another program.`;
  return { ok: false, why, steps: answer.steps };
}
