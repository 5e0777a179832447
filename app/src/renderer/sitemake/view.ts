// "Make my artist site": from nothing to a site with an address. The first one takes four steps and a Cloudflare account,
// every further one a name and an address.
import { html, type Markup } from '../../../common/html.ts';
import { page } from '../frame/fragments.ts';
import { S } from '../frame/state.ts';
import { named, t } from '../frame/text.ts';
import { icon } from '../icons.ts';
import { SU } from '../siteupdate/state.ts';
import { addressField, addrMsg, ENDING } from './address.ts';
import { failure, field, made, making, preview, sheet, terms, wayTo, wished } from './parts.ts';
import { isQuick, quickVia, SM, SMQ, typed } from './state.ts';

/**
 * In the order in which they are done: making() ticks off whatever stands before the current one.
 * A step that is not in this list gets the index -1, and then no row is marked.
 */
const STEPS = ['account', 'storage', 'assets', 'program', 'address', 'admin', 'handle', 'live', 'connect'];
/**
 * Lands inside the input tag, through the last argument of field().
 */
const NAME_MAX = html`maxlength="60"`;
const ADDRESS_STEPS = ['handle', 'live'];
/**
 * The part after 'q_' is the end of the text's key: 'q_addr' reads 'smq.step.addr'.
 */
const QUICK_STEPS = ['q_make', 'q_addr', 'q_live'];
/** The step of the form that a failure is about. */
const STEP_OF: Record<string, number> = {
  r2_off: 2,
  token_format: 3,
  no_account: 3,
  cf_10000: 3,
  name_invalid: 4,
  'setup.email_invalid': 4,
  'setup.password_short': 4,
};

/**
 * Decided anew at each drawing. A full creation that runs or is done keeps its own screen, even if
 * its new site already counts as a channel that could hold another one.
 */
export const vSiteMake = (): Markup => (isQuick() ? vQuick() : vFull());

// ---- the first site

function vFull(): Markup {
  const title = t('site.make');
  // The result comes first, then the running steps, then the form; a failure is shown with the
  // form, which still holds what was typed.
  if (SM.done) {
    const ways = wayTo('mymusic', `${t('menu.mymusic')} ›`);
    return sheet(title, '', made(SM.done, t('sm.done_h'), t('sm.done_b'), ways));
  }
  if (!SM.run) return page('sitemake', title, `${t('sm.sub')} ${t('sm.once')}`, html`${problem()}${steps()}`);
  const wish = typed['sm-h'];
  // Without a wished address its two steps are left out. The index has to be looked up in this
  // shorter list: 'connect' is then at 6 and not at 8.
  const shown = STEPS.filter((step) => wish || !ADDRESS_STEPS.includes(step));
  // Compared with undefined further down, so that an upload at 0 percent shows its number too.
  const pct = SM.assetsPct;
  return sheet(
    title,
    '',
    making({
      title: t('sm.running'),
      rows: shown.map((step) => ({
        text: t(`sm.step.${step}`),
        more: step === 'assets' && pct !== undefined && html` <span class="num">${pct}%</span>`,
      })),
      at: shown.indexOf(SM.step),
      note: t('sm.running_note'),
      site: preview(typed['sm-name'], wish && wished(wish), html`<span class="spin"></span>`),
    }),
  );
}

function problem(): Markup {
  if (!SM.err) return html``;
  // t() gives back the key itself when there is no text for it. An error such as 'cf.permission'
  // therefore ends in the general message, with its code in it.
  const key = `sm.err.${SM.err}`;
  return failure(t('sm.err_h'), t(key) === key ? t('sm.err.other', { code: SM.err }) : t(key));
}

