// The address that a site is to have on the service's domain: it follows the name until the artist writes one, and is
// checked while it is being written.

import { html, type Markup } from '../../../common/html.ts';
import { SERVICE_ORIGIN } from '../../../common/service.ts';
import { slug } from '../../sitemake/rules.ts';
import { toast } from '../frame/dialogs.ts';
import { tvr } from '../frame/state.ts';
import { t } from '../frame/text.ts';
import { type FieldId, typed } from './state.ts';

/** After the last keystroke. */
const CHECK_MS = 350;
export const ENDING = `.${new URL(SERVICE_ORIGIN).host}`;

export type AddressId = 'sm-h' | 'smq-h' | 'smq-h2';
/** Which address goes by which name. */
const NAME_OF: Partial<Record<FieldId, AddressId>> = { 'sm-name': 'sm-h', 'smq-name': 'smq-h' };

/** The latest check. `code` says why the address can't be had. */
const HCHK = { id: '' as AddressId | '', v: '', free: false, code: '', busy: false, seq: 0 };
/** Addresses that the artist has written; they no longer follow the name. */
const own = new Set<AddressId>();
let addrTimer: ReturnType<typeof setTimeout>;

export function addressField(id: AddressId): Markup {
  return html`<label class="lab">${id !== 'smq-h2' && t('smq.addr')}<span class="field addr-in"><input id="${id}" maxlength="30" autocomplete="off" spellcheck="false" placeholder="${t('smq.addr_ph')}" aria-label="${t('smq.addr')}" aria-describedby="${id}-st"><span>${ENDING}</span></span><span class="state" id="${id}-st" role="status"></span></label>`;
}

/** Says below the field what the latest check has found. */
export function paintCheck(id: AddressId): void {
  const line = document.getElementById(`${id}-st`);
  if (!line) return;
  const { v, free, code, busy } = HCHK;
  const isAbout = HCHK.id === id && v !== '' && v === typed[id];
  const isBad = isAbout && !busy && !free;
  line.textContent = !isAbout
    ? t('smq.addr_b')
    : busy
      ? t('smq.addr_checking')
      : free
        ? `✓ ${t('smq.addr_free', { addr: v + ENDING })}`
        : `✕ ${addrMsg(code)}`;
  line.className = `state${isBad ? ' bad' : isAbout && free ? ' ok' : ''}`;
  document.getElementById(id)?.closest('.addr-in')?.classList.toggle('bad', isBad);
}

/** Why an address can't be had, from the last part of its code. */
export function addrMsg(code: string): string {
  const key = `smq.h.${(code.split('.').at(-1) || 'check').replace(/[^a-z_]/g, '_')}`;
  const text = t(key);
  return text === key ? t('smq.h.check') : text;
}

async function addrCheck(id: AddressId): Promise<void> {
  const v = typed[id];
  const seq = ++HCHK.seq;
  Object.assign(HCHK, { id, v, free: false, code: '', busy: v !== '' });
  paintCheck(id);
  if (!v) return;
  const answer = await tvr.sitemake
    .checkHandle(v, id === 'sm-h' ? 'full' : 'quick')
    .catch(() => ({ ok: false as const, code: 'check' }));
  if (seq !== HCHK.seq) return;
  Object.assign(HCHK, { free: answer.ok && answer.free, code: answer.code ?? '', busy: false });
  paintCheck(id);
}

/** What was free before a creation failed may not be so any more. */
export function checkAgain(): void {
  if (HCHK.id && document.getElementById(HCHK.id)) void addrCheck(HCHK.id);
}

/** Whether the address can be had. It is asked for when the latest check was about another one. */
export async function isFree(id: AddressId): Promise<boolean> {
  const v = typed[id];
  const known = () => HCHK.v === v && HCHK.free;
  if (v && !known()) {
    clearTimeout(addrTimer);
    await addrCheck(id);
  }
  if (v && known()) return true;
  toast(t('smq.addr_need'));
  return false;
}

function checkSoon(id: AddressId): void {
  clearTimeout(addrTimer);
  addrTimer = setTimeout(() => void addrCheck(id), CHECK_MS);
}

/** A field was written into. Answers the address field that changed with it. */
export function follow(id: FieldId): AddressId | undefined {
  if (id === 'sm-h' || id === 'smq-h' || id === 'smq-h2') {
    own.add(id);
    checkSoon(id);
    return id;
  }
  const address = NAME_OF[id];
  if (!address || own.has(address) || !document.getElementById(address)) return undefined;
  const wish = slug(typed[id]);
  if (wish === typed[address]) return undefined;
  typed[address] = wish;
  checkSoon(address);
  return address;
}

/** A new site begins with an address that follows its name. */
export function forgetAddresses(): void {
  own.clear();
}
