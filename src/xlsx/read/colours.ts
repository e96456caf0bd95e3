/** Reads a DrawingML colour with its transforms, worked out against the theme, as "#RRGGBB". */
import { hexToRgb, rgbToHex, THEME_ORDER, type Triple } from './looks.ts';
import { attr, findTagsAmong, regionOf } from './tags.ts';
import type { TagRecord, ThemeFacts } from './types.ts';

const COLOUR_NAMES: ReadonlySet<string> = new Set(['srgbClr', 'schemeClr', 'sysClr', 'prstClr', 'scrgbClr']);
const TRANSFORMS: ReadonlySet<string> = new Set(['tint', 'shade', 'lumMod', 'lumOff', 'satMod', 'satOff']);

/** A scheme colour's other name in the usual mapping of a sheet. */
const SCHEME_NAMES: ReadonlyMap<string, string> = new Map([
  ['bg1', 'lt1'],
  ['tx1', 'dk1'],
  ['bg2', 'lt2'],
  ['tx2', 'dk2'],
]);

const isDrawing = (tag: TagRecord): boolean => tag.name === tag.local || tag.name === `a:${tag.local}`;

/** The first colour that begins in [from, to); null when there is none or it gives no colour. */
export function colourIn(text: string, from: number, to: number, theme?: ThemeFacts | null): string | null {
  const tag = findTagsAmong(text, COLOUR_NAMES, from, to).find(isDrawing);
  const hex = tag === undefined ? null : baseOf(tag, theme ?? null);
  if (tag === undefined || hex === null || !/^[\da-fA-F]{6}$/.test(hex)) return null;
  let rgb = hexToRgb(hex);
  if (tag.empty) return rgbToHex(rgb);
  const { start, end } = regionOf(text, tag);
  for (const change of findTagsAmong(text, TRANSFORMS, start, end)) {
    const value = attr(change, 'val') ?? '';
    if (isDrawing(change) && /^-?\d+$/.test(value)) rgb = transformed(rgb, change.local, Number(value) / 100_000);
  }
  return rgbToHex(rgb.map(channel => within(channel, 255)) as unknown as Triple);
}

function baseOf(tag: TagRecord, theme: ThemeFacts | null): string | null {
  const value = attr(tag, 'val') ?? '';
  switch (tag.local) {
    case 'srgbClr':
      return value;
    case 'schemeClr':
      return theme?.colors[THEME_ORDER.indexOf(SCHEME_NAMES.get(value) ?? value)] ?? null;
    case 'sysClr':
      return attr(tag, 'lastClr') ?? (value === 'window' ? 'FFFFFF' : '000000');
    case 'prstClr':
      return PRESETS.get(fullName(value)) ?? '000000';
    default:
      return null;
  }
}

const within = (value: number, most: number): number => Math.min(most, Math.max(0, value));

/** The sRGB encoding and its inverse: a channel from 0 to 255 and linear light from 0 to 1. */
const toLight = (channel: number): number => {
  const value = channel / 255;
  return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
};
const fromLight = (light: number): number =>
  255 * (light <= 0.0031308 ? 12.92 * light : 1.055 * light ** (1 / 2.4) - 0.055);

function transformed(rgb: Triple, name: string, amount: number): Triple {
  const each = (change: (light: number) => number): Triple =>
    rgb.map(channel => fromLight(within(change(toLight(channel)), 1))) as unknown as Triple;
  if (name === 'tint') return each(light => light * amount + 1 - amount);
  if (name === 'shade') return each(light => light * amount);
  const [h, s, l] = toHsl(rgb);
  const saturation = name === 'satMod' ? s * amount : name === 'satOff' ? s + amount : s;
  const lightness = name === 'lumMod' ? l * amount : name === 'lumOff' ? l + amount : l;
  return fromHsl([h, within(saturation, 1), within(lightness, 1)]);
}

/** A colour of six hexadecimal digits with its lightness, from 0 to 1, changed. */
export function relit(hex: string, change: (lightness: number) => number): string {
  const [h, s, l] = toHsl(hexToRgb(hex));
  return rgbToHex(fromHsl([h, s, within(change(l), 1)]));
}

/** Hue, saturation and lightness, each from 0 to 1. */
function toHsl(rgb: Triple): Triple {
  const [r, g, b] = rgb.map(channel => channel / 255) as unknown as Triple;
  const max = Math.max(r, g, b);
  const min = Math.min(r, g, b);
  const l = (max + min) / 2;
  const d = max - min;
  if (d === 0) return [0, 0, l];
  const s = d / (1 - Math.abs(2 * l - 1));
  const sixth = max === r ? (g - b) / d : max === g ? (b - r) / d + 2 : (r - g) / d + 4;
  return [((sixth + 6) % 6) / 6, s, l];
}

