/**
 * Changes of the sheets themselves: hidden and shown, renamed, added, copied, moved and deleted. Each is one entry; the
 * replay writes what follows from it.
 *
 * Nothing here recalculates. A change that could alter a formula's answer, or that something in the workbook could not
 * follow, is refused in a sentence.
 */
import { decodeEntities, findTag, findTags } from '../read/tags.ts';
import { contentTypesOf, readRels, relsFor } from '../read/workbook.ts';
import { blankSheet, unselectTab, withoutOwnFormat } from '../write/place.ts';
import { renameInElements, sameName, sheetNameProblem } from '../write/sheetnames.ts';
import { mentions, showsCell, startUpper } from '../write/shiftgate.ts';
import { CHART_TYPE, CHARTEX_TYPE, TABLE_TYPE } from '../write/shiftparts.ts';
import { NO_SUCH_SHEET, NOT_WRITTEN_BACK } from './checks.ts';
import { inFrame } from './frame.ts';
import { addedEntries, addedEntry, naturalOrder, orderNow, sheetInfo, sheetsNow } from './identity.ts';
import { recalculation } from './recalc.ts';
import {
  allFormulas,
  formulaNames,
  namesSheet,
  readerProblem,
  runChanged,
  showsNaming,
  typedAt,
  typedNaming,
  whereOf,
} from './sheetsindex.ts';
import {
  addOriginal,
  drop,
  inOrder,
  keep,
  kept,
  nextId,
  original,
  put,
  putBack,
  readOnlyProblem,
  reframe,
  refuse,
  stands,
  standsOn,
} from './state.ts';
import type {
  Accepted,
  RailFeature,
  RailKind,
  RailResult,
  RailState,
  Refusal,
  SheetAddEntry,
  SheetInfo,
  SheetKey,
} from './types.ts';
import { removeSheetAdded, settleOrder } from './undo.ts';
import { sheetRef } from './words.ts';

const accepted = (entry: Accepted['entry'], removed = false): Accepted => ({ ok: true, entry, removed });

// ---- Whether the sheets can be changed at all -------------------------------------------------------------------------------

export const NAMES_CHANGED =
  'Names were changed since this workbook was saved. Save it first, then change its rows, columns or sheets.';
const SUMMARY_MADE =
  'A summary table was made in this workbook since it was opened. Changing its sheets beside it is not built yet: close the workbook and open it again first.';
const TABS_LOCKED = "This workbook's tabs are locked. Unlock them first (Save tab).";

/** What in the package cannot follow a change of the sheets; the first two not when one is added. */
const NOT_FOLLOWED: readonly { readonly part: RegExp; readonly add: boolean; readonly why: string }[] = [
  {
    part: /^xl\/(?:pivotTables|pivotCache)\//,
    add: false,
    why: 'This workbook has a PivotTable. Changing its sheets with one in it is not built yet.',
  },
  {
    part: /^xl\/(?:slicers|slicerCaches|timelines|timelineCaches)\//,
    add: true,
    why: 'This workbook has a slicer or a timeline. Changing its sheets with one in it is not built yet.',
  },
  {
    part: /^xl\/(?:connections\.xml$|queryTables\/)/,
    add: true,
    why: 'This workbook takes data from a connection. Changing its sheets is not built for that yet.',
  },
  {
    part: /^xl\/ctrlProps\//,
    add: true,
    why: 'This workbook has form controls, which can read cells by name. Changing its sheets with them in it is not built yet.',
  },
];

function sheetsProblem(rail: RailState, adding = false): string | null {
  const { pkg, workbookPart } = rail.book;
  const early =
    readOnlyProblem(rail) ??
    (stands(rail, 'name') ? NAMES_CHANGED : null) ??
    (!adding && stands(rail, 'summary') ? SUMMARY_MADE : null) ??
    (rail.ask.bookLockNow(rail).on ? TABS_LOCKED : null);
  if (early) return early;
  for (const name of pkg.names()) {
    const found = NOT_FOLLOWED.find(({ part, add }) => (add || !adding) && part.test(name));
    if (found) return found.why;
  }
  const lists = [workbookPart, relsFor(workbookPart), '[Content_Types].xml', 'docProps/app.xml'];
  return lists.every(part => !pkg.has(part) || original(rail, part).roundTrips)
    ? null
    : "This workbook's list of sheets is stored in a way this app cannot write back exactly as it was, so its sheets are left as they are.";
}

