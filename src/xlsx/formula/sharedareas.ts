/**
 * Blocks of a sheet, each kept once with all the numbers filed under it. Every row of a list may look something up in the
 * very same block: whoever asks which blocks hold a cell passes it by once, and not as often as it is named.
 */
import { NumberList } from './numberlist.ts';
import type { Area } from './types.ts';

const FIRST_ROOM = 64;

/** Where each filed number has the next of its block, and each block its last one. */
type Chains = { next: Int32Array<ArrayBuffer>; last: Int32Array<ArrayBuffer> };

export class SharedAreas {
  /** The four edges of each block, one after another: there may be hundreds of thousands. */
  readonly #edges = new NumberList();
  /** The numbers in the order in which they were filed. */
  readonly #numbers = new NumberList();
  /** By place; the next of a block's last number is its first. None for as long as every number has a block of its own. */
  #chains: Chains | null = null;
  /**
   * Blocks by their edges: one more than each one's place, where these send it or at the next free place. Only adding asks for
   * it.
   */
  #table: Int32Array<ArrayBuffer> | null = null;

  /** How many blocks there are. */
  size = 0;

  /** Files a number under a block. Answers the block's place when it is the first one there, else null. */
  add({ top, left, bottom, right }: Area, number: number): number | null {
    const filed = this.#numbers.length;
    const table = (this.#table ??= this.#tabled());
    const slot = this.#slotOf(table, top, left, bottom, right);
    const known = table[slot]! - 1;
    if (known >= 0) this.#chains ??= { next: counted(filed), last: counted(this.size) };
    this.#numbers.push(number);
    const chains = this.#chains;
    if (chains && filed >= chains.next.length) chains.next = grown(chains.next);
    if (chains && known >= 0) {
      const { next, last } = chains;
      next[filed] = next[last[known]!]!;
      next[last[known]!] = filed;
      last[known] = filed;
      return null;
    }
    const block = this.size++;
    for (const edge of [top, left, bottom, right]) this.#edges.push(edge);
    if (chains) {
      if (block >= chains.last.length) chains.last = grown(chains.last);
      chains.next[filed] = filed;
      chains.last[block] = filed;
    }
    table[slot] = block + 1;
    if (this.size * 2 > table.length) this.#table = this.#tabled();
    return block;
  }

  /** All are added. What only adding needs goes, and is made again for whoever adds one all the same. */
  settle(): void {
    this.#table = null;
  }

  top = (block: number): number => this.#edges.at(block * 4);
  left = (block: number): number => this.#edges.at(block * 4 + 1);
  bottom = (block: number): number => this.#edges.at(block * 4 + 2);

  area = (block: number): Area => ({
    top: this.top(block),
    left: this.left(block),
    bottom: this.bottom(block),
    right: this.#edges.at(block * 4 + 3),
  });

  /** Whether so many numbers are filed under a block. */
  hasMany(block: number, count: number): boolean {
    if (this.#chains === null) return count <= 1;
    const { next, last } = this.#chains;
    let at = next[last[block]!]!;
    let met = 1;
    while (met < count && at !== last[block]!) {
      at = next[at]!;
      met++;
    }
    return met >= count;
  }

  meets(block: number, top: number, left: number, bottom: number, right: number): boolean {
    const edges = this.#edges;
    const at = block * 4;
    return edges.at(at) <= bottom && edges.at(at + 1) <= right && edges.at(at + 2) >= top && edges.at(at + 3) >= left;
  }

  /** Visits what is filed under a block, in the order in which it came. */
  each(block: number, visit: (number: number) => void): void {
    if (this.#chains === null) {
      visit(this.#numbers.at(block));
      return;
    }
    const { next, last } = this.#chains;
    let at = last[block]!;
    do {
      at = next[at]!;
      visit(this.#numbers.at(at));
    } while (at !== last[block]!);
  }

  /** Where the table has a block, or has room for it. */
  #slotOf(table: Int32Array, top: number, left: number, bottom: number, right: number): number {
    const edges = this.#edges;
    let mark =
      Math.imul(top, 0x9e3779b1) ^ Math.imul(bottom, 0x85ebca6b) ^ Math.imul(left * 16_384 + right, 0xc2b2ae35);
    mark ^= mark >>> 15;
    for (let slot = mark & (table.length - 1); ; slot = (slot + 1) & (table.length - 1)) {
      const at = (table[slot]! - 1) * 4;
      if (at < 0) return slot;
      if (
        edges.at(at) === top &&
        edges.at(at + 1) === left &&
        edges.at(at + 2) === bottom &&
        edges.at(at + 3) === right
      )
        return slot;
    }
  }

  /** Every block in a table that is far from full. */
  #tabled(): Int32Array<ArrayBuffer> {
    let room = 4 * FIRST_ROOM;
    while (room < this.size * 3) room *= 2;
    const table = new Int32Array(room);
    const edges = this.#edges;
    for (let at = 0; at < this.size * 4; at += 4) {
      table[this.#slotOf(table, edges.at(at), edges.at(at + 1), edges.at(at + 2), edges.at(at + 3))] = at / 4 + 1;
    }
    return table;
  }
}

/** As many numbers, each its own place, with room for more. */
function counted(length: number): Int32Array<ArrayBuffer> {
  const numbers = new Int32Array(Math.max(FIRST_ROOM, length * 2));
  for (let at = 0; at < length; at++) numbers[at] = at;
  return numbers;
}

function grown(list: Int32Array<ArrayBuffer>): Int32Array<ArrayBuffer> {
  const more = new Int32Array(list.length * 2);
  more.set(list);
  return more;
}
