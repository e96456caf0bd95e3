/**
 * The workbook's own parts when sheets are added, renamed, moved, hidden, shown or deleted: its sheet list and names, the
 * document's list of sheets, and the calculation chain. Each function takes its part's text as opened; nothing that did not
 * change moves.
 */

import { addAll } from '../read/lists.ts';
import { attr, decodeText, findTag, findTags, prefixedAttr } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';
import { RELS_NS } from '../read/workbook.ts';
import { closeOf, endOf } from './elements.ts';
import { relationshipId } from './namespaces.ts';
import { renameInElements, writtenName } from './sheetnames.ts';
import { CHART_FORMULAS } from './shiftparts.ts';
import { renamedPivotOfChart } from './shiftpivots.ts';
import {
  afterName,
  attributeSpans,
  attrSplice,
  attrsMarkup,
  encodeFormula,
  prefixOf,
  spliced,
  tagClose,
  tagWithAttr,
  withColon,
} from './splice.ts';
import type { Attribute, ListedSheet, PartRename, RenameMap, SheetListPlan, Splice } from './types.ts';

export const WORKSHEET_REL = `${RELS_NS}/worksheet`;
export const WORKSHEET_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.worksheet+xml';

function splice(text: string, splices: readonly Splice[]): string {
  return spliced(text, splices, 'structure: two splices overlap — refusing to write a part');
}

/** An element that holds others: where its content begins and ends, and the whole of it. */
type Holder = { readonly tag: TagRecord; readonly close: number; readonly end: number };

function holderOf(text: string, local: string, from = 0, to = text.length): Holder | null {
  const tag = findTag(text, local, from, to);
  const close = tag && !tag.empty ? closeOf(text, tag) : null;
  return tag && close ? { tag, close: close.at, end: close.end } : null;
}

function itemsOf(text: string, holder: Holder, local: string): readonly TagRecord[] {
  return findTags(text, local, holder.tag.end, holder.close);
}

// ---- workbook.xml ----

export function workbookXml(text: string, plan: SheetListPlan): string {
  const { final, active } = plan;
  const sheets = holderOf(text, 'sheets');
  if (!sheets) throw new Error('structure: a workbook with no <sheets>');
  const opened = itemsOf(text, sheets, 'sheet');
  const around = [findTag(text, 'workbook'), sheets.tag];
  const prefix = withColon(prefixOf(sheets.tag.name));

  const sheetText = (sheet: ListedSheet): string => {
    const own = sheet.orig === null ? undefined : opened[sheet.orig];
    if (own) return openedSheet(text.slice(own.start, endOf(text, own)), own, sheet);
    const attrs: Attribute[] = [
      ['name', sheet.name],
      ['sheetId', String(sheet.sheetId)],
    ];
    if (sheet.state && sheet.state !== 'visible') attrs.push(['state', sheet.state]);
    attrs.push(...relationshipId(around, String(sheet.rid)));
    return `<${prefix}sheet${attrsMarkup(attrs)}/>`;
  };

  const splices: Splice[] = [];
  if (final.length === opened.length && final.every((sheet, i) => sheet.orig === i)) {
    for (const [i, tag] of opened.entries()) {
      const end = endOf(text, tag);
      const now = sheetText(final[i]!);
      if (now !== text.slice(tag.start, end)) splices.push({ at: tag.start, end, insert: now });
    }
  } else {
    splices.push({ at: sheets.tag.end, end: sheets.close, insert: final.map(sheetText).join('') });
  }

  const placeOf = new Map(
    final.flatMap(({ orig, scope }, place) => {
      const known = orig ?? scope;
      return known === undefined ? [] : [[known, place] as const];
    }),
  );
  addAll(splices, nameSplices(text, placeOf, plan.map));
  addAll(splices, cacheSplices(text, plan.gone ?? new Set()));

  const view = findTag(text, 'workbookView');
  if (view) splices.push(...viewSplices(text, view, final, placeOf, active));
  else if (!findTag(text, 'bookViews')) {
    // Without a view Excel opens the first sheet, and cannot where that is hidden.
    const first = Math.max(0, final.findIndex(shows));
    const set = `${first === 0 ? '' : ` firstSheet="${first}"`}${active === 0 ? '' : ` activeTab="${active}"`}`;
    const insert = `<${prefix}bookViews><${prefix}workbookView${set}/></${prefix}bookViews>`;
    if (set !== '') splices.push({ at: sheets.tag.start, end: sheets.tag.start, insert });
  }
  return splice(text, splices);
}

const shows = ({ state }: ListedSheet): boolean => (state ?? 'visible') === 'visible';

/** A sheet's element as opened, with its name and its state as they are now. */
function openedSheet(element: string, own: TagRecord, sheet: ListedSheet): string {
  const length = own.end - own.start;
  let tag = element.slice(0, length);
  if (sheet.name !== own.attrs.get('name')) tag = tagWithAttr(tag, 'name', sheet.name, []);
  if (sheet.state && sheet.state !== (own.attrs.get('state') ?? 'visible')) {
    tag = tagWithAttr(tag, 'state', sheet.state === 'visible' ? null : sheet.state, ['sheetId']);
  }
  return tag + element.slice(length);
}

