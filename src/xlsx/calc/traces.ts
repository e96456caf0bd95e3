/**
 * Which cells one formula reads, one step away, as Excel's trace arrows show them: the cells written in it and in the
 * names it uses. What is decided while it calculates (OFFSET, INDIRECT) is not followed.
 */
import { parse } from '../formula/parser.ts';
import type { FormulaNode, RefNode, SheetSpan } from '../formula/types.ts';
import { holds } from '../read/areas.ts';
import type { Area } from '../read/types.ts';
import { chainOf } from './chains.ts';

export type TraceReads = {
  /** On the sheet asked about, in the order met, repeats kept. */
  readonly areas: readonly Area[];
  /** A cell of another sheet of this workbook is read, too. */
  readonly other: boolean;
};

export type TraceContext = {
  /** The formula's own sheet. */
  readonly sheet: string;
  /** The sheet whose cells are wanted; the formula's own when missing. */
  readonly target?: string | undefined;
  /** A name's formula and the sheet it belongs to, -1 for the workbook; `sheet` is the one written before it. */
  names(name: string, sheet: string | null): { readonly text: string; readonly scope: number } | null;
};

/** Names inside names are followed so far. */
const DEEPEST = 32;

export function readsOf(text: string, context: TraceContext): TraceReads {
  const own = context.sheet.toLowerCase();
  const target = (context.target ?? context.sheet).toLowerCase();
  const areas: Area[] = [];
  const followed = new Set<string>();
  let other = false;

  const onTarget = (span: SheetSpan | null): boolean => {
    if (span === null) return own === target;
    return span.from.toLowerCase() === target && (span.to === null || span.to.toLowerCase() === target);
  };

  const read = (formula: string, depth: number): void => {
    const parsed = depth > DEEPEST ? null : parse(formula);
    if (parsed?.ok) visit(parsed.ast, depth);
  };

  const visit = (node: FormulaNode, depth: number): void => {
    const { first, links } = chainOf(node);
    const crossed = links[0]?.t === 'isect' && shared(first, links[0].b);
    if (!crossed) leaf(first, depth);
    for (const link of crossed ? links.slice(1) : links) visit(link.b, depth);
  };

  /** Adds what two references on the target share; false for any other pair. */
  const shared = (a: FormulaNode, b: FormulaNode): boolean => {
    if (a.t !== 'ref' || b.t !== 'ref' || a.external || b.external) return false;
    if (!onTarget(a.sheet) || !onTarget(b.sheet)) return false;
    const top = Math.max(a.top, b.top);
    const left = Math.max(a.left, b.left);
    const bottom = Math.min(a.bottom, b.bottom);
    const right = Math.min(a.right, b.right);
    if (top <= bottom && left <= right) areas.push({ top, left, bottom, right });
    return true;
  };

  const leaf = (node: FormulaNode, depth: number): void => {
    switch (node.t) {
      case 'ref':
        if (node.external) return;
        if (onTarget(node.sheet)) areas.push(areaOf(node));
        else other = true;
        return;
      case 'name': {
        const found = node.external ? null : context.names(node.name, node.sheet?.from ?? null);
        const key = `${found?.scope} ${node.name.toLowerCase()}`;
        if (found === null || followed.has(key)) return;
        followed.add(key);
        read(found.text, depth + 1);
        return;
      }
      case 'fn':
        for (const arg of node.args) visit(arg, depth);
        return;
      case 'call':
        visit(node.fn, depth);
        for (const arg of node.args) visit(arg, depth);
        return;
      case 'union':
        for (const item of node.items) visit(item, depth);
        return;
      case 'neg':
      case 'pos':
      case 'pct':
        visit(node.a, depth);
        return;
      default:
    }
  };

  read(text, 0);
  return { areas, other };
}

export function reaches({ areas }: TraceReads, row: number, col: number): boolean {
  return areas.some(area => holds(area, row, col));
}

/** The block a reference names; of a spill, the cell its formula is in. */
function areaOf({ top, left, bottom, right }: RefNode): Area {
  return { top, left, bottom, right };
}
