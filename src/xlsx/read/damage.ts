/**
 * What is amiss in a sheet's text, so that a change can be refused before it is made rather than at the save. A reader
 * makes something of any text; a writer may only go where it is certain what stands there.
 *
 * Nearly every cell is written in one of a few ways, and is passed over in a glance. Only what is left is looked at whole.
 */
import { cellsOf } from './sheet.ts';
import type { RowEntry, ScannedSheet } from './types.ts';
import { MAX_COL } from './view.ts';
import { hasTwice, nestingProblem, saysTwice, undeclaredPrefix } from './wellformed.ts';

export type SheetDamage = {
  /** The text would not open as it is, or its rows stand out of order or in two tables: nothing of it can be written. */
  readonly whole: boolean;
  /** The rows whose cells cannot be told apart for certain. Their offsets count in the text. */
  readonly rows: readonly RowEntry[];
};

const SOUND: SheetDamage = { whole: false, rows: [] };
const LOST: SheetDamage = { whole: true, rows: [] };

/** `scan` is the scan of `text`. */
export function damageOf(text: string, scan: ScannedSheet): SheetDamage {
  if (scan.data.start === 0 || !scan.ascending || text.includes('sheetData', text.indexOf('>', scan.data.end)))
    return LOST;
  const glance = scan.prefix === '' && !hasBareAmp(text) ? new Glance(text) : null;
  const damaged: RowEntry[] = [];
  const left: string[] = [];
  let at = 0;
  let said = '';
  for (const row of scan.rows) {
    if (glance?.isSound(row)) {
      // Where one row follows another, the same stands between them a hundred thousand times, but for the number.
      const number = pastNumber(text, at, row);
      if (number < 0 || number + said.length !== row.start || !text.startsWith(said, number)) {
        left.push(text.slice(at, row.start));
        said = number < 0 ? '' : text.slice(number, row.start);
      }
      at = row.end;
    } else if (scan.prefix === '' && isDamaged(text, row)) damaged.push(row);
  }
  left.push(text.slice(at));
  const rest = left.join('');
  if (nestingProblem(rest) !== null || undeclaredPrefix(rest) !== null || hidesRows(rest)) return LOST;
  if (NO_ROW.test(rest) || hasTwice(rest)) return LOST;
  return damaged.length === 0 ? SOUND : { whole: false, rows: damaged };
}

