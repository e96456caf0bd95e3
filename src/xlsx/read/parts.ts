/**
 * A part's bytes as text and back, and a changed part on its way.
 *
 * Text is only spliced where nothing is lost by it: a part that does not decode and encode back to its own bytes is
 * shown and never written.
 */
import { isUtf8 } from 'node:buffer';
import { withoutSigns } from './equalsigns.ts';
import { withoutPrefix, withPrefix } from './prefixes.ts';
import type { ChangedPart, PackageView, PartEncoding, ScannedSheet, Splice } from './types.ts';
import { lacksPlaces, withPlaces } from './unplaced.ts';

export type DecodedPart = {
  readonly text: string;
  readonly encoding: PartEncoding;
  /** Encoding the text again gives the very bytes, or others that say the same in the plain form. */
  readonly exact: boolean;
};

const buffered = (bytes: Uint8Array): Buffer => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);

/** A part as whoever changes it has it, and whoever compares it. */
export const decodePart = (bytes: Uint8Array): DecodedPart => placed(partShown(bytes));

/** A part that was decoded to be shown, with the places that cells in the middle of a sheet leave out, too. */
export function placed(part: DecodedPart): DecodedPart {
  const text = withPlaces(part.text);
  return text === null ? part : { ...part, text, encoding: rewritten(part.encoding) };
}

/** Says that a part is not decoded to the very text that it is read as. */
const rewritten = (encoding: PartEncoding): PartEncoding => (encoding.includes(' ') ? encoding : `${encoding} `);

/**
 * A part as it is shown: the first screen does not wait until all of a sheet is looked through. UTF-16 by its mark, otherwise
 * UTF-8 with or without one, or the letters of some system where the part says so.
 */
export function partShown(bytes: Uint8Array): DecodedPart {
  const [first, second, third] = bytes;
  const wide = first === 0xff && second === 0xfe ? 'utf-16le' : first === 0xfe && second === 0xff ? 'utf-16be' : null;
  const marked = first === 0xef && second === 0xbb && third === 0xbf;
  const older = wide || marked ? null : olderText(bytes);
  const written = wide
    ? wideText(bytes, wide)
    : (older ?? buffered(marked ? bytes.subarray(3) : bytes).toString('utf8'));
  const own = wide ?? (marked ? 'utf-8-mark' : 'utf-8');
  const ended = withPlainEnds(older === null ? written : declaring(written));
  const plain = withoutPrefix(ended);
  const unsigned = withoutSigns(plain?.text ?? ended) ?? plain?.text ?? ended;
  const text = (lacksPlaces(unsigned) ? withPlaces(unsigned) : null) ?? unsigned;
  return {
    text,
    encoding: text === written ? own : `${own} ${plain?.prefix ?? ''}`,
    exact: wide ? bytes.length % 2 === 0 : older !== null || isUtf8(bytes),
  };
}

/** The text again of a part that was found to be exact. */
export const exactText = (bytes: Uint8Array, encoding: PartEncoding): string =>
  encoding.includes(' ') || encoding.startsWith('utf-16')
    ? decodePart(bytes).text
    : buffered(encoding === 'utf-8-mark' ? bytes.subarray(3) : bytes).toString('utf8');

/**
 * XML allows white space in an end tag, `</row >`. Hardly anybody writes it, and every reader here looks for the plain
 * form: such a part is read in that form, and so it goes back to the file once it is changed.
 */
const withPlainEnds = (text: string): string =>
  hasBlankEnds(text) ? text.replace(/<\/([^\s<>]+)\s+>/g, '</$1>') : text;

/** Blanks are everywhere in a long part. There the ends of rows, of shared texts and of the part tell how all are written. */
const hasBlankEnds = (text: string): boolean =>
  text.includes('\n>') ||
  (text.length < LARGE
    ? text.includes(' >')
    : text.includes('w >') || text.includes('i >') || text.includes(' >', text.length - PART_END));

/** So many letters are looked at where a long part ends. */
const PART_END = 4096;

// ---- Other encodings ------------------------------------------------------------------------------------------------

function wideText(bytes: Uint8Array, encoding: 'utf-16le' | 'utf-16be'): string {
  const units = buffered(bytes.subarray(2, bytes.length - (bytes.length % 2)));
  return (encoding === 'utf-16le' ? units : Buffer.from(units).swap16()).toString('utf16le');
}

/** The text of a part that says it is in ASCII, Latin-1 or the like, as scripts write it; null for any other. */
function olderText(bytes: Uint8Array): string | null {
  const said = DECLARED.exec(buffered(bytes).toString('latin1', 0, 100))?.[2] ?? 'utf-8';
  if (/^utf/i.test(said)) return null;
  try {
    return new TextDecoder(said).decode(bytes);
  } catch {
    return null;
  }
}

/** A part's text; '' for no bytes. */
export const textOf = (bytes: Uint8Array | null): string => (bytes === null ? '' : decodePart(bytes).text);

