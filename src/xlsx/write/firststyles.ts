/** The stylesheet that a workbook without one is given with its first format. */
import type { TagRecord } from '../read/types.ts';
import { isStrict } from './namespaces.ts';
import { MAX_FORMATS } from './styles.ts';

export const STYLES_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.styles+xml';

const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const STRICT_MAIN = 'http://purl.oclc.org/ooxml/spreadsheetml/main';

const FORMAT = '<xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/>';

/** The standard font, the two fills that Excel takes for granted, and so many cell formats, all of them the usual one. */
export const firstStylesheet = (workbook: TagRecord | null, formats: number): string =>
  [
    '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n',
    `<styleSheet xmlns="${isStrict(workbook) ? STRICT_MAIN : MAIN}">`,
    '<fonts count="1"><font><sz val="11"/><name val="Calibri"/><family val="2"/></font></fonts>',
    '<fills count="2"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills>',
    '<borders count="1"><border><left/><right/><top/><bottom/><diagonal/></border></borders>',
    '<cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>',
    `<cellXfs count="${formats}">${FORMAT.repeat(formats)}</cellXfs>`,
    '<cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles>',
    '</styleSheet>',
  ].join('');

const NAMED = /<(?:[\w.-]+:)?(?:c|row|col)(?=\s)[^<>]*?\s(?:s|style)\s*=\s*["'](\d+)/g;

/**
 * How many cell formats a sheet's cells, rows and columns count on. Some name formats that the workbook does not have: they
 * are drawn as the first, and must not come to look like one that is added.
 */
export function formatsNamed(text: string): number {
  let most = 0;
  for (const [, number] of text.matchAll(NAMED)) {
    const named = Number(number);
    if (named > most && named < MAX_FORMATS) most = named;
  }
  return most + 1;
}
