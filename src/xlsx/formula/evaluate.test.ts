import assert from 'node:assert/strict';
import { test } from 'node:test';
import { contextOf, modelOf, workOut } from '../../../test/cells.ts';
import { budgeted } from './budget.ts';
import { compare, numberText, toBool } from './coerce.ts';
import { cellResult } from './evaluate.ts';
import type { EvalContext, FormulaValue, FunctionEntry, PlainValue } from './types.ts';
import { BLANK, err, isArray, isError, lambda, num, refValue, tallOf, wrongCount } from './values.ts';

const FUNCTIONS: ReadonlyMap<string, FunctionEntry> = new Map<string, FunctionEntry>([
  [
    'LAMBDA',
    {
      min: 1,
      max: 255,
      fn: (args, { ctx }) =>
        lambda(
          args.slice(0, -1).map(arg => (arg.t === 'param' ? arg : { name: '?', optional: false })),
          args.at(-1)!,
          ctx,
        ),
    },
  ],
  ['IF', { min: 2, max: 3, fn: ([test, yes, no], h) => h.ev(h.bool(test!) === true ? yes! : no!) }],
  ['TODAY', { min: 0, max: 0, fn: () => 46_000, unsupported: 'whose answer changes with the clock', drawOk: true }],
  [
    'SUM',
    {
      min: 1,
      max: 255,
      fn: (args, h) => {
        let sum = 0;
        // Of a list with an end that repeats, only what is listed.
        for (const cell of tallOf(h.toArray(h.ev(args[0]!))).head.flat()) if (typeof cell === 'number') sum += cell;
        return sum;
      },
    },
  ],
]);

const SALES = {
  sheet: 1,
  part: '',
  name: 'Sales',
  displayName: 'Sales',
  area: { top: 1, left: 1, bottom: 4, right: 2 },
  headerRows: 1,
  totalsRows: 0,
  columns: ['Qty', 'Price'],
};

const MODEL = modelOf(
  {
    A1: 1,
    A2: 2,
    A3: 3,
    B1: 'x',
    B2: '3',
    C1: '#N/A',
    D5: 5,
    'Other!A1': 10,
    'Other!A2': 20,
    'Other!A3': 30,
    'Third!A1': 7,
  },
  {
    sheets: ['Sheet1', 'Other', 'Third'],
    tables: [SALES],
    names: {
      Two: '1+1',
      Triple: 'Sheet1!$A$1:$A$3*3',
      Moving: 'Sheet1!A1',
      Loop: 'Loop+1',
      Twice: 'LAMBDA(_xlpm.x,_xlpm.x*2)',
      Endless: 'LAMBDA(_xlpm.x,Endless(_xlpm.x)+Endless(_xlpm.x))',
      Fib: 'LAMBDA(_xlpm.n,IF(_xlpm.n<2,_xlpm.n,Fib(_xlpm.n-1)+Fib(_xlpm.n-2)))',
    },
  },
);

/** What a cell would hold, errors as their codes; for an array formula its whole answer. */
function found(text: string, fields: Partial<EvalContext> = {}): unknown {
  const context = contextOf(MODEL, FUNCTIONS, fields);
  const plain = (value: PlainValue): unknown => (isError(value) ? value.code : value);
  const value: FormulaValue = workOut(text, context);
  if (context.array && isArray(value)) return value.rows.map(row => row.map(plain));
  return plain(cellResult(value, context));
}

