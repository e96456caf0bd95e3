/**
 * The workbook's own parts once sheets were added, copied, deleted, renamed, moved, hidden or shown: each held to the
 * list of sheets as it now stands.
 */
import { withoutMode } from '../calc/calcmode.ts';
import { summariesMade } from '../rail/summarysheets.ts';
import type { SheetInfo } from '../rail/types/state.ts';
import { attr, decodeText, findTag, findTags, numberAttr, prefixedAttr, readTag } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';
import { entryName, readRels, relsFor, resolveTarget } from '../read/workbook.ts';
import type { RenameMap } from '../write/types.ts';
import { renamedFormula } from './cells.ts';
import { relationshipsLeft, stripped, typesLeft } from './claims.ts';
import { newSheetProblem } from './newsheets.ts';
import { appProblem, listProblem } from './sheetlists.ts';
import {
  APP,
  attributeSpan,
  CHART_FORMULAS,
  CHART_TYPE,
  cutOut,
  DRAWING_TYPES,
  elementsOf,
  endOf,
  type Found,
  formulaTexts,
  innerOf,
  linkTexts,
  NEWER_CHART_TYPE,
  PIVOT_CACHE_TYPE,
  type Span,
  sansBookLock,
  spanOf,
  TABLE_TYPE,
  WORKSHEET_RELS,
  WORKSHEET_TYPE,
  without,
} from './text.ts';
import type { BookCheck, ReadBack, Side } from './types.ts';

/**
 * Nothing is held to the list of sheets unless the changes touched it; the parts are then compared
 * by the checks for the other kinds of change.
 */
function sheetsProblems(check: BookCheck): string[] {
  if (!check.structural) return [];
  const standsWrong = standingProblems(check);
  // The later checks pair saved sheets with expected ones by place. If the list itself is wrong
  // they would report the same fault again in other words, so they are not run.
  if (standsWrong.length > 0) return standsWrong;
  const part = check.before.book.workbookPart;
  // What other features claimed in the workbook part is stripped from both sides alike, so their
  // changes do not count as faults here.
  const book: BookTexts = {
    was: stripped(check.claims, check.before, part),
    now: stripped(check.claims, check.after, part),
  };
  return [
    ...listedProblems(check, book),
    ...nameProblems(check, book),
    ...frontProblems(check, book),
    ...cacheProblems(check, book),
    ...restProblems(book),
    ...partListProblems(check),
    ...renameProblems(check),
  ];
}

/** The workbook part on both sides, without what other features answer for. */
type BookTexts = { readonly was: string; readonly now: string };

// ---- The sheets ---------------------------------------------------------------------------------------------------------------

/** The saved sheets, as the opener reads them, against those that should stand. */
function standingProblems({ now, after }: BookCheck): string[] {
  const { sheets } = after.book;
  // The count is settled first, which makes the lookup by place below certain to find a saved
  // sheet.
  if (sheets.length !== now.length) return [`it has ${sheets.length} sheets, and should have ${now.length}`];
  return now.flatMap((sheet, at) => {
    const saved = sheets[at]!;
    // The part is compared as well as the name, so two sheets whose contents were exchanged under
    // the right names are still found.
    const same =
      saved.name === sheet.name &&
      saved.part === sheet.part &&
      saved.state === sheet.state &&
      saved.type === sheet.type;
    return same
      ? []
      : [`sheet ${at + 1} is "${saved.name}" (${saved.part}), and should be "${sheet.name}" (${sheet.part})`];
  });
}

/** Some attributes in the order written, the others left out. */
const attrsBut = (tag: TagRecord, ...except: readonly string[]): string =>
  JSON.stringify([...tag.attrs].filter(([name]) => !except.includes(name)));

/**
 * Names and states were already compared as the opener reads them. Here the tags themselves are
 * held to what was opened, attribute by attribute.
 */
