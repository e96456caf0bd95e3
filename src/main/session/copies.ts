/**
 * A block of cells as it goes in elsewhere: what a paste, a fill and a copied drag hand the rail. How many cells that
 * makes is asked before any is built.
 */

import type { PasteWay } from '../../bridge/types.ts';
import { areaAt } from '../../xlsx/formula/areaindex.ts';
import { areaRef, covers, meets, sameArea, wholeKind } from '../../xlsx/rail/areas.ts';
import type { CopiedLine, PasteItem } from '../../xlsx/rail/cells/paste.ts';
import { linesOver } from '../../xlsx/rail/cells/wholelines.ts';
import type { Rail } from '../../xlsx/rail/index.ts';
import { cellKey } from '../../xlsx/rail/kinds.ts';
import type { EntryValue, LineChange } from '../../xlsx/rail/types/entries.ts';
import { oneCell } from '../../xlsx/read/areas.ts';
import { notesOf, threadsOf } from '../../xlsx/read/drawings.ts';
import { addAll } from '../../xlsx/read/lists.ts';
import type { Area, CellPlace } from '../../xlsx/read/types.ts';
import { cellRef } from '../../xlsx/read/view.ts';
import { areasNamed } from '../../xlsx/tools/links.ts';
import type { CellsCopied } from '../../xlsx/tools/rulecells.ts';
import { moveArea, translateFormula, transposeFormula } from '../../xlsx/write/refshift.ts';
import { lastCellOf } from '../sheets/index.ts';
import { positionOf } from './addresses.ts';
import { shownAnswer } from './byhand.ts';
import { refused } from './steps.ts';
import type { Copied, Refusal, SessionState, SheetKey } from './types.ts';

/** A block to be copied, and whether it stands for whole rows or columns. */
type Source = Pick<Copied, 'key' | 'area' | 'whole' | 'pieces'> & {
  /** Formulas go along as what they show. */
  readonly answers?: boolean;
};

type CopiedCells = {
  readonly ok: true;
  readonly cells: readonly (readonly PasteItem[])[];
  /** The areas joined with them, and the sizes of whole lines. */
  readonly merges: readonly Area[];
  readonly lines: readonly CopiedLine[];
  /** Where they go in, and that with the unused rest of whole lines. */
  readonly area: Area;
  readonly over: Area;
};

/** What stands on the cells copied, such as notes and links, and goes along with them. */
export type GoesAlong = {
  readonly ok: true;
  readonly any: boolean;
  /** Puts it in as members of the change that carries it. */
  readonly put: (group: number) => void;
};

export const NOTHING_ALONG: GoesAlong = { ok: true, any: false, put: () => {} };

export const heightOf = ({ top, bottom }: Area): number => bottom - top + 1;
export const widthOf = ({ left, right }: Area): number => right - left + 1;

/** The block of a size that begins in a cell. */
export const sized = (top: number, left: number, height: number, width: number): Area => ({
  top,
  left,
  bottom: top + height - 1,
  right: left + width - 1,
});

/**
 * The block being copied goes along with its cells where rows or columns are put in or taken out beside it: whoever makes
 * room for it pastes it next. False where it is no longer what was copied.
 */
export function copyGoesAlong(session: SessionState, key: SheetKey, places: readonly LineChange[]): boolean {
  const { copied } = session;
  if (copied === null || copied.key !== key) return copied !== null;
  const along = (was: Area): readonly Area[] => {
    const now = places.reduce<Area | null>((area, place) => area && moveArea(area, place), was);
    return now && heightOf(now) === heightOf(was) && widthOf(now) === widthOf(was) ? [now] : [];
  };
  const [area] = along(copied.area);
  const pieces = copied.pieces?.flatMap(along);
  if (area === undefined || pieces?.length !== copied.pieces?.length) return false;
  session.copied = { ...copied, area, ...(pieces && { pieces }) };
  return true;
}

// ---- Whole rows and columns ---------------------------------------------------------------------------------------------------

type WholeLines = 'rows' | 'cols' | 'sheet' | null;
export const linesWord = (whole: 'rows' | 'cols'): string => (whole === 'rows' ? 'rows' : 'columns');

/** The last cell that a sheet uses; its first where the sheet is gone. */
function usedTo(session: SessionState, key: SheetKey): CellPlace {
  const index = positionOf(session, key);
  return index < 0 ? { row: 1, col: 1 } : lastCellOf(session.prep, index);
}

