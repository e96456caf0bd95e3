/**
 * Fractions drawn: "# ?/?", "?/?", "# ??/??" and those with a denominator of their own, "# ?/16".
 *
 * Excel picks the fraction from the continued fraction of the value, and keeps fractions under one another by spaces:
 * much of this file is what stands where a whole number or a fraction shows nothing.
 */
import { fromNumber, isZero, pow10, scaleToInteger } from './decimal.ts';
import { emit, groupPlaced, hashes, placeInteger, shown } from './drawnumber.ts';
import type { Decimal, FractionSection, Locale, ShownValue } from './types.ts';

/** The largest numerator over a denominator of the code's own. */
const MAX_NUMERATOR = 32_767n;

/**
 * Numerator and denominator: the last convergent of x whose denominator is at most `max`, never one between two
 * convergents, even where it lies closer.
 */
function bestFraction(x: number, max: number): [number, number] {
  if (x === 0) return [0, 1];
  let [beforeNum, beforeDen, num, den] = [0, 1, 1, 0];
  let r = x;
  for (let step = 0; step < 64; step++) {
    const a = Math.floor(r);
    const nextDen = beforeDen + a * den;
    const nextNum = beforeNum + a * num;
    if (!(nextDen <= max) || !Number.isFinite(nextNum)) break;
    [beforeNum, beforeDen, num, den] = [num, den, nextNum, nextDen];
    const f = r - a;
    if (f < 1e-12) break;
    r = 1 / f;
  }
  return den === 0 ? [Math.round(x), 1] : [num, den];
}

/** A value as a fraction to be written, the whole number apart where the format has places for one. */
type Fraction = { readonly whole: bigint; readonly numerator: bigint; readonly denominator: bigint };

/** Null for a value that the format cannot show. */
function fractionOf({ intDigits, denDigits, fixedDen }: FractionSection, magnitude: Decimal): Fraction | null {
  const hasWhole = intDigits.length > 0;
  let whole = 0n;
  let rest = magnitude;
  if (hasWhole) {
    whole = magnitude.s <= 0 ? magnitude.m * pow10(-magnitude.s) : magnitude.m / pow10(magnitude.s);
    rest = magnitude.s <= 0 ? fromNumber(0) : { ...magnitude, m: magnitude.m % pow10(magnitude.s) };
  }

  let numerator: bigint;
  let denominator: bigint;
  if (fixedDen !== null) {
    numerator = scaleToInteger(rest, fixedDen);
    denominator = BigInt(fixedDen);
    if (!hasWhole && numerator > MAX_NUMERATOR) return null;
  } else {
    // Fifteen digits of the largest doubles round up past the last one.
    const value = Math.min(Number(`${rest.m}e${-rest.s}`), Number.MAX_VALUE);
    const best = bestFraction(value, 10 ** denDigits.length - 1);
    numerator = BigInt(best[0]);
    denominator = BigInt(best[1]);
  }
  if (hasWhole && numerator === denominator) {
    whole++;
    numerator = 0n;
  }
  if (hasWhole && numerator === 0n && fixedDen === null) denominator = 0n;
  return { whole, numerator, denominator };
}

export function drawFraction(section: FractionSection, magnitude: Decimal, minus: boolean, locale: Locale): ShownValue {
  const fraction = fractionOf(section, magnitude);
  if (fraction === null) return hashes(section.color);
  const { whole, numerator, denominator } = fraction;
  const { tokens, intDigits, numDigits, denDigits, fixedDen } = section;

  const placesOf = (positions: readonly number[]) => positions.map(at => (tokens[at] as { readonly v: string }).v);
  const numPlaces = placesOf(numDigits);
  const blank = intDigits.length > 0 && numerator === 0n && !numPlaces.includes('0');
  const gone = blank && numPlaces.every(place => place === '#');

  const texts = placeInteger(
    whole === 0n ? '' : String(whole),
    intDigits,
    tokens,
    blank && whole === 0n ? 'last' : null,
  );
  const wholeShows = intDigits.some(at => /\d/.test(texts[at]!));
  if (section.grouping && section.unbroken) groupPlaced(texts, intDigits, locale.group);

  if (!blank) {
    const placed = placeInteger(String(numerator), numDigits, tokens);
    for (const at of numDigits) texts[at] = placed[at]!;
    placeDenominator(String(denominator), denDigits, placesOf(denDigits), texts);
  } else if (!gone) {
    for (const at of [...numDigits, ...denDigits]) texts[at] = ' ';
  }

  const between = (text: string): string => {
    if (gone) return '';
    if (blank) return ' '.repeat(text.length);
    if (wholeShows) return text;
    return numPlaces.includes('?') ? ' '.repeat(text.length) : '';
  };
  const own = (text: string) => (gone ? '' : blank ? ' '.repeat(text.length) : text);
  const ownDenominator =
    fixedDen === null ? -1 : tokens.findIndex((token, at) => at > section.slash && token.t === 'denom');
  const lastWhole = intDigits.at(-1) ?? Number.POSITIVE_INFINITY;

  const drawn = emit(
    section,
    (token, at) => {
      switch (token.t) {
        case 'digit':
          return texts[at]!;
        case 'slash':
          return at === section.slash ? own('/') : '';
        case 'denom':
          return at === ownDenominator ? own(String(denominator)) : '';
        case 'point':
          return '.';
        case 'percent':
          return '%';
        default:
          return '';
      }
    },
    (text, at) => (at > lastWhole && at < numDigits[0]! ? between(text) : text),
  );
  return shown(section, drawn, minus && !isZero(magnitude));
}

/** Unlike a numerator, a denominator fills its placeholders from the left. */
function placeDenominator(digits: string, positions: readonly number[], places: readonly string[], texts: string[]) {
  if (digits.length > positions.length) {
    if (positions.length > 0) texts[positions[0]!] = digits;
    return;
  }
  positions.forEach((at, n) => {
    texts[at] = digits[n] ?? (places[n] === '?' ? ' ' : places[n] === '0' ? '0' : '');
  });
}
