// The artist's corner beside the language choice: the way in, and from there to the admin screen. The page is the same for
// everybody, so only browsers that were logged in before ask the site who they are; a cookie without a secret says so.
import { html, type Markup } from '../../../../common/html.ts';
import { makeDialog, openDialog } from '../shared/dialogs.ts';
import { ask, type Refusal } from '../shared/request.ts';
import { t } from '../shared/texts.ts';
import { afterRender, page } from './page.ts';

/**
 * The name must stand at the start or after a semicolon, so a cookie whose name merely ends in
 * tvr_li does not count.
 */
const HINT = /(^|;\s*)tvr_li=1/;
const VERSION = /^[0-9a-f]{8}$/;
/**
 * Pixels between the menu and its button, and between the menu and the window's edges.
 */
const GAP = 8;
/** Sections of the admin screen by their texts. */
const LINKS = {
  'acct.admin': '',
  'acct.upload': '#upload',
  'acct.albums': '#albums',
  'acct.skins': '#skins',
  'acct.site': '#site',
  'acct.ads': '#ads',
};
/**
 * Kept apart from LINKS because menuMarkup adds it only where there are several sites.
 */
const SITES = { 'acct.sites': '#sites' };
/**
 * Only these codes have texts of their own here; logIn leaves all others to TVR.errText.
 */
const REFUSALS: Record<string, string> = {
  'err.auth.wrong_login': 'acct.err_wrong',
  'err.auth.locked': 'acct.err_locked',
  'err.auth.no_admin': 'acct.err_none',
};

declare global {
  interface TvrGlobal {
    /** Comes with a script of its own: the list of the artist's sites. */
    switcher?: { mount(box: HTMLElement, options: { tab: string }): void };
  }
}

interface Status {
  logged_in: boolean;
  /** The deployment has several sites. */
  multi: boolean;
  email: string;
}

/**
 * What the corner is drawn from. acctCheck and logOut change it, and both call acctDraw
 * afterwards, since nothing redraws by itself.
 */
const account = { on: false, multi: false, email: '' };

/**
 * The empty lang stands for "not drawn yet": the first render asks who is there, a later one in
 * another language only redraws from the known state, and one in the same language does nothing,
 * so an open menu survives it.
 */
export function setUpAccount(): void {
  let lang = '';
  afterRender(() => {
    if (lang === TVR.lang) return;
    const isFirst = lang === '';
    lang = TVR.lang;
    if (isFirst) void acctCheck();
    else acctDraw();
  });
  // Scroll events of inner elements do not bubble, so only capturing hears them all. acctPlace
  // returns at once while the menu is closed.
  for (const type of ['resize', 'scroll']) addEventListener(type, acctPlace, { capture: true, passive: true });
}

/**
 * Three outcomes: without the hint the login button is drawn and nothing is asked; with an answer
 * the site's word counts; with a failed request the artist stays logged in on the strength of the
 * hint. It runs on the first render and again after a login.
 */
async function acctCheck(): Promise<void> {
  account.on = hasHint();
  if (account.on) {
    // Without an answer nobody has logged the artist out.
    const said = await ask<Status>('/api/auth/status', { cache: 'no-store' }).catch(() => null);
    if (said) {
      // Compared with true, so a field missing from the answer counts as no.
      Object.assign(account, { on: said.logged_in === true, multi: said.multi === true, email: said.email ?? '' });
      if (!account.on) dropHint();
    }
  }
  acctDraw();
}

/** The skin's preview has no cookies, and says so with an error. */
function hasHint(): boolean {
  try {
    return HINT.test(document.cookie);
  } catch {
    return false;
  }
}

function dropHint(): void {
  // biome-ignore lint/suspicious/noDocumentCookie: the other way to do it is missing in some browsers
  document.cookie = 'tvr_li=; path=/; max-age=0';
}

/**
 * Builds corner and menu anew each time. The menu hangs on the body and not in the corner, so it
 * has to be removed by its id, or a redraw would leave two.
 */
