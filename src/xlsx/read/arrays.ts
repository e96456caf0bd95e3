/**
 * The workbook's metadata part. A cell's `cm` names a cell record, which names a record of the type XLDAPR: a dynamic
 * array. A cell's `vm` names a value record, which names a rich value. Excel writes the part as one line.
 */
import { attr, findTag, findTags, flagAttr, items, numberAttr, region } from './tags.ts';

/** The metadata part where a workbook has none, and its content type. */
export const PART = 'xl/metadata.xml';
export const TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheetMetadata+xml';

/** The workbook part's relationship to its metadata part. */
export const REL = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/sheetMetadata';
/** The relationship to a metadata part in the format's strict dialect. */
export const STRICT_REL = 'http://purl.oclc.org/ooxml/officeDocument/relationships/sheetMetadata';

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
    return flagAttr(properties, 'fDynamic') && !flagAttr(properties, 'fCollapsed');
  });
  const record = items(text, 'bk', cells.start, cells.end).findIndex(({ start, end }) => {
    const named = findTag(text, 'rc', start, end);
    return numberAttr(named, 't') === type && dynamic[numberAttr(named, 'v') ?? -1] === true;
  });
  return record < 0 ? null : record + 1;
}

// ---- Written ----------------------------------------------------------------------------------------------------------

export const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n';
export const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
export const RICH_DATA = 'http://schemas.microsoft.com/office/spreadsheetml/2017/richdata';
const DYNAMIC_ARRAY = 'http://schemas.microsoft.com/office/spreadsheetml/2017/dynamicarray';

const typeXml = (name: string, more = ''): string =>
  `<metadataType name="${name}" minSupportedVersion="120000" copy="1" pasteAll="1" pasteValues="1" merge="1" ` +
  `splitFirst="1" rowColShift="1" clearFormats="1" clearComments="1" assign="1" coerce="1"${more}/>`;

type MetadataWanted = {
  /** The workbook keeps dynamic arrays. */
  readonly dynamic: boolean;
  /** How many rich values it keeps. */
  readonly count: number;
  /** Declares the rich data's namespace without a rich value too, as a workbook that has had some goes on doing. */
  readonly xlrd?: boolean;
};

/** The metadata part's text, or null where there is nothing for it to say. */
export function metadataText({ dynamic, count, xlrd = true }: MetadataWanted): string | null {
  if (!dynamic && count === 0) return null;
  const rich = count > 0;
  const each = (record: (at: number) => string): string =>
    Array.from({ length: count }, (_, at) => record(at)).join('');
  const future = (at: number): string =>
    `<bk><extLst><ext uri="{3e2802c4-a4d2-4d8b-9148-e3be6c30e623}"><xlrd:rvb i="${at}"/></ext></extLst></bk>`;
  return [
    DECLARATION,
    `<metadata xmlns="${MAIN}"`,
    rich || xlrd ? ` xmlns:xlrd="${RICH_DATA}"` : '',
    dynamic ? ` xmlns:xda="${DYNAMIC_ARRAY}"` : '',
    `><metadataTypes count="${dynamic && rich ? 2 : 1}">`,
    dynamic ? typeXml('XLDAPR', ' cellMeta="1"') : '',
    rich ? typeXml('XLRICHVALUE') : '',
    '</metadataTypes>',
    dynamic ? ARRAY_RECORD : '',
    rich ? `<futureMetadata name="XLRICHVALUE" count="${count}">${each(future)}</futureMetadata>` : '',
    dynamic ? ARRAY_CELL : '',
    rich
      ? `<valueMetadata count="${count}">${each(at => `<bk><rc t="${dynamic ? 2 : 1}" v="${at}"/></bk>`)}</valueMetadata>`
      : '',
    '</metadata>',
  ].join('');
}

/** The part that a workbook without one gains with its first typed dynamic array. */
export const METADATA = metadataText({ dynamic: true, count: 0, xlrd: false })!;

export const metadataPart = (): string => METADATA;
