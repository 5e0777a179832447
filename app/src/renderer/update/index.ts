// A newer version of the program: offered once, downloaded and started when the listener says so. The settings show the
// versions and open the same dialog.
import { html, type Markup } from '../../../common/html.ts';
import type { UpdateInfo, UpdateProgress } from '../../update/bridge.ts';
import { dialog, modal, onPressBeside, toast } from '../frame/dialogs.ts';
import { action, atStart, onSnapshot } from '../frame/registry.ts';
import { LANG, tvr } from '../frame/state.ts';
import { $, t } from '../frame/text.ts';
import { icon } from '../icons.ts';
import { UPD } from './state.ts';

/** How long after a catalog has come the program looks for a version in it, in ms. */
const AFTER_START = 1800;
const AFTER_CATALOG = 1200;
/** Another dialog is on screen. */
const LOOK_AGAIN = 4000;
const MIB = 1_048_576;

const ask = (): Promise<UpdateInfo | null> => tvr.update.info().catch(() => null);

/** Looks for a newer version in so many ms, and not at the time that was set before. */
export function updCheck(delay = 0): void {
  clearTimeout(UPD.t);
  UPD.t = setTimeout(check, delay);
}

async function check(): Promise<void> {
  const info = (UPD.info = await ask());
  paintVer();
  const version = info?.latest?.v;
  if (!version || !info.newer || info.store || UPD.asked.has(version) || UPD.el) return;
  if (document.querySelector('dialog[open]')) return updCheck(LOOK_AGAIN);
  UPD.asked.add(version);
  void updOpen();
}

// ---- the lines in the settings

/** What is known about the latest version. */
export function verLine(): string {
  const { info } = UPD;
  if (!info) return '';
  if (info.store) return t('set.ver_store');
  if (!info.latest) return t('set.ver_unknown');
  return t(info.newer ? 'set.ver_latest_new' : 'set.ver_latest_same', { v: info.latest.v });
}

/** Brings the lines up to date, where they are on screen. */
function paintVer(): void {
  if (!$('ver-new')) return;
  const { info } = UPD;
  $('ver-cur').textContent = info && t('set.ver_cur', { v: info.cur });
  $('ver-new').textContent = verLine();
  $('ver-new').classList.toggle('new', !!info?.newer);
  $('b-upd').classList.toggle('primary', !!info?.newer);
  $('b-upd').hidden = !!info?.store;
}

// ---- the dialog

/** Bytes as megabytes; small ones to a tenth. */
function mb(n: number): string {
  const digits = n >= 100 * MIB ? 0 : 1;
  return (n / MIB).toLocaleString(LANG, { minimumFractionDigits: digits, maximumFractionDigits: digits });
}

async function updOpen(): Promise<void> {
  if (UPD.el) return;
  UPD.info ??= await ask();
  if (UPD.el) return;
  if (!UPD.info?.latest) return toast(t('upd.none'), 2600);
  const back = modal('dlg-back upd', 'dlg', content(UPD.info, UPD.info.latest));
  UPD.el = back;

  const later = back.querySelector<HTMLButtonElement>('.plain')!;
  const go = back.querySelector<HTMLButtonElement>('.primary')!;
  go.focus();
  later.addEventListener('click', () => {
    if (isRunning(back)) void tvr.update.cancel();
    else close(back);
  });
  go.addEventListener('click', () => void run(back, later, go));
  onPressBeside(back, () => isRunning(back) || close(back));
  back.addEventListener('keydown', (event) => {
    if (event.key === 'Escape' && isRunning(back)) event.preventDefault();
  });
  back.addEventListener('close', () => close(back));
}

function content({ cur, newer }: UpdateInfo, { v, notes, size }: NonNullable<UpdateInfo['latest']>): Markup {
  const which = newer ? 'new' : 'same';
  return html`<svg class="ic" aria-hidden="true"><use href="#logo"/></svg><h2>${t(`upd.title_${which}`)}</h2>
    <div class="ver num"><span>${cur}</span>${newer && html`${icon('i-fwd')}<b>${v}</b>`}</div><p>${t(`upd.body_${which}`, { v })}</p>${
      notes && html`<div class="notes"><b>${t('upd.notes')}</b><p>${notes}</p></div>`
    }${
      tvr.platform !== 'darwin' &&
      html`<label class="check"><input type="checkbox" class="box" checked><span>${t('upd.shortcut')}</span></label>`
    }<div class="upd-run" hidden><div class="prog"><u></u></div><p class="num" role="status"></p></div>
    <div class="dlg-acts"><button class="btn plain">${t('upd.later')}</button><button class="btn primary">${t(
      newer ? 'upd.go' : 'upd.reinstall',
    )}${size > 0 && ` · ${mb(size)} MB`}</button></div>`;
}

const isRunning = (back: HTMLElement) => back.classList.contains('running');

function close(back: HTMLDialogElement): void {
  back.remove();
  if (UPD.el === back) UPD.el = null;
}

async function run(back: HTMLDialogElement, later: HTMLButtonElement, go: HTMLButtonElement): Promise<void> {
  if ((await ask())?.work) return toast(t('upd.busy'), 3000);
  const shortcuts = back.querySelector<HTMLInputElement>('.box');
  const running = (on: boolean) => {
    back.classList.toggle('running', on);
    go.disabled = on;
    if (shortcuts) shortcuts.disabled = on;
    later.disabled = false;
    later.textContent = t(on ? 'upd.cancel' : 'upd.later');
  };
  if (isRunning(back) || UPD.el !== back) return;
  running(true);
  later.focus();
  show(t('upd.down', { p: 0 }), 0);
  const answer = await tvr.update
    .start({ shortcuts: shortcuts?.checked ?? true, lang: LANG })
    .catch(() => ({ ok: false as const, err: 'down' }));
  if (answer.ok && answer.opened) {
    close(back);
    dialog({ icon: 'i-globe', h: t('upd.mac_h'), b: t('upd.mac_b'), yes: t('upd.mac_ok') });
  } else if (answer.ok) {
    installing();
  } else {
    running(false);
    go.focus();
    show(answer.err === 'cancel' ? '' : t(answer.err === 'busy' ? 'upd.busy' : 'upd.err'), 0, 'bad');
  }
}

/** From here on nothing can be taken back: the program is about to quit. */
function installing(): void {
  show(t('upd.run'), 100);
  UPD.el!.querySelector<HTMLButtonElement>('.plain')!.disabled = true;
}

/** Puts the line under the bar, and fills the bar to so many percent. Without a text neither shows. */
function show(status: string, percent: number, cls = ''): void {
  const place = UPD.el!.querySelector<HTMLElement>('.upd-run')!;
  place.hidden = !status;
  place.querySelector('u')!.style.setProperty('--at', `${percent}%`);
  Object.assign(place.querySelector('p')!, { textContent: status, className: `num ${cls}` });
}

function follow(progress: UpdateProgress): void {
  if (!UPD.el || !isRunning(UPD.el)) return;
  if (progress.phase === 'run') {
    installing();
    return;
  }
  const { got, total } = progress;
  const p = total ? Math.min(100, Math.floor((got / total) * 100)) : 0;
  show(t('upd.down', { p }) + (total ? ` · ${mb(got)} / ${mb(total)} MB` : ''), p);
}

action('upd-open', () => void updOpen());
atStart('library', () => tvr.update.onProgress(follow));
onSnapshot(({ first }) => updCheck(first ? AFTER_START : AFTER_CATALOG));
