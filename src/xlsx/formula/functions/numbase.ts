/**
 * Numbers written other ways and read back: roman, in any radix, in two's complement; numbers bit by bit; two tests of
 * numbers; and text as a web address takes it.
 */

import { spend } from '../budget.ts';
import { p15 } from '../coerce.ts';
import type { ErrorValue, FunctionFamily, FunctionHelper, PlainValue, WorksheetFunction } from '../types.ts';
import { BLANK, isError, MISSING, NUM, num, Unsupported, VALUE } from '../values.ts';
import { fitsCell, type LiftedValue, lifted, plain, whole } from './common.ts';

/**
 * An entry is undefined where the call has no argument at that position. MISSING is a value of its
 * own, and some functions below answer it differently.
 */
type Given = readonly (LiftedValue | undefined)[];

/**
 * Follows the keys of KINDS, so a new entry there is at once a radix that the three makers below
 * accept.
 */
type Radix = keyof typeof KINDS;

const of =
  (f: (given: Given, h: FunctionHelper) => PlainValue): WorksheetFunction =>
  (args, h) =>
    lifted(args, h, given => {
      // Charged inside the callback, so each run of it pays, and a formula over many values costs
      // more than one over a single value.
      h.spend(2);
      return f(given, h);
    });

const fromDecimal = (to: Radix) =>
  of(([value, places], h) => {
    // An error in the number is answered before places is looked at. The number is then cut before
    // its range is tested, so 5.9 in binary is 101.
    const n = h.toNumber(plain(value));
    return isError(n) ? n : placed(whole(n), KINDS[to], places, h);
  });

const toDecimal = (from: Radix) => of(([value], h) => readIn(value, KINDS[from], h));

const between = (from: Radix, to: Radix) =>
  of(([value, places], h) => {
    // Goes through the signed number, so a negative one keeps its value though the width changes:
    // FFFFFFFFFF is read as -1, and -1 in binary is 1111111111. A number that fits the wider kind
    // but not the narrower one ends as NUM in `written`.
    const n = readIn(value, KINDS[from], h);
    return isError(n) ? n : placed(n, KINDS[to], places, h);
  });

