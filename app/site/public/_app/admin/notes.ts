// One line each between the header and the tabs: what the artist should know or do. And how the site stands with the
// service.
import { html, type Insertable, type Markup } from '../../../../common/html.ts';
import { TERMS } from '../../../../common/service.ts';
import { fmtClock } from '../shared/formats.ts';
import { t, tn } from '../shared/texts.ts';
import { api } from './api.ts';
import { termsUrl } from './fixed.ts';
import { openTab } from './frame.ts';
import { action, onLogout } from './registry.ts';
import { type AdminState, loaded, S, type ServiceLink } from './state.ts';

/**
 * Fills the one-line notes and the line about the service link from the admin state. Each entry of
 * the table gives markup or something falsy, and drawNotes shows or hides its element accordingly
 * before it draws the link. Closing a note changes the loaded state first, redraws, and then tells
 * the site. While the link is pending, a timer of 8 seconds reads the state again; drawLink is the
 * one place that sets it.
 */
const LINK_POLL_MS = 8000;
const WEB = /^https?:\/\//;

/**
 * The keys are the ids of elements that have to be on the page when drawNotes runs, since it uses
 * what it finds there without a check.
 */
const NOTES: Record<string, (state: AdminState) => Markup | false | undefined> = {
  'ver-note': versionNote,
  'vis2-note': ({ site: { vis2_moved: moved } }) =>
    moved &&
    moved.tracks + moved.albums > 0 &&
    note(t('vis2.moved', { n: moved.tracks, a: moved.albums }), button('vis2-close', t('gal.close'))),
  'terms-note': ({ site }) =>
    site.terms_ack !== TERMS &&
    note(
      html`<b>${t('terms2.title')}</b> ${t('terms2.body')} ${outside(termsUrl('#vis2'), t('terms2.read'))}`,
      button('terms-close', t('gal.close')),
    ),
  'lang-note': ({ tracks }) => {
    // A falsy langs counts as missing. With 3 such tracks the note names 3; with none the text is
    // still built, but the comparison below gives false and the note is hidden.
    const missing = tracks.filter(({ langs }) => !langs).length;
    const text = html`<b>${tn('lang.missing', missing)}</b> ${t('lang.missing.help')}`;
    return missing > 0 && note(text, button('lang-fix', t('lang.missing.fix'), 'help.top.lang_fix'));
  },
  'profile-note': ({ site, tracks }) =>
    !site.profile_v &&
    tracks.length > 0 &&
    note(t('profile.note'), button('profile-go', t('profile.note.go'), 'help.top.profile_go')),
};

/**
 * An entry that gives nothing has its element emptied as well as hidden, so no old text stays
 * behind. Each call also ends in drawLink, which starts the wait for a pending link over.
 */
export function drawNotes(state: AdminState): void {
  for (const [id, draw] of Object.entries(NOTES)) {
    const element = document.getElementById(id)!;
    const content = draw(state);
    element.hidden = !content;
    element.innerHTML = content ? content.text : '';
  }
  drawLink(state.tvr);
}

function note(text: Insertable, end: Insertable): Markup {
  return html`<span>${text}</span>${end}`;
}

function button(act: string, text: string, help?: string): Markup {
  return html`<button type="button" class="btn small" data-act="${act}" ${help && html`data-help="${help}" data-help-after`}>${text}</button>`;
}

function outside(url: string, text: string): Markup {
  return html`<a href="${url}" target="_blank" rel="noopener noreferrer">${text} ↗</a>`;
}

function versionNote({ app }: AdminState): Markup | false {
  const { version = '', latest = '', min_supported = '', url = '', notes_url = '', via } = app;
  if (!app.newer && !app.required) return false;
  const text = app.required
    ? t('ver.required', { min: min_supported, latest, version })
    : t('ver.new', { latest, version });
  // The order decides: 'pc' wins even if there is a url, then an address with http or https
  // becomes a link, and the rest, the empty default included, gets plain text.
  const how = via === 'pc' ? t('ver.how_pc') : WEB.test(url) ? outside(url, t('ver.how')) : t('ver.how_doc');
  return note(
    html`<b class="${app.required ? 'danger' : ''}">${text}</b> ${how}`,
    WEB.test(notes_url) && outside(notes_url, t('ver.notes')),
  );
}

