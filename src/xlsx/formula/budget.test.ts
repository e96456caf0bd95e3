/*
 * Pins down the limits that budget.ts sets, by working formulas out on one small sheet that all
 * tests share. Each formula goes through `answer` or `budgeted`, with a cut-down budget where a
 * refusal should come soon and with the whole one where time is measured. The last test leaves
 * formulas aside and spends made-up amounts, so that its thresholds follow from the constants in
 * budget.ts and move when those do.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Cells, contextOf, modelOf, workOut } from '../../../test/cells.ts';
import { type Budget, budgeted, charge, expectTexts, learnText, spend, together, whileTime } from './budget.ts';
import { cellResult } from './evaluate.ts';
import { FUNCTIONS } from './functions/index.ts';
import type { PlainValue } from './types.ts';
import { Unsupported } from './values.ts';

/**
 * Column A holds 1 to 500, column B fifty different texts ten times each, and C1 one text of
 * 24,000 letters. The expected values further down are worked out from these figures.
 */
const cells: { [ref: string]: Cells[string] } = {};
for (let row = 1; row <= 500; row++) {
  cells[`A${row}`] = row;
  cells[`B${row}`] = `item ${row % 50}`;
}
cells['C1'] = 'a text of many letters, '.repeat(1000);
const context = contextOf(modelOf(cells), FUNCTIONS, { array: true, arrayFormula: true });

/**
 * Gives the one-letter parameters of the LAMBDAs the prefix that workbook files store them with.
 * It minds case, so references such as A1 stay as they are, and a letter before a bracket is left
 * alone.
 */
