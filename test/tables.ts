/** A workbook whose first sheet has a table, for tests: its part, what leads to it and what says what it is. */
import { TABLE_TYPE } from '../src/xlsx/write/shiftparts.ts';
import { type MadeSheet, sheetXml } from './book.ts';
import { contentTypes, relsXml } from './package.ts';
import type { MadeSession } from './session.ts';

/** What follows the cells of a sheet that has a table. */
export const TABLE_PARTS = '<tableParts count="1"><tablePart r:id="rId1"/></tableParts>';

/** The parts of a table on the first sheet, made of its markup. */
export const tableOn = (table: string): Pick<MadeSession, 'parts'> => ({
  parts: {
    '[Content_Types].xml': contentTypes(['tables/table1.xml', TABLE_TYPE]),
    'xl/tables/table1.xml': table,
    'xl/worksheets/_rels/sheet1.xml.rels': relsXml([['rId1', 'table', '../tables/table1.xml']]),
  },
});

export const tableSheet = (cells: MadeSheet, after = ''): string =>
  sheetXml(cells, after + TABLE_PARTS).replace(
    '<worksheet>',
    '<worksheet xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships">',
  );
