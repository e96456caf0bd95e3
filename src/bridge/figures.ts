/** "12,000.5" and "12.000,5": thousands are told from decimals by what stands after them. */
const POINT_LAST = /^[+-]?[1-9]\d{0,2}(?:,\d{3})+(?:\.\d*)?$/;
const COMMA_LAST = /^[+-]?[1-9]\d{0,2}(?:\.\d{3})+,\d*$/;

const FIGURE = /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?$/i;

/** What stands for money beside a figure. */
const MONEY = String.raw`(?:\p{Sc}|CHF|EUR|GBP|USD|PLN|zł|kr|Kč|Ft|Fr)\.?`;
const MONEY_BEFORE = new RegExp(`^([+-]?)\\s*${MONEY}\\s*(?=[+-]?[\\d,.])`, 'u');
const MONEY_AFTER = new RegExp(`(?<=\\d)\\s*${MONEY}$`, 'u');

const lessMoney = (text: string): string => text.replace(MONEY_BEFORE, '$1').replace(MONEY_AFTER, '');

/**
 * A figure as people type it into a box of its own: with its thousands parted, a sign of money or a per cent sign, and with
 * a comma for decimals, as many computers write them. Not a number for anything else.
 */
export function figureTyped(text: string): number {
  const bare = text.replace(/\s+|(?<=\d)['’](?=\d{3})/g, '').replace('−', '-');
  const plain = lessMoney(bare).replace(/%$/, '');
  const whole = POINT_LAST.test(plain) ? plain.replaceAll(',', '') : plain;
  const read = (COMMA_LAST.test(whole) ? whole.replaceAll('.', '') : whole).replace(',', '.');
  const figure = FIGURE.test(read) ? Number(read) : Number.NaN;
  return Number.isFinite(figure) ? figure : Number.NaN;
}

const DECIMAL_COMMA = /^[+-]?(?:\d*|[1-9]\d{0,2}(?:[.\s'’]\d{3})+),\d+\s?%?$/;
const OWN_THOUSANDS = /^[+-]?[1-9]\d{0,2}(?:[.\s]\d{3})+$/;
const APOSTROPHES = /^[+-]?[1-9]\d{0,2}(?:['’]\d{3})+(?:\.\d+)?$/;
const PARTING = /(?<=\d)[.\s'’](?=\d)/g;
/** A cell takes a sign of money for no text only where it touches the figure. */
const TOUCHING = /^[+-]?\p{Sc}[\d.,]+$|^[+-]?[\d.,]+\p{Sc}$/u;

/**
 * What a cell would have to be given for a figure typed with a decimal comma, as a sentence; null for any other text. Three
 * figures behind the comma are taken for thousands, unless the computer's own decimals have one: there a point before three
 * may have been meant to part thousands, and an amount may have its sign.
 */
export function decimalPoint(typed: string, ownComma = false): string | null {
  const text = typed.trim().replace(/^−/, '-');
  const bare = lessMoney(text);
  if (APOSTROPHES.test(bare)) {
    return `A point marks decimals here, and a comma parts thousands: ${bare.replace(/['’]/g, ',')}.`;
  }
  if (ownComma && OWN_THOUSANDS.test(bare)) {
    return `A point marks decimals here, and a comma parts thousands: ${bare.replace(PARTING, ',')}.`;
  }
  if (DECIMAL_COMMA.test(bare) && (ownComma || !POINT_LAST.test(bare))) {
    return `Decimals take a point here: ${bare.replace(PARTING, '').replace(',', '.')}.`;
  }
  const isAmount = ownComma && bare !== text && !TOUCHING.test(text) && FIGURE.test(bare);
  return isAmount ? `An amount is typed without its sign here: ${bare}.` : null;
}

/** What has become a text in a cell, or another figure, for how it was written; null for all that is as it was meant. */
export function writtenHere(typed: string, ownComma: boolean): string | null {
  const narrow = /[０-９]/.test(typed) ? typed.trim().normalize('NFKC') : '';
  if (/^[-+]?[\d.,:/%-]+$/.test(narrow)) return `Full-width figures are text here. Type ${narrow}.`;
  // Apostrophes part thousands also at computers whose decimals have a point.
  const says = ownComma || /\d['’]\d/.test(typed) ? decimalPoint(typed, true) : null;
  // As books and web pages print it, which makes a text of every figure copied from them.
  const printed = /^−\s?([\d.,]*\d%?)$/.exec(typed.trim());
  return says ?? (printed ? `A minus is typed as - here: -${printed[1]}.` : null);
}

const TAKEN = /^[+-]?€?(?:\d+(?:,\d{3,})*)?(?:\.\d+)?(?:\s?%|€)?$/;

/**
 * Whether a cell takes a figure for another, a thousand times as large or small: 12,500 at a computer whose decimals have a
 * comma, 1.500 at one that parts thousands with a point.
 */
export function isThousandfold(typed: string, ownComma: boolean, thousands: string): boolean {
  const isTaken = ownComma && TAKEN.test(typed.trim()) && writtenHere(typed, true) !== null;
  return isTaken && (thousands === '.' || typed.includes(','));
}

/** The signs that figures are written with. */
type FigureMarks = { readonly decimal: string; readonly thousands: string };

const TYPED: FigureMarks = { decimal: '.', thousands: ',' };

const anyOf = (sign: string): string => (sign === ' ' ? '\\s' : sign === "'" ? "['’]" : sign.replace(/\W/g, '\\$&'));

/**
 * Reads figures written with signs of their own, and with one of money, as a cell takes them: 2.500,00 € as 2,500.00. Null
 * for a text that is no such figure, and for every text where the signs are those that a cell knows.
 */
export function figureReader({ decimal, thousands }: FigureMarks): (text: string) => string | null {
  if (decimal === TYPED.decimal && thousands === TYPED.thousands) return () => null;
  const [point, part] = [anyOf(decimal), anyOf(thousands)];
  // Before decimals every other sign can only part thousands.
  const parts = [',', '.', ' ', "'"].filter(sign => sign !== decimal).map(anyOf);
  const whole = `\\d*|\\d{1,3}(?:${part}\\d{3})+|\\d{1,3}(?:(?:${parts.join('|')})\\d{3})+(?=${point})`;
  const figure = new RegExp(`^([+-]?)(?=\\D?\\d)(${whole})(?:${point}(\\d*))?(\\s?%)?$`);
  return text => {
    const found = figure.exec(lessMoney(text.trim().replace(/^−\s?/, '-')));
    if (found === null) return null;
    const [, sign = '', before = '', places, percent = ''] = found;
    return `${sign}${before.replace(/\D/g, ',')}${places === undefined ? '' : `.${places}`}${percent}`;
  };
}

const ONE_PART = /^([+-]?[1-9]\d{0,2})[.,](\d{3})$/;

/**
 * Why a figure cannot be taken for a box's at a computer whose decimals have a comma: what stands before its last three may
 * be thousands, or a whole number. Null for every other text.
 */
export function readTwoWays(typed: string): string | null {
  const found = ONE_PART.exec(lessMoney(typed.trim()).replace(/\s*%$/, ''));
  if (found === null) return null;
  const [, before, after] = found;
  const short = String(Number(`${before}.${after}`));
  // With three decimals it would be asked about again.
  const decimals = /\.\d{3}$/.test(short) ? `${short}0` : short;
  return `${typed.trim()} can mean two figures here: type ${before}${after}, or ${decimals}.`;
}
