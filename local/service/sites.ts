// The side that artist sites see: they register themselves, announce new catalogs, choose a handle and move to another
// address. Whoever calls proves with the site's secret who they are; addresses are proved by a call to them.
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { SERVICE_ORIGIN } from '../../app/common/service.ts';
import { readCatalog, type SiteCatalog } from './catalog.ts';
import { hostOf } from './handles.ts';
import type { Call, Reply } from './loopback.ts';
import { tintOf } from './pictures.ts';
import type { SiteRecord } from './state.ts';
import { siteStats } from './stats.ts';
import { commandToken, proofOf } from './tokens.ts';
import { fail, invalid, jsonBody, ok, type Routes, tagged, type World } from './world.ts';

/** Long, because these sites are slow only while their computer is busy. */
const CALL_MAX = 60_000;
/** A site closes idle connections, perhaps just when the next request goes out on one. */
const ONCE = { connection: 'close' };
/** A handle can be changed again after 30 days. */
const HANDLE_REST = 30 * 86_400_000;
/**
 * The lookahead limits the whole handle to 3 to 30 characters; the rest allows hyphens only singly
 * and between letters or digits. 'mina-park' passes, while 'mi--na' and '-mina' don't.
 */
const HANDLE = /^(?=.{3,30}$)[a-z0-9]+(?:-[a-z0-9]+)*$/;
const RESERVED = ['www', 'api', 'admin', 'mail', 'static', 'help', 'tavrin', 'klarvik', 'login', 'account'];
const SECRET = /^[0-9a-f]{64}$/;
/** How many prompts a site gives away at once. */
const PROMPTS = 50;
/** How many of a site's pictures are looked at side by side. */
const AT_ONCE = 8;

/**
 * Patterns with a star pass the matched part as `id` to the handler. `owned` turns that into the
 * site record, so the handlers inside it run only for a caller that has the site's secret.
 */
