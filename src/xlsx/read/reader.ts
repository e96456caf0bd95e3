/**
 * One open workbook, shown as Excel last calculated it: a formula's cell keeps its last answer beside the formula, so a
 * sheet is drawn without a calculator. The package's bytes are never touched.
 */
import { EN_US, formatValue, hasRoom } from '../numbers/numfmt.ts';
import type { CellWidth, Locale } from '../numbers/types.ts';
import { MAX_TEXT } from '../numbers/typing.ts';
import { REL } from './arrays.ts';
import { numberOf } from './cellvalue.ts';
import { firstRowFrom } from './ordered.ts';
import { type DecodedPart, partText } from './parts.ts';
import { keptReading } from './readings.ts';
import { fromPackage } from './rich.ts';
import { SheetScans } from './scans.ts';
import { cellsOf } from './sheet.ts';
import { unescapeX } from './spelling.ts';
import { cutText, readSharedStrings, textIn } from './strings.ts';
import { formatCodeOf, readStyles } from './styles.ts';
import { isTrue, numberIn } from './tags.ts';
import type {
  BookSheet,
  CellKind,
  CellRecord,
  PackageRichState,
  PackageView,
  ReadableBook,
  Reader,
  ReaderSheet,
  RowEntry,
  SharedStrings,
  ShownCell,
  ShownRow,
} from './types.ts';
import { readRels, relatedPart } from './workbook.ts';

type SharedRead = { readonly strings: SharedStrings; readonly scans: SheetScans };

const NO_RULES = { conditionalFormatting: 0, dataValidation: 0 };

/** What a reader hands on to the next one over the same workbook, and its own sheets by tab position. */
const handedOn = new WeakMap<Reader, SharedRead & { readonly sheets: Map<number, () => ReaderSheet | null> }>();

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
  const scans = shared?.scans ?? new SheetScans();

  const rich = richIn(pkg, book.workbookPart);
  /** By tab position. */
  const sheets = new Map<number, () => ReaderSheet | null>();

  const readSheet = (view: PackageView, index: number): ReaderSheet | null => {
    const info = book.sheets[index];
    if (info === undefined || info.part === null || info.type !== 'worksheet') return null;
    const { scan, text, around } = scans.scan(view, info.part);
    // Everybody looks rows up by halving. A sheet whose rows stand otherwise is shown, though not changed.
    const rows = scan.ascending ? scan.rows : scan.rows.toSorted((a, b) => a.r - b.r);
    const counts = book.unruled.has(info.part) ? { ...scan.counts, ...NO_RULES } : scan.counts;
    return { ...scan, counts, rows, info, text, around, rowIndex: rowIndexOf(rows) };
  };

  const sheet = (index: number): ReaderSheet | null => {
    let read = sheets.get(index);
    if (read === undefined) sheets.set(index, (read = keptReading(pkg, view => readSheet(view, index))));
    return read();
  };

  const errorText = (cell: CellRecord): string => {
    const vm = numberIn(cell.attrs.get('vm'));
    return (vm === null ? null : rich().byVm.get(vm)?.err) ?? cell.v ?? '';
  };

  const valueName = (cell: CellRecord): string | null => {
    const vm = numberIn(cell.attrs.get('vm'));
    return vm === null ? null : (rich().names.get(vm) ?? null);
  };

  const display = (of: Pick<ReaderSheet, 'text'>, cell: CellRecord, width?: CellWidth): ShownCell | null => {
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
        const text = index === null ? undefined : strings.text(index);
        return index === null || text === undefined ? null : { ...drawn(cutText(text), 'text'), index };
      }
      case 'str':
        return cell.v === null ? null : drawn(cutText(unescapeX(cell.v)), 'text');
      case 'inlineStr':
        return cell.is === null
          ? null
          : drawn(cutText(textIn(cell.own ?? of.text, cell.is[0], cell.is[1], MAX_TEXT)), 'text');
      case 'b':
        return cell.v === null ? null : drawn(isTrue(cell.v), 'bool');
      case 'e': {
        if (cell.v === null) return null;
        const name = valueName(cell);
        if (name !== null) return drawn(cutText(name), 'text');
        const text = cutText(errorText(cell));
        const hashes = width !== undefined && !hasRoom(text, width);
        return { text: hashes ? '' : text, color: null, fill: null, hashes, kind: 'error' };
      }
      default: {
        if (cell.v === null || cell.v === '') return null;
        const value = numberOf(cell, book.date1904);
        if (value === null) return { text: cutText(cell.v), color: null, fill: null, hashes: false, kind: 'text' };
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
    errorText,
    valueName,
    rich,
  };
  handedOn.set(reader, { strings, scans, sheets });
  return reader;
}

/** Made apart from the reader: who holds on to it keeps nothing else alive. */
const richIn = (pkg: PackageView, workbookPart: string): (() => PackageRichState) =>
  keptReading(pkg, view => fromPackage(view, readRels(view, workbookPart), REL));

/** The worksheet parts that a reader has decoded, as they were opened. Who holds on to this does not hold the reader. */
export function decodedSheets(reader: Reader): (part: string) => DecodedPart | null {
  const scans = handedOn.get(reader)?.scans;
  return part => scans?.decoded(part) ?? null;
}

/** Lets go of a sheet as it was opened: it is read again when somebody asks for it. */
export function letGoOfSheet(reader: Reader, { index, part }: BookSheet): void {
  const read = handedOn.get(reader);
  read?.sheets.delete(index);
  if (part !== null) read?.scans.letGo(part);
}

/** A row's number to its place. */
function rowIndexOf(rows: readonly RowEntry[]): ReaderSheet['rowIndex'] {
  const get = (row: number): number | undefined => {
    const at = firstRowFrom(rows, row);
    return rows[at]?.r === row ? at : undefined;
  };
  return { get, has: row => get(row) !== undefined };
}
