// Brings an artist's site to a newer version. The site itself has to say that it runs the new one; if it doesn't, the
// version that was there before is put back.
import { setTimeout as pause } from 'node:timers/promises';
import { asRecord } from '../base/files.ts';
import { jsonOf, request, USER_AGENT } from '../base/http.ts';
import { messageOf } from '../base/log.ts';
import { begun, type LiveVersion, noteBegun } from './begun.ts';
import { accounts, cf, isTokenRefused } from './cf.ts';
import { deploy } from './deploy.ts';
import { fetchPkg, isVersion, type SitePackage } from './package.ts';
import { cmp } from './rules.ts';
import { type StoredSite, suAcc } from './sites.ts';
import { UpdError } from './upderror.ts';
import { workerUrl } from './worker.ts';

const PROBES = 12;
const PROBE_PAUSE_MS = 5000;
const PROBE_MS = 15_000;

/** What a site says about its version. `old` is a site that can't say yet, `err` one that gave no good answer. */
export type SiteVersion = { version: string | null; multi?: boolean; via?: string | null; old?: true; err?: string };
export type UpdateJob = {
  site: StoredSite;
  token: string;
  pkg: SitePackage;
  cacheDir: string;
  pub?: string;
  ua?: string;
};

export async function siteVersion(origin: string): Promise<SiteVersion> {
  try {
    const url = `${origin.replace(/\/+$/, '')}/api/version`;
    const answer = await request(url, {
      headers: { accept: 'application/json', 'User-Agent': USER_AGENT },
      cache: 'no-store',
      timeout: PROBE_MS,
    });
    if (answer.status === 404) return { version: null, old: true };
    if (answer.status < 200 || answer.status > 299) return { version: null, err: `http ${answer.status}` };
    const said = jsonOf(answer);
    if (!said) return { version: null, err: 'json' };
    const { version, multi, via } = asRecord(said);
    return {
      version: isVersion(version) ? version : null,
      multi: multi === true,
      via: typeof via === 'string' ? via : null,
    };
  } catch (error) {
    return { version: null, err: messageOf(error).slice(0, 60) };
  }
}

export async function update(
  { site, token, pkg, cacheDir, pub, ua }: UpdateJob,
  onStep: (step: string) => void,
): Promise<{ ok: true; from: string | null; to: string }> {
  const { account_id, script, worker } = site;
  if (!suAcc(account_id) || !script || !worker) throw new UpdError('no_site');
  const account = `/accounts/${account_id}`;
  const now = await siteVersion(worker);
  if (now.via === 'github') throw new UpdError('github');

  onStep('get');
  const { dir, meta } = await fetchPkg(pkg, cacheDir, { ua, pub });
  onStep('check');
  if (meta.multi.script !== script) throw new UpdError('pkg_bad', 'script');
  onStep('current');
  const live = await liveVersions(token, account, script);
  const previous = lastGood(site, now, live);

  const goBack = async () => {
    onStep('rollback');
    if (previous.length === 0) return false;
    const done = await rollback(token, account, script, previous).then(
      () => true,
      () => false,
    );
    if (done) noteBegun(account_id, script);
    return done;
  };

  if (previous.length > 0) noteBegun(account_id, script, { before: { versions: previous, to: pkg.v } });
  try {
    // The songs are in the bucket that the site was made with, whatever a later package calls its own.
    const bucket = site.bucket || meta.multi.bucket;
    await deploy(token, account, script, bucket, dir, meta, onStep, { keep: true });
  } catch (error) {
    if (isTokenRefused(error)) throw new UpdError('token');
    if (previous.length > 0) await goBack();
    throw new UpdError('deploy_fail', codeOf(error).slice(0, 80));
  }

  onStep('verify');
  for (let probe = 0; probe < PROBES; probe++) {
    await pause(process.env.TVR_CF_FAST ? 30 : PROBE_PAUSE_MS);
    const { version } = await siteVersion(worker);
    if (!version || cmp(version, pkg.v) < 0) continue;
    noteBegun(account_id, script);
    onStep('done');
    return { ok: true, from: now.version, to: pkg.v };
  }
  throw new UpdError('verify_fail', (await goBack()) ? 'rolled_back' : 'no_previous');
}

export function rollback(token: string, account: string, script: string, versions: LiveVersion[]): Promise<unknown> {
  return cf(token, 'POST', `${account}/workers/scripts/${script}/deployments`, { strategy: 'percentage', versions });
}

/** The Workers of that name on all accounts that the token opens. */
export async function find(token: string, script: string) {
  const found: (Pick<StoredSite, 'account_id' | 'account_name' | 'script' | 'worker'> & { version: SiteVersion })[] =
    [];
  for (const { id, name } of await accounts(token)) {
    try {
      await cf(token, 'GET', `/accounts/${id}/workers/scripts/${script}/settings`);
      const worker = await workerUrl(token, `/accounts/${id}`, script);
      if (!worker) continue;
      found.push({ account_id: id, account_name: name, script, worker, version: await siteVersion(worker) });
    } catch {
      // There is none on this account, or it has no address.
    }
  }
  return found;
}

/** The code of a failure, else its message. */
export function codeOf(error: unknown): string {
  const { code } = error as { code?: unknown };
  return typeof code === 'string' && code ? code : messageOf(error);
}

async function liveVersions(token: string, account: string, script: string): Promise<LiveVersion[]> {
  try {
    const answer = await cf(token, 'GET', `${account}/workers/scripts/${script}/deployments`);
    const list = Array.isArray(answer) ? answer : asRecord(answer)['deployments'];
    const { versions } = asRecord(Array.isArray(list) ? list[0] : undefined);
    if (!Array.isArray(versions)) return [];
    return versions.map(asRecord).map(({ version_id, percentage }) => ({
      version_id: String(version_id),
      percentage: Number(percentage),
    }));
  } catch (error) {
    throw isTokenRefused(error) ? new UpdError('token') : error;
  }
}

/**
 * What to go back to: the versions that are live now, unless they are those of an update that was cut off before the site
 * had answered. Then it is what that update had found.
 */
function lastGood(site: StoredSite, now: SiteVersion, live: LiveVersion[]): LiveVersion[] {
  const { before } = begun(site.account_id, site.script);
  const proved = !before || (now.version !== null && cmp(now.version, before.to) >= 0);
  return proved ? live : before.versions;
}
