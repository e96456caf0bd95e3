/**
 * Many blocks of a sheet and the question which of them hold a cell. Blocks come in the order of the sheet's formulas,
 * so neighbours lie on neighbouring rows: each strip of columns keeps its blocks in that order, with the rows that every
 * run of them spans, and a question looks only into runs that span its row.
 */
import { meets, oneCell } from '../read/areas.ts';
import { NumberList } from './numberlist.ts';
import { SharedAreas } from './sharedareas.ts';
import type { Area } from './types.ts';

/** Blocks a run. */
const RUN = 64;

/** Numbers of blocks in rising order, and for every run of them the rows it spans. */
type List = { readonly ids: NumberList; readonly tops: number[]; readonly bottoms: number[] };

export class AreaIndex {
  readonly #areas = new SharedAreas();
  /** Strips of 1, 2, 4 … columns. A block stands in the one or two strips of about its own size that it meets. */
  readonly #sizes: Map<number, List>[] = [];
  #count = 0;

  /** The blocks are numbered from 0 as they come. */
  add(area: Area): void {
    const id = this.#areas.add(area, this.#count++);
    if (id === null) return;
    const size = 32 - Math.clz32(area.right - area.left);
    while (this.#sizes.length <= size) this.#sizes.push(new Map());
    const strips = this.#sizes[size]!;
    for (let strip = area.left >> size; strip <= area.right >> size; strip++) {
      let list = strips.get(strip);
      if (list === undefined) {
        list = { ids: new NumberList(), tops: [], bottoms: [] };
        strips.set(strip, list);
      }
      put(list, id, area);
    }
  }

  /** All are added: what only adding needs goes. */
  settle(): void {
    this.#areas.settle();
  }

  /** The blocks that share a cell with the area, in the order they came. */
  over(area: Area): number[] {
    const found: number[] = [];
    const file = (number: number): void => void found.push(number);
    this.#find(area, id => {
      this.#areas.each(id, file);
      return false;
    });
    let rising = true;
    for (let i = 1; i < found.length && rising; i++) rising = found[i]! > found[i - 1]!;
    return rising ? found : [...new Set(found)].sort((a, b) => a - b);
  }

  /** Whether any block shares a cell with the area. */
  meets(area: Area): boolean {
    return this.#find(area, () => true);
  }

  /** Visits the blocks that share a cell with the area, one of them maybe twice, until the visitor answers true. */
  #find(area: Area, visit: (id: number) => boolean): boolean {
    return this.#sizes.some((strips, size) => {
      const first = area.left >> size;
      const last = area.right >> size;
      if (last - first >= strips.size) {
        for (const [strip, list] of strips)
          if (strip >= first && strip <= last && this.#findIn(list, area, visit)) return true;
        return false;
      }
      for (let strip = first; strip <= last; strip++) {
        const list = strips.get(strip);
        if (list !== undefined && this.#findIn(list, area, visit)) return true;
      }
      return false;
    });
  }

  #findIn({ ids, tops, bottoms }: List, area: Area, visit: (id: number) => boolean): boolean {
    const { top, left, bottom, right } = area;
    for (let run = 0; run < tops.length; run++) {
      if (tops[run]! > bottom || bottoms[run]! < top) continue;
      const end = Math.min(ids.length, (run + 1) * RUN);
      for (let i = run * RUN; i < end; i++) {
        const id = ids.at(i);
        if (this.#areas.meets(id, top, left, bottom, right) && visit(id)) return true;
      }
    }
    return false;
  }
}

/** Fewer are asked one by one. */
const FEW = 16;

type Placed = {
  readonly index: AreaIndex /** By the number of each in the index. */;
  readonly places: readonly number[];
};

const placed = new WeakMap<readonly Area[], Placed>();

/**
 * Those of a list's blocks that share a cell with another, in the list's order. A long list is put in order once, for as
 * long as it is that list.
 */
export function areasOver<Block extends Area>(blocks: readonly Block[], area: Area): readonly Block[] {
  if (blocks.length < FEW) return blocks.filter(block => meets(block, area));
  let known = placed.get(blocks);
  if (known === undefined) {
    const places = [...blocks.keys()].sort((a, b) => blocks[a]!.top - blocks[b]!.top);
    const index = new AreaIndex();
    for (const place of places) index.add(blocks[place]!);
    index.settle();
    placed.set(blocks, (known = { index, places }));
  }
  const { index, places } = known;
  const found = index.over(area).map(id => places[id]!);
  return found.sort((a, b) => a - b).map(place => blocks[place]!);
}

/** The first of a list's blocks that holds a cell. */
export function areaAt<Block extends Area>(blocks: readonly Block[], row: number, col: number): Block | undefined {
  return blocks.length === 0 ? undefined : areasOver(blocks, oneCell(row, col))[0];
}

function put(list: List, id: number, area: Area): void {
  const run = Math.floor(list.ids.length / RUN);
  list.ids.push(id);
  if (run === list.tops.length) {
    list.tops.push(area.top);
    list.bottoms.push(area.bottom);
    return;
  }
  if (area.top < list.tops[run]!) list.tops[run] = area.top;
  if (area.bottom > list.bottoms[run]!) list.bottoms[run] = area.bottom;
}
