/**
 * A map lying over another: what stands in both is read from the upper one. The lower one may be large and is never
 * copied, so that a typed value costs the same however many cells are formatted.
 */
export class Overlay<K, V> implements ReadonlyMap<K, V> {
  readonly lower: ReadonlyMap<K, V>;
  readonly upper: ReadonlyMap<K, V>;
  readonly size: number;

  constructor(lower: ReadonlyMap<K, V>, upper: ReadonlyMap<K, V>) {
    this.lower = lower;
    this.upper = upper;
    let size = lower.size;
    for (const key of upper.keys()) if (!lower.has(key)) size++;
    this.size = size;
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
