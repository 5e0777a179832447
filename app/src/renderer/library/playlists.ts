// The listener's own playlists: songs of the catalog and of this computer, kept here. Every change is made here first and
// marked; the service hears of it when the listener asks for a sync.
import { idOf, isCat } from '../frame/catalog.ts';
import { toast } from '../frame/dialogs.ts';
import { current, go, render } from '../frame/nav.ts';
import { atStart, paint, routed } from '../frame/registry.ts';
import { S, type TrackId } from '../frame/state.ts';
import { store } from '../frame/store.ts';
import { t } from '../frame/text.ts';
import { freeId, shared } from './match.ts';
import type { MyPlaylist } from './state.ts';

const LONGEST_TITLE = 60;
/** So long a delete button waits for its second press. */
const ARMED_MS = 3000;
const SAY_MS = 2400;

/** Counts the changes, for whoever shows the playlists. */
export let edits = 0;

/** Keeps the whole list. There is always a playlist to put songs into. */
export function saveMy(): void {
  if (!S.my.length) S.my = [{ id: 1, t: t('my.default'), tr: [], at: Date.now() }];
  edits++;
  store.set('mypl', S.my);
  store.set('myplDel', S.myGone);
}

export function myGet(id: unknown): MyPlaylist | undefined {
  return S.my.find((p) => p.id === Number(id));
}

/** Changes a playlist and marks it for the next sync, which has to know what it was before. */
export function plDirty(p: MyPlaylist, change: Partial<MyPlaylist>): void {
  if (!p.dirty && p.sid) p.was = shared(p);
  Object.assign(p, change, { dirty: 1 });
  saveMy();
}

/** How many changes the next sync will send. */
export function plPending(): number {
  return S.my.filter(({ dirty }) => dirty).length + S.myGone.length;
}

/** The songs of a playlist that the page knows. Those of this computer come with its library. */
export function known({ tr }: MyPlaylist): TrackId[] {
  return tr.filter((id) => S.tr.has(id));
}

/** A name as it is kept, or nothing. */
export function titleOf(written: string): string {
  return [...written.trim()].slice(0, LONGEST_TITLE).join('').trim();
}

export function makeMy(name: string): MyPlaylist {
  const p: MyPlaylist = { id: freeId(S.my), t: titleOf(name) || t('my.default'), tr: [], at: Date.now() };
  S.my.push(p);
  saveMy();
  return p;
}

/** Changes the songs. The service has to hear of it when songs of the catalog are among those that come or go. */
export function setSongs(p: MyPlaylist, tr: TrackId[], changed: readonly TrackId[]): void {
  if (changed.some(isCat)) {
    plDirty(p, { tr });
    return;
  }
  p.tr = tr;
  saveMy();
}

function myRemove(id: number, song: TrackId): void {
  const p = myGet(id);
  if (!p?.tr.includes(song)) return;
  setSongs(
    p,
    p.tr.filter((other) => other !== song),
    [song],
  );
  toast(t('my.removed', { list: p.t }));
  show(p);
}

/** Deletes a playlist at the second press of its button. */
function deleteMy(id: number, button: HTMLElement): void {
  const p = myGet(id);
  if (!p) return;
  if (!('armed' in button.dataset)) {
    arm(button);
    return;
  }
  if (p.sid && !S.myGone.includes(p.sid)) S.myGone.push(p.sid);
  S.my = S.my.filter((other) => other !== p);
  saveMy();
  toast(t('my.deleted'));
  if (current().name === 'site') render();
  else go({ name: 'home' });
}

function arm(button: HTMLElement): void {
  const words = button.querySelector('span');
  const say = (text: string) => {
    if (words) words.textContent = text;
    else button.title = button.ariaLabel = text;
  };
  button.dataset['armed'] = '';
  say(t('my.delete_confirm'));
  if (!words) toast(t('my.delete_confirm'), SAY_MS);
  setTimeout(() => {
    delete button.dataset['armed'];
    say(t('my.delete'));
  }, ARMED_MS);
}

/** Draws what shows the playlist. */
export function show(p: MyPlaylist): void {
  const { name, id } = current();
  if (name === 'site' || name === 'myhub' || (name === 'mypl' && id === p.id)) render();
  else paint('lib');
}

routed('data-rm', ({ dataset }) => myRemove(Number(dataset['my']), idOf(dataset['rm'])));
routed('data-delmy', (button) => deleteMy(Number(button.dataset['delmy']), button));

atStart('library', () => {
  for (const p of S.my) p.t ||= t('my.default');
  if (!S.my.length) saveMy();
});