const named = (text: string) => text.replace(/\b([abrc])\b(?!\()/g, '_xlpm.$1');

/** A thirtieth of what a formula of a person's has: whatever is charged is then refused after a few hundredths of a second. */
const SMALL: Partial<Budget> = { left: 200_000, room: 5_000_000 };

/**
 * Turning the result into a cell's value stands inside the budget too, since a list may only be
 * gone through there. Without `budget` the formula has the full one.
 */
function answer(text: string, budget?: Partial<Budget>): PlainValue {
  return budgeted(() => cellResult(workOut(text, context), context), budget);
}

/** Each would take minutes or fill the memory: whatever makes or goes through many values is charged before it does. */
const HEAVY: readonly string[] = [
  // Cells gone through that nobody lists.
  'SUM(LEN(A1:XFD1048576))',
  'COUNTA(LEN(D1:XFD1048576))',
  'AND(ISBLANK(D1:XFD1048576))',
  'SUM((D1:D1048576=TRANSPOSE(E1:E1048576))*1)',
  'MAX(A:A*TRANSPOSE(A:A))',
  'SUMPRODUCT(A1:A1048576*A1:XFD1)',
  'SUMXMY2(D1:XFD1048576,D1:XFD1048576)',
  // Letters of texts in lists.
  'SUM(LEN(MAKEARRAY(1024,1024,LAMBDA(r,c,REPT("x",32767)))))',
  'ROWS(REPT(B1:B500,4000))',
  'SUM(LEN(SUBSTITUTE(REPT("ab",16000-SEQUENCE(500)),"b","c")))',
  'COUNTA(REPT("x",30000)&SEQUENCE(100000))',
  'SUM(SEARCH("*a*b*c*x",C1&SEQUENCE(5000)))',
  'ROWS(UNIQUE(C1&SEQUENCE(5000)))',
  // Lists made, and made again.
  'SUM(SEQUENCE(1048576))',
  'ROWS(UNIQUE(SEQUENCE(1000000)))',
  'ROWS(SORT(SEQUENCE(1000,1000)))',
  'ROWS(REDUCE("",SEQUENCE(100000),LAMBDA(a,b,VSTACK(a,b))))',
  'COLUMNS(REDUCE("",SEQUENCE(100000),LAMBDA(a,b,HSTACK(a,b))))',
  'ROWS(EXPAND(1,1000000,1,0))',
  'ROWS(TOCOL(D1:M100000))',
  'COLUMNS(TOROW(D1:M100000))',
  'ROWS(WRAPROWS(SEQUENCE(1000000),10))',
  'ROWS(CHOOSEROWS(A1:A500,SEQUENCE(1000000)^0))',
  'ROWS(TAKE(D1:XFD1048576,-5))',
  'COLUMNS(SORTBY(D1:XFD1048576,D1:D1048576))',
  'ROWS(FILTER(D1:XFD1048576,D1:XFD1=0))',
  'COLUMNS(TRANSPOSE(D1:XFD1048576))',
  // A little, often.
  'SUM(MAP(SEQUENCE(1000,1000),LAMBDA(a,a+1)))',
  'SUM(BYROW(D1:D1048576,LAMBDA(a,SUM(a))))',
  'ROWS(SCAN(0,SEQUENCE(1000000),LAMBDA(a,b,a+b)))',
  'SUM(COUNTIF(B1:B500,B1:B500&SEQUENCE(1,500)))',
  'SUM(XLOOKUP(SEQUENCE(100000),SEQUENCE(1000),SEQUENCE(1000),0))',
  'SUM(ATAN(SEQUENCE(5000)))',
  'SUM(IFERROR(VALUE("no number "&SEQUENCE(50000)),0))',
  'SUM(NETWORKDAYS(1,SEQUENCE(200)*900,SEQUENCE(15000)))',
  'SUM(SEARCH(REPT("a",SEQUENCE(300)+500),"b"))',
  'ROWS(TEXTAFTER(B1:B500,"x"&SEQUENCE(20000)))',
  'ROWS(TEXTSPLIT("a",SEQUENCE(18000)))',
  'SUM(SWITCH(B1:B500&SEQUENCE(1,20),C1,1,2))',
  'NETWORKDAYS(1,2,SEQUENCE(40000))',
  'ROWS(UNIQUE(SEQUENCE(1,60000)))',
  'SUM(BYCOL(SEQUENCE(300,300),LAMBDA(a,SUM(a))))',
  'SUM(MAP(SEQUENCE(400),LAMBDA(a,LEN(CONCAT(A1:A500)))))',
  'MODE(ROW(A1:A50000))',
  'ROWS(ROW(A1:A150000))',
];

test('a formula that would take minutes or all of the memory ends in a refusal', () => {
  for (const text of HEAVY) {
    // A refusal for nesting reads "more steps inside each other" and does not match: these
    // formulas have to fail for their size.
    const refusal = {
      name: 'Unsupported',
      message: /^(more steps than|more room than|a list of more than|a MAP over)/,
    };
    assert.throws(() => answer(named(text), SMALL), refusal, text);
  }
});

/** What comes to an answer though it looks at very much, and what is much work for each of a few values. */
const LONG: readonly string[] = [
  'A1+LEN(TEXTJOIN(",",TRUE,D1:XFD1048576))',
  'LEN(TEXTJOIN(",",FALSE,D1:XFD1048576))',
  'A1+LEN(CONCAT(D1:XFD1048576))',
  'COUNTA(CONCATENATE(REPT("ab",16000),A:A,B1:B500&SEQUENCE(1,500)))',
  'SUM(LEN(MAP(SEQUENCE(200000),LAMBDA(a,TEXT(a,REPT("0",200))))))',
  'SUM(LEN(TEXT("x"&SEQUENCE(20000),REPT("@",9000))))',
  'COUNTA(ATAN2(SEQUENCE(100000),1E+300))',
  'COUNTA(POWER(1+SEQUENCE(100000),1E+300))',
];

test('no formula takes over two seconds, whatever it comes to', () => {
  for (const text of [...HEAVY, ...LONG]) {
    // Processor time of this thread, in microseconds, so that other programs at work on the
    // computer do not count.
    const before = process.threadCpuUsage();
    try {
      answer(named(text));
    } catch (error) {
      // A refusal in time is as good as an answer here; any other error is a failure of the
      // formula itself.
      if (!(error instanceof Unsupported)) throw error;
    }
    const ms = process.threadCpuUsage(before).user / 1000;
    assert.ok(ms < 2000, `${text} took ${Math.round(ms)} ms`);
  }
});

test('what people write over whole columns stays far inside it', () => {
  // The values follow from the cells: 101 to 500 add up to 120,200, and "item 7" stands below row
  // 200 in rows 7, 57, 107 and 157, which makes 328.
  const cases: readonly (readonly [string, PlainValue])[] = [
    ['SUM((A:A>100)*A:A)', 120_200],
    ['SUMPRODUCT((B:B="item 7")*(A:A<200)*A:A)', 328],
    ['SUM(LEN(B1:B500))', 3400],
    ['ROWS(UNIQUE(B1:B500))', 50],
    ['COUNTIF(B:B,"*7")', 50],
    ['SUM(MAP(A1:A500,LAMBDA(a,a*2)))', 250_500],
    ['LEN(TEXTJOIN(", ",TRUE,SORT(B1:B500)))', 4398],
  ];
  for (const [text, value] of cases) assert.equal(answer(named(text), SMALL), value, text);
});

test('what was made on the way gives its room back', () => {
  // Each step makes a list of 64 kilobytes.
  const room = { left: 10_000_000, room: 1_000_000 };
  // Sixty lists of 64,000 bytes are 3,840,000 in all, far over the room of 1,000,000, so this
  // passes only if each is given back after its turn.
  const often = named('SUM(MAP(SEQUENCE(60),LAMBDA(a,SUM(SEQUENCE(1000)))))');
  assert.equal(
    budgeted(() => workOut(often, context), room),
    30_030_000,
  );
  // Here the list is still held and doubles each time: after 14 turns it has 16,384 rows of 64
  // bytes, or 1,048,576 bytes.
  const held = named('ROWS(REDUCE(1,SEQUENCE(15),LAMBDA(a,b,VSTACK(a,a))))');
  assert.throws(() => budgeted(() => workOut(held, context), room), /more room than/);
});

test('many formulas together have one time, and nobody takes its end for a refusal of theirs', () => {
  const work = () =>
    budgeted(() => {
      // With the 10 steps that `budgeted` adds for each formula, one call costs the change 410.
      spend(400);
      return 'done';
    });
  // Stands for a caller that keeps a refusal as the formula's result. The end of a change's time
  // is no `Unsupported` and has to pass through it.
  const tried = () => {
    try {
      return work();
    } catch (error) {
      if (error instanceof Unsupported) return 'refused';
      throw error;
    }
  };
  // Four calls cost 1,640 steps. Of 1,000, the third call overdraws but still finishes, and the
  // fourth is not begun. The inner `together` has no time of its own, so its `instead` is not
  // asked.
  const many = (steps: number) =>
    together(
      () => [tried(), tried(), together(tried, () => 'inner'), tried()].join(),
      () => 'too much',
      steps,
    );
  assert.equal(many(2_000), 'done,done,done,done');
  assert.equal(many(1_000), 'too much');
  assert.equal(work(), 'done', 'what comes after has its own time');
  // The first million bytes are free and the other 49 million cost a step for every 16, so each
  // call takes 3,062,510 steps. Two overdraw the 5,000,000, which only a third call notices.
  const large = () => budgeted(() => charge(50_000_000));
  const held = (times: number) =>
    together<number | string>(
      () => Array.from({ length: times }, large).length,
      () => 'too much',
      5_000_000,
    );
  assert.deepEqual([held(2), held(3)], [2, 'too much'], 'clearing away what each held takes time as well');
  // Reading has three times the 5,000 steps, at 9 a letter: 1,600 letters take 14,400 of the
  // 15,000, and 1,700 would take 15,300.
  const read = (letters: number) =>
    together(
      () => learnText('x'.repeat(letters)) ?? tried(),
      unread => (unread ? 'unread' : 'too much'),
      5_000,
    );
  assert.deepEqual([read(1_600), read(1_700)], ['done', 'unread'], 'reading what they say has a time of its own');
  const expected = (letters: number) =>
    together(
      () => expectTexts(letters) ?? 'begun',
      unread => (unread ? 'unread' : 'too much'),
      5_000,
    );
  assert.deepEqual(
    [expected(1_600), expected(1_700)],
    ['begun', 'unread'],
    'and where it is too short, that is known before any is read',
  );
  let begun = 0;
  const counted = () => {
    begun++;
    return work();
  };
  // The first call leaves 90 of 500 steps, the second overdraws them and still answers, and the
  // third gives null without raising `begun`.
  const drawn = together(
    () => [1, 2, 3].map(() => whileTime(counted)),
    () => [],
    500,
  );
  assert.deepEqual([drawn, begun], [['done', 'done', null], 2], 'nor is anything begun after it');
});
