/**
 * What Excel's fill handle puts into the cells that a block is dragged over by its corner. The block is extended one line
 * at a time, each from its own starting cells: one number is copied, two go on along their line, dates, names of months
 * and days, quarters and text that ends in a number go on as series, and everything else is copied in turn.
 */
import { parseFormula } from '../formula/references.ts';
import { columnsAlong } from '../formula/structured.ts';
import { calendarDay } from '../numbers/drawdate.ts';
import type { PlainCellValue, Today } from '../numbers/types.ts';
import type { CellPlace } from '../read/types.ts';
import { translateFormula } from '../write/refshift.ts';

export type FillValue = PlainCellValue | { readonly kind: 'f'; readonly text: string };

export type FillStart = CellPlace & {
  /** A formula as the file writes it. */
  readonly value: FillValue;
  /** What the cell's number format shows. */
  readonly date: boolean;
  readonly time: boolean;
  /** Of a date its month and year alone. */
  readonly months?: boolean;
};

type FilledCell = {
  readonly value: FillValue;
  /** The starting cell whose look it takes. */
  readonly from: number;
};

/**
 * How a line with one starting cell goes on: a number is copied ("copy") or counts up ("step"); "same" copies every
 * start as it is, since the cells beside each other are a series of their own.
 */
export type Lone = 'copy' | 'step' | 'same';

// ---- One line ---------------------------------------------------------------------------------------------------------------

type FillOptions = {
  readonly lone?: Lone;
  /** As with Ctrl held: a number that would be copied counts up, and everything else is copied. */
  readonly turned?: boolean;
  /** The workbook counts its days from 1904. */
  readonly date1904?: boolean;
  /** The columns of a table, by its name in small letters. */
  readonly columnsOf?: (table: string) => readonly string[] | undefined;
};

/** The new cells of one line. `starts` stand in the order the fill goes; `at` is the place of each new cell. */
export function extendLine(
  starts: readonly FillStart[],
  count: number,
  at: (i: number) => CellPlace,
  { lone: usual = 'copy', turned = false, date1904 = false, columnsOf }: FillOptions = {},
): readonly FilledCell[] {
  const since = date1904 ? DAYS_TO_1904 : 0;
  const lone = turned ? turnedOf(starts, usual) : usual;
  const next = lone === 'same' || count < 1 ? null : seriesOf(starts, lone, wayOf(starts[0], at), since);
  return Array.from({ length: Math.max(0, count) }, (_, i) => {
    const from = i % starts.length;
    return { value: next?.(i) ?? copied(starts[from] as FillStart, at(i), columnsOf), from };
  });
}

function turnedOf([start, ...more]: readonly FillStart[], lone: Lone): Lone {
  const isCopied = more.length === 0 && lone !== 'step' && start?.value.kind === 'n' && !start.date && !start.time;
  return isCopied ? 'step' : 'same';
}

/** A lone start counts down where it is dragged up or to the left. */
function wayOf(start: FillStart | undefined, at: (i: number) => CellPlace): 1 | -1 {
  const first = at(0);
  return start !== undefined && (first.row < start.row || first.col < start.col) ? -1 : 1;
}

function copied({ value, row, col }: FillStart, to: CellPlace, columnsOf: FillOptions['columnsOf']): FillValue {
  if (value.kind !== 'f') return value;
  const { text, bad } = translateFormula(value.text, to.row - row, to.col - col);
  return bad ? value : { ...value, text: alongTables(text, to.col - col, columnsOf) };
}

/** Filled across, a column of a table is followed by the next one; copied, it stays. */
function alongTables(text: string, by: number, columnsOf: FillOptions['columnsOf']): string {
  if (by === 0 || columnsOf === undefined || !text.includes('[')) return text;
  let [made, upTo] = ['', 0];
  for (const { table, spec, at } of parseFormula(text).tables) {
    const columns = table === null ? undefined : columnsOf(table.toLowerCase());
    if (columns === undefined) continue;
    made += text.slice(upTo, at) + columnsAlong({ columns }, spec, by);
    upTo = at + spec.length;
  }
  return made + text.slice(upTo);
}

type Series = (i: number) => FillValue | null;

