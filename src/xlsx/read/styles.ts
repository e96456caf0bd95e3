/**
 * The stylesheet part as plain facts: which number format, font, fill, border, alignment and lock marks each cell
 * format uses, the cell styles, and the file's own palette. Read once when a workbook is read.
 */
import { builtinCode } from '../numbers/numfmt.ts';
import type { Locale } from '../numbers/types.ts';
import { colourOf, isOnTag } from './strings.ts';
import { attr, findTag, findTags, findTagsAmong, flagAttr, isOn, items, numberAttr, numberIn, region } from './tags.ts';
import type {
  BorderFacts,
  BorderSide,
  CellFormat,
  FillFacts,
  FontFacts,
  Region,
  StyleFacts,
  TagRecord,
} from './types.ts';

/** More formats, fonts, fills or borders than any workbook of Excel's has. A file that lists more is made to hurt. */
export const MOST_LISTED = 65_536;

/** Excel takes 255 letters. One far longer was made to hurt: each cell that has it would be drawn letter by letter. */
const LONGEST_CODE = 5_000;

/** Ids below this are Excel's own. */
const FIRST_OWN_FORMAT = 164;

const DEFAULT_FORMAT: CellFormat = {
  numFmtId: 0,
  fontId: 0,
  fillId: 0,
  borderId: 0,
  xfId: 0,
  quotePrefix: false,
  locked: true,
  hidden: false,
  complement: null,
  alignment: null,
};

/** What Excel takes where a workbook lists no font. */
const DEFAULT_FONT: FontFacts = {
  name: 'Calibri',
  size: 11,
  bold: false,
  italic: false,
  strike: false,
  underline: null,
  vertAlign: null,
  family: 2,
  scheme: null,
  color: null,
};

export function readStyles(text: string): StyleFacts {
  const listed = <T>(list: string, item: string, read: (text: string, element: Region) => T): T[] => {
    const found = region(text, list);
    return found === null
      ? []
      : items(text, item, found.start, found.end, MOST_LISTED).map(element => read(text, element));
  };
  const xfs = listed('cellXfs', 'xf', readXf);
  const palette = region(text, 'indexedColors');
  return {
    numFmts: formatCodes(text),
    fonts: wholeFonts(listed('fonts', 'font', readFont)),
    fills: listed('fills', 'fill', readFill),
    borders: listed('borders', 'border', readBorder),
    xfs: xfs.length === 0 ? [DEFAULT_FORMAT] : xfs,
    styleXfs: listed('cellStyleXfs', 'xf', readXf),
    cellStyles: findTags(text, 'cellStyle').map(tag => ({
      name: attr(tag, 'name') ?? '',
      xfId: numberAttr(tag, 'xfId') ?? 0,
      builtinId: numberAttr(tag, 'builtinId'),
    })),
    indexed:
      palette === null
        ? null
        : findTags(text, 'rgbColor', palette.start, palette.end).map(tag => attr(tag, 'rgb') ?? ''),
  };
}

/**
 * Format codes by id. The list decides. Differential formats name codes too, under ids that other programs number as
 * they like: those only fill what neither the list nor Excel itself defines, or one colour rule could change every date.
 */
function formatCodes(text: string): ReadonlyMap<number, string> {
  const codes = new Map<number, string>();
  const list = region(text, 'numFmts');
  const tags = findTags(text, 'numFmt');
  const isListed = (tag: TagRecord): boolean => list !== null && tag.start >= list.start && tag.start < list.end;
  const read = (tag: TagRecord, replaces: (id: number) => boolean): void => {
    const id = numberAttr(tag, 'numFmtId');
    if (id === null || !Number.isInteger(id) || !replaces(id)) return;
    const code = attr(tag, 'formatCode') || 'General';
    codes.set(id, code.length > LONGEST_CODE ? 'General' : code);
  };
  for (const tag of tags) if (isListed(tag)) read(tag, () => true);
  const own = new Set(codes.keys());
  for (const tag of tags) if (!isListed(tag)) read(tag, id => id >= FIRST_OWN_FORMAT && !own.has(id));
  return codes;
}

/** The first tag of each of these names inside an element. */
function childrenOf(text: string, { start, end }: Region, names: ReadonlySet<string>): Map<string, TagRecord> {
  const found = new Map<string, TagRecord>();
  if (start === end) return found;
  for (const tag of findTagsAmong(text, names, start, end)) if (!found.has(tag.local)) found.set(tag.local, tag);
  return found;
}

const FONT_NAMES: ReadonlySet<string> = new Set([
  'name',
  'sz',
  'b',
  'i',
  'strike',
  'u',
  'vertAlign',
  'family',
  'scheme',
  'color',
]);

