import type { ChartAnswer, PanePart, SheetLink, SheetNote, ThreadHead } from '../../bridge/types.ts';
import type {
  Area,
  Cell,
  GridSources,
  GridView,
  LayoutFacts,
  Look,
  Outline,
  PageMap,
  Place,
  PrintedPage,
  RefMark,
  SheetThing,
  Split,
  ThingDrag,
  TraceArrow,
  Typefaces,
  Whole,
} from './types.ts';

type Dragging = false | 'cells' | 'cols' | 'rows' | 'fill' | 'move' | 'point' | 'thing';

/**
 * What the modules of a grid share. Over each group stands which of them write it, `index` being the one with `create`; all
 * others only read it.
 */
export class GridState {
  // `index`: the sheet shown, where the rest of it is asked for, and what the page wants drawn over it.
  view: GridView | null = null;
  looks: readonly Look[] = [];
  fonts: Typefaces = {};
  loader: GridSources['loader'] = null;
  pictureLoader: GridSources['picture'] = null;
  chartLoader: GridSources['chart'] = null;
  thingLoader: NonNullable<GridSources['things']> | null = null;
  warnings: GridSources['warnings'] = null;
  links: readonly SheetLink[] = [];
  notes = new Map<string, SheetNote>();
  /** Those that show all the time. */
  noteBoxes: readonly SheetNote[] = [];
  threads = new Map<string, ThreadHead>();
  refs: readonly RefMark[] = [];
  traces: readonly TraceArrow[] = [];
  /** The sheet the arrows belong to. */
  traced: string | null | undefined = undefined;
  copied: Area | null = null;
  outline: Outline | null = null;
  outW = 0;
  outH = 0;
  pages: PageMap | null = null;

  // `printedpage`.
  /** Set while a page is drawn as it prints. */
  page: PrintedPage | null = null;
  textScale = 1;

  // `geometry`, from the view's layout.
  /** A fraction: 1 for 100%. */
  zoom = 1;
  /** CSS pixels at 100% of the lines not at the default; 0 for a hidden one. */
  colW = new Map<number, number>();
  rowH = new Map<number, number>();
  /** Where each line starts, in sheet pixels; entry 1 is the corner. */
  colStart: Float64Array | null = null;
  rowStart: Float64Array | null = null;
  /** How far the sheet is drawn. */
  nCols = 0;
  nRows = 0;
  pinTop = 1;
  pinLeft = 1;
  frozenRows = 0;
  frozenCols = 0;
  merges: readonly Area[] = [];
  /** The merged area over a cell. */
  mergeAt: (row: number, col: number) => Area | null = () => null;
  colStyles: LayoutFacts['colStyles'] = [];
  rowStyles = new Map<number, number>();

  // `geometry` too, and `parting` as its bars are dragged; `index` begins each sheet without.
  split: Split | null = null;

  // `cellblocks`; `index` empties them.
  /** A loaded row's cells in column order; a row that is not here is not loaded. */
  rows = new Map<number, readonly Cell[]>();
  /** The row blocks asked for and not failed, each with the number of its request. */
  pending = new Map<number, number>();

  // `cellblocks`.
  /** How many blocks of rows have come. */
  answers = 0;

  // `warnings`; `index` empties it.
  /** By row, the columns that an error check warns about. */
  readonly warned = new Map<number, ReadonlySet<number>>();

  // `things`; `index` empties them for another sheet.
  /** Those of very many are `brief` until they have been near the screen. */
  things: SheetThing[] = [];
  /** Null while asked for. */
  pictures = new Map<string, { readonly url: string } | { readonly why: string } | null>();
  pictureNodes = new Map<string, HTMLElement>();
  chartLast = new Map<string, HTMLElement>();

  // `things`.
  /** The places of those asked for since the sheet was last laid out. */
  thingsAsked = new Set<number>();
  charts = new Map<string, Extract<ChartAnswer, { ok: true }> | { readonly why: string } | null>();
  chartNodes = new Map<string, HTMLElement>();
  chartWhy = new Map<string, string>();
  /** How many times the charts were asked for afresh. */
  chartGen = 0;
  thing: { readonly id: number } | null = null;

  // `selection`.
  /** The active cell, and the block's two corners. */
  sel: Place = { row: 1, col: 1 };
  anchor: Place = { row: 1, col: 1 };
  far: Place = { row: 1, col: 1 };
  whole: Whole = null;

  // `lineedges`.
  /** The column or row whose edge is dragged: where from, its length at 100% then, and what it has come to. */
  resizing: {
    readonly axis: 'col' | 'row';
    readonly line: number;
    readonly start: number;
    readonly length: number;
    count: number;
  } | null = null;

  // `mouse`; `index` lets go of them, and `keys` of a thing.
  dragging: Dragging = false;
  thingDrag: ThingDrag | null = null;
  /** Where a thing was dropped, until the sheet is laid out with it there. */
  thingDropped: Pick<ThingDrag, 'id' | 'now'> | null = null;
  fillTo: Area | null = null;
  /** The block being moved, which of its cells the pointer took hold of, and where in the window that was. */
  moveFrom: { readonly block: Area; readonly grip: Place; readonly x: number; readonly y: number } | null = null;
  moveTo: Area | null = null;
  /** The split's part last pressed in. */
  activePart: PanePart | null = null;

  // `index` asks for a draw, `draw` and `printedpage` do it.
  /** The animation frame a draw waits for; 0 for none. */
  raf = 0;

  // `cells`, `geometry` and `index`.
  /** Counts whatever changes how cells look or where they stand; rows drawn under an older count are built again. */
  drawn = 0;
}