/** The caches of PivotTables that went with their sheets. Excel keeps no empty list of them. */
function cacheSplices(text: string, gone: ReadonlySet<string>): Splice[] {
  const list = gone.size === 0 ? null : holderOf(text, 'pivotCaches');
  if (!list) return [];
  const caches = itemsOf(text, list, 'pivotCache');
  const went = caches.filter(tag => gone.has(prefixedAttr(tag, 'id') ?? ''));
  if (went.length === caches.length) return [{ at: list.tag.start, end: list.end, insert: '' }];
  return went.map(tag => ({ at: tag.start, end: endOf(text, tag), insert: '' }));
}

/** Defined names: their formulas renamed, a sheet's own names following their sheet or going with it. */
function nameSplices(text: string, placeOf: ReadonlyMap<number, number>, map: RenameMap): Splice[] {
  const list = holderOf(text, 'definedNames');
  if (!list) return [];
  const names = itemsOf(text, list, 'definedName');
  const splices: Splice[] = [];
  let gone = 0;
  for (const tag of names) {
    const end = endOf(text, tag);
    const local = tag.attrs.get('localSheetId');
    const place = local === undefined ? undefined : placeOf.get(Number(local));
    if (local !== undefined && place === undefined) {
      gone++;
      splices.push({ at: tag.start, end, insert: '' });
      continue;
    }
    const old = text.slice(tag.start, end);
    const placed =
      place === undefined || place === Number(local)
        ? old
        : tagWithAttr(text.slice(tag.start, tag.end), 'localSheetId', String(place), []) + text.slice(tag.end, end);
    const now = renameInElements(placed, ['definedName'], map).text;
    if (now !== old) splices.push({ at: tag.start, end, insert: now });
  }
  // The file format has no empty list.
  return gone > 0 && gone === names.length ? [{ at: list.tag.start, end: list.end, insert: '' }] : splices;
}

/** The sheet in front and the first tab shown. */
function viewSplices(
  text: string,
  view: TagRecord,
  final: readonly ListedSheet[],
  placeOf: ReadonlyMap<number, number>,
  active: number,
): Splice[] {
  const spans = attributeSpans(text, view.start, view.end);
  // Other programs' settings stay last.
  const closing = view.start + tagClose(text.slice(view.start, view.end));
  const place = spans.find(span => span.name.includes(':'))?.space ?? closing;
  const number = (name: string) => Number(view.attrs.get(name) ?? 0) || 0;
  const activeSpan = spans.find(span => span.name === 'activeTab');
  const firstSpan = spans.find(span => span.name === 'firstSheet');

  let first = firstSpan ? (placeOf.get(number('firstSheet')) ?? 0) : 0;
  first = Math.max(0, Math.min(first, final.length - 1));
  while (first < final.length - 1 && !shows(final[first]!)) first++;

  const splices: Splice[] = [];
  if (firstSpan) {
    if (first !== number('firstSheet')) splices.push({ at: firstSpan.from, end: firstSpan.to, insert: String(first) });
  } else if (first !== 0) {
    const at = activeSpan?.space ?? place;
    splices.push({ at, end: at, insert: ` firstSheet="${first}"` });
  }
  if (active !== number('activeTab')) {
    if (activeSpan) splices.push({ at: activeSpan.from, end: activeSpan.to, insert: String(active) });
    else splices.push({ at: place, end: place, insert: ` activeTab="${active}"` });
  }
  return splices;
}

// ---- docProps/app.xml ----

type SheetTitles = {
  /** The names of the worksheets, and those of the chart sheets, in order: as opened, and now. */
  readonly listed: readonly { readonly was: readonly string[]; readonly now: readonly string[] }[];
  readonly map: RenameMap;
  /** The deleted sheets' names as opened, in capitals. */
  readonly gone: ReadonlySet<string>;
};

/**
 * The document's list of sheets and named ranges; null when the part does not keep it as Excel does. Nothing reads it to
 * open the workbook, so such a part is left as it is, and so is a list of sheets that was not true before.
 */