const DECLARED = /^(<\?xml\s[^>]*?encoding=["'])([^"']*)/;

/** The text of a part that is written in an encoding: what it was made of may say that it is in another. */
export function declaring(text: string, encoding: PartEncoding = 'utf-8'): string {
  const wide = encoding.startsWith('utf-16');
  const said = DECLARED.exec(text)?.[2];
  return said === undefined || (wide ? /^utf-16/i : /^utf-?8$/i).test(said)
    ? text
    : text.replace(DECLARED, `$1${wide ? 'UTF-16' : 'UTF-8'}`);
}

/** A text as bytes, with the mark its encoding begins with. */
export function encodePart(text: string, encoding: PartEncoding = 'utf-8'): Uint8Array {
  const [kind, prefix] = encoding.split(' ');
  const written = prefix ? withPrefix(text, prefix) : text;
  switch (kind) {
    case 'utf-16le':
      return new Uint8Array(Buffer.from(`\ufeff${written}`, 'utf16le'));
    case 'utf-16be':
      return new Uint8Array(Buffer.from(`\ufeff${written}`, 'utf16le').swap16());
    default:
      return new TextEncoder().encode(kind === 'utf-8-mark' ? `\ufeff${written}` : written);
  }
}

export const sameSplices = (a: readonly Splice[], b: readonly Splice[]): boolean =>
  a.length === b.length &&
  a.every(({ at, end, insert }, i) => at === b[i]?.at && end === b[i]?.end && insert === b[i]?.insert);

/**
 * A text with spans replaced; the very text when there are none. The splices stand in order and never overlap: `overlap` is
 * thrown where they do.
 */
export function applySplices(
  text: string,
  splices: readonly Splice[],
  overlap = 'parts: two splices overlap or stand out of order',
): string {
  if (splices.length === 0) return text;
  const pieces: string[] = [];
  let at = 0;
  for (const splice of splices) {
    if (splice.at < at || splice.end < splice.at) throw new Error(overlap);
    pieces.push(text.slice(at, splice.at), splice.insert);
    at = splice.end;
  }
  pieces.push(text.slice(at));
  return joined(pieces);
}

/** From so many letters on a text lies outside the engine's own memory, as a part's does that was just decoded. */
const LARGE = 1_100_000;

/**
 * Pieces as one text. The engine asks for its memory in small pages, and clearing those for a text of many megabytes takes
 * several times as long as copying it: a large one is put together where parts are decoded.
 */
export function joined(pieces: readonly string[]): string {
  const length = pieces.reduce((sum, piece) => sum + piece.length, 0);
  if (length < LARGE) return pieces.reduce((all, piece) => all + piece, '');
  // Known at once of nearly every text, since the engine keeps those without such letters apart.
  const wide = pieces.some(piece => /[\u0100-\uffff]/.test(piece));
  const encoding = wide ? 'utf16le' : 'latin1';
  const bytes = Buffer.allocUnsafeSlow(wide ? 2 * length : length);
  let at = 0;
  const write = (text: string): void => void (at += bytes.write(text, at, encoding));
  // Of very many short ones each would be a call of its own; a long one added to another would be copied for it.
  let some = '';
  for (const piece of pieces) {
    if (some.length + piece.length < TOGETHER) some += piece;
    else {
      write(some);
      write(piece);
      some = '';
    }
  }
  write(some);
  return readOnce(bytes, encoding);
}

/**
 * The text of bytes that nobody reads again, in a stretch of memory of their own. That is given back at once: the engine
 * counts it until it clears away, and clears everything away the sooner for it.
 */
export function readOnce(bytes: Buffer<ArrayBuffer>, encoding: 'latin1' | 'utf16le'): string {
  const text = bytes.toString(encoding);
  bytes.buffer.transfer(0);
  return text;
}

const TOGETHER = 1 << 16;

const once = <T>(make: () => T): (() => T) => {
  let made: { readonly value: T } | null = null;
  return () => (made ??= { value: make() }).value;
};

/** A part's bytes, made when asked for and kept while somebody has them: a save needs them, and nobody after it. */
function encoded(text: () => string, encoding: PartEncoding): () => Uint8Array {
  let made: WeakRef<Uint8Array> | null = null;
  return () => {
    const known = made?.deref();
    if (known) return known;
    const bytes = encodePart(text(), encoding);
    made = new WeakRef(bytes);
    return bytes;
  };
}

/** An opened part with spans of its text replaced. Text and bytes are made when asked for. */
export function splicedPart(
  base: string,
  splices: readonly Splice[],
  encoding: PartEncoding = 'utf-8',
  scan?: ScannedSheet,
): ChangedPart {
  const text = once(() => applySplices(base, splices));
  const bytes = encoded(text, encoding);
  return { base, splices, ...(scan ? { scan } : {}), encoding, text, bytes };
}

/** A part made whole as text. */
export const textPart = (text: string, encoding: PartEncoding = 'utf-8'): ChangedPart => ({
  base: null,
  splices: [],
  encoding,
  text: () => text,
  bytes: encoded(() => text, encoding),
});

/** One that may be made of a part in another encoding: only as bytes does it have to say its own. */
export const declaringPart = (text: string, encoding: PartEncoding = 'utf-8'): ChangedPart => ({
  ...textPart(text, encoding),
  bytes: encoded(() => declaring(text, encoding), encoding),
});

/** A part made whole as bytes: a picture, the macro project. */
export const bytesPart = (bytes: Uint8Array): ChangedPart => ({
  base: null,
  splices: [],
  text: once(() => textOf(bytes)),
  bytes: () => bytes,
});

/** A part's text as the view has it now; '' when there is no such part. */
export function partText(pkg: Pick<PackageView, 'has' | 'read' | 'changed'>, name: string | null): string {
  if (name === null || name === '' || !pkg.has(name)) return '';
  return pkg.changed?.(name)?.text() ?? textOf(pkg.read(name));
}
