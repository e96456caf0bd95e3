/** Working days counted and stepped over, with weekends and holidays as they are given. */
import { spend } from '../budget.ts';
import type {
  ErrorValue,
  FormulaNode,
  FormulaValue,
  FunctionFamily,
  FunctionHelper,
  PlainValue,
  WorksheetFunction,
} from '../types.ts';
import { isError, MISSING, NUM, tallOf, Unsupported, VALUE } from '../values.ts';
import { countUpTo } from './columns.ts';
import { type LiftedValue, lifted, plain, whole } from './common.ts';
import { dayOf, is1904, lastOf, mondayFirst, ofDays } from './date.ts';

/**
 * The name given to `countDays` and `stepDays` also steers them: its ending decides whether a
 * weekend argument is read.
 */
export const workdays = (): FunctionFamily => ({
  NETWORKDAYS: {
    args: 'start, end, [holidays]',
    does: 'The days between two dates without weekends and holidays, both ends counted.',
    phrase: 'how many working days from {1} to {2}[, leaving out {3}]',
    word: 'a count of days',
    one: [1, 2],
    fn: countDays('NETWORKDAYS'),
  },
  WORKDAY: {
    args: 'start, days, [holidays]',
    does: 'The date so many working days on.',
    phrase: 'the date {2} working days after {1}[, leaving out {3}]',
    word: 'a date',
    one: [1, 2],
    fn: stepDays('WORKDAY'),
  },
  'NETWORKDAYS.INTL': {
    args: 'start, end, [weekend], [holidays]',
    does: 'The working days between two dates, with weekends of your own.',
    one: [1, 2, 3],
    fn: countDays('NETWORKDAYS.INTL'),
  },
  'WORKDAY.INTL': {
    args: 'start, days, [weekend], [holidays]',
    does: 'The date so many working days on, with weekends of your own.',
    one: [1, 2, 3],
    fn: stepDays('WORKDAY.INTL'),
  },
});

/** Seven flags from Monday on; set for a day off. */
type Weekend = readonly boolean[];

/**
 * The weekend when none is given, and the seven places from which the numbered weekends are made.
 */
const SATURDAY_SUNDAY: Weekend = [false, false, false, false, false, true, true];

/** 1 to 7 leave out two days, 11 to 17 one. */
const WEEKEND_CODES: ReadonlyMap<number, Weekend> = new Map(
  Array.from({ length: 7 }, (_, i): [number, Weekend][] => [
    [i + 1, SATURDAY_SUNDAY.map((_off, day) => day === (i + 5) % 7 || day === (i + 6) % 7)],
    [i + 11, SATURDAY_SUNDAY.map((_off, day) => day === (i + 6) % 7)],
  ]).flat(),
);

/**
 * Limits the distance between two dates and the days to step: 1 to 200001 is just within it,
 * 200002 is not.
 */
const MOST_DAYS = 200_000;

function weekendOf(value: LiftedValue | undefined): Weekend | ErrorValue {
  if (value === undefined || value === MISSING) return SATURDAY_SUNDAY;
  // Seven flags are needed, so "000001" is #VALUE!. "1111111" is accepted here: counting gives 0
  // with it, and `stepDays` turns it away.
  if (typeof value === 'string') return /^[01]{7}$/.test(value) ? [...value].map(flag => flag === '1') : VALUE;
  if (typeof value === 'number') {
    if (!Number.isInteger(value))
      throw new Unsupported('a weekend number that is not whole, which Excel was not asked about');
    return WEEKEND_CODES.get(value) ?? NUM;
  }
  if (isError(value)) return value;
  throw new Unsupported('a weekend given as TRUE, FALSE or an empty cell, which Excel was not asked about');
}

/** What finding out whether a value was there before takes, in steps. */
const FOUND_ONCE = 4;

/** The holidays as whole serials, ascending, each once; read before anything else of the call. */
function holidaysOf(node: FormulaNode | undefined, h: FunctionHelper): readonly number[] | ErrorValue {
  const value: FormulaValue = node === undefined ? MISSING : h.ev(node);
  if (value === MISSING) return [];
  const days = new Set<number>();
  const { head, last, height } = tallOf(h.toArray(value));
  h.spend(FOUND_ONCE * head.length * last.length);
  // The rows past `head` are covered by reading `last` once, which is enough since the set keeps a
  // day only once.
  for (const row of height > head.length ? [...head, last] : head) {
    for (const item of row) {
      if (typeof item === 'object' && item.kind === 'blank') continue;
      const day = dayOf(item, h);
      // The first holiday that is no date ends the call, even when the start is an error of its
      // own.
      if (isError(day)) return day;
      days.add(day);
    }
  }
  // `countUpTo` and the lookups built on it need ascending order; without a comparison, numbers
  // would be sorted as text.
  return [...days].sort((a, b) => a - b);
}

/** Which days are worked: weeks are counted whole, and only the holidays are looked at one by one. */
class WorkingDays {
  readonly weekend: Weekend;
  readonly perWeek: number;
  readonly #holidays: readonly number[];
  readonly #date1904: boolean;

