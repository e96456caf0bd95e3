/**
 * Whether Excel keeps a typed formula as an array formula. It does whenever the old way of working it out (one value, a
 * range met by the cell's own row or column) could come out differently. The rule looks at the formula's tree alone:
 * which functions are called, what each argument is, and whether an operator meets more than one value.
 */
import { FACTS, functionsThat } from '../formula/functions/index.ts';
import { specItems } from '../formula/structured.ts';
import type { ArgumentPlaces, FnNode, FormulaNode, NameNode, RefNode, SheetKey, StructNode } from '../formula/types.ts';
import { chainOf } from './chains.ts';
import { nameAt, sheetIndex } from './names.ts';
import type { CalcState } from './types.ts';

type ArrayQuestions = {
  /** The tree of the formula a defined name stands for, or null. */
  readonly nameAst?: (node: NameNode) => FormulaNode | null;
  /** The call's name is no worksheet function but a LAMBDA of the workbook's. */
  readonly named?: (node: FnNode) => boolean;
};

/** What the rule asks of a workbook, for a formula on that sheet. */
export const questionsOf = (state: CalcState, sheet: SheetKey): ArrayQuestions => ({
  nameAst(node) {
    const definition = nameAt(state, node.name, node.sheet === null ? sheet : sheetIndex(state, node.sheet.from));
    return definition?.parsed.ok === true ? definition.parsed.ast : null;
  },
  named: node => !state.functions.has(node.name) && nameAt(state, node.name, sheet) !== null,
});

const ALWAYS = functionsThat(({ array }) => array === 'always');
const LISTS = functionsThat(({ array }) => array === 'list');

/** Why Excel keeps the formula as an array, as a phrase after its cell; null when it writes it plain. */
export function arrayKind(tree: FormulaNode, questions: ArrayQuestions = {}): string | null {
  return new Rule(questions).of(tree);
}

/**
 * Whether a formula comes out the same in the older way, though it works on many cells: operators join blocks in SUMPRODUCT
 * alone, whose lists every Excel works out cell by cell.
 */
export const worksAsOlder = (tree: FormulaNode, questions: ArrayQuestions = {}): boolean =>
  new OlderRule(questions).of(tree) === null;

/** The LET names standing at a node, each with its value and the names standing where that was given. */
type Given = { readonly name: string; readonly value: FormulaNode; readonly outer: Given } | null;

class Rule {
  readonly #nameAst: (node: NameNode) => FormulaNode | null;
  readonly #named: (node: FnNode) => boolean;
  /** What was found: a name that a LET gives may be read many times, by values that are read many times themselves. */
  readonly #known = new Map<FormulaNode, boolean>();
  /** The names whose trees are being judged: one met again among them counts as many values. */
  #judging = new Set<string>();

  constructor(questions: ArrayQuestions) {
    this.#nameAst = questions.nameAst ?? (() => null);
    this.#named = questions.named ?? (() => false);
  }

  of(tree: FormulaNode): string | null {
    const anything = this.#anything(tree);
    if (anything !== null) return anything;
    return this.#many(tree, null) ? 'would fill more than one cell with its answer (a spill)' : this.reason(tree, null);
  }

