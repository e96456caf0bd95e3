/**
 * What the check of a row or column change reads with: formulas as each cell reads them, whether one was moved exactly,
 * and lists of cells.
 *
 * Only the rules of the change are shared with what wrote it: where a line, an area and a formula read from another cell
 * go. Everything else is read from the two texts.
 */
import { areaAt, parseFormula } from '../formula/references.ts';
import type { ScannedRef, SheetSpan } from '../formula/types.ts';
import { cellsOf, parseRange, scanSheet } from '../read/sheet.ts';
import { findTag } from '../read/tags.ts';
import type { Area, CellPlace, CellRecord, RowEntry, ScannedSheet, TagRecord } from '../read/types.ts';
import { moveArea, moveIndex, translateFormula } from '../write/refshift.ts';
import type { LineChange } from '../write/types.ts';
import { refOfArea } from './text.ts';

/** Whether a reference with this sheet prefix (null for none) reads the sheet that changed. */
export type ReadsChanged = (sheet: SheetSpan | null) => boolean;

// ---- Places -------------------------------------------------------------------------------------------------------------

/** Where a cell stands after the change; null when its line is deleted. */
export function placeAfter({ row, col }: CellPlace, change: LineChange): CellPlace | null {
  const to = moveIndex(change.axis === 'row' ? row : col, change);
  if (to === null) return null;
  return change.axis === 'row' ? { row: to, col } : { row, col: to };
}

/** A line that the change made. */
export const isNew = (line: number, { insert, at, count }: LineChange): boolean =>
  insert && at <= line && line < at + count;

/** The cells an address names: a cell, a block, or whole columns or rows; null for anything else. */
export function areaIn(ref: string | null): Area | null {
  if (ref === null) return null;
  const block = parseRange(ref);
  if (block !== null) return block;
  const lines = areaAt(ref);
  if (lines === null || lines.len !== ref.length || (lines.kind !== 'cols' && lines.kind !== 'rows')) return null;
  const { top, left, bottom, right } = lines;
  return { top, left, bottom, right };
}

/** The areas of a list of cells; what cannot be read is left out. */
export const areasIn = (list: string | null): Area[] => (list ?? '').split(/\s+/).flatMap(piece => areaIn(piece) ?? []);

export type Move = (area: Area, change: LineChange) => Area | null;

/**
 * Whether an address stands where the change puts it. One that did not move may be written as it was, and one that
 * cannot be read must be.
 */
export function movedRef(was: string | null, now: string | null, change: LineChange, move: Move = moveArea): boolean {
  const area = areaIn(was);
  if (area === null) return was === now;
  const to = move(area, change);
  return to !== null && now !== null && saysAreas(was!, now, [area], [to]);
}

/** Whether `now` names exactly `wanted`, in the spelling of this format or, where nothing moved, in that of the file. */
export function saysAreas(was: string, now: string, before: readonly Area[], wanted: readonly Area[]): boolean {
  const text = wanted.map(refOfArea).join(' ');
  return now === text || (now === was && text === before.map(refOfArea).join(' '));
}

// ---- Formulas -------------------------------------------------------------------------------------------------------------

const sameRef = (a: ScannedRef, b: ScannedRef): boolean =>
  a.kind === b.kind &&
  a.spill === b.spill &&
  a.top === b.top &&
  a.left === b.left &&
  a.bottom === b.bottom &&
  a.right === b.right &&
  a.abs.top === b.abs.top &&
  a.abs.left === b.abs.left &&
  a.abs.bottom === b.abs.bottom &&
  a.abs.right === b.abs.right;

const LOST = '#REF!';

/**
 * Whether a formula is another with every reference into the changed sheet moved as the change moves it, or "#REF!" where
 * it deletes all of it, and nothing else changed. One that cannot be read must stand as it was.
 */
export function movedFormula(was: string, now: string, change: LineChange, reads: ReadsChanged): boolean {
  const before = parseFormula(was);
  if (before.bad) return was === now;
  const after = was === now ? before : parseFormula(now);
  if (after.bad) return false;
  let from = 0;
  let to = 0;
  let used = 0;
  for (const ref of before.refs) {
    const between = was.slice(from, ref.at + ref.prefixLen);
    if (!now.startsWith(between, to)) return false;
    to += between.length;
    from = ref.at + ref.len;
    const moves = !ref.external && (ref.sheet === null || ref.sheet.to === null) && reads(ref.sheet);
    const wanted = moves ? moveArea(ref, change) : ref;
    if (wanted === null) {
      if (!now.startsWith(LOST, to)) return false;
      to += LOST.length;
      continue;
    }
    const other = after.refs[used++];
    if (other === undefined || other.at + other.prefixLen !== to || !sameRef(wanted, other)) return false;
    to = other.at + other.len;
  }
  return used === after.refs.length && was.slice(from) === now.slice(to);
}

