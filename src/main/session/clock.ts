/** The day and the moment that this computer shows. */
import type { Today } from '../../xlsx/numbers/types.ts';

const DAY = 86_400_000;
/** 1 January 1970 in days as a sheet counts them. */
const EPOCH = 25_569;

export function today(now: Date = new Date()): Today {
  return { y: now.getFullYear(), m: now.getMonth() + 1, d: now.getDate() };
}

/** A moment as a cell would hold its date and time here. */
export const serialAt = (moment: Date): number =>
  (moment.getTime() - moment.getTimezoneOffset() * 60_000) / DAY + EPOCH;

/** A day kept in a file, taken only when whole. */
export function dayIn(day: unknown): Today | null {
  const { y, m, d } = (typeof day === 'object' && day !== null ? day : {}) as Readonly<Record<string, unknown>>;
  const isIn = (value: unknown, most: number): value is number =>
    Number.isInteger(value) && (value as number) >= 1 && (value as number) <= most;
  return Number.isInteger(y) && isIn(m, 12) && isIn(d, 31) ? { y: y as number, m, d } : null;
}
