/**
 * A small workbook in which nearly every cell is read by others: a table with totals, a list under a filter, joined cells,
 * formulas filled down, names, rules, and sums over sheets and whole columns. Changes made at random meet each other here far
 * sooner than in a large one.
 */

import { type MadeSheet, sheetXml } from './book.ts';
import { bytesOf } from './session.ts';
import { TABLE_PARTS, tableOn } from './tables.ts';

const TWICE = 'T[[#This Row],[Sum]]*2';
const TABLE =
  '<table xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main" id="1" name="T" displayName="T" ref="A1:C6" totalsRowCount="1"><autoFilter ref="A1:C5"/><tableColumns count="3">' +
  '<tableColumn id="1" name="Who" totalsRowLabel="Total"/><tableColumn id="2" name="Sum" totalsRowFunction="sum"/>' +
  `<tableColumn id="3" name="Twice" totalsRowFunction="count"><calculatedColumnFormula>${TWICE}</calculatedColumnFormula></tableColumn></tableColumns></table>`;

const shared = (ref: string, v: number, first = '') => ({
  xml: `<c r="${ref}"><f t="shared"${first && ` ref="${first}"`} si="0">${first && 'B2*2'}</f><v>${v}</v></c>`,
});

const DATA = sheetXml(
  {
    ...{ A1: 'Who', A2: 'Bob', A3: 'Ada', A4: 'Cy', A5: 'Ada', A6: 'Total' },
    ...{ B1: 'Sum', B2: 2, B3: 3, B4: 5, B5: 7, B6: ['SUBTOTAL(109,T[Sum])', 17] },
    ...{ C1: 'Twice', C2: [TWICE, 4], C3: [TWICE, 6], C4: [TWICE, 10], C5: [TWICE, 14] },
    ...{ C6: ['SUBTOTAL(103,T[Twice])', 4], E1: ['SUM(T[Sum])', 17], E2: ['T[[#Totals],[Sum]]', 17] },
    ...{ E3: ['SUMIF(T[Who],"Ada",T[Sum])', 10], E4: ['B2+B3', 5], E5: ['Rate*B2', 1], L1: 0.5 },
    ...{ G1: 'Joined', G4: 1, G5: 2, G6: 3, A9: 'Under', B9: 4, B10: ['SUM(B9:B9)', 4] },
    ...{ H2: shared('H2', 4, 'H2:H5'), H3: shared('H3', 6), H4: shared('H4', 10), H5: shared('H5', 14) },
  },
  '<mergeCells count="2"><mergeCell ref="G1:H1"/><mergeCell ref="G8:H9"/></mergeCells>' +
    '<conditionalFormatting sqref="B2:B5"><cfRule type="cellIs" priority="1" operator="greaterThan"><formula>$G$5</formula></cfRule></conditionalFormatting>' +
    '<dataValidations count="1"><dataValidation type="list" allowBlank="1" sqref="G4:G6"><formula1>List!$B$2:$B$6</formula1></dataValidation></dataValidations>' +
    TABLE_PARTS,
).replace('<worksheet>', '<worksheet xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships">');

const LIST = sheetXml(
  {
    ...{ A1: 'Where', A2: 'South', A3: 'East', A4: 'South', A5: 'West', A6: 'East', A8: 'Sum' },
    ...{ B1: 'How many', B2: 3, B3: 1, B4: 4, B5: 1, B6: 5, B8: ['SUM(B2:B7)', 14] },
    ...{ D2: ['B2/B$8', 3 / 14], D3: ['B3/B$8', 1 / 14] },
  },
  '<autoFilter ref="A1:B6"/><mergeCells count="1"><mergeCell ref="A10:C10"/></mergeCells>',
);

const SUMS: MadeSheet = {
  ...{ A1: ['SUM(List!B:B)', 28], A2: ['Data!B2+List!B2', 5], A3: ['SUM(Data:List!B2)', 5], A4: ['SUM(Block)', 14] },
  // From before formulas spilled: of the whole column, the cell in its own row.
  B4: ['List!B:B', 4],
  ...{ A5: ['VLOOKUP("East",List!A2:B6,2,FALSE)', 1], A6: ['SUM(Data!A9:B10)', 8], A7: ['Data!G5*Local', 6], C4: 2 },
};

const NAMES =
  '<definedNames><definedName name="_xlnm._FilterDatabase" localSheetId="1" hidden="1">List!$A$1:$B$6</definedName>' +
  '<definedName name="Block">List!$B$2:$B$6</definedName><definedName name="Local" localSheetId="2">Sums!$C$4+1</definedName>' +
  '<definedName name="Rate">Data!$L$1</definedName></definedNames>';

export const crowdedBook = (): Uint8Array =>
  bytesOf({ Data: DATA, List: LIST, Sums: SUMS }, { ...tableOn(TABLE), names: NAMES });
