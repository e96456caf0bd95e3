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
  return FIGURE.test(read) ? Number(read) : Number.NaN;
}
