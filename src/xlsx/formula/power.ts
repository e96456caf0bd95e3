/** Excel's a^b, the power operator and the POWER function alike. */
import { powInteger, powReal } from './excelmath.ts';
import type { ErrorValue } from './types.ts';
import { DIV0, isError, NUM, num, Unsupported } from './values.ts';

export function power(a: number, b: number): number | ErrorValue {
  if (a === 0) return b === 0 ? NUM : b < 0 ? DIV0 : 0;
  if (Number.isInteger(b)) return a === 10 ? powerOfTen(b) : num(powInteger(a, b));
  if (b < 0) {
    const positive = power(a, -b);
    if (!isError(positive)) return num(1 / positive);
    if (a < 0) return positive;
    throw new Unsupported('a power so far from 1 that the positive one overflows');
  }
  if (a > 0) return b === 0.5 ? Math.sqrt(a) : num(powReal(a, b));
  // A negative number has an odd root, where 1/b comes out whole in doubles.
  const root = 1 / b;
  return Number.isInteger(root) && root % 2 !== 0 ? num(-powReal(-a, b)) : NUM;
}

/** Ten to a whole power is the double nearest to it, not what multiplying comes to. */
function powerOfTen(n: number): number | ErrorValue {
  if (n > 400) return NUM;
  if (n < -400) return 0;
  return num(n >= 0 ? Number(`1e${n}`) : 1 / Number(`1e${-n}`));
}