export const numbase = (): FunctionFamily => ({
  ROMAN: {
    args: 'number, [form]',
    does: 'The number in Roman numerals.',
    fn: of(romanOf),
  },
  ARABIC: {
    args: 'Roman numeral',
    does: 'The number a Roman numeral stands for.',
    fn: of(([value]) => arabic(plain(value))),
  },
  BASE: {
    args: 'number, base, [length]',
    does: 'The number written in another base, with zeros before it up to a length.',
    fn: of(baseOf),
  },
  DECIMAL: {
    args: 'digits, base',
    does: 'The number that digits of another base stand for.',
    fn: of(decimalOf),
  },
  DEC2BIN: {
    args: 'number, [length]',
    does: 'The number in binary.',
    fn: fromDecimal('BIN'),
  },
  DEC2OCT: {
    args: 'number, [length]',
    does: 'The number in octal.',
    fn: fromDecimal('OCT'),
  },
  DEC2HEX: {
    args: 'number, [length]',
    does: 'The number in hexadecimal.',
    fn: fromDecimal('HEX'),
  },
  BIN2DEC: {
    args: 'binary',
    does: 'The number that binary digits stand for.',
    fn: toDecimal('BIN'),
  },
  BIN2OCT: {
    args: 'binary, [length]',
    does: 'Binary digits in octal.',
    fn: between('BIN', 'OCT'),
  },
  BIN2HEX: {
    args: 'binary, [length]',
    does: 'Binary digits in hexadecimal.',
    fn: between('BIN', 'HEX'),
  },
  OCT2DEC: {
    args: 'octal',
    does: 'The number that octal digits stand for.',
    fn: toDecimal('OCT'),
  },
  OCT2BIN: {
    args: 'octal, [length]',
    does: 'Octal digits in binary.',
    fn: between('OCT', 'BIN'),
  },
  OCT2HEX: {
    args: 'octal, [length]',
    does: 'Octal digits in hexadecimal.',
    fn: between('OCT', 'HEX'),
  },
  HEX2DEC: {
    args: 'hexadecimal',
    does: 'The number that hexadecimal digits stand for.',
    fn: toDecimal('HEX'),
  },
  HEX2BIN: {
    args: 'hexadecimal, [length]',
    does: 'Hexadecimal digits in binary.',
    fn: between('HEX', 'BIN'),
  },
  HEX2OCT: {
    args: 'hexadecimal, [length]',
    does: 'Hexadecimal digits in octal.',
    fn: between('HEX', 'OCT'),
  },
  BITAND: {
    args: 'number, other number',
    does: 'The bits that both numbers have.',
    fn: of(bitwise((a, b) => a & b)),
  },
  BITOR: {
    args: 'number, other number',
    does: 'The bits that either number has.',
    fn: of(bitwise((a, b) => a | b)),
  },
  BITXOR: {
    args: 'number, other number',
    does: 'The bits that only one of the numbers has.',
    fn: of(bitwise((a, b) => a ^ b)),
  },
  BITLSHIFT: {
    args: 'number, places',
    does: 'The bits of the number moved to the left.',
    fn: of(shifted(1)),
  },
  BITRSHIFT: {
    args: 'number, places',
    does: 'The bits of the number moved to the right.',
    fn: of(shifted(-1)),
  },
  DELTA: {
    args: 'number, [other number]',
    does: '1 when the two numbers are the same, else 0.',
    fn: of(tested('DELTA', (a, b) => a === b)),
  },
  GESTEP: {
    args: 'number, [step]',
    does: '1 when the number reaches the step, else 0.',
    fn: of(tested('GESTEP', (a, b) => a >= b)),
  },
  ENCODEURL: {
    args: 'text',
    does: 'The text as it can stand in a web address.',
    fn: of(([value], h) => {
      const text = h.toText(plain(value));
      return isError(text) ? text : encoded(text);
    }),
  },
});

/** A number that may be left out, cut to a whole one. */
function optional(value: LiftedValue | undefined, otherwise: number, h: FunctionHelper): number | ErrorValue {
  // Both ways of leaving an argument out end here, before toNumber could make a number of its own
  // from MISSING.
  if (value === undefined || value === MISSING) return otherwise;
  const n = h.toNumber(value);
  return isError(n) ? n : whole(n);
}

// ---------------------------------------------------------------- roman numerals

/** From the largest; those at even places are powers of ten, the others the fives between them. */
const LETTERS = 'MDCLXVI';
/**
 * Runs in step with LETTERS: a letter and its worth share an index, and both `roman` and `arabic`
 * rely on that.
 */
const WORTH = [1000, 500, 100, 50, 10, 5, 1];

function romanOf([value, formGiven]: Given, h: FunctionHelper): PlainValue {
  const n = h.toNumber(plain(value));
  if (isError(n)) return n;
  // TRUE means form 0 and FALSE form 4, so truth values are picked out before `optional` would
  // treat them as numbers.
  const form = typeof formGiven === 'boolean' ? (formGiven ? 0 : 4) : optional(formGiven, 0, h);
  if (isError(form)) return form;
  const size = whole(n);
  // Zero is allowed and gives an empty text. 4000 would be a figure 4 at M, which needs a letter
  // larger than M, so 3999 is the top that `roman` can take.
  return size < 0 || size > 3999 || form < 0 || form > 4 ? VALUE : roman(size, form);
}