  /** A chain of operators is gone through from its first operand on, and every node is judged once. */
  #many(node: FormulaNode, given: Given): boolean {
    const known = this.#known.get(node);
    if (known !== undefined) return known;
    const { first, links } = chainOf(node);
    let many = this.#known.get(first) ?? this.#manyAlone(first, given);
    this.#known.set(first, many);
    for (const link of links) {
      if (link.t === 'op') many ||= this.#many(link.b, given);
      else many = link.t === 'range' || manyShared(link.a, link.b);
      this.#known.set(link, many);
    }
    return many;
  }

  /** Of a node that is no link of a chain. */
  #manyAlone(node: FormulaNode, given: Given): boolean {
    switch (node.t) {
      case 'param': {
        let at = given;
        while (at !== null && at.name !== node.name.toLowerCase()) at = at.outer;
        return at !== null && this.#many(at.value, at.outer);
      }
      case 'ref':
        return severalIn(node);
      case 'array':
        return node.rows.length > 1 || node.rows[0]!.length > 1;
      case 'union':
        return true;
      case 'name':
        return this.#manyNamed(node);
      case 'struct':
        return severalInTable(node);
      case 'fn':
        return this.#manyCalled(node, given);
      case 'call':
        return true;
      case 'neg':
      case 'pos':
      case 'pct':
        return this.#many(node.a, given);
      default:
        return false;
    }
  }

  /** Many values that are no block of cells, nor a list written out. */
  protected isList(node: FormulaNode, given: Given): boolean {
    const named = node.t === 'name' ? this.#nameAst(node)?.t : null;
    return node.t !== 'ref' && node.t !== 'array' && node.t !== 'struct' && named !== 'ref' && this.#many(node, given);
  }

  #manyNamed(node: NameNode): boolean {
    const name = `${node.sheet?.from ?? ''}!${node.name}`.toLowerCase();
    if (this.#judging.has(name)) return true;
    const tree = this.#nameAst(node);
    if (tree === null) return true;
    this.#judging.add(name);
    const many = this.#many(tree, null);
    this.#judging.delete(name);
    return many;
  }

  #manyCalled(node: FnNode, given: Given): boolean {
    if (node.name === 'LET') {
      const last = node.args.at(-1);
      return last !== undefined && this.#many(last, lettings(node, given));
    }
    if (ALWAYS.has(node.name) || this.#named(node) || this.#listed(node, given) !== null) return true;
    switch (node.name) {
      case 'INDEX':
        return this.#manyIndexed(node);
      case 'IF':
      case 'CHOOSE':
        return node.args.slice(1).some(answer => this.#many(answer, given));
      case 'XLOOKUP': {
        const answers = node.args[2];
        return answers?.t === 'ref' && answers.top !== answers.bottom && answers.left !== answers.right;
      }
      default:
        return false;
    }
  }

  /** INDEX may come to a whole row or column, unless each of its places is one that is never 0. */
  #manyIndexed({ args }: FnNode): boolean {
    const [from, ...places] = args;
    if (from === undefined || from.t === 'missing') return false;
    if (!places.slice(0, 2).every(isOnePlace)) return true;
    return from.t === 'name' && this.#nameAst(from)?.t === 'struct';
  }

  /** The sentence for a call that hands back a worked-out list. */
  #listed(node: FnNode, given: Given): string | null {
    const [first, , third] = node.args;
    switch (node.name) {
      case 'TRANSPOSE':
        return first !== undefined && this.#many(first, given) ? 'TRANSPOSE hands back a list of values' : null;
      case 'ROW':
        return first?.t === 'ref' && first.kind !== 'cell' && first.top !== first.bottom
          ? 'ROW of many rows hands back a list of values'
          : null;
      case 'COLUMN':
        return first?.t === 'ref' && first.kind !== 'cell' && first.left !== first.right
          ? 'COLUMN of many columns hands back a list of values'
          : null;
      case 'INDEX': {
        const list = first?.t === 'array' || (first?.t === 'fn' && LISTS.has(first.name));
        const [row, column] = node.args.slice(1);
        const whole =
          column === undefined ? row === undefined || !isMatch(row) : !isOnePlace(row!) || !isOnePlace(column);
        return list && whole ? 'INDEX of a list may hand back a whole row of it' : null;
      }
      case 'XLOOKUP':
        if (third?.t === 'array') return 'XLOOKUP answers from a list typed in';
        return third?.t === 'fn' ? 'XLOOKUP answers from a list that is worked out' : null;
      case 'ANCHORARRAY':
        return 'a spill (#) is a list of values';
      default:
        return LISTS.has(node.name) ? `${node.name} hands back a list of values` : null;
    }
  }

  /** The first reason to keep the formula as an array, each node asked before what lies beneath it. */
  protected reason(node: FormulaNode, given: Given): string | null {
    const { first, links } = chainOf(node);
    let why: string | null = null;
    for (const link of links.toReversed()) why ??= this.#own(link, given);
    why ??= this.#own(first, given) ?? this.beneath(first, given);
    for (const link of links) why ??= this.reason(link.b, given);
    return why;
  }

  /** The sentence for a call that may hand back anything. */
  #anything(node: FormulaNode): string | null {
    if (node.t === 'call') return 'calls a LAMBDA, which Excel always keeps as an array formula';
    if (node.t !== 'fn') return null;
    const { name } = node;
    if (ALWAYS.has(name)) return `uses ${name}, which Excel always keeps as an array formula`;
    return this.#named(node)
      ? `calls ${name}, a LAMBDA of the workbook's, which Excel always keeps as an array formula`
      : null;
  }

  #own(node: FormulaNode, given: Given): string | null {
    switch (node.t) {
      case 'call':
        return this.#anything(node);
      case 'name': {
        const tree = this.#nameAst(node);
        return tree?.t === 'fn' && tree.name === 'LAMBDA'
          ? `uses ${node.name}, a LAMBDA of the workbook's, which Excel always keeps as an array formula`
          : null;
      }
      case 'op':
      case 'neg':
      case 'pos':
      case 'pct':
        return this.#many(node, given) ? 'works on many cells at once (an array)' : null;
      case 'fn':
        return this.#ownCall(node, given);
      default:
        return null;
    }
  }

  #ownCall(node: FnNode, given: Given): string | null {
    const anything = this.#anything(node);
    if (anything !== null) return anything;
    const { name } = node;
    const list = LISTS.has(name) ? null : this.#listed(node, given);
    if (list !== null) return `works on many cells at once (an array): ${list}`;
    const one = FACTS.get(name)?.one;
    if (one !== undefined && node.args.some((argument, i) => isAmong(i + 1, one) && this.#many(argument, given))) {
      return `gives ${name} many values where it takes one (an array)`;
    }
    return null;
  }

  protected beneath(node: FormulaNode, given: Given): string | null {
    switch (node.t) {
      case 'fn':
        if (node.name === 'LET') return this.#beneathLet(node, given);
        return this.#first(node.args, given);
      case 'neg':
      case 'pos':
      case 'pct':
        return this.reason(node.a, given);
      case 'union':
        return this.#first(node.items, given);
      default:
        return null;
    }
  }

  #beneathLet(node: FnNode, outer: Given): string | null {
    let given = outer;
    for (let i = 0; i + 1 < node.args.length; i += 2) {
      const name = node.args[i]!;
      const value = node.args[i + 1]!;
      // What a name is given may be anything: how the name is used decides.
      const why = this.#anything(value) === null ? this.reason(value, given) : this.#first(handed(value), given);
      if (why !== null) return why;
      if (name.t === 'param') given = { name: name.name.toLowerCase(), value, outer: given };
    }
    const last = node.args.at(-1);
    return last === undefined ? null : this.reason(last, given);
  }

  #first(nodes: readonly FormulaNode[], given: Given): string | null {
    for (const node of nodes) {
      const why = this.reason(node, given);
      if (why !== null) return why;
    }
    return null;
  }
}