// ---- Hidden and shown -------------------------------------------------------------------------------------------------------

export function sheetState(rail: RailState, key: SheetKey, state: string): RailResult {
  const early = readOnlyProblem(rail) ?? (stands(rail, 'name') ? NAMES_CHANGED : null);
  if (early) return refuse(early);
  const info = sheetInfo(rail, key);
  if (!info) return refuse(NO_SUCH_SHEET);
  if (state !== 'hidden' && state !== 'visible') throw new Error(`rail: no such sheet state: ${state}`);
  if (info.state === 'veryHidden') {
    return refuse(`"${info.name}" is hidden so that only Excel's own code can show it. It is left as it is.`);
  }
  if (rail.ask.bookLockNow(rail).on) return refuse(TABS_LOCKED);
  if (info.state === state) return accepted(null);
  if (state === 'hidden' && sheetsNow(rail).filter(sheet => sheet.state === 'visible').length <= 1) {
    return refuse('A workbook keeps at least one sheet showing, so this one stays.');
  }
  const opened = info.orig === null ? 'visible' : (rail.book.sheets[info.orig]?.state ?? 'visible');
  if (state === opened) return accepted(null, drop(rail, `ss:${key}`) !== null);
  const entry = {
    id: nextId(rail),
    kind: 'sheet-state',
    sheet: key,
    part: info.part,
    state,
    ref: info.name,
  } as const;
  put(rail, entry);
  return accepted(entry);
}

// ---- Renamed ----------------------------------------------------------------------------------------------------------------

export function renameSheet(rail: RailState, key: SheetKey, name: string): RailResult {
  const info = sheetInfo(rail, key);
  if (!info) return refuse(NO_SUCH_SHEET);
  const others = sheetsNow(rail).filter(sheet => sheet.key !== key);
  const problem =
    sheetsProblem(rail) ??
    sheetNameProblem(
      name,
      others.map(sheet => sheet.name),
    );
  if (problem) return refuse(problem);
  if (name === info.name) return accepted(null);
  const reader = readerProblem(rail, 'rename') ?? wantedProblem(rail, name);
  if (reader) return refuse(reader);

  const added = addedEntry(rail, key);
  if (added) {
    // Taking the new name back gives the former one; the sheet and what was typed on it stay.
    const entry = { ...added, id: nextId(rail), name, ref: name, under: added };
    put(rail, entry);
    return accepted(entry);
  }
  const opened = rail.book.sheets[Number(key)]!;
  if (name === opened.name) return accepted(null, drop(rail, `sn:${key}`) !== null);
  const stays = renameProblem(rail, opened.name);
  if (stays) return refuse(stays);
  const entry = {
    id: nextId(rail),
    kind: 'sheet-name',
    sheet: key,
    part: opened.part ?? '',
    from: opened.name,
    to: name,
    ref: name,
  } as const;
  put(rail, entry);
  return accepted(entry);
}

/** A formula may name a sheet that the workbook does not have: no sheet may take that name. */
function wantedProblem(rail: RailState, name: string): string | null {
  if (rail.book.sheets.some(sheet => sameName(sheet.name, name))) return null;
  const formula = allFormulas(rail).find(one => mentions(one.text, name) && formulaNames(one, name));
  return formula
    ? `The formula in ${whereOf(rail, formula)} names a sheet called "${name}", which is not in this workbook. A sheet given that name would change what it reads. Choose another name.`
    : null;
}

