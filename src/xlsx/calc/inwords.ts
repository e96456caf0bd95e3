/**
 * A formula in plain words: "The total of B2:B6 times E2".
 *
 * The line is read off the formula's tree, never guessed. Every cell it names is a reference of the formula, and each is
 * a part of its own, so that the page can colour it as the formula bar does. A line that would be too long is said again
 * with the deeper calls in a word ("a total"), never cut off.
 */
import { parse } from '../formula/parser.ts';
import type { BinaryOp, CallNode, FnNode, FormulaNode, RefNode, SheetSpan } from '../formula/types.ts';
import { colName } from '../read/sheet.ts';
import { chainOf, type Link } from './chains.ts';
import { SAY } from './phrases.ts';
import type { FormulaWords, WordsPart } from './types.ts';

export { SAY };

/** The longest line wanted, in characters. */
const MOST = 140;

export type WordsOptions = { readonly maxLength?: number | undefined };

/** The formula as the file writes it or as the bar shows it; null for one that cannot be read. */
export function inWords(formula: string, { maxLength = MOST }: WordsOptions = {}): FormulaWords | null {
  const parsed = parse(formula.startsWith('=') ? formula.slice(1) : formula);
  if (!parsed.ok) return null;
  let tree = parsed.ast;
  while (tree.t === 'pos') tree = tree.a;
  let said: FormulaWords | null = null;
  for (const deepest of [Number.POSITIVE_INFINITY, 3, 2, 1, 0]) {
    for (const line of lines(tree, deepest)) {
      said = finished(line);
      if (said.text.length <= maxLength) return said;
    }
  }
  return said;
}

// ---------------------------------------------------------------- pieces

/** Pieces of a line in order, to be added to by whoever was handed them. */
type Said = WordsPart[];

function say(...pieces: readonly (string | Said)[]): Said {
  const said: Said = [];
  for (const piece of pieces) add(said, piece);
  return said;
}

function add(said: Said, piece: string | Said): void {
  if (typeof piece === 'string') said.push({ text: piece });
  else for (const part of piece) said.push(part);
}

function joined(items: readonly Said[], between: string, last = between): Said {
  const said: Said = [];
  for (const [at, item] of items.entries()) {
    if (at > 0) add(said, at === items.length - 1 ? last : between);
    add(said, item);
  }
  return said;
}

/** "a, b and c". */
const listed = (items: readonly Said[], last = ' and '): Said => joined(items, ', ', last);

const textOf = (said: Said): string => said.map(part => part.text).join('');

/** Neighbouring plain pieces as one, and a capital where the line starts with one. */
function finished(said: Said): FormulaWords {
  const parts: WordsPart[] = [];
  let plain = '';
  const close = (): void => {
    if (plain !== '') parts.push({ text: parts.length === 0 ? capitalised(plain) : plain });
    plain = '';
  };
  for (const part of said) {
    if (part.ref === undefined) plain += part.text;
    else {
      close();
      parts.push(part);
    }
  }
  close();
  return { text: parts.map(part => part.text).join(''), parts };
}

/** π in capitals is another sign. */
const capitalised = (text: string): string => (text[0] === 'π' ? text : text[0]!.toUpperCase() + text.slice(1));

// ---------------------------------------------------------------- the whole line

/** The ways to say a formula, the best first. */
function* lines(tree: FormulaNode, deepest: number): Generator<Said> {
  const choices = tree.t === 'fn' && tree.args.length >= 2 ? choicesOf(tree) : null;
  if (choices !== null) yield* choiceLines(choices, deepest);
  else if (isTest(tree)) yield say('whether ', words(tree, 0, deepest));
  else if (tree.t === 'ref') yield say('the same as ', words(tree, 0, deepest));
  else yield words(tree, 0, deepest);
}

/** Every test said first, then one fewer at a time, with what the others can still give. */
function* choiceLines({ tests, last }: Choices, deepest: number): Generator<Said> {
  const answers = tests.map(({ answer }) => words(answer, 1, deepest));
  const said = tests.map(({ test }, at) => say('if ', words(test, 1, deepest), ': ', answers[at]!));
  const first = joined(said, '; otherwise ');
  yield last === null ? first : say(first, '; otherwise ', words(last, 1, deepest));
  if (said.length === 1) return;

  const short = [...tests.map(({ answer }) => answer), ...(last === null ? [] : [last])].map(node => words(node, 1, 0));
  const texts = short.map(textOf);
  for (let kept = said.length - 1; kept > 0; kept--) {
    const left = new Map<string, Said>();
    for (let at = kept; at < short.length; at++) if (!left.has(texts[at]!)) left.set(texts[at]!, short[at]!);
    const given = left.size > 4 ? `among ${left.size} answers` : listed([...left.values()], ' or ');
    yield say(joined(said.slice(0, kept), '; otherwise '), '; otherwise more tests choose ', given);
  }
}

