// The site's look: its skin, the skins that the artist stored and the menus, all in one document. Every write counts
// only if nobody else wrote in between.

import { fail, json } from '../common/answers.ts';
import type { Env } from '../common/env.ts';
import { isObject, type JsonObject, parseJson } from '../common/json.ts';
import { RECORD_KEY } from '../common/limits.ts';
import { bumpPageGen } from '../common/memory.ts';
import { KEY } from '../store/objects.ts';
import type { PageMenu } from './pagedata-types.ts';
import { parts } from './pageparts.ts';
import { SKIN_MAX_KB } from './skincheck.ts';
import { dropPage } from './stored.ts';

export const BUILTIN_SKINS: readonly string[] = ['light', 'dark'];
/** The newest form of skins that this site can draw. */
export const SKIN_SPEC = '1.5';
export const MAX_SKINS = 20;
export const MAX_MENUS = 30;
export const MENU_LABEL_MAX = 30;
export const SKIN_NAME = /^[a-z0-9_-]{1,32}$/;
const SKIN_VERSION = /^\d{1,6}(\.\d{1,6}){0,3}$/;

export interface Ui {
  skin: string;
  /** The stored skins, and what is known of those from the gallery. */
  skins: string[];
  menus: PageMenu[];
  skins_meta: Record<string, SkinMeta>;
  /** The skin that was chosen before, or empty. */
  prev_skin: string;
}

export interface SkinMeta extends JsonObject {
  version: string;
  source?: string;
  installed_at?: string;
}

export const skinKey = (name: string) => `skins/${name}.html`;

export async function readUi(env: Env): Promise<{ ui: Ui; raw: JsonObject; etag: string }> {
  const object = await env.BUCKET.get(KEY.ui);
  const stored = object && parseJson(await object.text());
  const raw = isObject(stored) ? stored : {};
  return { ui: normalizeUi(raw), raw, etag: object?.etag ?? '' };
}

export function normalizeUi(stored: unknown): Ui {
  const raw = isObject(stored) ? stored : {};
  const skins = listOf(raw['skins']).filter((name) => isText(name, SKIN_NAME));
  const known = (name: unknown): name is string =>
    typeof name === 'string' && (BUILTIN_SKINS.includes(name) || skins.includes(name));
  const skin = known(raw['skin']) ? raw['skin'] : 'light';
  const before = raw['prev_skin'];
  const meta = isObject(raw['skins_meta']) ? raw['skins_meta'] : {};
  return {
    skin,
    skins,
    menus: listOf(raw['menus'])
      .flatMap((menu) => readMenu(menu) ?? [])
      .slice(0, MAX_MENUS),
    skins_meta: Object.fromEntries(
      skins.flatMap((name) => {
        const entry = Object.hasOwn(meta, name) ? meta[name] : undefined;
        return isObject(entry) && isText(entry['version'], SKIN_VERSION) ? [[name, entry as SkinMeta]] : [];
      }),
    ),
    prev_skin: known(before) && before !== skin ? before : '',
  };
}

export function readMenu(menu: unknown): PageMenu | undefined {
  if (!isObject(menu)) return undefined;
  const { id, main, sub = '', label } = menu;
  if (!isText(id, RECORD_KEY) || !isText(main, RECORD_KEY)) return undefined;
  if (sub !== '' && sub !== null && !isText(sub, RECORD_KEY)) return undefined;
  return { id, label: typeof label === 'string' ? label.slice(0, MENU_LABEL_MAX) : '', main, sub: sub || '' };
}

/**
 * Changes the look. `clientEtag` is the version that the change was made on, where the client says so. The change may
 * refuse by raising an error; whoever was outrun gets a conflict.
 */
export async function updateUi(
  env: Env,
  clientEtag: string | null | undefined,
  change: (ui: Ui) => Ui,
): Promise<{ ui: Ui; etag: string }> {
  const { ui, raw, etag } = await readUi(env);
  if (typeof clientEtag === 'string' && clientEtag !== etag) fail(409, 'err.conflict');
  const next = change(ui);
  const stored = await env.BUCKET.put(KEY.ui, JSON.stringify({ ...raw, ...next }), {
    httpMetadata: { contentType: 'application/json' },
    onlyIf: etag ? { etagMatches: etag } : { etagDoesNotMatch: '*' },
  });
  if (!stored) fail(409, 'err.conflict');
  bumpPageGen();
  return { ui: next, etag: stored.etag };
}

/** What every route of the look answers; `more` holds what a single one adds. */
export function uiResponse(env: Env, ui: Ui, etag: string, more: JsonObject = {}): Response {
  const { skin, skins, menus, skins_meta, prev_skin } = ui;
  return json({
    ok: true,
    etag,
    skin,
    skins,
    builtin_skins: BUILTIN_SKINS,
    menus,
    skins_meta,
    prev_skin,
    gallery: { index_url: parts.skinIndexUrl(env), spec: SKIN_SPEC },
    api_base: (env.TVR_API_BASE ?? '').replace(/\/+$/, ''),
    limits: { skin_kb: SKIN_MAX_KB, menus: MAX_MENUS, menu_label: MENU_LABEL_MAX, skins: MAX_SKINS },
    ...more,
  });
}

/** Another text under the same name leaves the look document as it is, so the drawn page has to go as well. */
export async function storeSkin(env: Env, name: string, skin: string): Promise<void> {
  await env.BUCKET.put(skinKey(name), skin, { httpMetadata: { contentType: 'text/html; charset=utf-8' } });
  await dropPage(env);
}

/** The look with another skin chosen. Choosing the same one again keeps the way back. */
export function choose(ui: Ui, name: string): Ui {
  return name === ui.skin ? ui : { ...ui, skin: name, prev_skin: ui.skin };
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

function isText(value: unknown, form: RegExp): value is string {
  return typeof value === 'string' && form.test(value);
}
