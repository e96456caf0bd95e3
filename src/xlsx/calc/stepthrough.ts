/**
 * A formula worked out one piece at a time: written out with the next piece marked, then with that piece's answer in its
 * place, until one value is left.
 *
 * Every answer is the calculator's, so the last step must be the cell's own. A step shows a number to fifteen figures and
 * an empty cell as 0; what is worked out next is given the exact number and, for a cell, the cell itself.
 */
import { functionsThat } from '../formula/functions/index.ts';
import { parse, walk } from '../formula/parser.ts';
import { parseFormula } from '../formula/references.ts';
import { writtenPrefix } from '../formula/sheetprefix.ts';
import type { BinaryOp, FormulaNode, OpNode, RefNode, SheetSpan } from '../formula/types.ts';
import { numberText } from '../numbers/fullnumber.ts';
import { colName } from '../read/sheet.ts';
import { chainOf, type Link } from './chains.ts';
import { shownFormula } from './typedformula.ts';
import type { FormulaStep, FormulaSteps, PieceAnswer, WorkedValue } from './types.ts';

/** Works a piece's text out in the cell's own place; null when it is not worked out there. Never fails. */
type Work = (text: string) => PieceAnswer | null;

const MOST_PIECES = 400;

export function stepsOf(formula: string, work: Work): FormulaSteps {
  const parsed = parse(formula);
  if (!parsed.ok) {
    return { ok: false, why: 'This formula cannot be read, so it cannot be stepped through.', steps: [] };
  }
  let tree = parsed.ast;
  const run: Run = { prefixes: otherBooks(formula, tree), exact: new Map(), asIs: new Set() };
  const steps: FormulaStep[] = [];
  for (let pieces = 0; pieces < MOST_PIECES; ) {
    const piece = pieceOf(tree, run.asIs) ?? (isKnown(tree) ? null : tree);
    if (piece === null) break;
    const whole = piece === tree;
    const answer = isElsewhere(piece) ? null : workPiece(piece, whole, run, work);
    // A list is worked out together with what uses it, and what is not worked out with what may do without it.
    const kept = answer === null ? unneeded(tree, piece, run, work) : answer.many && !whole ? piece : null;
    if (kept !== null) {
      run.asIs.add(kept);
      continue;
    }
    steps.push(written(tree, piece, run));
    if (answer === null) {
      const text = written(piece, null, run).text;
      return { ok: false, why: `${text} is not something this app works out yet, so the steps stop here.`, steps };
    }
    const value = valueNode(answer);
    const exact = exactText(piece, answer);
    if (exact !== null) run.exact.set(value, exact);
    tree = replaced(tree, piece, value);
    pieces++;
  }
  const last = written(tree, null, run);
  return { ok: true, steps: [...steps, last], value: last.text };
}

/** What one run knows of its nodes beside the tree. */
type Run = {
  /** References and names into other workbooks, whose number the tree does not keep, with their prefix as written. */
  readonly prefixes: ReadonlyMap<FormulaNode, string>;
  /** For a value read from a cell: the cell, which is what later pieces are given. */
  readonly exact: Map<FormulaNode, string>;
  /** Left as they stand for the call or operator around them. */
  readonly asIs: Set<FormulaNode>;
};

/**
 * Excel takes a sum that comes out next to nothing as 0, but only the formula's last one. A piece handed over alone would
 * be taken for the last, so one that comes to 0 inside a formula is asked again behind a plus.
 */
function workPiece(piece: FormulaNode, whole: boolean, run: Run, work: Work): PieceAnswer | null {
  const text = write(piece, null, exactly(run)).text;
  const answer = work(text);
  const isSum = piece.t === 'op' && (piece.op === '+' || piece.op === '-');
  return !whole && isSum && answer?.kind === 'n' && answer.v === 0 ? work(`+(${text})`) : answer;
}

/** Functions that work out no more of their answers than they need. */
const CHOOSERS = functionsThat(({ chooses }) => chooses);

