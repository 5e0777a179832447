// The screens that make an artist site: what their buttons and fields do.
import type { HandleAnswer } from '../../sitemake/bridge.ts';
import { setMe } from '../account/member.ts';
import { toast } from '../frame/dialogs.ts';
import { current, render } from '../frame/nav.ts';
import { afterRender, atStart, beforeMove, onAttribute, onEvent, onMember, view } from '../frame/registry.ts';
import { tvr } from '../frame/state.ts';
import { $, t } from '../frame/text.ts';
import { type AddressId, checkAgain, ENDING, follow, forgetAddresses, isFree, paintCheck } from './address.ts';
import { agreed, FIELDS, type FieldId, isField, quickVia, SM, SMQ, typed } from './state.ts';
import { vSiteMake } from './view.ts';

const VIEW = 'sitemake';
const NAME_MAX = 60;
const PASSWORD_MIN = 6;
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

view(VIEW, vSiteMake, {
  menu: 'studio',
  personal: true,
  // Whoever comes by a link begins anew, unless a site is being made.
  from() {
    if (!SM.run && !SMQ.run) {
      SM.done = SMQ.done = undefined;
      SMQ.err = '';
      SM.full = false;
    }
    return {};
  },
});

const isShown = () => current().name === VIEW;
/**
 * An answer or a step may arrive when the member is on another screen. The state is kept either
 * way, and the screen is drawn only if it is the one in view.
 */
const draw = () => isShown() && render();

// ---- fields

/** Drawn anew, the fields hold what they held. */
afterRender(({ root, record }) => {
  if (record.name !== VIEW) return;
  // `typed` is what counts and the inputs merely show it, so a redraw in the middle of writing
  // loses nothing.
  for (const id of FIELDS) {
    const field = root.querySelector<HTMLInputElement>(`#${id}`);
    if (field) field.value = typed[id];
  }
  for (const id of ['sm-h', 'smq-h', 'smq-h2'] as const) paintCheck(id);
});

beforeMove(() => {
  // The password is not kept for a later return to the form.
  typed['sm-pw'] = '';
});

// A site is among the member's channels when its admin has the member's address.
onMember((member, changed) => {
  // Only on a change, so that setMe after a creation need not overwrite an address written by
  // hand. Signing out empties it.
  if (changed) typed['sm-email'] = member?.email ?? '';
});

onEvent<HTMLInputElement>('input', `#center input`, (field) => {
  const { id } = field;
  if (!isShown() || !isField(id)) return;
  // Matches sm-h, smq-h and smq-h2, but no name field.
  const isAddress = /-h2?$/.test(id);
  typed[id] = isAddress ? field.value.trim().toLowerCase() : field.value;
  // Written back only if it differs, because setting the value moves the cursor. " Wind" becomes
  // "wind".
  if (isAddress && typed[id] !== field.value) field.value = typed[id];
  // Comes after `typed` is set, since follow reads the new value from there. For a name it answers
  // the address that went along, which then has to be copied into its own input.
  const changed = follow(id);
  if (changed && changed !== id) $<HTMLInputElement>(changed).value = typed[changed];
  if (changed) paintCheck(changed);
  paintPreview(id, changed);
});

onEvent<HTMLInputElement>('change', '#sm-age', (box) => {
  agreed.on = box.checked;
});

/**
 * Changes the preview in place; a full render would replace the field that is being written in.
 */
function paintPreview(id: FieldId, address: AddressId | undefined): void {
  const site = document.querySelector('.step-form .own-site');
  const name = site?.querySelector('.own-name');
  const line = site?.querySelector('.own-addr b');
  if (name && /-name$/.test(id)) name.textContent = typed[id].trim() || t('site.demo_name');
  if (line && address) line.textContent = (typed[address] || t('smq.addr_ph')) + ENDING;
}

/** A name as a site takes it, or nothing with a word about it. */
function nameIn(id: 'sm-name' | 'smq-name'): string | undefined {
  // Runs of spaces become one, and the length counts code points, so an emoji of a single code
  // point is one character and not two.
  const name = typed[id].trim().replace(/\s+/g, ' ');
  if (name && [...name].length <= NAME_MAX) return name;
  toast(t('sm.need_name'));
  return undefined;
}

function hasAgreed(): boolean {
  if (!agreed.on) toast(t('sm.need_age'));
  return agreed.on;
}

// ---- buttons

const BUTTONS: Record<string, (button: HTMLButtonElement) => unknown> = {
  signup: () => tvr.sitemake.open('signup'),
  r2: () => tvr.sitemake.open('r2'),
  token: () => tvr.sitemake.open('token'),
  full() {
    SM.full = true;
    render();
  },
  make: makeFirst,
  quick: makeNext,
  haddr: setAddress,
};

onAttribute('data-sm', (button) => void BUTTONS[button.dataset['sm']!]?.(button as HTMLButtonElement));

