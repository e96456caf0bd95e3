/**
 * Dates and times drawn from a serial: days counted from the start of 1900 or 1904, the time of day as the fraction.
 *
 * The arithmetic is in doubles and in this very order, because Excel's is: exact arithmetic would differ from it in the
 * last digit where a value lies on a rounding edge.
 */
import { ENGLISH } from './datenames.ts';
import { emit, hashes, shown } from './drawnumber.ts';
import type { DateNames, DateSection, ShownValue, Today } from './types.ts';

const DAY_MS = 86_400_000;
const LAST_DAY_1900 = 2_958_465;
const LAST_DAY_1904 = 2_957_003;

/** The calendar day of a whole serial. The 1900 system has a 29 February 1900 that never was. */
export function calendarDay(day: number, date1904 = false): Today {
  if (!date1904 && day === 60) return { y: 1900, m: 2, d: 29 };
  const from = date1904 ? Date.UTC(1904, 0, 1) : Date.UTC(1899, 11, day < 60 ? 31 : 30);
  const date = new Date(from + day * DAY_MS);
  return { y: date.getUTCFullYear(), m: date.getUTCMonth() + 1, d: date.getUTCDate() };
}

/** `wd` is the weekday, 0 for Sunday. */
type DayParts = Today & { readonly wd: number };

/** As Excel draws a day: the 1900 system has a "January 0" too, and every weekday before March 1900 is one off there. */
function dayParts(day: number, date1904 = false): DayParts {
  const wd = (day + (date1904 ? 5 : 6)) % 7;
  return day === 0 && !date1904 ? { y: 1900, m: 1, d: 0, wd } : { ...calendarDay(day, date1904), wd };
}

/** `v` is the serial's magnitude, `neg` whether it is negative with its minus drawn. */
export function drawDate(
  section: DateSection,
  { neg, v }: { readonly neg: boolean; readonly v: number },
  { date1904 = false }: { readonly date1904?: boolean | undefined } = {},
): ShownValue {
  // Days that count from 1904 are chosen for just this.
  if (neg && !section.signedSeconds && !date1904) return hashes(section.color);

  // Half the smallest unit shown is added, and every section rounds at least to whole seconds.
  const perSecond = 10 ** section.subsec;
  const w = v + 0.5 / (86_400 * perSecond);
  const day = Math.floor(w);
  if (day > (date1904 ? LAST_DAY_1904 : LAST_DAY_1900)) return hashes(section.color);

  const a = (w - day) * 24;
  const hours = Math.floor(a);
  const b = (a - hours) * 60;
  const minutes = Math.floor(b);
  const c = (b - minutes) * 60;
  const seconds = Math.floor(c);
  // A part of a second that rounds up to a whole one starts again at 0 and carries nothing.
  const part = Math.floor(Number(((c - seconds) * perSecond).toPrecision(15))) % perSecond;
  const partDigits = String(part).padStart(section.subsec, '0');

  const { names = ENGLISH } = section;
  let calendar: DayParts | null = null;
  const date = () => (calendar ??= dayParts(day, date1904));
  const shownHours = section.twelve ? hours % 12 || 12 : hours;
  const elapsed = (unit: 'h' | 'm' | 's') => Math.floor(w * (unit === 'h' ? 24 : unit === 'm' ? 1440 : 86_400));

  const drawn = emit(section, token => {
    switch (token.t) {
      case 'date':
        switch (token.k) {
          case 'y':
            return token.n <= 2 ? twoDigits(date().y % 100) : String(date().y).padStart(4, '0');
          case 'm':
            return drawMonth(date().m, token.n, names);
          case 'd':
            return drawDay(date(), token.n, names);
          case 'h':
            return clockDigits(shownHours, token.n);
          case 'M':
            return clockDigits(minutes, token.n);
          case 's':
            return clockDigits(seconds, token.n);
        }
        break;
      case 'elapsed':
        return String(elapsed(token.unit)).padStart(token.n, '0');
      case 'subsec':
        return '.' + partDigits.slice(0, token.n);
      case 'ampm':
        return hours < 12 ? token.am : token.pm;
    }
    return '';
  });
  return shown(section, drawn, neg && (elapsed('s') !== 0 || part !== 0));
}

function twoDigits(n: number): string {
  return n < 10 ? '0' + n : String(n);
}

function clockDigits(n: number, letters: number): string {
  return letters >= 2 ? twoDigits(n) : String(n);
}

function drawMonth(month: number, letters: number, { months, shortMonths }: DateNames): string {
  if (letters <= 2) return clockDigits(month, letters);
  const name = months[month - 1]!;
  return letters === 3 ? shortMonths[month - 1]! : letters === 4 ? name : name[0]!;
}

function drawDay({ d, wd }: DayParts, letters: number, { days, shortDays }: DateNames): string {
  if (letters <= 2) return clockDigits(d, letters);
  return letters === 3 ? shortDays[wd]! : days[wd]!;
}
