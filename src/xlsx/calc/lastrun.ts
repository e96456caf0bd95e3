/**
 * What the last recalculation came to, so that the next one works out only what changed since. A person types one value
 * after another, and each recalculation is given everything typed so far: without this the hundredth value would cost a
 * hundred times the first.
 *
 * An answer is taken over only where it is a value in its own cell and nothing it reads can have changed. What fills
 * other cells (spills, array formulas, what-if tables), and whatever reads those cells, is always worked out again; and
 * everything is when a typed cell was given back to the file.
 */

import type { PlainValue, SheetArea } from '../formula/types.ts';
import { isError } from '../formula/values.ts';
import { readersIn, readersOf } from './readers.ts';
import type {
  CalcFormula,
  CalcState,
  FormulaMemo,
  Outcome,
  RowsOverlay,
  SheetCell,
  ValueInput,
  ValueInputs,
} from './types.ts';

export type LastRun = {
  readonly inputs: Inputs;
  readonly forced: readonly SheetCell[];
  readonly rows: RowsOverlay | null;
  /** The answers that are a value and nothing more. */
  readonly outcomes: ReadonlyMap<FormulaMemo, Outcome>;
  /** The blocks that other answers filled. */
  readonly filled: readonly SheetArea[];
};

/** What lay in each typed cell: a value, or what is known of the formula typed there. */
type InputsByCell = ReadonlyMap<string, PlainValue | FormulaMemo>;

export type Inputs = {
  /** The values that the others were typed over. */
  readonly ground: ValueInputs;
  readonly typed: InputsByCell;
};

type Typed = { readonly values: readonly ValueInput[]; readonly formulas: readonly CalcFormula[] };

export const inputsOf = ({ values, formulas }: Typed, ground: ValueInputs): Inputs => ({
  ground,
  typed: new Map<string, PlainValue | FormulaMemo>([
    ...byCell(values),
    ...formulas.map(formula => [formula.key, formula.memo] as const),
  ]),
});

const byCell = (values: ValueInputs) =>
  Array.from(values, ({ sheet, row, col, value }) => [`${sheet}:${row}:${col}`, value] as const);

const allOf = ({ ground, typed }: Inputs): InputsByCell =>
  ground.length === 0 ? typed : new Map<string, PlainValue | FormulaMemo>([...byCell(ground), ...typed]);

/** The formulas that read a cell changed, or filled by an answer, since the last run; null when nothing of that run can be taken over. */
export function changedSince(
  state: CalcState,
  last: LastRun,
  inputs: Inputs,
  forced: readonly SheetCell[],
  rows: RowsOverlay | null,
): ReadonlySet<CalcFormula> | null {
  if (last.rows !== rows || last.forced.length !== forced.length) return null;
  if (forced.some(({ sheet, row, col }, at) => !sameCell(last.forced[at], sheet, row, col))) return null;
  // A cell given back to the file may leave formulas unreached whose answers others had read.
  const sameGround = last.inputs.ground === inputs.ground;
  // Working few answers out again takes less than finding out which of so many cells are others now.
  if (!sameGround && last.outcomes.size < inputs.ground.length) return null;
  const before = sameGround ? last.inputs.typed : allOf(last.inputs);
  const now = sameGround ? inputs.typed : allOf(inputs);
  for (const key of before.keys()) if (!now.has(key)) return null;
  const changed = new Set<CalcFormula>();
  for (const area of last.filled) for (const reader of readersIn(state, area.sheet, area)) changed.add(reader);
  for (const [key, value] of now) {
    if (before.has(key) && before.get(key) === value) continue;
    const [name = '', row, col] = key.split(':');
    const sheet = name.startsWith('n') ? (name as `n${number}`) : Number(name);
    for (const reader of readersOf(state, sheet, Number(row), Number(col))) changed.add(reader);
  }
  return changed;
}

const sameCell = (cell: SheetCell | undefined, sheet: SheetCell['sheet'], row: number, col: number): boolean =>
  cell?.sheet === sheet && cell.row === row && cell.col === col;

/** Whether an answer is a value in its own cell and nothing more: what surrounds the cell then has no part in it. */
export const isPlain = ({ value, spill, blocked, dynamic, rich, readsSpill }: Outcome): boolean =>
  !dynamic && !readsSpill && spill === null && blocked === null && rich === null && !unusual(value);

const unusual = (value: PlainValue): boolean => isError(value) && value.argument !== undefined;