function listedProblems({ now }: BookCheck, book: BookTexts): string[] {
  const problems: string[] = [];
  const list = findTag(book.now, 'sheets');
  // The search stays inside the list's own element, so a tag of the same local name elsewhere in
  // the part is not counted.
  const sheetsIn = (text: string): readonly TagRecord[] => {
    const holder = findTag(text, 'sheets');
    return holder === null ? [] : findTags(text, 'sheet', holder.end, endOf(text, holder));
  };
  const [old, got] = [sheetsIn(book.was), sheetsIn(book.now)];
  const ids = got.map(tag => attr(tag, 'sheetId') ?? '');
  // A missing id is read as an empty text and fails the pattern, as do 0 and numbers with a
  // leading zero.
  if (new Set(ids).size !== ids.length || !ids.every(id => /^[1-9]\d*$/.test(id))) {
    problems.push('two sheets share an id, or one has none');
  }
  for (const [at, sheet] of now.entries()) {
    const tag = got[at];
    // The number of sheets was already checked through the opener, so a tag missing here is passed
    // over.
    if (tag === undefined) continue;
    if (sheet.added) {
      // The prefix of its part's relationship may be bound there and nowhere else.
      const names = [...tag.attrs.keys()].filter(name => !name.startsWith('xmlns:'));
      // A new visible sheet has exactly a name, an id and its part's relationship; any other state
      // adds a fourth attribute. The relationship is found by the end of its name, since its
      // prefix may vary.
      const right =
        names.length === (sheet.state === 'visible' ? 3 : 4) &&
        names.includes('name') &&
        names.includes('sheetId') &&
        names.some(name => name.endsWith(':id'));
      if (!right) {
        problems.push(`the new sheet "${sheet.name}" says more, or less, than its name, its id and its part`);
      }
      continue;
    }
    // A kept sheet is looked up by its place in the opened book, not by where it stands now.
    // Without such a place the lookup finds nothing, and the sheet is reported.
    const opened = old[sheet.orig ?? -1];
    if (opened === undefined || attrsBut(opened, 'name', 'state') !== attrsBut(tag, 'name', 'state')) {
      problems.push(`the sheet "${sheet.name}" changed in more than its name`);
    }
  }
  // Text or foreign elements between the sheets would pass the checks above, which look at sheet
  // tags alone; space between them is allowed.
  if (list !== null && contentWithout(book.now, list, 'sheet').trim() !== '') {
    problems.push('its list of sheets holds something besides sheets');
  }
  return problems;
}

/** What an element holds besides elements of a local name. */
const contentWithout = (text: string, holder: TagRecord, local: string): string =>
  without(innerOf(text, holder), local);

// ---- The names ----------------------------------------------------------------------------------------------------------------

type DefinedName = {
  readonly tag: TagRecord;
  readonly name: string;
  /**
   * The place of the sheet the name belongs to, as written in localSheetId; null for a name of the
   * whole workbook.
   */
  readonly place: string | null;
  /**
   * Decoded, so a formula written with other escapes for the same characters compares as equal.
   */
  readonly text: string;
};

const namesIn = (text: string): DefinedName[] =>
  findTags(text, 'definedName').map(tag => ({
    tag,
    name: attr(tag, 'name') ?? '',
    place: attr(tag, 'localSheetId'),
    text: decodeText(innerOf(text, tag)),
  }));

