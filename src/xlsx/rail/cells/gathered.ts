/**
 * Values and looks given to cells one by one, very many of them: those of a macro. Each is asked at once what typing and a
 * change of looks are asked, as if all before it stood; they are put in together, and formulas are worked out once.
 *
 * A refusal comes with the mark of what it is about, which may have been given long before. Nothing of the lot stands then,
 * and the caller takes back what was put in before it.
 */
import type { Today, TypingLocale } from '../../numbers/types.ts';
import type { Area } from '../../read/types.ts';
import { areaRef, cellRef, cellsIn, inArea, meets, sameArea } from '../areas.ts';
import { readsIndex } from '../frame.ts';
import { sheetInfo } from '../identity.ts';
import { cellKey, placeKey } from '../kinds.ts';
import { givesLook } from '../lines/placedcells.ts';
import { blockDiffers } from '../looks/format.ts';
import { checkFormat } from '../looks/formatchecks.ts';
import { recalculation, typedArrays } from '../recalc.ts';
import { copy, inOrder, nextId, put, putAway, putBack, putValues, standingIn } from '../state.ts';
import type { EntryValue, FormatAttribute, PlaceKey, SheetKey, ValueEntry } from '../types/entries.ts';
import type { NumberFormat, Recalculation } from '../types/questions.ts';
import type { RailState } from '../types/state.ts';
import { firstCount, firstReached } from './cellchecks.ts';
import { type MadeEntry, typedEntry } from './typing.ts';

type GatherOptions = { readonly today: Today | null; readonly locale: Partial<TypingLocale> };

/** A text is read as typing reads it; a copied value is put in as it is. */
export type GivenValue = { readonly input?: string; readonly copied?: EntryValue };

export type GivenLook = {
  readonly attr: FormatAttribute;
  readonly to: string | number | boolean;
  /** For a number format. */
  readonly format?: NumberFormat;
};

export type GatheredProblem<Mark> = { readonly why: string; readonly mark: Mark };

type Value<Mark> = MadeEntry & {
  readonly id: number;
  readonly sheet: SheetKey;
  readonly row: number;
  readonly col: number;
  readonly mark: Mark;
};

type Look = GivenLook & {
  readonly id: number;
  readonly sheet: SheetKey;
  readonly part: string;
  readonly area: Area;
  /** How many values were given before it. */
  readonly given: number;
};

const ASKED = { merged: 'block', rules: false, reach: false } as const;

/** Blocks with a number format of their own that a cell is looked for in; past so many they are put in. */
const MOST_BLOCKS = 50;

/** What laying one look over the others takes, in formulas worked out: those that stand are laid anew with each that come. */
const ONE_LAID = 1;

/** What typing can change of a look too. */
const isTyped = (attr: FormatAttribute): boolean => attr === 'numFmt' || attr === 'wrap';

export class Gathered<Mark> {
  /** How many formulas were worked out so far, and what took as long. */
  worked = 0;
  #laid = 0;
  readonly #rail: RailState;
  readonly #options: GatherOptions;
  readonly #values = new Map<PlaceKey, Value<Mark>>();
  readonly #looks: Look[] = [];
  /** The number formats among the looks: of single cells, and of larger blocks in their order. */
  readonly #formats = new Map<PlaceKey, NumberFormat>();
  readonly #blocks: Look[] = [];
  #given = 0;
  /** A value brought its cell a number format, which a formula typed after it may take over. */
  #brought = false;

  constructor(rail: RailState, options: GatherOptions) {
    this.#rail = rail;
    this.#options = options;
  }

  /** No value waits to be put in: every answer is the one it comes to. */
  get isWorked(): boolean {
    return this.#values.size === 0;
  }

  get isEmpty(): boolean {
    return this.#values.size + this.#looks.length === 0;
  }

  /** What a cell was given that is not put in yet. */
  valueAt(part: string, row: number, col: number): EntryValue | null {
    return this.#values.get(placeKey(part, row, col))?.value ?? null;
  }

