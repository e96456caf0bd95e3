/**
 * The stylesheet of a workbook that has none: small exporters leave it out, and Excel makes its usual one as soon as a cell
 * needs a format. The rail reads it as though it had been opened; the file gets it once something is added to it.
 */
import { decodePart } from '../read/parts.ts';
import { findTag } from '../read/tags.ts';
import type { OpenedBook, Relationships } from '../read/types.ts';
import { namesTaken, relsFor } from '../read/workbook.ts';
import { firstStylesheet, formatsNamed } from '../write/firststyles.ts';
import type { OpenedPart } from './types/state.ts';

/** Where it would lie; null where the workbook names one that is not there, or could not be made to name it. */
export function firstStylesPart({ pkg, workbookPart }: OpenedBook, rels: Relationships): string | null {
  if ([...rels.values()].some(({ type }) => type.endsWith('/styles'))) return null;
  const writable = (part: string): boolean => pkg.has(part) && decodePart(pkg.read(part)).exact;
  if (![relsFor(workbookPart), '[Content_Types].xml'].every(writable)) return null;
  const taken = namesTaken(pkg);
  const folder = workbookPart.slice(0, workbookPart.lastIndexOf('/') + 1);
  let part = `${folder}styles.xml`;
  for (let number = 2; taken.has(part.toLowerCase()); number++) part = `${folder}styles${number}.xml`;
  return part;
}

/** The stylesheet as an opened part. Only the first change that needs a format goes through the sheets for those they name. */
export function firstStyles(book: OpenedBook, opened: (part: string) => string): OpenedPart {
  let made: string | null = null;
  return {
    get text() {
      const sheets = book.sheets.flatMap(({ part, type }) => (part !== null && type === 'worksheet' ? part : []));
      made ??= firstStylesheet(
        findTag(opened(book.workbookPart), 'workbook'),
        sheets.reduce((most, part) => Math.max(most, formatsNamed(opened(part))), 1),
      );
      return made;
    },
    encoding: 'utf-8',
    roundTrips: true,
    scan: null,
    formulas: null,
    rows: new Map(),
  };
}
