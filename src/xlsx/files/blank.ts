/**
 * A new workbook.
 *
 * Its parts are those Excel saves straight after making one, kept as data and filled in with what belongs to this one
 * file: fresh ids, so that no two new workbooks claim to be the same document, and the moment. Nobody is named in it.
 * From here on it is opened, changed and saved like any other.
 */
import { newArchive } from '../../hearthkit/package.ts';
import blank from './blank.json' with { type: 'json' };

/** A part of a package by its entry name, its text still to be encoded. */
export type TextPart = { readonly name: string; readonly text: string };

const IDS = new Set(['DOCUMENT', 'WINDOW', 'SHEET']);

const freshId = (): string => crypto.randomUUID().toUpperCase();

/** The bytes of a new blank workbook. `id` gives a fresh id each time it is called. */
export function newWorkbook(now: Date = new Date(), id: () => string = freshId): Uint8Array {
  return packed(blankParts(now, id));
}

/** The blank workbook's parts, stamped. */
export function blankParts(now: Date = new Date(), id: () => string = freshId): TextPart[] {
  return blank.parts.map(({ name, text }) => ({
    name,
    text: text.join('').replace(/%([A-Z]+)%/g, (written, word: string) => {
      if (word === 'NOW') return w3cdtf(now);
      return IDS.has(word) ? id() : written;
    }),
  }));
}

/** A moment in UTC to the second, "2026-10-24T10:30:00Z". */
export function w3cdtf(moment: Date): string {
  return moment.toISOString().replace(/\.\d+Z$/, 'Z');
}

/**
 * The bytes of a package of these parts, in order. What stands in `made` is a part's content as bytes; with any such, the
 * package is one that only this program reads, and little time goes on making it small.
 */
export function packed(parts: readonly TextPart[], made: ReadonlyMap<string, Uint8Array> = new Map()): Uint8Array {
  const encoder = new TextEncoder();
  return newArchive(
    parts.map(({ name, text }) => ({ name, bytes: made.get(name) ?? encoder.encode(text) })),
    { quick: made.size > 0 },
  );
}