test('values turn into each other as in Excel', () => {
  const cases: readonly (readonly [string, unknown])[] = [
    ['TRUE+1', 2],
    ['Z9+1', 1],
    ['Z9', 0],
    ['""+1', '#VALUE!'],
    ['B2*2', 6],
    ['"three"*2', '#VALUE!'],
    ['"- 5"+0', -5],
    ['"50%"+0', 0.5],
    ['"\'5"+0', '#VALUE!'],
    ['C1+#REF!', '#N/A'],
    ['1/0', '#DIV/0!'],
    ['1E308*10', '#NUM!'],
    ['1&TRUE&Z9&1/3', '1TRUE0.333333333333333'],
    ['2<"1"', true],
    ['"Z"<FALSE', true],
    ['"abc"="ABC"', true],
    ['0.1+0.2=0.3', true],
    ['1=1.000000000000001', true],
    ['1=1.00000000000001', false],
    ['Z9=0', true],
    ['Z9=""', true],
    ['Z9=FALSE', true],
    ['Z9<TRUE', true],
    ['Z8=Z9', true],
    ['C1=1/0', '#N/A'],
    ['1=1/0', '#DIV/0!'],
  ];
  for (const [text, expected] of cases) assert.equal(found(text), expected, text);
  assert.throws(() => found('"24 Oct 10:30 or so"+0'), /^Unsupported: a date and time written in a way/);
  assert.equal(found('"10:30 or so"+0'), '#VALUE!');
  assert.equal(found('"09:00-17:00"+0'), '#VALUE!');
  assert.throws(() => num(1e-300 / 1e10), /^Unsupported: a number nearer zero/);
  assert.equal(toBool('true', {}), true);
  assert.equal(toBool('1', {}), err('#VALUE!'));
  assert.equal(compare('a', BLANK, {}), 1);
});

test('a number is written as text with at most fifteen digits', () => {
  const cases: readonly (readonly [number, string])[] = [
    [1 / 3, '0.333333333333333'],
    [1e20, '1E+20'],
    [-1e15, '-1000000000000000'],
    [-0, '0'],
    [1e-10, '0.0000000001'],
    [1234.5, '1234.5'],
  ];
  for (const [n, text] of cases) assert.equal(numberText(n), text);
});

test('the close-to-zero rule holds for the last step alone', () => {
  assert.equal(found('0.5-0.4-0.1'), 0);
  assert.equal(found('(0.5-0.4-0.1)'), -2.7755575615628914e-17);
  assert.equal(found('(0.5-0.4)-(0.1)'), 0);
  // By how far the answer's first binary place lies below the larger side's, fifty places or more.
  assert.equal(found('465.34603414215854-465.34603414215843'), 0);
  assert.equal(found('14.640519979921123-14.640519979921052'), 7.105427357601002e-14);
  assert.equal(found('1*(0.5-0.4-0.1)'), -2.7755575615628914e-17);
  assert.equal(found('+(0.1+0.2-0.3)'), 5.551115123125783e-17);
});

test('an ordinary formula takes one cell by its own place', () => {
  assert.equal(found('A1:A3', { row: 2, col: 9 }), 2);
  assert.equal(found('A1:A3', { row: 9, col: 9 }), '#VALUE!');
  assert.equal(found('A1:C1', { row: 9, col: 2 }), 'x');
  assert.equal(found('Other!A1:A3', { row: 3 }), 30);
  assert.equal(found('A1:B2', { row: 3, col: 3 }), '#VALUE!');
  assert.equal(found('(A1,A2)*2'), '#VALUE!');
});

test('references move with the copies of a shared formula', () => {
  assert.equal(found('A1', { dr: 2 }), 3);
  assert.equal(found('$A$1', { dr: 2 }), 1);
  assert.equal(found('A1', { dr: -1 }), '#REF!');
  assert.equal(found('SUM(A$2:A3)', { dr: -2 }), 3);
  assert.equal(found('SUM(A:A)', { dr: 5 }), 6);
  assert.equal(found('Nowhere!A1'), '#REF!');
});

test('the operators of references join, cross and gather', () => {
  assert.equal(found('A1:Nobody'), '#NAME?');
  assert.equal(found('SUM((A1):(A3))'), 6);
  assert.equal(found('A1:A3 A2:C2'), 2);
  assert.equal(found('A1:B2 C1:C5'), '#NULL!');
  assert.equal(found('Sheet1!A1:Other!B2'), '#VALUE!');
  assert.equal(found('(A1) (1+1)'), '#VALUE!');
});

