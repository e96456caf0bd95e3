/**
 * An array formula's answer laid out over cells. A dynamic array spills right of and below its own cell unless something
 * stands in its way; then it is #SPILL!, and what stopped it is kept as Excel keeps it. An array formula of the older
 * kind fills its block, the answer stretched or cut to it.
 */

import { toArray } from '../formula/evaluate.ts';
import type { ArrayValue, ErrorValue, EvalContext, FormulaValue, PlainValue } from '../formula/types.ts';
import { BLANK, err, isError, isLambda, MISSING, NA, num, tallOf, Unsupported } from '../formula/values.ts';
import { counted } from '../numbers/drawnumber.ts';
import { holds, meets, oneCell, severalCells } from '../read/areas.ts';
import type { Area } from '../read/types.ts';
import { MAX_COL, MAX_ROW } from '../read/view.ts';
import { areaText, filedSpill, olderBlock } from './formulas.ts';
import { positionOf } from './grid.ts';
import { leftBySpill } from './readers.ts';
import { sheetOf } from './scan.ts';
import { placeOf, WholeRefusal } from './state.ts';
import type { CalcFormula, CalcState, Outcome, Spill, Stop } from './types.ts';

/** What laying an answer out adds to a formula's outcome. */
export type SpillLaid = Pick<Outcome, 'value' | 'spill' | 'blocked' | 'dynamic'>;

/** The errors Excel keeps only as rich values. */
const RICH = new Set([
  '#CALC!',
  '#SPILL!',
  '#FIELD!',
  '#BLOCKED!',
  '#CONNECT!',
  '#UNKNOWN!',
  '#BUSY!',
  '#PYTHON!',
  '#GETTING_DATA',
]);

const SPILL_ERROR = err('#SPILL!');

/** Lays a dynamic array's answer of several values out from the formula's cell. */
export function spilled(state: CalcState, formula: CalcFormula, answer: ArrayValue): SpillLaid {
  const { row, col } = formula;
  const { last, height } = tallOf(answer);
  const area = { top: row, left: col, bottom: row + height - 1, right: col + last.length - 1 };
  if (area.bottom <= MAX_ROW && area.right <= MAX_COL) fillable(state, formula, area);
  const blocked = wayOf(state, formula, area);
  if (blocked?.sub === 5 && formula.typed) {
    throw new WholeRefusal(
      `${placeOf(state, formula)} would spill inside a table — Excel would show #SPILL! and fill the table's whole ` +
        'column with the formula, which this app does not do yet',
    );
  }
  if (blocked !== null) return { value: SPILL_ERROR, spill: null, blocked, dynamic: true };
  const values: PlainValue[] = [];
  for (const line of answer.rows) for (const value of line) values.push(spilledValue(value));
  const spill: Spill = { area, ref: areaText(area), values, block: false };
  return { value: values[0]!, spill, blocked: null, dynamic: true };
}

/** The most cells that one formula fills, as many as a column has. */
export const MOST_FILLED = 1_048_576;

/** Refuses an answer over more cells, before any is looked at. */
function fillable(state: CalcState, formula: CalcFormula, { top, left, bottom, right }: Area): void {
  const cells = (bottom - top + 1) * (right - left + 1);
  if (cells <= MOST_FILLED) return;
  const most = `${counted(MOST_FILLED)} from one formula`;
  throw formula.typed
    ? new WholeRefusal(
        `${placeOf(state, formula)} would fill ${counted(cells)} cells, and this app fills up to ${most}`,
      )
    : new Unsupported(`an answer that fills ${counted(cells)} cells, where this app fills up to ${most}`);
}

function spilledValue(value: FormulaValue): PlainValue {
  if (isLambda(value)) {
    throw new Unsupported('a LAMBDA among the answers of a spill, which this app does not work out yet');
  }
  return inCell(value);
}

/** A value of a list as a cell holds it. */
function inCell(value: FormulaValue): PlainValue {
  if (typeof value === 'number') return num(value);
  return value === BLANK || value === MISSING ? 0 : (value as PlainValue);
}

/** What stops an answer from filling an area that begins at the formula's cell. */
export function wayOf(state: CalcState, formula: CalcFormula, area: Area): Stop | null {
  if (area.bottom > MAX_ROW || area.right > MAX_COL) return { sub: 3, rows: 0, cols: 0 };
  const rows = area.bottom - area.top;
  const cols = area.right - area.left;
  const { sheet } = formula;
  if (state.model.tableAt(sheet, formula.row, formula.col) !== null) return { sub: 5, rows, cols };

  const joined = firstOf(area, joinsOn(state, formula));
  const filled = Math.min(
    firstOf(
      area,
      state.objects.tablesOn(sheet).map(table => table.area),
    ),
    firstOf(area, pivotsOn(state, formula)),
    firstFilled(state, formula, area),
  );
  if (joined === filled) return joined === NOWHERE ? null : { sub: 6, rows, cols };
  return { sub: joined < filled ? 6 : 1, rows, cols };
}

