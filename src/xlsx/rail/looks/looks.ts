/**
 * How one cell, column or row looks: a `StyleNeed`, which is a cell format of the file and what is laid over it. A need
 * never changes; laying something over one makes another.
 */
import { hyperlinkStyle } from '../../read/styles.ts';
import type { CellFormat, FileColour } from '../../read/types.ts';
import type { BorderChange, FontChange } from '../../write/types.ts';
import type { FormatAttribute, StyleNeed } from '../types/entries.ts';
import type { RailState } from '../types/state.ts';
import type { Side } from './borderlines.ts';

/** The look of a format attribute's entry is a need; every other attribute has one of these. */
type Shown = string | number | boolean | null;

/** A cell with no format of its own. */
export const PLAIN: StyleNeed = { base: 0 };

/** The format attributes that are settings of the font, by the names a need has for them. */
const FONT_KEYS: ReadonlyMap<string, keyof FontChange> = new Map([
  ['bold', 'bold'],
  ['italic', 'italic'],
  ['underline', 'underline'],
  ['strike', 'strike'],
  ['color', 'color'],
  ['fontName', 'name'],
  ['fontSize', 'size'],
  ['vertAlign', 'vertAlign'],
]);

const ALIGN_KEYS: ReadonlyMap<string, string> = new Map([
  ['hAlign', 'horizontal'],
  ['vAlign', 'vertical'],
  ['indent', 'indent'],
  ['shrink', 'shrink'],
  ['wrap', 'wrap'],
  ['rotation', 'rotation'],
]);

/** The attributes that change a font. */
export const FONT_ATTRS: ReadonlySet<string> = new Set(FONT_KEYS.keys());

/** The cell format with an index; the first where the index names none. */
export const formatAt = (rail: RailState, s: number): CellFormat => {
  const { xfs } = rail.reader.styles;
  return xfs[s] ?? (xfs[0] as CellFormat);
};

// ---- What a format shows ----------------------------------------------------------------------------------------------

/** A colour said outright; one of the theme, the palette or the system shows as null. */
function plainColour(colour: FileColour | null): string | null {
  const said = Object.entries(colour ?? {}).filter(([, value]) => value !== undefined);
  const [key, value] = said.length === 1 ? (said[0] as [string, unknown]) : [];
  return key === 'rgb' && typeof value === 'string' ? value.slice(-6).toUpperCase() : null;
}

/** What a cell format shows for an attribute, as a format entry would say it. */
function propertyOf(rail: RailState, s: number, attribute: string): Shown {
  const format = formatAt(rail, s);
  const { alignment } = format;
  const { fonts, fills } = rail.reader.styles;
  const font = fonts[format.fontId] ?? fonts[0];
  switch (attribute) {
    case 'bold':
    case 'italic':
    case 'strike':
      return font?.[attribute] ?? false;
    case 'underline':
      return font?.underline != null && font.underline !== 'none';
    case 'color':
      return plainColour(font?.color ?? null);
    case 'fontName':
      return font?.name ?? null;
    case 'fontSize':
      return font?.size ?? null;
    case 'vertAlign':
      return font?.vertAlign ?? 'baseline';
    case 'fill': {
      const fill = fills[format.fillId];
      if (!fill || fill.type === 'none') return 'none';
      return fill.type === 'solid' ? plainColour(fill.fg) : null;
    }
    case 'hAlign':
      return alignment?.horizontal ?? 'general';
    case 'vAlign':
      return alignment?.vertical ?? 'bottom';
    case 'indent':
    case 'rotation':
      return alignment?.[attribute] ?? 0;
    case 'shrink':
    case 'wrap':
      return alignment?.[attribute] ?? false;
    case 'tick':
      return format.complement !== null && rail.ask.fileTicks(rail).has(format.complement);
    case 'locked':
    case 'hidden':
      return format[attribute];
    default:
      return format.numFmtId;
  }
}

/** What a need shows for an attribute: what it sets, else what the format under it shows. */
export function shownBy(rail: RailState, need: StyleNeed, attribute: string): Shown {
  const fontKey = FONT_KEYS.get(attribute);
  const alignKey = ALIGN_KEYS.get(attribute);
  const set: Shown | undefined = fontKey
    ? need.font?.[fontKey]
    : alignKey
      ? (need.align as Readonly<Record<string, Shown>> | null | undefined)?.[alignKey]
      : attribute === 'numFmt'
        ? need.numFmtId
        : (need as unknown as Readonly<Record<string, Shown>>)[attribute];
  return set ?? propertyOf(rail, need.base, attribute);
}

