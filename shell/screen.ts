// Starts the one Chromium and gives each window a page of it. Addresses of the program's own schemes that stream come
// back from Chromium as web addresses, to a server here that asks the scheme's handler.
import { randomBytes } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { pathToFileURL } from 'node:url';
import { app, switches } from './app.ts';
import { type Channel, type Chromium, type Protocol, profileFree, startChromium } from './chromium.ts';
import { languageTag } from './computer.ts';
import { HANGS_MS } from './gone.ts';
import { allSessions, pages as pagesOfSession, type Session, session, streamed } from './session.ts';

/** Nobody who doesn't know this name gets anything from the server. */
const SECRET = `${randomBytes(16).toString('hex')}.invalid`;

/** What Chromium shows until the first window has a page. */
const START_PAGE = 'start.html';
export const isStartPage = (url: string) => url.startsWith('file:') && url.endsWith(`/Chromium/${START_PAGE}`);

/** The web address that stands for "{scheme}://". */
export const webAddress = (scheme: string) => `http://${scheme}.${SECRET}/`;
export const isOwnAddress = (url: string) => url.includes(`.${SECRET}/`);

export type Page = { target: string; channel: Channel; headless: boolean };

type Screen = Chromium & { userAgent: string };

let started: Promise<Screen> | undefined;
/** Whoever started this program has to know which Chromium belongs to it. */
export const watch = { started: (_pid: number) => {} };
let ended = false;
/** The window that Chromium opens by itself becomes the first one of the program. */
let spare = true;

export function startScreen() {
  chromium().catch(() => {});
}

export function chromium(): Promise<Screen> {
  started ??= start().catch(giveUp);
  return started;
}

/** A program that can show nothing has no use. */
function giveUp(error: Error): never {
  console.error(`Chromium doesn't start: ${error.message}`);
  app.exit(1);
  throw error;
}

async function start(): Promise<Screen> {
  const port = await listen();
  const profile = join(app.getPath('userData'), 'Chromium');
  const page = join(profile, START_PAGE);
  mkdirSync(profile, { recursive: true });
  writeFileSync(page, '<!doctype html><style>html{background:#0b0b0d}</style>');
  if (app.hasSingleInstanceLock()) await profileFree(profile);
  const running = startChromium({
    profile,
    locale: languageTag,
    // Everybody on this computer can read a command line, so the whole name isn't in it.
    flags: [`--host-resolver-rules=MAP *.invalid 127.0.0.1:${port}`, ...switches],
    page: pathToFileURL(page).href,
  });
  if (running.pid) watch.started(running.pid);
  const { browser } = running;
  browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    if (targetInfo.type === 'page') arrived(targetInfo.targetId, running.channel(sessionId));
  });
  browser.on('Target.targetDestroyed', ({ targetId }) => gone.get(targetId)?.());
  const filter = [{ type: 'page' }];
  const first = browser.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter,
  });
  browser.send('Target.setDiscoverTargets', { discover: true, filter }).catch(() => {});
  running.ended.then(() => {
    if (!ended) for (const tell of [...gone.values()]) tell();
  });
  const version = browser.send('Browser.getVersion');
  const [{ userAgent }] = await Promise.all([version, first]).catch(async () => {
    throw new Error(await running.ended);
  });
  return { ...running, userAgent };
}

/** Lets Chromium write down what the pages stored, and end. */
export async function endScreen() {
  if (!started || ended) return;
  ended = true;
  const running = await started.catch(() => undefined);
  // A Chromium that hangs must not keep the program.
  const within = (ms: number, work: Promise<unknown>) =>
    Promise.race([work.catch(() => {}), new Promise((resolve) => setTimeout(resolve, ms).unref())]);
  await within(1000, Promise.all(allSessions().map((session) => session.cookies.refresh().catch(() => {}))));
  if (running) await within(HANGS_MS, written());
  await running?.close();
}

/**
 * Chromium writes down what a page stored within some seconds, or when the page has gone, and forgets the rest when it ends
 * itself. It does one thing after the other, so what is asked of an empty page then is answered when all is written.
 */
async function written() {
  const { channel, target } = await openPage(session.defaultSession, 100, 100, 'minimized');
  await Promise.all([...pages.keys()].map((other) => other !== target && closePage(other)));
  const storage = { origin: 'https://nobody.invalid', storageTypes: 'local_storage' };
  await channel.send('Storage.clearDataForOrigin', storage);
}

