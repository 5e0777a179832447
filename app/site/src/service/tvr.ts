// The site's link to the Tavrin service. A site joins by itself: it makes a secret, registers its address (the service
// calls back meanwhile and asks for a proof made with that secret), keeps the id it is given, and from then on tells
// the service whenever its catalog has changed. Nothing here lets a visitor's request fail because of the service.
import {
  apiBase,
  bumpPageGen,
  type Env,
  fail,
  getJson,
  hmacHex,
  isObject,
  type JsonObject,
  json,
  KEY,
  nowIso,
  parseJson,
  randomHex,
  readJson,
  safeEqual,
  siteBox,
  sleep,
} from '../common.ts';

const MEMO_MS = 30_000;
const RETRY_MS = 10 * 60_000;
const TRIES_A_DAY = 20;
/** Refusals that no later attempt can change. */
const PERMANENT = ['err.site.suspended', 'err.site.url_invalid'];
/** A registration that has not ended after this long was cut off by the platform. */
const FLIGHT_MS = 60_000;
const PING_AGAIN_MS = 10_000;
const PING_PENDING_MS = 40_000;
const COMMAND_SECONDS = 3600;
const ANSWER_MAX = 64 * 1024;
const OWNER_OK = 'meta/owner_ok';

const SITE_ID = /^[A-Za-z0-9_-]{1,64}$/;
const CHALLENGE = /^[A-Za-z0-9_-]{8,128}$/;
const SUB_HOST = /^(?=.{4,253}$)([a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?\.)+[a-z]{2,63}$/;
const PLATFORM_HOST = /\.workers\.dev$/i;
const WORKER_HOST = /^([a-z0-9][a-z0-9-]{0,62})\.[a-z0-9-]+\.workers\.dev$/i;

/** What `meta/tvr.json` holds. The secret never leaves the site except to the service itself. */
export type TvrRecord = {
  v: 1;
  site_secret: string;
  site_id: string | null;
  origin: string | null;
  status: 'none' | 'pending' | 'ok' | 'fail' | 'stopped';
  error: LinkError | null;
  /** Registration attempts on `day` (UTC). */
  tries: number;
  day: string;
  created_at: string;
  last_try_at?: string;
  next_try_at?: string | null;
  ok_at?: string;
  contact_email?: string;
  /** The sub-domain that the service gives the site. */
  sub?: { host: string; live: boolean; at: string };
  /** Sub-domain name asked for before the site was registered. */
  want_handle?: string;
  want_handle_err?: { handle: string; code: string; at: string };
  domain?: string | null;
  domain_at?: string | null;
  domain_from?: string | null;
  closed?: { at: string; mode: 'close' | 'delete' };
};
export type LinkError = { code: string; params: JsonObject };
export type TvrMemo = { at: number; data: TvrRecord | null; etag: string | null };
export type Credentials = { site_id: string | null; secret: string | null; source: 'env' | 'auto' };
export type RegisterInfo = {
  origin: string;
  name: string;
  artist_name: string;
  contact_email: string;
  default_lang: string;
};
export type RegisterResult =
  | { ok: true; site_id: string; skipped?: undefined }
  | { ok: boolean; skipped: true; site_id: string | null }
  | { ok: false; error: LinkError; skipped?: undefined };
export type LinkStatus = {
  state: TvrRecord['status'];
  source: 'env' | 'auto';
  site_id?: string | null;
  error?: LinkError | null;
  next_try_at?: string | null;
  last_try_at?: string | null;
};
export type DomainSummary = {
  origin: string;
  public: string;
  domain: string | null;
  domain_at: string | null;
  from_env: boolean;
  workers_dev: boolean;
  worker: string | null;
};
/** The service's answer about the site's sub-domain. */
export type HandleAnswer = { ok?: unknown; url?: unknown; live?: unknown };
export type SubResult = { changed: boolean; tvr: TvrRecord | null };
export type OwnerCheck = { ok: true } | { ok: false; need: true; email: string; sent?: boolean };

type Flight = { since: number; result?: RegisterResult };
type LinkBox = { memo?: TvrMemo; flight?: Flight };

const linkBox = (env: Env) => siteBox<LinkBox>(env, 'tvr', () => ({}));

// The record

/** The link record, from memory when it was read in the last 30 seconds and `fresh` is not asked for. */
export async function loadTvr(env: Env, fresh = false): Promise<TvrMemo> {
  const box = linkBox(env);
  const before = box.memo;
  if (!fresh && before && Date.now() - before.at < MEMO_MS) return before;
  const { data, etag } = await getJson<TvrRecord>(env, KEY.tvr);
  const memo = { at: Date.now(), data: data?.site_secret ? data : null, etag };
  // What was saved while we read is newer than what we read.
  if (box.memo === before) box.memo = memo;
  return memo;
}

/** Changes the given members and no others, whoever else writes at the same time. A member set to undefined goes. */
export async function updateTvr(env: Env, patch: Partial<TvrRecord>): Promise<TvrRecord | null> {
  for (let left = 5; ; left--) {
    const { data, etag } = await loadTvr(env, true);
    if (!data || !etag) return null;
    const merged = { ...data, ...patch };
    if (await store(env, merged, left > 0 ? { etagMatches: etag } : undefined)) return merged;
  }
}

/** The record, made when there is none. Whoever comes first makes the secret; all others get that one. */
export async function ensureTvr(env: Env, origin: string | null): Promise<TvrRecord> {
  const { data, etag } = await loadTvr(env, true);
  if (data) {
    if (data.origin || !origin) return data;
    return (await updateTvr(env, { origin })) ?? data;
  }
  const record: TvrRecord = {
    v: 1,
    site_secret: randomHex(32),
    site_id: null,
    origin: origin || null,
    status: 'none',
    error: null,
    tries: 0,
    day: '',
    created_at: nowIso(),
  };
  // An object without a secret is no record and gives way to one.
  if (await store(env, record, etag ? { etagMatches: etag } : { etagDoesNotMatch: '*' })) return record;
  return (await loadTvr(env, true)).data ?? record;
}

async function store(env: Env, data: TvrRecord, onlyIf?: R2Conditional): Promise<boolean> {
  const put = await env.BUCKET.put(KEY.tvr, JSON.stringify(data), {
    httpMetadata: { contentType: 'application/json' },
    onlyIf,
  });
  if (put) linkBox(env).memo = { at: Date.now(), data, etag: put.etag };
  return put !== null;
}

/** The site id and secret that count: those of the deployment's settings, else the record's. */
export function effective(env: Env, record: TvrRecord | null): Credentials {
  if (env.TVR_SITE_ID && env.TVR_SITE_SECRET) {
    return { site_id: env.TVR_SITE_ID, secret: env.TVR_SITE_SECRET, source: 'env' };
  }
  return { site_id: record?.site_id ?? null, secret: record?.site_secret ?? null, source: 'auto' };
}

// What the artist sees of it

export function statusOf(env: Env, record: TvrRecord | null): LinkStatus {
  const { site_id, source } = effective(env, record);
  if (source === 'env') return { state: 'ok', source, site_id };
  if (!record) return { state: 'none', source };
  const status = record.status || 'none';
  return {
    state: status,
    source,
    site_id,
    error: record.error ?? null,
    next_try_at: status === 'fail' ? (record.next_try_at ?? null) : null,
    last_try_at: record.last_try_at ?? null,
  };
}

export function domainOf(env: Env, record: TvrRecord | null, requestOrigin: string): DomainSummary {
  const origin = bare(env.SITE_URL || record?.origin || requestOrigin);
  return {
    origin,
    public: publicOrigin(env, record, requestOrigin),
    domain: record?.domain ?? null,
    domain_at: record?.domain_at ?? null,
    from_env: Boolean(env.SITE_URL),
    workers_dev: PLATFORM_HOST.test(addressOf(origin)?.hostname ?? ''),
    worker: workerName(origin, record?.domain_from, requestOrigin),
  };
}

// Addresses of the site

/** The address that the site goes by: the configured one, else the registered one, else that of the request. */
export async function originOf(env: Env, url: URL): Promise<string> {
  if (env.SITE_URL) return bare(env.SITE_URL);
  const { data } = await loadTvr(env);
  return bare(data?.origin || url.origin);
}

/** Whether an address is the free one that every Worker gets. */
export function isPlatformOrigin(env: Env, origin: string): boolean {
  const url = addressOf(origin);
  if (!url) return false;
  return PLATFORM_HOST.test(url.hostname) || (!!env.TVR_DEV_OLD_HOST && env.TVR_DEV_OLD_HOST === url.host);
}

export function subOrigin(record: TvrRecord | null): string {
  const sub = record?.sub;
  return sub?.live && SUB_HOST.test(sub.host) ? `https://${sub.host}` : '';
}

/** The address to show the world: an own domain first, then the service's sub-domain, then the free Worker address. */
export function publicOrigin(env: Env, record: TvrRecord | null, fallback: string): string {
  const own = bare(record?.origin ?? '');
  const first = bare(env.SITE_URL || own || fallback);
  if (!isPlatformOrigin(env, first)) return first;
  if (own && !isPlatformOrigin(env, own)) return own;
  return subOrigin(record) || first;
}

/** The Worker's name in the artist's account, read from the first free Worker address among the given ones. */
export function workerName(...origins: (string | null | undefined)[]): string | null {
  for (const origin of origins) {
    const name = WORKER_HOST.exec(addressOf(origin ?? '')?.hostname ?? '')?.[1];
    if (name) return name.toLowerCase();
  }
  return null;
}

const bare = (origin: string) => origin.replace(/\/+$/, '');

function addressOf(text: string): URL | null {
  return URL.canParse(text) ? new URL(text) : null;
}

// Registration

export function needsRegister(env: Env, record: TvrRecord | null, force = false): boolean {
  if (effective(env, record).source === 'env') return false;
  if (!record) return true;
  if (record.site_id && record.status === 'ok') return false;
  if (force) return true;
  if (record.status === 'stopped') return false;
  if (record.next_try_at && Date.parse(record.next_try_at) > Date.now()) return false;
  return record.day !== today() || record.tries < TRIES_A_DAY;
}

/** Registers the site unless that is done already. Everybody who asks while an attempt runs gets its result. */
export async function register(env: Env, info: RegisterInfo, force = false): Promise<RegisterResult> {
  const box = linkBox(env);
  // The platform ends a request that only waits for the work of another one, so each waits with a timer of its own.
  while (box.flight && Date.now() - box.flight.since < FLIGHT_MS) {
    const running = box.flight;
    await sleep(100);
    if (running.result) return running.result;
  }
  const flight: Flight = { since: Date.now() };
  box.flight = flight;
  try {
    flight.result = await doRegister(env, info, force);
    return flight.result;
  } finally {
    if (box.flight === flight) delete box.flight;
  }
}

async function doRegister(env: Env, info: RegisterInfo, force: boolean): Promise<RegisterResult> {
  const record = await ensureTvr(env, info.origin);
  if (!needsRegister(env, record, force)) {
    const { state, site_id } = statusOf(env, record);
    return { ok: state === 'ok', skipped: true, site_id: site_id ?? null };
  }

  const day = today();
  const url = info.origin || record.origin;
  const contact_email = info.contact_email || record.contact_email;
  // Written before the call, so that an attempt which is cut off leaves a retry behind.
  const next = inRetryTime();
  await updateTvr(env, {
    day,
    tries: (record.day === day ? record.tries : 0) + 1,
    origin: url,
    contact_email,
    status: 'pending',
    error: null,
    last_try_at: nowIso(),
    next_try_at: next,
  });
  await markRegister(env, next);

  const answer = await callService(env, 'POST', '/sites/auto', {
    timeout: 20_000,
    body: {
      url,
      name: info.name,
      artist_name: info.artist_name,
      contact_email: contact_email ?? '',
      default_lang: info.default_lang,
      site_secret: record.site_secret,
    },
  });
  const site_id = answer?.data?.site_id;
  if (answer?.ok && typeof site_id === 'string' && SITE_ID.test(site_id)) {
    await updateTvr(env, { site_id, status: 'ok', error: null, next_try_at: null, ok_at: nowIso() });
    await env.BUCKET.delete(KEY.todoRegister);
    await renewPage(env);
    return { ok: true, site_id };
  }

  const error = registerError(answer);
  if (PERMANENT.includes(error.code)) {
    await updateTvr(env, { status: 'stopped', error, next_try_at: null });
    await env.BUCKET.delete(KEY.todoRegister);
  } else {
    const again = inRetryTime();
    await updateTvr(env, { status: 'fail', error, next_try_at: again });
    await markRegister(env, again);
  }
  return { ok: false, error };
}

function registerError(answer: ServiceAnswer | null): LinkError {
  if (!answer) return { code: 'err.tvr.unreachable', params: {} };
  const { code, params } = refusal(answer);
  return {
    code: code || (answer.status === 404 ? 'err.tvr.not_ready' : 'err.tvr.http'),
    params: params ?? { status: answer.status },
  };
}

/** Registers again as soon as the scheduled work runs: the service no longer knows this site. */
export async function markReRegister(env: Env, code: string): Promise<void> {
  const { data } = await loadTvr(env, true);
  if (!data || effective(env, data).source === 'env') return;
  const next = nowIso();
  await updateTvr(env, { status: 'fail', error: { code, params: {} }, next_try_at: next });
  await markRegister(env, next);
}

async function markRegister(env: Env, next: string): Promise<void> {
  await env.BUCKET.put(KEY.todoRegister, '', { customMetadata: { next } });
}

const today = () => nowIso().slice(0, 10);
const inRetryTime = () => new Date(Date.now() + RETRY_MS).toISOString();

/** Proves to the service that this address belongs to the secret it was sent. */
export async function serveVerify(env: Env, url: URL): Promise<Response> {
  const challenge = url.searchParams.get('c');
  const able = (link: Credentials) => link.secret && (challenge !== null || link.site_id);
  let link = effective(env, (await loadTvr(env)).data);
  // The service asks right after the secret was made, when this instance may still remember that there was none.
  if (!able(link)) link = effective(env, (await loadTvr(env, true)).data);
  if (!link.secret) fail(503, 'err.site.not_configured');
  if (challenge !== null && !CHALLENGE.test(challenge)) fail(400, 'err.request.invalid', { field: 'c' });
  const message = challenge ?? link.site_id ?? fail(503, 'err.site.not_configured');
  return json({ site_id: link.site_id, proof: await hmacHex(link.secret, `verify:${message}`) });
}

// Telling the service about a changed catalog

/** Sends the ping after the answer; a ping that fails twice is left to the scheduled work. */
export async function schedulePing(env: Env, ctx: ExecutionContext): Promise<'skipped' | 'sending'> {
  const { site_id, secret } = effective(env, (await loadTvr(env)).data);
  if (!site_id || !secret) return 'skipped';
  ctx.waitUntil(deliverPing(env).catch((error) => console.error('ping', error)));
  return 'sending';
}

async function deliverPing(env: Env): Promise<void> {
  if (await sendPing(env)) return;
  await sleep(PING_AGAIN_MS);
  if (await sendPing(env)) return;
  await env.BUCKET.put(KEY.ping, nowIso());
}

/** Whether the ping is done with; false asks for another one. */
export async function sendPing(env: Env): Promise<boolean> {
  const { site_id, secret } = effective(env, (await loadTvr(env)).data);
  if (!site_id || !secret) return true;
  const answer = await callService(env, 'POST', '/ping', { secret, timeout: 5000, body: { site_id } });
  if (!answer) return false;
  if (answer.status === 401 || answer.status === 404) {
    const known = answer.status === 401 ? 'err.auth.invalid_secret' : 'err.site.not_found';
    await markReRegister(env, refusal(answer).code || known);
    return true;
  }
  return answer.status === 429 || isSuccess(answer.status);
}

export async function retryPendingPing(env: Env): Promise<void> {
  const pending = await env.BUCKET.head(KEY.ping);
  if (!pending || Date.now() - pending.uploaded.getTime() < PING_PENDING_MS) return;
  await env.BUCKET.delete(KEY.ping);
  await sendPing(env);
}

// The sub-domain that the service gives the site

/** Keeps what the service says about the sub-domain. */
export async function saveSub(env: Env, answer: HandleAnswer): Promise<SubResult> {
  const host = subHost(env, answer.url);
  const { data } = await loadTvr(env, true);
  if (!data) return { changed: false, tvr: null };
  const sub = { host, live: host !== '' && answer.live === true, at: nowIso() };
  const tvr = await updateTvr(env, { sub });
  const changed = subOrigin(data) !== subOrigin(tvr);
  if (changed) await renewPage(env);
  return { changed, tvr };
}

function subHost(env: Env, address: unknown): string {
  const url = typeof address === 'string' ? addressOf(address) : null;
  if (!url || url.pathname.length > 1 || url.search) return '';
  if (url.protocol !== 'https:' && !apiBase(env).startsWith('http://')) return '';
  return SUB_HOST.test(url.host) ? url.host : '';
}

/** Asks the service for the site's sub-domain, after handing in the name that was wished for before registration. */
export async function refreshSub(env: Env): Promise<SubResult | null> {
  const { data } = await loadTvr(env, true);
  const { site_id, secret } = effective(env, data);
  if (!data || !site_id || !secret) return null;
  const path = `/sites/${encodeURIComponent(site_id)}/handle`;

  const handle = data.want_handle;
  if (handle) {
    const answer = await callService(env, 'POST', path, { secret, timeout: 10_000, body: { handle } });
    if (answer && answer.status < 500) {
      const refused = { handle, code: refusal(answer).code || 'err.tvr.http', at: nowIso() };
      await updateTvr(env, { want_handle: undefined, ...(answer.ok ? {} : { want_handle_err: refused }) });
      if (answer.ok && answer.data?.url) return saveSub(env, answer.data);
    }
  }

  const answer = await callService(env, 'GET', path, { secret, timeout: 10_000 });
  return answer?.ok && answer.data ? saveSub(env, answer.data) : null;
}

export function subStale(record: TvrRecord | null, ms: number): boolean {
  const at = Date.parse(record?.sub?.at ?? '');
  return Number.isNaN(at) || Date.now() - at > ms;
}

/** The visitor page carries the site id and the sub-domain, so a change of either makes it out of date. */
async function renewPage(env: Env): Promise<void> {
  await env.BUCKET.delete(KEY.page).catch(() => {});
  bumpPageGen();
}

// The owner's verified e-mail address

/** Whether the owner may upload. Only a clear "no" of the service holds anybody up. */
export async function ownerVerify(env: Env, send = false): Promise<OwnerCheck> {
  if (!send && (await env.BUCKET.head(OWNER_OK))) return { ok: true };
  const { site_id, secret } = effective(env, (await loadTvr(env)).data);
  if (!site_id || !secret) return { ok: true };
  const answer = await callService(env, 'POST', `/sites/${encodeURIComponent(site_id)}/owner-verify`, {
    secret,
    timeout: 6000,
    body: send ? { send: true } : {},
  });
  const owner = answer && isSuccess(answer.status) ? answer.data : null;
  if (!owner || Object.keys(owner).length === 0 || owner.member === false) return { ok: true };
  if (owner.verified === true) {
    await env.BUCKET.put(OWNER_OK, nowIso());
    return { ok: true };
  }
  const email = typeof owner.email === 'string' ? owner.email : '';
  return { ok: false, need: true, email, ...(typeof owner.sent === 'boolean' ? { sent: owner.sent } : {}) };
}

export async function requireOwnerVerified(env: Env): Promise<void> {
  if (!(await ownerVerify(env)).ok) fail(403, 'err.upload.verify_required');
}

// Signed tokens: the base64url text of a JSON object, a dot, and the HMAC of a prefix and that text

export type SignedToken = { payload: string; signature: string };

/** The two halves of a token, or nothing when the value has another form. */
export function splitToken(value: unknown, maxPayload: number): SignedToken | null {
  const [, payload, signature] = /^([A-Za-z0-9_-]{20,})\.([0-9a-f]{64})$/.exec(String(value ?? '')) ?? [];
  return payload && signature && payload.length <= maxPayload ? { payload, signature } : null;
}

/** What the token says, or nothing when it was not signed with this key for this purpose. */
export async function openToken(token: SignedToken, key: string, prefix: string): Promise<JsonObject | null> {
  if (!(await safeEqual(await hmacHex(key, `${prefix}:${token.payload}`), token.signature))) return null;
  try {
    const value = parseJson(atob(token.payload.replaceAll('-', '+').replaceAll('_', '/')));
    return isObject(value) ? value : null;
  } catch {
    return null;
  }
}

/** What a token of the service says, or nothing when it isn't the service's or is meant for another site. */
export async function openServiceToken(env: Env, token: SignedToken, prefix: string): Promise<JsonObject | null> {
  const { site_id, secret } = effective(env, (await loadTvr(env, true)).data);
  const said = site_id && secret ? await openToken(token, secret, prefix) : null;
  return said?.s === site_id ? said : null;
}

/** The body of a command that the service gives without the owner's login. `prefix` is the action unless named. */
export async function tvrSigned(
  request: Request,
  env: Env,
  action: string,
  { maxBody = 8192, maxPayload = 3000, actions = [action] } = {},
): Promise<JsonObject> {
  const { token } = await readJson(request, maxBody);
  const split = splitToken(token, maxPayload) ?? fail(400, `err.${action}.invalid`);
  const said = await openServiceToken(env, split, action);
  if (!said || !actions.includes(String(said.a))) fail(401, `err.${action}.invalid`);
  const left = Number(said.e) - Math.floor(Date.now() / 1000);
  if (!(left > 0 && left <= COMMAND_SECONDS)) fail(401, `err.${action}.expired`);
  return said;
}

// Calls

type ServiceAnswer = {
  status: number;
  /** A success in every respect: the status, a JSON object, and no `ok` false in it. */
  ok: boolean;
  data: JsonObject | null;
};
type ServiceCall = { secret?: string; timeout: number; body?: JsonObject };

/** The service's answer, or nothing when it can't be reached in time. */
async function callService(
  env: Env,
  method: 'GET' | 'POST',
  path: string,
  { secret, timeout, body }: ServiceCall,
): Promise<ServiceAnswer | null> {
  const headers = new Headers({ accept: 'application/json' });
  if (secret) headers.set('authorization', `Bearer ${secret}`);
  if (body) headers.set('content-type', 'application/json');
  try {
    const response = await fetch(apiBase(env) + path, {
      method,
      headers,
      body: body && JSON.stringify(body),
      signal: AbortSignal.timeout(timeout),
    });
    const value = parseJson(await textUpTo(response, ANSWER_MAX));
    const data = isObject(value) ? value : null;
    return { status: response.status, ok: isSuccess(response.status) && data !== null && data.ok !== false, data };
  } catch {
    return null;
  }
}

/** The text of an answer; one that is longer than expected reads as none. */
async function textUpTo(response: Response, max: number): Promise<string> {
  const decoder = new TextDecoder();
  let text = '';
  for await (const chunk of response.body ?? []) {
    text += decoder.decode(chunk, { stream: true });
    if (text.length > max) return '';
  }
  return text + decoder.decode();
}

const isSuccess = (status: number) => status >= 200 && status < 300;

/** The reason that the service gives for a refusal, as far as it gives one. */
function refusal({ data }: ServiceAnswer): { code: string; params: JsonObject | null } {
  const error = isObject(data?.error) ? data.error : {};
  return {
    code: typeof error.code === 'string' ? error.code : '',
    params: isObject(error.params) ? error.params : null,
  };
}
