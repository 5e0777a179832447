// The cookies of one partition, shared by its windows and the main process's own requests. While a window of the
// partition is open, Chromium holds them; the file keeps them from one run to the next.
import { chmodSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Protocol } from './chromium.ts';

/**
 * Keeps a partition's cookies as one list in memory that follows Chromium's store while there is
 * one and the file otherwise. Reads first fetch the live list, and writes change the list and then
 * pass the same cookies on to the live store. Both end in the step that drops expired cookies and
 * rewrites the file when something differs. Callers' details, answer headers and Chromium's own
 * cookies are each turned into one common shape on the way in, and toParam turns that shape back
 * on the way out.
 */
export type Cookie = {
  name: string;
  value: string;
  domain: string;
  hostOnly: boolean;
  path: string;
  secure: boolean;
  httpOnly: boolean;
  session: boolean;
  sameSite: 'unspecified' | 'no_restriction' | 'lax' | 'strict';
  /** In seconds since 1970. */
  expirationDate?: number;
};
export type CookieFilter = {
  url?: string;
  name?: string;
  domain?: string;
  path?: string;
  secure?: boolean;
  session?: boolean;
  httpOnly?: boolean;
};
export type CookieDetails = { url: string } & Partial<Omit<Cookie, 'hostOnly' | 'session'>>;

/** What holds the cookies of open windows. */
export type LiveCookies = {
  get(): Promise<Protocol.Network.Cookie[]>;
  set(cookies: Protocol.Network.CookieParam[]): Promise<unknown>;
};

const SAME_SITE = { no_restriction: 'None', lax: 'Lax', strict: 'Strict' } as const;

export class Cookies {
  /**
   * The last known list. While a store is live it may lag behind the pages, so readers go through
   * get, which refreshes it first.
   */
  private kept: Cookie[];
  private live: Promise<LiveCookies> | undefined;

  /** Without a file the cookies last as long as the program. */
  constructor(private file: string | undefined) {
    this.kept = file ? readCookies(file) : [];
  }

  /** From now on Chromium holds them. */
  goLive(live: Promise<LiveCookies>) {
    // The store is filled before anyone can use it. Otherwise an early refresh would read an empty
    // store and keep would overwrite the saved cookies with nothing.
    const filled = live.then(async (store) => {
      if (this.kept.length) await store.set(this.kept.map(toParam));
      return store;
    });
    // Set at once, not after the filling, so that a get or set called right after goLive waits for
    // the store.
    this.live = filled;
    // If the store can't be had, the kept list serves alone again. The caller still sees the
    // failure through the returned promise.
    filled.catch(() => {
      this.live = undefined;
    });
    return filled;
  }

  async get(filter: CookieFilter = {}): Promise<Cookie[]> {
    await this.refresh();
    return this.kept.filter((cookie) => fits(cookie, filter));
  }

  async set(details: CookieDetails): Promise<void> {
    await this.put([fromDetails(details)]);
  }

  async remove(url: string, name: string): Promise<void> {
    const gone = await this.get({ url, name });
    // Removing means storing the same cookie with a date long past: keep drops it here, and the
    // live store gets that date too. Without session: false, keep would hold on to a session
    // cookie whatever its date.
    await this.put(gone.map((cookie) => ({ ...cookie, session: false, expirationDate: 1 })));
  }

  async clear() {
    await this.put((await this.get()).map((cookie) => ({ ...cookie, session: false, expirationDate: 1 })));
  }

  async flushStore() {
    // A refresh is enough, because keep writes the file before it returns.
    await this.refresh();
  }

  /** The `Cookie` header for a request. */
  async header(url: string): Promise<string> {
    const cookies = await this.get({ url });
    // Longer paths go first, so /a/b comes before /. Equal lengths keep their order. The array is
    // get's own filtered copy, so sorting leaves the kept list alone.
    cookies.sort((a, b) => b.path.length - a.path.length);
    return cookies.map(({ name, value }) => (name ? `${name}=${value}` : value)).join('; ');
  }

