// Signing in happens on the service's own pages: in a small window, or in the default browser, which then hands the login
// over to the program. The program never sees a password.
import { createHash, randomBytes } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { BrowserWindow, session } from 'electron';
import { ask } from '../base/ask.ts';
import { ACCOUNT_PARTITION, BASE } from '../base/http.ts';
import { isMac } from '../base/platform.ts';
import { handle, push } from '../bridge/serve.ts';
import { flushBox } from '../play/outbox.ts';
import { hardQuit } from '../program/quit.ts';
import { bringForward, mainWindow } from '../window/mainwindow.ts';
import { keepInside, openInBrowser } from '../window/outside.ts';
import type { MemberAnswer } from './bridge.ts';
import { accMe, holdSignIn, pubMember } from './member.ts';
import { webPrefix } from './web.ts';

const WIDTH = 520;
const HEIGHT = 780;
/** How often and how long the program asks whether the member has agreed in the browser. */
const ASK_MS = 3000;
const PATIENCE_MS = 600_000;

/** How the sign-in window came to its end. */
type Way = 'member' | 'closed' | 'browser';

let signIn: { window?: BrowserWindow } | undefined;
/** Counts the sign-ins. A new one ends the waiting for the browser of those before it. */
let runs = 0;

async function login(lang: string): Promise<MemberAnswer> {
  if (signIn) {
    signIn.window?.focus();
    return { member: pubMember(), busy: true };
  }
  runs++;
  const before = pubMember();
  signIn = {};
  let way: Way;
  try {
    await flushBox();
    way = hardQuit ? 'closed' : await throughWindow(lang, signIn);
  } finally {
    signIn = undefined;
  }
  if (way === 'member') return { member: pubMember() };
  if (way === 'browser') return throughBrowser(lang);
  // The service may have been out of reach just when the member had signed in.
  const { member } = await accMe();
  return member && !before ? { member } : { member, cancelled: true };
}

/** Shows the service's sign-in page until a member appears, the person closes it, or the way leads to the browser. */
function throughWindow(lang: string, own: { window?: BrowserWindow }): Promise<Way> {
  const { chrome } = process.versions;
  // Sign-in pages refuse embedded browsers that name themselves.
  const system = isMac() ? 'Macintosh; Intel Mac OS X 10_15_7' : 'Windows NT 10.0; Win64; x64';
  const agent = `Mozilla/5.0 (${system}) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${chrome} Safari/537.36`;
  if (chrome) session.fromPartition(ACCOUNT_PARTITION).setUserAgent(agent);

  const window = new BrowserWindow({
    ...overMainWindow(),
    width: WIDTH,
    height: HEIGHT,
    minWidth: 420,
    minHeight: 560,
    title: 'Tavrin',
    backgroundColor: '#0b0b0d',
    autoHideMenuBar: true,
    webPreferences: { partition: ACCOUNT_PARTITION, contextIsolation: true, sandbox: true, nodeIntegration: false },
  });
  own.window = window;
  holdSignIn(true);
  window.removeMenu();
  window.on('page-title-updated', (event) => event.preventDefault());

  return new Promise((resolve) => {
    let way: Way = 'closed';
    const end = (how: Way) => {
      way = how;
      if (!window.isDestroyed()) window.close();
    };
    keepInside(
      window,
      (url) => roadTo(url) === 'stay',
      (url) => (roadTo(url) === 'browser' ? end('browser') : openInBrowser(url)),
    );
    window.webContents.on('did-navigate', async () => {
      const { member, offline } = await accMe();
      if (member && !offline) end('member');
    });
    window.on('closed', () => {
      holdSignIn(false);
      resolve(way);
    });
    const prefix = webPrefix(lang);
    // A page that doesn't load leaves the window to the person.
    window.loadURL(`${BASE}${prefix}/login?next=${encodeURIComponent(`${prefix}/`)}`).catch(() => {});
  });
}

/** Where an address belongs that the sign-in page leads to. Google's own sign-in only works in a real browser. */
export function roadTo(url: string): 'stay' | 'browser' | 'away' {
  const { origin, hostname, pathname } = new URL(url);
  if (origin === new URL(BASE).origin) return pathname.endsWith('/auth/google') ? 'browser' : 'stay';
  return /(^|\.)google\.com$/.test(hostname) ? 'browser' : 'away';
}

function overMainWindow() {
  const parent = mainWindow();
  if (!parent) return { center: true };
  const { x, y, width, height } = parent.getBounds();
  return { parent, x: Math.round(x + (width - WIDTH) / 2), y: Math.round(y + (height - HEIGHT) / 2) };
}

/** The member agrees in the default browser; who holds the secret then gets the login. */
async function throughBrowser(lang: string): Promise<MemberAnswer> {
  const run = ++runs;
  const secret = randomBytes(32).toString('hex');
  openInBrowser(`${BASE}${webPrefix(lang)}/pc-link/${createHash('sha256').update(secret).digest('hex')}`);
  push('account.onBrowser', true);
  const end = performance.now() + PATIENCE_MS;
  let linked = false;
  while (performance.now() < end) {
    await sleep(ASK_MS);
    if (run !== runs) break;
    linked ||= await claim(secret);
    if (!linked) continue;
    const { member, offline } = await accMe();
    if (!member || offline) continue;
    bringForward();
    return { member };
  }
  return { member: pubMember(), cancelled: true };
}

async function claim(secret: string): Promise<boolean> {
  const url = `${BASE}/api/v1/pc-link/claim`;
  const options = { method: 'POST', send: { s: secret }, account: true, timeout: 15_000 };
  const answer = await ask(url, options).catch(() => undefined);
  return answer?.json.linked === true;
}

handle('account.login', login);
