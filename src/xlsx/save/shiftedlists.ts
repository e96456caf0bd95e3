/**
 * What stands on a sheet after its cells, once lines were inserted and deleted: joined areas, links, rules, dropdowns, the
 * filter, page breaks and the like. For each element the places where it may have changed, and what has to stand there.
 */
import { addAll } from '../read/lists.ts';
import { attr, findTags, findTagsAmong, isTrue, numberAttr, numberIn } from '../read/tags.ts';
import type { Area, TagRecord } from '../read/types.ts';
import { cellPlaces, selectionPlaces } from './shiftedviews.ts';
import { anchoredNow, formulaPlaces } from './shiftformula.ts';
import type { Moves, Reads, SheetLines } from './shiftmoves.ts';
import { areaIn, areasIn, gone, movedRef, type Place, saysAreas, valuePlace } from './shiftread.ts';
import { childrenIn, endOf, type Found, formulaTexts, SHEET_FORMULAS } from './text.ts';

/** An element of the sheet's own. */
export type Child = Found & { readonly tag: TagRecord };

/** What the places of a sheet are worked out from. */
type ListContext = {
  readonly text: string;
  readonly lines: SheetLines;
  readonly reads: Reads;
  readonly moves: Moves;
  /** What is said of a rule's or dropdown's formula. */
  readonly saysFormula: (what: string) => string;
};

/** The places in an element, or null when it goes. */
export type Places = readonly Place[] | null;

const NOT_MOVED = 'are not where the change puts them';

/** What is said of an element in which something besides its places changed; null for the usual words. */
export function listWords(local: string): string | null {
  switch (local) {
    case 'mergeCells':
      return `its merged areas ${NOT_MOVED}`;
    case 'hyperlinks':
      return `its links ${NOT_MOVED}`;
    case 'conditionalFormatting':
      return `its rules ${NOT_MOVED}`;
    case 'dataValidations':
      return `its dropdowns ${NOT_MOVED}`;
    case 'rowBreaks':
    case 'colBreaks':
      return `its page breaks ${NOT_MOVED}`;
    case 'ignoredErrors':
      return `its ignored errors ${NOT_MOVED}`;
    case 'protectedRanges':
      return `its protected ranges ${NOT_MOVED}`;
    case 'autoFilter':
      return 'its filter changed in more than where it is';
    case 'sortState':
      return 'its sort is not where the change puts it';
    case 'customSheetViews':
      return `its custom views ${NOT_MOVED}`;
    case 'scenarios':
      return `its saved cases ${NOT_MOVED}`;
    default:
      return null;
  }
}

export function placesIn(context: ListContext, child: Child): Places {
  const { text, lines } = context;
  const { tag } = child;
  // On a sheet that only reads others nothing else moves.
  if (lines.still) return otherFormulas(context, child);
  const words = listWords(tag.local) ?? '';
  switch (tag.local) {
    case 'mergeCells':
      // One cell alone is joined to nothing.
      return listPlaces(context, child, 'mergeCell', item =>
        blockPlaces(context, item, words, ({ top, left, bottom, right }) => top < bottom || left < right),
      );
    case 'hyperlinks':
      return listPlaces(context, child, 'hyperlink', item => blockPlaces(context, item, words));
    case 'ignoredErrors':
      return listPlaces(context, child, 'ignoredError', item => cellsPlaces(context, item, words));
    case 'protectedRanges':
      return listPlaces(context, child, 'protectedRange', item => cellsPlaces(context, item, words));
    case 'dataValidations':
      return listPlaces(context, child, 'dataValidation', item => anchoredPlaces(context, item));
    case 'conditionalFormatting':
      return anchoredPlaces(context, tag);
    case 'rowBreaks':
    case 'colBreaks': {
      const along = tag.local === 'rowBreaks' ? lines.rows : lines.cols;
      return listPlaces(context, child, 'brk', item => {
        const to = along.line(numberAttr(item, 'id') ?? 0);
        if (to === 0 && numberAttr(item, 'id')) return null;
        return valuePlace(text, item, 'id', now => now === String(to), words);
      });
    }
    case 'autoFilter':
    case 'sortState':
      return filterPlaces(context, child);
    case 'customSheetViews':
      return [
        ...findTags(text, 'customSheetView', tag.end, child.end).flatMap(view =>
          cellPlaces(text, view, 'topLeftCell', lines, words),
        ),
        ...findTags(text, 'selection', tag.end, child.end).flatMap(one => selectionPlaces(one, lines)),
      ];
    case 'scenarios':
      return casePlaces(context, child, words);
    case 'extLst':
      return extensionPlaces(context, child);
    default:
      return otherFormulas(context, child);
  }
}

