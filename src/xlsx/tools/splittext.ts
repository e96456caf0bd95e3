/**
 * A text cut into pieces for the columns beside it, as Excel's Text to Columns cuts it, and two ways a piece is read
 * that typing does not know.
 */
import type { Today } from '../numbers/types.ts';

export type CutOptions = {
  readonly by: 'separators' | 'widths';
  readonly tab?: boolean;
  readonly semicolon?: boolean;
  readonly comma?: boolean;
  readonly space?: boolean;
  /** One character of one's own. */
  readonly other?: string | null;
  /** Several separators in a row count as one. */
  readonly runs?: boolean;
  readonly quote?: string | null;
  /** Where pieces start, in characters from 0. */
  readonly widths?: readonly number[];
};

/** The separators chosen. */
export function separatorsOf({ tab, semicolon, comma, space, other }: CutOptions): ReadonlySet<string> {
  const chosen = [tab && '\t', semicolon && ';', comma && ',', space && ' ', other && [...other][0]];
  return new Set(chosen.flatMap(one => one || []));
}

/** At least one piece: an empty text gives one that is empty. */
export function piecesOf(text: string, options: CutOptions): readonly string[] {
  return options.by === 'widths' ? cutAtWidths(text, options.widths ?? []) : cutAtSeparators(text, options);
}

function cutAtWidths(text: string, widths: readonly number[]): readonly string[] {
  const starts = [...new Set([0, ...widths.filter(at => Number.isInteger(at) && at >= 0)])].sort((a, b) => a - b);
  return starts.map((start, at) => text.slice(start, starts[at + 1]));
}

function cutAtSeparators(text: string, options: CutOptions): readonly string[] {
  const separators = separatorsOf(options);
  const quote = options.quote || null;
  const chars = [...text];
  const pieces: string[] = [];
  let piece = '';
  let begins = true;
  for (let at = 0; at < chars.length; at++) {
    const char = chars[at]!;
    if (begins && char === quote) {
      // Two quotes inside are one; without an end the rest of the text is quoted.
      for (at++; at < chars.length; at++) {
        if (chars[at] === quote && chars[++at] !== quote) break;
        piece += chars[at];
      }
      at--;
      begins = false;
    } else if (separators.has(char)) {
      pieces.push(piece);
      piece = '';
      begins = true;
      while (options.runs && separators.has(chars[at + 1] ?? '')) at++;
    } else {
      piece += char;
      begins = false;
    }
  }
  return [...pieces, piece];
}

// ---- Pieces read ------------------------------------------------------------------------------------------------------

const ORDERS: readonly string[] = ['dmy', 'mdy', 'ymd', 'myd', 'dym', 'ydm'];

/** A year written with so many figures: 29 is 2029, 30 is 1930. */
const fullYear = (y: number, digits: number): number => (digits > 2 ? y : y < 30 ? 2000 + y : 1900 + y);

const isLeap = (y: number): boolean => (y % 4 === 0 && y % 100 !== 0) || y % 400 === 0;
const daysIn = (y: number, m: number): number =>
  m === 2 ? (isLeap(y) ? 29 : 28) : [4, 6, 9, 11].includes(m) ? 30 : 31;

const THREE_NUMBERS = /^ *(\d{1,4})[/\-. ](\d{1,4})[/\-. ](\d{1,4}) *$/;

/** 20251231, in any order: the year has four figures. */
const EIGHT_FIGURES = new Map(
  ORDERS.map(order => {
    const parts = Array.from(order, part => `(\\d{${part === 'y' ? 4 : 2}})`);
    return [order, new RegExp(`^ *${parts.join('')} *$`)];
  }),
);

/** A date written in an order of its own, or null. */
export function dateIn(piece: string, order: string): Today | null {
  const found = ORDERS.includes(order) ? (THREE_NUMBERS.exec(piece) ?? EIGHT_FIGURES.get(order)?.exec(piece)) : null;
  if (!found) return null;
  const written = (part: string): string => found[order.indexOf(part) + 1]!;
  const [year, month, day] = [written('y'), written('m'), written('d')];
  if (month.length > 2 || day.length > 2) return null;
  const [y, m, d] = [fullYear(Number(year), year.length), Number(month), Number(day)];
  if (y < 1900 || y > 9999 || m < 1 || m > 12 || d < 1 || d > daysIn(y, m)) return null;
  return { y, m, d };
}

const MINUS_AFTER = /^ *(\d[\d,]*(?:\.\d*)?|\.\d+)- *$/;

/** A number with its minus after it, or null. */
export function trailingMinus(piece: string): number | null {
  const found = MINUS_AFTER.exec(piece);
  return found ? -Number(found[1]!.replaceAll(',', '')) : null;
}
