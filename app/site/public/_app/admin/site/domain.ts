// Where people find the site: under the short address that the service gives, or under a domain of the artist's own.
import { html, type Markup } from '../../../../../common/html.ts';
import { SERVICE_ORIGIN } from '../../../../../common/service.ts';
import { Refusal } from '../../shared/request.ts';
import { t } from '../../shared/texts.ts';
import type { SiteError } from '../../shared/tvr.ts';
import { api } from '../api.ts';
import { renderCard } from '../frame.ts';
import { card, form, onEvent, onLoad, tab } from '../registry.ts';
import { type AdminState, loaded } from '../state.ts';
import { line, rich, say } from './lines.ts';

/** Whoever pauses so long has typed the name. */
const CHECK_MS = 350;
/** What stands behind every handle. */
const ENDING = `.${new URL(SERVICE_ORIGIN).host}`;

/**
 * The answer to reading the handle and to changing it. Every field is optional because an empty
 * object stands for a site without a handle and for a request that failed.
 */
interface Handle {
  handle?: string;
  /** The address works already. */
  live?: boolean;
  /** No change before that time. */
  next_change?: string | null;
}

/** Undefined until it was asked for, null while it is, empty for a site without one. */
let handle: Handle | null | undefined;

// A load of the state makes the known handle stale. Back at undefined, it is asked for again when
// the card is next drawn.
onLoad(() => {
  handle = undefined;
});

tab({ id: 'domain', group: 'site', at: 60, label: 'studio.sec.domain', help: 'help.tab.domain' });

card('domain', {
  id: 'handle',
  at: 10,
  draw: () =>
    html`<h2>${t('handle.title')}</h2><div>${handle?.handle ? handleForm(handle) : html`<p class="muted">${handle ? t('handle.not_yet') : '…'}</p>`}</div>`,
  after() {
    // Strictly undefined: while the request runs the handle is null, and a card drawn again in
    // that time must not send a second one.
    if (handle === undefined) void loadHandle();
  },
});

async function loadHandle(): Promise<void> {
  handle = null;
  // A failure becomes an empty object, so the card says that there is no handle yet instead of
  // showing the dots for good.
  handle = await api<Handle>('GET', '/api/admin/handle').catch(() => ({}));
  renderCard('handle');
  // The other card shows the address from addressNow, which depends on the handle, so it has to be
  // drawn again too.
  renderCard('domain');
}

function handleForm({ handle: name = '', live, next_change: next }: Handle): Markup {
  // A next_change closes both field and button, and the line below then names that time instead of
  // the general rule.
  const isShut = next && html`disabled`;
  const rule = next ? t('handle.next', { time: new Date(next).toLocaleString(TVR.lang) }) : t('handle.rule');
  return html`
    <a class="bigurl" href="https://${name}${ENDING}" target="_blank" rel="noopener">${name}${ENDING}</a>
    <p class="muted">${t('handle.desc')}</p>
    ${!live && html`<p class="note">${t('handle.soon')}</p>`}
    <form id="handle-form" class="beside" novalidate>
      <div class="field"><label for="hd-input">${t('handle.new')}</label>
        <label class="affix"><input id="hd-input" maxlength="30" value="${name}" autocomplete="off" autocapitalize="off" spellcheck="false" aria-describedby="hd-msg" ${isShut}><i>${ENDING}</i></label></div>
      <button id="hd-submit" class="btn primary" ${isShut}>${t('handle.change')}</button>
      ${line('hd-msg', rule)}
      <p class="msg err" role="alert" data-error></p>
    </form>`;
}

/** The check of what was typed last. It is none of the artist's business once the name is theirs. */
let check: ReturnType<typeof setTimeout> | undefined;

/**
 * Clearing the timer stops a check that hasn't begun. Setting the variable to undefined also makes
 * checkHandle drop an answer that is still on its way, because its own timer no longer matches.
 */
function dropCheck(): void {
  clearTimeout(check);
  check = undefined;
}

const typedHandle = () => (document.getElementById('hd-input') as HTMLInputElement | null)?.value.trim().toLowerCase();

onEvent('input', '#hd-input', () => {
  dropCheck();
  document.querySelector('#handle-form [data-error]')!.textContent = '';
  const wish = typedHandle();
  say('hd-msg', t('handle.rule'), 'muted');
  // Typing 'ab' and then 'abc' within 350 ms sends one request, for 'abc'. An empty field or the
  // present handle needs none.
  if (wish && wish !== handle?.handle) check = setTimeout(() => checkHandle(wish), CHECK_MS);
});

interface Check {
  check?: { handle: string; free: boolean; code?: string };
}

async function checkHandle(wish: string): Promise<void> {
  // Still the id of the timer that started this call. Any later input or sending of the form
  // changes it, and the answer is then out of date.
  const own = check;
  const answer = await api<Check>('GET', `/api/admin/handle?h=${encodeURIComponent(wish)}`).catch(() => null);
  const said = answer?.check;
  // A failed request says nothing here either, and the line keeps the rule that the input handler
  // wrote.
  if (!said || own !== check) return;
  if (said.free) say('hd-msg', t('handle.free', { url: wish + ENDING }));
  else say('hd-msg', TVR.errText(handleError({ code: said.code })), 'err');
}

