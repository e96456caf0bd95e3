/**
 * Parts of the workbook as a whole that single changes reach, read back: the calculation chain without the formulas
 * taken away, the document's details, and when formulas are worked out.
 */
import { modeOf, WORDS, withMode, withoutMode } from '../calc/calcmode.ts';
import { removedFormulas } from '../rail/recalc.ts';
import { standing } from '../rail/state.ts';
import { DETAIL_PARTS, detailPart, FIELDS, readDetails, rootOpened, withDetails } from '../read/details.ts';
import { attr, findTags, localName } from '../read/tags.ts';
import type { DetailKey } from '../read/types.ts';
import { entryName, readRels, relsFor } from '../read/workbook.ts';
import { mentions } from './claims.ts';
import { APP, type ChainEntry, CORE, chainEntries, cutOut, spanOf, TYPES, without } from './text.ts';
import type { BookCheck, ReadBack, Side } from './types.ts';

// ---- The calculation chain ------------------------------------------------------------------------------------------------

type Chain = { readonly part: string; readonly type: string };

/** The calculation chain that the workbook names. */
function chainOf(side: Side): Chain | null {
  // The relationship is known by the end of its type, so whatever namespace stands before
  // "/calcChain" is accepted. The type is handed back as written, because the claim for a chain
  // that goes must name that same relationship.
  for (const { type, target, external } of readRels(side.book.pkg, side.book.workbookPart).values()) {
    if (type.endsWith('/calcChain') && !external) return { part: target, type };
  }
  return null;
}

/**
 * One key for a cell in both the chain and the list of removed formulas. An entry without a sheet
 * gives "null!A1", which matches no cell of a sheet that has an id.
 */
const placeOf = ({ sheet, ref }: Pick<ChainEntry, 'sheet' | 'ref'>): string => `${sheet}!${ref}`;

/**
 * The space in front keeps out attributes whose names merely end in l. An entry with l="0", or
 * with no such attribute, begins no level.
 */
const LEVEL = /\sl\s*=\s*(?:"1"|'1')/;

/** What an entry says besides its sheet and its level, which it may take from those before it. */
const entryText = (entry: ChainEntry): string =>
  `${placeOf(entry)} ${entry.text.replace(/\s(?:i|l)\s*=\s*(?:"[^"]*"|'[^']*')/g, '')}`;

/** An entry that must remain, and whether it begins a level; null where a deleted sheet's entry did, which may go along. */
type LeftEntry = { readonly text: string; readonly begins: boolean | null };

/**
 * An empty list of what is left means that the chain itself must go; that is different from null,
 * where the chain is not looked at.
 */
type ChainLeft = { readonly chain: Chain; readonly left: readonly LeftEntry[]; readonly sheetsWent: boolean };

/** What must remain of the chain; null when no formula and no sheet was taken away from a workbook with one. */
function chainLeft({ rail, opened, before, deleted }: BookCheck): ChainLeft | null {
  // Removed formulas name their sheet by its place in the opened book, while chain entries name it
  // by sheetId. The key is therefore built through the opened list: place 1 with sheetId 2 and
  // cell A1 becomes "2!A1".
  const removed = removedFormulas(rail);
  const chain = removed.length + deleted.length === 0 ? null : chainOf(opened);
  if (chain === null || !before.has(chain.part)) return null;
  const gone = new Set(
    removed.map(({ sheet, ref }) => placeOf({ sheet: opened.book.sheets[Number(sheet)]?.sheetId ?? null, ref })),
  );
  const sheets = new Set(deleted.map(({ sheetId }) => sheetId));
  const left: LeftEntry[] = [];
  // A level start is carried forward until an entry remains to take it. If A1 began a level and
  // its formula was removed, the next entry left must begin it. If A1 was on a deleted sheet, null
  // lets that next entry begin it or not.
  let begins: boolean | null = false;
  for (const entry of chainEntries(before.text(chain.part))) {
    if (LEVEL.test(entry.text)) begins = true;
    if (entry.sheet !== null && sheets.has(entry.sheet)) {
      if (begins) begins = null;
    } else if (!gone.has(placeOf(entry))) {
      left.push({ text: entryText(entry), begins });
      begins = false;
    }
  }
  return { chain, left, sheetsWent: deleted.length > 0 };
}

/**
 * Both methods start from the same reckoning of what must be left, so what is claimed and what is
 * read back cannot disagree on whether the chain stays or goes.
 */
export const chainReadBack: ReadBack = {
  kinds: [],
  claims: check => {
    const found = chainLeft(check);
    if (found === null) return null;
    const { part, type } = found.chain;
    // While an entry is left, just the part's content may change. With none left, the part, its
    // relationship and its content type are claimed together.
    if (found.left.length > 0) return { changes: [part] };
    return { words: 'naming the calculation chain', goes: [part], relations: [type], declares: [part] };
  },
  parts: check => {
    const found = chainLeft(check);
    if (found === null) return [];
    const { chain, left, sheetsWent } = found;
    const { part } = chain;
    // A chain that had no entries when opened lost nothing, so it may stay; one that had entries
    // must be gone.
    if (left.length === 0) return goneProblems(check.after, part, chainEntries(check.before.text(part)).length > 0);
    if (!check.after.has(part)) return ["the calculation chain went, with other sheets' formulas in it"];
    const [was, now] = [check.before.text(part), check.after.text(part)];
    const got = chainEntries(now);
    // Entries are compared in order. Where either answer is allowed, the entry's own level stands
    // in for the wanted one, so that half of the test holds by itself.
    const same =
      got.length === left.length &&
      got.every((entry, at) => {
        const { text, begins } = left[at]!;
        return entryText(entry) === text && (begins ?? LEVEL.test(entry.text)) === LEVEL.test(entry.text);
      });
    // With the entries cut out, the root's attributes and whatever stands between entries must be
    // as they were.
    const rest = (text: string): string => cutOut(text, chainEntries(text).map(spanOf));
    if (same) return rest(was) === rest(now) ? [] : ['the calculation chain changed outside its entries'];
    return [
      sheetsWent
        ? "the calculation chain is not what it was less the deleted sheets' formulas"
        : 'the calculation chain is not the one opened, less the formulas taken away',
    ];
  },
};

