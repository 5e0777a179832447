// The artist's routes of the site's look: choosing a skin, the menus, own skins, and the stored audio for a listen.

import { fail } from '../common/answers.ts';
import { isObject, type JsonObject, readJson, textUpTo } from '../common/json.ts';
import type { PageMenu } from '../page/pagedata-types.ts';
import { writeSitemap } from '../page/seo.ts';
import { checkSkin, SKIN_MAX_KB } from '../page/skincheck.ts';
import {
  BUILTIN_SKINS,
  choose,
  MAX_MENUS,
  MAX_SKINS,
  MENU_LABEL_MAX,
  readMenu,
  readUi,
  SKIN_NAME,
  skinKey,
  storeSkin,
  type Ui,
  uiResponse,
  updateUi,
} from '../page/ui.ts';
import type { AdminCall, Call, Route } from '../routes.ts';
import { publicOrigin } from '../service/addresses.ts';
import { loadTvr } from '../service/link.ts';
import { loadDb } from '../store/db.ts';
import { dropFiles, KEY } from '../store/objects.ts';

export const lookRoutes: Route<AdminCall>[] = [
  ['GET', '/api/admin/ui', adminGetUi],
  ['PUT', '/api/admin/skin', adminSelectSkin],
  ['PUT', '/api/admin/menus', adminSaveMenus],
  ['PUT', '/api/admin/skins/{name}', adminUploadSkin],
  ['DELETE', '/api/admin/skins/{name}', adminDeleteSkin],
  ['GET', '/api/admin/tracks/{id}/audio', adminPreviewAudio],
];

export async function adminGetUi({ env }: Call): Promise<Response> {
  const { ui, etag } = await readUi(env);
  return uiResponse(env, ui, etag);
}

export async function adminSelectSkin({ request, env }: Call): Promise<Response> {
  const { name, etag } = await bodyOf(request);
  if (typeof name !== 'string') fail(404, 'err.skin.not_found');
  // The name is looked up inside the update, in the state that is about to be changed, so a skin
  // that was deleted after the artist's page had loaded can't be chosen.
  const done = await updateUi(env, etagOf(etag), (ui) => {
    if (!BUILTIN_SKINS.includes(name) && !ui.skins.includes(name)) fail(404, 'err.skin.not_found');
    return choose(ui, name);
  });
  return uiResponse(env, done.ui, done.etag);
}

export async function adminSaveMenus({ request, env, ctx, url }: Call): Promise<Response> {
  const { menus, etag } = await bodyOf(request);
  const clean = vMenus(menus);
  const done = await updateUi(env, etagOf(etag), (ui) => ({ ...ui, menus: clean }));
  const sitemap = async () => {
    const [{ db }, link] = await Promise.all([loadDb(env), loadTvr(env)]);
    await writeSitemap(env, db, publicOrigin(env, link.data, url.origin));
  };
  // The menus are saved by now, so the sitemap is written behind the answer, and a failure there
  // is only logged.
  ctx.waitUntil(sitemap().catch((error) => console.error('The sitemap was not written', error)));
  return uiResponse(env, done.ui, done.etag);
}

export async function adminUploadSkin({ request, env, name }: Call): Promise<Response> {
  if (!SKIN_NAME.test(name)) fail(400, 'err.skin.name_invalid');
  if (BUILTIN_SKINS.includes(name)) fail(400, 'err.skin.builtin');
  // Refuses by the declared length without reading the body. A missing header counts as 0 and
  // passes, so `textUpTo` gets the same limit for the reading itself.
  if (Number(request.headers.get('content-length')) > SKIN_MAX_KB * 1024) {
    fail(413, 'err.skin.too_large', { max_kb: SKIN_MAX_KB });
  }
  const skin =
    (await textUpTo(request, SKIN_MAX_KB * 1024)) ?? fail(422, 'err.skin.too_large', { max_kb: SKIN_MAX_KB });
  const refused = checkSkin(skin);
  if (refused) fail(422, refused.code, refused.params);
  // Runs twice, so it must only compute. A new name goes to the end of the list; a known one keeps
  // its place and is accepted even when the list is full. What `skins_meta` held under the name is
  // dropped, as it belonged to the replaced skin.
  const withSkin = (ui: Ui): Ui => {
    const isNew = !ui.skins.includes(name);
    if (isNew && ui.skins.length >= MAX_SKINS) fail(422, 'err.skin.too_many', { max: MAX_SKINS });
    const { [name]: _gallery, ...skins_meta } = ui.skins_meta;
    return { ...ui, skins: isNew ? [...ui.skins, name] : ui.skins, skins_meta };
  };
  // A trial run whose result is thrown away: a full list refuses the upload before anything is
  // stored. The update below checks again, since the list may have grown in between.
  withSkin((await readUi(env)).ui);
  // The file comes before the entry, so the list doesn't name a new skin that has yet to be
  // stored.
  await storeSkin(env, name, skin);
  const done = await updateUi(env, null, withSkin);
  return uiResponse(env, done.ui, done.etag);
}

export async function adminDeleteSkin({ env, name }: Call): Promise<Response> {
  if (BUILTIN_SKINS.includes(name)) fail(400, 'err.skin.builtin');
  if (!SKIN_NAME.test(name)) fail(404, 'err.skin.not_found');
  const done = await updateUi(env, null, (ui) => {
    const { [name]: _gone, ...skins_meta } = ui.skins_meta;
    const skin = ui.skin === name ? 'light' : ui.skin;
    // The second condition keeps the previous skin from equalling the current one: with `light`
    // before and `neon` now, deleting `neon` makes `light` current, so `prev_skin` becomes empty.
    const prev_skin = ui.prev_skin === name || ui.prev_skin === skin ? '' : ui.prev_skin;
    return { ...ui, skin, skins: ui.skins.filter((other) => other !== name), skins_meta, prev_skin };
  });
  // Only after the update has taken the skin out of use, so a failed update leaves its file in
  // place.
  await dropFiles(env, [skinKey(name)]);
  return uiResponse(env, done.ui, done.etag);
}

/** The song as it is stored, for the artist alone: private ones too, and nothing is counted. */
export async function adminPreviewAudio({ env, id }: Call): Promise<Response> {
  const audio = await env.BUCKET.get(KEY.audio(id));
  if (!audio) fail(404, 'err.track.no_audio');
  return new Response(audio.body, {
    headers: {
      'Content-Type': audio.httpMetadata?.contentType ?? 'audio/mpeg',
      'Content-Length': String(audio.size),
      'Cache-Control': 'no-store',
    },
  });
}

function vMenus(menus: unknown): PageMenu[] {
  if (!Array.isArray(menus)) fail(422, 'err.menu.invalid');
  if (menus.length > MAX_MENUS) fail(422, 'err.menu.too_many', { max: MAX_MENUS });
  const ids = new Set<string>();
  return menus.map((given: unknown) => {
    const menu = readMenu(given);
    // The label is measured as it was sent, not as `readMenu` returns it, so a long one refuses
    // the whole list. A missing label counts as empty; an entry that is no object gives undefined
    // and fails the test for text.
    const label = isObject(given) ? (given['label'] ?? '') : undefined;
    const fits = typeof label === 'string' && label.length <= MENU_LABEL_MAX;
    if (!menu || !fits || ids.has(menu.id)) fail(422, 'err.menu.invalid');
    ids.add(menu.id);
    return menu;
  });
}

/** What is no JSON object holds nothing that a route looks for, and is refused for that. */
async function bodyOf(request: Request): Promise<JsonObject> {
  return readJson(request).catch(() => ({}));
}

function etagOf(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}
