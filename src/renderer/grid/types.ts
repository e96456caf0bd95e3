/**
 * What the grid is made with, draws from and tells the page.
 *
 * Rows and columns count from 1. "Sheet pixels" are CSS pixels at the grid's zoom, measured along the sheet from its
 * corner; "at 100%" marks lengths the zoom has not touched.
 */
import type {
  Area,
  Cell,
  ChartAnswer,
  Direction,
  DrawnLook,
  FontAnswer,
  GroupMember,
  LayoutFacts,
  Look,
  OutlineSide,
  PagesAnswer,
  PanePart,
  PictureAnswer,
  Place,
  PrintJob,
  RowCells,
  SheetLayout,
  SheetLink,
  SheetNote,
  SheetThing,
  ThingGroup,
  ThreadHead,
} from '../../bridge/types.ts';

export type { GridState } from './state.ts';
export type { Area, Cell, Direction, DrawnLook, GroupMember, LayoutFacts, Look, Place, SheetThing, ThingGroup };

// --- What a grid is made with --------------------------------------------------------------------------------------

/** Null, or what every line of is chosen: some columns, some rows, every cell. */
export type Whole = 'cols' | 'rows' | 'all' | null;

/** What is chosen, as the page is told it. */
export type GridSelection = {
  /** The active cell. */
  readonly ref: string;
  readonly row: number;
  readonly col: number;
  /** The block. */
  readonly range: Area;
  /** The block as the Name Box shows it: "B2", "B2:C3", "C:D", "3:5". */
  readonly rangeRef: string;
  /** The block as the main process takes it, corner to corner. */
  readonly blockRef: string;
  readonly whole: Whole;
  /** How many cells the block holds; 1 for a merged area by itself. */
  readonly cells: number;
  /** What the active cell carries. */
  readonly note: SheetNote | null;
  readonly thread: ThreadHead | null;
  readonly link: SheetLink | null;
};

/** A cell that the mouse came over, and what it carries. */
export type PointedCell = Place & Pick<GridSelection, 'note' | 'thread' | 'link'>;

export type EditRequest =
  /** A character typed; '' for Backspace and for an input method's key. */
  | { readonly kind: 'type'; readonly text: string }
  | { readonly kind: 'edit' }
  | { readonly kind: 'clear'; readonly block: Area; readonly whole: Whole };

export type KeyRequest =
  | { readonly kind: 'insert' | 'delete'; readonly block: Area; readonly whole: Whole }
  | { readonly kind: 'sheet'; readonly dir: -1 | 1 }
  | { readonly kind: 'pick' };

export type ContextRequest = {
  readonly on: 'cell' | 'row' | 'col';
  readonly block: Area;
  readonly whole: Whole;
  /** In the window's pixels. */
  readonly x: number;
  readonly y: number;
};

/** A press or a drag over the sheet while a formula may take a reference; a heading has its own line only. */
export type PointRequest = {
  readonly phase: 'down' | 'drag';
  readonly on: 'cell' | 'row' | 'col';
  readonly row?: number;
  readonly col?: number;
  /** With Ctrl it is one more, beside those before; with Shift the last one goes as far as here. */
  readonly withKey?: 'ctrl' | 'shift' | undefined;
};

type DragRequest = { readonly from: Area; readonly to: Area };
/** `turned`: with Ctrl a number counts up, and what counts on by itself is copied. */
export type FillRequest = DragRequest & { readonly turned: boolean };
/** With Ctrl held a copy stays, with Shift it goes in between others. */
export type MoveRequest = DragRequest & { readonly how: 'move' | 'copy' | 'between' };

type OutlineRequest =
  | { readonly axis: 'row' | 'col'; readonly how: 'levels'; readonly level: number }
  | { readonly axis: 'row' | 'col'; readonly how: 'open' | 'close'; readonly at: number };

export type ThingRequest =
  /** Null when the chosen thing was let go. */
  | { readonly how: 'chosen'; readonly id: number | null }
  /** Dragged or sized; the box in points at 100% from the sheet's corner. */
  | {
      readonly how: 'place';
      readonly id: number;
      readonly box: { readonly x: number; readonly y: number; readonly w: number; readonly h: number };
    }
  /** Words begun on the keys, a character at a time. */
  | { readonly how: 'typed'; readonly id: number; readonly text: string }
  /** Its own menu is wanted, at a place in window pixels. */
  | { readonly how: 'menu'; readonly id: number; readonly x: number; readonly y: number }
  | { readonly how: 'remove' | 'open' | 'nudge'; readonly id: number }
  /** One that leads to a place in the workbook was pressed. */
  | { readonly how: 'follow'; readonly id: number; readonly link: string };

