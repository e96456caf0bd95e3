/**
 * A piece of a cell's formula worked out in that cell's place, over lists where the cell's own formula is an array
 * formula, so that the pieces put together come to what the cell itself does.
 */
import { cellResult, evaluate, isMany, toArray } from '../formula/evaluate.ts';
import { parse } from '../formula/parser.ts';
import type { FormulaValue, PlainValue, SheetKey } from '../formula/types.ts';
import { BLANK, isError, isRef } from '../formula/values.ts';
import { colName } from '../read/sheet.ts';
import { formulaAt } from './model.ts';
import { contextAt, orNull } from './rulevalues.ts';
import { sheetPrefix } from './stepthrough.ts';
import type { CalcState, PieceAnswer, WorkedValue } from './types.ts';

export function workPiece(
  state: CalcState,
  sheet: SheetKey,
  row: number,
  col: number,
  text: string,
): PieceAnswer | null {
  const parsed = parse(text);
  if (!parsed.ok) return null;
  const array = formulaAt(state, sheet, row, col)?.t === 'array';
  const cell = { sheet, row, col };
  return orNull(() => {
    const context = contextAt(state, cell, cell, parsed.ast, { drawing: true, array });
    const value = evaluate(parsed.ast, context);
    const many = isMany(value);
    const first = many && array ? toArray(value, context).rows[0]![0]! : value;
    const worked = workedValue(cellResult(first, context));
    const at = many ? null : cellOf(state, sheet, value);
    return { ...worked, ...(many && { many }), ...(at !== null && { at }) };
  });
}

function workedValue(value: PlainValue): WorkedValue {
  if (typeof value === 'number') return { kind: 'n', v: value };
  if (typeof value === 'string') return { kind: 's', v: value };
  if (typeof value === 'boolean') return { kind: 'b', v: value };
  return isError(value) ? { kind: 'e', v: value.code } : { kind: 'blank', v: null };
}

/** The cell a value is read from, as a formula on the sheet names it. */
function cellOf(state: CalcState, sheet: SheetKey, value: FormulaValue): string | null {
  if (value === BLANK || !isRef(value)) return null;
  const [area] = value.areas;
  if (area === undefined) return null;
  const name = state.sheets.find(one => one.index === area.sheet)?.name ?? '';
  const prefix = area.sheet === sheet ? '' : sheetPrefix({ from: name, to: null });
  return `${prefix}$${colName(area.left)}$${area.top}`;
}
