/** What stands on a sheet beside its cells: pictures, shapes, word boxes, charts and summary tables made here. */
import type { Area, CellPlace, SheetKey } from '../read/types.ts';
import type { ImageTurn } from './images.ts';

/** A corner of an anchor: column and row from 0, offsets in EMU. */
export type Corner = {
  readonly col: number;
  readonly colOff: number;
  readonly row: number;
  readonly rowOff: number;
};

/** Two corners, or a corner and a size of its own in EMU. */
export type ThingAnchor =
  | { readonly from: Corner; readonly to: Corner }
  | {
      readonly from: Corner;
      readonly size: { readonly cx: number; readonly cy: number };
      /** Rows under it that the screen draws higher than the file says, each with its height in CSS pixels. */
      readonly tall?: RowHeights;
    };

export type RowHeights = readonly (readonly [row: number, px: number])[];

/** Cells that a chart draws; `on` is their sheet, where that is not the chart's. */
export type ChartCells = Area & { readonly on?: SheetKey };

export type ChartSeriesCells = {
  readonly name: ChartCells | null;
  readonly labels: ChartCells | null;
  readonly values: ChartCells;
};

/** The cells a chart made here reads. */
export type ChartBlock = {
  readonly ok: true;
  /** Series run along the rows. */
  readonly byRows: boolean;
  readonly heads: boolean;
  readonly labels: boolean;
  readonly series: readonly ChartSeriesCells[];
};

/** What a chart made here is told apart by: the numbers of its axes, and the tail of its series' ids. */
export type ChartIds = { readonly ax: readonly [number, number]; readonly uid: string };

export type ChartMade = {
  readonly kind: string;
  readonly layout: Pick<ChartBlock, 'series'>;
  readonly ids: ChartIds;
};

/** A picture, shape, word box or chart made here. */
export type ThingSpec = {
  readonly type: 'picture' | 'shape' | 'box' | 'chart';
  readonly id: number;
  readonly name: string;
  /** A UUID in capitals, in braces. */
  readonly creation: string;
  readonly prst: string | null;
  readonly words: string;
  readonly fill: string | null;
  /** The SHA-256 of the image's bytes, its part's extension, and how it is turned to stand upright. */
  readonly image: { readonly hash: string; readonly ext: string; readonly turn?: ImageTurn } | null;
  /** The markup of the file's picture that it is a copy of: it is cropped, framed and drawn as that. */
  readonly like?: string;
  readonly chart: ChartMade | null;
  readonly title: string | null;
  readonly lang: string;
  readonly anchor: ThingAnchor;
};

/** One of the file's things, moved or given a title. */
export type FileThingChange = { readonly anchor?: ThingAnchor; readonly title?: string | null };

// ---- A drawing as it is read ------------------------------------------------------------------------------------------

export type ThingKind = 'chart' | 'picture' | 'group' | 'connector' | 'shape' | 'box' | 'object';

/** One anchor of a drawing: whatever it holds moves, and goes, with it. */
export type Thing = {
  /** The whole anchor's element. */
  readonly start: number;
  readonly end: number;
  readonly local: 'twoCellAnchor' | 'oneCellAnchor' | 'absoluteAnchor';
  /** The anchor's own, with its colon. */
  readonly prefix: string;
  readonly editAs: string | null;
  readonly id: number | null;
  readonly name: string;
  readonly kind: ThingKind;
  /** The relationship to a picture's image, or to a chart's part. */
  readonly rid: string | null;
};

/** Where a thing is: its corners, and in EMU its place on the sheet and its size. */
export type ThingPlace = {
  readonly from: Corner;
  readonly to: Corner;
  readonly off: { readonly x: number; readonly y: number };
  readonly ext: { readonly cx: number; readonly cy: number };
};

// ---- Summary tables ---------------------------------------------------------------------------------------------------

/** A date is its serial, an empty cell null. */
type SummaryValue = string | number | boolean | { readonly error: string } | null;

/** One column of a summary table's list. */
export type SummaryField = {
  readonly name: string;
  /** What stands over the column, where another one is headed so and this is numbered. */
  readonly heading?: string;
  readonly kind: 'text' | 'number' | 'date';
  /** Words stand among its numbers or dates, or what counts as words to a cache: truth values and errors. */
  readonly hasWords?: true;
  /** What it holds that no table shows yet, after its name: "holds times". It stands in the list beside what is shown. */
  readonly beside?: string;
  readonly values: readonly SummaryValue[];
  /** Of dates: how much later than usual the workbook begins to count days. */
  readonly daysBefore?: number;
  /** The id of the number format that all its cells have, where that is not General. */
  readonly format?: number;
};

/** What a summary table shows; fields by their place in the list, from 0. */
export type SummaryRequest = {
  readonly down: readonly number[];
  readonly across: readonly number[];
  readonly value: { readonly field: number; readonly count: boolean };
};

type SummaryCellLook = 'button' | 'label' | 'inner' | 'number';

export type SummaryCell = {
  /** From the table's corner, from 0. */
  readonly row: number;
  readonly col: number;
  readonly v: string | number;
  readonly look: SummaryCellLook | null;
  readonly bold: boolean;
  /** It has an arrow to choose by, which takes room beside its text. */
  readonly arrow: boolean;
};

/** A summary table laid out. */
export type SummaryTable = {
  /**
   * For each field down or across, its distinct words in the list's order, null for what is empty, and their places in the
   * table's order.
   */
  readonly shared: ReadonlyMap<number, readonly (string | null)[]>;
  readonly order: ReadonlyMap<number, readonly number[]>;
  readonly rows: readonly { readonly depth: number; readonly item: number; readonly records: readonly number[] }[];
  readonly cols: readonly { readonly item: number | null; readonly records: readonly number[] }[];
  readonly caption: string;
  readonly cells: readonly SummaryCell[];
  readonly height: number;
  readonly width: number;
};

/** For fields down and across, their words in the order in which a table shows them, null for what is empty. */
export type SummaryOrder = ReadonlyMap<number, readonly (string | null)[]>;

/** How a file names a table's list: by its cells, or by the table that it is all of. */
export type SummarySource = { readonly sheet: string; readonly ref: string } | { readonly table: string };

/** A table where its first cell stands. */
export type PlacedSummary = {
  readonly corner: CellPlace;
  readonly grid: Pick<SummaryTable, 'height' | 'width'>;
};

/** The list a summary table is made from. */
export type SummaryList = {
  readonly sheet: SheetKey;
  readonly name: string;
  /** With its headings: "A1:D20". */
  readonly ref: string;
  /** The table that it is all of, by its name: rows and columns that this takes in are in the list too. */
  readonly table: string | null;
  readonly fields: readonly SummaryField[];
};