/** How the starting cells go on; null where they are copied. */
function seriesOf(starts: readonly FillStart[], lone: Lone, way: 1 | -1, since: number): Series | null {
  const values = starts.map(({ value }) => value);
  const numbers = values.flatMap(value => (value.kind === 'n' ? [value.v] : []));
  if (numbers.length === starts.length) return numberSeries(starts, numbers, lone, way, since);
  const texts = values.flatMap(value => (value.kind === 's' ? [value.v] : []));
  if (texts.length === starts.length) {
    const series = textSeries(texts, way);
    return series && (i => ({ kind: 's', v: series(i) }));
  }
  if (starts.length < 2) return null;
  // A number among other things counts up by one each time round.
  return i => {
    const value = values[i % values.length] as FillValue;
    return value.kind === 'n' ? { kind: 'n', v: value.v + Math.floor(i / values.length) + 1 } : null;
  };
}

// ---- Numbers, dates and times -------------------------------------------------------------------------------------------------

/** To the 15 digits that Excel keeps. */
const inDigits = (v: number): FillValue => ({ kind: 'n', v: Number(v.toPrecision(15)) });

/** `since`: how many days after 1900 the workbook begins to count. */
function numberSeries(
  starts: readonly FillStart[],
  numbers: readonly number[],
  lone: Lone,
  way: 1 | -1,
  since: number,
): Series {
  const [{ date, time, months: byMonths }] = starts as [FillStart];
  const [first] = numbers as [number];
  const monthly =
    (step: number): Series =>
    i => ({ kind: 'n', v: monthsOn(numbers, since, step * (i + 1)) });
  if (numbers.length === 1) {
    if (byMonths) return monthly(way);
    const step = date ? 1 : time ? 1 / 24 : lone === 'step' ? 1 : 0;
    return i => inDigits(first + way * step * (i + 1));
  }
  const months = starts.every(start => start.date) ? monthStep(numbers.map(day => day + since)) : null;
  if (months !== null) return monthly(months);
  const { a, b } = line(numbers);
  return i => inDigits(a + b * (numbers.length + i));
}

/** The best-fit line through the values at 0, 1, 2 … */
function line(ys: readonly number[]): { readonly a: number; readonly b: number } {
  const middle = (ys.length - 1) / 2;
  const mean = ys.reduce((sum, y) => sum + y, 0) / ys.length;
  let across = 0;
  let along = 0;
  for (const [x, y] of ys.entries()) {
    across += (x - middle) * (y - mean);
    along += (x - middle) ** 2;
  }
  const b = along === 0 ? 0 : across / along;
  return { a: mean - b * middle, b };
}

/**
 * The months between whole dates that stand evenly apart, on one day of the month or each on its last; null for any others.
 */
function monthStep(serials: readonly number[]): number | null {
  if (!serials.every(Number.isInteger)) return null;
  const dates = serials.map(dateOf);
  const months = dates.map(({ y, m }) => y * 12 + m);
  const step = (months[1] as number) - (months[0] as number);
  const even = months.every((month, at) => at === 0 || month - (months[at - 1] as number) === step);
  return step !== 0 && even && (dates.every(({ d }) => d === dates[0]?.d) || dates.every(isMonthsEnd)) ? step : null;
}

/** The last of some dates so many months on: the last day of its month, where each of them is that. */
function monthsOn(serials: readonly number[], since: number, months: number): number {
  const last = (serials.at(-1) as number) + since;
  const isEnd = serials.every(serial => isMonthsEnd(dateOf(serial + since)));
  return addMonths(last, months, isEnd) - since;
}

const DAY = 86_400_000;
/** What 1 January 1904 is where days are counted from 1900. */
const DAYS_TO_1904 = 1462;
/** 31 December 1899, the day before serial 1. */
const BEFORE_FIRST = Date.UTC(1899, 11, 31);
/** 29 February 1900, which Excel counts and no calendar has. */
const NO_SUCH_DAY = 60;

const dateOf = (serial: number): Today => calendarDay(Math.floor(serial));

function serialOf({ y, m, d }: Today): number {
  if (y === 1900 && m === 2 && d === 29) return NO_SUCH_DAY;
  const days = Math.round((Date.UTC(y, m - 1, d) - BEFORE_FIRST) / DAY);
  return days >= NO_SUCH_DAY ? days + 1 : days;
}

