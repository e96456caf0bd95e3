/**
 * A formula's stored text as a tree, every operator in its place, or the phrase that says where reading stopped. There
 * is never a tree with a guess in it.
 *
 * Operators that group to the left make a tree as deep as the chain is long, which `walk` and the evaluator go through
 * in a loop. Everything else that can stand inside itself (brackets, calls, signs, percents) is counted, and a text
 * that nests deeper than any formula of Excel's is refused, so that no text can use up the stack.
 */
import {
  areaAt,
  bracketAt,
  errorAt,
  functionName,
  isParamWord,
  isSpace,
  isTrueOrFalse,
  MAX_NESTING,
  numberAt,
  otherBookAt,
  prefixAt,
  runEnd,
  skipSpaces,
  startsOperand,
  stringEnd,
} from './references.ts';
import type {
  BinaryOp,
  ConstantNode,
  FormulaNode,
  ParseAnswer,
  RefNode,
  SheetSpan,
  StrNode,
  WrittenArea,
} from './types.ts';

/** Where reading stopped and why; never leaves this module. */
class Unreadable extends Error {
  /**
   * Zero-based index into the text; `parse` adds 1 to it only for the wording of `why`.
   */
  readonly at: number;

  constructor(phrase: string, at: number) {
    super(phrase);
    this.at = at;
  }
}

/** The text with how far it is read. */
type Cursor = {
  readonly text: string;
  at: number;
  /**
   * How deep the reading stands now, not how many brackets it has met. Whoever raises it through
   * `deeper` brings it back once the piece is read; after a throw it stays raised, which does no
   * harm, as the cursor is given up with it.
   */
  nested: number;
  /** What the last pair of brackets held. */
  closed: FormulaNode | null;
};

/**
 * Null, undefined and a text of nothing but spaces all get the same answer, an empty formula at 0.
 * Otherwise one expression has to use up the whole text.
 */
export function parse(stored: string | null | undefined): ParseAnswer {
  const text = stored ?? '';
  const cursor: Cursor = { text, at: 0, nested: 0, closed: null };
  if (skipSpaces(text, 0) === text.length)
    return { ok: false, why: 'an empty formula', what: 'an empty formula', at: 0 };
  try {
    const ast = expression(cursor, 1);
    cursor.at = skipSpaces(text, cursor.at);
    // `expression` stops quietly at whatever is no operator, so what is left over shows only here:
    // "1)" is read up to index 1 and refused at character 2.
    if (cursor.at < text.length) throw new Unreadable('text after the end of the formula', cursor.at);
    // Compared by identity: (A1+B1) has as its root the very node that the last bracket closed,
    // while the root of (A1+B1)*2 is a newer one. Brackets leave no node of their own, so the mark
    // goes on a copy.
    return { ok: true, ast: ast.t === 'op' && ast === cursor.closed ? { ...ast, bracketed: true } : ast };
  } catch (error) {
    // Only a refusal of the text becomes an answer. Any other error goes on to the caller, so that
    // a fault in the code does not pass for a bad formula.
    if (!(error instanceof Unreadable)) throw error;
    const { message, at } = error;
    return { ok: false, why: `${message} at character ${at + 1}`, what: message, at };
  }
}

/**
 * Raises the count before comparing, so exactly MAX_NESTING levels still pass. It never lowers it:
 * that is left to the caller.
 */
function deeper(cursor: Cursor): void {
  if (++cursor.nested > MAX_NESTING)
    throw new Unreadable('more brackets, signs or calls inside each other than this app reads', cursor.at);
}

// ---------------------------------------------------------------- operators

const LEVELS: Readonly<Record<BinaryOp, number>> = {
  '=': 1,
  '<>': 1,
  '<': 1,
  '>': 1,
  '<=': 1,
  '>=': 1,
  '&': 2,
  '+': 3,
  '-': 3,
  '*': 4,
  '/': 4,
  '^': 5,
};

/**
 * Does not move the cursor. Past the end of the text the character is undefined, which comes out
 * as null like any other that is no operator.
 */
function operatorAt(text: string, at: number): BinaryOp | null {
  switch (text[at]) {
    case '<':
      // The two-character operators are tried first. Were "<" answered for "<=", the "=" would be
      // left standing where the next operand should begin.
      return text[at + 1] === '=' ? '<=' : text[at + 1] === '>' ? '<>' : '<';
    case '>':
      return text[at + 1] === '=' ? '>=' : '>';
    case '=':
    case '&':
    case '+':
    case '-':
    case '*':
    case '/':
    case '^':
      return text[at] as BinaryOp;
    default:
      return null;
  }
}

