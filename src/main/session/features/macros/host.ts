/**
 * The open workbook as a running macro reaches it. What the macro reads is what the rail says the cells hold now; what it
 * changes is asked as typing, formatting, emptying or a width would be, and gathered until a formula could show it.
 */

import { areasOver } from '../../../../xlsx/formula/areaindex.ts';
import { stepsTaken, together } from '../../../../xlsx/formula/budget.ts';
import { r1c1ToA1 } from '../../../../xlsx/macro/r1c1.ts';
import { shownAs } from '../../../../xlsx/macro/shown.ts';
import type {
  Direction,
  HostFormat,
  HostSheet,
  HostState,
  MacroHost,
  MacroPlace,
  MacroValue,
} from '../../../../xlsx/macro/types.ts';
import { cellNumberText, EMPTY, HostRefusal, isNum, num } from '../../../../xlsx/macro/values.ts';
import { builtinCode, EN_US } from '../../../../xlsx/numbers/numfmt.ts';
import { excelCode } from '../../../../xlsx/numbers/typedformat.ts';
import { categoryOf, meantInPercent } from '../../../../xlsx/numbers/typing.ts';
import { cellRef, cellsIn, meets, sameArea, wholeKind } from '../../../../xlsx/rail/areas.ts';
import {
  Gathered,
  type GatheredProblem,
  type GivenLook,
  type GivenValue,
} from '../../../../xlsx/rail/cells/gathered.ts';
import { isAnswer, NO_SUCH_SHEET } from '../../../../xlsx/rail/checks.ts';
import { contentAt } from '../../../../xlsx/rail/contents.ts';
import type { Rail } from '../../../../xlsx/rail/index.ts';
import { cellKey } from '../../../../xlsx/rail/kinds.ts';
import { withMerges } from '../../../../xlsx/rail/looks/joins.ts';
import { customIdFor, NUMBER_FORMATS } from '../../../../xlsx/rail/looks/numfmt.ts';
import { sameValue } from '../../../../xlsx/rail/samevalue.ts';
import { standing } from '../../../../xlsx/rail/state.ts';
import type { StyleNeed } from '../../../../xlsx/rail/types/entries.ts';
import type { AnswerValue, NumberFormat } from '../../../../xlsx/rail/types/questions.ts';
import { looksAll } from '../../../../xlsx/rail/undo.ts';
import { areaText, covers, EVERY_CELL, isOneCell, oneCell } from '../../../../xlsx/read/areas.ts';
import { firstFrom } from '../../../../xlsx/read/ordered.ts';
import type { Area, CellPlace, FileColour } from '../../../../xlsx/read/types.ts';
import { cellsAt } from '../../../sheets/cells.ts';
import { shownAnswer } from '../../byhand.ts';
import { bookCodeName, codeNameOf } from '../../codenames.ts';
import { railOf } from '../../steps.ts';
import type { SessionState, SheetKey } from '../../types.ts';
import { Jumps } from './jumps.ts';

type Place = MacroPlace | undefined;
type On = { readonly key: SheetKey; readonly part: string };

const TOO_MUCH = 'It asks more of this workbook than this app lets one run ask.';

/** How words are read that a macro or a recording puts into cells: as an American Excel reads them. */
export const US_TYPING = { currency: '$', order: 'mdy' } as const;

