/**
 * Formulas that read the same cells, told of as one. Every row of a list may read a whole column of it, or all of that column
 * above its own row. Whoever asks about the cells of the column one after another would else be told of every row for each.
 */
import type { CalcFormula } from './types.ts';

/** Each of them reads every cell for which it is told of. */
export type Audience = readonly CalcFormula[];

/** The formulas told of as one, and the places of those that are told of by themselves each time. */
type Told = { readonly audience: Audience; readonly alone: readonly number[] };

/** What one question about many cells was told so far. */
export class Audiences {
  /** Those that read the cell asked about last. What is told of one for the first time is each of its formulas. */
  now: Audience[] = [];
  readonly #belongs: (formula: CalcFormula) => boolean;
  /** By what keeps the areas that they read, and by which of these they are. */
  readonly #known = new Map<object, Map<number, Told>>();

  /** What hangs on the very cell for a formula that does not belong: it is told of by itself. */
  constructor(belongs: (formula: CalcFormula) => boolean) {
    this.#belongs = belongs;
  }

  /** The next cell is asked about. */
  next(): this {
    this.now = [];
    return this;
  }

  /** Notes that some formulas read the cell, and answers the places of those to be told of by themselves. */
  meet(
    list: object,
    which: number,
    places: () => readonly number[],
    formulas: readonly CalcFormula[],
  ): readonly number[] {
    const known = this.#known.get(list) ?? new Map<number, Told>();
    if (known.size === 0) this.#known.set(list, known);
    const told = known.get(which);
    if (told !== undefined) {
      this.now.push(told.audience);
      return told.alone;
    }
    const all = places();
    const alone = all.filter(at => !this.#belongs(formulas[at]!));
    const audience = all.flatMap(at => (this.#belongs(formulas[at]!) ? formulas[at]! : []));
    known.set(which, { audience, alone });
    this.now.push(audience);
    return all;
  }
}
