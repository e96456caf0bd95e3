/**
 * The lists after the cells of a sheet on which rows or columns were inserted or deleted: joined areas, links, rules,
 * dropdowns, the filter, page breaks and the like name the same cells as before.
 */
import { attr, findTags, findTagsAmong, isTrue, numberAttr, numberIn } from '../read/tags.ts';
import type { Area, TagRecord } from '../read/types.ts';
import { growArea, moveArea, moveIndex, translateFormula, unmoveIndex } from '../write/refshift.ts';
import type { LineChange } from '../write/types.ts';
import {
  areaIn,
  areasIn,
  movedFormula,
  movedRef,
  type ReadSheet,
  type ShiftedSides,
  sameAttrs,
  saysAreas,
  type TagPair,
} from './shiftread.ts';
import { attributeSpan } from './skeleton.ts';
import { cutOut, endOf, type Found, formulaTexts, innerOf, type Span } from './text.ts';

/** An element of the sheet's own. */
export type Child = Found & { readonly tag: TagRecord };

/** The lists that name cells. */
export const LISTS: ReadonlySet<string> = new Set([
  'mergeCells',
  'hyperlinks',
  'conditionalFormatting',
  'dataValidations',
  'autoFilter',
  'sortState',
  'rowBreaks',
  'colBreaks',
  'ignoredErrors',
  'protectedRanges',
]);

/** Those that an extension may hold. */
export const ANCHORED_LISTS: ReadonlySet<string> = new Set(['conditionalFormattings', 'dataValidations']);

/** The sheet's own elements after its cells, on both sides. */
type Tails = { readonly before: readonly Child[]; readonly after: readonly Child[] };

export function listProblems(sides: ShiftedSides, before: readonly Child[], after: readonly Child[]): string[] {
  const tails: Tails = { before, after };
  return [
    ...refListProblems(sides, tails),
    ...anchoredProblems(sides, before, after, 'rules'),
    ...anchoredProblems(sides, before, after, 'dropdowns'),
    ...filterProblems(sides, before, after),
    ...sortProblems(sides, tails),
    ...breakProblems(sides, tails),
    ...cellListProblems(sides, tails),
  ];
}

/** The items of some lists on both sides. */
function itemsOf(
  { was, now }: ShiftedSides,
  { before, after }: Tails,
  lists: readonly string[],
  local: string,
): TagPair {
  const itemsIn = (text: string, tail: readonly Child[]): readonly TagRecord[] =>
    tail.filter(({ tag }) => lists.includes(tag.local)).flatMap(({ start, end }) => findTags(text, local, start, end));
  return { old: itemsIn(was.text, before), got: itemsIn(now.text, after) };
}

/** Whether the items are those before, less those that went, each rightly moved. */
function kept(
  { old, got }: TagPair,
  stays: (tag: TagRecord) => boolean,
  right: (old: TagRecord, got: TagRecord) => boolean,
): boolean {
  const left = old.filter(stays);
  return left.length === got.length && left.every((tag, at) => right(tag, got[at] as TagRecord));
}

const refMoved =
  (change: LineChange) =>
  (old: TagRecord, got: TagRecord): boolean =>
    movedRef(attr(old, 'ref'), attr(got, 'ref'), change) && sameAttrs(old.attrs, got.attrs, ['ref']);

/** Joined areas and links, which name one block each. */
function refListProblems(sides: ShiftedSides, tails: Tails): string[] {
  const { change } = sides;
  const movedOf = (tag: TagRecord): Area | null | undefined => {
    const area = areaIn(attr(tag, 'ref'));
    return area === null ? undefined : moveArea(area, change);
  };
  // One cell alone is joined to nothing.
  const joined = (tag: TagRecord): boolean => {
    const moved = movedOf(tag);
    return moved === undefined || (moved !== null && (moved.top !== moved.bottom || moved.left !== moved.right));
  };
  const linked = (tag: TagRecord): boolean => movedOf(tag) !== null;
  const merges = itemsOf(sides, tails, ['mergeCells'], 'mergeCell');
  const links = itemsOf(sides, tails, ['hyperlinks'], 'hyperlink');
  return [
    ...(kept(merges, joined, refMoved(change)) ? [] : ['its merged areas are not where the change puts them']),
    ...(kept(links, linked, refMoved(change)) ? [] : ['its links are not where the change puts them']),
  ];
}

const sortProblems = (sides: ShiftedSides, tails: Tails): string[] =>
  ['sortState', 'sortCondition'].flatMap(local => {
    const sorts = itemsOf(sides, tails, ['autoFilter', 'sortState'], local);
    const right = kept(sorts, () => true, refMoved(sides.change));
    return right ? [] : ['its sort is not where the change puts it'];
  });

function breakProblems({ was, now, change }: ShiftedSides, { before, after }: Tails): string[] {
  const pair = [
    { text: was.text, tail: before },
    { text: now.text, tail: after },
  ] as const;
  return ['rowBreaks', 'colBreaks'].flatMap(list => [
    ...(breaksKept(pair, list, change) ? [] : ['its page breaks are not where the change puts them']),
    ...(breaksCounted(now.text, after, list) ? [] : ['its page breaks are not counted as they are']),
  ]);
}

