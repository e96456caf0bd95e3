/**
 * What any reader asks of a workbook before it reads a word of it: whether its parts are well-formed, whether each is
 * declared, and whether every relationship leads somewhere. Excel refuses or repairs a file over any of it, while the readers
 * here forgive much.
 *
 * It counts against a save only where the opened file did not have the same fault already.
 */
import { attr, findTag, findTags } from '../read/tags.ts';
import type { ChangedPart, PartsMap } from '../read/types.ts';
import { hasTwice, nestingProblem, undeclaredPrefix } from '../read/wellformed.ts';
import { contentTypesOf, readRels, relsFor } from '../read/workbook.ts';
import { TYPES } from './text.ts';
import type { Side } from './types.ts';

/** Everything that keeps other programs from opening what a save would write, each a phrase that names the part. */
export function proofProblems(opened: Side, after: Side, changed: PartsMap): string[] {
  const problems: string[] = [];
  for (const [part, made] of changed) {
    if (made === null || !isMarkup(part)) continue;
    const problem = markupProblem(markupOf(after, part), writtenIn(made));
    if (problem === null) continue;
    const before = opened.has(part) ? markupOf(opened, part) : '';
    if (markupProblem(before, [before]) === null) {
      problems.push(`${part} is not well-formed: ${problem}`);
    }
  }
  if (problems.length > 0) return problems;
  return [...typeProblems(opened, after), ...relationProblems(opened, after, changed.keys())];
}

/** A drawing of the older kind may break lines as web pages do, which Excel wrote for years: nothing closes a "<br>". */
const markupOf = (side: Side, part: string): string =>
  /\.vml$/i.test(part) ? side.text(part).replaceAll('<br>', '') : side.text(part);

const isMarkup = (part: string): boolean => /\.(?:xml|rels|vml)$/i.test(part);

// ---- Markup -----------------------------------------------------------------------------------------------------------

/** What XML has no way to hold, raw or by its number. */
const NO_CHARACTER =
  /[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]|&#(?:0*(?:[0-8]|1[124-9]|2\d|3[01])|x0*(?:[0-8bcef]|1[\da-f]));/i;

function markupProblem(text: string, written: readonly string[]): string | null {
  const nesting = nestingProblem(text);
  if (nesting !== null) return nesting;
  const prefix = undeclaredPrefix(text);
  if (prefix !== null) return `the prefix "${prefix}" is not declared`;
  if (written.some(piece => NO_CHARACTER.test(piece))) return 'it holds a character that no such part can';
  return written.some(piece => endsOf(piece).some(hasTwice)) ? 'a tag says something twice' : null;
}

const LARGE = 20_000;

/** What a long list has in its middle are members like the others, and a save is waited for. */
const endsOf = (piece: string): readonly string[] =>
  piece.length > LARGE ? [piece.slice(0, LARGE / 2), piece.slice(-LARGE / 2)] : [piece];

/** The pieces of a part that were written anew, each from the beginning of its first tag to the end of its last. */
function writtenIn({ base, splices, text }: ChangedPart): readonly string[] {
  const now = text();
  if (base === null) return [now];
  const pieces: string[] = [];
  let moved = 0;
  let done = 0;
  for (const { at, end, insert } of splices) {
    const from = at + moved;
    moved += insert.length - (end - at);
    const to = end + moved;
    if (to <= done) continue;
    const start = Math.max(done, now.lastIndexOf('<', from));
    const close = now.indexOf('>', to);
    done = close < 0 ? now.length : close + 1;
    pieces.push(now.slice(start, done));
  }
  return pieces;
}

// ---- Content types ----------------------------------------------------------------------------------------------------

function typeProblems(opened: Side, after: Side): string[] {
  const [was, is] = [opened, after].map(side => contentTypesOf(side.book.pkg));
  const problems = after.names().flatMap(part => {
    if (part === TYPES || is!(part) !== null) return [];
    return opened.has(part) && was!(part) === null ? [] : [`${part} has no content type`];
  });
  const twice = declaredTwice(after);
  if (twice !== null && declaredTwice(opened) === null) problems.push(`${twice} has two content types`);
  return problems;
}

/** A part, or a kind of file, that the package declares twice. */
function declaredTwice(side: Side): string | null {
  const text = side.text(TYPES);
  for (const [local, key] of [
    ['Default', 'Extension'],
    ['Override', 'PartName'],
  ] as const) {
    const seen = new Set<string>();
    for (const tag of findTags(text, local)) {
      const name = (attr(tag, key) ?? '').toLowerCase();
      if (seen.has(name)) return name;
      seen.add(name);
    }
  }
  return null;
}

// ---- Relationships ----------------------------------------------------------------------------------------------------

const RELATIONS = /^(.*?)_rels\/([^/]*)\.rels$/i;

/** The parts whose relationships may have changed: their own text did, or the list of them. */
const ownersOf = (changed: Iterable<string>): ReadonlySet<string> =>
  new Set([...changed].map(part => part.replace(RELATIONS, '$1$2')));

function relationProblems(opened: Side, after: Side, changed: Iterable<string>): string[] {
  return [...ownersOf(changed)].flatMap(part => {
    const problems = part === '' || after.has(part) ? lostBy(after, part) : [];
    if (problems.length === 0) return [];
    const known = new Set(lostBy(opened, part));
    return problems.filter(problem => !known.has(problem));
  });
}

/** A part's relationships that lead nowhere, or share an id, and the ids that it names and has not. */
function lostBy(side: Side, part: string): readonly string[] {
  const name = part === '' ? 'the package' : part;
  const rels = readRels(side.book.pkg, part);
  const problems = [...rels].flatMap(([id, { target, external }]) =>
    external || target === '' || side.has(target) ? [] : [`${name} relates to ${target} (${id}), which is not there`],
  );
  const list = relsFor(part);
  if (side.has(list) && findTags(side.text(list), 'Relationship').length > rels.size) {
    problems.push(`two relationships of ${name} share an id`);
  }
  if (!isMarkup(part)) return problems;
  const named = [...idsIn(side.text(part))].filter(id => id !== '' && !rels.has(id));
  return [...problems, ...named.map(id => `${part} names the relationship ${id}, which it has not`)];
}

/** A sheet's text without its rows, which name no relationships and may be very many. */
function aroundCells(text: string): string {
  const table = findTag(text, 'sheetData');
  if (table === null || table.empty) return text;
  const end = text.lastIndexOf(`</${table.name}`);
  return end < 0 ? text : text.slice(0, table.end) + text.slice(end);
}

const BINDING =
  /\sxmlns:([^\s=]+)\s*=\s*["']http:\/\/(?:schemas\.openxmlformats\.org\/officeDocument\/2006|purl\.oclc\.org\/ooxml\/officeDocument)\/relationships["']/g;

/** Every attribute of the relationships' namespace holds the id of one. */
function idsIn(whole: string): ReadonlySet<string> {
  const ids = new Set<string>();
  // Most parts bind it nowhere, and some are very long.
  if (!whole.includes('/relationships')) return ids;
  const text = aroundCells(whole);
  for (const prefix of new Set(Array.from(text.matchAll(BINDING), ([, bound]) => bound!))) {
    const named = new RegExp(`\\s${prefix.replaceAll('.', '\\.')}:[\\w]+\\s*=\\s*(?:"([^"]*)"|'([^']*)')`, 'g');
    for (const [, plain, single] of text.matchAll(named)) ids.add(plain ?? single ?? '');
  }
  return ids;
}
