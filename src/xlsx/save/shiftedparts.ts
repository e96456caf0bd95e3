/**
 * Parts that follow a sheet's cells in ways of their own: the relationships of its links, the boxes of its notes, and the
 * chain in which the workbook's formulas are worked out.
 */
import { attr, decodeText, findTags, findTagsAmong, numberAttr, prefixedAttr, readTag } from '../read/tags.ts';
import { formulaPlaces, inPlace, movedFormula } from './shiftformula.ts';
import type { Reads, SheetLines } from './shiftmoves.ts';
import {
  areaIn,
  differences,
  gone,
  movedRef,
  type Place,
  refPlaces,
  sameAttrs,
  saysAreas,
  valuePlace,
  writtenOnce,
} from './shiftread.ts';
import { cellRef, chainEntries, cutOut, elementsOf, endOf, type Found, formulaTexts, refParts } from './text.ts';

// ---- Links ------------------------------------------------------------------------------------------------------------------

/** A sheet's relationships: that of a link may go with the last cell that has the link, and need not. */
export function linkProblems(part: string, was: string, now: string, sheet: string): string[] {
  const linked = new Set(findTags(sheet, 'hyperlink').map(tag => prefixedAttr(tag, 'id')));
  const left = new Map(findTags(now, 'Relationship').map(tag => [attr(tag, 'Id'), tag]));
  const problems: string[] = [];
  const places = findTags(was, 'Relationship').flatMap(tag => {
    const id = attr(tag, 'Id');
    const got = left.get(id);
    if (got !== undefined) {
      if (!sameAttrs(tag.attrs, got.attrs)) problems.push(`${part}: the relationship ${id} changed`);
      return [];
    }
    if (!attr(tag, 'Type')?.endsWith('/hyperlink') || linked.has(id)) {
      problems.push(`${part}: the relationship ${id} went, and it was not a deleted link's`);
    }
    return [gone({ start: tag.start, end: endOf(was, tag) })];
  });
  return problems.length > 0 ? problems : differences(was, now, places, `${part} changed in more than its links`);
}

// ---- The notes' boxes -----------------------------------------------------------------------------------------------------

const COMMENTS: ReadonlySet<string> = new Set(['comment', 'threadedComment']);

/** A sheet's notes go where their cells go, and go with those that are deleted. */
export function commentPlaces(part: string, text: string, lines: SheetLines): readonly Place[] {
  return findTagsAmong(text, COMMENTS).flatMap(tag => {
    const area = areaIn(attr(tag, 'ref'));
    if (area && lines.area(area) === null) return [gone({ start: tag.start, end: endOf(text, tag) })];
    return valuePlace(
      text,
      tag,
      'ref',
      (now, was) => movedRef(now, was, lines),
      `${part} is not where the change puts it`,
    );
  });
}

/** A note's box goes exactly as far as the note's cell; all its numbers count from 0. */
export function notePlaces(part: string, text: string, lines: SheetLines): readonly Place[] {
  return findTags(text, 'shape').flatMap(shape => {
    const end = endOf(text, shape);
    const held = (name: string) => {
      const tag = findTags(text, name.slice(2), shape.end, end).find(one => one.name === name && !one.empty);
      const close = tag === undefined ? -1 : text.indexOf('<', tag.end);
      return tag === undefined || close < 0
        ? null
        : { start: tag.end, end: close, text: decodeText(text.slice(tag.end, close)) };
    };
    const [row, col, anchor] = [held('x:Row'), held('x:Column'), held('x:Anchor')];
    if (row === null || col === null) return [];
    const now = lines.cell({ row: Number(row.text) + 1, col: Number(col.text) + 1 });
    // The note had been taken away: one that stands keeps its lines.
    if (!now) return [gone({ start: shape.start, end })];
    const says = `${part}: a note is not with its cell`;
    const numberPlace = ({ start, end: to, text: was }: Found, wanted: number): Place => ({
      start,
      end: to,
      right: number => (Number(was) === wanted ? number === was : number === String(wanted)),
      says,
    });
    const places = [numberPlace(row, now.row - 1), numberPlace(col, now.col - 1)];
    if (anchor === null) return places;
    const down = now.row - 1 - Number(row.text);
    const across = now.col - 1 - Number(col.text);
    // Left column, offset, top row, offset, right column, offset, bottom row, offset.
    const by = [across, 0, down, 0, across, 0, down, 0];
    const numbers = anchor.text.split(',');
    const right = (box: string): boolean =>
      numbers.length === by.length
        ? box ===
          numbers
            .map((number, n) =>
              by[n] ? number.replace(/-?\d+/, one => String(Number(one) + (by[n] as number))) : number,
            )
            .join(',')
        : box === anchor.text;
    return [
      ...places,
      { start: anchor.start, end: anchor.end, right, says: `${part}: a note's box is not where the change puts it` },
    ];
  });
}