export function appXml(text: string, { listed, map, gone }: SheetTitles): string | null {
  const pairs = vectorIn(text, 'HeadingPairs');
  const titles = vectorIn(text, 'TitlesOfParts');
  if (!pairs || !titles) return null;
  const old = itemsOf(text, titles, 'lpstr').map(tag => contentOf(text, tag));

  const splices: Splice[] = [];
  const now: string[] = [];
  // Each stands there once: names may be called as the sheets are.
  const lists = [...listed];
  const variants = itemsOf(text, pairs, 'variant');
  let next = 0;
  for (let i = 0; i < variants.length; i += 2) {
    const count = insideOf(text, variants[i + 1], 'i4');
    if (!count) return null;
    const had = Number(contentOf(text, count));
    if (!Number.isInteger(had) || had < 0) return null;
    const owned = old.slice(next, next + had);
    next += had;
    const titlesNow = titlesNowOf(owned);
    addAll(now, titlesNow);
    if (titlesNow.length !== had) {
      const end = closeOf(text, count)?.at ?? count.end;
      splices.push({ at: count.end, end, insert: String(titlesNow.length) });
    }
  }
  if (next !== old.length) return null;

  if (now.length !== old.length) splices.push(...attrSplice(text, titles.tag, 'size', String(now.length)));
  if (now.length !== old.length || now.some((title, i) => title !== old[i])) {
    const name = `${withColon(prefixOf(titles.tag.name))}lpstr`;
    const insert = now.map(title => `<${name}>${encodeFormula(title)}</${name}>`).join('');
    splices.push({ at: titles.tag.end, end: titles.close, insert });
  }
  return splice(text, splices);

  function titlesNowOf(owned: readonly string[]): readonly string[] {
    const at = lists.findIndex(({ was }) => was.length === owned.length && was.every((name, i) => name === owned[i]));
    if (at >= 0) return lists.splice(at, 1)[0]!.now;
    return owned.flatMap(title => {
      const read = /^(?:'((?:[^']|'')*)'|([^'!][^!]*))!(.*)$/s.exec(title);
      const sheet = (read?.[1]?.replaceAll("''", "'") ?? read?.[2] ?? '').toUpperCase();
      if (!read) return [title];
      if (gone.has(sheet)) return [];
      const renamed = map.get(sheet);
      return [renamed === undefined ? title : `${writtenName(renamed)}!${read[3]}`];
    });
  }
}

function vectorIn(text: string, local: string): Holder | null {
  const holder = holderOf(text, local);
  const vector = holder && holderOf(text, 'vector', holder.tag.end, holder.close);
  return vector && findTag(text, 'vector', vector.close, holder.close) === null ? vector : null;
}

function insideOf(text: string, outer: TagRecord | undefined, local: string): TagRecord | null {
  return outer ? (findTag(text, local, outer.end, endOf(text, outer)) ?? null) : null;
}

function contentOf(text: string, tag: TagRecord): string {
  return decodeText(text.slice(tag.end, closeOf(text, tag)?.at ?? tag.end));
}

// ---- The calculation chain ----

/** The chain without the entries of these sheets; null when none is left. */
export function calcChainWithout(text: string, sheetIds: ReadonlySet<number>): string | null {
  const chain = chainOf(text);
  if (chain === null) return text;
  const gone = chain.filter(entry => entry.sheet !== null && sheetIds.has(entry.sheet));
  if (gone.length === chain.length && chain.length > 0) return null;
  return splice(
    text,
    gone.map(({ tag }) => ({ at: tag.start, end: endOf(text, tag), insert: '' })),
  );
}

/**
 * The chain without the entries of some cells, given by sheet; null when none is left. An entry that goes hands on to
 * the next one kept what the format lets that one leave out: its sheet, and that a new level of the chain begins.
 */
export function calcChainWithoutCells(text: string, cells: ReadonlyMap<number, ReadonlySet<string>>): string | null {
  const chain = chainOf(text);
  if (chain === null) return text;
  const splices: Splice[] = [];
  let kept = 0;
  let sheet: string | null = null;
  let level = false;
  for (const entry of chain) {
    const { tag } = entry;
    const own = attr(tag, 'i') ?? null;
    if (entry.sheet !== null && cells.get(entry.sheet)?.has(tag.attrs.get('r') ?? '')) {
      splices.push({ at: tag.start, end: endOf(text, tag), insert: '' });
      sheet = own ?? sheet;
      level ||= tag.attrs.has('l');
      continue;
    }
    kept++;
    const handed =
      (own === null && sheet !== null ? attrsMarkup([['i', sheet]]) : '') +
      (level && !tag.attrs.has('l') ? ' l="1"' : '');
    if (handed !== '') {
      const r = attributeSpans(text, tag.start, tag.end).find(span => span.name === 'r');
      const at = r?.end ?? tag.start + afterName(text, tag.start);
      splices.push({ at, end: at, insert: handed });
    }
    sheet = null;
    level = false;
  }
  return kept === 0 && chain.length > 0 ? null : splice(text, splices);
}

/** The chain's entries, each with its sheet: its own, or that of the entry before it. Null when there is no chain. */
function chainOf(text: string): { readonly tag: TagRecord; readonly sheet: number | null }[] | null {
  const list = holderOf(text, 'calcChain');
  if (!list) return null;
  let sheet: number | null = null;
  return itemsOf(text, list, 'c').map(tag => {
    const own = tag.attrs.get('i');
    if (own !== undefined) sheet = Number(own);
    return { tag, sheet };
  });
}

// ---- Charts ----

/** A chart part with renamed sheets' names in its formulas, and in what says which PivotTable it draws. */
export function chartXml(text: string, map: RenameMap): PartRename {
  return renameInElements(renamedPivotOfChart(text, map), CHART_FORMULAS, map);
}
