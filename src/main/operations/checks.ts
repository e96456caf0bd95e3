/**
 * The second checks. The page draws files that strangers wrote, so nothing it sends is taken on trust, the shape of a value
 * included: every handler looks at each argument again before anything is read or changed.
 */

import type { BookId, Declined, FormatPair, FormatProperty, FormatValue } from '../../bridge/types.ts';
import { refused } from '../../xlsx/numbers/refusal.ts';
import type { Session } from '../session/index.ts';
import type { Shell } from './types.ts';

export { refused };

/** The person closed the question. */
export const CANCELLED: Declined = { ok: false, cancelled: true, why: null };
export const NOT_OPEN = refused('That workbook is no longer open.');
/** Nobody who presses a key or a button ever reads it. */
export const NOT_PRESSED = 'That is done only when a key or a button is pressed for it. Press it again.';
export const NOT_A_FORMAT = refused('That is not a format this app can set.');

// ---- Plain values -----------------------------------------------------------------------------------------------------------

/** A number, or a text that reads as one. Nothing is not 0: it would name the first tab. */
export const numberIn = (value: unknown): number =>
  typeof value === 'number' || (typeof value === 'string' && value.trim() !== '') ? Number(value) : Number.NaN;

/** A list or record is no text, and asking it for one could fail. */
export const textIn = (value: unknown): string =>
  value === undefined || typeof value === 'object' ? '' : String(value);

const MOST_LETTERS = 2000;
const MOST_ITEMS = 600;
const MOST_MEMBERS = 40;
const DEEPEST = 4;

/**
 * What the page sent as nothing but text, numbers, true, false, null, lists and records, each within bounds. A text keeps
 * its first letters, so what would mean something else when cut is not taken through here.
 */
export function plain(value: unknown, level = 0): unknown {
  if (value === null || typeof value === 'number' || typeof value === 'boolean') return value;
  if (typeof value === 'string') return value.slice(0, MOST_LETTERS);
  if (typeof value !== 'object' || level > DEEPEST) return null;
  if (Array.isArray(value)) return value.slice(0, MOST_ITEMS).map(item => plain(item, level + 1));
  const members = Object.entries(value).slice(0, MOST_MEMBERS);
  // Made so, "__proto__" is a member like any other.
  return Object.fromEntries(members.map(([name, item]) => [name, plain(item, level + 1)]));
}

export type Sent = Readonly<Record<string, unknown>>;

/** A record the page sent, made plain; an empty one for anything else. */
export function recordIn(value: unknown): Sent {
  const made = plain(value);
  return typeof made === 'object' && made !== null && !Array.isArray(made) ? (made as Sent) : {};
}

/** A cell holds fewer letters, and nothing else that is typed as many; the session says so. */
export const MOST_TYPED = 40_000;

/** A record's texts, whole, by some names, '' for one that is none; null where one is longer than anything that is typed. */
export function textsIn<Name extends string>(
  value: unknown,
  ...names: readonly Name[]
): { readonly [name in Name]: string } | null {
  const sent = (typeof value === 'object' && value !== null ? value : {}) as Sent;
  const texts = names.map(name => [name, typeof sent[name] === 'string' ? sent[name] : ''] as const);
  if (texts.some(([, text]) => text.length > MOST_TYPED)) return null;
  return Object.fromEntries(texts) as { [name in Name]: string };
}

// ---- Books and cells --------------------------------------------------------------------------------------------------------

/** The number an open workbook has; null for one that was closed meanwhile. */
export const idOf = ({ books }: Pick<Shell, 'books'>, book: Session): BookId | null => {
  const [found] = [...books].filter(([, one]) => one === book);
  return found?.[0] ?? null;
};

/** A cell of a sheet of the grid. */
export const isPlace = (row: number, col: number): boolean =>
  Number.isInteger(row) && Number.isInteger(col) && row >= 1 && row <= 1_048_576 && col >= 1 && col <= 16_384;

// ---- Formats ----------------------------------------------------------------------------------------------------------------

const FORMATS: ReadonlySet<unknown> = new Set<FormatProperty>([
  ...(['bold', 'italic', 'underline', 'color', 'fill', 'numFmt', 'strike', 'border', 'hAlign', 'vAlign'] as const),
  ...(['indent', 'shrink', 'fontName', 'fontSize', 'vertAlign', 'numFmtCode', 'wrap', 'rotation'] as const),
  ...(['locked', 'hidden'] as const),
]);

/** A property and its value; whether the two suit each other is the rail's question. */
export function formatIn(property: unknown, to: unknown): FormatPair | null {
  const isValue = typeof to === 'boolean' || typeof to === 'string' || typeof to === 'number';
  return FORMATS.has(property) && isValue ? [property as FormatProperty, to as FormatValue] : null;
}
