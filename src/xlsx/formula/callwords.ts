/** The words of calls that no phrase fits, each over its arguments; a function's record names them. */
import type { BinaryOp, FnNode, FormulaNode, Said, SaidCall } from './types.ts';
import {
  bindingOf,
  bracketed,
  choicesOf,
  isComparison,
  isNothing,
  joined,
  listed,
  numberWords,
  say,
} from './wordpieces.ts';

/**
 * The number that an argument plainly states, without working anything out: TRUE is 1, FALSE and
 * an argument left empty are 0, and a minus before a number is followed, so -1 gives -1. A
 * reference, a text, a sum or no argument at all gives null, which callers must keep apart from 0.
 */
export function literalOf(node: FormulaNode | undefined): number | null {
  switch (node?.t) {
    case 'num':
      return node.v;
    case 'bool':
      return node.v ? 1 : 0;
    case 'missing':
      return 0;
    case 'neg':
      return node.a.t === 'num' ? -node.a.v : null;
    default:
      return null;
  }
}

/**
 * Comparisons only. An operator that is not here, such as a plus, leaves `not` without words.
 */
const OPPOSITES: { readonly [op in BinaryOp]?: string } = {
  '=': ' is not ',
  '<>': ' is ',
  '>': ' is at most ',
  '<': ' is at least ',
  '>=': ' is less than ',
  '<=': ' is more than ',
};

/**
 * A function under the NOT is asked for its own opposite; a comparison is turned round here, so
 * that NOT(A1>5) becomes "A1 is at most 5".
 */
export function not(call: SaidCall): Said | null {
  const test = call.args[0];
  if (test?.t === 'fn') return call.opposite(test);
  if (test?.t !== 'op') return null;
  const opposite = OPPOSITES[test.op];
  if (opposite === undefined) return null;
  // The two sides are dressed up as the arguments of a call, so that `said` can reach them as 1
  // and 2.
  const inner = call.again({ t: 'fn', name: '', raw: '', args: [test.a, test.b] });
  // Compared with nothing, only the other side is said, whichever side that is.
  if ((test.op === '=' || test.op === '<>') && (isNothing(test.a) || isNothing(test.b)))
    return say(inner.said(isNothing(test.b) ? 1 : 2), test.op === '=' ? ' is not empty' : ' is empty');
  return say(inner.said(1), opposite, bracketed(inner.said(2), isComparison(test.b)));
}

/**
 * Each answer comes before its test, and the brackets keep the whole apart from the words around
 * it.
 */
export function choice(call: SaidCall, node: FnNode): Said | null {
  const choices = choicesOf(node);
  if (choices === null) return null;
  const tests = choices.tests.map(({ test, answer }) => say(call.words(answer), ' if ', call.words(test)));
  const last = choices.last === null ? '' : say(', else ', call.words(choices.last));
  return say('(', joined(tests, ', '), last, ')');
}

/**
 * Numbers given to `said` count from 1, so `at` is the place of a case and `at + 1` that of its
 * answer. With six arguments the pairs are 2 and 3, then 4 and 5, and the sixth is the "else"; an
 * odd count has none.
 */
export function switched(call: SaidCall): Said | null {
  const { args } = call;
  if (args.length < 3) return null;
  const pairs: Said[] = [];
  for (let at = 2; at < args.length; at += 2) {
    const test = at === 2 ? say(' if ', call.said(1), ' is ') : ' if it is ';
    pairs.push(say(call.said(at + 1), test, call.said(at)));
  }
  return say(joined(pairs, ', '), args.length % 2 === 0 ? say(', else ', call.said(args.length)) : '');
}

/** A MATCH that says both what it looks for and where. */
const isMatch = (node: FormulaNode | undefined): node is FnNode =>
  node?.t === 'fn' && node.name === 'MATCH' && node.args.length >= 2;

/**
 * Has words only where a MATCH finds the row: INDEX(C:C,MATCH(E1,A:A,0)) is the value of C:C where
 * A:A is E1.
 */
export function index(call: SaidCall): Said | null {
  const [, row, col] = call.args;
  if (!isMatch(row)) return null;
  // The arguments of a MATCH are said as if they were INDEX's own.
  const found = (match: FnNode): Said => say(call.words(match.args[1]!), ' is ', call.words(match.args[0]!));
  if (isMatch(col))
    return say('the value of ', call.said(1), ' on the row where ', found(row), ' and the column where ', found(col));
  // A column given in some other way has no wording here.
  if (call.given(3)) return null;
  return say('the value of ', call.said(1), ' where ', found(row), matchWay(row.args[2]));
}

