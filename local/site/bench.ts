// How much processor time the site's Worker needs for a request when the artist has a thousand songs. The platform
// allows ten milliseconds and doesn't count its own storage, so the bucket is held in memory here, and what a request
// costs before it reaches the site is taken off.
import { execFileSync } from 'node:child_process';
import { pbkdf2Sync } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import type { Row } from '../bench/measure.ts';
import { commandToken } from '../service/tokens.ts';
import { type Client, startSite } from './index.ts';
import { MEMORY_BUCKET } from './memory.ts';

export const SONGS = 1000;
const ALBUMS = 40;
const MESSAGES = 200;
const WARM_UP = 60;
const ROUNDS = 25;
const BATCHES = 5;
const LIMIT_MS = 10;
const TOKEN = 'token-of-the-deployment-0123456789abcdef';
/**
 * Answered by the front below without touching the site: a PUT fills the bucket, and `size` sets
 * how long the answer is.
 */
const NOTHING = '/cdn-cgi/nothing';
const LINK = { id: 'bench', secret: 'bench' };
const ACCOUNT = { email: 'mia@example.com', password: 'abc123' };

/**
 * Wraps the site's Worker and swaps its bucket for the one in memory. A PUT without `size` gets an
 * empty answer, because repeating a string `null` times gives none.
 */
const FRONT = `
import site from './index.js';
${MEMORY_BUCKET}
export default {
  async fetch(request, env, ctx) {
    const { pathname, searchParams } = new URL(request.url);
    if (pathname !== '${NOTHING}') return site.fetch(request, { ...env, BUCKET }, ctx);
    if (request.method === 'PUT') await BUCKET.put(searchParams.get('key'), await request.text());
    return new Response('x'.repeat(searchParams.get('size')));
  },
};`;

type Request = [method: string, path: string, body?: object | string];

/**
 * Fills the bucket, then measures one kind of request after another. The rows share one site and
 * one bucket, so what a row changes is still there for the next.
 */