/** Operands joined by operators of at least that level, all grouping to the left. */
function expression(cursor: Cursor, level: number): FormulaNode {
  let left = operand(cursor);
  for (;;) {
    const at = skipSpaces(cursor.text, cursor.at);
    const op = operatorAt(cursor.text, at);
    // The cursor still stands before the operator here, so the caller with the lower level finds
    // it again and takes it.
    if (op === null || LEVELS[op] < level) return left;
    cursor.at = at + op.length;
    // The right side takes only operators that bind tighter. In 1+2*3-4 it reads 2*3 at level 4
    // and stops at "-", which then joins 1+(2*3) with 4; 2^3^2 becomes (2^3)^2. The level rises
    // with every call and none is above 5, so this recursion stays shallow without being counted.
    left = { t: 'op', op, a: left, b: expression(cursor, LEVELS[op] + 1) };
  }
}

/** Signs in front, then percents behind: -5% is (-5)%. */
function operand(cursor: Cursor): FormulaNode {
  const { text } = cursor;
  const nested = cursor.nested;
  const signs: ('neg' | 'pos')[] = [];
  for (;;) {
    cursor.at = skipSpaces(text, cursor.at);
    const char = text[cursor.at];
    if (char !== '-' && char !== '+') break;
    deeper(cursor);
    signs.push(char === '-' ? 'neg' : 'pos');
    cursor.at++;
  }
  // Signs are taken before any operator is looked for, so they bind tighter than all of them: -2^2
  // is (-2)^2.
  let node = crossing(cursor);
  // From the last sign to the first, since the one nearest the operand has to lie innermost: -+5
  // is neg(pos(5)).
  for (let i = signs.length - 1; i >= 0; i--) node = { t: signs[i]!, a: node };
  for (;;) {
    const at = skipSpaces(text, cursor.at);
    if (text[at] !== '%') break;
    deeper(cursor);
    cursor.at = at + 1;
    node = { t: 'pct', a: node };
  }
  // Signs and percents count only while their operand is being read. Without this, a long flat sum
  // such as -1+-1+-1 would add up to the limit.
  cursor.nested = nested;
  return node;
}

/** A space between two operands is an intersection, unless what follows could not be one. */
function crossing(cursor: Cursor): FormulaNode {
  let left = joined(cursor);
  while (isSpace(cursor.text.charCodeAt(cursor.at))) {
    const at = skipSpaces(cursor.text, cursor.at);
    // Whole rows such as 3:5 are let through by the second test even where `startsOperand` says
    // no. On leaving, the cursor stays before the spaces, which the callers skip for themselves.
    if (!startsOperand(cursor.text, at) && areaAt(cursor.text, at)?.kind !== 'rows') break;
    cursor.at = at;
    left = { t: 'isect', a: left, b: joined(cursor) };
  }
  return left;
}

/** ":" between operands that are not one reference, as in A1:INDEX(B:B,3). */
function joined(cursor: Cursor): FormulaNode {
  let left = called(cursor);
  for (;;) {
    // Blanks may stand before the colon, and `primary` skips those after it. A block that `areaAt`
    // takes in one piece never gets here, its colon being read already.
    const at = skipSpaces(cursor.text, cursor.at);
    if (cursor.text[at] !== ':') return left;
    cursor.at = at + 1;
    left = { t: 'range', a: left, b: called(cursor) };
  }
}

/** A bracket straight after an operand calls it: LAMBDA(x,x+1)(5). */
function called(cursor: Cursor): FormulaNode {
  const nested = cursor.nested;
  let node = primary(cursor);
  while (cursor.text[cursor.at] === '(') {
    // The brackets of each call are closed again when the next one opens, yet every call wraps the
    // one before as its `fn`, so the tree grows deeper. The count is therefore held until the
    // chain ends.
    deeper(cursor);
    node = { t: 'call', fn: node, args: callArguments(cursor) };
  }
  cursor.nested = nested;
  return node;
}

/** From the opening bracket past the closing one. An argument left empty is "missing". */
function callArguments(cursor: Cursor): FormulaNode[] {
  const { text } = cursor;
  const args: FormulaNode[] = [];
  deeper(cursor);
  cursor.at = skipSpaces(text, cursor.at + 1);
  // Asked before the loop, as "()" means no arguments at all. The loop would make one missing
  // argument of it.
  if (text[cursor.at] === ')') {
    cursor.at++;
    cursor.nested--;
    return args;
  }
  for (;;) {
    const at = skipSpaces(text, cursor.at);
    // Every comma promises one more argument: F(1,) gives 1 and a missing one, F(,) two missing
    // ones.
    if (text[at] === ',' || text[at] === ')') args.push({ t: 'missing' });
    else args.push(expression(cursor, 1));
    cursor.at = skipSpaces(text, cursor.at);
    const char = text[cursor.at];
    // The end of the text lands here too, as `char` is undefined there.
    if (char !== ',' && char !== ')') throw new Unreadable('a function call that is not closed', cursor.at);
    cursor.at++;
    if (char === ')') {
      cursor.nested--;
      return args;
    }
  }
}

