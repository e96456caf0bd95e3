/**
 * The values a macro works with, and what its conversions and operators make of them.
 *
 * Where VBA itself would stop, a `VbaError` says so with VBA's own number and words. What is not worked out here as VBA
 * does it is `Refused`. No operation changes a value: each answers a new one.
 */
import type {
  MacroEmpty,
  MacroNothing,
  MacroNumber,
  MacroObject,
  MacroPlace,
  MacroValue,
  NumberKind,
} from './types.ts';

/** What stops a macro in Excel too. */
export class VbaError extends Error {
  readonly number: number;

  constructor(number: number, words: string) {
    super(words);
    this.number = number;
  }
}

/** What is not done here as Excel does it: a clause that is set into a sentence. */
export class NotDone extends Error {}

/** What a reason is about, for a sentence that says itself that this app does not run it yet. */
export const notRun = (why: string): string =>
  why.replace(/ (?:is|are) not (?:run by this app|worked out here)(?: yet)?$|, which this app does not run yet$/, '');

/** What the workbook will not take or give, in a whole sentence. */
export class HostRefusal extends Error {
  readonly why: string;
  /** The statement it is about, when that is an earlier one than the one being carried out. */
  readonly place: MacroPlace | null;

  constructor(why: string, place: MacroPlace | null = null) {
    super(why);
    this.why = why;
    this.place = place;
  }
}

export const mismatch = (): VbaError => new VbaError(13, 'Type mismatch');
export const overflow = (): VbaError => new VbaError(6, 'Overflow');
export const badCall = (): VbaError => new VbaError(5, 'Invalid procedure call or argument');

export const EMPTY: MacroEmpty = Object.freeze({ vt: 'Empty' });
export const NOTHING: MacroNothing = Object.freeze({ vt: 'Nothing' });

const TOP: Readonly<Record<'Integer' | 'Long', number>> = { Integer: 32_767, Long: 2_147_483_647 };

const isWithin = (v: number, kind: 'Integer' | 'Long'): boolean => v <= TOP[kind] && v >= -TOP[kind] - 1;

export const num = (v: number, vt: NumberKind = 'Double', variant = false): MacroNumber =>
  variant ? { vt, v, variant } : { vt, v };

export const isObj = (x: MacroValue): x is MacroObject => typeof x === 'object' && x.vt === 'Object';

export const isNum = (x: MacroValue): x is MacroNumber =>
  typeof x === 'object' && (x.vt === 'Double' || x.vt === 'Integer' || x.vt === 'Long');

/** A value in the place of an object. */
export const plain = (x: MacroValue): MacroValue => (isObj(x) ? x.defaultValue() : x);

/** A whole number, half to even. */
export function even(x: number): number {
  const floor = Math.floor(x);
  const rest = x - floor;
  if (rest !== 0.5) return rest > 0.5 ? floor + 1 : floor;
  return floor % 2 === 0 ? floor : floor + 1;
}

/**
 * The sign before decimals in texts: this computer's own while a macro runs, for VBA goes by it wherever a number becomes
 * a text or a text a number.
 */
let decimal = '.';

/** Does work with numbers and texts as a computer with this sign does it. */
export function withDecimal<T>(sign: string, work: () => T): T {
  const before = decimal;
  decimal = sign;
  try {
    return work();
  } finally {
    decimal = before;
  }
}

const NUMBER = /^[+-]?(?:[0-9]+\.?[0-9]*|\.[0-9]+)(?:[eEdD][+-]?[0-9]+)?$/;

/** The number a text is; null for none. */
export function wordsAsNumber(s: string): number | null {
  if (decimal === '.') return pointedNumber(s);
  // There a point can part thousands.
  return s.includes('.') ? null : pointedNumber(s.replace(decimal, '.'));
}

/** The number a text is with a point, whatever the computer's settings; null for none. */
export function pointedNumber(s: string): number | null {
  const words = s.trim();
  return NUMBER.test(words) ? Number(words.replace(/[dD]/, 'e')) : null;
}

/** A text as a number. Amounts, dates and other ways to write one are told from what is none by their digits. */
function numberIn(s: string): MacroNumber {
  const v = wordsAsNumber(s);
  if (v !== null) return num(v);
  if (/\p{Nd}/u.test(s)) {
    const shown = s.length > 30 ? `${s.slice(0, 30)}…` : s;
    throw new NotDone(`reading “${shown}” as a number is not worked out here yet`);
  }
  throw mismatch();
}

export function toNum(x: MacroValue): MacroNumber {
  if (typeof x === 'string') return numberIn(x);
  if (typeof x === 'boolean') return num(x ? -1 : 0, 'Integer');
  switch (x.vt) {
    case 'Object':
      return toNum(x.defaultValue());
    case 'Empty':
      return num(0, 'Integer');
    case 'Nothing':
      throw mismatch();
    default:
      return x;
  }
}

export function toStr(x: MacroValue): string {
  if (typeof x === 'string') return x;
  if (typeof x === 'boolean') return x ? 'True' : 'False';
  switch (x.vt) {
    case 'Object':
      return toStr(x.defaultValue());
    case 'Empty':
      return '';
    case 'Nothing':
      throw mismatch();
    default:
      return numberWords(x);
  }
}

