// The artist's e-mail address and password.
import { html, type Markup } from '../../../../../common/html.ts';
import { Refusal } from '../../shared/request.ts';
import { t } from '../../shared/texts.ts';
import { api } from '../api.ts';
import { forgotGuide } from '../fixed.ts';
import { toast } from '../notices.ts';
import { card, form } from '../registry.ts';
import { loaded } from '../state.ts';

/**
 * Shows the artist's present e-mail address and a form that changes the address, the password or
 * both. The handler checks the new password itself, sends only what was filled in together with
 * the current password, and then puts the address from the answer into the state. What it throws
 * appears in the form's data-error element.
 */
const PASSWORD_MIN = 6;

card('site', {
  id: 'account',
  at: 120,
  draw: ({ account }) => html`
    <h2 data-help="help.site.account">${t('account.title')}</h2>
    <div class="stack">
      <p>${t('php.account.current', { email: account?.email || '-' })}</p>
      <form id="account-form" class="pairs" novalidate>
        ${field('ac-email', 'account.new_email', 'account_email', html`type="email" autocomplete="email" maxlength="254" placeholder="${account?.email}"`, 'full')}
        ${field('ac-pw', 'account.new_password', 'account_pw', html`type="password" autocomplete="new-password" maxlength="200"`)}
        ${field('ac-pw2', 'account.new_password2', 'account_pw2', html`type="password" autocomplete="new-password" maxlength="200"`)}
        ${field('ac-cur', 'account.current_password', 'account_cur', html`type="password" autocomplete="current-password" maxlength="200" required`, 'full')}
        <div class="row full">
          <button class="btn" data-help="help.site.account_save" data-help-after>${t('account.save')}</button>
          <p id="ac-msg" class="msg err" role="alert" data-error></p>
        </div>
      </form>
      <details class="guide"><summary data-help="help.site.forgot">${t('help.forgot.title')}</summary><ol>${forgotGuide()}</ol></details>
    </div>`,
});

/**
 * The help argument is only the end of a key: 'account_pw' becomes help.site.account_pw. The label
 * is a whole key.
 */
function field(id: string, label: string, help: string, attributes: Markup, width = ''): Markup {
  return html`<div class="field ${width}"><label for="${id}" data-help="help.site.${help}">${t(label)}</label><input id="${id}" ${attributes}></div>`;
}

const typedIn = (id: string) => (document.getElementById(id) as HTMLInputElement).value;

form('account-form', async () => {
  const email = typedIn('ac-email').trim();
  const new_password = typedIn('ac-pw');
  const new_password2 = typedIn('ac-pw2');
  // An empty password means no change, so the length counts only once something is typed: 5
  // characters are refused, 6 pass. Unlike the address, passwords aren't trimmed, since spaces may
  // belong to them.
  if (new_password && new_password.length < PASSWORD_MIN) {
    throw new Refusal(0, 'err.setup.password_short', { min: PASSWORD_MIN });
  }
  // Compared even when the first field is empty. Otherwise a password typed only as the repetition
  // would be dropped without a word by the next line.
  if (new_password !== new_password2) throw new Refusal(0, 'err.setup.password_mismatch');
  if (!email && !new_password) return;
  // Spreading an empty string adds no key, so a field left empty isn't sent at all.
  const changes = { ...(email && { email }), ...(new_password && { new_password, new_password2 }) };
  const answer = await api('POST', '/api/admin/account', { current_password: typedIn('ac-cur'), ...changes });
  const { account } = loaded();
  if (account) account.email = String(answer['email']);
  toast(t('admin.saved'));
});
