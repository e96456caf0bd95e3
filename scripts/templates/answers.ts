/** What the cells of a laid-out sheet hold: what is typed, and what the program's own calculator makes of it. */
import { buildCalc } from '../../src/xlsx/calc/index.ts';
import type { TypedInput } from '../../src/xlsx/calc/types.ts';
import { newWorkbook } from '../../src/xlsx/files/blank.ts';
import type { PlainValue } from '../../src/xlsx/formula/types.ts';
import { EN_US } from '../../src/xlsx/numbers/numfmt.ts';
import { partText } from '../../src/xlsx/read/parts.ts';
import { cellRef } from '../../src/xlsx/read/view.ts';
import { openWorkbook } from '../../src/xlsx/read/workbook.ts';
import { translateFormula } from '../../src/xlsx/write/refshift.ts';
import type { Format, Kind, Laid, LaidCell, Value } from './types.ts';

/** The whole example, the workbook as it is handed out, or the workbook with its example taken out. */
export type Filling = 'example' | 'handed out' | 'emptied';

const DAY = 86_400_000;

/** A value as a cell keeps it: days and times are numbers. */
export function kept(value: Value, format: Format): Value {
  if (typeof value === 'number') return value;
  if (format === 'date') return (Date.parse(`${value}T00:00:00Z`) - Date.UTC(1899, 11, 30)) / DAY;
  if (format === 'time' || format === 'hours') {
    const [hours = 0, minutes = 0] = value.split(':').map(Number);
    return (hours * 60 + minutes) / 1440;
  }
  return value;
}

/** To a millionth: what is worked out by hand has no more decimals. */
export const agree = (answer: unknown, wanted: Value): boolean =>
  typeof answer === 'number' && typeof wanted === 'number' ? Math.abs(answer - wanted) < 1e-6 : answer === wanted;

const comesFilled = ({ comes, shape }: Kind): boolean =>
  comes === undefined ? shape === 'form' || shape === 'summary' : comes === 'filled';

/** What is typed into a cell, or its words; null where it is empty or worked out. */
export function typedIn({ typed, given, format, value }: LaidCell, kind: Kind, filling: Filling): Value | null {
  if (value === null) return null;
  const stands = given || filling === 'example' || (filling === 'handed out' && comesFilled(kind) && format !== 'date');
  return stands || !typed ? kept(value, format) : null;
}

const blank = openWorkbook(newWorkbook(new Date(0)));
if (!blank.ok) throw new Error(`templates: ${blank.why}`);
const calculator = buildCalc(blank, {
  textOf: part => partText(blank.pkg, part),
  locale: EN_US,
  typing: {},
  today: { y: 2026, m: 1, d: 1 },
  translate: translateFormula,
});

/** What every cell of a sheet holds, by its reference: nothing where it is empty. */
export function contents(laid: Laid, kind: Kind, filling: Filling): ReadonlyMap<string, PlainValue> {
  const held = new Map(answers(laid, kind, filling));
  for (const cell of laid.cells) {
    const value = cell.formula === null ? typedIn(cell, kind, filling) : null;
    if (value !== null) held.set(cellRef(cell.row, cell.col), value);
  }
  return held;
}

/** The answer of every formula of a sheet by its cell; `more` is typed besides. */
export function answers(
  laid: Laid,
  kind: Kind,
  filling: Filling,
  more: ReadonlyMap<LaidCell, Value> = new Map(),
): ReadonlyMap<string, PlainValue> {
  const typed: TypedInput[] = [];
  const worked: { readonly sheet: number; readonly row: number; readonly col: number }[] = [];
  for (const cell of laid.cells) {
    const at = { sheet: 0, row: cell.row, col: cell.col };
    if (cell.formula !== null) {
      typed.push({ ...at, formula: cell.formula });
      worked.push(at);
      continue;
    }
    const value = more.get(cell) ?? typedIn(cell, kind, filling);
    if (value !== null) typed.push({ ...at, value });
  }
  const answer = calculator.recalculate(typed, [], null, { read: worked });
  if (!answer.ok) {
    const at = answer.formula === undefined ? '' : ` (${answer.formula.ref}: ${answer.formula.text})`;
    throw new Error(`templates: ${kind.sheet} is not worked out: ${answer.why}${at}`);
  }
  return new Map(worked.map(({ row, col }, at) => [cellRef(row, col), answer.values![at]!]));
}
