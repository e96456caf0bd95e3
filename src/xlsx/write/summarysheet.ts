/** The sheet of a summary table, and the cell formats and records that go with it. */

import { cellMarkup } from './cell.ts';

import { attrsMarkup, numberText, xfMarkup } from './splice.ts';
import type { Attribute, SummaryLayout } from './types.ts';

/** A summary table's sheet, written whole from the blank sheet made for it. */
export function summarySheet(blank: string, { ref, cols, rows }: SummaryLayout): string {
  const columns = cols.map(({ col, width }) => {
    return `<col min="${col}" max="${col}" width="${numberText(width)}" bestFit="1" customWidth="1"/>`;
  });
  const lines = rows.map(({ r, spans, descent, cells }) => {
    const tag = `<row r="${r}" spans="${spans}"${descent ? attrsMarkup([descent]) : ''}>`;
    return `${tag}${cells.map(cell => cellMarkup(cell.ref, cell.s, cell.value)).join('')}</row>`;
  });
  return blank
    .replace(/<dimension ref="[^"]*"\/>/, () => `<dimension ref="${ref}"/>`)
    .replace('<sheetData/>', () => `<cols>${columns.join('')}</cols><sheetData>${lines.join('')}</sheetData>`);
}

const PLAIN_XF: readonly Attribute[] = ['numFmtId', 'fontId', 'fillId', 'borderId', 'xfId'].map(name => [name, '0']);

/** The cell formats that a summary table's cells are given, in the order they are added to a stylesheet. */
export const PIVOT_XFS = [
  { look: 'button', xf: xfMarkup('xf', [...PLAIN_XF, ['pivotButton', '1']], '') },
  { look: 'label', xf: xfMarkup('xf', [...PLAIN_XF, ['applyAlignment', '1']], '<alignment horizontal="left"/>') },
  {
    look: 'inner',
    xf: xfMarkup('xf', [...PLAIN_XF, ['applyAlignment', '1']], '<alignment horizontal="left" indent="1"/>'),
  },
  { look: 'number', xf: xfMarkup('xf', [...PLAIN_XF, ['applyNumberFormat', '1']], '') },
] as const;

/** One row of a summary table's records. */
export const pivotRecord = (items: readonly string[]): string => `<r>${items.join('')}</r>`;
