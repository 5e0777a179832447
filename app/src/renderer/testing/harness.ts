/// <reference types="node" />
// Opens the built player page in Chromium, with its real content policy and a double of the bridge, for tests and for
// pictures. The build must be there (`npx vitest` makes it, `TVR_BUILD=page` makes this part alone).
//
//   const player = await openPage({ snapshot: demoCatalog(), store: { likes: [1] }, now: '2026-03-14T21:04:00' });
//   await player.page.click('text=Umbrella Weather');                 // `page` is a Playwright page
//   expect(player.calls('queuePlay')).toEqual([[{ track_id: 3, … }]]); // what the page has asked, argument lists
//   await player.push('onSnapshot', newer);                            // what the main process would tell
//   await player.close();                                              // throws when the page met an error
//
// `bridge` answers requests by their full name: { 'account.me': () => ({ member }), lyrics: () => '[00:01.00]La' }.
// What it doesn't name is answered as by a new installation: no member, no plays waiting, settings saved in memory.
// With `now` the page's clock starts there and runs on; `player.page.clock.fastForward(1800)` moves it, so no test waits.
// `entry` runs another program in the page's document: a module that registers views of its own and calls `start`, for
// what no screen shows by itself (framepage.ts does that for the frame).
// Pictures and sounds of https://art.test/ come from local/demo/art; `files` adds further folders, with ranges. In tests,
// where nobody looks, every picture is a dot: real ones cost a fifth of a page's start.

import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { extname, join, normalize } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import type { Page, Route } from 'playwright-core';
import { generateSnapshot } from '../../../../local/demo/catalog.ts';
import { leaveTab, openTab } from '../../../../local/tabs.ts';
import { LANGUAGES } from '../../../common/languages.ts';
import type { Snapshot } from '../../../common/snapshot.ts';
import { type Events, type Requests, TABLE } from '../../bridge/table.ts';
import type { SettingsView } from '../../program/bridge.ts';

const ROOT = fileURLToPath(new URL('../../../../', import.meta.url));
const PAGE = 'https://player.test/';
/** From so many characters on a text goes to the page as a file: a large catalog would take minutes otherwise. */
const LONG_TEXT = 1_000_000;
/** On a busy computer a large catalog takes its time. */
const START_MS = 120_000;
const TYPES: Record<string, string> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.woff2': 'font/woff2',
  '.webp': 'image/webp',
  '.png': 'image/png',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.json': 'application/json',
};

const DOT = Buffer.from('R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7', 'base64');

export type PageOptions = {
  /** Without a catalog the service can't be reached. */
  snapshot?: Snapshot | null;
  settings?: Partial<SettingsView>;
  /** The page's own storage, by key without its prefix. */
  store?: Record<string, unknown>;
  bridge?: { [Name in keyof Requests]?: (...args: Parameters<Requests[Name]>) => unknown };
  size?: [width: number, height: number];
  /** Where the page's clock starts. */
  now?: string | number | Date;
  timezone?: string;
  platform?: string;
  reducedMotion?: boolean;
  /** A module to run in place of the program, bundled on the way. */
  entry?: URL;
  /** Folders behind web addresses: { 'https://songs.test/': '/tmp/songs' }. */
  files?: Record<string, string>;
};

/** Tests write a catalog as a record; the page gets the file. */
type News<Name extends keyof Events> = Name extends 'onSnapshot' ? [Snapshot] : Parameters<Events[Name]>;

export type OpenPage = {
  page: Page;
  /** The arguments of every request of that name so far. */
  calls<Name extends keyof Requests>(name: Name): Parameters<Requests[Name]>[];
  push<Name extends keyof Events>(name: Name, ...payload: News<Name>): Promise<void>;
  /** A picture of the window, once its images and fonts are there. */
  picture(file: string): Promise<void>;
  close(): Promise<void>;
};

/** The demo catalog, always the same for the same size and day. */
export function demoCatalog(tracks = 600, now: string | number = '2026-03-14T21:04:00Z'): Snapshot {
  return generateSnapshot({
    tracks,
    now: new Date(now).getTime(),
    base: 'https://tavrin.test',
    picture: ({ art }) => `https://art.test/covers/${art}.webp`,
    audio: (key) => `https://songs.test/a/${key}`,
    lyrics: (key) => `https://songs.test/l/${key}`,
    home: (handle) => `https://${handle}.example/`,
  });
}

/** Programs that stand in for the page's own, bundled once. */
const bundles = new Map<string, Promise<string>>();

