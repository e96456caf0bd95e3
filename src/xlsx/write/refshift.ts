/**
 * Where rows, columns, blocks and the references in a formula go: when lines are inserted or deleted, when a formula is
 * read from another cell, when a block is pasted with rows and columns swapped, and when one is cut and pasted.
 *
 * These are the rules by which Excel rewrites a workbook's references. They only reckon; whether a change may be made
 * has been asked before. A text with nothing to change comes back as the same string.
 */

import { Recent } from '../formula/recent.ts';
import { parseFormula } from '../formula/references.ts';
import type { FixedEdges, FormulaScan, RefKind, ScannedRef, SheetSpan } from '../formula/types.ts';
import { common, covers, meets, offset } from '../read/areas.ts';
import { reachOf } from '../read/lists.ts';
import { colName } from '../read/sheet.ts';
import type { Area, CellPlace } from '../read/types.ts';
import { MAX_COL, MAX_ROW } from '../read/view.ts';
import { onTheSheet, plainTranslated } from './plainrefs.ts';
import type { FormulaRewrite, LineChange } from './types.ts';

/** Whether a reference with this sheet prefix (null for none) points at the sheet that changes. */
export type OnSheet = (sheet: SheetSpan | null) => boolean;

/** An area that may be whole columns, whole rows or the whole sheet; absent is a cell or a block. */
export type Shiftable = Area & { readonly kind?: RefKind | 'sheet' | undefined };

/** A block cut and pasted: where it was, and how many rows and columns it went. */
export type BlockMove = {
  readonly from: Area;
  readonly dr: number;
  readonly dc: number;
  /** It lands in empty cells that are the same afterwards: what reads them goes on reading them. */
  readonly joins?: true | undefined;
  /** Whole lines that go into new ones between others of their sheet. */
  readonly between?: true | undefined;
};

/** The last row or column there is. */
export const axisEnd = (change: Pick<LineChange, 'axis'>): number => (change.axis === 'row' ? MAX_ROW : MAX_COL);

/** The last line a change inserts or deletes. */
export const lastLine = (change: LineChange): number => change.at + change.count - 1;

// ---- Lines and areas ----

/** A line's number after the change; null for one that is deleted or pushed off the sheet. */
export function moveIndex(index: number, change: LineChange): number | null {
  if (index < change.at) return index;
  if (change.insert) return index + change.count > axisEnd(change) ? null : index + change.count;
  return index > lastLine(change) ? index - change.count : null;
}

/** The line's number before the change, for a line that the change did not make. */
export function unmoveIndex(index: number, change: LineChange): number {
  if (change.insert) return index >= change.at + change.count ? index - change.count : index;
  return index >= change.at ? index + change.count : index;
}

/** A run of lines after the change. One that reached the sheet's end still does; null when all of it goes. */
export function moveSpan(first: number, last: number, change: LineChange): readonly [number, number] | null {
  const { at, count, insert } = change;
  if (insert) {
    const from = first >= at ? first + count : first;
    const to = last >= at ? last + count : last;
    return from > axisEnd(change) ? null : [from, Math.min(to, axisEnd(change))];
  }
  const end = lastLine(change);
  const from = first < at ? first : first > end ? first - count : at;
  const to = last < at ? last : last > end ? last - count : at - 1;
  return from > to ? null : [from, to];
}

/** The area's first and last line on the change's axis. */
export const linesOf = (area: Area, change: Pick<LineChange, 'axis'>): readonly [number, number] =>
  change.axis === 'row' ? [area.top, area.bottom] : [area.left, area.right];

/** Whether every line of the axis belongs to the area, so that nothing moves it; a rule's list writes C:C as C1:C1048576. */
export function spansAxis(area: Shiftable, change: Pick<LineChange, 'axis'>): boolean {
  if (area.kind === 'sheet' || area.kind === (change.axis === 'row' ? 'cols' : 'rows')) return true;
  const [first, last] = linesOf(area, change);
  return first === 1 && last === axisEnd(change);
}

export function moveArea<A extends Shiftable>(area: A, change: LineChange): A | null {
  if (spansAxis(area, change)) return area;
  const span = moveSpan(...linesOf(area, change), change);
  return span && withLines(area, change, span);
}

