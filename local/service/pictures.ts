// Pictures that the service serves or looks at: flags, members' avatars, the default pictures of songs, and the tint
// of a site's covers.
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { demoFolder } from './demo.ts';
import { flagDrawing } from './flags.ts';
import type { MemberRecord } from './state.ts';

/** How many default pictures the sites may draw from. The numbers go round the covers that are there. */
export const DEFAULT_PICTURES = 9963;

const FETCH_MAX = 5000;

export function flag(country: string): Promise<Buffer> | undefined {
  const drawing = flagDrawing(country);
  return drawing ? webp(drawing) : undefined;
}

/** The member's initial on the member's colour. */
export function avatar(member: MemberRecord, size: number): Promise<Buffer> {
  const hue = hueOf(member);
  return webp(`<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}" viewBox="0 0 64 64">
    <defs><linearGradient id="g" x2="1" y2="1"><stop stop-color="hsl(${hue},55%,62%)"/>
    <stop offset="1" stop-color="hsl(${(hue + 40) % 360},50%,38%)"/></linearGradient></defs>
    <rect width="64" height="64" fill="url(#g)"/><text x="32" y="43" text-anchor="middle" font-size="31"
    font-family="sans-serif" fill="#fff">${initialOf(member).replace(/[<&]/, '')}</text></svg>`);
}

export function hueOf(member: MemberRecord): number {
  return (member.id * 47) % 360;
}

export function initialOf(member: MemberRecord): string {
  return [...member.name][0]?.toUpperCase() ?? '?';
}

/** A cover of the demo, its colours turned by some degrees, at a width of its own. */
export function cover(name: string, hue: number, width: number): Promise<Buffer> | undefined {
  const file = join(demoFolder('art/covers'), `${name}.webp`);
  if (!/^[a-z0-9-]+$/.test(name) || !existsSync(file)) return undefined;
  const key = `${name} ${hue} ${width}`;
  const made = covers.get(key) ?? draw(file, hue, width);
  covers.set(key, made);
  return made;
}

const covers = new Map<string, Promise<Buffer>>();

function draw(file: string, hue: number, width: number): Promise<Buffer> {
  const picture = sharp(file).resize({ width: Math.min(width, 640) });
  return (hue ? picture.modulate({ hue }) : picture).webp({ quality: 84 }).toBuffer();
}

/** The file of a default picture. */
export function defaultPicture(number: number): string | undefined {
  if (number < 1 || number > DEFAULT_PICTURES) return undefined;
  const folder = demoFolder('art/covers');
  const covers = readdirSync(folder).filter((name) => name.endsWith('.webp') && !name.startsWith('p-'));
  return join(folder, covers.sort()[number % covers.length]!);
}

/** The picture's main colour, six digits; nothing when there is no picture. */
export async function tintOf(address: string): Promise<string | undefined> {
  try {
    const answer = await fetch(address, { signal: AbortSignal.timeout(FETCH_MAX) });
    if (!answer.ok) return undefined;
    const { dominant } = await sharp(await answer.arrayBuffer()).stats();
    return [dominant.r, dominant.g, dominant.b].map((part) => part.toString(16).padStart(2, '0')).join('');
  } catch {
    return undefined;
  }
}

function webp(drawing: string): Promise<Buffer> {
  return sharp(Buffer.from(drawing)).webp({ quality: 90 }).toBuffer();
}
