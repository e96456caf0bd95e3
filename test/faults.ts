/** A check held to what it is for: one written part is corrupted in one place, and the check must name the fault. */
import assert from 'node:assert/strict';

/** Where a part is corrupted, what stands there instead, and what the check says; "|" parts several answers that do. */
export type Fault = readonly [part: string, from: string | RegExp, to: string, says: string];

export function assertNamed(
  faults: readonly Fault[],
  textOf: (part: string) => string,
  problemsWith: (part: string, corrupt: string) => readonly string[],
): void {
  for (const [part, from, to, says] of faults) {
    const text = textOf(part);
    const corrupt = text.replace(from, () => to);
    assert.ok(corrupt !== text, `${part} does not hold ${from}: ${text}`);
    const problems = problemsWith(part, corrupt);
    assert.ok(
      says.split('|').some(one => problems.some(problem => problem.includes(one))),
      `${part}: ${from} → ${to}\n  wanted: ${says}\n  said: ${problems.join('\n        ')}`,
    );
  }
}

// ---- Faults made by the hundred ---------------------------------------------------------------------------------------------

/** A part as a faulty writer could have left it. */
export type Planted = { readonly what: string; readonly text: string };

/** An element as it stands in a text, found without any reader of the program. */
type Element = {
  readonly name: string;
  readonly start: number;
  /** Just past its start tag, and just past it all. */
  readonly inside: number;
  end: number;
  readonly parent: Element | null;
};

function elementsIn(text: string): Element[] {
  const found: Element[] = [];
  const open: Element[] = [];
  for (const { index, 0: tag } of text.matchAll(/<(?:[^"'>]|"[^"]*"|'[^']*')*>/g)) {
    if (/^<[?!]/.test(tag)) continue;
    const end = index + tag.length;
    if (tag.startsWith('</')) {
      const closed = open.pop();
      if (closed) closed.end = end;
      continue;
    }
    const name = /^<([^\s/>]+)/.exec(tag)?.[1] ?? '';
    const element = { name, start: index, inside: end, end, parent: open.at(-1) ?? null };
    found.push(element);
    if (!tag.endsWith('/>')) open.push(element);
  }
  return found;
}

const holds = (element: Element): boolean => element.end > element.inside;

/** The next element of the same kind after each. */
function followers(elements: readonly Element[], kindOf: (element: Element) => unknown): Map<Element, Element> {
  const last = new Map<unknown, Element>();
  const next = new Map<Element, Element>();
  for (const element of elements) {
    const before = last.get(kindOf(element));
    if (before) next.set(before, element);
    last.set(kindOf(element), element);
  }
  return next;
}

const REFERENCE = /\$?[A-Z]{1,3}\$?\d+/g;

/** Other values of the same kind: a reference to the next row or column, or held otherwise; the next number; a word more. */
function changed(value: string): readonly string[] {
  const refs = [...value.matchAll(REFERENCE)].flatMap(({ index, 0: ref }) => {
    const letters = ref.replace(/[$\d]/g, '');
    const last = letters.charCodeAt(letters.length - 1);
    const beside = last < 0x5a ? letters.slice(0, -1) + String.fromCharCode(last + 1) : `${letters}A`;
    const others = [
      ref.replace(/\d+/, row => String(Number(row) + 1)),
      ref.replace(letters, beside),
      ref.includes('$') ? ref.replaceAll('$', '') : `$${ref}`,
    ];
    return others.map(now => value.slice(0, index) + now + value.slice(index + ref.length));
  });
  return [...refs, /^-?\d+$/.test(value) ? String(Number(value) + 1) : `${value}x`];
}

/**
 * Every fault of the plain kinds in one text: each attribute changed, dropped and written twice; each element dropped,
 * doubled, followed by stray text and swapped with its neighbour; each text changed, and that of the next element of its
 * name put in its place.
 */
export function* plantedIn(text: string): Iterable<Planted> {
  const put = (from: number, to: number, now: string): string => text.slice(0, from) + now + text.slice(to);
  const elements = elementsIn(text);
  const [beside, alike] = [followers(elements, one => one.parent), followers(elements, one => one.name)];
  for (const element of elements) {
    const { name, start, inside, end, parent } = element;
    const tag = text.slice(start, inside);
    for (const { index, 0: written, 1: attribute, 2: value = '' } of tag.matchAll(/\s([^\s=/>]+)="([^"]*)"/g)) {
      const at = start + index;
      const to = at + written.length;
      const what = `${attribute} of ${tag}`;
      yield { what: `${what} dropped`, text: put(at, to, '') };
      yield { what: `${what} twice`, text: put(at, at, written) };
      for (const now of changed(value))
        yield { what: `${what} now ${now}`, text: put(to - 1 - value.length, to - 1, now) };
    }
    if (parent !== null) {
      const whole = text.slice(start, end);
      yield { what: `${whole} dropped`, text: put(start, end, '') };
      yield { what: `${whole} twice`, text: put(end, end, whole) };
      yield { what: `x after ${whole}`, text: put(end, end, 'x') };
      const next = beside.get(element);
      const other = next === undefined ? whole : text.slice(next.start, next.end);
      if (next !== undefined && other !== whole) {
        const swapped = other + text.slice(end, next.start) + whole;
        yield { what: `${whole} after ${other}`, text: put(start, next.end, swapped) };
      }
    }
    const other = alike.get(element);
    const theirs = other && text.slice(other.inside, text.indexOf('<', other.inside));
    if (!holds(element)) {
      if (theirs) yield { what: `${tag} with ${theirs}`, text: put(inside - 2, inside, `>${theirs}</${name}>`) };
      continue;
    }
    const close = text.indexOf('<', inside);
    if (close === inside || !text.startsWith('</', close)) continue;
    const held = text.slice(inside, close);
    for (const now of changed(held)) yield { what: `${name} ${held} now ${now}`, text: put(inside, close, now) };
    if (theirs !== undefined && theirs !== held) {
      yield { what: `${name} ${held} now its neighbour's ${theirs}`, text: put(inside, close, theirs) };
    }
  }
}
