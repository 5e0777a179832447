// What everybody may read: the lists for artist sites, flags, avatars, default pictures, and the demo's songs.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Snapshot } from '../../app/common/snapshot.ts';
import AI_TOOLS from '../../app/site/public/_app/ai-tools.json' with { type: 'json' };
import { GENRES } from '../demo/genres.ts';
import { serveAudio, serveFile, serveWords } from './demo.ts';
import type { Reply } from './loopback.ts';
import { passKey } from './members.ts';
import { avatar, cover, DEFAULT_PICTURES, defaultPicture, flag } from './pictures.ts';
import { KEY_ID, publicKey } from './tokens.ts';
import { type Routes, tagged, type World } from './world.ts';

export function documentRoutes(world: World): Routes {
  return {
    'GET /api/v1/default-images.json': () => ({ json: { count: DEFAULT_PICTURES } }),
    'GET /api/v1/fields.json': (call) => tagged(call, world.documents.fields),
    'GET /api/v1/versions.json': (call) => tagged(call, world.documents.versions),
    'GET /api/v1/genres.json': (call) => tagged(call, { genres: GENRES }),

    'GET /api/v1/ai-tools.json': (call) => tagged(call, AI_TOOLS),

    'GET /guestbook/keys-v1.json': () => ({ json: { v: 1, keys: { [KEY_ID]: publicKey(passKey(world)) } } }),
    'GET /guestbook/blocked-v1.json': () => ({ json: world.documents.blocked }),
    'GET /guestbook/closed-v1.json': () => ({ json: world.documents.closed }),

    'GET /app/*': (call, name) => {
      const folder = world.options.packages;
      // Digits and dots alone may stand between the prefix and `.zip`. With no room for a slash,
      // the joined path stays inside the folder. Without a packages folder the answer is 404.
      return folder && /^tvr-site-[\d.]+\.zip$/.test(name!) ? serveFile(call, join(folder, name!)) : { status: 404 };
    },

    'GET /img/default/*': (call, name) => {
      const number = /^(\d{5})\.webp$/.exec(name!)?.[1];
      // `00042.webp` becomes picture 42. A name without exactly five digits leaves `number`
      // undefined and ends in a 404.
      const file = number && defaultPicture(Number(number));
      return file ? serveFile(call, file) : { status: 404 };
    },
    'GET /img/avatar/*': (_call, name) => {
      // `42-64.webp` gives id `42` and the 64 pixel size, `42.webp` the 256 pixel one. Other names
      // give an undefined id, which matches no member.
      const [, id, small] = /^(\d+)(-64)?\.webp$/.exec(name!) ?? [];
      const member = world.state.members.find((one) => String(one.id) === id);
      return picture(member && avatar(member, small ? 64 : 256));
    },
    'GET /assets/img/flags/*': (_call, name) => picture(flag(name!.replace(/\.webp$/, ''))),

    'GET /demo/art/*': (call, name) =>
      picture(cover(name!.replace(/\.webp$/, ''), Number(call.query['hue']) || 0, Number(call.query['w']) || 640)),
    'GET /demo/*/a/*': (call, piece, key) => serveAudio(call, piece!, key!, world.options.audioDir),
    'GET /demo/*/words': (_call, piece) => serveWords(piece!, world.options.audioDir),
  };
}

/** What the snapshot says about the newest package in the folder. */
export function newestPackage(folder: string, home: string): Snapshot['site_pkg'] {
  const records = readdirSync(folder).filter((name) => /^tvr-site-[\d.]+\.json$/.test(name));
  // Numeric comparison puts 1.10.0 after 1.9.0; plain text order would announce 1.9.0 as the
  // newest.
  const newest = records.sort(new Intl.Collator('en', { numeric: true }).compare).at(-1);
  if (!newest) return undefined;
  const record = JSON.parse(readFileSync(join(folder, newest), 'utf8'));
  return { ...record, url: `${home}/app/${newest.replace(/json$/, 'zip')}` };
}

/**
 * Takes the drawing as a promise, or undefined when there is nothing to draw, which becomes a 404.
 * A drawing that fails rejects here and ends as the server's 500.
 */
async function picture(drawn: Promise<Buffer> | undefined): Promise<Reply> {
  if (!drawn) return { status: 404 };
  return { body: await drawn, headers: { 'content-type': 'image/webp', 'cache-control': 'public, max-age=86400' } };
}
