// What the screens that make a site have in common: the site to be, the terms, the steps on their way, and the end.
import { html, type Insertable, type Markup } from '../../../common/html.ts';
import { setTint } from '../frame/fragments.ts';
import { isView } from '../frame/registry.ts';
import { LANG, S } from '../frame/state.ts';
import { named, t } from '../frame/text.ts';
import { icon } from '../icons.ts';
import { addressField, addrMsg, ENDING } from './address.ts';
import { agreed, type Made } from './state.ts';

/** The colour of a new site. */
const VIOLET = '8f7dff';

export const bare = (url: string) => url.replace(/^https?:\/\//, '').replace(/\/$/, '');

/** A page of these screens without the card that introduces them. */
export function sheet(title: string, sub: string, body: Insertable): Markup {
  return html`<div class="wrap menu-page"><header class="menu-head"><div class="kind">${t('menu.kind')}</div><h1>${title}</h1>${
    sub && html`<p class="muted">${sub}</p>`
  }</header>${body}</div>`;
}

/** `hint` stands in the empty field. */
export function field(id: string, label: string, type: string, hint = '', more: Insertable = ''): Markup {
  return html`<label class="lab">${label}<input class="field" id="${id}" type="${type}" placeholder="${hint}" autocomplete="off" spellcheck="false" ${more}></label>`;
}

/** A small page with the site's name and address, until the site itself is there. */
export function preview(name: string, address: Insertable, mark: Markup = icon('i-lock')): Markup {
  const line = address && html`<div class="own-addr">${mark}${address}</div>`;
  return html`<div class="own-site" aria-hidden="true">${line}<div class="own-name">${name || t('site.demo_name')}</div><div class="own-menu"><span>${t(
    'menu.home',
  )}</span><span>${t('artist.tab.albums')}</span><span>${t('artist.tab.gb')}</span></div><div class="own-none">${t('site.no_songs')}</div></div>`;
}

/** The address in it, as it is being written. */
export const wished = (handle: string) => html`<b class="cut">${(handle || t('smq.addr_ph')) + ENDING}</b>`;

export function terms(): Markup {
  const page = `${S.base}/legal/terms${LANG === 'en' ? '' : `.${LANG}`}.html`;
  const link = (url: string, text: string) => html`<button class="link" data-ext="${url}">${text} ↗</button>`;
  return html`<div class="terms"><div class="terms-yes"><label class="check"><input type="checkbox" class="box" id="sm-age" ${
    agreed.on && html`checked`
  }><span>${t('sm.age')}</span></label>${link(page, t('sm.terms'))}</div><p>${t('rights.short')}</p><p>${t('sm.ads_rule')} ${link(
    `${page}#ads`,
    t('sm.ads_terms'),
  )}</p></div>`;
}

/** What went wrong, above the form that is still filled in. */
export function failure(title: string, text: string): Markup {
  return html`<div class="failed" role="alert" tabindex="-1">${icon('i-info')}<b>${title}</b><p>${text}</p></div>`;
}

type Making = { title: string; rows: { text: string; more?: Insertable }[]; at: number; note: string; site?: Markup };

/** The steps of a creation; those before `at` are done. */
export function making({ title, rows, at, note, site }: Making): Markup {
  setTint(VIOLET);
  return html`<div class="making${!site && ' short'}"><h2>${title}</h2><div><ol>${rows.map(
    ({ text, more }, i) =>
      html`<li class="${i < at ? 'ok' : i === at ? 'run' : ''}" ${i === at && html`aria-current="step"`}><span>${text}${i === at && more}</span></li>`,
  )}</ol><p class="muted">${note}</p></div>${site}</div>`;
}

/** The end of a creation: the site with its address, and where to go from here. */
export function made(result: Made, title: string, text: string, ways: Insertable): Markup {
  setTint(VIOLET);
  const { name, url, addr, live } = result;
  const isSet = addr?.ok;
  const state =
    isSet && html`<span class="state${live && ' ok'}">${t(live ? 'smq.done_live' : 'smq.done_soon')}</span>`;
  return html`<div class="made"><h2>${title}</h2>${preview(name, html`<b class="cut">${bare(isSet ? addr.url : url)}</b>${state}`)}${
    isSet && html`<p class="unseen">${bare(addr.url)} ${t(live ? 'smq.done_live' : 'smq.done_soon')}</p>`
  }${addr && !addr.ok && otherAddress(addr.code)}<div class="made-next"><p>${named(text)}${
    !addr && html` ${t('sm.done_note')}`
  }</p><div class="btn-row">${ways}<button class="btn primary go-make" data-ext="${isSet ? addr.url : url}">${icon('i-out')}${t('sm.open_site')}</button></div></div></div>`;
}

function otherAddress(code: string): Markup {
  return html`<div class="failed half">${icon('i-info')}<p>${t('smq.addr_fail', { msg: addrMsg(code) })}</p>${addressField('smq-h2')}<button class="btn" data-sm="haddr">${t('smq.addr_retry')}</button></div>`;
}

export function wayTo(view: string, text: string): Markup {
  return isView(view) ? html`<button class="btn plain" data-open="${view}" data-id="0">${text}</button>` : html``;
}
