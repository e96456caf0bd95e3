/**
 * The world of one run: where the macro is, and the workbook as its objects reach it, each question and change counted.
 * The objects themselves are in `book.ts` and `cells.ts`. Nothing touches the workbook but through the run's host.
 *
 * A recorded fill or font says everything at once, some of it before the colour that makes it true (`.Pattern = xlSolid`,
 * then `.Color = …`). What cells are not yet is owed until such a colour comes, and refused at the end when none did.
 */
import { blockAround, covers, holds, sameArea } from '../read/areas.ts';
import type { Area, CellPlace } from '../read/types.ts';
import { Application, Sheet, type SheetList, sheetList, Workbook } from './book.ts';
import { Budget } from './budget.ts';
import { blockOf, Range } from './cells.ts';
import { CONSTANTS } from './constants.ts';
import { MEMBERS_OF } from './members.ts';
import type { Args } from './objects.ts';
import { areaNamed, box } from './references.ts';
import type {
  Direction,
  HostFormat,
  HostSheet,
  HostState,
  MacroHost,
  MacroPlace,
  MacroStart,
  MacroState,
  MacroValue,
} from './types.ts';
import { EMPTY, HostRefusal, NotDone, VbaError } from './values.ts';

/** What happens to a sheet that its workbook's own code can wait for. */
export type SheetEvent = 'Change' | 'Calculate' | 'SelectionChange' | 'Activate' | 'Deactivate';

/** The run that a world belongs to. */
type RunSide = {
  readonly budget: Budget;
  /** The statement being carried out. */
  readonly place: () => MacroPlace;
  /** Stops the run where Excel would now run code that waits for this. */
  readonly happens: (event: SheetEvent, sheet: HostSheet) => void;
};

/** What a name means without an object before it: a member of the application, or a value. */
type GlobalName = { readonly member: true } | { readonly member: false; readonly value: MacroValue };

type Colour = 'color' | 'fill';
type Painted = { readonly sheet: number; readonly area: Area; readonly isNone: boolean };
type Owed = { readonly colour: Colour; readonly sheet: number; readonly area: Area; readonly stop: HostRefusal };

/** Blocks that can wait for their colour. */
const MOST_OWED = 16;

const GLOBALS: ReadonlySet<string> = new Set(
  [...MEMBERS_OF.application.reads].filter(([, kind]) => kind !== 'value').map(([name]) => name),
);

/** What a name means without an object, asked before there is a run. */
export function globalKind(name: string): 'member' | 'application' | 'constant' | null {
  const key = name.toLowerCase();
  if (GLOBALS.has(key)) return 'member';
  return key === 'application' ? 'application' : CONSTANTS.has(key) ? 'constant' : null;
}

const ALONE = (): RunSide => ({
  budget: new Budget(),
  place: () => ({ module: '', line: 0 }),
  happens: () => {},
});

export const excelOf = (host: MacroHost, start: MacroStart, side: RunSide = ALONE()): MacroWorld =>
  new MacroWorld(host, start, side);

export class MacroWorld {
  readonly host: MacroHost;
  readonly state: MacroState;
  readonly app: Application;
  readonly book: Workbook;
  readonly budget: Budget;
  readonly sheets: readonly HostSheet[];
  /** A chart sheet is a sheet, but no worksheet. */
  readonly everySheet: SheetList;
  readonly worksheets: SheetList;
  readonly #side: RunSide;
  readonly #painted: { [K in Colour]?: Painted } = {};
  #owed: readonly Owed[] = [];

  constructor(host: MacroHost, { sheet, area, active }: MacroStart, side: RunSide) {
    this.host = host;
    this.state = { sheet, area, active, areas: new Map(), actives: new Map() };
    this.budget = side.budget;
    this.#side = side;
    this.sheets = host.sheets();
    this.everySheet = sheetList(this.sheets);
    this.worksheets = sheetList(this.sheets.filter(sheet => sheet.hasCells));
    this.app = new Application(this);
    this.book = new Workbook(this);
  }

  sheet(index: number): Sheet {
    return new Sheet(this, index);
  }

  /** Throws for a sheet that has no cells. */
  withCells(index: number): HostSheet {
    const sheet = this.sheets[index];
    if (!sheet?.hasCells) throw new NotDone('using a sheet without cells is not run by this app yet');
    return sheet;
  }

  activeCell(): Range {
    const { sheet, active } = this.state;
    this.withCells(sheet);
    return new Range(this, sheet, box(active.row, active.col));
  }

  selection(): Range {
    this.withCells(this.state.sheet);
    return new Range(this, this.state.sheet, this.state.area);
  }

  choose({ sheet, area, one }: Range, activate: boolean): void {
    const { state } = this;
    if (sheet !== state.sheet) throw new VbaError(1004, 'Select method of Range class failed');
    this.budget.spend('reads');
    // A joined cell is chosen whole, and its first cell is the active one.
    const first = this.host.joined(sheet, { ...area, bottom: area.top, right: area.left });
    const keeps = activate && one && holds(state.area, area.top, area.left);
    const chosen = keeps ? state.area : this.host.joined(sheet, area);
    const active = { row: first.top, col: first.left };
    const isSame = sameArea(chosen, state.area) && active.row === state.active.row && active.col === state.active.col;
    if (!isSame) this.#happens('SelectionChange', sheet);
    state.area = chosen;
    state.active = active;
  }