/** Whole rows or columns as far as their sheet is used, or as far as any of some sheets is. */
export function asUsed(
  session: SessionState,
  area: Area,
  whole: 'rows' | 'cols',
  ...sheets: readonly SheetKey[]
): Area {
  const ends = sheets.map(key => usedTo(session, key));
  return whole === 'rows'
    ? { ...area, left: 1, right: Math.max(1, ...ends.map(({ col }) => col)) }
    : { ...area, top: 1, bottom: Math.max(1, ...ends.map(({ row }) => row)) };
}

/** The cells that a whole sheet uses. */
export const usedCells = (session: SessionState, key: SheetKey): Area => {
  const { row, col } = usedTo(session, key);
  return sized(1, 1, row, col);
};

/** A block as a person chose it: whole rows and columns go on past what is used of them. */
export const asChosen = (area: Area, whole: 'rows' | 'cols' | null): Area =>
  whole === null ? area : linesOver(area, whole);

/** How rules go along with cells put in where some pieces show: they may hold for more of whole lines than is used. */
export const rulesAlong = (
  { area: from, whole }: Pick<Copied, 'area' | 'whole'>,
  { area, over }: Pick<CopiedCells, 'area' | 'over'>,
  shown: readonly Area[],
): readonly CellsCopied[] =>
  shown.map(piece => ({ from: asChosen(from, whole), to: over, within: covers(piece, area) ? over : piece }));

/** Whole lines go in only where lines begin. */
export function wholeLinesProblem(whole: 'rows' | 'cols' | null, { top, left }: Area): string | null {
  if (whole === 'rows' && left !== 1) return 'Whole rows go in at column A. Choose a row, or a cell in column A.';
  if (whole === 'cols' && top !== 1) return 'Whole columns go in at row 1. Choose a column, or a cell in row 1.';
  return null;
}

export const wholeOf = (area: Area): WholeLines => wholeKind(area);

// ---- The cells ------------------------------------------------------------------------------------------------------------------

/** Every copy of a block that a chosen block takes, or why it cannot be copied there. */
export function copiedCells(
  session: SessionState,
  rail: Rail,
  source: Source,
  chosen: Area,
  way: PasteWay,
  targetKey: SheetKey,
): CopiedCells | Refusal {
  const { key, whole, pieces, answers = false } = source;
  if (pieces) return copiedPieces(session, rail, key, pieces, chosen, way, targetKey);
  const from = whole === null ? source.area : asUsed(session, source.area, whole, key, targetKey);
  const isSpread = whole === null && isOverColumns(rail, { key, from }, chosen, way);
  const target = isSpread ? asUsed(session, chosen, 'cols', targetKey) : chosen;
  const [height, width] = way === 'transposed' ? [widthOf(from), heightOf(from)] : [heightOf(from), widthOf(from)];
  const down = heightOf(target) % height === 0 ? heightOf(target) / height : 0;
  const across = widthOf(target) % width === 0 ? widthOf(target) / width : 0;
  const times =
    whole === 'rows'
      ? [down || 1, 1]
      : whole === 'cols'
        ? [1, across || 1]
        : down > 0 && across > 0
          ? [down, across]
          : [1, 1];
  const [rows, cols] = [height * (times[0] as number), width * (times[1] as number)];
  const early = rail.pasteProblem(targetKey, target.top, target.left, rows, cols);
  if (early) return refused(early);
  const area = sized(target.top, target.left, rows, cols);
  const over = asChosen(area, isSpread ? 'cols' : whole);

  const joined = joinedInside(rail, key, from);
  if (way === 'transposed' && joined[0]) {
    return refused(
      `${areaRef(joined[0])} is a merged area. Pasting part of merged cells is not built yet: paste all of them.`,
    );
  }
  const looks = way === 'formats' || isSpread;
  const lines =
    (whole === null && !isSpread) || !(looks || way === 'all')
      ? []
      : linesOf(rail, { key, from, isSpread }, { key: targetKey, area }, whole === 'rows' ? 'row' : 'col', looks);
  const items = itemsOf(session, rail, key, from, way, targetKey, area, answers);
  if (!Array.isArray(items)) return items as Refusal;
  const cells = height * width === 1 ? ontoJoined(rail, items, targetKey, area) : items;
  if (way === 'values' || way === 'formulas') {
    return {
      ok: true,
      cells: joined.length === 0 ? cells : uncovered(rail, cells, { from, joined }, targetKey, area),
      merges: [],
      lines,
      area,
      over,
    };
  }
  const merges: Area[] = [];
  for (let top = area.top; top <= area.bottom; top += height) {
    for (let left = area.left; left <= area.right; left += width) {
      for (const one of joined) {
        merges.push(sized(top + one.top - from.top, left + one.left - from.left, heightOf(one), widthOf(one)));
      }
    }
  }
  if (way !== 'formats' || merges.length === 0) return { ok: true, cells, merges, lines, area, over };
  const made = newlyJoined(rail, targetKey, merges);
  return typeof made === 'string' ? refused(made) : { ok: true, cells, merges: made, lines, area, over };
}