  /** The number format that a look or a value gave a cell and that is not put in yet. */
  givesFormat(part: string, row: number, col: number): boolean {
    const brought = this.#values.get(placeKey(part, row, col))?.entry?.need.numFmtId ?? null;
    return brought !== null || this.#formatGiven(part, row, col) !== null;
  }

  /** A cell's number format as looks left it; what a value brings is not looked at. */
  numberFormatAt(sheet: SheetKey, part: string, row: number, col: number): NumberFormat {
    return this.#formatGiven(part, row, col) ?? this.#rail.ask.numberFormatNow(this.#rail, sheet, row, col);
  }

  #formatGiven(part: string, row: number, col: number): NumberFormat | null {
    const own = this.#formats.get(placeKey(part, row, col));
    const over = this.#blocks.findLast(look => look.part === part && inArea({ row, col }, look.area));
    return own ?? over?.format ?? null;
  }

  // ---- Giving -----------------------------------------------------------------------------------------------------------

  value(sheet: SheetKey, row: number, col: number, given: GivenValue, mark: Mark): GatheredProblem<Mark> | null {
    const part = sheetInfo(this.#rail, sheet)?.part ?? '';
    const key = placeKey(part, row, col);
    const { input = '', copied = null } = given;
    const before = this.#values.get(key)?.entry;
    const reads = copied === null && input.startsWith('=');
    const formatsWait = this.#brought || this.#formats.size + this.#blocks.length > 0;
    // What a value brought its cell stays with the cell; and a formula may take over the formats of what it reads.
    const problem = (before && givesLook(before)) || (reads && formatsWait) ? this.settle() : null;
    if (problem) return problem;
    const format = this.#formatGiven(part, row, col);
    const asked = { copied, format, asked: ASKED, listed: false, older: true };
    const made = typedEntry(this.#rail, sheet, row, col, input, { ...this.#options, ...asked });
    if (!made.ok) return { why: made.why, mark };
    this.#values.set(key, { ...made, id: nextId(this.#rail), sheet, row, col, mark });
    this.#given++;
    if ((made.entry?.need.numFmtId ?? null) !== null) this.#brought = true;
    return null;
  }

  /** For these very cells, joined or not; whole rows and columns are formatted by themselves. */
  look(sheet: SheetKey, area: Area, given: GivenLook, mark: Mark): GatheredProblem<Mark> | null {
    const rail = this.#rail;
    const part = sheetInfo(rail, sheet)?.part ?? '';
    const why = checkFormat(rail, sheet, area, given.attr);
    if (why !== null) return { why, mark };
    const look = { ...given, id: nextId(rail), sheet, part, area, given: this.#given };
    this.#add(look);
    if (given.format === undefined) return null;
    if (cellsIn(area) === 1) this.#formats.set(placeKey(part, area.top, area.left), given.format);
    // A cell's own would hide what its block is given now.
    else if (this.#formats.size > 0 || this.#blocks.length === MOST_BLOCKS) return this.settle();
    else this.#blocks.push(look);
    return null;
  }

  /** A look given down a column cell by cell is one. What values can change too keeps its order among them. */
  #add(look: Look): void {
    const { attr, to, part, area, given } = look;
    const at = this.#looks.findLastIndex(one => one.attr === attr);
    const last = this.#looks[at];
    const isFixed = isTyped(attr) && last?.given !== given;
    const goesOn =
      last?.part === part &&
      last.to === to &&
      last.area.left === area.left &&
      last.area.right === area.right &&
      last.area.bottom + 1 === area.top;
    if (last === undefined || isFixed || !(goesOn || (last.part === part && sameArea(last.area, area)))) {
      this.#looks.push(look);
    } else this.#looks[at] = goesOn ? { ...look, area: { ...area, top: last.area.top } } : look;
  }

  // ---- Putting in -------------------------------------------------------------------------------------------------------

  /** Puts in all that was gathered. */
  settle(): GatheredProblem<Mark> | null {
    const values = [...this.#values.values()];
    const looks = this.#looks.splice(0);
    this.#values.clear();
    this.#formats.clear();
    this.#blocks.length = 0;
    this.#brought = false;
    this.#given = 0;
    if (looks.length > 0) {
      this.#laid += looks.length;
      this.worked += this.#laid * ONE_LAID;
      putLooks(this.#rail, looks);
    }
    return values.length === 0 ? null : this.#putValues(values);
  }

  #putValues(values: readonly Value<Mark>[]): GatheredProblem<Mark> | null {
    const rail = this.#rail;
    const sheets = new Set(values.map(({ sheet }) => sheet));
    const read = new Set([...sheets].filter(sheet => isRead(rail, sheet, values)));
    const asked = values.filter(({ sheet }) => read.has(sheet));
    const reached = firstReached(rail, asked);
    if (reached !== null) return { why: reached.why, mark: asked[reached.at]!.mark };

    const before = copy(rail);
    const worked = putAndWorked(rail, values);
    if (!worked.ok) {
      const fails = (count: number): boolean => {
        putBack(rail, before);
        return !putAndWorked(rail, values.slice(0, count)).ok;
      };
      // What is too much to work out is not tried again and again.
      const count = worked.tooMuch ? values.length : firstCount(values.length, fails);
      const { row, col, mark } = values[count - 1]!;
      return { why: `${worked.why}. So ${cellRef(row, col)} is left as it is.`, mark };
    }
    this.worked += worked.count;
    return arrayAmong(rail, values);
  }
}

/** Whether formulas read cells of the part of a sheet where values were given. */
function isRead(rail: RailState, on: SheetKey, values: readonly Value<unknown>[]): boolean {
  if (typeof on !== 'number') return true;
  const area = { top: Number.POSITIVE_INFINITY, left: Number.POSITIVE_INFINITY, bottom: 0, right: 0 };
  for (const { sheet, row, col } of values) {
    if (sheet !== on) continue;
    area.top = Math.min(area.top, row);
    area.left = Math.min(area.left, col);
    area.bottom = Math.max(area.bottom, row);
    area.right = Math.max(area.right, col);
  }
  // Who names a table reads the rows that it took in, too.
  const grown = inOrder(rail, 'table').some(entry => entry.sheet === on && meets(entry.area, area));
  return grown || readsIndex(rail).isRead(on, area);
}

function putAndWorked(rail: RailState, values: readonly Value<unknown>[]): Recalculation {
  const entries: ValueEntry[] = [];
  for (const { key, entry, prev, id } of values) {
    if (entry) entries.push({ ...entry, id, under: prev ?? standingIn(rail, key) });
    else if (prev) putAway(rail, prev);
  }
  putValues(rail, entries);
  return recalculation(rail);
}

/** Excel reads a formula given by a macro in the older way, in which no answer fills other cells. */
function arrayAmong<Mark>(rail: RailState, values: readonly Value<Mark>[]): GatheredProblem<Mark> | null {
  const formulas = values.filter(({ value }) => value.kind === 'f');
  const arrays = formulas.length > 0 ? typedArrays(rail) : null;
  const array = formulas.find(({ sheet, row, col }) => arrays?.has(cellKey(sheet, row, col)));
  if (array === undefined) return null;
  const ref = cellRef(array.row, array.col);
  return {
    why: `The formula for ${ref} works on many cells at once. Excel works such a formula out in another way when a macro puts it in, which is not run by this app yet.`,
    mark: array.mark,
  };
}

function putLooks(rail: RailState, looks: readonly Look[]): void {
  const state = rail.ask.styled(rail);
  const values = Map.groupBy(looks, ({ attr }) => attr);
  const isMixed = (attr: FormatAttribute): boolean => new Set(values.get(attr)?.map(({ to }) => to)).size > 1;
  const mixed = new Set([...values.keys()].filter(isMixed));
  // What every cell shows already is no change, unless something else of this lot lies between.
  const needed = looks.filter(({ part, area, attr, to, given }) => {
    const isOver = mixed.has(attr) || (isTyped(attr) && given > 0);
    return isOver || blockDiffers(rail, state, part, area, attr, to);
  });
  for (const { id, sheet, part, area, attr, to, format } of needed) {
    const code = format && rail.codesMade.has(format.id) ? { code: format.code } : {};
    put(rail, { id, kind: 'format', sheet, part, area, ref: areaRef(area), attr, to, ...code });
  }
}
