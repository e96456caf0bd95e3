/**
 * A workbook made of a few cells, for tests: real worksheet markup behind a package view, nothing zipped.
 *
 *   madeBook({ Sheet1: { A1: 2, B1: ['=A1*2', 4], C1: 'words' } })
 */
import type { PackageView, ReadableBook } from '../src/xlsx/read/types.ts';

export type MadeValue = number | string | boolean;

/** A value; a formula with its stored result (null for none); or the cell's own markup. */
export type MadeCell = MadeValue | readonly [formula: string, result: MadeValue | null] | { readonly xml: string };

export type MadeSheet = { readonly [ref: string]: MadeCell };

export type MadeOptions = {
  /** Defined names, "Sheet1!Name" for one local to a sheet. */
  readonly names?: { readonly [name: string]: string };
  /** Markup after a sheet's cells, by the sheet's name. */
  readonly after?: { readonly [sheet: string]: string };
  /** Tables by the sheet's name: their references and columns. */
  readonly tables?: {
    readonly [sheet: string]: { readonly name: string; readonly ref: string; readonly columns: readonly string[] };
  };
  /** Rows hidden, by the sheet's name. */
  readonly hidden?: { readonly [sheet: string]: readonly number[] };
};

const escaped = (text: string): string => text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/"/g, '&quot;');

const ERROR = /^#(?:NULL!|DIV\/0!|VALUE!|REF!|NAME\?|NUM!|N\/A|SPILL!|CALC!)$/;

function cellXml(ref: string, cell: MadeCell): string {
  if (typeof cell === 'object' && 'xml' in cell) return cell.xml;
  if (typeof cell === 'object') {
    const [formula, result] = cell as readonly [string, MadeValue | null];
    return valueXml(ref, result, `<f>${escaped(formula.replace(/^=/, ''))}</f>`);
  }
  return valueXml(ref, cell as MadeValue, '');
}

function valueXml(ref: string, value: MadeValue | null, formula: string): string {
  if (value === null) return `<c r="${ref}">${formula}</c>`;
  if (typeof value === 'number') return `<c r="${ref}">${formula}<v>${value}</v></c>`;
  if (typeof value === 'boolean') return `<c r="${ref}" t="b">${formula}<v>${value ? 1 : 0}</v></c>`;
  return `<c r="${ref}" t="${ERROR.test(value) ? 'e' : 'str'}">${formula}<v>${escaped(value)}</v></c>`;
}

const place = (ref: string): { row: number; letters: string } => {
  const [, letters, row] = /^([A-Z]+)(\d+)$/.exec(ref)!;
  return { letters: letters!, row: Number(row) };
};

export function sheetXml(cells: MadeSheet, after = '', hidden: readonly number[] = []): string {
  const rows = new Map<number, string[]>();
  for (const row of hidden) rows.set(row, []);
  const refs = Object.keys(cells).sort((a, b) => {
    const [x, y] = [place(a), place(b)];
    return x.row - y.row || x.letters.length - y.letters.length || (x.letters < y.letters ? -1 : 1);
  });
  for (const ref of refs) {
    const { row } = place(ref);
    const line = rows.get(row) ?? [];
    line.push(cellXml(ref, cells[ref]!));
    rows.set(row, line);
  }
  const lines = [...rows].sort(([a], [b]) => a - b);
  const markup = lines.map(([row, each]) => {
    return `<row r="${row}"${hidden.includes(row) ? ' hidden="1"' : ''}>${each.join('')}</row>`;
  });
  return `<worksheet><sheetData>${markup.join('')}</sheetData>${after}</worksheet>`;
}

const TABLE_REL = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/table';

export function madeBook(sheets: { readonly [name: string]: MadeSheet }, options: MadeOptions = {}): ReadableBook {
  const parts = new Map<string, string>();
  const names = Object.keys(sheets);
  for (const [at, name] of names.entries()) {
    const table = options.tables?.[name];
    parts.set(
      `xl/worksheets/sheet${at + 1}.xml`,
      sheetXml(sheets[name]!, options.after?.[name], options.hidden?.[name]),
    );
    if (table === undefined) continue;
    const columns = table.columns.map((column, i) => `<tableColumn id="${i + 1}" name="${escaped(column)}"/>`).join('');
    parts.set(
      `xl/worksheets/_rels/sheet${at + 1}.xml.rels`,
      `<Relationships><Relationship Id="rId1" Type="${TABLE_REL}" Target="../tables/table${at + 1}.xml"/></Relationships>`,
    );
    parts.set(
      `xl/tables/table${at + 1}.xml`,
      `<table name="${table.name}" displayName="${table.name}" ref="${table.ref}"><tableColumns>${columns}</tableColumns></table>`,
    );
  }
  const defined = Object.entries(options.names ?? {}).map(([name, text]) => {
    const [, sheet, own] = /^(?:(.*)!)?(.*)$/.exec(name)!;
    const scope = sheet === undefined ? '' : ` localSheetId="${names.indexOf(sheet)}"`;
    return `<definedName name="${own}"${scope}>${escaped(text)}</definedName>`;
  });
  parts.set('xl/workbook.xml', `<workbook><definedNames>${defined.join('')}</definedNames></workbook>`);
  const pkg: PackageView = {
    has: name => parts.has(name),
    read: name => new TextEncoder().encode(parts.get(name) ?? ''),
    names: () => [...parts.keys()],
  };
  return {
    kind: 'xlsx',
    readOnly: false,
    why: null,
    unruled: new Set(),
    unanswered: false,
    rounded: false,
    workbookPart: 'xl/workbook.xml',
    sheets: names.map((name, index) => ({
      index,
      name,
      sheetId: index + 1,
      state: 'visible',
      part: `xl/worksheets/sheet${index + 1}.xml`,
      type: 'worksheet',
    })),
    activeTab: 0,
    date1904: false,
    pkg,
  };
}
