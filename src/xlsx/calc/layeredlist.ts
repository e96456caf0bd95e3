/** What was made of the lists below: by the list, since these stay the very same for as long as nothing in them changes. */
export type MadeBelow<T> = WeakMap<readonly unknown[], T>;

export type MadeList<T> = { readonly list: readonly (T | null)[]; readonly count: number };

/** How a list differs from the one whose place it took: what was made of that one is made anew at these places alone. */
type Change = { readonly from: readonly unknown[]; readonly places: readonly number[] };

const changes = new WeakMap<readonly unknown[], Change>();

/** A list with others at some places, or past its end. */
export function withOthers<T>(list: readonly T[], others: ReadonlyMap<number, T>): readonly T[] {
  const now = list.slice();
  for (const [at, one] of others) now[at] = one;
  // Each holds on to the one before it, and that to no other.
  changes.delete(list);
  changes.set(now, { from: list, places: [...others.keys()] });
  return now;
}

/** The places at which two lists may differ, where one was made of the other. */
export function placesBetween(list: readonly unknown[], other: readonly unknown[]): readonly number[] | null {
  const [since, before] = [changes.get(list), changes.get(other)];
  return since?.from === other ? since.places : before?.from === list ? before.places : null;
}

/** What is known of the list that another took the place of, and where they differ. */
export function knownBefore<T>(list: readonly unknown[], known: MadeBelow<T>): (Change & { readonly had: T }) | null {
  const change = changes.get(list);
  const had = change && known.get(change.from);
  return had === undefined ? null : { ...change!, had };
}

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
    const below = known.get(this.below) ?? this.#madeBelow(known, make);
    known.set(this.below, below);
    const over: U[] = [];
    for (const each of this.over) {
      const one = make(each);
      if (one !== null) over.push(one);
    }
    return new LayeredList<U>(over, below.list, this.gone, below.count);
  }

  #madeBelow<U>(known: MadeBelow<MadeList<U>>, make: (one: T) => U | null): MadeList<U> {
    const makeAt = (at: number): U | null => (this.below[at] === null ? null : make(this.below[at]!));
    const before = knownBefore(this.below, known);
    if (before === null) {
      const list = new Array<U | null>(this.below.length).fill(null);
      let count = 0;
      for (let at = 0; at < list.length; at++) {
        list[at] = makeAt(at);
        if (list[at] !== null) count++;
      }
      return { list, count };
    }
    let { list, count } = before.had;
    const others = new Map(before.places.map(at => [at, makeAt(at)] as const));
    // Mostly such lists have nothing at any of them.
    if ([...others].every(([at, one]) => one === null && list[at] === null)) return before.had;
    for (const [at, one] of others) count += Number(one !== null) - Number((list[at] ?? null) !== null);
    list = withOthers(list, others);
    return { list, count };
  }

  /** Those that are `wanted`, where few of the many are. */
  few(known: MadeBelow<readonly number[]>, wanted: (one: T) => boolean): readonly T[] {
    let places = known.get(this.below);
    if (places === undefined) {
      places = this.#placesOf(known, wanted);
      known.set(this.below, places);
    }
    const still = places.filter(at => !this.gone.has(at)).map(at => this.below[at]!);
    return [...still, ...this.over.filter(wanted)];
  }

  #placesOf(known: MadeBelow<readonly number[]>, wanted: (one: T) => boolean): readonly number[] {
    const isWanted = (at: number): boolean => this.below[at] !== null && wanted(this.below[at]!);
    const before = knownBefore(this.below, known);
    if (before !== null) {
      const others = new Set(before.places);
      return [...before.had.filter(at => !others.has(at)), ...before.places.filter(isWanted)].sort((a, b) => a - b);
    }
    const places: number[] = [];
    for (let at = 0; at < this.below.length; at++) if (isWanted(at)) places.push(at);
    return places;
  }
}
