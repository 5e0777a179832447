// The key with which the site reads how much of Cloudflare's free amount is used.
import { html, type Markup } from '../../../../../common/html.ts';
import { Refusal } from '../../shared/request.ts';
import { t } from '../../shared/texts.ts';
import { api, reload } from '../api.ts';
import { TOKEN_URL } from '../fixed.ts';
import { render, renderCard } from '../frame.ts';
import { toast } from '../notices.ts';
import { action, card, form } from '../registry.ts';
import { type AdminState, loaded } from '../state.ts';
import { outside, rich } from './lines.ts';
import { loadUsage } from './usage.ts';

/** The account can't be told from the key alone. */
const NEEDS_ACCOUNT = /^err\.cf\.(no_account|account_id_|choose_account)/;

/** Another key is being entered over the stored one. */
let isChanging = false;
let asksForAccount = false;

card('site', {
  id: 'token',
  at: 130,
  draw({ account }) {
    const hasKey = account?.cf_set;
    return html`
    <h2 data-help="help.site.token">${t('tok.title')}</h2>
    <div class="stack">
      <p class="muted">${t('tok.lead')}</p>
      <p class="muted">${account?.cf_account && html`${t('tok.acct_name', { account: account.cf_account })}<br>`}${t('tok.same')}</p>
      ${hasKey && !isChanging ? stored(account) : entry(Boolean(hasKey))}
      ${guide(!hasKey)}
    </div>`;
  },
  after() {
    if (location.hash === '#token') goToken();
  },
});

function stored({ cf_hint }: NonNullable<AdminState['account']>): Markup {
  return html`<div class="row">
    <p class="msg ok">✓ ${t('tok.set', { hint: cf_hint ?? '••••••••' })}</p>
    <button type="button" class="btn small" data-act="tok-change" data-help="help.site.token_change" data-help-after>${t('tok.change')}</button>
  </div>`;
}

function entry(canCancel: boolean): Markup {
  return html`<form id="token-form" class="stack" novalidate autocomplete="off">
    <div class="field">
      <label for="tk-in" data-help="help.site.token_input">${t('tok.label')}</label>
      <input id="tk-in" name="tvr-usage-key" class="masked" maxlength="200" autocomplete="off" autocapitalize="off" spellcheck="false" data-1p-ignore data-lpignore="true">
    </div>
    ${
      asksForAccount &&
      html`<div id="tk-accid-box" class="field">
      <label for="tk-accid" data-help="help.site.token_account_id">${t('account.account_id')}</label>
      <input id="tk-accid" maxlength="32" placeholder="0123456789abcdef0123456789abcdef" autocomplete="off" autocapitalize="off" spellcheck="false" aria-describedby="tk-accid-help">
      <p id="tk-accid-help" class="muted">${t('setup.account_id_help')}</p>
    </div>`
    }
    <div class="row">
      <button class="btn" data-help="help.site.token_save" data-help-after>${t('tok.save')}</button>
      ${canCancel && html`<button type="button" class="btn plain" data-act="tok-cancel">${t('tok.cancel')}</button>`}
      <p id="tk-msg" class="msg err" role="alert" data-error></p>
    </div>
  </form>`;
}

function guide(isOpen: boolean): Markup {
  const row = (name: string) => html`<span>Account</span><span>${name}</span><span>Read</span>`;
  return html`<details class="guide" ${isOpen && html`open`}>
    <summary data-help="help.site.token_howto">${t('tok.howto')}</summary>
    <ol>
      <li>${rich(t('tok.g1'))}${outside(TOKEN_URL, t('tok.open'), 'help.site.token_open')}</li>
      <li>${rich(t('tok.g2'))}
        <div class="cfform" aria-hidden="true"><b>Create Token</b><i>1</i><span class="wide">tvr-usage</span><i>2</i>${row('Account Analytics')}<i></i>${row('Account Settings')}</div>
        <span class="muted">${rich(t('tok.g2b'))}</span></li>
      <li>${rich(t('tok.g3'))}</li>
      <li>${rich(t('tok.g4', { save: t('tok.save') }))}</li>
      <li class="muted">${rich(t('tok.g5'))}</li>
    </ol>
  </details>`;
}

form('token-form', async () => {
  const key = document.getElementById('tk-in') as HTMLInputElement;
  const cf_token = key.value.trim();
  if (!cf_token) return key.focus();
  const account_id = (document.getElementById('tk-accid') as HTMLInputElement | null)?.value.trim().toLowerCase();
  try {
    await api('POST', '/api/admin/account', { cf_token, ...(account_id && { account_id }) });
  } catch (error) {
    if (error instanceof Refusal && NEEDS_ACCOUNT.test(error.code) && !asksForAccount) {
      asksForAccount = true;
      renderCard('token');
    }
    throw error;
  }
  isChanging = asksForAccount = false;
  toast(t('tok.saved'));
  await reload();
  void loadUsage(true);
});

/** Opens the site's first tab at this card. */
function goToken(): void {
  if (!loaded().account?.cf_set) isChanging = false;
  if (location.hash !== '#site') history.replaceState(history.state, '', '#site');
  render();
  document.getElementById('card-token')?.scrollIntoView({ block: 'start' });
  document.getElementById('tk-in')?.focus({ preventScroll: true });
}

action('token-go', goToken);
action('tok-change', () => {
  isChanging = true;
  goToken();
});
action('tok-cancel', () => {
  isChanging = false;
  goToken();
});
