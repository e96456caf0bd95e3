/**
 * Formulas worked out in the order in which they turn out to read each other. Who may read whom says too much for it: a
 * branch that is never taken closes loops that are none, and one text that nobody can read holds up thousands. So each is
 * begun when it is its turn, and one that meets another not worked out yet waits for that.
 */
import type { SheetKey } from '../formula/types.ts';
import { severalCells } from '../read/areas.ts';
import type { Area } from '../read/types.ts';
import { eachCell, SheetGrids } from './grid.ts';
import { MOST_FILLED } from './spills.ts';
import { leftFor, placeOf, refusalOf, Unanswered } from './state.ts';
import type { CalcFormula, CalcState, Gate } from './types.ts';

/** Thrown where a formula meets others that are not worked out yet. It is no refusal, so nobody sets it aside. */
class Waits {
  readonly formulas: readonly CalcFormula[];

  constructor(formulas: readonly CalcFormula[]) {
    this.formulas = formulas;
  }
}

/** So many formulas are waited for at once: each of a hundred thousand may read all those after it. */
const AT_ONCE = 100;

export const LOOP = 'is part of a loop of formulas that depend on each other';

/** The cells that a formula fills, its own among them, as the file says; null for no others. */
export const filledBy = ({ t, area }: CalcFormula): Area | null =>
  (t === 'array' || t === 'dataTable') && severalCells(area) ? area : null;

type Does = {
  readonly fills: (formula: CalcFormula) => Area | null;
  /** Why one cannot be worked out whatever it reads, as a phrase after its place; null when nothing stands against it. */
  readonly problem: (formula: CalcFormula) => string | null;
  /** Works one out, and lays what it comes to over the file. Raises the calculator's refusals. */
  readonly work: (formula: CalcFormula) => void;
  /** Told of one that cannot be worked out, and of each that reads it; `why` is a phrase after its place, `loop` one it closes. */
  readonly refuse: (formula: CalcFormula, why: string, loop: readonly CalcFormula[]) => void;
};

export class Pull implements Gate {
  readonly #state: CalcState;
  readonly #under: Gate | null;
  readonly #does: Does;
  readonly #formulas: readonly CalcFormula[];
  #next = 0;
  /** How many cells formulas fill besides their own. */
  #fills = 0;
  /** The formulas not worked out yet, in their own cells and in those that they fill. One that is refused stays. */
  readonly #left = new SheetGrids<CalcFormula>();
  readonly #stack: CalcFormula[] = [];
  /** Each waits for the one after it. */
  readonly #underWay = new Set<CalcFormula>();
  readonly #refused = new Set<CalcFormula>();

  constructor(state: CalcState, formulas: readonly CalcFormula[], does: Does) {
    this.#state = state;
    this.#under = state.gate;
    this.#does = does;
    this.#formulas = formulas;
    for (const formula of formulas) {
      const area = does.fills(formula);
      if (area !== null) this.#fills += (area.bottom - area.top + 1) * (area.right - area.left + 1);
    }
    const put = (formula: CalcFormula) => (row: number, col: number) =>
      this.#left.set(formula.sheet, row, col, formula);
    for (const formula of formulas) this.eachFilled(formula, put(formula));
    // A cell's own formula counts more than one that fills it.
    for (const formula of formulas) put(formula)(formula.row, formula.col);
  }

  /** From 0 to 1. */
  get done(): number {
    return this.#formulas.length === 0 ? 1 : this.#next / this.#formulas.length;
  }

  /** Works on until all is done, which it answers, or it is enough for now. */
  goOn(enough: () => boolean = () => false): boolean {
    const { gate } = this.#state;
    this.#state.gate = this;
    try {
      while (!enough()) {
        const formula = this.#stack.at(-1) ?? this.#formulas[this.#next++];
        if (formula === undefined) return true;
        this.#try(formula);
      }
      return false;
    } finally {
      this.#state.gate = gate;
    }
  }

  cell(sheet: SheetKey, row: number, col: number): void {
    // One that has no answer in the file may get one here.
    const formula = this.#left.get(sheet, row, col);
    if (formula !== undefined) this.#meet([formula]);
    this.#under?.cell(sheet, row, col);
  }

  area(sheet: SheetKey, area: Area): void {
    const met: CalcFormula[] = [];
    this.#left.on(sheet)?.each(area, (_row, _col, formula) => (met.push(formula) === AT_ONCE ? true : null));
    if (met.length > 0) this.#meet(met);
    this.#under?.area(sheet, area);
  }

  #meet(formulas: readonly CalcFormula[]): never {
    const refused = formulas.find(formula => this.#refused.has(formula));
    if (refused !== undefined) throw new Unanswered(placeOf(this.#state, refused));
    throw new Waits(formulas);
  }

  #try(formula: CalcFormula): void {
    const { sheet, row, col } = formula;
    const left = this.#left.on(sheet);
    const waited = this.#stack.length > 0;
    // Several may have waited for it.
    if (left?.at(row, col) !== formula || (this.#refused.size > 0 && this.#refused.has(formula))) {
      if (waited) this.#stack.pop();
      return;
    }
    const problem = this.#does.problem(formula);
    if (problem !== null) this.#refuse(formula, problem);
    else {
      try {
        this.#does.work(formula);
        left.take(row, col);
        this.eachFilled(formula, (r, c) => left.at(r, c) === formula && left.take(r, c));
      } catch (error) {
        if (error instanceof Waits) {
          if (!error.formulas.some(one => one === formula || this.#underWay.has(one))) {
            if (!waited) this.#stack.push(formula);
            this.#underWay.add(formula);
            // The first of them is to be worked out first.
            for (let at = error.formulas.length - 1; at >= 0; at--) this.#stack.push(error.formulas[at]!);
            return;
          }
          const path = [...this.#underWay].filter(one => one !== formula);
          const first = path.findIndex(one => error.formulas.includes(one));
          this.#refuse(formula, LOOP, [...(first < 0 ? [] : path.slice(first)), formula]);
        } else {
          const refusal = refusalOf(error);
          if (refusal === null) throw error;
          this.#refuse(formula, leftFor(error, refusal));
        }
      }
    }
    if (waited) {
      this.#stack.pop();
      this.#underWay.delete(formula);
    }
  }

  #refuse(formula: CalcFormula, why: string, loop: readonly CalcFormula[] = []): void {
    this.#refused.add(formula);
    this.#does.refuse(formula, why, loop);
  }

  /** The cells that a formula fills besides its own, unless formulas of the workbook fill more than anybody would. */
  eachFilled(formula: CalcFormula, visit: (row: number, col: number) => unknown): void {
    const area = this.#fills > MOST_FILLED ? null : this.#does.fills(formula);
    if (area === null) return;
    const { row, col } = formula;
    eachCell(area, (r, c) => {
      if (r !== row || c !== col) visit(r, c);
    });
  }
}