type Choices = {
  readonly tests: readonly { readonly test: FormulaNode; readonly answer: FormulaNode }[];
  /** When no test holds; null where that is an error. */
  readonly last: FormulaNode | null;
};

const ZERO: FormulaNode = { t: 'num', v: 0 };
const FALSE: FormulaNode = { t: 'bool', v: false };

const filledIn = (answer: FormulaNode): FormulaNode => (answer.t === 'missing' ? ZERO : answer);

/** The tests and answers of an IF inside an IF inside an IF, or of an IFS; null for any other call. */
function choicesOf(call: FnNode): Choices | null {
  const tests: { test: FormulaNode; answer: FormulaNode }[] = [];
  if (call.name === 'IFS') {
    for (let at = 0; at + 1 < call.args.length; at += 2)
      tests.push({ test: call.args[at]!, answer: filledIn(call.args[at + 1]!) });
    const end = tests.at(-1);
    if (tests.length < 2 || end?.test.t !== 'bool' || !end.test.v)
      return tests.length === 0 ? null : { tests, last: null };
    return { tests: tests.slice(0, -1), last: end.answer };
  }
  let node: FormulaNode = call;
  while (node.t === 'fn' && node.name === 'IF' && node.args.length >= 2) {
    tests.push({ test: node.args[0]!, answer: filledIn(node.args[1]!) });
    node = filledIn(node.args[2] ?? FALSE);
  }
  return tests.length === 0 ? null : { tests, last: node };
}

const INFORMATION: ReadonlySet<string> = new Set([
  'ISBLANK',
  'ISNUMBER',
  'ISTEXT',
  'ISNONTEXT',
  'ISLOGICAL',
  'ISERROR',
  'ISERR',
  'ISNA',
  'ISEVEN',
  'ISODD',
  'ISREF',
  'ISFORMULA',
]);
const TESTS: ReadonlySet<string> = new Set(['AND', 'OR', 'XOR', 'NOT', 'EXACT', ...INFORMATION]);

const isTest = (node: FormulaNode): boolean => (node.t === 'fn' ? TESTS.has(node.name) : isComparison(node));

// ---------------------------------------------------------------- nodes

type Operator = { readonly words: string; readonly binds: number };

const OPERATORS: { readonly [op in BinaryOp]: Operator } = {
  '=': { words: ' is ', binds: 1 },
  '<>': { words: ' is not ', binds: 1 },
  '>': { words: ' is more than ', binds: 1 },
  '<': { words: ' is less than ', binds: 1 },
  '>=': { words: ' is at least ', binds: 1 },
  '<=': { words: ' is at most ', binds: 1 },
  '&': { words: ' then ', binds: 2 },
  '+': { words: ' plus ', binds: 3 },
  '-': { words: ' minus ', binds: 3 },
  '*': { words: ' times ', binds: 4 },
  '/': { words: ' divided by ', binds: 4 },
  '^': { words: ' to the power of ', binds: 5 },
};

/** How strongly a node holds together. A plus in front says nothing, so what follows it decides. */
function bindingOf(node: FormulaNode): number {
  let inner = node;
  while (inner.t === 'pos') inner = inner.a;
  if (inner.t === 'op') return OPERATORS[inner.op].binds;
  return inner.t === 'neg' || inner.t === 'pct' ? 6 : 9;
}

const isComparison = (node: FormulaNode): boolean => bindingOf(node) === 1;

const bracketed = (said: Said, needed: boolean): Said => {
  if (!needed) return said;
  said.unshift({ text: '(' });
  said.push({ text: ')' });
  return said;
};

