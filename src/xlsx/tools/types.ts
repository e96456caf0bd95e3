/**
 * What the sheet tools read out of a part's text and write into it: rules, sifts, names, notes, comments, links, locks
 * and paper. Several of these records also stand in the changes that a person made and has not saved.
 */
import type { PlainCellValue } from '../numbers/types.ts';
import type { Area, CellPlace } from '../read/types.ts';

// ---- Sifting ------------------------------------------------------------------------------------------------------

export type SiftOperator = 'equal' | 'notEqual' | 'greaterThan' | 'greaterThanOrEqual' | 'lessThan' | 'lessThanOrEqual';

export type SiftDate = {
  readonly year: number;
  readonly month?: number;
  readonly day?: number;
  readonly group: 'year' | 'month' | 'day';
};

export type SiftCondition = { readonly op: SiftOperator; readonly val: string };

/** One column's sift. */
export type SiftColumn = {
  /** The column's place in the block, 0 for its first. */
  readonly colId: number;
  /** The whole `filterColumn` element as the file has it; null for one made here. */
  readonly xml: string | null;
  /** Read from the file and written back as it was. */
  readonly unchanged?: boolean;
} & (
  | {
      readonly kind: 'values';
      readonly values: readonly string[];
      readonly blank: boolean;
      readonly dates: readonly SiftDate[];
      /** The dates were read from the extension. */
      readonly extDates?: boolean;
    }
  | { readonly kind: 'custom'; readonly and: boolean; readonly conditions: readonly SiftCondition[] }
  | {
      readonly kind: 'top';
      readonly top: boolean;
      readonly percent: boolean;
      readonly val: number;
      /** The last number kept. */
      readonly filterVal: number | null;
    }
  | { readonly kind: 'average'; readonly above: boolean; readonly val: number | null }
  | {
      readonly kind: 'colour';
      /** The text's colour, else the fill. */
      readonly font: boolean;
      readonly dxfId: number | null;
      /** For one made here: eight hexadecimal digits, alpha first. */
      readonly rgb?: string;
    }
  | { readonly kind: 'none' }
  | { readonly kind: 'unknown' }
);

/** A sheet's or table's `autoFilter` as read. */
export type AutoFilter = {
  readonly ref: string;
  /** Heading row first; null when `ref` does not read as a block. */
  readonly area: Area | null;
  readonly columns: readonly SiftColumn[];
  /** The markup of the sort note it keeps. */
  readonly sortState: string | null;
  /** Its start tag's text. */
  readonly head: string;
};

/** What a sort leaves written beside the cells. */
export type SortNote = {
  /** "sheet", "sift", or the part of a table. */
  readonly where: string;
  readonly data: {
    readonly ref: string;
    readonly keys: readonly { readonly ref: string; readonly descending: boolean }[];
    readonly across: boolean;
    readonly matchCase: boolean;
  };
};

// ---- Entry rules --------------------------------------------------------------------------------------------------

export type RuleType = 'none' | 'whole' | 'decimal' | 'list' | 'date' | 'time' | 'textLength' | 'custom';

export type RuleOperator =
  | 'between'
  | 'notBetween'
  | 'equal'
  | 'notEqual'
  | 'greaterThan'
  | 'lessThan'
  | 'greaterThanOrEqual'
  | 'lessThanOrEqual';

export type AlertStyle = 'stop' | 'warning' | 'information';

/** One rule of a sheet on what its cells take. */
export type EntryRule = {
  readonly type: RuleType;
  readonly operator: RuleOperator;
  readonly formula1: string | null;
  readonly formula2: string | null;
  readonly errorStyle: AlertStyle;
  readonly allowBlank: boolean;
  /** True hides the list's arrow. */
  readonly showDropDown: boolean;
  readonly showInput: boolean;
  readonly showError: boolean;
  readonly errorTitle: string | null;
  readonly error: string | null;
  readonly promptTitle: string | null;
  readonly prompt: string | null;
  readonly imeMode: string | null;
  readonly areas: readonly Area[];
  /** Kept in Excel's extension, where it stays as it was written but for its cells. */
  readonly ext: boolean;
  /** Its markup as the file has it; missing for one made here. */
  readonly xml?: string;
  /** As the file has it. */
  readonly unchanged: boolean;
};

