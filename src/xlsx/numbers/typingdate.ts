/**
 * Typed dates and times as Excel reads them: the serial they stand for and the built-in format the reading takes.
 *
 * The readings are Excel's, not a calendar's: "1/2" is a day of this year, "1/13" is January 2013, "Oct 24" is a month
 * of 2024 while "24 Oct" is a day, and "10:61" is 11:01.
 */
import type { DateOrder, DateReading, TimeReading, Today } from './types.ts';

const DAY_MS = 86_400_000;
const DAY_SECONDS = 86_400;

const MONTH_NAMES = [
  'january',
  'february',
  'march',
  'april',
  'may',
  'june',
  'july',
  'august',
  'september',
  'october',
  'november',
  'december',
];

const MONTH_WORDS: ReadonlyMap<string, number> = new Map([
  ...MONTH_NAMES.flatMap((name, at): [string, number][] => [
    [name, at + 1],
    [name.slice(0, 3), at + 1],
  ]),
  ['sept', 9],
]);

type DateOptions = {
  readonly today: Today;
  readonly date1904?: boolean | undefined;
  readonly order?: DateOrder | undefined;
  /** The computer writes points between a date's numbers. */
  readonly points?: boolean | undefined;
  /** Only a date with all three numbers counts. */
  readonly withYear?: boolean | undefined;
};

// ---------------------------------------------------------------- serials

/** February 1900 has the 29th that Excel counts although it never was. */
function daysIn(year: number, month: number): number {
  if (year === 1900 && month === 2) return 29;
  return new Date(Date.UTC(year, month, 0)).getUTCDate();
}

/** The serial of a calendar date, or null when Excel could not hold it. */
export function serialOf(year: number, month: number, day: number, date1904 = false): number | null {
  if (!(year >= 1900 && year <= 9999 && month >= 1 && month <= 12)) return null;
  if (!(day >= 1 && day <= daysIn(year, month))) return null;
  const neverWas = year === 1900 && month === 2 && day === 29;
  const days = (from: number) => (Date.UTC(year, month - 1, day) - from) / DAY_MS;
  if (date1904) {
    const serial = neverWas ? -1 : days(Date.UTC(1904, 0, 1));
    return serial < 0 ? null : serial;
  }
  if (neverWas) return 60;
  return days(Date.UTC(1899, 11, 30)) - (year === 1900 && month <= 2 ? 1 : 0);
}

/** A year as typed: two digits are 1930 to 2029. */
function yearOf(text: string): number | null {
  if (!/^(?:\d{1,2}|\d{4})$/.test(text)) return null;
  const year = Number(text);
  return text.length === 4 ? year : year < 30 ? 2000 + year : 1900 + year;
}

function monthOf(word: string): number | null {
  return MONTH_WORDS.get(word.toLowerCase()) ?? null;
}

// ---------------------------------------------------------------- times

const CLOCK = /^(\d{1,4}):(?:(\d{0,2})|(\d{1,2}):(\d{1,2})(\.\d+)?)(?:\s([ap])m?)?$/i;
const HOUR_ONLY = /^(\d{1,4})\s([ap])m?$/i;
const MINUTES_AND_PARTS = /^(\d{1,2}):(\d{1,2})(\.\d+)$/;

export function timeOf(text: string): TimeReading | null {
  const parts = MINUTES_AND_PARTS.exec(text);
  if (parts) return timeReading({ minutes: parts[1], seconds: parts[2], part: parts[3], parts: true });
  const hour = HOUR_ONLY.exec(text);
  if (hour) return timeReading({ hours: hour[1], half: hour[2] });
  const clock = CLOCK.exec(text);
  if (!clock) return null;
  return timeReading({
    hours: clock[1],
    minutes: clock[2] ?? clock[3],
    seconds: clock[4],
    part: clock[5],
    half: clock[6],
  });
}

type TimePieces = {
  readonly hours?: string | undefined;
  readonly minutes?: string | undefined;
  readonly seconds?: string | undefined;
  /** ".5" */
  readonly part?: string | undefined;
  /** "a" or "p" in either case. */
  readonly half?: string | undefined;
  /** Typed as minutes, seconds and a part. */
  readonly parts?: boolean;
};

function timeReading(typed: TimePieces): TimeReading | null {
  let hours = Number(typed.hours ?? 0);
  const minutes = Number(typed.minutes || 0);
  const seconds = Number(typed.seconds ?? 0);
  const half = typed.half?.toLowerCase();
  if (half !== undefined) {
    if (hours > 12) return null;
    hours = (hours % 12) + (half === 'p' ? 12 : 0);
  }
  const fraction = (hours * 3600 + minutes * 60 + seconds + Number(typed.part ?? 0)) / DAY_SECONDS;
  const overflow = minutes >= 60 || seconds >= 60;
  return { fraction, fmt: overflow ? 0 : timeFormat(typed, hours), overflow };
}

