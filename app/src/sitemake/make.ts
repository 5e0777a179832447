// Makes an artist site. The first one of an artist needs a whole Worker on the artist's own Cloudflare account; further
// ones are channels of that Worker.
import { setTimeout as pause } from 'node:timers/promises';
import { codeIn, type JsonAnswer } from '../base/ask.ts';
import { asRecord } from '../base/files.ts';
import { messageOf } from '../base/log.ts';
import { isRecent } from '../base/memo.ts';
import { begun, noteBegun } from './begun.ts';
import type { HandleAnswer, MakeOptions, MakeStep } from './bridge.ts';
import { readMeta, siteDir } from './bundle.ts';
import { accounts, type CfAccount, CfError, cf, isMissing } from './cf.ts';
import { deploy } from './deploy.ts';
import { FORMAT, okHandle, setHandle } from './handle.ts';
import { slug } from './rules.ts';
import { askSite, type Credentials } from './siteapi.ts';
import { openWorker, workerUrl } from './worker.ts';

const NAME_MAX = 60;
/** A site's own limit for its name. */
const SITE_NAME_MAX = 40;
const SETUP_TRIES = 24;
const FIRST_SETUP_MS = 3000;
const SETUP_PAUSE_MS = 5000;
/** A new site is still writing about itself while it registers, and may refuse a change meanwhile. */
const NAME_TRIES = 5;
const NAME_PAUSE_MS = 1000;
/** Setting up, the site asks Cloudflare about the token, twice. */
const SETUP_MS = 60_000;
/** How long a creation that was cut off can be taken up again without asking whose Worker it is. */
const RESUME_MS = 24 * 3600_000;
const MULTI_BASE = /^https?:\/\/[^/]+\/s\/[a-z0-9-]{1,40}\/$/;

export type Made = {
  /** The channel's own address, and that of the Worker it lives on. */
  url: string;
  worker: string;
  script: string;
  bucket: string;
  account: CfAccount;
  addr?: HandleAnswer;
};
export type OnStep = (step: MakeStep) => void;

/** `dir`: a newer bundle than the one that ships with the player. */
export async function make(options: MakeOptions & { dir?: string }, onStep: OnStep): Promise<Made> {
  const dir = options.dir ?? siteDir();
  const meta = readMeta(dir);
  if (!dir || !meta) throw new CfError('bundle_missing');
  const { script, bucket } = meta.multi;
  const token = options.token.trim();
  const title = nameOf(options.title);

  onStep({ step: 'account' });
  const [account] = await accounts(token);
  const path = `/accounts/${account.id}`;
  const there = await scriptExists(token, path, script);
  const resumed = isRecent(begun(account.id, script).made ?? 0, RESUME_MS);
  if (there && !resumed && !(await isUnclaimed(token, path, script))) throw new CfError('multi_exists');

  onStep({ step: 'storage' });
  await makeBucket(token, path, bucket);
  noteBegun(account.id, script, { made: Date.now() });
  await deploy(token, path, script, bucket, dir, meta, (step, extra) => onStep({ step, ...extra }), { keep: there });

  onStep({ step: 'address' });
  const worker = await openWorker(token, path, script, slug(title) || 'tvr');

  onStep({ step: 'admin' });
  const auth = await setUp(worker, { ...options, token }, account.id, resumed);
  await setName(`${worker}/`, auth, title);
  const url = await channelBase(worker, auth);

  let addr: HandleAnswer | undefined;
  if (options.handle) {
    onStep({ step: 'handle' });
    addr = await setHandle(withSlash(url), auth, options.handle);
  }
  onStep({ step: 'end', url });
  return { url, worker, script, bucket, account, ...(addr && { addr }) };
}

/** A further channel on the Worker whose admin session is given. */
export async function quick(
  via: { base: string; session: string },
  givenTitle: string,
  handle: string,
  onStep: (step: 'make' | 'addr') => void,
): Promise<{ url: string; site: string; addr?: HandleAnswer }> {
  const title = nameOf(givenTitle);
  if (!MULTI_BASE.test(via.base) || !via.session) throw new CfError('no_multi');
  if (handle && !okHandle(handle)) throw new CfError(FORMAT);
  const auth = { 'X-Tvr-Session': via.session };

  onStep('make');
  const wish = { title, ...(handle && { name: handle, handle }) };
  const answer = await askSite(`${via.base}api/admin/multi/new`, 'POST', auth, wish);
  if (answer.status === 401) throw new CfError('login');
  const { ok, base: url, site } = answer.json;
  if (!isGood(answer) || ok !== true || typeof url !== 'string' || !url)
    throw new CfError((codeIn(answer) || `http_${answer.status}`).replace(/^err\.handle\./, 'handle.'));
  await setName(withSlash(url), auth, title);

  if (!handle) return { url, site: String(site) };
  onStep('addr');
  return { url, site: String(site), addr: await setHandle(withSlash(url), auth, handle) };
}