/** A rule as it is checked at one cell. */
export type CellRule = Omit<EntryRule, 'areas' | 'showDropDown' | 'imeMode' | 'ext' | 'xml' | 'unchanged'> & {
  /** The list's arrow shows. */
  readonly dropDown: boolean;
  /** The first cell of the rule's first area: its formulas are read from there. */
  readonly anchor: { readonly row: number; readonly col: number } | null;
};

/** What a list rule takes: items typed into the rule, or what the cells it names hold. */
export type ListItems =
  | { readonly literal: readonly string[] }
  | { readonly cells: readonly Exclude<PlainCellValue, { readonly kind: 'blank' }>[] };

// ---- Names --------------------------------------------------------------------------------------------------------

/** A name and where it holds: a sheet's position from 0, or -1 for the whole workbook. */
export type NamePlace = { readonly name: string; readonly scope: number };

/** One `definedName` of the workbook part. */
export type NameElement = NamePlace & {
  readonly text: string;
  readonly comment: string | null;
  readonly hidden: boolean;
  readonly start: number;
  readonly end: number;
};

/** A name made (`was` null), changed, or taken away (`now` null). */
export type NameChange = {
  readonly was: NamePlace | null;
  readonly now:
    | (NamePlace & { readonly text: string; readonly comment: string | null; readonly hidden: boolean })
    | null;
};

// ---- Notes, comments and links --------------------------------------------------------------------------------------

/** Where a new note's box sits, in points. */
export type NewBox = {
  readonly own?: never;
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
  /** Column from 0 and offset, row from 0 and offset, of the top left and the bottom right corner; 96-dpi pixels. */
  readonly anchor: readonly number[];
};

/** A note's box: a new one, or one that the file came with, as markup, carried from another cell. */
export type NoteBox = NewBox | (Pick<NewBox, 'anchor'> & { readonly own: string });

/** One note of a comments part. */
export type FileNote = CellPlace & {
  readonly ref: string;
  /** Its author's place in the part's list. */
  readonly authorId: number;
  readonly words: string;
  /** Null where its words have more looks than can be kept as they change. */
  readonly look: NoteLook | null;
  readonly start: number;
  readonly end: number;
};

/** How a note's words look: Excel begins each with its author's name in bold. */
export type NoteLook = {
  /** What stands first in a look of its own: its run as written, and its words. */
  readonly head: { readonly run: string; readonly words: string } | null;
  /** The look of all behind it, as markup; empty for none. */
  readonly rPr: string;
};

/** One shape of the drawing in which a sheet's notes have their boxes. */
export type NoteShape = {
  readonly id: number | null;
  /** The cell whose note's box it is. */
  readonly note: { readonly row: number; readonly col: number } | null;
  readonly shown: boolean;
  readonly start: number;
  readonly end: number;
};

/** A note put in among those of a file. */
export type MadeNote = CellPlace & {
  readonly ref: string;
  readonly words: string;
  readonly author: string;
  /** Its words as the file wrote them where it came from, without a prefix: they may have several looks. */
  readonly text?: string | undefined;
  /** Of a note kept beside a conversation, the conversation's id. */
  readonly thread?: string;
};

/** One of a sheet's first notes. */
export type NewNote = {
  readonly ref: string;
  readonly authorId: number;
  readonly words: string;
  readonly text?: string | undefined;
};

/** What becomes of the box of a cell's note. */
export type BoxChange = {
  readonly shown: boolean;
  /** Where a new note has its own; null leaves the box that is there. */
  readonly box: NoteBox | null;
  readonly shapeId: number;
};

/** A link as it is written: an address outside, a place in the workbook, or both. */
export type LinkTarget = {
  readonly target: string | null;
  readonly location: string | null;
  readonly tooltip: string | null;
  readonly display: string | null;
};

// ---- Locks --------------------------------------------------------------------------------------------------------

export type LockHash = {
  readonly algorithm: string;
  /** Base64, as is the salt. */
  readonly hash: string;
  readonly salt: string;
  readonly spin: number;
};

