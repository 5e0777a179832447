// Symbols for the sprites, from the two icon packages: lines of one set, brands of the other.
import { existsSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';

const LINES = 'node_modules/lucide-static/icons';
const BRANDS = 'node_modules/simple-icons/icons';

/** A drawing of lines; `filled` fills it with the same colour. */
export function lineSymbol(root, id, name, filled = false) {
  const stroke = 'stroke="currentColor" stroke-width="1.75" stroke-linecap="round" stroke-linejoin="round"';
  const fill = filled ? 'currentColor' : 'none';
  return `<symbol id="${id}" viewBox="0 0 24 24" fill="${fill}" ${stroke}>${inside(join(root, LINES, `${name}.svg`))}</symbol>`;
}

export function brandSymbol(root, id, name) {
  const drawing = inside(join(root, BRANDS, `${name}.svg`)).replace(/<title>.*?<\/title>/, '');
  return `<symbol id="${id}" viewBox="0 0 24 24" fill="currentColor">${drawing}</symbol>`;
}

function inside(file) {
  if (!existsSync(file)) throw new Error(`There is no icon ${basename(file)}.`);
  return readFileSync(file, 'utf8')
    .replace(/^[\s\S]*?<svg[\s\S]*?>|<\/svg>\s*$/g, '')
    .replace(/\s*\n\s*/g, '');
}