const pages = new Map<string, Channel>();
const expecting = new Set<Promise<unknown>>();
const claimed = new Set<string>();
let firstArrived: (page: string) => void;
const firstPage = new Promise<string>((resolve) => {
  firstArrived = resolve;
});
/** Windows hear here that their page has gone. */
export const gone = new Map<string, () => void>();

function arrived(target: string, channel: Channel) {
  pages.set(target, channel);
  if (pages.size === 1) {
    firstArrived(target);
    return;
  }
  // A page that no window has asked for was opened by another page. Windows are only made by the program.
  Promise.allSettled([...expecting]).then(async () => {
    if (claimed.has(target)) return;
    // It shares the other page's process, which must not stay stopped. Nothing of it may load all the same.
    channel.send('Fetch.enable').catch(() => {});
    channel.send('Runtime.runIfWaitingForDebugger').catch(() => {});
    await closePage(target);
  });
}

export async function openPage(
  owner: Session,
  width: number,
  height: number,
  windowState?: Protocol.Browser.WindowState,
): Promise<Page> {
  const isFirst = spare && owner === session.defaultSession;
  if (isFirst) spare = false;
  const running = await chromium();
  const context = await contextOf(owner, running);
  let target: string;
  if (isFirst) target = await firstPage;
  else {
    const made = running.browser.send('Target.createTarget', {
      url: 'about:blank',
      newWindow: true,
      browserContextId: context,
      width,
      height,
      windowState,
    });
    const claim = made.then(({ targetId }) => claimed.add(targetId));
    expecting.add(claim);
    claim.finally(() => expecting.delete(claim)).catch(() => {});
    target = (await made).targetId;
  }
  claimed.add(target);
  const channel = pages.get(target);
  if (!channel) throw new Error('Chromium opened no page');
  return { target, channel, headless: running.headless };
}

pagesOfSession.clear = async (owner, storageTypes) => {
  const { channel, target } = await openPage(owner, 100, 100);
  await channel.send('Storage.clearDataForOrigin', { origin: '*', storageTypes });
  await closePage(target);
};

export async function closePage(target: string) {
  gone.delete(target);
  const { browser } = await chromium();
  await browser.send('Target.closeTarget', { targetId: target }).catch(() => {});
}

/** Each partition has a storage of its own in Chromium. Its cookies are brought along and kept by us. */
function contextOf(owner: Session, { browser, headless, userAgent }: Screen): Promise<string | undefined> {
  owner.context ??= (async () => {
    // Websites take a browser without a window for a machine.
    if (headless) owner.userAgent ||= userAgent.replace('Headless', '');
    const browserContextId = owner.partition
      ? (await browser.send('Target.createBrowserContext', { disposeOnDetach: true })).browserContextId
      : undefined;
    const filled = owner.cookies.goLive(
      Promise.resolve({
        get: async () => (await browser.send('Storage.getCookies', { browserContextId })).cookies,
        set: (cookies) => browser.send('Storage.setCookies', { browserContextId, cookies }),
      }),
    );
    owner.permissions().then((settled) => {
      for (const { permission, granted } of settled) {
        const setting = granted ? 'granted' : 'denied';
        browser.send('Browser.setPermission', { permission, setting, browserContextId }).catch(() => {});
      }
    });
    if (owner.partition) await filled;
    return browserContextId;
  })();
  return owner.context;
}

async function listen(): Promise<number> {
  if (streamed.size === 0) return 0;
  const server = createServer((request, response) => {
    serve(request, response).catch(() => response.destroy());
  });
  await new Promise<void>((resolve, reject) => {
    server.on('error', reject);
    server.listen(0, '127.0.0.1', resolve);
  });
  return (server.address() as AddressInfo).port;
}

async function serve(request: IncomingMessage, response: ServerResponse) {
  const [scheme = '', ...secret] = (request.headers.host ?? '').split('.');
  const handler = secret.join('.') === SECRET ? session.defaultSession.protocol.handlers.get(scheme) : undefined;
  if (!handler) {
    response.writeHead(404).end();
    return;
  }
  const headers = Object.entries(request.headers).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string' && entry[0] !== 'host',
  );
  const answer = await handler(new Request(`${scheme}:/${request.url}`, { method: request.method, headers }));
  response.writeHead(answer.status, Object.fromEntries(answer.headers));
  if (!answer.body || request.method === 'HEAD') {
    response.end();
    return;
  }
  const body = Readable.fromWeb(answer.body as import('node:stream/web').ReadableStream);
  body.on('error', () => response.destroy());
  response.on('close', () => body.destroy());
  body.pipe(response);
}