/** As `moveArea`, for a block that new lines inherit from: it grows over lines inserted right after it. */
export function growArea<A extends Shiftable>(area: A, change: LineChange): A | null {
  const moved = moveArea(area, change);
  if (moved === null || !change.insert || change.at === 1 || spansAxis(area, change)) return moved;
  if (linesOf(area, change)[1] !== change.at - 1) return moved;
  const [first, last] = linesOf(moved, change);
  return withLines(moved, change, [first, last + change.count]);
}

function withLines<A extends Shiftable>(area: A, change: LineChange, [first, last]: readonly [number, number]): A {
  return change.axis === 'row' ? { ...area, top: first, bottom: last } : { ...area, left: first, right: last };
}

/** The lines of a change as an area, across the whole sheet. */
export const areaOfLines = (change: LineChange): Area =>
  change.axis === 'row'
    ? { top: change.at, bottom: lastLine(change), left: 1, right: MAX_COL }
    : { left: change.at, right: lastLine(change), top: 1, bottom: MAX_ROW };

/** Whether an insertion between a block's lines, or a deletion of some but not all of them, cuts through it. */
export function cutsThrough(area: Area, change: LineChange): boolean {
  const [first, last] = linesOf(area, change);
  if (change.insert) return first < change.at && change.at <= last;
  return overlaps(area, change) && !(change.at <= first && last <= lastLine(change));
}

/** Whether the change's lines, as they now stand, meet the area. */
export function overlaps(area: Area, change: LineChange): boolean {
  const [first, last] = linesOf(area, change);
  return change.at <= last && first <= lastLine(change);
}

// ---- Writing a reference ----

/** What a written reference says. */
type Written = Shiftable & { readonly abs: FixedEdges; readonly spill?: boolean };

export function writeRef(area: Written): string {
  const { abs } = area;
  const left = (abs.left ? '$' : '') + colName(area.left);
  const right = (abs.right ? '$' : '') + colName(area.right);
  const top = (abs.top ? '$' : '') + area.top;
  const bottom = (abs.bottom ? '$' : '') + area.bottom;
  if (area.kind === 'cols') return `${left}:${right}`;
  if (area.kind === 'rows') return `${top}:${bottom}`;
  const spill = area.spill ? '#' : '';
  return area.kind === 'cell' ? left + top + spill : `${left}${top}:${right}${bottom}${spill}`;
}

const REF_ERROR = '#REF!';

/** Written from its first corner to its last, as Excel does, whichever of its edges the "$" marks have held back. */
function written(area: Written): string {
  if (!onTheSheet(area)) return REF_ERROR;
  const { top, left, bottom, right, abs } = area;
  const [rows, cols] = [top > bottom, left > right];
  if (!rows && !cols) return writeRef(area);
  return writeRef({
    ...area,
    ...(rows ? { top: bottom, bottom: top } : {}),
    ...(cols ? { left: right, right: left } : {}),
    abs: {
      ...(rows ? { top: abs.bottom, bottom: abs.top } : { top: abs.top, bottom: abs.bottom }),
      ...(cols ? { left: abs.right, right: abs.left } : { left: abs.left, right: abs.right }),
    },
  });
}

// ---- Rewriting a formula ----

/** What takes a reference's place: the text after its sheet prefix or, with `whole`, the prefix too. Null: nothing. */
type Replacement = { readonly text: string; readonly whole?: boolean; readonly lost?: boolean } | null;

const untouched = (text: string, bad: boolean): FormulaRewrite => ({ text, changed: false, bad, lost: false });

/** The latest texts as scanned, valid for ever: one formula is read from many cells, and compared with its neighbours'. */
const scans = new Recent<FormulaScan>();

export const scanned = (text: string): FormulaScan => scans.of(text, parseFormula);

/** The formula with its references replaced, those into other workbooks left out. */
function rewrite(text: string, replace: (ref: ScannedRef) => Replacement): FormulaRewrite {
  const scan = scanned(text);
  if (scan.bad) return untouched(text, true);
  let now = '';
  let cursor = 0;
  let lost = false;
  for (const ref of scan.refs) {
    const replacement = ref.external ? null : replace(ref);
    if (replacement === null) continue;
    lost ||= replacement.lost === true;
    const from = ref.at + (replacement.whole ? 0 : ref.prefixLen);
    const to = ref.at + ref.len;
    if (to - from === replacement.text.length && text.startsWith(replacement.text, from)) continue;
    now += text.slice(cursor, from) + replacement.text;
    cursor = to;
  }
  if (cursor === 0) return { text, changed: false, bad: false, lost };
  return { text: now + text.slice(cursor), changed: true, bad: false, lost };
}