/** The service's refusals have texts of their own here. */
function handleError({ code = '', params }: SiteError): SiteError {
  // The prefixes handle.err. and err.name. are exchanged for handle.err., so err.name.x is looked
  // up as handle.err.x. A code with neither gets it put in front.
  const own = `handle.err.${code.replace(/^(handle\.err|err\.name)\./, '')}`;
  // The English texts decide whether the key exists. Without an entry there the code stays as it
  // came, and its general text is used.
  return { code: Object.hasOwn(TVR.strings['en']!, own) ? own : code, params };
}

form('handle-form', async () => {
  const wish = typedHandle();
  if (!wish || !handle?.handle || wish === handle.handle) return;
  if (!confirm(t('handle.confirm', { url: wish + ENDING }))) return;
  // Before the request, or the answer to an earlier check could write over the outcome in the same
  // line.
  dropCheck();
  say('hd-msg', '…', 'muted');
  try {
    handle = await api<Handle>('POST', '/api/admin/handle', { handle: wish });
  } catch (error) {
    // The refusal appears in the form's data-error element, so the dots here have to go.
    say('hd-msg', '');
    if (!(error instanceof Refusal)) throw error;
    const { code = '', params } = handleError(error);
    throw new Refusal(error.status, code, params);
  }
  say('hd-msg', t('handle.done', { url: handle.handle + ENDING }));
});

// A domain of the artist's own

card('domain', {
  id: 'domain',
  at: 20,
  draw({ domain: { domain, from_env, workers_dev, worker, ...known } }) {
    const isShut = from_env && html`disabled`;
    // The text is fetched with a line break as its url, and around() puts this piece in its place.
    const address = html`<b>${addressNow(known)}</b>`;
    return html`
    <h2 data-help="help.domain.title">${t('admin.tab.domain')}</h2>
    <div>
      ${
        domain
          ? html`<p class="msg ok">✓ ${t('domain.connected', { domain: withoutScheme(domain) })}</p><p class="muted">${t('domain.redirect_note')}</p>`
          : html`<p>${around(t('domain.current', { url: '\n' }), address)}</p>${workers_dev && html`<p class="muted">${t('domain.why')}</p>`}`
      }
      ${from_env && html`<p class="note">${t('domain.env')}</p>`}
      <details class="guide" ${!domain && html`open`}>
        <summary data-help="help.domain.guide">${t('domain.guide.title')}</summary>
        <ol>${[1, 2, 3, 4, 5, 6].map((step) => html`<li>${rich(t(`domain.step.${step}`, { worker: worker || t('domain.worker_unknown') }))}</li>`)}</ol>
        <p class="muted">${t('domain.guide.note')}</p>
      </details>
      <form id="domain-form" class="beside" novalidate>
        <div class="field"><label for="dm-input" data-help="help.domain.input">${t('domain.input')}</label>
          <input id="dm-input" inputmode="url" value="${domain && withoutScheme(domain)}" placeholder="music.example.com" autocomplete="off" autocapitalize="off" spellcheck="false" ${isShut}></div>
        <button id="dm-submit" class="btn" data-help="help.domain.connect" data-help-after ${isShut}>${t('domain.connect')}</button>
        ${line('dm-msg')}
        <p class="msg err" role="alert" data-error></p>
      </form>
    </div>`;
  },
});

/**
 * Used while no domain is connected. A handle counts only once it is live; then come the public
 * address, the origin and at last the address in the browser. Empty strings are passed over like
 * missing values.
 */
function addressNow({ public: address, origin }: AdminState['domain']): string {
  if (handle?.handle && handle.live) return handle.handle + ENDING;
  return withoutScheme(address || origin || location.origin);
}

function withoutScheme(address: string): string {
  return address.replace(/^https?:\/\//, '');
}

/** The text with the piece in place of the line break. */
function around(text: string, piece: Markup): Markup {
  // Only the first two parts are used: 'A\nB' gives A, the piece, B. The text itself must
  // therefore contain no other line break.
  const [before, after] = text.split('\n');
  return html`${before}${piece}${after}`;
}

interface Connected {
  domain: AdminState['domain'];
  unchanged?: boolean;
  tavrin?: string;
}

form('domain-form', async () => {
  const wish = (document.getElementById('dm-input') as HTMLInputElement).value.trim();
  if (!wish) return;
  say('dm-msg', t('domain.checking'), 'muted');
  try {
    const { domain, unchanged, tavrin } = await api<Connected>('POST', '/api/admin/domain', { domain: wish });
    // The whole record is replaced, so the next drawing shows the connected domain and not what
    // was typed.
    loaded().domain = domain;
    const done = tavrin === 'changed' ? 'domain.done' : 'domain.done_local';
    // An unchanged domain has its own message, whatever else the answer says. Otherwise 'changed'
    // chooses domain.done, and any other value or none chooses domain.done_local.
    say('dm-msg', t(unchanged ? 'domain.unchanged' : done, { domain: withoutScheme(domain.domain ?? wish) }));
  } catch (error) {
    say('dm-msg', '');
    if (!(error instanceof Refusal)) throw error;
    const worker = loaded().domain.worker || t('domain.worker_unknown');
    // The worker is there for refusal texts that name it. The refusal's own params come last, so a
    // worker given by them wins.
    throw new Refusal(error.status, error.code, { worker, ...error.params });
  }
});
