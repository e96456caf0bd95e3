/**
 * Money functions: runs of equal payments, depreciation, rates of growth, prices in fractions. The answers are Excel's
 * to the last bit only in exactly this order of working; an equal formula written another way is a wrong one here.
 */
import { ln } from '../excelmath.ts';
import { power } from '../power.ts';
import type { ErrorValue, FunctionFamily, WorksheetFunction } from '../types.ts';
import { DIV0, isError, NUM, num, Unsupported } from '../values.ts';
import { finished, ofNumbers, roundDecimal, whole } from './common.ts';

/** `defaults` tells how many arguments there are and what stands for one left out; 0 where nothing is said. */
const of =
  (defaults: readonly (number | undefined)[], f: (...numbers: number[]) => number | ErrorValue): WorksheetFunction =>
  (args, h) =>
    ofNumbers(args, h, defaults, (...given) => finished(f(...given)));

const none = (count: number): undefined[] => new Array<undefined>(count).fill(undefined);

export const finance = (): FunctionFamily => ({
  PV: {
    args: 'rate, periods, payment, [left at the end], [at the start]',
    does: 'What payments to come are worth today; money paid out is below zero.',
    one: [],
    brings: 'money',
    fn: of(none(5), presentValue),
  },
  FV: {
    args: 'rate, periods, payment, [worth now], [at the start]',
    does: 'What regular payments grow into; money paid out is below zero.',
    one: [],
    brings: 'money',
    fn: of(none(5), futureValue),
  },
  SLN: {
    args: 'cost, left at the end, periods',
    does: 'What a thing loses in value each period, the same every time.',
    brings: 'money',
    fn: of(none(3), (cost, salvage, life) => (life === 0 ? DIV0 : (cost! - salvage!) / life!)),
  },
  SYD: {
    args: 'cost, left at the end, periods, period',
    does: 'What a thing loses in one period, a little less every time.',
    brings: 'money',
    fn: of(none(4), (cost, salvage, life, per) =>
      life! <= 0 || per! <= 0 || per! > life!
        ? NUM
        : ((cost! - salvage!) * (life! - per! + 1) * 2) / (life! * (life! + 1)),
    ),
  },
  DDB: {
    args: 'cost, left at the end, periods, period, [factor]',
    does: 'What a thing loses in one period, at twice the even rate on what is left.',
    brings: 'money',
    fn: of([...none(4), 2], doubleDeclining),
  },
  DB: {
    args: 'cost, left at the end, periods, period, [months in the first year]',
    does: 'What a thing loses in one period, at a fixed rate on what is left.',
    brings: 'money',
    fn: of([...none(4), 12], fixedDeclining),
  },
  EFFECT: {
    args: 'yearly rate, times a year',
    does: 'The rate a year comes to when interest is added several times.',
    fn: of(none(2), (nominal, periods) => {
      const n = whole(periods!);
      return nominal! <= 0 || n < 1 ? NUM : powerOf(1 + nominal! / n, n) - 1;
    }),
  },
  NOMINAL: {
    args: 'effective rate, times a year',
    does: 'The yearly rate that comes to an effective one.',
    fn: of(none(2), (effect, periods) => {
      const n = whole(periods!);
      return effect! <= 0 || n < 1 ? NUM : n * (powerOf(1 + effect!, 1 / n) - 1);
    }),
  },
  RRI: {
    args: 'periods, worth now, worth at the end',
    does: 'The rate at which an amount grows into another.',
    fn: of(none(3), (periods, now, later) =>
      periods! <= 0 || now === 0 || later! / now! < 0 ? NUM : powerOf(later! / now!, 1 / periods!) - 1,
    ),
  },
  PDURATION: {
    args: 'rate, worth now, worth at the end',
    does: 'How many periods an amount takes to grow into another.',
    fn: of(none(3), (rate, now, later) =>
      rate! <= 0 || now! <= 0 || later! <= 0 ? NUM : (ln(later!) - ln(now!)) / ln(1 + rate!),
    ),
  },
  DOLLARDE: {
    args: 'price, fraction',
    does: 'A price written in fractions, such as 1.02 for 1 and 2/16, as a decimal number.',
    fn: of(
      none(2),
      inFractions((part, fraction, scale) => (part * scale) / fraction),
    ),
  },
  DOLLARFR: {
    args: 'price, fraction',
    does: 'A decimal price written in fractions, such as sixteenths.',
    fn: of(
      none(2),
      inFractions((part, fraction, scale) => (part * fraction) / scale),
    ),
  },
});

