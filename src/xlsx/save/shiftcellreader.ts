/**
 * A row's cells one after another, as stretches of the sheet's text. The check of row and column changes looks at every
 * cell of sheets that have a million, so the reader keeps one cell and makes no record of any.
 */
import { parseRef } from '../read/sheet.ts';
import { readTag } from '../read/tags.ts';
import type { RowEntry, ScannedSheet } from '../read/types.ts';
import { attributeSpan } from './text.ts';

const GT = 0x3e;
const SLASH = 0x2f;
const MARK = 0x21;
const QUOTE = 0x22;
const ZERO = 0x30;

/** A sheet's text and where its rows lie in it. */
export type ReadSheet = { readonly text: string; readonly scan: ScannedSheet };

const isSpace = (code: number): boolean => code === 0x20 || (code >= 9 && code <= 13);
const endsName = (code: number): boolean => code === GT || code === SLASH || isSpace(code);

export class CellReader {
  readonly text: string;
  readonly #open: string;
  readonly #addressed: string;
  readonly #close: string;
  readonly #formula: string;
  readonly #formulaClose: string;
  #to = 0;

  // The cell read last.
  start = 0;
  /** Just past it. */
  end = 0;
  row = 0;
  col = 0;
  /** Where its address lies; both the end of its name for a cell without one. */
  refFrom = 0;
  refTo = 0;
  /** The address is written as this format has it. */
  plain = false;
  /** Just past its start tag. */
  tagEnd = 0;
  /**
   * Its formula's element, before which other programs put all sorts of things, and just past that one's start tag; all
   * three `tagEnd` for a cell without a formula.
   */
  fFrom = 0;
  fTag = 0;
  fTo = 0;

  /** What stands between the cells of the row. */
  between = '';

  constructor({ text, scan: { prefix } }: ReadSheet) {
    const mark = prefix === '' ? '' : `${prefix}:`;
    this.text = text;
    this.#open = `<${mark}c`;
    this.#addressed = `<${mark}c r="`;
    this.#close = `</${mark}c>`;
    this.#formula = `<${mark}f`;
    this.#formulaClose = `</${mark}f>`;
  }

  begin(row: RowEntry): void {
    this.row = row.r;
    this.col = 0;
    this.end = row.start;
    this.#to = row.empty ? row.start : row.end;
    this.between = '';
  }

  /** Reads the next cell; false at the end of the row. */
  next(): boolean {
    const { text } = this;
    let at = this.end;
    if (at < this.#to && !text.startsWith(this.#addressed, at)) {
      at = text.indexOf(this.#open, at);
      while (at >= 0 && at < this.#to && !endsName(text.charCodeAt(at + this.#open.length))) {
        at = text.indexOf(this.#open, at + 1);
      }
      if (at < 0 || at > this.#to) at = this.#to;
      this.between += text.slice(this.end, at);
    }
    if (at >= this.#to) return false;
    this.start = at;
    this.#readAddress(at);
    this.tagEnd = this.fFrom = this.fTag = this.fTo = text.indexOf('>', this.refTo) + 1;
    if (text.charCodeAt(this.tagEnd - 2) === SLASH) {
      this.end = this.tagEnd;
      return true;
    }
    const formula = this.#formulaFrom(this.tagEnd);
    if (formula >= 0) {
      this.fFrom = formula;
      this.fTag = text.indexOf('>', formula) + 1;
      const empty = text.charCodeAt(this.fTag - 2) === SLASH;
      const close = empty ? -1 : text.indexOf(this.#formulaClose, this.fTag);
      this.fTo = close < 0 ? this.fTag : close + this.#formulaClose.length;
    }
    const close = text.indexOf(this.#close, this.fTo);
    this.end = close < 0 ? this.#to : close + this.#close.length;
    return true;
  }

  /** Where the formula's element begins in a cell whose start tag ends at a place; -1 for none. */
  #formulaFrom(from: number): number {
    const { text } = this;
    const open = this.#formula;
    for (let at = text.indexOf('<', from); at >= 0 && at < this.#to; at = text.indexOf('<', at + 1)) {
      const next = text.charCodeAt(at + 1);
      if (next === SLASH) {
        if (text.startsWith(this.#close, at)) return -1;
      } else if (next === MARK) {
        // What a comment or CDATA holds is no markup.
        at = text.indexOf(text.startsWith('<!--', at) ? '-->' : ']]>', at);
        if (at < 0) return -1;
      } else if (text.startsWith(open, at) && endsName(text.charCodeAt(at + open.length))) return at;
    }
    return -1;
  }

  /** The text between the tags of its formula. */
  get formula(): string {
    return this.fTag === this.fTo ? '' : this.text.slice(this.fTag, this.fTo - this.#formulaClose.length);
  }

  get hasFormula(): boolean {
    return this.fTag > this.fFrom;
  }

  /** The start tag of its formula says nothing but its name. */
  get bareFormula(): boolean {
    return this.text[this.fTag - 2] === 'f';
  }

  /** The address as written; '' for none. */
  get ref(): string {
    return this.text.slice(this.refFrom, this.refTo);
  }

  #readAddress(start: number): void {
    const { text } = this;
    if (text.startsWith(this.#addressed, start)) {
      let at = start + this.#addressed.length;
      this.refFrom = at;
      let col = 0;
      let row = 0;
      let code = text.charCodeAt(at);
      for (; code >= 0x41 && code <= 0x5a; code = text.charCodeAt(++at)) col = col * 26 + code - 0x40;
      const digits = code;
      for (; code >= 0x30 && code <= 0x39; code = text.charCodeAt(++at)) row = row * 10 + code - 0x30;
      this.plain = code === QUOTE && col > 0 && row > 0 && digits !== ZERO;
      if (this.plain) {
        this.refTo = at;
        this.col = col;
        this.row = row;
        return;
      }
    }
    this.plain = false;
    const name = start + this.#open.length;
    const tag = readTag(text, start);
    const span = tag && attributeSpan(text, tag, 'r');
    const place = parseRef(tag?.attrs.get('r') ?? null);
    // A cell without an address is the one after the cell before it.
    this.refFrom = this.refTo = name;
    this.col = place?.col ?? this.col + 1;
    if (place !== null) this.row = place.row;
    if (span === null || place === null) return;
    this.refTo = span[1] - 1;
    this.refFrom = text.lastIndexOf(text[this.refTo] as string, this.refTo - 1) + 1;
  }
}
