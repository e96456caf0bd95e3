/**
 * Cells as other programs take them from the clipboard, and text from there as rows. Plain text parts cells by tabs and
 * rows by line breaks; the HTML table carries bold, italics, underline, colours and right alignment.
 */

/** One cell of a copied block as other programs take it. */
export type CopyCell = {
  readonly text: string;
  /** What holds the same value when it is typed; null where the shown text does. */
  readonly typed: string | null;
  /** Cells that look alike share one. */
  readonly formula: boolean;
  readonly look: CopyLook;
};

export type CopyLook = {
  readonly bold?: boolean;
  readonly italic?: boolean;
  readonly underline?: boolean;
  /** Null for black. */
  readonly color?: string | null;
  readonly fill?: string | null;
  readonly right?: boolean;
};

const NEEDS_QUOTES = /["\t\r\n]/;

/** One cell in plain text. */
export function field(value: unknown): string {
  const text = value === null || value === undefined ? '' : String(value);
  return NEEDS_QUOTES.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

export const textOf = (rows: readonly (readonly unknown[])[]): string =>
  rows.map(row => `${row.map(field).join('\t')}\r\n`).join('');

// ---- HTML -------------------------------------------------------------------------------------------------------------------

const escaped = (text: string): string =>
  /[&<>"]/.test(text)
    ? text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')
    : text;

function styleOf({ bold, italic, underline, color, fill, right }: CopyLook): string {
  const styles = [
    bold && 'font-weight:bold',
    italic && 'font-style:italic',
    underline && 'text-decoration:underline',
    color && `color:${color}`,
    fill && `background:${fill}`,
    right && 'text-align:right',
  ].filter(Boolean);
  return styles.length === 0 ? '' : ` style="${styles.join(';')}"`;
}

export function htmlOf(rows: readonly (readonly CopyCell[])[]): string {
  const tags = new Map<CopyLook, string>();
  const cellHtml = ({ text, look }: CopyCell): string => {
    const tag = tags.get(look) ?? `<td${styleOf(look)}>`;
    tags.set(look, tag);
    return `${tag}${escaped(text).replace(/\r?\n/g, '<br>')}</td>`;
  };
  const lines = rows.map(row => `<tr>${row.map(cellHtml).join('')}</tr>`);
  return `<html><body><table>${lines.join('')}</table></body></html>`;
}

// ---- Text read back ---------------------------------------------------------------------------------------------------------

/** The rows as they stand in the text, some perhaps shorter than others. The last line break makes no row of its own. */
function ragged(text: string): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  for (let at = 0; ; at++) {
    const cell = cellFrom(text, at);
    row.push(cell.text);
    at = cell.end;
    if (text[at] === '\t') continue;
    rows.push(row);
    if (at >= text.length - 1) return rows;
    row = [];
  }
}

/** The cell that begins at a place, and where the tab, line break or end after it stands. */
function cellFrom(text: string, start: number): { readonly text: string; readonly end: number } {
  if (text[start] === '"') {
    const close = closingQuote(text, start + 1);
    if (close >= 0) {
      const end = cellEnd(text, close + 1);
      return { text: text.slice(start + 1, close).replaceAll('""', '"') + text.slice(close + 1, end), end };
    }
  }
  const end = cellEnd(text, start);
  return { text: text.slice(start, end), end };
}

/** The quote that closes a quoted cell, a doubled one being part of it; -1 when none does. */
function closingQuote(text: string, from: number): number {
  let at = text.indexOf('"', from);
  while (at >= 0 && text[at + 1] === '"') at = text.indexOf('"', at + 2);
  return at;
}

function cellEnd(text: string, from: number): number {
  let at = from;
  while (at < text.length && text[at] !== '\t' && text[at] !== '\n') at++;
  return at;
}

/** How many cells a text from the clipboard fills, its shorter rows filled up: asked before the rows are made. */
export function sizeOf(rows: readonly (readonly string[])[]): { readonly rows: number; readonly cols: number } {
  return { rows: rows.length, cols: rows.reduce((most, row) => Math.max(most, row.length), 0) };
}

/** Text from the clipboard as rows, each as wide as it stands there. */
export const raggedRowsOf = (text: string | null | undefined): readonly (readonly string[])[] => {
  const plain = (text ?? '').replace(/\r\n?/g, '\n');
  return plain === '' ? [] : ragged(plain);
};
