/**
 * What the questions about a sheet share: the workbook as it now stands, read once and kept up with its changes.
 *
 * The session makes a `PreparedView` when a workbook opens (`prepare`), tells it after every change which parts read
 * differently now (`partsChanged`), and makes another from it when the stylesheet or the list of sheets changed. A
 * sheet is named by where its tab stands now, from 0. What crosses to the page is typed in the bridge's types.
 */
import type { ErrorCheck, FontAnswer, SparkDraw } from '../../bridge/types.ts';
import type { Calculator } from '../../xlsx/calc/types.ts';
import type { ColourRules, CustomStyles, DxfLook, TableLooks } from '../../xlsx/display/types.ts';
import type { PivotRecord, TableRecord } from '../../xlsx/formula/types.ts';
import type { PlainCellValue, Today, TypingLocale } from '../../xlsx/numbers/types.ts';
import type {
  Area,
  CellRecord,
  Look,
  PackageRichState,
  ReadableBook,
  Reader,
  ReaderSheet,
  RowEntry,
  TabColour,
  ThemeFacts,
} from '../../xlsx/read/types.ts';
import type { SheetCells } from './cells.ts';

export type PreparedView = {
  /**
   * The workbook as it stands: its package is the session's view (with `changed`, so that a typed value costs the rows
   * it touches), its sheets stand in tab order and each `index` is its tab position.
   */
  readonly book: ReadableBook;
  readonly reader: Reader;
  readonly theme: ThemeFacts;
  /** One look per cell format, by the format's index. */
  readonly looks: readonly Look[];
  /** Every font the looks use, in order of first appearance. */
  readonly fontNames: readonly string[];
  /** What the page was last told about fonts. */
  fontAnswer: FontAnswer | null;
  /** By tab position: the room each column had when the sheet was last laid out. */
  readonly geometry: Map<number, SheetGeometry>;
  /** How typing reads words, and the session's day (null: this computer's). The session sets both. */
  typing: Partial<TypingLocale>;
  today: Today | null;
  readonly kept: Kept;
};

/** The room each column has on this screen: a number's text depends on it. */
export type SheetGeometry = {
  readonly dpr: number;
  /** What it was worked out from; the same records while only cells change. */
  readonly sheet: Pick<ReaderSheet, 'cols' | 'merges' | 'views'>;
  /** CSS pixels at 100%; 0 for a hidden column. */
  readonly colPx: (col: number) => number;
  /** A merged area's columns by its first cell, "row:col". */
  readonly merges: ReadonlyMap<string, { readonly left: number; readonly right: number }>;
};

/** What was worked out from the workbook as it stood. Only `prepare` and `partsChanged` empty it. */
export type Kept = {
  /** Valid until any part changes, as are the colour rules and sparklines by tab position. */
  calc: Calculator | null;
  readonly rules: Map<number, KeptRules>;
  /** Until a part other than a sheet's changes, as are `objects`. */
  readonly tables: Map<number, readonly DrawnTable[]>;
  readonly sparks: Map<number, ReadonlyMap<string, SparkDraw>>;
  /** The tables and summary tables of every sheet, until a part other than a sheet's changes. */
  objects: { readonly tables: readonly TableRecord[]; readonly pivots: readonly PivotRecord[] } | null;
  /** The stylesheet's differential formats and table styles. */
  formats: { readonly dxfs: readonly DxfLook[]; readonly custom: CustomStyles } | null;
  /** Errors kept as rich values. */
  readonly rich: { state: PackageRichState | null };
  /** The colour that each part gives its tab, until that part changes. */
  readonly tabs: Map<string, TabColour | null>;
  /** By part; each compares itself with the sheet's rows and reads again only those that changed. */
  readonly cells: Map<string, SheetCells>;
  /** A sheet's error checks, by tab position, with the rows they were made from. */
  readonly checks: Map<number, { readonly rows: readonly RowEntry[]; readonly list: readonly ErrorCheck[] }>;
  /** By tab position and row. */
  readonly warned: Map<number, Map<number, WarnedRow>>;
};

/** A row's error checks, with all that they were worked out from. */
export type WarnedRow = {
  readonly list: readonly ErrorCheck[];
  readonly rows: ReadonlyMap<number, readonly CellRecord[]>;
  readonly copies: ReadonlyMap<CellRecord, string | null>;
};

export type KeptRules = {
  readonly made: ColourRules | null;
  /** The cells they read, where they read no others: they then outlast changes elsewhere. */
  readonly areas: readonly Area[] | null;
  /** The sheet's text and the state of these cells when they were made. */
  readonly text: string;
  readonly stamp: number;
};

export type DrawnTable = { readonly area: Area; readonly engine: TableLooks };

/** What a tool that goes over a block reads of one cell. */
export type BlockCell = {
  readonly value: PlainCellValue;
  /** The text the cell shows, in full. */
  readonly shown: string;
  /** The day of a number shown as a date. */
  readonly date: Today | null;
  /** The colours the cell is drawn in, "FF" and six capital digits. */
  readonly fill: string | null;
  readonly font: string | null;
  /** What the guess at headings compares; equal looks are equal texts. */
  readonly look: string;
};

export type { CopyCell, CopyLook } from '../clipboard.ts';
