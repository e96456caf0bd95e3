/**
 * Areas that formulas read, to be asked which of them hold a cell or meet a block. They are kept by first row, with the
 * furthest last row of every sixteen entries above it, so that a question passes over the areas that end before its cell.
 */
import { SharedAreas } from '../formula/sharedareas.ts';
import { holds, common as inBoth } from '../read/areas.ts';
import { firstNot } from '../read/ordered.ts';
import type { Area } from '../read/types.ts';
import type { Audiences } from './audiences.ts';
import type { CalcFormula } from './types.ts';

const FAN = 16;

/** So many readers of one area are an audience. */
const MANY = 16;

/** Each area is kept once with the formulas that read it. */
export class AreaList {
  readonly #areas = new SharedAreas();
  #order: InOrder | null = null;

  get size(): number {
    return this.#areas.size;
  }

  add(area: Area, who: number): void {
    if (this.#areas.add(area, who) !== null) this.#order = null;
  }

  /** All are added: what only adding needs goes. */
  settle(): void {
    this.#areas.settle();
  }

  /**
   * The formulas, each once and in order, one of whose areas holds a cell. The many that read one area, or areas side by side
   * in the order, are an audience: one that was told of before is left out.
   */
  holding(row: number, col: number, formulas: readonly CalcFormula[], audiences: Audiences | null): number[] {
    const found: number[] = [];
    let ordered = true;
    const meet = (at: number): void => {
      const before = found.length === 0 ? -1 : found[found.length - 1]!;
      if (at === before) return;
      if (at < before) ordered = false;
      found.push(at);
    };
    const asOne = (from: number, to: number): boolean => {
      const areas = this.#order!.areas;
      if (to === from + 1 && !this.#areas.hasMany(areas[from]!, MANY)) return false;
      const readers = (): readonly number[] => this.#readersOf(areas.subarray(from, to));
      audiences!.meet(this, from * (areas.length + 1) + to, readers, formulas).forEach(meet);
      return true;
    };
    this.visit(row, row, col, col, meet, undefined, audiences === null ? undefined : asOne);
    return ordered ? found : [...new Set(found)].sort((a, b) => a - b);
  }

  #readersOf(areas: Int32Array): readonly number[] {
    const found = new Set<number>();
    for (const area of areas) this.#areas.each(area, at => found.add(at));
    return [...found];
  }

  /**
   * Passes over the areas marked in `known`, and marks those that it visits. Of a single cell `asOne` is first told which
   * places of the order have areas that all hold it, and answers whether that is enough.
   */
  visit(
    top: number,
    bottom: number,
    left: number,
    right: number,
    met: (who: number, top: number, left: number) => void,
    known?: Uint8Array,
    asOne?: (from: number, to: number) => boolean,
  ): void {
    const shared = this.#areas;
    this.#order ??= inOrder(shared);
    const { areas, levels } = this.#order;
    const end = firstNot(areas.length, at => shared.top(areas[at]!) <= bottom);
    // From the highest level down: a group is entered when some area in it ends at or after the first row.
    const enter = (level: number, from: number, to: number): void => {
      if (level < 0) {
        for (let i = from; i < to; i++) {
          const area = areas[i]!;
          if (known?.[area] === 1 || !shared.meets(area, top, left, bottom, right)) continue;
          if (known !== undefined) known[area] = 1;
          if (asOne?.(i, i + 1)) continue;
          shared.each(area, who => met(who, shared.top(area), shared.left(area)));
        }
        return;
      }
      const { furthest, common } = levels[level]!;
      const size = FAN ** (level + 1);
      for (let group = from; group < to; group++) {
        if (furthest[group]! < top) continue;
        if (asOne && holds(common[group]!, top, left)) {
          if (asOne(group * size, Math.min((group + 1) * size, areas.length))) continue;
        }
        const below = level === 0 ? end : Math.ceil(end / (size / FAN));
        enter(level - 1, group * FAN, Math.min((group + 1) * FAN, below));
      }
    };
    const highest = levels.length - 1;
    enter(highest, 0, highest < 0 ? end : Math.ceil(end / FAN ** (highest + 1)));
  }
}

/** The areas by their first row, and what is known of every 16 of them, of every 16 of those, and so on. */
type InOrder = { readonly areas: Int32Array; readonly levels: readonly Level[] };

type Level = {
  /** The furthest last row of each 16. */
  readonly furthest: readonly number[];
  /** The cells that all of them hold: none where that ends before it begins. */
  readonly common: readonly Area[];
};

function inOrder(shared: SharedAreas): InOrder {
  const areas = new Int32Array(shared.size);
  let sorted = true;
  for (let at = 0; at < areas.length; at++) {
    areas[at] = at;
    sorted &&= at === 0 || shared.top(at - 1) <= shared.top(at);
  }
  if (!sorted) areas.sort((a, b) => shared.top(a) - shared.top(b) || a - b);
  const levels: Level[] = [];
  let last = (at: number): number => shared.bottom(areas[at]!);
  let held = (at: number): Area => shared.area(areas[at]!);
  for (let size = areas.length; size > FAN; ) {
    const [furthest, common]: [number[], Area[]] = [[], []];
    for (let i = 0; i < size; i += FAN) {
      let [most, all] = [last(i), held(i)];
      for (let k = i + 1; k < i + FAN && k < size; k++) {
        most = Math.max(most, last(k));
        all = inBoth(all, held(k));
      }
      furthest.push(most);
      common.push(all);
    }
    levels.push({ furthest, common });
    size = furthest.length;
    last = at => furthest[at]!;
    held = at => common[at]!;
  }
  return { areas, levels };
}
