/** What is told about one workbook, from the process that works on it to the one that prints. */

/** What is done with a workbook, in this order. */
export type Stage = 'open' | 'draw' | 'work out' | 'change' | 'save' | 'check' | 'reopen' | 'undo';

/** How often each sentence was met. */
export type Counts = readonly (readonly [sentence: string, times: number])[];

/** Formulas worked out from the file's own inputs and held to the answers that Excel stored. */
export type FormulaTally = {
  readonly reproduced: number;
  readonly refused: number;
  /** Different for a reason that lies in the workbook. */
  readonly known: number;
  readonly different: number;
};

export type FormulaReport = FormulaTally & {
  readonly reasons: Counts;
  /** A formula that calls several functions counts for each. */
  readonly functions: readonly (readonly [name: string, tally: FormulaTally])[];
  /** The formulas asked for by `--book` or `--function` that are not reproduced, in words. */
  readonly listed: readonly string[];
  /** Cells whose difference is listed as known and does not occur any more. */
  readonly gone: readonly string[];
};

/** A kind of change, and whether one stood; null where the workbook has no place for it. */
export type ChangeReport = { readonly what: string; readonly made: boolean | null };

/** The charts of a workbook laid out; what is amiss in one is a fault. */
export type ChartReport = {
  readonly drawn: number;
  /** Why the others are not. */
  readonly refused: readonly string[];
  readonly faults: readonly string[];
};

/** A workbook that leaves its answers to whoever opens it. */
export type AnswersReport = {
  readonly formulas: number;
  /** Those that cannot be worked out. */
  readonly left: number;
  /** Figures that formulas read, and how many of them could be typed over. */
  readonly tried: number;
  readonly taken: number;
};

export type BookReport = {
  readonly name: string;
  /** Why the workbook is refused, as a person reads it; null for one that opened. */
  readonly refused: string | null;
  readonly sheets: number;
  readonly formulas: FormulaReport | null;
  /** Null where Excel worked the answers out. */
  readonly answers: AnswersReport | null;
  readonly charts: Omit<ChartReport, 'faults'>;
  readonly changes: readonly ChangeReport[];
  /** Why changes were refused. */
  readonly refusals: Counts;
  /** The saved package was held to the published schemas, and to what Excel asks beyond them. */
  readonly checked: boolean;
  /** What must not be: each makes the run fail. */
  readonly faults: readonly string[];
  readonly seconds: number;
};

/** What is said of a workbook that nothing was done with. */
export const NOTHING_DONE = {
  refused: null,
  formulas: null,
  answers: null,
  charts: { drawn: 0, refused: [] },
  changes: [],
  refusals: [],
  checked: false,
  faults: [],
  sheets: 0,
} satisfies Partial<BookReport>;

export type BookTask = {
  readonly path: string;
  /** Where the workbook's copy is saved. */
  readonly folder: string;
  /** The programs that say what is wrong with a saved package. */
  readonly checkers: readonly string[];
  readonly list: { readonly function: string | null; readonly all: boolean; readonly most: number };
};

export type WorkerMessage = { readonly stage: Stage } | { readonly report: BookReport };
