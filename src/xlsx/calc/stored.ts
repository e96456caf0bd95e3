/** What a file keeps in a cell, as a value; when two values are the same; and how a refusal writes one. */
import { BLANK, err } from '../formula/values.ts';
import { numberOf } from '../read/cellvalue.ts';
import type { PlainCell } from '../read/plaintag.ts';
import { unescapeX } from '../read/spelling.ts';
import { textIn } from '../read/strings.ts';
import { decodeText, isTrue } from '../read/tags.ts';
import type { CellRecord, SharedText } from '../read/types.ts';
import type { RichOf, StoredOptions, StoredValue, UnreadValue } from './types.ts';

/** A decimal number as a file may write one. Anything else is damage, not a number to guess at. */
const DECIMAL = /^\s*[+-]?(?:\d+\.?\d*|\.\d+)(?:[eE][+-]?\d+)?\s*$/;

/** `text` is the text the cell's offsets count in. */
export function cellValue(
  cell: CellRecord,
  text: string,
  { strings, richOf, date1904 = false }: StoredOptions,
): StoredValue {
  const { t, v } = cell;
  switch (t) {
    case 's':
      return v === null || v === '' ? BLANK : (strings?.(Number(v)) ?? BLANK);
    case 'inlineStr':
      return cell.is === null ? '' : textIn(text, cell.is[0], cell.is[1]);
    case 'str':
      return unescapeX(v ?? '');
    case 'b':
      return isTrue(v);
    case 'e':
      return errorValue(cell, richOf);
    case 'd':
      return numberOf(cell, date1904) ?? unread('date', v);
    default: {
      if (v === null || v === '') return cell.f === null ? BLANK : unread('resultless', v);
      const n = Number(v);
      return Number.isFinite(n) && DECIMAL.test(v) ? n : unread('damaged', v);
    }
  }
}

/** What a cell read without a record holds; `source` is the text it stands in. */
export function plainValue(
  source: string,
  { type, formula, from, to }: PlainCell,
  strings: SharedText | undefined,
): StoredValue {
  const whole = type === 'n' || type === 's' ? wholeNumber(source, from, to) : -1;
  if (whole >= 0) return type === 'n' ? whole : (strings?.(whole) ?? BLANK);
  PLAIN.t = type === 'inlineStr' ? 'str' : type;
  PLAIN.f = formula ? '' : null;
  PLAIN.v = from < 0 ? null : decodeText(source.slice(from, to));
  return cellValue(PLAIN, source, { strings });
}

/** The number that up to fifteen digits alone make; -1 for any other text. */
function wholeNumber(source: string, from: number, to: number): number {
  if (to === from || to - from > 15) return -1;
  let number = 0;
  for (let at = from; at < to; at++) {
    const digit = source.charCodeAt(at) - 0x30;
    if (!(digit >= 0 && digit <= 9)) return -1;
    number = number * 10 + digit;
  }
  return number;
}

/** Handed to `cellValue` over and over, which keeps nothing of it. */
const PLAIN: { -readonly [key in keyof CellRecord]: CellRecord[key] } = {
  ref: '',
  col: 0,
  row: 0,
  explicit: true,
  attrs: new Map(),
  s: 0,
  t: 'n',
  v: null,
  f: null,
  is: null,
  start: 0,
  end: 0,
  own: null,
};

function errorValue(cell: CellRecord, richOf: RichOf | undefined): StoredValue {
  const vm = cell.attrs.get('vm');
  if (vm !== undefined && richOf !== undefined) {
    const rich = richOf(Number(vm));
    if (rich === null) return unread('rich', cell.v);
    if (rich !== undefined) {
      return 'argument' in rich ? { kind: 'error', code: rich.err, argument: rich.argument } : err(rich.err);
    }
  }
  return err(cell.v === null || cell.v === '' ? '#N/A' : cell.v);
}

function unread(what: UnreadValue['what'], text: string | null): UnreadValue {
  return { kind: 'unread', what, text: text ?? '' };
}

/** A formula's cell has no answer. */
export const isNone = (stored: StoredValue): boolean =>
  stored === BLANK || (typeof stored === 'object' && stored.kind === 'unread' && stored.what === 'resultless');

/** The very same value: numbers as doubles, text letter for letter, an error by its code. */
export function sameValue(a: StoredValue, b: StoredValue): boolean {
  if (typeof a !== 'object' || typeof b !== 'object') return a === b || Object.is(a, b);
  if (a.kind === 'error') return b.kind === 'error' && a.code === b.code;
  return a.kind === 'blank' && b.kind === 'blank';
}

/** Whether two are one answer: a file may keep the end of a line as one character where the formula makes it of two. */
export function sameAnswer(a: StoredValue, b: StoredValue): boolean {
  if (sameValue(a, b)) return true;
  return typeof a === 'string' && typeof b === 'string' && a.replaceAll('\r\n', '\n') === b.replaceAll('\r\n', '\n');
}

const SHOWN = 40;
/** How much that is alike stands before the place where two long texts part. */
const BEFORE = 10;

/** An answer and what the file says, as a refusal tells them apart: long texts from just before they differ. */
export function comparison(here: StoredValue, filed: StoredValue): { readonly here: string; readonly filed: string } {
  if (typeof here === 'string' && typeof filed === 'string') {
    let from = 0;
    while (from < here.length && here[from] === filed[from]) from++;
    from -= BEFORE;
    if (from > SHOWN / 2) return { here: show(`…${here.slice(from)}`), filed: show(`…${filed.slice(from)}`) };
  }
  return { here: show(here), filed: show(filed) };
}

export function show(value: StoredValue): string {
  if (typeof value === 'string') {
    const cut = value.length > SHOWN ? value.slice(0, SHOWN) + '…' : value;
    return JSON.stringify(cut);
  }
  if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE';
  if (typeof value === 'number') return String(value);
  if (value.kind === 'error') return value.code;
  return value.kind === 'blank' ? 'empty' : show(value.text);
}
