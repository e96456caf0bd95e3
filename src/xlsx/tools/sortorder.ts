/**
 * The order in which Excel's Sort puts cells, measured on its own sorts: numbers, text, FALSE and TRUE, errors, and empty
 * cells last. Z to A is the same order turned round, with empty cells still last; ties keep the order they had both ways.
 */
import { compare } from '../formula/textorder.ts';
import type { PlainCellValue, TypedValue } from '../numbers/types.ts';

const RANK = { n: 0, s: 1, b: 2, e: 3 } as const;

type Filled = Exclude<PlainCellValue, { readonly kind: 'blank' }>;

type OrderOptions = { readonly matchCase?: boolean };
type OrderKey = { readonly descending: boolean };

/** Two cells that hold something, A to Z. */
function compareValues(a: Filled, b: Filled, { matchCase = false }: OrderOptions = {}): number {
  if (a.kind === 's' && b.kind === 's') return compare(a.v, b.v, matchCase);
  if (a.kind !== b.kind) return RANK[a.kind] < RANK[b.kind] ? -1 : 1;
  if (a.kind === 'e') return 0;
  return Math.sign(Number(a.v) - Number(b.v));
}

/** The places of the lines from first to last, each line being its values under the keys. */
export function sortOrder(
  lines: readonly (readonly PlainCellValue[])[],
  keys: readonly OrderKey[],
  options: OrderOptions = {},
): readonly number[] {
  const order = (i: number, j: number): number => {
    for (const [at, { descending }] of keys.entries()) {
      const [a, b] = [lines[i]?.[at], lines[j]?.[at]];
      const [noA, noB] = [!a || a.kind === 'blank', !b || b.kind === 'blank'];
      if (noA && noB) continue;
      if (noA || noB) return noA ? 1 : -1;
      const by = compareValues(a as Filled, b as Filled, options);
      if (by !== 0) return descending ? -by : by;
    }
    return i - j;
  };
  return lines.map((_, at) => at).sort(order);
}

/** A value as "text as numbers" sorts it; `read` is what typing makes of a text. */
export function asNumber(value: PlainCellValue, read: (text: string) => TypedValue): PlainCellValue {
  if (value.kind !== 's') return value;
  const typed = read(value.v);
  return typed.why === undefined && typed.kind === 'n' ? { kind: 'n', v: typed.v } : value;
}