export const withSlash = (url: string) => `${url.replace(/\/+$/, '')}/`;

function nameOf(text: string): string {
  const name = text.trim().replace(/\s+/g, ' ');
  if (!name || [...name].length > NAME_MAX) throw new CfError('name_invalid');
  return name;
}

// ---- what is on the account

async function scriptExists(token: string, account: string, script: string): Promise<boolean> {
  try {
    await cf(token, 'GET', `${account}/workers/scripts/${script}/settings`);
    return true;
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}

/** Whether the Worker says that it has no admin yet: then it is what a failed creation left. */
async function isUnclaimed(token: string, account: string, script: string): Promise<boolean> {
  const worker = await workerUrl(token, account, script);
  if (!worker) return false;
  const answer = await askSite(`${worker}/api/auth/status`, 'GET', {}).catch(() => undefined);
  return answer !== undefined && isGood(answer) && answer.json['admin_exists'] === false;
}

async function makeBucket(token: string, account: string, name: string): Promise<void> {
  try {
    await cf(token, 'POST', `${account}/r2/buckets`, { name });
  } catch (error) {
    const { code, detail = '' } = error as CfError;
    if (code === 'cf_10042' || /enable R2/i.test(detail)) throw new CfError('r2_off');
    if (code !== 'cf_10004' && !/already exists/i.test(detail)) throw error;
  }
}

// ---- the new site

/** Makes the site's admin. A new address takes a while to answer. */
async function setUp(
  worker: string,
  { email, password, token }: MakeOptions,
  account_id: string,
  resumed: boolean,
): Promise<Credentials> {
  const wish = { email, password, password2: password, cf_token: token, account_id };
  let outcome = '';
  for (let round = 0; round < SETUP_TRIES; round++) {
    await pause(round > 0 ? SETUP_PAUSE_MS : process.env.TVR_CF_FAST ? 0 : FIRST_SETUP_MS);
    try {
      const answer = await askSite(`${worker}/api/setup`, 'POST', {}, wish, SETUP_MS);
      if (answer.status === 201 || answer.json['ok'] === true) return cookiesOf(answer);
      const code = codeIn(answer);
      if (code === 'err.setup.done' && (resumed || round > 0)) {
        // The admin may be our own, made by a request whose answer never arrived.
        const own = await logIn(worker, email, password);
        if (own) return own;
        throw new CfError('multi_exists');
      }
      if (/setup\.|cf\./.test(code)) throw new CfError(code);
      outcome = String(answer.status);
    } catch (error) {
      if (error instanceof CfError) throw error;
      outcome = messageOf(error);
    }
  }
  throw new CfError('setup_wait', outcome);
}

async function logIn(worker: string, email: string, password: string): Promise<Credentials | undefined> {
  const answer = await askSite(`${worker}/api/auth/login`, 'POST', {}, { email, password });
  return isGood(answer) ? cookiesOf(answer) : undefined;
}

function cookiesOf({ headers }: JsonAnswer): Credentials {
  const lines = [headers['set-cookie'] ?? []].flat();
  return { cookie: lines.map((line) => line.split(';', 1)[0]!.trim()).join('; ') };
}

/** Best effort: a site that refuses the name keeps its own, and the artist can change it. */
async function setName(base: string, auth: Credentials, title: string): Promise<void> {
  const name = [...title].slice(0, SITE_NAME_MAX).join('').trim();
  const put = () => askSite(`${base}api/admin/site`, 'PUT', auth, { name, artist_name: name });
  try {
    // A new site is still writing about itself while it registers.
    for (let left = NAME_TRIES; left > 0 && (await put()).status === 409; left--) await pause(NAME_PAUSE_MS);
  } catch {}
}

async function channelBase(worker: string, auth: Credentials): Promise<string> {
  try {
    const { current, sites } = (await askSite(`${worker}/api/admin/multi`, 'GET', auth)).json;
    const channel = (Array.isArray(sites) ? sites : []).map(asRecord).find(({ name }) => name === current);
    return typeof channel?.['base'] === 'string' ? channel['base'] : worker;
  } catch {
    return worker;
  }
}

const isGood = ({ status }: JsonAnswer) => status >= 200 && status < 300;
