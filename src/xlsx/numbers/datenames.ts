/**
 * The names of months and days in the language that a number format asks for, "[$-407]mmmm". Without one they are English,
 * wherever the program runs.
 */
import type { DateNames } from './types.ts';

export const ENGLISH: DateNames = {
  months: 'January February March April May June July August September October November December'.split(' '),
  shortMonths: 'Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec'.split(' '),
  days: 'Sunday Monday Tuesday Wednesday Thursday Friday Saturday'.split(' '),
  shortDays: 'Sun Mon Tue Wed Thu Fri Sat'.split(' '),
};

/** The low ten bits of a language's number in a format code, and its name. */
const LANGUAGES: ReadonlyMap<number, string> = new Map([
  [0x01, 'ar'],
  [0x02, 'bg'],
  [0x03, 'ca'],
  [0x04, 'zh'],
  [0x05, 'cs'],
  [0x06, 'da'],
  [0x07, 'de'],
  [0x08, 'el'],
  [0x0a, 'es'],
  [0x0b, 'fi'],
  [0x0c, 'fr'],
  [0x0d, 'he'],
  [0x0e, 'hu'],
  [0x0f, 'is'],
  [0x10, 'it'],
  [0x11, 'ja'],
  [0x12, 'ko'],
  [0x13, 'nl'],
  [0x14, 'nb'],
  [0x15, 'pl'],
  [0x16, 'pt'],
  [0x18, 'ro'],
  [0x19, 'ru'],
  [0x1b, 'sk'],
  [0x1d, 'sv'],
  [0x1e, 'th'],
  [0x1f, 'tr'],
  [0x21, 'id'],
  [0x22, 'uk'],
  [0x24, 'sl'],
  [0x25, 'et'],
  [0x26, 'lv'],
  [0x27, 'lt'],
  [0x2a, 'vi'],
]);

/** Every language with names of its own, as a format's bracket may name it. */
export const LANGUAGE_TAGS: readonly string[] = [...LANGUAGES.values()];

/** Short names as Windows has them, where they are not those of the Unicode tables. */
const SHORT: ReadonlyMap<string, { readonly months: string; readonly days: string }> = new Map([
  ['da', { months: 'jan feb mar apr maj jun jul aug sep okt nov dec', days: 'sø ma ti on to fr lø' }],
  ['de', { months: 'Jan Feb Mrz Apr Mai Jun Jul Aug Sep Okt Nov Dez', days: 'So Mo Di Mi Do Fr Sa' }],
  ['es', { months: 'ene feb mar abr may jun jul ago sep oct nov dic', days: 'do. lu. ma. mi. ju. vi. sá.' }],
  ['it', { months: 'gen feb mar apr mag giu lug ago set ott nov dic', days: 'dom lun mar mer gio ven sab' }],
  ['nl', { months: 'jan feb mrt apr mei jun jul aug sep okt nov dec', days: 'zo ma di wo do vr za' }],
  ['pt', { months: 'jan fev mar abr mai jun jul ago set out nov dez', days: 'dom seg ter qua qui sex sáb' }],
  ['sv', { months: 'jan feb mar apr maj jun jul aug sep okt nov dec', days: 'sö må ti on to fr lö' }],
]);

const known = new Map<string, DateNames>();

/**
 * The names for what stands in a bracket after "$" and its sign: "407", "de-DE". English where it names no language, or
 * the computer's ("F800").
 */
export function dateNames(mark: string): DateNames {
  const named = /^([a-z]{2,3})(?:-[a-z]+)*(?:,|$)/i.exec(mark)?.[1]?.toLowerCase();
  const number = /^[0-9a-f]+(?:,|$)/i.test(mark) ? Number.parseInt(mark, 16) : 0;
  const isSystem = (number & 0xffff) === 0xf800 || (number & 0xffff) === 0xf400;
  const numbered = isSystem ? undefined : LANGUAGES.get(number & 0x3ff);
  const language = numbered ?? [...LANGUAGES.values()].find(one => one === named);
  if (language === undefined) return ENGLISH;
  const names = known.get(language) ?? namesIn(language);
  known.set(language, names);
  return names;
}

function namesIn(language: string): DateNames {
  const list = (count: number, from: number, options: Intl.DateTimeFormatOptions): readonly string[] => {
    const format = new Intl.DateTimeFormat(language, { ...options, calendar: 'gregory', timeZone: 'UTC' });
    return Array.from({ length: count }, (_, at) =>
      format.format(count === 12 ? Date.UTC(2023, at, 1) : Date.UTC(2023, 0, from + at)),
    );
  };
  const short = SHORT.get(language);
  return {
    months: list(12, 1, { month: 'long' }),
    shortMonths: short?.months.split(' ') ?? list(12, 1, { month: 'short' }),
    // 1 January 2023 was a Sunday.
    days: list(7, 1, { weekday: 'long' }),
    shortDays: short?.days.split(' ') ?? list(7, 1, { weekday: 'short' }),
  };
}
