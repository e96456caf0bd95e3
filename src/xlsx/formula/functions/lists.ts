/** What the functions that make and take lists share. A list has at least one value, and every row the same length. */
import { charge, chargeList, spend } from '../budget.ts';
import type { ArrayValue, ErrorValue, FormulaNode, FunctionHelper, PlainValue } from '../types.ts';
import { err, isError, tallOf, Unsupported } from '../values.ts';
import { eachItem } from './common.ts';

export type Row = readonly PlainValue[];

export type Rows = readonly Row[];

/** The most values a list is made of: as many as a column has cells. */
export const MOST_VALUES = 1_048_576;

/** An argument as a list, its operators working element by element in any formula; an error as a whole stays one. */
export function listOf(node: FormulaNode, h: FunctionHelper): ArrayValue | ErrorValue {
  const value = h.evArray(node);
  return isError(value) ? value : h.toArray(value);
}

/** The values of a list in one row. */
export function valuesOf(list: ArrayValue): PlainValue[] {
  const { last, height } = tallOf(list);
  charge(8 * height * last.length);
  const values: PlainValue[] = [];
  eachItem(list, value => {
    values.push(value);
    return null;
  });
  return values;
}

/** A list's columns as rows, and back. */
export function turned(rows: Rows): Rows {
  chargeList(rows[0]!.length, rows.length);
  return rows[0]!.map((_value, column) => rows.map(row => row[column]!));
}

/** Refuses a list of so many values before it is made, and charges one that is not. */
export function fits(height: number, width: number): void {
  if (height * width > MOST_VALUES) throw new Unsupported('a list of more than a million values');
  chargeList(height, width);
  // Unlike a column of cells, whose list is kept, it is made anew each time.
  spend(height);
}

/** A #CALC! of this call's own making, which the workbook keeps apart from one read in a cell. */
export function madeCalc(h: FunctionHelper, kind?: number): ErrorValue {
  const { model } = h.ctx;
  if (kind === undefined) model.madeCalc?.();
  else model.madeCalc?.(kind);
  return err('#CALC!');
}
