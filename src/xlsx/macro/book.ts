/** Excel's application, its one workbook, the list of sheets and a sheet, as a running macro has them. */
import { EVERY_CELL } from '../read/areas.ts';
import { Range } from './cells.ts';
import type { MacroWorld } from './excel.ts';
import { type Args, noArgs, whole, XlObject } from './objects.ts';
import type { HostSheet, MacroValue } from './types.ts';
import { EMPTY, NotDone, num, toBool, VbaError } from './values.ts';

/** Sheets in tab order, and by their names in lower case. */
export type SheetList = { readonly list: readonly HostSheet[]; readonly byName: ReadonlyMap<string, HostSheet> };

/**
 * A Map keeps the last entry written under a key, so the names go in from the last tab to the
 * first. The reversal works on a copy, and `list` keeps its tab order, which lookups by number
 * rely on.
 */
export function sheetList(list: readonly HostSheet[]): SheetList {
  // Of two with one name the first is found.
  return { list, byName: new Map(list.toReversed().map(sheet => [sheet.name.toLowerCase(), sheet])) };
}

/**
 * What a macro may write without naming a book or sheet is passed on from here: sheet lists to the
 * workbook, cells to the sheet that is current at the time of the call.
 */
export class Application extends XlObject {
  readonly kind = 'the application';
  readonly #xl: MacroWorld;
  /** True until a macro says otherwise. */
  readonly #settings = new Map([
    ['screenupdating', true],
    ['displayalerts', true],
    ['enableevents', true],
  ]);
  /**
   * The same value as the `enableevents` entry of the settings, readable without going through
   * `get`. It changes only together with that entry, in `set`.
   */
  enableEvents = true;

  constructor(xl: MacroWorld) {
    super();
    this.#xl = xl;
  }

  override get(name: string, args: Args): MacroValue {
    const xl = this.#xl;
    const word = name.toLowerCase();
    switch (word) {
      case 'activecell':
        noArgs(args, 'ActiveCell');
        return xl.activeCell();
      case 'selection':
        noArgs(args, 'Selection');
        return xl.selection();
      case 'activeworkbook':
      case 'thisworkbook':
        noArgs(args, name);
        return xl.book;
      case 'activesheet':
      case 'worksheets':
      case 'sheets':
        return xl.book.get(name, args);
      case 'range':
      case 'cells':
      case 'rows':
      case 'columns':
        return xl.sheet(xl.state.sheet).get(name, args);
      default: {
        const setting = this.#settings.get(word);
        // Compared with undefined because a setting that is switched off is false and still has to
        // be returned.
        return setting === undefined ? super.get(name, args) : setting;
      }
    }
  }

  override set(name: string, value: MacroValue): void {
    const word = name.toLowerCase();
    // Setting this is accepted without effect, whatever the value. Without this line it would go
    // on to the base class as an unknown setting.
    if (word === 'cutcopymode') return;
    if (!this.#settings.has(word)) {
      super.set(name, value);
      return;
    }
    // Converted before anything is stored, so a value that makes `toBool` throw leaves both the
    // map and the field as they were.
    const on = toBool(value);
    this.#settings.set(word, on);
    if (word === 'enableevents') this.enableEvents = on;
  }
}

export class Workbook extends XlObject {
  readonly kind = 'workbook';
  readonly #xl: MacroWorld;

  constructor(xl: MacroWorld) {
    super();
    this.#xl = xl;
  }

  override get(name: string, args: Args): MacroValue {
    const xl = this.#xl;
    switch (name.toLowerCase()) {
      case 'worksheets':
      case 'sheets': {
        // The word chooses the list, and a number counts within that list, so `Sheets(2)` and
        // `Worksheets(2)` can be different sheets.
        const sheets = new Sheets(xl, name.toLowerCase() === 'sheets' ? xl.everySheet : xl.worksheets);
        return args.length > 0 ? sheets.item(args) : sheets;
      }
      case 'activesheet':
        noArgs(args, 'ActiveSheet');
        return xl.sheet(xl.state.sheet);
      default:
        return super.get(name, args);
    }
  }
}

class Sheets extends XlObject {
  readonly kind = 'list of sheets';
  readonly #xl: MacroWorld;
  readonly #sheets: SheetList;

  constructor(xl: MacroWorld, sheets: SheetList) {
    super();
    this.#xl = xl;
    this.#sheets = sheets;
  }

  override get(name: string, args: Args): MacroValue {
    switch (name.toLowerCase()) {
      case 'count':
        return num(this.#sheets.list.length, 'Long');
      case 'item':
        return this.item(args);
      default:
        return super.get(name, args);
    }
  }

  override item(args: Args): MacroValue {
    if (args.length !== 1) throw new NotDone('a sheet named by more than one value is not run by this app yet');
    const value = args[0]!.value;
    const { list, byName } = this.#sheets;
    // Text is always a name: "2" looks for a sheet called 2, not for the second one. Numbers count
    // from 1, so 1 reads `list[0]`, while 0 reads `list[-1]`, which is undefined and ends in error
    // 9.
    const found = typeof value === 'string' ? byName.get(value.toLowerCase()) : list[whole(value) - 1];
    if (found === undefined) throw new VbaError(9, 'Subscript out of range');
    // The sheet's own index is passed on, not its position in this list, since the two can differ.
    return this.#xl.sheet(found.index);
  }
}

export class Sheet extends XlObject {
  readonly kind = 'sheet';
  readonly index: number;
  readonly #xl: MacroWorld;

  constructor(xl: MacroWorld, index: number) {
    super();
    this.#xl = xl;
    this.index = index;
  }

  override get(name: string, args: Args): MacroValue {
    const xl = this.#xl;
    const word = name.toLowerCase();
    // Answered before `withCells`, so a sheet's name can be read whatever that call makes of the
    // sheet.
    if (word === 'name') {
      noArgs(args, 'Name');
      return xl.sheets[this.index]!.name;
    }
    const sheet = xl.withCells(this.index);
    switch (word) {
      case 'range':
        return xl.rangeFrom(this.index, args);
      case 'cells':
      case 'rows':
      case 'columns':
        // Starting from a range of the whole sheet leaves the reading of the arguments to `Range`.
        return new Range(xl, this.index, EVERY_CELL).get(name, args);
      case 'select':
      case 'activate':
        noArgs(args, name);
        xl.goTo(sheet, word === 'select' ? 'Select' : 'Activate');
        return EMPTY;
      default:
        return super.get(name, args);
    }
  }
}
