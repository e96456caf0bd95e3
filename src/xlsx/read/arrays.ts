/**
 * The metadata part as far as it says which cells hold dynamic arrays: a cell's `cm` names a cell record, which names a
 * record of the type XLDAPR.
 */
import { attr, findTag, findTags, items, numberAttr, region } from './tags.ts';

/** The workbook part's relationship to its metadata part. */
export const REL = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/sheetMetadata';

/** Excel's record of a dynamic array, and the cell record that names it, as Excel writes them. */
export const ARRAY_RECORD =
  '<futureMetadata name="XLDAPR" count="1"><bk><extLst><ext uri="{bdbb8cdc-fa1e-496e-a857-3c3f30c029c3}"><xda:dynamicArrayProperties fDynamic="1" fCollapsed="0"/></ext></extLst></bk></futureMetadata>';
export const ARRAY_CELL = '<cellMetadata count="1"><bk><rc t="1" v="0"/></bk></cellMetadata>';

/** The number, from 1, of the cell record that says "a dynamic array", as a cell's `cm` gives it; null for none. */
export function dynamicCm(text: string): number | null {
  const type = findTags(text, 'metadataType').findIndex(tag => attr(tag, 'name') === 'XLDAPR') + 1;
  const future = items(text, 'futureMetadata').find(({ tag }) => attr(tag, 'name') === 'XLDAPR');
  const cells = region(text, 'cellMetadata');
  if (type === 0 || future === undefined || cells === null) return null;
  const dynamic = items(text, 'bk', future.start, future.end).map(({ start, end }) => {
    const properties = findTag(text, 'dynamicArrayProperties', start, end);
    return attr(properties, 'fDynamic') === '1' && (attr(properties, 'fCollapsed') ?? '0') === '0';
  });
  const record = items(text, 'bk', cells.start, cells.end).findIndex(({ start, end }) => {
    const named = findTag(text, 'rc', start, end);
    return numberAttr(named, 't') === type && dynamic[numberAttr(named, 'v') ?? -1] === true;
  });
  return record < 0 ? null : record + 1;
}
