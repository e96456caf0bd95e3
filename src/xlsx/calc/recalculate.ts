/**
 * What everything comes to with these cells typed over the workbook. Every formula reached is worked out once, after
 * those it reads. How far an answer spills is known only once it is worked out, and what reads the spilled cells must
 * come after it: when a spill came out other than it was known, the whole pass is done again, at most four times.
 */

import { walk as walkTree } from '../formula/parser.ts';
import type { PlainValue, SheetArea, SheetKey } from '../formula/types.ts';
import { BLANK } from '../formula/values.ts';
import { holds } from '../read/areas.ts';
import { keyOf } from '../read/rich.ts';
import { colName } from '../read/sheet.ts';
import type { Area } from '../read/types.ts';
import { compute, reach, structuralProblem, type Walk } from './check.ts';
import { areaText, filedSpill, isFileDynamic, sameArea, treeOf } from './formulas.ts';
import { SheetGrids } from './grid.ts';
import { changedSince, inputsOf, isPlain } from './lastrun.ts';
import { filedAsStopped } from './model.ts';
import { readersOf } from './readers.ts';
import { sheetOf } from './scan.ts';
import { isRichError, richless } from './spills.ts';
import { FILE_ALONE, laidOver, laidWith, placeOf, refusalOf, WholeRefusal } from './state.ts';
import { sameValue } from './stored.ts';
import { computeTyped, EVERY_TIME, typedFormula } from './typed.ts';
import type {
  CalcFormula,
  CalcResult,
  CalcState,
  FormulaMemo,
  Laid,
  LaidGround,
  Outcome,
  RecalcAnswer,
  RecalcOptions,
  RowsOverlay,
  SheetCell,
  StoredValue,
  TypedInput,
  ValueInput,
  ValueInputs,
} from './types.ts';

const PASSES = 4;

/** What the folder's own modules may ask besides. */
export type InnerOptions = RecalcOptions & {
  /** Done when everything is worked out and still lies over the file; in every pass, the last one counting. */
  readonly after?: () => void;
};

export function recalculate(
  state: CalcState,
  typed: readonly TypedInput[],
  forced: readonly SheetCell[] = [],
  rowsNow: RowsOverlay | null = null,
  options: InnerOptions = {},
): RecalcAnswer {
  const { spills } = state;
  const before = spills.size;
  const answer = settled(state, typed, forced, rowsNow, options);
  if (answer.ok || before === 0) return answer;
  // A cell that a spill filled before this change may close a loop that is there no longer: asked again without it.
  state.spills = new Map();
  const again = settled(state, typed, forced, rowsNow, options);
  if (!again.ok) state.spills = spills;
  return again;
}

function settled(
  state: CalcState,
  typed: readonly TypedInput[],
  forced: readonly SheetCell[],
  rowsNow: RowsOverlay | null,
  options: InnerOptions,
): RecalcAnswer {
  for (let pass = 0; pass < PASSES; pass++) {
    const { answer, moved } = recalculateOnce(state, typed, forced, rowsNow, options);
    if (!answer.ok || !moved) return answer;
  }
  return { ok: false, why: 'its spilled answers did not settle — each change of size moved another' };
}

/** One pass, and whether a spill came out other than it was known. */
export function recalculateOnce(
  state: CalcState,
  typed: readonly TypedInput[],
  forced: readonly SheetCell[] = [],
  rowsNow: RowsOverlay | null = null,
  options: InnerOptions = {},
): { readonly answer: RecalcAnswer; readonly moved: boolean } {
  const under = options.ground ?? [];
  const ground = under.length > 0 ? groundOf(state, under, typed) : null;
  if (ground === null) return recalculateOver(state, null, typedOver(under, typed), forced, rowsNow, options);
  const { values, gone } = ground.laid;
  values.remember();
  gone.remember();
  try {
    return recalculateOver(state, ground, typed, forced, rowsNow, options);
  } finally {
    values.putBack();
    gone.putBack();
  }
}