function nameProblems({ now, map, claims }: BookCheck, book: BookTexts): string[] {
  // Opened places to present ones, kept as text because localSheetId is text. If place 2 was
  // deleted and 0 and 1 changed places, "1" gives "0", "0" gives "1" and "2" is not there.
  const placeNow = new Map(now.flatMap(({ orig }, at) => (orig === null ? [] : [[String(orig), String(at)] as const])));
  /** A sheet's own name that another feature gave it. */
  const answered = (name: string, place: string | null | undefined): boolean =>
    place != null && claims.names.has(`${name}|${place}`);
  // A name whose sheet was deleted has no present place and is not wanted any more, while null
  // stays null for the whole workbook. Names that another feature answers for are left out on both
  // sides, by their present place.
  const wanted = namesIn(book.was).flatMap(one => {
    const place = one.place === null ? null : placeNow.get(one.place);
    return place === undefined || answered(one.name, place) ? [] : [{ ...one, to: place }];
  });
  const got = namesIn(book.now).filter(({ name, place }) => !answered(name, place));
  const problems: string[] = [];
  // With different counts the pairs below would be shifted, and names that are right would be
  // reported, so just the count is named.
  if (got.length !== wanted.length) {
    problems.push(`it has ${got.length} defined names, and should have ${wanted.length}`);
  } else {
    for (const [at, { tag, name, text, to }] of wanted.entries()) {
      const other = got[at]!;
      // The opened attributes are expected again in the same order, with the sheet's place
      // replaced by its present one. The formula is looked at after that, and may differ in the
      // names of renamed sheets.
      const attrs = [...tag.attrs].map(([key, value]) => [key, key === 'localSheetId' ? to : value]);
      if (JSON.stringify(attrs) !== attrsBut(other.tag)) {
        problems.push(`the name ${name} is not with its sheet where it now stands`);
      } else if (!renamedFormula(text, other.text, map)) {
        problems.push(`the name ${name} does not refer to what it did`);
      }
    }
  }
  const [list, listNow] = [findTag(book.was, 'definedNames'), findTag(book.now, 'definedNames')];
  // The list may go when no name is left to hold.
  if (list !== null && listNow === null && wanted.length > 0) problems.push('its list of names went');
  if (listNow !== null) {
    // A list that lost its last name must go with it, but one that held no names when opened may
    // stay as it was.
    if (list !== null && !list.empty && namesIn(book.now).length === 0 && namesIn(book.was).length > 0) {
      problems.push('it keeps an empty list of names');
    }
    if (contentWithout(book.now, listNow, 'definedName').trim() !== '') {
      problems.push('its list of names holds something besides names');
    }
  }
  return problems;
}

// ---- Which sheet is in front ------------------------------------------------------------------------------------------------------

const shows = (sheet: SheetInfo | undefined): boolean => sheet?.state === 'visible' && sheet.type === 'worksheet';

/**
 * The comparisons are by place in the present list, so this relies on the sheets having been found
 * to stand as they should.
 */
function frontProblems({ rail, now, front }: BookCheck, book: BookTexts): string[] {
  const [old, got] = [findTag(book.was, 'workbookView'), findTag(book.now, 'workbookView')];
  if (got === null) return old === null ? [] : ['its window settings went'];
  const problems: string[] = [];
  // A workbook that had no window settings may be given ones that say which sheet is in front and
  // which tab is first, and nothing more.
  if ((old === null ? '[]' : attrsBut(old, 'activeTab', 'firstSheet')) !== attrsBut(got, 'activeTab', 'firstSheet')) {
    problems.push('its window settings changed in more than which sheet is in front');
  }
  // Without the attribute the first sheet is in front.
  const active = numberAttr(got, 'activeTab') ?? 0;
  const summary = summariesMade(rail).at(-1);
  // The summary made last goes to the front, but not if its sheet has since been deleted or
  // hidden; the ordinary rule holds then.
  const made = summary === undefined ? -1 : now.findIndex(sheet => sheet.part === summary.part && shows(sheet));
  if (made >= 0) {
    if (active !== made) problems.push("the sheet in front is not the summary table's, made last");
  } else {
    // The sheet that was in front stays there while it is visible. If it went or was hidden, any
    // visible sheet of cells may take its place, not one in particular.
    const stays = now[front.activeWas]?.state === 'visible';
    // A chart's own sheet comes to the front where no sheet of cells shows.
    const comes = now.some(shows) ? shows(now[active]) : now[active]?.state === 'visible';
    const right = stays ? active === front.activeWas : comes;
    if (!right) problems.push('the sheet in front is not the one that was, where it now stands');
  }
  const [first, firstNow] = [attr(old, 'firstSheet'), attr(got, 'firstSheet')];
  const place = numberAttr(got, 'firstSheet');
  const given = first === null && firstNow !== null;
  // Three things are wrong: a first tab that was set and is lost, one that is not a place in the
  // list, and one newly given without need or pointing to a hidden sheet. With the first sheet
  // hidden and the second visible, a new value of 1 is right.
  const wrong =
    (first !== null && firstNow === null) ||
    (firstNow !== null && (place === null || !Number.isInteger(place) || place < 0 || place >= now.length)) ||
    (given && (now[0]?.state === 'visible' || now[place ?? -1]?.state !== 'visible'));
  if (wrong) problems.push('the first tab it shows is not a sheet');
  return problems;
}