// ---- Pictures, shapes and charts ------------------------------------------------------------------------------------------

/** The corners of what lies on a sheet stay in their lines. One whose line went is not seen: it keeps its number. */
export function cornerPlaces(part: string, text: string, lines: SheetLines): readonly Place[] {
  return ['from', 'to'].flatMap(local =>
    elementsOf(text, local).flatMap(({ start, end }) =>
      (['col', 'row'] as const).flatMap(name =>
        elementsOf(text, name, start, end).map(({ start: at, end: stop }): Place => {
          const [from, to] = [text.indexOf('>', at) + 1, text.lastIndexOf('<', stop - 1)];
          const was = text.slice(from, to);
          const now = (name === 'row' ? lines.rows : lines.cols).line(Number(was) + 1);
          const wanted = now === 0 || now === Number(was) + 1 ? was : String(now - 1);
          const says = `${part}: a picture or shape is not where the change puts it`;
          return { start: from, end: to, right: number => number === wanted, says };
        }),
      ),
    ),
  );
}

/** The cells whose texts shapes show. */
export const linkPlaces = (part: string, text: string, reads: Reads): readonly Place[] =>
  findTags(text, 'sp').flatMap(shape =>
    valuePlace(
      text,
      shape,
      'textlink',
      (now, was) => movedFormula(inPlace(was), inPlace(now), reads),
      `${part}: a shape does not show the cell it did`,
    ),
  );

// ---- Tables -----------------------------------------------------------------------------------------------------------------

const TABLE_BLOCKS: ReadonlySet<string> = new Set(['table', 'sortState', 'sortCondition']);

/** A table with its filter, which ends right above the totals wherever it did. */
export function tablePlaces(part: string, text: string, lines: SheetLines): readonly Place[] {
  const says = `${part} is not where the change puts it`;
  const [table] = findTags(text, 'table');
  const totals = (table && numberAttr(table, 'totalsRowCount')) ?? 0;
  const whole = areaIn(attr(table ?? null, 'ref'));
  const filters = findTags(text, 'autoFilter').flatMap(filter => {
    const area = areaIn(attr(filter, 'ref'));
    if (whole === null || area === null || totals === 0 || area.bottom + totals !== whole.bottom) {
      return valuePlace(text, filter, 'ref', (now, was) => movedRef(now, was, lines), says);
    }
    const [to, around] = [lines.area(area), lines.area(whole)];
    const wanted = to && around ? [{ ...to, bottom: around.bottom - totals }] : [];
    return valuePlace(text, filter, 'ref', (now, was) => saysAreas(now, was, wanted), says);
  });
  return [...refPlaces(text, TABLE_BLOCKS, lines, says), ...filters];
}

/**
 * The formulas of a table's columns, each written for the first row under the headings. Where that is another row now, it is
 * held to what the last of the rows that are left reads by it.
 */
