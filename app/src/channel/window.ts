// A channel's own admin screen in a window of the player, signed in already.
import { BrowserWindow, type Session, session } from 'electron';
import { type ChannelSession, chSession } from '../account/channels.ts';
import { onSignedOut } from '../account/member.ts';
import { messageOf } from '../base/log.ts';
import { APP_NAME, appIcon } from '../base/platform.ts';
import type { Answer } from '../bridge/kinds.ts';
import { handle, push } from '../bridge/serve.ts';
import { keepInside } from '../window/outside.ts';

const TABS = 'upload tracks albums menus skins site ads guestbook domain stats analysis sites'.split(' ');
const LANG = /^[a-z]{2}(-[a-z]{2})?$/;
const DAY = 86_400;

const wins = new Map<number, BrowserWindow>();

handle('chAdminOpen', async (channel, wished, options = {}): Promise<Answer> => {
  const id = Number(channel) || 0;
  if (!id) return { ok: false, error: 'id' };
  const tab = wished && TABS.includes(wished) ? wished : 'tracks';
  const lang = LANG.test(options.lang ?? '') ? options.lang! : 'en';
  const title = String(options.title || APP_NAME).slice(0, 120);
  let way: ChannelSession;
  try {
    way = await chSession(id);
  } catch (error) {
    return { ok: false, error: messageOf(error).slice(0, 60) };
  }
  try {
    await signIn(id, way);
  } catch {
    return { ok: false, error: 'cookie' };
  }
  const open = wins.get(id);
  if (open) await turnTo(open, `${way.base}admin/#${tab}`, tab, title);
  else openWindow(id, `${way.base}admin/#${tab}`, lang, title);
  return { ok: true };
});

/**
 * Sites that share a deployment share its address, and a cookie says which of them is meant. With a store for each
 * channel, two windows never write into the same site.
 */
const storeOf = (id: number): Session => session.fromPartition(`tvr-admin-${id}`);

async function signIn(id: number, { base, session: value, exp }: ChannelSession) {
  await storeOf(id).cookies.set({
    url: new URL(base).origin,
    name: 'tvr_s',
    value,
    path: '/',
    httpOnly: true,
    sameSite: 'strict',
    secure: base.startsWith('https:'),
    expirationDate: exp || Math.floor(Date.now() / 1000) + DAY,
  });
}

async function turnTo(window: BrowserWindow, address: string, tab: string, title: string) {
  window.setTitle(title);
  await window.webContents
    .executeJavaScript(`location.hash = ${JSON.stringify(tab)}`)
    .catch(() => window.loadURL(address).catch(() => {}));
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}

function openWindow(id: number, address: string, lang: string, title: string) {
  const window = new BrowserWindow({
    icon: appIcon(),
    width: 1200,
    height: 880,
    minWidth: 720,
    minHeight: 520,
    backgroundColor: '#0b0b0d',
    autoHideMenuBar: true,
    title,
    webPreferences: {
      session: storeOf(id),
      contextIsolation: true,
      sandbox: true,
      nodeIntegration: false,
      spellcheck: false,
    },
  });
  wins.set(id, window);
  const { origin } = new URL(address);
  window.on('page-title-updated', (event) => event.preventDefault());
  keepInside(window, (url) => URL.canParse(url) && new URL(url).origin === origin);
  window.webContents.once('did-finish-load', () => settle(window, id, lang).catch(() => {}));
  window.on('closed', () => {
    wins.delete(id);
    push('onChAdminClosed', { id });
  });
  // A site that can't be reached leaves the window to the artist, who may try again.
  window.loadURL(address).catch(() => {});
}

/** The screen takes the player's language, and a session that the site no longer knows is renewed. */
async function settle(window: BrowserWindow, id: number, lang: string) {
  const [spoke, isIn] = (await window.webContents.executeJavaScript(`(async () => {
    const before = localStorage.getItem('tvr_lang');
    localStorage.setItem('tvr_lang', ${JSON.stringify(lang)});
    const status = await fetch('../api/auth/status', { cache: 'no-store' }).then((answer) => answer.json(), () => ({}));
    return [before, status.logged_in !== false];
  })()`)) as [string | null, boolean];
  if (!isIn) await signIn(id, await chSession(id, true));
  if (!isIn || spoke !== lang) window.webContents.reload();
}

onSignedOut(async () => {
  for (const id of wins.keys()) await storeOf(id).clearStorageData({ storages: ['cookies'] });
});