// ---- The rest of the workbook part --------------------------------------------------------------------------------------------------

/** The list of PivotTables' caches loses those that went, and goes itself with the last of them. */
function cacheProblems({ before, gone }: BookCheck, { was, now }: BookTexts): string[] {
  // The relationships are those of the opened workbook, because a cache that went has lost its
  // entry in the saved one.
  const rels = readRels(before.book.pkg, before.book.workbookPart);
  const cachesIn = (text: string): readonly string[] =>
    elementsOf(text, 'pivotCaches').flatMap(({ start, end }) =>
      elementsOf(text, 'pivotCache', start, end).map(one => one.text),
    );
  const stays = (cache: string): boolean => {
    const tag = readTag(cache, 0);
    // An entry whose relationship is not found counts as one that stays, so it cannot vanish
    // unnoticed.
    const target = rels.get((tag && prefixedAttr(tag, 'id')) ?? '')?.target;
    return target === undefined || !gone.has(target);
  };
  const left = cachesIn(was).filter(stays);
  const listed = findTag(now, 'pivotCaches') !== null;
  // What stays must be the same text in the same order. Once the last cache went, an empty list
  // may not be left behind, unless it was empty before.
  return JSON.stringify(cachesIn(now)) === JSON.stringify(left) &&
    (left.length > 0 || !listed || cachesIn(was).length === 0)
    ? []
    : ['its PivotTables’ caches are not those that were, without the ones that went'];
}

function restProblems({ was, now }: BookTexts): string[] {
  // Asked of the opened text once and used for both sides, because the cut differs when the
  // settings are wholly new.
  const hadViews = findTag(was, 'bookViews') !== null;
  const rest = (text: string): string => {
    const cuts: Span[] = [];
    const sheets = findTag(text, 'sheets');
    // Just the content of the list is cut, so the attributes of its own tag are still compared.
    // The list of names is cut whole, since it may rightly go.
    if (sheets !== null) cuts.push([sheets.end, sheets.end + innerOf(text, sheets).length]);
    const names = findTag(text, 'definedNames');
    if (names !== null) cuts.push([names.start, endOf(text, names)]);
    // Its attributes were compared one by one. A workbook without any is given a list of one.
    for (const { start, end } of elementsOf(text, 'pivotCaches')) cuts.push([start, end]);
    const view = findTag(text, 'workbookView');
    const views = findTag(text, 'bookViews');
    // If the opened workbook had no such list, the added one is cut whole; otherwise just the
    // first window's tag, so further windows must be unchanged.
    if (views !== null && !hadViews) cuts.push([views.start, endOf(text, views)]);
    else if (view !== null) cuts.push([view.start, view.end]);
    // The mode of working things out and the workbook's lock are taken off both sides, so a change
    // to either is not reported as a change to the sheets.
    return withoutMode(sansBookLock(cutOut(text, cuts)));
  };
  return rest(was) === rest(now)
    ? []
    : ['the workbook part changed in more than its sheets, its names and which sheet is in front'];
}

// ---- The lists of parts, and of what the document holds ---------------------------------------------------------------------------------

