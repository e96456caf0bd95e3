/** What a cell of the file holds, as a plain value. */
import type { PlainCellValue } from '../../xlsx/numbers/types.ts';
import { fileValue } from '../../xlsx/read/cellvalue.ts';
import type { CellRecord } from '../../xlsx/read/types.ts';
import type { SheetCells } from './cells.ts';
import type { PreparedView } from './types.ts';

export const valueShown = ({ reader }: PreparedView, { sheet }: SheetCells, cell: CellRecord): PlainCellValue =>
  fileValue(reader, cell, cell.own ?? sheet.text);