/** The rule for a formula that a macro put in. */
class OlderRule extends Rule {
  protected override beneath(node: FormulaNode, given: Given): string | null {
    if (node.t !== 'fn' || node.name !== 'SUMPRODUCT') return super.beneath(node, given);
    for (const operand of node.args.flatMap(operandsOf)) {
      const why = this.reason(operand, given);
      if (why !== null || this.isList(operand, given)) return why ?? 'works on many cells at once (an array)';
    }
    return null;
  }
}

/** What the operators of a value work on. */
function operandsOf(node: FormulaNode): FormulaNode[] {
  const { first, links } = chainOf(node);
  if (links.some(({ t }) => t !== 'op')) return [node];
  const own = first.t === 'neg' || first.t === 'pos' || first.t === 'pct' ? operandsOf(first.a) : [first];
  return [...own, ...links.flatMap(({ b }) => operandsOf(b))];
}

/** Whether an argument, counted from 1, is among some. */
export function isAmong(argument: number, places: ArgumentPlaces): boolean {
  if (typeof places === 'function') return places(argument);
  return places === 'all' || places.includes(argument);
}

function severalIn(ref: RefNode): boolean {
  return ref.kind !== 'cell' && (ref.top !== ref.bottom || ref.left !== ref.right);
}

/** An intersection of two plain references on one sheet is many when they share more than one cell; any other always. */
function manyShared(a: FormulaNode, b: FormulaNode): boolean {
  if (a.t !== 'ref' || b.t !== 'ref') return true;
  if ((a.sheet?.from ?? null) !== (b.sheet?.from ?? null) || (a.sheet?.to ?? null) !== (b.sheet?.to ?? null))
    return true;
  const rows = Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top) + 1;
  const cols = Math.min(a.right, b.right) - Math.max(a.left, b.left) + 1;
  return rows > 0 && cols > 0 && rows * cols > 1;
}

/** A table's column has many cells; one row of it, or its heading or total, has one. */
function severalInTable({ spec }: StructNode): boolean {
  if (spec.startsWith('[@')) return spec.includes(']:[');
  const [rows, column, ...more] = specItems(spec) ?? [];
  const isOneRow = /^#(?:this row|headers|totals)$/.test(rows?.special ?? '');
  return !isOneRow || column?.column === undefined || more.length > 0;
}

/** What a call is given, a LAMBDA among it as what it works out. */
function handed(node: FormulaNode): readonly FormulaNode[] {
  if (node.t !== 'fn' && node.t !== 'call') return [];
  return node.args.map(given => (given.t === 'fn' && given.name === 'LAMBDA' ? (given.args.at(-1) ?? given) : given));
}

const isMatch = (node: FormulaNode): boolean => node.t === 'fn' && node.name === 'MATCH';

/** A row or column of INDEX that is never 0, which stands for all of them. */
const isOnePlace = (node: FormulaNode): boolean => isMatch(node) || (node.t === 'num' && node.v !== 0);

/** The names a LET gives, standing at its last argument. */
function lettings(node: FnNode, outer: Given): Given {
  let given = outer;
  for (let i = 0; i + 2 < node.args.length; i += 2) {
    const name = node.args[i]!;
    if (name.t === 'param') given = { name: name.name.toLowerCase(), value: node.args[i + 1]!, outer: given };
  }
  return given;
}
