// The sync of the listener's playlists with the member's on the service, and the controls that start it. Nothing else does.
import { html, type Markup } from '../../../common/html.ts';
import { setMe } from '../account/member.ts';
import { acctLogin } from '../account/menu.ts';
import { closePop, toast } from '../frame/dialogs.ts';
import { render } from '../frame/nav.ts';
import { onAttribute, paint } from '../frame/registry.ts';
import { S, tvr } from '../frame/state.ts';
import { store } from '../frame/store.ts';
import { t } from '../frame/text.ts';
import { icon } from '../icons.ts';
import { matchPlaylists, PL_MIN, unlinkAll } from './match.ts';
import { plPending, saveMy } from './playlists.ts';

let syncing = false;
export const isSyncing = () => syncing;

/** The line over the playlists in the library. */
export function libSync(): Markup {
  const n = plPending();
  const [label, sync] = [n ? t('acch.pending', { n }) : t('acch.sync'), t('acch.sync')];
  return html`<div class="lib-sync"><span class="cut" title="${label}">${label}</span><button class="ibtn${n > 0 && ' on'}" ${control()} title="${sync}" aria-label="${sync}">${icon('i-repeat')}</button></div>`;
}

/** The card over all playlists. */
export function plSyncBar(): Markup {
  const n = plPending();
  return html`<div class="card-in"><div><b>${t('acch.sync')}</b><p>${t(S.me ? 'acch.sync_d' : 'plsync.login')}</p>${
    n > 0 && html`<span class="tag">${t('acch.pending', { n })}</span>`
  }</div><button class="btn primary" ${control()}>${icon('i-repeat')}${t('acch.sync')}</button></div>`;
}

/** What makes a button a control of the sync. It keeps the focus while it waits. */
export function control(): Markup {
  return html`data-plsync aria-disabled="${String(syncing)}"`;
}

async function plSyncAll(): Promise<void> {
  if (!S.me) await acctLogin().catch(() => {});
  if (!S.me || syncing) return;
  syncing = true;
  render();
  toast(t('plsync.working'));
  let said: string;
  try {
    const who = await keyOf(S.me.email);
    if (store.get('myplOf', who) !== who) {
      unlinkAll(S);
      saveMy();
    }
    store.set('myplOf', who);
    const { up, down, warn } = await matchPlaylists(S, tvr.account.pl, saveMy);
    const { member } = await tvr.account.me().catch(() => ({ member: null }));
    if (member) setMe(member);
    said = up || down ? t('acch.sync_done', { up, down }) : t('acch.sync_same');
    if (warn) said = t('pl.pub.hint', { n: PL_MIN });
  } catch (error) {
    said = t((error as Error).message === 'login' ? 'pl.pub.need_login' : 'plsync.fail');
  }
  syncing = false;
  toast(said);
  render();
  paint('lib');
}

/** Tells the members apart without telling who they are. */
async function keyOf(email: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(email.toLowerCase()));
  return btoa(String.fromCharCode(...new Uint8Array(digest)));
}

onAttribute('data-plsync', () => {
  closePop();
  void plSyncAll();
});