const isRun = (sheet: SheetSpan | null): boolean => sheet !== null && sheet.to !== null;

/**
 * The formula with each reference where `moved` says it is now: the very reference for one that stays, null for one that
 * is gone.
 */
export function movedReferences(
  text: string,
  moved: (sheet: SheetSpan | null, area: ScannedRef) => Written | null,
): FormulaRewrite {
  return rewrite(text, ref => {
    const now = moved(ref.sheet, ref);
    if (now === ref) return null;
    return now === null ? { text: REF_ERROR, lost: true } : { text: writeRef(now) };
  });
}

/** The formula once the sheet that `onSheet` accepts is gone: each reference to it is the error that Excel leaves there. */
export const withoutReferences = (text: string, onSheet: OnSheet): string =>
  rewrite(text, ref => (isRun(ref.sheet) || !onSheet(ref.sheet) ? null : { text: REF_ERROR, whole: true })).text;

/** The formula after rows or columns were inserted or deleted on the sheet that `onSheet` accepts. */
export function shiftFormula(text: string, change: LineChange, onSheet: OnSheet): FormulaRewrite {
  return rewrite(text, ref => {
    if (isRun(ref.sheet) || !onSheet(ref.sheet)) return null;
    const moved = moveArea(ref, change);
    return moved === null ? { text: REF_ERROR, lost: true } : { text: writeRef(moved) };
  });
}

/** Whether a formula is a plain figure, as the limits of most rules are: nothing changes it. */
export const isFigure = (text: string): boolean => /^-?\d+(?:\.\d+)?$/.test(text);

/** The first run of sheets that a formula names and `has` accepts, or null. */
export function runNamed(text: string, has: (run: SheetSpan) => boolean): SheetSpan | null {
  if (!text.includes('!') || !text.includes(':')) return null;
  const found = scanned(text).prefixes.find(({ sheet, external }) => !external && isRun(sheet) && has(sheet!));
  return found?.sheet ?? null;
}

/** Whether a formula cannot be read, so that nothing can be said of where its references go. */
export const isUnread = (text: string): boolean => scanned(text).bad;

/**
 * The last line that a formula names on the sheet that `onSheet` accepts; 0 for none. What comes or goes further on moves
 * no reference of it.
 */
export function lastNamed(text: string, change: Pick<LineChange, 'axis'>, onSheet: OnSheet): number {
  const { bad, refs } = scanned(text);
  if (bad) return axisEnd(change);
  let last = 0;
  for (const ref of refs) {
    if (ref.external || isRun(ref.sheet) || !onSheet(ref.sheet) || spansAxis(ref, change)) continue;
    last = Math.max(last, ...linesOf(ref, change));
  }
  return last;
}

/**
 * The formula of cells that have all lines of the axis, as the first of the inserted ones reads it: what is written
 * without "$" is as far from it as it was from the first cell before.
 */
export function shiftFixed(text: string, change: LineChange, onSheet: OnSheet): string {
  return rewrite(text, ref => {
    if (isRun(ref.sheet) || !onSheet(ref.sheet)) return null;
    const moved = moveArea(ref, change);
    if (moved === null) return { text: REF_ERROR };
    const { abs } = ref;
    const [top, bottom] = [abs.top ? moved.top : ref.top, abs.bottom ? moved.bottom : ref.bottom];
    const [left, right] = [abs.left ? moved.left : ref.left, abs.right ? moved.right : ref.right];
    return { text: writeRef({ ...ref, top, left, bottom, right }) };
  }).text;
}

