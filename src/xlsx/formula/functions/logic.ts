/**
 * The logical functions. Those that choose (IF, IFS, IFERROR, IFNA, SWITCH) work out only what decides and the branch
 * it leads to, so an error or a refusal elsewhere never counts.
 */
import * as words from '../callwords.ts';
import { agreed } from '../textorder.ts';
import type {
  ErrorValue,
  FormulaNode,
  FormulaValue,
  FunctionFamily,
  FunctionHelper,
  PlainValue,
  WorksheetFunction,
} from '../types.ts';
import { isArray, isError, isRef, MISSING, NA, VALUE } from '../values.ts';
import { eachCell, eachItem, type LiftedValue, lifted, liftedValues, plain, takenEach } from './common.ts';

export const logic = (): FunctionFamily => ({
  IF: {
    args: 'test, when true, [when false]',
    does: 'One value when a test is true, another when it is not.',
    said: words.choice,
    word: 'a choice',
    one: [1],
    chooses: true,
    // Arguments count from 1 here, so these are the two branches, whose values can become the
    // answer.
    cells: argument => argument > 1,
    fn: choose,
  },
  IFS: {
    args: 'test, when true, …2',
    most: 254,
    does: 'The value beside the first test that is true.',
    said: words.choice,
    word: 'a choice',
    array: 'always',
    chooses: true,
    // Tests stand at odd places and their answers at even ones.
    cells: argument => argument % 2 === 0,
    fn: chooseFirst,
  },
  IFERROR: {
    args: 'value, if an error',
    does: 'The value, or something else when it comes to an error.',
    phrase: '{1}, or {2} if that is an error',
    word: 'a value',
    one: 'all',
    chooses: true,
    cells: () => true,
    fn: insteadOf(isError),
  },
  IFNA: {
    args: 'value, if #N/A',
    does: 'The value, or something else when it comes to #N/A.',
    phrase: '{1}, or {2} if that is #N/A',
    word: 'a value',
    one: 'all',
    chooses: true,
    cells: () => true,
    fn: insteadOf(isNA),
  },
  AND: {
    args: 'test, …',
    does: 'TRUE when every test is true.',
    said: words.allOf(' and '),
    word: 'a test',
    fn: overInputs((trues, count) => trues === count),
  },
  OR: {
    args: 'test, …',
    does: 'TRUE when at least one test is true.',
    said: words.allOf(' or '),
    word: 'a test',
    fn: overInputs(trues => trues > 0),
  },
  XOR: {
    args: 'test, …',
    does: 'TRUE when an odd number of the tests is true.',
    said: words.either,
    word: 'a test',
    fn: overInputs(trues => trues % 2 === 1),
  },
  NOT: {
    args: 'test',
    does: 'TRUE when the test is false, FALSE when it is true.',
    said: words.not,
    phrase: 'not ({1})',
    word: 'a test',
    one: 'all',
    fn: (args, h) =>
      lifted(args, h, ([value]) => {
        // The error must be handed on before the negation, since an error is an object and `!`
        // would turn it into FALSE.
        const holds = h.toBool(value!);
        return isError(holds) ? holds : !holds;
      }),
  },
  TRUE: {
    args: '',
    does: 'The value TRUE.',
    phrase: 'TRUE',
    word: 'TRUE',
    fn: () => true,
  },
  FALSE: {
    args: '',
    does: 'The value FALSE.',
    phrase: 'FALSE',
    word: 'FALSE',
    fn: () => false,
  },
  SWITCH: {
    args: 'value, match, answer, …2',
    most: 254,
    does: 'The answer beside the first match for a value; one more at the end is for none.',
    said: words.switched,
    word: 'a choice',
    array: 'always',
    chooses: true,
    // Answers stand at 3, 5 and so on, and the last argument counts too, as it may be the answer
    // for no match: of four arguments these are 3 and 4.
    cells: (argument, count) => argument > 1 && (argument % 2 === 1 || argument === count),
    fn: switchCase,
  },
});

/** The argument at a place of the call: FALSE beyond those given, 0 where it is left empty. */
function branch(args: readonly FormulaNode[], at: number, h: FunctionHelper): FormulaValue {
  // The node is worked out here and not before, so a caller that picks one place leaves the others
  // untouched. IF(FALSE,1) has no third argument and gives FALSE; IF(TRUE,,1) gives 0.
  const node = args[at];
  if (node === undefined) return false;
  const value = h.ev(node);
  return value === MISSING ? 0 : value;
}

const isNA = (value: PlainValue) => isError(value) && value.code === '#N/A';

/** An element chosen from a list; 0 where the argument was left empty. */
const chosen = (value: LiftedValue | undefined): PlainValue =>
  value === undefined ? false : value === MISSING ? 0 : (value as PlainValue);

const choose: WorksheetFunction = (args, h) => {
  const condition = h.ev(args[0]!);
  if (takenEach(condition, h)) {
    // Over a list of conditions both branches are worked out, and each place takes its own element.
    return liftedValues([condition, branch(args, 1, h), branch(args, 2, h)], h, ([value, then, otherwise]) => {
      // A test that is an error spoils its own place and no other. IF({TRUE;FALSE;TRUE},{1;2})
      // gives 1, FALSE for the branch not given, and #N/A where the second list has run out.
      const holds = h.toBool(value!);
      return isError(holds) ? holds : chosen(holds ? then : otherwise);
    });
  }
  const holds = h.toBool(condition);
  // A test that cannot be read as true or false, such as "x", ends the call before either branch
  // is worked out.
  if (isError(holds)) return holds;
  return branch(args, holds ? 1 : 2, h);
};