/**
 * For a piece that is not worked out: the answer it is part of, where the IF around comes to something without it; null
 * where nothing does.
 */
function unneeded(tree: FormulaNode, piece: FormulaNode, run: Run, work: Work): FormulaNode | null {
  if (isElsewhere(piece)) return null;
  const around: (readonly [call: FormulaNode, answer: FormulaNode])[] = [];
  walk(tree, node => {
    if (node.t !== 'fn' || !CHOOSERS.has(node.name)) return;
    const answer = node.args.slice(1).find(arg => someNode(arg, one => one === piece));
    if (answer !== undefined) around.push([node, answer]);
  });
  const found = around.findLast(([call]) => !isElsewhere(call) && workPiece(call, call === tree, run, work) !== null);
  return found?.[1] ?? null;
}

/** A cell that is empty is not the number 0 to what uses it, and a function may want the cell and not its value. */
function exactText(piece: FormulaNode, { kind, v, at }: PieceAnswer): string | null {
  if (piece.t !== 'ref') return at ?? null;
  return kind === 'blank' || (kind === 'n' && v === 0) ? write(piece, null, SHOWN).text : null;
}

// ---------------------------------------------------------------- the next piece

const isKnown = ({ t }: FormulaNode): boolean =>
  t === 'num' || t === 'str' || t === 'bool' || t === 'err' || t === 'missing';

const GIVEN: ReadonlySet<FormulaNode['t']> = new Set(['ref', 'name', 'array', 'range', 'isect', 'union', 'struct']);

/** The next piece of a tree, or null when nothing in it can be worked out on its own. */
function pieceOf(node: FormulaNode, kept: ReadonlySet<FormulaNode>): FormulaNode | null {
  if (kept.has(node)) return null;
  switch (node.t) {
    case 'ref':
      return node.kind === 'cell' && !node.spill ? node : null;
    case 'name':
      return node;
    case 'fn':
      return ofCall(node, node.args, kept);
    case 'op':
      return ofOperators(node, kept);
    case 'neg':
    case 'pos':
    case 'pct':
      return pieceOf(node.a, kept) ?? (isKnown(node.a) ? node : null);
    default:
      return null;
  }
}

/** A function reads the cells it is given itself: they stay written. So do the formulas of a LET or LAMBDA. */
function ofCall(
  node: FormulaNode & { readonly t: 'fn' },
  args: readonly FormulaNode[],
  kept: ReadonlySet<FormulaNode>,
): FormulaNode | null {
  if (node.name === 'LET') return node;
  if (node.name === 'LAMBDA') return null;
  for (const arg of args) {
    const piece = GIVEN.has(arg.t) ? null : pieceOf(arg, kept);
    if (piece !== null) return piece;
  }
  return args.every(arg => isKnown(arg) || GIVEN.has(arg.t) || kept.has(arg)) ? node : null;
}

function ofOperators(node: OpNode, kept: ReadonlySet<FormulaNode>): FormulaNode | null {
  const chain: OpNode[] = [];
  let first: FormulaNode = node;
  for (; first.t === 'op' && !kept.has(first); first = first.a) chain.push(first);
  const found = pieceOf(first, kept);
  if (found !== null) return found;
  for (const link of chain.reverse()) {
    const piece = pieceOf(link.b, kept) ?? (isKnown(link.a) && isKnown(link.b) ? link : null);
    if (piece !== null) return piece;
  }
  return null;
}

// ---------------------------------------------------------------- a value in a piece's place

function valueNode({ kind, v }: WorkedValue): FormulaNode {
  switch (kind) {
    case 'n':
      return { t: 'num', v };
    case 's':
      return { t: 'str', v };
    case 'b':
      return { t: 'bool', v };
    case 'e':
      return { t: 'err', v };
    default:
      return { t: 'num', v: 0 };
  }
}