/** Each higher form may take a smaller letter from further away, and so writes less. */
function roman(size: number, form: number): string {
  let left = size;
  let text = '';
  // Steps over the powers of ten only: M, C, X, I. What is left is below ten units at each step,
  // so `figure` is one decimal figure.
  for (let place = 0; place < LETTERS.length; place += 2) {
    const unit = WORTH[place]!;
    const figure = Math.floor(left / unit);
    if (figure === 4 || figure === 9) {
      // A 4 is taken from the five just before this letter, a 9 from the ten two before it.
      const larger = figure === 4 ? place - 1 : place - 2;
      let smaller = place;
      for (let step = 0; step < form && smaller < LETTERS.length - 1; step++) {
        // The smaller letter moves on only while the pair is worth no more than what is left. For
        // 499 in form 1, D less L is 450, so LD is written and 49 remains, which gives VL and then
        // IV: LDVLIV. In form 4 it gets as far as I, and ID is the whole answer.
        if (WORTH[larger]! - WORTH[smaller + 1]! > left) break;
        smaller++;
      }
      text += LETTERS[smaller]! + LETTERS[larger]!;
      // Takes off what the pair is really worth, which in higher forms is more than the figure
      // times its unit, so later figures may become 0.
      left -= WORTH[larger]! - WORTH[smaller]!;
    } else {
      // Only 5 to 8 come here, as 9 went the other way. At M the figure is at most 3, so there is
      // no reading before the first letter.
      if (figure >= 5) text += LETTERS[place - 1]!;
      text += LETTERS[place]!.repeat(figure % 5);
      left %= unit;
    }
  }
  return text;
}

function arabic(value: PlainValue): PlainValue {
  if (isError(value)) return value;
  if (typeof value === 'number') return VALUE;
  if (value === BLANK) throw new Unsupported('ARABIC of an empty cell, which Excel was not asked about');
  if (typeof value !== 'string') throw new Unsupported('ARABIC of TRUE or FALSE, which Excel was not asked about');
  // The length is measured before the spaces are cut off, so they count towards the 255.
  if (value.length > 255) return VALUE;
  // Only spaces at the ends go, and small letters are accepted. A text of nothing but spaces has
  // no letters to add and gives 0.
  let text = value.replace(/^ +| +$/g, '').toUpperCase();
  const negative = text.startsWith('-');
  if (negative) text = text.slice(1);
  if (negative && text === '') throw new Unsupported('a minus alone, which Excel was not asked about');
  let sum = 0;
  let before = 0;
  // From the right: a letter counts against the sum where a larger one follows it.
  for (let i = text.length - 1; i >= 0; i--) {
    // An unknown character has index -1, where WORTH holds nothing, and so the whole text is
    // turned down.
    const worth = WORTH[LETTERS.indexOf(text[i]!)];
    if (worth === undefined) return VALUE;
    // Each letter is compared only with its right-hand neighbour. MCMXC runs 100, -10, 1000, -100,
    // 1000, which makes 1990. The shorter forms read back too: LDVLIV gives 499.
    sum += worth < before ? -worth : worth;
    before = worth;
  }
  return num(negative ? -sum : sum);
}

// ---------------------------------------------------------------- any radix

const FIGURES = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ';

function inBase(value: number, radix: number): string {
  // The value must not be negative, or toString would put a minus before the figures; `baseOf`
  // tests for that and `written` adds two to the power of its bits first.
  return value.toString(radix).toUpperCase();
}

function radixOf(value: LiftedValue | undefined, h: FunctionHelper): number | ErrorValue {
  const n = h.toNumber(plain(value));
  if (isError(n)) return n;
  const radix = whole(n);
  // Tested after the cut, so 36.9 counts as 36. That is as far as both FIGURES and toString go.
  return radix < 2 || radix > 36 ? NUM : radix;
}

function baseOf([value, radixGiven, leastGiven]: Given, h: FunctionHelper): PlainValue {
  const n = h.toNumber(plain(value));
  if (isError(n)) return n;
  const radix = radixOf(radixGiven, h);
  if (isError(radix)) return radix;
  const least = optional(leastGiven, 0, h);
  if (isError(least)) return least;
  const size = whole(n);
  // Above the largest safe integer doubles no longer hold every whole number, so the last figures
  // could not be relied on.
  if (size < 0 || size > Number.MAX_SAFE_INTEGER || least < 0 || least > 255) return NUM;
  // The length is a minimum and cuts nothing: 255 in base 16 is 00FF with length 4 and still FF
  // with length 1. `written`, by contrast, answers NUM when the length is too short.
  return inBase(size, radix).padStart(least, '0');
}