/** All of them as typed together: each cell once. */
function typedOver(under: ValueInputs, typed: readonly TypedInput[]): readonly TypedInput[] {
  if (under.length === 0) return typed;
  const over = new SheetGrids<true>();
  for (const { sheet, row, col } of typed) over.set(sheet, row, col, true);
  return [...[...under].filter(({ sheet, row, col }) => over.get(sheet, row, col) !== true), ...typed];
}

function recalculateOver(
  state: CalcState,
  ground: Ground | null,
  typed: readonly TypedInput[],
  forced: readonly SheetCell[],
  rowsNow: RowsOverlay | null,
  options: InnerOptions,
): { readonly answer: RecalcAnswer; readonly moved: boolean } {
  const inputs = layTyped(state, typed, rowsNow, ground);
  return laidOver(state, inputs.laid, () => {
    const pass = new Pass(state, inputs, typed, forced, rowsNow, ground);
    try {
      const answer = pass.work(options.read ?? null);
      if (answer.ok) options.after?.();
      return { answer, moved: pass.moved };
    } catch (error) {
      const refusal = refusalOf(error);
      if (refusal === null) throw error;
      const why = refusal.whole ? refusal.why : `a formula uses ${refusal.why}`;
      return { answer: { ok: false, why }, moved: pass.moved };
    }
  });
}

type Ground = LaidGround & { readonly laid: NonNullable<LaidGround['laid']> };

/**
 * The values that others are typed over, laid over the file once. Null where they must be typed with the others: a what-if
 * table works everything out again with its own cells, and a spill of the file that was typed over leaves cells empty.
 */
function groundOf(state: CalcState, inputs: ValueInputs, typed: readonly TypedInput[]): Ground | null {
  if (state.ground?.inputs !== inputs) state.ground = laidOver(state, FILE_ALONE, () => laidGround(state, inputs));
  const { laid } = state.ground;
  return laid === null || typed.some(input => 'whatIf' in input) ? null : { ...state.ground, laid };
}

function laidGround(state: CalcState, inputs: ValueInputs): LaidGround {
  const { values, gone } = laidWith();
  const readers = new Set<CalcFormula>();
  const apart = state.sheets.every(({ index }) => !sheetOf(state, index)?.whatIfs.length);
  for (const { sheet, row, col, value } of apart ? inputs : []) {
    const formula = sheetOf(state, sheet)?.formulas.at(row, col);
    if (formula !== undefined && filedSpill(state, formula) !== null) return { inputs, laid: null, readers: [] };
    for (const reader of readersOf(state, sheet, row, col)) readers.add(reader);
    values.set(sheet, row, col, value);
    gone.set(sheet, row, col, true);
  }
  return { inputs, laid: apart ? { values, gone } : null, readers: [...readers] };
}

/** Typed cells as they lie over the file. */
export type TypedOver = {
  readonly laid: Laid;
  /** Values typed, and cells emptied because the spill that filled them was typed over. */
  readonly values: readonly ValueInput[];
  readonly emptied: readonly SheetCell[];
  readonly formulas: readonly CalcFormula[];
};

function layTyped(
  state: CalcState,
  typed: readonly TypedInput[],
  rows: RowsOverlay | null,
  ground: Ground | null = null,
): TypedOver {
  const values: ValueInput[] = [];
  const formulas: CalcFormula[] = [];
  for (const input of typed) {
    if ('value' in input) values.push(input);
    else formulas.push(typedFormula(state, input, refOf(input.row, input.col)));
  }
  const laid = { ...laidWith({ typed: formulas, rows, joinsNow: true }), ...ground?.laid };
  for (const { sheet, row, col } of typed) laid.gone.set(sheet, row, col, true);
  const emptied = emptiedBy(state, typed, laid);
  for (const { sheet, row, col } of emptied) {
    values.push({ sheet, row, col, value: BLANK });
    laid.gone.set(sheet, row, col, true);
  }
  for (const formula of formulas) {
    const { sheet, row, col, area } = formula;
    if (area !== null) eachCell(area, (r, c) => laid.gone.set(sheet, r, c, true));
    laid.formulas.set(sheet, row, col, formula);
    laid.values.take(sheet, row, col);
  }
  for (const { sheet, row, col, value } of values) laid.values.set(sheet, row, col, value);
  return { laid, values, emptied, formulas };
}