const CELL_LISTS = [
  ['ignoredErrors', 'ignoredError', 'ignored errors'],
  ['protectedRanges', 'protectedRange', 'protected ranges'],
] as const;

/** What names a list of blocks in one attribute. */
function cellListProblems(sides: ShiftedSides, tails: Tails): string[] {
  const { was, now, change } = sides;
  const movedAreas = (tag: TagRecord): Area[] =>
    areasIn(attr(tag, 'sqref')).flatMap(area => moveArea(area, change) ?? []);
  const right = (old: TagRecord, got: TagRecord): boolean => {
    const [list, listNow] = [attr(old, 'sqref') ?? '', attr(got, 'sqref') ?? ''];
    return (
      saysAreas(list, listNow, areasIn(list), movedAreas(old)) &&
      sameAttrs(old.attrs, got.attrs, ['sqref']) &&
      innerOf(was.text, old) === innerOf(now.text, got)
    );
  };
  return CELL_LISTS.flatMap(([list, local, what]) => {
    const fine = kept(itemsOf(sides, tails, [list], local), tag => movedAreas(tag).length > 0, right);
    return fine ? [] : [`its ${what} are not where the change puts them`];
  });
}

// ---- Rules and dropdowns --------------------------------------------------------------------------------------------------------------

/** A rule or dropdown: its cells, its formulas, and its text without either. */
type Anchored = {
  readonly list: string;
  readonly areas: readonly Area[];
  readonly formulas: readonly string[];
  readonly shell: string;
  readonly whole: string;
};

const OWN_FORMULAS = ['formula', 'formula1', 'formula2'];

function anchoredIn(text: string, tail: readonly Child[], what: 'rules' | 'dropdowns'): Anchored[] {
  const local = what === 'rules' ? 'conditionalFormatting' : 'dataValidation';
  const holders = tail.filter(({ tag }) => LISTS.has(tag.local) || tag.local === 'extLst');
  return holders.flatMap(({ start, end }) =>
    findTags(text, local, start, end).map(tag => {
      const last = endOf(text, tag);
      const whole = text.slice(tag.start, last);
      const inside = formulaTexts(whole, attr(tag, 'sqref') === null ? ['f'] : OWN_FORMULAS);
      const formulas = inside.map(({ text: formula }) => formula);
      const cuts: Span[] = inside.map(({ start: from, end: to }) => [from, to]);
      let list = attr(tag, 'sqref');
      if (list !== null) {
        const span = attributeSpan(whole, { ...tag, start: 0, end: tag.end - tag.start }, 'sqref');
        if (span !== null) cuts.push(span);
        // A colour scale or a set of icons may take its limits from cells, which an attribute then names.
        for (const limit of findTags(whole, 'cfvo')) {
          const value = attr(limit, 'val');
          const at = value === null || numberIn(value) !== null ? null : attributeSpan(whole, limit, 'val');
          if (at === null) continue;
          formulas.push(value as string);
          cuts.push(at);
        }
      } else {
        const held = formulaTexts(whole, ['sqref'])[0];
        if (held) cuts.push([held.start, held.end]);
        list = held?.text ?? '';
      }
      return { list, areas: areasIn(list), formulas, shell: cutOut(whole, cuts), whole };
    }),
  );
}

function anchoredProblems(
  { was, now, change, own }: ShiftedSides,
  before: readonly Child[],
  after: readonly Child[],
  what: 'rules' | 'dropdowns',
): string[] {
  const wanted = anchoredIn(was.text, before, what).flatMap(item => {
    const moved = item.areas.flatMap(area => growArea(area, change) ?? []);
    return moved.length > 0 || item.areas.length === 0 ? [{ ...item, moved }] : [];
  });
  const got = anchoredIn(now.text, after, what);
  if (got.length !== wanted.length) return [`its ${what} are not the ones the change leaves`];
  const problems: string[] = [];
  for (const [at, item] of wanted.entries()) {
    const other = got[at] as Anchored;
    const [first, firstNow] = [item.areas[0], item.moved[0]];
    const placed =
      first === undefined || firstNow === undefined
        ? item.whole === other.whole
        : item.shell === other.shell && saysAreas(item.list, other.list, item.areas, item.moved);
    if (!placed) {
      problems.push(`its ${what} are not where the change puts them`);
      continue;
    }
    if (first === undefined || firstNow === undefined) continue;
    // Each formula is held as the first cell reads it, and that cell may be another now.
    const down = (change.axis === 'row' ? unmoveIndex(firstNow.top, change) : firstNow.top) - first.top;
    const across = (change.axis === 'col' ? unmoveIndex(firstNow.left, change) : firstNow.left) - first.left;
    const reads =
      item.formulas.length === other.formulas.length &&
      item.formulas.every((formula, n) =>
        movedFormula(translateFormula(formula, down, across).text, other.formulas[n] as string, change, own),
      );
    if (!reads) problems.push(`a formula of its ${what} does not read what it did`);
  }
  return problems;
}

