/**
 * Names given inside a formula (LET), small formulas called with values (LAMBDA), and the functions that call one over a
 * list. A name stands for its value exactly as worked out: a reference stays a reference, a LAMBDA can be called.
 */
import { chargeList } from '../budget.ts';
import * as words from '../callwords.ts';
import type {
  ErrorValue,
  FormulaNode,
  FormulaValue,
  FunctionFamily,
  FunctionHelper,
  LambdaParam,
  LambdaValue,
  PlainValue,
  WorksheetFunction,
} from '../types.ts';
import {
  array,
  err,
  isArray,
  isError,
  isLambda,
  isRef,
  lambda as lambdaValue,
  MISSING,
  NA,
  refValue,
  Unsupported,
  VALUE,
  wrongCount,
} from '../values.ts';
import { oneArea } from './common.ts';
import { MOST_VALUES, madeCalc } from './lists.ts';

export const lambda = (): FunctionFamily => ({
  LET: {
    args: 'name, value, …2, result',
    most: 253,
    does: 'Gives values names to use in the result.',
    said: words.named,
    takes: count => count % 2 === 1,
    cells: (argument, count) => argument === count,
    fn: letNames,
  },
  LAMBDA: {
    args: '[name], …, what it works out',
    most: 254,
    does: 'A function of your own: the names it takes, then what it does with them.',
    said: words.lambda,
    array: 'always',
    fn: makeLambda,
  },
  ISOMITTED: {
    args: 'name',
    does: 'Inside a LAMBDA: TRUE when this was left out.',
    fn: ([node], h) => node!.t === 'param' && h.lookup(node!.name) === MISSING,
  },
  MAP: {
    args: 'list, …, LAMBDA',
    most: 254,
    does: 'Runs a LAMBDA on every value of a list.',
    array: 'always',
    gives: 'lists',
    fn: map,
  },
  REDUCE: {
    args: 'start, list, LAMBDA',
    does: 'Runs a LAMBDA through a list and gives where it ends.',
    array: 'always',
    gives: 2,
    fn: running(false),
  },
  SCAN: {
    args: 'start, list, LAMBDA',
    does: 'Runs a LAMBDA through a list and gives every step.',
    array: 'always',
    gives: 2,
    fn: running(true),
  },
  BYROW: {
    args: 'range, [LAMBDA]',
    does: 'Runs a LAMBDA on every row.',
    array: 'always',
    gives: 1,
    fn: byLine(false),
  },
  BYCOL: {
    args: 'range, [LAMBDA]',
    does: 'Runs a LAMBDA on every column.',
    array: 'always',
    gives: 1,
    fn: byLine(true),
  },
  MAKEARRAY: {
    args: 'rows, columns, LAMBDA',
    does: 'A block whose cells a LAMBDA works out from their row and column.',
    array: 'always',
    gives: 2,
    fn: makeArray,
  },
});

const letNames: WorksheetFunction = (args, h) => {
  let context = h.ctx;
  for (let i = 0; i + 1 < args.length; i += 2) {
    const name = args[i]!;
    if (name.t !== 'param' || name.optional) throw new Unsupported('a LET whose names are not names');
    context = h.bind(context, name.name, h.evWith(args[i + 1]!, context));
  }
  return h.evWith(args[args.length - 1]!, context);
};

const makeLambda: WorksheetFunction = (args, h) => {
  const params = args.slice(0, -1).map((node): LambdaParam => {
    if (node.t !== 'param') throw new Unsupported('a LAMBDA whose names are not names');
    return { name: node.name, optional: node.optional };
  });
  return lambdaValue(params, args[args.length - 1]!, h.ctx);
};

// ---------------------------------------------------------------- calling one over a list

/** The argument as a LAMBDA that takes so many values, or the answer of the whole call. */
function lambdaArg(node: FormulaNode, h: FunctionHelper): LambdaValue | ErrorValue {
  const value = h.ev(node);
  if (isLambda(value) || isError(value)) return value;
  return VALUE;
}

function countProblem({ params }: LambdaValue, n: number): ErrorValue | null {
  const required = params.filter(param => !param.optional).length;
  if (n >= required && n <= params.length) return null;
  if (required < params.length)
    throw new Unsupported(
      'a LAMBDA that may be left some of its values, given the wrong number of them, which Excel was not asked about',
    );
  return wrongCount(n);
}

/** More than one value where one goes: 1 given as a list, 2 as cells. */
type Many = { readonly many: 1 | 2 };

const isMany = (one: PlainValue | Many): one is Many => typeof one === 'object' && 'many' in one;