function timeFormat({ seconds, part, half, parts }: TimePieces, hours: number): number {
  if (part !== undefined || parts) return 47;
  if (half !== undefined) return seconds === undefined ? 18 : 19;
  if (hours >= 24) return 46;
  return seconds === undefined ? 20 : 21;
}

// ---------------------------------------------------------------- dates

const NAMED_WITH_TIME = /^(.*\S)\s+(\d{1,2}:\d{1,2}(?::\d{1,2}(?:\.\d+)?)?(?:\s*[ap]m?)?)$/is;

/** "24.10.2026", "24. 10. 2026", "2026. 10. 24.", "24.10.2026 г.": three numbers always, since "24.10" is a number. */
const WITH_POINTS = /^(\d{1,4})\.\s?(\d{1,2})\.\s?(\d{1,4})(?:\.|\sг\.)?(?=\s|$)/;

export function dateOf(text: string, options: DateOptions): DateReading | null {
  const typed = options.points ? text.replace(WITH_POINTS, '$1/$2/$3') : text;
  return (
    numericDateAndTime(typed, options) ??
    namedDateAndTime(typed, options) ??
    numericDate(typed, options) ??
    namedDate(typed, options)
  );
}

function numericDateAndTime(text: string, options: DateOptions): DateReading | null {
  const space = text.indexOf(' ');
  if (space < 0 || !/^\d/.test(text) || !/\d:/.test(text.slice(space + 1))) return null;
  const date = numericDate(text.slice(0, space), { ...options, withYear: true });
  const time = date && timeOf(text.slice(space + 1));
  if (!date || !time) return null;
  return { value: date.value + time.fraction, fmt: time.overflow || time.fraction >= 1 ? 0 : 22 };
}

function namedDateAndTime(text: string, options: DateOptions): DateReading | null {
  const found = NAMED_WITH_TIME.exec(text);
  if (!found || !/\p{L}/u.test(found[1]!)) return null;
  const date = namedDate(found[1]!, options);
  if (date?.fmt !== 15) return null;
  const time = timeOf(found[2]!);
  if (!time || time.overflow || time.fraction >= 1) return null;
  return { value: date.value + time.fraction, fmt: 'unasked' };
}

/** "24/10/2026", "2026-10-24", "24/10", "10/2026". */
function numericDate(text: string, { today, date1904, order, withYear }: DateOptions): DateReading | null {
  const found = /^(\d+)\s?([/-])\s?(\d+)(?:\s?\2\s?(\d+))?$/.exec(text);
  if (!found) return null;
  const [first, second, third] = [found[1]!, found[3]!, found[4]];
  const monthFirst = order === 'mdy';
  if (third !== undefined) {
    const [y, m, d] =
      first.length === 4 ? [first, second, third] : monthFirst ? [third, first, second] : [third, second, first];
    const year = yearOf(y);
    return year === null ? null : dated(serialOf(year, Number(m), Number(d), date1904), 14);
  }
  if (withYear) return null;
  if (first.length <= 2 && second.length <= 2) {
    const [day, month] = monthFirst ? [second, first] : [first, second];
    const thisYear = dated(serialOf(today.y, Number(month), Number(day), date1904), 16);
    if (thisYear) return thisYear;
  }
  const year = Number(second) > 12 ? yearOf(second) : null;
  return year === null ? null : dated(serialOf(year, Number(first), 1, date1904), 17);
}

/** "24-Oct-2026", "Oct 2026", "24 Oct"; where the month comes first also "October 24, 2026" and "Oct 24". */
function namedDate(text: string, { today, date1904, order }: DateOptions): DateReading | null {
  const pieces = text.split(/[ /-]/);
  const [first, second, third] = pieces as [string, string, string];
  const isDay = /^\d{1,2}$/.test(first);
  if (pieces.length === 3 && order === 'mdy' && /^\d{1,2},$/.test(second)) {
    return namedDate(`${second.slice(0, -1)} ${first} ${third}`, { today, date1904 });
  }
  if (pieces.length === 3) {
    const month = monthOf(second);
    const year = yearOf(third);
    if (!isDay || month === null || year === null) return null;
    return dated(serialOf(year, month, Number(first), date1904), 15);
  }
  if (pieces.length !== 2) return null;
  const leading = monthOf(first);
  if (leading !== null) {
    const day = order === 'mdy' && /^\d{1,2}$/.test(second) ? Number(second) : 0;
    const thisYear = dated(serialOf(today.y, leading, day, date1904), 16);
    if (thisYear) return thisYear;
    const year = yearOf(second);
    return year === null ? null : dated(serialOf(year, leading, 1, date1904), 17);
  }
  const month = monthOf(second);
  return isDay && month !== null ? dated(serialOf(today.y, month, Number(first), date1904), 16) : null;
}

function dated(value: number | null, fmt: number): DateReading | null {
  return value === null ? null : { value, fmt };
}