const chooseFirst: WorksheetFunction = (args, h) => {
  // An odd count leaves a test without its answer. That is settled before any test is worked out,
  // so IFS(TRUE,1,TRUE) is #N/A although its first test holds.
  if (args.length % 2 === 1) return NA;
  for (let i = 0; i < args.length; i += 2) {
    const condition = h.ev(args[i]!);
    if (takenEach(condition, h)) {
      // Tests to the left were single values and false, so they are dropped. From here on
      // everything is worked out, even what a single test would have skipped, and the values again
      // alternate between test and answer, starting at 0.
      const rest = args.slice(i + 1).map(node => h.ev(node));
      return liftedValues([condition, ...rest], h, values => {
        for (let j = 0; j < values.length; j += 2) {
          const holds = h.toBool(values[j]!);
          if (isError(holds)) return holds;
          if (holds) return chosen(values[j + 1]);
        }
        return NA;
      });
    }
    const holds = h.toBool(condition);
    if (isError(holds)) return holds;
    if (holds) return branch(args, i + 1, h);
  }
  return NA;
};

/** IFERROR and IFNA: the second argument where the first comes to such an error, else the first as it is. */
function insteadOf(fails: (value: PlainValue) => boolean): WorksheetFunction {
  return (args, h) => {
    const value = h.ev(args[0]!);
    if (takenEach(value, h)) {
      // The check looks at the plain value, but the element itself is passed on, so that one left
      // empty still becomes 0.
      return liftedValues([value, branch(args, 1, h)], h, ([one, other]) => chosen(fails(plain(one)) ? other : one));
    }
    // The value is brought to a single one for the check alone. What is returned below is the
    // value as it came, which keeps a range a reference: SUM(IFERROR(B1:B3,0)) adds the whole
    // range.
    if (fails(h.scalar(value))) return branch(args, 1, h);
    return value === MISSING ? 0 : value;
  };
}

/** AND, OR and XOR: how many inputs there are and how many of them hold. Text in cells is no input. */
function overInputs(answer: (trues: number, count: number) => boolean): WorksheetFunction {
  return (args, h) => {
    let trues = 0;
    let count = 0;
    // Returns an error to stop the walk and null to go on. Text and empty cells add to neither
    // count, and a number other than 0 holds.
    const take = (value: PlainValue): ErrorValue | null => {
      if (isError(value)) return value;
      if (typeof value === 'boolean' || typeof value === 'number') {
        count++;
        if (value !== false && value !== 0) trues++;
      }
      return null;
    };
    for (const node of args) {
      const value = h.ev(node);
      // An argument left empty is no input, so AND(A3,,0) weighs two values and not three.
      if (value === MISSING) continue;
      // A single value goes through toBool first, so "TRUE" counts and "yes" is an error. Values
      // of ranges and lists go to `take` unread, which passes over their text.
      const wrong = isRef(value)
        ? eachCell(value, h, take)
        : isArray(value)
          ? eachItem(value, take)
          : take(h.toBool(value));
      // Inputs are read on even when the answer seems settled, so an error after a TRUE still
      // decides OR.
      if (wrong !== null) return wrong;
    }
    // Without this check AND over no inputs would be TRUE, as 0 equals 0.
    return count === 0 ? VALUE : answer(trues, count);
  };
}

const switchCase: WorksheetFunction = (args, h) => {
  const subject = h.ev(args[0]!);
  if (takenEach(subject, h)) return switchEach([subject], args.slice(1), h);
  const value = h.scalar(subject);
  if (isError(value)) return value;
  // The condition leaves out a lone last argument. With six arguments the cases are at 1 and 3,
  // and place 5 is the answer for no match.
  for (let i = 1; i + 1 < args.length; i += 2) {
    const item = h.ev(args[i]!);
    // The cases already passed are dropped in pairs, so the count stays even or odd as it was, and
    // switchEach can still tell from it whether an answer for no match is there.
    if (takenEach(item, h)) return switchEach([value, item], args.slice(i + 1), h);
    const same = matches(value, h.scalar(item), h);
    // An error in a case ends the search even if a later case would match: SWITCH(1,D1,2,1,3) is
    // #N/A when D1 is.
    if (isError(same)) return same;
    if (same) return branch(args, i + 1, h);
  }
  // The value and its pairs make an odd count, so an even one means that an answer for no match
  // stands at the end.
  return args.length % 2 === 0 ? branch(args, args.length - 1, h) : NA;
};

/** SWITCH over a list of values or cases: everything left of the call is worked out, and each place finds its own. */
function switchEach(known: readonly FormulaValue[], rest: readonly FormulaNode[], h: FunctionHelper): FormulaValue {
  return liftedValues([...known, ...rest.map(node => h.ev(node))], h, values => {
    const value = plain(values[0]);
    if (isError(value)) return value;
    // This follows the same steps as switchCase, but over values already worked out: an error in a
    // case ends the search for that place alone.
    for (let i = 1; i + 1 < values.length; i += 2) {
      const same = matches(value, plain(values[i]), h);
      if (isError(same)) return same;
      if (same) return chosen(values[i + 1]);
    }
    return values.length % 2 === 0 ? chosen(values[values.length - 1]) : NA;
  });
}

function matches(value: PlainValue, item: PlainValue, h: FunctionHelper): boolean | ErrorValue {
  // Two texts are compared apart from other values, as their match can be refused: "ae" and "æ"
  // are. Other pairs go by h.compare, under which 0.1+0.2 finds 0.3.
  if (typeof value === 'string' && typeof item === 'string') return agreed(value, item);
  const order = h.compare(value, item, true);
  return isError(order) ? order : order === 0;
}
