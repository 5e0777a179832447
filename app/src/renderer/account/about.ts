// What somebody sees where a channel will be: what such a channel is, and the way in. `k` is the family of the texts.
import { html, type Insertable, type Markup } from '../../../common/html.ts';
import { named, t } from '../frame/text.ts';
import { icon } from '../icons.ts';
import { canSignIn } from './member.ts';

export function chAbout(k: string, extra: Insertable = ''): Markup {
  const points = ['pt1', 'pt2', 'pt3'].map(
    (point) => html`<li>${icon('i-check')}<span>${named(t(`${k}.${point}`))}</span></li>`,
  );
  return html`<section class="about-ch"><h2>${t(`${k}.about_h`)}</h2><p>${named(t(`${k}.about_b`))}</p><ul>${points}</ul>${extra}</section>`;
}

export function loginCard(k: string): Markup {
  if (!canSignIn) return html``;
  return html`<div class="card-in"><div><b>${t('ch.login_h')}</b><p>${t(`${k}.login_d`)}</p></div><button class="btn primary" data-act="acct-login">${t('acct.login')}</button></div>`;
}
