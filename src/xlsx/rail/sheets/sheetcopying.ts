/**
 * Sheets copied, as Excel's Move or Copy makes a copy. A copy begins with the text that its sheet began with, and every
 * change that stands on the sheet stands on the copy too, with rows and columns put in or taken out. So both are written
 * alike, and from then on each goes its own way.
 *
 * The changes belong to the copy: they go with it, and no list shows them.
 */

import { findTag, findTags } from '../../read/tags.ts';
import type { TagRecord } from '../../read/types.ts';
import { placedFormulas, sharedProblem } from '../../write/formulaelements.ts';
import { withOwnFormulas } from '../../write/movedformulas.ts';
import { unselectTab } from '../../write/place.ts';
import { LONGEST_NAME, renameInElements, renameInFormula, sameName } from '../../write/sheetnames.ts';
import { withElement } from '../../write/sheetxml.ts';
import { afterCells } from '../../write/shiftaround.ts';
import { SHEET_FORMULAS } from '../../write/shiftparts.ts';
import { tagWithAttr } from '../../write/splice.ts';
import { renameTables, renameTablesIn, type TableNames } from '../../write/tablenames.ts';
import type { RenameMap } from '../../write/types.ts';
import { areaRef } from '../areas.ts';
import { NO_SUCH_SHEET, NOT_WRITTEN_BACK } from '../checks.ts';
import { linksOn } from '../features/links.ts';
import { notesSet, setNote } from '../features/notes.ts';
import { paperNow } from '../features/paper.ts';
import { siftNow } from '../features/siftedrows.ts';
import { copyThreads } from '../features/threads.ts';
import { openedSheetOf } from '../frame.ts';
import { addedEntries, addedEntry, orderNow, sheetInfo, sheetsNow, targetOf } from '../identity.ts';
import { recalculation } from '../recalc.ts';
import { damageProblem } from '../replay/damaged.ts';
import { ownRun, readerProblem, runChanged } from '../sheetsindex.ts';
import { copy, nextId, original, put, putBack, putValues, refused, standing } from '../state.ts';
import type { CopiedSheet, SheetAddEntry, SheetKey, ValueEntry } from '../types/entries.ts';
import type { RailState, SheetInfo } from '../types/state.ts';
import { besideUnwritten, copyBeside, type FreshIds, freshIds, twinTables, uncopiedOn } from './besidecopying.ts';
import { copiedEntries } from './copied.ts';
import { copyNames, namesToCopy } from './namescopying.ts';
import { type AddedSheetResult, newPlace, nextKey, orderWith, putSheet, takenNames } from './sheetadding.ts';
import { accepted, sheetsProblem } from './sheetgate.ts';

/** `newId` makes the identifiers that the copy has of its own. */
export function copySheet(
  rail: RailState,
  key: SheetKey,
  after: SheetKey | null,
  newId: () => string = () => crypto.randomUUID(),
): AddedSheetResult {
  const early = sheetsProblem(rail);
  if (early) return refused(early);
  const info = sheetInfo(rail, key);
  if (!info) return refused(NO_SUCH_SHEET);
  const problem = copyProblem(rail, info) ?? readerProblem(rail, 'copy');
  if (problem) return refused(problem);
  if (after !== null && !orderNow(rail).includes(after)) return refused(NO_SUCH_SHEET);
  const run = runChanged(rail, orderWith(rail, nextKey(rail), after));
  if (run) {
    return refused(`${run}, and a copy there would join it — its answer would change. Put the copy elsewhere.`);
  }
  const own = ownRun(rail, key, targetOf(rail, key).name);
  if (own) {
    return refused(`${own}, and which sheets a copy of it would add up is not known here. Copy the sheet in Excel.`);
  }
  const name = copyName(rail, info.name);

  const { name: written, part } = targetOf(rail, key);
  const tables = twinTables(rail, part);
  const names = namesToCopy(rail, key, { written, tables: tables.names });
  if (!names.ok) return refused(nameSaid(info.name, names.name));

  const before = copy(rail);
  const place = newPlace(rail, after);
  const fresh = freshIds(newId);
  const sheets = new Map([[written.toUpperCase(), name]]);
  const text = withOwnCode(rail, copyText(aloneText(rail, part), sheets, tables.names, newId));
  const beside = copyBeside(rail, part, place.part, { sheets }, tables, fresh);
  const copyOf = { name: info.name, opened: beganWith(rail, key), beside };
  const entry = putSheet(rail, place, { name, text, copyOf });
  const formulaOf = (formula: string): string => renameTables(renameInFormula(formula, sheets).text, tables.names);
  copyChanges(rail, key, entry, formulaOf, fresh);
  copyNames(rail, names.names, entry, formulaOf);
  const worked = recalculation(rail);
  if (worked.ok) return { ...accepted(entry), key: entry.sheet };
  putBack(rail, before);
  return refused(`${worked.why}. So the sheet is not copied.`);
}

