/**
 * The change rail's records: what a person changed in one open workbook (its entries), what the rail keeps while the
 * workbook is open (its state), and what it asks of the features built on it.
 *
 * The rail is one `RailState` handed to plain functions. A feature (emptying, sorting, links …) is a module of such
 * functions that joins the rail with a `RailFeature`; `index.ts` lists the features and gathers their members.
 */

import type { CalcMode } from '../calc/calcmode.ts';
import type { LayeredList } from '../calc/layeredlist.ts';
import type { CalcResult, Calculator, CellKey, FilledCells, LeftCell, RowsOverlay, SheetCell } from '../calc/types.ts';
import type { PartFormulas } from '../formula/reads.ts';
import type { SheetSpan, WhatIfSettings } from '../formula/types.ts';
import type { Locale, MoneyCodes, Today, TypingLocale } from '../numbers/types.ts';
import type { DecodedPart } from '../read/parts.ts';
import type {
  Area,
  CellPlace,
  ChangedPart,
  DetailKey,
  OpenedBook,
  PackageView,
  PaneSetting,
  PartEncoding,
  Person,
  Reader,
  Relationships,
  RichError,
  ScannedSheet,
  SheetKey,
  TabColour,
} from '../read/types.ts';
import type { FileThingChange, SummaryList, SummaryRequest, SummaryTable, ThingSpec } from '../things/types.ts';
import type { PrinterPaper } from '../tools/paper.ts';
import type {
  BookLock,
  CellRule,
  EntryRule,
  HeaderFooter,
  LinkTarget,
  Margins,
  NameChange,
  NameElement,
  NoteBox,
  PageBreaks,
  PageSetting,
  PrintArea,
  PrintOptions,
  PrintTitles,
  ScenarioSet,
  SheetLock,
  SiftColumn,
  SortNote,
  TablePlace,
} from '../tools/types.ts';
import type { BookMoves } from '../write/linemoves.ts';
import type { MovedSheet, OpenedSheet } from '../write/movedsheet.ts';
import type { RowMemo } from '../write/place.ts';
import type {
  CellValue,
  LineChange,
  OutlineColumn,
  RenameMap,
  ReplayEdit,
  RowAttributes,
  ShiftTarget,
  ShownColumn,
  StyleNeed,
  TypedPart,
  WrittenRows,
} from '../write/types.ts';
import type { AnswersAhead } from './fileanswers.ts';
import type { MovedEntries } from './lines/movedentries.ts';
import type { Side } from './looks/borderlines.ts';
import type { SheetStepName, StepName } from './replay/steps.ts';

export type { CellKey, CellValue, LineChange, PrinterPaper, SheetKey, ShiftTarget, StyleNeed };

// ---- Opening a rail -------------------------------------------------------------------------------------------------

export type RailOptions = {
  /** The locale built-in number formats are shown in. */
  readonly locale?: Locale | null;
  readonly typing?: Partial<TypingLocale> | null;
  /** The code a money format (5 to 8) has in this computer's money. */
  readonly codeFor?: MoneyCodes | null;
  readonly today?: Today | null;
  /** Device pixels to a CSS pixel; 1 when absent. */
  readonly dpr?: number;
  /** The scale that notes' boxes are placed at; the screen's when absent. A box of the same points serves at every scale. */
  readonly boxScale?: number;
  /** This computer's printer paper, or how to ask for it; asked once, when first needed. */
  readonly printer?: Partial<PrinterPaper> | (() => Partial<PrinterPaper> | null) | null;
  /** A reader over the same opened workbook: what it has decoded and scanned is taken over. */
  readonly reader?: Reader | null;
  /**
   * The answers were worked out here as the file was opened: no formula is held to them. These are the cells whose answers
   * could not be. Null for a workbook whose answers are Excel's own.
   */
  readonly left?: readonly LeftCell[] | null;
};

// ---- Answers --------------------------------------------------------------------------------------------------------

export type Refusal = {
  readonly ok: false;
  /** One whole sentence, shown unchanged. */
  readonly why: string;
  /** The refusal is a question: asking again with the answer lets the change through. */
  readonly ask?: 'warning' | 'information';
  readonly title?: string | null;
  /** Before which character of what was typed the fault lies, where that is known. */
  readonly caret?: number | undefined;
};

export type Accepted = {
  readonly ok: true;
  /** The entry made; null when nothing needs to stand. */
  readonly entry: RailEntry | null;
  /** An entry that stood for the same thing went. */
  readonly removed?: boolean;
  /** How many formulas not typed here were worked out. */
  readonly recalculated?: number;
};

export type RailResult = Accepted | Refusal;

/** What a cell shows that nobody typed: a formula's answer with the marks it is kept with. */
export type AnswerValue = CellValue & {
  readonly rich?: RichError | null;
  readonly ca?: boolean;
  readonly block?: string;
  readonly stopped?: boolean;
};

