/**
 * What lies under the last changes, once some of these have stood long enough to lie there too, or something there was emptied
 * or taken back: of a list with twenty thousand formulas and a day's values, what reads those few cells is worked out.
 *
 * Answers that fill other cells or are a what-if table's have to do with what surrounds them: where there are any, everything
 * is worked out together.
 */
import { BLANK } from '../formula/values.ts';
import { filedSpill } from './formulas.ts';
import { withOthers } from './layeredlist.ts';
import { Pass, placesOf, worked } from './pass.ts';
import { readsOf, tellsFormulas } from './readers.ts';
import { sheetOf } from './scan.ts';
import { FILE_ALONE, laidOver } from './state.ts';
import { typedFormulas } from './typed.ts';
import type {
  CalcFormula,
  CalcResult,
  CalcState,
  Ground,
  HiddenRows,
  InputsSince,
  Laid,
  ValueInput,
  ValueInputs,
  WorkedGround,
} from './types.ts';

/** Grounds whose cells hold something else now. */
const outgrown = new WeakSet<WorkedGround>();

export const isOutgrown = (ground: WorkedGround): boolean => outgrown.has(ground);

/** The ground with other inputs, made of the last one; null where all of it has to be worked out anew. */
export function nextGround(
  state: CalcState,
  ground: Ground,
  inputs: ValueInputs,
  rows: HiddenRows | null,
): WorkedGround | null {
  const last = ground.worked;
  // What lies over the file now may lie over this ground.
  if (last === null || ground.apart.length + last.laid.outcomes.size > 0 || state.laid !== FILE_ALONE) return null;
  const since = inputs.since?.(ground.inputs);
  if (!since || last.results.some(({ table }) => table)) return null;
  /** The formulas that went, or come to something else. */
  const other = new Set<CalcFormula>();
  for (const { sheet, row, col } of since.typed) {
    const formula = sheetOf(state, sheet)?.formulas.at(row, col);
    if (formula === undefined) continue;
    if (filedSpill(state, formula) !== null) return null;
    other.add(formula);
  }
  // A formula of the file that is there again may be reached or not.
  if (since.gone.some(({ sheet, row, col }) => sheetOf(state, sheet)?.formulas.at(row, col))) return null;
  // Should it come to nothing, the cells are left as nobody knows them.
  state.ground = null;
  outgrown.add(last);
  const { laid, values, formulas } = laidInto(state, last.laid, since, other, rows);
  const { answer, pass } = laidOver(state, laid, () => {
    const typed = { laid, values, emptied: [], formulas, replaced: [] };
    return worked(new Pass(state, typed, [], [], rows, { kind: 'next', inputs, proven: last.proven }), {});
  });
  if (!answer.ok || pass.moved || pass.respilled || laid.outcomes.size > 0) return null;
  if (pass.reached.some(({ t }) => t === 'dataTable')) return null;
  const left = since.gone.length === 0 ? NONE_LEFT : leftAlone(state, laid, last, pass);
  if (left === null) return null;
  for (const formula of pass.reached) other.add(formula);
  // Of a hundred thousand no copy is made.
  const reached = last.reached as Set<CalcFormula>;
  for (const formula of other) reached.delete(formula);
  for (const formula of pass.reached) if (!left.has(formula)) reached.add(formula);
  return { laid, reached, proven: last.proven, ...nextResults(last, other, pass) };
}

const NONE_LEFT: ReadonlySet<CalcFormula> = new Set();

/**
 * The formulas that nothing typed reaches any more, once some of it went: they show what the file has. Null where that is not
 * what they came to, or hangs on more than what the cells hold that they read.
 */
function leftAlone(
  state: CalcState,
  laid: Laid,
  { reached, proven }: WorkedGround,
  pass: Pass,
): ReadonlySet<CalcFormula> | null {
  const left = new Set<CalcFormula>();
  const found = new Set(pass.reached);
  const differs = new Set(pass.of);
  const isReached = (formula: CalcFormula): boolean =>
    !left.has(formula) && (found.has(formula) || reached.has(formula));
  // Each comes after those that it reads.
  for (const formula of pass.reached) {
    if (formula.typed || proven.has(formula)) continue;
    if (tellsFormulas(formula)) return null;
    const isRead = readsOf(state, formula).some(
      area =>
        !area.placeOnly &&
        (laid.gone.on(area.sheet)?.each(area, () => true) ||
          sheetOf(state, area.sheet)?.formulas.each(area, (_row, _col, one) => isReached(one) || null)),
    );
    if (isRead) continue;
    const { sheet, row, col } = formula;
    const stored = sheetOf(state, sheet)?.values.at(row, col);
    if (differs.has(formula) || !Object.is(laid.values.get(sheet, row, col), stored)) return null;
    left.add(formula);
    laid.values.take(sheet, row, col);
  }
  return left;
}

/** Lays cells over what lies there, and notes the formulas that they take the place of. */
function laidInto(
  state: CalcState,
  last: Laid,
  { typed, gone }: InputsSince,
  other: Set<CalcFormula>,
  rows: HiddenRows | null,
): { readonly laid: Laid; readonly values: readonly ValueInput[]; readonly formulas: readonly CalcFormula[] } {
  const values = typed.filter(one => 'value' in one);
  const formulas = typedFormulas(
    state,
    typed.filter(one => 'formula' in one),
  );
  let isSame = formulas.length === 0;
  for (const { sheet, row, col } of [...typed, ...gone]) {
    last.gone.set(sheet, row, col, true);
    const formula = last.formulas.get(sheet, row, col);
    if (formula === undefined) continue;
    isSame = false;
    other.add(formula);
    last.formulas.take(sheet, row, col);
  }
  for (const { sheet, row, col, value } of values) last.values.set(sheet, row, col, value);
  for (const formula of formulas) {
    last.formulas.set(formula.sheet, formula.row, formula.col, formula);
    last.values.take(formula.sheet, formula.row, formula.col);
  }
  for (const { sheet, row, col } of gone) {
    last.gone.take(sheet, row, col);
    last.values.take(sheet, row, col);
  }
  // Who reads a cell is asked of all that are others now.
  const others = [...values, ...gone.map(cell => ({ ...cell, value: BLANK }))];
  if (isSame) return { laid: { ...last, rows }, values: others, formulas };
  const all = [...last.typed.filter(formula => !other.has(formula)), ...formulas];
  return { laid: { ...last, rows, typed: all, readers: null }, values: others, formulas };
}

/** What all comes to then: each result has the place that its formula's had, where that is known of all. */
function nextResults(
  last: WorkedGround,
  other: ReadonlySet<CalcFormula>,
  pass: Pass,
): Pick<WorkedGround, 'results' | 'of'> {
  const left = placesOf(last, other);
  const places = new Map(Array.from(left, at => [last.of[at]!, at] as const));
  const put = new Map<number, CalcResult>();
  const more: CalcFormula[] = [];
  for (const [i, result] of pass.results.entries()) {
    const formula = pass.of[i]!;
    const at = places.get(formula);
    if (at !== undefined && left.delete(at)) put.set(at, result);
    else put.set(last.of.length + more.push(formula) - 1, result);
  }
  const isEach = left.size === 0 && new Set(more).size === more.length && !more.some(formula => places.has(formula));
  if (isEach) {
    const of = more.length === 0 ? last.of : [...last.of, ...more];
    return { results: withOthers(last.results, put), of };
  }
  const stays = (_: unknown, at: number): boolean => !other.has(last.of[at]!);
  return {
    results: [...last.results.filter(stays), ...pass.results],
    of: [...last.of.filter(stays), ...(pass.of as CalcFormula[])],
  };
}