/** Where a split bar was let go: the whole lines before it, and device pixels where it ended part way into a line. */
export type SplitMove = {
  readonly rows: number;
  readonly cols: number;
  readonly x: number | null;
  readonly y: number | null;
};

/** The sheet's answers to the keyboard's jumps; null is no answer. */
export type GridQuestions = {
  readonly jump: (row: number, col: number, dir: Direction) => Promise<Place | null>;
  readonly region: (row: number, col: number) => Promise<Area | null>;
  readonly lastCell: () => Promise<Place | null>;
  /** The last row that a block is filled down to, over what stands under it. */
  readonly fillsTo: (block: Area) => Promise<number | null>;
};

/** All optional: the grid offers no gesture that nobody answers. */
export type GridOptions = {
  readonly onSelect?: (selection: GridSelection) => void;
  /** The mouse came over a cell that carries something, or left it. */
  readonly onPointed?: (cell: PointedCell | null) => void;
  readonly onEdit?: (request: EditRequest) => void;
  /** A column's edge was dragged to so many whole characters, 1 to 255. */
  readonly onResize?: (col: number, chars: number) => void;
  readonly onFit?: (col: number) => void;
  /** A row's edge was dragged to so many points, or double-clicked. */
  readonly onResizeRow?: (row: number, points: number) => void;
  readonly onFitRow?: (row: number) => void;
  readonly onContext?: (request: ContextRequest) => void;
  readonly onKey?: (request: KeyRequest) => void;
  /** True when the press was taken for a formula; the selection then stays where it is. */
  readonly onPoint?: (request: PointRequest) => boolean;
  /** Cells were chosen with Ctrl held, beside those before, which are let go all the same. */
  readonly onFurther?: () => void;
  readonly onFill?: (request: FillRequest) => void;
  readonly onMove?: (request: MoveRequest) => void;
  /** A cell was pressed and let go; true where its link is followed. */
  readonly onLink?: () => boolean;
  /** Enter over the cells; true where it was the page's, and the next cell is not gone to. */
  readonly onEnter?: () => boolean;
  readonly onOutline?: (request: OutlineRequest) => void;
  readonly onThing?: (request: ThingRequest) => void;
  readonly onTick?: (cell: Place) => void;
  /** A control of a form that is linked to a cell, or runs a macro, was pressed. */
  readonly onControl?: (press: ControlPress) => void;
  readonly onSplitMoved?: (move: SplitMove) => void;
  /** 1 for the wheel turned away from the person, with Ctrl held. */
  readonly onZoomWheel?: (dir: 1 | -1) => void;
  readonly ask?: GridQuestions;
  /** It stands on paper: nobody points at it, and it hears nothing of the mouse and the keys. */
  readonly still?: true;
  /** A text's width in CSS pixels in a CSS font; without it the grid measures. */
  readonly measure?: (text: string, font: string) => number;
};

// --- What a sheet is drawn from ------------------------------------------------------------------------------------

/** A font's name in the workbook to the families it is drawn in. */
export type Typefaces = FontAnswer['byFont'];

/** The n-th of a layout's things, pressed at a place of its box in points; `box` is where that lies in the window. */
export type ControlPress = {
  readonly n: number;
  readonly place: { readonly x: number; readonly y: number; readonly w: number; readonly h: number };
  readonly box: DOMRect;
};

export type GridSources = {
  readonly looks: readonly Look[];
  readonly fonts?: Typefaces | null;
  readonly loader?: ((first: number, last: number) => Promise<RowCells | null>) | null;
  /** The cells of a block that an error check warns about. */
  readonly warnings?: ((area: Area) => Promise<readonly (readonly [row: number, col: number])[]>) | null;
  /** Things of a layout that has very many, by their places among them. */
  readonly things?: (list: readonly number[]) => Promise<readonly (SheetThing | null)[]>;
  /** The n-th of the layout's things; those that groups hold are counted after them all. */
  readonly picture?: ((n: number) => Promise<PictureAnswer>) | null;
  /** The n-th thing at so many points. */
  readonly chart?: ((n: number, w: number, h: number) => Promise<ChartAnswer>) | null;
};

/** What the grid reads of a sheet; a printed page's view has no more. */
export type GridView = Pick<SheetLayout, 'layout'> &
  Partial<Pick<SheetLayout, 'name' | 'links' | 'notes' | 'threads' | 'things' | 'drawing' | 'backdrop' | 'minorFont'>>;

/** One page of a print job at the job's scale. */
export type PrintedPage = Pick<PrintJob['pages'][number], 'rows' | 'cols' | 'titleRows' | 'titleCols'> & {
  /** Percent. */
  readonly scale?: number;
  readonly headings?: PrintJob['headings'];
};

