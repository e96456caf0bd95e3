/**
 * Where an entry of the rail goes when rows or columns are inserted or deleted: it moves with the cells it stands on, and
 * inserted lines take from it what Excel's take from the line before them.
 */
import { parseRange } from '../read/sheet.ts';
import type { Area } from '../read/types.ts';
import { areaOfLines, growArea, lastLine, linesOf, moveArea, moveIndex, moveSpan } from '../write/refshift.ts';
import { areaRef, cellsIn, MAX_COL, MAX_ROW, oneCell, refOf, sameArea } from './areas.ts';
import { keyOfEntry } from './kinds.ts';
import type {
  Block,
  EntryKey,
  EntryValue,
  LineChange,
  LineOutline,
  OutlineEntry,
  PasteEntry,
  RailEntry,
  SheetKey,
  ValueEntry,
  WidthEntry,
} from './types.ts';

type SortNote = NonNullable<PasteEntry['sortState']>;

/** What a formula typed on a sheet reads after the change: the very text where nothing moved. */
export type FormulaOf = (text: string, sheet: SheetKey) => string;

/** Whole columns and whole rows as areas. */
const columns = (left: number, right: number): Block => ({ top: 1, bottom: MAX_ROW, left, right, kind: 'cols' });
const rows = (top: number, bottom: number): Block => ({ top, bottom, left: 1, right: MAX_COL, kind: 'rows' });

/** The cells an entry stands on. A paste's are those of its members. */
export function areasOfEntry(entry: RailEntry): readonly Block[] {
  switch (entry.kind) {
    case 'value': {
      const block = entry.value.kind === 'f' ? entry.value.block : null;
      return [oneCell(entry.row, entry.col), ...(block ? [block] : []), ...(entry.copies ?? [])];
    }
    case 'format':
    case 'clear':
    case 'merge':
    case 'unmerge':
      return [entry.area];
    case 'width':
      return [columns(entry.col, entry.col), ...(entry.copies ?? [])];
    case 'rows':
      return [rows(entry.top, entry.bottom)];
    case 'cols':
      return [columns(entry.left, entry.right)];
    default:
      return [];
  }
}

/**
 * An entry after a change on the sheet `key`: the very entry when nothing of it moves. Formulas typed on other sheets are
 * rewritten where they read the one that changes.
 */
export function movedEntry(entry: RailEntry, key: SheetKey, change: LineChange, formulaOf: FormulaOf): RailEntry {
  const own = movedFrom(entry.sheet === key ? movedOn(entry, change) : entry, key, change);
  const text = own.kind === 'value' ? movedValue(own.value, own.sheet, formulaOf) : null;
  const read = own.kind === 'value' && text && text !== own.value ? { ...own, value: text } : own;
  const under = read.under ? movedEntry(read.under, key, change, formulaOf) : read.under;
  const stands = under === read.under ? read : ({ ...read, under } as RailEntry);
  if ((stands.kind !== 'clear' && stands.kind !== 'together') || !stands.gone) return stands;
  const gone = movedGone(stands.gone, key, change, formulaOf);
  return gone === stands.gone ? stands : { ...stands, gone };
}

function movedValue(value: EntryValue, sheet: SheetKey, formulaOf: FormulaOf): EntryValue {
  if (value.kind !== 'f') return value;
  const text = formulaOf(value.text, sheet);
  return text === value.text ? value : { ...value, text };
}

/** A move of cells knows where they came from. */
function movedFrom(entry: RailEntry, key: SheetKey, change: LineChange): RailEntry {
  if (entry.kind !== 'paste' || typeof entry.from !== 'object' || (entry.fromSheet ?? entry.sheet) !== key)
    return entry;
  const from = moveArea(entry.from, change);
  return from === null || sameArea(from, entry.from) ? entry : { ...entry, from };
}

/** Entries kept to be put back go where their cells went; one whose cell goes is not put back. */
function movedGone(
  gone: ReadonlyMap<EntryKey, RailEntry>,
  key: SheetKey,
  change: LineChange,
  formulaOf: FormulaOf,
): ReadonlyMap<EntryKey, RailEntry> {
  const moved = new Map<EntryKey, RailEntry>();
  let changed = false;
  for (const [at, entry] of gone) {
    const lost = entry.sheet === key && areasOfEntry(entry).some(area => moveArea(area, change) === null);
    const now = movedEntry(entry, key, change, formulaOf);
    changed ||= lost || now !== entry;
    if (!lost) moved.set(now === entry ? at : keyOfEntry(now), now);
  }
  return changed ? moved : gone;
}

/** The line before inserted ones, which they take after; null for any other change. */
const neighbour = ({ insert, at }: LineChange): number | null => (insert && at > 1 ? at - 1 : null);