// ---------------------------------------------------------------- operands

function primary(cursor: Cursor): FormulaNode {
  const { text } = cursor;
  const at = skipSpaces(text, cursor.at);
  cursor.at = at;
  // Reached wherever an operand is due and the text is over, as after the "+" of "1+".
  if (at >= text.length) throw new Unreadable('the formula ends where a value was expected', at);
  const char = text[at]!;
  if (char === '(') return bracketed(cursor);
  if (char === '{') return constants(cursor);
  if (char === '"') return string(cursor);
  if (char === '#') return errorValue(cursor, at);
  if (char === '.' || (char >= '0' && char <= '9')) {
    // Rows come before numbers: read as a number, the 3 of 3:5 would leave ":5" behind and make a
    // range of two numbers.
    const rows = areaAt(text, at);
    if (rows?.kind === 'rows') {
      cursor.at += rows.len;
      return referenceNode(rows, null, false);
    }
    return { t: 'num', v: number(cursor) };
  }
  // A bracket in front is either a column of the table that the formula stands in, as [Qty], or
  // another workbook, as [1]Data!A1. The second falls through to the prefix below.
  if (char === '[' && !otherBookAt(text, at)) return { t: 'struct', table: null, spec: brackets(cursor, at) };

  const prefix = prefixAt(text, at);
  if (prefix === null) throw new Unreadable('a sheet name that is not closed', at);
  const { sheet, external, used } = prefix;
  const from = at + used;
  // An error value may follow a sheet's name, as in Data!#REF!. The sheet is dropped and the error
  // alone kept.
  if (used > 0 && text[from] === '#') return errorValue(cursor, from);
  const area = areaAt(text, from);
  if (area !== null) {
    cursor.at = from + area.len;
    return referenceNode(area, sheet, external);
  }
  const end = runEnd(text, from);
  if (end === from) throw new Unreadable('something that is not a value, a reference or a name', at);
  const word = text.slice(from, end);
  cursor.at = end;
  // Parameters, built-in calls and TRUE or FALSE are only looked for without a sheet in front. A
  // word after a sheet becomes a name, and a bracket behind it is then taken up by `called`.
  if (used === 0) {
    if (isParamWord(word)) {
      // Six characters are the length of the prefix: _xlop.rate becomes rate, marked optional.
      return { t: 'param', name: word.slice(6), optional: word.slice(0, 6).toLowerCase() === '_xlop.' };
    }
    // The call is tested before the constant, so TRUE() is a function and TRUE a value.
    if (text[end] === '(') return { t: 'fn', name: functionName(word), raw: word, args: callArguments(cursor) };
    // Once the word is known to be one of the two, its length tells which, in capitals or small
    // letters: four is TRUE, five is FALSE.
    if (isTrueOrFalse(word)) return { t: 'bool', v: word.length === 4 };
  }
  if (text[end] === '[') {
    const spec = brackets(cursor, end);
    // For another workbook the brackets are read past but not kept; only the name remains.
    return external ? { t: 'name', name: word, sheet, external } : { t: 'struct', table: word, spec };
  }
  return { t: 'name', name: word, sheet, external };
}

function referenceNode(area: WrittenArea, sheet: SheetSpan | null, external: boolean): RefNode {
  const { kind, top, left, bottom, right, abs, spill } = area;
  return { t: 'ref', kind, top, left, bottom, right, abs, spill, sheet, external };
}

/**
 * The answer keeps its outer brackets, and the cursor ends up behind them.
 */
function brackets(cursor: Cursor, at: number): string {
  const length = bracketAt(cursor.text, at);
  if (length < 0) throw new Unreadable('a structured reference that is not closed', at);
  cursor.at = at + length;
  return cursor.text.slice(at, at + length);
}

/** One expression in brackets is that expression; several with commas are a union. */
function bracketed(cursor: Cursor): FormulaNode {
  const items: FormulaNode[] = [];
  deeper(cursor);
  for (;;) {
    // Steps over the opening bracket the first time and over a comma in every later round.
    cursor.at++;
    items.push(expression(cursor, 1));
    cursor.at = skipSpaces(cursor.text, cursor.at);
    const char = cursor.text[cursor.at];
    if (char === ',') continue;
    if (char !== ')') throw new Unreadable('a bracket that is not closed', cursor.at);
    cursor.at++;
    cursor.nested--;
    // Each pair overwrites the one before, so at the end this is the pair closed last, which is
    // what `parse` compares with the root.
    cursor.closed = items.length === 1 ? items[0]! : { t: 'union', items };
    return cursor.closed;
  }
}

