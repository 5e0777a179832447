// What two hundred sites on one deployment cost: a visitor shouldn't notice them, and the clock has ten milliseconds.
import type { Row } from '../../../../local/bench/measure.ts';
import { library } from '../../../../local/site/bench.ts';
import { startSite } from '../../../../local/site/index.ts';
import { MEMORY_BUCKET } from '../../../../local/site/memory.ts';

const SITES = 200;
const BATCHES = 15;
/**
 * The Worker made by `front` answers this path itself and passes other paths on to the site.
 */
const ROUNDS = '/cdn-cgi/rounds';

/** What is done over and over, how often at once, and what it may cost. */
const KINDS: [kind: string, what: string, rounds: number, limit: number][] = [
  ['alone', 'visitor page from memory, one site', 100, 1],
  ['visit', `visitor page from memory, one of ${SITES} sites`, 100, 1],
  ['song', `start of a song, one of ${SITES} sites`, 100, 1],
  ['day', `a scheduled run, ${SITES} sites, mean of a day`, 1440, 10],
  ['release', `a scheduled run that releases an album, 1000 songs`, 20, 10],
];

export async function measureSites(): Promise<Row[]> {
  const site = await startSite({ front: front() });
  try {
    const rows: Row[] = [];
    for (const [kind, what, rounds, limit] of KINDS) {
      const whole = await perRound(site.url, kind, rounds);
      // A release needs an album that is due, so each of its rounds first puts one there. The cost
      // of that is measured alone and taken off: 9 ms for the whole and 2 for the preparation give
      // 7.
      const value = kind === 'release' ? whole - (await perRound(site.url, 'schedule', rounds)) : whole;
      // Rounds to two decimals, so 0.4567 is reported as 0.46.
      rows.push({ what, value: Math.round(value * 100) / 100, limit, unit: 'ms of CPU time' });
    }
    return rows;
  } finally {
    // The site is stopped even if a measurement throws, so that it doesn't go on running.
    await site.stop();
  }
}

/** The Worker has nothing to wait for, so the time on the clock is its own; the least disturbed batch counts. */
async function perRound(url: string, kind: string, rounds: number): Promise<number> {
  let least = Number.POSITIVE_INFINITY;
  for (let batch = 0; batch < BATCHES; batch++) {
    const before = performance.now();
    // All rounds of a batch run within one request, which spreads the cost of the request over
    // them: 100 rounds in 50 ms count as 0.5 ms each. The very first request also fills the
    // bucket, but the minimum drops that batch as soon as another is faster.
    const answer = await fetch(`${url}${ROUNDS}?kind=${kind}&rounds=${rounds}`);
    const text = await answer.text();
    // Instead of `ok` the Worker sends the status of a page that failed, or `not released`. Such a
    // batch would look fast without having done the work, so it ends the measurement.
    if (text !== 'ok') throw new Error(`${kind} could not be measured: ${text}`);
    least = Math.min(least, (performance.now() - before) / rounds);
  }
  return least;
}

/**
 * Returns the source of a Worker as text, wrapped around the built site. What stands in `${}` is
 * worked out here and pasted in as literals; the rest runs in the Worker, where nothing from this
 * module can be reached.
 */
function front(): string {
  const names = Array.from({ length: SITES }, (_, i) => `site-${i}`);
  // No entry has a `setup`, so `cronCreations` finds no creation to finish and the runs measure
  // the ordinary case.
  const sites = Object.fromEntries(names.map((name) => [name, { t: '2026-01-01T00:00:00Z', title: name }]));
  const link = { v: 1, site_secret: '0'.repeat(64), site_id: null, status: 'stopped', origin: 'https://mia.test' };
  // Every site gets a link, but only the root and `site-0` get a library and a song: `alone` reads
  // the root, the other kinds `site-0`. `tick` moves the scheduled time on by a minute per call,
  // so 1440 rounds cover a day, and it waits for the work handed to `waitUntil`, which would
  // otherwise be missing from the time.
  return `
import site from './index.js';
${MEMORY_BUCKET}
const store = (key, value) => BUCKET.put(key, JSON.stringify(value));
const db = ${JSON.stringify(library())};
let ready;
async function fill() {
  await store('_sites/index.json', { v: 1, origin: 'https://mia.test', sites: ${JSON.stringify(sites)} });
  await store('_skins_gv.json', { gv: '2026-11-18-p160', done: ${JSON.stringify(names)} });
  await store('meta/admin.json', { v: 1, email: 'mia@example.com', pw: { alg: 'none' } });
  for (const prefix of ['', 's/site-0/']) {
    await store(prefix + 'meta/db.json', db);
    await BUCKET.put(prefix + 'audio/t_0', 'sound');
  }
  for (const name of ${JSON.stringify(names)}) await store('s/' + name + '/meta/tvr.json', ${JSON.stringify(link)});
}
let minute = Math.floor(Date.now() / 60000);
async function tick(env) {
  const work = [];
  await site.scheduled({ scheduledTime: minute++ * 60000 }, env, { waitUntil: (promise) => work.push(promise) });
  while (work.length) await work.shift();
}
async function schedule() {
  const at = new Date(Date.now() - 60000).toISOString().slice(0, 19) + 'Z';
  const now = await (await BUCKET.get('s/site-0/meta/db.json')).json();
  now.albums.a_0.pub_at = at;
  delete now.albums.a_0.published_at;
  await store('s/site-0/meta/db.json', now);
  await BUCKET.put('s/site-0/meta/todo_albumpub', at, { customMetadata: { at } });
  await BUCKET.put('_todo/site-0', '1');
}
const ask = (path, env, ctx) =>
  site.fetch(new Request('https://mia.test' + path, { headers: { cookie: 'tvr_site=site-0' } }), env, ctx);
export default {
  async fetch(request, given, ctx) {
    const { pathname, searchParams } = new URL(request.url);
    await (ready ??= fill());
    const kind = searchParams.get('kind');
    const env = { ...given, BUCKET, TVR_MULTI: kind === 'alone' ? '0' : '1' };
    if (pathname !== '${ROUNDS}') return site.fetch(request, env, ctx);
    for (let left = Number(searchParams.get('rounds')); left > 0; left--) {
      if (kind === 'release' || kind === 'schedule') await schedule();
      if (kind === 'schedule') continue;
      if (kind === 'day' || kind === 'release') await tick(env);
      else {
        const answer = await ask(kind === 'song' ? '/a/t_0' : '/', env, ctx);
        if (answer.status !== 200) return new Response(String(answer.status));
      }
    }
    if (kind === 'release' && objects.has('s/site-0/meta/todo_albumpub')) return new Response('not released');
    return new Response('ok');
  },
};`;
}
