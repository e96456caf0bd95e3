/**
 * What the save check hands around: the two sides it compares, what the rail says stands, and what each feature claims
 * to have changed and reads back itself.
 *
 * A problem is a phrase in lower case without a full stop that names the part, sheet or cell first. Problems are
 * gathered in the order found; nothing here throws for a difference.
 */
import type { FilledByRef } from '../rail/filledcells.ts';
import type { RailKind, ValueEntry, WidthEntry } from '../rail/types/entries.ts';
import type { AnswerValue, AutoRow, RowState, StyledCell, StyledLines } from '../rail/types/questions.ts';
import type { PartTexts, RailState, SheetInfo } from '../rail/types/state.ts';
import type {
  Area,
  BookSheet,
  CellPlace,
  PackageRichState,
  PartsMap,
  ReadableBook,
  StyleFacts,
  TabColour,
} from '../read/types.ts';
import type { OutlineColumn, RenameMap, ShownColumn, StyleNeed } from '../write/types.ts';
import type { NamedSheet } from './shiftedsheet.ts';
import type { LineStep } from './shiftmoves.ts';

export type CheckResult = {
  readonly ok: boolean;
  readonly problems: readonly string[];
  /** Who could not open the file because of them; nobody, where it only says something else than it should. */
  readonly unreadable?: 'here' | 'elsewhere';
};

// ---- The two sides ----------------------------------------------------------------------------------------------------

/** One side of a comparison. Texts are decoded once and kept for the one check. */
export type Side = {
  readonly book: ReadableBook;
  readonly has: (part: string) => boolean;
  readonly names: () => readonly string[];
  readonly bytes: (part: string) => Uint8Array;
  /** '' for a part that is not there. */
  readonly text: (part: string) => string;
};

/** Inserted and deleted rows and columns: the parts as opened, and as all the standing changes together leave them. */
export type LinesCheck = {
  readonly book: ReadableBook;
  /** In their order. */
  readonly steps: readonly LineStep[];
  /** Every part there may be, the sheets added here last. */
  readonly parts: readonly string[];
  /** The sheets added here, by the names that formulas know them by. */
  readonly added: readonly NamedSheet[];
  readonly typeOf: (part: string) => string | null;
  /** The changes wrote nothing to the part; nothing of it need be decoded to know. */
  readonly untouched: (part: string) => boolean;
  /** Null for a part that is not there. */
  readonly before: (part: string) => string | null;
  readonly after: (part: string) => string | null;
};

/** What the whole check works out first and every comparison reads. */
export type BookCheck = {
  readonly rail: RailState;
  readonly opened: Side;
  /** The opened file as the standing row and column changes leave it; `opened` itself where there are none. */
  readonly before: Side;
  /** The new file, opened from its bytes. */
  readonly after: Side;
  readonly changed: PartsMap;
  readonly now: readonly SheetInfo[];
  /** The sheets and columns renamed: the name that formulas have for each, in capitals, to its name now. */
  readonly map: RenameMap;
  /** A sheet was added, deleted, renamed, moved, hidden or shown, or a column of a table renamed. */
  readonly structural: boolean;
  readonly deleted: readonly BookSheet[];
  /** The parts of the sheets added here. */
  readonly fresh: ReadonlySet<string>;
  /** The parts that the save takes away. */
  readonly gone: ReadonlySet<string>;
  /** The parts that the row and column changes changed, or whose formulas read cells elsewhere, with their texts. */
  readonly frameTexts: PartTexts;
  readonly frameChanged: ReadonlySet<string>;
  /** A part's content type as the side before declares it. */
  readonly typeOf: (part: string) => string | null;
  readonly rich: { readonly before: PackageRichState; readonly after: PackageRichState; readonly touched: boolean };
  readonly front: Front;
  /** What every feature claims; empty while the claims are asked for. */
  readonly claims: AllClaims;
};

/** Which sheet stands in front. */
export type Front = {
  /** The place now of the sheet that was in front as opened; −1 when it was deleted. */
  readonly activeWas: number;
  /** The part that has to be the selected tab now, and the one that no longer may be; null for none. */
  readonly selected: string | null;
  readonly unselected: string | null;
};

// ---- What features claim ----------------------------------------------------------------------------------------------

/** Takes a feature's marks out of a part's text. `side` is where the text is from: marks may name sheets by their places. */
export type Strip = (text: string, side: Side) => string;

