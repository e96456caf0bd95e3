/** Questions about a value: the IS functions, TYPE, N, ERROR.TYPE, and the functions that ask about the computer. */
import type { FunctionDefinition, FunctionFamily, PlainValue, WorksheetFunction } from '../types.ts';
import { isBlank, isError, isRef, MISSING, NA, Unsupported, VALUE } from '../values.ts';
import { firstOfBlock, type LiftedValue, lifted, liftedValues, plain, takenEach } from './common.ts';

/** ERROR.TYPE's numbers; the other errors have none. */
const ERROR_NUMBERS: ReadonlyMap<string, number> = new Map([
  ['#NULL!', 1],
  ['#DIV/0!', 2],
  ['#VALUE!', 3],
  ['#REF!', 4],
  ['#NAME?', 5],
  ['#NUM!', 6],
  ['#N/A', 7],
  ['#GETTING_DATA', 8],
  ['#SPILL!', 9],
  ['#CALC!', 14],
]);

const READS_COMPUTER = 'which reads the layout and the computer, not just values';

/** What all questions about one value have in common. */
const asks = (question: (value: PlainValue) => boolean) =>
  ({
    args: 'value',
    word: 'a test',
    one: 'all',
    fn: (args, h) => lifted(args, h, ([value]) => question(plain(value))),
  }) satisfies Partial<FunctionDefinition>;

const never = () => NA;

export const info = (): FunctionFamily => ({
  ISBLANK: {
    ...asks(isBlank),
    does: 'TRUE for an empty cell.',
    phrase: '{1} is empty',
    opposite: '{1} is not empty',
  },
  ISNUMBER: {
    ...asks(value => typeof value === 'number'),
    does: 'TRUE for a number, a date or a time.',
    phrase: '{1} is a number',
    opposite: '{1} is not a number',
  },
  ISTEXT: {
    ...asks(value => typeof value === 'string'),
    does: 'TRUE for text.',
    phrase: '{1} is text',
    opposite: '{1} is not text',
  },
  ISNONTEXT: {
    ...asks(value => typeof value !== 'string'),
    does: 'TRUE for anything but text, an empty cell too.',
    phrase: '{1} is not text',
    opposite: '{1} is text',
  },
  ISLOGICAL: {
    ...asks(value => typeof value === 'boolean'),
    does: 'TRUE for TRUE and for FALSE.',
    phrase: '{1} is TRUE or FALSE',
    opposite: '{1} is not TRUE or FALSE',
  },
  ISERROR: {
    ...asks(isError),
    does: 'TRUE for any error.',
    phrase: '{1} is an error',
    opposite: '{1} is not an error',
  },
  ISERR: {
    ...asks(value => isError(value) && value.code !== '#N/A'),
    does: 'TRUE for any error but #N/A.',
    phrase: '{1} is an error other than #N/A',
  },
  ISNA: {
    ...asks(value => isError(value) && value.code === '#N/A'),
    does: 'TRUE for #N/A.',
    phrase: '{1} is #N/A',
    opposite: '{1} is not #N/A',
  },
  ISEVEN: {
    args: 'number',
    does: 'TRUE for an even number.',
    phrase: '{1} is even',
    word: 'a test',
    opposite: '{1} is not even',
    one: 'all',
    fn: parity(0),
  },
  ISODD: {
    args: 'number',
    does: 'TRUE for an odd number.',
    phrase: '{1} is odd',
    word: 'a test',
    opposite: '{1} is not odd',
    one: 'all',
    fn: parity(1),
  },
  ISREF: {
    args: 'value',
    does: 'TRUE for a reference.',
    phrase: '{1} is a reference',
    word: 'a test',
    opposite: '{1} is not a reference',
    notTyped: true,
    fn: ([node], h) => isRef(h.ev(node!)),
  },
  NA: {
    args: '',
    does: 'The error #N/A, for a value that is missing.',
    phrase: '#N/A',
    word: '#N/A',
    fn: () => NA,
  },
  'ERROR.TYPE': {
    args: 'error',
    does: 'The number of an error: 2 for #DIV/0!, 7 for #N/A.',
    phrase: 'the number of the error in {1}',
    word: 'an error number',
    one: 'all',
    fn: (args, h) =>
      lifted(args, h, ([value]) => {
        const one = plain(value);
        return (isError(one) ? ERROR_NUMBERS.get(one.code) : undefined) ?? NA;
      }),
  },
  TYPE: {
    args: 'value',
    does: 'What a value is: 1 a number, 2 text, 4 TRUE or FALSE, 16 an error, 64 a list.',
    phrase: 'the number for the kind of value in {1}',
    word: 'a kind of value',
    fn: typeNumber,
  },
  N: {
    args: 'value',
    does: 'The value as a number: TRUE is 1, text is 0.',
    phrase: 'the number value of {1}',
    word: 'a number',
    one: 'all',
    fn: (args, h) => liftedValues([firstOfBlock(args[0]!, h)], h, ([value]) => asNumber(value)),
  },
  CELL: {
    args: 'what, [cell]',
    does: 'A detail of a cell, such as its address or its format.',
    phrase: 'the {1} detail[ of {2}]',
    word: 'a detail',
    unsupported: READS_COMPUTER,
    volatile: true,
    lines: 'reads where a cell is and how it looks',
    sheets: { why: "reads a sheet's name", after: ['rename'] },
    fn: never,
  },
  INFO: {
    args: 'what',
    does: 'A detail of this computer, such as its system.',
    phrase: 'the {1} detail of this computer',
    word: 'a detail',
    unsupported: 'which reads the computer it runs on',
    volatile: true,
    lines: "reads the workbook's surroundings",
    sheets: { why: 'reads how many sheets there are', after: ['rename', 'add', 'copy', 'delete'] },
    fn: never,
  },
  ISFORMULA: {
    args: 'cell',
    does: 'TRUE for a cell that holds a formula.',
    phrase: '{1} holds a formula',
    word: 'a test',
    opposite: '{1} holds no formula',
    unsupported: 'not built yet',
    fn: never,
  },
  FORMULATEXT: {
    args: 'cell',
    does: 'The formula of a cell, as text.',
    phrase: 'the formula in {1}, as text',
    word: 'some text',
    notTyped: true,
    tells: 'formula',
    fn: formulaText,
  },
});

