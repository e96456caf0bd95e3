/**
 * The scans of a workbook's sheets, kept from one state of it to the next. A sheet is scanned whole once; after a change
 * among its cells only the rows that it touches are read again.
 */
import { applySplices, type DecodedPart, decodePart } from './parts.ts';
import { rescanSheet, scanAround, scanLinks, scanSheet } from './sheet.ts';
import { findTag } from './tags.ts';
import type { PackageView, ScannedSheet, Splice } from './types.ts';

/** The text a sheet is worked out from, and its scan. */
type BaseScan = {
  readonly text: string;
  readonly scan: ScannedSheet;
  /** How the part as opened was written; null for a text that is not the opened part's. */
  readonly opened: Omit<DecodedPart, 'text'> | null;
};

/**
 * A sheet's opened text with the changes around its cells, and the scan of that. Rows that bring a text of their own are
 * left out: nobody looks for them here, and a format on a whole column brings every row. The links in the text may be older
 * than the scan's, which alone is asked for them: one more link does not have a large text copied.
 */
type GroundScan = {
  readonly base: string;
  readonly around: readonly Splice[];
  readonly text: string;
  readonly scan: ScannedSheet;
};

export class SheetScans {
  /** By part: the scan that a sheet with changed cells is worked out from. Valid while its text is the change's base. */
  readonly #bases = new Map<string, BaseScan>();
  /** By part: the same with what changed around its cells. Valid for that base and those changes. */
  readonly #grounds = new Map<string, GroundScan>();

  /** A worksheet part as it reads now. */
  scan(pkg: PackageView, part: string): Pick<BaseScan, 'text' | 'scan'> {
    const changed = pkg.changed?.(part) ?? null;
    const known = this.#bases.get(part);
    if (changed === null) return known?.opened ? known : this.#openedBase(pkg, part);
    if (changed.base === null) return this.#based(part, changed.text(), null);
    const base = this.#based(part, changed.base, null, changed.scan);
    const { around, cells } = parted(base, changed.splices);
    if (around.length === 0) this.#grounds.delete(part);
    const ground = around.length === 0 ? base : this.#grounded(part, base, around);
    const scan = rescanSheet(ground.scan, ground.text, around.length === 0 ? cells : movedBy(around, cells));
    if (scan !== null) return { text: ground.text, scan };
    const text = changed.text();
    return { text, scan: scanSheet(text) };
  }

  /** The part as opened, where it was decoded already. */
  decoded(part: string): DecodedPart | null {
    const base = this.#bases.get(part);
    return base?.opened ? { text: base.text, ...base.opened } : null;
  }

  /** What stands around the cells changes seldom while cells change often: the sheet with it is scanned once. */
  #grounded(part: string, base: BaseScan, around: readonly Splice[]): GroundScan {
    const known = this.#grounds.get(part);
    const before =
      known?.base === base.text ? known : { base: base.text, around: [], text: base.text, scan: base.scan };
    if (sameSplices(before.around, around)) return before;
    const linked = relinked(before, base, around);
    if (linked !== null) {
      this.#grounds.set(part, linked);
      return linked;
    }
    const text = applySplices(base.text, around);
    // The rows are most of a sheet, and none of them changed.
    const { start } = base.scan.data;
    const by = around.reduce((sum, { at, end, insert }) => (end <= start ? sum + insert.length - (end - at) : sum), 0);
    const ground = { base: base.text, around, text, scan: scanAround(base.scan, text, by) ?? scanSheet(text) };
    this.#grounds.set(part, ground);
    return ground;
  }

  #openedBase(pkg: PackageView, part: string): BaseScan {
    if (!pkg.has(part)) return this.#based(part, '', null);
    const { text, ...written } = decodePart(pkg.read(part));
    return this.#based(part, text, written);
  }

  #based(part: string, text: string, opened: BaseScan['opened'], scan?: ScannedSheet): BaseScan {
    const known = this.#bases.get(part);
    // The same text may come as another string. Keeping the newer one lets the older go, and the next look is instant.
    const same = known?.text === text;
    const base = {
      text,
      scan: same ? known.scan : (scan ?? scanSheet(text)),
      opened: opened ?? (same ? known.opened : null),
    };
    this.#bases.set(part, base);
    return base;
  }
}

/**
 * A sheet's splices: those among its cells, the dimension that follows from them included, and those that make its ground.
 */
function parted({ text, scan }: Pick<BaseScan, 'text' | 'scan'>, splices: readonly Splice[]) {
  const { start, end } = scan.data;
  const inCells = (splice: Splice): boolean => splice.at >= start && splice.end <= end;
  if (splices.every(inCells)) return { around: [], cells: splices };
  const dimension = findTag(text, 'dimension', 0, start);
  const [around, cells]: [Splice[], Splice[]] = [[], []];
  for (const splice of splices) {
    // What is put in right after it is not part of it.
    const hint = dimension !== null && splice.at >= dimension.start && splice.at < dimension.end;
    if (!hint && !inCells(splice)) around.push(splice);
    else {
      cells.push(splice);
      if (splice.rows && splice.end > splice.at) around.push({ at: splice.at, end: splice.end, insert: '' });
    }
  }
  return { around, cells };
}

/** The ground with other links; null where more than they changed. */
function relinked(before: GroundScan, { text, scan }: BaseScan, around: readonly Splice[]): GroundScan | null {
  const { end } = scan.data;
  const upToCells = (splices: readonly Splice[]): Splice[] => splices.filter(({ at }) => at < end);
  const first = upToCells(around);
  if (!sameSplices(upToCells(before.around), first)) return null;
  const after = around.slice(first.length).map(splice => ({ ...splice, at: splice.at - end, end: splice.end - end }));
  const now = applySplices(text.slice(end), after);
  const linked = scanLinks(before.scan, before.text.slice(before.scan.data.end), now);
  return linked && { ...before, around, scan: linked };
}

/** The same spans of cells in the ground's text. What was left out of it is put in where it stood. */
function movedBy(around: readonly Splice[], cells: readonly Splice[]): Splice[] {
  let next = 0;
  let by = 0;
  return cells.map(splice => {
    const { at, end } = splice;
    for (let before = around[next]; before !== undefined && before.end <= at; before = around[++next]) {
      by += before.insert.length - (before.end - before.at);
    }
    return { ...splice, at: at + by, end: (splice.rows ? at : end) + by };
  });
}

const sameSplices = (a: readonly Splice[], b: readonly Splice[]): boolean =>
  a.length === b.length &&
  a.every(({ at, end, insert }, i) => at === b[i]?.at && end === b[i]?.end && insert === b[i]?.insert);