  /** Moves to another sheet, which shows the cells that were chosen there last. */
  goTo(sheet: HostSheet, method: string): void {
    const { state } = this;
    if (sheet.hidden) throw new VbaError(1004, `${method} method of Worksheet class failed`);
    if (sheet.index === state.sheet) return;
    this.#happens('Deactivate', state.sheet);
    this.#happens('Activate', sheet.index);
    state.areas.set(state.sheet, state.area);
    state.actives.set(state.sheet, state.active);
    state.sheet = sheet.index;
    state.area = state.areas.get(sheet.index) ?? { top: 1, left: 1, bottom: 1, right: 1 };
    state.active = state.actives.get(sheet.index) ?? { row: 1, col: 1 };
  }

  /** Range(…) of a sheet; of the one in front when it is named without an object. */
  rangeFrom(sheet: number, args: Args): Range {
    if (args.length < 1 || args.length > 2) {
      throw new NotDone('Range given other than one or two values is not run by this app yet');
    }
    this.withCells(sheet);
    const blocks = args.map(({ value = EMPTY }) => {
      const block = blockOf(value);
      if (block !== null) return block;
      if (typeof value !== 'string') throw noRange();
      if (/[,!]/.test(value)) {
        throw new NotDone("a block of cells named with a comma or a sheet's name is not run by this app yet");
      }
      const area = areaNamed(value);
      const shown = value.length > 60 ? `${value.slice(0, 60)}…` : value;
      if (area === null)
        throw new NotDone(`"${shown}" is not a block of cells this app reads yet (a name for cells, say)`);
      return new Range(this, sheet, area);
    });
    const [first, second] = blocks as [Range, Range | undefined];
    if (second === undefined) {
      // Excel takes one block for the reference that stands in it.
      if (typeof args[0]!.value !== 'string') {
        throw new NotDone('Range given one block of cells in place of words is not run by this app yet');
      }
      return first;
    }
    if (first.sheet !== sheet || second.sheet !== sheet) throw noRange();
    return new Range(this, sheet, blockAround(first.area, second.area));
  }

  global(name: string): GlobalName | null {
    const kind = globalKind(name);
    if (kind === null) return null;
    if (kind === 'member') return { member: true };
    return { member: false, value: kind === 'application' ? this.app : CONSTANTS.get(name.toLowerCase())! };
  }

  // ---- The workbook, each question and change counted -----------------------------------------------------------------

  read(sheet: number, row: number, col: number): MacroValue {
    this.budget.spend('reads');
    return this.host.read(sheet, row, col);
  }

  jump(sheet: number, from: CellPlace, direction: Direction): CellPlace {
    this.budget.spend('reads', 10);
    return this.host.jump(sheet, from, direction);
  }

  write(sheet: number, row: number, col: number, value: MacroValue, how: 'value' | 'r1c1'): void {
    this.budget.spend('writes');
    this.budget.read(value);
    this.#changes(sheet);
    this.host.write(sheet, row, col, value, how, this.#side.place());
  }

  clear(sheet: number, area: Area): void {
    this.budget.spend('changes');
    this.#changes(sheet);
    this.host.clear(sheet, area, this.#side.place());
  }

  width(sheet: number, { left, right }: Area, chars: number): void {
    this.budget.spend('changes', right - left + 1);
    this.host.width(sheet, left, right, chars, this.#side.place());
  }

  format(sheet: number, area: Area, change: HostFormat): void {
    this.budget.spend('changes');
    this.host.format(sheet, area, change, this.#side.place());
    const { property } = change;
    if (property !== 'color' && property !== 'fill') return;
    this.#painted[property] = { sheet, area, isNone: change.value === 'none' };
    if (this.#owed.length === 0) return;
    this.#owed = this.#owed.filter(
      owed => !(owed.colour === property && owed.sheet === sheet && covers(area, owed.area)),
    );
  }

  unless(sheet: number, area: Area, state: HostState): void {
    this.budget.spend('changes');
    this.host.unless(sheet, area, state);
  }

  /** What a colour given to the block makes true, whether it was given before or still comes. */
  tidies(colour: Colour, sheet: number, area: Area, state: HostState): void {
    const painted = this.#painted[colour];
    const isTrue = painted?.sheet === sheet && covers(painted.area, area);
    if (isTrue && !(painted.isNone && state.property === 'fillPattern')) return;
    if (!isTrue) {
      try {
        this.unless(sheet, area, state);
        return;
      } catch (stop) {
        if (!(stop instanceof HostRefusal)) throw stop;
        this.#owe({ colour, sheet, area, stop: new HostRefusal(stop.why, this.#side.place()) });
        return;
      }
    }
    const why = 'A macro giving cells a solid fill without a colour is not run by this app yet.';
    this.#owe({ colour, sheet, area, stop: new HostRefusal(why, this.#side.place()) });
  }

  #owe(owed: Owed): void {
    if (this.#owed.length === MOST_OWED) throw this.#owed[0]!.stop;
    this.#owed = [...this.#owed, owed];
  }

  /** Has all changes made, at the end of a run. */
  settle(): void {
    if (this.#owed.length > 0) throw this.#owed[0]!.stop;
    this.host.settle();
  }

  #changes(sheet: number): void {
    this.#happens('Change', sheet);
    this.#happens('Calculate', sheet);
  }

  #happens(event: SheetEvent, sheet: number): void {
    const found = this.sheets[sheet];
    if (this.app.enableEvents && found !== undefined) this.#side.happens(event, found);
  }
}

const noRange = (): VbaError => new VbaError(1004, "Method 'Range' of object '_Global' failed");