function fromHsl([h, s, l]: Triple): Triple {
  const chroma = (1 - Math.abs(2 * l - 1)) * s;
  const channel = (turn: number): number => {
    const at = (h * 6 + turn) % 6;
    return 255 * (l + chroma * (within(Math.abs(at - 3) - 1, 1) - 0.5));
  };
  return [channel(0), channel(4), channel(2)];
}

// ---- Preset colours -------------------------------------------------------------------------------------------------

/** The preset names shorten "dark", "light" and "medium" and write "grey" both ways. */
const fullName = (name: string): string =>
  name
    .replace(/^dk/, 'dark')
    .replace(/^lt/, 'light')
    .replace(/^med(?!ium)/, 'medium')
    .replace(/[gG]rey/, 'Gray')
    .toLowerCase();

const PRESETS: ReadonlyMap<string, string> = new Map(
  `aliceblue F0F8FF antiquewhite FAEBD7 aqua 00FFFF aquamarine 7FFFD4 azure F0FFFF beige F5F5DC bisque FFE4C4
  black 000000 blanchedalmond FFEBCD blue 0000FF blueviolet 8A2BE2 brown A52A2A burlywood DEB887 cadetblue 5F9EA0
  chartreuse 7FFF00 chocolate D2691E coral FF7F50 cornflowerblue 6495ED cornsilk FFF8DC crimson DC143C cyan 00FFFF
  darkblue 00008B darkcyan 008B8B darkgoldenrod B8860B darkgray A9A9A9 darkgreen 006400 darkkhaki BDB76B
  darkmagenta 8B008B darkolivegreen 556B2F darkorange FF8C00 darkorchid 9932CC darkred 8B0000 darksalmon E9967A
  darkseagreen 8FBC8F darkslateblue 483D8B darkslategray 2F4F4F darkturquoise 00CED1 darkviolet 9400D3
  deeppink FF1493 deepskyblue 00BFFF dimgray 696969 dodgerblue 1E90FF firebrick B22222 floralwhite FFFAF0
  forestgreen 228B22 fuchsia FF00FF gainsboro DCDCDC ghostwhite F8F8FF gold FFD700 goldenrod DAA520 gray 808080
  green 008000 greenyellow ADFF2F honeydew F0FFF0 hotpink FF69B4 indianred CD5C5C indigo 4B0082 ivory FFFFF0
  khaki F0E68C lavender E6E6FA lavenderblush FFF0F5 lawngreen 7CFC00 lemonchiffon FFFACD lightblue ADD8E6
  lightcoral F08080 lightcyan E0FFFF lightgoldenrodyellow FAFAD2 lightgray D3D3D3 lightgreen 90EE90 lightpink FFB6C1
  lightsalmon FFA07A lightseagreen 20B2AA lightskyblue 87CEFA lightslategray 778899 lightsteelblue B0C4DE
  lightyellow FFFFE0 lime 00FF00 limegreen 32CD32 linen FAF0E6 magenta FF00FF maroon 800000 mediumaquamarine 66CDAA
  mediumblue 0000CD mediumorchid BA55D3 mediumpurple 9370DB mediumseagreen 3CB371 mediumslateblue 7B68EE
  mediumspringgreen 00FA9A mediumturquoise 48D1CC mediumvioletred C71585 midnightblue 191970 mintcream F5FFFA
  mistyrose FFE4E1 moccasin FFE4B5 navajowhite FFDEAD navy 000080 oldlace FDF5E6 olive 808000 olivedrab 6B8E23
  orange FFA500 orangered FF4500 orchid DA70D6 palegoldenrod EEE8AA palegreen 98FB98 paleturquoise AFEEEE
  palevioletred DB7093 papayawhip FFEFD5 peachpuff FFDAB9 peru CD853F pink FFC0CB plum DDA0DD powderblue B0E0E6
  purple 800080 red FF0000 rosybrown BC8F8F royalblue 4169E1 saddlebrown 8B4513 salmon FA8072 sandybrown F4A460
  seagreen 2E8B57 seashell FFF5EE sienna A0522D silver C0C0C0 skyblue 87CEEB slateblue 6A5ACD slategray 708090
  snow FFFAFA springgreen 00FF7F steelblue 4682B4 tan D2B48C teal 008080 thistle D8BFD8 tomato FF6347
  turquoise 40E0D0 violet EE82EE wheat F5DEB3 white FFFFFF whitesmoke F5F5F5 yellow FFFF00 yellowgreen 9ACD32`
    .split(/\s+(?=[a-z])/)
    .map(entry => entry.split(' ') as [string, string]),
);
