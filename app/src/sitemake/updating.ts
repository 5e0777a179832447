// The page's requests for the versions of the member's sites: which are old, and the update itself.
import { pubMember } from '../account/member.ts';
import { dataFile } from '../base/files.ts';
import { okSiteUrl, USER_AGENT } from '../base/http.ts';
import { makeMemo } from '../base/memo.ts';
import { handle, push } from '../bridge/serve.ts';
import { snapCache } from '../catalog/snapshot.ts';
import { holdsWindow, workDone } from '../window/tray.ts';
import { readMeta, siteDir } from './bundle.ts';
import { fetchPkg, isVersion, pkgOf, pubKey, type SitePackage } from './package.ts';
import { cmp } from './rules.ts';
import { suAnyToken, suCanStore, suForget, suRemember, suSites, suToken, suTokenSave } from './sites.ts';
import { codeOf, find, type SiteVersion, siteVersion, update } from './update.ts';

const MEMO_MS = 10 * 60_000;
const MOST_SITES = 200;
/** The Worker's name where no bundle says it. */
const SCRIPT = 'tvr-sites';

const suVer = makeMemo<string, SiteVersion>(MEMO_MS, MOST_SITES);
/**
 * One flag for all accounts: while any update runs, `siteUpd.run` refuses another one, whichever
 * site it is for.
 */
let suBusy = false;

holdsWindow('sitemake', () => suBusy);

/** The package that the service announces, if there is a key to prove it with. */
export function suPkg(): SitePackage | null {
  // Without a key nothing is announced: `siteUpd.state` then lists no sites and `siteUpd.run`
  // answers `no_site`.
  return pubKey() ? pkgOf(snapCache) : null;
}

/** The folder of a proved bundle that is newer than the one that ships with the player, or null. */
export async function suNewerBundle(): Promise<string | null> {
  const pkg = suPkg();
  const own = readMeta(siteDir())?.version;
  // An equal version is not newer: 3.70.0 against 3.70.0 gives 0 and so null. If the shipped
  // bundle has no readable version, the announced one is fetched.
  if (!pkg || (isVersion(own) && cmp(pkg.v, own) <= 0)) return null;
  return fetchPkg(pkg, dataFile('sitepkg'), { ua: USER_AGENT }).then(
    ({ dir }) => dir,
    () => null,
  );
}

/**
 * `force` skips the remembered answer but still stores the fresh one. Failed answers are
 * remembered as well, so a site that was down can go on showing as out of reach until the entry
 * expires or `force` is set.
 */
async function suVersion(address: string, force: boolean): Promise<SiteVersion> {
  const known = force ? undefined : suVer.get(address);
  if (known) return known;
  const answer = await siteVersion(address);
  suVer.set(address, answer);
  return answer;
}

handle('siteUpd.state', async (force = false) => {
  const pkg = suPkg();
  if (!pkg) return { pkg: null, sites: [] };
  const sites = [];
  for (const { account_id, account_name, worker, url } of suSites()) {
    const { version, via, err } = await suVersion(worker, force);
    if (via === 'github') continue;
    // `reach` is also true for a site that answers 404, which is old but there. The page learns
    // only whether a token is stored, not the token.
    sites.push({ account_id, account_name, worker, url, version, reach: !err, hasToken: !!suToken(account_id) });
  }
  const { v, min, notes } = pkg;
  return { pkg: { v, min, notes }, sites, canStore: suCanStore(), anyToken: suAnyToken() };
});

handle('siteUpd.run', async (account, given = '') => {
  // Nothing is awaited between this check and setting the flag, so two calls can't both get
  // through.
  if (suBusy) return { ok: false, error: 'busy' };
  const pkg = suPkg();
  const site = suSites().find((one) => one.account_id === account);
  if (!pkg || !site) return { ok: false, error: 'no_site' };
  const own = given.trim();
  const token = own || suToken(account);
  if (!token) return { ok: false, error: 'token', canStore: suCanStore() };

  suBusy = true;
  try {
    const job = { site, token, pkg, cacheDir: dataFile('sitepkg'), ua: USER_AGENT };
    const done = await update(job, (step) => push('siteUpd.onStep', { step }));
    // A token typed in for this run is kept only after the update has succeeded.
    if (own) suTokenSave(account, own);
    suVer.forget((address) => address === site.worker);
    return done;
  } catch (error) {
    const code = codeOf(error);
    // Only a refused token that came from the store is deleted. A wrong one typed in leaves the
    // stored one alone.
    if (code === 'token' && !own) suTokenSave(account, '');
    const { detail } = error as { detail?: unknown };
    const more = detail ? { detail: String(detail).slice(0, 80) } : {};
    return { ok: false, error: code, ...more, canStore: suCanStore() };
  } finally {
    suBusy = false;
    workDone();
  }
});

handle('siteUpd.versions', async (force = false) => {
  const pkg = suPkg();
  const stored = suSites();
  // Channels are grouped by origin: admin pages /s/a/admin and /s/b/admin on one host become one
  // row with two titles.
  const titles = new Map<string, string[]>();
  for (const { admin, title, artist } of pubMember()?.channels?.artists ?? []) {
    if (!okSiteUrl(admin)) continue;
    const { origin } = new URL(admin);
    titles.set(origin, [...(titles.get(origin) ?? []), (title || artist).slice(0, 60)]);
  }
  // A stored site that no channel of the member points to still gets a row, with no titles.
  for (const { worker } of stored) if (!titles.has(originOf(worker))) titles.set(originOf(worker), []);

  const list = [];
  for (const [origin, names] of titles) {
    const { version, via = null, err } = await suVersion(origin, force);
    const site = stored.find((one) => originOf(one.worker) === origin);
    // A site that names no version counts as old, even when it could not be reached.
    const isOld = !!pkg && (!version || cmp(version, pkg.v) < 0);
    // An update needs the account and script of a stored site, so a site known only from the
    // member's channels is listed but can't be updated from here.
    const canUpdate = isOld && !!site && via !== 'github';
    list.push({ origin, titles: names, version, via, reach: !err, account_id: site?.account_id ?? null, canUpdate });
  }
  return { latest: pkg?.v ?? null, list };
});

handle('siteUpd.connect', async (given) => {
  try {
    const token = given.trim();
    const found = await find(token, readMeta(siteDir())?.multi.script ?? SCRIPT);
    const own = found.filter(({ version }) => version.via !== 'github');
    // The finds carry no bucket or public address, so `suRemember` keeps those it already had. If
    // nothing is found, the token isn't stored either.
    for (const { version: _, ...site } of own) suRemember(site, token);
    return { ok: true, n: own.length, github: found.length - own.length };
  } catch (error) {
    return { ok: false, error: codeOf(error) };
  }
});

handle('siteUpd.forget', () => {
  try {
    suForget();
    return { ok: true };
  } catch {
    return { ok: false };
  }
});

/**
 * An address that can't be parsed stands for itself, so it still works as a key instead of
 * throwing.
 */
const originOf = (address: string) => (URL.canParse(address) ? new URL(address).origin : address);
