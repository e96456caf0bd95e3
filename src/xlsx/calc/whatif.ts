/**
 * What-if data tables. Each cell of a table's body shows what a formula at its edge would come to were an input cell
 * given that row's or column's figure. The file keeps only the answers; to work one out, the figure is put into the
 * input cell, everything is recalculated, and the formula at the edge is read.
 */
import type { CellPlace, PlainValue, SheetKey, WhatIfSettings } from '../formula/types.ts';
import { BLANK } from '../formula/values.ts';
import { counted } from '../numbers/drawnumber.ts';
import { colName } from '../read/sheet.ts';
import type { Area } from '../read/types.ts';
import { recalculate } from './recalculate.ts';
import { sheetOf } from './scan.ts';
import { insideTable, refusalOf, WholeRefusal } from './state.ts';
import { comparison, sameAnswer } from './stored.ts';
import type {
  CalcFormula,
  CalcState,
  RowsOverlay,
  SheetCell,
  TypedInput,
  ValueInput,
  WhatIfAnswer,
  WhatIfTables,
} from './types.ts';

/** The largest table worked out, in cells of its body. */
export const MAX_WHAT_IF = 4_000;

/** The cell as "B1". */
export function refOf(cell: CellPlace): string {
  return colName(cell.col) + cell.row;
}

/** Always both corners: "D3:E6", and "D3:D3" for one cell. */
export function areaRef(area: Area): string {
  return `${colName(area.left)}${area.top}:${colName(area.right)}${area.bottom}`;
}

/** What the formula bar shows in every cell of a table. */
export function barText(dt: Pick<WhatIfSettings, 'twoWay' | 'row' | 'r1' | 'r2'>): string {
  const r1 = dt.r1 === null ? '' : refOf(dt.r1);
  const r2 = dt.r2 === null ? '' : refOf(dt.r2);
  if (dt.twoWay) return `=TABLE(${r1},${r2})`;
  return dt.row ? `=TABLE(${r1},)` : `=TABLE(,${r1})`;
}

/** One cell of a table's body: which cells are given which figures, and the formula then read. */
export type WhatIfCell = CellPlace & {
  readonly inputs: readonly { readonly cell: CellPlace; readonly figure: CellPlace }[];
  readonly edge: CellPlace;
};

/** Row by row. Only for a table `whatIfProblem` has nothing against. */
export function whatIfCells(table: CalcFormula): readonly WhatIfCell[] {
  const { top, left, bottom, right } = table.area!;
  const { twoWay, row: alongRow, r1, r2 } = table.dt!;
  const cells: WhatIfCell[] = [];
  for (let row = top; row <= bottom; row++) {
    for (let col = left; col <= right; col++) {
      const above = { row: top - 1, col };
      const beside = { row, col: left - 1 };
      if (twoWay) {
        const inputs = [
          { cell: r1!, figure: above },
          { cell: r2!, figure: beside },
        ];
        cells.push({ row, col, inputs, edge: { row: top - 1, col: left - 1 } });
      } else {
        const inputs = [{ cell: r1!, figure: alongRow ? above : beside }];
        cells.push({ row, col, inputs, edge: alongRow ? beside : above });
      }
    }
  }
  return cells;
}

/** Why a table cannot be worked out, as a phrase after its place. */
export function whatIfProblem(table: CalcFormula): string | null {
  const { area, dt } = table;
  const part = 'is part of a what-if data table';
  if (area === null || dt === null) return `${part} this app cannot read`;
  if (dt.gone) return `${part} whose input cell was deleted`;
  if (dt.r1 === null || (dt.twoWay && dt.r2 === null)) return `${part} with no input cell`;
  if (area.top < 2 || area.left < 2) return `${part} with no figures or formulas beside it`;
  const cells = (area.bottom - area.top + 1) * (area.right - area.left + 1);
  if (cells <= MAX_WHAT_IF) return null;
  return `${part} of ${counted(cells)} cells, and this app works out tables of up to ${counted(MAX_WHAT_IF)}`;
}

/** The body's answers, beside everything typed, forced and hidden in the working out around it. */
export function whatIfValues(
  state: CalcState,
  table: CalcFormula,
  typed: readonly TypedInput[],
  forced: readonly SheetCell[],
  rowsNow: RowsOverlay | null,
): readonly WhatIfAnswer[] {
  const { sheet } = table;
  // All figures first, as the working out around the table has them; putting one in must not change another.
  const cells = whatIfCells(table).map(cell => ({
    ...cell,
    held: cell.inputs.map(input =>
      heldAt(sheet, input.cell, state.model.cell(sheet, input.figure.row, input.figure.col)),
    ),
  }));
  return insideTable(state, () =>
    cells.map(({ row, col, held, edge }) => {
      const beside = typed.filter(
        input => !held.some(each => each.sheet === input.sheet && each.row === input.row && each.col === input.col),
      );
      const read = [{ sheet, ...edge }];
      const answer = recalculate(state, [...beside, ...held], forced, rowsNow, { read });
      if (!answer.ok) throw new WholeRefusal(answer.why);
      const value = answer.values![0]!;
      return { row, col, value: value === BLANK ? 0 : value };
    }),
  );
}

function heldAt(sheet: SheetKey, cell: CellPlace, value: PlainValue): ValueInput {
  return { sheet, row: cell.row, col: cell.col, value };
}

/** A table of the file held, cell by cell, to the answers the file stores. */
export function whatIfCheck(state: CalcState, table: CalcFormula): string | null {
  let answers: readonly WhatIfAnswer[];
  try {
    answers = whatIfValues(state, table, [], [], null);
  } catch (error) {
    const refusal = refusalOf(error);
    if (refusal === null) throw error;
    return refusal.whole ? `is a what-if data table: ${refusal.why}` : `uses ${refusal.why}`;
  }
  const stored = sheetOf(state, table.sheet)?.values;
  for (const { row, col, value } of answers) {
    const was = stored?.at(row, col);
    const ref = refOf({ row, col });
    if (was === undefined) {
      return `has no stored result at ${ref} to check against (the file was saved without calculating it)`;
    }
    if (sameAnswer(value, was)) continue;
    const { here, filed } = comparison(value, was);
    return `comes to ${here} at ${ref} here, but the file says ${filed}`;
  }
  return null;
}

export const WHAT_IF_TABLES: WhatIfTables = {
  problem: whatIfProblem,
  values: whatIfValues,
  check: whatIfCheck,
};