function acctDraw(): void {
  const corner = document.getElementById('tvr-acct') ?? makeCorner();
  document.getElementById('tvr-acct-menu')?.remove();
  if (!account.on) {
    corner.innerHTML = html`<button type="button" class="tvr-acct-btn">${t('acct.login')}</button>`.text;
    corner.firstElementChild!.addEventListener('click', loginOpen);
    return;
  }
  const name = t('acct.menu');
  corner.innerHTML =
    html`<button type="button" class="tvr-acct-av" aria-label="${name}" title="${name}" aria-haspopup="menu" aria-expanded="false">${portrait()}</button>`.text;
  const menu = document.createElement('div');
  // An auto popover is closed by the browser on Escape or a click elsewhere, so no code here does
  // that.
  Object.assign(menu, { id: 'tvr-acct-menu', className: 'tvr-acct-menu', role: 'menu', popover: 'auto' });
  menu.innerHTML = menuMarkup().text;
  // Logging out is the only button in the fresh menu; the other entries are links.
  menu.querySelector('button')!.addEventListener('click', logOut);
  // Before it is placed it would be seen in a corner for a moment.
  menu.addEventListener('beforetoggle', () => menu.classList.remove('is-placed'));
  const button = corner.firstElementChild as HTMLButtonElement;
  // Fires on opening and on closing. Both calls below return early when the menu is closed, so
  // only the aria state follows either way.
  menu.addEventListener('toggle', () => {
    button.ariaExpanded = String(menu.matches(':popover-open'));
    acctPlace();
    void mountSwitcher(menu);
  });
  document.body.append(menu);
  // The browser itself now toggles the menu on a click; a click listener doing the same would undo
  // it.
  button.popoverTargetElement = menu;
}

/**
 * In a page without the language box the corner is returned but never attached, and acctDraw fills
 * it unseen.
 */
function makeCorner(): HTMLElement {
  const corner = document.createElement('span');
  corner.id = 'tvr-acct';
  corner.className = 'tvr-acct';
  document.getElementById('tvr-lang')?.after(corner);
  return corner;
}

function portrait(): Markup {
  const { profile_v = '', artist_name, name } = page.data.site;
  if (VERSION.test(profile_v)) return html`<img src="${page.origin}/p?s=s&amp;v=${profile_v}" alt="">`;
  // Spreading the name splits it by code points, so an emoji at the start is not cut in half.
  // "mia" gives "M"; without any name there is the note.
  return html`${[...(artist_name || name || '♪')][0]!.toUpperCase()}`;
}

function menuMarkup(): Markup {
  const { email, multi } = account;
  // Spreading false adds nothing, so a single site gets only LINKS.
  const links = Object.entries({ ...LINKS, ...(multi && SITES) });
  return html`
    ${email && html`<p class="tvr-acct-who">${email}</p>`}
    ${multi && html`<div class="tvr-acct-sw"></div>`}
    ${links.map(([text, tab]) => html`<a role="menuitem" href="/admin/${tab}">${t(text)}</a>`)}
    <hr><button type="button" role="menuitem">${t('acct.logout')}</button>
    <p class="tvr-acct-who" role="alert"></p>`;
}

/** Under the picture, with their right edges in line, and inside the window wherever the skin has its bar. */
function acctPlace(): void {
  const menu = document.getElementById('tvr-acct-menu');
  const button = document.querySelector('.tvr-acct-av')?.getBoundingClientRect();
  if (!button || !menu?.matches(':popover-open')) return;
  // Measured after the check above, as a closed popover has no size.
  const { offsetWidth: width, offsetHeight: height } = menu;
  const aligned = button.right - width;
  // In a window 390 wide with a menu of 240, a button from 340 to 380 gives 380 - 240 = 140, which
  // is within the limit of 142. A button from 10 to 50 would give -190, so the left edges are
  // lined up instead, at 10.
  const left = Math.max(GAP, Math.min(aligned < GAP ? button.left : aligned, innerWidth - width - GAP));
  const below = button.bottom + GAP;
  const above = button.top - height - GAP;
  // Below if it fits, else above, else against the lower edge of the window.
  const top = below + height <= innerHeight - GAP ? below : above >= GAP ? above : innerHeight - height - GAP;
  menu.style.left = `${Math.round(left)}px`;
  // A menu taller than the window keeps its top in view.
  menu.style.top = `${Math.round(Math.max(GAP, top))}px`;
  menu.classList.add('is-placed');
}

/**
 * One promise for all openings: a successful load is kept for as long as the page lives, also when
 * the menu is redrawn.
 */
