/**
 * One open workbook, shown as Excel last calculated it: a formula's cell keeps its last answer beside the formula, so a
 * sheet is drawn without a calculator. The package's bytes are never touched.
 */
import { EN_US, formatValue } from '../numbers/numfmt.ts';
import type { CellWidth, Locale } from '../numbers/types.ts';
import { REL } from './arrays.ts';
import { numberOf } from './cellvalue.ts';
import { firstRowFrom } from './ordered.ts';
import { applySplices, type DecodedPart, decodePart, partText } from './parts.ts';
import { fromPackage } from './rich.ts';
import { cellsOf, rescanSheet, scanSheet } from './sheet.ts';
import { readSharedStrings, textIn, unescapeX } from './strings.ts';
import { formatCodeOf, readStyles } from './styles.ts';
import { findTag, numberIn } from './tags.ts';
import type {
  CellKind,
  CellRecord,
  PackageRichState,
  ReadableBook,
  Reader,
  ReaderSheet,
  RowEntry,
  ScannedSheet,
  SharedStrings,
  ShownCell,
  ShownRow,
  Splice,
} from './types.ts';
import { readRels, relatedPart } from './workbook.ts';

/** The text a sheet is worked out from, and its scan. */
type BaseScan = {
  readonly text: string;
  readonly scan: ScannedSheet;
  /** How the part as opened was written; null for a text that is not the opened part's. */
  readonly opened: Omit<DecodedPart, 'text'> | null;
};

/** A sheet's opened text with the changes around its cells, and the scan of that. */
type GroundScan = {
  readonly base: string;
  readonly around: readonly Splice[];
  readonly text: string;
  readonly scan: ScannedSheet;
};

type SharedRead = {
  readonly strings: SharedStrings;
  readonly bases: Map<string, BaseScan>;
  readonly grounds: Map<string, GroundScan>;
};

/** What a reader hands on to the next one over the same workbook. */
const handedOn = new WeakMap<Reader, SharedRead>();

/**
 * `before` is a reader over an earlier state of the same opened workbook: its scans, and the shared strings, which no
 * change touches, are taken over.
 */
export function readWorkbook(book: ReadableBook, locale: Locale = EN_US, before?: Reader): Reader {
  const { pkg } = book;
  const rels = readRels(pkg, book.workbookPart);
  const stylesPart = relatedPart(pkg, rels, '/styles');
  const styles = readStyles(partText(pkg, stylesPart));
  const shared = before === undefined ? undefined : handedOn.get(before);
  const strings = shared?.strings ?? readSharedStrings(partText(pkg, relatedPart(pkg, rels, '/sharedStrings')));

  /** By tab position, each valid until `forget`. */
  const sheets = new Map<number, ReaderSheet | null>();
  /** By part: the scan that a sheet with changed cells is worked out from. Valid while its text is the change's base. */
  const bases = shared?.bases ?? new Map<string, BaseScan>();
  /** By part: the same with what changed around its cells. Valid for that base and those changes. */
  const grounds = shared?.grounds ?? new Map<string, GroundScan>();
  /** Valid until `forgetRich`. */
  let rich: PackageRichState | null = null;

  const sheet = (index: number): ReaderSheet | null => {
    const known = sheets.get(index);
    if (known !== undefined) return known;
    const info = book.sheets[index];
    const read = info === undefined || info.part === null || info.type !== 'worksheet' ? null : scanned(info.part);
    let made: ReaderSheet | null = null;
    if (info !== undefined && read !== null) {
      const { rows, ascending } = read.scan;
      // Everybody looks rows up by halving. A sheet whose rows stand otherwise is shown, though not changed.
      const inOrder = ascending ? rows : rows.toSorted((a, b) => a.r - b.r);
      made = { ...read.scan, rows: inOrder, info, text: read.text, rowIndex: rowIndexOf(inOrder) };
    }
    sheets.set(index, made);
    return made;
  };

  const scanned = (part: string): Pick<BaseScan, 'text' | 'scan'> => {
    const changed = pkg.changed?.(part) ?? null;
    const known = bases.get(part);
    if (changed === null) return known?.opened ? known : openedBase(part);
    if (changed.base === null) return based(part, changed.text(), null);
    const base = based(part, changed.base, null, changed.scan);
    const { around, cells } = parted(base, changed.splices);
    if (around.length === 0) grounds.delete(part);
    const ground = around.length === 0 ? base : grounded(part, base, around);
    const scan = rescanSheet(ground.scan, ground.text, around.length === 0 ? cells : movedBy(around, cells));
    if (scan !== null) return { text: ground.text, scan };
    const text = changed.text();
    return { text, scan: scanSheet(text) };
  };

  /** What stands around the cells changes seldom while cells change often: the sheet with it is scanned once. */
  const grounded = (part: string, base: BaseScan, around: readonly Splice[]): GroundScan => {
    const known = grounds.get(part);
    if (known?.base === base.text && sameSplices(known.around, around)) return known;
    const text = applySplices(base.text, around);
    const ground = { base: base.text, around, text, scan: scanSheet(text) };
    grounds.set(part, ground);
    return ground;
  };

  const openedBase = (part: string): BaseScan => {
    if (!pkg.has(part)) return based(part, '', null);
    const { text, ...written } = decodePart(pkg.read(part));
    return based(part, text, written);
  };

  const based = (part: string, text: string, opened: BaseScan['opened'], scan?: ScannedSheet): BaseScan => {
    const known = bases.get(part);
    // The same text may come as another string. Keeping the newer one lets the older go, and the next look is instant.
    const same = known?.text === text;
    const base = {
      text,
      scan: same ? known.scan : (scan ?? scanSheet(text)),
      opened: opened ?? (same ? known.opened : null),
    };
    bases.set(part, base);
    return base;
  };

  const errorText = (cell: CellRecord): string => {
    const vm = numberIn(cell.attrs.get('vm'));
    if (vm !== null) rich ??= fromPackage(pkg, readRels(pkg, book.workbookPart), REL);
    return (vm === null ? null : rich?.byVm.get(vm)?.err) ?? cell.v ?? '';
  };

  const display = (of: ReaderSheet, cell: CellRecord, width?: CellWidth): ShownCell | null => {
    const drawn = (value: number | string | boolean, kind: CellKind): ShownCell => ({
      ...formatValue(value, formatCodeOf(styles, cell.s, locale), {
        locale,
        date1904: book.date1904,
        width: kind === 'text' ? null : width,
      }),
      kind,
    });
    switch (cell.t) {
      case 's': {
        const index = numberIn(cell.v);
        const text = index === null ? undefined : strings.texts[index];
        return index === null || text === undefined ? null : { ...drawn(text, 'text'), index };
      }
      case 'str':
        return cell.v === null ? null : drawn(unescapeX(cell.v), 'text');
      case 'inlineStr':
        return cell.is === null ? null : drawn(textIn(cell.own ?? of.text, cell.is[0], cell.is[1]), 'text');
      case 'b':
        return cell.v === null ? null : drawn(cell.v === '1' || cell.v === 'true', 'bool');
      case 'e': {
        if (cell.v === null) return null;
        const text = errorText(cell);
        const hashes = width !== undefined && width.measure(text) > width.avail;
        return { text: hashes ? '' : text, color: null, fill: null, hashes, kind: 'error' };
      }
      default: {
        if (cell.v === null || cell.v === '') return null;
        const value = numberOf(cell, book.date1904);
        if (value === null) return { text: cell.v, color: null, fill: null, hashes: false, kind: 'text' };
        return drawn(value, 'number');
      }
    }
  };

  const rows: Reader['rows'] = (index, first, last, widthOf) => {
    const of = sheet(index);
    if (of === null) return [];
    const found: ShownRow[] = [];
    for (let at = firstRowFrom(of.rows, first); at < of.rows.length; at++) {
      const row = of.rows[at] as RowEntry;
      if (row.r > last) break;
      const cells = cellsOf(of.text, row).map(cell => ({ cell, shown: display(of, cell, widthOf?.(cell)) }));
      found.push({ row, cells });
    }
    return found;
  };

  const reader: Reader = {
    book,
    styles,
    strings,
    themePart: relatedPart(pkg, rels, '/theme'),
    stylesPart,
    locale,
    sheet,
    display,
    rows,
    forget: index => {
      sheets.delete(index);
    },
    errorText,
    forgetRich: () => {
      rich = null;
    },
  };
  handedOn.set(reader, { strings, bases, grounds });
  return reader;
}

