/**
 * What all features together claim to have changed, and the parts that several of them write.
 *
 * Such a part is compared once: every feature's own entries and marks are taken out of both sides, and what is left must
 * be as it was. Each feature then answers for its own alone.
 */
import { attr, findTags } from '../read/tags.ts';
import { entryName, readRels, relsFor } from '../read/workbook.ts';
import { APP, NAMING, TYPES, withoutTags } from './text.ts';
import type { AllClaims, BookCheck, Claims, Side, Strip } from './types.ts';

export function allClaims(workbookPart: string, claims: readonly Claims[]): AllClaims {
  const gather = (of: (claim: Claims) => Iterable<string> | undefined): Set<string> =>
    new Set(claims.flatMap(claim => [...(of(claim) ?? [])]));
  const strips = new Map<string, Strip[]>();
  const words = new Map<string, string[]>();
  const add = <T>(map: Map<string, T[]>, key: string, value: T | undefined): void => {
    if (value !== undefined) map.set(key, [...(map.get(key) ?? []), value]);
  };
  const changes = gather(claim => claim.changes);
  for (const claim of claims) {
    const shares = new Set(claim.strips?.keys());
    if (some(claim.relations)) shares.add(relsFor(workbookPart));
    if (some(claim.declares) || some(claim.extensions)) shares.add(TYPES);
    for (const part of shares) {
      changes.add(part);
      add(words, part, claim.words);
    }
    for (const [part, strip] of claim.strips ?? []) add(strips, part, strip);
  }
  return {
    goes: gather(claim => claim.goes),
    changes,
    makes: gather(claim => claim.makes),
    raw: gather(claim => claim.raw),
    relations: gather(claim => claim.relations),
    declares: gather(claim => claim.declares),
    extensions: gather(claim => claim.extensions),
    names: gather(claim => claim.names),
    strips,
    words,
  };
}

const some = (items: Iterable<string> | undefined): boolean => items !== undefined && [...items].length > 0;

// ---- What is left of a shared part --------------------------------------------------------------------------------------

/** The workbook's relationships without those that a feature answers for. */
export function relationshipsLeft(claims: AllClaims, side: Side): string {
  const text = side.text(relsFor(side.book.workbookPart));
  return withoutTags(
    text,
    findTags(text, 'Relationship').filter(tag => claims.relations.has(attr(tag, 'Type') ?? '')),
  );
}

/** The content types without the declarations that a feature answers for. */
export function typesLeft(claims: AllClaims, side: Side): string {
  const text = side.text(TYPES);
  const own = [
    ...findTags(text, 'Override').filter(tag => claims.declares.has(entryName(attr(tag, 'PartName')))),
    ...findTags(text, 'Default').filter(tag => claims.extensions.has((attr(tag, 'Extension') ?? '').toLowerCase())),
  ];
  return withoutTags(text, own);
}

/** Where the sheet at a place now stands on a side; null for one that it has not. */
export const placeOn = ({ after, now }: BookCheck, side: Side, place: number): number | null =>
  side === after ? place : (now[place]?.orig ?? null);

/** A shared part's text without every feature's marks. */
export const stripped = (claims: AllClaims, side: Side, part: string): string =>
  (claims.strips.get(part) ?? []).reduce((text, strip) => strip(text, side), side.text(part));

/** The shared parts, each of which may differ only in what features answer for. */
export function sharedProblems(check: BookCheck): string[] {
  const { claims, before, after } = check;
  const rels = relsFor(before.book.workbookPart);
  const problems: string[] = [];
  const compare = (part: string, what: string, left: (side: Side) => string): void => {
    const words = claims.words.get(part);
    if (words === undefined || left(before) === left(after)) return;
    problems.push(`${what} changed in more than ${[...new Set(words)].join(' and ')}`);
  };
  // With the sheets themselves changed, whoever reads those back holds these parts to them.
  const isHeld = (part: string): boolean =>
    check.structural && (part === before.book.workbookPart || part === APP || NAMING.has(check.typeOf(part)));
  if (!check.structural) {
    compare(rels, "the workbook's relationships", side => relationshipsLeft(claims, side));
    compare(TYPES, 'the content types', side => typesLeft(claims, side));
  }
  for (const part of claims.strips.keys()) {
    if (isHeld(part)) continue;
    compare(part, part === before.book.workbookPart ? 'the workbook part' : part, side => stripped(claims, side, part));
  }
  return problems;
}

/**
 * How often the workbook, or another source, names a part by a relationship of its type, and the package declares it as what it
 * is.
 */
export function mentions(
  side: Side,
  part: string,
  relation: string,
  type: string,
  source = side.book.workbookPart,
): { readonly named: number; readonly declared: number } {
  const rels = [...readRels(side.book.pkg, source).values()];
  const named = rels.filter(rel => rel.type === relation && rel.target === part && !rel.external).length;
  const own = findTags(side.text(TYPES), 'Override').filter(tag => entryName(attr(tag, 'PartName')) === part);
  return { named, declared: own.every(tag => attr(tag, 'ContentType') === type) ? own.length : 0 };
}
