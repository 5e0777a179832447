// The first set-up: the artist's account, and the Cloudflare token with which the site reads how much is used. The token
// is checked while the artist goes on with the form.
import { html } from '../../../../common/html.ts';
import { TERMS } from '../../../../common/service.ts';
import { ask, Refusal } from '../shared/request.ts';
import { t } from '../shared/texts.ts';
import { api } from './api.ts';
import { start } from './boot.ts';
import { errorText } from './notices.ts';
import { form } from './registry.ts';

interface Account {
  id: string;
  name?: string;
}

interface TokenCheck {
  need_choice?: boolean;
  account?: Account;
  accounts?: Account[];
}

const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;
const PASSWORD_MIN = 6;
const ACCOUNT_ID = /^[0-9a-f]{32}$/i;
const TYPING_MS = 600;
const ID_TYPING_MS = 300;

const $ = (id: string) => document.getElementById(id)!;
const field = (id: string) => $(id) as HTMLInputElement;
const val = (id: string) => field(id).value.trim();

/** The Cloudflare account that the site is on: the chosen one, or the only one. */
let account = '';
let isChecked = false;
/** Only the answer to the last check counts. */
let check = 0;
let timer: ReturnType<typeof setTimeout> | undefined;

form('setup-form', async () => {
  const wrong = firstFault();
  if (wrong) {
    field(wrong.field).focus();
    throw wrong.refusal;
  }
  clearTimeout(timer);
  if (!isChecked && !(await checkToken())) {
    $('su-msg').textContent = t('setup.token_needed');
    return;
  }
  await api('POST', '/api/setup', {
    email: val('su-email'),
    password: field('su-pw').value,
    password2: field('su-pw2').value,
    cf_token: val('su-token'),
    account_id: account || typedAccount() || undefined,
    legacy_token: $('su-legacy-box').hidden ? undefined : val('su-legacy'),
  });
  // The artist has just agreed to these terms, so there is no news of them. If this is lost, there is.
  await ask('/api/admin/site', { method: 'PUT', json: { terms_ack: TERMS } }).catch(() => {});
  // A new site begins at its front door, which now belongs to its visitors.
  if (location.pathname === '/admin/') {
    void start();
  } else {
    location.replace('/admin/');
    // The button stays busy until the page has gone.
    await new Promise(() => {});
  }
});

function firstFault(): { field: string; refusal: Refusal } | undefined {
  const password = field('su-pw').value;
  const rules: [isRight: boolean, field: string, code: string, params?: { min: number }][] = [
    [EMAIL.test(val('su-email')), 'su-email', 'err.setup.email_invalid'],
    [password.length >= PASSWORD_MIN, 'su-pw', 'err.setup.password_short', { min: PASSWORD_MIN }],
    [password === field('su-pw2').value, 'su-pw2', 'err.setup.password_mismatch'],
    [val('su-token') !== '', 'su-token', 'err.cf.no_token'],
    [field('su-age').checked, 'su-age', 'err.setup.age'],
  ];
  const broken = rules.find(([isRight]) => !isRight);
  return broken && { field: broken[1], refusal: new Refusal(0, broken[2], broken[3]) };
}

field('su-token').addEventListener('input', () => {
  account = '';
  isChecked = false;
  $('su-acc-box').hidden = true;
  checkLater(TYPING_MS);
});

field('su-acc').addEventListener('change', () => {
  account = field('su-acc').value;
  void checkToken();
});

field('su-accid').addEventListener('input', () => {
  account = '';
  isChecked = false;
  const typed = val('su-accid');
  if (ACCOUNT_ID.test(typed)) return checkLater(ID_TYPING_MS);
  clearTimeout(timer);
  check++;
  say(typed && t('err.cf.account_id_format'), 'err');
});

function checkLater(ms: number): void {
  clearTimeout(timer);
  timer = setTimeout(checkToken, ms);
}

/** Whether the token opens one account that the site may read. Its line says what is missing. */
async function checkToken(): Promise<boolean> {
  const own = ++check;
  const token = val('su-token');
  isChecked = false;
  say(token && t('setup.token_checking'));
  if (!token) return false;
  try {
    const found = await api<TokenCheck>('POST', '/api/setup/token-check', {
      token,
      account_id: account || typedAccount() || undefined,
    });
    if (own !== check) return false;
    const { need_choice = false, accounts = [] } = found;
    if (need_choice || accounts.length > 1) offer(accounts, need_choice, found.account?.id);
    if (need_choice) {
      say(t('setup.token_choose'), 'err');
      return false;
    }
    account = found.account?.id ?? '';
    isChecked = true;
    say(`✓ ${t('setup.token_ok', { account: found.account?.name || account })}`, 'ok');
    return true;
  } catch (error) {
    if (own !== check) return false;
    const code = error instanceof Refusal ? error.code : '';
    if (/^err\.cf\.(no_account|account_id_)/.test(code)) $('su-accid-box').hidden = false;
    say(`✗ ${errorText(error)}`, 'err');
    return false;
  }
}

function offer(accounts: Account[], needsChoice: boolean, chosen = ''): void {
  $('su-acc').innerHTML =
    html`${needsChoice && html`<option value="">${t('track.field.choose')}</option>`}${accounts.map(
      ({ id, name }) => html`<option value="${id}" ${id === chosen && html`selected`}>${name || id}</option>`,
    )}`.text;
  $('su-acc-box').hidden = false;
}

function typedAccount(): string {
  return $('su-accid-box').hidden ? '' : val('su-accid').toLowerCase();
}

function say(text: string, className = ''): void {
  const line = $('su-token-state');
  line.textContent = text;
  line.className = `msg ${className}`;
}
