/**
 * What the columns of tables are called. Formulas go on calling a column what the file does, or what it was called first: the
 * replay writes the words of its heading wherever they name it, as it does with the names of sheets.
 */
import type { SheetKey, TableRecord } from '../formula/types.ts';
import { attr, findTag } from '../read/tags.ts';
import { columnKey } from '../write/sheetnames.ts';
import type { RenameMap } from '../write/types.ts';
import { kept, original, standing } from './state.ts';
import type { TableEntry } from './types/entries.ts';
import type { RailState } from './types/state.ts';

/** What formulas call a table. */
export function tableCalled(rail: RailState, target: string): string {
  const tag = findTag(original(rail, target).text, 'table');
  return attr(tag, 'displayName') ?? attr(tag, 'name') ?? '';
}

/** Every column whose heading says something else than formulas call it. */
export const headingsNow = kept<RenameMap>(
  rail =>
    new Map(
      standing(rail, 'table').flatMap(({ target, columns }) =>
        columns.flatMap(({ name, born }) =>
          name === undefined || born === undefined || born === name
            ? []
            : [[columnKey(tableCalled(rail, target), born), name] as const],
        ),
      ),
    ),
);

/** What the headings of a table say, column by column. */
export function headingsOf(rail: RailState, { displayName, columns }: TableRecord<SheetKey>): readonly string[] {
  const now = headingsNow(rail);
  return now.size === 0 ? columns : columns.map(column => now.get(columnKey(displayName, column)) ?? column);
}

/** The columns of a table as formulas know them. */
export const asCalled = (columns: TableEntry['columns']): TableEntry['columns'] =>
  columns.map(({ born, ...column }) => (born === undefined ? column : { ...column, name: born }));
