/**
 * Reads the measurements of a TrueType or OpenType font: how far each letter advances and how deep letters hang. Only
 * the generators of the measured tables need it.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

export type FontFile = {
  /** A character's advance as a share of the em; null for a character the font lacks. */
  readonly advance: (char: string) => number | null;
  /** How far letters hang below their line, as a share of the em. */
  readonly descent: number;
  /** What the font asks for between lines beyond its letters, as a share of the em. */
  readonly lineGap: number;
};

const FOLDER = '/usr/share/fonts';

/** The installed font of a file name. */
export function installedFont(file: string): FontFile {
  const found = readdirSync(FOLDER, { recursive: true, encoding: 'utf8' }).find(name => name.endsWith(`/${file}`));
  if (found === undefined) {
    throw new Error(
      `fonts: ${file} is not installed (Debian: fonts-crosextra-carlito, fonts-crosextra-caladea, fonts-liberation, fonts-liberation-sans-narrow)`,
    );
  }
  return readFont(readFileSync(join(FOLDER, found)));
}

export function readFont(bytes: Uint8Array): FontFile {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const tables = new Map<string, number>();
  for (let at = 12, left = view.getUint16(4); left > 0; at += 16, left--) {
    tables.set(String.fromCharCode(...bytes.subarray(at, at + 4)), view.getUint32(at + 8));
  }
  const table = (name: string): number => {
    const at = tables.get(name);
    if (at === undefined) throw new Error(`fonts: no ${name} table`);
    return at;
  };
  const em = view.getUint16(table('head') + 18);
  const hhea = table('hhea');
  const os2 = table('OS/2');
  const [ascender, descender, gap] = [4, 6, 8].map(at => view.getInt16(hhea + at)) as [number, number, number];
  const [winAscent, winDescent] = [view.getUint16(os2 + 74), view.getUint16(os2 + 76)];
  const glyphOf = readCharacters(view, table('cmap'));
  const widths = view.getUint16(hhea + 34);
  const hmtx = table('hmtx');
  return {
    advance: char => {
      const glyph = glyphOf(char.codePointAt(0) ?? 0);
      return glyph === 0 ? null : view.getUint16(hmtx + 4 * Math.min(glyph, widths - 1)) / em;
    },
    descent: winDescent / em,
    // The part of the gap that the taller Windows measures do not already take up.
    lineGap: Math.max(0, gap - (winAscent + winDescent - (ascender - descender))) / em,
  };
}

/** Character to glyph, from the Windows table of the basic plane (format 4). */
function readCharacters(view: DataView, cmap: number): (code: number) => number {
  for (let at = cmap + 4, left = view.getUint16(cmap + 2); left > 0; at += 8, left--) {
    const table = cmap + view.getUint32(at + 4);
    if (view.getUint16(at) !== 3 || view.getUint16(table) !== 4) continue;
    const doubled = view.getUint16(table + 6);
    const ends = table + 14;
    const starts = ends + doubled + 2;
    return code => {
      for (let i = 0; i < doubled; i += 2) {
        if (code > view.getUint16(ends + i)) continue;
        const start = view.getUint16(starts + i);
        if (code < start) return 0;
        const delta = view.getUint16(starts + doubled + i);
        const place = starts + 2 * doubled + i;
        const offset = view.getUint16(place);
        const glyph = offset === 0 ? code : view.getUint16(place + offset + 2 * (code - start));
        return glyph === 0 ? 0 : (glyph + delta) & 0xffff;
      }
      return 0;
    };
  }
  throw new Error('fonts: no character table for Windows');
}
