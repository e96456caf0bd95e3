/**
 * The day on which Excel last worked a file out. What a formula with TODAY in it stores is its answer of that day, and
 * the file says nowhere which it was: somewhere from the day it was saved on, as the file has it, to today.
 */
import type { PlainValue } from '../formula/types.ts';
import type { Today } from '../numbers/types.ts';
import type { CalcState, StoredValue } from './types.ts';

const DAY = 86_400_000;

const numberOf = ({ y, m, d }: Today): number => Date.UTC(y, m - 1, d) / DAY;

function dayOf(number: number): Today {
  const date = new Date(number * DAY);
  return { y: date.getUTCFullYear(), m: date.getUTCMonth() + 1, d: date.getUTCDate() };
}

/**
 * The days to hold an answer to, the likeliest first: those that other answers were of, those round the one it was saved
 * on (the file's clock may be in another time zone), and the one that lies as far back as the two answers lie apart.
 */
function daysOf(state: CalcState, here: PlainValue, filed: StoredValue): readonly number[] {
  const { today, savedOn } = state.options;
  const now = numberOf(today);
  const saved = savedOn === null || savedOn === undefined ? null : numberOf(savedOn);
  const apart = typeof here === 'number' && typeof filed === 'number' ? Math.abs(here - filed) : 0;
  const first = saved === null ? 0 : saved - 1;
  const days = [...state.filedDays, ...(saved === null ? [] : [saved, saved + 1, saved - 1]), now - apart];
  return [...new Set(days)].filter(day => Number.isInteger(day) && day >= first && day !== now);
}

/** Whether an answer that is another one today is the file's on a day on which Excel may have worked it out. */
export function wasAnswered(
  state: CalcState,
  here: PlainValue,
  filed: StoredValue,
  reproduced: () => boolean,
): boolean {
  const before = state.today;
  try {
    for (const day of daysOf(state, here, filed)) {
      state.today = dayOf(day);
      if (!reproduced()) continue;
      if (!state.filedDays.includes(day)) state.filedDays.unshift(day);
      return true;
    }
    return false;
  } finally {
    state.today = before;
  }
}