/** The words of a node at its level in the tree; calls deeper than `deepest` are said in their word. */
function words(node: FormulaNode, depth: number, deepest: number): Said {
  const under = (inner: FormulaNode): Said => words(inner, depth + 1, deepest);
  /** Bracketed when it is an operator. */
  const whole = (inner: FormulaNode): Said => bracketed(under(inner), bindingOf(inner) < 6);
  switch (node.t) {
    case 'num':
      return say(numberWords(node.v));
    case 'str':
      return say(stringWords(node.v));
    case 'bool':
      return say(node.v ? 'TRUE' : 'FALSE');
    case 'err':
      return say(node.v);
    case 'missing':
      return say('nothing');
    case 'ref':
      return [referencePart(node)];
    case 'name': {
      const sheet = node.sheet === null ? '' : `${sheetName(node.sheet.from)}!`;
      return say(`${sheet}${node.name}${node.external ? ' in another workbook' : ''}`);
    }
    case 'param':
      return say(node.name);
    case 'struct':
      return say(structWords(node.table, node.spec));
    case 'array':
      if (node.rows.length > 1) return say('a table of values');
      return say('the list ', joined(node.rows[0]!.map(under), ', '));
    case 'neg':
      return say('minus ', whole(node.a));
    case 'pos':
      return under(node.a);
    case 'pct':
      return node.a.t === 'num' ? say(under(node.a), '%') : say(whole(node.a), ' per cent');
    case 'union':
      return listed(node.items.map(under));
    case 'fn':
      return call(node, depth, deepest);
    case 'call':
      return calledWords(node, under);
    default:
      return linked(node, depth, deepest);
  }
}

function calledWords({ fn, args }: CallNode, under: (node: FormulaNode) => Said): Said {
  return say(under(fn), ', given ', args.length === 0 ? 'nothing' : listed(args.map(under)));
}

const numberWords = (v: number): string => String(Number(v.toPrecision(15)));

function stringWords(v: string): string {
  if (v === '') return 'nothing';
  if (!/^ +$/.test(v)) return `"${v}"`;
  return v === ' ' ? 'a space' : `${v.length} spaces`;
}

/** A chain of operators, from its first operand on. */
function linked(node: FormulaNode, depth: number, deepest: number): Said {
  const { first, links } = chainOf(node);
  let level = depth + links.length;
  let said = words(first, level, deepest);
  for (const link of links) {
    const right = words(link.b, level, deepest);
    said = join(said, link, right);
    level--;
  }
  return said;
}

/** Adds a link and its right side to the words of its left. */
function join(left: Said, link: Link, right: Said): Said {
  if (link.t !== 'op') {
    if (link.t === 'isect') left.unshift({ text: 'where ' });
    add(left, link.t === 'isect' ? ' meets ' : ' to ');
    add(left, right);
    return left;
  }
  const { op, a, b } = link;
  if ((op === '=' || op === '<>') && (isNothing(a) || isNothing(b))) {
    const said = isNothing(b) ? left : right;
    add(said, op === '=' ? ' is empty' : ' is not empty');
    return said;
  }
  const { words: between, binds } = OPERATORS[op];
  const tighter = op === '-' || op === '/' || op === '^' ? binds + 1 : binds;
  const said = bracketed(left, bindingOf(a) < binds || (op === '^' && a.t === 'neg'));
  add(said, between);
  add(said, bracketed(right, bindingOf(b) < tighter));
  return said;
}

const isNothing = (node: FormulaNode): boolean => node.t === 'str' && node.v === '';

// ---------------------------------------------------------------- references

const sheetName = (name: string): string => (/^[A-Za-z_][\w.]*$/.test(name) ? name : `'${name.replaceAll("'", "''")}'`);

const sheetsOf = ({ from, to }: SheetSpan): string => ` on the sheets ${from} to ${to}`;

function referencePart({ kind, top, left, bottom, right, sheet, external }: RefNode): WordsPart {
  const [first, last] = [colName(left), colName(right)];
  let body: string;
  if (kind === 'cols') body = left === right ? `column ${first}` : `columns ${first} to ${last}`;
  else if (kind === 'rows') body = top === bottom ? `row ${top}` : `rows ${top} to ${bottom}`;
  else body = kind === 'cell' ? `${first}${top}` : `${first}${top}:${last}${bottom}`;
  if (external) return { text: `${body} in another workbook` };
  if (sheet !== null && sheet.to !== null) return { text: body + sheetsOf(sheet) };
  const name = sheet?.from ?? null;
  const key = `${(name ?? '').toLowerCase()}!${top}:${left}:${bottom}:${right}`;
  const ref = { key, sheet: name, top, left, bottom, right };
  if (name === null) return { text: body, ref };
  const whole = kind === 'cols' || kind === 'rows';
  return { text: whole ? `${body} of ${sheetName(name)}` : `${sheetName(name)}!${body}`, ref };
}

