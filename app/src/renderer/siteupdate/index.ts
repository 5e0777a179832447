// Keeps the member's artist sites up to date: asks once for each new version, shows how the update gets on, and says how it
// ended.
import { html, type Markup } from '../../../common/html.ts';
import type { UpdateState } from '../../sitemake/bridge.ts';
import { cmp } from '../../sitemake/rules.ts';
import { myArtists } from '../account/member.ts';
import { closeDlg, dialog, openDlg, toast } from '../frame/dialogs.ts';
import { current, render } from '../frame/nav.ts';
import { atStart, onAttribute, onMember } from '../frame/registry.ts';
import { S, tvr } from '../frame/state.ts';
import { store } from '../frame/store.ts';
import { t } from '../frame/text.ts';
import { icon } from '../icons.ts';
import { CHV, SU } from './state.ts';

type Site = UpdateState['sites'][number];

const AFTER_SIGN_IN = 1500;
/**
 * The toast about the start waits this long, so an update that ends sooner goes straight to its
 * dialog.
 */
const STARTED_MS = 400;
const FRESH_MS = 60_000;
const ACCOUNT = /^[0-9a-f]{32}$/;
const TOKEN = /^[A-Za-z0-9_-]{30,80}$/;
/**
 * How many channel names a row in the settings spells out before it ends in dots.
 */
const TITLES = 3;
/** The views that show something of all this. */
const SHOWN_IN = ['site', 'studio', 'settings'];

/**
 * A site that does not tell its version counts as old. Needs SU.st and its pkg, so callers check
 * both before.
 */
const isOld = (site: Site) => !site.version || cmp(site.version, SU.st!.pkg!.v) < 0;
/**
 * Below the package's `min` an update is a must, and so it is for a site without a version. A
 * package without `min` forces nothing.
 */
const isMust = (site: Site) => {
  const { min } = SU.st!.pkg!;
  return !!min && (!site.version || cmp(site.version, min) < 0);
};

/**
 * Null means signed out or failed; callers treat both as nothing to show.
 */
export async function suLoad(force = false): Promise<UpdateState | null> {
  const st = S.me ? await tvr.siteUpd.state(force).catch(() => null) : null;
  // Looks at S.me a second time, because the member may have signed out during the call, and a
  // late answer must not bring the old sites back.
  SU.st = S.me ? st : null;
  return SU.st;
}

/**
 * Leaves other views alone, since a drawing there would change nothing.
 */
function suPaint(): void {
  if (SHOWN_IN.includes(current().name)) render();
}

async function reload(): Promise<void> {
  await suLoad(true);
  suPaint();
}

// ---- the question after signing in

async function suCheck(): Promise<void> {
  // The state is loaded and drawn in any case; only the question is held back. SU.asked limits it
  // to one while the app runs, and the stored 'version:account' keeps the same question from
  // coming back after a restart.
  const st = await suLoad();
  suPaint();
  if (!st?.pkg || SU.asked) return;
  // One site is asked about: the first that can be reached and is old.
  const site = st.sites.find((one) => one.reach && isOld(one));
  const asked = site && `${st.pkg.v}:${site.account_id}`;
  if (!site || store.get('suAsked', '') === asked) return;
  // Noted before the dialog opens, so closing it in whatever way counts as an answer.
  SU.asked = true;
  store.set('suAsked', asked);
  suAsk(site);
}

function suAsk(site: Site): void {
  const { v, notes } = SU.st!.pkg!;
  // Notes that are missing or empty drop out, so no gap is left between the paragraphs.
  const text = [t('su.b', { old: site.version ?? t('su.old'), new: v }), notes, t('su.keep')].filter(Boolean);
  dialog({
    icon: 'i-up',
    h: t('su.h'),
    b: text.join('\n\n'),
    ...(isMust(site) && { note: t('su.must') }),
    no: t('su.later'),
    yes: t('su.now'),
    onYes: () => void suRun(site.account_id),
  });
  // Comes after dialog(), as the note has to be in the document to get its class.
  if (isMust(site)) document.querySelector('.dlg .note')?.classList.add('must');
}

// Signing out drops the state at once. The check after signing in is delayed and not cancelled; if
// the member is gone by then, suLoad() gives null and nothing is asked.
onMember((member, changed) => {
  if (!member) SU.st = null;
  else if (changed) setTimeout(() => void suCheck(), AFTER_SIGN_IN);
});

// ---- cards above the list of channels, rows in the settings