export function columnPlaces(text: string, lines: SheetLines | null, reads: Reads, says: string): readonly Place[] {
  const [table] = findTags(text, 'table');
  const whole = areaIn(attr(table ?? null, 'ref'));
  const [heads, totals] = [
    numberAttr(table ?? null, 'headerRowCount') ?? 1,
    numberAttr(table ?? null, 'totalsRowCount') ?? 0,
  ];
  if (whole === null || lines === null || lines.still)
    return formulaPlaces(text, ['calculatedColumnFormula'], reads, says);
  const first = whole.top + heads;
  const firstNow = (lines.area(whole)?.top ?? whole.top) + heads;
  let last = lines.rows.line(first) === firstNow ? first : whole.bottom - totals;
  while (last > first && lines.rows.line(last) === 0) last--;
  const [was, now] = [last - first, lines.rows.line(last) - firstNow];
  return formulaTexts(text, ['calculatedColumnFormula']).map(({ start, end, text: formula }) => ({
    start,
    end,
    right: made => movedFormula({ text: formula, down: was, across: 0 }, { text: made, down: now, across: 0 }, reads),
    says,
  }));
}

// ---- PivotTables ------------------------------------------------------------------------------------------------------------

const LISTS: ReadonlySet<string> = new Set(['worksheetSource', 'rangeSet']);

/** The cells of this workbook that a PivotTable's cache is made of. */
export const listPlaces = (part: string, text: string, reads: Reads): readonly Place[] =>
  findTagsAmong(text, LISTS).flatMap(tag => {
    const sheet = attr(tag, 'sheet');
    if (sheet === null || prefixedAttr(tag, 'id') !== null) return [];
    const lines = reads({ from: sheet, to: null });
    const right = (now: string, was: string): boolean => movedFormula(inPlace(was), inPlace(now), () => lines);
    return valuePlace(text, tag, 'ref', right, `${part} is not made of the cells it was`);
  });

// ---- The calculation chain --------------------------------------------------------------------------------------------------

/** `linesOf` has the changed sheets by the number that the chain knows them by. */
export function chainProblems(
  part: string,
  was: string,
  now: string | null,
  linesOf: ReadonlyMap<number, SheetLines>,
): string[] {
  const old = chainEntries(was);
  const wanted = old.flatMap(entry => {
    const { sheet, ref } = entry;
    const lines = sheet === null ? undefined : linesOf.get(sheet);
    if (lines === undefined || areaIn(ref) === null) return [{ entry, ref }];
    const [row, col] = refParts(ref);
    const to = lines.cell({ row, col });
    return to === null ? [] : [{ entry, ref: cellRef(to.row, to.col) }];
  });
  if (now === null) return wanted.length === 0 ? [] : [`${part} went, with formulas left in it`];
  const got = chainEntries(now);
  if (wanted.length === 0 && old.length > 0) return [`${part} is still there, with no formula left for it`];
  if (got.length !== wanted.length) return [`${part} holds ${got.length} entries, and should hold ${wanted.length}`];
  // An entry says its sheet only where it differs from the one before, which may have gone.
  const same = wanted.every(({ entry, ref }, at) => {
    const other = got[at]!;
    if (entry.sheet === other.sheet && entry.text === other.text && ref === entry.ref) return true;
    const [tag, tagNow] = [readTag(entry.text, 0), readTag(other.text, 0)];
    return (
      tag !== null &&
      tagNow !== null &&
      entry.sheet === other.sheet &&
      (tagNow.attrs.has('i') || !tag.attrs.has('i')) &&
      attr(tagNow, 'r') === ref &&
      sameAttrs(tag.attrs, tagNow.attrs, ['r', 'i']) &&
      writtenOnce(other.text, tagNow) &&
      entry.text.slice(tag.end) === other.text.slice(tagNow.end)
    );
  });
  if (!same) return [`${part} is not the chain the change leaves`];
  const around = (text: string, entries: readonly Found[]): string =>
    cutOut(
      text,
      entries.map(({ start, end }) => [start, end]),
    );
  return around(was, old) === around(now, got) ? [] : [`${part} changed outside its entries`];
}
