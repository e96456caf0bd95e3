/**
 * What the questions about a sheet share: the workbook as it now stands, read once and kept up with its changes.
 *
 * The session makes a `PreparedView` when a workbook opens (`prepare`), and another from it when its looks or its list of
 * sheets changed. Between the two a view answers from the workbook as it stands at the time of asking. A sheet is named by
 * where its tab stands now, from 0. What crosses to the page is typed in the bridge's types.
 */
import type { FontAnswer } from '../../bridge/types.ts';
import type { TableLooks } from '../../xlsx/display/types.ts';
import type { PlainCellValue, Today, TypingLocale } from '../../xlsx/numbers/types.ts';
import type { Area, Look, ReadableBook, Reader, ReaderSheet, TabColour, ThemeFacts } from '../../xlsx/read/types.ts';
import type { SheetCells } from './cells.ts';

export type PreparedView = {
  /**
   * The workbook as it stands: its package is the session's view (with `changed`, so that a typed value costs the rows
   * it touches), its sheets stand in tab order and each `index` is its tab position.
   */
  readonly book: ReadableBook;
  readonly reader: Reader;
  /** What the looks are made from: as it is now, and as it was for these. */
  readonly readLooks: () => LookTexts;
  readonly lookTexts: LookTexts;
  readonly theme: ThemeFacts;
  /** One look per cell format, by the format's index. */
  readonly looks: readonly Look[];
  /** Every font that cells are drawn in, in order of first appearance. */
  readonly fontNames: readonly string[];
  /** What the page was last told about fonts. */
  fontAnswer: FontAnswer | null;
  /** How typing reads words, and the session's day (null: this computer's). The session sets both. */
  typing: Partial<TypingLocale>;
  today: Today | null;

  /**
   * By part, and handed on from view to view: each compares itself with what it was made from whenever it is asked for.
   * Everything else that is worked out stands beside its question, through `kept`.
   */
  readonly cells: Map<string, SheetCells>;
  readonly rooms: Map<string, SheetGeometry>;
  readonly tabs: Map<string, () => TabColour | null>;
};

/** The stylesheet, the theme and the list of what a format keeps beside itself; '' for a part that there is not. */
export type LookTexts = { readonly styles: string; readonly theme: string; readonly bag: string };

/** The room each column has on this screen: a number's text depends on it. */
export type SheetGeometry = {
  readonly dpr: number;
  /** What it was worked out from: the same records while only cells change, and the columns' unit. */
  readonly sheet: Pick<ReaderSheet, 'cols' | 'merges' | 'views' | 'format'>;
  readonly digit: number;
  /** CSS pixels at 100%; 0 for a hidden column. */
  readonly colPx: (col: number) => number;
  /** A merged area's columns by its first cell, "row:col". */
  readonly merges: ReadonlyMap<string, { readonly left: number; readonly right: number }>;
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