/** The outline's bundles along both ways. */
export type Outline = { readonly rows: OutlineSide | null; readonly cols: OutlineSide | null };

/** Where pages break, as the main process answers it. */
export type PageMap = Pick<Extract<PagesAnswer, { ok: true }>, 'pages' | 'breaks'> & {
  readonly areas?: readonly Area[] | null;
};

/** One reference of a formula being typed. */
export type RefMark = Area & { readonly colour: string };

/** Between cells of this sheet, from another sheet, or (`out`) to another sheet. */
export type TraceArrow =
  { readonly from: Area; readonly to: Place } | { readonly sheet: true; readonly out?: true; readonly to: Place };

// --- The grid as the page drives it --------------------------------------------------------------------------------

export type GridBlock = Area & {
  /** Corner to corner: "B2", "B2:C3", "C1:C1048576". */
  readonly ref: string;
  /** As the Name Box shows it. */
  readonly name: string;
  readonly whole: Whole;
};

/** Where the window stands on the sheet, as pinning, splitting and saving need it. */
export type GridPlace = {
  /** The first row and column on screen. */
  readonly top: number;
  readonly left: number;
  /** How many show from there, a part-shown one counted. */
  readonly visible: { readonly rows: number; readonly cols: number };
  /** How many digits the last row number on screen has. */
  readonly digits: number;
  readonly dpi: number;
  readonly pinned: boolean;
  readonly split: boolean;
  /** How many whole lines a split's first parts hold. */
  readonly splitAt: { readonly rows: number; readonly cols: number } | null;
  readonly main: Place;
  readonly lead: Place | null;
  readonly part: PanePart | null;
};

export type Box = { readonly left: number; readonly top: number; readonly width: number; readonly height: number };

export type PartsDrawn = {
  readonly pinned: { readonly rows: number; readonly cols: number; readonly top: number; readonly left: number };
  readonly split: Split | null;
  readonly lead: { readonly w: number; readonly h: number };
  /** In the window's pixels; null while hidden. */
  readonly bars: { readonly x: DOMRect | null; readonly y: DOMRect | null };
  readonly zoom: number;
  readonly gridlines: boolean;
  readonly headings: boolean;
};

export type OutlineDrawn = {
  readonly buttons: readonly {
    readonly axis: string;
    readonly at: number;
    readonly how: string;
    readonly text: string;
  }[];
  readonly levels: readonly { readonly axis: string; readonly level: number }[];
  readonly outW: number;
  readonly outH: number;
};

export type VisibleCells = {
  readonly r0: number;
  readonly r1: number;
  readonly c0: number;
  readonly c1: number;
};

