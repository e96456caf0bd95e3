/** What the words of a formula are put together from, and what of a formula's tree decides how they are joined. */
import type { BinaryOp, FnNode, FormulaNode, Said } from './types.ts';

export function say(...pieces: readonly (string | Said)[]): Said {
  const said: Said = [];
  for (const piece of pieces) add(said, piece);
  return said;
}

export function add(said: Said, piece: string | Said): void {
  if (typeof piece === 'string') said.push({ text: piece });
  else for (const part of piece) said.push(part);
}

export function joined(items: readonly Said[], between: string, last = between): Said {
  const said: Said = [];
  for (const [at, item] of items.entries()) {
    if (at > 0) add(said, at === items.length - 1 ? last : between);
    add(said, item);
  }
  return said;
}

/** "a, b and c". */
export const listed = (items: readonly Said[], last = ' and '): Said => joined(items, ', ', last);

export const textOf = (said: Said): string => said.map(part => part.text).join('');

export const numberWords = (v: number): string => String(Number(v.toPrecision(15)));

type Operator = { readonly words: string; readonly binds: number };

export const OPERATORS: { readonly [op in BinaryOp]: Operator } = {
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
export function bindingOf(node: FormulaNode): number {
  let inner = node;
  while (inner.t === 'pos') inner = inner.a;
  if (inner.t === 'op') return OPERATORS[inner.op].binds;
  return inner.t === 'neg' || inner.t === 'pct' ? 6 : 9;
}

export const isComparison = (node: FormulaNode): boolean => bindingOf(node) === 1;

export const bracketed = (said: Said, needed: boolean): Said => {
  if (!needed) return said;
  said.unshift({ text: '(' });
  said.push({ text: ')' });
  return said;
};

export const isNothing = (node: FormulaNode): boolean => node.t === 'str' && node.v === '';

// ---------------------------------------------------------------- tests and their answers

export type Choices = {
  readonly tests: readonly { readonly test: FormulaNode; readonly answer: FormulaNode }[];
  /** When no test holds; null where that is an error. */
  readonly last: FormulaNode | null;
};

const ZERO: FormulaNode = { t: 'num', v: 0 };
const FALSE: FormulaNode = { t: 'bool', v: false };

const filledIn = (answer: FormulaNode): FormulaNode => (answer.t === 'missing' ? ZERO : answer);

/** The tests and answers of an IF inside an IF inside an IF, or of an IFS; null for any other call. */
export function choicesOf(call: FnNode): Choices | null {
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