/** One cell goes into joined ones as into any other: what they cover takes its look alone, and nothing that would be counted. */
function ontoJoined(
  rail: Rail,
  cells: readonly (readonly PasteItem[])[],
  targetKey: SheetKey,
  area: Area,
): readonly (readonly PasteItem[])[] {
  const joined = joinedInside(rail, targetKey, area);
  if (joined.length === 0) return cells;
  const made = cells.map(items => [...items]);
  for (const { top, left, bottom, right } of joined) {
    for (let row = top; row <= bottom; row++) {
      const items = made[row - area.top] as PasteItem[];
      for (let col = row === top ? left + 1 : left; col <= right; col++) {
        items[col - area.left] = { need: items[col - area.left]?.need };
      }
    }
  }
  return made;
}

/** Joined cells hold what their first one does. The others empty the cells they go to, where those are not joined themselves. */
function uncovered(
  rail: Rail,
  cells: readonly (readonly PasteItem[])[],
  { from, joined }: { readonly from: Area; readonly joined: readonly Area[] },
  targetKey: SheetKey,
  area: Area,
): readonly (readonly PasteItem[])[] {
  const there = joinedOn(rail, targetKey);
  return cells.map((items, down) =>
    items.map((item, across) => {
      const source = { row: from.top + (down % heightOf(from)), col: from.left + (across % widthOf(from)) };
      const to = { row: area.top + down, col: area.left + across };
      return isCovered(joined, source) && isCovered(there, to) ? {} : item;
    }),
  );
}

/** The areas that looks join where they go, or why one cannot be joined there: what it would cover is not lost in silence. */
function newlyJoined(rail: Rail, key: SheetKey, merges: readonly Area[]): readonly Area[] | string {
  const there = joinedOn(rail, key);
  const made = merges.filter(one => !there.some(other => sameArea(one, other)));
  for (const one of made) {
    const other = there.find(area => meets(area, one));
    if (other) return `${areaRef(other)} is a merged area, joined otherwise than what was copied. Separate it first.`;
    for (let { top: row } = one; row <= one.bottom; row++) {
      for (let { left: col } = one; col <= one.right; col++) {
        const isFirst = row === one.top && col === one.left;
        if (!isFirst && rail.contentAt(key, row, col).shown.kind !== 'blank') {
          return `${cellRef(row, col)} holds something, which the look of joined cells would cover. Empty it first.`;
        }
      }
    }
  }
  return made;
}

/** Rows that a filter left showing go in one under the other, as in Excel with what their formulas show. */
function copiedPieces(
  session: SessionState,
  rail: Rail,
  key: SheetKey,
  pieces: readonly Area[],
  { top, left }: Area,
  way: PasteWay,
  targetKey: SheetKey,
): CopiedCells | Refusal {
  if (way === 'transposed') {
    return refused(
      'These rows were copied from a sifted list. Swapping them round is not built yet: paste them as they are, and copy those.',
    );
  }
  const width = widthOf(pieces[0] as Area);
  const height = pieces.reduce((rows, piece) => rows + heightOf(piece), 0);
  const early = rail.pasteProblem(targetKey, top, left, height, width);
  if (early) return refused(early);
  const cells: (readonly PasteItem[])[] = [];
  const merges: Area[] = [];
  for (const piece of pieces) {
    const to = { key, area: piece, whole: null, answers: true };
    const at = sized(top + cells.length, left, heightOf(piece), width);
    const made = copiedCells(session, rail, to, at, way, targetKey);
    if (!made.ok) return made;
    addAll(cells, made.cells);
    addAll(merges, made.merges);
  }
  const area = sized(top, left, height, width);
  return { ok: true, cells, merges, lines: [], area, over: area };
}