export type Allowance =
  | 'formatCells'
  | 'formatColumns'
  | 'formatRows'
  | 'insertColumns'
  | 'insertRows'
  | 'insertHyperlinks'
  | 'deleteColumns'
  | 'deleteRows'
  | 'sort'
  | 'autoFilter'
  | 'pivotTables'
  | 'objects'
  | 'scenarios';

export type SheetLock = {
  readonly on: boolean;
  readonly hash: LockHash | null;
  /** It has a password of the old kind. */
  readonly legacy: boolean;
  /** What it lets through. */
  readonly allow: ReadonlySet<Allowance>;
  /** Which cells may be chosen. */
  readonly select: 'all' | 'unlocked' | 'none';
  /** The file's lock says something that is not written here. */
  readonly other: boolean;
  readonly present?: boolean;
};

/** The lock on the workbook's tabs. */
export type BookLock = Pick<SheetLock, 'on' | 'hash' | 'legacy' | 'other' | 'present'> & { readonly windows: boolean };

// ---- Paper --------------------------------------------------------------------------------------------------------

/** In inches. */
export type Margins = Area & { readonly header: number; readonly footer: number };

export type PrintOptions = {
  readonly horizontalCentered: boolean;
  readonly verticalCentered: boolean;
  readonly headings: boolean;
  readonly gridLines: boolean;
};

export type Orientation = 'portrait' | 'landscape';

export type PageSetting = {
  /** Excel's paper number. */
  readonly paperSize: number;
  readonly orientation: Orientation;
  /** Per cent. */
  readonly scale: number;
  readonly fitToPage: boolean;
  /** Pages; 0 for as many as it takes. */
  readonly fitToWidth: number;
  readonly fitToHeight: number;
  /** Null: counted from 1. */
  readonly firstPageNumber: number | null;
  readonly pageOrder: 'downThenOver' | 'overThenDown';
  readonly blackAndWhite: boolean;
  readonly draft: boolean;
  readonly cellComments: 'none' | 'atEnd' | 'asDisplayed';
  readonly errors: 'displayed' | 'blank' | 'dash' | 'NA';
};

export type HeaderFooter = {
  readonly differentOddEven: boolean;
  readonly differentFirst: boolean;
  readonly scaleWithDoc: boolean;
  readonly alignWithMargins: boolean;
  readonly oddHeader: string;
  readonly oddFooter: string;
  readonly evenHeader: string;
  readonly evenFooter: string;
  readonly firstHeader: string;
  readonly firstFooter: string;
};

/** A block that may be whole columns or whole rows. */
export type PrintArea = Area & { readonly kind?: 'cols' | 'rows' };

/** What repeats on every page. */
export type PrintTitles = {
  readonly rows: { readonly top: number; readonly bottom: number } | null;
  readonly cols: { readonly left: number; readonly right: number } | null;
};

/** The rows and columns that a page ends at. */
export type PageBreaks = { readonly rows: readonly number[]; readonly cols: readonly number[] };

/** A stretch of a header or footer in one look; null for the workbook's own font, the usual size and black. */
export type HeaderRun = {
  readonly text: string;
  readonly font: string | null;
  /** In points. */
  readonly size: number | null;
  readonly bold: boolean;
  readonly italic: boolean;
  readonly underline: 'single' | 'double' | null;
  readonly strike: boolean;
  readonly vert: 'super' | 'sub' | null;
  /** "#RRGGBB". */
  readonly color: string | null;
};

// ---- Saved cases --------------------------------------------------------------------------------------------------

/** Attributes that this app does not read, as the file has them; missing where there are none. */
export type OtherAttributes = { readonly others?: readonly (readonly [name: string, value: string])[] };

export type SavedCase = OtherAttributes & {
  readonly name: string;
  readonly locked: boolean;
  readonly hidden: boolean;
  readonly user: string | null;
  readonly comment: string | null;
  readonly cells: readonly CaseCell[];
};

/** A cell the case changes, with its figure as text. */
export type CaseCell = OtherAttributes & { readonly ref: string; readonly val: string };

/** A sheet's saved cases, in the order they were made. */
export type ScenarioSet = OtherAttributes & {
  /** A place in the list, from 0. */
  readonly current: number;
  readonly show: number | null;
  readonly list: readonly SavedCase[];
};
