/** A worksheet as the calculator holds it: scanned once, on the first ask, and kept for the calculator's life. */
import { FilledDown } from '../formula/filleddown.ts';
import { formulasIn } from '../formula/reads.ts';
import { Recent } from '../formula/recent.ts';
import type { FormulaRecord, SheetKey } from '../formula/types.ts';
import { BLANK } from '../formula/values.ts';
import { holds } from '../read/areas.ts';
import { firstRowFrom } from '../read/ordered.ts';
import { eachCellOf } from '../read/plaincells.ts';
import { scanSheet } from '../read/sheet.ts';
import { findTag, flagAttr } from '../read/tags.ts';
import type { Area, CellRecord, RichError, RowEntry } from '../read/types.ts';
import { newTextMemo } from './formulas.ts';
import { CellGrid, LateRows } from './grid.ts';
import { cellValue, plainValue } from './stored.ts';
import type {
  CalcFormula,
  CalcSheet,
  CalcState,
  FormulaMemo,
  LiveValues,
  StaleCell,
  StoredOptions,
  StoredValue,
  TextMemo,
} from './types.ts';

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
  const { options } = state;
  const { part } = info;
  const text = options.textOf(part);
  const scanned = options.scanOf?.(part) ?? scanSheet(text);
  const { zeroHeight } = scanned.format;
  const unlikeUnlisted = new Set<number>();
  for (const row of scanned.rows) if (row.hidden !== zeroHeight) unlikeUnlisted.add(row.r);
  const hidden = zeroHeight ? { has: (row: number) => !unlikeUnlisted.has(row) } : unlikeUnlisted;
  const { values, rich } = storedValues(
    text,
    scanned.rows,
    { ...options, date1904: state.book.date1904 },
    state.unwritten.get(sheet) ?? [],
  );
  return new SheetRead(
    { index: sheet, info, values, rich, hidden, merges: scanned.merges },
    {
      formulas: () => fileFormulas(sheet, options.formulasOf?.(part) ?? formulasIn(text).formulas),
      transition: () => flagAttr(findTag(text, 'sheetPr', 0, scanned.data.start), 'transitionEvaluation'),
    },
  );
}

type LateFacts = { readonly [Fact in 'formulas' | 'transition']: () => CalcSheet[Fact] };

/**
 * A sheet whose formulas are read when one is asked for. It is a class for the sake of memory: the engine holds on for a while
 * to all that the getters of a record reach, though the record is gone, and these reach the sheet's whole text.
 */
export class SheetRead implements CalcSheet {
  readonly index: CalcSheet['index'];
  readonly info: CalcSheet['info'];
  readonly values: CalcSheet['values'];
  readonly rich: CalcSheet['rich'];
  readonly hidden: CalcSheet['hidden'];
  readonly merges: CalcSheet['merges'];
  readonly #late: LateFacts;
  #formulas: CalcSheet['formulas'] | null = null;
  #whatIfs: CalcSheet['whatIfs'] | null = null;
  #transition: boolean | null = null;

  constructor(read: Omit<CalcSheet, keyof LateFacts | 'whatIfs'>, late: LateFacts) {
    this.index = read.index;
    this.info = read.info;
    this.values = read.values;
    this.rich = read.rich;
    this.hidden = read.hidden;
    this.merges = read.merges;
    this.#late = late;
  }

