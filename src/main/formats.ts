/**
 * What the formatting controls offer, and a change of format in words. The page draws what it is sent and keeps no list of
 * its own, so the controls and the list of changes say the same thing.
 */
import type { FormatMenus, NamedColour } from '../bridge/types.ts';
import { measured } from '../xlsx/display/heights.ts';
import { builtinCode, formatValue } from '../xlsx/numbers/numfmt.ts';
import type { Locale, MoneyCodes } from '../xlsx/numbers/types.ts';
import type { EntryOf } from '../xlsx/rail/types/entries.ts';
import { familyOf } from '../xlsx/write/fontfamilies.ts';

const colours = (...pairs: readonly (readonly [hex: string, name: string])[]): readonly NamedColour[] =>
  pairs.map(([hex, name]) => ({ hex, name }));

/** Excel's standard colours, black first. */
export const COLOURS: readonly NamedColour[] = colours(
  ['000000', 'Black'],
  ['C00000', 'Dark red'],
  ['FF0000', 'Red'],
  ['FFC000', 'Orange'],
  ['FFFF00', 'Yellow'],
  ['92D050', 'Light green'],
  ['00B050', 'Green'],
  ['00B0F0', 'Light blue'],
  ['0070C0', 'Blue'],
  ['002060', 'Dark blue'],
  ['7030A0', 'Purple'],
);

/** Six pale shades to sit behind text, then the standard colours that are not among them. */
const FILLS: readonly NamedColour[] = [
  ...colours(
    ['FFFF00', 'Yellow'],
    ['C6EFCE', 'Pale green'],
    ['FFC7CE', 'Pale red'],
    ['DDEBF7', 'Pale blue'],
    ['FCE4D6', 'Pale orange'],
    ['EDEDED', 'Pale grey'],
  ),
  ...COLOURS.filter(({ name }) => name !== 'Black' && name !== 'Yellow'),
];

type NumberRow = { readonly id: number; readonly name: string /** Null: no example. */; readonly value: number | null };

const numbers = (...rows: readonly (readonly [number, string, number | null])[]): readonly NumberRow[] =>
  rows.map(([id, name, value]) => ({ id, name, value }));

const NUMBERS: readonly NumberRow[] = numbers(
  [0, 'General', 1234.5],
  [1, 'Whole number', 1234.5],
  [2, 'Number', 1234.5],
  [3, 'Whole number with thousands', 1234.5],
  [4, 'Number with thousands', 1234.5],
  [37, 'Thousands, for accounts', -1234],
  [38, 'Thousands, red when below zero', -1234],
  [39, 'Thousands and pence, for accounts', -1234.5],
  [40, 'Thousands and pence, red when below zero', -1234.5],
  [5, 'Currency, whole', 1234.5],
  [6, 'Currency, whole, red when below zero', -1234.5],
  [7, 'Currency', 1234.5],
  [8, 'Currency, red when below zero', -1234.5],
  [9, 'Percentage', 0.125],
  [10, 'Percentage, two places', 0.125],
  [12, 'Fraction', 1.5],
  [13, 'Fraction, two digits', 1.23],
  [11, 'Scientific', 1234.5],
  [48, 'Scientific, in thousands', 1234.5],
  [14, 'Short date', 46_319],
  [15, 'Date with month', 46_319],
  [16, 'Day and month', 46_319],
  [17, 'Month and year', 46_319],
  [21, 'Time', 0.4375],
  [20, 'Hours and minutes', 0.4375],
  [18, 'Time, AM/PM', 0.4375],
  [19, 'Time with seconds, AM/PM', 0.4375],
  [45, 'Minutes and seconds', 0.0012],
  [46, 'Hours past a day', 1.25],
  [47, 'Minutes, seconds, tenths', 0.0012],
  [22, 'Date and time', 46_319.4375],
  [49, 'Text', null],
);

const isMoney = (id: number): boolean => id >= 5 && id <= 8;

