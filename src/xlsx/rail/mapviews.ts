/**
 * Maps seen through others, so that a large one is neither copied nor gone through for what lies over it.
 */
import { MapView } from '../read/mapview.ts';

/** A map without the keys of another, which may still change. */
export class Without<K, V> extends MapView<K, V> {
  readonly #all: ReadonlyMap<K, V>;
  readonly #taken: ReadonlyMap<K, unknown>;

  constructor(all: ReadonlyMap<K, V>, taken: ReadonlyMap<K, unknown>) {
    super();
    this.#all = all;
    this.#taken = taken;
  }

  get size(): number {
    let size = 0;
    for (const key of this.#all.keys()) if (!this.#taken.has(key)) size++;
    return size;
  }

  get(key: K): V | undefined {
    return this.#taken.has(key) ? undefined : this.#all.get(key);
  }

  has(key: K): boolean {
    return this.#all.has(key) && !this.#taken.has(key);
  }

  *entries(): MapIterator<[K, V]> {
    for (const entry of this.#all) if (!this.#taken.has(entry[0])) yield entry;
  }
}

/** A map whose values are made from those of another each time they are asked for. */
export class Derived<K, A, B> extends MapView<K, B> {
  readonly #from: ReadonlyMap<K, A>;
  /** For whoever has the other map's value already. */
  readonly made: (value: A) => B;

  constructor(from: ReadonlyMap<K, A>, make: (value: A) => B) {
    super();
    this.#from = from;
    this.made = make;
  }

  get size(): number {
    return this.#from.size;
  }

  get(key: K): B | undefined {
    const value = this.#from.get(key);
    return value === undefined ? undefined : this.made(value);
  }

  has(key: K): boolean {
    return this.#from.has(key);
  }

  *entries(): MapIterator<[K, B]> {
    for (const [key, value] of this.#from) yield [key, this.made(value)];
  }

  override keys(): MapIterator<K> {
    return this.#from.keys();
  }

  override *values(): MapIterator<B> {
    for (const value of this.#from.values()) yield this.made(value);
  }
}

/**
 * A map lying over another: what stands in both is read from the upper one. The lower one may be large and is never
 * copied, so that a typed value costs the same however many cells are formatted.
 */
export class Covered<K, V> extends MapView<K, V> {
  readonly lower: ReadonlyMap<K, V>;
  readonly upper: ReadonlyMap<K, V>;

  constructor(lower: ReadonlyMap<K, V>, upper: ReadonlyMap<K, V>) {
    super();
    this.lower = lower;
    this.upper = upper;
  }

  get size(): number {
    let size = this.lower.size;
    for (const key of this.upper.keys()) if (!this.lower.has(key)) size++;
    return size;
  }

  get(key: K): V | undefined {
    return this.upper.get(key) ?? this.lower.get(key);
  }

  has(key: K): boolean {
    return this.upper.has(key) || this.lower.has(key);
  }

  *entries(): MapIterator<[K, V]> {
    for (const entry of this.lower) if (!this.upper.has(entry[0])) yield entry;
    yield* this.upper;
  }
}