// ---- Whether it can be ------------------------------------------------------------------------------------------------------

const besideSaid = (name: string, what: string): string =>
  `"${name}" has ${what} on it. Copying such a sheet is not built yet.`;
const linksSaid = (name: string): string =>
  `"${name}" has a link on several blocks of cells at once. Copying a sheet with one is not built yet.`;
const sharedSaid = (name: string, ref: string): string =>
  `The formula in ${ref} of "${name}" is shared in a way this app cannot read. Copy the sheet in Excel.`;
const nameSaid = (sheet: string, name: string): string =>
  `The name ${name} reads more than cells of "${sheet}", so what it would mean on a copy is not known here. Copy the sheet in Excel.`;

function copyProblem(rail: RailState, { name, part, type }: SheetInfo): string | null {
  if (type !== 'worksheet' || part === null) return `"${name}" is not a sheet of cells. Copying it is not built yet.`;
  if (!original(rail, part).roundTrips) return NOT_WRITTEN_BACK;
  const damage = damageProblem(rail, part);
  if (damage) return damage;
  const odd = sharedProblem(placedFormulas(openedSheetOf(rail, part)));
  if (odd) return sharedSaid(name, odd.ref);
  const beside = uncopiedOn(rail, part) ?? (rail.ask.summaryOn(rail, part) ? 'a PivotTable' : null);
  if (beside) return besideSaid(name, beside);
  if (rail.ask.linksNow(rail, part).some(({ area }) => area === null)) return linksSaid(name);
  return besideUnwritten(rail, part);
}

// ---- The copy ------------------------------------------------------------------------------------------------------------------

/** The name with a number after it, which what is too long of the name gives way to. */
function copyName(rail: RailState, name: string): string {
  const stem = name.replace(/\s\(\d+\)$/, '');
  const taken = takenNames(rail);
  for (let n = 2; ; n++) {
    const number = ` (${n})`;
    // Half a character would be none.
    const short = stem.slice(0, LONGEST_NAME - number.length).replace(/[\uD800-\uDBFF]$|\s+$/, '');
    if (!taken.some(other => sameName(other, short + number))) return short + number;
  }
}

/** The sheet's text with no formula shared among cells: each of the copy's may be typed over. */
function aloneText(rail: RailState, part: string): string {
  const sheet = openedSheetOf(rail, part);
  return withOwnFormulas(sheet.text, placedFormulas(sheet));
}

/**
 * The sheet's text with what is its own made the copy's: what it calls itself, its identifiers, the tab in front. What the
 * driver of one printer keeps of its own stays with the sheet; the paper, its margins and its scale are the copy's too.
 */