test('an array formula works element by element', () => {
  const array = { array: true, arrayFormula: true };
  assert.deepEqual(found('{1,2,3}+{1;2}', array), [
    [2, 3, 4],
    [3, 4, 5],
  ]);
  assert.deepEqual(found('{1,2}+{1,2,3}', array), [[2, 4, '#N/A']]);
  assert.deepEqual(found('-A1:A3', array), [[-1], [-2], [-3]]);
  assert.equal(found('{1,2,3}+{1;2}'), 2);
});

test('a whole column costs its filled cells', () => {
  const within = (text: string) => budgeted(() => found(text, { array: true }), { left: 1_000 });
  assert.equal(within('SUM((A:A>1)*A:A)'), 5);
  assert.equal(within('SUM(-(A:Z&"x"="1x"))'), -1);
});

test('names and tables read their cells', () => {
  assert.equal(found('Two*2'), 4);
  assert.equal(found('Triple'), 3);
  assert.equal(found('SUM(Triple)'), 18);
  assert.equal(found('Nobody'), '#NAME?');
  assert.equal(found('SUM(Sales[Qty])'), 50);
  assert.equal(found('SUM(Sales)'), 50);
  assert.equal(found('Sales[[#This Row],[Qty]]', { row: 3 }), 30);
  assert.equal(found('Sales[[#This Row],[Qty]]', { row: 9 }), '#VALUE!');
  assert.equal(found('[Qty]'), '#REF!');
  assert.equal(found('Sales[#Totals]'), '#REF!');
  assert.throws(() => found('Moving'), /^Unsupported: the name Moving, whose cells move/);
  assert.throws(() => found('Loop'), /^Unsupported: names that refer to each other in a circle/);
  assert.throws(() => found('[1]Sheet1!A1'), /^Unsupported: a reference to another workbook/);
});

test('functions are called, refused or unknown', () => {
  assert.equal(found('FROG(1)'), '#NAME?');
  assert.throws(() => found('STOCKHISTORY(1)'), /^Unsupported: STOCKHISTORY, which this app cannot calculate yet/);
  assert.throws(() => found('TODAY(1)'), /^Unsupported: TODAY, whose answer changes with the clock/);
  assert.equal(found('TODAY()', { drawing: true }), 46_000);
  assert.equal(found('IF(1)'), '#VALUE!');
  assert.throws(() => found('Two(1)'), /^Unsupported: the name Two called with values/);
});

test('LAMBDAs are called with their values', () => {
  assert.equal(found('LAMBDA(_xlpm.x,_xlpm.x+1)(2)'), 3);
  assert.equal(found('Twice(4)'), 8);
  assert.equal(found('Fib(10)'), 55);
  assert.equal(found('LAMBDA(_xlpm.x,_xlpm.x)'), '#CALC!');
  assert.equal(found('_xlpm.x'), '#NAME?');
  assert.deepEqual(workOut('LAMBDA(_xlpm.x,_xlpm.y,1)(1)', contextOf(MODEL, FUNCTIONS)), wrongCount(2));
  assert.deepEqual(workOut('LAMBDA(_xlpm.x,_xlop.y,1)(1,2,3)', contextOf(MODEL, FUNCTIONS)), wrongCount(2));
  assert.throws(() => found('(1+1)(2)'), /^Unsupported: something called with values that is not a LAMBDA/);
});

test('a formula without end is refused', () => {
  assert.throws(() => found('Endless(1)'), /^Unsupported: (LAMBDAs called more than 32 deep|names that refer)/);
  assert.throws(() => found('Fib(30)'), /^Unsupported: more steps than this app takes/);
});

test('a reference may name cells of several sheets', () => {
  const value = workOut('Sheet1:Third!A1', contextOf(MODEL));
  const area = { top: 1, left: 1, bottom: 1, right: 1 };
  assert.deepEqual(value, refValue([0, 1, 2].map(sheet => ({ sheet, ...area }))));
});