const WHOLE_TABLE = new Map([
  ['[#all]', 'all of '],
  ['[#data]', 'the data of '],
  ['', 'the data of '],
  ['[]', 'the data of '],
  ['[#headers]', 'the headings of '],
  ['[#totals]', 'the totals row of '],
]);

function structWords(table: string | null, spec: string): string {
  const named = table ?? 'this table';
  const whole = WHOLE_TABLE.get(spec.toLowerCase());
  if (whole !== undefined) return whole + named;
  const column = /^\[([^[\]#@]+)\]$/.exec(spec) ?? /^\[\[([^[\]#@]+)\]\]$/.exec(spec);
  if (column !== null) return `the ${column[1]} column of ${named}`;
  const here =
    /^\[@([^[\]#@]+)\]$/.exec(spec) ??
    /^\[@\[([^[\]#@]+)\]\]$/.exec(spec) ??
    /^\[\[#this row\],\s*\[([^[\]#@]+)\]\]$/i.exec(spec);
  if (here !== null) return `this row's ${here[1]}${table === null ? '' : ` in ${table}`}`;
  return (table ?? '') + spec;
}

// ---------------------------------------------------------------- conditions

/** As COUNTIF reads its second argument; the longer signs first. */
const CONDITIONS: readonly (readonly [sign: string, words: string])[] = [
  ['<=', 'at most '],
  ['>=', 'at least '],
  ['<>', 'not '],
  ['=', ''],
  ['<', 'less than '],
  ['>', 'more than '],
];

function conditionWords(node: FormulaNode, depth: number, deepest: number): Said {
  if (node.t === 'str') return say(conditionText(node.v));
  const { first, links } = chainOf(node);
  const sign = first.t === 'str' ? CONDITIONS.find(([one]) => one === first.v) : undefined;
  if (sign === undefined || links.length === 0 || !links.every(link => link.t === 'op' && link.op === '&'))
    return words(node, depth, deepest);
  const rest = links.map(({ b }, at) => bracketed(words(b, depth + links.length - at, deepest), isComparison(b)));
  return say(sign[1], joined(rest, ' then '));
}

function conditionText(text: string): string {
  const sign = CONDITIONS.find(([one]) => text.startsWith(one));
  const rest = text.slice(sign?.[0].length ?? 0);
  if (rest === '') return sign?.[0] === '<>' ? 'not empty' : 'empty';
  const value = sign !== undefined && /^-?[\d.]+$/.test(rest) ? rest : `"${rest}"`;
  return (sign?.[1] ?? '') + value;
}

// ---------------------------------------------------------------- function calls

/** A call's arguments as its words need them; places count from 1. */
type Call = {
  readonly name: string;
  readonly args: readonly FormulaNode[];
  /** The words of an argument; "this cell" where there is none. */
  said(place: number): Said;
  words(node: FormulaNode): Said;
  condition(place: number): Said;
  /** There, and not left empty. */
  given(place: number): boolean;
  /** The number an argument is written as; null for anything else. One left empty counts as 0, as in Excel. */
  literal(place: number): number | null;
  /** For words that stand in the place of the call itself. */
  again(node: FormulaNode): Call;
  fill(phrase: string): Said;
};

function callOf({ name, args }: FnNode, depth: number, deepest: number): Call {
  const own: Call = {
    name,
    args,
    words: node => words(node, depth + 1, deepest),
    said: place => (args[place - 1] === undefined ? say('this cell') : own.words(args[place - 1]!)),
    condition: place =>
      args[place - 1] === undefined ? say('this cell') : conditionWords(args[place - 1]!, depth + 1, deepest),
    given: place => args[place - 1] !== undefined && args[place - 1]!.t !== 'missing',
    literal: place => literalOf(args[place - 1]),
    again: node => callOf(node as FnNode, depth + 1, deepest),
    fill: phrase => filled(phrase, own),
  };
  return own;
}

function literalOf(node: FormulaNode | undefined): number | null {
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

function call(node: FnNode, depth: number, deepest: number): Said {
  const { name } = node;
  const row = SAY.get(name);
  if (depth > deepest) return say(SPECIAL.get(name)?.word ?? row?.[1] ?? `a ${name} result`);
  const own = callOf(node, depth, deepest);
  const special = SPECIAL.get(name)?.say(own, node) ?? null;
  if (special !== null) return special;
  if (row !== undefined) return own.fill(row[0]);
  return node.args.length === 0 ? say(`the ${name}`) : say(`the ${name} of `, listed(node.args.map(own.words)));
}

/** A phrase with its places filled in. */
function filled(phrase: string, own: Call): Said {
  const said: Said = [];
  for (const [at, stretch] of phrase.split(/[[\]]/).entries()) {
    // Every second stretch stood in square brackets.
    const named = at % 2 === 1 ? [...stretch.matchAll(/\{c?(\d)\}/g)].map(found => Number(found[1])) : [];
    if (named.every(own.given)) add(said, stretched(stretch, own));
    else if (stretch.includes('{1}')) add(said, stretched(stretch.replace('{1}', 'this cell'), own));
  }
  return said;
}

function stretched(stretch: string, own: Call): Said {
  return say(...stretch.split(/\{([^}]*)\}/).map((piece, at) => (at % 2 === 0 ? piece : placeWords(piece, own))));
}

function placeWords(place: string, own: Call): Said {
  const [, how, from] = /^(?:(then|times):)?(?:all|from(\d))$/.exec(place) ?? [];
  if (place.endsWith('all') || from !== undefined) {
    const items = own.args.slice(Number(from ?? 1) - 1).map(own.words);
    return how === undefined ? listed(items) : joined(items, ` ${how} `);
  }
  const n = Number(place.at(-1));
  if (place.startsWith('c')) return own.condition(n);
  if (!place.startsWith('pairs:')) return own.said(n);
  const pairs: Said[] = [];
  for (let at = n; at < own.args.length; at += 2) pairs.push(say(own.said(at), ' is ', own.condition(at + 1)));
  return listed(pairs);
}

// ---------------------------------------------------------------- functions with forms of their own

/** `say` answers null where the call has not that form. */
type Special = { readonly word?: string; readonly say: (call: Call, node: FnNode) => Said | null };

const OPPOSITES: { readonly [op in BinaryOp]?: string } = {
  '=': ' is not ',
  '<>': ' is ',
  '>': ' is at most ',
  '<': ' is at least ',
  '>=': ' is less than ',
  '<=': ' is more than ',
};

const OPPOSITE_PHRASES = new Map([
  ['ISBLANK', '{1} is not empty'],
  ['ISNUMBER', '{1} is not a number'],
  ['ISTEXT', '{1} is not text'],
  ['ISNONTEXT', '{1} is text'],
  ['ISLOGICAL', '{1} is not TRUE or FALSE'],
  ['ISERROR', '{1} is not an error'],
  ['ISNA', '{1} is not #N/A'],
  ['ISEVEN', '{1} is not even'],
  ['ISODD', '{1} is not odd'],
  ['ISREF', '{1} is not a reference'],
  ['ISFORMULA', '{1} holds no formula'],
  ['EXACT', '{1} and {2} are not exactly the same'],
]);

function not(call: Call): Said | null {
  const test = call.args[0];
  if (test?.t === 'fn') {
    const phrase = OPPOSITE_PHRASES.get(test.name);
    return phrase === undefined ? null : call.again(test).fill(phrase);
  }
  if (test?.t !== 'op') return null;
  const opposite = OPPOSITES[test.op];
  if (opposite === undefined) return null;
  const inner = call.again({ t: 'fn', name: '', raw: '', args: [test.a, test.b] });
  if ((test.op === '=' || test.op === '<>') && (isNothing(test.a) || isNothing(test.b)))
    return say(inner.said(isNothing(test.b) ? 1 : 2), test.op === '=' ? ' is not empty' : ' is empty');
  return say(inner.said(1), opposite, bracketed(inner.said(2), isComparison(test.b)));
}

function choice(call: Call, node: FnNode): Said | null {
  const choices = choicesOf(node);
  if (choices === null) return null;
  const tests = choices.tests.map(({ test, answer }) => say(call.words(answer), ' if ', call.words(test)));
  const last = choices.last === null ? '' : say(', else ', call.words(choices.last));
  return say('(', joined(tests, ', '), last, ')');
}

function switched(call: Call): Said | null {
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

function index(call: Call): Said | null {
  const [, row, col] = call.args;
  if (!isMatch(row)) return null;
  // The arguments of a MATCH are said as if they were INDEX's own.
  const found = (match: FnNode): Said => say(call.words(match.args[1]!), ' is ', call.words(match.args[0]!));
  if (isMatch(col))
    return say('the value of ', call.said(1), ' on the row where ', found(row), ' and the column where ', found(col));
  if (call.given(3)) return null;
  return say('the value of ', call.said(1), ' where ', found(row), matchWay(row.args[2]));
}

const NEAREST_BELOW = ', or the nearest below it';

/** Left out it is 1, left empty 0. */
function matchWay(way: FormulaNode | undefined): string {
  const type = way === undefined ? 1 : literalOf(way);
  return type === 1 ? NEAREST_BELOW : type === -1 ? ', or the nearest above it' : '';
}

const looked =
  (phrase: string) =>
  (call: Call): Said =>
    say(call.fill(phrase), call.args.length >= 4 && call.literal(4) === 0 ? '' : NEAREST_BELOW);

function xlookup(call: Call): Said {
  const near = call.literal(5);
  return say(
    call.fill('the value of {3} where {2} is {1}'),
    near === -1 ? ', or the next smaller' : near === 1 ? ', or the next larger' : '',
    call.given(4) ? say(', or ', call.said(4), ' if it is not there') : '',
    call.literal(6) === -1 ? ', looking from the end' : '',
  );
}

function rounded(how: string) {
  return (call: Call): Said => {
    const value = bracketed(call.said(1), call.args[0] !== undefined && bindingOf(call.args[0]) <= 6);
    const places = call.literal(2);
    if (places === 0) return say(value, ` ${how} to a whole number`);
    if (places !== null && places < 0 && Number.isInteger(places))
      return say(value, ` ${how} to the nearest ${numberWords(10 ** -places)}`);
    return say(value, ` ${how} to `, call.said(2), places === 1 ? ' place' : ' places');
  };
}

function ranked(which: string) {
  return (call: Call): Said => {
    const place = call.literal(2);
    if (place === 1) return say(`the ${which} in `, call.said(1));
    if (place !== null && place > 0 && Number.isInteger(place))
      return say(`the ${ordinal(place)} ${which} in `, call.said(1));
    return say(`the ${which} but `, call.said(2), ' in ', call.said(1));
  };
}

function ordinal(n: number): string {
  const teen = n % 100 >= 11 && n % 100 <= 13;
  const end = teen ? undefined : ['th', 'st', 'nd', 'rd'][n % 10];
  return `${n}${end ?? 'th'}`;
}

function percentile(call: Call): Said {
  const part = call.literal(2);
  const far = part !== null && part >= 0 && part <= 1 ? `${numberWords(part * 100)}%` : call.said(2);
  const ends = call.name === 'PERCENTILE.EXC' ? ', the ends left out' : '';
  return say('the value ', far, ' of the way up ', call.said(1), ends);
}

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

function subtotal(call: Call): Said {
  const kind = call.literal(1) ?? 0;
  const visible = kind > 100;
  const what = SUBTOTALS[visible ? kind - 100 : kind];
  const rest = listed(call.args.slice(1).map(call.words));
  return what ? say(`${what} `, rest, visible ? ', leaving out hidden rows' : '') : say('a subtotal of ', rest);
}

const ofMatching =
  (what: string) =>
  (call: Call): Said =>
    call.given(3)
      ? say(`${what} `, call.said(3), ' where ', call.said(1), ' is ', call.condition(2))
      : say(`${what} the cells of `, call.said(1), ' that are ', call.condition(2));

const ofCharacters =
  (end: string) =>
  (call: Call): Said =>
    !call.given(2) || call.literal(2) === 1
      ? say(`the ${end} character of `, call.said(1))
      : say(`the ${end} `, call.said(2), ' characters of ', call.said(1));

function monthsAway(call: Call): Said {
  const end = call.name === 'EOMONTH';
  const start = end ? 'the last day of the month ' : 'the date ';
  const months = call.literal(2);
  if (months === null) return say(start, call.said(2), ' months after ', call.said(1));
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

function timeBetween(call: Call): Said {
  const unit = call.args[2]?.t === 'str' ? UNITS.get(call.args[2].v.toUpperCase()) : undefined;
  return unit === undefined
    ? call.fill('the time from {1} to {2} in {3}')
    : say(`the ${unit} from `, call.said(1), ' to ', call.said(2));
}

function whatIf(call: Call): Said | null {
  const start = 'a what-if table: ';
  if (call.given(1)) {
    const down = call.given(2) ? say(', and each down the side in ', call.said(2)) : '';
    return say(start, 'each figure along the top tried in ', call.said(1), down);
  }
  return call.given(2) ? say(start, 'each figure down the side tried in ', call.said(2)) : null;
}

function named(call: Call): Said | null {
  const { args } = call;
  if (args.length < 3 || args.length % 2 === 0) return null;
  const names: Said[] = [];
  for (let at = 1; at < args.length; at += 2) names.push(say(call.said(at), ' as ', call.said(at + 1)));
  return say('with ', listed(names), ': ', call.said(args.length));
}

function lambda(call: Call): Said | null {
  const names = call.args.slice(0, -1).map(name => {
    return say(call.words(name), name.t === 'param' && name.optional ? ' (if given)' : '');
  });
  if (call.args.length === 0) return null;
  return say('a LAMBDA of ', names.length === 0 ? 'nothing' : listed(names), ': ', call.said(call.args.length));
}

function either(call: Call): Said | null {
  if (call.args.length === 0) return null;
  if (call.args.length === 2) return call.fill('either {1} or {2}, not both');
  return call.fill('an odd number of {all} holding');
}

const allOf =
  (last: string) =>
  (call: Call): Said | null =>
    call.args.length === 0 ? null : listed(call.args.map(call.words), last);

function nth(call: Call): Said | null {
  return call.args.length < 2
    ? null
    : say('item ', call.said(1), ' of ', joined(call.args.slice(1).map(call.words), ', '));
}

const lookup = (call: Call): Said =>
  say(call.fill(call.given(3) ? 'the value of {3} where {2} is {1}' : 'the value for {1} in {2}'), NEAREST_BELOW);

const SPECIAL: ReadonlyMap<string, Special> = new Map<string, Special>([
  ['TABLE', { say: whatIf }],
  ['IF', { word: 'a choice', say: choice }],
  ['IFS', { word: 'a choice', say: choice }],
  ['SWITCH', { word: 'a choice', say: switched }],
  ['CHOOSE', { word: 'a choice', say: nth }],
  ['NOT', { say: not }],
  ['AND', { word: 'a test', say: allOf(' and ') }],
  ['OR', { word: 'a test', say: allOf(' or ') }],
  ['XOR', { word: 'a test', say: either }],
  ['INDEX', { say: index }],
  ['LET', { say: named }],
  ['LAMBDA', { say: lambda }],
  ['LEFT', { word: 'some text', say: ofCharacters('first') }],
  ['RIGHT', { word: 'some text', say: ofCharacters('last') }],
  ['ROUND', { word: 'a rounded number', say: rounded('rounded') }],
  ['ROUNDUP', { word: 'a rounded number', say: rounded('rounded up') }],
  ['ROUNDDOWN', { word: 'a rounded number', say: rounded('rounded down') }],
  ['LARGE', { word: 'a ranked value', say: ranked('largest') }],
  ['SMALL', { word: 'a ranked value', say: ranked('smallest') }],
  ['PERCENTILE', { word: 'a percentile', say: percentile }],
  ['PERCENTILE.INC', { word: 'a percentile', say: percentile }],
  ['PERCENTILE.EXC', { word: 'a percentile', say: percentile }],
  ['SUBTOTAL', { word: 'a subtotal', say: subtotal }],
  ['SUMIF', { word: 'a total', say: ofMatching('the total of') }],
  ['AVERAGEIF', { word: 'an average', say: ofMatching('the average of') }],
  [
    'VLOOKUP',
    { word: 'a looked-up value', say: looked('the value in column {3} of {2}, on the row whose first column is {1}') },
  ],
  [
    'HLOOKUP',
    { word: 'a looked-up value', say: looked('the value in row {3} of {2}, on the column whose top row is {1}') },
  ],
  ['LOOKUP', { word: 'a looked-up value', say: lookup }],
  ['XLOOKUP', { word: 'a looked-up value', say: xlookup }],
  ['MATCH', { word: 'a position', say: call => say(call.fill('where {1} sits in {2}'), matchWay(call.args[2])) }],
  ['EDATE', { word: 'a date', say: monthsAway }],
  ['EOMONTH', { word: 'a date', say: monthsAway }],
  ['DATEDIF', { word: 'a length of time', say: timeBetween }],
]);
