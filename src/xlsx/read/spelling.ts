/**
 * How the texts of a workbook spell what a part cannot hold as it is: `_x000B_` is a soft line break, and `_x005F_x000B_`
 * is the text "_x000B_".
 */
import { UNWRITABLE } from '../numbers/markup.ts';
import { attr, decodeText } from './tags.ts';
import type { TagRecord } from './types.ts';

/** Undoes the spelling, once from left to right. */
export const unescapeX = (text: string): string =>
  text.includes('_x')
    ? text.replace(/_x([\da-fA-F]{4})_/g, (_, hex) => String.fromCharCode(Number.parseInt(hex, 16)))
    : text;

/** The words that stand inside an element. */
export const decodeWords = (raw: string): string => unescapeX(decodeText(raw));

/** An attribute that holds words and no name of the file's own. */
export function wordsAttr(tag: TagRecord | null, name: string): string | null {
  const value = attr(tag, name);
  return value === null ? null : unescapeX(value);
}

const small = (unit: string): string => `_x${unit.charCodeAt(0).toString(16).padStart(4, '0')}_`;
const capital = (unit: string): string => `_x${unit.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}_`;

/** Letters that stand for themselves everywhere. Most texts have no others, and need not be searched. */
const ORDINARY = /^[ -~]*$/;

/** A text spelt: the units of a pattern, and each underscore that would read as the beginning of one spelt. */
function spelling(units: string, spelt: (unit: string) => string): (text: string) => string {
  const unit = new RegExp(units, 'g');
  // One that is only completed by the spelling of the character after it counts too.
  const alike = new RegExp(`_(?=x[0-9a-fA-F]{4}(?:_|${units}))`, 'g');
  return text => {
    if (ORDINARY.test(text) && !text.includes('_x')) return text;
    return text.replace(alike, spelt).replace(unit, spelt);
  };
}

/** The content of an element. A carriage return would be read as a line feed. */
export const speltContent = spelling(`\\r|${UNWRITABLE}`, capital);
/** The content of a workbook's details, which Excel spells in small letters. */
export const speltDetail = spelling(`\\r|${UNWRITABLE}`, small);
/** An attribute's value, in which a line break would be read as a space. */
export const speltAttr = spelling(`[\\t\\n\\r]|${UNWRITABLE}`, small);

const UNWRITABLE_UNIT = new RegExp(UNWRITABLE, 'g');

/** A text that is no one's words, such as a formula, with nothing in it that would keep a part from being read. */
export const readable = (text: string): string => (ORDINARY.test(text) ? text : text.replace(UNWRITABLE_UNIT, capital));
