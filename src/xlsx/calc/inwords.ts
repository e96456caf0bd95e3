/**
 * A formula in plain words: "The total of B2:B6 times E2".
 *
 * The line is read off the formula's tree, never guessed. Every cell it names is a reference of the formula, and each is
 * a part of its own, so that the page can colour it as the formula bar does. A line that would be too long is said again
 * with the deeper calls in a word ("a total"), never cut off.
 */
import { literalOf } from '../formula/callwords.ts';
import { FACTS } from '../formula/functions/index.ts';
import { parse } from '../formula/parser.ts';
import type { CallNode, FnNode, FormulaNode, RefNode, Said, SaidCall, SheetSpan, WordsPart } from '../formula/types.ts';
import {
  add,
  bindingOf,
  bracketed,
  type Choices,
  choicesOf,
  isComparison,
  isNothing,
  joined,
  listed,
  numberWords,
  OPERATORS,
  say,
  textOf,
} from '../formula/wordpieces.ts';
import { colName } from '../read/sheet.ts';
import { chainOf, type Link } from './chains.ts';
import type { FormulaWords } from './types.ts';

/** The longest line wanted, in characters. */
const MOST = 140;

type WordsOptions = { readonly maxLength?: number | undefined };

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

const isTest = (node: FormulaNode): boolean =>
  node.t === 'fn' ? FACTS.get(node.name)?.word === 'a test' : isComparison(node);

// ---------------------------------------------------------------- nodes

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

function callOf({ name, args }: FnNode, depth: number, deepest: number): SaidCall {
  const own: SaidCall = {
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
    opposite: test => {
      const phrase = FACTS.get(test.name)?.opposite;
      return phrase === undefined ? null : own.again(test).fill(phrase);
    },
  };
  return own;
}

function call(node: FnNode, depth: number, deepest: number): Said {
  const { name } = node;
  const facts = FACTS.get(name);
  if (depth > deepest) return say(facts?.word ?? `a ${name} result`);
  const own = callOf(node, depth, deepest);
  const special = facts?.said?.(own, node) ?? null;
  if (special !== null) return special;
  if (facts?.phrase !== undefined) return own.fill(facts.phrase);
  return node.args.length === 0 ? say(`the ${name}`) : say(`the ${name} of `, listed(node.args.map(own.words)));
}

/** A phrase with its places filled in. */
function filled(phrase: string, own: SaidCall): Said {
  const said: Said = [];
  for (const [at, stretch] of phrase.split(/[[\]]/).entries()) {
    // Every second stretch stood in square brackets.
    const named = at % 2 === 1 ? [...stretch.matchAll(/\{c?(\d)\}/g)].map(found => Number(found[1])) : [];
    if (named.every(own.given)) add(said, stretched(stretch, own));
    else if (stretch.includes('{1}')) add(said, stretched(stretch.replace('{1}', 'this cell'), own));
  }
  return said;
}

function stretched(stretch: string, own: SaidCall): Said {
  return say(...stretch.split(/\{([^}]*)\}/).map((piece, at) => (at % 2 === 0 ? piece : placeWords(piece, own))));
}

function placeWords(place: string, own: SaidCall): Said {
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
