/** The stylesheet's differential formats: the looks that colour rules and a workbook's own table styles lay over cells. */
import { BORDER, resolveColor } from '../../read/looks.ts';
import { colourOf } from '../../read/strings.ts';
import { attr, findTag, findTags, isOn, items } from '../../read/tags.ts';
import type { LookLine, TagRecord, ThemeFacts } from '../../read/types.ts';
import { contentOf, type Stretch } from '../markup.ts';
import type { DxfLook, LaidBorder, LaidFont, LaidSide } from '../types.ts';

/** What a workbook's colours are worked out with. */
export type Colours = { readonly theme: ThemeFacts | null; readonly indexed: readonly string[] | null };

const SIDES: readonly LaidSide[] = ['left', 'right', 'top', 'bottom', 'vertical', 'horizontal'];

/** A format's place in the list is the number that names it. */
export function readDxfs(stylesText: string, colours: Colours): readonly DxfLook[] {
  const list = contentOf(stylesText, findTag(stylesText, 'dxfs'), stylesText.length);
  if (list === null) return [];
  return items(stylesText, 'dxf', list.start, list.end).map(({ start, end }) => {
    const inside = { start, end };
    return {
      font: fontOf(stylesText, inside, colours),
      fill: fillOf(stylesText, inside, colours),
      border: borderOf(stylesText, inside, colours),
      numFmt: codeOf(stylesText, inside),
    };
  });
}

/** The borders alone, each read when it is asked for: a workbook with PivotTables may have thousands of formats. */
export function formatBorders(stylesText: string, colours: Colours): (id: number) => LaidBorder {
  const list = contentOf(stylesText, findTag(stylesText, 'dxfs'), stylesText.length);
  const formats = list === null ? [] : items(stylesText, 'dxf', list.start, list.end);
  return id => (formats[id] ? borderOf(stylesText, formats[id], colours) : {});
}

const black = (tag: TagRecord | null, colours: Colours): string =>
  resolveColor(colourOf(tag), { ...colours, fallback: '#000000' });

function fontOf(text: string, { start, end }: Stretch, colours: Colours): LaidFont {
  const inside = contentOf(text, findTag(text, 'font', start, end), end);
  if (inside === null) return {};
  const first = (local: string): TagRecord | null => findTag(text, local, inside.start, inside.end);
  const [bold, italic, strike, underline, color] = ['b', 'i', 'strike', 'u', 'color'].map(first);
  return {
    ...(bold && { bold: isOn(attr(bold, 'val')) }),
    ...(italic && { italic: isOn(attr(italic, 'val')) }),
    ...(strike && { strike: isOn(attr(strike, 'val')) }),
    ...(underline && { underline: attr(underline, 'val') ?? 'single' }),
    ...(color && { color: black(color, colours) }),
  };
}

/** Excel writes a plain fill as the background colour, some other programs as the foreground. */
function fillOf(text: string, { start, end }: Stretch, colours: Colours): string | null {
  const tag = findTag(text, 'patternFill', start, end);
  if (attr(tag, 'patternType') === 'none') return 'none';
  const inside = contentOf(text, tag, end);
  if (inside === null) return null;
  const colour = (local: string) => colourOf(findTag(text, local, inside.start, inside.end));
  return resolveColor(colour('bgColor') ?? colour('fgColor'), colours);
}

function borderOf(text: string, { start, end }: Stretch, colours: Colours): LaidBorder {
  const inside = contentOf(text, findTag(text, 'border', start, end), end);
  if (inside === null) return {};
  const border: { [side in LaidSide]?: LookLine | null } = {};
  for (const side of SIDES) {
    const tag = findTag(text, side, inside.start, inside.end);
    if (tag === null) continue;
    const style = attr(tag, 'style');
    const content = contentOf(text, tag, inside.end);
    const color = content === null ? null : findTag(text, 'color', content.start, content.end);
    border[side] = style === null ? null : { ...lineOf(style), color: black(color, colours) };
  }
  return border;
}

/** A border style as a width and a kind of line. */
export const lineOf = (style: string): Pick<LookLine, 'width' | 'line'> =>
  BORDER.get(style) ?? { width: 1, line: 'solid' };

function codeOf(text: string, { start, end }: Stretch): string | null {
  for (const tag of findTags(text, 'numFmt', start, end)) {
    const code = attr(tag, 'formatCode');
    if (code !== null) return code;
  }
  return null;
}
