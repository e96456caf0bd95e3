/**
 * Headers and footers: one text of three parts with Excel's codes in it. Split and joined, shown in words and turned back
 * into codes, and made into the runs that a printed page is drawn from.
 */
import { counted } from '../numbers/drawnumber.ts';
import type { HeaderRun } from './types.ts';

/** The left, the middle and the right of a header or footer, each with its codes. */
type Parts = { readonly left: string; readonly centre: string; readonly right: string };

const PART_OF: ReadonlyMap<string, keyof Parts> = new Map([
  ['L', 'left'],
  ['C', 'centre'],
  ['R', 'right'],
]);

/** Text before the first code of a part is the middle's. */
export function partsOf(text: string): Parts {
  const parts = { left: '', centre: '', right: '' };
  let now: keyof Parts = 'centre';
  for (const [piece] of text.matchAll(/&[\s\S]|[\s\S]/g)) {
    const to = piece.length === 2 ? PART_OF.get(piece.charAt(1).toUpperCase()) : undefined;
    if (to === undefined) parts[now] += piece;
    else now = to;
  }
  return parts;
}

export const textOfParts = ({ left, centre, right }: Parts): string =>
  [left && `&L${left}`, centre && `&C${centre}`, right && `&R${right}`].join('');

// ---- In words ---------------------------------------------------------------------------------------------------------

const CODE_WORDS: ReadonlyMap<string, string> = new Map([
  ['P', '[page]'],
  ['N', '[pages]'],
  ['D', '[date]'],
  ['T', '[time]'],
  ['F', '[file]'],
  ['A', '[sheet]'],
  ['Z', '[folder]'],
]);

/** A part as the window shows it; null for one that would not come back from there as it is. */
export function wordsOf(part: string): string | null {
  let known = true;
  const words = part.replace(/&([\s\S]?)/g, (_, code: string) => {
    const word = code === '&' ? '&' : CODE_WORDS.get(code.toUpperCase());
    known &&= word !== undefined;
    return word ?? '';
  });
  const spelt = part.replace(/&[\s\S]/g, (code: string) => code.toUpperCase());
  return known && codesOf(words) === spelt ? words : null;
}

/** What was typed in the window's words, as the file keeps it. */
export function codesOf(words: string): string {
  let text = words.replace(/\r\n?/g, '\n').replaceAll('&', '&&');
  for (const [code, word] of CODE_WORDS) text = text.replaceAll(word, `&${code}`);
  return text;
}

const MOST_CHARACTERS = 255;

export function headerProblem(text: string, which: 'header' | 'footer'): string | null {
  return text.length <= MOST_CHARACTERS
    ? null
    : `The ${which} would hold ${counted(text.length)} characters, its codes counted. Excel's hold at most 255 — make it shorter.`;
}

// ---- As it is printed ---------------------------------------------------------------------------------------------------

/** What the codes stand for on one page. */
export type HeaderValues = {
  readonly page: number;
  readonly pages: number;
  readonly date: string;
  readonly time: string;
  readonly file: string;
  readonly sheet: string;
  readonly folder: string;
};

type Look = Omit<HeaderRun, 'text'>;

const PLAIN: Look = {
  font: null,
  size: null,
  bold: false,
  italic: false,
  underline: null,
  strike: false,
  vert: null,
  color: null,
};

/** A code with all that belongs to it, or the plain text before the next one. */
const PIECE =
  /&(?:"(?<face>[^"]*)(?:"|$)|(?<size>\d+)|[Kk](?<colour>[\da-fA-F]{6})|(?<theme>[Kk]\d\d[+-]\d{3})|[Pp](?<by>[+-]\d+)|(?<code>[\s\S]))|(?<plain>[^&]+|&$)/g;

/** One part of a header or footer; `picture` says that it names one, which is not drawn. */
export function headerRuns(
  text: string,
  values: HeaderValues,
): { readonly runs: readonly HeaderRun[]; readonly picture: boolean } {
  const runs: HeaderRun[] = [];
  let look = PLAIN;
  let held = '';
  let picture = false;
  const turn = (change: Partial<Look>): void => {
    if (held !== '') runs.push({ ...look, text: held });
    held = '';
    look = { ...look, ...change };
  };
  for (const { groups = {} } of text.matchAll(PIECE)) {
    const { face, size, colour, theme, by, code, plain } = groups;
    if (plain !== undefined) held += plain;
    else if (by !== undefined) held += String(values.page + Number(by));
    else if (face !== undefined) turn(typeface(face));
    else if (size !== undefined) turn({ size: Number(size) });
    else if (colour !== undefined) turn({ color: `#${colour.toUpperCase()}` });
    else if (theme !== undefined) turn({});
    else if (code !== undefined) {
      const letter = code.toUpperCase();
      const said = VALUES.get(letter);
      if (said) held += said(values);
      else if (letter === 'G') picture = true;
      else if (SWITCHES.has(letter)) turn(SWITCHES.get(letter)!(look));
    }
  }
  turn({});
  return { runs, picture };
}

const VALUES = new Map<string, (values: HeaderValues) => string>([
  ['&', () => '&'],
  ['P', ({ page }) => String(page)],
  ['N', ({ pages }) => String(pages)],
  ['D', ({ date }) => date],
  ['T', ({ time }) => time],
  ['F', ({ file }) => file],
  ['A', ({ sheet }) => sheet],
  ['Z', ({ folder }) => folder],
]);

const SWITCHES = new Map<string, (look: Look) => Partial<Look>>([
  ['B', ({ bold }) => ({ bold: !bold })],
  ['I', ({ italic }) => ({ italic: !italic })],
  ['U', ({ underline }) => ({ underline: underline === 'single' ? null : 'single' })],
  ['E', ({ underline }) => ({ underline: underline === 'double' ? null : 'double' })],
  ['S', ({ strike }) => ({ strike: !strike })],
  ['X', ({ vert }) => ({ vert: vert === 'super' ? null : 'super' })],
  ['Y', ({ vert }) => ({ vert: vert === 'sub' ? null : 'sub' })],
]);

/** "Arial,Bold Italic": a name of "-" leaves the typeface, and no style leaves the style. */
function typeface(face: string): Partial<Look> {
  const [name = '', style] = face.split(',');
  return {
    ...(name === '' || name === '-' ? {} : { font: name }),
    ...(style ? { bold: /bold/i.test(style), italic: /italic|oblique/i.test(style) } : {}),
  };
}
