// The start-up: the features' steps in their order, then the catalog and the first view. Later catalogs come by
// themselves and take the place of the one on screen.

import { html } from '../../../common/html.ts';
import type { Snapshot } from '../../../common/snapshot.ts';
import type { CatalogFile } from '../../catalog/bridge.ts';
import { icon } from '../icons.ts';
import { index, indexing } from './catalog.ts';
import { listen } from './clicks.ts';
import { closePop } from './dialogs.ts';
import { holdClicks } from './held.ts';
import { listenToKeys } from './keys.ts';
import { type Label, say } from './labels.ts';
import { watchSizes } from './layout.ts';
import { current, drawMenu, go, render } from './nav.ts';
import { inPieces } from './pieces.ts';
import { pressOver } from './press.ts';
import { put } from './put.ts';
import { readCatalog, readInPieces } from './reader.ts';
import { action, beforeMove, paint, registered, START_PHASES } from './registry.ts';
import { LANG, readIntervals, S, tvr } from './state.ts';
import { $, CLOCK, clock, t } from './text.ts';

/** Starts the page: everything that happens once. */
export function start(): void {
  // The catalog is on its way while everything else gets ready.
  tvr.onSnapshot((file) => void takeSnapshot(file));
  const catalog = tvr.snapshot();
  // Text without its font stays out of the first picture.
  void document.fonts.load("1em 'Pretendard Variable'");
  document.documentElement.lang = LANG;
  document.documentElement.classList.toggle('mac', tvr.platform === 'darwin');
  listen();
  listenToKeys();
  watchSizes();
  document.addEventListener('error', imageFailed, true);
  $('center').addEventListener('scroll', closePop, { passive: true });
  fillTexts();
  for (const phase of START_PHASES) {
    for (const registration of registered.start) if (registration.phase === phase) registration.step();
  }
  drawMenu();
  paint('vol', 'now', 'seek');
  tvr.onTray((command) => {
    if (command === 'toggle') $('b-play').click();
    if (command === 'next') $('b-next').click();
  });
  void boot(catalog);
}

/** At the start nobody minds the moment that the page stops for so many bytes, but everybody the wait for a worker. */
const SMALL = 2 ** 24;

/** So long the catalog waits for the first picture at most. */
const PICTURE_MS = 500;

let newest = 0;
/** The first view on its way. A catalog that comes meanwhile is a newer one and waits for it. */
let booting = Promise.resolve();

/** Fetches the catalog and shows the first view; again when the listener asks for it. */
export function boot(asked = tvr.snapshot()): Promise<void> {
  booting = firstView(asked, ++newest);
  return booting;
}

async function firstView(asked: ReturnType<typeof tvr.snapshot>, turn: number): Promise<void> {
  const complete = S.nav.length === 0 ? openKept() : undefined;
  const release = complete && holdClicks($('center'));
  if (!complete) {
    put($('center'), html`<div class="empty wait" role="status"><div class="spin"></div><p>${t('loading')}</p></div>`);
  }
  paint('side', 'lib');
  const completed = complete && onScreen().then(complete);
  const { data } = await asked.catch(() => ({ data: null }));
  await completed;
  if (data && complete) await replace(data, turn, data.length < SMALL ? readCatalog : readInPieces);
  else if (data) await use(data);
  release?.();
  if (S.snap) paint('now', 'vol');
  else {
    put(
      $('center'),
      html`<div class="empty wait" role="alert">${icon('i-note')}<p>${t('offline')}</p><button class="btn" data-act="retry">${t('retry')}</button></div>`,
    );
  }
}

function openKept(): (() => void) | undefined {
  for (const show of registered.kept) {
    const complete = show();
    if (complete) return complete;
  }
  return undefined;
}

/** Everything else, and above all reading the catalog, would hold up the first picture. A hidden page never has one. */
const onScreen = () =>
  new Promise((resolve) => {
    new PerformanceObserver(resolve).observe({ type: 'paint', buffered: true });
    setTimeout(resolve, PICTURE_MS);
  });

