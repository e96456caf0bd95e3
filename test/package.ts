/** A small workbook as a real package, for tests that open one: the parts given, and every usual part left out. */
import { newArchive } from '../src/hearthkit/package.ts';

const RELS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const SHEET_MAIN = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet.main+xml';

export type BookParts = {
  /** A worksheet's markup by its name. */
  readonly sheets: { readonly [name: string]: string };
  /** Further parts by entry name; one of a part made here takes its place. */
  readonly parts?: { readonly [entry: string]: string | Uint8Array };
  /** What the workbook part relates to besides its sheets: the end of the type, and the target. */
  readonly relates?: readonly (readonly [type: string, target: string])[];
  /** The `definedNames` element, after the list of sheets. */
  readonly names?: string;
  /** The main part's content type. */
  readonly type?: string;
};

export function relsXml(rels: readonly (readonly [id: string, type: string, target: string])[]): string {
  const each = rels.map(([id, type, target]) => {
    const full = type.includes('/') ? type : `${RELS}/${type}`;
    return `<Relationship Id="${id}" Type="${full}" Target="${target}"/>`;
  });
  return `<Relationships>${each.join('')}</Relationships>`;
}

/** What leads to a workbook's part, which may have any name. */
export const LEADS_TO_BOOK = { '_rels/.rels': relsXml([['b', 'officeDocument', 'xl/book.xml']]), 'xl/book.xml': '' };

/** What the parts of a workbook of one sheet are, as a package says it that others are to read. */
export const contentTypes = (...more: readonly (readonly [part: string, type: string])[]): string => {
  const types = [
    ['workbook.xml', SHEET_MAIN],
    ['worksheets/sheet1.xml', 'application/vnd.openxmlformats-officedocument.spreadsheetml.worksheet+xml'],
    ['styles.xml', 'application/vnd.openxmlformats-officedocument.spreadsheetml.styles+xml'],
    ...more,
  ];
  const overrides = types.map(([part, type]) => `<Override PartName="/xl/${part}" ContentType="${type}"/>`);
  return `<Types><Default Extension="xml" ContentType="application/xml"/><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>${overrides.join('')}</Types>`;
};

/** The package's entries by name, for a view without zipping. */
export function bookParts({
  sheets,
  parts = {},
  relates = [],
  names: defined = '',
  type = SHEET_MAIN,
}: BookParts): Map<string, Uint8Array> {
  const names = Object.keys(sheets);
  const listed = names.map((name, at) => `<sheet name="${name}" sheetId="${at + 1}" r:id="rId${at + 1}"/>`);
  const rels = names.map((_, at) => [`rId${at + 1}`, 'worksheet', `worksheets/sheet${at + 1}.xml`] as const);
  const others = relates.map(([kind, target], at) => [`o${at + 1}`, kind, target] as const);
  const all: { [entry: string]: string | Uint8Array } = {
    '[Content_Types].xml': `<Types><Default Extension="xml" ContentType="application/xml"/><Override PartName="/xl/workbook.xml" ContentType="${type}"/></Types>`,
    '_rels/.rels': relsXml([['rId1', 'officeDocument', 'xl/workbook.xml']]),
    'xl/workbook.xml': `<workbook xmlns:r="${RELS}"><sheets>${listed.join('')}</sheets>${defined}</workbook>`,
    'xl/_rels/workbook.xml.rels': relsXml([...rels, ...others]),
    ...Object.fromEntries(names.map((name, at) => [`xl/worksheets/sheet${at + 1}.xml`, sheets[name] as string])),
    ...parts,
  };
  const encoder = new TextEncoder();
  return new Map(
    Object.entries(all).map(([name, part]) => [name, typeof part === 'string' ? encoder.encode(part) : part]),
  );
}

export const bookBytes = (book: BookParts): Uint8Array =>
  newArchive([...bookParts(book)].map(([name, bytes]) => ({ name, bytes })));