  /** Takes over what an answer sets. */
  async store(url: string, lines: string[]) {
    await this.put(lines.map((line) => parseCookie(line, new URL(url))).filter((cookie) => cookie !== undefined));
  }

  /** Fetches what the pages have changed, and writes it down. */
  async refresh() {
    if (!this.live) return;
    // A store that fails gives undefined, and the kept list stays as it was. An empty array is a
    // real answer and empties the list.
    const cookies = await this.live.then((store) => store.get()).catch(() => undefined);
    if (cookies) this.keep(cookies.map(fromChromium));
  }

  private async put(cookies: Cookie[]) {
    if (cookies.length === 0) return;
    // The domain is compared with its leading dot, so a host-only cookie of example.org and one
    // for .example.org exist side by side.
    const same = (a: Cookie, b: Cookie) => a.name === b.name && a.domain === b.domain && a.path === b.path;
    this.keep([...this.kept.filter((old) => !cookies.some((cookie) => same(cookie, old))), ...cookies]);
    // The whole batch goes on, expired cookies included: keep has dropped those only from the list
    // here, and the store has to learn of the removal as well.
    if (this.live) await (await this.live).set(cookies.map(toParam));
  }

  private keep(cookies: Cookie[]) {
    // Spares the disk when a refresh brings nothing new, which matters as every read refreshes.
    const before = JSON.stringify(this.kept);
    // Dates are in seconds and the clock in milliseconds. A session cookie has no date and stays
    // until it is replaced or removed.
    this.kept = cookies.filter((cookie) => cookie.session || cookie.expirationDate! * 1000 > Date.now());
    if (!this.file || JSON.stringify(this.kept) === before) return;
    mkdirSync(dirname(this.file), { recursive: true });
    // Written beside the file and then renamed over it, so a crash halfway leaves the old file
    // whole. Session cookies stay in memory only.
    writeFileSync(`${this.file}.tmp`, JSON.stringify(this.kept.filter((cookie) => !cookie.session)), { mode: 0o600 });
    renameSync(`${this.file}.tmp`, this.file);
    // The mode given on writing counts only for a newly made file; a leftover .tmp would have kept
    // its former permissions.
    chmodSync(this.file, 0o600);
  }
}

function readCookies(file: string): Cookie[] {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    // A missing or unreadable file starts an empty list.
    return [];
  }
}

function fits(cookie: Cookie, { url, name, domain, path, ...flags }: CookieFilter): boolean {
  if (!cookie.session && cookie.expirationDate! * 1000 <= Date.now()) return false;
  if (name !== undefined && cookie.name !== name) return false;
  if (path !== undefined && cookie.path !== path) return false;
  if (domain !== undefined && !isBelow(cookie.domain.replace(/^\./, ''), domain.replace(/^\./, ''))) return false;
  // What is left are the yes-or-no fields. Only those named in the filter are compared.
  for (const [flag, wanted] of Object.entries(flags)) if (cookie[flag as keyof Cookie] !== wanted) return false;
  return url === undefined || goesTo(cookie, new URL(url));
}

function goesTo(cookie: Cookie, { hostname, pathname, protocol }: URL): boolean {
  // The computer itself counts as secure even over plain http.
  const secure = protocol === 'https:' || hostname === '127.0.0.1' || hostname === 'localhost';
  if (cookie.secure && !secure) return false;
  const domain = cookie.domain.replace(/^\./, '');
  if (cookie.hostOnly ? hostname !== domain : !isBelow(hostname, domain)) return false;
  // The added slash makes the path end at a whole segment: /a covers /a and /a/b, but not /ab.
  return pathname === cookie.path || pathname.startsWith(cookie.path.replace(/\/?$/, '/'));
}

/**
 * The dot in front keeps notexample.org from passing as part of example.org.
 */
