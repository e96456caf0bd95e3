/**
 * The lists that follow the sheets: the workbook's relationships, the content types, and the document's own list of what
 * is in the file. Each answers a phrase, or null when the list changed by exactly the sheets that came and went.
 */
import type { SheetInfo } from '../rail/types/state.ts';
import { findTags, numberAttr, numberIn } from '../read/tags.ts';
import type { RenameMap } from '../write/types.ts';
import { cutOut, elementsOf, type Found, formulaTexts, innerOf, spanOf, without } from './text.ts';

// ---- Relationships and content types ------------------------------------------------------------------------------------------

type ListEntries = {
  /** The entries' element: `Relationship` or `Override`. */
  readonly local: string;
  /** Whether an entry had to go. */
  readonly isGone: (entry: string) => boolean;
  /** The new part that an entry is for; null for none. */
  readonly newPart: (entry: string) => string | null;
  readonly fresh: ReadonlySet<string>;
};

export function listProblem(was: string, now: string, { local, isGone, newPart, fresh }: ListEntries): string | null {
  const old = elementsOf(was, local);
  const got = elementsOf(now, local);
  const kept = old.filter(({ text }) => !isGone(text));
  const expected = kept.length + fresh.size;
  if (got.length !== expected) return `it holds ${got.length} entries, and should hold ${expected}`;
  if (!kept.every(({ text }, at) => text === got[at]?.text)) return 'an entry it kept changed, or moved';
  const made = new Set(got.slice(kept.length).map(({ text }) => newPart(text)));
  if (made.size !== fresh.size || ![...fresh].every(part => made.has(part))) {
    return 'its new entries are not one for each new sheet';
  }
  return without(was, local) === without(now, local) ? null : 'something besides its entries changed';
}

// ---- docProps/app.xml ---------------------------------------------------------------------------------------------------------------

type Titles = {
  readonly groups: readonly { readonly label: string; readonly items: readonly string[] }[];
  /** How many titles the list says it holds; null when it does not say. */
  readonly size: number | null;
  readonly count: number;
};

/** What app.xml lists; null for a list of another shape. */
export function titlesOf(text: string): Titles | null {
  const holder = (local: string): Found | null => {
    const tag = findTags(text, local).find(one => one.attrs.size === 0);
    return tag === undefined ? null : { start: tag.start, end: tag.end, text: innerOf(text, tag) };
  };
  const pairs = holder('HeadingPairs');
  const parts = holder('TitlesOfParts');
  if (pairs === null || parts === null) return null;
  const textsIn = (markup: string, local: string): string[] =>
    elementsOf(markup, local).map(element => formulaTexts(element.text, [local])[0]?.text ?? '');
  const labels = textsIn(pairs.text, 'lpstr');
  const counts = textsIn(pairs.text, 'i4').map(numberIn);
  const items = textsIn(parts.text, 'lpstr');
  if (labels.length !== counts.length) return null;
  let at = 0;
  const groups = labels.map((label, n) => {
    const from = at;
    at += counts[n] ?? Number.NaN;
    return { label, items: items.slice(from, at) };
  });
  if (at !== items.length) return null;
  const size = findTags(parts.text, 'vector').map(tag => numberAttr(tag, 'size'))[0] ?? null;
  return { groups, size, count: items.length };
}

type TitleOwner = { readonly sheet: string; readonly rest: string };

/** The sheet whose named range a title is; null for a title of the whole workbook. */
export function ownerOf(title: string): TitleOwner | null {
  const read = /^(?:'((?:[^']|'')*)'|([^!]+))!(.+)$/s.exec(title);
  return read === null ? null : { sheet: read[1]?.replaceAll("''", "'") ?? read[2] ?? '', rest: read[3] ?? '' };
}

type Sheets = readonly Pick<SheetInfo, 'name' | 'type' | 'state'>[];

type Changed = {
  readonly opened: Sheets;
  readonly sheets: Sheets;
  readonly map: RenameMap;
  /** The deleted sheets' names in capitals. */
  readonly gone: ReadonlySet<string>;
};

export function appProblem(was: string, now: string, { opened, sheets, map, gone }: Changed): string | null {
  const [old, got] = [titlesOf(was), titlesOf(now)];
  // Nothing reads such a list to open the workbook: one of another shape is left as it is.
  if (old === null && was === now) return null;
  if (old === null || got === null) return 'its list of what is in the file cannot be read';
  if (got.size !== null && got.size !== got.count && got.size !== old.size)
    return `its list says ${got.size} and holds ${got.count}`;
  const labels = ({ groups }: Titles): string => JSON.stringify(groups.map(({ label }) => label));
  if (labels(old) !== labels(got)) return 'its headings changed';
  // A heading is known by what it lists: it is in the language of the Excel that saved the workbook.
  const named = (all: Sheets, type: string): string[] =>
    all.flatMap(sheet => (sheet.type === type && sheet.state !== 'veryHidden' ? [sheet.name] : []));
  const types = new Set(['worksheet', 'chartsheet']);
  const typeUnder = (items: readonly string[]): string | undefined =>
    [...types].find(type => JSON.stringify(named(opened, type)) === JSON.stringify(items));
  for (const [at, { label, items }] of old.groups.entries()) {
    const there = got.groups[at]?.items ?? [];
    const type = typeUnder(items);
    // Names may be called as the sheets are, which stand there once.
    types.delete(type ?? '');
    const wanted: readonly (string | TitleOwner)[] =
      type === undefined ? items.flatMap(item => rangeNow(item, map, gone)) : named(sheets, type);
    if (there.length !== wanted.length) return `its "${label}" lists ${there.length}, and should list ${wanted.length}`;
    const same = wanted.every((one, n) => {
      const title = there[n] as string;
      if (typeof one === 'string') return title === one;
      const owner = ownerOf(title);
      return owner?.sheet === one.sheet && owner.rest === one.rest;
    });
    if (!same) return `its "${label}" does not list the sheets as they now stand`;
  }
  const rest = (text: string): string => {
    const left = without(text, 'TitlesOfParts');
    return cutOut(left, formulaTexts(left, ['i4']).map(spanOf));
  };
  return rest(was) === rest(now) ? null : 'something besides its list of sheets changed';
}

function rangeNow(item: string, map: RenameMap, gone: ReadonlySet<string>): readonly (string | TitleOwner)[] {
  const owner = ownerOf(item);
  const sheet = owner?.sheet.toUpperCase() ?? '';
  if (owner === null) return [item];
  if (gone.has(sheet)) return [];
  const renamed = map.get(sheet);
  return [renamed === undefined ? item : { sheet: renamed, rest: owner.rest }];
}
