/**
 * A block of cells as macros have it: Excel's Range, and its rows or columns. An object holds no more than where it lies;
 * every value is asked for when it is wanted.
 */
import { severalCells } from '../read/areas.ts';
import type { Area } from '../read/types.ts';
import { cellRef, colNumber, MAX_COL, MAX_ROW } from '../read/view.ts';
import type { MacroWorld } from './excel.ts';
import { type Args, noArgs, only, outside, whole, XlObject } from './objects.ts';
import { Font, Interior } from './paint.ts';
import { addressOf, areaNamed, box } from './references.ts';
import type { Direction, HostFormat, HostState, MacroValue } from './types.ts';
import { EMPTY, isNum, isObj, mismatch, NotDone, num, overflow, plain, toBool, toNum, toStr } from './values.ts';

/** Cells given a value, or gone through, at once. */
const MOST_CELLS = 100_000;
/** A number format's code. */
const MOST_CODE = 255;

/**
 * The numbers a macro passes to End, each with the word the workbook's jump wants; end refuses any
 * number that has no entry here.
 */
const DIRECTIONS: ReadonlyMap<number, Direction> = new Map([
  [-4162, 'up'],
  [-4121, 'down'],
  [-4159, 'left'],
  [-4161, 'right'],
]);

/**
 * Intersecting the union with one property leaves just the values that hAlign may take, so the map
 * below can't hold a word that the format would not accept.
 */
type Across = (HostFormat & { readonly property: 'hAlign' })['value'];
const ACROSS: ReadonlyMap<number, Across> = new Map([
  [-4108, 'center'],
  [-4131, 'left'],
  [-4152, 'right'],
  [1, 'general'],
]);

type Upright = (HostFormat & { readonly property: 'vAlign' })['value'];
const UPRIGHT: ReadonlyMap<number, Upright> = new Map([
  [-4107, 'bottom'],
  [-4108, 'center'],
  [-4160, 'top'],
]);

/**
 * The map passed in decides what a number means: -4108 is 'center' in both, but -4131 is found in
 * ACROSS alone, so as a vertical alignment it is refused.
 */
function lined<T>(ways: ReadonlyMap<number, T>, value: MacroValue): T {
  const way = ways.get(toNum(value).v);
  if (way === undefined) throw new NotDone('that way of lining text up is not run by this app yet');
  return way;
}

export class Range extends XlObject {
  readonly kind = 'block of cells';
  readonly xl: MacroWorld;
  readonly sheet: number;
  readonly area: Area;
  /** False for one made from rows or columns: Excel may then count those instead of cells. */
  readonly #countsCells: boolean;

  constructor(xl: MacroWorld, sheet: number, area: Area | null, countsCells = true) {
    super();
    // Callers hand over what box gives them as it is; a null area becomes the macro's error here,
    // so no Range exists without a place on the sheet.
    if (area === null) throw outside();
    this.xl = xl;
    this.sheet = sheet;
    this.area = area;
    this.#countsCells = countsCells;
  }

  get one(): boolean {
    return !severalCells(this.area);
  }

  override defaultValue(): MacroValue {
    return this.get('Value', []);
  }