export type Grid = {
  /** The main part's cells after each draw; null before the first. */
  readonly visible: VisibleCells | null;
  readonly chosenThing: () => {
    readonly id: number;
    readonly name: string | null;
    readonly kind: string;
    /** It is a slicer or a timeline. */
    readonly slices: boolean;
  } | null;
  readonly chooseThing: (id: number | null) => void;
  /** Chooses the picture, shape or chart of a name and shows it; false where none has that name. */
  readonly chooseThingNamed: (name: string) => boolean;
  /** Whether a picture, shape or chart lies over a cell's last corner. */
  readonly coversEnd: (row: number, col: number) => boolean;
  /** What was dropped somewhere is drawn where the sheet has it. */
  readonly settleThing: () => void;
  /** Asks for every chart afresh; each keeps its picture until the new one comes. */
  readonly redrawCharts: () => void;
  /** The middle of what the main part shows, in points at 100% from the sheet's corner. */
  readonly middle: () => { readonly x: number; readonly y: number };
  /** Draws a sheet afresh, with A1 chosen. */
  readonly show: (view: GridView, sources: GridSources) => void;
  readonly setPages: (map: PageMap | null) => void;
  readonly pagesDrawn: () => { readonly labels: readonly string[]; readonly hand: number; readonly auto: number };
  /** Resolves once the page's rows, charts and pictures have come and been drawn. */
  readonly showPage: (view: GridView, sources: GridSources, page: PrintedPage) => Promise<void>;
  readonly select: (row: number, col: number, how?: SelectHow) => void;
  /** A block, whole lines too, with its active cell anywhere in it; nothing is scrolled. */
  readonly chooseBlock: (block: Area, active: Place) => void;
  readonly move: (dr: number, dc: number, how?: { readonly extend?: boolean }) => void;
  /** Enter and Tab: inside a block the active cell moves within it. A row typed with Tab began in the column `from`. */
  readonly advance: (dr: number, dc: number, from?: number) => void;
  readonly rowBegan: () => number;
  readonly chooseWhole: (kind: 'cols' | 'rows' | 'all', a?: number | null, b?: number | null, how?: WholeHow) => void;
  /** Ctrl+A: the data round the active cell, then every cell. */
  readonly chooseAll: () => Promise<void>;
  readonly chooseRegion: () => Promise<void>;
  /** The active cell goes round the block's corners; false where one cell is chosen. */
  readonly nextCorner: () => boolean;
  readonly showCopied: (block: Area | null) => void;
  readonly showRefs: (list: readonly RefMark[] | null) => void;
  readonly showTraces: (list: readonly TraceArrow[] | null) => void;
  readonly traces: () => readonly TraceArrow[];
  /** Scrolls a cell into sight without choosing it. */
  readonly reveal: (row: number, col: number) => void;
  /** Scrolls the main part so that a cell stands in its corner. */
  readonly scrollTo: (corner: Place) => void;
  /**
   * Keeps what a point of the window is on. What it answers brings that back into sight, and says where the point is then; null
   * for a point beside the sheet.
   */
  readonly keepPoint: (x: number, y: number) => (() => readonly [x: number, y: number] | null) | null;
  readonly stepFrom: (row: number, col: number, dr: number, dc: number) => Place;
  /** The kind of what a loaded cell shows; null where no text stands. */
  readonly kindAt: (row: number, col: number) => Cell[3] | null;
  readonly selected: () => Place & { readonly ref: string };
  readonly range: () => GridBlock;
  /** The same sheet after its lines, links, notes, threads or objects changed: selection and scroll stay. */
  readonly relayout: (view: GridView) => void;
  /**
   * The next layout leaves a line where it stands on screen: the one named, else the first in sight; null names none any
   * more. Without it the sheet stays scrolled as far as it was, whatever was hidden above.
   */
  readonly keepLine: (axis: 'row' | 'col' | null, line?: number | null) => void;
  /** Draws at a zoom in percent, before the main process keeps it. */
  readonly setZoom: (percent: number) => void;
  readonly zoom: () => number;
  readonly place: () => GridPlace | null;
  /** The sizes of `count` lines in this screen's pixels at 100%. */
  readonly linesFrom: (axis: 'row' | 'col', first: number, count: number) => readonly number[];
  /** The zoom in percent at which a block fits the window. */
  readonly fitZoom: (block: Area) => number;
  readonly partsDrawn: () => PartsDrawn;
  /** Asks for every row again; what is drawn stays until the answers come. */
  readonly refresh: () => void;
  /** Resolves once the rows in sight have come. */
  readonly rowsCome: () => Promise<void>;
  readonly setLooks: (looks?: readonly Look[] | null) => void;
  readonly lookAt: (row: number, col: number) => Look | null;
  /** The CSS font a look is drawn in at this zoom, with the height of its lines. */
  readonly fontOf: (look: Look | null) => string;
  /** How far its text is drawn below where the browser would put it in its line. */
  readonly shiftOf: (look: Look | null) => number;
  /** A cell's place in the host's own pixels, whether in sight or not. */
  readonly cellBox: (row: number, col: number) => Box | null;
  /** Whether something of this size shows in a cell's last corner, and no heading or pinned cell over it. */
  readonly endShows: (row: number, col: number, size: number) => boolean;
  readonly setOutline: (outline: Outline | null) => void;
  readonly outlineDrawn: () => OutlineDrawn;
  /** Every text drawn, by its cell's reference, read from the elements. */
  readonly drawnText: () => Readonly<Record<string, string>>;
  /** Drops the sheet: one that cannot be shown. */
  readonly clear: () => void;
};

export type SelectHow = { readonly reveal?: boolean; readonly extend?: boolean };
export type WholeHow = { readonly active?: Place | null; readonly extend?: boolean };

// --- What is split and dragged -------------------------------------------------------------------------------------

/** A split view: how wide and tall its first parts are on screen (0 along a way not split), and how far scrolled. */
export type Split = { readonly x: number; readonly y: number; readonly sx: number; readonly sy: number };

export type ThingHandle = 'nw' | 'n' | 'ne' | 'e' | 'se' | 's' | 'sw' | 'w';

export type ThingDrag = {
  /** Its place among the things. */
  readonly n: number;
  readonly id: number;
  readonly kind: string;
  /** The handle pressed; null for the thing itself. */
  readonly handle: ThingHandle | null;
  /** Where it was pressed, in the window's pixels. */
  readonly x0: number;
  readonly y0: number;
  /** Sheet pixels from the sheet's corner: at the press, and now. */
  readonly box: Box;
  now: Box;
  moved: boolean;
};
