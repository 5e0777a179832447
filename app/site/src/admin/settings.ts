// The site's settings and its two pictures, as the artist changes them.

import { type Env, fail, json, KEY, LIMITS, readJson, SITE_LANG } from '../common.ts';
import { finish, mutate } from '../service/catalog.ts';
import { loadDb, type Site } from '../store/db.ts';
import { vArtists, vBool, vColor, vCountry, vSocials, vStr } from './lists.ts';
import { setOrDelete } from './tracks.ts';
import { IMAGE_RULES, readWebp } from './webp.ts';

type Flag = 'plays_pub' | 'promo_note_off' | 'likes_off' | 'add_off' | 'games_off' | 'search_off';
type Setting = (site: Site, value: unknown, field: string) => void;

const NAME_MAX = 40;
const GSV = /^[A-Za-z0-9_-]{10,100}$/;

/** What can be sent, and what it does to the site. They are applied in this order; the first bad value ends it. */
const SETTINGS: Record<string, Setting> = {
  name(site, value, field) {
    const before = site.name;
    site.name = vStr(value, field, 1, NAME_MAX);
    // Whoever never named the artist apart from the site means both; a sent artist name comes next and wins.
    if (site.artist_name === before) site.artist_name = site.name;
  },
  artist_name(site, value, field) {
    site.artist_name = vStr(value, field, 1, NAME_MAX);
  },
  default_lang(site, value, field) {
    if (typeof value !== 'string' || !SITE_LANG.test(value)) fail(400, 'err.request.invalid', { field });
    site.default_lang = value;
  },
  description(site, value, field) {
    site.description = vStr(value, field, 0, 200);
  },
  country: (site, value) => setOrDelete(site, 'country', vCountry(value)),
  artists(site, value) {
    site.artists = vArtists(value, site);
  },
  footer(site, value, field) {
    site.footer = vStr(oneLine(value), field, 0, LIMITS.footerMax);
  },
  guestbook(site, value, field) {
    site.guestbook = vBool(value, field);
  },
  gb_mode(site, value, field) {
    if (value !== 'open' && value !== 'members') fail(400, 'err.request.invalid', { field });
    setOrDelete(site, 'gb_mode', value === 'members' ? value : undefined);
  },
  socials(site, value) {
    site.socials = vSocials(value);
  },
  profile_color: (site, value) => setOrDelete(site, 'profile_color', vColor(value)),
  plays_pub: flag('plays_pub', true),
  vis2_ack(site, value) {
    if (value === true) delete site.vis2_moved;
  },
  terms_ack(site, value, field) {
    site.terms_ack = vStr(String(value ?? ''), field, 0, 10);
  },
  promo_note: flag('promo_note_off', false),
  likes: flag('likes_off', false),
  add: flag('add_off', false),
  games: flag('games_off', false),
  search: flag('search_off', false),
  gsv: (site, value) => setOrDelete(site, 'gsv', searchCode(value)),
};

/** PUT `/api/admin/site`: changes the settings that are sent and no others, all of them or none. */
export async function adminSite(request: Request, env: Env, ctx: ExecutionContext, origin: string): Promise<Response> {
  const body = await readJson(request);
  const { db, etag } = await loadDb(env);
  for (const [field, apply] of Object.entries(SETTINGS)) {
    if (Object.hasOwn(body, field)) apply(db.site, body[field], field);
  }
  const commit = await finish(env, ctx, db, etag, origin);
  return json({ ok: true, site: db.site, ...commit });
}

/** PUT and DELETE of the banner and the profile picture. */
export async function siteImage(
  request: Request,
  env: Env,
  ctx: ExecutionContext,
  which: 'banner' | 'profile',
  origin: string,
): Promise<Response> {
  const note = (picture?: { v: string; w: number; h: number }, color?: string) =>
    mutate(env, ctx, origin, ({ site }) => {
      if (which === 'banner') {
        setOrDelete(site, 'banner', picture);
      } else {
        setOrDelete(site, 'profile_v', picture?.v);
        setOrDelete(site, 'profile_color', color);
      }
      return site;
    });

  if (request.method === 'DELETE') {
    const { value: site, commit } = await note();
    await env.BUCKET.delete(KEY[which]);
    return json({ ok: true, site, ...commit });
  }
  const { bytes, v, w, h } = await readWebp(request, IMAGE_RULES[which]);
  await env.BUCKET.put(KEY[which], bytes, { httpMetadata: { contentType: 'image/webp' } });
  const { value: site, commit } = await note({ v, w, h }, vColor(request.headers.get('x-tvr-color'), true));
  return json({ ok: true, site, ...commit });
}

/** A switch of which only the unusual position is stored. */
function flag(member: Flag, stored: boolean): Setting {
  return (site, value, field) => setOrDelete(site, member, vBool(value, field) === stored ? true : undefined);
}

/** Control characters and runs of white space become single blanks. */
function oneLine(value: unknown): string {
  return String(value ?? '')
    .replace(/[^ -~\u{80}-\u{10ffff}]+/gu, ' ')
    .replace(/\s+/g, ' ');
}

/** The code with which a search engine knows the owner, also out of the whole tag that it hands out. */
function searchCode(value: unknown): string | undefined {
  const text = String(value ?? '').trim();
  if (text === '') return undefined;
  const [, , content] = /content\s*=\s*(["'])(.*?)\1/i.exec(text) ?? [];
  const code = (content ?? text).trim();
  return GSV.test(code) ? code : fail(400, 'err.site.gsv');
}
