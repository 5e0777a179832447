// The member's own channel: who they are on the service, and the playlists that a sync carries there.
import { html, type Markup } from '../../../common/html.ts';
import { chAbout, loginCard } from '../account/about.ts';
import { section } from '../frame/fragments.ts';
import { longList } from '../frame/longlist.ts';
import { render } from '../frame/nav.ts';
import { onAttribute, onEvent, view } from '../frame/registry.ts';
import { LANG, S, tvr } from '../frame/state.ts';
import { t } from '../frame/text.ts';
import { type IconName, icon } from '../icons.ts';
import { sheet } from '../sitemake/parts.ts';
import { av256, nameAvatar } from '../views/cards.ts';
import { langOrder, songLangName } from '../views/languages.ts';
import { headBlock } from '../views/lists.ts';
import { coverOf } from './panel.ts';
import { known, myGet, plDirty, plPending } from './playlists.ts';
import { nameAttr } from './rename.ts';
import type { MyPlaylist } from './state.ts';
import { control } from './sync.ts';

/**
 * Signed out, `S.me` is empty and the page is only the about text with the login card, so the code
 * below the first line can rely on a member. Signed in, everything is read from `S` again at each
 * drawing, which is why a change to a playlist has to be followed by `render`.
 */
function acctChannel(): Markup {
  if (!S.me) return sheet(t('menu.site'), '', html`${chAbout('chp')}${loginCard('chp')}`);
  const { name, avatar, handle, email, page_url } = S.me;
  // The title of the list counts all playlists, while the line under the name also counts those
  // with `pub` set. One private playlist gives 1 and 0 there.
  const n = S.my.length;
  // What still waits for a sync. The badge on the button is drawn only above 0.
  const pending = plPending();
  return html`${headBlock({
    kind: t('acch.kind'),
    title: name,
    round: true,
    coverRaw: nameAvatar(name, av256(avatar)),
    meta: `${handle ? `@${handle}` : email} · ${t('acch.counts', { n, p: S.my.filter(({ pub }) => pub).length })}`,
    acts: html`<button class="btn primary" ${control()}>${icon('i-repeat')}${t('acch.sync')}${
      pending > 0 && html`<span class="badge num">${pending}</span>`
    }</button>${page_url && html`<button class="btn" data-ext="${page_url}">${icon('i-out')}${t('ch.open')}</button>`}<button class="btn plain" data-act="acch-img">${icon('i-user')}${t('acch.img')}</button>`,
    tail: html`<p class="state">${t('acch.note')}</p>`,
  })}${section(
    t('acch.pl_h', { n }),
    html`<div>${longList(S.my, { draw: row, key: ({ id }) => id, name: (p) => p.t })}</div>`,
    html`<button class="btn sm" data-newmy>${icon('i-plus')}${t('add.new')}</button>`,
  )}`;
}

/**
 * The cover and the number of songs both come from `known(p)`, not from `p.tr`, so they speak of
 * the same songs.
 */
function row(p: MyPlaylist): Markup {
  const ids = known(p);
  // Icon and text tell what the playlist is now, but `act` names the switch to the opposite: a
  // public one shows the globe and asks for `pl-private` when pressed.
  const [act, sign, text]: [string, IconName, string] = p.pub
    ? ['pl-private', 'i-globe', 'chp.public']
    : ['pl-public', 'i-lock', 'chp.private'];
  return html`<div class="pl-row"><button data-open="mypl" data-id="${p.id}" aria-label="${p.t}">${coverOf(ids)}</button><span class="cut"><b class="cut" ${nameAttr(p.id)}>${p.t}</b>${
    p.dirty === 1 && html`<span class="wait">${t('acch.wait')}</span>`
  }</span>${languages(p)}<span class="num">${t('songs', { n: ids.length })}</span><button class="btn plain sm" data-act="${act}" data-id="${p.id}">${icon(sign)}${t(text)}</button><button class="ibtn" data-delmy="${p.id}" title="${t('my.delete')}" aria-label="${t('my.delete')}">${icon('i-trash')}</button></div>`;
}

/**
 * A playlist without a language gets the empty code here, which is the automatic choice at the
 * top.
 */
function languages({ id, lang = '' }: MyPlaylist): Markup {
  // Marks the one option whose code is stored. If none matches, the browser shows the first, which
  // is the automatic one.
  const option = (code: string, name: string) =>
    html`<option value="${code}" ${code === lang && html`selected`}>${name}</option>`;
  return html`<span class="pick"><select data-pllang="${id}" aria-label="${t('studio.lang')}">${option('', t('acch.lang_auto'))}${langOrder().map(
    (code) => option(code, songLangName(code)),
  )}</select>${icon('i-chev')}</span>`;
}

view('site', acctChannel, { menu: { icon: 'i-user', at: 110 }, personal: true });

onEvent<HTMLSelectElement>('change', '[data-pllang]', ({ dataset, value }) => {
  const p = myGet(dataset['pllang']);
  // A missing language counts as the empty code, as in the drawing above. Without this comparison,
  // a choice that changes nothing would still mark the playlist as waiting for a sync.
  if (!p || value === (p.lang ?? '')) return;
  plDirty(p, { lang: value });
  // Drawn after the change is noted, so that the badge and the waiting mark of the row take it in.
  render();
});

onAttribute('[data-act="acch-img"]', () => void tvr.account.openWeb(`${S.base}/account`, LANG));
