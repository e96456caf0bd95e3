/** What the page's modules are made of, and the records they pass around. */
import type { ActionName } from '../../bridge/actions.ts';
import type { Area, BookView, ChangeAnswer, Look, Place, UpdateState, WrittenIn } from '../../bridge/types.ts';
import type { Box, GridOptions } from '../grid/types.ts';

type Changeable<Of> = { -readonly [Field in keyof Of]: Of[Field] };

/** The workbook shown. `looks`, `sheets`, `recording` and `locked` are kept up to date in it. */
export type ShownBook = Changeable<BookView>;

// --- Typing into a cell --------------------------------------------------------------------------------------------

/** What a formula being typed points at. */
export type PointedBlock =
  | (Area & { readonly whole?: undefined })
  | { readonly whole: 'cols'; readonly left: number; readonly right: number }
  | { readonly whole: 'rows'; readonly top: number; readonly bottom: number };

/** A cell being typed into. */
export type Typing = {
  /** How the keys work: `type` lets the arrows finish the cell, `edit` moves them in the text. */
  kind: 'type' | 'edit';
  /** The tab position of the cell's sheet. */
  sheet: number;
  readonly ref: string;
  readonly row: number;
  readonly col: number;
  /** The column that its row began in, typed with Tab: another sheet may be shown before Enter is pressed. */
  readonly rowBegan: number;
  /** The text the editor opened with. */
  readonly openedWith: string;
  /** The editor was opened on what the cell holds: put in unchanged, there is nothing to send. */
  readonly own: boolean;
  /** The look of the cell, which its row may no longer say once another sheet was shown. */
  readonly look: Look | null;
  /** The cell on screen, in the sheet area's pixels; null while it is out of sight. */
  box: Box | null;
  /** The caret is in the formula bar. */
  inBar: boolean;
  /** The block chosen when typing began: what an array formula goes over. */
  readonly block: string;
  /** The reference last pointed at, which the next one replaces. */
  pointed: { readonly start: number; readonly end: number; readonly block: PointedBlock } | null;
  pointAnchor: Place | null;
  pointFar: Place | null;
  /** Where a press on the sheet began pointing. */
  pointFrom: (Place & { readonly on: 'cell' | 'row' | 'col' }) | null;
  /** The function list: where the word begins, what is offered, which is highlighted. */
  list: { readonly start: number; readonly names: readonly string[]; readonly at: number } | null;
  /** Where the word starts for which Escape shut the list. */
  listShut: number | null;
  /** The text is on its way to the main process. */
  committing: boolean;
};

// --- What a module gives the page ----------------------------------------------------------------------------------

/** What a control's element carries, or the record the grid hands over; everything is text but what the grid gives. */
export type ActionData = { readonly [name: string]: string | number | undefined };

export type Carried = (data: ActionData) => unknown;

/** A change that was made, with what some operations add to the answer all share. */
export type ChangeMade = ChangeAnswer & {
  /** Columns are placed again. */
  readonly widths?: boolean;
  /** Rows or columns are placed again. */
  readonly lines?: boolean;
};

/** What happens on the page that modules follow. Each moment runs through the modules in the order of their list. */
export type Followers = {
  /**
   * A command is about to run: what is being typed goes in first. False stops the command. A putting-in already under way
   * is waited for, and its result answered.
   */
  readonly beforeCommand?: () => Promise<boolean>;
  /** The workbook on screen is about to give way: words written in a window and not kept yet go in. False when they cannot. */
  readonly beforeLeaving?: () => Promise<boolean>;
  /** Something else has the keyboard: a window that opens, or a typed text that was refused. Whatever menu is open closes. */
  readonly menusClose?: () => void;
  /** The person is about to open another workbook or close this one: what waits to be told about it is told. Waited for. */
  readonly bookLeaving?: () => unknown;
  /** The workbook on screen gives way to another or to the start screen: its typing, menus and searches end. */
  readonly bookLeft?: () => void;
  /** The workbook stands in the record and its name on screen; its sheet comes next. */
  readonly bookShown?: (book: ShownBook) => void;
  /** A Save as gave the workbook another name, and perhaps other rights. */
  readonly bookRelabelled?: (book: ShownBook) => void;
  /** Words that were being written in a window when the program or the page stopped. Waited for. */
  readonly writtenOn?: (words: string, into: WrittenIn) => unknown;
  /** The sheet at a tab position is about to be shown, perhaps the one shown already: menus close. Waited for. */
  readonly sheetLeft?: (next: number) => unknown;
  /** Which sheet is shown, or the sheets' names, order or colours, changed. */
  readonly tabsChanged?: () => void;
  /** The sheet cannot be drawn. */
  readonly sheetMissing?: () => void;
  /** The grid has the sheet, afresh or laid out again, or its zoom changed. */
  readonly laidOut?: () => void;
  /** A sheet was shown and has the keyboard. Each is waited for before the next. */
  readonly sheetShown?: () => unknown;
  /** What is known of new versions was asked again; null for a build without updates. */
  readonly updatesKnown?: (updates: UpdateState | null) => void;
  /** A change was made; the page's record does not have it yet. */
  readonly answered?: (answer: ChangeMade) => void;
  /** The page shows the change and asks for its cells; the cell chosen is to be described again. */
  readonly changed?: (answer: ChangeMade) => void;
};

/** The steps of a key pressed anywhere but in a window, in their order. One Escape closes everything open that is listed. */
export const KEY_STEPS = [
  'looking',
  'siftMenu',
  'menu',
  'copyLook',
  'copying',
  'totals',
  'tabMenu',
  'pickMenu',
  'contextMenu',
] as const;

type KeyStep = (typeof KEY_STEPS)[number];

/** What a module of the page adds to it. The modules stand in features.ts. */
export type Feature = {
  /** Its actions: each name is carried out in one place. */
  readonly actions?: { readonly [Name in ActionName]?: Carried };
  /** None of its actions is about the sheet shown: they do not wait for one on its way. */
  readonly anytime?: true;
  readonly follows?: Followers;
  /** Its windows: their markup is made when the page starts. */
  readonly windows?: readonly { readonly build: () => void }[];
  /** What it answers the grid. */
  readonly grid?: GridOptions;
  /** A key pressed anywhere that means this and nothing else: true when it was taken. */
  readonly wholeKey?: (event: KeyboardEvent) => boolean;
  readonly keys?: { readonly [Step in KeyStep]?: (event: KeyboardEvent) => void };
  /** A mouse button went down somewhere: what it was not meant for closes. */
  readonly pressed?: (target: Element) => void;
  /** The grid scrolled, or the window has another size. */
  readonly moved?: (how: 'scrolled' | 'resized') => unknown;
  /** Once, when the page starts: listeners of its own elements. */
  readonly starts?: () => void;
};
