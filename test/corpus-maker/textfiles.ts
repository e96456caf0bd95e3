/**
 * Text files as other programs leave them, and what Excel's published rules make of a sheet saved as text. No Excel wrote
 * any of these: the bytes are worked out here, a cell at a time.
 */
import { cellOf, placeOf, type Sheet, shownOf, type Workbook } from './workbook.ts';

const utf8 = (text: string): Buffer => Buffer.from(text, 'utf8');

/** What code page 1252 has besides Latin-1, as far as it is used here. */
const WINDOWS: { readonly [letter: string]: number } = { '€': 0x80, '–': 0x96 };
const windows = (text: string): Buffer =>
  Buffer.from(Array.from(text, letter => WINDOWS[letter] ?? (letter <= 'ÿ' ? letter.charCodeAt(0) : 0x3f)));
const utf16 = (text: string): Buffer => Buffer.concat([Buffer.from([0xff, 0xfe]), Buffer.from(text, 'utf16le')]);

const KINDS = {
  'csv8.csv': { between: ',', bytes: (text: string) => utf8(`\ufeff${text}`) },
  'csv.csv': { between: ',', bytes: windows },
  'tab.txt': { between: '\t', bytes: windows },
  'utf16.txt': { between: '\t', bytes: utf16 },
} as const;

/** The block of cells that hold anything, each as it is shown, every line as long as the longest. */
function sheetAsText({ cells }: Sheet, between: string): string {
  const shown = new Map(
    Object.entries(cells).map(([ref, cell]) => {
      const { row, column } = placeOf(ref);
      return [`${row} ${column}`, { row, column, text: shownOf(cellOf(cell)) }] as const;
    }),
  );
  const places = [...shown.values()];
  const [top, left] = [Math.min(...places.map(({ row }) => row)), Math.min(...places.map(({ column }) => column))];
  const height = Math.max(...places.map(({ row }) => row)) - top + 1;
  const width = Math.max(...places.map(({ column }) => column)) - left + 1;
  const field = (text: string): string => (/["\t,\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text);
  return Array.from({ length: height }, (_, row) => {
    const fields = Array.from({ length: width }, (_, at) => shown.get(`${top + row} ${left + at}`)?.text ?? '');
    return `${fields.map(field).join(between)}\r\n`;
  }).join('');
}

/** It begins in B2. Its letters are more than Windows' own, and the last column is a cell that has a look and no value. */
const types: Sheet = {
  name: 'Types',
  cells: {
    B2: 'Kind',
    C2: 'Value',
    B3: 'Comma',
    C3: 'a,b',
    B4: 'Quotes',
    C4: 'say "so"',
    B5: 'Tab',
    C5: 'a\tb',
    B6: 'Lines',
    C6: 'one\ntwo',
    B7: 'Number',
    C7: 1234.5,
    B8: 'Share',
    C8: { value: 0.25, look: { format: 9 }, shown: '25%' },
    B9: 'Day',
    // The 14th of March 2026.
    C9: { value: 46095, look: { format: 14 }, shown: '14/03/2026' },
    B10: 'Money',
    C10: { value: 1234.5, look: { format: '"£"#,##0.00' }, shown: '£1,234.50' },
    B11: 'Yes or no',
    C11: true,
    B12: 'Mistake',
    C12: { value: '#N/A', formula: 'NA()' },
    B13: 'Formula',
    C13: { value: 2469, formula: 'C7*2' },
    B14: 'Letters',
    C14: 'Café – Łódź – 5 €',
    B15: ' spaced ',
    D15: { look: { bold: true } },
  },
};

/** The first line is longer than the others, and the sixth empty. */
const QUOTES = [
  ['Field', 'Next', 'Last'],
  ['"a,b"', '007'],
  ['"a""b"', '1.50'],
  ['plain', 'x'],
  ['"two\r\nlines"', 'y'],
  [''],
  ['"a"b', 'z'],
];
const lines = (rows: readonly (readonly string[])[]): string => rows.map(row => `${row.join(',')}\r\n`).join('');

export const TEXT_BOOKS: { readonly [file: string]: Workbook } = { 'files/values.xlsx': { sheets: [types] } };

export const TEXT_FILES: { readonly [file: string]: Uint8Array } = {
  'csv/source.txt': utf8(
    "Worked out from Excel's published rules for text files; none of these was saved by Excel.\r\n",
  ),
  'csv/in/quotes.csv': utf8(lines(QUOTES)),
  // "new é ł" typed into B1; every other line as it was.
  'csv/saved/quotes.csv': windows(lines([['Field', 'new é ł', 'Last'], ...QUOTES.slice(1)])),
  'csv/in/enc-utf8.csv': utf8('café,1\r\n'),
  'csv/in/enc-utf16be.csv': Buffer.concat([Buffer.from([0xfe, 0xff]), Buffer.from('café,1\r\n', 'utf16le').swap16()]),
  'csv/in/eol-lf.csv': utf8('one,1\ntwo,2\n'),
  ...Object.fromEntries(
    Object.entries(KINDS).map(([kind, { between, bytes }]) => {
      return [`csv/out/values--Types--${kind}`, bytes(sheetAsText(types, between))];
    }),
  ),
};