/** Whether a number format's American code has dollars in it that this computer would make its own money. */
export const asOwnMoney = (code: string, { options }: Pick<SessionState, 'options'>): boolean =>
  /\$/.test(code.replace(/"[^"]*"|\[[^\]]*\]|\\./g, '')) && (options.typing?.currency ?? '$') !== '$';

/**
 * What a run may ask of the workbook besides what the run itself counts, in pieces of work that take some two millionths of
 * a second each: a cell given a look, half a formula worked out. Counted, never timed, so that a run made again comes to the
 * same end.
 */
const MOST_WORK = 2_500_000;
/** What its formulas may take together, in steps of working out. */
const MOST_STEPS = 60_000_000;
/** Putting in what was gathered; a change that is made by itself. */
const ONE_SETTLED = 500;
/** A column given a width with others. */
const ONE_WIDTH = 8;
/** A formula read and put in; past a usual length, so many more letters with one piece of work. */
const ONE_FORMULA = 16;
const USUAL_LENGTH = 64;
const LETTERS_AT_ONCE = 2;
/** Joined areas that a block meets, with one piece of work. */
const JOINS_AT_ONCE = 2;
/** Emptied cells gone through with one piece of work. */
const EMPTIED_AT_ONCE = 2;
/** Rows that a look of whole rows or columns is laid over with one piece of work. */
const ROWS_AT_ONCE = 4;
/** Cells asked how they look, and lines asked whether they are hidden, with one piece of work. */
const LOOKS_AT_ONCE = 5;
const LINES_AT_ONCE = 100;

export class SessionHost implements MacroHost {
  readonly #session: SessionState;
  readonly #rail: Rail;
  readonly #gathered: Gathered<MacroPlace>;
  readonly #sheets: readonly HostSheet[];
  readonly #jumps = new Map<number, Jumps>();
  /** The stretches of rows that show on a sheet with a filter, as their first rows and their last. */
  readonly #inSight = new Map<SheetKey, { readonly tops: readonly number[]; readonly bottoms: readonly number[] }>();
  readonly #allPlain = new Map<HostState['property'], boolean>();
  #spent = 0;
  /** Blocks emptied, and whole rows and columns given a look: each is laid over all those before it. */
  #laid = 0;
  /** Cells that stand emptied: each change of values goes through them. */
  #emptied = 0;
  #steps: number;

  /** What a run's formulas take hangs on what was worked out before it: one made again has all the steps it needs. */
  constructor(session: SessionState, { again }: { readonly again: boolean }) {
    this.#session = session;
    this.#steps = again ? Number.POSITIVE_INFINITY : MOST_STEPS;
    this.#rail = railOf(session);
    this.#gathered = new Gathered(this.#rail.state, { today: session.today, locale: US_TYPING });
    const { book } = session.prep;
    this.#sheets = book.sheets.map(({ name, type, state }, index) => ({
      index,
      name,
      codeName: codeNameOf(book, index),
      hasCells: type === 'worksheet',
      hidden: state !== 'visible',
    }));
  }

  sheets(): readonly HostSheet[] {
    return this.#sheets;
  }

  bookCodeName(): string | null {
    return bookCodeName(this.#session.prep.book);
  }

  decimal(): string {
    return this.#session.options.locale.decimal;
  }

  #on(sheet: number, place?: Place): On {
    const { key, part = null } = this.#session.prep.book.sheets[sheet] ?? {};
    if (key === undefined || part === null) throw new HostRefusal(NO_SUCH_SHEET, place);
    return { key, part };
  }

  // ---- Reading ----------------------------------------------------------------------------------------------------------

  read(sheet: number, row: number, col: number): MacroValue {
    const { key, part } = this.#on(sheet);
    const given = this.#gathered.valueAt(part, row, col);
    if (given !== null && given.kind !== 'f') return macroValue(given, cellRef(row, col));
    const rail = this.#rail.state;
    const shows = given !== null || isAnswer(rail, key, part, row, col) || this.#fills(key, row, col);
    if (shows && !this.#gathered.isWorked) this.#settle();
    const content = contentAt(rail, key, row, col);
    if (content.why !== undefined) {
      throw new HostRefusal(`${content.holds}. A macro reading it is not run by this app yet.`);
    }
    if (shows) this.#asked(key, row, col, content.shown);
    return macroValue(content.shown, cellRef(row, col));
  }

  /** Whether a formula typed here fills the cell. */
  #fills(key: SheetKey, row: number, col: number): boolean {
    const cell = oneCell(row, col);
    return this.#gathered.isWorked
      ? false
      : this.#rail.spillsNow().some(({ sheet, area }) => sheet === key && meets(area, cell));
  }

  /** By hand, a formula goes on showing what it showed, which is what Excel's macro would read. */
  #asked(key: SheetKey, row: number, col: number, now: AnswerValue): void {
    const session = this.#session;
    if (session.hand === null) return;
    const shown = shownAnswer(session, this.#rail, key, row, col);
    if (shown !== null && sameValue(plainly(shown), plainly(now))) return;
    throw new HostRefusal(
      `${cellRef(row, col)} waits to be worked out, and a macro reading it is not run by this app yet. Have formulas worked out first (F9).`,
    );
  }

  shows(sheet: number, row: number, col: number): 'number' | 'date' | 'money' {
    const { key, part } = this.#on(sheet);
    if (this.#gathered.givesFormat(part, row, col)) this.#settle();
    return shownAs(this.#rail.numberFormatAt(key, row, col).code, this.#session.options.typing?.currency ?? '$');
  }

  jump(sheet: number, from: CellPlace, direction: Direction): CellPlace {
    this.#on(sheet);
    const passed = (lines: number): void => this.#spend(lines / LINES_AT_ONCE);
    return this.#jumpsOn(sheet)?.from(from, direction, passed) ?? from;
  }

  #jumpsOn(sheet: number): Jumps | null {
    const known = this.#jumps.get(sheet);
    if (known) return known;
    const cells = cellsAt(this.#session.prep, sheet);
    if (cells === null) return null;
    const made = new Jumps(() => cells.jumps);
    this.#jumps.set(sheet, made);
    return made;
  }

  /** Joined cells can draw in others, one after another, over the whole sheet. */
  joined(sheet: number, area: Area): Area {
    const { part } = this.#on(sheet);
    const whole = withMerges(this.#rail.state, part, area);
    if (!sameArea(whole, area)) this.#spend(areasOver(this.#rail.mergesOf(part), whole).length / JOINS_AT_ONCE);
    return whole;
  }

  /** A joined area that lies in a block with some of its cells alone. */
  #cutJoin(part: string, area: Area): Area | null {
    const met = areasOver(this.#rail.mergesOf(part), area);
    this.#spend(met.length / JOINS_AT_ONCE);
    return met.find(one => !covers(area, one)) ?? null;
  }

  // ---- Changing ---------------------------------------------------------------------------------------------------------

  /** Excel changes only what shows of a list with a filter, though not in every way. */
  #shown({ key }: On, { top, bottom }: Pick<Area, 'top' | 'bottom'>, place: MacroPlace): void {
    let seen = this.#inSight.get(key);
    if (seen === undefined) {
      const pieces = this.#rail.shownPieces(key, EVERY_CELL);
      seen = { tops: pieces.map(piece => piece.top), bottoms: pieces.map(piece => piece.bottom) };
      this.#inSight.set(key, seen);
    }
    const last = seen.bottoms[firstFrom(seen.tops, top + 1) - 1] ?? 0;
    if (bottom <= last) return;
    throw new HostRefusal('A macro changing rows that a sift keeps out of sight is not run by this app yet.', place);
  }

  write(sheet: number, row: number, col: number, value: MacroValue, how: 'value' | 'r1c1', place: MacroPlace): void {
    const on = this.#on(sheet, place);
    const { key, part } = on;
    this.#shown(on, { top: row, bottom: row }, place);
    const given = givenFor(value, row, col, how, place);
    const why = unsure(given, this.#gathered.numberFormatAt(key, part, row, col).code);
    if (why !== null)
      throw new HostRefusal(`A macro giving ${cellRef(row, col)} ${why} is not run by this app yet.`, place);
    if (given.input?.startsWith('=')) {
      this.#spend(ONE_FORMULA + Math.max(0, given.input.length - USUAL_LENGTH) / LETTERS_AT_ONCE);
      this.#session.handNote?.entered.add(cellKey(key, row, col));
    }
    this.#stands(this.#worked(() => this.#gathered.value(key, row, col, given, place)));
    this.#jumpsOn(sheet)?.note(row, col, given.input !== '');
  }

  format(sheet: number, area: Area, change: HostFormat, place: MacroPlace): void {
    const on = this.#on(sheet, place);
    const { key } = on;
    const look = this.#lookOf(change, place);
    // Whole columns are formatted as columns, whatever a filter shows of them.
    if (wholeKind(area) !== 'cols') this.#shown(on, area, place);
    if (wholeKind(area) === null) {
      this.#spend(cellsIn(area));
      this.#stands(this.#worked(() => this.#gathered.look(key, area, look, place)));
      return;
    }
    const { rows } = this.#session.prep.reader.sheet(sheet) ?? { rows: [] };
    this.#spend((++this.#laid * rows.length) / ROWS_AT_ONCE);
    this.#alone(place, () => this.#rail.format(key, area, look.attr, look.to, { isExact: true }));
  }

  #lookOf({ property, value }: HostFormat, place: MacroPlace): GivenLook {
    if (property !== 'numFmtCode') return { attr: property, to: value };
    const format = this.#numberFormat(value, place);
    return { attr: 'numFmt', to: format.id, format };
  }

  /** An American code, whatever the computer's settings. */
  #numberFormat(asked: string, place: MacroPlace): NumberFormat {
    const read = excelCode(asked, { builtins: EN_US.builtins, currency: '$' });
    if (!read.ok) throw new HostRefusal(read.why, place);
    if (asOwnMoney(asked, this.#session)) {
      throw new HostRefusal(
        "A macro giving cells an amount of dollars, where this computer's money is another, is not run by this app yet.",
        place,
      );
    }
    const { code, builtin } = read;
    if (builtin === null) return { id: customIdFor(this.#rail.state, code), code };
    if (!NUMBER_FORMATS.has(builtin)) {
      throw new HostRefusal(
        "That code is one of Excel's own accounting formats, which this app does not write yet.",
        place,
      );
    }
    return { id: builtin, code: builtinCode(builtin, this.#session.options.locale) };
  }

  clear(sheet: number, area: Area, place: MacroPlace): void {
    const on = this.#on(sheet, place);
    const { key, part } = on;
    this.#shown(on, area, place);
    if (this.#rail.linksNow(key).some(link => link.area !== null && meets(link.area, area))) {
      throw new HostRefusal('A macro emptying cells that have a link is not run by this app yet.', place);
    }
    const cut = this.#cutJoin(part, area);
    if (cut !== null) {
      throw new HostRefusal(`${areaText(cut)} is a merged area, and Excel does not empty a part of one.`, place);
    }
    if (isOneCell(area)) {
      this.write(sheet, area.top, area.left, EMPTY, 'value', place);
      return;
    }
    this.#alone(place, () => {
      const answer = this.#rail.clear(key, area);
      this.#emptied = this.#rail.state.ask.clearedNow(this.#rail.state).size;
      if (answer.ok && answer.changed) this.#spend(++this.#laid + this.#emptied / EMPTIED_AT_ONCE);
      return answer;
    });
    this.#jumpsOn(sheet)?.emptied(area);
  }

  width(sheet: number, from: number, to: number, chars: number, place: MacroPlace): void {
    const { key } = this.#on(sheet, place);
    this.#spend((to - from) * ONE_WIDTH);
    this.#alone(place, () => this.#rail.widths(key, from, to, chars));
  }

  unless(sheet: number, area: Area, { property }: HostState): void {
    const { key, part } = this.#on(sheet);
    if (property === 'merged') {
      const [merged] = areasOver(this.#rail.mergesOf(part), area);
      if (merged === undefined) return;
      throw new HostRefusal(
        `${areaText(merged)} is a merged area, and a macro separating it is not run by this app yet.`,
      );
    }
    this.#settle();
    const passed = (cells: number): void => this.#spend(cells / LOOKS_AT_ONCE);
    const isSuch = (need: StyleNeed): boolean => isPlain(this.#rail, need, property);
    if (this.#isAllPlain(property) || looksAll(this.#rail.state, key, area, isSuch, passed)) return;
    throw new HostRefusal(
      property === 'rotation' || property === 'indent' || property === 'addIndent' || property === 'readingOrder'
        ? `A macro changing how text is turned or set in (${property}) is not run by this app yet.`
        : 'A macro changing a colour that is lightened, darkened or part of a pattern is not run by this app yet.',
    );
  }

  /** Whether no look in the workbook is other than plain in a property: then no cell has to be asked. */
  #isAllPlain(property: HostState['property']): boolean {
    const known = this.#allPlain.get(property);
    if (known !== undefined) return known;
    const { reader, state } = this.#rail;
    // A macro turns no text and sets none in; a person may have before it.
    const isGiven = standing(state, 'format').some(({ attr }) => attr === 'look' || attr === property);
    const isPlainAll = !isGiven && reader.styles.xfs.every((_, base) => isPlain(this.#rail, { base }, property));
    this.#allPlain.set(property, isPlainAll);
    return isPlainAll;
  }

  settle(): void {
    this.#settle();
  }

  // ---- Putting in -------------------------------------------------------------------------------------------------------

  #settle(): void {
    if (this.#gathered.isEmpty) return;
    this.#spend(ONE_SETTLED + this.#emptied / EMPTIED_AT_ONCE);
    this.#stands(this.#worked(() => this.#gathered.settle()));
  }

  /** Does what may have formulas worked out, for no longer than the run has left for them. */
  #worked<T>(change: () => T): T {
    const before = stepsTaken();
    const tooMuch = (): never => {
      throw new HostRefusal(TOO_MUCH);
    };
    try {
      return together(change, tooMuch, this.#steps);
    } finally {
      this.#steps -= stepsTaken() - before;
    }
  }

  /** A change that is not gathered. */
  #alone(place: MacroPlace, change: () => { readonly ok: boolean; readonly why?: string }): void {
    this.#settle();
    this.#spend(ONE_SETTLED);
    const answer = this.#worked(change);
    if (!answer.ok) throw new HostRefusal(answer.why ?? 'That could not be done.', place);
  }

  #spend(count: number): void {
    this.#spent += count;
    if (this.#spent + 2 * this.#gathered.worked > MOST_WORK) {
      throw new HostRefusal(TOO_MUCH);
    }
  }

  #stands(problem: GatheredProblem<MacroPlace> | null): void {
    if (problem !== null) throw new HostRefusal(problem.why || 'That could not be done.', problem.mark);
  }
}

// ---- Values -------------------------------------------------------------------------------------------------------------

/** A cell's value as a macro has it. */
function macroValue(value: AnswerValue, ref: string): MacroValue {
  switch (value.kind) {
    case 'blank':
      return EMPTY;
    case 'n':
      return num(value.v, 'Double', true);
    case 'e':
      throw new HostRefusal(
        `${ref} holds the error ${value.v}. A macro reading an error value is not run by this app yet.`,
      );
    default:
      return value.v;
  }
}

const plainly = ({ kind, v }: AnswerValue): unknown => ({ kind, v });

function givenFor(value: MacroValue, row: number, col: number, how: 'value' | 'r1c1', place: MacroPlace): GivenValue {
  if (value === EMPTY || value === '') return { input: '' };
  if (typeof value === 'boolean') return { copied: { kind: 'b', v: value } };
  if (typeof value === 'string') {
    if (how !== 'r1c1' || !value.startsWith('=') || value.length === 1) return { input: value };
    const formula = r1c1ToA1(value, row, col);
    if (formula !== null) return { input: formula };
    throw new HostRefusal(`The formula ${value} names cells in a way this app does not read yet.`, place);
  }
  if (!isNum(value)) throw new HostRefusal('A value of that kind cannot go in a cell yet.', place);
  const { v } = value;
  if (!Number.isFinite(v)) throw new HostRefusal('A number that is not a number cannot go in a cell.', place);
  const spelt = cellNumberText(v);
  return { copied: { kind: 'n', v: v === 0 ? 0 : v, ...(spelt === null || v === 0 ? {} : { spelt }) } };
}

/** What Excel makes of a value by the cell's number format, where that is not known for a macro's. */
function unsure({ input, copied }: GivenValue, code: string): string | null {
  if (copied !== undefined) {
    return categoryOf(code) === 'text' ? 'a number or a truth value, while it keeps all as text,' : null;
  }
  return input !== undefined && meantInPercent(input, code) !== input
    ? 'a number in words, while it shows per cents,'
    : null;
}

// ---- Looks --------------------------------------------------------------------------------------------------------------

const isTinted = (colour: FileColour | null | undefined): boolean => (colour?.tint ?? 0) !== 0;

/** Whether a look is as recorded macros say it of cells that nobody did anything to. */
function isPlain({ reader }: Rail, need: StyleNeed, property: HostState['property']): boolean {
  const { xfs, fonts, fills } = reader.styles;
  const format = xfs[need.base] ?? xfs[0]!;
  const { alignment } = format;
  const fill = fills[format.fillId] ?? null;
  // A colour given here is plain.
  const ownFill = need.fill ?? null;
  switch (property) {
    case 'rotation':
    case 'indent':
      return (need.align?.[property] ?? alignment?.[property] ?? 0) === 0;
    case 'addIndent':
      return alignment?.justifyLastLine !== true;
    case 'readingOrder':
      return (alignment?.readingOrder ?? 0) === 0;
    case 'fontTint':
      return need.font?.color != null || !isTinted(fonts[format.fontId]?.color);
    case 'fillTint':
      return ownFill !== null || !isTinted(fill?.fg);
    case 'patternTint':
      return ownFill !== null || !isTinted(fill?.bg);
    case 'fillPattern':
      return ownFill === null ? fill?.type === 'solid' : ownFill !== 'none';
    case 'patternColor':
      return ownFill !== null || fill?.bg == null || fill.bg.indexed === 64 || fill.bg.auto === 1;
    default:
      return true;
  }
}