const joinedOn = (rail: Rail, key: SheetKey): readonly Area[] => {
  const part = rail.sheetInfo(key)?.part ?? null;
  return part === null ? [] : rail.mergesOf(part);
};

export const joinedInside = (rail: Rail, key: SheetKey, area: Area): readonly Area[] =>
  joinedOn(rail, key).filter(one => covers(area, one));

/** Whether one of these joined areas covers a cell, and shows another. */
export function isCovered(joined: readonly Area[], { row, col }: CellPlace): boolean {
  const area = areaAt(joined, row, col);
  return area !== undefined && (area.top !== row || area.left !== col);
}

const NOTHING: ReturnType<Rail['contentAt']> = {
  value: { kind: 'blank', v: null },
  shown: { kind: 'blank', v: null },
};

function itemsOf(
  session: SessionState,
  rail: Rail,
  key: SheetKey,
  from: Area,
  way: PasteWay,
  targetKey: SheetKey,
  area: Area,
  answers: boolean,
): readonly (readonly PasteItem[])[] | Refusal {
  const swapped = way === 'transposed';
  const cells = Array.from({ length: heightOf(area) }, () => new Array<PasteItem>(widthOf(area)));
  const [height, width] = swapped ? [widthOf(from), heightOf(from)] : [heightOf(from), widthOf(from)];
  const goesAlong = way === 'values' || way === 'formats' || answers ? null : rail.spilledWithin(key, from);
  const there = rail.namesThere(key, targetKey);
  for (let row = from.top; row <= from.bottom; row++) {
    for (let col = from.left; col <= from.right; col++) {
      const held = way === 'formats' ? null : goesAlong?.({ row, col }) ? NOTHING : rail.contentAt(key, row, col);
      if (held?.why !== undefined && way !== 'values') return refused(held.why);
      const need = way === 'values' || way === 'formulas' ? undefined : rail.needOf(key, row, col);
      const content = held?.why === undefined ? held?.value : held.shown;
      const own = content?.kind === 'f' ? content : null;
      const formula = own && there.written(own.text);
      // By hand a formula may show an answer from before; that is what a person sees and copies.
      const shows = formula !== null && session.hand ? shownAnswer(session, rail, key, row, col) : null;
      const plain = way === 'values' || (answers && formula !== null);
      // Without its look a text comes plain, too.
      const bare = way === 'formulas' && content?.kind === 's';
      const value: EntryValue | undefined = plain ? plainly(shows ?? held?.shown) : bare ? plainly(content) : content;
      const [first, second] = swapped ? [col - from.left, row - from.top] : [row - from.top, col - from.left];
      for (let down = first; down < heightOf(area); down += height) {
        for (let across = second; across < widthOf(area); across += width) {
          const to = { row: area.top + down, col: area.left + across };
          let item: PasteItem = { value, need };
          if (own !== null && formula !== null && !plain) {
            const text = swapped ? swappedText(formula, { row, col }, to) : movedText(formula, { row, col }, to);
            if (text === null) return refused(notSwapped(row, col));
            item = { value: { ...own, text }, need };
            session.handNote?.copied.set(cellKey(targetKey, to.row, to.col), shows);
          }
          (cells[down] as PasteItem[])[across] = item;
        }
      }
    }
  }
  return cells;
}

/** An answer as a value of its own, without what it was worked out from. */
const plainly = (value: EntryValue | null | undefined): EntryValue | undefined =>
  value && value.kind !== 'f' ? ({ kind: value.kind, v: value.v } as EntryValue) : undefined;

/** A formula that cannot be read keeps its text. */
function movedText(text: string, from: CellPlace, to: CellPlace): string {
  const moved = translateFormula(text, to.row - from.row, to.col - from.col);
  return moved.bad ? text : moved.text;
}

function swappedText(text: string, from: CellPlace, to: CellPlace): string | null {
  const swapped = transposeFormula(text, from, to);
  return swapped.mixed ? null : swapped.bad ? text : swapped.text;
}

const notSwapped = (row: number, col: number): string =>
  `${cellRef(row, col)} holds a formula whose references cannot be swapped round yet (one fixed only one way, or a whole column or row). Paste it the usual way.`;

