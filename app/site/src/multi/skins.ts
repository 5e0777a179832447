// A new version of the program brings new versions of its gallery skins. Sites keep their own copy of the chosen one, so
// each is given the new text, a few sites with every scheduled run.
import type { Env } from '../common/env.ts';
import { nowIso } from '../common/time.ts';
import { assetText } from '../page/assets.ts';
import { BUILTIN_SKINS, readUi, skinKey, storeSkin, updateUi } from '../page/ui.ts';
import { closedOf } from '../service/close.ts';
import { getJson } from '../store/objects.ts';
import { siteEnv } from './sitebucket.ts';

const STATE = '_skins_gv.json';
/** Raised with the skins of the gallery. */
const GALLERY_V = '2026-11-18-p160';
const GALLERY_SKIN_V = '1.1.0';
const SITES_A_RUN = 5;
const SKIN_ID = /^[a-z0-9-]{1,32}$/;

type Refreshed = { changed: true; skin: string } | { changed: false; reason?: 'closed' | 'not_gallery' | 'same' };

export async function skinRefresh(env: Env, names: string[]): Promise<void> {
  const { data } = await getJson<{ gv?: unknown; done?: unknown }>(env, STATE);
  const done = new Set<unknown>(data?.gv === GALLERY_V && Array.isArray(data.done) ? data.done : []);
  const next = names.filter((name) => !done.has(name)).slice(0, SITES_A_RUN);
  if (next.length === 0) return;
  for (const site of next) {
    await refreshOneSkin(env, site).catch((error) => console.error('skin', site, error));
    done.add(site);
  }
  const state = { gv: GALLERY_V, done: names.filter((name) => done.has(name)) };
  await env.BUCKET.put(STATE, JSON.stringify(state), { httpMetadata: { contentType: 'application/json' } });
}

/** A skin that the artist uploaded stays as it is, also under the name of one from the gallery. */
async function refreshOneSkin(env: Env, site: string): Promise<Refreshed> {
  const senv = siteEnv(env, site, '');
  if (await closedOf(senv)) return { changed: false, reason: 'closed' };
  const { ui } = await readUi(senv);
  const { skin, skins_meta } = ui;
  const isOfGallery = skins_meta[skin]?.source === 'gallery';
  if (!isOfGallery || !SKIN_ID.test(skin) || BUILTIN_SKINS.includes(skin)) return { changed: false };
  const text = await assetText(env, new Request('https://site.test/'), `/_skins/gallery/${skin}.html`);
  if (text === undefined) return { changed: false, reason: 'not_gallery' };
  if ((await (await senv.BUCKET.get(skinKey(skin)))?.text()) === text) return { changed: false, reason: 'same' };
  await storeSkin(senv, skin, text);
  const meta = { version: GALLERY_SKIN_V, source: 'gallery', installed_at: nowIso() };
  await updateUi(senv, null, (now) => ({
    ...now,
    skins_meta: { ...now.skins_meta, [skin]: { ...now.skins_meta[skin], ...meta } },
  })).catch(() => {});
  return { changed: true, skin };
}
