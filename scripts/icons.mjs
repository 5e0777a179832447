// Draws the program's icons from its logo, five hanging bars: `node scripts/icons.mjs` after a change of the design.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { root } from './setup.mjs';

const BARS = [5, 9, 18, 9, 5];
const APART = 4.5;
const WIDE = 3;

const GROUND = '#17161c';
const BAR = '#e8e8ed';

/** Windows picks the size that fits its display's scale. */
const ICO_SIZES = [16, 20, 24, 32, 40, 48, 64, 256];

const to = (name) => join(root, 'app/src', name);

writeFileSync(to('icon.png'), await picture(programIcon(), 512));
writeFileSync(to('tray.png'), await picture(trayIcon(), 64));
writeFileSync(to('icon.ico'), ico(await Promise.all(ICO_SIZES.map(async (n) => [n, await picture(programIcon(), n)]))));

/** The logo on a plate of its own, readable on light and dark desktops. */
function programIcon() {
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 32 32">
    <rect x=".5" y=".5" width="31" height="31" rx="7.5" fill="${GROUND}"/>${bars(5.5, 7.5)}</svg>`;
}

function trayIcon() {
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24">${bars(1.5, 3)}</svg>`;
}

function bars(left, top) {
  return BARS.map(
    (long, i) =>
      `<rect x="${left + i * APART}" y="${top}" width="${WIDE}" height="${long}" rx="${WIDE / 2}" fill="${BAR}"/>`,
  ).join('');
}

function picture(svg, size) {
  return sharp(Buffer.from(svg), { density: 72 * (size / 24) })
    .resize(size, size)
    .png({ compressionLevel: 9 })
    .toBuffer();
}

/** An .ico file is a directory of PNG pictures. */
function ico(pictures) {
  const head = Buffer.alloc(6 + 16 * pictures.length);
  head.writeUInt16LE(1, 2);
  head.writeUInt16LE(pictures.length, 4);
  let offset = head.length;
  for (const [i, [size, png]] of pictures.entries()) {
    const at = 6 + 16 * i;
    head.writeUInt8(size % 256, at);
    head.writeUInt8(size % 256, at + 1);
    head.writeUInt16LE(1, at + 4);
    head.writeUInt16LE(32, at + 6);
    head.writeUInt32LE(png.length, at + 8);
    head.writeUInt32LE(offset, at + 12);
    offset += png.length;
  }
  return Buffer.concat([head, ...pictures.map(([, png]) => png)]);
}