/** The formulas of whatever else a sheet has after its cells. */
const otherFormulas = ({ text, reads, saysFormula }: ListContext, { start, end }: Omit<Found, 'text'>): Places =>
  formulaPlaces(text, SHEET_FORMULAS, reads, saysFormula('rules'), start, end);

// ---- Lists --------------------------------------------------------------------------------------------------------------

/** A list loses the items whose cells are gone, and goes itself with the last one; its counts say how many are left. */
function listPlaces(
  { text }: ListContext,
  { tag, end }: Pick<Child, 'tag' | 'end'>,
  local: string,
  placesOf: (item: TagRecord) => Places,
): Places {
  const items = findTags(text, local, tag.end, end);
  const left: TagRecord[] = [];
  const places: Place[] = [];
  for (const item of items) {
    const own = placesOf(item);
    if (own === null) places.push(gone({ start: item.start, end: endOf(text, item) }));
    else {
      left.push(item);
      addAll(places, own);
    }
  }
  if (items.length > 0 && left.length === 0) return null;
  const breaks = local === 'brk' ? 'its page breaks are not counted as they are' : null;
  const count = (name: string, held: number): readonly Place[] =>
    valuePlace(
      text,
      tag,
      name,
      (now, was) => now === (left.length < items.length ? String(held) : was),
      now => breaks ?? `its ${tag.local} says ${now} and holds ${held}`,
    );
  const manual = left.filter(item => isTrue(attr(item, 'man')));
  return [...places, ...count('count', left.length), ...count('manualBreakCount', manual.length)];
}

/** An item that names one block; it goes with it. One that names none stays. */
function blockPlaces(
  { text, lines }: ListContext,
  item: TagRecord,
  says: string,
  stays: (area: Area) => boolean = () => true,
): Places {
  const area = areaIn(attr(item, 'ref'));
  const to = area && lines.area(area);
  if (area !== null && (to === null || !stays(to))) return null;
  return valuePlace(text, item, 'ref', (now, was) => movedRef(now, was, lines), says);
}

/** An item that names a list of blocks. */
function cellsPlaces({ text, lines }: ListContext, item: TagRecord, says: string): Places {
  const areas = areasIn(attr(item, 'sqref') ?? '').flatMap(area => lines.area(area) ?? []);
  if (areas.length === 0) return null;
  return valuePlace(text, item, 'sqref', (now, was) => saysAreas(now, was, areas), says);
}

// ---- Saved cases ----------------------------------------------------------------------------------------------------------

/** Cases whose cells are gone went before them, or others stand in their place. */
function casePlaces({ text, lines }: ListContext, { tag, end }: Child, says: string): Places {
  const left = (list: string): Area[] => areasIn(list).flatMap(area => lines.area(area) ?? []);
  const places = valuePlace(text, tag, 'sqref', (now, was) => saysAreas(now, was, left(was)), says);
  const results = attr(tag, 'sqref');
  if (results !== null && left(results).length === 0) return null;
  for (const cell of findTags(text, 'inputCells', tag.end, end)) {
    const area = areaIn(attr(cell, 'r'));
    if (area !== null && lines.area(area) === null) return null;
    places.push(...valuePlace(text, cell, 'r', (now, was) => movedRef(now, was, lines), says));
  }
  return places;
}

// ---- Rules and dropdowns --------------------------------------------------------------------------------------------------

/** A piece of text in a rule: an element's, or an attribute's value. */
type Piece = { readonly text: string; readonly place: (right: (now: string) => boolean, says: string) => Place[] };

function anchoredPlaces({ text, lines, reads, moves, saysFormula }: ListContext, item: TagRecord): Places {
  const end = endOf(text, item);
  const textsOf = (locals: readonly string[]): Piece[] =>
    formulaTexts(text, locals, item.end, end).map(({ start, end: to, text: held }) => ({
      text: held,
      place: (right, says) => [{ start, end: to, right, says }],
    }));
  const attributeOf = (tag: TagRecord, name: string): Piece[] => {
    const value = attr(tag, name);
    return value === null ? [] : [{ text: value, place: (right, says) => valuePlace(text, tag, name, right, says) }];
  };
  // In an extension the cells and the formulas are elements of another name.
  const own = attributeOf(item, 'sqref')[0];
  const list = own ?? textsOf(['sqref'])[0];
  const formulas =
    own === undefined
      ? textsOf(['f'])
      : [
          ...textsOf(['formula', 'formula1', 'formula2']),
          // A colour scale or a set of icons may take its limits from cells, which an attribute then names.
          ...findTags(text, 'cfvo', item.end, end)
            .flatMap(limit => attributeOf(limit, 'val'))
            .filter(limit => numberIn(limit.text) === null),
        ];
  const areas = areasIn(list?.text ?? '');
  if (list === undefined || areas.length === 0) return [];
  const what = item.local === 'conditionalFormatting' ? 'rules' : 'dropdowns';
  const anchored = { areas, formulas: formulas.map(formula => formula.text), around: what === 'rules' };
  const now = anchoredNow(anchored, lines, reads, moves);
  if (now === null) return null;
  return [
    ...list.place(held => saysAreas(held, list.text, now.areas), `its ${what} ${NOT_MOVED}`),
    ...formulas.flatMap((formula, n) => formula.place(held => now.says(n, held), saysFormula(what))),
  ];
}

