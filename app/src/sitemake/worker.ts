// Where a Worker on the artist's account answers: under a free address that Cloudflare makes from the names of the
// Worker and of the account's own sub-domain.
import { randomBytes } from 'node:crypto';
import { asRecord } from '../base/files.ts';
import { cf } from './cf.ts';

const DOMAIN = 'workers.dev';
const NAME = /^[a-z0-9-]{1,63}$/i;
const NAME_MAX = 60;
const TRIES = 5;

/** The Worker's address, or nothing while the account has no sub-domain. */
export async function workerUrl(token: string, account: string, script: string): Promise<string | undefined> {
  const name = nameIn(await cf(token, 'GET', `${account}/workers/subdomain`).catch(() => null));
  return name && urlOf(script, name);
}

/** Turns the Worker's address on, and answers it. An account without a sub-domain gets one with the wished name. */
export async function openWorker(token: string, account: string, script: string, wish: string): Promise<string> {
  const url = (await workerUrl(token, account, script)) ?? urlOf(script, await newName(token, account, wish));
  const open = { enabled: true, previews_enabled: false };
  await cf(token, 'POST', `${account}/workers/scripts/${script}/subdomain`, open);
  return url;
}

async function newName(token: string, account: string, wish: string): Promise<string> {
  for (let left = TRIES; ; left--) {
    const subdomain = (left === TRIES ? wish : `${wish}-${randomBytes(2).toString('hex')}`).slice(0, NAME_MAX);
    try {
      return nameIn(await cf(token, 'PUT', `${account}/workers/subdomain`, { subdomain })) ?? subdomain;
    } catch (error) {
      // Somebody else may have the name.
      if (left === 1) throw error;
    }
  }
}

function nameIn(answer: unknown): string | undefined {
  const { subdomain } = asRecord(answer);
  return typeof subdomain === 'string' && NAME.test(subdomain) ? subdomain : undefined;
}

function urlOf(script: string, subdomain: string): string {
  return process.env.TVR_CF_SITE_URL?.replace(/\/+$/, '') || `https://${script}.${subdomain}.${DOMAIN}`;
}