function string(cursor: Cursor): StrNode {
  const end = stringEnd(cursor.text, cursor.at);
  if (end < 0) throw new Unreadable('a string that never ends', cursor.at);
  // `end` lies behind the closing quote. For "a""b" at 0 it is 6, the slice from 1 to 5 is a""b,
  // and the value a"b.
  const v = cursor.text.slice(cursor.at + 1, end - 1).replaceAll('""', '"');
  cursor.at = end;
  return { t: 'str', v };
}

/**
 * Takes the place apart from the cursor, because after a sheet's name the "#" stands further on.
 * Capitals make #n/a and #N/A one value.
 */
function errorValue(cursor: Cursor, at: number): ConstantNode {
  const length = errorAt(cursor.text, at);
  if (length === 0) throw new Unreadable('an error value that cannot be read', at);
  cursor.at = at + length;
  return { t: 'err', v: cursor.text.slice(at, at + length).toUpperCase() };
}

function number(cursor: Cursor): number {
  const length = numberAt(cursor.text, cursor.at);
  if (length === 0) throw new Unreadable('a number that cannot be read', cursor.at);
  const v = Number(cursor.text.slice(cursor.at, cursor.at + length));
  // 1E999 comes out of `Number` as Infinity, and no such value may get into the tree.
  if (v === Number.POSITIVE_INFINITY) throw new Unreadable('a number larger than a cell holds', cursor.at);
  cursor.at += length;
  return v;
}

// ---------------------------------------------------------------- array constants

function constants(cursor: Cursor): FormulaNode {
  const { text } = cursor;
  const rows: ConstantNode[][] = [[]];
  for (;;) {
    // Steps over the "{" at first, then over each "," or ";" that sent the loop round again.
    cursor.at = skipSpaces(text, cursor.at + 1);
    rows.at(-1)!.push(constant(cursor));
    cursor.at = skipSpaces(text, cursor.at);
    const char = text[cursor.at];
    if (char === ',') continue;
    if (char === ';') {
      rows.push([]);
      continue;
    }
    if (char !== '}') throw new Unreadable('an array constant that is not closed', cursor.at);
    cursor.at++;
    // {1,2;3} is refused, so whoever takes the tree can rely on the first row's length for all.
    if (rows.some(row => row.length !== rows[0]!.length))
      throw new Unreadable('an array constant whose rows are not all the same length', cursor.at);
    return { t: 'array', rows };
  }
}

function constant(cursor: Cursor): ConstantNode {
  const { text, at } = cursor;
  if (text[at] === '"') return string(cursor);
  if (text[at] === '#') return errorValue(cursor, at);
  let digits = at;
  let negative = false;
  // Signs are folded into the value, as a constant has no sign nodes: --5 is 5, -+5 is -5. The
  // cursor stays put until a number is certain, so a refusal points at the first sign.
  while (text[digits] === '-' || text[digits] === '+') if (text[digits++] === '-') negative = !negative;
  if (numberAt(text, digits) > 0) {
    cursor.at = digits;
    const v = number(cursor);
    return { t: 'num', v: negative ? -v : v };
  }
  const end = runEnd(text, at);
  const word = text.slice(at, end);
  if (!isTrueOrFalse(word)) throw new Unreadable('something in an array constant that is not a constant', at);
  cursor.at = end;
  return { t: 'bool', v: word.length === 4 };
}

// ---------------------------------------------------------------- the tree

/** Visits a node and then everything beneath it, depth first and in text order, however long its chains are. */
export function walk(node: FormulaNode, visit: (node: FormulaNode) => void): void {
  // A stack of its own instead of recursion, as a left-grouped chain may be thousands of nodes
  // deep. What is pushed last is visited first, so children go on in reverse.
  const waiting: FormulaNode[] = [node];
  for (let next = waiting.pop(); next !== undefined; next = waiting.pop()) {
    visit(next);
    switch (next.t) {
      case 'fn':
        pushAll(waiting, next.args);
        break;
      case 'call':
        // Arguments go on before the function, which is therefore visited first, as it is written.
        pushAll(waiting, next.args);
        waiting.push(next.fn);
        break;
      case 'op':
      case 'range':
      case 'isect':
        waiting.push(next.b, next.a);
        break;
      case 'neg':
      case 'pos':
      case 'pct':
        waiting.push(next.a);
        break;
      case 'union':
        pushAll(waiting, next.items);
        break;
      case 'array':
        for (let row = next.rows.length - 1; row >= 0; row--) pushAll(waiting, next.rows[row]!);
        break;
      default:
    }
  }
}

/**
 * Pushes backwards, so that the first of the nodes is the next to be popped.
 */
function pushAll(waiting: FormulaNode[], nodes: readonly FormulaNode[]): void {
  for (let i = nodes.length - 1; i >= 0; i--) waiting.push(nodes[i]!);
}