function steps(): Markup {
  // Only a member can choose an address. Without one, a note takes the place of the field and the
  // preview has no address line.
  const isIn = !!S.me;
  // Marks the step that the last failure is about: 'r2_off' gives 2, so the second one is bad. A
  // code that STEP_OF does not know marks none.
  const step = (n: number, inner: Markup) =>
    html`<li class="step${STEP_OF[SM.err] === n && ' bad'}"><i>${n}</i><h3>${t(`sm.s${n}.h`)}</h3><p>${named(t(`sm.s${n}.b`))}</p>${inner}</li>`;
  const open = (n: number, what: string) =>
    html`<button class="btn" data-sm="${what}">${icon('i-out')}${t(`sm.s${n}.btn`)}</button>`;
  // The input has no value here, as the key must not stand in the markup; it is put in from
  // `typed` after the drawing. The pattern lets spaces around a pasted key pass. Only a clear
  // `canStore: false` changes the note; as long as SU.st is null, the usual one stands.
  const key = html`${open(3, 'token')}<label class="lab"><input class="field" id="sm-token" type="password" aria-label="${t('sm.s3.ph')}" required pattern="\\s*[A-Za-z0-9_\\-]{30,80}\\s*" placeholder="${t('sm.s3.ph')}" autocomplete="off" spellcheck="false"><span class="state">${t(
    SU.st?.canStore === false ? 'su.tk_nostore' : 'su.tk_store',
  )}</span></label>`;
  const details = html`<div class="step-form"><div>${field('sm-name', t('smq.name_h'), 'text', t('sm.s4.name'), NAME_MAX)}${
    isIn ? addressField('sm-h') : html`<span class="state">${t('smq.addr_later')}</span>`
  }${field('sm-email', t('site.email_ph'), 'email')}${field('sm-pw', t('sm.s4.pw'), 'password')}</div>${preview(
    typed['sm-name'],
    isIn && wished(typed['sm-h']),
  )}</div>${terms()}<button class="btn primary go-make" data-sm="make">${t('sm.make')}</button>`;
  return html`<ol class="steps">${step(1, open(1, 'signup'))}${step(2, open(2, 'r2'))}${step(3, key)}${step(4, details)}</ol>`;
}

// ---- every further one

function vQuick(): Markup {
  const title = t('smq.title');
  const name = typed['smq-name'];
  const { done, run, err } = SMQ;
  if (done) {
    // When the site is not yet among the member's channels, the text says so instead of sending
    // them to the list.
    const text = t(done.listed ? 'smq.done_b' : 'smq.done_wait');
    return sheet(title, '', made(done, t('smq.done_h'), text, wayTo('studio', t('smq.to_list'))));
  }
  if (run) {
    const rows = QUICK_STEPS.map((step) => ({
      text: t(`smq.step.${step.slice(2)}`, { addr: typed['smq-h'] + ENDING }),
    }));
    const at = QUICK_STEPS.indexOf(SMQ.step);
    return sheet(title, '', making({ title: t('smq.running'), rows, at, note: t('smq.running_note') }));
  }
  // There is one for certain: vSiteMake() comes here only if isQuick() has just found it, and
  // nothing is awaited in between.
  const via = quickVia()!;
  return sheet(
    title,
    t('smq.sub'),
    html`${err && failure(t('smq.err_h'), quickError(err))}<div class="quick-site"><div class="step-form"><div><div class="lab">${field('smq-name', t('smq.name_h'), 'text', t('smq.name_ph'), NAME_MAX)}<span class="state">${t(
      'smq.name_b',
      { ch: via.title || via.artist },
    )}</span></div>${addressField('smq-h')}</div>${preview(name, wished(typed['smq-h']))}</div>${terms()}<button class="btn primary go-make" data-sm="quick">${t(
      'smq.btn',
    )}</button></div><button class="link" data-sm="full">${t('smq.other')}</button>`,
  );
}

function quickError(code: string): string {
  // Failures of the address and the famous name have their texts in addrMsg(); the others are
  // looked up here, with the general message for unknown codes.
  if (code.startsWith('handle.') || code === 'name.famous') return addrMsg(code);
  const key = `smq.err.${code}`;
  return t(key) === key ? t('sm.err.other', { code }) : t(key);
}