export async function measureSite(): Promise<Row[]> {
  const site = await startSite({
    front: FRONT,
    env: { TVR_ADMIN_TOKEN: TOKEN, TVR_SITE_ID: LINK.id, TVR_SITE_SECRET: LINK.secret },
  });
  try {
    // Asks for uncompressed answers, so that the length seen here is the length the Worker wrote.
    const artist = site.client({ headers: { authorization: `Bearer ${TOKEN}`, 'accept-encoding': 'identity' } });
    const store = (key: string, value: object) =>
      fetch(`${site.url}${NOTHING}?key=${key}`, { method: 'PUT', body: JSON.stringify(value) });
    await store('meta/db.json', library());
    // Without an account the site shows its set-up in place of the visitor page.
    await store('meta/admin.json', account());
    // The number of messages stands here twice and must agree with the file stored next.
    await store('gb/meta.json', { v: 1, salt: '', files: [{ k: '202601', n: MESSAGES }], total: MESSAGES });
    await store('gb/202601.json', messages());
    for (let i = 0; i < SONGS; i++) {
      await fetch(`${site.url}${NOTHING}?key=lyrics/t_${i}`, { method: 'PUT', body: lyrics(`song ${i}`) });
    }
    const worker = workerOf(process.pid);
    const cost = (...round: Request[]) => perRound(worker, artist, round);

    /** What the way of a request costs, by the size of its answer, without the site. */
    const way = async ([method, path, body]: Request) => {
      // Sends the request once for real, only to learn the size of its answer; a change therefore
      // takes effect once more than the measured rounds.
      const { bytes, text, status } = await artist.ask(method, path, body);
      // Another page in place of the visitor page would give a believable but wrong number, so it
      // ends the run.
      if (path === '/' && !text.includes('id="tvr-data"')) throw new Error(`No visitor page, but ${status} ${text}`);
      return cost(['GET', `${NOTHING}?size=${bytes.length}`]);
    };
    const row = (what: string, ms: number): Row => ({
      what: `${what}, ${SONGS} songs`,
      value: Math.round(ms * 100) / 100,
      limit: LIMIT_MS,
      unit: 'ms of CPU time',
    });
    // With 6.4 ms for the request and 0.4 ms for its way, the row shows 6.
    const alone = async (what: string, request: Request) => row(what, (await cost(request)) - (await way(request)));
    const change: Request = ['PATCH', '/api/admin/tracks/t_0', { plays_hide: true }];
    // Two titles take turns, so that each request really changes something. A round holds both,
    // hence the half: 9 ms a round are 4.5 ms for one change.
    const titles = ['Another title', 'One more title'].map(
      (title): Request => ['PATCH', '/api/admin/tracks/t_0', { title }],
    );
    const page: Request = ['GET', '/'];
    // Alternating words make each write a new one. The row at the end takes the writes alone off a
    // round of writes and readings, and halves the rest to get one reading.
    const words = ['night', 'day'].map((word): Request => ['PUT', '/api/admin/tracks/t_0/lyrics', lyrics(word)]);
    const index: Request = ['GET', '/api/lyrics'];
    const ids = Array.from({ length: SONGS }, (_, i) => `t_${i}`);
    const languages = ['ko', 'en'].map(
      (lang): Request => ['POST', '/api/admin/langs', { track_ids: ids, langs: [lang] }],
    );
    // The token is signed once and sent again in all rounds. It is good for 600 seconds, so
    // measuring one command has to finish within that time.
    const command = (action: string, t: string[]): Request => [
      'POST',
      `/api/tvr/${action}`,
      { token: commandToken(LINK, action, { t }) },
    ];
    // Puts the whole library back before each deletion; otherwise only the first round would find
    // songs to delete. The restoring alone is measured second and taken off, which also leaves the
    // library complete for the rows after it.
    const restore: Request = ['PUT', `${NOTHING}?key=meta/db.json`, library()];
    // Each entry is awaited before the next begins. Run side by side, they would all add to the
    // same process's time and spoil each other's numbers.
    return [
      await alone('change of a song', change),
      row('change that everybody sees', (await cost(...titles)) / 2 - (await way(titles[0]!))),
      await alone('commit', ['POST', '/api/admin/commit']),
      await alone('the artist’s view', ['GET', '/api/admin/state']),
      await alone('public catalog', ['GET', '/.well-known/tavrin/catalog.json']),
      row('visitor page after a change', (await cost(change, page)) - (await cost(change)) - (await way(page))),
      row('one language for all songs', (await cost(...languages)) / 2 - (await way(languages[0]!))),
      row(
        '20 songs deleted by the service',
        (await cost(restore, command('tdel', ids.slice(0, 20)))) - (await cost(restore)),
      ),
      await alone('prompts read by the service', command('prompts', ids.slice(0, 50))),
      await alone('login', ['POST', '/api/auth/login', ACCOUNT]),
      await alone('guestbook', ['GET', '/api/gb']),
      await alone('reply in the guestbook', ['PUT', '/api/admin/gb/202601-000007/reply', { text: 'Thanks' }]),
      await alone('words of all songs', index),
      row(
        'words of all songs after a change',
        ((await cost(...words.flatMap((word) => [word, index]))) - (await cost(...words))) / 2 - (await way(index)),
      ),
    ];
  } finally {
    // Runs after an error, too, so that no runtime is left behind.
    await site.stop();
  }
}

/** The least of several measurements: whatever else the computer does only ever adds to them. */
async function perRound(worker: number, client: Client, round: Request[]): Promise<number> {
  // Gives the milliseconds for one round, not for one request: 150 ms over 25 rounds are 6,
  // however many requests a round has.
  const run = async (rounds: number) => {
    const before = processorMs(worker);
    for (let i = 0; i < rounds; i++) {
      for (const [method, path, body] of round) {
        const { status, text } = await client.ask(method, path, body);
        // A refused request may cost next to nothing, so it must not pass for a fast one.
        if (status >= 400) throw new Error(`${method} ${path}: ${status} ${text}`);
      }
    }
    return (processorMs(worker) - before) / rounds;
  };
  // The result is dropped: the first rounds include loading and compiling that later ones don't
  // pay for.
  await run(WARM_UP);
  let least = Number.POSITIVE_INFINITY;
  for (let i = 0; i < BATCHES; i++) least = Math.min(least, await run(ROUNDS));
  return least;
}

/**
 * The hash is made from the same password that the login row sends, so that the login succeeds.
 * The number of iterations is stored with it and must be the one used here.
 */
