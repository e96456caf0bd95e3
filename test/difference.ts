/**
 * What tells two values apart by their meaning: maps and lists by what they hold, however they are laid out, an object by
 * what can be read of it, a function by its text. Null where they mean the same.
 */
import { inspect } from 'node:util';
import { LayeredList } from '../src/xlsx/calc/layeredlist.ts';
import type { SheetCell } from '../src/xlsx/calc/types.ts';

type Seen = Map<object, unknown>;
type Pair = readonly [had: unknown, now: unknown, where: string];

/** Under this name an answer keeps what was read of it since: a new one has not been read yet. */
const READ_SINCE = 'memo';

export function difference(had: unknown, now: unknown): string | null {
  const seen: Seen = new Map();
  // Not by calls within calls: some of it is long.
  const open: Pair[] = [[had, now, '']];
  for (let next = open.pop(); next; next = open.pop()) {
    const [a, b, where] = next;
    if (Object.is(a, b) || (isObject(a) && seen.get(a) === b)) continue;
    if (isObject(a)) seen.set(a, b);
    const inside = isObject(a) && isObject(b) ? pairsOf(a, b) : null;
    if (inside === null) return `${where === '' ? 'it' : where.replace(/^\./, '')} was ${shown(a)}, and is ${shown(b)}`;
    for (const [one, other, name] of inside) open.push([one, other, where + name]);
  }
  return null;
}

const isObject = (value: unknown): value is object =>
  (typeof value === 'object' && value !== null) || typeof value === 'function';

const isMap = (value: object): value is ReadonlyMap<unknown, unknown> =>
  value instanceof Map || ('entries' in value && 'get' in value && 'size' in value);

const isList = (value: object): value is Iterable<unknown> => Symbol.iterator in value;

/** What has to be the same for two objects to be; null where they differ already. */
function pairsOf(had: object, now: object): readonly Pair[] | null {
  if (typeof had === 'function' || typeof now === 'function') return String(had) === String(now) ? [] : null;
  if (isMap(had) && isMap(now)) return had.size === now.size ? pairsOfMaps(had, now) : null;
  // Of one class or of another, what can be read counts.
  if (isList(had) !== isList(now) || had instanceof Set !== now instanceof Set) return null;
  if (had instanceof WeakMap || had instanceof WeakRef) return [];
  if (had instanceof Set) {
    const other = now as ReadonlySet<unknown>;
    return had.size === other.size ? pairsOfMaps(new Map(had.entries()), new Map(other.entries())) : null;
  }
  if (isList(had)) {
    const [before, after] = [listed(had), listed(now as Iterable<unknown>)];
    return before.length === after.length ? before.map((one, at) => [one, after[at], `[${at}]`]) : null;
  }
  const names = new Set([...readableOf(had), ...readableOf(now)]);
  names.delete(READ_SINCE);
  const of = (value: object, name: string): unknown => (value as Record<string, unknown>)[name];
  return Array.from(names, name => [of(had, name), of(now, name), `.${name}`]);
}

/** What formulas come to stands in the order in which they were worked out, which means nothing: here it is by their cells. */
function listed(list: Iterable<unknown>): readonly unknown[] {
  if (!(list instanceof LayeredList)) return [...list];
  const cellOf = ({ sheet, row, col }: SheetCell): string => `${sheet}:${row}:${col}`;
  return [...(list as LayeredList<SheetCell>)].sort((a, b) => (cellOf(a) < cellOf(b) ? -1 : 1));
}

/** Keys that are objects are others each time unless the rail holds them: then those in the same place are compared. */
function pairsOfMaps(had: ReadonlyMap<unknown, unknown>, now: ReadonlyMap<unknown, unknown>): readonly Pair[] | null {
  const pairs: Pair[] = [];
  const after = [...now.keys()];
  let at = 0;
  for (const [key, value] of had) {
    const other = isObject(key) && !now.has(key) ? after[at] : key;
    if (!now.has(other)) return null;
    if (other !== key) pairs.push([key, other, `[key ${at}]`]);
    pairs.push([value, now.get(other), isObject(key) ? `[${at}]` : `[${String(key)}]`]);
    at++;
  }
  return pairs;
}

/** What can be read of an object: its own members, and what its class answers. */
function readableOf(value: object): readonly string[] {
  const names = Object.keys(value);
  for (let type = Object.getPrototypeOf(value); type && type !== Object.prototype; type = Object.getPrototypeOf(type)) {
    const members = Object.entries(Object.getOwnPropertyDescriptors(type));
    names.push(...members.flatMap(([name, { get }]) => (get ? name : [])));
  }
  return names;
}

function shown(value: unknown): string {
  const held = isObject(value) && isList(value) ? [...value].slice(0, 12) : value;
  return inspect(held, { depth: 1, breakLength: Number.POSITIVE_INFINITY }).slice(0, 300);
}