action('vis2-close', () => acknowledge({ vis2_ack: true }, ({ site }) => delete site.vis2_moved));
// The note depends on terms_ack differing from TERMS. Writing the present value hides it until
// TERMS changes.
action('terms-close', () =>
  acknowledge({ terms_ack: TERMS }, ({ site }) => {
    site.terms_ack = TERMS;
  }),
);

/** The note goes at once. If the site doesn't hear of it, it comes back another day. */
async function acknowledge(body: object, change: (state: AdminState) => void): Promise<void> {
  change(loaded());
  drawNotes(loaded());
  await api('PUT', '/api/admin/site', body).catch(() => {});
}

action('profile-go', () => {
  openTab('site');
  // Looked for right after the tab is opened, because the button belongs to that tab. If it isn't
  // on the page, nothing is clicked.
  document.querySelector<HTMLElement>('[data-act="site-img"][data-kind="profile"]')?.click();
});

// The link with the service

let poll: ReturnType<typeof setTimeout> | undefined;

function drawLink(link: ServiceLink): void {
  // Clearing first keeps it to one timer, however often drawNotes and takeLink come here. A state
  // other than pending sets no new one, so the asking ends by itself.
  clearTimeout(poll);
  if (link.state === 'pending') poll = setTimeout(refreshLink, LINK_POLL_MS);
  const line = document.getElementById('tvr-line')!;
  const text = linkText(link).text;
  // Only what is new is read out.
  if (line.innerHTML !== text) line.innerHTML = text;
}

function linkText({ state, site_id = '', source, error, next_try_at }: ServiceLink): Markup {
  const again = button('tvr-retry', t('tvr.retry'), 'help.top.tvr_retry');
  if (state === 'ok') {
    return html`<span class="ok">✓ ${t('tvr.ok', { site_id })}</span>${source === 'env' && html` ${t('tvr.env')}`}`;
  }
  if (state === 'pending') return html`<span>… ${t('tvr.pending')}</span>`;
  // Catches a state that is absent too, as in the empty link that takeLink puts in when an answer
  // has no tvr.
  if (state !== 'fail' && state !== 'stopped') return html`<span>${t('tvr.none')}</span> ${again}`;
  // A time is promised only for 'fail' with a known next_try_at. A 'fail' without one reads like
  // 'stopped'.
  const next = state === 'fail' && next_try_at ? t('tvr.next', { time: fmtClock(next_try_at) }) : t('tvr.stopped');
  return html`<span class="bad">✗ ${t('tvr.fail', { reason: TVR.errText(error) })}</span> ${next} ${again}`;
}

async function refreshLink(): Promise<void> {
  const answer = await api<{ tvr?: ServiceLink }>('GET', '/api/admin/state').catch(() => null);
  // The session can end while the request runs. Then there is no state to write to, and loaded()
  // in takeLink would refuse.
  if (answer && S.state) takeLink(answer.tvr);
}

function takeLink(link: ServiceLink = {}): void {
  // Stored before it is drawn, so that the next drawNotes, which reads the state, shows the same
  // link.
  loaded().tvr = link;
  drawLink(link);
}

action('tvr-retry', async (element) => {
  element.textContent = t('tvr.pending');
  try {
    takeLink((await api<{ tvr?: ServiceLink }>('POST', '/api/admin/register')).tvr);
  } finally {
    // After an error the button is still there and needs its name back. After an answer the line
    // has been drawn anew, and this changes a button that is no longer on the page.
    element.textContent = t('tvr.retry');
  }
});

onLogout(() => clearTimeout(poll));