function account(): object {
  const salt = '00'.repeat(16);
  const iter = 20_000;
  const hash = pbkdf2Sync(ACCOUNT.password, Buffer.from(salt, 'hex'), iter, 32, 'sha256').toString('hex');
  return { v: 1, email: ACCOUNT.email, pw: { alg: 'pbkdf2-sha256', iter, salt, hash }, session_key: 'bench' };
}

/** A full file of the guestbook. */
function messages(): object[] {
  const text = 'I heard this one on the night train and missed my stop. '.repeat(4);
  // Number 7 becomes 202601-000007, the message that the reply row answers. The part in front is
  // the key of the file it lies in.
  const id = (i: number) => `202601-${String(i).padStart(6, '0')}`;
  return Array.from({ length: MESSAGES }, (_, i) => ({ id: id(i), name: 'Ann', text, at: '2026-01-01T00:00:00Z' }));
}

/** The words of a song, as subtitles. */
export function lyrics(word: string): string {
  // Seconds are put in without carrying over: the last of the 40 cues runs from 49 to 50. More
  // than 49 cues would go past 59.
  const cue = (i: number) =>
    `${i}\n00:00:${10 + i},000 --> 00:00:${11 + i},000\nI walk along the ${word} number ${i}\n`;
  // Each cue ends its own line, so the joining break makes the empty line that subtitles need
  // between cues.
  return Array.from({ length: 40 }, (_, i) => cue(i)).join('\n');
}

/** The database of an artist with a thousand songs. */
export function library(): object {
  const created_at = '2026-01-01T00:00:00Z';
  const shared = { artist: null, tvr: true, created_at, published_at: created_at };
  const tracks = Array.from({ length: SONGS }, (_, i) => ({
    ...shared,
    id: `t_${i}`,
    title: `The song that came to me as number ${i}`,
    genres: ['lofi', 'jazz'],
    duration: 180,
    has_audio: true,
    size: 4_000_000,
    type: 'audio/mpeg',
    img: i + 1,
    langs: ['en'],
    lyrics_v: String(10_000_000 + i),
  }));
  // Twenty songs each, without overlap: album 0 has t_0 to t_19, album 39 ends at t_799. The
  // remaining 200 songs belong to no album.
  const albums = Array.from({ length: ALBUMS }, (_, i) => ({
    ...shared,
    id: `a_${i}`,
    title: `Album ${i}`,
    track_ids: tracks.slice(i * 20, i * 20 + 20).map(({ id }) => id),
    has_cover: false,
  }));
  const byId = <T extends { id: string }>(list: T[]) => Object.fromEntries(list.map((one) => [one.id, one]));
  const site = { name: 'Mia', artist_name: 'Mia', default_lang: 'en', description: '', artists: [] };
  return { v: 2, vis2: 1, loose_v: 1, site, tracks: byId(tracks), albums: byId(albums) };
}

/** The runtime's process, which this one started. */
function workerOf(parent: number): number {
  // The equals signs leave the column titles out, so each line is a process.
  const list = execFileSync('ps', ['-A', '-o', 'pid=,ppid=,comm='], { encoding: 'utf8' });
  for (const line of list.split('\n')) {
    // The numbers are padded on the left; without trimming, the first piece would be empty.
    const [pid, ppid, name = ''] = line.trim().split(/\s+/);
    // The name may come with its path, hence `includes`. The first match wins, so this process
    // should have just one runtime running.
    if (Number(ppid) === parent && name.includes('workerd')) return Number(pid);
  }
  throw new Error('The runtime’s process was not found.');
}

/** The processor time that the runtime's one working thread has used so far. */
function processorMs(pid: number): number {
  const file = `/proc/${pid}/schedstat`;
  // On Linux the first number is the time spent on the processor in nanoseconds: 2500000 gives 2.5
  // ms.
  if (existsSync(file)) return Number(readFileSync(file, 'utf8').split(' ')[0]) / 1e6;
  const time = execFileSync('ps', ['-o', 'time=', '-p', String(pid)], { encoding: 'utf8' });
  // Reversed, because the hours may be absent: 12:34.56 gives 34.56 seconds, 12 minutes and 0
  // hours, together 754560 ms.
  const [seconds = 0, minutes = 0, hours = 0] = time.trim().split(':').map(Number).reverse();
  return ((hours * 60 + minutes) * 60 + seconds) * 1000;
}
