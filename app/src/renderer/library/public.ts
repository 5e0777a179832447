// Public playlists: other listeners can play them on the service. Here the listener only says so; the next sync does it.

import type { SettingsView } from '../../program/bridge.ts';
import { isCat } from '../frame/catalog.ts';
import { closePop, dialog, toast } from '../frame/dialogs.ts';
import { render } from '../frame/nav.ts';
import { onAttribute } from '../frame/registry.ts';
import { S, SET, saveSet, tvr } from '../frame/state.ts';
import { t } from '../frame/text.ts';
import { known, myGet, plDirty, show } from './playlists.ts';
import type { MyPlaylist } from './state.ts';

/** The suggestion comes after the word that the song was added. */
const AFTER_ADDING = 400;

/** The suggestion can be switched off until the program is installed anew. */
const INSTALLATION = (SET as SettingsView).install;
/** Playlists that it has been made for in this run. */
const suggested = new Set<MyPlaylist>();

/** Suggests once to make a playlist public that has become long enough. */
export function suggestPublic(p: MyPlaylist): void {
  if (p.pub || suggested.has(p) || SET.seen?.['plPublic'] === INSTALLATION) return;
  suggested.add(p);
  setTimeout(() => S.my.includes(p) && askPublic(p), AFTER_ADDING);
}

function askPublic(p: MyPlaylist): void {
  dialog({
    h: t('pl.ask.h'),
    b: `${t('pl.ask.b', { list: p.t, n: known(p).filter(isCat).length })}\n\n${t('pl.ask.pc')}`,
    note: S.me ? '' : t('pl.ask.login'),
    check: t('pl.ask.never'),
    no: t('pl.ask.ok'),
    yes: t(S.me ? 'pl.ask.yes' : 'pl.ask.yes_login'),
    onClose: (yes, never) => {
      if (never) void saveSet({ seen: { plPublic: INSTALLATION } });
      if (!yes) toast(t('pl.ask.later'));
    },
    onYes: () => publishMy(p),
  });
}

/** Songs of this computer stay here: the listener hears of that first. */
function publishMy(p: MyPlaylist, confirmed = false): void {
  const songs = known(p).filter(isCat).length;
  const files = p.tr.filter((id) => !isCat(id)).length;
  if (files && !confirmed) {
    dialog({
      h: t('plmix.pub_h'),
      b: t('plmix.pub_b', { n: songs + files, a: songs, p: files }),
      note: t('plmix.pub_note'),
      no: t('btn.cancel'),
      yes: t('pl.pub.btn'),
      onYes: () => publishMy(p, true),
    });
    return;
  }
  plDirty(p, { pub: true });
  toast(t('acch.pub_wait', { list: p.t }));
  show(p);
}

/** What the buttons of a playlist do, wherever it is shown. */
function onPlaylist(act: string, step: (p: MyPlaylist) => void): void {
  onAttribute(`[data-act="${act}"]`, ({ dataset }) => {
    closePop();
    const p = myGet(dataset['id']);
    if (p) step(p);
  });
}

onPlaylist('pl-public', (p) => publishMy(p));
onPlaylist('pl-view', ({ url }) => url && void tvr.open(url));
onPlaylist('pl-private', (p) => {
  plDirty(p, { pub: false });
  toast(t('acch.priv_wait'));
  render();
});