export async function openPage(options: PageOptions = {}): Promise<OpenPage> {
  const [width, height] = options.size ?? [1440, 900];
  const page = await openTab({
    viewport: { width, height },
    locale: 'en-US',
    timezoneId: options.timezone ?? 'UTC',
    reducedMotion: options.reducedMotion ? 'reduce' : 'no-preference',
  });
  if (options.now !== undefined) await page.clock.install({ time: options.now });

  const errors: string[] = [];
  page.on('pageerror', (error) => errors.push(error.stack ?? String(error)));
  page.on('console', (message) => {
    if (/Content Security Policy|Refused to/.test(message.text())) errors.push(message.text());
  });

  const folders = {
    [PAGE]: join(process.env['TVR_DIST'] || join(ROOT, 'dist'), 'src/renderer'),
    'https://art.test/': join(ROOT, 'local/demo/art'),
    ...options.files,
  };
  await page.route('**', (route) => serve(route, folders));
  if (options.entry) {
    const body = await bundled(options.entry);
    await page.route(`${PAGE}app.js`, (route) => route.fulfill({ contentType: 'text/javascript', body }));
  }

  const asked: { name: string; args: unknown[] }[] = [];
  const settings = { ...newSettings(), ...options.settings };
  const answers = { ...newInstallation(settings, options.snapshot ?? null), ...options.bridge } as Record<
    string,
    (...args: unknown[]) => unknown
  >;
  await page.exposeFunction('harnessAsk', async (name: string, args: unknown[]) => {
    asked.push({ name, args });
    return letter(page, await answers[name]?.(...args));
  });
  await page.addInitScript(bridgeDouble, {
    members: members(TABLE),
    settings,
    store: options.store ?? {},
    platform: options.platform ?? 'win32',
  });
  await page.goto(`${PAGE}index.html`);
  // The first view, or the note that there is none.
  await page.waitForSelector('#center > .hero-bg, #center [data-act="retry"]', {
    state: 'attached',
    timeout: START_MS,
  });

  return {
    page,
    calls: (name) => asked.filter((call) => call.name === name).map((call) => call.args) as never,
    async push(name, ...payload) {
      const news = await letter(page, payload[0]);
      await page.evaluate((given) => (globalThis as unknown as Receiving).harnessPush(given.name, given.news), {
        name: name as string,
        news,
      });
      // A new catalog takes its time; tests go on when it is on the screen.
      if (name === 'onSnapshot') {
        await page.waitForSelector('#center:not([aria-busy])', { state: 'attached', timeout: START_MS });
      }
    },
    async picture(file) {
      await page.evaluate(async () => {
        await document.fonts.ready;
        // A picture that nobody sees is never loaded, so there is no waiting for it.
        const images = [...document.images].filter((image) => {
          const { top, bottom, width } = image.getBoundingClientRect();
          const pane = (image.closest('#center, .lib-list, .side-scroll') ?? document.body).getBoundingClientRect();
          return width > 0 && bottom > pane.top && top < pane.bottom;
        });
        await Promise.all(images.map((image) => image.decode().catch(() => {})));
      });
      await page.screenshot({ path: file });
    },
    async close() {
      await leaveTab(page);
      if (errors.length) throw new Error(`The page met errors:\n${errors.join('\n')}`);
    },
  };
}

function bundled(entry: URL): Promise<string> {
  let bundle = bundles.get(entry.href);
  if (!bundle) {
    bundle = build({
      entryPoints: [fileURLToPath(entry)],
      bundle: true,
      write: false,
      format: 'iife',
      target: 'chrome130',
    }).then(({ outputFiles }) => outputFiles[0]!.text);
    bundles.set(entry.href, bundle);
  }
  return bundle;
}

/** A value on its way into the page: its text, or the number under which the page has put down a long one. */
type Letter = string | number;