const lastDayOf = ({ y, m }: Pick<Today, 'y' | 'm'>): number =>
  y === 1900 && m === 2 ? 29 : new Date(Date.UTC(y, m, 0)).getUTCDate();

const isMonthsEnd = (date: Today): boolean => date.d === lastDayOf(date);

/** The same day some months later, or the month's last day where it is shorter, or that is wanted. */
function addMonths(serial: number, months: number, isEnd: boolean): number {
  const { y, m, d } = dateOf(serial);
  const month = y * 12 + (m - 1) + months;
  const [year, of] = [Math.floor(month / 12), (((month % 12) + 12) % 12) + 1];
  const last = lastDayOf({ y: year, m: of });
  return serialOf({ y: year, m: of, d: isEnd ? last : Math.min(d, last) }) + (serial - Math.floor(serial));
}

// ---- Text -----------------------------------------------------------------------------------------------------------------------

/** In the order they are tried: "May" is first of all a short name. */
const LISTS: readonly (readonly string[])[] = [
  ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'],
  [
    ...['January', 'February', 'March', 'April', 'May', 'June'],
    ...['July', 'August', 'September', 'October', 'November', 'December'],
  ],
  ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'],
  ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'],
];

const placeIn = (list: readonly string[], text: string): number => {
  const wanted = text.trim().toLowerCase();
  return list.findIndex(item => item.toLowerCase() === wanted);
};

/** The first list that holds every text, and where each stands in it. */
function listOf(texts: readonly string[]): { readonly list: readonly string[]; readonly at: readonly number[] } | null {
  for (const list of LISTS) {
    const at = texts.map(text => placeIn(list, text));
    if (!at.includes(-1)) return { list, at };
  }
  return null;
}

/** Where texts stand in the first list of months or weekdays that holds them all; null where none does. */
export const listPlaces = (texts: readonly string[]): readonly number[] | null => listOf(texts)?.at ?? null;

const QUARTER = /^((?:q|qtr|quarter)\s*)([1-4])$/i;
const QUARTER_WORDS = /^([1-4])(st|nd|rd|th)(\s+quarter)$/i;

/** The whole of what a pattern finds in each text; null when one does not fit it. */
function matched(texts: readonly string[], pattern: RegExp): readonly (readonly string[])[] | null {
  const found = texts.map(text => pattern.exec(text));
  return found.includes(null) ? null : (found as RegExpExecArray[]);
}

type Numbered = { readonly before: string; readonly digits: string; readonly after: string };

const isDigit = (text: string, at: number): boolean => text.charCodeAt(at) >= 48 && text.charCodeAt(at) <= 57;

/** A text round its last number; null for a text without one. */
function numbered(text: string): Numbered | null {
  let end = text.length;
  while (end > 0 && !isDigit(text, end - 1)) end--;
  let start = end;
  while (start > 0 && isDigit(text, start - 1)) start--;
  return start === end
    ? null
    : { before: text.slice(0, start), digits: text.slice(start, end), after: text.slice(end) };
}

/** Texts with the same words round their numbers; null for any others. */
function alike(texts: readonly string[]): readonly Numbered[] | null {
  const found = texts.map(numbered);
  const first = found[0] ?? null;
  const same = found.every(one => one !== null && one.before === first?.before && one.after === first.after);
  return same ? (found as Numbered[]) : null;
}

const round = (place: number, length: number): number => ((place % length) + length) % length;

/** One on for a lone start; else what the second is on from the first. */
const stepOf = (places: readonly number[], way: 1 | -1): number =>
  places.length === 1 ? way : (places[1] as number) - (places[0] as number);

const isUpper = (text: string): boolean => text === text.toUpperCase() && text !== text.toLowerCase();