const NEAREST_BELOW = ', or the nearest below it';

/** Left out it is 1, left empty 0. */
function matchWay(way: FormulaNode | undefined): string {
  // `literalOf` gives null for no argument as well, so the default has to be put in first. A type
  // that is worked out gives null, and then nothing is said of the nearest.
  const type = way === undefined ? 1 : literalOf(way);
  return type === 1 ? NEAREST_BELOW : type === -1 ? ', or the nearest above it' : '';
}

export const match = (call: SaidCall): Said => say(call.fill('where {1} sits in {2}'), matchWay(call.args[2]));

/**
 * The count is looked at first: with fewer than four arguments the nearest counts, and only a
 * fourth that is plainly 0 or FALSE asks for the exact value.
 */
export const lookedUp =
  (phrase: string) =>
  (call: SaidCall): Said =>
    say(call.fill(phrase), call.args.length >= 4 && call.literal(4) === 0 ? '' : NEAREST_BELOW);

/**
 * The additions follow the order fallen back on: how near, then what stands in, then the
 * direction. Other modes add no words.
 */
export function xlookup(call: SaidCall): Said {
  const near = call.literal(5);
  return say(
    call.fill('the value of {3} where {2} is {1}'),
    near === -1 ? ', or the next smaller' : near === 1 ? ', or the next larger' : '',
    call.given(4) ? say(', or ', call.said(4), ' if it is not there') : '',
    call.literal(6) === -1 ? ', looking from the end' : '',
  );
}

export function rounded(how: string) {
  return (call: SaidCall): Said => {
    // What binds loosely, such as a sum, is bracketed, or the rounding would seem to concern its
    // last part only.
    const value = bracketed(call.said(1), call.args[0] !== undefined && bindingOf(call.args[0]) <= 6);
    const places = call.literal(2);
    if (places === 0) return say(value, ` ${how} to a whole number`);
    // Negative places round to the left of the point: -2 gives 10 ** 2, the nearest 100.
    if (places !== null && places < 0 && Number.isInteger(places))
      return say(value, ` ${how} to the nearest ${numberWords(10 ** -places)}`);
    return say(value, ` ${how} to `, call.said(2), places === 1 ? ' place' : ' places');
  };
}

export function ranked(which: string) {
  return (call: SaidCall): Said => {
    const place = call.literal(2);
    if (place === 1) return say(`the ${which} in `, call.said(1));
    if (place !== null && place > 0 && Number.isInteger(place))
      return say(`the ${ordinal(place)} ${which} in `, call.said(1));
    return say(`the ${which} but `, call.said(2), ' in ', call.said(1));
  };
}

/**
 * 11 to 13 take "th" whatever their last digit, so 112 is 112th but 22 is 22nd. Last digits from 4
 * up find nothing in the list and fall to "th" as well.
 */
function ordinal(n: number): string {
  const teen = n % 100 >= 11 && n % 100 <= 13;
  const end = teen ? undefined : ['th', 'st', 'nd', 'rd'][n % 10];
  return `${n}${end ?? 'th'}`;
}

export function percentile(call: SaidCall): Said {
  const part = call.literal(2);
  // A stated share from 0 to 1 is said as a percentage, 0.9 as 90%; anything else is said as it
  // stands.
  const far = part !== null && part >= 0 && part <= 1 ? `${numberWords(part * 100)}%` : call.said(2);
  const ends = call.name === 'PERCENTILE.EXC' ? ', the ends left out' : '';
  return say('the value ', far, ' of the way up ', call.said(1), ends);
}

/**
 * The place in this list is the function number that SUBTOTAL takes, so the order must stay. The
 * two spreads and the two variances, of a sample and of a whole, share their words.
 */
const SUBTOTALS = [
  '',
  'the average of',
  'how many numbers are in',
  'how many are not empty in',
  'the largest of',
  'the smallest of',
  'the product of',
  'the spread of',
  'the spread of',
  'the total of',
  'the variance of',
  'the variance of',
];

export function subtotal(call: SaidCall): Said {
  const kind = call.literal(1) ?? 0;
  // 101 to 111 mean the same as 1 to 11 with hidden rows left out: 109 is looked up as 9, the
  // total. A number beyond the list gets the general words.
  const visible = kind > 100;
  const what = SUBTOTALS[visible ? kind - 100 : kind];
  const rest = listed(call.args.slice(1).map(call.words));
  return what ? say(`${what} `, rest, visible ? ', leaving out hidden rows' : '') : say('a subtotal of ', rest);
}

