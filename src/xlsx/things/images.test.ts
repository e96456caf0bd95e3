/** Images read for their kind and their size. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { extensionFor, imageInfo, MAX_IMAGE } from './images.ts';

const ascii = (text: string): number[] => Array.from(text, sign => sign.charCodeAt(0));
const wide = (n: number): number[] => [n >>> 24, (n >>> 16) & 255, (n >>> 8) & 255, n & 255];
const short = (n: number): number[] => [n >>> 8, n & 255];
const chunk = (type: string, data: readonly number[]): number[] => [
  ...wide(data.length),
  ...ascii(type),
  ...data,
  0,
  0,
  0,
  0,
];

const png = (w: number, h: number, phys?: readonly [x: number, y: number, unit: number]): Uint8Array =>
  Uint8Array.from([
    ...ascii('\x89PNG\r\n\x1a\n'),
    ...chunk('IHDR', [...wide(w), ...wide(h), 8, 2, 0, 0, 0]),
    ...(phys ? chunk('pHYs', [...wide(phys[0]), ...wide(phys[1]), phys[2]]) : []),
    ...chunk('IEND', []),
  ]);

const jpeg = (units: number, density: number, frame = true): Uint8Array =>
  Uint8Array.from([
    ...[0xff, 0xd8, 0xff, 0xe0, 0, 16],
    ...ascii('JFIF\0'),
    ...[1, 1, units, ...short(density), ...short(density), 0, 0],
    ...[0xff, 0xff, 0xff, 0xc4, 0, 3, 0],
    ...(frame ? [0xff, 0xc2, 0, 17, 8, ...short(30), ...short(40), 3, 0, 0, 0] : [0xff, 0xda, 0, 2]),
  ]);

const bytes = (text: string, length = text.length): Uint8Array => {
  const made = new Uint8Array(length);
  made.set(ascii(text));
  return made;
};

test('an image is as large as it says', () => {
  const cases: readonly [string, Uint8Array, number, number][] = [
    ['96 dots to the inch where it says nothing', png(40, 30), 381_000, 285_750],
    ['pixels to the metre', png(40, 30, [3779, 3779, 1]), 381_053, 285_790],
    ['a shape of pixels is no size', png(40, 30, [2, 1, 0]), 381_000, 285_750],
    ['dots to the inch', jpeg(1, 300), 121_920, 91_440],
    ['dots to the centimetre', jpeg(2, 100), 144_000, 108_000],
    ['no unit', jpeg(0, 300), 381_000, 285_750],
  ];
  for (const [name, image, cx, cy] of cases) {
    const info = imageInfo(image);
    assert.deepEqual(info.ok && [info.px.w, info.px.h, info.cx, info.cy], [40, 30, cx, cy], name);
  }
});

test('a photograph stands upright, however the camera was held', () => {
  const held = (orientation: number, little: boolean): Uint8Array => {
    const pair = (n: number): number[] => (little ? [n & 255, n >>> 8] : short(n));
    const four = (n: number): number[] => (little ? [...pair(n), 0, 0] : [0, 0, ...pair(n)]);
    const entry = [...pair(0x0112), ...pair(3), ...four(1), ...pair(orientation), 0, 0];
    const exif = [...ascii(little ? 'II' : 'MM'), ...pair(42), ...four(8), ...pair(1), ...entry, ...four(0)];
    const whole = jpeg(1, 96);
    const block = [0xff, 0xe1, ...short(exif.length + 8), ...ascii('Exif\0\0'), ...exif];
    return Uint8Array.from([...whole.subarray(0, 20), ...block, ...whole.subarray(20)]);
  };
  const cases: readonly (readonly [orientation: number, rot: number, flipH: boolean, cx: number, cy: number])[] = [
    [1, 0, false, 381_000, 285_750],
    [3, 180, false, 381_000, 285_750],
    [6, 90, false, 285_750, 381_000],
    [7, 90, true, 285_750, 381_000],
    [8, 270, false, 285_750, 381_000],
    [99, 0, false, 381_000, 285_750],
  ];
  for (const little of [true, false]) {
    for (const [orientation, rot, flipH, cx, cy] of cases) {
      const info = imageInfo(held(orientation, little));
      assert.deepEqual(info.ok && [info.turn, info.cx, info.cy], [{ rot, flipH }, cx, cy], `${orientation}`);
    }
  }
});

test('what is no picture to put in is refused by what it is', () => {
  const cases: readonly [Uint8Array, RegExp][] = [
    [bytes(''), /^That file is empty\.$/],
    [bytes('x', MAX_IMAGE + 1), /larger than 15 MB/],
    [bytes('x', MAX_IMAGE), /not a picture this app puts in/],
    [bytes('GIF89a'), /^Putting in a GIF/],
    [bytes('BM'), /^Putting in a BMP/],
    [png(65_536, 1), /says it has no size/],
    [png(1, 0), /says it has no size/],
    [jpeg(1, 96, false), /does not say how big/],
    [Uint8Array.from([0xff, 0xd8, 1, 2, 3, 4]), /could not be read/],
  ];
  for (const [image, why] of cases) {
    const info = imageInfo(image);
    assert.match(info.ok ? 'taken' : info.why, why);
  }
});

test('a part keeps the ending of its file where it tells the truth', () => {
  assert.deepEqual(
    [
      extensionFor('jpeg', 'A.B.JPG'),
      extensionFor('jpeg', 'a.png'),
      extensionFor('png', 'a.jpg'),
      extensionFor('jpeg', 'jpeg'),
    ],
    ['jpg', 'jpeg', 'png', 'jpeg'],
  );
});