/**
 * Puts a newer catalog in place of the one in use. What is on screen and what plays stay, and nothing stops meanwhile:
 * the centre is marked as busy until its view shows the new catalog.
 */
export async function takeSnapshot(file: CatalogFile): Promise<void> {
  await Promise.allSettled([booting]);
  await replace(file, ++newest);
}

async function replace(
  file: CatalogFile,
  turn: number,
  read: (file: CatalogFile) => Snapshot | Promise<Snapshot> = readInPieces,
): Promise<void> {
  $('center').ariaBusy = 'true';
  const snapshot = await Promise.resolve(file).then(read).catch(readAnew);
  if (turn !== newest) return;
  if (!snapshot) {
    $('center').ariaBusy = null;
    return;
  }
  await inPieces(indexing(snapshot));
  if (turn !== newest) return;
  tell(snapshot);
  const prepare = registered.views.get(current().name)?.prepare;
  if (prepare) await inPieces(prepare(current()));
  await pressOver();
  if (turn !== newest) return;
  show();
  await scheduler.yield();
  paint('side');
  $('center').ariaBusy = null;
  void workAhead(snapshot);
}

/** The worker has taken the file along, or it is damaged. */
async function readAnew(): Promise<Snapshot | null> {
  const { data } = await tvr.snapshot();
  return data && readCatalog(data);
}

/** The same at once, while there is nothing on screen that could stop. */
async function use(file: CatalogFile): Promise<void> {
  const snapshot = await Promise.resolve(file).then(readCatalog).catch(readAnew);
  if (!snapshot) return;
  index(snapshot);
  tell(snapshot);
  show();
  paint('side');
  $('center').ariaBusy = null;
  void workAhead(snapshot);
}

let first = true;

function tell(snapshot: Snapshot): void {
  readIntervals(snapshot);
  showTime(snapshot.at);
  for (const step of registered.snapshot) step({ first });
  first = false;
}

function show(): void {
  if (S.nav.length === 0) go({ name: 'home' });
  else render();
}

async function workAhead(snapshot: Snapshot): Promise<void> {
  await new Promise((resolve) => requestIdleCallback(resolve));
  for (const work of registered.later) if (S.snap === snapshot) await inPieces(work());
}

action('retry', () => void boot());
beforeMove(closePop);

function fillTexts(): void {
  for (const element of document.querySelectorAll<HTMLElement>('[data-i18n]')) {
    element.textContent = t(element.dataset['i18n']!);
  }
  for (const element of document.querySelectorAll<HTMLElement>('[data-tip]')) {
    element.title = t(element.dataset['tip']!);
    element.setAttribute('aria-label', element.title);
  }
  for (const element of document.querySelectorAll<HTMLElement>('[data-say]')) {
    element.title = say(element.dataset['say'] as Label);
    element.setAttribute('aria-label', element.title);
  }
  $<HTMLInputElement>('q').placeholder = t('search.ph');
  $('q').setAttribute('aria-label', t('search.ph'));
  $('lib').setAttribute('aria-label', t('lib.title'));
  $('menu').setAttribute('aria-label', t('menu.kind'));
  document.querySelector('.find kbd')!.textContent = tvr.platform === 'darwin' ? '⌘ K' : 'Ctrl K';
}

/** When the service made the catalog, at the right of the top bar. */
function showTime(at: Snapshot['at']): void {
  const date = new Date(at);
  const known = !!at && !Number.isNaN(date.getTime());
  const sync = $('sync');
  sync.textContent = known ? t('synced', { t: clock(date) }) : '';
  sync.title = known
    ? t('synced_full', { t: date.toLocaleString(LANG, { month: 'short', day: 'numeric', ...CLOCK }) })
    : '';
}

/** A flag that doesn't load goes away; any other picture leaves its place empty. */
function imageFailed(event: Event): void {
  const image = event.target;
  if (!(image instanceof HTMLImageElement)) return;
  const badge = image.closest('.flag-badge');
  if (badge) badge.remove();
  else if (image.matches('.flag')) image.remove();
  else image.classList.add('broken');
}
