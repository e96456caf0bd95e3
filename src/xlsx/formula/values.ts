/**
 * The values a formula computes with and their makers. Nothing is imported here but types and the budget, so that every
 * module of the language, the worksheet functions included, can start from these.
 */
import { charge, spend } from './budget.ts';
import type {
  ArrayValue,
  Blank,
  ErrorCode,
  ErrorValue,
  EvalContext,
  FormulaNode,
  FormulaValue,
  LambdaParam,
  LambdaValue,
  Missing,
  PlainValue,
  RefValue,
  SheetArea,
  TallRows,
} from './types.ts';
import { Unsupported } from './unsupported.ts';

export { orNull } from './unsupported.ts';
export { Unsupported };

export const BLANK: Blank = Object.freeze({ kind: 'blank' });

export const MISSING: Missing = Object.freeze({ kind: 'missing' });

const CODES: readonly ErrorCode[] = [
  '#NULL!',
  '#DIV/0!',
  '#VALUE!',
  '#REF!',
  '#NAME?',
  '#NUM!',
  '#N/A',
  '#GETTING_DATA',
  '#SPILL!',
  '#CALC!',
  '#FIELD!',
  '#BLOCKED!',
  '#CONNECT!',
  '#UNKNOWN!',
  '#BUSY!',
  '#PYTHON!',
];

const newError = (code: string): ErrorValue => Object.freeze({ kind: 'error', code });

/** The sixteen errors Excel has, one shared value each. */
export const ERRORS: readonly ErrorValue[] = Object.freeze(CODES.map(newError));

const BY_CODE: ReadonlyMap<string, ErrorValue> = new Map(ERRORS.map(error => [error.code, error]));

export function err(code: string): ErrorValue {
  return BY_CODE.get(code) ?? newError(code);
}

export const NULL: ErrorValue = err('#NULL!');
export const DIV0: ErrorValue = err('#DIV/0!');
export const VALUE: ErrorValue = err('#VALUE!');
export const REF: ErrorValue = err('#REF!');
export const NAME: ErrorValue = err('#NAME?');
export const NUM: ErrorValue = err('#NUM!');
export const NA: ErrorValue = err('#N/A');

export function isError(value: FormulaValue): value is ErrorValue {
  return typeof value === 'object' && value.kind === 'error';
}

export function isBlank(value: FormulaValue): value is Blank {
  return value === BLANK;
}

export function isRef(value: FormulaValue): value is RefValue {
  return typeof value === 'object' && value.kind === 'ref';
}

export function isArray(value: FormulaValue): value is ArrayValue {
  return typeof value === 'object' && value.kind === 'array';
}

/** What a function answers that works on cells alone, for a value that is none. */
export function notCells(value: FormulaValue): ErrorValue {
  if (isArray(value) && value.maybeCells)
    throw new Unsupported('the answer of TAKE or DROP as cells, which Excel was not asked about');
  return VALUE;
}

export function isLambda(value: FormulaValue): value is LambdaValue {
  return typeof value === 'object' && value.kind === 'lambda';
}

/** The rows are taken as they are: at least one, all of one length. */
export function array(rows: readonly (readonly PlainValue[])[]): ArrayValue {
  return { kind: 'array', rows };
}

/** An array of `height` rows: those of `head` and then the row `last` again and again. */
export function tallArray(tall: TallRows): ArrayValue {
  const { head, last, height } = tall;
  if (head.length >= height) return array(head);
  let rows: (readonly PlainValue[])[] | null = null;
  return {
    kind: 'array',
    tall,
    get rows() {
      // Whoever asks for them goes through them, the empty ones too.
      spend(Math.ceil((height * (last.length + 3)) / 16));
      if (rows === null) {
        charge(height * 8);
        // A list that grows value by value takes three times as long.
        const all = new Array<readonly PlainValue[]>(height);
        for (let i = 0; i < height; i++) all[i] = i < head.length ? head[i]! : last;
        rows = all;
      }
      return rows;
    },
  };
}

/** An array's rows with what repeats at its end said once. */
export function tallOf(value: ArrayValue): TallRows {
  return value.tall ?? { head: value.rows, last: value.rows.at(-1)!, height: value.rows.length };
}

/**
 * A row of one value for a list. Where the row before it says the same it is that very row, so that whoever goes on with
 * the list works on both at once.
 */
export function oneCell(value: PlainValue, before: readonly PlainValue[] | null | undefined): readonly PlainValue[] {
  return before !== null && before !== undefined && Object.is(before[0], value) ? before : [value];
}

export function refValue(areas: readonly SheetArea[]): RefValue {
  return { kind: 'ref', areas };
}

export function lambda(params: readonly LambdaParam[], body: FormulaNode, context: EvalContext): LambdaValue {
  return Object.freeze({ kind: 'lambda', params, body, context });
}

/** What a LAMBDA comes to when it is given another count of values than the `n` it takes. */
export function wrongCount(n: number): ErrorValue {
  return Object.freeze({ kind: 'error', code: '#VALUE!', argument: String(n) });
}

/** The smallest number with all its bits. Below it Excel gives 0 at one calculation and the number at another. */
const MIN_NORMAL = 2.2250738585072014e-308;

/** Finishes a number an operation came to, as a cell can hold it. */
export function num(n: number): number | ErrorValue {
  if (!Number.isFinite(n)) return NUM;
  if (n === 0) return 0;
  if (n < MIN_NORMAL && n > -MIN_NORMAL)
    throw new Unsupported('a number nearer zero than Excel keeps the same from one calculation to the next');
  return n;
}