  /**
   * Names are matched whatever their case, but messages keep the macro's own spelling. Methods
   * such as Select also come through here and answer EMPTY, having nothing to give back.
   */
  override get(name: string, args: Args): MacroValue {
    const { xl, sheet, area } = this;
    const { top, left, bottom, right } = area;
    switch (name.toLowerCase()) {
      case 'value':
      case 'value2':
        noArgs(args, name);
        return this.#read(name);
      // Row and Column tell of the first cell only: B3:D9 gives 3 and 2.
      case 'row':
        return num(top, 'Long');
      case 'column':
        return num(left, 'Long');
      case 'count': {
        if (!this.#countsCells)
          throw new NotDone('counting a block made from rows or columns is not run by this app yet');
        // Both ends belong to the block, hence the + 1: B2:D5 is 4 rows by 3 columns, so 12 cells.
        return counted((bottom - top + 1) * (right - left + 1));
      }
      case 'rows':
      case 'columns': {
        // Rows(2) arrives as one call with its number, so the list is made and asked for its item
        // at once; plain Rows gives the list.
        const lines = new Lines(this, name.toLowerCase() === 'rows');
        return args.length > 0 ? lines.item(args) : lines;
      }
      case 'cells':
        // Without values this is the same area made anew with the default for counting, so that
        // after EntireRow, .Cells can be counted and gone through again.
        return args.length > 0 ? this.item(args) : new Range(xl, sheet, area);
      case 'item':
        return this.item(args);
      case 'offset': {
        // Both corners move by the same amount, which keeps the size: B2:C3 moved by 1 and 2 is
        // D3:E4.
        const [down, across] = [whole(args[0]?.value), whole(args[1]?.value)];
        return this.#made(box(top + down, left + across, bottom + down, right + across), args);
      }
      case 'resize': {
        // A size left out keeps the present one. The first cell stays where it is: B2 with 3 and 2
        // becomes B2:C4. A size below 1 is refused because the last row or column would come
        // before the first.
        const height = args[0]?.value === undefined ? bottom - top + 1 : whole(args[0].value);
        const width = args[1]?.value === undefined ? right - left + 1 : whole(args[1].value);
        if (height < 1 || width < 1) throw outside();
        return this.#made(box(top, left, top + height - 1, left + width - 1), args);
      }
      case 'entirerow':
        // Only the sides are widened, the rows stay. The false marks the result as made from rows,
        // so Count and For Each refuse it rather than give cells where Excel may mean rows.
        return new Range(xl, sheet, { ...area, left: 1, right: MAX_COL }, false);
      case 'entirecolumn':
        return new Range(xl, sheet, { ...area, top: 1, bottom: MAX_ROW }, false);
      case 'end':
        return this.end(args);
      case 'font':
        return new Font(this);
      case 'interior':
        return new Interior(this);
      case 'select':
      case 'activate':
        noArgs(args, name);
        xl.choose(this, name.toLowerCase() === 'activate');
        return EMPTY;
      case 'clearcontents':
        noArgs(args, name);
        xl.clear(sheet, area);
        return EMPTY;
      case 'address':
        noArgs(args, 'Address with values');
        return addressOf(area);
      default:
        return super.get(name, args);
    }
  }

  /**
   * Offset and Resize end here, and the way of counting is handed on: whole rows that were moved
   * are still whole rows.
   */
  #made(area: Area | null, args: Args): Range {
    if (args.length > 2)
      throw new NotDone('a block of cells moved or sized by more than two values is not run by this app yet');
    return new Range(this.xl, this.sheet, area, this.#countsCells);
  }

  #read(name: string): MacroValue {
    if (!this.one) throw new NotDone("reading many cells' values at once is not run by this app yet");
    const { top, left } = this.area;
    const value = this.xl.read(this.sheet, top, left);
    // A date or an amount of money is a value of its own kind, which no other number stands for.
    if (name.toLowerCase() === 'value' && isNum(value)) {
      const shows = this.xl.host.shows(this.sheet, top, left);
      if (shows !== 'number') {
        const what = shows === 'date' ? 'a date' : 'an amount of money';
        throw new NotDone(`reading ${what} (${cellRef(top, left)}) other than by .Value2 is not run by this app yet`);
      }
    }
    return value;
  }

