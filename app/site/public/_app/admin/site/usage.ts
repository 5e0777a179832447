// How much of Cloudflare's free amounts the artist's account has used. Storage has no end: past the free amount it costs,
// and its bar shows how much. Requests have one: past it the site stops until the next day.
import { html, type Markup } from '../../../../../common/html.ts';
import { fmtBytes, fmtClock, fmtNum } from '../../shared/formats.ts';
import { Refusal } from '../../shared/request.ts';
import { ownPath } from '../../shared/samehost.ts';
import { t } from '../../shared/texts.ts';
import type { SiteError } from '../../shared/tvr.ts';
import { noteRefusal } from '../api.ts';
import { renderCard } from '../frame.ts';
import { action, card, onLogout, tab } from '../registry.ts';
import type { AdminState } from '../state.ts';

interface Meter {
  key: string;
  label: string;
  help: string;
  bytes?: boolean;
  /** Dollars for one more past the free amount. */
  price?: number;
  per?: string;
}

const USAGE_ITEMS: Meter[] = [
  {
    key: 'r2_storage',
    label: 'usage.r2_storage',
    help: 'help.top.usage_r2_storage',
    bytes: true,
    price: 0.015 / 1e9,
    per: 'usage.per_month',
  },
  { key: 'r2_class_a', label: 'usage.r2_class_a', help: 'help.top.usage_class_a', price: 4.5 / 1e6 },
  { key: 'r2_class_b', label: 'usage.r2_class_b', help: 'help.top.usage_class_b', price: 0.36 / 1e6 },
  { key: 'workers_requests', label: 'usage.workers', help: 'help.top.usage_workers' },
];
/** From so many per cent of the requests on the artist should know what can be done. */
const NOTE_FROM = 80;
const WARN_FROM = 70;
const DANGER_FROM = 90;
const PRICES = 'https://developers.cloudflare.com/r2/pricing/';

type Items = Record<string, { used: number; limit?: number } | undefined>;

interface Usage {
  ok: boolean;
  at?: string;
  items?: Items;
  error?: SiteError;
  /** The last good reading, when this one failed. */
  last?: { at: string; items: Items };
}

let usage: Usage | undefined;
let isLoading = false;
/** Only the answer to the last reading counts. */
let reading = 0;

onLogout(() => {
  usage = undefined;
});

tab({ id: 'usage', at: 300, label: 'studio.tab.usage' });
card('usage', {
  id: 'usage',
  at: 10,
  draw: (state) =>
    usage ? drawn(usage, state) : html`<h2>${t('usage.title')}</h2><p class="muted">${t('admin.loading')}</p>`,
  after() {
    if (!usage && !isLoading) void loadUsage();
  },
});

/** `fresh` has the site measure anew. */
export async function loadUsage(fresh = false): Promise<void> {
  const own = ++reading;
  isLoading = true;
  const read = await readUsage(`/api/admin/usage${fresh ? '?refresh=1' : ''}`);
  if (own !== reading) return;
  usage = read;
  isLoading = false;
  renderCard('usage');
}

/** A failed reading may bring an older one along, which the usual way of asking would drop. */
async function readUsage(path: string): Promise<Usage> {
  const answer = await fetch(ownPath(path), { cache: 'no-store' }).catch(() => null);
  const said = (await answer?.json().catch(() => null)) as Usage | null;
  if (answer?.ok && said) return said;
  const { code = answer ? 'err.server' : 'err.network', params } = said?.error ?? {};
  const error = new Refusal(answer?.status ?? 0, code, params);
  noteRefusal(path, error);
  return { ok: false, error };
}

TVR.admin.loadUsage = loadUsage;
action('usage-refresh', () => loadUsage(true));

function drawn({ ok, at, items: now, error, last }: Usage, { config }: AdminState): Markup {
  const items = ok ? now : last?.items;
  const read = ok ? at : (last?.at ?? at);
  return html`<div class="usage">
    <div class="sec-head">
      <h2 data-help="help.top.usage">${t('usage.title')}</h2>
      ${read && html`<p class="muted">${t('usage.updated', { time: fmtClock(read) })}</p>`}
      <button type="button" class="btn small" data-act="usage-refresh" data-help="help.top.usage_refresh" data-help-after>${t('usage.refresh')}</button>
    </div>
    ${!ok && trouble(error)}
    ${items && USAGE_ITEMS.map((meter) => bar(meter, items[meter.key]))}
    ${items && paidNote(items['workers_requests'])}
    <p class="muted">${t('usage.note_r2')} ${t('usage.note_workers')}</p>
    <p class="muted" data-help="help.top.usage_uploaded">${t('usage.uploaded', { size: fmtBytes(config.uploaded_bytes ?? 0) })}</p>
  </div>`;
}

