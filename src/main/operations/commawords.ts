/** What is said of a formula in which a comma parts two values, where people write one figure with it. */
import { FUNCTION_HELP } from '../../xlsx/formula/functions/index.ts';

/** Functions that take any number of values: one more changes the answer, and nobody is told. */
const TAKE_ANY: ReadonlySet<string> = new Set(
  FUNCTION_HELP.filter(({ args }) => /^[^,]+, …$/.test(args)).map(({ name }) => name),
);

/** Texts, names in quotes and constants in braces; a call's name with its bracket; brackets; a figure, a comma and a figure. */
const PIECES =
  /"[^"]*"|'[^']*'|\{[^}]*\}|(?<call>[A-Za-z_][\w.]*)?\(|\)|(?<![\w.$\]])(?<whole>\d+),(?<places>\d+)(?![\w.:!(])/g;

export function commaSaid(typed: string): string | null {
  if (!/^[=+-]/.test(typed) || !/\d,\d/.test(typed)) return null;
  /** The calls and brackets that are open; '' for brackets alone. */
  const open: string[] = [];
  for (const { 0: piece, groups: { call = '', whole, places } = {} } of typed.matchAll(PIECES)) {
    if (piece.endsWith('(')) open.push(call.toUpperCase());
    else if (piece === ')') open.pop();
    else if (whole !== undefined && TAKE_ANY.has(open.at(-1) ?? '')) {
      return `${open.at(-1)} took ${whole},${places} for two values, as decimals take a point here: ${whole}.${places}.`;
    }
  }
  return null;
}