  get formulas(): CalcSheet['formulas'] {
    return (this.#formulas ??= this.#late.formulas());
  }

  get whatIfs(): CalcSheet['whatIfs'] {
    return (this.#whatIfs ??= this.formulas.values().filter(formula => formula.t === 'dataTable'));
  }

  get transition(): boolean {
    return (this.#transition ??= this.#late.transition());
  }
}

/** What a sheet's cells hold, read when somebody asks for cells near them; `unwritten` are answers known otherwise. */
function storedValues(
  text: string,
  rows: readonly RowEntry[],
  options: StoredOptions,
  unwritten: readonly StaleCell[],
): Pick<CalcSheet, 'values' | 'rich'> {
  const inOrder = rows.every(({ r }, at) => at === 0 || r > rows[at - 1]!.r);
  const late =
    !inOrder || unwritten.length > 0
      ? null
      : new LateRows(rows.at(-1)?.r ?? 0, (top, bottom) => {
          for (let at = firstRowFrom(rows, top); at < rows.length && rows[at]!.r <= bottom; at++) put(rows[at]!);
        });
  const grids = { values: new CellGrid<StoredValue>(late), rich: new CellGrid<RichError | null>(late) };
  const put = (row: RowEntry): void => putRow(grids, row, text, options);
  if (late === null) rows.forEach(put);
  for (const { row, col, answer } of unwritten) grids.values.put(row, col, answer!);
  return grids;
}

/** Puts what a row's cells hold into its sheet's grids. `text` is the text that was scanned. */
export function putRow(
  grids: Pick<CalcSheet, 'values' | 'rich'>,
  row: RowEntry,
  text: string,
  options: StoredOptions,
): void {
  eachCellOf(
    text,
    row,
    (cell, source) => {
      if (cell.from < 0 && !cell.formula) return;
      const value = plainValue(source, cell, options.strings);
      if (value !== BLANK) grids.values.put(row.r, cell.col, value);
    },
    cell => putValues(grids, [cell], text, options),
  );
}

/** Puts in the values of some cells that have been read. */
export function putValues(
  { values, rich }: Pick<CalcSheet, 'values' | 'rich'>,
  cells: readonly CellRecord[],
  text: string,
  options: StoredOptions,
): void {
  const { richOf } = options;
  for (const cell of cells) {
    const value = cellValue(cell, cell.own ?? text, options);
    if (value !== BLANK) values.put(cell.row, cell.col, value);
    const vm = cell.attrs.get('vm');
    if (vm !== undefined && richOf !== undefined) rich.put(cell.row, cell.col, richOf(Number(vm)) ?? null);
  }
}

/** A sheet whose values somebody keeps up: its formulas are read when one is asked for. */
function scanOver(state: CalcState, sheet: SheetKey, live: LiveValues): CalcSheet | null {
  const info = state.sheets.find(each => each.index === sheet);
  if (info === undefined) return null;
  return new SheetRead(
    { ...live, index: sheet, info },
    { formulas: () => scan(state, sheet)!.formulas, transition: () => scan(state, sheet)!.transition },
  );
}

function fileFormulas(sheet: SheetKey, found: readonly FormulaRecord[]): CellGrid<CalcFormula> {
  const records = ownFormulas(found);
  const formulas = new CellGrid<CalcFormula>();
  const said = new Recent<TextMemo>();
  const put = (record: FormulaRecord, alike: Alike): CalcFormula => {
    const formula = new FileFormula(record, alike);
    formulas.put(record.row, record.col, formula);
    return formula;
  };
  const alone = (record: FormulaRecord): CalcFormula => {
    const text = said.get(record.text) ?? newTextMemo();
    if (record.text !== '') said.set(record.text, text);
    return put(record, { sheet, master: null, said: text });
  };
  const like = (master: CalcFormula): Alike => ({ sheet, master, said: master.memo.said });
  const filled = new FilledDown<Alike>();
  const own = (record: FormulaRecord): void => {
    const known = filled.find(record);
    if (known) put(record, known.learnt);
    else filled.keep(record, like(alone(record)));
  };
  // A formula with a text of its own is read from it, whatever run it belongs to; a run's copies use the last such text.
  const masters = new Map<string, Alike>();
  const copies: FormulaRecord[] = [];
  for (const record of records) {
    if (record.t === 'normal' && record.text !== '') own(record);
    else if (record.t !== 'shared' || record.si === null) alone(record);
    else if (record.text === '') copies.push(record);
    else masters.set(record.si, like(alone(record)));
  }
  for (const record of copies) {
    const known = masters.get(record.si!);
    if (known) put(record, known);
    else alone(record);
  }
  return formulas;
}

/**
 * Leaves out the elements Excel writes without a text into the cells an array formula fills, to say that they too are
 * worked out every time: such a cell holds part of an answer, not a formula.
 */
function ownFormulas(records: readonly FormulaRecord[]): readonly FormulaRecord[] {
  const blocks: Area[] = [];
  for (const { t, area } of records) if (t === 'array' && area !== null) blocks.push(area);
  if (blocks.length === 0) return records;
  // Cells of one block stand side by side, so the block found last is tried first.
  let last: Area | undefined;
  return records.filter(({ t, text, row, col }) => {
    if (t !== 'normal' || text !== '') return true;
    if (last === undefined || !holds(last, row, col)) last = blocks.find(block => holds(block, row, col));
    return last === undefined;
  });
}

const fileFormula = (sheet: SheetKey, record: FormulaRecord, master: CalcFormula | null, said: TextMemo): CalcFormula =>
  new FileFormula(record, { sheet, master, said });

/** A formula of the file with nothing learnt of it yet. */
export const readAnew = (formula: CalcFormula, master: CalcFormula | null, said: TextMemo): CalcFormula =>
  fileFormula(formula.sheet, formula instanceof FileFormula ? formula.record : formula, master, said);

/** What the formulas that are filled down a column have alike. */
type Alike = { readonly sheet: SheetKey; readonly master: CalcFormula | null; readonly said: TextMemo };

/** What is learnt of a formula when it is worked out, which happens to few of a large sheet's. */
class Learnt {
  reads: FormulaMemo['reads'] = null;
  problem: FormulaMemo['problem'] = undefined;
  walk = 0;
  place = 0;
  fileReadsSpill = false;
}

const NOTHING_LEARNT: Readonly<Learnt> = new Learnt();

/**
 * A formula of the file: its record, and what is learnt of it. There may be hundreds of thousands, so what the record says
 * is not said again, and the formula is its own memo.
 */
class FileFormula implements CalcFormula, FormulaMemo {
  readonly record: FormulaRecord;
  readonly alike: Alike;
  learnt: Readonly<Learnt> = NOTHING_LEARNT;

  constructor(record: FormulaRecord, alike: Alike) {
    this.record = record;
    this.alike = alike;
  }

  get sheet(): SheetKey {
    return this.alike.sheet;
  }

  get master(): CalcFormula | null {
    return this.alike.master;
  }

  get said(): TextMemo {
    return this.alike.said;
  }

  get row(): number {
    return this.record.row;
  }

  get col(): number {
    return this.record.col;
  }

  get ref(): string {
    return this.record.ref;
  }

  get t(): string {
    return this.record.t;
  }

  get text(): string {
    return this.record.text;
  }

  get area(): Area | null {
    return this.record.area;
  }

  get si(): string | null {
    return this.record.si;
  }

  get ca(): boolean {
    return this.record.ca;
  }

  get dt(): FormulaRecord['dt'] {
    return this.record.dt;
  }

  get attrs(): FormulaRecord['attrs'] {
    return this.record.attrs;
  }

  get key(): CalcFormula['key'] {
    return `${this.sheet}:${this.row}:${this.col}`;
  }

  get typed(): boolean {
    return false;
  }

  get cse(): null {
    return null;
  }

  /** Only a formula typed in has one. */
  get rule(): null {
    return null;
  }

  get memo(): FormulaMemo {
    return this;
  }

  get reads(): FormulaMemo['reads'] {
    return this.learnt.reads;
  }

  set reads(reads: FormulaMemo['reads']) {
    learning(this).reads = reads;
  }

  get problem(): FormulaMemo['problem'] {
    return this.learnt.problem;
  }

  set problem(problem: FormulaMemo['problem']) {
    learning(this).problem = problem;
  }

  get walk(): number {
    return this.learnt.walk;
  }

  set walk(walk: number) {
    learning(this).walk = walk;
  }

  get place(): number {
    return this.learnt.place;
  }

  set place(place: number) {
    learning(this).place = place;
  }

  get fileReadsSpill(): boolean {
    return this.learnt.fileReadsSpill;
  }

  set fileReadsSpill(fileReadsSpill: boolean) {
    learning(this).fileReadsSpill = fileReadsSpill;
  }
}

/** Where something can be noted of a formula. */
function learning(formula: FileFormula): Learnt {
  if (formula.learnt === NOTHING_LEARNT) formula.learnt = new Learnt();
  return formula.learnt;
}
