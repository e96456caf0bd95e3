/**
 * The calculator's changing part: what lies over the file while a question is worked out. Questions nest (a formula is
 * held to the file while a recalculation runs, a what-if table recalculates the workbook for each of its cells), so
 * whatever one lays over the file is put back when it ends, by a refusal or a fault too.
 */
import type { SheetKey } from '../formula/types.ts';
import { Unsupported } from '../formula/unsupported.ts';
import { cellRef } from '../read/view.ts';
import { LaidValues, SheetGrids } from './grid.ts';
import type { CalcFormula, CalcRefusal, CalcState, Gate, Laid, UnreadValue } from './types.ts';

/** Something laid over the file: nothing but what is given, to begin with. */
export function laidWith(given: Partial<Pick<Laid, 'typed' | 'rows' | 'joinsNow'>> = {}): Laid {
  return {
    values: new LaidValues(),
    formulas: new SheetGrids(),
    typed: given.typed ?? [],
    gone: new SheetGrids(),
    rows: given.rows ?? null,
    outcomes: new Map(),
    under: null,
    joinsNow: given.joinsNow ?? false,
    readers: null,
  };
}

/** The file alone. Nothing is ever written into it. */
export const FILE_ALONE: Laid = laidWith();

/** Does the work with that laid over the file in place of what lies there now. */
export function laidOver<T>(state: CalcState, laid: Laid, work: () => T): T {
  const before = state.laid;
  state.laid = laid;
  try {
    return work();
  } finally {
    state.laid = before;
  }
}

/**
 * Does the work of one what-if table. Its recalculations hold cells at other values, so the spills they find are
 * theirs: the question around them goes on with the spills it knew.
 */
export function insideTable<T>(state: CalcState, work: () => T): T {
  const { spills } = state;
  const notes = { ...state.notes };
  state.spills = new Map(spills);
  state.whatIfDepth++;
  try {
    return work();
  } finally {
    state.whatIfDepth--;
    state.spills = spills;
    Object.assign(state.notes, notes);
  }
}

/** A refusal that is a whole clause, the formula's place included; `Unsupported` carries only a reason phrase. */
export class WholeRefusal extends Error {
  readonly unsupported = true;
  readonly whole = true;
}

/** Raised where a formula reads one that has no answer here, whose place it is given. */
export class Unanswered extends Unsupported {
  constructor(place: string) {
    super(`${place}, which cannot be worked out here`);
  }
}

/** Stands where a formula has no answer. */
export const noAnswer = (place: string): UnreadValue => ({ kind: 'unread', what: 'resultless', text: place });

/** Keeps formulas from reading cells whose answers are nobody's here. Null where there are none. */
export function gateBefore(state: Pick<CalcState, 'laid' | 'left' | 'options'>): Gate | null {
  const { left } = state;
  if (left.empty) return null;
  const refuse = (sheet: SheetKey, row: number, col: number): never => {
    throw new Unanswered(placeOf(state, { sheet, ref: cellRef(row, col) }));
  };
  return {
    // The model asks of a cell only where nothing lies over it.
    cell: (sheet, row, col) => left.get(sheet, row, col) && refuse(sheet, row, col),
    area(sheet, area) {
      const laid = state.laid.values.on(sheet);
      left.on(sheet)?.each(area, (row, col) => {
        if (laid?.at(row, col) === undefined) refuse(sheet, row, col);
      });
    },
  };
}

/** What a refusal says, or null for an error that is none: a program's fault, which must pass through. */
export function refusalOf(error: unknown): { readonly why: string; readonly whole: boolean } | null {
  if (!(error instanceof Error) || !('unsupported' in error) || error.unsupported !== true) return null;
  return { why: error.message, whole: 'whole' in error && error.whole === true };
}

/** Why a formula has no answer, as a phrase after its place. */
export const leftFor = (error: unknown, refusal: { readonly why: string }): string =>
  `${error instanceof Unanswered ? 'reads' : 'uses'} ${refusal.why}`;

/** What is answered where a change reaches more formulas than can be worked out in ten seconds. */
export const TOO_MUCH: CalcRefusal = {
  ok: false,
  why: 'What this change reaches takes more than ten seconds to work out',
  tooMuch: true,
};

/** What is answered where the workbook's formulas take longer to read than a change waits for. They are read on in the quiet. */
export const UNREAD: CalcRefusal = {
  ok: false,
  why: "Try again in a minute: this app is still reading the workbook's formulas",
  tooMuch: true,
};

export const tooMuch = (unread: boolean): CalcRefusal => (unread ? UNREAD : TOO_MUCH);

/** Whether a refusal is about no formula, but about all of them together. */
export const isTooMuch = (why: string): boolean => why === TOO_MUCH.why || why === UNREAD.why;

/** A formula's place in a sentence: "Totals!B3", or "B3" where the calculator does not name sheets. */
export function placeOf(state: Pick<CalcState, 'options'>, formula: Pick<CalcFormula, 'sheet' | 'ref'>): string {
  const named = state.options.sheetRef;
  return (named === undefined ? '' : named(formula.sheet)) + formula.ref;
}
