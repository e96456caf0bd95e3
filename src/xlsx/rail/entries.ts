/**
 * Everything that stands on a rail, by its key and in the order it was put in, the values after all else. They have a map of
 * their own, which is also the one that is asked for values alone: there may be a hundred thousand of them.
 */

import { MapView } from '../read/mapview.ts';
import { Layered } from './layered.ts';
import { isPlainValue } from './plainvalues.ts';
import type { EntryKey, RailEntry, ValueEntry } from './types/entries.ts';
import { unlikeValues, valuesGrounded } from './valueground.ts';

const VALUES = { grounded: valuesGrounded, unlike: unlikeValues };

export class Entries extends MapView<EntryKey, RailEntry> {
  readonly cells: Layered<EntryKey, ValueEntry>;
  readonly rest: Layered<EntryKey, RailEntry>;
  /** The ids of changes taken back. Others may lie over what they made, and keep it: it never shows again. */
  readonly takenBack: Layered<number, true>;

  constructor(
    cells = new Layered<EntryKey, ValueEntry>(VALUES),
    rest = new Layered<EntryKey, RailEntry>(),
    takenBack = new Layered<number, true>(),
  ) {
    super();
    this.cells = cells;
    this.rest = rest;
    this.takenBack = takenBack;
  }

  static from(entries: ReadonlyMap<EntryKey, RailEntry>): Entries {
    if (entries instanceof Entries) return entries;
    const made = new Entries();
    for (const [key, entry] of entries) made.set(key, entry);
    return made;
  }

  /** Only a value is kept under a number. */
  #of(key: EntryKey): Layered<EntryKey, RailEntry> {
    return typeof key === 'number' ? this.cells : this.rest;
  }

  get size(): number {
    return this.cells.size + this.rest.size;
  }

  get(key: EntryKey): RailEntry | undefined {
    return this.#of(key).get(key);
  }

  has(key: EntryKey): boolean {
    return this.#of(key).has(key);
  }

  set(key: EntryKey, entry: RailEntry): this {
    this.#of(key).set(key, entry);
    return this;
  }

  delete(key: EntryKey): boolean {
    return this.#of(key).delete(key);
  }

  /** The same entries, to be changed on their own. */
  copy(): Entries {
    return new Entries(this.cells.copy(), this.rest.copy(), this.takenBack.copy());
  }

  /** The entries that others do not hold under the same key. */
  notIn(other: Entries): RailEntry[] {
    return [...this.rest.notIn(other.rest), ...this.cells.notIn(other.cells, isSameValue)];
  }

  *entries(): MapIterator<[EntryKey, RailEntry]> {
    yield* this.rest.entries();
    yield* this.cells.entries();
  }
}

/** Entries of plain values are made anew each time they are asked for. */
const isSameValue = (a: ValueEntry, b: ValueEntry): boolean =>
  a === b || (a.id === b.id && isPlainValue(a) && isPlainValue(b) && textOf(a) === textOf(b));

/** Lines may have changed what a formula reads, which its cell and its id do not tell. */
const textOf = ({ value }: ValueEntry): string | null => (value.kind === 'f' ? value.text : null);
