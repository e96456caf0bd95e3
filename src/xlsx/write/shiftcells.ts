/**
 * Finds the cells of a worksheet's rows without reading what is in them: a row or column change looks at every cell's
 * address, on sheets of a million cells.
 */
import { cellsOf } from '../read/sheet.ts';
import { readTag } from '../read/tags.ts';
import type { RowEntry, ScannedSheet } from '../read/types.ts';
import { attrValueSpan } from './splice.ts';

/** A cell's start, and where its address lies: letters, digits, and the quote that ends it. */
type CellSpot = {
  readonly start: number;
  /** It has an address. The places below count only then. */
  readonly named: boolean;
  readonly letters: number;
  readonly digits: number;
  readonly quote: number;
};

/** Whether an element's name ends at `at`. */
export function endsName(text: string, at: number): boolean {
  const code = text.charCodeAt(at);
  return code === 0x3e || code === 0x2f || code === 0x20 || (code >= 9 && code <= 13);
}

const marked = new WeakMap<ScannedSheet, boolean>();

/** Whether there is a comment or CDATA among a sheet's cells, which may hold what looks like one. Looked for once. */
export function hasMarks(text: string, scan: ScannedSheet): boolean {
  let has = marked.get(scan);
  if (has === undefined) {
    const mark = text.indexOf('<!', scan.data.start);
    has = mark >= 0 && mark < scan.data.end;
    marked.set(scan, has);
  }
  return has;
}

/** Says of a scan made again what was found of it before. */
export const knowMarks = (scan: ScannedSheet, has: boolean): void => {
  marked.set(scan, has);
};

/** Rows are asked for in order, and their cells carry no prefix. */
export class CellFinder {
  private readonly text: string;
  private readonly plain: boolean;
  private next = 0;

  constructor(text: string, scan: ScannedSheet) {
    this.text = text;
    this.plain = !hasMarks(text, scan);
  }

  *in(row: RowEntry): Iterable<CellSpot> {
    if (row.empty) return;
    if (!this.plain) {
      for (const cell of cellsOf(this.text, row)) yield this.spotAt(cell.start);
      return;
    }
    if (this.next < row.start) this.next = this.find(row.start);
    while (this.next < row.end) {
      const start = this.next;
      this.next = this.find(start + 2);
      yield this.spotAt(start);
    }
  }

  private find(from: number): number {
    for (let at = this.text.indexOf('<c', from); at >= 0; at = this.text.indexOf('<c', at + 2)) {
      if (endsName(this.text, at + 2)) return at;
    }
    return Number.POSITIVE_INFINITY;
  }

  private spotAt(start: number): CellSpot {
    const { text } = this;
    let letters = start + 6;
    if (!text.startsWith(' r="', start + 2)) {
      const tag = readTag(text, start);
      const span = tag && attrValueSpan(text, start, tag.end, 'r');
      if (!span) return { start, named: false, letters: start, digits: start, quote: start };
      letters = span[0];
    }
    let digits = letters;
    while (text.charCodeAt(digits) >= 0x41) digits++;
    let quote = digits;
    while (text.charCodeAt(quote) >= 0x30 && text.charCodeAt(quote) <= 0x39) quote++;
    return { start, named: true, letters, digits, quote };
  }
}