/** A formula not typed here whose answer the standing changes alter. */
export type RecalculatedFormula = {
  readonly sheet: SheetKey;
  readonly part: string;
  readonly row: number;
  readonly col: number;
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
export type HeldCell = {
  readonly sheet: SheetKey;
  readonly row: number;
  readonly col: number;
  readonly value: CellValue;
};

// ---- Entries --------------------------------------------------------------------------------------------------------

/** A cell by its part, its row and its column. */
export type PlaceKey = number;
/** What an entry is kept under; `kinds.ts` makes each kind's. A value is kept under its cell. */
export type EntryKey = PlaceKey | string;

type Common = {
  /** From the rail's one counter: the order of making. Never given twice. */
  readonly id: number;
  /** The cells, lines or name that the list of changes shows for it. */
  readonly ref: string;
  /** On a member of a change made of several entries: the id of its leader. */
  readonly group?: number;
  /** What stood in its place before, and shows again when this entry is taken back. */
  readonly under?: RailEntry | null;
  /** The entries it took away, by their keys, as they stood: taking it back puts them back. */
  readonly gone?: ReadonlyMap<EntryKey, RailEntry>;
};

/** An entry standing on one sheet. */
type OnSheet<K extends string> = Common & { readonly kind: K; readonly sheet: SheetKey; readonly part: string };
/** An entry of the workbook as a whole. */
type OnBook<K extends string> = Common & { readonly kind: K; readonly sheet: null; readonly part: string | null };

/** A block that may be whole columns, whole rows or the whole sheet. */
export type Block = Area & { readonly kind?: 'cols' | 'rows' | 'sheet' };

/** A formula as an entry holds it. */
export type FormulaText = {
  readonly kind: 'f';
  /** As the file writes it, without the leading "=". */
  readonly text: string;
  /** The block an array formula of the older kind was entered over. */
  readonly block?: Area | null;
  /** A macro put it in, so that Excel works it out in the older way. */
  readonly older?: true;
  /** Copied from one that the file does not keep as an array, so that Excel takes one value of many for it too. */
  readonly plain?: true;
};

export type EntryValue = CellValue | FormulaText;

/** A cell's net change from the file. */
export type ValueEntry = OnSheet<'value'> & {
  readonly row: number;
  readonly col: number;
  readonly value: EntryValue;
  /** What typing gives the cell's look. */
  readonly need: {
    readonly base: number;
    readonly numFmtId: number | null;
    /** The earlier value of the cell that gave it the number format, which one set since then goes before. */
    readonly numFmtBy?: number;
    readonly quotePrefix: true | null;
    /** A line break was typed, and its row's height can be worked out. */
    readonly wrap?: true;
  };
  /** The cell stood in the file. */
  readonly exists: boolean;
  readonly originalS: number | null;
  /** What the file holds, and shows, there. */
  readonly was: CellValue;
  /** "" for one of many cells of a change. */
  readonly wasShown: string;
  /** The file's cell has a formula, which this entry replaces. */
  readonly hadFormula: boolean;
  /** Inserted lines beside the cell that took the number format its typing gave it. */
  readonly copies?: readonly TakenFormat[];
};

/** Cells that took a typed value's format; `from` names an earlier value of the cell, where they took that one's. */
export type TakenFormat = Area & { readonly from?: Pick<ValueEntry, 'id' | 'need'> };

/** The properties a format entry sets. */
export type FormatAttribute =
  | 'bold'
  | 'italic'
  | 'underline'
  | 'strike'
  | 'color'
  | 'fill'
  | 'numFmt'
  | 'border'
  | 'hAlign'
  | 'vAlign'
  | 'indent'
  | 'shrink'
  | 'wrap'
  | 'rotation'
  | 'fontName'
  | 'fontSize'
  | 'vertAlign'
  | 'tick'
  | 'locked'
  | 'hidden';

/** Cells on whose sides a border is drawn, or taken away where it faces them. */
export type LinePiece = { readonly area: Area; readonly sides: readonly Side[]; readonly faces: boolean };

export type FormatEntry = OnSheet<'format'> & { readonly area: Block } & (
    | {
        readonly attr: FormatAttribute;
        readonly to: string | number | boolean;
        /** The code, for a number format of one's own. */
        readonly code?: string;
        /** Where the lines of a border lie once rows or columns went in or out among its cells; missing: along its block. */
        readonly lines?: readonly LinePiece[];
      }
    /** A whole look, which replaces the cell's. */
    | { readonly attr: 'look'; readonly to: StyleNeed }
  );

/**
 * What stood in one place went, and the file's own shows there again. It writes nothing, and is there to be taken back: a
 * value typed back to what the file holds, a typed cell emptied that the file does not have.
 */
export type BackEntry = Common & {
  readonly kind: 'back';
  readonly sheet: SheetKey | null;
  readonly part: string | null;
  readonly under: RailEntry;
};

export type WidthEntry = OnSheet<'width'> & {
  readonly col: number;
  /** The characters asked for; null for a width that was fitted or copied. */
  readonly chars: number | null;
  /** As stored, in maximum digit widths. */
  readonly width: number;
  readonly was: number | null;
  /** Fitted to what the column holds. */
  readonly fit?: boolean;
  /** Inserted columns beside it that took its width, or the one named: it may have been given another since. */
  readonly copies?: readonly (Area & { readonly width?: number })[];
};

/** A block emptied. What it empties is worked out from the file's cells there. One that cells moved from has no `gone`. */
export type ClearEntry = OnSheet<'clear'> & { readonly area: Block };

/** Which change a `paste` entry leads. */
export type PasteHow =
  // Cells of this workbook copied: whole, or one side of them.
  | 'all'
  | 'values'
  | 'formulas'
  | 'formats'
  | 'transposed'
  | 'typed'
  | 'fill'
  | 'fill-down'
  | 'fill-right'
  // Cells put in another order, or elsewhere.
  | 'move'
  | 'sort'
  | 'repeats'
  // Cells written: another program's text, a tool's results, a saved case.
  | 'text'
  | 'split'
  | 'books'
  | 'case'
  | 'summary'
  // What cells look like, and what is put on them.
  | 'looks'
  | 'clear-looks'
  | 'link'
  | 'unlink'
  | 'ticks'
  | 'join'
  | 'join-centre'
  | 'join-across'
  // Rows typed under a table that it took in.
  | 'table-rows';

/** The leader of a change made of several entries. */
export type PasteEntry = OnSheet<'paste'> & {
  readonly area: Block;
  readonly how: PasteHow;
  /** Of a move and a split: where the cells came from; a move across sheets also names the sheet. */
  readonly from?: Area;
  readonly fromSheet?: SheetKey;
  /** Of a sort: what it leaves written, and the whole block sorted. */
  readonly sortState?: SortNote;
  readonly sorted?: Area;
  /** Of repeats removed: how many rows went, and the block they stood in. */
  readonly removed?: number;
  readonly block?: Area;
  /** What the list of changes says, where the sort alone does not. */
  readonly words?: string;
  /** Of a link: it put words into the first cell. */
  readonly wrote?: boolean;
};

export type MergeEntry = OnSheet<'merge'> & { readonly area: Block; readonly areas: readonly Area[] };
export type UnmergeEntry = OnSheet<'unmerge'> & { readonly area: Block; readonly areas: readonly Area[] };

/** Row heights or hidden rows: exactly one of the last three. */
export type RowsEntry = OnSheet<'rows'> & {
  readonly top: number;
  readonly bottom: number;
  /** In points. */
  readonly height?: number;
  readonly fit?: true;
  readonly hidden?: boolean;
};

export type ColsEntry = OnSheet<'cols'> & { readonly left: number; readonly right: number; readonly hidden: boolean };

export type LineOutline = { readonly level?: number; readonly hidden?: boolean; readonly collapsed?: boolean };

/** Neighbouring lines on which a change altered the same. */
export type OutlineRun = { readonly first: number; readonly last: number; readonly says: LineOutline };

export type OutlineEntry = OnSheet<'outline'> & {
  /** The lines that it speaks of, or the list whose totals it groups. */
  readonly area: Block;
  readonly axis: 'row' | 'col';
  readonly how: 'group' | 'ungroup' | 'close' | 'open' | 'levels' | 'clear' | 'subtotals';
  /** In their order, and never empty. A level button may reach every row of a sheet. */
  readonly runs: readonly OutlineRun[];
  /** The level shown. */
  readonly level?: number;
};

export type SiftEntry = OnSheet<'sift'> & {
  /** The table's part; null for the sheet's own sift. */
  readonly target: string | null;
  readonly area: Area;
  /** The table's totals stand right under it, and rows put in between are its own. */
  readonly totals?: true;
  /** The buttons are taken away. */
  readonly off: boolean;
  readonly columns: readonly SiftColumn[];
  readonly head: string | null;
  readonly sortState: string | null;
  readonly rowsHidden: ReadonlyMap<number, boolean>;
  readonly had: boolean;
  readonly named: Area | null;
};

/** A table that took in rows under it. */
export type TableEntry = OnSheet<'table'> & {
  /** The table's part. */
  readonly target: string;
  /** All of it now, headings included. */
  readonly area: Area;
  /** What of it the file has: rows that hold all of that do not go. */
  readonly opened: Area;
};

type RulesEntry = OnSheet<'rules'> & {
  /** The sheet's whole list of rules now. */
  readonly rules: readonly EntryRule[];
  /** Its rules for colours, each as its own markup, where copied cells changed what they lie on; null: as in the file. */
  readonly colours: readonly string[] | null;
  readonly area: Area;
  readonly made: boolean;
};

/** The leader of totals put in, or taken away, for each group of a list. */
export type SubtotalsEntry = OnSheet<'subtotals'> & {
  readonly how: 'add' | 'remove';
  readonly area: Area;
  readonly by?: number;
  readonly fn?: string;
  readonly cols?: readonly number[];
  readonly below?: boolean;
  readonly replace?: boolean;
  readonly summaryBelow?: boolean;
  readonly made: Area;
};

/** Rows or columns inserted or deleted. */
export type ShiftEntry = OnSheet<'shift'> &
  LineChange & {
    /**
     * Of a change made at several places at once, each of them as those before it left the sheet. The change's own `at` is
     * then the first line of all that it reaches, and its `count` how many lines they are together.
     */
    readonly places?: readonly LineChange[];
    /** What stood on deleted ones alone. */
    readonly gone: ReadonlyMap<EntryKey, RailEntry>;
    /** Every entry it moved or rewrote, those kept within others included. */
    readonly moved: MovedEntries;
    /** What entries that stay had kept on deleted lines to be put back there, by the ids of those that kept it. */
    readonly there: ReadonlyMap<number, ReadonlyMap<EntryKey, RailEntry>>;
  };

/** An entry as it was before rows or columns moved it, and as they left it. */
export type MovedEntry = {
  readonly was: RailEntry;
  readonly now: RailEntry;
  /** The same entry as it is kept elsewhere: of a value whose cell went, its look may stay, under its id. */
  readonly other: MovedEntry | null;
};

type SheetOrderEntry = OnBook<'sheet-order'> & { readonly order: readonly SheetKey[] };
type SheetNameEntry = OnSheet<'sheet-name'> & { readonly from: string; readonly to: string };

export type SheetAddEntry = OnSheet<'sheet-add'> & {
  readonly name: string;
  /** The name it was given when it was added: formulas typed here know it by that. */
  readonly born: string;
  readonly sheetId: number;
  readonly rid: string;
  /** The sheet it was put after; null for the first place. */
  readonly after: SheetKey | null;
  readonly copyOf?: CopiedSheet;
};

export type CopiedSheet = {
  /** What the copied sheet was called then. */
  readonly name: string;
  /** The opened sheet whose text both began with; null for a copy of one that was added blank. */
  readonly opened: number | null;
  /** What it has beside its cells: drawings, charts, notes, tables, and what these relate to. */
  readonly beside: readonly CopiedPart[];
};

/** A part made for a copied sheet. It is known as if it had been opened, like the sheet itself. */
export type CopiedPart = {
  readonly part: string;
  /** The opened part that it began as. */
  readonly from: string;
  /** Its content type; null for one that is known by its extension. */
  readonly type: string | null;
};

/** What stood on the sheet alone is in `gone`. A chart sheet may have no part. */
export type SheetDeleteEntry = Omit<OnSheet<'sheet-delete'>, 'part'> & {
  readonly part: string | null;
  readonly name: string;
};
type SheetStateEntry = Omit<OnSheet<'sheet-state'>, 'part'> & {
  readonly part: string | null;
  readonly state: 'visible' | 'hidden';
};

/** The leader of everything a macro changed, or of one change made to the pieces of a block. */
export type TogetherEntry = OnBook<'together'> & {
  /** Null for the pieces of a block: they say what was done, and where. */
  readonly words: string | null;
  readonly gone: ReadonlyMap<EntryKey, RailEntry>;
  /** How many ids were given out while it ran, its own included. */
  readonly made: number;
};

export type VbaEntry = OnBook<'vba'> & {
  readonly module: { readonly name: string; readonly code: string };
  readonly words: string;
};

type DetailsEntry = OnBook<'details'> & {
  readonly field: DetailKey;
  readonly value: string;
  readonly was: string;
};

type NameEntry = OnBook<'name'> & {
  readonly key: EntryKey;
  readonly was: NameChange['was'];
  readonly now: {
    readonly name: string;
    readonly scope: number;
    readonly text: string;
    readonly comment: string | null;
  } | null;
  readonly hidden: boolean;
  /**
   * It came with a copied sheet, whose formulas read through it what their own read: the same as in the file, or, where the
   * name was changed before, something else.
   */
  readonly twin?: 'same' | 'changed';
};

type CalcModeEntry = OnBook<'calcmode'> & { readonly value: CalcMode };

/** The day that formulas with TODAY in them were last brought up to. */
type DayEntry = OnBook<'day'> & { readonly today: Today };

export type WhatIfEntry = OnSheet<'whatif'> & {
  /** The whole block as chosen, and the cells the table fills. */
  readonly area: Area;
  readonly body: Area;
  readonly dt: WhatIfSettings;
};

export type ScenariosEntry = OnSheet<'scenarios'> & { readonly now: ScenarioSet | null; readonly words: string };
/** The case whose figures were last put into their cells. */
export type ScenariosShownEntry = OnSheet<'scenarios-shown'> & { readonly name: string };

type LinkEntry = OnSheet<'link'> & {
  readonly area: Area;
  /** Null: taken away. */
  readonly now: LinkTarget | null;
};

export type NoteEntry = OnSheet<'note'> & {
  readonly row: number;
  readonly col: number;
  readonly now: {
    readonly words: string;
    readonly author: string;
    readonly shown: boolean;
    /** Null: the note keeps the box it has. */
    readonly box: NoteBox | null;
    /** Its words as the file wrote them, where it was carried here from another cell. */
    readonly text?: string | undefined;
  } | null;
  readonly serial: number | null;
  readonly block: number | null;
};

export type Said = { readonly id: string; readonly dT: string; readonly personId: string; readonly words: string };

export type ThreadEntry = OnSheet<'thread'> & {
  readonly row: number;
  readonly col: number;
  readonly now:
    | (Said & { readonly done: boolean; readonly replies: readonly Said[]; readonly box?: NoteBox | null })
    | null;
  readonly serial: number | null;
  readonly block: number | null;
  readonly person: Person | null;
};

export type ThingEntry = OnSheet<'thing'> & {
  /** The thing's number in the sheet's drawing. */
  readonly oid: number;
  readonly order: number;
} & (
    | { readonly made: true; readonly now: ThingSpec | null }
    | { readonly made: false; readonly now: FileThingChange | null }
  );

type LockEntry = OnSheet<'lock'> & { readonly now: SheetLock };
type BookLockEntry = OnBook<'book-lock'> & { readonly now: BookLock };

export type SummaryEntry = OnSheet<'summary'> & {
  readonly list: SummaryList;
  /** Where its first cell stands now. */
  readonly corner: CellPlace;
  readonly layout: SummaryRequest;
  readonly laid: SummaryTable;
  readonly widths: readonly { readonly col: number; readonly width: number }[];
  readonly looks: readonly string[];
  readonly cache: { readonly id: number; readonly uid: string };
  readonly table: { readonly name: string; readonly uid: string };
  readonly user: string;
  readonly date: string;
};

/** Each aspect of a sheet's view and its value. */
export type ViewValues = {
  readonly zoom: number;
  readonly gridlines: boolean;
  readonly headings: boolean;
  readonly panes: PaneSetting;
  readonly tab: TabColour | null;
  readonly mode: 'normal' | 'pageBreakPreview';
  readonly mapZoom: number;
  readonly formulas: boolean;
};

export type ViewEntry = OnSheet<'view'> &
  { readonly [A in keyof ViewValues]: { readonly aspect: A; readonly value: ViewValues[A] } }[keyof ViewValues];

/** Each aspect of a sheet's paper and its value. */
export type PaperValues = {
  readonly margins: Margins;
  readonly options: PrintOptions;
  readonly page: PageSetting;
  readonly headers: HeaderFooter;
  readonly area: readonly PrintArea[] | null;
  readonly titles: PrintTitles | null;
  readonly breaks: PageBreaks;
};

export type PaperEntry = OnSheet<'paper'> &
  { readonly [A in keyof PaperValues]: { readonly aspect: A; readonly value: PaperValues[A] } }[keyof PaperValues];

export type RailEntry =
  | ValueEntry
  | BackEntry
  | FormatEntry
  | WidthEntry
  | ClearEntry
  | PasteEntry
  | MergeEntry
  | UnmergeEntry
  | RowsEntry
  | ColsEntry
  | OutlineEntry
  | SiftEntry
  | RulesEntry
  | TableEntry
  | SubtotalsEntry
  | ShiftEntry
  | SheetOrderEntry
  | SheetNameEntry
  | SheetAddEntry
  | SheetDeleteEntry
  | SheetStateEntry
  | TogetherEntry
  | VbaEntry
  | DetailsEntry
  | NameEntry
  | CalcModeEntry
  | DayEntry
  | WhatIfEntry
  | ScenariosEntry
  | ScenariosShownEntry
  | LinkEntry
  | NoteEntry
  | ThreadEntry
  | ThingEntry
  | LockEntry
  | BookLockEntry
  | SummaryEntry
  | ViewEntry
  | PaperEntry;

export type RailKind = RailEntry['kind'];
export type EntryOf<K extends RailKind> = Extract<RailEntry, { readonly kind: K }>;

/**
 * What a change feeds. The rail counts its revisions by these, and each cache is stamped with the counts it reads:
 * `values` what cells hold and which rows hide, `looks` how cells look, `sheets` which sheets there are and how they are
 * named, `frame` the ground that rows, columns and names moved, `rest` everything else.
 */
export type Feed = 'values' | 'looks' | 'sheets' | 'frame' | 'rest';

/** What is fixed about a kind of entry. */
export type KindFacts<E extends RailEntry> = {
  readonly key: (entry: E) => EntryKey;
  /**
   * What taking it back does: what stood `under` it shows again; it `goes` with those of its kind that it took the place
   * of; its `members` go back to what stood under them; or the feature that makes the kind says (`own`).
   */
  readonly undo: 'under' | 'goes' | 'members' | 'own';
  readonly feeds: readonly Feed[];
  /** Each is kept under its own id, and the order they were made in is part of what they say together. */
  readonly ordered: boolean;
} & Placed<E>;

/** Where entries of a kind stand, and what becomes of one when its cells move or its sheet is copied. */
export type Placed<E extends RailEntry> = {
  /** The cells, rows and columns of its own sheet that it stands on; none for one that stays whatever becomes of them. */
  readonly areas: (entry: E) => readonly Block[];
  /**
   * What it is once rows or columns were inserted or deleted, on its own sheet or on one that its formulas read: the very
   * entry where nothing of it changes, null where nothing of it is left. What is kept in it to be put back is seen to by
   * the caller.
   */
  readonly moved: (entry: E, lines: LinesMoved) => E | null;
  /**
   * The last line that it stands on or reads: lines that come or go beyond the next one are nothing to it, on their way to
   * the sheet's end. Absent where every change has to be asked about.
   */
  readonly reach?: (entry: E, lines: LinesMoved) => number;
  /** Why they cannot be inserted or deleted with it standing: the sentence that the file's own of its kind gives. */
  readonly refuses: (entry: E, lines: LinesMoved) => string | null;
  /** What it is on a copy of its sheet; null for one that does not go onto a copy. It belongs to no change there yet. */
  readonly copied: (entry: E, copy: SheetCopied) => E | null;
};

/** Rows or columns inserted or deleted, as an entry meets them. */
export type LinesMoved = {
  readonly change: LineChange;
  readonly sheet: SheetKey;
  /** The entry stands on that sheet. */
  readonly here: boolean;
  /** Whether a reference with this prefix (null for none) in the entry's formulas points at that sheet. */
  readonly onSheet: (prefix: SheetSpan | null) => boolean;
  /** A sheet's present name, for sentences. */
  readonly nameOf: (sheet: SheetKey) => string;
};

/** A copy of a sheet, as an entry of the copied sheet meets it. */
export type SheetCopied = {
  readonly sheet: SheetKey;
  readonly part: string;
  /** The copy's id for one of the copied sheet's: they rise as those do. */
  readonly idOf: (id: number) => number;
  /** A formula that names the copy, and the tables on it, where it named the copied sheet and its own. */
  readonly formulaOf: (text: string) => string;
  /** The copy of a part that the sheet has beside its cells. */
  readonly partOf: (part: string) => string;
};

// ---- Sheets and the frame -------------------------------------------------------------------------------------------

/** A sheet as it now stands. */
export type SheetInfo = {
  readonly key: SheetKey;
  /** Its place among the sheets as opened; null for one added here. */
  readonly orig: number | null;
  readonly added: boolean;
  readonly name: string;
  /** For a sheet added here, the name it was given then; null for an opened one. */
  readonly born: string | null;
  readonly part: string | null;
  readonly type: string;
  readonly state: 'visible' | 'hidden' | 'veryHidden';
  readonly sheetId: number | null;
};

/** A part as it was opened, or as a sheet added here began. Made once; a large sheet may rest (`restingsheets`). */
export type OpenedPart = {
  readonly text: string;
  readonly encoding: PartEncoding;
  /** Writing the text back gives the very bytes. Without that the part is never written. */
  readonly roundTrips: boolean;
  scan: ScannedSheet | null;
  formulas: PartFormulas | null;
  readonly rows: RowMemo;
};

/** Part to its text, or to null for a part that goes. */
export type PartTexts = ReadonlyMap<string, string | null>;

/** One place of a standing row or column change. */
export type FrameStep = {
  readonly sheet: SheetKey;
  readonly c: LineChange;
  readonly target: ShiftTarget;
};

/** A book read through changed texts. */
export type BookView = Omit<OpenedBook, 'pkg'> & { readonly pkg: PackageView };

/** A formula to be worked out again: where it stands now, and where it stood in the file. */
export type FoundFormula = { readonly now: SheetCell; readonly opened: SheetCell };

export type ShiftedFrame = {
  readonly texts: PartTexts;
  /** The sheets among them. */
  readonly sheets: ReadonlyMap<string, MovedSheet>;
  readonly steps: readonly FrameStep[];
  readonly moves: BookMoves;
  readonly found: readonly FoundFormula[];
};

/** The workbook as it was opened, as the frame is made from it. */
export type OpenedGround = {
  readonly view: BookView;
  readonly calc: Calculator;
  /** A sheet's part as it was opened, or as a copy of one began. */
  readonly sheet: (part: string) => OpenedSheet;
};

/** The opened parts as the standing row and column changes leave them. */
export type Frame = {
  readonly texts: PartTexts;
  /** The same with the standing changes of names; the very same map when there are none. */
  readonly calcTexts: PartTexts;
  readonly steps: readonly FrameStep[];
  /** Null with nothing shifted. */
  readonly moves: BookMoves | null;
  readonly view: BookView;
  /** Null when `calcTexts` is `texts`. */
  readonly calcView: BookView | null;
  /** The file's formulas that reach a name that changed, where they now stand. */
  readonly renamed: readonly SheetCell[];
  /** Formulas to be worked out whatever they store, where they now stand; and where they stood in the file. */
  readonly forced: readonly SheetCell[];
  readonly proofs: readonly SheetCell[];
  readonly scans: Map<string, ScannedSheet>;
  readonly rows: Map<string, RowMemo>;
  calc: Calculator | null;
};

/** How arrays can be written in this workbook. */
export type ArrayRecord = {
  /** The cell-metadata index a dynamic array typed here is written with. */
  readonly cm: number | null;
  /** The workbook's metadata part must be made. */
  readonly make: boolean;
  /** Why arrays cannot be written, as the end of a sentence after "this workbook". */
  readonly why: string | null;
  /** The file's own index for a dynamic array. */
  readonly fileCm: number | null;
};

/** An array formula of the older kind over more than one cell. */
export type OlderBlock = { readonly row: number; readonly col: number; readonly area: Area; readonly typed: boolean };

// ---- How things look and stand now ------------------------------------------------------------------------------------

export type StyledCell = {
  readonly sheet: SheetKey;
  readonly part: string;
  readonly row: number;
  readonly col: number;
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
export type StyledLines = {
  readonly part: string;
  readonly first: number;
  readonly last: number;
  readonly base: number;
  readonly need: StyleNeed;
  readonly changes: boolean;
};

/** How every cell, whole column and whole row looks that the standing entries touch. */
export type Styled = {
  /** Under `placeKey(part, row, col)`. */
  readonly cells: ReadonlyMap<PlaceKey, StyledCell>;
  /** By part, in order. */
  readonly cols: ReadonlyMap<string, readonly StyledLines[]>;
  readonly rows: ReadonlyMap<string, readonly StyledLines[]>;
};

/** A cell that the standing clears empty. */
export type ClearedCell = {
  readonly sheet: SheetKey;
  readonly part: string;
  readonly row: number;
  readonly col: number;
  /** The cell's format, which it keeps. */
  readonly s: number;
  readonly formula: boolean;
  readonly inArray?: true;
};

export type NumberFormat = { readonly id: number; readonly code: string };

export type RowState = {
  /** In points. */
  readonly height: number | null;
  readonly custom: boolean;
  readonly hidden: boolean;
  readonly fit?: boolean;
  readonly level: number;
  readonly collapsed: boolean;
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
export type RowsNow = RowsOverlay & { readonly changed: ReadonlyMap<SheetKey, ReadonlySet<number>> };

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
  /** The same with the cells typed into since: the very same map until a block is emptied or given back. */
  emptied(rail: RailState): ReadonlyMap<PlaceKey, ClearedCell>;
  mergesNow(rail: RailState, part: string): readonly Area[];
  /** The cell is marked locked, which counts only on a locked sheet. */
  lockedCell(rail: RailState, part: string, row: number, col: number): boolean;

  // What a cell accepts.
  ruleAtNow(rail: RailState, part: string, row: number, col: number): CellRule | null;
  listProblem(
    rail: RailState,
    sheet: SheetKey,
    row: number,
    col: number,
    rule: CellRule,
    value: EntryValue,
    input: string,
    keep: boolean,
  ): RuleAnswer;
  ruleProblem(
    rail: RailState,
    sheet: SheetKey,
    row: number,
    col: number,
    rule: CellRule,
    value: EntryValue,
    keep: boolean,
  ): RuleAnswer;

  // Rows and columns.
  /** Null when no entry hides, shows or sifts a row. */
  rowsOverlay(rail: RailState): RowsNow | null;
  siftedBlocks(rail: RailState, part: string, now: boolean, textOf: (part: string) => string): readonly unknown[];
  rowsNow(rail: RailState, part: string): ReadonlyMap<number, RowState>;
  autoRows(rail: RailState, part: string): ReadonlyMap<number, AutoRow>;
  /** Whether Excel would fit a row again to a height that cannot be worked out. */
  heightUnknown(rail: RailState, part: string, row: number): boolean;
  colsNow(rail: RailState, part: string): ColumnsNow;
  /** The width at which a column is written that gets an element only for its format or group. */
  defaultWidthOf(rail: RailState, part: string): number;
  tablesOn(rail: RailState, part: string): readonly TablePlace[];
  /** Where the sheet's PivotTables stand, those made here among them. */
  pivotsOn(rail: RailState, sheet: SheetKey): readonly Area[];

  /** The frame that the standing row and column changes make of the workbook as it was opened. */
  shiftedFrame(rail: RailState, opened: OpenedGround): ShiftedFrame;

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
   * The tables that took rows in, as formulas are to read them, and the formula cells of the file that read more of one than
   * their own row, where they stood as opened.
   */
  tablesGrown(
    rail: RailState,
    textOf: (part: string) => string | null,
  ): { readonly texts: ReadonlyMap<string, string>; readonly readers: readonly SheetCell[] };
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

// ---- The replay -----------------------------------------------------------------------------------------------------

/** How the sheets stand compared with the file as opened. */
export type SheetPlan = {
  readonly now: readonly SheetInfo[];
  readonly map: RenameMap;
  /** Places among the sheets as opened, rising. */
  readonly deleted: readonly number[];
  /** By the number in their key. */
  readonly fresh: readonly SheetAddEntry[];
  /** The place in `now` of the sheet in front. */
  readonly active: number;
  /** The part to be marked as the selected tab, and the parts that lose the mark. */
  readonly select: string | null;
  readonly unselect: ReadonlySet<string>;
};

/** The same members as the writer's `ReplayLines`, open to the steps that fill them. */
export type LinesDraft = {
  readonly cols: Map<number, number>;
  readonly rows: Map<number, number>;
  readonly defaultWidth: number;
  rowAttrs?: ReadonlyMap<number, RowAttributes>;
  shown?: ReadonlyMap<number, ShownColumn>;
  outline?: ReadonlyMap<number, OutlineColumn>;
  fitted?: Set<number>;
  merges?: readonly Area[];
};

/** Content types gathered while the parts are written: a `TypesChange` open to the steps that fill it. */
type TypesDraft = {
  readonly byExtension: TypedPart[];
  readonly overrides: TypedPart[];
  readonly gone: string[];
};

/** What answers fill that is written ahead, and all that the formats of those cells hang on besides the frame. */
export type FilledAhead = { readonly blocks: readonly FilledCells[]; readonly lines: string };

/** One replay under way: what its steps hand on. */
export type Replay = {
  /** Cells showing an answer that is not theirs now; only for what the screen is drawn from. */
  readonly held: ReadonlyMap<CellKey, AnswerValue> | null;
  readonly plan: SheetPlan | null;
  readonly styled: Styled;
  /** The cell format of a need; set by the stylesheet's step. */
  indexOf: (need: StyleNeed) => number;
  readonly lines: Map<string, LinesDraft>;
  /** By part: rows that have many formats and values in them already. */
  readonly grounds: Map<string, WrittenRows & { readonly filled: FilledAhead; readonly answered: AnswersAhead }>;
  /** Part to its edits by `col + row * 16385`; a later edit for a cell takes the earlier one's place. */
  readonly edits: Map<string, Map<number, ReplayEdit>>;
  /** Part to column to width. */
  readonly widths: Map<string, Map<number, number>>;
  /** Sheet id to the cells whose file formula went: the calculation chain must not name them. */
  readonly removed: Map<number, Set<string>>;
  /** Sheet parts to be written, in the order gathered. */
  readonly touched: Set<string>;
  /** Parts of deleted sheets. */
  readonly gone: ReadonlySet<string>;
  readonly types: TypesDraft;
  /** The parts as this replay makes them; null for a part that goes. */
  readonly out: Map<string, ChangedPart | null>;
  /** Parts that a step made what they were as opened, whatever rows and columns made of them. */
  readonly asOpened: Set<string>;
};

/** One sheet being written. A step reads a text and puts the new one there. */
export type SheetDraft = {
  readonly part: string;
  /** The sheet without its rows: what stands before and after its cells. Changing it costs nothing of the cells. */
  around: string;
  /** All of it. Putting it together, and reading it again, costs the whole sheet at every change that follows. */
  text: string;
  /** Its relationships as the steps leave them: undefined until one changes them, null for none left. */
  rels: string | null | undefined;
};

// ---- Features -------------------------------------------------------------------------------------------------------

/** How a feature joins the rail. All of it is optional. */
export type RailFeature = {
  /** Its answers to what the rail asks, in place of the file's. */
  readonly answers?: Partial<Questions>;
  /** Takes back an entry of a kind whose `undo` is "own". */
  readonly undo?: { readonly [K in RailKind]?: (rail: RailState, entry: EntryOf<K>) => void };
  /** Why an entry cannot be taken back now, in one sentence; null when it can. Asked before anything changes. */
  readonly undoProblem?: { readonly [K in RailKind]?: (rail: RailState, entry: EntryOf<K>) => string | null };
  /**
   * Puts right what its entries keep as a whole, once the change of an id was taken back from under them. Most keep nothing
   * of what lies under them.
   */
  readonly takenBack?: (rail: RailState, id: number) => void;
  /** The kinds of entries that it writes into sheets: the replay writes each sheet on which one stands. */
  readonly writes?: readonly RailKind[];
  /** What it writes in a step of the replay. Features write in the order in which the rail lists them. */
  readonly steps?: { readonly [S in StepName]?: (rail: RailState, replay: Replay) => void };
  readonly sheetSteps?: {
    readonly [S in SheetStepName]?: (rail: RailState, replay: Replay, sheet: SheetDraft) => void;
  };
};

// ---- The state ------------------------------------------------------------------------------------------------------

/** One cached answer and the revisions it was worked out for. */
export type KeptAnswer = {
  readonly stamp: number;
  /** The last counts it was found to hold for. */
  seen: Revisions;
  readonly value: unknown;
};

export type Revisions = { readonly [F in Feed]: number };

/** One open workbook's rail. The read-only members are written by `state.ts` alone. */
export type RailState = {
  readonly book: OpenedBook;
  /** Without the reader, which shows the sheets as they change, and would keep some earlier state of them. */
  readonly options: Omit<RailOptions, 'reader'>;
  /** A worksheet part as it was opened, where that reader had decoded it. */
  readonly decoded: ((part: string) => DecodedPart | null) | null;
  readonly locale: Locale | null;
  readonly typingLocale: Partial<TypingLocale>;
  readonly reader: Reader;
  /** The workbook part's relationships as opened. */
  readonly rels: Relationships;
  readonly stylesPart: string | null;
  readonly dpr: number;

  readonly features: readonly RailFeature[];
  /** The features' answers, the file's where no feature has one. */
  readonly ask: Questions;

  /** Everything standing now, in the order it was put in ("the rail's order"), values after the rest; and the same by kind. */
  readonly entries: ReadonlyMap<EntryKey, RailEntry>;
  readonly byKind: ReadonlyMap<RailKind, ReadonlyMap<EntryKey, RailEntry>>;
  /** The last id given. Never goes back. */
  readonly seq: number;
  readonly revisions: Revisions;
  /** The last count given to a revision. Never goes back, so no answer of a trial passes for one of afterwards. */
  readonly ticks: number;
  /** Raised with every entry put in or taken away but a cell's value: what other values show stays the same until then. */
  readonly others: number;
  /** Answers kept by `kept` and `keptFor`, by the question they answer. */
  readonly caches: readonly (KeptAnswer | undefined)[];

  /** How many sheets were added here; their keys are never given again. */
  newSheets: number;
  /** An array formula of the older kind was typed over a block: such blocks are looked for from then on. */
  typedBlocks: boolean;
  /** An error that Excel keeps as a rich value was put into a cell as it is: such are looked for from then on. */
  typedErrors: boolean;
  readonly originals: Map<string, OpenedPart>;
  /** Number formats made here by their id. */
  readonly codesMade: Map<number, string>;
};

/** What stood at a moment, to be put back whole. */
export type KeptEntries = ReadonlyMap<EntryKey, RailEntry>;
