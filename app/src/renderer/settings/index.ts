// The settings screen, and what the controls bound to a setting do wherever they stand.
import { html, type Insertable, type Markup } from '../../../common/html.ts';
import { LANGUAGES } from '../../../common/languages.ts';
import type { SettingsPatch } from '../../program/bridge.ts';
import { canSignIn } from '../account/member.ts';
import { takeSnapshot } from '../frame/boot.ts';
import { toast } from '../frame/dialogs.ts';
import { page } from '../frame/fragments.ts';
import { action, afterRender, onEvent, view } from '../frame/registry.ts';
import { LANG, S, SET, saveSet, tvr } from '../frame/state.ts';
import { $, t } from '../frame/text.ts';
import { icon } from '../icons.ts';
import { sendStatus } from '../play/outbox.ts';
import { chVerLoad, chVerRows } from '../siteupdate/index.ts';
import { SU } from '../siteupdate/state.ts';
import { updCheck, verLine } from '../update/index.ts';
import { UPD } from '../update/state.ts';

/** Minutes. */
const SNAP_EVERY = [10, 20, 30, 60, 120, 180];
const SEND_EVERY = [10, 30, 60];
/** The least send interval that needs no explaining. */
const SEND_MIN = 10;

/**
 * The cards keep nothing themselves: they read `S`, `SET`, `SU` and `UPD` at the moment this runs.
 * What may still be lacking then is asked for in `afterRender` below.
 */
function vSettings(): Markup {
  return page(
    'settings',
    t('menu.settings'),
    '',
    html`${[accountCard(), generalCard(), sendCard(), versionCard()].map((rows) => html`<div class="group">${rows}</div>`)}`,
  );
}

/**
 * The button depends on two things: a member can log out, a guest can log in where `canSignIn`
 * allows it, and otherwise there is none. The row for forgetting tokens hangs on `anyToken` alone,
 * whether or not somebody is signed in.
 */
function accountCard(): Markup {
  const who = S.me ? t('acct.desc_in', { e: S.me.email || S.me.name }) : t('acct.desc_out');
  return html`${row(
    t('acct.title'),
    [who, S.me && t('acct.public_pc')],
    S.me
      ? html`<button class="btn" data-act="acct-logout">${t('acct.logout')}</button>`
      : canSignIn && html`<button class="btn primary" data-act="acct-login">${t('acct.login')}</button>`,
  )}${
    SU.st?.anyToken &&
    row(t('su.forget'), [t('su.forget_d')], html`<button class="btn" data-su="forget">${t('su.forget_btn')}</button>`)
  }`;
}

function generalCard(): Markup {
  const least = SET.snapMin ?? 10;
  // Stays 0 unless the service asks for more than `least`. With `pollSnap` 15 and `least` 10 it is
  // 15, which adds the explaining line and disables the shorter intervals.
  const floor = above(SET.pollSnap, least);
  // A code without an entry in `LANGUAGES` is shown as the code itself.
  const languages = (SET.langs ?? Object.keys(LANGUAGES)).map(
    (code) =>
      html`<option value="${code}" lang="${code}" ${code === LANG && html`selected`}>${LANGUAGES[code] ?? code}</option>`,
  );
  // The line beside the refresh button is a copy of what the `sync` element says right now; it
  // does not follow later changes of that element.
  return html`${row(t('set.lang'), [t('set.lang_d')], choice('lang', t('set.lang'), languages))}${row(
    t('set.snap'),
    [t('set.snap_d', { n: least }), floor && t('set.poll_min', { n: floor })],
    choice('snapEvery', t('set.snap'), minutes(SNAP_EVERY, floor, SET.snapEvery ?? 10)),
  )}${row(
    t('set.snap_now'),
    [$('sync').textContent],
    html`<button class="btn" data-act="snap-now">${t('set.snap_now_btn')}</button>`,
  )}`;
}

function sendCard(): Markup {
  const floor = above(SET.pollSend, SEND_MIN);
  // Sending by hand needs something pending and no sending under way. While `S.box` is still null
  // the button is disabled too.
  return html`${row(
    t('send.title'),
    [t('send.desc'), floor && t('set.poll_min', { n: floor })],
    choice('sendEvery', t('send.title'), minutes(SEND_EVERY, floor, SET.sendEvery ?? 30)),
  )}${row(
    t('send.now_t'),
    [html`<span id="send-st">${sendStatus(S.box)}</span>`],
    html`<button class="btn" id="b-send" data-act="send-now" ${!(S.box?.pending && !S.sending) && html`disabled`}>${t('send.btn')}</button>`,
  )}`;
}

