/**
 * Operators group to the left, so the tree of a long sum is as deep as the sum is long. Whoever goes down a formula's tree
 * step by step takes such a chain in a loop, that no text can use up the stack.
 */
import type { FormulaNode, OpNode, PairNode } from '../formula/types.ts';

export type Link = OpNode | PairNode;

const isLink = (node: FormulaNode): node is Link => node.t === 'op' || node.t === 'range' || node.t === 'isect';

type Chain = {
  /** What the innermost link begins with. */
  readonly first: FormulaNode;
  /** The innermost first; the last is the node asked about. */
  readonly links: readonly Link[];
};

export function chainOf(node: FormulaNode): Chain {
  const links: Link[] = [];
  let first = node;
  while (isLink(first)) {
    links.push(first);
    first = first.a;
  }
  return { first, links: links.reverse() };
}
