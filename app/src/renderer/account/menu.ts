// The account's control at the right of the top bar: the way in, or the member's face with its menu.
import { html, type Markup } from '../../../common/html.ts';
import { img } from '../frame/catalog.ts';
import { closeDlg, closePop, dialog, openPop, popOf, toast } from '../frame/dialogs.ts';
import { layOut } from '../frame/layout.ts';
import { put } from '../frame/put.ts';
import { atStart, onAttribute, painter } from '../frame/registry.ts';
import { LANG, S, SET, saveSet, tvr } from '../frame/state.ts';
import { $, t } from '../frame/text.ts';
import { icon } from '../icons.ts';
import { canSignIn, setMe } from './member.ts';

/** Says that the sign-in goes on in the browser. */
let notice: Element | null = null;

/**
 * Asks the main process to sign somebody in. An answer without a member changes nothing and shows
 * nothing more. With one, setMe installs the record before the greeting appears; an answer marked
 * `busy` installs it, too, but leaves the greeting out.
 */
export async function acctLogin(): Promise<void> {
  toast(t('acct.opening'));
  const { member, busy } = await tvr.account.login(LANG);
  if (!member) return;
  setMe(member);
  // The listener may have closed the notice already, and closeDlg would then hit whatever dialog
  // stands there now. So it runs only while the remembered element is still in the page.
  if (notice?.isConnected) closeDlg();
  if (!busy) toast(t('acct.done', { n: member.name ?? '' }));
}

async function acctLogout(): Promise<void> {
  closePop();
  await tvr.account.logout();
  // The channels whose admin screen opens without asking were the member's choice, so they go
  // before the next person uses this program. With none noted, the settings aren't written.
  if (Object.keys(SET.adminNoAsk ?? {}).length) await saveSet({ adminNoAsk: {} });
  setMe(null);
  toast(t('acct.out_done'));
}

/** The member's face, or the way in. */
function acctBtn(): Markup {
  if (!S.me) return canSignIn ? html`<button class="btn sm" data-act="acct-login">${t('acct.login')}</button>` : html``;
  const { avatar, initial, name, hue } = S.me;
  // Spreading the name splits it by code points, so a first character outside the basic plane
  // stays whole, where name[0] would give half of it. No initial and no name give "?".
  const letter = initial || [...(name ?? '')][0] || '?';
  return html`<button class="ava" data-act="acct-menu" data-hue="${hue || 0}" title="${name}" aria-label="${name}" aria-haspopup="true">${
    avatar ? html`<img alt="" src="${img(avatar)}">` : letter
  }</button>`;
}

function paintAcct(): void {
  put($('acct'), acctBtn());
  layOut($('acct'));
}

/** The account's own menu, under the control that opens it. */
function openAcct(button: HTMLElement): void {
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

painter('acct', paintAcct);

// The button is off while the sign-in runs, so a second press can't start another. A failed call
// is swallowed here, because otherwise the line that turns the button on again would be skipped.
onAttribute('[data-act="acct-login"]', async (button) => {
  (button as HTMLButtonElement).disabled = true;
  await acctLogin().catch(() => {});
  (button as HTMLButtonElement).disabled = false;
});
// Pressing the face while its own menu is open closes that menu.
onAttribute('[data-act="acct-menu"]', (button) => (popOf() === button ? closePop() : openAcct(button)));
onAttribute('[data-act="acct-logout"]', () => void acctLogout());
onAttribute('[data-act="acct-page"]', () => {
  closePop();
  if (S.me?.page_url) void tvr.account.openWeb(S.me.page_url, LANG);
});

// The control is drawn once before the main process has said who is signed in; setMe paints it
// again when a member is known.
atStart('account', () => {
  paintAcct();
  tvr.account.onBrowser(() => {
    dialog({ icon: 'i-out', h: t('acct.browser.h'), b: t('acct.browser.b'), yes: t('pl.ask.ok') });
    // Kept so that acctLogin can tell later whether this very dialog is still open.
    notice = document.querySelector('.dlg-back');
  });
});