/**
 * `info` may still be missing on the first drawing. The current version is then left empty, and
 * the button is visible but not highlighted.
 */
function versionCard(): Markup {
  const { info } = UPD;
  return html`${row(
    t('set.ver'),
    [
      html`<span id="ver-cur">${info && t('set.ver_cur', { v: info.cur })}</span>`,
      html`<span id="ver-new" class="${info?.newer && 'new'}">${verLine()}</span>`,
    ],
    html`<button class="btn${info?.newer && ' primary'}" id="b-upd" data-act="upd-open" ${info?.store && html`hidden`}>${t('set.ver_btn')}</button>`,
  )}${chVerRows()}`;
}

// ---- rows and their controls

function row(title: string, lines: readonly Insertable[], control: Insertable): Markup {
  // Callers pass conditions straight in, so a line can be null, an empty text or the 0 of a
  // missing floor. `!!` turns them all into false, and no paragraph is made for them.
  return html`<div class="set"><span><b>${title}</b>${lines.map((line) => !!line && html`<p>${line}</p>`)}</span>${control}</div>`;
}

/**
 * `key` ends up in `data-set`, which the change handler below reads, so a new select needs no
 * listener of its own. The visible title is not tied to the control, hence the `aria-label`.
 */
function choice(key: string, label: string, options: readonly Markup[]): Markup {
  return html`<span class="pick"><select data-set="${key}" aria-label="${label}">${options}</select>${icon('i-chev')}</span>`;
}

/** The service's own minimum, where it asks for more than usual. */
const above = (floor: number | null | undefined, usual: number) => (floor && floor > usual ? floor : 0);

/** The intervals to choose from. Below the service's minimum none can be chosen, and none is in force. */
function minutes(usual: readonly number[], floor: number, now: number): Markup[] {
  // A saved interval below the floor is raised for display only. With 10 saved and a floor of 15,
  // the option 15 is selected and 10 is disabled.
  const inForce = Math.max(now, floor);
  // The floor and the interval in force may be missing from the usual steps, or be the same
  // number, hence the set. The comparison is needed because a plain sort goes by text and would
  // put 120 before 20.
  const offered = [...new Set([...usual, ...(floor ? [floor] : []), inForce])].sort((a, b) => a - b);
  return offered.map(
    (n) =>
      html`<option value="${n}" ${n === inForce && html`selected`} ${n < floor && html`disabled`}>${t('set.every', { n })}</option>`,
  );
}

// ---- what they do

/** `data-set` names a setting, or one of a group: `local.show`. */
onEvent<HTMLInputElement | HTMLSelectElement>('change', '[data-set]', async (control) => {
  const [name = '', key] = control.dataset['set']!.split('.');
  const text = control.value;
  const value =
    control.type === 'checkbox' ? (control as HTMLInputElement).checked : isNumeric(text) ? Number(text) : text;
  // `local.show` becomes `{ local: { show: true } }`, while `snapEvery` becomes `{ snapEvery: 30
  // }`.
  const patch = (key ? { [name]: { [key]: value } } : { [name]: value }) as SettingsPatch;
  // A save that fails or is refused ends here, without a message. The relaunch for a new language
  // therefore comes only after the save has been answered.
  if (!(await saveSet(patch).catch(() => null))) return;
  if (name === 'lang') void tvr.relaunch();
  else toast(t('set.saved'));
});

/**
 * Digits only, so language codes stay text. An empty value must not pass either, since
 * `Number('')` is 0.
 */
const isNumeric = (text: string) => /^\d+$/.test(text);

action('snap-now', async (element) => {
  const button = element as HTMLButtonElement;
  // Keeps a second press from starting another refresh while the first one is running.
  button.disabled = true;
  const answer = await tvr.refresh().catch(() => undefined);
  // Stands before the check of the answer, so the button comes back after a failure as well.
  button.disabled = false;
  if (!answer?.ok) return toast(t('offline'));
  // Not awaited: the message appears without waiting for the page to take over the new catalog.
  void takeSnapshot(answer.data);
  toast(t(answer.changed ? 'set.snap_new' : 'set.snap_same'));
});

view('settings', vSettings, { menu: { icon: 'i-gear', at: 140 }, personal: true });

afterRender(({ record }) => {
  if (record.name !== 'settings') return;
  // The update check is skipped once there is an answer in `UPD.info`; `chVerLoad` is called after
  // each drawing of the settings.
  if (!UPD.info) updCheck();
  void chVerLoad();
});
