/**
 * What typing, the checks and the replay ask about the workbook as it stands now, and the records that the answers are made of.
 */

import type { LayeredList } from '../../calc/layeredlist.ts';
import type { CalcResult, HiddenRows, SheetCell } from '../../calc/types.ts';
import type { SheetObjects } from '../../formula/types.ts';
import type { Today } from '../../numbers/types.ts';
import type { Area, CellPlace, RichError, SheetKey } from '../../read/types.ts';
import type { LineState } from '../../tools/outline.ts';
import type { BookLock, LinkTarget, NameElement } from '../../tools/types.ts';
import type { CellValue, OutlineColumn, ShownColumn, StyleNeed } from '../../write/types.ts';
import type { PastedCells } from '../cells/paste.ts';
import type { Span } from '../rowspans.ts';
import type {
  EntryKey,
  EntryValue,
  FormatAttribute,
  PlaceKey,
  RailEntry,
  Refusal,
  SummaryEntry,
  ValueEntry,
  WhatIfEntry,
} from './entries.ts';
import type { FrameSource, RailState, ShiftedFrame } from './state.ts';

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

/** A block of the sheet that a part holds. */
type OnPart = { readonly part: string; readonly area: Area };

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

/**
 * What typing, the checks and the replay ask of the features. `answers.ts` answers each from the file; a feature that
 * can change the thing puts its own answer in its place (`RailFeature.answers`).
 */
export type Questions = {
  // How cells look and what clears empty.
  styled(rail: RailState): Styled;
  /** Whether a cell shows a format property as a value already. */
  showsFormat(
    rail: RailState,
    part: string,
    row: number,
    col: number,
    attr: FormatAttribute,
    to: string | number | boolean,
  ): boolean;
  numberFormatNow(rail: RailState, sheet: SheetKey, row: number, col: number): NumberFormat;
  /** The code of a number format made here. */
  codeMadeFor(rail: RailState, id: number): string | null;
  clearedNow(rail: RailState): ReadonlyMap<PlaceKey, ClearedCell>;
  /** Every cell that a clear empties, typed into since or not: the very same map until a block is emptied or given back. */
  emptied(rail: RailState): ReadonlyMap<PlaceKey, ClearedCell>;
  mergesNow(rail: RailState, part: string): readonly Area[];
  /** The cell is marked locked, which counts only on a locked sheet. */
  lockedCell(rail: RailState, part: string, row: number, col: number): boolean;

  // What a cell accepts.
  ruleAnswer(
    rail: RailState,
    cell: SheetCell & { readonly part: string },
    value: EntryValue,
    input: string,
    keep: boolean,
  ): RuleAnswer;
  /** The cells that rules lie on, or read, which a change took away and which come back without it. */
  rulesBack(rail: RailState, isOfChange: (entry: RailEntry) => boolean): readonly OnPart[];

  // Rows and columns.
  /** Null when no entry hides, shows or sifts a row. */
  hiddenNow(rail: RailState): RowsNow | null;
  siftedBlocks(rail: RailState, sheet: SheetKey, now: boolean, textOf: (part: string) => string): readonly unknown[];
  rowsNow(rail: RailState, part: string): ReadonlyMap<number, RowState>;
  autoRows(rail: RailState, part: string): ReadonlyMap<number, AutoRow>;
  /** Whether Excel would fit a row again to a height that cannot be worked out. */
  heightUnknown(rail: RailState, part: string, row: number): boolean;
  colsNow(rail: RailState, part: string): ColumnsNow;
  /** The width at which a column is written that gets an element only for its format or group. */
  defaultWidthOf(rail: RailState, part: string): number;
  objectsNow(rail: RailState): SheetObjects<SheetKey>;

  /** The frame that the standing row and column changes make of the workbook as it was opened. */
  shiftedFrame(rail: RailState, opened: FrameSource): ShiftedFrame;

  // The workbook.
  namesNow(rail: RailState): readonly NameNow[];
  /**
   * The workbook part's text with the standing changes of names that a formula can tell, and the formula cells of the file
   * that read one of those, where they stood as opened: all of them, and those that may come to something else.
   */
  namesChanged(
    rail: RailState,
    text: string,
  ): { readonly text: string; readonly readers: readonly SheetCell[]; readonly changed: readonly SheetCell[] };
  /**
   * The tables that took rows or columns in, as formulas are to read them, and the formula cells of the file that read what is
   * new in one, where they stood as opened.
   */
  tablesRead(
    rail: RailState,
    textOf: (part: string) => string | null,
  ): { readonly texts: ReadonlyMap<string, string>; readonly readers: readonly SheetCell[] };
  /** What is put into a block at a cell, tables' headings as they are called then; `put` has the tables call them so. */
  headingsGiven(
    rail: RailState,
    sheet: SheetKey,
    corner: CellPlace,
    cells: PastedCells,
    today: Today | null,
  ): { readonly ok: true; readonly cells: PastedCells; readonly put: (group: number) => void } | Refusal;
  summaryOn(rail: RailState, part: string): SummaryEntry | null;
  whatIfMadeAt(
    rail: RailState,
    sheet: SheetKey,
    row: number,
    col: number,
  ): { readonly entry: WhatIfEntry; readonly anchor: CellPlace } | null;
  /** Whether the sheet is locked, where an entry says so; null when none does. */
  lockOfPart(rail: RailState, part: string): { readonly on: boolean } | null;
  /** Why the sheet's lock stops a change, or null. */
  lockStops(rail: RailState, sheet: SheetKey, what: LockedAct, area: Area | null): string | null;
  bookLockNow(rail: RailState): BookLock;
  /** The links of a sheet as they stand. */
  linksNow(
    rail: RailState,
    part: string,
  ): readonly (LinkTarget & { readonly ref: string; readonly area: Area | null })[];
  /** The tick-box complements of the file's feature properties. */
  fileTicks(rail: RailState): ReadonlySet<number>;
  /** A cell format's inner markup with a tick box's complement in it. */
  withTick(inner: string, complement: number, prefix: string): string;
};