function trouble(error: SiteError | undefined): Markup {
  if (error?.code === 'err.cf.no_token') {
    return html`<div class="note"><p>${t('usage.off_strong')}</p><button type="button" class="btn small primary" data-act="token-go" data-help="help.top.usage_connect" data-help-after>${t('usage.connect')}</button></div>`;
  }
  return html`<div class="note"><div>
      <p class="msg err" role="alert">${t('usage.fail2', { reason: TVR.errText(error) })}</p>
      <p class="muted">${t('usage.check')}</p>
    </div><button type="button" class="btn small" data-act="token-go" data-help="help.top.usage_retoken" data-help-after>${t('usage.retoken')}</button></div>`;
}

function paidNote(requests: Items[string]): Markup | undefined {
  const pct = requests?.limit ? Math.floor((100 * requests.used) / requests.limit) : 0;
  if (pct < NOTE_FROM) return undefined;
  return html`<div class="note"><div><b>${t('usage.paid_t', { pct })}</b><p class="muted">${t('usage.paid_d')}</p></div>
    <a class="btn small" href="${PRICES}" target="_blank" rel="noopener noreferrer">${t('usage.paid')} ↗</a></div>`;
}

function bar(meter: Meter, { used, limit = 0 }: NonNullable<Items[string]> = { used: 0 }): Markup {
  const amount = meter.bytes ? fmtBytes : fmtNum;
  const label = html`<span data-help="${meter.help}">${t(meter.label)}</span>`;
  if (!limit) return html`<div class="use">${label}<b class="r">${amount(used)}</b></div>`;
  if (meter.price) return openBar(meter, label, used, limit);
  const pct = (100 * used) / limit;
  const state = pct >= DANGER_FROM ? 'danger' : pct >= WARN_FROM ? 'warn' : '';
  return html`<div class="use ${state}">${label}<span class="r">${percent(pct, used)}%</span>
    <div class="track" style="--fill: ${Math.min(100, pct).toFixed(1)}%">${used > 0 && html`<i></i>`}</div>
    <p class="muted">${amount(used)} / ${amount(limit)}</p></div>`;
}

/** The free amount stands in the middle until it is passed; then it moves to the left, and what costs lies behind it. */
function openBar(meter: Meter, label: Markup, used: number, limit: number): Markup {
  const amount = meter.bytes ? fmtBytes : fmtNum;
  const isOver = used > limit;
  const mark = isOver ? (50 * limit) / used : 50;
  const fill = isOver ? 50 : (50 * used) / limit;
  const pct = (100 * used) / limit;
  const free = t('usage.free_line', { free: amount(limit) });
  const cost = t('usage.over_cost', { cost: money((used - limit) * meter.price!) });
  const right = isOver
    ? `${cost}${meter.per ? ` ${t(meter.per)}` : ''}`
    : t('usage.free_pct', { pct: percent(pct, used) });
  return html`<div class="use open">${label}<span class="r">${right}</span>
    <div class="track" style="--mark: ${mark.toFixed(2)}%; --fill: ${fill.toFixed(2)}%; --free: ${Math.min(mark, fill).toFixed(2)}%">${used > 0 && html`<i></i>`}${isOver && html`<i class="paid"></i>`}<em title="${free}"></em></div>
    <p class="muted">${amount(used)} · ${free}</p></div>`;
}

function percent(pct: number, used: number): string {
  return pct < 0.1 && used > 0 ? '<0.1' : pct.toFixed(pct < 10 ? 1 : 0);
}

function money(dollars: number): string {
  if (dollars < 0.01) return '<$0.01';
  return dollars < 10 ? `$${dollars.toFixed(2)}` : `$${fmtNum(Math.round(dollars))}`;
}