/** The cells that spills of the file filled until their formulas were typed over. */
function emptiedBy(state: CalcState, typed: readonly TypedInput[], laid: Laid): readonly SheetCell[] {
  const emptied: SheetCell[] = [];
  for (const { sheet, row, col } of typed) {
    const formula = sheetOf(state, sheet)?.formulas.at(row, col);
    const block = formula === undefined ? null : filedSpill(state, formula);
    if (block === null) continue;
    eachCell(block, (r, c) => {
      if (laid.gone.get(sheet, r, c) !== true) emptied.push({ sheet, row: r, col: c });
    });
  }
  return emptied;
}

class Pass {
  /** A spill came out other than it was known. */
  moved = false;
  readonly #state: CalcState;
  readonly #inputs: TypedOver;
  readonly #typed: readonly TypedInput[];
  readonly #forced: readonly SheetCell[];
  readonly #rowsNow: RowsOverlay | null;
  readonly #ground: Ground | null;
  readonly #results: CalcResult[] = [];

  constructor(
    state: CalcState,
    inputs: TypedOver,
    typed: readonly TypedInput[],
    forced: readonly SheetCell[],
    rowsNow: RowsOverlay | null,
    ground: Ground | null,
  ) {
    this.#state = state;
    this.#inputs = inputs;
    this.#typed = typed;
    this.#forced = forced;
    this.#rowsNow = rowsNow;
    this.#ground = ground;
  }

