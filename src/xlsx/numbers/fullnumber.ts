/** A number in no format at all: on a sheet shown with its formulas, and in a formula's steps. */

/** Written out in full while that takes no more characters than this, the sign not counted. */
const MOST = 21;

/** To fifteen figures. */
export function numberText(x: number): string {
  if (x === 0) return '0';
  if (Number.isInteger(x) && Math.abs(x) < 1e15) return String(x);
  const [figures, power] = Math.abs(x).toExponential(14).split('e');
  const digits = figures!.replace('.', '').replace(/0+$/, '');
  const e = Number(power);
  const sign = x < 0 ? '-' : '';
  const full = inFull(digits, e);
  if (full.length <= MOST) return sign + full;
  const rest = digits.length > 1 ? `.${digits.slice(1)}` : '';
  return `${sign}${digits[0]}${rest}E${e < 0 ? '-' : '+'}${String(Math.abs(e)).padStart(2, '0')}`;
}

/** `e` is the power of ten of the first digit. */
function inFull(digits: string, e: number): string {
  if (e < 0) return `0.${'0'.repeat(-e - 1)}${digits}`;
  if (e >= digits.length - 1) return digits + '0'.repeat(e - digits.length + 1);
  return `${digits.slice(0, e + 1)}.${digits.slice(e + 1)}`;
}