function partListProblems({ before, after, claims, gone, fresh, now, map, deleted }: BookCheck): string[] {
  const problems: string[] = [];
  const say = (what: string, phrase: string | null): void =>
    void (phrase === null || problems.push(`${what}: ${phrase}`));
  const { workbookPart } = before.book;
  // Targets are resolved against the workbook part, which makes relative and absolute ones
  // comparable with part names. An external target is no part and gives null.
  const targetOf = (entry: string): string | null => {
    const tag = readTag(entry, 0);
    return attr(tag, 'TargetMode') === 'External' ? null : resolveTarget(workbookPart, attr(tag, 'Target') ?? '');
  };
  say(
    "the workbook's relationships",
    listProblem(relationshipsLeft(claims, before), relationshipsLeft(claims, after), {
      local: 'Relationship',
      isGone: entry => gone.has(targetOf(entry) ?? ''),
      // Just a worksheet's relationship can count as new here; for others null is returned, so
      // they are not matched with the fresh sheets.
      newPart: entry => (WORKSHEET_RELS.has(attr(readTag(entry, 0), 'Type') ?? '') ? targetOf(entry) : null),
      fresh,
    }),
  );
  // Read from the whole written part and not from what the claims leave, so an id shared with
  // another feature's entry is found too.
  const ids = findTags(after.text(relsFor(workbookPart)), 'Relationship').map(tag => attr(tag, 'Id'));
  if (new Set(ids).size !== ids.length) problems.push("two of the workbook's relationships share an id");

  const partOf = (entry: string): string => entryName(attr(readTag(entry, 0), 'PartName'));
  say(
    'the content types',
    listProblem(typesLeft(claims, before), typesLeft(claims, after), {
      local: 'Override',
      isGone: entry => gone.has(partOf(entry)),
      newPart: entry => (attr(readTag(entry, 0), 'ContentType') === WORKSHEET_TYPE ? partOf(entry) : null),
      fresh,
    }),
  );
  // The list of what the document holds can be compared just where it is there before and after.
  if (before.has(APP) && after.has(APP)) {
    const [was, is] = [stripped(claims, before, APP), stripped(claims, after, APP)];
    // Names go in as capitals, so that they can be matched whatever the case they are written in.
    const goneNames = new Set(deleted.map(({ name }) => name.toUpperCase()));
    say(APP, appProblem(was, is, { opened: before.book.sheets, sheets: now, map, gone: goneNames }));
  }
  return problems;
}

// ---- Charts and tables --------------------------------------------------------------------------------------------------------------------

/** Where a part names sheets, and whether what stands there now is what was, but for renamed sheets' names. */
type Naming = {
  /**
   * The spans found here are cut out before the rest of the part is compared, so whatever is not
   * found must stay exactly as it was.
   */
  readonly places: (text: string) => readonly Found[];
  /**
   * Told for one place at a time, with the opened text, the saved text and the renames.
   */
  readonly renamed: (was: string, now: string, map: RenameMap) => boolean;
};

const formulasNaming = (locals: readonly string[]): Naming => ({
  places: text => formulaTexts(text, locals),
  renamed: renamedFormula,
});

/** Which PivotTable a chart draws: "[Book.xlsx]Sheet!PivotTable1", with no quotation marks. */
const PIVOT_OF_CHART: Naming = {
  // The search is kept inside the pivotSource element, because name is a common tag and may mean
  // something else outside it.
  places: text => elementsOf(text, 'pivotSource').flatMap(({ start, end }) => formulaTexts(text, ['name'], start, end)),
  renamed: (was, now, map) => {
    const from = was.indexOf(']') + 1;
    const ends = Array.from(was.slice(from).matchAll(/!/g), ({ index }) => from + index);
    // The sheet's name ends at the last exclamation mark that gives a renamed sheet. In
    // "[Book.xlsx]Groß!!Pivot!1" the marks give Groß, Groß! and Groß!!Pivot; if Groß! was renamed
    // Roads, the second is taken and "[Book.xlsx]Roads!Pivot!1" is expected. With no match the
    // text must be unchanged.
    const end = ends.findLast(at => map.has(was.slice(from, at).toUpperCase())) ?? from;
    const sheet = was.slice(from, end);
    return now === was.slice(0, from) + (map.get(sheet.toUpperCase()) ?? sheet) + was.slice(end);
  },
};

