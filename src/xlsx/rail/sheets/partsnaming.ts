/** Which parts of the workbook may name a sheet where no formula is looked for: PivotTables, connections, controls, add-ins. */
import { partText } from '../../read/parts.ts';
import { decodeEntities, findTags } from '../../read/tags.ts';
import type { PackageView } from '../../read/types.ts';
import { contentTypesOf } from '../../read/workbook.ts';
import { mentions } from '../../write/sheetnames.ts';
import { CHART_TYPE, CHARTEX_TYPE, TABLE_TYPE } from '../../write/shiftparts.ts';
import { original } from '../state.ts';
import type { RailState } from '../types/state.ts';

/** Markup spells some letters of a name otherwise. */
export const mentionsIn = (markup: string, name: string): boolean =>
  mentions(markup, name) || (/[&<>"']/.test(name) && mentions(decodeEntities(markup), name));

/**
 * Parts that never name a sheet, or whose text nobody follows to one. Slicers and timelines know PivotTables by numbers: what
 * their text is called as a sheet may be is markup (`<data>`), a button or a table of the data model (`[orders].[Date]`).
 */
const NAMELESS =
  /^(?:docProps|docMetadata|customXml|xl\/theme|xl\/(?:threadedComments|persons|pivotTables|slicers|slicerCaches|timelines|timelineCaches|externalLinks|richData|namedSheetViews|printerSettings|media))\/|^xl\/(?:sharedStrings|styles|calcChain|metadata)\.xml$|^xl\/charts\/(?:style|colors)\d+\.xml$|^xl\/comments\d*\.xml$|^xl\/pivotCache\/pivotCacheRecords\d+\.xml$/;

/** The types of some of these parts, which other programs keep elsewhere. */
const NAMELESS_TYPE =
  /[.-](?:slicer(?:Cache)?|timeline(?:Cache)?|sharedStrings|styles|calcChain|comments|theme|chartstyle|chartcolorstyle|(?:core|extended|custom)-properties)\+xml$/i;

/** Connections and queries name a sheet as their source too: "[Costs$]". */
const CONNECTIONS = /^xl\/(?:connections\.xml$|queryTables\/)/;

/** Names a sheet only in a shape that shows the text of a cell. */
const DRAWING = /^xl\/drawings\/[^/]+\.xml$/;

/** Whether a part is a drawing with a shape that shows the text of a cell. */
export function showsCell(pkg: PackageView, part: string): boolean {
  if (!DRAWING.test(part)) return false;
  const text = partText(pkg, part);
  return text.includes('textlink') && findTags(text, 'sp').some(shape => (shape.attrs.get('textlink') ?? '') !== '');
}

/** Whether markup refers to cells of a sheet: `'A b'!C1`, or as the source of a PivotTable. */
export function refersIn(markup: string, name: string): boolean {
  const text = decodeEntities(markup).toLowerCase();
  const plain = name.toLowerCase();
  if (text.includes(`'${plain.replaceAll("'", "''")}'!`) || text.includes(`sheet="${plain}"`)) return true;
  for (let at = text.indexOf(`${plain}!`); at >= 0; at = text.indexOf(`${plain}!`, at + 1)) {
    if (at === 0 || !/[\p{L}\p{N}_.']/u.test(text[at - 1]!)) return true;
  }
  return false;
}

/**
 * What may name a sheet and is no formula of a cell, a name, a chart or a table, in words: `isNamed` tells it of a part's
 * markup, and `except` are parts not asked. A chart of a newer kind is asked for references alone: its markup has words of
 * its own, such as "data", that many sheets are called. So is a connection, which names queries and tables of the data model.
 */
export function partNaming(
  rail: RailState,
  name: string,
  isNamed: (markup: string, name: string) => boolean,
  except: ReadonlySet<string> = new Set(),
): string | null {
  const { pkg, sheets, workbookPart } = rail.book;
  const typeOf = contentTypesOf(pkg);
  const written = new Set([workbookPart, '[Content_Types].xml', ...sheets.flatMap(sheet => sheet.part ?? [])]);
  const found = pkg.names().find(part => {
    if (
      written.has(part) ||
      except.has(part) ||
      NAMELESS.test(part) ||
      part.includes('_rels/') ||
      !/\.(?:xml|vml)$/i.test(part)
    ) {
      return false;
    }
    const type = typeOf(part) ?? '';
    if ([CHART_TYPE, TABLE_TYPE].includes(type) || NAMELESS_TYPE.test(type)) return false;
    const { text } = original(rail, part);
    if (type === CHARTEX_TYPE) return refersIn(text, name);
    if (CONNECTIONS.test(part)) return refersIn(text, name) || mentionsIn(text, `${name}$`);
    if (DRAWING.test(part)) return showsCell(pkg, part) && isNamed(text, name);
    if (!/\.vml$/i.test(part)) return isNamed(text, name);
    // Of an old-style drawing only the formulas of its controls count.
    const formulas = [...text.matchAll(/<x:Fmla\w*[^>]*>([^<]*)</g)].map(([, formula]) => formula);
    return isNamed(formulas.join('\n'), name);
  });
  return found === undefined ? null : partWords(found, typeOf(found));
}

const NAMED: readonly (readonly [part: RegExp, words: string])[] = [
  [/^xl\/pivot(?:Tables|Cache)\//, 'A PivotTable'],
  [CONNECTIONS, 'A connection'],
  [/^xl\/ctrlProps\//, 'A form control'],
];

function partWords(part: string, type: string | null): string {
  const words = NAMED.find(([one]) => one.test(part))?.[1];
  if (words !== undefined) return words;
  if (type === CHARTEX_TYPE) return 'A chart of a newer kind (a waterfall, a treemap or the like)';
  if (DRAWING.test(part)) return 'A shape';
  if (/\.vml$/i.test(part)) return 'An old-style control';
  return /webextension/i.test(part) ? 'An add-in' : `A part of this workbook (${part})`;
}