/** What would go on naming the sheet as it was opened. */
function renameProblem(rail: RailState, was: string): string | null {
  const { pkg, sheets } = rail.book;
  const unread = allFormulas(rail).find(one => mentions(one.text, was) && one.parsed.bad);
  if (unread) {
    return `The formula in ${whereOf(rail, unread)} is written in a way this app cannot read, and may name "${was}", so the sheet keeps its name.`;
  }
  if (pkg.names().some(name => showsCell(pkg, name))) {
    return 'A shape in this workbook shows the text of a cell, by name. Renaming sheets with one is not built yet.';
  }
  const showing = showsNaming(rail, was);
  if (showing) {
    return `The formula in ${whereOf(rail, showing)} uses FORMULATEXT, which shows a formula as it is written. Renaming a sheet could change its answer, and this app does not recalculate it. Rename sheets in this workbook in Excel.`;
  }
  const typeOf = contentTypesOf(pkg);
  const elsewhere = mentionedElsewhere(rail, was, typeOf);
  if (elsewhere !== null) {
    return `${partWords(elsewhere, typeOf(elsewhere))} may name "${was}", and this app does not change it, so the sheet keeps its name.`;
  }
  const written = [
    ...sheets.flatMap(({ part, type }) => (type === 'worksheet' && part !== null ? [part] : [])),
    ...pkg.names().filter(name => [CHART_TYPE, TABLE_TYPE].includes(typeOf(name) ?? '')),
  ];
  return written.every(part => original(rail, part).roundTrips || !mentionsIn(original(rail, part).text, was))
    ? null
    : `Part of this workbook that names "${was}" is stored in a way this app cannot write back exactly as it was, so the sheet keeps its name.`;
}