async function makeFirst(): Promise<void> {
  const token = typed['sm-token'].trim();
  if (!token) return toast(t('sm.need_token'));
  const title = nameIn('sm-name');
  if (!title) return;
  // The address field isn't in every form; without it the site is made with an empty handle and no
  // check. Read before the wait below, so this is the very value that isFree checks.
  const handle = document.getElementById('sm-h') ? typed['sm-h'] : '';
  if (document.getElementById('sm-h') && !(await isFree('sm-h'))) return;
  const email = typed['sm-email'].trim();
  const password = typed['sm-pw'];
  if (!EMAIL.test(email) || [...password].length < PASSWORD_MIN) return toast(t('sm.need_login'));
  // SM.run is looked at after the wait, with no further wait before it is set. Of two quick
  // presses, both may pass the address check, but the second stops here.
  if (!hasAgreed() || SM.run) return;

  // Puts back the checked address in case the field was changed during the check.
  typed['sm-h'] = handle;
  // From here the password lives in the local constant alone; after a failure it has to be written
  // again.
  typed['sm-pw'] = '';
  Object.assign(SM, { run: true, step: 'account', assetsPct: undefined, err: '' });
  draw();
  // A rejected call takes the same shape as a refusal, so one branch below handles both.
  const answer = await tvr.sitemake.make({ token, title, email, password, handle }).catch(failed);
  SM.run = false;
  if (answer.ok) {
    SM.done = { ...answer, name: title };
    clear('sm-token', 'sm-name', 'sm-h');
    await seeNewChannel();
  } else SM.err = codeOf(answer.error);
  end(SM.err);
}

async function makeNext(): Promise<void> {
  const title = nameIn('smq-name');
  // The cheap name check comes first, and the look at SMQ.run last, after the wait, for the same
  // reason as in makeFirst.
  if (!title || !(await isFree('smq-h')) || !hasAgreed() || SMQ.run) return;
  Object.assign(SMQ, { run: true, step: 'q_make', err: '' });
  draw();
  const answer = await tvr.sitemake.quick({ title, handle: typed['smq-h'], via: quickVia()?.id }).catch(failed);
  SMQ.run = false;
  if (answer.ok) {
    SMQ.done = { ...answer, name: title };
    clear('smq-name', 'smq-h');
    await seeNewChannel();
  } else SMQ.err = codeOf(answer.error);
  end(SMQ.err);
}

/** Tries another address for the site that was made without one. */
async function setAddress(button: HTMLButtonElement): Promise<void> {
  if (!(await isFree('smq-h2'))) return;
  button.disabled = true;
  button.textContent = t('smq.step.addr');
  // Picked before the call and changed in place afterwards, so the answer reaches the result that
  // was on show when the button was pressed. A result from the quick form goes first.
  const result = SMQ.done ?? SM.done;
  const addr = await tvr.sitemake
    .retryHandle(typed['smq-h2'])
    .catch((): HandleAnswer => ({ ok: false, code: 'check' }));
  if (result) Object.assign(result, { addr, live: addr.ok && addr.live });
  if (addr.ok) typed['smq-h2'] = '';
  draw();
}

/** After a site has been made: the next one begins with an empty form. */
function clear(...ids: FieldId[]): void {
  for (const id of ids) typed[id] = '';
  // Consent counts for one site. Forgetting the addresses matters as well, or the next name would
  // no longer bring its address along.
  agreed.on = false;
  forgetAddresses();
}

const failed = (error: unknown) => ({ ok: false as const, error: String((error as Error)?.message || 'other') });
/**
 * Makes a code fit for use as part of a key: "err.some-thing.x" becomes "some_thing.x".
 */
const codeOf = (error: string) => (error || 'other').replace(/^err\./, '').replace(/[^\w.]/g, '_');

/** The list of channels has a new one, which no change of the member's name tells of. */
async function seeNewChannel(): Promise<void> {
  // If the question fails, the member known so far stays; the site has been made all the same.
  const { member } = await tvr.account.me().catch(() => ({ member: null }));
  if (member) setMe(member);
}

function end(err: string): void {
  // Has to come first, as the failure message that takes the focus is only in the page after the
  // redraw.
  draw();
  if (!err || !isShown()) return;
  document.querySelector<HTMLElement>('.failed')?.focus();
  checkAgain();
}

// ---- steps on their way

atStart('library', () => {
  tvr.sitemake.onStep(({ step, done = 0, total }) => {
    if (step === 'end') return;
    // Compared before the step is overwritten below. The prefix q_ tells the steps of the quick
    // form from those of the first site.
    const isNew = step !== (step.startsWith('q_') ? SMQ.step : SM.step);
    if (step.startsWith('q_')) SMQ.step = step;
    else SM.step = step;
    // Rounded down, so 100 appears only when all is done: 199 of 200 gives 99. A total of zero or
    // none is skipped, which avoids a division by zero.
    if (step === 'assets' && total) SM.assetsPct = Math.floor((done / total) * 100);
    draw();
    // Read from the freshly drawn list, and only for a new step, so that progress within one step
    // isn't announced over and over.
    if (isNew && isShown()) $('said').textContent = document.querySelector('.making .run')?.textContent ?? '';
  });
});