function decimalOf([value, radixGiven]: Given, h: FunctionHelper): PlainValue {
  const text = h.toText(plain(value));
  if (isError(text)) return text;
  const radix = radixOf(radixGiven, h);
  if (isError(radix)) return radix;
  // Only spaces in front are dropped. One inside or at the end is not among FIGURES and gives NUM.
  const figures = text.replace(/^ +/, '').toUpperCase();
  if (figures.length > 255)
    throw new Unsupported('DECIMAL of a text longer than 255 characters, which Excel was not asked about');
  let sum = 0;
  for (let i = 0; i < figures.length; i++) {
    const figure = FIGURES.indexOf(figures[i]!);
    if (figure < 0 || figure >= radix) return NUM;
    // FF in base 16 goes from 15 to 15 * 16 + 15 = 255. Beyond 2 ** 53 the sum is rounded, and a
    // long text in a high base can pass the largest double before `num` gets it.
    sum = sum * radix + figure;
  }
  return num(sum);
}

// ---------------------------------------------------------------- binary, octal and hexadecimal

/** How numbers are written in at most ten figures, negative ones in two's complement over so many bits. */
type Kind = { readonly radix: number; readonly bits: number; readonly figures: RegExp };

/**
 * The bits are those of ten figures: one each in binary, three in octal, four in hexadecimal.
 * `readIn` and `written` both take the sign from this width, so it has to agree with the pattern's
 * ten.
 */
const KINDS = {
  BIN: { radix: 2, bits: 10, figures: /^[01]{0,10}$/ },
  OCT: { radix: 8, bits: 30, figures: /^[0-7]{0,10}$/ },
  HEX: { radix: 16, bits: 40, figures: /^[0-9A-F]{0,10}$/ },
} satisfies Record<string, Kind>;

function readIn(value: LiftedValue | undefined, kind: Kind, h: FunctionHelper): number | ErrorValue {
  const text = h.toText(plain(value));
  if (isError(text)) return text;
  const figures = text.toUpperCase();
  // The pattern comes first because parseInt would stop at a wrong figure and return what it had
  // read so far.
  if (!kind.figures.test(figures)) return NUM;
  // The pattern lets an empty text through, of which parseInt would make NaN.
  if (figures === '') return 0;
  const n = Number.parseInt(figures, kind.radix);
  // The top bit can be set only when all ten figures are there: 1111111110 is 1022, at least 512,
  // and so becomes -2, while nine ones stay 511.
  return n >= 2 ** (kind.bits - 1) ? n - 2 ** kind.bits : n;
}

function placed(n: number, kind: Kind, placesGiven: LiftedValue | undefined, h: FunctionHelper): PlainValue {
  // null means that no length was asked for, which `written` must tell from a length of 0: the
  // first gives the bare figures, the second NUM.
  const places = placesGiven === undefined || placesGiven === MISSING ? null : optional(placesGiven, 0, h);
  if (isError(places ?? 0)) return places as ErrorValue;
  // Tested here because `written` does not look at the length of a negative number.
  if (places !== null && (places as number) < 0) return NUM;
  return written(n, kind, places as number | null);
}

function written(n: number, { radix, bits }: Kind, places: number | null): PlainValue {
  const half = 2 ** (bits - 1);
  if (n < -half || n >= half) return NUM;
  // Adding two to the power of the bits sets the top bit, so the text has ten figures by itself
  // and the length is ignored: -2 in binary is 1024 - 2 = 1022, or 1111111110.
  if (n < 0) return inBase(2 * half + n, radix);
  const figures = inBase(n, radix);
  if (places === null) return figures;
  // 5 in binary with length 8 is 00000101; with length 2 it would not fit, and NUM is the answer
  // rather than a cut number.
  return places < figures.length || places > 10 ? NUM : figures.padStart(places, '0');
}

// ---------------------------------------------------------------- bits