export function siteRoutes(world: World): Routes {
  const { state, store } = world;

  /** Runs the handler when the caller holds the secret of the site that the path names. */
  const owned = (handler: (call: Call, site: SiteRecord) => Reply | Promise<Reply>) => (call: Call, id: string) => {
    const site = known(call, id);
    // `known` gives either a site or a finished refusal, and the field `secret` tells them apart:
    // a site record has it, a reply doesn't.
    return 'secret' in site ? handler(call, site) : site;
  };
  const known = (call: Call, id: unknown): SiteRecord | Reply => {
    const site = state.sites.find((one) => one.id === id);
    if (!site) return fail(404, 'err.site.not_found');
    return isBearer(call, site.secret) ? site : fail(401, 'err.auth.invalid_secret');
  };

  return {
    'POST /api/v1/sites/auto': async (call) => {
      const body = jsonBody(call);
      if (!body) return invalid('body');
      const { url, name, artist_name, contact_email, default_lang, site_secret } = body;
      if (typeof url !== 'string' || !isSiteUrl(url)) return fail(400, 'err.site.url_invalid');
      if (typeof name !== 'string' || typeof artist_name !== 'string') return invalid('name');
      if (typeof contact_email !== 'string') return invalid('contact_email');
      if (typeof default_lang !== 'string' || !default_lang) return invalid('default_lang');
      if (typeof site_secret !== 'string' || !SECRET.test(site_secret)) return invalid('site_secret');
      // The secret is what identifies a site here, not its address. A site that registers again,
      // even from a new address, keeps its id and its song numbers.
      const before = state.sites.find((one) => one.secret === site_secret);
      if (before?.suspended) return fail(403, 'err.site.suspended');
      // Nothing is stored before the address has proved the secret. The lookup below is made
      // afresh because other requests can run during this wait.
      const refusal = await visit(url, site_secret);
      if (refusal) return refusal;
      const facts = { url, name, artist: artist_name, email: contact_email, lang: default_lang };
      // The site may have been looked for twice while its address was being checked.
      const site = state.sites.find((one) => one.secret === site_secret) ?? newSite(world, site_secret);
      Object.assign(site, facts);
      // An address that now proves another secret has been set up anew: the old site is gone.
      state.sites = state.sites.filter((one) => one === site || one.url !== url);
      // A site found by its secret is still in the list after the filter and must not be added
      // twice.
      if (!state.sites.includes(site)) state.sites.push(site);
      store.save();
      return ok({ site_id: site.id });
    },

    'POST /api/v1/ping': (call) => {
      const site = known(call, jsonBody(call)?.['site_id']);
      if (!('secret' in site)) return site;
      if (site.suspended) return fail(403, 'err.site.suspended');
      // The answer doesn't wait for the fetch. `gather` notes failures in `world.refused`, so the
      // caller isn't told of them here.
      void world.gather(site);
      return ok();
    },

    'GET /api/v1/sites/*/handle': owned((call, site) => {
      const wish = call.query['h'];
      if (wish === undefined) return ok(handleOf(site));
      const handle = wish.trim().toLowerCase();
      // The site's own handle counts as not free here, with the reason `handle.err.mine`.
      const code = whyNot(world, handle, site.handle);
      return ok({ ...handleOf(site), check: { handle, free: !code, code } });
    }),

    'POST /api/v1/sites/*/handle': owned((call, site) => {
      const wish = jsonBody(call)?.['handle'];
      if (typeof wish !== 'string') return invalid('handle');
      const handle = wish.trim().toLowerCase();
      const code = whyNot(world, handle, site.handle);
      // A malformed wish is the caller's error and gets 400; one that is mine, reserved or taken
      // conflicts with what exists and gets 409.
      if (code) return fail(code === 'handle.err.format' ? 400 : 409, code);
      const next = nextChange(site);
      if (next) return fail(429, 'err.rate_limited', { next_change: next });
      // Only a change starts the 30 days. With the first handle `site.handle` is still empty, so
      // `handleAt` stays unset and one correction is possible at once.
      if (site.handle) site.handleAt = Date.now();
      site.handle = handle;
      store.save();
      return ok(handleOf(site));
    }),

    'POST /api/v1/sites/*/owner-verify': owned((call, site) => {
      const body = jsonBody(call);
      if (!body) return invalid('body');
      // Only the site's address is lowered here, so members' addresses have to be stored in lower
      // case to be found.
      const member = state.members.find((one) => one.email === site.email.toLowerCase());
      if (!member) return ok({ member: false });
      const sent = body['send'] === true ? { sent: !member.verified } : {};
      return ok({ member: true, verified: member.verified, email: member.email, ...sent });
    }),

    'POST /api/v1/sites/*/url': owned(async (call, site) => {
      const url = jsonBody(call)?.['url'];
      if (typeof url !== 'string' || !isSiteUrl(url)) return fail(400, 'err.site.url_invalid');
      // This comes before the search for other sites, which would otherwise find this site itself
      // and answer that the address is taken.
      if (url === site.url) return ok({ changed: false });
      if (state.sites.some((one) => one.url === url)) return fail(409, 'err.site.url_taken');
      const refusal = await visit(url, site.secret);
      if (refusal) return refusal;
      site.url = url;
      store.save();
      return ok({ changed: true });
    }),

    'GET /api/v1/sites/*/stats': owned((call, site) => {
      // An empty `days` becomes 0 and a word becomes NaN; the test below turns both away, as it
      // does 1.5.
      const days = Number(call.query['days'] ?? 90);
      return Number.isInteger(days) && days > 0 ? tagged(call, siteStats(world, site, days)) : invalid('days');
    }),

    'POST /api/v1/sites/*/close': owned((call, site) => {
      if (!jsonBody(call)) return invalid('body');
      // The record is removed altogether, so registering later with the same secret makes a new
      // site with a new id.
      state.sites = state.sites.filter((one) => one !== site);
      store.save();
      world.published.renew();
      return ok();
    }),
  };
}

