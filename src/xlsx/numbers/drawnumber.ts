/**
 * Numbers drawn: in a section of placeholders ("#,##0.00", "0%"), in a scientific one ("0.00E+00"), and in General,
 * the format of a cell that has none.
 *
 * A drawer is given the section, the number's magnitude and whether a minus is to be drawn. The minus stands before
 * everything else the section draws.
 */
import { digitsOf, exponent, fixed, isZero, roundSig, shift } from './decimal.ts';
import type {
  Decimal,
  FixedDigits,
  FormatToken,
  Locale,
  NumberSection,
  ScientificSection,
  ShownFill,
  ShownValue,
  TokenizedSection,
} from './types.ts';

/** The longest text a format draws. */
export const MAX_SHOWN = 255;

/** A text added up from more pieces than these is made anew: as long as it is held, it would hold every one of them. */
const MANY = 32;

type Drawn = { readonly text: string; readonly fill: ShownFill | null };

/**
 * A section's tokens in order: literals as written, a pad as one space, the first fill noted, and for everything else
 * what `draw` gives. `literal`, when given, decides what literals and pads add.
 */
export function emit(
  section: TokenizedSection,
  draw: (token: FormatToken, position: number) => string,
  literal?: (text: string, position: number) => string,
): Drawn {
  const { tokens } = section;
  let text = '';
  let fill: ShownFill | null = null;
  for (let at = 0; at < tokens.length; at++) {
    // What more than one piece makes is drawn as hashes when it is longer.
    if (text.length > MAX_SHOWN && tokens.length > 1) break;
    const token = tokens[at]!;
    if (token.t === 'lit' || token.t === 'pad') {
      const own = token.t === 'lit' ? token.v : ' ';
      text += literal ? literal(own, at) : own;
    } else if (token.t === 'fill') fill ??= { at: text.length, ch: token.v };
    else text += draw(token, at);
  }
  return { text: tokens.length > MANY ? text.split('').join('') : text, fill };
}

/** The answer for a drawn section, with its minus in front. */
export function shown(section: TokenizedSection, { text, fill }: Drawn, minus: boolean): ShownValue {
  if (!minus) return { text, color: section.color, fill, hashes: false };
  return { text: '-' + text, color: section.color, fill: fill && { at: fill.at + 1, ch: fill.ch }, hashes: false };
}

export function hashes(color: string | null): ShownValue {
  return { text: '', color, fill: null, hashes: true };
}

/**
 * Digits put into placeholders from the right: the text of each token position that has one. Placeholders left over
 * show "0", a space or nothing by their kind; digits left over go in front. `zeros` makes "#" show its zero too, in
 * all placeholders or in the last.
 */
export function placeInteger(
  digits: string,
  positions: readonly number[],
  tokens: readonly FormatToken[],
  zeros: 'all' | 'last' | null = null,
): string[] {
  const texts = new Array<string>(tokens.length).fill('');
  let left = digits.length;
  for (let n = positions.length - 1; n >= 0; n--) {
    const at = positions[n]!;
    if (left > 0) {
      const from = n === 0 ? 0 : left - 1;
      texts[at] = digits.slice(from, left);
      left = from;
    } else {
      const place = (tokens[at] as { readonly v: string }).v;
      const zero =
        place === '0' || (place === '#' && (zeros === 'all' || (zeros === 'last' && n === positions.length - 1)));
      texts[at] = zero ? '0' : place === '?' ? ' ' : '';
    }
  }
  return texts;
}

/** White space and digits with a separator every three digits; any other text unchanged. */
function group(text: string, separator: string): string {
  const digits = /^\s*(\d{4,})$/.exec(text)?.[1];
  if (digits === undefined) return text;
  const head = digits.length % 3;
  let grouped = digits.slice(0, head);
  for (let at = head; at < digits.length; at += 3) {
    grouped += (grouped === '' ? '' : separator) + digits.slice(at, at + 3);
  }
  return text.slice(0, text.length - digits.length) + grouped;
}

/** "10,000": how a count stands inside a sentence. */
export const counted = (count: number): string => group(String(count), ',');

/** The placed texts of these positions, grouped and put in the first; the others show nothing. */
export function groupPlaced(texts: string[], positions: readonly number[], separator: string): void {
  let whole = '';
  for (const at of positions) {
    whole += texts[at]!;
    texts[at] = '';
  }
  texts[positions[0]!] = group(whole, separator);
}

/** The value rounded to so many places, without the zeros past its own last digit. */
function roundedTo(value: Decimal, places: number): FixedDigits {
  return fixed(value, Math.min(places, Math.max(0, value.s)));
}

/** Decimal digits put into their placeholders: "#" and "?" drop the zeros that end the number. */
function placeDecimals(digits: string, positions: readonly number[], tokens: readonly FormatToken[], texts: string[]) {
  let needed = digits.length;
  while (needed > 0 && digits.charCodeAt(needed - 1) === 48) needed--;
  for (let n = 0; n < positions.length; n++) {
    const at = positions[n]!;
    const place = (tokens[at] as { readonly v: string }).v;
    texts[at] = n < needed || place === '0' ? (digits[n] ?? '0') : place === '?' ? ' ' : '';
  }
}