const BIT_TOP = 2 ** 48;

function bitsOf(value: LiftedValue | undefined, h: FunctionHelper): number | ErrorValue {
  if (value === MISSING) return NUM;
  const n = h.toNumber(plain(value));
  if (isError(n)) return n;
  // Unlike the radix functions, a fraction is turned down here and not cut: 5.5 gives NUM.
  return Number.isInteger(n) && n >= 0 && n < BIT_TOP ? n : NUM;
}

function bitwise(f: (a: bigint, b: bigint) => bigint): (given: Given, h: FunctionHelper) => PlainValue {
  return ([left, right], h) => {
    const a = bitsOf(left, h);
    if (isError(a)) return a;
    const b = bitsOf(right, h);
    // The bit operators on plain numbers work on 32 bits, so up to 48 bits need BigInt. The result
    // also stays below 2 ** 48, which a double holds exactly.
    return isError(b) ? b : Number(f(BigInt(a), BigInt(b)));
  };
}

function shifted(direction: 1 | -1): (given: Given, h: FunctionHelper) => PlainValue {
  return ([value, by], h) => {
    const n = bitsOf(value, h);
    if (isError(n)) return n;
    // NaN is no whole number, so a shift left empty ends in the refusal below.
    const shift = by === MISSING ? Number.NaN : h.toNumber(plain(by));
    if (isError(shift)) return shift;
    if (!Number.isInteger(shift))
      throw new Unsupported('a shift that is not a whole number, which Excel was not asked about');
    if (Math.abs(shift) > 53) return NUM;
    // A double takes a power of two exactly.
    const answer = Math.floor(n * 2 ** (direction * shift));
    // A negative shift turns the direction round, so both functions can meet this limit. 1 moved
    // left by 47 passes, by 48 it is NUM. To the right the floor drops the bits that fall off: 13
    // by 2 is 3.25, so 3.
    return answer >= BIT_TOP ? NUM : answer;
  };
}

// ---------------------------------------------------------------- tests of numbers, and addresses

function tested(
  name: string,
  holds: (a: number, b: number) => boolean,
): (given: Given, h: FunctionHelper) => PlainValue {
  return ([left, right], h) => {
    const a = h.toNumber(plain(left));
    if (isError(a)) return a;
    const b = h.toNumber(plain(right));
    if (isError(b)) return b;
    // Comes before `holds`, since for such a pair, 0.1+0.2 and 0.3 for instance, the answer
    // depends on whether the exact doubles or their fifteen figures are compared.
    if (a !== b && p15(a) === p15(b))
      throw new Unsupported(
        `${name} of numbers alike to fifteen figures but not exactly, which Excel was not asked about`,
      );
    return holds(a, b) ? 1 : 0;
  };
}

const PLAIN_BYTE = /[A-Za-z0-9\-._]/;
const PLAIN_BYTES = /^[A-Za-z0-9\-._]*$/;

function encoded(text: string): string {
  // A text with nothing to escape is returned as it is, without spending or building a list.
  if (PLAIN_BYTES.test(text)) return text;
  // Half the length is charged before the work begins, so a long text meets the budget first.
  spend(4 + (text.length >> 1));
  // TextEncoder would quietly put a replacement character for half a pair, so this has to be
  // tested before encoding.
  if (!text.isWellFormed()) throw new Unsupported('a text with half a surrogate pair, which Excel was not asked about');
  const out: string[] = [];
  for (const byte of new TextEncoder().encode(text)) {
    const character = String.fromCharCode(byte);
    // Works on UTF-8 bytes, not characters: é is C3 A9 and becomes %C3%A9. Bytes from 128 up never
    // match the pattern, which is ASCII only. The padding matters below 16, where a line feed must
    // be %0A.
    out.push(PLAIN_BYTE.test(character) ? character : `%${byte.toString(16).toUpperCase().padStart(2, '0')}`);
  }
  const made = out.join('');
  // One byte can become three characters, so a text that fitted a cell may no longer do so.
  fitsCell(made.length);
  return made;
}