/** A power as a number; what it has no answer for ends in #NUM!, as what is too large does. */
function powerOf(a: number, b: number): number {
  const result = power(a, b);
  return typeof result === 'number' ? result : Number.NaN;
}

// ---------------------------------------------------------------- equal payments

function growth(rate: number, periods: number): number | ErrorValue {
  if (rate <= -1) throw new Unsupported('a rate of −100% or less, which Excel was not asked about');
  return power(1 + rate, periods);
}

function presentValue(rate = 0, periods = 0, payment = 0, future = 0, type = 0): number | ErrorValue {
  const atStart = type === 0 ? 0 : 1;
  if (rate === 0) return num(-(future + payment * periods));
  const q = growth(rate, periods);
  if (isError(q)) return q;
  const factor = (q - 1) / rate;
  return (-future - payment * ((1 + rate * atStart) * factor)) / q;
}

function futureValue(rate = 0, periods = 0, payment = 0, present = 0, type = 0): number | ErrorValue {
  const atStart = type === 0 ? 0 : 1;
  if (rate === 0) return num(-(present + payment * periods));
  const q = growth(rate, periods);
  if (isError(q)) return q;
  const factor = (q - 1) / rate;
  return -(present * q + payment * (1 + rate * atStart) * factor);
}

// ---------------------------------------------------------------- depreciation

function doubleDeclining(cost = 0, salvage = 0, life = 0, period = 0, factor = 0): number | ErrorValue {
  if (cost < 0 || salvage < 0 || life <= 0 || period <= 0 || period > life || factor <= 0) return NUM;
  const rate = factor / life;
  if (rate >= 1) throw new Unsupported('DDB with a factor as large as the life, which Excel was not asked about');
  const before = cost * powerOf(1 - rate, period - 1);
  let loss = before * rate;
  if (loss > before - salvage) loss = before - salvage;
  return Math.max(loss, 0);
}

function fixedDeclining(cost = 0, salvage = 0, life = 0, period = 0, months = 0): number | ErrorValue {
  const month = whole(months);
  if (cost < 0 || salvage < 0 || life <= 0 || period <= 0 || month < 1 || month > 12) return NUM;
  const year = whole(period);
  if (year > (month === 12 ? life : life + 1)) return NUM;
  if (cost === 0) throw new Unsupported('DB of a cost of nothing, which Excel was not asked about');
  if (year > life) throw new Unsupported('DB of the part-year past the life, whose working was not found');
  const rate = roundDecimal(1 - powerOf(salvage / cost, 1 / life), 3);
  const first = (cost * rate * month) / 12;
  if (year <= 1) return first;
  let left = cost - first;
  let loss = 0;
  for (let i = 2; i <= year; i++) {
    loss = left * rate;
    left -= loss;
    // What is left has come to nothing, or to its end, and stays so.
    if (loss === 0 || !Number.isFinite(loss)) break;
  }
  return loss;
}

// ---------------------------------------------------------------- prices in fractions

function inFractions(
  turn: (part: number, fraction: number, scale: number) => number,
): (price?: number, fraction?: number) => number | ErrorValue {
  return (price = 0, given = 0) => {
    const fraction = whole(given);
    if (fraction < 0) return NUM;
    if (fraction === 0) return DIV0;
    const size = Math.abs(price);
    const units = Math.floor(size);
    let digits = 0;
    while (Number(`1e${digits}`) < fraction) digits++;
    return (price < 0 ? -1 : 1) * (units + turn(size - units, fraction, Number(`1e${digits}`)));
  };
}
