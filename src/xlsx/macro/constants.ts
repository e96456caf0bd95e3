/** Excel's and VBA's own constants that macros may name here, by their names in lower case. */
import type { MacroValue } from './types.ts';
import { num } from './values.ts';

/**
 * Joins a table of numbers and a table of texts into one map of macro values, giving each number
 * the kind Integer or Long by its size.
 */
const NUMBERS: readonly [name: string, value: number][] = [
  ['xlUp', -4162],
  ['xlDown', -4121],
  ['xlToLeft', -4159],
  ['xlToRight', -4161],
  ['xlSolid', 1],
  ['xlAutomatic', -4105],
  ['xlNone', -4142],
  ['xlCenter', -4108],
  ['xlLeft', -4131],
  ['xlRight', -4152],
  ['xlGeneral', 1],
  ['xlBottom', -4107],
  ['xlTop', -4160],
  ['xlContext', -5002],
  ['xlJustify', -4130],
  ['xlDistributed', -4117],
  ['xlCentreAcrossSelection', 7],
  ['xlCenterAcrossSelection', 7],
  ['vbBlack', 0],
  ['vbRed', 0xff],
  ['vbGreen', 0xff00],
  ['vbYellow', 0xffff],
  ['vbBlue', 0xff0000],
  ['vbMagenta', 0xff00ff],
  ['vbCyan', 0xffff00],
  ['vbWhite', 0xffffff],
  ['vbTrue', -1],
  ['vbFalse', 0],
];

const WORDS: readonly [name: string, value: string][] = [
  ['vbCrLf', '\r\n'],
  ['vbNewLine', '\r\n'],
  ['vbLf', '\n'],
  ['vbCr', '\r'],
  ['vbTab', '\t'],
  ['vbNullString', ''],
];

/**
 * Look-ups need lower case: xlUp is under xlup. Its -4162 fits within 32,767 and becomes an
 * Integer, while vbGreen, 65,280, becomes a Long. Texts go in as they are.
 */
export const CONSTANTS: ReadonlyMap<string, MacroValue> = new Map(
  [...NUMBERS.map(([name, v]) => [name, num(v, Math.abs(v) <= 32_767 ? 'Integer' : 'Long')] as const), ...WORDS].map(
    ([name, value]): [string, MacroValue] => [name.toLowerCase(), value],
  ),
);