  /**
   * Two ways lead to the workbook: format changes how cells look, while unless hands over a state
   * for properties where this app takes a single value. For those, the macro's value is tested
   * first.
   */
  override set(name: string, value: MacroValue): void {
    const { xl, sheet, area } = this;
    const format = (change: HostFormat): void => xl.format(sheet, area, change);
    const unless = (state: HostState): void => xl.unless(sheet, area, state);
    switch (name.toLowerCase()) {
      case 'value':
      case 'value2':
      // Value and Formula share one path, so a text is handed on alike under either name, and
      // #give looks for a leading "=" in both cases.
      case 'formula':
        this.#give(value, 'value');
        break;
      case 'formular1c1':
        this.#give(value, 'r1c1');
        break;
      case 'numberformat': {
        const code = toStr(value);
        if (code.length > MOST_CODE) throw new NotDone('a number format this long is not run by this app');
        format({ property: 'numFmtCode', value: code });
        break;
      }
      case 'horizontalalignment':
        format({ property: 'hAlign', value: lined(ACROSS, value) });
        break;
      case 'verticalalignment':
        format({ property: 'vAlign', value: lined(UPRIGHT, value) });
        break;
      case 'wraptext':
        format({ property: 'wrap', value: toBool(value) });
        break;
      case 'shrinktofit':
        format({ property: 'shrink', value: toBool(value) });
        break;
      case 'orientation':
        only(value, 0, `.${name} other than 0`);
        unless({ property: 'rotation', value: 0 });
        break;
      case 'indentlevel':
        only(value, 0, `.${name} other than 0`);
        unless({ property: 'indent', value: 0 });
        break;
      case 'addindent':
        if (toBool(value)) throw new NotDone('.AddIndent = True is not run by this app yet');
        unless({ property: 'addIndent', value: false });
        break;
      case 'readingorder':
        only(value, -5002, "a reading order other than the context's");
        unless({ property: 'readingOrder', value: 'context' });
        break;
      case 'mergecells':
        if (toBool(value)) throw new NotDone('joining cells (.MergeCells = True) is not run by this app yet');
        unless({ property: 'merged', value: false });
        break;
      case 'columnwidth':
        xl.width(sheet, area, toNum(value).v);
        break;
      default:
        super.set(name, value);
    }
  }

  /**
   * All refusals come before the first write, so a block that is too large is left untouched. The
   * value is also worked out once, before the loop, so a block that is its own source can't change
   * it halfway.
   */
  #give(given: MacroValue, how: 'value' | 'r1c1'): void {
    const value = plain(given);
    const { top, left, bottom, right } = this.area;
    // R1C1 formulas are let through for many cells: they name other cells by distance, so one text
    // suits each cell.
    if (!this.one && how === 'value' && typeof value === 'string' && value.startsWith('=')) {
      throw new NotDone(
        'one formula given many cells at once (Excel moves it for each cell) is not run by this app yet',
      );
    }
    // The bound itself still passes: A1:J10000 is exactly 100,000 cells, one row more is refused.
    if ((bottom - top + 1) * (right - left + 1) > MOST_CELLS) {
      throw new NotDone('giving more than 100,000 cells a value at once is not run by this app yet');
    }
    for (let row = top; row <= bottom; row++) {
      for (let col = left; col <= right; col++) this.xl.write(this.sheet, row, col, value, how);
    }
  }

  /** A cell counted from the block's first, inside the block or not. */
  override item(args: Args): MacroValue {
    if (args.length === 1)
      throw new NotDone('a block of cells given one number in brackets is not run by this app yet');
    if (args.length !== 2) {
      throw new NotDone('a block of cells given that many values in brackets is not run by this app yet');
    }
    // Both numbers count from 1 at the block's first cell: in B2:D4, row 5 and column 1 give 2 + 5
    // - 1 = 6, so B6, which lies below the block.
    const row = whole(args[0]!.value);
    const across = args[1]!.value;
    // A column may come as letters. The 1 added makes them a cell's name, whose left side is the
    // number: "C" gives 3, which from a block starting in B leads to D. Text that names no area
    // gives 0 and is a mismatch.
    const col = typeof across === 'string' ? (areaNamed(`${across}1`)?.left ?? 0) : whole(across);
    if (col === 0) throw mismatch();
    return new Range(this.xl, this.sheet, box(this.area.top + row - 1, this.area.left + col - 1));
  }

  /** The cells that For Each goes through. */
  *cells(): Generator<Range> {
    // Being a generator, it does nothing, these checks included, until the first cell is asked
    // for. Cells then come one by one, along each row before the next: A1, B1, A2, B2.
    const { top, left, bottom, right } = this.area;
    if (!this.#countsCells) throw new NotDone('For Each over whole rows or columns is not run by this app yet');
    if ((bottom - top + 1) * (right - left + 1) > MOST_CELLS) {
      throw new NotDone('going through more than 100,000 cells at once is not run by this app yet');
    }
    for (let row = top; row <= bottom; row++) {
      for (let col = left; col <= right; col++) yield new Range(this.xl, this.sheet, box(row, col));
    }
  }

  end(args: Args): Range {
    if (args.length !== 1) throw new NotDone('End given other than one direction is not run by this app yet');
    const direction = DIRECTIONS.get(toNum(args[0]!.value ?? EMPTY).v);
    if (direction === undefined) throw outside();
    // The jump starts from the block's first cell however large the block is, and the answer is a
    // single cell.
    const { top, left } = this.area;
    const { row, col } = this.xl.jump(this.sheet, { row: top, col: left }, direction);
    return new Range(this.xl, this.sheet, box(row, col));
  }
}