/** The formula as a cell so many rows and columns away reads it: what is written without "$" moves along. */
export function translateFormula(
  text: string,
  dr: number,
  dc: number,
): { readonly text: string; readonly bad: boolean } {
  if (dr === 0 && dc === 0) return { text, bad: scanned(text).bad };
  const plainly = plainTranslated(text, dr, dc);
  if (plainly !== null) return plainly;
  const { text: now, bad } = rewrite(text, ref => {
    const { abs, kind } = ref;
    const rows = kind === 'cols' ? 0 : dr;
    const cols = kind === 'rows' ? 0 : dc;
    return {
      text: written({
        ...ref,
        top: ref.top + (abs.top ? 0 : rows),
        bottom: ref.bottom + (abs.bottom ? 0 : rows),
        left: ref.left + (abs.left ? 0 : cols),
        right: ref.right + (abs.right ? 0 : cols),
      }),
    };
  });
  return { text: now, bad };
}

/** A corner of a reference with its "$" marks. */
type Corner = CellPlace & { readonly rowFixed: boolean; readonly colFixed: boolean };

/**
 * The formula of a cell pasted elsewhere with rows and columns swapped. `mixed`: it holds something that cannot be
 * swapped (whole rows or columns, a corner fixed one way only), and comes back as it was.
 */
export function transposeFormula(
  text: string,
  from: CellPlace,
  to: CellPlace,
): { readonly text: string; readonly bad: boolean; readonly mixed: boolean } {
  let mixed = false;
  const swapped = (corner: Corner): Corner => {
    if (corner.rowFixed !== corner.colFixed) mixed = true;
    if (corner.rowFixed) return corner;
    return { ...corner, row: to.row + (corner.col - from.col), col: to.col + (corner.row - from.row) };
  };
  const { text: now, bad } = rewrite(text, ref => {
    if (ref.kind === 'cols' || ref.kind === 'rows') mixed = true;
    if (mixed) return null;
    const { abs } = ref;
    const a = swapped({ row: ref.top, col: ref.left, rowFixed: abs.top, colFixed: abs.left });
    const b = swapped({ row: ref.bottom, col: ref.right, rowFixed: abs.bottom, colFixed: abs.right });
    return {
      text: written({
        ...ref,
        ...{ top: a.row, bottom: b.row, left: a.col, right: b.col },
        abs: { top: a.rowFixed, bottom: b.rowFixed, left: a.colFixed, right: b.colFixed },
      }),
    };
  });
  return { text: mixed ? text : now, bad, mixed };
}

/** The formula after a block was cut and pasted on the sheet that `onSheet` accepts, which is told the reference too. */
export function moveFormula(
  text: string,
  move: BlockMove,
  onSheet: (sheet: SheetSpan | null, ref: ScannedRef) => boolean,
): FormulaRewrite {
  const landed = offset(move.from, move.dr, move.dc);
  return rewrite(text, ref => {
    if (isRun(ref.sheet) || !onSheet(ref.sheet, ref)) return null;
    if (covers(move.from, ref)) return { text: writeRef(offset(ref, move.dr, move.dc)) };
    const still = move.between ? holdingStill(ref, move, landed) : null;
    if (still) return { text: writeRef(still) };
    return covers(landed, ref) && !move.joins ? { text: REF_ERROR, lost: true } : null;
  });
}

/** What had the lines that moved, and all those that they went past, has them still: it grows over them at its end. */
function holdingStill<A extends Area>(ref: A, { from, dc }: BlockMove, landed: Area): A | null {
  if (dc !== 0) {
    if (ref.left > from.left || ref.right < from.right) return null;
    if (ref.right === landed.left - 1) return { ...ref, right: landed.right };
    return ref.left === landed.right + 1 ? { ...ref, left: landed.left } : null;
  }
  if (ref.top > from.top || ref.bottom < from.bottom) return null;
  if (ref.bottom === landed.top - 1) return { ...ref, bottom: landed.bottom };
  return ref.top === landed.bottom + 1 ? { ...ref, top: landed.top } : null;
}

type AcrossContext = {
  /** Which of the two sheets a prefix (null for none) means, seen from where the formula was. */
  readonly at: (sheet: SheetSpan | null, ref: ScannedRef) => 'src' | 'dst' | null;
  /** The formula is one of the block's own and went with it. */
  readonly moved: boolean;
  /** The two sheets as a formula writes them, with "!". */
  readonly srcPrefix: string;
  readonly dstPrefix: string;
};

