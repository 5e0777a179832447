// The artist sites that were made or connected on this computer, and the Cloudflare tokens to update them with. A token
// is kept only where the system can encrypt it.
import { readdirSync, rmSync } from 'node:fs';
import { asRecord, dataFile, readJson, writeAtomic } from '../base/files.ts';
import { canKeepSecrets, keepSecret, readSecret } from '../base/secrets.ts';

const FOLDER = 'cf';
const LIST = `${FOLDER}/sites.json`;
const ACCOUNT = /^[0-9a-f]{32}$/;
const TOKEN_FILE = /^[0-9a-f]{32}\.bin$/;

export type StoredSite = {
  account_id: string;
  account_name: string;
  script: string;
  bucket: string;
  /** The Worker's own address. */
  worker: string;
  /** The site's public address. */
  url: string;
  /** When the site was first stored. */
  at: number;
};

export const suAcc = (id: unknown): id is string => typeof id === 'string' && ACCOUNT.test(id);

export function suSites(): StoredSite[] {
  const list = readJson(dataFile(LIST));
  if (!Array.isArray(list)) return [];
  return list.map(asRecord).flatMap(({ account_id, account_name, script, bucket, worker, url, at }) => {
    if (!suAcc(account_id) || typeof script !== 'string' || !script) return [];
    if (typeof worker !== 'string' || !/^https?:\/\//.test(worker)) return [];
    const text = (value: unknown, otherwise = '') => (typeof value === 'string' && value ? value : otherwise);
    const names = { account_name: text(account_name), bucket: text(bucket), url: text(url, worker) };
    return [{ account_id, script, worker, ...names, at: Number(at) || 0 }];
  });
}

/** Adds a site or renews its entry. */
export function suRemember(
  site: Pick<StoredSite, 'account_id' | 'script' | 'worker'> & Partial<StoredSite>,
  token?: string,
) {
  const { account_id, script, worker } = site;
  const isSame = (one: StoredSite) => one.account_id === account_id && one.script === script;
  const all = suSites();
  const old = all.find(isSame);
  const entry: StoredSite = {
    account_id,
    account_name: (site.account_name || old?.account_name || '').slice(0, 80),
    script,
    bucket: site.bucket || old?.bucket || '',
    worker,
    url: site.url || old?.url || worker,
    at: old?.at || Date.now(),
  };
  try {
    writeAtomic(dataFile(LIST), JSON.stringify([...all.filter((one) => !isSame(one)), entry]));
  } catch {
    // A full disk must not fail the job on the artist's account. The next one writes it again.
  }
  if (token) suTokenSave(account_id, token);
}

export const suCanStore = canKeepSecrets;

/** An empty token deletes the stored one. */
export function suTokenSave(account: string, token: string) {
  if (suAcc(account)) keepSecret(`${FOLDER}/${account}.bin`, token);
}

/** The stored token of the account, or an empty text. */
export function suToken(account: string): string {
  return suAcc(account) ? readSecret(`${FOLDER}/${account}.bin`) : '';
}

export function suAnyToken(): boolean {
  return files().some((name) => name.endsWith('.bin'));
}

/** Deletes every stored token. */
export function suForget() {
  for (const name of files()) if (TOKEN_FILE.test(name)) rmSync(dataFile(`${FOLDER}/${name}`));
}

function files(): string[] {
  try {
    return readdirSync(dataFile(FOLDER));
  } catch {
    return [];
  }
}
