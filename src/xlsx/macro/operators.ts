/**
 * Operators that go by more than the values they are given: whether texts or numbers are compared, added or joined
 * depends on which side is a Variant.
 */
import type { Expr } from './tree.ts';
import type { MacroNumber, MacroValue } from './types.ts';
import { arith, asKind, compareValues, EMPTY, isNum, NOTHING, NotDone, num, plain, toNum, toStr } from './values.ts';

/** A value with the expression it came from. */
type Side = { readonly value: MacroValue; readonly e: Expr };

/** Whether an expression's answer is a Variant, whatever it holds now. */
export type IsVariant = (e: Expr) => boolean;

const isText = (x: MacroValue): x is string => typeof x === 'string';

/** Below 0 when the first side is less, above when it is greater. */
export function compareSides(x: Side, y: Side, isVariant: IsVariant): -1 | 0 | 1 {
  const a = plain(x.value);
  const b = plain(y.value);
  const isMixed = isText(a) !== isText(b) && a !== EMPTY && b !== EMPTY && a !== NOTHING && b !== NOTHING;
  if (!isMixed) return compareValues(a, b);
  if (isText(a)) {
    const answer = numberToText(b as MacroNumber | boolean, isVariant(y.e), a, isVariant(x.e));
    return answer === 0 ? 0 : answer === 1 ? -1 : 1;
  }
  return numberToText(a as MacroNumber | boolean, isVariant(x.e), b as string, isVariant(y.e));
}

function numberToText(
  x: MacroNumber | boolean,
  isVariantNumber: boolean,
  text: string,
  isVariantText: boolean,
): -1 | 0 | 1 {
  if (isVariantNumber) {
    if (isVariantText) return -1;
    return text === '' ? 1 : compareValues(toStr(x), text);
  }
  // The text is read as a number, or stops the macro.
  const { v } = toNum(text);
  if (typeof x === 'boolean' || (!isVariantText && x.vt !== 'Double' && !Number.isInteger(v))) {
    throw new NotDone('comparing a number with words is not worked out here yet');
  }
  return compareValues(x, num(v));
}

/** "+", "-", "*", "/", "\", "mod" and "^". */
export function calculate(op: string, x: Side, y: Side, isVariant: IsVariant): MacroValue {
  const a = plain(x.value);
  const b = plain(y.value);
  if (op === '+') {
    if (a === EMPTY && isText(b)) return b;
    if (b === EMPTY && isText(a)) return a;
    const words = isText(a) ? x : y;
    if (isText(a) !== isText(b) && a !== NOTHING && b !== NOTHING && !isVariant(words.e)) {
      throw new NotDone('adding a number and words (which Excel may join) is not worked out here yet');
    }
  }
  const made = widened(op, a, b, () => isVariant(x.e) || isVariant(y.e)) ?? arith(op, a, b);
  if (isNum(made) && !Number.isFinite(made.v)) {
    throw new NotDone('a number that is not a number (infinity) is not worked out here');
  }
  return made;
}

/** A sum of whole Variants that is too big for their kind, in the next that holds it; null for any other. */
function widened(op: string, x: MacroValue, y: MacroValue, isVariant: () => boolean): MacroNumber | null {
  if ((op !== '+' && op !== '-') || !isNum(x) || !isNum(y) || x.vt === 'Double' || y.vt === 'Double') return null;
  const sum = op === '+' ? x.v + y.v : x.v - y.v;
  const isShort = x.vt === 'Integer' && y.vt === 'Integer';
  const isHeld = sum >= (isShort ? -32_768 : -2_147_483_648) && sum <= (isShort ? 32_767 : 2_147_483_647);
  return isHeld || !isVariant() ? null : num(sum, isShort ? 'Long' : 'Double');
}

export function negated(value: MacroValue): MacroValue {
  const { v, vt } = toNum(value);
  return vt === 'Double' ? num(-v) : arith('-', num(0, vt), num(v, vt));
}

export function turnedOver(given: MacroValue): MacroValue {
  const value = plain(given);
  if (typeof value === 'boolean') return !value;
  const n = toNum(value);
  const kind = n.vt === 'Integer' ? 'Integer' : 'Long';
  return num(~asKind(n.v, kind).v, kind);
}

/** And, Or, Xor, Eqv and Imp: of two Booleans, or bit by bit. */
export function logical(op: string, x: MacroValue, y: MacroValue): MacroValue {
  const [a, b] = [plain(x), plain(y)];
  if (typeof a === 'boolean' && typeof b === 'boolean') {
    return combined(op, a ? -1 : 0, b ? -1 : 0) !== 0;
  }
  const [m, n] = [toNum(a), toNum(b)];
  const kind = m.vt === 'Integer' && n.vt === 'Integer' ? 'Integer' : 'Long';
  return num(combined(op, asKind(m.v, 'Long').v, asKind(n.v, 'Long').v), kind);
}

function combined(op: string, a: number, b: number): number {
  switch (op) {
    case 'and':
      return a & b;
    case 'or':
      return a | b;
    case 'xor':
      return a ^ b;
    case 'eqv':
      return ~(a ^ b);
    default:
      return ~a | b;
  }
}
