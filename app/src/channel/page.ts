// An artist site's content for the player's own view of it. It comes from the site's visitor page, and the service is
// not asked.
import { okSiteUrl, request, USER_AGENT } from '../base/http.ts';
import { messageOf } from '../base/log.ts';
import { makeMemo } from '../base/memo.ts';
import type { Answer } from '../bridge/kinds.ts';
import { handle } from '../bridge/serve.ts';
import type { ChannelPage } from './bridge.ts';
import { findData, findProfile, readData } from './pagedata.ts';

const MEMO_MS = 10 * 60_000;
const MOST_PAGES = 20;
const PAGE_MS = 20_000;
const PAGE_MAX = 5 * 2 ** 20;
/** One of several sites of a deployment. It sends browsers on to the plain address, where another site may answer. */
const SHARED = /\/s\/[a-z0-9-]{1,40}\/$/;

const memo = makeMemo<string, ChannelPage>(MEMO_MS, MOST_PAGES);

handle('channelPage', async (url, force = false): Promise<Answer<ChannelPage>> => {
  if (!okSiteUrl(url)) return { ok: false, error: 'url' };
  const base = withSlash(url);
  const known = force ? undefined : memo.get(base);
  if (known) return { ok: true, ...known };
  try {
    const page = await readPage(base, force);
    memo.set(base, page);
    return { ok: true, ...page };
  } catch (error) {
    return { ok: false, error: messageOf(error).slice(0, 80) };
  }
});

function withSlash(url: string): string {
  const address = new URL(url);
  if (!address.pathname.endsWith('/')) address.pathname += '/';
  return address.href;
}

async function readPage(base: string, fresh: boolean): Promise<ChannelPage> {
  const page = await load(base, fresh, SHARED.test(base) ? 'application/json' : 'text/html,application/json');
  const found = findData(page);
  if (!found) throw new Error('no_data');
  const json = 'json' in found ? found.json : await load(full(found.file, base), fresh, 'application/json');
  const data = readData(JSON.parse(json), (address) => full(address, base));
  if (!data) throw new Error('no_data');
  return { base, data, profile: full(findProfile(page), base) };
}

async function load(url: string, fresh: boolean, accept: string): Promise<string> {
  const headers = { 'User-Agent': USER_AGENT, Accept: accept };
  const answer = await request(url, {
    headers,
    timeout: PAGE_MS,
    most: PAGE_MAX,
    ...(fresh && { cache: 'reload' }),
  }).catch((error) => {
    throw messageOf(error) === 'too long' ? new Error('too big') : error;
  });
  if (answer.status !== 200) throw new Error(`http ${answer.status}`);
  return answer.body.toString('utf8');
}

/** The full address of something that the page names; empty when it names nothing. */
function full(address: string, base: string): string {
  const own = SHARED.test(base) && /^\/(?!\/)/.test(address) ? address.slice(1) : address;
  return own && URL.canParse(own, base) ? new URL(own, base).href : '';
}