/** A row whose number is none: a reader takes it for the next one. */
const NO_ROW = /<row\s(?:[^<>]*\s)?r=(["'])(?!0*[1-9]\d{0,6}\1)/;

const NEXT_ROW = '</row><row r="';

/** Where the number of a row with cells ends that comes right after the end of another at a place; -1 for any other. */
function pastNumber(text: string, from: number, { tag, empty }: RowEntry): number {
  if (empty || tag !== from + '</row>'.length || !text.startsWith(NEXT_ROW, from)) return -1;
  let at = from + NEXT_ROW.length;
  for (let code = text.charCodeAt(at); code >= 0x30 && code <= 0x39; code = text.charCodeAt(at)) at++;
  return at;
}

/** What a comment or CDATA holds is no markup, though it may look like it. */
const UNREAD = /<!--.*?-->|<!\[CDATA\[.*?\]\]>/gs;

const hidesRows = (text: string): boolean =>
  text.includes('<!') && (text.match(UNREAD)?.some(one => one.includes('<row')) ?? false);

const REFERENCE = /&(?:amp|lt|gt|quot|apos|#\d+|#x[\da-fA-F]+);/y;

function hasBareAmp(text: string): boolean {
  for (let at = text.indexOf('&'); at >= 0; at = text.indexOf('&', at + 1)) {
    REFERENCE.lastIndex = at;
    if (!REFERENCE.test(text)) return true;
  }
  return false;
}

const LT = 0x3c;
const GT = 0x3e;
const SLASH = 0x2f;
const QUOTE = 0x22;
const F = 0x66;
const V = 0x76;

const SPACED = ' xml:space="preserve">';

/** What a tag says after its name or its address, and whether it is written as attributes are. */
const ATTRIBUTES = /^(?: \w+="[^"<]*")*\/?$/;

/** Formulas shared by the thousand each say another number. */
const MOST_KNOWN = 10_000;

/** Tells rows whose cells are all written in a usual way, each once, in order and with its own address. */
class Glance {
  readonly #text: string;
  /** What tags said so far: a sheet's cells say a few things again and again. */
  readonly #said = new Map<string, boolean>();
  readonly #formulas = new Map<string, boolean>();
  #last = '';

  constructor(text: string) {
    this.#text = text;
  }

  isSound({ r, start, end }: RowEntry): boolean {
    const text = this.#text;
    let last = 0;
    let at = start;
    while (at < end) {
      if (!text.startsWith('<c r="', at)) return false;
      let [col, row] = [0, 0];
      let code = text.charCodeAt((at += 6));
      for (; code >= 0x41 && code <= 0x5a; code = text.charCodeAt(++at)) col = col * 26 + code - 0x40;
      for (; code >= 0x30 && code <= 0x39; code = text.charCodeAt(++at)) row = row * 10 + code - 0x30;
      if (col <= last || col > MAX_COL || row !== r || code !== QUOTE) return false;
      last = col;
      // Neighbours mostly say the same.
      let close = ++at + this.#last.length;
      if (text.charCodeAt(close) !== GT || !text.startsWith(this.#last, at)) {
        close = text.indexOf('>', at);
        if (close < 0 || !this.#isUsual(text.slice(at, close))) return false;
      }
      at = text.charCodeAt(close - 1) === SLASH ? close + 1 : this.#pastContent(close + 1);
      if (at < 0) return false;
    }
    return at === end;
  }

  #isUsual(said: string): boolean {
    let usual = this.#said.get(said);
    if (usual === undefined) {
      const format = / s="([^"]*)"/.exec(said)?.[1] ?? '0';
      usual = ATTRIBUTES.test(said) && !saysTwice(`r=""${said}`) && /^\d+$/.test(format);
      this.#said.set(said, usual);
    }
    if (usual) this.#last = said;
    return usual;
  }

  /** Whether a formula's tag says what it says as attributes do, and once. */
  #isWritten(said: string): boolean {
    let written = this.#formulas.get(said);
    if (written === undefined) {
      written = ATTRIBUTES.test(said) && !saysTwice(said);
      if (this.#formulas.size < MOST_KNOWN) this.#formulas.set(said, written);
    }
    return written;
  }

  /** Where a cell ends whose content begins at a place: a formula, a value, or both; -1 for any other. */
  #pastContent(from: number): number {
    const text = this.#text;
    let at = from;
    if (text.charCodeAt(at) !== LT) return -1;
    if (text.charCodeAt(at + 1) === F) {
      const tag = text.indexOf('>', at);
      if (tag < 0 || (tag > at + 2 && !this.#isWritten(text.slice(at + 2, tag)))) return -1;
      at = text.charCodeAt(tag - 1) === SLASH ? tag + 1 : pastText(text, tag, '</f>');
      if (at < 0 || text.charCodeAt(at) !== LT) return -1;
    }
    if (text.charCodeAt(at + 1) === V && this.#holdsText(at + 2)) return pastText(text, at, '</v></c>');
    if (text.startsWith('<is><t', at)) return this.#holdsText(at + 6) ? pastText(text, at + 6, '</t></is></c>') : -1;
    if (text.startsWith('<v/></c>', at)) return at + 8;
    return text.startsWith('</c>', at) ? at + 4 : -1;
  }

  /** Nothing follows an element's name but that blanks count at the ends of its text. */
  #holdsText(name: number): boolean {
    return this.#text.charCodeAt(name) === GT || this.#text.startsWith(SPACED, name);
  }
}

/** Where an element ends that holds text alone and begins at a place; -1 for any other. */
function pastText(text: string, from: number, close: string): number {
  const at = text.indexOf('<', from + 1);
  return text.startsWith(close, at) ? at + close.length : -1;
}

/** Whether a row's cells are others, or more, than a reader takes them for. Cells without addresses follow each other. */
function isDamaged(text: string, row: RowEntry): boolean {
  if (row.empty) return false;
  const cells = cellsOf(text, row);
  const inner = text.slice(row.start, row.end);
  const markup = inner.includes('<!') ? inner.replace(UNREAD, '') : inner;
  if (hasTwice(markup)) return true;
  if (/<row[\s>/]/.test(markup) || (markup.match(/<c[\s>/]/g)?.length ?? 0) !== cells.length) return true;
  let last = 0;
  return cells.some(({ col, ref, explicit, s, start, end }) => {
    const late = col <= last || col > MAX_COL;
    last = col;
    const own = text.slice(start, end);
    // An address that is none is read as if the cell had been written without one. Nobody spells one by its signs' numbers.
    const astray = explicit
      ? ref.slice(ref.search(/\d/)) !== String(row.r) || !own.slice(0, own.indexOf('>')).includes(ref)
      : /^<c\s(?:[^>]*\s)?r=/.test(own);
    const inside = own.match(/<[fv](?=[\s>/])/g)?.join('') ?? '';
    return late || astray || !Number.isInteger(s) || !/^(?:<f)?(?:<v)?$/.test(inside);
  });
}