function textSeries(texts: readonly string[], way: 1 | -1): ((i: number) => string) | null {
  const words = matched(texts, QUARTER_WORDS);
  if (words) {
    const [, last, ending = '', rest = ''] = words.at(-1) as readonly string[];
    const step = stepOf(
      words.map(([, digit]) => Number(digit)),
      way,
    );
    return i => {
      const digit = round(Number(last) - 1 + step * (i + 1), 4) + 1;
      return `${digit}${ordinalLike(ending, BigInt(digit))}${rest}`;
    };
  }
  const quarters = matched(texts, QUARTER);
  if (quarters) {
    const [, word, last] = quarters.at(-1) as readonly string[];
    const step = stepOf(
      quarters.map(([, , digit]) => Number(digit)),
      way,
    );
    return i => `${word}${round(Number(last) - 1 + step * (i + 1), 4) + 1}`;
  }
  const items = listOf(texts);
  if (items) {
    const { list, at } = items;
    const last = texts.at(-1) as string;
    const step = stepOf(at, way);
    return i => {
      const item = list[round((at.at(-1) as number) + step * (i + 1), list.length)] as string;
      return isUpper(last) ? item.toUpperCase() : last === last.toLowerCase() ? item.toLowerCase() : item;
    };
  }
  const ended = alike(texts);
  return ended && numberedSeries(ended, way);
}

/** An ending is a word's: "1st", but not "1store". */
const ORDINAL = /^(?:st|nd|rd|th)(?!\p{L})/iu;

function numberedSeries(starts: readonly Numbered[], way: 1 | -1): (i: number) => string {
  const [{ before, digits, after }] = starts as [Numbered];
  const next = wholeLine(
    starts.map(start => BigInt(start.digits)),
    way,
  );
  const ending = ORDINAL.exec(after)?.[0] ?? '';
  return i => {
    const number = next(i);
    const size = number < 0n ? -number : number;
    const sign = number < 0n ? '-' : '';
    const written = String(size).padStart(digits.length, '0');
    return `${before}${sign}${written}${ending && ordinalLike(ending, size)}${after.slice(ending.length)}`;
  };
}

/** The best-fit line in whole numbers of any length, rounded to the nearest, a half up. */
function wholeLine(ys: readonly bigint[], way: 1 | -1): (i: number) => bigint {
  const count = BigInt(ys.length);
  if (ys.length === 1) return i => (ys[0] as bigint) + BigInt(way * (i + 1));
  // Places are counted in halves from the middle, so that they are whole.
  const place = (x: number): bigint => BigInt(2 * x) - (count - 1n);
  let sum = 0n;
  let across = 0n;
  let along = 0n;
  for (const [x, y] of ys.entries()) {
    sum += y;
    across += place(x) * y;
    along += place(x) ** 2n;
  }
  const under = count * along;
  return i => {
    const over = sum * along + across * place(ys.length + i) * count;
    const twice = 2n * over + under;
    const whole = twice / (2n * under);
    return twice < 0n && twice % (2n * under) !== 0n ? whole - 1n : whole;
  };
}

/** The ending of an ordinal number, in capitals where the one written is. */
function ordinalLike(ending: string, number: bigint): string {
  const teen = number % 100n >= 11n && number % 100n <= 13n;
  const own = teen ? 'th' : (['th', 'st', 'nd', 'rd'][Number(number % 10n)] ?? 'th');
  return isUpper(ending) ? own.toUpperCase() : own;
}

// ---- Across the fill --------------------------------------------------------------------------------------------------------------

/** Whether cells beside each other are a series of their own, so that each line copies its one start. */
export function formsSeries(values: readonly FillValue[]): boolean {
  if (values.length < 2) return false;
  if (values.every(({ kind }) => kind === 'n')) return true;
  const texts = values.flatMap(value => (value.kind === 's' ? [value.v] : []));
  if (texts.length < values.length) return false;
  return [matched(texts, QUARTER), matched(texts, QUARTER_WORDS), listOf(texts), alike(texts)].some(Boolean);
}

/** What a number format shows, by its code. */
export function dateOrTime(code: string): Required<Pick<FillStart, 'date' | 'time' | 'months'>> {
  // Hours, minutes and seconds that go on past a day are written in brackets, as colours and languages are.
  const bare = code.replace(/"[^"]*"|\\[\s\S]|\[(?!(?:h+|m+|s+)\])[^\]]*\]/gi, '');
  const [first = ''] = bare.split(';');
  const time = /[hs]|\[m/i.test(first);
  const months = /m/i.test(first) && /y/i.test(first) && !/d/i.test(first) && !time;
  return { date: /[dy]/i.test(first) || (/m/i.test(first) && !time), time, months };
}
