// Likes: remembered in this browser, counted by the Tavrin service and by the site.

import { html, type Markup } from '../../../../common/html.ts';
import type { PageTrack } from '../../../src/page/pagedata-types.ts';
import { fmtCount } from '../shared/formats.ts';
import { icon } from '../shared/icons.ts';
import { type Asking, ask, type Refusal } from '../shared/request.ts';
import { store, stored } from '../shared/store.ts';
import { t } from '../shared/texts.ts';
import { onContentClick, page } from './page.ts';

const LIKES_KEY = 'tvr_likes';
const DEVICE_KEY = 'tvr_dev';
const DEVICE = /^[A-Za-z0-9-]{8,40}$/;
const SONG = /^[a-z0-9_-]{1,64}$/;
const DAY = /^\d{4}-\d{2}-\d{2}$/;
const SERVICE = /^https:\/\/[^\s"'<>]+\/api\/v1\/likes$/;
const SITE_ID = /^s_[a-z0-9]{4,20}$/;
/** Counts from here on need more room. */
const LONG = 1000;
/** A press that is taken back within this time never leaves the browser. */
const SEND_AFTER_MS = 700;

/** The liked songs with the day of the like. */
const liked = new Map<string, string>();
/** The last state sent. One that may have been lost is `undefined`; a song that isn't here was never liked. */
const sent = new Map<string, boolean | undefined>();
/** What the service answered. */
const counted = new Map<string, number>();
const timers = new Map<string, ReturnType<typeof setTimeout>>();

export function setUpLikes(): void {
  for (const [id, day] of Object.entries(readLikes())) {
    if (!SONG.test(id) || typeof day !== 'string' || !DAY.test(day)) continue;
    liked.set(id, day);
    sent.set(id, true);
  }
  onContentClick('[data-like]', (button) => toggleLike(button.dataset['like']!));
}

export function likesOn(): boolean {
  return page.data.site.likes === true;
}

export function likeButton({ id }: PageTrack): Markup | undefined {
  if (!likesOn()) return undefined;
  const { className, label, content } = faceOf(id);
  return html`<button type="button" class="tvr-tool tvr-like ${className}" data-like="${id}" aria-label="${label}">${content}</button>`;
}

/** Shows the state on every like button of the song, the player's included. */
export function paintLike(id: string): void {
  const { className, label, content } = faceOf(id);
  for (const button of document.querySelectorAll<HTMLElement>('.tvr-like')) {
    if (button.dataset['like'] !== id) continue;
    button.classList.toggle('is-on', className !== '');
    button.setAttribute('aria-label', label);
    button.innerHTML = content.text;
  }
}

export function toggleLike(id: string): void {
  const song = page.songs.get(id);
  if (!likesOn() || !song) return;
  if (!liked.delete(id)) liked.set(id, new Date().toISOString().slice(0, 10));
  store(LIKES_KEY, JSON.stringify(Object.fromEntries(liked)));
  paintLike(id);
  clearTimeout(timers.get(id));
  timers.set(
    id,
    setTimeout(() => send(song), SEND_AFTER_MS),
  );
}

function faceOf(id: string): { className: string; label: string; content: Markup } {
  const song = page.songs.get(id);
  const isOn = liked.has(id);
  const count = song ? likeCount(song) : 0;
  const label = t(isOn ? 'like.remove' : 'like.add', { title: song?.title ?? '' });
  return {
    className: isOn ? 'is-on' : '',
    label: count ? `${label} (${fmtCount(count)})` : label,
    content: html`${icon(isOn ? 'heart-fill' : 'heart')}${count !== 0 && html`<span class="tvr-like-n${count >= LONG && ' is-long'}">${fmtCount(count)}</span>`}`,
  };
}

/** The site's counts reach up to a day: likes of this browser from then on are not in them yet. */
function likeCount({ id, lk }: PageTrack): number {
  const fromService = counted.get(id);
  if (fromService !== undefined) return fromService;
  const { lkd } = page.data;
  const day = liked.get(id);
  const isNew = day !== undefined && !(DAY.test(lkd) && day < lkd);
  return Math.max(0, Math.trunc(Number(lk)) || 0) + (isNew ? 1 : 0);
}

function readLikes(): Record<string, unknown> {
  try {
    return JSON.parse(stored(LIKES_KEY) ?? '') ?? {};
  } catch {
    return {};
  }
}

// Sending

function send({ id, add }: PageTrack): void {
  const on = liked.has(id);
  if (on === (sent.has(id) ? sent.get(id) : false)) return;
  sent.set(id, on);
  const { lka, lkl } = page.data;
  const service = lka && SERVICE.test(lka.u) && SITE_ID.test(lka.s) ? lka : undefined;
  if (service && add) void tellService(service.u, service.s, id, on);
  if (lkl === true || (lkl === undefined && !service)) void tellSite(id, on);
}

async function tellService(address: string, site: string, id: string, on: boolean): Promise<void> {
  const { likes } = await tell<{ likes: number }>(id, address, {
    mode: 'cors',
    credentials: 'omit',
    // Any other type would make the browser ask the service first whether it may send.
    headers: { 'content-type': 'text/plain' },
    body: JSON.stringify({ site, key: id, device_id: deviceId(), liked: on }),
  });
  if (typeof likes !== 'number' || sent.get(id) !== on) return;
  counted.set(id, likes);
  paintLike(id);
}

async function tellSite(id: string, on: boolean): Promise<void> {
  await tell(id, '/api/like', { json: { id, on } });
}

/** A like that is refused is refused for good; one that got lost goes out with the next press. */
async function tell<T extends object>(id: string, address: string, what: Asking): Promise<Partial<T>> {
  try {
    return await ask<T>(address, { method: 'POST', keepalive: true, ...what });
  } catch (error) {
    if ((error as Refusal).status === 0) sent.set(id, undefined);
    return {};
  }
}

function deviceId(): string {
  const known = stored(DEVICE_KEY) ?? '';
  if (DEVICE.test(known)) return known;
  const random = Array.from(crypto.getRandomValues(new Uint8Array(10)), (byte) => (byte % 36).toString(36)).join('');
  const made = `p${Date.now().toString(36)}-${random}`;
  store(DEVICE_KEY, made);
  return made;
}
