// The site's settings and its two pictures, as the artist changes them.

import { fail, invalid, json } from '../common/answers.ts';
import { readJson } from '../common/json.ts';
import { LIMITS, SITE_LANG } from '../common/limits.ts';
import type { AdminCall, Route } from '../routes.ts';
import { mutate, mutateOnce } from '../service/commit.ts';
import { setOrDelete } from '../store/db.ts';
import type { Site } from '../store/db-types.ts';
import { dropFiles, KEY } from '../store/objects.ts';
import { noFamous } from './famous.ts';
import { mergeExt, vLocal } from './fields.ts';
import type { FieldsDoc } from './fieldsdoc.ts';
import { loadFields } from './fieldsrefresh.ts';
import { asKnown } from './known.ts';
import { vArtists, vBool, vColor, vCountry, vSocials, vStr } from './lists.ts';
import { IMAGE_RULES, readWebp } from './webp.ts';

type Flag = 'plays_pub' | 'promo_note_off' | 'likes_off' | 'add_off' | 'games_off' | 'search_off';
type Setting = (site: Site, value: unknown, field: string, fields: FieldsDoc | null) => void;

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
    if (typeof value !== 'string' || !SITE_LANG.test(value)) invalid(field);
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
    if (value !== 'open' && value !== 'members') invalid(field);
    setOrDelete(site, 'gb_mode', value === 'members' ? value : undefined);
  },
  socials(site, value) {
    site.socials = vSocials(value);
  },
  ext: (site, value, _field, fields) => setOrDelete(site, 'ext', mergeExt(site.ext, value, fields, 'site')),
  local: (site, value) => setOrDelete(site, 'local', vLocal(value)),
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

export const settingsRoutes: Route<AdminCall>[] = [
  ['PUT', '/api/admin/site', adminSite],
  ['PUT DELETE', '/api/admin/site/banner', (call) => siteImage(call, 'banner')],
  ['PUT DELETE', '/api/admin/site/profile', (call) => siteImage(call, 'profile')],
  ['PUT', '/api/admin/site/profile/small', smallProfile],
];

/** Changes the settings that are sent and no others, all of them or none. */
export async function adminSite(call: AdminCall): Promise<Response> {
  const body = await readJson(call.request);
  const fields = body['ext'] === undefined ? null : await loadFields(call.env);
  const { value: site, commit } = await mutateOnce(call, ({ site }) => {
    asKnown(site, body);
    const { name, artist_name, artists } = site;
    for (const [field, apply] of Object.entries(SETTINGS)) {
      if (Object.hasOwn(body, field)) apply(site, body[field], field, fields);
    }
    // Only what is new is judged: a name that stands there already stays.
    if (site.name !== name) noFamous([site.name], 'name');
    if (site.artist_name !== artist_name) noFamous([site.artist_name], 'artist_name');
    noFamous(
      site.artists.filter((one) => !artists.includes(one)),
      'artists',
    );
    return site;
  });
  return json({ ok: true, site, ...commit });
}

export async function siteImage(call: AdminCall, which: 'banner' | 'profile'): Promise<Response> {
  const { request, env } = call;
  const note = (picture?: { v: string; w: number; h: number }, color?: string) =>
    mutate(call, ({ site }) => {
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
    await dropFiles(env, which === 'profile' ? [KEY.profile, KEY.profileS] : [KEY.banner]);
    return json({ ok: true, site, ...commit });
  }
  const { bytes, v, w, h } = await readWebp(request, IMAGE_RULES[which]);
  await env.BUCKET.put(KEY[which], bytes, { httpMetadata: { contentType: 'image/webp' } });
  // The small one still shows the last portrait.
  if (which === 'profile') await dropFiles(env, [KEY.profileS]);
  const { value: site, commit } = await note({ v, w, h }, vColor(request.headers.get('x-tvr-color'), true));
  return json({ ok: true, site, ...commit });
}

/** The portrait once more, in the size that visitors see. It follows the large one. */
async function smallProfile({ request, env }: AdminCall): Promise<Response> {
  const { bytes } = await readWebp(request, IMAGE_RULES.profileSm);
  await env.BUCKET.put(KEY.profileS, bytes, { httpMetadata: { contentType: 'image/webp' } });
  return json({ ok: true });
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
