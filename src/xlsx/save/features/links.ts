/** Links read back: those that are meant, all others as they were, and a relationship for each address and none besides. */
import { linksOn } from '../../rail/features/links.ts';
import { inOrder, standsOn } from '../../rail/state.ts';
import { attr, findTag, findTags } from '../../read/tags.ts';
import { relsFor, resolveTarget } from '../../read/workbook.ts';
import { isLinkType, linkRef, linksIn, linksOfSheet } from '../../tools/links.ts';
import { withElement } from '../../write/sheetxml.ts';
import { elementsOf } from '../text.ts';
import type { BookCheck, Claims, ReadBack, SheetClaims, Side } from '../types.ts';
import { isToTable } from './summaries.ts';

/**
 * Several links may have changed on one sheet; the set names its part once.
 */
const linkedParts = ({ rail }: BookCheck): ReadonlySet<string> =>
  new Set(inOrder(rail, 'link').map(({ part }) => part));

/**
 * The relationships of a sheet may change, may go altogether with its last link, or may be new.
 * Only those that were not there before are claimed as made.
 */
function claims(check: BookCheck): Claims | null {
  const rels = [...linkedParts(check)].map(relsFor);
  return rels.length === 0 ? null : { changes: rels, goes: rels, makes: rels.filter(part => !check.before.has(part)) };
}

/** What hangs on a sheet besides links has features of its own to answer for it. */
const BESIDE = /\/(?:comments|vmlDrawing|threadedComment|drawing)$/;

/**
 * Joins the text of the relationships that this feature must leave alone, so a changed attribute
 * or a different order among them shows. Left out are links, those to tables that isToTable picks,
 * and notes or drawings that another feature answers for: either such a change stands on the
 * sheet, or the part they point to is no longer in the saved file.
 */
function relationshipsBut(check: BookCheck, part: string, side: Side): string {
  const { rail, after } = check;
  const others = standsOn(rail, part, 'note', 'thread', 'thing');
  const kept = elementsOf(side.text(relsFor(part)), 'Relationship').filter(({ text }) => {
    const tag = findTag(text, 'Relationship');
    const type = attr(tag, 'Type') ?? '';
    // The last notes of a sheet may also go with their rows, and their parts with them.
    const answered = others || !after.has(resolveTarget(part, attr(tag, 'Target') ?? '') ?? '');
    return !isLinkType(type) && !(answered && BESIDE.test(type)) && !isToTable(check, part, type);
  });
  return kept.map(({ text }) => text).join('');
}

/**
 * Works from both sides: the links that the rail wants against those saved, then what should not
 * have moved, and last the relationships against the links that use them. Problems add up, so one
 * fault may be named more than once.
 */
function linkProblems(check: BookCheck, part: string, name: string, was: string, now: string): string[] {
  const { rail, before, after } = check;
  const [sheet] = inOrder(rail, 'link').flatMap(entry => (entry.part === part ? [entry.sheet] : []));
  // Sorted, because the order of links in the sheet does not matter here, and with areas written
  // one way by linkRef so that only a real difference counts.
  const told = (links: ReturnType<typeof linksOfSheet>): string =>
    JSON.stringify(
      links
        .map(({ ref, target, location, tooltip, display }) => [linkRef(ref), target, location, tooltip, display])
        .sort(),
    );
  const problems: string[] = [];
  const wanted = sheet === undefined ? [] : linksOn(rail, sheet);
  if (told(linksOfSheet(after.book.pkg, part, now)) !== told(wanted)) {
    problems.push(`${name}: its links are not the ones set here`);
  }
  // Links that no change touched are compared by their raw markup, in order. This also finds
  // changes in attributes that the comparison above does not read.
  const touched = new Set(inOrder(rail, 'link').flatMap(entry => (entry.part === part ? [entry.ref] : [])));
  const untouched = (text: string): string =>
    linksIn(text)
      .filter(({ ref }) => !touched.has(linkRef(ref)))
      .map(link => link.text)
      .join('');
  if (untouched(was) !== untouched(now)) problems.push(`${name}: a link the changes did not touch changed`);
  if (relationshipsBut(check, part, before) !== relationshipsBut(check, part, after)) {
    problems.push(`${name}: a relationship other than a link's changed`);
  }
  const related = (side: Side): readonly string[] =>
    findTags(side.text(relsFor(part)), 'Relationship').flatMap(tag =>
      isLinkType(attr(tag, 'Type')) ? (attr(tag, 'Id') ?? '') : [],
    );
  const usedIn = (text: string): readonly string[] => linksIn(text).flatMap(({ rid }) => rid ?? []);
  // One that no link of the file used is left there, and a link of the file whose own is missing goes on without.
  const [usedBefore, relatedBefore] = [new Set(usedIn(was)), new Set(related(before))];
  // If the opened sheet uses rId1 and rId5 but has a relationship for rId1 alone, rId5 is lost and
  // not asked for. If it also has rId7, which no link uses, rId7 must still be there. A new link's
  // id is in neither group, so its relationship is required.
  const lost = new Set([...usedBefore].filter(id => !relatedBefore.has(id)));
  const stays = new Set([
    ...[...relatedBefore].filter(id => !usedBefore.has(id)),
    ...usedIn(now).filter(id => !lost.has(id)),
  ]);
  const got = related(after);
  if (got.length !== stays.size || !got.every(id => stays.has(id))) {
    problems.push(`${name}: its links' relationships are not exactly those its links use`);
  }
  return problems;
}

export const linksReadBack: ReadBack = {
  kinds: ['link'],
  claims,
  sheet: (check, { name }, part): SheetClaims | null =>
    linkedParts(check).has(part)
      ? {
          // The links are cut out before the rest of the sheet is compared, so the problems below
          // have to account for them in full.
          strip: text => withElement(text, 'hyperlinks', null),
          problems: (was, now) => linkProblems(check, part, name, was, now),
        }
      : null,
};