/** What a feature's standing changes may do to the package, all of which the feature reads back itself. */
export type Claims = {
  /** What it changes in a part it shares with others, to follow "changed in more than": "naming the metadata part". */
  readonly words?: string;
  /** Parts that may go. */
  readonly goes?: Iterable<string>;
  /** Parts that may change. */
  readonly changes?: Iterable<string>;
  /** Parts that may be new. */
  readonly makes?: Iterable<string>;
  /** Parts that are no markup: pictures, the macro project. */
  readonly raw?: Iterable<string>;
  /** Its own entries of the workbook's relationships, by their types; whoever names one may change that part. */
  readonly relations?: Iterable<string>;
  /** Its own entries of the content types: parts, and extensions in small letters. */
  readonly declares?: Iterable<string>;
  readonly extensions?: Iterable<string>;
  /** Defined names of a sheet's own that it reads back: each the name, a bar, and the sheet's place now. */
  readonly names?: Iterable<string>;
  /** Parts it shares with others, each with what takes its own marks out of the text: done to both sides alike. */
  readonly strips?: ReadonlyMap<string, Strip>;
};

/** Every feature's claims together. */
export type AllClaims = {
  readonly goes: ReadonlySet<string>;
  readonly changes: ReadonlySet<string>;
  readonly makes: ReadonlySet<string>;
  readonly raw: ReadonlySet<string>;
  readonly relations: ReadonlySet<string>;
  readonly declares: ReadonlySet<string>;
  readonly extensions: ReadonlySet<string>;
  readonly names: ReadonlySet<string>;
  readonly strips: ReadonlyMap<string, readonly Strip[]>;
  /** A shared part to what may differ in it, in words. */
  readonly words: ReadonlyMap<string, readonly string[]>;
};

/** What of a sheet's text outside its cells the comparison of the rest leaves out. */
export type SkeletonCuts = {
  /** The mark of the selected tab. */
  readonly selected?: boolean;
  /** Its entry rules and its rules for colours. */
  readonly ruled?: boolean;
  /** Which of its sift, sort note and mark of being sifted a sift or a sort wrote; null for none. */
  readonly sifted?: SiftCuts | null;
  /** How deep its groups go. */
  readonly outlined?: boolean;
  /** Whether it hides the rows that it does not list. */
  readonly unlisted?: boolean;
  /** The whole of its properties, which are then held to what is meant. */
  readonly properties?: boolean;
  /** The whole first view. */
  readonly viewed?: boolean;
  /** Everything about its paper. */
  readonly papered?: boolean;
};

type SiftCuts = {
  readonly sift: boolean;
  readonly sort: boolean;
  readonly filterMode: boolean;
};

/** What a feature changed on one sheet besides cells, rows and columns. */
export type SheetClaims = {
  /** The sheet cannot have stayed as it was. */
  readonly written?: boolean;
  /** Takes out whole elements that the feature reads back itself: done to both texts alike. */
  readonly strip?: (text: string) => string;
  readonly cuts?: Pick<SkeletonCuts, 'ruled' | 'sifted' | 'viewed' | 'papered'>;
  /** The tab's colour given here, null for none; and whether the sheet is printed to fit. Missing: as it was. */
  readonly tab?: TabColour | null;
  readonly fitToPage?: boolean;
  /** Reads back what was claimed. Every phrase names the sheet first. */
  readonly problems?: (was: string, now: string) => readonly string[];
};

/** How a feature joins the check. All of it is optional but the kinds. */
export type ReadBack = {
  /** The kinds of entries whose traces it reads back. A kind that nobody names is refused. */
  readonly kinds: readonly RailKind[];
  /** The standing row and column changes, all at once. */
  readonly lines?: (check: LinesCheck) => readonly string[];
  /** Asked once, whether or not an entry of its kinds stands. Null: it changed nothing. */
  readonly claims?: (check: BookCheck) => Claims | null;
  /** The parts it made or rewrote, before any part is read for its bytes. */
  readonly parts?: (check: BookCheck) => readonly string[];
  /** The document's own parts. */
  readonly document?: (check: BookCheck) => readonly string[];
  /** The workbook part and what it lists. Asked only once every part has passed. */
  readonly book?: (check: BookCheck) => readonly string[];
  /** The formats of their own (dxf) it added to the stylesheet, exactly as written, in order. */
  readonly formats?: (check: BookCheck) => readonly string[];
  /** What a sheet added here was made from: a phrase that follows the sheet's name. */
  readonly newSheet?: (check: BookCheck, sheet: SheetInfo, start: string) => string | null;
  /** Null: nothing on this sheet. */
  readonly sheet?: (check: BookCheck, sheet: SheetInfo, part: string) => SheetClaims | null;
};

