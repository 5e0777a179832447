// Partitions: the cookies, rules and addresses that windows and requests of one kind share.
import { join } from 'node:path';
import { app } from './app.ts';
import type { Protocol } from './chromium.ts';
import { Cookies } from './cookies.ts';

/**
 * A name maps to one value, or to a list when the same header occurs more than once.
 */
export type Headers = Record<string, string | string[]>;
export type ResourceType =
  | 'mainFrame'
  | 'subFrame'
  | 'stylesheet'
  | 'script'
  | 'image'
  | 'font'
  | 'object'
  | 'xhr'
  | 'ping'
  | 'media'
  | 'webSocket'
  | 'other';
/**
 * An empty `urls` list means all addresses, and a missing `types` means all kinds of resource;
 * `concerns` reads it that way.
 */
export type RequestFilter = { urls: string[]; types?: ResourceType[] };
export type RequestDetails = { id: number; url: string; method: string; resourceType: ResourceType; timestamp: number };
export type BeforeRequest = (
  details: RequestDetails,
  callback: (answer: { cancel?: boolean; redirectURL?: string }) => void,
) => void;
export type HeadersReceived = (
  details: RequestDetails & { statusCode: number; statusLine: string; responseHeaders?: Headers },
  callback: (answer: { cancel?: boolean; responseHeaders?: Headers; statusLine?: string }) => void,
) => void;
export type SchemeHandler = (request: Request) => Response | Promise<Response>;
type PermissionHandler = (
  webContents: never,
  permission: string,
  callback: (granted: boolean) => void,
  details: Record<string, never>,
) => void;
type PermissionCheck = (
  webContents: null,
  permission: string,
  requestingOrigin: string,
  details: Record<string, never>,
) => boolean;

/**
 * What `rule` makes of the two ways to call a setter. No listener means no rule, so the field is
 * undefined then.
 */
type Rule<Listener> = { filter: RequestFilter; listener: Listener };

/** One listener of each kind, as in Electron: a second one takes the first one's place. */
class WebRequest {
  before: Rule<BeforeRequest> | undefined;
  received: Rule<HeadersReceived> | undefined;
  /** Open pages hear here that a rule has changed. */
  readonly watchers = new Set<() => void>();

  onBeforeRequest(filter: RequestFilter, listener: BeforeRequest | null): void;
  onBeforeRequest(listener: BeforeRequest | null): void;
  /**
   * Takes a filter and a listener, a listener alone, or null. The rule is stored before the
   * watchers run, so a watcher that reads it finds the new state, also when the rule was just
   * taken away.
   */
  onBeforeRequest(filter: RequestFilter | BeforeRequest | null, listener?: BeforeRequest | null) {
    this.before = rule(filter, listener);
    for (const changed of this.watchers) changed();
  }
  onHeadersReceived(filter: RequestFilter, listener: HeadersReceived | null): void;
  onHeadersReceived(listener: HeadersReceived | null): void;
  onHeadersReceived(filter: RequestFilter | HeadersReceived | null, listener?: HeadersReceived | null) {
    this.received = rule(filter, listener);
    for (const changed of this.watchers) changed();
  }
}

/**
 * Sorts out the arguments of both setters. An object with `urls` is a filter and needs a listener
 * beside it; without one the result is undefined, which removes the rule. A listener alone gets an
 * empty `urls` list and so applies to all addresses.
 */
function rule<L extends object>(filter: RequestFilter | L | null, listener?: L | null): Rule<L> | undefined {
  if (!filter) return undefined;
  if ('urls' in filter) return listener ? { filter, listener } : undefined;
  return { filter: { urls: [] }, listener: filter };
}

/**
 * Both halves of the filter must fit. An empty `types` list fits nothing, unlike an empty `urls`
 * list, which fits everything.
 */
export function concerns(filter: RequestFilter, type: ResourceType, url: string): boolean {
  if (filter.types && !filter.types.includes(type)) return false;
  return filter.urls.length === 0 || filter.urls.some((pattern) => fitsPattern(pattern, url));
}

/**
 * The star stands for any run of characters, also none, and the rest of the pattern counts
 * literally. The whole address must fit, not a part of it.
 */
function fitsPattern(pattern: string, url: string): boolean {
  if (pattern === '<all_urls>') return true;
  // `file:*.js` is split into `file:` and `.js`, the dot is escaped, and the result is
  // `^file:.*\.js$`. It takes `file:/a/b.js` but not `file:/a/b.json`.
  const parts = pattern.split('*').map((part) => part.replace(/[.+?^${}()|[\]\\]/g, '\\$&'));
  return new RegExp(`^${parts.join('.*')}$`).test(url);
}

/**
 * The handlers of one session, one for each scheme. Unlike the listeners of `WebRequest`, a second
 * handler does not replace the first but throws; `unhandle` has to come before it.
 */
class Protocols {
  readonly handlers = new Map<string, SchemeHandler>();
  handle(scheme: string, handler: SchemeHandler) {
    if (this.handlers.has(scheme)) throw new Error(`Failed to register protocol: ${scheme}`);
    this.handlers.set(scheme, handler);
  }
  unhandle(scheme: string) {
    this.handlers.delete(scheme);
  }
  isProtocolHandled = (scheme: string) => this.handlers.has(scheme);
}

/** What pages may ask for without a rule, as in Electron. */
const PERMISSIONS: Record<string, Protocol.Browser.PermissionDescriptor> = {
  'clipboard-read': { name: 'clipboard-read' },
  'clipboard-sanitized-write': { name: 'clipboard-write' },
  notifications: { name: 'notifications' },
  geolocation: { name: 'geolocation' },
};

