/** A number as the date and time that typing makes it of. */
import { builtinCode, formatValue } from './numfmt.ts';
import type { FormatOptions } from './types.ts';

/** A part of a day below this is taken for none. */
const NO_TIME = 1e-9;
const SECONDS = 86_400;

/** Null for what no date can show, a negative number above all. */
export function dateTyped(value: number, options: FormatOptions): string | null {
  const drawn = (part: number, code: string) => formatValue(part, code, options);
  const dateCode = builtinCode(14, options.locale);
  if (drawn(value, dateCode).hashes) return null;
  // The clock is written to the second: less than half of one before midnight is the next day.
  const ends = Math.round((value - Math.floor(value)) * SECONDS) === SECONDS;
  const day = ends ? Math.ceil(value) : Math.floor(value);
  const time = ends ? 0 : value - day;
  const clock = drawn(time, 'hh:mm:ss').text;
  if (day === 0) return clock;
  const date = drawn(day, dateCode).text;
  return time > NO_TIME ? `${date} ${clock}` : date;
}