/** Whether decimals are written with a comma at this computer. */
export const writesComma = ({ own }: Locale): boolean => own.decimal === ',';

const tongueOf = (language: string): string => language.split(/[-_]/)[0]!.toLowerCase();

/** Languages whose computers write text files without a mark in other letters than Western European ones. */
const OTHER_LETTERS: ReadonlySet<string> = new Set(
  'ar az be bg bs cs el et fa he hr hu ja kk ko lt lv mk pl ro ru sk sl sq sr th tr uk ur vi zh'.split(' '),
);

export const writesOtherLetters = (language: string): boolean => OTHER_LETTERS.has(tongueOf(language));

/** Languages whose words an input method composes from several keys. */
const COMPOSED: ReadonlySet<string> = new Set(['ja', 'ko', 'vi', 'yue', 'zh']);

export const composesWords = (language: string): boolean => COMPOSED.has(tongueOf(language));

const DECIMAL_COMMA = /[0#?],[0#?]{1,2}(?![0#?,])/;
const POINTED_THOUSANDS = /(?<![0#?.,])#\.##0(?![0#?.,])/;

/** How dates are written in the codes of German and French programs: a day, a month and a year. */
const OWN_DATES: readonly (readonly [code: RegExp, day: RegExp, year: RegExp])[] = [
  [/(?<!\p{L})(?:t{1,2}[./ -]+m{1,4}[./ -]+j{2,4}|j{4}-m{1,2}-t{1,2})(?!\p{L})/iu, /t/gi, /j/gi],
  [/(?<!\p{L})j{1,2}[./ -]+m{1,4}[./ -]+a{2,4}(?!\p{L})/iu, /j/gi, /a/gi],
];

/**
 * What a format code would have to be that is typed with the signs of a computer whose decimals have a comma, as a sentence;
 * null for any other. Taken as it stands it would show 1234.50 as 1.23450.
 */
export function codeInOwnSigns(typed: string): string | null {
  const bare = typed.replace(/"[^"]*"|\\./g, '');
  for (const [code, day, year] of OWN_DATES) {
    const found = code.exec(bare);
    if (found)
      return `Days and years are d and y here: ${found[0].replace(day, 'd').replace(year, 'y').toLowerCase()}.`;
  }
  if (!DECIMAL_COMMA.test(bare) && !POINTED_THOUSANDS.test(bare)) return null;
  const here = typed
    .replace(/"[^"]*"|\\.|[.,]/g, piece => (piece === ',' ? '.' : piece === '.' ? ',' : piece))
    .replace(/#[ \u00a0\u202f]##0/g, '#,##0');
  return `A point marks decimals here, and a comma parts thousands: ${here}.`;
}

/** Money formats stand only where this computer's money can be written. */
export function menus(locale: Locale, codeFor: MoneyCodes = () => null): FormatMenus {
  const { fonts, sizes } = measured();
  return {
    colours: COLOURS,
    fills: FILLS,
    numbers: NUMBERS.flatMap(({ id, name, value }) => {
      const code = isMoney(id) ? codeFor(id) : builtinCode(id, locale);
      if (code === null) return [];
      return { id, name, example: value === null ? '' : formatValue(value, code, { locale }).text };
    }),
    fonts: fonts.filter(font => familyOf(font) !== null),
    sizes: [...sizes].sort((a, b) => a - b),
  };
}

// ---- Changes in words -----------------------------------------------------------------------------------------------------

/** The entries that are said in the same words wherever they are listed. */
export type WordedEntry = EntryOf<'format' | 'clear' | 'width' | 'shift'>;

export function changeWords(entry: WordedEntry): string {
  switch (entry.kind) {
    case 'width':
      if (entry.chars === null) return 'Fitted to what it holds';
      return `${entry.chars} ${entry.chars === 1 ? 'character' : 'characters'} wide`;
    case 'clear':
      return 'Emptied';
    case 'shift': {
      const { axis, count, insert } = entry;
      const line = axis === 'row' ? 'row' : 'column';
      const lines = count === 1 ? (axis === 'row' ? 'Row' : 'Column') : `${count} ${line}s`;
      return `${lines} ${insert ? 'inserted' : 'deleted'}`;
    }
    case 'format':
      return entry.attr === 'look' ? 'Format pasted' : formatWords(entry.attr, entry.to, entry.code);
  }
}

type FormatTo = string | number | boolean;
type Words = string | ((to: FormatTo, code?: string) => string);

const eitherWay =
  (on: string, off: string): Words =>
  to =>
    to === true ? on : off;

const oneOf =
  (words: Readonly<Record<string, string>>, other: string): Words =>
  to =>
    (Object.hasOwn(words, String(to)) && words[String(to)]) || other;

const FORMATS: ReadonlyMap<string, Words> = new Map<string, Words>([
  ['bold', eitherWay('Bold', 'Not bold')],
  ['italic', eitherWay('Italic', 'Not italic')],
  ['underline', eitherWay('Underlined', 'Not underlined')],
  ['strike', eitherWay('Struck through', 'Not struck through')],
  ['color', to => `Text ${colourWords(to)}`],
  ['fill', to => (to === 'none' ? 'No fill' : `Filled ${colourWords(to)}`)],
  ['fontName', to => `In ${to}`],
  ['fontSize', to => `${to} points`],
  ['vertAlign', oneOf({ superscript: 'Raised', subscript: 'Lowered', baseline: 'On the line' }, 'Raised or lowered')],
  [
    'hAlign',
    oneOf(
      { general: 'Aligned as its kind', left: 'Aligned left', center: 'Centred', right: 'Aligned right' },
      'Aligned',
    ),
  ],
  ['vAlign', oneOf({ top: 'Set to the top', center: 'Set to the middle', bottom: 'Set to the bottom' }, 'Aligned')],
  ['indent', to => (Number(to) > 0 ? `Indented ${to}` : 'Not indented')],
  ['shrink', eitherWay('Shrunk to fit', 'Not shrunk to fit')],
  ['wrap', eitherWay('Wrapped onto lines', 'Not wrapped')],
  ['rotation', to => turnWords(Number(to))],
  ['locked', eitherWay('Marked locked', 'Marked not locked')],
  ['hidden', eitherWay('Formula marked hidden', 'Formula marked shown')],
  ['border', to => borderWords(String(to))],
  ['numFmtCode', to => `Shown as ${to}`],
  ['numFmt', (to, code) => `Shown as ${code ?? numberWords(Number(to))}`],
  ['tick', eitherWay('Tick box put on', 'Tick box taken away')],
]);

export function formatWords(attribute: string, to: FormatTo, code?: string): string {
  const words = FORMATS.get(attribute) ?? 'Look changed';
  return typeof words === 'string' ? words : words(to, code);
}

function colourWords(to: FormatTo): string {
  const named = [...COLOURS, ...FILLS].find(({ hex }) => hex === to);
  return named?.name.toLowerCase() ?? `#${to}`;
}

const numberWords = (id: number): string =>
  NUMBERS.find(row => row.id === id)?.name.toLowerCase() ?? `number format ${id}`;

function turnWords(to: number): string {
  if (to === 0) return 'Not turned';
  if (to === 255) return 'Letters stacked';
  return to <= 90 ? `Turned up ${to}°` : `Turned down ${to - 90}°`;
}

const SIDES: ReadonlyMap<string, string> = new Map([
  ['left', 'Line on the left'],
  ['right', 'Line on the right'],
  ['top', 'Line above'],
  ['bottom', 'Line below'],
  ['all', 'All lines'],
  ['outline', 'Lines round the outside'],
  ['inside', 'Lines between'],
  ['none', 'No lines'],
]);

/** A line change is "side:style:colour"; the colour is never said. */
export function borderWords(to: string): string {
  const [side = '', style = ''] = to.split(':');
  const words = SIDES.get(side) ?? 'Lines';
  return side === 'none' || style === '' || style === 'thin' ? words : `${words} (${style})`;
}