  work(read: readonly SheetCell[] | null): RecalcAnswer {
    const state = this.#state;
    const { values, formulas, emptied } = this.#inputs;
    for (const formula of formulas) {
      const problem = structuralProblem(state, formula);
      if (problem !== null) return { ok: false, formula, why: `${placeOf(state, formula)} ${problem}` };
    }
    const reached = reach(state, values, [...this.#forced, ...formulas], this.#ground?.readers);
    if (!reached.ok) return reached;

    for (const { sheet, row, col } of emptied) this.#empty(sheet, row, col);
    const passedBy = new Set<CalcFormula>();
    const { walk, order } = reached;
    const inputs = inputsOf(this.#inputs, this.#ground?.inputs ?? []);
    const last = state.whatIfDepth === 0 ? state.lastRun : null;
    const changed = last && changedSince(state, last, inputs, this.#forced, this.#rowsNow);
    /** Places of formulas that read something which came out otherwise than in the last run. */
    const stale = new Set<number>();
    for (const formula of changed ?? []) stale.add(walk.placeOf(formula));
    const outcomes = new Map<FormulaMemo, Outcome>();
    const filled: SheetArea[] = [];
    for (const place of order) {
      const formula = walk.formulas[place]!;
      if (passedBy.has(formula)) continue;
      if (formula.t === 'dataTable') {
        if (state.whatIfDepth === 0) this.#table(formula);
        else passBy(walk, place, passedBy);
        if (formula.area !== null) filled.push({ ...formula.area, sheet: formula.sheet });
        continue;
      }
      const before = changed && last ? last.outcomes.get(formula.memo) : undefined;
      const outcome = this.#formula(formula, stale.has(place) ? undefined : before);
      if (isPlain(outcome)) outcomes.set(formula.memo, outcome);
      else {
        for (const area of [outcome.spill?.area, filedSpill(state, formula)]) {
          if (area) filled.push({ ...area, sheet: formula.sheet });
        }
      }
      if (changed && before?.value !== outcome.value) for (const reader of walk.readersOf(place)) stale.add(reader);
    }
    if (state.whatIfDepth === 0) {
      state.lastRun = { inputs, forced: this.#forced, rows: this.#rowsNow, outcomes, filled };
    }
    const answer = { ok: true, results: this.#results, count: order.length } as const;
    return read === null ? answer : { ...answer, values: read.map(cell => this.#read(cell, passedBy)) };
  }

  #read(cell: SheetCell, passedBy: ReadonlySet<CalcFormula>): PlainValue {
    const { sheet, row, col } = cell;
    for (const formula of passedBy) {
      const within = formula.t === 'dataTable' && formula.area !== null && holds(formula.area, row, col);
      if (formula.sheet !== sheet || !(within || (formula.row === row && formula.col === col))) continue;
      const place = placeOf(this.#state, { sheet, ref: refOf(row, col) });
      throw new WholeRefusal(`${place} reads the what-if table it is part of`);
    }
    return this.#state.model.cell(sheet, row, col);
  }

  #table(table: CalcFormula): void {
    const state = this.#state;
    const { sheet, typed } = table;
    for (const { row, col, value } of state.whatIf.values(state, table, this.#typed, this.#forced, this.#rowsNow)) {
      state.laid.values.set(sheet, row, col, value);
      const was = this.#stored(sheet, row, col);
      if (typed || !sameAnswer(value, was)) {
        this.#results.push({ sheet, row, col, ref: refOf(row, col), value, was, typed, table: true });
      }
    }
  }

  /** Works a formula out, or takes what it is known to come to, and answers that. */
  #formula(formula: CalcFormula, known: Outcome | undefined): Outcome {
    const state = this.#state;
    const { sheet, row, col, typed } = formula;
    const outcome = known ?? (typed ? computeTyped(state, formula) : compute(state, formula));
    const { value } = outcome;
    state.laid.values.set(sheet, row, col, value);
    if (typed || formula.t === 'array') state.laid.outcomes.set(formula, outcome);
    const scanned = sheetOf(state, sheet);
    const was = scanned?.values.at(row, col) ?? BLANK;
    if (!typed && formula.t !== 'array' && !formula.ca && outcome.rich === null && !outcome.readsSpill) {
      // By far the most formulas: no mark, no spill, no rich value, and none of that in the file either.
      if (scanned!.rich.at(row, col) === undefined) {
        if (!sameAnswer(value, was)) this.#results.push({ sheet, row, col, ref: formula.ref, value, was, typed });
        return outcome;
      }
    }
    const ca = marked(state, formula, outcome);
    const moved = !typed && this.#writtenFormMoved(formula, outcome, ca);
    if (typed || moved || !sameAnswer(value, was)) {
      this.#results.push({ ...resultOf(state, formula, outcome, ca), was });
    }
    const dynamic = isFileDynamic(state, formula);
    if (dynamic) this.#freeOldBlock(formula, outcome);
    if (dynamic || (typed && formula.cse === null)) this.#settle(formula, outcome);
    if (outcome.spill !== null) this.#fill(formula, outcome);
    return outcome;
  }

  /** What a file formula is written with beside its value: its rich value, its mark, its block. */
  #writtenFormMoved(formula: CalcFormula, outcome: Outcome, ca: boolean): boolean {
    const state = this.#state;
    const rich = sheetOf(state, formula.sheet)?.rich.at(formula.row, formula.col) ?? null;
    const moved =
      keyOf(outcome.rich) !== keyOf(rich) ||
      ca !== formula.ca ||
      (isFileDynamic(state, formula) && !sameArea(outcome.spill?.area ?? null, filedSpill(state, formula)));
    const { richWhy } = state.options;
    if (moved && outcome.rich !== null && richWhy !== null && richWhy !== undefined) {
      const place = placeOf(state, formula);
      throw new WholeRefusal(`${place} would come to ${outcome.rich.err}, and this workbook ${richWhy}`);
    }
    return moved;
  }

  /** Empties the cells that a spill of the file filled and fills no longer. */
  #freeOldBlock(formula: CalcFormula, outcome: Outcome): void {
    const state = this.#state;
    const before = filedSpill(state, formula);
    const now = outcome.spill?.area ?? null;
    if (before === null || sameArea(before, now)) return;
    eachCell(before, (row, col) => {
      if ((row === formula.row && col === formula.col) || (now !== null && holds(now, row, col))) return;
      const laid = state.laid.values.get(formula.sheet, row, col);
      if (laid === undefined || laid === BLANK) this.#empty(formula.sheet, row, col);
    });
  }

  #empty(sheet: SheetKey, row: number, col: number): void {
    this.#state.laid.values.set(sheet, row, col, BLANK);
    const was = this.#stored(sheet, row, col);
    this.#results.push({ sheet, row, col, ref: refOf(row, col), value: BLANK, was, typed: true, unspilled: true });
  }

  /** Compares how far the answer spilled with how far it was known to, and keeps what is new. */
  #settle(formula: CalcFormula, outcome: Outcome): void {
    const { spills } = this.#state;
    const now = outcome.spill?.area ?? null;
    const known = spills.get(formula.memo);
    if (sameArea(now, known === undefined ? filedSpill(this.#state, formula) : known)) return;
    this.moved = true;
    spills.set(formula.memo, now);
  }

  #fill(formula: CalcFormula, outcome: Outcome): void {
    const { sheet, typed, ref } = formula;
    const { area, values, block } = outcome.spill!;
    const laid = this.#state.laid.values;
    for (const [i, line] of values.entries()) {
      for (const [j, value] of line.entries()) {
        if (i === 0 && j === 0) continue;
        const row = area.top + i;
        const col = area.left + j;
        laid.set(sheet, row, col, value);
        // The pass will be done again, and nobody reads what this one answers.
        if (this.moved) continue;
        const was = this.#stored(sheet, row, col);
        if (!typed && (block || isRichError(value)) && sameValue(value, was)) continue;
        // The cell would need a rich value of its own; what the file has there stays as it is.
        if (isRichError(value)) richless(this.#state, formula, outcome);
        this.#results.push({ sheet, row, col, ref: refOf(row, col), value, was, typed: true, spilled: ref });
      }
    }
  }

  #stored(sheet: SheetKey, row: number, col: number): StoredValue {
    return sheetOf(this.#state, sheet)?.values.at(row, col) ?? BLANK;
  }
}

/** A table met inside another's working out, and everything that reads it, are left out of the pass. */
function passBy(walk: Walk, table: number, passedBy: Set<CalcFormula>): void {
  const list = [table];
  for (const place of list) {
    const formula = walk.formulas[place]!;
    if (passedBy.has(formula)) continue;
    passedBy.add(formula);
    for (const reader of walk.readersOf(place)) list.push(reader);
  }
}

function resultOf(state: CalcState, formula: CalcFormula, outcome: Outcome, ca: boolean): Omit<CalcResult, 'was'> {
  const { sheet, row, col, ref, typed } = formula;
  const { value, spill, rich, dynamic } = outcome;
  const fileDynamic = isFileDynamic(state, formula);
  return {
    sheet,
    row,
    col,
    ref,
    value,
    typed,
    ...(dynamic && { dynamic }),
    ...(spill !== null && !spill.block && { spill: { area: spill.area, ref: spill.ref } }),
    ...(rich !== null && { rich }),
    ...((typed ? ca : ca !== formula.ca) && { ca }),
    ...(fileDynamic && { block: spill === null ? ref : areaText(spill.area), stopped: outcome.blocked !== null }),
  };
}

/** The formula element's mark "worked out every time", as it must be written now. */
function marked(state: CalcState, formula: CalcFormula, outcome: Outcome): boolean {
  if (formula.typed || outcome.readsSpill) return outcome.readsSpill;
  if (outcome.blocked !== null) return true;
  return formula.ca && !markedForSpillAlone(state, formula);
}

/** The file marks the formula only because of a #SPILL!, read or its own. */
function markedForSpillAlone(state: CalcState, formula: CalcFormula): boolean {
  const forSpill = formula.memo.fileReadsSpill || (isFileDynamic(state, formula) && filedAsStopped(state, formula));
  if (!forSpill) return false;
  const parsed = treeOf(formula);
  if (!parsed.ok) return false;
  let everyTime = false;
  walkTree(parsed.ast, node => {
    if (node.t === 'fn' && EVERY_TIME.has(node.name)) everyTime = true;
  });
  return !everyTime;
}

/** The same value as the one stored, a cell with nothing stored counting as 0. */
function sameAnswer(value: PlainValue, was: StoredValue): boolean {
  return sameValue(value, was === BLANK ? 0 : was);
}

function refOf(row: number, col: number): string {
  return colName(col) + row;
}

/** Row by row, left to right. */
export function eachCell(area: Area, visit: (row: number, col: number) => void): void {
  for (let row = area.top; row <= area.bottom; row++) {
    for (let col = area.left; col <= area.right; col++) visit(row, col);
  }
}
