// Artist sites under their handle: a visitor of `{handle}.` and the service's domain is handed on to the site's own
// address, which learns from a header where the visitor came in. Browsers on this computer find the same place under
// `{handle}.localhost` and the service's port.
import { SERVICE_ORIGIN } from '../../app/common/service.ts';
import type { Call, Reply } from './loopback.ts';
import { fail, type World } from './world.ts';

/** Where the doubles lead the sub-domains of the service. */
const SUB_DOMAIN = /^\/sub\/([a-z0-9-]+)(\/.*)$/;
const LOCAL_HOST = /^([a-z0-9-]+)\.localhost(:\d+)?$/i;

/** Headers that belong to one connection, or that the next request makes by itself. */
const OWN = ['connection', 'content-length', 'expect', 'host', 'keep-alive', 'transfer-encoding', 'upgrade'];
const NOT_PASSED_ON = [...OWN, 'accept-encoding'];
const NOT_PASSED_BACK = [...OWN, 'content-encoding'];

/** The answer of the site when the call came in under a handle. */
export function throughHandle(world: World, call: Call): Promise<Reply> | undefined {
  const local = LOCAL_HOST.exec(call.headers['host'] ?? '');
  if (local) return handOn(world, call, local[1]!.toLowerCase(), call.path, `http://${local[0]}`);
  const [, handle, path] = SUB_DOMAIN.exec(call.path) ?? [];
  return handle && path ? handOn(world, call, handle, path, `https://${hostOf(handle)}`) : undefined;
}

/** Where a browser on this computer finds the site with the handle. */
export function addressUnder(world: Pick<World, 'home'>, handle: string): string {
  return `http://${handle}.localhost:${new URL(world.home).port}`;
}

/** The public address of a handle, without its protocol. */
export function hostOf(handle: string): string {
  return `${handle}.${new URL(SERVICE_ORIGIN).host}`;
}

/** `visited` is the address that the visitor's browser shows. */
async function handOn(world: World, call: Call, handle: string, path: string, visited: string): Promise<Reply> {
  const site = world.state.sites.find((one) => one.handle === handle);
  if (!site) return fail(404, 'err.site.not_found');
  const headers: Record<string, string> = { ...call.headers, 'x-forwarded-host': hostOf(handle) };
  for (const name of NOT_PASSED_ON) delete headers[name];
  // A site closes idle connections, perhaps just when the next request goes out on one.
  headers['connection'] = 'close';
  // The site takes changes only from its own pages, and knows those by its own address.
  for (const name of ['origin', 'referer']) {
    const from = headers[name];
    if (from === visited || from?.startsWith(`${visited}/`)) headers[name] = site.url + from.slice(visited.length);
  }
  const answer = await fetch(site.url + path + call.search, {
    method: call.method,
    headers,
    redirect: 'manual',
    ...(call.bytes.length > 0 && { body: call.bytes }),
  });
  const back: Record<string, string | string[]> = Object.fromEntries(answer.headers);
  for (const name of NOT_PASSED_BACK) delete back[name];
  if (answer.headers.has('set-cookie')) back['set-cookie'] = answer.headers.getSetCookie();
  return { status: answer.status, headers: back, body: Buffer.from(await answer.arrayBuffer()) };
}