async function letter(page: Page, value: unknown): Promise<Letter> {
  const text = JSON.stringify(value) ?? '';
  if (text.length < LONG_TEXT) return text;
  const folder = mkdtempSync(join(tmpdir(), 'page-'));
  try {
    const file = join(folder, 'text');
    writeFileSync(file, text);
    const field = await page.evaluateHandle(() => Object.assign(document.createElement('input'), { type: 'file' }));
    await field.setInputFiles(file);
    return await field.evaluate(async ({ files }) => {
      const { harnessTexts } = globalThis as unknown as Receiving;
      return harnessTexts.push(await files![0]!.text()) - 1;
    });
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

export type Receiving = {
  harnessPush(name: string, news: Letter): void;
  /** The same with the value itself. */
  harnessTell(name: string, value: unknown): void;
  harnessTexts: string[];
};
type Member = { path: string; kind: string };

/** Runs in the page before its own scripts. */
function bridgeDouble(given: {
  members: Member[];
  settings: object;
  store: Record<string, unknown>;
  platform: string;
}) {
  const page = globalThis as unknown as Receiving & {
    tvr: Record<string, unknown>;
    harnessAsk(name: string, args: unknown[]): Promise<Letter>;
  };
  page.harnessTexts = [];
  const read = (news: Letter) => {
    const text = typeof news === 'number' ? page.harnessTexts[news]! : news;
    return text ? JSON.parse(text) : undefined;
  };
  const file = (catalog: unknown) => catalog && new TextEncoder().encode(JSON.stringify(catalog));
  if (!sessionStorage.getItem('harness')) {
    sessionStorage.setItem('harness', 'filled');
    for (const [key, value] of Object.entries(given.store)) localStorage.setItem(`tvr.${key}`, JSON.stringify(value));
  }
  const listeners: Record<string, ((value: unknown) => void)[]> = {};
  const tvr: Record<string, unknown> = { platform: given.platform };
  for (const { path, kind } of given.members) {
    const steps = path.split('.');
    const name = steps.pop() ?? '';
    let group = tvr;
    for (const step of steps) group = (group[step] ??= {}) as Record<string, unknown>;
    if (kind === 'event') group[name] = (listener: (value: unknown) => void) => (listeners[path] ??= []).push(listener);
    else if (kind === 'sync') group[name] = () => structuredClone(given.settings);
    else {
      group[name] = async (...args: unknown[]) => {
        const answer = read(await page.harnessAsk(path, args));
        return path === 'snapshot' || path === 'refresh' ? { ...answer, data: file(answer.data) } : answer;
      };
    }
  }
  page.tvr = tvr;
  page.harnessTell = (name, value) => {
    for (const listener of listeners[name] ?? []) listener(value);
  };
  page.harnessPush = (name, news) => page.harnessTell(name, name === 'onSnapshot' ? file(read(news)) : read(news));
}

function members(table: object, before = ''): Member[] {
  return Object.entries(table).flatMap(([name, entry]) =>
    typeof entry.kind === 'string' ? [{ path: before + name, kind: entry.kind }] : members(entry, `${before}${name}.`),
  );
}

function newSettings(): SettingsView {
  return {
    lang: 'en',
    snapEvery: 10,
    sendEvery: 30,
    local: { show: true, folders: [] },
    seen: {},
    mainCh: 0,
    chartCountry: '',
    chartLang: '',
    langs: Object.keys(LANGUAGES),
    snapMin: 10,
    pollSnap: null,
    pollSend: null,
    install: '1.12.0-1',
    country: 'KR',
    gamesTest: false,
  };
}

function newInstallation(settings: SettingsView, snapshot: Snapshot | null): PageOptions['bridge'] {
  return {
    snapshot: () => (snapshot ? { data: snapshot, fresh: false } : { data: null, error: 'net' }),
    refresh: () => (snapshot ? { ok: true, changed: false, data: snapshot } : { ok: false, error: 'net' }),
    outboxStart: () => ({ pending: 0, sent_at: 0 }),
    sendNow: () => ({ ok: true, sent: 0, counted: 0 }),
    setSettings: (patch) => Object.assign(settings, patch, patch.seen && { seen: { ...settings.seen, ...patch.seen } }),
    lyrics: () => null,
    prompt: () => ({ state: 'off' }),
    toTray: () => true,
    'account.me': () => ({ member: null }),
    'gb.me': () => ({ has: false, verified: true, artists: [] }),
    'gb.list': () => ({ ok: false, error: 'net' }),
    'account.login': () => ({ member: null, cancelled: true }),
    'account.logout': () => ({ member: null }),
  };
}

/** A file of one of the folders, in one piece or as the range that a media element asks for. */
async function serve(route: Route, folders: Record<string, string>): Promise<void> {
  const url = route
    .request()
    .url()
    .replace(/[?#].*$/, '');
  const base = Object.keys(folders).find((address) => url.startsWith(address));
  const file = base && join(folders[base]!, normalize(`/${decodeURIComponent(url.slice(base.length))}`));
  const headers = { 'access-control-allow-origin': '*', 'accept-ranges': 'bytes' };
  if (!file || !existsSync(file)) return route.fulfill({ status: 404, headers });
  const contentType = TYPES[extname(file)] ?? 'application/octet-stream';
  if (process.env['VITEST'] && contentType.startsWith('image/')) {
    return route.fulfill({ status: 200, headers, contentType: 'image/gif', body: DOT });
  }
  const body = readFileSync(file);
  const range = /^bytes=(\d+)-(\d*)$/.exec(route.request().headers()['range'] ?? '');
  if (!range) return route.fulfill({ status: 200, headers, contentType, body });
  const from = Number(range[1]);
  const to = Math.min(range[2] ? Number(range[2]) : body.length - 1, body.length - 1);
  return route.fulfill({
    status: 206,
    headers: { ...headers, 'content-range': `bytes ${from}-${to}/${body.length}` },
    contentType,
    body: body.subarray(from, to + 1),
  });
}
