/** What a file keeps in a cell, as a value; when two values are the same; and how a refusal writes one. */
import { BLANK, err } from '../formula/values.ts';
import { textIn, unescapeX } from '../read/strings.ts';
import type { CellRecord } from '../read/types.ts';
import type { RichOf, StoredValue, UnreadValue } from './types.ts';

/** A decimal number as a file may write one. Anything else is damage, not a number to guess at. */
const DECIMAL = /^\s*[+-]?(?:\d+\.?\d*|\.\d+)(?:[eE][+-]?\d+)?\s*$/;

/** `text` is the text the cell's offsets count in. */
export function cellValue(
  cell: CellRecord,
  text: string,
  strings: readonly string[] | undefined,
  richOf: RichOf | undefined,
): StoredValue {
  const { t, v } = cell;
  switch (t) {
    case 's':
      return v === null || v === '' ? BLANK : (strings?.[Number(v)] ?? BLANK);
    case 'inlineStr':
      return cell.is === null ? '' : textIn(text, cell.is[0], cell.is[1]);
    case 'str':
      return unescapeX(v ?? '');
    case 'b':
      return v === '1' || v === 'true';
    case 'e':
      return errorValue(cell, richOf);
    case 'd':
      return unread('date', v);
    default: {
      if (v === null || v === '') return BLANK;
      const n = Number(v);
      return Number.isFinite(n) && DECIMAL.test(v) ? n : unread('damaged', v);
    }
  }
}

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

/** The very same value: numbers as doubles, text letter for letter, an error by its code. */
export function sameValue(a: StoredValue, b: StoredValue): boolean {
  if (typeof a !== 'object' || typeof b !== 'object') return a === b || Object.is(a, b);
  if (a.kind === 'error') return b.kind === 'error' && a.code === b.code;
  return a.kind === 'blank' && b.kind === 'blank';
}

const SHOWN = 40;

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
