// The upper part of a guestbook: the form for a message, or what has to happen before the listener can write one.
import { html, type Insertable, type Markup } from '../../../common/html.ts';
import type { Site } from '../../../common/snapshot.ts';
import { canSignIn, setMe } from '../account/member.ts';
import { toast } from '../frame/dialogs.ts';
import { S, tvr } from '../frame/state.ts';
import { $, t } from '../frame/text.ts';
import { type IconName, icon } from '../icons.ts';
import { author, authorLine, writeAsMember } from './author.ts';
import { answered, type Book, bookOf, GB, load, passRefused, show } from './books.ts';
import { count, errorText, fits, isOver } from './texts.ts';

export function writing(book: Book): Markup {
  const membersOnly = book.mode === 'members' && note('i-user', t('gb.members_only'));
  return html`${membersOnly}${obstacle(book) ?? form(book)}`;
}

/** The first thing that keeps the listener from writing. */
function obstacle({ pass_ok, at }: Book): Markup | undefined {
  const { me, verify } = GB;
  if (!S.me) return note('i-chat', t('gb.login'), signIn());
  // Somebody has just signed in, and the answer about them is on its way.
  if (!me && !at) return html``;
  if (!pass_ok) return note('i-info', t('gb.old'));
  if (!me?.has && (S.me.verified === false || me?.verified === false)) {
    if (verify.state === 'sent') return note('i-info', t('gb.verify_sent'));
    const send = html`<button class="btn sm" data-gb="verify" ${verify.busy && html`disabled`}>${t('gb.verify_send')}</button>`;
    return note('i-info', t(verify.state === 'rate' ? 'gb.verify_rate' : 'gb.verify_need'), send);
  }
  if (!me?.has || me.expired) return note('i-user', t('gb.relogin'), signIn());
  return undefined;
}

function note(image: IconName, text: string, button?: Insertable): Markup {
  return html`<div class="gb-note">${icon(image)}<p>${text}</p>${button}</div>`;
}

function signIn(): Insertable {
  return canSignIn && html`<button class="btn sm primary" data-act="acct-login">${t('acct.login')}</button>`;
}

function form({ draft, secret, sending, ferr }: Book): Markup {
  const off = sending && html`disabled`;
  return html`<div class="gb-form">${authorLine(sending)}${textField('gb-draft', t('gb.ph'), draft, sending)}<div class="gb-foot"><label class="check"><input type="checkbox" class="box" id="gb-secret" ${secret && html`checked`} ${off}>${icon('i-lock')}${t('gb.secret')}</label>${counter(draft)}<button class="btn primary" data-gb="send" ${(sending || !fits(draft)) && html`disabled`}>${t(sending ? 'gb.sending' : 'gb.send')}</button></div>${problem(ferr)}</div>`;
}

/** A field for a message. Its own limit would count an emoji as two, so it has none. */
export function textField(id: string, label: string, text: string, disabled: boolean): Markup {
  // The first line end in a text field belongs to the markup.
  return html`<textarea class="field" id="${id}" rows="3" placeholder="${label}" aria-label="${label}" ${disabled && html`disabled`}>
${text}</textarea>`;
}

export function counter(text: string): Markup {
  return html`<span class="num${isOver(text) && html` over`}">${count(text)}</span>`;
}

export function problem(text: string): Insertable {
  return text && html`<p class="err" role="alert">${text}</p>`;
}

/** Brings counter and button up to date with what is typed. The field itself isn't drawn again. */
export function typed(field: HTMLTextAreaElement, button: string): void {
  const place = field.parentElement!;
  const number = place.querySelector('.num')!;
  number.textContent = count(field.value);
  number.classList.toggle('over', isOver(field.value));
  place.querySelector<HTMLButtonElement>(`[data-gb="${button}"]`)!.disabled = !fits(field.value);
}

export async function send(site: Site): Promise<void> {
  const book = bookOf(site);
  if (book.sending || !fits(book.draft)) return;
  Object.assign(book, { sending: true, ferr: '' });
  show(site);
  const answer = await answered(tvr.gb.post(site.u, book.draft.trim(), book.secret, author().id || undefined));
  book.sending = false;
  if (answer.ok) {
    Object.assign(book, { draft: '', secret: false });
    toast(t('gb.sent'));
    await load(site, 1, true);
  } else {
    if (answer.error === 'err.gb.not_my_artist') writeAsMember();
    if (answer.error === 'err.gb.off') Object.assign(book, { at: Date.now(), err: answer.error });
    else book.ferr = errorText(answer);
    passRefused(answer.error);
    show(site);
  }
  // A field that can't be used loses the keyboard.
  if (document.activeElement === document.body) $('gb-draft')?.focus({ preventScroll: true });
}

/** After the e-mail was sent: whoever opens the guestbook again may have followed its link. */
export async function isVerified(): Promise<void> {
  const { member } = await tvr.account.me().catch(() => ({ member: null }));
  if (!member?.verified) return;
  GB.verify.state = '';
  setMe(member);
}

/** Has the service send the member an e-mail that confirms their address. */
export async function verify(site: Site): Promise<void> {
  const state = GB.verify;
  if (state.busy) return;
  state.busy = true;
  show(site);
  const answer = await answered(tvr.gb.verifyEmail());
  state.busy = false;
  if (answer.ok && answer.verified) return isVerified();
  const error = answer.ok ? '' : answer.error;
  state.state = answer.ok ? 'sent' : error === 'err.rate_limited' ? 'rate' : '';
  if (!state.state) toast(t('gb.e.net'), 3000);
  show(site);
}
