/**
 * The scans of a workbook's sheets, kept from one state of it to the next. A sheet is scanned whole once; after a change
 * among its cells only the rows that it touches are read again.
 */
import { applySplices, type DecodedPart, partShown, sameSplices } from './parts.ts';
import { rescanSheet, scanAround, scanSheet } from './sheet.ts';
import { findTag } from './tags.ts';
import type { PackageView, ScannedSheet, Splice } from './types.ts';

/** The text a sheet is worked out from, and its scan. */
type BaseScan = {
  readonly text: string;
  readonly scan: ScannedSheet;
  /** How the part as opened was written; null for a text that is not the opened part's. */
  readonly opened: Omit<DecodedPart, 'text'> | null;
};

/** What stands around a sheet's cells, with the changes made there: small beside them, so it is read apart. */
type AroundScan = {
  readonly base: string;
  readonly splices: readonly Splice[];
  readonly around: string;
  /** The base's rows with what stands around them now. */
  readonly scan: ScannedSheet;
};

/** A sheet as it reads now. The offsets of its rows count in `text`, where only the cells are to be looked for. */
type SheetNow = { readonly text: string; readonly around: string; readonly scan: ScannedSheet };

export class SheetScans {
  /** By part: the scan that a sheet with changed cells is worked out from. Valid while its text is the change's base. */
  readonly #bases = new Map<string, BaseScan>();
  /** By part: what last stood around its cells. Valid for that base and those changes. */
  readonly #arounds = new Map<string, AroundScan>();

  /** A worksheet part as it reads now. */
  scan(pkg: PackageView, part: string): SheetNow {
    const changed = pkg.changed?.(part) ?? null;
    const known = this.#bases.get(part);
    if (changed === null) return this.#unspliced(part, known?.opened ? known : this.#openedBase(pkg, part));
    if (changed.base === null) return this.#unspliced(part, this.#based(part, changed.text(), null));
    const base = this.#based(part, changed.base, null, changed.scan);
    const { around, cells } = parted(base, changed.splices);
    const outside = this.#around(part, base, around);
    const scan = outside && rescanSheet(outside.scan, base.text, cells);
    if (scan) return { text: base.text, around: outside.around, scan };
    const text = changed.text();
    const whole = scanSheet(text);
    return { text, around: aroundCells(text, whole), scan: whole };
  }

  #unspliced(part: string, base: BaseScan): SheetNow {
    const { around } = this.#around(part, base, []) ?? { around: aroundCells(base.text, base.scan) };
    return { text: base.text, around, scan: base.scan };
  }

  /** The very same record for as long as nothing changes there; null where the changes reach into the cell table. */
  #around(part: string, { text, scan }: BaseScan, splices: readonly Splice[]): AroundScan | null {
    const known = this.#arounds.get(part);
    if (known?.base === text && sameSplices(known.splices, splices)) return known;
    const { start, end } = scan.data;
    const before = splices.filter(splice => splice.end <= start);
    const after = splices.slice(before.length).map(one => ({ ...one, at: one.at - end, end: one.end - end }));
    if (after.some(({ at }) => at < 0)) return null;
    const head = applySplices(text.slice(0, start), before);
    const around = head + applySplices(text.slice(end), after);
    const now = splices.length === 0 ? scan : scanAround(scan, around, head.length);
    const made = now && { base: text, splices, around, scan: now };
    if (made) this.#arounds.set(part, made);
    return made;
  }

  /** The part as opened, where it was decoded already. */
  decoded(part: string): DecodedPart | null {
    const base = this.#bases.get(part);
    return base?.opened ? { text: base.text, ...base.opened } : null;
  }

  /** Forgets a part as it was opened; what changes made of it stays known. */
  letGo(part: string): void {
    if (!this.#bases.get(part)?.opened) return;
    this.#bases.delete(part);
    this.#arounds.delete(part);
  }

  #openedBase(pkg: PackageView, part: string): BaseScan {
    if (!pkg.has(part)) return this.#based(part, '', null);
    const known = pkg.text?.(part) ?? null;
    if (known !== null) return this.#based(part, known, { encoding: 'utf-8', exact: true });
    const { text, ...written } = partShown(pkg.read(part));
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

const aroundCells = (text: string, { data: { start, end } }: ScannedSheet): string =>
  text.slice(0, start) + text.slice(end);

/** A sheet's splices: those among its cells, the dimension that follows from them included, and those around them. */
function parted({ text, scan }: Pick<BaseScan, 'text' | 'scan'>, splices: readonly Splice[]) {
  const { start, end } = scan.data;
  const inCells = (splice: Splice): boolean => splice.at >= start && splice.end <= end;
  if (splices.every(inCells)) return { around: [], cells: splices };
  const dimension = findTag(text, 'dimension', 0, start);
  // What is put in right before or after it is not part of it.
  const hint = ({ at, end }: Splice): boolean => dimension !== null && end > dimension.start && at < dimension.end;
  const [around, cells]: [Splice[], Splice[]] = [[], []];
  for (const splice of splices) (hint(splice) || inCells(splice) ? cells : around).push(splice);
  return { around, cells };
}
