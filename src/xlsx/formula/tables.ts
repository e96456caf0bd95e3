/**
 * What formulas read cells through besides references: the tables of the worksheets and the workbook's defined names.
 * PivotTables stand here too, since they occupy cells. Everything is read afresh at every call; a table or name that
 * cannot be read is left out.
 */

import { holds, meets } from '../read/areas.ts';
import { partText } from '../read/parts.ts';
import { parseRange } from '../read/sheet.ts';
import { wordsAttr } from '../read/spelling.ts';
import { attr, closeOf, decodeText, findTag, findTags, numberAttr, numberIn } from '../read/tags.ts';
import type { Area, OpenedBook } from '../read/types.ts';
import { readRels } from '../read/workbook.ts';
import type { DefinedName, PivotRecord, SheetKey, SheetObjects, TableRecord } from './types.ts';

/** As much of an opened workbook as is read here. */
type NamedBook = Pick<OpenedBook, 'sheets' | 'workbookPart' | 'pkg'>;

/** A book that may have sheets besides those it was opened with. */
type SheetsBook<S extends SheetKey> = Pick<NamedBook, 'pkg'> & {
  readonly sheets: readonly { readonly index: S; readonly part: string | null }[];
};

/** A file can relate thousands of times to one part: it is read once, and stands once on a sheet. */
export function objectsOf<S extends SheetKey>(book: SheetsBook<S>): SheetObjects<S> {
  const tableOf = readOnce(part => tableIn(partText(book.pkg, part)));
  const pivotOf = readOnce(part => pivotIn(partText(book.pkg, part)));
  const tables: TableRecord<S>[] = [];
  const pivots: PivotRecord<S>[] = [];
  for (const { index: sheet, part: sheetPart } of book.sheets) {
    if (sheetPart === null) continue;
    const met = new Set<string>();
    for (const { type, target: part, external } of readRels(book.pkg, sheetPart).values()) {
      if (external || part === '' || met.has(part) || !book.pkg.has(part)) continue;
      met.add(part);
      const table = type.endsWith('/table') ? tableOf(part) : null;
      const pivot = type.endsWith('/pivotTable') ? pivotOf(part) : null;
      if (table !== null) tables.push({ sheet, part, ...table });
      if (pivot !== null) pivots.push({ sheet, part, ...pivot });
    }
  }
  return bySheet(tables, pivots);
}

/** Tables by both their names in lower case, the first of each name. */
export function tableNames<Table extends TableRecord<SheetKey>>(tables: readonly Table[]): ReadonlyMap<string, Table> {
  const names = new Map<string, Table>();
  for (const table of tables) {
    for (const name of [table.displayName.toLowerCase(), table.name.toLowerCase()]) {
      if (!names.has(name)) names.set(name, table);
    }
  }
  return names;
}

export function bySheet<S extends SheetKey>(
  tables: readonly TableRecord<S>[],
  pivots: readonly PivotRecord<S>[],
): SheetObjects<S> {
  const tablesBy = Map.groupBy(tables, ({ sheet }) => sheet);
  const pivotsBy = Map.groupBy(pivots, ({ sheet }) => sheet);
  const names = tableNames(tables);
  const tablesOn = (sheet: S): readonly TableRecord<S>[] => tablesBy.get(sheet) ?? [];
  const pivotsOn = (sheet: S): readonly PivotRecord<S>[] => pivotsBy.get(sheet) ?? [];
  return {
    tables,
    pivots,
    tablesOn,
    pivotsOn,
    tableNamed: name => names.get(name.toLowerCase()) ?? null,
    tableAt: (sheet, row, col) => tablesOn(sheet).find(({ area }) => holds(area, row, col)) ?? null,
    tableMet: (sheet, block) => tablesOn(sheet).find(({ area }) => meets(area, block)) ?? null,
    pivotMet: (sheet, block) => pivotsOn(sheet).find(({ area }) => meets(area, block)) ?? null,
  };
}

type TableRows = Pick<TableRecord, 'area' | 'headerRows' | 'totalsRows'>;

/** A table without its totals, which no sort moves and no sift hides. */
export const lessTotalsRow = ({ area, totalsRows }: TableRows): Area => ({ ...area, bottom: area.bottom - totalsRows });

/** A table's rows between its headings and its totals. */
export const bodyOf = (table: TableRows): Area => ({
  ...lessTotalsRow(table),
  top: table.area.top + table.headerRows,
});

function readOnce<T>(read: (part: string) => T): (part: string) => T {
  const known = new Map<string, T>();
  return part => {
    if (!known.has(part)) known.set(part, read(part));
    return known.get(part)!;
  };
}

export function pivotIn(text: string): Omit<PivotRecord, 'sheet' | 'part'> | null {
  const place = findTag(text, 'location');
  const area = parseRange(attr(place, 'ref'));
  if (area === null) return null;
  const name = attr(findTag(text, 'pivotTableDefinition'), 'name') ?? '';
  const [down, across] = [numberAttr(place, 'rowPageCount') ?? 0, numberAttr(place, 'colPageCount') ?? 0];
  if (down === 0) return { name, area, withFilters: area };
  // A filter has two columns, and one is left empty beside it.
  const right = Math.max(area.right, area.left + 3 * Math.max(1, across) - 2);
  return { name, area, withFilters: { ...area, top: Math.max(1, area.top - down - 1), right } };
}

export function tableIn(text: string): Omit<TableRecord, 'sheet' | 'part'> | null {
  const tag = findTag(text, 'table');
  const area = parseRange(attr(tag, 'ref'));
  if (area === null) return null;
  const name = attr(tag, 'name') ?? '';
  const count = (attribute: string, absent: number): number => {
    const written = attr(tag, attribute);
    return written === null ? absent : (numberIn(written) ?? 0);
  };
  return {
    name,
    displayName: attr(tag, 'displayName') || name,
    area,
    headerRows: count('headerRowCount', 1),
    totalsRows: count('totalsRowCount', 0),
    columns: findTags(text, 'tableColumn').map(column => wordsAttr(column, 'name') ?? ''),
  };
}

/** The defined names by their name in lower case, one entry a scope in the file's order. */
export function namesOf(book: Pick<NamedBook, 'workbookPart' | 'pkg'>): ReadonlyMap<string, readonly DefinedName[]> {
  const text = partText(book.pkg, book.workbookPart);
  const names = findTags(text, 'definedName').flatMap((tag): DefinedName | [] => {
    const end = tag.empty ? text.length : closeOf(text, tag.name, tag.end);
    if (end === text.length) return [];
    const scope = numberIn(attr(tag, 'localSheetId')) ?? -1;
    return { name: attr(tag, 'name') ?? '', scope, text: decodeText(text.slice(tag.end, end)) };
  });
  return Map.groupBy(names, ({ name }) => name.toLowerCase());
}