function copyText(text: string, sheets: RenameMap, tables: TableNames, newId: () => string): string {
  const own = withElement(withoutPrinters(unselectTab(text)), 'hyperlinks', null);
  const renamed = renameTablesIn(renameInElements(own, SHEET_FORMULAS, sheets).text, SHEET_FORMULAS, tables);
  return renamed.replace(
    /(\sxr:uid\s*=\s*["'])\{[\da-f-]{36}\}/gi,
    (_, before: string) => `${before}{${newId().toUpperCase()}}`,
  );
}

function withoutPrinters(text: string): string {
  const from = afterCells(text);
  return findTags(text, 'pageSetup', from).reduceRight((left, { start, end, attrs }) => {
    const id = [...attrs.keys()].find(key => key.endsWith(':id'));
    return id === undefined
      ? left
      : left.slice(0, start) + tagWithAttr(left.slice(start, end), id, null, []) + left.slice(end);
  }, text);
}

/** By what macros know a sheet. */
const codeTag = (text: string): TagRecord | null => {
  const tag = findTag(text, 'sheetPr', 0, afterCells(text));
  return tag?.attrs.get('codeName') ? tag : null;
};

/** The copy's text with a code name of its own, where its sheet has one: Excel numbers them on. */
function withOwnCode(rail: RailState, text: string): string {
  const tag = codeTag(text);
  if (tag === null) return text;
  // A deleted sheet may come back.
  const all = [...rail.book.sheets, ...sheetsNow(rail), ...standing(rail, 'sheet-delete')];
  const taken = new Set(
    all.map(({ part }) => {
      const code = part === null ? null : codeTag(original(rail, part).text);
      return code?.attrs.get('codeName')?.toLowerCase();
    }),
  );
  let n = 1;
  while (taken.has(`sheet${n}`)) n++;
  return (
    text.slice(0, tag.start) +
    tagWithAttr(text.slice(tag.start, tag.end), 'codeName', `Sheet${n}`, []) +
    text.slice(tag.end)
  );
}

/** The opened sheet whose text a sheet began with; null for one added blank. */
const beganWith = (rail: RailState, key: SheetKey): CopiedSheet['opened'] =>
  typeof key === 'number' ? key : (addedEntry(rail, key)?.copyOf?.opened ?? null);

/** Every change standing on a sheet, made on its copy as well: there they all belong to the change that copied it. */
function copyChanges(
  rail: RailState,
  key: SheetKey,
  copy: SheetAddEntry,
  formulaOf: (text: string) => string,
  fresh: FreshIds,
): void {
  const { sheet, part, id: group } = copy;
  const values: ValueEntry[] = [];
  for (const entry of copiedEntries(rail, key, { sheet, part, formulaOf, partOf: partsOf(rail, key, copy) })) {
    const member = { ...entry, group };
    if (member.kind === 'value') values.push(member);
    else put(rail, member);
  }
  putValues(rail, values);
  const from = sheetInfo(rail, key)!.part!;
  copyNamed(rail, from, copy);
  copyLinks(rail, key, copy);
  for (const { row, col, now } of notesSet(rail, from)) setNote(rail, sheet, row, col, now, group);
  copyThreads(rail, from, sheet, group, fresh);
}

/** The copy's parts by those that its sheet has. */
function partsOf(rail: RailState, key: SheetKey, { copyOf }: SheetAddEntry): (part: string) => string {
  const began = new Map(addedEntry(rail, key)?.copyOf?.beside.map(({ part, from }) => [part, from]));
  return part => copyOf?.beside.find(({ from }) => from === (began.get(part) ?? part))?.part ?? part;
}

/** Links go on the copy as they are on the sheet: one to a place on that sheet still leads there. */
function copyLinks(rail: RailState, key: SheetKey, { sheet, part, id: group }: SheetAddEntry): void {
  for (const { ref, area, target, location, display, tooltip } of linksOn(rail, key)) {
    if (area === null) continue;
    const now = { target, location, display, tooltip };
    put(rail, { id: nextId(rail), kind: 'link', sheet, part, ref, area, now, group });
  }
}

/** What the file's names say of a sheet's printing and of its sift, said of its copy. */
function copyNamed(rail: RailState, part: string, copy: SheetAddEntry): void {
  const { file, changed } = paperNow(rail, part);
  const on = { sheet: copy.sheet, part: copy.part, group: copy.id };
  const paper = { ...on, kind: 'paper', ref: '' } as const;
  if (file.area && !changed.has('area')) put(rail, { ...paper, id: nextId(rail), aspect: 'area', value: file.area });
  if (file.titles && !changed.has('titles')) {
    put(rail, { ...paper, id: nextId(rail), aspect: 'titles', value: file.titles });
  }
  const sift = siftNow(rail, part, null);
  if (sift === null || sift.entry !== null) return;
  const { entry: _, ...says } = sift;
  const { area } = sift;
  const kept = { rowsHidden: new Map(), had: true, named: area };
  put(rail, { ...on, ...says, ...kept, id: nextId(rail), kind: 'sift', ref: areaRef(area) });
}

/** For a copy's part: the opened part it began with, that sheet's name as opened, and the copy's first name. */
export function copyOf(
  rail: RailState,
  part: string,
): { readonly part: string; readonly written: string; readonly born: string } | null {
  const entry = addedEntries(rail).find(one => one.part === part);
  const opened = entry?.copyOf?.opened == null ? undefined : rail.book.sheets[entry.copyOf.opened];
  return entry && opened?.part ? { part: opened.part, written: opened.name, born: entry.born } : null;
}