// ---- The filter and the page breaks -------------------------------------------------------------------------------------------------------

const PLACES = /(\s(?:colId|ref)\s*=\s*)(?:"[^"]*"|'[^']*')/g;

function filterProblems(
  { was, now, change }: ShiftedSides,
  before: readonly Child[],
  after: readonly Child[],
): string[] {
  const filters = (tail: readonly Child[]): Child[] => tail.filter(({ tag }) => tag.local === 'autoFilter');
  const [old, got] = [filters(before), filters(after)];
  if (old.length !== got.length) return ['its filter came or went'];
  const columns = (text: string, { tag, end }: Child): (number | null)[] =>
    findTags(text, 'filterColumn', tag.end, end).map(column => numberAttr(column, 'colId'));
  return old.flatMap((filter, at) => {
    const other = got[at] as Child;
    const area = areaIn(attr(filter.tag, 'ref'));
    const moved = area && moveArea(area, change);
    const problems: string[] = [];
    const placed = movedRef(attr(filter.tag, 'ref'), attr(other.tag, 'ref'), change);
    if (!placed || !sameAttrs(filter.tag.attrs, other.tag.attrs, ['ref'])) {
      problems.push('its filter is not where the change puts it');
    }
    const wanted = columns(was.text, filter).map(id => {
      if (change.axis === 'row' || area === null || moved === null || id === null) return id;
      const to = moveIndex(area.left + id, change);
      return to === null ? Number.NaN : to - moved.left;
    });
    const there = columns(now.text, other);
    if (wanted.length !== there.length || wanted.some((id, n) => id !== there[n])) {
      problems.push('its filtered columns are not the ones they were');
    }
    const content = (text: string, { tag }: Child): string => innerOf(text, tag).replace(PLACES, '$1');
    if (content(was.text, filter) !== content(now.text, other)) {
      problems.push('its filter changed in more than where it is');
    }
    return problems;
  });
}

type Side = { readonly text: string; readonly tail: readonly Child[] };

const breaksIn = ({ text, tail }: Side, list: string): readonly TagRecord[] => {
  const first = tail.find(({ tag }) => tag.local === list);
  return first === undefined ? [] : findTags(text, 'brk', first.tag.end, first.end);
};

function breaksKept([was, now]: readonly [Side, Side], list: string, change: LineChange): boolean {
  const own = (list === 'rowBreaks') === (change.axis === 'row');
  const wanted = breaksIn(was, list).flatMap(tag => {
    const id = numberAttr(tag, 'id') ?? 0;
    const to = own ? moveIndex(id, change) : id;
    return to === null ? [] : [{ tag, to }];
  });
  const got = breaksIn(now, list);
  return (
    wanted.length === got.length &&
    wanted.every(({ tag, to }, at) => {
      const other = got[at] as TagRecord;
      return to === (numberAttr(other, 'id') ?? 0) && sameAttrs(tag.attrs, other.attrs, ['id']);
    })
  );
}

function breaksCounted(text: string, tail: readonly Child[], list: string): boolean {
  const first = tail.find(({ tag }) => tag.local === list);
  const there = breaksIn({ text, tail }, list);
  if (first === undefined || there.length === 0) return true;
  const says = (name: string, count: number): boolean =>
    attr(first.tag, name) === null || numberAttr(first.tag, name) === count;
  return says('count', there.length) && says('manualBreakCount', there.filter(tag => isTrue(attr(tag, 'man'))).length);
}

// ---- Counts --------------------------------------------------------------------------------------------------------------------------------

const COUNTED: ReadonlyMap<string, string> = new Map([
  ['cols', 'col'],
  ['mergeCells', 'mergeCell'],
  ['hyperlinks', 'hyperlink'],
  ['dataValidations', 'dataValidation'],
  ['ignoredErrors', 'ignoredError'],
  ['protectedRanges', 'protectedRange'],
  ['conditionalFormattings', 'conditionalFormatting'],
]);

const COUNTED_LISTS: ReadonlySet<string> = new Set(COUNTED.keys());

/** Lists left empty, and counts that are not right. What the file had wrong before the change is not held against it. */
export function countProblems({ was, now }: ShiftedSides): string[] {
  const known = new Set(miscounted(was));
  return miscounted(now).filter(phrase => !known.has(phrase));
}

function miscounted({ text, scan }: ReadSheet): string[] {
  const { start, end } = scan.data;
  const lists = [...findTagsAmong(text, COUNTED_LISTS, 0, start), ...findTagsAmong(text, COUNTED_LISTS, end)];
  return lists.flatMap(tag => {
    const held = findTags(text, COUNTED.get(tag.local) as string, tag.end, endOf(text, tag)).length;
    if (held === 0) return [`it keeps an empty list of ${tag.local}`];
    const count = attr(tag, 'count');
    return count === null || numberIn(count) === held ? [] : [`its ${tag.local} says ${count} and holds ${held}`];
  });
}
