/** What modules answer about the workbook as it stands now: the records that the answers are made of. */

import type { LayeredList } from '../../calc/layeredlist.ts';
import type { CalcResult, HiddenRows, SheetCell } from '../../calc/types.ts';
import type { RichError, SheetKey } from '../../read/types.ts';
import type { LineState } from '../../tools/outline.ts';
import type { NameElement } from '../../tools/types.ts';
import type { CellValue, OutlineColumn, ShownColumn, StyleNeed } from '../../write/types.ts';
import type { Span } from '../rowspans.ts';
import type { EntryKey, PlaceKey, Refusal, ValueEntry } from './entries.ts';

// ---- Answers of formulas --------------------------------------------------------------------------------------------

/** What a cell shows that nobody typed: a formula's answer with the marks it is kept with. */
export type AnswerValue = CellValue & {
  readonly rich?: RichError | null;
  readonly ca?: boolean;
  readonly block?: string;
  readonly stopped?: boolean;
};

/** A formula not typed here whose answer the standing changes alter. */
export type RecalculatedFormula = SheetCell & {
  readonly part: string;
  readonly ref: string;
  readonly value: AnswerValue;
  readonly was: CalcResult['was'];
  /** A cell of a what-if table. */
  readonly table?: true | undefined;
};

export type Recalculation =
  | { readonly ok: true; readonly results: LayeredList<CalcResult>; readonly count: number }
  /** `why` is a clause without a full stop; the caller completes it. */
  | { readonly ok: false; readonly why: string; readonly tooMuch?: true | undefined };

/** A cell held at another value for one working out. */
export type TrialCell = SheetCell & { readonly value: CellValue };

// ---- How things look and stand now ----------------------------------------------------------------------------------

export type StyledCell = SheetCell & {
  readonly part: string;
  readonly ref: string;
  readonly exists: boolean;
  readonly originalS: number | null;
  readonly base: number;
  readonly need: StyleNeed;
  readonly value: ValueEntry | null;
  /** It needs a cell format other than the one it has. */
  readonly changes: boolean;
};

/** Neighbouring whole columns, or whole rows, that look the same. */
export type StyledLines = Span & Pick<StyledCell, 'part' | 'base' | 'need' | 'changes'>;

/** How every cell, whole column and whole row looks that the standing entries touch. */
export type Styled = {
  /** Under `placeKey(part, row, col)`. */
  readonly cells: ReadonlyMap<PlaceKey, StyledCell>;
  /** By part, in order. */
  readonly cols: ReadonlyMap<string, readonly StyledLines[]>;
  readonly rows: ReadonlyMap<string, readonly StyledLines[]>;
};

/** A cell that the standing clears empty. */
export type ClearedCell = SheetCell & {
  readonly part: string;
  /** The cell's format, which it keeps. */
  readonly s: number;
  readonly formula: boolean;
  readonly inArray?: true;
};

export type NumberFormat = { readonly id: number; readonly code: string };

export type RowState = LineState & {
  /** In points. */
  readonly height: number | null;
  readonly custom: boolean;
  readonly fit?: boolean;
};

/** A row that Excel would fit again. */
export type AutoRow = {
  readonly fit: {
    /** Null for a row written without one: Excel fits it as it opens the workbook. */
    readonly ht: number | null;
    /** How deep its text hangs; null together with the height. */
    readonly dyText: string | null;
    readonly top: boolean;
    readonly bottom: boolean;
  } | null;
  /** All that changes where there is no fit; null when the row says nothing of it any more. */
  readonly descent?: string | null;
};

export type ColumnsNow = {
  readonly touched: ReadonlyMap<number, ShownColumn>;
  readonly outline: ReadonlyMap<number, OutlineColumn>;
};

/** Rows hidden or sifted otherwise than in the file. */
export type RowsNow = HiddenRows & { readonly changed: ReadonlyMap<SheetKey, ReadonlySet<number>> };

/** What a cell's entry rule says of an entry: nothing, a sentence, or a question. */
export type RuleAnswer = null | string | Pick<Refusal, 'why' | 'ask' | 'title'>;

export type NameNow = Pick<NameElement, 'name' | 'scope' | 'text' | 'comment' | 'hidden'> & {
  readonly key: EntryKey;
  readonly made: boolean;
};

/** A kind of change that a locked sheet may stop. */
export type LockedAct =
  | 'looks'
  | 'columns'
  | 'rows'
  | 'insert-rows'
  | 'insert-columns'
  | 'delete-rows'
  | 'delete-columns'
  | 'link'
  | 'unlink'
  | 'sort'
  | 'sift-use'
  | 'sift-buttons'
  | 'notes'
  | 'things'
  | 'chart'
  | 'cases'
  | 'join'
  | 'rules'
  | 'outline'
  | 'subtotals'
  | 'repeats'
  | 'split'
  | 'whatif'
  | 'books';
