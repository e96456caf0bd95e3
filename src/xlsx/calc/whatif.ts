/**
 * What-if data tables. Each cell of a table's body shows what a formula at its edge would come to were an input cell
 * given that row's or column's figure. The file keeps only the answers; to work one out, the figure is put into the
 * input cell, what lies between that and the formula at the edge is worked out again, and the formula is read.
 */

import type { CellPlace, PlainValue, SheetKey, WhatIfSettings } from '../formula/types.ts';
import { BLANK } from '../formula/values.ts';
import { counted } from '../numbers/drawnumber.ts';
import { cellRef, placeRef } from '../read/view.ts';
import { provenOf } from './check.ts';
import { recalculate } from './recalculate.ts';
import { sheetOf } from './scan.ts';
import { insideTable, refusalOf, WholeRefusal } from './state.ts';
import { comparison, sameAnswer } from './stored.ts';
import { checkPath, pathBetween, tried, withRoom } from './trials.ts';
import type {
  CalcFormula,
  CalcState,
  Path,
  SheetCell,
  ValueInput,
  WhatIfAnswer,
  WhatIfTables,
  WorkedAround,
} from './types.ts';

/** The largest table worked out, in cells of its body. */
export const MAX_WHAT_IF = 4_000;

/** What the formula bar shows in every cell of a table. */
export function barText(dt: Pick<WhatIfSettings, 'twoWay' | 'row' | 'r1' | 'r2'>): string {
  const r1 = dt.r1 === null ? '' : placeRef(dt.r1);
  const r2 = dt.r2 === null ? '' : placeRef(dt.r2);
  if (dt.twoWay) return `=TABLE(${r1},${r2})`;
  return dt.row ? `=TABLE(${r1},)` : `=TABLE(,${r1})`;
}

/** Figures of a table put into its input cells together, and the cells of the body that are then read off. */
type Trial = {
  readonly inputs: readonly { readonly cell: CellPlace; readonly figure: CellPlace }[];
  readonly cells: readonly (CellPlace & { readonly edge: CellPlace })[];
};

/** Only for a table `whatIfProblem` has nothing against. */
function trialsOf(table: CalcFormula): readonly Trial[] {
  const { top, left, bottom, right } = table.area!;
  const { twoWay, row: alongRow, r1, r2 } = table.dt!;
  const rows = Array.from({ length: bottom - top + 1 }, (_, at) => top + at);
  const cols = Array.from({ length: right - left + 1 }, (_, at) => left + at);
  const above = (col: number): CellPlace => ({ row: top - 1, col });
  const beside = (row: number): CellPlace => ({ row, col: left - 1 });
  if (twoWay) {
    const edge = { row: top - 1, col: left - 1 };
    return rows.flatMap(row =>
      cols.map(col => ({
        inputs: [
          { cell: r1!, figure: above(col) },
          { cell: r2!, figure: beside(row) },
        ],
        cells: [{ row, col, edge }],
      })),
    );
  }
  return alongRow
    ? cols.map(col => ({
        inputs: [{ cell: r1!, figure: above(col) }],
        cells: rows.map(row => ({ row, col, edge: beside(row) })),
      }))
    : rows.map(row => ({
        inputs: [{ cell: r1!, figure: beside(row) }],
        cells: cols.map(col => ({ row, col, edge: above(col) })),
      }));
}

