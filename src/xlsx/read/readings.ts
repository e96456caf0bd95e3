/**
 * What was read from a package, kept for as long as it would be read the same. A reading remembers by itself which parts
 * were asked for while it was made and how they stood, so nobody has to know of a change to drop it.
 */
import type { ChangedPart, PackageView, PartsMap } from './types.ts';

/** How a part stands: the record of its change, else whether there is one. The same again is the same content. */
type PartState = ChangedPart | boolean;

const stateOf = (pkg: PackageView, part: string): PartState => pkg.changes?.().get(part) ?? pkg.has(part);

/** How a part stood, held in a way that lets the change go: one that is gone is none of those that stand. */
type WeakState = WeakRef<ChangedPart> | boolean;

const weakState = (state: PartState): WeakState => (typeof state === 'boolean' ? state : new WeakRef(state));

type Reading<T> = {
  readonly value: T;
  /** The parts asked for by name alone, and whether there were any. */
  readonly there: ReadonlyMap<string, boolean>;
  readonly parts: ReadonlyMap<string, WeakState>;
  /** The list of names, where it was asked for. */
  readonly names: readonly string[] | null;
  /** The changes when it was last found to hold. */
  changes: WeakRef<PartsMap> | undefined;
};

/** `read` takes all it needs from the package it is given, and is done with it when it answers. */
export function keptReading<T>(pkg: PackageView, read: (pkg: PackageView) => T): () => T {
  let known: Reading<T> | null = null;
  return () => {
    const changes = pkg.changes?.();
    // Asked again and again with nothing changed between.
    if (known !== null && known.changes?.deref() === changes) return known.value;
    const held = changes && new WeakRef(changes);
    if (known !== null && isValid(pkg, known)) known.changes = held;
    else known = { ...noted(pkg, read), changes: held };
    return known.value;
  };
}

function isValid(pkg: PackageView, { there, parts, names }: Reading<unknown>): boolean {
  for (const [part, is] of there) if (pkg.has(part) !== is) return false;
  for (const [part, state] of parts) {
    if (stateOf(pkg, part) !== (typeof state === 'boolean' ? state : state.deref())) return false;
  }
  if (names === null) return true;
  const now = pkg.names();
  return now.length === names.length && now.every((name, at) => name === names[at]);
}

function noted<T>(pkg: PackageView, read: (pkg: PackageView) => T): Omit<Reading<T>, 'changes'> {
  const there = new Map<string, boolean>();
  const parts = new Map<string, WeakState>();
  let names: readonly string[] | null = null;
  const note = (part: string): string => {
    if (!parts.has(part)) parts.set(part, weakState(stateOf(pkg, part)));
    return part;
  };
  const value = read({
    has: part => {
      const is = pkg.has(part);
      there.set(part, is);
      return is;
    },
    read: part => pkg.read(note(part)),
    names: () => (names ??= pkg.names()),
    text: part => pkg.text?.(note(part)) ?? null,
    changed: part => pkg.changed?.(note(part)) ?? null,
  });
  return { value, there, parts, names };
}
