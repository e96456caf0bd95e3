/**
 * Maps seen through others, so that a large one is neither copied nor gone through for what lies over it.
 */

/** A map without the keys of another, which may still change. */
export class Without<K, V> implements ReadonlyMap<K, V> {
  readonly #all: ReadonlyMap<K, V>;
  readonly #taken: ReadonlyMap<K, unknown>;

  constructor(all: ReadonlyMap<K, V>, taken: ReadonlyMap<K, unknown>) {
    this.#all = all;
    this.#taken = taken;
  }

  get size(): number {
    return [...this.keys()].length;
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

  *keys(): MapIterator<K> {
    for (const [key] of this.entries()) yield key;
  }

  *values(): MapIterator<V> {
    for (const [, value] of this.entries()) yield value;
  }

  [Symbol.iterator](): MapIterator<[K, V]> {
    return this.entries();
  }

  forEach(visit: (value: V, key: K, map: ReadonlyMap<K, V>) => void): void {
    for (const [key, value] of this.entries()) visit(value, key, this);
  }
}

/**
 * A map lying over another: what stands in both is read from the upper one. The lower one may be large and is never
 * copied, so that a typed value costs the same however many cells are formatted.
 */
export class Overlay<K, V> implements ReadonlyMap<K, V> {
  readonly lower: ReadonlyMap<K, V>;
  readonly upper: ReadonlyMap<K, V>;

  constructor(lower: ReadonlyMap<K, V>, upper: ReadonlyMap<K, V>) {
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

  *keys(): MapIterator<K> {
    for (const [key] of this.entries()) yield key;
  }

  *values(): MapIterator<V> {
    for (const [, value] of this.entries()) yield value;
  }

  [Symbol.iterator](): MapIterator<[K, V]> {
    return this.entries();
  }

  forEach(visit: (value: V, key: K, map: ReadonlyMap<K, V>) => void): void {
    for (const [key, value] of this.entries()) visit(value, key, this);
  }
}