/**
 * With a third argument the cells tested and the cells taken differ, so both are said; without it
 * they are the same.
 */
export const ofMatching =
  (what: string) =>
  (call: SaidCall): Said =>
    call.given(3)
      ? say(`${what} `, call.said(3), ' where ', call.said(1), ' is ', call.condition(2))
      : say(`${what} the cells of `, call.said(1), ' that are ', call.condition(2));

export const ofCharacters =
  (end: string) =>
  (call: SaidCall): Said =>
    !call.given(2) || call.literal(2) === 1
      ? say(`the ${end} character of `, call.said(1))
      : say(`the ${end} `, call.said(2), ' characters of ', call.said(1));

export function monthsAway(call: SaidCall): Said {
  const end = call.name === 'EOMONTH';
  const start = end ? 'the last day of the month ' : 'the date ';
  const months = call.literal(2);
  // With months that are not stated, the sign is unknown, so they are said as "after".
  if (months === null) return say(start, call.said(2), ' months after ', call.said(1));
  // No months away has no direction: what is left is the date itself, or the end of its own month.
  if (months === 0) return end ? say(start, 'of ', call.said(1)) : call.said(1);
  const size = Math.abs(months);
  const away = `${numberWords(size)} ${size === 1 ? 'month' : 'months'} ${months < 0 ? 'before' : 'after'} `;
  return say(start, away, call.said(1));
}

const UNITS = new Map([
  ['Y', 'whole years'],
  ['M', 'whole months'],
  ['D', 'days'],
  ['MD', 'days, months left out'],
  ['YM', 'months, years left out'],
  ['YD', 'days, years left out'],
]);

export function timeBetween(call: SaidCall): Said {
  // Units are found in either case. One that is unknown or comes from a cell is said as the
  // argument it is.
  const unit = call.args[2]?.t === 'str' ? UNITS.get(call.args[2].v.toUpperCase()) : undefined;
  return unit === undefined
    ? call.fill('the time from {1} to {2} in {3}')
    : say(`the ${unit} from `, call.said(1), ' to ', call.said(2));
}

export function whatIf(call: SaidCall): Said | null {
  const start = 'a what-if table: ';
  if (call.given(1)) {
    const down = call.given(2) ? say(', and each down the side in ', call.said(2)) : '';
    return say(start, 'each figure along the top tried in ', call.said(1), down);
  }
  return call.given(2) ? say(start, 'each figure down the side tried in ', call.said(2)) : null;
}

/**
 * Names and values come in pairs and the last argument is what is worked out with them, so the
 * count must be odd: of five, 1 and 3 are names and 5 is the result.
 */
export function named(call: SaidCall): Said | null {
  const { args } = call;
  if (args.length < 3 || args.length % 2 === 0) return null;
  const names: Said[] = [];
  for (let at = 1; at < args.length; at += 2) names.push(say(call.said(at), ' as ', call.said(at + 1)));
  return say('with ', listed(names), ': ', call.said(args.length));
}

/**
 * All arguments but the last are parameters; the last is the body.
 */
export function lambda(call: SaidCall): Said | null {
  const names = call.args.slice(0, -1).map(name => {
    return say(call.words(name), name.t === 'param' && name.optional ? ' (if given)' : '');
  });
  if (call.args.length === 0) return null;
  return say('a LAMBDA of ', names.length === 0 ? 'nothing' : listed(names), ': ', call.said(call.args.length));
}

/**
 * An XOR holds when an odd number of its arguments do, which for two means exactly one.
 */
export function either(call: SaidCall): Said | null {
  if (call.args.length === 0) return null;
  if (call.args.length === 2) return call.fill('either {1} or {2}, not both');
  return call.fill('an odd number of {all} holding');
}

export const allOf =
  (last: string) =>
  (call: SaidCall): Said | null =>
    call.args.length === 0 ? null : listed(call.args.map(call.words), last);

export function nth(call: SaidCall): Said | null {
  return call.args.length < 2
    ? null
    : say('item ', call.said(1), ' of ', joined(call.args.slice(1).map(call.words), ', '));
}

/**
 * LOOKUP has no exact mode, so the words about the nearest are always added.
 */
export const lookup = (call: SaidCall): Said =>
  say(call.fill(call.given(3) ? 'the value of {3} where {2} is {1}' : 'the value for {1} in {2}'), NEAREST_BELOW);