/** Markup spells some letters of a name otherwise. */
const mentionsIn = (markup: string, name: string): boolean =>
  mentions(markup, name) || (/[&<>"']/.test(name) && mentions(decodeEntities(markup), name));

/** Parts that cannot hold a sheet's name that a rename would leave stale. */
const RENAME_SAFE =
  /^(?:docProps|customXml|xl\/theme|xl\/(?:threadedComments|persons|externalLinks|richData|namedSheetViews|printerSettings|media))\/|^xl\/(?:sharedStrings|styles|calcChain|metadata)\.xml$|^xl\/charts\/(?:style|colors)\d+\.xml$|^xl\/comments\d*\.xml$|^xl\/drawings\/drawing\d+\.xml$/;

/** The first part that may name a sheet and that a rename does not write. */
function mentionedElsewhere(rail: RailState, name: string, typeOf: (part: string) => string | null): string | null {
  const { pkg, sheets, workbookPart } = rail.book;
  const written = new Set([workbookPart, '[Content_Types].xml', ...sheets.flatMap(sheet => sheet.part ?? [])]);
  const found = pkg.names().find(part => {
    if (written.has(part) || RENAME_SAFE.test(part) || part.includes('_rels/') || !/\.(?:xml|vml)$/i.test(part)) {
      return false;
    }
    if ([CHART_TYPE, TABLE_TYPE].includes(typeOf(part) ?? '')) return false;
    const { text } = original(rail, part);
    if (!/\.vml$/i.test(part)) return mentionsIn(text, name);
    // Of an old-style drawing only the formulas of its controls count.
    const formulas = [...text.matchAll(/<x:Fmla\w*[^>]*>([^<]*)</g)].map(([, formula]) => formula);
    return mentionsIn(formulas.join('\n'), name);
  });
  return found ?? null;
}

function partWords(part: string, type: string | null): string {
  if (type === CHARTEX_TYPE) return 'A chart of a newer kind (a waterfall, a treemap or the like)';
  if (/\.vml$/i.test(part)) return 'An old-style control';
  return /webextension/i.test(part) ? 'An add-in' : `A part of this workbook (${part})`;
}

// ---- Added and copied -------------------------------------------------------------------------------------------------------

/** Every name that a sheet has, had as opened, or was given when it was added. */
const takenNames = (rail: RailState): readonly string[] => [
  ...sheetsNow(rail).map(sheet => sheet.name),
  ...rail.book.sheets.map(sheet => sheet.name),
  ...addedEntries(rail).map(entry => entry.born),
];

/** "Sheet4": a name that no sheet has and no formula mentions. */
function freshName(rail: RailState): string {
  const taken = takenNames(rail);
  const formulas = allFormulas(rail).filter(({ text }) => /sheet/i.test(text));
  for (let n = 1; ; n++) {
    const name = `Sheet${n}`;
    if (!taken.some(other => sameName(other, name)) && !formulas.some(({ text }) => mentions(text, name))) return name;
  }
}

type Place = Pick<SheetAddEntry, 'sheet' | 'part' | 'sheetId' | 'rid' | 'after'>;

/** The places given to sheets added here: one that was taken away may be brought back, and has its place then. */
const placesGiven = kept([], (): Place[] => []);

/** Where a new sheet is kept: its key, part and numbers, none of them ever used. */
function newPlace(rail: RailState, after: SheetKey | null): Place {
  const { pkg, sheets } = rail.book;
  const added = placesGiven(rail);
  // A package knows its parts whatever their case.
  const parts = new Set([...pkg.names(), ...added.map(entry => entry.part)].map(part => part.toLowerCase()));
  const rids = new Set([...rail.rels.keys(), ...added.map(entry => entry.rid)]);
  let n = 1;
  while (parts.has(`xl/worksheets/sheet${n}.xml`)) n++;
  let rid = 1;
  while (rids.has(`rId${rid}`)) rid++;
  const ids = [...sheets, ...added].map(sheet => sheet.sheetId ?? 0);
  const place: Place = {
    sheet: nextKey(rail),
    part: `xl/worksheets/sheet${n}.xml`,
    sheetId: Math.max(0, ...ids) + 1,
    rid: `rId${rid}`,
    after,
  };
  added.push(place);
  return place;
}

const nextKey = (rail: RailState): SheetKey => `n${rail.newSheets + 1}`;

/** The order with one more sheet, first or straight after another. */
function orderWith(rail: RailState, key: SheetKey, after: SheetKey | null): readonly SheetKey[] {
  const order = orderNow(rail);
  return order.toSpliced(after === null ? 0 : order.indexOf(after) + 1, 0, key);
}

function putSheet(rail: RailState, place: Place, name: string, text: string, copyOf?: number): AddedSheetResult {
  rail.newSheets++;
  addOriginal(rail, place.part, text);
  const entry: SheetAddEntry = {
    ...place,
    id: nextId(rail),
    kind: 'sheet-add',
    name,
    born: name,
    ref: name,
    ...(copyOf === undefined ? {} : { copyOf }),
  };
  put(rail, entry);
  reframe(rail);
  settleOrder(rail);
  return { ...accepted(entry), key: place.sheet };
}

export type AddedSheetResult = Refusal | (Accepted & { readonly key: SheetKey });

/** A blank sheet in the form of the first that can give it; one with groups or widths of its own only where none has not. */
function blankLike(rail: RailState): string | null {
  const texts = rail.book.sheets.flatMap(({ type, part }) =>
    type === 'worksheet' && part !== null && original(rail, part).roundTrips ? [original(rail, part).text] : [],
  );
  for (const text of texts) {
    const blank = blankSheet(text);
    if (blank !== null) return blank;
  }
  for (const text of texts) {
    const blank = blankSheet(withoutOwnFormat(text));
    if (blank !== null) return blank;
  }
  return null;
}

export function addSheet(rail: RailState, after: SheetKey | null): AddedSheetResult {
  const problem = sheetsProblem(rail, true);
  if (problem) return refuse(problem);
  if (after !== null && !orderNow(rail).includes(after)) return refuse(NO_SUCH_SHEET);
  const reader = readerProblem(rail, 'add');
  if (reader) return refuse(reader);
  const blank = blankLike(rail);
  if (blank === null) {
    return refuse(
      "This workbook's sheets are laid out in a way a new sheet could not share, so no sheet can be added here yet.",
    );
  }
  const run = runChanged(rail, orderWith(rail, nextKey(rail), after));
  if (run) {
    return refuse(`${run}, and a new sheet there would join it — its answer would change. Add the sheet elsewhere.`);
  }
  return putSheet(rail, newPlace(rail, after), freshName(rail), blank);
}

export function copySheet(rail: RailState, key: SheetKey, after: SheetKey | null): AddedSheetResult {
  const early = sheetsProblem(rail, true);
  if (early) return refuse(early);
  const info = sheetInfo(rail, key);
  if (!info) return refuse(NO_SUCH_SHEET);
  const problem = copyProblem(rail, info) ?? readerProblem(rail, 'copy');
  if (problem) return refuse(problem);
  if (after !== null && !orderNow(rail).includes(after)) return refuse(NO_SUCH_SHEET);
  const run = runChanged(rail, orderWith(rail, nextKey(rail), after));
  if (run) {
    return refuse(`${run}, and a copy there would join it — its answer would change. Put the copy elsewhere.`);
  }
  const name = copyName(rail, info.name);
  if (name.length > 31) {
    return refuse(
      `A copy of "${info.name}" would be named "${name}", longer than a sheet's name may be. Give the sheet a shorter name first.`,
    );
  }
  const opened = rail.book.sheets[Number(key)]!;
  const text = copyText(original(rail, info.part!).text, opened.name, name);
  return putSheet(rail, newPlace(rail, after), name, text, opened.index);
}

function copyProblem(rail: RailState, { key, name, part, type, added }: SheetInfo): string | null {
  const { pkg, workbookPart } = rail.book;
  if (type !== 'worksheet' || part === null) return `"${name}" is not a sheet of cells. Copying it is not built yet.`;
  if (added) {
    return `"${name}" was added here. Copying a sheet added here is not built yet: save the workbook first.`;
  }
  if (!original(rail, part).roundTrips) return NOT_WRITTEN_BACK;
  if ([...rail.entries.values()].some(entry => entry.part === part)) {
    return `There are changes standing on "${name}". Save the workbook first, then copy the sheet.`;
  }
  // A copy is made from the sheet as opened, whose formulas then read the cells where they were.
  if (inFrame(rail, part)) {
    return `Rows or columns that "${name}" reads were put in or taken out since this workbook was saved. Save it first, then copy the sheet.`;
  }
  if (readRels(pkg, part).size > 0) {
    return `"${name}" has something kept beside its cells — a picture, a note, a link, a table or its printer settings. Copying a sheet with one is not built yet.`;
  }
  if (findTag(original(rail, part).text, 'hyperlinks')) {
    return `"${name}" has links. Copying a sheet with them is not built yet.`;
  }
  const names = findTags(original(rail, workbookPart).text, 'definedName');
  return names.some(tag => tag.attrs.has('localSheetId') && Number(tag.attrs.get('localSheetId')) === key)
    ? `"${name}" has names of its own (a print area, say). Copying a sheet with them is not built yet.`
    : null;
}

function copyName(rail: RailState, name: string): string {
  const stem = name.replace(/\s\(\d+\)$/, '');
  const taken = takenNames(rail);
  let n = 2;
  while (taken.some(other => sameName(other, `${stem} (${n})`))) n++;
  return `${stem} (${n})`;
}

/** The sheet's text with what is its own made the copy's: what it calls itself, its identifiers, the tab in front. */
function copyText(text: string, was: string, name: string): string {
  const renamed = renameInElements(
    unselectTab(text),
    ['f', 'formula', 'formula1', 'formula2'],
    new Map([[was.toUpperCase(), name]]),
  ).text;
  return renamed.replace(
    /(\sxr:uid\s*=\s*["'])\{[\da-f-]{36}\}/gi,
    (_, before: string) => `${before}{${crypto.randomUUID().toUpperCase()}}`,
  );
}

/** For a copy's part: the part it copies, that sheet's name as opened, and the copy's first name. */
export function copyOf(
  rail: RailState,
  part: string,
): { readonly part: string; readonly written: string; readonly born: string } | null {
  const entry = addedEntries(rail).find(one => one.part === part);
  const opened = entry?.copyOf === undefined ? undefined : rail.book.sheets[entry.copyOf];
  return entry && opened?.part ? { part: opened.part, written: opened.name, born: entry.born } : null;
}

// ---- Moved ------------------------------------------------------------------------------------------------------------------

export function moveSheet(rail: RailState, key: SheetKey, to: number): RailResult {
  const early = sheetsProblem(rail);
  if (early) return refuse(early);
  const others = orderNow(rail).filter(other => other !== key);
  if (others.length === orderNow(rail).length) return refuse(NO_SUCH_SHEET);
  const reader = readerProblem(rail, 'move');
  if (reader) return refuse(reader);
  const order = others.toSpliced(Math.min(Math.max(0, Math.trunc(to)), others.length), 0, key);
  const run = runChanged(rail, order);
  if (run) return refuse(`${run}, which would hold other sheets after the move — its answer would change.`);
  if (order.every((one, at) => one === naturalOrder(rail)[at])) return accepted(null, drop(rail, 'so') !== null);
  const entry = { id: nextId(rail), kind: 'sheet-order', sheet: null, part: null, order, ref: '' } as const;
  put(rail, entry);
  return accepted(entry);
}

// ---- Deleted ----------------------------------------------------------------------------------------------------------------

/** Changes of what a sheet holds; a sheet they stand on is not deleted. */
const HOLDS: readonly RailKind[] = [
  'value',
  'format',
  'width',
  'clear',
  'shift',
  'paste',
  'link',
  'note',
  'thread',
  'thing',
];

const BESIDE_CELLS = new Map([
  ['drawing', 'a chart or picture'],
  ['vmlDrawing', 'a note or control'],
  ['comments', 'a note'],
  ['table', 'a table'],
  ['pivotTable', 'a PivotTable'],
  ['control', 'a control'],
  ['oleObject', 'an embedded object'],
  ['image', 'a picture'],
]);

export function deleteSheet(rail: RailState, key: SheetKey): RailResult {
  const info = sheetInfo(rail, key);
  if (!info) return refuse(NO_SUCH_SHEET);
  const { name, part } = info;
  const early = sheetsProblem(rail);
  if (early) return refuse(early);
  if (!sheetsNow(rail).some(sheet => sheet.key !== key && sheet.state === 'visible')) {
    return refuse('A workbook needs at least one sheet showing, and this is the last one.');
  }
  if (info.added) {
    const reader = addedReader(rail, info);
    if (reader) return refuse(`${reader.words} reads "${name}", so the sheet is left as it is. ${reader.first}`);
    const before = keep(rail);
    removeSheetAdded(rail, part!);
    reframe(rail);
    settleOrder(rail);
    const worked = recalculation(rail);
    if (worked.ok) return accepted(null, true);
    putBack(rail, before);
    return refuse(`${worked.why}. So the sheet is left as it is.`);
  }
  if (part !== null && standsOn(rail, part, ...HOLDS)) {
    return refuse(`There are changes standing on "${name}". Undo them first, then delete the sheet.`);
  }
  const refers = referenceTo(rail, Number(key));
  const problem =
    readerProblem(rail, 'delete') ??
    (refers && `${startUpper(refers)} refers to "${name}", so the sheet is left as it is.`) ??
    (part === null ? null : besideProblem(rail, part, name));
  if (problem) return refuse(problem);
  const run = runChanged(
    rail,
    orderNow(rail).filter(other => other !== key),
    key,
  );
  if (run) return refuse(`${run}, which includes "${name}" — its answer would change.`);
  const entry = { id: nextId(rail), kind: 'sheet-delete', sheet: key, part, name, ref: name } as const;
  put(rail, entry);
  settleOrder(rail);
  return accepted(entry);
}

/** What stands beside the sheet's cells and could not go with it. */
function besideProblem(rail: RailState, part: string, name: string): string | null {
  const { pkg } = rail.book;
  for (const { type, target, external } of readRels(pkg, part).values()) {
    const kind = type.split('/').at(-1) ?? '';
    if (kind === 'hyperlink' && external) continue;
    if (kind === 'printerSettings') {
      if (!sharedTarget(rail, part, target)) continue;
      return `"${name}" shares its printer settings with another sheet. Deleting it is not built for that yet.`;
    }
    return `"${name}" has ${BESIDE_CELLS.get(kind) ?? 'something'} on it. Deleting a sheet with one is not built yet.`;
  }
  return null;
}

const sharedTarget = (rail: RailState, part: string, target: string): boolean => {
  const { pkg } = rail.book;
  return pkg
    .names()
    .some(
      other =>
        other !== part &&
        pkg.has(relsFor(other)) &&
        [...readRels(pkg, other).values()].some(rel => !rel.external && rel.target === target),
    );
};

/** What refers to a sheet of the file, in words. */
function referenceTo(rail: RailState, index: number): string | null {
  const { name, part } = rail.book.sheets[index]!;
  const typed = typedNaming(rail, name, part);
  if (typed) return `the formula typed in ${typedAt(rail, typed, sheetInfo(rail, typed.sheet)?.name)}`;
  const rule = ruleNaming(rail, name, part);
  if (rule) return `the rule made on "${rule}"`;
  const formula = allFormulas(rail).find(one => {
    const { where, text } = one;
    if (where.kind === 'sheet' && where.sheet === index) return false;
    if (where.kind === 'name' && where.local === index) return false;
    return mentions(text, name) && (one.parsed.bad || formulaNames(one, name));
  });
  if (formula) return whereOf(rail, formula);
  for (const sheet of sheetsNow(rail)) {
    if (sheet.part === null || sheet.part === part || sheet.type !== 'worksheet') continue;
    const link = rail.ask.linksNow(rail, sheet.part).find(({ location }) => location && namesSheet(location, name));
    const linking = sheet.orig === null ? sheet.name : rail.book.sheets[sheet.orig]!.name;
    if (link) return `the link in ${sheetRef(linking)}!${link.ref}`;
  }
  return null;
}

/** The name of a sheet on which an entry rule made here reads a sheet by its name. */
export function ruleNaming(rail: RailState, name: string, except: string | null): string | null {
  const entry = inOrder(rail, 'rules').find(
    ({ part, rules }) =>
      part !== except &&
      rules.some(({ formula1, formula2 }) =>
        [formula1, formula2].some(text => text !== null && namesSheet(text, name)),
      ),
  );
  return entry ? (sheetInfo(rail, entry.sheet)?.name ?? '') : null;
}

/** What was made here and reads a sheet that was added here, by the name the sheet was given then. */
function addedReader(
  rail: RailState,
  { born, part }: Pick<SheetInfo, 'born' | 'part'>,
): { readonly words: string; readonly first: string } | null {
  if (born === null) return null;
  const typed = typedNaming(rail, born, part);
  if (typed) {
    const at = typedAt(rail, typed, sheetInfo(rail, typed.sheet)?.name);
    return { words: `The formula typed in ${at}`, first: 'Change that formula first.' };
  }
  const rule = ruleNaming(rail, born, part);
  return rule === null ? null : { words: `The rule made on "${rule}"`, first: 'Change that rule first.' };
}

// ---- Taken back ---------------------------------------------------------------------------------------------------------------

/** The sheet would have a name again that another one has now. */
function nameTaken(rail: RailState, key: SheetKey, name: string): string | null {
  const other = sheetsNow(rail).find(sheet => sheet.key !== key && sameName(sheet.name, name));
  return other ? `A sheet called "${other.name}" is there now. Rename it first, then take this back.` : null;
}

export const sheetsFeature: RailFeature = {
  undoProblem: {
    'sheet-add': (rail, entry) => {
      if (entry.under) return nameTaken(rail, entry.sheet, (entry.under as SheetAddEntry).name);
      const info = sheetInfo(rail, entry.sheet);
      const reader = addedReader(rail, { born: entry.born, part: entry.part });
      if (!reader) return null;
      return `${reader.words} reads "${info?.name ?? entry.name}". ${reader.first.replace(/\.$/, ', then take this back.')}`;
    },
    'sheet-delete': (rail, { sheet, name }) => nameTaken(rail, sheet, name),
    'sheet-name': (rail, { sheet, from }) => nameTaken(rail, sheet, from),
  },
};

export const sheetsMembers = (rail: RailState) => ({
  sheetState: (key: SheetKey, state: string) => sheetState(rail, key, state),
  renameSheet: (key: SheetKey, name: string) => renameSheet(rail, key, name),
  addSheet: (after: SheetKey | null) => addSheet(rail, after),
  copySheet: (key: SheetKey, after: SheetKey | null) => copySheet(rail, key, after),
  moveSheet: (key: SheetKey, to: number) => moveSheet(rail, key, to),
  deleteSheet: (key: SheetKey) => deleteSheet(rail, key),
  copyOf: (part: string) => copyOf(rail, part),
});
