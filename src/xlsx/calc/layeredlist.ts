/** What was made of the lists below: by the list, since these stay the very same for as long as nothing in them changes. */
export type MadeBelow<T> = WeakMap<readonly unknown[], T>;

export type MadeList<T> = { readonly list: readonly (T | null)[]; readonly count: number };

const NONE: readonly never[] = [];
const NONE_GONE: ReadonlySet<number> = new Set();

/**
 * A long list of which little changes: what came out long ago stays the very same list, and what changed since lies over it.
 * So what is made of tens of thousands is made once, and a typed value costs what it changes.
 */
export class LayeredList<T> implements Iterable<T> {
  /** Null at the places that have nothing here, in a list made of another. */
  readonly below: readonly (T | null)[];
  /** The places in it that hold no longer. */
  readonly gone: ReadonlySet<number>;
  readonly over: readonly T[];
  readonly #count: number;
  #length: number | null = null;

  constructor(over: readonly T[], below: readonly (T | null)[] = NONE, gone = NONE_GONE, count = below.length) {
    this.below = below;
    this.gone = gone;
    this.over = over;
    this.#count = count;
  }

  get length(): number {
    this.#length ??= this.#counted();
    return this.#length;
  }

  #counted(): number {
    let left = this.#count;
    for (const at of this.gone) if (this.below[at] !== null) left--;
    return left + this.over.length;
  }

  *[Symbol.iterator](): Iterator<T> {
    for (let at = 0; at < this.below.length; at++) {
      const one = this.below[at]!;
      if (one !== null && !this.gone.has(at)) yield one;
    }
    yield* this.over;
  }

  /** What `make` makes of each, null for nothing. */
  made<U>(known: MadeBelow<MadeList<U>>, make: (one: T) => U | null): LayeredList<U> {
    let below = known.get(this.below);
    if (below === undefined) {
      const list = new Array<U | null>(this.below.length).fill(null);
      let count = 0;
      for (let at = 0; at < list.length; at++) {
        const one = this.below[at]!;
        const made = one === null ? null : make(one);
        if (made === null) continue;
        list[at] = made;
        count++;
      }
      below = { list, count };
      known.set(this.below, below);
    }
    const over: U[] = [];
    for (const each of this.over) {
      const one = make(each);
      if (one !== null) over.push(one);
    }
    return new LayeredList<U>(over, below.list, this.gone, below.count);
  }

  /** Those that are `wanted`, where few of the many are. */
  few(known: MadeBelow<readonly number[]>, wanted: (one: T) => boolean): readonly T[] {
    let places = known.get(this.below);
    if (places === undefined) {
      const found: number[] = [];
      for (let at = 0; at < this.below.length; at++) {
        const one = this.below[at]!;
        if (one !== null && wanted(one)) found.push(at);
      }
      places = found;
      known.set(this.below, places);
    }
    const still = places.filter(at => !this.gone.has(at)).map(at => this.below[at]!);
    return [...still, ...this.over.filter(wanted)];
  }
}