const isBelow = (host: string, domain: string) => host === domain || host.endsWith(`.${domain}`);

function fromDetails(details: CookieDetails): Cookie {
  const {
    url,
    name = '',
    value = '',
    domain,
    path = '/',
    secure,
    httpOnly = false,
    sameSite,
    expirationDate,
  } = details;
  const address = new URL(url);
  return {
    name,
    value,
    domain: domain ? `.${domain.replace(/^\./, '')}` : address.hostname,
    hostOnly: !domain,
    path,
    secure: secure ?? false,
    httpOnly,
    sameSite: sameSite ?? 'unspecified',
    session: expirationDate === undefined,
    ...(expirationDate !== undefined && { expirationDate }),
  };
}

function parseCookie(line: string, url: URL): Cookie | undefined {
  const [pair = '', ...attributes] = line.split(';');
  // Without "=" this is -1, and the pair "abc" becomes a cookie with an empty name and the value
  // "abc".
  const at = pair.indexOf('=');
  const given = new Map(
    attributes.map((attribute) => {
      const [name = '', ...value] = attribute.split('=');
      return [name.trim().toLowerCase(), value.join('=').trim()];
    }),
  );
  const domain = given.get('domain')?.replace(/^\./, '').toLowerCase();
  // A host may set cookies for itself and the domains above it, not for others.
  if (domain && !isBelow(url.hostname, domain)) return undefined;
  const age = given.get('max-age');
  // Max-Age wins over Expires: 60 means a minute from now, and 0 has expired by the time keep
  // looks. With neither, the empty date parses to NaN, which makes a session cookie.
  const expires = age ? Date.now() / 1000 + Number(age) : Date.parse(given.get('expires') ?? '') / 1000;
  const sameSite = { none: 'no_restriction', lax: 'lax', strict: 'strict' } as const;
  // Without a path that starts with "/", the cookie gets the folder of the request: /a/b gives /a,
  // and /a gives /.
  const path = given.get('path');
  return {
    name: pair.slice(0, Math.max(at, 0)).trim(),
    value: pair.slice(at + 1).trim(),
    domain: domain ? `.${domain}` : url.hostname,
    hostOnly: !domain,
    path: path?.startsWith('/') ? path : url.pathname.replace(/\/[^/]*$/, '') || '/',
    secure: given.has('secure'),
    httpOnly: given.has('httponly'),
    sameSite: sameSite[(given.get('samesite') ?? '').toLowerCase() as keyof typeof sameSite] ?? 'unspecified',
    session: Number.isNaN(expires),
    ...(!Number.isNaN(expires) && { expirationDate: expires }),
  };
}

function fromChromium(cookie: Protocol.Network.Cookie): Cookie {
  const { name, value, domain, path, secure, httpOnly, session, expires } = cookie;
  const sameSite = { None: 'no_restriction', Lax: 'lax', Strict: 'strict' } as const;
  return {
    name,
    value,
    domain,
    hostOnly: !domain.startsWith('.'),
    path,
    secure,
    httpOnly,
    session,
    sameSite: cookie.sameSite ? sameSite[cookie.sameSite] : 'unspecified',
    ...(!session && { expirationDate: expires }),
  };
}

/**
 * Two fields travel indirectly: hostOnly as an address in place of the domain, and session as a
 * missing expiry date.
 */
function toParam(cookie: Cookie): Protocol.Network.CookieParam {
  const { name, value, domain, path, secure, httpOnly, hostOnly, expirationDate, sameSite } = cookie;
  return {
    name,
    value,
    path,
    secure,
    httpOnly,
    // An address instead of a domain makes a cookie for this one host.
    ...(hostOnly ? { url: `${secure ? 'https' : 'http'}://${domain}${path}` } : { domain }),
    ...(expirationDate !== undefined && { expires: expirationDate }),
    ...(sameSite !== 'unspecified' && { sameSite: SAME_SITE[sameSite] }),
  };
}
