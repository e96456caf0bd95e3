/** Plain data, such as entries hold and calls are given: records and lists, told from anything else, and compared. */

export const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> => {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return false;
  const kind = Object.getPrototypeOf(value);
  return kind === Object.prototype || kind === null;
};

/** Whether two values are the same plain data. A member that holds nothing does not count. */
export function sameValue(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (Array.isArray(a)) {
    return Array.isArray(b) && a.length === b.length && Array.from(a).every((item, at) => sameValue(item, b[at]));
  }
  if (!isRecord(a) || !isRecord(b)) return false;
  const names = Object.keys(a).filter(name => a[name] !== undefined);
  const others = Object.keys(b).filter(name => b[name] !== undefined);
  return names.length === others.length && names.every(name => Object.hasOwn(b, name) && sameValue(a[name], b[name]));
}
