// From the opened page to the screen that belongs there: the set-up of a new site, the login, or the admin screen.
import { html } from '../../../../common/html.ts';
import { Refusal } from '../shared/request.ts';
import { store } from '../shared/store.ts';
import { t } from '../shared/texts.ts';
import { api, endSession, reload, screen } from './api.ts';
import { applyTexts, galLang } from './fixed.ts';
import { clearPanel, followAddress, render } from './frame.ts';
import { errorText } from './notices.ts';
import { action, onLogout, registered } from './registry.ts';
import { type AuthStatus, S } from './state.ts';
import { forgetTyped } from './typing.ts';

const HOME = '/admin/';
/** For the scripts of the visitor page: whoever uses this browser is the artist. It holds no secret. */
const OWNER = 'tvr_adm';
const PASS = /^#pass=([A-Za-z0-9_.-]{20,900})(&go=new)?$/;

const $ = (id: string) => document.getElementById(id)!;

/** The language comes first, so that nobody sees another one for a moment. */
export async function open(): Promise<void> {
  await TVR.setLang(TVR.pickLang('en'));
  TVR.langSelect($('lang-pick'), async () => {
    await galLang();
    applyTexts();
    render();
  });
  addEventListener('hashchange', () => {
    if (PASS.test(location.hash)) void boot();
    else followAddress();
  });
  await boot();
}

/** Shows one of the page's screens alone. */
function show(which: 'setup' | 'login' | 'app' | 'trouble'): void {
  for (const id of ['setup', 'app', 'trouble']) $(id).hidden = id !== which;
  const login = $('login') as HTMLDialogElement;
  if (which !== 'login') login.close();
  // Inside the artist has other things to do than to choose a language: there it stands at the end.
  const languages = $('lang-pick');
  if (which === 'app') $('app').append(languages);
  else document.body.prepend(languages);
}

export async function boot(): Promise<void> {
  const texts = galLang().then(() => applyTexts());
  const refused = await usePass();
  try {
    S.status = await api<AuthStatus>('GET', '/api/auth/status');
  } catch (error) {
    await texts;
    return showTrouble(error);
  }
  await texts;
  const { admin_exists, logged_in, legacy_token_required } = S.status;
  if (!admin_exists) {
    $('su-legacy-box').hidden = !legacy_token_required;
    show('setup');
  } else if (location.pathname !== HOME) {
    location.replace(HOME);
  } else if (logged_in) {
    await start();
  } else {
    showLogin(refused);
  }
}

/** Without an answer nobody knows whether the artist is logged in, so there is nothing to show but that. */
function showTrouble(error: unknown): void {
  $('trouble-text').textContent = errorText(error);
  $('trouble-again').hidden = error instanceof Refusal && error.code === 'err.site.closed';
  show('trouble');
}

/**
 * The player opens this page with a pass in the address, good once. It leaves the address before anything else happens.
 * Gives what was wrong with it.
 */
async function usePass(): Promise<string> {
  const [, token, goesNew] = PASS.exec(location.hash) ?? [];
  if (!token) return '';
  history.replaceState(history.state, '', location.pathname + location.search + (goesNew ? '#sites' : ''));
  $('trouble-text').textContent = t('admin.pass.working');
  $('trouble-again').hidden = true;
  show('trouble');
  try {
    await api('POST', '/api/auth/pass', { token });
    return '';
  } catch (error) {
    return errorText(error);
  }
}

/** Loads the admin screen. */
export async function start(): Promise<void> {
  show('app');
  clearPanel(html`<p class="muted wait" role="status">${t('admin.loading')}</p>`);
  try {
    await reload();
    // Whoever has just logged in by keyboard goes on here.
    if (document.activeElement === document.body) $('panel').focus({ preventScroll: true });
    store(OWNER, '1');
    for (const step of registered.start) step();
  } catch (error) {
    // An ended session shows the login already.
    if (error instanceof Refusal && error.status === 401) return;
    clearPanel(html`<p class="msg err" role="alert">${errorText(error)}</p>
      <p><button type="button" class="btn" data-act="start">${t('tvr.retry')}</button></p>`);
  }
}

/** `above` everything that is open, which is there again after the login. */
function showLogin(message: string, above = false): void {
  const login = $('login') as HTMLDialogElement;
  $('login-msg').textContent = message;
  if (login.open) return;
  show('login');
  if (!above) {
    login.show();
    return;
  }
  // It is the same artist as before.
  ($('login-email') as HTMLInputElement).value ||= $('acct-email').textContent;
  login.showModal();
  $('login-pw').focus();
}

screen.draw = render;
screen.login = (message) => {
  const isLost = message !== '';
  clearPanel();
  if (!isLost) forgetTyped();
  if (location.pathname === HOME) showLogin(message, isLost);
  else location.replace(HOME);
};

onLogout(() => store(OWNER, null));

action('boot', boot);
action('start', start);
action('logout', async () => {
  // Without an answer the session lives on, and so does the screen.
  await api('POST', '/api/auth/logout');
  endSession();
});
