// Deleting a site. It leaves the registry at once; telling the service and removing its files follow, and the scheduled run
// finishes what the request could not. The last site of a deployment keeps its files.

import { fail } from '../common/answers.ts';
import type { Env } from '../common/env.ts';
import type { JsonObject } from '../common/json.ts';
import { nowIso } from '../common/time.ts';
import { callService, refusal } from '../service/call.ts';
import { writeSongList } from '../service/close.ts';
import { loadTvr, updateTvr } from '../service/link.ts';
import { loadDb } from '../store/db.ts';
import { KEY } from '../store/objects.ts';
import {
  editReg,
  type GoneEntry,
  goneNames,
  isSiteName,
  loadReg,
  type Registry,
  siteOf,
  sitesByAge,
  TITLE_MAX,
} from './registry.ts';
import { siteEnv, sitePrefix, todoKey } from './sitebucket.ts';

/** Pages of a thousand keys that are removed with the request, and by one scheduled run. */
const PAGES_NOW = 8;
const PAGES_CRON = 4;
const ENTRIES_A_RUN = 5;
const CLOSE_MS = 8000;
const MINUTE = 60_000;
/** How long the service is left alone after so many attempts to tell it. */
const CLOSE_GAP = [0, 0, 15 * MINUTE, 60 * MINUTE];
const CLOSE_GIVE_UP = 24 * 60 * MINUTE;

interface Deletion extends JsonObject {
  ok: true;
  deleted: string;
  title: string;
  last: boolean;
  tracks: number;
  files: 'kept' | 'deleted';
  next: { name: string; title: string } | null;
}

export async function deleteChannel(
  env: Env,
  ctx: ExecutionContext,
  body: JsonObject,
  origin: string,
): Promise<Deletion> {
  const { site, confirm } = body;
  const entry = isSiteName(site) && siteOf((await loadReg(env, true)).data, site);
  if (!isSiteName(site) || !entry) fail(404, 'err.not_found');
  const senv = siteEnv(env, site, `${origin}/s/${site}`);
  const { db } = await loadDb(senv);
  const title = String(db.site.name || entry.title || site).trim();
  if (![title, site].includes(String(confirm ?? '').trim())) {
    fail(422, 'err.nbl.confirm_name', { name: title, field: 'confirm' });
  }

  const data = await editReg(env, (now) => {
    if (!siteOf(now, site)) return false;
    delete now.sites[site];
    const files = Object.keys(now.sites).length > 0 ? 'purge' : 'keep';
    const gone = {
      at: nowIso(),
      title: title.slice(0, TITLE_MAX),
      files,
      close: 'pending',
      tries: 0,
      next: 0,
    } as const;
    now.gone = { ...goneNames(now), [site]: gone };
    return true;
  });
  await env.BUCKET.delete(todoKey(site)).catch(() => {});
  const last = goneNames(data)[site]?.files === 'keep';
  const isKept = last && (await keepFiles(senv).then(() => true, logged('ch-del')));
  ctx.waitUntil(follow(env, site, PAGES_NOW, isKept).catch(logged('ch-del')));
  const [next] = sitesByAge(data);
  return {
    ok: true,
    deleted: site,
    title,
    last,
    tracks: Object.keys(db.tracks).length,
    files: last ? 'kept' : 'deleted',
    next: next ? { name: next, title: data.sites[next]!.title || next } : null,
  };
}

/** Goes on with deletions that are not finished. */
export async function cronGone(env: Env, data: Registry): Promise<void> {
  const due = Object.entries(goneNames(data)).filter(([, entry]) => isCloseDue(entry) || !entry.purged);
  for (const [site] of due.slice(0, ENTRIES_A_RUN)) await follow(env, site, PAGES_CRON).catch(logged('ch-del'));
}

const isCloseDue = ({ close, next }: GoneEntry) => close === 'pending' && Date.now() >= next;

/** Everything that a deletion still lacks, as far as it can be done now. */
async function follow(env: Env, site: string, pages: number, isKept = false): Promise<void> {
  const entry = goneNames((await loadReg(env, true)).data)[site];
  if (!entry) return;
  const senv = siteEnv(env, site, '');
  const isAttempt = isCloseDue(entry);
  let { close } = entry;
  if (isAttempt) {
    const isTooLate = Date.now() - Date.parse(entry.at) > CLOSE_GIVE_UP;
    const said = isTooLate ? 'gave_up' : await sendClose(senv);
    close = said === 'retry' ? 'pending' : said;
  }
  let isDone = Boolean(entry.purged) || isKept;
  if (!isDone && entry.files === 'keep') isDone = await keepFiles(senv).then(() => true);
  // The service is told with the secret of the link, so that stays until it has heard.
  if (!isDone) isDone = await purge(env, site, pages, close === 'pending');
  await editReg(env, (now) => {
    const stored = goneNames(now)[site];
    if (!stored) return false;
    if (isAttempt && (close === 'pending' || stored.tries === 0)) {
      stored.tries++;
      stored.next = Date.now() + CLOSE_GAP[Math.min(stored.tries, CLOSE_GAP.length - 1)]!;
    }
    stored.close = close;
    if (isDone) stored.purged ??= nowIso();
    return true;
  });
}

/** Tells the service that the site is gone. */
async function sendClose(senv: Env): Promise<'done' | 'retry' | 'gave_up'> {
  const { data } = await loadTvr(senv, true);
  if (!data?.site_id) return 'done';
  const answer = await callService(senv, 'POST', `/sites/${encodeURIComponent(data.site_id)}/close`, {
    secret: data.site_secret,
    timeout: CLOSE_MS,
    body: { reason: 'deleted' },
  });
  if (!answer || answer.status === 429 || answer.status >= 500) return 'retry';
  // An attempt whose answer got lost has done it already.
  const isKnown = refusal(answer).code !== 'err.site.not_found';
  return answer.status < 300 || !isKnown ? 'done' : 'gave_up';
}

/** Removes the site's objects, so many pages of them, and says whether none is left. */
async function purge(env: Env, site: string, pages: number, keepLink: boolean): Promise<boolean> {
  const prefix = sitePrefix(site);
  let cursor: string | undefined;
  for (let page = 0; page < pages; page++) {
    const found = await env.BUCKET.list({ prefix, cursor });
    const keys = found.objects.map(({ key }) => key).filter((key) => !keepLink || key !== prefix + KEY.tvr);
    if (keys.length > 0) await env.BUCKET.delete(keys);
    if (!found.truncated) return !keepLink;
    cursor = found.cursor;
  }
  return false;
}

/** The artist keeps everything of his last site, with a list that says which song is in which file. */
async function keepFiles(senv: Env): Promise<void> {
  const note = 'Tavrin: this channel was deleted. Music files (audio/…) and images were kept.';
  await writeSongList(senv, note, true);
  const { data } = await loadTvr(senv, true);
  if (data && !data.closed) await updateTvr(senv, { closed: { at: nowIso(), mode: 'close' } });
}

const logged = (what: string) => (error: unknown) => {
  console.error(what, error);
  return false;
};