// ---- Formats ----------------------------------------------------------------------------------------------------------

/** One stylesheet: its facts, and the exact texts of its cell formats and fonts by index. */
export type SideLooks = {
  readonly facts: StyleFacts;
  readonly xfs: readonly string[];
  readonly fonts: readonly string[];
};

/** Both stylesheets, and every answer already given about a format in this one check. */
export type Looks = {
  readonly before: SideLooks;
  readonly after: SideLooks;
  /** The numbers in a cell format that mean a tick box now. */
  readonly ticks: ReadonlySet<number>;
  readonly answers: Map<string, string | null>;
};

/** A question about a look: the cell format it starts from and what was asked. */
export type LookRequest = { readonly base: number; readonly need: Partial<StyleNeed> };

// ---- One sheet ----------------------------------------------------------------------------------------------------------

/** A row that Excel fits again: its height (null: Excel works it out as it opens the file), or only its text's descent. */
export type FittedRow = {
  readonly fit: AutoRow['fit'];
  readonly dyText: string | null;
};

export type EmptiedCell = { readonly row: number };

export type RecalculatedCell = { readonly row: number; readonly value: AnswerValue; readonly table: boolean };

/** The first cell of a what-if table has the f element, exactly as Excel writes it. */
export type WhatIfCell = { readonly result: AnswerValue | null; readonly f: string | null };

/** What the standing changes ask of one sheet. Cells are keyed as "B2", rows and columns by number. */
export type SheetWants = {
  readonly values: ReadonlyMap<string, ValueEntry>;
  readonly looks: ReadonlyMap<string, StyledCell>;
  readonly emptied: ReadonlyMap<string, EmptiedCell>;
  /** The file's formulas that come to something else now. */
  readonly recalculated: ReadonlyMap<string, RecalculatedCell>;
  /** What each formula typed here comes to. */
  readonly answers: ReadonlyMap<string, AnswerValue>;
  /** The cells that typed formulas spill into. */
  readonly spilled: FilledByRef;
  /** The cells of what-if tables made here. */
  readonly whatIf: ReadonlyMap<string, WhatIfCell>;

  readonly widths: ReadonlyMap<number, WidthEntry>;
  /** Runs of whole columns formatted alike, in order; rows likewise. */
  readonly colLooks: readonly StyledLines[];
  readonly shownCols: ReadonlyMap<number, ShownColumn>;
  readonly colOutline: ReadonlyMap<number, OutlineColumn>;
  /** The width of a column written for its format or its group alone. */
  readonly defaultWidth: number;

  readonly rowLooks: readonly StyledLines[];
  readonly rows: ReadonlyMap<number, RowState>;
  /** Whether the rows are hidden that the sheet does not list; null where that is as it was. */
  readonly unlistedHidden: boolean | null;
  readonly fitted: ReadonlyMap<number, FittedRow>;

  readonly merges: readonly Area[];
  readonly joined: readonly Area[];
  readonly separated: readonly Area[];

  readonly outlined: boolean;
  /** What a sheet that said no row height says once it has groups; null where nobody knows. */
  readonly standardHeight: number | null;
  /** Where the groups' summaries go, when a change says so. */
  readonly summaryBelow: boolean | null;
};

/** One cell as it is read back. */
export type CellReading = CellPlace & {
  /** "n" when it names none. */
  readonly t: string;
  readonly v: string | null;
  readonly s: number;
  readonly f: string | null;
  /** The whole first f element as written. */
  readonly fRaw: string | null;
  /** An inline string's text. */
  readonly text: string | null;
  /** What stands in an inline string that has looks inside its text. */
  readonly runs: string | null;
  /** Its other attributes as JSON, a `vm` by the value it names. */
  readonly rest: string;
  /** The rich value it names. */
  readonly vm: string | null;
  /** The reference it gives itself where that is not its place, which Excel takes for damage; null when all is well. */
  readonly astray: string | null;
  /** Its reference is written a second time; nothing else of the record counts. */
  readonly twice: boolean;
};

export type SheetReading = {
  readonly cells: ReadonlyMap<string, CellReading>;
  /** Each row's attributes but `spans`, as JSON. */
  readonly rows: ReadonlyMap<number, string>;
  readonly order: readonly number[];
};