function movedOn(entry: RailEntry, change: LineChange): RailEntry {
  const own = change.axis;
  switch (entry.kind) {
    case 'value':
      return movedCell(entry, change);
    case 'paste':
      return movedPaste(entry, change);
    case 'format': {
      const area = growArea(entry.area, change) ?? entry.area;
      return { ...entry, area, ref: refAfter(entry.ref, entry.area, area) };
    }
    case 'clear': {
      const area = moveArea(entry.area, change) ?? entry.area;
      return { ...entry, area, ref: refAfter(entry.ref, entry.area, area) };
    }
    case 'merge':
    case 'unmerge': {
      const area = moveArea(entry.area, change) ?? entry.area;
      const areas = entry.areas.flatMap(one => moveArea(one, change) ?? []).filter(one => cellsIn(one) > 1);
      return { ...entry, area, areas, ref: refAfter(entry.ref, entry.area, area) };
    }
    case 'rows': {
      const was = rows(entry.top, entry.bottom);
      // A row put in takes the height of the one above it, but is never hidden like it.
      const now = own === 'row' ? (entry.hidden === undefined ? growArea : moveArea)(was, change) : null;
      return now ? { ...entry, top: now.top, bottom: now.bottom, ref: areaRef(now) } : entry;
    }
    case 'cols': {
      const span = own === 'col' ? moveSpan(entry.left, entry.right, change) : null;
      return span ? { ...entry, left: span[0], right: span[1], ref: areaRef(columns(...span)) } : entry;
    }
    case 'outline':
      return entry.axis === own ? movedOutline(entry, change) : entry;
    case 'width':
      return own === 'col' ? movedWidth(entry, change) : entry;
    default:
      return entry;
  }
}

/** The words for an entry follow its area, where they are that area. */
const refAfter = (ref: string, was: Area, now: Area): string => (ref === areaRef(was) ? areaRef(now) : ref);

/** Blocks that took something from an entry beside them, with those inserted now. */
function movedCopies<A extends Area>(
  copies: readonly A[] | undefined,
  change: LineChange,
  made: A | null,
): { readonly copies?: readonly A[] } {
  const moved = (copies ?? []).flatMap(copy => {
    const area = growArea(copy, change);
    return area ? { ...copy, ...area } : [];
  });
  const now = made ? [...moved, made] : moved;
  return now.length > 0 ? { copies: now } : {};
}

function movedCell(entry: ValueEntry, change: LineChange): ValueEntry {
  const { copies, ...rest } = entry;
  const place = oneCell(entry.row, entry.col);
  const { top: row, left: col } = moveArea(place, change) ?? place;
  const { numFmtId, quotePrefix, wrap } = entry.need;
  const gives = numFmtId !== null || quotePrefix !== null || wrap === true;
  const beside = gives && linesOf(place, change)[0] === neighbour(change);
  // The inserted lines across the cell's own column or row.
  const lines = areaOfLines(change);
  const made = change.axis === 'row' ? { ...lines, left: col, right: col } : { ...lines, top: row, bottom: row };
  const block = entry.value.kind === 'f' && entry.value.block ? moveArea(entry.value.block, change) : null;
  const value = block && entry.value.kind === 'f' ? { ...entry.value, block } : entry.value;
  return { ...rest, row, col, ref: refOf(row, col), value, ...movedCopies(copies, change, beside ? made : null) };
}

function movedWidth(entry: WidthEntry, change: LineChange): WidthEntry {
  const { copies, ...rest } = entry;
  const col = moveIndex(entry.col, change) ?? entry.col;
  const made = entry.col === neighbour(change) ? columns(change.at, lastLine(change)) : null;
  const ref = refAfter(entry.ref, columns(entry.col, entry.col), columns(col, col));
  return { ...rest, col, ref, ...movedCopies(copies, change, made) };
}

function movedPaste(entry: PasteEntry, change: LineChange): PasteEntry {
  const area = moveArea(entry.area, change) ?? entry.area;
  const { sortState, sorted } = entry;
  return {
    ...entry,
    area,
    ref: refAfter(entry.ref, entry.area, area),
    ...(sortState ? { sortState: movedNote(sortState, change) } : {}),
    ...(sorted ? { sorted: moveArea(sorted, change) ?? sorted } : {}),
  };
}

/** A sort's note with every block it names moved as references move; one taken away stays as it was. */
export function movedNote(note: SortNote, change: LineChange): SortNote {
  const moved = (ref: string): string => {
    const area = parseRange(ref);
    const now = area && moveArea(area, change);
    if (!now) return ref;
    const first = refOf(now.top, now.left);
    return cellsIn(now) === 1 ? first : `${first}:${refOf(now.bottom, now.right)}`;
  };
  const { data } = note;
  const keys = data.keys.map(key => ({ ...key, ref: moved(key.ref) }));
  return { ...note, data: { ...data, ref: moved(data.ref), keys } };
}

function movedOutline(entry: OutlineEntry, change: LineChange): OutlineEntry {
  const lines = new Map<number, LineOutline>();
  for (const [line, outline] of entry.lines) {
    const to = moveIndex(line, change);
    if (to !== null) lines.set(to, outline);
  }
  const before = neighbour(change);
  const level = before === null ? undefined : entry.lines.get(before)?.level;
  if (level !== undefined) for (let line = change.at; line <= lastLine(change); line++) lines.set(line, { level });
  if (lines.size === 0) return { ...entry, lines };
  let first = Number.POSITIVE_INFINITY;
  let last = 0;
  for (const line of lines.keys()) {
    first = Math.min(first, line);
    last = Math.max(last, line);
  }
  return { ...entry, lines, first, ref: areaRef(change.axis === 'row' ? rows(first, last) : columns(first, last)) };
}