export function suCard(): Markup {
  // No package, no card. Known sites get one card each; a member who has channels but no known
  // site is offered to connect the account.
  const { st } = SU;
  if (!st?.pkg) return html``;
  if (st.sites.length) return html`${st.sites.map(card)}`;
  if (!myArtists().length) return html``;
  return html`<div class="su-card"><b>${t('su.title')}</b><p>${t('su.connect_d')}</p><button class="btn" data-su="connect">${t('su.connect')}</button></div>`;
}

function card(site: Site): Markup {
  // SU.run is shared by all the sites, so during an update each card shows the step in place of
  // its button and no second one can be started.
  const old = isOld(site);
  const line = old ? t('su.line', { old: site.version ?? t('su.old'), new: SU.st!.pkg!.v }) : `v${site.version}`;
  return html`<div class="su-card"><b>${t(old ? 'su.h' : 'su.title')}</b><p>${line}</p>${
    old && isMust(site) && html`<p class="must">${t('su.must')}</p>`
  }${!site.reach && html`<p>${t('su.unreach')}</p>`}${
    SU.run
      ? html`<span class="su-step" role="status">${stepNow()}</span>`
      : old
        ? updateButton(site.account_id, 'primary')
        : html`<span class="su-step muted">${icon('i-check')}${t('su.latest')}</span>`
  }</div>`;
}

/**
 * The account travels in data-acc, where the `run` button handler picks it up.
 */
const updateButton = (account: string, cls = '') =>
  html`<button class="btn ${cls}" data-su="run" data-acc="${account}">${t('su.btn')}</button>`;

/**
 * An empty step reads as 'get', the first one.
 */
const stepNow = () => html`<span class="spin"></span>${t(`su.step.${SU.step || 'get'}`)}`;

/** The versions of the member's sites, for the settings. */
export function chVerRows(): Markup {
  if (!S.me || !myArtists().length) return html``;
  // Stands in until chVerLoad() has an answer and draws the settings again.
  if (!CHV.r) return html`<div class="set"><span><b>${t('su.title')}</b><p>…</p></span></div>`;
  const { latest, list } = CHV.r;
  return html`${list.map(({ titles, version, reach, canUpdate, account_id }) => {
    const names = titles.slice(0, TITLES).join(', ') + (titles.length > TITLES ? ' …' : '');
    const whose = list.length > 1 && names ? `${names} · ` : '';
    return html`<div class="set"><span><b>${t('su.title')}</b><p>${whose}${version ?? t(reach ? 'su.old' : 'su.unknown')}</p>${
      canUpdate && latest && html`<p>${t('su.latest_is', { v: latest })}</p>`
    }</span>${canUpdate && account_id && (SU.run ? html`<span class="su-step" role="status">${stepNow()}</span>` : updateButton(account_id))}</div>`;
  })}`;
}

/** Asks for them at most once a minute. The settings call it when they have been drawn. */
export async function chVerLoad(): Promise<void> {
  // The settings call this after each drawing, and it draws them itself when an answer comes. The
  // age check ends that circle: an answer up to 60 seconds old is good enough. `busy` holds back a
  // second call while one is under way.
  if (!S.me || !myArtists().length || (CHV.r && Date.now() - CHV.at <= FRESH_MS) || CHV.busy) return;
  CHV.busy = true;
  const r = await tvr.siteUpd.versions().catch(() => undefined);
  // A failed call keeps the list that was there, and nothing is drawn. If there was none, the next
  // drawing asks again.
  Object.assign(CHV, { at: Date.now(), busy: false, ...(r && { r }) });
  if (r && current().name === 'settings') render();
}

// ---- an update

async function suRun(account: string, token = ''): Promise<void> {
  // One update at a time. The flag is set before the first await, so a second click finds it on.
  if (SU.run) return;
  Object.assign(SU, { run: true, step: 'get' });
  suPaint();
  const started = setTimeout(() => toast(t('su.started'), 2600), STARTED_MS);
  // A rejected call becomes an answer like any other failure, so the lines below still run and
  // SU.run does not stay on.
  const answer = await tvr.siteUpd
    .run(account, token)
    .catch((error: Error) => ({ ok: false as const, error: error.message, detail: '' }));
  clearTimeout(started);
  // Has to come before reload(), which draws: the cards would otherwise still show a step.
  Object.assign(SU, { run: false, step: '' });
  // The versions may have changed, so the settings must ask again even within the minute.
  Object.assign(CHV, { r: null, at: 0 });
  await reload();
  if (answer.ok)
    dialog({ icon: 'i-check', h: t('su.done_h'), b: t('su.done_b', { new: answer.to }), yes: t('intro.ok') });
  else if (answer.error === 'token') suToken(t('su.tk_h'), (given) => void suRun(account, given));
  else tell(t('su.fail_h'), failText(answer.error, answer.detail));
}

