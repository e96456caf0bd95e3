/**
 * The cells of a rule, on what may be typed or for colours, when cells are copied: those copied to leave the rules that they
 * had, and are in the rules of the cells that they came from. So one rule grows, and no second one is made of it.
 */
import { blockAround, meets, sameArea } from '../read/areas.ts';
import type { Area } from '../read/types.ts';

/** A block copied, as often as the one it goes into takes it, cut off where that ends. */
export type CellsCopied = {
  readonly from: Area;
  readonly to: Area;
  /** The only part of it that is written; missing: all. */
  readonly within?: Area;
};

/** The cells that copies go over. */
export const writtenBy = ({ to, within = to }: CellsCopied): Area => within;

/** What is left of a block without another, in the pieces and the order that Excel leaves. */
export function without(a: Area, b: Area): readonly Area[] {
  const top = Math.max(a.top, b.top);
  const bottom = Math.min(a.bottom, b.bottom);
  if (top > bottom || b.left > a.right || a.left > b.right) return [a];
  const pieces: Area[] = [
    { ...a, bottom: top - 1 },
    { top, bottom, left: a.left, right: b.left - 1 },
    { top, bottom, left: b.right + 1, right: a.right },
    { ...a, top: bottom + 1 },
  ];
  return pieces.filter(piece => piece.top <= piece.bottom && piece.left <= piece.right);
}

/** The stretches of a line that copies of one of its stretches come to. */
function repeated(
  [first, last]: readonly [number, number],
  [from, end]: readonly [number, number],
  [to, stop]: readonly [number, number],
): readonly (readonly [number, number])[] {
  if (first === from && last === end) return [[to, stop]];
  const stretches: (readonly [number, number])[] = [];
  for (let at = to; at <= stop; at += end - from + 1) {
    const start = at + first - from;
    if (start <= stop) stretches.push([start, Math.min(stop, at + last - from)]);
  }
  return stretches;
}

/** Where copies of a rule's cells lie. */
export function cellsPutIn(areas: readonly Area[], copies: readonly CellsCopied[]): readonly Area[] {
  const made: Area[] = [];
  for (const copy of copies) {
    const { from, to } = copy;
    const within = writtenBy(copy);
    for (const area of areas) {
      if (!meets(area, from)) continue;
      const rows = [Math.max(area.top, from.top), Math.min(area.bottom, from.bottom)] as const;
      const cols = [Math.max(area.left, from.left), Math.min(area.right, from.right)] as const;
      for (const [top, bottom] of repeated(rows, [from.top, from.bottom], [to.top, to.bottom])) {
        for (const [left, right] of repeated(cols, [from.left, from.right], [to.left, to.right])) {
          const block = { top, left, bottom, right };
          if (!meets(block, within)) continue;
          made.push({
            top: Math.max(top, within.top),
            left: Math.max(left, within.left),
            bottom: Math.min(bottom, within.bottom),
            right: Math.min(right, within.right),
          });
        }
      }
    }
  }
  return made;
}

/** The cells of a rule after cells were copied on its sheet: the very list where they are the same. */
export function cellsCopied(
  areas: readonly Area[],
  copies: readonly CellsCopied[],
  putIn: readonly Area[],
): readonly Area[] {
  if (putIn.length === 0 && !areas.some(area => copies.some(copy => meets(area, writtenBy(copy))))) return areas;
  let left = areas;
  for (const copy of copies) left = left.flatMap(area => without(area, writtenBy(copy)));
  const now = joined([...left, ...putIn]);
  return now.length === areas.length && now.every((area, at) => sameArea(area, areas[at]!)) ? areas : now;
}

/** Blocks that lie side by side as one, each where the first of them stood. */
export function joined(areas: readonly Area[]): readonly Area[] {
  const blocks: (Area | null)[] = [...areas];
  /** The block that begins, or ends, at an edge of such a length. */
  const edges = new Map<string, number>();
  const edgesOf = ({ top, left, bottom, right }: Area): readonly (readonly [own: string, beside: string])[] => [
    [`t${top}:${left}:${right}`, `b${top - 1}:${left}:${right}`],
    [`b${bottom}:${left}:${right}`, `t${bottom + 1}:${left}:${right}`],
    [`l${left}:${top}:${bottom}`, `r${left - 1}:${top}:${bottom}`],
    [`r${right}:${top}:${bottom}`, `l${right + 1}:${top}:${bottom}`],
  ];
  for (let at = 0; at < blocks.length; at++) {
    let place = at;
    for (let area = blocks[place] as Area; ; ) {
      const own = edgesOf(area);
      const other = own.map(([, beside]) => edges.get(beside)).find(one => one !== undefined);
      if (other === undefined) {
        for (const [edge] of own) edges.set(edge, place);
        break;
      }
      const beside = blocks[other] as Area;
      for (const [edge] of edgesOf(beside)) edges.delete(edge);
      area = blockAround(area, beside);
      blocks[Math.max(place, other)] = null;
      place = Math.min(place, other);
      blocks[place] = area;
    }
  }
  return blocks.filter(block => block !== null);
}
