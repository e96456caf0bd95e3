/**
 * Lists, most of them such as a file can make long. A call takes some ten thousand arguments and no more: `push(...items)`
 * and `Math.max(...numbers)` are for lists that are short whatever the file holds.
 */

export function addAll<T>(list: T[], more: Iterable<T>): void {
  for (const one of more) list.push(one);
}

/** The highest of them, or `least` where that is higher. */
export function highest(numbers: Iterable<number>, least = 0): number {
  let most = least;
  for (const one of numbers) if (one > most) most = one;
  return most;
}

/** The lowest and the highest; infinite both for none. */
export function reachOf(numbers: Iterable<number>): readonly [lowest: number, highest: number] {
  let [low, high] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const one of numbers) {
    if (one < low) low = one;
    if (one > high) high = one;
  }
  return [low, high];
}

/** Makes one of each, to be taken apart by name: there are as many as before. */
export const eachOf = <const Items extends readonly unknown[], Made>(
  items: Items,
  make: (item: Items[number]) => Made,
) => items.map(make) as { readonly [Place in keyof Items]: Made };

/** A record of what is made of each name. */
export const byName = <Name extends string, Made>(names: readonly Name[], make: (name: Name) => Made) =>
  Object.fromEntries(names.map(name => [name, make(name)])) as { readonly [name in Name]: Made };