// ---- A sheet's cells --------------------------------------------------------------------------------------------------------

/** The first cell of a shared formula, which holds its text. */
type SharedFirst = CellPlace & { readonly text: string };

/** One side of the comparison, its rows read when they are asked for. */
export type ReadSheet = {
  readonly text: string;
  readonly scan: ScannedSheet;
  readonly shared: ReadonlyMap<string, SharedFirst>;
};

/** The sheet before and after the change. */
export type ShiftedSides = {
  readonly was: ReadSheet;
  readonly now: ReadSheet;
  readonly change: LineChange;
  /** A reference without a prefix reads this sheet too. */
  readonly own: ReadsChanged;
};

/** The tags of one kind on both sides. */
export type TagPair = { readonly old: readonly TagRecord[]; readonly got: readonly TagRecord[] };

export function readSheet(text: string): ReadSheet {
  const scan = scanSheet(text);
  return { text, scan, shared: sharedFirsts(text, scan) };
}

/** A cell's f element: its start tag. */
const formulaTag = (text: string, cell: CellRecord): TagRecord | null =>
  cell.f === null ? null : findTag(text, 'f', cell.start + 1, cell.end);

function sharedFirsts(text: string, { rows, data }: ScannedSheet): ReadonlyMap<string, SharedFirst> {
  const firsts = new Map<string, SharedFirst>();
  let next = 0;
  for (let at = text.indexOf('shared', data.start); at >= 0 && at < data.end; ) {
    while (next < rows.length && (rows[next] as RowEntry).end <= at) next++;
    const row = rows[next];
    if (row === undefined) break;
    for (const cell of row.start <= at ? cellsOf(text, row) : []) {
      if (!cell.f) continue;
      const attrs = formulaTag(text, cell)?.attrs;
      const si = attrs?.get('t') === 'shared' ? (attrs.get('si') ?? '') : null;
      if (si !== null && !firsts.has(si)) firsts.set(si, { row: cell.row, col: cell.col, text: cell.f });
    }
    at = text.indexOf('shared', Math.max(row.end, at + 1));
  }
  return firsts;
}

/** A cell's formula: what its element says, and the text as this cell reads it (null: its group has no first cell). */
export type CellFormula = {
  readonly attrs: ReadonlyMap<string, string>;
  readonly kind: string;
  readonly own: string | null;
};

export function formulaOf({ text, shared }: ReadSheet, cell: CellRecord): CellFormula | null {
  const tag = formulaTag(text, cell);
  if (tag === null || cell.f === null) return null;
  const kind = tag.attrs.get('t') ?? 'normal';
  if (kind !== 'shared') return { attrs: tag.attrs, kind, own: cell.f };
  const first = shared.get(tag.attrs.get('si') ?? '');
  const own = first ? translateFormula(first.text, cell.row - first.row, cell.col - first.col).text : null;
  return { attrs: tag.attrs, kind, own };
}

/** Whether two sets of attributes say the same, in whatever order, some names left out. */
export function sameAttrs(
  was: ReadonlyMap<string, string>,
  now: ReadonlyMap<string, string>,
  except: readonly string[] = [],
): boolean {
  let left = 0;
  for (const [name, value] of was) {
    if (except.includes(name)) continue;
    if (now.get(name) !== value) return false;
    left++;
  }
  for (const name of now.keys()) if (!except.includes(name)) left--;
  return left === 0;
}

/** An inline string's markup; null for none. */
const inlineOf = (text: string, cell: CellRecord): string | null =>
  cell.t === 'inlineStr' && cell.is !== null ? text.slice(...cell.is) : null;

/** Whether two cells hold and say the same, their formulas aside. */
export const sameHeld = (was: ReadSheet, old: CellRecord, now: ReadSheet, got: CellRecord): boolean =>
  old.t === got.t &&
  old.v === got.v &&
  old.s === got.s &&
  inlineOf(was.text, old) === inlineOf(now.text, got) &&
  sameAttrs(old.attrs, got.attrs);

/** A cell that holds nothing and says nothing but its format. */
export const onlyFormat = (cell: CellRecord): boolean =>
  cell.v === null && cell.f === null && cell.is === null && cell.t === 'n' && cell.attrs.size === 0;