function failText(error: string, detail = ''): string {
  if (error === 'pkg_bad' || error === 'pkg_get') return t('su.e.pkg');
  // Only a version that Cloudflare has put back works as before.
  if (error === 'verify_fail') return t(detail === 'rolled_back' ? 'su.e.rolled' : 'su.unreach');
  if (error === 'github') return t('su.e.github');
  // 'cf_10000' is shown as '10000'.
  return t('su.e.other', { e: error.replace(/^cf_/, '') });
}

const tell = (h: string, b: string) => dialog({ icon: 'i-info', h, b, yes: t('intro.ok') });

/** Asks for the key to the Cloudflare account. */
function suToken(heading: string, onOk: (token: string) => void): void {
  // `onOk` gets the key trimmed and in the right form; whether it works shows only when it is
  // used. Cancelling calls nothing.
  const label = t('su.tk_ph');
  const back = openDlg(
    html`${icon('i-lock')}<h2>${heading}</h2><p>${t('su.tk_b')}</p><button class="link tk-make" data-su="tokenurl">${t('su.tk_make')} ↗</button><form><input class="field" type="password" autocomplete="off" spellcheck="false" placeholder="${label}" aria-label="${label}"><p class="note">${t(
      SU.st?.canStore === false ? 'su.tk_nostore' : 'su.tk_store',
    )}</p><div class="dlg-acts"><button type="button" class="btn plain">${t('ch.cancel')}</button><button class="btn primary">${t('su.tk_ok')}</button></div></form>`,
  );
  const field = back.querySelector('input')!;
  field.focus();
  back.querySelector('.plain')!.addEventListener('click', closeDlg);
  back.querySelector('form')!.addEventListener('submit', (event) => {
    // The form would otherwise be sent by the browser and load the page anew.
    event.preventDefault();
    const token = field.value.trim();
    if (TOKEN.test(token)) {
      // Closes first, so that a dialog which onOk() may open is not the one that gets closed.
      closeDlg();
      onOk(token);
      return;
    }
    // The dialog stays open with what was typed, marked as wrong for the eye and for screen
    // readers.
    field.classList.add('bad');
    field.ariaInvalid = 'true';
    field.focus();
  });
}

// ---- buttons

const BUTTONS: Record<string, (button: HTMLElement) => unknown> = {
  run(button) {
    const account = button.dataset['acc'] ?? '';
    // The id comes out of the markup; one that is missing or not 32 hex digits starts nothing.
    if (ACCOUNT.test(account)) void suRun(account);
  },
  tokenurl: () => tvr.sitemake.open('token'),
  connect: () => suToken(t('su.connect'), connect),
  forget: () =>
    dialog({
      icon: 'i-lock',
      h: t('su.forget'),
      b: t('su.forget_b'),
      no: t('ch.cancel'),
      yes: t('su.forget_btn'),
      onYes: forget,
    }),
};

// A name without an entry in BUTTONS does nothing.
onAttribute('data-su', (button) => void BUTTONS[button.dataset['su']!]?.(button));

async function connect(token: string): Promise<void> {
  toast(t('su.connecting'));
  const answer = await tvr.siteUpd.connect(token).catch(() => undefined);
  // A key can be accepted and still lead to no site. With `n` 0 and `github` 2 the message is the
  // one about GitHub, with both 0 that none was found, and a refused or failed call blames the
  // key.
  if (answer?.ok && answer.n > 0) {
    await reload();
    toast(t('su.connected'), 3000);
  } else tell(t('su.connect'), t(!answer?.ok ? 'su.e.token' : answer.github > 0 ? 'su.e.github' : 'su.e.none'));
}

async function forget(): Promise<void> {
  const { ok } = await tvr.siteUpd.forget().catch(() => ({ ok: false }));
  // Read again even after a failure, so the screen shows what is really stored; only a success
  // gets the toast.
  await reload();
  if (ok) toast(t('su.forgot'));
}

// Writes each new step straight into the lines on the screen, without drawing the view again.
// SU.step keeps it for drawings that come later, and a report without a step falls back to 'get'.
atStart('library', () => {
  tvr.siteUpd.onStep(({ step }) => {
    SU.step = step ?? '';
    const now = stepNow().text;
    for (const line of document.querySelectorAll('.su-step')) line.innerHTML = now;
  });
});