/** The tree with another node in a piece's place; all but the way down to it is shared. */
function replaced(tree: FormulaNode, piece: FormulaNode, value: FormulaNode): FormulaNode {
  if (tree === piece) return value;
  const each = (nodes: readonly FormulaNode[]): readonly FormulaNode[] => {
    const now = nodes.map(node => replaced(node, piece, value));
    return now.some((node, at) => node !== nodes[at]) ? now : nodes;
  };
  switch (tree.t) {
    case 'fn': {
      const args = each(tree.args);
      return args === tree.args ? tree : { ...tree, args };
    }
    case 'neg':
    case 'pos':
    case 'pct': {
      const a = replaced(tree.a, piece, value);
      return a === tree.a ? tree : { ...tree, a };
    }
    case 'op': {
      const { first, links } = chainOf(tree);
      let now = replaced(first, piece, value);
      for (const link of links) {
        const b = replaced(link.b, piece, value);
        now = link === piece ? value : now === link.a && b === link.b ? link : { ...link, a: now, b };
      }
      return now;
    }
    default:
      return tree;
  }
}

// ---------------------------------------------------------------- other workbooks

function someNode(tree: FormulaNode, wanted: (node: FormulaNode) => boolean): boolean {
  let found = false;
  walk(tree, node => {
    found ||= wanted(node);
  });
  return found;
}

const isOutside = (node: FormulaNode): boolean => (node.t === 'ref' || node.t === 'name') && node.external;

/** The piece holds a reference or name of another workbook, which no step may show a value for. */
const isElsewhere = (piece: FormulaNode): boolean => someNode(piece, isOutside);

function otherBooks(formula: string, tree: FormulaNode): ReadonlyMap<FormulaNode, string> {
  const found = new Map<FormulaNode, string>();
  const written = parseFormula(formula)
    .prefixes.filter(({ external }) => external)
    .map(({ at, used }) => formula.slice(at, at + used));
  if (written.length === 0) return found;
  walk(tree, node => {
    if (isOutside(node)) found.set(node, written[found.size] ?? '');
  });
  return found;
}

// ---------------------------------------------------------------- a formula written out

/** How constants and names are written, and what stands for a node in place of its own text. */
type Hand = {
  number(v: number): string;
  /** A name that the file may spell otherwise than a person reads it. */
  named(spelt: string): string;
  instead(node: FormulaNode): string | undefined;
};

const SHOWN: Hand = {
  number: numberText,
  named: spelt => shownFormula(spelt).slice(1),
  instead: () => undefined,
};

const exactly = (run: Run): Hand => ({
  number: v => String(v),
  named: spelt => spelt,
  instead: node => run.exact.get(node),
});

/** A worked value as the steps show it. */
export const valueText = (value: WorkedValue): string => write(valueNode(value), null, SHOWN).text;

const written = (tree: FormulaNode, mark: FormulaNode | null, { prefixes }: Run): FormulaStep =>
  write(tree, mark, SHOWN, prefixes);

const BINDS: { readonly [op in BinaryOp]: number } = {
  '=': 2,
  '<>': 2,
  '<': 2,
  '>': 2,
  '<=': 2,
  '>=': 2,
  '&': 3,
  '+': 4,
  '-': 4,
  '*': 5,
  '/': 5,
  '^': 6,
};

/** What a place asks that takes no operator without brackets. */
const MOST_BINDING = 9;

const leftAsks = (link: Link): number => (link.t === 'op' ? BINDS[link.op] : MOST_BINDING);
const rightAsks = (link: Link): number => (link.t === 'op' ? BINDS[link.op] + 1 : MOST_BINDING);

/** In a range, an intersection needs its brackets as an operator does. */
const isBracketed = (node: FormulaNode, asks: number, inRange: boolean): boolean =>
  node.t === 'op' ? BINDS[node.op] < asks : node.t === 'isect' && inRange;

