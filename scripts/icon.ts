/**
 * Draws the program's icon into `src/assets`, in every form a system asks for: `node scripts/icon.ts`. It is a sheet of
 * cells that read as a C.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openSmallWindow } from '../test/smallwindow.ts';

const assets = join(import.meta.dirname, '..', 'src', 'assets');

/** Whole pixels at every size, so that the cells stay sharp: the side of a cell and the gap between two. */
const SIZES = [
  { size: 16, cell: 3, gap: 1 },
  { size: 32, cell: 6, gap: 2 },
  { size: 48, cell: 10, gap: 2 },
  { size: 256, cell: 46, gap: 11 },
];

function drawIcon({ size, cell, gap }: (typeof SIZES)[number]): string {
  // Half of what the cells and gaps leave over, rounded down to stay on whole pixels: at 16 that
  // is 16 - 9 - 2 = 5, so 2 pixels before the cells and 3 after them; at 256 it is 96, so 48 on
  // either side.
  const edge = Math.floor((size - 3 * cell - 2 * gap) / 2);
  const cells = [0, 1, 2].flatMap(row =>
    [0, 1, 2].map(column => {
      // Leaving out the right cell of the middle row opens the C. The empty string is filtered out
      // before the cells are joined.
      if (row === 1 && column === 2) return '';
      const [x, y] = [column, row].map(index => edge + index * (cell + gap));
      const inner = row === 1 && column === 1 ? ' fill-opacity=".24"' : '';
      return `<rect x="${x}" y="${y}" width="${cell}" height="${cell}" rx="${size > 48 ? 7 : size > 16 ? 1 : 0}"${inner}/>`;
    }),
  );
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}" viewBox="0 0 ${size} ${size}">
  <title>Calvora</title>
  <defs>
    <linearGradient id="ground" x2="0" y2="1"><stop stop-color="#0a9cbf"/><stop offset="1" stop-color="#0e7490"/></linearGradient>
  </defs>
  <rect width="${size}" height="${size}" rx="${Math.round(size * 0.2)}" fill="url(#ground)"/>
  <g fill="#fff">${cells.filter(Boolean).join('')}</g>
</svg>
`;
}

/** An icon file of pictures in PNG form. */
function iconFile(pictures: readonly { readonly size: number; readonly png: Uint8Array }[]): Buffer {
  // Six bytes of header and sixteen for each picture, filled with zeros, so the reserved fields
  // need no writing. Four pictures make 70 bytes, and the first PNG starts there.
  const head = Buffer.alloc(6 + 16 * pictures.length);
  head.writeUInt16LE(1, 2);
  head.writeUInt16LE(pictures.length, 4);
  let offset = head.length;
  pictures.forEach(({ size, png }, index) => {
    const entry = 6 + 16 * index;
    // 256 is written as 0.
    head.writeUInt8(size % 256, entry);
    head.writeUInt8(size % 256, entry + 1);
    // One colour plane, and below it 32 bits for each pixel.
    head.writeUInt16LE(1, entry + 4);
    head.writeUInt16LE(32, entry + 6);
    head.writeUInt32LE(png.length, entry + 8);
    head.writeUInt32LE(offset, entry + 12);
    offset += png.length;
  });
  // The pictures must follow in the order of their entries, because each offset was summed up in
  // that order.
  return Buffer.concat([head, ...pictures.map(picture => picture.png)]);
}

const folder = mkdtempSync(join(tmpdir(), 'calvora-icon-'));
writeFileSync(join(folder, 'index.html'), '<!doctype html><title>Icon</title><canvas></canvas>');
/**
 * The page's policy refuses everything but images from data addresses, which is how each drawing
 * is handed in below.
 */
const window = await openSmallWindow({
  files: folder,
  policy: "default-src 'none'; img-src data:",
  onFault: console.error,
  profile: join(folder, 'profile'),
});
await window.load('index.html');
const pictures: { readonly size: number; readonly png: Buffer }[] = [];
for (const shape of SIZES) {
  const svg = drawIcon(shape);
  // The page draws the SVG on a canvas of exactly its own size, so nothing is scaled. The PNG
  // comes back as Base64 text, without the part of the data address before the comma.
  const png = await window.driver.run(`(async () => {
    const image = new Image();
    image.src = ${JSON.stringify(`data:image/svg+xml;base64,${Buffer.from(svg).toString('base64')}`)};
    await image.decode();
    const canvas = document.querySelector('canvas');
    canvas.width = canvas.height = ${shape.size};
    canvas.getContext('2d').drawImage(image, 0, 0);
    return canvas.toDataURL('image/png').split(',')[1];
  })()`);
  pictures.push({ size: shape.size, png: Buffer.from(String(png), 'base64') });
}
// The window goes first, because its profile lies in the folder that is removed next.
await window.destroy();
rmSync(folder, { recursive: true, force: true });

// The scalable icon is the last and largest shape, so 256 has to stay at the end of the list.
writeFileSync(join(assets, 'app.svg'), drawIcon(SIZES.at(-1)!));
for (const { size, png } of pictures) writeFileSync(join(assets, `app-${size}.png`), png);
writeFileSync(join(assets, 'app.ico'), iconFile(pictures));
