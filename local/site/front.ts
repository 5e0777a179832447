// Stands before the site in the runtime and gives tests a hand inside it. The runtime's own way to fire the scheduled entry
// by a request stops at the layer of the static files, and its view of the bucket from outside asks anew for every field of
// every object.
import { BUCKET, BUCKET_CALL } from './bucket.ts';

export const SCHEDULED = '/cdn-cgi/handler/scheduled';
export const CONTENTS = '/cdn-cgi/contents';
export const CLOCK = '/cdn-cgi/clock';
export const WRITES = '/cdn-cgi/writes';
/**
 * A request with this header is answered when the work that goes on after the answer is done, too. Long pauses in it pass at
 * once, since nothing happens in them.
 */
export const WHOLE = 'x-whole';
/** Milliseconds from which on a pause is one; shorter ones let others have their turn. */
const LONG = 1000;
/** The site waits so many times as long for others: they are on this computer, and when they are late, it is busy. */
const PATIENCE = 10;
/** Marks the answer that stands for none: the server couldn't be reached, or hung up. */
export const HUNG_UP = 'x-hung-up';

export const FRONT = `
import site from './site.js';
const reach = fetch;
globalThis.fetch = async (...given) => {
  const answer = await reach(...given);
  if (answer.headers.has('${HUNG_UP}')) throw new Error('Network connection lost.');
  return answer;
};
const clock = Date.now;
let ahead = 0;
Date.now = () => clock() + ahead;
const patience = AbortSignal.timeout;
AbortSignal.timeout = (ms) => patience(ms * ${PATIENCE});
const wait = setTimeout;
let whole = 0;
globalThis.setTimeout = (run, ms, ...given) => wait(run, whole > 0 && ms >= ${LONG} ? 0 : ms, ...given);
let writes = 0;
let refused = [Infinity, Infinity];
let bucket;
${BUCKET_CALL}
export default {
  async fetch(request, env, ctx) {
    const { pathname, searchParams } = new URL(request.url);
    const number = (name) => Number(searchParams.get(name));
    bucket ??= watched(env.BUCKET);
    const own = { ...env, BUCKET: bucket };
    if (pathname === '${BUCKET}') return bucketCall(env.BUCKET, request);
    if (pathname === '${CONTENTS}') return Response.json(await contents(env.BUCKET));
    if (pathname === '${CLOCK}') return new Response((ahead += number('ms')));
    if (pathname === '${WRITES}') {
      const before = writes;
      writes = 0;
      refused = searchParams.has('from') ? [number('from'), number('from') + (number('count') || Infinity)] : [Infinity, Infinity];
      return new Response(before);
    }
    if (pathname === '${SCHEDULED}') {
      const event = { scheduledTime: number('time') || Date.now(), cron: '* * * * *', noRetry() {} };
      await toEnd((waiting) => site.scheduled(event, own, waiting));
      return new Response('ok');
    }
    return request.headers.has('${WHOLE}')
      ? toEnd((waiting) => site.fetch(request, own, waiting))
      : site.fetch(request, own, ctx);
  },
};
async function toEnd(call) {
  const work = [];
  whole++;
  try {
    const answer = await call({ waitUntil: (promise) => work.push(promise), passThroughOnException() {} });
    while (work.length) await work.shift().catch((error) => console.error(error));
    return answer;
  } finally {
    whole--;
  }
}
function watched(real) {
  return new Proxy(real, {
    get(_, name) {
      const value = real[name];
      if (typeof value !== 'function') return value;
      if (name !== 'put' && name !== 'delete') return value.bind(real);
      return async (...given) => {
        const write = writes++;
        if (write >= refused[0] && write < refused[1]) throw new Error('The bucket takes no write.');
        return value.apply(real, given);
      };
    },
  });
}
async function contents(bucket) {
  const found = {};
  for (let cursor, page; !page || page.truncated; cursor = page.cursor) {
    page = await bucket.list({ cursor });
    for (const { key, etag } of page.objects) found[key] = etag;
  }
  return found;
}`;