/** A number as a text has it: with "&", and for CStr. */
export function numberWords({ vt, v }: MacroNumber): string {
  if (vt !== 'Double') return String(v);
  if (!Number.isFinite(v)) throw new NotDone('a number that is not a number (infinity) is not worked out here');
  if (v === 0) return '0';
  const size = Math.abs(v);
  // What fifteen figures round up to the edge has more digits than Excel writes plainly.
  const words = size >= 1e15 || size < 1e-4 ? 'e' : String(Number(v.toPrecision(15)));
  if (words.includes('e') || Math.abs(Number(words)) >= 1e15) {
    throw new NotDone('a number this large or this small, written as words, is not worked out here yet');
  }
  return decimal === '.' ? words : words.replace('.', decimal);
}

export function toBool(x: MacroValue): boolean {
  if (typeof x === 'boolean') return x;
  if (typeof x === 'string') {
    const word = x.trim().toLowerCase();
    if (word === 'true' || word === 'false') return word === 'true';
    return numberIn(x).v !== 0;
  }
  if (isObj(x)) return toBool(x.defaultValue());
  return toNum(x).v !== 0;
}

/** A number held to a kind: a whole one is rounded half to even. */
export function asKind(v: number, vt: NumberKind): MacroNumber {
  if (vt === 'Double') return num(v);
  if (Number.isNaN(v)) throw mismatch();
  const whole = even(v);
  if (!isWithin(whole, vt)) throw overflow();
  return num(whole, vt);
}

const wider = (a: NumberKind, b: NumberKind): NumberKind =>
  a === 'Double' || b === 'Double' ? 'Double' : a === 'Long' || b === 'Long' ? 'Long' : 'Integer';

/** "+", "-", "*", "/", "\", "mod" and "^". */
export function arith(op: string, x: MacroValue, y: MacroValue): MacroNumber | string {
  if (op === '+' && typeof x === 'string' && typeof y === 'string') return x + y;
  const a = toNum(x);
  const b = toNum(y);
  switch (op) {
    case '+':
      return summed(a.v + b.v, wider(a.vt, b.vt));
    case '-':
      return summed(a.v - b.v, wider(a.vt, b.vt));
    case '*':
      return summed(a.v * b.v, wider(a.vt, b.vt));
    case '/':
      if (b.v === 0) throw new VbaError(11, 'Division by zero');
      return num(a.v / b.v);
    case '^':
      return num(a.v ** b.v);
    case '\\':
    case 'mod': {
      const kind = a.vt === 'Integer' && b.vt === 'Integer' ? 'Integer' : 'Long';
      const [top, bottom] = [asKind(a.v, 'Long').v, asKind(b.v, 'Long').v];
      if (bottom === 0) throw new VbaError(11, 'Division by zero');
      // The least whole number divided by -1 is the one answer its kind cannot hold. Zero has no sign.
      return asKind((op === 'mod' ? top % bottom : Math.trunc(top / bottom)) + 0, kind);
    }
    default:
      throw new NotDone(`the sum ${op} is not worked out here yet`);
  }
}

function summed(v: number, vt: NumberKind): MacroNumber {
  if (vt !== 'Double' && !isWithin(v, vt)) {
    throw new NotDone(
      "a sum too big for VBA's whole numbers (where Excel may stop with Overflow) is not worked out here yet",
    );
  }
  return num(v, vt);
}

/** Below 0 when the first is less, above when it is greater; a NaN is neither. */
const order = <T extends number | string>(a: T, b: T): -1 | 0 | 1 => (a < b ? -1 : a > b ? 1 : 0);

/** How two values compare by what they are; `operators.ts` has the rules that go by what is a Variant. */
export function compareValues(x: MacroValue, y: MacroValue): -1 | 0 | 1 {
  const a = plain(x);
  const b = plain(y);
  if (typeof a === 'string') {
    if (typeof b === 'string') return order(a, b);
    if (b === EMPTY) return order(a, '');
    return isNumeric(b) ? opposite(compareWithWords(b, a)) : fail(mismatch());
  }
  if (typeof b === 'string') {
    if (a === EMPTY) return order('', b);
    return isNumeric(a) ? compareWithWords(a, b) : fail(mismatch());
  }
  if (!isNumeric(a) || !isNumeric(b)) throw mismatch();
  return order(toNum(a).v, toNum(b).v);
}

const opposite = (answer: -1 | 0 | 1): -1 | 0 | 1 => (answer === 0 ? 0 : answer === 1 ? -1 : 1);

const fail = (stop: Error): never => {
  throw stop;
};

const isNumeric = (x: MacroValue): x is MacroNumber | MacroEmpty | boolean =>
  typeof x === 'boolean' || x === EMPTY || isNum(x);

function compareWithWords(x: MacroNumber | MacroEmpty | boolean, words: string): -1 | 0 | 1 {
  const v = wordsAsNumber(words);
  if (v !== null) return order(toNum(x).v, v);
  if (typeof x === 'object' && 'variant' in x) return -1;
  throw new NotDone('comparing a number with words is not worked out here yet');
}

/**
 * How Excel spells a number that a macro gives a cell, when its fifteen figures do not read back as the number; null
 * where they do.
 */
export function cellNumberText(v: number): string | null {
  if (v === 0) return '0';
  if (Number(v.toPrecision(15)) === v) return null;
  const size = Math.abs(v);
  if (size >= 1e15 || size < 0.1) {
    const [figures, power] = v.toExponential(16).split('e') as [string, string];
    return `${withoutEnd(figures)}E${power}`;
  }
  return withoutEnd(v.toPrecision(17));
}

const withoutEnd = (figures: string): string => figures.replace(/\.?0+$/, '');