/** ISEVEN and ISODD, the number cut toward zero. */
function parity(rest: 0 | 1): WorksheetFunction {
  return (args, h) =>
    lifted(args, h, ([value]) => {
      if (typeof value === 'boolean') return VALUE;
      const n = h.toNumber(plain(value));
      return isError(n) ? n : Math.trunc(Math.abs(n)) % 2 === rest;
    });
}

const typeNumber: WorksheetFunction = ([node], h) => {
  const value = h.ev(node!);
  if ((typeof value === 'object' && value.kind === 'array') || h.isMany(value)) return 64;
  const one = h.scalar(value);
  if (typeof one === 'string') return 2;
  if (typeof one === 'boolean') return 4;
  return isError(one) ? 16 : 1;
};

const formulaText: WorksheetFunction = ([node], h) => {
  const value = h.ev(node!);
  if (isError(value)) return value;
  if (!isRef(value)) return VALUE;
  if (takenEach(value, h)) throw new Unsupported('FORMULATEXT of many cells at once');
  const { sheet, top, left } = value.areas[0]!;
  const text = h.ctx.model.formulaText?.(sheet, top, left) ?? null;
  return text ?? NA;
};

function asNumber(value: LiftedValue | undefined): PlainValue {
  if (typeof value === 'number') return value;
  if (typeof value === 'boolean') return value ? 1 : 0;
  return value !== undefined && value !== MISSING && isError(value) ? value : 0;
}