function write(
  tree: FormulaNode,
  mark: FormulaNode | null,
  hand: Hand,
  prefixes: ReadonlyMap<FormulaNode, string> = new Map(),
): FormulaStep {
  let text = '';
  let start = -1;
  let end = -1;

  const list = (nodes: readonly FormulaNode[]): void => {
    for (const [at, node] of nodes.entries()) {
      if (at > 0) text += ',';
      put(node, 0);
    }
  };

  /** A chain of operators is written from its first operand on, the brackets around its beginning first. */
  const put = (node: FormulaNode, asks: number, inRange = false): void => {
    const { first, links } = chainOf(node);
    const brackets = links.map((link, at) => {
      const around = links[at + 1];
      return around === undefined
        ? isBracketed(link, asks, inRange)
        : isBracketed(link, leftAsks(around), around.t === 'range');
    });
    for (let at = links.length - 1; at >= 0; at--) {
      if (links[at] === mark) start = text.length;
      if (brackets[at]) text += '(';
    }
    if (first === mark) start = text.length;
    operand(first);
    if (first === mark) end = text.length;
    for (const [at, link] of links.entries()) {
      text += link.t === 'op' ? link.op : link.t === 'range' ? ':' : ' ';
      put(link.b, rightAsks(link), link.t === 'range');
      if (brackets[at]) text += ')';
      if (link === mark) end = text.length;
    }
  };

  const operand = (node: FormulaNode): void => {
    const instead = hand.instead(node);
    if (instead !== undefined) {
      text += instead;
      return;
    }
    switch (node.t) {
      case 'num':
        text += hand.number(node.v);
        return;
      case 'str':
        text += `"${node.v.replaceAll('"', '""')}"`;
        return;
      case 'bool':
        text += node.v ? 'TRUE' : 'FALSE';
        return;
      case 'err':
        text += node.v;
        return;
      case 'ref':
        text += (prefixes.get(node) ?? sheetPrefix(node.sheet)) + cellsText(node);
        return;
      case 'name':
        text += (prefixes.get(node) ?? sheetPrefix(node.sheet)) + hand.named(node.name);
        return;
      case 'struct':
        text += (node.table ?? '') + node.spec;
        return;
      case 'param':
        text += hand.named((node.optional ? '_xlop.' : '_xlpm.') + node.name);
        return;
      case 'array':
        text += '{';
        for (const [at, row] of node.rows.entries()) {
          if (at > 0) text += ';';
          list(row);
        }
        text += '}';
        return;
      case 'fn':
        text += `${hand.named(node.raw)}(`;
        list(node.args);
        text += ')';
        return;
      case 'call':
        put(node.fn, MOST_BINDING);
        text += '(';
        list(node.args);
        text += ')';
        return;
      case 'union':
        text += '(';
        list(node.items);
        text += ')';
        return;
      case 'neg':
      case 'pos':
        text += node.t === 'neg' ? '-' : '+';
        put(node.a, MOST_BINDING);
        return;
      case 'pct':
        put(node.a, MOST_BINDING);
        text += '%';
        return;
      default:
    }
  };

  put(tree, 0);
  return { text, mark: mark === null || start < 0 ? null : [start, end] };
}

function cellsText({ kind, top, left, bottom, right, abs, spill }: RefNode): string {
  const col = (n: number, fixed: boolean): string => (kind === 'rows' ? '' : `${fixed ? '$' : ''}${colName(n)}`);
  const row = (n: number, fixed: boolean): string => (kind === 'cols' ? '' : `${fixed ? '$' : ''}${n}`);
  const first = col(left, abs.left) + row(top, abs.top);
  return (kind === 'cell' ? first : `${first}:${col(right, abs.right)}${row(bottom, abs.bottom)}`) + (spill ? '#' : '');
}

/** A sheet as formula text names it, "!" included. */
export const sheetPrefix = (sheet: SheetSpan | null): string =>
  sheet === null ? '' : `${writtenPrefix(sheet.from, sheet.to)}!`;
