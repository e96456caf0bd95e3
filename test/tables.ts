/** A workbook whose first sheet has a table, for tests: its part, what leads to it and what says what it is. */
import { OpcPackage } from '../src/hearthkit/package.ts';
import { newWorkbook } from '../src/xlsx/files/blank.ts';
import { encodePart, partText } from '../src/xlsx/read/parts.ts';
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

/** A new workbook as this program makes it, with a table on its sheet: what is added to it is held to the schemas too. */
export function tableBook(cells: MadeSheet, table: string): Uint8Array {
  const pkg = OpcPackage.open(newWorkbook());
  const data = /<sheetData>.*<\/sheetData>/s.exec(sheetXml(cells))![0];
  const write = (part: string, from: string, to: string): void =>
    void pkg.replace(part, encodePart(partText(pkg, part).replace(from, () => to)));
  write('xl/worksheets/sheet1.xml', '<sheetData/>', data);
  write('xl/worksheets/sheet1.xml', '</worksheet>', `${TABLE_PARTS}</worksheet>`);
  write(
    '[Content_Types].xml',
    '</Types>',
    `<Override PartName="/xl/tables/table1.xml" ContentType="${TABLE_TYPE}"/></Types>`,
  );
  pkg.add('xl/tables/table1.xml', encodePart(table));
  pkg.add('xl/worksheets/_rels/sheet1.xml.rels', encodePart(relsXml([['rId1', 'table', '../tables/table1.xml']])));
  return pkg.toBuffer();
}