/**
 * A Long ends at 2,147,483,647, and a full sheet of 1,048,576 rows by 16,384 columns has over 17
 * billion cells, so its count overflows.
 */
function counted(n: number): MacroValue {
  if (n > 2_147_483_647) throw overflow();
  return num(n, 'Long');
}

/** A block's rows or its columns: the block itself, but for what it counts and what its numbers name. */
export class Lines extends XlObject {
  readonly kind: string;
  readonly range: Range;
  readonly rows: boolean;

  constructor(range: Range, rows: boolean) {
    super();
    this.kind = rows ? 'list of rows' : 'list of columns';
    this.range = range;
    this.rows = rows;
  }

  /** The block where Excel goes on counting rows or columns. */
  get #block(): Range {
    // Members that Lines doesn't answer itself are asked of this copy. Its false survives Offset
    // and Resize, so a later Count is refused instead of giving cells for rows.
    return new Range(this.range.xl, this.range.sheet, this.range.area, false);
  }

  override defaultValue(): MacroValue {
    return this.range.defaultValue();
  }

  override get(name: string, args: Args): MacroValue {
    const { top, left, bottom, right } = this.range.area;
    switch (name.toLowerCase()) {
      case 'count':
        // Here the lines are counted, not the cells: for B2:D5 Rows.Count is 4 and Columns.Count
        // is 3.
        return num(this.rows ? bottom - top + 1 : right - left + 1, 'Long');
      case 'item':
        return this.item(args);
      case 'cells':
        return this.range.get(name, args);
      default:
        return this.#block.get(name, args);
    }
  }

  override set(name: string, value: MacroValue): void {
    this.range.set(name, value);
  }

  /** Rows or columns by their number or in words, both counted from the block's first. */
  override item(args: Args): MacroValue {
    if (args.length !== 1) {
      throw new NotDone('rows or columns named by more than one value is not run by this app yet');
    }
    const value = args[0]!.value;
    // A single number is a stretch of one line, so numbers and words go through the same sums
    // below.
    const [first, last] = typeof value === 'string' ? this.#named(value) : [whole(value), whole(value)];
    const { top, left, bottom, right } = this.range.area;
    // Only one direction is narrowed, the other keeps the block's width or height: Rows(2) of
    // B2:D5 is B3:D3. A number past the end goes on below: Rows(6) is B7:D7.
    const area = this.rows
      ? box(top + first - 1, left, top + last - 1, right)
      : box(top, left + first - 1, bottom, left + last - 1);
    // The answer is a list again, so it can be counted as rows or columns and given a number once
    // more.
    return new Lines(new Range(this.range.xl, this.range.sheet, area), this.rows);
  }

  #named(words: string): [first: number, last: number] {
    // Rows are named by digits and columns by letters, alone or as a pair: "2:4" gives 2 and 4,
    // "C" gives 3 twice because the missing end falls back on the first.
    const found = (this.rows ? /^([0-9]+)(?::([0-9]+))?$/ : /^([a-z]{1,3})(?::([a-z]+))?$/i).exec(words.trim());
    if (found === null) throw mismatch();
    const at = this.rows ? Number : colNumber;
    const [first, last] = [at(found[1]!), at(found[2] ?? found[1]!)];
    // Either end may be the larger one, so the greater of the two is held against the sheet's
    // limit, before item adds where the block begins.
    if (Math.max(first, last) > (this.rows ? MAX_ROW : MAX_COL)) throw outside();
    return [first, last];
  }
}

/** The block that an object stands for; null for another object. */
export const blockOf = (x: MacroValue): Range | null => (x instanceof Range ? x : x instanceof Lines ? x.range : null);

/** What the interpreter goes through with For Each. */
export const isBlock = (x: MacroValue): x is Range => isObj(x) && x instanceof Range;