/** The sheets of the lists that a PivotTable's cache is made of; one of another workbook keeps its name. */
const LISTS: Naming = {
  places: text =>
    ['worksheetSource', 'rangeSet'].flatMap(local =>
      findTags(text, local).flatMap(tag => {
        // A source with a relationship id is in another workbook. It is not listed as a place, so
        // its sheet name falls under the rest, where a rename of a like-named sheet here would be
        // reported.
        const span = prefixedAttr(tag, 'id') === null ? attributeSpan(text, tag, 'sheet') : null;
        return span === null ? [] : [{ start: span[0], end: span[1], text: attr(tag, 'sheet') ?? '' }];
      }),
    ),
  renamed: (was, now, map) => now === (map.get(was.toUpperCase()) ?? was),
};

const SHAPES: Naming = { places: linkTexts, renamed: renamedFormula };

/**
 * Looked up by content type. A chart has two kinds of places, its formulas and its PivotTable, and
 * both must hold; a part of a type not listed here is not looked at.
 */
const NAMINGS: ReadonlyMap<string | null, readonly Naming[]> = new Map<string | null, readonly Naming[]>([
  [CHART_TYPE, [formulasNaming(CHART_FORMULAS), PIVOT_OF_CHART]],
  [NEWER_CHART_TYPE, [formulasNaming(['f'])]],
  [TABLE_TYPE, [formulasNaming(['calculatedColumnFormula', 'totalsRowFormula'])]],
  [PIVOT_CACHE_TYPE, [LISTS]],
  ...Array.from(DRAWING_TYPES, type => [type, [SHAPES]] as const),
]);

/** Every chart and table, changed or not: one that still names a sheet by its old name reads nothing any more. */
function renameProblems({ map, before, after, typeOf, claims }: BookCheck): string[] {
  if (map.size === 0) return [];
  return after.names().flatMap(part => {
    // A part that was not there before has nothing to be compared with and is passed over.
    const namings = before.has(part) ? NAMINGS.get(typeOf(part)) : undefined;
    // Where things were put elsewhere, each is read back by itself.
    if (namings === undefined || (namings.includes(SHAPES) && claims.changes.has(part))) return [];
    const sideOf = (side: Side): { readonly named: readonly (readonly Found[])[]; readonly rest: string } => {
      const text = stripped(claims, side, part);
      const named = namings.map(({ places }) => places(text));
      // All places of all kinds are cut at once, so a name that one kind accounts for is not left
      // in the rest to fail for another.
      return { named, rest: cutOut(text, named.flat().map(spanOf)) };
    };
    const [old, got] = [sideOf(before), sideOf(after)];
    const same =
      old.rest === got.rest &&
      namings.every(({ renamed }, n) => {
        // Places are paired in order, so a place added or lost fails on the count before any text
        // is compared.
        const [was, now] = [old.named[n]!, got.named[n]!];
        return was.length === now.length && was.every(({ text }, at) => renamed(text, now[at]!.text, map));
      });
    return same ? [] : [`${part} changed in more than the names of renamed sheets, or still names one`];
  });
}

/**
 * The checks of the workbook's own parts run together under one entry, while a new sheet's content
 * is read back by a check of its own.
 */
export const sheetsReadBack: ReadBack = {
  kinds: ['sheet-order', 'sheet-name', 'sheet-add', 'sheet-delete', 'sheet-state'],
  book: sheetsProblems,
  newSheet: newSheetProblem,
};