/** Why a table cannot be worked out, as a phrase after its place. */
function whatIfProblem(table: CalcFormula): string | null {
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

const inputAt = (sheet: SheetKey, { row, col }: CellPlace, value: PlainValue): ValueInput => ({
  sheet,
  row,
  col,
  value,
});

/** What lies between a table's input cells and the formulas at its edge. */
function whatIfPath(state: CalcState, table: CalcFormula): Path {
  const { sheet, area, dt } = table;
  const inputs = [dt!.r1, dt!.twoWay ? dt!.r2 : null].flatMap(cell => (cell === null ? [] : { sheet, ...cell }));
  const edges = new Map(trialsOf(table).flatMap(({ cells }) => cells.map(({ edge }) => [placeRef(edge), edge])));
  return area === null
    ? null
    : pathBetween(
        state,
        inputs,
        [...edges.values()].map(edge => ({ sheet, ...edge })),
      );
}

type Figures = {
  readonly cells: Trial['cells'];
  readonly figures: readonly ValueInput[];
  readonly read: readonly SheetCell[];
};

/** All figures first, as the working out around the table has them; putting one in must not change another. */
const figuresOf = (state: CalcState, table: CalcFormula): readonly Figures[] =>
  trialsOf(table).map(({ inputs, cells }) => ({
    cells,
    figures: inputs.map(({ cell, figure }) =>
      inputAt(table.sheet, cell, state.model.cell(table.sheet, figure.row, figure.col)),
    ),
    read: cells.map(({ edge }) => ({ sheet: table.sheet, ...edge })),
  }));

const answersOf = (cells: Trial['cells'], values: readonly PlainValue[]): readonly WhatIfAnswer[] =>
  cells.map(({ row, col }, at) => {
    const value = values[at]!;
    return { row, col, value: value === BLANK ? 0 : value };
  });

/** The answers where nothing but the path has to be worked out for them; else null. */
function answersAlone(state: CalcState, path: Path, trials: readonly Figures[]): readonly WhatIfAnswer[] | null {
  if (path === null) return null;
  const answers: WhatIfAnswer[] = [];
  const alone = withRoom(state, () =>
    trials.every(({ cells, figures, read }) => {
      const values = tried(state, path, figures, read);
      if (values !== null) answers.push(...answersOf(cells, values));
      return values !== null;
    }),
  );
  return alone ? answers : null;
}

/** The body's answers, with everything worked out around the table as it lies over the file now. */
function whatIfValues(state: CalcState, table: CalcFormula, path: Path, around: WorkedAround): readonly WhatIfAnswer[] {
  const trials = figuresOf(state, table);
  if (path !== null) checkPath(state, path, provenOf(state, around.forced));
  const alone = answersAlone(state, path, trials);
  if (alone !== null) return alone;

  const answers: WhatIfAnswer[] = [];
  const { typed, ground, forced, rows } = around;
  insideTable(state, () => {
    for (const { cells, figures, read } of trials) {
      const beside = typed.filter(
        input => !figures.some(each => each.sheet === input.sheet && each.row === input.row && each.col === input.col),
      );
      const answer = recalculate(state, [...beside, ...figures], forced, rows, { read, ground });
      if (!answer.ok) throw new WholeRefusal(answer.why);
      answers.push(...answersOf(cells, answer.values!));
    }
  });
  return answers;
}

const FILE_ONLY: WorkedAround = { typed: [], ground: [], forced: [], rows: null };

/** A table of the file held, cell by cell, to the answers the file stores. */
function whatIfCheck(state: CalcState, table: CalcFormula): string | null {
  let answers: readonly WhatIfAnswer[];
  try {
    answers = whatIfValues(state, table, whatIfPath(state, table), FILE_ONLY);
  } catch (error) {
    const refusal = refusalOf(error);
    if (refusal === null) throw error;
    return refusal.whole ? `is a what-if data table: ${refusal.why}` : `uses ${refusal.why}`;
  }
  const stored = sheetOf(state, table.sheet)?.values;
  for (const { row, col, value } of answers) {
    const was = stored?.at(row, col);
    const ref = cellRef(row, col);
    if (was === undefined) {
      return `has no stored result at ${ref} to check against (the file was saved without calculating it)`;
    }
    if (sameAnswer(value, was)) continue;
    const { here, filed } = comparison(value, was);
    return `comes to ${here} at ${ref} here, but the file says ${filed}`;
  }
  return null;
}

/** What a table comes to where every formula is worked out from the typed cells alone; null where that takes more. */
const whatIfAnew = (state: CalcState, table: CalcFormula): readonly WhatIfAnswer[] | null =>
  answersAlone(state, whatIfPath(state, table), figuresOf(state, table));

export const WHAT_IF_TABLES: WhatIfTables = {
  problem: whatIfProblem,
  path: whatIfPath,
  values: whatIfValues,
  anew: whatIfAnew,
  check: whatIfCheck,
};