/**
 * The formula after a block was cut on one sheet and pasted on another. `split`: a range it reads would be left in two
 * pieces, which one reference cannot say; the caller refuses the move.
 */
export function moveAcrossFormula(
  text: string,
  move: BlockMove,
  context: AcrossContext,
): FormulaRewrite & { readonly split: boolean } {
  const { from, dr, dc } = move;
  const landed = offset(from, dr, dc);
  let split = false;
  const answer = rewrite(text, ref => {
    if (isRun(ref.sheet)) return null;
    const where = context.at(ref.sheet, ref);
    if (where === 'dst') return covers(landed, ref) ? { text: REF_ERROR, lost: true } : null;
    if (where !== 'src') return null;

    const plain = ref.prefixLen === 0;
    // Whole columns and rows go only as a whole.
    const stays = ref.kind === 'cols' || ref.kind === 'rows' ? !covers(from, ref) : !meets(from, ref);
    if (stays) {
      if (!context.moved || !plain) return null;
      return { text: context.srcPrefix + text.slice(ref.at, ref.at + ref.len), whole: true };
    }
    let part: ScannedRef = ref;
    if (!covers(from, ref)) {
      if (!context.moved) {
        const rest = leftOf(ref, from);
        split ||= rest === null;
        return rest && { text: writeRef(rest) };
      }
      part = { ...ref, ...common(ref, from) };
    }
    const now = writeRef(offset(part, dr, dc));
    return context.moved && plain ? { text: now } : { text: context.dstPrefix + now, whole: true };
  });
  return split ? { ...untouched(text, false), lost: answer.lost, split } : { ...answer, split };
}

/** What a cut leaves of a range, when that is one block. */
function leftOf(range: ScannedRef, cut: Area): ScannedRef | null {
  if (cut.left <= range.left && range.right <= cut.right) {
    if (cut.top <= range.top) return { ...range, top: cut.bottom + 1 };
    if (range.bottom <= cut.bottom) return { ...range, bottom: cut.top - 1 };
  }
  if (cut.top <= range.top && range.bottom <= cut.bottom) {
    if (cut.left <= range.left) return { ...range, left: cut.right + 1 };
    if (range.right <= cut.right) return { ...range, right: cut.left - 1 };
  }
  return null;
}

// ---- One text held for many cells ----

/**
 * Whether one text, written as `anchor` reads it and read by every cell of `members` moved by its own offset, can still
 * say after the change what each of them meant before. `here`: the members are on the sheet that changes.
 *
 * What an edge of a reference does can differ only where the member, or the line it reads, crosses an edge of the
 * change, so the lines beside those edges are tried and no others.
 */
export function anchoredHolds(
  text: string,
  anchor: CellPlace,
  members: readonly Area[],
  change: LineChange,
  onSheet: OnSheet,
  here = true,
): boolean {
  const scan = parseFormula(text);
  if (scan.bad) return false;
  const rows = change.axis === 'row';
  const base = rows ? anchor.row : anchor.col;
  const [low, high] = reachOf(members.flatMap(area => linesOf(area, change)));
  const end = lastLine(change);
  const limit = axisEnd(change);

  const holds = (edge: number): boolean => {
    const d = edge - base;
    const beside = [change.at - 1, change.at, end, end + 1];
    const tried = [low, high, ...beside, ...beside.map(line => line - d)].filter(line => low <= line && line <= high);
    let first: number | 'lost' | null = null;
    for (const line of tried) {
      const own = here ? moveIndex(line, change) : line;
      const read = line + d;
      if (own === null || read < 1 || read > limit) continue;
      const moved = moveIndex(read, change);
      const outcome = moved === null ? 'lost' : moved - read - (own - line);
      if (first !== null && outcome !== first) return false;
      first = outcome;
    }
    return true;
  };

  return scan.refs.every(ref => {
    if (ref.external || isRun(ref.sheet) || !onSheet(ref.sheet) || spansAxis(ref, change)) return true;
    const [first, last] = linesOf(ref, change);
    const fixed = rows ? [ref.abs.top, ref.abs.bottom] : [ref.abs.left, ref.abs.right];
    return (fixed[0] || holds(first)) && (fixed[1] || holds(last));
  });
}