/** A worksheet part as opened, where the reader has decoded it already. */
export function decodedSheet(reader: Reader, part: string): DecodedPart | null {
  const base = handedOn.get(reader)?.bases.get(part);
  return base?.opened ? { text: base.text, ...base.opened } : null;
}

/** A sheet's splices: those among its cells, the dimension that follows from them included, and those around them. */
function parted({ text, scan }: Pick<BaseScan, 'text' | 'scan'>, splices: readonly Splice[]) {
  const { start, end } = scan.data;
  const inCells = (splice: Splice): boolean => splice.at >= start && splice.end <= end;
  if (splices.every(inCells)) return { around: [], cells: splices };
  const dimension = findTag(text, 'dimension', 0, start);
  const [around, cells]: [Splice[], Splice[]] = [[], []];
  for (const splice of splices) {
    // What is put in right after it is not part of it.
    const hint = dimension !== null && splice.at >= dimension.start && splice.at < dimension.end;
    (hint || inCells(splice) ? cells : around).push(splice);
  }
  return { around, cells };
}

/** The same spans of cells in the text that the changes around them make. Neither list overlaps the other. */
function movedBy(around: readonly Splice[], cells: readonly Splice[]): Splice[] {
  let next = 0;
  let by = 0;
  return cells.map(splice => {
    const { at, end } = splice;
    for (let before = around[next]; before !== undefined && before.end <= at; before = around[++next]) {
      by += before.insert.length - (before.end - before.at);
    }
    return { ...splice, at: at + by, end: end + by };
  });
}

const sameSplices = (a: readonly Splice[], b: readonly Splice[]): boolean =>
  a.length === b.length &&
  a.every(({ at, end, insert }, i) => at === b[i]?.at && end === b[i]?.end && insert === b[i]?.insert);

/** A row's number to its place. */
function rowIndexOf(rows: readonly RowEntry[]): ReaderSheet['rowIndex'] {
  const get = (row: number): number | undefined => {
    const at = firstRowFrom(rows, row);
    return rows[at]?.r === row ? at : undefined;
  };
  return { get, has: row => get(row) !== undefined };
}