export function drawNumber(section: NumberSection, magnitude: Decimal, minus: boolean, locale: Locale): ShownValue {
  const { tokens, intDigits, decDigits, roles } = section;
  const power = 2 * section.percents - 3 * section.scale;
  const value = roundedTo(power === 0 ? magnitude : shift(magnitude, power), decDigits.length);
  const texts = placeInteger(value.int === '0' ? '' : value.int, intDigits, tokens);
  if (section.grouping && section.unbroken) groupPlaced(texts, intDigits, locale.group);
  placeDecimals(value.frac, decDigits, tokens, texts);

  const drawn = emit(section, (token, at) => {
    switch (token.t) {
      case 'digit':
        return texts[at]!;
      case 'point':
        return at === section.point ? locale.decimal : '.';
      case 'comma':
        return roles.get(at) === 'literal' ? ',' : '';
      case 'percent':
        return '%';
      case 'slash':
        return '/';
      default:
        return '';
    }
  });
  return shown(section, drawn, minus && !value.zero);
}

export function drawScientific(
  section: ScientificSection,
  magnitude: Decimal,
  minus: boolean,
  locale: Locale,
): ShownValue {
  const { tokens, intDigits, decDigits, expDigits, roles } = section;
  // No number has so many digits, and no cell shows them.
  if (intDigits.length > MAX_SHOWN) return hashes(section.color);
  const value = shift(magnitude, 2 * section.percents);
  const zero = isZero(value);
  // With several integer placeholders the exponent goes in steps of as many: "##0.0E+0" counts in thousands.
  const step = Math.max(1, intDigits.length);
  let power = zero ? 0 : Math.floor(exponent(value) / step) * step;
  let mantissa = roundedTo(shift(value, -power), decDigits.length);
  if (mantissa.int.length > step) {
    power += step;
    mantissa = roundedTo(shift(value, -power), decDigits.length);
  }

  const texts = placeInteger(mantissa.int, intDigits, tokens, zero ? 'all' : null);
  placeDecimals(mantissa.frac, decDigits, tokens, texts);
  const sign = power < 0 ? '-' : section.expSign === '+' ? '+' : '';
  const written = 'E' + sign + String(Math.abs(power)).padStart(expDigits.length, '0');

  const drawn = emit(section, (token, at) => {
    switch (token.t) {
      case 'digit':
        return at < section.exp ? texts[at]! : at === expDigits[0] ? written : '';
      case 'point':
        return locale.decimal;
      case 'comma':
        return roles.get(at) === 'literal' ? ',' : '';
      case 'percent':
        return '%';
      default:
        return '';
    }
  });
  return shown(section, drawn, minus && !zero);
}

// ---------------------------------------------------------------- General

/** How many characters General takes in a column wide enough, a minus sign not counted. */
export const GENERAL_ROOM = 11;

/**
 * A number in General, or null when not even its shortest form fits. `limit` is the characters it may take, a minus
 * sign included.
 */
export function general(d: Decimal, locale: Locale, limit?: number | null): string | null {
  if (isZero(d)) return '0';
  const room = limit == null ? GENERAL_ROOM : limit - (d.neg ? 1 : 0);
  if (room < 1) return null;
  const text = magnitudeInGeneral(d, locale, room);
  return text !== null && d.neg ? '-' + text : text;
}

function magnitudeInGeneral(d: Decimal, locale: Locale, room: number): string | null {
  const power = exponent(d);
  const whole = power >= 0 ? power + 1 : 1;
  if (whole > room) return generalScientific(d, locale, room);
  if (d.s <= 0) return digitsOf(d) + '0'.repeat(-d.s);
  let places = Math.max(0, room - 1 - whole);
  if (power <= -5) {
    if (d.s > room - 2) return generalScientific(d, locale, room);
    places = room - 2;
  }
  const { int, frac } = fixed(d, Math.min(places, d.s));
  if (int.length > room) return generalScientific(d, locale, room);
  let end = frac.length;
  while (end > 0 && frac.charCodeAt(end - 1) === 48) end--;
  return end === 0 ? int : int + locale.decimal + frac.slice(0, end);
}

/** General's scientific form of a magnitude, "1.23457E+11", in so many characters; null when it has no such form. */
function generalScientific(d: Decimal, locale: Locale, room: number = GENERAL_ROOM): string | null {
  let power = exponent(d);
  let sig = significant(power, room);
  if (sig === 0) return null;
  let rounded = roundSig(d, sig);
  if (exponent(rounded) !== power) {
    // 9.999999E+99 became 1E+100, whose exponent takes a character more.
    power = exponent(rounded);
    sig = significant(power, room);
    if (sig === 0) return null;
    rounded = roundSig(d, sig);
  }
  const digits = digitsOf(rounded);
  const size = String(Math.abs(power)).padStart(2, '0');
  return digits[0]! + (digits.length > 1 ? locale.decimal + digits.slice(1) : '') + (power < 0 ? 'E-' : 'E+') + size;
}

/** How many significant digits fit beside the point, "E", the sign and the exponent; 0 when none does. */
function significant(power: number, room: number): number {
  const size = Math.abs(power) >= 100 ? 3 : 2;
  const digits = room - 3 - size;
  if (digits >= 2) return digits;
  return room >= 3 + size ? 1 : 0;
}