function readFont(text: string, element: Region): FontFacts {
  const children = childrenOf(text, element, FONT_NAMES);
  const child = (name: string): TagRecord | null => children.get(name) ?? null;
  const underline = child('u');
  return {
    name: attr(child('name'), 'val'),
    size: numberAttr(child('sz'), 'val') || null,
    bold: isOnTag(child('b')),
    italic: isOnTag(child('i')),
    strike: isOnTag(child('strike')),
    underline: underline === null ? null : (attr(underline, 'val') ?? 'single'),
    vertAlign: attr(child('vertAlign'), 'val'),
    family: numberAttr(child('family'), 'val') || null,
    scheme: attr(child('scheme'), 'val'),
    color: colourOf(child('color')),
  };
}

/** A font without a name or a size has the first one's: other programs make headings that only say to be bold. */
const wholeFonts = ([first, ...others]: readonly FontFacts[]): readonly FontFacts[] =>
  first === undefined
    ? [DEFAULT_FONT]
    : [
        first,
        ...others.map(font => {
          const { name, family, scheme } = font.name === null ? first : font;
          return { ...font, name, family, scheme, size: font.size ?? first.size };
        }),
      ];

const FILL_NAMES: ReadonlySet<string> = new Set(['patternFill', 'gradientFill', 'fgColor', 'bgColor']);

function readFill(text: string, element: Region): FillFacts {
  const children = childrenOf(text, element, FILL_NAMES);
  const pattern = children.get('patternFill');
  if (pattern === undefined) return { type: children.has('gradientFill') ? 'gradient' : 'none', fg: null, bg: null };
  return {
    type: attr(pattern, 'patternType') ?? 'none',
    fg: colourOf(children.get('fgColor') ?? null),
    bg: colourOf(children.get('bgColor') ?? null),
  };
}

function readBorder(text: string, element: Region): BorderFacts {
  const side = (name: string): BorderSide | null => {
    const found = element.start === element.end ? null : region(text, name, element.start, element.end);
    const style = attr(found?.tag ?? null, 'style');
    if (found === null || !style || style === 'none') return null;
    return { style, color: colourOf(findTag(text, 'color', found.start, found.end)) };
  };
  const [up, down] = [flagAttr(element.tag, 'diagonalUp'), flagAttr(element.tag, 'diagonalDown')];
  const diagonal = up || down ? side('diagonal') : null;
  return {
    left: side('left') ?? side('start'),
    right: side('right') ?? side('end'),
    top: side('top'),
    bottom: side('bottom'),
    ...(diagonal && { diagonal: { ...diagonal, up, down } }),
  };
}

const XF_NAMES: ReadonlySet<string> = new Set(['alignment', 'protection', 'xfComplement']);

function readXf(text: string, element: Region): CellFormat {
  const { tag } = element;
  const children = childrenOf(text, element, XF_NAMES);
  const alignment = children.get('alignment');
  const protection = children.get('protection') ?? null;
  return {
    numFmtId: numberAttr(tag, 'numFmtId') ?? 0,
    fontId: numberAttr(tag, 'fontId') ?? 0,
    fillId: numberAttr(tag, 'fillId') ?? 0,
    borderId: numberAttr(tag, 'borderId') ?? 0,
    xfId: numberAttr(tag, 'xfId') ?? 0,
    quotePrefix: flagAttr(tag, 'quotePrefix'),
    locked: isOn(attr(protection, 'locked')),
    hidden: flagAttr(protection, 'hidden'),
    complement: numberAttr(children.get('xfComplement') ?? null, 'i'),
    alignment:
      alignment === undefined
        ? null
        : {
            horizontal: attr(alignment, 'horizontal'),
            vertical: attr(alignment, 'vertical'),
            wrap: flagAttr(alignment, 'wrapText'),
            indent: numberAttr(alignment, 'indent') ?? 0,
            rotation: numberAttr(alignment, 'textRotation') ?? 0,
            shrink: flagAttr(alignment, 'shrinkToFit'),
            ...(attr(alignment, 'readingOrder') === null
              ? {}
              : { readingOrder: numberAttr(alignment, 'readingOrder') ?? 0 }),
            ...(flagAttr(alignment, 'justifyLastLine') ? { justifyLastLine: true } : {}),
          },
  };
}

/** The code a cell of this style index is drawn with: the file's own for the id, else the computer's built-in one. */
export function formatCodeOf(styles: StyleFacts, s: number | string | null, locale?: Locale | null): string {
  const index = typeof s === 'number' ? s : (numberIn(s) ?? 0);
  const { numFmtId } = styles.xfs[index] ?? (styles.xfs[0] as CellFormat);
  return styles.numFmts.get(numFmtId) ?? builtinCode(numFmtId, locale);
}

/** The Hyperlink cell style: its place among the style formats, and its font. */
export function hyperlinkStyle(styles: StyleFacts): { readonly xfId: number; readonly fontId: number } | null {
  const style =
    styles.cellStyles.find(candidate => candidate.builtinId === 8) ??
    styles.cellStyles.find(candidate => candidate.builtinId === null && candidate.name === 'Hyperlink');
  const format = style === undefined ? undefined : styles.styleXfs[style.xfId];
  return style === undefined || format === undefined ? null : { xfId: style.xfId, fontId: format.fontId };
}