type ItemPlaces = (context: ListContext, item: TagRecord) => Places;

const LISTS: ReadonlyMap<string, readonly [item: string, places: ItemPlaces]> = new Map([
  ['conditionalFormattings', ['conditionalFormatting', anchoredPlaces]],
  ['dataValidations', ['dataValidation', anchoredPlaces]],
  ['sparklineGroups', ['sparklineGroup', sparklineGroupPlaces]],
]);

/** A group of sparklines goes with the last of them, and each with its cell. */
function sparklineGroupPlaces(context: ListContext, group: TagRecord): Places {
  const { text } = context;
  const [list] = findTags(text, 'sparklines', group.end, endOf(text, group));
  if (list === undefined) return [];
  const own = drawnPlaces(context, group.end, list.start);
  const places = listPlaces(context, { tag: list, end: endOf(text, list) }, 'sparkline', item => {
    const end = endOf(text, item);
    const [cell] = formulaTexts(text, ['sqref'], item.end, end);
    const areas = areasIn(cell?.text ?? '').flatMap(area => context.lines.area(area) ?? []);
    if (cell !== undefined && areas.length === 0) return null;
    const place: readonly Place[] = cell
      ? [
          {
            start: cell.start,
            end: cell.end,
            right: now => saysAreas(now, cell.text, areas),
            says: `its sparklines ${NOT_MOVED}`,
          },
        ]
      : [];
    return [...place, ...drawnPlaces(context, item.end, end)];
  });
  return places && [...own, ...places];
}

/** What sparklines are drawn from. */
const drawnPlaces = ({ text, reads }: ListContext, from: number, to: number): readonly Place[] =>
  formulaPlaces(text, ['f'], reads, 'a sparkline does not draw what it did', from, to);

/** An extension goes with the last rule, dropdown or sparkline that it held, and the list of extensions with the last of them. */
function extensionPlaces(context: ListContext, child: Child): Places {
  const { text } = context;
  const extensions = childrenIn(text, child.tag.end, child.end);
  let left = 0;
  const places = extensions.flatMap((extension): readonly Place[] => {
    const lists = findTagsAmong(text, new Set(LISTS.keys()), extension.tag.end, extension.end);
    const own = lists.map(tag => {
      const [local, placesOf] = LISTS.get(tag.local)!;
      return listPlaces(context, { tag, end: endOf(text, tag) }, local, item => placesOf(context, item));
    });
    if (own.includes(null)) return [gone(extension)];
    left++;
    return lists.length > 0 ? own.flatMap(one => one ?? []) : (otherFormulas(context, extension) ?? []);
  });
  return extensions.length > 0 && left === 0 ? null : places;
}

// ---- The filter and the sort ----------------------------------------------------------------------------------------------

const SORTS: ReadonlySet<string> = new Set(['sortState', 'sortCondition']);

/** What the change takes away whole went before it, or something made here stands in its place. */
function filterPlaces({ text, lines }: ListContext, { tag, start, end }: Child): Places {
  const isGone = (one: TagRecord): boolean => {
    const area = areaIn(attr(one, 'ref'));
    return area !== null && lines.area(area) === null;
  };
  if (isGone(tag)) return null;
  const places: Place[] = [];
  const moved = (one: TagRecord, says: string): void => {
    places.push(...valuePlace(text, one, 'ref', (now, was) => movedRef(now, was, lines), says));
  };
  if (tag.local === 'autoFilter') {
    moved(tag, 'its filter is not where the change puts it');
    const area = areaIn(attr(tag, 'ref'));
    const to = area && lines.area(area);
    for (const column of findTags(text, 'filterColumn', tag.end, end)) {
      if (area === null || to === null) break;
      // Counted from the filter's first column.
      const col = lines.cols.line(area.left + (numberAttr(column, 'colId') ?? 0));
      const says = 'its filtered columns are not the ones they were';
      if (col === 0) places.push(gone({ start: column.start, end: endOf(text, column) }));
      else places.push(...valuePlace(text, column, 'colId', now => now === String(col - to.left), says));
    }
  }
  const sorts = findTagsAmong(text, SORTS, start, end);
  const [note] = sorts;
  if (note && sorts.some(isGone)) {
    return tag.local === 'sortState' ? null : [...places, gone({ start: note.start, end: endOf(text, note) })];
  }
  for (const sort of sorts) moved(sort, 'its sort is not where the change puts it');
  return places;
}
