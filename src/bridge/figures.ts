/** "12,000.5" and "12.000,5": thousands are told from decimals by what stands after them. */
const POINT_LAST = /^[+-]?[1-9]\d{0,2}(?:,\d{3})+(?:\.\d*)?$/;
const COMMA_LAST = /^[+-]?[1-9]\d{0,2}(?:\.\d{3})+,\d*$/;

const FIGURE = /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?$/i;

/**
 * A figure as people type it into a box of its own: with its thousands parted, a sign of money or a per cent sign, and with
 * a comma for decimals, as many computers write them. Not a number for anything else.
 */
export function figureTyped(text: string): number {
  const bare = text.replace(/\s+/g, '').replace('−', '-');
  const plain = bare.replace(/^([+-]?)\p{Sc}/u, '$1').replace(/(?:\p{Sc}|%)$/u, '');
  const whole = POINT_LAST.test(plain) ? plain.replaceAll(',', '') : plain;
  const read = (COMMA_LAST.test(whole) ? whole.replaceAll('.', '') : whole).replace(',', '.');
  const figure = FIGURE.test(read) ? Number(read) : Number.NaN;
  return Number.isFinite(figure) ? figure : Number.NaN;
}

const DECIMAL_COMMA = /^[+-]?(?:\d+|[1-9]\d{0,2}(?:[.\s]\d{3})+),\d+\s?%?$/;
const OWN_THOUSANDS = /^[+-]?[1-9]\d{0,2}(?:[.\s]\d{3})+$/;
const PARTING = /(?<=\d)[.\s](?=\d)/g;

/**
 * What a cell would have to be given for a figure typed with a decimal comma, as a sentence; null for any other text. Three
 * figures behind the comma are taken for thousands, unless the computer's own decimals have one: there a point before three
 * may have been meant to part thousands.
 */
export function decimalPoint(typed: string, ownComma = false): string | null {
  const text = typed.trim();
  if (ownComma && OWN_THOUSANDS.test(text)) {
    return `A point marks decimals here, and a comma parts thousands: ${text.replace(PARTING, ',')}.`;
  }
  if (!DECIMAL_COMMA.test(text) || (!ownComma && POINT_LAST.test(text))) return null;
  return `Decimals take a point here: ${text.replace(PARTING, '').replace(',', '.')}.`;
}
