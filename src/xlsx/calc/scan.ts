/** A worksheet as the calculator holds it: scanned once, on the first ask, and kept for the calculator's life. */
import { formulasIn } from '../formula/reads.ts';
import type { FormulaRecord, SheetKey } from '../formula/types.ts';
import { BLANK } from '../formula/values.ts';
import { cellsOf, scanSheet } from '../read/sheet.ts';
import type { Area, CellRecord, RichError } from '../read/types.ts';
import { holds, newMemo } from './formulas.ts';
import { CellGrid, positionOf } from './grid.ts';
import { cellValue } from './stored.ts';
import type { CalcFormula, CalcOptions, CalcSheet, CalcState, LiveValues, StoredValue } from './types.ts';

/** Null for a sheet that is no worksheet, or has no part: every cell of it reads as empty. */
export function sheetOf(state: CalcState, sheet: SheetKey): CalcSheet | null {
  const known = state.scans.get(sheet);
  if (known !== undefined) return known;
  const live = state.options.live?.(sheet) ?? null;
  const scanned = live === null ? scan(state, sheet) : scanOver(state, sheet, live);
  state.scans.set(sheet, scanned);
  return scanned;
}

function scan(state: CalcState, sheet: SheetKey): CalcSheet | null {
  const info = state.sheets.find(each => each.index === sheet);
  if (info === undefined || info.type !== 'worksheet' || info.part === null) return null;
  const text = state.options.original(info.part);
  const scanned = scanSheet(text);

  const values = new CellGrid<StoredValue>();
  const rich = new CellGrid<RichError | null>();
  const hidden = new Set<number>();
  const marked = new Map<number, ReadonlyMap<string, string>>();
  for (const row of scanned.rows) {
    if (row.hidden) hidden.add(row.r);
    const cells = cellsOf(text, row);
    putValues({ values, rich }, cells, text, state.options);
    for (const { row: r, col, attrs } of cells) {
      if (attrs.has('vm') || attrs.has('cm')) marked.set(positionOf(r, col), attrs);
    }
  }

  const formulas = fileFormulas(sheet, text, marked);
  const whatIfs = formulas.values().filter(formula => formula.t === 'dataTable');
  return { index: sheet, info, values, rich, formulas, whatIfs, hidden, merges: scanned.merges };
}

/** Puts what some cells of a sheet hold into its grids. `text` is the text that was scanned. */
export function putValues(
  { values, rich }: Pick<CalcSheet, 'values' | 'rich'>,
  cells: readonly CellRecord[],
  text: string,
  { strings, richOf }: Pick<CalcOptions, 'strings' | 'richOf'>,
): void {
  for (const cell of cells) {
    const value = cellValue(cell, cell.own ?? text, strings, richOf);
    if (value !== BLANK) values.put(cell.row, cell.col, value);
    const vm = cell.attrs.get('vm');
    if (vm !== undefined && richOf !== undefined) rich.put(cell.row, cell.col, richOf(Number(vm)) ?? null);
  }
}

/** A sheet whose values somebody keeps up: its formulas are read when one is asked for. */
function scanOver(state: CalcState, sheet: SheetKey, live: LiveValues): CalcSheet | null {
  const info = state.sheets.find(each => each.index === sheet);
  if (info === undefined) return null;
  let whole: CalcSheet | null = null;
  const scanned = (): CalcSheet => (whole ??= scan(state, sheet)!);
  return {
    ...live,
    index: sheet,
    info,
    get formulas() {
      return scanned().formulas;
    },
    get whatIfs() {
      return scanned().whatIfs;
    },
  };
}

function fileFormulas(sheet: SheetKey, text: string, marked: ReadonlyMap<number, ReadonlyMap<string, string>>) {
  const records = ownFormulas(formulasIn(text).formulas);
  const formulas = new CellGrid<CalcFormula>();
  const masters = new Map<string, CalcFormula>();
  const add = (record: FormulaRecord, master: CalcFormula | null): CalcFormula => {
    const attrs = marked.get(positionOf(record.row, record.col)) ?? null;
    const formula = fileFormula(sheet, record, master, attrs);
    formulas.put(record.row, record.col, formula);
    return formula;
  };
  // A formula with a text of its own is read from it, whatever run it belongs to; a run's copies use the last such text.
  const copies: FormulaRecord[] = [];
  for (const record of records) {
    if (record.t !== 'shared' || record.si === null) add(record, null);
    else if (record.text === '') copies.push(record);
    else masters.set(record.si, add(record, null));
  }
  for (const record of copies) add(record, masters.get(record.si!) ?? null);
  return formulas;
}

/**
 * Leaves out the elements Excel writes without a text into the cells an array formula fills, to say that they too are
 * worked out every time: such a cell holds part of an answer, not a formula.
 */
function ownFormulas(records: readonly FormulaRecord[]): readonly FormulaRecord[] {
  const blocks = records.flatMap(({ t, area }) => (t === 'array' && area !== null ? [area] : []));
  // Cells of one block stand side by side, so the block found last is tried first.
  let last: Area | undefined;
  return records.filter(({ t, text, row, col }) => {
    if (t !== 'normal' || text !== '') return true;
    if (last === undefined || !holds(last, row, col)) last = blocks.find(block => holds(block, row, col));
    return last === undefined;
  });
}

function fileFormula(
  sheet: SheetKey,
  record: FormulaRecord,
  master: CalcFormula | null,
  attrs: ReadonlyMap<string, string> | null,
): CalcFormula {
  return {
    row: record.row,
    col: record.col,
    ref: record.ref,
    t: record.t,
    text: record.text,
    area: record.area,
    si: record.si,
    ca: record.ca,
    dt: record.dt,
    sheet,
    key: `${sheet}:${record.row}:${record.col}`,
    master,
    attrs,
    typed: false,
    cse: null,
    memo: newMemo(),
  };
}
