/**
 * What each character weighs where Windows puts texts in order: its place among all others, its accent, and its form
 * (raised, wide, joined). The table is packed, and unpacked when a text first needs it.
 */
import { inflateRawSync } from 'node:zlib';
import packed from './textweights.json' with { type: 'json' };

/** By a character's code. */
type Weights = {
  readonly script: Uint8Array;
  /** The place in the script. */
  readonly primary: Uint8Array;
  /** 2 is no accent. */
  readonly accent: Uint8Array;
  readonly form: Uint8Array;
  /** The place of a character that has nothing else to it than being a capital or not; 0 for every other. */
  readonly plain: Int32Array;
};

const CODES = 0x10000;
export const CAPITAL = 16;
export const PLAIN = 2;

/** The scripts whose characters do not simply stand in their place. */
export const COMBINING = 1;
export const MARK = 6;
const KANA = 3;
const JAMO = 4;
const CHINESE = 5;

/** Chinese comes after every other script, and takes two weights to a place. */
const AFTER_ALL = 0x10000;
/** From here on places tell characters apart, but say nothing of their order. */
export const UNPLACED = 0x40000;

let unpacked: Weights | undefined;

export function weights(): Weights {
  if (unpacked !== undefined) return unpacked;
  const all = new Uint8Array(inflateRawSync(Buffer.from(packed.weights, 'base64')));
  const [script, primary, accent, form] = [0, 1, 2, 3].map(nth => all.subarray(nth * CODES, (nth + 1) * CODES));
  unpacked = { script: script!, primary: primary!, accent: accent!, form: form!, plain: new Int32Array(CODES) };
  for (let code = 0; code < CODES; code++) {
    const isPlain = script![code]! > MARK && accent![code] === PLAIN && (form![code]! & ~CAPITAL) === PLAIN;
    if (isCommonChinese(code) || (isPlain && !isHalf(code))) unpacked.plain[code] = placeOf(unpacked, code);
  }
  return unpacked;
}

/** Half of a character beyond 16 bits. */
const isHalf = (code: number): boolean => code >= 0xd800 && code <= 0xdfff;

/** The Chinese characters in use; the others of their script are rare ones, or signs made of one. */
const isCommonChinese = (code: number): boolean => code >= 0x4e00 && code <= 0x9fff;

/** The place of a character that has one. */
export function placeOf({ script, primary, accent }: Weights, code: number): number {
  if (isHalf(code)) return UNPLACED + CODES + code;
  const place = script[code]! * 256 + primary[code]!;
  switch (script[code]) {
    case KANA:
      // What lengthens or repeats the character before it has no weight of its own.
      return UNPLACED + (primary[code]! < 2 ? CODES + code : place);
    case JAMO:
      return UNPLACED + CODES + code;
    case CHINESE:
      return isCommonChinese(code) ? AFTER_ALL + primary[code]! * 256 + accent[code]! : UNPLACED + CODES + code;
    default:
      return place;
  }
}

/** Whether a character's second weight is part of its place. */
export const hasNoAccent = ({ script }: Weights, code: number): boolean => script[code] === CHINESE;

/** The two characters that one counts as. */
export const PAIRS: ReadonlyMap<string, string> = new Map(Object.entries(packed.pairs));