  constructor(weekend: Weekend, holidays: readonly number[], date1904: boolean) {
    this.weekend = weekend;
    this.perWeek = weekend.filter(off => !off).length;
    this.#holidays = holidays;
    this.#date1904 = date1904;
  }

  #off(day: number): boolean {
    return this.weekend[mondayFirst(day, this.#date1904)]!;
  }

  isWorked(day: number): boolean {
    if (this.#off(day)) return false;
    // If the day is a holiday, it is the last of those up to it.
    const upTo = countUpTo(this.#holidays, day);
    return upTo === 0 || this.#holidays[upTo - 1] !== day;
  }

  /** Both ends included. */
  between(first: number, last: number): number {
    // 46024 to 46037 is 14 days, so two weeks of five make 10 and no day is left over; holidays at
    // 46027 and 46029 bring it to 8.
    const weeks = Math.floor((last - first + 1) / 7);
    let count = weeks * this.perWeek;
    for (let day = first + weeks * 7; day <= last; day++) if (!this.#off(day)) count++;
    // Counting up to the day before `first` keeps a holiday on `first` itself within the range.
    const from = countUpTo(this.#holidays, first - 1);
    const to = countUpTo(this.#holidays, last);
    spend(1 + ((to - from) >> 4));
    // A holiday on a day off was never counted, so it must not be taken away.
    for (let i = from; i < to; i++) if (!this.#off(this.#holidays[i]!)) count--;
    return count;
  }

  /** The day so many working days after `start`, or before it for a negative count. */
  after(start: number, count: number): number {
    const step = count < 0 ? -1 : 1;
    let left = Math.abs(count);
    let day = start;
    // A count of 0 skips the loop and gives the start back, even on a Saturday.
    while (left > 0) {
      // One less than `left`, so that a jump never uses up the count and the last day is always
      // reached by a single step that checks it. `perWeek` must not be 0, or the loop would not
      // end. For 250 days at five a week the first jump is 49 weeks.
      const weeks = Math.floor((left - 1) / this.perWeek);
      if (weeks > 0) {
        const to = day + step * weeks * 7;
        // The day stood on is left out and the one jumped to is counted. Holidays on the way lower
        // the count, so more is left and another jump may follow.
        left -= step > 0 ? this.between(day + 1, to) : this.between(to, day - 1);
        day = to;
      } else {
        day += step;
        spend(1);
        if (this.isWorked(day)) left--;
      }
    }
    return day;
  }
}

/** What one working-day call, or one place of a lifted one, is given. */
type WorkingGiven = {
  readonly first: LiftedValue | undefined;
  readonly second: LiftedValue | undefined;
  readonly weekend: LiftedValue | undefined;
  readonly holidays: readonly number[];
};

function overWorkingDays(name: string, f: (given: WorkingGiven, h: FunctionHelper) => PlainValue): WorksheetFunction {
  // The number of arguments before the holidays.
  const plainOnes = name.endsWith('.INTL') ? 3 : 2;
  return (args, h) => {
    // Read once and shared by all places of a lifted call.
    const holidays = holidaysOf(args[plainOnes], h);
    if (isError(holidays as FormulaValue)) return holidays as ErrorValue;
    return lifted(args.slice(0, plainOnes), h, ([first, second, weekend]) =>
      f({ first, second, weekend, holidays: holidays as readonly number[] }, h),
    );
  };
}

function countDays(name: string): WorksheetFunction {
  return overWorkingDays(name, ({ first, second, weekend, holidays }, h) =>
    ofDays([first, second], h, (start, end) => {
      const off = weekendOf(weekend);
      // An error carries `kind`; a list of flags does not.
      if ('kind' in off) return off;
      const from = Math.min(start, end);
      const to = Math.max(start, end);
      if (to - from > MOST_DAYS) throw new Unsupported(`${name} over a very long span`);
      const count = new WorkingDays(off, holidays, is1904(h)).between(from, to);
      // Subtracting from 0 keeps an empty count at 0, where a minus sign would make it -0.
      return start > end ? 0 - count : count;
    }),
  );
}

function stepDays(name: string): WorksheetFunction {
  return overWorkingDays(name, ({ first, second, weekend, holidays }, h) => {
    const start = dayOf(first, h);
    if (isError(start)) return start;
    const asked = h.toNumber(plain(second));
    if (isError(asked)) return asked;
    const off = weekendOf(weekend);
    if ('kind' in off) return off;
    // Without a working day `after` would step on forever.
    if (off.every(day => day)) return VALUE;
    // For -2.9 WORKDAY goes back 2 days and WORKDAY.INTL 3, which gives 46022 and 46021 from
    // 46024.
    const count = name === 'WORKDAY' ? whole(asked) : Math.floor(asked);
    if (Math.abs(count) > MOST_DAYS) throw new Unsupported(`${name} over a very long span`);
    const day = new WorkingDays(off, holidays, is1904(h)).after(start, count);
    return day >= 0 && day <= lastOf(is1904(h)) ? day : NUM;
  });
}