const NOWHERE = Number.POSITIVE_INFINITY;

/** The first place of an area, row by row, that one of the others covers. */
function firstOf(area: Area, others: readonly Area[]): number {
  let first = NOWHERE;
  for (const { top, left, bottom, right } of others) {
    if (!meets({ top, left, bottom, right }, area)) continue;
    first = Math.min(first, positionOf(Math.max(top, area.top), Math.max(left, area.left)));
  }
  return first;
}

/** The first cell of an area that holds something or has a formula, the formula's own apart. Empty cells cost nothing. */
function firstFilled(state: CalcState, formula: CalcFormula, area: Area): number {
  const { sheet } = formula;
  const { values, formulas, gone } = state.laid;
  const laid = values.on(sheet);
  const filed = sheetOf(state, sheet);
  const own = filedSpill(state, formula);
  const at = (row: number, col: number, stops: boolean): number | null =>
    stops && (row !== formula.row || col !== formula.col) ? positionOf(row, col) : null;
  const stored = (row: number, col: number): boolean =>
    laid?.at(row, col) === undefined && !(own !== null && holds(own, row, col)) && !leftBySpill(state, sheet, row, col);
  const found = [
    laid?.each(area, (row, col, value) => at(row, col, value !== BLANK)),
    filed?.values.each(area, (row, col) => at(row, col, stored(row, col))),
    formulas.on(sheet)?.each(area, (row, col) => at(row, col, true)),
    filed?.formulas.each(area, (row, col) => at(row, col, gone.get(sheet, row, col) !== true)),
  ];
  return Math.min(...found.map(place => place ?? NOWHERE));
}

function joinsOn(state: CalcState, formula: CalcFormula): readonly Area[] {
  if (state.laid.joinsNow) return state.options.joinsOf?.(formula.sheet) ?? [];
  return sheetOf(state, formula.sheet)?.merges ?? [];
}

/** A PivotTable's cells are its own, those that it leaves empty too. */
const pivotsOn = ({ laid, options }: CalcState, { sheet }: CalcFormula): readonly Area[] =>
  laid.joinsNow ? (options.pivotsOf?.(sheet) ?? []).map(({ area }) => area) : [];

/** Lays the answer of an array formula of the older kind over its block, as Excel stretches and cuts it. */
export function filled(state: CalcState, formula: CalcFormula, raw: FormulaValue, context: EvalContext): SpillLaid {
  const { head, last, height } = tallOf(toArray(raw, context));
  const rowAt = (i: number): readonly FormulaValue[] | undefined => head[i] ?? (i < height ? last : undefined);
  const own = oneCell(formula.row, formula.col);
  const area = olderBlock(formula) ?? own;
  fillable(state, formula, area);
  const refuse = (typed: string, filed: string): Error =>
    formula.typed ? new WholeRefusal(`${placeOf(state, formula)} ${typed}`) : new Unsupported(filed);

  const values: PlainValue[] = [];
  for (let i = 0; i <= area.bottom - area.top; i++) {
    const from = rowAt(height === 1 ? 0 : i);
    for (let j = 0; j <= area.right - area.left; j++) {
      const value = from === undefined ? NA : (from[last.length === 1 ? 0 : j] ?? NA);
      if (isLambda(value)) {
        throw refuse(
          'would fill its block with a LAMBDA, which this app does not work out yet',
          'an array formula filling its block with a LAMBDA',
        );
      }
      values.push(inCell(value));
    }
  }
  const rich = firstRich(values);
  if (rich !== null) {
    throw refuse(
      `would fill its block with ${rich.code}, which Excel keeps in a way this app does not write in an array formula yet`,
      `an array formula filling its block with ${rich.code}, which Excel keeps in a way this app does not write there yet`,
    );
  }
  const several = severalCells(area);
  if (state.notes.readSpill && (formula.typed || several)) {
    throw refuse(
      'reads a #SPILL!, which Excel marks in an array formula in a way this app has not been held to yet',
      'an array formula over a block reading a #SPILL!, which Excel marks in a way this app has not been held to yet',
    );
  }
  const spill = several ? { area, ref: areaText(area), values, block: true } : null;
  return { value: values[0]!, spill, blocked: null, dynamic: false };
}

/** Whether a value is an error that Excel keeps only as a rich value. */
export const isRichError = (value: PlainValue): value is ErrorValue =>
  isError(value) && (RICH.has(value.code) || value.argument !== undefined);

const firstRich = (values: readonly PlainValue[]): ErrorValue | null => values.find(isRichError) ?? null;

/** Refuses a spill that holds an error Excel keeps only as a rich value. */
export function richless<T extends Pick<SpillLaid, 'spill'>>(state: CalcState, formula: CalcFormula, laidOut: T): T {
  const rich = laidOut.spill === null ? null : firstRich(laidOut.spill.values);
  if (rich === null) return laidOut;
  throw new WholeRefusal(
    `${placeOf(state, formula)} would spill ${rich.code} among its answers, which Excel keeps in a way this app does ` +
      'not write yet',
  );
}