/** Sends a signed command to a site. */
export async function command(site: SiteRecord, action: string, fields?: object) {
  // 'delete' goes to the path of 'close', but the signed token still names 'delete', so the site
  // can tell the two apart.
  const answer = await fetch(`${site.url}/api/tvr/${action === 'delete' ? 'close' : action}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...ONCE },
    body: JSON.stringify({ token: commandToken(site, action, fields) }),
    signal: AbortSignal.timeout(CALL_MAX),
  });
  // An answer that isn't JSON gives `json` as undefined and keeps its status; a failed connection
  // or a timeout rejects instead.
  return { status: answer.status, json: (await answer.json().catch(() => undefined)) as unknown };
}

/** Fetches catalogs, one at a time for each site; a ping during a fetch makes one more follow. */
export function gatherer(world: () => World) {
  const running = new Map<SiteRecord, { done: Promise<void>; again: boolean }>();
  const gather = (site: SiteRecord): Promise<void> => {
    const job = running.get(site);
    // However many pings come during a fetch, they set the same flag and cause one more round.
    // Their callers get the promise of the whole job, which ends after that round.
    if (job) {
      job.again = true;
      return job.done;
    }
    const next = { done: Promise.resolve(), again: true };
    next.done = (async () => {
      while (next.again) {
        // The flag is cleared before the fetch and not after it, or a ping that came meanwhile
        // would be lost.
        next.again = false;
        // A rejection becomes a reason like any other, so `done` doesn't reject and the loop goes
        // on to a waiting round.
        const reason = await fetchCatalog(world(), site).catch((error: Error) => error.message);
        if (reason) world().refused.push({ site: site.id, reason });
      }
      // No `await` lies between the last look at `again` and this line, so no ping can slip in and
      // set the flag of a job that has already ended.
      running.delete(site);
    })();
    running.set(site, next);
    return next.done;
  };
  const gathered = async () => {
    // New jobs may start while the present ones are awaited, so the map is looked at again until
    // it is empty.
    while (running.size) await Promise.all([...running.values()].map((job) => job.done));
  };
  return { gather, gathered };
}

async function fetchCatalog(world: World, site: SiteRecord): Promise<string | undefined> {
  // The tag is sent only while a catalog is held; otherwise a 304 would leave the site without
  // songs.
  const answer = await fetch(`${site.url}/.well-known/tavrin/catalog.json`, {
    headers: { accept: 'application/json', ...ONCE, ...(site.tag && site.catalog && { 'if-none-match': site.tag }) },
    signal: AbortSignal.timeout(CALL_MAX),
  });
  if (answer.status === 304) return undefined;
  // The closed state is saved and published at once. The run then goes on to the next test and
  // returns `http 410`, so the closing is noted among the refusals too.
  if (answer.status === 410) {
    site.suspended = true;
    world.store.save();
    world.published.renew();
  }
  if (answer.status !== 200) return `http ${answer.status}`;
  const catalog = readCatalog(await answer.json(), site);
  // `readCatalog` returns a string as the reason for a refusal. Up to here the site is untouched,
  // so it keeps its former songs.
  if (typeof catalog === 'string') return catalog;
  // Only ids not seen before take a new number. Numbers of songs that left the catalog stay in the
  // map, so a song that comes back has its old one.
  for (const track of catalog.tracks) site.tracks[track.id] ??= world.store.next();
  for (const album of catalog.albums) site.albums[album.id] ??= world.store.next();
  await fetchPrompts(world, site, catalog);
  await fetchTints(world, site, catalog);
  Object.assign(site, { name: catalog.site.name, artist: catalog.site.artist_name });
  // Catalog and tag are set together and after the calls above. If one of those rejects, the old
  // tag stays, and the next ping gets the new catalog again instead of a 304.
  site.catalog = catalog;
  site.tag = answer.headers.get('etag') ?? undefined;
  world.store.save();
  world.published.renew();
  return undefined;
}

/** The site's public prompts, when their version is new. */
async function fetchPrompts(world: World, site: SiteRecord, catalog: SiteCatalog): Promise<void> {
  const version = catalog.site.prompts_v;
  if (version === site.promptsVersion) return;
  const prompts: Record<string, string> = {};
  const read = async (fields?: object) => {
    const { status, json } = await command(site, 'prompts', fields);
    if (status === 200) return json as { index?: Record<string, string>; items?: Record<string, string> };
    world.refused.push({ site: site.id, reason: `prompts: http ${status}` });
    return undefined;
  };
  // Without a version the site has no public prompts any more: no request is made and the stored
  // ones are emptied below.
  if (version) {
    const keys = Object.keys((await read())?.index ?? {});
    // Returning here leaves the old prompts and the old version in place, so the next catalog read
    // asks again.
    if (!keys.length) return;
    // 120 keys are fetched in parts of 50, 50 and 20, one after the other.
    for (let at = 0; at < keys.length; at += PROMPTS) {
      const part = await read({ t: keys.slice(at, at + PROMPTS) });
      Object.assign(prompts, part?.items);
    }
  }
  site.prompts = prompts;
  site.promptsVersion = version;
}

/** The colours of new pictures. A picture that can't be read has none. */
async function fetchTints(world: World, site: SiteRecord, catalog: SiteCatalog): Promise<void> {
  const pictures = [
    catalog.site.profile_url,
    ...catalog.tracks.map((track) => track.thumb_url),
    ...catalog.albums.map((album) => album.cover_url),
  ];
  // Addresses are taken once each, and missing ones and those with a known colour are left out. A
  // picture that gave no colour isn't stored, so it is tried again with the next catalog.
  const fresh = [...new Set(pictures)].filter((address): address is string => !!address && !site.tints[address]);
  for (let at = 0; at < fresh.length; at += AT_ONCE) {
    const part = fresh.slice(at, at + AT_ONCE);
    // Pictures at the service's public origin are fetched from `world.home` instead, while the
    // colour is stored under the address as the catalog has it.
    const tints = await Promise.all(part.map((address) => tintOf(address.replace(SERVICE_ORIGIN, world.home))));
    part.forEach((address, i) => {
      if (tints[i]) site.tints[address] = tints[i];
    });
  }
}

function newSite(world: World, secret: string): SiteRecord {
  // Four random bytes give 8 hex digits behind `s_`.
  const id = `s_${randomBytes(4).toString('hex')}`;
  const facts = { url: '', name: '', artist: '', email: '', lang: '', since: Date.now() };
  return { id, number: world.store.next(), secret, ...facts, tracks: {}, albums: {}, prompts: {}, tints: {} };
}

/** Asks the address for the proof that the site with this secret answers there; nothing when it does. */
async function visit(url: string, secret: string): Promise<Reply | undefined> {
  // The challenge is new for each visit, so a proof from an earlier one doesn't fit.
  const challenge = randomBytes(16).toString('hex');
  const answer = await fetch(`${url}/.well-known/tavrin/verify?c=${challenge}`, {
    redirect: 'manual',
    headers: { accept: 'application/json', ...ONCE },
    signal: AbortSignal.timeout(CALL_MAX),
  }).catch(() => undefined);
  if (!answer) return fail(422, 'err.site.offline');
  const body = (await answer.json().catch(() => undefined)) as { proof?: unknown } | undefined;
  // Redirects aren't followed, so an address that only forwards to the site fails on its status
  // even if the target would prove the secret.
  const proved = answer.status === 200 && body?.proof === proofOf(secret, challenge);
  return proved ? undefined : fail(422, 'err.site.verify_failed', { status: answer.status });
}

/** An origin, or the address of one of several sites under it. */
function isSiteUrl(url: string): boolean {
  const at = URL.canParse(url) ? new URL(url) : undefined;
  if (!at || !/^https?:$/.test(at.protocol)) return false;
  if (at.protocol === 'http:' && !['127.0.0.1', 'localhost'].includes(at.hostname)) return false;
  // The text must equal its parsed form, because paths are appended to it as it stands. A bare
  // origin passes, and so does one followed by /s/mina; a trailing slash, a query or a user name
  // fails.
  return url === at.origin || (url === at.origin + at.pathname && /^\/s\/[a-z0-9-]+$/.test(at.pathname));
}

function handleOf(site: SiteRecord) {
  const { handle } = site;
  const url = handle ? `https://${hostOf(handle)}` : '';
  return { handle: handle ?? null, url, live: !!handle, next_change: nextChange(site) };
}

function nextChange(site: SiteRecord): string | null {
  // Without `handleAt` the sum is 30 days after the start of 1970, long past, so there is nothing
  // to wait for.
  const next = (site.handleAt ?? 0) + HANDLE_REST;
  return next > Date.now() ? new Date(next).toISOString() : null;
}

/** Why nobody else than its owner can have the handle; nothing when it is free. */
export function whyNot({ state }: World, handle: string, own: string | undefined): string | null {
  if (!HANDLE.test(handle)) return 'handle.err.format';
  if (own === handle) return 'handle.err.mine';
  if (RESERVED.includes(handle)) return 'handle.err.reserved';
  // Sites and members share one set of handles, so a member's handle is taken for a site as well.
  return [...state.sites, ...state.members].some((one) => one.handle === handle) ? 'handle.err.taken' : null;
}

function isBearer(call: Call, secret: string): boolean {
  const given = Buffer.from(call.headers['authorization'] ?? '');
  const right = Buffer.from(`Bearer ${secret}`);
  // `timingSafeEqual` throws when the lengths differ, so they are compared first.
  return given.length === right.length && timingSafeEqual(given, right);
}
