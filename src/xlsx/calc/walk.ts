/**
 * The formulas that a change reaches and who reads whom, put in the order in which they must be worked out. A formula is known
 * by its place among those taken. A change may reach a hundred thousand of them, so what is known of them stands in lists of
 * numbers; and each of them may read all others, so those that read the same cells are told as one.
 */
import type { Audience } from './audiences.ts';
import type { CalcFormula } from './types.ts';

let walks = 0;

/** Whole numbers in a list that grows: a quarter of the room that a plain list takes, and nothing to clear away. */
export class Ints {
  data = new Int32Array(256);
  length = 0;

  push(value: number): void {
    if (this.length === this.data.length) {
      const grown = new Int32Array(this.length * 2);
      grown.set(this.data);
      this.data = grown;
    }
    this.data[this.length++] = value;
  }
}

/** The places of formulas that read the same cells, and how many of the formulas in these are not in the order yet. */
type Told = { readonly readers: readonly number[]; waiting: number };

export class Walk {
  readonly formulas: CalcFormula[] = [];
  readonly #id = ++walks;
  /** How many formulas and audiences it waits for that are not in the order yet. */
  readonly #waiting = new Ints();
  /** The place the last edge came from: a formula's cells are asked about one after another. */
  readonly #from = new Ints();
  /** Who a formula is read by, as a chain of edges: the last one met, each edge naming the one before it. */
  readonly #lastEdge = new Ints();
  /** A place, or `~` of an audience. */
  readonly #reader = new Ints();
  readonly #edgeBefore = new Ints();
  readonly #audiences: Told[] = [];
  readonly #known = new Map<Audience, number>();

  /** The place of a formula, or -1 when it was not taken. */
  placeOf({ memo }: CalcFormula): number {
    return memo.walk === this.#id ? memo.place : -1;
  }

  take(formula: CalcFormula): number {
    const place = this.formulas.length;
    this.formulas.push(formula);
    this.#waiting.push(0);
    this.#from.push(-1);
    this.#lastEdge.push(-1);
    this.#mark(formula, place);
    return place;
  }

  #mark({ memo }: CalcFormula, place: number): void {
    memo.walk = this.#id;
    memo.place = place;
  }

  /** Marks every formula as taken again after another walk has left its marks. */
  remark(): void {
    for (let place = 0; place < this.formulas.length; place++) this.#mark(this.formulas[place]!, place);
  }

  /** `to` reads `from`. Once for each pair. */
  edge(from: number, to: number): void {
    if (this.#from.data[to] === from) return;
    this.#from.data[to] = from;
    this.#waiting.data[to]!++;
    this.#chain(from, to);
  }

  #chain(from: number, reader: number): void {
    this.#edgeBefore.push(this.#lastEdge.data[from]!);
    this.#lastEdge.data[from] = this.#reader.length;
    this.#reader.push(reader);
  }

  /** All of an audience that were taken read `from`. Once for each pair. */
  tells(from: number, audience: Audience): void {
    const at = this.#known.get(audience) ?? this.#gather(audience);
    this.#audiences[at]!.waiting++;
    this.#chain(from, ~at);
  }

  #gather(audience: Audience): number {
    const readers = audience.map(formula => this.placeOf(formula)).filter(place => place !== -1);
    for (const place of readers) this.#waiting.data[place]!++;
    const at = this.#audiences.push({ readers, waiting: 0 }) - 1;
    this.#known.set(audience, at);
    return at;
  }

  /** What reads a formula, in the order it was met: places, and `~` of audiences. */
  #readBy(place: number): number[] {
    const readers: number[] = [];
    for (let edge = this.#lastEdge.data[place]!; edge !== -1; edge = this.#edgeBefore.data[edge]!) {
      readers.push(this.#reader.data[edge]!);
    }
    return readers.length > 1 ? readers.reverse() : readers;
  }

  /** Adds the places of the formulas that read one, and a mark below zero for each audience: that is added once. */
  addReaders(place: number, to: Set<number>): void {
    for (const reader of this.#readBy(place)) {
      if (reader < 0 && !to.has(reader)) for (const one of this.#audiences[~reader]!.readers) to.add(one);
      to.add(reader);
    }
  }

  /** The places of the formulas that read one. */
  readersOf(place: number): readonly number[] {
    const found = new Set<number>();
    this.addReaders(place, found);
    return [...found].filter(reader => reader >= 0);
  }

  /** The places from which any of some is reached, and those themselves. `order` is that of all. */
  leadingTo(places: Iterable<number>, order: Int32Array): ReadonlySet<number> {
    const found = new Set(places);
    const leads = this.#audiences.map((): boolean | null => null);
    const isFound = (reader: number): boolean =>
      reader >= 0 ? found.has(reader) : (leads[~reader] ??= this.#audiences[~reader]!.readers.some(isFound));
    // Whoever reads a formula comes after it.
    for (const place of order.toReversed()) if (this.#readBy(place).some(isFound)) found.add(place);
    return found;
  }

  /** The places in order, each after every formula it reads, those met first going first. A loop is left out. */
  ordered(): Int32Array {
    const waiting = this.#waiting.data;
    const order = new Int32Array(this.formulas.length);
    let ready = 0;
    for (let place = 0; place < order.length; place++) if (waiting[place] === 0) order[ready++] = place;
    let told = false;
    const free = (reader: number): void => {
      if (reader >= 0) {
        if (--waiting[reader]! === 0) order[ready++] = reader;
        return;
      }
      const audience = this.#audiences[~reader]!;
      if (--audience.waiting > 0) return;
      audience.readers.forEach(free);
      told = true;
    };
    for (let at = 0; at < ready; at++) {
      const last = this.#lastEdge.data[order[at]!]!;
      if (last === -1) continue;
      const from = ready;
      if (this.#edgeBefore.data[last] === -1) free(this.#reader.data[last]!);
      else this.#readBy(order[at]!).forEach(free);
      if (told) order.subarray(from, ready).sort();
      told = false;
    }
    return ready === order.length ? order : order.subarray(0, ready);
  }

  /** The formulas that still wait for others. */
  waitingStill(): readonly CalcFormula[] {
    return this.formulas.filter((_, place) => this.#waiting.data[place]! > 0);
  }
}
