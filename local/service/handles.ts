// Artist sites under their handle: a visitor of `{handle}.` and the service's domain is handed on to the site's own
// address, which learns from a header where the visitor came in.
import { SERVICE_ORIGIN } from '../../app/common/service.ts';
import type { Call, Reply } from './loopback.ts';
import { fail, type World } from './world.ts';

const PASSED_ON = ['accept', 'accept-language', 'content-type', 'cookie', 'if-none-match', 'range', 'user-agent'];
const NOT_PASSED_BACK = ['connection', 'content-encoding', 'content-length', 'keep-alive', 'transfer-encoding'];

export async function throughHandle(world: World, call: Call, handle: string, path: string): Promise<Reply> {
  const site = world.state.sites.find((one) => one.handle === handle);
  if (!site) return fail(404, 'err.site.not_found');
  const host = `${handle}.${new URL(SERVICE_ORIGIN).host}`;
  const headers: Record<string, string> = { 'x-forwarded-host': host };
  for (const name of PASSED_ON) if (call.headers[name]) headers[name] = call.headers[name];
  // The site takes changes only from its own pages, and knows those by its own address.
  for (const name of ['origin', 'referer'])
    if (call.headers[name]) headers[name] = call.headers[name].replace(`https://${host}`, new URL(site.url).origin);
  const query = new URLSearchParams(call.query).toString();
  const answer = await fetch(site.url + path + (query && `?${query}`), {
    method: call.method,
    headers,
    redirect: 'manual',
    ...(call.body && { body: call.body }),
  });
  const back: Record<string, string | string[]> = Object.fromEntries(answer.headers);
  for (const name of NOT_PASSED_BACK) delete back[name];
  if (answer.headers.has('set-cookie')) back['set-cookie'] = answer.headers.getSetCookie();
  return { status: answer.status, headers: back, body: Buffer.from(await answer.arrayBuffer()) };
}