/** What each whole line that is gone over is to be like. With looks alone it keeps its size. */
function linesOf(
  rail: Rail,
  { key, from, isSpread }: { readonly key: SheetKey; readonly from: Area; readonly isSpread: boolean },
  target: { readonly key: SheetKey; readonly area: Area },
  axis: 'row' | 'col',
  looks: boolean,
): readonly CopiedLine[] {
  const [first, last] = axis === 'row' ? [from.top, from.bottom] : [from.left, from.right];
  const [start, end] = axis === 'row' ? [target.area.top, target.area.bottom] : [target.area.left, target.area.right];
  const likes = Array.from({ length: last - first + 1 }, (_, at) =>
    isSpread ? { size: null, need: rail.needOf(key, from.top, first + at) } : rail.lineNow(key, axis, first + at),
  );
  return Array.from({ length: end - start + 1 }, (_, i) => {
    const [at, like] = [start + i, likes[i % likes.length]!];
    return { axis, at, like: looks ? { ...rail.lineNow(target.key, axis, at), need: like.need } : like };
  });
}

/**
 * Whether whole columns are given the looks of one row of cells, or emptied with them: that is done as far as their sheet is
 * used, and to the columns themselves. Figures would have to go into a million cells.
 */
function isOverColumns(
  rail: Rail,
  { key, from: { top, bottom, left, right } }: { readonly key: SheetKey; readonly from: Area },
  chosen: Area,
  way: PasteWay,
): boolean {
  if (wholeOf(chosen) !== 'cols' || top !== bottom || widthOf(chosen) % (right - left + 1) !== 0) return false;
  if (joinedOn(rail, key).some(one => meets(one, { top, bottom, left, right }))) return false;
  if (way !== 'all') return way === 'formats';
  return Array.from({ length: right - left + 1 }, (_, at) => rail.contentAt(key, top, left + at)).every(
    ({ why, shown }) => why === undefined && shown.kind === 'blank',
  );
}

// ---- What stands on cells besides ---------------------------------------------------------------------------------------------------

/** Where something would be met: in the block copied, if one is, then in the block gone over. */
type Way = { readonly key: SheetKey; readonly area: Area };

type AreasOn = (session: SessionState, index: number, part: string) => readonly Area[];

/** What is met first, and whether it goes along or lies where the cells would go in. */
function firstIn(
  session: SessionState,
  places: readonly [source: Way | null, target: Way],
  areasOn: AreasOn,
): { readonly ref: string; readonly goesAlong: boolean } | null {
  for (const place of places) {
    const index = place === null ? -1 : positionOf(session, place.key);
    const part = session.prep.book.sheets[index]?.part ?? null;
    if (place === null || part === null) continue;
    const found = areasOn(session, index, part).find(area => meets(area, place.area));
    if (found) return { ref: areaRef(found), goesAlong: place === places[0] };
  }
  return null;
}

const asCells = (places: readonly CellPlace[]): readonly Area[] => places.map(({ row, col }) => oneCell(row, col));

/** Answers the sentence for the first of a kind met, `words` being what is done to its cells; null for none. */
const inTheWay =
  (what: string, areasOn: AreasOn, help = '') =>
  (session: SessionState, source: Way | null, target: Way, words: string, instead = help): string | null => {
    const found = firstIn(session, [source, target], areasOn);
    if (found === null) return null;
    const how = found.goesAlong ? `with ${what}s` : 'over one';
    return `${found.ref} has a ${what}. ${words} ${how} is not built yet${instead}.`;
  };

const linksInTheWay = inTheWay(
  'link',
  ({ prep }, index) => (prep.reader.sheet(index)?.hyperlinks ?? []).flatMap(({ ref }) => areasNamed(ref)),
  ': paste the cells whole, or take the link away first',
);
const notesInTheWay = inTheWay('note', ({ prep }, _, part) => asCells(notesOf(prep.book.pkg, part)));
/** The last argument is what can be done, to end the sentence with. */
export const threadsInTheWay = inTheWay('comment', ({ prep }, _, part) => asCells(threadsOf(prep.book.pkg, part)));

/** The first link, note or comment met. */
export const besidesInTheWay = (session: SessionState, source: Way | null, target: Way, words: string): string | null =>
  linksInTheWay(session, source, target, words) ??
  notesInTheWay(session, source, target, words) ??
  threadsInTheWay(session, source, target, words);