/** Whether a need shows a value already. Lines are set side by side and never count as shown. */
export const showsNeed = (rail: RailState, need: StyleNeed, attribute: string, to: unknown): boolean =>
  attribute !== 'border' && attribute !== 'look' && shownBy(rail, need, attribute) === to;

// ---- What is laid over one ----------------------------------------------------------------------------------------------

/** A need with one attribute set. Lines and whole looks are laid over by their own rules. */
export function withAttribute(
  rail: RailState,
  need: StyleNeed,
  attribute: FormatAttribute,
  to: string | number | boolean,
): StyleNeed {
  const fontKey = FONT_KEYS.get(attribute);
  if (fontKey) return { ...need, font: { ...need.font, [fontKey]: to } };
  const alignKey = ALIGN_KEYS.get(attribute);
  if (alignKey) {
    const align = { ...need.align, [alignKey]: to };
    const placed = shownBy(rail, need, 'hAlign');
    // Excel indents only what stands at an edge.
    if (attribute === 'indent' && Number(to) > 0 && placed !== 'left' && placed !== 'right') align.horizontal = 'left';
    return { ...need, align };
  }
  return { ...need, [attribute === 'numFmt' ? 'numFmtId' : attribute]: to };
}

const unshown = <T extends object>(
  change: T | null | undefined,
  shown: (key: string) => Shown,
  keys: ReadonlyMap<string, string>,
): T | null => {
  const names = new Map([...keys].map(([attribute, key]) => [key, attribute]));
  const left = Object.entries(change ?? {}).filter(
    ([key, value]) => value !== undefined && value !== null && shown(names.get(key) ?? key) !== value,
  );
  return left.length > 0 ? (Object.fromEntries(left) as T) : null;
};

/** What a need sets and its format does not show already; `sets` is false where nothing is left. */
export function settled(rail: RailState, need: StyleNeed): { readonly need: StyleNeed; readonly sets: boolean } {
  const shows = (attribute: string): Shown => propertyOf(rail, need.base, attribute);
  const format = formatAt(rail, need.base);
  const link = need.cellStyle === 'Hyperlink' && !isLinkStyle(rail, format);
  // What a link's style does to the font is laid under the rest: there nothing is shown already.
  const font = link ? (need.font ?? null) : unshown(need.font, shows, FONT_KEYS);
  const align = unshown(need.align, shows, ALIGN_KEYS);
  const given = <T extends Shown>(value: T | null | undefined, attribute: string): T | null =>
    value === undefined || value === null || shows(attribute) === value ? null : value;
  const numFmtId = given(need.numFmtId, 'numFmt');
  const fill = given(need.fill, 'fill');
  const tick = given(need.tick, 'tick');
  const locked = given(need.locked, 'locked');
  const hidden = given(need.hidden, 'hidden');
  const quotePrefix = need.quotePrefix != null && need.quotePrefix !== format.quotePrefix ? need.quotePrefix : null;
  const border = need.border && Object.keys(need.border).length > 0 ? need.border : null;
  const left: StyleNeed = {
    base: need.base,
    numFmtId,
    quotePrefix,
    ...(font && Object.keys(font).length > 0 ? { font } : {}),
    ...(fill === null ? {} : { fill }),
    ...(align ? { align } : {}),
    ...(border ? { border } : {}),
    ...(need.applyBorder ? { applyBorder: true } : {}),
    ...(link ? { cellStyle: 'Hyperlink' as const } : {}),
    ...(tick === null ? {} : { tick }),
    ...(locked === null ? {} : { locked }),
    ...(hidden === null ? {} : { hidden }),
  };
  const sets = numFmtId !== null || quotePrefix !== null || Object.keys(left).length > 3;
  return { need: left, sets };
}

function isLinkStyle(rail: RailState, { xfId, fontId }: CellFormat): boolean {
  const style = hyperlinkStyle(rail.reader.styles);
  return style !== null && xfId === style.xfId && fontId === style.fontId;
}

// ---- Lines ---------------------------------------------------------------------------------------------------------------

/** The line a need has on a side: its own, else its format's. */
export function lineOn(rail: RailState, need: StyleNeed, side: Side): string | null {
  const set = need.border?.[side];
  if (set !== undefined) return set?.style ?? null;
  return rail.reader.styles.borders[formatAt(rail, need.base).borderId]?.[side]?.style ?? null;
}

export const withBorder = (need: StyleNeed, sides: BorderChange): StyleNeed => ({
  ...need,
  border: { ...need.border, ...sides },
});
