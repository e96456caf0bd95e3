/** The built-in money formats as this computer's regional settings have them. */
import type { MoneyCodes, SystemSettings } from './types.ts';

/** Where the sign stands beside a number, "$" and "n", by Windows' number for it. */
const POSITIVE: readonly string[] = ['$n', 'n$', '$ n', 'n $'];

/** Where the sign stands in an amount below zero, with its minus or brackets, by Windows' number for it. */
const NEGATIVE: readonly string[] = [
  ...['($n)', '-$n', '$-n', '$n-', '(n$)', '-n$', 'n-$', 'n$-'],
  ...['-n $', '-$ n', 'n $-', '$ n-', '$ -n', 'n- $', '($ n)', '(n $)'],
];

/** The codes that Excel stores for the money formats 5 to 8; null for all of them where the settings do not say. */
export function currencyCodes(settings: SystemSettings): MoneyCodes {
  const sign = settings.currency ?? '';
  const positive = POSITIVE[Number(settings.currencyPositive || Number.NaN)];
  const negative = NEGATIVE[Number(settings.currencyNegative || Number.NaN)];
  if (sign === '' || sign.includes('"') || positive === undefined || negative === undefined) return () => null;
  // Amounts above zero leave the room that a bracket or a minus behind the others takes.
  const room = negative.endsWith(')') ? '_)' : negative.endsWith('-') ? '_-' : '';
  return id => {
    if (!(id === 5 || id === 6 || id === 7 || id === 8)) return null;
    const amount = (arrangement: string): string =>
      arrangement.replace(/./g, mark => {
        if (mark === '$') return `"${sign}"`;
        return mark === 'n' ? (id <= 6 ? '#,##0' : '#,##0.00') : `\\${mark}`;
      });
    return `${amount(positive)}${room};${id % 2 === 0 ? '[Red]' : ''}${amount(negative)}`;
  };
}
