/**
 * Blocks of a sheet, each kept once with all the numbers filed under it. Every row of a list may look something up in the
 * very same block: whoever asks which blocks hold a cell passes it by once, and not as often as it is named.
 */
import { NumberList } from './numberlist.ts';
import type { Area } from './types.ts';

const FIRST_ROOM = 64;

export class SharedAreas {
  /** The four edges of each block, one after another: there may be hundreds of thousands. */
  readonly #edges = new NumberList();
  /** The numbers in the order in which they were filed, and the place of the next one of the same block, the last's being its first. */
  readonly #numbers = new NumberList();
  #next = new Int32Array(FIRST_ROOM);
  /** By block, the place of its last number. */
  #last = new Int32Array(FIRST_ROOM);
  /** Blocks by their edges: one more than each one's place, where these send it or at the next free place. */
  #table = new Int32Array(4 * FIRST_ROOM);

  /** How many blocks there are. */
  size = 0;

  /** Files a number under a block. Answers the block's place when it is the first one there, else null. */
  add({ top, left, bottom, right }: Area, number: number): number | null {
    const filed = this.#numbers.length;
    this.#numbers.push(number);
    if (filed === this.#next.length) this.#next = grown(this.#next);
    const slot = this.#slotOf(top, left, bottom, right);
    const known = this.#table[slot]! - 1;
    if (known >= 0) {
      const last = this.#last[known]!;
      this.#next[filed] = this.#next[last]!;
      this.#next[last] = filed;
      this.#last[known] = filed;
      return null;
    }
    const block = this.size++;
    for (const edge of [top, left, bottom, right]) this.#edges.push(edge);
    if (block === this.#last.length) this.#last = grown(this.#last);
    this.#next[filed] = filed;
    this.#last[block] = filed;
    this.#table[slot] = block + 1;
    if (this.size * 2 > this.#table.length) this.#makeRoom();
    return block;
  }

  top = (block: number): number => this.#edges.at(block * 4);
  left = (block: number): number => this.#edges.at(block * 4 + 1);
  bottom = (block: number): number => this.#edges.at(block * 4 + 2);

  meets(block: number, top: number, left: number, bottom: number, right: number): boolean {
    const edges = this.#edges;
    const at = block * 4;
    return edges.at(at) <= bottom && edges.at(at + 1) <= right && edges.at(at + 2) >= top && edges.at(at + 3) >= left;
  }

  /** Visits what is filed under a block, in the order in which it came. */
  each(block: number, visit: (number: number) => void): void {
    const last = this.#last[block]!;
    let at = last;
    do {
      at = this.#next[at]!;
      visit(this.#numbers.at(at));
    } while (at !== last);
  }

  /** Where the table has a block, or has room for it. */
  #slotOf(top: number, left: number, bottom: number, right: number): number {
    const edges = this.#edges;
    const table = this.#table;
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

  #makeRoom(): void {
    this.#table = new Int32Array(this.#table.length * 2);
    const edges = this.#edges;
    for (let at = 0; at < this.size * 4; at += 4) {
      this.#table[this.#slotOf(edges.at(at), edges.at(at + 1), edges.at(at + 2), edges.at(at + 3))] = at / 4 + 1;
    }
  }
}

function grown(list: Int32Array<ArrayBuffer>): Int32Array<ArrayBuffer> {
  const more = new Int32Array(list.length * 2);
  more.set(list);
  return more;
}