/** The chain goes with the last formula in the workbook, and nothing may name it then. */
function goneProblems(after: Side, part: string, hadFormulas: boolean): string[] {
  // A part that is still there ends the check here. The content types are searched just for a part
  // that went, since a declaration left behind would name nothing.
  if (after.has(part)) return hadFormulas ? ['the calculation chain is still there, with no formula left for it'] : [];
  const declared = findTags(after.text(TYPES), 'Override').some(tag => entryName(attr(tag, 'PartName')) === part);
  return declared ? [`${part} went, and is still declared`] : [];
}

// ---- Details ------------------------------------------------------------------------------------------------------------------

const detailsOn = ({ rail }: BookCheck, part: string): ReadonlyMap<DetailKey, string> =>
  new Map(
    standing(rail, 'details').flatMap(({ field, value }) => (FIELDS[field].part === part ? [[field, value]] : [])),
  );

/**
 * The empty name asks for the relationships of the package itself, where a newly made details part
 * is named.
 */
const PACKAGE_RELS = relsFor('');

/** The package's relationships without the one to a part that was made. */
const lessRelation =
  (relation: string) =>
  (text: string): string =>
    without(text, 'Relationship', tag => attr(tag, 'Type') !== relation);

export const detailsReadBack: ReadBack = {
  kinds: ['details'],
  claims: check => {
    const strips = new Map<string, (text: string) => string>();
    const made: string[] = [];
    for (const part of [CORE, APP] as const) {
      const locals = [...detailsOn(check, part).keys()].map(field => localName(FIELDS[field].element));
      if (locals.length === 0) continue;
      const place = detailPart(check.after.book.pkg, part);
      if (check.opened.has(place)) {
        // The elements that were set are taken out of the text one after another, so the other
        // details in the same part are still compared with what was opened.
        strips.set(place, text => locals.reduce((left, local) => without(left, local), rootOpened(text, part)));
      } else if (check.after.has(place)) {
        made.push(place);
        // Both details parts may be new, and both are named in the same relationships part. The
        // earlier function is fetched before the new one takes its place in the map; fetched
        // inside the new function, it would find itself and never end.
        const [before, less] = [strips.get(PACKAGE_RELS), lessRelation(DETAIL_PARTS[part].relation)];
        strips.set(PACKAGE_RELS, text => less(before?.(text) ?? text));
      }
    }
    return strips.size === 0 ? null : { words: 'its details', strips, makes: made, declares: made };
  },
  document: check => {
    const { after, before, claims } = check;
    const [core, app] = ([CORE, APP] as const).map(part => detailPart(after.book.pkg, part)) as [string, string];
    const read = readDetails(after.text(core), after.text(app));
    return ([CORE, APP] as const).flatMap(part => {
      const wanted = detailsOn(check, part);
      if (wanted.size === 0) return [];
      const place = part === CORE ? core : app;
      // The exact text can be foretold only where no other feature strips this part. The
      // application's part also lists the sheets, so a structural change rules it out too; then
      // just the set values are read and compared.
      const alone = claims.strips.get(place)?.length === 1 && !(part === APP && check.structural);
      const same = alone
        ? after.has(place) && withDetails(before.text(place), part, wanted) === after.text(place)
        : [...wanted].every(([field, value]) => read[field] === value);
      if (!same) return [`${place}: the details are not the ones set`];
      const { relation, type } = DETAIL_PARTS[part];
      // A part that was not in the opened file must be named by one relationship and declared
      // once; two are as wrong as none.
      const isNew = after.has(place) && !check.opened.has(place);
      const { named, declared } = mentions(after, place, relation, type, '');
      return isNew && (named !== 1 || declared !== 1) ? [`${place} is there, and not named or not declared`] : [];
    });
  },
};

// ---- When formulas are worked out ----------------------------------------------------------------------------------------------

export const calcModeReadBack: ReadBack = {
  kinds: ['calcmode'],
  claims: ({ rail, opened }) =>
    standing(rail, 'calcmode').length === 0
      ? null
      : { words: 'how it works things out', strips: new Map([[opened.book.workbookPart, withoutMode]]) },
  book: ({ rail, before, after, claims, structural }) => {
    const part = before.book.workbookPart;
    const [was, now] = [before.text(part), after.text(part)];
    const set = standing(rail, 'calcmode').at(-1);
    // Without a standing change the opened mode is the wanted one, so a mode that slipped while
    // something else was saved is reported as well.
    const wanted = set?.value ?? modeOf(was);
    const got = modeOf(now);
    if (got !== wanted)
      return [`the workbook part says it works things out ${WORDS[got]}, and it should be ${WORDS[wanted]}`];
    // The whole workbook part is compared with the opened text plus the new mode, but just when
    // nothing else was claimed in it and the sheets did not change. Otherwise other differences
    // are expected here.
    const alone = set !== undefined && !structural && claims.strips.get(part)?.length === 1;
    return alone && withMode(was, wanted) !== now
      ? ['the workbook part changed in more than how it works things out']
      : [];
  },
};
