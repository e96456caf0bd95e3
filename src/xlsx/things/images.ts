/** Images put on a sheet: what kind of file one is, and how large it says it is. */
import { type Refusal, refused } from '../numbers/refusal.ts';

/** The largest image put in, in bytes. */
export const MAX_IMAGE = 15 * 1024 * 1024;

/** The images put in here, by the extension of their parts. */
export const IMAGE_TYPES: ReadonlyMap<string, string> = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
]);

type ImageKind = 'png' | 'jpeg';

/** How an image is turned to stand upright: mirrored first, then clockwise by so many degrees. */
export type ImageTurn = { readonly rot: number; readonly flipH: boolean };

export const UPRIGHT: ImageTurn = { rot: 0, flipH: false };

/** By how a camera says that it was held, from 1 on. */
const TURNS: readonly ImageTurn[] = [
  UPRIGHT,
  { rot: 0, flipH: true },
  { rot: 180, flipH: false },
  { rot: 180, flipH: true },
  { rot: 270, flipH: true },
  { rot: 90, flipH: false },
  { rot: 90, flipH: true },
  { rot: 270, flipH: false },
];

type ImageInfo =
  | {
      readonly ok: true;
      readonly kind: ImageKind;
      readonly px: { readonly w: number; readonly h: number };
      /** The size that it has upright, in EMU. */
      readonly cx: number;
      readonly cy: number;
      readonly turn: ImageTurn;
    }
  | Refusal;

/** EMU to a pixel, across and down. */
type PerPixel = readonly [x: number, y: number];

const INCH = 914_400;
const CENTIMETRE = 360_000;
const METRE = 36_000_000;
/** An image that does not say how large its pixels are has 96 of them to the inch. */
const PLAIN: PerPixel = [INCH / 96, INCH / 96];

const startsWith = (bytes: Uint8Array, start: string, at = 0): boolean =>
  bytes.length >= at + start.length && Array.from(start).every((sign, i) => bytes[at + i] === sign.charCodeAt(0));

export function imageInfo(bytes: Uint8Array): ImageInfo {
  if (bytes.length === 0) return refused('That file is empty.');
  if (bytes.length > MAX_IMAGE) return refused('That picture is larger than 15 MB, so it is not put in.');
  if (bytes.length >= 33 && startsWith(bytes, '\x89PNG\r\n\x1a\n') && startsWith(bytes, 'IHDR', 12)) return png(bytes);
  if (bytes.length >= 4 && startsWith(bytes, '\xff\xd8')) return jpeg(bytes);
  if (startsWith(bytes, 'GIF87a') || startsWith(bytes, 'GIF89a')) {
    return refused('Putting in a GIF is not built yet: a PNG or a JPEG is.');
  }
  if (startsWith(bytes, 'BM')) return refused('Putting in a BMP is not built yet: a PNG or a JPEG is.');
  return refused('That file is not a picture this app puts in: a PNG or a JPEG is.');
}

const viewOf = (bytes: Uint8Array): DataView => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

function sized(kind: ImageKind, w: number, h: number, [x, y]: PerPixel, turn = UPRIGHT): ImageInfo {
  if (!(w >= 1 && w <= 65_535 && h >= 1 && h <= 65_535)) {
    return refused('That picture says it has no size, so it is not put in.');
  }
  const [across, down] = [Math.round(w * x), Math.round(h * y)];
  const [cx, cy] = turn.rot % 180 === 0 ? [across, down] : [down, across];
  return { ok: true, kind, px: { w, h }, cx, cy, turn };
}

function png(bytes: Uint8Array): ImageInfo {
  const view = viewOf(bytes);
  let perPixel = PLAIN;
  for (let at = 8; at + 12 <= bytes.length; ) {
    const length = view.getUint32(at);
    if (startsWith(bytes, 'IDAT', at + 4) || startsWith(bytes, 'IEND', at + 4)) break;
    if (startsWith(bytes, 'pHYs', at + 4) && length >= 9 && at + 17 <= bytes.length) {
      const [x, y, unit] = [view.getUint32(at + 8), view.getUint32(at + 12), bytes[at + 16]];
      if (unit === 1 && x > 0 && y > 0) perPixel = [METRE / x, METRE / y];
      break;
    }
    at += 12 + length;
  }
  return sized('png', view.getUint32(16), view.getUint32(20), perPixel);
}

/** Markers that say how large a JPEG is: all of C0 to CF but three. */
const isFrame = (marker: number): boolean => marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
/** Markers that stand alone, with no length after them. */
const isAlone = (marker: number): boolean => marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8);

function jpeg(bytes: Uint8Array): ImageInfo {
  const view = viewOf(bytes);
  let perPixel = PLAIN;
  let turn = UPRIGHT;
  for (let at = 2; at + 4 <= bytes.length; ) {
    const marker = bytes[at + 1]!;
    if (bytes[at] !== 0xff) return refused('That JPEG could not be read, so it is not put in.');
    if (marker === 0xff) at += 1;
    else if (isAlone(marker)) at += 2;
    else if (marker === 0xda) break;
    else {
      const length = view.getUint16(at + 2);
      if (isFrame(marker)) {
        if (at + 9 > bytes.length) break;
        return sized('jpeg', view.getUint16(at + 7), view.getUint16(at + 5), perPixel, turn);
      }
      if (marker === 0xe0 && length >= 14 && startsWith(bytes, 'JFIF\0', at + 4) && at + 16 <= bytes.length) {
        perPixel = density(bytes[at + 11]!, view.getUint16(at + 12), view.getUint16(at + 14));
      }
      if (marker === 0xe1 && startsWith(bytes, 'Exif\0\0', at + 4)) {
        turn = turnIn(bytes.subarray(at + 10, at + 2 + length)) ?? turn;
      }
      at += 2 + length;
    }
  }
  return refused('That JPEG does not say how big it is, so it is not put in.');
}

const ORIENTATION = 0x0112;

/** How the camera was held, of what it says beside the picture; null where it does not say. */
function turnIn(exif: Uint8Array): ImageTurn | null {
  const view = viewOf(exif);
  if (exif.length < 14) return null;
  const little = startsWith(exif, 'II');
  const list = view.getUint32(4, little);
  if (list + 2 > exif.length) return null;
  const count = view.getUint16(list, little);
  for (let i = 0, at = list + 2; i < count && at + 12 <= exif.length; i++, at += 12) {
    if (view.getUint16(at, little) === ORIENTATION) return TURNS[view.getUint16(at + 8, little) - 1] ?? null;
  }
  return null;
}

function density(unit: number, x: number, y: number): PerPixel {
  const whole = unit === 1 ? INCH : unit === 2 ? CENTIMETRE : 0;
  return whole === 0 || x === 0 || y === 0 ? PLAIN : [whole / x, whole / y];
}

/** The extension an image's part is kept under. */
export function extensionFor(kind: ImageKind, fileName: string): string {
  const own = fileName.slice(fileName.lastIndexOf('.') + 1).toLowerCase();
  return kind === 'jpeg' && (own === 'jpg' || own === 'jpeg') ? own : kind;
}