/** A LAMBDA's answer as the one value of its place. */
function oneOf(answer: FormulaValue, h: FunctionHelper): PlainValue | Many {
  if (isRef(answer)) return h.isMany(answer) ? { many: 2 } : h.scalar(answer);
  if (isArray(answer)) return h.isMany(answer) ? { many: 1 } : h.scalar(answer);
  if (isLambda(answer)) {
    h.ctx.model.madeCalc?.(7);
    return { ...err('#CALC!'), lambda: answer };
  }
  return answer === MISSING ? 0 : (answer as PlainValue);
}

/** A list of answers, place by place; the first answer of many values ends it. */
function listOfAnswers(
  height: number,
  width: number,
  answer: (row: number, column: number) => FormulaValue,
  h: FunctionHelper,
): FormulaValue {
  const rows: PlainValue[][] = [];
  for (let i = 0; i < height; i++) {
    chargeList(1, width);
    const row: PlainValue[] = [];
    for (let j = 0; j < width; j++) {
      const one = oneOf(answer(i, j), h);
      if (isMany(one)) return madeCalc(h, one.many);
      row.push(one);
    }
    rows.push(row);
  }
  return array(rows);
}

const map: WorksheetFunction = (args, h) => {
  const called = lambdaArg(args[args.length - 1]!, h);
  if (isError(called)) return called;
  const lists = args.slice(0, -1).map(node => h.toArray(h.evArray(node)).rows);
  const wrong = countProblem(called, lists.length);
  if (wrong !== null) return wrong;
  const height = Math.max(...lists.map(rows => rows.length));
  const width = Math.max(...lists.map(rows => rows[0]!.length));
  if (height * width > MOST_VALUES) throw new Unsupported('a MAP over more cells than a sheet has');
  return listOfAnswers(
    height,
    width,
    (i, j) =>
      h.apply(
        called,
        lists.map(rows => rows[i]?.[j] ?? NA),
      ),
    h,
  );
};

/** REDUCE, and SCAN, which keeps every step's value. */
function running(keepSteps: boolean): WorksheetFunction {
  return (args, h) => {
    const called = lambdaArg(args[2]!, h);
    if (isError(called)) return called;
    const wrong = countProblem(called, 2);
    if (wrong !== null) return wrong;
    let value = h.ev(args[0]!);
    const { rows } = h.toArray(h.evArray(args[1]!));
    const step = (i: number, j: number): FormulaValue => (value = h.apply(called, [value, rows[i]![j]!]));
    if (keepSteps) return listOfAnswers(rows.length, rows[0]!.length, step, h);
    for (let i = 0; i < rows.length; i++) for (let j = 0; j < rows[i]!.length; j++) step(i, j);
    return value === MISSING ? 0 : value;
  };
}

/** BYROW and BYCOL. Of a block of cells the LAMBDA is given cells, of a list a list. */
function byLine(columns: boolean): WorksheetFunction {
  return (args, h) => {
    const source = h.evArray(args[0]!);
    if (isError(source)) return source;
    if (args[1] === undefined || args[1].t === 'missing') return madeCalc(h, 1);
    const called = lambdaArg(args[1], h);
    if (isError(called)) return called;
    const wrong = countProblem(called, 1);
    if (wrong !== null) return wrong;

    const area = oneArea(source);
    let count: number;
    let line: (i: number) => FormulaValue;
    if (area !== null) {
      const { top, left, bottom, right } = area;
      count = columns ? right - left + 1 : bottom - top + 1;
      line = i =>
        refValue([columns ? { ...area, left: left + i, right: left + i } : { ...area, top: top + i, bottom: top + i }]);
    } else {
      const { rows } = h.toArray(source);
      count = columns ? rows[0]!.length : rows.length;
      line = i => {
        if (columns) chargeList(rows.length, 1);
        return array(columns ? rows.map(row => [row[i]!]) : [rows[i]!]);
      };
    }
    if (count > MOST_VALUES) throw new Unsupported('more lines than a sheet has');
    const answer = (i: number, j: number) => h.apply(called, [line(columns ? j : i)]);
    return columns ? listOfAnswers(1, count, answer, h) : listOfAnswers(count, 1, answer, h);
  };
}

const makeArray: WorksheetFunction = (args, h) => {
  const height = h.num(args[0]!);
  if (isError(height)) return height;
  const width = h.num(args[1]!);
  if (isError(width)) return width;
  if (!Number.isInteger(height) || !Number.isInteger(width) || height < 1 || width < 1) return VALUE;
  if (height * width > MOST_VALUES) throw new Unsupported('a MAKEARRAY bigger than a sheet');
  const called = lambdaArg(args[2]!, h);
  if (isError(called)) return called;
  const wrong = countProblem(called, 2);
  if (wrong !== null) return wrong;
  return listOfAnswers(height, width, (i, j) => h.apply(called, [i + 1, j + 1]), h);
};