/** What pages may keep, by Electron's name and Chromium's. */
const STORAGES: Record<string, string> = {
  filesystem: 'file_systems',
  indexdb: 'indexeddb',
  localstorage: 'local_storage',
  serviceworkers: 'service_workers',
  cachestorage: 'cache_storage',
};
/** Filled in by the module that has the pages. */
export const pages = { clear: async (_owner: Session, _storageTypes: string) => {} };

/**
 * State that windows of one partition share. Sessions come from `session.defaultSession` and
 * `session.fromPartition`, which keep one object for each name; one made directly would be missing
 * from `allSessions`.
 */
export class Session {
  readonly cookies: Cookies;
  readonly webRequest = new WebRequest();
  readonly protocol = new Protocols();
  userAgent = '';
  /** Chromium's storage for this partition; empty for its own lasting one. Set by the first window. */
  context: Promise<string | undefined> | undefined;
  private mayAsk: PermissionHandler | undefined;
  private mayHave: PermissionCheck | undefined;

  /**
   * `persist:main` gives the name `main` and the file `Partitions/main/cookies.json` in the user
   * data folder. Encoding keeps a slash in the name from making a further folder. Without the
   * prefix, or with nothing after it, `Cookies` gets undefined for its file.
   */
  constructor(readonly partition: string) {
    const name = /^persist:(.+)/.exec(partition)?.[1];
    this.cookies = new Cookies(
      name && join(app.getPath('userData'), 'Partitions', encodeURIComponent(name), 'cookies.json'),
    );
    // Listeners run inside the constructor, before the session is stored, so `allSessions` does
    // not list it yet.
    app.emit('session-created', this);
  }

  setUserAgent(userAgent: string) {
    this.userAgent = userAgent;
  }

  /**
   * Null takes the handler away. `permissions` reads both handlers when it is called, so a later
   * change shows only in its next call.
   */
  setPermissionRequestHandler(handler: PermissionHandler | null) {
    this.mayAsk = handler ?? undefined;
  }
  setPermissionCheckHandler(handler: PermissionCheck | null) {
    this.mayHave = handler ?? undefined;
  }

  /** Chromium asks nobody who isn't looking at it, so the answers are settled before a page can need them. */
  async permissions(): Promise<{ permission: Protocol.Browser.PermissionDescriptor; granted: boolean }[]> {
    // Asks about all the entries at once and keeps their order in the result. The request handler
    // must call its callback for each name, because the whole answer waits for the slowest.
    return Promise.all(
      Object.entries(PERMISSIONS).map(async ([name, permission]) => ({
        permission,
        granted: await new Promise<boolean>((resolve) => {
          // A check handler that says false settles the matter. Any other answer of it still
          // leaves the request handler to decide, and without a request handler the permission is
          // granted. No page is involved, so the handlers get null or undefined for it.
          if (this.mayHave?.(null, name, '', {}) === false) resolve(false);
          else if (this.mayAsk) this.mayAsk(undefined as never, name, resolve, {});
          else resolve(true);
        }),
      })),
    );
  }

  /**
   * Without a list everything goes. `['cookies']` clears the cookies and leaves `others` empty, so
   * the pages are not bothered.
   */
  async clearStorageData({ storages }: { storages?: string[] } = {}) {
    if (!storages || storages.includes('cookies')) await this.cookies.clear();
    // The order follows `STORAGES`, not the caller: `['localstorage', 'indexdb']` becomes
    // `indexeddb,local_storage`. Names that the table lacks are dropped.
    const others = Object.keys(STORAGES).filter((name) => storages?.includes(name) ?? true);
    // Before its first window a partition holds nothing but cookies.
    if (others.length && this.context) await pages.clear(this, others.map((name) => STORAGES[name]!).join());
  }
  async clearCache() {}
  /** Nothing to do before the end, when all of it is written (`screen.ts`). */
  flushStorageData() {}
}

/**
 * Keyed by the full name, prefix included, so `persist:a` and `a` are two sessions. The default
 * session is not in here.
 */
const partitions = new Map<string, Session>();
/** The one that windows without a partition of their own use. */
let usual: Session | undefined;

export const session = {
  // Made at the first reading, which also emits `session-created`.
  get defaultSession() {
    return (usual ??= new Session(''));
  },
  fromPartition(partition: string): Session {
    if (!partition) return session.defaultSession;
    const known = partitions.get(partition) ?? new Session(partition);
    partitions.set(partition, known);
    return known;
  },
};

/**
 * Lists the default session first if it exists, but does not create it. The array is a new one at
 * each call.
 */
export const allSessions = () => [...(usual ? [usual] : []), ...partitions.values()];

type Privileges = { standard?: boolean; secure?: boolean; stream?: boolean; corsEnabled?: boolean };
/** Schemes whose media may be streamed. */
export const streamed = new Set<string>();

export const protocol = {
  // Of the privileges only `stream` has an effect here. A scheme has to be in `streamed` before a
  // window builds its page script, which copies the set.
  registerSchemesAsPrivileged(schemes: { scheme: string; privileges?: Privileges & Record<string, boolean> }[]) {
    if (app.isReady()) throw new Error('protocol.registerSchemesAsPrivileged should be called before app is ready');
    for (const { scheme, privileges } of schemes) if (privileges?.stream) streamed.add(scheme);
  },
  // These three work on the default session and create it if need be. Other partitions have
  // handlers of their own in their session's `protocol`.
  handle: (scheme: string, handler: SchemeHandler) => session.defaultSession.protocol.handle(scheme, handler),
  unhandle: (scheme: string) => session.defaultSession.protocol.unhandle(scheme),
  isProtocolHandled: (scheme: string) => session.defaultSession.protocol.isProtocolHandled(scheme),
};
