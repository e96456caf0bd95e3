/** The texts of a macro project, which are kept in the code page of the computer it was written on. */

const DECODERS: ReadonlyMap<number, string> = new Map([
  [65001, 'utf-8'],
  ...Array.from({ length: 9 }, (_, n): [number, string] => [1250 + n, `windows-${1250 + n}`]),
  [932, 'shift_jis'],
  [936, 'gbk'],
  [949, 'euc-kr'],
  [950, 'big5'],
]);

/** Null for a code page that is not read here. */
export function textIn(bytes: Uint8Array, codePage: number): string | null {
  const name = DECODERS.get(codePage);
  if (name === undefined) return null;
  try {
    return new TextDecoder(name, { ignoreBOM: true }).decode(bytes);
  } catch {
    return null;
  }
}

/** Null for a text with a character that is not written in the code page here. */
export function bytesIn(text: string, codePage: number): Uint8Array | null {
  const bytes = new Uint8Array(text.length);
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at);
    if (unit > 0x7f && (codePage !== 1252 || unit < 0xa0 || unit > 0xff)) return null;
    bytes[at] = unit;
  }
  return bytes;
}

export const wideText = (bytes: Uint8Array): string => new TextDecoder('utf-16le', { ignoreBOM: true }).decode(bytes);

export function wideBytes(text: string): Uint8Array {
  const bytes = new Uint8Array(text.length * 2);
  for (let at = 0; at < text.length; at++) {
    bytes[at * 2] = text.charCodeAt(at) & 0xff;
    bytes[at * 2 + 1] = text.charCodeAt(at) >> 8;
  }
  return bytes;
}
