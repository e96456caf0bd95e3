/**
 * A table's cells in a typed formula, as files have them: Sales[@Qty], and [@Qty] inside the table, are
 * Sales[[#This Row],[Qty]], and a table named alone is Sales[].
 */

import { specItems } from '../formula/structured.ts';
import type { CellPlace, SheetKey, SpecItem, TableRecord } from '../formula/types.ts';
import type { Refusal } from '../numbers/refusal.ts';
import { holds } from '../read/areas.ts';
import { placeRef } from '../read/view.ts';

/** A table with what its headings say by now, where formulas call a column otherwise. */
type TypedTable = TableRecord<SheetKey> & { readonly headings?: readonly string[] };

/** The tables of the workbook by their names in lower case. */
export type TypedTables = ReadonlyMap<string, TypedTable>;

/** The cell that a formula goes into. */
export type FormulaCell = CellPlace & { readonly sheet: SheetKey };

/** What was found, or why the formula is refused. */
export type Read<Found> = { readonly ok: true; readonly found: Found } | Refusal;

/** As files write them. */
const ROWS = new Map(
  ['#All', '#Data', '#Headers', '#Totals', '#This Row'].map(words => [words.toLowerCase(), `[${words}]`]),
);
const THIS_ROW = '[#This Row]';
/** Of all rows that can be named, the only ones that Excel takes together. */
const TOGETHER: ReadonlySet<string> = new Set(['[#Headers],[#Data]', '[#Data],[#Totals]']);

const NOT_READ =
  "What stands in a table's brackets is one column, as in Sales[Qty], a run of them, as in Sales[[Qty]:[Price]], or a part of the table, as in Sales[#Totals].";

/** `named` is the table before the brackets, or null; `spec` the brackets and what they hold. */
export function typedColumns(named: string | null, spec: string, tables: TypedTables, cell: FormulaCell): Read<string> {
  const meant = tableMeant(named, spec, tables, cell);
  if (!meant.ok) return meant;
  const table = meant.found;
  const items = itemsOf(spec) ?? [{ span: true }];
  const rows = items.flatMap(({ special }) => (special === undefined ? [] : (ROWS.get(special) ?? '')));
  const written = columnsWritten(table, items);
  if (!written.ok) return written;
  const columns = written.found;
  if (rows.includes('') || (rows.length > 1 && !TOGETHER.has(rows.join()))) return { ok: false, why: NOT_READ };
  if (rows.includes(THIS_ROW) && !isOnRowOf(table, cell)) {
    return {
      ok: false,
      why: `${spec} reads the formula's own row of the table "${table.displayName}", and ${placeRef(cell)} is on none of its rows. Name the cells instead.`,
    };
  }
  const inside = [...rows, ...(columns.length > 0 ? [columns.join(':')] : [])];
  const [only = '[]'] = inside;
  // Spaces at the ends of a name count in brackets of its own.
  const isBare = rows.length + columns.length < 2 && !/^\[\s|\s\]$/.test(only);
  return { ok: true, found: `${table.displayName}${isBare ? only : `[${inside.join()}]`}` };
}

function tableMeant(named: string | null, spec: string, tables: TypedTables, cell: FormulaCell): Read<TypedTable> {
  if (named !== null) {
    const table = tables.get(named.toLowerCase());
    return table
      ? { ok: true, found: table }
      : { ok: false, why: `There is no table called "${named}" in this workbook.` };
  }
  for (const table of tables.values()) {
    if (table.sheet === cell.sheet && holds(table.area, cell.row, cell.col)) return { ok: true, found: table };
  }
  return {
    ok: false,
    why: `Columns are named without their table only inside it, and ${placeRef(cell)} is in no table. Put the table's name before ${spec}.`,
  };
}

/** What the brackets hold; "@" is the formula's own row. */
function itemsOf(spec: string): readonly SpecItem[] | null {
  const at = /^\[\s*@\s*/.exec(spec)?.[0].length ?? 0;
  if (at === 0) return specItems(spec);
  const rest = spec.slice(at, -1);
  const columns = specItems(rest.startsWith('[') ? `[${rest}]` : rest === '' ? '[]' : `[[${rest}]]`);
  return columns && [{ special: '#this row' }, ...columns];
}

/** No column, one, or the first and the last of a run, each in its brackets and as the table spells it. */
function columnsWritten(table: TypedTable, items: readonly SpecItem[]): Read<readonly string[]> {
  const named = items.filter(({ special }) => special === undefined);
  const [first, between, last] = named;
  const isRun = named.length === 3 && first?.span !== true && between?.span === true && last?.span !== true;
  if (!(isRun || named.length === 0 || (named.length === 1 && first?.span !== true)))
    return { ok: false, why: NOT_READ };
  const columns: string[] = [];
  const { headings = table.columns } = table;
  for (const { column, written } of named.flatMap(item => (item.column === undefined ? [] : item))) {
    const places = [written, column].map(name => headings.findIndex(one => one.toLowerCase() === name?.toLowerCase()));
    const at = places.find(place => place >= 0) ?? -1;
    const found = headings[at];
    if (found === undefined) return { ok: false, why: `The table "${table.displayName}" has no column "${column}".` };
    if (found.includes('@')) {
      return {
        ok: false,
        why: `"${found}" has an @ in it, which is not built into typed formulas yet. Name its cells instead.`,
      };
    }
    columns.push(`[${table.columns[at]!.replace(/[[\]#']/g, "'$&")}]`);
  }
  return { ok: true, found: columns };
}

/** Whether a cell is on a row of the table that is neither its headings nor its totals. */
const isOnRowOf = ({ sheet, area, headerRows, totalsRows }: TableRecord<SheetKey>, cell: FormulaCell): boolean =>
  cell.sheet === sheet && cell.row >= area.top + headerRows && cell.row <= area.bottom - totalsRows;
