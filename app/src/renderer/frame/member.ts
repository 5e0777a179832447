// Who is signed in. The main process does the work; the page knows the member's public record, shows the account
// control with its menu, and tells its features when somebody comes or goes.
import { html, type Markup } from '../../../common/html.ts';
import type { ArtistChannel, Member } from '../../bridge/records.ts';
import { icon } from '../icons.ts';
import { img } from './catalog.ts';
import { closePop, dialog, openPop, popOf, toast } from './dialogs.ts';
import { layOut } from './layout.ts';
import { current, render } from './nav.ts';
import { put } from './put.ts';
import { atStart, onAttribute, paint, registered } from './registry.ts';
import { LANG, S, SET, saveSet, tvr } from './state.ts';
import { isNumber, store } from './store.ts';
import { $, t } from './text.ts';

/** Views that show something else to another member. */
const PERSONAL = ['settings', 'site', 'artist', 'artistGb'];

/** False where the program can't sign anybody in. Nothing on the page offers it then. */
export let canSignIn = true;

/** Installs a member record, or nobody, and brings the page up to date. */
export function setMe(member: Member | null): void {
  const before = S.me;
  S.me = member;
  if (member) {
    S.likes = new Set(Array.isArray(member.likes) ? member.likes : store.list<number>('likesM', isNumber));
    store.set('likesM', [...S.likes]);
  } else if (before) {
    S.likes = new Set(store.list<number>('likes', isNumber));
    store.set('likesM', []);
  }
  paintAcct();
  for (const step of registered.member) step(member, !before !== !member);
  if (!S.snap) return;
  paint('side', 'now');
  if (PERSONAL.includes(current().name)) {
    render();
  } else {
    paint('lib');
    paintHearts();
  }
}

/** Shows every like button on the page as the like set has it. */
export function paintHearts(): void {
  for (const button of document.querySelectorAll<HTMLElement>('[data-like]')) {
    const liked = S.likes.has(Number(button.dataset['like']));
    button.classList.toggle('liked', liked);
    button.classList.toggle('on', liked);
    button.setAttribute('aria-pressed', String(liked));
    button.querySelector('use')?.setAttribute('href', liked ? '#i-heart-f' : '#i-heart');
  }
}

/** The member's artist channels, the newest first. */
export function myArtists(): ArtistChannel[] {
  return byNew(S.me?.channels?.artists ?? []);
}

export function byNew<T extends { id: unknown }>(list: readonly T[]): T[] {
  return [...list].sort((a, b) => (Number(b.id) || 0) - (Number(a.id) || 0));
}

export async function acctLogin(): Promise<void> {
  toast(t('acct.opening'));
  const { member, busy } = await tvr.account.login(LANG);
  if (!member) return;
  setMe(member);
  if (!busy) toast(t('acct.done', { n: member.name ?? '' }));
}

export async function acctLogout(): Promise<void> {
  closePop();
  await tvr.account.logout();
  if (Object.keys(SET.adminNoAsk ?? {}).length) await saveSet({ adminNoAsk: {} });
  setMe(null);
  toast(t('acct.out_done'));
}

/** The control at the right of the top bar: the member's face, or the way in. */
export function acctBtn(): Markup {
  if (!S.me) return canSignIn ? html`<button class="btn sm" data-act="acct-login">${t('acct.login')}</button>` : html``;
  const { avatar, initial, name, hue } = S.me;
  const letter = initial || [...(name ?? '')][0] || '?';
  return html`<button class="ava" data-act="acct-menu" data-hue="${hue || 0}" title="${name}" aria-label="${name}" aria-haspopup="true">${
    avatar ? html`<img alt="" src="${img(avatar)}">` : letter
  }</button>`;
}

export function paintAcct(): void {
  put($('acct'), acctBtn());
  layOut($('acct'));
}

/** The account's own menu, under the control that opens it. */
export function openAcct(button: HTMLElement): void {
  if (!S.me) return;
  const { name, email, page_url } = S.me;
  openPop(
    html`<div class="pop-who"><b>${name}</b>${email && html`<span>${email}</span>`}</div><hr>${
      page_url && html`<button data-act="acct-page">${icon('i-out')}${t('acct.mypage')}</button>`
    }<button data-act="acct-logout">${icon('i-close')}${t('acct.logout')}</button><p class="pop-n">${t('acct.public_pc')}</p>`,
    button,
    'acct-pop',
  );
}

onAttribute('[data-act="acct-login"]', async (button) => {
  (button as HTMLButtonElement).disabled = true;
  await acctLogin().catch(() => {});
  (button as HTMLButtonElement).disabled = false;
});
onAttribute('[data-act="acct-menu"]', (button) => (popOf() === button ? closePop() : openAcct(button)));
onAttribute('[data-act="acct-logout"]', () => void acctLogout());
onAttribute('[data-act="acct-page"]', () => {
  closePop();
  if (S.me?.page_url) void tvr.account.openWeb(S.me.page_url, LANG);
});

atStart('account', () => {
  paintAcct();
  tvr.account.onBrowser(() =>
    dialog({ icon: 'i-out', h: t('acct.browser.h'), b: t('acct.browser.b'), yes: t('pl.ask.ok') }),
  );
  tvr.account.onChange((member) => {
    if (!member !== !S.me || member?.name !== S.me?.name) setMe(member);
    else if (member && S.me) setGameRank(member.game_rank);
  });
  tvr.account.me().then(
    ({ member, offline }) => (member || !offline) && setMe(member),
    () => {
      canSignIn = false;
      paintAcct();
    },
  );
});

/** Whether the member agreed to stand in the world rankings. */
export function setGameRank(on: boolean): void {
  if (!S.me || S.me.game_rank === on) return;
  S.me = { ...S.me, game_rank: on };
  if (current().name === 'games') render();
}