let switcher: Promise<boolean> | undefined;

/** The next opening of the menu tries again after a failure. */
async function mountSwitcher(menu: HTMLElement): Promise<void> {
  const box = menu.querySelector<HTMLElement>('.tvr-acct-sw');
  if (!box || !menu.matches(':popover-open')) return;
  switcher ??= loadSwitcher();
  // The children are looked at after the wait, so two openings during one load do not mount the
  // list twice.
  if (!(await switcher)) switcher = undefined;
  else if (!box.hasChildNodes()) TVR.switcher?.mount(box, { tab: '' });
  // The list may have changed the menu's size.
  acctPlace();
}

/**
 * A failure resolves to false instead of rejecting, so mountSwitcher needs no catch.
 */
function loadSwitcher(): Promise<boolean> {
  return new Promise((resolve) => {
    const script = document.createElement('script');
    script.onload = () => resolve(true);
    script.onerror = () => resolve(false);
    script.src = `${page.origin}/_app/switch.js?v=1`;
    document.head.append(script);
  });
}

/**
 * The site is asked first. If that fails, the hint, the state and the menu stay as they were, and
 * the message appears in the menu's alert line.
 */
async function logOut(): Promise<void> {
  try {
    await ask('/api/auth/logout', { method: 'POST' });
  } catch {
    document.querySelector('#tvr-acct-menu [role=alert]')!.textContent = t('err.network');
    return;
  }
  dropHint();
  account.on = false;
  acctDraw();
}

/** Over the page, so the music plays on. */
function loginOpen(): void {
  const dialog = makeDialog(
    'tvr-login-bg',
    html`<form class="tvr-login" novalidate>
      <h2 id="tvr-login-title">${t('acct.title')}</h2>
      <p>${t('acct.only')}</p>
      <label>${t('acct.email')}<input id="tvr-login-email" type="email" autocomplete="username" required></label>
      <label>${t('acct.pw')}<input id="tvr-login-pw" type="password" autocomplete="current-password" required></label>
      <label class="keep"><input id="tvr-login-keep" type="checkbox">${t('acct.keep')}</label>
      <p class="tvr-login-msg" role="status"></p>
      <div class="tvr-login-row"><button type="button" data-close>${t('acct.close')}</button><button class="p">${t('acct.submit')}</button></div>
    </form>`,
  );
  dialog.setAttribute('aria-labelledby', 'tvr-login-title');
  // Each opening makes a new dialog, so the closed one must go, or its ids would be there twice.
  dialog.addEventListener('close', () => dialog.remove());
  dialog.querySelector('form')!.addEventListener('submit', (event) => {
    // The browser's own submit would load a new page and stop the music.
    event.preventDefault();
    void logIn(dialog);
  });
  openDialog(dialog);
  dialog.querySelector('input')!.focus();
}

async function logIn(dialog: HTMLDialogElement): Promise<void> {
  const find = <T extends HTMLElement = HTMLInputElement>(selector: string) => dialog.querySelector<T>(selector)!;
  const [email, password, keep] = [find('#tvr-login-email'), find('#tvr-login-pw'), find('#tvr-login-keep')];
  // The first empty field, or false if there is none. An email of spaces counts as empty, while
  // the password is taken exactly as typed.
  const missing = email.value.trim() ? !password.value && password : email;
  if (missing) return missing.focus();
  const button = find<HTMLButtonElement>('.p');
  const message = find<HTMLElement>('.tvr-login-msg');
  // Also stops Enter from sending the form a second time while the answer is awaited.
  button.disabled = true;
  message.textContent = '…';
  try {
    const json = { email: email.value.trim(), password: password.value, keep: keep.checked };
    await ask('/api/auth/login', { method: 'POST', json });
    dialog.close();
    // Starts from the hint cookie again, so the portrait appears only if the login has set it.
    await acctCheck();
  } catch (error) {
    const { code = '' } = error as Refusal;
    button.disabled = false;
    // Looks at own keys only, so a code that happens to be named like an inherited property, such
    // as "toString", is not taken for a text.
    message.textContent = Object.hasOwn(REFUSALS, code) ? t(REFUSALS[code]!) : TVR.errText(error as Refusal);
    if (code === 'err.network') return;
    password.value = '';
    password.focus();
  }
}
